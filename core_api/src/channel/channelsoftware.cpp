// The voice that each channel owns. While the voice is real, its source unit (mSource) comes from a pool
// (DSPCodecPool). For System::playDSP, the source is mResampler, which plays the host's unit. While the voice is
// virtual, its source is the channel's mVirtualDSP. This unit makes no sound, and only advances the play position. When
// a voice becomes virtual or real, the mixer exchanges the two source units.
#include "channel/channelsoftware.h"

#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "dsp/dsp_codecpool.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"
#include "dsp/dsp_resampler.h"
#include "sound/soundi.h"

#include <algorithm>
#include <utility>

int sourcePoolOf(const SoundI &sound)
{
    return sound.mMode & ZIRK_CREATECOMPRESSEDSAMPLE && sound.mCodec ? int(sound.mCodec->mDescription.mKind) : 0;
}

ZIRK_RESULT ChannelSoftware::init(SystemCore *system)
{
    mSystem = system;
    if (system->mInitFlags & (ZIRK_INIT_CHANNEL_LOWPASS | ZIRK_INIT_CHANNEL_DISTANCEFILTER))
        ZIRK_TRY(system->createDSPByType(ZIRK_DSP_TYPE_LOWPASS_SIMPLE, &mLowPass));
    if (system->mInitFlags & ZIRK_INIT_CHANNEL_DISTANCEFILTER)
        ZIRK_TRY(system->createDSPByType(ZIRK_DSP_TYPE_HIGHPASS_SIMPLE, &mHighPass));
    return ZIRK_OK;
}

ZIRK_RESULT ChannelSoftware::close()
{
    ZIRK_TRY(stop());
    for (DSPI **filter : {&mLowPass, &mHighPass})
        if (*filter)
        {
            ZIRK_TRY((*filter)->release());
            *filter = nullptr;
        }
    return ZIRK_OK;
}

// --- Start and stop.

// Takes a source unit for the sound from its pool. If none is free, this doesn't fail, but returns the channel's
// mVirtualDSP, which makes the voice virtual.
ZIRK_RESULT ChannelSoftware::takeSource(DSPSource **source)
{
    DSPCodecPool *pool = nullptr;
    ZIRK_TRY(mSystem->getDSPCodecPool(sourcePoolOf(*mSound), &pool));
    if (pool->alloc(source, mChannel->mFlags & kChannelUsesReserve) == ZIRK_OK)
        (*source)->mResamplerMethod = mSystem->mAdvancedSettings.resamplerMethod; // the host may have changed it
    else
        *source = &mChannel->mVirtualDSP;
    return ZIRK_OK;
}

// Whether the mixer may still be running `unit`, a channel's mVirtualDSP, for the previous play of that channel. If it
// may, the command queue must be flushed before the unit plays the next sound. Each flush may wait for a mixer block,
// so this check saves time when many sounds start together. The result is false, for example, if the previous play has
// started and stopped since the mixer last executed commands.
static bool mayBeMixed(const DSPSource &unit)
{
    if (unit.isAvailable())
        return false;
    const SystemCrit queueLock(unit.mSystem, CRIT_DSP_QUEUE);
    return unit.mNumOutputs || unit.mJob.is(DSP_REPLACE_QUEUED) || !unit.hasEnded();
}

ZIRK_RESULT ChannelSoftware::alloc(SoundI *sound)
{
    resetPlayState();
    for (DSPI *filter : {mLowPass, mHighPass})
        if (filter)
            ZIRK_TRY(filter->reset()); // otherwise the end of the last sound could be heard again
    const int sourcePool = sourcePoolOf(*sound);
    // Compressed sounds can't play backwards. Pool 0 is for all other sounds.
    mMinFrequency = sourcePool ? std::max(mMinFrequency, 100.0f) : -mMaxFrequency;
    ZIRK_TRY(takeSource(&mSource));
    if (mSource == &mChannel->mVirtualDSP)
    {
        set(kVoiceVirtual);
        if (mayBeMixed(*mSource))
            ZIRK_TRY(mSystem->flushDSPQueueCmd(true)); // executes the queued commands now, so that mVirtualDSP is free
    }
    ZIRK_TRY(mSource->setSound(sound));
    mSource->mMode = sourceMode();
    mSource->mLoopPoints = mLoopPoints;
    mSource->postLoopCount(mLoopCount);
    return connectSource();
}

