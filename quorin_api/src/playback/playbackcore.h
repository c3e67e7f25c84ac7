// What everything that plays needs from its runtime: the engine, the models, the time, and the objects that all events
// share. PlaybackSystem, which plays events, derives from PlaybackCore. Buses, instruments and other parts of an event
// hold a `PlaybackCore &`.
//
// Only the update thread may use this class, except for members that are Relaxed.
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

class BusInstance;
class BusModel;
class EffectInstance;
class EffectModel;
class HotSwapLookup;
class InstanceFactory;
class ModulatorManager;
class PlaybackProperty;
class PlayingEvent;
class SnapshotManager;
class SystemCore;
class VCAInstance;
class VCAModel;
namespace ZIRK
{
class System;
}

// Tags of IntrusiveList: they say which of its lists an element is in.
struct InModulatedProperties;
struct InBuses; // all buses of the mixer, all input buses, or all tracks of events
struct InEvent; // all tracks of one event
struct InPendingPauses;

// InstanceKey::eventSerial of objects that belong to no event.
constexpr uint32_t kNoEventSerial = UINT32_MAX;

// An object that exists once for each event instance is found by its model and the serial of that event.
struct InstanceKey
{
    ZIRK_GUID model;
    uint32_t eventSerial;

    bool operator==(const InstanceKey &) const = default;
    friend uint32_t keyHash(const InstanceKey &key) { return ::keyHash(key.model) ^ key.eventSerial; }
};

class PlaybackCore
{
public:
    PlaybackCore();
    virtual ~PlaybackCore();

    ZIRK::System *mSystem = nullptr;
    const SystemCore *mEngine = nullptr; // core of the same engine
    ModelRegistry *mLookup = nullptr;

    // --- Time.
    ClockTime mMasterClock = 0;     // clock of the engine's master group, read at the start of the pass
    ClockTime mLastUpdateClock = 0; // mMasterClock in the pass before
    MixerRate mRate;
    uint32_t mDSPBufferLength = 0;
    Ticks mLookahead = 0;                 // how far timelines are scheduled ahead of what is heard
    uint32_t mStreamingScheduleDelay = 0; // samples; for events that play streams
    uint32_t mUpdateCounter = 0;          // number of passes

    // --- Settings.
    bool mAsynchronous = false; // the runtime has an update thread of its own
    bool mRightHanded = false;
    bool mMeterAll = false; // all units measure their levels, for tools
    bool mMemoryTracking = false;
    bool mMeasuresTime = false; // CPU time of events, for hosts and tools
    // Phases of an update. What the host calls in a callback belongs to the phase of that callback.
    enum Phase : int
    {
        HostCalls,
        Starting,
        Updating,
        StartingDeferred // events that had to wait until all others were updated
    };
    Phase mPhase = HostCalls;

    // A random number in [minimum, maximum). The order of the calls decides which number each caller gets.
    float random(float minimum, float maximum);
    Random mRandom{0xF55EED01};

    Listeners mListeners;

    // --- What all events share.
    Owned<SnapshotManager> mSnapshotManager;
    Owned<ModulatorManager> mModulators;     // run by the master clock
    Owned<InstanceFactory> mInstanceFactory; // for objects that belong to no event
    Owned<SoundLoader> mSoundLoader;
    Owned<ResourceLoader> mResourceLoader;
    IntrusiveList<PlaybackProperty, InModulatedProperties> mModulatedProperties;
    // Limits, as playlists and events may contain each other many times over. Instruments beyond these are left out.
    static constexpr int kMaxInstruments = 4096;
    // Added to kMaxInstruments for each event that the host has created: the host decides how many events play.
    static constexpr int kMaxPerHostEvent = 16;
    // How many instruments one event may start at a time, including all that its instruments start.
    static constexpr int kMaxStarts = 1024;
    bool hasRoomForInstrument()
    {
        const bool hasRoom = mInstrumentCount < kMaxInstruments + kMaxPerHostEvent * mHostEventCount &&
                             mStartBudget.instrumentStarts < kMaxStarts;
        mHasSkippedInstruments |= !hasRoom;
        return hasRoom;
    }
    int mInstrumentCount = 0; // instruments that play now
    int mHostEventCount = 0;  // instances that the host has made
    struct StartBudget
    {
        int busyScopes = 0; // number of BusyScopes of all events; when the first one begins, instrumentStarts is reset
        int instrumentStarts = 0;
    };
    StartBudget mStartBudget;
    bool mHasSkippedInstruments = false; // since the last pass
    int mTimelineJumps = 0;              // since the last pass
    int mLostLoops = 0; // endless loops that have lost their channel to another sound since the last log message

