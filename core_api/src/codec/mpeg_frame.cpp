#include "codec/mpeg_frame.h"
#include "codec/bytes.h"

// Sampling rates by MPEGHeader::rateIndex.
static constexpr int kMPEGFrequencies[9] = {44100, 48000, 32000, 22050, 24000, 16000, 11025, 12000, 8000};
// Bit rates by their code in the header: for layer II, for layer III, and for both layers at low sampling rates.
static constexpr uint16_t kKbps[3][15] = {{0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},
                                          {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},
                                          {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160}};

bool MPEGHeader::read(const uint8_t *bytes, bool isBankData)
{
    constexpr uint32_t kSync = 0xFFE00000;
    const uint32_t bits = uint32_t(bigEndian<4>(bytes));
    const uint32_t version = bits >> 19 & 3; // 0: MPEG-2.5, 2: MPEG-2, 3: MPEG-1
    const uint32_t rateCode = bits >> 10 & 3;
    const uint32_t kbpsCode = bits >> 12 & 15;
    layer = uint8_t(4 - (bits >> 17 & 3));
    if ((bits & kSync) != kSync || version == 1 || (layer != 2 && layer != 3) || rateCode == 3 || kbpsCode == 0 ||
        kbpsCode == 15)
        return false;

    rateIndex = uint8_t(rateCode + (version == 3 ? 0 : version == 2 ? 3 : 6));
    mode = Mode(bits >> 6 & 3);
    modeExtension = bits >> 4 & 3;
    channels = mode == MONO ? 1 : 2;
    hasCRC = !(bits >> 16 & 1);
    kbps = kKbps[isLowSampleRate() ? 2 : layer - 2][kbpsCode];
    frequency = kMPEGFrequencies[rateIndex];
    if (layer == 2)
    {
        if (modeExtension && mode != JOINT_STEREO)
            return false;
        // The standard forbids some combinations of bit rate and channels in MPEG-1, layer II.
        const bool isOnlyForMono = kbps == 32 || kbps == 48 || kbps == 56 || kbps == 80;
        if (!isBankData && !isLowSampleRate() && (mode == MONO ? kbps >= 224 : isOnlyForMono))
            return false;
    }
    const uint32_t wholeFrameBytes = uint32_t(bytesOfFrames(1)) + (bits >> 9 & 1);
    bodyBytes = wholeFrameBytes - kBytes;
    return bodyBytes >= kMinBodyBytes && bodyBytes <= kMaxBodyBytes;
}
