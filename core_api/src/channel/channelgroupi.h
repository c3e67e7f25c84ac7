// A channel group: a bus of the mixing tree, with child groups and channels below it. Its handle is its address.
#pragma once
#include "channel/channelcontroli.h"
#include "container/array.h"
#include "runtime/live_objects.h"

// Tags of the lists that a group or channel is in.
struct InParent;
struct InGroup; // a group's channels

// An internal mode bit, never shown to hosts: nothing in the group is heard, so updates need not follow its units.
constexpr ZIRK_MODE kModeInaudible = 0x1000000;

class ChannelGroupI final : public ChannelControlI,
                            public ListNode<ChannelGroupI, InParent>,
                            public ListNode<ChannelGroupI, InGroupUpdate>
{
public:
    ChannelGroupI();
    ~ChannelGroupI() override;
    static ZIRK_RESULT validate(const void *handle, ChannelGroupI **group, SystemLockScope *scope);

    // Gives the group its fader, which is its whole chain at first.
    ZIRK_RESULT init(DSPFader *fader, const char *name);
    // Makes `child` feed this group. With `propagateClock`, the child and everything below it continue from this
    // group's clock.
    ZIRK_RESULT addGroup(ChannelGroupI *child, bool propagateClock, DSPConnectionI **connection);
    // Moves the group's channels and child groups to the master group, and frees the group.
    ZIRK_RESULT release();
    // With `recursive`, the whole subtree is released, as when the system closes.
    ZIRK_RESULT releaseInternal(bool recursive);

    ZIRK_RESULT getChannel(int index, ZIRK_CHANNEL *&channel);
    ZIRK_RESULT getNumGroups(int &count);
    ZIRK_RESULT getGroup(int index, ChannelGroupI *&group);
    ZIRK_RESULT getParentGroup(ChannelGroupI *&group);
    ZIRK_RESULT getName(char *name, int length);

    // Freezes the group and all that feeds it, or lets them continue, each with a short fade. Unlike a pause, this does
    // not touch the state of the channels, so its cost does not grow with their number.
    ZIRK_RESULT setFrozen(bool frozen);
    // Makes the group start exactly at its planned clock, even if that lies between two samples: see DSP_KEEPS_TIME.
    void enableSubsampleStart();
    // Stops all channels below with a short fade-out.
    ZIRK_RESULT fadeOut();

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
    ZIRK_RESULT updateReverbConnection(int instance) override;
    ZIRK_RESULT setMode(unsigned int mode) override;
    ZIRK_RESULT getMode(unsigned int &mode) override;
    ZIRK_CHANNELCONTROL_TYPE controlType() const override { return ZIRK_CHANNELCONTROL_CHANNELGROUP; }
    ZIRK_RESULT isPlaying(bool &playing) override;
    ZIRK_RESULT setMixLevelsOutput(float frontLeft, float frontRight, float center, float lfe, float surroundLeft,
                                   float surroundRight, float backLeft, float backRight) override;
    ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels, int inChannelHop, bool store) override;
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

    const uint64_t mSerial = ++gLastSerial;
    IntrusiveList<ChannelGroupI, InParent> mGroups; // in the order of adding
    IntrusiveList<ChannelI, InGroup> mChannels;     // the newest first
    int mNumChannels = 0;

    OutputPort *mPort = nullptr;   // the output port that the group feeds
    bool mPortPassThrough = false; // the group feeds the main mix as well as its port

    // Products over this group and all above it.
    float mEffectiveVolume = 1;
    float mAudibility = 1;
    float mSendLevel = 1; // for reverb sends: like mAudibility, but with fades as they are now, and not 0 in a pause
    float mDirectGainOfGroups = 1; // gain after occlusion
    float mReverbGainOfGroups = 1;
    float sendLevel() const { return mSendLevel * mReverbGainOfGroups; }
    bool is3D() const override { return mMode & ZIRK_3D; }
    // A group's occlusion acts at its fader.
    bool isFaderSilent() const override { return directGain() == 0 || ChannelControlI::isFaderSilent(); }
    bool isNew() const override { return hasChannelThatIsNew(true) && !hasChannelThatIsNew(false); }
    // True when a block has been mixed since the pause began: nobody hears it if levels jump now. Before that block,
    // the host may still undo the pause.
    bool isPausedInMixer() const { return mFlags & kGroupPaused && mPausedAt != mSystem->mMixerClock; }

private:
    void setClock(const DSPClock &clock);
    void markPaused(bool parentPaused);
    void markSuspended(bool parentSuspended);
    void leaveUpdateQueue();
    // Looks for a channel in the group and all groups below: with `isNew` for a new one, without for one that is
    // neither new nor paused.
    bool hasChannelThatIsNew(bool isNew) const;
    ZIRK_RESULT pauseChannels() const;
    ZIRK_RESULT updateOcclusionGains();
    ZIRK_RESULT applyFormat();
    ZIRK_RESULT preparePan(int *channels) override;
    void updateReturnGains();
    ZIRK_RESULT updateReverbLevel(int instance);
    ZIRK_RESULT dissolve(bool recursive);
    ZIRK_RESULT releaseFader();
    ZIRK_RESULT collectChannels(DynamicArray<uint64_t> &handles) const;
    template <class Action> ZIRK_RESULT forEachChannelBelow(Action action) const;

    OwnedArray<char> mName; // null: none
    uint32_t mMode = ZIRK_2D;
    int mMatrixInputs = 0;  // input channels of the host's matrix; 0 without one
    float mHeadPitch = 1;   // pitch of the chain's head, as last sent to the mixer
    uint64_t mPausedAt = 0; // number of the first mixer block after the pause began
    DSPConnectionI *mReverbConnection[ZIRK_REVERB_MAXINSTANCES] = {};

    // A method of the group may invoke a callback in which the host releases the group. This scope keeps the object
    // until the method returns.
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
    int mInUse = 0;
    bool mReleased = false;
};
