// An EffectInstance plays an effect: it has a DSP unit of the engine, on a bus or as the sound of an instrument. This
// is the base class; each kind of effect has a file of its own.
#pragma once
#include "model/effect.h"
#include "playback/playingevent.h"
#include "playback/property.h"
#include "zirk.hpp"
#include "zirk_dsp.h"

// Where an effect is used.
struct EffectContext
{
    PlayingEvent *event;          // null for effects on buses of the mixer
    PlaybackPropertyOwner &owner; // the bus that contains the effect, or the instrument that plays it
    uint32_t speakerMode;         // speaker mode of the effect's output; 0: that of the mixer
};

class EffectInstance : public PlaybackPropertyOwner
{
public:
    // Creates the effect that plays the model with this ID.
    static ZIRK_RESULT create(PlaybackCore &core, const Ref<EffectModel> &id, const EffectContext &context,
                              Owned<EffectInstance> *effect);
    ~EffectInstance() override;

    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    // Sets the speaker mode of the effect's output. 0: that of the mixer.
    ZIRK_RESULT setSpeakerMode(uint32_t speakerMode);

    const EffectModel &effectModel() const { return mModel; }
    ZIRK::DSP *dsp() const { return mDSP; }

    // Called when the bus of the effect is muted or unmuted.
    virtual ZIRK_RESULT setMuted(bool muted);
    // If true, a sidechain sends no signal to its targets and modulators.
    bool isMutedOrBypassed() const { return mIsMuted || mModel.mFlags & EffectModel::Bypassed; }
    // Whether modulators or other effects react to the signal of this effect, even while nobody hears the signal. True
    // for sidechains, and for sends to a return bus that contains an effect for which this function returns true.
    virtual bool feedsSideChain() const { return false; }
    // Whether the effect is a sidechain whose model lists the modulator with this ID.
    virtual bool feedsModulator(const ZIRK_GUID &) const { return false; }
    // Tells the host that a plugin's unit was created (true) or will be destroyed (false).
    virtual void reportPluginToHost(bool) {}
    // For sends: connects the return bus, if it was missing until now.
    virtual ZIRK_RESULT connectMissingBus() { return ZIRK_OK; }

    // Who reads the levels of the effect. The unit measures them while it has at least one user.
    enum MeterUser : uint32_t
    {
        BusInput = 0x1,   // the bus, for its input level; only a user of the first effect on the bus
        BusOutput = 0x2,  // the bus, for its output level; only a user of the last effect on the bus
        Monitoring = 0x4, // a tool shows the levels
        Modulators = 0x8  // modulators that react to the level
    };
    // Sets which of the users in `changedUsers` need levels: those that are also in `activeUsers`. Nothing changes for
    // users that aren't in `changedUsers`.
    ZIRK_RESULT setMetering(uint32_t changedUsers, uint32_t activeUsers);
    // Returns the levels of the effect's output.
    virtual ZIRK_RESULT getEffectMeteringInfo(ZIRK_DSP_METERING_INFO *info);

    // --- Called by the event that the effect belongs to.

    // Called for all effects of a track, from the last one to the first. `gain` is the estimated gain of everything
    // after this effect. The function adds this effect to the estimate: most effects multiply `gain`, and a send adds
    // to it. `followsSideChains` says whether changes of levels count that follow a sidechain.
    virtual void accumulateOverallGain(float &gain, bool followsSideChains) const;
    bool isFinite() const; // whether the sound of the effect ends by itself, as the unit reports
    // Gives the event's new 3D position to the unit. `perListener`: the position relative to each listener, for units
    // that support several listeners. `closest`: the position relative to the closest listener, for all other units.
    // Changes neither argument.
    ZIRK_RESULT handleEventPositionChange(ZIRK_DSP_PARAMETER_3DATTRIBUTES &closest,
                                          ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI &perListener);
    // Tells the unit the distances between which the event becomes softer.
    ZIRK_RESULT setAttenuationRange(float minimum, float maximum);
    // Called when sounds begin: a panner jumps to the new position instead of moving there.
    ZIRK_RESULT notifyPanStart();

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return mContext.owner.isActive(); }
    bool isClockStopped() const override { return mContext.owner.isClockStopped(); }
    bool isSnapshotTarget() const override { return mContext.owner.isSnapshotTarget(); }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;
    InstanceFactory &instanceFactory() override { return mContext.owner.instanceFactory(); }
    ModulatorManager &modulatorManager() override { return mContext.owner.modulatorManager(); }

protected:
    EffectInstance(PlaybackCore &core, const EffectModel &model, const EffectContext &context)
        : mCore(core), mModel(model), mContext(context)
    {
    }

    virtual ZIRK_RESULT createDSP() = 0;
    // Connects the effect to others. Called at the end of its creation.
    virtual ZIRK_RESULT connect() { return ZIRK_OK; }
    // Called after a live update has changed the model. `oldModel` is the old version.
    virtual ZIRK_RESULT applyModelChange(const EffectModel &oldModel) = 0;
    // Gets the new value of a property that only this kind of effect has. `index`: a PropertyIndex.
    virtual ZIRK_RESULT onOwnPropertyChanged(uint32_t index, float value) = 0;
    // Returns the users (MeterUser) that need the level of the unit's input. All other users need the output level.
    virtual uint32_t meteringUsersOfInput() const { return BusInput; }
    ZIRK_RESULT createUnit(ZIRK_DSP_TYPE type); // for createDSP: creates mDSP as a built-in unit of the engine
    // Sets whether the mixer processes the unit even if its output isn't audible.
    ZIRK_RESULT setAlwaysProcessed(bool always);
    ZIRK_RESULT applyMetering(); // tells the unit which levels it must measure for mMeterUsers
    // Returns the sidechains of the same event (or of the mixer), and the effects to which these sidechains may send.
    DynamicArray<EffectInstance *> &sideChainEffects() const;

    PlaybackCore &mCore;
    const EffectModel &mModel;
    const ModelReference mModelReference{&mModel}; // keeps mModel in memory, even if its bank is unloaded
    const EffectContext mContext;
    ZIRK::DSP *mDSP = nullptr;
    bool mIsMuted = false;

private:
    ZIRK_RESULT init();
    ZIRK_RESULT findDataParameters(); // finds m3DAttributes and the other indices below
    ZIRK_RESULT applyWetDryProperties();
    // Sets the gains of the unit's output (wet) and of the unprocessed signal (dry). Null: this gain doesn't change.
    ZIRK_RESULT setWetDryMix(const float *wet, const float *dry);
    bool isPositionDependent() const { return m3DAttributes >= 0 || mMulti3DAttributes >= 0; }

    float mInputGain = 1;     // gain of the unit's input; the property InputLevel as a factor
    uint32_t mMeterUsers = 0; // bits of MeterUser
    // Indices of the unit's data parameters; -1 if the unit doesn't have the parameter.
    int m3DAttributes = -1;      // gets the event's position relative to the closest listener
    int mMulti3DAttributes = -1; // gets the event's position relative to each listener
    int mOverallGain = -1;       // returns how much the unit changes the event's loudness
    int mAttenuationRange = -1;  // gets the event's minimum and maximum distance
    int mFiniteLength = -1;      // returns whether the unit's sound ends by itself
};
