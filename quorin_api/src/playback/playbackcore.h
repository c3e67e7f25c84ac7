// PlaybackCore contains what all objects that play need from their runtime: the engine, the models, the time, the buses
// of the mixer, and other objects that all events share. Buses, instruments and other parts of an event refer to it.
// PlaybackSystem derives from this class and plays the events.
//
// Only the update thread may use this class.
#pragma once
#include "bank/resourceloader.h"
#include "container/array.h"
#include "container/intrusivelist.h"
#include "container/map.h"
#include "playback/clock.h"
#include "playback/listeners.h"
#include "runtime/memory.h"
#include "runtime/random.h"
#include "runtime/relaxed.h"

#include <algorithm>

class BusInstance;
class BusModel;
class EffectInstance;
class EffectModel;
class HotSwapLookup;
class InstanceFactory;
class ModulatorManager;
class PlaybackProperty;
class PlayingEvent;
class ProgrammerSounds;
class SnapshotManager;
class SystemCore;
class VCAInstance;
class VCAModel;
namespace ZIRK
{
class System;
}

// Tags of lists.
struct InModulatedProperties;
struct InBuses; // mGlobalBuses, mInputBuses or mEventBuses
struct InPendingPauses;

// Objects that belong to no event have this number instead of the event's serial number.
constexpr uint32_t kNoEventSerial = UINT32_MAX;

// Identifies a bus by its model and by the serial number of its event, because each event instance has its own tracks.
struct BusKey
{
    ZIRK_GUID model;
    uint32_t eventSerial;

    bool operator==(const BusKey &) const = default;
    friend uint32_t keyHash(const BusKey &key) { return ::keyHash(key.model) ^ key.eventSerial; }
};

class PlaybackCore
{
public:
    PlaybackCore();
    virtual ~PlaybackCore();

    ZIRK::System *mSystem = nullptr;
    SystemCore *mEngine = nullptr;    // the internals of mSystem
    ModelRegistry *mLookup = nullptr; // finds the models of all loaded banks by their IDs

    // --- Time.
    ClockTime mMasterClock = 0;     // clock of the engine's master channel group, read at the start of each update pass
    ClockTime mLastUpdateClock = 0; // mMasterClock of the previous pass
    float mElapsedSeconds = 0;      // time between the last two update passes
    MixerRate mRate;
    uint32_t mDSPBufferLength = 0;        // length of a mixer block, in output samples
    Ticks mLookahead = 0;                 // timelines are scheduled this far ahead of what is heard
    uint32_t mStreamingScheduleDelay = 0; // start delay of events that play streams, in output samples
    uint32_t mUpdateCounter = 0;          // number of update passes so far

    // --- Settings.
    // Update passes run on a thread of the runtime, not in the host's call of System::update.
    bool mAsynchronous = false;
    bool mRightHanded = false;    // whether 3D positions use a right-handed coordinate system
    bool mMeterAll = false;       // whether all units measure their levels, because a tool shows them
    bool mMemoryTracking = false; // whether the memory of events and buses is measured, for the host
    // What the update thread does now. If the host calls functions in a callback, they run in the phase in which the
    // callback was called.
    enum Phase : int
    {
        HostCalls,       // executes calls that the host has made since the last pass
        Starting,        // starts events whose start had to wait for the host's other calls
        Updating,        // updates everything that plays
        StartingDeferred // starts events that the host has started in callbacks during Updating
    };
    Phase mPhase = HostCalls;

    // Returns a random number that is at least `minimum` and below `maximum`. Tests and replays depend on the order of
    // the calls, so don't add or move a call without need.
    float random(float minimum, float maximum);
    Random mRandom{0xF55EED01};

    Listeners mListeners;

    // --- What all events share.
    Owned<SnapshotManager> mSnapshotManager;
    Owned<ModulatorManager> mModulators;     // for objects that belong to no event; their time is mMasterClock
    Owned<InstanceFactory> mInstanceFactory; // for objects that belong to no event
    Owned<SoundLoader> mSoundLoader;
    Owned<ResourceLoader> mResourceLoader;
    // The properties that modulators change now.
    IntrusiveList<PlaybackProperty, InModulatedProperties> mModulatedProperties;
    // Limits how many instruments play. Events and playlists can contain each other, so a damaged or badly made bank
    // could start instruments without end. Instruments beyond these limits don't start.
    static constexpr int kMaxInstruments = 4096;
    // Each event instance that the host has created raises the limit kMaxInstruments by this number.
    static constexpr int kInstrumentsPerHostEvent = 16;
    // Limits how many instruments one call of the runtime can start. Without this limit, a call could never return,
    // because each instrument can start others.
    static constexpr int kMaxStarts = 1024;
    // Limits the work of one update pass. To find out when a playlist or a nested event ends, everything inside it is
    // scheduled ahead. If a damaged bank has events and playlists that contain each other, this work can double with
    // each level, and a pass could take minutes. Beyond the limit, only the first kAlwaysPlayedDepth levels continue.
    // Searches for a jump count, too: one for each point of the musical grid that is tried.
    static constexpr int kMaxPassWork = 32768;
    static constexpr int kAlwaysPlayedDepth = 2;
    // `depth` is how many playlists and events contain the instrument.
    bool hasRoomForInstrument(int depth)
    {
        const bool hasRoom = mInstrumentCount < kMaxInstruments + kInstrumentsPerHostEvent * mHostEventCount &&
                             mStartBudget.instrumentStarts < kMaxStarts &&
                             (depth < kAlwaysPlayedDepth || mPassWork < kMaxPassWork);
        mHasSkippedInstruments |= !hasRoom;
        return hasRoom;
    }
    // Whether a playlist or a nested event may be scheduled ahead. The work grows with the depth, because the clocks of
    // all levels above are read.
    bool mayScheduleAhead(int depth)
    {
        countPassWork(depth);
        return depth < kAlwaysPlayedDepth || mPassWork < kMaxPassWork;
    }
    void countPassWork(int work) { mPassWork = std::min(mPassWork + work, kMaxPassWork); }
    int mPassWork = 0;        // work since the last pass that kMaxPassWork limits
    int mInstrumentCount = 0; // number of instruments that play now
    int mHostEventCount = 0;  // number of event instances that the host has created
    // Counts the starts that kMaxStarts limits.
    struct StartBudget
    {
        // How many EventCallbacks::DeferScopes exist. Such a scope exists while an event starts or is updated.
        // Events can start other events, so scopes can be nested. The outermost one sets instrumentStarts to 0.
        int hostCallDeferrals = 0;
        int instrumentStarts = 0; // how many instruments the present call of the runtime has started
    };
    StartBudget mStartBudget;
    bool mHasSkippedInstruments = false; // whether a limit has kept instruments from starting since the last pass
    int mTimelineJumps = 0;              // number of jumps of all playheads since the last pass
    int mLostLoops = 0; // number of endless loops that have lost their channels since the log last reported this

