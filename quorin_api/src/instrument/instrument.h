// Instruments while they play. What all kinds share is here: when they start, how they end, and how others stop them.
//
//     Instrument            timing, modulators, properties
//       SoundInstrument     + volume and pitch: all that is heard
//         SoundSource       one sound or effect on one channel
//         Playlist          other instruments, one after the other or scattered
//         Silence, Event    (for nested events see event/eventinstrument.h)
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

// When an instrument or event ends by itself.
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
    // Fraction of a clock by which the end lies behind `clock`. The successor takes it over, so that rounding errors
    // don't add up. Below 0 if the start offset lay behind the end: the successor is then so many clocks further on.
    double remainder = 0;

    static EndTime at(double time);
    // Whether the end is known and not later than `other`, but for what is rounded between the clocks of nested
    // playlists.
    bool isBy(ClockTime other) const
    {
        constexpr ClockTime kRounding = 4;
        return state == Known && clock <= other + kRounding;
    }
};

// Everything that an instrument needs to begin. Clocks are those of the event; from InstrumentInstance::start on, those
// of the channel group that the instrument plays in.
struct InstrumentStart
{
    ClockTime start = 0;
    ClockTime stop = 0;
    Ticks offset = 0;  // start offset into the sound
    float percent = 0; // further offset, in percent of the sound's length
    int32_t loopCount = 0;
    bool keepsTime = false;      // a late start skips to where the instrument would be by then
    double remainder = 0;        // fraction of a clock by which the exact start lies behind `start`
    uint32_t placeRemainder = 0; // the same for the start of the place on a timeline, as TimelineAnchor::remainder
};

struct InstrumentStop
{
    ClockTime clock = 0;      // 0: now
    bool immediate = false;   // cut off, instead of playing out
    bool mayRelease = false;  // an instrument with a release plays that first
    bool forceCancel = false; // an instrument that has not begun by then never will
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
        Releasing, // until the release envelopes are over
        Stopping,  // plays out to its own end
        Cut,       // is cut off at a fixed clock
        Idle
    };

    InstrumentInstance(PlaybackCore &core, Stage &stage, const InstrumentModel &model);
    ~InstrumentInstance() override { --mCore.mInstrumentCount; }

    const InstrumentModel &instrumentModel() const { return mModel; }
    State state() const { return mState; }
    ClockTime startClock() const { return mStart; }
    const InstrumentStart &wantedStart() const { return mWantedStart; } // without the instrument's own offsets
    ClockTime mEventStart = 0;                                          // on the event's clock

    ZIRK_RESULT start(ClockTime now, const InstrumentStart &start, const TimelinePoint &context);
    // After a live update.
    virtual ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    // `isOver`: the instrument counts as stopped from now on.
    ZIRK_RESULT stop(const InstrumentStop &how, bool *isOver);
    ZIRK_RESULT stopEntry(ClockTime clock, bool immediate); // for entries of a playlist that stops
    void cancel();
    // --- The event ends: instruments with a release play it, all others fade out within a block, at any pitch.
    virtual bool hasReleaseAtEnd() const { return mModulators.anyModulatorHasRelease(); }
    virtual ZIRK_RESULT releaseAtEnd();
    bool haveModulatorsFinished() const { return mModulators.allModulatorsFinished(); }
    virtual bool isReleasing() const { return mState == State::Releasing && mStart <= mNow; }
    virtual ZIRK_RESULT fadeOut(bool sparesReleases);
    // Called once in each pass. All that begins before the horizon is scheduled now.
    ZIRK_RESULT update(ClockTime now, ClockTime horizon);
    virtual ZIRK_RESULT updateClocks() { return ZIRK_OK; }

    virtual ClockTime getStopTime() const = 0;
    virtual ZIRK_RESULT setStopTime(ClockTime clock, bool immediate) = 0;
    // Takes a stop behind that clock back: the instrument plays on until it is stopped again. Returns false if it
    // can't.
    virtual bool cancelStop(ClockTime) { return false; }
    bool cancelRelease(ClockTime clock); // the same for a release that was to begin behind that clock
    // Called when this instrument is cut off and `next` continues the same sound at that clock, so far from its
    // beginning. `next` fades in there, so this instrument fades out behind its stop, not before it. A loop that has
    // just come round goes over to its own beginning without a fade. Null: the sound may continue later, or at another
    // level.
    virtual ZIRK_RESULT overlapSuccessor(const InstrumentModel *, Ticks) { return ZIRK_OK; }
    virtual EndTime getEndTime() = 0;
    // Playlists and events know their end once they have planned all that they play.
    virtual ZIRK_RESULT planUpTo(ClockTime) { return ZIRK_OK; }
    // Another instrument begins at that clock, where this one ends by itself.
    virtual ZIRK_RESULT endAtSuccessor(ClockTime) { return ZIRK_OK; }
    // Whether the instrument counts for a limit at that clock. One that will have ended by itself by then leaves room.
    bool isActiveAt(ClockTime clock) { return isActive() && (planUpTo(clock) != ZIRK_OK || !getEndTime().isBy(clock)); }
    virtual float getPitch() const { return 1; }
    virtual float pace() const { return getPitch(); } // speed of what the instrument plays, against the clock around it
    virtual ZIRK_RESULT setFadeVolume(float) { return ZIRK_OK; } // the fade of a transition
    virtual ZIRK_RESULT savePlaylistPlaces(ClockTime, PlaylistPlaces &) { return ZIRK_OK; }
    virtual PlaylistInstrumentInstance *asPlaylist() { return nullptr; }
    virtual ZIRK::Channel *channel() const { return nullptr; }   // may have ended
    virtual const BusInstance *track() const { return nullptr; } // the track that it plays on, or null
    virtual ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &) { return ZIRK_OK; }
    virtual void setPositioned(bool) {}
    virtual ZIRK_RESULT collectSampleData(SampleDataSet &) { return ZIRK_OK; } // sample data that are in use now
    virtual bool playsFrom(const void *) const { return false; }               // see PlayedResource

    // A transition fades the instruments that it finds playing in one way, and those that start in it in another.
    void enterTransition(ClockTime clock);
    // Forgets a transition that was to begin at that clock or later.
    void cancelTransition(ClockTime clock) { mIsInTransition &= mTransitionClock < clock; }
    TimelineSlot slot() const { return mIsInTransition ? kLeavingSlot : kMainSlot; }
    bool isTransitionInWindow(ClockTime from, ClockTime to) const;
    bool isStartInWindow(ClockTime from, ClockTime to) const;

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return mState <= State::Playing || mState == State::Stopping; }
    const TimelinePoint *automationContext() const override { return mHasBegun || mNow > mStart ? nullptr : &mContext; }
    InstanceFactory &instanceFactory() override { return mStage.eventInstanceFactory(); }
    ModulatorManager &modulatorManager() override { return mModulators; }

    bool mIsInTransitionTimeline = false; // belongs to the transition's own timeline
    bool mIsPlaylistChild = false;

