// Start, stop, pause, loop and seek of a stream's voice. channelstream_ring.cpp keeps the ring buffer filled.
// The words ring, ring voice and place are explained in channelstream.h.
//
// Three independent values make up the state of a stream:
//
//     mRingVoice, mIsStopped  does the stream play, and has it reached its end?
//     mWaitReason             why does it not play, apart from a pause?
//     mRingState              does the ring contain the samples that must be played next?
//
// A play lasts from alloc() to stop(). When the stream has reached its end, the first thread that notices this, mostly
// the stream thread, calls endPlay(). The system's next update then calls stop().
//
// How mWaitReason changes:
//
//     None   -> Seek     the host sets the position of a non-blocking stream
//     Seek   -> Layers   a background thread has finished the seek, or has failed
//     None   -> Layers   the host unpauses the stream while other layers of its song seek
//     Layers -> None     no layer seeks any more: all of them start again in the same block
//
// Layers are streams that belong to one song, and must stay in sync: see joinLayerGroup().
//
// Two flags of the Stream object describe its data, and keep their values after the play. SOUND_ENDED: the codec has
// decoded the last sample. SOUND_NEEDS_SEEK: the ring doesn't contain the beginning, so the next play must seek.
#include "channel/channelstream.h"

#include "channel/channeli.h"
#include "file/file.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/stream.h"

#include <algorithm>

constexpr uint32_t kGameFrameMs = 10;     // a game makes all calls of one of its frames within this time
constexpr uint32_t kLayerTimeoutMs = 500; // a stream waits no longer than this for the seeks of other layers

ChannelStream::~ChannelStream()
{
    if (mChannel) // the host has released the stream in the channel's end callback
        mChannel->onVoiceDestroyed(this);
}

void ChannelStream::destroy()
{
    PoolDelete()(this);
}

Stream *ChannelStream::stream() const
{
    return static_cast<Stream *>(mSound);
}

// --- Start and stop.

ZIRK_RESULT ChannelStream::alloc(SoundI *sound)
{
    resetPlayState();
    ChannelI *channel = mChannel;
    Stream &stream = static_cast<Stream &>(*sound);
    Sample &ring = *stream.mRing;
    const bool fitsIntoRing = stream.fitsIntoRing();
    if (fitsIntoRing && !ring.mDataWriteCount) // the ring is still empty: the stream was opened with ZIRK_OPENONLY
    {
        StreamCrit updateLock(mSystem, mUpdateCrit.get());
        ZIRK_TRY(stream.setPosition(0, ZIRK_TIMEUNIT_PCM));
        ZIRK_TRY(stream.flush()); // fills the ring
    }
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        ++mPlayCount;
        mRingVoice = &channel->mOwnVoice;
        mIsStopped = mIsIdle = false;
        mLayerGroup = 0;
        mLastSoundLoop = measuredPosition().loop; // adoptSoundLoop() then notices when the host sets another loop
        mFitsIntoRing = fitsIntoRing;
        markRingFilled(stream, 0, stream.startPosition());
        if (fitsIntoRing)
            ring.mFilledTo = UINT64_MAX; // the ring contains everything, so no underrun is possible
        // After an underrun, the ring must be full again, apart from the next block. One long pause disturbs less than
        // many short ones.
        const int64_t framesToResume = int64_t(ring.mLength) - stream.mBlockLength - Sample::kPaddingFrames;
        ring.mFramesToResume = stream.waitsOnUnderrun() ? uint32_t(std::max<int64_t>(framesToResume, 1)) : 0;

        // If the whole stream fits into the ring, the ring voice plays it with the stream's own loop. Otherwise the
        // ring voice repeats the ring for ever.
        mRingVoice->mFlags = 0;
        mRingVoice->mChannel = channel;
        mRingVoice->mSound = &ring;
        mRingVoice->mDSP = nullptr;
        mRingVoice->mMode = fitsIntoRing ? uint32_t(mMode) : (mMode & ~kLoopModes) | ZIRK_LOOP_NORMAL;
        mRingVoice->mLoopPoints = fitsIntoRing ? LoopPoints(mLoopPoints) : LoopPoints{0, ring.mLength};
        mRingVoice->mLoopCount = fitsIntoRing ? int(mLoopCount) : -1;
    }
    ZIRK_TRY(mRingVoice->alloc(&ring));
    mRingState = isVirtual() ? RingState::Off : RingState::Valid;
    mMinFrequency = std::max(mRingVoice->mMinFrequency, 100.0f); // streams can't play backwards
    mMaxFrequency = mRingVoice->mMaxFrequency;
    SystemCrit listLock(mSystem, CRIT_STREAM_LIST);
    return mSystem->mStreamVoiceList.pushBack(this);
}

