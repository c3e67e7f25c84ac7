// MPEG audio files, layers II and III: a sequence of frames, alone or inside a RIFF/WAVE file. The codec also decodes
// the MPEG data of sample banks, and compressed samples while they play.
//
// Such a file need not state how many frames it has or where they begin. If it is loaded completely, its frames are
// counted when it is opened, and the positions of some are kept for seeks. If it is a stream without this information,
// its length is an estimate, and a seek computes the position from the bit rate. That is exact as long as the bit rate
// is constant. A seek starts some frames before its target, because decoding a frame needs data of earlier frames.
#pragma once
#include "codec/codec.h"
#include "codec/mpeg_frame.h"
#include "codec/riff_wave.h"

class MPEGDecoder;

class CodecMPEG final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT soundCreateInternal(int subsound, ZIRK_SOUND *sound);
    ZIRK_RESULT resetInternal();
    static ZIRK_RESULT getContextInfo(ZIRK_CODEC_STATE *codec, int channels, CodecContextInfo *info);
    ZIRK_RESULT bindInternal(int channels, int frequency, int subsound, void *memory, Codec *source);
    ZIRK_RESULT unbindInternal();

private:
    struct Pair;

    ZIRK_RESULT openWrapper();
    ZIRK_RESULT findFirstFrame(uint32_t candidates);
    ZIRK_RESULT readXingRecord(uint32_t *numFrames);
    bool shouldCountFrames(ZIRK_MODE mode, uint32_t numFrames);
    ZIRK_RESULT findLength(bool exactly, uint32_t numFrames);

    ZIRK_RESULT readFrames(void *buffer, bool decodes, uint32_t *samplesRead);
    ZIRK_RESULT readExactly(void *buffer, uint32_t size);
    // `position` counts from the start of the data. ZIRK_ERR_FORMAT when no frame begins there.
    ZIRK_RESULT readHeaderAt(uint32_t position, MPEGHeader *header);
    ZIRK_RESULT skipToFrame(uint32_t *skipped, uint32_t most);
    ZIRK_RESULT nextFrame(Pair &pair, int channels, MPEGHeader *header);
    bool isFrameFollowed(const MPEGHeader &header, uint32_t stored);
    uint32_t storedBytes(const MPEGHeader &header, uint32_t previous) const;

    // Moves along the frames and reads only their headers. Each step passes one frame for each pair of channels.
    struct Walk
    {
        uint32_t frame = 0;     // index of the next frame
        uint32_t position = 0;  // its position, from the start of the data
        uint32_t mainBytes = 0; // bytes that the frames since the last table entry add to the bit reservoir
    };
    ZIRK_RESULT stepToNextFrame(Walk *walk);
    Walk walkFrom(const DynamicArray<uint32_t> &table, uint32_t entry);
    // Extends the seek table mOwnSeekTable up to `frame` or the end of the data. `numFrames` gets the number of frames
    // up to there.
    ZIRK_RESULT extendSeekTable(uint32_t frame, uint32_t *numFrames);
    Walk findStart(uint32_t frame);
    uint32_t estimateOffset(uint32_t frame);
    uint32_t seekEntrySize() const { return 2 + numPairs(); }

    uint32_t numPairs() const { return uint32_t(waveformat->channels + 1) / 2; }
    int pairChannels(uint32_t pair) const { return std::min(waveformat->channels - 2 * int(pair), 2); }

    Pair *mPairs = nullptr;   // one decoder for each pair of channels; the pairs' frames alternate in the file
    uint32_t mNumPairs = 0;   // pairs that mPairs has memory for
    MPEGHeader mFirst;        // header of the first frame
    uint8_t mLayer = 0;       // layer of all frames; 0 until the first one was read
    bool mIsVariable = false; // the bit rate is variable: a frame had another bit rate than the first
    bool mHasTableOfContents = false;
    uint8_t mTableOfContents[100] = {}; // where each percent of the time begins, in 256ths of the data
    // The seek table. It has an entry for every 16th frame but the first: the frame's position, the bytes that the 16
    // frames before it add to the bit reservoir, and the stored size of the last frame of each pair of channels.
    DynamicArray<uint32_t> mOwnSeekTable;
    bool mIsSeekTableComplete = false;
    const DynamicArray<uint32_t> *mSeekTable = nullptr; // the seek table in use: mOwnSeekTable or the source codec's
    RiffWave mWave;
};
