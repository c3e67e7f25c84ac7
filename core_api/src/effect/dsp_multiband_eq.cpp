// Multiband equaliser: up to five filters in series, A to E. When the parameters of a filter change, the filter ramps
// to the new response. The ramp takes one block of the mixer, but at least 256 frames. A new type applies immediately.
//
// Four neighbouring channels are filtered at the same time, each in its own lane of a vector. The filters of a band are
// a chain of up to four equal ones, because steep types need several in series.
#include "effect/effect.h"
#include "effect/lane_filter.h"
#include "effect/units.h"

#include <algorithm>
#include <cmath>
#include <numbers>

enum FilterType
{
    DISABLED,
    LOWPASS_12DB,
    LOWPASS_24DB,
    LOWPASS_48DB,
    HIGHPASS_12DB,
    HIGHPASS_24DB,
    HIGHPASS_48DB,
    LOWSHELF,
    HIGHSHELF,
    PEAKING,
    BANDPASS,
    NOTCH,
    ALLPASS,
    LOWPASS_6DB,
    HIGHPASS_6DB
};
static constexpr const char *kFilterNames[] = {"Disabled",       "Low-pass 12dB",  "Low-pass 24dB",  "Low-pass 48dB",
                                               "High-pass 12dB", "High-pass 24dB", "High-pass 48dB", "Low-shelf",
                                               "High-shelf",     "Peaking",        "Band-pass",      "Notch",
                                               "All-pass",       "Low-pass 6dB",   "High-pass 6dB"};

constexpr int kBands = 5;
constexpr int kParametersPerBand = ZIRK_DSP_MULTIBAND_EQ_B_FILTER - ZIRK_DSP_MULTIBAND_EQ_A_FILTER;

static constexpr auto kParameters = []
{
    std::array<ParameterRow, ZIRK_DSP_MULTIBAND_EQ_NUM_PARAMETERS> table;
    for (int band = 0; band < kBands; ++band)
    {
        const int firstParameter = band * kParametersPerBand;
        const std::array rows = {
            intParameter(firstParameter + ZIRK_DSP_MULTIBAND_EQ_A_FILTER, "A) Filter", "", DISABLED, HIGHPASS_6DB,
                         band == 0 ? LOWPASS_12DB : DISABLED,
                         "Type of filter, affects how all other parameters are interpreted", kFilterNames),
            floatParameter(firstParameter + ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY, "A) Frequency", "Hz", 20, 22000, 8000,
                           "Significant frequency for the filter type"),
            floatParameter(firstParameter + ZIRK_DSP_MULTIBAND_EQ_A_Q, "A) Q", "", 0.1f, 10, 0.707f, "Quality factor"),
            floatParameter(firstParameter + ZIRK_DSP_MULTIBAND_EQ_A_GAIN, "A) Gain", "dB", -30, 30, 0,
                           "Boost or attenuation [high/low shelf and peaking only]")};
        for (const ParameterRow &row : rows)
        {
            table[row.index] = row;
            table[row.index].description.name[0] = char('A' + band);
        }
    }
    return checkedTable(table);
}();

namespace
{
// The parameters of one band.
struct Settings
{
    int type;
    float frequency, q, gain; // `frequency` in Hz, `gain` in dB
    bool operator==(const Settings &) const = default;

    // The number of equal second-order filters in series that this type needs.
    int filterCount() const
    {
        const bool needsTwo = type == LOWPASS_24DB || type == HIGHPASS_24DB;
        const bool needsFour = type == LOWPASS_48DB || type == HIGHPASS_48DB;
        return type == DISABLED ? 0 : needsFour ? 4 : needsTwo ? 2 : 1;
    }
    SectionDesign design(float rate) const;
};

// The responses of the Audio EQ Cookbook, with a shelf slope of 1. The 6 dB filters are of first order: a zero cancels
// one of the two poles.
SectionDesign Settings::design(float rate) const
{
    const float halfOmega = std::clamp(frequency / rate, 0.0005f, 0.475f) * std::numbers::pi_v<float>,
                g = std::tan(halfOmega);
    // Each filter gets a part of the Q, so that all filters in series have the Q that is set.
    const float damping = std::pow(q, -1.0f / std::max(filterCount(), 1));
    const float a = std::pow(10.0f, gain * 0.025f); // the square root of the gain
    constexpr float kRoot2 = 1.4142135f;
    switch (type)
    {
    case LOWPASS_12DB:
    case LOWPASS_24DB:
    case LOWPASS_48DB:
        return SectionDesign::lowpass(g, damping);
    case HIGHPASS_12DB:
    case HIGHPASS_24DB:
    case HIGHPASS_48DB:
        return SectionDesign::highpass(g, damping);
    case LOWSHELF:
        return {g / std::sqrt(a), kRoot2, 1, kRoot2 * (a - 1), a * a - 1};
    case HIGHSHELF:
        return {g * std::sqrt(a), kRoot2, a * a, kRoot2 * (a - a * a), 1 - a * a};
    case PEAKING:
        return {g, damping / a, 1, damping * (a - 1 / a), 0};
    case BANDPASS:
        return {g, damping, 0, damping, 0};
    case NOTCH:
        return {g, damping, 1, -damping, 0};
    case ALLPASS:
        return {g, damping, 1, -2 * damping, 0};
    case LOWPASS_6DB:
        return {std::tanh(halfOmega), 2, std::tanh(halfOmega), 1 - std::tanh(halfOmega), 1 - std::tanh(halfOmega)};
    case HIGHPASS_6DB:
        return {2 * halfOmega, 2, 1, -1, -1};
    default:
        return {};
    }
}

constexpr int kLanes = 4;
using Chain = FilterChain<ZIRK_MAX_CHANNEL_WIDTH / kLanes>;

// Applies `kFilterCount` filters in series to `kChannels` neighbouring channels. `in` and `out` point to the first of
// these channels in interleaved frames of `stride` channels. `groupIndex` is the index of the chain's state for these
// channels.
template <int kFilterCount, int kChannels>
void filter(Chain &chain, int groupIndex, const float *in, float *out, uint32_t frames, int stride)
{
    typename Chain::BlockPass<kFilterCount>(chain, groupIndex)
        .run(frames,
             [&](uint32_t frame, auto &filters)
             {
                 Float4 x = {};
                 for (int i = 0; i < kChannels; ++i)
                     x[i] = in[frame * stride + i];
                 x = filters.next(x);
                 for (int i = 0; i < kChannels; ++i)
                     out[frame * stride + i] = x[i];
             });
}
// The versions of filter() for 1, 2, 3 and 4 channels.
template <int kFilterCount>
constexpr auto kFilterFunctions =
    std::array{filter<kFilterCount, 1>, filter<kFilterCount, 2>, filter<kFilterCount, 3>, filter<kFilterCount, 4>};
} // namespace

