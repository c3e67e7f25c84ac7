// The idea is explained in dspi_declick.h. The words chain, head, tree, above and below are explained in dspi.h.
#include "dsp/dspi_declick.h"

#include "dsp/builtin_unit.h"
#include "dsp/dsp_fader.h"

#include <algorithm>
#include <cmath>

// --- Declick frames. `lastTick` is the block before the one in which these frames fade out.

ZIRK_RESULT addDeclickFrames(DSPI &unit, const LastFrames &frames, uint32_t lastTick, float sign)
{
    if (!std::exchange(unit.mHasDeclickFrames, true))
        unit.mDeclickFrames.mNumChannels = 0;
    return unit.mDeclickFrames.add(*unit.mSystem, frames, lastTick, sign);
}

// Must declick frames that continue the block `lastTick` still fade out in the unit?
static bool hasDeclickFramesAfter(const DSPI &unit, uint32_t lastTick)
{
    return unit.mHasDeclickFrames && unit.mDeclickFrames.mTick == lastTick;
}

void fadeOutInput(DSPConnectionI &connection, uint32_t lastTick)
{
    DSPI &receiver = *connection.mOutputUnit;
    // Sidechains are not declicked. While mMutedFrames is not 0, the connection outputs silence.
    if (!connection.wasMixedIn(lastTick) || connection.mFlags & CONNECTION_SIDECHAIN || connection.mMutedFrames ||
        !receiver.inGraph())
        return;
    connection.clearSoundHistory();
    const LastFrames &sourceFrames = connection.mInputUnit->mLastOutput;
    // If the receiver and the source were both reset, the units above them have already faded out the sound.
    if (receiver.mHasRun || sourceFrames.mTick != LastFrames::kNever)
        addDeclickFrames(receiver, connection.applyGains(sourceFrames, connection.mMixedOutputChannels), lastTick);
}

void fadeOutInput(DSPConnectionI &connection)
{
    fadeOutInput(connection, connection.mOutputUnit->mJob.mTick);
}

// Subtracts the last frames of the source from the declick frames.
ZIRK_RESULT fadeInInput(const DSPConnectionI &connection, const DSPI &source, uint32_t tick, int channels)
{
    DSPI &receiver = *connection.mOutputUnit;
    return addDeclickFrames(receiver, connection.applyGains(source.mLastOutput, channels), receiver.previousTick(tick),
                            -1);
}

ZIRK_RESULT applyDeclickFrames(DSPI &unit, uint32_t length, uint32_t tick)
{
    const LastFrames &frames = unit.mDeclickFrames;
    if (frames.mTick != unit.previousTick(tick) || frames.isSilent()) // the frames are too old, or silent
        return ZIRK_OK;
    if (unit.mOutputBuffer.isEmpty()) // the input is silent
    {
        const DSPI::Format format = unit.inputFormat(unit.mNumInputs - unit.mNumSidechainInputs,
                                                     ZIRK_SPEAKERMODE_DEFAULT, {frames.mNumChannels});
        ZIRK_TRY(unit.mOutputBuffer.alloc(unit.mSystem, tick, format.channels, format.mode, true));
    }
    return frames.fadeInto(unit.mOutputBuffer, length);
}

// --- Sounds that move to another group. Their level in the old group matters: a sound that was softer there must not
// become loud suddenly.

// Returns what the unit outputs if its input is `frames`. Effects are ignored: only faders apply their gains.
static LastFrames framesAfterFader(const DSPI &unit, const LastFrames &frames)
{
    if (!isBuiltIn<DSPFader>(unit) || unit.mWetDry.mIsBypassed) // a bypassed fader changes nothing
        return frames;
    DSPConnectionI &levels = *static_cast<const DSPFader &>(unit).mConnection;
    levels.snapIfUnheard();
    return levels.applyGains(frames);
}

// Returns what the unit above receives through `output` if the input of this unit is `frames`.
static LastFrames framesAfterOutput(const DSPI &unit, const DSPConnectionI &output, const LastFrames &frames)
{
    return output.applyGains(framesAfterFader(unit, frames), output.mMixedOutputChannels);
}

// Returns the loudness of the very last frame.
static float loudness(const LastFrames &frames)
{
    // The sum of all channels, not their mean: if a unit has spread one channel to several, the mean would be too low.
    float energy = 0;
    for (int channel = 0; channel < frames.mNumChannels; ++channel)
        energy += frames.at(channel) * frames.at(channel);
    return std::sqrt(energy);
}

