// The voice of a stream as hosts use it: its plays, pauses, loops and seeks. What its ring has, and who fills that, is
// in channelstream_ring.cpp.
//
// Where a stream stands is told by three things, and each goes its own way:
//
//     mDriven, mFinished   does it play, and has it come to its end?
//     mHold                what holds it back, beside a pause?
//     mSupply              does the ring have what comes next?
//
// A play goes from `alloc` to `stop`, which both are calls of the host. In between, who first sees that nothing
// follows, mostly the stream thread, finishes it; the system's next update stops it.
//
// What holds it back:
//
//     None   -> Seek     the host moves a non-blocking stream
//     Seek   -> Layers   a background thread has found the place, or leaves the stream where it was
//     None   -> Layers   the host lets it go on while other layers of its song seek
//     Layers -> None     the last of them is there: who sees that, mostly the stream thread, lets all go on at once
//
// Two flags of the sound are about its data and outlive the play: SOUND_ENDED, that the codec has given the last of it,
// and SOUND_RING_MOVED, that the next play can't begin with what the ring has now.
#include "channel/channelstream.h"

#include "channel/channeli.h"
#include "file/file.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/stream.h"

#include <algorithm>

constexpr uint32_t kFrameMs = 10;     // in which a host makes the calls of one frame
constexpr uint32_t kPatienceMs = 500; // with layers that seek

ChannelStream::~ChannelStream()
{
    if (mChannel) // the channel's end callback released the stream
        mChannel->forgetVoice(this);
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
    forgetLastPlay();
    ChannelI *channel = mChannel;
    Stream &stream = static_cast<Stream &>(*sound);
    Sample &ring = *stream.mRing;
    const bool whole = stream.fitsIntoRing();
    if (whole && !ring.mRefills) // it was opened without reading any samples
    {
        StreamCrit update(mSystem, mUpdating.get());
        ZIRK_TRY(stream.setPosition(0, ZIRK_TIMEUNIT_PCM));
        ZIRK_TRY(stream.flush());
    }
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        ++mPlay;
        mDriven = &channel->mOwnVoice;
        mFinished = mIsLetGo = false;
        mFrame = 0;
        mSoundLoop = here().loop;
        mIsWhole = whole;
        restartRing(stream, 0, stream.startPosition());
        if (whole)
            ring.mFilledTo = UINT64_MAX;
        ring.mWaitsForData = stream.comesInItsOwnTime();

        // A stream that fits into its ring plays like a sample. Of others, the ring goes round for ever.
        mDriven->set(~kVoiceInternal, false);
        mDriven->mChannel = channel;
        mDriven->mSound = &ring;
        mDriven->mDSP = nullptr;
        mDriven->mMode = whole ? uint32_t(mMode) : (mMode & ~kLoopModes) | ZIRK_LOOP_NORMAL;
        mDriven->mLoopPoints = whole ? LoopPoints(mLoopPoints) : LoopPoints{0, ring.mLength};
        mDriven->mLoopCount = whole ? int(mLoopCount) : -1;
    }
    ZIRK_TRY(mDriven->alloc(&ring));
    mSupply = isVirtual() ? Supply::Off : Supply::Flows;
    mMinFrequency = std::max(mDriven->mMinFrequency, 100.0f); // streams don't play backwards
    mMaxFrequency = mDriven->mMaxFrequency;
    SystemCrit list(mSystem, CRIT_STREAM_LIST);
    return mSystem->mStreamVoiceList.pushBack(this);
}

