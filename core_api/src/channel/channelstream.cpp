#include "channel/channelstream.h"

#include "channel/channeli.h"
#include "file/file.h"
#include "runtime/convert.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/stream.h"

#include <algorithm>

constexpr uint32_t kLooksInReserve = 3; // of the stream thread, that the ring must last
constexpr uint32_t kShortRingMs = 150;
constexpr uint32_t kFrameMs = 10;     // in which a host makes the calls of one frame
constexpr uint32_t kPatienceMs = 500; // with layers that seek

// What comes over a network comes when it comes: a line that is just fast enough never makes up for lost time.
bool ChannelStream::waitsForData(const Stream &stream) const
{
    const File *file = stream.mCodec->mFile;
    return !stream.canSeek() || (file && file->isFromNetwork() && mSupply != Supply::Off);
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
        mFinished = mIsLetGo = false;
        mFrame = 0;
        mSoundLoop = here().loop;
        mIsWhole = whole;
        restartRing(stream, 0, stream.startPosition());
        if (whole)
            ring.mFilledTo = UINT64_MAX;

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

// --- Real and virtual.

// While virtual, nothing is decoded. On the way back the stream thread or a background thread brings fresh data first.
ZIRK_RESULT ChannelStream::setVirtual(bool wanted)
{
    ZIRK_REQUIRE(mDriven, ZIRK_ERR_BAD_HANDLE);
    Stream &stream = *this->stream();
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!wanted && mSupply == Supply::Off)
    {
        mSupply = Supply::Flows;
        if (!mIsWhole && stream.hasFlag(SOUND_RING_MOVED) && mHold != Hold::Seek && !hasWhatFollows(stream))
        {
            mSupply = Supply::Stale;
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
    if (!wanted && mSupply == Supply::Stale)
        return ZIRK_OK;
    ZIRK_TRY(mDriven->setVirtual(wanted));
    if (wanted && isVirtual())
    {
        mSupply = Supply::Off;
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

// The ring is full. Its next sample is at `place`, and is the stream's `position`. The caller holds
// CRIT_STREAM_CHANNEL.
void ChannelStream::restartRing(const Stream &stream, uint64_t place, uint32_t position)
{
    mPlace = place;
    mPosition = positionOf(position);
    stream.mRing->mFilledTo = place + stream.mRing->mLength;
    if (mSupply == Supply::Late)
        mSupply = Supply::Flows;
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
        const uint64_t filledTo = stream.mRing->mFilledTo, ahead = filledTo - std::min(mPlace, filledTo);
        const uint32_t before = frameOf(mPosition);
        const double round = double(before + ahead) - double(stream.mPosition); // that the stream has gone back already
        ZIRK_TRY(stream.setSpeed(speed, factor));
        mPosition = positionOf(saturate<uint32_t>(double(stream.mPosition) + round * factor - double(ahead)));
        mLoopPoints = stretched(LoopPoints(mLoopPoints), factor);
        mSoundLoop.points = stretched(mSoundLoop.points, factor);
        isAtStart = before == stream.startPosition();
    }
    ZIRK_TRY(mChannel->updateSyncPoints(true));
    return isAtStart ? decodeAgain(stream) : ZIRK_OK;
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
    const ZIRK_RESULT refilled = mSupply == Supply::Stale ? finishRefill() : ZIRK_OK; // also when the loop has changed
    return result == ZIRK_OK ? refilled : result;
}

// What is worse already stays so: who refills a stale ring, or is heard again, makes up for all. The callers hold
// CRIT_STREAM_CHANNEL.
void ChannelStream::worsen(Supply supply)
{
    if (supply > mSupply)
        mSupply = supply;
}

void ChannelStream::recover()
{
    if (mSupply != Supply::Off)
        mSupply = Supply::Flows;
}

// How much of what comes next does the ring hold, before any loop or end? Most loops end far behind it.
uint32_t ChannelStream::framesAhead(const Stream &stream, uint32_t position) const
{
    const uint64_t filledTo = stream.mRing->mFilledTo, ahead = filledTo - std::min(mPlace, filledTo);
    const uint64_t read = position + ahead;
    const Loop loop = here().loop;
    const bool follows =
        stream.mPosition == read && !stream.hasFlag(SOUND_ENDED) && (!loop.goesBack() || read <= loop.points.end());
    return follows ? uint32_t(ahead) : 0;
}

bool ChannelStream::isAhead(const Stream &stream, uint32_t position) const
{
    return framesAhead(stream, position) >= stream.mRing->mLength / 2;
}

// After a pause or a short absence it has. The caller holds CRIT_STREAM_CHANNEL, and no refill is under way.
bool ChannelStream::hasWhatFollows(const Stream &stream)
{
    return followPosition(stream) == ZIRK_OK && stream.mLoopsLeft == mLoopCount && isAhead(stream, frameOf(mPosition));
}

// Brings the stream's data to where the driven voice is in the ring now, so that it goes on where it would have been.
// What the ring still holds of that stays: songs lose notes when they go back. The caller holds CRIT_STREAM_UPDATE.
ZIRK_RESULT ChannelStream::refill(Stream &stream)
{
    const uint32_t ringLength = stream.mRing->mLength;
    const uint32_t ahead = ringLength - Sample::kPaddingFrames; // what interpolation looks back at stays
    StreamPlace next;
    uint32_t play, held;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mDriven || mSound != &stream)
            return ZIRK_OK;
        ZIRK_TRY(followPosition(stream));
        next = here().insideLoop();
        if (next.frame && next.frame >= stream.mLength)
        {
            worsen(Supply::Stale); // nothing follows: the next look ends the voice
            return ZIRK_OK;
        }
        held = framesAhead(stream, frameOf(mPosition));
        if (held >= ringLength / 2)
        {
            stream.mLoopsLeft = mLoopCount;
            recover();
            return ZIRK_OK;
        }
        play = mPlay;
        stream.setFlags(SOUND_RING_MOVED); // who stops it and plays it again does not wait for this
    }
    const LoopPoints asked = next.loop.points;
    ZIRK_RESULT result = ZIRK_OK;
    if (!held && stream.canSeek()) // else it goes on with what comes
        result = stream.setPosition(next.frame, ZIRK_TIMEUNIT_PCM);
    if (result == ZIRK_OK)
        result = stream.fill(uint32_t((next.inRing + held) % ringLength), ahead - held, next.loop, true);

    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mDriven || mPlay != play)
        return ZIRK_OK;
    learnLoopEnd(asked, next.loop.points);
    stream.mRing->mFilledTo = next.inRing + (result == ZIRK_OK ? ahead : held);
    recover();
    const File *const file = stream.mCodec->mFile;
    if (stream.isMediumGone() || (result != ZIRK_OK && file && file->isCancelled()))
        worsen(Supply::Late);               // it tries again
    else if (result == ZIRK_ERR_FILE_EOF) // its length was a guess
        return finish();
    else if (result != ZIRK_OK)
        return giveUp(stream, result);
    return ZIRK_OK;
}

