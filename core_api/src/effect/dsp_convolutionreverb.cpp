// Convolution reverb: a room as it was recorded. The host brings the response to an impulse; the output has as many
// channels as that.
#include "core/speakers.h"
#include "dsp/decibels.h"
#include "effect/convolution_worker.h"
#include "effect/effect.h"
#include "effect/units.h"
#include "runtime/global.h"

#include <algorithm>
#include <cstring>

enum
{
    IMPULSE_RESPONSE,
    WET_LEVEL,
    DRY_LEVEL,
    LINKED
};

static constexpr auto kParameters =
    parameterTable(dataParameter("Impulse Response", "", ZIRK_DSP_PARAMETER_DATA_TYPE_USER, ""),
                   floatParameter("Wet Level", "dB", -80, 0, 0, "Gain in dB. -80 to 10. Default = 0"),
                   floatParameter("Dry Level", "dB", -80, 0, -80, "Gain in dB. -80 to 10. Default = -80"),
                   boolParameter("Linked", "", true, "TRUE = Channels are mixed to mono, Default = TRUE"));

// Of each system.
constexpr int kWorkers = 2;
static ConvolutionWorker *gWorkers[ZIRK_SYSTEMI_MAX][kWorkers]; // the end of the process leaves them

namespace
{
// How the parts of a response grow: in blocks of the engine's, and how many of those each part has at most. Each part
// begins where its answers come just in time.
struct PartPlan
{
    int blockLength;
    int blocks;
};
constexpr int kParts = 3;
constexpr PartPlan kMixerPlan[kParts] = {{1, 3}, {4, 3}, {16, INT32_MAX}};
constexpr PartPlan kWorkerPlan[kParts] = {{1, 7}, {4, 6}, {16, INT32_MAX}}; // the later ones a block of their own late

// What the host brings: 16-bit values, first the channel count, then the channels' samples in turn.
class ImpulseResponse
{
public:
    // Checks the data; what is left of a frame at its end does not count.
    ZIRK_RESULT read(const void *data, uint32_t bytes)
    {
        uint16_t channels = 0;
        ZIRK_REQUIRE(bytes >= sizeof channels, ZIRK_ERR_INTERNAL_FAULT);
        std::memcpy(&channels, data, sizeof channels);
        ZIRK_REQUIRE(channels > 0 && channels <= ZIRK_MAX_CHANNEL_WIDTH, ZIRK_ERR_INTERNAL_FAULT);
        mSamples = static_cast<const char *>(data) + sizeof channels;
        mChannels = channels;
        mFrames = (bytes - sizeof channels) / (sizeof(int16_t) * channels);
        ZIRK_REQUIRE(mFrames > 0, ZIRK_ERR_INTERNAL_FAULT);
        return ZIRK_OK;
    }
    int channels() const { return mChannels; }
    uint32_t frames() const { return mFrames; }
    // Any alignment; 0 behind the end.
    float sample(uint32_t frame, int channel) const
    {
        int16_t sample = 0;
        if (frame < mFrames)
            std::memcpy(&sample, mSamples + (size_t(frame) * mChannels + channel) * sizeof sample, sizeof sample);
        return sample * (1 / 32768.0f);
    }

private:
    const char *mSamples = nullptr;
    int mChannels = 0;
    uint32_t mFrames = 0;
};

// All parts of one response, and room for a block of each channel's sound.
struct Convolution
{
    ZIRK_RESULT init(int channelCount, uint32_t frameCount, uint32_t blockLength)
    {
        channels = channelCount;
        frames = frameCount;
        memory = makeArray<float>(uint64_t(blockLength) * channels * 3);
        ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
        for (int i = 0; i < channels; ++i)
        {
            in[i] = memory.get() + size_t(blockLength) * i;
            wet[i] = in[i] + size_t(blockLength) * channels;
            out[i] = wet[i] + size_t(blockLength) * channels;
        }
        return ZIRK_OK;
    }

    int channels = 0;
    uint32_t frames = 0; // of the response
    Owned<ConvolutionPart> part[kParts];
    OwnedArray<float> memory;
    float *in[ZIRK_MAX_CHANNEL_WIDTH], *wet[ZIRK_MAX_CHANNEL_WIDTH], *out[ZIRK_MAX_CHANNEL_WIDTH];
};

// A level that reaches a new value in a short straight line.
struct Level
{
    static constexpr uint32_t kRampFrames = 128;
    float now = 0;

