// More channels can play than the mixer can mix. Each update sorts them by importance: the most important ones get real
// voices. The others are virtual: they keep counting their position, but are not mixed.
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "dsp/dsp_codecpool.h"
#include "runtime/convert.h"
#include "sound/soundgroupi.h"
#include "sound/soundi.h"

#include <algorithm>

constexpr int kPriorityStep = 10001; // more than the whole range of loudness
static_assert(256 * kPriorityStep + 10000 < PlayingChannels::kLastKey);
constexpr float kStealWarningAudibility = 0.1f; // audibility above which a warning is logged when a voice is stolen

// The lower the key, the more important the channel. With a larger `scale`, smaller differences of loudness count.
static uint32_t makeKey(int priority, float audibility, float scale)
{
    const int64_t key = int64_t(priority) * kPriorityStep - toInt32(audibility * scale) + 10000;
    return uint32_t(std::clamp<int64_t>(key, 0, PlayingChannels::kLastKey - 1));
}

float ChannelI::audibility(float soundGroupGain) const
{
    if (mFlags & (kControlPaused | kControlMuted) || mChannelGroupParent->mFlags & kGroupPaused)
        return 0;
    float gain = mGroupAudibility * soundGroupGain;
    if (mRealChannel->mMode & ZIRK_3D)
        gain *= gain3D();
    gain = mOverallGain * gain + mPostFaderSendGain + mPreFaderSendGain;
    if (mRealChannel->mSound && mRealChannel->mSound->mPeakVolume != 0)
        gain *= mRealChannel->mSound->mPeakVolume;
    return std::fabs(gain);
}

