// A volume point sets the volume of the instrument's channel or channel group at a certain clock; the engine calls it a
// fade point. Between two points, the volume changes linearly.
#include "instrument/soundinstrument.h"
#include "instrument/playlist.h"
#include "instrument/timeline.h"
#include "playback/bus.h"
#include "runtime/firstfailure.h"

#include <algorithm>
#include <cmath>

const SoundInstrumentInstance &SoundInstrumentInstance::onTimeline() const
{
    return mParent.playlist ? mParent.playlist->onTimeline() : *this;
}

// The parameter has no effect on silences, nor on sounds that the host provides.
ZIRK_RESULT SoundInstrumentInstance::attachAutoPitchParameter()
{
    if (mModel.mType == ModelType::SilenceInstrument || mModel.mType == ModelType::ProgrammerInstrument)
        return ZIRK_OK;
    ParameterInstance *parameter =
        mModel.mAutoPitchParameter ? mEvent.findParameterByModel(mModel.mAutoPitchParameter) : nullptr;
    if (!parameter)
        return ZIRK_OK;
    ZIRK_TRY(parameter->addObserver(*this));
    return onParameterValueChanged(*parameter, parameter->effectiveValue(), parameter->effectiveValue());
}

// The pitch is a linear function of the parameter's value: mAutoPitchAtMinimum at the parameter's minimum, and 1 at the
// value mAutoPitchReference.
ZIRK_RESULT SoundInstrumentInstance::onParameterValueChanged(ParameterInstance &parameter, float, float newValue)
{
    const float minimum = parameter.parameterModel().mMinimum;
    const float range = mModel.mAutoPitchReference - minimum;
    const float pitchAtMinimum = mModel.mAutoPitchAtMinimum;
    const float multiplier = range != 0 ? pitchAtMinimum + (newValue - minimum) / range * (1 - pitchAtMinimum) : 1;
    ZIRK_ASSERT_TEXT(multiplier >= 0, "mAutoPitchMultiplier >= 0.0f", ZIRK_ERR_INTERNAL_FAULT);
    mAutoPitchMultiplier = multiplier;
    return applyPitch();
}

constexpr ClockTime kMaxClocksBetweenPasses = 2048; // the longest time that is expected between two passes, in samples

ZIRK_RESULT SoundInstrumentInstance::onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value)
{
    if (mEvent.isWaitingToStart()) // a nested event that has not begun yet starts with the latest value
        changeClock = 0;
    switch (index)
    {
    case PropertyIndex::Volume:
        mVolume = decibelsToLevel(value);
        mVolumeClock = mParent.clockInEvent().fromOuter(changeClock);
        return applyVolume();
    case PropertyIndex::Gain:
        mHasFadeIn |= value != 1; // curves on the timeline fade the instrument with this property
        mGain = value;
        mVolumeClock = mParent.clockInEvent().fromOuter(changeClock);
        return applyVolume();
    case PropertyIndex::Pitch:
        mPropertyPitch = semitonesToPitch(value);
        return applyPitch();
    case PropertyIndex::TriggerProbability: // used only before the instrument is created
        return ZIRK_OK;
    case PropertyIndex::StartOffsetMs:
        mStartOffsetMs = value;
        return ZIRK_OK;
    case PropertyIndex::StartOffsetPercent:
        mStartOffsetPercent = value;
        return ZIRK_OK;
    }
    return onOwnPropertyChanged(index, changeClock, value);
}

void SoundInstrumentInstance::planCutAfterSuccessorStart()
{
    if (mSuccessorStart <= mParentClock)
        return;
    const ClockTime cutClock = std::exchange(mSuccessorStart, 0) + kFadeClocks;
    if (!mStop.isCut || mStop.clock > cutClock)
        mStop = {cutClock, true};
}

ZIRK_RESULT SoundInstrumentInstance::setFadeVolume(float volume, ClockTime eventClock)
{
    if (std::exchange(mTransitionVolume, volume) == volume)
        return ZIRK_OK;
    mTransitionFadeStart = mParent.clockInEvent().fromOuter(eventClock);
    return applyVolume();
}

ZIRK_RESULT SoundInstrumentInstance::applyVolumeTo(ZIRK::ChannelControl &target)
{
    ZIRK_TRY(addVolumePoint(target, mVolumeClock, volume()));
    return isTransitionFadeAhead() ? ignoreIfEnded(target.setFadePointRamp(mTransitionFadeStart + kFadeClocks,
                                                                           volume() * mTransitionVolume))
                                   : ZIRK_OK;
}

void SoundInstrumentInstance::setPositioned(bool is3D)
{
    if (std::exchange(mIs3D, is3D) != is3D)
        onPositionedChanged();
}

// --- Channel layout.

