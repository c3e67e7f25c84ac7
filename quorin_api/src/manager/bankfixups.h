// Converts the models of old banks to the newest form. This happens once, when a bank is loaded, so that playback only
// has to know that form.
#pragma once
#include "bank/runtimebank.h"

// Converts a bank's models. Call it once for each bank, when its models are registered. Models that an earlier bank
// also contains are converted already, and are left as they are. With `update`, only the models that the live update
// has changed are converted. A failure ends the load of the bank.
ZIRK_RESULT fixUpBank(RuntimeBankModel &bank, ModelRegistry &models, const HotSwapLookup *update = nullptr);

// Fills in the speaker modes that old banks leave to the mixer. Call it before fixUpBank, or later, when the bank with
// the mixer is loaded. A second call changes nothing.
ZIRK_RESULT fixUpSpeakerModes(RuntimeBankModel &bank, const ModelRegistry &models, MasterBusModel &masterBus);

// Copies the speaker modes of a bus's effects into the bus, where newer banks store them.
ZIRK_RESULT copySpeakerModes(BusModel &bus, const ModelRegistry &models);
