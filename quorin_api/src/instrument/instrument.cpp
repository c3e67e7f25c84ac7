// What all instruments share while they play, and the list of instruments that each event and each playlist has.
#include "instrument/instrument.h"
#include "instrument/playlist.h"
#include "instrument/timeline.h"
#include "instrument/triggers.h"
#include "playback/bus.h"
#include "runtime/convert.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"

#include <cmath>

InstrumentInstance::InstrumentInstance(PlaybackCore &core, EventContext &event, const InstrumentModel &model)
    : mCore(core), mEvent(event), mModel(model), mModulators(core.mRate.hz, core.mModulators.get())
{
    ++mCore.mInstrumentCount;
}

// A time that lies only a tiny fraction before a whole sample is rounded up to this sample.
EndTime EndTime::at(double exactClock)
{
    constexpr double kNegligible = 1e-3;
    const ClockTime clock = saturate<uint64_t>(exactClock + kNegligible);
    return {Known, clock, std::max(exactClock - double(clock), 0.0)};
}

// --- One instrument.

// Whether an instrument is so late that it must not play any more: its clip ended more than half a second ago. This
// happens if the game hangs for a while. The next update pass then finds many missed clips. Without this limit, all
// their instruments would begin at the same time.
static bool isMissed(const InstrumentStart &start, ClockTime now, MixerRate rate)
{
    const ClockTime maxLateness = rate.hz / 2;
    return start.stopClock && !start.staysInSync && start.stopClock + maxLateness < now;
}

ZIRK_RESULT InstrumentInstance::start(ClockTime now, const InstrumentStart &start, const TimelinePoint &startPoint)
{
    mState = State::Starting;
    mStart = start.startClock;
    mRequestedStart = start;
    mParentClock = now;
    mFirstAudibleClock = std::max(mStart, now);
    mStartPoint = startPoint;
    // Command instruments, which start events or change parameters, have no track. They are executed even if they are
    // late.
    if (track() && isMissed(start, now, mCore.mRate))
    {
        stopNow();
        return ZIRK_OK;
    }
    if (mModel.mDistance != 0) // the instrument has a 3D position of its own, at this distance from the event
        setPositioned(true);
    ZIRK_TRY(mModulators.start(start.startClock, false));
    ZIRK_TRY(resetProperties({PropertyIndex::Volume, PropertyIndex::Gain, PropertyIndex::Pitch,
                              PropertyIndex::StartOffsetMs, PropertyIndex::StartOffsetPercent}));

    // `start.offset` is a time on the timeline. An instrument that plays faster must begin at a later position in its
    // sound.
    InstrumentStart adjusted = start;
    if (playbackSpeed() != 1)
        adjusted.offset = saturate<uint32_t>(double(start.offset) * playbackSpeed());
    adjusted.offset = addTicks(adjusted.offset, ownStartOffset());
    adjusted.offsetPercent += startOffsetPercent();
    // An instrument with a release begins its release at the end of its clip, so the sound must not be cut off there.
    if (track() && mModulators.anyModulatorHasRelease())
        adjusted.stopClock = 0;
    return startHook(adjusted);
}

Ticks InstrumentInstance::ownStartOffset() const
{
    return addTicks(toUInt32(std::max(startOffsetMs(), 0.0f) * kTicksPerMs), mModel.mStartOffset);
}

double InstrumentInstance::lostOffsetFraction() const
{
    const double exactOffset = double(mRequestedStart.offset) * playbackSpeed();
    return exactOffset - std::floor(exactOffset);
}

InstrumentStart InstrumentInstance::adjustLateStart(const InstrumentStart &start)
{
    InstrumentStart adjusted = start;
    if (!start.staysInSync || mParentClock <= mStart)
        return adjusted;
    adjusted.startClock = mParentClock + mEvent.scheduleDelay(Change::Seek);
    const auto missedClocks = saturate<ClockTime>(double(adjusted.startClock - mStart) * playbackSpeed() + 0.5);
    adjusted.offset = addTicks(adjusted.offset, mCore.mRate.toTicks(missedClocks));
    adjusted.stopClock = adjusted.stopClock ? std::max(adjusted.stopClock, adjusted.startClock + 1) : 0;
    mStart = adjusted.startClock;
    return adjusted;
}

