#include "channel/channelstream.h"

#include "channel/channeli.h"
#include "file/file.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/stream.h"

#include <algorithm>

constexpr uint32_t kLooksInReserve = 3; // of the stream thread, that the ring must last
constexpr uint32_t kShortRingMs = 150;

uint32_t ChannelStream::startOf(const Stream &stream)
{
    const auto *parent = static_cast<const Stream *>(stream.mSubSoundParent);
    return parent ? parent->mInitialPosition : stream.mInitialPosition;
}

static bool canSeek(const Stream &stream)
{
    const File *file = stream.mCodec->mFile;
    return !file || file->has(File::SEEKABLE);
}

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
        mFinished = false;
        mSoundLoopCount = stream.mLoopCount;
        restartRing(stream, 0, startOf(stream));
        if (whole)
            ring.mFilledTo = UINT64_MAX;

        // A stream that fits into its ring plays like a sample. Of others, the ring goes round for ever.
        mDriven->set(~kVoiceInternal, false);
        mDriven->mChannel = channel;
        mDriven->mSound = &ring;
        mDriven->mDSP = nullptr;
        mDriven->mMode = whole ? uint32_t(mMode) : (mMode & ~kLoopModes) | ZIRK_LOOP_NORMAL;
        mDriven->mLoopStart = whole ? uint32_t(mLoopStart) : 0;
        mDriven->mLoopLength = whole ? uint32_t(mLoopLength) : ring.mLength;
        mDriven->mLoopCount = whole ? int(mLoopCount) : -1;
    }
    for (SoundI *played = sound; played; played = played->mSubSoundParent)
    {
        played->clearFlags(SOUND_THREAD_FINISHED | SOUND_IN_RING);
        if (whole)
            played->setFlags(SOUND_IN_RING);
    }
    ZIRK_TRY(mDriven->alloc(&ring));
    set(kVoiceVirtual, mDriven->has(kVoiceVirtual));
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
    if (waits && stream.mCodec && stream.mCodec->mFile)
        stream.mCodec->mFile->cancel();
    {
        StreamCrit update(mSystem, mUpdating.get(), waits);
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        ZIRK_TRY(mDriven->stop());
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

ZIRK_RESULT ChannelStream::setPaused(bool paused)
{
    ZIRK_REQUIRE(mDriven, ZIRK_ERR_BAD_HANDLE);
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    ZIRK_TRY(ChannelReal::setPaused(paused));
    if (!paused)
        ZIRK_TRY(mDriven->fadeInIfMoved()); // also when a seek still holds it
    return has(kVoiceHoldPause) ? ZIRK_OK : mDriven->setPaused(paused);
}

// --- Real and virtual.

// While virtual, nothing is decoded. On the way back the stream thread or a background thread brings fresh data first.
ZIRK_RESULT ChannelStream::setVirtual(bool wanted)
{
    ZIRK_REQUIRE(mDriven, ZIRK_ERR_BAD_HANDLE);
    Stream &stream = *this->stream();
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!wanted && has(kVoiceVirtual))
    {
        set(kVoiceVirtual, false);
        if (!stream.hasFlag(SOUND_IN_RING) && stream.hasFlag(SOUND_RING_MOVED) && !has(kVoiceHoldPause) &&
            !hasWhatFollows(stream))
        {
            set(kVoiceRefill);
            if (refillsInBackground(stream))
                ZIRK_TRY(stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY));
            else if (mSystem->mMixesInUpdate) // the next block is mixed before the others are refilled
            {
                lock.leave();
                ZIRK_TRY(finishRefill());
                lock.enter();
                ZIRK_REQUIRE(mDriven, ZIRK_OK);
            }
        }
    }
    if (has(kVoiceRefill) && !wanted)
        return ZIRK_OK;
    ZIRK_TRY(mDriven->setVirtual(wanted));
    if (wanted && mDriven->has(kVoiceVirtual))
    {
        set(kVoiceVirtual);
        set(kVoiceRefill | kVoiceMissed, false);
        stream.setFlags(SOUND_RING_MOVED);
    }
    return ZIRK_OK;
}

// Who mixes ahead of time would not wait for a background thread, and miss what that brings.
bool ChannelStream::refillsInBackground(const Stream &stream) const
{
    return stream.mMode & ZIRK_NONBLOCKING && stream.mAsyncData && !mSystem->mMixesInUpdate;
}

