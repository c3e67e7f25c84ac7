// Side chains let something listen to the signal of their bus: another effect, such as a compressor, or modulators,
// which follow the level or the spectrum of the signal. A side chain and its listeners find each other by their models,
// among the effects of one event or of the mixer.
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
    ZIRK_RESULT connectTarget(EffectInstance &target); // connects `target` if it listens to this side chain
    void disconnectTarget(EffectInstance &target);

private:
    struct Target
    {
        EffectInstance *effect;
        ZIRK::DSPConnection *connection;
    };

    ZIRK_RESULT createDSP() override { return createUnit(ZIRK_DSP_TYPE_MIXER); }
    ZIRK_RESULT connect() override;
    ZIRK_RESULT applyModelChange(const EffectModel &before) override;
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, float value) override;
    ZIRK_RESULT updateModulatorUse();
    ZIRK_RESULT connectTargets();
    void disconnectTargets();
    bool shouldBeConnected() const { return mSideChainModel.mIsActive && !isMutedOrBypassed(); }

    const SideChainEffectModel &mSideChainModel;
    float mLevel;
    bool mIsConnected = false;
    DynamicArray<Target> mTargets;
};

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
    float level() const { return mLevel; }
    bool feedsSideChain() const override { return true; }

private:
    ZIRK_RESULT createDSP() override;
    ZIRK_RESULT applySettings();
    ZIRK_RESULT resetOwnProperties();
    ZIRK_RESULT connect() override;
    ZIRK_RESULT applyModelChange(const EffectModel &before) override;
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, float value) override;

    const SpectralSideChainEffectModel &mSpectralModel;
    float mLevel;
};

// Connects an effect to the side chains that name it as a target. Side chains that are created later connect to it,
// too.
ZIRK_RESULT connectToSideChains(EffectInstance &listener, DynamicArray<EffectInstance *> &effects);
void disconnectFromSideChains(EffectInstance &listener, DynamicArray<EffectInstance *> &effects);
