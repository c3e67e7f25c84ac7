#include "channel/channelstream.h"

#include "channel/channeli.h"
#include "file/file.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/stream.h"

#include <algorithm>
#include <optional>

constexpr uint32_t kLooksInReserve = 3; // of the stream thread, that the ring must last
constexpr uint32_t kShortRingMs = 150;

// What the driven voice has played since the last look.
struct ChannelStream::Played
{
    uint32_t frames = 0;
    uint32_t ringPosition = 0;
    uint32_t turns = 0;
};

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
        SystemCrit update(mSystem, CRIT_STREAM_UPDATE);
        ZIRK_TRY(stream.setPosition(0, ZIRK_TIMEUNIT_PCM));
        ZIRK_TRY(stream.flush());
    }
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        ++mPlay;
        mLastTurns = 0;
        mDriven = &channel->mOwnVoice;
        mFinished = false;
        mSoundLoopCount = stream.mLoopCount;
        restartRing(0, startOf(stream));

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
    mFinished = true;
    if (!mDriven)
        return ChannelReal::stop();
    Stream &stream = *this->stream();
    // Waiting for the stream thread may take as long as its file. A non-blocking stream leaves that to its release.
    const bool waits = !(stream.mMode & ZIRK_NONBLOCKING) || isInternalThread(*mSystem);
    if (waits && stream.mCodec && stream.mCodec->mFile)
        stream.mCodec->mFile->cancel();
    {
        std::optional<SystemCrit> update;
        if (waits)
            update.emplace(mSystem, CRIT_STREAM_UPDATE);
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        ZIRK_TRY(mDriven->stop());
        mDriven->mSound = nullptr;
        mDriven->mChannel = nullptr;
        mDriven = nullptr;
        ZIRK_TRY(ChannelReal::stop());
    }
    SystemCrit list(mSystem, CRIT_STREAM_LIST);
    if (mSystem->mStreamNext == this)
        mSystem->mStreamNext = mSystem->mStreamVoiceList.next(this);
    if (mSystem->mStreamCurrent == this)
        mSystem->mStreamCurrent = nullptr;
    IntrusiveList<ChannelStream>::unlink(this);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelStream::isPlaying(bool *playing)
{
    ZIRK_REQUIRE(playing, ZIRK_ERR_BAD_ARGUMENT);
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

ZIRK_RESULT ChannelStream::isVirtual(bool *isVirtual)
{
    ZIRK_REQUIRE(isVirtual, ZIRK_ERR_BAD_ARGUMENT);
    *isVirtual = mDriven && mDriven->has(kVoiceVirtual);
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

ZIRK_RESULT ChannelStream::getLoopCount(int *count)
{
    const bool whole = mDriven && stream()->hasFlag(SOUND_IN_RING);
    return whole ? mDriven->getLoopCount(count) : ChannelReal::getLoopCount(count);
}

// --- Position.

// The ring's next sample is `ringPosition`, and is the stream's `position`. The caller holds CRIT_STREAM_CHANNEL.
void ChannelStream::restartRing(uint32_t ringPosition, uint32_t position)
{
    mLastRingPosition = mWritePosition = ringPosition;
    mToRefill = mSilence = 0;
    set(kVoiceMissed, false);
    mPosition = positionOf(position);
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
    int loopsLeft = 0;
    ZIRK_TRY(getLoopCount(&loopsLeft));
    const bool loops = mMode & ZIRK_LOOP_NORMAL && loopsLeft != 0;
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
    SystemCrit update(mSystem, CRIT_STREAM_UPDATE);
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
    if (unplayed && !whole && position == first && !stream.hasNewLoop())
    {
        restartRing(0, position); // whatever loops and ends it holds already
        *moved = true;
        mLastTurns = mDriven->getTurns();
        return mDriven->setPosition(0);
    }
    const bool fresh = unplayed && (isAhead(stream, frameOf(mPosition)) || !canSeek(stream));
    const uint32_t ringLength = stream.mRing->mLength;
    *moved = position >= first && position - first < (whole ? ringLength : fresh ? ringLength / 2 : 0);
    if (!*moved)
        return ZIRK_OK;
    const uint32_t skipped = position - first;
    ZIRK_TRY(mDriven->setPosition(positionOf(skipped)));
    restartRing(0, position);
    mLastTurns = mDriven->getTurns();
    mLastRingPosition = skipped;
    mToRefill = skipped;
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
    Played played;
    ZIRK_TRY(measure(stream, &played));
    int loopsLeft = mLoopCount;
    *position = positionAfter(stream, played.frames - std::min(played.frames, mSilence), &loopsLeft);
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
        uint64_t now = 0;
        ZIRK_TRY(mDriven->getPosition(&now));
        const uint32_t ringLength = stream()->mRing->mLength, played = frameOf(now);
        const uint32_t ahead = (mWritePosition + ringLength - played) % ringLength;
        stream()->mCodec->mFramesAhead = ahead ? ahead : ringLength;
    }
    return stream()->getPosition(position, unit);
}

// It may have gone round the ring more than once: the stream thread waits for slow files. The caller holds
// CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::measure(const Stream &stream, Played *played) const
{
    played->turns = mDriven->getTurns();
    uint64_t position = 0;
    ZIRK_TRY(mDriven->getPosition(&position));
    played->ringPosition = frameOf(position);
    const int64_t ringLength = stream.mRing->mLength;
    int64_t frames = int32_t(played->turns - mLastTurns) * ringLength + played->ringPosition - mLastRingPosition;
    if (frames < 0) // it has come round just now, and not counted that yet
    {
        frames += ringLength;
        ++played->turns;
    }
    played->frames = uint32_t(std::clamp<int64_t>(frames, 0, UINT32_MAX));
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
        restartRing(0, now);
        ZIRK_TRY(mDriven->rewind());
        mLastTurns = mDriven->getTurns();
    }
    if (stream.isMediumGone())
        set(kVoiceMissed);
    if (!has(kVoiceHoldPause)) // else finishSeek lets it go on
        ZIRK_TRY(mDriven->setUnitsActive(!has(kVoicePaused)));
    return result;
}

