// Automation: curves that change a property while it plays. An AutomationDistributor connects all curves on one
// property of a model with all instances of that model in an event, for example when several instances of an instrument
// play at the same time. When the input of a curve changes, each of these instances gets the new value.
#pragma once
#include "playback/property.h"

// Tags of lists.
struct InController; // the controllers of one parameter layout or timeline
struct InFactory;    // the distributors of one InstanceFactory

// A controller: a curve together with its present input, which is a parameter's value or a position on the timeline.
// ControllerInstance implements this interface.
class AutomationInput : public ListNode<AutomationInput, InDistributor>
{
public:
    virtual ~AutomationInput() = default;
    // False while the curve has no input.
    virtual bool hasOutput() const = 0;
    // Returns the curve's value for its present input or, if `timelinePoint` isn't null, for that position on the
    // timeline. `intensity` receives 1, or less while a transition fades the curve's effect in or out.
    virtual float currentValue(const TimelinePoint *timelinePoint, float &intensity) const = 0;
};

// Belongs to one property of one model, and knows the controllers and the instances of this property.
class AutomationDistributor : public ListNode<AutomationDistributor, InFactory>
{
public:
    AutomationDistributor(const PropertyOwner &owner, uint32_t propertyIndex)
        : mOwnerID(owner.mID), mIndex(propertyIndex)
    {
    }

    ZIRK_RESULT addController(AutomationInput &controller) { return mControllers.pushBack(&controller); }
    // removeController and removeProperty delete the distributor if it then has neither controllers nor properties.
    ZIRK_RESULT removeController(AutomationInput &controller);
    ZIRK_RESULT addProperty(PlaybackProperty &property) { return mProperties.pushBack(&property); }
    void removeProperty(PlaybackProperty &property);
    // Calculates the values of all properties again. `changeClock`: the clock at which the change must be heard; 0:
    // immediately. Continues after a failure, and returns the first failure.
    ZIRK_RESULT updateProperties(ClockTime changeClock);
    // Deletes the distributor if it has neither controllers nor properties. Returns whether it was deleted.
    bool releaseIfEmpty();

    const ZIRK_GUID mOwnerID; // ID of the model that has the property
    const uint32_t mIndex;    // which property of that model: a PropertyIndex
    IntrusiveList<AutomationInput, InDistributor> mControllers;
    IntrusiveList<PlaybackProperty, InDistributor> mProperties; // one for each instance of the model
};

// Combines the values of all curves on a property in the way that the model asks for (PropertyModel::mMethod).
// `authoredValue` is used if no curve has an input. `timelinePoint`: see AutomationInput::currentValue.
ZIRK_RESULT resolveAutomation(const AutomationDistributor &distributor, const PropertyModel &model,
                              const MappingModel *mapping, const TimelinePoint *timelinePoint, float authoredValue,
                              float *value);
