// Parameters of units: limits, types and errors, and 3D attributes for hosts with right-handed coordinates.
#include "support/graph_rig.h"
#include "support/log_capture.h"

#include <cstring>

namespace
{
// The probe is a unit with a parameter of each type. ProbeValues contains the values that were set most recently.
struct ProbeValues
{
    float floatValue = 0.0f;
    int intValue = 0;
    int dataCalls = 0; // how often a data parameter was set
    ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI data = {};
} gProbe;

// The indices of the probe's parameters.
enum
{
    kFloat,
    kInt,
    kBool,
    kOverallGain,
    k3DAttributes,
    k3DAttributesOfAllListeners,
    kParameterCount
};

// Returns the description of the probe. `sdkversion` is the version with which the plugin was built.
const ZIRK_DSP_DESCRIPTION *describeProbe(unsigned int sdkversion = ZIRK_DSP_SDK_VERSION)
{
    static ZIRK_DSP_PARAMETER_DESC parameters[kParameterCount] = {};
    static ZIRK_DSP_PARAMETER_DESC *parameterPointers[kParameterCount];
    for (int i = 0; i < kParameterCount; ++i)
        parameterPointers[i] = &parameters[i];
    parameters[kFloat] = {ZIRK_DSP_PARAMETER_TYPE_FLOAT, "Float"};
    parameters[kFloat].floatdesc = {-1.0f, 10.0f, 0.0f, {}};
    parameters[kInt] = {ZIRK_DSP_PARAMETER_TYPE_INT, "Int"};
    parameters[kInt].intdesc = {-5, 5, 0, false, nullptr};
    parameters[kBool] = {ZIRK_DSP_PARAMETER_TYPE_BOOL, "Bool"};
    const int dataTypes[] = {ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN, ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES,
                             ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES_MULTI};
    for (int i = kOverallGain; i < kParameterCount; ++i)
    {
        parameters[i] = {ZIRK_DSP_PARAMETER_TYPE_DATA, "Data"};
        parameters[i].datadesc.datatype = decltype(parameters[i].datadesc.datatype)(dataTypes[i - kOverallGain]);
    }
    static ZIRK_DSP_DESCRIPTION probe;
    probe = GraphRig::describe("probe");
    probe.sdkversion = sdkversion;
    probe.numparameters = kParameterCount;
    probe.paramdesc = parameterPointers;
    probe.setparameterfloat = [](ZIRK_DSP_STATE *, int, float value)
    {
        gProbe.floatValue = value;
        return ZIRK_OK;
    };
    probe.setparameterint = [](ZIRK_DSP_STATE *, int, int value)
    {
        gProbe.intValue = value;
        return ZIRK_OK;
    };
    probe.setparameterdata = [](ZIRK_DSP_STATE *, int, void *data, unsigned int length)
    {
        ++gProbe.dataCalls;
        std::memcpy(&gProbe.data, data, std::min<size_t>(length, sizeof gProbe.data));
        return ZIRK_OK;
    };
    probe.getparameterfloat = [](ZIRK_DSP_STATE *, int, float *value, char *text)
    {
        *value = gProbe.floatValue;
        if (text)
            std::memset(text, 'x', ZIRK_DSP_VALUESTR_LENGTH); // like a careless plugin: without a terminator
        return ZIRK_OK;
    };
    return &probe;
}
} // namespace

TEST(Parameter, IsClampedToItsRange)
{
    GraphRig rig;
    DSPI *unit = rig.unit(describeProbe());
    for (const auto &[valueToSet, expected] : {std::pair{3.0f, 3.0f}, {1e9f, 10.0f}, {-7.0f, -1.0f}})
    {
        EXPECT_EQ(unit->setParameterFloat(kFloat, valueToSet), ZIRK_OK);
        EXPECT_EQ(gProbe.floatValue, expected);
    }
    EXPECT_EQ(unit->setParameterFloat(kFloat, NAN), ZIRK_ERR_BAD_FLOAT);
    EXPECT_EQ(unit->setParameterFloat(kFloat, INFINITY), ZIRK_ERR_BAD_FLOAT);
    EXPECT_EQ(unit->setParameterInt(kInt, -100), ZIRK_OK);
    EXPECT_EQ(gProbe.intValue, -5);
    char text[4] = {};
    float value = 0.0f;
    EXPECT_EQ(unit->getParameterFloat(kFloat, &value, text, sizeof text), ZIRK_OK);
    EXPECT_STREQ(text, "xxx"); // cut to the size of the buffer, with a terminator
}

