// An AutomationDistributor is created for its property or for its first controller, whichever comes first.
#include "playback/instancefactory.h"
#include "model/registry.h"
#include "playback/controller.h"
#include "playback/modulator_ahdsr.h"
#include "playback/modulator_lfo.h"
#include "playback/modulator_random.h"
#include "playback/modulator_seek.h"
#include "playback/modulator_sidechain.h"
#include "playback/playbackcore.h"
#include "playback/snapshot.h"
#include "runtime/formatarg.h"

InstanceFactory::~InstanceFactory()
{
    ZIRK_CHECK(mDistributors.isEmpty());
}

// --- Properties.

const MappingModel *InstanceFactory::findMapping(const PropertyOwner &owner, const PropertyModel &property) const
{
    if (!property.mMapping)
        return nullptr;
    const MappingModel *mapping = mCore.mLookup->find(property.mMapping);
    if (!mapping)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "InstanceFactory", "createPropertyInstance",
                 "Object %s property %u references unknown mapping: %s\n", IDText(owner.mID).text, property.mIndex,
                 IDText(property.mMapping).text);
    return mapping;
}

ZIRK_RESULT InstanceFactory::createPropertyInstances(PlaybackPropertyOwner &owner)
{
    const PropertyOwner &model = *owner.model();
    ZIRK_TRY(owner.mProperties.reserve(model.mProperties.count()));
    for (const Owned<PropertyModel> &property : model.mProperties)
        ZIRK_TRY(createPropertyInstance(owner, *property));
    return ZIRK_OK;
}

ZIRK_RESULT InstanceFactory::createPropertyInstance(PlaybackPropertyOwner &owner, const PropertyModel &propertyModel)
{
    const PropertyOwner &ownerModel = *owner.model();
    float authoredValue;
    const bool hasAuthoredValue = ownerModel.getPropertyInfo(propertyModel.mIndex, authoredValue);
    auto property =
        make<PlaybackProperty>(mCore, owner, propertyModel, hasAuthoredValue, findMapping(ownerModel, propertyModel));
    ZIRK_ASSERT_TEXT(property, "_memory", ZIRK_ERR_NO_MEMORY);
    for (const Ref<ModulatorModel> &id : propertyModel.mModulators)
        ZIRK_TRY(addModulator(owner, *property, id));
    ZIRK_TRY(connectCurves(owner, *property));
    if (owner.isSnapshotTarget())
        ZIRK_TRY(mCore.mSnapshotManager->addProperty(*property));
    PlaybackProperty &addedProperty = *property;
    ZIRK_TRY(owner.addProperty(std::move(property)));
    return addedProperty.refresh();
}

