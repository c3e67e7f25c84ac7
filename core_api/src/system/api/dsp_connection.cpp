// The exported methods of DSPConnection.
#include "system/api/call.h"

using namespace ZIRK;

// clang-format off
ZIRK_RESULT DSPConnection::getInput(DSP **input) { return call<&DSPConnectionI::getInput>(this, input); }
ZIRK_RESULT DSPConnection::getOutput(DSP **output) { return call<&DSPConnectionI::getOutput>(this, output); }
ZIRK_RESULT DSPConnection::setMix(float volume)
{ return call<overload<ZIRK_RESULT(float)>(&DSPConnectionI::setMix)>(this, volume); }
ZIRK_RESULT DSPConnection::getMix(float *volume) { return call<&DSPConnectionI::getMix>(this, volume); }
ZIRK_RESULT DSPConnection::setMixMatrix(float *matrix, int outchannels, int inchannels, int inchannel_hop)
{ return call<overload<ZIRK_RESULT(float *, int, int, int)>(&DSPConnectionI::setMixMatrix)>(this, matrix, outchannels,
                                   inchannels, inchannel_hop); }
ZIRK_RESULT DSPConnection::getMixMatrix(float *matrix, int *outchannels, int *inchannels, int inchannel_hop)
{ return call<&DSPConnectionI::getMixMatrix>(this, matrix, outchannels, inchannels, inchannel_hop); }
ZIRK_RESULT DSPConnection::getType(ZIRK_DSPCONNECTION_TYPE *type) { return call<&DSPConnectionI::getType>(this, type); }
ZIRK_RESULT DSPConnection::setUserData(void *userdata) { return call<&DSPConnectionI::setUserData>(this, userdata); }
ZIRK_RESULT DSPConnection::getUserData(void **userdata) { return call<&DSPConnectionI::getUserData>(this, userdata); }