ZIRK_RESULT ChannelStream::start()
{
    ZIRK_REQUIRE(mRingVoice, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(mRingVoice->start());
    return ChannelReal::start();
}

ZIRK_RESULT ChannelStream::stop()
{
    const bool hasEnded = mIsStopped.exchange(true);
    if (!mRingVoice)
        return ChannelReal::stop();
    Stream &stream = *this->stream();
    // The stream thread may still be reading the stream's file, which may take long. If the stream is a blocking one
    // and has not ended by itself, this function waits until the stream thread is done. Otherwise the thread may
    // continue, and only the release of the sound waits for it.
    const bool mustWait = !hasEnded && (!(stream.mMode & ZIRK_NONBLOCKING) || isInternalThread(*mSystem));
    File *const file = mustWait && stream.mCodec ? stream.mCodec->mFile : nullptr;
    if (file)
        file->cancel();
    {
        StreamCrit updateLock(mSystem, mUpdateCrit.get(), mustWait);
        if (file)
            file->resumeReads();
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        mWaitReason = WaitReason::None;
        mRingState = RingState::Valid;
        ZIRK_TRY(mRingVoice->stop());
        if (stream.mMode & ZIRK_OPENUSER)
            stream.setFlags(SOUND_NEEDS_SEEK); // the host must generate new data for each play
        mRingVoice->mSound = nullptr;
        mRingVoice->mChannel = nullptr;
        mRingVoice = nullptr;
        ZIRK_TRY(ChannelReal::stop());
    }
    SystemCrit listLock(mSystem, CRIT_STREAM_LIST);
    IntrusiveList<ChannelStream>::unlink(this);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelStream::isPlaying(bool *playing)
{
    ZIRK_REQUIRE(playing, ZIRK_ERR_BAD_ARGUMENT);
    if (!mIsStopped && mRingVoice)
        ZIRK_TRY(updatePositionOrEndPlay());
    *playing = !mIsStopped;
    return ZIRK_OK;
}

// --- Settings, most of which go to the ring voice.

ZIRK_RESULT ChannelStream::setMode(unsigned int mode)
{
    ZIRK_REQUIRE(mRingVoice, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(updatePositionOrEndPlay());
    Stream &stream = *this->stream();
    const uint32_t oldMode = stream.mMode;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        ZIRK_TRY(ChannelReal::setMode(mode));
        ZIRK_TRY(stream.setMode(mode));
        mLastSoundLoop.isOn = measuredPosition().loop.isOn;
    }
    ZIRK_TRY(mRingVoice->setMode(mFitsIntoRing ? mode : mode & ~kLoopModes));
    return (oldMode ^ stream.mMode) & ZIRK_LOOP_NORMAL && !mFitsIntoRing ? refillAfterChange(stream) : ZIRK_OK;
}

ZIRK_RESULT ChannelStream::setLoopPoints(LoopPoints points)
{
    ZIRK_REQUIRE(mRingVoice, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(updatePositionOrEndPlay());
    Stream &stream = *this->stream();
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        ZIRK_TRY(ChannelReal::setLoopPoints(points));
        stream.mLoopPoints = mLastSoundLoop.points = points;
    }
    if (mFitsIntoRing)
        return mRingVoice->setLoopPoints(points);
    return mMode & ZIRK_LOOP_NORMAL ? refillAfterChange(stream) : ZIRK_OK;
}

ZIRK_RESULT ChannelStream::setLoopCount(int count)
{
    ZIRK_REQUIRE(mRingVoice, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(updatePositionOrEndPlay());
    Stream &stream = *this->stream();
    const bool changed = mLoopCount != count || stream.mLoopCount != count;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (changed)
            ZIRK_TRY(stream.setLoopCount(count));
        mLastSoundLoop.count = count;
        ZIRK_TRY(ChannelReal::setLoopCount(count));
    }
    if (mFitsIntoRing)
        return mRingVoice->setLoopCount(count);
    return changed && mMode & ZIRK_LOOP_NORMAL ? refillAfterChange(stream) : ZIRK_OK;
}

int ChannelStream::getLoopCount() const
{
    return mRingVoice && mFitsIntoRing ? mRingVoice->getLoopCount() : ChannelReal::getLoopCount();
}

// --- Position.

ZIRK_RESULT ChannelStream::setPosition(uint64_t position)
{
    return setPosition(frameOf(position), ZIRK_TIMEUNIT_PCM);
}

ZIRK_RESULT ChannelStream::setPosition(uint32_t position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(mRingVoice, ZIRK_ERR_BAD_HANDLE);
    Stream &stream = *this->stream();
    ZIRK_REQUIRE(stream.openState() != ZIRK_OPENSTATE_SETPOSITION, ZIRK_ERR_NOT_YET_READY);
    if (unit == ZIRK_TIMEUNIT_PCMFRACTION)
        return mRingVoice->setPosition(position, unit);
    if (unit == ZIRK_TIMEUNIT_RAWBYTES && stream.bytesToSamples(position, &position))
        unit = ZIRK_TIMEUNIT_PCM;
    const bool willLoop = mMode & ZIRK_LOOP_NORMAL && getLoopCount() != 0;
    const uint64_t end = willLoop ? LoopPoints(mLoopPoints).end() : stream.mLength;
    ZIRK_REQUIRE(!position || position < end || unit != ZIRK_TIMEUNIT_PCM, ZIRK_ERR_BAD_POSITION);
    ZIRK_TRY(mRingVoice->planFadeIn(positionOf(position)));
    bool hasMoved = false;
    if (unit == ZIRK_TIMEUNIT_PCM)
        ZIRK_TRY(moveWithinRing(stream, position, &hasMoved));
    if (hasMoved)
        return ZIRK_OK;
    if (stream.mMode & ZIRK_NONBLOCKING && stream.mAsyncData && !isInternalThread(*mSystem))
    {
        // Fails now if the stream can't seek. Otherwise the stream would stop playing for a seek that fails later.
        ZIRK_REQUIRE(stream.canSeek(), ZIRK_ERR_SEEK_FAILED);
        {
            SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
            if (has(kVoicePlaying))
                ZIRK_TRY(updatePosition(stream));
            mPositionBeforeSeek = mPosition;
            mWaitReason = WaitReason::Seek;
            joinLayerGroup();
            if (unit == ZIRK_TIMEUNIT_PCM)
                mPosition = positionOf(position); // getPosition returns the new position during the seek, too
            ZIRK_TRY(mRingVoice->setUnitsActive(false));
        }
        stream.mAsyncData->mSeekPosition = position;
        stream.mAsyncData->mSeekUnit = unit;
        // The background thread then calls finishSeek().
        return stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_SETPOSITION);
    }
    StreamCrit updateLock(mSystem, mUpdateCrit.get());
    return seek(stream, position, unit);
}

// The ring can contain the new position in a stream that fits into the ring, and near the beginning of a stream that
// has not begun to play. In the second case, at least half of the ring must come after the new position: otherwise the
// ring could run empty before the next refill.
ZIRK_RESULT ChannelStream::moveWithinRing(Stream &stream, uint32_t position, bool *hasMoved)
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    // The frame of the stream that is at the ring's start.
    const uint32_t firstFrame = mFitsIntoRing ? 0 : stream.flushedPosition();
    // Whether the play has not begun yet, and the ring contains the beginning of the stream.
    const bool hasUnplayedRing = mChannel->mFlags & kChannelStarting && !stream.hasFlag(SOUND_NEEDS_SEEK);
    // The place of the ring's first frame.
    const uint64_t ringStart = uint64_t(mRingVoice->getLoopsPlayed()) * stream.mRing->mLength;
    if (hasUnplayedRing && !mFitsIntoRing && position == firstFrame && !stream.hasNewLoop())
    {
        markRingFilled(stream, ringStart, position);
        *hasMoved = true;
        return mRingVoice->setPosition(0);
    }
    // Whether playback may begin at a later frame of the ring.
    const bool canSkipFrames = hasUnplayedRing && (hasHalfRingAhead(stream, frameOf(mPosition)) || !stream.canSeek());
    const uint32_t ringLength = stream.mRing->mLength;
    *hasMoved = position >= firstFrame && position - firstFrame < (mFitsIntoRing   ? ringLength
                                                                   : canSkipFrames ? ringLength / 2
                                                                                   : 0);
    if (!*hasMoved)
        return ZIRK_OK;
    const uint32_t skippedFrames = position - firstFrame;
    ZIRK_TRY(mRingVoice->setPosition(positionOf(skippedFrames)));
    if (!mFitsIntoRing)
        markRingFilled(stream, ringStart, firstFrame);
    mRingPlace = ringStart + skippedFrames;
    mPosition = positionOf(position);
    stream.mLoopsLeft = mLoopCount;
    return ZIRK_OK;
}

