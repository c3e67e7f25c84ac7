// 3-EQ: splits the signal at two crossovers, sets the level of each band and adds them up again.
//
//     in -> low crossover's lowpass ------------------------------------> x low gain  -+
//     in -> low crossover's highpass -> high crossover's lowpass -------> x mid gain  -+-> out
//     in -> high crossover's highpass ----------------------------------> x high gain -+
//
// The four filters run side by side in the four lanes of a vector. The second half of the middle band needs the first
// half's output, so its lane works one frame behind.
#include "dsp/decibels.h"
#include "effect/effect.h"
#include "effect/lane_filter.h"
#include "effect/units.h"

#include <algorithm>

static constexpr auto kParameters = parameterTable<ZIRK_DSP_THREE_EQ_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_THREE_EQ_LOW_GAIN, "Low Gain", "dB", -80, 10, 0,
                   "Low frequency gain in dB.  -80.0f to 10.0f.  Default = 0."),
    floatParameter(ZIRK_DSP_THREE_EQ_MID_GAIN, "Mid Gain", "dB", -80, 10, 0,
                   "Mid frequency gain in dB.  -80.0f to 10.0f.  Default = 0."),
    floatParameter(ZIRK_DSP_THREE_EQ_HIGH_GAIN, "High Gain", "dB", -80, 10, 0,
                   "High frequency gain in dB.  -80.0f to 10.0f.  Default = 0."),
    floatParameter(ZIRK_DSP_THREE_EQ_LOW_CROSSOVER, "Low Crossover", "Hz", 10, 22000, 400,
                   "Low-to-mid crossover frequency in Hz.  10.0 to 22000.0.  Default = 400.0."),
    floatParameter(ZIRK_DSP_THREE_EQ_HIGH_CROSSOVER, "High Crossover", "Hz", 10, 22000, 4000,
                   "Mid-to-high crossover frequency in Hz.  10.0 to 22000.0.  Default = 4000.0."),
    intParameter(ZIRK_DSP_THREE_EQ_SLOPE, "Slope", "dB/8ve", 0, 2, 1,
                 "Crossover Slope.  0 = 12dB/Octave, 1 = 24dB/Octave, 2 = 48dB/Octave.  Default = 1 (24dB/Octave)."));

constexpr int LOW = 0, MID_FIRST = 1, HIGH = 2, MID_SECOND = 3; // lanes

namespace
{
struct Slope
{
    int stages;
    float q[2]; // of the first and the second pair of stages
    float midSign;
};
// Each crossover's two sides add up to a flat response; after 12 dB they do so with opposite signs.
constexpr Slope kSlopes[] = {{1, {0.5f, 0.5f}, -1}, {2, {0.70710677f, 0.70710677f}, 1}, {4, {0.54f, 1.34f}, 1}};
constexpr int kMaxStages = 4;

struct Network
{
    LaneFilter pair[2]; // stages 0 and 1, stages 2 and 3
};

// What one channel's filters remember.
struct History
{
    LaneMemory stage[kMaxStages];

    Float4 next(const Network &network, int stages, Float4 signal)
    {
        for (int i = 0; i < stages; ++i)
            signal = stage[i].next(network.pair[i / 2], signal);
        return signal;
    }
    // The same for some lanes; the others stand still.
    Float4 nextOnly(Int4 lanes, const Network &network, int stages, Float4 signal)
    {
        const History before = *this;
        const Float4 result = next(network, stages, signal);
        for (int i = 0; i < stages; ++i)
        {
            stage[i].s0 = lanes ? stage[i].s0 : before.stage[i].s0;
            stage[i].s1 = lanes ? stage[i].s1 : before.stage[i].s1;
        }
        return result;
    }
};
} // namespace

class DSPThreeEQ final : public Effect<DSPThreeEQ, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {
        .name = "ZIRK 3-EQ", .type = ZIRK_DSP_TYPE_THREE_EQ, .version = 0x00010100, .ringsOut = true};

    const char *nameOf(int, int slope) const
    {
        static constexpr const char *kSlopes[] = {"12dB", "24dB", "48dB"};
        return kSlopes[slope];
    }

    void begin()
    {
        std::fill_n(mHistory, ZIRK_MAX_CHANNEL_WIDTH, History{});
        mSlope = value<int>(ZIRK_DSP_THREE_EQ_SLOPE);
        mWanted = mStop = crossovers();
        mLegsLeft = 0;
        design(0);
        setGains(0);
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (mSlope != value<int>(ZIRK_DSP_THREE_EQ_SLOPE))
            begin();
        if (mWanted != crossovers())
            moveCrossovers();
        if (mLowGain != value<float>(ZIRK_DSP_THREE_EQ_LOW_GAIN) ||
            mMidGain != value<float>(ZIRK_DSP_THREE_EQ_MID_GAIN) ||
            mHighGain != value<float>(ZIRK_DSP_THREE_EQ_HIGH_GAIN))
            setGains(kGainFrames);
        while (frames > 0)
        {
            if (mNetwork.left == 0 && mLegsLeft > 0)
                nextLeg();
            const uint32_t part = mLegsLeft > 0 ? std::min(frames, mNetwork.left) : frames;
            filterChannels(in, out, part, channels);
            in += part * channels;
            out += part * channels;
            frames -= part;
        }
        return ZIRK_OK;
    }