ZIRK_RESULT ChannelStream::start()
{
    ZIRK_REQUIRE(mDriven, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(mDriven->start());
    return ChannelReal::start();
}

ZIRK_RESULT ChannelStream::stop()
{
    const bool hasEnded = mFinished.exchange(true);
    if (!mDriven)
        return ChannelReal::stop();
    Stream &stream = *this->stream();
    // Waiting for the stream thread may take as long as its file. A non-blocking stream leaves that to its release, and
    // so does one that has ended by itself, which the update stops.
    const bool waits = !hasEnded && (!(stream.mMode & ZIRK_NONBLOCKING) || isInternalThread(*mSystem));
    File *const file = waits && stream.mCodec ? stream.mCodec->mFile : nullptr;
    if (file)
        file->cancel();
    {
        StreamCrit update(mSystem, mUpdating.get(), waits);
        if (file)
            file->goOn();
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        mHold = Hold::None;
        mSupply = Supply::Flows;
        ZIRK_TRY(mDriven->stop());
        if (stream.mMode & ZIRK_OPENUSER)
            stream.setFlags(SOUND_RING_MOVED); // the host makes something new for each play
        mDriven->mSound = nullptr;
        mDriven->mChannel = nullptr;
        mDriven = nullptr;
        ZIRK_TRY(ChannelReal::stop());
    }
    SystemCrit list(mSystem, CRIT_STREAM_LIST);
    IntrusiveList<ChannelStream>::unlink(this);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelStream::isPlaying(bool *playing)
{
    ZIRK_REQUIRE(playing, ZIRK_ERR_BAD_ARGUMENT);
    if (!mFinished && mDriven)
        ZIRK_TRY(followVoice());
    *playing = !mFinished;
    return ZIRK_OK;
}

// --- What the driven voice does.

ZIRK_RESULT ChannelStream::setVolume(float volume)
{
    return mDriven ? mDriven->setVolume(volume) : ZIRK_ERR_BAD_HANDLE;
}

ZIRK_RESULT ChannelStream::setFrequency(float frequency)
{
    return mDriven ? mDriven->setFrequency(frequency) : ZIRK_ERR_BAD_HANDLE;
}

ZIRK_RESULT ChannelStream::setReverbWet(int instance, float wet)
{
    return mDriven ? mDriven->setReverbWet(instance, wet) : ZIRK_ERR_BAD_HANDLE;
}

ZIRK_RESULT ChannelStream::setMode(unsigned int mode)
{
    ZIRK_REQUIRE(mDriven, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(followVoice());
    Stream &stream = *this->stream();
    const uint32_t old = stream.mMode;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        ZIRK_TRY(ChannelReal::setMode(mode));
        ZIRK_TRY(stream.setMode(mode));
        mSoundLoop.isOn = here().loop.isOn;
    }
    ZIRK_TRY(mDriven->setMode(mIsWhole ? mode : mode & ~kLoopModes));
    return (old ^ stream.mMode) & ZIRK_LOOP_NORMAL && !mIsWhole ? decodeAgain(stream) : ZIRK_OK;
}

ZIRK_RESULT ChannelStream::setLoopPoints(LoopPoints points)
{
    ZIRK_REQUIRE(mDriven, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(followVoice());
    Stream &stream = *this->stream();
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        ZIRK_TRY(ChannelReal::setLoopPoints(points));
        stream.mLoopPoints = mSoundLoop.points = points;
    }
    if (mIsWhole)
        return mDriven->setLoopPoints(points);
    return mMode & ZIRK_LOOP_NORMAL ? decodeAgain(stream) : ZIRK_OK;
}

ZIRK_RESULT ChannelStream::setLoopCount(int count)
{
    ZIRK_REQUIRE(mDriven, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(followVoice());
    Stream &stream = *this->stream();
    const bool changed = mLoopCount != count || stream.mLoopCount != count;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (changed)
            ZIRK_TRY(stream.setLoopCount(count));
        mSoundLoop.count = count;
        ZIRK_TRY(ChannelReal::setLoopCount(count));
    }
    if (mIsWhole)
        return mDriven->setLoopCount(count);
    return changed && mMode & ZIRK_LOOP_NORMAL ? decodeAgain(stream) : ZIRK_OK;
}

int ChannelStream::getLoopCount() const
{
    return mDriven && mIsWhole ? mDriven->getLoopCount() : ChannelReal::getLoopCount();
}

// --- Position.

ZIRK_RESULT ChannelStream::setPosition(uint64_t position)
{
    return setPosition(frameOf(position), ZIRK_TIMEUNIT_PCM);
}

ZIRK_RESULT ChannelStream::setPosition(uint32_t position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(mDriven, ZIRK_ERR_BAD_HANDLE);
    Stream &stream = *this->stream();
    ZIRK_REQUIRE(stream.openState() != ZIRK_OPENSTATE_SETPOSITION, ZIRK_ERR_NOT_YET_READY);
    if (unit == ZIRK_TIMEUNIT_PCMFRACTION)
        return mDriven->setPosition(position, unit);
    if (unit == ZIRK_TIMEUNIT_RAWBYTES && stream.bytesToSamples(position, &position))
        unit = ZIRK_TIMEUNIT_PCM;
    const bool loops = mMode & ZIRK_LOOP_NORMAL && getLoopCount() != 0;
    const uint64_t end = loops ? LoopPoints(mLoopPoints).end() : stream.mLength;
    ZIRK_REQUIRE(!position || position < end || unit != ZIRK_TIMEUNIT_PCM, ZIRK_ERR_BAD_POSITION);
    ZIRK_TRY(mDriven->startAt(positionOf(position)));
    bool moved = false;
    if (unit == ZIRK_TIMEUNIT_PCM)
        ZIRK_TRY(moveWithinRing(stream, position, &moved));
    if (moved)
        return ZIRK_OK;
    if (stream.mMode & ZIRK_NONBLOCKING && stream.mAsyncData && !isInternalThread(*mSystem))
    {
        ZIRK_REQUIRE(stream.canSeek(), ZIRK_ERR_SEEK_FAILED); // later it would end the stream
        {
            SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
            if (has(kVoicePlaying))
                ZIRK_TRY(followPosition(stream));
            mSoughtFrom = mPosition;
            mHold = Hold::Seek;
            joinFrame();
            if (unit == ZIRK_TIMEUNIT_PCM)
                mPosition = positionOf(position); // at once, for all who ask: nothing is heard on the way
            ZIRK_TRY(mDriven->setUnitsActive(false));
        }
        stream.mAsyncData->mSeekPosition = position;
        stream.mAsyncData->mSeekUnit = unit;
        return stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_SETPOSITION);
    }
    StreamCrit update(mSystem, mUpdating.get());
    return seek(stream, position, unit);
}

// What the ring has already needs no seek: all of a short stream, and the beginning of one that was not played. Of that
// half must be left, which lasts until there is more.
ZIRK_RESULT ChannelStream::moveWithinRing(Stream &stream, uint32_t position, bool *moved)
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    const uint32_t first = mIsWhole ? 0 : stream.startPosition();
    const bool unplayed = mChannel->mFlags & kChannelStarting && !stream.hasFlag(SOUND_RING_MOVED);
    const uint64_t turn = uint64_t(mDriven->getTurns()) * stream.mRing->mLength; // where the ring begins now
    if (unplayed && !mIsWhole && position == first && !stream.hasNewLoop())
    {
        restartRing(stream, turn, position); // whatever loops and ends it holds already
        *moved = true;
        return mDriven->setPosition(0);
    }
    const bool fresh = unplayed && (isAhead(stream, frameOf(mPosition)) || !stream.canSeek());
    const uint32_t ringLength = stream.mRing->mLength;
    *moved = position >= first && position - first < (mIsWhole ? ringLength : fresh ? ringLength / 2 : 0);
    if (!*moved)
        return ZIRK_OK;
    const uint32_t skipped = position - first;
    ZIRK_TRY(mDriven->setPosition(positionOf(skipped)));
    if (!mIsWhole)
        restartRing(stream, turn, first);
    mPlace = turn + skipped;
    mPosition = positionOf(position);
    stream.mLoopsLeft = mLoopCount;
    return ZIRK_OK;
}

