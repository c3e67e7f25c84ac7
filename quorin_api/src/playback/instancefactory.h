// Creates the parts of playing objects: properties with their modulators, parameters, curves. Each event has a factory
// of its own, and the runtime has one for objects that belong to no event. The factory also keeps the distributors,
// which connect curves with the properties that they move.
#pragma once
#include "playback/automation.h"
#include "playback/parameter.h"

class ControllerInstance;
class ParameterLayoutModel;

class InstanceFactory
{
public:
    InstanceFactory(PlaybackCore &core, PlayingEvent *event) : mCore(core), mEvent(event) {}
    ~InstanceFactory();

    ZIRK_RESULT createPropertyInstances(PlaybackPropertyOwner &owner);
    ZIRK_RESULT createPropertyInstance(PlaybackPropertyOwner &owner, const PropertyModel &property);
    // After a live update: the owner's properties follow its model.
    ZIRK_RESULT hotswapProperties(PlaybackPropertyOwner &owner, const HotSwapLookup &lookup);
    ZIRK_RESULT createParameterInstance(const ParameterModel &model, Owned<ParameterInstance> *parameter);
    ZIRK_RESULT createParameterLayoutInstance(const ParameterLayoutModel &model, ParameterInstance &parameter,
                                              Owned<ParameterLayoutInstance> *layout);
    // `controller` stays null, without an error, when the curve moves a property of a missing plugin.
    ZIRK_RESULT createControllerInstance(const Ref<ControllerModel> &id, Owned<ControllerInstance> *controller);

    // `distributor` is null, without an error, when the plugin is missing.
    ZIRK_RESULT getDistributorOf(const ControllerModel &controller, AutomationDistributor **distributor);

    // The value that curves give to a property of an object that doesn't play yet.
    ZIRK_RESULT calculateAutomationForProperty(const PropertyOwner &owner, uint32_t index, float *value);

private:
    AutomationDistributor *findDistributor(const PropertyOwner &owner, uint32_t index) const;
    ZIRK_RESULT getOrCreateAutomationDistributor(const PropertyOwner &owner, uint32_t index,
                                                 AutomationDistributor **distributor);
    ZIRK_RESULT addModulator(PlaybackPropertyOwner &owner, PlaybackProperty &property, const Ref<ModulatorModel> &id);
    ZIRK_RESULT attachDistributor(PlaybackPropertyOwner &owner, PlaybackProperty &property);
    ZIRK_RESULT hotswapProperty(PlaybackPropertyOwner &owner, PlaybackProperty &property, const PropertyModel &record,
                                const HotSwapLookup &lookup);
    ZIRK_RESULT hotswapModulators(PlaybackPropertyOwner &owner, PlaybackProperty &property);
    const MappingModel *findMapping(const PropertyOwner &owner, const PropertyModel &property) const;

    PlaybackCore &mCore;
    PlayingEvent *const mEvent;
    IntrusiveList<AutomationDistributor, InFactory> mDistributors; // each destroys itself when it is empty
};
