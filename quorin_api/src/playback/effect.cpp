// What all kinds of effects have in common: the DSP unit, its wet and dry levels, and the parameters through which a
// unit exchanges data with the runtime, such as the event's 3D position. Plugins can have these "data parameters", too.
#include "playback/effect.h"
#include "core/threadsafe.h"
#include "dsp/decibels.h"
#include "dsp/dspi.h"
#include "model/registry.h"
#include "playback/effect_send.h"
#include "playback/effect_sidechain.h"
#include "playback/effect_unit.h"
#include "playback/instancefactory.h"
#include "playback/playbackcore.h"
#include "runtime/firstfailure.h"

#include <cmath>

static Owned<EffectInstance> makeEffect(PlaybackCore &core, EffectModel &model, const EffectContext &context)
{
    switch (model.mType)
    {
    case ModelType::BuiltInEffect:
    case ModelType::PluginEffect:
        return make<UnitEffectInstance>(core, static_cast<DSPEffectModel &>(model), context);
    case ModelType::SendEffect:
        return make<SendEffectInstance>(core, static_cast<SendEffectModel &>(model), context);
    case ModelType::SideChainEffect:
        return make<SideChainEffectInstance>(core, static_cast<SideChainEffectModel &>(model), context);
    default:
        return make<SpectralSideChainEffectInstance>(core, static_cast<SpectralSideChainEffectModel &>(model), context);
    }
}

ZIRK_RESULT EffectInstance::create(PlaybackCore &core, const Ref<EffectModel> &id, const EffectContext &context,
                                   Owned<EffectInstance> *effect)
{
    EffectModel *model = core.mLookup->get(id);
    ZIRK_ASSERT_TEXT(model, "effectModel", ZIRK_ERR_BAD_ARGUMENT);
    Owned<EffectInstance> created = makeEffect(core, *model, context);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(created->init());
    *effect = std::move(created);
    return ZIRK_OK;
}

ZIRK_RESULT EffectInstance::init()
{
    ZIRK_TRY(createDSP());
    ZIRK_TRY(findDataParameters());
    if (mContext.event && isPositionDependent())
        ZIRK_TRY(mContext.event->position().addEffect(*this, /*tellsNow*/ !mContext.event->isStopped()));
    ZIRK_TRY(instanceFactory().createPropertyInstances(*this));
    ZIRK_TRY(setSpeakerMode(mContext.speakerMode));
    ZIRK_TRY(mDSP->setBypass(mModel.mFlags & EffectModel::Bypassed));
    ZIRK_TRY(applyWetDryProperties());
    return connect(); // connects a send or sidechain to the buses or effects that get its signal
}

ZIRK_RESULT EffectInstance::setSpeakerMode(uint32_t speakerMode)
{
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE(speakerMode);
    if (mode == ZIRK_SPEAKERMODE_DEFAULT)
        ZIRK_TRY(mCore.mSystem->getSoftwareFormat(nullptr, &mode, nullptr));
    mDSP->setChannelFormat(0, 0, mode); // units with a fixed format refuse this, which is no error
    return ZIRK_OK;
}

EffectInstance::~EffectInstance()
{
    if (mContext.event && isPositionDependent())
        mContext.event->position().removeEffect(*this);
    releaseProperties();
    if (mDSP)
        mDSP->release();
}

ZIRK_RESULT EffectInstance::createUnit(ZIRK_DSP_TYPE type)
{
    return mCore.mSystem->createDSPByType(type, &mDSP);
}

ZIRK_RESULT EffectInstance::setAlwaysProcessed(bool always)
{
    // The mixer also processes a monitored unit if nobody hears its output.
    return callLocked(&DSPI::setMonitored, mDSP, always);
}

ZIRK_RESULT EffectInstance::findDataParameters()
{
    const struct
    {
        int dataType;
        int &index;
    } dataParameters[] = {{ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES, m3DAttributes},
                          {ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES_MULTI, mMulti3DAttributes},
                          {ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN, mOverallGain},
                          {ZIRK_DSP_PARAMETER_DATA_TYPE_ATTENUATION_RANGE, mAttenuationRange},
                          {ZIRK_DSP_PARAMETER_DATA_TYPE_FINITE_LENGTH, mFiniteLength}};
    int count;
    ZIRK_TRY(mDSP->getNumParameters(&count));
    for (int i = 0; i < count; ++i)
    {
        ZIRK_DSP_PARAMETER_DESC *description;
        ZIRK_TRY(mDSP->getParameterInfo(i, &description));
        for (const auto &each : dataParameters)
            if (description->type == ZIRK_DSP_PARAMETER_TYPE_DATA && each.index < 0 &&
                description->datadesc.datatype == each.dataType)
                each.index = i;
    }
    return ZIRK_OK;
}

// --- Properties.

DynamicArray<EffectInstance *> &EffectInstance::sideChainEffects() const
{
    return mContext.event ? mContext.event->sideChainEffects() : mCore.mSideChainEffects;
}

