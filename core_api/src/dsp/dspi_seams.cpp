// Why a sound does not click when the graph changes.
//
// A sound that continues through the same connections is smooth by itself, and a change of a level is a ramp. A step
// can only arise between two blocks, where a unit hears other inputs than before: a connection was made or cut, a unit
// was put into a chain or taken out, a group was held. So each unit remembers the last frames that it has output, and
// each connection remembers in which block and with which gains these frames were heard. The step with which a unit's
// next input would begin is its seam:
//
//     seam = last frames of the inputs that were cut - last frames of the inputs that join in mid-sound
//
// Before the unit runs, the seam is added to its input and fades out there over 64 samples. That crossfades from the
// old inputs to the new ones. Where both frames are the same, as when a sound moves between two groups of equal level,
// they cancel, and no sample changes. A sound that only starts now does not count as joining, and keeps its attack.
//
// A sound that is stopped, or reaches its end, stops on the exact sample, without a fade-out. Only the tail that an
// effect still makes of that sound is faded out when the effect is cut off. The same happens to the last output of a
// unit that the host resets, and of a reverb whose number of channels changes. Their new output then joins like another
// input.
//
// A unit that was held resumes as if no time had passed: its last block is the one before the hold. The commands that
// change the graph need not know any of this: they only call fadeOutInput for each connection that they cut.
#include "dsp/dspi.h"

#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"

#include <algorithm>
#include <cmath>

// --- The seam. `last` is the block before the one in which it fades out.

ZIRK_RESULT DSPI::addToSeam(const LastFrame &frame, uint32_t last, float sign)
{
    if (!std::exchange(mHasSeam, true))
        mSeam.mNumChannels = 0;
    return mSeam.add(*mSystem, frame, last, sign);
}

void DSPI::fadeOutInput(DSPConnectionI &connection, uint32_t last)
{
    if (!connection.wasHeardIn(last) || connection.mFlags & CONNECTION_SIDECHAIN || connection.mUnheard || !inGraph())
        return;
    connection.forgetSound();
    const LastFrame &given = connection.mInputUnit->mLastOutput;
    // If both units were reset, the sound has already faded out in the units that they fed.
    if (mHasRun || given.mTick != LastFrame::kLongAgo)
        addToSeam(connection.heard(given, connection.mMixedOutputs), last);
}

// The input joins in mid-sound. `source` is the unit whose last frames were heard elsewhere.
ZIRK_RESULT DSPI::fadeInInput(const DSPConnectionI &connection, const DSPI &source, uint32_t tick, int channels)
{
    return addToSeam(connection.heard(source.mLastOutput, channels), blockBefore(tick), -1);
}

ZIRK_RESULT DSPI::fadeOutSeam(uint32_t length, uint32_t tick)
{
    if (mSeam.mTick != blockBefore(tick) || mSeam.isSilent()) // too old, or nothing to smooth
        return ZIRK_OK;
    ZIRK_TRY(widenForSeam(mSeam.mNumChannels, length, tick));
    return mSeam.fadeInto(mOutputBuffer, length);
}

// Makes sure that the input can take a seam of `channels` channels. A silent input gets a buffer. An input with fewer
// channels is converted to the format of the bus, as would happen further up anyway.
ZIRK_RESULT DSPI::widenForSeam(int channels, uint32_t length, uint32_t tick)
{
    if (mOutputBuffer.isEmpty())
    {
        const Format format = inputFormat(mNumInputs - mNumSidechainInputs, ZIRK_SPEAKERMODE_DEFAULT, {channels});
        return mOutputBuffer.alloc(mSystem, tick, format.channels, format.mode, true);
    }
    const Format bus = busFormat();
    return mOutputBuffer.mNumChannels < std::min(channels, bus.channels) && !fixedFormat().channels
               ? mOutputBuffer.convert(bus.channels, bus.mode, length)
               : ZIRK_OK;
}

// --- How a sound enters a connection.

// Did the unit's last block end with an audible output?
[[gnu::hot]] bool DSPI::soundedBefore(uint32_t tick) const
{
    return mLastOutput.mNumChannels && mLastOutput.mTick == blockBefore(tick) && !mLastOutput.isSilent();
}

// Does the unit's sound continue from its last block, but through a connection that did not carry it in that block?
[[gnu::hot]] bool DSPI::joins(const DSPConnectionI &connection, uint32_t tick) const
{
    return !connection.wasHeardIn(connection.mOutputUnit->blockBefore(tick)) &&
           !(connection.mFlags & CONNECTION_SIDECHAIN) && soundedBefore(tick);
}