bool ChannelStream::isVirtual() const
{
    return mDriven && mDriven->has(kVoiceVirtual);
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
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL); // followSound compares the two
        ZIRK_TRY(ChannelReal::setMode(mode));
        ZIRK_TRY(stream.setMode(mode));
    }
    const bool whole = stream.hasFlag(SOUND_IN_RING);
    ZIRK_TRY(mDriven->setMode(whole ? mode : mode & ~kLoopModes));
    return (old ^ stream.mMode) & ZIRK_LOOP_NORMAL && !whole ? decodeAgain(stream) : ZIRK_OK;
}

ZIRK_RESULT ChannelStream::setLoopPoints(uint32_t start, uint32_t length)
{
    ZIRK_REQUIRE(mDriven, ZIRK_ERR_BAD_HANDLE);
    ZIRK_TRY(followVoice());
    Stream &stream = *this->stream();
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        ZIRK_TRY(ChannelReal::setLoopPoints(start, length));
        ZIRK_TRY(stream.setLoopPoints(start, ZIRK_TIMEUNIT_PCM, start + length - 1, ZIRK_TIMEUNIT_PCM));
    }
    if (stream.hasFlag(SOUND_IN_RING))
        return mDriven->setLoopPoints(start, length);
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
        mSoundLoopCount = count;
        ZIRK_TRY(ChannelReal::setLoopCount(count));
    }
    if (stream.hasFlag(SOUND_IN_RING))
        return mDriven->setLoopCount(count);
    return changed && mMode & ZIRK_LOOP_NORMAL ? decodeAgain(stream) : ZIRK_OK;
}

int ChannelStream::getLoopCount() const
{
    const bool whole = mDriven && stream()->hasFlag(SOUND_IN_RING);
    return whole ? mDriven->getLoopCount() : ChannelReal::getLoopCount();
}

// --- Position.

// The ring is full. Its next sample is at `place`, and is the stream's `position`. The caller holds
// CRIT_STREAM_CHANNEL.
void ChannelStream::restartRing(const Stream &stream, uint64_t place, uint32_t position)
{
    mPlace = place;
    mPosition = positionOf(position);
    stream.mRing->mFilledTo = place + stream.mRing->mLength;
    set(kVoiceMissed, false);
}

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
    const uint32_t end = loops ? mLoopStart + mLoopLength : stream.mLength;
    ZIRK_REQUIRE(!position || position < end || unit != ZIRK_TIMEUNIT_PCM, ZIRK_ERR_BAD_POSITION);
    if (position && mChannel->mFlags & kChannelStarting)
        mDriven->set(kVoiceMoved);
    bool moved = false;
    if (unit == ZIRK_TIMEUNIT_PCM)
        ZIRK_TRY(moveWithinRing(stream, position, &moved));
    if (moved)
        return ZIRK_OK;
    if (stream.mMode & ZIRK_NONBLOCKING && stream.mAsyncData && !isInternalThread(*mSystem))
    {
        {
            SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
            set(kVoiceHoldPause);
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
    const bool whole = stream.hasFlag(SOUND_IN_RING);
    const uint32_t first = whole ? 0 : startOf(stream);
    const bool unplayed = mChannel->mFlags & kChannelStarting && !stream.hasFlag(SOUND_RING_MOVED);
    const uint64_t turn = uint64_t(mDriven->getTurns()) * stream.mRing->mLength; // where the ring begins now
    if (unplayed && !whole && position == first && !stream.hasNewLoop())
    {
        restartRing(stream, turn, position); // whatever loops and ends it holds already
        *moved = true;
        return mDriven->setPosition(0);
    }
    const bool fresh = unplayed && (isAhead(stream, frameOf(mPosition)) || !canSeek(stream));
    const uint32_t ringLength = stream.mRing->mLength;
    *moved = position >= first && position - first < (whole ? ringLength : fresh ? ringLength / 2 : 0);
    if (!*moved)
        return ZIRK_OK;
    const uint32_t skipped = position - first;
    ZIRK_TRY(mDriven->setPosition(positionOf(skipped)));
    if (!whole)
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
    if (!mDriven || !mSound || !has(kVoicePlaying) || has(kVoiceHoldPause))
        return ZIRK_OK;
    const Stream &stream = *this->stream();
    if (stream.hasFlag(SOUND_IN_RING))
        return mDriven->getPosition(position);
    uint64_t place = 0;
    ZIRK_TRY(measure(stream, &place));
    int loopsLeft = mLoopCount;
    *position = positionAt(stream, place, &loopsLeft);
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
        uint64_t place = 0;
        ZIRK_TRY(measure(*stream(), &place));
        const uint64_t filledTo = stream()->mRing->mFilledTo;
        stream()->mCodec->mFramesAhead = uint32_t(filledTo - std::min(place, filledTo));
    }
    return stream()->getPosition(position, unit);
}

