// The level detector of the dynamics units: the energy of the signal, smoothed by two one-pole lowpasses in series.
#pragma once
#include <cmath>

// `T` is a float, or a vector with the energies of several signals.
template <class T> struct Envelope
{
    T first = {}, second = {}; // squared amplitudes after one and two stages

    // `rate` is the smoothing coefficient: how much of the way to the new energy each sample goes, from 0 to 1.
    void update(T energy, T coefficient)
    {
        first += (energy - first) * coefficient;
        second += (first - second) * coefficient;
    }
    // Skips `samples` samples of silence at once. `decay` is (1 - rate)^samples, the factor by which the first stage
    // falls.
    void skipSilence(T coefficient, float samples, T decay)
    {
        second = second * decay + first * samples * coefficient * decay;
        first *= decay;
    }
};

// The rate at which both stages settle within `ms` milliseconds.
inline float smoothingCoefficient(float ms, int sampleRate)
{
    constexpr float kTimeConstants = 3.11127f; // time constants
    return 1 - std::exp(-kTimeConstants / (ms * 0.001f * sampleRate));
}
