// Instruments make the sounds of an event, or give commands. A timeline, a parameter or a playlist triggers them. There
// are eight kinds, with one class for each.
#pragma once
#include "model/bus.h"
#include "model/evaluatorprogram.h"
#include "model/quantization.h"
#include "model/waveform.h"

class InstrumentModel : public PropertyOwner
{
public:
    enum Flag : uint32_t
    {
        CutAtStop = 1 // when stopped, the instrument ends immediately instead of playing its release
    };
    static constexpr int32_t kEndless = -1;

    using PropertyOwner::PropertyOwner;
    static constexpr TypeSet kTypes = {ModelType::ProgrammerInstrument, ModelType::EffectInstrument,
                                       ModelType::MultiInstrument,      ModelType::ScattererInstrument,
                                       ModelType::EventInstrument,      ModelType::WaveformInstrument,
                                       ModelType::CommandInstrument,    ModelType::SilenceInstrument};
    static constexpr const char *kName = "InstrumentModel";

    bool getPropertyInfo(uint32_t index, float &value) const override;
    // Returns whether the instrument plays until something stops it. Doesn't ask the event that the instrument plays.
    bool isEndless() const;

    Ref<class TimelineModel> mTimeline; // the timeline that triggers the instrument, or null
    // The track on which the instrument plays; null for entries of a playlist, which play through the playlist
    // instrument.
    OutputRouting mOutput;
    float mVolume = 0;   // dB
    float mPitch = 0;    // semitones
    float mDistance = 0; // distance from the event. If it isn't 0, the instrument has a 3D position of its own
    float mTriggerProbability = 100; // percent
    float mMinimumDelayMs = 0;       // the instrument starts after a random delay between these two
    float mMaximumDelayMs = 0;
    Quantization mQuantization; // the instrument starts only at the points of this grid
    int32_t mLoopCount = 0;     // number of repeats, or kEndless
    // Where in its sound the instrument begins to play: the sum of these three.
    float mStartOffsetMs = 0;
    float mStartOffsetPercent = 0; // percent of the sound's length
    uint32_t mStartOffset = 0;     // samples at 48 kHz
    // How many instances of the instrument may play at the same time in one event instance.
    int32_t mMaxPolyphony = kUnlimited;
    uint32_t mStealingMode = StealingMode_None; // None or Oldest; with any other mode, mMaxPolyphony has no effect
    uint32_t mFlags = 0;

    // Auto-pitch: the playback speed is a linear function of a parameter's value. If the value is mAutoPitchReference,
    // the speed is 1. If the value is the parameter's minimum, the speed is mAutoPitchAtMinimum.
    Ref<class ParameterModel> mAutoPitchParameter;
    float mAutoPitchReference = 1;
    float mAutoPitchAtMinimum = 0;

    EvaluatorProgram mConditions; // the instrument plays only while these hold

protected:
    float *findPropertyField(uint32_t index) override;
    void serializeInstrument(BankStream &s); // the chunks that all kinds of instruments have at their end
};

// Plays a sound from a bank or from a separate file.
class WaveformInstrumentModel final : public InstrumentModel
{
public:
    WaveformInstrumentModel() : InstrumentModel(ModelType::WaveformInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::WaveformInstrument};
    static constexpr const char *kName = "WaveformInstrumentModel";
    void serialize(BankStream &s) override;

    Ref<class WaveformResourceModel> mWaveform;
    // Only in banks before version 70; later ones store the mode in the waveform.
    WaveformLoadingMode mOldLoadingMode = WaveformLoadingMode::Undefined;
};

// Plays a sound that the host provides in a callback.
class ProgrammerInstrumentModel final : public InstrumentModel
{
public:
    ProgrammerInstrumentModel() : InstrumentModel(ModelType::ProgrammerInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::ProgrammerInstrument};
    static constexpr const char *kName = "ProgrammerInstrumentModel";
    void serialize(BankStream &s) override;

    String mInstrumentName; // the name that the host's callback gets
};

// Plays an effect that makes its own sound, such as a synthesiser plugin.
class EffectInstrumentModel final : public InstrumentModel
{
public:
    EffectInstrumentModel() : InstrumentModel(ModelType::EffectInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::EffectInstrument};
    static constexpr const char *kName = "EffectInstrumentModel";
    void serialize(BankStream &s) override;

    Ref<class EffectModel> mEffect;
};

// Plays another event inside this one.
class EventInstrumentModel final : public InstrumentModel
{
public:
    struct ParameterValue
    {
        // The PropertyIndex by which curves and modulators refer to `value`, which they can change.
        uint32_t index = UINT32_MAX;
        Ref<ParameterModel> parameter; // a parameter of the inner event, which is set to `value`
        float value = 3.4028235e38f;   // FLT_MAX until it is read from a bank

        void serialize(BankStream &s) { s.serialize(index, parameter, value); }
    };

    EventInstrumentModel() : InstrumentModel(ModelType::EventInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::EventInstrument};
    static constexpr const char *kName = "EventInstrumentModel";
    void serialize(BankStream &s) override;

    // Returns whether the instrument can start `event`, which is null if the event isn't loaded. If the instrument's
    // own bank is loaded, the event must be in a loaded bank, too. (After its bank was unloaded, an event still exists
    // as long as something plays it.)
    bool canInstantiate(const class EventModel *event) const;

