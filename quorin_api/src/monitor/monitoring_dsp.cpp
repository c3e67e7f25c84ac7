#include "monitor/monitoring_dsp.h"
#include "runtime/convert.h"
#include "zirk_dsp.h"

#include <cfloat>
#include <cmath>
#include <cstring>

using namespace Monitoring;

constexpr uint32_t kBlocks = 64; // size of the ring buffer in mixer blocks; 64 blocks of 512 frames take 0.7 seconds
// Version of the packet's content, which CaptureDSP::send describes. The packet's header has a version of its own,
// kPacketVersion.
constexpr uint32_t kLayoutVersion = 2;

// A lock-free ring buffer of blocks. The mixer thread writes, and the update pass reads. The number of channels may
// change from block to block: a unit or a bus can mix in another format than the output.
class Monitoring::CaptureRing
{
public:
    struct Block
    {
        uint64_t clock; // mixer clock at the start of the block
        uint32_t frames;
        uint32_t channels;
        uint32_t start = 0; // index of the first sample in mSamples

        uint32_t sampleCount() const { return frames * channels; }
    };

    ZIRK_RESULT init(uint32_t samplesPerBlock)
    {
        mSize = samplesPerBlock * kBlocks;
        mSamples = makeArray<float>(mSize);
        return mSamples ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
    }

    // Stores a block. Drops the block if the ring is full.
    void write(Block block, const float *samples)
    {
        const uint32_t written = mWritten.load(std::memory_order_relaxed);
        const uint32_t read = mRead.load(std::memory_order_acquire);
        uint32_t end = mSize; // of the free samples that begin at block.start
        if (written != read)
        {
            const Block &oldest = mBlocks[read % kBlocks], &newest = mBlocks[(written - 1) % kBlocks];
            block.start = newest.start + newest.sampleCount();
            if (block.start > oldest.start && mSize - block.start < block.sampleCount())
                block.start = 0; // the samples of a block are never split
            if (block.start <= oldest.start)
                end = oldest.start;
        }
        if (written - read == kBlocks || end - block.start < block.sampleCount())
            return;
        mBlocks[written % kBlocks] = block;
        memcpy(&mSamples[block.start], samples, block.sampleCount() * sizeof(float));
        mWritten.store(written + 1, std::memory_order_release);
    }
    // Calls `use` with each block that was written since the last call, and frees the block afterwards.
    template <class Use> void read(Use use)
    {
        const uint32_t written = mWritten.load(std::memory_order_acquire);
        for (uint32_t read = mRead.load(std::memory_order_relaxed); read != written;)
        {
            const Block &block = mBlocks[read % kBlocks];
            use(block, &mSamples[block.start]);
            mRead.store(++read, std::memory_order_release);
        }
    }

private:
    Block mBlocks[kBlocks];
    OwnedArray<float> mSamples;         // of all blocks
    uint32_t mSize = 0;                 // of mSamples
    std::atomic<uint32_t> mWritten = 0; // how many blocks were written so far; may overflow
    std::atomic<uint32_t> mRead = 0;    // how many blocks were read so far; may overflow
};

static CaptureRing *ringOf(ZIRK_DSP_STATE *state)
{
    void *ring = nullptr;
    state->functions->getuserdata(state, &ring);
    return static_cast<CaptureRing *>(ring);
}

// The unit's callback for each block: passes the signal on unchanged, and copies it into the ring buffer.
static ZIRK_RESULT captureBlock(ZIRK_DSP_STATE *state, float *in, float *out, unsigned int length, int channels, int *)
{
    memcpy(out, in, length * uint32_t(channels) * sizeof(float));
    uint64_t clock = 0;
    unsigned int offset, audibleFrames;
    state->functions->getclock(state, &clock, &offset, &audibleFrames);
    ringOf(state)->write({clock, length, uint32_t(channels)}, in);
    return ZIRK_OK;
}

