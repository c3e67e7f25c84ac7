// Prevents clicks when the graph changes.
//
// Between two blocks, the inputs of a unit may change: a connection is made or cut, a unit is inserted into a chain or
// removed, the clock of a group is stopped. The unit's mixed input would then jump, which is heard as a click. So each
// unit stores the last frames of its output (mLastOutput), and each connection stores in which block and with which
// gains it carried them. From these, the graph calculates the jump. It is stored as the declick frames (mDeclickFrames)
// of the unit that receives the input:
//
//     declick frames = last frames of the inputs that were cut - last frames of the new inputs that are already playing
//
// Before the unit runs, the continued waveform of these frames is added to its input, and fades out over 64 samples.
// This works like a crossfade from the old inputs to the new ones. If the new inputs sound the same as the old ones,
// for example when a sound moves between two groups of equal level, the declick frames are 0, and no sample changes. A
// new input whose sound only starts now is not subtracted, and keeps its attack.
//
// A sound that is stopped, or reaches its end, stops on the exact sample, without a fade-out. But if an effect is cut
// off while it still outputs the tail of such a sound, the tail fades out. If the host resets a unit, or if a sound
// continues with another number of channels, the unit crossfades from its last output to the new one.
//
// A unit whose clock was stopped resumes as if no time had passed: its "last block" is then the last one before the
// stop. Code that cuts a connection only has to call fadeOutInput for it; everything else happens here. The words
// chain, head, tree, above and below are explained in dspi.h.
#include "dsp/dspi.h"

#include "dsp/builtin_unit.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"

#include <algorithm>
#include <cmath>

// --- Declick frames. `lastTick` is the block before the one in which these frames fade out.

// Adds frames to the unit's declick frames (`sign` is 1), or subtracts them (-1).
ZIRK_RESULT DSPI::addDeclickFrames(const LastFrames &frames, uint32_t lastTick, float sign)
{
    if (!std::exchange(mHasDeclickFrames, true))
        mDeclickFrames.mNumChannels = 0;
    return mDeclickFrames.add(*mSystem, frames, lastTick, sign);
}

void DSPI::fadeOutInput(DSPConnectionI &connection, uint32_t lastTick)
{
    // Sidechains are not declicked. While mMutedFrames is not 0, the connection outputs silence.
    if (!connection.wasMixedIn(lastTick) || connection.mFlags & CONNECTION_SIDECHAIN || connection.mMutedFrames ||
        !inGraph())
        return;
    connection.clearSoundHistory();
    const LastFrames &sourceFrames = connection.mInputUnit->mLastOutput;
    // If this unit and the source were both reset, the units above them have already faded out the sound.
    if (mHasRun || sourceFrames.mTick != LastFrames::kNever)
        addDeclickFrames(connection.applyGains(sourceFrames, connection.mMixedOutputChannels), lastTick);
}

// Lets a new input that is already playing fade in: subtracts its last frames from the declick frames. `source` is the
// unit whose last frames were heard through another connection. The frames are converted to `channels` channels; 0: the
// connection decides.
ZIRK_RESULT DSPI::fadeInInput(const DSPConnectionI &connection, const DSPI &source, uint32_t tick, int channels)
{
    return addDeclickFrames(connection.applyGains(source.mLastOutput, channels), previousTick(tick), -1);
}

// Adds the declick frames to the unit's input, where they fade out.
ZIRK_RESULT DSPI::applyDeclickFrames(uint32_t length, uint32_t tick)
{
    if (mDeclickFrames.mTick != previousTick(tick) || mDeclickFrames.isSilent()) // the frames are too old, or silent
        return ZIRK_OK;
    if (mOutputBuffer.isEmpty()) // the input is silent
    {
        const Format format =
            inputFormat(mNumInputs - mNumSidechainInputs, ZIRK_SPEAKERMODE_DEFAULT, {mDeclickFrames.mNumChannels});
        ZIRK_TRY(mOutputBuffer.alloc(mSystem, tick, format.channels, format.mode, true));
    }
    return mDeclickFrames.fadeInto(mOutputBuffer, length);
}

// --- How a sound starts in a new connection.

[[gnu::hot]] bool DSPI::endedAudiblyBefore(uint32_t tick) const
{
    return mLastOutput.mNumChannels && mLastOutput.mTick == previousTick(tick) && !mLastOutput.isSilent();
}

[[gnu::hot]] bool DSPI::entersMidSound(const DSPConnectionI &connection, uint32_t tick) const
{
    return !connection.wasMixedIn(connection.mOutputUnit->previousTick(tick)) &&
           !(connection.mFlags & CONNECTION_SIDECHAIN) && endedAudiblyBefore(tick);
}

