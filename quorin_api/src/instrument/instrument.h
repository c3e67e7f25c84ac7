// An InstrumentInstance is an instrument that plays. This file has what all kinds of instruments share: when they
// start, how they end, and how other objects stop them. Each kind has a class, here without the ending
// "InstrumentInstance":
//
//     (base class)          timing, modulators, properties
//       Sound               volume and pitch, for all instruments that are heard
//         SoundSource       plays one sound or effect on one channel
//         Playlist          plays other instruments: one after the other (Multi), or at random times (Scatterer)
//         Silence           plays silence of a certain length
//         Event             plays a nested event; see event/eventinstrument.h
//       Command             starts or stops events, or changes parameters; see event/commandinstrument.h
//       Empty               replaces an instrument that can't play
//
// An instrument's parent is the track or playlist that it plays into. The instrument's successor is the instrument that
// begins where this one ends. For triggers, see triggers.h.
#pragma once
#include "instrument/eventcontext.h"
#include "instrument/plannedstop.h"
#include "model/instrument.h"
#include "playback/modulator.h"
#include "playback/playbackcore.h"
#include "playback/property.h"
#include "playback/usage.h"
#include "runtime/firstfailure.h"
#include "zirk.hpp"

#include <functional>

class PlaylistInstrumentInstance;
struct InTrigger;
struct TriggerState;

// When an instrument or event ends: by itself, or earlier, because it is cut off. An instrument's end is on the clock
// of its parent's channel group, an event's end on the event's own clock.
struct EndTime
{
    enum State : uint8_t
    {
        Known,
        Never,  // for example, an endless loop that nobody has stopped
        Unknown // not known until a sound is loaded, or until more entries of a playlist are scheduled
    };
    State state = Known;
    ClockTime clock = 0; // the clock at which a successor begins; valid if the end is known
    // How much later than `clock` the exact end is, in samples. The successor starts this much later, too, so that
    // rounding errors don't add up. Below 0 if the instrument's start offset lies after the end of its sound. For -100,
    // the successor skips the first 100 samples of its own sound.
    double samplesAfterClock = 0;

    static EndTime at(double exactClock); // splits `exactClock` into `clock` and `samplesAfterClock`
    double exactClock() const { return double(clock) + samplesAfterClock; }
    bool isNoLaterThan(ClockTime other) const { return state == Known && clock <= other + kClockTolerance; }
};

// The start of an instrument: when, and at which position in its sound. A trigger sets `startClock` and `stopClock` on
// the event's clock. InstrumentInstance::start gets them on the clock of the parent's channel group.
struct InstrumentStart
{
    ClockTime startClock = 0;
    ClockTime stopClock = 0;  // 0: not known yet
    Ticks offset = 0;         // where in its sound the instrument begins to play
    float offsetPercent = 0;  // added to `offset`: percent of the sound's length
    int32_t loopCount = 0;    // number of repeats, or InstrumentModel::kEndless
    bool staysInSync = false; // if the instrument starts late, it skips what should have been heard by then
    // How much later than `startClock` the exact start is: `samplesAfterStart` samples for an entry of a playlist, and
    // `startFraction` / kTicksPerSecond samples for an instrument on a timeline. The field that isn't used is 0. If a
    // playlist skips a part of its entry, `offset` is rounded down, and `samplesAfterStart` is between -1 and 0.
    double samplesAfterStart = 0;
    uint32_t startFraction = 0;
};

// What an instrument does after a stop.
enum class AtStop : uint8_t
{
    ReleaseOrPlayToEnd, // plays its release, or without a release, to its own end
    ReleaseOrCut,       // plays its release, or without a release, is cut off
    Cut                 // is cut off, even if it has a release
};