// Measures the position now, because mPosition is as old as the last refill.
ZIRK_RESULT ChannelStream::getPosition(uint64_t *position)
{
    ZIRK_REQUIRE(position, ZIRK_ERR_BAD_ARGUMENT);
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    *position = mPosition;
    if (!mRingVoice || !mSound || !has(kVoicePlaying) || mWaitReason == WaitReason::Seek)
        return ZIRK_OK;
    const Stream &stream = *this->stream();
    if (mFitsIntoRing)
        return mRingVoice->getPosition(position);
    uint64_t ringPlace = 0;
    ZIRK_TRY(measureRingPlace(stream, &ringPlace));
    *position = positionOf(positionAt(stream, ringPlace).frame);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelStream::getPosition(uint32_t *position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(position && mSound, ZIRK_ERR_BAD_ARGUMENT);
    if (unit == ZIRK_TIMEUNIT_PCMFRACTION && mRingVoice)
        return mRingVoice->getPosition(position, unit);
    return stream()->getPosition(position, unit);
}

// Changes the speed of a song, which continues at the same bar. The new speed is heard when the samples in the ring
// have been played, because these were decoded at the old speed. But if the song has not begun to play, the ring is
// filled again.
ZIRK_RESULT ChannelStream::setMusicSpeed(SoundI &sound, float speed, double factor)
{
    Stream &stream = static_cast<Stream &>(sound);
    if (mRingVoice && mSound == &stream)
        ZIRK_TRY(mChannel->updateSyncPoints(false)); // may invoke callbacks, which may stop the stream
    bool isAtStart = false;
    {
        const StreamCrit updateLock(mSystem, mUpdateCrit.get());
        const SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mRingVoice || mSound != &stream)
            return stream.setSpeed(speed, factor);
        ZIRK_TRY(updatePosition(stream));
        const uint32_t oldPosition = frameOf(mPosition);
        // If the ring contains the end of a loop, the decoder has jumped back by this many frames; otherwise 0.
        const double framesJumpedBack = double(ringEndFrame(stream, oldPosition)) - double(stream.mPosition);
        ZIRK_TRY(stream.setSpeed(speed, factor));
        const uint64_t filledTo = stream.mRing->mFilledTo, bufferedFrames = filledTo - std::min(mRingPlace, filledTo);
        const double position = double(stream.mPosition) + framesJumpedBack * factor - double(bufferedFrames);
        mPosition = positionOf(saturate<uint32_t>(position));
        mZeroPositionUntil = position < 0 ? mRingPlace + uint64_t(-position) : 0;
        mLoopPoints = scaleFrames(LoopPoints(mLoopPoints), factor);
        mLastSoundLoop.points = scaleFrames(mLastSoundLoop.points, factor);
        isAtStart = oldPosition == stream.startPosition();
    }
    ZIRK_TRY(mChannel->updateSyncPoints(true));
    return isAtStart ? refillAfterChange(stream) : ZIRK_OK;
}

