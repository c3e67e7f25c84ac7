// How a note of a MIDI song sounds over time. The connections of its instrument say how fast it comes and goes and how
// it trembles; all of this is arithmetic on milliseconds, cents and decibels.
#pragma once
#include "music/codec_dls.h"

#include <span>

// What can change the strength of a connection. As MIDI has them: 0 to 127.
struct MIDIControls
{
    uint8_t velocity = 0;
    uint8_t key = 0;
    uint8_t modulation = 0;
    uint8_t volume = 100;
    uint8_t pan = 64;
    uint8_t expression = 127;
};

// The volume of a note. It rises in a straight line, falls by so many decibels a second to its sustain level, and stays
// there until the note is released; then it falls to the end.
class MIDIEnvelope
{
public:
    void elapse(double ms) { mTime += ms; }
    void release();
    bool isReleased() const { return mReleased; }
    bool hasEnded() const { return mReleased && mTime >= releaseMs; }
    // Has no time passed of a note that begins in silence?
    bool isStillSilent() const { return !mReleased && attackMs > 0 && mTime <= 0; }
    // Has its level still to come?
    bool isRising() const { return !mReleased && mTime < double(attackMs); }
    float gain() const;

    // Each fall is one by 96 dB.
    float attackMs = 0;
    float decayMs = 0;
    float releaseMs = 50;
    float sustainDb = 0;

private:
    float decibels() const;

    double mTime = 0; // ms; of a released note, in a fall from full volume
    bool mReleased = false;
};

struct MIDIArticulation
{
    // `controls` are those of the moment at which the note starts.
    void set(std::span<const DLSConnection> connections, const MIDIControls &controls);

    // In cents, so long after the start of a note that is still held.
    float pitchEnvelope(double ms) const;
    // The slow wave by which volume and pitch tremble: -1 to 1.
    float tremble(double ms) const;
    // How far it goes, by what the controls are now: of the volume, and in cents.
    float tremoloDepth(const MIDIControls &controls) const;
    float vibratoDepth(const MIDIControls &controls) const;

    std::span<const DLSConnection> connections;
    bool trembles = false;
    MIDIEnvelope volume;
    float pitchAttackMs = 0;
    float pitchDecayMs = 0;
    float pitchSustain = 0; // 0 to 1
    float pitchDepth = 0;   // cents
    float waveDelayMs = 0;
    float waveFrequency = 0; // Hz
};