// Where it is now, and not where the stream thread saw it last.
ZIRK_RESULT ChannelStream::getPosition(uint64_t *position)
{
    ZIRK_REQUIRE(position, ZIRK_ERR_BAD_ARGUMENT);
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    *position = mPosition;
    if (!mDriven || !mSound || !has(kVoicePlaying) || mHold == Hold::Seek)
        return ZIRK_OK;
    const Stream &stream = *this->stream();
    if (mIsWhole)
        return mDriven->getPosition(position);
    uint64_t place = 0;
    ZIRK_TRY(measure(stream, &place));
    *position = positionOf(placeAt(stream, place).frame);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelStream::getPosition(uint32_t *position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(position && mSound, ZIRK_ERR_BAD_ARGUMENT);
    if (unit == ZIRK_TIMEUNIT_PCMFRACTION && mDriven)
        return mDriven->getPosition(position, unit);
    if (mDriven && stream()->mCodec->mDescription.getmusicnumchannels) // rows and orders of what is heard
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        const Stream &stream = *this->stream();
        uint64_t place = 0;
        ZIRK_TRY(measure(stream, &place));
        uint64_t heard = place, read = stream.mRing->mFilledTo;
        if (stream.hasFlag(SOUND_ENDED)) // the ring goes on with silence, the song doesn't
            heard = placeAt(stream, place).frame, read = stream.mPosition;
        stream.mCodec->mFramesAhead = uint32_t(read - std::min(heard, read));
    }
    return stream()->getPosition(position, unit);
}

