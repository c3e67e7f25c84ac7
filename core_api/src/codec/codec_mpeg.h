// MPEG audio files, layers II and III: frames one behind the other, bare or in a RIFF/WAVE wrapper. It also decodes the
// MPEG data of sample banks, and compressed samples while they play.
//
// Nothing in such a file says where a frame is. A seek counts the frames of what is in memory, looks into the table
// that ZIRK_ACCURATE_LENGTH has made, or computes the place, which is exact for a constant bit rate. Then it decodes
// the frames before, since a frame continues what they began.
#pragma once
#include "codec/codec.h"
#include "codec/mpeg_frame.h"
#include "codec/riff_wave.h"

class MPEGDecoder;

class CodecMPEG final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

private:
    struct Pair;

    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT soundCreateInternal(int subsound, ZIRK_SOUND *sound);
    ZIRK_RESULT resetInternal();
    static ZIRK_RESULT getContextInfo(ZIRK_CODEC_STATE *codec, int channels, CodecContextInfo *info);
    ZIRK_RESULT bindInternal(int channels, int frequency, int subsound, void *memory, Codec *source);
    ZIRK_RESULT unbindInternal();

    ZIRK_RESULT openWrapper();
    ZIRK_RESULT findFirstFrame(uint32_t candidates);
    ZIRK_RESULT readContents(uint32_t *numFrames);
    ZIRK_RESULT findLength(bool exactly, uint32_t numFrames);

    ZIRK_RESULT readExactly(void *buffer, uint32_t size);
    // `position` counts from the start of the data. ZIRK_ERR_FORMAT when there is no frame.
    ZIRK_RESULT readHeaderAt(uint32_t position, MPEGHeader *header);
    ZIRK_RESULT passOther(uint32_t *passed);
    ZIRK_RESULT nextFrame(const Pair &pair, int channels, MPEGHeader *header);
    bool isFollowed(const MPEGHeader &header, uint32_t stored);
    uint32_t storedBytes(const MPEGHeader &header, uint32_t previous) const;

    // Passes `most` frames from the start of the data, if there are as many.
    ZIRK_RESULT passFrames(uint32_t most, DynamicArray<uint32_t> *offsets, uint32_t *end);
    ZIRK_RESULT findOffset(uint32_t frame, uint32_t *offset);

    uint32_t numPairs() const { return uint32_t(waveformat->channels + 1) / 2; }
    int pairChannels(uint32_t pair) const { return std::min(waveformat->channels - 2 * int(pair), 2); }

    Pair *mPairs = nullptr; // of channels: each has frames of its own, which take turns
    uint32_t mNumPairs = 0; // that there is memory for
    MPEGHeader mFirst;      // the first frame's
    uint8_t mLayer = 0;     // all frames are of the same; 0: not known yet
    bool mHasContents = false;
    uint8_t mContents[100] = {};                      // where each hundredth of the time begins, in 256ths of the data
    DynamicArray<uint32_t> mOwnOffsets;               // of all frames, when the length had to be exact
    const DynamicArray<uint32_t> *mOffsets = nullptr; // those, or the ones of the codec that this one decodes for
    RiffWave mWave;
};
