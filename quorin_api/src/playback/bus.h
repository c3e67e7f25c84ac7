// A BusInstance plays the sound of a bus. It has a channel group of the engine, with the bus's effects in its DSP
// chain. There are two kinds: buses of the mixer, which exist once and are reference-counted, and tracks. Each event
// instance has its own tracks, which are destroyed with it.
#pragma once
#include "model/bus.h"
#include "playback/effect.h"
#include "playback/playbackcore.h"
#include "playback/property.h"
#include "playback/usage.h"

class SendEffectInstance;
class VCAInstance;
struct InReturnBus;

// The copy of a mixer bus's state for the host's threads. A bus is also muted or paused if a bus that it plays into is:
// setInheritedMute and setInheritedPaused tell this to the shadow.
class BusShadow : public ModelShadow
{
public:
    virtual void setInheritedMute(bool muted) = 0;
    virtual void setInheritedPaused(bool paused) = 0;

    // Written by the update thread while the bus exists.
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
    // The serial number of the event that the track belongs to; kNoEventSerial for buses of the mixer.
    uint32_t eventSerial() const { return mEvent ? mEvent->serial() : kNoEventSerial; }
    PlayingEvent *event() const { return mEvent; }
    ZIRK::ChannelGroup *channelGroup() const { return mGroup; }
    ZIRK::DSP *returnDSP() const { return mReturnDSP; }
    BusInstance *output() const { return mOutput; }
    const DynamicArray<BusInstance *> &inputs() const { return mInputs; }
    ClockTime clock() const { return mClock; }
    void removeEffect(const EffectModel &model); // called when the effect's model is unloaded
    // Called after a bank was loaded: connects the output, VCAs, effects and return buses that were missing until now.
    ZIRK_RESULT connectMissingParts();
    // Searches this bus and all buses that play into it. Returns null if none of them has this ID.
    BusInstance *findTrack(const ZIRK_GUID &id);
    template <class Step> void eachEffect(Step step) const
    {
        for (const DynamicArray<Owned<EffectInstance>> *effects : {&mPreFaderEffects, &mPostFaderEffects})
            for (const Owned<EffectInstance> &effect : *effects)
                step(*effect);
    }
    const DynamicArray<Owned<EffectInstance>> &preFaderEffects() const { return mPreFaderEffects; }
    const DynamicArray<Owned<EffectInstance>> &postFaderEffects() const { return mPostFaderEffects; }

    // --- Volume and pitch, as linear factors. An event calls setVolume and setPitch on its master track with the
    // host's values. If another event plays this event, the event instrument there calls the functions "FromEvent" with
    // its own volume and pitch. The final volume or pitch is the product of both values and of the bus's own property.
    // The final volume also contains the volume that the host has set for the bus, and the volumes of its VCAs.
    ZIRK_RESULT setVolume(float level);
    ZIRK_RESULT setAutomationVolumeFromEvent(float level);
    ZIRK_RESULT setPitch(float pitch);
    ZIRK_RESULT setAutomationPitchFromEvent(float pitch);
    ZIRK_RESULT applyVolume();
    void updateShadow(); // copies the final volume and the channel group to the BusShadow
    float getFinalVolume() const { return mFinalVolume; }
    float getFinalPitch() const { return mFinalPitch; }

    // --- Mute, pause and port. The host's settings are stored in the model (BusState); these functions apply them.
    ZIRK_RESULT applyMute();
    void applyPaused();
    ZIRK_RESULT attachToOutputPort();
    // Mutes the master track of a virtual event, which continues to play unheard.
    ZIRK_RESULT setVirtualMute(bool muted);
    // Whether this bus, or one that it plays into, is muted or was paused by the host.
    bool isMuted() const;
    bool isPaused() const;

    // --- Pauses. When a bus is paused, everything that plays into it is paused, too. An event is paused with its
    // master track. The mixer fades the sound out and in. pauseAtEndOfPass takes effect at the end of the update pass,
    // together with all other pauses of the pass; pauseNow takes effect immediately.
    void pauseAtEndOfPass(bool paused);
    ZIRK_RESULT pauseNow(bool paused);
    bool isPausedItself() const { return mIsPausedItself; } // false if only a bus that it plays into is paused
    // Whether the clock of the bus doesn't move, so nothing is heard: this bus, or one that it plays into, is paused or
    // has a pitch of 0.
    bool isClockStopped() const;
    // Whether the mixer has paused this bus, or one that it plays into. Differs from isPausedItself during an update
    // pass, because the mixer is told at its end.
    bool isPausedByMixer() const;
    // Returns how fast the bus's clock runs: 1 is the speed of the mixer's clock.
    float speed() const;

