// Automation: curves on properties. All curves for one property of one model meet in a distributor. All playing
// instances of that model in one event share this distributor, so a change of a parameter reaches all of them at once.
#pragma once
#include "playback/property.h"

struct InController;
struct InFactory;

// A curve with its present input.
class AutomationInput : public ListNode<AutomationInput, InDistributor>
{
public:
    virtual ~AutomationInput() = default;
    virtual bool hasOutput() const = 0;
    // `intensity` is 1, or less while a transition of the timeline fades the value in or out.
    virtual float currentValue(const TimelinePoint *context, float &intensity) const = 0;
};

class AutomationDistributor : public ListNode<AutomationDistributor, InFactory>
{
public:
    AutomationDistributor(const PropertyOwner &owner, uint32_t index) : mOwnerID(owner.mID), mIndex(index) {}

    ZIRK_RESULT addController(AutomationInput &controller) { return mControllers.pushBack(&controller); }
    // Destroys the distributor when it has no curves and no properties any more.
    ZIRK_RESULT removeController(AutomationInput &controller);
    ZIRK_RESULT addProperty(PlaybackProperty &property) { return mProperties.pushBack(&property); }
    void removeProperty(PlaybackProperty &property);
    // Updates all properties, and returns the first failure.
    ZIRK_RESULT updateProperties(ClockTime time);
    bool releaseIfEmpty();

    const ZIRK_GUID mOwnerID;
    const uint32_t mIndex;
    IntrusiveList<AutomationInput, InDistributor> mControllers;
    IntrusiveList<PlaybackProperty, InDistributor> mProperties;
};

// Combines the values of all curves on a property into one, by the method that the property's model sets.
ZIRK_RESULT resolveAutomation(const AutomationDistributor &distributor, const PropertyModel &model,
                              const MappingModel *mapping, const TimelinePoint *context, float base, float *value);
