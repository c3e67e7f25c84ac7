// A channel: one playing instance of a sound or of a unit. The system owns a fixed pool of them and reuses each slot
// for play after play; a generation in the handle tells a live channel from a stale one.
#pragma once
#include "channel/channelcontroli.h"
#include "channel/channelsoftware.h"
#include "dsp/dsp_emulated.h"
#include "sound/player.h"

// What ChannelI::stopEx does besides stopping the channel.
enum StopOption : uint32_t
{
    STOP_ADVANCE_HANDLE = 1,
    STOP_CALLBACK = 2,
    STOP_LEAVE_GROUP = 4,
    STOP_SYNC_POINTS = 8,
    STOP_FADES = 16, // ends in a short fade-out; without it the sound is cut off, for hosts that fade it themselves

    STOP_FAILED_START = STOP_LEAVE_GROUP | STOP_SYNC_POINTS,
    STOP_STOLEN = STOP_ADVANCE_HANDLE | STOP_CALLBACK | STOP_LEAVE_GROUP | STOP_FADES,
    STOP_CLOSE = STOP_ADVANCE_HANDLE | STOP_LEAVE_GROUP | STOP_SYNC_POINTS,
    STOP_ALL = STOP_ADVANCE_HANDLE | STOP_CALLBACK | STOP_LEAVE_GROUP | STOP_SYNC_POINTS
};

// Source units and voices that more important channels have taken so far, in one pass over the sorted channels.
struct VoiceUse
{
    int mCodecs[9] = {}; // by pool type
    int mVoices = 0;
};

struct InGroup; // tags the list of a group's channels

