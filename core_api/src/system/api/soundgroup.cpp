// The exported methods of SoundGroup.
#include "system/api/call.h"

using namespace ZIRK;

// clang-format off
ZIRK_RESULT SoundGroup::release() { return call<&SoundGroupI::release>(this); }
ZIRK_RESULT SoundGroup::getSystemObject(System **system)
{ return call<getMember<&SoundGroupI::mSystem>>(this, system); }
ZIRK_RESULT SoundGroup::setMaxAudible(int maxaudible) { return call<&SoundGroupI::setMaxAudible>(this, maxaudible); }
ZIRK_RESULT SoundGroup::getMaxAudible(int *maxaudible)
{ return call<getMember<&SoundGroupI::mMaxAudible>>(this, maxaudible); }
ZIRK_RESULT SoundGroup::setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR behavior)
{ return call<&SoundGroupI::setMaxAudibleBehavior>(this, behavior); }
ZIRK_RESULT SoundGroup::getMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR *behavior)
{ return call<getMember<&SoundGroupI::mBehavior>>(this, behavior); }
ZIRK_RESULT SoundGroup::setMuteFadeSpeed(float speed) { return call<&SoundGroupI::setMuteFadeSpeed>(this, speed); }
ZIRK_RESULT SoundGroup::getMuteFadeSpeed(float *speed)
{ return call<getMember<&SoundGroupI::mMuteFadeSpeed>>(this, speed); }
ZIRK_RESULT SoundGroup::setVolume(float volume) { return call<&SoundGroupI::setVolume>(this, volume); }
ZIRK_RESULT SoundGroup::getVolume(float *volume) { return call<getMember<&SoundGroupI::mVolume>>(this, volume); }
ZIRK_RESULT SoundGroup::stop() { return call<&SoundGroupI::stop>(this); }
ZIRK_RESULT SoundGroup::getName(char *name, int namelen) { return call<&SoundGroupI::getName>(this, name, namelen); }
ZIRK_RESULT SoundGroup::getNumSounds(int *numsounds) { return call<&SoundGroupI::getNumSounds>(this, numsounds); }
ZIRK_RESULT SoundGroup::getSound(int index, Sound **sound) { return call<&SoundGroupI::getSound>(this, index, sound); }
ZIRK_RESULT SoundGroup::getNumPlaying(int *numplaying) { return call<&SoundGroupI::getNumPlaying>(this, numplaying); }
ZIRK_RESULT SoundGroup::setUserData(void *userdata) { return call<setMember<&SoundGroupI::mUserData>>(this, userdata); }
ZIRK_RESULT SoundGroup::getUserData(void **userdata)
{ return call<getMember<&SoundGroupI::mUserData>>(this, userdata); }
