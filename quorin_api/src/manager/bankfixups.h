// Converts the models of older bank versions to the newest version when the bank is loaded. So all other code only has
// to know the newest version.
#pragma once
#include "bank/runtimebank.h"

// Converts the models of a bank. Call this once for each bank, after its models were registered. Models that another
// loaded bank also contains aren't converted again. If `liveUpdate` isn't null, only the models that this live update
// has changed are converted. If the conversion fails, the load of the bank must fail, too.
ZIRK_RESULT fixUpBank(RuntimeBankModel &bank, ModelRegistry &models, const HotSwapLookup *liveUpdate = nullptr);

// Sets the speaker modes that old banks don't store. They are derived from other speaker modes, among them that of the
// master bus. Call this before fixUpBank. If the bank with the master bus isn't loaded yet, call this function when
// that bank is loaded. A second call changes nothing.
ZIRK_RESULT fixUpSpeakerModes(RuntimeBankModel &bank, const ModelRegistry &models, MasterBusModel &masterBus);

// Copies the speaker modes of a bus's effects into the bus, where newer banks store them.
ZIRK_RESULT copySpeakerModes(BusModel &bus, const ModelRegistry &models);
