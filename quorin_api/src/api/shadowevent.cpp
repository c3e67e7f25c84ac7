// The shadows of events. Those of event instances are in shadowinstance.cpp.
#include "api/shadowevent.h"

#include "model/timeline.h"
#include "runtime/formatarg.h"

// --- Descriptions

ZIRK_RESULT ShadowEventDescription::get(Manager &manager, EventModel &event, ShadowEventDescription **description)
{
    Owned<ModelShadow> &shadow = event.mAPIData->mShadow;
    if (!shadow)
    {
        Owned<ShadowEventDescription> newDescription = make<ShadowEventDescription>(manager, event);
        ZIRK_ASSERT_TEXT(newDescription, "_memory", ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(manager.mHandles.add(*newDescription));
        shadow = std::move(newDescription);
    }
    *description = static_cast<ShadowEventDescription *>(shadow.get());
    return ZIRK_OK;
}

// Called when the event's model is unloaded. All playing instances have already been destroyed, with their shadows.
// Only shadows whose playing instance has never been created are still in the list.
ShadowEventDescription::~ShadowEventDescription()
{
    while (ShadowEventInstance *instance = mInstances.first())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventFactory", "unload",
                 "Destroying partially constructed event instance '%x' due to event description %s unload\n",
                 instance->mHandle, IDText(mModel.mID).text);
        PoolDelete()(instance);
    }
}

void ShadowEventDescription::hotswapModels()
{
    for (ShadowEventInstance *instance : mInstances)
        ZIRK_CHECK(instance->hotswapModels() == ZIRK_OK);
}

