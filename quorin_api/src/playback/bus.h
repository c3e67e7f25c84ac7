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
struct InReturnBus; // tag of a list: the sends that play into one return bus

// The copy of a mixer bus's state for the host's threads. If a bus is muted or paused, all buses that play into it are
// muted or paused, too. setInheritedMute and setInheritedPaused tell the shadows of these other buses.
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
    // `event`: the event that a track belongs to. Not used for buses of the mixer.
    BusInstance(PlaybackCore &core, BusModel &model, PlayingEvent *event);
    ~BusInstance() override;
    ZIRK_RESULT init();
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    BusModel &busModel() const { return mModel; }
    // The serial number of the event that the track belongs to; kNoEventSerial for buses of the mixer.
    uint32_t eventSerial() const { return mEvent ? mEvent->serial() : kNoEventSerial; }
    PlayingEvent *event() const { return mEvent; } // the event that the track belongs to; null for buses of the mixer
    ZIRK::ChannelGroup *channelGroup() const { return mGroup; }
    ZIRK::DSP *returnDSP() const { return mReturnDSP; } // receives the signal of sends; null if this isn't a return bus
    BusInstance *output() const { return mOutput; }     // the bus that this bus plays into, or null
    const DynamicArray<BusInstance *> &inputs() const { return mInputs; } // the buses that play into this bus
    // The clocks of the channel group, and of the group that the bus plays into, as cacheClocks has read them.
    ClockTime clock() const { return mClock; }
    ClockTime outputClock() const { return mOutputClock; }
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

    // --- Volume and pitch, as linear factors. The final volume and the final pitch are products of these factors:
    // - the arguments of setVolume and setPitch: for the master track of an event, what the host has set for the event
    //   (the pitch is also changed by the Doppler effect)
    // - the volume and pitch of the instrument that plays the event, if it is nested
    // - the bus's own properties Volume and Pitch
    // - only for the volume: what the host has set for the bus, and the volumes of the bus's VCAs
    ZIRK_RESULT setVolume(float level);
    ZIRK_RESULT setInstrumentVolume(float level);
    ZIRK_RESULT setPitch(float pitch);
    ZIRK_RESULT setInstrumentPitch(float pitch);
    ZIRK_RESULT applyVolume(); // calculates the final volume and passes it to the engine
    void updateShadow();       // copies the final volume and the channel group to the BusShadow
    float getFinalVolume() const { return mFinalVolume; }
    float finalVolumeWithoutSideChains() const; // without changes of the property Volume that follow a sidechain
    float getFinalPitch() const { return mFinalPitch; }

    // --- Mute, pause and port. The host's settings are stored in the model (BusState); these functions apply them.
    ZIRK_RESULT applyMute();
    void applyPaused();
    // Sends the bus to an additional output of the device, such as the speaker of a game controller.
    ZIRK_RESULT attachToOutputPort();
    // Mutes the master track of a virtual event, which continues to play unheard.
    ZIRK_RESULT setVirtualMute(bool muted);
    // Whether this bus, or a bus that it plays into, is muted. Doesn't include the mute of an authoring tool.
    bool isMuted() const;
    // Whether the host has paused this bus, or a bus that it plays into.
    bool isPaused() const;

    // --- Pauses. When a bus is paused, everything that plays into it is paused, too. An event is paused with its
    // master track. The mixer fades the sound out and in. pauseAtEndOfPass takes effect at the end of the update pass,
    // together with all other pauses of the pass; pauseNow takes effect immediately.
    void pauseAtEndOfPass(bool paused);
    ZIRK_RESULT pauseNow(bool paused);
    // Whether pauseAtEndOfPass or pauseNow has paused this bus. Pauses of the buses that it plays into don't count.
    bool isPausedItself() const { return mIsPausedItself; }
    // Whether the clock of the bus doesn't move, so nothing is heard: this bus, or a bus that it plays into, is paused
    // or has a pitch of 0.
    bool isClockStopped() const override;
    // Whether the mixer has already paused this bus, or a bus that it plays into. After pauseAtEndOfPass, the mixer
    // pauses the bus only at the end of the update pass.
    bool isPausedByMixer() const;
    // Returns how fast the bus's clock runs: 1 is the speed of the mixer's clock.
    float speed() const;

    // --- Clocks, effect tails and levels.
    // Relates the clock of this track to that of its event, which is the clock of the event's master track. The two
    // clocks are the same, unless the track has or had a pitch other than 1.
    GroupClock clockInEvent() const;
    ZIRK_RESULT cacheClocks(); // reads the clocks of this bus and of all buses that play into it
    // Clears all DSP units of this bus and of all buses that play into it, so that no old tail of an effect is heard.
    ZIRK_RESULT resetDSPs();
    ZIRK_RESULT resetPausedDSPs();        // like resetDSPs, but only for buses whose clock is stopped
    ZIRK_RESULT isIdle(bool *idle) const; // whether the mixer has nothing to process for the bus: no sound and no tail
    void disconnectSends();               // disconnects all sends from this return bus
    ZIRK_RESULT setMeteringEnabled(bool enabled); // must be on for getMeteringInfo
    // Returns the levels at the start and at the end of the bus's DSP chain. Each pointer may be null.
    ZIRK_RESULT getMeteringInfo(ZIRK_DSP_METERING_INFO *input, ZIRK_DSP_METERING_INFO *output) const;

    // --- CPU time and memory. First, each event adds its own usage to the bus that it plays into. Then sumTimeUsage
    // and sumMemoryUsage are called for the master bus. For each bus, they add the usage of all buses that play into
    // it.
    //
    // The next two functions return the sums of the current update pass. The first call in a pass sets the sums to 0.
    TimeUsage &timeUsage();
    MemoryUsage &memoryUsage();
    void sumTimeUsage();
    ZIRK_RESULT sumMemoryUsage();
    // Returns the mixer's CPU time for the last block, in microseconds. `exclusive`: for the bus's own units and the
    // events that play into it. `inclusive`: for everything that plays into the bus.
    ZIRK_RESULT getMixerTime(uint32_t *exclusive, uint32_t *inclusive);

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return !mEvent || mEvent->isActive(); }
    bool isSnapshotTarget() const override { return mModel.isGlobal(); }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;
    InstanceFactory &instanceFactory() override;
    ModulatorManager &modulatorManager() override;

    // The events that play into this bus, without stopped ones.
    IntrusiveList<PlayingEvent, InInputBus> mPlayingEvents;
    IntrusiveList<SendEffectInstance, InReturnBus> mConnectedSends;
    int mReferences = 1; // reference count; only for buses of the mixer, see PlaybackCore::acquireBusInstance
    // The mixer's clock when the last reference to the bus was removed; 0 if the bus's clock wasn't stopped at that
    // time. A bus that is paused and has no references is destroyed two mixer blocks after this time.
    ClockTime mReleaseClock = 0;

