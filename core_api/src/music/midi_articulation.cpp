// A connection adds source * control * scale to its destination. The source and the control are for example the
// velocity, a MIDI controller or the oscillator (LFO). The destination is a property such as the pitch, or the attack
// time.
#include "music/midi_articulation.h"
#include "dsp/decibels.h"

#include <algorithm>
#include <cmath>
#include <optional>

constexpr float kSilentDb = -96;
constexpr float kShortestReleaseMs = 50; // a shorter release would click
constexpr double kScaleUnit = 65536;     // 1.0 in DLSConnection::scale

// Values of DLSConnection::source and DLSConnection::control. MIDI controllers have their own number plus 0x80.
enum Source : uint16_t
{
    SOURCE_NONE = 0,
    SOURCE_LFO = 1,
    SOURCE_VELOCITY = 2,
    SOURCE_KEY = 3,
    SOURCE_VOLUME_ENVELOPE = 4,
    SOURCE_PITCH_ENVELOPE = 5,
    SOURCE_MODULATION = 0x81,
    SOURCE_VOLUME = 0x87,
    SOURCE_PAN = 0x8A,
    SOURCE_EXPRESSION = 0x8B
};

// Values of DLSConnection::destination.
enum Destination : uint16_t
{
    TO_VOLUME = 1,
    TO_PITCH = 3,
    TO_LFO_FREQUENCY = 0x104,
    TO_LFO_DELAY = 0x105,
    TO_VOLUME_ATTACK = 0x206,
    TO_VOLUME_DECAY = 0x207,
    TO_VOLUME_RELEASE = 0x209,
    TO_VOLUME_SUSTAIN = 0x20A,
    TO_PITCH_ATTACK = 0x30A,
    TO_PITCH_DECAY = 0x30B,
    TO_PITCH_SUSTAIN = 0x30E
};

// A curve (DLSConnection::transform) that is not supported. A connection with this curve adds 0 to its destination.
constexpr uint16_t kConcave = 1;

// --- The envelope

// The level in decibels after the attack.
float MIDIEnvelope::decibels() const
{
    if (mIsReleased)
        return float(std::max<double>(kSilentDb, kSilentDb * mTime / double(releaseMs)));
    const double timeAfterAttack = mTime - double(attackMs);
    return timeAfterAttack < double(decayMs) ? std::max(sustainDb, float(kSilentDb * timeAfterAttack / double(decayMs)))
                                             : sustainDb;
}

// Returns the current gain. After the attack, it is rounded to steps of half a decibel.
float MIDIEnvelope::gain() const
{
    if (!mIsReleased && mTime < double(attackMs))
        return float(mTime / double(attackMs));
    return std::pow(10.0f, std::trunc(decibels() * 2) / 40);
}

// Starts the release at the current level: sets mTime to the time that the fall from 0 dB to this level would have
// taken.
void MIDIEnvelope::release()
{
    const bool isRising = mTime < double(attackMs);
    const float levelDb =
        isRising ? std::max(kSilentDb, linearToDecibels(float(mTime / double(attackMs)))) : decibels();
    mTime = double(levelDb / kSilentDb * releaseMs);
    mIsReleased = true;
}

// --- Connections

// Returns the value of a source, 0 to 1. Returns 1 for no source, and for the oscillator and the envelopes, whose
// values are applied elsewhere.
static float sourceValue(uint16_t source, const MIDIControls &controls)
{
    switch (source)
    {
    case SOURCE_VELOCITY:
        return controls.velocity / 128.0f;
    case SOURCE_KEY:
        return controls.key / 128.0f;
    case SOURCE_MODULATION:
        return controls.modulation / 128.0f;
    case SOURCE_VOLUME:
        return controls.volume / 128.0f;
    case SOURCE_PAN:
        return controls.pan / 128.0f;
    case SOURCE_EXPRESSION:
        return controls.expression / 128.0f;
    default:
        return 1;
    }
}

// Returns the sum of all connections to a destination, or nothing if there are none. Ignores connections for whose
// source `accepts` returns false.
template <class Accepts>
static std::optional<int32_t> sumConnections(std::span<const DLSConnection> connections, Destination destination,
                                             const MIDIControls &controls, Accepts accepts)
{
    bool hasConnection = false;
    int64_t total = 0;
    for (const DLSConnection &each : connections)
    {
        if (each.destination != destination || !accepts(each.source))
            continue;
        hasConnection = true;
        // The value of the velocity or key is applied here. The caller applies the values of the oscillator and the
        // envelopes.
        const bool isNoteSource = each.source == SOURCE_VELOCITY || each.source == SOURCE_KEY;
        const float factor =
            sourceValue(each.control, controls) * (isNoteSource ? sourceValue(each.source, controls) : 1);
        if (each.transform != kConcave)
            total += int64_t(double(each.scale) * double(factor));
    }
    if (!hasConnection)
        return std::nullopt;
    return int32_t(std::clamp<int64_t>(total, INT32_MIN, INT32_MAX));
}

