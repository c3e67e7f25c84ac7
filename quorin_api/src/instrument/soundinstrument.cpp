#include "instrument/soundinstrument.h"
#include "instrument/timeline.h"
#include "playback/bus.h"
#include "runtime/firstfailure.h"

#include <algorithm>
#include <cmath>

ZIRK_RESULT SoundInstrumentInstance::attachAutoPitchParameter()
{
    ParameterInstance *parameter =
        mModel.mAutoPitchParameter ? mStage.findParameterByModel(mModel.mAutoPitchParameter) : nullptr;
    if (!parameter)
        return ZIRK_OK;
    ZIRK_TRY(parameter->addObserver(*this));
    return onParameterValueChanged(*parameter, parameter->effectiveValue(), parameter->effectiveValue());
}

// From the multiplier at the parameter's minimum on a line to 1 at the reference, and beyond.
ZIRK_RESULT SoundInstrumentInstance::onParameterValueChanged(ParameterInstance &parameter, float, float newValue)
{
    const float minimum = parameter.parameterModel().mMinimum;
    const float range = mModel.mAutoPitchReference - minimum;
    const float lowest = mModel.mAutoPitchAtMinimum;
    mAutoPitchMultiplier = range != 0 ? std::max(lowest + (newValue - minimum) / range * (1 - lowest), 0.0f) : 1;
    return applyPitch();
}

constexpr ClockTime kMostBetweenPasses = 2048;

// Parameters say by the clock of the event when they are heard. Its track and playlist may have pitches, and so clocks
// of their own.
ClockTime SoundInstrumentInstance::toOwnClock(ClockTime time) const
{
    if (time == 0)
        return 0;
    if (mPlace.playlist)
        return mNow + time - std::min(time, mStage.clock());
    return mPlace.track->toTrackClock(*mStage.masterTrack(), time);
}

ZIRK_RESULT SoundInstrumentInstance::onPropertyChangedFloat(uint32_t index, ClockTime time, float value)
{
    if (mStage.isWaiting()) // an inner event begins with what it has been told by then
        time = 0;
    switch (index)
    {
    case PropertyIndex::Volume:
        mVolume = decibelsToLevel(value);
        mVolumeTime = toOwnClock(time);
        return applyVolume();
    case PropertyIndex::Gain:
        mFadesIn |= value != 1;
        mGain = value;
        mVolumeTime = toOwnClock(time);
        return applyVolume();
    case PropertyIndex::Pitch:
        mPropertyPitch = semitonesToPitch(value);
        return applyPitch();
    case PropertyIndex::TriggerProbability: // counts before there is an instance
        return ZIRK_OK;
    case PropertyIndex::StartOffsetMs:
        mStartOffsetMs = value;
        return ZIRK_OK;
    case PropertyIndex::StartOffsetPercent:
        mStartOffsetPercent = value;
        return ZIRK_OK;
    }
    return onOwnPropertyChanged(index, time, value);
}

ZIRK_RESULT SoundInstrumentInstance::setFadeVolume(float volume)
{
    return std::exchange(mFadeVolume, volume) == volume ? ZIRK_OK : applyVolume();
}

void SoundInstrumentInstance::setPositioned(bool positioned)
{
    if (std::exchange(mIsPositioned, positioned) != positioned)
        onPositionedChanged();
}

// --- Channels.

ZIRK_SPEAKERMODE SoundInstrumentInstance::parentSpeakerMode() const
{
    return ZIRK_SPEAKERMODE(uint32_t(mPlace.playlist ? mPlace.playlist->instrumentModel().mOutput.speakerMode
                                                     : mPlace.track->busModel().mSpeakerMode));
}

ZIRK_RESULT SoundInstrumentInstance::setupChannelFormat()
{
    const ZIRK_SPEAKERMODE source = sourceSpeakerMode(), target = parentSpeakerMode();
    int in = 0, out = 0;
    ZIRK_TRY(mCore.mSystem->getSpeakerModeChannels(source, &in));
    ZIRK_TRY(mCore.mSystem->getSpeakerModeChannels(target, &out));
    // A stereo track of a stereo mixer mixes a channel that way by itself, for less.
    ZIRK_SPEAKERMODE mixer;
    ZIRK_TRY(mCore.mSystem->getSoftwareFormat(nullptr, &mixer, nullptr));
    const bool isUsual =
        target == mixer && target == ZIRK_SPEAKERMODE_STEREO && in <= 2 && !mPlace.playlist && !asPlaylist();
    if (source == target || isUsual || in <= 0 || out < 1)
        return setMixMatrix(nullptr, out, in);
    float matrix[ZIRK_MAX_CHANNEL_WIDTH * ZIRK_MAX_CHANNEL_WIDTH];
    ZIRK_TRY(mCore.mSystem->getDefaultMixMatrix(source, target, matrix, 0));
    return setMixMatrix(matrix, out, in);
}

