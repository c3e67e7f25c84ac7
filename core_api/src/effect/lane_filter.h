// Second-order filters that process several bands or channels at the same time, each in its own lane of a vector. Their
// settings can ramp to new values.
#pragma once
#include "effect/lane_math.h"
#include "effect/state_filter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <utility>

// The parameters of one second-order filter: `g` and `damping` as in StateFilter, and the gains at which the input, the
// band output and the low output of the filter are added up. The default passes the input through unchanged.
struct SectionDesign
{
    float g = 1, damping = 1;
    float input = 1, band = 0, low = 0;

    static SectionDesign lowpass(float g, float damping) { return {g, damping, 0, 0, 1}; }
    static SectionDesign highpass(float g, float damping) { return {g, damping, 1, -damping, -1}; }
    static SectionDesign silence() { return {.input = 0}; }
};

// StateFilter::g for the lowpass and the highpass of a crossover.
inline float crossoverTangent(float frequency, int rate)
{
    return std::tan(std::clamp(frequency / float(rate), 10.0f / float(rate), 0.49f) * std::numbers::pi_v<float>);
}

// The parameters of four filters, one in each lane. The parameters may ramp in straight lines while the filters run.
// The logarithm of g is stored instead of g, so that frequencies ramp evenly in octaves.
struct LaneDesign
{
    Float4 log2G, damping, input, band, low; // `log2G` is the logarithm of g to base 2

    LaneDesign(const SectionDesign &everyLane = {})
    {
        for (int lane = 0; lane < 4; ++lane)
            set(lane, everyLane);
    }
    void set(int lane, const SectionDesign &section)
    {
        log2G[lane] = std::log2(section.g);
        damping[lane] = section.damping;
        input[lane] = section.input;
        band[lane] = section.band;
        low[lane] = section.low;
    }
};

using LaneHistory = StateHistory<Float4>;

// The coefficients of four filters, one in each lane. The output is computed from the input and the state of the
// previous frame. So the next filter in the series can start before this filter has updated its state.
struct LaneFilter
{
    StateFilter<Float4> filter;
    // The output is the weighted sum of three values: the input, and StateHistory::band2 and low2 of the previous
    // frame. These are the weights.
    Float4 input, band, low;

    LaneFilter(const LaneDesign &design = {}) : filter(powerOfTwo(design.log2G), design.damping)
    {
        input = design.input + (design.band * filter.inputToBand + design.low * filter.inputToLow) * 0.5f;
        band = (design.band * (1 + filter.bandToBand) + design.low * filter.inputToBand) * 0.5f;
        low = design.input + design.low - input;
    }
    Float4 next(LaneHistory &history, Float4 x) const
    {
        const Float4 out = input * x + (band * history.band2 + low * history.low2);
        history.next(filter, x);
        return out;
    }
};

// Numbers that ramp to their targets in straight lines, by one step for each frame. `Values` may only contain Float4.
template <class Values> struct VectorRamp
{
    static constexpr int kVectorCount = sizeof(Values) / sizeof(Float4); // number of vectors in `Values`

    Values current = {}, target = {}, step = {}; // `step` is the change per frame
    uint32_t framesLeft = 0;

    // Ramps from the current values to `target` within `frames` frames, or immediately if `frames` is 0.
    void startRamp(uint32_t frames)
    {
        framesLeft = frames;
        if (frames == 0)
            current = target;
        for (int i = 0; i < kVectorCount && frames; ++i)
            asVectors(step)[i] = (asVectors(target)[i] - asVectors(current)[i]) * (1.0f / frames);
    }
    void advance(uint32_t frames = 1)
    {
        if (framesLeft == 0)
            return;
        framesLeft -= std::min(framesLeft, frames);
        for (int i = 0; i < kVectorCount; ++i)
            asVectors(current)[i] = asVectors(target)[i] - asVectors(step)[i] * float(framesLeft);
    }

private:
    static Float4 *asVectors(Values &values) { return reinterpret_cast<Float4 *>(&values); }
};

// While filters ramp to new settings, their coefficients are updated once in this number of frames: often enough to
// sound smooth.
constexpr uint32_t kCoefficientUpdateFrames = 4;

