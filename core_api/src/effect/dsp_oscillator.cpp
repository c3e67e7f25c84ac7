// Oscillator: a test tone or noise on one channel. Square and triangle waves need two cycles of the phase for one
// period. So they sound an octave below the frequency that is set, and existing content relies on that.
#include "effect/effect.h"
#include "effect/units.h"

#include <algorithm>
#include <cmath>
#include <numbers>

enum
{
    SINE,
    SQUARE,
    SAW_UP,
    SAW_DOWN,
    TRIANGLE,
    NOISE
};

static constexpr const char *kWaveformNames[] = {"Sine", "Square", "Saw Up", "Saw Down", "Triangle", "Noise"};

static constexpr auto kParameters = parameterTable<ZIRK_DSP_OSCILLATOR_NUM_PARAMETERS>(
    intParameter(ZIRK_DSP_OSCILLATOR_OSCILLATOR_TYPE, "Oscillator type", "", SINE, NOISE, SINE,
                 "Select a waveform type", kWaveformNames),
    floatParameter(ZIRK_DSP_OSCILLATOR_FREQUENCY, "Frequency", "hz", 1, 22000, 220,
                   "Playback frequency of tone, for example music note A above middle C is 440.0."));

class DSPOscillator final : public Effect<DSPOscillator, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Oscillator", ZIRK_DSP_TYPE_OSCILLATOR, 0x00020000, 0};

    ZIRK_RESULT prepare()
    {
        mNoise = Random(mSystem->drawRandom());
        return ZIRK_OK;
    }

    // The name of the waveform that is heard, which may still be the previous one.
    const char *intText(int, int) const { return kWaveformNames[mWaveform]; }

    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *, ZIRK_DSP_BUFFER_ARRAY *out, bool,
                        ZIRK_DSP_PROCESS_OPERATION operation)
    {
        if (operation == ZIRK_DSP_PROCESS_QUERY)
        {
            out->buffernumchannels[0] = 1;
            return ZIRK_OK;
        }

        if (mWaveform != value<int>(ZIRK_DSP_OSCILLATOR_OSCILLATOR_TYPE))
        {
            mWaveform = value<int>(ZIRK_DSP_OSCILLATOR_OSCILLATOR_TYPE);
            mPhase = 0;
        }
        const int channels = out->buffernumchannels[0];
        if (channels > 1)
            std::fill_n(out->buffers[0], frames * channels, 0.0f);
        generate(out->buffers[0], frames, channels,
                 double(value<float>(ZIRK_DSP_OSCILLATOR_FREQUENCY)) / mSystem->mDSPSampleRate);
        return ZIRK_OK;
    }

private:
    // Writes the waveform to the first channel. `phaseStep` is the part of a cycle that passes in one frame.
    void generate(float *out, uint32_t frames, int stride, double phaseStep)
    {
        const auto fillFrames = [&](auto nextSample)
        {
            for (uint32_t i = 0; i < frames; ++i)
                out[i * stride] = nextSample();
        };
        // Returns whether a new cycle has begun.
        const auto advancePhase = [&]
        {
            mPhase += phaseStep;
            const bool hasWrapped = mPhase >= 1;
            while (mPhase >= 1) // at a low sample rate, a cycle may be shorter than a sample
                mPhase -= 1;
            return hasWrapped;
        };

        switch (mWaveform)
        {
        case SINE:
            return fillFrames(
                [&]
                {
                    const float sample = std::sin(float(mPhase * 2 * std::numbers::pi));
                    advancePhase();
                    return sample;
                });
        case SQUARE:
            return fillFrames(
                [&]
                {
                    const float sample = mDirection;
                    mDirection = advancePhase() ? -mDirection : mDirection;
                    return sample;
                });
        case SAW_UP:
            return fillFrames(
                [&]
                {
                    const auto sample = float(2 * mPhase - 1);
                    advancePhase();
                    return sample;
                });
        case SAW_DOWN:
            return fillFrames(
                [&]
                {
                    const auto sample = float(1 - 2 * mPhase);
                    advancePhase();
                    return sample;
                });
        case TRIANGLE: // here the phase is the sample itself, from -1 to 1
            return fillFrames(
                [&]
                {
                    const auto sample = float(mPhase);
                    mPhase += 2 * mDirection * phaseStep;
                    while (std::abs(mPhase) > 1) // reflects the part beyond the peak
                    {
                        mPhase = 2 * mDirection - mPhase;
                        mDirection = -mDirection;
                    }
                    return sample;
                });
        case NOISE: // uses 24 bits, because more would be rounded, up to 1
            return fillFrames([&] { return 2 * ((mNoise() & 0x7FFFFF80) * 4.656613e-10f /* 1 / 2^31 */) - 1; });
        }
    }

    Relaxed<int> mWaveform; // the waveform of the last block; SINE before the first one
    float mDirection = 1;   // 1 or -1: the sample of a square wave, or the direction in which a triangle wave moves
    double mPhase = 0;      // a double, because the rounding errors of a float would detune the tone
    Random mNoise{0};
};

constinit const BuiltInUnit kOscillatorUnit = effectUnit<DSPOscillator>();
