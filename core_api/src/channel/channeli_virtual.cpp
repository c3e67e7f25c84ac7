// Decides which channels get real voices. Each update sorts all channels by a key: the smaller the key, the more
// important the channel.
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "dsp/dsp_codecpool.h"
#include "runtime/convert.h"
#include "sound/soundi.h"

#include <algorithm>
#include <climits>

constexpr int kPriorityStep = 10001; // more than the audibility can add, so that the priority always comes first
static_assert(256 * kPriorityStep + 10000 < PlayingChannels::kLastKey);
constexpr float kStealWarningAudibility = 0.1f; // log a warning when a more audible channel loses its voice

// Computes a sort key from the priority and, among equal priorities, the audibility. With a larger `scale`, smaller
// differences in audibility change the key.
static uint32_t makeSortKey(int priority, float audibility, float scale)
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

ZIRK_RESULT ChannelI::getAudibility(float *result)
{
    ZIRK_REQUIRE(result, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    *result = audibility(mSoundGroupGain);
    return ZIRK_OK;
}

// --- Which channels need a voice. Silent channels are less important than all others, whatever their priority, and
// never take a voice from them. When a channel starts or is unpaused, it doesn't wait for the next update: it gets a
// voice immediately if it is important enough.

bool ChannelI::isPausedOrMuted() const
{
    return mFlags & (kControlPaused | kControlMuted) ||
           mChannelGroupParent->mFlags & (kGroupPaused | kGroupSuspended) || isOutsideDelayWindow();
}

// Whether occlusion blocks the direct path completely. The result of audibility() doesn't show this: if m3DLevel is
// below 1, occlusion lowers the audibility less than the level that is heard.
bool ChannelI::isFullyOccluded() const
{
    return directGain() * mChannelGroupParent->mDirectGainOfGroups == 0;
}

bool ChannelI::isFaderSilent() const
{
    return mSoundGroupGain == 0 || soundGroupVolume() == 0 || ChannelControlI::isFaderSilent();
}

bool ChannelI::isHeardIndirectly() const
{
    if (isFullyOccluded() && feedsReverb())
        return true;
    for (const ChannelControlI *control = this; control && !(control->mFlags & kControlMuted);
         control = control->mChannelGroupParent)
    {
        if (control->isSignalUsedElsewhere())
            return true;
        if (control->isFaderSilent() || control->directGain() == 0)
            return false;
    }
    return false;
}

// Whether a reverb gets the channel's signal, from the channel's own sends or from those of a group above.
bool ChannelI::feedsReverb() const
{
    const auto hasReverbSend = [](const ChannelControlI &control)
    {
        for (int i = 0; i < ZIRK_REVERB_MAXINSTANCES; ++i)
            if (control.mSystem->mReverb[i] && control.reverbWet(i) != 0)
                return control.mChannelGroupParent->sendLevel() != 0;
        return false;
    };
    if (hostOcclusion().reverbGain() * mGeometryOcclusion.reverbGain() != 0 && !isFaderSilent() && hasReverbSend(*this))
        return true;
    // The signal reaches the reverb send of a group only if the channel and all groups up to that one are audible and
    // not fully occluded.
    for (const ChannelControlI *control = this; control->mChannelGroupParent; control = control->mChannelGroupParent)
    {
        if (control->directGain() == 0 || control->isFaderSilent() || control->mFlags & kControlMuted)
            return false;
        if (control != this && hasReverbSend(*control))
            return true;
    }
    return false;
}

ZIRK_RESULT ChannelI::updateEffectiveVolume()
{
    // If a sound starts before the next update, its sort key is compared with the keys of channels that have a voice.
    // So mark these keys as outdated.
    if (mSystem->mPlaying.hasRealVoice(int(mIndex)))
        mSystem->mPlaying.setSortKeysOutdated(true);
    markChanged(kControlAudibilityChanged);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::updateSortKey()
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    const float unmutedAudibility = audibility(1);
    const float heardLevel = unmutedAudibility * mSoundGroupGain * std::fabs(soundGroupVolume());
    const bool hasMinimumLevel = mSystem->mInitFlags & ZIRK_INIT_VOL0_VIRTUAL && mPriority != 0;
    const bool isTooSoft = hasMinimumLevel && heardLevel <= mSystem->mAdvancedSettings.vol0virtualvol;
    const bool isUnheard = (isTooSoft || heardLevel == 0 || isFullyOccluded()) && !isHeardIndirectly();
    setFlag(kChannelOutsideDelayWindow, isOutsideDelayWindow());

    PlayingChannels &playing = mSystem->mPlaying;
    const int index = int(mIndex);
    // A silent channel may have a voice, but is less important than all audible channels.
    playing.setSilent(index, isUnheard || isPausedOrMuted());
    // Channels that are too soft become virtual even when there are free voices. But not while they are paused: the
    // mixer doesn't run a paused voice, so it costs nothing, and it may still be fading out.
    const bool isSuspended = mFlags & kControlPaused || mChannelGroupParent->mFlags & (kGroupPaused | kGroupSuspended);
    playing.setInaudible(index, isTooSoft && isUnheard && !isSuspended);
    playing.setKey(index, makeSortKey(mPriority, unmutedAudibility * mSoundGroupGain, 1000));
    // mAudibilityKey is the channel's rank in its sound group. Until the channel has started, this key stays
    // kNotStarted, and the group ignores the channel.
    if (!(mFlags & kChannelStarting))
        mAudibilityKey = makeSortKey(mPriority, unmutedAudibility, 10000);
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

// A channel that plays a unit of the host (System::playDSP) takes no source unit, and counts like a sample: pool 0 has
// a source unit for each voice, and so never runs out.
int ChannelI::sourcePool() const
{
    const SoundI *sound = mRealChannel->mSound;
    return sound ? sourcePoolOf(*sound) : 0;
}

static const char *nameOf(const SoundI *sound)
{
    return sound ? sound->name() : "";
}

// A sample that waits for its start time is not counted yet: it uses one of the spare source units. Compressed sounds
// are always counted, because there are not enough spare decoders.
void VoiceUse::add(const ChannelI &channel)
{
    const int pool = channel.sourcePool();
    if (channel.isStartPending() && pool == 0)
        return;
    ++mSourceUnits[pool];
    ++mVoices;
}

int ChannelI::sourceUnits() const
{
    if (!mRealChannel->mSound)
        return INT_MAX;
    DSPCodecPool *pool = nullptr;
    int units = 0;
    if (mSystem->getDSPCodecPool(sourcePool(), &pool) == ZIRK_OK)
        pool->getUsage(nullptr, &units);
    return units;
}

// Channels that become virtual count, too.
bool ChannelI::mustBeVirtual(VoiceUse &use)
{
    bool isRefused = false;
    const auto refuseIf = [&](bool condition, const char *reason)
    {
        if (!condition)
            return;
        ZIRK_LOG(ZIRK_DEBUG_TYPE_VIRTUAL, "ChannelI", "updateVirtualState",
                 "Channel virtualized. %s Channel: 0x%X Sound: %s\n", reason, uint32_t(mHandle),
                 nameOf(mRealChannel->mSound));
        isRefused = true;
    };
    const bool isInaudible = mSystem->mPlaying.isInaudible(int(mIndex));
    refuseIf(isInaudible, "Audiblity below vol0virtualvol.");
    refuseIf(!isInaudible && use.mSourceUnits[sourcePool()] >= sourceUnits(), "All codecs in use.");
    refuseIf(use.mVoices >= mSystem->mSoftwareChannels, "All softwareChannels in use.");
    use.add(*this);
    return isRefused;
}

ZIRK_RESULT ChannelI::updateOtherSortKeys()
{
    PlayingChannels &playing = mSystem->mPlaying;
    if (!playing.areSortKeysOutdated())
        return ZIRK_OK;
    for (const int index : playing)
        if (!playing.isSilent(index) && mSystem->mChannel[index].mFlags & kControlAudibilityChanged)
            ZIRK_TRY(mSystem->mChannel[index].updateImportance());
    playing.setSortKeysOutdated(false);
    return ZIRK_OK;
}

// For a real voice, a voice and a source unit must still be free when all channels of the same or higher importance
// have theirs.
bool ChannelI::wouldGetRealVoice() const
{
    const PlayingChannels &playing = mSystem->mPlaying;
    if (playing.isSilent(int(mIndex)))
        return false;
    VoiceUse use;
    const int pool = sourcePool(), unitsInPool = sourceUnits();
    const auto isFree = [&]
    { return use.mVoices < mSystem->mSoftwareChannels && use.mSourceUnits[pool] < unitsInPool; };
    playing.visitMoreImportant(int(mIndex),
                               [&](int other)
                               {
                                   use.add(mSystem->mChannel[other]);
                                   return isFree();
                               });
    return isFree();
}

// If all source units are in use, an audible channel gets a spare one, and the next update takes a voice from a less
// important channel.
ZIRK_RESULT ChannelI::makeVoiceReal()
{
    setFlag(kChannelUsesReserve, !mSystem->mPlaying.isSilent(int(mIndex)));
    const ZIRK_RESULT result = mRealChannel->setVirtual(false);
    mFlags &= ~(kChannelUsesReserve | kChannelMadeReal);
    return result;
}

// Whether the channel must never become virtual, because only its unit can tell when the sound has ended. Such a unit,
// played by System::playDSP, reports in a data parameter that its sound ends by itself.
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
    const bool wasVirtual = mOwnVoice.has(kVoiceVirtual), wasFadingOut = mOwnVoice.has(kVoiceGoingVirtual);
    const bool becomesVirtual = mustBeVirtual(use) && !mustStayReal(mRealChannel->mDSP);
    ZIRK_TRY(becomesVirtual ? mRealChannel->setVirtual(true) : makeVoiceReal());
    // A sample keeps its voice even when the channel is silent, as long as there are enough voices for all channels.
    const bool playsSample = mRealChannel == &mOwnVoice && mRealChannel->mSound && sourcePool() == 0;
    mSystem->mPlaying.setHasRealVoice(int(mIndex), hasRealVoice());
    mSystem->mPlaying.setKeepsVoice(int(mIndex), hasRealVoice() && playsSample);
    // The channel stays real while its voice fades out. In each update until then, the host is told that the channel
    // becomes virtual. If the channel gets its voice back before the end of the fade-out, the host is told this, too.
    if (becomesVirtual)
        return wasVirtual ? ZIRK_OK : reportVirtual(true);
    const bool isReal = !mOwnVoice.has(kVoiceVirtual);
    return isReal && (wasVirtual || wasFadingOut) ? reportVirtual(false) : ZIRK_OK;
}

ZIRK_RESULT ChannelI::reportVirtual(bool isVirtual)
{
    if (isVirtual)
    {
        const float lostAudibility = audibility(mSoundGroupGain);
        if (lostAudibility > kStealWarningAudibility)
            ZIRK_LOG(ZIRK_DEBUG_TYPE_VIRTUAL | ZIRK_DEBUG_LEVEL_WARNING, "ChannelI", "updateVirtualState",
                     "Channel 0x%X Stolen with audibility %f\n", uint32_t(mHandle), double(lostAudibility));
    }
    else
        ZIRK_LOG(ZIRK_DEBUG_TYPE_VIRTUAL, "ChannelI", "updateVirtualState",
                 "Channel unvirtualized. Channel: 0x%X Sound: %s\n", uint32_t(mHandle), nameOf(mRealChannel->mSound));
    return mCallback ? invokeCallback(ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE,
                                      reinterpret_cast<void *>(uintptr_t(isVirtual)), nullptr)
                     : ZIRK_OK;
}
