// Highpass: one resonant second-order section. The parameters glide to new values. The methods and constants that
// GlidingFilter needs are explained in effect/filter.h.
#include "effect/filter.h"
#include "effect/units.h"

static constexpr auto kParameters = parameterTable<ZIRK_DSP_HIGHPASS_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_HIGHPASS_CUTOFF_FREQ, "Cutoff freq", "hz", 10, 22000, 5000,
                   "Highpass cutoff frequency in hz.   10.0 to 22000.0.  Default = 5000.0."),
    floatParameter(ZIRK_DSP_HIGHPASS_RESONANCE, "Resonance", "", 1, 10, 1,
                   "Highpass resonance Q value. 1.0 to 10.0.  Default = 1.0."));

class DSPHighpass final : public GlidingFilter<DSPHighpass, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Highpass", ZIRK_DSP_TYPE_HIGHPASS};
    static constexpr float kMarginBelowNyquist = 10, kGainAtHighestFrequency = 0;
    static constexpr bool kGlides = true, kKeepsHighOutput = true;

    void design(const Settings &settings, Sections &sections) const
    {
        const auto [cutoff, resonance] = settings;
        sections[0] = {tangent(cutoff), 1 / resonance};
    }
    template <class Section, class History, class Channels>
    static Channels next(const Section &section, History &history, Channels x)
    {
        history.next(section, x);
        return x - section.damping * history.band() - history.low();
    }
};

constinit const BuiltInUnit kHighpassUnit = effectUnit<DSPHighpass>();
