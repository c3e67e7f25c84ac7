// One block of the graph. DSPI::read runs all units in order, inputs first. Each unit (runJob) finds its mixed inputs
// in its buffer, turns them into its output (runUnit), and mixes that into the buffers of the units that it feeds
// (push). Where a signal passes unchanged, both units share one buffer. Changes between two blocks do not click: see
// dspi_seams.cpp.
//
// Functions that run for each voice are marked as hot, here and in what they call. The linker puts them side by side,
// so that they fit into the instruction cache together.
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
    ProcessBuffers(int count, int channels, ZIRK_SPEAKERMODE mode, float *samples)
        : ZIRK_DSP_BUFFER_ARRAY{std::clamp(count, 0, 1), &mChannels, &mMask, &mSamples, mode},
          mChannels(channels),
          mSamples(samples)
    {
    }
    ProcessBuffers(const ProcessBuffers &) = delete;
    ProcessBuffers &operator=(const ProcessBuffers &) = delete;

    int mChannels;
    unsigned int mMask = 0;
    float *mSamples;
};

// ZIRK_SPEAKERMODE_DEFAULT stands for the mode that belongs to the number of channels.
static bool sameLayout(int channels, ZIRK_SPEAKERMODE mode, int otherChannels, ZIRK_SPEAKERMODE otherMode)
{
    const auto complete = [channels](ZIRK_SPEAKERMODE given)
    { return given == ZIRK_SPEAKERMODE_DEFAULT ? speakerModeFromChannels(channels) : given; };
    return channels == otherChannels && (mode == otherMode || complete(mode) == complete(otherMode));
}

// How an output gets into the input buffer of the next unit.
enum class DSPI::MixMode : uint8_t
{
    SHARE,     // both refer to one buffer, and nothing is mixed
    OVERWRITE, // the buffer is new and not cleared
    ADD
};

struct DSPI::LevelRamp
{
    bool hasDry() const { return from.mDry != 0.0f || to.mDry != 0.0f; }
    // Does that level stay at 1?
    bool isUnity(float WetDry::*level) const { return from.*level == 1.0f && to.*level == 1.0f; }
    void apply(float WetDry::*level, float *samples, int channels, uint32_t length) const
    {
        scaleTo(samples, channels, length, from.*level, to.*level, frames);
    }

    WetDry from, to;
    uint32_t frames; // until `to` is reached, which may be in a later block
};

// Does the unit process each channel by itself? Reverbs mix the channels, and a host's unit may do so.
static bool worksByChannel(const DSPRegistration &unit)
{
    return unit.mConstruct && unit.mType != ZIRK_DSP_TYPE_SFXREVERB && unit.mType != ZIRK_DSP_TYPE_CONVOLUTIONREVERB;
}

// Drops an input that is two or more blocks old: its unit did not run in time. An input from the last block is still
// valid: a send may lead to a unit that runs before the source of the send. Inputs from another graph, whose block
// numbers may be higher, are dropped as well.
static void dropStale(DSPBufferHandle &buffer, uint32_t tick)
{
    if (!buffer.isEmpty() && tick - buffer.mTick >= 2)
        buffer.release();
}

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
    unsigned int start = 0, end = 0; // in microseconds; each unit starts when the one before it has ended
    if (isProfiled)
        ZIRK_OS_Time_GetUs(&start);
    output->release();
    for (int i = 0; i < jobs.mNumJobs; ++i)
    {
        jobs.prefetch(i + 4, sizeof(DSPI) - 2 * sizeof(LastFrame) + 32);
        DSPI *unit = jobs.mJobs[i]->mUnit;
        ZIRK_RESULT processed = ZIRK_OK;
        ZIRK_TRY(unit->runJob(jobs, length, speakermode, tick, unit == jobs.mHead ? output : nullptr, &processed));
        if (ended)
            *ended |= processed == ZIRK_ERR_FILE_EOF;
        if (isProfiled)
        {
            ZIRK_OS_Time_GetUs(&end);
            setCPUUsage(*unit, end - std::exchange(start, end), tick);
        }
    }

    if (output->isEmpty())
        ZIRK_TRY(output->alloc(jobs.mSystem, tick, channels, speakermode, true));
    ZIRK_TRY(output->convert(channels, speakermode, length));
    if (jobs.mSeam.mNumChannels && jobs.mSeam.mTick + 1 == tick && !jobs.mSeam.isSilent()) [[unlikely]]
        ZIRK_TRY(jobs.mSeam.fadeInto(*output, length));
    jobs.mSeam.mNumChannels = 0;
    return ZIRK_OK;
}

