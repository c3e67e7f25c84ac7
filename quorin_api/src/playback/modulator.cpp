/*
 * Starts, releases and stops the modulators of one owner, and measures their time on the owner's
 * clock or on the global one. Each update pass hands the manager a new reading through advance();
 * the last two readings, paired with those of the global manager, are the basis for converting
 * times between the clocks. A modulator joins the manager's list in init(), calculates mValue in
 * basicUpdate() and adds it to a ModulationAccumulator. setValue() schedules a new calculation of
 * the modulated property when the value changes.
 */
#include "playback/modulator.h"
#include "playback/playbackcore.h"

// --- The manager.

ZIRK_RESULT ModulatorManager::start(ClockTime clock, bool appliesFirstValues)
{
    mState = State::Started;
    mStart = mPreviousClock = mLatestClock = clock; // so that deltaTime() counts from the start in the first pass
    mStop = 0;
    // Both readings are equal here, so this gives the latest reading of the global manager.
    mGlobalStart = toGlobalClock(clock);
    for (ModulatorInstance *modulator : mModulators)
        ZIRK_TRY(modulator->start());
    // A separate loop, so that no value is applied before all modulators in the list have started.
    if (appliesFirstValues)
        for (ModulatorInstance *modulator : mModulators)
        {
            bool stillActive;
            ZIRK_TRY(modulator->modulatedProperty().applyModulators(clock, &stillActive));
        }
    return ZIRK_OK;
}

void ModulatorManager::postponeStart(ClockTime clock)
{
    mStart = clock;
    mGlobalStart = toGlobalClock(clock);
}

void ModulatorManager::setStopClock(ClockTime clock)
{
    mStop = clock;
    mGlobalStop = toGlobalClock(clock);
}

ZIRK_RESULT ModulatorManager::triggerRelease(ClockTime clock)
{
    // Also true after stop(), so a late release can't move mStop or leave State::Stopped.
    if (mState >= State::Releasing)
        return ZIRK_OK;
    setStopClock(clock);
    mState = State::Releasing;
    for (ModulatorInstance *modulator : mModulators)
        if (modulator->hasRelease())
            ZIRK_TRY(modulator->stop());
    return ZIRK_OK;
}

ZIRK_RESULT ModulatorManager::stop(ClockTime clock)
{
    if (mState == State::Stopped)
        return ZIRK_OK;
    if (mState != State::Releasing)
        setStopClock(clock);
    mState = State::Stopped;
    // Modulators that triggerRelease() has already stopped get a second call here.
    for (ModulatorInstance *modulator : mModulators)
        ZIRK_TRY(modulator->stop());
    return ZIRK_OK;
}

bool ModulatorManager::cancelStop(ClockTime clock)
{
    if (mState != State::Stopped || mStop <= clock || isStopReached())
        return false;
    // A release planned before the stop is cancelled too, because the state returns to Running,
    // not to Releasing.
    mState = State::Running;
    for (ModulatorInstance *modulator : mModulators)
        modulator->cancelStop();
    return true;
}

void ModulatorManager::advance(ClockTime clock)
{
    if (mState == State::Started)
        mState = State::Running;
    mPreviousClock = std::exchange(mLatestClock, clock);
    // While a start or stop lies in the future, its time on the global clock is only an estimate. The first update pass
    // after the start or stop converts its time again, and this time exactly.
    if (mStart >= mPreviousClock && mStart < mLatestClock)
        mGlobalStart = toGlobalClock(mStart);
    if (mState >= State::Releasing && mStop >= mPreviousClock && mStop < mLatestClock)
        mGlobalStop = toGlobalClock(mStop);
}

// Interpolates linearly between the last two update passes, in which both clocks were read.
ClockTime ModulatorManager::toGlobalClock(ClockTime clock) const
{
    if (!mGlobalManager)
        return 0;
    const ClockTime globalPrevious = mGlobalManager->mPreviousClock, globalLatest = mGlobalManager->mLatestClock;
    // The owner's clock has stood still or has just been started. The division below would be by
    // zero.
    if (mLatestClock <= mPreviousClock)
        return globalLatest;
    // If the owner's clock went from 1000 to 1200 and the global one from 5000 to 5100, then 1050
    // gives 0.25 and thus 5025. A future time such as 1400 gives 2 and extrapolates to 5200; times
    // before 1000 give 5000.
    const float fraction =
        clock > mPreviousClock ? float(clock - mPreviousClock) / float(mLatestClock - mPreviousClock) : 0;
    return globalPrevious + ClockTime(fraction * float(globalLatest - globalPrevious));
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
    const ModulatorManager *manager = onGlobalClock && mGlobalManager ? mGlobalManager : this;
    // Before the first pass, the global manager's last two readings may span time from before this
    // start, so they must not count.
    return mState == State::Started ? 0 : float(secondsBetween(manager->mPreviousClock, manager->mLatestClock));
}

double ModulatorManager::elapsedTime(bool onGlobalClock) const
{
    // The owner's clock decides for both clocks whether the start has come, because mGlobalStart
    // is only an estimate until then.
    if (mLatestClock <= mStart)
        return 0;
    return onGlobalClock && mGlobalManager ? secondsBetween(mGlobalStart, mGlobalManager->mLatestClock)
                                           : secondsBetween(mStart, mLatestClock);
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
    // Added last, so a modulator whose properties or start failed never gets into the list.
    return mContext.manager.mModulators.pushBack(this);
}

// The amount can have curves and modulators of its own, so resetProperty() calculates it, and passes the result to
// onPropertyChangedFloat().
ZIRK_RESULT ModulatorInstance::resetAmount()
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
    // An unchanged value schedules nothing, so a modulator at rest causes no further calculations
    // here.
    return std::exchange(mValue, value) == value ? ZIRK_OK : mContext.property.scheduleModulationUpdate();
}

ZIRK_RESULT ModulatorInstance::update(ModulationAccumulator &accumulator)
{
    ZIRK_TRY(basicUpdate()); // calculates mValue
    addValue(accumulator);
    return ZIRK_OK;
}

// Uses mValue as it stands, without calling basicUpdate(), so the modulator doesn't advance.
void ModulatorInstance::addValue(ModulationAccumulator &accumulator) const
{
    accumulator.add(mModel.mKind == ModulatorModel::Kind::AHDSR, mValue);
}
