// How the ring buffer of a stream is kept filled. In normal playback the stream thread replaces, block by block, what
// was played. mSupply says whether the ring still holds the samples that follow:
//
//     Flows       -> Late    an underrun: the file had no data in time, and silence is heard
//     Flows, Late -> Stale   the host sets another loop, or a seek fails and leaves the codec elsewhere
//     Late, Stale -> Flows   the ring is filled again from the present position of the voice
//     all         -> Off     the system's update makes the voice virtual: nothing is decoded
//     Off         -> Stale   the update wants the voice real again, which must wait until the ring is refilled
//     Off         -> Flows   the same after a short time: the ring still holds the samples that follow
//
// A stale or late ring is refilled by the stream thread on its next round, or by a background thread if the stream is
// non-blocking. The host's own thread refills it after it has changed the loop of a blocking stream, and when the mixer
// runs on that thread.
#include "channel/channelstream.h"

#include "channel/channeli.h"
#include "file/file.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/stream.h"

#include <algorithm>

constexpr uint32_t kLooksInReserve = 3; // rounds of the stream thread for which the ring must last
constexpr uint32_t kShortRingMs = 150;

// --- The position.

// The present place of the driven voice in the ring. The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::measure(const Stream &stream, uint64_t *place) const
{
    const uint64_t turns = mDriven->getTurns(); // read before the position: see DSPSource::mTurns
    uint64_t position = 0;
    ZIRK_TRY(mDriven->getPosition(&position));
    *place = turns * stream.mRing->mLength + frameOf(position);
    if (*place < mPlace) // the voice has wrapped round in the ring, after its turns were read
        *place += stream.mRing->mLength;
    return ZIRK_OK;
}

// The position when last measured. The caller holds CRIT_STREAM_CHANNEL.
StreamPlace ChannelStream::here() const
{
    return {mPlace, frameOf(mPosition), {(mMode & ZIRK_LOOP_NORMAL) != 0, mLoopPoints, mLoopCount}};
}

// The position in the stream when the driven voice is at a place in the ring. On an underrun, a stream that waits for
// data stands still; the position of others keeps moving.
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

// Measures the position and stores it, with the remaining loops. The caller holds CRIT_STREAM_CHANNEL.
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

// Called before a change of the loop: updates the position with the old loop, in which the voice has played until now.
// It may have reached its end there without the stream thread's notice.
ZIRK_RESULT ChannelStream::followVoice()
{
    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    Stream &stream = *this->stream();
    if (!has(kVoicePlaying) || mHold == Hold::Seek || mIsWhole)
        return ZIRK_OK;
    ZIRK_TRY(followPosition(stream));
    bool playing = false; // false if a planned end has passed while the stream thread was waiting for the file
    ZIRK_TRY(mDriven->isPlaying(&playing));
    return !playing || isOver(stream) ? finish() : ZIRK_OK;
}

// --- What the ring holds.

// Called when the ring is full. The next sample to be played is at `place` in the ring, and at `position` in the
// stream. The caller holds CRIT_STREAM_CHANNEL.
void ChannelStream::restartRing(const Stream &stream, uint64_t place, uint32_t position)
{
    mPlace = place;
    mPosition = positionOf(position);
    mStandsUntil = 0;
    stream.mRing->mFilledTo = place + stream.mRing->mLength;
    if (mSupply == Supply::Late)
        mSupply = Supply::Flows;
}

// Only ever changes to a worse state: a refill of a stale ring, or of one that was off, makes up for the others, too.
// The callers hold CRIT_STREAM_CHANNEL.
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

// The frame of the stream up to which the ring is filled, if the stream neither loops nor ends before it.
uint64_t ChannelStream::readTo(const Stream &stream, uint32_t position) const
{
    const uint64_t filledTo = stream.mRing->mFilledTo;
    return position + filledTo - std::min(std::max(mPlace, mStandsUntil), filledTo);
}

// The number of frames in the ring that still follow on `position`; 0 if the stream loops or ends among them.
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

// Does the ring still hold enough of what follows? It does after a pause, or a short time as a virtual voice. The
// caller holds CRIT_STREAM_CHANNEL, and no refill is in progress.
bool ChannelStream::hasWhatFollows(const Stream &stream)
{
    return followPosition(stream) == ZIRK_OK && stream.mLoopsLeft == mLoopCount && isAhead(stream, frameOf(mPosition));
}

// --- Real and virtual.

bool ChannelStream::isVirtual() const
{
    return mDriven && mDriven->has(kVoiceVirtual);
}

// Nothing is decoded while the voice is virtual. Before it becomes real again, the stream thread or a background thread
// refills the ring.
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
            else if (mSystem->mMixesInUpdate) // the next block is mixed before the stream thread could refill the ring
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

// --- Refills.

// When updates mix, they may run ahead of real time, and a background thread would bring its data too late.
bool ChannelStream::refillsInBackground(const Stream &stream) const
{
    return stream.mMode & ZIRK_NONBLOCKING && stream.mAsyncData && !mSystem->mMixesInUpdate;
}

