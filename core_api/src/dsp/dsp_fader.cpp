// The envelope is a list of fade points, and its volume changes linearly from point to point. Host threads add and
// remove points. The mixer applies the envelope block by block, and deletes the points that have passed. If no point is
// left, the volume stays at mFadeGain.
#include "dsp/dsp_fader.h"

#include "dsp/builtin_unit.h"
#include "dsp/connectionpool.h"
#include "dsp/decibels.h"
#include "dsp/dspi_declick.h"
#include "dsp/pooled_unit.h"
#include "runtime/strings.h"
#include "zirk_units.h"

#include <algorithm>

// --- Creation and reset.

ZIRK_RESULT DSPFader::create()
{
    ZIRK_TRY(mSystem->mConnectionPool->alloc(&mConnection, true));
    resetInternal(FaderReset::All);
    return ZIRK_OK;
}

void DSPFader::resetInternal(FaderReset what)
{
    mConnection->reset(what != FaderReset::Ramps, what == FaderReset::All);
    mFadeGain = 1.0f;
    mFadePointData.mSettled = false; // the host may have added fade points already
    if (what != FaderReset::Ramps)
    {
        mFadePointData.mHasNewOwner = false;
        mClockSource = nullptr;
        mHasRun = false; // the sound of the new owner has not started yet
        clearSoundHistory();
        mJob.set(DSP_IDLE);
        mJob.mClock = mJob.mClockNext = 0;
        mJob.mDelayStart = mJob.mDelayEnd = 0;
        mJob.mPitch = DSPClock::kUnity;
        mJob.mClockIncrement = DSPClock::kUnity;
        mJob.mStopAtEnd = mJob.mEnded = false;
        mJob.mBlockLength = 0;
    }
    if (what == FaderReset::All)
    {
        mJob.mDelayStartUser = mJob.mDelayEndUser = 0;
        mJob.mStopAtEndUser = false;
    }
}

// The fader gets a new owner, which is a channel or group. The mixer may still be fading out the sound of the old one.
ZIRK_RESULT DSPFader::init()
{
    ZIRK_TRY(resetHostSettings(*this));
    mLastOutputChannels = 0;
    // While this flag is set, the mixer doesn't set the envelope back to 1. Otherwise the sound of the old owner, which
    // has faded out, would be heard again.
    mFadePointData.mHasNewOwner = true;
    ZIRK_TRY(removeFadePoints(0, kLastWholeSample));
    if (mJob.is(DSP_OUTSIDE_GRAPH))
    {
        resetInternal(FaderReset::All);
        return ZIRK_OK;
    }
    mConnection->mVolumeUser = 1.0f;
    mConnection->mRampUser = 0;
    mConnection->mMixMatrixUser.release(mSystem->mDSPLevelsPool);
    mJob.mDelayStartUser = mJob.mDelayEndUser = 0;
    mJob.mStopAtEndUser = false;
    mJob.mClock = mJob.mClockNext = 0; // the host may read the clock before the next block
    ZIRK_TRY(mSystem->post(ResetFaderCmd{this}));
    return ZIRK_OK;
}

ZIRK_RESULT DSPFader::setClockSource(DSPClock *clockSource)
{
    if (mJob.is(DSP_OUTSIDE_GRAPH))
        mClockSource = clockSource;
    else
        ZIRK_TRY(mSystem->post(SetFaderClockCmd{this, clockSource}));
    return ZIRK_OK;
}

// --- Level.

ZIRK_RESULT DSPFader::setMix(float level, const MixChange &change)
{
    return mConnection->setMix(level, change);
}

ZIRK_RESULT DSPFader::setMixMatrix(const float *matrix, int outChannels, int inChannels, int rowStride, uint32_t ramp,
                                   bool queued)
{
    return mConnection->setMixMatrix(matrix, outChannels, inChannels, rowStride, ramp, queued);
}

ZIRK_RESULT DSPFader::refreshMix()
{
    return setMix(mConnection->mVolumeUser, {.isQueued = !mJob.is(DSP_OUTSIDE_GRAPH), .isFromSilence = true});
}

// --- Fade points: host threads.

// Returns the last point at or before `clock`. The search starts at the end of the list, where hosts usually add
// points.
FadePoint *DSPFader::lastPointUntil(uint64_t clock) const
{
    const IntrusiveList<FadePoint> &list = mFadePointData.mList;
    FadePoint *point = list.last();
    while (point && point->mClock > clock)
        point = list.previous(point);
    return point;
}

