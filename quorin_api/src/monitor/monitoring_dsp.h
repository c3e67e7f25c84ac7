// Hears the mix for tools: a unit at the end of the master group that passes the sound on and leaves each block in a
// ring. The mixer takes no lock there and no memory; the passes of the runtime make packets of the blocks.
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
    // What has been mixed since the last call.
    ZIRK_RESULT send(Module &module);

private:
    ZIRK::ChannelGroup *mGroup = nullptr;
    ZIRK::DSP *mDSP = nullptr;
    CaptureRing *mRing = nullptr; // the unit's
    int mRate = 0;
    PacketStream mPacket;
};
} // namespace Monitoring
