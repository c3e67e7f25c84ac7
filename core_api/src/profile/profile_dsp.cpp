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

constexpr uint8_t kVersion = 6;
constexpr uint32_t kFirstNodes = 300;
constexpr uint32_t kPicturesPerSecond = 10; // at most, as each costs the mixer as much as dozens of voices
constexpr uint32_t kRecentBlocks = 3;       // mixer blocks; a unit that ran within them counts as active
constexpr int kLoudestDb = 10;

// One unit, as it is sent to tools. The fields are packed without gaps.
struct [[gnu::packed]] ProfileDsp::Node
{
    static constexpr int MAX_CHANNELS = 32;
    enum : uint8_t
    {
        ACTIVE = 1,
        BYPASSED = 2,
        SEND = 4, // how it is connected to the unit above
        SIDECHAIN = 8
    };

    uint64_t unit;     // its handle
    uint64_t owner;    // the channel or group whose chain it is in
    uint64_t returnTo; // the return unit that a send feeds
    int16_t numInputs;
    uint16_t cpuMicroseconds;
    uint8_t flags;
    uint8_t numChannels;
    int8_t peakDb[MAX_CHANNELS];
    char name[32];
};

struct ProfileDsp::Detail
{
    uint64_t start; // the time in which the unit is heard, in samples of its clock
    uint64_t end;
    float peaks[Node::MAX_CHANNELS];
};

struct [[gnu::packed]] ProfileDsp::Picture
{
    uint8_t header[sizeof(ProfilePacketHeader)];
    uint32_t sampleRate;
    uint32_t blockLength;
    Node nodes[];
};

// --- Creation and release

ZIRK_RESULT ProfileDsp::create(Profile *profile, SystemCore *system, ProfileDsp **module)
{
    static_assert(sizeof(Node) == 94 && sizeof(Picture) == 20);
    *module = nullptr;
    Owned<ProfileDsp> made = make<ProfileDsp>(system);
    ZIRK_REQUIRE(made, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(made->makeRoom(kFirstNodes));
    ZIRK_TRY(profile->registerModule(made.get()));
    *module = made.release();
    return ZIRK_OK;
}

ZIRK_RESULT ProfileDsp::release()
{
    Owned<ProfileDsp>{this};
    return ZIRK_OK;
}

ZIRK_RESULT ProfileDsp::makeRoom(uint32_t nodes)
{
    OwnedArray<uint8_t> packet = makeArray<uint8_t>(sizeof(Picture) + uint64_t(nodes) * sizeof(Node));
    OwnedArray<Detail> details = makeArray<Detail>(nodes);
    OwnedArray<Step> path = makeArray<Step>(nodes);
    ZIRK_REQUIRE(packet && details && path, ZIRK_ERR_NO_MEMORY);
    mPacket = std::move(packet);
    mDetails = std::move(details);
    mPath = std::move(path);
    mCapacity = nodes;
    return ZIRK_OK;
}

// --- The mixer

void ProfileDsp::prepareGraph(DSPI *head)
{
    if (!mViewers.load(std::memory_order_relaxed) || mState.load(std::memory_order_acquire) != EMPTY)
        return;
    const uint32_t tick = uint32_t(mSystem->mMixerClock);
    const uint64_t frames = uint64_t(tick - mLastTick) * mSystem->mDSPBlockSize;
    if (mPictureNumber && frames * kPicturesPerSecond < uint32_t(mSystem->mDSPSampleRate))
        return;
    mCount = 0;
    mIsFinished = false;
    ++mPictureNumber;
    bool isWhole;
    {
        SystemCrit levels(mSystem, CRIT_METERING);
        isWhole = walk(head);
    }
    if (isWhole)
        mLastTick = tick;
    mState.store(isWhole ? READY : TOO_SMALL, std::memory_order_release);
}

// Visits the graph depth first, from the head down to the sources. A unit that feeds several others is listed under
// each of them, but its inputs are listed only once. So the walk also ends when the graph has loops.
bool ProfileDsp::walk(DSPI *head)
{
    const uint32_t tick = head->mJob.mTick;
    uint32_t depth = 0;
    const auto enter = [&](DSPI *unit)
    {
        unit->mShownIn = mPictureNumber;
        mPath[depth++] = {unit, unit->mJob.mInputs.first(), false};
    };
    if (!addNode(head, nullptr, tick))
        return false;
    enter(head);
    while (depth)
    {
        Step &step = mPath[depth - 1];
        if (!step.next && !step.isResting)
        {
            step.next = step.unit->mJob.mRestingInputs.first();
            step.isResting = true;
        }
        const DSPConnectionI *const connection = step.next;
        if (!connection)
        {
            --depth;
            continue;
        }
        step.next = (step.isResting ? step.unit->mJob.mRestingInputs : step.unit->mJob.mInputs).next(connection);
        DSPI *const unit = connection->mInputUnit;
        if (!addNode(unit, connection, tick))
            return false;
        if (unit->mShownIn != mPictureNumber)
            enter(unit);
    }
    return true;
}

bool ProfileDsp::addNode(DSPI *unit, const DSPConnectionI *connection, uint32_t tick)
{
    if (mCount == mCapacity)
        return false;
    const DSPClock &job = unit->mJob;
    Detail &detail = mDetails[mCount];
    detail.start = job.mDelayStart >> DSPClock::kFraction;
    detail.end = job.mDelayEnd >> DSPClock::kFraction;
    Node &node = reinterpret_cast<Picture *>(mPacket.get())->nodes[mCount++];
    node = {};
    node.unit = uint64_t(unit);
    node.owner = uint64_t(static_cast<ChannelControlI *>(unit->mOwner));
    if (unit->mDescription.mType == ZIRK_DSP_TYPE_SEND)
        node.returnTo = uint64_t(static_cast<DSPI *>(static_cast<DSPSend *>(unit)->getReturn()));
    node.numInputs = int16_t(std::min(unit->mNumInputs, INT16_MAX));
    if (job.is(DSP_ACTIVE) && tick - job.mTick < kRecentBlocks)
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
        std::copy_n(levels->peaklevel, node.numChannels, detail.peaks);
    }
    return true;
}