ZIRK_RESULT InstrumentInstance::stop(ClockTime clock, AtStop atStop)
{
    // Modulators can give any instrument a release. A nested event can also have a release of its own, or conditions
    // that decide when the event ends after a stop.
    const bool hasRelease = mModulators.anyModulatorHasRelease() || hasNestedEventRelease();
    // If the instrument will be cut off anyway, the cut can only come earlier.
    const bool canRelease = mState != State::Cut && (hasRelease || stopsByConditions());
    const bool cutsOff = atStop == AtStop::Cut || (atStop == AtStop::ReleaseOrCut && !canRelease);
    if (mState == State::Idle || (mState == State::Cut && !cutsOff))
        return ZIRK_OK;
    ClockTime end = clock ? clock : mParentClock;
    if (!cutsOff && hasRelease)
    {
        mState = State::Releasing;
        ZIRK_TRY(mModulators.stop(end));
        return releaseNestedEvent(clock);
    }
    if (stopsByConditions())
        ZIRK_TRY(releaseNestedEvent(clock));

    if (mStart && mStart >= end && !hasBeenHeard() && cutsOff)
        cancel();
    else
    {
        if (const ClockTime plannedEnd = getStopTime())
            end = std::min(end, plannedEnd);
        ZIRK_TRY(setStopTime(std::max(mStart, end), cutsOff));
        mState = cutsOff ? State::Cut : State::Stopping;
    }
    return ZIRK_OK;
}

ClockTime InstrumentInstance::getStopTime()
{
    if (!mStop.clock || mStop.isCut)
        return mStop.clock;
    const EndTime end = getEndTime();
    return end.state == EndTime::Known ? std::max(mStop.clock, end.clock) : 0;
}

ZIRK_RESULT InstrumentInstance::setStopTime(ClockTime clock, bool cutsOff)
{
    const bool isCut = cutsOff || isCutAtStop();
    PlannedStop stop(earliestStop(clock, isCut), isCut);
    stop.requestedClock = clock;
    if (mStop.makesRedundant(stop))
        return ZIRK_OK;
    mStop = stop;
    return applyStop();
}

bool InstrumentInstance::cancelStop(ClockTime clock)
{
    if (mState == State::Idle || stopsByConditions()) // conditions may have ended a part of the nested event already
        return false;
    const bool isReleasing = mState == State::Releasing;
    if (isReleasing ? !cancelNestedEventRelease(clock) || !mModulators.cancelStop(clock) : mStop.clock <= clock)
        return false;
    mState = State::Playing;
    if (isReleasing)
        return true;
    mStop = {};
    return undoStop(clock) == ZIRK_OK;
}

// Most entries play to their own end. But a nested event with a release or with conditions may have no other end.
ZIRK_RESULT InstrumentInstance::stopAsEntry(ClockTime clock, bool cutsOff)
{
    return !cutsOff && (hasNestedEventRelease() || stopsByConditions()) ? stop(clock, AtStop::ReleaseOrPlayToEnd)
                                                                        : setStopTime(clock, cutsOff);
}

void InstrumentInstance::cancel()
{
    mState = State::Idle;
    stopNow();
}

bool InstrumentInstance::cancelStartFrom(ClockTime clock)
{
    if (mStartOnEventClock < clock || mState == State::Idle)
        return false;
    cancel();
    return true;
}

