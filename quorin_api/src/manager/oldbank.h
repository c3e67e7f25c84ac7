// A bank of an older version during its conversion, and the conversion steps. The table in bankfixups.cpp lists which
// bank versions need which steps.
#pragma once
#include "bank/runtimebank.h"
#include "model/instrument.h"
#include "model/modulator.h"

struct OldBank
{
    RuntimeBankModel &bank;
    // The models of all loaded banks. `get` logs a warning if a model is missing, `find` doesn't.
    ModelRegistry &models;
    const HotSwapLookup *liveUpdate; // for a bank from a live update: the models that the bank has changed; else null

    // False if another bank with the same model was loaded earlier: the model was already converted with that bank.
    bool needsConversion(const ModelBase &model) const
    {
        return liveUpdate ? liveUpdate->contains(model) : model.mBankCount == 1;
    }
    // Returns null if the model is missing, or if it was already converted with another bank.
    template <class Kind> Kind *findUnconverted(const Ref<Kind> &id) const
    {
        Kind *model = models.get(id);
        return model && needsConversion(*model) ? model : nullptr;
    }

    // Calls `step` with each model of this bank that is of one of these classes and needs conversion. `step` may return
    // a result: a failure ends the loop. (`models.each` visits the models of all loaded banks, converted or not.)
    template <class... Kinds, class Step> ZIRK_RESULT eachUnconverted(Step step) const
    {
        ZIRK_RESULT result = ZIRK_OK;
        (void)((eachOf<Kinds>(step, result) && ...));
        return result;
    }
    // Like `eachUnconverted`, for all classes of instruments that have a volume of their own in old banks.
    template <class Step> ZIRK_RESULT eachInstrument(Step step) const
    {
        return eachUnconverted<EventInstrumentModel, WaveformInstrumentModel, MultiInstrumentModel,
                               ScattererInstrumentModel, ProgrammerInstrumentModel>(step);
    }
    template <class Step> ZIRK_RESULT eachEnvelope(Step step) const
    {
        return eachUnconverted<ModulatorModel>(
            [&](ModulatorModel &modulator)
            {
                return modulator.mKind == ModulatorModel::Kind::AHDSR
                           ? call(step, static_cast<AHDSRModulatorModel &>(modulator))
                           : ZIRK_OK;
            });
    }

private:
    template <class Step, class Model> static ZIRK_RESULT call(Step &step, Model &model)
    {
        if constexpr (std::is_void_v<decltype(step(model))>)
            return step(model), ZIRK_OK;
        else
            return step(model);
    }
    // The loop of `eachUnconverted` for one class. `result` receives the first failure, which ends the loop and makes
    // the function return false.
    template <class Kind, class Step> bool eachOf(Step &step, ZIRK_RESULT &result) const
    {
        for (Kind *model : bank.mModels.all<Kind>())
            if (needsConversion(*model) && result == ZIRK_OK)
                result = call(step, *model);
        return result == ZIRK_OK;
    }
};

// Returns the property's mapping, which converts slider positions to values; null if there is none or if it has no
// points.
inline const MappingModel *findMapping(const OldBank &old, const PropertyModel &property)
{
    const MappingModel *mapping = old.models.find(property.mMapping);
    return mapping && !mapping->mPoints.isEmpty() ? mapping : nullptr;
}

// Each function is one conversion step, and is explained where it is implemented.
namespace BankStep
{
// Instruments and modulators.
ZIRK_RESULT moveLoadingModes(const OldBank &old);
ZIRK_RESULT setAutoPitchAtMinimum(const OldBank &old);
ZIRK_RESULT replacePlaceholderEffects(const OldBank &old);
ZIRK_RESULT loopTimeLockedInstruments(const OldBank &old);
ZIRK_RESULT convertModulationAmounts(const OldBank &old);
ZIRK_RESULT addVolumesToCurves(const OldBank &old);
ZIRK_RESULT makeEnvelopesLinear(const OldBank &old);
ZIRK_RESULT setCutFlagOfEndlessPlaylists(const OldBank &old);
ZIRK_RESULT setEnvelopeFinalValues(const OldBank &old);
ZIRK_RESULT convertEnvelopeTimesToMs(const OldBank &old);
ZIRK_RESULT removeOldProperties(const OldBank &old);
ZIRK_RESULT removeOldCurves(const OldBank &old);

// The mixer, events and parameters.
ZIRK_RESULT bypassLoudnessMeters(const OldBank &old);
ZIRK_RESULT moveSpeakerModes(const OldBank &old);
ZIRK_RESULT markTopLevelEvents(const OldBank &old);
ZIRK_RESULT markSnapshotEvents(const OldBank &old);
ZIRK_RESULT assignTracksToEvents(const OldBank &old);
ZIRK_RESULT linkVCAs(const OldBank &old);
ZIRK_RESULT enableSideChainInputs(const OldBank &old);
ZIRK_RESULT setMeteringEffects(const OldBank &old);
ZIRK_RESULT markReadOnlyParameters(const OldBank &old);
ZIRK_RESULT removeEmptyLayouts(const OldBank &old);
ZIRK_RESULT calculateParameterIDs(const OldBank &old);
ZIRK_RESULT moveRangesIntoConditions(const OldBank &old);
ZIRK_RESULT setEventDistances(const OldBank &old);
ZIRK_RESULT markLabeledParameters(const OldBank &old);
ZIRK_RESULT createSeekModulators(const OldBank &old);
} // namespace BankStep