// An instrument that is playing, or that is scheduled to play. This is the base class of all kinds.
class InstrumentInstance : public PlaybackPropertyOwner,
                           public ListNode<InstrumentInstance>,
                           public ListNode<InstrumentInstance, InTrigger>
{
public:
    enum class State : uint8_t
    {
        Starting, // is scheduled, but has not begun yet
        Playing,
        Releasing, // was stopped, and plays the release of its envelopes
        Stopping,  // was stopped, and plays to its own end
        Cut,       // a cut is planned or was carried out. From the planning on, the instrument doesn't count as playing
        Idle       // has ended or was cancelled, and will be destroyed
    };

    InstrumentInstance(PlaybackCore &core, EventContext &event, const InstrumentModel &model);
    ~InstrumentInstance() override { --mCore.mInstrumentCount; }

    const InstrumentModel &instrumentModel() const { return mModel; }
    State state() const { return mState; }
    ClockTime startClock() const { return mStart; } // on the clock of the parent's channel group
    // The start that the trigger or playlist has asked for, without the offsets that the instrument itself adds.
    const InstrumentStart &requestedStart() const { return mRequestedStart; }
    ClockTime mStartOnEventClock = 0; // when the start was planned for, on the event's clock
    int mVisit = 0; // Visit::number of the visit in which a trigger has started the instrument; 0: none

    // Schedules the start. `now` is the present clock of the parent's channel group. `startPoint` is the position of
    // the timeline at the start, for which curves are evaluated until the instrument has begun.
    ZIRK_RESULT start(ClockTime now, const InstrumentStart &start, const TimelinePoint &startPoint);
    // Called after a live update: the instrument continues with the changed models.
    virtual ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);
    // Called once in each update pass. Schedules everything that begins before the clock `horizon`.
    ZIRK_RESULT update(ClockTime now, ClockTime horizon);
    virtual ZIRK_RESULT cacheClocks() { return ZIRK_OK; } // reads the present clocks from the mixer

    // --- Stops; see plannedstop.h. Clocks are those of the parent's channel group.
    //
    // For the timeline, triggers and instance limits: stops the instrument at `clock`; 0: now. A release may follow.
    ZIRK_RESULT stop(ClockTime clock, AtStop atStop);
    // For a playlist that is being stopped: stops this entry. Only a nested event plays a release.
    ZIRK_RESULT stopAsEntry(ClockTime clock, bool cutsOff);
    // Plans a stop without any release, unless the instrument already stops earlier. The last step of `stop` and
    // `stopAsEntry`.
    virtual ZIRK_RESULT setStopTime(ClockTime clock, bool cutsOff);
    // Takes back a stop, or a release, that would begin after the given clock. The instrument then continues until it
    // is stopped again. Returns false if there was no such stop.
    bool cancelStop(ClockTime clock);
    // Ends the instrument now, whatever was planned, with a short fade if it is heard already.
    void cancel();
    // Calls `cancel` if the instrument begins at `clock`, on the event's clock, or later. Returns whether it did.
    bool cancelStartFrom(ClockTime clock);

    // --- When the instrument ends.
    const PlannedStop &plannedStop() const { return mStop; }
    // Returns when the instrument ends after the planned stop: at the stop if this is a cut, otherwise at its own end.
    // 0: no stop is planned, or the end isn't known yet.
    virtual ClockTime getStopTime();
    // Returns when the instrument ends, by itself or because of the planned stop.
    virtual EndTime getEndTime() = 0;
    // Schedules everything that begins before the given clock. Playlists and nested events may need this call to know
    // when they end.
    virtual ZIRK_RESULT scheduleUpTo(ClockTime) { return ZIRK_OK; }
    // Whether the instrument counts for an instance limit at `clock`. An instrument that has ended by itself by then
    // doesn't count.
    bool isActiveAt(ClockTime clock)
    {
        return isActive() && (scheduleUpTo(clock) != ZIRK_OK || !getEndTime().isNoLaterThan(clock));
    }
    // Called when this instrument is cut off, and its successor continues the same sound from `successorOffset` on. The
    // successor fades in, so this instrument fades out after PlannedStop::requestedClock instead of before. Exception:
    // if a loop is cut off exactly at its end, and the successor repeats the loop at the same level, neither of them
    // fades. `successor` is null if it may start later, or at another level, so that this exception can't apply.
    virtual ZIRK_RESULT crossfadeIntoSuccessor(const InstrumentModel * /*successor*/, Ticks /*successorOffset*/)
    {
        return ZIRK_OK;
    }
    // Called when this instrument ends by itself, and its successor begins at the given clock. If the last sample of
    // this instrument would overlap the successor, the sample is removed.
    virtual ZIRK_RESULT endWhereSuccessorBegins(ClockTime) { return ZIRK_OK; }

    // --- The event ends, because the host stops it with its releases, or because its timeline is over.
    //
    // 1. `releaseAtEnd` begins all releases: of instruments, of the entries of playlists, and of nested events. Each of
    //    them ends when its own release is over, even if the event's release is longer.
    // 2. When the event's own release is over (immediately if it has none), `fadeOut` silences all that has no release,
    //    within one block of the mixer. If a nested event has no release, its content plays until the release of the
    //    event around it is over.
    // 3. `fadeOut` spares an instrument that still plays its release, all that plays in it, and all that contains it.
    //
    // After an immediate stop by the host, `fadeOut` silences all instruments now.
    //
    // Whether the instrument, or anything that plays in it, has a release.
    virtual bool hasReleaseAtEnd() const { return mModulators.anyModulatorHasRelease(); }
    virtual ZIRK_RESULT releaseAtEnd();
    virtual bool isReleasing() const { return mState == State::Releasing && mStart <= mParentClock; }
    bool haveModulatorsFinished() const { return mModulators.allModulatorsFinished(); }
    virtual ZIRK_RESULT fadeOut(bool exceptReleasing); // `exceptReleasing`: spares an instrument that plays its release

    // --- What the instrument plays.
    virtual float getPitch() const { return 1; } // a factor of the playback speed; 2 is an octave higher
    // How fast the instrument's content plays, relative to the clock of the parent's channel group.
    virtual float playbackSpeed() const { return getPitch(); }
    // Sets the gain of a transition's fade from this clock of the event on; 0: now.
    virtual ZIRK_RESULT setFadeVolume(float, ClockTime = 0) { return ZIRK_OK; }
    // Called when the timeline halts at the given clock. Each playlist adds to the map the position that it reaches by
    // then. After the halt, the playlist continues from this position.
    virtual ZIRK_RESULT savePlaylistPositions(ClockTime, PlaylistPositions &) { return ZIRK_OK; }
    virtual PlaylistInstrumentInstance *asPlaylist() { return nullptr; }
    // The channel that plays the sound, or null. The handle may be invalid, because the sound may have ended.
    virtual ZIRK::Channel *channel() const { return nullptr; }
    virtual const BusInstance *track() const { return nullptr; } // null for entries of playlists and for commands
    // Relates the clock of the track to that of the event. Without a track, a clock stays as it is.
    GroupClock trackClock() const;
    virtual ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &) { return ZIRK_OK; }
    // Called with true if the instrument, or a playlist that contains it, is at a distance from the event. The
    // instrument then has a 3D position of its own. All other instruments are panned together with their event.
    virtual void setPositioned(bool) {}
    virtual ZIRK_RESULT collectSampleData(SampleDataSet &) { return ZIRK_OK; } // adds the sample data that are in use
    // Whether this is a programmer sound that reads from a bank's memory.
    virtual bool readsFromMemory(const void *) const { return false; }
    // Tells the host that the plugin effects of this instrument, and of all that plays in it, will be destroyed.
    virtual void reportPluginsDestroyed() {}

    // --- Transitions, on the event's clock. A transition fades out the instruments that were playing when it began. It
    // fades in the instruments that start while it plays.
    //
    // Called when a transition begins at `clock` and fades out this instrument.
    void enterTransition(ClockTime clock);
    // Undoes enterTransition, and a fade that is already scheduled, if the transition was to begin at `clock` or later.
    ZIRK_RESULT cancelPlannedTransition(ClockTime clock);
    bool isInTransitionSource() const { return mIsInTransitionSource; }
    // Whether enterTransition was called for a transition that began at `from` or later, but before `to`.
    bool enteredTransitionBetween(ClockTime from, ClockTime to) const;
    // Whether the instrument starts at `from` or later, but before `to`. False for instruments that a transition
    // doesn't fade in: entries of playlists, and clips on the transition's own timeline.
    bool startsBetween(ClockTime from, ClockTime to) const;

    const PropertyOwner *model() const override { return &mModel; }
    // False while the release plays, and from the moment in which a cut is scheduled.
    bool isActive() const override { return mState <= State::Playing || mState == State::Stopping; }
    // Until the instrument has begun, curves are evaluated for the timeline's position at its start.
    const TimelinePoint *automationContext() const override
    {
        return mHasBegun || mParentClock > mStart ? nullptr : &mStartPoint;
    }
    InstanceFactory &instanceFactory() override { return mEvent.instanceFactory(); }
    ModulatorManager &modulatorManager() override { return mModulators; }

    bool mIsOnTransitionTimeline = false; // the clip is on the timeline of a transition