// --- Updates

ProfileDataType ProfileDsp::getPendingDataType()
{
    const int state = mState.load(std::memory_order_acquire);
    if (state == TOO_SMALL && makeRoom(mCapacity * 2) == ZIRK_OK)
        mState.store(EMPTY, std::memory_order_release);
    if (state == READY && !mViewers)
        mState.store(EMPTY, std::memory_order_release); // the picture would be out of date for the next viewer
    return state == READY && mViewers ? ProfileDataType{getDataType(), 0} : ProfileDataType{};
}

ZIRK_RESULT ProfileDsp::writePackets(ProfilePacketWriter &writer)
{
    if (!std::exchange(mIsFinished, true))
        finishPicture();
    const ProfilePacketHeader header = {
        .size = uint32_t(sizeof(Picture) + mCount * sizeof(Node)), .type = getDataType(), .version = kVersion};
    Picture *const picture = reinterpret_cast<Picture *>(mPacket.get());
    memcpy(picture->header, &header, sizeof header);
    picture->sampleRate = uint32_t(mSystem->mDSPSampleRate);
    picture->blockLength = mSystem->mDSPBlockSize;
    const ZIRK_RESULT result = writer.writePacket(reinterpret_cast<const ProfilePacketHeader *>(mPacket.get()));
    if (result != ZIRK_ERR_NET_PENDING)
        mState.store(EMPTY, std::memory_order_release);
    return result;
}

// Converts levels and names in the picture. This takes long and no longer needs the units, so the mixer leaves it to
// the update.
void ProfileDsp::finishPicture()
{
    for (uint32_t i = 0; i < mCount; ++i)
    {
        Node &node = reinterpret_cast<Picture *>(mPacket.get())->nodes[i];
        const Detail &detail = mDetails[i];
        for (int channel = 0; channel < node.numChannels; ++channel)
            node.peakDb[channel] =
                int8_t(std::clamp(linearToDecibels(detail.peaks[channel]), kSilenceDb, float(kLoudestDb)));
        if (!mShowsDelays)
            continue;
        char name[sizeof Node::name];
        memcpy(name, node.name, sizeof name);
        ZIRK_snprintf(node.name, sizeof name, "%s [%" PRIu64 " %" PRIu64 "]", name, detail.start, detail.end);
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
        SHOW = 1, // text
        SET_ACTIVE = 2,
        SET_BYPASS = 3
    };
    if (packet->version != 5 && packet->version != kVersion)
        return ZIRK_OK;
    const char *const payload = reinterpret_cast<const char *>(packet + 1);
    const uint32_t size = packet->size - sizeof *packet;
    if (packet->subtype == SHOW)
    {
        char text[16] = {};
        memcpy(text, payload, std::min<uint32_t>(size, sizeof text - 1));
        if (ZIRK_stricmp(text, "Show Delays") == 0)
            mShowsDelays = true;
        else if (ZIRK_stricmp(text, "Show None") == 0)
            mShowsDelays = false;
        return ZIRK_OK;
    }
    uint64_t handle;
    if ((packet->subtype != SET_ACTIVE && packet->subtype != SET_BYPASS) || size <= sizeof handle)
        return ZIRK_OK;
    memcpy(&handle, payload, sizeof handle);
    const bool on = payload[sizeof handle];
    DSPI *unit;
    SystemLockScope scope;
    ZIRK_TRY(DSPI::validate(reinterpret_cast<const void *>(handle), &unit, &scope));
    return packet->subtype == SET_ACTIVE ? unit->setActive(on) : unit->setBypass(on);
}
