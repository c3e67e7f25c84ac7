// Each SnapshotEntry says which property it changes, and to which value. The intensity says how far the property moves
// towards this value: 100 percent moves it all the way. Changes mark the property as dirty, and the next update pass
// calculates all dirty properties with all snapshots that play.
#include "playback/snapshot.h"
#include "dsp/decibels.h"
#include "model/curve.h"
#include "playback/instancefactory.h"
#include "runtime/firstfailure.h"

#include <cfloat>
#include <cmath>

// --- One snapshot.

SnapshotInstance::~SnapshotInstance()
{
    // The targets must be recalculated without this snapshot, and the manager's lists must not
    // keep a pointer to a destroyed instance.
    if (mIsActive)
        mManager.deactivate(*this);
    releaseProperties();
}

// Activation takes effect in two steps: the snapshot is queued here, and SnapshotManager::update
// sorts it in. If a step fails, mIsActive stays false, so a later call tries again.
ZIRK_RESULT SnapshotInstance::setActive(bool active)
{
    if (active == mIsActive)
        return ZIRK_OK;
    if (active)
    {
        // mIsActive is still false here, so a change that arrives through onPropertyChangedFloat
        // is only stored. Nothing is lost, because update() marks all targets when it takes the
        // snapshot out of the queue.
        ZIRK_TRY(resetProperty(PropertyIndex::Intensity));
        ZIRK_TRY(mManager.activate(*this));
    }
    else
        mManager.deactivate(*this);
    mIsActive = active;
    return ZIRK_OK;
}

ZIRK_RESULT SnapshotInstance::setIntensity(float percent)
{
    // The new value is stored in any case. An inactive snapshot needs no marking, because its
    // activation leads to a recalculation of its targets.
    if (std::exchange(mInstrumentIntensity, percent) != percent && mIsActive)
        mManager.markTargetsDirty(mModel);
    return ZIRK_OK;
}

ZIRK_RESULT SnapshotInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    if (index == PropertyIndex::Intensity)
    {
        if (std::exchange(mIntensityProperty, value) != value && mIsActive)
            mManager.markTargetsDirty(mModel);
        return ZIRK_OK;
    }
    // All other properties are values of entries that curves or modulators change.
    ZIRK_CHECK(index >= PropertyIndex::FirstGenericIndex);
    const auto existing = std::find_if(mAutomatedValues.begin(), mAutomatedValues.end(),
                                       [&](const AutomatedValue &automated) { return automated.index == index; });
    // A value is stored from its first change on; until then entryValue returns the authored one.
    // An index that the model doesn't know is ignored.
    if (existing != mAutomatedValues.end())
        existing->value = value;
    else if (mModel.findProperty(index))
        ZIRK_TRY(mAutomatedValues.pushBack({index, value}));
    // Marks the targets of all entries, not only of the changed one, and also if the value is the
    // same as before.
    if (mIsActive)
        mManager.markTargetsDirty(mModel);
    return ZIRK_OK;
}

float SnapshotInstance::entryValue(const SnapshotEntry &entry) const
{
    for (const AutomatedValue &automated : mAutomatedValues)
        if (automated.index == entry.index)
            return automated.value;
    return entry.value;
}

// --- All snapshots.

ZIRK_RESULT SnapshotManager::createSnapshotInstance(const SnapshotModel &model, PlayingEvent &event,
                                                    Owned<SnapshotInstance> *instance)
{
    auto created = make<SnapshotInstance>(*this, model, event);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    // On failure, `created` destroys the new instance and the caller's pointer stays as it was.
    ZIRK_TRY(event.instanceFactory().createPropertyInstances(*created));
    *instance = std::move(created);
    return ZIRK_OK;
}

SnapshotManager::Target SnapshotManager::getTarget(const PlaybackProperty &property)
{
    // The key contains the ID of the model, not the address of the owner, so an effect that
    // replaces another one is found under the same key.
    return {property.owner().model()->mID, property.propertyModel().mIndex};
}

ZIRK_RESULT SnapshotManager::addProperty(PlaybackProperty &property)
{
    // Replaces an existing entry: when a live update creates a new effect before it destroys the old one, the map still
    // contains the old effect's property.
    ZIRK_TRY(mTargets.forceInsert(getTarget(property), &property));
    property.mIsKnownToSnapshots = true;
    // Snapshots that already play must also affect a property that is added later.
    markPropertyDirty(property);
    return ZIRK_OK;
}

