// A channel group: a bus that mixes channels and other groups. All groups form a tree, with the master group at the
// top.
#pragma once
#include "channel/channelcontroli.h"
#include "container/array.h"
#include "runtime/live_objects.h"

// Each group has two lists.
struct InParent; // tag of the list of its child groups
struct InGroup;  // tag of the list of its channels

// An internal mode bit, which hosts never see. Set by the event runtime for a group in which nothing is heard: updates
// then don't ask the group's units for their gains.
constexpr ZIRK_MODE kModeInaudible = 0x1000000;

class ChannelGroupI final : public ChannelControlI,
                            public ListNode<ChannelGroupI, InParent>,
                            public ListNode<ChannelGroupI, InGroupUpdate>
{
public:
    ChannelGroupI();
    ~ChannelGroupI() override;
    static ZIRK_RESULT validate(const void *handle, ChannelGroupI **group, SystemLockScope *scope);

    // Gives the group its fader, which is the only unit of the chain at first.
    ZIRK_RESULT init(DSPFader *fader, const char *name);
    // Moves `child` into this group. If `propagateClock` is true, sets the clocks of the child and of everything below
    // it to this group's clock. `connection`, if not null, gets the connection from the child to this group.
    ZIRK_RESULT addGroup(ChannelGroupI *child, bool propagateClock, DSPConnectionI **connection);
    // Moves the group's channels and child groups to the master group, and frees the group.
    ZIRK_RESULT release();
    // Like release(). If `recursive` is true, also releases all groups below: needed when the system closes.
    ZIRK_RESULT releaseInternal(bool recursive);

    ZIRK_RESULT getChannel(int index, ZIRK_CHANNEL *&channel);
    ZIRK_RESULT getNumGroups(int &count);
    ZIRK_RESULT getGroup(int index, ChannelGroupI *&group);
    ZIRK_RESULT getParentGroup(ChannelGroupI *&group);
    ZIRK_RESULT getName(char *name, int length);

    // Stops the clock of the group and of everything below, or lets all continue, with a short fade. Unlike a pause,
    // this doesn't change the state of each channel, and so is fast even for many channels.
    ZIRK_RESULT setClockStopped(bool stopped);
    // Makes the group start exactly at the start clock set by setDelay, even if that lies between two samples.
    void enableSubsampleStart();
    // Stops all channels of the group and of the groups below, with a short fade-out.
    ZIRK_RESULT fadeOut();

    // The group's part of the system's update.
    ZIRK_RESULT update(int elapsedMs, bool force);
    ZIRK_RESULT updateReverbConnectionRecursive(int instance);

    ZIRK_RESULT stop() override;
    ZIRK_RESULT setPaused(bool paused) override;
    ZIRK_RESULT setVolume(bool force, float volume) override;
    ZIRK_RESULT getAudibility(float *audibility) override;
    ZIRK_RESULT setPitch(float pitch) override;
    ZIRK_RESULT applyPitch() override;
    ZIRK_RESULT applyDoppler() override;
    ZIRK_RESULT setReverbProperties(int instance, float wet) override;
    ZIRK_RESULT setMode(unsigned int mode) override;
    ZIRK_RESULT getMode(unsigned int &mode) override;
    ZIRK_CHANNELCONTROL_TYPE controlType() const override { return ZIRK_CHANNELCONTROL_CHANNELGROUP; }
    ZIRK_RESULT isPlaying(bool &playing) override;
    ZIRK_RESULT setMixLevelsOutput(float frontLeft, float frontRight, float center, float lfe, float surroundLeft,
                                   float surroundRight, float backLeft, float backRight) override;
    ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels, int rowStride, bool store) override;
    ZIRK_RESULT getDSPClock(uint64_t *clock, uint64_t *parentClock) override;
    ZIRK_RESULT set3DOcclusion(float direct, float reverb) override;
    ZIRK_RESULT set3DOcclusionInternal(bool setTarget, float direct, float reverb) override;
    ZIRK_RESULT get3DOcclusion(float *direct, float *reverb) override;
    ZIRK_RESULT isVirtual(bool &isVirtual) override;
    ZIRK_RESULT getSourceChannels(int &channels) override;
    float hostGain(int out, int in) const override;
    ZIRK_RESULT updateEffectiveVolume() override;
    ZIRK_RESULT queueForUpdate() override;
    ZIRK_RESULT checkUpdateQueue() override;

    const uint64_t mSerial = ++gLastSerial;         // identifies the object: see WeakRef
    IntrusiveList<ChannelGroupI, InParent> mGroups; // child groups, in the order in which they were added
    IntrusiveList<ChannelI, InGroup> mChannels;     // channels of this group, the newest first
    int mNumChannels = 0;

    OutputPort *mPort = nullptr;   // the output port that the group feeds; null: only the main mix
    bool mPortPassThrough = false; // the group feeds the main mix as well as its port

    // Each of these is the product of a level of this group and of all groups above.
    float mEffectiveVolume = 1; // only volumes
    float mAudibility = 1;      // all gains with which the group is heard, also those of fades, units and 3D
    // The level for reverb sends. Unlike mAudibility, it contains the current volume of a fade, not the highest volume
    // that the fade reaches from now on. And a pause doesn't set it to 0.
    float mSendLevel = 1;
    float mDirectGainOfGroups = 1; // only the occlusion of the direct paths, as a gain
    float mReverbGainOfGroups = 1; // only the occlusion of the reverb sends, as a gain
    // The level of the groups that a channel's reverb send must apply.
    float sendLevel() const { return mSendLevel * mReverbGainOfGroups; }
    bool is3D() const override { return mMode & ZIRK_3D; }
    // Unlike for a channel, the occlusion of a group is a part of its fader level.
    bool isFaderSilent() const override { return directGain() == 0 || ChannelControlI::isFaderSilent(); }
    // True if the group has new channels, and no others.
    bool isNew() const override { return hasChannelThatIsNew(true) && !hasChannelThatIsNew(false); }
    // True if at least one block has been mixed since the pause began. Then the group is silent, so levels can jump
    // without a click. Before this block, levels must still ramp, because the host may undo the pause without a gap in
    // the sound.
    bool isPausedInMixer() const { return mFlags & kGroupPaused && mPausedAtBlock != mSystem->mMixerBlockNumber; }

