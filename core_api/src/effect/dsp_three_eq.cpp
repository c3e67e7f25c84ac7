// 3-EQ: splits the signal at two crossovers, sets the level of each band and adds them up again.
//
//     in -> low crossover's lowpass ------------------------------------> x low gain  -+
//     in -> low crossover's highpass -> high crossover's lowpass -------> x mid gain  -+-> out
//     in -> high crossover's highpass ----------------------------------> x high gain -+
//
// The four filters run at the same time, each in its own lane of a vector. The second filter of the middle band needs
// the output of the first one. So its lane is always one frame behind the other lanes.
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

constexpr int LOW = 0, MID_FIRST = 1, HIGH = 2, MID_SECOND = 3; // the lane of each filter; the middle band has two

namespace
{
// How a crossover reaches one of the slopes that the host can choose.
struct Slope
{
    int stages;    // number of filters in series, each with 12 dB per octave
    float q[2];    // Q of the first two and of the last two stages
    float midSign; // -1 inverts the middle band
};
// With these values, the two sides of a crossover add up to a flat response. At 12 dB per octave, one of the two sides
// must be inverted for that.
constexpr Slope kSlopes[] = {{1, {0.5f, 0.5f}, -1}, {2, {0.70710677f, 0.70710677f}, 1}, {4, {0.54f, 1.34f}, 1}};

using Chain = FilterChain<ZIRK_MAX_CHANNEL_WIDTH>;

// Filters one channel of interleaved frames with `kCount` stages. The lane MID_SECOND is one frame late. So it does not
// run at the first frame of the block, and it runs alone after the last frame.
template <int kCount>
void filter(Chain &chain, int channel, VectorRamp<Float4> gains, const float *in, float *out, uint32_t frames,
            int stride)
{
    constexpr Int4 kAllButMidSecond = {-1, -1, -1, 0}, kOnlyMidSecond = {0, 0, 0, -1};
    // `midFirst` is the output of the lane MID_FIRST for the previous frame.
    const auto laneInputs = [](float x, float midFirst) { return Float4{x, x, x, midFirst}; };
    // Adds up the bands of a frame. `mid` is the output of MID_SECOND for this frame, known one step after `bands`.
    const auto write = [&](uint32_t frame, Float4 bands, float mid)
    {
        gains.advance();
        out[frame * stride] =
            bands[LOW] * gains.current[LOW] + mid * gains.current[MID_SECOND] + bands[HIGH] * gains.current[HIGH];
    };

    Chain::BlockPass<kCount> pass(chain, channel);
    Float4 bands = pass.filters.nextInLanes(kAllButMidSecond, laneInputs(in[0], 0));
    pass.run(frames - 1,
             [&](uint32_t frame, auto &filters)
             {
                 const Float4 nextBands = filters.next(laneInputs(in[(frame + 1) * stride], bands[MID_FIRST]));
                 write(frame, bands, nextBands[MID_SECOND]);
                 bands = nextBands;
             });
    const Float4 lastBands = pass.filters.nextInLanes(kOnlyMidSecond, laneInputs(0, bands[MID_FIRST]));
    write(frames - 1, bands, lastBands[MID_SECOND]);
    pass.run(1, [](uint32_t, auto &) {}); // counts the last frame for the ramp of the filters
}
} // namespace

class DSPThreeEQ final : public Effect<DSPThreeEQ, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK 3-EQ", ZIRK_DSP_TYPE_THREE_EQ, 0x00010100};

    const char *intText(int, int slope) const
    {
        static constexpr const char *kSlopeTexts[] = {"12dB", "24dB", "48dB"};
        return kSlopeTexts[slope];
    }

    void onSoundStart()
    {
        mFilters.clear();
        const Chain::Designs designs = updateFilters();
        mFilters.switchTo(designs, kSlopes[mSlope].stages);
        updateGains(0);
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (mSlope != value<int>(ZIRK_DSP_THREE_EQ_SLOPE)) // other filters, which start with empty memories
        {
            onSoundStart();
            smoothJump();
        }
        if (mLowCrossover != value<float>(ZIRK_DSP_THREE_EQ_LOW_CROSSOVER) ||
            mHighCrossover != value<float>(ZIRK_DSP_THREE_EQ_HIGH_CROSSOVER))
            mFilters.rampTo(updateFilters(), kCrossoverRampFrames);
        if (mLowGain != value<float>(ZIRK_DSP_THREE_EQ_LOW_GAIN) ||
            mMidGain != value<float>(ZIRK_DSP_THREE_EQ_MID_GAIN) ||
            mHighGain != value<float>(ZIRK_DSP_THREE_EQ_HIGH_GAIN))
            updateGains(kGainRampFrames);
        const auto filterChannel = mFilters.filterCount() == 1   ? filter<1>
                                   : mFilters.filterCount() == 2 ? filter<2>
                                                                 : filter<4>;
        for (int channel = 0; channel < channels; ++channel)
            filterChannel(mFilters, channel, mGains, in + channel, out + channel, frames, channels);
        mFilters.advance(frames);
        mGains.advance(frames);
        return ZIRK_OK;
    }

private:
    // The lengths of the ramps after a change. The filters reach their new crossovers with the 1024th frame.
    static constexpr uint32_t kGainRampFrames = 256;
    static constexpr uint32_t kCrossoverRampFrames = 1024 - kCoefficientUpdateFrames;

    // Reads the slope and the crossovers, and returns the filters for them.
    Chain::Designs updateFilters()
    {
        mSlope = value<int>(ZIRK_DSP_THREE_EQ_SLOPE);
        mLowCrossover = value<float>(ZIRK_DSP_THREE_EQ_LOW_CROSSOVER);
        mHighCrossover = value<float>(ZIRK_DSP_THREE_EQ_HIGH_CROSSOVER);
        const Slope &slope = kSlopes[mSlope];
        const float lowTangent = crossoverTangent(mLowCrossover, mSystem->mDSPSampleRate),
                    highTangent = crossoverTangent(mHighCrossover, mSystem->mDSPSampleRate);
        Chain::Designs designs;
        for (int i = 0; i < slope.stages; ++i)
        {
            const float damping = 1 / slope.q[i / 2];
            designs[i].set(LOW, SectionDesign::lowpass(lowTangent, damping));
            designs[i].set(MID_FIRST, SectionDesign::highpass(lowTangent, damping));
            designs[i].set(MID_SECOND, SectionDesign::lowpass(highTangent, damping));
            designs[i].set(HIGH, SectionDesign::highpass(highTangent, damping));
        }
        return designs;
    }

    // Reads the gains, and ramps to them within `rampFrames` frames, or immediately if `rampFrames` is 0.
    void updateGains(uint32_t rampFrames)
    {
        mLowGain = value<float>(ZIRK_DSP_THREE_EQ_LOW_GAIN);
        mMidGain = value<float>(ZIRK_DSP_THREE_EQ_MID_GAIN);
        mHighGain = value<float>(ZIRK_DSP_THREE_EQ_HIGH_GAIN);
        mGains.target = Float4{decibelsToLinear(mLowGain), 0, decibelsToLinear(mHighGain),
                               decibelsToLinear(mMidGain) * kSlopes[mSlope].midSign};
        mGains.startRamp(rampFrames);
    }

    Chain mFilters;
    VectorRamp<Float4> mGains;

    // The parameter values that the filters and gains have or are ramping to.
    int mSlope = 1;
    float mLowCrossover = 0, mHighCrossover = 0;
    float mLowGain = 0, mMidGain = 0, mHighGain = 0;
};

constinit const BuiltInUnit kThreeEQUnit = effectUnit<DSPThreeEQ>();
