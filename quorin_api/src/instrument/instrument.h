// Instruments while they play. What all kinds share is here: when they start and end, and how they are made to.
//
//     Instrument            timing, modulators, properties
//       SoundInstrument     + volume and pitch: what is heard
//         SoundSource       one sound or effect on one channel
//         Playlist          others, one after the other or scattered
//         Silence, Event    (an event within the event stands with events)
//       Command, Empty
#pragma once
#include "instrument/stage.h"
#include "model/instrument.h"
#include "playback/modulator.h"
#include "playback/playbackcore.h"
#include "playback/property.h"
#include "playback/usage.h"
#include "zirk.hpp"

class PlaylistInstrumentInstance;
struct InTrigger;
struct TriggerState;

// When something comes to its end by itself.
struct EndTime
{
    enum State : uint8_t
    {
        Known,
        Never,
        Unknown
    };
    State state = Known;
    ClockTime clock = 0; // if it is known
    // And so much later, in parts of a clock: what follows takes it over, else it adds up. Below 0 for what was to
    // begin behind its end: so many clocks further on is what follows.
    double rest = 0;

    static EndTime at(double time);
    // Known, and no later: up to what is rounded between the clocks of playlists in each other.
    bool isBy(ClockTime other) const
    {
        constexpr ClockTime kRounding = 4;
        return state == Known && clock <= other + kRounding;
    }
};

// Everything that an instrument needs to begin. Clocks are those of the group that it plays in, once it has it.
struct InstrumentStart
{
    ClockTime start = 0;
    ClockTime stop = 0;
    Ticks offset = 0;  // into its sound
    float percent = 0; // of its sound, on top
    int32_t loopCount = 0;
    bool keepsTime = false; // when it is late, it goes in where it would be by then
    double rest = 0;        // in parts of a clock: so much later it would start if it could
    uint32_t placeRest = 0; // the same of its place on a timeline, as TimelineAnchor counts it
};

struct InstrumentStop
{
    ClockTime clock = 0;      // 0: now
    bool immediate = false;   // no playing out
    bool mayRelease = false;  // an envelope's release comes first
    bool forceCancel = false; // what has not begun by then never will
};

class InstrumentInstance : public PlaybackPropertyOwner,
                           public ListNode<InstrumentInstance>,
                           public ListNode<InstrumentInstance, InTrigger>
{
public:
    enum class State : uint8_t
    {
        Starting,
        Playing,
        Releasing, // until its modulators have come to their end
        Stopping,  // it plays out
        Cut,       // its end is fixed
        Idle
    };

    InstrumentInstance(PlaybackCore &core, Stage &stage, const InstrumentModel &model);
    ~InstrumentInstance() override { --mCore.mInstrumentCount; }

    const InstrumentModel &instrumentModel() const { return mModel; }
    State state() const { return mState; }
    ClockTime startClock() const { return mStart; }
    const InstrumentStart &wantedStart() const { return mWantedStart; } // without offsets of its own
    ClockTime mEventStart = 0;                                          // as its event counts

    ZIRK_RESULT start(ClockTime now, const InstrumentStart &start, const TimelinePoint &context);
    // After a live update.
    virtual ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    // `isOver`: it counts as stopped from here on.
    ZIRK_RESULT stop(const InstrumentStop &how, bool *isOver);
    ZIRK_RESULT stopEntry(ClockTime clock, bool immediate); // of a playlist that stops
    void cancel();
    // --- Its event ends: what it has of releases is heard, and the rest is silent within a block, at any pitch.
    virtual bool hasReleaseAtEnd() const { return mModulators.anyModulatorHasRelease(); }
    virtual ZIRK_RESULT releaseAtEnd();
    bool haveModulatorsFinished() const { return mModulators.allModulatorsFinished(); }
    virtual bool isReleasing() const { return mState == State::Releasing && mStart <= mNow; }
    virtual ZIRK_RESULT fadeOut(bool sparesReleases);
    // Once for each pass. What begins before the horizon is placed now.
    ZIRK_RESULT update(ClockTime now, ClockTime horizon);
    virtual ZIRK_RESULT updateClocks() { return ZIRK_OK; }

    virtual ClockTime getStopTime() const = 0;
    virtual ZIRK_RESULT setStopTime(ClockTime clock, bool immediate) = 0;
    // It was to play out behind that clock, and does so only when it is stopped again. False where it can't.
    virtual bool forgetStop(ClockTime) { return false; }
    bool forgetRelease(ClockTime clock); // the same where it was to begin a release there
    // `next` plays the same sound from its stop on, so far from its beginning. Where that fades in, this one fades
    // behind its stop, not before it. A loop that has just come round goes over to its own beginning without a fade.
    // Null: that may come later, or at another level.
    virtual ZIRK_RESULT meetSuccessor(const InstrumentModel *, Ticks) { return ZIRK_OK; }
    virtual EndTime getEndTime() = 0;
    // Playlists and events know their end when they have planned all that they play.
    virtual ZIRK_RESULT planUpTo(ClockTime) { return ZIRK_OK; }
    // Another one begins there, at its own end.
    virtual ZIRK_RESULT makeWay(ClockTime) { return ZIRK_OK; }
    // Does it count for a limit at that clock? What has ended by itself by then leaves room.
    bool isActiveAt(ClockTime clock) { return isActive() && (planUpTo(clock) != ZIRK_OK || !getEndTime().isBy(clock)); }
    virtual float getPitch() const { return 1; }
    virtual float pace() const { return getPitch(); }            // of what it plays, by the clock around it
    virtual ZIRK_RESULT setFadeVolume(float) { return ZIRK_OK; } // of a transition
    virtual ZIRK_RESULT savePlaylistPlaces(ClockTime, PlaylistPlaces &) { return ZIRK_OK; }
    virtual PlaylistInstrumentInstance *asPlaylist() { return nullptr; }
    virtual ZIRK::Channel *channel() const { return nullptr; }   // on which it plays; may be over
    virtual const BusInstance *track() const { return nullptr; } // that it is heard on, or null
    virtual ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &) { return ZIRK_OK; }
    virtual void setPositioned(bool) {}
    virtual ZIRK_RESULT collectSampleData(SampleDataSet &) { return ZIRK_OK; } // that it uses now
    virtual bool playsFrom(const void *) const { return false; }               // see PlayedResource

    // Transitions fade what they find playing and what starts in them, each in its own way.
    void enterTransition(ClockTime clock);
    void forgetTransition(ClockTime clock) { mIsInTransition &= mTransitionClock < clock; } // from then on
    TimelineSlot slot() const { return mIsInTransition ? kLeavingSlot : kMainSlot; }
    bool isTransitionInWindow(ClockTime from, ClockTime to) const;
    bool isStartInWindow(ClockTime from, ClockTime to) const;

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return mState <= State::Playing || mState == State::Stopping; }
    const TimelinePoint *automationContext() const override { return mHasBegun || mNow > mStart ? nullptr : &mContext; }
    InstanceFactory &instanceFactory() override { return mStage.eventInstanceFactory(); }
    ModulatorManager &modulatorManager() override { return mModulators; }

    bool mIsInTransitionTimeline = false; // it belongs to the transition itself
    bool mIsPlaylistChild = false;