// In the output that read() returns, the old head's last output fades out while the new head's output takes its place.
ZIRK_RESULT DSPJobList::setHead(const DSPI *head)
{
    const DSPI *const before = std::exchange(mHead, head);
    if (!head)
        return ZIRK_OK;
    const uint32_t last = before->mJob.mTick;
    if (before->mLastOutput.mTick == last) // else its sound had already ended
        ZIRK_TRY(mSeam.add(*mSystem, before->mLastOutput, last));
    return head->mLastOutput.mTick == last ? mSeam.add(*mSystem, head->mLastOutput, last, -1) : ZIRK_OK;
}

[[gnu::hot]] ZIRK_RESULT DSPI::runJob(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                                      DSPBufferHandle *head, ZIRK_RESULT *processed)
{
    const auto charge = chargeMemory();
    // Must the unit's last output fade out instead of continuing in this block? That is so if the unit was reset during
    // a hold, in the first block after a hold if a return is in its chain (see followsReturn), and if a delay has ended
    // while only the tail of an effect was left.
    const bool lastOutputEnds =
        (resumes() && (!mHasRun || followsReturn())) || (!mJob.mBlockLength && isOnlyTail(blockBefore(tick)));
    ZIRK_RESULT result = ZIRK_OK;
    if (!mForOtherGraphs.mOutput.isEmpty() && mForOtherGraphs.mTaker != &jobs &&
        mForOtherGraphs.mBlock == mSystem->mMixerClock) // another graph has run the unit for this block
        mOutputBuffer.share(mForOtherGraphs.mOutput);
    else
    {
        if (!mForOtherGraphs.mOutput.isEmpty())
            mForOtherGraphs.mOutput.release();
        result = runUnit(length, tick, processed);
    }
    if (lastOutputEnds) [[unlikely]] // it fades out in the units that the chain feeds
    {
        for (DSPConnectionI *output : mOutputs)
            if (DSPI *const unit = output->mOutputUnit; unit->mJob.mTick == tick && !output->isInChain())
                unit->fadeOutInput(*output, unit->blockBefore(tick));
        forgetSound();
    }
    if (result == ZIRK_OK)
        result = push(jobs, length, speakermode, tick, head);
    if (!mForOtherGraphs.mOutput.isEmpty())
        mForOtherGraphs.mTaker = &jobs;
    mSidechainBuffer.release();
    return result;
}

void DSPI::releaseBuffers()
{
    IntrusiveList<DSPI, LeftBySound>::unlink(this);
    forgetSound();
    mOutputBuffer.release();
    mSidechainBuffer.release();
    mForOtherGraphs.mOutput.release();
}

// Smooths the unit's input where the graph has changed since its last block, and follows a change of its bypass.
ZIRK_RESULT DSPI::followChanges(uint32_t length, uint32_t tick)
{
    if (mJob.mMayMissInput)
        ZIRK_TRY(fadeOutMissingInputs(tick));
    if (std::exchange(mHasSeam, false))
        ZIRK_TRY(fadeOutSeam(length, tick));
    if (mJob.is(DSP_BYPASS) != mIsBypassed || !mHasRun)
        followBypass();
    return ZIRK_OK;
}

[[gnu::hot]] ZIRK_RESULT DSPI::runUnit(uint32_t length, uint32_t tick, ZIRK_RESULT *processed)
{
    dropStale(mOutputBuffer, tick);
    dropStale(mSidechainBuffer, tick);
    if (mJob.mMayMissInput || mHasSeam || mJob.is(DSP_BYPASS) != mIsBypassed || !mHasRun) [[unlikely]]
        ZIRK_TRY(followChanges(length, tick));
    if (!mOutputBuffer.isEmpty())
        mInputTick = tick;
    const bool rests = mIsBypassed && !mWetDryRamp;
    const bool muted = std::fabs(mWetDry.mPreWet) < kSilentGain && mWetDry.mPreWet == mWetDryCurrent.mPreWet;
    const bool inputsIdle = muted || (mOutputBuffer.isEmpty() && mSidechainBuffer.isEmpty());
    Format format;
    const ZIRK_RESULT query = queryOutput({mOutputBuffer.mNumChannels, mOutputBuffer.mSpeakerMode}, mJob.mBlockLength,
                                          inputsIdle, rests, &format);

    const int meters = mMeters.load(std::memory_order_relaxed); // a host may switch them within the block
    BlockLevels input;
    if (meters) [[unlikely]]
        meterInput(length, meters, &input);
    bool isSame = rests; // does the output equal the input? Then one measurement serves both meters
    if (query == ZIRK_OK)
    {
        ZIRK_TRY(process(length, tick, format, processed));
        dropLongSilence(length, inputsIdle);
    }
    else if (!rests)
        ZIRK_TRY(passThrough(length, query == ZIRK_ERR_DSP_SILENCE, &isSame));
    if (mJob.mBlockLength < length)
    {
        ZIRK_TRY(clearOutsideWindow(length));
        isSame = false;
    }
    if (meters) [[unlikely]]
        meterOutput(length, meters, input, isSame);
    mJob.set(DSP_IDLE, mOutputBuffer.isEmpty());
    return ZIRK_OK;
}

