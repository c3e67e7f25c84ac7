// Creates, resets and frees units, and changes their settings.
#include "dsp/dspi.h"

#include "core/position.h"
#include "core/systemobjects.h"
#include "core/threadsafe.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_emulated.h"
#include "dsp/dsp_metering.h"
#include "dsp/dspi_declick.h"
#include "runtime/give.h"
#include "runtime/live_objects.h"
#include "runtime/strings.h"

#include <cmath>

DSPI::~DSPI()
{
    if (mSystem)
        gSystemObjects<DSPI>.remove(this, mSystem);
}

ZIRK_RESULT DSPI::validate(const void *handle, DSPI **unit, SystemLockScope *scope)
{
    const ZIRK_RESULT result = findObjectOf(handle, unit, scope);
    ZIRK_REQUIRE(result == ZIRK_OK, result);
    return (*unit)->mJob.is(DSP_RELEASING) ? ZIRK_ERR_BAD_HANDLE : ZIRK_OK;
}

ZIRK_RESULT DSPI::callEvent(DSPEvent event, void *data1, void *data2)
{
    return mRegistration.mEventMask & event && mRegistration.mEvent ? mRegistration.mEvent(&mState, event, data1, data2)
                                                                    : ZIRK_OK;
}

void DSPI::wakeAndMarkGraphChanged()
{
    if (DSPEmulated *voice = mJob.mSleepingVoice)
        mSystem->mSleepingVoices->wake(*voice);
    if (mSystem && mSystem->mDSPJobList)
        mSystem->mDSPJobList->markChanged();
}

const char *DSPI::name() const
{
    if (mRegistration.mName)
        return mRegistration.mName;
    return mRegistration.mDescription ? mRegistration.mDescription->name : "";
}

// The process callback of a unit that has a `read` callback instead.
static ZIRK_RESULT processByRead(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                                 ZIRK_DSP_BUFFER_ARRAY *out, bool inputsidle, ZIRK_DSP_PROCESS_OPERATION operation)
{
    const DSPI &unit = *DSPI::from(state);
    const ZIRK_DSP_DESCRIPTION &description = *unit.mRegistration.mDescription;
    const int channels = in->buffernumchannels[0];
    if (operation == ZIRK_DSP_PROCESS_PERFORM)
    {
        out->buffernumchannels[0] = channels;
        return description.read(state, in->buffers[0], out->buffers[0], length, channels, out->buffernumchannels);
    }
    const DSPI::Format own = unit.ownFormat();
    out->buffernumchannels[0] = own.channels ? own.channels : channels;
    out->speakermode = own.mode ? own.mode : in->speakermode;
    return description.processquery ? description.processquery(state, inputsidle, length, 0, channels, in->speakermode)
                                    : ZIRK_OK;
}

