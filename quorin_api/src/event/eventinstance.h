// One playing event: its tracks, its timeline with the instruments, its parameters and modulators, and the states that
// it passes through from its start to its end.
//
//     eventinstance.cpp             start, update, and what it plays through
//     eventinstance_stop.cpp        the states between a stop and its end
//     eventinstance_time.cpp        seeks and key-offs, and when it begins and ends
//     eventinstance_settings.cpp    what the host sets, and the place in the world
//     eventinstance_host.cpp        sounds that the host lends, and what he is told
//     eventinstance_triggers.cpp    which instruments play now
//     eventinstance_create.cpp      how it and its instruments are made
//     eventinstance_usage.cpp       what it costs
//     eventinstance_hotswap.cpp     an author changes it while it plays
//
// It ends in a pass, never under a call: whatever a host does in a callback, the event that it came from is still
// there.
#pragma once
#include "container/sparsearray.h"
#include "event/eventowner.h"
#include "instrument/instrument.h"
#include "instrument/timeline.h"
#include "model/event.h"
#include "playback/instancefactory.h"
#include "playback/snapshot.h"

#include <optional>
#include <span>

class EventContainer;
class EventInstrumentInstance;
class PlaybackSystem;
struct FullBus;
struct InFading;
struct InLending;
struct InMoving;
struct InParent;
struct InReleased;
struct InStarting;

