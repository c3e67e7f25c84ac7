// For captures that begin while the runtime works: each object as the commands that would bring it about. They stand
// beside the commands.
#pragma once
#include "api/shadowbus.h"
#include "api/shadowevent.h"

void printLoadedSamples(CommandPrinter &printer, const Manager &manager);
void printListeners(CommandPrinter &printer, const Manager &manager);
void printGlobalParameters(CommandPrinter &printer, const Manager &manager);
void printState(CommandPrinter &printer, const ShadowBank &bank); // with what the host has found in it
void printState(CommandPrinter &printer, const ShadowEventDescription &event);
void printState(CommandPrinter &printer, const ShadowBus &bus);
void printState(CommandPrinter &printer, const ShadowVCA &vca);
void printState(CommandPrinter &printer, ShadowEventInstance &instance);
void printInstances(CommandPrinter &printer, const ShadowEventDescription &event);
