// Conversion steps for the mixer, the events and the parameters of old banks. `old.bank.mModels` are the models of the
// bank that is being converted, and `old.models` those of all loaded banks. `old.eachUnconverted` visits the models of
// the bank, except for those that were already converted with another bank.
#include "manager/bankfixups.h"
#include "manager/oldbank.h"
#include "model/effect.h"
#include "model/vca.h"
#include "runtime/debug.h"
#include "runtime/formatarg.h"
#include "zirk_dsp.h"
#include "zirk_units.h"

#include <cmath>

namespace
{
// Adds an ID to a sorted list, unless the list has it already.
template <class Kind> ZIRK_RESULT addOnce(DynamicArray<Ref<Kind>> &ids, const ZIRK_GUID &id)
{
    const auto position = std::lower_bound(ids.begin(), ids.end(), id, isBefore);
    if (position == ids.end() || *position != id)
        ZIRK_TRY(ids.insertAt(int(position - ids.begin()), id));
    return ZIRK_OK;
}

// Finds the event to which a track belongs: follows the outputs from track to track up to the event's master track.
class TrackOwners
{
public:
    explicit TrackOwners(const OldBank &old) : mOld(old) {}

    // Call this for all events before the first call of addTrack.
    ZIRK_RESULT addEvent(EventModel &event)
    {
        const MasterBusModel *masterTrack = mOld.bank.mModels.find(event.mMasterTrack);
        ZIRK_ASSERT(masterTrack, ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(mEventsByTrack.insert(event.mMasterTrack, &event));
        return ZIRK_OK;
    }
    // Adds the track, and all tracks between it and the master track, to the mTrackBuses of its event.
    ZIRK_RESULT addTrack(const BusModel &firstTrack)
    {
        if (firstTrack.isGlobal())
            return ZIRK_OK;
        // Each visited track is marked with this number. So followOutput notices if the outputs lead in a ring.
        const uint32_t walkNumber = mOld.models.beginWalk();
        const BusModel *track = &firstTrack;
        while (!mEventsByTrack.contains(track->mID))
            ZIRK_TRY(followOutput(&track, walkNumber));
        EventModel *event = mEventsByTrack.get(track->mID);
        for (track = &firstTrack; !mEventsByTrack.contains(track->mID);
             track = mOld.bank.mModels.find(track->mOutput.bus))
        {
            ZIRK_TRY(mEventsByTrack.insert(track->mID, event));
            ZIRK_TRY(addOnce(event->mTrackBuses, track->mID));
        }
        return ZIRK_OK;
    }

private:
    // Replaces `track` by the track into which it plays. Fails if that track is missing or was visited already.
    ZIRK_RESULT followOutput(const BusModel **track, uint32_t walkNumber) const
    {
        BusModel *parentTrack = mOld.bank.mModels.find((*track)->mOutput.bus);
        if ((*track)->mType == ModelType::MasterBus)
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "BuildHelper", "addTrackToEvent",
                     "Couldn't find the parent event for master track %s in bank %s\n", IDText((*track)->mID).text,
                     IDText(mOld.bank.mID).text);
        else if (!parentTrack)
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "BuildHelper", "addTrackToEvent",
                     "Couldn't find output %s for track %s in bank %s\n", IDText((*track)->mOutput.bus).text,
                     IDText((*track)->mID).text, IDText(mOld.bank.mID).text);
        ZIRK_ASSERT_TEXT((*track)->mType != ModelType::MasterBus, "track->modelType() != ModelType::MasterBus",
                         ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT(parentTrack, ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT_TEXT(parentTrack->mLastWalk != walkNumber, "tracks lead in a ring", ZIRK_ERR_INTERNAL_FAULT);
        parentTrack->mLastWalk = walkNumber;
        *track = parentTrack;
        return ZIRK_OK;
    }

    const OldBank &mOld;
    Map<ZIRK_GUID, EventModel *> mEventsByTrack; // the event to which a track belongs, by the track's ID
};

// Returns the ID for the seek modulator that createSeekModulators creates for a parameter. The same parameter always
// leads to the same ID, so all banks with this parameter share one modulator.
ZIRK_GUID calculateSeekModulatorID(const ZIRK_GUID &parameter)
{
    static constexpr ZIRK_GUID kIDMask = {0xA8F00CC0, 0x1169, 0x4FA2, {0x8A, 0x79, 0x73, 0xD6, 0x55, 0x1A, 0x10, 0xCA}};
    ZIRK_GUID id = parameter;
    id.Data1 ^= kIDMask.Data1;
    id.Data2 ^= kIDMask.Data2;
    id.Data3 ^= kIDMask.Data3;
    for (size_t i = 0; i < std::size(id.Data4); ++i)
        id.Data4[i] ^= kIDMask.Data4[i];
    return id;
}
} // namespace

namespace BankStep
{
// --- The mixer and effects

// Bypasses all loudness meters. This saves time, and doesn't change the sound.
ZIRK_RESULT bypassLoudnessMeters(const OldBank &old)
{
    return old.eachUnconverted<BuiltInEffectModel>(
        [](BuiltInEffectModel &effect)
        {
            if (effect.mDSPType == ZIRK_DSP_TYPE_LOUDNESS_METER)
                effect.mFlags |= EffectModel::Bypassed;
        });
}

// Copies the speaker mode of each effect's output into the bus of the effect. Old banks only store this mode in the
// effect.
ZIRK_RESULT moveSpeakerModes(const OldBank &old)
{
    return old.eachUnconverted<InputBusModel, GroupBusModel, ReturnBusModel, MasterBusModel>(
        [&](BusModel &bus) { return copySpeakerModes(bus, old.models); });
}

// Adds each VCA to the lists of the buses and tracks (mixer strips) that it controls. Old banks only store the
// opposite: a list of strips in each VCA. A VCA and its strips may be in different banks, so the VCAs of all loaded
// banks are visited.
ZIRK_RESULT linkVCAs(const OldBank &old)
{
    ZIRK_RESULT result = ZIRK_OK;
    old.models.each<VCAModel>(
        [&](const VCAModel &vca)
        {
            for (const Ref<MixerStripModel> &id : vca.mStrips)
                if (MixerStripModel *strip = old.models.find(id); strip && result == ZIRK_OK)
                    result = addOnce(strip->mVCAs, vca.mID);
        });
    return result;
}

// Sets mIsSideChainEnabled, which old banks don't store. In an old bank, the first 32 bits of a sidechain parameter
// say whether the effect uses its sidechain input.
ZIRK_RESULT enableSideChainInputs(const OldBank &old)
{
    return old.eachUnconverted<BuiltInEffectModel, PluginEffectModel>(
        [](DSPEffectModel &effect)
        {
            for (const EffectParameterValue &parameter : effect.mParameters)
            {
                uint32_t isEnabled = 0;
                if (parameter.mType == EffectParameterValue::Type::Data &&
                    parameter.mDataType == ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN &&
                    parameter.mData.size() >= sizeof(isEnabled))
                    std::memcpy(&isEnabled, parameter.mData.data(), sizeof(isEnabled));
                effect.mIsSideChainEnabled |= isEnabled != 0;
            }
        });
}

// Stores which effect measures the level of an event: the object panner on its master track, if there is one. A panner
// after the fader has precedence over one before it.
ZIRK_RESULT setMeteringEffects(const OldBank &old)
{
    const auto findObjectPanner = [&](const DynamicArray<Ref<EffectModel>> &effects)
    {
        for (int i = 0; i < effects.count(); ++i)
        {
            const auto *effect = modelAs<BuiltInEffectModel>(old.bank.mModels.find(effects[i]));
            if (effect && effect->mDSPType == ZIRK_DSP_TYPE_OBJECTPAN)
                return i;
        }
        return -1;
    };
    return old.eachUnconverted<MasterBusModel>(
        [&](MasterBusModel &bus)
        {
            if (bus.isGlobal())
                return;
            // mMeteringEffect counts through the effects before the fader, and then through those after it.
            const int postFaderIndex = findObjectPanner(bus.mPostFaderEffects);
            bus.mMeteringEffect = postFaderIndex >= 0 ? bus.mPreFaderEffects.count() + postFaderIndex
                                                      : findObjectPanner(bus.mPreFaderEffects);
        });
}

// --- Events

// Sets the flag TopLevel, which old banks don't store. Events without this flag are nested: only other events play
// them.
ZIRK_RESULT markTopLevelEvents(const OldBank &old)
{
    return old.eachUnconverted<EventModel>(
        [&](EventModel &event) { event.mFlags |= event.isNested(old.models) ? 0 : uint32_t(EventModel::TopLevel); });
}

// Sets the flag DoesNotEnd, which old banks don't store. In old banks, exactly those events that have a snapshot don't
// end with their timeline.
ZIRK_RESULT markSnapshotEvents(const OldBank &old)
{
    return old.eachUnconverted<EventModel>([](EventModel &event)
                                           { event.mFlags |= event.mSnapshot ? uint32_t(EventModel::DoesNotEnd) : 0; });
}

// Fills the mTrackBuses of each event, which old banks don't store.
ZIRK_RESULT assignTracksToEvents(const OldBank &old)
{
    TrackOwners owners(old);
    for (EventModel *event : old.bank.mModels.all<EventModel>())
        ZIRK_TRY(owners.addEvent(*event));
    return old.eachUnconverted<GroupBusModel, ReturnBusModel>([&](const BusModel &bus)
                                                              { return owners.addTrack(bus); });
}

// Sets the minimum and maximum distance of each event to those of the panners on its master track.
ZIRK_RESULT setEventDistances(const OldBank &old)
{
    return old.eachUnconverted<EventModel>(
        [&](EventModel &event) -> ZIRK_RESULT
        {
            const MasterBusModel *masterTrack = old.models.get(event.mMasterTrack);
            ZIRK_ASSERT_TEXT(masterTrack, "masterTrack != 0", ZIRK_ERR_INTERNAL_FAULT);
            float minDistance = INFINITY, maxDistance = 0;
            for (const auto *effects : {&masterTrack->mPreFaderEffects, &masterTrack->mPostFaderEffects})
                for (const Ref<EffectModel> &id : *effects)
                {
                    EffectModel *effect = old.models.get(id);
                    ZIRK_ASSERT_TEXT(effect, "effect != 0", ZIRK_ERR_INTERNAL_FAULT);
                    auto *unit = modelAs<BuiltInEffectModel>(effect);
                    const bool isPanner = unit && unit->mDSPType == ZIRK_DSP_TYPE_PAN; // false for an object panner
                    if (!isPanner && !(unit && unit->mDSPType == ZIRK_DSP_TYPE_OBJECTPAN))
                        continue;
                    const EffectParameterValue *blendParam = unit->getParameter(ZIRK_DSP_PAN_3D_PAN_BLEND);
                    ZIRK_ASSERT(blendParam || !isPanner, ZIRK_ERR_INTERNAL_FAULT);
                    if (isPanner && !(blendParam->mFloat > 0)) // the panner ignores the position in the 3D world
                        continue;
                    const EffectParameterValue *minDistanceParam = unit->getParameter(
                        isPanner ? int(ZIRK_DSP_PAN_3D_MIN_DISTANCE) : int(ZIRK_DSP_OBJECTPAN_3D_MIN_DISTANCE));
                    const EffectParameterValue *maxDistanceParam = unit->getParameter(
                        isPanner ? int(ZIRK_DSP_PAN_3D_MAX_DISTANCE) : int(ZIRK_DSP_OBJECTPAN_3D_MAX_DISTANCE));
                    ZIRK_ASSERT(minDistanceParam, ZIRK_ERR_INTERNAL_FAULT);
                    ZIRK_ASSERT(maxDistanceParam, ZIRK_ERR_INTERNAL_FAULT);
                    minDistance = std::min(minDistance, minDistanceParam->mFloat);
                    maxDistance = std::max(maxDistance, maxDistanceParam->mFloat);
                }
            event.mMinimumDistance = minDistance == INFINITY ? 0 : minDistance;
            event.mMaximumDistance = maxDistance;
            return ZIRK_OK;
        });
}

// --- Parameters

// Sets the flag ReadOnly, which old banks don't store. The host can't set a parameter that the runtime computes (mKind
// isn't 0) or that a curve changes.
ZIRK_RESULT markReadOnlyParameters(const OldBank &old)
{
    return old.eachUnconverted<ParameterModel>(
        [](ParameterModel &parameter)
        {
            if (parameter.mKind || parameter.hasValueAutomation())
                parameter.mFlags |= ParameterModel::ReadOnly;
        });
}

// Removes from each event the parameter layouts whose parameter doesn't exist.
ZIRK_RESULT removeEmptyLayouts(const OldBank &old)
{
    return old.eachUnconverted<EventModel>(
        [&](EventModel &event) -> ZIRK_RESULT
        {
            // The next step, calculateParameterIDs, fills mParameterIds if it is empty.
            const bool hasParameterIds = event.mParameterIds.count() == event.mParameterLayouts.count();
            int keptCount = 0;
            for (int i = 0; i < event.mParameterLayouts.count(); ++i)
            {
                const ParameterLayoutModel *layout = old.models.get(event.mParameterLayouts[i]);
                if (!layout || !old.models.find(layout->mParameter))
                    continue;
                event.mParameterLayouts[keptCount] = event.mParameterLayouts[i];
                if (hasParameterIds)
                    event.mParameterIds[keptCount] = event.mParameterIds[i];
                ++keptCount;
            }
            if (hasParameterIds)
                ZIRK_TRY(event.mParameterIds.resize(keptCount));
            ZIRK_TRY(event.mParameterLayouts.resize(keptCount));
            return ZIRK_OK;
        });
}

// Fills the mParameterIds of each event, which some old banks don't store: the IDs with which the host sets parameters.
ZIRK_RESULT calculateParameterIDs(const OldBank &old)
{
    return old.eachUnconverted<EventModel>(
        [&](EventModel &event) -> ZIRK_RESULT
        {
            if (!event.mParameterIds.isEmpty())
                return ZIRK_OK;
            ZIRK_TRY(event.mParameterIds.reserve(event.mParameterLayouts.count()));
            // An earlier step, removeEmptyLayouts, has removed all layouts without a parameter.
            for (const Ref<ParameterLayoutModel> &id : event.mParameterLayouts)
                ZIRK_TRY(event.mParameterIds.pushBack(
                    old.models.find(old.models.find(id)->mParameter)->calculatePublicID()));
            return ZIRK_OK;
        });
}

// Converts parameter ranges to conditions. In old banks, a parameter layout stores for which values of the parameter
// each instrument plays. In newer banks, the instrument itself has a condition for this.
ZIRK_RESULT moveRangesIntoConditions(const OldBank &old)
{
    return old.eachUnconverted<ParameterLayoutModel>(
        [&](ParameterLayoutModel &layout) -> ZIRK_RESULT
        {
            for (const ParameterLayoutModel::LegacyRegion &region : layout.mLegacyRegions)
                if (InstrumentModel *instrument = old.findUnconverted(region.instrument))
                    ZIRK_TRY(instrument->mConditions.addParameterCondition(layout.mParameter, region.start, region.end,
                                                                           region.isEndInclusive));
            return layout.mLegacyRegions.clear();
        });
}

// Sets the flag Labeled, which old banks don't store.
ZIRK_RESULT markLabeledParameters(const OldBank &old)
{
    return old.eachUnconverted<ParameterModel>(
        [](ParameterModel &parameter)
        { parameter.mFlags |= parameter.mLabels.isEmpty() ? 0 : uint32_t(ParameterModel::Labeled); });
}

// Creates a modulator for each parameter that has a seek speed, which says how fast the parameter's value may change.
// In old banks, the parameter itself limits this speed. In newer banks, the modulator does. It is added to each bank
// that contains the parameter.
ZIRK_RESULT createSeekModulators(const OldBank &old)
{
    DynamicArray<ModelBase *> &modulators = old.bank.mModels.mLists[int(ModelType::Modulator)];
    for (ParameterModel *parameter : old.bank.mModels.all<ParameterModel>())
    {
        const bool hasSeparateSpeeds = parameter->mFlags & ParameterModel::SeparateSeekSpeeds;
        const float speedUp = parameter->mSeekSpeed; // for rising values
        const float speedDown = hasSeparateSpeeds ? parameter->mSeekSpeedDown : speedUp;
        const Ref<ModulatorModel> id = calculateSeekModulatorID(parameter->mID);
        if ((speedUp == 0 && speedDown == 0) || old.bank.mModels.find(id))
            continue;
        const auto hasSmallerID = [](const ModelBase *model, const ZIRK_GUID &other)
        { return isBefore(model->mID, other); };
        const int position =
            int(std::lower_bound(modulators.begin(), modulators.end(), id, hasSmallerID) - modulators.begin());
        if (ModulatorModel *existing = old.models.find(id))
        {
            ZIRK_TRY(modulators.insertAt(position, existing));
            ++existing->mBankCount;
            continue;
        }
        PropertyModel *valueProperty;
        ZIRK_TRY(parameter->findOrCreateProperty(PropertyIndex::Value, &valueProperty));
        const MappingModel *mapping = findMapping(old, *valueProperty);
        const float range = mapping ? mapping->outputRange() : 0;
        Owned<SeekModulatorModel> modulator = make<SeekModulatorModel>();
        ZIRK_ASSERT_TEXT(modulator, "_memory", ZIRK_ERR_NO_MEMORY);
        modulator->mID = id;
        modulator->mTarget = parameter->mID;
        modulator->mTargetProperty = PropertyIndex::Value;
        modulator->mTimeBase = ModulatorModel::TimeBase::MixerClock;
        modulator->mSeekOptions = hasSeparateSpeeds ? uint32_t(SeekModulatorModel::SeparateSpeeds) : 0;
        // The modulator's speeds are fractions of the property's range per second.
        modulator->mSeekSpeed = range > 0 ? speedUp / range : speedUp;
        modulator->mSeekSpeedDown = range > 0 ? speedDown / range : speedDown;
        ZIRK_TRY(valueProperty->mModulators.pushBack(id));
        ZIRK_TRY(modulators.ensureCapacity(modulators.count() + 1)); // so that the insertion below can't fail
        ModelBase *model = modulator.get();
        ZIRK_TRY(old.models.add(std::move(modulator)));
        ZIRK_TRY(modulators.insertAt(position, model));
    }
    return ZIRK_OK;
}
} // namespace BankStep