// Has this unit's sound faded out because the unit's clock was stopped? The sound must then fade in when the unit runs
// again. There is one exception: the clock of `receiver` was stopped, too, and one of its inputs was cut in the
// meantime. That input fades out only in this block, so this unit's sound crossfades with it.
bool DSPI::hasFadedOutAtClockStop(const DSPI &receiver, uint32_t tick) const
{
    return isResuming() && !(receiver.isResuming() && receiver.hasDeclickFramesAfter(receiver.previousTick(tick)));
}

// Decides how the unit's sound starts in the connection in this block. The first case that applies counts.
[[gnu::hot]] DSPI::SoundStart DSPI::chooseSoundStart(const DSPConnectionI &connection, uint32_t length,
                                                     uint32_t tick) const
{
    const bool resumes = isResuming(), isNewInMidSound = entersMidSound(connection, tick);
    if (!resumes && !isNewInMidSound)
        return {.kind = SoundStart::DIRECT};
    const DSPI &receiver = *connection.mOutputUnit;
    const bool receiverHasDeclickFrames = receiver.hasDeclickFramesAfter(receiver.previousTick(tick));
    const float levelRatio = isNewInMidSound ? receiver.levelRatioBeforeMove(connection, *this, tick) : 1;

    // In the first block after its clock was stopped, the unit first finishes the ramps and fade-outs that were running
    // at the stop. They must not be heard, so a fade-in starts after them. If a return is in the chain, the whole first
    // block must not be heard outside the chain: see hasReturnInChain().
    if (resumes && !connection.isInChain() && hasReturnInChain())
        return {.kind = SoundStart::FADE_IN, .silentFrames = length + kRampSamples};
    if (resumes && connection.mFlags & CONNECTION_SIDECHAIN) // sidechains are not declicked
        return {.kind = SoundStart::FADE_IN, .silentFrames = kRampSamples};
    if (!isNewInMidSound) // the sound continues in the same connection
        return {.kind = SoundStart::DIRECT};
    if (resumes && (levelRatio < 1 || hasFadedOutAtClockStop(receiver, tick)))
        return {.kind = SoundStart::FADE_IN, .silentFrames = kRampSamples};

    // The host has added a connection, and cut none. Declick frames only cancel what can be predicted from a few
    // frames, which is mostly the bass. This is enough while an old input fades out at the same time. Here no input
    // fades out, so the treble would start abruptly.
    if (!connection.isInTree() && !receiverHasDeclickFrames)
        return {.kind = SoundStart::FADE_IN};
    if (levelRatio < 1)
        return {.kind = SoundStart::CROSSFADE_AND_RISE, .levelRatio = levelRatio};
    return {.kind = SoundStart::CROSSFADE};
}

// Prepares the level of the connection. Called before DSPConnectionI::beginBlock.
void DSPI::SoundStart::startRamp(DSPConnectionI &connection, uint32_t tick) const
{
    switch (kind)
    {
    case DIRECT:
        break;
    case CROSSFADE:
        // As if the connection had carried the sound in the last block: a running ramp of its level continues.
        connection.mLastSoundTick = tick - 1;
        break;
    case CROSSFADE_AND_RISE:
        connection.setMixInternal(kRampSamples, true, connection.mVolume);
        connection.mVolumePrevious = levelRatio * connection.mVolume;
        break;
    case FADE_IN:
        connection.setMixInternal(kRampSamples, true, connection.mVolume);
        if (silentFrames)
            connection.mMutedFrames = silentFrames;
        break;
    }
}

// --- Sounds that move to another group. Their level in the old group matters: a sound that was softer there must not
// become loud suddenly.

