#include "playback/modulator.h"
#include "playback/playbackcore.h"

// --- The manager.

ZIRK_RESULT ModulatorManager::start(ClockTime clock, bool deliversValues)
{
    mState = State::Started;
    mStart = mPreviousUpdate = mLatestUpdate = clock; // so that deltaTime() counts from the start in the first pass
    mStop = 0;
    mGlobalStart = toGlobal(clock);
    for (ModulatorInstance *modulator : mModulators)
        ZIRK_TRY(modulator->start());
    if (deliversValues)
        for (ModulatorInstance *modulator : mModulators)
        {
            bool stillActive;
            ZIRK_TRY(modulator->modulatedProperty().applyModulators(clock, &stillActive));
        }
    return ZIRK_OK;
}

void ModulatorManager::postpone(ClockTime clock)
{
    mStart = clock;
    mGlobalStart = toGlobal(clock);
}

// Sets the time of the release or stop. If one is scheduled already, a later time is ignored.
void ModulatorManager::setStopClock(ClockTime clock)
{
    if (mState >= State::Releasing && (isStopReached() || clock >= mStop))
        return;
    mStop = clock;
    mGlobalStop = toGlobal(clock);
}

ZIRK_RESULT ModulatorManager::triggerRelease(ClockTime clock)
{
    setStopClock(clock);
    if (mState >= State::Releasing)
        return ZIRK_OK;
    mState = State::Releasing;
    for (ModulatorInstance *modulator : mModulators)
        if (modulator->hasRelease())
            ZIRK_TRY(modulator->stop());
    return ZIRK_OK;
}

ZIRK_RESULT ModulatorManager::stop(ClockTime clock)
{
    setStopClock(clock);
    if (mState == State::Stopped)
        return ZIRK_OK;
    mState = State::Stopped;
    for (ModulatorInstance *modulator : mModulators)
        ZIRK_TRY(modulator->stop());
    return ZIRK_OK;
}

bool ModulatorManager::cancelStop(ClockTime clock)
{
    if (mState != State::Stopped || mStop <= clock || isStopReached())
        return false;
    mState = State::Running;
    for (ModulatorInstance *modulator : mModulators)
        modulator->cancelStop();
    return true;
}

void ModulatorManager::advance(ClockTime clock)
{
    if (mState == State::Started)
        mState = State::Running;
    mPreviousUpdate = std::exchange(mLatestUpdate, clock);
    // A start or stop that was scheduled ahead could only be estimated on the global clock. Once its time has come, the
    // conversion is exact.
    if (mStart >= mPreviousUpdate && mStart < mLatestUpdate)
        mGlobalStart = toGlobal(mStart);
    if (mState >= State::Releasing && mStop >= mPreviousUpdate && mStop < mLatestUpdate)
        mGlobalStop = toGlobal(mStop);
}

// Interpolates linearly between the readings of both clocks in the last two update passes.
ClockTime ModulatorManager::toGlobal(ClockTime clock) const
{
    if (!mGlobalManager)
        return 0;
    const ClockTime from = mGlobalManager->mPreviousUpdate, to = mGlobalManager->mLatestUpdate;
    if (mLatestUpdate <= mPreviousUpdate)
        return to;
    const float fraction =
        clock > mPreviousUpdate ? float(clock - mPreviousUpdate) / float(mLatestUpdate - mPreviousUpdate) : 0;
    return from + ClockTime(fraction * float(to - from));
}

bool ModulatorManager::allModulatorsFinished() const
{
    for (const ModulatorInstance *modulator : mModulators)
        if (!modulator->isFinished())
            return false;
    return true;
}

bool ModulatorManager::anyModulatorHasRelease() const
{
    for (const ModulatorInstance *modulator : mModulators)
        if (modulator->hasRelease())
            return true;
    return false;
}

float ModulatorManager::deltaTime(bool onGlobalClock) const
{
    const ModulatorManager *clock = onGlobalClock && mGlobalManager ? mGlobalManager : this;
    return mState == State::Started ? 0 : float(secondsBetween(clock->mPreviousUpdate, clock->mLatestUpdate));
}

double ModulatorManager::elapsedTime(bool onGlobalClock) const
{
    if (mLatestUpdate <= mStart)
        return 0;
    return onGlobalClock && mGlobalManager ? secondsBetween(mGlobalStart, mGlobalManager->mLatestUpdate)
                                           : secondsBetween(mStart, mLatestUpdate);
}

double ModulatorManager::stopTimeElapsed(bool onGlobalClock) const
{
    return onGlobalClock && mGlobalManager ? secondsBetween(mGlobalStart, mGlobalStop) : secondsBetween(mStart, mStop);
}

// --- The base class of all modulators.

ZIRK_RESULT ModulatorInstance::init()
{
    ZIRK_TRY(createProperties());
    const ModulatorManager::State state = mContext.manager.state();
    if (state == ModulatorManager::State::Started || state == ModulatorManager::State::Running)
        ZIRK_TRY(start());
    return mContext.manager.mModulators.pushBack(this);
}

ZIRK_RESULT ModulatorInstance::applyAmount()
{
    if (mModel.mValueMode == ModulatorModel::ValueMode::SliderScale)
        return resetProperty(PropertyIndex::Amount);
    if (mModel.mValueMode == ModulatorModel::ValueMode::Mapped)
        return resetProperty(PropertyIndex::MappedAmount);
    return ZIRK_OK;
}

float ModulatorInstance::toSliderScale(float value) const
{
    const MappingModel *mapping = mContext.property.mapping();
    return mapping ? mapping->inverseTransform(value) : value;
}

ZIRK_RESULT ModulatorInstance::setValue(float value)
{
    return std::exchange(mValue, value) == value ? ZIRK_OK : mContext.property.scheduleModulationUpdate();
}

ZIRK_RESULT ModulatorInstance::update(ModulationAccumulator &accumulator)
{
    ZIRK_TRY(basicUpdate());
    accumulator.add(mModel.mKind == ModulatorModel::Kind::AHDSR, mValue);
    return ZIRK_OK;
}
