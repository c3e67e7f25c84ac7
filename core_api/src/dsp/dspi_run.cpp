// One block of the graph. DSPI::read runs all units in order, inputs first. Each unit (runJob) finds its mixed inputs
// in its buffer, turns them into its output (runUnit), and mixes this output into the buffers of the units that it
// feeds (mixIntoOutputs). These functions come last in this file, after the steps that they consist of.
//
// Where a connection does not change the signal, the units at its two ends share one buffer. When the graph changes
// between two blocks, the last frames of inputs that were cut (the declick frames) are continued and fade out: see
// dspi_declick.h. The words head, bus, chain, above and below are explained in dspi.h.
//
// Besides the mixer's graph there are other graphs: when a host plays a unit, a resampler runs this unit and all units
// below it as a graph of its own. A unit may belong to several graphs: see mForOtherGraphs.
//
// Functions that run for each voice in each block are marked with [[gnu::hot]]. The linker puts all of them side by
// side, so that they fit into the instruction cache together.
#include "dsp/dspi.h"

#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_metering.h"
#include "dsp/dspi_declick.h"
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

// --- Formats.

// Do two formats have the same channels in the same order? ZIRK_SPEAKERMODE_DEFAULT stands for the usual speaker mode
// with this number of channels.
static bool isSameLayout(int channels, ZIRK_SPEAKERMODE mode, int otherChannels, ZIRK_SPEAKERMODE otherMode)
{
    const auto resolveDefault = [channels](ZIRK_SPEAKERMODE givenMode)
    { return givenMode == ZIRK_SPEAKERMODE_DEFAULT ? speakerModeFromChannels(channels) : givenMode; };
    return channels == otherChannels && (mode == otherMode || resolveDefault(mode) == resolveDefault(otherMode));
}

// Most units have no fixed format: then the result has 0 channels.
static DSPI::Format fixedFormat(const DSPI &unit)
{
    const DSPI::Format own = unit.ownFormat();
    return own.channels || !unit.mJob.is(DSP_BUS) ? own : unit.mGroup3DFormat;
}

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