// --- Pauses, seeks and layers.

// Seeks, and fills the ring from the new position on. The caller holds CRIT_STREAM_UPDATE, or is the background thread
// that does the seek for which the stream waits.
ZIRK_RESULT ChannelStream::seek(Stream &stream, uint32_t position, ZIRK_TIMEUNIT unit)
{
    StreamPosition target;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mRingVoice || mSound != &stream)
            return ZIRK_OK;
        target = {0, position, measuredPosition().loop};
        if (unit == ZIRK_TIMEUNIT_PCM) // the host may have set another loop since it called setPosition
            target = target.wrappedIntoLoop();
        ZIRK_TRY(mRingVoice->setUnitsActive(false));
    }
    ZIRK_TRY(mSystem->flushDSPQueueCmd(true)); // after this, the mixer doesn't read the ring any more
    const LoopPoints oldLoopPoints = target.loop.points;
    const uint32_t oldPosition = stream.mPosition;
    ZIRK_RESULT result = stream.setPosition(target.frame, unit);
    const uint32_t newPosition = stream.mPosition;
    // If the host generates the data, a failed seek is undone by a seek to the old position. If the host's callback
    // also refuses this second seek, it can't seek at all, and its data continues at the old position anyway.
    const bool hasNeverMoved = result != ZIRK_OK && stream.mMode & ZIRK_OPENUSER &&
                               stream.setPosition(oldPosition, ZIRK_TIMEUNIT_PCM) != ZIRK_OK;
    if (result == ZIRK_OK)
        result = stream.flush(target.loop); // fills the ring, and finds the real end of a loop if it was estimated
    // Unless the ring now contains the beginning of the stream, the next play must seek.
    if (stream.canSeek() && (result != ZIRK_OK || newPosition != stream.startPosition()))
        stream.setFlags(SOUND_NEEDS_SEEK);

    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mRingVoice || mSound != &stream)
        return ZIRK_OK; // the voice was stopped meanwhile
    correctLoopEnd(oldLoopPoints, target.loop.points);
    if (result == ZIRK_OK)
    {
        markRingFilled(stream, uint64_t(mRingVoice->getLoopsPlayed()) * stream.mRing->mLength,
                       unit == ZIRK_TIMEUNIT_PCM ? position : newPosition);
        ZIRK_TRY(mRingVoice->rewind());
    }
    else if (stream.canSeek() && !hasNeverMoved) // playback continues at the old position, but the codec has moved
    {
        stream.mPosition = kUnknownLength; // differs from every position, so the next refill must seek
        setRingStateIfWorse(RingState::Stale);
    }
    if (stream.isMediumGone())
        setRingStateIfWorse(RingState::Underrun);
    if (mWaitReason == WaitReason::None) // otherwise finishSeek() starts the units again
        ZIRK_TRY(mRingVoice->setUnitsActive(!has(kVoicePaused)));
    return result;
}