// Was this unit held, and did its sound fade out when the hold began? If `unit` was held too, and the sound has moved
// to it meanwhile, that fade-out is still to come in `unit`.
bool DSPI::hasFadedOutBefore(const DSPI &unit, uint32_t tick) const
{
    return resumes() && !(unit.resumes() && unit.hasSeam(unit.blockBefore(tick)));
}

// Decides how the unit's sound enters the connection in this block. The first case that applies counts.
[[gnu::hot]] DSPI::Entry DSPI::entryInto(const DSPConnectionI &connection, uint32_t length, uint32_t tick) const
{
    const bool resumes = this->resumes();             // after a hold
    const bool joins = this->joins(connection, tick); // from elsewhere
    if (!resumes && !joins)
        return {.kind = Entry::DIRECT};
    const DSPI &unit = *connection.mOutputUnit;
    const bool somethingFadesOut = unit.hasSeam(unit.blockBefore(tick));
    const float share = joins ? unit.shareBeforeMove(connection, *this, tick) : 1;

    // After a hold, the fade-in waits until ramps and fade-outs that were left over have finished.
    if (resumes && !connection.isInChain() && followsReturn()) // a return's first block is only for its own chain
        return {.kind = Entry::FADE_IN, .delay = length + kRampSamples};
    if (resumes && connection.mFlags & CONNECTION_SIDECHAIN) // a sidechain has no seam
        return {.kind = Entry::FADE_IN, .delay = kRampSamples};
    if (!joins) // it resumes where it was
        return {.kind = Entry::DIRECT};
    if (resumes && (share < 1 || hasFadedOutBefore(unit, tick)))
        return {.kind = Entry::FADE_IN, .delay = kRampSamples};

    // The host has added a connection, and cut none. A seam cancels only what can be predicted from the last frames,
    // which is mostly the bass. Usually an old input fades out at the same time. Without that, the treble would start
    // abruptly.
    if (!connection.isBranch() && !somethingFadesOut)
        return {.kind = Entry::FADE_IN};
    if (share < 1)
        return {.kind = Entry::CROSSFADE_AND_RISE, .share = share};
    return {.kind = Entry::CROSSFADE};
}

// Prepares the connection's level for the block, before DSPConnectionI::beginBlock.
void DSPI::Entry::startRamp(DSPConnectionI &connection, uint32_t tick) const
{
    switch (kind)
    {
    case DIRECT:
        break;
    case CROSSFADE:
        connection.mMixTick = tick - 1; // as if it had carried the sound: a ramp of its level continues
        break;
    case CROSSFADE_AND_RISE:
        connection.setMixInternal(kRampSamples, true, connection.mVolume);
        connection.mVolumePrevious = share * connection.mVolume;
        break;
    case FADE_IN:
        connection.setMixInternal(kRampSamples, true, connection.mVolume);
        if (delay)
            connection.mUnheard = delay;
        break;
    }
}

// --- Sounds that move to another group. Their level in the old group matters: a sound that was softer there must not
// become loud at once.

// The frame as it leaves the unit, when `frame` enters it. In the tree, only faders change a frame.
static LastFrame through(const DSPI &unit, const LastFrame &frame)
{
    if (unit.mDescription.mType != ZIRK_DSP_TYPE_FADER || unit.mIsBypassed) // a bypassed fader's owner may be gone
        return frame;
    DSPConnectionI &levels = *static_cast<const DSPFader &>(unit).mConnection;
    levels.settleUnheard();
    return levels.heard(frame);
}

// The frame as it arrives at the other end of the unit's output connection, when `frame` enters the unit.
static LastFrame behind(const DSPI &unit, const DSPConnectionI &output, const LastFrame &frame)
{
    return output.heard(through(unit, frame), output.mMixedOutputs);
}

static float loudness(const LastFrame &frame)
{
    // The sum over all channels, not their mean: a unit may have spread one channel over several, and a mean would then
    // be too low.
    float energy = 0;
    for (int channel = 0; channel < frame.mNumChannels; ++channel)
        energy += frame.at(channel) * frame.at(channel);
    return std::sqrt(energy);
}