ZIRK_RESULT EffectInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    // If true, the effect has a wet and a dry level, and ignores the property Mix. If false, it only uses Mix.
    const bool hasSeparateLevels = mModel.mFlags & EffectModel::SeparateLevels;
    const float gain = decibelsToLinear(value);
    if (index == PropertyIndex::Mix)
    {
        const float wet = std::clamp(value * 0.01f, 0.0f, 1.0f), dry = 1 - wet;
        return hasSeparateLevels ? ZIRK_OK : setWetDryMix(&wet, &dry);
    }
    if (index == PropertyIndex::WetLevel)
        return hasSeparateLevels ? setWetDryMix(&gain, nullptr) : ZIRK_OK;
    if (index == PropertyIndex::DryLevel)
        return hasSeparateLevels ? setWetDryMix(nullptr, &gain) : ZIRK_OK;
    if (index == PropertyIndex::InputLevel)
    {
        mInputGain = gain;
        return setWetDryMix(nullptr, nullptr); // null: the wet and the dry level don't change
    }
    ZIRK_TRY(onOwnPropertyChanged(index, value));
    if (mContext.event && mOverallGain >= 0) // the unit reports how much it changes the loudness
        mContext.event->markAudibilityDirty();
    return ZIRK_OK;
}

ZIRK_RESULT EffectInstance::setWetDryMix(const float *wet, const float *dry)
{
    float currentWet, currentDry;
    ZIRK_TRY(mDSP->getWetDryMix(nullptr, &currentWet, &currentDry));
    currentWet = wet ? *wet : currentWet;
    // A unit whose output isn't heard needs no input, except with the flag KeepsRunning.
    const bool hasInput = currentWet != 0 || mModel.mFlags & EffectModel::KeepsRunning;
    return mDSP->setWetDryMix(hasInput ? mInputGain : 0, currentWet, dry ? *dry : currentDry);
}

// Uses reapplyProperty because a live update may change which levels apply, but not their values.
ZIRK_RESULT EffectInstance::applyWetDryProperties()
{
    FirstFailure result;
    if (mModel.mFlags & EffectModel::SeparateLevels)
    {
        result.note(reapplyProperty(PropertyIndex::WetLevel));
        result.note(reapplyProperty(PropertyIndex::DryLevel));
    }
    else
    {
        result.note(reapplyProperty(PropertyIndex::Mix));
    }
    result.note(reapplyProperty(PropertyIndex::InputLevel));
    return result;
}

// Only stores the state, because most effects are silent when the group of their bus is muted. Sends and sidechains
// override this function.
ZIRK_RESULT EffectInstance::setMuted(bool muted)
{
    mIsMuted = muted;
    return ZIRK_OK;
}

// --- Levels.

ZIRK_RESULT EffectInstance::setMetering(uint32_t changedUsers, uint32_t activeUsers)
{
    const uint32_t newUsers = (mMeterUsers & ~changedUsers) | activeUsers;
    return std::exchange(mMeterUsers, newUsers) == newUsers ? ZIRK_OK : applyMetering();
}

ZIRK_RESULT EffectInstance::applyMetering()
{
    const uint32_t inputUsers = meteringUsersOfInput();
    return mDSP->setMeteringEnabled(mMeterUsers & inputUsers, mMeterUsers & ~inputUsers || mCore.mMeterAll);
}

ZIRK_RESULT EffectInstance::getEffectMeteringInfo(ZIRK_DSP_METERING_INFO *info)
{
    return mDSP->getMeteringInfo(nullptr, info);
}

// Reads a data parameter. Returns null if the unit doesn't have the parameter, or if the unit returns too few bytes,
// which can happen with a faulty plugin.
template <class Record> static const Record *readRecord(ZIRK::DSP &unit, int index)
{
    void *data = nullptr;
    unsigned int length = 0;
    const bool wasRead = index >= 0 && unit.getParameterData(index, &data, &length, nullptr, 0) == ZIRK_OK;
    return wasRead && length >= sizeof(Record) ? static_cast<const Record *>(data) : nullptr;
}

void EffectInstance::accumulateOverallGain(float &gain, bool) const
{
    if (const auto *overall = readRecord<ZIRK_DSP_PARAMETER_OVERALLGAIN>(*mDSP, mOverallGain))
        gain = std::fma(overall->linear_gain, gain, overall->linear_gain_additive);
}

bool EffectInstance::isFinite() const
{
    const auto *length = readRecord<ZIRK_DSP_PARAMETER_FINITE_LENGTH>(*mDSP, mFiniteLength);
    return length && length->finite != 0;
}

// --- 3D position and attenuation.

ZIRK_RESULT EffectInstance::handleEventPositionChange(ZIRK_DSP_PARAMETER_3DATTRIBUTES &closest,
                                                      ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI &perListener)
{
    if (mMulti3DAttributes >= 0)
        ZIRK_TRY(mDSP->setParameterData(mMulti3DAttributes, &perListener, sizeof(perListener)));
    else if (m3DAttributes >= 0)
        ZIRK_TRY(mDSP->setParameterData(m3DAttributes, &closest, sizeof(closest)));
    if (mOverallGain >= 0)
        mContext.event->markAudibilityDirty();
    return ZIRK_OK;
}

ZIRK_RESULT EffectInstance::setAttenuationRange(float minimum, float maximum)
{
    ZIRK_DSP_PARAMETER_ATTENUATION_RANGE range = {minimum, maximum};
    return mAttenuationRange >= 0 ? mDSP->setParameterData(mAttenuationRange, &range, sizeof(range)) : ZIRK_OK;
}

ZIRK_RESULT EffectInstance::notifyPanStart()
{
    ZIRK_DSP_TYPE type;
    ZIRK_TRY(mDSP->getType(&type));
    if (type != ZIRK_DSP_TYPE_PAN)
        return ZIRK_OK;
    return callLocked(&DSPI::callEvent, mDSP, DSP_EVENT_PARAMETERS, nullptr, nullptr);
}
