// Profile, the engine's connection to the tools, takes the packets from the queues.
#include "monitor/monitoring_module.h"

#include <algorithm>

using namespace Monitoring;

constexpr uint64_t kMaxQueuedBytes = 0x200000; // if more bytes are queued, all queued packets are dropped

namespace
{
// A packet of the subtype SwitchState. With such packets, a tool requests a kind of packets or cancels the request, and
// the runtime tells a new tool that a kind of packets is switched off.
struct SwitchPacket
{
    ProfilePacketHeader header;
    uint32_t messageType; // always 0
    uint32_t subtype;     // the subtype that is switched on or off
    uint32_t isOn;
    uint32_t unused[4]; // missing in the packets of some tools
};
static_assert(sizeof(SwitchPacket) == 40);
} // namespace

ZIRK_RESULT Module::init(Profile *profile)
{
    ZIRK_ASSERT_TEXT(!mLock.get(), "mMutex == 0", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(mLock.create());
    mProfile = profile;
    return profile->registerModule(this);
}

bool Module::isRequested(Subtype subtype) const
{
    CritScope lock(mLock);
    return std::any_of(mConnectedTools.begin(), mConnectedTools.end(),
                       [&](const Tool &tool) { return tool.requestedSubtypes >> subtype & 1; });
}

// --- The queues

ZIRK_RESULT Module::addData(OwnedPacket packet)
{
    ZIRK_REQUIRE(packet, ZIRK_ERR_NO_MEMORY);
    CritScope lock(mLock);
    if (mConnectedTools.isEmpty())
        return ZIRK_OK;
    uint64_t queuedBytes = 0;
    int packetCount = 0;
    for (const PacketList &queue : mQueues)
    {
        queuedBytes += queue.bytes();
        packetCount += queue.count();
    }
    if (queuedBytes > kMaxQueuedBytes)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Monitoring::Module", __func__,
                 "Not enough bandwidth to send monitoring data, discarding %d commands (%d bytes worth) due to "
                 "backlog!!\n",
                 packetCount, int(queuedBytes));
        clearQueue();
    }
    mQueues[std::min<uint8_t>(packet->mPacket.subtype, NumSubtypes - 1)].pushBack(std::move(packet));
    return ZIRK_OK;
}

void Module::clearQueue()
{
    CritScope lock(mLock);
    for (PacketList &queue : mQueues)
        queue.clear();
}

void Module::announceState()
{
    for (uint32_t subtype = 0; subtype < NumSubtypes; ++subtype)
    {
        OwnedPacket packet = allocatePacket(sizeof(SwitchPacket));
        if (!packet)
            return;
        reinterpret_cast<SwitchPacket &>(packet->mPacket) = {.header = {.size = sizeof(SwitchPacket),
                                                                        .type = getDataType(),
                                                                        .subtype = SwitchState,
                                                                        .version = kPacketVersion},
                                                             .subtype = subtype};
        CritScope lock(mLock);
        mQueues[SwitchState].pushBack(std::move(packet));
    }
}

// --- Called by Profile

// Selects the queue (mNextQueue) from which writePackets() then sends a packet.
ProfileDataType Module::getPendingDataType()
{
    CritScope lock(mLock);
    for (mNextQueue = 0; mNextQueue < NumSubtypes; ++mNextQueue)
        if (const ProfileDataType type = {getDataType(), uint8_t(mNextQueue)};
            mQueues[mNextQueue].first() && mProfile->isDue(type))
            return type;
    return {};
}

ZIRK_RESULT Module::writePackets(ProfilePacketWriter &writer)
{
    CritScope lock(mLock);
    PacketList &queue = mQueues[mNextQueue];
    if (!queue.first())
        return ZIRK_OK;
    const ZIRK_RESULT result = writer.writePacket(queue.first());
    if (result != ZIRK_ERR_NET_PENDING)
        queue.popFront();
    return result;
}

// Stores that a tool has requested a kind of packets, or no longer wants them.
ZIRK_RESULT Module::readPacket(const ProfilePacketHeader *packet, ProfileClient *client)
{
    const auto *const message = reinterpret_cast<const SwitchPacket *>(packet);
    if (packet->version != kPacketVersion || packet->subtype != SwitchState ||
        packet->size < offsetof(SwitchPacket, unused))
        return ZIRK_OK;
    if (message->messageType != 0)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Monitoring::Module", __func__, "Unsupported packet message type %d\n",
                 int(message->messageType));
    else if (message->subtype >= NumSubtypes)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Monitoring::Module", __func__, "Unsupported packet data sub type %d\n",
                 int(message->subtype));
    else
    {
        CritScope lock(mLock);
        const uint32_t subtypeBit = 1u << message->subtype;
        for (Tool &tool : mConnectedTools)
            if (tool.client == client)
                tool.requestedSubtypes =
                    message->isOn ? tool.requestedSubtypes | subtypeBit : tool.requestedSubtypes & ~subtypeBit;
    }
    return ZIRK_OK;
}

ZIRK_RESULT Module::clientConnected(ProfileClient *client)
{
    CritScope lock(mLock);
    return mConnectedTools.pushBack({client, 0});
}

ZIRK_RESULT Module::clientDisconnected(ProfileClient *client)
{
    CritScope lock(mLock);
    for (int i = mConnectedTools.count() - 1; i >= 0; --i)
        if (mConnectedTools[i].client == client)
            mConnectedTools.removeAt(i);
    // Deletes the packets that no other tool has requested. SwitchState packets stay while any tool is connected.
    for (int subtype = 0; subtype < NumSubtypes; ++subtype)
        if (mConnectedTools.isEmpty() || (subtype != SwitchState && !isRequested(Subtype(subtype))))
            mQueues[subtype].clear();
    return ZIRK_OK;
}
