// Keeps the ring buffer of a stream (the ring) filled. During normal playback, the stream thread writes the next
// samples of the stream over those that were already played, block by block. The words ring voice and place are
// explained in channelstream.h.
//
// mRingState says whether the ring contains the samples that must be played next. How it changes:
//
//     Valid           -> Underrun  the file has no data in time, and silence is heard
//     Valid, Underrun -> Stale     the host sets another loop, or a seek fails after the codec has moved
//     Underrun, Stale -> Valid     the ring has been filled again from the present position on
//     any state       -> Off       the system's update makes the voice virtual: nothing is decoded
//     Off             -> Stale     an update wants the voice to be real again, but the ring must be filled first
//     Off             -> Valid     an update wants the voice to be real again, and the ring still has the next samples
//
// After an underrun, the stream thread fills the ring again when it next calls updateStream(). A stale ring is filled
// by the stream thread if the stream is blocking, and by a background thread if the stream is non-blocking. In two
// cases the host's own thread fills a stale ring: immediately after it has changed the loop of a blocking stream, and
// when System::update also mixes (mMixesInUpdate).
#include "channel/channelstream.h"

#include "channel/channeli.h"
#include "file/file.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/stream.h"

#include <algorithm>

constexpr uint32_t kReserveCalls = 3;  // calls of updateStream() for which the samples in the ring must last
constexpr uint32_t kShortRingMs = 150; // shorter rings are refilled after each mixer block

// --- The position.

// The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::measureRingPlace(const Stream &stream, uint64_t *place) const
{
    const uint64_t loopsPlayed = mRingVoice->getLoopsPlayed(); // read before the position: see DSPSource::mLoopsPlayed
    uint64_t position = 0;
    ZIRK_TRY(mRingVoice->getPosition(&position));
    *place = loopsPlayed * stream.mRing->mLength + frameOf(position);
    if (*place < mRingPlace) // the ring voice has returned to the ring's start between the two reads
        *place += stream.mRing->mLength;
    return ZIRK_OK;
}

// The caller holds CRIT_STREAM_CHANNEL.
StreamPosition ChannelStream::measuredPosition() const
{
    return {mRingPlace, frameOf(mPosition), {(mMode & ZIRK_LOOP_NORMAL) != 0, mLoopPoints, mLoopCount}};
}

// For a stream that waits for data on an underrun, the result is at most the position up to which the ring is filled.
StreamPosition ChannelStream::positionAt(const Stream &stream, uint64_t ringPlace) const
{
    if (waitsForData(stream))
        ringPlace = std::clamp(ringPlace, mRingPlace, std::max<uint64_t>(mRingPlace, stream.mRing->mFilledTo));
    StreamPosition lastMeasured = measuredPosition();
    // After setMusicSpeed() near the beginning of a song, the position stays at 0 until the place mZeroPositionUntil.
    lastMeasured.ringPlace = std::max(mRingPlace, mZeroPositionUntil);
    return lastMeasured.movedTo(std::max(ringPlace, lastMeasured.ringPlace), stream.mLength);
}

// While the voice is virtual, there is no data at all, so the position must advance, unless the stream can't seek to it
// later.
bool ChannelStream::waitsForData(const Stream &stream) const
{
    return stream.waitsOnUnderrun() && (mRingState != RingState::Off || !stream.canSeek());
}

// The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::updatePosition(const Stream &stream)
{
    uint64_t ringPlace = 0;
    ZIRK_TRY(measureRingPlace(stream, &ringPlace));
    const StreamPosition presentPosition = positionAt(stream, ringPlace);
    mPosition = positionOf(presentPosition.frame);
    mLoopCount = presentPosition.loop.count;
    mRingPlace = ringPlace;
    return ZIRK_OK;
}