ZIRK_RESULT ChannelSoftware::alloc(DSPI *dsp)
{
    resetPlayState();
    if (dsp == mSystem->mMasterChannelGroup->mDSPHead)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ChannelSoftware", "alloc",
                 "Error.  the DSP passed to System::playDSP is already part of the DSP tree.  Connecting would result "
                 "in a circular dependency.\n");
        return ZIRK_ERR_DSP_CONNECT;
    }
    ZIRK_REQUIRE(dsp->mJob.is(DSP_FROM_HOST), ZIRK_ERR_DSP_SYSTEM_OWNED);
    // The output format of a unit with inputs depends on the signal that the host will connect later. Until then,
    // assume the mixer's format.
    const bool hasInputs = !dsp->isGenerator();
    int channels = 0;
    ZIRK_TRY(dsp->queryOutputFormat(hasInputs ? mSystem->mSpeakerModeChannels : 0,
                                    hasInputs ? mSystem->mSpeakerMode : ZIRK_SPEAKERMODE_DEFAULT, &channels, nullptr));

    DSPResamplerSetup setup;
    setup.mChannels = uint32_t(std::max(channels, 1));
    setup.mAllocate = true;
    DSPRegistration registration = *DSPResampler::getDescription();
    registration.mSetup = &setup;
    DSPI *unit = nullptr;
    ZIRK_TRY(mSystem->createDSP(&registration, nullptr, &unit));
    mResampler = static_cast<DSPResampler *>(unit);
    mSource = mResampler;
    mMinFrequency = -mMaxFrequency;
    ZIRK_TRY(mResampler->clearSound(int(setup.mChannels))); // the resampler plays a unit, not a sound
    mResampler->setInput(dsp);
    mResampler->mMode = uint32_t(mMode);
    mResampler->mLoopCount = int(mLoopCount);
    return connectSource();
}

// The mode for the source unit. Compressed sounds are decoded while they play and can't play backwards, so their loops
// are never bidirectional. mVirtualDSP gets the same mode, so that the position moves in the same way while the voice
// is virtual.
uint32_t ChannelSoftware::sourceMode() const
{
    return mSound && sourcePoolOf(*mSound) ? mMode & ~ZIRK_LOOP_BIDIRECTIONAL : uint32_t(mMode);
}

// Connects source -> high pass -> low pass -> tail of the channel's chain.
ZIRK_RESULT ChannelSoftware::connectSource()
{
    DSPI *nextUnit = mChannel->mDSPTail;
    for (DSPI *unit : {mLowPass, mHighPass, static_cast<DSPI *>(mSource)})
    {
        if (!unit)
            continue;
        unit->mOwner = mChannel;
        ZIRK_TRY(nextUnit->addInputInTree(unit));
        nextUnit = unit;
    }
    return ZIRK_OK;
}

// The unit that System::playDSP plays, if it starts and stops with this voice. Null if the unit is also in the chain of
// another channel or group, where it must keep running.
DSPI *ChannelSoftware::playedUnit() const
{
    return mDSP && !mDSP->mJob.is(DSP_IN_CHAIN) ? mDSP : nullptr;
}

ZIRK_RESULT ChannelSoftware::setUnitsActive(bool active)
{
    for (DSPI *unit : {mLowPass, mHighPass, static_cast<DSPI *>(mSource), playedUnit()})
        if (unit)
            ZIRK_TRY(unit->setActive(active));
    return ZIRK_OK;
}

int ChannelSoftware::resamplerChannels() const
{
    int channels = 0; // stays 0 if the resampler has no fixed format
    if (mResampler)
        mResampler->getChannelFormat(nullptr, &channels, nullptr);
    return std::max(channels, 1);
}

