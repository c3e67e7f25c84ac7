// Instruments while they play. This file has what all kinds share: when they start, how they end, and how other objects
// stop them.
//
//     Instrument            timing, modulators, properties
//       SoundInstrument     + volume and pitch: all that is heard
//         SoundSource       one sound or effect on one channel
//         Playlist          other instruments, one after the other or scattered
//         Silence, Event    (for nested events see event/eventinstrument.h)
//       Command, Empty
//
// An instrument's parent is the track or playlist that it plays into. The instrument's successor is the instrument that
// begins where this one ends. For clips and triggers, see eventcontext.h.
#pragma once
#include "instrument/eventcontext.h"
#include "model/instrument.h"
#include "playback/modulator.h"
#include "playback/playbackcore.h"
#include "playback/property.h"
#include "playback/usage.h"
#include "zirk.hpp"

class PlaylistInstrumentInstance;
struct InTrigger;
struct TriggerState;

// When an instrument or event ends: by itself, or earlier, because it is cut off.
struct EndTime
{
    enum State : uint8_t
    {
        Known,
        Never,
        Unknown // not known yet
    };
    State state = Known;
    ClockTime clock = 0; // valid if the end is known
    // How much later than `clock` the exact end is, in samples. The successor starts with this remainder, so that
    // rounding errors don't add up. Below 0 if the instrument's start offset lies after the end of its sound: the
    // successor then skips as many samples of its own sound.
    double remainder = 0;

    static EndTime at(double exactClock);
    // Allows for rounding errors between the clocks of nested playlists.
    bool isNoLaterThan(ClockTime other) const
    {
        constexpr ClockTime kRounding = 4;
        return state == Known && clock <= other + kRounding;
    }
};

// When and from where an instrument plays. Clocks are those of the event; from InstrumentInstance::start on, those of
// the parent's channel group.
struct InstrumentStart
{
    ClockTime start = 0;
    ClockTime stop = 0; // 0: not known yet
    Ticks offset = 0;   // start offset into the sound
    float percent = 0;  // further offset, in percent of the sound's length
    int32_t loopCount = 0;
    bool staysInSync = false; // a late start skips what should have been heard by then
    // How much later than `start` the exact start is. Entries of playlists have this value in samples. Instruments on a
    // timeline have it in `clipRemainder`, in the unit of TimelineAnchor::remainder.
    double remainder = 0;
    uint32_t clipRemainder = 0;
};