private:
    static constexpr uint32_t kGainFrames = 256;
    static constexpr uint32_t kCrossoverFrames = 1024;

    struct Crossovers
    {
        float low, high;
        bool operator==(const Crossovers &) const = default;

        Crossovers onTheWayTo(const Crossovers &end, float along) const
        {
            return {frequencyBetween(low, end.low, along), frequencyBetween(high, end.high, along)};
        }
    };
    Crossovers crossovers() const
    {
        return {value<float>(ZIRK_DSP_THREE_EQ_LOW_CROSSOVER), value<float>(ZIRK_DSP_THREE_EQ_HIGH_CROSSOVER)};
    }

    void filterChannels(const float *in, float *out, uint32_t frames, int channels)
    {
        const Glide<Network> network = mNetwork;
        const Glide<Float4> gains = mGains;
        for (int channel = 0; channel < channels; ++channel)
        {
            mNetwork = network; // every channel goes the same way
            mGains = gains;
            switch (kSlopes[mSlope].stages)
            {
            case 1:
                filter<1>(mHistory[channel], in + channel, out + channel, frames, channels);
                break;
            case 2:
                filter<2>(mHistory[channel], in + channel, out + channel, frames, channels);
                break;
            default:
                filter<4>(mHistory[channel], in + channel, out + channel, frames, channels);
            }
        }
    }

    template <int kStages> void filter(History &stored, const float *in, float *out, uint32_t frames, int hop)
    {
        constexpr Int4 kFirst = {-1, -1, -1, 0}, kSecond = {0, 0, 0, -1};
        const auto broadcast = [](float x, float middle) { return Float4{x, x, x, middle}; };
        const auto write = [&](uint32_t frame, Float4 bands, float middle)
        {
            const Float4 gain = mGains.now;
            out[frame * hop] = bands[LOW] * gain[LOW] + middle * gain[MID_SECOND] + bands[HIGH] * gain[HIGH];
        };

        History history = stored;
        mNetwork.advance();
        Float4 bands = history.nextOnly(kFirst, mNetwork.now, kStages, broadcast(in[0], 0));
        for (uint32_t frame = 1; frame < frames; ++frame)
        {
            mNetwork.advance();
            const Float4 next = history.next(mNetwork.now, kStages, broadcast(in[frame * hop], bands[MID_FIRST]));
            mGains.advance();
            write(frame - 1, bands, next[MID_SECOND]);
            bands = next;
        }
        const Float4 last = history.nextOnly(kSecond, mNetwork.now, kStages, broadcast(0, bands[MID_FIRST]));
        mGains.advance();
        write(frames - 1, bands, last[MID_SECOND]);
        stored = history;
    }

    void moveCrossovers()
    {
        if (mNetwork.left > 0) // still on its way
            mStop = mStart.onTheWayTo(mStop, 1 - float(mNetwork.left) / mLegFrames);
        mWanted = crossovers();
        mLegsLeft = std::max(legsBetween(mStop.low, mWanted.low), legsBetween(mStop.high, mWanted.high));
        mLegFrames = kCrossoverFrames / mLegsLeft;
        nextLeg();
    }
    void nextLeg()
    {
        mStart = mStop;
        mStop = mStart.onTheWayTo(mWanted, 1.0f / mLegsLeft);
        mLegsLeft--;
        design(mLegFrames);
    }

    // For the crossovers of the next stop.
    void design(uint32_t frames)
    {
        const float rate = float(mSystem->mDSPSampleRate);
        for (int i = 0; i < 2; ++i)
        {
            const float q = kSlopes[mSlope].q[i];
            LaneFilter &stage = mNetwork.target.pair[i];
            stage.set(LOW, true, rate, mStop.low, q);
            stage.set(MID_FIRST, false, rate, mStop.low, q);
            stage.set(MID_SECOND, true, rate, mStop.high, q);
            stage.set(HIGH, false, rate, mStop.high, q);
        }
        mNetwork.start(frames);
    }

    void setGains(uint32_t frames)
    {
        mLowGain = value<float>(ZIRK_DSP_THREE_EQ_LOW_GAIN);
        mMidGain = value<float>(ZIRK_DSP_THREE_EQ_MID_GAIN);
        mHighGain = value<float>(ZIRK_DSP_THREE_EQ_HIGH_GAIN);
        mGains.target = Float4{decibelsToLinear(mLowGain), 0, decibelsToLinear(mHighGain),
                               decibelsToLinear(mMidGain) * kSlopes[mSlope].midSign};
        mGains.start(frames);
    }

    Glide<Network> mNetwork;
    Glide<Float4> mGains;
    History mHistory[ZIRK_MAX_CHANNEL_WIDTH];

    // The way of the crossovers to where they are wanted.
    Crossovers mWanted = {}, mStart = {}, mStop = {}; // the last two: of this leg
    int mLegsLeft = 0;                                // after this one
    uint32_t mLegFrames = 0;

    // Parameters that the above was made for.
    int mSlope = 1;
    float mLowGain = 0, mMidGain = 0, mHighGain = 0;
};

constinit const BuiltInUnit kThreeEQUnit = effectUnit<DSPThreeEQ>();