    // Adds the scaled samples; the caller moves `now` on once all channels have had this.
    void add(const float *in, float *out, uint32_t frames, float target) const
    {
        const uint32_t ramp = now == target ? 0 : std::min(frames, kRampFrames);
        const float step = ramp ? (target - now) / ramp : 0;
        for (uint32_t i = 0; i < ramp; ++i)
            out[i] += in[i] * (now + step * i);
        for (uint32_t i = ramp; i < frames; ++i)
            out[i] += in[i] * target;
    }
};
} // namespace

class DSPConvolutionReverb final : public Effect<DSPConvolutionReverb, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Convolution Reverb", ZIRK_DSP_TYPE_CONVOLUTIONREVERB, 0x00010000};

    static ZIRK_RESULT systemRegister(ZIRK_DSP_STATE *state)
    {
        SystemCore *system = nullptr;
        ZIRK_TRY(SystemCore::getInstance(state->systemobject, &system));
        Owned<ConvolutionWorker> workers[kWorkers];
        for (int i = 0; i < kWorkers; ++i)
        {
            workers[i] = make<ConvolutionWorker>(system, i);
            ZIRK_REQUIRE(workers[i], ZIRK_ERR_NO_MEMORY);
            ZIRK_TRY(workers[i]->init());
        }
        for (int i = 0; i < kWorkers; ++i)
            gWorkers[state->systemobject][i] = workers[i].release();
        return ZIRK_OK;
    }
    static ZIRK_RESULT systemDeregister(ZIRK_DSP_STATE *state)
    {
        for (ConvolutionWorker *&worker : gWorkers[state->systemobject])
            Owned<ConvolutionWorker>(std::exchange(worker, nullptr));
        return ZIRK_OK;
    }

    const char *format(int) const { return "%.1f"; }

    ZIRK_RESULT prepare()
    {
        mConvolution = make<Convolution>();
        ZIRK_REQUIRE(mConvolution, ZIRK_ERR_NO_MEMORY);
        return mConvolution->init(2, 0, mSystem->mDSPBlockSize);
    }

    void clear()
    {
        clearParts();
        mIdleTail = 0;
    }
    void clearParts()
    {
        for (Owned<ConvolutionPart> &part : mConvolution->part)
            if (part)
                part->clear();
    }

    // The new response is built beside the old one, and the mixer waits for no more than their exchange.
    ZIRK_RESULT setData(int, const void *data, uint32_t length)
    {
        Owned<Convolution> made = make<Convolution>();
        ZIRK_REQUIRE(made, ZIRK_ERR_NO_MEMORY);
        ImpulseResponse response;
        if (data)
            ZIRK_TRY(response.read(data, length));
        const uint32_t block = mSystem->mDSPBlockSize;
        if (data && !std::has_single_bit(block))
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "DSPConvolutionReverb", __func__,
                     "Not setting impulse repsonse data. System block size is not a power of 2 and convolution reverb "
                     "DSP requires that the system block size is a power of 2 to process with IR data.\n");
            return ZIRK_ERR_NOT_SUPPORTED;
        }
        ZIRK_TRY(made->init(data ? response.channels() : currentChannels(), response.frames(), block));
        if (data)
            ZIRK_TRY(build(*made, response));

        ZIRK_TRY(mSystem->lockDSPGraph());
        mConvolution.swap(made);
        return mSystem->unlockDSPGraph();
    }

    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation)
    {
        const float wet = decibelsToLinear(value<float>(WET_LEVEL)), dry = decibelsToLinear(value<float>(DRY_LEVEL));
        if (operation == ZIRK_DSP_PROCESS_QUERY)
        {
            const int channels = mConvolution->channels;
            const bool sameWidth = in->buffernumchannels[0] == channels;
            out->buffernumchannels[0] = channels;
            out->speakermode = speakerModeFromChannels(channels);
            return query(inputsIdle, frames, wet, dry, sameWidth);
        }
        return mix(in->buffers[0], in->buffernumchannels[0], out->buffers[0], frames, wet, dry);
    }