struct InstrumentStop
{
    ClockTime clock = 0;      // 0: now
    bool cutsOff = false;     // cuts the instrument off, instead of letting it play to its own end
    bool mayRelease = false;  // with `cutsOff`: plays the release, if there is one
    bool forceCancel = false; // cancels the instrument if it has not begun by `clock`, even without `cutsOff`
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
        Releasing, // the release envelopes are playing
        Stopping,  // plays to its own end
        Cut,       // is cut off at a clock that is known; no longer counts as playing
        Idle
    };

    InstrumentInstance(PlaybackCore &core, EventContext &event, const InstrumentModel &model);
    ~InstrumentInstance() override { --mCore.mInstrumentCount; }

    const InstrumentModel &instrumentModel() const { return mModel; }
    State state() const { return mState; }
    ClockTime startClock() const { return mStart; }
    // The start without the offsets that the instrument itself adds.
    const InstrumentStart &requestedStart() const { return mRequestedStart; }
    ClockTime mEventStart = 0; // the start on the event's clock

    ZIRK_RESULT start(ClockTime now, const InstrumentStart &start, const TimelinePoint &startPoint);
    // Called after a live update.
    virtual ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    // `isOver` becomes true if this call has cut off or cancelled the instrument.
    ZIRK_RESULT stop(const InstrumentStop &how, bool *isOver);
    ZIRK_RESULT stopEntry(ClockTime clock, bool cutsOff); // for the entries of a playlist that is being stopped
    void cancel();
    // --- Called when the event ends. Instruments with a release play their release. All others fade out within a block
    // of the mixer. With `skipsReleasing`, fadeOut leaves out instruments that already play their release.
    virtual bool hasReleaseAtEnd() const { return mModulators.anyModulatorHasRelease(); }
    virtual ZIRK_RESULT releaseAtEnd();
    bool haveModulatorsFinished() const { return mModulators.allModulatorsFinished(); }
    virtual bool isReleasing() const { return mState == State::Releasing && mStart <= mParentClock; }
    virtual ZIRK_RESULT fadeOut(bool skipsReleasing);
    // Called once in each update pass. Schedules everything that begins before the horizon.
    ZIRK_RESULT update(ClockTime now, ClockTime horizon);
    virtual ZIRK_RESULT updateClocks() { return ZIRK_OK; } // reads the present clocks from the mixer

    virtual ClockTime getStopTime() const = 0; // 0: no stop is planned
    // Plans a stop. Unlike `stop`, this never starts a release.
    virtual ZIRK_RESULT setStopTime(ClockTime clock, bool cutsOff) = 0;
    // Cancels a stop that is planned after that clock: the instrument plays on until it is stopped again. Returns false
    // if this isn't possible.
    virtual bool cancelStop(ClockTime) { return false; }
    bool cancelRelease(ClockTime clock); // cancels a release that is planned after that clock
    // Called when this instrument is cut off at the clock where its successor `next` continues the same sound, `offset`
    // ticks from the sound's beginning. `next` fades in there. So this instrument fades out after its stop instead of
    // before it, and the two crossfade. But if a loop is cut off exactly at its end, and `next` begins it again at the
    // same level, neither of them fades. `next` is null if the successor may start later, or at another level.
    virtual ZIRK_RESULT crossfadeIntoSuccessor(const InstrumentModel *, Ticks) { return ZIRK_OK; }
    virtual EndTime getEndTime() = 0;
    // Schedules everything up to that clock. Only then may playlists and nested events know when they end.
    virtual ZIRK_RESULT scheduleUpTo(ClockTime) { return ZIRK_OK; }
    // Called when the successor begins at that clock, and this instrument ends there by itself. Removes a last sample
    // that would overlap the successor.
    virtual ZIRK_RESULT endWhereSuccessorBegins(ClockTime) { return ZIRK_OK; }
    // Whether the instrument counts for an instance limit at that clock. An instrument that ends by itself before then
    // doesn't count.
    bool isActiveAt(ClockTime clock)
    {
        return isActive() && (scheduleUpTo(clock) != ZIRK_OK || !getEndTime().isNoLaterThan(clock));
    }
    virtual float getPitch() const { return 1; }
    // How fast the instrument's content plays, relative to the clock of the parent's channel group.
    virtual float playbackSpeed() const { return getPitch(); }
    virtual ZIRK_RESULT setFadeVolume(float) { return ZIRK_OK; } // gain of a transition's fade
    virtual ZIRK_RESULT savePlaylistPositions(ClockTime, PlaylistPositions &) { return ZIRK_OK; }
    virtual PlaylistInstrumentInstance *asPlaylist() { return nullptr; }
    virtual ZIRK::Channel *channel() const { return nullptr; }   // its sound may have ended already
    virtual const BusInstance *track() const { return nullptr; } // null for entries of playlists and for commands
    virtual ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &) { return ZIRK_OK; }
    virtual void setPositioned(bool) {}                                        // true: it has a 3D position of its own
    virtual ZIRK_RESULT collectSampleData(SampleDataSet &) { return ZIRK_OK; } // sample data that are in use now
    // Whether this is a programmer sound that reads from a bank's memory.
    virtual bool readsFromMemory(const void *) const { return false; }

    // A transition fades out instruments that were playing when it began, and fades in those that start while it plays.
    // After this call the instrument counts as one that was playing, so it fades out.
    void enterTransition(ClockTime clock);
    // Undoes enterTransition if the transition was to begin at that clock or later.
    void cancelPlannedTransition(ClockTime clock) { mIsInTransitionSource &= mTransitionClock < clock; }
    TimelineSlot slot() const { return mIsInTransitionSource ? kSourceSlot : kMainSlot; }
    // Whether the instrument was playing when a transition began, at a clock from `from` up to `to`.
    bool isTransitionInWindow(ClockTime from, ClockTime to) const;
    // Whether the instrument has started at a clock from `from` up to `to`. False for entries of playlists and for
    // clips on the timeline of a transition, which the transition doesn't fade.
    bool isStartInWindow(ClockTime from, ClockTime to) const;

    const PropertyOwner *model() const override { return &mModel; }
    bool isActive() const override { return mState <= State::Playing || mState == State::Stopping; }
    const TimelinePoint *automationContext() const override
    {
        return mHasBegun || mParentClock > mStart ? nullptr : &mStartPoint;
    }
    InstanceFactory &instanceFactory() override { return mEvent.eventInstanceFactory(); }
    ModulatorManager &modulatorManager() override { return mModulators; }

    bool mIsOnTransitionTimeline = false; // the clip is on the timeline of a transition
    bool mIsPlaylistChild = false;

