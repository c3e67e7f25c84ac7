// The records of IT modules: instruments, samples and cells as the file describes them, and what the player keeps for
// each channel and voice.
#pragma once
#include "music/music.h"

constexpr int kITNotes = 120;
constexpr uint8_t kITOrderSkip = 254; // marks in the list of orders
constexpr uint8_t kITOrderEnd = 255;
constexpr int kMaxITNodes = 25;

// --- The file

// What happens to a channel's voice when the channel starts another note.
enum class ITNoteEnd : uint8_t
{
    CUT,
    CONTINUE,
    NOTE_OFF,
    FADE
};

enum class ITDuplicate : uint8_t // when a new note counts as a duplicate of one that still plays
{
    OFF,
    NOTE,
    SAMPLE,
    INSTRUMENT
};

struct ITEnvelope
{
    // A loop, between two of the nodes.
    struct Loop
    {
        bool isOn = false;
        uint8_t begin = 0;
        uint8_t end = 0;
    };
    struct Node
    {
        uint16_t tick = 0; // not less than the previous node's tick
        int8_t value = 0;
    };

    bool isOn = false;
    bool isCarried = false; // a new note continues the envelope of the note before
    bool isFilter = false;  // only in pitch envelopes: it changes the filter's cutoff, not the pitch
    Loop loop;
    Loop sustain; // only until the note is released
    int nodeCount = 0;
    Node nodes[kMaxITNodes];
};

struct ITInstrument
{
    struct Key
    {
        uint8_t note = 0;
        uint8_t sample = 0; // from 1 on; 0: none
    };

    ITNoteEnd newNoteAction = ITNoteEnd::CUT;
    ITDuplicate duplicate = ITDuplicate::OFF;
    ITNoteEnd duplicateAction = ITNoteEnd::CUT;
    int fadeout = 0;       // loss of volume per tick while a note fades; full volume is 1024
    int panSeparation = 0; // change of pan from one note to the next, in eighths
    int panCentre = 0;     // the note whose pan stays as it is
    int globalVolume = 128;
    int pan = -1; // 0 to 64; -1: none of its own
    int cutoff = 127;
    int resonance = 0;
    int effectSlot = -1;
    Key keys[kITNotes];
    ITEnvelope volumeEnvelope;
    ITEnvelope panEnvelope;
    ITEnvelope pitchEnvelope;

    bool usesFilter() const { return cutoff != 127 || pitchEnvelope.isFilter; }
};

struct ITSample : MusicSample
{
    int globalVolume = 64;
    int pan = -1; // 0 to 127; -1: none of its own
    int vibratoSpeed = 0;
    int vibratoDepth = 0;
    int vibratoRate = 0;
    int vibratoWave = 0;
};

constexpr uint8_t kITNoteFade = 253;
constexpr uint8_t kITNoteCut = 254;
constexpr uint8_t kITNoteOff = 255;

struct ITCell
{
    uint8_t note = 0;       // from 1 on; 0: none; or kITNoteFade, kITNoteCut, kITNoteOff
    uint8_t instrument = 0; // from 1 on; 0: none
    uint8_t volume = 0;     // the byte in the volume column plus 1; 0: none
    char command = 0;       // A to Z; 0: none
    uint8_t parameter = 0;

    int high() const { return parameter >> 4; }
    int low() const { return parameter & 15; }
};

// --- The player

struct ITVoice : MusicVoice
{
    int instrument = -1; // from 0 on
    int note = 0;
    int sampleIndex = -1;
    bool isBackground = false; // the channel has started a newer note; most effects no longer change this voice
    ITNoteEnd newNoteAction = ITNoteEnd::CUT;
    bool hasVolumeEnvelope = false;
    int panDelta = 0;
    bool isBackwards = false;
    int globalVolume = 64; // of sample and instrument together
    bool isReleased = false;
    bool isFading = false;
    int vibratoPosition = 0; // of the sample's own vibrato
    int vibratoSweep = 0;    // how far that vibrato's depth has grown; full depth is 65536
    float level = 0;         // volume in the last tick, without the host's channel volume
    int ticks = 0;           // since the note began
};

struct ITChannel : MusicChannel
{
    // The low-frequency oscillator of vibrato, tremolo or panbrello.
    struct Oscillator
    {
        int position = 0;
        int speed = 0;
        int depth = 0;
        int wave = 0;
    };

    ITCell cell;
    int instrument = 0; // from 0 on, like the next two
    int note = 0;
    int sampleIndex = 0;
    int notePeriod = 0;            // target of a tone portamento
    bool hasReachedTarget = false; // the tone portamento has come to its target
    char lastCommand = 0;

    int volume = 0;      // 0 to 64
    int volumeDelta = 0; // what tremolo or tremor add to the volume, until the next row
    int pan = 0;         // 0 to 64
    int channelVolume = 0;

    // The last nonzero parameter of each command. A command with parameter 0 uses that parameter again.
    uint8_t portamento = 0;
    uint8_t tonePortamento = 0;
    uint8_t volumeSlide = 0;
    uint8_t columnSlide = 0; // of slides in the volume column
    uint8_t panSlide = 0;
    uint8_t channelVolumeSlide = 0;
    uint8_t offset = 0;
    uint8_t highOffset = 0;
    uint8_t arpeggio = 0;
    uint8_t special = 0;

    uint8_t retrigger = 0; // high half: how the volume changes; low half: interval in ticks
    int retriggerCount = 0;
    Oscillator vibrato;
    bool vibratoIsFine = false;
    Oscillator tremolo;
    Oscillator panbrello;
    int tremorCount = 0;
    int tremorOn = 1; // ticks, like tremorOff
    int tremorOff = 1;
};