// Adds a point, and removes an existing point at the same clock.
void DSPFader::insertPoint(uint64_t clock, float volume)
{
    removePointsBetween(clock, clock);
    FadePoint *point = mSystem->mFadePointPool.take();
    point->mClock = clock;
    point->mVolume = volume;
    mFadePointData.mList.insertAfter(lastPointUntil(clock), point);
    mFadePointData.mIsLoudestUpToDate = false;
    mFadePointData.mSettled = false;
}

// Removes the points from `start` to `end`, both included.
void DSPFader::removePointsBetween(uint64_t start, uint64_t end)
{
    FadePoint *point = lastPointUntil(end);
    if (!mFadePointData.mList.isEmpty() && (!point || point->mClock < start))
        return;
    while (point && point->mClock >= start)
    {
        FadePoint *const previous = mFadePointData.mList.previous(point);
        mSystem->mFadePointPool.free(point);
        point = previous;
    }
    mFadePointData.mIsLoudestUpToDate = false;
}

// Returns the volume at `clock`, which lies between the two neighbouring points.
static float volumeBetween(const FadePoint &before, const FadePoint &after, uint64_t clock)
{
    return before.mVolume + (after.mVolume - before.mVolume) *
                                float(double(clock - before.mClock) / double(after.mClock - before.mClock));
}

ZIRK_RESULT DSPFader::addFadePoint(uint64_t clock, float volume)
{
    ZIRK_TRY(mSystem->mFadePointPool.reserve(mSystem));
    const SystemCrit pointsLock(mSystem, CRIT_FADEPOINTS);
    insertPoint(clock, volume);
    return ZIRK_OK;
}

ZIRK_RESULT DSPFader::removeFadePoints(uint64_t start, uint64_t end, uint64_t now)
{
    ZIRK_REQUIRE(start <= end, ZIRK_ERR_BAD_ARGUMENT);
    const SystemCrit pointsLock(mSystem, CRIT_FADEPOINTS);
    uint64_t &mixedUntil = mFadePointData.mMixedUntil; // the mixer has applied the envelope up to this clock
    if (start == 0 && end >= kLastWholeSample)         // removes everything: the volume goes back to 1
    {
        mFadePointData.mResetFadePending = true;
        mixedUntil = 0;
    }
    // The channel may have moved to this group from another group, whose clock was ahead of this group's clock.
    mixedUntil = std::min(mixedUntil, now & kLastWholeSample);

    // If a running fade loses its end point, a new point keeps the volume that the fade has reached.
    const FadePoint *pointBefore = nullptr, *pointAfter = mFadePointData.mList.first();
    for (; pointAfter && pointAfter->mClock < mixedUntil; pointAfter = mFadePointData.mList.next(pointAfter))
        pointBefore = pointAfter;
    // The points around `mixedUntil` are the start and the end of the running fade.
    const bool keepsVolume = pointBefore && pointAfter && pointAfter->mClock >= start && pointAfter->mClock <= end;
    removePointsBetween(start, end);
    if (keepsVolume)
        insertPoint(mixedUntil, mFadeGain);
    mFadePointData.mSettled = false;
    return ZIRK_OK;
}

ZIRK_RESULT DSPFader::setFadePointRamp(uint64_t clock, float volume, uint64_t mixedUntil)
{
    ZIRK_TRY(mSystem->mFadePointPool.reserve(mSystem));
    const SystemCrit pointsLock(mSystem, CRIT_FADEPOINTS);
    const uint64_t clockInSamples = clock >> DSPClock::kFraction;
    const uint64_t fullRampStart = (clockInSamples < kRampSamples ? 0 : clockInSamples - kRampSamples)
                                   << DSPClock::kFraction;
    const uint64_t rampStart = std::max(fullRampStart, std::min(mixedUntil & kLastWholeSample, clock));
    const FadePoint *const pointBefore = rampStart ? lastPointUntil(rampStart - 1) : nullptr;
    const FadePoint *const pointAfter = pointBefore ? mFadePointData.mList.next(pointBefore) : nullptr;
    float startVolume = pointBefore ? pointBefore->mVolume : volumeBeforeFirstPoint();
    if (pointAfter)
        startVolume = volumeBetween(*pointBefore, *pointAfter, rampStart);
    removePointsBetween(rampStart, kLastWholeSample);
    insertPoint(rampStart, startVolume);
    insertPoint(clock, volume);
    return ZIRK_OK;
}

