// Buses while they play. Each has a channel group, with the bus's effects in its DSP chain. Buses of the mixer exist
// once, and are reference-counted. Tracks of an event exist for each instance, and are destroyed with it.
#pragma once
#include "model/bus.h"
#include "playback/effect.h"
#include "playback/playbackcore.h"
#include "playback/property.h"
#include "playback/usage.h"

class SendEffectInstance;
class VCAInstance;
struct InReturnBus;

// The host's view of a mixer bus. The shadow is told when the bus inherits a mute or a pause from the buses that it
// plays into.
class BusShadow : public ModelShadow
{
public:
    virtual void setInheritedMute(bool muted) = 0;
    virtual void setInheritedPaused(bool paused) = 0;

    // Written by the update thread while the bus plays.
    Relaxed<float> mFinalVolume = 1.0f;
    std::atomic<ZIRK::ChannelGroup *> mGroup = nullptr;
    PublishedUsage mUsage;
};

class BusInstance final : public PlaybackPropertyOwner,
                          public ListNode<BusInstance, InBuses>,
                          public ListNode<BusInstance, InEvent>,
                          public ListNode<BusInstance, InPendingPauses>
{
public:
    BusInstance(PlaybackCore &core, BusModel &model, PlayingEvent *event);
    ~BusInstance() override;
    ZIRK_RESULT init();
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    BusModel &busModel() const { return mModel; }
    uint32_t eventSerial() const { return mEvent ? mEvent->serial() : kNoEventSerial; }
    PlayingEvent *event() const { return mEvent; }
    ZIRK::ChannelGroup *channelGroup() const { return mGroup; }
    ZIRK::DSP *returnDSP() const { return mReturnDSP; }
    BusInstance *output() const { return mOutput; }
    const DynamicArray<BusInstance *> &inputs() const { return mInputs; }
    ClockTime clock() const { return mClock; }
    void removeEffect(const EffectModel &model); // the model is being unloaded
    // Connects what was missing until a bank was loaded: the output, VCAs, effects, and the returns of sends.
    ZIRK_RESULT connectMissingParts();
    // Searches this bus and all buses that lead to it. Null if none of them has that ID.
    BusInstance *findTrack(const ZIRK_GUID &id);
    template <class Step> void eachEffect(Step step) const
    {
        for (const DynamicArray<Owned<EffectInstance>> *effects : {&mPreFaderEffects, &mPostFaderEffects})
            for (const Owned<EffectInstance> &effect : *effects)
                step(*effect);
    }
    const DynamicArray<Owned<EffectInstance>> &preFaderEffects() const { return mPreFaderEffects; }
    const DynamicArray<Owned<EffectInstance>> &postFaderEffects() const { return mPostFaderEffects; }

    // --- Volume and pitch. Each is the product of the host's value, the author's value with its automation, and the
    // event's value. The volume is also multiplied by the volumes of the VCAs.
    ZIRK_RESULT setVolume(float level);
    ZIRK_RESULT setAutomationVolumeFromEvent(float level);
    ZIRK_RESULT setPitch(float pitch);
    ZIRK_RESULT setAutomationPitchFromEvent(float pitch);
    ZIRK_RESULT applyVolume();
    void updateShadow(); // for the host
    float getFinalVolume() const { return mFinalVolume; }
    float getFinalPitch() const { return mFinalPitch; }

    // --- The host's settings are kept in the model. These functions apply them.
    ZIRK_RESULT applyMute();
    void applyPaused();
    ZIRK_RESULT attachToOutputPort();
    // Mutes the master track of a virtual event, which plays on unheard. The host's mute is BusState::mAPIMute.
    ZIRK_RESULT setVirtualMute(bool muted);
    bool isMuted() const;
    bool isPaused() const;

    // --- Pauses. When a bus is paused, everything that plays into it is paused, too. An event is paused by its master
    // track. `pauseAtEndOfPass` takes effect once all host calls of the frame are known, `pauseNow` at once. The mixer
    // adds the fades.
    void pauseAtEndOfPass(bool paused);
    ZIRK_RESULT pauseNow(bool paused);
    bool isPausedItself() const { return mIsPausedItself; } // only this bus, not those that it leads to
    // Whether the bus's clock stands still, so that nothing is heard: this bus, or one that it leads to, is paused or
    // has a pitch of 0.
    bool isClockStopped() const;
    // Whether the mixer holds this bus, or one that it leads to. Pauses reach the mixer only at the end of a pass, and
    // so do their ends.
    bool isPausedByMixer() const;
    // Speed of the bus's clock, relative to the mixer's.
    float speed() const;

    // --- Clocks. A track that has a pitch of its own, or has had one, no longer shares the clock of its event's master
    // track.
    ClockTime toTrackClock(const BusInstance &master, ClockTime clock) const;
    ClockTime toMasterClock(const BusInstance &master, ClockTime clock) const;

    // --- For events, which call these on their master track.
    ZIRK_RESULT cacheClocks(ClockTime *parentClock = nullptr);
    ZIRK_RESULT resetDSPs();       // clears all units, so that no tail is heard again
    ZIRK_RESULT resetPausedDSPs(); // the same, but only for buses that are frozen: see isClockStopped()
    ZIRK_RESULT isIdle(bool *idle) const;
    void disconnectSends(); // all sends that lead to this bus
    ZIRK_RESULT setMeteringEnabled(bool enabled);
    // `input` and `output` may each be null.
    ZIRK_RESULT getMeteringInfo(ZIRK_DSP_METERING_INFO *input, ZIRK_DSP_METERING_INFO *output) const;

    // --- CPU time and memory. Events first add their own usage to their input bus. Then each bus sums up everything
    // that leads to it, beginning with the master bus.
    TimeUsage &timeUsage();
    MemoryUsage &memoryUsage();
    void sumTimeUsage();
    ZIRK_RESULT sumMemoryUsage();
    // In microseconds of the last block. `exclusive`: the bus's own units and the events that play into it.
    // `inclusive`: everything that leads to the bus.
    ZIRK_RESULT getMixerTime(uint32_t *exclusive, uint32_t *inclusive);

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return !mEvent || mEvent->isStarted(); }
    bool isSnapshotTarget() const override { return mModel.isGlobal(); }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;
    InstanceFactory &instanceFactory() override;
    ModulatorManager &modulatorManager() override;

    // Events that play into this input bus. Stopped events are not in the list.
    IntrusiveList<PlayingEvent, InInputBus> mPlayingEvents;
    IntrusiveList<SendEffectInstance, InReturnBus> mConnectedSends;
    int mReferences = 1;
    // If the bus was paused when its last reference was removed: the mixer clock at that time. Else 0.
    ClockTime mPausedReleaseClock = 0;

