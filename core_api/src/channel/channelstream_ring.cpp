// How the ring buffer of a stream is kept filled. In normal playback the stream thread replaces the samples that were
// played, block by block. mRingState says whether the ring holds the samples that must be played next:
//
//     Valid           -> Underrun  the file had no data in time, and silence is heard
//     Valid, Underrun -> Stale     the host sets another loop, or a seek fails and leaves the codec elsewhere
//     Underrun, Stale -> Valid     the ring is filled again from the present position of the voice
//     all             -> Off       the system's update makes the voice virtual: nothing is decoded
//     Off             -> Stale     the update wants the voice real again, which must wait until the ring is refilled
//     Off             -> Valid     the same after a short time: the ring still holds the samples that follow
//
// After an underrun, or when it is stale, the ring is refilled by the stream thread on its next round, or by a
// background thread if the stream is non-blocking. The host's own thread refills it after it has changed the loop of a
// blocking stream, and when the mixer runs on that thread.
#include "channel/channelstream.h"

#include "channel/channeli.h"
#include "file/file.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/stream.h"

#include <algorithm>

constexpr uint32_t kReserveRounds = 3; // rounds of the stream thread for which the ring must last
constexpr uint32_t kShortRingMs = 150;

// --- The position.

// The present place of the ring voice in the ring. The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::measureRingPlace(const Stream &stream, uint64_t *place) const
{
    const uint64_t turns = mRingVoice->getTurns(); // read before the position: see DSPSource::mTurns
    uint64_t position = 0;
    ZIRK_TRY(mRingVoice->getPosition(&position));
    *place = turns * stream.mRing->mLength + frameOf(position);
    if (*place < mRingPlace) // the voice has wrapped round in the ring, after its turns were read
        *place += stream.mRing->mLength;
    return ZIRK_OK;
}

// The position when last measured. The caller holds CRIT_STREAM_CHANNEL.
StreamPlace ChannelStream::lastPosition() const
{
    return {mRingPlace, frameOf(mPosition), {(mMode & ZIRK_LOOP_NORMAL) != 0, mLoopPoints, mLoopCount}};
}

// The position in the stream when the ring voice is at a place in the ring. On an underrun, a stream that waits for
// data stands still; the position of others keeps moving.
StreamPlace ChannelStream::positionAt(const Stream &stream, uint64_t inRing) const
{
    if (waitsForData(stream))
        inRing = std::clamp(inRing, mRingPlace, std::max<uint64_t>(mRingPlace, stream.mRing->mFilledTo));
    StreamPlace from = lastPosition();
    from.inRing = std::max(mRingPlace, mZeroPositionUntil);
    return from.movedTo(std::max(inRing, from.inRing), stream.mLength);
}

bool ChannelStream::waitsForData(const Stream &stream) const
{
    return stream.waitsOnUnderrun() && (mRingState != RingState::Off || !stream.canSeek());
}

// Measures the position and stores it, with the remaining loops. The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::updatePosition(const Stream &stream)
{
    uint64_t inRing = 0;
    ZIRK_TRY(measureRingPlace(stream, &inRing));
    const StreamPlace now = positionAt(stream, inRing);
    mPosition = positionOf(now.frame);
    mLoopCount = now.loop.count;
    mRingPlace = inRing;
    return ZIRK_OK;
}

// Called before a change of the loop: updates the position with the old loop, in which the voice has played until now.
// The voice may have reached its end there, and the stream thread has not noticed yet.
ZIRK_RESULT ChannelStream::updateProgress()
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    Stream &stream = *this->stream();
    if (!has(kVoicePlaying) || mWaitReason == WaitReason::Seek || mFitsIntoRing)
        return ZIRK_OK;
    ZIRK_TRY(updatePosition(stream));
    bool playing = false; // false if a planned end has passed while the stream thread was waiting for the file
    ZIRK_TRY(mRingVoice->isPlaying(&playing));
    return !playing || hasReachedEnd(stream) ? endPlay() : ZIRK_OK;
}

// --- What the ring holds.

