// Live update: an authoring tool has changed models while they play. The models already have their new data. Here, each
// object that plays is adapted to its model. A failure doesn't stop the update of the other objects.
#include "model/registry.h"
#include "model/timeline.h"
#include "playback/bus.h"
#include "playback/controller.h"
#include "playback/instancefactory.h"
#include "playback/modulator.h"
#include "playback/snapshot.h"
#include "playback/vca.h"
#include "runtime/firstfailure.h"

// --- Properties

ZIRK_RESULT InstanceFactory::hotswapProperties(PlaybackPropertyOwner &owner, const HotSwapLookup &lookup)
{
    FirstFailure result;
    const PropertyOwner &model = *owner.model();
    for (int i = owner.mProperties.count() - 1; i >= 0; --i)
    {
        PlaybackProperty &property = *owner.mProperties[i];
        if (const PropertyModel *propertyModel = model.findProperty(property.propertyModel().mIndex))
            result.note(hotswapProperty(owner, property, *propertyModel, lookup));
        else
            owner.mProperties.removeAt(i);
    }
    if (lookup.contains(model))
        for (const Owned<PropertyModel> &propertyModel : model.mProperties)
            if (!owner.findProperty(propertyModel->mIndex))
                result.note(createPropertyInstance(owner, *propertyModel));
    return result;
}

ZIRK_RESULT InstanceFactory::hotswapProperty(PlaybackPropertyOwner &owner, PlaybackProperty &property,
                                             const PropertyModel &propertyModel, const HotSwapLookup &lookup)
{
    const MappingModel *mapping = findMapping(*owner.model(), propertyModel);
    const bool hasNewModel = &propertyModel != &property.propertyModel();
    const bool hasNewMapping = mapping != property.mapping() || (mapping && lookup.contains(*mapping));
    property.setModel(propertyModel, mapping);
    FirstFailure result;
    if (hasNewModel)
    {
        result.note(hotswapModulators(owner, property));
        result.note(connectCurves(owner, property));
    }
    for (PropertyModulator *modulator : property.modulators())
        result.note(modulator->hotswapModels(lookup));
    if (hasNewModel || hasNewMapping)
        result.note(property.refresh());
    return result;
}

// Creates and deletes modulators, so that the property has those of its new model. Modulators that the property already
// had continue without a restart.
ZIRK_RESULT InstanceFactory::hotswapModulators(PlaybackPropertyOwner &owner, PlaybackProperty &property)
{
    using Modulators = IntrusiveList<PropertyModulator, InProperty>;
    Modulators oldModulators;
    while (PropertyModulator *modulator = property.modulators().first())
    {
        Modulators::unlink(modulator);
        oldModulators.pushBack(modulator);
    }
    FirstFailure result;
    for (const Ref<ModulatorModel> &id : property.propertyModel().mModulators)
    {
        PropertyModulator *existing = oldModulators.first();
        while (existing && existing->modulatorModel().mID != id)
            existing = oldModulators.next(existing);
        if (existing)
        {
            Modulators::unlink(existing);
            result.note(property.modulators().pushBack(existing));
        }
        else
            result.note(addModulator(owner, property, id));
    }
    while (PropertyModulator *modulator = oldModulators.first())
        PoolDelete()(modulator);
    if (property.hasModulators())
        result.note(property.scheduleModulationUpdate());
    return result;
}

ZIRK_RESULT ModulatorInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(mContext.factory.hotswapProperties(*this, lookup));
    // Applies the modulator's properties again, even if the modulator's model hasn't changed: the mapping that converts
    // the modulator's amount can be new.
    result.note(createProperties());
    return result;
}

// --- Curves and parameters

ControllerInstance *findController(const IntrusiveList<ControllerInstance, InController> &controllers,
                                   const ZIRK_GUID &model)
{
    for (ControllerInstance *controller : controllers)
        if (controller->controllerModel().mID == model)
            return controller;
    return nullptr;
}

ZIRK_RESULT ControllerInstance::hotswapModels(const HotSwapLookup &lookup, InstanceFactory &factory,
                                              const TimelineModel *timeline)
{
    // After the update, the timeline's model may have new objects for its transition regions. So this line finds the
    // new object by the region's ID.
    if (mTimelinePoint.region)
        mTimelinePoint.region = timeline ? timeline->findTimelineRecord(mTimelinePoint.region->mID) : nullptr;
    if (!lookup.contains(mModel) && !lookup.contains(*mCurve))
        return ZIRK_OK;
    const CurveModel *curve = mModels.get(mModel.mCurve);
    ZIRK_ASSERT_TEXT(curve, "mCurve", ZIRK_ERR_INTERNAL_FAULT);
    mCurve = curve;
    AutomationDistributor *distributor;
    ZIRK_TRY(factory.getDistributorOf(mModel, &distributor));
    if (distributor && distributor != mDistributor)
    {
        std::exchange(mDistributor, distributor)->removeController(*this);
        ZIRK_TRY(mDistributor->addController(*this));
    }
    return refreshOutput(0);
}