ZIRK_RESULT ShadowEventDescription::createInstanceShadow(Owned<ShadowEventInstance> *instance)
{
    *instance = make<ShadowEventInstance>(*this);
    ZIRK_ASSERT_TEXT(*instance, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY((*instance)->init());
    ZIRK_TRY(mManager.mHandles.add(**instance));
    ++mInstanceCount;
    return mInstances.pushBack(instance->get());
}

ZIRK_RESULT ShadowEventDescription::addInstanceShadow(uint32_t *handle)
{
    Owned<ShadowEventInstance> instance;
    ZIRK_TRY(createInstanceShadow(&instance));
    *handle = instance.release()->mHandle;
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventDescription::createPlayingInstance(uint32_t handle)
{
    ShadowEventInstance *shadow = findObject<ShadowEventInstance>(handle);
    if (!shadow) // deleted since the host's call
        return ZIRK_OK;
    EventInstance *instance;
    ZIRK_RESULT result = mManager.mPlayback->createEventInstance(mModel.mID, &instance);
    if (result != ZIRK_OK)
    {
        const AsyncManager::EngineAndApiLockScope lock(*mManager.mAsyncManager);
        PoolDelete()(shadow); // from now on, its handle is invalid
        return result;
    }
    instance->countAsHostEvent(); // raises the limit on the number of instruments that play at the same time
    if (!(mModel.mFlags & EventModel::NoPreload))
        result = instance->preloadSoundData();
    shadow->linkPlayingInstance(*instance); // also if the preload has failed: the instance exists nevertheless
    const ZIRK_RESULT callbackResult = instance->fireCreatedCallback();
    return result == ZIRK_OK ? callbackResult : result;
}

ZIRK_RESULT ShadowEventDescription::addShadowOfStartedInstance(EventInstance &instance, uint32_t *handle)
{
    Owned<ShadowEventInstance> shadow;
    ZIRK_TRY(createInstanceShadow(&shadow));
    *handle = shadow->mHandle;
    shadow->m3DAttributes = instance.position().state().attributes;
    shadow->mListenerMask = instance.position().state().listenerMask;
    shadow.release()->linkPlayingInstance(instance);
    return instance.fireCreatedCallback();
}

ZIRK_RESULT ShadowEventDescription::getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE &state)
{
    const EventModelAPIData &data = *mModel.mAPIData;
    // A call of the host changes sampleLoadReferenceCountShadow() immediately, and sampleLoadReferenceCount() in the
    // next update pass. While only one of the two counts is above 0, the data are about to be loaded or unloaded.
    const bool isRequested = data.sampleLoadReferenceCountShadow() > 0,
               isRequestExecuted = data.sampleLoadReferenceCount() > 0;
    if (isRequested)
        state = isRequestExecuted ? ZIRK_QUORIN_LOADING_STATE(data.getSampleLoadingState())
                                  : ZIRK_QUORIN_LOADING_STATE_LOADING;
    else
        state = isRequestExecuted ? ZIRK_QUORIN_LOADING_STATE_UNLOADING : ZIRK_QUORIN_LOADING_STATE_UNLOADED;
    return ZIRK_OK;
}

// --- Authored properties

const TimelineModel *ShadowEventDescription::timeline() const
{
    const CritScope lock(mManager.mModels.mLock);
    return mManager.mModels.get(mModel.mTimeline);
}

ZIRK_RESULT ShadowEventDescription::getLength(int &length)
{
    const TimelineModel *model = timeline();
    ZIRK_ASSERT_TEXT(model, "timeline", ZIRK_ERR_INTERNAL_FAULT);
    length = int(model->getLength() / kTicksPerMs);
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventDescription::getMinMaxDistance(float *minimum, float *maximum)
{
    return writeBothResults(mModel.mMinimumDistance, mModel.mMaximumDistance, minimum, maximum);
}

ZIRK_RESULT ShadowEventDescription::isSnapshot(bool &snapshot)
{
    snapshot = bool(mModel.mSnapshot);
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventDescription::isDopplerEnabled(bool &doppler)
{
    doppler = mModel.mFlags & EventModel::Doppler;
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventDescription::hasSustainPoint(bool &sustainPoint)
{
    const TimelineModel *model = timeline();
    ZIRK_ASSERT_TEXT(model, "timeline != 0", ZIRK_ERR_INTERNAL_FAULT);
    sustainPoint = !model->mSustainPoints.isEmpty();
    return ZIRK_OK;
}

// --- Parameters

ZIRK_RESULT describeParameter(const ParameterModel &model, ZIRK_QUORIN_PARAMETER_ID id, bool canSetGlobalParameters,
                              ZIRK_QUORIN_PARAMETER_DESCRIPTION &description)
{
    uint32_t flags = 0;
    flags |= model.isReadOnly(!canSetGlobalParameters) ? ZIRK_QUORIN_PARAMETER_READONLY : 0;
    flags |= model.mKind ? ZIRK_QUORIN_PARAMETER_AUTOMATIC : 0; // the host sets only parameters of kind 0
    flags |= model.isGlobal() ? ZIRK_QUORIN_PARAMETER_GLOBAL : 0;
    flags |= model.mFlags & ParameterModel::Discrete ? ZIRK_QUORIN_PARAMETER_DISCRETE : 0;
    flags |= model.mFlags & ParameterModel::Labeled ? ZIRK_QUORIN_PARAMETER_LABELED : 0;
    description = {.name = model.mName.text(),
                   .id = id,
                   .minimum = model.mMinimum,
                   .maximum = model.mMaximum,
                   .defaultvalue = model.defaultValue(),
                   .type = ZIRK_QUORIN_PARAMETER_TYPE(model.mKind),
                   .flags = flags,
                   .guid = model.mID};
    return ZIRK_OK;
}

const ParameterModel *ShadowEventDescription::parameterAt(int index) const
{
    const CritScope lock(mManager.mModels.mLock);
    const ParameterLayoutModel *layout = mManager.mModels.get(mModel.mParameterLayouts[index]);
    return layout ? mManager.mModels.get(layout->mParameter) : nullptr;
}

int ShadowEventDescription::findParameter(ZIRK_QUORIN_PARAMETER_ID id) const
{
    const auto found = mModel.mParameterIds.find({id.data1, id.data2});
    return found.isValid() && found.index() < mModel.mParameterLayouts.count() ? found.index() : -1;
}

int ShadowEventDescription::findParameter(const char *name) const
{
    constexpr const char kPathPrefix[] = "parameter:";
    // A path is converted to the parameter's ID. Any other text is the parameter's name.
    const bool isPath = strncasecmp(name, kPathPrefix, sizeof(kPathPrefix) - 1) == 0;
    ZIRK_GUID id;
    if (isPath && mManager.lookupID(name, &id) != ZIRK_OK)
        return -1;
    for (int i = 0; i < mModel.mParameterLayouts.count(); ++i)
        if (const ParameterModel *model = parameterAt(i))
            if (isPath ? model->mID == id : strcasecmp(model->mName.text(), name) == 0)
                return i;
    return -1;
}

ZIRK_RESULT ShadowEventDescription::getParameterDescriptionCount(int &count)
{
    count = mModel.mParameterLayouts.count();
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventDescription::getParameterDescriptionByIndex(int index,
                                                                   ZIRK_QUORIN_PARAMETER_DESCRIPTION &parameter)
{
    ZIRK_REQUIRE(index >= 0 && index < mModel.mParameterLayouts.count(), ZIRK_ERR_BAD_ARGUMENT);
    const ParameterModel *model = parameterAt(index);
    ZIRK_ASSERT_TEXT(model, "*parameter", ZIRK_ERR_INTERNAL_FAULT);
    const ParameterModel::PublicID id = model->calculatePublicID();
    return describeParameter(*model, {id.data1, id.data2}, /*canSetGlobalParameters*/ false, parameter);
}

ZIRK_RESULT ShadowEventDescription::getParameterDescriptionByName(const char *name,
                                                                  ZIRK_QUORIN_PARAMETER_DESCRIPTION &parameter)
{
    const int index = findParameter(name);
    return index < 0 ? ZIRK_ERR_NOT_FOUND : getParameterDescriptionByIndex(index, parameter);
}

ZIRK_RESULT ShadowEventDescription::getParameterDescriptionByID(ZIRK_QUORIN_PARAMETER_ID id,
                                                                ZIRK_QUORIN_PARAMETER_DESCRIPTION &parameter)
{
    const int index = findParameter(id);
    return index < 0 ? ZIRK_ERR_NOT_FOUND : getParameterDescriptionByIndex(index, parameter);
}

ZIRK_RESULT ShadowEventDescription::getParameterLabelByIndex(int index, int labelIndex, char *label, int size,
                                                             int *retrieved)
{
    ZIRK_TRY(checkLabelBuffer(label, size));
    ZIRK_REQUIRE(index >= 0 && index < mModel.mParameterLayouts.count(), ZIRK_ERR_BAD_ARGUMENT);
    const ParameterModel *model = parameterAt(index);
    ZIRK_ASSERT_TEXT(model, "*parameter", ZIRK_ERR_INTERNAL_FAULT);
    return model->getLabel(labelIndex, label, size, retrieved);
}

ZIRK_RESULT ShadowEventDescription::getParameterLabelByName(const char *name, int labelIndex, char *label, int size,
                                                            int *retrieved)
{
    ZIRK_TRY(checkLabelBuffer(label, size));
    const int index = findParameter(name);
    return index < 0 ? ZIRK_ERR_NOT_FOUND : getParameterLabelByIndex(index, labelIndex, label, size, retrieved);
}

ZIRK_RESULT ShadowEventDescription::getParameterLabelByID(ZIRK_QUORIN_PARAMETER_ID id, int labelIndex, char *label,
                                                          int size, int *retrieved)
{
    ZIRK_TRY(checkLabelBuffer(label, size));
    const int index = findParameter(id);
    return index < 0 ? ZIRK_ERR_NOT_FOUND : getParameterLabelByIndex(index, labelIndex, label, size, retrieved);
}

// --- User properties

ZIRK_RESULT ShadowEventDescription::getUserPropertyCount(int &count)
{
    count = mModel.mFloatUserProperties.count() + mModel.mStringUserProperties.count();
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventDescription::getUserPropertyByIndex(int index, ZIRK_QUORIN_USER_PROPERTY &property)
{
    const int floatCount = mModel.mFloatUserProperties.count();
    ZIRK_REQUIRE(index >= 0 && index < floatCount + mModel.mStringUserProperties.count(), ZIRK_ERR_BAD_ARGUMENT);
    if (index < floatCount)
    {
        const UserProperty<float> &found = mModel.mFloatUserProperties[index];
        property = {found.name.text(), ZIRK_QUORIN_USER_PROPERTY_TYPE_FLOAT, {}};
        property.value.floatvalue = found.value;
    }
    else
    {
        const UserProperty<String> &found = mModel.mStringUserProperties[index - floatCount];
        property = {found.name.text(), ZIRK_QUORIN_USER_PROPERTY_TYPE_STRING, {}};
        property.value.stringvalue = found.value.text();
    }
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventDescription::getUserProperty(const char *name, ZIRK_QUORIN_USER_PROPERTY &property)
{
    int count;
    getUserPropertyCount(count);
    for (int i = 0; i < count; ++i)
    {
        ZIRK_QUORIN_USER_PROPERTY each;
        ZIRK_TRY(getUserPropertyByIndex(i, each));
        if (std::strcmp(each.name, name) == 0)
        {
            property = each;
            return ZIRK_OK;
        }
    }
    return ZIRK_ERR_NOT_FOUND;
}