ZIRK_RESULT ChannelSoftware::start()
{
    if (!has(kVoicePaused))
        ZIRK_TRY(setUnitsActive(true));
    return ChannelReal::start();
}

ZIRK_RESULT ChannelSoftware::stop()
{
    ZIRK_TRY(setUnitsActive(false));
    for (DSPI *filter : {mLowPass, mHighPass})
        if (filter)
            ZIRK_TRY(filter->disconnectWithoutFade(true, true));
    if (mSource && mSource != mResampler)
    {
        mSource->markFreeAfterBlock();
        ZIRK_TRY(mSource->disconnectWithoutFade(false, true));
        mSource->releasePoolSlot();
    }
    mSource = nullptr;
    if (mResampler)
        ZIRK_TRY(mResampler->release());
    mResampler = nullptr;
    if (DSPI *unit = playedUnit())
        ZIRK_TRY(unit->disconnectWithoutFade(false, true));
    mFadeOutStartBlock = 0;
    mIsFrequencyNegative = false;
    mMinFrequency = 100;
    return ChannelReal::stop();
}

ZIRK_RESULT ChannelSoftware::isPlaying(bool *playing)
{
    ZIRK_REQUIRE(playing, ZIRK_ERR_BAD_ARGUMENT);
    *playing = false;
    if (mSource)
        ZIRK_ASSERT(mSound || mDSP, ZIRK_ERR_INTERNAL_FAULT);
    *playing = mSource && !mSource->hasEnded();
    if (!*playing)
        set(kVoicePlaying, false);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelSoftware::planFadeIn(uint64_t position)
{
    const bool isStarting = mChannel->mFlags & kChannelStarting;
    if (!isStarting && mChannel->hasBegun())
        return ZIRK_OK;
    set(kVoiceNeedsFadeIn, frameOf(position) != 0);
    // Normally the first unpause starts the fade-in. If the channel was already unpaused, start it now.
    return isStarting ? ZIRK_OK : fadeInIfNeeded();
}

ZIRK_RESULT ChannelSoftware::fadeInIfNeeded()
{
    if (!has(kVoiceNeedsFadeIn))
        return ZIRK_OK;
    set(kVoiceNeedsFadeIn, false);
    // A sound that plays backwards begins with its last sample, and needs no fade-in there.
    const bool isAtBeginning = isBackwards() && frameOf(mPosition) + 1 == mSource->mLength;
    return isAtBeginning ? ZIRK_OK : mChannel->mFader->refreshMix(); // refreshMix() starts a ramp from silence
}

ZIRK_RESULT ChannelSoftware::setPaused(bool paused)
{
    if (!paused)
        ZIRK_TRY(fadeInIfNeeded());
    const ChannelGroupI *group = mChannel->mChannelGroupParent;
    if (!group || !(group->mFlags & kGroupPaused)) // below a paused group, the mixer doesn't run the units anyway
        ZIRK_TRY(setUnitsActive(!paused));
    return ChannelReal::setPaused(paused);
}

// --- Real and virtual.

ZIRK_RESULT ChannelSoftware::setVirtual(bool makeVirtual)
{
    if (makeVirtual == has(kVoiceVirtual))
    {
        if (makeVirtual)
            return updateSleep();
        if (!has(kVoiceGoingVirtual))
            return ZIRK_OK;
        set(kVoiceGoingVirtual, false); // cancels a fade-out that has not ended yet
        return mChannel->applyVolume();
    }

    if (makeVirtual)
    {
        const uint32_t currentBlock = mSystem->mMixerBlockNumber;
        if (!has(kVoiceGoingVirtual))
        {
            mFadeOutStartBlock = currentBlock;
            set(kVoiceGoingVirtual);
            ZIRK_TRY(mChannel->applyLevels()); // starts the fade-out
        }
        const bool isFading = mChannel->hasBegun() && currentBlock - mFadeOutStartBlock < kFadeOutBlocks;
        if (isFading || !mChannel->mVirtualDSP.isAvailable())
            return ZIRK_OK;
        ZIRK_TRY(replaceSource(&mChannel->mVirtualDSP));
        set(kVoiceGoingVirtual, false);
        set(kVoiceVirtual);
        return ZIRK_OK;
    }

    DSPSource *source = mResampler;
    if (mSound)
        ZIRK_TRY(takeSource(&source));
    if (source == &mChannel->mVirtualDSP || !source->isAvailable())
        return ZIRK_OK; // no source unit is free, so the voice stays virtual
    ZIRK_TRY(replaceSource(source));
    set(kVoiceVirtual, false);
    if (mChannel->hasBegun()) // fade in, because the voice starts in the middle of the sound
        mChannel->mFlags |= kChannelMadeReal;
    return mChannel->sendMixToFader();
}

// Channels with units of the host never sleep. Neither do streams, because ChannelStream computes their position from
// the running source unit.
ZIRK_RESULT ChannelSoftware::updateSleep()
{
    DSPEmulated &source = mChannel->mVirtualDSP;
    DSPFader *fader = mChannel->mFader;
    const bool canSleep = mSound && mChannel->mRealChannel == this && mChannel->mDSPHead == mChannel->mDSPTail;
    const bool mustSleep = canSleep && !has(kVoicePaused) && fader->mFadePointData.mSettled;
    if (mustSleep == source.isAsleep() || source.mJob.is(DSP_REPLACE_QUEUED))
        return ZIRK_OK;
    return mustSleep ? mSystem->post(SleepCmd{&source, fader}) : mSystem->post(WakeCmd{&source});
}

// Replaces the source unit by `newSource`, which continues at the same position. The mixer exchanges the two units
// between two blocks. If `newSource` can't play the sound, it returns to its pool, and the call fails.
ZIRK_RESULT ChannelSoftware::replaceSource(DSPSource *newSource)
{
    DSPSource *oldSource = mSource;
    const uint32_t loopsPlayed = oldSource->mLoopsPlayed; // read before the position: see DSPSource::mLoopsPlayed
    uint64_t position = 0;
    ZIRK_TRY(oldSource->getPosition(&position));
    const ZIRK_RESULT result = mSound ? newSource->setSound(mSound) : newSource->clearSound(resamplerChannels());
    if (result != ZIRK_OK)
    {
        newSource->markFreeAfterBlock();
        newSource->releasePoolSlot();
        ZIRK_TRY(result);
    }
    newSource->mLoopsPlayed = loopsPlayed;
    newSource->mDistancePlayed = oldSource->mDistancePlayed;
    newSource->mMode = oldSource->mMode.load();
    newSource->mLength = oldSource->mLength;
    newSource->mLoopPoints = oldSource->mLoopPoints;
    newSource->mLoopCount = oldSource->getLoopCount(); // the mixer copies the count again when it exchanges the units
    newSource->setFrequency(oldSource->getFrequency());
    newSource->mOwner = mChannel;

    const bool wasActive = oldSource->mJob.is(DSP_ACTIVE_USER);
    newSource->mPendingPosition = position;
    newSource->mJob.set(DSP_REPLACE_QUEUED);
    newSource->mJob.set(DSP_ACTIVE_USER, wasActive);
    oldSource->mJob.set(DSP_DISCONNECT_QUEUED);
    oldSource->mJob.set(DSP_ACTIVE_USER, false);
    ZIRK_TRY(mSystem->post(ReplaceSourceCmd{oldSource, newSource, wasActive}));
    oldSource->releasePoolSlot();
    mSource = newSource;
    return ZIRK_OK;
}

// --- Frequency.

void ChannelSoftware::setFrequency(float frequency)
{
    if (frequency > mMaxFrequency)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "ChannelSoftware", "setFrequency",
                 "Warning!!! Extreme frequency being set (%.02f hz).  Possibly because of bad velocity in "
                 "set3DAttributes call.\n",
                 double(frequency));
        frequency = mMaxFrequency;
    }
    frequency = std::max(frequency, mMinFrequency);
    // In a bidirectional loop, the source changes its direction itself. A negative frequency would turn the source
    // again each time, for example with each change of the Doppler effect. So only the first one sets the direction.
    const bool wasNegative = std::exchange(mIsFrequencyNegative, frequency < 0);
    if (mSource)
        mSource->setFrequency(wasNegative && mMode & ZIRK_LOOP_BIDIRECTIONAL ? std::fabs(frequency) : frequency);
}

