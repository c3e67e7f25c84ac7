// The resampler, which converts a source to the mixer's sample rate. Also compressed samples, which are decoded while
// they play, and the pool of units that play them.
#include "dsp/dsp_codec.h"
#include "dsp/dsp_codecpool.h"
#include "dsp/resample_kernels.h"
#include "support/graph_rig.h"

namespace
{
constexpr uint64_t kWholeFrame = uint64_t(1) << 32; // one frame: positions have 32 fractional bits

// A source of the frames 0, 1, 2 ... as floats. Each read returns at most `framesPerRead` frames.
struct CountingSource
{
    uint32_t nextFrame = 0;
    uint32_t length = UINT32_MAX;
    uint32_t framesPerRead = UINT32_MAX;
    ZIRK_RESULT result = ZIRK_OK; // returned by each read before the end

    static ZIRK_RESULT read(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *)
    {
        CountingSource &self = *static_cast<CountingSource *>(static_cast<void *>(DSPI::from(state)->mUserData));
        *frames = std::min({*frames, self.framesPerRead, self.length - self.nextFrame});
        for (uint32_t i = 0; i < *frames; ++i)
            static_cast<float *>(buffer)[i] = float(self.nextFrame++);
        return self.nextFrame == self.length ? ZIRK_ERR_FILE_EOF : self.result;
    }
};

// A resampler that plays a CountingSource.
struct ResamplerRig : GraphRig
{
    ResamplerRig() : GraphRig(64, ZIRK_SPEAKERMODE_MONO), resampler(builtIn<DSPResampler>())
    {
        resampler->mReadCallback = CountingSource::read;
        resampler->mUserData = &countingSource;
    }

    // Returns the next output of the resampler. A speed of 1 plays one frame of the source per sample.
    Samples read(int frames, float speed)
    {
        Samples out(frames);
        int channels = 1;
        resampler->setFrequency(speed * float(mDSPSampleRate));
        EXPECT_EQ(resampler->readInternal(out.data(), &channels, frames), ZIRK_OK);
        return out;
    }

    CountingSource countingSource;
    DSPResampler *resampler;
};
} // namespace

TEST(Resampler, ReproducesTheSourceAtEverySpeed)
{
    for (const int method : {kResampleLinear, kResampleCubic, kResampleSpline})
        for (const float speed : {1.0f, 0.91875f, 0.1f, 2.0f, 10.0f, 20.0f})
            for (const uint32_t framesPerRead : {64u, 7u})
            {
                SCOPED_TRACE("speed " + std::to_string(speed) + ", method " + std::to_string(method));
                ResamplerRig rig;
                rig.resampler->mResamplerMethod = method;
                rig.countingSource.framesPerRead = framesPerRead;
                for (int block = 0, frame = 0; block < 5; ++block)
                    for (const float sample : rig.read(100, speed))
                    {
                        // Before the first frame the signal is constant, so the interpolation is less exact at the
                        // start.
                        const float expected = float(frame++) * speed;
                        ASSERT_NEAR(sample, expected, expected < 3 ? 0.1 : 1e-4 * (1 + expected)) << "frame " << frame;
                    }
            }
}

TEST(Resampler, PlaysTheSourceToItsLastFrame)
{
    for (const uint32_t length : {1u, 63u, 64u, 65u, 150u})
        for (const float speed : {1.0f, 0.5f, 3.0f})
        {
            SCOPED_TRACE(std::to_string(length) + " frames, speed " + std::to_string(speed));
            ResamplerRig rig;
            rig.countingSource.length = length;
            const Samples out = rig.read(400, speed);
            const int audibleFrames = int(std::ceil(float(length) / speed));
            // After this output frame, the source has no next frame for the interpolation.
            const int lastExactFrame = int(float(length - 1) / speed);
            EXPECT_NEAR(out[lastExactFrame], float(lastExactFrame) * speed, 1e-3);
            for (int i = audibleFrames; i < 400; ++i)
                ASSERT_EQ(out[i], 0.0f) << "frame " << i;
            ++rig.mMixerBlockNumber; // the unit is free from the next block on
            EXPECT_TRUE(rig.resampler->isAvailable());
        }
}