ZIRK_RESULT ParameterInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(mFactory.hotswapProperties(*this, lookup));
    if (lookup.contains(mModel))
    {
        mValue = mModel.clampValue(mValue);
        result.note(refreshEffectiveValue());
    }
    return result;
}

ZIRK_RESULT ParameterLayoutInstance::hotswapModels(const HotSwapLookup &lookup, InstanceFactory &factory)
{
    FirstFailure result;
    if (lookup.contains(mModel))
    {
        for (ControllerInstance *controller = mControllers.first(); controller;)
        {
            ControllerInstance *next = mControllers.next(controller);
            if (!mModel.mControllers.contains(controller->controllerModel().mID))
                PoolDelete()(controller);
            controller = next;
        }
        for (const Ref<ControllerModel> &id : mModel.mControllers)
        {
            if (findController(mControllers, id))
                continue;
            Owned<ControllerInstance> controller;
            result.note(factory.createControllerInstance(id, &controller));
            if (controller)
                result.note(addController(std::move(controller)));
        }
    }
    for (ControllerInstance *controller : mControllers)
        result.note(controller->hotswapModels(lookup, factory, nullptr));
    if (IntrusiveList<ParameterObserver>::isLinked(this)) // between startControllers() and stop()
        result.note(startControllers());                  // also gives the new curves the parameter's value
    return result;
}

// --- Snapshots

ZIRK_RESULT SnapshotInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(instanceFactory().hotswapProperties(*this, lookup));
    const SnapshotModel *oldModel = lookup.oldVersion(mModel);
    if (!oldModel)
        return result;
    for (int i = mAutomatedValues.count() - 1; i >= 0; --i)
        if (!mModel.findProperty(mAutomatedValues[i].index)) // the entry no longer has curves or modulators
            mAutomatedValues.removeAt(i);
    if (mIsActive)
    {
        mManager.markTargetsDirty(*oldModel);
        mManager.markTargetsDirty(mModel);
        if (oldModel->mPriority != mModel.mPriority)
            mManager.sortByPriority();
    }
    result.note(resetProperty(PropertyIndex::Intensity));
    return result;
}

// --- VCAs

ZIRK_RESULT VCAInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(mCore.mInstanceFactory->hotswapProperties(*this, lookup));
    if (!lookup.contains(mModel))
        return result;
    result.note(resetProperty(PropertyIndex::Volume));
    const int oldParentCount = mControllingVCAs.count();
    for (int i = mControllingVCAs.count() - 1; i >= 0; --i)
    {
        VCAInstance *controllingVCA = mControllingVCAs[i];
        if (mModel.mVCAs.contains(controllingVCA->mModel.mID))
            continue;
        mControllingVCAs.removeAt(i);
        controllingVCA->mControlledVCAs.remove(this);
        mCore.relinquishVCAInstance(controllingVCA);
    }
    const bool hasLostParent = mControllingVCAs.count() != oldParentCount;
    result.note(acquireParents());
    if (hasLostParent)
        result.note(updateParentGain());
    return result;
}

// --- Buses

// Calls `step` for each VCA. Copies the IDs first, because `step` may create or destroy VCAs.
template <class Step> ZIRK_RESULT PlaybackCore::eachVCA(Step step)
{
    FirstFailure result;
    LocalArray<ZIRK_GUID, 32> ids;
    for (auto vca = mVCAs.begin(); vca.isValid(); vca.advance())
        result.note(ids.pushBack(vca->key));
    for (const ZIRK_GUID &id : ids)
        if (VCAInstance *vca = findVCA(id))
            result.note(step(*vca));
    return result;
}

ZIRK_RESULT PlaybackCore::hotswapBuses(const HotSwapLookup &lookup)
{
    FirstFailure result;
    for (auto *list : {&mGlobalBuses, &mInputBuses, &mEventBuses})
        for (BusInstance *bus = list->first(); bus; bus = list->next(bus))
            result.note(bus->hotswapModels(lookup));
    result.note(eachVCA([&](VCAInstance &vca) { return vca.hotswapModels(lookup); }));
    return result;
}

// Moves the effects that are now on the other side of the fader from one array to the other. `newModels`: all effects
// that the bus now has on the other side.
static ZIRK_RESULT moveEffects(DynamicArray<Owned<EffectInstance>> &from, DynamicArray<Owned<EffectInstance>> &to,
                               const DynamicArray<Ref<EffectModel>> &newModels)
{
    for (int i = from.count() - 1; i >= 0; --i)
        if (newModels.contains(from[i]->effectModel().mID))
        {
            ZIRK_TRY(to.pushBack());
            to.last() = std::move(from[i]);
            ZIRK_TRY(from.removeAt(i));
        }
    return ZIRK_OK;
}