// The loop has changed, and the ring holds what would have followed before.
ZIRK_RESULT ChannelStream::decodeAgain(Stream &stream)
{
    if (mSupply == Supply::Off)
        stream.setFlags(SOUND_RING_MOVED); // it is decoded when it is heard again
    if (mFinished || mSupply >= Supply::Stale || !stream.canSeek())
        return ZIRK_OK; // is about to happen, or never will
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        const bool seeks = mHold == Hold::Seek, inBackground = refillsInBackground(stream);
        if (seeks || inBackground)
            worsen(Supply::Stale);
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
    if (!has(kVoicePlaying) || mHold == Hold::Seek || mIsWhole)
        return ZIRK_OK;
    ZIRK_TRY(followPosition(stream));
    return isOver(stream) ? finish() : ZIRK_OK;
}

// A file may hold less than it says. That it holds as much is only known when it has come so far, or when nothing else
// could be heard.
bool ChannelStream::isOver(const Stream &stream) const
{
    const bool ended = stream.hasFlag(SOUND_ENDED);
    const uint64_t filledTo = stream.mRing->mFilledTo;
    if (ended && here().loop.goesBack()) // by a host, who may be a round ahead
        return mPlace >= filledTo - (filledTo - stream.mRing->mRingEnd) % stream.mRing->mLength;
    const uint32_t end = ended ? std::min<uint32_t>(stream.mPosition, stream.mLength) : stream.mLength;
    const bool ranDry = mPlace >= filledTo && !stream.mIsLengthGuessed;
    return frameOf(mPosition) >= end && (ended || mSupply >= Supply::Stale || ranDry);
}