Stream *ChannelStream::playedStream() const
{
    const SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    return mRingVoice ? stream() : nullptr;
}

// Seeks without holding CRIT_STREAM_UPDATE, because other threads need this lock, and reading the file may be slow. No
// thread refills the stream meanwhile, because the open state is ZIRK_OPENSTATE_SETPOSITION.
//
// For a song, the function keeps the lock, so that a change of the song's speed waits until the seek is done: at
// another speed, the same position is another place in the song. The wait is short, because the data of songs is in
// memory.
ZIRK_RESULT ChannelStream::finishSeek()
{
    StreamCrit updateLock(mSystem, mUpdateCrit.get());
    Stream *const stream = playedStream();
    if (!stream)
        return ZIRK_OK;
    const uint32_t position = stream->mAsyncData->mSeekPosition;
    if (!stream->mCodec->mDescription.setmusicspeed)
        updateLock.leave();
    const ZIRK_RESULT result = seek(*stream, position, stream->mAsyncData->mSeekUnit);
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    mWaitReason = WaitReason::None;
    if (mRingVoice && mSound == stream)
    {
        if (result != ZIRK_OK) // playback continues at the old position
        {
            mPosition = mPositionBeforeSeek;
            set(kVoicePositionRestored);
        }
        mWaitReason = WaitReason::Layers;
        ZIRK_TRY(startLayers());
    }
    lock.leave();
    updateLock.leave();
    // If the seek has failed, or if the host has changed the loop meanwhile, the ring must be filled again.
    const ZIRK_RESULT refilled = mRingState == RingState::Stale ? finishRefill() : ZIRK_OK;
    return result == ZIRK_OK ? refilled : result;
}

