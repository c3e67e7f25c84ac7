// A capture that starts in the middle of a game first records the current state of the runtime. These functions write
// the state of an object as the commands that would produce it. Each function is implemented next to these commands.
// So are the functions that undo such commands when a replay ends.
#pragma once
#include "api/shadowbus.h"
#include "api/shadowevent.h"

// Makes a replay wait until its sample data are loaded. Writes nothing while this runtime is still loading its own.
void printFlushSampleLoading(CommandPrinter &printer, const Manager &manager);
void printListeners(CommandPrinter &printer, const Manager &manager);
void printGlobalParameters(CommandPrinter &printer, const Manager &manager);
// Also writes those events, buses and VCAs of the bank for which the host has a handle.
void printState(CommandPrinter &printer, const ShadowBank &bank);
void printState(CommandPrinter &printer, const ShadowEventDescription &event);
void printState(CommandPrinter &printer, const ShadowBus &bus);
void printState(CommandPrinter &printer, const ShadowVCA &vca);
void printCreation(CommandPrinter &printer, const ShadowEventInstance &instance);
void printState(CommandPrinter &printer, const ShadowEventInstance &instance); // without its start
void printStart(CommandPrinter &printer, const ShadowEventInstance &instance); // also key-offs, stop and release

// Undoes what a replay has done with the object: unloads banks and sample data, ends event instances, and gives buses
// and VCAs their default settings.
void resetState(const ShadowBank &bank);
void resetState(const ShadowEventDescription &event);
void resetState(const ShadowEventInstance &instance);
void resetState(const ShadowBus &bus, bool isLocked); // `isLocked`: the replay has locked the channel group
void resetState(const ShadowVCA &vca);

// Writes the last command of a capture that the host has stopped.
void printFlushCommands(CommandPrinter &printer, const Manager &manager);
