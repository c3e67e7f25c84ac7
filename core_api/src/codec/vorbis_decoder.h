// Decodes the audio packets of Vorbis streams with blocks of 256 and 2048 samples, as sample banks have them: without a
// container, and with a setup that many decoders share. The caller provides all memory in one block.
//
//     VorbisDecoder decoder;
//     decoder.init(setup, channels, memory);     // VorbisDecoder::memorySize(channels) bytes
//     decoder.decode(packet, length);            // the first packet after a restart gives no samples yet
//     decoder.take(buffer, decoder.available());
#pragma once
#include "codec/vorbis_setup.h"

class VorbisDecoder
{
public:
    static constexpr uint32_t memorySize(int channels)
    {
        return uint32_t(channels) * (kOverlapSize + kWorkSize) * sizeof(float);
    }

    // `memory` is zeroed and aligned to 16 bytes.
    void init(const VorbisSetup *setup, int channels, float *memory);
    // Returns to the state before the first packet.
    void restart();

    // False when the packet holds no audio.
    bool decode(const void *packet, uint32_t length);
    // Skips a packet whose block has this size, without decoding it. The caller must drop the samples that come for
    // this packet and for the next one: they are not valid.
    void skip(uint32_t blockSize);
    // The number of samples in the packet's block; 0 when it holds no audio. The first 4 bytes of the packet are
    // enough.
    static uint32_t blockSize(const VorbisSetup &setup, const void *packet, uint32_t length);

    // Decoded frames that were not taken yet.
    uint32_t available() const { return mAvailable - mTaken; }
    // Takes at most `count` frames; a null buffer skips them.
    void take(float *frames, uint32_t count);

private:
    static constexpr int kOverlapSize = 512;
    static constexpr int kWorkSize = 1024;

    void begin(bool longBlock);
    void overlap(int channel);

    float *overlapOf(int channel) const { return mOverlap + channel * kOverlapSize; }
    float *workOf(int channel) const { return mWork + channel * kWorkSize; }
    // Frequency values of a block: half as many as it has samples.
    static int valuesIn(bool longBlock) { return longBlock ? 1024 : 128; }

    const VorbisSetup *mSetup;
    float *mOverlap; // for each channel the half of the last block that the next block overlaps
    float *mWork;
    int mChannels;
    bool mStarted;      // true once a packet was decoded or skipped
    bool mPreviousLong; // true when the previous block was long; mCurrentLong: the current one
    bool mCurrentLong;
    uint32_t mAvailable;
    uint32_t mTaken;
};
