// Calculates the envelopes, the vibrato and the tremolo of a MIDI note. The DLS bank defines them with connections.
// Each connection lets a source, such as the velocity or an oscillator, change a property of the note.
#pragma once
#include "music/codec_dls.h"

#include <span>

// MIDI values, 0 to 127, that can influence the sound of a note.
struct MIDIControls
{
    uint8_t velocity = 0;
    uint8_t key = 0;
    uint8_t modulation = 0;
    uint8_t volume = 100;
    uint8_t pan = 64;
    uint8_t expression = 127;
};

// The volume envelope of a note. The attack is linear. In the decay, the level falls by a constant number of decibels
// per second, down to the sustain level. After the release of the note, the level falls to silence in the same way.
class MIDIEnvelope
{
public:
    void advance(double ms) { mTime += ms; }
    void release();
    bool isReleased() const { return mIsReleased; }
    bool hasEnded() const { return mIsReleased && mTime >= releaseMs; }
    // Whether the note has just started, and was not audible yet.
    bool isStillSilent() const { return !mIsReleased && attackMs > 0 && mTime <= 0; }
    // Whether the envelope is in its attack.
    bool isRising() const { return !mIsReleased && mTime < double(attackMs); }
    float gain() const;

    // decayMs and releaseMs are the times that a fall from 0 dB to -96 dB would take.
    float attackMs = 0;
    float decayMs = 0;
    float releaseMs = 50;
    float sustainDb = 0; // -96 to 0

private:
    float decibels() const;

    // In ms. Before the release: the time since the start of the note. After the release: the time that the fall would
    // have taken from 0 dB to the current level.
    double mTime = 0;
    bool mIsReleased = false;
};

// All settings of a note that come from its instrument.
struct MIDIArticulation
{
    // Reads the settings from `connections`. `controls` are the values at the start of the note.
    void set(std::span<const DLSConnection> connections, const MIDIControls &controls);

    // The change of pitch in cents, `ms` milliseconds after the start of the note.
    float pitchEnvelope(double ms) const;
    // The value of the low-frequency oscillator for vibrato and tremolo, -1 to 1, `ms` milliseconds after the start of
    // the note.
    float lfo(double ms) const;
    // The current depth of the tremolo as a fraction of the volume, and of the vibrato in cents.
    float tremoloDepth(const MIDIControls &controls) const;
    float vibratoDepth(const MIDIControls &controls) const;

    std::span<const DLSConnection> connections; // owned by the DLS bank
    bool hasLFO = false;                        // the note has vibrato or tremolo
    MIDIEnvelope volumeEnvelope;
    float pitchAttackMs = 0;
    float pitchDecayMs = 0;
    float pitchSustain = 1; // fraction of pitchDepth, 0 to 1
    float pitchDepth = 0;   // cents
    float lfoDelayMs = 0;   // from the start of the note to the start of the oscillator
    float lfoFrequency = 0; // Hz
};
