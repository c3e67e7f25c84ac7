// Each update pass first finds all times at which an entry should begin. If there are too many, only the latest of them
// are used.
#include "instrument/playlist.h"
#include "instrument/timeline.h"
#include "model/event.h"
#include "runtime/convert.h"
#include "runtime/firstfailure.h"

constexpr int kMaxSpawnsPerPass = 128; // maximum number of entries that one pass starts
constexpr int kMaxStreamsPerPass = 32; // the same in an event that plays streams
constexpr int kMaxPerGridPoint = 32;   // maximum number of entries that start at one grid point
constexpr float kMaxSpawnRate = 1e6f;  // percent

ZIRK_RESULT ScattererInstrumentInstance::resetOwnProperties()
{
    return resetProperties({PropertyIndex::SpawnRate, PropertyIndex::SpawnCount});
}

ZIRK_RESULT ScattererInstrumentInstance::startPlaylist(const InstrumentStart &)
{
    mSpawnedUpTo = std::max(mStart, mParentClock);
    mGridSpawnedUpTo = toEventClock(mSpawnedUpTo, /*isStartOrStop*/ true);
    return scheduleEntriesUpTo(mSpawnedUpTo + std::max<ClockTime>(mEvent.scheduleDelay(), 1));
}

ZIRK_RESULT ScattererInstrumentInstance::onOwnPropertyChanged(uint32_t index, ClockTime, float value)
{
    ZIRK_ASSERT_TEXT(index == PropertyIndex::SpawnRate || index == PropertyIndex::SpawnCount, "false",
                     ZIRK_ERR_INTERNAL_FAULT);
    if (index == PropertyIndex::SpawnRate)
        mSpawnRate = std::min(value, kMaxSpawnRate);
    else
        mSpawnLimit = toInt32(value + 0.5f);
    return ZIRK_OK;
}

// --- When entries begin.

// The clock of a start or stop is rounded. If it belongs to a grid point, the converted clock must not lie after this
// point: an entry begins where the scatterer starts, but not where it stops.
ClockTime ScattererInstrumentInstance::toEventClock(ClockTime parentClock, bool isStartOrStop) const
{
    const GroupClock clock = mParent.clockInEvent();
    const ClockTime eventClock = clock.toOuter(parentClock);
    return isStartOrStop && clock.speed != 1 ? eventClock - std::min(eventClock, kClockTolerance) : eventClock;
}

template <class Add> void ScattererInstrumentInstance::findSpawnTimesByInterval(ClockTime until, Add addSpawnTime)
{
    constexpr double kDefaultInterval = 0.005; // seconds; used if the interval has no length
    const auto [minInterval, maxInterval] = std::minmax(scatterer().mMinimumInterval, scatterer().mMaximumInterval);
    const double hz = mCore.mRate.hz, spawnRate = mSpawnRate * 0.01;
    // The length of the time span in which this call places entries. It is counted in seconds at a spawn rate of 100 %:
    // at 200 %, one second counts as two.
    const double secondsToSchedule = double(until - mSpawnedUpTo) / hz * spawnRate;
    // If the game has hung for a while, most of the entries since the last pass are too old to be heard. They are
    // skipped in one step, instead of choosing a random interval for each of them.
    double secondsToNext = std::max(
        mSecondsToNext, secondsToSchedule - kMaxSpawnsPerPass * std::max<double>(maxInterval, kDefaultInterval));
    while (secondsToNext < secondsToSchedule)
    {
        addSpawnTime(mSpawnedUpTo + ClockTime(secondsToNext / spawnRate * hz + 0.5));
        const float interval = mCore.random(minInterval, maxInterval);
        secondsToNext += interval > 0 ? std::max(double(interval), 1 / hz) : kDefaultInterval;
    }
    mSecondsToNext = secondsToNext - secondsToSchedule;
}

