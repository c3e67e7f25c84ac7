#include "sound/soundgroupi.h"
#include "container/array.h"
#include "core/systemcore.h"
#include "core/systemobjects.h"
#include "core/threadsafe.h"
#include "runtime/strings.h"
#include "sound/soundi.h"

#include <algorithm>

// Takes CRIT_SOUNDGROUP. Hosts can use groups even before System::init. At that time the engine has no locks, and needs
// none, because it has no threads.
static SystemCrit lockGroups(SystemCore *system)
{
    return SystemCrit(system, CRIT_SOUNDGROUP, system->mInitialized);
}

SoundGroupI::SoundGroupI(SystemCore *system) : mSystem(system)
{
    gSystemObjects<SoundGroupI>.add(this, mSystem);
    mSystem->mSoundGroups.pushBack(this);
}

SoundGroupI::~SoundGroupI()
{
    gSystemObjects<SoundGroupI>.remove(this, mSystem);
}

ZIRK_RESULT SoundGroupI::validate(const void *handle, SoundGroupI **group, SystemLockScope *scope)
{
    return findObjectOf(handle, group, scope);
}

ZIRK_RESULT SoundGroupI::release()
{
    ZIRK_REQUIRE(this != mSystem->mMasterSoundGroup, ZIRK_ERR_BAD_HANDLE);
    if (!mSystem->mInitialized)
        return releaseInternal();
    unmuteChannels();
    {
        const SystemCrit lock = lockGroups(mSystem);
        while (!mSounds.isEmpty())
            ZIRK_TRY((*mSounds.begin())->setSoundGroup(nullptr));
        IntrusiveList<SoundGroupI>::unlink(this);
    }
    PoolDelete()(this);
    return ZIRK_OK;
}

ZIRK_RESULT SoundGroupI::addChannel(SoundGroupChannel *channel)
{
    const SystemCrit lock = lockGroups(mSystem);
    channel->mAudibilityKey = SoundGroupChannel::kNotStarted;
    queueForLimitCheck();
    return mChannels.pushBack(channel);
}

bool SoundGroupI::mayStartAudible(const SoundGroupChannel &channel) const
{
    if (mBehavior != ZIRK_SOUNDGROUP_BEHAVIOR_MUTE || !mutesWithoutFade())
        return false;
    const SystemCrit lock = lockGroups(mSystem);
    int numMoreImportant = 0;
    for (const SoundGroupChannel *other : mChannels)
        numMoreImportant +=
            other != &channel && other->mAudibilityKey <= channel.mAudibilityKey && other->countsForLimit();
    return mMaxAudible < 0 || numMoreImportant < mMaxAudible;
}

void SoundGroupI::queueForLimitCheck()
{
    const SystemCrit lock = lockGroups(mSystem);
    IntrusiveList<SoundGroupI>::unlink(this);
    mSystem->mSoundGroupFadeList.pushFront(this);
}

ZIRK_RESULT SoundGroupI::moveChannels(const SoundI &sound, SoundGroupI *newGroup)
{
    for (auto iterator = mChannels.begin(); iterator.isValid();)
    {
        if (!iterator->plays(sound))
        {
            ++iterator;
            continue;
        }
        SoundGroupChannel *const channel = iterator.removeAndAdvance();
        ZIRK_TRY(newGroup->mChannels.pushBack(channel));
        channel->mSoundGroupGain = 1; // this group may have muted the channel
        ZIRK_TRY(channel->applyVolume());
    }
    return ZIRK_OK;
}

ZIRK_RESULT SoundGroupI::releaseInternal()
{
    for (auto iterator = mSounds.begin(); iterator.isValid();)
        iterator.removeAndAdvance()->mSoundGroup = nullptr;
    PoolDelete()(this);
    return ZIRK_OK;
}

void SoundGroupI::unmuteChannels()
{
    const SystemCrit lock = lockGroups(mSystem);
    for (SoundGroupChannel *channel : mChannels)
    {
        channel->mSoundGroupGain = 1;
        channel->applyVolume();
    }
}

ZIRK_RESULT SoundGroupI::setMaxAudible(int count)
{
    ZIRK_REQUIRE(count >= -1, ZIRK_ERR_BAD_ARGUMENT);
    mMaxAudible = count;
    return ZIRK_OK;
}

ZIRK_RESULT SoundGroupI::setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR behavior)
{
    ZIRK_REQUIRE(uint32_t(behavior) < ZIRK_SOUNDGROUP_BEHAVIOR_MAX, ZIRK_ERR_BAD_ARGUMENT);
    if (mBehavior == ZIRK_SOUNDGROUP_BEHAVIOR_MUTE && behavior != mBehavior)
        unmuteChannels();
    mBehavior = behavior;
    queueForLimitCheck(); // the new behaviour also applies to channels that play already
    return ZIRK_OK;
}

ZIRK_RESULT SoundGroupI::setMuteFadeSpeed(float seconds)
{
    ZIRK_REQUIRE(seconds >= 0, ZIRK_ERR_BAD_ARGUMENT);
    mMuteFadeSpeed = seconds;
    return ZIRK_OK;
}

ZIRK_RESULT SoundGroupI::setVolume(float volume)
{
    mVolume = volume > 0 ? std::min(volume, 1.0f) : 0; // NaN is silence
    const SystemCrit lock = lockGroups(mSystem);
    for (SoundGroupChannel *channel : mChannels)
        ZIRK_TRY(channel->applyVolume());
    return ZIRK_OK;
}

ZIRK_RESULT SoundGroupI::stop()
{
    // The sounds are stopped from a copy of the list, because the end callbacks of their channels may release sounds,
    // and even the group. The sound that was added last is stopped first.
    LocalArray<WeakRef<SoundI>, 64> sounds;
    {
        const SystemCrit lock = lockGroups(mSystem);
        for (const SoundI *sound : mSounds)
            ZIRK_TRY(sounds.pushBack(WeakRef(sound)));
    }
    const WeakRef self(this);
    for (int i = sounds.count(); i-- > 0 && !self.isGone();)
        if (SoundI *sound = sounds[i].get(); sound && sound->mSoundGroup == this)
            ZIRK_TRY(mSystem->stopSound(sound));
    return ZIRK_OK;
}

ZIRK_RESULT SoundGroupI::setName(const char *name)
{
    mName.reset(name ? ZIRK_strdup(name) : nullptr);
    return !name || mName ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

ZIRK_RESULT SoundGroupI::getName(char *name, int length)
{
    ZIRK_REQUIRE(name && length > 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_strcpy_safe(name, mName ? mName.get() : "(null)", std::min(length, 256));
    return ZIRK_OK;
}

ZIRK_RESULT SoundGroupI::getNumSounds(int &count)
{
    const SystemCrit lock = lockGroups(mSystem);
    count = mSounds.count();
    return ZIRK_OK;
}

ZIRK_RESULT SoundGroupI::getSound(int index, SoundI *&sound)
{
    sound = nullptr;
    ZIRK_REQUIRE(index >= 0, ZIRK_ERR_BAD_ARGUMENT);
    const SystemCrit lock = lockGroups(mSystem);
    for (SoundI *each : mSounds)
        if (index-- == 0)
        {
            sound = each;
            return ZIRK_OK;
        }
    return ZIRK_ERR_BAD_ARGUMENT;
}

ZIRK_RESULT SoundGroupI::getNumPlaying(int &count)
{
    const SystemCrit lock = lockGroups(mSystem);
    count = 0;
    for (SoundI *sound : mSounds)
        count += sound->mNumPlaying;
    return ZIRK_OK;
}
