// FFT: measures the spectrum of what passes through, its level in a band of frequencies, and where the middle of that
// band's sound lies.
//
// Each block is measured when the next one comes, or, in immediate mode, at once.
#include "effect/effect.h"
#include "effect/fft.h"
#include "effect/units.h"

#include <algorithm>
#include <cmath>
#include <numbers>

enum
{
    SIZE,
    WINDOW,
    BAND_START,
    BAND_STOP,
    SPECTRUM,
    RMS,
    CENTROID,
    IMMEDIATE,
    DOWNMIX,
    CHANNEL
};

constexpr int kSmallest = 128, kLargest = 16384;

static constexpr auto kParameters = parameterTable(
    intParameter("Size", "", kSmallest, kLargest, 2048,
                 "FFT Window size. 128, 256, 512, 1024, 2048, 4096, 8192, 16384.  Default = "),
    intParameter("Type", "", 0, 5, 2,
                 "FFT window shape. 0 = rect, 1 = tri, 2 = hamming, 3 = hanning, 4 = blackman, 5 = blackman harris.  "
                 "Default = 2."),
    floatParameter("Band Start Freq", "", 0, 22000, 0, "Start frequency of analysis band."),
    floatParameter("Band Stop Freq", "", 0, 22000, 22000, "Stop frequency of analysis band."),
    dataParameter("Spectrum Data", "", ZIRK_DSP_PARAMETER_DATA_TYPE_FFT, "Spectrum data."),
    floatParameter("RMS", "", 0, 0, 0, "Signal RMS in analysis band."),
    floatParameter("Centroid", "", 0, 5, 0, "Spectral centroid of analysis band."),
    boolParameter(
        "Immediate Mode", "", false,
        "Immediate rendering [FALSE = data requests will have a delay on first time use, TRUE = data requests "
        "will have no delay on first time use].  Default = FALSE."),
    intParameter("Downmix mode", "", 0, 1, 0,
                 "Downmix applied before FFT. 0 = no downmix, 1 = downmix to mono. Default = 0."),
    intParameter("Channel", "", -1, 32, -1, "Channel to analyze. Default = -1."));

// The factors of cos(2 pi x), cos(4 pi x) and cos(6 pi x) after a constant; the triangle stands apart.
constexpr int kTriangle = 1;
constexpr double kWindows[][4] = {
    {1}, {}, {0.54, -0.46}, {0.5, -0.5}, {0.42, -0.5, 0.08}, {0.35875, -0.48829, 0.14128, -0.01168}};

class DSPFFT final : public Effect<DSPFFT, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK FFT", ZIRK_DSP_TYPE_FFT, 0x00030000};

    const char *word(int, bool value) const { return value ? "Non Blocking" : "Blocking"; }
    // Results are not for hosts to set.
    float limit(int index, float wanted) const
    {
        return index == RMS || index == CENTROID ? value<float>(index) : wanted;
    }
    ZIRK_RESULT refuse(int index, int wanted) const
    {
        return index != SIZE || std::has_single_bit(unsigned(wanted)) ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
    }
    ZIRK_RESULT changed(int index)
    {
        FFT *made = nullptr; // here, so that the mixer finds it
        return index == SIZE ? mSystem->getFFT(value<int>(SIZE), &made) : ZIRK_OK;
    }
    ZIRK_RESULT getData(int, void **data, uint32_t *length, char *text)
    {
        *data = &mSpectrum;
        *length = sizeof mSpectrum;
        if (text)
            ZIRK_strcpy_safe(text, "spectrum data", ZIRK_DSP_VALUESTR_LENGTH);
        return ZIRK_OK;
    }

    void clear()
    {
        for (const OwnedArray<float> &magnitudes : mMagnitudes)
            if (magnitudes)
                std::fill_n(magnitudes.get(), kLargest, 0.0f);
        setValue(RMS, 0.0f);
        setValue(CENTROID, 0.0f);
    }

    // Until the window is silent.
    ZIRK_RESULT query(bool inputsIdle, uint32_t frames) { return ringOn(*this, inputsIdle, frames, value<int>(SIZE)); }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        std::copy_n(in, frames * channels, out);
        const bool mono = value<int>(DOWNMIX) == 1, immediate = value<bool>(IMMEDIATE);
        const int channel = value<int>(CHANNEL);
        ZIRK_TRY(layOut(value<int>(SIZE), mono || channel >= 0 ? 1 : channels));
        shapeWindow(value<int>(WINDOW));

        float energy = 0;
        if (mCaptured && !immediate)
            ZIRK_TRY(measure(energy));
        for (uint32_t done = 0; done < frames;)
        {
            const uint32_t part = std::min(frames - done, mHistoryLength - mWritten);
            ZIRK_TRY(capture(in + done * channels, channels, part, mono ? -1 : channel));
            mWritten = (mWritten + part) % mHistoryLength;
            done += part;
        }
        mCaptured = !immediate;
        if (immediate)
            ZIRK_TRY(measure(energy));
        setValue(RMS, std::sqrt(energy / (mWindowPower * mSize)));
        return ZIRK_OK;
    }

