// What the ring of a stream has of what comes next, and who sees to that. As long as it flows, the stream thread
// replaces what was played, block by block.
//
//     Flows       -> Late    the file had nothing in time: what is missing is silence
//     Flows, Late -> Stale   the host sets another loop, or a seek fails and leaves the codec elsewhere
//     Late, Stale -> Flows   the ring is filled again from where the voice is by now
//     all         -> Off     the system's update finds the voice virtual: nothing is decoded
//     Off         -> Stale   it finds that it is to be heard again, which then waits for the ring
//     Off         -> Flows   the same after a short absence: the ring still has what comes next
//
// The stream thread fills it again when it next looks, or a background thread if the stream is non-blocking. The host's
// own thread does so for another loop of a blocking stream, and where it mixes too.
#include "channel/channelstream.h"

#include "channel/channeli.h"
#include "file/file.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/stream.h"

#include <algorithm>

constexpr uint32_t kLooksInReserve = 3; // of the stream thread, that the ring must last
constexpr uint32_t kShortRingMs = 150;

// --- Where the voice is.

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
    StreamPlace from = here();
    from.inRing = std::max(mPlace, mStandsUntil);
    return from.at(std::max(inRing, from.inRing), stream.mLength);
}

bool ChannelStream::waitsForData(const Stream &stream) const
{
    return stream.comesInItsOwnTime() && (mSupply != Supply::Off || !stream.canSeek());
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

// Before the loop changes: what was played until now was played in the old one. It may have come to its end there,
// while the stream thread has not.
ZIRK_RESULT ChannelStream::followVoice()
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    Stream &stream = *this->stream();
    if (!has(kVoicePlaying) || mHold == Hold::Seek || mIsWhole)
        return ZIRK_OK;
    ZIRK_TRY(followPosition(stream));
    bool playing = false; // it may have been planned to end, while the stream thread waits for its file
    ZIRK_TRY(mDriven->isPlaying(&playing));
    return !playing || isOver(stream) ? finish() : ZIRK_OK;
}

// --- What the ring has.

// The ring is full. Its next sample is at `place`, and is the stream's `position`. The caller holds
// CRIT_STREAM_CHANNEL.
void ChannelStream::restartRing(const Stream &stream, uint64_t place, uint32_t position)
{
    mPlace = place;
    mPosition = positionOf(position);
    mStandsUntil = 0;
    stream.mRing->mFilledTo = place + stream.mRing->mLength;
    if (mSupply == Supply::Late)
        mSupply = Supply::Flows;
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

// Up to which frame has the ring what follows, if nothing loops or ends?
uint64_t ChannelStream::readTo(const Stream &stream, uint32_t position) const
{
    const uint64_t filledTo = stream.mRing->mFilledTo;
    return position + filledTo - std::min(std::max(mPlace, mStandsUntil), filledTo);
}

// How much of what comes next does the ring hold, before any loop or end? Most loops end far behind it.
uint32_t ChannelStream::framesAhead(const Stream &stream, uint32_t position) const
{
    const uint64_t filledTo = stream.mRing->mFilledTo, ahead = filledTo - std::min(mPlace, filledTo);
    const uint64_t read = readTo(stream, position);
    const Loop loop = here().loop;
    const bool follows = stream.mPosition == read && ahead <= stream.mUnbroken && !stream.hasFlag(SOUND_ENDED) &&
                         (!loop.goesBack() || read <= loop.points.end());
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

// --- Real and virtual.

bool ChannelStream::isVirtual() const
{
    return mDriven && mDriven->has(kVoiceVirtual);
}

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
                if (!mDriven)
                    return ZIRK_OK;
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

// --- Filled again.

// Who mixes ahead of time would not wait for a background thread, and miss what that brings.
bool ChannelStream::refillsInBackground(const Stream &stream) const
{
    return stream.mMode & ZIRK_NONBLOCKING && stream.mAsyncData && !mSystem->mMixesInUpdate;
}

// Brings the stream's data to where the driven voice is in the ring now, so that it goes on where it would have been.
// What the ring still holds of that stays: songs lose notes when they go back. The caller holds CRIT_STREAM_UPDATE.
ZIRK_RESULT ChannelStream::refill(Stream &stream)
{
    const uint32_t ringLength = stream.mRing->mLength;
    const uint32_t ahead = ringLength - Sample::kPaddingFrames; // what interpolation looks back at stays
    StreamPlace next;
    Loop asked;
    uint32_t play, held;
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        if (!mDriven || mSound != &stream)
            return ZIRK_OK;
        ZIRK_TRY(followPosition(stream));
        asked = here().loop;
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
    ZIRK_RESULT result = ZIRK_OK;
    if (!held && stream.canSeek()) // else it goes on with what comes
        result = stream.setPosition(next.frame, ZIRK_TIMEUNIT_PCM);
    if (result == ZIRK_OK)
        result = stream.fill(uint32_t((next.inRing + held) % ringLength), ahead - held, next.loop, true);

    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mDriven || mPlay != play)
        return ZIRK_OK;
    if (mSupply == Supply::Stale && !(here().loop == asked)) // the host has set another: it stays stale
    {
        stream.mRing->mFilledTo = next.inRing + held;
        return refillsInBackground(stream) ? stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY) : ZIRK_OK;
    }
    // Until now its place was told as if it waited, while a virtual voice goes on: from here on the ring counts.
    if (waitsForData(stream) && mHold != Hold::Seek && here().loop == asked)
    {
        mPlace = next.inRing;
        mPosition = positionOf(next.frame);
    }
    learnLoopEnd(asked.points, next.loop.points);
    stream.mRing->mFilledTo = next.inRing + (result == ZIRK_OK ? ahead : held);
    recover();
    const File *const file = stream.mCodec->mFile;
    if (stream.isMediumGone() || (result != ZIRK_OK && file && file->isCancelled()))
        worsen(Supply::Late);             // it tries again
    else if (result == ZIRK_ERR_FILE_EOF) // its length was a guess
        return finish();
    else if (result != ZIRK_OK)
        return giveUp(stream, result);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelStream::finishRefill()
{
    StreamCrit update(mSystem, mUpdating.get());
    Stream *const stream = playedStream();
    if (!stream)
        return ZIRK_OK;
    return refill(*stream);
}

// The loop has changed, and the ring holds what would have followed before.
ZIRK_RESULT ChannelStream::decodeAgain(Stream &stream)
{
    if (mSupply == Supply::Off) // it is decoded when it is heard again, and may go on where the ring has its end
    {
        stream.setFlags(SOUND_RING_MOVED);
        if (stream.canSeek() && stream.hasFlag(SOUND_ENDED))
        {
            stream.mUnbroken = 0;
            stream.clearFlags(SOUND_ENDED);
        }
    }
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

// --- The stream thread.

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

ZIRK_RESULT ChannelStream::finish()
{
    mFinished = true;
    return mDriven->setUnitsActive(false);
}

// Nobody refills a stream that failed: its ring would go round for ever. The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::giveUp(Stream &stream, ZIRK_RESULT result)
{
    stream.setResult(result);
    stream.setOpenState(ZIRK_OPENSTATE_ERROR);
    ZIRK_TRY(finish());
    return result;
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
    if (!stream || has(kVoicePaused) || stream->openState() != ZIRK_OPENSTATE_SETPOSITION)
        return false;
    const File *const file = stream->mCodec->mFile;
    return file ? file->isOwn() : stream->mCodec->has(Codec::IN_MEMORY);
}