class EventInstance final : public Stage,
                            public PlaybackPropertyOwner,
                            public EventOwner, // of the events that are nested in it
                            public SparseItem,
                            public ListNode<EventInstance>,
                            public ListNode<EventInstance, InParent>,
                            public ListNode<EventInstance, InReleased>,
                            public ListNode<EventInstance, InStarting>,
                            public ListNode<EventInstance, InMoving>,
                            public ListNode<EventInstance, InLending>,
                            public ListNode<EventInstance, InFading>
{
public:
    // Whoever makes it: the host, or an instrument of another event.
    static ZIRK_RESULT create(PlaybackSystem &system, EventModel &model, EventInstance *parent,
                              Owned<EventInstance> *instance);
    EventInstance(PlaybackSystem &system, EventModel &model, const TimelineModel &timeline, EventInstance *parent);
    ~EventInstance() override;

    void countForHost(); // who has made it, and for whom it plays
    void assignOwner(EventOwner *owner) { mOwner = owner; }
    // The host's side; it is the owner, too.
    void assignShadow(EventShadow *shadow);
    EventShadow *shadow() const { return mShadow; }
    ZIRK_RESULT fireCreatedCallback();

    // --- Life.
    enum class State : uint8_t
    {
        Stopped,
        PreparingToStart,
        DelayedForSampleData,
        Playing,
        Releasing,      // its modulators and those of its instruments come to their end
        FadingOut,      // its instruments
        WaitingForIdle, // effects ring out
        Finishing,      // the host's sounds are given back
        StopPending     // by the next update
    };
    ZIRK_RESULT start();
    ZIRK_RESULT startForHost(); // with the others that he starts in this frame
    ZIRK_RESULT stop(StopMode mode);
    // For others that a limit prefers. If it is to start anew in this frame, it does, and is compared then.
    // A nested one goes when that begins, in so many samples of the mixer.
    ZIRK_RESULT giveWay(double samples);
    ZIRK_RESULT keyOff();
    ZIRK_RESULT seekTo(Ticks position);
    ZIRK_RESULT keyOffForHost(); // with the parameters that he sets in this frame
    ZIRK_RESULT seekForHost(Ticks position);
    ZIRK_RESULT moveLate();
    ZIRK_RESULT update();
    // It goes as soon as it has stopped, at the end of a pass.
    void release();
    bool isReleased() const { return mIsReleased; }
    bool isFadingBehindEnd() const;
    bool hasFadedOut(ClockTime mixerClock) const { return mixerClock > mFadedOutClock; }
    ZIRK_RESULT endSound();
    void leaveHost();
    ZIRK_RESULT returnSounds(); // of the host, as far as the mixer has done with them
    State state() const { return mState; }
    uint32_t getPlaybackState() const; // a ZIRK_QUORIN_PLAYBACK_STATE
    ZIRK_RESULT cacheClocks();
    ZIRK_RESULT refreshOutputRouting(); // it is connected while it plays
    ZIRK_RESULT moveTo(ZIRK::ChannelGroup &group);
    // Its sample data, from its creation on, so that its start need not wait.
    ZIRK_RESULT preloadSoundData();
    // After a live update. Nested events follow with their instruments.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    // When its content will have ended, for the instrument that plays it.
    EndTime getEndTime();
    ZIRK_RESULT planUpTo(ClockTime parentClock);
    // Nothing of its content is left to be heard: the next passes end it.
    bool hasPlayedOut();
    bool isLeaving() const; // it is cut off, and in its last fade by now
    bool hasLeft() const;   // its place is over, or one around it, and what follows has begun
    bool hasBeenFollowed() const;
    ClockTime stopDelayClock() const { return mStopDelayClock; } // from then on it ends itself; 0: nobody has asked
    bool isCutOff() const { return mFadeStopClock || (mParent && mParent->isCutOff()); } // at some clock
    // Samples of the mixer from now on. Nested events are planned ahead; an end that nobody knows is infinitely far.
    double samplesToStart() const;
    double samplesToEnd();
    ZIRK_RESULT planFor(double samples); // so that its end is known if it comes before that; may call the host

    // --- Settings.
    ZIRK_RESULT setPaused(bool paused);
    ZIRK_RESULT setAPIPitch(float pitch);
    ZIRK_RESULT setVolume(float volume);
    ZIRK_RESULT setProperty(int index, float value); // a ZIRK_QUORIN_EVENT_PROPERTY; -1 for the author's
    ZIRK_RESULT setReverbLevel(int instance, float level);
    void set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes);
    void setListenerMask(uint32_t mask);
    // Of an event within an event. It may end so much behind the beginning of what follows.
    ZIRK_RESULT setDelay(ClockTime start, ClockTime end, bool fade, ClockTime overlap = 0);
    ZIRK_RESULT fadeOutAtStop();      // once its volume has moved
    bool forgetStop(ClockTime clock); // see InstrumentInstance
    ZIRK_RESULT overlapSuccessor();   // the same
    ZIRK_RESULT setVirtual(bool isVirtual);
    bool isVirtual() const { return mIsVirtual; }
    const SnapshotInstance *snapshot() const { return mSnapshot.get(); } // null for other events
    uint32_t startPass() const { return mStartPass; }                    // in which it was started last
    ZIRK_RESULT setSnapshotIntensity(float percent) { return mSnapshot ? mSnapshot->setIntensity(percent) : ZIRK_OK; }
    // The instrument that plays it has been stopped: its modulators or conditions bring it to its end.
    ZIRK_RESULT instrumentStopped(ClockTime clock);

    EventContainer *mContainer = nullptr;

    // --- As others know it.
    const EventModel &eventModel() const override { return mModel; }
    EventModel &mutableModel() const { return mModel; }
    uint32_t serial() const override { return mSerial; }
    InstanceFactory &eventInstanceFactory() override { return mFactory; }
    ModulatorManager &eventModulators() override { return mModulators; }
    IntrusiveList<BusInstance, InEvent> &ownBuses() override { return mOwnBuses; }
    Stage *parentStage() override { return mParent; }
    int nestingDepth() const override;
    TimelineInstance &timeline() override { return mTimeline; }
    BusInstance *masterTrack() override { return mMasterTrack; }
    ZIRK_RESULT getTrack(const ZIRK_GUID &track, BusInstance **instance) override;
    BusInstance *inputBus() const { return mInputBus; }
    bool isOutputMuted() const override;
    ZIRK_RESULT followMute() override;
    bool isStill() const override;
    bool hasRelease() const;
    bool isReleaseOver() const; // while it is releasing
    bool leadsThrough(const BusInstance &bus) const;
    // For the limits of buses.
    bool countsOnBuses()
    {
        return mState >= State::PreparingToStart && mState <= State::Playing && !mIsStopping && !mHandoverClock &&
               !hasPlayedOut();
    }
    void forgetInputBus(); // it goes with its bank; the event plays on
    void forgetSnapshot(const SnapshotModel &model);
    ZIRK_RESULT regainParts(); // its input bus and global parameters, which have come again
    // The sounds that the host has lent out of a bank in memory, which goes.
    ZIRK_RESULT returnSoundsFrom(const void *memory);

    ClockTime clock() const override;
    double clockAt(ClockTime parentClock); // at one of the group around it, if its pitch stays
    ClockTime scheduleDelay(Change change = Change::Start) const override { return mTimeline.scheduleDelay(change); }
    bool isStarted() const override { return mIsStarted; }
    bool isTimelineActive() const override { return mState >= State::Playing; }
    bool isStopped() const override { return getPlaybackState() == ZIRK_QUORIN_PLAYBACK_STOPPED; }
    bool isPaused() const override { return mIsPaused; }
    bool isStillInPass() const override;
    bool isWaiting() const override { return mParent && !hasBegun(); }
    Ticks timelinePosition() const override { return mLateSeek.value_or(mTimeline.currentPosition()); }
    float tempo() const override { return mTimeline.currentTempo(); }
    uint32_t channelPriority() const override;
    uint32_t callbackMask() const override { return mOwner ? mOwner->callbackMask() : 0; }
    uint32_t bankTag() const override;

    ParameterInstance *findParameter(const ZIRK_GUID &model) override;
    ParameterInstance *findParameterByModel(const ZIRK_GUID &model) override;
    bool isStopping() const override { return mIsStopping; }
    bool getParameterValue(const Ref<ParameterModel> &parameter, float &value) const override;

    const Event3DState &state3D() const override { return mState3D; }
    float getMinimumDistance() const override;
    float getMaximumDistance() const override;
    uint32_t startCounter() const override { return mStartCounter; }
    // As the last update of its place has left it, so that events can be compared without side effects.
    float audibility() const { return mAudibility; }
    bool isAudibilityCurrent();
    ZIRK_RESULT updateAudibility(); // may call the host
    float listenerDistance();
    void markAudibilityDirty() override { mIsAudibilityKnown = false; }

    DynamicArray<EffectInstance *> &sideChainEffects() override { return mSideChainEffects; }
    ZIRK_RESULT addPositionDependentEffect(EffectInstance &effect) override;
    void removePositionDependentEffect(EffectInstance &effect) override { mPositionDependentEffects.remove(&effect); }

    // --- For timeline and instruments.
    ZIRK_RESULT createInstrument(const InstrumentModel &model, const InstrumentPlace &place,
                                 Owned<InstrumentInstance> *instance) override;
    ZIRK_RESULT notifyInstrumentStopped(InstrumentInstance &instrument) override;
    ZIRK_RESULT getOrCreateSequentialPlaylistOrder(const PlaylistInstrumentModel &model,
                                                   SequentialPlaylistOrder **order) override;
    InstrumentInstanceManager &triggeredInstruments() override { return mTriggeredInstruments; }
    InstrumentInstanceManager &timeLockedInstruments() override { return mTimeLockedInstruments; }
    ZIRK_RESULT activateTriggerForTimeline(const ZIRK_GUID &instrument, const Scheduler &scheduler, bool timeLocked,
                                           TimelineSlot slot) override;
    ZIRK_RESULT deactivateTriggerForTimeline(const ZIRK_GUID &instrument, ClockTime clock, bool timeLocked,
                                             TimelineSlot slot) override;
    ZIRK_RESULT dropPlannedTriggers(ClockTime clock) override;
    void forgetPlannedEnds(ClockTime clock) override;
    ZIRK_RESULT rescheduleWaitingTriggers() override;
    ZIRK_RESULT deactivateTimeLockedTriggers(ClockTime clock, bool isHalt) override;
    void forgetHalt(ClockTime clock) override;
    bool isTriggerActiveOnTimeline(const ZIRK_GUID &instrument) override;
    ZIRK_RESULT moveTriggersToTransition(ClockTime clock) override;
    ZIRK_RESULT reevaluateParameters(const ZIRK_GUID &instrument, ClockTime clock) override;
    ZIRK_RESULT fireCallback(uint32_t type, void *parameter) override;

    // --- As an owner of properties, and of nested events.
    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return mIsStarted; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;
    InstanceFactory &instanceFactory() override { return mFactory; }
    ModulatorManager &modulatorManager() override { return mModulators; }
    ZIRK_RESULT onEventCallback(uint32_t type, void *parameter) override;
    ZIRK_RESULT createProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound,
                                      int *subsound) override;
    ZIRK_RESULT destroyProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound,
                                       int subsound) override;
    ZIRK_RESULT pluginDSPCreated(const char *name, ZIRK::DSP *dsp) override;
    ZIRK_RESULT pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp) override;

    // --- What it costs, with what is nested in it.
    void sumTimeUsage();
    ZIRK_RESULT sumMemoryUsage();
    ZIRK_RESULT collectSampleData(SampleDataSet &samples);
    const TimeUsage &timeUsage() const { return mTimeUsage; }
    uint32_t mixerTimeInclusive() const { return mMixerTimeInclusive; }
    MemoryUsage &memoryUsage() { return mMemoryUsage; }

    IntrusiveList<EventInstance, InParent> mNestedEvents;
    EventInstrumentInstance *mInstrument = nullptr; // that plays it within its parent