ZIRK_RESULT ChannelStream::setPaused(bool paused)
{
    ZIRK_REQUIRE(mRingVoice, ZIRK_ERR_BAD_HANDLE);
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    const bool isResuming = !paused && has(kVoicePaused);
    if (isResuming && (mChannel->hasPendingDelay() || isAnyLayerSeeking(true)))
        joinLayerGroup();
    ZIRK_TRY(ChannelReal::setPaused(paused));
    if (!paused)
        ZIRK_TRY(mRingVoice->fadeInIfNeeded()); // now, even if the stream must still wait for a seek
    if (mWaitReason == WaitReason::Seek)
        return ZIRK_OK;
    if (isResuming || paused)
        mWaitReason = isResuming && waitsForLayers() ? WaitReason::Layers : WaitReason::None;
    return mWaitReason == WaitReason::Layers ? mRingVoice->setUnitsActive(false) : mRingVoice->setPaused(paused);
}

// Adds the stream to the layer group of the game's present frame.
//
// Some games play a song as several streams, its layers, which must stay in sync. When the host seeks in all of them,
// the seeks end one after another in the background. But the layers must start again in the same mixer block.
//
// So streams in which the host seeks during the same frame of the game, which is the time between two updates, form a
// layer group. If the host later unpauses them in one frame while some still seek, they form a new group. When the
// frame is over and no stream of the group seeks any more, all start together. A stream with a delay window joins no
// group, because the host has already set the time at which this stream starts.
void ChannelStream::joinLayerGroup()
{
    mLayerGroup = mChannel->hasPendingDelay() ? 0 : mSystem->mUpdateCount.load();
    mLayerGroupMs = nowMs();
}

bool ChannelStream::waitsForLayers() const
{
    const uint32_t msInGroup = nowMs() - mLayerGroupMs;
    if (!mLayerGroup || mSystem->mMixesInUpdate || msInGroup > kLayerTimeoutMs)
        return false;
    // Until the game's present frame is over, the host may still seek in more layers.
    return (mLayerGroup == mSystem->mUpdateCount && msInGroup < kGameFrameMs) || isAnyLayerSeeking(false);
}

bool ChannelStream::isAnyLayerSeeking(bool includePaused) const
{
    if (!mLayerGroup)
        return false;
    const SystemCrit listLock(mSystem, CRIT_STREAM_LIST);
    for (const ChannelStream *voice : mSystem->mStreamVoiceList)
        if (voice->mRingVoice && voice->mLayerGroup == mLayerGroup && voice->mWaitReason == WaitReason::Seek &&
            (includePaused || !voice->has(kVoicePaused)) && !voice->waitsForData(*voice->stream()))
            return true;
    return false;
}

// Starts this stream and all other streams of its layer group that wait, if none of them seeks any more. The caller
// holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::startLayers()
{
    if (waitsForLayers())
        return ZIRK_OK;
    const SystemCrit queueLock(mSystem, CRIT_DSP_QUEUE); // so that all units start in the same block
    const SystemCrit listLock(mSystem, CRIT_STREAM_LIST);
    for (ChannelStream *voice : mSystem->mStreamVoiceList)
    {
        if (voice->mWaitReason != WaitReason::Layers || !voice->mRingVoice ||
            (voice != this && voice->mLayerGroup != mLayerGroup))
            continue;
        voice->mWaitReason = WaitReason::None;
        voice->mRingVoice->set(kVoicePaused, voice->has(kVoicePaused));
        ZIRK_TRY(voice->mRingVoice->setUnitsActive(!voice->has(kVoicePaused)));
    }
    return ZIRK_OK;
}
