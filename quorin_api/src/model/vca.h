// A VCA is a fader that scales the volumes of a set of buses and other VCAs. No sound runs through a VCA.
#pragma once
#include "model/bus.h"

class VCAModel final : public MixerStripModel
{
public:
    VCAModel() : MixerStripModel(ModelType::VCA) {}
    static constexpr TypeSet kTypes = {ModelType::VCA};
    static constexpr const char *kName = "VCAModel";

    void serialize(BankStream &s) override;

    DynamicArray<Ref<MixerStripModel>> mStrips; // the buses and VCAs whose volumes this VCA scales
};
