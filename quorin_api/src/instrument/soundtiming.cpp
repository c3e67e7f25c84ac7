#include "instrument/soundtiming.h"
#include "model/instrument.h"
#include "runtime/convert.h"

#include <cmath>

SoundPosition SoundPosition::atOffset(const ResourceInfo &info, uint64_t offset, int32_t loopCount)
{
    if (info.length == 0)
        return {0, 0};
    const uint64_t lastSample = info.length - 1;
    if (offset <= info.loopStart || loopCount == 0)
        return {uint32_t(std::min(offset, lastSample)), loopCount};
    // The loop plays once, and then `loopCount` more times. After that, the sound goes on from the loop's last sample.
    const uint64_t loopLength = info.loopLength(), loopOffset = offset - info.loopStart;
    if (loopCount != InstrumentModel::kEndless && loopOffset >= (uint64_t(loopCount) + 1) * loopLength)
        return {uint32_t(std::min(loopOffset - (uint64_t(loopCount) + 1) * loopLength + info.loopEnd, lastSample)), 0};
    return {uint32_t(info.loopStart + loopOffset % loopLength), loopCount == InstrumentModel::kEndless
                                                                    ? InstrumentModel::kEndless
                                                                    : loopCount - int32_t(loopOffset / loopLength)};
}

uint64_t SoundPosition::samplesLeft(const ResourceInfo &info) const
{
    const uint64_t repetitions = loopsLeft > 0 ? uint64_t(loopsLeft) : 0;
    return (info.length > sample ? info.length - sample : 0) + repetitions * info.loopLength();
}

void SoundEnd::calculate(double clock, const SoundPosition &position, const ResourceInfo &info, double clocksPerSample)
{
    const bool isEndKnown = info.length != 0 && clocksPerSample > 0;
    mIsCalculated = true;
    mClocksPerSample = clocksPerSample;
    // Calculated as if the present repetition of an endless loop were the last one. This repetition ends at mLoopEnd,
    // and the rest of the sound at mEarliestEnd.
    mEarliestEnd = isEndKnown ? clock + double(position.samplesLeft(info)) * clocksPerSample : kNever;
    mLoopEnd = mEarliestEnd - (double(info.length) - info.loopEnd - 1) * clocksPerSample;
    mLoopClocks =
        isEndKnown && position.loopsLeft == InstrumentModel::kEndless ? info.loopLength() * clocksPerSample : 0;
}

double SoundEnd::naturalEnd() const
{
    if (mLoopClocks == 0)
        return mEarliestEnd;
    if (!mStop.clock || mStop.isCut)
        return kNever;
    // The endless loop finishes the repetition that plays at the stop.
    return mEarliestEnd + std::max(std::ceil((double(mStop.clock) - 1 - mLoopEnd) / mLoopClocks), 0.0) * mLoopClocks;
}

ClockTime SoundEnd::lastRepetitionStart() const
{
    if (mLoopClocks == 0) // the length of the loop isn't known
        return mStop.clock;
    const double lastLoopEnd = mLoopEnd + naturalEnd() - mEarliestEnd;
    return std::min(mStop.clock, saturate<uint64_t>(std::ceil(lastLoopEnd - mLoopClocks)));
}

constexpr double kNegligible = 1e-3; // fraction of a sample

// The first clock after the end of a sound.
static ClockTime clockAfter(double end)
{
    return saturate<uint64_t>(std::ceil(end - kNegligible));
}

// The largest difference between the end of a sound and the end of its clip, in samples, if the sound fills the clip
// exactly. A clip ends on a whole tick, so the two ends may differ by half a tick. The end of the clip is also rounded
// down to a whole sample. If the sound then ends a sample too early, the channel repeats its last frame.
constexpr ClockTime kMaxRoundingError = 2;

bool SoundEnd::endsNaturallyAtStop() const
{
    const ClockTime end = clockAfter(naturalEnd());
    return mStop.clock && end + 1 >= mStop.clock && end <= mStop.clock + kMaxRoundingError;
}

ClockTime SoundEnd::actualStop() const
{
    if (!mStop.clock || mStop.isCut || endsNaturallyAtStop())
        return mStop.clock;
    const double end = naturalEnd();
    return end == kNever ? 0 : std::max(mStop.clock, clockAfter(end));
}

bool SoundEnd::isCutBeforeNaturalEnd() const
{
    return mStop.isCut && clockAfter(naturalEnd()) > mStop.clock + kMaxRoundingError;
}

bool SoundEnd::isStopAtLoopEnd() const
{
    const double clocksAfterLoopEnd = double(mStop.clock) - mLoopEnd;
    return mLoopClocks > 0 && clocksAfterLoopEnd >= -double(kMaxRoundingError) &&
           std::fabs(std::remainder(clocksAfterLoopEnd, mLoopClocks)) <= kMaxRoundingError;
}

EndTime SoundEnd::endTime() const
{
    const double end = mStop.isCut ? std::min(naturalEnd(), double(mStop.clock)) : naturalEnd();
    return end == kNever ? EndTime{EndTime::Unknown} : EndTime::at(end);
}