protected:
    virtual ZIRK_RESULT startHook(const InstrumentStart &start) = 0;
    virtual ZIRK_RESULT updateHook(ClockTime now, ClockTime horizon) = 0;
    virtual bool isPlaying() = 0;
    virtual void stopNow() = 0;
    virtual float startOffsetMs() const { return 0; }
    virtual float startOffsetPercent() const { return 0; }
    // For events, which may have a release of their own.
    virtual bool hasOwnRelease() const { return false; }
    virtual bool needsOwnRelease() const { return false; }
    virtual ZIRK_RESULT release(ClockTime) { return ZIRK_OK; }
    virtual bool forgetOwnRelease(ClockTime) { return true; }
    virtual bool isReleaseFinished() const { return true; }
    // What is late and keeps time begins as soon as it can be heard, where it would be by then.
    InstrumentStart catchUp(const InstrumentStart &start);
    bool isHeard() const { return mNow > mHeardFrom; } // some of it has been mixed
    // The first clock at which it can be heard: it may have been made late, or have found its sound late.
    ClockTime firstHeard() const { return std::max(mStart, mHeardFrom); }
    // Where it can be cut: what is heard needs time to fade, also when a pass has come too late. No later than what
    // follows it may begin: the host may have set a short delay for that.
    ClockTime cutAt(ClockTime clock) const
    {
        const ClockTime earliest = mNow + kFadeClocks;
        if (!isHeard() || clock >= earliest)
            return clock;
        return earliest + std::min(mStage.scheduleDelay(Change::Cut), mStage.scheduleDelay(Change::Seek));
    }

    PlaybackCore &mCore;
    Stage &mStage;
    const InstrumentModel &mModel;
    const HeldModel mHeld{&mModel};
    ClockTime mStart = 0;
    ClockTime mNow = 0; // of the group that it plays in
    State mState = State::Idle;

private:
    ModulatorManager mModulators;
    InstrumentStart mWantedStart;
    TimelinePoint mContext;   // where the timeline is when it starts
    ClockTime mHeardFrom = 0; // its start, or when it was made if that was later
    ClockTime mTransitionClock = 0;
    bool mIsInTransition = false;
    bool mHasBegun = false;
};