ZIRK_RESULT DSPI::init(const DSPRegistration *registration)
{
    ZIRK_REQUIRE(registration, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(gSystemObjects<DSPI>.add(this, mSystem), ZIRK_ERR_NO_MEMORY);
    mRegistration = *registration;
    mChannels = registration->mChannels;
    mState.instance = this;
    mState.speakermode = ZIRK_SPEAKERMODE_DEFAULT;
    mJob.mUnit = this;
    mJob.mTick = 0;
    mJob.set(DSP_ACTIVE | DSP_IN_CHAIN, false);
    mLastOutputChannels = 0;
    if (mSystem->mInitFlags & ZIRK_INIT_METER_ALL)
        ZIRK_TRY(setMeteringEnabled(false, true));

    const ZIRK_DSP_DESCRIPTION *description = mRegistration.mDescription;
    if (!description)
        return ZIRK_OK;
    mUserData = description->userdata;
    mProcess = description->process ? description->process : description->read ? processByRead : nullptr;
    ZIRK_TRY(mSystem->callInternalCallback(INTERNAL_DSPINITIALISED, this, nullptr));
    if (description->read && !mRegistration.mConstruct)
        ZIRK_TRY(
            mSystem->mDSPBufferPool.reserveWidestBuffer(uint64_t(mSystem->mDSPBlockSize) * ZIRK_MAX_CHANNEL_WIDTH));
    if (description->create)
        ZIRK_TRY(description->create(&mState));
    if (getDataParameterIndex(ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN, nullptr) == ZIRK_OK)
        mJob.set(DSP_READS_SIDECHAIN);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::release()
{
    if (!mSystem)
        return ZIRK_OK;
    ZIRK_REQUIRE(!mJob.is(DSP_SYSTEM_OWNED), ZIRK_ERR_DSP_SYSTEM_OWNED);
    const WeakRef self(this);
    // Stops the channel that plays the unit. No channel plays the units of a pool, so there is nothing to stop for
    // them. A pool may also release them on a thread that opens sounds, and such a thread must not touch the channels.
    if (!mJob.is(DSP_IN_CHAIN) && !mJob.is(DSP_OWNER_FREES))
        ZIRK_TRY(mSystem->stopDSP(this)); // a callback of the host may release the unit, or insert it into a chain
    ZIRK_REQUIRE(!self.isGone(), ZIRK_ERR_BAD_HANDLE);
    if (mJob.is(DSP_IN_CHAIN))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "DSPI", "release",
                 "WARNING.  Failed to release because unit is still attached.  Use removeDSP function first.\n");
        return ZIRK_ERR_DSP_STILL_LINKED;
    }
    if (inGraph() && !mJob.is(DSP_OWNER_FREES))
    {
        // First the mixer disconnects the unit, then the next update frees it.
        mJob.set(DSP_RELEASING);
        const ZIRK_RESULT result = mSystem->post(DisconnectAllCmd{this, true, true, true, true});
        mJob.set(DSP_RELEASING, result == ZIRK_OK);
        return result;
    }
    if (inGraph())
        ZIRK_TRY(disconnectFrom(nullptr));
    else
        ZIRK_TRY(disconnectFromInternal(nullptr, nullptr, true));
    ZIRK_TRY(mSystem->flushDSPQueueCmd(true));
    mSystem->lockDSPGraph(); // the lock of the graph guards all buffers
    releaseBuffers();
    mSystem->unlockDSPGraph();
    return releaseInternal();
}

void DSPI::addToHostUnits()
{
    mJob.set(DSP_FROM_HOST);
    SystemCrit lock(mSystem, CRIT_DSP_RELEASE);
    mSystem->mHostUnits.pushBack(this);
}

ZIRK_RESULT DSPI::releaseByHost()
{
    ZIRK_REQUIRE(mJob.is(DSP_FROM_HOST), ZIRK_ERR_DSP_SYSTEM_OWNED);
    return release();
}

ZIRK_RESULT DSPI::releaseInternal()
{
    const ZIRK_DSP_DESCRIPTION *description = mRegistration.mDescription;
    if (description && description->release)
        description->release(&mState);
    const ZIRK_RESULT result = returnParameterData();
    if (mMeters)
        setMeteringEnabled(false, false);
    if (mJob.is(DSP_FROM_HOST))
    {
        SystemCrit lock(mSystem, CRIT_DSP_RELEASE);
        mSystem->mHostUnits.unlink(this);
    }
    if (mJob.is(DSP_FROM_PLUGIN))
        mSystem->onPluginDSPFreed(mRegistration.mHandle);
    if (mJob.is(DSP_OWNS_DESCRIPTION))
        MemPool::global().free(const_cast<ZIRK_DSP_DESCRIPTION *>(description));
    mRegistration.mDescription = nullptr;
    mJob.set(DSP_OWNS_DESCRIPTION, false);
    gSystemObjects<DSPI>.remove(this, mSystem); // a pool may keep the object for its next unit
    if (mJob.is(DSP_OWNER_FREES))
        return result;

    void *memory = mMemory ? mMemory : this;
    this->~DSPI();
    MemPool::global().free(memory);
    return result;
}