ZIRK_RESULT BusInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(instanceFactory().hotswapProperties(*this, lookup));
    if (const BusModel *oldModel = lookup.oldVersion(mModel))
    {
        result.note(resetProperty(PropertyIndex::Pitch));
        result.note(resetProperty(PropertyIndex::Volume));
        if (mModel.getBusType() != BusType::Port)
            result.note(updateOutput());
        else if (oldModel->mPortType != mModel.mPortType)
            result.note(attachToOutputPort());
        result.note(updateVCAs());
        result.note(moveEffects(mPreFaderEffects, mPostFaderEffects, mModel.mPostFaderEffects));
        result.note(moveEffects(mPostFaderEffects, mPreFaderEffects, mModel.mPreFaderEffects));
        // The last argument is the side of the fader on which the effects are, see updateEffects().
        result.note(updateEffects(mModel.mPreFaderEffects, mModel.mPreFaderSpeakerModes, mPreFaderEffects, 1));
        result.note(updateEffects(mModel.mPostFaderEffects, mModel.mPostFaderSpeakerModes, mPostFaderEffects, -1));
        result.note(applyChannelFormats());
        result.note(updateMetering());
        result.note(applyMute());
    }
    eachEffect([&](EffectInstance &effect) { result.note(effect.hotswapModels(lookup)); });
    return result;
}

ZIRK_RESULT PlaybackCore::connectMissingParts()
{
    FirstFailure result;
    for (auto *list : {&mInputBuses, &mGlobalBuses, &mEventBuses})
        for (BusInstance *bus = list->first(); bus; bus = list->next(bus))
            result.note(bus->connectMissingParts());
    result.note(eachVCA([](VCAInstance &vca) { return vca.acquireParents(); }));
    return result;
}

ZIRK_RESULT BusInstance::connectMissingParts()
{
    const auto isLoaded = [this](const Ref<EffectModel> &effect) { return mCore.mLookup->find(effect); };
    // Whether the bus has fewer effects than it could have with the models that are loaded now.
    const auto canConnectMore = [&](const DynamicArray<Ref<EffectModel>> &models, const auto &effects) {
        return effects.count() < models.count() &&
               std::count_if(models.begin(), models.end(), isLoaded) > effects.count();
    };
    FirstFailure result;
    if (!mOutput && mModel.getBusType() != BusType::Port && mCore.mLookup->find(mModel.mOutput.bus))
    {
        result.note(updateOutput());
        result.note(applyMute());
    }
    if (mVCAs.count() < mModel.mVCAs.count())
        result.note(updateVCAs());
    const bool hasNewPreFaderEffects = canConnectMore(mModel.mPreFaderEffects, mPreFaderEffects);
    const bool hasNewPostFaderEffects = canConnectMore(mModel.mPostFaderEffects, mPostFaderEffects);
    if (hasNewPreFaderEffects)
        result.note(updateEffects(mModel.mPreFaderEffects, mModel.mPreFaderSpeakerModes, mPreFaderEffects, 1));
    if (hasNewPostFaderEffects)
        result.note(updateEffects(mModel.mPostFaderEffects, mModel.mPostFaderSpeakerModes, mPostFaderEffects, -1));
    if (hasNewPreFaderEffects || hasNewPostFaderEffects)
    {
        result.note(applyChannelFormats());
        result.note(updateMetering());
        result.note(applyMute());
    }
    eachEffect([&](EffectInstance &effect) { result.note(effect.connectMissingBus()); });
    return result;
}

// Follows the outputs that the models refer to, beginning at `bus`. Returns whether one of these buses appears twice.
static bool formsCircle(const ModelRegistry &models, BusModel &bus)
{
    const uint32_t walk = models.beginWalk(); // a new number, which marks the buses that the loop has visited
    for (BusModel *each = &bus; each; each = models.find(each->mOutput.bus))
        if (std::exchange(each->mLastWalk, walk) == walk)
            return true;
    return false;
}

