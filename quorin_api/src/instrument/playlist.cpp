// What all playlists share.
#include "instrument/playlist.h"
#include "instrument/timeline.h"
#include "model/registry.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"
#include "runtime/strings.h"

#include <cmath>

PlaylistInstrumentInstance::PlaylistInstrumentInstance(PlaybackCore &core, EventContext &event,
                                                       const PlaylistInstrumentModel &model,
                                                       const InstrumentParent &parent, ZIRK::ChannelGroup *group,
                                                       PlaylistOrder &order)
    : SoundInstrumentInstance(core, event, model, parent),
      mGroup(group),
      mOrder(order),
      mChildren(core, event, InstrumentParent{nullptr, this, group, parent.depth + 1})
{
}

PlaylistInstrumentInstance::~PlaylistInstrumentInstance()
{
    cancelEntriesFrom(firstUnheardClock());
    mChildren.clear();
    mGroup->release();
}

// --- Clocks.

GroupClock PlaylistInstrumentInstance::localClock() const
{
    const double parentNow = double(std::max(mStart, mParentClock)); // the parent clock that belongs to mLocalClock
    // mLocalClock is rounded down. The exact value is known if the pitch has not changed since the start.
    const double exactNow = double(mLocalStart) + (parentNow - double(mStart)) * getPitch();
    return {std::fabs(exactNow - double(mLocalClock)) < 1 ? exactNow : double(mLocalClock), parentNow, getPitch()};
}

ZIRK_RESULT PlaylistInstrumentInstance::cacheClocks()
{
    ZIRK_TRY(mGroup->getDSPClock(&mLocalClock, &mParentClock));
    mChildren.setClock(mLocalClock);
    return mChildren.cacheClocks();
}

// --- Entries.

ZIRK_RESULT PlaylistInstrumentInstance::scheduleEntry(int entryIndex, const InstrumentStart &start)
{
    const InstrumentModel *model = mCore.mLookup->get(playlist().mEntries[entryIndex].instrument);
    ZIRK_ASSERT_TEXT(model, "instrument", ZIRK_ERR_INTERNAL_FAULT);
    if (!mayBegin(*model))
        return ZIRK_OK;
    InstrumentInstance *child;
    mChildren.setClock(mLocalClock);
    ZIRK_TRY(mChildren.scheduleInstrument(*model, start, &child));
    mScheduledEntriesEnd = child->getEndTime();
    return ZIRK_OK;
}

ZIRK_RESULT PlaylistInstrumentInstance::scheduleNext(const InstrumentStart &start)
{
    const int entryIndex = mOrder.chooseNextEntry();
    ZIRK_REQUIRE(entryIndex >= 0, ZIRK_ERR_NOT_FOUND);
    return scheduleEntry(entryIndex, start);
}

void PlaylistInstrumentInstance::cancelEntriesFrom(ClockTime localClock)
{
    const InstrumentInstance *firstCancelled = nullptr, *lastCancelled = nullptr;
    for (InstrumentInstance *child : mChildren.instances())
        if (child->startClock() >= localClock && child->state() != State::Idle)
        {
            child->cancel();
            firstCancelled = firstCancelled ? firstCancelled : child;
            lastCancelled = child;
        }
    const int firstEntry = firstCancelled ? playlist().findEntry(firstCancelled->instrumentModel().mID) : -1;
    if (firstEntry < 0)
        return;
    const int entryCount = playlist().mEntries.count();
    // If the playlist plays in order, the next choice is the first cancelled entry again. But if no entry was heard,
    // the order returns to its state before the playlist began. This also undoes the selection of entries that a late
    // start has skipped.
    mOrder.undoSelections(localClock == 0 ? mEntryChosenBeforeStart : (firstEntry + entryCount - 1) % entryCount,
                          playlist().findEntry(lastCancelled->instrumentModel().mID));
}

// --- Start, update and end.

