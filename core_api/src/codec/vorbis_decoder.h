// Decodes the Vorbis packets of sample banks. These packets are not in an Ogg container, and their blocks always have
// 256 or 2048 samples. Many decoders share one setup. The caller provides all memory in one block.
//
//     VorbisDecoder decoder;
//     decoder.init(setup, channels, memory);     // VorbisDecoder::memorySize(channels) bytes
//     decoder.decode(packet, length);            // the first packet after a restart gives no samples yet
//     decoder.readFrames(buffer, decoder.available());
#pragma once
#include "codec/vorbis_setup.h"

class VorbisDecoder
{
public:
    static constexpr uint32_t memorySize(int channels)
    {
        return uint32_t(channels) * (kOverlapSize + kCurrentBlockSize) * sizeof(float);
    }

    // `memory` must be zeroed and aligned to 16 bytes.
    void init(const VorbisSetup *setup, int channels, float *memory);
    // Returns to the state before the first packet.
    void restart();

    // Decodes the next packet. Returns false when the packet contains no audio.
    bool decode(const void *packet, uint32_t length);
    // Skips a packet with this block size, without decoding it. Afterwards, available() returns the same number as
    // after decode(), but the samples of the skipped packet and of the next packet are not valid. The caller must drop
    // them.
    void skip(uint32_t blockSize);
    // Returns the number of samples in the packet's block, or 0 when the packet contains no audio. The first 4 bytes of
    // the packet are enough.
    static uint32_t blockSize(const VorbisSetup &setup, const void *packet, uint32_t length);

    // The number of decoded frames that were not read yet.
    uint32_t available() const { return mAvailable - mFramesRead; }
    // Reads at most `count` decoded frames. If `frames` is null, skips them.
    void readFrames(float *frames, uint32_t count);

private:
    static constexpr int kOverlapSize = 512;       // number of floats for each channel in mOverlap
    static constexpr int kCurrentBlockSize = 1024; // number of floats for each channel in mCurrentBlocks

    // Updates the state for a new packet, which is then decoded or skipped.
    void beginBlock(bool isLong);
    void overlapBlocks(int channel);

    float *overlapOf(int channel) const { return mOverlap + channel * kOverlapSize; }
    float *currentBlockOf(int channel) const { return mCurrentBlocks + channel * kCurrentBlockSize; }
    // The number of frequency values in a block: half its number of samples.
    static int valuesIn(bool isLong) { return isLong ? 1024 : 128; }

    const VorbisSetup *mSetup;
    float *mOverlap;       // the parts of the previous block that overlap the current block, one for each channel
    float *mCurrentBlocks; // one for each channel: its frequency values, which decode() replaces by its samples
    int mChannels;
    bool mHasStarted;     // true once a packet was decoded or skipped
    bool mIsPreviousLong; // whether the previous block was long
    bool mIsCurrentLong;
    uint32_t mAvailable;  // number of frames that the last packet has completed
    uint32_t mFramesRead; // how many of these frames were read
};
