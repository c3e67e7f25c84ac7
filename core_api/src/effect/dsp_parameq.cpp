// ParamEQ: boosts or cuts a band around one frequency. The level of the band changes by twice the decibels of the gain
// parameter. Stored settings rely on that.
#include "effect/filter.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable<ZIRK_DSP_PARAMEQ_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_PARAMEQ_CENTER_FREQ, "Center freq", "Hz", 20, 22000, 8000,
                   "Frequency center.  20.0 to 22000.0.  Default = 8000.0."),
    floatParameter(ZIRK_DSP_PARAMEQ_OCTAVE_RANGE, "Octave range", "Octaves", 0.2f, 5, 1,
                   "Octave range around the center frequency to filter.  0.2 to 5.0.  Default = 1.0."),
    floatParameter(ZIRK_DSP_PARAMEQ_FREQUENCY_GAIN, "Frequency gain", "dB", -30, 30, 0,
                   "Frequency Gain.  -30.0 to 30.0.  Default = 1.0."));

class DSPParamEQ final : public GlidingFilter<DSPParamEQ, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK ParamEQ", ZIRK_DSP_TYPE_PARAMEQ};
    static constexpr float kMarginBelowNyquist = 100;
    static constexpr bool kGlides = false, kKeepsHighOutput = true;

    // The response is (s^2 + bandwidth * gain * s + 1) / (s^2 + bandwidth / gain * s + 1).
    void design(const Settings &settings, Sections &sections) const
    {
        const auto [center, bandwidth, decibels] = settings;
        const float gain = std::pow(10.0f, decibels * 0.05f), damping = bandwidth / gain;
        sections[0] = {tangent(center), damping, bandwidth * gain - damping};
    }
    // The gain is applied before the filter. So when it changes, the band continues and moves smoothly to its new
    // level.
    template <class Section, class History, class Channels>
    static Channels next(const Section &section, History &history, Channels x)
    {
        history.next(section, section.inputGain * x);
        return x + history.band();
    }
};

constinit const BuiltInUnit kParamEQUnit = effectUnit<DSPParamEQ>();
