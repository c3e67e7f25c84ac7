#include "dsp/dsp_wavetable.h"

#include "codec/codec.h"
#include "dsp/builtin_unit.h"
#include "dsp/mix_kernels.h"
#include "dsp/resample_kernels.h"

#include <algorithm>
#include <cstring>
#include <optional>

constexpr uint32_t kEdgeFrames = 64; // length of the fades where a stream's data runs out and comes again

void DSPWaveTable::forgetTheWay()
{
    mCameRound = mRanDry = false;
    mBeforeStart = 0;
}

ZIRK_RESULT DSPWaveTable::setPositionInternal(uint64_t position)
{
    forgetTheWay();
    return DSPSource::setPositionInternal(position);
}

ZIRK_RESULT DSPWaveTable::setSound(SoundData *sound)
{
    {
        std::optional<SystemCrit> queue;
        if (mSystem) // the mixer may still be executing a seek that was meant for the unit's last sound
            queue.emplace(mSystem, CRIT_DSP_QUEUE);
        forgetTheWay();
    }
    return DSPSource::setSound(sound);
}

// How the sound continues from a position: where it ends or loops, and which frames interpolation reads there. In
// frames.
struct DSPWaveTable::Track
{
    int64_t length = 0;    // of the sound
    int64_t start = 0;     // where it ends or loops when it plays backwards
    int64_t end = 0;       // where it ends or loops when it plays forwards
    int64_t loopStart = 0; // of the loop that the position is in or comes to
    int64_t loopEnd = 0;
    bool loops = false;
    bool bidirectional = false;
    bool backwards = false;
    bool ringBefore = false; // before the loop's first frame, interpolation reads the other end of the loop
    bool ringBehind = false; // after the loop's last frame, interpolation reads the other end, too
    // Limits for interpolation in the ring of a stream that has ended: the sound and the silence after it are kept
    // apart, since splines would ring into the silence.
    int64_t ringStart = INT64_MIN;
    int64_t ringEnd = INT64_MAX; // the frame after the stream's last one
    int64_t hold = 0;            // how much longer the last frame is held, as 32.32; see DSPSource::hold

    // The first frame after the sound. The last frame is held up to there, so that the next sound joins without a gap
    // at every playback rate.
    int64_t silence() const { return std::min(ringBehind ? INT64_MAX : length, ringEnd); }
    // The lowest position that is played, as 32.32. A sound that plays backwards and ends here holds its first frame in
    // the same way.
    int64_t lowest() const { return loops || start ? start * kOneFrame : 1 - kOneFrame - hold; }
    // The position at which the sound ends or loops forwards, as 32.32; INT64_MAX while the length is unknown.
    int64_t highest() const
    {
        const int64_t last = silence() >= INT32_MAX ? INT64_MAX : silence() * kOneFrame + hold;
        return loops ? std::min(end * kOneFrame, last) : last;
    }
    // The frame that interpolation reads in place of `frame`. Before the start that is the first frame, after the end
    // the last one. If silence were read there, splines would ring where two sounds join.
    int64_t heard(int64_t frame) const
    {
        frame = std::max(std::min(frame, silence() - 1), ringStart);
        const int64_t loopLength = loopEnd - loopStart;
        if (ringBehind && frame >= loopEnd)
            return bidirectional ? std::max(2 * loopEnd - 1 - frame, loopStart)
                                 : loopStart + (frame - loopEnd) % loopLength;
        if (ringBefore && frame < loopStart)
            return bidirectional ? std::min(2 * loopStart - frame, loopEnd - 1)
                                 : loopEnd - 1 - (loopStart - 1 - frame) % loopLength;
        return std::max<int64_t>(frame, 0);
    }
};

[[gnu::hot]] DSPWaveTable::Track DSPWaveTable::track(int64_t position, int64_t hold) const
{
    const bool backwards = mDirection;
    const int64_t length = std::min<uint32_t>(mSound->mLength, INT32_MAX); // the length of a stream may be unknown
    const LoopPoints loop = mLoopPoints;
    Track track = {.length = length, .end = length, .loopStart = loop.start, .backwards = backwards, .hold = hold};
    if (const uint32_t end = mSound->mRingEnd; end != SoundData::kNoEnd)
    {
        track.ringEnd = end * kOneFrame + hold > position ? end : end + length;
        track.ringStart = track.ringEnd - length;
    }
    track.loopEnd = std::min(track.loopStart + loop.length, length);
    if (track.loopStart >= track.loopEnd)
        return track;

    const bool before = position < track.loopStart * kOneFrame;
    const bool behind = position > track.loopEnd * kOneFrame;
    track.bidirectional = mMode & ZIRK_LOOP_BIDIRECTIONAL;
    // `past` is the side of the loop from which the position comes, `future` the one to which it moves.
    bool &past = backwards ? track.ringBehind : track.ringBefore;
    bool &future = backwards ? track.ringBefore : track.ringBehind;
    past = mCameRound && !before && !behind;
    if (!hasLoop(ZIRK_LOOP_NORMAL | ZIRK_LOOP_BIDIRECTIONAL) || (backwards && before))
        return track;
    if (backwards && behind) // plays down to the loop's end first
    {
        track.start = track.loopEnd;
        return track;
    }
    track.start = track.loopStart;
    track.end = track.loopEnd;
    track.loops = true;
    future = true;
    return track;
}

