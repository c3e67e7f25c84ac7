// One call of System::createSound, from the name to the finished sound: opens the file, finds the codec for its format,
// and builds a sample, a stream, or a parent with subsounds. If the call fails, it frees everything that it has
// created.
//
// soundcreation.cpp opens the file. soundcreation_build.cpp builds the sound.
#pragma once
#include "codec/codec.h"
#include "file/file.h"
#include "sound/stream.h"

class SystemI;

// The longest song that is decoded into a sample. Without a limit, a tiny music file or an endless stream from a server
// could fill the memory.
constexpr uint64_t kLongestSongSeconds = 20 * 60;

class SoundCreation
{
public:
    SoundCreation(SystemI *system, const char *nameOrData, uint32_t mode, const ZIRK_CREATESOUNDEXINFO *exinfo);
    ~SoundCreation();

    // Creates the sound, and returns it in `*sound`. With ZIRK_NONBLOCKING, `*sound` may already contain an empty
    // sound, which the host has got from createSound. In this case, fills that sound. `streamBufferSize` is the size of
    // a stream's file buffer, not of its ring buffer of decoded samples.
    ZIRK_RESULT createSound(uint32_t streamBufferSize, ZIRK_TIMEUNIT streamBufferUnit, SoundI **sound);

private:
    // --- Opening.
    void logArguments() const;
    void logFailure(ZIRK_RESULT result) const;
    ZIRK_RESULT checkMode(); // refuses an incomplete ZIRK_CREATESOUNDEXINFO, and removes contradictions from mMode
    ZIRK_RESULT openFile();
    ZIRK_RESULT readTags();
    ZIRK_RESULT findCodec();
    // Opens the file with this codec. Returns ZIRK_ERR_FORMAT if the file has another format.
    ZIRK_RESULT tryCodec(const ZIRK_CODEC_DESCRIPTION_EX &description);
    ZIRK_RESULT checkWaveFormat();
    ZIRK_RESULT prepareCodecOrPool();
    ZIRK_RESULT countSubSounds();
    ZIRK_RESULT mergeTags();
    void applyStreamDefault(); // makes the sound a stream if that is the default for its format
    // Whether the song is longer than kLongestSongSeconds. A music file of a few bytes may play for hours.
    bool isTooLongForSample() const;
    bool isRadioStation() const;

    // --- Building.
    template <class T> ZIRK_RESULT initSound(T **sound);
    ZIRK_RESULT setCommonFields(SoundI &sound);
    ZIRK_RESULT allocateSubSounds(SoundI &parent);
    ZIRK_RESULT buildPlaylist();
    ZIRK_RESULT buildSamples();
    ZIRK_RESULT buildSubSample(Sample &parent, int index);
    // Sets the format of the sample, allocates its memory, and reads subsound `index` into this memory. With
    // ZIRK_OPENMEMORY_POINT, the sample uses the host's memory instead.
    ZIRK_RESULT loadSample(Sample &sample, int index);
    // `length` is in bytes for compressed data, and otherwise in samples.
    ZIRK_RESULT readSample(Sample &sample, uint32_t length, bool isCompressed);
    ZIRK_RESULT readToEnd(Sample &sample, ZIRK_CODEC_WAVEFORMAT format);
    void closeFile();
    ZIRK_RESULT buildStream();
    ZIRK_RESULT buildRingBuffer(Stream &stream, const ZIRK_CODEC_WAVEFORMAT &format);
    ZIRK_RESULT buildSubStreams(Stream &stream);
    ZIRK_RESULT prepareFirstPlay(Stream &stream);
    ZIRK_RESULT allocateFileBuffer(const Stream &stream); // replaces mFileBuffer with the file's own buffer
    ZIRK_RESULT enableDoubleBuffer(const Stream &stream);
    ZIRK_RESULT setName();

    bool isFromMemory() const { return mMode & (ZIRK_OPENMEMORY | ZIRK_OPENMEMORY_POINT); }
    // The name of the file without its folder; null if the sound does not come from a file.
    const char *fileName() const;
    bool isSubSoundIncluded(int index) const;
    ZIRK_RESULT getWaveFormat(int index, ZIRK_CODEC_WAVEFORMAT *format);

    SystemI *const mSystem;
    const char *const mNameOrData;     // a file name or URL, or the address of the data in memory
    uint32_t mMode;                    // ZIRK_MODE; becomes the mode of the sound
    ZIRK_CREATESOUNDEXINFO mInfo = {}; // the host's settings; all are 0 if the host has passed none
    const bool mHasInfo;               // the host has passed a ZIRK_CREATESOUNDEXINFO

    Owned<File> mFile;          // null once the codec owns the file
    uint8_t mFileBuffer[16384]; // the file of a stream uses this buffer until it gets a buffer of its own
    Owned<Metadata> mTags;      // ID3 tags, which a file of any format can have before and after its sound data
    Codec *mCodec = nullptr;
    bool mOwnsCodec = true;                 // false when a sound owns the codec
    ZIRK_CODEC_WAVEFORMAT mWaveFormat = {}; // format of the subsound that ZIRK_CREATESOUNDEXINFO selects
    // Like mWaveFormat, but with the highest values of all subsounds: see prepareDecoding().
    ZIRK_CODEC_WAVEFORMAT mWidestFormat = {};
    int mNumSubSounds = 0;          // subsounds that the new sound gets; 0 for a sound without subsounds
    uint32_t mStreamBufferSize = 0; // size of a stream's file buffer, in mStreamBufferUnit
    ZIRK_TIMEUNIT mStreamBufferUnit = 0;

    SoundI *mSound = nullptr;         // the sound that is being created
    bool mFillsExistingSound = false; // the host already has mSound, and a background thread fills it
};
