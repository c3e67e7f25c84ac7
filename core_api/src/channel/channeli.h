// A channel: one playing instance of a sound or of a unit. The system owns a fixed pool of them and reuses each slot
// for play after play; a generation in the handle tells a live channel from a stale one.
#pragma once
#include "channel/channelcontroli.h"
#include "channel/channelsoftware.h"
#include "dsp/dsp_emulated.h"
#include "sound/player.h"

// What ChannelI::stopEx does beside stopping.
enum StopOption : uint32_t
{
    STOP_ADVANCE_HANDLE = 1,
    STOP_CALLBACK = 2,
    STOP_LEAVE_GROUP = 4,
    STOP_SYNC_POINTS = 8,
    STOP_FADES = 16, // what was heard last fades out; else it is cut off, as hosts want it who have faded by themselves

    STOP_FAILED_START = STOP_LEAVE_GROUP | STOP_SYNC_POINTS,
    STOP_STOLEN = STOP_ADVANCE_HANDLE | STOP_CALLBACK | STOP_LEAVE_GROUP | STOP_FADES,
    STOP_CLOSE = STOP_ADVANCE_HANDLE | STOP_LEAVE_GROUP | STOP_SYNC_POINTS,
    STOP_ALL = STOP_ADVANCE_HANDLE | STOP_CALLBACK | STOP_LEAVE_GROUP | STOP_SYNC_POINTS
};

// How many sources and voices the channels before this one have taken, in one pass over the sorted channels.
struct VoiceUse
{
    int mCodecs[9] = {}; // by pool type
    int mVoices = 0;
};

struct InGroup; // a channel in its group

class ChannelI final : public ChannelControlI,
                       public ListNode<ChannelI>,
                       public ListNode<ChannelI, InGroup>,
                       public SoundGroupChannel
{
public:
    // The handle is a packed value.
    static ZIRK_RESULT validate(const void *handle, ChannelI **channel, SystemLockScope *scope);

    ZIRK_RESULT init(int index, SystemCore *system);
    ZIRK_RESULT close();
    // The pool goes, and leaves to the next one which handle comes next.
    void retire() const;

    // Start the slot that the system chose, paused. The first time that it is not, callbacks may do anything with it.
    ZIRK_RESULT playSound(SoundI *sound, ChannelGroupI *group, bool startMuted);
    ZIRK_RESULT playDSP(DSPI *dsp, ChannelGroupI *group, bool startMuted);
    ZIRK_RESULT stopEx(uint32_t options);
    // Of a channel that has stopped.
    void tellEnd();
    // With `store` it becomes the one that a successful start gives out.
    ZIRK_RESULT advanceHandle(bool store);

    // The update pass: state and callbacks, then, with all channels sorted, who gets a real voice.
    ZIRK_RESULT update(int elapsedMs, bool force);
    ZIRK_RESULT updateSortKey() override;
    // Finds out how much it matters now, before the next update does.
    ZIRK_RESULT weigh();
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
    // System::getChannel gives free slots too: their chain stays empty.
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
        if (!isInternal())
            mSystem->mPlaying.setQueued(int(mIndex), true);
        return ZIRK_OK;
    }
    // Virtual, and nothing is on its way: no update need visit it until something changes.
    bool isCalm() const;
    // All that a calm channel has to do when listeners move.
    ZIRK_RESULT followListeners();

    bool plays(const SoundI &sound) const override { return mRealChannel && mRealChannel->mSound == &sound; }
    bool isPlanned() const { return mDelayStart > parentClock(); } // its start is still to come
    bool takesPlace() const override;
    ZIRK_RESULT applyVolume() override { return setVolume(true, mVolume); }

    // Sends level and matrix again, to a fader that the mixer had not heard of for a while.
    ZIRK_RESULT refreshMix();
    // Samples over which a level may change now; 0 where it must jump.
    uint32_t ramp() const;

    bool isNew() const override { return mFlags & kChannelIsNew || !hasBegun(); }
    // Has any of it been mixed, heard or not?
    bool hasBegun() const { return ownClock() > 0; }

    // The voice is about to be destroyed.
    void forgetVoice(ChannelReal *voice);
    bool isStopped() const { return !mRealChannel || mRealChannel->has(kVoiceStopped); }
    // Lets go of what it played.
    void releaseVoice();

    // One of a music sound's own channels: in no list of the system, without sort key, never virtual.
    bool isInternal() const { return mRealChannel && mRealChannel->has(kVoiceInternal); }

    ChannelReal *mRealChannel = nullptr; // null while the slot is free
    DSPConnectionI *mOutput = nullptr;   // from the head into the group
    ChannelSoftware mOwnVoice;
    DSPEmulated mVirtualDSP;

    int mPriority = 128; // 0 is the most important, 256 the least
    float mLowPassGain = 1;
    float mGroupAudibility = 1; // the group's factor as last seen
    float mGroupSendLevel = 1;  // the same; NaN when a send has had another one since

private:
    friend class LateEnds; // has a copy of what a channel was

    uintptr_t handleOf(uint64_t turn) const;
    void resetToDefaults();
    void takeVoice(ChannelReal *voice);
    void clearChain();
    // Null leaves the present one. The graph is another matter.
    void joinGroup(ChannelGroupI *group);
    ZIRK_RESULT prepare(ChannelGroupI *group);
    ZIRK_RESULT connectTo(ChannelGroupI &group);
    ZIRK_RESULT start(float frequency, uint32_t position, bool startMuted);
    // Has a callback stopped what played, or started something else?
    bool hasLeft(uint32_t play) const { return mStarts != play || isStopped(); }

    struct Units;
    Units units() const;
    // The sample that comes next, and the way from there.
    struct Place
    {
        uint32_t sample = 0;
        bool backwards = false;
        bool operator==(const Place &) const = default;
    };
    void findSyncPoints(Place from, Place to, DynamicArray<int> &passed) const;
    bool is3D() const override { return mRealChannel->mMode & ZIRK_3D; }
    ZIRK_RESULT preparePan(int *channels) override;
    ZIRK_RESULT takeUpChanges();
    ZIRK_RESULT wantsVirtual(VoiceUse &use, bool *wanted);
    int poolType() const;
    ZIRK_RESULT weighRivals();
    bool isAmongHeard() const;
    ZIRK_RESULT claimVoice();
    // And not about to lose it.
    bool hasVoice() const { return !mOwnVoice.has(kVoiceVirtual | kVoiceGoingVirtual); }
    ZIRK_RESULT tellVirtual(bool isVirtual);
    ZIRK_RESULT followGroup();
    // That of the next block. What rested in the last play does so until then.
    uint64_t ownClock() const
    {
        const bool rests = mVirtualDSP.isResting() && !mVirtualDSP.hasEnded();
        return rests ? mVirtualDSP.restClock() : mDSPTail->mJob.mClockNext;
    }
    ZIRK_RESULT activate(bool paused, bool groupPaused);
    // Without what the sound group makes of it.
    float audibility(float soundGroupGain) const;
    // Its sound group may have muted it, or be silent itself.
    bool isClosed() const override;
    // Paused, muted, or outside its time.
    bool isHeldBack() const;
    bool isWalledIn() const;
    bool isHeardElsewhere() const;
    bool feedsReverb() const;

    uint32_t mIndex = 0;
    uint64_t mFirstTurn = 0; // which no handle has
    uint64_t mHandleAtStart = 0;
    uint32_t mStarts = 0; // plays of this slot
    float mFrequency = 0; // Hz
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT;
    Place mPlace; // up to which sync points have been told
};