    // --- Buses. Buses of the mixer are shared and reference-counted. Tracks belong to one event instance, and are
    // destroyed with it.
    //
    // Returns the event's track for this model or, if it has none, the bus of the mixer. Creates the bus if necessary.
    // A bus of the mixer gets one more reference, which relinquishBusInstance removes.
    ZIRK_RESULT acquireBusInstance(const ZIRK_GUID &bus, PlayingEvent *event, BusInstance **instance);
    // Removes a reference. A bus of the mixer without references is destroyed when it has become silent.
    void relinquishBusInstance(BusInstance *instance);
    void destroyIdleBuses(); // destroys the buses in mReleasedBuses that are no longer heard
    // Destroy the objects that play an unloaded model: the bus of the mixer, the VCA, or the effects on all buses and
    // tracks. Everything else continues to play. The tracks that play an unloaded model are destroyed later, with their
    // event.
    void onBusUnload(const BusModel &bus);
    void onVCAUnload(const VCAModel &vca);
    void onEffectUnload(const EffectModel &effect);
    // Called after a bank was loaded: connects buses, effects and VCAs that were missing until now.
    ZIRK_RESULT connectMissingParts();
    void destroyBusInstance(BusInstance *instance);
    // Finds a bus of the mixer, which all events share. Returns null if no instance of the bus exists now.
    BusInstance *findSharedBus(const ZIRK_GUID &bus) const { return mBuses.get({bus, kNoEventSerial}); }
    // Buses to pause or resume at the end of the pass. All of them change in the same mixer block, so that sounds in
    // sync stay in sync.
    IntrusiveList<BusInstance, InPendingPauses> mPendingPauses;
    ZIRK_RESULT applyPauses();

    IntrusiveList<BusInstance, InBuses> mGlobalBuses; // buses of the mixer, except its input buses
    IntrusiveList<BusInstance, InBuses> mInputBuses;  // input buses of the mixer, which events play into
    IntrusiveList<BusInstance, InBuses> mEventBuses;  // the tracks of all events
    BusInstance *mMasterBus = nullptr;
    // Whether an authoring tool has muted the bus with this model.
    bool isModelMarked(const ZIRK_GUID &model) const { return mMarkedModels.contains(model); }
    // The effects whose levels an authoring tool shows. A map that is used as a set: all its values are true.
    Map<ZIRK_GUID, bool> mMeteredEffects;
    ZIRK_RESULT setModelMarked(const ZIRK_GUID &bus, bool muted); // mutes the bus for an authoring tool, or unmutes it

    // Sidechains on buses of the mixer, and the effects on these buses that can receive the signal of a sidechain;
    // see PlayingEvent::sideChainEffects.
    DynamicArray<EffectInstance *> mSideChainEffects;

    IntrusiveList<ProgrammerSounds> mProgrammerSounds; // of events that have to give sounds back to the host

    // Called after a live update: adapts all buses, tracks and VCAs to their changed models.
    ZIRK_RESULT hotswapBuses(const HotSwapLookup &lookup);

    // Returns the VCA with one more reference. `instance` becomes null, without an error, if no loaded bank contains
    // the VCA.
    ZIRK_RESULT acquireVCAInstance(const ZIRK_GUID &vca, VCAInstance **instance);
    void relinquishVCAInstance(VCAInstance *instance); // removes the reference that acquireVCAInstance has added
    VCAInstance *findVCA(const ZIRK_GUID &vca) const { return mVCAs.get(vca); }

protected:
    // Called before an input bus is destroyed. The events that play into it continue without it.
    virtual void onInputBusDestroy(BusInstance &) {}

private:
    template <class Step> ZIRK_RESULT eachVCA(Step step);

    Map<ZIRK_GUID, bool> mMarkedModels; // a set of the buses that an authoring tool has muted; all values are true
    Map<BusKey, BusInstance *> mBuses;  // the buses of the mixer and the tracks of all events
    DynamicArray<BusInstance *> mReleasedBuses; // buses without references that still sound
    Map<ZIRK_GUID, VCAInstance *> mVCAs;
};