// Fills the ring from the present position of the driven voice, so that the stream continues where it would be without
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
        if (!mDriven || mSound != &stream)
            return ZIRK_OK;
        ZIRK_TRY(followPosition(stream));
        asked = here().loop;
        next = here().insideLoop();
        if (next.frame && next.frame >= stream.mLength)
        {
            worsen(Supply::Stale); // nothing follows: the next round of the stream thread ends the play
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
        stream.setFlags(SOUND_RING_MOVED); // the host may stop and play the stream again during the refill
    }
    ZIRK_RESULT result = ZIRK_OK;
    if (!held && stream.canSeek()) // else the codec decodes on from where it is
        result = stream.setPosition(next.frame, ZIRK_TIMEUNIT_PCM);
    if (result == ZIRK_OK)
        result = stream.fill(uint32_t((next.inRing + held) % ringLength), ahead - held, next.loop, true);

    SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
    if (!mDriven || mPlay != play)
        return ZIRK_OK;
    if (mSupply == Supply::Stale && !(here().loop == asked)) // the host has changed the loop again: still stale
    {
        stream.mRing->mFilledTo = next.inRing + held;
        return refillsInBackground(stream) ? stream.mAsyncData->mThread->add(&stream, ZIRK_OPENSTATE_READY) : ZIRK_OK;
    }
    // A stream that waits for data reported a position at which it stood still, while the place of its virtual voice
    // kept moving. From here on both match again.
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
        worsen(Supply::Late);             // the next round tries again
    else if (result == ZIRK_ERR_FILE_EOF) // the length of the stream was a guess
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

// Called when the loop has changed: the ring holds what would have followed with the old loop.
ZIRK_RESULT ChannelStream::decodeAgain(Stream &stream)
{
    if (mSupply == Supply::Off) // decoded when the voice is real again; with the new loop the stream may not end here
    {
        stream.setFlags(SOUND_RING_MOVED);
        if (stream.canSeek() && stream.hasFlag(SOUND_ENDED))
        {
            stream.mUnbroken = 0;
            stream.clearFlags(SOUND_ENDED);
        }
    }
    if (mFinished || mSupply >= Supply::Stale || !stream.canSeek())
        return ZIRK_OK; // a refill is due already, or is impossible
    {
        SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL);
        const bool seeks = mHold == Hold::Seek, inBackground = refillsInBackground(stream);
        if (seeks || inBackground)
            worsen(Supply::Stale);
        if (seeks)
            return ZIRK_OK; // the seek reads the file without a lock, and is followed by a refill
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

// Replaces what was played by what follows, block by block. `lock` is released while a block is decoded, so another
// play may have begun when it is taken again.
ZIRK_RESULT ChannelStream::replaceConsumed(Stream &stream, SystemCrit &lock)
{
    const uint32_t play = mPlay;
    const uint32_t ringLength = stream.mRing->mLength;
    std::atomic<uint64_t> &filledTo = stream.mRing->mFilledTo;
    const uint64_t pace = mPlace - std::min(mPlace, mLastLook); // frames played since the last call
    mLastLook = mPlace;
    // The last frames played stay in the ring, for interpolation.
    while (mPlace + ringLength >= filledTo + stream.mBlockLength + Sample::kPaddingFrames)
    {
        File *const file = stream.mCodec->mFile;
        const uint32_t bytes = stream.fileBytesFor(stream.mBlockLength);
        if (file && file->isStarving(bytes))
        {
            if (filledTo > mPlace + std::max<uint64_t>(ringLength / 8, kLooksInReserve * pace))
                return ZIRK_OK; // the ring still lasts for some rounds
            lock.leave();
            const bool comes = file->waitBriefly(bytes);
            lock.enter();
            if (!comes || !mDriven || mPlay != play)
                return ZIRK_OK;
        }
        if (waitsForData(stream)) // the stream stood still during the gap, and continues with the next data
            filledTo = std::max<uint64_t>(filledTo, mPlace);
        // If the decoder is less than a ring length behind, to decode the gap is faster than a seek.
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

// For a stream that fits into its ring: the driven voice plays it like a sample, and only needs changes of the loop.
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

// Takes over the loop that the host has set on the sound, not on the channel, during the play. False if unchanged.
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

// Stores the loop's real end when a fill has found it: until then the length of the stream, and so the end of its loop,
// was a guess. This is no change by the host. The caller holds CRIT_STREAM_CHANNEL.
void ChannelStream::learnLoopEnd(LoopPoints guessed, LoopPoints learned)
{
    if (mLoopPoints == guessed)
        mLoopPoints = mSoundLoop.points = learned;
}

// Has playback reached the end? A file may be shorter than its header says, so the header's length only counts when the
// codec has reached the end, or when the ring holds nothing else that could be heard.
bool ChannelStream::isOver(const Stream &stream) const
{
    const bool ended = stream.hasFlag(SOUND_ENDED);
    const uint64_t filledTo = stream.mRing->mFilledTo;
    if (ended && here().loop.goesBack()) // ended by the host's callback, perhaps a loop ahead of what is heard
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

// Ends a stream that has failed. Without refills, its ring would repeat for ever. The caller holds CRIT_STREAM_CHANNEL.
ZIRK_RESULT ChannelStream::giveUp(Stream &stream, ZIRK_RESULT result)
{
    stream.setResult(result);
    stream.setOpenState(ZIRK_OPENSTATE_ERROR);
    ZIRK_TRY(finish());
    return result;
}

bool ChannelStream::hasShortRing() const
{
    const SystemCrit lock(mSystem, CRIT_STREAM_CHANNEL); // another thread may be stopping the stream
    const Stream *const stream = this->stream();
    return stream && !mIsWhole && stream->mRing->mLength < uint32_t(stream->mDefaultFrequency) * kShortRingMs / 1000;
}

bool ChannelStream::isHeldUpBySeek() const
{
    const Stream *const stream = this->stream();
    if (!stream || has(kVoicePaused) || stream->openState() != ZIRK_OPENSTATE_SETPOSITION)
        return false;
    const File *const file = stream->mCodec->mFile;
    return file ? file->isLocal() : stream->mCodec->has(Codec::IN_MEMORY);
}
