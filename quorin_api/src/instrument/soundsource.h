// An instrument that plays one sound on one channel: a waveform, a programmer sound (which the host provides), or an
// effect that generates sound.
#pragma once
#include "instrument/soundinstrument.h"
#include "instrument/soundtiming.h"

class SoundSourceInstrumentInstance final : public SoundInstrumentInstance
{
public:
    SoundSourceInstrumentInstance(PlaybackCore &core, EventContext &event, const InstrumentModel &model,
                                  const InstrumentParent &parent, Owned<PlayedResource> resource)
        : SoundInstrumentInstance(core, event, model, parent), mResource(std::move(resource))
    {
    }
    ~SoundSourceInstrumentInstance() override;
    // Called for an effect, which is created after its instrument.
    void setResource(Owned<PlayedResource> resource) { mResource = std::move(resource); }

    ZIRK::Channel *channel() const override { return mChannel; }
    ClockTime getStopTime() override { return mEnd.actualStop(); }
    ZIRK_RESULT crossfadeIntoSuccessor(const InstrumentModel *successor, Ticks successorOffset) override;
    ZIRK_RESULT fadeOut(bool exceptReleasing) override;
    EndTime getEndTime() override;
    ZIRK_RESULT endWhereSuccessorBegins(ClockTime clock) override;
    ZIRK_RESULT cacheClocks() override;
    ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes) override;
    ZIRK_RESULT collectSampleData(SampleDataSet &samples) override
    {
        const void *owner = mResource->memoryOwner();
        return owner ? samples.add(owner) : ZIRK_OK;
    }
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) override;
    bool readsFromMemory(const void *memory) const override { return mResource->readsFromMemory(memory); }
    void reportPluginsDestroyed() override { mResource->reportPluginDestroyed(); }

private:
    enum class SourceState : uint8_t
    {
        Stopped,
        Loading,
        Playing,
        Waiting, // an endless loop has lost its channel, and waits until it can play again
        Missed   // the sound was loaded only after the time at which it should have ended
    };
    struct VolumePoint // a volume that was set before the sound began to play
    {
        ClockTime clock;
        float volume;
    };

    ZIRK_RESULT startHook(const InstrumentStart &start) override;
    ZIRK_RESULT updateHook(ClockTime now, ClockTime horizon) override;
    bool isPlaying() override;
    void stopNow() override;
    bool isCutAtStop() const override;
    ClockTime earliestStop(ClockTime clock, bool isCut) const override;
    ZIRK_RESULT applyStop() override;
    ZIRK_RESULT undoStop(ClockTime clock) override;
    void cutChannel(); // stops the channel, with a short fade
    ZIRK_RESULT applyPitch() override;
    ZIRK_RESULT applyVolume() override;
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, ClockTime changeClock, float value) override;
    ZIRK_SPEAKERMODE sourceSpeakerMode() override;
    ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels) override;
    ZIRK_RESULT moveToGroup(ZIRK::ChannelGroup &group) override;
    ZIRK_RESULT replaceSound(const WaveformInstrumentModel &instrument); // replaces the sound after a live update

    ZIRK_RESULT loadAndStart();
    void waitIfOffline();              // waits for the sound if no audio device drives the mixer
    ZIRK_RESULT startChannelIfReady(); // does nothing while the sound is being loaded
    bool startsTogetherWithOthers() const;
    bool wouldOverlapNextSounds() const;
    ClockTime clocksUntilMixerReacts() const;
    bool isLate() const;
    bool chooseLateStart();
    bool isUnfinishedLoop() const; // an endless loop that should play until it is stopped
    void retryLoopLater();
    bool canGetChannel() const;
    ZIRK_RESULT resumeIfAudible();
    ZIRK_RESULT createChannel();
    ZIRK_RESULT applyStartOffset(); // seeks to the position where the sound begins to play
    double clocksPastEnd() const;
    ZIRK_RESULT setDelaysIfReady(); // tells the channel at which clocks it starts and stops
    ClockTime channelStop() const;
    ZIRK_RESULT playToOwnEnd();
    ZIRK_RESULT setEndlessLoop(bool isEndless); // false: the present repetition is the last one
    ZIRK_RESULT fadeOutAtStop();
    void calculateEnd();
    ZIRK_RESULT updateEndAfterPitchChange();
    double clocksPerSample() const;                // at the present pitch; 0 if the pitch is 0
    uint64_t sampleAt(Ticks offset) const;         // converts an offset to a sample of the sound, at its original pitch
    SoundPosition channelPosition();               // the end of the sound if the channel has ended
    ZIRK_RESULT notifyHost(uint32_t callbackType); // SOUNDPLAYED or SOUNDSTOPPED

    Owned<PlayedResource> mResource;
    ZIRK::Channel *mChannel = nullptr;
    bool mIsPlaying = false; // the last pass found the channel playing
    ResourceInfo mInfo;      // empty until the sound is loaded
    SourceState mSourceState = SourceState::Stopped;
    // How the sound begins: loop count and offsets, including the offsets that the instrument adds. If the sound starts
    // late, the offset grows. When an endless loop is stopped, the loop count becomes 0.
    InstrumentStart mStartSettings;
    // The clock has moved since the start was requested, for example during loading.
    bool mHasClockMovedSinceRequest = false;
    ClockTime mSeekRequestClock = 0; // when the channel was told to seek to its start offset; 0: not yet
    SoundEnd mEnd{mStop};
    double mClocksPastEnd = 0; // by how many clocks the start offset lies after the end of the sound
    // The next two fields are for an endless loop that has lost its channel, or could not be loaded because memory was
    // short. They are on the clock of the engine's master channel group.
    ClockTime mRetryClock = 0;            // when the loop tries to play again; 0: it has never stopped
    ClockTime mRetryInterval = 0;         // time between two attempts
    bool mHasReportedSoundPlayed = false; // the host got SOUNDPLAYED, so SOUNDSTOPPED must follow
    ZIRK_VECTOR mPosition3D = {};
    LocalArray<VolumePoint, 4> mPendingVolumes;
};