// --- Bypass, wet and dry.

// Follows a change of the bypass. A unit that gets bypassed crossfades to its input, and then rests. When the bypass
// ends, the unit crossfades back. Its state is reset before, since it belongs to an older sound. For a sound that
// starts in this block, the change is immediate.
void DSPI::followBypass()
{
    const bool rested = mIsBypassed && mWetDryCurrent.mPostWet == 0; // new levels may be set while it rests
    const uint32_t last = blockBefore(mJob.mTick);
    const bool begins =
        !mOutputBuffer.isEmpty() && mInputTick != last && (mLastOutput.mTick != last || mLastOutput.isSilent());
    mIsBypassed = mJob.is(DSP_BYPASS);
    if (!std::exchange(mHasRun, true)) // nothing was heard with other levels
        return settleLevels();
    if (begins)
        settleLevels();
    else if (rested)
        startMidSound();
    else
        mWetDryRamp = kRampSamples;
    const ZIRK_DSP_DESCRIPTION *description = mDescription.mDescription;
    if (rested && description && description->reset && !isGenerator() && mDescription.mType != ZIRK_DSP_TYPE_FADER)
        description->reset(&mState);
}

// The unit starts while a sound plays: the dry signal fades out, and the unit's input fades in. Without that fade, an
// echo would repeat the hard start.
void DSPI::startMidSound()
{
    mWetDryCurrent = {0.0f, mWetDry.mPostWet, 1.0f};
    mWetDryRamp = kRampSamples;
    mStartsMidSound = true;
}

// The levels at the end of the ramp.
DSPI::WetDry DSPI::levelsToReach() const
{
    return mIsBypassed ? WetDry{mWetDry.mPreWet, 0.0f, 1.0f} : mWetDry;
}

void DSPI::settleLevels()
{
    mWetDryCurrent = levelsToReach();
    mWetDryRamp = 0;
}

// Advances the ramp of the levels by `frames` frames, and returns that ramp.
[[gnu::hot]] DSPI::LevelRamp DSPI::moveLevels(uint32_t frames)
{
    const WetDry to = levelsToReach();
    const LevelRamp ramp = {mWetDryCurrent, to, mWetDryRamp ? mWetDryRamp : kRampSamples};
    if (frames >= mWetDryRamp)
    {
        settleLevels();
        return ramp;
    }
    const auto move = [&](float &level, float end) { level += (end - level) * float(frames) / float(mWetDryRamp); };
    move(mWetDryCurrent.mPreWet, to.mPreWet);
    move(mWetDryCurrent.mPostWet, to.mPostWet);
    move(mWetDryCurrent.mDry, to.mDry);
    mWetDryRamp -= frames;
    return ramp;
}

// --- The end of a sound.

// A unit need not report that it is silent, and many never do. After ten silent seconds without an input, the unit
// counts as having no output. It keeps running, but code that waits for the end of all sound, as events do, no longer
// waits for this unit.
[[gnu::hot]] void DSPI::dropLongSilence(uint32_t length, bool inputsIdle)
{
    constexpr uint32_t kSeconds = 10;
    if (!inputsIdle || (isGenerator() && mDescription.mConstruct)) // the engine's own sources report their end
    {
        mSilence = 0;
        return;
    }
    const auto isHeard = [](float sample) { return std::fabs(sample) > kSilentGain; };
    const float *const samples = mOutputBuffer.get();
    if (samples && std::any_of(samples, samples + uint64_t(length) * mOutputBuffer.mNumChannels, isHeard))
        mSilence = 0;
    else if (mSilence < kSeconds * uint32_t(mSystem->mDSPSampleRate))
        mSilence += length;
    else
        mOutputBuffer.release();
}

// Silences the output outside the unit's delay, where an effect may still produce one. The sound itself stops on the
// exact sample, but the tail of an effect fades out: in this block, or in the next one if the ramp does not fit.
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
        scaleTo(mOutputBuffer.get() + uint64_t(end) * channels, channels, length - end, 1, 0, kRampSamples);
    return ZIRK_OK;
}

// --- Formats.

// The format of the nearest 3D group that contains the unit, if there is one. Such a group pans a single signal, so its
// effects, and the groups inside it, must work in that format. Called for each bus while the job list is built, from
// the top of the tree down.
DSPI::Format DSPI::formatAround() const
{
    for (WayUp unit(this); unit.goOn();)
    {
        if (const Format own = unit->ownFormat(); own.channels && unit->isOwnersFader())
            return own;
        if (unit->mJob.is(DSP_BUS))
            return unit->mFormatAround;
    }
    return {};
}

