// Converts the sample rate, for sounds that consist of parts with different rates. Each output frame is interpolated
// from four input frames, with a cubic curve.
#pragma once
#include "core/position.h"
#include "runtime/memory.h"

#include <algorithm>
#include <cstdint>

class RateConverter
{
public:
    static constexpr uint32_t kMaxFrames = 1024; // the largest number of frames for one call of addInput()

    // Starts a conversion between two sample rates in Hz. Drops all earlier frames.
    ZIRK_RESULT start(int channels, int fromRate, int toRate);
    // Ends the conversion and drops all frames, for example before a seek.
    void stop() { mFromRate = 0; }
    // The sample rate of the input; 0 after stop().
    int fromRate() const { return mFromRate; }

    // Adds up to kMaxFrames frames of input. For each channel, addInput() calls `fill(channel, to)`, which has to write
    // the samples to `to`. Call addInput() only after readOutput() has returned 0, because the new input overwrites the
    // old input.
    template <class Fill> void addInput(uint32_t frames, Fill fill)
    {
        for (int channel = 0; channel < mChannels; ++channel)
        {
            float *const samples = &mFrames[size_t(channel) * kCapacity];
            std::copy_n(samples + mNumNewFrames, kHistory, samples);
            fill(channel, samples + kHistory);
        }
        mPosition -= positionOf(mNumNewFrames);
        mNumNewFrames = frames;
    }
    // Calculates up to `frames` frames of output, as many as the input allows, and returns their number. For each
    // sample, readOutput() calls `store(channel, frame, value)`. The value can be slightly above the highest input
    // sample, because the curve can overshoot.
    template <class Store> uint32_t readOutput(uint32_t frames, Store store)
    {
        uint32_t framesDone = 0;
        for (; mFromRate && framesDone < frames && frameOf(mPosition) < mNumNewFrames; ++framesDone, mPosition += mStep)
        {
            const uint32_t firstFrame = frameOf(mPosition);
            const float fraction = float(uint32_t(mPosition)) * 0x1p-32f;
            for (int channel = 0; channel < mChannels; ++channel)
                store(channel, framesDone, interpolate(&mFrames[size_t(channel) * kCapacity + firstFrame], fraction));
        }
        return framesDone;
    }

private:
    // addInput() keeps so many earlier input frames, because each output frame is calculated from four input frames.
    static constexpr uint32_t kHistory = 3;
    static constexpr uint32_t kCapacity = kHistory + kMaxFrames;

    // Catmull-Rom interpolation: the value at `fraction` (0 to 1) of the way from y[1] to y[2]. The slope of the curve
    // at each of these two points is the slope of the line between the point's neighbours.
    static float interpolate(const float *y, float fraction)
    {
        const float slope = 0.5f * (y[2] - y[0]), nextSlope = 0.5f * (y[3] - y[1]), rise = y[2] - y[1];
        const float a = slope + nextSlope - 2 * rise, b = rise - slope - a;
        return ((a * fraction + b) * fraction + slope) * fraction + y[1];
    }

    // For each channel: the last kHistory samples of the previous input, and then the new samples.
    OwnedArray<float> mFrames;
    int mChannels = 0;
    int mFromRate = 0;
    uint32_t mNumNewFrames = 0; // frames that the last addInput() has added
    // Index in mFrames of the first of the four frames for the next output frame; 32.32 fixed point.
    uint64_t mPosition = 0;
    uint64_t mStep = 0; // input frames for each output frame; 32.32 fixed point
};
