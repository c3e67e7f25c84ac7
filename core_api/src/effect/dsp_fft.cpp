// FFT: measures the spectrum of the sound that passes through, and the RMS level and the spectral centroid of a band of
// frequencies.
//
// The history contains the latest samples of each channel. In each block, the unit measures the window: the part at the
// end of the history that has the length of the transform. Each block is measured when the next one arrives, or without
// this delay in immediate mode. While the unit is idle, it measures silence, so that the results fall to 0.
#include "dsp/dspi_declick.h"
#include "dsp/mixmatrix.h"
#include "effect/effect.h"
#include "effect/fft.h"
#include "effect/run_tracker.h"
#include "effect/units.h"
#include "runtime/handover.h"
#include "runtime/published.h"

#include <algorithm>
#include <cmath>
#include <numbers>

constexpr int kMinWindowSize = 128, kMaxWindowSize = 16384;

static constexpr auto kParameters = parameterTable<ZIRK_DSP_FFT_NUM_PARAMETERS>(
    intParameter(ZIRK_DSP_FFT_SIZE, "Size", "", kMinWindowSize, kMaxWindowSize, 2048,
                 "FFT Window size. 128, 256, 512, 1024, 2048, 4096, 8192, 16384.  Default = "),
    intParameter(ZIRK_DSP_FFT_TYPE, "Type", "", 0, 5, 2,
                 "FFT window shape. 0 = rect, 1 = tri, 2 = hamming, 3 = hanning, 4 = blackman, 5 = blackman harris.  "
                 "Default = 2."),
    floatParameter(ZIRK_DSP_FFT_BAND_START_FREQ, "Band Start Freq", "", 0, 22000, 0,
                   "Start frequency of analysis band."),
    floatParameter(ZIRK_DSP_FFT_BAND_STOP_FREQ, "Band Stop Freq", "", 0, 22000, 22000,
                   "Stop frequency of analysis band."),
    dataParameter(ZIRK_DSP_FFT_SPECTRUM_DATA, "Spectrum Data", "", ZIRK_DSP_PARAMETER_DATA_TYPE_FFT, "Spectrum data."),
    floatParameter(ZIRK_DSP_FFT_RMS, "RMS", "", 0, 0, 0, "Signal RMS in analysis band."),
    floatParameter(ZIRK_DSP_FFT_CENTROID, "Centroid", "", 0, 5, 0, "Spectral centroid of analysis band."),
    boolParameter(
        ZIRK_DSP_FFT_IMMEDIATE_MODE, "Immediate Mode", "", false,
        "Immediate rendering [FALSE = data requests will have a delay on first time use, TRUE = data requests "
        "will have no delay on first time use].  Default = FALSE."),
    intParameter(ZIRK_DSP_FFT_DOWNMIX_MODE, "Downmix mode", "", 0, 1, 0,
                 "Downmix applied before FFT. 0 = no downmix, 1 = downmix to mono. Default = 0."),
    intParameter(ZIRK_DSP_FFT_CHANNEL, "Channel", "", -1, 32, -1, "Channel to analyze. Default = -1."));

// The window shapes that ZIRK_DSP_FFT_TYPE can choose. A row {a, b, c, d} means a + b * cos(2 pi x) + c * cos(4 pi x) +
// d * cos(6 pi x), where x runs from 0 to 1 across the window. The triangle can't be written like this: its row is
// empty, and Analysis::init() computes the shape.
constexpr int kTriangle = 1; // index in kWindowShapes
constexpr double kWindowShapes[][4] = {
    {1}, {}, {0.54, -0.46}, {0.5, -0.5}, {0.42, -0.5, 0.08}, {0.35875, -0.48829, 0.14128, -0.01168}};

