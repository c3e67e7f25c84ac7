// The exported methods of Sound. While a background thread opens the sound or switches its subsound, most methods
// return ZIRK_ERR_NOT_YET_READY.
#include "core/systemobjects.h"
#include "runtime/disk.h"
#include "runtime/latefree.h"
#include "runtime/os.h"
#include "sound/asyncthread.h"
#include "system/api/call.h"

// The states of the background work in which a method may be called.
enum Readiness
{
    READY,              // no background work except a seek
    READY_OR_SWITCHING, // also during a switch to another subsound, for settings that are the same for all subsounds
    // No background work; also after a switch to another subsound that failed because the medium was ejected.
    READY_OR_EJECTED,
    ANY // always
};

static bool isReady(const SoundI &sound, Readiness required)
{
    const ZIRK_OPENSTATE state = sound.openState();
    if (sound.isOpening() && UnlockedUseScope::isInside(sound.mSystem)) // called by the codec that is opening the sound
        return true;
    switch (required)
    {
    case READY:
        return state == ZIRK_OPENSTATE_READY || state == ZIRK_OPENSTATE_SETPOSITION;
    case READY_OR_SWITCHING:
        return state == ZIRK_OPENSTATE_SWITCHING || isReady(sound, READY);
    case READY_OR_EJECTED:
        return state == ZIRK_OPENSTATE_READY ||
               (sound.mAsyncData && sound.mAsyncData->mResult == ZIRK_ERR_MEDIA_EJECTED);
    default:
        return true;
    }
}

template <auto Method, Readiness required, class... Args>
static ZIRK_RESULT invokeIfReady(SoundI *sound, const Args &...args)
{
    return isReady(*sound, required) ? invokeMethod(sound, Method, args...) : ZIRK_ERR_NOT_YET_READY;
}

template <class... Args>
static ZIRK_RESULT reportIfFailed(ZIRK_RESULT result, const CallSite &site, const Args &...args)
{
    return result == ZIRK_OK ? ZIRK_OK : reportFailure<SoundI>(result, site, args...);
}

// Calls a method that only reads or writes simple settings, and needs no lock.
template <auto Method, Readiness required = READY, class... Args>
static ZIRK_RESULT callWithoutLock(CallSite site, Args... args)
{
    SoundI *sound = nullptr;
    ZIRK_RESULT result = SoundI::validate(site.handle, &sound, nullptr);
    if (result == ZIRK_OK)
        result = invokeIfReady<Method, required>(sound, args...);
    return reportIfFailed(result, site, args...);
}

// Calls a method under the sound lock, or under the API lock if the method uses channels or groups. The lock is
// released before a failure is reported: the host may make any calls in its error callback, and the API lock must be
// taken before the sound lock.
template <auto Method, Readiness required = READY, class Scope = SoundLockScope, class... Args>
static ZIRK_RESULT callLocked(CallSite site, Args... args)
{
    SoundI *sound = nullptr;
    ZIRK_RESULT result;
    {
        Scope scope;
        result = findObjectOf(site.handle, &sound, &scope);
        if (result == ZIRK_OK)
            result = invokeIfReady<Method, required>(sound, args...);
    }
    return reportIfFailed(result, site, args...);
}

// Calls a method that may take long. This function holds no lock during the call, so that other calls needn't wait. But
// it increases the sound's busy count, so that a release of the sound waits.
template <auto Method, class... Args> static ZIRK_RESULT callLongRunning(CallSite site, Args... args)
{
    SoundI *sound = nullptr;
    ZIRK_RESULT result;
    {
        SoundLockScope scope;
        result = SoundI::validate(site.handle, &sound, &scope);
        if (result == ZIRK_OK && sound->isReleased())
            result = ZIRK_ERR_BAD_HANDLE;
        if (result == ZIRK_OK)
            sound->changeBusyCount(1);
    }
    if (result == ZIRK_OK)
    {
        result = invokeIfReady<Method, READY>(sound, args...);
        sound->changeBusyCount(-1);
    }
    return reportIfFailed(result, site, args...);
}

using namespace ZIRK;

// Waits until no thread uses the sound, and frees the sound. The API lock is not held during the wait, because the
// thread that opens the sound may be in a file callback of the host, which may call the engine. The sound's data are
// freed by `memory`, after the lock has been released.
ZIRK_RESULT Sound::release()
{
    const DiskLoan loan; // the thread for which this call waits may have to read from the disk
    LateFree memory;
    for (;; ZIRK_OS_Time_Sleep(1))
    {
        bool isBusy = false;
        const ZIRK_RESULT result =
            callLocked<&SoundI::release, ANY, SystemLockScope>(this, hidden(&isBusy), hidden(&memory));
        if (!isBusy)
            return result;
    }
}