// Where the driven voice is in the ring now. The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::measure(const Stream &stream, uint64_t *place) const
{
    const uint64_t turns = mDriven->getTurns(); // before the position
    uint64_t position = 0;
    ZIRK_TRY(mDriven->getPosition(&position));
    *place = turns * stream.mRing->mLength + frameOf(position);
    if (*place < mPlace) // it has come round just now, and not counted that yet
        *place += stream.mRing->mLength;
    return ZIRK_OK;
}

// The codec goes where the voice is to go on, with the loops that the voice has left.
ZIRK_RESULT ChannelStream::moveStream(Stream &stream, uint32_t position, ZIRK_TIMEUNIT unit)
{
    stream.mLoopsLeft = mLoopCount;
    ZIRK_TRY(stream.setPosition(position, unit));
    stream.mLoopsLeft = mLoopCount;
    return ZIRK_OK;
}

// Fills the ring from another place of the stream. The caller holds CRIT_STREAM_UPDATE, or is the background thread for
// which the stream waits.
ZIRK_RESULT ChannelStream::seek(Stream &stream, uint32_t position, ZIRK_TIMEUNIT unit)
{
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mDriven || mSound != &stream)
            return ZIRK_OK;
        ZIRK_TRY(mDriven->setUnitsActive(false));
    }
    ZIRK_TRY(mSystem->flushDSPQueueCmd(true)); // from here on the mixer does not read the ring
    ZIRK_RESULT result = moveStream(stream, position, unit);
    const uint32_t now = stream.mPosition;
    if (result == ZIRK_OK)
        result = stream.flush();
    // The next play can't begin with what the ring has now.
    if (canSeek(stream) && (result != ZIRK_OK || now != startOf(stream)))
        stream.setFlags(SOUND_RING_MOVED);

    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mDriven || mSound != &stream)
        return ZIRK_OK; // stopped meanwhile
    if (result == ZIRK_OK)
    {
        restartRing(stream, uint64_t(mDriven->getTurns()) * stream.mRing->mLength, now);
        ZIRK_TRY(mDriven->rewind());
    }
    if (stream.isMediumGone())
        set(kVoiceMissed);
    if (!has(kVoiceHoldPause)) // else finishSeek lets it go on
        ZIRK_TRY(mDriven->setUnitsActive(!has(kVoicePaused)));
    return result;
}

// The source may be slow, and others who need the lock should not wait. Threads that refill streams leave this one
// alone from their next look at the open state on.
ZIRK_RESULT ChannelStream::finishSeek(uint32_t position, ZIRK_TIMEUNIT unit)
{
    StreamCrit(mSystem, mUpdating.get()).leave();
    Stream *stream;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mDriven)
            return ZIRK_OK;
        stream = this->stream();
    }
    const ZIRK_RESULT result = seek(*stream, position, unit);
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    set(kVoiceHoldPause, false);
    if (mDriven && mSound == stream)
    {
        mDriven->set(kVoicePaused, has(kVoicePaused));
        // Nobody refills a stream that failed: its ring would go round for ever.
        ZIRK_TRY(result == ZIRK_OK ? mDriven->setUnitsActive(!has(kVoicePaused)) : finish(*stream));
    }
    lock.leave();
    return result == ZIRK_OK && has(kVoiceRefill) ? finishRefill() : result; // the loop has changed meanwhile
}

// Does the ring hold enough of what comes next, before any loop or end? Most loops end far behind it.
bool ChannelStream::isAhead(const Stream &stream, uint32_t position) const
{
    const uint64_t filledTo = stream.mRing->mFilledTo, ahead = filledTo - std::min(mPlace, filledTo);
    const uint64_t read = position + ahead;
    const bool loops = mMode & ZIRK_LOOP_NORMAL && mLoopCount != 0;
    return ahead >= stream.mRing->mLength / 2 && stream.mPosition == read && !stream.hasFlag(SOUND_ENDED) &&
           (!loops || read <= uint64_t(mLoopStart) + mLoopLength);
}

