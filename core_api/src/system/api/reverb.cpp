// The exported methods of Reverb3D.
#include "channel/reverbi.h"
#include "system/api/call.h"

using namespace ZIRK;

// clang-format off
ZIRK_RESULT Reverb3D::release() { return call<&ReverbI::release>(this); }
ZIRK_RESULT Reverb3D::set3DAttributes(const ZIRK_VECTOR *position, float mindistance, float maxdistance)
{ return callUnlocked<&ReverbI::set3DAttributes>(this, hidden(position), hidden(mindistance), hidden(maxdistance)); }
ZIRK_RESULT Reverb3D::get3DAttributes(ZIRK_VECTOR *position, float *mindistance, float *maxdistance)
{ return callUnlocked<&ReverbI::get3DAttributes>(this, position, mindistance, maxdistance); }
ZIRK_RESULT Reverb3D::setProperties(const ZIRK_REVERB_PROPERTIES *properties)
{ return callUnlocked<&ReverbI::setProperties>(this, properties); }
ZIRK_RESULT Reverb3D::getProperties(ZIRK_REVERB_PROPERTIES *properties)
{ return callUnlocked<&ReverbI::getProperties>(this, properties); }
ZIRK_RESULT Reverb3D::setActive(bool active) { return callUnlocked<setMember<&ReverbI::mActive>>(this, active); }
ZIRK_RESULT Reverb3D::getActive(bool *active) { return callUnlocked<getMember<&ReverbI::mActive>>(this, active); }
ZIRK_RESULT Reverb3D::setUserData(void *userdata)
{ return callUnlocked<setMember<&ReverbI::mUserData>>(this, userdata); }
ZIRK_RESULT Reverb3D::getUserData(void **userdata)
{ return callUnlocked<getMember<&ReverbI::mUserData>>(this, userdata); }
