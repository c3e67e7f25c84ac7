// The next entry can be scheduled as soon as the end of the latest one (mScheduledEntriesEnd) is known. The exact end
// is `clock` + `samplesAfterClock`. If the playlist starts late, or in its middle, an entry may be over before it
// begins. In this case, `clock` is the start of this entry, and `samplesAfterClock` is negative: the next entry skips
// this number of samples.
#include "instrument/playlist.h"
#include "instrument/timeline.h"
#include "runtime/convert.h"

#include <cmath>

ZIRK_RESULT MultiInstrumentInstance::resetOwnProperties()
{
    return resetProperties({PropertyIndex::Azimuth, PropertyIndex::Elevation, PropertyIndex::Distance});
}

ZIRK_RESULT MultiInstrumentInstance::startPlaylist(const InstrumentStart &start)
{
    mEntriesLeft = start.loopCount; // the first entry is not counted
    // The exact start lies a little after mLocalStart; see InstrumentStart.
    const double samplesAfterStart = start.samplesAfterStart + double(start.startFraction) / kTicksPerSecond;
    InstrumentStart firstStart = {.startClock = mLocalStart,
                                  .stopClock = mLocalStop,
                                  .offset = start.offset,
                                  .offsetPercent = start.offsetPercent,
                                  .staysInSync = start.staysInSync,
                                  .samplesAfterStart = samplesAfterStart * getPitch() - lostOffsetFraction()};
    PlaylistPositions &positions = mEvent.timeline().mPlaylistsAtHalt;
    const PlaylistPosition savedPosition = positions.get(mModel.mID);
    if (savedPosition.entry >= 0 && savedPosition.entry < playlist().mEntries.count())
    {
        // The timeline has halted at a sustain point, and now continues. So the same entry continues where it was. The
        // saved position is used only once.
        ZIRK_TRY(positions.remove(mModel.mID));
        mLatestEntryIndex = savedPosition.entry;
        mEntriesLeft = savedPosition.entriesLeft;
        mOrder.recordSelection(mLatestEntryIndex);
        firstStart.offset = savedPosition.offset;
        firstStart.offsetPercent = savedPosition.offsetPercent;
    }
    else
        mLatestEntryIndex = mOrder.chooseNextEntry();
    if (mLatestEntryIndex < 0)
    {
        mIsFinished = true;
        return ZIRK_OK;
    }
    ZIRK_TRY(scheduleEntry(mLatestEntryIndex, firstStart));
    mIsFinished = mEntriesLeft == 0;
    return mIsFinished ? ZIRK_OK : scheduleSequence(mLocalStop);
}

ZIRK_RESULT MultiInstrumentInstance::scheduleEntriesUpTo(ClockTime parentClock)
{
    mIsFinished = mEntriesLeft == 0;
    if (mIsFinished)
        return ZIRK_OK;
    if (!mStop.clock) // a playlist that is being stopped begins only entries that are already due
        refreshLatestEntryEnd();
    return scheduleSequence(localClock().fromOuter(parentClock));
}

// Reads the end of the latest entry again, because the entry ends earlier or later if its pitch has changed. If the
// entry is itself a playlist, its end is not read again: a scatterer is a playlist that starts sounds at random times,
// and each new sound would change the end.
void MultiInstrumentInstance::refreshLatestEntryEnd()
{
    if (InstrumentInstance *latestChild = mChildren.instances().last())
    {
        if (!latestChild->asPlaylist())
            mScheduledEntriesEnd = latestChild->getEndTime();
        if (mScheduledEntriesEnd.state == EndTime::Known)
            mFailedEntries = 0;
    }
    else if (mScheduledEntriesEnd.state == EndTime::Unknown)
    {
        // The entry could not play, so the next one begins immediately.
        mScheduledEntriesEnd = {EndTime::Known, mLocalClock};
        if (++mFailedEntries >= playlist().mEntries.count())
            mEntriesLeft = 0;
    }
}

// If the latest entry is itself a playlist or an event, its end is only known when all sounds inside it are scheduled.
ZIRK_RESULT MultiInstrumentInstance::scheduleInsideLatestEntry(ClockTime localHorizon)
{
    InstrumentInstance *latestChild = mChildren.instances().last();
    // If the entry is a playlist, one call may schedule only a part of it. So the call may be repeated once.
    for (int i = 0; i < 2 && latestChild && mScheduledEntriesEnd.state == EndTime::Unknown; ++i)
    {
        ZIRK_TRY(latestChild->scheduleUpTo(localHorizon));
        mScheduledEntriesEnd = latestChild->getEndTime();
    }
    return ZIRK_OK;
}

// Used when the playlist starts so late that many of its entries should be over by now. In one round, each entry plays
// once. When all entries of one round have been skipped, the length of a round is known. All further rounds that should
// be over are then skipped in one step, unless the rounds differ in length. With streams, this takes several passes,
// because a file must be opened before its length is known.
void MultiInstrumentInstance::skipWholeRounds()
{
    if (mScheduledEntriesEnd.samplesAfterClock >= 0) // the next entry isn't over yet
    {
        mSkippedEntries = 0;
        return;
    }
    const double exactEnd = mScheduledEntriesEnd.exactClock();
    const int entryCount = playlist().mEntries.count();
    // The rounds differ in length if an entry is itself a playlist, because it may play another sound each time. They
    // also differ if the entries are chosen at random. If such a playlist has no end, this doesn't matter, because it
    // may continue with any entry.
    const PlaylistPlayMode mode = playlist().mPlayMode;
    const bool isRandom = mode == PlaylistPlayMode::Random || mode == PlaylistPlayMode::Shuffle;
    InstrumentInstance *const latestChild = mChildren.instances().last();
    if ((latestChild && latestChild->asPlaylist()) || (isRandom && mEntriesLeft > 0))
        mSkippedEntries = 0;
    if (mSkippedEntries++ == 0)
        mFirstSkippedEnd = exactEnd;
    if (mSkippedEntries <= entryCount)
        return;
    mSkippedEntries = 0;
    const double roundLength = exactEnd - mFirstSkippedEnd;
    if (!(roundLength > 0)) // skipping more rounds would never reach the present time
    {
        mScheduledEntriesEnd.samplesAfterClock = 0;
        return;
    }
    double roundsToSkip = std::floor(-mScheduledEntriesEnd.samplesAfterClock / roundLength);
    if (mEntriesLeft > 0)
    {
        roundsToSkip = std::min(roundsToSkip, double(mEntriesLeft / entryCount));
        mEntriesLeft -= int32_t(roundsToSkip) * entryCount;
    }
    mScheduledEntriesEnd.samplesAfterClock += roundsToSkip * roundLength;
}