ZIRK_SPEAKERMODE SoundInstrumentInstance::parentSpeakerMode() const
{
    return ZIRK_SPEAKERMODE(uint32_t(mParent.playlist ? mParent.playlist->instrumentModel().mOutput.speakerMode
                                                      : mParent.track->busModel().mSpeakerMode));
}

ZIRK_RESULT SoundInstrumentInstance::setupChannelFormat()
{
    const ZIRK_SPEAKERMODE sourceMode = sourceSpeakerMode(), targetMode = parentSpeakerMode();
    int inChannels = 0, outChannels = 0;
    ZIRK_TRY(mCore.mSystem->getSpeakerModeChannels(sourceMode, &inChannels));
    ZIRK_TRY(mCore.mSystem->getSpeakerModeChannels(targetMode, &outChannels));
    // Without a matrix, the engine uses its own panning. If the track and the mixer are stereo, the engine's panning
    // has the same result as the matrix, and takes less CPU time.
    ZIRK_SPEAKERMODE mixerMode;
    ZIRK_TRY(mCore.mSystem->getSoftwareFormat(nullptr, &mixerMode, nullptr));
    const bool canEngineMix = targetMode == mixerMode && targetMode == ZIRK_SPEAKERMODE_STEREO && inChannels <= 2 &&
                              !mParent.playlist && !asPlaylist();
    if (sourceMode == targetMode || canEngineMix || inChannels <= 0 || outChannels < 1)
        return setMixMatrix(nullptr, outChannels, inChannels);
    float matrix[ZIRK_MAX_CHANNEL_WIDTH * ZIRK_MAX_CHANNEL_WIDTH];
    ZIRK_TRY(mCore.mSystem->getDefaultMixMatrix(sourceMode, targetMode, matrix, 0));
    return setMixMatrix(matrix, outChannels, inChannels);
}

ZIRK_RESULT SoundInstrumentInstance::addVolumePoint(ZIRK::ChannelControl &target, ClockTime clock, float volume)
{
    const ClockTime changeClock = std::max(mParentClock, clock), audibleStart = firstAudibleClock();
    const ClockTime previousChange = std::exchange(mLastVolumeChangeClock, changeClock);
    bool hasTimelineFade;
    if (changeClock > audibleStart)
    {
        const ClockTime rampEnd = changeClock + kFadeClocks;
        ZIRK_TRY(ignoreIfEnded(target.setFadePointRamp(rampEnd, volume)));
        ZIRK_TRY(addTimelineFadePoints(target, rampEnd, &hasTimelineFade));
        // A volume that changes in each pass gets a ramp that lasts until the next pass, because short ramps would be
        // heard as a flutter. After a pass without a change, a short ramp is enough. deltaTime(false) is the time
        // between the last two passes, in seconds.
        const auto clocksPerPass = ClockTime(modulatorManager().deltaTime(false) * float(mCore.mRate.hz));
        const ClockTime sincePreviousChange =
            previousChange > audibleStart && previousChange < changeClock ? changeClock - previousChange : 0;
        if (hasTimelineFade || sincePreviousChange <= kFadeClocks ||
            sincePreviousChange > std::min(clocksPerPass + kFadeClocks, kMaxClocksBetweenPasses))
            return ZIRK_OK;
        ZIRK_TRY(ignoreIfEnded(target.addFadePoint(changeClock + sincePreviousChange, volume)));
        return ignoreIfEnded(target.removeFadePoints(rampEnd, rampEnd));
    }
    // Nothing has been heard yet. The first volume point lies before the start. So even the fade-out of a very short
    // sound begins after this point.
    const ClockTime firstPoint = changeClock - std::min(changeClock, kFadeClocks);
    const float startVolume = mHasFadeIn ? 0 : volume;
    // Removes all later volume points first, as setFadePointRamp does.
    ZIRK_TRY(ignoreIfEnded(target.removeFadePoints(firstPoint + 1, UINT64_MAX)));
    ZIRK_TRY(ignoreIfEnded(target.addFadePoint(firstPoint, startVolume)));
    ZIRK_TRY(ignoreIfEnded(target.addFadePoint(changeClock, startVolume)));
    if (startVolume != volume)
        ZIRK_TRY(ignoreIfEnded(target.addFadePoint(audibleStart + kFadeClocks, volume)));
    return addTimelineFadePoints(target, audibleStart, &hasTimelineFade);
}

// Returns null if the instrument has no such property, or if modulators change the property, too.
PlaybackProperty *SoundInstrumentInstance::timelineGain() const
{
    PlaybackProperty *const gain = findProperty(PropertyIndex::Gain);
    return gain && !gain->hasModulators() ? gain : nullptr;
}

