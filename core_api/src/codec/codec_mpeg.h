// MPEG audio files, layers II and III: a sequence of frames, alone or inside a RIFF/WAVE file. In this codec, a frame
// is always an MPEG frame: 1152 or 576 samples of each channel. The codec also decodes the MPEG data of sample banks,
// and compressed samples while they play.
//
// Not every MPEG file states its number of frames. For a file that is loaded completely, the codec counts the frames
// when it opens the file, and stores the positions of some of them in a seek table. For a stream that does not state
// its length, the codec estimates the length, and calculates seek positions from the bit rate. The calculated positions
// are exact if the bit rate is constant.
//
// In layer III, the data of a frame may begin in earlier frames: in the bit reservoir. So a seek starts to read some
// frames before its target.
//
// A frame has one or two channels. Sounds with more channels are stored as pairs of channels, each pair with its own
// frames: one frame of each pair, in turn.
#pragma once
#include "codec/codec.h"
#include "codec/mpeg_frame.h"
#include "codec/riff_wave.h"

class MPEGDecoder;

class CodecMPEG final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT soundCreateInternal(int subsound, ZIRK_SOUND *sound);
    ZIRK_RESULT resetInternal();
    // getContextInfo() returns how much memory decoding needs. bindInternal() gives this codec the memory, and prepares
    // it to decode the data of `source`, the codec that has opened the file. `source` is this codec itself, or, for
    // compressed samples and sample banks, another one.
    static ZIRK_RESULT getContextInfo(ZIRK_CODEC_STATE *codec, int channels, CodecContextInfo *info);
    ZIRK_RESULT bindInternal(int channels, int frequency, int subsound, void *memory, Codec *source);
    ZIRK_RESULT unbindInternal();

private:
    struct ChannelPair;

    ZIRK_RESULT findDataInWave();
    ZIRK_RESULT findFirstFrame(uint32_t maxBytes);
    ZIRK_RESULT readXingRecord(uint32_t *statedFrames);
    // `statedFrames` is the number of frames from the Xing record; 0 if the file doesn't state it.
    bool shouldCountFrames(ZIRK_MODE mode, uint32_t statedFrames);
    ZIRK_RESULT findLength(bool shouldCount, uint32_t statedFrames);

    ZIRK_RESULT readFrameOfEachPair(void *buffer, bool shouldDecode, uint32_t *samplesRead);
    ZIRK_RESULT readExactly(void *buffer, uint32_t size);
    // `position` counts from the start of the data. Returns ZIRK_ERR_FORMAT when no frame begins there.
    ZIRK_RESULT readHeaderAt(uint32_t position, MPEGHeader *header);
    ZIRK_RESULT skipToFrame(uint32_t *skipped, uint32_t maxBytes);
    ZIRK_RESULT findNextFrame(ChannelPair &pair, int channels, MPEGHeader *header);
    bool isFollowedByFrame(const MPEGHeader &header, uint32_t storedSize);
    // Returns the bytes that a frame takes up in the data, with the padding that sample banks add. `previous` is the
    // stored size of the last frame of the same pair of channels. With several pairs, the stored size never decreases.
    uint32_t getStoredBytes(const MPEGHeader &header, uint32_t previous) const;

    // A position in the sequence of frames, for functions that read only the headers. With several pairs of channels,
    // the frames of all pairs for the same moment count as one frame.
    struct FrameCursor
    {
        uint32_t frame = 0;    // index of the next frame
        uint32_t position = 0; // its position, from the start of the data
        // Bytes of audio data in the frames since the last seek table entry. With several pairs of channels, the pair
        // with the fewest bytes counts.
        uint32_t reservoirBytes = 0;
    };
    ZIRK_RESULT moveToNextFrame(FrameCursor *cursor);
    FrameCursor moveToSeekEntry(const DynamicArray<uint32_t> &table, uint32_t entry);
    // Extends mOwnSeekTable up to `frame` or to the end of the data. `numFrames` gets the number of frames up to this
    // position.
    ZIRK_RESULT extendSeekTable(uint32_t frame, uint32_t *numFrames);
    FrameCursor findSeekStart(uint32_t frame);
    uint32_t estimateFramePosition(uint32_t frame);
    uint32_t valuesPerSeekEntry() const { return 2 + numPairs(); }

    uint32_t numPairs() const { return uint32_t(waveformat->channels + 1) / 2; }
    int channelsOfPair(uint32_t pair) const { return std::min(waveformat->channels - 2 * int(pair), 2); }

    ChannelPair *mPairs = nullptr;    // one decoder for each pair of channels
    uint32_t mPairCapacity = 0;       // number of pairs for which mPairs has memory
    MPEGHeader mFirstHeader;          // header of the first frame
    uint8_t mLayer = 0;               // layer of all frames; 0 until the first one was read
    bool mHasVariableBitRate = false; // a frame had another bit rate than the first frame
    bool mHasTableOfContents = false; // the Xing record contains a table of contents
    // The table of contents: element n is the position after n percent of the playing time, in 256ths of the data.
    uint8_t mTableOfContents[100] = {};
    // The seek table has an entry for each 16th frame except frame 0. An entry consists of the frame's position, the
    // number of bytes of audio data in the 16 frames before it, and the stored size of the last frame of each pair of
    // channels. The size of the next frame can depend on this stored size: see getStoredBytes().
    DynamicArray<uint32_t> mOwnSeekTable;
    bool mIsSeekTableComplete = false;
    // The seek table in use: mOwnSeekTable, or the table of the codec that has opened the file.
    const DynamicArray<uint32_t> *mSeekTable = nullptr;
    RiffWave mWave; // the chunks of a RIFF/WAVE file; empty if the MPEG data are not inside one
};
