// Effects while they play: a unit of the engine for each, on a bus or as the sound of an instrument. What all kinds
// share is here; each kind has a file of its own.
#pragma once
#include "model/effect.h"
#include "playback/playingevent.h"
#include "playback/property.h"
#include "zirk.hpp"
#include "zirk_dsp.h"

// Where an effect belongs.
struct EffectContext
{
    PlayingEvent *event = nullptr;               // null on the buses of the mixer
    PlaybackPropertyOwner *instrument = nullptr; // the instrument that plays the effect; null on buses
    bool isGlobal = false;
    uint32_t speakerMode = 0; // speaker mode of the effect's output; 0: the mixer's
};

class EffectInstance : public PlaybackPropertyOwner
{
public:
    static ZIRK_RESULT create(PlaybackCore &core, const Ref<EffectModel> &id, const EffectContext &context,
                              Owned<EffectInstance> *effect);
    ~EffectInstance() override;

    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    ZIRK_RESULT setSpeakerMode(uint32_t speakerMode); // of the effect's output

    const EffectModel &effectModel() const { return mModel; }
    ZIRK::DSP *dsp() const { return mDSP; }

    // Called when the bus of the effect is muted or unmuted.
    virtual ZIRK_RESULT setMuted(bool muted);
    // Muted or bypassed: listeners, such as side chains, get no signal from the effect.
    bool isMutedOrBypassed() const { return mIsMuted || mModel.mFlags & EffectModel::Bypassed; }
    // Whether a side chain listens to this effect, or to the return that this send leads to.
    virtual bool feedsSideChain() const { return false; }
    virtual void fireCreatedCallback(bool) {}                   // with false: the effect is about to be destroyed
    virtual ZIRK_RESULT connectMissingBus() { return ZIRK_OK; } // connects a return bus that was missing

    // Who wants to know the effect's levels. The unit measures its levels as long as there is at least one user.
    enum MeterUser : uint32_t
    {
        BusInput = 0x1,  // the first effect of a bus
        BusOutput = 0x2, // the last effect of a bus
        Monitoring = 0x4,
        Modulators = 0x8
    };
    ZIRK_RESULT setMetering(uint32_t users, uint32_t on); // `on`: which of these users want to measure
    virtual ZIRK_RESULT getEffectMeteringInfo(ZIRK_DSP_METERING_INFO *info);

    // --- For the event: how the effect changes the level, and how it follows the event's position.
    virtual void accumulateOverallGain(float &gain) const;
    bool isFinite() const; // the unit says that its sound ends by itself
    ZIRK_RESULT handleEventPositionChange(ZIRK_DSP_PARAMETER_3DATTRIBUTES &one,
                                          ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI &all);
    ZIRK_RESULT setAttenuationRange(float minimum, float maximum);
    ZIRK_RESULT notifyPanStart(); // sounds begin now, so the unit must not glide from the old position

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override;
    bool isSnapshotTarget() const override { return mContext.isGlobal; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;
    InstanceFactory &instanceFactory() override;
    ModulatorManager &modulatorManager() override;

protected:
    EffectInstance(PlaybackCore &core, const EffectModel &model, const EffectContext &context)
        : mCore(core), mModel(model), mContext(context)
    {
    }

    virtual ZIRK_RESULT createDSP() = 0;
    // Called when the effect is complete.
    virtual ZIRK_RESULT connect() { return ZIRK_OK; }
    // A live update has changed the model. `before` is the old one.
    virtual ZIRK_RESULT applyModelChange(const EffectModel &before) = 0;
    // A property that only this kind has.
    virtual ZIRK_RESULT onOwnPropertyChanged(uint32_t index, float value) = 0;
    virtual uint32_t meteringUsersOfInput() const { return BusInput; }
    ZIRK_RESULT createUnit(ZIRK_DSP_TYPE type);
    ZIRK_RESULT setFollowed(bool followed); // the unit is processed even if it isn't audible
    ZIRK_RESULT applyMetering();
    // The effects among which side chains find each other: those of the event, or of the mixer.
    DynamicArray<EffectInstance *> &sideChainEffects() const;

    PlaybackCore &mCore;
    const EffectModel &mModel;
    const ModelReference mModelReference{&mModel};
    const EffectContext mContext;
    ZIRK::DSP *mDSP = nullptr;
    bool mIsMuted = false;

private:
    ZIRK_RESULT init();
    ZIRK_RESULT findSpecialParameters();
    ZIRK_RESULT applyWetDryProperties();
    ZIRK_RESULT setWetDryMix(const float *wet, const float *dry);
    bool isPositionDependent() const { return m3DAttributes >= 0 || mMulti3DAttributes >= 0; }

    float mInputLevel = 1;
    uint32_t mMeterUsers = 0;
    // Indices of the unit's parameters with a special meaning; -1 if it has none.
    int m3DAttributes = -1;
    int mMulti3DAttributes = -1;
    int mOverallGain = -1;
    int mAttenuationRange = -1;
    int mFiniteLength = -1;
};