// Called when the ring is full. The next sample to be played is at `place` in the ring, and at `position` in the
// stream. The caller holds CRIT_STREAM_CHANNEL.
void ChannelStream::restartRing(const Stream &stream, uint64_t place, uint32_t position)
{
    mRingPlace = place;
    mPosition = positionOf(position);
    mZeroPositionUntil = 0;
    stream.mRing->mFilledTo = place + stream.mRing->mLength;
    if (mRingState == RingState::Underrun)
        mRingState = RingState::Valid;
}

// Only changes to a worse state, because the refill that a worse state needs also repairs the better ones. The callers
// hold CRIT_STREAM_CHANNEL.
void ChannelStream::degradeRing(RingState state)
{
    if (state > mRingState)
        mRingState = state;
}

void ChannelStream::markRingValid()
{
    if (mRingState != RingState::Off)
        mRingState = RingState::Valid;
}

// The frame of the stream up to which the ring is filled, if the stream neither loops nor ends before it.
uint64_t ChannelStream::ringEndFrame(const Stream &stream, uint32_t position) const
{
    const uint64_t filledTo = stream.mRing->mFilledTo;
    return position + filledTo - std::min(std::max(mRingPlace, mZeroPositionUntil), filledTo);
}

// The number of frames in the ring that come after `position`; 0 if the stream loops or ends among them.
uint32_t ChannelStream::framesAhead(const Stream &stream, uint32_t position) const
{
    const uint64_t filledTo = stream.mRing->mFilledTo, ahead = filledTo - std::min(mRingPlace, filledTo);
    const uint64_t read = ringEndFrame(stream, position);
    const Loop loop = lastPosition().loop;
    const bool follows = stream.mPosition == read && ahead <= stream.mContiguousSamples &&
                         !stream.hasFlag(SOUND_ENDED) && (!loop.willLoop() || read <= loop.points.end());
    return follows ? uint32_t(ahead) : 0;
}

bool ChannelStream::hasHalfRingAhead(const Stream &stream, uint32_t position) const
{
    return framesAhead(stream, position) >= stream.mRing->mLength / 2;
}

// Does the ring still hold enough of what follows? It does after a pause, or a short time as a virtual voice. The
// caller holds CRIT_STREAM_CHANNEL, and no refill is in progress.
bool ChannelStream::isRingStillValid(const Stream &stream)
{
    return updatePosition(stream) == ZIRK_OK && stream.mLoopsLeft == mLoopCount &&
           hasHalfRingAhead(stream, frameOf(mPosition));
}

// --- Real and virtual.

bool ChannelStream::isVirtual() const
{
    return mRingVoice && mRingVoice->has(kVoiceVirtual);
}

// Nothing is decoded while the voice is virtual. Before it becomes real again, the stream thread or a background thread
// refills the ring.
ZIRK_RESULT ChannelStream::setVirtual(bool wanted)
{
    ZIRK_REQUIRE(mRingVoice, ZIRK_ERR_BAD_HANDLE);
    Stream &stream = *this->stream();
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!wanted && mRingState == RingState::Off)
    {
        mRingState = RingState::Valid;
        if (!mFitsIntoRing && stream.hasFlag(SOUND_NEEDS_SEEK) && mWaitReason != WaitReason::Seek &&
            !isRingStillValid(stream))
        {
            mRingState = RingState::Stale;
            if (refillsInBackground(stream))
                ZIRK_TRY(stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY));
            else if (mSystem->mMixesInUpdate) // the next block is mixed before the stream thread could refill the ring
            {
                lock.leave();
                ZIRK_TRY(finishRefill());
                lock.enter();
                if (!mRingVoice)
                    return ZIRK_OK;
            }
        }
    }
    if (!wanted && mRingState == RingState::Stale)
        return ZIRK_OK;
    ZIRK_TRY(mRingVoice->setVirtual(wanted));
    if (wanted && isVirtual())
    {
        mRingState = RingState::Off;
        stream.setFlags(SOUND_NEEDS_SEEK);
    }
    return ZIRK_OK;
}

// --- Refills.