// --- Position and loops.

ZIRK_RESULT ChannelSoftware::setPosition(uint64_t position)
{
    if (mSound)
    {
        const bool willLoop = sourceMode() & (ZIRK_LOOP_NORMAL | ZIRK_LOOP_BIDIRECTIONAL) && getLoopCount() != 0;
        const uint64_t end = willLoop ? LoopPoints(mLoopPoints).end() : mSound->mLength;
        ZIRK_REQUIRE(!position || frameOf(position) < end, ZIRK_ERR_BAD_POSITION);
    }
    ZIRK_TRY(ChannelReal::setPosition(position));
    if (mChannel->mRealChannel == this)
        ZIRK_TRY(planFadeIn(position));
    if (mDSP)
        ZIRK_TRY(mDSP->setPosition(position));
    return mSource ? mSource->setPosition(position) : ZIRK_OK;
}

ZIRK_RESULT ChannelSoftware::rewind()
{
    mPosition = 0;
    return mSource ? mSource->setPosition(0) : ZIRK_OK;
}

ZIRK_RESULT ChannelSoftware::getPosition(uint64_t *position)
{
    ZIRK_REQUIRE(position, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mSource, ZIRK_ERR_BAD_HANDLE);
    return mSource->getPosition(position);
}

uint32_t ChannelSoftware::getLoopsPlayed() const
{
    return mSource ? mSource->mLoopsPlayed.load(std::memory_order_acquire) : 0;
}

