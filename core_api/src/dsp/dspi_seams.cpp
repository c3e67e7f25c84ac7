// Why a sound does not click.
//
// A sound that goes on from block to block is smooth by itself, and changes of a level are ramps. What is left are the
// places where one unit hears something else than in its last block: a connection comes or goes, a chain gets or loses
// a unit, a group is held. So each unit knows the last frame that it gave, and each connection in which block and at
// which gains that was heard. Then the step that the input of a unit would make is its seam:
//
//     seam = last frames of the inputs that are cut - last frames of the inputs that join
//
// It swings on and fades out over 64 samples. An input joins when it has sounded in the last block, but not here. So
// what begins now keeps its attack, and where both frames are the same, as in a move between two equal groups, no
// sample changes.
//
// What is stopped, or has come to its end, leaves no frame: it ends on its sample. That holds for the sound itself.
// What units still make of it when it has fallen silent, such as an echo, is cut like all else. So is what a unit gave
// before its host resets it, and what a reverb gave when it works in other channels from now on. What these give then
// joins: other units blendLayouts there.
//
// "The last block" is the one in which a unit has run last, also after it was held: it goes on as if nothing had been
// between. Commands need not know any of this. Where they cut a connection, they leave its last frame behind.
#include "dsp/dspi.h"

#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"

#include <algorithm>
#include <cmath>

// Cuts an input: what this unit heard last through it fades out.
void DSPI::fadeOutInput(DSPConnectionI &connection, uint32_t last)
{
    if (!connection.wasHeardIn(last) || connection.mFlags & CONNECTION_SIDECHAIN || connection.mUnheard || !inGraph())
        return;
    connection.forgetSound();
    const LastFrame &given = connection.mInputUnit->mLastOutput;
    if (mHasRun || given.mTick != LastFrame::kLongAgo) // else both were reset: whoever heard them has faded them out
        addToSeam(connection.heard(given, connection.mMixedOutputs), last);
}

// What a unit of the tree gives of a frame that enters it.
static LastFrame through(const DSPI &unit, const LastFrame &frame)
{
    if (unit.mDescription.mType != ZIRK_DSP_TYPE_FADER || unit.mIsBypassed) // its owner may be gone by now
        return frame;
    DSPConnectionI &levels = *static_cast<const DSPFader &>(unit).mConnection;
    levels.settleUnheard();
    return levels.heard(frame);
}

// What is heard of it where the unit's output leads.
static LastFrame behind(const DSPI &unit, const DSPConnectionI &output, const LastFrame &frame)
{
    return output.heard(through(unit, frame), output.mMixedOutputs);
}

static float loudness(const LastFrame &frame)
{
    float energy = 0; // one channel may become several on the way
    for (int channel = 0; channel < frame.mNumChannels; ++channel)
        energy += frame.at(channel) * frame.at(channel);
    return std::sqrt(energy);
}

// How loud that frame of an input is at the top of the tree. What a group gave that has moved meanwhile was heard where
// it was.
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

// Was it shut off at the end of its last block, by a level above it or where it was before? Effects and sends may have
// heard it all the same.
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