// Plays up to the end of the track, or of the part that can be read at once. Returns the number of output frames.
[[gnu::hot]] uint32_t DSPWaveTable::pass(float *out, uint32_t frames, int64_t *position, uint64_t step,
                                         const Track &track) const
{
    const bool backwards = mDirection;
    const uint64_t signedStep = backwards ? -step : step;
    const auto framesTo = [&](int64_t first, int64_t end)
    {
        const int64_t distance = backwards ? *position - std::max(first * kOneFrame, track.lowest()) + 1
                                           : std::min(end * kOneFrame, track.highest()) - *position;
        return uint32_t(std::min<uint64_t>(frames, framesToCover(distance, step)));
    };
    if (!out)
    {
        const uint32_t count = framesTo(INT32_MIN, INT32_MAX);
        *position += int64_t(count * signedStep);
        return count;
    }
    const Resampling resampling = chooseResampling(mResamplerMethod, uint64_t(*position), signedStep);
    const int64_t at = *position >> 32; // rounded down

    // The range of frames whose neighbours interpolation can read straight from the sample.
    int64_t first = std::max(track.ringBefore ? track.loopStart : 0, track.ringStart) + resampling.before;
    int64_t end = std::min(track.ringBehind ? track.loopEnd : track.length, track.silence()) - resampling.after;
    const void *source = mSound->mData;
    int64_t base = 0; // the frame at `source`

    // Near loop points and ends, the neighbours do not lie side by side in memory. They are copied to a small buffer
    // first.
    constexpr int kGathered = 8;
    alignas(16) uint8_t gathered[kGathered * ZIRK_MAX_CHANNEL_WIDTH * sizeof(float)];
    if (at < first || at >= end)
    {
        base = backwards ? at + resampling.after + 1 - kGathered : at - resampling.before;
        first = base + resampling.before;
        end = base + kGathered - resampling.after;
        source = gathered;
        const size_t frameBytes = bytesPerSample(mSound->mFormat) * mSound->mChannels;
        for (int i = 0; i < kGathered; ++i)
        {
            const int64_t frame = track.heard(base + i);
            std::memcpy(gathered + i * frameBytes, static_cast<const uint8_t *>(mSound->mData) + frame * frameBytes,
                        frameBytes);
        }
    }

    const uint32_t count = framesTo(first, end);
    uint64_t local = uint64_t(*position - base * kOneFrame);
    resampling.run(out, count, source, mSound->mFormat, &local, signedStep, mSound->mChannels);
    *position = int64_t(local) + base * kOneFrame;
    return count;
}

int64_t DSPWaveTable::turnRound(const Track &track, int64_t position)
{
    const int64_t start = track.start * kOneFrame, end = track.end * kOneFrame;
    mCameRound = true;
    if (track.bidirectional)
    {
        const int64_t mirror = mDirection ? start : end;
        mDirection = !mDirection;
        return std::clamp(2 * mirror - position, start, end);
    }
    if (mLoopCount > 0)
        mLoopCount = mLoopCount - 1;
    const int64_t offset = (position - start) % (end - start);
    return offset < 0 ? end + offset : start + offset;
}

// For how many output frames the data in a stream's ring is enough. When the ring is less than half full, the stream
// thread must be late: another thread is woken to fill it.
[[gnu::hot]] uint64_t DSPWaveTable::framesInRing(uint64_t step) const
{
    const uint64_t filledTo = mSound->mFilledTo.load(std::memory_order_acquire);
    if (filledTo == UINT64_MAX)
        return UINT64_MAX;
    const uint64_t length = mSound->mLength, position = mPosition;
    const int64_t here = int64_t(mTurns.load(std::memory_order_relaxed) * length + frameOf(position));
    const int64_t ahead = std::clamp<int64_t>(int64_t(filledTo) - here, 0, int64_t(length));
    if (ahead < int64_t(length / 2))
        mSystem->mStreamsRunLow.signal();
    const int neighbours = chooseResampling(mResamplerMethod, position, step).after;
    return framesToCover((ahead - neighbours) * kOneFrame - int64_t(uint32_t(position)), step);
}