protected:
    // These functions start, update and end what this kind of instrument plays.
    virtual ZIRK_RESULT startHook(const InstrumentStart &start) = 0;
    virtual ZIRK_RESULT updateHook(ClockTime now, ClockTime horizon) = 0;
    virtual bool isPlaying() = 0;
    virtual void stopNow() = 0;
    virtual float startOffsetMs() const { return 0; }
    virtual float startOffsetPercent() const { return 0; }
    // --- For nested events, which may have a release of their own, or conditions that bring them to an end.
    virtual bool hasOwnRelease() const { return false; }
    virtual bool stopsByConditions() const { return false; }
    virtual ZIRK_RESULT release(ClockTime) { return ZIRK_OK; }
    virtual bool cancelOwnRelease(ClockTime) { return true; }
    virtual bool isReleaseFinished() const { return true; }
    // If the instrument is late and has to stay in sync, moves its start to the first clock at which it can surely be
    // heard, and skips what should have been heard by then.
    InstrumentStart catchUp(const InstrumentStart &start);
    bool hasBeenHeard() const { return mParentClock > mFirstAudibleClock; } // some of the instrument has been mixed
    // The first clock at which the instrument can be heard. This is later than its start if the instrument was created
    // late, or if its sound was loaded late.
    ClockTime firstAudibleClock() const { return std::max(mStart, mFirstAudibleClock); }
    // Returns `clock`, or the first clock after it at which the instrument can still be cut off. A sound that is
    // already heard needs time to fade out. But it must not play much longer, because its successor may begin soon.
    ClockTime earliestPossibleCut(ClockTime clock) const
    {
        const ClockTime earliest = mParentClock + kFadeClocks;
        if (!hasBeenHeard() || clock >= earliest)
            return clock;
        return earliest + std::min(mEvent.scheduleDelay(Change::Cut), mEvent.scheduleDelay(Change::Seek));
    }

    PlaybackCore &mCore;
    EventContext &mEvent;
    const InstrumentModel &mModel;
    const ModelReference mModelReference{&mModel};
    ClockTime mStart = 0;       // on the clock of the parent's channel group
    ClockTime mParentClock = 0; // present clock of the parent's channel group
    State mState = State::Idle;

private:
    ModulatorManager mModulators;
    InstrumentStart mRequestedStart;
    TimelinePoint mStartPoint;        // the timeline's position when the instrument starts
    ClockTime mFirstAudibleClock = 0; // clock of the start, or of the creation if that was later
    ClockTime mTransitionClock = 0;
    bool mIsInTransitionSource = false;
    bool mHasBegun = false; // an update has reached mStart
};

