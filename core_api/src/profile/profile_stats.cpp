#include "profile/profile_stats.h"
#include "core/systemcore.h"
#include "dsp/dsp_codecpool.h"

namespace
{
struct DecoderUsage
{
    int16_t inUse;
    int16_t total; // number of decoders in the pool
};

struct StatsPacket
{
    ProfilePacketHeader header;
    float mixerCpu; // processor time in percent, as in the next three fields
    float streamCpu;
    float updateCpu;
    float geometryCpu;
    int16_t realChannels;
    int16_t softwareChannels; // the limit for realChannels: see System::setSoftwareChannels
    int16_t virtualChannels;
    int16_t maxChannels; // the limit for real and virtual channels together: see System::init
    DecoderUsage decoders[7];
    uint32_t memory; // bytes
    uint32_t peakMemory;
};
static_assert(sizeof(StatsPacket) == 72);
} // namespace

// The kinds of decoders, in the order of StatsPacket::decoders. Kinds 3 and 5 don't exist in this engine, so their
// numbers are always 0.
constexpr int kDecoderKinds[] = {CODEC_KIND_ADPCM, CODEC_KIND_ZADPCM, CODEC_KIND_MPEG, CODEC_KIND_VORBIS, 3, 5,
                                 CODEC_KIND_PCM};

ZIRK_RESULT ProfileStats::create(Profile *profile, SystemCore *system)
{
    Owned<ProfileStats> newModule = make<ProfileStats>(system);
    ZIRK_REQUIRE(newModule, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(profile->registerModule(newModule.get()));
    newModule.release();
    return ZIRK_OK;
}

ZIRK_RESULT ProfileStats::release()
{
    Owned<ProfileStats>{this}; // deletes the object
    return ZIRK_OK;
}

ZIRK_RESULT ProfileStats::writePackets(ProfilePacketWriter &writer)
{
    StatsPacket packet = {.header = {.size = sizeof packet, .type = getDataType()}};
    mSystem->mMixerMeter.getCPUUsage(&packet.mixerCpu);
    mSystem->mStreamMeter.getCPUUsage(&packet.streamCpu);
    mSystem->mUpdateMeter.getCPUUsage(&packet.updateCpu);
    mSystem->mGeometryMeter.getCPUUsage(&packet.geometryCpu);

    int playingCount = 0;
    int realCount = 0;
    mSystem->getChannelsPlaying(&playingCount, &realCount);
    packet.realChannels = int16_t(realCount);
    packet.softwareChannels = int16_t(mSystem->mSoftwareChannels);
    packet.virtualChannels = int16_t(playingCount - realCount);
    packet.maxChannels = int16_t(mSystem->mNumChannels);

    for (size_t i = 0; i < std::size(kDecoderKinds); ++i)
    {
        DSPCodecPool *pool;
        int inUse = 0;
        int total = 0;
        if (mSystem->getDSPCodecPool(kDecoderKinds[i], &pool) == ZIRK_OK)
            pool->getUsage(&inUse, &total);
        packet.decoders[i] = {int16_t(inUse), int16_t(total)};
    }
    packet.memory = MemPool::global().currentBytes();
    packet.peakMemory = MemPool::global().peakBytes();

    return writer.writePacket(&packet.header);
}
