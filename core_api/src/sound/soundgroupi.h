// A set of sounds with one volume and a limit on how many of them are heard at once. Every sound is in one group, the
// system's master group unless the host moves it.
#pragma once
#include "container/intrusivelist.h"
#include "runtime/live_objects.h"
#include "runtime/memory.h"
#include "sound/player.h"
#include "zirk_common.h"

class SoundI;
class SystemCore;
class SystemLockScope;
struct InSystem;

class SoundGroupI : public ListNode<SoundGroupI>, public ListNode<SoundGroupI, InSystem>
{
public:
    explicit SoundGroupI(SystemCore *system);
    ~SoundGroupI();

    static ZIRK_RESULT validate(const void *handle, SoundGroupI **group, SystemLockScope *scope);

    // Its sounds go to the master group, which itself can't be released.
    ZIRK_RESULT release();
    // A channel begins to play one of the sounds; it leaves when it stops.
    ZIRK_RESULT addChannel(SoundGroupChannel *channel);
    // The channels that play a sound go with it. The caller holds CRIT_SOUNDGROUP.
    ZIRK_RESULT passChannels(const SoundI &sound, SoundGroupI *group);
    // When the system goes: the sounds are left without a group.
    ZIRK_RESULT releaseInternal();
    // Is it among those that a full group lets be heard without a fade? For one that is about to play, before the next
    // update ranks them all.
    bool letsBeHeardAtOnce(const SoundGroupChannel &channel) const;
    // Has the next updates see to it that no more channels are heard than may be.
    void queueForFades();

    ZIRK_RESULT setMaxAudible(int count); // -1: no limit
    ZIRK_RESULT setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR behavior);
    ZIRK_RESULT setMuteFadeSpeed(float seconds);
    bool mutesAtOnce() const { return mMuteFadeSpeed < 0.001f; }
    ZIRK_RESULT setVolume(float volume);
    ZIRK_RESULT stop();

    ZIRK_RESULT getName(char *name, int length);
    ZIRK_RESULT setName(const char *name);
    ZIRK_RESULT getNumSounds(int &count);
    ZIRK_RESULT getSound(int index, SoundI *&sound);
    // Channels, over all its sounds.
    ZIRK_RESULT getNumPlaying(int &count);

    const uint64_t mBirth = ++gBirths;
    SystemCore *mSystem;
    IntrusiveList<SoundI> mSounds;              // CRIT_SOUNDGROUP, as the next
    IntrusiveList<SoundGroupChannel> mChannels; // that play them
    int mMaxAudible = -1;
    ZIRK_SOUNDGROUP_BEHAVIOR mBehavior = ZIRK_SOUNDGROUP_BEHAVIOR_FAIL;
    float mMuteFadeSpeed = 0; // seconds
    float mVolume = 1;
    void *mUserData = nullptr;

private:
    void unmuteChannels();

    OwnedArray<char> mName;
};
