#include "model/hotswaplookup.h"

#include "model/effect.h"
#include "model/event.h"
#include "model/instrument.h"
#include "model/modulator.h"
#include "model/snapshot.h"
#include "model/timeline.h"
#include "model/vca.h"

// Swaps the data of two models of the class `Model`. Always returns true.
template <class Model> static bool swapDataAs(ModelBase &a, ModelBase &b)
{
    Model temporary;
    temporary = std::move(static_cast<Model &>(a));
    static_cast<Model &>(a) = std::move(static_cast<Model &>(b));
    static_cast<Model &>(b) = std::move(temporary);
    return true;
}

// Swaps the data of two models whose class is one of `Models`.
template <class... Models> static void swapData(ModelBase &a, ModelBase &b)
{
    (void)((a.isA(Models::kTypes) && swapDataAs<Models>(a, b)) || ...);
}

HotSwapLookup::~HotSwapLookup()
{
    for (auto oldVersion = mOldVersions.begin(); oldVersion.isValid(); oldVersion.advance())
        Owned<ModelBase>(oldVersion->value).reset();
}

ZIRK_RESULT HotSwapLookup::replace(ModelBase &model, Owned<ModelBase> newVersion)
{
    ZIRK_ASSERT(model.mType == newVersion->mType, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(mOldVersions.insert(key(model), newVersion.get()));
    ModelBase &oldVersion = *newVersion.release(); // gets the old data of `model` when the data are swapped below
    if (model.mType == ModelType::Modulator)
        withModulatorClass(static_cast<const ModulatorModel &>(model).mKind,
                           [&]<class Modulator>() { swapDataAs<Modulator>(model, oldVersion); });
    else
        swapData<InputBusModel, GroupBusModel, ReturnBusModel, MasterBusModel, OutputPortModel, BuiltInEffectModel,
                 PluginEffectModel, SendEffectModel, SideChainEffectModel, SpectralSideChainEffectModel, VCAModel,
                 TimelineModel, ProgrammerInstrumentModel, EffectInstrumentModel, MultiInstrumentModel,
                 ScattererInstrumentModel, EventInstrumentModel, WaveformInstrumentModel, CommandInstrumentModel,
                 SilenceInstrumentModel, LooseWaveformResourceModel, ControllerModel, EventModel, SnapshotModel,
                 ParameterModel, ParameterLayoutModel, CurveModel, MappingModel>(model, oldVersion);
    // `oldVersion` now has the waveform's old data. Samples that are already loaded belong to the old data, so they now
    // refer to `oldVersion`.
    if (auto *waveform = modelAs<WaveformResourceModel>(&oldVersion); waveform && waveform->mInstance)
        waveform->mInstance->setModel(*waveform);
    return ZIRK_OK;
}

// Writes a model to `bytes`, and returns the size. 0 if writing fails.
static uint64_t serializeModel(ModelBase &model, DynamicArray<uint8_t> &bytes)
{
    for (;;)
    {
        BankStream s({bytes.data(), size_t(bytes.count())});
        model.serialize(s);
        if (s.mResult != ZIRK_OK)
            return 0;
        if (s.mPosition <= uint64_t(bytes.count()))
            return s.mPosition;
        if (s.mPosition > INT32_MAX / 2 || bytes.resize(int(s.mPosition) * 3 / 2) != ZIRK_OK)
            return 0;
    }
}

bool ModelComparison::areEqual(ModelBase &a, ModelBase &b)
{
    const uint64_t size = serializeModel(a, mBytes[0]);
    return size > 0 && serializeModel(b, mBytes[1]) == size &&
           std::memcmp(mBytes[0].data(), mBytes[1].data(), size_t(size)) == 0;
}
