// The envelopes and the vibrato and tremolo of a MIDI note, as the connections of its instrument in the DLS bank
// describe them. All of this is arithmetic on milliseconds, cents and decibels.
#pragma once
#include "music/codec_dls.h"

#include <span>

// The MIDI values, 0 to 127, that can scale a connection.
struct MIDIControls
{
    uint8_t velocity = 0;
    uint8_t key = 0;
    uint8_t modulation = 0;
    uint8_t volume = 100;
    uint8_t pan = 64;
    uint8_t expression = 127;
};

// The volume envelope of a note. The attack is a straight line. In the decay the level falls by a constant number of
// decibels per second, down to the sustain level. After the note is released, the level falls to silence in the same
// way.
class MIDIEnvelope
{
public:
    void advance(double ms) { mTime += ms; }
    void release();
    bool isReleased() const { return mReleased; }
    bool hasEnded() const { return mReleased && mTime >= releaseMs; }
    // Has the attack not begun yet, so that the note was not heard so far?
    bool isStillSilent() const { return !mReleased && attackMs > 0 && mTime <= 0; }
    // Is the note in its attack?
    bool isRising() const { return !mReleased && mTime < double(attackMs); }
    float gain() const;

    // decayMs and releaseMs say how long a fall by 96 dB takes.
    float attackMs = 0;
    float decayMs = 0;
    float releaseMs = 50;
    float sustainDb = 0;

private:
    float decibels() const;

    double mTime = 0; // in ms since the start; after the release since a fall from full volume would have begun
    bool mReleased = false;
};

struct MIDIArticulation
{
    // `controls` are the values at the moment at which the note starts.
    void set(std::span<const DLSConnection> connections, const MIDIControls &controls);

    // The change of pitch in cents, `ms` after the start of a note that is still held.
    float pitchEnvelope(double ms) const;
    // The low-frequency oscillator of vibrato and tremolo: -1 to 1, `ms` after the start of the note.
    float lfo(double ms) const;
    // The depth of tremolo and vibrato with the present controls: of tremolo as a fraction of the volume, of vibrato in
    // cents.
    float tremoloDepth(const MIDIControls &controls) const;
    float vibratoDepth(const MIDIControls &controls) const;

    std::span<const DLSConnection> connections;
    bool hasLFO = false; // the note has vibrato or tremolo
    MIDIEnvelope volume;
    float pitchAttackMs = 0;
    float pitchDecayMs = 0;
    float pitchSustain = 0; // 0 to 1
    float pitchDepth = 0;   // cents
    float lfoDelayMs = 0;
    float lfoFrequency = 0; // Hz
};
