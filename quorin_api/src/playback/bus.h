// Buses while they play: a group of channels for each, with the bus's effects in its chain. Buses of the mixer exist
// once and are counted; the tracks of an event exist for each instance and go with it.
#pragma once
#include "model/bus.h"
#include "playback/effect.h"
#include "playback/playbackcore.h"
#include "playback/property.h"
#include "playback/usage.h"

class SendEffectInstance;
class VCAInstance;
struct InReturnBus;

// The game's side of a bus of the mixer hears what reaches it from the buses it leads to.
class BusShadow : public ModelShadow
{
public:
    virtual void setInheritedMute(bool muted) = 0;
    virtual void setInheritedPaused(bool paused) = 0;

    // Left here while the bus plays.
    Relaxed<float> mFinalVolume = 1.0f;
    std::atomic<ZIRK::ChannelGroup *> mGroup = nullptr;
    PublishedUsage mUsage;
};

class BusInstance final : public PlaybackPropertyOwner,
                          public ListNode<BusInstance, InBuses>,
                          public ListNode<BusInstance, InEvent>,
                          public ListNode<BusInstance, InPauses>
{
public:
    BusInstance(PlaybackCore &core, BusModel &model, PlayingEvent *event);
    ~BusInstance() override;
    ZIRK_RESULT init();
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    BusModel &busModel() const { return mModel; }
    uint32_t index() const { return mEvent ? mEvent->serial() : kSharedIndex; }
    PlayingEvent *event() const { return mEvent; }
    ZIRK::ChannelGroup *channelGroup() const { return mGroup; }
    ZIRK::DSP *returnDSP() const { return mReturnDSP; }
    BusInstance *output() const { return mOutput; }
    const DynamicArray<BusInstance *> &inputs() const { return mInputs; }
    ClockTime clock() const { return mClock; }
    void removeEffect(const EffectModel &model); // it goes
    // What it lacks since a bank has gone, or had not come: its output, VCAs, effects and the returns of its sends.
    ZIRK_RESULT regainParts();
    // Itself or one of those that lead to it, or null.
    BusInstance *findTrack(const ZIRK_GUID &id);
    template <class Step> void eachEffect(Step step) const
    {
        for (const DynamicArray<Owned<EffectInstance>> *effects : {&mPreFaderEffects, &mPostFaderEffects})
            for (const Owned<EffectInstance> &effect : *effects)
                step(*effect);
    }
    const DynamicArray<Owned<EffectInstance>> &preFaderEffects() const { return mPreFaderEffects; }
    const DynamicArray<Owned<EffectInstance>> &postFaderEffects() const { return mPostFaderEffects; }

    // --- Volume and pitch are products: of the host, the author's value with its automation, the event, and VCAs.
    ZIRK_RESULT setVolume(float level);
    ZIRK_RESULT setAutomationVolumeFromEvent(float level);
    ZIRK_RESULT setPitch(float pitch);
    ZIRK_RESULT setAutomationPitchFromEvent(float pitch);
    ZIRK_RESULT applyVolume();
    void publish(); // for the host
    float getFinalVolume() const { return mFinalVolume; }
    float getFinalPitch() const { return mFinalPitch; }

    // --- The host's settings stand in the model; these make them heard.
    ZIRK_RESULT applyMute();
    void applyPaused();
    ZIRK_RESULT attachToOutputPort();
    ZIRK_RESULT setVirtualMute(bool muted); // its event plays on unheard
    bool isMuted() const;
    bool isPaused() const;

    // --- Pauses: a bus, or an event by its master track, stands still with all that leads to it, once all calls of the
    // frame are known. The mixer fades it.
    void hold(bool held);
    ZIRK_RESULT holdNow(bool held);
    bool isHeld() const { return mIsHeld; } // itself
    // Its clock doesn't move, by a pause or a pitch of 0, here or further on: nothing of it is heard.
    bool isStill() const;
    // Does the mixer hold it, or what it leads to? Pauses come to the mixer at the end of a pass, and so does their
    // end.
    bool isHeldByMixer() const;
    // How fast its clock runs, against the mixer's.
    float speed() const;

    // --- Time. A track with a pitch of its own, or that had one, no longer has the clock of its event's master track.
    ClockTime toTrackClock(const BusInstance &master, ClockTime clock) const;
    ClockTime toMasterClock(const BusInstance &master, ClockTime clock) const;

    // --- For the event whose master track it is.
    ZIRK_RESULT cacheClocks(ClockTime *parentClock = nullptr);
    ZIRK_RESULT resetDSPs();    // nothing of what was heard comes back
    ZIRK_RESULT forgetPaused(); // the same for what stands still, here or further down
    ZIRK_RESULT isIdle(bool *idle) const;
    void leaveSends(); // nothing comes from them any more
    ZIRK_RESULT setMeteringEnabled(bool enabled);
    ZIRK_RESULT getMeteringInfo(ZIRK_DSP_METERING_INFO *input, ZIRK_DSP_METERING_INFO *output) const; // or null

    // --- What it costs. Events add theirs; then the sum of all that leads here is taken, from the master bus down.
    TimeUsage &timeUsage();
    MemoryUsage &memoryUsage();
    void sumTimeUsage();
    ZIRK_RESULT sumMemoryUsage();
    // Microseconds of the last block: of its own units with the events that play through it, and of all that feeds it.
    ZIRK_RESULT getMixerTime(uint32_t *exclusive, uint32_t *inclusive);

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return !mEvent || mEvent->isStarted(); }
    bool isSnapshotTarget() const override { return mModel.isGlobal(); }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;
    InstanceFactory &instanceFactory() override;
    ModulatorManager &modulatorManager() override;

    IntrusiveList<PlayingEvent, InInputBus> mPlayingEvents; // of an input of the mixer; without stopped ones
    IntrusiveList<SendEffectInstance, InReturnBus> mConnectedSends;
    int mReferences = 1;
    ClockTime mLeftInPause = 0; // of the mixer, when it had no references any more; 0 for one that went on