// Ends the play itself, because the stream thread may not have noticed the end yet. Also called before the loop
// changes, because the position can only be computed with the old loop.
ZIRK_RESULT ChannelStream::updatePositionOrEndPlay()
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    Stream &stream = *this->stream();
    if (!has(kVoicePlaying) || mWaitReason == WaitReason::Seek || mFitsIntoRing)
        return ZIRK_OK;
    ZIRK_TRY(updatePosition(stream));
    bool playing = false; // false if the delay window has ended while the stream thread was waiting for the file
    ZIRK_TRY(mRingVoice->isPlaying(&playing));
    return !playing || hasReachedEnd(stream) ? endPlay() : ZIRK_OK;
}

// --- What the ring contains.

// The caller holds CRIT_STREAM_CHANNEL.
void ChannelStream::markRingFilled(const Stream &stream, uint64_t place, uint32_t position)
{
    mRingPlace = place;
    mPosition = positionOf(position);
    mZeroPositionUntil = 0;
    stream.mRing->mFilledTo = place + stream.mRing->mLength;
    if (mRingState == RingState::Underrun)
        mRingState = RingState::Valid;
}

// A better state is ignored, because the refill that repairs the worse one is enough for both. The caller holds
// CRIT_STREAM_CHANNEL.
void ChannelStream::setRingStateIfWorse(RingState state)
{
    if (state > mRingState)
        mRingState = state;
}

// Called after a refill. If the voice has become virtual meanwhile, the state stays Off.
void ChannelStream::markRingValid()
{
    if (mRingState != RingState::Off)
        mRingState = RingState::Valid;
}

// Assumes that no loop and no end of the stream lies between `position` and the result.
uint64_t ChannelStream::ringEndFrame(const Stream &stream, uint32_t position) const
{
    const uint64_t filledTo = stream.mRing->mFilledTo;
    return position + filledTo - std::min(std::max(mRingPlace, mZeroPositionUntil), filledTo);
}

// Returns 0 if a loop or the end of the stream lies among the frames ahead.
uint32_t ChannelStream::continuousFramesAhead(const Stream &stream, uint32_t position) const
{
    const uint64_t filledTo = stream.mRing->mFilledTo, bufferedFrames = filledTo - std::min(mRingPlace, filledTo);
    const uint64_t decodedTo = ringEndFrame(stream, position);
    const Loop loop = measuredPosition().loop;
    // stream.mPosition is the frame up to which the codec has decoded. The last mContiguousSamples frames before it are
    // in the ring, with no seek or loop between them.
    const bool isContinuous = stream.mPosition == decodedTo && bufferedFrames <= stream.mContiguousSamples &&
                              !stream.hasFlag(SOUND_ENDED) && (!loop.willLoop() || decodedTo <= loop.points.end());
    return isContinuous ? uint32_t(bufferedFrames) : 0;
}

// Whether at least half of the ring is still to be played, so that no refill is needed yet.
bool ChannelStream::hasHalfRingAhead(const Stream &stream, uint32_t position) const
{
    return continuousFramesAhead(stream, position) >= stream.mRing->mLength / 2;
}

// Whether the ring still contains enough of the samples that must be played next. This is true if the voice was
// virtual only for a short time. The caller holds CRIT_STREAM_CHANNEL, and no refill is in progress.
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

// A virtual voice is not decoded. So before it becomes real again, its ring must be filled, by the stream thread or a
// background thread. Until the ring is filled, the voice stays virtual, and each update calls this function again.
ZIRK_RESULT ChannelStream::setVirtual(bool makeVirtual)
{
    ZIRK_REQUIRE(mRingVoice, ZIRK_ERR_BAD_HANDLE);
    Stream &stream = *this->stream();
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!makeVirtual && mRingState == RingState::Off)
    {
        mRingState = RingState::Valid;
        if (!mFitsIntoRing && stream.hasFlag(SOUND_NEEDS_SEEK) && mWaitReason != WaitReason::Seek &&
            !isRingStillValid(stream))
        {
            mRingState = RingState::Stale;
            if (refillsInBackground(stream)) // add() makes the background thread call finishRefill()
                ZIRK_TRY(stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY));
            else if (mSystem->mMixesInUpdate) // the next block is mixed now: the stream thread would be too late
            {
                lock.leave();
                ZIRK_TRY(finishRefill());
                lock.enter();
                if (!mRingVoice)
                    return ZIRK_OK;
            }
        }
    }
    if (!makeVirtual && mRingState == RingState::Stale)
        return ZIRK_OK;
    ZIRK_TRY(mRingVoice->setVirtual(makeVirtual));
    if (makeVirtual && isVirtual())
    {
        mRingState = RingState::Off;
        stream.setFlags(SOUND_NEEDS_SEEK);
    }
    return ZIRK_OK;
}

