// Plays MIDI files with the instruments of a DLS bank. The song is rendered in steps of mMinStepSamples samples, or of
// one MIDI tick if a tick is longer. Events and envelopes are only processed between two steps.
//
//     "MThd" size, then big-endian: format, tracks, ticks per quarter note (16 bits each)
//     "MTrk" size, then events: ticks since the previous event, status, data
//
// openInternal first reads all events, to find the length and the tags of the song, and the waves of the bank that must
// be loaded.
#pragma once
#include "music/dls_bank.h"
#include "music/midi_voice.h"
#include "music/module_reader.h"

class CodecMIDI final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec interface.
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

    // --- Functions that the tracks call.
    CodecMIDIChannel &channel(int index) { return mChannels[index]; }
    void setTempo(uint32_t tempo); // in microseconds per quarter note
    // Adds a text event of the file to the tags of the sound. `withTime` adds another tag with the event's time.
    void addText(const char *name, std::span<const uint8_t> text, bool withTime);

    // --- Functions that the channels call.
    const DLSBank &bank() const { return *mBank; }
    // Returns null if the bank doesn't contain the instrument.
    const DLSInstrument *findInstrument(uint32_t bank, uint32_t program) const;
    void markWaveNeeded(uint32_t index) { mNeededWaves[index] = true; }
    // Returns a free voice. If there is none, steals the voice of the quietest released note, or of the quietest held
    // note if none is released.
    CodecMIDIVoice *takeVoice();
    void freeVoice(CodecMIDIVoice *voice);

private:
    static constexpr int kChannels = 16;
    static constexpr uint32_t kBlockFrames = 256; // the most frames that render() mixes in one call

    ZIRK_RESULT acquireBank(const ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readTracks();
    ZIRK_RESULT createVoices(int count);
    // Reads all events silently, to find the song's length and the waves that it needs. Loads these waves.
    ZIRK_RESULT scanEvents();
    ZIRK_RESULT addChannelTags();
    // Goes to the start of the song. Keeps the speed and the channel volumes that the host has set.
    void reset();
    // Must be called after each change of tempo or speed. Calculates mMsPerTick and mSamplesPerTick, and converts
    // mPosition to the new speed.
    void calculateTiming();
    // Begins a step: processes the events up to mTick, and updates all voices.
    void update(MIDIPass pass);
    // The tick of the next event; infinite at the end of the song.
    double nextTick() const { return mTracksByNextTick.first()->nextTick(); }
    // Processes the events at nextTick() of one track.
    void processNextTrack(MIDIPass pass);
    // Called when the song loops. Fades out all notes, and renders the fade-out into mTail.
    void renderTail();
    // Renders up to `samples` frames to `out`. If `out` is null, only advances the song. `framesDone` gets the number
    // of frames.
    ZIRK_RESULT advance(uint8_t *out, uint32_t samples, MIDIPass pass, uint32_t *framesDone);
    // Writes the next frames of all notes to the stereo buffer `mix`.
    void render(float *mix, uint32_t frames);
    // Calls `visit` with the voice of each note that is playing. `visit` may free this voice.
    template <class Visit> void forEachNote(Visit visit);

    ModuleReader mData; // the whole file; the tracks point into it
    DynamicArray<CodecMIDITrack> mTracks;
    DynamicArray<CodecMIDITrack *> mTracksByNextTick; // a heap: the first element is the track with the next event
    CodecMIDIChannel mChannels[kChannels];
    DynamicArray<Owned<CodecMIDIVoice>> mVoices;
    IntrusiveList<CodecMIDIVoice> mFreeVoices; // the voice that was freed last comes first
    DLSBank *mBank = nullptr;
    OwnedArray<bool> mNeededWaves; // a flag for each wave of the bank; null after the song was opened
    double mScannedMs = 0;         // time in the song up to which scanEvents() has read the events
    double mEndTick = 0;           // tick of the last event

    // Whether a tick is a fraction of an SMPTE (film) frame, instead of a quarter note.
    bool isSMPTE() const { return mDivision & 0x8000; }
    // From the file header: ticks per quarter note. For SMPTE: the negative number of frames per second in the upper 8
    // bits, and ticks per frame in the lower ones.
    uint16_t mDivision = 0;
    uint32_t mMinStepSamples = 512; // shortest length of a step in samples
    uint32_t mTempo = 0;            // microseconds per quarter note
    Relaxed<float> mSpeed = 1.0f;   // set by the host; 1: normal speed
    float mAppliedSpeed = 1;        // the speed used for mMsPerTick, mSamplesPerTick and mPosition
    double mMsPerTick = 0;
    double mSamplesPerTick = 1;

    double mTick = 0;                 // position in ticks at the end of the current step
    uint32_t mSamplesOfStep = 0;      // length of the current step
    uint32_t mStepSamplesLeft = 0;    // remaining samples of the current step
    uint32_t mPosition = 0;           // in samples, calculated as if the whole song had played at mAppliedSpeed
    MusicTail mTail;                  // fades out the notes that still sound when the song loops
    float mMix[2 * kBlockFrames];     // stereo buffer for the sum of all notes
    float mScratch[2 * kBlockFrames]; // stereo buffer for one note
};
