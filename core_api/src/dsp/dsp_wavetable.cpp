// Positions and steps are 32.32 fixed point: the frame of the sound and its fraction. Each output frame advances the
// position by one step. A block is played in segments: each of them ends where the sound ends or loops, or where the
// frames that interpolation reads no longer lie side by side in memory.
//
// A stream plays from a ring buffer that the stream thread fills. If the ring has too little data for a block, there is
// an underrun: the frames without data are silent.
#include "dsp/dsp_wavetable.h"

#include "codec/codec.h"
#include "dsp/builtin_unit.h"
#include "dsp/mix_kernels.h"
#include "dsp/resample_kernels.h"

#include <algorithm>
#include <cstring>
#include <optional>

constexpr uint32_t kUnderrunFadeFrames = 64; // length of the fades before and after an underrun of a stream

void DSPWaveTable::resetForSeek()
{
    mHasLooped = mHadUnderrun = false;
    mPositionBelowZero = 0;
}

ZIRK_RESULT DSPWaveTable::setPositionInternal(uint64_t position)
{
    resetForSeek();
    return DSPSource::setPositionInternal(position);
}

ZIRK_RESULT DSPWaveTable::setSound(SoundData *sound)
{
    {
        std::optional<SystemCrit> queue;
        if (mSystem) // the mixer may still be executing a seek for the last sound, which sets the same fields
            queue.emplace(mSystem, CRIT_DSP_QUEUE);
        resetForSeek();
    }
    return DSPSource::setSound(sound);
}

// Where the sound ends or loops after a given play position, and which frames interpolation reads there. All values are
// in frames.
struct DSPWaveTable::SoundLimits
{
    int64_t length = 0;    // length of the sound
    int64_t start = 0;     // where the sound ends or loops when it plays backwards
    int64_t end = 0;       // where the sound ends or loops when it plays forwards
    int64_t loopStart = 0; // start of the loop that contains the position, or that the position will reach
    int64_t loopEnd = 0;
    bool loops = false;             // true: the sound loops at `start` or `end`; false: it ends there
    bool entersLoopAtStart = false; // plays backwards, and goes on in the loop when it has passed its first frame
    bool bidirectional = false;
    bool backwards = false;
    bool wrapsBefore = false; // before the first frame of the loop, interpolation reads frames from the loop's end
    bool wrapsAfter = false;  // after the last frame of the loop, interpolation reads frames from the loop's start
    // Only for the ring of a stream that has ended: interpolation reads no frames outside these limits. It must not mix
    // the end of the sound with the silence after it, since splines would overshoot there.
    int64_t ringStart = INT64_MIN;
    int64_t ringEnd = INT64_MAX; // the frame after the stream's last one
    // For how many frames the last frame is repeated after the end, as 32.32: see DSPSource::lastFrameRepeatLength.
    int64_t lastFrameRepeatLength = 0;

    // The first frame after the sound. At positions between the last frame and this one, the last frame is repeated. So
    // the next sound follows without a gap at every playback rate.
    int64_t silenceStart() const { return std::min(wrapsAfter ? INT64_MAX : length, ringEnd); }
    // When playing backwards: the position at which the sound ends or loops, as 32.32. A sound that plays backwards
    // ends with its first frame and repeats this frame, just as a sound that plays forwards repeats its last frame.
    int64_t lowestPosition() const
    {
        return loops || start ? start * kOneFrame : 1 - kOneFrame - lastFrameRepeatLength;
    }
    // When playing forwards: the position at which the sound ends or loops, as 32.32; INT64_MAX while the length is
    // unknown.
    int64_t highestPosition() const
    {
        const int64_t soundEnd =
            silenceStart() >= INT32_MAX ? INT64_MAX : silenceStart() * kOneFrame + lastFrameRepeatLength;
        return loops ? std::min(end * kOneFrame, soundEnd) : soundEnd;
    }
    // Returns the frame that interpolation reads for `frame`, which may lie outside the sound or loop. Before the start
    // of the sound, this is the first frame. After the end, it is the last frame. If interpolation read silence there,
    // splines would overshoot where one sound follows another.
    int64_t frameToRead(int64_t frame) const
    {
        frame = std::max(std::min(frame, silenceStart() - 1), ringStart);
        const int64_t loopLength = loopEnd - loopStart;
        if (wrapsAfter && frame >= loopEnd)
            return bidirectional ? std::max(2 * loopEnd - 1 - frame, loopStart)
                                 : loopStart + (frame - loopEnd) % loopLength;
        if (wrapsBefore && frame < loopStart)
            return bidirectional ? std::min(2 * loopStart - frame, loopEnd - 1)
                                 : loopEnd - 1 - (loopStart - 1 - frame) % loopLength;
        return std::max<int64_t>(frame, 0);
    }
};