private:
    // Sets the clocks of this group and of all groups below.
    void setClock(const DSPClock &clock);
    // Set or clear kGroupPaused or kGroupSuspended, in this group and in all groups below. The parameter says whether
    // the parent group has this flag.
    void updatePausedFlag(bool parentPaused);
    void updateSuspendedFlag(bool parentSuspended);
    void leaveUpdateListIfDone();
    // Whether the group, or one below, has a channel whose isNew() equals `isNew`. If `isNew` is false, paused channels
    // don't count.
    bool hasChannelThatIsNew(bool isNew) const;
    // Pauses or unpauses all channels below, after kGroupPaused has changed.
    ZIRK_RESULT applyPauseToChannels() const;
    // Computes mDirectGainOfGroups and mReverbGainOfGroups, here and in all groups below.
    ZIRK_RESULT updateOcclusionGains();
    ZIRK_RESULT applyInputFormat();
    ZIRK_RESULT getPanInputs(int *channels) override;
    void updateReturnGains();
    ZIRK_RESULT updateReverbLevel(int instance, DSPConnectionI &send) override;
    // Empties the group, and takes it out of the tree.
    ZIRK_RESULT dissolve(bool recursive);
    ZIRK_RESULT releaseFader();
    // Adds the handles of all channels of this group and of the groups below.
    ZIRK_RESULT collectChannelHandles(DynamicArray<uint64_t> &handles) const;
    template <class Action> ZIRK_RESULT forEachChannelBelow(Action action) const;

    OwnedArray<char> mName; // null if the group has no name
    uint32_t mMode = ZIRK_2D;
    int mMatrixInputs = 0;       // input channels of the host's mix matrix; 0 if there is none
    float mHeadPitch = 1;        // pitch of the chain's head, as last sent to the mixer
    uint64_t mPausedAtBlock = 0; // number of the first mixer block after the pause began

    // A method that may invoke a callback creates an InUse first. If the host then releases the group in the callback,
    // the object is not freed before the method has returned.
    struct InUse
    {
        explicit InUse(ChannelGroupI *group) : group(group) { ++group->mInUse; }
        ~InUse()
        {
            if (--group->mInUse == 0 && group->mReleased)
                PoolDelete()(group);
        }
        InUse(const InUse &) = delete;
        ChannelGroupI *const group;
    };
    int mInUse = 0;         // number of InUse objects that exist for this group
    bool mReleased = false; // the group was released; the last InUse frees the object
};
