// Creates the parts of objects that play: their properties with modulators, and parameters with curves. Each event has
// its own factory, and the runtime has one for objects that belong to no event, such as the buses of the mixer. The
// factory also contains the AutomationDistributors, which connect curves with the properties that they change.
#pragma once
#include "playback/automation.h"
#include "playback/parameter.h"

class ControllerInstance;
class ParameterLayoutModel;

class InstanceFactory
{
public:
    // `event`: null for the factory of the objects that belong to no event.
    InstanceFactory(PlaybackCore &core, PlayingEvent *event) : mCore(core), mEvent(event) {}
    ~InstanceFactory();

    // Creates a PlaybackProperty for each PropertyModel in the owner's model.
    ZIRK_RESULT createPropertyInstances(PlaybackPropertyOwner &owner);
    ZIRK_RESULT createPropertyInstance(PlaybackPropertyOwner &owner, const PropertyModel &property);
    // Called after a live update: adapts the owner's properties to its changed model.
    ZIRK_RESULT hotswapProperties(PlaybackPropertyOwner &owner, const HotSwapLookup &lookup);
    ZIRK_RESULT createParameterInstance(const ParameterModel &model, Owned<ParameterInstance> *parameter);
    ZIRK_RESULT createParameterLayoutInstance(const ParameterLayoutModel &model, ParameterInstance &parameter,
                                              Owned<ParameterLayoutInstance> *layout);
    // Creates a controller, which changes a property along a curve. `controller` stays null, without an error, if the
    // property is a parameter of a plugin that is missing.
    ZIRK_RESULT createControllerInstance(const Ref<ControllerModel> &id, Owned<ControllerInstance> *controller);

    // Finds or creates the distributor for the property that a controller changes. `distributor` becomes null, without
    // an error, if the property is a parameter of a plugin that is missing.
    ZIRK_RESULT getDistributorOf(const ControllerModel &controller, AutomationDistributor **distributor);

    // For an object that doesn't play yet: calculates the value that a property would get from its curves if the object
    // started at the position `start` of the timeline. Modulators are ignored.
    ZIRK_RESULT calculateAutomationForProperty(const PropertyOwner &owner, uint32_t propertyIndex,
                                               const TimelinePoint &start, float *value);

private:
    AutomationDistributor *findDistributor(const PropertyOwner &owner, uint32_t propertyIndex) const;
    ZIRK_RESULT getOrCreateAutomationDistributor(const PropertyOwner &owner, uint32_t propertyIndex,
                                                 AutomationDistributor **distributor);
    ZIRK_RESULT addModulator(PlaybackPropertyOwner &owner, PlaybackProperty &property, const Ref<ModulatorModel> &id);
    // Connects the property with its curves, if its model has any.
    ZIRK_RESULT connectCurves(PlaybackPropertyOwner &owner, PlaybackProperty &property);
    ZIRK_RESULT hotswapProperty(PlaybackPropertyOwner &owner, PlaybackProperty &property,
                                const PropertyModel &propertyModel, const HotSwapLookup &lookup);
    ZIRK_RESULT hotswapModulators(PlaybackPropertyOwner &owner, PlaybackProperty &property);
    // Returns null if the property has no mapping, or if no loaded bank contains the mapping.
    const MappingModel *findMapping(const PropertyOwner &owner, const PropertyModel &property) const;

    PlaybackCore &mCore;
    PlayingEvent *const mEvent;
    // Each distributor deletes itself when it no longer has curves or properties.
    IntrusiveList<AutomationDistributor, InFactory> mDistributors;
};