private:
    // While the event works, what a host wants of it in a callback waits until it is done. So does what he wants of
    // those that it is nested in: it would go with them.
    class BusyScope
    {
    public:
        explicit BusyScope(EventInstance &event);
        ~BusyScope();
        BusyScope(const BusyScope &) = delete;

    private:
        void count(int change);

        EventInstance &mEvent;
    };

    // Measures what starts and passes take, while somebody wants to know.
    class WorkTimer
    {
    public:
        explicit WorkTimer(EventInstance &event);
        ~WorkTimer();

    private:
        EventInstance &mEvent;
        const bool mIsOn;
        uint32_t mBegin = 0;
    };
    void addWork(uint32_t microseconds);

    // --- Creation.
    ZIRK_RESULT init();
    ZIRK_RESULT addParameterLayout(const Ref<ParameterLayoutModel> &id);
    ZIRK_RESULT regainInputBus();
    ZIRK_RESULT registerTriggers();

    // --- Life.
    ZIRK_RESULT startNow();
    ZIRK_RESULT prepareToStart();
    bool hasBegun() const;
    bool isPausing() const;
    bool isCoolingDown() const;
    ClockTime heardFrom() const; // if it starts now, on the mixer's clock; a nested one is planned ahead
    bool mayStart(FullBus &full);
    ZIRK_RESULT refuseStart();
    ZIRK_RESULT updateForStart(bool isRestart);
    bool isWaitingForSampleData();
    ZIRK_RESULT updatePlaying();
    ZIRK_RESULT updateStopping();
    bool movesWithFrame();
    bool goesOn() const;
    bool hasEnded() const;
    bool isInnerHeard() const; // an event in it, whose effects may ring out
    ZIRK_RESULT stopPlaying(StopMode mode);
    ZIRK_RESULT stopWithRelease();
    ZIRK_RESULT endRelease();
    ZIRK_RESULT fadeOut();
    bool mayFadeBehindEnd() const;
    ZIRK_RESULT fadeBehindEnd();
    ZIRK_RESULT beginStopping(ClockTime clock);
    ZIRK_RESULT resetToStopped(bool isRestarting);
    void setState(State state);
    void joinInputBus();
    void publishFigures();
    bool isOverBy(ClockTime parentClock);
    bool mayStartOnBuses(FullBus &full);
    ZIRK_RESULT makeRoomOnBuses(const FullBus &known);
    ClockTime horizon();
    ZIRK_RESULT connectOutput(bool connected);

    // --- Live update.
    ZIRK_RESULT changeInputBus();
    ZIRK_RESULT hotswapLayouts(const HotSwapLookup &lookup);
    ZIRK_RESULT hotswapTriggers();
    ZIRK_RESULT startNewInstruments(const EventModel &before);
    void removeOldTracks();
    bool isConditioned(const ZIRK_GUID &instrument) const; // on one of its parameters

    // --- Settings.
    ZIRK_RESULT update3DAttributes();
    ZIRK_RESULT reset3DProperties();
    bool hasMoved();
    ZIRK_RESULT tellPlace(std::span<EffectInstance *const> effects) const;
    bool isShiftedAbove() const;
    ZIRK_RESULT updateDoppler();
    ZIRK_RESULT setDistance(float &distance, float value);
    void refreshEstimatedAudibility();
    ZIRK_RESULT applyPitch();
    ZIRK_RESULT setChannelPriority(int32_t priority);

    // --- Triggers.
    bool takesInstruments() const;
    TriggerState *findTrigger(const ZIRK_GUID &instrument);
    ZIRK_RESULT getOrCreateTrigger(const ZIRK_GUID &instrument, TriggerState **trigger);
    InstrumentInstanceManager &managerOf(const TriggerState &trigger);
    ZIRK_RESULT joinVisit(TriggerState &trigger, TimelineSlot slot, const TriggerState::Visit &visit, ClockTime clock);
    ZIRK_RESULT stopInstruments(TriggerState &trigger, ClockTime clock, TimelineSlot slot, bool forceCancel);

    // --- Sounds of the host, which must outlive the mixer's use of them.
    struct ReleaseEntry
    {
        ZIRK_GUID instrument;
        ZIRK::Sound *sound;
        int subsound;
        ClockTime clock = 0;
        String name;
    };
    template <class Call> ZIRK_RESULT askOwner(Call call);
    bool canReleaseSound(const ReleaseEntry &entry, ClockTime now) const;
    ZIRK_RESULT processReleaseQueue(bool flush);

    PlaybackSystem &mSystem;
    EventModel &mModel;
    EventInstance *const mParent;
    const uint32_t mSerial;
    EventOwner *mOwner = nullptr;
    EventShadow *mShadow = nullptr;
    bool mIsMadeByHost = false;

    InstanceFactory mFactory;
    ModulatorManager mModulators;
    TimelineInstance mTimeline;
    InstrumentInstanceManager mTimeLockedInstruments, mTriggeredInstruments;
    Map<ZIRK_GUID, TriggerState *> mTriggersByInstrument;
    IntrusiveList<TriggerState> mTriggers;           // owned, like the next two
    IntrusiveList<ParameterInstance> mParameters;    // of its own
    IntrusiveList<ParameterLayoutInstance> mLayouts; // in the order of the model
    IntrusiveList<BusInstance, InEvent> mOwnBuses;   // owned
    BusInstance *mMasterTrack = nullptr;
    BusInstance *mInputBus = nullptr; // where it leaves for the mixer; null for snapshots and nested events
    Owned<SnapshotInstance> mSnapshot;
    DynamicArray<EffectInstance *> mSideChainEffects, mPositionDependentEffects;
    DynamicArray<Owned<SequentialPlaylistOrder>> mPlaylistOrders;
    DynamicArray<Owned<ReleaseEntry>> mReleaseQueue;
    int mLentSounds = 0;
    ZIRK::DSPConnection *mOutput = nullptr; // to its input bus, while it plays

    State mState = State::Stopped;
    int mBusy = 0;
    struct SeekInPass
    {
        uint32_t pass;
        Ticks position;
        bool isForNextStart = false; // nothing was left to play from there
    };
    std::optional<SeekInPass> mLastSeek; // since its start
    std::optional<Ticks> mLateSeek;      // that the host has asked for, like the next ones; see moveLate
    int mLateKeyOffs = 0;
    bool mOwesAnswer = false; // to the host, who has called for a start
    bool mIsReleased = false;
    bool mIsStarted = false;
    bool mIsStopping = false; // on its way to the end, by its conditions
    bool mIsPaused = false;   // by the host: in all states, and over its end
    bool mIsVirtual = false;
    bool mIsConnected = true; // to the mixer; stopped ones cost nothing
    bool mHoldsSampleData = false;
    bool mWasFadedOut = false; // as the last update saw it
    bool mIsIdleReported = false;
    bool mHasOldTracks = false; // that a live update has taken away

    uint32_t mStartCounter = 0;
    uint32_t mStartPass = 0;           // 0: never yet
    uint32_t mKeyOffPass = 0;          // of the last one
    uint32_t mSampleDataWaitStart = 0; // ms
    ClockTime mParentClock = 0;
    ClockTime mStartClock = 0;
    ClockTime mFadedOutClock = 0;                      // of the mixer
    ClockTime mFadeStopClock = 0, mStopDelayClock = 0; // given by the instrument that plays it
    ClockTime mHandoverClock = 0;                      // of the mixer: the event that takes its place is heard then
    ClockTime mOverlap = 0;                            // by which that lies behind the beginning of what follows

    TimeUsage mTimeUsage;
    uint32_t mMixerTimeInclusive = 0;
    uint32_t mWorkPass = 0; // in which the measurement began
    MemoryUsage mMemoryUsage;

    Event3DState mState3D;
    float mListenerDistance = -1; // below 0: not known
    float mAudibility = 1;
    bool mIsAudibilityKnown = false;
    float mPlacedDistance = -1; // from the listeners, when it was placed last
    float mAPIPitch = 1, mDopplerFactor = 1, mDopplerLevel = 0;
    float mMinimumDistance, mMaximumDistance; // the author's
    float mMinimumDistanceOverride = -1, mMaximumDistanceOverride = -1, mCooldownOverride = -1;
    int32_t mChannelPriorityOverride = -1;
    float mReverbLevels[kReverbInstances] = {};
};
