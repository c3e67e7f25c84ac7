// Lowpass: fourth order, two resonant sections in series. The parameters glide to new values. The methods and constants
// that GlidingFilter needs are explained in effect/filter.h.
#include "effect/filter.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable<ZIRK_DSP_LOWPASS_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_LOWPASS_CUTOFF_FREQ, "Cutoff freq", "hz", 10, 22000, 5000,
                   "Lowpass cutoff frequency in hz.   1.0 to output 22000.0.  Default = 5000.0."),
    floatParameter(ZIRK_DSP_LOWPASS_RESONANCE, "Resonance", "", 1, 10, 1,
                   "Lowpass resonance Q value. 1.0 to 10.0.  Default = 1.0."));

// Calculates with doubles: with a low cutoff at a high sample rate, the state changes so little in each frame that
// floats would be too inexact.
class DSPLowpass final : public GlidingFilter<DSPLowpass, kParameters, 2, double>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Lowpass", ZIRK_DSP_TYPE_LOWPASS};
    static constexpr float kMarginBelowNyquist = 10, kGainAtHighestFrequency = 1;
    static constexpr bool kGlides = true, kKeepsHighOutput = false;

    void design(const Settings &settings, Sections &sections) const
    {
        // The damping of the two sections of a Butterworth filter.
        static constexpr double kDamping[2] = {0.765367, 1.847759};
        const auto [cutoff, resonance] = settings;
        for (int i = 0; i < 2; ++i)
            sections[i] = {tangent(cutoff), kDamping[i] / resonance};
    }
    template <class Section, class History, class Channels>
    static Channels next(const Section &section, History &history, Channels x)
    {
        history.next(section, x);
        return history.low();
    }
};

constinit const BuiltInUnit kLowpassUnit = effectUnit<DSPLowpass>();
