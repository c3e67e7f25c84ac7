// The exported methods of DSP. Functions for parameters and getters of single values take no lock.
#include "system/api/call.h"

#include "channel/channelcontroli.h"

using namespace ZIRK;

// Switches a unit on or off for the host. While a channel or group is paused, the head of its chain must stay inactive.
// If the host wants to activate this head during the pause, the function does nothing.
static ZIRK_RESULT setActiveByHost(DSPI &unit, bool active)
{
    ChannelControlI *const owner = unit.mOwner;
    bool paused = false;
    if (active && owner && owner->mDSPHead == &unit && owner->getPaused(paused) == ZIRK_OK && paused)
        return ZIRK_OK;
    return unit.setActive(active);
}

// clang-format off
ZIRK_RESULT DSP::release() { return call<&DSPI::releaseByHost>(this); }
ZIRK_RESULT DSP::getSystemObject(System **system) { return callUnlocked<getMember<&DSPI::mSystem>>(this, system); }

ZIRK_RESULT DSP::addInput(DSP *input, DSPConnection **connection, ZIRK_DSPCONNECTION_TYPE type)
{ return call<&DSPI::addInput>(this, input, connection, type); }
ZIRK_RESULT DSP::addInputPreallocated(DSP *input, DSPConnection **connection)
{ return call<&DSPI::addInput>(this, input, connection, hidden(ZIRK_DSPCONNECTION_TYPE_PREALLOCATED)); }
ZIRK_RESULT DSP::disconnectFrom(DSP *target, DSPConnection *connection)
{ return call<&DSPI::disconnectFrom>(this, target, connection, hidden(ZIRK_DSPCONNECTION_TYPE_MAX)); }
ZIRK_RESULT DSP::disconnectAll(bool inputs, bool outputs) { return call<&DSPI::disconnectAll>(this, inputs, outputs); }
ZIRK_RESULT DSP::getNumInputs(int *numinputs) { return call<&DSPI::getNumInputs>(this, numinputs); }
ZIRK_RESULT DSP::getNumOutputs(int *numoutputs) { return call<&DSPI::getNumOutputs>(this, numoutputs); }
ZIRK_RESULT DSP::getInput(int index, DSP **input, DSPConnection **inputconnection)
{ return call<&DSPI::getInput>(this, index, input, inputconnection, hidden(false)); }
ZIRK_RESULT DSP::getOutput(int index, DSP **output, DSPConnection **outputconnection)
{ return call<&DSPI::getOutput>(this, index, output, outputconnection, hidden(false)); }

ZIRK_RESULT DSP::setActive(bool active) { return call<setActiveByHost>(this, active); }
ZIRK_RESULT DSP::getActive(bool *active) { return callUnlocked<&DSPI::getFlag<DSP_ACTIVE_USER>>(this, active); }
ZIRK_RESULT DSP::setBypass(bool bypass) { return call<&DSPI::setBypass>(this, bypass); }
ZIRK_RESULT DSP::getBypass(bool *bypass) { return callUnlocked<&DSPI::getFlag<DSP_BYPASS>>(this, bypass); }
ZIRK_RESULT DSP::setWetDryMix(float prewet, float postwet, float dry)
{ return call<&DSPI::setWetDryMix>(this, prewet, postwet, dry); }
ZIRK_RESULT DSP::getWetDryMix(float *prewet, float *postwet, float *dry)
{ return call<&DSPI::getWetDryMix>(this, prewet, postwet, dry); }
ZIRK_RESULT DSP::setChannelFormat(unsigned int channelmask, int numchannels, ZIRK_SPEAKERMODE source_speakermode)
{ return call<&DSPI::setChannelFormat>(this, channelmask, numchannels, source_speakermode); }
ZIRK_RESULT DSP::getChannelFormat(unsigned int *channelmask, int *numchannels, ZIRK_SPEAKERMODE *source_speakermode)
{ return call<&DSPI::getChannelFormat>(this, channelmask, numchannels, source_speakermode); }
ZIRK_RESULT DSP::getOutputChannelFormat(unsigned int inmask, int inchannels, ZIRK_SPEAKERMODE inspeakermode,
                                        unsigned int *outmask, int *outchannels, ZIRK_SPEAKERMODE *outspeakermode)
{ return call<&DSPI::getOutputChannelFormat>(this, inmask, inchannels, inspeakermode, outmask, outchannels,
                                             outspeakermode); }