ZIRK_RESULT DSPI::reset()
{
    if (inGraph())
        ZIRK_TRY(mSystem->post(ResetCmd{this, false}));
    else
        ZIRK_TRY(resetInternal(false));
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::resetByHost()
{
    return inGraph() ? mSystem->post(ResetCmd{this, true}) : resetInternal(true);
}

// Does the unit's output reach the head of a graph, either of the mixer's graph or of one that a host plays? The answer
// is also yes for a unit whose clock is stopped. The search first goes up the tree of channels and groups, which is up
// to date even if a chain has just changed. From the top of this tree, the search follows DSPClock::mParent, which the
// mixer has set in its last block.
static bool reachesGraphHead(const DSPI &unit)
{
    TreeWalk walk(&unit);
    do
        if (!walk->mJob.is(DSP_ACTIVE))
            return false;
    while (walk.moveUp());
    if (const DSPJobList *const jobs = walk->mSystem->mDSPJobList; jobs && jobs->mHead == &*walk)
        return true;
    const DSPJob *job = &walk->mJob;
    while (job && job->is(DSP_ACTIVE) && job->mParent != job)
        job = job->mParent;
    return job && job->is(DSP_ACTIVE);
}

// Prepares a reset by the host while a sound is playing: the last output fades out, and the input fades in. If the
// input started abruptly, an echo would repeat the click. A sound that begins in the next block does not fade in, so
// its attack stays unchanged.
static ZIRK_RESULT resetMidSound(DSPI &unit)
{
    if (std::exchange(unit.mMustCrossfadeOutput, true))
        return ZIRK_OK;
    const uint32_t lastTick = unit.mJob.mTick;
    for (const DSPConnectionI *input : unit.mJob.mInputs)
        if (input->wasMixedIn(lastTick) && input->mInputUnit->mLastOutput.mTick == lastTick &&
            !(input->mFlags & CONNECTION_SIDECHAIN))
            ZIRK_TRY(fadeInInput(*input, *input->mInputUnit, lastTick + 1, input->mMixedOutputChannels));
    return ZIRK_OK;
}

// Calls clearSoundHistory() for the unit and the units above it in its chain.
static void clearChainHistory(DSPI &lowest)
{
    DSPI *top = &lowest;
    for (DSPI *unit = &lowest; unit;)
    {
        top = unit;
        unit->clearSoundHistory();
        DSPI *unitAbove = nullptr;
        for (const DSPConnectionI *output : unit->mOutputs)
            if (output->isInChain())
                unitAbove = output->mOutputUnit;
        unit = unitAbove;
    }
    // If the chain was disconnected, its sound has already faded out in the units that the chain fed. The sound must
    // not fade out a second time inside the chain.
    const bool isDisconnected = !unitAboveInTree(top) && !reachesGraphHead(*top);
    for (DSPI *unit = isDisconnected ? top : nullptr; unit; unit = unitBelowInChain(unit))
    {
        unit->clearSoundHistory();
        for (DSPConnectionI *input : unit->mJob.mInputs)
            input->clearSoundHistory();
    }
    lowest.mHasRun = false;
}

ZIRK_RESULT DSPI::resetInternal(bool byHost)
{
    resetMeters(*this);
    const bool isHeard = byHost && hadOutput() && reachesGraphHead(*this);
    // A unit that starts in mid-sound still needs its history, for the crossfade at its start.
    if (!isHeard && !mWetDry.mStartsMidSound)
        clearChainHistory(*this);
    if (isHeard && !mWetDry.mStartsMidSound && !isPassThrough())
        ZIRK_TRY(resetMidSound(*this));
    const ZIRK_DSP_DESCRIPTION *description = mRegistration.mDescription;
    return description && description->reset ? description->reset(&mState) : ZIRK_OK;
}

ZIRK_RESULT DSPI::setActive(bool active)
{
    if (active == mJob.is(DSP_ACTIVE_USER))
        return ZIRK_OK;
    if (inGraph())
        ZIRK_TRY(mSystem->post(SetActiveCmd{this, active}));
    else
        setActiveInternal(active);
    mJob.set(DSP_ACTIVE_USER, active);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::setActiveInternal(bool active)
{
    if (active != mJob.is(DSP_ACTIVE))
        wakeAndMarkGraphChanged();
    mJob.set(DSP_ACTIVE, active);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::setClockStopped(bool stopped)
{
    if (inGraph())
        ZIRK_TRY(mSystem->post(SetClockStoppedCmd{this, stopped}));
    else
        setClockStoppedInternal(stopped);
    return ZIRK_OK;
}

void DSPI::setClockStoppedInternal(bool stopped)
{
    wakeAndMarkGraphChanged();
    mJob.mStopsClock = stopped;
}

ZIRK_RESULT DSPI::setBypass(bool bypass)
{
    mJob.set(DSP_BYPASS, bypass); // the mixer reads the flag in its next block
    return ZIRK_OK;
}

void DSPI::setMonitored(bool monitored)
{
    mJob.set(DSP_MONITORED, monitored);
    if (mOwner)
        mSystem->mPlaying.queueAllChannels();
}

ZIRK_RESULT DSPI::setWetDryMix(float prewet, float postwet, float dry)
{
    const auto snapToOne = [](float value) { return value > 0.99999f && value < 1.00001f ? 1.0f : value; };
    ZIRK_TRY(std::isfinite(prewet) && std::isfinite(postwet) && std::isfinite(dry) ? ZIRK_OK : ZIRK_ERR_BAD_FLOAT);
    const WetDry mix = {snapToOne(prewet), snapToOne(postwet), snapToOne(dry)};
    if (mix == mWetDry.mUser)
        return ZIRK_OK;
    ZIRK_TRY(mSystem->post(SetWetDryCmd{this, mix.mPreWet, mix.mPostWet, mix.mDry}));
    mWetDry.mUser = mix;
    return ZIRK_OK;
}

void DSPI::setWetDryMixInternal(float prewet, float postwet, float dry)
{
    const bool isHeard = endedAudibly() || mInputTick == mJob.mTick;
    const bool isBypassSettled = mWetDry.isBypassSettled();
    mWetDry.mGains = {prewet, postwet, dry};
    mWetDry.startRamp();
    if (isBypassSettled || !isHeard) // nothing is heard of the old levels, so no ramp is needed
        mWetDry.snapToTarget();
}

ZIRK_RESULT DSPI::getWetDryMix(float *prewet, float *postwet, float *dry)
{
    give(prewet, mWetDry.mUser.mPreWet);
    give(postwet, mWetDry.mUser.mPostWet);
    give(dry, mWetDry.mUser.mDry);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::setPitch(float pitch, bool queued)
{
    ZIRK_ASSERT(pitch >= 0, ZIRK_ERR_BAD_ARGUMENT);
    constexpr float kHighestPitch = 256.0f;
    if (pitch > kHighestPitch)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "DSPI", "setPitch",
                 "Extreme pitch being set (%.02f). Possibly because of bad velocity in set3DAttributes call.\n", pitch);
        pitch = kHighestPitch;
    }
    if (queued && inGraph())
    {
        ZIRK_TRY(mSystem->post(SetPitchCmd{this, pitch}));
        return ZIRK_OK;
    }
    const uint32_t fixedPointPitch = uint32_t(pitch * float(DSPClock::kUnity));
    if ((fixedPointPitch == 0) != (mJob.mPitch == 0) || mJob.mSleepingVoice)
        wakeAndMarkGraphChanged();
    mJob.mPitch = fixedPointPitch;
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::setPosition(uint64_t position)
{
    if (!inGraph())
    {
        setPositionInternal(position);
        return ZIRK_OK;
    }
    // Under this lock, no command is executed, so only the new command can clear the flag.
    SystemCrit lock(mSystem, CRIT_DSP_QUEUE);
    ZIRK_TRY(mSystem->post(SetPositionCmd{this, position}));
    mPendingPosition = position;
    mJob.set(DSP_POSITION_QUEUED);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getPosition(uint64_t *position)
{
    ZIRK_REQUIRE(position, ZIRK_ERR_BAD_ARGUMENT);
    if (!mJob.is(DSP_POSITION_QUEUED | DSP_REPLACE_QUEUED))
        return getPositionInternal(position);
    *position = mPendingPosition;
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::setPositionInternal(uint64_t position)
{
    const ZIRK_DSP_DESCRIPTION *description = mRegistration.mDescription;
    if (description && description->setposition)
        ZIRK_TRY(description->setposition(&mState, frameOf(position)));
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getPositionInternal(uint64_t *)
{
    assertionFailed("0", __FILE__, __LINE__, __func__);
    return ZIRK_ERR_NOT_SUPPORTED;
}

ZIRK_RESULT DSPI::setChannelFormat(uint32_t channelmask, int numchannels, ZIRK_SPEAKERMODE speakermode)
{
    ZIRK_REQUIRE(numchannels >= 0 && numchannels <= ZIRK_MAX_CHANNEL_WIDTH, ZIRK_ERR_BAD_ARGUMENT);
    if (channelmask)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "DSPI", "setChannelFormat", "Ignoring channelmask (deprecated).\n");
    const Format formatBefore = ownFormat();
    if (speakermode != ZIRK_SPEAKERMODE_DEFAULT || numchannels == 0)
    {
        speakerMode().store(speakermode, std::memory_order_relaxed);
        if (numchannels == 0)
            numchannels = speakerModeChannels(speakermode);
    }
    mChannels = numchannels;
    // If the unit is the fader of a group, the groups inside this group take over the new format.
    if (isChannelOrGroupFader() && ownFormat() != formatBefore && mSystem->mDSPJobList)
        mSystem->mDSPJobList->markChanged();
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getChannelFormat(uint32_t *channelmask, int *numchannels, ZIRK_SPEAKERMODE *speakermode)
{
    give(channelmask, 0);
    give(numchannels, mChannels);
    give(speakermode, mState.speakermode);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::queryOutputFormat(int inchannels, ZIRK_SPEAKERMODE inspeakermode, int *outchannels,
                                    ZIRK_SPEAKERMODE *outspeakermode)
{
    Format format;
    const auto memoryOwner = setMemoryOwner();
    mSystem->lockDSPGraph();
    callEvent(DSP_EVENT_CLOCK);
    const ZIRK_RESULT result = queryOutput({inchannels, inspeakermode}, 0, false, mJob.is(DSP_BYPASS), &format);
    mSystem->unlockDSPGraph();
    give(outchannels, format.channels);
    give(outspeakermode, format.mode);
    return result == ZIRK_ERR_DSP_DONTPROCESS || result == ZIRK_ERR_DSP_SILENCE ? ZIRK_OK : result;
}

ZIRK_RESULT DSPI::getOutputChannelFormat(uint32_t, int inchannels, ZIRK_SPEAKERMODE inspeakermode, uint32_t *outmask,
                                         int *outchannels, ZIRK_SPEAKERMODE *outspeakermode)
{
    give(outmask, 0);
    queryOutputFormat(inchannels, inspeakermode, outchannels, outspeakermode); // the unit has a format even if it fails
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getInfo(char *name, uint32_t *version, int *channels, int *configwidth, int *configheight)
{
    constexpr int kNameSize = sizeof(ZIRK_DSP_DESCRIPTION::name);
    const ZIRK_DSP_DESCRIPTION *description = mRegistration.mDescription;
    if (name)
        ZIRK_strcpy_safe(name, this->name(), kNameSize);
    give(version, description ? description->version : 0);
    give(channels, description ? int(mChannels) : 0);
    int width = 0, height = 0;
    ZIRK_TRY(callEvent(DSP_EVENT_CONFIG_SIZE, &width, &height));
    give(configwidth, width);
    give(configheight, height);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getType(ZIRK_DSP_TYPE &type)
{
    type = ZIRK_DSP_TYPE(mRegistration.mType);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getCPUUsage(uint32_t *exclusive, uint32_t *inclusive)
{
    if (!mSystem->isProfiled())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "DSPI", "getCPUUsage",
                 "DSP Profiling not enabled. Use ZIRK_INIT_PROFILE_ENABLE.\n");
        return ZIRK_ERR_WRONG_TYPE;
    }
    give(exclusive, mCPUExclusive);
    give(inclusive, mCPUInclusive);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::showConfigDialog(void *window, bool show)
{
    ZIRK_REQUIRE(mRegistration.mEvent && mRegistration.mEventMask & DSP_EVENT_DIALOG, ZIRK_ERR_NOT_SUPPORTED);
    return callEvent(DSP_EVENT_DIALOG, window, reinterpret_cast<void *>(uintptr_t(show)));
}