// --- Refills.

// Whether a background thread refills a stale ring. False if System::update also mixes: the game may then mix faster
// than real time, and the background thread would be too late.
bool ChannelStream::refillsInBackground(const Stream &stream) const
{
    return stream.mMode & ZIRK_NONBLOCKING && stream.mAsyncData && !mSystem->mMixesInUpdate;
}

// Fills the ring again from the present position on. So after a gap, the stream continues where it would be without the
// gap. If the ring still contains some of the next samples, these stay, and the codec needs no seek. This matters for
// songs, which lose notes in a seek. The caller holds CRIT_STREAM_UPDATE.
ZIRK_RESULT ChannelStream::refill(Stream &stream)
{
    const uint32_t ringLength = stream.mRing->mLength;
    const uint32_t fillLength = ringLength - Sample::kPaddingFrames; // the last played frames stay for interpolation
    StreamPosition playPosition;
    Loop oldLoop;
    uint32_t playCount, validFrames;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mRingVoice || mSound != &stream)
            return ZIRK_OK;
        ZIRK_TRY(updatePosition(stream));
        oldLoop = measuredPosition().loop;
        playPosition = measuredPosition().wrappedIntoLoop();
        if (playPosition.frame && playPosition.frame >= stream.mLength)
        {
            setRingStateIfWorse(RingState::Stale); // the end is reached: the next updateStream() ends the play
            return ZIRK_OK;
        }
        validFrames = continuousFramesAhead(stream, frameOf(mPosition));
        if (validFrames >= ringLength / 2)
        {
            stream.mLoopsLeft = mLoopCount;
            markRingValid();
            return ZIRK_OK;
        }
        playCount = mPlayCount;
        stream.setFlags(SOUND_NEEDS_SEEK); // set now, because the host may start the next play during the refill
    }
    ZIRK_RESULT result = ZIRK_OK;
    if (!validFrames && stream.canSeek()) // otherwise the codec continues at its present position
        result = stream.setPosition(playPosition.frame, ZIRK_TIMEUNIT_PCM);
    if (result == ZIRK_OK)
        result = stream.fill(uint32_t((playPosition.ringPlace + validFrames) % ringLength), fillLength - validFrames,
                             playPosition.loop, true);

    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mRingVoice || mPlayCount != playCount)
        return ZIRK_OK;
    // If the host has changed the loop again during the refill, the ring must be filled once more.
    if (mRingState == RingState::Stale && !(measuredPosition().loop == oldLoop))
    {
        stream.mRing->mFilledTo = playPosition.ringPlace + validFrames;
        return refillsInBackground(stream) ? stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY) : ZIRK_OK;
    }
    // While the voice was virtual, its place in the ring has moved on. But if the stream waits for data on an underrun,
    // its position in the stream has not changed. The refill has written frame `playPosition.frame` of the stream to
    // `playPosition.ringPlace`, so store these two together.
    if (waitsForData(stream) && mWaitReason != WaitReason::Seek && measuredPosition().loop == oldLoop)
    {
        mRingPlace = playPosition.ringPlace;
        mPosition = positionOf(playPosition.frame);
    }
    correctLoopEnd(oldLoop.points, playPosition.loop.points);
    stream.mRing->mFilledTo = playPosition.ringPlace + (result == ZIRK_OK ? fillLength : validFrames);
    markRingValid();
    const File *const file = stream.mCodec->mFile;
    if (stream.isMediumGone() || (result != ZIRK_OK && file && file->isCancelled()))
        setRingStateIfWorse(RingState::Underrun); // the next updateStream() tries again
    else if (result == ZIRK_ERR_FILE_EOF)         // the stream is shorter than its length said
        return endPlay();
    else if (result != ZIRK_OK)
        return endWithError(stream, result);
    return ZIRK_OK;
}

