// One sound on one channel: a waveform, a sound of the host, or an effect that makes one.
#pragma once
#include "instrument/soundinstrument.h"
#include "instrument/soundtiming.h"

class SoundSourceInstrumentInstance final : public SoundInstrumentInstance
{
public:
    SoundSourceInstrumentInstance(PlaybackCore &core, Stage &stage, const InstrumentModel &model,
                                  const InstrumentPlace &place, Owned<PlayedResource> resource)
        : SoundInstrumentInstance(core, stage, model, place), mResource(std::move(resource))
    {
    }
    ~SoundSourceInstrumentInstance() override;
    // For what can only be made once the instrument is there.
    void setResource(Owned<PlayedResource> resource) { mResource = std::move(resource); }

    ZIRK::Channel *channel() const override { return mChannel; }
    ClockTime getStopTime() const override { return mEnd.stop(); }
    ZIRK_RESULT setStopTime(ClockTime clock, bool immediate) override;
    bool forgetStop(ClockTime clock) override;
    ZIRK_RESULT meetSuccessor(const InstrumentModel *next, Ticks offset) override;
    ZIRK_RESULT fadeOut(bool sparesReleases) override;
    EndTime getEndTime() override;
    ZIRK_RESULT makeWay(ClockTime clock) override;
    ZIRK_RESULT updateClocks() override;
    ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes) override;
    ZIRK_RESULT collectSampleData(SampleDataSet &samples) override
    {
        const void *owner = mResource->memoryOwner();
        return owner ? samples.add(owner) : ZIRK_OK;
    }
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) override;
    bool playsFrom(const void *memory) const override { return mResource->playsFrom(memory); }

private:
    enum class SourceState : uint8_t
    {
        Stopped,
        Loading,
        Playing,
        Waiting, // to come back
        Missed   // over before its data came: its playlist goes on from there
    };
    struct VolumePoint // before there is a channel
    {
        ClockTime clock;
        float volume;
    };

    ZIRK_RESULT startHook(const InstrumentStart &start) override;
    ZIRK_RESULT updateHook(ClockTime now, ClockTime horizon) override;
    bool isPlaying() override;
    void stopNow() override;
    void cutChannel();
    ZIRK_RESULT applyPitch() override;
    ZIRK_RESULT applyVolume() override;
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, ClockTime time, float value) override;
    ZIRK_SPEAKERMODE sourceSpeakerMode() override;
    ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels) override;
    ZIRK_RESULT moveTo(ZIRK::ChannelGroup &group) override;
    ZIRK_RESULT changeResource(const WaveformInstrumentModel &instrument);

    ZIRK_RESULT beginLoad();
    void letTimeWait();
    ZIRK_RESULT startChannelIfReady();
    bool startsWithOthers() const;
    bool runsIntoNext() const;
    ClockTime mixerLead() const;
    bool isLate() const;
    bool goInLate();
    bool isEndless() const;
    void waitToReturn();
    bool findsChannel() const;
    ZIRK_RESULT returnIfHeard();
    ZIRK_RESULT createChannel();
    ZIRK_RESULT placeChannel();
    ZIRK_RESULT applyStartOffset();
    double clocksBehindEnd(uint64_t place) const;
    ZIRK_RESULT setDelaysIfReady();
    ClockTime channelStop() const;
    ZIRK_RESULT playOut();
    ZIRK_RESULT fadeOutAtStop();
    bool isCutAtStop() const;
    void measureEnd();
    ZIRK_RESULT moveEnd();
    double clocksPerSample() const;        // at the present pitch; 0 when it stands still
    uint64_t sampleAt(Ticks offset) const; // of the sound, at its own pace
    SoundTiming timing();
    ZIRK_RESULT tellHost(uint32_t callback);

    Owned<PlayedResource> mResource;
    ZIRK::Channel *mChannel = nullptr;
    bool mIsPlaying = false; // the channel, as the last pass found it
    ResourceInfo mInfo;
    SourceState mSourceState = SourceState::Stopped;
    InstrumentStart mBegin;     // with its own offsets; a late one, or a loop that leaves, changes them
    bool mHasWaited = false;    // for its data, while its clock went on
    ClockTime mSoughtClock = 0; // when its channel was sent to its place; 0: not yet
    SoundEnd mEnd;
    double mBehindEnd = 0;    // so many clocks its start lies there; see EndTime
    ClockTime mSuccessor = 0; // another sound begins there, where this one ends; 0: none
    // Of an endless loop that has lost its channel, or found no memory; on the master clock.
    ClockTime mReturnClock = 0; // when it comes back; 0: it has always played
    ClockTime mReturnPause = 0; // from one attempt to the next
    bool mIsHostTold = false;   // that it plays; then also that it has stopped
    ZIRK_VECTOR mPosition3D = {};
    LocalArray<VolumePoint, 4> mPendingVolumes;
};