// Returns the limits that apply when the sound continues from `position`.
[[gnu::hot]] DSPWaveTable::SoundLimits DSPWaveTable::findLimits(int64_t position, int64_t lastFrameRepeatLength) const
{
    const bool backwards = mDirection;
    // For a stream of unknown length, this is INT32_MAX.
    const int64_t length = std::min<uint32_t>(mSound->mLength, INT32_MAX);
    const LoopPoints loop = mLoopPoints;
    SoundLimits limits = {.length = length,
                          .end = length,
                          .loopStart = loop.start,
                          .backwards = backwards,
                          .lastFrameRepeatLength = lastFrameRepeatLength};
    if (const uint32_t end = mSound->mRingEnd; end != SoundData::kNoEnd)
    {
        limits.ringEnd = end * kOneFrame + lastFrameRepeatLength > position ? end : end + length;
        limits.ringStart = limits.ringEnd - length;
    }
    limits.loopEnd = std::min(limits.loopStart + loop.length, length);
    if (limits.loopStart >= limits.loopEnd)
        return limits;

    const bool isBeforeLoop = position < limits.loopStart * kOneFrame;
    const bool isAfterLoop = position > limits.loopEnd * kOneFrame;
    limits.bidirectional = mMode & ZIRK_LOOP_BIDIRECTIONAL;
    // Does interpolation wrap at the loop point behind the play position, and at the loop point towards which the
    // position moves?
    bool &wrapsBehind = backwards ? limits.wrapsAfter : limits.wrapsBefore;
    bool &wrapsAhead = backwards ? limits.wrapsBefore : limits.wrapsAfter;
    wrapsBehind = mHasLooped && !isBeforeLoop && !isAfterLoop;
    if (!hasLoop(ZIRK_LOOP_NORMAL | ZIRK_LOOP_BIDIRECTIONAL))
        return limits;
    if (backwards && isBeforeLoop)
    {
        limits.entersLoopAtStart = true;
        return limits;
    }
    if (backwards && isAfterLoop) // first plays down to the end of the loop
    {
        limits.start = limits.loopEnd;
        return limits;
    }
    limits.start = limits.loopStart;
    limits.end = limits.loopEnd;
    limits.loops = true;
    wrapsAhead = true;
    return limits;
}