// When updates mix, they may run ahead of real time, and a background thread would bring its data too late.
bool ChannelStream::refillsInBackground(const Stream &stream) const
{
    return stream.mMode & ZIRK_NONBLOCKING && stream.mAsyncData && !mSystem->mMixesInUpdate;
}

// Fills the ring from the present position of the ring voice, so that the stream continues where it would be without
// the gap. Samples in the ring that still follow are kept: songs lose notes when they seek back. The caller holds
// CRIT_STREAM_UPDATE.
ZIRK_RESULT ChannelStream::refill(Stream &stream)
{
    const uint32_t ringLength = stream.mRing->mLength;
    const uint32_t ahead = ringLength - Sample::kPaddingFrames; // keeps the last frames played, for interpolation
    StreamPlace next;
    Loop asked;
    uint32_t play, held;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mRingVoice || mSound != &stream)
            return ZIRK_OK;
        ZIRK_TRY(updatePosition(stream));
        asked = lastPosition().loop;
        next = lastPosition().wrappedIntoLoop();
        if (next.frame && next.frame >= stream.mLength)
        {
            degradeRing(RingState::Stale); // nothing follows: the next round of the stream thread ends the play
            return ZIRK_OK;
        }
        held = framesAhead(stream, frameOf(mPosition));
        if (held >= ringLength / 2)
        {
            stream.mLoopsLeft = mLoopCount;
            markRingValid();
            return ZIRK_OK;
        }
        play = mPlayCount;
        stream.setFlags(SOUND_NEEDS_SEEK); // the host may stop and play the stream again during the refill
    }
    ZIRK_RESULT result = ZIRK_OK;
    if (!held && stream.canSeek()) // else the codec decodes on from where it is
        result = stream.setPosition(next.frame, ZIRK_TIMEUNIT_PCM);
    if (result == ZIRK_OK)
        result = stream.fill(uint32_t((next.inRing + held) % ringLength), ahead - held, next.loop, true);

    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mRingVoice || mPlayCount != play)
        return ZIRK_OK;
    // The host has changed the loop again: still stale.
    if (mRingState == RingState::Stale && !(lastPosition().loop == asked))
    {
        stream.mRing->mFilledTo = next.inRing + held;
        return refillsInBackground(stream) ? stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY) : ZIRK_OK;
    }
    // A stream that waits for data reported a position at which it stood still, while the place of its virtual voice
    // kept moving. From here on both match again.
    if (waitsForData(stream) && mWaitReason != WaitReason::Seek && lastPosition().loop == asked)
    {
        mRingPlace = next.inRing;
        mPosition = positionOf(next.frame);
    }
    correctLoopEnd(asked.points, next.loop.points);
    stream.mRing->mFilledTo = next.inRing + (result == ZIRK_OK ? ahead : held);
    markRingValid();
    const File *const file = stream.mCodec->mFile;
    if (stream.isMediumGone() || (result != ZIRK_OK && file && file->isCancelled()))
        degradeRing(RingState::Underrun); // the next round tries again
    else if (result == ZIRK_ERR_FILE_EOF) // the length of the stream was a guess
        return endPlay();
    else if (result != ZIRK_OK)
        return endWithError(stream, result);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelStream::finishRefill()
{
    StreamCrit update(mSystem, mUpdateCrit.get());
    Stream *const stream = playedStream();
    if (!stream)
        return ZIRK_OK;
    return refill(*stream);
}

// Called when the loop has changed: the ring holds what would have followed with the old loop.
ZIRK_RESULT ChannelStream::refillAfterChange(Stream &stream)
{
    // The stream is decoded again when the voice becomes real. If it had reached its end in the old loop, it may
    // continue with the new one.
    if (mRingState == RingState::Off)
    {
        stream.setFlags(SOUND_NEEDS_SEEK);
        if (stream.canSeek() && stream.hasFlag(SOUND_ENDED))
        {
            stream.mContiguousSamples = 0;
            stream.clearFlags(SOUND_ENDED);
        }
    }
    if (mFinished || mRingState >= RingState::Stale || !stream.canSeek())
        return ZIRK_OK; // a refill is due already, or is impossible
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        const bool seeks = mWaitReason == WaitReason::Seek, inBackground = refillsInBackground(stream);
        if (seeks || inBackground)
            degradeRing(RingState::Stale);
        if (seeks)
            return ZIRK_OK; // the seek reads the file without a lock, and is followed by a refill
        if (inBackground)
            return stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY);
    }
    StreamCrit update(mSystem, mUpdateCrit.get());
    return refill(stream);
}