TEST(Resampler, ASourceThatReturnsNoDataEnds)
{
    ResamplerRig rig;
    rig.countingSource.framesPerRead = 0;
    EXPECT_EQ(rig.read(100, 1), silence(100));
}

TEST(Resampler, ReturnsTheErrorOfItsSource)
{
    ResamplerRig rig;
    rig.countingSource.result = ZIRK_ERR_DRIVER_FAILED;
    float out[64];
    int channels = 1;
    rig.resampler->setFrequency(48000);
    EXPECT_EQ(rig.resampler->readInternal(out, &channels, 64), ZIRK_ERR_DRIVER_FAILED);
}

TEST(Resampler, RunsAUnitAtAnotherRate)
{
    GraphRig rig(64, ZIRK_SPEAKERMODE_MONO);
    Samples line;
    for (int i = 0; i < 1000; ++i)
        line.push_back(float(i) / 1000);
    DSPI *source = rig.source(mono(line));
    DSPResampler *resampler = rig.builtIn<DSPResampler>();
    ASSERT_EQ(resampler->setInput(source), ZIRK_OK);
    resampler->setFrequency(0.5f * float(rig.mDSPSampleRate));
    const Samples out = rig.render(resampler, 4).left();
    for (int i = 0; i < 256; ++i)
        ASSERT_NEAR(out[i], float(i) / 2000, 1e-5) << "frame " << i;
}

// --- Compressed samples. The codec of these tests decodes nothing: its data are floats, and each float is the number
// of its frame. Like a real codec, this codec can only seek to the start of a block.

namespace
{
constexpr uint32_t kCodecBlock = 8; // frames

struct BlockCodec : Codec
{
    ZIRK_RESULT readInternal(void *buffer, unsigned int frames, unsigned int *decoded)
    {
        uint32_t framesRead = 0;
        const ZIRK_RESULT result = mFile->read(buffer, sizeof(float), frames, &framesRead);
        *decoded = framesRead;
        return result;
    }
    ZIRK_RESULT setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT)
    {
        EXPECT_EQ(position % kCodecBlock, 0u) << "not the start of a block";
        return mFile->seek(int(position * sizeof(float)), SEEK_FROM_START);
    }
    static ZIRK_RESULT getContextInfo(ZIRK_CODEC_STATE *, int, CodecContextInfo *info)
    {
        *info = {.size = 100, .blockLength = kCodecBlock, .format = ZIRK_SOUND_FORMAT_PCMFLOAT};
        return ZIRK_OK;
    }
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription()
    {
        static const ZIRK_CODEC_DESCRIPTION_EX description =
            describeCodec<BlockCodec>("Block", ZIRK_SOUND_TYPE_UNKNOWN, ZIRK_TIMEUNIT_PCM);
        return &description;
    }
};

// A compressed sample, and a pool of two units that can play it.
struct CodecRig : GraphRig
{
    explicit CodecRig(int frames) : GraphRig(64, ZIRK_SPEAKERMODE_MONO), pool(this)
    {
        EXPECT_EQ(pool.init(CODEC_KIND_ZADPCM, BlockCodec::getDescription(), 2, 2), ZIRK_OK);
        for (int i = 0; i < frames; ++i)
            data.push_back(float(i));
        void *memory = MemPool::global().calloc(Codec::objectSize(*BlockCodec::getDescription()));
        codec = Codec::construct(memory, *BlockCodec::getDescription(), this);
        codec->waveformat = &codec->mWaveFormat;
        codec->mWaveFormat = {.format = ZIRK_SOUND_FORMAT_PCMFLOAT, .channels = 1, .frequency = mDSPSampleRate};
        codec->mFlags = Codec::LENGTH_EXACT;
        sound.mFormat = ZIRK_SOUND_FORMAT_PCMFLOAT;
        sound.mLength = uint32_t(frames);
        sound.mData = data.data();
        sound.mDataBytes = uint32_t(frames * sizeof(float));
        sound.mCodec = codec;
    }
    ~CodecRig() override
    {
        EXPECT_EQ(pool.close(), ZIRK_OK);
        codec->release();
    }

