// A channel: plays one sound or one DSP unit. The system has a fixed pool of channel objects, called slots here, and
// uses each slot again and again. One such use, from playSound to the stop, is called a play. The handle that the host
// gets is only valid for one play.
//
// More channels can play than the mixer can mix. In each update, a sort key ranks them by importance. Only the most
// important ones get a real voice: see channeli_virtual.cpp.
#pragma once
#include "channel/channelcontroli.h"
#include "channel/channelsoftware.h"
#include "dsp/dsp_emulated.h"
#include "sound/player.h"

// What ChannelI::stopEx does besides stopping the channel.
enum StopOption : uint32_t
{
    STOP_ADVANCE_HANDLE = 1, // makes the host's handle invalid
    STOP_CALLBACK = 2,       // invokes the end callback
    STOP_LEAVE_GROUP = 4,    // removes the channel from its group
    STOP_SYNC_POINTS = 8,    // first reports the sync points that were passed since the last update
    STOP_FADES = 16,         // ends with a short fade-out instead of cutting the sound off

    // playSound or playDSP has failed.
    STOP_FAILED_START = STOP_LEAVE_GROUP | STOP_SYNC_POINTS,
    // Another sound takes the slot.
    STOP_STOLEN = STOP_ADVANCE_HANDLE | STOP_CALLBACK | STOP_LEAVE_GROUP | STOP_FADES,
    // The sound, the unit or the system is being released. The host gets no end callback.
    STOP_CLOSE = STOP_ADVANCE_HANDLE | STOP_LEAVE_GROUP | STOP_SYNC_POINTS,
    // The host stops the channel, or the sound has ended.
    STOP_ALL = STOP_ADVANCE_HANDLE | STOP_CALLBACK | STOP_LEAVE_GROUP | STOP_SYNC_POINTS
};

class ChannelI;

// How many source units and real voices are taken. An update passes this record from channel to channel, the most
// important first, and each channel adds the units and voices that it takes.
struct VoiceUse
{
    // Taken from each pool: uncompressed samples have one pool, and each codec has one.
    int mSourceUnits[ZIRK_DSPCODECPOOL_MAX] = {};
    int mVoices = 0;

    void add(const ChannelI &channel);
};

struct InGroup; // tags the list of a group's channels

