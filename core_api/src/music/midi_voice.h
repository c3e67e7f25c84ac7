// One note of a MIDI song: a wave of the bank whose volume, pitch and place follow its articulation and the controllers
// of its channel. They move once in each step of the song.
#pragma once
#include "music/midi_channel.h"
#include "music/music_source.h"

struct MusicSample;

struct MIDINote
{
    uint8_t key = 0;
    uint8_t velocity = 0;
    uint16_t keyGroup = 0;
    DLSSampleInfo sampleInfo = {};
    std::span<const DLSConnection> articulation;
    MusicSample *wave = nullptr;
};

class CodecMIDIVoice : public ListNode<CodecMIDIVoice>
{
public:
    explicit CodecMIDIVoice(const SystemCore *system) : mSources{MusicSource(system), MusicSource(system)} {}

    void start(const CodecMIDIChannel &channel, const MIDINote &note);
    // The end of it fades while the next note sounds already.
    void stop() { source().fadeOut(); }
    void fadeIn() { source().fadeIn(); }
    void endFades();
    void silence();
    // It stays until the pedal is up, and then fades away.
    void release() { mReleased = true; }
    // For a step of `ms`. False when the note has ended.
    bool update(double ms);
    // Adds it to a stereo mix. `scratch` has room for as many frames.
    void mix(float *sum, float *scratch, uint32_t frames);
    // The same without a sound.
    void skip(uint32_t frames) { source().play(nullptr, frames); }

    // Is this key still held?
    bool plays(uint8_t key) const { return !mReleased && mNote.key == key; }
    uint16_t keyGroup() const { return mNote.keyGroup; }
    bool isFading() const { return mArticulation.volume.isReleased(); }
    // How much it would be missed: a note that rises counts as risen.
    float importance() const
    {
        const MIDIEnvelope &envelope = mArticulation.volume;
        return mChannel->mVolume * level(envelope.isRising() ? 1 : envelope.gain());
    }

private:
    MusicSource &source() { return mSources[mCurrent]; }
    // Before the host's volume of its channel.
    float level(float envelope) const;
    void followControllers();
    float pitch() const;

    const CodecMIDIChannel *mChannel = nullptr;
    MIDINote mNote;
    MIDIControls mControls; // of the channel and of this note
    MIDIArticulation mArticulation;
    float mGain = 1;  // of the wave
    float mPitch = 0; // cents from the wave's own
    bool mReleased = false;
    double mAge = 0; // ms
    MusicSource mSources[2];
    int mCurrent = 0; // the other one may still fade
};