bool DSPFader::hasFadePoints() const
{
    if (mFadePointData.mSettled)
        return false;
    const SystemCrit pointsLock(mSystem, CRIT_FADEPOINTS);
    return !mFadePointData.mList.isEmpty();
}

ZIRK_RESULT DSPFader::getFadePoints(uint32_t *count, uint64_t *clocks, float *volumes)
{
    ZIRK_REQUIRE(count, ZIRK_ERR_BAD_ARGUMENT);
    const SystemCrit pointsLock(mSystem, CRIT_FADEPOINTS);
    uint32_t found = 0;
    for (const FadePoint *point : mFadePointData.mList)
    {
        if ((clocks || volumes) && found == *count)
            break;
        if (clocks)
            clocks[found] = point->mClock;
        if (volumes)
            volumes[found] = point->mVolume;
        found++;
    }
    *count = found;
    return ZIRK_OK;
}

float DSPFader::volumeAt(uint64_t clock) const
{
    if (mFadePointData.mSettled)
        return mFadeGain;
    const SystemCrit pointsLock(mSystem, CRIT_FADEPOINTS);
    const FadePoint *pointBefore = nullptr;
    for (const FadePoint *point : mFadePointData.mList)
    {
        if (pointBefore && point->mClock > clock)
            return volumeBetween(*pointBefore, *point, clock);
        if (point->mClock > clock)
            break;
        pointBefore = point;
    }
    return pointBefore ? pointBefore->mVolume : volumeBeforeFirstPoint();
}

float DSPFader::highestVolumeFrom(uint64_t clock)
{
    const float volumeAtClock = volumeAt(clock);
    if (mFadePointData.mSettled)
        return volumeAtClock;
    const SystemCrit pointsLock(mSystem, CRIT_FADEPOINTS);
    const IntrusiveList<FadePoint> &list = mFadePointData.mList;
    // Updates mLoudest for all points together. Updating mLoudest with each new point would be slow, because a fade may
    // consist of thousands of points.
    if (!std::exchange(mFadePointData.mIsLoudestUpToDate, true))
    {
        float loudest = 0;
        for (FadePoint *point = list.last(); point; point = list.previous(point))
            point->mLoudest = loudest = std::max(loudest, point->mVolume);
    }
    const FadePoint *next = list.first();
    while (next && next->mClock <= clock)
        next = list.next(next);
    return next ? std::max(volumeAtClock, next->mLoudest) : volumeAtClock;
}

// --- The envelope in the mixer.

DSPFader::FadeClock DSPFader::fadeClock() const
{
    const DSPClock *clockSource = mClockSource ? mClockSource : &mJob;
    const DSPClock *parent = clockSource->mParent ? clockSource->mParent : mJob.mParent;
    if (!parent)
        return {};
    return {std::max<uint64_t>(clockSource->mDelayStart, parent->mClock),
            std::max<uint32_t>(parent->mClockIncrement, 1)};
}

// Returns the number of samples from the first frame of this block in which the fader is heard to `clock`; negative if
// `clock` has passed.
int64_t DSPFader::samplesUntil(uint64_t clock) const
{
    const auto [now, increment] = fadeClock();
    if (!increment)
        return 0;
    return clock >= now ? int64_t((clock - now) / increment) : -int64_t((now - clock) / increment);
}

float DSPFader::envelopeAt(uint32_t sample) const
{
    const auto [now, increment] = fadeClock();
    return volumeAt(now + uint64_t(sample) * increment);
}

// Called once for each block. Deletes the points that have passed. But if another point follows, the last passed point
// stays, because the volume ramps from there to the next point.
void DSPFader::updateFadeState()
{
    if (mFadePointData.mSettled)
        return;
    const SystemCrit pointsLock(mSystem, CRIT_FADEPOINTS);
    // The sound was heard up to the end of the last block, and continues without a gap.
    const bool wasHeard = mLastHeardTick + 1 == mJob.mTick && !mJob.mBlockOffset;
    if (!mFadePointData.mHasNewOwner && std::exchange(mFadePointData.mResetFadePending, false))
    {
        // A jump of the envelope to 1 would click.
        mMustCrossfadeOutput |= wasHeard && mConnection->mEnvelopeVolume != 1.0f;
        mConnection->resetEnvelope();
        mFadeGain = 1.0f;
    }

    IntrusiveList<FadePoint> &list = mFadePointData.mList;
    while (FadePoint *point = list.first())
    {
        const FadePoint *next = list.next(point);
        if (samplesUntil(next ? next->mClock : point->mClock) >= 0)
            break;
        mFadeGain = point->mVolume;
        mSystem->mFadePointPool.free(point);
    }

    // The volume is constant until the next point. If a point was added too late, after the sound at its clock was
    // mixed, a short ramp leads to its volume now.
    if (list.isEmpty() || samplesUntil(list.first()->mClock) > 0)
    {
        const float currentVolume = wasHeard ? mConnection->mEnvelopeVolume : mFadeGain.load();
        mConnection->setEnvelope(currentVolume, mFadeGain, currentVolume == mFadeGain ? 0 : kRampSamples);
    }
    mIsFading = !list.isEmpty();
    mFadePointData.mSettled = !mIsFading && !mFadePointData.mResetFadePending;
}

