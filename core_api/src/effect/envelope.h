// How dynamics units follow the energy of a signal: two stages of smoothing, one after the other.
#pragma once
#include <cmath>

// `T` is a float, or a vector of several signals' energies.
template <class T> struct Envelope
{
    T first = {}, second = {}; // squared amplitudes after one and two stages

    // The rate is a part of the way for each sample.
    void follow(T energy, T rate)
    {
        first += (energy - first) * rate;
        second += (first - second) * rate;
    }
    // What both stages come to after so many samples of silence; `decay` is what is left of the first.
    void rest(T rate, float samples, T decay)
    {
        second = second * decay + first * samples * rate * decay;
        first *= decay;
    }
};

// The rate with which both stages have settled in this time.
inline float envelopeRate(float ms, int sampleRate)
{
    constexpr float kSettled = 3.11127f; // time constants
    return 1 - std::exp(-kSettled / (ms * 0.001f * sampleRate));
}
