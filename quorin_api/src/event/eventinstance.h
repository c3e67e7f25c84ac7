// One playing event. The event itself only knows its life: the states from its start to its end. Its parts do the rest:
//
//     TimelineInstance    where the playhead is, and where it jumps and halts
//     Triggers            which instruments play
//     EventPosition       where the event is in the world
//     ProgrammerSounds    sounds that the host lends to the event
//     EventCallbacks      callbacks to the host
//
//     eventinstance.cpp                start, update, output to the mixer
//     eventinstance_stop.cpp           the states between a stop and its end
//     eventinstance_time.cpp           seeks and key-offs; when the event begins and ends
//     eventinstance_settings.cpp       what the host sets
//     eventinstance_create.cpp         creation and destruction
//     eventinstance_instruments.cpp    creation of the event's instruments
//     eventinstance_usage.cpp          CPU time and memory
//     eventinstance_hotswap.cpp        a sound designer changes the event while it plays
//     eventlimit.cpp                   limits of the buses that the event plays through
//
// A nested event is played by an instrument of another event, its parent. A root event isn't nested. The successor of a
// nested event is what its parent event plays next: it begins where the nested event ends. A snapshot is an event that
// makes no sound, but changes properties of the mixer while it plays.
//
// An event is destroyed in an update pass, never during one of its callbacks. So the event still exists when a callback
// returns, whatever the host has called in it.
#pragma once
#include "container/sparsearray.h"
#include "event/eventshadow.h"
#include "instrument/playlistorder.h"
#include "instrument/timeline.h"
#include "instrument/triggers.h"
#include "model/event.h"
#include "playback/instancefactory.h"
#include "playback/programmersounds.h"
#include "playback/snapshot.h"

#include <optional>

class EventContainer;
class EventInstance;
class EventInstrumentInstance;
class PlaybackSystem;
struct FullBus;
// Tags of the lists that an event can be in. The list without a tag is EventContainer::mInstances.
struct InFading;                // PlaybackSystem::mFadingEvents: stopped, but its last block still fades out
struct InDeferredTimelineCalls; // PlaybackSystem::mDeferredTimelineCalls: seeks and key-offs wait
struct InParent;                // EventInstance::mNestedEvents of the parent event
struct InReleased;              // PlaybackSystem::mReleasedEvents: will be destroyed when the event has stopped
struct InDeferredStarts;        // PlaybackSystem::mDeferredStarts: a call of start waits
using DeferredStarts = IntrusiveList<EventInstance, InDeferredStarts>;
using DeferredTimelineCalls = IntrusiveList<EventInstance, InDeferredTimelineCalls>;

