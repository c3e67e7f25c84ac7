// Convolution reverb: makes the input sound as if it were played in a real room. The host sets the impulse response of
// the room. The output has the channels of the response. If the dry sound is heard and has more channels, the output
// has these.
//
// The response is cut into parts with blocks of different lengths: see convolution.h. Worker threads convolve the later
// parts. The dry sound is the input, and the wet sound is the output of all parts.
#include "core/speakers.h"
#include "dsp/decibels.h"
#include "dsp/dsp_connectioni.h"
#include "effect/convolution_worker.h"
#include "effect/effect.h"
#include "effect/gain_ramp.h"
#include "effect/units.h"
#include "runtime/global.h"

#include <algorithm>
#include <cstring>

static constexpr auto kParameters = parameterTable<ZIRK_DSP_CONVOLUTIONREVERB_NUM_PARAMETERS>(
    dataParameter(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, "Impulse Response", "",
                  ZIRK_DSP_PARAMETER_DATA_TYPE_USER, ""),
    floatParameter(ZIRK_DSP_CONVOLUTIONREVERB_WET_LEVEL, "Wet Level", "dB", -80, 0, 0,
                   "Gain in dB. -80 to 10. Default = 0"),
    floatParameter(ZIRK_DSP_CONVOLUTIONREVERB_DRY_LEVEL, "Dry Level", "dB", -80, 0, -80,
                   "Gain in dB. -80 to 10. Default = -80"),
    boolParameter(ZIRK_DSP_CONVOLUTIONREVERB_LINKED, "Linked", "", true,
                  "TRUE = Channels are mixed to mono, Default = TRUE"));

// The worker threads of each system. These are plain pointers, so that the end of the process doesn't free the workers
// of a system that the host has not released.
constexpr int kWorkerCount = 2;
static ConvolutionWorker *gWorkers[ZIRK_SYSTEMI_MAX][kWorkerCount];