    // Takes a unit from the pool, and makes it play the sound from `position` on. `position` is in frames, with 32
    // fractional bits.
    DSPSource *play(uint64_t position = 0)
    {
        DSPSource *unit = nullptr;
        EXPECT_EQ(pool.alloc(&unit), ZIRK_OK);
        EXPECT_EQ(unit->setSound(&sound), ZIRK_OK);
        unit->setFrequency(float(mDSPSampleRate));
        EXPECT_EQ(unit->setPositionInternal(position), ZIRK_OK);
        unit->setActive(true);
        return unit;
    }

    Samples data;
    SoundData sound;
    Codec *codec;
    DSPCodecPool pool;
};
} // namespace

TEST(CompressedSample, StartsOnTheExactFrame)
{
    CodecRig rig(200);
    DSPSource *unit = rig.play(100 * kWholeFrame);
    const Samples out = rig.render(unit, 2).left();
    for (int i = 0; i < 128; ++i)
        ASSERT_EQ(out[i], i < 100 ? float(100 + i) : 0.0f) << "frame " << i;
    unit->releasePoolSlot();
}

TEST(CompressedSample, LoopsOnTheExactFrame)
{
    CodecRig rig(100);
    rig.sound.mMode = ZIRK_LOOP_NORMAL;
    rig.sound.mLoopPoints = LoopPoints{18, 22}; // frames 18 to 39: each pass starts inside a block of the codec
    rig.sound.mLoopCount = 2;
    DSPSource *unit = rig.play();
    Samples expected;
    for (const auto &[from, to] : {std::pair{0, 40}, {18, 40}, {18, 100}})
        for (int i = from; i < to; ++i)
            expected.push_back(float(i));
    expected.resize(192);

    const Samples firstBlock = rig.render(unit).left();
    uint64_t position = 0;
    unit->getPosition(&position);
    EXPECT_EQ(position / kWholeFrame, 20u); // the mixer's block played frames 0 to 39, 18 to 39, and 18 to 19
    Samples out = rig.render(unit, 2).left();
    out.insert(out.begin(), firstBlock.begin(), firstBlock.end());
    EXPECT_EQ(out, expected);
    unit->releasePoolSlot();
}

TEST(CodecPool, NeverReturnsAUnitThatIsInUse)
{
    CodecRig rig(100);
    DSPSource *units[2], *thirdUnit = nullptr;
    for (DSPSource *&unit : units)
        unit = rig.play();
    EXPECT_NE(units[0], units[1]);
    EXPECT_EQ(rig.pool.alloc(&thirdUnit), ZIRK_ERR_NO_CHANNEL);
    int used = 0, total = 0;
    rig.pool.getUsage(&used, &total);
    EXPECT_EQ(std::pair(used, total), std::pair(2, 2));

    units[1]->markFreeAfterBlock();
    units[1]->releasePoolSlot();
    EXPECT_EQ(rig.pool.alloc(&thirdUnit), ZIRK_ERR_NO_CHANNEL) << "still in the block that is mixed";
    ++rig.mMixerBlockNumber;
    EXPECT_EQ(rig.pool.alloc(&thirdUnit), ZIRK_OK);
    EXPECT_EQ(thirdUnit, units[1]);

    // The pool exists already, so its size can't change.
    EXPECT_EQ(rig.pool.init(CODEC_KIND_ZADPCM, BlockCodec::getDescription(), 2, 2), ZIRK_OK);
    EXPECT_EQ(rig.pool.init(CODEC_KIND_ZADPCM, BlockCodec::getDescription(), 3, 2), ZIRK_ERR_INTERNAL_FAULT);
}