// Renders up to the end or loop point of `limits`, or up to the next place where interpolation needs copied frames.
// Returns the number of output frames.
[[gnu::hot]] uint32_t DSPWaveTable::playSegment(float *out, uint32_t frames, int64_t *position, uint64_t step,
                                                const SoundLimits &limits) const
{
    const bool backwards = mDirection;
    const uint64_t signedStep = backwards ? -step : step;
    // Returns after how many output frames the position leaves the range from `rangeStart` to `rangeEnd`.
    const auto framesUntilOutside = [&](int64_t rangeStart, int64_t rangeEnd)
    {
        const int64_t distance = backwards ? *position - std::max(rangeStart * kOneFrame, limits.lowestPosition()) + 1
                                           : std::min(rangeEnd * kOneFrame, limits.highestPosition()) - *position;
        return uint32_t(std::min<uint64_t>(frames, framesToCover(distance, step)));
    };
    if (!out)
    {
        const uint32_t count = framesUntilOutside(INT32_MIN, INT32_MAX);
        *position += int64_t(count * signedStep);
        return count;
    }
    const Resampling resampling = chooseResampling(mResamplerMethod, uint64_t(*position), signedStep);
    const int64_t positionFrame = *position >> 32; // the position without its fraction

    // For positions in this range, all frames that interpolation reads lie side by side in the sample.
    int64_t rangeStart =
        std::max(limits.wrapsBefore ? limits.loopStart : 0, limits.ringStart) + resampling.framesBefore;
    int64_t rangeEnd =
        std::min(limits.wrapsAfter ? limits.loopEnd : limits.length, limits.silenceStart()) - resampling.framesAfter;
    const void *source = mSound->mData;
    int64_t firstSourceFrame = 0; // number of the frame to which `source` points

    // Near loop points and ends, the frames that interpolation reads do not lie side by side. They are first copied to
    // a small buffer.
    constexpr int kCopiedFrames = 8;
    alignas(16) uint8_t copies[kCopiedFrames * ZIRK_MAX_CHANNEL_WIDTH * sizeof(float)];
    if (positionFrame < rangeStart || positionFrame >= rangeEnd)
    {
        firstSourceFrame = backwards ? positionFrame + resampling.framesAfter + 1 - kCopiedFrames
                                     : positionFrame - resampling.framesBefore;
        rangeStart = firstSourceFrame + resampling.framesBefore;
        rangeEnd = firstSourceFrame + kCopiedFrames - resampling.framesAfter;
        source = copies;
        const size_t frameBytes = bytesPerSample(mSound->mFormat) * mSound->mChannels;
        for (int i = 0; i < kCopiedFrames; ++i)
        {
            const int64_t frame = limits.frameToRead(firstSourceFrame + i);
            std::memcpy(copies + i * frameBytes, static_cast<const uint8_t *>(mSound->mData) + frame * frameBytes,
                        frameBytes);
        }
    }

    const uint32_t count = framesUntilOutside(rangeStart, rangeEnd);
    uint64_t relativePosition = uint64_t(*position - firstSourceFrame * kOneFrame);
    resampling.run(out, count, source, mSound->mFormat, &relativePosition, signedStep, mSound->mChannels);
    *position = int64_t(relativePosition) + firstSourceFrame * kOneFrame;
    return count;
}

// Called when `position` has passed the end of the loop. Returns the position in the loop at which playback continues.
// In a bidirectional loop, also reverses the direction.
int64_t DSPWaveTable::loopBack(const SoundLimits &limits, int64_t position)
{
    bool isBackwards = mDirection;
    position = continueInLoop(position, limits.loopStart * kOneFrame, limits.loopEnd * kOneFrame, limits.bidirectional,
                              isBackwards);
    mHasLooped = true;
    if (limits.bidirectional)
        mDirection = isBackwards;
    else if (mLoopCount > 0)
        mLoopCount = mLoopCount - 1;
    return position;
}

// Returns the number of output frames for which a stream's ring has data. If the ring is less than half full, the
// stream thread is late, so another thread is woken to fill it.
[[gnu::hot]] uint64_t DSPWaveTable::outputFramesInRing(uint64_t step) const
{
    const uint64_t filledTo = mSound->mFilledTo.load(std::memory_order_acquire);
    if (filledTo == UINT64_MAX)
        return UINT64_MAX;
    const uint64_t length = mSound->mLength, position = mPosition;
    const int64_t framesPlayed = int64_t(mLoopsPlayed.load(std::memory_order_relaxed) * length + frameOf(position));
    const int64_t framesAhead = std::clamp<int64_t>(int64_t(filledTo) - framesPlayed, 0, int64_t(length));
    if (framesAhead < int64_t(length / 2))
        mSystem->mStreamsRunLow.signal();
    if (mHadUnderrun && framesAhead < mSound->mFramesToResume)
        return 0;
    const int interpolationFrames = chooseResampling(mResamplerMethod, position, step).framesAfter;
    return framesToCover((framesAhead - interpolationFrames) * kOneFrame - int64_t(uint32_t(position)), step);
}

