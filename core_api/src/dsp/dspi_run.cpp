// One block of the graph. DSPI::read runs all units in order, inputs first. Each unit (runJob) finds its mixed inputs
// in its buffer, turns them into its output (runUnit), and mixes this output into the buffers of the units that it
// feeds (mixIntoOutputs). Where a connection does not change the signal, the units at its two ends share one buffer.
// When the graph changes between two blocks, the last frames of inputs that were cut (the declick frames) are continued
// and fade out: see dspi_declick.cpp. The words head, bus, chain, above and below are explained in dspi.h.
//
// Besides the mixer's graph there are other graphs: when a host plays a unit, a resampler runs this unit and all units
// below it as a graph of its own. A unit may belong to several graphs: see mForOtherGraphs.
//
// Functions that run for each voice in each block are marked with [[gnu::hot]]. The linker puts all of them side by
// side, so that they fit into the instruction cache together.
#include "dsp/dspi.h"

#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_metering.h"
#include "dsp/mix_kernels.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// The buffer array that a unit's process callback gets: one buffer, or none.
struct ProcessBuffers : ZIRK_DSP_BUFFER_ARRAY
{
    ProcessBuffers(int bufferCount, int channels, ZIRK_SPEAKERMODE mode, float *samples)
        : ZIRK_DSP_BUFFER_ARRAY{std::clamp(bufferCount, 0, 1), &mChannels, &mMask, &mSamples, mode},
          mChannels(channels),
          mSamples(samples)
    {
    }
    ProcessBuffers(const ProcessBuffers &) = delete;
    ProcessBuffers &operator=(const ProcessBuffers &) = delete;

    int mChannels;
    unsigned int mMask = 0; // channel mask; not used
    float *mSamples;
};

// Do two formats have the same channels in the same order? ZIRK_SPEAKERMODE_DEFAULT stands for the usual speaker mode
// with this number of channels.
static bool isSameLayout(int channels, ZIRK_SPEAKERMODE mode, int otherChannels, ZIRK_SPEAKERMODE otherMode)
{
    const auto resolveDefault = [channels](ZIRK_SPEAKERMODE givenMode)
    { return givenMode == ZIRK_SPEAKERMODE_DEFAULT ? speakerModeFromChannels(channels) : givenMode; };
    return channels == otherChannels && (mode == otherMode || resolveDefault(mode) == resolveDefault(otherMode));
}

// How the output of a unit is written to the input buffer of the next unit.
enum class DSPI::MixMode : uint8_t
{
    SHARE,     // both units share one buffer, and nothing is mixed
    OVERWRITE, // the buffer is new and undefined, so the output replaces its content
    ADD
};

// A linear ramp of the wet and dry levels (see setWetDryMix). One of the three levels is selected by a pointer to its
// field, such as &WetDry::mDry.
struct DSPI::LevelRamp
{
    // Does the ramp add any of the unprocessed signal to the output?
    bool hasDry() const { return start.mDry != 0.0f || end.mDry != 0.0f; }
    // Does this level stay at 1?
    bool isUnity(float WetDry::*level) const { return start.*level == 1.0f && end.*level == 1.0f; }
    // Multiplies the samples by this level.
    void apply(float WetDry::*level, float *samples, int channels, uint32_t length) const
    {
        applyGainRamp(samples, channels, length, start.*level, end.*level, frames);
    }

    WetDry start, end; // the levels at the start and at the end of the ramp
    uint32_t frames;   // length of the ramp; it may end in a later block
};

// Releases a unit's input if it is two or more blocks old. This happens when the unit has not run for some blocks. An
// input from the last block is still valid: it may come from a send whose source runs after the unit. An input from
// another graph, whose block numbers may be higher, is released as well.
static void releaseOldInput(DSPBufferHandle &input, uint32_t tick)
{
    if (!input.isEmpty() && tick - input.mTick >= 2)
        input.release();
}

// Stores the time that the unit has taken for the block `tick`. The unit's inputs must already have run in this block.
static void setCPUUsage(DSPI &unit, uint32_t microseconds, uint32_t tick)
{
    unit.mCPUExclusive = microseconds;
    for (const DSPConnectionI *input : unit.mJob.mInputs)
        if (input->isStandard() && input->mInputUnit->mCPUTick == tick)
            microseconds += input->mInputUnit->mCPUInclusive;
    unit.mCPUInclusive = microseconds;
    unit.mCPUTick = tick;
}