protected:
    virtual ZIRK_RESULT startHook(const InstrumentStart &start) = 0;
    virtual ZIRK_RESULT updateHook(ClockTime now, ClockTime horizon) = 0;
    virtual bool isPlaying() = 0;
    virtual void stopNow() = 0;
    virtual float startOffsetMs() const { return 0; }
    virtual float startOffsetPercent() const { return 0; }
    // For nested events, which may have a release of their own.
    virtual bool hasOwnRelease() const { return false; }
    virtual bool needsOwnRelease() const { return false; }
    virtual ZIRK_RESULT release(ClockTime) { return ZIRK_OK; }
    virtual bool cancelOwnRelease(ClockTime) { return true; }
    virtual bool isReleaseFinished() const { return true; }
    // For a late instrument that keeps its time: moves the start to the first clock that can be heard for certain, and
    // the offset to where the instrument would be by then.
    InstrumentStart catchUp(const InstrumentStart &start);
    bool isHeard() const { return mNow > mHeardFrom; } // some of the instrument has been mixed
    // The first clock at which the instrument can be heard. Either the instrument or its sound may have come late.
    ClockTime firstHeard() const { return std::max(mStart, mHeardFrom); }
    // The clock at which a cut can really happen. What is heard needs time to fade out, also when the pass has come too
    // late for the wanted clock. But the fade must not last beyond the delay after which a successor may begin: the
    // host may have set a short one.
    ClockTime feasibleCutClock(ClockTime clock) const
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
    ClockTime mNow = 0; // of the group that the instrument plays in
    State mState = State::Idle;

private:
    ModulatorManager mModulators;
    InstrumentStart mWantedStart;
    TimelinePoint mContext;   // position of the timeline at the start
    ClockTime mHeardFrom = 0; // the start, or the time of creation if that was later
    ClockTime mTransitionClock = 0;
    bool mIsInTransition = false;
    bool mHasBegun = false;
};

// Stands for an instrument that can't play, so that the event goes on.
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
    // The manager of an event takes and gives the event's clocks. This converts one to the clock of the instrument's
    // track, which differs if that track has a pitch.
    ClockTime clockFor(const InstrumentInstance &instance, ClockTime clock) const;
    ZIRK_RESULT toEventClock(ZIRK::ChannelGroup *group, ClockTime clock, ClockTime *eventClock);
    void setClock(ClockTime clock) { mNow = clock; }
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    ZIRK_RESULT cacheClocks();

    ZIRK_RESULT scheduleInstrument(const InstrumentModel &model, const InstrumentStart &start,
                                   InstrumentInstance **instance);
    // Stops the instances of a trigger, on one slot of the timeline, that are not ending yet.
    ZIRK_RESULT stopInstrument(const TriggerState &trigger, TimelineSlot slot, const InstrumentStop &how);
    // Counts instances of one trigger, or of all if it is null.
    int countActiveAt(ClockTime clock, const TriggerState *trigger);
    // Stops the oldest instance, of one trigger or of all, if there is no room for one more.
    ZIRK_RESULT stopOldestInstrument(const TriggerState *trigger, ClockTime clock, int limit);
    // At the end of the event; see InstrumentInstance.
    bool hasRelease() const;
    ZIRK_RESULT release();
    bool isReleasing() const;
    bool isPlayingOut() const; // one of them plays on behind its place, to its own end
    ZIRK_RESULT fadeOut(bool sparesReleases);
    // Cancels instances that begin at that clock or later, and ends others there that were to end later.
    ZIRK_RESULT truncateAt(const TriggerState &trigger, TimelineSlot slot, ClockTime clock, bool *wasCancelled);
    // Takes stops back; see InstrumentInstance.
    bool cancelStops(const TriggerState &trigger, TimelineSlot slot, ClockTime clock);
    bool cancelHalt(TriggerState &trigger, TimelineSlot slot, ClockTime clock); // takes back a cut at just that clock
    // Cancels instances that begin between these clocks.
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
    void cancelAll();                                           // the next update destroys them, or clear
    void cancelFrom(ClockTime clock);                           // instances that begin then or later
    ZIRK_RESULT cutInstrumentsForModel(const ZIRK_GUID &model); // as soon as they can fade out
    bool playsOn(const BusInstance &track) const;
    void destroyIdle();
    void destroyPlayingFrom(const void *memory); // see PlayedResource::playsFrom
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
