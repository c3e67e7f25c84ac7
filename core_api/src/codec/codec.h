// A codec reads one file format. It consists of a record of callbacks (ZIRK_CODEC_DESCRIPTION), built in or from a
// plugin, and of an object with the codec's state. The engine tries the registered codecs in turn until one can open
// the file. Then the engine calls the methods of Codec. These methods call the callbacks, and do what all codecs need:
// decode in blocks, convert time units, collect tags.
//
// A container is a file with several subsounds. The codec for a container has a second codec, mDecoder, which decodes
// the subsounds.
//
//     class CodecWav : public Codec { ... };   // its callbacks are methods: see describeCodec below
#pragma once
#include "core/metadata.h"
#include "runtime/memory.h"
#include "runtime/relaxed.h"
#include "zirk_codec.h"

class File;
class SystemCore;
class Codec;

// What a decoder can decode. Samples that stay compressed in memory are decoded while they play, by decoders from a
// pool. There is a pool for each kind.
enum CodecKind : uint32_t
{
    CODEC_KIND_PCM = 0,   // uncompressed samples
    CODEC_KIND_ADPCM = 1, // IMA ADPCM, which the WAV codec decodes
    CODEC_KIND_MPEG = 2,
    CODEC_KIND_VORBIS = 4, // Vorbis as sample banks store it
    CODEC_KIND_ZADPCM = 6  // a 4-bit format that only sample banks use
};

// What a decoder needs to play compressed samples. getcontextinfo fills in this record for the data of its parameter
// `codec`. If `codec` is null, the record fits the most demanding data of this kind.
struct CodecContextInfo
{
    uint32_t size = 0;        // bytes of memory for each decoder
    uint32_t blockLength = 0; // frames that are always decoded together; 0 or 1: any number of frames
    ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCM16;
};

// The functions that create and destroy the object of a built-in codec.
struct CodecObjectFunctions
{
    Codec *(*construct)(void *memory);
    void *(*destroy)(Codec *codec); // returns the memory, which the caller frees
};

// The whole record of a codec: the public part, and what only built-in codecs fill in. A null callback means that the
// codec doesn't support the operation.
struct ZIRK_CODEC_DESCRIPTION_EX : ZIRK_CODEC_DESCRIPTION
{
    ZIRK_SOUND_TYPE mType = ZIRK_SOUND_TYPE_UNKNOWN;
    uint32_t mSize = 0;       // bytes of the codec's object
    void *mLibrary = nullptr; // shared library of a plugin
    uint32_t mHandle = 0;     // handle of a plugin
    CodecKind mKind = CODEC_KIND_PCM;
    const CodecObjectFunctions *mObjectFunctions = nullptr; // null for plugins, whose object is a plain Codec

    ZIRK_RESULT (*reset)(ZIRK_CODEC_STATE *codec) = nullptr; // clears the decoder's state before a seek
    // Succeeds when the samples can be played directly from the host's memory, without a copy (ZIRK_OPENMEMORY_POINT).
    ZIRK_RESULT (*canpoint)(ZIRK_CODEC_STATE *codec) = nullptr;
    ZIRK_RESULT (*getmusicnumchannels)(ZIRK_CODEC_STATE *codec, int *count) = nullptr;
    ZIRK_RESULT (*setmusicchannelvolume)(ZIRK_CODEC_STATE *codec, int channel, float volume) = nullptr;
    ZIRK_RESULT (*getmusicchannelvolume)(ZIRK_CODEC_STATE *codec, int channel, float *volume) = nullptr;
    ZIRK_RESULT (*modulecallback)(ZIRK_CODEC_STATE *codec, void *argument) = nullptr; // unused
    ZIRK_RESULT (*setmusicspeed)(ZIRK_CODEC_STATE *codec, float speed) = nullptr;
    ZIRK_RESULT (*getmusicspeed)(ZIRK_CODEC_STATE *codec, float *speed) = nullptr;
    // Gets the setup data that a container stores for the decoder of a subsound.
    ZIRK_RESULT (*getmetadata)(ZIRK_CODEC_STATE *codec, int subsound, const void **data, uint32_t *length) = nullptr;
    ZIRK_RESULT (*getcontextinfo)(ZIRK_CODEC_STATE *codec, int channels, CodecContextInfo *info) = nullptr;
    // Attaches a decoder to the data of `source`. `memory` has the size that getcontextinfo has returned.
    ZIRK_RESULT(*bind)
    (ZIRK_CODEC_STATE *codec, int channels, int frequency, int subsound, void *memory, Codec *source) = nullptr;
    ZIRK_RESULT (*unbind)(ZIRK_CODEC_STATE *codec) = nullptr;
};
static_assert(sizeof(ZIRK_CODEC_DESCRIPTION_EX) == 224);

