// Decodes the audio packets of Vorbis streams with blocks of 256 and 2048 samples, as sample banks have them: without a
// container, from a setup that many decoders share. All of its memory is one block of the caller's.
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
    // As if no packet had come yet.
    void restart();

    // False for what is no audio packet.
    bool decode(const void *packet, uint32_t length);
    // Counts a packet with a block of this size and leaves the work out: neither its samples nor those of the next
    // packet are to be used.
    void pass(uint32_t blockSize);
    // Samples of the block that a packet holds; 0 when it holds none. Its first 4 bytes are enough.
    static uint32_t blockSize(const VorbisSetup &setup, const void *packet, uint32_t length);

    // Frames that are decoded and not taken yet.
    uint32_t available() const { return mAvailable - mTaken; }
    // At most so many; a null buffer skips them.
    void take(float *frames, uint32_t count);

private:
    static constexpr int kOverlapSize = 512;
    static constexpr int kWorkSize = 1024;

    void begin(bool longBlock);
    void overlap(int channel);

    float *overlapOf(int channel) const { return mOverlap + channel * kOverlapSize; }
    float *workOf(int channel) const { return mWork + channel * kWorkSize; }
    // Values that a block comes from: half of its samples.
    static int valuesIn(bool longBlock) { return longBlock ? 1024 : 128; }

    const VorbisSetup *mSetup;
    float *mOverlap; // the half of the last block that the next one still needs, for each channel
    float *mWork;
    int mChannels;
    bool mStarted;      // a packet has come
    bool mPreviousLong; // the block before, and the current one
    bool mCurrentLong;
    uint32_t mAvailable;
    uint32_t mTaken;
};