// Fills the ring again, unless the voice was stopped meanwhile. Usually called on a background thread.
ZIRK_RESULT ChannelStream::finishRefill()
{
    StreamCrit updateLock(mSystem, mUpdateCrit.get());
    Stream *const stream = playedStream();
    if (!stream)
        return ZIRK_OK;
    return refill(*stream);
}

// Fills the ring again after a change of the loop, or of the speed of a song that has not begun to play, because the
// ring may contain samples that are wrong now.
ZIRK_RESULT ChannelStream::refillAfterChange(Stream &stream)
{
    // While the voice is virtual, only prepare the refill that follows when the voice becomes real. If the codec had
    // reached the end of the stream with the old loop, there may be more to play with the new loop.
    if (mRingState == RingState::Off)
    {
        stream.setFlags(SOUND_NEEDS_SEEK);
        if (stream.canSeek() && stream.hasFlag(SOUND_ENDED))
        {
            stream.mContiguousSamples = 0;
            stream.clearFlags(SOUND_ENDED);
        }
    }
    if (mIsStopped || mRingState >= RingState::Stale || !stream.canSeek())
        return ZIRK_OK; // no refill is needed, another one will follow, or the stream can't seek
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        const bool isSeeking = mWaitReason == WaitReason::Seek, inBackground = refillsInBackground(stream);
        if (isSeeking || inBackground)
            setRingStateIfWorse(RingState::Stale);
        if (isSeeking)
            return ZIRK_OK; // finishSeek() fills a stale ring after the seek
        if (inBackground)
            return stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY);
    }
    StreamCrit updateLock(mSystem, mUpdateCrit.get());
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
        return updateStreamThatFits(stream, position);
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
    return overwritePlayedSamples(stream, lock);
}

// Writes the next samples of the stream over those that were already played, block by block. Releases `lock` while it
// decodes a block. So when it has the lock again, it must check that no other play has begun.
ZIRK_RESULT ChannelStream::overwritePlayedSamples(Stream &stream, SystemCrit &lock)
{
    const uint32_t playCount = mPlayCount;
    const uint32_t ringLength = stream.mRing->mLength;
    std::atomic<uint64_t> &filledTo = stream.mRing->mFilledTo;
    // The frames that were played since the last call.
    const uint64_t playedFrames = mRingPlace - std::min(mRingPlace, mLastRefillPlace);
    mLastRefillPlace = mRingPlace;
    // The last few frames that were played stay in the ring, because interpolation needs them.
    while (mRingPlace + ringLength >= filledTo + stream.mBlockLength + Sample::kPaddingFrames)
    {
        File *const file = stream.mCodec->mFile;
        const uint32_t bytes = stream.fileBytesForBlock(stream.mBlockLength);
        if (file && file->isStarving(bytes))
        {
            if (filledTo > mRingPlace + std::max<uint64_t>(ringLength / 8, kReserveCalls * playedFrames))
                return ZIRK_OK; // the ring lasts until the next call, which tries again
            lock.leave();
            const bool hasDataArrived = file->waitBriefly(bytes);
            lock.enter();
            if (!hasDataArrived || !mRingVoice || mPlayCount != playCount)
                return ZIRK_OK;
        }
        if (waitsForData(stream)) // after a gap, the next samples go to where the ring voice is now
            filledTo = std::max<uint64_t>(filledTo, mRingPlace);
        // After a gap, the stream must continue where it would be without the gap. If the ring voice is at most one
        // ring length ahead of the decoder, just continue to decode until the decoder has caught up: this is faster
        // than a seek. Otherwise refill() seeks.
        if (mRingState == RingState::Underrun || mRingPlace > filledTo + ringLength)
        {
            lock.leave();
            return refill(stream);
        }
        const uint32_t ringOffset = uint32_t(filledTo % ringLength);
        const uint32_t framesToDecode = std::min(stream.mBlockLength, ringLength - ringOffset);
        stream.setFlags(SOUND_NEEDS_SEEK);
        Loop loop = measuredPosition().loop;
        const LoopPoints guessedLoop = loop.points;
        loop.count = stream.mLoopsLeft;
        lock.leave();
        const ZIRK_RESULT result = stream.fill(ringOffset, framesToDecode, loop);
        lock.enter();
        if (!mRingVoice || mPlayCount != playCount)
            return ZIRK_OK;
        correctLoopEnd(guessedLoop, loop.points);
        const bool isMediumMissing = result != ZIRK_OK && stream.isMediumGone();
        if (result != ZIRK_OK && !isMediumMissing)
            return endWithError(stream, result);
        if (isMediumMissing && stream.canSeek())
        {
            setRingStateIfWorse(RingState::Underrun);
            return ZIRK_OK;
        }
        filledTo += framesToDecode;
    }
    return ZIRK_OK;
}

