// Writes the current state of a runtime into a capture that starts in the middle of a game.
#include "api/initialstate.h"

#include "capture/asynccommandprinter.h"

#include <algorithm>

void printInitialState(Manager &manager, AsyncCommandPrinter &printer)
{
    printer.startFrame(true); // `true`: the frame contains commands
    printer.printComment("# Printing initial instance state\n");
    bool hasBanks = false;
    manager.eachBank(
        [&](const ShadowBank &bank)
        {
            printState(printer, bank);
            hasBanks = true;
        });
    if (hasBanks)
        printFlushSampleLoading(printer, manager); // makes a replay wait until the sample data are loaded
    printListeners(printer, manager);
    printGlobalParameters(printer, manager);
    DynamicArray<const ShadowEventInstance *> instances;
    manager.mModels.each<EventModel>(
        [&](const EventModel &event)
        {
            if (!event.mAPIData->mShadow)
                return;
            for (const ShadowEventInstance *instance :
                 static_cast<const ShadowEventDescription &>(*event.mAPIData->mShadow).mInstances)
                // Skips instances whose command of creation is still queued: this command will be captured later.
                if (instance->playingInstance() && instances.pushBack(instance) == ZIRK_OK)
                {
                    printCreation(printer, *instance);
                    printState(printer, *instance);
                }
        });
    // Limits and snapshots depend on the order in which the events have started.
    std::sort(instances.begin(), instances.end(),
              [](const ShadowEventInstance *a, const ShadowEventInstance *b)
              { return int32_t(a->playingInstance()->startCounter() - b->playingInstance()->startCounter()) < 0; });
    for (const ShadowEventInstance *instance : instances)
        printStart(printer, *instance);
    printer.printComment("# Finished printing initial instance state\n");
    printer.finishFrame();
}
