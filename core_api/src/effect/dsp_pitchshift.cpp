// Pitch shifter: changes the pitch and keeps the speed.
//
// A window slides over the signal in steps of a quarter of its length. From one step to the next, the phase of each
// frequency in its spectrum tells exactly where the sound in that bin lies. Each tone moves by the same factor, and is
// turned so that it goes on smoothly from window to window. Angles are in turns: a whole circle is 1.
#include "effect/effect.h"
#include "effect/fft.h"
#include "effect/units.h"
#include "runtime/lanes.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

constexpr int kSmallest = 256, kLargest = 4096;
constexpr int kOverlap = 4; // windows at a time, whatever is asked for

static constexpr auto kParameters = parameterTable<ZIRK_DSP_PITCHSHIFT_NUM_PARAMETERS>(
    floatParameter(
        ZIRK_DSP_PITCHSHIFT_PITCH, "Pitch", "x", 0.5f, 2, 1,
        "Pitch value.  0.5 to 2.0.  Default = 1.0. 0.5 = one octave down, 2.0 = one octave up.  1.0 does not "
        "change the pitch."),
    floatParameter(
        ZIRK_DSP_PITCHSHIFT_FFT_SIZE, "FFT size", "", kSmallest, kLargest, 1024,
        "FFT window size.  256, 512, 1024, 2048, 4096.  Default = 1024.  Increase this to reduce 'smearing'. "
        " This effect is a warbling sound similar to when an mp3 is encoded at very low bitrates."),
    floatParameter(
        ZIRK_DSP_PITCHSHIFT_OVERLAP, "Overlap", "", 1, 32, kOverlap,
        "Window overlap.  1 to 32.  Default = 4.  Increase this to reduce 'tremolo' effect.  Increasing it by "
        "a factor of 2 doubles the CPU usage."),
    floatParameter(ZIRK_DSP_PITCHSHIFT_MAX_CHANNELS, "Max channels", "channels", 0, 16, 0,
                   "Maximum channels supported.  0 to 16.  0 = same as zirk's default output polyphony, 1 = mono, 2 = "
                   "stereo etc.  See remarks for more.  Default = 0.  It is suggested to leave at 0!"));

namespace
{
// The same angle between -0.5 and 0.5.
template <class T> inline T wrapped(T turns)
{
    constexpr float kWhole = 3 << 22; // floats of this size have no fraction
    return turns - (turns + kWhole - kWhole);
}

// Both polynomials are right to a millionth of a turn.
inline Float4 cosine(Float4 turns)
{
    const Float4 x = wrapped(turns), s = x * x;
    return 0.999999211f +
           s * (-19.7389804f + s * (64.9286574f + s * (-85.2716215f + s * (58.7904921f + s * -21.0711056f))));
}
inline Float4 angle(Float4 re, Float4 im)
{
    const Float4 width = re < 0 ? -re : re, height = im < 0 ? -im : im;
    const Int4 steep = height > width;
    const Float4 x = (steep ? width : height) / ((steep ? height : width) + 1e-30f), s = x * x;
    Float4 turns = x * (0.159154228f +
                        s * (-0.0529967866f +
                             s * (0.0311289643f + s * (-0.0192751694f + s * (0.00912444068f + s * -0.00213620636f)))));
    turns = steep ? 0.25f - turns : turns;
    turns = re < 0 ? 0.5f - turns : turns;
    return im < 0 ? -turns : turns;
}

constexpr int kBins = kLargest / 2 + 4; // the last one, in the middle of the spectrum, makes another four

struct Channel
{
    float in[kLargest];               // the window, the newest sample last
    float sum[kLargest];              // of the windows on their way out
    float ready[kLargest / kOverlap]; // what has all its windows
    float heardPhase[kBins];          // of each bin, in the last window
    float turned[kBins];              // how far what was made of it is ahead
    int filled;                       // samples since then
    uint32_t ringing;                 // samples until nothing is left of the last sound
};
} // namespace

