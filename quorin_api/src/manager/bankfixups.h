// Banks of old versions lack what later ones store. It is worked out once, when the bank has come, so that all that
// plays sees models of one form.
#pragma once
#include "bank/runtimebank.h"

// Once for each bank, when the registry has its models. Only those change that no other bank has brought before, or
// that the live update has changed: the others have been through it. A failure ends the load of the bank.
ZIRK_RESULT fixUpBank(RuntimeBankModel &bank, ModelRegistry &models, const HotSwapLookup *update = nullptr);

// Old banks leave some speaker modes to the mixer: before fixUpBank, or later, when the bank with the mixer comes.
// Doing it again changes nothing.
ZIRK_RESULT fixUpSpeakerModes(RuntimeBankModel &bank, const ModelRegistry &models, MasterBusModel &masterBus);

// For banks that have the speaker modes in the effects, not in their bus.
ZIRK_RESULT copySpeakerModes(BusModel &bus, const ModelRegistry &models);