// After a pause or a short absence it has. The caller holds CRIT_STREAM_CHANNEL, and no refill is under way.
bool ChannelStream::hasWhatFollows(const Stream &stream)
{
    return followPosition(stream) == ZIRK_OK && stream.mLoopsLeft == mLoopCount && isAhead(stream, frameOf(mPosition));
}

// Brings the stream's data to where the driven voice is in the ring now, so that it goes on where it would have been.
// The caller holds CRIT_STREAM_UPDATE.
ZIRK_RESULT ChannelStream::refill(Stream &stream)
{
    const uint32_t ringLength = stream.mRing->mLength;
    uint64_t place;
    uint32_t next;
    int loopsLeft;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mDriven || mSound != &stream)
            return ZIRK_OK;
        ZIRK_TRY(followPosition(stream));
        place = mPlace;
        const uint32_t position = frameOf(mPosition);
        loopsLeft = mLoopCount;
        next = enterLoop(position, &loopsLeft);
        if (next && next >= stream.mLength)
        {
            set(kVoiceRefill); // nothing follows: the next look ends the voice
            return ZIRK_OK;
        }
        if (isAhead(stream, position))
        {
            stream.mLoopsLeft = mLoopCount;
            set(kVoiceRefill | kVoiceMissed, false);
            return ZIRK_OK;
        }
        set(kVoiceMissed, false);
    }
    const uint32_t play = mPlay;
    const uint32_t loopLength = stream.mLoopLength;
    ZIRK_RESULT result = ZIRK_OK;
    if (canSeek(stream)) // else it goes on with what comes
        result = moveStream(stream, next, ZIRK_TIMEUNIT_PCM);
    stream.mLoopsLeft = loopsLeft;
    if (result == ZIRK_OK)
        result = stream.fill(uint32_t(place % ringLength), ringLength, true);
    stream.setFlags(SOUND_RING_MOVED);

    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mDriven || mPlay != play)
        return ZIRK_OK;
    learnLoopEnd(stream, loopLength);
    stream.mRing->mFilledTo = place + (result == ZIRK_OK ? ringLength : 0);
    set(kVoiceRefill, false);
    const File *const file = stream.mCodec->mFile;
    if (stream.isMediumGone() || (result != ZIRK_OK && file && file->isCancelled()))
        set(kVoiceMissed);                // it tries again
    else if (result == ZIRK_ERR_FILE_EOF) // its length was a guess
        return finish(stream);
    else if (result != ZIRK_OK)
        return giveUp(stream, result);
    return ZIRK_OK;
}

// The loop has changed, and the ring holds what would have followed before.
ZIRK_RESULT ChannelStream::decodeAgain(Stream &stream)
{
    if (has(kVoiceVirtual))
        stream.setFlags(SOUND_RING_MOVED); // it is decoded when it is heard again
    if (mFinished || has(kVoiceVirtual | kVoiceRefill) || !canSeek(stream))
        return ZIRK_OK; // is about to happen, or never will
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        const bool seeks = has(kVoiceHoldPause), inBackground = refillsInBackground(stream);
        if (seeks || inBackground)
            set(kVoiceRefill);
        if (seeks)
            return ZIRK_OK; // who seeks reads the file without a lock, and refills the ring after that
        if (inBackground)
            return stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY);
    }
    StreamCrit update(mSystem, mUpdating.get());
    return refill(stream);
}

ZIRK_RESULT ChannelStream::finishRefill()
{
    StreamCrit update(mSystem, mUpdating.get());
    Stream *stream;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mDriven)
            return ZIRK_OK;
        stream = this->stream();
    }
    return refill(*stream);
}

// --- The stream thread.

// Before the loop changes: what was played until now was played in the old one. It may have come to its end there,
// while the stream thread has not.
ZIRK_RESULT ChannelStream::followVoice()
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    Stream &stream = *this->stream();
    if (!has(kVoicePlaying) || has(kVoiceHoldPause) || stream.hasFlag(SOUND_IN_RING))
        return ZIRK_OK;
    ZIRK_TRY(followPosition(stream));
    return isOver(stream) ? finish(stream) : ZIRK_OK;
}