bool SoundInstrumentInstance::startsAtSameLevel(const InstrumentModel &next) const
{
    const auto &timelineCurves = mEvent.timeline().timelineModel().mControllers;
    const auto isOnTimeline = [&](const Ref<ControllerModel> &curve)
    { return std::find(timelineCurves.begin(), timelineCurves.end(), curve) != timelineCurves.end(); };
    const auto isAutomated = [&](const Owned<PropertyModel> &property)
    {
        const auto &curves = property->mAutomations;
        return !property->mModulators.isEmpty() || std::any_of(curves.begin(), curves.end(), isOnTimeline);
    };
    const bool isSameInstrument = next.mID == mModel.mID;
    const bool hasSameSettings = next.mVolume == mModel.mVolume && next.mProperties.isEmpty() &&
                                 mModel.mProperties.isEmpty() && next.mConditions.isEmpty();
    // A sound that starts in its middle fades in, so its level differs at the start.
    const bool startsInMiddle = next.mStartOffsetMs > 0 || next.mStartOffsetPercent > 0;
    return (isSameInstrument || hasSameSettings) && !startsInMiddle && next.mTriggerProbability >= 100 &&
           next.mMaximumDelayMs <= 0 && !next.mQuantization &&
           std::none_of(next.mProperties.begin(), next.mProperties.end(), isAutomated);
}

// Called once in each pass. Looks ahead on the timeline, because a short fade may be over before the next pass.
ZIRK_RESULT SoundInstrumentInstance::scheduleTimelineFade()
{
    const PlaybackProperty *const gain = mParentClock > mStart ? timelineGain() : nullptr;
    if (!gain)
        return ZIRK_OK;
    const TimelinePoint point = mEvent.timeline().getContextAtTime(mEvent.clock() + kMaxClocksBetweenPasses);
    float value;
    ZIRK_TRY(gain->automationAt(&point, &value));
    if (value == mGain)
        return ZIRK_OK;
    mVolumeClock = 0;
    return applyVolume();
}

// If curves on the timeline will fade the instrument soon after `firstPoint`, sets the volume points of this fade.
// `hasTimelineFade` then becomes true. The points cover more time than there is until the next pass. Each pass sets
// them again.
ZIRK_RESULT SoundInstrumentInstance::addTimelineFadePoints(ZIRK::ChannelControl &target, ClockTime firstPoint,
                                                           bool *hasTimelineFade)
{
    *hasTimelineFade = false;
    PlaybackProperty *const gain = timelineGain();
    if (!gain)
        return ZIRK_OK;
    FirstFailure result;
    const GroupClock parentClock = mParent.clockInEvent();
    const auto volumeAfterFirstPoint = [&](ClockTime clocks) // the volume at `firstPoint` + `clocks`
    {
        const TimelinePoint point = mEvent.timeline().getContextAtTime(parentClock.toOuter(firstPoint + clocks));
        float value = 0;
        result.note(gain->automationAt(&point, &value));
        return volumeForGain(value);
    };
    const auto addPoint = [&](ClockTime clocks, float volume)
    { result.note(ignoreIfEnded(target.addFadePoint(firstPoint + clocks, volume))); };

    constexpr ClockTime kSegment = 8 * kFadeClocks; // length of one segment of the fade
    float volumes[9];                               // the volumes at the ends of the eight segments
    for (ClockTime i = 0; i < std::size(volumes); ++i)
        volumes[i] = volumeAfterFirstPoint(i * kSegment);
    // If the volume at `firstPoint` differs from the present volume, the timeline jumps between now and `firstPoint`.
    const bool hasJumped = mParentClock > mStart && volumes[0] != volume();
    *hasTimelineFade = hasJumped || std::ranges::count(volumes, volumes[0]) < std::ssize(volumes);
    if (!*hasTimelineFade)
        return result;
    gain->markUndelivered(); // so the next pass sets the volume again, even if it hasn't changed
    addPoint(0, volumes[0]);
    for (ClockTime i = 1; i < std::size(volumes); ++i)
    {
        const ClockTime begin = (i - 1) * kSegment;
        // Adds points inside the segment if the curve isn't a straight line there. To find out, compares the curve with
        // this line at 3/8 of the segment. A symmetric S-curve would meet the line in the middle.
        const float interpolated = volumes[i - 1] + (volumes[i] - volumes[i - 1]) * 3 / 8;
        if (std::abs(volumeAfterFirstPoint(begin + kSegment * 3 / 8) - interpolated) > 1e-3f)
            for (ClockTime pointOffset = kFadeClocks; pointOffset < kSegment; pointOffset += kFadeClocks)
                addPoint(begin + pointOffset, volumeAfterFirstPoint(begin + pointOffset));
        addPoint(i * kSegment, volumes[i]);
    }
    return result;
}