protected:
    // These functions start, update and end what this kind of instrument plays.
    virtual ZIRK_RESULT startHook(const InstrumentStart &start) = 0;
    virtual ZIRK_RESULT updateHook(ClockTime now, ClockTime horizon) = 0;
    virtual bool isPlaying() = 0; // also true while the sound waits for its start. If false, the instrument has ended
    virtual void stopNow() = 0;
    // Whether each stop is a cut, even if the caller doesn't ask for one.
    virtual bool isCutAtStop() const { return mModel.mFlags & InstrumentModel::CutAtStop; }
    // Returns `clock`, or the first later clock at which the instrument can still be stopped.
    virtual ClockTime earliestStop(ClockTime clock, bool isCut) const { return isCut ? earliestCut(clock) : clock; }
    virtual ZIRK_RESULT applyStop() { return ZIRK_OK; } // called when mStop has changed to another planned stop
    // Called when a stop was cancelled that was planned for a time after the given clock.
    virtual ZIRK_RESULT undoStop(ClockTime) { return ZIRK_OK; }
    // The present values of the two properties that move the start into the sound.
    virtual float startOffsetMs() const { return 0; }
    virtual float startOffsetPercent() const { return 0; }
    // --- For instruments that play a nested event. After a stop, this event may play a release of its own, or
    // conditions may decide when it ends (see EventModel::StopsByConditions).
    virtual bool hasNestedEventRelease() const { return false; }
    virtual bool stopsByConditions() const { return false; }
    virtual ZIRK_RESULT releaseNestedEvent(ClockTime) { return ZIRK_OK; }
    virtual bool cancelNestedEventRelease(ClockTime) { return true; }
    virtual bool isReleaseFinished() const { return true; }
    // If the instrument is late and has to stay in sync, moves its start to the first clock at which it can surely be
    // heard, and skips what should have been heard by then.
    InstrumentStart adjustLateStart(const InstrumentStart &start);
    // The part of the start offset that the instrument itself adds at each start, in ticks of its sound.
    Ticks ownStartOffset() const;
    // InstrumentStart::offset counts whole ticks. Returns the fraction of a tick that was lost when the requested
    // offset was converted to the instrument's own speed.
    double lostOffsetFraction() const;
    bool hasBeenHeard() const { return mParentClock > mFirstAudibleClock; } // the mixer has played the first sample
    // The first clock at which the instrument can be heard. This is later than its start if the instrument was created
    // late, or if its sound was loaded late.
    ClockTime firstAudibleClock() const { return std::max(mStart, mFirstAudibleClock); }
    // Returns `clock`, or the first later clock at which the instrument can still be cut off. A sound that is already
    // heard needs time to fade out. But the sound must not play much longer, because its successor may begin soon.
    ClockTime earliestCut(ClockTime clock) const
    {
        const ClockTime earliest = mParentClock + kFadeClocks;
        if (!hasBeenHeard() || clock >= earliest)
            return clock;
        return earliest + std::min(mEvent.scheduleDelay(Change::Cut), mEvent.scheduleDelay(Change::Seek));
    }

    PlaybackCore &mCore;
    EventContext &mEvent;
    const InstrumentModel &mModel;
    const ModelReference mModelReference{&mModel}; // keeps mModel alive
    ClockTime mStart = 0;                          // on the clock of the parent's channel group
    ClockTime mParentClock = 0;                    // present clock of the parent's channel group
    State mState = State::Idle;
    PlannedStop mStop;