// Finds grid points on the event's clock, and converts them to the parent's clock. The two clocks differ if a playlist
// or a track has a pitch.
template <class Add>
void ScattererInstrumentInstance::findSpawnTimesOnGrid(ClockTime until, bool stopsThere, Add addSpawnTime)
{
    const TimelineInstance &timeline = mEvent.timeline();
    const Quantization &grid = scatterer().mSpawnGrid;
    const GroupClock parentClock = mParent.clockInEvent();
    // The scatterer may stop at `until` although this is not known yet, so the next pass decides about a point there.
    // But the first pass of a scatterer can be a single clock long. If the first entry waited, it would begin late.
    const bool mayWait = until - mSpawnedUpTo > kClockTolerance;
    const ClockTime eventUntil = std::max(toEventClock(until, stopsThere || mayWait), mGridSpawnedUpTo);
    // Grid points that are closer together than `minDistance` count as one. Points that are older than `maxAge` are
    // ignored, because their entries would not be heard.
    const ClockTime minDistance = mCore.mRate.hz / 1000, maxAge = 10 * mCore.mRate.hz;
    ClockTime from = std::max(std::exchange(mGridSpawnedUpTo, eventUntil), eventUntil - std::min(eventUntil, maxAge));
    for (;;)
    {
        const ClockTime gridPoint = timeline.quantizeTime(from, grid);
        if (gridPoint >= eventUntil || gridPoint < from)
            return;
        if (timeline.quantizeTime(gridPoint + 1, grid) == gridPoint + 1)
            return; // every clock is a grid point, so there is no real grid
        // mSpawnRateSum decides how many entries start at this grid point. At a spawn rate of 50 %, one entry starts at
        // every second grid point.
        for (mSpawnRateSum += std::min(mSpawnRate * 0.01, double(kMaxPerGridPoint)); mSpawnRateSum >= 1;
             mSpawnRateSum -= 1)
            addSpawnTime(parentClock.fromOuter(gridPoint));
        from = gridPoint + minDistance;
    }
}

ZIRK_RESULT ScattererInstrumentInstance::scheduleEntriesUpTo(ClockTime parentClock)
{
    if (!(getPitch() > 0))
    {
        // The clock of the group is stopped. Entries that are scheduled now would all be heard at the same time, as
        // soon as the clock runs again.
        mSpawnedUpTo = std::max(mSpawnedUpTo, parentClock);
        return ZIRK_OK;
    }
    ClockTime stop = mStop.clock ? mStop.clock : UINT64_MAX;
    if (mLocalStop)
        stop = std::min(stop, localClock().toOuter(mLocalStop));
    parentClock = std::min(parentClock, stop);
    if (parentClock <= mSpawnedUpTo)
        return ZIRK_OK;

    // In an event that plays streams, only the latest entries of a pass begin: as many as may play at the same time. If
    // the number of entries is limited, entries beyond this limit are left out first.
    const bool playsStreams = mEvent.eventModel().scheduleDelayMode() == EventModel::Streaming;
    const int maxSpawns =
        playsStreams ? std::clamp(scatterer().mMaxSpawnPolyphony, 0, kMaxStreamsPerPass) : kMaxSpawnsPerPass;
    ClockTime latestSpawnTimes[kMaxSpawnsPerPass]; // ring buffer; the spawn time number n is at n % kMaxSpawnsPerPass
    int spawnTimeCount = 0;
    const auto addSpawnTime = [&](ClockTime clock)
    {
        if (playsStreams && !isEndless() && spawnTimeCount >= mSpawnLimit - mSpawnedEntries)
            return;
        // If the game has hung for a while, all late entries would begin at the same time. So only the last late entry
        // is kept, unless there is a limit already.
        if (clock + kClockTolerance < mParentClock && maxSpawns >= kMaxStreamsPerPass)
            spawnTimeCount = 0;
        latestSpawnTimes[spawnTimeCount++ % kMaxSpawnsPerPass] = clock;
    };
    if (mSpawnRate > 0 && scatterer().mSpawnGrid)
        findSpawnTimesOnGrid(parentClock, /*stopsThere*/ parentClock == stop, addSpawnTime);
    else if (mSpawnRate > 0)
        findSpawnTimesByInterval(parentClock, addSpawnTime);
    mSpawnedUpTo = parentClock;

    FirstFailure failure;
    for (int i = std::max(spawnTimeCount - maxSpawns, 0); i < spawnTimeCount && !isCountReached(); ++i)
        failure.note(spawn(latestSpawnTimes[i % kMaxSpawnsPerPass]));
    // The playlist is also finished if there is no entry that can be chosen.
    mIsFinished = isCountReached() || failure == ZIRK_ERR_NOT_FOUND;
    return failure == ZIRK_ERR_NOT_FOUND ? ZIRK_OK : failure;
}

// --- One entry.

ZIRK_RESULT ScattererInstrumentInstance::spawn(ClockTime parentClock)
{
    if (!mCore.hasRoomForInstrument(mParent.depth + 1))
        return ZIRK_OK;
    const ClockTime start = std::max(localClock().fromOuter(parentClock), mLocalClock);
    const int limit = scatterer().mMaxSpawnPolyphony;
    if (limit != kUnlimited && mChildren.countActiveAt(start, nullptr) >= limit)
    {
        if (limit <= 0 || scatterer().mSpawnStealingMode != StealingMode_Oldest)
            return ZIRK_OK; // no entry begins until another one has ended
        ZIRK_TRY(mChildren.stopOldestInstrument(nullptr, start, limit));
    }
    ++mSpawnedEntries;
    return scheduleNext({.startClock = start});
}