// Returns for how many frames the envelope is valid: until the next point, but at most `length`.
uint32_t DSPFader::updateEnvelope(uint32_t firstFrame, uint32_t length)
{
    const auto [now, increment] = fadeClock();
    // Hosts can only set points at whole samples.
    mFadePointData.mMixedUntil = (now + (firstFrame + length) * increment) & kLastWholeSample;
    const FadePoint *pointBefore = nullptr, *pointAfter = nullptr;
    for (const FadePoint *point : mFadePointData.mList)
    {
        if (samplesUntil(point->mClock) > firstFrame)
        {
            pointAfter = point;
            break;
        }
        pointBefore = point;
    }
    const uint32_t frames =
        pointAfter ? uint32_t(std::min<int64_t>(samplesUntil(pointAfter->mClock) - firstFrame, length)) : length;
    if (!pointBefore) // no point has been reached: the volume doesn't change
        return frames;
    if (!pointAfter)
    {
        mConnection->setEnvelope(pointBefore->mVolume, pointBefore->mVolume, 0);
        mFadeGain = pointBefore->mVolume;
        return frames;
    }
    const int64_t fadeStart = samplesUntil(pointBefore->mClock), fadeEnd = samplesUntil(pointAfter->mClock);
    const float risePerSample = (pointAfter->mVolume - pointBefore->mVolume) / float(fadeEnd - fadeStart);
    const float volume = pointBefore->mVolume + risePerSample * float(firstFrame - fadeStart);
    mConnection->setEnvelope(volume, pointAfter->mVolume,
                             uint32_t(std::min<int64_t>(fadeEnd - firstFrame, UINT32_MAX)));
    mFadeGain = frames == fadeEnd - firstFrame ? pointAfter->mVolume : volume + risePerSample * float(frames);
    return frames;
}

// Chooses the format of the output: as many channels as the matrix has rows; without a matrix, the format of the input.
// But if the host changes the matrix while a sound plays, the gains before and after the change need the same output,
// so that they can ramp. If their formats differ, the fader mixes to the format of the bus above: both would be
// converted to that format anyway. It keeps this format until the sound ends, or until the output is crossfaded.
[[gnu::hot]] void DSPFader::chooseFormat(ZIRK_DSP_BUFFER_ARRAY *out) const
{
    const bool hasMatrix = mConnection->hasMatrix();
    const int channels = hasMatrix ? mConnection->mMixMatrix.numout() : out->buffernumchannels[0];
    const bool continuesLastOutput =
        mLastOutput.mTick == mJob.mPreviousTick && mLastOutput.mNumChannels && !mMustCrossfadeOutput;
    if (continuesLastOutput && mLastOutput.mNumChannels != channels && isChannelOrGroupFader())
        requestBusFormat(out);
    else if (hasMatrix)
    {
        out->buffernumchannels[0] = channels;
        out->speakermode = modeAfterMatrix();
    }
}

// Whether the fader's input was silent at the end of the last block, although effects below may have been running. This
// is concluded from the silent output of the fader. With a matrix, this conclusion is not possible, because the matrix
// may have muted the sound.
[[gnu::hot]] bool DSPFader::wasInputSilent() const
{
    constexpr float kClearlyHeard = 0.1f;
    return !mConnection->hasMatrix() && !mConnection->isBetweenMatrices() && !mConnection->isSteady() &&
           mLastOutput.mTick + 1 == mJob.mTick && mLastOutput.isSilent() &&
           mConnection->mVolumePrevious * mConnection->mEnvelopeVolume > kClearlyHeard;
}

// The fader has no output in this block. Its envelope advances without a ramp, so that the next sound starts at the
// right volume.
void DSPFader::skipEnvelope(uint32_t length)
{
    const SystemCrit pointsLock(mSystem, CRIT_FADEPOINTS, mIsFading);
    for (uint32_t frame = 0; mIsFading && frame < length;)
        frame += updateEnvelope(frame, length - frame);
    mConnection->setEnvelope(mFadeGain, mFadeGain, 0);
}

