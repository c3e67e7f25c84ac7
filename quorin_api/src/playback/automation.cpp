#include "playback/automation.h"
#include "dsp/decibels.h"
#include "model/curve.h"
#include "runtime/firstfailure.h"

#include <cfloat>

ZIRK_RESULT AutomationDistributor::removeController(AutomationInput &controller)
{
    IntrusiveList<AutomationInput, InDistributor>::unlink(&controller);
    return releaseIfEmpty() ? ZIRK_OK : updateProperties(0); // 0: heard immediately
}

void AutomationDistributor::removeProperty(PlaybackProperty &property)
{
    IntrusiveList<PlaybackProperty, InDistributor>::unlink(&property);
    releaseIfEmpty();
}

ZIRK_RESULT AutomationDistributor::updateProperties(ClockTime changeClock)
{
    FirstFailure result;
    for (PlaybackProperty *property : mProperties)
        result.note(property->updateAutomation(changeClock));
    return result;
}

bool AutomationDistributor::releaseIfEmpty()
{
    if (!mControllers.isEmpty() || !mProperties.isEmpty())
        return false;
    PoolDelete()(this);
    return true;
}

namespace
{
// Combines the values of several curves on one property. Volumes are combined in decibels: to add two volumes means to
// multiply their gains. If the property has a mapping, other values are combined on the slider scale of the mapping
// (see MappingModel).
class ConflictResolver
{
public:
    ConflictResolver(const PropertyModel &model, const MappingModel *mapping)
        : mMethod(model.mMethod), mIsVolume(model.mType == PropertyType_Volume), mMapping(mapping)
    {
        // The slider position of the property's value 0: sums count from this position.
        mOffset = !mIsVolume && mapping ? mapping->inverseTransform(0) : 0;
        mUnfadedValue = mMethod == Resolution_Minimum    ? FLT_MAX
                        : mMethod == Resolution_Maximum  ? -FLT_MAX
                        : mMethod == Resolution_Multiply ? 1.0f
                                                         : 0.0f;
    }

    ZIRK_RESULT addCurve(const AutomationInput &controller, const TimelinePoint *timelinePoint)
    {
        if (!timelinePoint && !controller.hasOutput())
            return ZIRK_OK;
        float intensity = 0; // below 1 while a transition fades the curve in or out
        float value = controller.currentValue(timelinePoint, intensity);
        if (mIsVolume && mMapping)
            value = mMapping->transform(value);
        if (intensity == 1)
        {
            ++mCount; // number of curves with full intensity
            combine(mUnfadedValue, value);
            for (FadingCurve &fading : mFadingCurves)
                if (fading.intensity != 0)
                    combine(fading.value, value);
            return ZIRK_OK;
        }
        // A transition fades in at most one curve, and fades out another one.
        FadingCurve &fading = mFadingCurves[mFadingCurves[0].intensity == 0 ? 0 : 1];
        ZIRK_ASSERT_TEXT(fading.intensity == 0, "mAutomationIntensity[index] == 0.0f", ZIRK_ERR_INTERNAL_FAULT);
        fading = {intensity, mUnfadedValue};
        combine(fading.value, value);
        return ZIRK_OK;
    }

    // Returns the property's value. That is `authoredValue` if no curve has an input.
    float combinedValue(float authoredValue) const
    {
        float total = mCount > 0               ? finishValue(mUnfadedValue, mCount)
                      : !mIsVolume && mMapping ? mMapping->inverseTransform(authoredValue)
                                               : authoredValue;
        // With an intensity of 0.3, a curve has 30 % of its full effect on the value.
        for (const FadingCurve &fading : mFadingCurves)
            if (fading.intensity != 0)
                total += fading.intensity * (finishValue(fading.value, mCount + 1) - total);
        return !mIsVolume && mMapping ? mMapping->transform(total) : total;
    }

private:
    // A curve that a transition fades in or out. `value`: the combined value of this curve and of all curves whose
    // intensity is 1.
    struct FadingCurve
    {
        float intensity = 0;
        float value = 0;
    };

    // Combines the values in `target` with the value of one more curve.
    void combine(float &target, float value) const
    {
        switch (mMethod)
        {
        case Resolution_Minimum:
            target = std::min(target, value);
            break;
        case Resolution_Maximum:
            target = std::max(target, value);
            break;
        case Resolution_Additive:
            target = mIsVolume ? addDecibels(target, value) : target + (value - mOffset);
            break;
        case Resolution_Average:
            target += value;
            break;
        case Resolution_Multiply:
            target *= value;
            break;
        default: // Resolution_Override: the last curve sets the value
            target = value;
        }
    }

    // The last step after combine() was called for all curves: for example, divides a sum by the number of curves to
    // get the average.
    float finishValue(float combined, int curveCount) const
    {
        if (mMethod == Resolution_Average)
            return combined / float(curveCount);
        if (mMethod == Resolution_Additive)
            return mIsVolume ? std::max(combined, kSilenceDb) : combined + mOffset;
        return combined;
    }

    const uint16_t mMethod;
    const bool mIsVolume;
    const MappingModel *const mMapping;
    float mOffset;       // slider position of the property's value 0
    float mUnfadedValue; // the combined value of all curves whose intensity is 1
    int mCount = 0;      // number of curves whose intensity is 1
    FadingCurve mFadingCurves[2];
};
} // namespace

ZIRK_RESULT resolveAutomation(const AutomationDistributor &distributor, const PropertyModel &model,
                              const MappingModel *mapping, const TimelinePoint *timelinePoint, float authoredValue,
                              float *value)
{
    ZIRK_ASSERT_TEXT(model.mMethod <= Resolution_Override, "false", ZIRK_ERR_INTERNAL_FAULT);
    ConflictResolver resolver(model, mapping);
    for (const AutomationInput *controller : distributor.mControllers)
        ZIRK_TRY(resolver.addCurve(*controller, timelinePoint));
    *value = resolver.combinedValue(authoredValue);
    return ZIRK_OK;
}