// How loud a frame that enters this unit is when it arrives at the top of the tree. If a group on the way has just
// moved, the level that it had at its old place counts.
float DSPI::levelAtTop(LastFrame frame) const
{
    WayUp unit(this);
    while (const DSPConnectionI *const output = outputInTree(&*unit))
    {
        if (unit->mTickBeforeMove == unit->mJob.mTick && unit->isInSound())
            return unit->mLevelBeforeMove *
                   std::min(1.0f, loudness(through(*unit, frame)) / loudness(unit->mLastOutput));
        frame = behind(*unit, *output, frame);
        if (!unit.goOn())
            break;
    }
    return loudness(frame);
}

// If the source has just moved here from a place where it was softer: its level there, relative to the level here.
// Otherwise 1.
float DSPI::shareBeforeMove(const DSPConnectionI &connection, const DSPI &source, uint32_t tick) const
{
    if (source.mTickBeforeMove != source.blockBefore(tick))
        return 1;
    const float now = levelAtTop(connection.heard(source.mLastOutput));
    return now > 1.01f * source.mLevelBeforeMove ? source.mLevelBeforeMove / now : 1;
}

// Was the unit inaudible at the end of its last block, because a fader above it was at 0? That fader may also be one at
// the place from which the unit has moved since. Effects and sends may still have received the sound.
bool DSPI::wasShutOff() const
{
    for (const DSPI *unit = this; unit && unit->isOwnersFader(); unit = nextInTree(unit))
    {
        if (unit != this && static_cast<const DSPFader *>(unit)->mConnection->startsAtZero())
            return true;
        if (unit->mNumOutputs != 1)
            return false;
        if (unit->mTickBeforeMove == unit->blockBefore(mJob.mTick) && unit->mLevelBeforeMove == 0 &&
            !unit->mLastOutput.isSilent())
            return true;
    }
    return false;
}

void DSPI::fadeOutMovingInput(DSPConnectionI &connection)
{
    DSPI &source = *connection.mInputUnit;
    // If the source has a place in the tree, its level is measured there, not at an extra connection that the host has
    // made.
    const bool wasItsPlace = connection.isBranch() || !source.mJob.is(DSP_IN_TREE);
    if (wasItsPlace && connection.wasHeardIn(mJob.mTick))
    {
        source.mLevelBeforeMove = levelAtTop(connection.heard(source.mLastOutput, connection.mMixedOutputs));
        source.mTickBeforeMove = source.mJob.mTick;
    }
    fadeOutInput(connection);
    if (!mHasSeam || !mSystem->mDSPJobList)
        return;
    IntrusiveList<DSPI, LeftBySound>::unlink(this);
    mSystem->mDSPJobList->mLeftUnits.pushBack(this);
}

// A sound has left this unit's group, which does not run in this block. Its fade-out would be lost, while the sound
// already fades in where it has moved to. So the first running unit above takes over the seam. If a group on the way is
// held, its whole last output fades out there anyway.
ZIRK_RESULT DSPI::passSeamOn(uint32_t tick)
{
    if (mJob.mTick == tick || !hasSeam(tick - 1))
        return ZIRK_OK;
    LastFrame frame = mSeam;
    DSPI *unit = this;
    for (WayUp above(this); unit->mJob.mTick != tick;)
    {
        const DSPConnectionI *const output = outputInTree(unit);
        if (!above.goOn() || unit->mJob.mIsHeld) // at the top of another graph, which has yet to run
            return ZIRK_OK;
        DSPI *const next = output->mOutputUnit;
        // If a group on the way has moved, too, its whole last output fades out at the old place, and the seam is not
        // needed. There is one exception: if the group stops at its new place, that fade-out is cancelled (see
        // cancelFadeOut).
        const bool hasMoved = !output->wasHeardIn(next->blockBefore(tick));
        if (hasMoved && (next->mJob.mTick != tick || !unit->joins(*output, tick) ||
                         next->wasSofterBeforeMove(*output, *unit, tick)))
            return ZIRK_OK;
        frame = behind(*unit, *output, frame);
        unit = next;
    }
    if (!unit->mJob.mClockIncrement)
        return ZIRK_OK;
    mHasSeam = false;
    return unit->addToSeam(frame, unit->blockBefore(tick));
}

// --- Sounds that end.

