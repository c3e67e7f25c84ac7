// Instruments: what a timeline, a parameter or a playlist triggers. Eight kinds.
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
        Cut = 1 // stops at once when its event stops it, without a release
    };
    static constexpr int32_t kEndless = -1;

    using PropertyOwner::PropertyOwner;
    static constexpr TypeSet kTypes = {ModelType::ProgrammerInstrument, ModelType::EffectInstrument,
                                       ModelType::MultiInstrument,      ModelType::ScattererInstrument,
                                       ModelType::EventInstrument,      ModelType::WaveformInstrument,
                                       ModelType::CommandInstrument,    ModelType::SilenceInstrument};
    static constexpr const char *kName = "InstrumentModel";

    bool getPropertyInfo(uint32_t index, float &value) const override;

    Ref<class TimelineModel> mTimeline; // the timeline on which it is placed, or null
    OutputRouting mOutput; // the track on which it plays; null for a playlist's entry, which plays through the playlist
    float mVolume = 0;     // dB
    float mPitch = 0;      // semitones
    float mDistance = 0;   // from the event; if not 0, the instrument has a 3D position of its own
    float mTriggerProbability = 100; // percent
    float mMinimumDelayMs = 0;       // each trigger is delayed by a random time between these two
    float mMaximumDelayMs = 0;
    Quantization mQuantization;
    int32_t mLoopCount = 0; // repeats, or kEndless
    float mStartOffsetMs = 0;
    float mStartOffsetPercent = 0;
    uint32_t mStartOffset = 0;                  // ticks of 48 kHz
    int32_t mMaxPolyphony = kUnlimited;         // maximum number of instances at once in an event instance
    uint32_t mStealingMode = StealingMode_None; // or StealingMode_Oldest; with any other mode there is no limit
    uint32_t mFlags = 0;

    // The playback speed follows a parameter in a straight line: 1 at the reference, mAutoPitchAtMinimum at the
    // parameter's minimum.
    Ref<class ParameterModel> mAutoPitchParameter;
    float mAutoPitchReference = 1;
    float mAutoPitchAtMinimum = 0;

    EvaluatorProgram mConditions; // under which it triggers

protected:
    float *findValue(uint32_t index) override;
    void serializeInstrument(BankStream &s); // the chunks at the end of each item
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
    WaveformLoadingMode mOldLoadingMode = WaveformLoadingMode::Undefined; // in banks before version 70
};

// Plays a sound that the host provides in a callback.
class ProgrammerInstrumentModel final : public InstrumentModel
{
public:
    ProgrammerInstrumentModel() : InstrumentModel(ModelType::ProgrammerInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::ProgrammerInstrument};
    static constexpr const char *kName = "ProgrammerInstrumentModel";
    void serialize(BankStream &s) override;

    String mInstrumentName; // by which the host knows it
};

// An effect that runs as long as the instrument.
class EffectInstrumentModel final : public InstrumentModel
{
public:
    EffectInstrumentModel() : InstrumentModel(ModelType::EffectInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::EffectInstrument};
    static constexpr const char *kName = "EffectInstrumentModel";
    void serialize(BankStream &s) override;

    Ref<class EffectModel> mEffect;
};

// An event within the event.
class EventInstrumentModel final : public InstrumentModel
{
public:
    struct ParameterValue
    {
        uint32_t index = UINT32_MAX;   // property index of `value`, which may be automated
        Ref<ParameterModel> parameter; // of the inner event
        float value = 3.4028235e38f;

        void serialize(BankStream &s) { s.serialize(index, parameter, value); }
    };

    EventInstrumentModel() : InstrumentModel(ModelType::EventInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::EventInstrument};
    static constexpr const char *kName = "EventInstrumentModel";
    void serialize(BankStream &s) override;

    // False if `event` is null, as it isn't loaded. If a loaded bank contains the instrument, a loaded bank must
    // contain the event, too.
    bool canInstantiate(const class EventModel *event) const;