// --- The stream thread.

ZIRK_RESULT ChannelStream::updateStream()
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mRingVoice || !has(kVoicePlaying) || mWaitReason == WaitReason::Seek)
        return ZIRK_OK;
    if (mWaitReason == WaitReason::Layers)
        return startLayers();
    Stream &stream = *this->stream();
    ZIRK_REQUIRE(stream.openState() == ZIRK_OPENSTATE_READY, ZIRK_ERR_NOT_YET_READY);

    bool playing = false;
    ZIRK_TRY(mRingVoice->isPlaying(&playing));
    if (!playing)
        return endPlay();
    if (mFitsIntoRing)
    {
        uint64_t position = 0;
        ZIRK_TRY(mRingVoice->getPosition(&position));
        return updateLikeSample(stream, position);
    }
    ZIRK_TRY(updatePosition(stream));
    if (adoptSoundLoop(stream))
    {
        lock.leave();
        return refillAfterChange(stream);
    }
    if (hasReachedEnd(stream))
        return endPlay();
    if (mRingState == RingState::Off)
        return ZIRK_OK;
    if (mRingState == RingState::Stale)
    {
        lock.leave();
        return refillsInBackground(stream) ? ZIRK_OK : refill(stream);
    }
    return replaceConsumed(stream, lock);
}

// Replaces the samples that were played by the next ones of the stream, block by block. `lock` is released while a
// block is decoded, so another play may have begun when this function takes the lock again.
ZIRK_RESULT ChannelStream::replaceConsumed(Stream &stream, SystemCrit &lock)
{
    const uint32_t play = mPlayCount;
    const uint32_t ringLength = stream.mRing->mLength;
    std::atomic<uint64_t> &filledTo = stream.mRing->mFilledTo;
    const uint64_t pace = mRingPlace - std::min(mRingPlace, mLastRefillPlace); // frames played since the last call
    mLastRefillPlace = mRingPlace;
    // The last frames played stay in the ring, for interpolation.
    while (mRingPlace + ringLength >= filledTo + stream.mBlockLength + Sample::kPaddingFrames)
    {
        File *const file = stream.mCodec->mFile;
        const uint32_t bytes = stream.fileBytesFor(stream.mBlockLength);
        if (file && file->isStarving(bytes))
        {
            if (filledTo > mRingPlace + std::max<uint64_t>(ringLength / 8, kReserveRounds * pace))
                return ZIRK_OK; // the ring still lasts for some rounds
            lock.leave();
            const bool comes = file->waitBriefly(bytes);
            lock.enter();
            if (!comes || !mRingVoice || mPlayCount != play)
                return ZIRK_OK;
        }
        if (waitsForData(stream)) // the stream stood still during the gap, and continues with the next data
            filledTo = std::max<uint64_t>(filledTo, mRingPlace);
        // If the decoder is less than a ring length late, it is faster to decode the gap than to seek.
        if (mRingState == RingState::Underrun || mRingPlace > filledTo + ringLength)
        {
            lock.leave();
            return refill(stream);
        }
        const uint32_t offset = uint32_t(filledTo % ringLength);
        const uint32_t chunk = std::min(stream.mBlockLength, ringLength - offset);
        stream.setFlags(SOUND_NEEDS_SEEK);
        Loop loop = lastPosition().loop;
        const LoopPoints asked = loop.points;
        loop.count = stream.mLoopsLeft;
        lock.leave();
        const ZIRK_RESULT result = stream.fill(offset, chunk, loop);
        lock.enter();
        if (!mRingVoice || mPlayCount != play)
            return ZIRK_OK;
        correctLoopEnd(asked, loop.points);
        const bool isGone = result != ZIRK_OK && stream.isMediumGone();
        if (result != ZIRK_OK && !isGone)
            return endWithError(stream, result);
        if (isGone && stream.canSeek())
        {
            degradeRing(RingState::Underrun);
            return ZIRK_OK;
        }
        filledTo += chunk;
    }
    return ZIRK_OK;
}

