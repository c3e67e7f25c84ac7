// The parameters of a unit. Setting or getting a parameter takes no lock and posts no command: it calls the unit's
// callback directly, on the thread of the caller.
#include "dsp/dspi.h"

#include "runtime/firstfailure.h"
#include "runtime/give.h"
#include "runtime/strings.h"

#include <algorithm>
#include <cmath>

// Data that the host has passed to the unit. The host gets it back when the unit is released.
struct DSPI::ParameterData
{
    ParameterData *mNext;
    ZIRK_DSP_DATA_PARAMETER_INFO mInfo;
};

ZIRK_RESULT DSPI::getNumParameters(int &count)
{
    count = mRegistration.mDescription ? mRegistration.mDescription->numparameters : 0;
    return ZIRK_OK;
}

static bool hasParameter(const DSPI &unit, int index)
{
    return unit.mRegistration.mDescription && index >= 0 && index < unit.mRegistration.mDescription->numparameters;
}

ZIRK_RESULT DSPI::getParameterInfo(int index, ZIRK_DSP_PARAMETER_DESC *&description)
{
    ZIRK_REQUIRE(hasParameter(*this, index), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mRegistration.mDescription->paramdesc, ZIRK_ERR_PLUGIN_OTHER);
    description = mRegistration.mDescription->paramdesc[index];
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getDataParameterIndex(int datatype, int *index)
{
    const ZIRK_DSP_DESCRIPTION *description = mRegistration.mDescription;
    const int count = description && description->paramdesc ? description->numparameters : 0;
    for (int i = 0; i < count; ++i)
    {
        const ZIRK_DSP_PARAMETER_DESC &parameter = *description->paramdesc[i];
        if (parameter.type != ZIRK_DSP_PARAMETER_TYPE_DATA || int(parameter.datadesc.datatype) != datatype)
            continue;
        give(index, i);
        return ZIRK_OK;
    }
    give(index, -1);
    return ZIRK_ERR_BAD_ARGUMENT;
}

// Finds the description of a parameter, which must have the type `type`. If the unit has no parameter descriptions,
// `*parameter` stays null.
static ZIRK_RESULT findParameter(const DSPI &unit, int index, ZIRK_DSP_PARAMETER_TYPE type,
                                 const ZIRK_DSP_PARAMETER_DESC **parameter)
{
    if (!unit.mRegistration.mDescription->paramdesc)
        return ZIRK_OK;
    *parameter = unit.mRegistration.mDescription->paramdesc[index];
    return (*parameter)->type == type ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
}

static ZIRK_RESULT limitToRange(const ZIRK_DSP_PARAMETER_DESC &parameter, float &value)
{
    ZIRK_TRY(std::isfinite(value) ? ZIRK_OK : ZIRK_ERR_BAD_FLOAT);
    value = std::max(parameter.floatdesc.min, std::min(parameter.floatdesc.max, value));
    return ZIRK_OK;
}
static ZIRK_RESULT limitToRange(const ZIRK_DSP_PARAMETER_DESC &parameter, int &value)
{
    value = std::max(parameter.intdesc.min, std::min(parameter.intdesc.max, value));
    return ZIRK_OK;
}
static ZIRK_RESULT limitToRange(const ZIRK_DSP_PARAMETER_DESC &, bool &)
{
    return ZIRK_OK;
}

// The common part of the setters for float, int and bool. `callback` is the field of the description with the unit's
// callback.
template <class Value, class Callback>
static ZIRK_RESULT writeValue(DSPI &unit, int index, ZIRK_DSP_PARAMETER_TYPE type,
                              Callback ZIRK_DSP_DESCRIPTION::*callback, Value value)
{
    ZIRK_REQUIRE(hasParameter(unit, index), ZIRK_ERR_BAD_ARGUMENT);
    const Callback setParameter = unit.mRegistration.mDescription->*callback;
    ZIRK_REQUIRE(setParameter, ZIRK_ERR_NOT_SUPPORTED);
    const ZIRK_DSP_PARAMETER_DESC *parameter = nullptr;
    ZIRK_REQUIRE(findParameter(unit, index, type, &parameter) == ZIRK_OK, ZIRK_ERR_BAD_ARGUMENT);
    if (parameter)
        ZIRK_REQUIRE(limitToRange(*parameter, value) == ZIRK_OK, ZIRK_ERR_BAD_FLOAT);
    ZIRK_TRY(setParameter(&unit.mState, index, value));
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::setParameterFloat(int index, float value)
{
    return writeValue(*this, index, ZIRK_DSP_PARAMETER_TYPE_FLOAT, &ZIRK_DSP_DESCRIPTION::setparameterfloat, value);
}

ZIRK_RESULT DSPI::setParameterInt(int index, int value)
{
    return writeValue(*this, index, ZIRK_DSP_PARAMETER_TYPE_INT, &ZIRK_DSP_DESCRIPTION::setparameterint, value);
}

ZIRK_RESULT DSPI::setParameterBool(int index, bool value)
{
    return writeValue(*this, index, ZIRK_DSP_PARAMETER_TYPE_BOOL, &ZIRK_DSP_DESCRIPTION::setparameterbool, value);
}

// Converts the attributes between right-handed and left-handed axes.
static void mirror(ZIRK_3D_ATTRIBUTES &attributes)
{
    for (ZIRK_VECTOR *vector : {&attributes.position, &attributes.velocity, &attributes.forward, &attributes.up})
        vector->z = -vector->z;
}

// Tells the host's callback that the unit no longer needs the data, so that the host can free it.
static ZIRK_RESULT returnDataToHost(DSPI &unit, ZIRK_DSP_DATA_PARAMETER_INFO info)
{
    const ZIRK_DSP_CALLBACK callback = unit.mCallback;
    if (!callback)
        return ZIRK_OK;
    ZIRK_TRY(unit.mSystem->enterUserCallback(false));
    const ZIRK_RESULT result =
        callback(reinterpret_cast<ZIRK_DSP *>(&unit), ZIRK_DSP_CALLBACK_DATAPARAMETERRELEASE, &info);
    ZIRK_TRY(unit.mSystem->leaveUserCallback());
    ZIRK_TRY(result);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::setParameterData(int givenIndex, void *data, uint32_t length)
{
    const int index = givenIndex & ~kDataByReference; // only returnDataToHost() needs this bit
    ZIRK_ASSERT_TEXT(hasParameter(*this, index), "index >= 0 && index < mDescription.mDescription->numparameters",
                     ZIRK_ERR_BAD_ARGUMENT);
    const ZIRK_DSP_DESCRIPTION &description = *mRegistration.mDescription;
    const ZIRK_DSP_PARAMETER_DESC *parameter = nullptr;
    ZIRK_ASSERT_TEXT(findParameter(*this, index, ZIRK_DSP_PARAMETER_TYPE_DATA, &parameter) == ZIRK_OK && parameter,
                     "mDescription.mDescription->paramdesc[index]->type == ZIRK_DSP_PARAMETER_TYPE_DATA",
                     ZIRK_ERR_BAD_ARGUMENT);
    const int type = parameter->datadesc.datatype;
    if (type == ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN || type == ZIRK_DSP_PARAMETER_DATA_TYPE_FFT ||
        type == ZIRK_DSP_PARAMETER_DATA_TYPE_FINITE_LENGTH)
        return ZIRK_OK; // the host can only read such parameters
    ZIRK_ASSERT_TEXT(description.setparameterdata, "mDescription.mDescription->setparameterdata",
                     ZIRK_ERR_NOT_SUPPORTED);
    const bool isBuiltIn = mRegistration.mType != 0;
    if (!data && !(type == ZIRK_DSP_PARAMETER_DATA_TYPE_USER && isBuiltIn))
        return ZIRK_OK;

    union
    {
        ZIRK_DSP_PARAMETER_3DATTRIBUTES single;
        ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI multi;
    } mirrored;
    void *dataForUnit = data;
    if (mSystem->mInitFlags & ZIRK_INIT_3D_RIGHTHANDED && description.sdkversion >= kFirstLeftHandedVersion)
    {
        if (type == ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES)
        {
            ZIRK_ASSERT(length == sizeof(ZIRK_DSP_PARAMETER_3DATTRIBUTES), ZIRK_ERR_BAD_ARGUMENT);
            mirrored.single = *static_cast<ZIRK_DSP_PARAMETER_3DATTRIBUTES *>(data);
            mirror(mirrored.single.relative);
            mirror(mirrored.single.absolute);
            dataForUnit = &mirrored;
        }
        else if (type == ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES_MULTI)
        {
            ZIRK_ASSERT(length == sizeof(ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI), ZIRK_ERR_BAD_ARGUMENT);
            ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI &attributes = mirrored.multi;
            attributes = *static_cast<ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI *>(data);
            ZIRK_ASSERT(attributes.numlisteners >= 0, ZIRK_ERR_BAD_ARGUMENT); // 0: no listener hears the sound
            ZIRK_ASSERT(attributes.numlisteners <= ZIRK_MAX_LISTENERS, ZIRK_ERR_BAD_ARGUMENT);
            mirror(attributes.absolute);
            std::for_each_n(attributes.relative, attributes.numlisteners, mirror);
            dataForUnit = &mirrored;
        }
    }
    ZIRK_TRY(description.setparameterdata(&mState, index, dataForUnit, length));
    if (type != ZIRK_DSP_PARAMETER_DATA_TYPE_USER)
        return ZIRK_OK;

    const ZIRK_DSP_DATA_PARAMETER_INFO info = {data, length, givenIndex};
    if (mRegistration.mType == ZIRK_DSP_TYPE_LOUDNESS_METER || mRegistration.mType == ZIRK_DSP_TYPE_CONVOLUTIONREVERB)
        return returnDataToHost(*this, info); // these units have copied the data, so the host gets it back immediately
    Owned<ParameterData> entry = make<ParameterData>(ParameterData{nullptr, info});
    ZIRK_ASSERT_TEXT(entry, "_memory", ZIRK_ERR_NO_MEMORY);
    entry->mNext = mParameterDataList.load(std::memory_order_relaxed);
    while (!mParameterDataList.compare_exchange_weak(entry->mNext, entry.get(), std::memory_order_release,
                                                     std::memory_order_relaxed))
        ;
    entry.release();
    return ZIRK_OK;
}

// Continues even if the host's callback fails for a part of the data.
ZIRK_RESULT DSPI::returnParameterData()
{
    FirstFailure first;
    Owned<ParameterData> next(mParameterDataList.exchange(nullptr, std::memory_order_acquire));
    while (const Owned<ParameterData> entry = std::move(next))
    {
        next.reset(entry->mNext);
        first.note(returnDataToHost(*this, entry->mInfo));
    }
    return first;
}

// The common part of all getters. `get` calls the unit's callback. The argument of `get` is a buffer for the value as
// text, or null if no text is needed. `isSupported` tells whether the unit has such a callback.
template <class Get>
static ZIRK_RESULT readParameter(DSPI &unit, int index, ZIRK_DSP_PARAMETER_TYPE type, bool isSupported, char *valuestr,
                                 int valuestrlen, Get get)
{
    ZIRK_REQUIRE(hasParameter(unit, index), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(isSupported, ZIRK_ERR_NOT_SUPPORTED);
    const ZIRK_DSP_PARAMETER_DESC *parameter = nullptr;
    ZIRK_REQUIRE(findParameter(unit, index, type, &parameter) == ZIRK_OK, ZIRK_ERR_BAD_ARGUMENT);
    char text[ZIRK_DSP_VALUESTR_LENGTH] = {};
    // Plugins always get a buffer, because some write to it without a check.
    ZIRK_TRY(get(valuestr || !unit.mRegistration.mConstruct ? text : nullptr));
    text[sizeof text - 1] = 0;
    if (valuestr)
        ZIRK_strcpy_safe(valuestr, text, valuestrlen);
    return ZIRK_OK;
}

// The common part of the getters for float, int and bool. `callback` is the field of the description with the unit's
// callback.
template <class Value, class Callback>
static ZIRK_RESULT readValue(DSPI &unit, int index, ZIRK_DSP_PARAMETER_TYPE type,
                             Callback ZIRK_DSP_DESCRIPTION::*callback, Value *value, char *valuestr, int valuestrlen)
{
    Value current = {};
    const ZIRK_DSP_DESCRIPTION *description = unit.mRegistration.mDescription;
    const ZIRK_RESULT result =
        readParameter(unit, index, type, description && description->*callback, valuestr, valuestrlen,
                      [&](char *text) { return (description->*callback)(&unit.mState, index, &current, text); });
    if (result == ZIRK_OK && value)
        *value = current;
    return result;
}

ZIRK_RESULT DSPI::getParameterFloat(int index, float *value, char *valuestr, int valuestrlen)
{
    return readValue(*this, index, ZIRK_DSP_PARAMETER_TYPE_FLOAT, &ZIRK_DSP_DESCRIPTION::getparameterfloat, value,
                     valuestr, valuestrlen);
}

ZIRK_RESULT DSPI::getParameterInt(int index, int *value, char *valuestr, int valuestrlen)
{
    return readValue(*this, index, ZIRK_DSP_PARAMETER_TYPE_INT, &ZIRK_DSP_DESCRIPTION::getparameterint, value, valuestr,
                     valuestrlen);
}

ZIRK_RESULT DSPI::getParameterBool(int index, bool *value, char *valuestr, int valuestrlen)
{
    return readValue(*this, index, ZIRK_DSP_PARAMETER_TYPE_BOOL, &ZIRK_DSP_DESCRIPTION::getparameterbool, value,
                     valuestr, valuestrlen);
}

ZIRK_RESULT DSPI::getParameterData(int index, void **data, uint32_t *length, char *valuestr, int valuestrlen)
{
    void *readData = nullptr;
    uint32_t readLength = 0;
    const ZIRK_DSP_DESCRIPTION *description = mRegistration.mDescription;
    const ZIRK_RESULT result = readParameter(
        *this, index, ZIRK_DSP_PARAMETER_TYPE_DATA, description && description->getparameterdata, valuestr, valuestrlen,
        [&](char *text) { return description->getparameterdata(&mState, index, &readData, &readLength, text); });
    if (result == ZIRK_OK && data)
        *data = readData;
    if (result == ZIRK_OK && length)
        *length = readLength;
    return result;
}