// Takes the place of an instrument that can't play, so that the event continues.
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
    // For an event: each instrument plays on the track that its model names.
    InstrumentInstanceManager(PlaybackCore &core, EventContext &event) : mCore(core), mEvent(event) {}
    InstrumentInstanceManager(PlaybackCore &core, EventContext &event, const InstrumentParent &playlist)
        : mCore(core), mEvent(event), mParent(playlist)
    {
    }
    ~InstrumentInstanceManager() { clear(); }

    const IntrusiveList<InstrumentInstance> &instances() const { return mInstances; }
    // The manager of an event takes and returns clocks of the event. This function converts such a clock to that of the
    // instrument's track, which differs if the track has a pitch.
    ClockTime toInstrumentClock(const InstrumentInstance &instance, ClockTime clock) const;
    ZIRK_RESULT toEventClock(ZIRK::ChannelGroup *group, ClockTime clock, ClockTime *eventClock);
    void setClock(ClockTime clock) { mClock = clock; } // the present clock of the event or playlist
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    ZIRK_RESULT cacheClocks(); // calls updateClocks of all instruments

    ZIRK_RESULT scheduleInstrument(const InstrumentModel &model, const InstrumentStart &start,
                                   InstrumentInstance **instance);
    // Stops the active instances of a trigger in one TimelineSlot.
    ZIRK_RESULT stopInstrument(const TriggerState &trigger, TimelineSlot slot, const InstrumentStop &how);
    // Counts the active instances of one trigger, or of all triggers if `trigger` is null.
    int countActiveAt(ClockTime clock, const TriggerState *trigger);
    // If `limit` instances are active, stops the oldest one. Counts the instances of one trigger, or all if `trigger`
    // is null.
    ZIRK_RESULT stopOldestInstrument(const TriggerState *trigger, ClockTime clock, int limit);
    // --- At the end of the event; see hasReleaseAtEnd, releaseAtEnd, isReleasing and fadeOut in InstrumentInstance.
    bool hasRelease() const;
    ZIRK_RESULT release();
    bool isReleasing() const;
    bool isPlayingOut() const; // a stopped instrument still plays to its own end
    ZIRK_RESULT fadeOut(bool skipsReleasing);
    // Cancels instances that begin at that clock or later. Instances that were to end later now end at that clock.
    ZIRK_RESULT truncateAt(const TriggerState &trigger, TimelineSlot slot, ClockTime clock, bool *wasCancelled);
    // Cancels planned stops; see InstrumentInstance::cancelStop. Returns whether an instrument plays on.
    bool cancelStops(const TriggerState &trigger, TimelineSlot slot, ClockTime clock);
    // Cancels the stops and releases that were planned because the timeline was to halt at that clock. Returns whether
    // an instrument plays on.
    bool cancelHalt(TriggerState &trigger, TimelineSlot slot, ClockTime clock);
    // Cancels instances that begin at a clock from `from` to `to`.
    void cancelPendingInstruments(const TriggerState &trigger, TimelineSlot slot, ClockTime from,
                                  ClockTime to = UINT64_MAX);
    void enterTransition(const TriggerState &trigger, ClockTime clock);
    void enterTransitionAll(ClockTime clock);

    // Updates all instruments, and returns the first failure. An instrument that fails is ended. The others play on.
    ZIRK_RESULT update(ClockTime now, ClockTime horizon);
    EndTime getEndTime();
    ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes);
    void setPositioned(bool is3D) { mIs3D = is3D; }
    ZIRK_RESULT collectSampleData(SampleDataSet &samples);
    void cancelAll();                 // the instances are destroyed by the next update, or by clear()
    void cancelFrom(ClockTime clock); // cancels instances that begin at `clock` or later
    // Cuts off all instances of `model`, as soon as they can fade out.
    ZIRK_RESULT cutInstrumentsForModel(const ZIRK_GUID &model);
    bool hasInstrumentOnTrack(const BusInstance &track) const;
    void destroyIdle(); // destroys the instances that have ended
    // Destroys programmer sounds that read from `memory`, which belongs to a bank that is being unloaded.
    void destroyInstrumentsReadingFrom(const void *memory);
    void clear(); // destroys all instances

private:
    ZIRK_RESULT findParent(const InstrumentModel &model, InstrumentParent *parent);
    ZIRK_RESULT stopInstance(InstrumentInstance &instance, const InstrumentStop &how);
    void cancelInstance(InstrumentInstance &instance);
    static void destroy(InstrumentInstance *instance);
    void onEnded(InstrumentInstance &instance);
    // Calls `callback` for each active instance of `trigger`, or of all triggers if `trigger` is null.
    template <class Callback> void eachActiveAt(ClockTime clock, const TriggerState *trigger, Callback callback);

    PlaybackCore &mCore;
    EventContext &mEvent;
    const InstrumentParent mParent;
    IntrusiveList<InstrumentInstance> mInstances; // oldest first; owned
    ClockTime mClock = 0;
    ZIRK_3D_ATTRIBUTES mAttributes = kDefaultPosition;
    bool mIs3D = false;
};
