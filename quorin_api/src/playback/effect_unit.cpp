#include "playback/effect_unit.h"
#include "dsp/dspi.h"
#include "playback/effect_sidechain.h"
#include "playback/playbackcore.h"
#include "zirk_quorin_common.h"
#include "zirk_units.h"

PluginEffectModel *UnitEffectInstance::plugin() const
{
    return modelAs<PluginEffectModel>(&mUnitModel);
}

bool UnitEffectInstance::isObjectPan() const
{
    const BuiltInEffectModel *builtIn = modelAs<BuiltInEffectModel>(&mUnitModel);
    return builtIn && builtIn->mDSPType == ZIRK_DSP_TYPE_OBJECTPAN;
}

ZIRK_RESULT UnitEffectInstance::createDSP()
{
    if (PluginEffectModel *effect = plugin())
    {
        effect->updatePluginHandle(mCore.mSystem); // finds the plugin if the host has registered it by now
        mIsStub = !effect->mPluginHandle;
    }
    if (const BuiltInEffectModel *builtIn = modelAs<BuiltInEffectModel>(&mUnitModel))
        ZIRK_TRY(createUnit(ZIRK_DSP_TYPE(builtIn->mDSPType)));
    else if (mIsStub)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EffectInstanceFactory", "createInternal",
                 "Creating stub DSP for plugin '%s'\n", plugin()->mPluginName.text());
        return createUnit(ZIRK_DSP_TYPE_MIXER); // replaces the missing plugin, and doesn't change the sound
    }
    else if (const ZIRK_RESULT result = mCore.mSystem->createDSPByPlugin(plugin()->mPluginHandle, &mDSP))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EffectInstanceFactory", "createInternal",
                 "Failed to create DSP for plugin '%s'\n", plugin()->mPluginName.text());
        return result;
    }
    return updateParameterValues();
}

ZIRK_RESULT UnitEffectInstance::connect()
{
    return mUnitModel.mIsSideChainEnabled ? connectToSideChains(*this, sideChainEffects()) : ZIRK_OK;
}

UnitEffectInstance::~UnitEffectInstance()
{
    if (mUnitModel.mIsSideChainEnabled)
        disconnectFromSideChains(*this, sideChainEffects());
}

ZIRK_RESULT UnitEffectInstance::applyModelChange(const EffectModel &oldModel)
{
    const DSPEffectModel &oldUnitModel = static_cast<const DSPEffectModel &>(oldModel);
    if (oldUnitModel.mIsSideChainEnabled && !mUnitModel.mIsSideChainEnabled)
        disconnectFromSideChains(*this, sideChainEffects());
    if (!oldUnitModel.mIsSideChainEnabled)
        ZIRK_TRY(connect());
    return mIsStub ? ZIRK_OK : updateParameterValues(&oldUnitModel);
}

// --- Parameters.

static bool isSameData(const EffectParameterValue &a, const EffectParameterValue &b)
{
    return a.mType == EffectParameterValue::Type::Data && b.mType == a.mType && a.mData.size() == b.mData.size() &&
           (a.mData.size() == 0 || std::memcmp(a.mData.data(), b.mData.data(), a.mData.size()) == 0);
}

// Sends all parameter values to the unit. `oldModel`: the version before a live update, or null. Data parameters that
// haven't changed are skipped, because a unit may need much time to process them.
ZIRK_RESULT UnitEffectInstance::updateParameterValues(const DSPEffectModel *oldModel)
{
    for (int i = 0; i < mUnitModel.getNumDSPParameters(); ++i)
    {
        EffectParameterValue *parameter = mUnitModel.getParameter(i);
        ZIRK_ASSERT_TEXT(parameter, "param", ZIRK_ERR_INTERNAL_FAULT);
        if (oldModel && i < oldModel->mParameters.count() && isSameData(*parameter, oldModel->mParameters[i]))
            continue;
        ZIRK_TRY(setParameter(i, *parameter));
    }
    return ZIRK_OK;
}

// A plugin may refuse a value, for example because the parameter is read-only. Logs only the first refusal.
ZIRK_RESULT UnitEffectInstance::ignoreRefusal(int index, ZIRK_RESULT result)
{
    if (result == ZIRK_OK || result == ZIRK_ERR_NOT_SUPPORTED)
        return ZIRK_OK;
    if (!plugin())
        return result;
    if (!std::exchange(mHasRefused, true))
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "UnitEffectInstance", "setParameter",
                 "Plugin '%s' refuses a value of parameter %d: %d\n", plugin()->mPluginName.text(), index, int(result));
    return ZIRK_OK;
}