// For a stream that fits into its ring: the ring voice plays it like a sample, and only needs changes of the loop.
ZIRK_RESULT ChannelStream::updateLikeSample(const Stream &stream, uint64_t position)
{
    mPosition = position;
    mLoopCount = mRingVoice->getLoopCount();
    if (!adoptSoundLoop(stream))
        return ZIRK_OK;
    ZIRK_TRY(mRingVoice->setMode(mMode & kLoopModes));
    ZIRK_TRY(mRingVoice->setLoopPoints(mLoopPoints));
    return mRingVoice->setLoopCount(mLoopCount);
}

// Takes over the loop that the host has set on the sound, not on the channel, during the play. False if unchanged.
bool ChannelStream::adoptSoundLoop(const Stream &stream)
{
    const Loop loop = stream.loop();
    if (loop == mSoundLoop)
        return false;
    if (loop.count != mSoundLoop.count)
        mLoopCount = loop.count;
    mMode = (mMode & ~kLoopModes) | (loop.isOn ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF);
    mLoopPoints = loop.points;
    mSoundLoop = loop;
    return true;
}

// Stores the loop's real end when a fill has found it: until then the length of the stream, and so the end of its loop,
// was a guess. This is no change by the host. The caller holds CRIT_STREAM_CHANNEL.
void ChannelStream::correctLoopEnd(LoopPoints guessed, LoopPoints learned)
{
    if (mLoopPoints == guessed)
        mLoopPoints = mSoundLoop.points = learned;
}

// Has playback reached the end? A file may be shorter than its header says, so the header's length only counts when the
// codec has reached the end, or when the ring holds nothing else that could be heard.
bool ChannelStream::hasReachedEnd(const Stream &stream) const
{
    const bool ended = stream.hasFlag(SOUND_ENDED);
    const uint64_t filledTo = stream.mRing->mFilledTo;
    if (ended && lastPosition().loop.willLoop()) // the host's callback has ended it, perhaps a loop ahead of playback
        return mRingPlace >= filledTo - (filledTo - stream.mRing->mRingEnd) % stream.mRing->mLength;
    const uint32_t end = ended ? std::min<uint32_t>(stream.mPosition, stream.mLength) : stream.mLength;
    const bool ranDry = mRingPlace >= filledTo && !stream.mIsLengthGuessed;
    return frameOf(mPosition) >= end && (ended || mRingState >= RingState::Stale || ranDry);
}

ZIRK_RESULT ChannelStream::endPlay()
{
    mFinished = true;
    return mRingVoice->setUnitsActive(false);
}

// Ends a stream that has failed. Without refills, its ring would repeat for ever. The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::endWithError(Stream &stream, ZIRK_RESULT result)
{
    stream.setResult(result);
    stream.setOpenState(ZIRK_OPENSTATE_ERROR);
    ZIRK_TRY(endPlay());
    return result;
}

bool ChannelStream::hasShortRing() const
{
    const SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL); // another thread may be stopping the stream
    const Stream *const stream = this->stream();
    return stream && !mFitsIntoRing &&
           stream->mRing->mLength < uint32_t(stream->mDefaultFrequency) * kShortRingMs / 1000;
}

bool ChannelStream::isWaitingForSeek() const
{
    const Stream *const stream = this->stream();
    if (!stream || has(kVoicePaused) || stream->openState() != ZIRK_OPENSTATE_SETPOSITION)
        return false;
    const File *const file = stream->mCodec->mFile;
    return file ? file->isLocal() : stream->mCodec->has(Codec::IN_MEMORY);
}