class Codec : public ZIRK_CODEC_STATE
{
public:
    enum Flag : uint32_t
    {
        LENGTH_EXACT = 0x1,           // the length that the codec returns is exact, not an estimate
        BANK_DATA = 0x2,              // the data come from a sample bank
        MPEG_VERIFY_NEXT_FRAME = 0x4, // accept the next MPEG frame only if another frame follows it
        IN_MEMORY = 0x8,              // open() has loaded all data: a stream no longer needs the file
        // This is a decoder from a pool. It plays samples that are in memory. Their 8-bit PCM was already converted to
        // signed values.
        POOLED = 0x100,
        BOUND = 0x200 // the decoder is attached to a subsound: see bind()
    };

    Codec() : ZIRK_CODEC_STATE() {}

    // Creates a codec; release() closes and frees it.
    static ZIRK_RESULT create(const ZIRK_CODEC_DESCRIPTION_EX &description, SystemCore *system, Codec **codec);
    // Makes the codec's object in zeroed memory of objectSize() bytes.
    static Codec *construct(void *memory, const ZIRK_CODEC_DESCRIPTION_EX &description, SystemCore *system);
    static uint32_t objectSize(const ZIRK_CODEC_DESCRIPTION_EX &description);

    // Reads `samples` frames in the format that getWaveFormat gives; a null buffer skips them. Returns
    // ZIRK_ERR_FILE_EOF at the end of the sound.
    ZIRK_RESULT read(void *buffer, uint32_t samples, uint32_t *samplesRead);
    // Seeks. A `subsound` below 0 stands for the current subsound.
    ZIRK_RESULT setPosition(int subsound, uint32_t position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getLength(uint32_t *length, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getWaveFormat(int index, ZIRK_CODEC_WAVEFORMAT *format);
    // Clears the decoder's state and the staging buffer before a seek. Otherwise old frames would be heard after the
    // seek.
    ZIRK_RESULT reset();
    // bind() attaches this decoder to a subsound of `source`, unbind() detaches it.
    ZIRK_RESULT bind(Codec *source, int channels, int frequency, int subsound);
    ZIRK_RESULT unbind();
    // Frees the decoder and the buffers when no more data will be read. Tags and formats can still be used.
    void releaseBuffers();
    // Copies the data of the current subsound, because the host is about to free the memory that the codec reads from.
    ZIRK_RESULT copyHostMemory();
    // Closes the codec, its decoder and its file, and frees the object.
    ZIRK_RESULT release();

    // Adds a tag to the sound. With `isUnique`, this tag replaces the one with the same type and name.
    ZIRK_RESULT metaData(ZIRK_TAGTYPE type, const char *name, const void *data, uint32_t length,
                         ZIRK_TAGDATATYPE dataType, bool isUnique);
    // Adds the tags that the file has received since the last call, such as the song titles of a radio station.
    ZIRK_RESULT getMetadataFromFile();
    // The getwaveformat callback for codecs that don't set one: returns an element of `waveformat`.
    static ZIRK_RESULT defaultGetWaveFormat(ZIRK_CODEC_STATE *codec, int index, ZIRK_CODEC_WAVEFORMAT *format);

    // Logs that the file has another format: "'RIFF' ID check failed [....]", with the four bytes that were found
    // instead. `idSuffix` is the text after the id, such as " etc" when there are other valid ids.
    void logWrongId(const char *codec, const char *id, const char *idSuffix, const uint8_t *found) const;

    // Allocates mContext, the decoder's memory. bind() gives it to the decoder.
    ZIRK_RESULT allocateContext(uint32_t bytes);
    // Makes the codec decode in blocks of `samples` frames with at most `channels` channels. Allocates the staging
    // buffer, which holds one decoded block, unless the present one is large enough.
    ZIRK_RESULT allocateStaging(uint32_t samples, int channels, ZIRK_SOUND_FORMAT format);

    // Drops the rest of the block in the staging buffer.
    void clearStaging() { mStagingReadFrames = mStagingDecodedFrames = 0; }
    bool decodesInBlocks() const { return mStaging != nullptr; }

    bool has(Flag flag) const { return mFlags & flag; }

    ZIRK_CODEC_DESCRIPTION_EX mDescription = {};
    ZIRK_CODEC_WAVEFORMAT mWaveFormat = {}; // `waveformat` points here in codecs with one sound and in decoders
    SystemCore *mSystem = nullptr;
    ZIRK_SOUND_TYPE mType = ZIRK_SOUND_TYPE_UNKNOWN; // written by open
    uint32_t mFlags = 0;
    uint32_t mDataOffset = 0; // position of the first audio byte in the file
    int mSubSoundIndex = 0;   // the current subsound; -1 while a container's decoder is not bound to any subsound
    File *mFile = nullptr;
    Codec *mDecoder = nullptr; // decodes the subsounds of a container; null in other codecs
    Owned<Metadata> mTags;
    AlignedArray<uint8_t> mContext; // the decoder's memory: see allocateContext()

private:
    bool mHasBeenRead = false;      // true after the first read()
    AlignedArray<uint8_t> mStaging; // one decoded block
    uint64_t mStagingBytes = 0;
    uint32_t mStagingBlockFrames = 0;   // capacity of mStaging; in frames, like the next two
    uint32_t mStagingReadFrames = 0;    // how much of the decoded block was already read
    uint32_t mStagingDecodedFrames = 0; // length of the decoded block
};

// The functions of the engine that codecs may call: see codec_services.cpp.
extern const ZIRK_CODEC_STATE_FUNCTIONS kCodecServices;

// Turns a method of a codec class into a callback: `d.read = codecCallback<&CodecWav::readInternal>;`.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wnonnull" // g++ 12 for Arm warns where a codec has virtual methods
template <auto Method> struct CodecCallback;
template <class T, class... Arguments, ZIRK_RESULT (T::*Method)(Arguments...)> struct CodecCallback<Method>
{
    static ZIRK_RESULT call(ZIRK_CODEC_STATE *codec, Arguments... arguments)
    {
        return (static_cast<T *>(codec)->*Method)(arguments...);
    }
};
#pragma GCC diagnostic pop
template <auto Method> constexpr auto codecCallback = CodecCallback<Method>::call;

// Creates the record of callbacks for the codec class T. If T has a public method with one of the names below, this
// method becomes the callback.
template <class T> ZIRK_CODEC_DESCRIPTION_EX describeCodec(const char *name, ZIRK_SOUND_TYPE type, ZIRK_TIMEUNIT units)
{
    static constexpr CodecObjectFunctions objectFunctions = {[](void *memory) -> Codec * { return new (memory) T(); },
                                                             [](Codec *codec) -> void *
                                                             {
                                                                 T *const object = static_cast<T *>(codec);
                                                                 object->~T();
                                                                 return object;
                                                             }};
    ZIRK_CODEC_DESCRIPTION_EX description = {};
    description.apiversion = ZIRK_CODEC_PLUGIN_VERSION;
    description.name = name;
    description.version = 0x10100;
    description.timeunits = units;
    description.mType = type;
    description.mSize = sizeof(T);
    description.mObjectFunctions = &objectFunctions;

    if constexpr (requires { &T::openInternal; })
        description.open = codecCallback<&T::openInternal>;
    if constexpr (requires { &T::closeInternal; })
        description.close = codecCallback<&T::closeInternal>;
    if constexpr (requires { &T::readInternal; })
        description.read = codecCallback<&T::readInternal>;
    if constexpr (requires { &T::setPositionInternal; })
        description.setposition = codecCallback<&T::setPositionInternal>;
    if constexpr (requires { &T::getPositionInternal; })
        description.getposition = codecCallback<&T::getPositionInternal>;
    if constexpr (requires { &T::getLengthInternal; })
        description.getlength = codecCallback<&T::getLengthInternal>;
    if constexpr (requires { &T::soundCreateInternal; })
        description.soundcreate = codecCallback<&T::soundCreateInternal>;
    if constexpr (requires { &T::getWaveFormatInternal; })
        description.getwaveformat = codecCallback<&T::getWaveFormatInternal>;
    if constexpr (requires { &T::resetInternal; })
        description.reset = codecCallback<&T::resetInternal>;
    if constexpr (requires { &T::canPointInternal; })
        description.canpoint = codecCallback<&T::canPointInternal>;
    if constexpr (requires { &T::getMetaDataInternal; })
        description.getmetadata = codecCallback<&T::getMetaDataInternal>;
    if constexpr (requires { &T::bindInternal; })
        description.bind = codecCallback<&T::bindInternal>;
    if constexpr (requires { &T::unbindInternal; })
        description.unbind = codecCallback<&T::unbindInternal>;
    if constexpr (requires { &T::getMusicNumChannels; })
        description.getmusicnumchannels = codecCallback<&T::getMusicNumChannels>;
    if constexpr (requires { &T::setMusicChannelVolume; })
        description.setmusicchannelvolume = codecCallback<&T::setMusicChannelVolume>;
    if constexpr (requires { &T::getMusicChannelVolume; })
        description.getmusicchannelvolume = codecCallback<&T::getMusicChannelVolume>;
    if constexpr (requires { &T::setMusicSpeed; })
        description.setmusicspeed = codecCallback<&T::setMusicSpeed>;
    if constexpr (requires { &T::getMusicSpeed; })
        description.getmusicspeed = codecCallback<&T::getMusicSpeed>;
    if constexpr (requires { &T::getContextInfo; })
        description.getcontextinfo = T::getContextInfo;
    return description;
}

// Bytes of one sample; 0 for compressed formats.
constexpr uint32_t bytesPerSample(ZIRK_SOUND_FORMAT format)
{
    constexpr uint8_t bytes[] = {0, 1, 2, 3, 4, 4};
    return uint32_t(format) < sizeof(bytes) ? bytes[format] : 0;
}

// Bytes of one frame, which is a sample for each channel; 0 for compressed formats.
inline uint64_t bytesPerFrame(const ZIRK_CODEC_WAVEFORMAT &format)
{
    return uint64_t(bytesPerSample(format.format)) * uint32_t(format.channels > 0 ? format.channels : 0);
}

// The number of whole frames in `bytes`; 0 for compressed formats, 0xFFFFFFFF (unknown) when `bytes` is 0xFFFFFFFF.
inline uint32_t framesInBytes(const ZIRK_CODEC_WAVEFORMAT &format, uint32_t bytes)
{
    constexpr uint32_t kUnknown = 0xFFFFFFFF;
    const uint64_t frame = bytesPerFrame(format);
    return !frame ? 0 : bytes == kUnknown ? kUnknown : uint32_t(bytes / frame);
}