namespace
{
// The tables and buffers for one size and shape of the window, and the latest samples.
struct Analysis
{
    ZIRK_RESULT init(SystemCore *system, int windowSize, int shape, int channelCount)
    {
        size = windowSize;
        maxChannels = channelCount;
        historyLength = std::max<uint32_t>(size, system->mDSPBlockSize);
        history = makeArray<float>(uint64_t(historyLength) * maxChannels);
        samples = makeArray<float>(size);
        window = makeArray<float>(size);
        bins = makeArray<ZIRK_COMPLEX>(size);
        work = makeArray<float>(FFT::workFloats(size));
        ZIRK_REQUIRE(history && samples && window && bins && work, ZIRK_ERR_NO_MEMORY);
        double weightSum = 0, weightSquareSum = 0;
        for (int sample = 0; sample < size; ++sample)
        {
            const double x = double(sample) / size;
            double weight = shape == kTriangle ? 1 - std::abs(2 * x - 1) : 0;
            for (int i = 0; i < 4; ++i)
                weight += kWindowShapes[shape][i] * std::cos(2 * std::numbers::pi * i * x);
            window[sample] = float(weight);
            weightSum += weight;
            weightSquareSum += weight * weight;
        }
        windowSum = float(weightSum);
        windowPower = float(weightSquareSum);
        return system->getFFT(size, &fft);
    }

    Analysis *mNext = nullptr; // link for Handover
    FFT *fft = nullptr;        // owned by the system
    int size = 0;
    int maxChannels = 0;       // the highest channel count for which `history` is large enough
    OwnedArray<float> history; // a ring buffer for each channel
    uint32_t historyLength = 0;
    OwnedArray<float> samples; // the latest samples of one channel, oldest first
    OwnedArray<float> window;  // the weight of each sample
    OwnedArray<ZIRK_COMPLEX> bins;
    OwnedArray<float> work; // scratch memory of the transform
    // The sum of the weights, and the sum of their squares.
    float windowSum = 0, windowPower = 0;
};

// The spectrum that hosts read, with its memory.
struct Spectrum : ZIRK_DSP_PARAMETER_FFT
{
    ZIRK_RESULT allocateMagnitudes(int channels)
    {
        for (int i = 0; i < channels; ++i)
            if (!magnitudes[i])
            {
                magnitudes[i] = makeArray<float>(kMaxWindowSize / 2 + 1);
                ZIRK_REQUIRE(magnitudes[i], ZIRK_ERR_NO_MEMORY);
                spectrum[i] = magnitudes[i].get();
            }
        return ZIRK_OK;
    }

    // Each array is large enough for any window size. So it is never allocated again, and the pointers that hosts have
    // read stay valid.
    OwnedArray<float> magnitudes[ZIRK_MAX_CHANNEL_WIDTH];
};
} // namespace

