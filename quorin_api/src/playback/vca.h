// The runtime object of a VCA, a fader that scales the volumes of buses and other VCAs. The parents of a VCA are the
// VCAs that control it.
#pragma once
#include "model/vca.h"
#include "playback/playbackcore.h"
#include "playback/property.h"

// The copy of a VCA's state for the host's threads.
class VCAShadow : public ModelShadow
{
public:
    Relaxed<float> mFinalVolume = 1.0f; // VCAInstance::getVolume()
};

class VCAInstance final : public PlaybackPropertyOwner
{
public:
    VCAInstance(PlaybackCore &core, VCAModel &model) : mCore(core), mModel(model) {}
    ~VCAInstance() override;
    ZIRK_RESULT init();
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    // Connects the VCA to its parents. Called again after a bank was loaded, because the bank can contain parents that
    // were missing.
    ZIRK_RESULT acquireParents();

    VCAModel &vcaModel() const { return mModel; }
    // Returns the factor by which the VCA scales volumes: the product of the volume that the host has set, the
    // automated volume, and the volumes of all parents.
    float getVolume() const
    {
        return multiplyLevels(multiplyLevels(mParentGain, mModel.mAPIVolume), mAutomationVolume);
    }
    // Called when getVolume() has changed: applies the new volume to all buses and VCAs that this VCA controls.
    ZIRK_RESULT updateVolume();
    ZIRK_RESULT addControlledBus(BusInstance &bus);
    void removeControlledBus(BusInstance &bus);

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return true; }
    bool isSnapshotTarget() const override { return true; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;
    InstanceFactory &instanceFactory() override { return *mCore.mInstanceFactory; }
    ModulatorManager &modulatorManager() override { return *mCore.mModulators; }

    int mReferences = 1; // see PlaybackCore::acquireVCAInstance

private:
    ZIRK_RESULT addParent(const Ref<VCAModel> &id);
    ZIRK_RESULT updateParentGain(); // calculates mParentGain again after the volume of a parent has changed
    // Whether `other` controls this VCA, directly or through other VCAs.
    bool isControlledBy(const VCAInstance &other) const;

    PlaybackCore &mCore;
    VCAModel &mModel;
    const ModelReference mModelReference{&mModel}; // keeps mModel in memory if its bank is unloaded
    DynamicArray<BusInstance *> mControlledBuses;
    DynamicArray<VCAInstance *> mControlledVCAs;  // the children
    DynamicArray<VCAInstance *> mControllingVCAs; // the parents; this VCA has a reference to each
    float mParentGain = 1;                        // product of the volumes of all parents
    float mAutomationVolume = 1; // authored volume with curves, modulators and snapshots, as a linear factor
};
