// MIDI files, played with the instruments of a bank. Events are carried out in steps of so many samples, or of a tick
// where that is longer; between two steps the voices only sound.
//
//     "MThd" size, then big-endian: format, tracks, ticks of a quarter note (16 bits each)
//     "MTrk" size, then events: ticks since the one before, status, data
//
// Opening goes through the whole song once: that gives its length and its tags, and tells which waves to load.
#pragma once
#include "music/dls_bank.h"
#include "music/midi_voice.h"
#include "music/module_reader.h"

class CodecMIDI final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT closeInternal();
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getPositionInternal(unsigned int *position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT resetInternal();
    ZIRK_RESULT getMusicNumChannels(int *count);
    ZIRK_RESULT setMusicChannelVolume(int channel, float volume);
    ZIRK_RESULT getMusicChannelVolume(int channel, float *volume);
    ZIRK_RESULT setMusicSpeed(float speed);
    ZIRK_RESULT getMusicSpeed(float *speed);

    // --- For the tracks.
    CodecMIDIChannel &channel(int index) { return mChannels[index]; }
    // Microseconds of a quarter note, from that tick on.
    void setTempo(uint32_t tempo, double tick);
    void addText(const char *name, std::span<const uint8_t> text, bool withTime);

    // --- For the channels.
    const DLSBank &bank() const { return *mBank; }
    // Null when the bank has none.
    const DLSInstrument *findInstrument(uint32_t bank, uint32_t program) const;
    void needWave(uint32_t index) { mNeededWaves[index] = true; }
    // An idle one, or else the one that is missed least.
    CodecMIDIVoice *takeVoice();
    void freeVoice(CodecMIDIVoice *voice);

private:
    static constexpr int kChannels = 16;
    static constexpr uint32_t kBlockFrames = 256;

    ZIRK_RESULT acquireBank(const ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readTracks();
    ZIRK_RESULT createVoices(int count);
    ZIRK_RESULT scan();
    ZIRK_RESULT addChannelTags();
    // To the start of the song.
    void reset();
    void calculateTiming();
    // At the end of this step.
    double tick() const { return mTickOfTempo + double(mSamplesOfTempo) / mSamplesPerTick; }
    // One step.
    void update(MIDIPass pass);
    // When the next event comes; infinite at the end of the song.
    double nextTick() const { return mNextTracks.first()->nextTick(); }
    // All that its track has at that tick.
    void processNextTrack(MIDIPass pass);
    void keepTail();
    // Null moves on without a sound.
    ZIRK_RESULT advance(uint8_t *out, uint32_t samples, MIDIPass pass, uint32_t *done);
    void render(float *mix, uint32_t frames);
    template <class Visit> void forEachNote(Visit visit);

    ModuleReader mData;
    DynamicArray<CodecMIDITrack> mTracks;
    DynamicArray<CodecMIDITrack *> mNextTracks; // a heap: the one whose event is next comes first
    CodecMIDIChannel mChannels[kChannels];
    DynamicArray<Owned<CodecMIDIVoice>> mVoices;
    IntrusiveList<CodecMIDIVoice> mFreeVoices; // the last one freed first
    DLSBank *mBank = nullptr;
    OwnedArray<bool> mNeededWaves; // while it opens
    double mScannedMs = 0;
    double mEndTick = 0;

    // Files for film count in parts of a frame instead of a quarter note.
    bool isFilm() const { return mDivision & 0x8000; }
    uint16_t mDivision = 0;
    uint32_t mGranularity = 512; // samples of a step, at least
    uint32_t mTempo = 0;
    Relaxed<float> mSpeed = 1.0f; // the host's
    float mTimedSpeed = 1;        // that the next two go by
    double mMsPerTick = 0;
    double mSamplesPerTick = 1;

    double mTickOfTempo = 0; // when it was last set
    uint64_t mSamplesOfTempo = 0;
    uint32_t mSamplesOfStep = 0;
    uint32_t mSamplesLeft = 0; // of this step
    uint32_t mPosition = 0;    // samples, at mTimedSpeed from the start on
    MusicTail mTail;
    float mMix[2 * kBlockFrames];
    float mScratch[2 * kBlockFrames];
};
