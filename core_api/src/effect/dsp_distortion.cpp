// Distortion: amplifies each sample along a curve. The curve doesn't change silence and full scale, and makes all
// levels between them louder.
#include "effect/effect.h"
#include "effect/gain_ramp.h"
#include "effect/units.h"

#include <cmath>

static constexpr auto kParameters = parameterTable<ZIRK_DSP_DISTORTION_NUM_PARAMETERS>(floatParameter(
    ZIRK_DSP_DISTORTION_LEVEL, "Level", "", 0, 1, 0.5f, "Distortion value.  0.0 to 1.0.  Default = 0.5."));

class DSPDistortion final : public Effect<DSPDistortion, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Distortion", ZIRK_DSP_TYPE_DISTORTION};

    void onSoundStart() { mLevel.skipNextRamp(); }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        mLevel.rampTo(value<float>(ZIRK_DSP_DISTORTION_LEVEL));
        for (; frames > 0 && mLevel.isMoving(); --frames, in += channels, out += channels)
            distort(in, out, channels, mLevel.next());
        distort(in, out, frames * channels, mLevel.next());
        return ZIRK_OK;
    }

private:
    static void distort(const float *in, float *out, uint32_t samples, float level)
    {
        constexpr float kHardestDrive = 19994.682f; // for level 1, where the formula would divide by 0
        // A quiet signal is amplified by 1 + drive.
        const float drive = level < 1 ? 2 * level / (1 - level) : kHardestDrive;
        for (uint32_t i = 0; i < samples; ++i)
            out[i] = in[i] * (1 + drive) / (std::fabs(in[i]) * drive + 1);
    }

    GainRamp mLevel;
};

constinit const BuiltInUnit kDistortionUnit = effectUnit<DSPDistortion>();