    Ref<EventModel> mEvent;
    DynamicArray<ParameterValue> mParameterValues;
    float mIntensity = 100; // percent; the intensity if the inner event is a snapshot

protected:
    float *findPropertyField(uint32_t index) override;
};

// Makes no sound, but starts or stops an event, or changes a parameter.
class CommandInstrumentModel final : public InstrumentModel
{
public:
    enum Command : uint32_t
    {
        StopEvent, // stops all instances of the target event, with fade-out
        StopEventImmediately,
        SetParameter, // sets a parameter of the event that plays this instrument
        IncrementParameter,
        StartEvent,
        Nothing = UINT32_MAX // any other number also does nothing
    };

    CommandInstrumentModel() : InstrumentModel(ModelType::CommandInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::CommandInstrument};
    static constexpr const char *kName = "CommandInstrumentModel";
    void serialize(BankStream &s) override;

    uint32_t mCommand = Nothing;
    ZIRK_GUID mTarget = {}; // the ID of an EventModel or a ParameterModel
    float mValue = 0;       // the new value for SetParameter, the difference for IncrementParameter

protected:
    float *findPropertyField(uint32_t index) override;
};

// Plays nothing for a certain time, for example between the entries of a playlist.
class SilenceInstrumentModel final : public InstrumentModel
{
public:
    SilenceInstrumentModel() : InstrumentModel(ModelType::SilenceInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::SilenceInstrument};
    static constexpr const char *kName = "SilenceInstrumentModel";
    void serialize(BankStream &s) override;

    float mLengthMs = 0;

protected:
    float *findPropertyField(uint32_t index) override;
};

enum class PlaylistPlayMode : uint32_t
{
    // In order. Each event instance has its own position in the playlist, and begins with the first entry at each
    // start.
    SequentialLocalReset,
    Random,           // at random; an entry with twice the weight is chosen twice as often
    Shuffle,          // like Random, but never the same entry twice in a row
    SequentialGlobal, // in order; all event instances share one position in the playlist
    SequentialLocal,  // in order; each event instance has its own position, and continues from there at its next start
    Undefined,
    Count
};
enum class PlaylistSelectionMode : uint32_t
{
    Once,         // chooses an entry at the first trigger, and plays the same entry at all later triggers
    EveryTrigger, // chooses an entry at each trigger
    Undefined,
    Count
};

struct PlaylistEntry
{
    Ref<InstrumentModel> instrument;
    float weight = 0; // how often the entry is chosen, compared with others; only for the modes Random and Shuffle

    void serialize(BankStream &s) { s.serialize(instrument, weight); }
};

// The base class of instruments that play other instruments.
class PlaylistInstrumentModel : public InstrumentModel
{
public:
    using InstrumentModel::InstrumentModel;
    static constexpr TypeSet kTypes = {ModelType::MultiInstrument, ModelType::ScattererInstrument};
    static constexpr const char *kName = "PlaylistInstrumentModel";

    // Returns the index of the instrument's entry; -1 if the playlist doesn't contain the instrument.
    int findEntry(const ZIRK_GUID &instrument) const
    {
        const auto isEntryOfInstrument = [&](const PlaylistEntry &entry) { return entry.instrument == instrument; };
        const auto found = std::find_if(mEntries.begin(), mEntries.end(), isEntryOfInstrument);
        return found == mEntries.end() ? -1 : int(found - mEntries.begin());
    }

    DynamicArray<PlaylistEntry> mEntries;
    PlaylistPlayMode mPlayMode = PlaylistPlayMode::Undefined;
    PlaylistSelectionMode mSelectionMode = PlaylistSelectionMode::Undefined;

protected:
    void serializePlaylist(BankStream &s);
};

// Plays its entries one after the other.
class MultiInstrumentModel final : public PlaylistInstrumentModel
{
public:
    MultiInstrumentModel() : PlaylistInstrumentModel(ModelType::MultiInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::MultiInstrument};
    static constexpr const char *kName = "MultiInstrumentModel";
    void serialize(BankStream &s) override;
};

// Plays its entries at random times and positions.
class ScattererInstrumentModel final : public PlaylistInstrumentModel
{
public:
    // Banks store 33 for a spawn count without limit.
    static constexpr int32_t kUnlimitedSpawnCount = 33;

    ScattererInstrumentModel() : PlaylistInstrumentModel(ModelType::ScattererInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::ScattererInstrument};
    static constexpr const char *kName = "ScattererInstrumentModel";

    // These two functions also handle the spawn count. findPropertyField can't return it, because it is an integer.
    bool getPropertyInfo(uint32_t index, float &value) const override;
    ZIRK_RESULT setProperty(uint32_t index, float value) override;
    void serialize(BankStream &s) override;

    int32_t mMaxSpawnPolyphony = kUnlimited;         // how many sounds may play at the same time
    uint32_t mSpawnStealingMode = StealingMode_None; // None or Oldest
    // How many sounds the instrument starts, or kUnlimitedSpawnCount.
    int32_t mSpawnCount = kUnlimitedSpawnCount;
    float mSpawnRate = 100;          // percent; 200 halves the time between two sounds
    float mMinimumInterval = 0.005f; // seconds; the next sound starts after a random time between these two
    float mMaximumInterval = 0.005f;
    Quantization mSpawnGrid; // sounds start only at the points of this grid

protected:
    float *findPropertyField(uint32_t index) override;
};
