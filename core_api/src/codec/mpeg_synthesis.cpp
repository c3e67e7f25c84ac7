// The synthesis filter: converts 32 subbands to samples. A spectrum is one value from each subband. First, 64 cosine
// sums are calculated from each spectrum. Then the sums of 16 successive spectra are multiplied by a window and added,
// which gives 32 samples. The first step works on four or eight spectra at the same time, one in each vector lane. The
// second step works on four or eight samples at the same time.
#include "codec/mpeg_decoder.h"
#include "runtime/lanes.h"
#include "wide.h"

#include <algorithm>

// A fast cosine transform: out[n] = sum of in[k] cos(n (2k + 1) pi / 2N), k = 0 to N - 1. The even results are those of
// a transform of half the size. The odd results come from a second transform of half the size: each is the sum of two
// neighbouring results of this second transform.
template <int N, class Floats> static inline void cosineSums(const Floats *in, Floats *out, const float *halfSecants)
{
    if constexpr (N == 1)
        out[0] = in[0];
    else
    {
        constexpr int kHalf = N / 2;
        Floats sums[kHalf], differences[kHalf], even[kHalf], odd[kHalf + 1];
        for (int k = 0; k < kHalf; ++k)
        {
            sums[k] = in[k] + in[N - 1 - k];
            differences[k] = (in[k] - in[N - 1 - k]) * halfSecants[k];
        }
        cosineSums<kHalf>(sums, even, halfSecants + kHalf);
        cosineSums<kHalf>(differences, odd, halfSecants + kHalf);
        odd[kHalf] = Floats{};
        for (int n = 0; n < kHalf; ++n)
        {
            out[2 * n] = even[n];
            out[2 * n + 1] = odd[n] + odd[n + 1];
        }
    }
}

// Calculates sum[i] = sum over the subbands k of S[k] cos((16 + i) (2k + 1) pi / 64), i = 0 to 63. All these sums are
// among the 32 results of cosineSums(). Some have the opposite sign, which the window corrects. Each vector lane has
// one spectrum, and stores its 64 sums in one of the `rows`.
template <class Floats>
static inline void calculateCosineSums(const SubbandBlock &block, int firstSpectrum, const float *halfSecants,
                                       float *const *rows)
{
    constexpr int kLanes = sizeof(Floats) / sizeof(float);
    Floats spectrum[kSubbands], sums[kSubbands + 1];
    for (int subband = 0; subband < kSubbands; ++subband)
        spectrum[subband] = loadLanes<Floats>(block.values[subband] + firstSpectrum);
    cosineSums<kSubbands>(spectrum, sums, halfSecants);
    sums[kSubbands] = Floats{};
    // Stores four elements of `sums` as sum[i] to sum[i + 3]. The first one is sums[firstSum]. The next three follow it
    // if `step` is 1, or precede it if `step` is -1.
    const auto storeSums = [&](int i, int firstSum, int step)
    {
        Floats fourSums[4] = {sums[firstSum], sums[firstSum + step], sums[firstSum + 2 * step],
                              sums[firstSum + 3 * step]};
        transposeLanes(fourSums);
        for (int row = 0; row < 4; ++row)
            storeHalves(rows[row] + i, rows[(row + 4) % kLanes] + i, fourSums[row]);
    };
    for (int i = 0; i < 16; i += 4)
    {
        storeSums(i, 16 + i, 1);
        storeSums(16 + i, 32 - i, -1);
        storeSums(32 + i, 16 - i, -1);
        storeSums(48 + i, i, 1);
    }
}

template <class Floats> static inline Floats clampToSampleRange(const Floats &total)
{
    const Floats highest = Floats{} + 32767, lowest = Floats{} - 32768;
    Floats sum = total;
    sum = sum > highest ? highest : sum;
    return sum < lowest ? lowest : sum;
}

template <class Floats>
inline void MPEGDecoder::synthesiseWithLanes(const SubbandBlock &block, int channels, int16_t *out, int stride)
{
    constexpr int kLanes = sizeof(Floats) / sizeof(float);
    using Ints = Lanes<int32_t, kLanes>;
    constexpr int kRows = kEarlierSpectra + kValuesPerSubband;
    alignas(16) float sums[2][kRows][kSumsPerSpectrum];
    alignas(16) float unused[kSumsPerSpectrum]; // receives the results of unused lanes
    for (int channel = 0; channel < channels; ++channel)
        std::memcpy(sums[channel], mSums[channel], sizeof(mSums[channel]));
    for (int nextSpectrum = 0; nextSpectrum < channels * kValuesPerSubband; nextSpectrum += kLanes)
    {
        const int firstSpectrum = std::min(nextSpectrum, SubbandBlock::kStride - kLanes);
        float *rows[kLanes];
        for (int i = 0; i < kLanes; ++i)
        {
            const int channel = (firstSpectrum + i) / kValuesPerSubband;
            rows[i] =
                channel < channels ? sums[channel][kEarlierSpectra + (firstSpectrum + i) % kValuesPerSubband] : unused;
        }
        calculateCosineSums<Floats>(block, firstSpectrum, mTables->halfSecants, rows);
    }
    for (int channel = 0; channel < channels; ++channel)
        std::memcpy(mSums[channel], sums[channel][kValuesPerSubband], sizeof(mSums[channel]));
    if (!out)
        return;

    // Returns some of the 32 samples that a spectrum gives for a channel: those from sample `i` on, one in each lane.
    const auto calculateSamples = [&](int channel, int spectrum, int i) __attribute__((always_inline))
    {
        Floats sum = {};
        for (int m = 0; m < 16; m += 2)
        {
            const float *const row = sums[channel][kEarlierSpectra + spectrum - m] + i;
            const float *const window = mTables->synthesisWindow + m * 32 + i;
            sum += loadLanes<Floats>(row) * loadLanes<Floats>(window) +
                   loadLanes<Floats>(row - kSumsPerSpectrum + 32) * loadLanes<Floats>(window + 32);
        }
        return __builtin_convertvector(clampToSampleRange(sum), Ints);
    };
    for (int spectrum = 0; spectrum < kValuesPerSubband; ++spectrum)
        for (int i = 0; i < kSubbands; i += kLanes, out += kLanes * stride)
        {
            if (channels == 2 && stride == 2)
            {
                const Ints leftAndRight =
                    (calculateSamples(0, spectrum, i) & 0xFFFF) | (calculateSamples(1, spectrum, i) << 16);
                std::memcpy(out, &leftAndRight, sizeof(leftAndRight));
                continue;
            }
            for (int channel = 0; channel < channels; ++channel)
            {
                const Ints samples = calculateSamples(channel, spectrum, i);
                for (int lane = 0; lane < kLanes; ++lane)
                    out[lane * stride + channel] = int16_t(samples[lane]);
            }
        }
}
ZIRK_WIDE void MPEGDecoder::synthesiseWide(const SubbandBlock &block, int channels, int16_t *out, int stride)
{
    synthesiseWithLanes<Float8>(block, channels, out, stride);
}
void MPEGDecoder::synthesise(const SubbandBlock &block, int channels, int16_t *out, int stride)
{
    mIsWide ? synthesiseWide(block, channels, out, stride) : synthesiseWithLanes<Float4>(block, channels, out, stride);
}