// A file may hold less than it says. That it holds as much is only known when it has come so far, or when nothing else
// could be heard.
bool ChannelStream::isOver(const Stream &stream) const
{
    const bool ended = stream.hasFlag(SOUND_ENDED);
    const uint32_t end = ended ? std::min<uint32_t>(stream.mPosition, stream.mLength) : stream.mLength;
    const bool ranDry = mPlace >= stream.mRing->mFilledTo && !stream.mIsLengthGuessed;
    return frameOf(mPosition) >= end && (ended || has(kVoiceVirtual | kVoiceRefill) || ranDry);
}

// The host may change the loop of the sound too while it plays.
bool ChannelStream::followSound(const Stream &stream)
{
    const bool newCount = mSoundLoopCount != stream.mLoopCount;
    if (!newCount && !((mMode ^ stream.mMode) & ZIRK_LOOP_NORMAL) && mLoopStart == stream.mLoopStart &&
        mLoopLength == stream.mLoopLength)
        return false;
    mMode = (mMode & ~kLoopModes) | (stream.mMode & kLoopModes);
    mLoopStart = stream.mLoopStart;
    mLoopLength = stream.mLoopLength;
    if (newCount)
        mLoopCount = mSoundLoopCount = stream.mLoopCount;
    return true;
}

// A loop may go up to an end that was a guess before this fill. To know it now is no change by the host. The caller
// holds CRIT_STREAM_CHANNEL.
void ChannelStream::learnLoopEnd(const Stream &stream, uint32_t lengthBefore)
{
    if (mLoopLength == lengthBefore)
        mLoopLength = stream.mLoopLength;
}

bool ChannelStream::isThroughLoop(uint64_t position, int loopsLeft) const
{
    return mMode & ZIRK_LOOP_NORMAL && loopsLeft != 0 && mLoopLength && position >= uint64_t(mLoopStart) + mLoopLength;
}

// Where the voice goes on. From behind a loop that was set meanwhile it goes into that, as a sample does.
uint32_t ChannelStream::enterLoop(uint32_t position, int *loopsLeft) const
{
    if (!isThroughLoop(position, *loopsLeft))
        return position;
    *loopsLeft -= *loopsLeft > 0;
    return mLoopStart + (position - mLoopStart) % mLoopLength;
}

// Where in the stream the voice is when it has come so far in the ring, and how many loops it then has left. A station
// waits while there is nothing in the ring; for all others time goes on.
uint64_t ChannelStream::positionAt(const Stream &stream, uint64_t place, int *loopsLeft) const
{
    if (!canSeek(stream))
        place = std::clamp(place, mPlace, std::max<uint64_t>(mPlace, stream.mRing->mFilledTo));
    const uint64_t consumed = place - mPlace;
    ZIRK_REQUIRE(consumed, mPosition);
    uint64_t position = enterLoop(frameOf(mPosition), loopsLeft) + consumed;
    if (isThroughLoop(position, *loopsLeft))
    {
        uint64_t loops = (position - mLoopStart) / mLoopLength;
        if (*loopsLeft > 0)
        {
            loops = std::min<uint64_t>(loops, uint64_t(*loopsLeft));
            *loopsLeft -= int(loops);
        }
        position -= loops * mLoopLength;
    }
    if (stream.mLength == kUnknownLength)
        position %= kUnknownLength; // as the stream counts
    return positionOf(uint32_t(std::min<uint64_t>(position, stream.mLength)));
}