class DSPMultibandEQ final : public Effect<DSPMultibandEQ, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Multiband Equalizer", ZIRK_DSP_TYPE_MULTIBAND_EQ, 0x00010000};

    const char *intText(int, int) const { return nullptr; }

    void onSoundStart()
    {
        for (int i = 0; i < kBands; ++i)
        {
            mBand[i].filters.clear();
            switchFilters(i);
        }
    }

    // The unit becomes idle together with its inputs.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t)
    {
        if (inputsIdle)
        {
            if (hasFilters())
                fadeOutTail();
            return ZIRK_ERR_DSP_SILENCE;
        }
        startSoundIfIdle();
        for (int i = 0; i < kBands; ++i)
            if (settings(i).type != mBand[i].appliedSettings.type)
            {
                mBand[i].startsInMidSound = mBand[i].filters.filterCount() == 0;
                switchFilters(i);
                smoothJump();
                // The old filters may have silenced a sound that the new ones let through. The graph takes it for a new
                // sound, which needs no fade-in. So render() must fade it in.
                mMustFadeIn = mMustCrossfadeOutput && mLastOutput.isSilent();
            }
        return hasFilters() || mMustFadeIn ? ZIRK_OK : ZIRK_ERR_DSP_DONTPROCESS;
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        for (int i = 0; i < kBands; ++i)
        {
            // If the host has set another type since processQuery(), it has to wait for the next block.
            Settings newSettings = settings(i);
            newSettings.type = mBand[i].appliedSettings.type;
            Chain &filters = mBand[i].filters;
            if (std::exchange(mBand[i].appliedSettings, newSettings) != newSettings)
                filters.rampTo(designs(newSettings), std::max(frames, kShortestRampFrames));
            if (filters.filterCount() == 0)
                continue;
            if (std::exchange(mBand[i].startsInMidSound, false))
                filters.settleAt(in, channels);
            const auto &functions = filters.filterCount() == 1   ? kFilterFunctions<1>
                                    : filters.filterCount() == 2 ? kFilterFunctions<2>
                                                                 : kFilterFunctions<4>;
            for (int firstChannel = 0; firstChannel < channels; firstChannel += kLanes)
                functions[std::min(channels - firstChannel, kLanes) - 1](
                    filters, firstChannel / kLanes, in + firstChannel, out + firstChannel, frames, channels);
            filters.advance(frames);
            in = out; // input of the next band
        }
        if (in != out)
            std::copy_n(in, frames * channels, out);
        if (std::exchange(mMustFadeIn, false))
            LastFrames::fadeIn(out, channels, frames);
        return ZIRK_OK;
    }

private:
    static constexpr uint32_t kShortestRampFrames = 256;

    struct Band
    {
        Settings appliedSettings = {}; // the settings for which the filters were designed
        Chain filters;
        bool startsInMidSound = false; // the band was disabled in the last block
    };

    Settings settings(int band) const
    {
        const int firstParameter = band * kParametersPerBand;
        return {value<int>(firstParameter + ZIRK_DSP_MULTIBAND_EQ_A_FILTER),
                value<float>(firstParameter + ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY),
                value<float>(firstParameter + ZIRK_DSP_MULTIBAND_EQ_A_Q),
                value<float>(firstParameter + ZIRK_DSP_MULTIBAND_EQ_A_GAIN)};
    }
    Chain::Designs designs(const Settings &settings) const
    {
        Chain::Designs designs;
        std::fill_n(designs.begin(), settings.filterCount(), settings.design(float(mSystem->mDSPSampleRate)));
        return designs;
    }
    // Applies the current settings of a band, even a new type, without a ramp.
    void switchFilters(int band)
    {
        const Settings newSettings = settings(band);
        mBand[band].filters.switchTo(designs(newSettings), newSettings.filterCount());
        mBand[band].appliedSettings = newSettings;
    }
    bool hasFilters() const
    {
        return std::any_of(mBand, std::end(mBand), [](const Band &band) { return band.filters.filterCount() > 0; });
    }

    Band mBand[kBands];
    bool mMustFadeIn = false; // the next block starts with a fade-in
};

constinit const BuiltInUnit kMultibandEQUnit = effectUnit<DSPMultibandEQ>();