// Cuts an input whose sound may go on elsewhere.
void DSPI::fadeOutMovingInput(DSPConnectionI &connection)
{
    DSPI &source = *connection.mInputUnit;
    const bool wasItsPlace = connection.isBranch() || !source.mJob.is(DSP_IN_TREE); // not a cable beside that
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

// Before the unit runs, all that has changed since its last block is in there.
ZIRK_RESULT DSPI::addToSeam(const LastFrame &frame, uint32_t last, float sign)
{
    if (!std::exchange(mHasSeam, true))
        mSeam.mNumChannels = 0;
    return mSeam.add(*mSystem, frame, last, sign);
}

ZIRK_RESULT DSPI::fadeOutSeam(uint32_t length, uint32_t tick)
{
    if (mSeam.mTick != blockBefore(tick) || mSeam.isSilent()) // long ago, or the sound goes on as it was
        return ZIRK_OK;
    ZIRK_TRY(widenForSeam(mSeam.mNumChannels, length, tick));
    return mSeam.fadeInto(mOutputBuffer, length);
}

// A sound leaves a group, and that pauses before the next block: then nobody would hear the seam beside which the sound
// rises where it goes on. So it fades out in the first unit above that runs. Of a group that is held, all that it gave
// fades out there.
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
        // It has moved: all that it gave fades out where it was. But where that is taken off again, as it stops here,
        // what has left it before is given back: that goes on.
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

// Was there sound at the end of the unit's last block?
[[gnu::hot]] bool DSPI::soundedBefore(uint32_t tick) const
{
    return mLastOutput.mNumChannels && mLastOutput.mTick == blockBefore(tick) && !mLastOutput.isSilent();
}

// The sound goes on from before, but the unit that hears it now didn't hear it in its last block.
[[gnu::hot]] bool DSPI::joins(const DSPConnectionI &connection, uint32_t tick) const
{
    return !connection.wasHeardIn(connection.mOutputUnit->blockBefore(tick)) &&
           !(connection.mFlags & CONNECTION_SIDECHAIN) && soundedBefore(tick);
}

// Did it stand still, and not leave its last frame to that unit? Then this has faded out elsewhere, and may not be what
// it goes on with.
bool DSPI::hasFadedOutBefore(const DSPI &unit, uint32_t tick) const
{
    return resumes() && !(unit.resumes() && unit.hasSeam(unit.blockBefore(tick)));
}

// Decides how the unit's sound enters the connection in this block. The first line that applies counts.
[[gnu::hot]] DSPI::Entry DSPI::entryInto(const DSPConnectionI &connection, uint32_t length, uint32_t tick) const
{
    const bool resumes = this->resumes();
    const bool joins = this->joins(connection, tick);
    if (!resumes && !joins)
        return {.kind = Entry::DIRECT};
    const DSPI &unit = *connection.mOutputUnit;
    const bool fadesOutThere = unit.hasSeam(unit.blockBefore(tick)); // what the sound was heard through until now
    const float share = joins ? unit.shareBeforeMove(connection, *this, tick) : 1;

    // After a hold, levels and effects first settle unheard.
    if (resumes && !connection.isInChain() && followsReturn())
        return {.kind = Entry::FADE_IN, .delay = length + kRampSamples};
    if (resumes && connection.mFlags & CONNECTION_SIDECHAIN)
        return {.kind = Entry::FADE_IN, .delay = kRampSamples};
    if (!joins)
        return {.kind = Entry::DIRECT};
    if (hasFadedOutBefore(unit, tick) || (resumes && share < 1))
        return {.kind = Entry::FADE_IN, .delay = kRampSamples};
    // A host has added a connection. Without a fade-out beside it, a crossfade would let the treble set in at once.
    if (!connection.isBranch() && !fadesOutThere)
        return {.kind = Entry::FADE_IN};
    if (share < 1)
        return {.kind = Entry::CROSSFADE_AND_RISE, .share = share};
    return {.kind = Entry::CROSSFADE};
}

// Starts the connection's block with the ramp that the entry needs.
[[gnu::hot]] void DSPI::beginBlock(DSPConnectionI &connection, const Entry &entry, uint32_t tick) const
{
    switch (entry.kind)
    {
    case Entry::DIRECT:
        break;
    case Entry::CROSSFADE:
        connection.mMixTick = tick - 1; // as if it had mixed in the last block: a ramp of its level continues
        break;
    case Entry::CROSSFADE_AND_RISE:
        connection.setMixInternal(kRampSamples, true, connection.mVolume);
        connection.mVolumePrevious = entry.share * connection.mVolume;
        break;
    case Entry::FADE_IN:
        connection.setMixInternal(kRampSamples, true, connection.mVolume);
        if (entry.delay)
            connection.mUnheard = entry.delay;
        break;
    }
    connection.beginBlock(tick, mJob);
}

// The connection carries the sound on, but mixes between other numbers of channels than in its last block: crossfades
// from the old downmix to the new one. Faders do so themselves in their own chain, but not in what they send to
// reverbs.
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

// The unit has gone silent. An end is one also where it is heard for the first time: what its sound has left behind
// where it was is taken off there.
ZIRK_RESULT DSPI::endOnSample(uint32_t tick)
{
    for (DSPConnectionI *connection : mOutputs)
        if (DSPI *const unit = connection->mOutputUnit; unit->mJob.mTick == tick && !hasFadedOutBefore(*unit, tick) &&
                                                        joins(*connection, tick) &&
                                                        !unit->wasSofterBeforeMove(*connection, *this, tick))
            ZIRK_TRY(unit->fadeInInput(*connection, *this, tick));
    return ZIRK_OK;
}

// What joins is heard from where it was: without this frame it would begin with a step.
ZIRK_RESULT DSPI::fadeInInput(const DSPConnectionI &connection, const DSPI &source, uint32_t tick, int channels)
{
    return addToSeam(connection.heard(source.mLastOutput, channels), blockBefore(tick), -1);
}

// Faders and delays move to other channels by themselves, and who sends passes on what it gets.
static bool smoothsLayoutChanges(int type)
{
    constexpr int kTypes[] = {ZIRK_DSP_TYPE_FADER,  ZIRK_DSP_TYPE_ECHO, ZIRK_DSP_TYPE_DELAY,      ZIRK_DSP_TYPE_CHORUS,
                              ZIRK_DSP_TYPE_FLANGE, ZIRK_DSP_TYPE_SEND, ZIRK_DSP_TYPE_TRANSCEIVER};
    return std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}

// In other channels than in its last block.
[[gnu::hot]] bool DSPI::changesLayout(int channels, uint32_t tick) const
{
    return mLastOutput.mNumChannels && mLastOutput.mNumChannels != channels && mLastOutput.mTick == blockBefore(tick) &&
           mProcess && !isGenerator() && !smoothsLayoutChanges(mDescription.mType);
}

// What follows silence begins.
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

// Where a signal goes on in other channels, moves it in a ramp from what it would be in so many to what it is. What is
// one signal there is the front pair here, or behind a fader all channels alike where they end in one again.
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

// What it gave is cut, and what it gives now joins, as it begins: with all that it feeds, and where it is the head, in
// what its list gives.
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

// Has what it gave last just been cut where it was softer than it is through this input? Then by how much, else 1.
float DSPI::shareBeforeMove(const DSPConnectionI &connection, const DSPI &source, uint32_t tick) const
{
    if (source.mTickBeforeMove != source.blockBefore(tick))
        return 1;
    const float now = levelAtTop(connection.heard(source.mLastOutput));
    return now > 1.01f * source.mLevelBeforeMove ? source.mLevelBeforeMove / now : 1;
}

// It joins, but stops on its sample: all that it has left behind in this frame is taken off, wherever its chain was
// heard before, and whoever led that. Where that was softer than here, it fades out instead.
ZIRK_RESULT DSPI::cancelFadeOut(const DSPConnectionI &connection, uint32_t tick)
{
    const DSPI *lead = connection.mInputUnit;
    while (lead && !lead->mJob.mLeads)
        lead = nextInOwnChain(lead);
    const DSPI &source = lead ? *lead : *connection.mInputUnit;
    return wasSofterBeforeMove(connection, source, tick) ? ZIRK_OK : fadeInInput(connection, source, tick);
}

// Has all that feeds the chain fallen silent in that block, so that only its units went on sounding?
bool DSPI::isOnlyTail(uint32_t last) const
{
    const auto isHeard = [last](const DSPI *unit)
    { return unit->mLastOutput.mTick == last && !unit->mLastOutput.endsSilent(); };
    const DSPI *unit = this;
    while (unit && isHeard(unit))
        unit = nextInOwnChain(unit);
    return unit && unit != this;
}

// Inputs that do not run in this block, though nobody has cut them. Those that are held, or are only sent here, fade
// out; those that are paused, or whose time is over, stop on their sample.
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

// A return gives in the first block after a standstill what had been sent before it, perhaps by sounds that are gone.
// That is for the effects in its chain alone: they go on with it. Who hears the chain waits for the next block.
bool DSPI::followsReturn() const
{
    const DSPI *unit = this;
    while (unit && unit->mDescription.mType != ZIRK_DSP_TYPE_RETURN)
        unit = nextInOwnChain(unit);
    return unit;
}

// There it fades out what has ended meanwhile, and moves to levels that have changed. What measures the sound or
// follows it must not hear that either.
uint32_t DSPI::settlingFrames(uint32_t length) const
{
    return resumes() ? kRampSamples + (followsReturn() ? length : 0) : 0;
}

// What fades out may be alone, or wider than what goes on: then this has room for its sides once, as it would further
// on.
ZIRK_RESULT DSPI::widenForSeam(int channels, uint32_t length, uint32_t tick)
{
    if (mOutputBuffer.isEmpty())
    {
        const Format format = inputFormat(mNumInputs - mNumSidechainInputs, ZIRK_SPEAKERMODE_DEFAULT, {channels});
        return mOutputBuffer.alloc(mSystem, tick, format.channels, format.mode, true);
    }
    const Format further = busFormat();
    return mOutputBuffer.mNumChannels < std::min(channels, further.channels) && !fixedFormat().channels
               ? mOutputBuffer.convert(further.channels, further.mode, length)
               : ZIRK_OK;
}
