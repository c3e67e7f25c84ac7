// Calculates the default mix matrices: either only from the channel counts, or from the levels of eight speakers that a
// host has set. Kernel matrices are explained in mixmatrix.h.
#include "core/speakers.h"
#include "dsp/dspi.h"
#include "dsp/mixmatrix.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <span>

namespace
{
// Front left and right, centre, low frequency, surround left and right, back left and right.
enum Speaker : uint8_t
{
    FL,
    FR,
    C,
    LFE,
    SL,
    SR,
    BL,
    BR
};

// The gain from the channel of one speaker to the channel of another.
struct Gain
{
    Speaker out;
    Speaker in;
    float gain;
};
using Gains = std::span<const Gain>;

// For each channel count: the speakers of its channels, as one bit per speaker. The n-th channel belongs to the n-th
// bit that is set.
constexpr uint8_t kSpeakerMasks[] = {0, 0x01, 0x03, 0x07, 0x33, 0x37, 0x3F, 0xF7, 0xFF};

// The channel of a mono signal counts as FL.
constexpr Gain kFromMono[] = {{FL, FL, 0.7071f}, {FR, FL, 0.7071f}};
constexpr Gain kSameSpeakers[] = {{FL, FL, 1}, {FR, FR, 1}, {C, C, 1},   {LFE, LFE, 1},
                                  {SL, SL, 1}, {SR, SR, 1}, {BL, BL, 1}, {BR, BR, 1}};

// Gains that convert to a layout with fewer speakers. The names tell the channel counts.
constexpr Gain k3To2[] = {{FL, FL, 1}, {FL, C, 0.7071f}, {FR, FR, 1}, {FR, C, 0.7071f}};
constexpr Gain k4To2[] = {{FL, FL, 1}, {FL, SL, 0.7071f}, {FR, FR, 1}, {FR, SR, 0.7071f}};
constexpr Gain k5To2[] = {{FL, FL, 1}, {FL, C, 0.7071f}, {FL, SL, 0.7071f},
                          {FR, FR, 1}, {FR, C, 0.7071f}, {FR, SR, 0.7071f}};
constexpr Gain k7To2[] = {{FL, FL, 1}, {FL, C, 0.7071f}, {FL, SL, 0.7071f}, {FL, BL, 0.596f},
                          {FR, FR, 1}, {FR, C, 0.7071f}, {FR, SR, 0.7071f}, {FR, BR, 0.596f}};
constexpr Gain k5To3[] = {{FL, FL, 1}, {FL, SL, 0.7071f}, {FR, FR, 1}, {FR, SR, 0.7071f}, {C, C, 1}};
constexpr Gain k7To3[] = {{FL, FL, 1},       {FL, SL, 0.7071f}, {FL, BL, 0.596f}, {FR, FR, 1},
                          {FR, SR, 0.7071f}, {FR, BR, 0.596f},  {C, C, 1}};
constexpr Gain k5To4[] = {{FL, FL, 1}, {FL, C, 0.7071f}, {FR, FR, 1}, {FR, C, 0.7071f}, {SL, SL, 1}, {SR, SR, 1}};
constexpr Gain k7To4[] = {{FL, FL, 0.9659f}, {FL, FR, 0.2588f}, {FL, C, 0.7071f},  {FL, SL, 0.7071f}, {FR, FL, 0.2588f},
                          {FR, FR, 0.9659f}, {FR, C, 0.7071f},  {FR, SR, 0.7071f}, {SL, SL, 0.7071f}, {SL, BL, 0.9659f},
                          {SL, BR, 0.2588f}, {SR, SR, 0.7071f}, {SR, BL, 0.2588f}, {SR, BR, 0.9659f}};
constexpr Gain k7To5[] = {{FL, FL, 1},     {FL, SL, 0.3673f}, {FR, FR, 1},     {FR, SR, 0.3673f},
                          {C, C, 1},       {LFE, LFE, 1},     {SL, SL, 0.93f}, {SL, BL, 0.7f},
                          {SL, BR, 0.46f}, {SR, SR, 0.93f},   {SR, BL, 0.46f}, {SR, BR, 0.7f}};

// Gains that convert to a layout with more speakers.
constexpr Gain k4To5[] = {{FL, FL, 0.9616f}, {FR, FR, 0.9616f}, {SL, FL, 0.2746f}, {SL, SL, 0.9603f},
                          {SL, SR, 0.4226f}, {SR, FR, 0.2746f}, {SR, SL, 0.4226f}, {SR, SR, 0.9603f}};
constexpr Gain k4To7[] = {{FL, FL, 0.9391f}, {FR, FR, 0.9391f}, {SL, FL, 0.3437f}, {SL, SL, 0.3437f},
                          {SR, FR, 0.3437f}, {SR, SR, 0.3437f}, {BL, SL, 0.9391f}, {BR, SR, 0.9391f}};
constexpr Gain k5To7[] = {{FL, FL, 1},       {FR, FR, 1},       {C, C, 1},         {LFE, LFE, 1},
                          {SL, SL, 0.8828f}, {SR, SR, 0.8828f}, {BL, SL, 0.4697f}, {BR, SR, 0.4697f}};

// The indices are [outputs - 2][inputs - 1]. A list may contain speakers that a channel count does not have: these
// entries are ignored.
constexpr Gains kDefaultGains[7][8] = {
    {kFromMono, kSameSpeakers, k3To2, k4To2, k5To2, k5To2, k7To2, k7To2},                         // 2 output channels
    {kFromMono, kSameSpeakers, kSameSpeakers, k4To2, k5To3, k5To3, k7To3, k7To3},                 // 3
    {kFromMono, kSameSpeakers, k3To2, kSameSpeakers, k5To4, k5To4, k7To4, k7To4},                 // 4
    {kFromMono, kSameSpeakers, kSameSpeakers, k4To5, kSameSpeakers, kSameSpeakers, k7To5, k7To5}, // 5
    {kFromMono, kSameSpeakers, kSameSpeakers, k4To5, kSameSpeakers, kSameSpeakers, k7To5, k7To5}, // 6
    {kFromMono, kSameSpeakers, kSameSpeakers, k4To7, k5To7, k5To7, kSameSpeakers, kSameSpeakers}, // 7
    {kFromMono, kSameSpeakers, kSameSpeakers, k4To7, k5To7, k5To7, kSameSpeakers, kSameSpeakers}, // 8
};

// The four height channels of a 7.1.4 layout, and the channels of the speakers below them.
constexpr struct
{
    int height;
    int speakerBelow;
} kHeights[] = {{8, 0}, {9, 1}, {10, 6}, {11, 7}};

// Returns the channel of a speaker in a layout with `channelCount` channels; -1 if the layout has no such speaker.
int channelOf(Speaker speaker, int channelCount)
{
    const unsigned present = kSpeakerMasks[channelCount];
    return present >> speaker & 1 ? std::popcount(present & ((1u << speaker) - 1)) : -1;
}

// Mixes all channels except the low-frequency one to mono. The more channels there are, the lower is the gain of each
// one, so that the sum is not louder.
void sumToMono(float *matrix, int inChannels, float gain)
{
    // The index is the number of channels that are mixed.
    constexpr float kGainForCount[] = {1.0f, 1.0f, 0.70710677f, 0.57735026f, 0.5f, 0.4472136f, 0.4082483f, 0.37796447f};
    const int channels = std::min(inChannels, 8);
    const int lowFrequency = channelOf(LFE, channels);
    const float channelGain = gain * kGainForCount[lowFrequency < 0 ? channels : channels - 1];
    for (int in = 0; in < channels; ++in)
        if (in != lowFrequency)
            matrix[in] = channelGain;
    if (inChannels == 12)
        for (const auto [height, speakerBelow] : kHeights)
            matrix[height] = matrix[speakerBelow];
}

// One gain of the matrix that is calculated from the host's speaker levels. Each entry also sets the gain for the
// opposite side: an entry from SL to FL also stands for SR to FR.
struct Route
{
    Speaker out;
    Speaker in;
    int levelIndex; // index of a speaker's level, or kSideLevel or kFrontPlusCentre
    float factor;
};
using Routes = std::span<const Route>;

constexpr int kSideLevel = 8;        // index in `levels`: front, centre and surround of one side, combined to one level
constexpr int kFrontPlusCentre = 10; // index in `levels`: the sum of front and centre

// The names tell the number of input channels, and the outputs. "Surround" means both 5.1 and 7.1.
constexpr Route kSideLevelToFront[] = {{FL, FL, kSideLevel, 1}};
constexpr Route k4ToFront[] = {{FL, FL, FL, 1}, {FL, SL, SL, 0.5f}};
constexpr Route k8ToMono[] = {{FL, FL, FL, 1}, {FL, C, C, 1}, {FL, LFE, LFE, 1}, {FL, SL, SL, 1}, {FL, BL, BL, 1}};
constexpr Route k8ToStereo[] = {
    {FL, FL, FL, 1}, {FL, C, C, 0.5f}, {FL, LFE, LFE, 0.5f}, {FL, SL, SL, 0.5f}, {FL, BL, BL, 0.75f}};

constexpr Route k1ToQuad[] = {{FL, FL, kFrontPlusCentre, 1}, {SL, FL, SL, 1}};
constexpr Route k2ToQuad[] = {{FL, FL, FL, 1}, {SL, FL, SL, 1}};
constexpr Route k4ToQuad[] = {{FL, FL, FL, 1}, {SL, SL, SL, 0.5f}};
constexpr Route k8ToQuad[] = {{FL, FL, FL, 1}, {FL, C, C, 0.5f},      {FL, LFE, LFE, 0.25f}, {FL, BL, BL, 0.5f},
                              {SL, SL, SL, 1}, {SL, LFE, LFE, 0.25f}, {SL, BL, BL, 0.5f}};

constexpr Route k1ToSurround[] = {{FL, FL, FL, 1}, {C, FL, C, 1}, {LFE, FL, LFE, 1}, {SL, FL, SL, 1}, {BL, FL, BL, 1}};
constexpr Route k2ToSurround[] = {
    {FL, FL, FL, 1}, {C, FL, C, 0.5f}, {LFE, FL, LFE, 0.5f}, {SL, FL, SL, 1}, {BL, FL, BL, 1}};
constexpr Route k4To5Point1[] = {{FL, FL, FL, 1}, {C, FL, C, 0.5f}, {LFE, FL, LFE, 0.5f}, {SL, SL, SL, 1}};
constexpr Route k4To7Point1[] = {
    {FL, FL, FL, 1}, {C, FL, C, 0.5f}, {LFE, FL, LFE, 0.5f}, {SL, SL, SL, 0.5f}, {BL, SL, BL, 0.5f}};
constexpr Route k6ToSurround[] = {{FL, FL, FL, 1}, {C, C, C, 1},       {LFE, LFE, LFE, 1},
                                  {SL, SL, SL, 1}, {BL, FL, BL, 0.5f}, {BL, SL, BL, 0.5f}};
constexpr Route k8To5Point1[] = {{FL, FL, FL, 1}, {C, C, C, 1},       {LFE, LFE, LFE, 1},
                                 {SL, SL, SL, 1}, {FL, BL, BL, 0.5f}, {SL, BL, BL, 0.5f}};
constexpr Route k8To7Point1[] = {{FL, FL, FL, 1}, {C, C, C, 1}, {LFE, LFE, LFE, 1}, {SL, SL, SL, 1}, {BL, BL, BL, 1}};

// The routes to each speaker mode. The entries are for 1, 2, 4, 6 and 8 input channels: see routeIndex().
constexpr Routes kToMono[] = {kSideLevelToFront, kSideLevelToFront, k4ToFront, k8ToMono, k8ToMono};
constexpr Routes kToStereo[] = {kSideLevelToFront, kSideLevelToFront, k4ToFront, k8ToStereo, k8ToStereo};
constexpr Routes kToQuad[] = {k1ToQuad, k2ToQuad, k4ToQuad, k8ToQuad, k8ToQuad};
constexpr Routes kTo5Point1[] = {k1ToSurround, k2ToSurround, k4To5Point1, k6ToSurround, k8To5Point1};
constexpr Routes kTo7Point1[] = {k1ToSurround, k2ToSurround, k4To7Point1, k6ToSurround, k8To7Point1};

struct OutputRoutes
{
    int rows;             // number of output channels, which are the rows of the matrix
    const Routes *routes; // one of the tables above
};

// Returns the routes to the speakers of a mode; 0 rows if the channels of the mode don't belong to speakers.
OutputRoutes routesTo(int speakerMode)
{
    switch (speakerMode)
    {
    case ZIRK_SPEAKERMODE_MONO:
        return {1, kToMono};
    case ZIRK_SPEAKERMODE_STEREO:
    case ZIRK_SPEAKERMODE_PLAIN_STEREO:
        return {2, kToStereo};
    case ZIRK_SPEAKERMODE_QUAD:
        return {4, kToQuad};
    case ZIRK_SPEAKERMODE_SURROUND:
        return {5, kTo5Point1};
    case ZIRK_SPEAKERMODE_5POINT1:
        return {6, kTo5Point1};
    case ZIRK_SPEAKERMODE_7POINT1:
        return {8, kTo7Point1};
    case ZIRK_SPEAKERMODE_7POINT1POINT4:
        return {12, kTo7Point1};
    default:
        return {0, nullptr};
    }
}

// Returns the index of a channel count in the tables above. 3 and 5 channels use the entry for 6 channels, and 7
// channels use the entry for 8.
int routeIndex(int inChannels)
{
    return inChannels <= 2 ? inChannels - 1 : inChannels == 4 ? 2 : inChannels <= 6 ? 3 : 4;
}

// Returns the speaker on the other side, or the index of the level of the other side. C and LFE have no other side, and
// are returned unchanged.
int mirrored(int speakerOrLevel)
{
    return speakerOrLevel == C || speakerOrLevel == LFE ? speakerOrLevel : speakerOrLevel ^ 1;
}
} // namespace

