// The data structures of IT modules: instruments, samples and cells from the file, and the state of each channel and
// voice.
#pragma once
#include "music/music.h"

constexpr int kITNotes = 120;
constexpr uint8_t kITOrderSkip = 254; // values from here on are markers in the list of orders
constexpr uint8_t kITOrderEnd = 255;
constexpr int kMaxITNodes = 25;

// --- Data from the file

// What happens to the previous note of a channel when the channel starts a new one.
enum class ITNoteAction : uint8_t
{
    CUT,
    CONTINUE,
    NOTE_OFF,
    FADE
};

enum class ITDuplicateCheck : uint8_t // when an older note counts as a duplicate of the new one: duplicates are ended
{
    OFF,
    NOTE,
    SAMPLE,
    INSTRUMENT
};

struct ITEnvelope
{
    // A loop between two nodes.
    struct Loop
    {
        bool isOn = false;
        uint8_t begin = 0;
        uint8_t end = 0;
    };
    struct Node
    {
        uint16_t tick = 0; // equal to or greater than the tick of the previous node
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
    struct Key
    {
        uint8_t note = 0;
        uint8_t sample = 0; // counted from 1; 0: none
    };

    ITNoteAction newNoteAction = ITNoteAction::CUT;
    ITDuplicateCheck duplicateCheck = ITDuplicateCheck::OFF;
    ITNoteAction duplicateAction = ITNoteAction::CUT;
    int fadeout = 0;       // decrease of the volume per tick while a note fades out; 1024 is full volume
    int panSeparation = 0; // change of the pan per semitone, in eighths
    int panCentre = 0;     // the note at which panSeparation has no effect
    int globalVolume = 128;
    int pan = -1;     // 0 to 64; -1: the channel's pan is used
    int cutoff = 127; // 0 to 127; 127: the filter is fully open
    int resonance = 0;
    int effectSlot = -1; // counted from 0; -1: none
    Key keys[kITNotes];
    ITEnvelope volumeEnvelope;
    ITEnvelope panEnvelope;
    ITEnvelope pitchEnvelope;

    bool usesFilter() const { return cutoff != 127 || pitchEnvelope.isFilter; }
};

struct ITSample : MusicSample
{
    int globalVolume = 64;
    int pan = -1; // 0 to 127; -1: the instrument's or channel's pan is used
    int vibratoSpeed = 0;
    int vibratoDepth = 0;
    int vibratoRate = 0; // how fast the vibrato reaches its full depth
    int vibratoWave = 0;
};

constexpr uint8_t kITNoteFade = 253;
constexpr uint8_t kITNoteCut = 254;
constexpr uint8_t kITNoteOff = 255;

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
    int instrument = -1; // counted from 0
    int note = 0;
    int sampleIndex = -1;
    bool isBackground = false; // the channel has started a newer note; most effects don't change this voice any more
    ITNoteAction newNoteAction = ITNoteAction::CUT;
    bool hasVolumeEnvelope = false;
    int panDelta = 0; // added to `pan` by a panbrello
    bool isBackwards = false;
    int globalVolume = 64; // product of the global volumes of sample and instrument
    bool isReleased = false;
    bool isFading = false;
    int vibratoPosition = 0; // phase of the sample's automatic vibrato, 0 to 255
    int vibratoSweep = 0;    // current depth of that vibrato, which increases with time; 65536 is full depth
    float level = 0;         // volume in the last tick, without the host's channel volume
    int ticks = 0;           // number of ticks since the start of the note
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
    int instrument = 0; // counted from 0, like the next two
    int note = 0;
    int sampleIndex = 0;
    int notePeriod = 0;            // period of the last note; a tone portamento slides to it
    bool hasReachedTarget = false; // the tone portamento has reached notePeriod
    char lastCommand = 0;

    int volume = 0;      // 0 to 64
    int volumeDelta = 0; // added to `volume` by tremolo or tremor, until the next row
    int pan = 0;         // 0 to 64
    int channelVolume = 0;

    // The last parameter of each command that was not 0. A command with parameter 0 uses it again.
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

    uint8_t retrigger = 0; // upper 4 bits: change of the volume; lower 4 bits: interval in ticks
    int retriggerCount = 0;
    Oscillator vibrato;
    bool vibratoIsFine = false;
    Oscillator tremolo;
    Oscillator panbrello;
    int tremorCount = 0;
    int tremorOnTicks = 1; // how long a tremor plays the note, before it is silent for tremorOffTicks
    int tremorOffTicks = 1;
};
