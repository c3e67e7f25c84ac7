// A side chain sends the signal of its bus to the side-chain input of other effects, such as a compressor, or to
// modulators that react to its level or spectrum. The side chain's model lists these targets by ID. They are searched
// among the effects of the same event or, for buses of the mixer, among those of the mixer.
#pragma once
#include "playback/effect.h"

class SideChainEffectInstance final : public EffectInstance
{
public:
    SideChainEffectInstance(PlaybackCore &core, const SideChainEffectModel &model, const EffectContext &context)
        : EffectInstance(core, model, context), mSideChainModel(model), mLevel(model.mLevel)
    {
    }
    ~SideChainEffectInstance() override;

    const SideChainEffectModel &sideChainModel() const { return mSideChainModel; }
    float level() const { return mLevel; } // dB
    ZIRK_RESULT setMuted(bool muted) override;
    bool feedsSideChain() const override { return true; }
    ZIRK_RESULT connectTarget(EffectInstance &target); // connects `target` if the model lists it
    void disconnectTarget(EffectInstance &target);

private:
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
    ZIRK_RESULT connectTargets();
    void disconnectTargets();
    bool shouldBeConnected() const { return mSideChainModel.mIsActive && !isMutedOrBypassed(); }

    const SideChainEffectModel &mSideChainModel;
    float mLevel;
    bool mIsConnected = false;
    DynamicArray<Target> mTargets;
};

// Measures the spectrum of its bus for modulators. Sends no signal to other effects.
class SpectralSideChainEffectInstance final : public EffectInstance
{
public:
    SpectralSideChainEffectInstance(PlaybackCore &core, const SpectralSideChainEffectModel &model,
                                    const EffectContext &context)
        : EffectInstance(core, model, context), mSpectralModel(model), mLevel(model.mLevel)
    {
    }
    ~SpectralSideChainEffectInstance() override;

    const SpectralSideChainEffectModel &spectralModel() const { return mSpectralModel; }
    float level() const { return mLevel; } // dB
    bool feedsSideChain() const override { return true; }

private:
    ZIRK_RESULT createDSP() override;
    ZIRK_RESULT applyChannelSettings();
    ZIRK_RESULT resetOwnProperties();
    ZIRK_RESULT connect() override;
    ZIRK_RESULT applyModelChange(const EffectModel &oldModel) override;
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, float value) override;

    const SpectralSideChainEffectModel &mSpectralModel;
    float mLevel;
};

// Connects `target` to all side chains in `effects` that list it, and adds `target` to `effects`, where later side
// chains find it.
ZIRK_RESULT connectToSideChains(EffectInstance &target, DynamicArray<EffectInstance *> &effects);
void disconnectFromSideChains(EffectInstance &target, DynamicArray<EffectInstance *> &effects);