// clang-format off
ZIRK_RESULT Sound::getSystemObject(System **system)
{ return callWithoutLock<getMember<&SoundI::mSystem>, ANY>(this, system); }
ZIRK_RESULT Sound::lock(unsigned int offset, unsigned int length, void **ptr1, void **ptr2, unsigned int *len1,
                        unsigned int *len2)
{ return callLocked<&SoundI::lock>(this, offset, length, ptr1, ptr2, len1, len2); }
ZIRK_RESULT Sound::unlock(void *ptr1, void *ptr2, unsigned int len1, unsigned int len2)
{ return callLocked<&SoundI::unlock>(this, ptr1, ptr2, len1, len2); }

ZIRK_RESULT Sound::setDefaults(float frequency, int priority)
{ return callLocked<&SoundI::setDefaults>(this, frequency, priority); }
ZIRK_RESULT Sound::getDefaults(float *frequency, int *priority)
{ return callWithoutLock<&SoundI::getDefaults>(this, frequency, priority); }
ZIRK_RESULT Sound::set3DMinMaxDistance(float min, float max)
{ return callLocked<&SoundI::set3DMinMaxDistance>(this, min, max); }
ZIRK_RESULT Sound::get3DMinMaxDistance(float *min, float *max)
{ return callWithoutLock<&SoundI::get3DMinMaxDistance, READY_OR_SWITCHING>(this, min, max); }
ZIRK_RESULT Sound::set3DConeSettings(float insideconeangle, float outsideconeangle, float outsidevolume)
{ return callLocked<&SoundI::set3DConeSettings, READY_OR_SWITCHING>(this, insideconeangle, outsideconeangle,
                                                                    outsidevolume); }
ZIRK_RESULT Sound::get3DConeSettings(float *insideconeangle, float *outsideconeangle, float *outsidevolume)
{ return callWithoutLock<&SoundI::get3DConeSettings, READY_OR_SWITCHING>(this, insideconeangle, outsideconeangle,
                                                                         outsidevolume); }
ZIRK_RESULT Sound::set3DCustomRolloff(ZIRK_VECTOR *points, int numpoints)
{ return callLocked<&SoundI::set3DCustomRolloff, READY_OR_SWITCHING>(this, points, numpoints); }
ZIRK_RESULT Sound::get3DCustomRolloff(ZIRK_VECTOR **points, int *numpoints)
{ return callWithoutLock<&SoundI::get3DCustomRolloff, READY_OR_SWITCHING>(this, points, numpoints); }

ZIRK_RESULT Sound::getSubSound(int index, Sound **subsound)
{ return callLocked<&SoundI::getSubSound, READY_OR_EJECTED>(this, index, subsound); }
ZIRK_RESULT Sound::getSubSoundParent(Sound **parentsound)
{ return callSilently<getMember<&SoundI::mSubSoundParent>>(this, parentsound); }
ZIRK_RESULT Sound::getNumSubSounds(int *numsubsounds)
{ return callWithoutLock<getMember<&SoundI::mNumSubSounds>>(this, numsubsounds); }

ZIRK_RESULT Sound::getName(char *name, int namelen)
{ return callLocked<&SoundI::getName>(this, name, namelen); }
ZIRK_RESULT Sound::getLength(unsigned int *length, ZIRK_TIMEUNIT lengthtype)
{ return callLocked<&SoundI::getLength>(this, length, lengthtype); }
ZIRK_RESULT Sound::getFormat(ZIRK_SOUND_TYPE *type, ZIRK_SOUND_FORMAT *format, int *channels, int *bits)
{ return callWithoutLock<&SoundI::getFormat>(this, type, format, channels, bits); }
ZIRK_RESULT Sound::getNumTags(int *numtags, int *numtagsupdated)
{ return callLocked<&SoundI::getNumTags>(this, numtags, numtagsupdated); }
ZIRK_RESULT Sound::getTag(const char *name, int index, ZIRK_TAG *tag)
{ return callLocked<&SoundI::getTag>(this, name, index, tag); }
ZIRK_RESULT Sound::getOpenState(ZIRK_OPENSTATE *openstate, unsigned int *percentbuffered, bool *starving,
                                bool *diskbusy)
{ return callLocked<&SoundI::getOpenState, ANY>(this, openstate, percentbuffered, starving, diskbusy); }
ZIRK_RESULT Sound::readData(void *buffer, unsigned int length, unsigned int *read)
{ return callLongRunning<&SoundI::readData>(this, buffer, length, read); }
ZIRK_RESULT Sound::seekData(unsigned int pcm) { return callLongRunning<&SoundI::seekData>(this, pcm); }