[[gnu::hot]] ZIRK_RESULT DSPI::read(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, int channels,
                                    uint32_t tick, DSPBufferHandle *output, bool *ended)
{
    ZIRK_ASSERT_TEXT(output, "outbuffer_handle", ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_CHECK(jobs.mSystem->isInMixerThread());
    const bool isProfiled = jobs.mSystem->isProfiled();
    unsigned int start = 0, end = 0; // in microseconds; the end time of one unit is the start time of the next
    if (isProfiled)
        ZIRK_OS_Time_GetUs(&start);
    output->release();
    for (int i = 0; i < jobs.mNumJobs; ++i)
    {
        // Loads a later unit into the cache, without most of its last two fields, which are large and often not needed.
        jobs.prefetch(i + 4, sizeof(DSPI) - 2 * sizeof(LastFrames) + 32);
        DSPI *unit = jobs.mJobs[i]->mUnit;
        ZIRK_RESULT processResult = ZIRK_OK;
        ZIRK_TRY(unit->runJob(jobs, length, speakermode, tick, unit == jobs.mHead ? output : nullptr, &processResult));
        if (ended)
            *ended |= processResult == ZIRK_ERR_FILE_EOF;
        if (isProfiled)
        {
            ZIRK_OS_Time_GetUs(&end);
            setCPUUsage(*unit, end - std::exchange(start, end), tick);
        }
    }

    if (output->isEmpty())
        ZIRK_TRY(output->alloc(jobs.mSystem, tick, channels, speakermode, true));
    ZIRK_TRY(output->convert(channels, speakermode, length));
    // After a change of the head, the list has declick frames: see setHead().
    if (jobs.mDeclickFrames.mNumChannels && jobs.mDeclickFrames.mTick + 1 == tick && !jobs.mDeclickFrames.isSilent())
        [[unlikely]]
        ZIRK_TRY(jobs.mDeclickFrames.fadeInto(*output, length));
    jobs.mDeclickFrames.mNumChannels = 0;
    return ZIRK_OK;
}

ZIRK_RESULT DSPJobList::setHead(const DSPI *head)
{
    const DSPI *const oldHead = std::exchange(mHead, head);
    if (!head)
        return ZIRK_OK;
    const uint32_t lastTick = oldHead->mJob.mTick;
    if (oldHead->mLastOutput.mTick == lastTick) // otherwise its sound had already ended
        ZIRK_TRY(mDeclickFrames.add(*mSystem, oldHead->mLastOutput, lastTick));
    return head->mLastOutput.mTick == lastTick ? mDeclickFrames.add(*mSystem, head->mLastOutput, lastTick, -1)
                                               : ZIRK_OK;
}

[[gnu::hot]] ZIRK_RESULT DSPI::runJob(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                                      DSPBufferHandle *headOutput, ZIRK_RESULT *processResult)
{
    const auto memoryOwner = setMemoryOwner();
    // The unit's last output must fade out if it does not continue in this block. There are three such cases:
    // - The unit's clock was stopped until now, and the unit was reset in the meantime.
    // - The unit's clock was stopped until now, and there is a return in its chain: see hasReturnInChain().
    // - The time at which the unit must stop (see setDelay) has come while only the tail of an effect was heard.
    const bool mustFadeOutLastOutput = (isResuming() && (!mHasRun || hasReturnInChain())) ||
                                       (!mJob.mBlockLength && hadOnlyEffectTail(previousTick(tick)));
    ZIRK_RESULT result = ZIRK_OK;
    // If another graph has already run the unit in this block, its output is used.
    if (!mForOtherGraphs.mOutput.isEmpty() && mForOtherGraphs.mLastReader != &jobs &&
        mForOtherGraphs.mBlock == mSystem->mMixerBlockNumber)
        mOutputBuffer.share(mForOtherGraphs.mOutput);
    else
    {
        if (!mForOtherGraphs.mOutput.isEmpty())
            mForOtherGraphs.mOutput.release();
        result = runUnit(length, tick, processResult);
    }
    if (mustFadeOutLastOutput) [[unlikely]] // it fades out in the units that the chain feeds
    {
        for (DSPConnectionI *output : mOutputs)
            if (DSPI *const receiver = output->mOutputUnit; receiver->mJob.mTick == tick && !output->isInChain())
                receiver->fadeOutInput(*output, receiver->previousTick(tick));
        clearSoundHistory();
    }
    if (result == ZIRK_OK)
        result = mixIntoOutputs(jobs, length, speakermode, tick, headOutput);
    if (!mForOtherGraphs.mOutput.isEmpty())
        mForOtherGraphs.mLastReader = &jobs;
    mSidechainBuffer.release();
    return result;
}

void DSPI::releaseBuffers()
{
    IntrusiveList<DSPI, UnitsWithLostInput>::unlink(this);
    clearSoundHistory();
    mOutputBuffer.release();
    mSidechainBuffer.release();
    mForOtherGraphs.mOutput.release();
}

// Smooths the unit's input if the graph has changed since the unit's last block. Starts a crossfade if the host has
// changed the unit's bypass.
ZIRK_RESULT DSPI::smoothGraphChanges(uint32_t length, uint32_t tick)
{
    if (mJob.mMayMissInput)
        ZIRK_TRY(fadeOutMissingInputs(tick));
    if (std::exchange(mHasDeclickFrames, false))
        ZIRK_TRY(applyDeclickFrames(length, tick));
    if (mJob.is(DSP_BYPASS) != mIsBypassed || !mHasRun)
        updateBypass();
    return ZIRK_OK;
}

// Runs the unit for one block. Before the call, mOutputBuffer contains the unit's mixed input; afterwards, its output.
[[gnu::hot]] ZIRK_RESULT DSPI::runUnit(uint32_t length, uint32_t tick, ZIRK_RESULT *processResult)
{
    releaseOldInput(mOutputBuffer, tick);
    releaseOldInput(mSidechainBuffer, tick);
    if (mJob.mMayMissInput || mHasDeclickFrames || mJob.is(DSP_BYPASS) != mIsBypassed || !mHasRun) [[unlikely]]
        ZIRK_TRY(smoothGraphChanges(length, tick));
    if (!mOutputBuffer.isEmpty())
    {
        if (mInputTick == previousTick(tick)) // the input continues, perhaps with other channels: see crossfadeOutput()
            mMustCrossfadeOutput |= continuesWithOtherChannels(mInputChannels, mOutputBuffer.mNumChannels, tick);
        mInputChannels = mOutputBuffer.mNumChannels;
        mInputTick = tick;
    }
    const bool isBypassSettled = mIsBypassed && !mWetDryRamp; // bypassed, and the crossfade to the input has ended
    const bool isInputMuted = std::fabs(mWetDry.mPreWet) < kSilentGain && mWetDry.mPreWet == mWetDryCurrent.mPreWet;
    // Is there nothing to hear from the units that feed this one?
    const bool inputsIdle = isInputMuted || (mOutputBuffer.isEmpty() && mSidechainBuffer.isEmpty());
    Format format; // of the unit's output
    const ZIRK_RESULT queryResult = queryOutput({mOutputBuffer.mNumChannels, mOutputBuffer.mSpeakerMode},
                                                mJob.mBlockLength, inputsIdle, isBypassSettled, &format);

    // A copy, because the host may switch meters on or off during the block.
    const int meters = mMeters.load(std::memory_order_relaxed);
    BlockLevels inputLevels;
    if (meters) [[unlikely]]
        meterInput(length, meters, &inputLevels);
    bool isUnchanged = isBypassSettled; // the output equals the input, so one measurement is enough for both meters
    if (queryResult != ZIRK_ERR_DSP_DONTPROCESS && queryResult != ZIRK_ERR_DSP_SILENCE)
    {
        ZIRK_TRY(process(length, tick, format, processResult));
        dropLongSilence(length, inputsIdle);
    }
    else if (!isBypassSettled)
        ZIRK_TRY(passThrough(length, queryResult == ZIRK_ERR_DSP_SILENCE, &isUnchanged));
    if (mJob.mBlockLength < length)
    {
        ZIRK_TRY(clearOutsideWindow(length));
        isUnchanged = false;
    }
    if (meters) [[unlikely]]
        meterOutput(length, meters, inputLevels, isUnchanged);
    mJob.set(DSP_IDLE, mOutputBuffer.isEmpty());
    return ZIRK_OK;
}

// --- Bypass, wet and dry.

// Applies the bypass that the host has set. Called when the host has changed it, and in the first block of the unit. A
// unit that gets bypassed crossfades to its input, and then does not process any more. When the bypass ends, the unit
// is reset, because its state comes from an older sound. Then the input crossfades to the unit's output. If the sound
// starts in this very block, there is no crossfade.
void DSPI::updateBypass()
{
    // Had the bypass faded out the unit's own output? The dry level may still be ramping.
    const bool wasFadedOut = mIsBypassed && mWetDryCurrent.mPostWet == 0;
    const uint32_t lastTick = previousTick(mJob.mTick);
    const bool isSoundStart =
        !mOutputBuffer.isEmpty() && mInputTick != lastTick && (mLastOutput.mTick != lastTick || mLastOutput.isSilent());
    mIsBypassed = mJob.is(DSP_BYPASS);
    if (!std::exchange(mHasRun, true)) // no sound was heard with other levels, so no ramp is needed
        return snapLevelsToTarget();
    if (isSoundStart)
        snapLevelsToTarget();
    else if (wasFadedOut)
        startMidSound();
    else
        mWetDryRamp = kRampSamples;
    const ZIRK_DSP_DESCRIPTION *description = mRegistration.mDescription;
    if (wasFadedOut && description && description->reset && !isGenerator() &&
        mRegistration.mType != ZIRK_DSP_TYPE_FADER)
        description->reset(&mState);
}

// Starts the unit while a sound is playing: the dry signal fades out, and the unit's input fades in. If the input
// started abruptly, an echo would repeat the click.
void DSPI::startMidSound()
{
    mWetDryCurrent = {0.0f, mWetDry.mPostWet, 1.0f};
    mWetDryRamp = kRampSamples;
    mStartsMidSound = true;
}

// While the unit is bypassed, its own output is silent, and its input is heard unchanged.
DSPI::WetDry DSPI::targetLevels() const
{
    return mIsBypassed ? WetDry{mWetDry.mPreWet, 0.0f, 1.0f} : mWetDry;
}

void DSPI::snapLevelsToTarget()
{
    mWetDryCurrent = targetLevels();
    mWetDryRamp = 0;
}

// Advances the ramp of the wet and dry levels by `frames` frames. Returns the ramp for these frames.
[[gnu::hot]] DSPI::LevelRamp DSPI::advanceLevels(uint32_t frames)
{
    const WetDry target = targetLevels();
    const LevelRamp ramp = {mWetDryCurrent, target, mWetDryRamp ? mWetDryRamp : kRampSamples};
    if (frames >= mWetDryRamp)
    {
        snapLevelsToTarget();
        return ramp;
    }
    const auto advanceLevel = [&](float &level, float targetLevel)
    { level += (targetLevel - level) * float(frames) / float(mWetDryRamp); };
    advanceLevel(mWetDryCurrent.mPreWet, target.mPreWet);
    advanceLevel(mWetDryCurrent.mPostWet, target.mPostWet);
    advanceLevel(mWetDryCurrent.mDry, target.mDry);
    mWetDryRamp -= frames;
    return ramp;
}

// --- The end of a sound.

// Needed for units that never report silence to the mixer. The unit keeps running, but events, which wait until all
// sound has ended, no longer wait for this unit.
[[gnu::hot]] void DSPI::dropLongSilence(uint32_t length, bool inputsIdle)
{
    constexpr uint32_t kMaxSilenceSeconds = 10;
    // The engine's own sources are exempt, because they report the end of their sound.
    if (!inputsIdle || (isGenerator() && mRegistration.mConstruct))
    {
        mSilentFrames = 0;
        return;
    }
    const auto isAudible = [](float sample) { return std::fabs(sample) > kSilentGain; };
    const float *const samples = mOutputBuffer.get();
    if (samples && std::any_of(samples, samples + uint64_t(length) * mOutputBuffer.mNumChannels, isAudible))
        mSilentFrames = 0;
    else if (mSilentFrames < kMaxSilenceSeconds * uint32_t(mSystem->mDSPSampleRate))
        mSilentFrames += length;
    else
        mOutputBuffer.release();
}

// The output of a source stops on the exact sample. The output of an effect fades out after the end: in this block, or
// in the next one if this block is too short.
ZIRK_RESULT DSPI::clearOutsideWindow(uint32_t length)
{
    if (!mJob.mBlockLength)
        mOutputBuffer.release();
    if (mOutputBuffer.isEmpty())
        return ZIRK_OK;
    ZIRK_TRY(mOutputBuffer.unshare());
    const int channels = mOutputBuffer.mNumChannels;
    const uint32_t end = mJob.mBlockOffset + mJob.mBlockLength;
    std::fill_n(mOutputBuffer.get(), uint64_t(mJob.mBlockOffset) * channels, 0.0f);
    if (isGenerator())
        std::fill_n(mOutputBuffer.get() + uint64_t(end) * channels, uint64_t(length - end) * channels, 0.0f);
    else if (length - end >= kRampSamples)
        applyGainRamp(mOutputBuffer.get() + uint64_t(end) * channels, channels, length - end, 1, 0, kRampSamples);
    return ZIRK_OK;
}

// --- Formats.

// The result has 0 channels if no 3D group contains the unit. A 3D group pans its mix in a fixed format, so its effects
// and the groups inside it must work in that format. Called for each bus while the job list is built, from the head of
// the graph downwards.
DSPI::Format DSPI::findGroup3DFormat() const
{
    for (TreeWalk unit(this); unit.moveUp();)
    {
        if (const Format own = unit->ownFormat(); own.channels && unit->isChannelOrGroupFader())
            return own;
        if (unit->mJob.is(DSP_BUS))
            return unit->mGroup3DFormat;
    }
    return {};
}

// Most units have no fixed format: then the result has 0 channels.
DSPI::Format DSPI::fixedFormat() const
{
    const Format own = ownFormat();
    return own.channels || !mJob.is(DSP_BUS) ? own : mGroup3DFormat;
}

[[gnu::hot]] DSPI::Format DSPI::inputFormat(int inputs, ZIRK_SPEAKERMODE speakermode, Format incoming) const
{
    if (const Format fixed = fixedFormat(); fixed.channels)
        return fixed;
    if (!mOutputBuffer.isEmpty())
        return {mOutputBuffer.mNumChannels, mOutputBuffer.mSpeakerMode};
    // An input that is mixed from several units always has the mixer's format. If the format depended on the sounds
    // that are playing, it would change often, and effects would lose their state each time.
    if (inputs > 1 || mJob.is(DSP_BUS))
    {
        const ZIRK_SPEAKERMODE mode = speakermode == ZIRK_SPEAKERMODE_DEFAULT ? mSystem->mSpeakerMode : speakermode;
        const int channels = speakerModeChannels(mode);
        return {channels ? channels : mSystem->mSpeakerModeChannels, mode};
    }
    if (incoming.channels)
        return incoming;
    if (mLastOutputChannels)
        return {mLastOutputChannels, ZIRK_SPEAKERMODE_DEFAULT};
    // A unit with a sidechain also runs before its first sound. Until then, it uses the format of its group's bus,
    // which its sounds will have, too.
    if (mJob.is(DSP_READS_SIDECHAIN))
        for (const DSPI *unit = unitBelowInTree(this); unit && unit->mJob.is(DSP_IN_CHAIN);
             unit = unitBelowInTree(unit))
            if (unit->mJob.is(DSP_BUS))
                return unit->inputFormat(inputs, speakermode, incoming);
    return {1, ZIRK_SPEAKERMODE_MONO};
}

// If all mix matrices of a unit have this output format, a ramp from any of them to any other is possible. An effect
// below the bus may have a format of its own: then it is the one that converts the signal.
DSPI::Format DSPI::busFormat() const
{
    const bool isMixerRaw = mSystem->mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    for (TreeWalk unit(this); unit.moveUp();)
    {
        if (unit->mJob.is(DSP_BUS))
            return unit->inputFormat(2, ZIRK_SPEAKERMODE_DEFAULT, {});
        if (const Format own = unit->ownFormat(); own.channels)
            return {own.channels, own.mode == ZIRK_SPEAKERMODE_DEFAULT && isMixerRaw ? ZIRK_SPEAKERMODE_RAW : own.mode};
    }
    return {mSystem->mSpeakerModeChannels, mSystem->mSpeakerMode};
}

ZIRK_SPEAKERMODE DSPI::modeAfterMatrix() const
{
    const bool isRaw = mSystem->mSpeakerMode == ZIRK_SPEAKERMODE_RAW && busFormat().mode == ZIRK_SPEAKERMODE_RAW;
    return isRaw ? ZIRK_SPEAKERMODE_RAW : ZIRK_SPEAKERMODE_DEFAULT;
}

void DSPI::requestBusFormat(ZIRK_DSP_BUFFER_ARRAY *out) const
{
    const Format format = busFormat();
    out->buffernumchannels[0] = format.channels;
    out->speakermode = format.mode;
}

// Asks the unit what it will do in this block: process, leave its input unchanged (ZIRK_ERR_DSP_DONTPROCESS), or be
// silent (ZIRK_ERR_DSP_SILENCE). Any other result means that the unit has failed. `output` gets the format of the
// unit's output.
[[gnu::hot]] ZIRK_RESULT DSPI::queryOutput(Format input, uint32_t length, bool inputsIdle, bool isBypassed,
                                           Format *output)
{
    const ZIRK_DSP_DESCRIPTION *description = mRegistration.mDescription;
    if (input == Format{} && (!isGenerator() || description->read || mRegistration.mType == DSP_TYPE_RESAMPLER))
        input = inputFormat(mNumInputs - mNumSidechainInputs, ZIRK_SPEAKERMODE_DEFAULT, {});
    *output = input;
    if (!mProcess || isBypassed)
        return ZIRK_ERR_DSP_DONTPROCESS;

    ProcessBuffers in(description ? description->numinputbuffers : 1, input.channels, input.mode, nullptr);
    ProcessBuffers out(description ? description->numoutputbuffers : 1, input.channels, input.mode, nullptr);
    const ZIRK_RESULT result = mProcess(&mState, length, &in, &out, inputsIdle, ZIRK_DSP_PROCESS_QUERY);
    if (out.mChannels > 0)
        *output = {std::min(out.mChannels, ZIRK_MAX_CHANNEL_WIDTH), out.speakermode};
    else // the unit has set no format, which is allowed for units without inputs
        *output = inputFormat(0, ZIRK_SPEAKERMODE_DEFAULT, {});
    ZIRK_CHECK(result == ZIRK_OK || result == ZIRK_ERR_DSP_DONTPROCESS || result == ZIRK_ERR_DSP_SILENCE);
    return result;
}

// --- Processing.

// Converts the sidechain to the channel count of the input.
[[gnu::hot]] ZIRK_RESULT DSPI::prepareSidechain(int channels, uint32_t length, uint32_t tick)
{
    if (mJob.is(DSP_READS_SIDECHAIN))
    {
        const ZIRK_SPEAKERMODE mode = speakerMode().load(std::memory_order_relaxed);
        if (mSidechainBuffer.isEmpty())
            ZIRK_TRY(mSidechainBuffer.alloc(mSystem, tick, channels, mode, true));
        ZIRK_TRY(mSidechainBuffer.convert(channels, mode, length));
    }
    mState.sidechaindata = mSidechainBuffer.get();
    mState.sidechainchannels = mSidechainBuffer.mNumChannels;
    return ZIRK_OK;
}

// Calls the unit to process `frames` frames. If the unit reports silence, `output` stays empty, or is filled with zeros
// if `isOutputNeeded` is set.
[[gnu::hot]] ZIRK_RESULT DSPI::callProcess(uint32_t frames, uint32_t tick, int inputChannels, Format format,
                                           bool isOutputNeeded, DSPBufferHandle *output, ZIRK_RESULT *processResult)
{
    // The buffer must be large enough: a read callback may write as many channels as its input has, even if the host
    // has just set another format. The read callback of a host's unit may write any number of channels, and reports the
    // number only afterwards. So it gets a buffer for the largest number of channels.
    const ZIRK_DSP_DESCRIPTION *description = mRegistration.mDescription;
    const bool hasReadCallback = description && description->read;
    float *const widestBuffer =
        hasReadCallback && !mRegistration.mConstruct ? mSystem->mDSPBufferPool.widest() : nullptr;
    const int maxChannels =
        std::max({format.channels, hasReadCallback ? inputChannels : 0, mSystem->mDSPBufferChannels});
    if (!widestBuffer)
        ZIRK_TRY(output->alloc(mSystem, tick, maxChannels, format.mode, false));
    if (!mRegistration.mConstruct) // a host's unit may write to its input buffer, which other units may share
    {
        ZIRK_TRY(mOutputBuffer.unshare());
        ZIRK_TRY(mSidechainBuffer.unshare());
        mState.sidechaindata = mSidechainBuffer.get();
    }
    ProcessBuffers in(description ? description->numinputbuffers : 1, inputChannels, mOutputBuffer.mSpeakerMode,
                      mOutputBuffer.get());
    ProcessBuffers out(1, format.channels, format.mode, widestBuffer ? widestBuffer : output->get());
    *processResult = mProcess(&mState, frames, &in, &out, false, ZIRK_DSP_PROCESS_PERFORM);

    const bool isSilent = *processResult == ZIRK_ERR_DSP_SILENCE || *processResult == ZIRK_ERR_FILE_EOF;
    if (isSilent && !isOutputNeeded)
    {
        output->release();
        return ZIRK_OK;
    }
    const bool isValidCount =
        hasReadCallback && out.mChannels > 0 && out.mChannels <= (widestBuffer ? ZIRK_MAX_CHANNEL_WIDTH : maxChannels);
    const int channels = isValidCount ? out.mChannels : format.channels;
    if (widestBuffer)
    {
        ZIRK_TRY(output->alloc(mSystem, tick, channels, format.mode, false));
        std::copy_n(widestBuffer, uint64_t(frames) * channels, output->get());
    }
    output->mNumChannels = channels;
    if (*processResult != ZIRK_OK) // the callback may have written only a part
        std::fill_n(output->get(), uint64_t(frames) * channels, 0.0f);
    if (*processResult != ZIRK_OK && !isSilent)
        reportFailure(*processResult, "runJob");
    return ZIRK_OK;
}

// Adds the unprocessed input to `output`, at the dry level. A temporary connection does this, because connections can
// also convert the number of channels.
ZIRK_RESULT DSPI::mixDry(const DSPBufferHandle &input, const LevelRamp &levels, uint32_t frames,
                         DSPBufferHandle *output)
{
    DSPConnectionI connection(mSystem);
    connection.mVolume = connection.mVolumePrevious = levels.start.mDry;
    connection.setMixInternal(levels.frames, false, levels.end.mDry);
    const bool isRaw = input.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || output->mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    return connection.mix(output->get(), input.get(), isRaw, output->mNumChannels, input.mNumChannels, frames, false);
}

// Lets the unit process its input, and applies the wet and dry levels. The window is the part of the block in which the
// unit has an output.
[[gnu::hot]] ZIRK_RESULT DSPI::process(uint32_t length, uint32_t tick, Format format, ZIRK_RESULT *processResult)
{
    const Window window = soundWindow(length);
    const LevelRamp levels = advanceLevels(window.frames ? window.frames : kRampSamples);
    if (!window.frames)
    {
        mOutputBuffer.release();
        return ZIRK_OK;
    }

    if (mOutputBuffer.isEmpty() && !isGenerator())
        ZIRK_TRY(mOutputBuffer.alloc(mSystem, tick, format.channels, format.mode, true));
    const int inputChannels = isGenerator() ? format.channels : mOutputBuffer.mNumChannels;
    ZIRK_TRY(prepareSidechain(inputChannels, length, tick));
    DSPBufferHandle dryInput, output;
    if (levels.hasDry())
        dryInput.share(mOutputBuffer);
    if (!isGenerator() && !levels.isUnity(&WetDry::mPreWet))
    {
        ZIRK_TRY(mOutputBuffer.unshare());
        levels.apply(&WetDry::mPreWet, mOutputBuffer.get(), inputChannels, length);
    }

    ZIRK_TRY(callProcess(window.frames, tick, inputChannels, format, levels.hasDry(), &output, processResult));
    if (!output.isEmpty())
    {
        if (window.offset || mStartsMidSound || !levels.isUnity(&WetDry::mPostWet)) [[unlikely]]
            applyWindowAndWetLevel(levels, window, output);
        if (!dryInput.isEmpty())
            ZIRK_TRY(mixDry(dryInput, levels, window.frames, &output));
        mLastOutputChannels = output.mNumChannels;
    }
    mOutputBuffer.take(output);
    if (levels.start.mPostWet == 0.0f && levels.end.mPostWet == 0.0f && !levels.hasDry())
        mOutputBuffer.release();
    return ZIRK_OK;
}

// Moves the output to the frame of the block at which the unit's window starts, and applies the wet level.
void DSPI::applyWindowAndWetLevel(const LevelRamp &levels, Window window, DSPBufferHandle &output)
{
    const int channels = output.mNumChannels;
    float *const samples = output.get() + uint64_t(window.offset) * channels;
    if (window.offset)
        std::memmove(samples, output.get(), uint64_t(window.frames) * channels * sizeof(float));
    if (!levels.isUnity(&WetDry::mPostWet))
        levels.apply(&WetDry::mPostWet, samples, channels, window.frames);
    // Some units, such as a return, add a sound of their own to their input. The input has faded in, but the added
    // sound would start with a click. So the first frame of the output is subtracted, with a fade-out.
    if (std::exchange(mStartsMidSound, false))
    {
        LastFrames firstFrame;
        firstFrame.set(samples, channels, 1);
        firstFrame.scale(-1);
        firstFrame.fadeOut(samples, window.frames);
    }
}

// Applies only the wet and dry levels. `silent`: the unit has reported silence. `isUnchanged` is set if the output
// equals the input.
[[gnu::hot]] ZIRK_RESULT DSPI::passThrough(uint32_t length, bool silent, bool *isUnchanged)
{
    mStartsMidSound = false; // only matters in the first block after the unit has started, which is this one
    const auto [start, end, rampFrames] = advanceLevels(mOutputBuffer.isEmpty() ? kRampSamples : length);
    const bool hasDefaultLevels = start == WetDry{} && end == WetDry{}; // these don't change the signal
    if (hasDefaultLevels || mOutputBuffer.isEmpty())
    {
        if (silent)
            mOutputBuffer.release();
        *isUnchanged = !silent;
        return ZIRK_OK;
    }
    const auto totalGain = [silent](const WetDry &levels)
    { return levels.mDry + (silent ? 0.0f : levels.mPostWet * levels.mPreWet); };
    ZIRK_TRY(mOutputBuffer.unshare());
    applyGainRamp(mOutputBuffer.get(), mOutputBuffer.mNumChannels, length, totalGain(start), totalGain(end),
                  rampFrames);
    mLastOutputChannels = mOutputBuffer.mNumChannels;
    return ZIRK_OK;
}

// --- Mixing the output into the units that it feeds.

// Does the unit that the connection feeds (the receiver) run in this block? Usually, the receiver is in the same graph,
// and has the same tick. But a send may lead from another graph to a receiver in the mixer's graph. The receiver's tick
// is then compared with the number of the mixer's current block. This is mMixerBlockNumber - 1, because the mixer
// increments mMixerBlockNumber before it runs the graph.
static bool isReceiverRunning(const DSPConnectionI &connection, const DSPJobList &jobs, uint32_t tick)
{
    const uint32_t receiverTick = connection.mOutputUnit->mJob.mTick;
    return receiverTick == tick || (connection.mFlags & CONNECTION_SEND && jobs.mRunsWithMixer &&
                                    receiverTick == uint32_t(jobs.mSystem->mMixerBlockNumber - 1));
}

[[gnu::hot]] ZIRK_RESULT DSPI::mixIntoOutputs(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode,
                                              uint32_t tick, DSPBufferHandle *headOutput)
{
    // A unit that only applies gains to its input may leave this to the graph: see deferLevels().
    if (DSPConnectionI *levels = std::exchange(mDeferredLevels, nullptr); levels && !mOutputBuffer.isEmpty())
    {
        if (!headOutput && canMixWithDeferredLevels(*levels, tick))
            return mixWithDeferredLevels(*levels, length, tick);
        ZIRK_TRY(applyDeferredLevels(*levels, length, tick));
    }
    if (mMustCrossfadeOutput || continuesWithOtherChannels(mLastOutput.mNumChannels, mOutputBuffer.mNumChannels, tick))
        [[unlikely]]
        ZIRK_TRY(crossfadeOutput(length, tick, headOutput ? &jobs.mDeclickFrames : nullptr));
    if (mOutputBuffer.isEmpty())
        return cancelFadeOutOfEndedSound(tick); // a sound that ended with the last block must not fade out

    // A unit may feed itself. Its output is then mixed into mOutputBuffer as its next input, so this buffer must be
    // empty.
    DSPBufferHandle output;
    output.take(mOutputBuffer);
    for (DSPConnectionI *connection : mOutputs)
        if (isReceiverRunning(*connection, jobs, tick))
            ZIRK_TRY(mixThrough(*connection, output, length, speakermode));
        else
            keepForOtherGraphs(*connection->mOutputUnit, output);
    mLastOutput.set(output.get(), output.mNumChannels, length);
    mLastOutput.mTick = tick;
    if (headOutput)
        headOutput->take(output);
    return ZIRK_OK;
}

[[gnu::hot]] ZIRK_RESULT DSPI::applyDeferredLevels(DSPConnectionI &levels, uint32_t length, uint32_t tick)
{
    const int channels = mOutputBuffer.mNumChannels;
    const ZIRK_SPEAKERMODE mode = levels.hasMatrix() ? modeAfterMatrix() : mOutputBuffer.mSpeakerMode;
    DSPBufferHandle output;
    ZIRK_TRY(output.alloc(mSystem, tick, levels.outChannels(channels), mode, false));
    const bool isRaw =
        output.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || mOutputBuffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    ZIRK_TRY(levels.mix(output.get(), mOutputBuffer.get(), isRaw, output.mNumChannels, channels, length, true));
    mOutputBuffer.take(output);
    return ZIRK_OK;
}

// Can the gains from deferLevels() be applied while the signal is added to the input of the next unit? This saves the
// new buffer that applyDeferredLevels() needs. The next unit must already have an input, and the connection to it must
// not change the signal.
[[gnu::hot]] bool DSPI::canMixWithDeferredLevels(const DSPConnectionI &levels, uint32_t tick) const
{
    const DSPConnectionI &connection = *mOutputs.first();
    const DSPI &receiver = *connection.mOutputUnit;
    const DSPBufferHandle &input = receiver.mOutputBuffer;
    return receiver.mJob.mTick == tick && input.mTick == tick && !input.isEmpty() && connection.isUnity() &&
           !isResuming() && !entersMidSound(connection, tick) && !(connection.mFlags & CONNECTION_SIDECHAIN) &&
           connection.mMixedOutputChannels == input.mNumChannels &&
           levels.outChannels(input.mNumChannels) == input.mNumChannels;
}

// Call this only if canMixWithDeferredLevels() returns true.
[[gnu::hot]] ZIRK_RESULT DSPI::mixWithDeferredLevels(DSPConnectionI &levels, uint32_t length, uint32_t tick)
{
    DSPConnectionI &connection = *mOutputs.first();
    DSPBufferHandle &input = connection.mOutputUnit->mOutputBuffer;
    const int channels = mOutputBuffer.mNumChannels;
    connection.beginBlock(tick, mJob);
    ZIRK_TRY(input.unshare());
    mLastOutput.set(mOutputBuffer.get(), channels, length);
    const bool isRaw = input.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || mOutputBuffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    ZIRK_TRY(levels.mix(input.get(), mOutputBuffer.get(), isRaw, input.mNumChannels, channels, length, false));
    mLastOutput = levels.applyGains(mLastOutput);
    mLastOutput.mTick = tick;
    mOutputBuffer.release();
    return ZIRK_OK;
}

// Keeps the output for `receiver`, which this unit feeds, but which does not run in this graph. Another graph may run
// `receiver` before the mixer's next block.
void DSPI::keepForOtherGraphs(const DSPI &receiver, const DSPBufferHandle &output)
{
    if (!receiver.mJob.is(DSP_ACTIVE) || !mForOtherGraphs.mOutput.isEmpty())
        return;
    mForOtherGraphs.mOutput.share(output);
    mForOtherGraphs.mBlock = mSystem->mMixerBlockNumber;
}

// If the connection did not carry the sound in the last block, a fade or crossfade prevents a click.
[[gnu::hot]] ZIRK_RESULT DSPI::mixThrough(DSPConnectionI &connection, const DSPBufferHandle &output, uint32_t length,
                                          ZIRK_SPEAKERMODE speakermode)
{
    DSPI &receiver = *connection.mOutputUnit;
    const uint32_t tick = receiver.mJob.mTick;
    DSPBufferHandle &input =
        connection.mFlags & CONNECTION_SIDECHAIN ? receiver.mSidechainBuffer : receiver.mOutputBuffer;
    releaseOldInput(input, tick);
    const bool wasHeard = connection.wasMixedIn(receiver.previousTick(tick));
    // How the sound starts in this connection, if it was not heard there in the last block.
    const SoundStart soundStart = wasHeard && !isResuming() ? SoundStart{} : chooseSoundStart(connection, length, tick);
    if (soundStart.kind != SoundStart::DIRECT) [[unlikely]]
        soundStart.startRamp(connection, tick);
    connection.beginBlock(tick, mJob);

    const Window window = soundWindow(length);
    MixMode mixMode = MixMode::ADD;
    ZIRK_TRY(prepareInput(connection, output, speakermode, window.frames == length, &input, &mixMode));
    connection.mMixedOutputChannels = int16_t(input.mNumChannels);
    if (soundStart.isCrossfade()) [[unlikely]]
        ZIRK_TRY(receiver.fadeInInput(connection, *this, tick, input.mNumChannels));

    if (mixMode == MixMode::SHARE)
        return ZIRK_OK;
    const bool isRaw = input.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || output.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    return connection.mix(input.get() + uint64_t(window.offset) * input.mNumChannels,
                          output.get() + uint64_t(window.offset) * output.mNumChannels, isRaw, input.mNumChannels,
                          output.mNumChannels, window.frames, mixMode == MixMode::OVERWRITE);
}

// Prepares `input`, the input buffer of the unit that the connection feeds. The first output that is mixed into the
// buffer decides its format. If the connection does not change this output, no mixing is needed: both units share one
// buffer.
[[gnu::hot]] ZIRK_RESULT DSPI::prepareInput(const DSPConnectionI &connection, const DSPBufferHandle &output,
                                            ZIRK_SPEAKERMODE speakermode, bool isWholeBlock, DSPBufferHandle *input,
                                            MixMode *mixMode)
{
    *mixMode = MixMode::ADD;
    if (!input->isEmpty())
        return input->unshare();
    const uint32_t tick = connection.mOutputUnit->mJob.mTick;
    const Format format = inputFormatAt(connection, output, speakermode);
    if (connection.isUnity() && isSameLayout(format.channels, format.mode, output.mNumChannels, output.mSpeakerMode))
    {
        *mixMode = MixMode::SHARE;
        input->share(output);
        input->mTick = tick;
        if (input->mSpeakerMode == ZIRK_SPEAKERMODE_DEFAULT) // further inputs are converted to this layout
            input->mSpeakerMode = format.mode;
        return ZIRK_OK;
    }
    if (isWholeBlock && connection.outChannels(format.channels) == format.channels)
        *mixMode = MixMode::OVERWRITE;
    return input->alloc(mSystem, tick, format.channels, format.mode, *mixMode == MixMode::ADD);
}

// Returns the format of the buffer into which the connection mixes `output`, if `output` is the first signal in this
// buffer.
[[gnu::hot]] DSPI::Format DSPI::inputFormatAt(const DSPConnectionI &connection, const DSPBufferHandle &output,
                                              ZIRK_SPEAKERMODE speakermode) const
{
    const DSPI &receiver = *connection.mOutputUnit;
    const bool isSidechain = connection.mFlags & CONNECTION_SIDECHAIN;
    const Format connectionFormat = {connection.outChannels(output.mNumChannels),
                                     connection.hasMatrix() ? modeAfterMatrix() : output.mSpeakerMode};
    // If a sidechain has a matrix, only the matrix decides the number of channels. Otherwise the number would depend on
    // whether the unit's normal input is mixed before the sidechain.
    if (isSidechain && connection.hasMatrix() && !receiver.fixedFormat().channels)
        return connectionFormat;
    const int inputs = isSidechain ? receiver.mNumSidechainInputs : receiver.mNumInputs - receiver.mNumSidechainInputs;
    return receiver.inputFormat(inputs, speakermode, connectionFormat);
}
