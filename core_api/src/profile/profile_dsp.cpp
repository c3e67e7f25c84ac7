// A snapshot is a packet with one node for each unit, and one more for each further unit that this unit feeds. mState
// tells whether the mixer or the update may use the buffers.
#include "profile/profile_dsp.h"
#include "core/systemcore.h"
#include "core/threadsafe.h"
#include "dsp/decibels.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dspi.h"
#include "effect/dsp_return.h"
#include "effect/dsp_send.h"
#include "runtime/strings.h"

#include <cinttypes>
#include <cstring>

constexpr uint8_t kPacketVersion = 6;
constexpr uint32_t kInitialNodeCapacity = 300;
constexpr uint32_t kRecentBlocks = 3; // mixer blocks; a unit that ran within them counts as active
constexpr int kLoudestDb = 10;        // higher peaks are sent as this level

// One unit, as it is sent to tools: without padding between the fields.
struct [[gnu::packed]] ProfileDsp::Node
{
    static constexpr int MAX_CHANNELS = 32;
    enum : uint8_t
    {
        ACTIVE = 1,
        BYPASSED = 2,
        SEND = 4,     // the unit feeds the node above through a send
        SIDECHAIN = 8 // the unit feeds the sidechain of the node above
    };

    uint64_t unit;     // handle of the unit
    uint64_t owner;    // the channel or group that the unit belongs to
    uint64_t returnTo; // only for send units: the return unit that it feeds
    int16_t numInputs;
    uint16_t cpuMicroseconds;
    uint8_t flags;
    uint8_t numChannels;
    int8_t peakDb[MAX_CHANNELS];
    char name[32];
};

// The values of a node that are not in their final form yet: finishSnapshot() writes them into the packet.
struct ProfileDsp::RawValues
{
    uint64_t start; // the unit is heard from `start` to `end`, in samples of its parent's clock: see setDelay
    uint64_t end;
    float peaks[Node::MAX_CHANNELS];
};

// The packet that tools get.
struct [[gnu::packed]] ProfileDsp::GraphSnapshot
{
    uint8_t header[sizeof(ProfilePacketHeader)];
    uint32_t sampleRate;
    uint32_t blockLength;
    Node nodes[];
};

// --- Creation and release

