// Captures the mix for tools: a unit at the end of the master group passes the sound on and copies each block to a ring
// buffer. The mixer takes no lock there and allocates no memory; the runtime's pass makes packets of the blocks.
#pragma once
#include "monitor/monitoring_module.h"
#include "monitor/packetstream.h"
#include "zirk.hpp"

namespace Monitoring
{
class CaptureRing;

class CaptureDSP
{
public:
    ~CaptureDSP() { release(); }

    ZIRK_RESULT create(ZIRK::System &system);
    void release();
    bool isCreated() const { return mDSP; }
    // Sends the blocks that were mixed since the last call.
    ZIRK_RESULT send(Module &module);

private:
    ZIRK::ChannelGroup *mGroup = nullptr;
    ZIRK::DSP *mDSP = nullptr;
    CaptureRing *mRing = nullptr; // owned by the unit
    int mRate = 0;
    PacketStream mPacket;
};
} // namespace Monitoring
