// A set of sounds with one volume and a limit on how many of them are heard at the same time. Each sound is in exactly
// one group: in the system's master group, until the host moves the sound to another one.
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

// A group is in the system's list of all groups (InSystem). After queueForLimitCheck(), it is also in the list of
// groups whose limit the updates check.
class SoundGroupI : public ListNode<SoundGroupI>, public ListNode<SoundGroupI, InSystem>
{
public:
    explicit SoundGroupI(SystemCore *system);
    ~SoundGroupI();

    // Finds the group of a handle. If `scope` is given, takes the API lock and holds it until the scope ends.
    static ZIRK_RESULT validate(const void *handle, SoundGroupI **group, SystemLockScope *scope);

    // Moves the sounds to the master group, and frees this group. Fails for the master group itself.
    ZIRK_RESULT release();
    // Adds a channel that begins to play one of the group's sounds. The channel leaves the group by itself when it
    // stops.
    ZIRK_RESULT addChannel(SoundGroupChannel *channel);
    // Moves the channels that play `sound` from this group to `newGroup`. Called when the host moves the sound to that
    // group. The caller holds CRIT_SOUNDGROUP.
    ZIRK_RESULT moveChannels(const SoundI &sound, SoundGroupI *newGroup);
    // Frees the group when the system closes; its sounds have no group afterwards.
    ZIRK_RESULT releaseInternal();
    // Returns whether a channel that the group has muted can be unmuted now, instead of in the next update. For this,
    // the group must mute without fades, and the channel must be important enough to be within the limit. Called when
    // the host unpauses such a channel.
    bool mayStartAudible(const SoundGroupChannel &channel) const;
    // Makes the following updates check the limit of audible channels, and fade channels in or out. Only matters for
    // groups that mute the channels above their limit.
    void queueForLimitCheck();

    ZIRK_RESULT setMaxAudible(int count); // -1: no limit
    ZIRK_RESULT setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR behavior);
    ZIRK_RESULT setMuteFadeSpeed(float seconds);
    bool mutesWithoutFade() const { return mMuteFadeSpeed < 0.001f; }
    ZIRK_RESULT setVolume(float volume);
    ZIRK_RESULT stop();

    ZIRK_RESULT getName(char *name, int length);
    ZIRK_RESULT setName(const char *name);
    ZIRK_RESULT getNumSounds(int &count);
    ZIRK_RESULT getSound(int index, SoundI *&sound);
    // The number of channels that play any of the sounds.
    ZIRK_RESULT getNumPlaying(int &count);

    const uint64_t mSerial = ++gLastSerial; // identifies the object: see WeakRef
    SystemCore *mSystem;
    IntrusiveList<SoundI> mSounds;              // CRIT_SOUNDGROUP guards this list and mChannels
    IntrusiveList<SoundGroupChannel> mChannels; // the channels that play the sounds
    int mMaxAudible = -1;
    ZIRK_SOUNDGROUP_BEHAVIOR mBehavior = ZIRK_SOUNDGROUP_BEHAVIOR_FAIL;
    float mMuteFadeSpeed = 0; // length of a full fade in seconds; 0 mutes without a fade
    float mVolume = 1;
    void *mUserData = nullptr;

private:
    void unmuteChannels();

    OwnedArray<char> mName;
};
