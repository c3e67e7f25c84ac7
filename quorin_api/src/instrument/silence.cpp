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
    mStop = start.stopClock;
    mIsPlaying = true;
    mIsCutAtStop = mModel.mFlags & InstrumentModel::CutAtStop;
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

EndTime SilenceInstrumentInstance::endTime() const
{
    if (!mNaturalEnd)
        return mStop ? EndTime{EndTime::Known, mStop} : EndTime{EndTime::Never, 0};
    if (mNaturalEnd < double(mStart)) // the start offset is longer than the silence
        return {EndTime::Known, mStart, mNaturalEnd - double(mStart)};
    return EndTime::at(mIsCutAtStop && mStop ? std::min(double(mStop), mNaturalEnd) : mNaturalEnd);
}

ZIRK_RESULT SilenceInstrumentInstance::updateHook(ClockTime now, ClockTime)
{
    const EndTime end = endTime();
    if (end.state == EndTime::Never || now >= end.clock) // without a length and a planned stop, the silence ends now
        mIsPlaying = false;
    return ZIRK_OK;
}

ZIRK_RESULT SilenceInstrumentInstance::setStopTime(ClockTime clock, bool cutsOff)
{
    if (mStop && mStop <= clock && (mIsCutAtStop || !cutsOff))
        return ZIRK_OK;
    mStop = clock;
    mIsCutAtStop = cutsOff;
    return ZIRK_OK;
}

bool SilenceInstrumentInstance::cancelStop(ClockTime clock)
{
    if (mStop <= clock)
        return false;
    mStop = 0;
    mIsCutAtStop = mModel.mFlags & InstrumentModel::CutAtStop;
    mState = State::Playing;
    return true;
}