private:
    friend class VCAInstance;

    ZIRK_RESULT joinVCA(const Ref<VCAModel> &id);
    ZIRK_RESULT createGroup();
    ZIRK_RESULT createEffects();
    ZIRK_RESULT createEffectsAt(const DynamicArray<Ref<EffectModel>> &models, const DynamicArray<uint32_t> &modes,
                                DynamicArray<Owned<EffectInstance>> &effects, int chainIndex);
    ZIRK_RESULT applyChannelFormats();
    ZIRK_RESULT changeOutput();
    ZIRK_RESULT changeVCAs();
    ZIRK_RESULT changeEffects(const DynamicArray<Ref<EffectModel>> &models, const DynamicArray<uint32_t> &modes,
                              DynamicArray<Owned<EffectInstance>> &effects, int side);
    ZIRK_RESULT acquireOutput();
    ZIRK_RESULT connectOutput(BusInstance &output, bool isPlaying = false);
    void disconnectOutput();
    ZIRK_RESULT applyPitch();
    ZIRK_RESULT applyMuteState(bool inherited);
    void setInheritedPaused(bool paused);
    ZIRK_RESULT updateMetering();
    BusShadow *shadow() const { return mEvent ? nullptr : static_cast<BusShadow *>(mModel.mPlayingShadow); }

    PlaybackCore &mCore;
    BusModel &mModel;
    const HeldModel mHeld{&mModel};
    PlayingEvent *const mEvent;
    ZIRK::ChannelGroup *mGroup = nullptr;
    ZIRK::DSP *mReturnDSP = nullptr;
    BusInstance *mOutput = nullptr;
    DynamicArray<BusInstance *> mInputs;
    DynamicArray<VCAInstance *> mVCAs;
    DynamicArray<Owned<EffectInstance>> mPreFaderEffects, mPostFaderEffects;
    ClockTime mClock = 0;

    TimeUsage mTimeUsage;
    MemoryUsage mMemoryUsage;
    uint32_t mTimePass = 0, mMemoryPass = 0; // in which they began

    float mVolume = 1, mAutomationVolume = 1, mEventVolume = 1, mFinalVolume = 1;
    float mPitch = 1, mAutomationPitch = 1, mEventPitch = 1, mFinalPitch = 1;
    bool mHasOwnTime = false; // the pitch has been something else than 1
    bool mIsVirtual = false;
    bool mIsMetered = false;
    bool mIsOnPort = false;
    bool mIsHeld = false;
};

// For what is planned on the parent's clock: the group's own one begins on a whole sample.
ZIRK_RESULT addInnerGroup(ZIRK::ChannelGroup &parent, ZIRK::ChannelGroup &group);
