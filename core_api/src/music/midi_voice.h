// Plays a note of a MIDI song: a wave of the DLS bank. The volume, pitch and pan of the note depend on the instrument's
// envelopes and LFO, and on the channel's controllers. CodecMIDI updates them at regular steps.
#pragma once
#include "music/midi_channel.h"
#include "music/music_source.h"

struct MusicSample;

// What is needed to start a note.
struct MIDINote
{
    uint8_t key = 0;
    uint8_t velocity = 0;
    uint16_t keyGroup = 0; // see DLSRegionHeader
    DLSSampleInfo sampleInfo = {};
    std::span<const DLSConnection> articulation;
    MusicSample *wave = nullptr; // the sample that the note plays
};

class CodecMIDIVoice : public ListNode<CodecMIDIVoice>
{
public:
    explicit CodecMIDIVoice(const SystemCore *system) : mSources{MusicSource(system), MusicSource(system)} {}

    void start(const CodecMIDIChannel &channel, const MIDINote &note);
    // Fades the note out. The voice can start a new note immediately, because it has two sources.
    void stop() { source().fadeOut(); }
    void fadeIn() { source().fadeIn(); }
    void stopFadingSources(); // cuts off notes that stop() is fading out
    void silence();           // stops both sources without a fade
    // Must be called when the key is released. If the sustain pedal is down, the note continues until the pedal is
    // released.
    void release() { mIsReleased = true; }
    // Updates level and pitch for a step of `ms` milliseconds. Returns false when the note has ended.
    bool update(double ms);
    // Adds the next frames to the stereo buffer `sum`. `scratch` must have room for `frames` stereo frames.
    void mix(float *sum, float *scratch, uint32_t frames);
    // Advances the voice without output.
    void skip(uint32_t frames) { source().play(nullptr, frames); }

    // Whether this voice plays `key`, and the key is still held.
    bool holdsKey(uint8_t key) const { return !mIsReleased && mNote.key == key; }
    uint16_t keyGroup() const { return mNote.keyGroup; }
    // Whether the volume falls because the key and the pedal were released.
    bool isFading() const { return mArticulation.volumeEnvelope.isReleased(); }
    // The level by which voices are compared when one must be stolen. During the attack of a note, returns the level
    // that the note will reach at the end of the attack.
    float loudness() const
    {
        const MIDIEnvelope &envelope = mArticulation.volumeEnvelope;
        return mChannel->mVolume * level(envelope.isRising() ? 1 : envelope.gain());
    }

private:
    MusicSource &source() { return mSources[mCurrentSource]; }
    // The level of the note. `envelopeGain` is the gain of the volume envelope. The result doesn't include the channel
    // volume that the host has set.
    float level(float envelopeGain) const;
    void updateControls();
    float pitch() const;

    const CodecMIDIChannel *mChannel = nullptr;
    MIDINote mNote;
    MIDIControls mControls; // controllers of the channel, with the velocity and key of this note
    MIDIArticulation mArticulation;
    float mGain = 1;  // gain of the wave, from DLSSampleInfo::attenuation
    float mPitch = 0; // cents above the original pitch of the wave
    bool mIsReleased = false;
    double mAge = 0; // time since the start of the note in ms
    MusicSource mSources[2];
    // Index of the source that plays the note. The other one may still fade out the previous note.
    int mCurrentSource = 0;
};
