// MPEG audio files, layers II and III: frames one behind the other, bare or in a RIFF/WAVE wrapper. It also decodes the
// MPEG data of sample banks, and compressed samples while they play.
//
// Nothing in such a file says how many frames there are, or where. What is read whole is counted when it is opened, and
// the places of some frames are kept for seeks. A stream from a file that says nothing has a length that is a guess,
// and computes the place, which is exact for a constant bit rate. A seek begins with frames before the one that is
// wanted, since that continues what they began.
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
    ZIRK_RESULT readContents(uint32_t *numFrames);
    bool isToBeCounted(ZIRK_MODE mode, uint32_t numFrames);
    ZIRK_RESULT findLength(bool exactly, uint32_t numFrames);

    ZIRK_RESULT readFrames(void *buffer, bool decodes, uint32_t *samplesRead);
    ZIRK_RESULT readExactly(void *buffer, uint32_t size);
    // `position` counts from the start of the data. ZIRK_ERR_FORMAT when there is no frame.
    ZIRK_RESULT readHeaderAt(uint32_t position, MPEGHeader *header);
    ZIRK_RESULT passOther(uint32_t *passed, uint32_t most);
    ZIRK_RESULT nextFrame(Pair &pair, int channels, MPEGHeader *header);
    bool isFollowed(const MPEGHeader &header, uint32_t stored);
    uint32_t storedBytes(const MPEGHeader &header, uint32_t previous) const;

    // Goes from frame to frame without reading more than headers. A step is a frame for each pair of channels.
    struct Walk
    {
        uint32_t frame = 0;     // the next one
        uint32_t position = 0;  // from the start of the data
        uint32_t mainBytes = 0; // that the frames since the last place add to the reservoir
    };
    ZIRK_RESULT passFrame(Walk *walk);
    Walk walkFrom(const DynamicArray<uint32_t> &places, uint32_t place);
    // Goes on with the table up to that frame or the end. `numFrames` are known then.
    ZIRK_RESULT extendPlaces(uint32_t frame, uint32_t *numFrames);
    Walk findStart(uint32_t frame);
    uint32_t guessOffset(uint32_t frame);
    uint32_t placeSize() const { return 2 + numPairs(); }

    uint32_t numPairs() const { return uint32_t(waveformat->channels + 1) / 2; }
    int pairChannels(uint32_t pair) const { return std::min(waveformat->channels - 2 * int(pair), 2); }

    Pair *mPairs = nullptr;   // of channels: each has frames of its own, which take turns
    uint32_t mNumPairs = 0;   // that there is memory for
    MPEGHeader mFirst;        // the first frame's
    uint8_t mLayer = 0;       // all frames are of the same; 0: not known yet
    bool mIsVariable = false; // frames of another bit rate than the first have come
    bool mHasContents = false;
    uint8_t mContents[100] = {}; // where each hundredth of the time begins, in 256ths of the data
    // For every 16th frame but the first: its position, what the 16 before it add to the reservoir, and the bytes that
    // the last one of each pair of channels took.
    DynamicArray<uint32_t> mOwnPlaces;
    bool mIsCounted = false;                         // they reach to the end
    const DynamicArray<uint32_t> *mPlaces = nullptr; // those, or the ones of the codec that this one decodes for
    RiffWave mWave;
};
