// Loudness meter: measures the sound that passes through, as defined in ITU-R BS.1770-4 and EBU R 128.
//
//     in -> K-weighting -> squares -> blocks of 100 ms -> the last 0.4 s: momentary ---> gated mean: integrated
//                                                     \-> the last 3 s: short-term ----> gated percentiles
//     in -> four times oversampled -> largest sample: true peak
//
// While the unit is idle, it measures silence.
#include "dsp/decibels.h"
#include "effect/effect.h"
#include "effect/run_tracker.h"
#include "effect/units.h"
#include "runtime/give.h"
#include "runtime/lanes.h"
#include "runtime/published.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

// ZIRK_DSP_LOUDNESS_METER_STATE is 0 (paused) or 1 (measuring). If a host sets one of the following values, the unit
// resets the results that the value names, and the state does not change.
enum
{
    RESET_INTEGRATION = -3,
    RESET_TRUE_PEAK,
    RESET_BOTH
};

static constexpr auto kParameters = parameterTable<ZIRK_DSP_LOUDNESS_METER_NUM_PARAMETERS>(
    intParameter(ZIRK_DSP_LOUDNESS_METER_STATE, "State", "", RESET_INTEGRATION, 1, 1, "Integration state"),
    dataParameter(ZIRK_DSP_LOUDNESS_METER_WEIGHTS, "Weights", "", ZIRK_DSP_PARAMETER_DATA_TYPE_USER,
                  "Channel weightings for loudness"),
    dataParameter(ZIRK_DSP_LOUDNESS_METER_LOUDNESS, "Loudness", "", ZIRK_DSP_PARAMETER_DATA_TYPE_USER,
                  "Loudness info and maximum true peak level"));

using Info = ZIRK_DSP_LOUDNESS_METER_INFO_TYPE;

namespace
{
constexpr float kSilence = -80;             // in LUFS or dB
constexpr uint32_t kSamplesPerBlock = 4800; // 100 ms at 48 kHz; the length is the same at all other rates
constexpr int kMomentaryBlocks = 4, kShortTermBlocks = 30; // 0.4 s and 3 s, in blocks of 100 ms
constexpr float kAbsoluteGate = -70;                       // LUFS; quieter blocks don't count for the gated results
// The histogram that hosts read. Its first bin ends at -59 LUFS, and each of the others is 1 LU wide.
constexpr int kHistogramBins = 66, kFirstBinEnd = -59;

// Returns the loudness in LUFS of a weighted mean power. Digital silence has -80.691 LUFS, and very quiet sound less.
float toLoudness(float power)
{
    constexpr float kPowerOfSilence = 1e-8f;
    return 10 * std::log10(power > 0 ? power : kPowerOfSilence) - 0.691f;
}
// The inverse of toLoudness().
float toPower(float loudness)
{
    return std::pow(10.0f, 0.1f * loudness + 0.0691f);
}

// The second-order filters of the standard, for a sample rate of 48 kHz. The unit also uses them at all other rates.
struct KWeighting
{
    double b0, b1, b2, a1, a2;
};
// The high shelf imitates the effect of the listener's head on the sound. The low cut is a highpass.
constexpr KWeighting kHeadShelf = {1.5351249, -2.6916962, 1.1983929, -1.6906593, 0.73248076},
                     kLowCut = {1, -2, 1, -1.9900475, 0.99007225};

// The state of one KWeighting filter for one channel.
struct FilterState
{
    double w1 = 0, w2 = 0;

    double next(const KWeighting &k, double x)
    {
        const double w = x - k.a1 * w1 - k.a2 * w2;
        const double y = k.b0 * w + k.b1 * w1 + k.b2 * w2;
        w2 = w1;
        w1 = w;
        return y;
    }
};

// The interpolator of BS.1770-4, Annex 2. It computes four output samples for each input sample, one in each lane of a
// vector. kPhases contains the coefficients for the first two output samples. Those for the other two are the same in
// reverse order.
constexpr int kTaps = 12;
constexpr float kPhases[2][kTaps] = {{14, 90, -161, 272, -487, 1125, 7964, -838, 390, -218, 122, -68},
                                     {-239, 240, -424, 730, -1364, 3810, 6388, -1641, 832, -477, 271, -155}};
struct Interpolator
{
    Float4 tap[kTaps];

