#include "monitor/streamprinter.h"

constexpr uint32_t kCommandsVersion = 1;       // version of the packet's content
constexpr uint32_t kBytesBeforeText = 12;      // the version and the time
constexpr uint32_t kFullPacketBytes = 0x40000; // a packet with more text is sent immediately, before the frame ends

// Adds text to the next packet.
ZIRK_RESULT AsyncCommandStreamPrinter::write(const char *text, int length)
{
    if (!mPacket.size())
        mPacket.put(kCommandsVersion, mManager.mPlayback->mRate.toTicks(mManager.mPlayback->mMasterClock));
    mPacket.putBytes(text, uint32_t(length));
    return mPacket.size() <= kBytesBeforeText + kFullPacketBytes ? ZIRK_OK : finishFrameInternal();
}

// Sends the text that was written since the last packet. Called at the end of a frame, or when the packet is full.
ZIRK_RESULT AsyncCommandStreamPrinter::finishFrameInternal()
{
    if (!mPacket.size())
        return ZIRK_OK;
    mPacket.put('\0');
    const ZIRK_RESULT result = mModule.addData(
        mPacket.toPacket(mModule.getDataType(), Monitoring::CapturedCommands, Monitoring::kPacketVersion));
    mPacket.clear();
    return result;
}