// Mutes the frames that are missing because of an underrun, fades out before them and fades in after them. Called in a
// block with an underrun, in which the stream had data for the first `framesWithData` frames only, and in the first
// block after the underrun.
void DSPWaveTable::muteUnderrun(float *out, uint32_t frames, uint32_t framesWithData)
{
    const uint32_t channels = uint32_t(mSound->mChannels), fadeFrames = std::min(frames, kUnderrunFadeFrames);
    const bool hadUnderrunBefore = std::exchange(mHadUnderrun, framesWithData < frames);
    // Too few frames for a fade-out: the last block's waveform is continued and fades out instead.
    const bool isTooShortToFade = framesWithData < fadeFrames;
    if (isTooShortToFade)
        framesWithData = 0;
    std::fill(out + framesWithData * channels, out + frames * channels, 0.0f);
    if (isTooShortToFade && !hadUnderrunBefore && mLastOutput.mTick == mJob.mPreviousTick &&
        mLastOutput.mNumChannels == int(channels))
        mLastOutput.fadeOut(out, frames);
    for (uint32_t i = 0; i < fadeFrames && framesWithData; ++i)
        for (uint32_t c = 0; c < channels; ++c)
        {
            if (hadUnderrunBefore)
                out[i * channels + c] *= float(i) / float(fadeFrames);
            if (mHadUnderrun)
                out[(framesWithData - 1 - i) * channels + c] *= float(i) / float(fadeFrames);
        }
}

[[gnu::hot]] ZIRK_RESULT DSPWaveTable::perform(float *out, uint32_t frames)
{
    ZIRK_REQUIRE(mSound, ZIRK_ERR_BAD_ARGUMENT);
    // Synchronises with the thread that writes a stream's samples.
    mSound->mDataWriteCount.load(std::memory_order_acquire);
    applyLoopCount();
    const uint64_t step = this->step(mJob.mClockIncrement);
    // The number of output frames for which there is data: fewer than `frames` only in an underrun.
    uint32_t framesWithData = uint32_t(std::min<uint64_t>(frames, out ? outputFramesInRing(step) : UINT64_MAX));
    const bool waitsForData = framesWithData < frames && mSound->mFramesToResume;
    // The available frames are too few for a fade. They are played later, when the ring has more data.
    if (waitsForData && framesWithData < kUnderrunFadeFrames)
        framesWithData = 0;
    int64_t position = int64_t(uint64_t(mPosition)) + mPositionBelowZero;
    uint32_t framesAfterEnd = play(out, framesWithData, &position, step);
    if (framesWithData < frames && !waitsForData) // advances the position over the frames without data
        framesAfterEnd = play(nullptr, frames - framesWithData, &position, step);

    const uint64_t end = positionOf(mSound->mLength);
    // A sound that plays backwards may end exactly at the end of the block. Then framesAfterEnd is 0.
    if (framesAfterEnd > 0 || position <= -kOneFrame - lastFrameRepeatLength(step))
    {
        if (out)
            std::fill_n(out + (frames - framesAfterEnd) * uint32_t(mSound->mChannels),
                        framesAfterEnd * uint32_t(mSound->mChannels), 0.0f);
        mPosition = end;
        markFreeAfterBlock();
    }
    if (!out)
        return ZIRK_OK;
    if (mSystem) // the voices of music modules have no system; they have at most two channels
        ZIRK_TRY(remapChannelOrder(out, int(frames), mSound->mChannels,
                                   mSystem->channelOrder(uint32_t(mSound->mChannelOrder))));
    if (framesWithData < frames || mHadUnderrun)
        muteUnderrun(out, frames, framesWithData);
    return ZIRK_OK;
}