private:
    // For host threads, which may exchange the response side by side.
    int currentChannels() const
    {
        const SystemCrit graph(mSystem, CRIT_DSP_GRAPH);
        return mConvolution->channels;
    }

    ZIRK_RESULT query(bool inputsIdle, uint32_t frames, float wet, float dry, bool sameWidth)
    {
        const bool isWet = mWet.now > 0 || wet > 0;
        if (inputsIdle && !isWet)
        {
            mIdleTail = 0;
            mIsStale = true;
            return ZIRK_ERR_DSP_SILENCE;
        }
        if (ringOn(*this, inputsIdle, frames, mConvolution->frames) != ZIRK_OK)
            return ZIRK_ERR_DSP_SILENCE;
        if (isWet || !sameWidth)
            return ZIRK_OK;
        const ZIRK_RESULT answer = mDry.now == 1 && dry == 1 ? ZIRK_ERR_DSP_DONTPROCESS
                                   : mDry.now > 0 || dry > 0 ? ZIRK_OK
                                                             : ZIRK_ERR_DSP_SILENCE;
        mIsStale |= answer != ZIRK_OK;
        return answer;
    }

    ZIRK_RESULT mix(const float *in, int inChannels, float *out, uint32_t frames, float wet, float dry)
    {
        if (std::exchange(mIsStale, false))
            clearParts();
        Convolution &room = *mConvolution;
        const int inputs = value<bool>(LINKED) ? 1 : room.channels;
        ZIRK_TRY(DSPI::deinterleave(in, room.in, inChannels, inputs, frames));
        std::fill_n(room.wet[0], size_t(mSystem->mDSPBlockSize) * room.channels * 2, 0.0f); // and what comes out
        if (frames == mSystem->mDSPBlockSize)
            for (Owned<ConvolutionPart> &part : room.part)
                if (part)
                    ZIRK_TRY(part->process(room.in, inputs, room.wet, int(frames)));
        for (int channel = 0; channel < room.channels; ++channel)
        {
            mDry.add(room.in[std::min(channel, inputs - 1)], room.out[channel], frames, dry);
            mWet.add(room.wet[channel], room.out[channel], frames, wet);
        }
        mDry.now = dry;
        mWet.now = wet;
        return DSPI::interleave(room.out, out, room.channels, frames);
    }

    ZIRK_RESULT build(Convolution &room, const ImpulseResponse &response)
    {
        const int threads = mSystem->mAdvancedSettings.maxConvolutionThreads, block = int(mSystem->mDSPBlockSize);
        const PartPlan *const plan = threads > 1 ? kWorkerPlan : kMixerPlan;
        uint32_t first = 0; // frame of the response
        for (int i = 0; i < kParts && first < response.frames(); ++i)
        {
            const int length = plan[i].blockLength * block;
            // In long blocks the later parts would need longer transforms than there are: the one before takes the
            // rest.
            const bool isLast = i + 1 == kParts || int64_t(plan[i + 1].blockLength) * block * 2 > FFT::kLargest;
            const int left = (response.frames() - first + length - 1) / length;
            const int blocks = isLast ? left : std::min(plan[i].blocks, left);
            const int thread = std::min(i, threads - 1); // 0 is the mixer's
            ConvolutionWorker *const worker = thread > 0 ? gWorkers[mSystem->mSystemIndex][thread - 1] : nullptr;
            const OwnedArray<float> samples = makeArray<float>(length);
            room.part[i] = make<ConvolutionPart>();
            ZIRK_REQUIRE(samples && room.part[i], ZIRK_ERR_NO_MEMORY);
            ZIRK_TRY(room.part[i]->init(mSystem, {length, blocks, worker}, response.channels()));
            for (int k = 0; k < blocks; ++k, first += length)
                for (int channel = 0; channel < response.channels(); ++channel)
                {
                    for (int frame = 0; frame < length; ++frame)
                        samples[frame] = response.sample(first + frame, channel);
                    ZIRK_TRY(room.part[i]->setResponse(channel, k, samples.get()));
                }
        }
        return ZIRK_OK;
    }

    Owned<Convolution> mConvolution; // the graph lock
    Level mWet = {1}, mDry;
    bool mIsStale = false; // the parts stood still while nothing of them was heard
};

constinit const BuiltInUnit kConvolutionReverbUnit = effectUnit<DSPConvolutionReverb>();