// Called before each block: updates the gains, and tells the mixer the format of the output and whether perform() must
// run. `inputsIdle`: the input is silent in this block.
[[gnu::hot]] ZIRK_RESULT DSPFader::beginBlock(uint32_t length, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle)
{
    updateFadeState();
    if (inputsIdle)
    {
        mConnection->clearSoundHistory(); // the next sound starts without a ramp
        skipEnvelope(length);
        return ZIRK_ERR_DSP_SILENCE;
    }
    // This fader has to fade to silence, but a fader above was at 0, so nothing was heard. If the fader above ramps up
    // in this block, the fade-out would become audible. So this fader jumps to 0.
    const bool wasUnheard = mConnection->mPendingRamp && mConnection->mVolume == 0 && wasMutedByFader(*this);
    mConnection->beginBlock(mJob.mTick, mJob, mJob.mBlockOffset > 0 || wasUnheard || wasInputSilent());
    if (mMustCrossfadeOutput) // the crossfade leads to the new gains, which need no ramp of their own
        mConnection->snapToTarget();

    const int inChannels = out->buffernumchannels[0];
    chooseFormat(out);
    const int channels = out->buffernumchannels[0];
    // The gains ramp from the old format to the new one, so the output needs no crossfade. The last output is
    // converted, because mixIntoOutputs() crossfades if the formats of the two outputs differ. But if the fader also
    // feeds a send, the two formats may sound different there, and the output is crossfaded.
    if (mConnection->isBetweenMatrices() && mLastOutput.mNumChannels != channels && mNumOutputs == 1)
        ZIRK_TRY(mLastOutput.convert(channels, out->speakermode == ZIRK_SPEAKERMODE_RAW));
    if (mConnection->isSilent())
    {
        skipEnvelope(length);
        return ZIRK_ERR_DSP_SILENCE;
    }
    if (mJob.mBlockOffset + length == mSystem->mDSPBlockSize)
        mLastHeardTick = mJob.mTick;
    if (length != mSystem->mDSPBlockSize || mIsFading || mConnection->isBetweenMatrices() || mMustCrossfadeOutput ||
        mConnection->outChannels(inChannels) != channels)
        return ZIRK_OK;
    // The fader changes nothing, or the graph applies its gains while it mixes the input into the next unit.
    const bool needsNoProcessing = mConnection->isUnity() || deferLevels(mConnection, mConnection->isSteady());
    return needsNoProcessing ? ZIRK_ERR_DSP_DONTPROCESS : ZIRK_OK;
}

// Applies level, matrix and envelope to one block.
ZIRK_RESULT DSPFader::perform(uint32_t length, const ZIRK_DSP_BUFFER_ARRAY &in, const ZIRK_DSP_BUFFER_ARRAY &out)
{
    const int inChannels = in.buffernumchannels[0], outChannels = out.buffernumchannels[0];
    const bool isRaw = in.speakermode == ZIRK_SPEAKERMODE_RAW || out.speakermode == ZIRK_SPEAKERMODE_RAW;
    const uint32_t firstFrame = std::min(mJob.mBlockOffset, length);
    const uint32_t heardFrames = std::min(mJob.mBlockLength, length - firstFrame);
    const float *input = in.buffers[0] + size_t(firstFrame) * inChannels;
    float *output = out.buffers[0] + size_t(firstFrame) * outChannels;

    const SystemCrit pointsLock(mSystem, CRIT_FADEPOINTS, mIsFading);
    for (uint32_t frame = 0, frames; frame < heardFrames; frame += frames)
    {
        frames = mIsFading ? updateEnvelope(frame, heardFrames - frame) : heardFrames - frame;
        ZIRK_TRY(mConnection->mix(output, input, isRaw, outChannels, inChannels, frames, true));
        input += size_t(frames) * inChannels;
        output += size_t(frames) * outChannels;
    }
    std::fill(output, out.buffers[0] + size_t(length) * outChannels, 0.0f);
    return ZIRK_OK;
}

// --- The callbacks and parameters of the unit's description.

struct DSPFader::Callbacks
{
    static DSPFader &unit(ZIRK_DSP_STATE *state) { return *static_cast<DSPFader *>(DSPI::from(state)); }

