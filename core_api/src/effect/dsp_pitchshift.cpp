// Pitch shifter: changes the pitch and keeps the speed.
//
// The sound is cut into windows that overlap by three quarters, and transformed. The distance between the starts of two
// windows, a quarter of their length, is called a step. The phase of each bin changes from one window to the next,
// which tells the exact frequency of the tone in the bin. All frequencies are multiplied by the pitch, and the phase of
// each tone is rotated so that the tone continues smoothly from window to window. A tone that is in several channels
// gets the same phase in all of them, so that it keeps its place between the speakers. Phases are in turns: 1 is a
// whole circle.
#include "effect/effect.h"
#include "effect/fft.h"
#include "effect/units.h"
#include "runtime/lanes.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

constexpr int kMinSize = 256, kMaxSize = 4096;
// The number of windows that overlap at any time; the Overlap parameter does not change it.
constexpr int kOverlap = 4;

static constexpr auto kParameters = parameterTable<ZIRK_DSP_PITCHSHIFT_NUM_PARAMETERS>(
    floatParameter(
        ZIRK_DSP_PITCHSHIFT_PITCH, "Pitch", "x", 0.5f, 2, 1,
        "Pitch value.  0.5 to 2.0.  Default = 1.0. 0.5 = one octave down, 2.0 = one octave up.  1.0 does not "
        "change the pitch."),
    floatParameter(
        ZIRK_DSP_PITCHSHIFT_FFT_SIZE, "FFT size", "", kMinSize, kMaxSize, 1024,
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
// Returns the same angle in the range from -0.5 to 0.5 turns.
template <class T> inline T wrapTurns(T turns)
{
    // Adding and then subtracting this number rounds, because floats of this size have no fraction.
    constexpr float kRounding = 3 << 22;
    return turns - (turns + kRounding - kRounding);
}

// cosine() takes an angle in turns, and angle() returns the angle of a complex number in turns. Both are approximated
// by polynomials, and accurate to a millionth.
inline Float4 cosine(Float4 turns)
{
    const Float4 x = wrapTurns(turns), x2 = x * x;
    return 0.999999211f +
           x2 * (-19.7389804f + x2 * (64.9286574f + x2 * (-85.2716215f + x2 * (58.7904921f + x2 * -21.0711056f))));
}
inline Float4 angle(Float4 re, Float4 im)
{
    const Float4 width = re < 0 ? -re : re, height = im < 0 ? -im : im;
    const Int4 isSteep = height > width;
    const Float4 x = (isSteep ? width : height) / ((isSteep ? height : width) + 1e-30f), x2 = x * x;
    Float4 turns =
        x * (0.159154228f +
             x2 * (-0.0529967866f +
                   x2 * (0.0311289643f + x2 * (-0.0192751694f + x2 * (0.00912444068f + x2 * -0.00213620636f)))));
    turns = isSteep ? 0.25f - turns : turns;
    turns = re < 0 ? 0.5f - turns : turns;
    return im < 0 ? -turns : turns;
}

constexpr int kBins = kMaxSize / 2 + 4; // kMaxSize / 2 + 1 bins, rounded up to whole vectors of four

// The sound, the spectrum and the phases of one channel.
struct Channel
{
    float in[kMaxSize];                   // samples of the current window, oldest first
    float overlapSum[kMaxSize];           // sum of the overlapping output windows
    float output[kMaxSize / kOverlap];    // finished samples, which are played during the next step
    float lastPhase[kBins];               // phase of each bin in the previous window
    float re[kBins], im[kBins];           // spectrum of the current window
    float power[kBins], lastPower[kBins]; // power of each bin, in the current window and in the previous one
    float binShift[kBins];                // number of bins by which each bin moves up
    float phaseOffset[kBins];             // phase of the output minus phase of the input
};

// The bins around a peak of the spectrum belong to one tone. They are moved together, and the differences between their
// phases stay the same.
struct Tone
{
    int firstBin, peak, end; // numbers of bins; `end` is the first bin that belongs to the next tone

    Tone(const float *power, int firstBin, int lastBin) : firstBin(firstBin), peak(firstBin)
    {
        while (peak < lastBin && power[peak + 1] > power[peak])
            ++peak;
        for (end = peak + 1; end <= lastBin && power[end] <= power[end - 1];)
            ++end;
    }
};
} // namespace

class DSPPitchShift final : public Effect<DSPPitchShift, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Pitch Shifter", ZIRK_DSP_TYPE_PITCHSHIFT};

    const char *floatFormat(int index) const { return index == ZIRK_DSP_PITCHSHIFT_PITCH ? "%.02f" : "%d"; }
    float limitValue(int index, float value) const
    {
        return index == ZIRK_DSP_PITCHSHIFT_FFT_SIZE
                   ? std::min<float>(std::bit_ceil(toUInt32(std::ceil(value))), kMaxSize)
               : index == ZIRK_DSP_PITCHSHIFT_OVERLAP ? kOverlap
               : index == ZIRK_DSP_PITCHSHIFT_PITCH   ? value
                                                      : std::trunc(value);
    }

    // Allocates in the host's thread, because the mixer must not allocate.
    ZIRK_RESULT onParameterSet(int index)
    {
        if (index != ZIRK_DSP_PITCHSHIFT_FFT_SIZE)
            return index == ZIRK_DSP_PITCHSHIFT_MAX_CHANNELS ? allocateChannels() : ZIRK_OK;
        FFT *newFFT = nullptr;
        ZIRK_TRY(mSystem->getFFT(int(value<float>(ZIRK_DSP_PITCHSHIFT_FFT_SIZE)), &newFFT));
        mNewFFT = newFFT;
        return ZIRK_OK;
    }

    void onReset()
    {
        if (mAllocatedChannels)
            std::memset(mChannel.get(), 0, mAllocatedChannels * sizeof(Channel));
        mNewSamples = 0;
        mTailFrames = 0;
    }

    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        return runUntilTailEnds(*this, inputsIdle, frames, tailFrames(int(value<float>(ZIRK_DSP_PITCHSHIFT_FFT_SIZE))));
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        if (channels > mAllocatedChannels)
        {
            std::copy_n(in, frames * channels, out);
            return ZIRK_OK;
        }
        if (FFT *const newFFT = mNewFFT; newFFT != mFFT)
            setFFT(newFFT);
        mPitch = value<float>(ZIRK_DSP_PITCHSHIFT_PITCH);
        if (channels > mActiveChannels) // the additional channels still contain an older sound
            std::memset(&mChannel[mActiveChannels], 0, (channels - mActiveChannels) * sizeof(Channel));
        mActiveChannels = channels;
        shiftPitch(in, out, frames);
        return ZIRK_OK;
    }