// The source may be slow: other streams need the stream thread meanwhile. It leaves this one alone from its next look
// at the open state on.
ZIRK_RESULT ChannelStream::finishSeek(uint32_t position, ZIRK_TIMEUNIT unit)
{
    SystemCrit(mSystem, CRIT_STREAM_UPDATE).leave();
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
    const uint32_t ringLength = stream.mRing->mLength;
    const uint64_t read = uint64_t(position) + ringLength - mToRefill;
    const bool loops = mMode & ZIRK_LOOP_NORMAL && mLoopCount != 0;
    return mToRefill <= ringLength / 2 && !mSilence && stream.mPosition == read && !stream.hasFlag(SOUND_ENDED) &&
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
    uint32_t ringPosition;
    uint32_t next;
    int loopsLeft;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mDriven || mSound != &stream)
            return ZIRK_OK;
        ZIRK_TRY(followPosition(stream));
        ringPosition = mLastRingPosition;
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
        restartRing(ringPosition, position);
    }
    const uint32_t play = mPlay;
    const uint32_t loopLength = stream.mLoopLength;
    ZIRK_RESULT result = ZIRK_OK;
    if (canSeek(stream)) // else it goes on with what comes
        result = moveStream(stream, next, ZIRK_TIMEUNIT_PCM);
    stream.mLoopsLeft = loopsLeft;
    if (result == ZIRK_OK)
        result = stream.fill(ringPosition, stream.mRing->mLength, true);
    else
        stream.mRing->clear(0, stream.mRing->mLength);
    stream.setFlags(SOUND_RING_MOVED);

    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mDriven || mPlay != play)
        return ZIRK_OK;
    learnLoopEnd(stream, loopLength);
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
    if (has(kVoiceVirtual | kVoiceRefill) || !canSeek(stream))
        return ZIRK_OK; // is about to happen, or never will
    if (refillsInBackground(stream))
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        set(kVoiceRefill);
        return has(kVoiceHoldPause) ? ZIRK_OK // after the seek
                                    : stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY);
    }
    SystemCrit update(mSystem, CRIT_STREAM_UPDATE);
    return refill(stream);
}

