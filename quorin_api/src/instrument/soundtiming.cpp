#include "instrument/soundtiming.h"
#include "model/instrument.h"
#include "runtime/convert.h"

#include <cmath>

SoundTiming SoundTiming::from(const ResourceInfo &info, uint64_t offset, int32_t loopCount)
{
    if (info.length == 0)
        return {0, 0};
    const uint64_t last = info.length - 1;
    if (offset <= info.loopStart || loopCount == 0)
        return {uint32_t(std::min(offset, last)), loopCount};
    const uint64_t loop = info.loopLength(), inside = offset - info.loopStart;
    if (loopCount != InstrumentModel::kEndless && inside >= (uint64_t(loopCount) + 1) * loop) // behind all repetitions
        return {uint32_t(std::min(inside - (uint64_t(loopCount) + 1) * loop + info.loopEnd + 1, last)), 0};
    return {uint32_t(info.loopStart + inside % loop),
            loopCount == InstrumentModel::kEndless ? InstrumentModel::kEndless : loopCount - int32_t(inside / loop)};
}

uint64_t SoundTiming::samplesLeft(const ResourceInfo &info) const
{
    const uint64_t returns = loopCount > 0 ? uint64_t(loopCount) : 0;
    return (info.length > position ? info.length - position : 0) + returns * info.loopLength();
}

void SoundEnd::measure(double clock, const SoundTiming &timing, const ResourceInfo &info, double pace)
{
    const bool isKnown = info.length != 0 && pace > 0;
    mIsMeasured = true;
    mPace = pace;
    mLast = isKnown ? clock + double(timing.samplesLeft(info)) * pace : kNever;
    mLoopEnd = mLast - (double(info.length) - info.loopEnd - 1) * pace;
    mPass = isKnown && timing.loopCount == InstrumentModel::kEndless ? info.loopLength() * pace : 0;
}

// When the sound ends if it is not cut off.
double SoundEnd::own() const
{
    if (mPass == 0)
        return mLast;
    if (!mAsked || mIsCut)
        return kNever;
    return mLast + std::max(std::ceil((double(mAsked) - 1 - mLoopEnd) / mPass), 0.0) * mPass;
}

constexpr double kNothing = 1e-3; // of a sample

// The first clock behind the end of a sound.
static ClockTime behind(double end)
{
    return saturate<uint64_t>(std::ceil(end - kNothing));
}

// A place on a timeline ends on a whole tick, up to half a tick beside the end of the sound that fills it, and its end
// is rounded down to a clock. If a sample is missing then, the channel fills it.
constexpr ClockTime kRounding = 2;

bool SoundEnd::isPunctual() const
{
    const ClockTime end = behind(own());
    return mAsked && end + 1 >= mAsked && end <= mAsked + kRounding;
}

ClockTime SoundEnd::stop() const
{
    if (!mAsked || mIsCut || isPunctual())
        return mAsked;
    const double end = own();
    return end == kNever ? 0 : std::max(mAsked, behind(end));
}

bool SoundEnd::couldGoOn() const
{
    return isCut() && behind(own()) > mAsked + kRounding;
}

bool SoundEnd::goesRound() const
{
    const double passed = double(mAsked) - mLoopEnd; // since the end of the first round
    return mPass > 0 && passed >= -double(kRounding) && std::fabs(std::remainder(passed, mPass)) <= kRounding;
}

EndTime SoundEnd::time() const
{
    const double end = isCut() ? std::min(own(), double(mAsked)) : own();
    return end == kNever ? EndTime{EndTime::Unknown} : EndTime::at(end);
}