ZIRK_RESULT PlaylistInstrumentInstance::startHook(const InstrumentStart &requested)
{
    // `delay` is how far ahead the event schedules its instruments.
    if (const ClockTime delay = mEvent.scheduleDelay(); delay && mParentClock > mStart)
    {
        const double delayMs = double(mCore.mRate.toSeconds(delay)) * 1000,
                     lookaheadMs = double(mEvent.timeline().lookahead()) / kTicksPerMs,
                     updateMs = double(mCore.mElapsedSeconds) * 1000;
        char reason[256];
        if (updateMs > lookaheadMs)
            ZIRK_snprintf(reason, sizeof(reason),
                          "Update duration: %.2fms, SCHEDULE_DELAY: %.2fms, SCHEDULE_LOOKAHEAD, %.2fms.", updateMs,
                          delayMs, lookaheadMs);
        else
            ZIRK_snprintf(reason, sizeof(reason), "SCHEDULE_DELAY: %.2fms.", delayMs);
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "PlaylistInstrumentInstance", "startHook",
                 "Attempted to schedule a sound in the past. Instrument %s started %.2fms later than expected, sound "
                 "may play at incorrect time. %s\n",
                 IDText(mModel.mID).text, double(mCore.mRate.toSeconds(mParentClock - mStart)) * 1000, reason);
    }
    const InstrumentStart start = adjustLateStart(requested);
    ZIRK_TRY(applyPitch());
    ZIRK_TRY(applyVolume());
    ZIRK_TRY(mGroup->setDelay(start.startClock, 0, true));
    ZIRK_TRY(mGroup->getDSPClock(&mLocalClock, &mParentClock));
    mLocalStart = mLocalClock;
    ZIRK_TRY(mGroup->setPaused(false));
    // If the clock of the stop has already passed, the playlist stops as soon as possible.
    mLocalStop = start.stopClock ? std::max(localClock().fromOuter(start.stopClock), mLocalClock + 1) : 0;
    ZIRK_TRY(resetOwnProperties());
    return startPlaylist(start);
}

ZIRK_RESULT PlaylistInstrumentInstance::updateHook(ClockTime now, ClockTime horizon)
{
    const bool isOver = mStop.isCut && now >= mStop.clock;
    // Entries that begin before this clock are scheduled now.
    const ClockTime end = mStop.isCut ? std::min(mStop.clock, horizon) : horizon;
    FirstFailure failure;
    const auto scheduleAhead = [&]
    {
        if (!mIsFinished)
            // If memory is short, the next pass tries again.
            if (const ZIRK_RESULT result = scheduleEntriesUpTo(end); result != ZIRK_ERR_NO_MEMORY)
                failure.note(result);
    };
    failure.note(scheduleTimelineFade());
    scheduleAhead();
    failure.note(mChildren.update(mLocalClock, localClock().fromOuter(end)));
    if (mScheduledEntriesEnd.state == EndTime::Unknown)
    {
        refreshScheduledEntriesEnd();
        // The update of the children may have opened the file of the latest entry. If the end of this entry is now
        // known, the next entry can be scheduled.
        if (mScheduledEntriesEnd.state == EndTime::Known && !isOver)
            scheduleAhead();
    }
    if (isOver)
    {
        mChildren.cancelAll(); // the group's clock stands still from now on, so they would never end by themselves
        mIsFinished = true;
    }
    else
        failure.note(cutGroupIfEndless());
    return failure;
}

ZIRK_RESULT PlaylistInstrumentInstance::scheduleUpTo(ClockTime clock)
{
    if (!mCore.mayScheduleAhead(mParent.depth))
        return ZIRK_OK;
    if (!mIsFinished)
        return scheduleEntriesUpTo(clock);
    if (mScheduledEntriesEnd.state != EndTime::Unknown)
        return ZIRK_OK;
    for (InstrumentInstance *child : mChildren.instances())
        ZIRK_TRY(child->scheduleUpTo(localClock().fromOuter(clock)));
    refreshScheduledEntriesEnd();
    return ZIRK_OK;
}

// If no entry is playing any more, mScheduledEntriesEnd stays the end of the last one.
void PlaylistInstrumentInstance::refreshScheduledEntriesEnd()
{
    if (!mChildren.instances().isEmpty())
        mScheduledEntriesEnd = mChildren.getEndTime();
}

bool PlaylistInstrumentInstance::isPlaying()
{
    return !mIsFinished || !mChildren.instances().isEmpty();
}

void PlaylistInstrumentInstance::stopNow()
{
    cancelEntriesFrom(firstUnheardClock());
    // The children are destroyed later, because the host may have caused this stop in a callback from one of them.
    mChildren.cancelAll();
    mIsFinished = true;
}

