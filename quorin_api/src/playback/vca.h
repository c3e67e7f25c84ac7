// VCAs while they play. A VCA is a gain that applies to every bus and VCA that it controls.
#pragma once
#include "model/vca.h"
#include "playback/playbackcore.h"
#include "playback/property.h"

// The host's view of a VCA.
class VCAShadow : public ModelShadow
{
public:
    Relaxed<float> mFinalVolume = 1.0f;
};

class VCAInstance final : public PlaybackPropertyOwner
{
public:
    VCAInstance(PlaybackCore &core, VCAModel &model) : mCore(core), mModel(model) {}
    ~VCAInstance() override;
    ZIRK_RESULT init();
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    ZIRK_RESULT acquireParents(); // connects parents whose bank had not been loaded

    VCAModel &vcaModel() const { return mModel; }
    float getVolume() const
    {
        return multiplyLevels(multiplyLevels(mParentGain, mModel.mAPIVolume), mAutomationVolume);
    }
    ZIRK_RESULT updateVolume();  // also updates everything that this VCA controls
    void disconnectControlled(); // the model is being unloaded: buses and VCAs play on without it
    ZIRK_RESULT addControlledBus(BusInstance &bus);
    void removeControlledBus(BusInstance &bus);

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return true; }
    bool isSnapshotTarget() const override { return true; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;
    InstanceFactory &instanceFactory() override { return *mCore.mInstanceFactory; }
    ModulatorManager &modulatorManager() override { return *mCore.mModulators; }

    int mReferences = 1;

private:
    ZIRK_RESULT addParent(const Ref<VCAModel> &id);
    ZIRK_RESULT updateParentGain();
    bool isControlledBy(const VCAInstance &other) const;

    PlaybackCore &mCore;
    VCAModel &mModel;
    const ModelReference mModelReference{&mModel};
    DynamicArray<BusInstance *> mControlledBuses;
    DynamicArray<VCAInstance *> mControlledVCAs;
    DynamicArray<VCAInstance *> mControllingVCAs; // this VCA holds a reference to each
    float mParentGain = 1;
    float mAutomationVolume = 1;
};
