// Conversion steps for the instruments and modulators of old banks. `old.eachUnconverted`, `eachInstrument` and
// `eachEnvelope` visit models of the bank that is being converted, `old.models.each` those of all loaded banks.
#include "manager/oldbank.h"
#include "model/effect.h"
#include "model/timeline.h"
#include "runtime/debug.h"
#include "runtime/firstfailure.h"

namespace
{
// Maps IDs to models. An ID may have several models.
class ModelMultiMap
{
public:
    struct Entry
    {
        ZIRK_GUID id;
        ModelBase *model;
    };

    ZIRK_RESULT add(const ZIRK_GUID &id, ModelBase &model) { return mEntries.pushBack({id, &model}); }
    void sort() { std::sort(mEntries.begin(), mEntries.end(), Order()); } // call this before the first search
    std::span<const Entry> find(const ZIRK_GUID &id) const
    {
        const auto [first, end] = std::equal_range(mEntries.begin(), mEntries.end(), Entry{id, nullptr}, Order());
        return {first, end};
    }

private:
    struct Order
    {
        bool operator()(const Entry &a, const Entry &b) const { return isBefore(a.id, b.id); }
    };
    DynamicArray<Entry> mEntries;
};

// Finds the property that the modulator changes. Fails if this property is missing.
ZIRK_RESULT findTargetProperty(const OldBank &old, const ModulatorModel &modulator, const PropertyModel **property)
{
    const PropertyOwner *targetPropertyOwner = old.models.get(modulator.mTarget);
    ZIRK_ASSERT(targetPropertyOwner, ZIRK_ERR_INTERNAL_FAULT);
    const PropertyModel *targetProperty = targetPropertyOwner->findProperty(modulator.mTargetProperty);
    ZIRK_ASSERT(targetProperty, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT_TEXT(targetProperty->mType <= PropertyType_Volume, "false", ZIRK_ERR_INTERNAL_FAULT);
    *property = targetProperty;
    return ZIRK_OK;
}
} // namespace

namespace BankStep
{
// --- Instruments

// Copies the loading mode of each waveform from an instrument that plays the waveform. Old banks only store this mode
// in the instruments. An instrument and its waveform may be in different banks, so the instruments of all loaded banks
// are visited.
ZIRK_RESULT moveLoadingModes(const OldBank &old)
{
    old.models.each<WaveformInstrumentModel>(
        [&](const WaveformInstrumentModel &instrument)
        {
            WaveformResourceModel *waveform = old.models.find(instrument.mWaveform);
            if (waveform && waveform->mLoadingMode == WaveformLoadingMode::Undefined)
                waveform->mLoadingMode = instrument.mOldLoadingMode;
        });
    return ZIRK_OK;
}

// Calculates mAutoPitchAtMinimum, which old banks don't store. With auto-pitch, the playback speed of an instrument
// depends on a parameter. In old banks, the speed is proportional to the parameter's value, and is 1 at
// mAutoPitchReference. Newer banks also store the speed at the parameter's minimum.
ZIRK_RESULT setAutoPitchAtMinimum(const OldBank &old)
{
    return old.eachInstrument(
        [&](InstrumentModel &instrument)
        {
            const ParameterModel *parameter = old.models.find(instrument.mAutoPitchParameter);
            if (parameter && parameter->mMinimum > 0 && instrument.mAutoPitchReference > 0)
                instrument.mAutoPitchAtMinimum = parameter->mMinimum / instrument.mAutoPitchReference;
        });
}

// Lets time-locked instruments loop until the end of their clip on the timeline. In old banks, they always do.
ZIRK_RESULT loopTimeLockedInstruments(const OldBank &old)
{
    const auto loopEndlessly = [&](const DynamicArray<TriggerRecord> &clips)
    {
        for (const TriggerRecord &clip : clips)
            if (InstrumentModel *instrument = old.findUnconverted(clip.instrument))
                instrument->mLoopCount = InstrumentModel::kEndless;
    };
    return old.eachUnconverted<TimelineModel>(
        [&](const TimelineModel &timeline)
        {
            loopEndlessly(timeline.timeLocked());
            for (const TransitionRegion &region : timeline.mTransitionRegions)
                if (region.mTimeline.mLength)
                    loopEndlessly(region.mTimeline.timeLocked());
        });
}

// Adds mVolume, the instrument's own volume, to each point of the curves that automate the instrument's volume. In old
// banks, the points don't include mVolume.
ZIRK_RESULT addVolumesToCurves(const OldBank &old)
{
    // The curves that replace a controller's own curve during transitions. They are found by the controller's ID.
    ModelMultiMap curveOverrides;
    ZIRK_TRY(old.eachUnconverted<TimelineModel>(
        [&](const TimelineModel &timeline) -> ZIRK_RESULT
        {
            for (const TransitionRegion &region : timeline.mTransitionRegions)
                for (const CurveOverride &automation : region.mTimeline.mAutomations)
                    if (CurveModel *curve = old.findUnconverted(automation.curve))
                        ZIRK_TRY(curveOverrides.add(automation.controller, *curve));
            return ZIRK_OK;
        }));
    curveOverrides.sort();

    // Adds the instrument's volume to the first curve of `property`, and to the curves that replace this curve in
    // transitions.
    const auto addOwnVolumeToCurves = [&](const InstrumentModel &instrument,
                                          const PropertyModel &property) -> ZIRK_RESULT
    {
        const MappingModel *mapping = old.models.get(property.mMapping);
        ZIRK_ASSERT(mapping, ZIRK_ERR_INTERNAL_FAULT);
        const ControllerModel *controller = old.models.get(property.mAutomations[0]);
        ZIRK_ASSERT(controller, ZIRK_ERR_INTERNAL_FAULT);
        CurveModel *curve = old.models.get(controller->mCurve);
        ZIRK_ASSERT(curve, ZIRK_ERR_INTERNAL_FAULT);
        const auto addVolumeToPoints = [&](CurveModel &target)
        {
            for (CurvePoint &point : target.mPoints)
                point.value = mapping->inverseTransform(mapping->transform(point.value) + instrument.mVolume);
        };
        if (old.needsConversion(*curve))
            addVolumeToPoints(*curve);
        for (const ModelMultiMap::Entry &entry : curveOverrides.find(controller->mID))
            addVolumeToPoints(static_cast<CurveModel &>(*entry.model));
        return ZIRK_OK;
    };
    return old.eachInstrument(
        [&](InstrumentModel &instrument) -> ZIRK_RESULT
        {
            const PropertyModel *volume = instrument.findProperty(PropertyIndex::Volume);
            const bool isAutomated = volume && !volume->mAutomations.isEmpty();
            const bool isModulated = volume && !volume->mModulators.isEmpty();
            if (isAutomated)
                ZIRK_TRY(addOwnVolumeToCurves(instrument, *volume));
            // The old runtime applied mVolume twice. In banks since version 56, it did so for all instruments. In older
            // banks, it did so only for instruments whose volume has modulators but no automation.
            if (old.bank.mFileVersion >= 56 || (!isAutomated && isModulated))
                instrument.mVolume += instrument.mVolume;
            return ZIRK_OK;
        });
}

// Sets the flag CutAtStop of playlists with an endless entry, which don't end by themselves. In old banks, such a
// playlist always ends immediately when it is stopped. In newer banks, it would fade out without this flag.
ZIRK_RESULT setCutFlagOfEndlessPlaylists(const OldBank &old)
{
    return old.eachUnconverted<MultiInstrumentModel, ScattererInstrumentModel>(
        [&](PlaylistInstrumentModel &playlist)
        {
            const auto isEndless = [&](const PlaylistEntry &entry)
            {
                const InstrumentModel *instrument = old.models.get(entry.instrument);
                return instrument && instrument->mLoopCount == InstrumentModel::kEndless;
            };
            if (std::any_of(playlist.mEntries.begin(), playlist.mEntries.end(), isEndless))
                playlist.mFlags |= InstrumentModel::CutAtStop;
        });
}

// Removes the properties with the indices 5, 6 and 7. In old banks, these are properties that no longer exist. Today,
// the indices stand for Azimuth, Elevation and Distance.
ZIRK_RESULT removeOldProperties(const OldBank &old)
{
    return old.eachUnconverted<EventInstrumentModel, WaveformInstrumentModel, ScattererInstrumentModel,
                               ProgrammerInstrumentModel, EffectInstrumentModel>(
        [](InstrumentModel &instrument) -> ZIRK_RESULT
        {
            for (uint32_t index : {5, 6, 7})
                ZIRK_TRY(instrument.removeProperty(index));
            return ZIRK_OK;
        });
}

// Removes the curves of the properties that removeOldProperties has removed. An event with such a curve can't start.
ZIRK_RESULT removeOldCurves(const OldBank &old)
{
    return old.eachUnconverted<ParameterLayoutModel, TimelineModel>(
        [&](auto &input) -> ZIRK_RESULT
        {
            for (int i = input.mControllers.count() - 1; i >= 0; --i)
            {
                const ControllerModel *curve = old.models.find(input.mControllers[i]);
                const PropertyOwner *target = curve ? old.models.find(curve->mTarget) : nullptr;
                if (target && !target->findProperty(curve->mPropertyIndex))
                    ZIRK_TRY(input.mControllers.removeAt(i));
            }
            return ZIRK_OK;
        });
}

// --- Modulators

// Links sidechains (SideChainEffectModel) directly to their envelope followers (SideChainModulatorModel). An envelope
// follower is a modulator that follows the level of a sidechain. In old banks, the sidechain and the follower both
// refer to a placeholder effect, which does nothing but store the follower's attack and release times. In newer banks,
// the follower stores these times itself. The sidechain and the follower may be in different banks.
ZIRK_RESULT replacePlaceholderEffects(const OldBank &old)
{
    ZIRK_TRY(old.eachUnconverted<ModulatorModel>(
        [&](ModulatorModel &model) -> ZIRK_RESULT
        {
            if (model.mKind != ModulatorModel::Kind::SideChain)
                return ZIRK_OK;
            auto &follower = static_cast<SideChainModulatorModel &>(model);
            auto *effect = modelAs<BuiltInEffectModel>(old.models.get(follower.mSourceEffect));
            ZIRK_ASSERT(effect, ZIRK_ERR_INTERNAL_FAULT);
            ZIRK_ASSERT_TEXT(effect->mDSPType == ZIRK_DSP_TYPE_UNKNOWN, "effect->DSPType() == ZIRK_DSP_TYPE_UNKNOWN",
                             ZIRK_ERR_INTERNAL_FAULT);
            const EffectParameterValue *attack = effect->getParameter(0);
            const EffectParameterValue *release = effect->getParameter(1);
            ZIRK_ASSERT_TEXT(attack && release, "effect->getParameter(parameterIndex[i])", ZIRK_ERR_INTERNAL_FAULT);
            follower.mAttackTime = attack->mFloat;
            follower.mReleaseTime = release->mFloat;
            return ZIRK_OK;
        }));

    FirstFailure result;
    ModelMultiMap followers; // by the ID of their placeholder effect
    old.models.each<ModulatorModel>(
        [&](ModulatorModel &model)
        {
            if (model.mKind != ModulatorModel::Kind::SideChain)
                return;
            if (const Ref<EffectModel> &effect = static_cast<SideChainModulatorModel &>(model).mSourceEffect)
                result.note(followers.add(effect, model));
        });
    followers.sort();
    old.models.each<SideChainEffectModel>(
        [&](SideChainEffectModel &sideChain)
        {
            // A target that is a placeholder is replaced by its followers. All other targets stay in the list.
            int keptTargetCount = 0;
            for (int i = 0; i < sideChain.mTargets.count(); ++i)
            {
                const Ref<EffectModel> target = sideChain.mTargets[i];
                const std::span<const ModelMultiMap::Entry> targetFollowers = followers.find(target);
                for (const ModelMultiMap::Entry &entry : targetFollowers)
                    result.note(sideChain.mModulators.pushBack(entry.model->mID));
                if (targetFollowers.empty())
                    sideChain.mTargets[keptTargetCount++] = target;
            }
            result.note(sideChain.mTargets.resize(keptTargetCount));
        });
    return result;
}

// Converts the amounts of modulators to the units of newer banks. The amount says how far the modulator changes its
// target property.
//
// If the property is a volume, old banks store slider positions: the levels of an envelope, or the lowest volume that a
// random modulator or an envelope follower can set. Newer banks store decibels (ValueMode::Mapped). There, an amount is
// positive, for example 12 if the modulator lowers the volume by up to 12 dB.
//
// For other properties, the amounts and levels remain slider positions (ValueMode::SliderScale). Only the amount of a
// random modulator changes: it was half of the random range, and becomes the whole range.
ZIRK_RESULT convertModulationAmounts(const OldBank &old)
{
    return old.eachUnconverted<ModulatorModel>(
        [&](ModulatorModel &model) -> ZIRK_RESULT
        {
            const PropertyModel *property;
            ZIRK_TRY(findTargetProperty(old, model, &property));
            const bool isVolume = property->mType == PropertyType_Volume;
            const MappingModel *mapping = findMapping(old, *property);
            const auto toPropertyValue = [&](float sliderPosition)
            { return mapping ? mapping->transform(sliderPosition) : sliderPosition; };
            model.mValueMode = isVolume ? ModulatorModel::ValueMode::Mapped : ModulatorModel::ValueMode::SliderScale;
            if (model.mKind == ModulatorModel::Kind::AHDSR)
            {
                auto &envelope = static_cast<AHDSRModulatorModel &>(model);
                for (float *level : {&envelope.mInitialValue, &envelope.mPeakValue, &envelope.mSustainValue})
                    *level = isVolume ? toPropertyValue(*level) : *level;
            }
            else if (model.mKind == ModulatorModel::Kind::Random)
            {
                auto &random = static_cast<RandomModulatorModel &>(model);
                random.mAmount = isVolume ? -toPropertyValue(random.mOldMinimum) : 2 * random.mOldAmount;
            }
            else
            {
                ZIRK_ASSERT_TEXT(model.mKind == ModulatorModel::Kind::SideChain, "false", ZIRK_ERR_INTERNAL_FAULT);
                auto &follower = static_cast<SideChainModulatorModel &>(model);
                follower.mAmount = isVolume ? -toPropertyValue(follower.mOldAmount) : follower.mOldAmount;
            }
            return ZIRK_OK;
        });
}

// Makes all segments of envelopes straight lines. Old banks have no curved segments.
ZIRK_RESULT makeEnvelopesLinear(const OldBank &old)
{
    return old.eachEnvelope(
        [](AHDSRModulatorModel &envelope)
        {
            envelope.mAttackShape = envelope.mDecayShape = envelope.mReleaseShape = 0;
            envelope.updateCurveWarps(); // applies the new shapes
        });
}

// Lets all envelopes that change a volume end in silence. In old banks, they always do.
ZIRK_RESULT setEnvelopeFinalValues(const OldBank &old)
{
    constexpr float kFinalDb = -80; // silence
    return old.eachEnvelope(
        [&](AHDSRModulatorModel &envelope) -> ZIRK_RESULT
        {
            const PropertyModel *property;
            ZIRK_TRY(findTargetProperty(old, envelope, &property));
            const bool usesSlider = envelope.mValueMode == ModulatorModel::ValueMode::SliderScale;
            const MappingModel *mapping = usesSlider ? findMapping(old, *property) : nullptr;
            if (property->mType == PropertyType_Volume)
                envelope.mFinalValue = mapping ? mapping->inverseTransform(kFinalDb) : kFinalDb;
            return ZIRK_OK;
        });
}

// Old banks store the times of envelopes in seconds.
ZIRK_RESULT convertEnvelopeTimesToMs(const OldBank &old)
{
    return old.eachEnvelope(
        [](AHDSRModulatorModel &envelope)
        {
            for (float *time :
                 {&envelope.mAttackTime, &envelope.mHoldTime, &envelope.mDecayTime, &envelope.mReleaseTime})
                *time *= 1000;
        });
}
} // namespace BankStep