static ZIRK_RESULT releaseRing(ZIRK_DSP_STATE *state)
{
    Owned<CaptureRing>{ringOf(state)};
    return ZIRK_OK;
}

// Lets the unit also run in silence, when other units are skipped, so that the recording has no gaps.
static ZIRK_RESULT processAlways(ZIRK_DSP_STATE *, bool, unsigned int, unsigned int, int, ZIRK_SPEAKERMODE)
{
    return ZIRK_OK;
}

// Creates the unit, and puts it at the end of the master group.
ZIRK_RESULT CaptureDSP::create(ZIRK::System &system)
{
    unsigned int blockLength;
    ZIRK_SPEAKERMODE mode;
    int channels;
    ZIRK_TRY(system.getDSPBufferSize(&blockLength, nullptr));
    ZIRK_TRY(system.getSoftwareFormat(&mRate, &mode, &channels));
    if (mode != ZIRK_SPEAKERMODE_RAW)
        ZIRK_TRY(system.getSpeakerModeChannels(mode, &channels));
    ZIRK_TRY(system.getMasterChannelGroup(&mGroup));
    Owned<CaptureRing> ring = make<CaptureRing>();
    ZIRK_REQUIRE(ring, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(ring->init(blockLength * uint32_t(channels)));

    const ZIRK_DSP_DESCRIPTION description = {.sdkversion = ZIRK_DSP_SDK_VERSION,
                                              .name = "Profile",
                                              .version = 0x20000,
                                              .numinputbuffers = 1,
                                              .numoutputbuffers = 1,
                                              .release = releaseRing,
                                              .read = captureBlock,
                                              .processquery = processAlways,
                                              .userdata = ring.get()};
    ZIRK_TRY(system.createDSP(&description, &mDSP));
    mRing = ring.release();
    const ZIRK_RESULT result = mGroup->addDSP(0, mDSP);
    if (result != ZIRK_OK)
        release();
    return result;
}

// Removes the unit from the master group. As soon as the mixer no longer uses the unit, the engine deletes it, and
// calls releaseRing() to delete the ring buffer.
void CaptureDSP::release()
{
    if (!mDSP)
        return;
    mGroup->removeDSP(mDSP);
    ZIRK_CHECK(mDSP->release() == ZIRK_OK);
    mDSP = nullptr;
    mRing = nullptr;
}

// The packet, by offset in bytes; the header takes the first 12:
//
//   12  u32   version of this layout: 2
//   16  GUID  0
//   32  u64   mixer clock at the start of the block
//   40  u32   frames
//   44  u32   channels
//   48  f32   the highest absolute sample value in the block
//   52  u32   sample rate
//   56  i16   the samples, scaled so that the highest one becomes 32767
ZIRK_RESULT CaptureDSP::send(Module &module)
{
    if (!mRing)
        return ZIRK_OK;
    ZIRK_RESULT firstFailure = ZIRK_OK;
    mRing->read(
        [&](const CaptureRing::Block &block, const float *samples)
        {
            const uint32_t sampleCount = block.sampleCount();
            float peak = 0;
            for (uint32_t i = 0; i < sampleCount; ++i)
                peak = std::fabs(samples[i]) > peak ? std::fabs(samples[i]) : peak; // ignores NaN
            peak = std::min(peak, FLT_MAX);
            mPacket.clear();
            mPacket.put(kLayoutVersion, ZIRK_GUID{}, block.clock, block.frames, block.channels, peak, uint32_t(mRate));
            const double scale = peak > FLT_EPSILON ? 32767.0 / peak : 0;
            for (uint32_t i = 0; i < sampleCount; ++i)
                mPacket.put(saturate<int16_t>(samples[i] * scale));
            const ZIRK_RESULT result =
                module.addData(mPacket.toPacket(ZIRK_PROFILE_DATATYPE_MONITORING, CapturedOutput, kPacketVersion));
            firstFailure = firstFailure == ZIRK_OK ? result : firstFailure;
        });
    return firstFailure;
}
