// Everything that plays in one event runtime, and the update pass over it. Only the update thread may use this class,
// except for members that are Relaxed.
#pragma once
#include "event/eventcontainer.h"
#include "instrument/playlistorder.h"
#include "playback/bus.h"
#include "playback/parameterindex.h"
#include "playback/playbackcore.h"
#include "runtime/timestamp.h"

// The arguments of PlaybackSystem::init.
struct PlaybackSettings
{
    ZIRK::System *system;
    ModelRegistry *models;
    uint32_t runtimeFlags;
    SystemCore *core;                // the internals of `system`
    Ticks lookahead;                 // how far ahead timelines are scheduled; ignored without an update thread
    uint32_t streamingScheduleDelay; // output samples from the start of an event with streams until the event is heard
    uint32_t idleSampleDataPoolSize; // how many bytes of sample data stay in memory after their last use
};

class PlaybackSystem final : public PlaybackCore
{
public:
    ~PlaybackSystem() override;
    ZIRK_RESULT init(const PlaybackSettings &settings);

    // Called first in each pass: reads the clocks of the mixer and of all playing events, so that the host's commands
    // already use the clocks of this pass.
    ZIRK_RESULT cacheMasterClock();
    // Called when all commands of the host are executed: carries out the starts, seeks and key-offs that had to wait
    // until then.
    ZIRK_RESULT applyDeferredCalls();
    // Updates everything that plays, and then the engine. `timer` measures the time that the event runtime takes. It is
    // paused while the engine updates, and may be null.
    ZIRK_RESULT update(TimeStamp *timer);

    // --- Events. An instance belongs to its container. An instance that is released and has stopped is destroyed at
    // the end of a pass.
    ZIRK_RESULT createEventInstance(const Ref<EventModel> &id, EventInstance **instance);
    EventContainer *findContainer(const ZIRK_GUID &event) const { return mContainers.get(event); }
    template <class Callback> void eachContainer(Callback callback)
    {
        for (auto container = mContainers.begin(); container.isValid(); container.advance())
            callback(*container->value);
    }
    template <class Callback> void eachEvent(Callback callback) // `callback` must not create or destroy events
    {
        eachContainer(
            [&](EventContainer &container)
            {
                for (EventInstance *event : container.mInstances)
                    callback(*event);
            });
    }
    // Calls `callback` with each event that is not nested in another one. `callback` may call the host, which may
    // create and end events. This function leaves the new events out.
    template <class Callback> void eachRootEvent(Callback callback)
    {
        LocalArray<EventInstance *, 64> events;
        eachEvent(
            [&](EventInstance &event)
            {
                if (!event.parentEvent())
                    ZIRK_CHECK(events.pushBack(&event) == ZIRK_OK);
            });
        for (EventInstance *event : events)
            callback(*event);
    }
    ZIRK_RESULT getOrCreateContainer(const EventModel &model, EventContainer **container);
    void releaseAllEvents();      // also stops all events
    void destroyReleasedEvents(); // except for those that still play
    IntrusiveList<EventInstance, InReleased> mReleasedEvents;
    IntrusiveList<EventInstance, InFading> mFadingEvents; // stopped immediately; their last block still fades out
    // Calls `callback` with each event that plays through the bus or through its inputs. `callback` must not start or
    // stop events.
    template <class Callback> static void eachEventThrough(const BusInstance &bus, const Callback &callback)
    {
        for (PlayingEvent *event : bus.mPlayingEvents)
            callback(static_cast<EventInstance &>(*event));
        for (const BusInstance *input : bus.inputs())
            eachEventThrough(*input, callback);
    }
    // Counts the events that play through the bus, for the bus's limit. `startingEvent` is an event that is about to
    // start, and is not counted. It may be null.
    EventLimit limitOf(const BusInstance &bus, const EventInstance *startingEvent);
    // Lists the events that play through the bus, and the events that are about to start and will play through it.
    ZIRK_RESULT listEventsThrough(const BusInstance &bus, DynamicArray<EventInstance *> &events);

