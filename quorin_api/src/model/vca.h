// A VCA is a fader for a set of buses and other VCAs. It scales their volumes wherever they play; no sound runs through
// it.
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