ZIRK_RESULT InstanceFactory::addModulator(PlaybackPropertyOwner &owner, PlaybackProperty &property,
                                          const Ref<ModulatorModel> &id)
{
    const ModulatorModel *model = mCore.mLookup->get(id);
    ZIRK_ASSERT_TEXT(model, "modulator != 0", ZIRK_ERR_INTERNAL_FAULT);
    Owned<ModulatorInstance> modulator =
        makeModulator({mCore, *this, owner.modulatorManager(), mEvent, property}, *model);
    ZIRK_ASSERT_TEXT(modulator, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(createPropertyInstances(*modulator)); // the modulator's own properties, such as the rate of an LFO
    ZIRK_TRY(modulator->init());
    return property.addModulator(std::move(modulator));
}

ZIRK_RESULT InstanceFactory::connectCurves(PlaybackPropertyOwner &owner, PlaybackProperty &property)
{
    AutomationDistributor *distributor = nullptr;
    if (!property.propertyModel().mAutomations.isEmpty())
        ZIRK_TRY(getOrCreateAutomationDistributor(*owner.model(), property.propertyModel().mIndex, &distributor));
    property.setAutomationDistributor(distributor);
    return ZIRK_OK;
}

Owned<ModulatorInstance> makeModulator(const ModulatorContext &context, const ModulatorModel &model)
{
    switch (model.mKind)
    {
    case ModulatorModel::Kind::AHDSR:
        return make<AHDSRModulatorInstance>(context, model);
    case ModulatorModel::Kind::Random:
        return make<RandomModulatorInstance>(context, model);
    case ModulatorModel::Kind::LFO:
        return make<LFOModulatorInstance>(context, model);
    case ModulatorModel::Kind::Seek:
        return make<SeekModulatorInstance>(context, model);
    case ModulatorModel::Kind::SideChain:
        return make<SideChainModulatorInstance>(context, model);
    default:
        return make<SpectralSideChainModulatorInstance>(context, model);
    }
}

// --- Parameters and curves.

ZIRK_RESULT InstanceFactory::createParameterInstance(const ParameterModel &model, Owned<ParameterInstance> *parameter)
{
    auto created = make<ParameterInstance>(mCore, model, *this, mEvent);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(createPropertyInstances(*created));
    if (!mEvent) // a global parameter is always active
        ZIRK_TRY(created->setState(ParameterInstance::State::Active));
    *parameter = std::move(created);
    return ZIRK_OK;
}

ZIRK_RESULT InstanceFactory::createParameterLayoutInstance(const ParameterLayoutModel &model,
                                                           ParameterInstance &parameter,
                                                           Owned<ParameterLayoutInstance> *layout)
{
    auto created = make<ParameterLayoutInstance>(model, parameter, mEvent);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    for (const Ref<ControllerModel> &id : model.mControllers)
    {
        Owned<ControllerInstance> controller;
        ZIRK_TRY(createControllerInstance(id, &controller));
        if (controller)
            ZIRK_TRY(created->addController(std::move(controller)));
    }
    *layout = std::move(created);
    return ZIRK_OK;
}

ZIRK_RESULT InstanceFactory::createControllerInstance(const Ref<ControllerModel> &id,
                                                      Owned<ControllerInstance> *controller)
{
    const ControllerModel *model = mCore.mLookup->get(id);
    ZIRK_ASSERT_TEXT(model, "controller", ZIRK_ERR_INTERNAL_FAULT);
    const CurveModel *curve = mCore.mLookup->get(model->mCurve);
    ZIRK_ASSERT(curve, ZIRK_ERR_INTERNAL_FAULT);
    AutomationDistributor *distributor;
    ZIRK_TRY(getDistributorOf(*model, &distributor));
    if (!distributor) // the curve changes a parameter of a plugin that is missing
        return ZIRK_OK;
    *controller = make<ControllerInstance>(*mCore.mLookup, *model, *curve, *distributor);
    if (!*controller)
        distributor->releaseIfEmpty(); // the distributor may have been created only for this controller
    ZIRK_ASSERT_TEXT(*controller, "_memory", ZIRK_ERR_NO_MEMORY);
    return ZIRK_OK;
}

ZIRK_RESULT InstanceFactory::getDistributorOf(const ControllerModel &controller, AutomationDistributor **distributor)
{
    const PropertyOwner *owner = mCore.mLookup->find(controller.mTarget); // the object whose property the curve changes
    if (!owner)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "InstanceFactory", "getOrCreateAutomationDistributor",
                 "Could not locate PropertyOwner %s for controller %s (property index: %d)\n",
                 IDText(controller.mTarget).text, IDText(controller.mID).text, int(controller.mPropertyIndex));
    ZIRK_ASSERT_TEXT(owner, "propertyOwner", ZIRK_ERR_INTERNAL_FAULT);
    return getOrCreateAutomationDistributor(*owner, controller.mPropertyIndex, distributor);
}

AutomationDistributor *InstanceFactory::findDistributor(const PropertyOwner &owner, uint32_t propertyIndex) const
{
    for (AutomationDistributor *distributor : mDistributors)
        if (distributor->mIndex == propertyIndex && distributor->mOwnerID == owner.mID)
            return distributor;
    return nullptr;
}

ZIRK_RESULT InstanceFactory::getOrCreateAutomationDistributor(const PropertyOwner &owner, uint32_t propertyIndex,
                                                              AutomationDistributor **distributor)
{
    *distributor = findDistributor(owner, propertyIndex);
    if (*distributor)
        return ZIRK_OK;
    if (!owner.findProperty(propertyIndex))
    {
        ZIRK_ASSERT_TEXT(owner.allowsMissingProperties(), "false", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "InstanceFactory", "getOrCreateAutomationDistributorImpl",
                 "Property %d not found\n", int(propertyIndex));
        return ZIRK_OK;
    }
    Owned<AutomationDistributor> created = make<AutomationDistributor>(owner, propertyIndex);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(mDistributors.pushBack(created.get()));
    *distributor = created.release();
    return ZIRK_OK;
}

ZIRK_RESULT InstanceFactory::calculateAutomationForProperty(const PropertyOwner &owner, uint32_t propertyIndex,
                                                            const TimelinePoint &start, float *value)
{
    ZIRK_TRY(owner.getDefaultValue(propertyIndex, value));
    const PropertyModel *property = owner.findProperty(propertyIndex);
    if (!property)
        return ZIRK_OK;
    const MappingModel *const mapping = property->mMapping ? mCore.mLookup->find(property->mMapping) : nullptr;
    ZIRK_ASSERT_TEXT(mapping || !property->mMapping, "mapping", ZIRK_ERR_INTERNAL_FAULT);
    if (!property->mModulators.isEmpty())
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "InstanceFactory", "calculateAutomationForProperty",
                 "Property %d of object %s has modulators that are being ignored\n", int(propertyIndex),
                 IDText(owner.mID).text);
    if (const AutomationDistributor *distributor = findDistributor(owner, propertyIndex))
        ZIRK_TRY(resolveAutomation(*distributor, *property, mapping, &start, *value, value));
    return ZIRK_OK;
}