ZIRK_RESULT ChannelStream::finishRefill()
{
    SystemCrit update(mSystem, CRIT_STREAM_UPDATE);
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

// Before the loop changes: what was played until now was played in the old one.
ZIRK_RESULT ChannelStream::followVoice()
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    const Stream &stream = *this->stream();
    if (!has(kVoicePlaying) || stream.hasFlag(SOUND_IN_RING))
        return ZIRK_OK;
    return followPosition(stream);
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

// Where the voice is so many samples later, and how many loops it then has left.
uint64_t ChannelStream::positionAfter(const Stream &stream, uint32_t consumed, int *loopsLeft) const
{
    ZIRK_REQUIRE(consumed, mPosition);
    uint64_t position = uint64_t(enterLoop(frameOf(mPosition), loopsLeft)) + consumed;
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
    Played played;
    ZIRK_TRY(measure(stream, &played));
    mLastRingPosition = played.ringPosition;
    mLastTurns = played.turns;
    mPace = played.frames;
    mToRefill += played.frames;
    const uint32_t silent = std::min(played.frames, mSilence);
    mSilence -= silent;
    int loopsLeft = mLoopCount;
    mPosition = positionAfter(stream, played.frames - silent, &loopsLeft);
    mLoopCount = loopsLeft;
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
    int loopsLeft = 0;
    ZIRK_TRY(mDriven->getLoopCount(&loopsLeft));
    mLoopCount = loopsLeft;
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
    // A file may hold less than it says.
    const bool ended = stream.hasFlag(SOUND_ENDED);
    const uint32_t end = ended ? std::min(stream.mPosition, stream.mLength) : stream.mLength;
    if ((ended || has(kVoiceVirtual | kVoiceRefill)) && frameOf(mPosition) >= end)
        return finish(stream);
    if (has(kVoiceVirtual))
        return ZIRK_OK;
    if (has(kVoiceRefill))
    {
        clearConsumed(stream);
        lock.leave();
        return refillsInBackground(stream) ? ZIRK_OK : refill(stream);
    }
    if (mToRefill > stream.mRing->mLength) // nothing in the ring is still to come
    {
        clearConsumed(stream);
        mWritePosition = mLastRingPosition;
        mToRefill = stream.mRing->mLength;
        set(kVoiceMissed, canSeek(stream));
    }
    return replaceConsumed(stream, lock);
}

// What was played must not come again before there is something new.
void ChannelStream::clearConsumed(const Stream &stream)
{
    const uint32_t ringLength = stream.mRing->mLength;
    const uint32_t consumed = std::min(mToRefill, ringLength);
    const uint32_t first = std::min(consumed, ringLength - mWritePosition);
    stream.mRing->clear(mWritePosition, first);
    stream.mRing->clear(0, consumed - first);
}

// Block by block, decodes what follows in the place of what was played. While that goes on, `lock` is free: it may come
// back to another play.
ZIRK_RESULT ChannelStream::replaceConsumed(Stream &stream, SystemCrit &lock)
{
    const uint32_t play = mPlay;
    const uint32_t ringLength = stream.mRing->mLength;
    while (mToRefill >= stream.mBlockLength)
    {
        const uint32_t offset = mWritePosition;
        const uint32_t chunk = std::min(stream.mBlockLength, ringLength - offset);
        File *const file = stream.mCodec->mFile;
        const uint32_t bytes = stream.fileBytesFor(chunk);
        bool late = file && file->isStarving(bytes);
        if (late && ringLength - std::min(mToRefill, ringLength) > std::max(ringLength / 8, kLooksInReserve * mPace))
            break; // the ring lasts a while
        if (late)
        {
            lock.leave();
            late = !file->isAboutToCome(bytes);
            lock.enter();
            if (!mDriven || mPlay != play)
                return ZIRK_OK;
        }
        if (!late && has(kVoiceMissed))
        {
            lock.leave();
            return refill(stream);
        }
        mWritePosition = (offset + chunk) % ringLength;
        mToRefill -= chunk;
        stream.setFlags(SOUND_RING_MOVED);
        if (late)
        {
            stream.mRing->clear(offset, chunk);
            if (canSeek(stream)) // time goes on without it: others play beside it
                set(kVoiceMissed);
            else
                mSilence += chunk;
            continue;
        }
        lock.leave();
        const uint32_t loopLength = stream.mLoopLength;
        const ZIRK_RESULT result = stream.fill(offset, chunk);
        lock.enter();
        if (!mDriven || mPlay != play)
            return ZIRK_OK;
        learnLoopEnd(stream, loopLength);
        if (result != ZIRK_OK && !stream.isMediumGone())
            return giveUp(stream, result);
        if (result != ZIRK_OK)
            set(kVoiceMissed, canSeek(stream));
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
