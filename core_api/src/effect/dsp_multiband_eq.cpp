// Multiband equaliser: up to five filters, A to E, one after the other. New settings of a filter move its coefficients
// in a straight line over one block, or in several when the frequency goes far; another type is there at once.
#include "effect/effect.h"
#include "effect/filter.h"
#include "effect/lane_filter.h"
#include "effect/units.h"

#include <algorithm>
#include <cmath>
#include <cstring>

enum Filter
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
constexpr int kBandParameters = ZIRK_DSP_MULTIBAND_EQ_B_FILTER - ZIRK_DSP_MULTIBAND_EQ_A_FILTER;

static constexpr auto kParameters = []
{
    std::array<ParameterRow, ZIRK_DSP_MULTIBAND_EQ_NUM_PARAMETERS> table;
    for (int band = 0; band < kBands; ++band)
    {
        const int first = band * kBandParameters;
        const std::array rows = {
            intParameter(first + ZIRK_DSP_MULTIBAND_EQ_A_FILTER, "A) Filter", "", DISABLED, HIGHPASS_6DB,
                         band == 0 ? LOWPASS_12DB : DISABLED,
                         "Type of filter, affects how all other parameters are interpreted", kFilterNames),
            floatParameter(first + ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY, "A) Frequency", "Hz", 20, 22000, 8000,
                           "Significant frequency for the filter type"),
            floatParameter(first + ZIRK_DSP_MULTIBAND_EQ_A_Q, "A) Q", "", 0.1f, 10, 0.707f, "Quality factor"),
            floatParameter(first + ZIRK_DSP_MULTIBAND_EQ_A_GAIN, "A) Gain", "dB", -30, 30, 0,
                           "Boost or attenuation [high/low shelf and peaking only]")};
        for (const ParameterRow &row : rows)
        {
            table[row.place] = row;
            table[row.place].description.name[0] = char('A' + band);
        }
    }
    return inOrder(table);
}();

namespace
{
struct Settings
{
    int filter;
    float frequency, q, gain;
    bool operator==(const Settings &) const = default;

    // Equal filters in a row.
    int stages() const
    {
        const bool two = filter == LOWPASS_24DB || filter == HIGHPASS_24DB;
        const bool four = filter == LOWPASS_48DB || filter == HIGHPASS_48DB;
        return four ? 4 : two ? 2 : 1;
    }
    Settings onTheWayTo(const Settings &end, float along) const
    {
        return {end.filter, frequencyBetween(frequency, end.frequency, along), std::lerp(q, end.q, along),
                std::lerp(gain, end.gain, along)};
    }
    Biquad design(float rate) const;
};

// The Audio EQ Cookbook's; the shelves have a slope of 1.
Biquad Settings::design(float rate) const
{
    const float w0 = std::min(2 / rate * frequency, 0.95f) * kTwoPi / 2;
    const float cosine = std::cos(w0), sine = std::sin(w0);
    const float alpha = sine * 0.5f / std::pow(q, 1.0f / stages()); // in a row they have the Q that is asked for
    const float a = std::pow(10.0f, gain * 0.025f);                 // the square root of the gain
    const float edge = std::sqrt(2 * a) * sine;
    switch (filter)
    {
    case LOWPASS_12DB:
    case LOWPASS_24DB:
    case LOWPASS_48DB:
        return {1 + alpha, -2 * cosine, 1 - alpha, (1 - cosine) / 2, 1 - cosine, (1 - cosine) / 2};
    case HIGHPASS_12DB:
    case HIGHPASS_24DB:
    case HIGHPASS_48DB:
        return Biquad::highpass(w0, alpha);
    case LOWSHELF:
        return {a + 1 + (a - 1) * cosine + edge,    -2 * (a - 1 + (a + 1) * cosine),
                a + 1 + (a - 1) * cosine - edge,    a * (a + 1 - (a - 1) * cosine + edge),
                2 * a * (a - 1 - (a + 1) * cosine), a * (a + 1 - (a - 1) * cosine - edge)};
    case HIGHSHELF:
        return {a + 1 - (a - 1) * cosine + edge,     2 * (a - 1 - (a + 1) * cosine),
                a + 1 - (a - 1) * cosine - edge,     a * (a + 1 + (a - 1) * cosine + edge),
                -2 * a * (a - 1 + (a + 1) * cosine), a * (a + 1 + (a - 1) * cosine - edge)};
    case PEAKING:
        return Biquad::peaking(w0, alpha, a);
    case BANDPASS:
        return {1 + alpha, -2 * cosine, 1 - alpha, alpha, 0, -alpha};
    case NOTCH:
        return {1 + alpha, -2 * cosine, 1 - alpha, 1, -2 * cosine, 1};
    case ALLPASS:
        return {1 + alpha, -2 * cosine, 1 - alpha, 1 - alpha, -2 * cosine, 1 + alpha};
    case LOWPASS_6DB:
        return {1, -std::exp(-w0), 0, 1 - std::exp(-w0), 0, 0};
    case HIGHPASS_6DB:
        return {w0 + 1, w0 - 1, 0, 1, -1, 0};
    default:
        return {};
    }
}

// In every lane the same: the lanes are channels.
struct Coefficients : LaneFilter
{
    static Coefficients from(const Biquad &c)
    {
        const Float4 one = {1, 1, 1, 1}, scale = one / c.a0;
        return {c.b0 * scale, c.b1 * scale, c.b2 * scale, c.a1 * scale, c.a2 * scale};
    }
    Coefficients stepTo(const Coefficients &end, float steps) const
    {
        return {(end.b0 - b0) / steps, (end.b1 - b1) / steps, (end.b2 - b2) / steps, (end.a1 - a1) / steps,
                (end.a2 - a2) / steps};
    }
    Coefficients operator+(const Coefficients &other) const
    {
        return {b0 + other.b0, b1 + other.b1, b2 + other.b2, a1 + other.a1, a2 + other.a2};
    }
};

constexpr int kMaxStages = 4, kLanes = 4;

// Filters `kCount` neighbouring channels of interleaved frames. Coefficients that stand still come without a step.
template <int kStages, int kCount>
void filter(const Coefficients start, const Coefficients *step, LaneMemory *memory, const float *in, float *out,
            uint32_t frames, int hop)
{
    Coefficients coefficients = start;
    LaneMemory stages[kStages];
    std::copy_n(memory, kStages, stages);
    const auto run = [&](auto advance)
    {
        for (uint32_t frame = 0; frame < frames; ++frame, in += hop, out += hop)
        {
            Float4 x = {};
            std::memcpy(&x, in, kCount * sizeof(float));
            for (LaneMemory &stage : stages)
                x = stage.next(coefficients, x);
            std::memcpy(out, &x, kCount * sizeof(float));
            advance();
        }
    };
    if (step)
    {
        // The steps add up apart: most of each would be lost in a coefficient near 2.
        Coefficients moved = {};
        run(
            [&, each = *step]
            {
                moved = moved + each;
                coefficients = start + moved;
            });
    }
    else
        run([] {});
    std::copy_n(stages, kStages, memory);
}
template <int kStages>
constexpr auto kFilterChannels =
    std::array{filter<kStages, 1>, filter<kStages, 2>, filter<kStages, 3>, filter<kStages, 4>};
} // namespace