// Whether the value of the source is already known when the note starts.
static bool isConstantSource(uint16_t source)
{
    return source != SOURCE_LFO && source != SOURCE_VOLUME_ENVELOPE && source != SOURCE_PITCH_ENVELOPE;
}
template <Source wanted> static bool isSource(uint16_t source)
{
    return source == wanted;
}

// Converts a time of a connection to milliseconds. Rounds it to one of 128 logarithmic steps between 1 ms and 42 s.
static float timecentsToMs(int32_t timecents)
{
    if (timecents == INT32_MIN)
        return 0;
    const double stepIndex = std::clamp(timecents * 1.0850695e-7 + 85.333336, 0.0, 127.0);
    return float(1000 * std::exp2(std::trunc(stepIndex) * 31 / 256 - 10));
}

void MIDIArticulation::set(std::span<const DLSConnection> newConnections, const MIDIControls &controls)
{
    *this = {};
    connections = newConnections;
    const auto sumFor = [&](Destination destination)
    { return sumConnections(newConnections, destination, controls, isConstantSource); };
    // A time is only set if there is a connection without a source. Other connections, for example from the velocity,
    // can only change this time.
    const auto setTime = [&](Destination destination, float *ms, auto accepts)
    {
        if (sumConnections(newConnections, destination, controls, isSource<SOURCE_NONE>))
            *ms = timecentsToMs(*sumConnections(newConnections, destination, controls, accepts));
    };
    setTime(TO_VOLUME_ATTACK, &volumeEnvelope.attackMs, isConstantSource);
    setTime(TO_VOLUME_DECAY, &volumeEnvelope.decayMs, isConstantSource);
    setTime(TO_VOLUME_RELEASE, &volumeEnvelope.releaseMs, isConstantSource);
    volumeEnvelope.releaseMs = std::max(volumeEnvelope.releaseMs, kShortestReleaseMs);
    if (const auto sustain = sumFor(TO_VOLUME_SUSTAIN)) // 1000 is full volume
        volumeEnvelope.sustainDb =
            float(std::clamp(kSilentDb * (1 - *sustain / (1000 * kScaleUnit)), double(kSilentDb), 0.0));

    if (const auto depth = sumConnections(newConnections, TO_PITCH, controls, isSource<SOURCE_PITCH_ENVELOPE>))
    {
        pitchDepth = float(*depth / kScaleUnit);
        setTime(TO_PITCH_ATTACK, &pitchAttackMs, isSource<SOURCE_NONE>);
        setTime(TO_PITCH_DECAY, &pitchDecayMs, isSource<SOURCE_NONE>);
        if (const auto sustain = sumConnections(newConnections, TO_PITCH_SUSTAIN, controls, isSource<SOURCE_NONE>))
            pitchSustain = float(std::clamp(*sustain / (1000 * kScaleUnit), 0.0, 1.0));
    }

    if (const auto frequency = sumFor(TO_LFO_FREQUENCY)) // in cents, relative to the frequency of MIDI key 0 (8.18 Hz)
        lfoFrequency = float(440 * std::exp2(*frequency / kScaleUnit / 1200 - 5.75));
    if (const auto delay = sumFor(TO_LFO_DELAY))
        lfoDelayMs = timecentsToMs(*delay);
    hasLFO = std::any_of(newConnections.begin(), newConnections.end(),
                         [](const DLSConnection &each)
                         { return each.source == SOURCE_LFO && each.destination <= TO_PITCH; });
}

float MIDIArticulation::pitchEnvelope(double ms) const
{
    if (ms < double(pitchAttackMs))
        return float(ms / double(pitchAttackMs)) * pitchDepth;
    ms -= double(pitchAttackMs);
    const float level = ms < double(pitchDecayMs) ? float(1 - ms / double(pitchDecayMs)) : 0;
    return std::max(level, pitchSustain) * pitchDepth;
}

float MIDIArticulation::lfo(double ms) const
{
    const double timeAfterDelay = ms - double(lfoDelayMs);
    return timeAfterDelay < 0 ? 0 : float(std::sin(timeAfterDelay * 0.002 * M_PI * double(lfoFrequency)));
}

float MIDIArticulation::tremoloDepth(const MIDIControls &controls) const
{
    const auto depth = sumConnections(connections, TO_VOLUME, controls, isSource<SOURCE_LFO>);
    // Connections to the volume are in tenths of a decibel.
    const double decibels = depth ? std::clamp<double>(*depth / (10 * kScaleUnit), kSilentDb, -kSilentDb) : 0;
    return float(1 - std::pow(10, decibels / -20));
}

float MIDIArticulation::vibratoDepth(const MIDIControls &controls) const
{
    const auto depth = sumConnections(connections, TO_PITCH, controls, isSource<SOURCE_LFO>);
    return depth ? float(*depth / kScaleUnit) : 0;
}