// The host may change the loop of the sound too while it plays.
bool ChannelStream::followSound(const Stream &stream)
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

// A loop may go up to an end that was a guess before this fill. To know it now is no change by the host. The caller
// holds CRIT_STREAM_CHANNEL.
void ChannelStream::learnLoopEnd(LoopPoints guessed, LoopPoints learned)
{
    if (mLoopPoints == guessed)
        mLoopPoints = mSoundLoop.points = learned;
}

// As last seen. The caller holds CRIT_STREAM_CHANNEL.
StreamPlace ChannelStream::here() const
{
    return {mPlace, frameOf(mPosition), {(mMode & ZIRK_LOOP_NORMAL) != 0, mLoopPoints, mLoopCount}};
}

// Where it is when it has come so far in the ring. What waits for data stays where there is none; for all others time
// goes on.
StreamPlace ChannelStream::placeAt(const Stream &stream, uint64_t inRing) const
{
    if (waitsForData(stream))
        inRing = std::clamp(inRing, mPlace, std::max<uint64_t>(mPlace, stream.mRing->mFilledTo));
    return here().at(inRing, stream.mLength);
}

// The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::followPosition(const Stream &stream)
{
    uint64_t inRing = 0;
    ZIRK_TRY(measure(stream, &inRing));
    const StreamPlace now = placeAt(stream, inRing);
    mPosition = positionOf(now.frame);
    mLoopCount = now.loop.count;
    mPlace = inRing;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelStream::finish()
{
    mFinished = true;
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
    ZIRK_TRY(mDriven->setLoopPoints(mLoopPoints));
    return mDriven->setLoopCount(mLoopCount);
}

bool ChannelStream::hasShortRing() const
{
    const SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL); // it may be stopped just now
    const Stream *const stream = this->stream();
    return stream && !mIsWhole && stream->mRing->mLength < uint32_t(stream->mDefaultFrequency) * kShortRingMs / 1000;
}

bool ChannelStream::isHeldUpBySeek() const
{
    const Stream *const stream = this->stream();
    const File *const file = stream ? stream->mCodec->mFile : nullptr;
    return file && file->isOwn() && !has(kVoicePaused) && stream->openState() == ZIRK_OPENSTATE_SETPOSITION;
}

ZIRK_RESULT ChannelStream::updateStream()
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mDriven || !has(kVoicePlaying) || mHold == Hold::Seek)
        return ZIRK_OK;
    if (mHold == Hold::Layers)
        return goOnWithLayers();
    Stream &stream = *this->stream();
    ZIRK_REQUIRE(stream.openState() == ZIRK_OPENSTATE_READY, ZIRK_ERR_NOT_YET_READY);

    bool playing = false;
    ZIRK_TRY(mDriven->isPlaying(&playing));
    if (!playing)
        return finish();
    if (mIsWhole)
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
        return finish();
    if (mSupply == Supply::Off)
        return ZIRK_OK;
    if (mSupply == Supply::Stale)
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
        if (waitsForData(stream)) // it goes on with what comes
            filledTo = std::max<uint64_t>(filledTo, mPlace);
        // What is not far behind catches up sooner than a seek would.
        if (mSupply == Supply::Late || mPlace > filledTo + ringLength)
        {
            lock.leave();
            return refill(stream);
        }
        const uint32_t offset = uint32_t(filledTo % ringLength);
        const uint32_t chunk = std::min(stream.mBlockLength, ringLength - offset);
        stream.setFlags(SOUND_RING_MOVED);
        Loop loop = here().loop;
        const LoopPoints asked = loop.points;
        loop.count = stream.mLoopsLeft;
        lock.leave();
        const ZIRK_RESULT result = stream.fill(offset, chunk, loop);
        lock.enter();
        if (!mDriven || mPlay != play)
            return ZIRK_OK;
        learnLoopEnd(asked, loop.points);
        const bool isGone = result != ZIRK_OK && stream.isMediumGone();
        if (result != ZIRK_OK && !isGone)
            return giveUp(stream, result);
        if (isGone && stream.canSeek())
        {
            worsen(Supply::Late);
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
    ZIRK_TRY(finish());
    return result;
}
