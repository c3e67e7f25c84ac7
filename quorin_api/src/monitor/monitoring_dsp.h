// Sends the final mix to tools. A DSP unit at the end of the master group copies each block into a ring buffer, without
// locks or allocations in the mixer thread. The update pass makes packets of the blocks.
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
    // Sends the blocks that were mixed since the last call, one packet for each.
    ZIRK_RESULT send(Module &module);

private:
    ZIRK::ChannelGroup *mGroup = nullptr;
    ZIRK::DSP *mDSP = nullptr;
    CaptureRing *mRing = nullptr; // owned by the unit
    int mRate = 0;                // the mixer's sample rate in Hz
    PacketStream mPacket;
};
} // namespace Monitoring
