// The level detector of the dynamics units: the energy of the signal, smoothed by two one-pole lowpasses in series.
#pragma once
#include <cmath>

// `T` is a float, or a vector with the energies of several signals.
template <class T> struct Envelope
{
    T first = {}, second = {}; // squared amplitudes after one and two stages

    // `rate` is the smoothing coefficient: how much of the way to the new energy each sample goes, from 0 to 1.
    void follow(T energy, T rate)
    {
        first += (energy - first) * rate;
        second += (first - second) * rate;
    }
    // Skips `samples` samples of silence at once. `decay` is (1 - rate)^samples, the factor by which the first stage
    // falls.
    void skipSilence(T rate, float samples, T decay)
    {
        second = second * decay + first * samples * rate * decay;
        first *= decay;
    }
};

// The rate at which both stages settle within `ms` milliseconds.
inline float envelopeRate(float ms, int sampleRate)
{
    constexpr float kSettled = 3.11127f; // time constants
    return 1 - std::exp(-kSettled / (ms * 0.001f * sampleRate));
}
