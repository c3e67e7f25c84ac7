// An effect with a built-in DSP unit or a plugin, and the parameter values that are stored in the bank.
#pragma once
#include "playback/effect.h"

class UnitEffectInstance final : public EffectInstance
{
public:
    UnitEffectInstance(PlaybackCore &core, DSPEffectModel &model, const EffectContext &context)
        : EffectInstance(core, model, context), mUnitModel(model)
    {
    }
    ~UnitEffectInstance() override;

    void reportPluginToHost(bool created) override;
    ZIRK_RESULT getEffectMeteringInfo(ZIRK_DSP_METERING_INFO *info) override;

private:
    ZIRK_RESULT createDSP() override;
    ZIRK_RESULT connect() override;
    ZIRK_RESULT applyModelChange(const EffectModel &oldModel) override;
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, float value) override;
    uint32_t meteringUsersOfInput() const override;
    ZIRK_RESULT updateParameterValues(const DSPEffectModel *oldModel = nullptr);
    ZIRK_RESULT setParameter(int index, EffectParameterValue &parameter);
    // `result`: what the unit has returned for the value of parameter `index`. Returns ZIRK_OK if the effect can work
    // nevertheless.
    ZIRK_RESULT ignoreRefusal(int index, ZIRK_RESULT result);
    PluginEffectModel *plugin() const; // the model as a plugin's model; null for built-in units
    bool isObjectPan() const;          // whether the unit plays its input as a 3D object of the device

    DSPEffectModel &mUnitModel;
    bool mIsStub = false;     // the plugin is missing: a mixer unit replaces it, which doesn't change the sound
    bool mHasRefused = false; // the plugin has refused a value, and this was logged
};
