#include "playback/automation.h"
#include "dsp/decibels.h"
#include "model/curve.h"
#include "runtime/firstfailure.h"

#include <cfloat>

ZIRK_RESULT AutomationDistributor::removeController(AutomationInput &controller)
{
    IntrusiveList<AutomationInput, InDistributor>::unlink(&controller);
    return releaseIfEmpty() ? ZIRK_OK : updateProperties(0);
}

void AutomationDistributor::removeProperty(PlaybackProperty &property)
{
    IntrusiveList<PlaybackProperty, InDistributor>::unlink(&property);
    releaseIfEmpty();
}

ZIRK_RESULT AutomationDistributor::updateProperties(ClockTime time)
{
    FirstFailure result;
    for (PlaybackProperty *property : mProperties)
        result.note(property->updateAutomation(time));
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
// Combines the values of several curves on one property. Volumes are combined in decibels. Other values are combined in
// the units that banks store, before their mapping is applied (see MappingModel).
class ConflictResolver
{
public:
    ConflictResolver(const PropertyModel &model, const MappingModel *mapping)
        : mMethod(model.mMethod), mIsVolume(model.mType == PropertyType_Volume), mMapping(mapping)
    {
        mOffset = !mIsVolume && mapping ? mapping->inverseTransform(0) : 0;
        mRunning = mMethod == Resolution_Minimum    ? FLT_MAX
                   : mMethod == Resolution_Maximum  ? -FLT_MAX
                   : mMethod == Resolution_Multiply ? 1.0f
                                                    : 0.0f;
    }

    ZIRK_RESULT process(const AutomationInput &controller, const TimelinePoint *context)
    {
        if (!context && !controller.hasOutput())
            return ZIRK_OK;
        float intensity = 0;
        float value = controller.currentValue(context, intensity);
        if (mIsVolume && mMapping)
            value = mMapping->transform(value);
        if (intensity == 1)
        {
            ++mCount;
            combine(mRunning, value);
            for (Partial &partial : mPartials)
                if (partial.intensity != 0)
                    combine(partial.value, value);
            return ZIRK_OK;
        }
        // A transition fades in at most one curve, and fades out another one.
        Partial &partial = mPartials[mPartials[0].intensity == 0 ? 0 : 1];
        ZIRK_ASSERT_TEXT(partial.intensity == 0, "mAutomationIntensity[index] == 0.0f", ZIRK_ERR_INTERNAL_FAULT);
        partial = {intensity, mRunning};
        combine(partial.value, value);
        return ZIRK_OK;
    }

    float result(float base) const
    {
        float resolved = mCount > 0               ? resolve(mRunning, mCount)
                         : !mIsVolume && mMapping ? mMapping->inverseTransform(base)
                                                  : base;
        for (const Partial &partial : mPartials)
            if (partial.intensity != 0)
                resolved += partial.intensity * (resolve(partial.value, mCount + 1) - resolved);
        return !mIsVolume && mMapping ? mMapping->transform(resolved) : resolved;
    }

private:
    struct Partial
    {
        float intensity = 0;
        float value = 0;
    };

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
        default:
            target = value;
        }
    }

    float resolve(float running, int count) const
    {
        if (mMethod == Resolution_Average)
            return running / float(count);
        if (mMethod == Resolution_Additive)
            return mIsVolume ? std::max(running, kSilenceDb) : running + mOffset;
        return running;
    }

    const uint16_t mMethod;
    const bool mIsVolume;
    const MappingModel *const mMapping;
    float mOffset;  // what the value 0 is before the mapping; sums are relative to it
    float mRunning; // the combined value of all curves whose intensity is 1
    int mCount = 0;
    Partial mPartials[2];
};
} // namespace

ZIRK_RESULT resolveAutomation(const AutomationDistributor &distributor, const PropertyModel &model,
                              const MappingModel *mapping, const TimelinePoint *context, float base, float *value)
{
    ZIRK_ASSERT_TEXT(model.mMethod <= Resolution_Override, "false", ZIRK_ERR_INTERNAL_FAULT);
    ConflictResolver resolver(model, mapping);
    for (const AutomationInput *controller : distributor.mControllers)
        ZIRK_TRY(resolver.process(*controller, context));
    *value = resolver.result(base);
    return ZIRK_OK;
}
