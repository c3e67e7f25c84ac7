// Plays MIDI files with the instruments of a DLS bank. The song advances in steps of mGranularity samples, or of one
// tick if a tick is longer. Events are carried out and envelopes are updated only between two steps.
//
//     "MThd" size, then big-endian: format, tracks, ticks per quarter note (16 bits each)
//     "MTrk" size, then events: ticks since the one before, status, data
//
// openInternal scans the whole song once: for its length, its tags, and the waves that have to be loaded.
#pragma once
#include "music/dls_bank.h"
#include "music/midi_voice.h"
#include "music/module_reader.h"

class CodecMIDI final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The codec's callbacks.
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
    // `tempo` is in microseconds per quarter note, and applies from `tick` on.
    void setTempo(uint32_t tempo, double tick);
    void addText(const char *name, std::span<const uint8_t> text, bool withTime);

    // --- For the channels.
    const DLSBank &bank() const { return *mBank; }
    // Null if the bank has no such instrument.
    const DLSInstrument *findInstrument(uint32_t bank, uint32_t program) const;
    void needWave(uint32_t index) { mNeededWaves[index] = true; }
    // Returns a free voice. If all are in use, steals the quietest released note, or the quietest held note if none is
    // released.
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
    // Rewinds to the start of the song. Keeps the speed and the channel volumes that the host has set.
    void reset();
    void calculateTiming();
    // The song's position at the end of the current step, in ticks.
    double tick() const { return mTimingStartTick + double(mSamplesSinceTiming) / mSamplesPerTick; }
    // Begins a step: carries out the events that are due, and updates all voices.
    void update(MIDIPass pass);
    // The tick of the next event; infinite at the end of the song.
    double nextTick() const { return mNextTracks.first()->nextTick(); }
    // Takes the track with the next event, and carries out its events at nextTick().
    void processNextTrack(MIDIPass pass);
    void renderTail();
    // Renders up to `samples` frames. With a null `out` the song only advances.
    ZIRK_RESULT advance(uint8_t *out, uint32_t samples, MIDIPass pass, uint32_t *done);
    void render(float *mix, uint32_t frames);
    template <class Visit> void forEachNote(Visit visit);

    ModuleReader mData;
    DynamicArray<CodecMIDITrack> mTracks;
    DynamicArray<CodecMIDITrack *> mNextTracks; // a heap: the track with the next event comes first
    CodecMIDIChannel mChannels[kChannels];
    DynamicArray<Owned<CodecMIDIVoice>> mVoices;
    IntrusiveList<CodecMIDIVoice> mFreeVoices; // the most recently freed first
    DLSBank *mBank = nullptr;
    OwnedArray<bool> mNeededWaves; // a flag for each wave of the bank; only exists while the song is being opened
    double mScannedMs = 0;         // time that the scan has reached
    double mEndTick = 0;           // tick of the last event

    // With SMPTE time code, ticks are fractions of a film frame instead of a quarter note.
    bool isSMPTE() const { return mDivision & 0x8000; }
    uint16_t mDivision = 0;
    uint32_t mGranularity = 512;  // minimum length of a step, in samples
    uint32_t mTempo = 0;          // microseconds per quarter note
    Relaxed<float> mSpeed = 1.0f; // as the host has set it; 1: the speed of the file
    float mAppliedSpeed = 1;      // the speed used for mMsPerTick, mSamplesPerTick and mPosition
    double mMsPerTick = 0;
    double mSamplesPerTick = 1;

    double mTimingStartTick = 0;      // position in ticks at the last change of tempo or speed
    uint64_t mSamplesSinceTiming = 0; // samples since that change
    uint32_t mSamplesOfStep = 0;      // length of the current step
    uint32_t mSamplesLeft = 0;        // of the current step
    uint32_t mPosition = 0;           // in samples, as if the whole song had played at mAppliedSpeed
    MusicTail mTail;
    float mMix[2 * kBlockFrames];
    float mScratch[2 * kBlockFrames];
};
