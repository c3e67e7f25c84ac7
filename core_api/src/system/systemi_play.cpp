// Starts sounds and units on free channels, and steals the least important channel when none is free.
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "runtime/give.h"
#include "sound/soundgroupi.h"
#include "sound/soundi.h"
#include "system/systemi.h"

constexpr float kMaxAudibility = 9999.0f; // higher than the audibility of any channel

// Stops channels until one is free. This may take several attempts, because the host may start another sound on the
// free channel in an end callback.
ZIRK_RESULT SystemI::ensureFreeChannel(int index)
{
    if (index >= 0 && mChannel[index].mRealChannel)
        ZIRK_TRY(mChannel[index].stopEx(STOP_ALL | STOP_FADES));
    for (int i = 0; i <= mNumChannels && mFreeList.isEmpty(); ++i)
        if (const int leastImportant = mPlaying.leastImportant(); leastImportant >= 0)
            ZIRK_TRY(mChannel[leastImportant].stopEx(STOP_STOLEN));
    return mFreeList.isEmpty() ? ZIRK_ERR_NO_CHANNEL : ZIRK_OK;
}

ChannelI *SystemI::getFreeChannel(int index)
{
    ChannelI *channelToUse = index >= 0 && !mChannel[index].mRealChannel ? &mChannel[index] : mFreeList.first();
    mFreeList.unlink(channelToUse);
    mPlaying.add(int(channelToUse - mChannel));
    ++mNumChannelsPlaying;
    return channelToUse;
}

// Applies the limit of the sound's group. If the group is full, the new sound fails, starts muted, or replaces the
// quietest sound, whose channel index is stored in `channelToReplace`. Channels that have ended since the last update
// do not count. If the sound has the mode ZIRK_ONE_AT_A_TIME, channels that already play this sound do not count
// either, because they will be stopped before it starts again.
ZIRK_RESULT SystemI::applySoundGroupLimit(const SoundI &played, int *channelToReplace, bool *startMuted)
{
    SoundGroupI *const group = played.mSoundGroup;
    int numPlaying = 0;
    if (!group || group->mMaxAudible < 0)
        return ZIRK_OK;
    ZIRK_TRY(group->getNumPlaying(numPlaying));
    if (numPlaying < group->mMaxAudible)
        return ZIRK_OK;

    const bool stopsOtherPlays = played.mMode & ZIRK_ONE_AT_A_TIME;
    numPlaying = 0;
    int quietestChannel = -1;
    float lowestAudibility = kMaxAudibility;
    for (const int channelIndex : mPlaying)
    {
        SoundI *sound = nullptr;
        bool isPlaying = false;
        float audibility = 0;
        ChannelI &channel = mChannel[channelIndex];
        if (channel.getCurrentSound(sound) != ZIRK_OK || !sound || sound->mSoundGroup != group ||
            (stopsOtherPlays && sound == &played) || channel.isPlaying(isPlaying) != ZIRK_OK || !isPlaying)
            continue;
        ++numPlaying;
        if (channel.getAudibility(&audibility) != ZIRK_OK || audibility >= lowestAudibility)
            continue;
        lowestAudibility = audibility;
        quietestChannel = channelIndex;
    }
    if (numPlaying < group->mMaxAudible)
        return ZIRK_OK;
    ZIRK_REQUIRE(group->mBehavior != ZIRK_SOUNDGROUP_BEHAVIOR_FAIL, ZIRK_ERR_GROUP_FULL);
    if (group->mBehavior == ZIRK_SOUNDGROUP_BEHAVIOR_MUTE)
        *startMuted = true;
    else
        *channelToReplace = quietestChannel;
    return ZIRK_OK;
}