ZIRK_RESULT InstrumentInstance::releaseAtEnd()
{
    // Cancels a cut that was planned for a jump of the timeline. The event ends before this jump.
    if (mState == State::Cut && hasReleaseAtEnd())
        cancelStop(mParentClock + mEvent.scheduleDelay(Change::Seek) + kFadeClocks);
    // No release begins if the instrument was already stopped in another way, or has not begun yet.
    if (mState > State::Releasing || mStart > mParentClock || !mModulators.anyModulatorHasRelease())
        return ZIRK_OK;
    mState = State::Releasing;
    return mModulators.stop(mParentClock);
}

// For instruments without sound, which end immediately. All others override this function.
ZIRK_RESULT InstrumentInstance::fadeOut(bool)
{
    cancel();
    return ZIRK_OK;
}

ZIRK_RESULT InstrumentInstance::update(ClockTime now, ClockTime horizon)
{
    mModulators.advance(now);
    // Asks the event's clock, because the clock of a playlist already stands at the start of its first entry.
    mHasBegun |= mEvent.clock() >= mStartOnEventClock;
    if (mState == State::Starting && mHasBegun)
        mState = State::Playing;
    // The last level of a release is heard only in the next block. So the instrument ends only in a pass after that
    // block.
    const bool isNewBlock = mModulators.deltaTime(true) > 0;
    if (mState == State::Releasing && isNewBlock && mModulators.allModulatorsFinished() && isReleaseFinished())
        cancel();
    if (mState != State::Idle)
        ZIRK_TRY(updateHook(now, horizon));
    if (!isPlaying())
        mState = State::Idle;
    return ZIRK_OK;
}

void InstrumentInstance::enterTransition(ClockTime clock)
{
    if (!std::exchange(mIsInTransitionSource, true))
        mTransitionClock = clock;
}

ZIRK_RESULT InstrumentInstance::cancelPlannedTransition(ClockTime clock)
{
    if (!mIsInTransitionSource || mTransitionClock < clock)
        return ZIRK_OK;
    mIsInTransitionSource = false;
    return setFadeVolume(1);
}

bool InstrumentInstance::enteredTransitionBetween(ClockTime from, ClockTime to) const
{
    return mIsInTransitionSource && from <= mTransitionClock && mTransitionClock < to;
}

bool InstrumentInstance::startsBetween(ClockTime from, ClockTime to) const
{
    const bool isExcludedFromFadeIn = !mIsInTransitionSource && mIsOnTransitionTimeline;
    return !isExcludedFromFadeIn && from <= mStartOnEventClock && mStartOnEventClock < to;
}

GroupClock InstrumentInstance::trackClock() const
{
    return track() ? track()->clockInEvent() : GroupClock();
}

// --- All instruments of an event or a playlist.

GroupClock InstrumentParent::clockInEvent() const
{
    return playlist ? playlist->clockInEvent() : track ? track->clockInEvent() : GroupClock();
}