TEST(Parameter, RefusesUnknownIndicesAndWrongTypes)
{
    GraphRig rig;
    LogCapture log;
    DSPI *unit = rig.unit(describeProbe()), *withoutParameters = rig.effect();
    for (int index : {-1, int(kParameterCount), INT32_MAX})
        EXPECT_EQ(unit->setParameterFloat(index, 0.0f), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(unit->setParameterInt(kFloat, 0), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(unit->setParameterBool(kBool, true), ZIRK_ERR_NOT_SUPPORTED);
    EXPECT_EQ(unit->setParameterData(kFloat, nullptr, 0), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(log.contains(
        "assertion: 'mDescription.mDescription->paramdesc[index]->type == ZIRK_DSP_PARAMETER_TYPE_DATA' failed"));
    EXPECT_EQ(withoutParameters->setParameterData(0, nullptr, 0), ZIRK_ERR_BAD_ARGUMENT);
    int index = 7;
    EXPECT_EQ(withoutParameters->getDataParameterIndex(ZIRK_DSP_PARAMETER_DATA_TYPE_FFT, &index),
              ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(index, -1);
    EXPECT_EQ(unit->getDataParameterIndex(ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES, &index), ZIRK_OK);
    EXPECT_EQ(index, k3DAttributes);
}

TEST(Parameter, Mirrors3DDataForRightHandedHosts)
{
    ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI data = {};
    data.absolute.forward.z = 1.0f;
    for (ZIRK_3D_ATTRIBUTES &listener : data.relative)
        listener.position.z = 2.0f;
    struct Case
    {
        uint32_t flags;
        unsigned int sdkversion;
        float expectedZ;
    };
    // Plugins that were built with an SDK version below 109 get the data in the host's own axes.
    for (const Case &host :
         {Case{0, 110, 1.0f}, {ZIRK_INIT_3D_RIGHTHANDED, 109, -1.0f}, {ZIRK_INIT_3D_RIGHTHANDED, 108, 1.0f}})
    {
        GraphRig rig(64, ZIRK_SPEAKERMODE_STEREO, host.flags);
        DSPI *unit = rig.unit(describeProbe(host.sdkversion));
        data.numlisteners = 2;
        EXPECT_EQ(unit->setParameterData(k3DAttributesOfAllListeners, &data, sizeof data), ZIRK_OK);
        EXPECT_EQ(gProbe.data.absolute.forward.z, host.expectedZ);
        EXPECT_EQ(gProbe.data.relative[1].position.z, 2.0f * host.expectedZ);
        EXPECT_EQ(gProbe.data.relative[2].position.z, 2.0f) << "listeners that aren't used stay as they are";
    }
    EXPECT_EQ(data.absolute.forward.z, 1.0f) << "the host's own record must not change";

    GraphRig rig(64, ZIRK_SPEAKERMODE_STEREO, ZIRK_INIT_3D_RIGHTHANDED);
    DSPI *unit = rig.unit(describeProbe());
    gProbe.dataCalls = 0;
    for (int listenerCount : {-1, ZIRK_MAX_LISTENERS + 1, INT32_MAX})
    {
        data.numlisteners = listenerCount;
        EXPECT_EQ(unit->setParameterData(k3DAttributesOfAllListeners, &data, sizeof data), ZIRK_ERR_BAD_ARGUMENT)
            << listenerCount;
    }
    data.numlisteners = 0;
    EXPECT_EQ(unit->setParameterData(k3DAttributesOfAllListeners, &data, sizeof data), ZIRK_OK)
        << "no listener is valid, too";
    gProbe.dataCalls = 0;
    EXPECT_EQ(unit->setParameterData(k3DAttributes, &data, 95), ZIRK_ERR_BAD_ARGUMENT); // one byte too short
    EXPECT_EQ(unit->setParameterData(kOverallGain, &data, 8), ZIRK_OK) << "read only: nothing happens";
    EXPECT_EQ(gProbe.dataCalls, 0);
}