// The format in which the unit works, whatever its input is. Most units have no such format: then 0 channels.
DSPI::Format DSPI::fixedFormat() const
{
    const Format own = ownFormat();
    return own.channels || !mJob.is(DSP_BUS) ? own : mFormatAround;
}

// The format of the unit's input, into which `inputs` units are mixed. `incoming` is the format of one of them.
[[gnu::hot]] DSPI::Format DSPI::inputFormat(int inputs, ZIRK_SPEAKERMODE speakermode, Format incoming) const
{
    if (const Format given = fixedFormat(); given.channels)
        return given;
    if (!mOutputBuffer.isEmpty())
        return {mOutputBuffer.mNumChannels, mOutputBuffer.mSpeakerMode};
    if (inputs > 1 || mJob.is(DSP_BUS)) // a fixed format: if it changed, effects would lose their state
    {
        const ZIRK_SPEAKERMODE mode = speakermode == ZIRK_SPEAKERMODE_DEFAULT ? mSystem->mSpeakerMode : speakermode;
        const int channels = speakerModeChannels(mode);
        return {channels ? channels : mSystem->mSpeakerModeChannels, mode};
    }
    if (incoming.channels)
        return incoming;
    if (mLastOutputChannels)
        return {mLastOutputChannels, ZIRK_SPEAKERMODE_DEFAULT};
    // There was no sound yet. A unit with a sidechain runs already, in the format that its group's sounds will have.
    if (mJob.is(DSP_READS_SIDECHAIN))
        for (const DSPI *unit = nextInChain(this); unit && unit->mJob.is(DSP_IN_CHAIN); unit = nextInChain(unit))
            if (unit->mJob.is(DSP_BUS))
                return unit->inputFormat(inputs, speakermode, incoming);
    return {1, ZIRK_SPEAKERMODE_MONO};
}

// The format of the bus that the unit's chain feeds. In that format, a ramp between any two mix matrices is possible.
DSPI::Format DSPI::busFormat() const
{
    for (WayUp unit(this); unit.goOn();)
        if (unit->mJob.is(DSP_BUS))
            return unit->inputFormat(2, ZIRK_SPEAKERMODE_DEFAULT, {});
    return {mSystem->mSpeakerModeChannels, mSystem->mSpeakerMode};
}

ZIRK_SPEAKERMODE DSPI::modeBehindMatrix() const
{
    const bool isRaw = mSystem->mSpeakerMode == ZIRK_SPEAKERMODE_RAW && busFormat().mode == ZIRK_SPEAKERMODE_RAW;
    return isRaw ? ZIRK_SPEAKERMODE_RAW : ZIRK_SPEAKERMODE_DEFAULT;
}

[[gnu::hot]] bool DSPI::feedsBus() const
{
    const DSPI *const next = nextInTree(this);
    return next && next->mJob.is(DSP_BUS);
}

void DSPI::askForBusFormat(ZIRK_DSP_BUFFER_ARRAY *out) const
{
    const Format format = busFormat();
    out->buffernumchannels[0] = format.channels;
    out->speakermode = format.mode;
}