    // --- Clocks. Tracks have the same clock as the master track of their event, unless they have or had a pitch other
    // than 1. These functions convert between the clock of this track and that of `master`.
    ClockTime toTrackClock(const BusInstance &master, ClockTime clock) const;
    ClockTime toMasterClock(const BusInstance &master, ClockTime clock) const;

    // --- For events, which call these on their master track.
    // Reads the clocks of this bus and of all buses that play into it. `parentClock` gets the clock of the bus's
    // output.
    ZIRK_RESULT cacheClocks(ClockTime *parentClock = nullptr);
    ZIRK_RESULT resetDSPs();       // clears all DSP units, so that no old tail of an effect is heard
    ZIRK_RESULT resetPausedDSPs(); // calls resetDSPs for all buses whose clock is stopped
    ZIRK_RESULT isIdle(bool *idle) const;
    void disconnectSends(); // disconnects all sends from this return bus
    ZIRK_RESULT setMeteringEnabled(bool enabled);
    // Returns the levels at the start and at the end of the bus's DSP chain. Each pointer may be null.
    ZIRK_RESULT getMeteringInfo(ZIRK_DSP_METERING_INFO *input, ZIRK_DSP_METERING_INFO *output) const;

    // --- CPU time and memory. First, each event adds its own usage to its input bus. Then the sum functions are called
    // for the master bus. They add up the usage of all buses that play into a bus.
    TimeUsage &timeUsage();
    MemoryUsage &memoryUsage();
    void sumTimeUsage();
    ZIRK_RESULT sumMemoryUsage();
    // Returns the mixer's CPU time for the last block, in microseconds. `exclusive`: for the bus's own units and the
    // events that play into it. `inclusive`: for everything that plays into the bus.
    ZIRK_RESULT getMixerTime(uint32_t *exclusive, uint32_t *inclusive);

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return !mEvent || mEvent->isStarted(); }
    bool isSnapshotTarget() const override { return mModel.isGlobal(); }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;
    InstanceFactory &instanceFactory() override;
    ModulatorManager &modulatorManager() override;

    // Events that play into this input bus, without stopped ones.
    IntrusiveList<PlayingEvent, InInputBus> mPlayingEvents;
    IntrusiveList<SendEffectInstance, InReturnBus> mConnectedSends;
    int mReferences = 1; // only for buses of the mixer, see PlaybackCore::acquireBusInstance
    // The mixer's clock when the last reference to the bus was removed, if the bus's clock was stopped at that time;
    // otherwise 0.
    ClockTime mPausedReleaseClock = 0;

private:
    friend class VCAInstance;

    ZIRK_RESULT connectVCA(const Ref<VCAModel> &id);
    ZIRK_RESULT createGroup();
    ZIRK_RESULT createEffects();
    ZIRK_RESULT createEffectsAt(const DynamicArray<Ref<EffectModel>> &models,
                                const DynamicArray<uint32_t> &speakerModes,
                                DynamicArray<Owned<EffectInstance>> &effects, int chainIndex);
    ZIRK_RESULT applyChannelFormats();
    // Called after a live update or the load of a bank: these functions connect what the model names now.
    ZIRK_RESULT updateOutput();
    ZIRK_RESULT updateVCAs();
    ZIRK_RESULT updateEffects(const DynamicArray<Ref<EffectModel>> &models, const DynamicArray<uint32_t> &speakerModes,
                              DynamicArray<Owned<EffectInstance>> &effects, int side);
    ZIRK_RESULT acquireOutput();
    ZIRK_RESULT connectOutput(BusInstance &output, bool isPlaying = false);
    void disconnectOutput();
    ZIRK_RESULT applyPitch();
    ZIRK_RESULT applyMuteState(bool inheritsMute);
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
    uint32_t mTimePass = 0, mMemoryPass = 0; // numbers of the update passes to which the two sums belong

    // The factors of the final values: set by setVolume and setPitch; the property with its curves, modulators and
    // snapshots; set by the functions "FromEvent".
    float mVolume = 1, mAutomationVolume = 1, mEventVolume = 1, mFinalVolume = 1;
    float mPitch = 1, mAutomationPitch = 1, mEventPitch = 1, mFinalPitch = 1;
    bool mHasOwnClock = false; // the pitch is or was other than 1
    bool mVirtualMute = false;
    bool mIsMetered = false;
    bool mIsAttachedToPort = false;
    bool mIsPausedItself = false;
};

// Adds a channel group to `parent`. The group will start exactly at the clock that its setDelay schedules, even if that
// lies between two samples.
ZIRK_RESULT addGroupWithSubsampleStart(ZIRK::ChannelGroup &parent, ZIRK::ChannelGroup &group);