    constexpr Interpolator() : tap()
    {
        for (int i = 0; i < kTaps; ++i)
            tap[i] = Float4{kPhases[0][i], kPhases[1][i], kPhases[1][kTaps - 1 - i], kPhases[0][kTaps - 1 - i]} / 8192;
    }
};
constexpr Interpolator kInterpolator;

// A histogram of the powers of all blocks that are loud enough, in steps of 0.01 LU. A histogram has a fixed size, even
// if the meter runs for years.
class GatedPowers
{
public:
    void clear()
    {
        std::fill(std::begin(mHistogram), std::end(mHistogram), Powers{});
        mAllPowers = {};
    }
    // Returns whether the power is loud enough to count.
    bool insertIfLoud(float power)
    {
        if (!(power >= toPower(kAbsoluteGate)))
            return false;
        mAllPowers += {1, power};
        mHistogram[stepOf(power)] += {1, power};
        return true;
    }

    // The mean of all powers above the relative gate, which is 10 LU below the overall mean.
    float mean() const { return sumAboveGate(0.1f).mean(); }
    // A percentile of all powers above a gate that is 20 LU below the overall mean. `fraction` is 0.1 for the 10th
    // percentile.
    float percentile(float fraction) const
    {
        const Powers *lowestStep = mHistogram;
        const uint64_t count = sumAboveGate(0.01f, &lowestStep).count;
        if (count == 0)
            return 0;
        const auto powerAtRank = [lowestStep](uint64_t rank)
        {
            const Powers *step = lowestStep;
            for (; rank >= step->count; ++step)
                rank -= step->count;
            return step->mean();
        };
        const double rank = double(count - 1) * fraction;
        const auto lowerRank = uint64_t(rank);
        const float low = powerAtRank(lowerRank), high = powerAtRank(std::min(lowerRank + 1, count - 1));
        return low + (high - low) * float(rank - double(lowerRank));
    }
    bool isEmpty() const { return mAllPowers.count == 0; }

private:
    // The number and the sum of several powers.
    struct Powers
    {
        uint64_t count = 0;
        double sum = 0;

        Powers &operator+=(const Powers &other)
        {
            count += other.count;
            sum += other.sum;
            return *this;
        }
        float mean() const { return count ? float(sum / double(count)) : 0; }
    };
    static constexpr int kStepsPerLU = 100, kSteps = 100 * kStepsPerLU; // the last step also counts all louder powers

    static int stepOf(float power)
    {
        return std::clamp(int((toLoudness(power) - kAbsoluteGate) * kStepsPerLU), 0, kSteps - 1);
    }
    // The sum of all powers that are at least `ratioToMean` times the overall mean. `lowestStep` gets the lowest step
    // of the histogram that is part of the sum.
    Powers sumAboveGate(float ratioToMean, const Powers **lowestStep = nullptr) const
    {
        const Powers *step = mHistogram + stepOf(mAllPowers.mean() * ratioToMean);
        give(lowestStep, step);
        return std::accumulate(step, std::end(mHistogram), Powers{},
                               [](Powers sum, const Powers &each) { return sum += each; });
    }

    Powers mHistogram[kSteps];
    Powers mAllPowers;
};

constexpr Info kEmptyInfo = {kSilence, kSilence, kSilence, kSilence, kSilence, {}, kSilence, kSilence};
} // namespace