namespace
{
// How a response is cut into parts: the block length of each part, in blocks of the mixer, and the highest number of
// blocks in the part. Each part starts as late in the response as its latency requires.
struct PartPlan
{
    int blockLength;
    int maxBlocks;
};
constexpr int kPartCount = 3;
// Without worker threads, the mixer convolves all parts.
constexpr PartPlan kMixerPlan[kPartCount] = {{1, 3}, {4, 3}, {16, INT32_MAX}};
// With worker threads, the latency of the second and the third part is longer by one of their own blocks. So these
// parts start later in the response.
constexpr PartPlan kWorkerPlan[kPartCount] = {{1, 7}, {4, 6}, {16, INT32_MAX}};

// The data that the host sets: 16-bit integers, first the channel count, then the interleaved samples.
class ImpulseResponse
{
public:
    // Checks the data. An incomplete frame at the end is ignored.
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
    // Returns 0 past the end. The data may have any alignment.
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

// All parts of one response, with buffers for one block of the mixer.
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
            out[i] = in[i] + size_t(blockLength) * channels;
        }
        interleaved = out[0] + size_t(blockLength) * channels;
        return ZIRK_OK;
    }

    int channels = 0;
    uint32_t frames = 0; // length of the response
    Owned<ConvolutionPart> parts[kPartCount];
    OwnedArray<float> memory; // for `in`, `out` and `interleaved`
    // One block of the mixer for each channel: the input of all parts, and the sum of their outputs.
    float *in[ZIRK_MAX_CHANNEL_WIDTH], *out[ZIRK_MAX_CHANNEL_WIDTH];
    float *interleaved = nullptr; // the samples of `out`, interleaved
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
        Owned<ConvolutionWorker> workers[kWorkerCount];
        for (int i = 0; i < kWorkerCount; ++i)
        {
            workers[i] = make<ConvolutionWorker>(system, i);
            ZIRK_REQUIRE(workers[i], ZIRK_ERR_NO_MEMORY);
            ZIRK_TRY(workers[i]->init());
        }
        for (int i = 0; i < kWorkerCount; ++i)
            gWorkers[state->systemobject][i] = workers[i].release();
        return ZIRK_OK;
    }
    static ZIRK_RESULT systemDeregister(ZIRK_DSP_STATE *state)
    {
        for (ConvolutionWorker *&worker : gWorkers[state->systemobject])
            Owned<ConvolutionWorker>(std::exchange(worker, nullptr));
        return ZIRK_OK;
    }

    const char *floatFormat(int) const { return "%.1f"; }

    ZIRK_RESULT prepare()
    {
        mConvolution = make<Convolution>();
        mWetConnection = make<DSPConnectionI>(mSystem);
        mDryConnection = make<DSPConnectionI>(mSystem);
        ZIRK_REQUIRE(mConvolution && mWetConnection && mDryConnection, ZIRK_ERR_NO_MEMORY);
        return mConvolution->init(2, 0, mSystem->mDSPBlockSize);
    }
    ZIRK_RESULT onCreated()
    {
        onSoundStart(); // applies the default levels
        return ZIRK_OK;
    }

    void onSoundStart()
    {
        if (std::exchange(mMustClearTail, false))
            clearTail();
        mInputGain.skipNextRamp();
        updateLevels();
        mWetConnection->snapToTarget();
        mDryConnection->snapToTarget();
    }
    void onReset()
    {
        mMustClearTail = true;
        mIdleTail = 0; // the unit need not run any longer for the tail: see runUntilTailEnds()
        mLastFrames.mNumChannels = 0;
    }

    // Builds the new response while the old one plays: the mixer only has to wait while the two responses are swapped.
    ZIRK_RESULT setData(int, const void *data, uint32_t length)
    {
        Owned<Convolution> newConvolution = make<Convolution>();
        ZIRK_REQUIRE(newConvolution, ZIRK_ERR_NO_MEMORY);
        ImpulseResponse response;
        if (data)
            ZIRK_TRY(response.read(data, length));
        const uint32_t blockFrames = mSystem->mDSPBlockSize;
        if (data && !std::has_single_bit(blockFrames))
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "DSPConvolutionReverb", __func__,
                     "Not setting impulse repsonse data. System block size is not a power of 2 and convolution reverb "
                     "DSP requires that the system block size is a power of 2 to process with IR data.\n");
            return ZIRK_ERR_NOT_SUPPORTED;
        }
        ZIRK_TRY(newConvolution->init(data ? response.channels() : responseChannels(), response.frames(), blockFrames));
        if (data)
            ZIRK_TRY(buildParts(*newConvolution, response));

        ZIRK_TRY(mSystem->lockDSPGraph());
        mConvolution.swap(newConvolution);
        // The tail of the old response fades out, and the input fades into the new one.
        mHasNewResponse = mMustClearTail = true;
        return mSystem->unlockDSPGraph();
    }

    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation)
    {
        const int inChannels = in->buffernumchannels[0];
        if (operation == ZIRK_DSP_PROCESS_QUERY)
        {
            const bool isDryHeard = !mDryConnection->isSilent() || targetDryGain() > 0;
            const int outChannels = std::max(mConvolution->channels, isDryHeard ? inChannels : 0);
            out->buffernumchannels[0] = outChannels;
            out->speakermode = outChannels == inChannels ? in->speakermode : speakerModeFromChannels(outChannels);
            return processQuery(inputsIdle, frames, /*changesLayout*/ outChannels != inChannels);
        }
        updateLevels();
        return mix(in->buffers[0], inChannels, out->buffers[0], out->buffernumchannels[0], frames);
    }

