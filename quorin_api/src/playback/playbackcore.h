// What everything that plays needs of its runtime: the engine, the models, the time, and the objects that all events
// share. PlaybackSystem, which plays events, derives from it; the rooms below hold a `PlaybackCore &`.
//
// All of it belongs to the update thread, but for what is Relaxed.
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

// Which of its lists an element is in.
struct InModulatedProperties;
struct InBuses; // of the mixer, its inputs, or events
struct InEvent; // that it belongs to
struct InPauses;

// For the index of what belongs to no event.
constexpr uint32_t kSharedIndex = UINT32_MAX;

// What exists once for each event instance is found by its model and that event's serial.
struct InstanceKey
{
    ZIRK_GUID model;
    uint32_t index;

    bool operator==(const InstanceKey &) const = default;
    friend uint32_t keyHash(const InstanceKey &key) { return ::keyHash(key.model) ^ key.index; }
};

class PlaybackCore
{
public:
    PlaybackCore();
    virtual ~PlaybackCore();

    ZIRK::System *mSystem = nullptr;
    const SystemCore *mEngine = nullptr; // the same engine
    ModelRegistry *mLookup = nullptr;

    // --- Time.
    ClockTime mMasterClock = 0;     // of the engine's master group, as the pass has read it
    ClockTime mLastUpdateClock = 0; // of the pass before
    MixerRate mRate;
    uint32_t mDSPBufferLength = 0;
    Ticks mLookahead = 0;                 // so far ahead of the sound timelines are laid out
    uint32_t mStreamingScheduleDelay = 0; // samples; for events that play streams
    uint32_t mUpdateCounter = 0;          // of passes

    // --- Settings.
    bool mAsynchronous = false; // the runtime has a thread of its own
    bool mRightHanded = false;
    bool mMeterAll = false; // all units measure their levels, for tools
    bool mMemoryTracking = false;
    bool mMeasuresTime = false; // of events, for hosts and tools
    // Of an update. What a host calls in callbacks belongs to the one that it came from.
    enum Phase : int
    {
        HostCalls,
        Starting,
        MovingOn,
        StartingLate // what had to wait meanwhile
    };
    Phase mPhase = HostCalls;

    // In [minimum, maximum); the order of calls decides who gets which number.
    float random(float minimum, float maximum);
    Random mRandom{0xF55EED01};

    Listeners mListeners;

    // --- What all events share.
    Owned<SnapshotManager> mSnapshotManager;
    Owned<ModulatorManager> mModulators;     // their clock is the master clock
    Owned<InstanceFactory> mInstanceFactory; // for what belongs to no event
    Owned<SoundLoader> mSoundLoader;
    Owned<ResourceLoader> mResourceLoader;
    IntrusiveList<PlaybackProperty, InModulatedProperties> mModulatedProperties;
    // Playlists and events may contain each other many times over. What has no room is left out.
    static constexpr int kMostInstruments = 4096;
    static constexpr int kMostMoreForEach = 16; // event of the host: how many of these play is up to him
    static constexpr int kMostStarts = 1024;    // of one event at a time, with all that it leads to
    bool hasRoomForInstrument()
    {
        const bool hasRoom = mInstrumentCount < kMostInstruments + kMostMoreForEach * mHostEvents &&
                             mWork.instrumentStarts < kMostStarts;
        mHasLeftOut |= !hasRoom;
        return hasRoom;
    }
    int mInstrumentCount = 0; // that play
    int mHostEvents = 0;      // instances that the host has made
    struct Work
    {
        int events = 0; // the first of them has led to that of the others
        int instrumentStarts = 0;
    };
    Work mWork;
    bool mHasLeftOut = false; // since the last pass
    int mTimelineJumps = 0;   // since the last pass
    int mLostLoops = 0;       // endless ones whose channel went to another sound, since the log told of them

    // --- Buses. Those of the mixer are shared and counted; those of an event belong to it and go with it.
    // Finds the event's own bus of that model, else the shared one, else makes it. A shared one gains a reference.
    ZIRK_RESULT acquireBusInstance(const ZIRK_GUID &bus, PlayingEvent *event, BusInstance **instance);
    // A shared bus that nobody needs any more goes when it has fallen silent.
    void relinquishBusInstance(BusInstance *instance);
    void destroyIdleBuses();
    // A model goes, and what plays it in the mixer; buses and events play on without that. The tracks of an event stay
    // with it.
    void onBusLeaving(const BusModel &bus);
    void onVCALeaving(const VCAModel &vca);
    void onEffectLeaving(const EffectModel &effect);
    ZIRK_RESULT regainParts(); // and others have come
    void destroyBusInstance(BusInstance *instance);
    BusInstance *findSharedBus(const ZIRK_GUID &bus) const { return mBuses.get({bus, kSharedIndex}); }
    // Those that are to stand still or go on, in one block: what plays in step stays so.
    IntrusiveList<BusInstance, InPauses> mPauses;
    ZIRK_RESULT applyPauses();

    IntrusiveList<BusInstance, InBuses> mGlobalBuses;
    IntrusiveList<BusInstance, InBuses> mInputBuses;
    IntrusiveList<BusInstance, InBuses> mEventBuses;
    BusInstance *mMasterBus = nullptr;
    bool isModelMarked(const ZIRK_GUID &model) const { return mMarkedModels.contains(model); } // muted by a tool
    Map<ZIRK_GUID, bool> mMeteredEffects; // that a tool wants to see in detail
    ZIRK_RESULT setModelMarked(const ZIRK_GUID &bus, bool marked);

    // Of the mixer; see PlayingEvent::sideChainEffects.
    DynamicArray<EffectInstance *> mSideChainEffects;

    // After a live update: buses and VCAs, also those of events.
    ZIRK_RESULT hotswapBuses(const HotSwapLookup &lookup);

    // Null, without an error, when no bank has brought the VCA.
    ZIRK_RESULT acquireVCAInstance(const ZIRK_GUID &vca, VCAInstance **instance);
    void relinquishVCAInstance(VCAInstance *instance);
    VCAInstance *findVCA(const ZIRK_GUID &vca) const { return mVCAs.get(vca); }

protected:
    // An event plays on without an input bus that goes.
    virtual void onInputBusLeaving(BusInstance &) {}

private:
    template <class Step> ZIRK_RESULT eachVCA(Step step);

    Map<ZIRK_GUID, bool> mMarkedModels;
    Map<InstanceKey, BusInstance *> mBuses;
    DynamicArray<BusInstance *> mReleasedBuses; // still heard, but needed by nobody
    Map<ZIRK_GUID, VCAInstance *> mVCAs;
};