void SnapshotManager::removeProperty(PlaybackProperty &property)
{
    IntrusiveList<PlaybackProperty, InSnapshots>::unlink(&property);
    // The entry may already belong to the property that has replaced this one under the same key.
    // Then it must stay.
    if (auto position = mTargets.find(getTarget(property)); position.isValid() && position->value == &property)
        position.removeAndAdvance();
    property.mIsKnownToSnapshots = false;
}

void SnapshotManager::markPropertyDirty(PlaybackProperty &property)
{
    // A property can be in the list only once, however many snapshots or entries change it before
    // the next update.
    if (!IntrusiveList<PlaybackProperty, InSnapshots>::isLinked(&property))
        mDirtyProperties.pushBack(&property);
}

void SnapshotManager::markTargetsDirty(const SnapshotModel &model)
{
    // Targets that have no property in the map at present are skipped. addProperty marks them when
    // they appear.
    for (const SnapshotEntry &entry : model.mEntries)
        if (PlaybackProperty *property = mTargets.get({entry.target, entry.targetProperty}))
            markPropertyDirty(*property);
}

ZIRK_RESULT SnapshotManager::activate(SnapshotInstance &snapshot)
{
    return mNewSnapshots.pushBack(&snapshot);
}

void SnapshotManager::deactivate(SnapshotInstance &snapshot)
{
    // Works for both lists: the snapshot may still wait in mNewSnapshots or be in mSnapshots
    // already.
    IntrusiveList<SnapshotInstance>::unlink(&snapshot);
    markTargetsDirty(snapshot.snapshotModel());
}

void SnapshotManager::sortByPriority()
{
    mSnapshots.sort([](const SnapshotInstance &a, const SnapshotInstance &b)
                    { return a.snapshotModel().mPriority < b.snapshotModel().mPriority; });
}

ZIRK_RESULT SnapshotManager::update()
{
    // Sorts by the order of the starts. Compares the difference of the numbers, because they start at 0 again after
    // 2^32 starts.
    mNewSnapshots.sort([](const SnapshotInstance &a, const SnapshotInstance &b)
                       { return int32_t(a.event().startCounter() - b.event().startCounter()) < 0; });
    while (SnapshotInstance *snapshot = mNewSnapshots.first())
    {
        // A snapshot has only one list node, so it must leave the queue before it can enter
        // mSnapshots.
        IntrusiveList<SnapshotInstance>::unlink(snapshot);
        markTargetsDirty(snapshot->snapshotModel());
        auto position = mSnapshots.begin();
        // Goes past snapshots of equal priority, so that the later start is applied later. With
        // priorities 1, 3, 3 in the list, a new 3 goes to the end and a new 2 goes behind the 1.
        while (position != mSnapshots.end() &&
               (*position)->snapshotModel().mPriority <= snapshot->snapshotModel().mPriority)
            ++position;
        ZIRK_TRY(position == mSnapshots.end() ? mSnapshots.pushBack(snapshot)
                                              : mSnapshots.insertBefore(position, snapshot));
    }
    if (mDirtyProperties.isEmpty())
        return ZIRK_OK;

    // All dirty properties must be reset before the first blendIn, because the loop below goes
    // through the snapshots, not the properties, and builds up the results of many properties side
    // by side.
    for (PlaybackProperty *property : mDirtyProperties)
        reset(*property);
    FirstFailure result;
    for (const SnapshotInstance *snapshot : mSnapshots)
        for (const SnapshotEntry &entry : snapshot->snapshotModel().mEntries)
        {
            PlaybackProperty *property = mTargets.get({entry.target, entry.targetProperty});
            // Being in the list serves as the dirty flag. A property that isn't dirty wasn't
            // reset, so blending would apply the snapshot to it a second time.
            if (property && IntrusiveList<PlaybackProperty, InSnapshots>::isLinked(property))
                result.note(blendIn(*property, *snapshot, entry));
        }
    while (PlaybackProperty *property = mDirtyProperties.first())
    {
        IntrusiveList<PlaybackProperty, InSnapshots>::unlink(property);
        result.note(finishBlending(*property));
    }
    return result;
}

ZIRK_RESULT SnapshotManager::recalculateProperty(PlaybackProperty &property)
{
    const Target target = getTarget(property);
    reset(property);
    // Snapshots that still wait in mNewSnapshots don't count yet; the next update adds them and
    // marks their targets.
    for (const SnapshotInstance *snapshot : mSnapshots)
        if (const SnapshotEntry *entry = snapshot->snapshotModel().findProperty(target.owner, target.index))
            ZIRK_TRY(blendIn(property, *snapshot, *entry));
    // The value is now up to date, so the next update needn't calculate it again.
    IntrusiveList<PlaybackProperty, InSnapshots>::unlink(&property);
    return finishBlending(property);
}

