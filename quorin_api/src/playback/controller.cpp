#include "playback/controller.h"
#include "model/registry.h"
#include "model/timeline.h"

#include <cfloat>
#include <cmath>

ControllerInstance::ControllerInstance(const ModelRegistry &models, const ControllerModel &model,
                                       const CurveModel &curve, AutomationDistributor &distributor)
    : mModels(models), mModel(model), mCurve(&curve), mDistributor(&distributor)
{
    mDistributor->addController(*this);
}

ControllerInstance::~ControllerInstance()
{
    mDistributor->removeController(*this);
}

// --- Input.

ZIRK_RESULT ControllerInstance::setActive(bool active)
{
    return !std::exchange(mIsActive, active) && active ? refreshOutput(0) : ZIRK_OK;
}

// Returns whether the curve has the same value at `a` and `b` because both lie before its first point, or both after
// its last point. The first point itself doesn't count as "before": if the curve begins with a step, the curve already
// has the value after the step at this point.
bool ControllerInstance::isFlatBetween(float a, float b) const
{
    if (mCurve->mPoints.isEmpty())
        return false;
    const float firstPoint = mCurve->mPoints.first().position.parameterValue;
    const float lastPoint = mCurve->mPoints.last().position.parameterValue;
    return (a < firstPoint && b < firstPoint) || (a >= lastPoint && b >= lastPoint);
}

ZIRK_RESULT ControllerInstance::setParameterInput(ClockTime changeClock, float value)
{
    const bool isUnchanged =
        mInput == Input::Parameter && (value == mParameterValue || isFlatBetween(value, mParameterValue));
    mInput = Input::Parameter;
    mParameterValue = value;
    return isUnchanged ? ZIRK_OK : refreshOutput(changeClock);
}

ZIRK_RESULT ControllerInstance::setTimelineInput(const TimelinePoint &point)
{
    if (mInput == Input::Timeline && point == mTimelinePoint)
        return ZIRK_OK;
    mInput = Input::Timeline;
    mTimelinePoint = point;
    calculateTransition(point, mTransition); // how the value is blended, if a transition plays at `point`
    return refreshOutput(0);
}

ZIRK_RESULT ControllerInstance::resetTransition()
{
    mTransition = {};
    return refreshOutput(0);
}

ZIRK_RESULT ControllerInstance::leaveTransition(const TransitionRegion &region)
{
    if (mTransition.kind != Transition::Absolute)
        return resetTransition();
    if (const CurveModel *absoluteCurve = findTransitionCurve(region.mTimeline.mAbsoluteAutomations))
        mTransition.curveValue = absoluteCurve->transform(uint64_t(region.mTimeline.mLength));
    return refreshOutput(0);
}

void ControllerInstance::clearInput()
{
    mInput = Input::None;
    mTimelinePoint = {};
    mHasOutput = false;
}

// --- Output.

ZIRK_RESULT ControllerInstance::refreshOutput(ClockTime changeClock)
{
    if (!mIsActive)
        return ZIRK_OK;
    if (mCurve->mPoints.isEmpty())
    {
        mOutput = 0;
        mHasOutput = mTransition.kind != Transition::None;
    }
    else if (mInput == Input::None)
    {
        mHasOutput = false;
        return ZIRK_OK;
    }
    else
    {
        mOutput =
            mInput == Input::Timeline ? mCurve->transform(mTimelinePoint.position) : mCurve->transform(mParameterValue);
        mHasOutput = true;
    }
    return mDistributor->updateProperties(changeClock);
}

const CurveModel *ControllerInstance::findTransitionCurve(const DynamicArray<CurveOverride> &overrides) const
{
    for (const CurveOverride &replacement : overrides)
        if (replacement.controller == mModel.mID)
        {
            const CurveModel *curve = mModels.get(replacement.curve);
            return curve && !curve->mPoints.isEmpty() ? curve : nullptr;
        }
    return nullptr;
}

void ControllerInstance::calculateTransition(const TimelinePoint &point, Transition &transition) const
{
    if (!point.region)
        return;
    const TransitionTimeline &timeline = point.region->mTimeline;
    const Ticks position = point.transitionPosition;
    const Ticks length = timeline.mLength;
    if (const CurveModel *curve = findTransitionCurve(timeline.mAutomations))
    {
        const Ticks firstPoint = curve->mPoints.first().position.ticks;
        const Ticks lastPoint = curve->mPoints.last().position.ticks;
        transition.curveValue = curve->transform(position);
        transition.kind = position > lastPoint ? Transition::Leaving : Transition::Entering;
        if (position > lastPoint)
            transition.weight =
                lastPoint < length && position < length ? float(length - position) / float(length - lastPoint) : 0;
        else if (position >= firstPoint)
            transition.weight = 1;
        // Before the first point of the transition's curve, a gain isn't blended. If the curve fades the gain in from
        // 0, the gain is already 0 here; otherwise, the gain keeps the source's value.
        else if (mModel.mPropertyIndex == PropertyIndex::Gain)
            transition.weight = std::fabs(curve->mPoints.first().value) < FLT_EPSILON ? 1 : 0;
        else
            transition.weight = float(position) / float(firstPoint);
    }
    else if (const CurveModel *absoluteCurve = findTransitionCurve(timeline.mAbsoluteAutomations))
        transition = {Transition::Absolute, 1, absoluteCurve->transform(position)};
    else if (transition.kind != Transition::Absolute)
    {
        transition.kind = Transition::Direct;
        transition.weight = length ? float(position) / float(length) : 1;
    }
}

float ControllerInstance::currentValue(const TimelinePoint *timelinePoint, float &intensity) const
{
    intensity = 1; // the curve isn't faded
    if (mInput == Input::Parameter)
        return mOutput;

    // With `timelinePoint`, the caller asks for the value at another position of the timeline. The present transition
    // is then ignored, unless it has an absolute curve, because such a curve sets the value also after the transition.
    Transition transition = timelinePoint && mTransition.kind != Transition::Absolute ? Transition() : mTransition;
    if (timelinePoint)
        calculateTransition(*timelinePoint, transition);
    const float sourceValue = timelinePoint ? mCurve->transform(timelinePoint->position) : mOutput;
    const float destinationValue = mCurve->transform((timelinePoint ? timelinePoint : &mTimelinePoint)->destination);
    const auto blend = [&](float from, float to) { return from + transition.weight * (to - from); };

    // A curve without points changes the property only during a transition that has its own curve for the controller.
    if (mCurve->mPoints.isEmpty())
    {
        const bool hasValue = transition.kind != Transition::None && transition.kind != Transition::Direct;
        intensity = hasValue ? transition.weight : 0;
        return hasValue ? transition.curveValue : sourceValue;
    }
    switch (transition.kind)
    {
    case Transition::None:
        return sourceValue;
    case Transition::Entering:
        return blend(sourceValue, transition.curveValue);
    case Transition::Leaving:
        return blend(destinationValue, transition.curveValue);
    case Transition::Direct:
        return blend(sourceValue, destinationValue);
    case Transition::Absolute:
        return transition.curveValue;
    }
    return sourceValue;
}
