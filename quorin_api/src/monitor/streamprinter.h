// Sends the host's calls to tools, as the text of a capture (capture/asynccommandprinter.h). Each frame is one packet.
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
    PacketStream mPacket;
};