// Asks the unit whether it will process the block, pass its input on, or be silent. `output` gets the format of the
// unit's output.
[[gnu::hot]] ZIRK_RESULT DSPI::queryOutput(Format input, uint32_t length, bool inputsIdle, bool isBypassed,
                                           Format *output)
{
    const ZIRK_DSP_DESCRIPTION *description = mDescription.mDescription;
    if (input == Format{} && (!isGenerator() || description->read || mDescription.mType == DSP_TYPE_RESAMPLER))
        input = inputFormat(mNumInputs - mNumSidechainInputs, ZIRK_SPEAKERMODE_DEFAULT, {});
    *output = input;
    if (!mProcess || isBypassed)
        return ZIRK_ERR_DSP_DONTPROCESS;

    ProcessBuffers in(description ? description->numinputbuffers : 1, input.channels, input.mode, nullptr);
    ProcessBuffers out(description ? description->numoutputbuffers : 1, input.channels, input.mode, nullptr);
    const ZIRK_RESULT result = mProcess(&mState, length, &in, &out, inputsIdle, ZIRK_DSP_PROCESS_QUERY);
    if (out.mChannels > 0)
        *output = {std::min(out.mChannels, ZIRK_MAX_CHANNEL_WIDTH), out.speakermode};
    else // a generator need not tell its format
        *output = inputFormat(0, ZIRK_SPEAKERMODE_DEFAULT, {});
    if (ZIRK_CHECK(result == ZIRK_OK || result == ZIRK_ERR_DSP_DONTPROCESS || result == ZIRK_ERR_DSP_SILENCE))
        return result;
    return ZIRK_OK;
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

// Has the unit process `frames` frames. A silent output is dropped, unless `isNeeded`.
[[gnu::hot]] ZIRK_RESULT DSPI::perform(uint32_t frames, uint32_t tick, int inputChannels, Format format, bool isNeeded,
                                       DSPBufferHandle *output, ZIRK_RESULT *processed)
{
    // A read callback writes as many channels as it gets, which may be those from before the host changed the format.
    // The read callback of a host's unit may write any number of channels, and reports the number only afterwards. So
    // it gets the widest buffer.
    const ZIRK_DSP_DESCRIPTION *description = mDescription.mDescription;
    const bool reads = description && description->read;
    float *const widest = reads && !mDescription.mConstruct ? mSystem->mDSPBufferPool.widest() : nullptr;
    const int room = std::max({format.channels, reads ? inputChannels : 0, mSystem->mDSPBufferChannels});
    if (!widest)
        ZIRK_TRY(output->alloc(mSystem, tick, room, format.mode, false));
    if (!mDescription.mConstruct) // a host's unit may write into its input, which other units share
    {
        ZIRK_TRY(mOutputBuffer.unshare());
        ZIRK_TRY(mSidechainBuffer.unshare());
        mState.sidechaindata = mSidechainBuffer.get();
    }
    ProcessBuffers in(description ? description->numinputbuffers : 1, inputChannels, mOutputBuffer.mSpeakerMode,
                      mOutputBuffer.get());
    ProcessBuffers out(1, format.channels, format.mode, widest ? widest : output->get());
    *processed = mProcess(&mState, frames, &in, &out, false, ZIRK_DSP_PROCESS_PERFORM);

    const bool isSilent = *processed == ZIRK_ERR_DSP_SILENCE || *processed == ZIRK_ERR_FILE_EOF;
    if (isSilent && !isNeeded)
    {
        output->release();
        return ZIRK_OK;
    }
    const bool isCount = reads && out.mChannels > 0 && out.mChannels <= (widest ? ZIRK_MAX_CHANNEL_WIDTH : room);
    const int channels = isCount ? out.mChannels : format.channels;
    if (widest)
    {
        ZIRK_TRY(output->alloc(mSystem, tick, channels, format.mode, false));
        std::copy_n(widest, uint64_t(frames) * channels, output->get());
    }
    output->mNumChannels = channels;
    if (*processed != ZIRK_OK) // the callback may have written only a part
        std::fill_n(output->get(), uint64_t(frames) * channels, 0.0f);
    if (*processed != ZIRK_OK && !isSilent)
        reportFailure(*processed, "runJob");
    return ZIRK_OK;
}

// Adds the unprocessed input at the dry level.
ZIRK_RESULT DSPI::mixDry(const DSPBufferHandle &input, const LevelRamp &levels, uint32_t frames,
                         DSPBufferHandle *output)
{
    DSPConnectionI connection(mSystem);
    connection.mVolume = connection.mVolumePrevious = levels.from.mDry;
    connection.setMixInternal(levels.frames, false, levels.to.mDry);
    const bool raw = input.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || output->mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    return connection.mix(output->get(), input.get(), raw, output->mNumChannels, input.mNumChannels, frames, false);
}

static bool endsSilent(const DSPBufferHandle &buffer, uint32_t frames)
{
    const float *const end = buffer.get() + uint64_t(frames) * buffer.mNumChannels;
    return std::all_of(end - buffer.mNumChannels, end, [](float sample) { return std::fabs(sample) < kSilentGain; });
}

// Has the unit process its input, and applies the wet and dry levels.
[[gnu::hot]] ZIRK_RESULT DSPI::process(uint32_t length, uint32_t tick, Format format, ZIRK_RESULT *processed)
{
    const Window window = soundWindow(length);
    const LevelRamp levels = moveLevels(window.frames ? window.frames : kRampSamples);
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
    int channelsBefore = 0;
    ZIRK_TRY(followInputLayout(inputChannels, format, length, tick, &channelsBefore));
    if (!isGenerator() && !levels.isUnity(&WetDry::mPreWet))
    {
        ZIRK_TRY(mOutputBuffer.unshare());
        levels.apply(&WetDry::mPreWet, mOutputBuffer.get(), inputChannels, length);
    }

    ZIRK_TRY(perform(window.frames, tick, inputChannels, format, levels.hasDry(), &output, processed));
    if (!output.isEmpty())
    {
        if (channelsBefore && channelsBefore < output.mNumChannels && worksByChannel(mDescription)) [[unlikely]]
            ZIRK_TRY(followOutputLayout(channelsBefore, length, &output));
        if (window.offset || mStartsMidSound || !levels.isUnity(&WetDry::mPostWet)) [[unlikely]]
            finishWetSound(levels, window, output);
        if (!dryInput.isEmpty())
            ZIRK_TRY(mixDry(dryInput, levels, window.frames, &output));
        mLastOutputChannels = output.mNumChannels;
    }
    mOutputBuffer.take(output);
    if (levels.from.mPostWet == 0.0f && levels.to.mPostWet == 0.0f && !levels.hasDry())
        mOutputBuffer.release();
    return ZIRK_OK;
}

// Smooths the change when the input continues with another number of channels than in the last block. A unit whose
// output has as many channels as its input keeps a state for each channel. So its input ramps from the old channel
// layout to the new one, and `channelsBefore` gets the old number of channels. Any other unit crossfades its output.
[[gnu::hot]] ZIRK_RESULT DSPI::followInputLayout(int channels, Format format, uint32_t length, uint32_t tick,
                                                 int *channelsBefore)
{
    // A host's read callback tells its number of channels only afterwards.
    const bool isKnown = mDescription.mConstruct || mProcess != processByRead;
    const bool keepsLayout = isKnown && channels == format.channels && mDescription.mType != ZIRK_DSP_TYPE_CHANNELMIX;
    const bool begins = !isGenerator() && !mDescription.mConstruct &&
                        std::exchange(mInputEndedSilent, endsSilent(mOutputBuffer, length));
    if (keepsLayout && !begins && changesLayout(channels, tick)) [[unlikely]]
    {
        *channelsBefore = mLastOutput.mNumChannels;
        return blendLayouts(mOutputBuffer, channels, *channelsBefore, length);
    }
    if (isKnown)
        mBeginsAnew |= startsInOtherChannels(format.channels);
    return ZIRK_OK;
}

// The unit has more channels than before, and no state for the new ones: these ramp in.
ZIRK_RESULT DSPI::followOutputLayout(int channelsBefore, uint32_t length, DSPBufferHandle *output)
{
    ZIRK_TRY(blendLayouts(*output, channelsBefore, output->mNumChannels, length));
    ZIRK_TRY(mLastOutput.convert(output->mNumChannels, output->mSpeakerMode == ZIRK_SPEAKERMODE_RAW));
    for (DSPConnectionI *connection : mOutputs) // the output is smooth already, so they must not crossfade
        connection->mMixedOutputs = 0;
    return ZIRK_OK;
}

// Moves the unit's output to its place in the block, and applies the wet level.
void DSPI::finishWetSound(const LevelRamp &levels, Window window, DSPBufferHandle &output)
{
    const int channels = output.mNumChannels;
    float *const samples = output.get() + uint64_t(window.offset) * channels;
    if (window.offset)
        std::memmove(samples, output.get(), uint64_t(window.frames) * channels * sizeof(float));
    if (!levels.isUnity(&WetDry::mPostWet))
        levels.apply(&WetDry::mPostWet, samples, channels, window.frames);
    // The sound starts from silence, even if the unit has a sound of its own, as a return has.
    if (std::exchange(mStartsMidSound, false))
    {
        LastFrame own;
        own.set(samples, channels, 1);
        own.scale(-1);
        own.fadeOut(samples, window.frames);
    }
}

// The block of a unit that does not process: only its levels apply.
[[gnu::hot]] ZIRK_RESULT DSPI::passThrough(uint32_t length, bool silent, bool *isSame)
{
    mBeginsAnew |= startsInOtherChannels(mOutputBuffer.mNumChannels);
    mStartsMidSound = false; // that was its first block
    const auto [from, to, rampFrames] = moveLevels(mOutputBuffer.isEmpty() ? kRampSamples : length);
    const bool unity = from == WetDry{} && to == WetDry{};
    if (unity || mOutputBuffer.isEmpty())
    {
        if (silent)
            mOutputBuffer.release();
        *isSame = !silent;
        return ZIRK_OK;
    }
    const auto gain = [silent](const WetDry &mix) { return mix.mDry + (silent ? 0.0f : mix.mPostWet * mix.mPreWet); };
    ZIRK_TRY(mOutputBuffer.unshare());
    scaleTo(mOutputBuffer.get(), mOutputBuffer.mNumChannels, length, gain(from), gain(to), rampFrames);
    mLastOutputChannels = mOutputBuffer.mNumChannels;
    return ZIRK_OK;
}

// --- Mixing the output into the units that it feeds.

// Does the unit at the other end run in this block? A send may also lead into the mixer's graph, from another graph
// that runs in step with it.
static bool reaches(const DSPConnectionI &connection, const DSPJobList &jobs, uint32_t tick)
{
    const uint32_t other = connection.mOutputUnit->mJob.mTick;
    return other == tick ||
           (connection.mFlags & CONNECTION_SEND && jobs.mIsInStep && other == uint32_t(jobs.mSystem->mMixerClock - 1));
}

// Mixes the output into the inputs of all units that this one feeds. If the unit is the head, its output also goes to
// `head`.
[[gnu::hot]] ZIRK_RESULT DSPI::push(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                                    DSPBufferHandle *head)
{
    if (DSPConnectionI *levels = std::exchange(mDeferredLevels, nullptr); levels && !mOutputBuffer.isEmpty())
    {
        if (!head && addsToMix(*levels, tick))
            return addToMix(*levels, length, tick);
        ZIRK_TRY(applyDeferredLevels(*levels, length, tick));
    }
    if (mBeginsAnew || continuesInOtherChannels(tick)) [[unlikely]]
        ZIRK_TRY(crossfadeOutput(length, tick, head ? &jobs.mSeam : nullptr));
    if (mOutputBuffer.isEmpty())
        return endOnSample(tick);

    DSPBufferHandle output; // leaves mOutputBuffer free: a unit may feed itself, one block later
    output.take(mOutputBuffer);
    for (DSPConnectionI *connection : mOutputs)
        if (reaches(*connection, jobs, tick))
            ZIRK_TRY(mixThrough(*connection, output, length, speakermode));
        else
            keepForOtherGraphs(*connection->mOutputUnit, output);
    mLastOutput.set(output.get(), output.mNumChannels, length);
    mLastOutput.mTick = tick;
    if (head)
        head->take(output);
    return ZIRK_OK;
}

// Applies the gains that deferLevels() has deferred, and writes the result to a new buffer.
[[gnu::hot]] ZIRK_RESULT DSPI::applyDeferredLevels(DSPConnectionI &levels, uint32_t length, uint32_t tick)
{
    const int channels = mOutputBuffer.mNumChannels;
    const ZIRK_SPEAKERMODE mode = levels.hasMatrix() ? modeBehindMatrix() : mOutputBuffer.mSpeakerMode;
    DSPBufferHandle output;
    ZIRK_TRY(output.alloc(mSystem, tick, levels.outChannels(channels), mode, false));
    const bool raw = output.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || mOutputBuffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    ZIRK_TRY(levels.mix(output.get(), mOutputBuffer.get(), raw, output.mNumChannels, channels, length, true));
    mOutputBuffer.take(output);
    return ZIRK_OK;
}

// Can the deferred gains be applied while the signal is added to the input of the next unit? That saves the new buffer.
// The next unit must have other input already, and the connection to it must not change the signal.
[[gnu::hot]] bool DSPI::addsToMix(const DSPConnectionI &levels, uint32_t tick) const
{
    const DSPConnectionI &connection = *mOutputs.first();
    const DSPI &unit = *connection.mOutputUnit;
    const DSPBufferHandle &mixed = unit.mOutputBuffer;
    return unit.mJob.mTick == tick && mixed.mTick == tick && !mixed.isEmpty() && connection.isUnity() && !resumes() &&
           !joins(connection, tick) && !(connection.mFlags & CONNECTION_SIDECHAIN) &&
           connection.mMixedOutputs == mixed.mNumChannels &&
           levels.outChannels(mixed.mNumChannels) == mixed.mNumChannels;
}

[[gnu::hot]] ZIRK_RESULT DSPI::addToMix(DSPConnectionI &levels, uint32_t length, uint32_t tick)
{
    DSPConnectionI &connection = *mOutputs.first();
    DSPBufferHandle &mixed = connection.mOutputUnit->mOutputBuffer;
    const int channels = mOutputBuffer.mNumChannels;
    connection.beginBlock(tick, mJob);
    ZIRK_TRY(mixed.unshare());
    mLastOutput.set(mOutputBuffer.get(), channels, length);
    const bool raw = mixed.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || mOutputBuffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    ZIRK_TRY(levels.mix(mixed.get(), mOutputBuffer.get(), raw, mixed.mNumChannels, channels, length, false));
    mLastOutput = levels.heard(mLastOutput);
    mLastOutput.mTick = tick;
    mOutputBuffer.release();
    return ZIRK_OK;
}

// Keeps the output for `unit`, which this unit feeds: it does not run in this graph now, but perhaps in another graph
// before the mixer's next block.
void DSPI::keepForOtherGraphs(const DSPI &unit, const DSPBufferHandle &output)
{
    if (!unit.mJob.is(DSP_ACTIVE) || !mForOtherGraphs.mOutput.isEmpty())
        return;
    mForOtherGraphs.mOutput.share(output);
    mForOtherGraphs.mBlock = mSystem->mMixerClock;
}

// Mixes the output through one connection. Where the connection did not carry the sound in the last block, or did so in
// other channels, a fade or crossfade hides the step.
[[gnu::hot]] ZIRK_RESULT DSPI::mixThrough(DSPConnectionI &connection, const DSPBufferHandle &output, uint32_t length,
                                          ZIRK_SPEAKERMODE speakermode)
{
    DSPI &unit = *connection.mOutputUnit;
    const uint32_t tick = unit.mJob.mTick;
    DSPBufferHandle &input = connection.mFlags & CONNECTION_SIDECHAIN ? unit.mSidechainBuffer : unit.mOutputBuffer;
    dropStale(input, tick);
    const bool wasHeard = connection.wasHeardIn(unit.blockBefore(tick));
    const Entry entry = wasHeard && !resumes() ? Entry{} : entryInto(connection, length, tick);
    if (entry.kind != Entry::DIRECT) [[unlikely]]
        entry.startRamp(connection, tick);
    connection.beginBlock(tick, mJob);

    const Window window = soundWindow(length);
    MixMode mode = MixMode::ADD;
    ZIRK_TRY(prepareInput(connection, output, speakermode, window.frames == length, &input, &mode));
    const int channelsBefore = std::exchange(connection.mMixedOutputs, int16_t(input.mNumChannels));
    const bool isOtherLayout = channelsBefore != input.mNumChannels || mLastOutput.mNumChannels != output.mNumChannels;
    if (entry.isCrossfade()) [[unlikely]]
        ZIRK_TRY(unit.fadeInInput(connection, *this, tick, input.mNumChannels));
    else if (wasHeard && isOtherLayout) [[unlikely]]
        ZIRK_TRY(crossfadeLayouts(connection, output, channelsBefore, length));

    if (mode == MixMode::SHARE)
    {
        connection.mMixedInputs = int16_t(output.mNumChannels);
        return ZIRK_OK;
    }
    const bool raw = input.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || output.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    return connection.mix(input.get() + uint64_t(window.offset) * input.mNumChannels,
                          output.get() + uint64_t(window.offset) * output.mNumChannels, raw, input.mNumChannels,
                          output.mNumChannels, window.frames, mode == MixMode::OVERWRITE);
}

// Prepares the input buffer of the unit at the other end. The first output that arrives decides the buffer's format. If
// the connection changes nothing, that output's buffer is shared instead.
[[gnu::hot]] ZIRK_RESULT DSPI::prepareInput(const DSPConnectionI &connection, const DSPBufferHandle &output,
                                            ZIRK_SPEAKERMODE speakermode, bool isWholeBlock, DSPBufferHandle *input,
                                            MixMode *mode)
{
    *mode = MixMode::ADD;
    if (!input->isEmpty())
        return input->unshare();
    const uint32_t tick = connection.mOutputUnit->mJob.mTick;
    const Format format = formatBehind(connection, output, speakermode);
    if (connection.isUnity() && sameLayout(format.channels, format.mode, output.mNumChannels, output.mSpeakerMode))
    {
        *mode = MixMode::SHARE;
        input->share(output);
        input->mTick = tick;
        if (input->mSpeakerMode == ZIRK_SPEAKERMODE_DEFAULT) // further inputs are mixed to this layout
            input->mSpeakerMode = format.mode;
        return ZIRK_OK;
    }
    if (isWholeBlock && connection.outChannels(format.channels) == format.channels)
        *mode = MixMode::OVERWRITE;
    return input->alloc(mSystem, tick, format.channels, format.mode, *mode == MixMode::ADD);
}

// The format of the buffer into which the connection mixes, when this output is the first one there.
[[gnu::hot]] DSPI::Format DSPI::formatBehind(const DSPConnectionI &connection, const DSPBufferHandle &output,
                                             ZIRK_SPEAKERMODE speakermode) const
{
    const DSPI &unit = *connection.mOutputUnit;
    const bool sidechain = connection.mFlags & CONNECTION_SIDECHAIN;
    const Format own = {connection.outChannels(output.mNumChannels),
                        connection.hasMatrix() ? modeBehindMatrix() : output.mSpeakerMode};
    // A sidechain keeps all rows of its matrix, whether or not the unit has had its other input yet.
    if (sidechain && connection.hasMatrix() && !unit.fixedFormat().channels)
        return own;
    const int inputs = sidechain ? unit.mNumSidechainInputs : unit.mNumInputs - unit.mNumSidechainInputs;
    return unit.inputFormat(inputs, speakermode, own);
}