// Called when a stream has delivered only the first `heard` frames of this block, or continues after such a gap. Mutes
// the missing frames and fades the edges.
void DSPWaveTable::muteRest(float *out, uint32_t frames, uint32_t heard)
{
    const uint32_t channels = uint32_t(mSound->mChannels), edge = std::min(frames, kEdgeFrames);
    const bool wasDry = std::exchange(mRanDry, heard < frames);
    const bool isBroken = heard < edge; // too few for a fade-out: the end of the last block fades out instead
    if (isBroken)
        heard = 0;
    std::fill(out + heard * channels, out + frames * channels, 0.0f);
    if (isBroken && !wasDry && mLastOutput.mTick == mJob.mTickBefore && mLastOutput.mNumChannels == int(channels))
        mLastOutput.fadeOut(out, frames);
    for (uint32_t i = 0; i < edge && heard; ++i)
        for (uint32_t c = 0; c < channels; ++c)
        {
            if (wasDry)
                out[i * channels + c] *= float(i) / float(edge);
            if (mRanDry)
                out[(heard - 1 - i) * channels + c] *= float(i) / float(edge);
        }
}

[[gnu::hot]] ZIRK_RESULT DSPWaveTable::perform(float *out, uint32_t frames)
{
    ZIRK_REQUIRE(mSound, ZIRK_ERR_BAD_ARGUMENT);
    mSound->mRefills.load(std::memory_order_acquire); // a stream's samples are written on another thread
    adoptLoopCount();
    const uint64_t step = this->step(mJob.mClockIncrement);
    uint32_t heard = uint32_t(std::min<uint64_t>(frames, out ? framesInRing(step) : UINT64_MAX));
    const bool waits = heard < frames && mSound->mWaitsForData;
    if (waits && heard < kEdgeFrames) // too few for a fade: they are played once more data has come
        heard = 0;
    int64_t position = int64_t(uint64_t(mPosition)) + mBeforeStart;
    uint32_t left = play(out, heard, &position, step);
    if (heard < frames && !waits)
        left = play(nullptr, frames - heard, &position, step);

    const uint64_t end = positionOf(mSound->mLength);
    if (left > 0 || position <= -kOneFrame - hold(step)) // backwards, a sound may end exactly with the block
    {
        if (out)
            std::fill_n(out + (frames - left) * uint32_t(mSound->mChannels), left * uint32_t(mSound->mChannels), 0.0f);
        mPosition = end;
        freeAfterBlock();
    }
    if (!out)
        return ZIRK_OK;
    if (mSystem) // the voices of music modules have no system, and at most two channels
        ZIRK_TRY(remapChannelOrder(out, int(frames), mSound->mChannels,
                                   mSystem->channelOrder(uint32_t(mSound->mChannelOrder))));
    if (heard < frames || mRanDry)
        muteRest(out, frames, heard);
    return ZIRK_OK;
}

// Plays `frames` frames through all loops, and returns how many are missing because the sound has ended. A null `out`
// only moves the position.
[[gnu::hot]] uint32_t DSPWaveTable::play(float *out, uint32_t frames, int64_t *place, uint64_t step)
{
    int64_t position = *place;
    uint32_t turns = 0;
    while (frames > 0 && (mSound->mData || !out))
    {
        const Track now = track(position, hold(step));
        mCameRound = mDirection ? now.ringBehind : now.ringBefore; // false again once the position has left the loop
        const auto isInside = [&] {
            return mDirection ? position >= now.lowest() : position < (now.loops ? now.end * kOneFrame : now.highest());
        };
        if (!out && now.loops && !now.bidirectional && mLoopCount < 0 && isInside())
        {
            position += (mDirection ? -1 : 1) * int64_t(frames * step); // nothing to render: all passes at once
            frames = 0;
        }
        else if (isInside())
        {
            const uint32_t made = pass(out, frames, &position, step, now);
            out = out ? out + made * uint32_t(mSound->mChannels) : nullptr;
            frames -= made;
        }
        if (isInside())
            continue;
        if (now.loops)
        {
            position = turnRound(now, position);
            ++turns;
        }
        else if (!now.start) // else it plays backwards and has just reached its loop
            break;
    }
    *place = position;
    mBeforeStart = std::min<int64_t>(position, 0);
    mPosition.store(std::min(uint64_t(position - mBeforeStart), positionOf(mSound->mLength)),
                    std::memory_order_release);
    if (turns)
        mTurns.fetch_add(turns, std::memory_order_release);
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
    if (stopIfDue(length))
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