ZIRK_RESULT Sound::setSoundGroup(SoundGroup *soundgroup)
{ return callLocked<&SoundI::setSoundGroup, READY, SystemLockScope>(this, soundgroup); }
ZIRK_RESULT Sound::getSoundGroup(SoundGroup **soundgroup)
{ return callWithoutLock<getMember<&SoundI::mSoundGroup>>(this, soundgroup); }

ZIRK_RESULT Sound::getNumSyncPoints(int *numsyncpoints)
{ return callLocked<&SoundI::getNumSyncPoints>(this, numsyncpoints); }
ZIRK_RESULT Sound::getSyncPoint(int index, ZIRK_SYNCPOINT **point)
{ return callLocked<&SoundI::getSyncPoint>(this, index, point); }
ZIRK_RESULT Sound::getSyncPointInfo(ZIRK_SYNCPOINT *point, char *name, int namelen, unsigned int *offset,
                                    ZIRK_TIMEUNIT offsettype)
{ return callLocked<&SoundI::getSyncPointInfo>(this, point, name, namelen, offset, offsettype); }
ZIRK_RESULT Sound::addSyncPoint(unsigned int offset, ZIRK_TIMEUNIT offsettype, const char *name, ZIRK_SYNCPOINT **point)
{ return callLocked<overload<ZIRK_RESULT(uint32_t, ZIRK_TIMEUNIT, const char *,
                                         ZIRK_SYNCPOINT **)>(&SoundI::addSyncPoint)>(this, offset, offsettype, name,
                                         point); }
ZIRK_RESULT Sound::deleteSyncPoint(ZIRK_SYNCPOINT *point) { return callLocked<&SoundI::deleteSyncPoint>(this, point); }

ZIRK_RESULT Sound::setMode(ZIRK_MODE mode) { return callLocked<&SoundI::setMode>(this, mode); }
ZIRK_RESULT Sound::getMode(ZIRK_MODE *mode) { return callWithoutLock<getMember<&SoundI::mMode>>(this, mode); }
ZIRK_RESULT Sound::setLoopCount(int loopcount) { return callLocked<&SoundI::setLoopCount>(this, loopcount); }
ZIRK_RESULT Sound::getLoopCount(int *loopcount)
{ return callWithoutLock<getMember<&SoundI::mLoopCount>>(this, loopcount); }
ZIRK_RESULT Sound::setLoopPoints(unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
                                 ZIRK_TIMEUNIT loopendtype)
{ return callLocked<&SoundI::setLoopPoints>(this, loopstart, loopstarttype, loopend, loopendtype); }
ZIRK_RESULT Sound::getLoopPoints(unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int *loopend,
                                 ZIRK_TIMEUNIT loopendtype)
{ return callLocked<&SoundI::getLoopPoints>(this, loopstart, loopstarttype, loopend, loopendtype); }

ZIRK_RESULT Sound::getMusicNumChannels(int *numchannels)
{ return callLocked<&SoundI::getMusicNumChannels, READY_OR_SWITCHING>(this, numchannels); }
ZIRK_RESULT Sound::setMusicChannelVolume(int channel, float volume)
{ return callLocked<&SoundI::setMusicChannelVolume, READY_OR_SWITCHING>(this, channel, volume); }
ZIRK_RESULT Sound::getMusicChannelVolume(int channel, float *volume)
{ return callLocked<&SoundI::getMusicChannelVolume, READY_OR_SWITCHING>(this, channel, volume); }
ZIRK_RESULT Sound::setMusicSpeed(float speed)
{ return callLocked<&SoundI::setMusicSpeed, READY_OR_SWITCHING>(this, speed); }
ZIRK_RESULT Sound::getMusicSpeed(float *speed)
{ return callLocked<&SoundI::getMusicSpeed, READY_OR_SWITCHING>(this, speed); }
ZIRK_RESULT Sound::setUserData(void *userdata)
{ return callWithoutLock<setMember<&SoundI::mUserData>, ANY>(this, userdata); }
ZIRK_RESULT Sound::getUserData(void **userdata)
{ return callWithoutLock<getMember<&SoundI::mUserData>, ANY>(this, userdata); }