// Returns how loud `frames` are in the mix if the unit gets them as its input. If a group on the path has just moved,
// the result is based on the level that the group had before the move.
static float levelInMix(const DSPI &receiver, LastFrames frames)
{
    TreeWalk unit(&receiver);
    while (const DSPConnectionI *const output = outputInTree(&*unit))
    {
        if (unit->mTickBeforeMove == unit->mJob.mTick && unit->endedAudibly())
            return unit->mLevelBeforeMove *
                   std::min(1.0f, loudness(framesAfterFader(*unit, frames)) / loudness(unit->mLastOutput));
        frames = framesAfterOutput(*unit, *output, frames);
        if (!unit.moveUp())
            break;
    }
    return loudness(frames);
}

// If `source` has moved to this connection from a place where it was softer: its old level divided by the new one.
// Else 1.
static float levelRatioBeforeMove(const DSPConnectionI &connection, const DSPI &source, uint32_t tick)
{
    if (source.mTickBeforeMove != source.previousTick(tick))
        return 1;
    const float newLevel = levelInMix(*connection.mOutputUnit, connection.applyGains(source.mLastOutput));
    return newLevel > 1.01f * source.mLevelBeforeMove ? source.mLevelBeforeMove / newLevel : 1;
}

// If the unit has moved since its last block, the result is about the faders that were above it before the move.
// Returns false if an effect or a send may have received the sound before the fader at 0.
bool wasMutedByFader(const DSPI &muted)
{
    for (const DSPI *unit = &muted; unit && unit->isChannelOrGroupFader(); unit = unitAboveInTree(unit))
    {
        if (unit != &muted && static_cast<const DSPFader *>(unit)->mConnection->startsAtZero())
            return true;
        if (unit->mNumOutputs != 1)
            return false;
        if (unit->mTickBeforeMove == unit->previousTick(muted.mJob.mTick) && unit->mLevelBeforeMove == 0 &&
            !unit->mLastOutput.isSilent())
            return true;
    }
    return false;
}

void fadeOutInputThatMayMove(DSPConnectionI &connection)
{
    DSPI &source = *connection.mInputUnit, &receiver = *connection.mOutputUnit;
    // The level of the source is measured where it feeds another unit of the tree, and not in connections that the host
    // has added. If the source feeds no unit of the tree, its level in this connection is used.
    const bool wasMainConnection = connection.isInTree() || !source.mJob.is(DSP_IN_TREE);
    if (wasMainConnection && connection.wasMixedIn(receiver.mJob.mTick))
    {
        source.mLevelBeforeMove =
            levelInMix(receiver, connection.applyGains(source.mLastOutput, connection.mMixedOutputChannels));
        source.mTickBeforeMove = source.mJob.mTick;
    }
    fadeOutInput(connection);
    if (!receiver.mHasDeclickFrames || !receiver.mSystem->mDSPJobList)
        return;
    // moveDeclickFramesUp() will be called for the receiver when the job list is ready.
    IntrusiveList<DSPI, UnitsWithLostInput>::unlink(&receiver);
    receiver.mSystem->mDSPJobList->mUnitsWithLostInput.pushBack(&receiver);
}

// If the clock of a group on the path is stopped, the declick frames are not moved, because the group's whole last
// output fades out anyway.
ZIRK_RESULT moveDeclickFramesUp(DSPI &receiver, uint32_t tick)
{
    if (receiver.mJob.mTick == tick || !hasDeclickFramesAfter(receiver, tick - 1))
        return ZIRK_OK;
    LastFrames frames = receiver.mDeclickFrames;
    DSPI *unit = &receiver;
    for (TreeWalk above(unit); unit->mJob.mTick != tick;)
    {
        const DSPConnectionI *const output = outputInTree(unit);
        if (!above.moveUp() || unit->mJob.mStopsClock) // no unit above, or a stopped clock
            return ZIRK_OK;
        DSPI *const next = output->mOutputUnit;
        // If a group on the path has moved, too, its whole last output fades out at its old place, and the declick
        // frames are not needed. There is one exception: if `next` cancels this fade-out (see
        // cancelFadeOutOfMissingInput), the declick frames are still needed.
        const bool hasMoved = !output->wasMixedIn(next->previousTick(tick));
        if (hasMoved && (next->mJob.mTick != tick || !entersMidSound(*output, tick) ||
                         levelRatioBeforeMove(*output, *unit, tick) < 1))
            return ZIRK_OK;
        frames = framesAfterOutput(*unit, *output, frames);
        unit = next;
    }
    if (!unit->mJob.mClockIncrement)
        return ZIRK_OK;
    receiver.mHasDeclickFrames = false;
    return addDeclickFrames(*unit, frames, unit->previousTick(tick));
}