ZIRK_RESULT ChannelI::getAudibility(float *audible)
{
    ZIRK_REQUIRE(audible, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    *audible = audibility(mSoundGroupGain);
    return ZIRK_OK;
}

// --- Who needs a voice. Channels that nobody hears are less important than all channels that are heard, and take no
// voice from them. A channel that is heard again, or is about to start, gets its rank back and claims a voice at once.

bool ChannelI::isHeldBack() const
{
    return mFlags & (kControlPaused | kControlMuted) ||
           mChannelGroupParent->mFlags & (kGroupPaused | kGroupSuspended) || isOutsideDelayWindow();
}

// True when occlusion blocks the whole direct path. The audibility may still say otherwise, as the 3D level weakens the
// occlusion there.
bool ChannelI::isFullyOccluded() const
{
    return directGain() * mChannelGroupParent->mDirectGainOfGroups == 0;
}

bool ChannelI::isFaderSilent() const
{
    const SoundI *sound = mRealChannel->mSound;
    const bool isMutedByGroup =
        mSoundGroupGain == 0 || (sound && sound->mSoundGroup && sound->mSoundGroup->mVolume == 0);
    return isMutedByGroup || ChannelControlI::isFaderSilent();
}

// Is the channel needed though no speaker plays it directly? Behind a wall its reverb may be heard, and a sidechain or
// a send may take its signal.
bool ChannelI::isHeardIndirectly() const
{
    if (isFullyOccluded() && feedsReverb())
        return true;
    for (const ChannelControlI *at = this; at && !(at->mFlags & kControlMuted); at = at->mChannelGroupParent)
    {
        if (at->hasListeners())
            return true;
        if (at->isFaderSilent() || at->directGain() == 0)
            return false;
    }
    return false;
}

bool ChannelI::feedsReverb() const
{
    const auto sends = [](const ChannelControlI &control)
    {
        for (int i = 0; i < ZIRK_REVERB_MAXINSTANCES; ++i)
            if (control.mSystem->mReverb[i] && control.reverbWet(i) != 0)
                return control.mChannelGroupParent->sendLevel() != 0;
        return false;
    };
    if (hostOcclusion().reverbGain() * mGeometryOcclusion.reverbGain() != 0 && !isFaderSilent() && sends(*this))
        return true;
    // The reverb send of a group only gets the signal that has passed all occlusion up to this group.
    for (const ChannelControlI *at = this; at->mChannelGroupParent; at = at->mChannelGroupParent)
    {
        if (at->directGain() == 0 || at->isFaderSilent() || at->mFlags & kControlMuted)
            return false;
        if (at != this && sends(*at))
            return true;
    }
    return false;
}

ZIRK_RESULT ChannelI::updateEffectiveVolume()
{
    if (mSystem->mPlaying.hasVoice(int(mIndex))) // sounds that start now are compared with this key
        mSystem->mPlaying.setOutdated(true);
    markChanged(kControlAudibility);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::updateSortKey()
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    const SoundI *sound = mRealChannel->mSound;
    const float ofAll = sound && sound->mSoundGroup ? std::fabs(sound->mSoundGroup->mVolume) : 1;
    const float audible = audibility(1), heard = audible * mSoundGroupGain * ofAll;
    const bool hasLimit = mSystem->mInitFlags & ZIRK_INIT_VOL0_VIRTUAL && mPriority != 0;
    const bool isSoft = hasLimit && heard <= mSystem->mAdvancedSettings.vol0virtualvol;
    const bool isLost = (isSoft || heard == 0 || isFullyOccluded()) && !isHeardIndirectly();
    setFlag(kChannelOutsideDelayWindow, isOutsideDelayWindow());

    PlayingChannels &playing = mSystem->mPlaying;
    const int index = int(mIndex);
    playing.setPool(index, poolType());
    playing.setSilent(index, isLost || isHeldBack());
    // A soft channel that is paused or suspended keeps its voice: it costs nothing, and may still have to fade out.
    const bool isSuspended = mFlags & kControlPaused || mChannelGroupParent->mFlags & (kGroupPaused | kGroupSuspended);
    playing.setInaudible(index, isSoft && isLost && !isSuspended);
    playing.setKey(index, makeKey(mPriority, audible * mSoundGroupGain, 1000));
    if (!(mFlags & kChannelStarting)) // the sound group does not count a channel before its first unpause
        mAudibilityKey = makeKey(mPriority, audible, 10000);
    return ZIRK_OK;
}

bool ChannelI::countsForLimit() const
{
    const bool isPaused = mFlags & kControlPaused || mChannelGroupParent->mFlags & kGroupPaused;
    return !isStartPending() && (!isPaused || hasBegun());
}

ZIRK_RESULT ChannelI::isVirtual(bool &isVirtual)
{
    isVirtual = mRealChannel && mRealChannel->isVirtual();
    return mRealChannel ? ZIRK_OK : ZIRK_ERR_BAD_HANDLE;
}

// A unit of System::playDSP brings its own source, and counts as a sample: pool 0 has a source for each voice.
int ChannelI::poolType() const
{
    const SoundI *sound = mRealChannel->mSound;
    return sound ? codecPoolType(*sound) : 0;
}

static const char *nameOf(const SoundI *sound)
{
    return sound ? sound->name() : "";
}

// Counts the channel among the source units and voices in use, and sets `*wanted` when none was left for it. A sample
// with a start delay is only counted once it starts: until then it has a voice from the reserve, which is too small for
// decoders.
ZIRK_RESULT ChannelI::mustBeVirtual(VoiceUse &use, bool *wanted)
{
    const SoundI *sound = mRealChannel->mSound;
    const auto log = [&](const char *reason)
    {
        ZIRK_LOG(ZIRK_DEBUG_TYPE_VIRTUAL, "ChannelI", "updateVirtualState",
                 "Channel virtualized. %s Channel: 0x%X Sound: %s\n", reason, uint32_t(mHandle), nameOf(sound));
        *wanted = true;
    };
    *wanted = false;
    const int places = isStartPending() && poolType() == 0 ? 0 : 1;
    if (mSystem->mPlaying.isInaudible(int(mIndex)))
    {
        log("Audiblity below vol0virtualvol.");
        return ZIRK_OK;
    }
    if (sound)
    {
        const int type = poolType();
        DSPCodecPool *pool = nullptr;
        int total = 0;
        ZIRK_TRY(mSystem->getDSPCodecPool(type, &pool));
        ZIRK_TRY(pool->getUsage(nullptr, &total));
        if (std::exchange(use.mCodecs[type], use.mCodecs[type] + places) >= total)
        {
            log("All codecs in use.");
            return ZIRK_OK;
        }
    }
    if (std::exchange(use.mVoices, use.mVoices + places) >= mSystem->mSoftwareChannels)
        log("All softwareChannels in use.");
    return ZIRK_OK;
}

// Updates the sort keys of audible channels: since the last update some may have become softer, or muted.
ZIRK_RESULT ChannelI::updateRivalImportance()
{
    PlayingChannels &playing = mSystem->mPlaying;
    if (!playing.isOutdated())
        return ZIRK_OK;
    for (const int index : playing)
        if (!playing.isSilent(index) && mSystem->mChannel[index].mFlags & kControlAudibility)
            ZIRK_TRY(mSystem->mChannel[index].updateImportance());
    playing.setOutdated(false);
    return ZIRK_OK;
}

// Would the next update give the channel a voice? Not if channels of the same or higher importance leave no voice, or
// no source unit.
bool ChannelI::wouldGetVoice() const
{
    const PlayingChannels &playing = mSystem->mPlaying;
    if (playing.isSilent(int(mIndex)))
        return false;
    int voices = mSystem->mSoftwareChannels;
    int sources[ZIRK_DSPCODECPOOL_MAX] = {};
    for (int type = 0; type < ZIRK_DSPCODECPOOL_MAX; ++type)
        if (DSPCodecPool *pool = nullptr; mSystem->getDSPCodecPool(type, &pool) == ZIRK_OK)
            pool->getUsage(nullptr, &sources[type]);
    const auto isAnyLeft = [&] { return voices > 0 && sources[poolType()] > 0; };
    playing.visitRivals(int(mIndex),
                        [&](int type)
                        {
                            const bool hasVoice = sources[type] > 0;
                            sources[type] -= hasVoice;
                            voices -= hasVoice;
                            return isAnyLeft();
                        });
    return isAnyLeft();
}

// Gives an audible channel a voice at once, from the reserve when all are in use. The next update then takes the voice
// of a less important channel.
ZIRK_RESULT ChannelI::claimVoice()
{
    setFlag(kChannelUsesReserve, !mSystem->mPlaying.isSilent(int(mIndex)));
    const ZIRK_RESULT result = mRealChannel->setVirtual(false);
    mFlags &= ~(kChannelUsesReserve | kChannelMadeReal);
    return result;
}

// A unit may report, by a data parameter, that its sound ends by itself. Such a unit is never made virtual, but played
// to its end.
static bool mustStayReal(DSPI *dsp)
{
    int index = 0;
    void *data = nullptr;
    uint32_t length = 0;
    return dsp && dsp->getDataParameterIndex(ZIRK_DSP_PARAMETER_DATA_TYPE_FINITE_LENGTH, &index) == ZIRK_OK &&
           dsp->getParameterData(index, &data, &length) == ZIRK_OK && data && length == sizeof(int) &&
           *static_cast<const int *>(data) != 0;
}

ZIRK_RESULT ChannelI::updateVirtualState(VoiceUse &use)
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    const bool wasVirtual = mOwnVoice.has(kVoiceVirtual);
    bool wanted = false;
    ZIRK_TRY(mustBeVirtual(use, &wanted));
    ZIRK_TRY(wanted && !mustStayReal(mRealChannel->mDSP) ? mRealChannel->setVirtual(true) : claimVoice());
    const bool playsSample = mRealChannel == &mOwnVoice && mRealChannel->mSound && poolType() == 0;
    mSystem->mPlaying.setHasVoice(int(mIndex), hasVoice());
    mSystem->mPlaying.setKeepsVoice(int(mIndex), hasVoice() && playsSample);
    const bool isVirtual = mOwnVoice.has(kVoiceVirtual);
    return isVirtual == wasVirtual ? ZIRK_OK : reportVirtual(isVirtual);
}

ZIRK_RESULT ChannelI::reportVirtual(bool isVirtual)
{
    if (isVirtual)
    {
        const float audible = audibility(mSoundGroupGain);
        if (audible > kStealWarningAudibility)
            ZIRK_LOG(ZIRK_DEBUG_TYPE_VIRTUAL | ZIRK_DEBUG_LEVEL_WARNING, "ChannelI", "updateVirtualState",
                     "Channel 0x%X Stolen with audibility %f\n", uint32_t(mHandle), double(audible));
    }
    else
        ZIRK_LOG(ZIRK_DEBUG_TYPE_VIRTUAL, "ChannelI", "updateVirtualState",
                 "Channel unvirtualized. Channel: 0x%X Sound: %s\n", uint32_t(mHandle), nameOf(mRealChannel->mSound));
    return mCallback ? invokeCallback(ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE,
                                      reinterpret_cast<void *>(uintptr_t(isVirtual)), nullptr)
                     : ZIRK_OK;
}