[[gnu::hot]] DSPI::Format DSPI::inputFormat(int inputs, ZIRK_SPEAKERMODE speakermode, Format incoming) const
{
    if (const Format fixed = fixedFormat(*this); fixed.channels)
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
static DSPI::Format busFormat(const DSPI &unit)
{
    const SystemCore &system = *unit.mSystem;
    const bool isMixerRaw = system.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    for (TreeWalk above(&unit); above.moveUp();)
    {
        if (above->mJob.is(DSP_BUS))
            return above->inputFormat(2, ZIRK_SPEAKERMODE_DEFAULT, {});
        if (const DSPI::Format own = above->ownFormat(); own.channels)
            return {own.channels, own.mode == ZIRK_SPEAKERMODE_DEFAULT && isMixerRaw ? ZIRK_SPEAKERMODE_RAW : own.mode};
    }
    return {system.mSpeakerModeChannels, system.mSpeakerMode};
}

ZIRK_SPEAKERMODE DSPI::modeAfterMatrix() const
{
    const bool isRaw = mSystem->mSpeakerMode == ZIRK_SPEAKERMODE_RAW && busFormat(*this).mode == ZIRK_SPEAKERMODE_RAW;
    return isRaw ? ZIRK_SPEAKERMODE_RAW : ZIRK_SPEAKERMODE_DEFAULT;
}

void DSPI::requestBusFormat(ZIRK_DSP_BUFFER_ARRAY *out) const
{
    const Format format = busFormat(*this);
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

// The part of a block in which the unit has an output. For effects, this is the whole block. A source has no output
// outside its delay window (from the start to the end that setDelay sets).
struct SoundWindow
{
    uint32_t offset, frames;
};
static SoundWindow soundWindow(const DSPI &unit, uint32_t length)
{
    if (!unit.isGenerator())
        return {0, length};
    return {unit.mJob.mBlockOffset, std::min(unit.mJob.mBlockLength, length - unit.mJob.mBlockOffset)};
}

// Converts the sidechain to the channel count of the input.
[[gnu::hot]] static ZIRK_RESULT prepareSidechain(DSPI &unit, int channels, uint32_t length, uint32_t tick)
{
    if (unit.mJob.is(DSP_READS_SIDECHAIN))
    {
        const ZIRK_SPEAKERMODE mode = unit.speakerMode().load(std::memory_order_relaxed);
        if (unit.mSidechainBuffer.isEmpty())
            ZIRK_TRY(unit.mSidechainBuffer.alloc(unit.mSystem, tick, channels, mode, true));
        ZIRK_TRY(unit.mSidechainBuffer.convert(channels, mode, length));
    }
    unit.mState.sidechaindata = unit.mSidechainBuffer.get();
    unit.mState.sidechainchannels = unit.mSidechainBuffer.mNumChannels;
    return ZIRK_OK;
}

// Calls the unit to process `frames` frames. If the unit reports silence, `output` stays empty, or is filled with zeros
// if `isOutputNeeded` is set.
[[gnu::hot]] static ZIRK_RESULT callProcess(DSPI &unit, uint32_t frames, uint32_t tick, int inputChannels,
                                            DSPI::Format format, bool isOutputNeeded, DSPBufferHandle *output,
                                            ZIRK_RESULT *processResult)
{
    // The buffer must be large enough: a read callback may write as many channels as its input has, even if the host
    // has just set another format. The read callback of a host's unit may write any number of channels, and reports the
    // number only afterwards. So it gets a buffer for the largest number of channels.
    const ZIRK_DSP_DESCRIPTION *description = unit.mRegistration.mDescription;
    const bool hasReadCallback = description && description->read;
    float *const widestBuffer =
        hasReadCallback && !unit.mRegistration.mConstruct ? unit.mSystem->mDSPBufferPool.widest() : nullptr;
    const int maxChannels =
        std::max({format.channels, hasReadCallback ? inputChannels : 0, unit.mSystem->mDSPBufferChannels});
    if (!widestBuffer)
        ZIRK_TRY(output->alloc(unit.mSystem, tick, maxChannels, format.mode, false));
    if (!unit.mRegistration.mConstruct) // a host's unit may write to its input buffer, which other units may share
    {
        ZIRK_TRY(unit.mOutputBuffer.unshare());
        ZIRK_TRY(unit.mSidechainBuffer.unshare());
        unit.mState.sidechaindata = unit.mSidechainBuffer.get();
    }
    ProcessBuffers in(description ? description->numinputbuffers : 1, inputChannels, unit.mOutputBuffer.mSpeakerMode,
                      unit.mOutputBuffer.get());
    ProcessBuffers out(1, format.channels, format.mode, widestBuffer ? widestBuffer : output->get());
    *processResult = unit.mProcess(&unit.mState, frames, &in, &out, false, ZIRK_DSP_PROCESS_PERFORM);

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
        ZIRK_TRY(output->alloc(unit.mSystem, tick, channels, format.mode, false));
        std::copy_n(widestBuffer, uint64_t(frames) * channels, output->get());
    }
    output->mNumChannels = channels;
    if (*processResult != ZIRK_OK) // the callback may have written only a part
        std::fill_n(output->get(), uint64_t(frames) * channels, 0.0f);
    if (*processResult != ZIRK_OK && !isSilent)
        unit.reportFailure(*processResult, "runJob");
    return ZIRK_OK;
}

// Adds the unprocessed input to `output`, at the dry level. A temporary connection does this, because connections can
// also convert the number of channels.
static ZIRK_RESULT mixDry(SystemCore *system, const DSPBufferHandle &input, const WetDryRamp &levels, uint32_t frames,
                          DSPBufferHandle *output)
{
    DSPConnectionI connection(system);
    connection.mVolume = connection.mVolumePrevious = levels.start.mDry;
    connection.setMixInternal(levels.frames, false, levels.end.mDry);
    const bool isRaw = input.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || output->mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    return connection.mix(output->get(), input.get(), isRaw, output->mNumChannels, input.mNumChannels, frames, false);
}

// Moves the output to the frame of the block at which the unit's window starts, and applies the wet level.
static void applyWindowAndWetLevel(DSPI &unit, const WetDryRamp &levels, SoundWindow window, DSPBufferHandle &output)
{
    const int channels = output.mNumChannels;
    float *const samples = output.get() + uint64_t(window.offset) * channels;
    if (window.offset)
        std::memmove(samples, output.get(), uint64_t(window.frames) * channels * sizeof(float));
    if (!levels.isUnity(&WetDry::mPostWet))
        levels.apply(&WetDry::mPostWet, samples, channels, window.frames);
    // Some units, such as a return, add a sound of their own to their input. The input has faded in, but the added
    // sound would start with a click. So the first frame of the output is subtracted, with a fade-out.
    if (std::exchange(unit.mWetDry.mStartsMidSound, false))
    {
        LastFrames firstFrame;
        firstFrame.set(samples, channels, 1);
        firstFrame.scale(-1);
        firstFrame.fadeOut(samples, window.frames);
    }
}

// Lets the unit process its input, and applies the wet and dry levels. The window is the part of the block in which the
// unit has an output.
[[gnu::hot]] static ZIRK_RESULT process(DSPI &unit, uint32_t length, uint32_t tick, DSPI::Format format,
                                        ZIRK_RESULT *processResult)
{
    const SoundWindow window = soundWindow(unit, length);
    const WetDryRamp levels = unit.mWetDry.advance(window.frames ? window.frames : kRampSamples);
    if (!window.frames)
    {
        unit.mOutputBuffer.release();
        return ZIRK_OK;
    }

    if (unit.mOutputBuffer.isEmpty() && !unit.isGenerator())
        ZIRK_TRY(unit.mOutputBuffer.alloc(unit.mSystem, tick, format.channels, format.mode, true));
    const int inputChannels = unit.isGenerator() ? format.channels : unit.mOutputBuffer.mNumChannels;
    ZIRK_TRY(prepareSidechain(unit, inputChannels, length, tick));
    DSPBufferHandle dryInput, output;
    if (levels.hasDry())
        dryInput.share(unit.mOutputBuffer);
    if (!unit.isGenerator() && !levels.isUnity(&WetDry::mPreWet))
    {
        ZIRK_TRY(unit.mOutputBuffer.unshare());
        levels.apply(&WetDry::mPreWet, unit.mOutputBuffer.get(), inputChannels, length);
    }

    ZIRK_TRY(callProcess(unit, window.frames, tick, inputChannels, format, levels.hasDry(), &output, processResult));
    if (!output.isEmpty())
    {
        if (window.offset || unit.mWetDry.mStartsMidSound || !levels.isUnity(&WetDry::mPostWet)) [[unlikely]]
            applyWindowAndWetLevel(unit, levels, window, output);
        if (!dryInput.isEmpty())
            ZIRK_TRY(mixDry(unit.mSystem, dryInput, levels, window.frames, &output));
        unit.mLastOutputChannels = output.mNumChannels;
    }
    unit.mOutputBuffer.take(output);
    if (levels.start.mPostWet == 0.0f && levels.end.mPostWet == 0.0f && !levels.hasDry())
        unit.mOutputBuffer.release();
    return ZIRK_OK;
}

// Applies only the wet and dry levels. `silent`: the unit has reported silence. `isUnchanged` is set if the output
// equals the input.
[[gnu::hot]] static ZIRK_RESULT passThrough(DSPI &unit, uint32_t length, bool silent, bool *isUnchanged)
{
    DSPBufferHandle &buffer = unit.mOutputBuffer;
    // This flag only matters in the first block after the unit has started, which is this one.
    unit.mWetDry.mStartsMidSound = false;
    const auto [start, end, rampFrames] = unit.mWetDry.advance(buffer.isEmpty() ? kRampSamples : length);
    const bool hasDefaultLevels = start == WetDry{} && end == WetDry{}; // these don't change the signal
    if (hasDefaultLevels || buffer.isEmpty())
    {
        if (silent)
            buffer.release();
        *isUnchanged = !silent;
        return ZIRK_OK;
    }
    const auto totalGain = [silent](const WetDry &levels)
    { return levels.mDry + (silent ? 0.0f : levels.mPostWet * levels.mPreWet); };
    ZIRK_TRY(buffer.unshare());
    applyGainRamp(buffer.get(), buffer.mNumChannels, length, totalGain(start), totalGain(end), rampFrames);
    unit.mLastOutputChannels = buffer.mNumChannels;
    return ZIRK_OK;
}

// --- The end of a sound.

// Needed for units that never report silence to the mixer. The unit keeps running, but events, which wait until all
// sound has ended, no longer wait for this unit.
[[gnu::hot]] static void dropLongSilence(DSPI &unit, uint32_t length, bool inputsIdle)
{
    constexpr uint32_t kMaxSilenceSeconds = 10;
    // The engine's own sources are exempt, because they report the end of their sound.
    if (!inputsIdle || (unit.isGenerator() && unit.mRegistration.mConstruct))
    {
        unit.mSilentFrames = 0;
        return;
    }
    const auto isAudible = [](float sample) { return std::fabs(sample) > kSilentGain; };
    const float *const samples = unit.mOutputBuffer.get();
    if (samples && std::any_of(samples, samples + uint64_t(length) * unit.mOutputBuffer.mNumChannels, isAudible))
        unit.mSilentFrames = 0;
    else if (unit.mSilentFrames < kMaxSilenceSeconds * uint32_t(unit.mSystem->mDSPSampleRate))
        unit.mSilentFrames += length;
    else
        unit.mOutputBuffer.release();
}

// The output of a source stops on the exact sample. The output of an effect fades out after the end: in this block, or
// in the next one if this block is too short.
static ZIRK_RESULT clearOutsideWindow(DSPI &unit, uint32_t length)
{
    DSPBufferHandle &buffer = unit.mOutputBuffer;
    if (!unit.mJob.mBlockLength)
        buffer.release();
    if (buffer.isEmpty())
        return ZIRK_OK;
    ZIRK_TRY(buffer.unshare());
    const int channels = buffer.mNumChannels;
    const uint32_t start = unit.mJob.mBlockOffset, end = start + unit.mJob.mBlockLength;
    std::fill_n(buffer.get(), uint64_t(start) * channels, 0.0f);
    float *const rest = buffer.get() + uint64_t(end) * channels;
    if (unit.isGenerator())
        std::fill_n(rest, uint64_t(length - end) * channels, 0.0f);
    else if (length - end >= kRampSamples)
        applyGainRamp(rest, channels, length - end, 1, 0, kRampSamples);
    return ZIRK_OK;
}

// --- The steps from the mixed inputs of a unit to its output.

// Releases a unit's input if it is two or more blocks old. This happens when the unit has not run for some blocks. An
// input from the last block is still valid: it may come from a send whose source runs after the unit. An input from
// another graph, whose block numbers may be higher, is released as well.
static void releaseOldInput(DSPBufferHandle &input, uint32_t tick)
{
    if (!input.isEmpty() && tick - input.mTick >= 2)
        input.release();
}

// Does a sound continue with `channels` channels instead of `lastChannels`? If a source changes this number, it starts
// another sound.
static bool continuesWithOtherChannels(const DSPI &unit, int lastChannels, int channels, uint32_t tick)
{
    return lastChannels != channels && channels && unit.endedAudiblyBefore(tick) && !unit.isGenerator();
}

// Applies the bypass that the host has set. Called when the host has changed it, and in the first block of the unit. A
// unit that gets bypassed crossfades to its input, and then does not process any more. When the bypass ends, the unit
// is reset, because its state comes from an older sound. Then the input crossfades to the unit's output. If the sound
// starts in this very block, there is no crossfade.
static void updateBypass(DSPI &unit)
{
    WetDryMix &wetDry = unit.mWetDry;
    // Had the bypass faded out the unit's own output? The dry level may still be ramping.
    const bool wasFadedOut = wetDry.mIsBypassed && wetDry.mCurrent.mPostWet == 0;
    const uint32_t lastTick = unit.previousTick(unit.mJob.mTick);
    const bool isSoundStart = !unit.mOutputBuffer.isEmpty() && unit.mInputTick != lastTick &&
                              (unit.mLastOutput.mTick != lastTick || unit.mLastOutput.isSilent());
    wetDry.mIsBypassed = unit.mJob.is(DSP_BYPASS);
    if (!std::exchange(unit.mHasRun, true)) // no sound was heard with other levels, so no ramp is needed
        return wetDry.snapToTarget();
    if (isSoundStart)
        wetDry.snapToTarget();
    else if (wasFadedOut)
        wetDry.startMidSound();
    else
        wetDry.startRamp();
    const ZIRK_DSP_DESCRIPTION *description = unit.mRegistration.mDescription;
    if (wasFadedOut && description && description->reset && !unit.isGenerator() &&
        unit.mRegistration.mType != ZIRK_DSP_TYPE_FADER)
        description->reset(&unit.mState);
}

// Smooths the unit's input if the graph has changed since the unit's last block. Starts a crossfade if the host has
// changed the unit's bypass.
static ZIRK_RESULT smoothGraphChanges(DSPI &unit, uint32_t length, uint32_t tick)
{
    if (unit.mJob.mMayMissInput)
        ZIRK_TRY(fadeOutMissingInputs(unit, tick));
    if (std::exchange(unit.mHasDeclickFrames, false))
        ZIRK_TRY(applyDeclickFrames(unit, length, tick));
    if (unit.mJob.is(DSP_BYPASS) != unit.mWetDry.mIsBypassed || !unit.mHasRun)
        updateBypass(unit);
    return ZIRK_OK;
}

// Runs the unit for one block. Before the call, mOutputBuffer contains the unit's mixed input; afterwards, its output.
[[gnu::hot]] static ZIRK_RESULT runUnit(DSPI &unit, uint32_t length, uint32_t tick, ZIRK_RESULT *processResult)
{
    DSPBufferHandle &buffer = unit.mOutputBuffer;
    releaseOldInput(buffer, tick);
    releaseOldInput(unit.mSidechainBuffer, tick);
    if (unit.mJob.mMayMissInput || unit.mHasDeclickFrames || unit.mJob.is(DSP_BYPASS) != unit.mWetDry.mIsBypassed ||
        !unit.mHasRun) [[unlikely]]
        ZIRK_TRY(smoothGraphChanges(unit, length, tick));
    if (!buffer.isEmpty())
    {
        // The input may continue with another number of channels: see crossfadeOutput().
        if (unit.mInputTick == unit.previousTick(tick))
            unit.mMustCrossfadeOutput |=
                continuesWithOtherChannels(unit, unit.mInputChannels, buffer.mNumChannels, tick);
        unit.mInputChannels = buffer.mNumChannels;
        unit.mInputTick = tick;
    }
    const bool isBypassSettled = unit.mWetDry.isBypassSettled();
    const float inputGain = unit.mWetDry.mGains.mPreWet;
    const bool isInputMuted = std::fabs(inputGain) < kSilentGain && inputGain == unit.mWetDry.mCurrent.mPreWet;
    // Is there nothing to hear from the units that feed this one?
    const bool inputsIdle = isInputMuted || (buffer.isEmpty() && unit.mSidechainBuffer.isEmpty());
    DSPI::Format format; // of the unit's output
    const ZIRK_RESULT queryResult = unit.queryOutput({buffer.mNumChannels, buffer.mSpeakerMode}, unit.mJob.mBlockLength,
                                                     inputsIdle, isBypassSettled, &format);

    // A copy, because the host may switch meters on or off during the block.
    const int meters = unit.mMeters.load(std::memory_order_relaxed);
    BlockLevels inputLevels;
    if (meters) [[unlikely]]
        meterInput(unit, length, meters, &inputLevels);
    bool isUnchanged = isBypassSettled; // the output equals the input, so one measurement is enough for both meters
    if (queryResult != ZIRK_ERR_DSP_DONTPROCESS && queryResult != ZIRK_ERR_DSP_SILENCE)
    {
        ZIRK_TRY(process(unit, length, tick, format, processResult));
        dropLongSilence(unit, length, inputsIdle);
    }
    else if (!isBypassSettled)
        ZIRK_TRY(passThrough(unit, length, queryResult == ZIRK_ERR_DSP_SILENCE, &isUnchanged));
    if (unit.mJob.mBlockLength < length)
    {
        ZIRK_TRY(clearOutsideWindow(unit, length));
        isUnchanged = false;
    }
    if (meters) [[unlikely]]
        meterOutput(unit, length, meters, inputLevels, isUnchanged);
    unit.mJob.set(DSP_IDLE, buffer.isEmpty());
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

[[gnu::hot]] static ZIRK_RESULT applyDeferredLevels(DSPI &unit, DSPConnectionI &levels, uint32_t length, uint32_t tick)
{
    const int channels = unit.mOutputBuffer.mNumChannels;
    const ZIRK_SPEAKERMODE mode = levels.hasMatrix() ? unit.modeAfterMatrix() : unit.mOutputBuffer.mSpeakerMode;
    DSPBufferHandle output;
    ZIRK_TRY(output.alloc(unit.mSystem, tick, levels.outChannels(channels), mode, false));
    const bool isRaw =
        output.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || unit.mOutputBuffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    ZIRK_TRY(levels.mix(output.get(), unit.mOutputBuffer.get(), isRaw, output.mNumChannels, channels, length, true));
    unit.mOutputBuffer.take(output);
    return ZIRK_OK;
}

// Can the gains from deferLevels() be applied while the signal is added to the input of the next unit? This saves the
// new buffer that applyDeferredLevels() needs. The next unit must already have an input, and the connection to it must
// not change the signal.
[[gnu::hot]] static bool canMixWithDeferredLevels(const DSPI &unit, const DSPConnectionI &levels, uint32_t tick)
{
    const DSPConnectionI &connection = *unit.mOutputs.first();
    const DSPI &receiver = *connection.mOutputUnit;
    const DSPBufferHandle &input = receiver.mOutputBuffer;
    return receiver.mJob.mTick == tick && input.mTick == tick && !input.isEmpty() && connection.isUnity() &&
           !unit.mJob.isResuming() && !entersMidSound(connection, tick) &&
           !(connection.mFlags & CONNECTION_SIDECHAIN) && connection.mMixedOutputChannels == input.mNumChannels &&
           levels.outChannels(input.mNumChannels) == input.mNumChannels;
}

// Call this only if canMixWithDeferredLevels() returns true.
[[gnu::hot]] static ZIRK_RESULT mixWithDeferredLevels(DSPI &unit, DSPConnectionI &levels, uint32_t length,
                                                      uint32_t tick)
{
    DSPConnectionI &connection = *unit.mOutputs.first();
    DSPBufferHandle &input = connection.mOutputUnit->mOutputBuffer;
    const int channels = unit.mOutputBuffer.mNumChannels;
    connection.beginBlock(tick, unit.mJob);
    ZIRK_TRY(input.unshare());
    unit.mLastOutput.set(unit.mOutputBuffer.get(), channels, length);
    const bool isRaw =
        input.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || unit.mOutputBuffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    ZIRK_TRY(levels.mix(input.get(), unit.mOutputBuffer.get(), isRaw, input.mNumChannels, channels, length, false));
    unit.mLastOutput = levels.applyGains(unit.mLastOutput);
    unit.mLastOutput.mTick = tick;
    unit.mOutputBuffer.release();
    return ZIRK_OK;
}

// Keeps the output for the receiver, the unit that the connection feeds. The receiver does not run in this graph, but
// another graph may run it before the mixer's next block.
static void keepForOtherGraphs(const DSPConnectionI &connection, const DSPBufferHandle &output)
{
    const DSPI &receiver = *connection.mOutputUnit;
    DSPI &unit = *connection.mInputUnit;
    if (!receiver.mJob.is(DSP_ACTIVE) || !unit.mForOtherGraphs.mOutput.isEmpty())
        return;
    unit.mForOtherGraphs.mOutput.share(output);
    unit.mForOtherGraphs.mBlock = unit.mSystem->mMixerBlockNumber;
}

// How the output of a unit is written to the input buffer of the next unit.
enum class MixMode : uint8_t
{
    SHARE,     // both units share one buffer, and nothing is mixed
    OVERWRITE, // the buffer is new and undefined, so the output replaces its content
    ADD
};

// Returns the format of the buffer into which the connection mixes `output`, if `output` is the first signal in this
// buffer.
[[gnu::hot]] static DSPI::Format inputFormatAt(const DSPConnectionI &connection, const DSPBufferHandle &output,
                                               ZIRK_SPEAKERMODE speakermode)
{
    const DSPI &receiver = *connection.mOutputUnit;
    const bool isSidechain = connection.mFlags & CONNECTION_SIDECHAIN;
    const DSPI::Format connectionFormat = {connection.outChannels(output.mNumChannels),
                                           connection.hasMatrix() ? connection.mInputUnit->modeAfterMatrix()
                                                                  : output.mSpeakerMode};
    // If a sidechain has a matrix, only the matrix decides the number of channels. Otherwise the number would depend on
    // whether the unit's normal input is mixed before the sidechain.
    if (isSidechain && connection.hasMatrix() && !fixedFormat(receiver).channels)
        return connectionFormat;
    const int inputs = isSidechain ? receiver.mNumSidechainInputs : receiver.mNumInputs - receiver.mNumSidechainInputs;
    return receiver.inputFormat(inputs, speakermode, connectionFormat);
}

// Prepares `input`, the input buffer of the unit that the connection feeds. The first output that is mixed into the
// buffer decides its format. If the connection does not change this output, no mixing is needed: both units share one
// buffer.
[[gnu::hot]] static ZIRK_RESULT prepareInput(const DSPConnectionI &connection, const DSPBufferHandle &output,
                                             ZIRK_SPEAKERMODE speakermode, bool isWholeBlock, DSPBufferHandle *input,
                                             MixMode *mixMode)
{
    *mixMode = MixMode::ADD;
    if (!input->isEmpty())
        return input->unshare();
    const uint32_t tick = connection.mOutputUnit->mJob.mTick;
    const DSPI::Format format = inputFormatAt(connection, output, speakermode);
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
    return input->alloc(connection.mSystem, tick, format.channels, format.mode, *mixMode == MixMode::ADD);
}

// If the connection did not carry the sound in the last block, a fade or crossfade prevents a click.
[[gnu::hot]] static ZIRK_RESULT mixThrough(DSPConnectionI &connection, const DSPBufferHandle &output, uint32_t length,
                                           ZIRK_SPEAKERMODE speakermode)
{
    DSPI &unit = *connection.mInputUnit, &receiver = *connection.mOutputUnit;
    const uint32_t tick = receiver.mJob.mTick;
    DSPBufferHandle &input =
        connection.mFlags & CONNECTION_SIDECHAIN ? receiver.mSidechainBuffer : receiver.mOutputBuffer;
    releaseOldInput(input, tick);
    const bool wasHeard = connection.wasMixedIn(receiver.previousTick(tick));
    const bool isCrossfade = (!wasHeard || unit.mJob.isResuming()) && startSound(connection, length, tick);
    connection.beginBlock(tick, unit.mJob);

    const SoundWindow window = soundWindow(unit, length);
    MixMode mixMode = MixMode::ADD;
    ZIRK_TRY(prepareInput(connection, output, speakermode, window.frames == length, &input, &mixMode));
    connection.mMixedOutputChannels = int16_t(input.mNumChannels);
    if (isCrossfade) [[unlikely]]
        ZIRK_TRY(fadeInInput(connection, unit, tick, input.mNumChannels));

    if (mixMode == MixMode::SHARE)
        return ZIRK_OK;
    const bool isRaw = input.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || output.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    return connection.mix(input.get() + uint64_t(window.offset) * input.mNumChannels,
                          output.get() + uint64_t(window.offset) * output.mNumChannels, isRaw, input.mNumChannels,
                          output.mNumChannels, window.frames, mixMode == MixMode::OVERWRITE);
}

[[gnu::hot]] static ZIRK_RESULT mixIntoOutputs(DSPI &unit, DSPJobList &jobs, uint32_t length,
                                               ZIRK_SPEAKERMODE speakermode, uint32_t tick, DSPBufferHandle *headOutput)
{
    // A unit that only applies gains to its input may leave this to the graph: see deferLevels().
    if (DSPConnectionI *levels = std::exchange(unit.mDeferredLevels, nullptr); levels && !unit.mOutputBuffer.isEmpty())
    {
        if (!headOutput && canMixWithDeferredLevels(unit, *levels, tick))
            return mixWithDeferredLevels(unit, *levels, length, tick);
        ZIRK_TRY(applyDeferredLevels(unit, *levels, length, tick));
    }
    if (unit.mMustCrossfadeOutput || continuesWithOtherChannels(unit, unit.mLastOutput.mNumChannels,
                                                                unit.mOutputBuffer.mNumChannels, tick)) [[unlikely]]
        ZIRK_TRY(crossfadeOutput(unit, length, tick, headOutput ? &jobs.mDeclickFrames : nullptr));
    if (unit.mOutputBuffer.isEmpty())
        return cancelFadeOutOfEndedSound(unit, tick); // a sound that ended with the last block must not fade out

    // A unit may feed itself. Its output is then mixed into mOutputBuffer as its next input, so this buffer must be
    // empty.
    DSPBufferHandle output;
    output.take(unit.mOutputBuffer);
    for (DSPConnectionI *connection : unit.mOutputs)
        if (isReceiverRunning(*connection, jobs, tick))
            ZIRK_TRY(mixThrough(*connection, output, length, speakermode));
        else
            keepForOtherGraphs(*connection, output);
    unit.mLastOutput.set(output.get(), output.mNumChannels, length);
    unit.mLastOutput.mTick = tick;
    if (headOutput)
        headOutput->take(output);
    return ZIRK_OK;
}

// --- Running the graph.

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

// Runs one unit for a block and mixes its output into the units that it feeds. For the head of the graph, `headOutput`
// gets the output, too; for all other units it is null. Fails only when the pool has no buffer left; `processResult`
// gets the result of the unit's own callback.
[[gnu::hot]] static ZIRK_RESULT runJob(DSPI &unit, DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode,
                                       uint32_t tick, DSPBufferHandle *headOutput, ZIRK_RESULT *processResult)
{
    const auto memoryOwner = unit.setMemoryOwner();
    // The unit's last output must fade out if it does not continue in this block. There are three such cases:
    // - The unit's clock was stopped until now, and the unit was reset in the meantime.
    // - The unit's clock was stopped until now, and there is a return in its chain: see hasReturnInChain().
    // - The time at which the unit must stop (see setDelay) has come while only the tail of an effect was heard.
    const bool mustFadeOutLastOutput = (unit.mJob.isResuming() && (!unit.mHasRun || hasReturnInChain(unit))) ||
                                       (!unit.mJob.mBlockLength && hadOnlyEffectTail(unit, unit.previousTick(tick)));
    ZIRK_RESULT result = ZIRK_OK;
    // If another graph has already run the unit in this block, its output is used.
    auto &forOtherGraphs = unit.mForOtherGraphs;
    if (!forOtherGraphs.mOutput.isEmpty() && forOtherGraphs.mLastReader != &jobs &&
        forOtherGraphs.mBlock == unit.mSystem->mMixerBlockNumber)
        unit.mOutputBuffer.share(forOtherGraphs.mOutput);
    else
    {
        if (!forOtherGraphs.mOutput.isEmpty())
            forOtherGraphs.mOutput.release();
        result = runUnit(unit, length, tick, processResult);
    }
    if (mustFadeOutLastOutput) [[unlikely]] // it fades out in the units that the chain feeds
    {
        for (DSPConnectionI *output : unit.mOutputs)
            if (DSPI *const receiver = output->mOutputUnit; receiver->mJob.mTick == tick && !output->isInChain())
                fadeOutInput(*output, receiver->previousTick(tick));
        unit.clearSoundHistory();
    }
    if (result == ZIRK_OK)
        result = mixIntoOutputs(unit, jobs, length, speakermode, tick, headOutput);
    if (!forOtherGraphs.mOutput.isEmpty())
        forOtherGraphs.mLastReader = &jobs;
    unit.mSidechainBuffer.release();
    return result;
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
        ZIRK_TRY(runJob(*unit, jobs, length, speakermode, tick, unit == jobs.mHead ? output : nullptr, &processResult));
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

void DSPI::releaseBuffers()
{
    IntrusiveList<DSPI, UnitsWithLostInput>::unlink(this);
    clearSoundHistory();
    mOutputBuffer.release();
    mSidechainBuffer.release();
    mForOtherGraphs.mOutput.release();
}