private:
    // How many frames the unit runs after its input has ended. A sample waits for up to one step, stays in the input
    // window for one window length, and then in overlapSum for one more window length.
    static constexpr uint32_t tailFrames(int windowSize) { return 2 * windowSize + windowSize / kOverlap; }

    ZIRK_RESULT allocateChannels()
    {
        const int maxChannels = int(value<float>(ZIRK_DSP_PITCHSHIFT_MAX_CHANNELS));
        const int channelCount = maxChannels ? maxChannels : mSystem->mSpeakerModeChannels;
        if (channelCount == mAllocatedChannels)
            return ZIRK_OK;
        OwnedArray<Channel> newChannels = makeArray<Channel>(channelCount);
        ZIRK_REQUIRE(newChannels, ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(mSystem->lockDSPGraph());
        mChannel.swap(newChannels);
        mAllocatedChannels = channelCount;
        return mSystem->unlockDSPGraph();
    }

    // Changes to another window length. The window function also undoes the gain of the transforms.
    void setFFT(FFT *fft)
    {
        mFFT = fft;
        mSize = fft->size();
        for (int i = 0; i < mSize; ++i)
            mWindow[i] = float((0.5 - 0.5 * std::cos(2 * std::numbers::pi * i / mSize)) / std::sqrt(double(mSize)));
        onReset();
    }

    // Processes a block: adds its samples to the current window, and plays the output that is already finished. Each
    // time a step of new samples is complete, transforms a window.
    void shiftPitch(const float *in, float *out, uint32_t frames)
    {
        constexpr float kSilence = 0.001f; // a block is silent if the sum of its amplitudes is lower
        float amplitudeSum = 0;
        for (uint32_t i = 0; i < frames * mActiveChannels; ++i)
            amplitudeSum += std::abs(in[i]);
        if (amplitudeSum >= kSilence)
        {
            if (mTailFrames == 0) // the sound starts a new window, so that each hit of a drum sounds the same
            {
                mNewSamples = 0;
                for (int c = 0; c < mActiveChannels; ++c)
                    std::fill_n(mChannel[c].phaseOffset, kBins, 0.0f);
            }
            mTailFrames = tailFrames(mSize);
        }
        else if (mTailFrames > 0)
            mTailFrames -= std::min(mTailFrames, frames);
        else
        {
            std::fill_n(out, frames * mActiveChannels, 0.0f);
            return;
        }

        const int step = mSize / kOverlap;
        while (frames > 0)
        {
            const uint32_t chunk = std::min(frames, uint32_t(step - mNewSamples));
            for (int c = 0; c < mActiveChannels; ++c)
                for (uint32_t i = 0; i < chunk; ++i)
                {
                    mChannel[c].in[mSize - step + mNewSamples + i] = in[i * mActiveChannels + c];
                    out[i * mActiveChannels + c] = mChannel[c].output[mNewSamples + i];
                }
            in += chunk * mActiveChannels;
            out += chunk * mActiveChannels;
            frames -= chunk;
            mNewSamples += int(chunk);
            if (mNewSamples < step)
                continue;
            mNewSamples = 0;
            processWindow(step);
        }
    }

    // Transforms the current window of all channels, and calculates the output for the next step.
    void processWindow(int step)
    {
        for (int c = 0; c < mActiveChannels; ++c)
            analyse(mChannel[c]);
        for (int c = 0; c < mActiveChannels; ++c)
            alignBinsToPeaks(mChannel[c]);
        for (int c = 0; c < mActiveChannels; ++c)
            synthesize(mChannel[c], step);
    }

    // Calculates the spectrum of the current window, and how far each bin must move.
    void analyse(Channel &channel)
    {
        const int lastBin = mSize / 2;
        float *const samples = mWork.samples, *const re = channel.re, *const im = channel.im;
        for (int i = 0; i < mSize; ++i)
            samples[i] = channel.in[i] * mWindow[i];
        mFFT->halfForward(samples, {re, im});
        re[lastBin] = std::exchange(im[0], 0.0f);
        im[lastBin] = 0; // may contain a value from the last window

        for (int k = 0; k <= lastBin; k += 4)
        {
            // From one window to the next, the phase of a tone in the middle of bin k advances by k / 4 turns. The
            // difference from this value tells the exact frequency.
            constexpr Float4 kExpectedAdvance = {0, 0.25f, 0.5f, 0.75f};
            const Float4 real = loadLanes<Float4>(re + k), imaginary = loadLanes<Float4>(im + k);
            const Float4 phase = angle(real, -imaginary); // phases run backwards in this transform
            const Float4 advanceDeviation =
                wrapTurns(phase - loadLanes<Float4>(channel.lastPhase + k) - kExpectedAdvance);
            storeLanes(channel.lastPhase + k, phase);
            storeLanes(channel.lastPower + k, loadLanes<Float4>(channel.power + k));
            storeLanes(channel.power + k, real * real + imaginary * imaginary);
            // The frequency of the tone is k + kOverlap * (kExpectedAdvance + advanceDeviation), in bins.
            storeLanes(channel.binShift + k,
                       (mPitch - 1) * (float(k) + kOverlap * (kExpectedAdvance + advanceDeviation)));
        }
    }

    // Gives all bins of a tone the shift and the phase offset of the bin at the tone's peak.
    void alignBinsToPeaks(Channel &channel)
    {
        const int lastBin = mSize / 2;
        for (int firstBin = 0; firstBin <= lastBin;)
        {
            const Tone tone(channel.power, firstBin, lastBin);
            const float phaseOffset = nextPhaseOffset(channel, tone.peak), binShift = channel.binShift[tone.peak];
            std::fill(channel.binShift + firstBin, channel.binShift + tone.end, binShift);
            std::fill(channel.phaseOffset + firstBin, channel.phaseOffset + tone.end, phaseOffset);
            firstBin = tone.end;
        }
    }
    // Returns the channel in which this bin is loudest.
    const Channel &findLoudestChannel(int bin) const
    {
        return *std::max_element(mChannel.get(), mChannel.get() + mActiveChannels,
                                 [bin](const Channel &a, const Channel &b) { return a.power[bin] < b.power[bin]; });
    }
    // Returns the phase offset of a tone in this window. At pitch 1, the offset falls to 0 gradually, because a jump
    // would cancel a part of the sound.
    float nextPhaseOffset(const Channel &channel, int peak) const
    {
        const float oldOffset = channel.phaseOffset[peak] * (mPitch == 1 ? 0.8f : 1.0f);
        return wrapTurns(oldOffset + channel.binShift[peak] * (1.0f / kOverlap));
    }

    // Moves all tones of a channel to their new frequencies, and adds the resulting window to the output. A tone takes
    // the phase of the channel in which it is loudest. But noise in that channel may have the same frequency by chance,
    // again and again. So only a tone that has just started takes that phase immediately. Older tones approach it
    // slowly.
    void synthesize(Channel &channel, int step)
    {
        // Tones in two channels count as the same tone if their frequencies differ by at most this part of a bin.
        constexpr float kMaxToneDifference = 0.25f;
        // A tone has just started if its power has grown by this factor since the last window.
        constexpr float kOnsetRatio = 4;
        constexpr float kPhaseCorrection = 0.05f; // part of the phase difference that is removed per window
        const int lastBin = mSize / 2;
        auto &[samples, newRe, newIm] = mWork;
        const float *const re = channel.re, *const im = channel.im;
        std::fill_n(newRe, lastBin + 1, 0.0f);
        std::fill_n(newIm, lastBin + 1, 0.0f);
        for (int nextBin = 0; nextBin <= lastBin;)
        {
            const auto [firstBin, peak, end] = Tone(channel.power, nextBin, lastBin);
            nextBin = end;
            const Channel &loudest = findLoudestChannel(peak);
            float binShift = channel.binShift[peak], phaseOffset = channel.phaseOffset[peak];
            if (std::abs(loudest.binShift[peak] - binShift) <= kMaxToneDifference * std::abs(mPitch - 1))
            {
                binShift = loudest.binShift[peak];
                const bool isOnset = channel.power[peak] > kOnsetRatio * channel.lastPower[peak];
                phaseOffset = wrapTurns(phaseOffset + (isOnset ? 1 : kPhaseCorrection) *
                                                          wrapTurns(loudest.phaseOffset[peak] - phaseOffset));
            }
            std::fill(channel.phaseOffset + firstBin, channel.phaseOffset + end, phaseOffset);
            const int shift = toInt32(std::floor(binShift + 0.5f));
            // Moving a tone by one bin changes its phase in the middle of the window by half a turn.
            const float outputPhase = wrapTurns(phaseOffset + (shift % 2 ? 0.5f : 0));
            // The cosine and the sine of the phase.
            const Float4 rotation = cosine(Float4{outputPhase, outputPhase - 0.25f});
            for (int k = std::max(firstBin, -shift); k < std::min(end, lastBin + 1 - shift); ++k)
            {
                newRe[k + shift] += re[k] * rotation[0] + im[k] * rotation[1];
                newIm[k + shift] += im[k] * rotation[0] - re[k] * rotation[1];
            }
        }
        newRe[0] *= 2; // because the inverse transform counts all other bins twice
        newIm[0] = newRe[lastBin] * 2;
        mFFT->halfInverse({newRe, newIm}, samples);

        for (int i = 0; i < mSize; ++i)
            channel.overlapSum[i] += samples[i] * mWindow[i];
        std::copy_n(channel.overlapSum, step, channel.output);
        std::copy(channel.overlapSum + step, channel.overlapSum + mSize, channel.overlapSum);
        std::fill_n(channel.overlapSum + mSize - step, step, 0.0f);
        std::copy(channel.in + step, channel.in + mSize, channel.in);
    }

    float mPitch = 1;
    int mSize = 0;                        // length of the window, in samples
    FFT *mFFT = nullptr;                  // owned by the system
    std::atomic<FFT *> mNewFFT = nullptr; // the FFT that the host has chosen; the next block starts to use it
    float mWindow[kMaxSize];              // the window function, applied before and after the transforms
    // Size of mChannel; changed while the graph is locked, but host threads read it without the lock.
    Relaxed<int> mAllocatedChannels;
    OwnedArray<Channel> mChannel;
    int mActiveChannels = 0;  // channel count of the last block
    int mNewSamples = 0;      // samples since the last window
    uint32_t mTailFrames = 0; // samples until the tail of the last sound has ended

    struct Work // scratch memory for one window
    {
        float samples[kMaxSize];
        float newRe[kBins], newIm[kBins];
    };
    Work mWork = {};
};

constinit const BuiltInUnit kPitchShiftUnit = effectUnit<DSPPitchShift>();