private:
    friend class VCAInstance;

    ZIRK_RESULT connectVCA(const Ref<VCAModel> &id);
    ZIRK_RESULT createGroup();
    ZIRK_RESULT createEffects();
    ZIRK_RESULT createEffectsAt(const DynamicArray<Ref<EffectModel>> &models, const DynamicArray<uint32_t> &modes,
                                DynamicArray<Owned<EffectInstance>> &effects, int chainIndex);
    ZIRK_RESULT applyChannelFormats();
    ZIRK_RESULT updateOutput();
    ZIRK_RESULT updateVCAs();
    ZIRK_RESULT updateEffects(const DynamicArray<Ref<EffectModel>> &models, const DynamicArray<uint32_t> &modes,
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
    const ModelReference mModelReference{&mModel};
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
    uint32_t mTimePass = 0, mMemoryPass = 0; // the passes that these sums belong to

    float mVolume = 1, mAutomationVolume = 1, mEventVolume = 1, mFinalVolume = 1;
    float mPitch = 1, mAutomationPitch = 1, mEventPitch = 1, mFinalPitch = 1;
    bool mHasOwnClock = false; // the pitch has differed from 1 at some time
    bool mVirtualMute = false;
    bool mIsMetered = false;
    bool mIsOnPort = false;
    bool mIsPausedItself = false;
};

// Adds a group whose start is planned on the parent's clock. The group's own clock then begins on a whole sample.
ZIRK_RESULT addGroupOnParentClock(ZIRK::ChannelGroup &parent, ZIRK::ChannelGroup &group);
