#include "codec/ima_adpcm.h"
#include "runtime/debug.h"

#include <algorithm>
#include <iterator>

constexpr int16_t kSteps[89] = {
    7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
    31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
    130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
    544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
    2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
    9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};
// How much the index in kSteps changes after a sample. The lower three bits of the sample's code select the entry.
constexpr int8_t kIndexChange[8] = {-1, -1, -1, -1, 2, 4, 6, 8};

ZIRK_RESULT decodeImaAdpcm(const uint8_t *block, uint32_t blockBytes, int channels, uint32_t frames, int16_t *out)
{
    frames = std::min(frames, imaSamplesPerBlock(blockBytes, uint32_t(channels)));
    ZIRK_REQUIRE(frames, ZIRK_ERR_FILE_LOAD);
    for (int channel = 0; channel < channels; ++channel)
    {
        const uint8_t *const header = block + 4 * channel;
        int sample = int16_t(header[0] | header[1] << 8);
        int stepIndex = header[2];
        ZIRK_REQUIRE(stepIndex < int(std::size(kSteps)), ZIRK_ERR_FILE_LOAD);
        int16_t *channelOutput = out + channel;
        *channelOutput = int16_t(sample);

        const uint8_t *codes = header + 4 * channels;
        for (uint32_t i = 0; i + 1 < frames; ++i)
        {
            if (i && i % 8 == 0)
                codes += 4 * channels;
            const int code = codes[i % 8 / 2] >> (i & 1 ? 4 : 0) & 15;
            const int step = kSteps[stepIndex];
            const int change = step / 8 + (code & 1 ? step / 4 : 0) + (code & 2 ? step / 2 : 0) + (code & 4 ? step : 0);
            sample = std::clamp(code & 8 ? sample - change : sample + change, -32768, 32767);
            stepIndex = std::clamp(stepIndex + kIndexChange[code & 7], 0, int(std::size(kSteps)) - 1);
            channelOutput += channels;
            *channelOutput = int16_t(sample);
        }
    }
    return ZIRK_OK;
}