ZIRK_RESULT ProfileDsp::create(Profile *profile, SystemCore *system, ProfileDsp **module)
{
    static_assert(sizeof(Node) == 94 && sizeof(GraphSnapshot) == 20);
    *module = nullptr;
    Owned<ProfileDsp> newModule = make<ProfileDsp>(system);
    ZIRK_REQUIRE(newModule, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(newModule->allocateBuffers(kInitialNodeCapacity));
    ZIRK_TRY(profile->registerModule(newModule.get()));
    *module = newModule.release();
    return ZIRK_OK;
}

ZIRK_RESULT ProfileDsp::release()
{
    Owned<ProfileDsp>{this}; // deletes the object
    return ZIRK_OK;
}

ZIRK_RESULT ProfileDsp::allocateBuffers(uint32_t nodeCount)
{
    OwnedArray<uint8_t> packet = makeArray<uint8_t>(sizeof(GraphSnapshot) + uint64_t(nodeCount) * sizeof(Node));
    OwnedArray<RawValues> rawValues = makeArray<RawValues>(nodeCount);
    OwnedArray<Step> path = makeArray<Step>(nodeCount);
    ZIRK_REQUIRE(packet && rawValues && path, ZIRK_ERR_NO_MEMORY);
    mPacket = std::move(packet);
    mRawValues = std::move(rawValues);
    mPath = std::move(path);
    mNodeCapacity = nodeCount;
    return ZIRK_OK;
}

// --- The mixer

void ProfileDsp::prepareGraph(DSPI *head)
{
    if (!mViewers.load(std::memory_order_relaxed) || mState.load(std::memory_order_acquire) != EMPTY)
        return;
    mNodeCount = 0;
    mIsFinished = false;
    ++mSnapshotNumber;
    bool isComplete;
    {
        SystemCrit meteringLock(mSystem, CRIT_METERING);
        isComplete = addGraph(head);
    }
    mState.store(isComplete ? READY : TOO_SMALL, std::memory_order_release);
}

// Adds all units to the snapshot, depth first, from the head down to the sources. A unit that feeds several others gets
// a node under each of them, but the inputs of the unit are added only once. So this function also ends when the graph
// has loops. Returns false when the buffers are too small.
bool ProfileDsp::addGraph(DSPI *head)
{
    const uint32_t currentTick = head->mJob.mTick; // the mixer block that has just ended
    uint32_t depth = 0;
    const auto addToPath = [&](DSPI *unit)
    {
        unit->mSnapshotNumber = mSnapshotNumber;
        mPath[depth++] = {unit, unit->mJob.mInputs.first(), false};
    };
    if (!addNode(head, nullptr, currentTick))
        return false;
    addToPath(head);
    while (depth)
    {
        Step &step = mPath[depth - 1];
        if (!step.nextInput && !step.visitsSleepingInputs)
        {
            step.nextInput = step.unit->mJob.mSleepingInputs.first();
            step.visitsSleepingInputs = true;
        }
        const DSPConnectionI *const connection = step.nextInput;
        if (!connection)
        {
            --depth;
            continue;
        }
        step.nextInput =
            (step.visitsSleepingInputs ? step.unit->mJob.mSleepingInputs : step.unit->mJob.mInputs).next(connection);
        DSPI *const unit = connection->mInputUnit;
        if (!addNode(unit, connection, currentTick))
            return false;
        if (unit->mSnapshotNumber != mSnapshotNumber)
            addToPath(unit);
    }
    return true;
}

bool ProfileDsp::addNode(DSPI *unit, const DSPConnectionI *connection, uint32_t currentTick)
{
    if (mNodeCount == mNodeCapacity)
        return false;
    const DSPJob &job = unit->mJob;
    RawValues &values = mRawValues[mNodeCount];
    values.start = job.mDelayStart >> DSPClock::kFraction;
    values.end = job.mDelayEnd >> DSPClock::kFraction;
    Node &node = reinterpret_cast<GraphSnapshot *>(mPacket.get())->nodes[mNodeCount++];
    node = {};
    node.unit = uint64_t(unit);
    node.owner = uint64_t(static_cast<ChannelControlI *>(unit->mOwner));
    if (isBuiltIn<DSPSend>(*unit))
        node.returnTo = uint64_t(static_cast<DSPI *>(static_cast<DSPSend *>(unit)->getReturn()));
    node.numInputs = int16_t(std::min(unit->mNumInputs, INT16_MAX));
    if (job.is(DSP_ACTIVE) && currentTick - job.mTick < kRecentBlocks)
    {
        node.flags = Node::ACTIVE;
        node.cpuMicroseconds = uint16_t(std::min<uint32_t>(unit->mCPUExclusive, UINT16_MAX));
    }
    if (job.is(DSP_BYPASS))
        node.flags |= Node::BYPASSED;
    if (connection && connection->mFlags & CONNECTION_SEND)
        node.flags |= Node::SEND;
    if (connection && connection->mFlags & CONNECTION_SIDECHAIN)
        node.flags |= Node::SIDECHAIN;
    const char *const name = unit->name();
    std::memcpy(node.name, name, strnlen(name, sizeof node.name - 1));
    if (const ZIRK_DSP_METERING_INFO *levels = unit->outputLevels())
    {
        node.numChannels = uint8_t(std::clamp<int>(levels->numchannels, 0, Node::MAX_CHANNELS));
        std::copy_n(levels->peaklevel, node.numChannels, values.peaks);
    }
    return true;
}

// --- Updates

ProfileDataType ProfileDsp::getPendingDataType()
{
    const int state = mState.load(std::memory_order_acquire);
    if (state == TOO_SMALL && allocateBuffers(mNodeCapacity * 2) == ZIRK_OK)
        mState.store(EMPTY, std::memory_order_release);
    if (state == READY && !mViewers)
        mState.store(EMPTY, std::memory_order_release); // the snapshot would be too old for the next tool that connects
    return state == READY && mViewers ? ProfileDataType{getDataType(), 0} : ProfileDataType{};
}

ZIRK_RESULT ProfileDsp::writePackets(ProfilePacketWriter &writer)
{
    if (!std::exchange(mIsFinished, true))
        finishSnapshot();
    const ProfilePacketHeader header = {.size = uint32_t(sizeof(GraphSnapshot) + mNodeCount * sizeof(Node)),
                                        .type = getDataType(),
                                        .version = kPacketVersion};
    GraphSnapshot *const snapshot = reinterpret_cast<GraphSnapshot *>(mPacket.get());
    memcpy(snapshot->header, &header, sizeof header);
    snapshot->sampleRate = uint32_t(mSystem->mDSPSampleRate);
    snapshot->blockLength = mSystem->mDSPBlockSize;
    const ZIRK_RESULT result = writer.writePacket(reinterpret_cast<const ProfilePacketHeader *>(mPacket.get()));
    if (result != ZIRK_ERR_NET_PENDING)
        mState.store(EMPTY, std::memory_order_release);
    return result;
}

// Converts levels and names in the snapshot. This would take the mixer too long, so the update does it. The function
// does not use the units, because they may have been released since the snapshot.
void ProfileDsp::finishSnapshot()
{
    for (uint32_t i = 0; i < mNodeCount; ++i)
    {
        Node &node = reinterpret_cast<GraphSnapshot *>(mPacket.get())->nodes[i];
        const RawValues &values = mRawValues[i];
        for (int channel = 0; channel < node.numChannels; ++channel)
            node.peakDb[channel] =
                int8_t(std::clamp(linearToDecibels(values.peaks[channel]), kSilenceDb, float(kLoudestDb)));
        if (!mNamesShowDelays)
            continue;
        char name[sizeof Node::name];
        memcpy(name, node.name, sizeof name);
        ZIRK_snprintf(node.name, sizeof name, "%s [%" PRIu64 " %" PRIu64 "]", name, values.start, values.end);
    }
}

ZIRK_RESULT ProfileDsp::clientStartRequestingDataAsync(ProfileClient *, ProfileDataType)
{
    ++mViewers;
    return ZIRK_OK;
}

ZIRK_RESULT ProfileDsp::clientStopRequestingDataAsync(ProfileClient *, ProfileDataType)
{
    --mViewers;
    return ZIRK_OK;
}

// --- Commands

ZIRK_RESULT ProfileDsp::readPacket(const ProfilePacketHeader *packet, ProfileClient *)
{
    enum : uint8_t
    {
        SHOW_DELAYS = 1, // followed by the text "Show Delays" or "Show None"
        SET_ACTIVE = 2,
        SET_BYPASS = 3
    };
    if (packet->version != 5 && packet->version != kPacketVersion) // version 5 has the same commands
        return ZIRK_OK;
    const char *const payload = reinterpret_cast<const char *>(packet + 1);
    const uint32_t payloadSize = packet->size - sizeof *packet;
    if (packet->subtype == SHOW_DELAYS)
    {
        char text[16] = {};
        memcpy(text, payload, std::min<uint32_t>(payloadSize, sizeof text - 1));
        if (ZIRK_stricmp(text, "Show Delays") == 0)
            mNamesShowDelays = true;
        else if (ZIRK_stricmp(text, "Show None") == 0)
            mNamesShowDelays = false;
        return ZIRK_OK;
    }
    uint64_t handle;
    if ((packet->subtype != SET_ACTIVE && packet->subtype != SET_BYPASS) || payloadSize <= sizeof handle)
        return ZIRK_OK;
    memcpy(&handle, payload, sizeof handle);
    const bool isOn = payload[sizeof handle];
    DSPI *unit;
    SystemLockScope scope;
    ZIRK_TRY(DSPI::validate(reinterpret_cast<const void *>(handle), &unit, &scope));
    return packet->subtype == SET_ACTIVE ? unit->setActive(isOn) : unit->setBypass(isOn);
}