ZIRK_RESULT buildDefaultMixMatrix(float *kernelMatrix, bool isRaw, int outChannels, int inChannels, float gain)
{
    if (isRaw || outChannels == inChannels)
    {
        for (int i = 0; i < std::min(outChannels, ZIRK_MAX_CHANNEL_WIDTH); ++i)
            kernelMatrix[i * kKernelStride + i] = gain;
        return ZIRK_OK;
    }
    if (outChannels < 1 || inChannels < 1)
        return ZIRK_OK;
    if (outChannels == 1)
    {
        sumToMono(kernelMatrix, inChannels, gain);
        return ZIRK_OK;
    }

    // Twelve channels are 7.1 with heights. The height channels are mixed like the channels of the speakers below them.
    // All other counts above eight are treated as pairs of a left and a right channel.
    const bool areStereoPairs = inChannels > 8 && inChannels != 12;
    const int out = std::min(outChannels, 8);
    const int in = areStereoPairs ? 2 : std::min(inChannels, 8);
    for (const Gain &entry : kDefaultGains[out - 2][in - 1])
    {
        const int row = channelOf(entry.out, out);
        const int column = channelOf(entry.in, in);
        if (row < 0 || column < 0)
            continue;
        float *const gains = kernelMatrix + row * kKernelStride;
        for (int channel = column;
             channel < (areStereoPairs ? std::min(inChannels, ZIRK_MAX_CHANNEL_WIDTH) : column + 1); channel += 2)
            gains[channel] = entry.gain * gain;
    }
    if (inChannels == 12)
        for (int row = 0; row < out; ++row)
            for (const auto [height, speakerBelow] : kHeights)
                kernelMatrix[row * kKernelStride + height] = kernelMatrix[row * kKernelStride + speakerBelow];
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::calculateDefaultMixMatrix(ZIRK_SPEAKERMODE outmode, int inchannels, int channelorder, float *matrix,
                                            int *columns, float frontLeft, float frontRight, float center, float lfe,
                                            float surroundLeft, float surroundRight, float backLeft, float backRight)
{
    // The levels of the speakers, followed by the kSideLevel and the kFrontPlusCentre level of each side.
    float levels[12] = {frontLeft, frontRight, center, lfe, surroundLeft, surroundRight, backLeft, backRight};
    *columns = 0;
    const OutputRoutes output = routesTo(outmode);
    if (!output.rows || inchannels < 1)
        return ZIRK_OK;
    const int gainCount = output.rows * inchannels;
    // Sets the gain from every `step`-th input, from `firstInput` on, to the output `row`.
    const auto fillRow = [&](int row, int firstInput, int step, float gain)
    {
        for (int in = firstInput; in < inchannels; in += step)
            matrix[row * inchannels + in] = gain;
    };

    if (output.rows > 1 && channelorder == kOrderAllMono)
    {
        // Plays all channels in the centre, or equally on both front speakers if there is no centre speaker.
        std::fill_n(matrix, gainCount, 0.0f);
        if (output.rows > 4)
            fillRow(C, 0, 1, levels[C]);
        else
            for (const int row : {FL, FR})
                fillRow(row, 0, 1, 0.707f * levels[C]);
        *columns = inchannels;
        return ZIRK_OK;
    }
    const bool areStereoPairs = inchannels > 8 && inchannels != 12;
    if (output.rows > 1 && (channelorder == kOrderAllStereo || areStereoPairs))
    {
        std::fill_n(matrix, gainCount, 0.0f);
        fillRow(0, 0, 2, levels[FL]);
        fillRow(1, 1, 2, levels[FR]);
        *columns = inchannels;
        return ZIRK_OK;
    }
    for (const int side : {FL, FR})
    {
        const float front = levels[side], centre = levels[C], surround = levels[SL + side];
        levels[kSideLevel + side] = std::sqrt(front * front + 0.5f * centre * centre + 0.25f * surround * surround);
        levels[kFrontPlusCentre + side] = front + centre;
    }
    // Mono to mono: a sound that is panned to one side must be as loud as in the middle.
    if (output.rows == 1 && inchannels == 1)
    {
        const float left = levels[kSideLevel], right = levels[kSideLevel + 1];
        levels[kSideLevel] = levels[kSideLevel + 1] = std::sqrt(0.5f * (left * left + right * right));
    }

    std::fill_n(matrix, gainCount, 0.0f);
    // Sets the gain between two speakers, if both have a channel here.
    const auto setGain = [&](int out, int in, int levelIndex, float factor)
    {
        // If there is only one channel, all speakers use channel 0.
        const int row = output.rows == 1 ? 0 : channelOf(Speaker(out), std::min(output.rows, 8));
        const int column = inchannels == 1 ? 0 : channelOf(Speaker(in), std::min(inchannels, 8));
        if (row < 0 || column < 0)
            return;
        matrix[row * inchannels + column] = factor * levels[levelIndex];
    };
    for (const Route &route : output.routes[routeIndex(inchannels)])
    {
        setGain(mirrored(route.out), mirrored(route.in), mirrored(route.levelIndex), route.factor);
        setGain(route.out, route.in, route.levelIndex, route.factor);
    }
    *columns = inchannels;
    return ZIRK_OK;
}