// It goes on in the same bars. What the ring holds is still as it was: the new time counts from behind that on. A song
// that has not begun is decoded anew.
ZIRK_RESULT ChannelStream::setMusicSpeed(SoundI &sound, float speed, double factor)
{
    Stream &stream = static_cast<Stream &>(sound);
    if (mDriven && mSound == &stream)
        ZIRK_TRY(mChannel->updateSyncPoints(false)); // the host may stop it there
    bool isAtStart = false;
    {
        const StreamCrit update(mSystem, mUpdating.get());
        const SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mDriven || mSound != &stream)
            return stream.setSpeed(speed, factor);
        ZIRK_TRY(followPosition(stream));
        const uint32_t before = frameOf(mPosition);
        const double round = double(readTo(stream, before)) - double(stream.mPosition); // it has gone back already
        ZIRK_TRY(stream.setSpeed(speed, factor));
        const uint64_t filledTo = stream.mRing->mFilledTo, ahead = filledTo - std::min(mPlace, filledTo);
        const double position = double(stream.mPosition) + round * factor - double(ahead);
        mPosition = positionOf(saturate<uint32_t>(position));
        mStandsUntil = position < 0 ? mPlace + uint64_t(-position) : 0;
        mLoopPoints = stretched(LoopPoints(mLoopPoints), factor);
        mSoundLoop.points = stretched(mSoundLoop.points, factor);
        isAtStart = before == stream.startPosition();
    }
    ZIRK_TRY(mChannel->updateSyncPoints(true));
    return isAtStart ? decodeAgain(stream) : ZIRK_OK;
}

// --- What holds it back: pauses, seeks and layers.

// Fills the ring from another place of the stream. The caller holds CRIT_STREAM_UPDATE, or is the background thread for
// which the stream waits.
ZIRK_RESULT ChannelStream::seek(Stream &stream, uint32_t position, ZIRK_TIMEUNIT unit)
{
    StreamPlace next;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mDriven || mSound != &stream)
            return ZIRK_OK;
        next = {0, position, here().loop};
        if (unit == ZIRK_TIMEUNIT_PCM) // the host may have set another loop since it asked for this
            next = next.insideLoop();
        ZIRK_TRY(mDriven->setUnitsActive(false));
    }
    ZIRK_TRY(mSystem->flushDSPQueueCmd(true)); // from here on the mixer does not read the ring
    const LoopPoints asked = next.loop.points;
    const uint32_t before = stream.mPosition;
    ZIRK_RESULT result = stream.setPosition(next.frame, unit);
    const uint32_t now = stream.mPosition;
    // A host's own stream that can't go back either has not moved.
    const bool stays =
        result != ZIRK_OK && stream.mMode & ZIRK_OPENUSER && stream.setPosition(before, ZIRK_TIMEUNIT_PCM) != ZIRK_OK;
    if (result == ZIRK_OK)
        result = stream.flush(next.loop);
    // The next play can't begin with what the ring has now.
    if (stream.canSeek() && (result != ZIRK_OK || now != stream.startPosition()))
        stream.setFlags(SOUND_RING_MOVED);

    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mDriven || mSound != &stream)
        return ZIRK_OK; // stopped meanwhile
    learnLoopEnd(asked, next.loop.points);
    if (result == ZIRK_OK)
    {
        restartRing(stream, uint64_t(mDriven->getTurns()) * stream.mRing->mLength,
                    unit == ZIRK_TIMEUNIT_PCM ? position : now);
        ZIRK_TRY(mDriven->rewind());
    }
    else if (stream.canSeek() && !stays) // the sound goes on where it was, which its codec has left
    {
        stream.mPosition = kUnknownLength;
        worsen(Supply::Stale);
    }
    if (stream.isMediumGone())
        worsen(Supply::Late);
    if (mHold == Hold::None) // else finishSeek lets it go on
        ZIRK_TRY(mDriven->setUnitsActive(!has(kVoicePaused)));
    return result;
}