ZIRK_RESULT MultiInstrumentInstance::scheduleSequence(ClockTime localHorizon)
{
    ZIRK_TRY(scheduleInsideLatestEntry(localHorizon));
    const double initialEnd = mScheduledEntriesEnd.exactClock();
    constexpr int kMaxEntries = 100; // maximum number of entries that one call schedules
    for (int i = 0; i < kMaxEntries && mCore.hasRoomForInstrument(mParent.depth + 1) && mEntriesLeft != 0 &&
                    mScheduledEntriesEnd.state == EndTime::Known && mScheduledEntriesEnd.clock < localHorizon;
         ++i)
    {
        const ClockTime start = mScheduledEntriesEnd.clock;
        if (mLocalStop && start >= mLocalStop)
        {
            mEntriesLeft = 0;
            break;
        }
        if (InstrumentInstance *latestChild = mChildren.instances().last())
        {
            if (mScheduledEntriesEnd.samplesAfterClock < 0 && !latestChild->asPlaylist())
                latestChild->cancel(); // this sound would end before its start, so it must not take a channel
            else
                ZIRK_TRY(latestChild->endWhereSuccessorBegins(start));
        }
        skipWholeRounds();
        if (mEntriesLeft == 0)
            break;
        const double samplesAfterClock = mScheduledEntriesEnd.samplesAfterClock;
        const Ticks skippedTicks = mCore.mRate.toTicks(saturate<ClockTime>(-samplesAfterClock));
        const ZIRK_RESULT result =
            scheduleNext({.startClock = start,
                          .stopClock = mLocalStop,
                          .offset = skippedTicks,
                          .staysInSync = requestedStart().staysInSync,
                          .samplesAfterStart = samplesAfterClock + double(mCore.mRate.toClocks(skippedTicks))});
        if (result == ZIRK_ERR_NOT_FOUND)
            mEntriesLeft = 0;
        else
            ZIRK_TRY(result);
        mLatestEntryIndex = mOrder.lastChosenEntry();
        if (mEntriesLeft > 0)
            --mEntriesLeft;
        ZIRK_TRY(scheduleInsideLatestEntry(localHorizon));
        if (i >= playlist().mEntries.count() && mScheduledEntriesEnd.exactClock() <= initialEnd)
            break; // no entry of the playlist has a length, so this loop would never end
    }
    return ZIRK_OK;
}

ZIRK_RESULT MultiInstrumentInstance::savePlaylistPositions(ClockTime clock, PlaylistPositions &positions)
{
    // The timeline halts at `clock`. Schedules all entries up to this clock, also one that begins exactly there,
    // because the position is saved for the entry that was scheduled last.
    ZIRK_TRY(scheduleUpTo(clock + 1));
    if (mLatestEntryIndex < 0)
        return ZIRK_OK;
    PlaylistPosition position = {.entry = mLatestEntryIndex, .entriesLeft = mEntriesLeft};
    for (InstrumentInstance *child : mChildren.instances())
        if (child->instrumentModel().mID == playlist().mEntries[mLatestEntryIndex].instrument)
        {
            const uint64_t playedTicks =
                mCore.mRate.toTicks(clocksBetween(child->startClock(), localClock().fromOuter(clock)));
            position.offset = addTicks(child->requestedStart().offset, playedTicks);
            position.offsetPercent = child->requestedStart().offsetPercent;
            ZIRK_TRY(child->savePlaylistPositions(localClock().fromOuter(clock), positions));
        }
    return positions.forceInsert(mModel.mID, position);
}

ZIRK_RESULT MultiInstrumentInstance::onOwnPropertyChanged(uint32_t index, ClockTime, float value)
{
    switch (index)
    {
    case PropertyIndex::Azimuth:
        mAzimuth = value;
        break;
    case PropertyIndex::Elevation:
        mElevation = value;
        break;
    case PropertyIndex::Distance:
        mDistance = value;
        break;
    default:
        ZIRK_ASSERT_TEXT(false, "false", ZIRK_ERR_INTERNAL_FAULT);
    }
    return mIs3D ? set3DAttributes(m3DAttributes) : ZIRK_OK;
}

ZIRK_RESULT MultiInstrumentInstance::set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes)
{
    m3DAttributes = attributes;
    const float azimuth = mAzimuth * kRadiansPerDegree, elevation = mElevation * kRadiansPerDegree;
    const float forward = mDistance * std::cos(azimuth) * std::cos(elevation);
    const ZIRK_VECTOR offset = {mDistance * std::sin(azimuth) * std::cos(elevation), mDistance * std::sin(elevation),
                                mCore.mRightHanded ? -forward : forward};
    ZIRK_3D_ATTRIBUTES childAttributes = attributes;
    childAttributes.position = transformPoint(attributes, offset, mCore.mRightHanded);
    return mChildren.set3DAttributes(childAttributes);
}