    // Events whose start, or whose seeks and key-offs, wait until all host calls are carried out or, during an update,
    // until all events have been updated. The events then start in the order of the list.
    DeferredStarts mDeferredStarts;
    DeferredTimelineCalls mDeferredTimelineCalls;

    // Called after a live update: applies the changed models to everything that plays.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    // --- The mixer.
    ZIRK_RESULT acquireMasterBus(const MasterBusModel &model); // also sets the mixer's speaker mode
    void relinquishMasterBus();

    // --- Global parameters.
    // Create the parameter or layout, unless it exists already.
    ZIRK_RESULT ensureGlobalParameter(const ParameterModel &model, ParameterInstance **parameter = nullptr);
    ZIRK_RESULT ensureGlobalParameterLayout(const ParameterLayoutModel &model);
    // `key`: the ID of the model, the public ID, or the name, whose case doesn't matter.
    template <class Key> ParameterInstance *findGlobalParameter(const Key &key) const
    {
        return mParameterIndex.find(key);
    }
    // Connects a layout again with its parameter, which was unloaded with a bank and has been loaded again. Returns
    // false if the layout still has its parameter, or if the parameter isn't loaded.
    bool reconnectParameter(ParameterLayoutInstance &layout);

    // --- Unloading a bank. First, onBankUnload destroys events that are only in this bank, so that nothing more is
    // loaded for them. It also gives programmer sounds that read from the bank's memory back to the host.
    void onBankUnload(const RuntimeBankModel &bank);
    // After onBankUnload, onModelUnload is called for each model of the bank. Events are destroyed with their model.
    // Everything else plays on without the part that the model described.
    void onModelUnload(ModelBase &model);
    // Called after a bank was loaded. If playing objects lack a bus, an effect or a parameter, and the new bank
    // contains the missing object, this function connects them to it.
    ZIRK_RESULT onBankLoaded();

    Relaxed<uint32_t> mMixerBytes = 0u, mSampleBytes = 0u; // written in each pass, if memory tracking is on

    Owned<PlaybackObserver> mObserver;             // gives handles to events that command instruments start
    uint32_t mInstanceSerial = 0;                  // serial number of the newest event instance
    uint32_t mStartCounter = 0;                    // number of event starts so far
    Ticks mMinLookahead = 0;                       // the smallest value of mLookahead, see adaptLookahead
    ClockTime mNextLostLoopReport = 0;             // master clock from which on reportLostLoops may warn again
    SparseArray<EventContainer> mActiveContainers; // containers of events that play
    DynamicArray<EventSpan> mEventSpans;           // used only within EventContainer::refreshVirtualEvents
    PlaylistOrders mPlaylistOrders;                // those that all events share
    IntrusiveList<ParameterInstance> mGlobalParameters;

private:
    void onInputBusDestroy(BusInstance &bus) override;
    ZIRK_RESULT updateModulatedProperties();
    ZIRK_RESULT startDeferredEvents();
    void adaptLookahead(Ticks ticksSinceLastPass);
    void reportLostLoops();             // warns if endless loops have lost their channels to other sounds
    ZIRK_RESULT finishStopsAfterFade(); // for events in mFadingEvents whose last block has faded out
    void destroyAllEvents();
    static void destroyInstances(EventContainer &container); // called when the event is unloaded
    void sumTimeUsage();
    ZIRK_RESULT sumMemoryUsage();
    void destroyGlobalParameter(ParameterInstance *parameter);
    ZIRK_RESULT hotswapGlobalParameters(const HotSwapLookup &lookup);

    Map<ZIRK_GUID, EventContainer *> mContainers;
    ParameterIndex mParameterIndex;                        // finds the parameters in mGlobalParameters
    IntrusiveList<ParameterLayoutInstance> mGlobalLayouts; // owned
};