// Was the unit's output in that block only the tail of an effect, after the sound that feeds its chain had ended?
bool DSPI::isOnlyTail(uint32_t last) const
{
    const auto isHeard = [last](const DSPI *unit)
    { return unit->mLastOutput.mTick == last && !unit->mLastOutput.endsSilent(); };
    const DSPI *unit = this;
    while (unit && isHeard(unit))
        unit = nextInOwnChain(unit);
    return unit && unit != this;
}

// Called when the unit has no output: its sound has ended with the last block. If the unit has moved since, its last
// output is about to fade out at the old place. But a sound must end on its exact sample. So the same fade-out is
// subtracted here, and the two cancel where both paths meet.
ZIRK_RESULT DSPI::endOnSample(uint32_t tick)
{
    for (DSPConnectionI *connection : mOutputs)
        if (DSPI *const unit = connection->mOutputUnit; unit->mJob.mTick == tick && !hasFadedOutBefore(*unit, tick) &&
                                                        joins(*connection, tick) &&
                                                        !unit->wasSofterBeforeMove(*connection, *this, tick))
            ZIRK_TRY(unit->fadeInInput(*connection, *this, tick));
    return ZIRK_OK;
}

// Like endOnSample(), for an input that has moved here and does not run any more. At the old place, the output of the
// unit that was the head of its chain at that time fades out. If the sound was softer there, the fade-out is not
// cancelled.
ZIRK_RESULT DSPI::cancelFadeOut(const DSPConnectionI &connection, uint32_t tick)
{
    const DSPI *lead = connection.mInputUnit;
    while (lead && !lead->mJob.mLeads)
        lead = nextInOwnChain(lead);
    const DSPI &source = lead ? *lead : *connection.mInputUnit;
    return wasSofterBeforeMove(connection, source, tick) ? ZIRK_OK : fadeInInput(connection, source, tick);
}

// Handles the inputs that do not run in this block although they are still connected. Inputs that are held, or that
// come from a send, fade out. Inputs that are paused, or whose delay has ended, stop on the exact sample.
ZIRK_RESULT DSPI::fadeOutMissingInputs(uint32_t tick)
{
    mJob.mMayMissInput = false;
    for (DSPConnectionI *input : mJob.mInputs)
    {
        const DSPI &source = *input->mInputUnit;
        if (source.mJob.mTick == tick)
            continue;
        const bool stands = source.mJob.mIsHeld || (!mJob.mClockIncrement && input->isBranch());
        if (stands || input->mFlags & CONNECTION_SEND || source.isOnlyTail(blockBefore(tick)))
            fadeOutInput(*input, blockBefore(tick));
        else if ((input->isBranch() || !source.mJob.is(DSP_IN_TREE)) && source.joins(*input, tick))
            ZIRK_TRY(cancelFadeOut(*input, tick));
    }
    return ZIRK_OK;
}

// --- After a hold.

// Does the unit's signal come from a return in its chain, or is the unit itself a return? In the first block after a
// hold, a return outputs what was sent to it before, perhaps by sounds that have ended. Only the effects in its chain
// get this output, and continue with it. All other units that the chain feeds skip this block.
bool DSPI::followsReturn() const
{
    const DSPI *unit = this;
    while (unit && unit->mDescription.mType != ZIRK_DSP_TYPE_RETURN)
        unit = nextInOwnChain(unit);
    return unit;
}

uint32_t DSPI::settlingFrames(uint32_t length) const
{
    return resumes() ? kRampSamples + (followsReturn() ? length : 0) : 0;
}

// --- Sounds that continue in other channels.

// Faders and delays smooth such a change themselves, and sends pass on what they get.
static bool smoothsLayoutChanges(int type)
{
    constexpr int kTypes[] = {ZIRK_DSP_TYPE_FADER,  ZIRK_DSP_TYPE_ECHO, ZIRK_DSP_TYPE_DELAY,      ZIRK_DSP_TYPE_CHORUS,
                              ZIRK_DSP_TYPE_FLANGE, ZIRK_DSP_TYPE_SEND, ZIRK_DSP_TYPE_TRANSCEIVER};
    return std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}

// Does the unit process a sound with another number of channels than in its last block?
[[gnu::hot]] bool DSPI::changesLayout(int channels, uint32_t tick) const
{
    return mLastOutput.mNumChannels && mLastOutput.mNumChannels != channels && mLastOutput.mTick == blockBefore(tick) &&
           mProcess && !isGenerator() && !smoothsLayoutChanges(mDescription.mType);
}

