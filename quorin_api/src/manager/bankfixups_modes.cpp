// Sets the speaker modes that old banks don't store: of buses, effects and instruments.
#include "manager/bankfixups.h"
#include "model/effect.h"
#include "model/instrument.h"
#include "runtime/debug.h"
#include "runtime/formatarg.h"
#include "zirk_common.h"
#include "zirk_units.h"

namespace
{
// Copies all fields except for the bus that receives the sound.
void copyOutputMode(OutputRouting &to, const OutputRouting &from)
{
    to.speakerMode = from.speakerMode;
    to.word = from.word;
}

// Sets the speaker mode in which an event's master track sends its sound: that of the event's input bus or, without an
// input bus, that of the track itself. The mixer's master bus sends its sound in its own speaker mode.
void setTrackModes(RuntimeBankModel &bank, const ModelRegistry &models, MasterBusModel &masterBus)
{
    for (const EventModel *event : bank.mModels.all<EventModel>())
    {
        MasterBusModel *track = models.find(event->mMasterTrack);
        const BusModel *modeSource = event->mInputBus ? static_cast<BusModel *>(models.find(event->mInputBus)) : track;
        if (track && modeSource)
            track->mOutput.speakerMode = modeSource->mSpeakerMode;
    }
    if (bank.mHasGlobalMasterBus)
        masterBus.mOutput.speakerMode = masterBus.mSpeakerMode;
}

// An event instrument gets the speaker mode in which the input bus of its nested event sends the sound.
ZIRK_RESULT setNestedEventModes(RuntimeBankModel &bank, const ModelRegistry &models)
{
    for (EventInstrumentModel *instrument : bank.mModels.all<EventInstrumentModel>())
    {
        const EventModel *event = models.get(instrument->mEvent);
        ZIRK_ASSERT(event, ZIRK_ERR_INTERNAL_FAULT);
        if (const InputBusModel *bus = models.find(event->mInputBus))
        {
            copyOutputMode(instrument->mOutput, bus->mOutput);
            continue;
        }
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "PostLoad", "fixUpSpeakerModes",
                 "Event instrument '%s' has missing input bus '%s'\n", IDText(event->mID).text,
                 IDText(event->mInputBus).text);
    }
    return ZIRK_OK;
}

// A multi instrument that a scatterer plays gets the scatterer's speaker mode.
void setPlaylistEntryModes(RuntimeBankModel &bank, const ModelRegistry &models)
{
    for (const ScattererInstrumentModel *scatterer : bank.mModels.all<ScattererInstrumentModel>())
        for (const PlaylistEntry &entry : scatterer->mEntries)
            if (auto *multiInstrument = modelAs<MultiInstrumentModel>(models.find(entry.instrument)))
                copyOutputMode(multiInstrument->mOutput, scatterer->mOutput);
}

// A sidechain effect gets the speaker mode of the next effect after it, or that of the bus's output if the sidechain
// is the last effect.
template <class Bus> ZIRK_RESULT setSideChainModes(RuntimeBankModel &bank, const ModelRegistry &models)
{
    for (Bus *bus : bank.mModels.all<Bus>())
    {
        SpeakerMode nextMode = bus->mOutput.speakerMode;
        for (const auto *effects : {&bus->mPostFaderEffects, &bus->mPreFaderEffects})
            for (int i = effects->count() - 1; i >= 0; --i)
            {
                EffectModel *effect = models.find((*effects)[i]);
                if (effect && effect->mType == ModelType::SideChainEffect)
                    effect->mSpeakerMode = nextMode;
                else if (effect)
                    nextMode = effect->mSpeakerMode;
            }
        ZIRK_TRY(copySpeakerModes(*bus, models)); // from the effects to the lists in the bus
    }
    return ZIRK_OK;
}

// Panners, scatterers and multi instruments that still have no speaker mode (0) get `mode`, that of the master bus.
void setMissingModes(RuntimeBankModel &bank, SpeakerMode mode)
{
    for (BuiltInEffectModel *effect : bank.mModels.all<BuiltInEffectModel>())
    {
        EffectParameterValue *outputMode =
            effect->mDSPType == ZIRK_DSP_TYPE_PAN ? effect->getParameter(ZIRK_DSP_PAN_OUTPUT_SPEAKER_MODE) : nullptr;
        if (outputMode && outputMode->mType == EffectParameterValue::Type::Int && outputMode->mInt == 0)
            outputMode->mInt = int32_t(mode.mode);
    }
    const auto setModeIfMissing = [&](auto instruments)
    {
        for (InstrumentModel *instrument : instruments)
            if (!instrument->mOutput.speakerMode)
                instrument->mOutput.speakerMode = mode;
    };
    setModeIfMissing(bank.mModels.all<ScattererInstrumentModel>());
    setModeIfMissing(bank.mModels.all<MultiInstrumentModel>());
}
} // namespace

ZIRK_RESULT copySpeakerModes(BusModel &bus, const ModelRegistry &models)
{
    const auto copy = [&](const DynamicArray<Ref<EffectModel>> &effects, DynamicArray<uint32_t> &modes) -> ZIRK_RESULT
    {
        ZIRK_TRY(modes.resize(effects.count()));
        for (int i = 0; i < modes.count(); ++i)
        {
            const EffectModel *effect = models.get(effects[i]);
            // A missing effect also gets an entry, because both lists must have the same length.
            modes[i] = effect ? effect->mSpeakerMode : SpeakerMode();
        }
        return ZIRK_OK;
    };
    ZIRK_TRY(copy(bus.mPostFaderEffects, bus.mPostFaderSpeakerModes));
    ZIRK_TRY(copy(bus.mPreFaderEffects, bus.mPreFaderSpeakerModes));
    return ZIRK_OK;
}

ZIRK_RESULT fixUpSpeakerModes(RuntimeBankModel &bank, const ModelRegistry &models, MasterBusModel &masterBus)
{
    const uint32_t version = bank.mFileVersion;
    if (version < 73)
        setTrackModes(bank, models, masterBus);
    if (version < 58)
        ZIRK_TRY(setNestedEventModes(bank, models));
    if (version < 63)
        setPlaylistEntryModes(bank, models);
    if (version >= 59 && version < 75) // in these versions, a programmer instrument without a mode plays in mono
        for (ProgrammerInstrumentModel *instrument : bank.mModels.all<ProgrammerInstrumentModel>())
            if (!instrument->mOutput.speakerMode)
                instrument->mOutput.speakerMode = {ZIRK_SPEAKERMODE_MONO};
    if (version < 74)
    {
        ZIRK_TRY(setSideChainModes<InputBusModel>(bank, models));
        ZIRK_TRY(setSideChainModes<GroupBusModel>(bank, models));
        ZIRK_TRY(setSideChainModes<ReturnBusModel>(bank, models));
        ZIRK_TRY(setSideChainModes<MasterBusModel>(bank, models));
    }
    if (version < 76 && masterBus.mOutput.speakerMode)
        setMissingModes(bank, masterBus.mOutput.speakerMode);
    return ZIRK_OK;
}
