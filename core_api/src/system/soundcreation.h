// One call of System::createSound, from the name to the finished sound: it opens the file, finds the codec that knows
// it and builds a sample, a stream or a parent with subsounds. What a failed call has made goes with it.
//
// soundcreation.cpp opens, soundcreation_build.cpp builds.
#pragma once
#include "codec/codec.h"
#include "file/file.h"
#include "sound/stream.h"

class SystemI;

constexpr uint64_t kLongestSongSeconds = 20 * 60; // as a sample, where a few bytes or a server may bring any length

class SoundCreation
{
public:
    SoundCreation(SystemI *system, const char *nameOrData, uint32_t mode, const ZIRK_CREATESOUNDEXINFO *exinfo);
    ~SoundCreation();

    // Fills the object in `*sound`, or makes one. The stream buffer size is that of the file behind a stream.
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
    ZIRK_RESULT joinTags();
    void followCodecToStream();
    // A song of a few bytes may last for hours.
    bool isTooLongForSample() const;
    bool isStation() const;

    // Building.
    template <class T> ZIRK_RESULT takeSound(T **sound);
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
    ZIRK_RESULT buildRing(Stream &stream, const ZIRK_CODEC_WAVEFORMAT &format);
    ZIRK_RESULT buildSubStreams(Stream &stream);
    ZIRK_RESULT startStream(Stream &stream);
    ZIRK_RESULT bufferFile(const Stream &stream);
    ZIRK_RESULT enableDoubleBuffer(const Stream &stream);
    ZIRK_RESULT setName();

    bool isMemory() const { return mMode & (ZIRK_OPENMEMORY | ZIRK_OPENMEMORY_POINT); }
    // Without its folder; null when the sound comes from no file.
    const char *fileName() const;
    bool isIncluded(int index) const;
    ZIRK_RESULT getWaveFormat(int index, ZIRK_CODEC_WAVEFORMAT *format);

    SystemI *const mSystem;
    const char *const mNameOrData;
    uint32_t mMode;
    ZIRK_CREATESOUNDEXINFO mInfo = {};
    const bool mHasInfo;

    Owned<File> mFile; // until the codec has it
    uint8_t mFileBuffer[16384];
    Owned<Metadata> mTags; // that stand in front of the sound, whatever its format
    Codec *mCodec = nullptr;
    bool mOwnsCodec = true;                 // until a sound has it
    ZIRK_CODEC_WAVEFORMAT mWaveFormat = {}; // of the first subsound asked for
    ZIRK_CODEC_WAVEFORMAT mWidest = {};     // with room for each of them
    int mNumSubSounds = 0;
    uint32_t mStreamBufferSize = 0;
    ZIRK_TIMEUNIT mStreamBufferUnit = 0;

    SoundI *mSound = nullptr;  // the one to be handed out
    bool mFillsObject = false; // that the host has already
};
