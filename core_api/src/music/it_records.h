// The data structures of IT modules: instruments, samples and cells from the file, and the state of each channel and
// voice.
#pragma once
#include "music/music.h"

constexpr int kITNotes = 120;
// Markers in the list of orders, which may contain several songs.
constexpr uint8_t kITOrderSkip = 254; // playback continues at the next order
constexpr uint8_t kITOrderEnd = 255;  // the end of a song
constexpr int kMaxITNodes = 25;       // points of an envelope

// --- Data from the file

// What happens to an older note of a channel when the channel starts a new one.
enum class ITNoteAction : uint8_t
{
    CUT, // the older note stops immediately
    CONTINUE,
    NOTE_OFF, // its key is released: the sustain loops of its envelopes end
    FADE      // its volume decreases by ITInstrument::fadeout per tick
};

// A new note ends the older notes of its channel that are duplicates of it. This setting of the new note's instrument
// tells what a duplicate has in common with the new note.
enum class ITDuplicateCheck : uint8_t
{
    OFF, // no note is a duplicate
    NOTE,
    SAMPLE,
    INSTRUMENT
};

// An envelope of an instrument. Its value changes linearly between its points, the nodes.
struct ITEnvelope
{
    // A loop between two nodes, which are given by their indices.
    struct Loop
    {
        bool isOn = false;
        uint8_t begin = 0;
        uint8_t end = 0;
    };
    struct Node
    {
        uint16_t tick = 0; // equal to or greater than the tick of the previous node
        // Volume: 0 to 64. Pan: -32 (left) to 32 (right). Pitch: half semitones. Filter: -32 to 32 (fully open).
        int8_t value = 0;
    };

    bool isOn = false;
    bool isCarried = false; // a new note continues the envelope of the previous note
    bool isFilter = false;  // only for pitch envelopes: changes the cutoff of the filter instead of the pitch
    Loop loop;
    Loop sustain; // a loop that ends when the note is released
    int nodeCount = 0;
    Node nodes[kMaxITNodes];
};

struct ITInstrument
{
    // What a key of the keyboard plays: a note, which may differ from the key, with one of the samples.
    struct Key
    {
        uint8_t note = 0;
        uint8_t sample = 0; // counted from 1; 0: none
    };

    ITNoteAction newNoteAction = ITNoteAction::CUT;
    ITDuplicateCheck duplicateCheck = ITDuplicateCheck::OFF;
    ITNoteAction duplicateAction = ITNoteAction::CUT;
    int fadeout = 0;        // decrease of the volume per tick while a note fades out; 1024 is full volume
    int panSeparation = 0;  // change of the pan per semitone; 8 stands for a change by 1
    int panCentre = 0;      // the note at which panSeparation has no effect
    int globalVolume = 128; // 0 to 128; scales the volume of all notes of the instrument
    int pan = -1;           // 0 (left) to 64 (right); -1: the channel's pan is used
    int cutoff = 127;       // 0 to 127; 127: the filter is fully open
    int resonance = 0;      // 0 to 127
    int effectSlot = -1;    // counted from 0; -1: none
    Key keys[kITNotes];
    ITEnvelope volumeEnvelope;
    ITEnvelope panEnvelope;
    ITEnvelope pitchEnvelope;

    bool usesFilter() const { return cutoff != 127 || pitchEnvelope.isFilter; }
};

struct ITSample : MusicSample
{
    int globalVolume = 64; // 0 to 64; scales the volume of all notes with this sample
    int pan = -1;          // 0 (left) to 64 (right); -1: the instrument's or channel's pan is used
    // The automatic vibrato of all notes with this sample.
    int vibratoSpeed = 0; // change of the phase per tick; 256 is a whole wave
    int vibratoDepth = 0; // largest change of the period; 0: no vibrato
    int vibratoRate = 0;  // how fast the vibrato reaches its full depth
    int vibratoWave = 0;  // 1: ramp; 2: square; others: sine
};