// --- How a sound starts in a new connection.

[[gnu::hot]] bool entersMidSound(const DSPConnectionI &connection, uint32_t tick)
{
    return !connection.wasMixedIn(connection.mOutputUnit->previousTick(tick)) &&
           !(connection.mFlags & CONNECTION_SIDECHAIN) && connection.mInputUnit->endedAudiblyBefore(tick);
}

// Has the sound of the source faded out because the source's clock was stopped? The sound must then fade in when the
// source runs again. There is one exception: the clock of the receiver was stopped, too, and one of its inputs was cut
// in the meantime. That input fades out only in this block, so the sound crossfades with it.
static bool hasFadedOutAtClockStop(const DSPConnectionI &connection, uint32_t tick)
{
    const DSPI &receiver = *connection.mOutputUnit;
    return connection.mInputUnit->mJob.isResuming() &&
           !(receiver.mJob.isResuming() && hasDeclickFramesAfter(receiver, receiver.previousTick(tick)));
}

// The first case that applies counts.
[[gnu::hot]] bool startSound(DSPConnectionI &connection, uint32_t length, uint32_t tick)
{
    const DSPI &source = *connection.mInputUnit, &receiver = *connection.mOutputUnit;
    const bool resumes = source.mJob.isResuming(), isNewInMidSound = entersMidSound(connection, tick);
    if (!resumes && !isNewInMidSound) // the sound starts now, and keeps its attack
        return false;
    const bool receiverHasDeclickFrames = hasDeclickFramesAfter(receiver, receiver.previousTick(tick));
    const float levelRatio = isNewInMidSound ? levelRatioBeforeMove(connection, source, tick) : 1;
    // Ramps up from silence, since the sound does not fade out anywhere else.
    const auto fadeInAfter = [&](uint32_t silentFrames)
    {
        connection.setMixInternal(kRampSamples, true, connection.mVolume);
        if (silentFrames)
            connection.mMutedFrames = silentFrames;
        return false;
    };

    // In the first block after its clock was stopped, the unit first finishes the ramps and fade-outs that were running
    // at the stop. They must not be heard, so a fade-in starts after them. If a return is in the chain, the whole first
    // block must not be heard outside the chain: see hasReturnInChain().
    if (resumes && !connection.isInChain() && hasReturnInChain(source))
        return fadeInAfter(length + kRampSamples);
    if (resumes && connection.mFlags & CONNECTION_SIDECHAIN) // sidechains are not declicked
        return fadeInAfter(kRampSamples);
    if (!isNewInMidSound) // the sound continues in the same connection
        return false;
    if (resumes && (levelRatio < 1 || hasFadedOutAtClockStop(connection, tick)))
        return fadeInAfter(kRampSamples);

    // The host has added a connection, and cut none. Declick frames only cancel what can be predicted from a few
    // frames, which is mostly the bass. This is enough while an old input fades out at the same time. Here no input
    // fades out, so the treble would start abruptly.
    if (!connection.isInTree() && !receiverHasDeclickFrames)
        return fadeInAfter(0);
    if (levelRatio < 1) // the sound was softer where it was heard before: its level ramps up, too
    {
        connection.setMixInternal(kRampSamples, true, connection.mVolume);
        connection.mVolumePrevious = levelRatio * connection.mVolume;
    }
    else // as if the connection had carried the sound in the last block: a running ramp of its level continues
        connection.mLastSoundTick = tick - 1;
    return true;
}

// --- Sounds that end.

bool hadOnlyEffectTail(const DSPI &unit, uint32_t lastTick)
{
    const auto wasAudibleAtEnd = [lastTick](const DSPI *each)
    { return each->mLastOutput.mTick == lastTick && !each->mLastOutput.endsSilent(); };
    const DSPI *lowest = &unit;
    while (lowest && wasAudibleAtEnd(lowest))
        lowest = unitBelowInChain(lowest);
    return lowest && lowest != &unit;
}

// A sound must stop on its exact sample. But if the unit was moved after its last block, its last output fades out in
// the unit that it fed before the move. That unit may already have run in this block. So the same fade-out is
// subtracted in the unit that this one feeds now. The two cancel each other where both paths meet in the mix.
ZIRK_RESULT cancelFadeOutOfEndedSound(DSPI &unit, uint32_t tick)
{
    for (DSPConnectionI *connection : unit.mOutputs)
        if (connection->mOutputUnit->mJob.mTick == tick && !hasFadedOutAtClockStop(*connection, tick) &&
            entersMidSound(*connection, tick) && levelRatioBeforeMove(*connection, unit, tick) == 1)
            ZIRK_TRY(fadeInInput(*connection, unit, tick));
    return ZIRK_OK;
}