class DSPPitchShift final : public Effect<DSPPitchShift, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Pitch Shifter", ZIRK_DSP_TYPE_PITCHSHIFT};

    const char *format(int index) const { return index == ZIRK_DSP_PITCHSHIFT_PITCH ? "%.02f" : "%d"; }
    float limit(int index, float value) const
    {
        return index == ZIRK_DSP_PITCHSHIFT_FFT_SIZE
                   ? std::min<float>(std::bit_ceil(toUInt32(std::ceil(value))), kLargest)
               : index == ZIRK_DSP_PITCHSHIFT_OVERLAP ? kOverlap
               : index == ZIRK_DSP_PITCHSHIFT_PITCH   ? value
                                                      : std::trunc(value);
    }

    // What takes memory is made here, not in the mixer.
    ZIRK_RESULT changed(int index)
    {
        if (index != ZIRK_DSP_PITCHSHIFT_FFT_SIZE)
            return index == ZIRK_DSP_PITCHSHIFT_MAX_CHANNELS ? makeChannels() : ZIRK_OK;
        FFT *made = nullptr;
        ZIRK_TRY(mSystem->getFFT(int(value<float>(ZIRK_DSP_PITCHSHIFT_FFT_SIZE)), &made));
        mWantedFFT = made;
        return ZIRK_OK;
    }

    void clear()
    {
        if (mChannels)
            std::memset(mChannel.get(), 0, mChannels * sizeof(Channel));
    }

    ZIRK_RESULT query(bool inputsIdle, uint32_t frames)
    {
        return ringOn(*this, inputsIdle, frames, tail(int(value<float>(ZIRK_DSP_PITCHSHIFT_FFT_SIZE))));
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (channels > mChannels)
        {
            std::copy_n(in, frames * channels, out);
            return ZIRK_OK;
        }
        if (FFT *const wanted = mWantedFFT; wanted != mFFT)
            moveTo(wanted);
        mPitch = value<float>(ZIRK_DSP_PITCHSHIFT_PITCH);
        for (int i = 0; i < channels; ++i)
            shift(mChannel[i], in + i, out + i, frames, channels);
        return ZIRK_OK;
    }

