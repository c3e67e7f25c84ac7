// A VCA: a fader that scales the volume of buses and other VCAs, independent of their routing.
#pragma once
#include "model/bus.h"

class VCAModel final : public MixerStripModel
{
public:
    VCAModel() : MixerStripModel(ModelType::VCA) {}
    static constexpr TypeSet kTypes = {ModelType::VCA};
    static constexpr const char *kName = "VCAModel";

    void serialize(BankStream &s) override;

    DynamicArray<Ref<MixerStripModel>> mStrips; // buses and VCAs that it controls
};