// Filters in series, with the state of four signals, one in each lane.
template <int kCount> struct LaneFilters
{
    LaneFilter filter[kCount];
    LaneHistory history[kCount];

    Float4 next(Float4 x)
    {
        for (int i = 0; i < kCount; ++i)
            x = filter[i].next(history[i], x);
        return x;
    }
    // Like next(), but updates the state only in the lanes whose mask is set.
    Float4 nextInLanes(Int4 lanes, Float4 x)
    {
        const LaneFilters oldFilters = *this;
        x = next(x);
        for (int i = 0; i < kCount; ++i)
        {
            const LaneHistory &current = history[i], &oldHistory = oldFilters.history[i];
            history[i] = {lanes ? current.band1 : oldHistory.band1, lanes ? current.low1 : oldHistory.low1,
                          lanes ? current.band2 : oldHistory.band2, lanes ? current.low2 : oldHistory.low2};
        }
        return x;
    }
    // Replaces the filters by new ones, and adapts their state, so that the sound continues without a click.
    void setFilters(const LaneDesign *designs)
    {
        for (int i = 0; i < kCount; ++i)
        {
            const LaneFilter oldFilter = std::exchange(filter[i], LaneFilter(designs[i]));
            history[i].adaptToCutoff(oldFilter.filter, filter[i].filter);
        }
    }
};

// Up to four filters in series, which ramp from one set of parameters to the next. They filter kGroups groups of
// signals; a group is four signals, one in each lane.
template <int kGroups> class FilterChain
{
public:
    static constexpr int kMaxFilters = 4;
    using Designs = std::array<LaneDesign, kMaxFilters>;

    // Filters one group of signals for one block, with the first `kCount` filters of the chain. Works on copies of the
    // filters and their state. The destructor stores the new state in the chain.
    template <int kCount> class BlockPass
    {
    public:
        BlockPass(FilterChain &chain, int group) : mStoredHistory(chain.mHistory[group].data())
        {
            const VectorRamp<Designs> &ramp = chain.mRamp;
            mRamp.framesLeft = ramp.framesLeft;
            if (ramp.framesLeft > 0)
            {
                std::copy_n(ramp.target.data(), kCount, mRamp.target.data());
                std::copy_n(ramp.step.data(), kCount, mRamp.step.data());
            }
            std::copy_n(ramp.current.data(), kCount, filters.filter);
            std::copy_n(mStoredHistory, kCount, filters.history);
        }
        ~BlockPass() { std::copy_n(filters.history, kCount, mStoredHistory); }

        // Calls processFrame(frame, filters) for each frame.
        template <class ProcessFrame> void run(uint32_t frames, ProcessFrame processFrame)
        {
            uint32_t frame = 0;
            while (frame < frames && mRamp.framesLeft > 0)
            {
                const uint32_t chunk = std::min(frames - frame, kCoefficientUpdateFrames);
                for (const uint32_t end = frame + chunk; frame < end; ++frame)
                    processFrame(frame, filters);
                mRamp.advance(chunk);
                filters.setFilters(mRamp.current.data());
            }
            // The filters are copied, so that the compiler knows that writing the output does not change them.
            LaneFilters<kCount> settledFilters = filters;
            for (; frame < frames; ++frame)
                processFrame(frame, settledFilters);
            filters = settledFilters;
        }

        LaneFilters<kCount> filters;

    private:
        LaneHistory *const mStoredHistory; // the state of the group in FilterChain::mHistory
        // A copy of the chain's ramp, because each group goes through the whole ramp of this block.
        VectorRamp<std::array<LaneDesign, kCount>> mRamp;
    };

    // Clears the state of all filters, for the start of a new sound.
    void clear() { mHistory = {}; }
    // Ramps to new parameters within `frames` frames.
    void rampTo(const Designs &designs, uint32_t frames)
    {
        mRamp.target = designs;
        mRamp.startRamp(frames);
    }
    // Switches to `filterCount` other filters immediately. They continue with the state of the old ones.
    void switchTo(const Designs &designs, int filterCount)
    {
        for (auto &history : mHistory)
            std::fill(history.begin() + mFilterCount, history.end(), LaneHistory{});
        for (int i = 0; i < mFilterCount; ++i)
        {
            const LaneFilter oldFilter(mRamp.current[i]), newFilter(designs[i]);
            for (auto &history : mHistory)
                history[i].adaptToCutoff(oldFilter.filter, newFilter.filter);
        }
        mFilterCount = filterCount;
        rampTo(designs, 0);
    }
    // Gives the filters the state that they would have if `frame` had been their input for a long time.
    void settleAt(const float *frame, int channels)
    {
        for (int channel = 0; channel < channels; ++channel)
        {
            float x = frame[channel];
            for (int i = 0; i < mFilterCount; ++i)
            {
                LaneHistory &history = mHistory[channel / 4][i];
                const int lane = channel % 4;
                history.band1[lane] = history.band2[lane] = 0;
                history.low1[lane] = history.low2[lane] = x;
                x *= mRamp.current[i].input[lane] + mRamp.current[i].low[lane];
            }
        }
    }
    // Call this after all groups have been filtered for the block.
    void advance(uint32_t frames) { mRamp.advance(frames); }
    int filterCount() const { return mFilterCount; }

private:
    VectorRamp<Designs> mRamp;
    int mFilterCount = 0;
    std::array<std::array<LaneHistory, kMaxFilters>, kGroups> mHistory = {};
};