// The update for a stream that fits into its ring. Such a stream needs no refills, so this function only passes changes
// of the loop to the ring voice.
ZIRK_RESULT ChannelStream::updateStreamThatFits(const Stream &stream, uint64_t position)
{
    mPosition = position;
    mLoopCount = mRingVoice->getLoopCount();
    if (!adoptSoundLoop(stream))
        return ZIRK_OK;
    ZIRK_TRY(mRingVoice->setMode(mMode & kLoopModes));
    ZIRK_TRY(mRingVoice->setLoopPoints(mLoopPoints));
    return mRingVoice->setLoopCount(mLoopCount);
}

bool ChannelStream::adoptSoundLoop(const Stream &stream)
{
    const Loop loop = stream.loop();
    if (loop == mLastSoundLoop)
        return false;
    if (loop.count != mLastSoundLoop.count)
        mLoopCount = loop.count;
    mMode = (mMode & ~kLoopModes) | (loop.isOn ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF);
    mLoopPoints = loop.points;
    mLastSoundLoop = loop;
    return true;
}

// Called after each fill(). While the length of a stream is only estimated, the end of its loop is estimated, too. When
// fill() has found the real end, this function stores the real loop in mLoopPoints and in mLastSoundLoop. Otherwise
// adoptSoundLoop() would treat the difference as a change by the host. The caller holds CRIT_STREAM_CHANNEL.
void ChannelStream::correctLoopEnd(LoopPoints guessedLoop, LoopPoints realLoop)
{
    if (mLoopPoints == guessedLoop)
        mLoopPoints = mLastSoundLoop.points = realLoop;
}

// Whether playback has reached the end of the stream. The length in a file's header may be wrong. So this length alone
// is not enough: the codec must also have reached the end, or the ring must contain nothing more to play.
bool ChannelStream::hasReachedEnd(const Stream &stream) const
{
    const bool hasCodecEnded = stream.hasFlag(SOUND_ENDED);
    const uint64_t filledTo = stream.mRing->mFilledTo;
    // A stream that still has to loop can only end if the host generates its data. The host's callback may have ended
    // the data while playback was still in an earlier repeat of the loop. So compare places in the ring, not positions
    // in the stream. The data end where the ring voice reaches frame mRingEnd of the ring for the last time before
    // `filledTo`.
    if (hasCodecEnded && measuredPosition().loop.willLoop())
        return mRingPlace >= filledTo - (filledTo - stream.mRing->mRingEnd) % stream.mRing->mLength;
    const uint32_t endFrame = hasCodecEnded ? std::min<uint32_t>(stream.mPosition, stream.mLength) : stream.mLength;
    const bool isRingEmpty = mRingPlace >= filledTo && !stream.mIsLengthGuessed;
    return frameOf(mPosition) >= endFrame && (hasCodecEnded || mRingState >= RingState::Stale || isRingEmpty);
}

// Ends the playback. The system's next update then stops the channel.
ZIRK_RESULT ChannelStream::endPlay()
{
    mIsStopped = true;
    return mRingVoice->setUnitsActive(false);
}

// Ends the play after an error. Otherwise the channel would play silence for ever. The caller holds
// CRIT_STREAM_CHANNEL.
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