ZIRK_RESULT DSP::reset() { return call<&DSPI::resetByHost>(this); }
ZIRK_RESULT DSP::setCallback(ZIRK_DSP_CALLBACK callback) { return call<setMember<&DSPI::mCallback>>(this, callback); }

ZIRK_RESULT DSP::setParameterFloat(int index, float value)
{ return callUnlocked<&DSPI::setParameterFloat>(this, index, value); }
ZIRK_RESULT DSP::setParameterInt(int index, int value)
{ return callUnlocked<&DSPI::setParameterInt>(this, index, value); }
ZIRK_RESULT DSP::setParameterBool(int index, bool value)
{ return callUnlocked<&DSPI::setParameterBool>(this, index, value); }
ZIRK_RESULT DSP::setParameterData(int index, void *data, unsigned int length)
{ return callUnlocked<&DSPI::setParameterData>(this, index, data, length); }
ZIRK_RESULT DSP::getParameterFloat(int index, float *value, char *valuestr, int valuestrlen)
{ return callUnlocked<&DSPI::getParameterFloat>(this, index, value, hidden(valuestr), valuestrlen); }
ZIRK_RESULT DSP::getParameterInt(int index, int *value, char *valuestr, int valuestrlen)
{ return callUnlocked<&DSPI::getParameterInt>(this, index, value, hidden(valuestr), valuestrlen); }
ZIRK_RESULT DSP::getParameterBool(int index, bool *value, char *valuestr, int valuestrlen)
{ return callUnlocked<&DSPI::getParameterBool>(this, index, value, hidden(valuestr), valuestrlen); }
ZIRK_RESULT DSP::getParameterData(int index, void **data, unsigned int *length, char *valuestr, int valuestrlen)
{ return callUnlocked<&DSPI::getParameterData>(this, index, data, length, hidden(valuestr), valuestrlen); }
ZIRK_RESULT DSP::getNumParameters(int *numparams) { return callUnlocked<&DSPI::getNumParameters>(this, numparams); }
ZIRK_RESULT DSP::getParameterInfo(int index, ZIRK_DSP_PARAMETER_DESC **desc)
{ return callUnlocked<&DSPI::getParameterInfo>(this, index, desc); }
ZIRK_RESULT DSP::getDataParameterIndex(int datatype, int *index)
{ return callUnlocked<&DSPI::getDataParameterIndex>(this, datatype, index); }
ZIRK_RESULT DSP::showConfigDialog(void *hwnd, bool show) { return call<&DSPI::showConfigDialog>(this, hwnd, show); }

ZIRK_RESULT DSP::getInfo(char *name, unsigned int *version, int *channels, int *configwidth, int *configheight)
{ return callUnlocked<&DSPI::getInfo>(this, hidden(name), version, channels, configwidth, configheight); }
ZIRK_RESULT DSP::getType(ZIRK_DSP_TYPE *type) { return callUnlocked<&DSPI::getType>(this, type); }
ZIRK_RESULT DSP::getIdle(bool *idle) { return callUnlocked<&DSPI::getFlag<DSP_IDLE>>(this, idle); }
ZIRK_RESULT DSP::setUserData(void *userdata) { return callUnlocked<setMember<&DSPI::mUserData>>(this, userdata); }
ZIRK_RESULT DSP::getUserData(void **userdata) { return callUnlocked<getMember<&DSPI::mUserData>>(this, userdata); }
ZIRK_RESULT DSP::setMeteringEnabled(bool inputenabled, bool outputenabled)
{ return call<&DSPI::setMeteringEnabled>(this, inputenabled, outputenabled); }
ZIRK_RESULT DSP::getMeteringEnabled(bool *inputenabled, bool *outputenabled)
{ return call<&DSPI::getMeteringEnabled>(this, inputenabled, outputenabled); }
ZIRK_RESULT DSP::getMeteringInfo(ZIRK_DSP_METERING_INFO *inputinfo, ZIRK_DSP_METERING_INFO *outputinfo)
{ return call<&DSPI::getMeteringInfo>(this, inputinfo, outputinfo); }
ZIRK_RESULT DSP::getCPUUsage(unsigned int *exclusive, unsigned int *inclusive)
{ return call<&DSPI::getCPUUsage>(this, exclusive, inclusive); }