private:
    float *history(int channel) { return mHistory.get() + size_t(channel) * mHistoryLength; }

    // One channel, or, with -1, all of them, mixed down when there is less room than that.
    ZIRK_RESULT capture(const float *in, int channels, uint32_t frames, int channel)
    {
        if (channel < 0)
        {
            float *to[ZIRK_MAX_CHANNEL_WIDTH];
            for (int i = 0; i < mChannels; ++i)
                to[i] = history(i) + mWritten;
            return DSPI::deinterleave(in, to, channels, mChannels, frames);
        }
        float *const to = history(0) + mWritten;
        for (uint32_t i = 0; i < frames; ++i)
            to[i] = channel < channels ? in[i * channels + channel] : 0;
        return ZIRK_OK;
    }

    // The spectra of the last `mSize` samples; adds the energy of the band.
    ZIRK_RESULT measure(float &energy)
    {
        const float binWidth = float(mSystem->mDSPSampleRate) / mSize;
        const float start = value<float>(BAND_START), stop = std::max(start, value<float>(BAND_STOP));
        const int middle = mSize / 2;
        const uint32_t oldest = (mWritten + mHistoryLength - mSize) % mHistoryLength;
        for (int channel = 0; channel < mChannels; ++channel)
        {
            const uint32_t first = std::min<uint32_t>(mSize, mHistoryLength - oldest);
            std::copy_n(history(channel) + oldest, first, mSamples.get());
            std::copy_n(history(channel), mSize - first, mSamples.get() + first);
            ZIRK_TRY(mFFT->realForward(mSamples.get(), mBins.get(), mWindow.get(), 1));

            float *const magnitudes = mMagnitudes[channel].get();
            float weighted = 0, total = 0;
            for (int k = 0; k <= middle; ++k)
            {
                const ZIRK_COMPLEX bin = mBins[k];
                const float both = k == 0 || k == middle ? 1 : 2; // the mirrored bin belongs to it
                const float amplitude = std::sqrt(bin.real * bin.real + bin.imag * bin.imag) * both;
                const float magnitude = magnitudes[k] = amplitude / mWindowSum;
                if (k * binWidth >= stop || k * binWidth + binWidth <= start)
                    continue;
                energy += amplitude * amplitude * (k == 0 ? 1 : 0.5f);
                if (magnitude > kFloor)
                {
                    weighted += k * magnitude;
                    total += magnitude;
                }
            }
            if (channel == 0)
                setValue(CENTROID, total > kFloor ? binWidth * weighted / total : 0);
        }
        mSpectrum.length = mSize;
        mSpectrum.numchannels = mChannels;
        return ZIRK_OK;
    }

    // Room for windows of `size` samples. What is there stays as it is until all of the new is.
    ZIRK_RESULT layOut(int size, int channels)
    {
        for (int i = 0; i < channels; ++i)
            if (!mMagnitudes[i])
            {
                mMagnitudes[i] = makeArray<float>(kLargest);
                ZIRK_REQUIRE(mMagnitudes[i], ZIRK_ERR_NO_MEMORY);
                mSpectrum.spectrum[i] = mMagnitudes[i].get();
            }
        if (size == mSize && channels == mChannels)
            return ZIRK_OK;

        const uint32_t length = std::max<uint32_t>(size, mSystem->mDSPBlockSize);
        FFT *fft = nullptr;
        ZIRK_TRY(mSystem->getFFT(size, &fft));
        OwnedArray<float> history = makeArray<float>(uint64_t(length) * channels);
        OwnedArray<float> samples = makeArray<float>(size), window = makeArray<float>(size);
        OwnedArray<ZIRK_COMPLEX> bins = makeArray<ZIRK_COMPLEX>(size);
        ZIRK_REQUIRE(history && samples && window && bins, ZIRK_ERR_NO_MEMORY);
        mFFT = fft;
        mHistory = std::move(history);
        mSamples = std::move(samples);
        mWindow = std::move(window);
        mBins = std::move(bins);
        mHistoryLength = length;
        mWritten = 0;
        mSize = size;
        mChannels = channels;
        mWindowType = -1;
        mCaptured = false;
        return ZIRK_OK;
    }

    void shapeWindow(int type)
    {
        if (type == mWindowType)
            return;
        mWindowType = type;
        double sum = 0, power = 0;
        for (int n = 0; n < mSize; ++n)
        {
            const double x = double(n) / mSize;
            double weight = type == kTriangle ? 1 - std::abs(2 * x - 1) : 0;
            for (int i = 0; i < 4; ++i)
                weight += kWindows[type][i] * std::cos(2 * std::numbers::pi * i * x);
            mWindow[n] = float(weight);
            sum += weight;
            power += weight * weight;
        }
        mWindowSum = float(sum);
        mWindowPower = float(power);
    }

    static constexpr float kFloor = 0.001f; // what is weaker does not move the centroid

    FFT *mFFT = nullptr; // the system's
    int mSize = 0;       // of the window
    int mChannels = 0;   // that are measured

    OwnedArray<float> mHistory; // a ring for each channel
    uint32_t mHistoryLength = 0;
    uint32_t mWritten = 0;  // where the next sample goes in each ring
    bool mCaptured = false; // a block waits to be measured

    int mWindowType = -1;
    float mWindowSum = 0, mWindowPower = 0;
    OwnedArray<float> mWindow;
    OwnedArray<float> mSamples; // one window, in order
    OwnedArray<ZIRK_COMPLEX> mBins;

    OwnedArray<float> mMagnitudes[ZIRK_MAX_CHANNEL_WIDTH]; // for the largest window, so that they stay where they are
    ZIRK_DSP_PARAMETER_FFT mSpectrum = {};
};

constinit const BuiltInUnit kFFTUnit = effectUnit<DSPFFT>();
