// From 32 subbands back to samples. Each spectrum gives 64 cosine sums; 32 samples are the sums of it and of the 15
// before, times a window. Four spectra are transformed at a time, one in each lane; the window has a lane for each
// sample.
#include "codec/mpeg_decoder.h"
#include "runtime/lanes.h"

// out[n] = sum of in[k] cos(n (2k + 1) pi / 2N), k = 0 to N - 1. The even ones are sums of half as many values, and so,
// added in pairs, are the odd ones.
template <int N> static inline void cosineSums(const Float4 *in, Float4 *out, const float *halfSecants)
{
    if constexpr (N == 1)
        out[0] = in[0];
    else
    {
        constexpr int kHalf = N / 2;
        Float4 sums[kHalf], differences[kHalf], even[kHalf], odd[kHalf + 1];
        for (int k = 0; k < kHalf; ++k)
        {
            sums[k] = in[k] + in[N - 1 - k];
            differences[k] = (in[k] - in[N - 1 - k]) * halfSecants[k];
        }
        cosineSums<kHalf>(sums, even, halfSecants + kHalf);
        cosineSums<kHalf>(differences, odd, halfSecants + kHalf);
        odd[kHalf] = Float4{};
        for (int n = 0; n < kHalf; ++n)
        {
            out[2 * n] = even[n];
            out[2 * n + 1] = odd[n] + odd[n + 1];
        }
    }
}

// sum[i] = sum over the subbands k of S[k] cos((16 + i) (2k + 1) pi / 64), i = 0 to 63: all of them are among the 32
// that cosineSums gives, 16 of them with the other sign, which the window makes good.
static void analyse(const SubbandBlock &block, int at, const float *halfSecants, float *const rows[4])
{
    Float4 spectrum[kSubbands], sums[kSubbands + 1];
    for (int subband = 0; subband < kSubbands; ++subband)
        spectrum[subband] = loadLanes<Float4>(block.values[subband] + at);
    cosineSums<kSubbands>(spectrum, sums, halfSecants);
    sums[kSubbands] = Float4{};
    const auto put = [&](int i, int first, int step)
    {
        Float4 four[4] = {sums[first], sums[first + step], sums[first + 2 * step], sums[first + 3 * step]};
        transposeLanes(four);
        for (int row = 0; row < 4; ++row)
            storeLanes(rows[row] + i, four[row]);
    };
    for (int i = 0; i < 16; i += 4)
    {
        put(i, 16 + i, 1);
        put(16 + i, 32 - i, -1);
        put(32 + i, 16 - i, -1);
        put(48 + i, i, 1);
    }
}

static Float4 toSampleRange(Float4 sum)
{
    constexpr Float4 highest = {32767, 32767, 32767, 32767}, lowest = {-32768, -32768, -32768, -32768};
    sum = sum > highest ? highest : sum;
    return sum < lowest ? lowest : sum;
}

void MPEGDecoder::synthesise(const SubbandBlock &block, int channels, int16_t *out, int stride)
{
    constexpr int kRows = kHistory + kLinesPerSubband;
    alignas(16) float sums[2][kRows][kSums];
    alignas(16) float unused[kSums]; // mono has no whole number of four spectra
    for (int channel = 0; channel < channels; ++channel)
        std::memcpy(sums[channel], mSums[channel], sizeof(mSums[channel]));
    for (int at = 0; at < channels * kLinesPerSubband; at += 4)
    {
        float *rows[4];
        for (int i = 0; i < 4; ++i)
        {
            const int channel = (at + i) / kLinesPerSubband;
            rows[i] = channel < channels ? sums[channel][kHistory + (at + i) % kLinesPerSubband] : unused;
        }
        analyse(block, at, mTables->halfSecants, rows);
    }
    for (int channel = 0; channel < channels; ++channel)
        std::memcpy(mSums[channel], sums[channel][kLinesPerSubband], sizeof(mSums[channel]));
    if (!out)
        return;

    const auto sample = [&](int channel, int time, int i)
    {
        Float4 sum = {};
        for (int m = 0; m < 16; m += 2)
        {
            const float *const row = sums[channel][kHistory + time - m] + i;
            const float *const window = mTables->window + m * 32 + i;
            sum += loadLanes<Float4>(row) * loadLanes<Float4>(window) +
                   loadLanes<Float4>(row - kSums + 32) * loadLanes<Float4>(window + 32);
        }
        return __builtin_convertvector(toSampleRange(sum), Int4);
    };
    for (int time = 0; time < kLinesPerSubband; ++time)
        for (int i = 0; i < kSubbands; i += 4, out += 4 * stride)
        {
            if (channels == 2 && stride == 2)
            {
                const Int4 both = (sample(0, time, i) & 0xFFFF) | (sample(1, time, i) << 16);
                std::memcpy(out, &both, sizeof(both));
                continue;
            }
            for (int channel = 0; channel < channels; ++channel)
            {
                const Int4 samples = sample(channel, time, i);
                for (int lane = 0; lane < 4; ++lane)
                    out[lane * stride + channel] = int16_t(samples[lane]);
            }
        }
}
