#include "instrument/silence.h"
#include "runtime/convert.h"

ZIRK_RESULT SilenceInstrumentInstance::onOwnPropertyChanged(uint32_t index, ClockTime, float value)
{
    if (index == PropertyIndex::Length)
        mLengthMs = value;
    return ZIRK_OK;
}

ZIRK_RESULT SilenceInstrumentInstance::startHook(const InstrumentStart &start)
{
    ZIRK_TRY(resetProperty(PropertyIndex::Length));
    mStop = {start.stopClock, bool(mModel.mFlags & InstrumentModel::CutAtStop)};
    mIsPlaying = true;
    const float pitch = getPitch();
    if (mLengthMs < 0 || pitch <= 0)
        return ZIRK_OK;
    const double lengthTicks = double(mLengthMs) * kTicksPerMs;
    // If the offset lies after the end of the silence, the next entry of the playlist skips the difference. But it
    // skips no more than the requested offset: the start offset of the silence itself is not missed time.
    const double ticksLeft = std::max((lengthTicks * (1 - start.offsetPercent * 0.01) - start.offset) / pitch,
                                      -double(requestedStart().offset));
    mNaturalEnd = double(mStart) + start.samplesAfterStart + mCore.mRate.toExactClocks(ticksLeft);
    return ZIRK_OK;
}

EndTime SilenceInstrumentInstance::getEndTime()
{
    if (!mNaturalEnd)
        return mStop.clock ? EndTime{EndTime::Known, mStop.clock} : EndTime{EndTime::Never, 0};
    if (mNaturalEnd < double(mStart)) // the start offset is longer than the silence
        return {EndTime::Known, mStart, mNaturalEnd - double(mStart)};
    return EndTime::at(mStop.isCut ? std::min(double(mStop.clock), mNaturalEnd) : mNaturalEnd);
}

ZIRK_RESULT SilenceInstrumentInstance::updateHook(ClockTime now, ClockTime)
{
    const EndTime end = getEndTime();
    if (end.state == EndTime::Never || now >= end.clock) // without a length and a planned stop, the silence ends now
        mIsPlaying = false;
    return ZIRK_OK;
}