uint64_t ChannelSoftware::getDistancePlayed() const
{
    return mSource ? uint64_t(mSource->mDistancePlayed) : 0;
}

bool ChannelSoftware::isBackwards() const
{
    return mSource && mSource->mDirection;
}

// Of the time units that ChannelI does not convert, this voice only supports the fraction of a sample.
ZIRK_RESULT ChannelSoftware::setPosition(uint32_t position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(unit == ZIRK_TIMEUNIT_PCMFRACTION, ZIRK_ERR_NOT_SUPPORTED);
    uint64_t currentPosition = 0;
    ZIRK_TRY(getPosition(&currentPosition));
    return setPosition(positionOf(frameOf(currentPosition)) | position);
}

ZIRK_RESULT ChannelSoftware::getPosition(uint32_t *position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(unit == ZIRK_TIMEUNIT_PCMFRACTION, ZIRK_ERR_NOT_SUPPORTED);
    uint64_t currentPosition = 0;
    ZIRK_TRY(getPosition(&currentPosition));
    *position = uint32_t(currentPosition);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelSoftware::setLoopPoints(LoopPoints points)
{
    ZIRK_TRY(ChannelReal::setLoopPoints(points));
    if (mSource)
        mSource->mLoopPoints = points;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelSoftware::setLoopCount(int count)
{
    ZIRK_TRY(ChannelReal::setLoopCount(count));
    if (mSource)
        mSource->postLoopCount(count);
    return ZIRK_OK;
}

int ChannelSoftware::getLoopCount() const
{
    return mSource ? mSource->getLoopCount() : int(mLoopCount);
}

ZIRK_RESULT ChannelSoftware::setMode(unsigned int mode)
{
    ZIRK_TRY(ChannelReal::setMode(mode));
    if (!mSource)
        return ZIRK_OK;
    const uint32_t newMode = sourceMode(), removedModes = mSource->mMode.exchange(newMode) & ~newMode;
    // The source unit may be on its way back in a bidirectional loop that has just been switched off. Setting the
    // frequency again restores its direction.
    return removedModes & ZIRK_LOOP_BIDIRECTIONAL ? mChannel->applyDoppler() : ZIRK_OK;
}