class EventInstance final : public EventContext,
                            public PlaybackPropertyOwner,
                            public SparseItem,
                            public ListNode<EventInstance>,
                            public ListNode<EventInstance, InParent>,
                            public ListNode<EventInstance, InReleased>,
                            public ListNode<EventInstance, InDeferredStarts>,
                            public ListNode<EventInstance, InDeferredTimelineCalls>,
                            public ListNode<EventInstance, InFading>
{
public:
    // The order matters: in all states after Playing, the event is ending.
    enum class State : uint8_t
    {
        Stopped, // may still fade out for one block: see isFadingAfterStop()
        PreparingToStart,
        DelayedForSampleData,
        Playing,
        Releasing,      // the release envelopes of the event and its instruments play
        FadingOut,      // the instruments fade out within a block
        WaitingForIdle, // only the tails of effects are still heard
        Finishing,      // waits until the host has got all its programmer sounds back
        StopPending     // stops in the next update
    };
    State state() const { return mState; }
    uint32_t getPlaybackState() const; // a ZIRK_QUORIN_PLAYBACK_STATE

    // `parent` is the event that this one is nested in; null for events that the host or a command instrument creates.
    static ZIRK_RESULT create(PlaybackSystem &system, EventModel &model, EventInstance *parent,
                              Owned<EventInstance> *instance);
    EventInstance(PlaybackSystem &system, EventModel &model, const TimelineModel &timeline, EventInstance *parent);
    ~EventInstance() override;

    ZIRK_RESULT start();
    ZIRK_RESULT update();
    ZIRK_RESULT stop(StopMode mode);
    ZIRK_RESULT seekTo(Ticks position);
    // Called when the event's owner, usually the host, no longer needs the event. The event continues to play, and is
    // destroyed at the end of the update pass in which it has stopped. This function starts no release envelopes: for
    // those, see State::Releasing.
    void release();
    bool isReleasedByOwner() const { return mIsReleasedByOwner; }

    // --- The parts of the event, see above.
    TimelineInstance &timeline() override { return mTimeline; }
    Triggers &triggers() override { return mTriggers; }
    EventPosition &position() override { return mPosition; }
    ModulatorManager &modulatorManager() override { return mModulators; }
    InstanceFactory &instanceFactory() override { return mFactory; } // creates properties, parameters and curves
    ProgrammerSounds &programmerSounds() { return mParent ? mParent->programmerSounds() : mProgrammerSounds; }
    PlaylistOrders mPlaylistOrders;    // for playlists whose order belongs to this event alone
    Owned<SnapshotInstance> mSnapshot; // null unless the event is a snapshot

    // --- Calls of the host. The first three wait until all host calls of the frame are known, because later calls may
    // decide how the event starts, or where its timeline continues.
    ZIRK_RESULT startForHost();
    ZIRK_RESULT keyOffForHost();
    ZIRK_RESULT seekForHost(Ticks position);
    ZIRK_RESULT applyDeferredTimelineCalls(); // carries out the seek and key-offs that have waited
    ZIRK_RESULT setPaused(bool paused);
    ZIRK_RESULT setAPIPitch(float pitch);
    ZIRK_RESULT setVolume(float volume);
    // `index`: a ZIRK_QUORIN_EVENT_PROPERTY. A `value` of -1 restores the value from the bank.
    ZIRK_RESULT setProperty(int index, float value);
    // `instance`: the number of the engine's reverb, from 0 to kReverbInstances - 1.
    ZIRK_RESULT setReverbLevel(int instance, float level);
    // Loads the sample data. They stay loaded as long as the event exists, so that a start doesn't have to wait for
    // them.
    ZIRK_RESULT preloadSoundData();

    // --- The host's handle.
    EventCallbacks &callbacks() { return mCallbacks; }
    // Called once for an event that the host creates. Each such event raises the limit on the number of instruments
    // that play at the same time.
    void countAsHostEvent();
    // The shadow gets the event's callbacks. It also contains a copy of the event's state, which the host's getters
    // return.
    void assignShadow(EventShadow *shadow);
    EventShadow *shadow() const { return mShadow; }
    ZIRK_RESULT fireCreatedCallback(); // also reports the event's plugin effects to the host
    void reportPluginsDestroyed();     // of the event and its instruments
    // Gives all programmer sounds back, and tells the host that the event is destroyed. The event makes no callbacks
    // afterwards.
    void detachFromHost();

    // --- Nested events.
    IntrusiveList<EventInstance, InParent> mNestedEvents;
    EventInstrumentInstance *mInstrument = nullptr; // plays this event in its parent; null for other events
    // When the instrument stops this event, on the clock of the parent group. No stop is planned for other events.
    PlannedStop plannedStop() const;
    ParameterInstance *findOwnParameter(const ZIRK_GUID &model); // finds no global parameters
    // Called when the instrument has been stopped. Release envelopes or conditions then end the event.
    ZIRK_RESULT instrumentStopped(ClockTime clock);
    bool hasRelease() const;    // whether a release envelope of the event or of its instruments plays after a stop
    bool isReleaseOver() const; // in State::Releasing: whether the event no longer has to wait for release envelopes
    // Returns the time at which all content of the event will have ended, on the event's own clock.
    EndTime getEndTime();
    // Schedules the event up to this clock, so that getEndTime knows whether the event ends before it.
    ZIRK_RESULT scheduleUpTo(ClockTime clock);

    // --- Limits on the number of events.
    // Stops this event because a limit prefers another event. If both are nested, they are scheduled ahead, and this
    // event is heard until the other one begins, in `samplesUntilHeard` mixer samples. In all other cases, it stops
    // now. If the host has also called start for this event in this frame, the event still restarts, and the limit then
    // decides again.
    ZIRK_RESULT stopForOtherEvent(double samplesUntilHeard);
    // Start and end of the event, in mixer samples from now. Nested events are scheduled ahead, so their start may lie
    // in the future. An unknown end counts as infinitely far away.
    double samplesUntilStart() const;
    double samplesUntilEnd();
    // Schedules a nested event far enough ahead to know whether it ends within `samples` mixer samples. May call the
    // host.
    ZIRK_RESULT scheduleAheadBySamples(double samples);
    // Whether the event counts for the instance limit. Events that are about to end don't count.
    bool countsForLimit();
    // Whether the event counts for the limits of buses: from its start until it is asked to stop, or ends.
    bool countsOnBuses() { return mState <= State::Playing && !mIsStoppingByConditions && countsForLimit(); }
    ZIRK_RESULT setVirtual(bool isVirtual); // a virtual event is muted, but continues to play
    bool isVirtual() const { return mIsVirtual; }
    bool isSilencedByLimit() const override { return mIsVirtual || (mParent && mParent->isSilencedByLimit()); }
    // The level that the last update has estimated. Comparisons of events use this value and don't update it, because a
    // comparison must have no side effects.
    float audibility() const { return mAudibility; }
    // The same level, but without changes that follow a sidechain of the event. Sidechains only react while the event
    // is heard, so an event that ducks itself would seem softer than the virtual ones.
    float audibilityWithoutSideChains() const { return mAudibilityWithoutSideChains; }
    // Whether nothing is heard of this event because an event around it is virtual, muted or paused. If such an event
    // counted like others, it could make the only one virtual that would be heard.
    bool isParentSilent() const { return mParent && (isOutputMuted() || mParent->isClockStopped()); }
    ZIRK_RESULT updateAudibility(); // estimates the level again if necessary. May call the host

    // --- The mixer.
    ZIRK_RESULT cacheClocks();                          // reads the clocks of the event and its instruments
    BusInstance *inputBus() const { return mInputBus; } // the bus that the event plays into; may be null
    bool isRoutedThrough(const BusInstance &bus) const;
    ZIRK_RESULT refreshOutputRouting(); // connects the event to the mixer if it plays, else disconnects it
    ZIRK_RESULT moveToGroup(ZIRK::ChannelGroup &group); // from now on, the event plays into that group
    bool isFadingAfterStop() const;                     // counts as stopped, but its last sound still fades out
    bool hasFadedOut(ClockTime mixerClock) const { return mixerClock > mFadedOutClock; }
    ZIRK_RESULT finishStop(); // disconnects a stopped event from the mixer, and resets its effects

    // --- Banks are loaded, unloaded or changed.
    EventModel &mutableModel() const { return mModel; } // for an EventDescription, which can load the sample data
    // Connects the event with its input bus and global parameters, if they were missing until now.
    ZIRK_RESULT connectMissingParts();
    void detachInputBus(); // called when the bus is unloaded; the event continues to play
    // Called when a bank that was loaded from `memory` is unloaded. Ends the instruments whose programmer sounds read
    // from this memory, and gives these sounds back to the host.
    ZIRK_RESULT returnProgrammerSoundsFrom(const void *memory);
    // Called after a live update: applies the changed models. Nested events are updated by the instruments that play
    // them.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    // --- CPU time and memory, including nested events.
    void sumTimeUsage();
    ZIRK_RESULT sumMemoryUsage();
    ZIRK_RESULT collectSampleData(SampleDataSet &samples); // adds the sample data that the event's instruments use
    TimeUsage mTimeUsage;
    uint32_t mMixerTimeInclusive = 0; // microseconds for the last mixer block, including nested events
    MemoryUsage mMemoryUsage;

    // --- EventContext and PlayingEvent: for the timeline, instruments, buses, effects and parameters.
    const EventModel &eventModel() const override { return mModel; }
    uint32_t serial() const override { return mSerial; }
    uint32_t startCounter() const override { return mStartCounter; }
    EventContext *parentEvent() override { return mParent; }
    int nestingDepth() const override;
    Ticks timelinePosition() const override { return mDeferredSeek.value_or(mTimeline.currentPosition()); }
    float tempo() const override { return mTimeline.currentTempo(); }
    ClockTime clock() const override;
    ClockTime scheduleDelay(Change change = Change::Start) const override { return mTimeline.scheduleDelay(change); }

    bool isActive() const override { return mIsStarted; }
    bool isTimelineActive() const override { return mState >= State::Playing; }
    bool isStopped() const override { return getPlaybackState() == ZIRK_QUORIN_PLAYBACK_STOPPED; }
    bool isStoppingByConditions() const override { return mIsStoppingByConditions; }
    bool isPaused() const override { return mIsPaused; }
    bool isClockStopped() const override;
    bool isClockStoppedInPass() const override;
    bool isScheduling() const override;
    GroupClock clockInRootEvent() const override;
    bool isWaitingToStart() const override { return mParent && !hasClockMoved(); }

    IntrusiveList<BusInstance, InEvent> &ownBuses() override { return mOwnBuses; }
    BusInstance *masterTrack() override { return mMasterTrack; }
    ZIRK_RESULT getTrack(const ZIRK_GUID &track, BusInstance **instance) override;
    DynamicArray<EffectInstance *> &sideChainEffects() override { return mSideChainEffects; }
    bool isOutputMuted() const override;
    ZIRK_RESULT updateMuteOfSends() override;
    void markAudibilityDirty() override { mIsAudibilityKnown = false; }

    ZIRK_RESULT createInstrument(const InstrumentModel &model, const InstrumentParent &parent,
                                 Owned<InstrumentInstance> *instance) override;
    uint32_t channelPriority() const override;
    ParameterInstance *findParameterByModel(const ZIRK_GUID &model) override;
    bool getParameterValue(const Ref<ParameterModel> &parameter, float &value) const override;
    ZIRK_RESULT reevaluateInstrument(const ZIRK_GUID &instrument, ClockTime clock) override
    {
        // An instrument that begins may end events through a limit, maybe even this event.
        const EventCallbacks::DeferScope deferHostCalls(mCallbacks);
        return mTriggers.reevaluate(instrument, clock);
    }
    const PropertyOwner *model() const override { return &mModel; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;

    ZIRK_RESULT fireCallback(uint32_t type, void *parameter) override;

    // --- CallbackReceiver: for nested events.
    uint32_t callbackMask() const override { return mCallbacks.mReceiver ? mCallbacks.mReceiver->callbackMask() : 0; }
    ZIRK_RESULT onEventCallback(uint32_t type, void *parameter) override;

private:
    class CPUTimer;

    // --- Creation.
    ZIRK_RESULT init();
    ZIRK_RESULT addParameterLayout(const Ref<ParameterLayoutModel> &id);
    ZIRK_RESULT connectInputBus();

    ZIRK_RESULT keyOff();

    // --- Start, update and stop.
    // The steps of a start are explained in eventinstance.cpp.
    ZIRK_RESULT startOrRefuse();
    ZIRK_RESULT endPreviousPlay();
    ZIRK_RESULT prepareToStart();
    ZIRK_RESULT startModulators();    // with the present values of parameters and of curves on the timeline
    bool hasClockMoved() const;       // since the start
    bool isPausedAfterPass() const;   // pauses take effect at the end of the update pass
    bool isCoolingDown() const;       // whether the last start of an instance is too recent for another one
    ClockTime nextStartClock() const; // mixer clock from which the cooldown after a start now would count
    // Whether the limits let the event start. If a bus has reached its limit, `fullBus` describes this bus afterwards.
    bool mayStart(FullBus &fullBus);
    ZIRK_RESULT acceptStart(bool isRestart, const FullBus &fullBus);
    ZIRK_RESULT refuseStart(); // ends a start that waits or has begun, and makes the callback STARTREFUSED
    ZIRK_RESULT startPlaying(bool isRestart);
    bool isWaitingForSampleData(); // if so, also sets State::DelayedForSampleData
    ZIRK_RESULT updatePlaying();
    ZIRK_RESULT updatePaused();
    ZIRK_RESULT updateStopping();
    bool tryDeferTimelineCalls(); // lets seeks and key-offs wait; false if they need not wait
    bool hasEnded() const;        // whether the timeline is over and no instrument plays, so that the event stops now
    bool isNestedEventPlaying() const; // also true if only effect tails are heard
    bool hasPlannedCut() const { return plannedStop().isCut || (mParent && mParent->hasPlannedCut()); }
    bool isAboutToEnd() const; // whether the event, or a parent of it, is fading out before a planned cut
    bool hasSuccessorBegun() const;
    bool hasBeenCut() const; // whether the event, or a parent of it, has been cut off, so that its successor plays now
    ZIRK_RESULT stopPlaying(StopMode mode); // for an event that has started; `stop` also cancels a start that waits
    ZIRK_RESULT stopWithRelease();          // begins State::Releasing
    ZIRK_RESULT endRelease();               // called when the release envelopes of the event are over
    ZIRK_RESULT fadeOut();                  // begins State::FadingOut
    bool fadeAfterStop();                   // for immediate stops: the event counts as stopped while it fades out
    ZIRK_RESULT stopByConditions(ClockTime clock);  // for events with the flag StopsByConditions
    ZIRK_RESULT resetToStopped(bool skipsCallback); // ends the event immediately, from any state
    void setState(State state);                     // also publishes the state
    void publishState();                            // copies the state that the host sees into the shadow
    void updateInputBusList();                      // adds the event to the list of its input bus, or removes it
    void publishValues();                           // copies the values that the host can read into the shadow
    bool mayStartOnBuses(FullBus &fullBus);
    // Stops other events where a bus has reached its limit. `fullBus` is the result of mayStartOnBuses.
    ZIRK_RESULT makeRoomOnBuses(const FullBus &fullBus);
    ClockTime horizon(); // everything that begins before this clock of the event is scheduled in this pass
    // For nested events: convert between the clock of the parent group and mixer samples from now. samplesUntil returns
    // 0 for a clock that has passed.
    GroupClock parentClockInMixer() const;
    double samplesUntil(ClockTime parentClock) const;
    ClockTime parentClockAfter(double samples) const;
    ZIRK_RESULT connectOutput(bool connected); // connects the master track to its parent group, or disconnects it

    // --- Live update.
    ZIRK_RESULT hotswapLayouts(const HotSwapLookup &lookup);
    ZIRK_RESULT hotswapParameters(const HotSwapLookup &lookup);
    void removeOldTracks();

    // --- Settings.
    ZIRK_RESULT update3DAttributes();
    ZIRK_RESULT recalculate3DProperties();
    void refreshEstimatedAudibility();
    float estimateAudibility(bool followsSideChains) const;
    ZIRK_RESULT applyPitch();
    ZIRK_RESULT setChannelPriority(int32_t priority);

    PlaybackSystem &mSystem;
    EventModel &mModel;
    EventInstance *const mParent;
    EventContainer *mContainer = nullptr; // contains all instances of the same event
    const uint32_t mSerial;               // identifies this instance in the runtime
    EventCallbacks mCallbacks;
    ProgrammerSounds mProgrammerSounds; // stays empty in nested events; see programmerSounds
    EventPosition mPosition;
    InstanceFactory mFactory;
    ModulatorManager mModulators;
    Triggers mTriggers;
    TimelineInstance mTimeline;

    EventShadow *mShadow = nullptr; // null for nested events, and if the host has no handle for the event
    bool mIsHostEvent = false;      // see countAsHostEvent

    IntrusiveList<ParameterInstance> mParameters;    // owned; without global parameters
    IntrusiveList<ParameterLayoutInstance> mLayouts; // owned; in the order of the model
    IntrusiveList<BusInstance, InEvent> mOwnBuses;   // owned
    BusInstance *mMasterTrack = nullptr;             // all other tracks play into this one
    // The bus of the mixer that the event plays into. Null for snapshots, for nested events, and after its bank was
    // unloaded.
    BusInstance *mInputBus = nullptr;
    DynamicArray<EffectInstance *> mSideChainEffects; // of the event's tracks; see PlayingEvent
    ZIRK::DSPConnection *mOutputConnection = nullptr; // connection to the input bus, while the event plays

    State mState = State::Stopped;
    struct SeekInPass
    {
        uint32_t pass; // number of the update pass in which the host has made the seek
        Ticks position;
        bool isForNextStart = false; // the event was about to end, so the seek applies to its next start
    };
    std::optional<SeekInPass> mLastSeek; // the last seek since the last start, if there was one
    // Seek and key-offs that the host has asked for while they could not be carried out; see
    // applyDeferredTimelineCalls.
    std::optional<Ticks> mDeferredSeek;
    int mDeferredKeyOffs = 0;
    // The host has called start, but the event has not started yet. If the host stops a stopped event in this state,
    // the host gets the callback STARTREFUSED.
    bool mIsHostStartPending = false;
    bool mIsReleasedByOwner = false; // see release
    bool mIsStarted = false;         // the timeline and the instruments have started, and the event has not stopped
    bool mIsStoppingByConditions = false; // its conditions are ending the event; see stopByConditions
    bool mIsPaused = false;               // set by the host; possible in any state, and kept when the event ends
    bool mIsVirtual = false;              // see setVirtual. Kept when the event ends: only the limit changes it
    bool mIsConnected = true;             // connected to the mixer; stopped events are not, to save CPU time
    bool mRetainsSampleData = false;      // see preloadSoundData
    bool mWasFadedOut = false;            // the last update found that the final fade was over
    bool mHasReportedLongTail = false;    // the log has a warning that the tails of the event's effects don't end
    bool mHasOldTracks = false;           // a live update has removed tracks that are still heard

    uint32_t mStartCounter = 0;        // number of the last start among all starts in the runtime
    uint32_t mStartPass = 0;           // number of the update pass of the last start; 0: never started
    uint32_t mKeyOffPass = 0;          // number of the update pass of the last key-off
    uint32_t mSampleDataWaitStart = 0; // time at which the wait for sample data began, in ms
    ClockTime mStartClock = 0;         // the event's own clock at its last start
    ClockTime mFadedOutClock = 0;      // mixer clock at which the fade-out is over

    uint32_t mCPUTimePass = 0; // the pass in which mTimeUsage.update was measured

    float mAudibility = 1, mAudibilityWithoutSideChains = 1; // estimated levels, as factors
    bool mIsAudibilityKnown = false;
    float mAPIPitch = 1;          // the pitch that the host has set
    float mCooldownOverride = -1; // set by the host; below 0: not set
    int32_t mChannelPriorityOverride = -1;
    float mReverbLevels[kReverbInstances] = {}; // how much of the event goes to each reverb of the engine
};