class ChannelI final : public ChannelControlI,
                       public ListNode<ChannelI>,
                       public ListNode<ChannelI, InGroup>,
                       public SoundGroupChannel
{
public:
    // Finds the channel of a handle. The handle is not a pointer but a packed value: see channeli.cpp.
    static ZIRK_RESULT validate(const void *handle, ChannelI **channel, SystemLockScope *scope);

    ZIRK_RESULT init(int index, SystemCore *system);
    ZIRK_RESULT close();
    // Called before the pool is freed: saves the handle counter, so that a later system reuses no old handle.
    void saveHandleNumber() const;

    // Start a sound or a unit on this slot, which the system has chosen. The channel is paused at first. Its first
    // unpause may invoke callbacks, in which the host may stop the channel or reuse the slot.
    ZIRK_RESULT playSound(SoundI *sound, ChannelGroupI *group, bool startMuted);
    ZIRK_RESULT playDSP(DSPI *dsp, ChannelGroupI *group, bool startMuted);
    ZIRK_RESULT stopEx(uint32_t options);
    // Invokes the end callback of a channel that has stopped.
    void invokeEndCallback();
    // Gives the slot its next handle, which makes the old one stale. At a start, `store` is true, and the host gets the
    // new handle. At an end, `store` is false; then a second call changes nothing until the next start.
    ZIRK_RESULT advanceHandle(bool store);

    // The update pass: first `update` applies changes and invokes callbacks; then, with all channels sorted by
    // importance, `updateVirtualState` decides whether the channel gets a real voice.
    ZIRK_RESULT update(int elapsedMs, bool force);
    ZIRK_RESULT updateSortKey() override;
    // Computes the channel's importance now instead of in the next update.
    ZIRK_RESULT updateImportance();
    ZIRK_RESULT updateVirtualState(VoiceUse &use);

    ZIRK_RESULT getPosition(unsigned int &position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT setPosition(unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getLoopPoints(unsigned int *start, ZIRK_TIMEUNIT startUnit, unsigned int *end, ZIRK_TIMEUNIT endUnit);
    ZIRK_RESULT setLoopPoints(unsigned int start, ZIRK_TIMEUNIT startUnit, unsigned int end, ZIRK_TIMEUNIT endUnit);
    ZIRK_RESULT updateSyncPoints(bool seek);
    ZIRK_RESULT getLoopCount(int &count);
    ZIRK_RESULT setLoopCount(int count);
    ZIRK_RESULT getFrequency(float &frequency);
    ZIRK_RESULT setFrequency(float frequency);
    ZIRK_RESULT setPriority(int priority);
    ZIRK_RESULT getIndex(int &index);
    ZIRK_RESULT getCurrentSound(SoundI *&sound);
    ZIRK_RESULT getChannelGroup(ChannelGroupI *&group);
    // Null is the master group.
    ZIRK_RESULT setChannelGroup(ChannelGroupI *group);

    ZIRK_RESULT stop() override { return stopEx(STOP_ALL); }
    ZIRK_RESULT setPaused(bool paused) override;
    ZIRK_RESULT setVolume(bool force, float volume) override;
    ZIRK_RESULT getAudibility(float *audibility) override;
    ZIRK_RESULT setPitch(float pitch) override;
    ZIRK_RESULT applyPitch() override;
    ZIRK_RESULT applyDoppler() override;
    ZIRK_RESULT setReverbProperties(int instance, float wet) override;
    ZIRK_RESULT updateReverbConnection(int instance) override;
    ZIRK_RESULT setLowPassGain(float gain) override;
    ZIRK_RESULT getLowPassGain(float *gain) override;
    ZIRK_RESULT setMode(unsigned int mode) override;
    ZIRK_RESULT getMode(unsigned int &mode) override;
    ZIRK_RESULT setCallback(ZIRK_CHANNELCONTROL_CALLBACK callback) override;
    ZIRK_RESULT isPlaying(bool &playing) override;
    ZIRK_RESULT setMixLevelsOutput(float frontLeft, float frontRight, float center, float lfe, float surroundLeft,
                                   float surroundRight, float backLeft, float backRight) override;
    ZIRK_RESULT setMixLevelsInput(float *levels, int count) override;
    ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels, int inChannelHop, bool store) override;
    ZIRK_RESULT getDSPClock(uint64_t *clock, uint64_t *parentClock) override;
    // System::getChannel also returns free slots: nothing may be added to their chain.
    ZIRK_RESULT addDSP(int index, DSPI *dsp) override
    {
        ZIRK_REQUIRE(mRealChannel, ZIRK_ERR_BAD_HANDLE);
        return ChannelControlI::addDSP(index, dsp);
    }
    ZIRK_RESULT set3DOcclusion(float direct, float reverb) override;
    ZIRK_RESULT set3DOcclusionInternal(bool setTarget, float direct, float reverb) override;
    ZIRK_RESULT get3DOcclusion(float *direct, float *reverb) override;
    ZIRK_RESULT set3DLevel(float level) override;
    ZIRK_RESULT setChainEnds(DSPI *head, DSPI *tail) override;
    ZIRK_RESULT isVirtual(bool &isVirtual) override;
    ZIRK_RESULT getSourceChannels(int &channels) override;
    ZIRK_RESULT updateEffectiveVolume() override;
    ZIRK_RESULT queueForUpdate() override
    {
        mSystem->mPlaying.setQueued(int(mIndex), true);
        return ZIRK_OK;
    }
    // True for a virtual channel without pending changes, fades or callbacks: updates skip it until something changes.
    bool canSkipUpdates() const;
    // The short update when only a listener has moved.
    ZIRK_RESULT updateForListeners();

    bool plays(const SoundI &sound) const override { return mRealChannel && mRealChannel->mSound == &sound; }
    bool isStartPending() const { return mDelayStart > parentClock(); } // the start set by setDelay lies ahead
    bool countsForLimit() const override;
    ZIRK_RESULT applyVolume() override { return setVolume(true, mVolume); }

    // Sends level and mix matrix to the fader again: while the channel is virtual, the fader gets neither.
    ZIRK_RESULT sendMixToFader();
    // Length in samples of the ramp for a level change made now; 0 when the level must jump.
    uint32_t rampSamples() const;

    bool isNew() const override { return mFlags & kChannelIsNew || !hasBegun(); }
    // True once the mixer has played some of the channel, audibly or not.
    bool hasBegun() const { return ownClock() > 0; }

    // Called before `voice` is destroyed, so that the channel keeps no pointer to it.
    void detachVoice(ChannelReal *voice);
    bool isStopped() const { return !mRealChannel || mRealChannel->has(kVoiceStopped); }
    // Clears the chain and unlinks the channel from its voice and sound, after the end of a play.
    void releaseVoice();

    ChannelReal *mRealChannel = nullptr; // null while the slot is free
    DSPConnectionI *mOutput = nullptr;   // from the head of the chain to the group
    ChannelSoftware mOwnVoice;
    DSPEmulated mVirtualDSP;

    int mPriority = 128; // 0 is the most important, 256 the least
    float mLowPassGain = 1;
    // The group's mAudibility and sendLevel() at the last update. NaN as mGroupSendLevel makes the next update set all
    // sends again.
    float mGroupAudibility = 1;
    float mGroupSendLevel = 1;

private:
    friend class DeferredEndCallbacks; // copies the state of a channel that has ended

    uintptr_t handleOf(uint64_t number) const;
    void resetToDefaults();
    void bindVoice(ChannelReal *voice);
    void clearChain();
    // Moves the channel to the list of another group; null only removes the channel from its present group's list. The
    // connections in the mixer's graph don't change.
    void joinGroup(ChannelGroupI *group);
    ZIRK_RESULT prepareChain(ChannelGroupI *group);
    ZIRK_RESULT connectTo(ChannelGroupI &group);
    ZIRK_RESULT start(float frequency, uint32_t position, bool startMuted);
    // True when a callback has ended the play whose mStarts was `play`, or has started another one on the slot.
    bool hasPlayEnded(uint32_t play) const { return mStarts != play || isStopped(); }

    struct TimeConverter;
    TimeConverter timeConverter() const;
    // A play position: the next sample, and the direction.
    struct Playhead
    {
        uint32_t sample = 0;
        bool backwards = false;
        bool operator==(const Playhead &) const = default;
    };
    void findSyncPoints(Playhead from, Playhead to, DynamicArray<int> &passed) const;
    bool is3D() const override { return mRealChannel->mMode & ZIRK_3D; }
    ZIRK_RESULT preparePan(int *channels) override;
    ZIRK_RESULT updateSortKeyIfChanged();
    ZIRK_RESULT mustBeVirtual(VoiceUse &use, bool *wanted);
    int poolType() const;
    ZIRK_RESULT updateRivalImportance();
    bool wouldGetVoice() const;
    ZIRK_RESULT claimVoice();
    // True for a real voice that is not fading out to become virtual.
    bool hasVoice() const { return !mOwnVoice.has(kVoiceVirtual | kVoiceGoingVirtual); }
    ZIRK_RESULT reportVirtual(bool isVirtual);
    ZIRK_RESULT updateGroupLevels();
    // The channel's own clock at the start of the next block. While the virtual unit rests, the clock comes from this
    // unit. But if hasEnded() is true, the unit still rests from the last play, and its clock doesn't count.
    uint64_t ownClock() const
    {
        const bool rests = mVirtualDSP.isResting() && !mVirtualDSP.hasEnded();
        return rests ? mVirtualDSP.restClock() : mDSPTail->mJob.mClockNext;
    }
    ZIRK_RESULT applyPause(bool paused, bool groupPaused);
    // The gain with which the channel is heard, without the volume of its sound group. `soundGroupGain` is the group's
    // mute fade for the channel, or 1 to ignore it.
    float audibility(float soundGroupGain) const;
    // Also true when the channel's sound group has muted it or has volume 0.
    bool isFaderSilent() const override;
    // True when the channel or its group is paused, muted, or outside the time window of setDelay.
    bool isHeldBack() const;
    bool isFullyOccluded() const;
    bool isHeardIndirectly() const;
    bool feedsReverb() const;

    uint32_t mIndex = 0;
    uint64_t mFirstHandleNumber =
        0; // count of starts and ends (see handleNumberOf) before the slot's first play; no handle has it
    uint64_t mHandleAtStart = 0;
    uint32_t mStarts = 0; // number of plays started on this slot
    float mFrequency = 0; // Hz
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
    Playhead mReportedPlayhead; // sync points up to here have been reported to the host
};
