// Plays a note of a MIDI song: a wave of the bank whose volume, pitch and pan follow its articulation and the
// controllers of its channel. All three are updated once in each step of the song.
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
    // Fades the note out. The voice can start its next note at once, on the other source.
    void stop() { source().fadeOut(); }
    void fadeIn() { source().fadeIn(); }
    void stopFadingSources();
    void silence(); // stops both sources at once
    // Called when the key is released. The note lasts until the pedal is up, and then fades out.
    void release() { mReleased = true; }
    // Updates level and pitch for a step of `ms` milliseconds. False when the note has ended.
    bool update(double ms);
    // Adds the next frames to a stereo mix. `scratch` has room for `frames` stereo frames.
    void mix(float *sum, float *scratch, uint32_t frames);
    // Advances without a sound.
    void skip(uint32_t frames) { source().play(nullptr, frames); }

    // Is this key still held?
    bool holdsKey(uint8_t key) const { return !mReleased && mNote.key == key; }
    uint16_t keyGroup() const { return mNote.keyGroup; }
    bool isFading() const { return mArticulation.volume.isReleased(); }
    // The level that decides which voice is stolen: the quietest one goes first. A note in its attack counts as if it
    // had already reached its full level.
    float importance() const
    {
        const MIDIEnvelope &envelope = mArticulation.volume;
        return mChannel->mVolume * level(envelope.isRising() ? 1 : envelope.gain());
    }

private:
    MusicSource &source() { return mSources[mCurrent]; }
    // The volume, without the channel volume that the host has set.
    float level(float envelope) const;
    void updateControls();
    float pitch() const;

    const CodecMIDIChannel *mChannel = nullptr;
    MIDINote mNote;
    MIDIControls mControls; // of the channel and of this note
    MIDIArticulation mArticulation;
    float mGain = 1;  // from the attenuation of the wave
    float mPitch = 0; // cents above the wave's own pitch
    bool mReleased = false;
    double mAge = 0; // ms
    MusicSource mSources[2];
    int mCurrent = 0; // index of the source that plays; the other one may still fade out
};