class DSPLoudnessMeter final : public Effect<DSPLoudnessMeter, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Loudness Meter", ZIRK_DSP_TYPE_LOUDNESS_METER};

    ZIRK_RESULT prepare()
    {
        std::fill_n(mPublishedInfo.copies(), 3, kEmptyInfo);
        return ZIRK_OK;
    }

    // Returns the state to store. Negative values don't change the state: they are requests to reset results.
    int limitValue(int, int newState)
    {
        if (newState >= 0)
            return newState;
        if (newState != RESET_TRUE_PEAK)
            mMustResetIntegration = true;
        if (newState != RESET_INTEGRATION)
            mMustResetTruePeak = true;
        return value<int>(ZIRK_DSP_LOUDNESS_METER_STATE);
    }
    const char *intText(int, int state) const { return state ? "Analysing" : "Paused"; }
    void onReset() { mMustClearSound = mMustResetIntegration = mMustResetTruePeak = true; }

    ZIRK_RESULT setData(int index, const void *data, uint32_t length)
    {
        if (!data)
            return ZIRK_OK;
        float weights[ZIRK_MAX_CHANNEL_WIDTH];
        ZIRK_REQUIRE(index == ZIRK_DSP_LOUDNESS_METER_WEIGHTS && length == sizeof weights, ZIRK_ERR_BAD_ARGUMENT);
        std::memcpy(weights, data, sizeof weights);
        for (float weight : weights)
            ZIRK_REQUIRE(std::isfinite(weight), ZIRK_ERR_BAD_FLOAT);
        std::copy_n(weights, ZIRK_MAX_CHANNEL_WIDTH, mChannelWeight);
        onReset();
        return ZIRK_OK;
    }
    ZIRK_RESULT getData(int index, void **data, uint32_t *length, char *)
    {
        if (index == ZIRK_DSP_LOUDNESS_METER_WEIGHTS)
        {
            *data = mChannelWeight;
            *length = sizeof mChannelWeight;
            return ZIRK_OK;
        }
        const SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS); // only one thread may read at a time
        Info &newest = mPublishedInfo.newest();
        *data = mMustResetIntegration ? const_cast<Info *>(&kEmptyInfo) : &newest;
        *length = sizeof newest;
        if (mMustResetIntegration || !mRunTracker.hasNotRunFor(*this, mSystem->mDSPSampleRate / 4))
            return ZIRK_OK;
        // The mixer has not run the unit for a quarter of a second: the momentary and the short-term loudness are out
        // of date.
        mInfoInPause = newest;
        mInfoInPause.momentaryloudness = mInfoInPause.shorttermloudness = kSilence;
        *data = &mInfoInPause;
        return ZIRK_OK;
    }

    // While the unit is idle, this function measures silence.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        if (frames == 0) // no block follows this query
            return ZIRK_OK;
        applyRequests();
        const uint32_t missedBlocks =
            std::min(mRunTracker.countMissedBlocks(*this), kShortTermBlocks * kSamplesPerBlock / frames + 1);
        measureSilence(missedBlocks * frames);
        if (queryWithShortTail(inputsIdle, frames) == ZIRK_OK) // render() measures the block itself
            return ZIRK_OK;
        measureSilence(frames);
        publishInfo();
        return ZIRK_ERR_DSP_SILENCE;
    }
    void onSoundStart()
    {
        for (Channel &channel : mChannel)
            channel = {};
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        std::copy_n(in, frames * channels, out);
        const bool isMeasuring = value<int>(ZIRK_DSP_LOUDNESS_METER_STATE);
        while (frames)
        {
            const uint32_t partFrames = fitIntoBlock(frames);
            for (int channel = 0; channel < std::min(channels, ZIRK_MAX_CHANNEL_WIDTH); ++channel)
            {
                if (const float weight = mChannelWeight[channel]; weight != 0)
                    mBlockEnergy[mCurrentBlock] += weight * weightedEnergy(channel, in + channel, partFrames, channels);
                if (isMeasuring)
                    updateTruePeak(channel, in + channel, partFrames, channels);
            }
            mSamplesInBlock += partFrames;
            frames -= partFrames;
            in += partFrames * channels;
        }
        mInfo.maxtruepeak = linearToDecibels(mTruePeak);
        publishInfo();
        return ZIRK_OK;
    }