[[gnu::hot]] bool DSPI::continuesInOtherChannels(uint32_t tick) const
{
    return !mOutputBuffer.isEmpty() && changesLayout(mOutputBuffer.mNumChannels, tick) && !mLastOutput.isSilent();
}

static bool isBehindFader(const DSPI *unit)
{
    while (unit && !unit->isOwnersFader())
        unit = nextInOwnChain(unit);
    return unit;
}

// Mixes the buffer's first `from` channels to `to` channels, and ramps from that mix to the unchanged signal, at the
// start of the buffer. Mono corresponds to the front pair; or to all channels equally, if a fader is below and the bus
// is mono.
ZIRK_RESULT DSPI::blendLayouts(DSPBufferHandle &buffer, int from, int to, uint32_t length) const
{
    float gains[kKernelSize] = {};
    const bool raw = buffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW;
    if (const int many = std::max(from, to); std::min(from, to) == 1 && !raw)
    {
        const bool endInOne = isBehindFader(this) && busChannels() == 1;
        float shares[kKernelSize] = {};
        ZIRK_TRY(buildDefaultMixMatrix(shares, false, 1, endInOne ? many : 2, 1));
        for (int channel = 0; channel < many; ++channel)
            gains[to == 1 ? channel : channel * kKernelStride] = shares[channel];
    }
    else
        ZIRK_TRY(buildDefaultMixMatrix(gains, raw, to, from, 1));
    ZIRK_TRY(buffer.unshare());
    const int channels = buffer.mNumChannels;
    const uint32_t ramp = std::min(length, kRampSamples);
    float *samples = buffer.get();
    for (uint32_t left = ramp; left > 0; --left, samples += channels)
    {
        float frame[ZIRK_MAX_CHANNEL_WIDTH];
        std::copy_n(samples, channels, frame);
        for (int out = 0; out < channels; ++out)
        {
            float before = 0;
            for (int in = 0; in < channels; ++in)
                before += gains[out * kKernelStride + in] * frame[in];
            samples[out] += (before - frame[out]) * float(left) / float(ramp);
        }
    }
    return ZIRK_OK;
}

// Called when the connection still carries the sound, but the number of channels at one of its ends has changed:
// crossfades from the old downmix to the new one. Faders do that themselves for their own chain, but not for their
// sends to reverbs.
ZIRK_RESULT DSPI::crossfadeLayouts(const DSPConnectionI &connection, const DSPBufferHandle &output, int channelsBefore,
                                   uint32_t length)
{
    DSPI &unit = *connection.mOutputUnit;
    const uint32_t tick = unit.mJob.mTick;
    const bool isOther = mLastOutput.mNumChannels != output.mNumChannels;
    if (!channelsBefore || connection.mFlags & CONNECTION_SIDECHAIN || (isOther && connection.isBranch()) ||
        !soundedBefore(tick))
        return ZIRK_OK;
    LastFrame begins = mLastOutput;
    if (isOther)
        begins.extrapolateBackwards(output.get(), output.mNumChannels, length);
    const uint32_t last = unit.blockBefore(tick);
    ZIRK_TRY(unit.addToSeam(connection.heard(mLastOutput, channelsBefore), last));
    return unit.addToSeam(connection.heard(begins, connection.mMixedOutputs), last, -1);
}

// Crossfades from the unit's last output to its output in this block, in all units that it feeds. If the unit is the
// head, `listSeam` gets the same crossfade for the output that read() returns.
ZIRK_RESULT DSPI::crossfadeOutput(uint32_t length, uint32_t tick, LastFrame *listSeam)
{
    mBeginsAnew = false;
    const DSPBufferHandle &output = mOutputBuffer;
    const uint32_t last = blockBefore(tick);
    const bool wasHeard = listSeam && mLastOutput.mTick == last;
    if (wasHeard)
        ZIRK_TRY(listSeam->add(*mSystem, mLastOutput, last));
    for (DSPConnectionI *connection : mOutputs)
        if (DSPI *const unit = connection->mOutputUnit; unit->mJob.mTick == tick)
            unit->fadeOutInput(*connection, unit->blockBefore(tick));
    if (output.isEmpty())
        forgetSound();
    else
        mLastOutput.extrapolateBackwards(output.get(), output.mNumChannels, length);
    return wasHeard && !output.isEmpty() ? listSeam->add(*mSystem, mLastOutput, last, -1) : ZIRK_OK;
}