    // --- Buses. Buses of the mixer are shared and reference-counted. Tracks of an event belong to the event, and are
    // destroyed with it.
    // Finds the event's own bus of that model, or else the shared one. If there is none, creates a bus. A shared bus
    // gains a reference.
    ZIRK_RESULT acquireBusInstance(const ZIRK_GUID &bus, PlayingEvent *event, BusInstance **instance);
    // A shared bus without references is destroyed once it has fallen silent.
    void relinquishBusInstance(BusInstance *instance);
    void destroyIdleBuses();
    // A model is being unloaded: destroys the objects of the mixer that it describes. Other buses and events play on
    // without them. Tracks of events are destroyed with their event, not here.
    void onBusUnload(const BusModel &bus);
    void onVCAUnload(const VCAModel &vca);
    void onEffectUnload(const EffectModel &effect);
    ZIRK_RESULT connectMissingParts(); // connects parts that were missing until a bank was loaded
    void destroyBusInstance(BusInstance *instance);
    BusInstance *findSharedBus(const ZIRK_GUID &bus) const { return mBuses.get({bus, kNoEventSerial}); }
    // Buses that are to be paused or resumed. All of them change in the same block, so that synchronous sounds stay so.
    IntrusiveList<BusInstance, InPendingPauses> mPendingPauses;
    ZIRK_RESULT applyPauses();

    IntrusiveList<BusInstance, InBuses> mGlobalBuses;
    IntrusiveList<BusInstance, InBuses> mInputBuses;
    IntrusiveList<BusInstance, InBuses> mEventBuses;
    BusInstance *mMasterBus = nullptr;
    bool isModelMarked(const ZIRK_GUID &model) const { return mMarkedModels.contains(model); } // muted by a tool
    Map<ZIRK_GUID, bool> mMeteredEffects; // effects whose levels a tool watches
    ZIRK_RESULT setModelMarked(const ZIRK_GUID &bus, bool marked);

    // The side chains of the mixer, and effects that listen to them; see PlayingEvent::sideChainEffects.
    DynamicArray<EffectInstance *> mSideChainEffects;

    // After a live update: all buses and VCAs follow their models, also the tracks of events.
    ZIRK_RESULT hotswapBuses(const HotSwapLookup &lookup);

    // `instance` is null, without an error, when no bank has the VCA.
    ZIRK_RESULT acquireVCAInstance(const ZIRK_GUID &vca, VCAInstance **instance);
    void relinquishVCAInstance(VCAInstance *instance);
    VCAInstance *findVCA(const ZIRK_GUID &vca) const { return mVCAs.get(vca); }

protected:
    // An input bus is being destroyed. Its events play on without it.
    virtual void onInputBusDestroy(BusInstance &) {}

private:
    template <class Step> ZIRK_RESULT eachVCA(Step step);

    Map<ZIRK_GUID, bool> mMarkedModels;
    Map<InstanceKey, BusInstance *> mBuses;
    DynamicArray<BusInstance *> mReleasedBuses; // still heard, but without references
    Map<ZIRK_GUID, VCAInstance *> mVCAs;
};