    Ref<EventModel> mEvent;
    DynamicArray<ParameterValue> mParameterValues;
    float mIntensity = 100; // percent, of a snapshot

protected:
    float *findValue(uint32_t index) override;
};

// Makes no sound, but does something to an event or a parameter.
class CommandInstrumentModel final : public InstrumentModel
{
public:
    enum Command : uint32_t
    {
        StopEvent, // stops every instance of the target, with fade-out
        StopEventImmediately,
        SetParameter, // of the event that plays the instrument
        IncrementParameter,
        StartEvent,
        Nothing = UINT32_MAX // any other number also does nothing
    };

    CommandInstrumentModel() : InstrumentModel(ModelType::CommandInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::CommandInstrument};
    static constexpr const char *kName = "CommandInstrumentModel";
    void serialize(BankStream &s) override;

    uint32_t mCommand = Nothing;
    ZIRK_GUID mTarget = {}; // an EventModel or a ParameterModel
    float mValue = 0;

protected:
    float *findValue(uint32_t index) override;
};

class SilenceInstrumentModel final : public InstrumentModel
{
public:
    SilenceInstrumentModel() : InstrumentModel(ModelType::SilenceInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::SilenceInstrument};
    static constexpr const char *kName = "SilenceInstrumentModel";
    void serialize(BankStream &s) override;

    float mLengthMs = 0;

protected:
    float *findValue(uint32_t index) override;
};

enum class PlaylistPlayMode : uint32_t
{
    SequentialLocalReset, // in order; each event instance has its own position, and starts over when it restarts
    Random,               // at random by weight
    Shuffle,              // at random by weight, without playing an entry twice in a row
    SequentialGlobal,     // in order; all event instances share one position
    SequentialLocal,      // in order; each event instance has its own position, and keeps it when it restarts
    Undefined,
    Count
};
enum class PlaylistSelectionMode : uint32_t
{
    Once,         // chooses an entry once and keeps it
    EveryTrigger, // chooses an entry at each trigger
    Undefined,
    Count
};

struct PlaylistEntry
{
    Ref<InstrumentModel> instrument;
    float weight = 0;

    void serialize(BankStream &s) { s.serialize(instrument, weight); }
};

class PlaylistInstrumentModel : public InstrumentModel
{
public:
    using InstrumentModel::InstrumentModel;
    static constexpr TypeSet kTypes = {ModelType::MultiInstrument, ModelType::ScattererInstrument};
    static constexpr const char *kName = "PlaylistInstrumentModel";

    int findEntry(const ZIRK_GUID &instrument) const // -1 for none
    {
        const auto isIt = [&](const PlaylistEntry &entry) { return entry.instrument == instrument; };
        const auto found = std::find_if(mEntries.begin(), mEntries.end(), isIt);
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
    static constexpr int32_t kEndlessCount = 33;

    ScattererInstrumentModel() : PlaylistInstrumentModel(ModelType::ScattererInstrument) {}
    static constexpr TypeSet kTypes = {ModelType::ScattererInstrument};
    static constexpr const char *kName = "ScattererInstrumentModel";

    // Overridden for the spawn count, which is an integer.
    bool getPropertyInfo(uint32_t index, float &value) const override;
    ZIRK_RESULT setProperty(uint32_t index, float value) override;
    void serialize(BankStream &s) override;

    int32_t mMaxSpawnPolyphony = kUnlimited;         // maximum number of entries that play at once
    uint32_t mSpawnStealingMode = StealingMode_None; // or StealingMode_Oldest
    int32_t mSpawnCount = kEndlessCount;
    float mSpawnRate = 100;          // percent: 200 halves the intervals
    float mMinimumInterval = 0.005f; // seconds
    float mMaximumInterval = 0.005f;
    Quantization mSpawnGrid;

protected:
    float *findValue(uint32_t index) override;
};