// Plays `frames` frames from `*playPosition` on, and loops as often as necessary. Returns how many of these frames are
// after the end of the sound, and were not written. If `out` is null, only advances the position.
[[gnu::hot]] uint32_t DSPWaveTable::play(float *out, uint32_t frames, int64_t *playPosition, uint64_t step)
{
    const uint32_t framesToPlay = frames;
    int64_t position = *playPosition;
    uint32_t loopsPlayed = 0;
    while (frames > 0 && (mSound->mData || !out))
    {
        const SoundLimits limits = findLimits(position, lastFrameRepeatLength(step));
        // Becomes false when the position has left the loop.
        mHasLooped = mDirection ? limits.wrapsAfter : limits.wrapsBefore;
        const auto isWithinLimits = [&]
        {
            return mDirection ? position >= limits.lowestPosition()
                              : position < (limits.loops ? limits.end * kOneFrame : limits.highestPosition());
        };
        if (!out && limits.loops && !limits.bidirectional && mLoopCount < 0 && isWithinLimits())
        {
            // Without an output, nothing must be rendered. So the position skips all rounds of the endless loop, and
            // loopBack() then moves it back into the loop.
            position += (mDirection ? -1 : 1) * int64_t(frames * step);
            frames = 0;
        }
        else if (isWithinLimits())
        {
            const uint32_t framesRendered = playSegment(out, frames, &position, step, limits);
            out = out ? out + framesRendered * uint32_t(mSound->mChannels) : nullptr;
            frames -= framesRendered;
        }
        if (isWithinLimits())
            continue;
        if (limits.loops || limits.entersLoopAtStart)
        {
            position = loopBack(limits, position);
            ++loopsPlayed;
        }
        else if (!limits.start) // otherwise the sound plays backwards and has just reached its loop
            break;
    }
    *playPosition = position;
    mDistancePlayed = mDistancePlayed + (framesToPlay - frames) * step;
    mPositionBelowZero = std::min<int64_t>(position, 0);
    mPosition.store(std::min(uint64_t(position - mPositionBelowZero), positionOf(mSound->mLength)),
                    std::memory_order_release);
    if (loopsPlayed)
        mLoopsPlayed.fetch_add(loopsPlayed, std::memory_order_release);
    return frames;
}

ZIRK_RESULT DSPWaveTable::query(uint32_t length, ZIRK_DSP_BUFFER_ARRAY *out)
{
    if (out && mSound)
    {
        out->buffernumchannels[0] = mSound->mChannels;
        if (const ZIRK_SPEAKERMODE mode = speakerModeFromChannels(mSound->mChannels); mode != ZIRK_SPEAKERMODE_RAW)
            out->speakermode = mode;
    }
    if (isAvailable())
        return ZIRK_ERR_DSP_SILENCE;
    if (stopIfEndReached(length))
        return ZIRK_ERR_DSP_SILENCE;
    return ZIRK_OK;
}

[[gnu::hot]] ZIRK_RESULT DSPWaveTable::process(ZIRK_DSP_STATE *state, unsigned int length,
                                               const ZIRK_DSP_BUFFER_ARRAY *, ZIRK_DSP_BUFFER_ARRAY *out, bool,
                                               ZIRK_DSP_PROCESS_OPERATION operation)
{
    DSPWaveTable &unit = *static_cast<DSPWaveTable *>(DSPI::from(state));
    return operation == ZIRK_DSP_PROCESS_QUERY ? unit.query(length, out) : unit.perform(out->buffers[0], length);
}

const DSPRegistration *DSPWaveTable::getDescription()
{
    static constexpr ZIRK_DSP_DESCRIPTION description = {
        .sdkversion = ZIRK_DSP_SDK_VERSION,
        .name = "ZIRK WaveTable Unit",
        .version = 0x00020000,
        .numoutputbuffers = 1,
        .create = [](ZIRK_DSP_STATE *state) { return static_cast<DSPWaveTable *>(DSPI::from(state))->initSource(); },
        .process = process,
    };
    static constexpr DSPRegistration registration = {
        .mDescription = &description,
        .mInstanceSize = sizeof(DSPWaveTable),
        .mType = DSP_TYPE_WAVETABLE,
        .mConstruct = constructUnit<DSPWaveTable>,
    };
    return &registration;
}
