// Everything that plays in one runtime, and the pass over it. All of it belongs to the update thread.
#pragma once
#include "event/eventcontainer.h"
#include "playback/bus.h"
#include "playback/parameterindex.h"
#include "playback/playbackcore.h"
#include "runtime/memory_tracking.h"
#include "runtime/timestamp.h"

struct PlaybackSettings
{
    ZIRK::System *system;
    ModelRegistry *models;
    uint32_t runtimeFlags;
    const SystemCore *core; // of the same engine
    Ticks lookahead;        // with a thread of its own
    uint32_t streamingScheduleDelay;
    uint32_t idleSampleDataPoolSize;
};

class PlaybackSystem final : public PlaybackCore
{
public:
    ~PlaybackSystem() override;
    ZIRK_RESULT init(const PlaybackSettings &settings);

    // At the start of each pass: the host's commands already find its clocks.
    ZIRK_RESULT cacheMasterClock();
    // Once they are done: what had to wait for all of them starts.
    ZIRK_RESULT finishCalls();
    // The engine's own update is not counted by the timer.
    ZIRK_RESULT update(TimeStamp *timer);

    // --- Events. An instance belongs to its container, and goes at the end of a pass after its release.
    ZIRK_RESULT createEventInstance(const Ref<EventModel> &id, EventInstance **instance);
    EventContainer *findContainer(const ZIRK_GUID &event) const { return mContainers.get(event); }
    template <class Step> void eachContainer(Step step)
    {
        for (auto container = mContainers.begin(); container.isValid(); container.advance())
            step(*container->value);
    }
    ZIRK_RESULT getOrCreateContainer(const EventModel &model, EventContainer **container);
    void releaseAllEvents();      // stops them, too
    void destroyReleasedEvents(); // that have stopped
    IntrusiveList<EventInstance, InReleased> mReleasedEvents;
    IntrusiveList<EventInstance, InFading> mFadingEvents;   // that have been stopped at once
    IntrusiveList<EventInstance, InLending> mLendingEvents; // that have sounds to give back to the host
    // Those that have not stopped. The step must start and stop none.
    template <class Step> static void eachEventThrough(const BusInstance &bus, const Step &step)
    {
        for (PlayingEvent *event : bus.mPlayingEvents)
            step(static_cast<EventInstance &>(*event));
        for (const BusInstance *input : bus.inputs())
            eachEventThrough(*input, step);
    }
    EventLimit limitOf(const BusInstance &bus, const EventInstance *newcomer); // who doesn't count yet
    // That play through it, or are to start.
    ZIRK_RESULT listEventsThrough(const BusInstance &bus, DynamicArray<EventInstance *> &events);

    // --- Sample data, which are there as long as somebody holds them.
    static ZIRK_RESULT holdSampleData(EventModel &model);
    static void releaseSampleData(EventModel &model);
    static LoadingState getSampleLoadingState(const EventModel &model);
    static void retryFailedSamples(const EventModel &model);
    static BankTag bankTagOf(const EventModel &model);

    // Once the host's calls are done, or when all events have moved on: in the order of his last calls.
    void startLater(EventInstance &event)
    {
        forgetStart(event);
        mLateStarts.pushBack(&event);
    }
    static bool isToStart(const EventInstance &event) { return LateStarts::isLinked(&event); }
    static bool forgetStart(EventInstance &event) { return LateStarts::unlink(&event); } // false: it was not to start

    // Seeks and key-offs of what plays, once the host's calls are done.
    void moveLater(EventInstance &event)
    {
        if (!LateMoves::isLinked(&event))
            mLateMoves.pushBack(&event);
    }
    static bool forgetMove(EventInstance &event) { return LateMoves::unlink(&event); } // false: it was not to move

    // After a live update everything that plays follows its models.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    // --- The mixer.
    ZIRK_RESULT acquireMasterBus(const MasterBusModel &model);
    void relinquishMasterBus();

    // --- Parameters of the whole runtime.
    ZIRK_RESULT ensureGlobalParameter(const ParameterModel &model, ParameterInstance **parameter = nullptr);
    ZIRK_RESULT ensureGlobalParameterLayout(const ParameterLayoutModel &model);
    // `key`: the ID of its model, the public one, or its name in any case.
    template <class Key> ParameterInstance *findGlobalParameter(const Key &key) const
    {
        return mParameterIndex.find(key);
    }
    bool regainParameter(ParameterLayoutInstance &layout); // that had gone with its bank; false if it lacks none

    // --- A bank goes. First what only it has comes to its end, so that nothing is loaded for it any more, and so do
    // sounds that the host has lent out of its memory.
    void onBankLeaving(const RuntimeBankModel &bank);
    // Then each model. Events end with theirs; what else plays on, without that part.
    void onModelLeaving(ModelBase &model);
    ZIRK_RESULT onBankLoaded(); // what has been missing may have come

    ZIRK_RESULT getOrCreateSharedPlaylistOrder(const PlaylistInstrumentModel &model, SequentialPlaylistOrder **order);

    Relaxed<uint32_t> mMixerBytes = 0u, mSampleBytes = 0u; // with memory tracking, as the last pass saw them

    Owned<EventHostSide> mHostSide; // who gives handles to events that other events start
    uint32_t mInstanceSerial = 0;
    uint32_t mStartCounter = 0;
    Ticks mLeastLookahead = 0;
    ClockTime mNextLossReport = 0;
    SparseArray<EventContainer> mActiveContainers;
    DynamicArray<EventSpan> mScratch;
    IntrusiveList<ParameterInstance> mGlobalParameters;

private:
    void onInputBusLeaving(BusInstance &bus) override;
    ZIRK_RESULT updateModulatedProperties();
    ZIRK_RESULT startLateOnes();
    ZIRK_RESULT endPhase();
    void adaptLookahead(Ticks mixed);
    void reportLostLoops();
    ZIRK_RESULT returnSounds();
    ZIRK_RESULT endFadedSounds();
    template <class Step> void eachRootEvent(Step step); // that is nested in no other
    // For what calls the host, who may make others, and end what is nested in them.
    void listRootEvents(DynamicArray<EventInstance *> &events);
    void destroyAllEvents();
    static void endInstances(EventContainer &container);
    void sumTimeUsage();
    ZIRK_RESULT sumMemoryUsage();
    void destroyGlobalParameter(ParameterInstance *parameter);
    ZIRK_RESULT hotswapGlobalParameters(const HotSwapLookup &lookup);

    Map<ZIRK_GUID, EventContainer *> mContainers;
    using LateStarts = IntrusiveList<EventInstance, InStarting>;
    LateStarts mLateStarts;
    using LateMoves = IntrusiveList<EventInstance, InMoving>;
    LateMoves mLateMoves;
    ParameterIndex mParameterIndex;                        // of the global ones
    IntrusiveList<ParameterLayoutInstance> mGlobalLayouts; // owned
    Map<ZIRK_GUID, SequentialPlaylistOrder *> mPlaylistOrders;
};