private:
    void publishInfo()
    {
        mPublishedInfo.next() = mInfo;
        mPublishedInfo.publish();
    }
    // Returns how many of the next `frames` frames belong to the current block of 100 ms. If this block is full, ends
    // it first, and starts a new one.
    uint32_t fitIntoBlock(uint32_t frames)
    {
        if (mSamplesInBlock == kSamplesPerBlock)
            endBlock(value<int>(ZIRK_DSP_LOUDNESS_METER_STATE));
        return std::min(frames, kSamplesPerBlock - mSamplesInBlock);
    }
    // Measures `frames` frames of silence. They have no energy, so only the position in the block of 100 ms changes.
    void measureSilence(uint32_t frames)
    {
        while (frames > 0)
        {
            const uint32_t partFrames = fitIntoBlock(frames);
            mSamplesInBlock += partFrames;
            frames -= partFrames;
        }
    }

    // Resets what the host has asked to reset since the last block.
    void applyRequests()
    {
        if (mMustClearSound.exchange(false))
        {
            mInfo = kEmptyInfo;
            std::fill_n(mBlockEnergy, kShortTermBlocks, 0.0f);
            std::fill_n(mChannel, ZIRK_MAX_CHANNEL_WIDTH, Channel{});
            mCurrentBlock = 0;
        }
        if (mMustResetIntegration.exchange(false))
        {
            mMomentaryPowers.clear();
            mShortTermPowers.clear();
            const float momentary = mInfo.momentaryloudness, shortTerm = mInfo.shorttermloudness;
            mInfo = kEmptyInfo;
            mInfo.momentaryloudness = momentary;
            mInfo.shorttermloudness = shortTerm;
            mCompleteBlocks = 0;
        }
        if (mMustResetTruePeak.exchange(false))
            mTruePeak = 0;
    }

    // The energy of the samples after the K-weighting filters.
    float weightedEnergy(int channel, const float *in, uint32_t frames, int stride)
    {
        FilterState headShelf = mChannel[channel].headShelf, lowCut = mChannel[channel].lowCut;
        float energy = 0;
        for (uint32_t i = 0; i < frames; ++i)
        {
            const auto y = float(lowCut.next(kLowCut, headShelf.next(kHeadShelf, in[i * stride])));
            energy += y * y;
        }
        mChannel[channel].headShelf = headShelf;
        mChannel[channel].lowCut = lowCut;
        return energy;
    }

    // Raises mTruePeak if one of these samples, or a value between two of them, is larger.
    void updateTruePeak(int channel, const float *in, uint32_t frames, int stride)
    {
        constexpr uint32_t kPartFrames = 256, kHistorySamples = kTaps - 1;
        float samples[kHistorySamples + kPartFrames];
        float *const history = mChannel[channel].history;
        Float4 peaks = {};
        for (uint32_t processed = 0; processed < frames; processed += kPartFrames)
        {
            const uint32_t partFrames = std::min(frames - processed, kPartFrames);
            std::copy_n(history, kHistorySamples, samples);
            for (uint32_t i = 0; i < partFrames; ++i)
                samples[kHistorySamples + i] = in[(processed + i) * stride];
            std::copy_n(samples + partFrames, kHistorySamples, history);
            for (uint32_t i = 0; i < partFrames; ++i)
            {
                Float4 sum = {};
                for (int tap = 0; tap < kTaps; ++tap)
                    sum += kInterpolator.tap[tap] * samples[i + tap];
                const Float4 magnitude = sum < 0 ? -sum : sum;
                peaks = magnitude > peaks ? magnitude : peaks;
            }
        }
        for (int i = 0; i < 4; ++i)
            mTruePeak = std::max(mTruePeak, peaks[i]);
    }

    // The mean power of the last `blocks` blocks of 100 ms, including the current one.
    float meanPower(int blocks) const
    {
        float sum = 0;
        for (int i = 0; i < blocks; ++i)
            sum += mBlockEnergy[(mCurrentBlock + kShortTermBlocks - i) % kShortTermBlocks];
        return sum / float(blocks * kSamplesPerBlock);
    }

    // Updates the results at the end of a block of 100 ms, and starts the next block.
    void endBlock(bool isMeasuring)
    {
        const float momentaryPower = meanPower(kMomentaryBlocks), shortTermPower = meanPower(kShortTermBlocks);
        mInfo.momentaryloudness = toLoudness(momentaryPower);
        mInfo.shorttermloudness = toLoudness(shortTermPower);
        if (isMeasuring && mCompleteBlocks >= kMomentaryBlocks)
        {
            if (mMomentaryPowers.insertIfLoud(momentaryPower))
                countInHistogram(momentaryPower);
            if (!mMomentaryPowers.isEmpty())
                mInfo.integratedloudness = toLoudness(mMomentaryPowers.mean());
            mInfo.maxmomentaryloudness = std::max(mInfo.maxmomentaryloudness, mInfo.momentaryloudness);
        }
        if (isMeasuring && mCompleteBlocks >= kShortTermBlocks)
        {
            mShortTermPowers.insertIfLoud(shortTermPower);
            if (!mShortTermPowers.isEmpty())
            {
                mInfo.loudness10thpercentile = toLoudness(mShortTermPowers.percentile(0.1f));
                mInfo.loudness95thpercentile = toLoudness(mShortTermPowers.percentile(0.95f));
            }
        }
        mSamplesInBlock = 0;
        mCurrentBlock = (mCurrentBlock + 1) % kShortTermBlocks;
        mBlockEnergy[mCurrentBlock] = 0;
        mCompleteBlocks = std::min(mCompleteBlocks + 1, kShortTermBlocks);
    }

    // Counts the momentary power of a block in the histogram that hosts read. The first bin also counts all quieter
    // values. Values above the last bin are ignored.
    void countInHistogram(float power)
    {
        const int bin = std::max(int(std::floor(toLoudness(power))) + 1 - kFirstBinEnd, 0);
        if (bin < kHistogramBins)
            mInfo.loudnesshistogram[bin]++;
    }

    // The state of the filters and the interpolator for one channel.
    struct Channel
    {
        FilterState headShelf, lowCut;
        float history[kTaps - 1] = {}; // the last samples, for the interpolator
    };
    Channel mChannel[ZIRK_MAX_CHANNEL_WIDTH];

    float mBlockEnergy[kShortTermBlocks] = {}; // ring buffer: weighted energy of the last blocks of 100 ms
    int mCurrentBlock = 0;                     // index of the block that is being filled
    uint32_t mSamplesInBlock = 0;
    int mCompleteBlocks = 0; // blocks measured since the last reset; at most kShortTermBlocks
    float mTruePeak = 0;
    GatedPowers mMomentaryPowers, mShortTermPowers;
    Info mInfo = kEmptyInfo, mInfoInPause = kEmptyInfo;
    Published<Info> mPublishedInfo;
    RunTracker mRunTracker;

    // Requests of the host, which the mixer fulfils in its next block.
    std::atomic<bool> mMustClearSound = true; // clear the sound in the filters and blocks
    std::atomic<bool> mMustResetIntegration = true;
    std::atomic<bool> mMustResetTruePeak = true;
    // By default, the LFE doesn't count, and the surround channels count more than the front channels.
    Relaxed<float> mChannelWeight[ZIRK_MAX_CHANNEL_WIDTH] = {1, 1, 1, 0, 1.41f, 1.41f, 1.41f, 1.41f};
    static_assert(sizeof mChannelWeight == ZIRK_MAX_CHANNEL_WIDTH * sizeof(float)); // hosts read them as floats
};

constinit const BuiltInUnit kLoudnessMeterUnit = effectUnit<DSPLoudnessMeter>();