// Stands for what can't play, so that its event goes on.
class EmptyInstrumentInstance final : public InstrumentInstance
{
public:
    using InstrumentInstance::InstrumentInstance;
    ZIRK_RESULT onPropertyChangedFloat(uint32_t, ClockTime, float) override { return ZIRK_OK; }
    ClockTime getStopTime() const override { return mStop; }
    ZIRK_RESULT setStopTime(ClockTime clock, bool) override
    {
        mStop = clock;
        return ZIRK_OK;
    }
    EndTime getEndTime() override { return {EndTime::Known, mStart}; }

private:
    ZIRK_RESULT startHook(const InstrumentStart &) override { return ZIRK_OK; }
    ZIRK_RESULT updateHook(ClockTime, ClockTime) override { return ZIRK_OK; }
    bool isPlaying() override { return false; }
    void stopNow() override {}

    ClockTime mStop = 0;
};

// The instruments that one event or one playlist plays.
class InstrumentInstanceManager
{
public:
    // Without a playlist each instrument plays in the track that its model names.
    InstrumentInstanceManager(PlaybackCore &core, Stage &stage) : mCore(core), mStage(stage) {}
    InstrumentInstanceManager(PlaybackCore &core, Stage &stage, const InstrumentPlace &playlist)
        : mCore(core), mStage(stage), mPlaylist(playlist)
    {
    }
    ~InstrumentInstanceManager() { clear(); }

    const IntrusiveList<InstrumentInstance> &instances() const { return mInstances; }
    // Those of an event take its clocks and give them. In a track with a time of its own this is another one.
    ClockTime clockFor(const InstrumentInstance &instance, ClockTime clock) const;
    ZIRK_RESULT toEventClock(ZIRK::ChannelGroup *group, ClockTime clock, ClockTime *eventClock);
    void setClock(ClockTime clock) { mNow = clock; }
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    ZIRK_RESULT cacheClocks();

    ZIRK_RESULT scheduleInstrument(const InstrumentModel &model, const InstrumentStart &start,
                                   InstrumentInstance **instance);
    // Those of a trigger that are not ending yet, on one slot of the timeline.
    ZIRK_RESULT stopInstrument(const TriggerState &trigger, TimelineSlot slot, const InstrumentStop &how);
    // Of one trigger, or without it of all.
    int countActiveAt(ClockTime clock, const TriggerState *trigger);
    // Makes room for one more; without a trigger, whatever plays longest goes.
    ZIRK_RESULT stopOldestInstrument(const TriggerState *trigger, ClockTime clock, int limit);
    // At the end of the event; see InstrumentInstance.
    bool hasRelease() const;
    ZIRK_RESULT release();
    bool isReleasing() const;
    bool isPlayingOut() const; // one of them: behind its place, to its own end
    ZIRK_RESULT fadeOut(bool sparesReleases);
    // What has not begun by then never does, and what is to end later ends then.
    ZIRK_RESULT dropPlans(const TriggerState &trigger, TimelineSlot slot, ClockTime clock, bool *wasDropped);
    bool forgetStops(const TriggerState &trigger, TimelineSlot slot, ClockTime clock); // of any
    bool forgetHalt(TriggerState &trigger, TimelineSlot slot, ClockTime clock);        // at that clock
    // That begin from then on.
    void cancelPendingInstruments(const TriggerState &trigger, TimelineSlot slot, ClockTime from,
                                  ClockTime to = UINT64_MAX);
    void enterTransition(const TriggerState &trigger, ClockTime clock);
    void enterTransitionAll(ClockTime clock);

    // The first failure is the result; an instrument that fails ends alone.
    ZIRK_RESULT update(ClockTime now, ClockTime horizon);
    EndTime getEndTime();
    ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes);
    void setPositioned(bool positioned) { mIsPositioned = positioned; }
    ZIRK_RESULT collectSampleData(SampleDataSet &samples);
    void cancelAll();                                           // the next update frees them, or clear
    void cancelFrom(ClockTime clock);                           // what begins then or later
    ZIRK_RESULT cutInstrumentsForModel(const ZIRK_GUID &model); // as soon as they can fade
    bool playsOn(const BusInstance &track) const;
    void destroyIdle();
    void destroyThoseFrom(const void *memory); // see PlayedResource::playsFrom
    void clear();

private:
    ZIRK_RESULT findPlace(const InstrumentModel &model, InstrumentPlace *place);
    ZIRK_RESULT stopInstance(InstrumentInstance &instance, const InstrumentStop &how);
    void cancelInstance(InstrumentInstance &instance);
    static void destroy(InstrumentInstance *instance);
    void onEnded(InstrumentInstance &instance);
    template <class Step> void eachActiveAt(ClockTime clock, const TriggerState *trigger, Step step);

    PlaybackCore &mCore;
    Stage &mStage;
    const InstrumentPlace mPlaylist;
    IntrusiveList<InstrumentInstance> mInstances; // oldest first; owned
    ClockTime mNow = 0;
    ZIRK_3D_ATTRIBUTES mAttributes = kUnplaced;
    bool mIsPositioned = false;
};