constexpr uint8_t kITNoteFade = 253;
constexpr uint8_t kITNoteCut = 254;
constexpr uint8_t kITNoteOff = 255;

// A cell of a pattern: what a channel does in one row.
struct ITCell
{
    uint8_t note = 0;       // counted from 1; 0: none; or kITNoteFade, kITNoteCut, kITNoteOff
    uint8_t instrument = 0; // counted from 1; 0: none
    uint8_t volume = 0;     // value of the volume column plus 1; 0: none
    char command = 0;       // A to Z; 0: none
    uint8_t parameter = 0;

    int high() const { return parameter >> 4; }
    int low() const { return parameter & 15; }
};

// --- State of the player

struct ITVoice : MusicVoice
{
    int instrument = -1; // counted from 0, like the next two
    int note = 0;
    int sampleIndex = -1;
    bool isBackground = false; // the channel has started a newer note; most effects don't change this voice any more
    ITNoteAction newNoteAction = ITNoteAction::CUT; // for this voice, when the channel starts its next note
    bool hasVolumeEnvelope = false;
    int panDelta = 0; // added to `pan` by a panbrello
    bool isBackwards = false;
    int globalVolume = 64;   // product of the global volumes of sample and instrument
    bool isReleased = false; // a note-off has ended the sustain loops of the envelopes
    bool isFading = false;   // `fadeout` decreases at each tick
    int vibratoPosition = 0; // phase of the sample's automatic vibrato, 0 to 255
    int vibratoSweep = 0;    // current depth of that vibrato, which increases with time; 65536 is full depth
    float level = 0;         // volume in the most recent tick, without the host's channel volume
    int ticks = 0;           // number of ticks since the start of the note
};

struct ITChannel : MusicChannel
{
    // The low-frequency oscillator of vibrato, tremolo or panbrello.
    struct Oscillator
    {
        int position = 0; // phase: -32 to 31; panbrello: 0 to 255
        int speed = 0;    // change of `position` per tick
        int depth = 0;
        int wave = 0; // 0: sine; 1: ramp; 2: square; 3: random, only for vibrato
    };

    ITCell cell;        // the cell of the current row
    int instrument = 0; // counted from 0, like the next two
    int note = 0;
    int sampleIndex = 0;
    int notePeriod = 0;            // period of the last note; a tone portamento slides to it
    bool hasReachedTarget = false; // the tone portamento has reached notePeriod
    char lastCommand = 0;

    int volume = 0;        // 0 to 64
    int volumeDelta = 0;   // added to `volume` by tremolo or tremor, until the next row
    int pan = 0;           // 0 to 64
    int channelVolume = 0; // 0 to 64; scales the volume of all notes of the channel

    // For each command, its last parameter that was not 0. If the parameter of a command is 0, the command uses this
    // value instead.
    uint8_t portamento = 0;
    uint8_t tonePortamento = 0;
    uint8_t volumeSlide = 0;
    uint8_t columnSlide = 0; // last parameter of a slide in the volume column
    uint8_t panSlide = 0;
    uint8_t channelVolumeSlide = 0;
    uint8_t offset = 0;     // start of the note in its sample, in units of 256 frames
    uint8_t highOffset = 0; // added to that start, in units of 65536 frames
    uint8_t arpeggio = 0;
    uint8_t special = 0; // command S

    uint8_t retrigger = 0;  // upper 4 bits: change of the volume; lower 4 bits: interval in ticks
    int retriggerCount = 0; // number of ticks with this effect since the note began
    Oscillator vibrato;
    bool vibratoIsFine = false;
    Oscillator tremolo;
    Oscillator panbrello;
    int tremorCount = 0;   // ticks since the tremor last switched the note on
    int tremorOnTicks = 0; // how long a tremor plays the note, before it is silent for tremorOffTicks
    int tremorOffTicks = 0;
};
