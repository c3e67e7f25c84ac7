// One call of System::createSound, from the name to the finished sound: opens the file, finds the codec for its format,
// and builds a sample, a stream or a parent with subsounds. A call that fails frees all that it has created.
//
// soundcreation.cpp opens the file, soundcreation_build.cpp builds the sound.
#pragma once
#include "codec/codec.h"
#include "file/file.h"
#include "sound/stream.h"

class SystemI;

// The longest song that is decoded into a sample. Without a limit, a tiny file of notes or an endless stream from a
// server could fill the memory.
constexpr uint64_t kLongestSongSeconds = 20 * 60;

class SoundCreation
{
public:
    SoundCreation(SystemI *system, const char *nameOrData, uint32_t mode, const ZIRK_CREATESOUNDEXINFO *exinfo);
    ~SoundCreation();

    // Fills the object in `*sound`, or creates one. `streamBufferSize` is for the buffer of a stream's file, not for
    // its ring of samples.
    ZIRK_RESULT run(uint32_t streamBufferSize, ZIRK_TIMEUNIT streamBufferUnit, SoundI **sound);

private:
    // Opening.
    void logArguments() const;
    void logFailure(ZIRK_RESULT result) const;
    ZIRK_RESULT checkMode();
    ZIRK_RESULT openFile();
    ZIRK_RESULT readTags();
    ZIRK_RESULT findCodec();
    ZIRK_RESULT tryCodec(const ZIRK_CODEC_DESCRIPTION_EX &description);
    ZIRK_RESULT checkWaveFormat();
    ZIRK_RESULT prepareDecoder();
    ZIRK_RESULT countSubSounds();
    ZIRK_RESULT mergeTags();
    void applyStreamDefault();
    // Would the song be longer than kLongestSongSeconds? A few bytes of notes may last for hours.
    bool isTooLongForSample() const;
    bool isRadioStation() const;

    // Building.
    template <class T> ZIRK_RESULT initSound(T **sound);
    ZIRK_RESULT setCommonFields(SoundI &sound);
    ZIRK_RESULT allocateSubSounds(SoundI &parent);
    ZIRK_RESULT buildPlaylist();
    ZIRK_RESULT buildSamples();
    ZIRK_RESULT buildSubSample(Sample &parent, int index);
    ZIRK_RESULT loadSample(Sample &sample, int index);
    ZIRK_RESULT readSample(Sample &sample, uint32_t length, bool compressed);
    ZIRK_RESULT readToEnd(Sample &sample, ZIRK_CODEC_WAVEFORMAT format);
    void closeFile();
    ZIRK_RESULT buildStream();
    ZIRK_RESULT buildRingBuffer(Stream &stream, const ZIRK_CODEC_WAVEFORMAT &format);
    ZIRK_RESULT buildSubStreams(Stream &stream);
    ZIRK_RESULT startStream(Stream &stream);
    ZIRK_RESULT bufferFile(const Stream &stream);
    ZIRK_RESULT enableDoubleBuffer(const Stream &stream);
    ZIRK_RESULT setName();

    bool isMemory() const { return mMode & (ZIRK_OPENMEMORY | ZIRK_OPENMEMORY_POINT); }
    // The name of the file without its folder; null if the sound is not opened from a file.
    const char *fileName() const;
    bool isIncluded(int index) const;
    ZIRK_RESULT getWaveFormat(int index, ZIRK_CODEC_WAVEFORMAT *format);

    SystemI *const mSystem;
    const char *const mNameOrData;
    uint32_t mMode;
    ZIRK_CREATESOUNDEXINFO mInfo = {};
    const bool mHasInfo;

    Owned<File> mFile; // null once the codec owns the file
    uint8_t mFileBuffer[16384];
    Owned<Metadata> mTags; // tags before or after the sound data, which don't depend on the format
    Codec *mCodec = nullptr;
    bool mOwnsCodec = true;                   // false once a sound owns the codec
    ZIRK_CODEC_WAVEFORMAT mWaveFormat = {};   // of the initial subsound
    ZIRK_CODEC_WAVEFORMAT mWidestFormat = {}; // large enough for every subsound
    int mNumSubSounds = 0;
    uint32_t mStreamBufferSize = 0;
    ZIRK_TIMEUNIT mStreamBufferUnit = 0;

    SoundI *mSound = nullptr;         // the result
    bool mFillsExistingSound = false; // the host already has mSound, which a background thread fills
};