private:
    ModulatorManager mModulators;
    InstrumentStart mRequestedStart;
    TimelinePoint mStartPoint;          // the timeline's position when the instrument starts
    ClockTime mFirstAudibleClock = 0;   // clock of the start, or of the creation if that was later
    ClockTime mTransitionClock = 0;     // start of the transition that fades out the instrument, on the event's clock
    bool mIsInTransitionSource = false; // a transition fades out the instrument; see enterTransition
    bool mHasBegun = false;             // an update has reached mStartOnEventClock
};

// Takes the place of an instrument that can't play, so that the event continues.
class EmptyInstrumentInstance final : public InstrumentInstance
{
public:
    using InstrumentInstance::InstrumentInstance;
    ZIRK_RESULT onPropertyChangedFloat(uint32_t, ClockTime, float) override { return ZIRK_OK; }
    EndTime getEndTime() override { return {EndTime::Known, mStart}; }

private:
    ZIRK_RESULT startHook(const InstrumentStart &) override { return ZIRK_OK; }
    ZIRK_RESULT updateHook(ClockTime, ClockTime) override { return ZIRK_OK; }
    bool isPlaying() override { return false; }
    void stopNow() override {}
};

// Owns the instruments that play in one event or one playlist. An event has two managers, one for its time-locked
// instruments and one for its triggered instruments. The managers of an event take and return clocks of the event, and
// the manager of a playlist takes and returns clocks of the playlist.
class InstrumentInstanceManager
{
public:
    // For an event: each instrument plays on the track that its model names.
    InstrumentInstanceManager(PlaybackCore &core, EventContext &event) : mCore(core), mEvent(event) {}
    // For a playlist: all instruments play in the playlist's channel group.
    InstrumentInstanceManager(PlaybackCore &core, EventContext &event, const InstrumentParent &playlist)
        : mCore(core), mEvent(event), mParent(playlist)
    {
    }
    ~InstrumentInstanceManager() { clear(); }