// The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::followPosition(const Stream &stream)
{
    uint64_t place = 0;
    ZIRK_TRY(measure(stream, &place));
    int loopsLeft = mLoopCount;
    mPosition = positionAt(stream, place, &loopsLeft);
    mLoopCount = loopsLeft;
    mPlace = place;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelStream::finish(Stream &stream)
{
    mFinished = true;
    stream.setFlags(SOUND_ENDED);
    return mDriven->setUnitsActive(false);
}

// A stream that lies in its ring as a whole plays by itself, and only has to be told of a new loop.
ZIRK_RESULT ChannelStream::followSample(const Stream &stream, uint64_t position)
{
    mPosition = position;
    mLoopCount = mDriven->getLoopCount();
    if (!followSound(stream))
        return ZIRK_OK;
    ZIRK_TRY(mDriven->setMode(mMode & kLoopModes));
    ZIRK_TRY(mDriven->setLoopPoints(mLoopStart, mLoopLength));
    return mDriven->setLoopCount(mLoopCount);
}

bool ChannelStream::hasShortRing() const
{
    const Stream *const stream = this->stream();
    return stream && !stream->hasFlag(SOUND_IN_RING) &&
           stream->mRing->mLength < uint32_t(stream->mDefaultFrequency) * kShortRingMs / 1000;
}

ZIRK_RESULT ChannelStream::updateStream()
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mDriven || !has(kVoicePlaying))
        return ZIRK_OK;
    Stream &stream = *this->stream();
    ZIRK_REQUIRE(stream.openState() == ZIRK_OPENSTATE_READY, ZIRK_ERR_NOT_YET_READY);

    bool playing = false;
    ZIRK_TRY(mDriven->isPlaying(&playing));
    if (!playing)
        return finish(stream);
    if (stream.hasFlag(SOUND_IN_RING))
    {
        uint64_t position = 0;
        ZIRK_TRY(mDriven->getPosition(&position));
        return followSample(stream, position);
    }
    ZIRK_TRY(followPosition(stream));
    if (followSound(stream))
    {
        lock.leave();
        return decodeAgain(stream);
    }
    if (isOver(stream))
        return finish(stream);
    if (has(kVoiceVirtual))
        return ZIRK_OK;
    if (has(kVoiceRefill))
    {
        lock.leave();
        return refillsInBackground(stream) ? ZIRK_OK : refill(stream);
    }
    return replaceConsumed(stream, lock);
}

// Block by block, decodes what follows in the place of what was played. While that goes on, `lock` is free: it may come
// back to another play.
ZIRK_RESULT ChannelStream::replaceConsumed(Stream &stream, SystemCrit &lock)
{
    const uint32_t play = mPlay;
    const uint32_t ringLength = stream.mRing->mLength;
    std::atomic<uint64_t> &filledTo = stream.mRing->mFilledTo;
    const uint64_t pace = mPlace - std::min(mPlace, mLastLook); // since then
    mLastLook = mPlace;
    // What interpolation looks back at stays.
    while (mPlace + ringLength >= filledTo + stream.mBlockLength + Sample::kPaddingFrames)
    {
        File *const file = stream.mCodec->mFile;
        const uint32_t bytes = stream.fileBytesFor(stream.mBlockLength);
        if (file && file->isStarving(bytes))
        {
            if (filledTo > mPlace + std::max<uint64_t>(ringLength / 8, kLooksInReserve * pace))
                return ZIRK_OK; // the ring lasts a while
            lock.leave();
            const bool comes = file->isAboutToCome(bytes);
            lock.enter();
            if (!comes || !mDriven || mPlay != play)
                return ZIRK_OK;
        }
        if (!canSeek(stream)) // it goes on with what comes
            filledTo = std::max<uint64_t>(filledTo, mPlace);
        // What is not far behind catches up sooner than a seek would.
        if (has(kVoiceMissed) || mPlace > filledTo + ringLength)
        {
            lock.leave();
            return refill(stream);
        }
        const uint32_t offset = uint32_t(filledTo % ringLength);
        const uint32_t chunk = std::min(stream.mBlockLength, ringLength - offset);
        stream.setFlags(SOUND_RING_MOVED);
        const uint32_t loopLength = stream.mLoopLength;
        lock.leave();
        const ZIRK_RESULT result = stream.fill(offset, chunk);
        lock.enter();
        if (!mDriven || mPlay != play)
            return ZIRK_OK;
        learnLoopEnd(stream, loopLength);
        const bool isGone = result != ZIRK_OK && stream.isMediumGone();
        if (result != ZIRK_OK && !isGone)
            return giveUp(stream, result);
        if (isGone && canSeek(stream))
        {
            set(kVoiceMissed);
            return ZIRK_OK;
        }
        filledTo += chunk;
    }
    return ZIRK_OK;
}

// Nobody refills a stream that failed: its ring would go round for ever. The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::giveUp(Stream &stream, ZIRK_RESULT result)
{
    stream.setResult(result);
    stream.setOpenState(ZIRK_OPENSTATE_ERROR);
    ZIRK_TRY(finish(stream));
    return result;
}
