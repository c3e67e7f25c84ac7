// An instrument that strews its entries over time.
#include "instrument/playlist.h"
#include "instrument/timeline.h"
#include "model/event.h"
#include "runtime/convert.h"
#include "runtime/firstfailure.h"

#include <cmath>

// After a long wait the newest ones make up for it; nobody wants to hear hundreds at once.
constexpr int kMostSpawns = 32;
constexpr float kHighestRate = 1e6f; // percent

ZIRK_RESULT ScattererInstrumentInstance::resetOwnProperties()
{
    return resetProperties({PropertyIndex::SpawnRate, PropertyIndex::SpawnCount});
}

ZIRK_RESULT ScattererInstrumentInstance::startPlaylist(ClockTime start, const InstrumentStart &)
{
    mProcessed = std::max(mStart, toParent(start));
    ZIRK_TRY(resetOwnProperties());
    const ClockTime until = mStart + std::max<ClockTime>(mStage.scheduleDelay(), 1);
    return scheduleUpTo(toLocal(until), until);
}

ZIRK_RESULT ScattererInstrumentInstance::onOwnPropertyChanged(uint32_t index, ClockTime, float value)
{
    ZIRK_ASSERT_TEXT(index == PropertyIndex::SpawnRate || index == PropertyIndex::SpawnCount, "false",
                     ZIRK_ERR_INTERNAL_FAULT);
    if (index == PropertyIndex::SpawnRate)
        mSpawnRate = std::min(value, kHighestRate);
    else
        mSpawnCount = toInt32(value + 0.5f);
    return ZIRK_OK;
}

ZIRK_RESULT ScattererInstrumentInstance::spawn(ClockTime parent)
{
    if (!mCore.hasRoomForInstrument())
        return ZIRK_OK;
    const ClockTime local = std::max(toLocal(parent), mGroupClock);
    const int limit = scatterer().mMaxSpawnPolyphony;
    if (limit != kUnlimited)
    {
        int active = 0;
        for (const InstrumentInstance *child : mChildren.instances())
            active += child->isActive();
        if (active >= limit && (scatterer().mSpawnStealingMode != StealingMode_Oldest || limit <= 0))
            return ZIRK_OK;
        if (active >= limit)
            ZIRK_TRY(mChildren.stopOldestInstrument(nullptr, local, limit));
    }
    ++mSpawned;
    return scheduleNext(local, 0, 0, 0);
}

template <class Spawn> void ScattererInstrumentInstance::eachInterval(ClockTime until, Spawn spawn)
{
    constexpr double kUsual = 0.005; // seconds; for intervals without a length
    const auto [least, most] = std::minmax(scatterer().mMinimumInterval, scatterer().mMaximumInterval);
    const double rate = mSpawnRate * 0.01;
    const double elapsed = double(until - mProcessed) / mCore.mRate.hz * rate;
    // What lies too far back to be heard need not be drawn.
    double at = std::max(mToNext, elapsed - kMostSpawns * std::max<double>(most, kUsual));
    while (at < elapsed)
    {
        spawn(mProcessed + ClockTime(at / rate * mCore.mRate.hz + 0.5));
        const float drawn = mCore.random(least, most);
        at += drawn > 0 ? std::max(double(drawn), 1.0 / mCore.mRate.hz) : kUsual;
    }
    mToNext = at - elapsed;
}

template <class Spawn> void ScattererInstrumentInstance::eachGridPoint(ClockTime until, Spawn spawn)
{
    const TimelineInstance &timeline = mStage.timeline();
    // Points that are closer to each other, or lie further back, nobody tells apart.
    const ClockTime shortest = mCore.mRate.hz / 1000, longest = 10 * ClockTime(mCore.mRate.hz);
    ClockTime from = std::max(mProcessed, until - std::min(until, longest));
    for (;;)
    {
        const ClockTime point = timeline.quantizeTime(from, scatterer().mSpawnGrid);
        if (point >= until || point < from)
            return;
        if (timeline.quantizeTime(point + 1, scatterer().mSpawnGrid) == point + 1)
            return; // a grid without width
        for (mToNext += std::min(mSpawnRate * 0.01, double(kMostSpawns)); mToNext >= 1 && !isCountReached();
             mToNext -= 1)
            spawn(point);
        from = point + shortest;
    }
}

ZIRK_RESULT ScattererInstrumentInstance::scheduleUpTo(ClockTime, ClockTime parent)
{
    if (!(getPitch() > 0))
    {
        // Its group stands still. What began there would wait, and be heard all at once when it goes on.
        mProcessed = std::max(mProcessed, parent);
        return ZIRK_OK;
    }
    if (mLocalStop)
        parent = std::min(parent, toParent(mLocalStop));
    if (parent <= mProcessed)
        return ZIRK_OK;
    FirstFailure first;
    if (mSpawnRate > 0)
    {
        ClockTime newest[kMostSpawns];
        int found = 0;
        const auto keep = [&](ClockTime clock) { newest[found++ % kMostSpawns] = clock; };
        if (scatterer().mSpawnGrid)
            eachGridPoint(parent, keep);
        else
            eachInterval(parent, keep);
        for (int i = std::max(found - kMostSpawns, 0); i < found && !isCountReached(); ++i)
            first.note(spawn(newest[i % kMostSpawns]));
    }
    mProcessed = parent;
    // An emptied playlist has come to its end, too.
    mIsFinished = isCountReached() || first == ZIRK_ERR_NOT_FOUND;
    return first == ZIRK_ERR_NOT_FOUND ? ZIRK_OK : first;
}

ZIRK_RESULT ScattererInstrumentInstance::stopChildren(ClockTime local, bool immediate)
{
    if (!mIsFinished)
        ZIRK_TRY(scheduleUpTo(local, toParent(local)));
    mLocalStop = local;
    for (InstrumentInstance *child : mChildren.instances())
        ZIRK_TRY(child->setStopTime(std::max(local, child->startClock() + 1), immediate));
    mIsFinished = true;
    return ZIRK_OK;
}