private:
    // For host threads: locks the graph, because another host thread may be replacing the response.
    int responseChannels() const
    {
        const SystemCrit graph(mSystem, CRIT_DSP_GRAPH);
        return mConvolution->channels;
    }

    void clearTail()
    {
        for (Owned<ConvolutionPart> &part : mConvolution->parts)
            if (part)
                part->clear();
    }

    float targetWetGain() const { return decibelsToLinear(value<float>(ZIRK_DSP_CONVOLUTIONREVERB_WET_LEVEL)); }
    float targetDryGain() const { return decibelsToLinear(value<float>(ZIRK_DSP_CONVOLUTIONREVERB_DRY_LEVEL)); }
    void updateLevels()
    {
        mWetConnection->setMixInternal(kLevelRampFrames, /*fromSilence*/ false, targetWetGain());
        mDryConnection->setMixInternal(kLevelRampFrames, /*fromSilence*/ false, targetDryGain());
    }

    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames, bool changesLayout)
    {
        if (mHasNewResponse && wasHeardInLastBlock())
            return ZIRK_OK; // the tail of the old response must fade out
        const bool isWet = !mWetConnection->isSilent() || targetWetGain() > 0;
        if (inputsIdle && !isWet)
        {
            mIdleTail = 0;
            mMustClearTail = true;
            return ZIRK_ERR_DSP_SILENCE;
        }
        if (runUntilTailEnds(*this, inputsIdle, frames, mConvolution->frames) != ZIRK_OK)
            return ZIRK_ERR_DSP_SILENCE;
        if (isWet || changesLayout)
            return ZIRK_OK;
        const float dryGain = targetDryGain();
        const ZIRK_RESULT queryResult = mDryConnection->isUnity() && dryGain == 1    ? ZIRK_ERR_DSP_DONTPROCESS
                                        : !mDryConnection->isSilent() || dryGain > 0 ? ZIRK_OK
                                                                                     : ZIRK_ERR_DSP_SILENCE;
        mMustClearTail |= queryResult != ZIRK_OK;
        return queryResult;
    }

    ZIRK_RESULT mix(const float *in, int inChannels, float *out, int outChannels, uint32_t frames)
    {
        // onSoundStart() clears an outdated tail before a new sound. If the tail must still be cleared here, a sound is
        // already playing. The cleared reverb gets this sound from its middle on, which would be heard as a click. So
        // the input fades in.
        if (std::exchange(mMustClearTail, false))
        {
            clearTail();
            mInputGain.skipNextRamp();
            mInputGain.rampTo(0);
        }
        mInputGain.rampTo(1);
        Convolution &convolution = *mConvolution;
        const size_t blockFrames = mSystem->mDSPBlockSize;
        const int inputCount = value<bool>(ZIRK_DSP_CONVOLUTIONREVERB_LINKED) ? 1 : convolution.channels;
        if (isValidSignal(in, frames * inChannels))
        {
            ZIRK_TRY(mDryConnection->mix(out, in, outChannels, inChannels, frames, /*overwrite*/ true));
            ZIRK_TRY(DSPI::deinterleave(in, convolution.in, inChannels, inputCount, frames));
            for (uint32_t frame = 0; frame < frames && mInputGain.isMoving(); ++frame)
            {
                const float inputGain = mInputGain.next();
                for (int input = 0; input < inputCount; ++input)
                    convolution.in[input][frame] *= inputGain;
            }
        }
        else // NaN and infinity would stay in the tail for the length of the response
        {
            std::fill_n(out, size_t(frames) * outChannels, 0.0f);
            std::fill_n(convolution.in[0], blockFrames * inputCount, 0.0f);
        }
        std::fill_n(convolution.out[0], blockFrames * convolution.channels, 0.0f);
        if (frames == blockFrames) // the parts accept whole blocks only; for a shorter block, the reverb is silent
            for (Owned<ConvolutionPart> &part : convolution.parts)
                if (part)
                    ZIRK_TRY(part->process(convolution.in, inputCount, convolution.out, int(frames)));
        ZIRK_TRY(DSPI::interleave(convolution.out, convolution.interleaved, convolution.channels, frames));
        if (std::exchange(mHasNewResponse, false) && wasHeardInLastBlock()) // fade out the tail of the old response
        {
            ZIRK_TRY(mLastFrames.convert(outChannels, /*isRaw*/ false));
            mLastFrames.fadeOut(out, frames);
        }
        // `out` already contains the dry sound. The last frames of the wet sound alone are the difference between `out`
        // before and after the next mix().
        mLastFrames.setNegated(out, outChannels, frames);
        ZIRK_TRY(mWetConnection->mix(out, convolution.interleaved, outChannels, convolution.channels, frames,
                                     /*overwrite*/ false));
        mLastFrames.addSamples(out, outChannels, frames);
        mLastFrames.mTick = mJob.mTick;
        return ZIRK_OK;
    }
    // Whether the reverb was heard in the last block.
    bool wasHeardInLastBlock() const { return mLastFrames.mNumChannels && mLastFrames.mTick + 1 == mJob.mTick; }

    ZIRK_RESULT buildParts(Convolution &convolution, const ImpulseResponse &response)
    {
        const int threadCount = mSystem->mAdvancedSettings.maxConvolutionThreads,
                  mixerBlockFrames = int(mSystem->mDSPBlockSize);
        const PartPlan *const plan = threadCount > 1 ? kWorkerPlan : kMixerPlan;
        uint32_t partStart = 0; // where the current part starts in the response, in frames
        for (int i = 0; i < kPartCount && partStart < response.frames(); ++i)
        {
            const int blockFrames = plan[i].blockLength * mixerBlockFrames;
            // If the mixer's blocks are long, the later parts would need longer transforms than FFT supports. Then the
            // part before them contains the rest of the response.
            const bool isLast =
                i + 1 == kPartCount || int64_t(plan[i + 1].blockLength) * mixerBlockFrames * 2 > FFT::kMaxSize;
            const int remainingBlocks = (response.frames() - partStart + blockFrames - 1) / blockFrames;
            const int blockCount = isLast ? remainingBlocks : std::min(plan[i].maxBlocks, remainingBlocks);
            const int threadIndex = std::min(i, threadCount - 1); // thread 0 is the mixer
            ConvolutionWorker *const worker =
                threadIndex > 0 ? gWorkers[mSystem->mSystemIndex][threadIndex - 1] : nullptr;
            const OwnedArray<float> samples = makeArray<float>(blockFrames);
            convolution.parts[i] = make<ConvolutionPart>();
            ZIRK_REQUIRE(samples && convolution.parts[i], ZIRK_ERR_NO_MEMORY);
            ZIRK_TRY(convolution.parts[i]->init(mSystem, {blockFrames, blockCount, worker}, response.channels()));
            for (int blockIndex = 0; blockIndex < blockCount; ++blockIndex, partStart += blockFrames)
                for (int channel = 0; channel < response.channels(); ++channel)
                {
                    for (int frame = 0; frame < blockFrames; ++frame)
                        samples[frame] = response.sample(partStart + frame, channel);
                    ZIRK_TRY(convolution.parts[i]->setResponse(channel, blockIndex, samples.get()));
                }
        }
        return ZIRK_OK;
    }

    Owned<Convolution> mConvolution;                      // replaced while the graph is locked
    static constexpr uint32_t kLevelRampFrames = 128;     // length of the ramp when the host changes a level
    Owned<DSPConnectionI> mWetConnection, mDryConnection; // apply the levels, and ramp to new ones
    GainRamp mInputGain;                                  // fades in the input after the tail was cleared
    bool mMustClearTail = false;  // the tail is outdated, and must be cleared before the next input
    bool mHasNewResponse = false; // the response was replaced, so the tail of the old one must fade out
    LastFrames mLastFrames;       // the last frames of the reverb, without the dry sound
};

constinit const BuiltInUnit kConvolutionReverbUnit = effectUnit<DSPConvolutionReverb>();