ZIRK_RESULT SoundInstrumentInstance::addVolumePoint(ZIRK::ChannelControl &target, ClockTime clock, float volume)
{
    const ClockTime when = std::max(mNow, clock), start = firstHeard();
    const ClockTime last = std::exchange(mLastVolumeClock, when);
    bool isLaidOut;
    if (when > start)
    {
        const ClockTime soon = when + kFadeClocks;
        ZIRK_TRY(unlessGone(target.setFadePointRamp(soon, volume)));
        ZIRK_TRY(layOutFade(target, soon, &isLaidOut));
        // What moves with each pass goes on evenly until the next one: short ramps would be heard as a flutter. What
        // has rested since the last pass jumps.
        const auto pass = ClockTime(modulatorManager().deltaTime(false) * float(mCore.mRate.hz));
        const ClockTime sinceLast = last > start && last < when ? when - last : 0;
        if (isLaidOut || sinceLast <= kFadeClocks || sinceLast > std::min(pass + kFadeClocks, kMostBetweenPasses))
            return ZIRK_OK;
        ZIRK_TRY(unlessGone(target.addFadePoint(when + sinceLast, volume)));
        return unlessGone(target.removeFadePoints(soon, soon));
    }
    // Nothing of it has been heard. Its first level stands early enough for a fade at a near end to begin there.
    const ClockTime early = when - std::min(when, kFadeClocks);
    const float level = mFadesIn ? 0 : volume;
    ZIRK_TRY(unlessGone(target.removeFadePoints(early + 1, UINT64_MAX))); // as a ramp does: none leads elsewhere
    ZIRK_TRY(unlessGone(target.addFadePoint(early, level)));
    ZIRK_TRY(unlessGone(target.addFadePoint(when, level)));
    if (level != volume)
        ZIRK_TRY(unlessGone(target.addFadePoint(start + kFadeClocks, volume)));
    return layOutFade(target, start, &isLaidOut);
}

// By which timelines fade it, or null.
PlaybackProperty *SoundInstrumentInstance::drawnGain() const
{
    PlaybackProperty *const gain = findProperty(PropertyIndex::Gain);
    return gain && !gain->hasModulators() ? gain : nullptr;
}

// Whether the next one surely sets in at once, and at the level of this one.
bool SoundInstrumentInstance::endsAs(const InstrumentModel &next) const
{
    const auto &drawn = mStage.timeline().timelineModel().mControllers;
    const auto isDrawn = [&](const Ref<ControllerModel> &curve)
    { return std::find(drawn.begin(), drawn.end(), curve) != drawn.end(); };
    const auto moves = [&](const Owned<PropertyModel> &property)
    {
        const auto &curves = property->mAutomations;
        return !property->mModulators.isEmpty() || std::any_of(curves.begin(), curves.end(), isDrawn);
    };
    const bool isItself = next.mID == mModel.mID;
    const bool isTwin = next.mVolume == mModel.mVolume && next.mProperties.isEmpty() && mModel.mProperties.isEmpty() &&
                        next.mConditions.isEmpty();
    const bool beginsInItsMiddle = next.mStartOffsetMs > 0 || next.mStartOffsetPercent > 0; // where it fades in
    return (isItself || isTwin) && !beginsInItsMiddle && next.mTriggerProbability >= 100 && next.mMaximumDelayMs <= 0 &&
           !next.mQuantization && std::none_of(next.mProperties.begin(), next.mProperties.end(), moves);
}

// Once for each pass. One that fades out before the next one could see it has to know by now.
ZIRK_RESULT SoundInstrumentInstance::foreseeFade()
{
    const PlaybackProperty *const gain = mNow > mStart ? drawnGain() : nullptr;
    if (!gain)
        return ZIRK_OK;
    const TimelinePoint place = mStage.timeline().getContextAtTime(mStage.clock() + kMostBetweenPasses);
    float value;
    ZIRK_TRY(gain->automationAt(&place, &value));
    if (value == mGain)
        return ZIRK_OK;
    mVolumeTime = 0;
    return applyVolume();
}

// Where the timeline fades it in or out, the way is known. It is laid out until the pass behind the next one, which
// does so anew: a short fade may be over before that comes.
ZIRK_RESULT SoundInstrumentInstance::layOutFade(ZIRK::ChannelControl &target, ClockTime from, bool *isLaidOut)
{
    *isLaidOut = false;
    PlaybackProperty *const gain = drawnGain();
    if (!gain)
        return ZIRK_OK;
    FirstFailure result;
    const ClockTime now = mStage.clock(), ownClocks = toOwnClock(now + kMostBetweenPasses) - toOwnClock(now);
    const double eventClocks = ownClocks ? double(kMostBetweenPasses) / double(ownClocks) : 0; // for each of its own
    const bool hasBegun = mNow > mStart;
    const auto volumeAfter = [&](ClockTime clocks)
    {
        const double passed = double(clocks + from - (hasBegun ? mNow : mStart)) * eventClocks;
        const TimelinePoint place =
            mStage.timeline().getContextAtTime((hasBegun ? now : mEventStart) + ClockTime(passed + 0.5));
        float value = 0;
        result.note(gain->automationAt(&place, &value));
        return volumeAt(value);
    };
    const auto addPoint = [&](ClockTime clocks, float volume)
    { result.note(unlessGone(target.addFadePoint(from + clocks, volume))); };

    constexpr ClockTime kStretch = 8 * kFadeClocks;
    float volumes[9]; // where stretches meet
    for (ClockTime i = 0; i < std::size(volumes); ++i)
        volumes[i] = volumeAfter(i * kStretch);
    const bool hasJumped = hasBegun && volumes[0] != volume(); // the timeline, since now
    *isLaidOut = hasJumped || std::ranges::count(volumes, volumes[0]) < std::ssize(volumes);
    if (!*isLaidOut)
        return result;
    gain->forgetDelivery();
    addPoint(0, volumes[0]);
    for (ClockTime i = 1; i < std::size(volumes); ++i)
    {
        const ClockTime begin = (i - 1) * kStretch;
        const float straight = volumes[i - 1] + (volumes[i] - volumes[i - 1]) * 3 / 8;
        if (std::abs(volumeAfter(begin + kStretch * 3 / 8) - straight) > 1e-3f)
            for (ClockTime inside = kFadeClocks; inside < kStretch; inside += kFadeClocks)
                addPoint(begin + inside, volumeAfter(begin + inside));
        addPoint(i * kStretch, volumes[i]);
    }
    return result;
}