// --- Blending. If a property has a mapping, its values are blended on the slider scale of the mapping (see
// MappingModel). Volumes are blended as linear factors, not in decibels.

namespace
{
float toLinear(const PlaybackProperty &property, float value)
{
    if (property.mapping())
        value = property.mapping()->transform(value);
    return decibelsToLinear(value);
}
float fromLinear(const PlaybackProperty &property, float factor)
{
    const float value = linearToDecibels(factor);
    return property.mapping() ? property.mapping()->inverseTransform(value) : value;
}
} // namespace

void SnapshotManager::reset(PlaybackProperty &property)
{
    // From here until finishBlending, mSnapshotValue is on the slider scale if there is a mapping.
    const float value = property.mValueWithoutSnapshots;
    property.mSnapshotValue = property.mapping() ? property.mapping()->inverseTransform(value) : value;
    property.mSnapshotGroup = {};
}

// Moves the property's value towards `target`: 100 percent moves the value all the way. With `scalesVolumes`, a volume
// moves towards its product with `target` instead.
static void moveTowards(PlaybackProperty &property, float target, float percent, bool scalesVolumes)
{
    // For example, a value of 2 with target 10 and 50 percent becomes 2 + 8 * 0.5 = 6.
    const float amount = percent * 0.01f;
    if (property.propertyModel().mType != PropertyType_Volume)
    {
        property.mSnapshotValue += (target - property.mSnapshotValue) * amount;
        return;
    }
    // For example, level 0.5 and target level 0.5 at 100 percent stay at 0.5, but with
    // `scalesVolumes` the target becomes 0.25. At 50 percent the result is then 0.375.
    const float level = toLinear(property, property.mSnapshotValue);
    const float targetLevel = toLinear(property, target) * (scalesVolumes ? level : 1);
    property.mSnapshotValue = fromLinear(property, level + (targetLevel - level) * amount);
}

void SnapshotManager::applyGroup(PlaybackProperty &property)
{
    // Emptying the group ensures that it is applied only once.
    const SnapshotGroup group = std::exchange(property.mSnapshotGroup, {});
    // The weight is 0 if there is no group or if all its snapshots have intensity 0. This also
    // prevents a division by 0.
    if (group.weight > 0)
    {
        // For example, targets 4 at 100 percent and 8 at 50 percent give 800 / 150 = 5.33, and the
        // value then moves there by the highest intensity, 100 percent.
        const float average = group.sum / group.weight;
        const bool isVolume = property.propertyModel().mType == PropertyType_Volume;
        moveTowards(property, isVolume ? fromLinear(property, average) : average, group.intensity, group.scalesVolumes);
    }
}

ZIRK_RESULT SnapshotManager::blendIn(PlaybackProperty &property, const SnapshotInstance &snapshot,
                                     const SnapshotEntry &entry)
{
    const SnapshotModel &model = snapshot.snapshotModel();
    ZIRK_ASSERT_TEXT(model.mBlendMethod == Resolution_Average || model.mBlendMethod == Resolution_Override, "0",
                     ZIRK_ERR_INTERNAL_FAULT);
    float target = snapshot.entryValue(entry);
    if (property.mapping())
        target = property.mapping()->inverseTransform(target);
    const float intensity = snapshot.effectiveIntensity();

    SnapshotGroup &group = property.mSnapshotGroup;
    if (model.mBlendMethod == Resolution_Override) // this snapshot isn't part of any group
    {
        // The pending group comes earlier in the order, so it must be applied before this snapshot
        // moves the result.
        applyGroup(property);
        moveTowards(property, target, intensity, model.mScalesVolumes);
        return ZIRK_OK;
    }
    // Snapshots arrive sorted by priority, so another priority means that the previous group is
    // complete.
    if (group.priority != model.mPriority)
    {
        applyGroup(property);
        group = {model.mPriority, model.mScalesVolumes};
    }
    const bool isVolume = property.propertyModel().mType == PropertyType_Volume;
    group.sum += (isVolume ? toLinear(property, target) : target) * intensity;
    group.weight += intensity;
    // The maximum, not the sum: two snapshots at 50 percent move the property halfway to their
    // average, not all the way.
    group.intensity = std::max(group.intensity, intensity);
    return ZIRK_OK;
}

ZIRK_RESULT SnapshotManager::finishBlending(PlaybackProperty &property)
{
    // No further snapshot follows that would complete the last group, so it is still pending here.
    applyGroup(property);
    const float value = property.mSnapshotValue;
    return property.setValue(property.mapping() ? property.mapping()->transform(value) : value, 0);
}