// Connects the bus to the output that its model now refers to. If the output's model also refers to a new output, the
// output is connected first. Otherwise, the buses could form a circle for a moment.
ZIRK_RESULT BusInstance::updateOutput()
{
    const Ref<BusModel> &id = mModel.mOutput.bus;
    if (id == (mOutput ? mOutput->mModel.mID : ZIRK_GUID{}))
        return ZIRK_OK;
    ZIRK_ASSERT_TEXT(id, "mBusModel->output().isValid()", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT(!formsCircle(*mCore.mLookup, mModel), ZIRK_ERR_INTERNAL_FAULT);
    BusInstance *output;
    ZIRK_TRY(mCore.acquireBusInstance(id, mEvent, &output));
    FirstFailure result;
    result.note(output->updateOutput());
    BusInstance *oldOutput = std::exchange(mOutput, nullptr);
    if (oldOutput)
        oldOutput->mInputs.remove(this);
    result.note(connectOutput(*output, true)); // true: the bus already plays, so its clock must not restart
    if (oldOutput)
        mCore.relinquishBusInstance(oldOutput);
    return result;
}

ZIRK_RESULT BusInstance::updateVCAs()
{
    const int oldCount = mVCAs.count();
    for (int i = mVCAs.count() - 1; i >= 0; --i)
    {
        VCAInstance *vca = mVCAs[i];
        if (mModel.mVCAs.contains(vca->vcaModel().mID))
            continue;
        vca->removeControlledBus(*this);
        mCore.relinquishVCAInstance(vca);
    }
    const int keptCount = mVCAs.count();
    FirstFailure result;
    for (const Ref<VCAModel> &id : mModel.mVCAs)
    {
        const auto isSearchedVCA = [&](const VCAInstance *vca) { return vca->vcaModel().mID == id; };
        if (std::none_of(mVCAs.begin(), mVCAs.end(), isSearchedVCA))
            result.note(connectVCA(id));
    }
    if (keptCount != oldCount || mVCAs.count() != keptCount) // otherwise, the volume of an unloaded VCA still applies
        result.note(applyVolume());
    return result;
}

// Effects that the bus already had continue without a restart, but their position in the chain can change.
ZIRK_RESULT BusInstance::updateEffects(const DynamicArray<Ref<EffectModel>> &models,
                                       const DynamicArray<uint32_t> &speakerModes,
                                       DynamicArray<Owned<EffectInstance>> &effects, int side)
{
    DynamicArray<Owned<EffectInstance>> newEffects;
    ZIRK_TRY(newEffects.reserve(models.count()));
    FirstFailure result;
    ZIRK::DSP *neighbour;
    int neighbourIndex;
    ZIRK_TRY(mGroup->getDSP(ZIRK_CHANNELCONTROL_DSP_FADER, &neighbour));
    for (int i = 0; i < models.count(); ++i)
    {
        const uint32_t speakerMode = i < speakerModes.count() ? speakerModes[i] : 0;
        const auto hasModel = [&](const Owned<EffectInstance> &each) { return each->effectModel().mID == models[i]; };
        const auto existing = std::find_if(effects.begin(), effects.end(), hasModel);
        Owned<EffectInstance> effect;
        if (existing != effects.end())
        {
            effect = std::move(*existing);
            effects.removeAt(int(existing - effects.begin()));
            // The caller enables metering again, for the effects that are now the first and the last of the chain.
            effect->setMetering(EffectInstance::BusInput | EffectInstance::BusOutput, 0);
            result.note(effect->setSpeakerMode(speakerMode));
        }
        else
        {
            result.note(EffectInstance::create(mCore, models[i], {mEvent, *this, speakerMode}, &effect));
            if (!effect)
                continue;
            result.note(mGroup->getDSPIndex(neighbour, &neighbourIndex));
            result.note(mGroup->addDSP(side > 0 ? neighbourIndex + 1 : neighbourIndex, effect->dsp()));
            effect->reportPluginToHost(true);
        }
        newEffects.pushBack();
        newEffects.last() = std::move(effect);
    }
    for (const Owned<EffectInstance> &removed : effects)
    {
        removed->reportPluginToHost(false);
        mGroup->removeDSP(removed->dsp());
    }
    effects.clear();
    effects = std::move(newEffects);

    // Moves the units to their places in the chain, beginning with the unit next to the fader. `neighbour` is first the
    // fader, and later the unit that the previous run of the loop has placed. If a unit is taken from a lower index,
    // the neighbour's index becomes lower by 1.
    for (int i = 0; i < effects.count(); ++i)
    {
        ZIRK::DSP *unit = effects[side > 0 ? effects.count() - 1 - i : i]->dsp();
        int currentIndex;
        ZIRK_TRY(mGroup->getDSPIndex(neighbour, &neighbourIndex));
        ZIRK_TRY(mGroup->getDSPIndex(unit, &currentIndex));
        if (currentIndex != neighbourIndex + side)
            ZIRK_TRY(mGroup->setDSPIndex(unit, (currentIndex < neighbourIndex ? neighbourIndex - 1 : neighbourIndex) +
                                                   (side > 0)));
        neighbour = unit;
    }
    return result;
}

// --- Effects

ZIRK_RESULT EffectInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(instanceFactory().hotswapProperties(*this, lookup));
    if (const EffectModel *oldModel = lookup.oldVersion(mModel))
    {
        result.note(mDSP->setBypass(mModel.mFlags & EffectModel::Bypassed));
        result.note(applyWetDryProperties());
        result.note(applyModelChange(*oldModel));
    }
    return result;
}