class DSPFFT final : public Effect<DSPFFT, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK FFT", ZIRK_DSP_TYPE_FFT, 0x00030000};

    const char *boolText(int, bool value) const { return value ? "Non Blocking" : "Blocking"; }
    // RMS and centroid are results: hosts may set them, but that has no effect.
    float limitValue(int index, float newValue) const
    {
        return index == ZIRK_DSP_FFT_RMS || index == ZIRK_DSP_FFT_CENTROID ? value<float>(index) : newValue;
    }
    ZIRK_RESULT checkValue(int index, int newValue) const
    {
        return index != ZIRK_DSP_FFT_SIZE || std::has_single_bit(unsigned(newValue)) ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
    }
    ZIRK_RESULT allocateFor(int index, int newValue)
    {
        // While the unit is created, each parameter gets its default. After that, onCreated() allocates the memory.
        if (!mAreDefaultsSet || (index != ZIRK_DSP_FFT_SIZE && index != ZIRK_DSP_FFT_TYPE))
            return ZIRK_OK;
        return makeAnalysis(index == ZIRK_DSP_FFT_SIZE ? newValue : value<int>(ZIRK_DSP_FFT_SIZE),
                            index == ZIRK_DSP_FFT_TYPE ? newValue : value<int>(ZIRK_DSP_FFT_TYPE));
    }
    ZIRK_RESULT onCreated()
    {
        for (Spectrum &spectrumCopy : mSpectrum.copies())
            ZIRK_TRY(spectrumCopy.allocateMagnitudes(usualChannels()));
        mAreDefaultsSet = true;
        return makeAnalysis(value<int>(ZIRK_DSP_FFT_SIZE), value<int>(ZIRK_DSP_FFT_TYPE));
    }

    ZIRK_RESULT getData(int, void **data, uint32_t *length, char *text)
    {
        const SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS); // only one thread may read at a time
        ZIRK_DSP_PARAMETER_FFT &newest = mSpectrum.newest();
        *data = isStale() ? silentCopy(newest) : &newest;
        *length = sizeof newest;
        if (text)
            ZIRK_strcpy_safe(text, "spectrum data", ZIRK_DSP_VALUESTR_LENGTH);
        return ZIRK_OK;
    }

    float reportedValue(int index) const
    {
        return (index == ZIRK_DSP_FFT_RMS || index == ZIRK_DSP_FFT_CENTROID) && isStale() ? 0 : value<float>(index);
    }

    void onReset()
    {
        Spectrum &spectrum = mSpectrum.next();
        for (const OwnedArray<float> &magnitudes : spectrum.magnitudes)
            if (magnitudes)
                std::fill_n(magnitudes.get(), kMaxWindowSize / 2 + 1, 0.0f);
        spectrum.length = mAnalysis ? mAnalysis->size : 0;
        spectrum.numchannels = mChannels;
        mSpectrum.publish();
        setValue(ZIRK_DSP_FFT_RMS, 0.0f);
        setValue(ZIRK_DSP_FFT_CENTROID, 0.0f);
    }

    // The unit runs for one more window after its inputs. While it is idle, this function measures silence.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        if (frames == 0) // no block follows this query
            return ZIRK_OK;
        mHasPaused |= mRunTracker.countMissedBlocks(*this) > 0;
        if (inputsIdle && mAnalysis && std::exchange(mHasPaused, false))
            clearHistory(mChannels);
        const ZIRK_RESULT result = runUntilTailEnds(*this, inputsIdle, frames, value<int>(ZIRK_DSP_FFT_SIZE));
        if (!inputsIdle)
            mSilenceToMeasure = framesUntilForgotten(frames);
        else if (mSilenceToMeasure > 0 && mAnalysis)
        {
            if (result != ZIRK_OK) // otherwise, render() measures the block
                ZIRK_TRY(analyse(nullptr, frames, mChannels));
            mSilenceToMeasure -= std::min(mSilenceToMeasure, frames);
        }
        return result;
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        std::copy_n(in, frames * channels, out);
        const bool measuresOneChannel =
            value<int>(ZIRK_DSP_FFT_DOWNMIX_MODE) == 1 || value<int>(ZIRK_DSP_FFT_CHANNEL) >= 0;
        if (Analysis *newAnalysis = mNewAnalysis.take())
            switchTo(newAnalysis);
        ZIRK_TRY(setChannelCount(measuresOneChannel ? 1 : channels));
        return mHasPaused ? resumeAfterPause(in, frames, channels) : analyse(in, frames, channels);
    }