Stream *ChannelStream::playedStream() const
{
    const SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    return mDriven ? stream() : nullptr;
}

// The source may be slow, and others who need the lock should not wait. Threads that refill streams leave this one
// alone from their next look at the open state on. A song lies in memory, and who changes its speed changes what its
// positions mean: that waits.
ZIRK_RESULT ChannelStream::finishSeek()
{
    StreamCrit update(mSystem, mUpdating.get());
    Stream *const stream = playedStream();
    if (!stream)
        return ZIRK_OK;
    const uint32_t position = stream->mAsyncData->mSeekPosition;
    if (!stream->mCodec->mDescription.setmusicspeed)
        update.leave();
    const ZIRK_RESULT result = seek(*stream, position, stream->mAsyncData->mSeekUnit);
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    mHold = Hold::None;
    if (mDriven && mSound == stream)
    {
        if (result != ZIRK_OK) // it goes on where it was
        {
            mPosition = mSoughtFrom;
            set(kVoiceWentBack);
        }
        mHold = Hold::Layers;
        ZIRK_TRY(goOnWithLayers());
    }
    lock.leave();
    update.leave();
    const ZIRK_RESULT refilled = mSupply == Supply::Stale ? finishRefill() : ZIRK_OK; // also when the loop has changed
    return result == ZIRK_OK ? refilled : result;
}

ZIRK_RESULT ChannelStream::setPaused(bool paused)
{
    ZIRK_REQUIRE(mDriven, ZIRK_ERR_BAD_HANDLE);
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    const bool goesOn = !paused && has(kVoicePaused);
    if (goesOn && (mChannel->isOnTheClock() || isAnyLayerSeeking(true)))
        joinFrame();
    ZIRK_TRY(ChannelReal::setPaused(paused));
    if (!paused)
        ZIRK_TRY(mDriven->fadeInIfMoved()); // also when it is heard later
    if (mHold == Hold::Seek)
        return ZIRK_OK;
    if (goesOn || paused)
        mHold = goesOn && waitsForLayers() ? Hold::Layers : Hold::None;
    return mHold == Hold::Layers ? mDriven->setUnitsActive(false) : mDriven->setPaused(paused);
}

// The layers of a song seek one after another. So streams that the host plays again or moves in the same frame, or lets
// go on while they seek, are heard again in the same block: when that frame is over, and the last of them is there.
void ChannelStream::joinFrame()
{
    mFrame = mChannel->isOnTheClock() ? 0 : mSystem->mUpdateCount.load();
    mMovedMs = nowMs();
}

bool ChannelStream::waitsForLayers() const
{
    const uint32_t sinceMs = nowMs() - mMovedMs;
    if (!mFrame || mSystem->mMixesInUpdate || sinceMs > kPatienceMs)
        return false;
    return (mFrame == mSystem->mUpdateCount && sinceMs < kFrameMs) || isAnyLayerSeeking(false);
}

bool ChannelStream::isAnyLayerSeeking(bool orPaused) const
{
    if (!mFrame)
        return false;
    const SystemCrit list(mSystem, CRIT_STREAM_LIST);
    for (const ChannelStream *voice : mSystem->mStreamVoiceList)
        if (voice->mDriven && voice->mFrame == mFrame && voice->mHold == Hold::Seek &&
            (orPaused || !voice->has(kVoicePaused)) && !voice->waitsForData(*voice->stream()))
            return true;
    return false;
}

// The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::goOnWithLayers()
{
    if (waitsForLayers())
        return ZIRK_OK;
    const SystemCrit queue(mSystem, CRIT_DSP_QUEUE); // all units start in one block
    const SystemCrit list(mSystem, CRIT_STREAM_LIST);
    for (ChannelStream *voice : mSystem->mStreamVoiceList)
    {
        if (voice->mHold != Hold::Layers || !voice->mDriven || (voice != this && voice->mFrame != mFrame))
            continue;
        voice->mHold = Hold::None;
        voice->mDriven->set(kVoicePaused, voice->has(kVoicePaused));
        ZIRK_TRY(voice->mDriven->setUnitsActive(!voice->has(kVoicePaused)));
    }
    return ZIRK_OK;
}
