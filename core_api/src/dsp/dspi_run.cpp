// One block of the graph. Each unit finds in its buffer what its inputs wrote, turns that into its output, and mixes
// the output into the buffers of the units that it feeds. Where a signal passes unchanged, only a reference to the
// buffer moves on. What ends or moves between two blocks does not click: see dspi_seams.cpp.
//
// What runs for each voice is marked as hot, here and in what it calls. So it lies side by side in the library, and
// does not push itself out of the instruction cache in each block.
#include "dsp/dspi.h"

#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_metering.h"
#include "dsp/mix_kernels.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// The buffers of a unit, as its process callback gets them. One at most: graph and unit meet in a single buffer.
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

// A mode that is not given follows from the channels, and the other way round.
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

// Does a unit make the same of a channel, whatever others there are? Reverbs mix them, and units of hosts may.
static bool worksByChannel(const DSPRegistration &unit)
{
    return unit.mConstruct && unit.mType != ZIRK_DSP_TYPE_SFXREVERB && unit.mType != ZIRK_DSP_TYPE_CONVOLUTIONREVERB;
}

// What was written two or more blocks ago never reached its unit. One block is right: a send to a unit that ran before.
// What another graph has written, whose numbers may be higher, is not for this one either.
static void dropStale(DSPBufferHandle &buffer, uint32_t tick)
{
    if (!buffer.isEmpty() && tick - buffer.mTick >= 2)
        buffer.release();
}

[[gnu::hot]] ZIRK_RESULT DSPI::read(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, int channels,
                                    uint32_t tick, DSPBufferHandle *output, bool *ended)
{
    ZIRK_ASSERT_TEXT(output, "outbuffer_handle", ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_CHECK(jobs.mSystem->isInMixerThread());
    const bool isProfiled = jobs.mSystem->isProfiled();
    unsigned int start = 0, end = 0; // microseconds: each unit begins where the one before it has ended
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
        if (!isProfiled)
            continue;
        ZIRK_OS_Time_GetUs(&end);
        uint32_t inclusive = end - std::exchange(start, end);
        unit->mCPUExclusive = inclusive;
        for (const DSPConnectionI *input : unit->mJob.mInputs)
            if (input->isStandard() && input->mInputUnit->mCPUTick == tick)
                inclusive += input->mInputUnit->mCPUInclusive;
        unit->mCPUInclusive = inclusive;
        unit->mCPUTick = tick;
    }

    if (output->isEmpty())
        ZIRK_TRY(output->alloc(jobs.mSystem, tick, channels, speakermode, true));
    ZIRK_TRY(output->convert(channels, speakermode, length));
    if (jobs.mSeam.mNumChannels && jobs.mSeam.mTick + 1 == tick && !jobs.mSeam.isSilent()) [[unlikely]]
        ZIRK_TRY(jobs.mSeam.fadeInto(*output, length));
    jobs.mSeam.mNumChannels = 0;
    return ZIRK_OK;
}

ZIRK_RESULT DSPJobList::setHead(const DSPI *head)
{
    const DSPI *const before = std::exchange(mHead, head);
    if (!head)
        return ZIRK_OK;
    const uint32_t last = before->mJob.mTick;
    if (before->mLastOutput.mTick == last) // what has ended long ago is over
        ZIRK_TRY(mSeam.add(*mSystem, before->mLastOutput, last));
    return head->mLastOutput.mTick == last ? mSeam.add(*mSystem, head->mLastOutput, last, -1) : ZIRK_OK;
}