private:
    // Returns for how many frames after its end a sound still affects the results: until the sound has left the window,
    // and the empty window has been measured.
    uint32_t framesUntilForgotten(uint32_t blockSize) const { return value<int>(ZIRK_DSP_FFT_SIZE) + 2 * blockSize; }
    // Whether the mixer has not run the unit for so long that the last results are out of date.
    bool isStale() const { return mRunTracker.hasNotRunFor(*this, framesUntilForgotten(mSystem->mDSPBlockSize)); }

    // Handles the first blocks after a pause, when the window still contains the sound from before the pause. If the
    // input is not silent, that sound continues, and so does the measurement. If the input is silent, the sound has
    // ended during the pause, and the measurement starts with an empty window. The first frames after the pause are
    // ignored, because they may contain fade-outs and ramps of other units: see settlingFrames().
    ZIRK_RESULT resumeAfterPause(const float *in, uint32_t frames, int channels)
    {
        const uint32_t framesToSettle = settlingFrames(*this, frames);
        if (framesToSettle >= frames)
        {
            setValue(ZIRK_DSP_FFT_RMS, 0.0f);
            return ZIRK_OK;
        }
        mHasPaused = false;
        const auto isHeard = [](float sample) { return std::fabs(sample) > kSilentGain; };
        if (std::any_of(in + framesToSettle * channels, in + frames * channels, isHeard))
            return analyse(in, frames, channels);
        clearHistory(mChannels);
        return analyse(nullptr, frames, channels);
    }

    // Adds a block to the history, and measures the window. `in` is null for silence.
    ZIRK_RESULT analyse(const float *in, uint32_t frames, int channels)
    {
        const bool isImmediate = value<bool>(ZIRK_DSP_FFT_IMMEDIATE_MODE);
        float bandEnergy = 0;
        if (mHasUnmeasuredBlock && !isImmediate)
            ZIRK_TRY(measureWindow(bandEnergy));
        for (uint32_t processed = 0; processed < frames;)
        {
            const uint32_t chunk = std::min(frames - processed, mAnalysis->historyLength - mWritePosition);
            ZIRK_TRY(writeHistory(in ? in + processed * channels : nullptr, channels, chunk));
            mWritePosition = (mWritePosition + chunk) % mAnalysis->historyLength;
            processed += chunk;
        }
        mHasUnmeasuredBlock = !isImmediate;
        if (isImmediate)
            ZIRK_TRY(measureWindow(bandEnergy));
        setValue(ZIRK_DSP_FFT_RMS, std::sqrt(bandEnergy / (mAnalysis->windowPower * mAnalysis->size)));
        return ZIRK_OK;
    }
    // Returns a spectrum of the same size with all magnitudes at 0.
    ZIRK_DSP_PARAMETER_FFT *silentCopy(const ZIRK_DSP_PARAMETER_FFT &spectrum)
    {
        static float zeros[kMaxWindowSize / 2 + 1];
        mSilentSpectrum = spectrum;
        for (float *&channel : mSilentSpectrum.spectrum)
            channel = channel ? zeros : nullptr;
        return &mSilentSpectrum;
    }

    // Called by host threads. Allocates the buffers for a new window, and passes them to the mixer.
    ZIRK_RESULT makeAnalysis(int size, int shape)
    {
        Owned<Analysis> newAnalysis = make<Analysis>();
        ZIRK_REQUIRE(newAnalysis, ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(newAnalysis->init(mSystem, size, shape, usualChannels()));
        mNewAnalysis.offer(std::move(newAnalysis));
        return ZIRK_OK;
    }

    float *history(int channel) { return mAnalysis->history.get() + size_t(channel) * mAnalysis->historyLength; }

    // Writes a part of a block to the history: the channel that the host has chosen, or all channels, which are mixed
    // to one if mChannels is 1.
    ZIRK_RESULT writeHistory(const float *in, int channels, uint32_t frames)
    {
        const int channel = value<int>(ZIRK_DSP_FFT_DOWNMIX_MODE) == 1 ? -1 : value<int>(ZIRK_DSP_FFT_CHANNEL);
        float *channelHistory[ZIRK_MAX_CHANNEL_WIDTH];
        for (int i = 0; i < mChannels; ++i)
            channelHistory[i] = history(i) + mWritePosition;
        if (in && channel < 0)
            return DSPI::deinterleave(in, channelHistory, channels, mChannels, frames);
        for (int i = 0; i < mChannels; ++i)
            std::fill_n(channelHistory[i], frames, 0.0f);
        if (in && channel < channels)
            for (uint32_t i = 0; i < frames; ++i)
                channelHistory[0][i] = in[i * channels + channel];
        return ZIRK_OK;
    }

    // Measures the spectra of the latest window, and adds the energy in the band to `bandEnergy`.
    ZIRK_RESULT measureWindow(float &bandEnergy)
    {
        const int size = mAnalysis->size, highestBin = size / 2;
        const uint32_t historyFrames = mAnalysis->historyLength;
        const float binWidth = float(mSystem->mDSPSampleRate) / size;
        const float bandStart = value<float>(ZIRK_DSP_FFT_BAND_START_FREQ),
                    bandStop = std::max(bandStart, value<float>(ZIRK_DSP_FFT_BAND_STOP_FREQ));
        Spectrum &spectrum = mSpectrum.next();
        ZIRK_TRY(spectrum.allocateMagnitudes(mChannels)); // allocates only if there are more channels than usual
        const uint32_t oldest = (mWritePosition + historyFrames - size) % historyFrames;
        for (int channel = 0; channel < mChannels; ++channel)
        {
            float *const samples = mAnalysis->samples.get();
            const uint32_t framesToEnd = std::min<uint32_t>(size, historyFrames - oldest);
            std::copy_n(history(channel) + oldest, framesToEnd, samples);
            std::copy_n(history(channel), size - framesToEnd, samples + framesToEnd);
            ZIRK_TRY(mAnalysis->fft->realForward(samples, mAnalysis->bins.get(), mAnalysis->window.get(), 1,
                                                 mAnalysis->work.get()));

            float *const magnitudes = spectrum.spectrum[channel];
            float weightedBinSum = 0, magnitudeSum = 0;
            for (int binIndex = 0; binIndex <= highestBin; ++binIndex)
            {
                const ZIRK_COMPLEX bin = mAnalysis->bins[binIndex];
                const float mirrorFactor =
                    binIndex == 0 || binIndex == highestBin ? 1 : 2; // 2 also counts the mirrored bin
                const float amplitude = std::sqrt(bin.real * bin.real + bin.imag * bin.imag) * mirrorFactor;
                const float magnitude = magnitudes[binIndex] = amplitude / mAnalysis->windowSum;
                if (binIndex * binWidth >= bandStop || binIndex * binWidth + binWidth <= bandStart)
                    continue;
                // Between the first and the highest bin, `amplitude` is the sum of two equal bins, and their energies
                // add up to half the square of `amplitude`. The highest bin has no mirrored bin, but gets the same
                // factor, so half of its energy is not counted. Hardly any sound contains this frequency.
                bandEnergy += amplitude * amplitude * (binIndex == 0 ? 1 : 0.5f);
                if (magnitude > kMinMagnitude)
                {
                    weightedBinSum += binIndex * magnitude;
                    magnitudeSum += magnitude;
                }
            }
            if (channel == 0)
                setValue(ZIRK_DSP_FFT_CENTROID,
                         magnitudeSum > kMinMagnitude ? binWidth * weightedBinSum / magnitudeSum : 0);
        }
        spectrum.length = size;
        spectrum.numchannels = mChannels;
        mSpectrum.publish();
        return ZIRK_OK;
    }

    // Switches to a new Analysis. If only the shape of the window has changed, the history is kept.
    void switchTo(Analysis *newAnalysis)
    {
        if (mAnalysis && newAnalysis->size == mAnalysis->size && newAnalysis->maxChannels == mAnalysis->maxChannels)
            newAnalysis->history.swap(mAnalysis->history);
        else
            mChannels = 0;
        if (Analysis *const oldAnalysis = mAnalysis.release())
            mNewAnalysis.giveBack(oldAnalysis);
        mAnalysis.reset(newAnalysis);
    }
    // Sets how many channels are measured. If the number changes, the measurement starts with an empty window.
    ZIRK_RESULT setChannelCount(int channels)
    {
        if (channels == mChannels)
            return ZIRK_OK;
        if (channels > mAnalysis->maxChannels) // rare: only here, the mixer itself must allocate
        {
            OwnedArray<float> history = makeArray<float>(uint64_t(mAnalysis->historyLength) * channels);
            ZIRK_REQUIRE(history, ZIRK_ERR_NO_MEMORY);
            mAnalysis->history = std::move(history);
            mAnalysis->maxChannels = channels;
        }
        clearHistory(channels);
        return ZIRK_OK;
    }
    // Starts to measure `channels` channels, with silence in the window.
    void clearHistory(int channels)
    {
        std::fill_n(mAnalysis->history.get(), size_t(mAnalysis->historyLength) * channels, 0.0f);
        mWritePosition = 0;
        mChannels = channels;
        mHasUnmeasuredBlock = false;
    }

    static constexpr float kMinMagnitude = 0.001f; // weaker bins are left out of the centroid

    // Passes an Analysis with new settings from a host thread to the mixer, and the old one back, to be freed.
    Handover<Analysis> mNewAnalysis;
    bool mAreDefaultsSet = false; // all parameters have got their defaults

    Owned<Analysis> mAnalysis;
    int mChannels = 0;                // the number of channels that are measured
    uint32_t mWritePosition = 0;      // where the next sample of each channel is written in the history
    bool mHasUnmeasuredBlock = false; // the last block in the history has not been measured yet
    bool mHasPaused = false;          // the window still contains the sound from before a pause

    Published<Spectrum> mSpectrum;               // the mixer writes one copy, while hosts read another one
    ZIRK_DSP_PARAMETER_FFT mSilentSpectrum = {}; // what hosts read instead when the last results are out of date
    uint32_t mSilenceToMeasure = 0;              // frames of silence to measure until the window is empty
    RunTracker mRunTracker;                      // tells for how long the mixer has not run the unit
};

constinit const BuiltInUnit kFFTUnit = effectUnit<DSPFFT>();