// Ends the start of a sound or unit: unpauses the channel, or frees the channel if the start has failed. `channel` gets
// the handle of this sound, even if the host has already started another sound on the same channel in a callback.
static ZIRK_RESULT finishStart(ChannelI *started, ZIRK_RESULT result, bool paused, ZIRK_CHANNEL **channel)
{
    const uintptr_t handle = started->mHandle;
    if (result == ZIRK_OK && !paused)
        result = started->setPaused(false);
    if (result != ZIRK_OK)
        started->stopEx(STOP_FAILED_START);
    else
        give(channel, reinterpret_cast<ZIRK_CHANNEL *>(handle));
    return result;
}

ZIRK_RESULT SystemI::playSound(SoundI *sound, ChannelGroupI *channelgroup, bool paused, ZIRK_CHANNEL **channel)
{
    give(channel, nullptr);
    ZIRK_REQUIRE(sound, ZIRK_ERR_BAD_ARGUMENT);
    // If the sound could not be loaded, returns the error of the loading. With ZIRK_ERR_NOT_YET_READY, the host would
    // wait for ever.
    ZIRK_REQUIRE(sound->openState() != ZIRK_OPENSTATE_ERROR || sound->result() == ZIRK_OK, sound->result());
    ZIRK_REQUIRE(sound->openState() == ZIRK_OPENSTATE_READY, ZIRK_ERR_NOT_YET_READY);
    ZIRK_REQUIRE(sound->mType != ZIRK_SOUND_TYPE_PLAYLIST, ZIRK_ERR_FORMAT);

    // The calls below may stop other channels, to free one for this sound. In the end callbacks of the stopped
    // channels, the host may release this sound or its group.
    const WeakRef soundRef(sound);
    const WeakRef groupRef(channelgroup);
    int channelToReplace = -1; // -1: any free channel, or the least important one if none is free
    bool startMuted = false;
    ZIRK_TRY(applySoundGroupLimit(*sound, &channelToReplace, &startMuted));
    if (sound->mMode & ZIRK_ONE_AT_A_TIME)
        ZIRK_TRY(stopSound(sound));
    ZIRK_TRY(ensureFreeChannel(channelToReplace));
    ZIRK_REQUIRE(!soundRef.isGone() && !groupRef.isGone(), ZIRK_ERR_BAD_HANDLE);

    ChannelI *const channelToUse = getFreeChannel(channelToReplace);
    return finishStart(channelToUse, channelToUse->playSound(sound, channelgroup, startMuted), paused, channel);
}

// Stops the unit first if it is already playing, because a unit can only play on one channel at a time.
ZIRK_RESULT SystemI::playDSP(DSPI *dsp, ChannelGroupI *channelgroup, bool paused, ZIRK_CHANNEL **channel)
{
    give(channel, nullptr);
    ZIRK_REQUIRE(dsp, ZIRK_ERR_BAD_ARGUMENT);
    const WeakRef unitRef(dsp);
    const WeakRef groupRef(channelgroup);
    ZIRK_TRY(stopDSP(dsp));
    ZIRK_TRY(ensureFreeChannel(-1));
    ZIRK_REQUIRE(!unitRef.isGone() && !groupRef.isGone(), ZIRK_ERR_BAD_HANDLE);

    ChannelI *const channelToUse = getFreeChannel(-1);
    return finishStart(channelToUse, channelToUse->playDSP(dsp, channelgroup, false), paused, channel);
}

ZIRK_RESULT SystemI::getChannel(int channelid, ZIRK_CHANNEL *&channel)
{
    ZIRK_REQUIRE(channelid >= 0 && channelid < mNumChannels, ZIRK_ERR_BAD_ARGUMENT);
    channel = reinterpret_cast<ZIRK_CHANNEL *>(mChannel[channelid].handleForAnyPlay());
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getChannelsPlaying(int *channels, int *realchannels)
{
    give(channels, mNumChannelsPlaying);
    if (!realchannels)
        return ZIRK_OK;
    *realchannels = 0;
    for (int i = 0; i < mNumChannels; ++i)
    {
        bool isVirtual = true;
        if (mChannel[i].isVirtual(isVirtual) == ZIRK_OK && !isVirtual)
            ++*realchannels;
    }
    return ZIRK_OK;
}
