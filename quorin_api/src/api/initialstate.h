// For captures that start while the runtime is in use: these functions write the state of an object as the commands
// that would produce it. Each is implemented beside the commands that it writes.
#pragma once
#include "api/shadowbus.h"
#include "api/shadowevent.h"

void printLoadedSamples(CommandPrinter &printer, const Manager &manager);
void printListeners(CommandPrinter &printer, const Manager &manager);
void printGlobalParameters(CommandPrinter &printer, const Manager &manager);
// These two also write the objects that the host has requested from the bank or event.
void printState(CommandPrinter &printer, const ShadowBank &bank);
void printState(CommandPrinter &printer, const ShadowEventDescription &event);
void printState(CommandPrinter &printer, const ShadowBus &bus);
void printState(CommandPrinter &printer, const ShadowVCA &vca);
void printState(CommandPrinter &printer, ShadowEventInstance &instance);
void printInstances(CommandPrinter &printer, const ShadowEventDescription &event);
