// Writes the current state of a runtime into a capture that starts in the middle of a game.
#include "api/initialstate.h"

#include "capture/asynccommandprinter.h"

void printInitialState(Manager &manager, AsyncCommandPrinter &printer)
{
    printer.startFrame(true); // `true`: the frame contains commands
    printer.printComment("# Printing initial instance state\n");
    manager.eachBank([&](const ShadowBank &bank) { printState(printer, bank); });
    printFlushSampleLoading(printer, manager); // makes a replay wait until the sample data are loaded
    printListeners(printer, manager);
    printGlobalParameters(printer, manager);
    manager.mModels.each<EventModel>(
        [&](const EventModel &event)
        {
            if (event.mAPIData->mShadow)
                printInstances(printer, static_cast<const ShadowEventDescription &>(*event.mAPIData->mShadow));
        });
    printer.printComment("# Finished printing initial instance state\n");
    printer.finishFrame();
}