[[gnu::hot]] ZIRK_RESULT DSPI::runJob(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                                      DSPBufferHandle *head, ZIRK_RESULT *processed)
{
    const auto charge = chargeMemory();
    const bool breaksOff = (resumes() && (!mHasRun || followsReturn())) || // the first by a reset
                           (!mJob.mBlockLength && isOnlyTail(blockBefore(tick)));
    ZIRK_RESULT result = ZIRK_OK;
    if (!mForOtherGraphs.mOutput.isEmpty() && mForOtherGraphs.mTaker != &jobs &&
        mForOtherGraphs.mBlock == mSystem->mMixerClock)
        mOutputBuffer.share(mForOtherGraphs.mOutput);
    else
    {
        if (!mForOtherGraphs.mOutput.isEmpty())
            mForOtherGraphs.mOutput.release();
        result = runUnit(length, tick, processed);
    }
    if (breaksOff) [[unlikely]] // whom the chain feeds has heard last what does not go on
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

// Completes the unit's input with what has changed in the graph since its last block.
[[gnu::hot]] ZIRK_RESULT DSPI::completeInput(uint32_t length, uint32_t tick)
{
    dropStale(mOutputBuffer, tick);
    dropStale(mSidechainBuffer, tick);
    if (mJob.mMayMissInput) [[unlikely]]
        ZIRK_TRY(fadeOutMissingInputs(tick));
    if (std::exchange(mHasSeam, false)) [[unlikely]]
        ZIRK_TRY(fadeOutSeam(length, tick));
    if (mJob.is(DSP_BYPASS) != mIsBypassed || !mHasRun) [[unlikely]]
        followBypass();
    if (!mOutputBuffer.isEmpty())
        mInputTick = tick;
    return ZIRK_OK;
}

[[gnu::hot]] ZIRK_RESULT DSPI::runUnit(uint32_t length, uint32_t tick, ZIRK_RESULT *processed)
{
    ZIRK_TRY(completeInput(length, tick));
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
    bool isSame = rests;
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

// --- What of a unit is heard: bypass, wet and dry.

// A bypassed unit fades to its input, then rests. It comes back the same way, and without what it remembers of that
// time: none would know it again. A sound that begins finds it where it is wanted.
void DSPI::followBypass()
{
    const bool rested = mIsBypassed && mWetDryCurrent.mPostWet == 0; // new levels may wait for it
    const uint32_t last = blockBefore(mJob.mTick);
    const bool begins =
        !mOutputBuffer.isEmpty() && mInputTick != last && (mLastOutput.mTick != last || mLastOutput.isSilent());
    mIsBypassed = mJob.is(DSP_BYPASS);
    if (!std::exchange(mHasRun, true)) // nobody has heard other levels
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

// The sound moves into the unit: it fades out beside it, and fades in where it enters, since what delays it would
// repeat a hard beginning.
void DSPI::startMidSound()
{
    mWetDryCurrent = {0.0f, mWetDry.mPostWet, 1.0f};
    mWetDryRamp = kRampSamples;
    mStartsMidSound = true;
}

// Where the levels are going.
DSPI::WetDry DSPI::levelsToReach() const
{
    return mIsBypassed ? WetDry{mWetDry.mPreWet, 0.0f, 1.0f} : mWetDry;
}

void DSPI::settleLevels()
{
    mWetDryCurrent = levelsToReach();
    mWetDryRamp = 0;
}

// The levels of a block of so many frames.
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

// A unit need not say that it is silent, and many never do. It goes on running, but who waits for the end of all sound,
// as events do, does not wait for it any longer than echoes last.
[[gnu::hot]] void DSPI::dropLongSilence(uint32_t length, bool inputsIdle)
{
    constexpr uint32_t kSeconds = 10;
    if (!inputsIdle || (isGenerator() && mDescription.mConstruct)) // the engine's own sources say it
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

// An effect may have more to say before its delay begins or after it ends. What it makes then of a sound that has
// stopped on its sample fades out, in the next block where this one has no room.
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

// A 3D group pans one signal, which its effects and the groups in it get, too. For a bus, when a list is built: what
// surrounds the group above it is known by then.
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

// What the unit takes whatever comes in. For most there is none.
DSPI::Format DSPI::fixedFormat() const
{
    const Format own = ownFormat();
    return own.channels || !mJob.is(DSP_BUS) ? own : mFormatAround;
}

// The format of what `inputs` units together write into this one; `incoming` is that of a single one.
[[gnu::hot]] DSPI::Format DSPI::inputFormat(int inputs, ZIRK_SPEAKERMODE speakermode, Format incoming) const
{
    if (const Format given = fixedFormat(); given.channels)
        return given;
    if (!mOutputBuffer.isEmpty())
        return {mOutputBuffer.mNumChannels, mOutputBuffer.mSpeakerMode};
    if (inputs > 1 || mJob.is(DSP_BUS)) // effects would lose what they remember if the format came and went with sounds
    {
        const ZIRK_SPEAKERMODE mode = speakermode == ZIRK_SPEAKERMODE_DEFAULT ? mSystem->mSpeakerMode : speakermode;
        const int channels = speakerModeChannels(mode);
        return {channels ? channels : mSystem->mSpeakerModeChannels, mode};
    }
    if (incoming.channels)
        return incoming;
    if (mLastOutputChannels)
        return {mLastOutputChannels, ZIRK_SPEAKERMODE_DEFAULT};
    // Nothing yet: what follows a side chain meanwhile does so in the channels that its group will bring.
    if (mJob.is(DSP_READS_SIDECHAIN))
        for (const DSPI *unit = nextInChain(this); unit && unit->mJob.is(DSP_IN_CHAIN); unit = nextInChain(unit))
            if (unit->mJob.is(DSP_BUS))
                return unit->inputFormat(inputs, speakermode, incoming);
    return {1, ZIRK_SPEAKERMODE_MONO};
}

// There the gains of any matrix can move to those of any other.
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

// Asks the unit what it will do: process, pass its input on, or be silent.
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
    else // a generator need not say what it gives
        *output = inputFormat(0, ZIRK_SPEAKERMODE_DEFAULT, {});
    if (ZIRK_CHECK(result == ZIRK_OK || result == ZIRK_ERR_DSP_DONTPROCESS || result == ZIRK_ERR_DSP_SILENCE))
        return result;
    return ZIRK_OK;
}

// The side chain gets as many channels as the input has.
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

// Has the unit make so many frames of a format out of its input. Of silence there is no output, unless it is needed.
[[gnu::hot]] ZIRK_RESULT DSPI::perform(uint32_t frames, uint32_t tick, int inputChannels, Format format, bool isNeeded,
                                       DSPBufferHandle *output, ZIRK_RESULT *processed)
{
    // One that reads writes as many channels as it gets, and those may be from before the host changed its format. That
    // of a host writes as many as it likes: how many, it says afterwards.
    const ZIRK_DSP_DESCRIPTION *description = mDescription.mDescription;
    const bool reads = description && description->read;
    float *const widest = reads && !mDescription.mConstruct ? mSystem->mDSPBufferPool.widest() : nullptr;
    const int room = std::max({format.channels, reads ? inputChannels : 0, mSystem->mDSPBufferChannels});
    if (!widest)
        ZIRK_TRY(output->alloc(mSystem, tick, room, format.mode, false));
    if (!mDescription.mConstruct) // it may work in place, while others hear the same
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
    if (*processed != ZIRK_OK) // who knows how far it got
        std::fill_n(output->get(), uint64_t(frames) * channels, 0.0f);
    if (*processed != ZIRK_OK && !isSilent)
        reportFailure(*processed, "runJob");
    return ZIRK_OK;
}

// Adds the input that passes the unit by.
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

// Has the unit turn its input into its output, with its wet and dry levels.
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

// The unit's input may have other channels than in the last block, in the midst of a sound. A unit that outputs what it
// gets keeps its state by channel, so its input ramps from the old layout, whose size is returned, to the new one. The
// output of others crossfades.
[[gnu::hot]] ZIRK_RESULT DSPI::followInputLayout(int channels, Format format, uint32_t length, uint32_t tick,
                                                 int *channelsBefore)
{
    // A host's unit that only has a read callback tells its number of output channels afterwards.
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

// The unit has got more channels, and its state for the new ones is empty: they ramp in, for all that it feeds at once.
ZIRK_RESULT DSPI::followOutputLayout(int channelsBefore, uint32_t length, DSPBufferHandle *output)
{
    ZIRK_TRY(blendLayouts(*output, channelsBefore, output->mNumChannels, length));
    ZIRK_TRY(mLastOutput.convert(output->mNumChannels, output->mSpeakerMode == ZIRK_SPEAKERMODE_RAW));
    for (DSPConnectionI *connection : mOutputs) // has no other layout to crossfade from
        connection->mMixedOutputs = 0;
    return ZIRK_OK;
}

// Moves what the unit has made to its place in the block, and brings it to its level.
[[gnu::hot]] void DSPI::finishWetSound(const LevelRamp &levels, Window window, DSPBufferHandle &output)
{
    const int channels = output.mNumChannels;
    float *const samples = output.get() + uint64_t(window.offset) * channels;
    if (window.offset)
        std::memmove(samples, output.get(), uint64_t(window.frames) * channels * sizeof(float));
    if (!levels.isUnity(&WetDry::mPostWet))
        levels.apply(&WetDry::mPostWet, samples, channels, window.frames);
    if (std::exchange(mStartsMidSound, false)) // what it begins with is its own sound, as that of a return
    {
        LastFrame own;
        own.set(samples, channels, 1);
        own.scale(-1);
        own.fadeOut(samples, window.frames);
    }
}

// A unit that does not process still has its levels.
[[gnu::hot]] ZIRK_RESULT DSPI::passThrough(uint32_t length, bool silent, bool *isSame)
{
    mBeginsAnew |= startsInOtherChannels(mOutputBuffer.mNumChannels);
    mStartsMidSound = false; // it is in the midst of the sound from now on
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

// Mixes the output into the inputs of all units that this one feeds, and hands that of the head to the caller.
[[gnu::hot]] ZIRK_RESULT DSPI::push(DSPJobList &jobs, uint32_t length, ZIRK_SPEAKERMODE speakermode, uint32_t tick,
                                    DSPBufferHandle *head)
{
    if (DSPConnectionI *levels = std::exchange(mDeferredLevels, nullptr); levels && !mOutputBuffer.isEmpty())
        ZIRK_TRY(applyDeferredLevels(*levels, length, tick, head != nullptr));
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

// Applies the gains that the unit has left to this step: see deferLevels. Where the next unit's buffer already holds a
// mix, the signal is added to that through the gains, which saves a buffer, and no output is left to push.
[[gnu::hot]] ZIRK_RESULT DSPI::applyDeferredLevels(DSPConnectionI &levels, uint32_t length, uint32_t tick, bool isHead)
{
    const int channels = mOutputBuffer.mNumChannels;
    const auto mix = [&](DSPBufferHandle &target, bool overwrite)
    {
        const bool raw =
            target.mSpeakerMode == ZIRK_SPEAKERMODE_RAW || mOutputBuffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
        return levels.mix(target.get(), mOutputBuffer.get(), raw, target.mNumChannels, channels, length, overwrite);
    };

    DSPConnectionI &connection = *mOutputs.first();
    if (DSPBufferHandle &mixed = connection.mOutputUnit->mOutputBuffer;
        !isHead && addsToMix(connection, tick) && levels.outChannels(mixed.mNumChannels) == mixed.mNumChannels)
    {
        connection.beginBlock(tick, mJob);
        ZIRK_TRY(mixed.unshare());
        mLastOutput.set(mOutputBuffer.get(), channels, length);
        ZIRK_TRY(mix(mixed, false));
        mLastOutput = levels.heard(mLastOutput);
        mLastOutput.mTick = tick;
        mOutputBuffer.release();
        return ZIRK_OK;
    }

    const ZIRK_SPEAKERMODE mode = levels.hasMatrix() ? modeBehindMatrix() : mOutputBuffer.mSpeakerMode;
    DSPBufferHandle own;
    ZIRK_TRY(own.alloc(mSystem, tick, levels.outChannels(channels), mode, false));
    ZIRK_TRY(mix(own, true));
    mOutputBuffer.take(own);
    return ZIRK_OK;
}

// Is all that the connection does in this block to add the output to a mix that is there, as in the last block?
[[gnu::hot]] bool DSPI::addsToMix(const DSPConnectionI &connection, uint32_t tick) const
{
    const DSPI &unit = *connection.mOutputUnit;
    const DSPBufferHandle &mixed = unit.mOutputBuffer;
    return unit.mJob.mTick == tick && mixed.mTick == tick && !mixed.isEmpty() && connection.isUnity() && !resumes() &&
           !joins(connection, tick) && !(connection.mFlags & CONNECTION_SIDECHAIN) &&
           connection.mMixedOutputs == mixed.mNumChannels;
}

// Does the unit at the other end run in this block? A send may lead out of a graph that runs in step with the mixer's
// into that one.
[[gnu::hot]] bool DSPI::reaches(const DSPConnectionI &connection, const DSPJobList &jobs, uint32_t tick) const
{
    const uint32_t other = connection.mOutputUnit->mJob.mTick;
    return other == tick ||
           (connection.mFlags & CONNECTION_SEND && jobs.mIsInStep && other == uint32_t(mSystem->mMixerClock - 1));
}

// The unit at the other end does not run in this graph now, but perhaps in another one, before the mixer's next block.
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
    beginBlock(connection, entry, tick);

    const Window window = soundWindow(length);
    MixMode mode = MixMode::ADD;
    ZIRK_TRY(prepareInput(connection, output, speakermode, window.frames == length, &input, &mode));
    const int channelsBefore = std::exchange(connection.mMixedOutputs, int16_t(input.mNumChannels));
    if (entry.isCrossfade()) [[unlikely]]
        ZIRK_TRY(unit.fadeInInput(connection, *this, tick, input.mNumChannels));
    else if (wasHeard && (channelsBefore != input.mNumChannels || mLastOutput.mNumChannels != output.mNumChannels))
        [[unlikely]]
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

// Prepares the input buffer of the unit at the other end. The first output that comes in decides on its format, or is
// shared as it is if the connection changes nothing.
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
        if (input->mSpeakerMode == ZIRK_SPEAKERMODE_DEFAULT) // what else comes in here is to be laid out by it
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
    // All rows of a key's matrix count, whether the unit's own input comes before it or behind it.
    if (sidechain && connection.hasMatrix() && !unit.fixedFormat().channels)
        return own;
    const int inputs = sidechain ? unit.mNumSidechainInputs : unit.mNumInputs - unit.mNumSidechainInputs;
    return unit.inputFormat(inputs, speakermode, own);
}
