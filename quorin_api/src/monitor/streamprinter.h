// Sends the host's calls to tools, as the text of a capture (capture/asynccommandprinter.h). The calls of each update
// pass (a frame of the capture) form a packet, or several packets if there are many calls.
#pragma once
#include "capture/asynccommandprinter.h"
#include "monitor/monitoring_module.h"
#include "monitor/packetstream.h"

class AsyncCommandStreamPrinter final : public AsyncCommandPrinter
{
public:
    AsyncCommandStreamPrinter(Manager &manager, Monitoring::Module &module)
        : AsyncCommandPrinter(manager), mManager(manager), mModule(module)
    {
    }

private:
    ZIRK_RESULT write(const char *text, int length) override;
    ZIRK_RESULT finishFrameInternal() override;

    Manager &mManager;
    Monitoring::Module &mModule;
    PacketStream mPacket; // the payload of the next packet: the calls of the current frame that weren't sent yet
};
