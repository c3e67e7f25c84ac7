// The second-order filter of all units. It remembers its own band and low output, which are about as large as the
// signal at any frequency: so it may move or jump from one frequency to another. The last two outputs of a direct form,
// or its sums, would be an enormous slope to a much lower filter, and burst out.
//
// With s = i tan(w / 2) / g, band = s / (s^2 + damping s + 1), low = 1 / (the same); w is in radians for each sample.
#pragma once
#include "runtime/lanes.h"

// `Number` is a float, a double, or a vector of filters side by side.
template <class Number> struct StateFilter
{
    Number g = {};       // the tangent of half the filter's own w
    Number damping = {}; // 1 / Q
    Number lift = {};    // of the band, for those who add it to their input
    Number keep = {}, pass = {}, follow = {};

    StateFilter() = default;
    StateFilter(Number g, Number damping, Number lift = Number()) : g(g), damping(damping), lift(lift)
    {
        const Number twice = 2 / (1 + g * (g + damping));
        keep = twice - 1;
        pass = g * twice;
        follow = g * pass;
    }
};

// The memory of as many signals as a vector has lanes.
template <class Value> struct StateHistory
{
    Value band1 = {}, low1 = {}; // the outputs, half a frame ago
    Value band2 = {}, low2 = {}; // and half a frame on

    Value band() const { return (band1 + band2) * 0.5f; }
    Value low() const { return (low1 + low2) * 0.5f; }

    template <class Number> void next(const StateFilter<Number> &filter, Value x)
    {
        band1 = band2;
        low1 = low2;
        const Value rest = x - low1;
        band2 = filter.keep * band1 + filter.pass * rest;
        low2 = low1 + filter.pass * band1 + filter.follow * rest;
    }
    // The step between the halves is as long as the frequency is high: one that is left over from a high one would be a
    // burst in a low one.
    template <class Number> void move(const StateFilter<Number> &from, const StateFilter<Number> &to)
    {
        const Number half = 0.5f * to.g / from.g;
        const Value bandStep = (band2 - band1) * half, lowStep = (low2 - low1) * half;
        const Value bandNow = band(), lowNow = low();
        band1 = bandNow - bandStep;
        band2 = bandNow + bandStep;
        low1 = lowNow - lowStep;
        low2 = lowNow + lowStep;
    }
};