class ChannelI final : public ChannelControlI,
                       public ListNode<ChannelI>,
                       public ListNode<ChannelI, InGroup>,
                       public SoundGroupChannel
{
public:
    // Finds the channel that `handle` stands for. A handle is not a pointer but a packed number: see channeli.cpp. If
    // `scope` isn't null, it takes the system's API lock.
    static ZIRK_RESULT validate(const void *handle, ChannelI **channel, SystemLockScope *scope);

    ZIRK_RESULT init(int index, SystemCore *system);
    ZIRK_RESULT close();
    // Saves the number of the slot's last handle, so that the next system doesn't give out the same handles again.
    // Called before the system frees the slot.
    void saveHandleNumber() const;

    // Start a sound or a unit on this slot, which must be free. The channel is paused at first. If `startMuted` is
    // true, the sound group also mutes the channel, until the group's limit of audible channels allows one more.
    ZIRK_RESULT playSound(SoundI *sound, ChannelGroupI *group, bool startMuted);
    ZIRK_RESULT playDSP(DSPI *dsp, ChannelGroupI *group, bool startMuted);
    // Stops the play. `options` are StopOption bits. This call may invoke callbacks, and in a callback the host may
    // start the next play on this slot.
    ZIRK_RESULT stopEx(uint32_t options);
    void invokeEndCallback();
    // Gives the slot its next handle, which makes the old one invalid. Call this at the start of each play, with
    // `isStart` true: the host gets the new handle. Call it again at the end of the play, with `isStart` false. Further
    // calls at the end change nothing.
    ZIRK_RESULT advanceHandle(bool isStart);
    // Returns a handle that always means the sound that the slot is playing now.
    uintptr_t handleForAnyPlay() const;

    // The channel's part of the system's update. First, update() applies changes and invokes callbacks. When all
    // channels are sorted by importance, updateVirtualState() decides whether this one gets a real voice. If `force` is
    // true, the occlusion jumps to its new value: see update3D().
    ZIRK_RESULT update(int elapsedMs, bool force);
    // Computes the sort key from the channel's priority and levels. Also computes whether the channel is silent.
    ZIRK_RESULT updateSortKey() override;
    // Updates the levels on which the sort key depends, and then the key. Call this when the key can't wait for the
    // next update.
    ZIRK_RESULT updateImportance();
    ZIRK_RESULT updateVirtualState(VoiceUse &use);

    ZIRK_RESULT getPosition(unsigned int &position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT setPosition(unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getLoopPoints(unsigned int *start, ZIRK_TIMEUNIT startUnit, unsigned int *end, ZIRK_TIMEUNIT endUnit);
    ZIRK_RESULT setLoopPoints(unsigned int start, ZIRK_TIMEUNIT startUnit, unsigned int end, ZIRK_TIMEUNIT endUnit);
    // Tells the host's callback which sync points the play position has passed since the last call of this function. If
    // `hasJumped` is true, the position has jumped, and no points were passed.
    ZIRK_RESULT updateSyncPoints(bool hasJumped);
    ZIRK_RESULT getLoopCount(int &count);
    ZIRK_RESULT setLoopCount(int count);
    ZIRK_RESULT getFrequency(float &frequency);
    ZIRK_RESULT setFrequency(float frequency);
    ZIRK_RESULT setPriority(int priority);
    ZIRK_RESULT getIndex(int &index);
    ZIRK_RESULT getCurrentSound(SoundI *&sound);
    ZIRK_RESULT getChannelGroup(ChannelGroupI *&group);
    // Null stands for the master group.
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
    ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels, int rowStride, bool store) override;
    ZIRK_RESULT getDSPClock(uint64_t *clock, uint64_t *parentClock) override;
    // Refuses free slots, which the host can get from System::getChannel: their chain must stay empty.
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
    // A shorter update, for channels that have no changes of their own when a listener has moved.
    ZIRK_RESULT updateForListeners();

    bool plays(const SoundI &sound) const override { return mRealChannel && mRealChannel->mSound == &sound; }
    // Whether the channel still waits for the start of its delay window. Only reads the clock if there is such a start:
    // each sound that starts asks many other channels.
    bool isStartPending() const { return mDelayStart && mDelayStart > parentClock(); }
    // Whether the channel counts for the sound group's limit of audible channels.
    bool countsForLimit() const override;
    ZIRK_RESULT applyVolume() override { return setVolume(true, mVolume); }

    // Sends the levels to the mixer: those of the fader, of mOutput, of the filters and of the reverb sends.
    ZIRK_RESULT applyLevels();
    // Sends the levels and the mix matrix to the mixer. Called when the channel becomes real, because a virtual channel
    // doesn't send them.
    ZIRK_RESULT sendMixToFader();

    bool isNew() const override { return mFlags & kChannelIsNew || !hasBegun(); }
    // True when the mixer has played the first samples of the channel, audibly or not.
    bool hasBegun() const { return ownClock() > 0; }

    // Called while `voice` is being destroyed: the channel forgets the pointer to this voice.
    void onVoiceDestroyed(ChannelReal *voice);
    bool isStopped() const { return !mRealChannel || mRealChannel->has(kVoiceStopped); }
    // After the end of a play: empties the chain, and separates the channel from its voice and sound.
    void detachVoice();

    // The voice that plays the channel, real or virtual: mOwnVoice, or the voice of a stream. Null while the slot is
    // free.
    ChannelReal *mRealChannel = nullptr;
    // Makes the channel's signal: plays samples and units, and for the voice of a stream its ring buffer. Its mChannel
    // is null while the slot is free, and already in the end callback of a stream.
    ChannelSoftware mOwnVoice;
    DSPEmulated mVirtualDSP; // the source unit of mOwnVoice while the voice is virtual

    int mPriority = 128; // 0 is the most important, 256 the least

private:
    friend class DeferredEndCallbacks; // copies the values of a channel that has ended

    uintptr_t makeHandle(uint64_t generation, uint64_t wraps) const; // the parts of a handle: see channeli.cpp
    // Returns the slot's handle that has this number: see handleNumberOf() in channeli.cpp.
    uintptr_t handleOf(uint64_t handleNumber) const;
    void resetToDefaults();
    // The first step of playSound() and playDSP(): makes `voice` the channel's voice, which may still belong to another
    // channel.
    void attachVoice(ChannelReal *voice);
    // Removes the delay window, all units but the fader, and the host's mix matrix.
    void clearChain();
    // Sets mChannelGroupParent, and moves the channel from the old group's list of channels to that of `group`. Null:
    // the channel is in no group. The connections in the mixer's graph don't change.
    void setParentGroup(ChannelGroupI *group);
    // The second step of playSound() and playDSP(): connects the chain to the group.
    ZIRK_RESULT prepareChain(ChannelGroupI *group);
    ZIRK_RESULT connectTo(ChannelGroupI &group);
    // The last step of playSound() and playDSP(): starts the voice, paused. `frequency` is in Hz, `position` in frames.
    ZIRK_RESULT start(float frequency, uint32_t position, bool startMuted);
    // Called after callbacks, in which the host may stop the channel or start the next play. `playNumber` is the value
    // that mPlayCount had before the callbacks.
    bool hasPlayEnded(uint32_t playNumber) const { return mPlayCount != playNumber || isStopped(); }

    struct TimeConverter; // converts between the host's time units and samples
    TimeConverter timeConverter() const;
    // The play position in the sound: the next sample, and the direction.
    struct Playhead
    {
        uint32_t sample = 0;
        bool backwards = false;
        uint64_t distancePlayed = 0; // see DSPSource::mDistancePlayed
        int loopsLeft = 0;           // -1: endless
        bool operator==(const Playhead &) const = default;
    };
    // Adds the indices of the sync points between two playheads to `passed`.
    void findSyncPoints(const Playhead &from, const Playhead &to, DynamicArray<int> &passed) const;
    bool is3D() const override { return mRealChannel->mMode & ZIRK_3D; }
    // If the channels of the sound are separate signals and not for speakers, the fader mixes them to mono or stereo.
    // Returns this mode; ZIRK_SPEAKERMODE_DEFAULT for all other sounds.
    ZIRK_SPEAKERMODE separateSignalMode() const;
    // Updates the sort key if the audibility or the 3D settings have changed.
    ZIRK_RESULT updateSortKeyIfChanged();
    // Called in each update: counts the channel's voice and source unit in `use`. Returns true if none was left, or if
    // the channel is too soft.
    bool mustBeVirtual(VoiceUse &use);
    friend struct VoiceUse;
    int sourcePool() const;  // number of the pool from which the channel gets its source unit
    int sourceUnits() const; // how many source units this pool has; INT_MAX if the channel needs none
    // Updates the outdated sort keys of other playing channels, so that this channel can be compared with them.
    ZIRK_RESULT updateOtherSortKeys();
    bool wouldGetRealVoice() const; // whether the next update would give the channel a real voice
    ZIRK_RESULT makeVoiceReal();    // makes the channel's voice real now
    // Whether the channel has a real voice that is not fading out to become virtual.
    bool hasRealVoice() const { return !mOwnVoice.has(kVoiceVirtual | kVoiceGoingVirtual); }
    ZIRK_RESULT reportVirtual(bool isVirtual); // tells the host's callback that the channel became virtual or real
    // If the group's levels have changed, copies them, and sets the levels of the reverb sends, which depend on them.
    ZIRK_RESULT applyGroupLevels();
    // The channel's own clock at the start of the next block: 0 before its first sample. While a virtual voice sleeps
    // (see dsp/dsp_emulated.h), mVirtualDSP has the clock. But mVirtualDSP may stay asleep after the end of a play. In
    // this case its hasEnded() is true, and its clock belongs to the old play.
    uint64_t ownClock() const
    {
        const bool isAsleep = mVirtualDSP.isAsleep() && !mVirtualDSP.hasEnded();
        return isAsleep ? mVirtualDSP.sleepClock() : mDSPTail->mJob.mClockNext;
    }
    // Starts or stops the channel's units in the mixer. `paused` is also true if only the group is paused.
    ZIRK_RESULT applyPause(bool paused, bool isGroupPaused);
    // The length of the ramp for a level change that is made now, in samples; 0 if the level must jump.
    uint32_t rampSamples() const;
    // Sets the cutoffs of the voice's filters.
    ZIRK_RESULT updateFilters();
    ZIRK_RESULT updateReverbLevel(int instance, DSPConnectionI &send) override;
    float soundGroupVolume() const;
    // The gain with which the channel is heard, without the volume of its sound group. `soundGroupGain` is
    // mSoundGroupGain, or 1 to ignore that the sound group mutes the channel.
    float audibility(float soundGroupGain) const;
    // Also true if the sound group mutes the channel or has volume 0.
    bool isFaderSilent() const override;
    // True if the channel is paused, muted or outside its delay window, or if its group is paused or suspended
    // (kGroupSuspended).
    bool isPausedOrMuted() const;
    bool isFullyOccluded() const;
    bool isHeardIndirectly() const; // through a reverb, a send or a sidechain, though no speaker plays it directly
    bool feedsReverb() const;

    uint32_t mIndex = 0;                   // index of the slot in SystemCore::mChannel
    uint64_t mNumberBeforeFirstHandle = 0; // the slot's first handle has the number after this one: see handleNumberOf
    uint64_t mHandleAtStart = 0;           // the handle that the last play got when it started
    uint32_t mPlayCount = 0;               // number of plays started on this slot
    float mFrequency = 0;                  // playback frequency in Hz; negative: plays backwards
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_DEFAULT; // the system's speaker mode
    Playhead mReportedPlayhead;                               // the host has been told of all sync points up to here

    WeakRef<DSPConnectionI> mOutput; // connection from the head of the chain to the group
    float mDirectGain = 1;           // level of mOutput after occlusion, as last sent to the mixer
    float mLowPassGain = 1;          // set by the host; 1: the low-pass filter is open, 0: it is closed
    // The group's mAudibility and sendLevel() at the last update, to notice changes. If mGroupSendLevel is NaN, the
    // next update sets the level of all reverb sends again.
    float mGroupAudibility = 1;
    float mGroupSendLevel = 1;
};