// The unit calls this when it no longer needs the bytes of a data parameter that it got by reference.
static ZIRK_RESULT takeBackData(ZIRK_DSP *, ZIRK_DSP_CALLBACK_TYPE type, void *data)
{
    const auto *info = static_cast<const ZIRK_DSP_DATA_PARAMETER_INFO *>(data);
    if (type == ZIRK_DSP_CALLBACK_DATAPARAMETERRELEASE && info->index & DSPI::kDataByReference)
        EffectParameterData::takeBack(info->data);
    return ZIRK_OK;
}

ZIRK_RESULT UnitEffectInstance::setParameter(int index, EffectParameterValue &parameter)
{
    switch (parameter.mType)
    {
    case EffectParameterValue::Type::Float: // a property, which curves and modulators may change
        return resetProperty(PropertyIndex::FirstGenericIndex + uint32_t(index));
    case EffectParameterValue::Type::Int:
        return ignoreRefusal(index, mDSP->setParameterInt(index, parameter.mInt));
    case EffectParameterValue::Type::Bool:
        return ignoreRefusal(index, mDSP->setParameterBool(index, parameter.mBool));
    case EffectParameterValue::Type::Data:
        break;
    default:
        ZIRK_ASSERT_TEXT(false, "false", ZIRK_ERR_INTERNAL_FAULT);
    }
    const EffectParameterData &data = parameter.mData;
    if (parameter.mDataType < 0) // a record of the engine, such as 3D attributes: small enough to be copied
        return ignoreRefusal(index, mDSP->setParameterData(index, data.data(), data.size()));
    ZIRK_TRY(mDSP->setCallback(takeBackData));
    // lend() adds a reference for the unit. This must be done before the call, because the unit may release the
    // reference before the call returns.
    void *sharedData = data.lend();
    const ZIRK_RESULT result = mDSP->setParameterData(index | DSPI::kDataByReference, sharedData, data.size());
    if (result != ZIRK_OK && sharedData)
        EffectParameterData::takeBack(sharedData);
    return ignoreRefusal(index, result);
}

ZIRK_RESULT UnitEffectInstance::onOwnPropertyChanged(uint32_t index, float value)
{
    const int parameter = int(index - PropertyIndex::FirstGenericIndex);
    ZIRK_ASSERT_TEXT(parameter >= 0, "parameterIndex >= 0", ZIRK_ERR_INTERNAL_FAULT);
    if (mIsStub || parameter >= mUnitModel.getNumDSPParameters())
        return ZIRK_OK;
    return ignoreRefusal(parameter, mDSP->setParameterFloat(parameter, value));
}

void UnitEffectInstance::reportPluginToHost(bool created)
{
    if (!mContext.event || !plugin())
        return;
    ZIRK_QUORIN_PLUGIN_INSTANCE record = {plugin()->mPluginName.text(), mDSP};
    mContext.event->fireCallback(
        created ? ZIRK_QUORIN_EVENT_CALLBACK_PLUGINCREATED : ZIRK_QUORIN_EVENT_CALLBACK_PLUGINDESTROYED, &record);
}

// --- Levels. An object panner plays its sound as a 3D object of the device, and its own output is silent. So the level
// of its input is measured and multiplied with the gain of the object (linear_gain_additive).

uint32_t UnitEffectInstance::meteringUsersOfInput() const
{
    return isObjectPan() ? BusInput | Monitoring : BusInput;
}

ZIRK_RESULT UnitEffectInstance::getEffectMeteringInfo(ZIRK_DSP_METERING_INFO *info)
{
    if (!isObjectPan())
        return EffectInstance::getEffectMeteringInfo(info);
    ZIRK_TRY(mDSP->getMeteringInfo(info, nullptr));
    void *data;
    unsigned int length;
    ZIRK_TRY(mDSP->getParameterData(ZIRK_DSP_OBJECTPAN_OVERALL_GAIN, &data, &length, nullptr, 0));
    ZIRK_CHECK_TEXT(length == sizeof(ZIRK_DSP_PARAMETER_OVERALLGAIN), "size == sizeof(ZIRK_DSP_PARAMETER_OVERALLGAIN)");
    const float gain = static_cast<const ZIRK_DSP_PARAMETER_OVERALLGAIN *>(data)->linear_gain_additive;
    for (int i = 0; i < info->numchannels; ++i)
    {
        info->peaklevel[i] *= gain;
        info->rmslevel[i] *= gain;
    }
    return ZIRK_OK;
}
