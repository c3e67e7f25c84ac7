// The second-order filter of all units: a state variable filter. Its state is its band output and its low output. These
// are about as loud as the signal at any cutoff, so the cutoff may move or jump while the filter runs. In a direct
// form, whose state is the last two samples, a jump to a much lower cutoff would cause a burst: the difference between
// these samples would be far too large.
//
// With s = i tan(w / 2) / g, band = s / (s^2 + damping s + 1), low = 1 / (s^2 + damping s + 1); w is the frequency in
// radians per sample.
#pragma once
#include "runtime/lanes.h"

// `Number` is a float, a double, or a vector with one filter in each lane.
template <class Number> struct StateFilter
{
    Number g = {};       // tan(w / 2) at the cutoff
    Number damping = {}; // 1 / Q
    float inputGain = 1; // for units that apply a gain to the input of the filter
    // The coefficients of StateHistory::next(), computed from g and damping.
    Number bandToBand = {}, inputToBand = {}, inputToLow = {};

    StateFilter() = default;
    StateFilter(Number g, Number damping, float inputGain = 1) : g(g), damping(damping), inputGain(inputGain)
    {
        const Number scale = 2 / (1 + g * (g + damping));
        bandToBand = scale - 1;
        inputToBand = g * scale;
        inputToLow = g * inputToBand;
    }
};

// The state of the filter for one signal. If `Value` is a vector, it has the states of several signals, one in each
// lane.
template <class Value> struct StateHistory
{
    Value band1 = {}, low1 = {}; // the outputs half a frame before the current frame
    Value band2 = {}, low2 = {}; // the outputs half a frame after it

    Value band() const { return (band1 + band2) * 0.5f; }
    Value low() const { return (low1 + low2) * 0.5f; }

    template <class Number> void next(const StateFilter<Number> &filter, Value x)
    {
        band1 = band2;
        low1 = low2;
        const Value inputMinusLow = x - low1;
        band2 = filter.bandToBand * band1 + filter.inputToBand * inputMinusLow;
        low2 = low1 + filter.inputToBand * band1 + filter.inputToLow * inputMinusLow;
    }
    // Adapts the state to a new cutoff. The outputs before and after a frame differ much at a high cutoff, but little
    // at a low one. So their difference is scaled: otherwise it would cause a burst when the cutoff falls.
    template <class Number>
    void adaptToCutoff(const StateFilter<Number> &oldFilter, const StateFilter<Number> &newFilter)
    {
        const Number stepScale = 0.5f * newFilter.g / oldFilter.g;
        const Value bandStep = (band2 - band1) * stepScale, lowStep = (low2 - low1) * stepScale;
        const Value bandNow = band(), lowNow = low();
        band1 = bandNow - bandStep;
        band2 = bandNow + bandStep;
        low1 = lowNow - lowStep;
        low2 = lowNow + lowStep;
    }
};
