// For sounds whose parts have different sample rates: resamples each part to the rate of the sound. Interpolates
// between four frames with cubic curves.
#pragma once
#include "core/position.h"
#include "runtime/memory.h"

#include <algorithm>
#include <cstdint>

class RateConverter
{
public:
    static constexpr uint32_t kMostFrames = 1024; // the most frames that put() takes

    // Starts a conversion from a new rate, without any earlier frames.
    ZIRK_RESULT start(int channels, int fromRate, int toRate);
    // Ends the conversion and drops all frames, for example before a seek.
    void stop() { mFromRate = 0; }
    // 0 while there is nothing to convert.
    int fromRate() const { return mFromRate; }

    // Adds up to kMostFrames frames, which `fill(channel, to)` writes. Call this only after take() has used up the
    // earlier frames.
    template <class Fill> void put(uint32_t frames, Fill fill)
    {
        for (int channel = 0; channel < mChannels; ++channel)
        {
            float *const held = &mFrames[size_t(channel) * kRoom];
            std::copy_n(held + mNumNew, kHistory, held);
            fill(channel, held + kHistory);
        }
        mPosition -= positionOf(mNumNew);
        mNumNew = frames;
    }
    // Converts up to `frames` frames, and returns their number. `out(channel, index, value)` stores the values, from -1
    // to 1.
    template <class Store> uint32_t take(uint32_t frames, Store out)
    {
        uint32_t done = 0;
        for (; mFromRate && done < frames && frameOf(mPosition) < mNumNew; ++done, mPosition += mStep)
        {
            const uint32_t first = frameOf(mPosition);
            const float part = float(uint32_t(mPosition)) * 0x1p-32f;
            for (int channel = 0; channel < mChannels; ++channel)
                out(channel, done, interpolate(&mFrames[size_t(channel) * kRoom + first], part));
        }
        return done;
    }

private:
    static constexpr uint32_t kHistory = 3;
    static constexpr uint32_t kRoom = kHistory + kMostFrames;

    // The value between the second and the third of four frames, at the fraction `part`. At each of the two frames, the
    // curve is as steep as the line between the frame's neighbours.
    static float interpolate(const float *y, float part)
    {
        const float slope = 0.5f * (y[2] - y[0]), nextSlope = 0.5f * (y[3] - y[1]), rise = y[2] - y[1];
        const float a = slope + nextSlope - 2 * rise, b = rise - slope - a;
        return ((a * part + b) * part + slope) * part + y[1];
    }

    OwnedArray<float> mFrames; // for each channel the last kHistory frames, then the new ones
    int mChannels = 0;
    int mFromRate = 0;
    uint32_t mNumNew = 0;   // number of new frames
    uint64_t mPosition = 0; // 32.32 fixed point: the first of the four frames around the next result
    uint64_t mStep = 0;
};