private:
    // A sample waits for a step, stays in the window for its length, and in the sums for as long.
    static constexpr uint32_t tail(int size) { return 2 * size + size / kOverlap; }

    ZIRK_RESULT makeChannels()
    {
        const int wanted = int(value<float>(ZIRK_DSP_PITCHSHIFT_MAX_CHANNELS));
        const int count = wanted ? wanted : mSystem->mSpeakerModeChannels;
        if (count == mChannels)
            return ZIRK_OK;
        OwnedArray<Channel> made = makeArray<Channel>(count);
        ZIRK_REQUIRE(made, ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(mSystem->lockDSPGraph());
        mChannel.swap(made);
        mChannels = count;
        return mSystem->unlockDSPGraph();
    }

    void moveTo(FFT *fft)
    {
        mFFT = fft;
        mSize = fft->size();
        for (int i = 0; i < mSize; ++i)
            mWindow[i] = float((0.5 - 0.5 * std::cos(2 * std::numbers::pi * i / mSize)) / std::sqrt(double(mSize)));
        clear();
    }

    void shift(Channel &channel, const float *in, float *out, uint32_t frames, int hop)
    {
        constexpr float kSilence = 0.001f; // of a whole block
        float sound = 0;
        for (uint32_t i = 0; i < frames; ++i)
            sound += std::abs(in[i * hop]);
        if (sound >= kSilence)
            channel.ringing = tail(mSize);
        else if (channel.ringing > 0)
            channel.ringing -= std::min(channel.ringing, frames);
        else
        {
            for (uint32_t i = 0; i < frames; ++i)
                out[i * hop] = 0;
            return;
        }

        const int step = mSize / kOverlap;
        for (uint32_t i = 0; i < frames; ++i)
        {
            channel.in[mSize - step + channel.filled] = in[i * hop];
            out[i * hop] = channel.ready[channel.filled];
            if (++channel.filled < step)
                continue;
            channel.filled = 0;
            nextWindow(channel, step);
        }
    }

    void nextWindow(Channel &channel, int step)
    {
        const int last = mSize / 2; // bin
        auto &[samples, re, im, power, rise, newRe, newIm] = mWork;
        for (int i = 0; i < mSize; ++i)
            samples[i] = channel.in[i] * mWindow[i];
        mFFT->halfForward(samples, {re, im});
        re[last] = std::exchange(im[0], 0.0f);
        im[last] = 0; // the window before has left something there

        for (int k = 0; k <= last; k += 4)
        {
            // How far the phase is from where the middle of the bin would be after one step says where the tone lies.
            constexpr Float4 kExpected = {0, 0.25f, 0.5f, 0.75f};
            const Float4 real = loadLanes<Float4>(re + k), imaginary = loadLanes<Float4>(im + k);
            const Float4 phase = angle(real, -imaginary); // it turns backwards
            const Float4 moved = wrapped(phase - loadLanes<Float4>(channel.heardPhase + k) - kExpected);
            storeLanes(channel.heardPhase + k, phase);
            storeLanes(power + k, real * real + imaginary * imaginary);
            storeLanes(rise + k, (mPitch - 1) * (float(k) + kOverlap * (kExpected + moved)));
        }

        // The bins around a peak are one tone. They move as a whole, and keep their phases to each other.
        std::fill_n(newRe, last + 1, 0.0f);
        std::fill_n(newIm, last + 1, 0.0f);
        for (int from = 0, end = 0; from <= last; from = end)
        {
            int peak = from;
            while (peak < last && power[peak + 1] > power[peak])
                ++peak;
            for (end = peak + 1; end <= last && power[end] <= power[end - 1];)
                ++end;
            // Without a change the sound comes back as it was, but not in one step, which would cancel a part of it.
            const float before = channel.turned[peak] * (mPitch == 1 ? 0.8f : 1.0f);
            const float turned = wrapped(before + rise[peak] * (1.0f / kOverlap));
            std::fill(channel.turned + from, channel.turned + end, turned);
            const int shift = toInt32(std::floor(rise[peak] + 0.5f));
            // A step of one bin is half a turn in the middle of the window.
            const float there = wrapped(turned + (shift % 2 ? 0.5f : 0));
            const Float4 turn = cosine(Float4{there, there - 0.25f});
            for (int k = std::max(from, -shift); k < std::min(end, last + 1 - shift); ++k)
            {
                newRe[k + shift] += re[k] * turn[0] + im[k] * turn[1];
                newIm[k + shift] += im[k] * turn[0] - re[k] * turn[1];
            }
        }
        newRe[0] *= 2; // the others count twice by themselves
        newIm[0] = newRe[last] * 2;
        mFFT->halfInverse({newRe, newIm}, samples);

        for (int i = 0; i < mSize; ++i)
            channel.sum[i] += samples[i] * mWindow[i];
        std::copy_n(channel.sum, step, channel.ready);
        std::copy(channel.sum + step, channel.sum + mSize, channel.sum);
        std::fill_n(channel.sum + mSize - step, step, 0.0f);
        std::copy(channel.in + step, channel.in + mSize, channel.in);
    }

    float mPitch = 1;
    int mSize = 0;       // of the window
    FFT *mFFT = nullptr; // the system's
    std::atomic<FFT *> mWantedFFT = nullptr;
    float mWindow[kLargest];
    Relaxed<int> mChannels; // changes with mChannel, under the graph lock; host threads look first
    OwnedArray<Channel> mChannel;

    struct Work // on one window: nothing in it lasts
    {
        float samples[kLargest];
        float re[kBins], im[kBins];
        float power[kBins], rise[kBins]; // in bins
        float newRe[kBins], newIm[kBins];
    };
    Work mWork = {};
};

constinit const BuiltInUnit kPitchShiftUnit = effectUnit<DSPPitchShift>();