    const IntrusiveList<InstrumentInstance> &instances() const { return mInstances; }
    void setClock(ClockTime clock) { mClock = clock; } // the present clock of the event or playlist
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup)
    {
        return forAll(&InstrumentInstance::hotswapModels, lookup);
    }
    ZIRK_RESULT cacheClocks() { return forAll(&InstrumentInstance::cacheClocks); }

    // Creates an instrument and schedules its start. `instance` is null if this fails.
    ZIRK_RESULT scheduleInstrument(const InstrumentModel &model, const InstrumentStart &start,
                                   InstrumentInstance **instance);
    ZIRK_RESULT stopInstance(InstrumentInstance &instance, ClockTime clock, AtStop atStop)
    {
        return instance.stop(instance.trackClock().fromOuter(clock), atStop);
    }
    // Counts the active instances of one trigger, or of all triggers if `trigger` is null.
    int countActiveAt(ClockTime clock, const TriggerState *trigger);
    // If `limit` instances are active, stops the oldest one. Counts the instances of one trigger, or all if `trigger`
    // is null.
    ZIRK_RESULT stopOldestInstrument(const TriggerState *trigger, ClockTime clock, int limit);
    // --- At the end of the event; see hasReleaseAtEnd, releaseAtEnd, isReleasing and fadeOut in InstrumentInstance.
    bool hasRelease() const { return isAny(&InstrumentInstance::hasReleaseAtEnd); }
    ZIRK_RESULT releaseAllAtEnd() { return forAll(&InstrumentInstance::releaseAtEnd); }
    bool isReleasing() const { return isAny(&InstrumentInstance::isReleasing); }
    ZIRK_RESULT fadeOut(bool exceptReleasing) { return forAll(&InstrumentInstance::fadeOut, exceptReleasing); }
    bool hasStoppingInstrument() const // a stopped instrument still plays to its own end
    {
        return isAny([](const InstrumentInstance &instance)
                     { return instance.state() == InstrumentInstance::State::Stopping; });
    }

    // Updates all instruments, and returns the first failure. If the update of an instrument fails, this instrument is
    // ended, and all others continue.
    ZIRK_RESULT update(ClockTime now, ClockTime horizon);
    EndTime getEndTime(); // the end of the instrument that ends last
    ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes);
    void setPositioned(bool is3D) { mIs3D = is3D; } // for instruments that start later
    ZIRK_RESULT collectSampleData(SampleDataSet &samples);
    void reportPluginsDestroyed();          // see InstrumentInstance::reportPluginsDestroyed
    void cancelAll();                       // the instances are destroyed by the next update, or by clear()
    void cancelStartsFrom(ClockTime clock); // cancels instances that begin at `clock` or later
    // Cuts off all instances of `model`, as soon as they can fade out.
    ZIRK_RESULT cutInstrumentsForModel(const ZIRK_GUID &model);
    bool hasInstrumentOnTrack(const BusInstance &track) const
    {
        return isAny([&](const InstrumentInstance &instance) { return instance.track() == &track; });
    }
    void destroyIdle(); // destroys the instances that have ended
    // Destroys programmer sounds that read from `memory`, which belongs to a bank that is being unloaded.
    void destroyInstrumentsReadingFrom(const void *memory);
    void clear(); // destroys all instances

private:
    // Calls a function for all instruments, and returns the first failure.
    template <class Function, class... Arguments> ZIRK_RESULT forAll(Function function, const Arguments &...arguments)
    {
        FirstFailure result;
        for (InstrumentInstance *instance : mInstances)
            result.note(std::invoke(function, *instance, arguments...));
        return result;
    }
    template <class Question> bool isAny(Question question) const // whether the answer is true for any instrument
    {
        for (const InstrumentInstance *instance : mInstances)
            if (std::invoke(question, *instance))
                return true;
        return false;
    }
    // Finds the track or playlist that the instrument plays into.
    ZIRK_RESULT findParent(const InstrumentModel &model, InstrumentParent *parent);
    static void destroy(InstrumentInstance *instance);
    // Calls `callback` for each active instance of `trigger`, or of all triggers if `trigger` is null.
    template <class Callback> void forEachActiveAt(ClockTime clock, const TriggerState *trigger, Callback callback);

    PlaybackCore &mCore;
    EventContext &mEvent;
    const InstrumentParent mParent;               // the playlist; empty in a manager of an event
    IntrusiveList<InstrumentInstance> mInstances; // oldest first; owned
    ClockTime mClock = 0;                         // present clock of the event or playlist
    // Passed to instruments when they are created: the 3D position, and whether they have a position of their own.
    ZIRK_3D_ATTRIBUTES m3DAttributes = kDefaultPosition;
    bool mIs3D = false;
};