EndTime PlaylistInstrumentInstance::getEndTime()
{
    const EndTime end = lastEntryEnd();
    if (end.state != EndTime::Known)
        return end;
    EndTime result = EndTime::at(localClock().toOuter(double(end.clock) + std::max(end.samplesAfterClock, 0.0)));
    if (end.samplesAfterClock < 0 && getPitch() > 0)
        result.samplesAfterClock = end.samplesAfterClock / getPitch();
    return result;
}

// The last entry ends on the exact sample at which the playlist's successor begins. But if the playlist has a pitch
// other than 1, the local clock doesn't count the same samples as the parent's clock. In this case, the whole group
// ends at `clock` instead, unless a release follows.
ZIRK_RESULT PlaylistInstrumentInstance::endWhereSuccessorBegins(ClockTime clock)
{
    if (getPitch() != 1)
    {
        if (!mIsFinished || hasReleaseAtEnd() || !getEndTime().isNoLaterThan(clock))
            return ZIRK_OK;
        mSuccessorStart = clock;
        return mGroup->setDelay(mStart, clock, true);
    }
    InstrumentInstance *lastChild = mChildren.instances().last();
    return lastChild ? lastChild->endWhereSuccessorBegins(localClock().fromOuter(clock)) : ZIRK_OK;
}

// --- Stops. No further entry begins from the stop on. The entries that have begun are cut off there, or play to their
// own ends. If one of them would never end, the whole group is cut off.

ZIRK_RESULT PlaylistInstrumentInstance::applyStop()
{
    if (mStop.isCut && mStop.clock < mStart)
    {
        cancel();
        return ZIRK_OK;
    }
    if (!mIsFinished)
        ZIRK_TRY(scheduleEntriesUpTo(mStop.clock)); // entries that begin before the stop are still heard
    mIsFinished = true;
    mLocalStop = localClock().fromOuter(mStop.clock);
    const ClockTime lastStart = std::max(mLocalStop, mLocalClock);
    cancelEntriesFrom(lastStart + 1);
    for (InstrumentInstance *child : mChildren.instances())
    {
        // A scatterer may have planned a cut to make room for an entry that doesn't begin any more.
        if (child->state() == State::Cut)
            child->cancelStop(lastStart);
        if (child->state() != State::Idle)
            ZIRK_TRY(child->stopAsEntry(std::max(mLocalStop, child->startClock() + 1), mStop.isCut));
    }
    refreshScheduledEntriesEnd();
    if (!mStop.isCut)
        return cutGroupIfEndless();
    // Usually each entry fades out by itself, within kFadeClocks of the local clock. If the playlist's pitch is low,
    // the local clock may not advance that far before the stop. In this case, the whole group fades out.
    mFadesGroupAtStop = hasBeenHeard() && localClock().fromOuter(mStop.clock) < mLocalClock + kFadeClocks;
    return cutGroup();
}

// It may take some passes until it is known whether the entries end, because their sounds must be loaded first.
ZIRK_RESULT PlaylistInstrumentInstance::cutGroupIfEndless()
{
    if (!mStop.clock || mStop.isCut || lastEntryEnd().state != EndTime::Never)
        return ZIRK_OK;
    mStop.clock = earliestCut(mStop.clock);
    mStop.isCut = mFadesGroupAtStop = true;
    return cutGroup();
}

ZIRK_RESULT PlaylistInstrumentInstance::cutGroup()
{
    ZIRK_TRY(fadeOutGroupAtStop());
    return mGroup->setDelay(mStart, mStop.clock, true);
}

ZIRK_RESULT PlaylistInstrumentInstance::undoStop(ClockTime clock)
{
    mChildren.destroyIdle(); // these are the entries that the stop has cancelled
    for (InstrumentInstance *child : mChildren.instances())
        child->cancelStop(localClock().fromOuter(clock));
    refreshScheduledEntriesEnd();
    mLocalStop = 0;
    mIsFinished = mFadesGroupAtStop = false;
    ZIRK_TRY(mGroup->setDelay(mStart, 0, true));
    return applyVolume();
}