ZIRK_RESULT InstrumentInstanceManager::findParent(const InstrumentModel &model, InstrumentParent *parent)
{
    *parent = mParent;
    if (mParent.group) // this is the manager of a playlist
    {
        ZIRK_ASSERT_TEXT(!model.mOutput.bus, "!instrument->output().isValid()", ZIRK_ERR_INTERNAL_FAULT);
        return ZIRK_OK;
    }
    ZIRK_ASSERT_TEXT(model.mOutput.bus, "false", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(mEvent.getTrack(model.mOutput.bus, &parent->track));
    parent->group = parent->track->channelGroup();
    parent->depth = mEvent.nestingDepth();
    return ZIRK_OK;
}

ZIRK_RESULT InstrumentInstanceManager::scheduleInstrument(const InstrumentModel &model, const InstrumentStart &start,
                                                          InstrumentInstance **instance)
{
    *instance = nullptr;
    ZIRK_ASSERT_TEXT(start.stopClock == 0 || start.startClock < start.stopClock, "end == 0 || clockLess(time, end)",
                     ZIRK_ERR_INTERNAL_FAULT);
    InstrumentParent parent;
    ZIRK_TRY(findParent(model, &parent));
    Owned<InstrumentInstance> created;
    if (const ZIRK_RESULT result = mEvent.createInstrument(model, parent, &created))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "InstrumentInstanceManager", "scheduleInstrument",
                 "An error occurred while creating instrument instance: %s\n", IDText(model.mID).text);
        return result;
    }
    created->setPositioned(mIs3D);
    ZIRK_TRY(created->set3DAttributes(m3DAttributes));
    created->mStartOnEventClock = mParent.clockInEvent().toOuter(start.startClock);
    const GroupClock trackClock = created->trackClock();
    InstrumentStart adjusted = start;
    adjusted.startClock = trackClock.fromOuter(start.startClock);
    if (adjusted.startClock != start.startClock) // the track has a clock of its own
        adjusted.startFraction = 0;
    adjusted.stopClock = start.stopClock ? std::max(trackClock.fromOuter(start.stopClock), adjusted.startClock + 1) : 0;
    const MixerRate rate = mCore.mRate;
    const ClockTime eventOffset = rate.toClocks(start.offset),
                    trackOffset = trackClock.fromOuter(start.startClock + eventOffset) - adjusted.startClock;
    if (trackOffset != eventOffset) // the track has a pitch
        adjusted.offset = rate.toTicks(trackOffset);
    adjusted.loopCount = model.mLoopCount;
    const bool wasScheduling = mEvent.isScheduling();
    // An instrument that can't start is destroyed immediately, and the event continues.
    ZIRK_TRY(created->start(trackClock.fromOuter(mClock), adjusted,
                            mEvent.timeline().getContextAtTime(created->mStartOnEventClock)));
    ZIRK_TRY(mInstances.pushBack(created.get()));
    *instance = created.release();
    // The host may have stopped the event in the callback that reports the sound. The fade-out of the event has then
    // missed this instrument, which would be cut off with a click when the event ends.
    if (wasScheduling && !mEvent.isScheduling())
        (*instance)->cancel();
    return ZIRK_OK;
}

template <class Callback>
void InstrumentInstanceManager::forEachActiveAt(ClockTime clock, const TriggerState *trigger, Callback callback)
{
    const auto callForActive = [&](const auto &instances)
    {
        for (InstrumentInstance *instance : instances)
            if (instance->isActiveAt(instance->trackClock().fromOuter(clock)))
                callback(*instance);
    };
    trigger ? callForActive(trigger->instances) : callForActive(mInstances);
}

int InstrumentInstanceManager::countActiveAt(ClockTime clock, const TriggerState *trigger)
{
    int activeCount = 0;
    forEachActiveAt(clock, trigger, [&](InstrumentInstance &) { ++activeCount; });
    return activeCount;
}

ZIRK_RESULT InstrumentInstanceManager::stopOldestInstrument(const TriggerState *trigger, ClockTime clock, int limit)
{
    ZIRK_ASSERT_TEXT(limit > 0, "polyphonyLimit > 0", ZIRK_ERR_INTERNAL_FAULT);
    int activeCount = 0;
    InstrumentInstance *oldest = nullptr;
    forEachActiveAt(clock, trigger,
                    [&](InstrumentInstance &instance)
                    {
                        oldest = oldest ? oldest : &instance;
                        ++activeCount;
                    });
    if (activeCount < limit)
        return ZIRK_OK;
    // If the oldest instance is to end before `clock` anyway, `stop` doesn't change this end.
    return stopInstance(*oldest, clock, AtStop::Cut);
}

ZIRK_RESULT InstrumentInstanceManager::update(ClockTime now, ClockTime horizon)
{
    FirstFailure failure;
    // Instruments that are created during this loop are not updated: they come after `last` in the list.
    for (InstrumentInstance *instance = mInstances.first(), *last = mInstances.last(); instance;
         instance = instance == last ? nullptr : mInstances.next(instance))
    {
        const GroupClock trackClock = instance->trackClock();
        const ZIRK_RESULT result = instance->update(trackClock.fromOuter(now), trackClock.fromOuter(horizon));
        if (result != ZIRK_OK)
            instance->cancel();
        failure.note(result);
    }
    destroyIdle();
    return failure;
}

