// Second-order filters that run side by side in the lanes of a vector, for several bands or channels at once, and ramps
// for their settings.
#pragma once
#include "effect/lane_math.h"
#include "effect/state_filter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <utility>

// The design of one filter: `g` and `damping` as in StateFilter, and the gains at which its input, its band and its low
// output are added up. The default lets everything through.
struct SectionDesign
{
    float g = 1, damping = 1;
    float input = 1, band = 0, low = 0;

    static SectionDesign lowpass(float g, float damping) { return {g, damping, 0, 0, 1}; }
    static SectionDesign highpass(float g, float damping) { return {g, damping, 1, -damping, -1}; }
    static SectionDesign nothing() { return {.input = 0}; }
};

// StateFilter::g for both sides of a crossover.
inline float crossoverTangent(float frequency, int rate)
{
    return std::tan(std::clamp(frequency / float(rate), 10.0f / float(rate), 0.49f) * std::numbers::pi_v<float>);
}

// The design of four filters, in numbers that may all glide in straight lines while the filters run.
struct LaneDesign
{
    Float4 octave, damping, input, band, low; // `octave` is the logarithm of g

    LaneDesign(const SectionDesign &all = {})
    {
        for (int lane = 0; lane < 4; ++lane)
            set(lane, all);
    }
    void set(int lane, const SectionDesign &section)
    {
        octave[lane] = std::log2(section.g);
        damping[lane] = section.damping;
        input[lane] = section.input;
        band[lane] = section.band;
        low[lane] = section.low;
    }
};

using LaneHistory = StateHistory<Float4>;

// The coefficients of four filters. The output is computed from the input and the state before this frame, so that the
// next filter in the series need not wait until this one's state is updated.
struct LaneFilter
{
    StateFilter<Float4> filter;
    Float4 input, band, low;

    LaneFilter(const LaneDesign &design = {}) : filter(powerOfTwo(design.octave), design.damping)
    {
        input = design.input + (design.band * filter.pass + design.low * filter.follow) * 0.5f;
        band = (design.band * (1 + filter.keep) + design.low * filter.pass) * 0.5f;
        low = design.input + design.low - input;
    }
    Float4 next(LaneHistory &history, Float4 x) const
    {
        const Float4 out = input * x + (band * history.band2 + low * history.low2);
        history.next(filter, x);
        return out;
    }
};

// Numbers that glide to their targets in a straight line, by a step for each frame. `Values` may only contain Float4.
template <class Values> struct Glide
{
    static constexpr int kCount = sizeof(Values) / sizeof(Float4);

    Values now = {}, target = {}, step = {};
    uint32_t left = 0;

    void start(uint32_t frames)
    {
        left = frames;
        if (frames == 0)
            now = target;
        for (int i = 0; i < kCount && frames; ++i)
            lanes(step)[i] = (lanes(target)[i] - lanes(now)[i]) * (1.0f / frames);
    }
    void advance(uint32_t frames = 1)
    {
        if (left == 0)
            return;
        left -= std::min(left, frames);
        for (int i = 0; i < kCount; ++i)
            lanes(now)[i] = lanes(target)[i] - lanes(step)[i] * float(left);
    }

private:
    static Float4 *lanes(Values &values) { return reinterpret_cast<Float4 *>(&values); }
};

// While filters glide, their coefficients are updated once in this number of frames: often enough to sound smooth.
constexpr uint32_t kGlideFrames = 4;

// Filters in series, with their state for four signals.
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
    // Like next(), but only the chosen lanes update their state.
    Float4 nextOnly(Int4 lanes, Float4 x)
    {
        const LaneFilters before = *this;
        x = next(x);
        for (int i = 0; i < kCount; ++i)
        {
            const LaneHistory &now = history[i], &old = before.history[i];
            history[i] = {lanes ? now.band1 : old.band1, lanes ? now.low1 : old.low1, lanes ? now.band2 : old.band2,
                          lanes ? now.low2 : old.low2};
        }
        return x;
    }
    void moveTo(const LaneDesign *designs)
    {
        for (int i = 0; i < kCount; ++i)
        {
            const LaneFilter before = std::exchange(filter[i], LaneFilter(designs[i]));
            history[i].move(before.filter, filter[i].filter);
        }
    }
};

// Up to four filters in series, which glide from one design to the next, for kSignals groups of four signals.
template <int kSignals> class FilterRow
{
public:
    static constexpr int kMost = 4;
    using Designs = std::array<LaneDesign, kMost>;

    // Filters a block of four signals. The pass works on copies, and stores the state when it ends.
    template <int kCount> class Pass
    {
    public:
        Pass(FilterRow &row, int signal) : mStored(row.mHistory[signal].data())
        {
            const Glide<Designs> &glide = row.mGlide;
            mGlide.left = glide.left;
            if (glide.left > 0)
            {
                std::copy_n(glide.target.data(), kCount, mGlide.target.data());
                std::copy_n(glide.step.data(), kCount, mGlide.step.data());
            }
            std::copy_n(glide.now.data(), kCount, filters.filter);
            std::copy_n(mStored, kCount, filters.history);
        }
        ~Pass() { std::copy_n(filters.history, kCount, mStored); }

        // Calls each(frame, filters).
        template <class Each> void run(uint32_t frames, Each each)
        {
            uint32_t frame = 0;
            while (frame < frames && mGlide.left > 0)
            {
                const uint32_t part = std::min(frames - frame, kGlideFrames);
                for (const uint32_t end = frame + part; frame < end; ++frame)
                    each(frame, filters);
                mGlide.advance(part);
                filters.moveTo(mGlide.now.data());
            }
            LaneFilters<kCount> still = filters; // a copy: the compiler sees that nobody else changes it
            for (; frame < frames; ++frame)
                each(frame, still);
            filters = still;
        }

        LaneFilters<kCount> filters;

    private:
        LaneHistory *const mStored;
        Glide<std::array<LaneDesign, kCount>> mGlide; // a copy, since each group of signals runs through the same glide
    };

    void clear() { mHistory = {}; }
    // Glides to `count` filters with new designs within `frames` frames, or at once for 0. New filters begin by letting
    // everything through.
    void moveTo(const Designs &designs, int count, uint32_t frames)
    {
        mBefore = this->count();
        for (auto &history : mHistory)
            std::fill(history.begin() + mBefore, history.end(), LaneHistory{});
        mCount = count;
        mGlide.target = designs;
        mGlide.start(frames);
    }
    // Call this once all signals have run through the block.
    void advance(uint32_t frames) { mGlide.advance(frames); }
    // The number of filters that have an effect, including those that are gliding out.
    int count() const { return mGlide.left > 0 ? std::max(mBefore, mCount) : mCount; }

private:
    Glide<Designs> mGlide;
    int mCount = 0, mBefore = 0;
    std::array<std::array<LaneHistory, kMost>, kSignals> mHistory = {};
};