ZIRK_RESULT PlaylistInstrumentInstance::fadeOutGroupAtStop()
{
    return mFadesGroupAtStop ? mGroup->setFadePointRamp(mStop.clock, 0) : ZIRK_OK;
}

// New volume points remove all later ones, including a planned fade-out. So the fade-out is set again.
ZIRK_RESULT PlaylistInstrumentInstance::applyVolume()
{
    ZIRK_TRY(applyVolumeTo(*mGroup));
    return fadeOutGroupAtStop();
}

// The entries are cut off on the local clock, which has another speed now. So the whole group is cut off instead.
ZIRK_RESULT PlaylistInstrumentInstance::applyPitch()
{
    ZIRK_TRY(mGroup->setPitch(getPitch()));
    planCutAfterSuccessorStart();
    if (!mStop.isCut || mFadesGroupAtStop || mStop.clock <= mParentClock)
        return ZIRK_OK;
    if (mLocalStop) // otherwise, only the group has a planned end
        for (InstrumentInstance *child : mChildren.instances())
            child->cancelStop(mLocalStop - 1); // keeps earlier cuts, which make room for newer entries
    mFadesGroupAtStop = true;
    return cutGroup();
}

// The successor continues the same sound, and fades in. So the entries fade out after the stop instead of before it,
// and the playlist ends later by the length of this fade. At a low pitch, this fade is slow. A playlist that contains
// this one doesn't wait for it, so the whole group then fades out in time.
ZIRK_RESULT PlaylistInstrumentInstance::crossfadeIntoSuccessor(const InstrumentModel *, Ticks successorOffset)
{
    if (successorOffset == 0 || !mStop.isCut || mFadesGroupAtStop)
        return ZIRK_OK;
    for (InstrumentInstance *child : mChildren.instances())
        ZIRK_TRY(child->crossfadeIntoSuccessor(nullptr, successorOffset));
    mFadesGroupAtStop = mParent.playlist && getPitch() < 1;
    mStop.clock = mFadesGroupAtStop ? mStop.clock + kFadeClocks
                                    : localClock().toOuter(localClock().fromOuter(mStop.clock) + kFadeClocks);
    return cutGroup();
}

// --- The end of the event. The playlist may have a release, and so may each entry. When an entry begins its release,
// no further entry begins.

bool PlaylistInstrumentInstance::hasReleaseAtEnd() const
{
    return SoundInstrumentInstance::hasReleaseAtEnd() || mChildren.hasRelease();
}

ZIRK_RESULT PlaylistInstrumentInstance::releaseAtEnd()
{
    ZIRK_TRY(SoundInstrumentInstance::releaseAtEnd());
    ZIRK_TRY(mChildren.releaseAllAtEnd());
    mIsFinished |= mChildren.isReleasing();
    return ZIRK_OK;
}

bool PlaylistInstrumentInstance::isReleasing() const
{
    return SoundInstrumentInstance::isReleasing() || mChildren.isReleasing();
}

ZIRK_RESULT PlaylistInstrumentInstance::fadeOut(bool exceptReleasing)
{
    if (exceptReleasing && SoundInstrumentInstance::isReleasing())
        return ZIRK_OK;
    mIsFinished = true;
    cancelEntriesFrom(firstUnheardClock());
    return mChildren.fadeOut(exceptReleasing); // this also sends a SOUNDSTOPPED callback for each sound that plays
}

// --- Sound.

ZIRK_RESULT PlaylistInstrumentInstance::onPositionedChanged()
{
    mChildren.setPositioned(mIs3D);
    for (InstrumentInstance *child : mChildren.instances())
        child->setPositioned(mIs3D);
    return ZIRK_OK;
}

ZIRK_SPEAKERMODE PlaylistInstrumentInstance::sourceSpeakerMode()
{
    return ZIRK_SPEAKERMODE(uint32_t(mModel.mOutput.speakerMode));
}

ZIRK_RESULT PlaylistInstrumentInstance::setMixMatrix(float *matrix, int outChannels, int inChannels)
{
    ZIRK::DSP *tail;
    ZIRK_TRY(mGroup->getDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, &tail));
    ZIRK_TRY(tail->setChannelFormat(0, inChannels, ZIRK_SPEAKERMODE_DEFAULT));
    return mGroup->setMixMatrix(matrix, outChannels, inChannels, inChannels);
}
