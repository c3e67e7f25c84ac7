// A sidechain sends the signal of its bus to the sidechain input of other effects, such as a compressor, or to
// modulators that react to its level or spectrum. The sidechain's model lists the IDs of these targets. A sidechain
// only finds targets in its own event or, if it is on a bus of the mixer, on buses of the mixer.
#pragma once
#include "playback/effect.h"

// Sends the signal of its bus to other effects, and measures its level for modulators.
class SideChainEffectInstance final : public EffectInstance
{
public:
    SideChainEffectInstance(PlaybackCore &core, const SideChainEffectModel &model, const EffectContext &context)
        : EffectInstance(core, model, context), mSideChainModel(model), mLevel(model.mLevel)
    {
    }
    ~SideChainEffectInstance() override;

    float level() const { return mLevel; } // gain of the signal for the targets and modulators, in dB
    ZIRK_RESULT setMuted(bool muted) override;
    bool feedsSideChain() const override { return true; }
    bool feedsModulator(const ZIRK_GUID &id) const override { return mSideChainModel.mModulators.contains(id); }
    ZIRK_RESULT connectTarget(EffectInstance &target); // connects `target` if the model lists it
    void disconnectTarget(EffectInstance &target);

private:
    // An effect that gets the signal, and the connection to its sidechain input.
    struct Target
    {
        EffectInstance *effect;
        ZIRK::DSPConnection *connection;
    };

    ZIRK_RESULT createDSP() override { return createUnit(ZIRK_DSP_TYPE_MIXER); }
    ZIRK_RESULT connect() override;
    ZIRK_RESULT applyModelChange(const EffectModel &oldModel) override;
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, float value) override;
    ZIRK_RESULT updateModulatorMetering(); // measures the level only if the model lists modulators
    ZIRK_RESULT connectTargets();          // connects all effects that the model lists and that already play
    void disconnectTargets();
    // Whether the targets must get the signal now.
    bool shouldBeConnected() const { return mSideChainModel.mIsActive && !isMutedOrBypassed(); }

    const SideChainEffectModel &mSideChainModel;
    float mLevel; // dB
    // Whether the targets get the signal now. If so, an effect that is created later is connected, too, if the model
    // lists it. False for example while the bus is muted.
    bool mIsConnected = false;
    DynamicArray<Target> mTargets;
};

// A sidechain that measures the spectrum of its bus for modulators. Sends no signal to other effects.
class SpectralSideChainEffectInstance final : public EffectInstance
{
public:
    SpectralSideChainEffectInstance(PlaybackCore &core, const SpectralSideChainEffectModel &model,
                                    const EffectContext &context)
        : EffectInstance(core, model, context), mSpectralModel(model), mLevel(model.mLevel)
    {
    }
    ~SpectralSideChainEffectInstance() override;

    float level() const { return mLevel; } // gain by which modulators multiply the measured level, in dB
    bool feedsSideChain() const override { return true; }
    bool feedsModulator(const ZIRK_GUID &id) const override { return mSpectralModel.mModulators.contains(id); }

private:
    ZIRK_RESULT createDSP() override;
    ZIRK_RESULT applyChannelSettings(); // tells the unit which channel it must analyse, or how to mix the channels
    ZIRK_RESULT resetOwnProperties();
    ZIRK_RESULT connect() override;
    ZIRK_RESULT applyModelChange(const EffectModel &oldModel) override;
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, float value) override;

    const SpectralSideChainEffectModel &mSpectralModel;
    float mLevel; // dB
};

// Connects `target` to all sidechains in `effects` whose models list `target`. Then adds `target` to `effects`, where
// sidechains that are created later can find it.
ZIRK_RESULT connectToSideChains(EffectInstance &target, DynamicArray<EffectInstance *> &effects);
// Removes `target` from `effects`, and disconnects the sidechains from `target`.
void disconnectFromSideChains(EffectInstance &target, DynamicArray<EffectInstance *> &effects);
