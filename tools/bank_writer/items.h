// The settings of all models in a bank with events. A field refers to another model by its number, and 0 means that
// there is no such model. The field `number` is the model's own number, and 0 chooses the next free one. Positions and
// lengths are in ticks of 48 kHz, volumes in decibels, pitches in semitones. Modes and units are the numbers that banks
// store:
//
//   maxPolyphony      the maximum number that may play at the same time: of event instances on a bus, of instances of
//                     an instrument in one event instance, or of sounds of a scatterer
//   stealingMode      what happens when an instance starts and the maximum is already playing: 0 refuses the new
//                     instance, 1 makes the least audible instances virtual, 2 stops the oldest instance, 3 the
//                     quietest, 4 the furthest; instruments and scatterers only use 0 and 2, buses all except 1
//   schedulingMode    when a sound starts: 0 immediately, 1 one or two mixer blocks later, on the exact sample, 2 even
//                     later, so that streams can load; 3 is like 1, and 4 like 0, but nothing is scheduled ahead
//   playMode          the order of a playlist: 0 from the first entry on at each start; 1 random; 2 random, but never
//                     the same entry twice in a row; 3 in order, with one position for all instances of the event; 4
//                     in order, and each start continues where the previous one has ended
//   quantizationUnit  an instrument or a transition starts only at the points of a musical grid, which is counted in
//                     these units: 0 no grid, 1 bars, 2 eighth notes; gridUnit is the same for a scatterer's sounds
//   quantizationCount the number of units from one point of the grid to the next; gridCount for a scatterer's sounds
//   conditions        a result of EventBank::within; bytes(0u) means that there are no conditions
#pragma once
#include "bank_writer/bytes.h"

#include <climits>

// A property, with the numbers of the curves and modulators that change it. `index`: 0 is the volume, 1 the pitch, and
// 1000 + n parameter n of an effect; model/propertyowner.h lists all.
struct PropertyItem
{
    uint32_t index;
    std::vector<uint32_t> curves = {}, modulators = {};
    // How the values of several curves are combined: 2 is their sum, 4 their product, 5 the value of the last curve.
    uint32_t method = 2;
    uint32_t type = 0;    // 1 if the property is a level in decibels, otherwise 0
    uint32_t mapping = 0; // converts slider positions to values of the property; see EventBank::mapping
};

// --- The mixer.

// A bus of the mixer, or a track of an event.
struct BusItem
{
    uint32_t output = 2; // EventBank::kMasterBus
    float volume = 0;
    float pitch = 0;
    std::vector<uint32_t> effects = {}, postEffects = {}; // before and after the fader
    std::vector<uint32_t> vcas = {};                      // the VCAs that control the bus
    int maxPolyphony = INT_MAX;
    uint32_t stealingMode = 0;
    uint32_t speakerMode = 0; // a ZIRK_SPEAKERMODE; 0: the mixer's
    std::vector<PropertyItem> properties = {};
    uint32_t number = 0;
};

struct EffectItem
{
    // 1: bypassed; 2: wetLevel and dryLevel apply instead of `mix`; 4: the effect runs even while its wet level is 0.
    uint32_t flags = 0;
    float mix = 100; // percent of the processed signal
    float wetLevel = 0, dryLevel = -80, inputLevel = 0;
    bool hasSideChain = false; // true if an EventBank::sideChain sends its signal to this effect
    std::vector<PropertyItem> properties = {};
    uint32_t number = 0;
    uint32_t speakerMode = 0; // a ZIRK_SPEAKERMODE, in which the effect works; 0: the mixer's
};

struct SnapshotItem
{
    // While the snapshot plays, this property of the model `target` gets this value.
    struct Entry
    {
        uint32_t target, property; // `property`: see PropertyItem::index
        float value;
    };
    std::vector<Entry> entries;
    uint32_t priority = 0;      // snapshots are applied in the order of their priorities, the highest one last
    bool scalesVolumes = false; // true: entries for volumes are multiplied with the volume instead of replacing it
    uint32_t blendMethod = 5;   // 5: the value of the last snapshot counts
    float intensity = 100;      // percent
    std::vector<PropertyItem> properties = {}; // the value of entry n is property 1000 + n
};

// --- Timelines.

// A clip of a timeline.
struct TriggerItem
{
    uint32_t instrument;
    uint32_t position = 0;
    uint32_t length = 48000;
};

// The playhead waits at this position while the conditions hold. Without conditions, it waits until the host calls
// EventInstance::keyOff.
struct SustainItem
{
    SustainItem(uint32_t at, const std::string &program = ::bytes(0u)) : position(at), conditions(program) {}
    uint32_t position;
    std::string conditions;
};

// The transition timeline, which plays between the position where a transition begins and its destination. During the
// lead-in, the sounds before the transition still play; during the lead-out, those of the destination play already.
// Each pair in a fade is a track and its curve. Each pair in an automation is a controller and the curve that replaces
// the controller's own curve. TransitionTimeline in model/timeline.h explains the two kinds of automations.
struct TransitionTimelineItem
{
    using Pairs = std::vector<std::pair<uint32_t, uint32_t>>;

    uint32_t length = 0; // 0: the transition has no timeline
    uint32_t leadIn = 0, leadOut = 0;
    std::vector<TriggerItem> triggered = {}, timeLocked = {};
    Pairs fadeOut = {}, fadeIn = {};
    uint32_t fadeMapping = 0;
    Pairs automations = {}, absoluteAutomations = {};
};

// If the conditions hold while the playhead is between `start` and `end`, the playhead moves to the destination.
struct TransitionItem
{
    uint32_t number;
    uint32_t destination; // number of a marker
    uint32_t start, end;
    std::string conditions = ::bytes(0u);
    uint32_t flags = 0; // see TransitionRegion::Flag
    uint32_t quantizationUnit = 0;
    int quantizationCount = 0;
    float probability = 100; // percent
    TransitionTimelineItem timeline = {};
};