void InstrumentInstanceManager::destroyInstrumentsReadingFrom(const void *memory)
{
    for (InstrumentInstance *instance = mInstances.first(); instance;)
    {
        if (PlaylistInstrumentInstance *playlist = instance->asPlaylist())
            playlist->children().destroyInstrumentsReadingFrom(memory);
        const bool mustDestroy = instance->readsFromMemory(memory);
        if (mustDestroy)
        {
            instance->cancel();
            destroy(instance);
        }
        // The destruction of one instrument may have destroyed others, so the loop begins again.
        instance = mustDestroy ? mInstances.first() : mInstances.next(instance);
    }
}

void InstrumentInstanceManager::destroyIdle()
{
    for (InstrumentInstance *instance = mInstances.first(); instance;)
    {
        const bool isIdle = instance->state() == InstrumentInstance::State::Idle;
        if (isIdle)
            destroy(instance);
        instance = isIdle ? mInstances.first() : mInstances.next(instance);
    }
}

// Unlinks the instrument first, because its destructor may call the host, which must not reach the instrument any more.
void InstrumentInstanceManager::destroy(InstrumentInstance *instance)
{
    IntrusiveList<InstrumentInstance>::unlink(instance);
    IntrusiveList<InstrumentInstance, InTrigger>::unlink(instance);
    PoolDelete()(instance);
}

EndTime InstrumentInstanceManager::getEndTime()
{
    EndTime end;
    for (InstrumentInstance *instance : mInstances)
    {
        const EndTime instanceEnd = instance->getEndTime();
        if (instanceEnd.state == EndTime::Unknown)
            return {EndTime::Unknown, 0};
        if (instanceEnd.state == EndTime::Never)
            end.state = EndTime::Never;
        const ClockTime clock = instance->trackClock().toOuter(instanceEnd.clock);
        if (clock > end.clock || (clock == end.clock && instanceEnd.samplesAfterClock > end.samplesAfterClock))
        {
            end.clock = clock;
            end.samplesAfterClock = instanceEnd.samplesAfterClock;
        }
    }
    return end;
}

ZIRK_RESULT InstrumentInstanceManager::set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes)
{
    m3DAttributes = attributes;
    for (InstrumentInstance *instance : mInstances)
        ZIRK_TRY(instance->set3DAttributes(attributes));
    return ZIRK_OK;
}

ZIRK_RESULT InstrumentInstanceManager::collectSampleData(SampleDataSet &samples)
{
    for (InstrumentInstance *instance : mInstances)
        ZIRK_TRY(instance->collectSampleData(samples));
    return ZIRK_OK;
}

void InstrumentInstanceManager::reportPluginsDestroyed()
{
    for (InstrumentInstance *instance : mInstances)
        instance->reportPluginsDestroyed();
}

void InstrumentInstanceManager::cancelAll()
{
    for (InstrumentInstance *instance : mInstances)
        instance->cancel();
}

void InstrumentInstanceManager::cancelStartsFrom(ClockTime clock)
{
    for (InstrumentInstance *instance = mInstances.last(); instance; instance = mInstances.previous(instance))
        instance->cancelStartFrom(clock);
}

ZIRK_RESULT InstrumentInstanceManager::cutInstrumentsForModel(const ZIRK_GUID &model)
{
    const ClockTime clock = mClock + mEvent.scheduleDelay() + kFadeClocks;
    return forAll(
        [&](InstrumentInstance &instance)
        { return instance.instrumentModel().mID == model ? stopInstance(instance, clock, AtStop::Cut) : ZIRK_OK; });
}

void InstrumentInstanceManager::clear()
{
    while (InstrumentInstance *instance = mInstances.first())
        destroy(instance);
}