class DSPMultibandEQ final : public Effect<DSPMultibandEQ, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {.name = "ZIRK Multiband Equalizer",
                                         .type = ZIRK_DSP_TYPE_MULTIBAND_EQ,
                                         .version = 0x00010000,
                                         .ringsOut = true};

    const char *nameOf(int, int) const { return nullptr; }

    void begin()
    {
        for (Band &band : mBand)
            band = {};
    }

    ZIRK_RESULT query(bool inputsIdle, uint32_t)
    {
        for (int band = 0; band < kBands; ++band)
            if (value<int>(band * kBandParameters + ZIRK_DSP_MULTIBAND_EQ_A_FILTER) != DISABLED)
                return ringOut(inputsIdle);
        rest();
        return inputsIdle ? ZIRK_ERR_DSP_SILENCE : ZIRK_ERR_DSP_DONTPROCESS;
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (channels != mChannels)
            begin();
        mChannels = channels;
        for (int i = 0; i < kBands; ++i)
        {
            Band &band = mBand[i];
            const Settings wanted = settings(i);
            if (wanted.filter == DISABLED)
            {
                band.applied.filter = DISABLED;
                continue;
            }
            if (band.applied.filter == DISABLED)
                std::fill_n(band.memory[0], std::size(band.memory) * kMaxStages, LaneMemory{});
            if (wanted.filter != band.applied.filter)
                band.coefficients = Coefficients::from(wanted.design(float(mSystem->mDSPSampleRate)));
            if (wanted.filter != band.applied.filter || wanted == band.applied)
                filterBand(band, wanted.stages(), nullptr, in, out, frames, channels);
            else
                moveBand(band, wanted, in, out, frames, channels);
            band.applied = wanted;
            in = out; // the next one goes on with that
        }
        if (in != out)
            std::copy_n(in, frames * channels, out);
        return ZIRK_OK;
    }

private:
    struct Band
    {
        Settings applied = {}; // what the coefficients are for
        Coefficients coefficients = {};
        LaneMemory memory[ZIRK_MAX_CHANNEL_WIDTH / kLanes][kMaxStages];
    };

    static void filterBand(Band &band, int stages, const Coefficients *step, const float *in, float *out,
                           uint32_t frames, int channels)
    {
        const auto &kernels = stages == 1 ? kFilterChannels<1> : stages == 2 ? kFilterChannels<2> : kFilterChannels<4>;
        for (int first = 0; first < channels; first += kLanes)
            kernels[std::min(channels - first, kLanes) - 1](band.coefficients, step, band.memory[first / kLanes],
                                                            in + first, out + first, frames, channels);
    }

    void moveBand(Band &band, const Settings &wanted, const float *in, float *out, uint32_t frames, int channels)
    {
        const uint32_t legs = legsBetween(band.applied.frequency, wanted.frequency);
        for (uint32_t leg = 1, done = 0; leg <= legs; ++leg)
        {
            const Settings stop = band.applied.onTheWayTo(wanted, float(leg) / legs);
            const Coefficients end = Coefficients::from(stop.design(float(mSystem->mDSPSampleRate)));
            const uint32_t part = frames * leg / legs - done;
            if (part > 0)
            {
                const Coefficients step = band.coefficients.stepTo(end, float(part));
                filterBand(band, wanted.stages(), &step, in + done * channels, out + done * channels, part, channels);
            }
            band.coefficients = end;
            done += part;
        }
    }

    Settings settings(int band) const
    {
        const int first = band * kBandParameters;
        return {value<int>(first + ZIRK_DSP_MULTIBAND_EQ_A_FILTER),
                value<float>(first + ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY),
                value<float>(first + ZIRK_DSP_MULTIBAND_EQ_A_Q), value<float>(first + ZIRK_DSP_MULTIBAND_EQ_A_GAIN)};
    }

    Band mBand[kBands];
    int mChannels = 0;
};

constinit const BuiltInUnit kMultibandEQUnit = effectUnit<DSPMultibandEQ>();