// Like cancelFadeOutOfEndedSound(), for an input that has moved to this connection and does not run any more. What
// fades out at the old place is the output of the unit that was the head of the input's chain at that time
// (mLastOutputFedBus). If the sound was softer there, the fade-out is not cancelled.
static ZIRK_RESULT cancelFadeOutOfMissingInput(const DSPConnectionI &connection, uint32_t tick)
{
    const DSPI *formerHead = connection.mInputUnit;
    while (formerHead && !formerHead->mJob.mLastOutputFedBus)
        formerHead = unitBelowInChain(formerHead);
    const DSPI &source = formerHead ? *formerHead : *connection.mInputUnit;
    return levelRatioBeforeMove(connection, source, tick) < 1 ? ZIRK_OK : fadeInInput(connection, source, tick);
}

// If the clock of an input was stopped, or the input comes from a send, it fades out. If an input was paused, or its
// delay window has ended, it stops on the exact sample.
ZIRK_RESULT fadeOutMissingInputs(DSPI &unit, uint32_t tick)
{
    unit.mJob.mMayMissInput = false;
    for (DSPConnectionI *input : unit.mJob.mInputs)
    {
        const DSPI &source = *input->mInputUnit;
        if (source.mJob.mTick == tick)
            continue;
        const bool isClockStopped = source.mJob.mStopsClock || (!unit.mJob.mClockIncrement && input->isInTree());
        if (isClockStopped || input->mFlags & CONNECTION_SEND || hadOnlyEffectTail(source, unit.previousTick(tick)))
            fadeOutInput(*input, unit.previousTick(tick));
        else if ((input->isInTree() || !source.mJob.is(DSP_IN_TREE)) && entersMidSound(*input, tick))
            ZIRK_TRY(cancelFadeOutOfMissingInput(*input, tick));
    }
    return ZIRK_OK;
}

// --- The first block after the clock was stopped.

// In the first block after its clock was stopped, a return outputs what was sent to it before the stop, perhaps by
// sounds that have ended since. The effects in its chain need this output to continue, but it must not be heard outside
// the chain.
bool hasReturnInChain(const DSPI &unit)
{
    const DSPI *each = &unit;
    while (each && each->mRegistration.mType != ZIRK_DSP_TYPE_RETURN)
        each = unitBelowInChain(each);
    return each;
}

uint32_t settlingFrames(const DSPI &unit, uint32_t length)
{
    return unit.mJob.isResuming() ? kRampSamples + (hasReturnInChain(unit) ? length : 0) : 0;
}

// --- Sounds that continue with another number of channels.
//
// While a sound plays, the input or the output of a unit may get another number of channels: a mono sound is panned, an
// effect with a format of its own is inserted or bypassed, a group becomes 3D. There is one rule for all of these
// changes, and for all formats: each unit for which one of the two numbers changes crossfades its output. There is one
// exception: a fader whose matrix changes ramps its gains, if it feeds no other unit than the next one. See
// DSPFader::beginBlock().

ZIRK_RESULT crossfadeOutput(DSPI &unit, uint32_t length, uint32_t tick, LastFrames *headDeclickFrames)
{
    const uint32_t lastTick = unit.previousTick(tick);
    // If the last block was silent, a new sound starts, and keeps its attack.
    if (!unit.mOutputBuffer.isEmpty() && unit.endedAudiblyBefore(tick))
    {
        ZIRK_TRY(unit.mOutputBuffer.unshare());
        LastFrames::fadeIn(unit.mOutputBuffer.get(), unit.mOutputBuffer.mNumChannels, length);
    }
    if (headDeclickFrames && unit.mLastOutput.mTick == lastTick)
        ZIRK_TRY(headDeclickFrames->add(*unit.mSystem, unit.mLastOutput, lastTick));
    for (DSPConnectionI *connection : unit.mOutputs)
        if (DSPI *const receiver = connection->mOutputUnit; receiver->mJob.mTick == tick)
            fadeOutInput(*connection, receiver->previousTick(tick));
    unit.mMustCrossfadeOutput = false;
    unit.mLastOutput.mTick = LastFrames::kNever; // the new output needs no other fade-in
    return ZIRK_OK;
}
