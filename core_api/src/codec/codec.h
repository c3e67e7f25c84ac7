// A codec reads one format. It is a record of callbacks (ZIRK_CODEC_DESCRIPTION), built in or a plugin's, and an object
// that they work on. The engine tries the registered codecs in turn until one opens the data; then it reads, seeks and
// asks through the operations here, which add to what the callbacks do: block-wise decoding, time units, tags.
//
//     class CodecWav : public Codec { ... };   // its callbacks are methods: describe() in codec/describe.h
#pragma once
#include "codec/metadata.h"
#include "runtime/memory.h"
#include "zirk_codec.h"

class File;
class SystemCore;
class Codec;

// Which decoder plays the data while it is compressed: the type of its pool.
enum CodecKind : uint32_t
{
    CODEC_KIND_PCM = 0,
    CODEC_KIND_ADPCM = 1, // of the WAV codec
    CODEC_KIND_MPEG = 2,
    CODEC_KIND_VORBIS = 4, // of sample banks
    CODEC_KIND_ZADPCM = 6
};

// What a pooled decoder needs. `codec` may be null: then the most that any data needs.
struct CodecContextInfo
{
    uint32_t size = 0;        // bytes of memory for each decoder
    uint32_t blockLength = 0; // samples decoded at once; below 2: a mixer block; kNoBlock: no buffer
    ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCM16;
    uint32_t memoryType = 0;

    static constexpr uint32_t kNoBlock = 0xFFFFFFFF;
};

// The whole record of a codec: the public part and what the engine's own codecs add.
struct ZIRK_CODEC_DESCRIPTION_EX : ZIRK_CODEC_DESCRIPTION
{
    ZIRK_SOUND_TYPE mType = ZIRK_SOUND_TYPE_UNKNOWN;
    uint32_t mSize = 0;       // bytes of its object
    void *mLibrary = nullptr; // the plugin's
    uint32_t mHandle = 0;     // the plugin's
    CodecKind mKind = CODEC_KIND_PCM;
    Codec *(*construct)(void *memory) = nullptr; // null: a plain Codec

    ZIRK_RESULT (*reset)(Codec *codec) = nullptr; // forgets the decoder's past, for a seek
    ZIRK_RESULT (*canpoint)(Codec *codec) = nullptr;
    ZIRK_RESULT (*getmusicnumchannels)(Codec *codec, int *count) = nullptr;
    ZIRK_RESULT (*setmusicchannelvolume)(Codec *codec, int channel, float volume) = nullptr;
    ZIRK_RESULT (*getmusicchannelvolume)(Codec *codec, int channel, float *volume) = nullptr;
    ZIRK_RESULT (*modulecallback)(Codec *codec, void *argument) = nullptr;
    ZIRK_RESULT (*setmusicspeed)(Codec *codec, float speed) = nullptr;
    ZIRK_RESULT (*getmusicspeed)(Codec *codec, float *speed) = nullptr;
    // The set-up data of a subsound, for the decoder inside.
    ZIRK_RESULT (*getmetadata)(Codec *codec, int subsound, const void **data, uint32_t *length) = nullptr;
    ZIRK_RESULT (*getcontextinfo)(Codec *codec, int channels, CodecContextInfo *info) = nullptr;
    // Attaches a decoder to the data of `source`; `memory` is what getcontextinfo asked for.
    ZIRK_RESULT (*bind)(Codec *codec, int channels, int frequency, int subsound, void *memory, Codec *source) = nullptr;
    ZIRK_RESULT (*unbind)(Codec *codec) = nullptr;
};

class Codec : public ZIRK_CODEC_STATE
{
public:
    enum Flag : uint32_t
    {
        LENGTH_EXACT = 0x1,
        BANK_DATA = 0x2,
        MPEG_VERIFY_NEXT_FRAME = 0x4,
        POOLED = 0x100, // decodes for a pool: its data is in the engine's form already
        BOUND = 0x200,  // bind was called
        NO_FILE = 0x400 // reads no file
    };

    // Makes the codec's object in zeroed memory of objectSize() bytes.
    static Codec *construct(void *memory, const ZIRK_CODEC_DESCRIPTION_EX &description, SystemCore *system);
    static uint32_t objectSize(const ZIRK_CODEC_DESCRIPTION_EX &description);

    // Frames in the format of getwaveformat; a null buffer skips them. ZIRK_ERR_FILE_EOF at the end.
    ZIRK_RESULT read(void *buffer, uint32_t samples, uint32_t *samplesRead);
    // A subsound below 0 is the current one.
    ZIRK_RESULT setPosition(int subsound, uint32_t position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getLength(uint32_t *length, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getWaveFormat(int index, ZIRK_CODEC_WAVEFORMAT *format);
    // Before a seek: no frame of the past may be heard.
    ZIRK_RESULT reset();
    // Detaches the decoder from the data that it was bound to.
    ZIRK_RESULT unbind();
    // Closes all that belongs to it, its file too.
    ZIRK_RESULT release(bool freeObject);

    ZIRK_RESULT metaData(ZIRK_TAGTYPE type, const char *name, const void *data, uint32_t length,
                         ZIRK_TAGDATATYPE dataType, bool unique);
    // Takes over the tags that its file has now: a network stream's titles.
    ZIRK_RESULT getMetadataFromFile();
    static ZIRK_RESULT defaultGetWaveFormat(ZIRK_CODEC_STATE *codec, int index, ZIRK_CODEC_WAVEFORMAT *format);

    // Decode in blocks of `samples` frames of at most `channels` channels.
    ZIRK_RESULT allocateStaging(uint32_t samples, int channels, ZIRK_SOUND_FORMAT format);

    bool has(Flag flag) const { return mFlags & flag; }

    ZIRK_CODEC_DESCRIPTION_EX mDescription;
    SystemCore *mSystem = nullptr;
    ZIRK_SOUND_TYPE mType = ZIRK_SOUND_TYPE_UNKNOWN; // written by open
    uint32_t mFlags = 0;
    uint32_t mMode = 0;       // of the sound
    uint32_t mModeGiven = 0;  // as the host gave it
    uint32_t mDataOffset = 0; // of the first audio byte in the file
    int mSubSoundIndex = 0;   // the current one
    File *mFile = nullptr;
    Codec *mDecoder = nullptr; // decodes the data of a container
    Owned<Metadata> mTags;
    OwnedArray<uint8_t> mContext; // what bind gets

private:
    ZIRK_RESULT fillStaging();
    void emptyStaging() { mStagingRead = mStagingValid = 0; }

    OwnedArray<uint8_t> mStaging; // one decoded block
    uint32_t mStagingLength = 0;  // samples, as the next two
    uint32_t mStagingRead = 0;
    uint32_t mStagingValid = 0;
};

// Bytes of one sample; 0 for compressed formats.
constexpr uint32_t bytesPerSample(ZIRK_SOUND_FORMAT format)
{
    constexpr uint8_t bytes[] = {0, 1, 2, 3, 4, 4};
    return uint32_t(format) < sizeof(bytes) ? bytes[format] : 0;
}
