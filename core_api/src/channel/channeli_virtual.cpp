// More channels can play than the mixer can mix. Each update sorts them by importance; the first ones have real voices,
// the others play on virtually.
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "dsp/dsp_codecpool.h"
#include "runtime/convert.h"
#include "sound/soundi.h"

#include <algorithm>

constexpr int kPriorityStep = 10001; // more than the whole range of loudness
static_assert(256 * kPriorityStep + 10000 < PlayingChannels::kLastKey);
constexpr float kStillHeard = 0.1f; // who turns virtual above this deserves a warning

// The lower the key, the more important the channel. `scale` is how finely loudness counts.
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
    gain = mOverallGain * gain + mOverallGainAdditive;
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

bool ChannelI::isInaudible() const
{
    if (!(mSystem->mInitFlags & ZIRK_INIT_VOL0_VIRTUAL) || mPriority == 0)
        return false;
    // What is heard through a reverb alone stays real.
    const float direct = mOcclusion.directPath() * mGeometryOcclusion.directPath() * mChannelGroupParent->mDirectPath;
    const float reverb = mOcclusion.reverbPath() * mGeometryOcclusion.reverbPath() * mChannelGroupParent->mReverbPath;
    const bool reverbOnly = direct == 0 && reverb > 0;
    return !reverbOnly && audibility(1) * mSoundGroupGain <= mSystem->mAdvancedSettings.vol0virtualvol;
}

ZIRK_RESULT ChannelI::updateEffectiveVolume()
{
    change(kControlAudibility);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::updateSortKey()
{
    ZIRK_REQUIRE(mRealChannel && mChannelGroupParent, ZIRK_ERR_BAD_HANDLE);
    if (mFlags & kChannelStarting || isInternal())
        return ZIRK_OK;
    const float audible = audibility(1);
    mSystem->mPlaying.setPaused(int(mIndex), mFlags & kControlPaused || mChannelGroupParent->mFlags & kGroupPaused);
    mSystem->mPlaying.setKey(int(mIndex), makeKey(mPriority, audible * mSoundGroupGain, 1000));
    mSystem->mPlaying.setInaudible(int(mIndex), isInaudible());
    mAudibilityKey = makeKey(mPriority, audible, 10000);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelI::isVirtual(bool *isVirtual)
{
    ZIRK_REQUIRE(isVirtual, ZIRK_ERR_BAD_ARGUMENT);
    *isVirtual = false;
    return mRealChannel ? mRealChannel->isVirtual(isVirtual) : ZIRK_ERR_BAD_HANDLE;
}

static const char *nameOf(const SoundI *sound)
{
    return sound ? sound->name() : "";
}

// Takes a place among the sources and voices, and says whether there was none left. A silent channel needs no source,
// but keeps its voice's place: it may be heard again at any time.
ZIRK_RESULT ChannelI::wantsVirtual(VoiceUse &use, bool *wanted)
{
    const SoundI *sound = mRealChannel->mSound;
    const auto log = [&](const char *reason)
    {
        ZIRK_LOG(ZIRK_DEBUG_TYPE_VIRTUAL, "ChannelI", "updateVirtualState",
                 "Channel virtualized. %s Channel: 0x%X Sound: %s\n", reason, uint32_t(mHandle), nameOf(sound));
        *wanted = true;
    };
    *wanted = false;
    if (isInaudible())
        log("Audiblity below vol0virtualvol.");
    else if (sound)
    {
        const int type = codecPoolType(*sound);
        DSPCodecPool *pool = nullptr;
        int total = 0;
        ZIRK_TRY(mSystem->getDSPCodecPool(type, &pool));
        ZIRK_TRY(pool->getUsage(nullptr, &total));
        if (use.mCodecs[type]++ >= total)
            log("All codecs in use.");
    }
    if (use.mVoices++ >= mSystem->mSoftwareChannels)
        log("All softwareChannels in use.");
    return ZIRK_OK;
}

// Would the next update give it a voice?
bool ChannelI::isAmongHeard() const
{
    const PlayingChannels &playing = mSystem->mPlaying;
    if (playing.isInaudible(int(mIndex)) ||
        !playing.isAmongFirst(mSystem->mSoftwareChannels, int(mIndex), [](int) { return true; }))
        return false;
    const auto poolOf = [](const ChannelI &channel)
    {
        const SoundI *sound = channel.mRealChannel ? channel.mRealChannel->mSound : nullptr;
        return sound ? codecPoolType(*sound) : 0;
    };
    const int type = poolOf(*this);
    if (type == 0) // as many sources as voices
        return true;
    DSPCodecPool *pool = nullptr;
    int total = 0;
    return mSystem->getDSPCodecPool(type, &pool) == ZIRK_OK && pool->getUsage(nullptr, &total) == ZIRK_OK &&
           playing.isAmongFirst(total, int(mIndex),
                                [&](int other) { return poolOf(mSystem->mChannel[other]) == type; });
}

// What starts or goes on now is heard at once when it matters more than one that has a voice. The next update takes the
// voice from that one.
ZIRK_RESULT ChannelI::claimVoice(bool starts)
{
    if (!mOwnVoice.has(kVoiceVirtual | kVoiceGoingVirtual) || !isAmongHeard())
        return ZIRK_OK;
    mFlags |= kChannelClaims;
    setFlag(kControlFirst3DUpdate, starts);
    const ZIRK_RESULT result = mRealChannel->setVirtual(false);
    mFlags &= ~(kChannelClaims | kControlFirst3DUpdate | kChannelMadeReal);
    return result;
}

// A unit may say that it is not to be interrupted.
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
    bool before = false;
    bool wanted = false;
    ZIRK_TRY(mRealChannel->isVirtual(&before));
    ZIRK_TRY(wantsVirtual(use, &wanted));
    wanted = wanted && !mustStayReal(mRealChannel->mDSP);
    ZIRK_TRY(mRealChannel->setVirtual(wanted));
    mFlags &= ~kChannelMadeReal;
    if (wanted == before || (!wanted && mRealChannel->has(kVoiceVirtual))) // no source was free
        return ZIRK_OK;

    return tellVirtual(wanted);
}

ZIRK_RESULT ChannelI::tellVirtual(bool isVirtual)
{
    if (isVirtual)
    {
        const float audible = audibility(mSoundGroupGain);
        if (audible > kStillHeard)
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