// Returns what the unit outputs if its input is `frames`. Effects are ignored: only faders apply their gains.
static LastFrames framesAfterFader(const DSPI &unit, const LastFrames &frames)
{
    if (!isBuiltIn<DSPFader>(unit) || unit.mIsBypassed) // a bypassed fader changes nothing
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

// If a group on the path has just moved, the result is based on the level that the group had before the move.
float DSPI::levelInMix(LastFrames frames) const
{
    TreeWalk unit(this);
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

float DSPI::levelRatioBeforeMove(const DSPConnectionI &connection, const DSPI &source, uint32_t tick) const
{
    if (source.mTickBeforeMove != source.previousTick(tick))
        return 1;
    const float newLevel = levelInMix(connection.applyGains(source.mLastOutput));
    return newLevel > 1.01f * source.mLevelBeforeMove ? source.mLevelBeforeMove / newLevel : 1;
}

// If the unit has moved since its last block, the result is about the faders that were above it before the move.
// Returns false if an effect or a send may have received the sound before the fader at 0.
bool DSPI::wasMutedByFader() const
{
    for (const DSPI *unit = this; unit && unit->isChannelOrGroupFader(); unit = unitAboveInTree(unit))
    {
        if (unit != this && static_cast<const DSPFader *>(unit)->mConnection->startsAtZero())
            return true;
        if (unit->mNumOutputs != 1)
            return false;
        if (unit->mTickBeforeMove == unit->previousTick(mJob.mTick) && unit->mLevelBeforeMove == 0 &&
            !unit->mLastOutput.isSilent())
            return true;
    }
    return false;
}

void DSPI::fadeOutInputThatMayMove(DSPConnectionI &connection)
{
    DSPI &source = *connection.mInputUnit;
    // The level of the source is measured where it feeds another unit of the tree, and not in connections that the host
    // has added. If the source feeds no unit of the tree, its level in this connection is used.
    const bool wasMainConnection = connection.isInTree() || !source.mJob.is(DSP_IN_TREE);
    if (wasMainConnection && connection.wasMixedIn(mJob.mTick))
    {
        source.mLevelBeforeMove =
            levelInMix(connection.applyGains(source.mLastOutput, connection.mMixedOutputChannels));
        source.mTickBeforeMove = source.mJob.mTick;
    }
    fadeOutInput(connection);
    if (!mHasDeclickFrames || !mSystem->mDSPJobList)
        return;
    // moveDeclickFramesUp() will be called for this unit when the job list is ready.
    IntrusiveList<DSPI, UnitsWithLostInput>::unlink(this);
    mSystem->mDSPJobList->mUnitsWithLostInput.pushBack(this);
}

// If the clock of a group on the path is stopped, the declick frames are not moved, because the group's whole last
// output fades out anyway.
ZIRK_RESULT DSPI::moveDeclickFramesUp(uint32_t tick)
{
    if (mJob.mTick == tick || !hasDeclickFramesAfter(tick - 1))
        return ZIRK_OK;
    LastFrames frames = mDeclickFrames;
    DSPI *unit = this;
    for (TreeWalk above(this); unit->mJob.mTick != tick;)
    {
        const DSPConnectionI *const output = outputInTree(unit);
        if (!above.moveUp() || unit->mJob.mStopsClock) // no unit above, or a stopped clock
            return ZIRK_OK;
        DSPI *const next = output->mOutputUnit;
        // If a group on the path has moved, too, its whole last output fades out at its old place, and the declick
        // frames are not needed. There is one exception: if `next` cancels this fade-out (see
        // cancelFadeOutOfMissingInput), the declick frames are still needed.
        const bool hasMoved = !output->wasMixedIn(next->previousTick(tick));
        if (hasMoved && (next->mJob.mTick != tick || !unit->entersMidSound(*output, tick) ||
                         next->wasSofterBeforeMove(*output, *unit, tick)))
            return ZIRK_OK;
        frames = framesAfterOutput(*unit, *output, frames);
        unit = next;
    }
    if (!unit->mJob.mClockIncrement)
        return ZIRK_OK;
    mHasDeclickFrames = false;
    return unit->addDeclickFrames(frames, unit->previousTick(tick));
}

// --- Sounds that end.

// Was the unit's output in block `lastTick` only the tail of an effect, after the sound below had ended?
bool DSPI::hadOnlyEffectTail(uint32_t lastTick) const
{
    const auto wasAudibleAtEnd = [lastTick](const DSPI *unit)
    { return unit->mLastOutput.mTick == lastTick && !unit->mLastOutput.endsSilent(); };
    const DSPI *unit = this;
    while (unit && wasAudibleAtEnd(unit))
        unit = unitBelowInChain(unit);
    return unit && unit != this;
}

// Keeps a sound that has stopped after the last block, by a pause or at its end, from fading out. Called when the unit
// has no output. A sound must stop on its exact sample. But if the unit was moved after that block, its last output
// fades out in the unit that it fed before the move. That unit may already have run in this block. So the same fade-out
// is subtracted in the unit that this one feeds now. The two cancel each other where both paths meet in the mix.
ZIRK_RESULT DSPI::cancelFadeOutOfEndedSound(uint32_t tick)
{
    for (DSPConnectionI *connection : mOutputs)
        if (DSPI *const receiver = connection->mOutputUnit;
            receiver->mJob.mTick == tick && !hasFadedOutAtClockStop(*receiver, tick) &&
            entersMidSound(*connection, tick) && !receiver->wasSofterBeforeMove(*connection, *this, tick))
            ZIRK_TRY(receiver->fadeInInput(*connection, *this, tick));
    return ZIRK_OK;
}

// Like cancelFadeOutOfEndedSound(), for an input that has moved to this unit and does not run any more. What fades out
// at the old place is the output of the unit that was the head of the input's chain at that time (mLastOutputFedBus).
// If the sound was softer there, the fade-out is not cancelled.
ZIRK_RESULT DSPI::cancelFadeOutOfMissingInput(const DSPConnectionI &connection, uint32_t tick)
{
    const DSPI *formerHead = connection.mInputUnit;
    while (formerHead && !formerHead->mJob.mLastOutputFedBus)
        formerHead = unitBelowInChain(formerHead);
    const DSPI &source = formerHead ? *formerHead : *connection.mInputUnit;
    return wasSofterBeforeMove(connection, source, tick) ? ZIRK_OK : fadeInInput(connection, source, tick);
}

// Handles the inputs that are still connected but do not run in this block. If the clock of an input was stopped, or
// the input comes from a send, it fades out. If an input was paused, or its delay window has ended, it stops on the
// exact sample.
ZIRK_RESULT DSPI::fadeOutMissingInputs(uint32_t tick)
{
    mJob.mMayMissInput = false;
    for (DSPConnectionI *input : mJob.mInputs)
    {
        const DSPI &source = *input->mInputUnit;
        if (source.mJob.mTick == tick)
            continue;
        const bool isClockStopped = source.mJob.mStopsClock || (!mJob.mClockIncrement && input->isInTree());
        if (isClockStopped || input->mFlags & CONNECTION_SEND || source.hadOnlyEffectTail(previousTick(tick)))
            fadeOutInput(*input, previousTick(tick));
        else if ((input->isInTree() || !source.mJob.is(DSP_IN_TREE)) && source.entersMidSound(*input, tick))
            ZIRK_TRY(cancelFadeOutOfMissingInput(*input, tick));
    }
    return ZIRK_OK;
}

// --- The first block after the clock was stopped.

// Is the unit itself a return, or is there a return below it in its chain? (A return outputs what sends send to it.) In
// the first block after its clock was stopped, a return outputs what was sent to it before the stop, perhaps by sounds
// that have ended since. The effects in its chain need this output to continue, but it must not be heard outside the
// chain.
bool DSPI::hasReturnInChain() const
{
    const DSPI *unit = this;
    while (unit && unit->mRegistration.mType != ZIRK_DSP_TYPE_RETURN)
        unit = unitBelowInChain(unit);
    return unit;
}

uint32_t DSPI::settlingFrames(uint32_t length) const
{
    return isResuming() ? kRampSamples + (hasReturnInChain() ? length : 0) : 0;
}

// --- Sounds that continue with another number of channels.
//
// While a sound plays, the input or the output of a unit may get another number of channels: a mono sound is panned, an
// effect with a format of its own is inserted or bypassed, a group becomes 3D. There is one rule for all of these
// changes, and for all formats: each unit for which one of the two numbers changes crossfades its output. There is one
// exception: a fader whose matrix changes ramps its gains, if it feeds no other unit than the next one. See
// DSPFader::beginBlock().

// Crossfades from the unit's last output to its output in this block: the new output fades in, and the last one fades
// out in all units that got it. If the unit is the head of the graph, `headDeclickFrames` gets the last output, which
// then fades out in the mix. For all other units, `headDeclickFrames` is null.
ZIRK_RESULT DSPI::crossfadeOutput(uint32_t length, uint32_t tick, LastFrames *headDeclickFrames)
{
    const uint32_t lastTick = previousTick(tick);
    if (!mOutputBuffer.isEmpty() && endedAudiblyBefore(tick)) // otherwise a new sound starts, and keeps its attack
    {
        ZIRK_TRY(mOutputBuffer.unshare());
        LastFrames::fadeIn(mOutputBuffer.get(), mOutputBuffer.mNumChannels, length);
    }
    if (headDeclickFrames && mLastOutput.mTick == lastTick)
        ZIRK_TRY(headDeclickFrames->add(*mSystem, mLastOutput, lastTick));
    for (DSPConnectionI *connection : mOutputs)
        if (DSPI *const receiver = connection->mOutputUnit; receiver->mJob.mTick == tick)
            receiver->fadeOutInput(*connection, receiver->previousTick(tick));
    mMustCrossfadeOutput = false;
    mLastOutput.mTick = LastFrames::kNever; // the new output needs no other fade-in
    return ZIRK_OK;
}