private:
    friend class VCAInstance;

    ZIRK_RESULT connectVCA(const Ref<VCAModel> &id);
    ZIRK_RESULT createGroup(); // creates the channel group and, for a return bus, the return unit
    ZIRK_RESULT createEffects();
    // Creates the effects of `models`, and inserts them at `chainIndex` of the group's DSP chain.
    ZIRK_RESULT createEffectsAt(const DynamicArray<Ref<EffectModel>> &models,
                                const DynamicArray<uint32_t> &speakerModes,
                                DynamicArray<Owned<EffectInstance>> &effects, int chainIndex);
    ZIRK_RESULT applyChannelFormats(); // sets the speaker modes of the fader and of the return unit
    // The next three functions connect the bus to the output, the VCAs and the effects that its model now refers to.
    // They are called after a live update, and after a bank was loaded. `side`: 1 for the pre-fader effects, -1 for the
    // post-fader effects.
    ZIRK_RESULT updateOutput();
    ZIRK_RESULT updateVCAs();
    ZIRK_RESULT updateEffects(const DynamicArray<Ref<EffectModel>> &models, const DynamicArray<uint32_t> &speakerModes,
                              DynamicArray<Owned<EffectInstance>> &effects, int side);
    ZIRK_RESULT acquireOutput(); // connects a new bus to the bus or output port that its model refers to
    // `isPlaying`: whether this bus plays already. If so, it keeps its clock. A new bus takes over the output's clock.
    ZIRK_RESULT connectOutput(BusInstance &output, bool isPlaying = false);
    void disconnectOutput(); // from then on, the bus plays into the engine's master group
    // Returns the final volume for this value of the property Volume, but without the volume of the instrument.
    float volumeWith(float automationVolume) const;
    ZIRK_RESULT applyPitch();
    // Mutes or unmutes this bus and all buses that play into it. `inheritsMute`: a bus that this bus plays into is
    // muted.
    ZIRK_RESULT applyMuteState(bool inheritsMute);
    void setInheritedPaused(bool paused); // tells the shadows of this bus and of all buses that play into it
    ZIRK_RESULT updateMetering();         // tells the units of the bus which levels they must measure
    // Returns null for tracks, and for buses of which the host has no handle.
    BusShadow *shadow() const { return mEvent ? nullptr : static_cast<BusShadow *>(mModel.mPlayingShadow); }

    PlaybackCore &mCore;
    BusModel &mModel;
    const ModelReference mModelReference{&mModel}; // mModel isn't deleted while the bus exists
    PlayingEvent *const mEvent;
    ZIRK::ChannelGroup *mGroup = nullptr;
    ZIRK::DSP *mReturnDSP = nullptr;
    BusInstance *mOutput = nullptr;
    DynamicArray<BusInstance *> mInputs;
    DynamicArray<VCAInstance *> mVCAs;
    DynamicArray<Owned<EffectInstance>> mPreFaderEffects, mPostFaderEffects;
    ClockTime mClock = 0, mOutputClock = 0;

    TimeUsage mTimeUsage;
    MemoryUsage mMemoryUsage;
    uint32_t mTimeUsagePass = 0, mMemoryUsagePass = 0; // numbers of the update passes to which the two sums belong

    // The final volume and pitch, and their factors. mVolume and mPitch: set by setVolume and setPitch.
    // mAutomationVolume and mAutomationPitch: the values of the bus's properties. mInstrumentVolume and
    // mInstrumentPitch: those of the instrument that plays the event, set by setInstrumentVolume and
    // setInstrumentPitch.
    float mVolume = 1, mAutomationVolume = 1, mInstrumentVolume = 1, mFinalVolume = 1;
    float mPitch = 1, mAutomationPitch = 1, mInstrumentPitch = 1, mFinalPitch = 1;
    bool mIsMutedAsVirtual = false; // the bus is the master track of a virtual event; see setVirtualMute
    bool mIsMetered = false;
    bool mIsAttachedToPort = false;
    bool mIsPausedItself = false;
};

// Adds a channel group to `parent`. The group will start exactly at the time that its setDelay schedules, even if this
// time lies between two samples.
ZIRK_RESULT addGroupWithSubsampleStart(ZIRK::ChannelGroup &parent, ZIRK::ChannelGroup &group);