struct MarkerItem
{
    uint32_t number, position;
    std::string name;
    uint32_t length = 0;
};

struct TempoItem
{
    uint32_t position;
    float tempo = 120;             // quarter notes per minute
    uint32_t upper = 4, lower = 4; // the time signature
};

// --- Events. The timeline and the master track have the two numbers after the event's.
struct EventItem
{
    uint32_t number;
    // The clips of triggered and of time-locked instruments.
    std::vector<TriggerItem> triggered = {}, timeLocked = {};
    std::vector<SustainItem> sustainPoints = {};
    std::vector<TransitionItem> transitions = {};
    std::vector<MarkerItem> markers = {};
    std::vector<TempoItem> tempos = {};
    std::vector<uint32_t> curves = {};     // results of EventBank::curve that the timeline controls
    std::vector<uint32_t> parameters = {}; // results of EventBank::parameter and EventBank::use
    // The properties, levels and effects of the master track.
    std::vector<PropertyItem> trackProperties = {};
    float trackVolume = 0, trackPitch = 0;
    std::vector<uint32_t> effects = {};
    int maxInstances = 32;
    uint32_t stealingMode = 1;
    // 1: the host may start the event; 2: after the end of its timeline, the event continues until it is stopped.
    uint32_t flags = 1;
    float cooldown = 0;                     // minimum time between two starts, in seconds
    uint32_t inputBus = 3;                  // EventBank::kInputBus
    uint32_t snapshot = 0;                  // active while the event plays
    std::vector<uint32_t> tracks = {};      // see EventBank::track
    std::vector<uint32_t> instruments = {}; // not on the timeline: these instruments start together with the event
    // Named values that the host can read (EventDescription::getUserProperty).
    std::vector<std::pair<std::string, float>> userNumbers = {};
    std::vector<std::pair<std::string, std::string>> userTexts = {};
    uint32_t priority = 128; // 0 is the most important, 256 the least
    uint32_t schedulingMode = 0;
    float dopplerScale = 0; // percent
    // The distances that EventDescription::getMinMaxDistance returns. EventBank::panner has its own distances.
    float minimumDistance = 1, maximumDistance = 20;
    std::vector<PropertyItem> properties = {};

    uint32_t timeline() const { return number + 1; }
    uint32_t masterTrack() const { return number + 2; }
};

struct InstrumentItem
{
    float volume = 0;
    float pitch = 0;
    int loopCount = 0;        // how often the sound is repeated; -1: without end
    uint32_t flags = 0;       // 1: when stopped, the instrument ends immediately, without its release
    float probability = 100;  // percent
    uint32_t startOffset = 0; // where in its sound the instrument begins
    bool isEntry = false;     // true for an entry of a playlist, which plays on the playlist's track
    std::string conditions = ::bytes(0u);
    std::vector<PropertyItem> properties = {};
    float weight = 1;   // how often a random playlist chooses the instrument, relative to others
    uint32_t track = 0; // 0: the master track
    // Distance between the instrument and its event in the 3D world. 0: the instrument plays at the event's position.
    float distance = 0;
    float minimumDelay = 0, maximumDelay = 0; // ms; the instrument starts after a random delay between these two
    uint32_t quantizationUnit = 0;
    int quantizationCount = 0;
    // The value of this parameter changes the playback speed. If the value is pitchReference, the speed is 1. If the
    // value is the parameter's minimum, the speed is pitchAtMinimum.
    uint32_t pitchParameter = 0;
    float pitchReference = 1, pitchAtMinimum = 0;
    float startOffsetMs = 0, startOffsetPercent = 0; // added to startOffset; percent of the sound's length
    int maxPolyphony = INT_MAX;
    uint32_t stealingMode = 0;
    uint32_t number = 0;
};

// How many sounds a scatterer starts, and at which times.
struct ScattererItem
{
    float minimumInterval, maximumInterval; // seconds; the next sound starts after a random time between these two
    int count = 33;                         // number of sounds; 33: without end
    int maxPolyphony = INT_MAX;
    uint32_t stealingMode = 0;
    float rate = 100; // percent; 200 halves the intervals
    uint32_t gridUnit = 0;
    int gridCount = 0;
    uint32_t playMode = 0;
};

// --- Values.
struct ModulatorItem
{
    std::vector<PropertyItem> properties = {}; // properties of the modulator itself
    uint32_t number = 0;
};

struct ParameterItem
{
    std::string name;
    float minimum = 0, maximum = 1;
    float value = 3.4028235e38f;          // the default value; with FLT_MAX, the default is `minimum`
    uint32_t kind = 0;                    // a ZIRK_QUORIN_PARAMETER_TYPE; 0: the host sets the value
    uint32_t flags = 0;                   // see ParameterModel::Flag
    std::vector<std::string> labels = {}; // names for the values 0, 1, 2 ...
    std::vector<PropertyItem> properties = {};
    float velocity = 0; // how much the value rises per second without a call of the host
    uint32_t number = 0;
    // Only for files before version 143: the largest change per second, and the same for falling values.
    float seekSpeed = 0, seekSpeedDown = 0;
};

// Only for files before version 130: instruments play while the value of a parameter is in this range.
struct RangeItem
{
    float start = 0, end = 1;
};

// A point of a curve. CurvePoint in model/curve.h explains the kinds of curves.
struct CurvePointItem
{
    float position; // value of a parameter, or whole ticks of a timeline
    float value;
    float shape = 0;   // how much the curve bends up to the next point
    uint32_t kind = 0; // of the curve up to the next point: 0 exponential, 1 S-curve, 2 for volumes, 3 constant
};