    static ZIRK_RESULT create(ZIRK_DSP_STATE *state) { return unit(state).create(); }
    static ZIRK_RESULT release(ZIRK_DSP_STATE *state)
    {
        DSPFader &self = unit(state);
        self.removeFadePoints(0, kLastWholeSample);
        if (DSPConnectionI *connection = std::exchange(self.mConnection, nullptr))
            ZIRK_TRY(self.mSystem->mConnectionPool->free(connection, true));
        return ZIRK_OK;
    }
    static ZIRK_RESULT reset(ZIRK_DSP_STATE *state)
    {
        unit(state).resetInternal(FaderReset::Ramps);
        return ZIRK_OK;
    }
    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation)
    {
        if (operation == ZIRK_DSP_PROCESS_PERFORM)
            return unit(state).perform(length, *in, *out);
        if (length)
            return unit(state).beginBlock(length, out, inputsIdle);
        unit(state).chooseFormat(out); // without a block, only the format is asked for
        return ZIRK_OK;
    }

    static ZIRK_RESULT setGain(ZIRK_DSP_STATE *state, int, float gainDb)
    {
        unit(state).mGainDB = gainDb;
        return unit(state).setMix(decibelsToLinear(gainDb));
    }
    static ZIRK_RESULT getGain(ZIRK_DSP_STATE *state, int, float *gainDb, char *text)
    {
        *gainDb = unit(state).mGainDB;
        if (text)
            ZIRK_snprintf(text, ZIRK_DSP_VALUESTR_LENGTH, "%.02f", double(*gainDb));
        return ZIRK_OK;
    }
    // Does nothing: hosts can only read the overall gain.
    static ZIRK_RESULT setOverallGain(ZIRK_DSP_STATE *, int, void *, unsigned int) { return ZIRK_OK; }
    static ZIRK_RESULT getOverallGain(ZIRK_DSP_STATE *state, int, void **data, unsigned int *length, char *text)
    {
        DSPFader &self = unit(state);
        self.mOverallGain = {decibelsToLinear(self.mGainDB), 0.0f};
        *data = &self.mOverallGain;
        *length = sizeof self.mOverallGain;
        if (text)
            *text = 0;
        return ZIRK_OK;
    }
};

static constexpr ZIRK_DSP_PARAMETER_DESC kGain = {.type = ZIRK_DSP_PARAMETER_TYPE_FLOAT,
                                                  .name = "Gain",
                                                  .label = "dB",
                                                  .description = "Gain in dB",
                                                  .floatdesc = {-80.0f, 10.0f, 0.0f}};
static constexpr ZIRK_DSP_PARAMETER_DESC kOverallGain = {.type = ZIRK_DSP_PARAMETER_TYPE_DATA,
                                                         .name = "Overall Gain",
                                                         .description = "Overall Gain",
                                                         .datadesc = {ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN}};
static constexpr ZIRK_DSP_PARAMETER_DESC *kParameters[ZIRK_DSP_FADER_NUM_PARAMETERS] = {
    const_cast<ZIRK_DSP_PARAMETER_DESC *>(&kGain), const_cast<ZIRK_DSP_PARAMETER_DESC *>(&kOverallGain)};
static_assert(ZIRK_DSP_FADER_GAIN == 0 && ZIRK_DSP_FADER_OVERALL_GAIN == 1);
static constexpr ZIRK_DSP_DESCRIPTION kDescription = {
    .sdkversion = ZIRK_DSP_SDK_VERSION,
    .name = "ZIRK Fader",
    .version = 0x00020000,
    .numinputbuffers = 1,
    .numoutputbuffers = 1,
    .create = DSPFader::Callbacks::create,
    .release = DSPFader::Callbacks::release,
    .reset = DSPFader::Callbacks::reset,
    .process = DSPFader::Callbacks::process,
    .numparameters = ZIRK_DSP_FADER_NUM_PARAMETERS,
    .paramdesc = const_cast<ZIRK_DSP_PARAMETER_DESC **>(kParameters),
    .setparameterfloat = DSPFader::Callbacks::setGain,
    .setparameterdata = DSPFader::Callbacks::setOverallGain,
    .getparameterfloat = DSPFader::Callbacks::getGain,
    .getparameterdata = DSPFader::Callbacks::getOverallGain,
};
constinit const BuiltInUnit kFaderUnit = {
    .mDescription = &kDescription,
    .mInstanceSize = sizeof(DSPFader),
    .mType = ZIRK_DSP_TYPE_FADER,
    .mConstruct = constructUnit<DSPFader>,
};

const DSPRegistration *DSPFader::getDescription()
{
    return &kFaderUnit;
}
