// The level detector of the dynamics units: smooths the energy of the signal with two one-pole lowpasses in series.
#pragma once
#include <cmath>

// `T` is a float, or a vector with the energies of several signals.
template <class T> struct Envelope
{
    // The energy (squared amplitude) after the first and after the second lowpass. The second value is the result.
    T onceSmoothed = {}, twiceSmoothed = {};

    // `coefficient` is the part of the distance to the new energy that each lowpass covers per sample, from 0 to 1.
    void update(T energy, T coefficient)
    {
        onceSmoothed += (energy - onceSmoothed) * coefficient;
        twiceSmoothed += (onceSmoothed - twiceSmoothed) * coefficient;
    }
    // Updates the envelope for `samples` samples of silence in one step. `decay` is (1 - coefficient)^samples, the
    // factor by which the output of the first lowpass falls meanwhile.
    void skipSilence(T coefficient, float samples, T decay)
    {
        twiceSmoothed = twiceSmoothed * decay + onceSmoothed * samples * coefficient * decay;
        onceSmoothed *= decay;
    }
};

// The coefficient with which the envelope follows a step of the signal within `ms` milliseconds.
inline float smoothingCoefficient(float ms, int sampleRate)
{
    // After this number of time constants of one lowpass, the output of the second one has covered 82 % of a step.
    constexpr float kTimeConstants = 3.11127f;
    return 1 - std::exp(-kTimeConstants / (ms * 0.001f * sampleRate));
}
