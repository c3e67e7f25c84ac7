// Decodes streams into their rings. sound/stream.h explains the ring, and the child object for subsounds.
#include "sound/stream.h"
#include "file/file.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/player.h"

#include <algorithm>

// --- Release

void Stream::releaseData()
{
    if (mSubSoundParent)
        return; // the parent owns ring and voice
    {
        // The stream thread holds streamLock() while it works on a voice, and CRIT_STREAM_LIST while it searches the
        // list of streams. This function needs these locks even if the host has closed the sound's system: the host may
        // have initialised the system again, and then the stream thread is running.
        StreamCrit updateLock{mSystem, streamLock()};
        SystemCrit listLock{mSystem, CRIT_STREAM_LIST};
        IntrusiveList<SoundI, InStreams>::unlink(this);
    }
    if (mVoice)
        mVoice->destroy();
    mVoice = nullptr;
    if (mRing)
        mRing->destroy();
    mRing = nullptr;
}

// --- Subsounds

// Whether a seek or a switch to another subsound is running in the background.
bool Stream::isBusy() const
{
    const ZIRK_OPENSTATE state = openState();
    return state == ZIRK_OPENSTATE_SWITCHING || state == ZIRK_OPENSTATE_SETPOSITION;
}

// Whether the host may read and change settings of the stream now. A seek in the background doesn't change any
// settings, but other background work does.
bool Stream::canUseSettings() const
{
    return !(mMode & ZIRK_NONBLOCKING) || openState() == ZIRK_OPENSTATE_READY ||
           openState() == ZIRK_OPENSTATE_SETPOSITION;
}

ZIRK_RESULT Stream::getSubSound(int index, SoundI **sound)
{
    ZIRK_TRY(SoundI::getSubSound(index, sound));
    Stream *const child = static_cast<Stream *>(*sound);
    *sound = nullptr;
    ZIRK_ASSERT_TEXT(child && child->isStream(), "isStream() && mSubSound[index]->isStream()", ZIRK_ERR_BAD_ARGUMENT);
    if (!mVoice->mIsStopped)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SoundI", __func__,
                 "Cannot switch sub-sounds on a playing stream, call Sound::stop first.\n");
        return ZIRK_ERR_NOT_YET_READY;
    }
    if (isBusy())
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SoundI", __func__,
                 "Cannot switch sub-sounds with in-flight operations on the non-blocking thread, call "
                 "Sound::getOpenState to check completion.\n");
        return ZIRK_ERR_NOT_YET_READY;
    }
    // True if the child already stands for this subsound, and has not been played since it was set to the beginning.
    const bool isReadyToPlay = child->mSubSoundIndex == index && !child->hasFlag(SOUND_PLAYED);
    if (!isReadyToPlay && mMode & ZIRK_NONBLOCKING && mAsyncData)
    {
        child->mSubSoundIndex = index;
        ZIRK_TRY(mAsyncData->mThread->add(child, ZIRK_OPENSTATE_SWITCHING));
    }
    else if (!isReadyToPlay)
    {
        StreamCrit lock{mSystem, streamLock()};
        ZIRK_TRY(child->switchSubSound(index));
    }
    *sound = child;
    return ZIRK_OK;
}

ZIRK_RESULT Stream::updateSubSound(int index)
{
    // The text for the log names two flags that don't exist in this code. Together they mean the same as mIsStopped:
    // the voice has finished, or has never played.
    ZIRK_ASSERT_TEXT(mSubSoundParent && mVoice->mIsStopped,
                     "(mFlags & ZIRK_SOUND_FLAG_THREADFINISHED) || !(mFlags & ZIRK_SOUND_FLAG_PLAYED)",
                     ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_CODEC_WAVEFORMAT format;
    ZIRK_TRY(mCodec->getWaveFormat(index, &format));
    if (mHostChannelOrder)
        format.channelorder = ZIRK_CHANNELORDER(mHostChannelOrder);
    clearPlayedAndEnded();
    mMode = (mMode & ~kLoopModes) | (mSubSoundParent->mMode & kLoopModes);
    mSubSoundIndex = index;
    ZIRK_TRY(setFormat(format));

    // The memory of the ring is large enough for the format of each subsound. If the subsound is shorter than the ring,
    // the ring gets the length of the subsound, which then plays from the ring like a sample.
    mRing->setLengthAndFormat(std::clamp(mLength, 1u, mRingLength), format.format, format.channels,
                              format.channelorder);
    mRing->mDataWriteCount = 0; // the ring holds nothing of the new subsound yet
    return ZIRK_OK;
}

ZIRK_RESULT Stream::switchSubSound(int index)
{
    ZIRK_TRY(updateSubSound(index));
    ZIRK_TRY(setPosition(startPosition(), ZIRK_TIMEUNIT_PCM));
    if (!(mMode & ZIRK_OPENONLY))
        return flush();
    setFlags(SOUND_NEEDS_SEEK); // the ring stays empty until the first play fills it; the host may read the data itself
    return ZIRK_OK;
}

// --- Mode and loop

ZIRK_RESULT Stream::setMode(uint32_t mode)
{
    const uint32_t oldMode = mMode;
    ZIRK_TRY(SoundI::setMode(mode));
    mMode = mMode & ~uint32_t(ZIRK_LOOP_BIDIRECTIONAL);
    // If this call has switched the loop on before the stream has ended, the stream counts as not played yet.
    if ((oldMode ^ mMode) & ZIRK_LOOP_NORMAL && mMode & ZIRK_LOOP_NORMAL && !hasFlag(SOUND_ENDED))
        clearPlayedAndEnded();
    return ZIRK_OK;
}

ZIRK_RESULT Stream::setLoopCount(int count)
{
    ZIRK_REQUIRE(canUseSettings(), ZIRK_ERR_NOT_YET_READY);
    return SoundI::setLoopCount(count);
}

// Whether a background thread is reading the file. The stream's lock doesn't show this, because a seek releases the
// lock before it reads the file.
bool Stream::isReadInBackground() const
{
    return mAsyncData && mAsyncData->mThread && mAsyncData->mThread->isWorkingOn(*mAsyncData);
}

ZIRK_RESULT Stream::copyDataFromHost()
{
    ZIRK_REQUIRE(mCodec, ZIRK_ERR_NOT_YET_READY);
    for (;; ZIRK_OS_Time_Sleep(1))
    {
        const StreamCrit lock{mSystem, streamLock()};
        if (isReadInBackground())
            continue;
        ZIRK_TRY(mCodec->copyHostMemory());
        mHostData = nullptr;
        return ZIRK_OK;
    }
}

// --- Filling the ring

ZIRK_RESULT Stream::fill(uint32_t ringOffset, uint32_t samples, Loop &loop, bool isPlaying)
{
    const uint32_t ringLength = mRing->mLength;
    mLoopsLeft = loop.count;
    mPreviousPosition = mPosition; // the position that getPosition() returns
    uint32_t filledSamples = 0;
    // True if nothing was decoded since this call last returned to the loop's start. Such an empty loop ends the
    // stream, because it would be repeated for ever.
    bool isLoopEmpty = false;
    uint32_t decodedSinceLoopStart = 0; // samples that this call has decoded since the last return to the loop's start
    while (filledSamples < samples && !hasFlag(SOUND_ENDED))
    {
        // Checked again before each part is decoded, because the length of a song is no longer exact after the host has
        // changed the song's speed.
        mIsLengthGuessed = mIsLengthGuessed || !mCodec->has(Codec::LENGTH_EXACT) || mLength == kUnknownLength;
        const uint64_t loopEnd = loop.points.end();
        const bool willLoop = loop.isOn && loop.count != 0 && canSeek() && !fitsIntoRing();
        // If the length is only a guess, the stream ends where its data ends. A loop up to the end of the stream ends
        // at the same position.
        const bool loopEndsWithStream = loopEnd >= mLength,
                   isEndUnknown = mIsLengthGuessed && (!willLoop || loopEndsWithStream);
        const uint32_t decodeEnd = isEndUnknown ? kUnknownLength : willLoop ? uint32_t(loopEnd) : mLength;
        const uint32_t samplesToDecode = std::min(
            {samples - filledSamples, ringLength - ringOffset, decodeEnd > mPosition ? decodeEnd - mPosition : 0});
        uint32_t decoded = 0;
        const ZIRK_RESULT result =
            samplesToDecode ? decodeIntoRing(ringOffset, samplesToDecode, isPlaying, &decoded) : ZIRK_OK;
        ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF || isMediumGone(), result);
        ringOffset = (ringOffset + decoded) % ringLength;
        mPosition = mPosition + decoded;
        // How many samples before mPosition are in the ring, with no seek or loop between them.
        mContiguousSamples = std::min(mContiguousSamples + decoded, ringLength);
        if (mPosition == kUnknownLength) // a radio station that plays for a day reaches the highest position
            mPosition = 0;
        const bool isCancelled = result != ZIRK_OK && mCodec->mFile && mCodec->mFile->isCancelled();
        const bool hasDataEnded = result == ZIRK_ERR_FILE_EOF && !isCancelled && !isMediumGone();
        if (mPosition > mLength || (isEndUnknown && willLoop && hasDataEnded))
        {
            mLength = mPosition;
            if (loopEndsWithStream && mPosition > loop.points.start)
            {
                const LoopPoints guessedPoints = loop.points;
                loop.points.length = mPosition - guessedPoints.start;
                mLoopPoints.replace(guessedPoints, loop.points);
            }
        }
        filledSamples += decoded;
        isLoopEmpty = isLoopEmpty && !decoded;
        decodedSinceLoopStart += decoded;

        if (mPosition < decodeEnd && !hasDataEnded)
        {
            if (!decoded || isCancelled)
                break; // no data now, but more may arrive later
            continue;
        }
        // If the host generates the data, the host's callback also repeats the loop. So when the callback delivers no
        // more data, the stream has ended.
        if (!willLoop || isLoopEmpty || (hasDataEnded && mMode & ZIRK_OPENUSER))
            markEnded(ringOffset);
        else
        {
            const uint32_t loopLength = mPosition - loop.points.start;
            if (loopLength && decodedSinceLoopStart >= loopLength && !(mMode & ZIRK_OPENUSER))
            {
                const uint32_t copied = repeatLoop(ringOffset, loopLength, samples - filledSamples, loop);
                ringOffset = (ringOffset + copied) % ringLength;
                filledSamples += copied;
            }
            ZIRK_TRY(returnToLoopStart(loop));
        }
        isLoopEmpty = true;
        decodedSinceLoopStart = 0;
    }

    const uint32_t silentSamples = samples - filledSamples;
    const uint32_t silentBeforeRingEnd = std::min(silentSamples, ringLength - ringOffset);
    mRing->clear(ringOffset, silentBeforeRingEnd);
    mRing->clear(0, silentSamples - silentBeforeRingEnd);
    return silentSamples && isMediumGone() ? ZIRK_ERR_MEDIA_EJECTED : ZIRK_OK;
}

// Decodes into the ring without regard to loops, and stores in `*decoded` how many samples it has decoded. Also
// measures how many bytes of the file a block needs. A codec doesn't read the same number of bytes for each block. So
// mBlockBytes keeps the largest measured value, and decreases slowly.
ZIRK_RESULT Stream::decodeIntoRing(uint32_t ringOffset, uint32_t samples, bool isPlaying, uint32_t *decoded)
{
    File *const file = mCodec->mFile;
    if (mNeedsSeekBeforeRead && canSeek())
    {
        ZIRK_REQUIRE_OK(mCodec->reset());
        ZIRK_REQUIRE_OK(mCodec->setPosition(mCodec->numsubsounds ? mSubSoundIndex : 0, mPosition, ZIRK_TIMEUNIT_PCM));
    }
    uint32_t firstByte = 0, endByte = 0;
    if (file)
        file->tell(&firstByte);
    const ZIRK_RESULT result =
        isPlaying ? mRing->readWhilePlaying(ringOffset, samples, decoded) : mRing->read(ringOffset, samples, decoded);
    mNeedsSeekBeforeRead = result != ZIRK_OK && file && (file->isCancelled() || isMediumGone());
    if (file && *decoded && file->tell(&endByte) == ZIRK_OK && endByte > firstByte)
    {
        const uint32_t blocks = std::max(*decoded / std::max(mBlockLength, 1u), 1u);
        mBlockBytes = std::max((endByte - firstByte) / blocks, mBlockBytes - mBlockBytes / 64);
    }
    return result;
}

uint32_t Stream::fileBytesForBlock(uint32_t samples) const
{
    // Before the first block, mBlockBytes is not measured yet. Until then, the estimate is the size of uncompressed
    // data.
    return mBlockBytes ? mBlockBytes : samples * bytesPerFrame();
}

bool Stream::isMediumGone() const
{
    return mCodec->mFile && mCodec->mFile->fillResult() == ZIRK_ERR_MEDIA_EJECTED;
}

// Repeats a short loop by copying it within the ring, because a seek for each repeat could take longer than the loop
// lasts. The `loopLength` samples before `ringOffset` must be the whole loop. Returns how many samples were copied, at
// most `samples`.
uint32_t Stream::repeatLoop(uint32_t ringOffset, uint32_t loopLength, uint32_t samples, Loop &loop)
{
    uint32_t copied = 0;
    for (; samples - copied >= loopLength && (loop.count < 0 || loop.count > 1); copied += loopLength)
    {
        mRing->repeatPrevious((ringOffset + copied) % mRing->mLength, loopLength);
        countRepeat(loop);
    }
    return copied;
}

void Stream::countRepeat(Loop &loop)
{
    loop.count -= loop.count > 0;
    mLoopsLeft = loop.count;
}

ZIRK_RESULT Stream::returnToLoopStart(Loop &loop)
{
    if (mCodec->mFile)
        mCodec->mFile->set(File::URGENT);
    ZIRK_TRY(mCodec->setPosition(mSubSoundIndex, loop.points.start, ZIRK_TIMEUNIT_PCM));
    mPosition = loop.points.start;
    mContiguousSamples = 0;
    countRepeat(loop);
    return ZIRK_OK;
}

// The codec has delivered its last sample. The voice still plays the ring up to `ringOffset`.
void Stream::markEnded(uint32_t ringOffset)
{
    if (!fitsIntoRing())
        mRing->mRingEnd = ringOffset;
    if (mLength == kUnknownLength)
        mLength = mPosition;
    setFlags(SOUND_ENDED);
    if (mSubSoundParent)
        mSubSoundParent->setFlags(SOUND_ENDED);
}

bool Stream::fitsIntoRing() const
{
    return mRing && !(mMode & ZIRK_OPENUSER) && !mIsLengthGuessed && mLength <= mRing->mLength &&
           !(mCodec && mCodec->mDescription.getmusicnumchannels);
}

ZIRK_RESULT Stream::flush(Loop &loop)
{
    if (!mRing)
        return ZIRK_OK;
    if (fitsIntoRing() && mPosition)
        ZIRK_TRY(setPosition(0, ZIRK_TIMEUNIT_PCM));
    const int initialLoopCount = loop.count;
    const ZIRK_RESULT result = fill(0, mRing->mLength, loop);
    ZIRK_REQUIRE(result == ZIRK_OK || isMediumGone(), result);
    // The ring may now be longer than the stream, because fill() can find the end of a stream of unknown length.
    if (mVoice->mIsStopped && fitsIntoRing())
        mRing->setLengthAndFormat(std::max(mLength, 1u), mRing->mFormat, mRing->mChannels, mRing->mChannelOrder);
    clearFlags(SOUND_NEEDS_SEEK);
    if (result != ZIRK_OK) // data is missing: the next play tries again to fill the ring
        setFlags(SOUND_NEEDS_SEEK);
    mLoopAtFlush = {loop.isOn, loop.points, initialLoopCount};
    return ZIRK_OK;
}

// --- Position

// Returns mInitialPosition, but corrects it for the current subsound: the position wraps at the end of the subsound,
// and a position after the end of the loop is moved into the loop.
uint32_t Stream::startPosition(const Loop &currentLoop) const
{
    const uint32_t position = mLength ? mInitialPosition % mLength : 0;
    return currentLoop.wrapsAt(position) ? uint32_t(currentLoop.points.wrap(position)) : position;
}

// Clears the flags for a stream that was played or has ended, and the end of the stream in the ring.
void Stream::clearPlayedAndEnded()
{
    if (mRing)
        mRing->mRingEnd = SoundData::kNoEnd;
    clearFlags(SOUND_PLAYED | SOUND_ENDED);
    if (mSubSoundParent)
        mSubSoundParent->clearFlags(SOUND_PLAYED | SOUND_ENDED);
}

bool Stream::canSeek() const
{
    return mCodec->mDescription.setposition && (!mCodec->mFile || mCodec->mFile->has(File::SEEKABLE));
}

bool Stream::waitsOnUnderrun() const
{
    return !canSeek() || (mCodec->mFile && mCodec->mFile->isFromNetwork());
}

bool Stream::bytesToSamples(uint32_t bytes, uint32_t *samples) const
{
    if (!(mCodec->mDescription.timeunits & ZIRK_TIMEUNIT_RAWBYTES) || !mLengthBytes || mLength == kUnknownLength)
        return false;
    *samples = uint32_t(uint64_t(bytes) * mLength / mLengthBytes);
    return true;
}

ZIRK_RESULT Stream::setPosition(uint32_t position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(unit != ZIRK_TIMEUNIT_PCM || !position || position < mLength, ZIRK_ERR_BAD_POSITION);
    const int subsound = mCodec->numsubsounds ? mSubSoundIndex : 0;
    if (mCodec->mFile && !mCodec->mFile->has(File::SEEKABLE))
    {
        ZIRK_REQUIRE(!position && !mPosition, ZIRK_ERR_SEEK_FAILED);
        if (mCodec->mSubSoundIndex == subsound) // otherwise the codec has not yet selected the subsound
            return ZIRK_OK;
    }
    clearPlayedAndEnded();
    ZIRK_TRY(mCodec->reset());
    ZIRK_TRY(mCodec->setPosition(subsound, position, unit));
    ZIRK_TRY(callSeekCallback(position, unit));
    if (!toSamples(position, unit, &position))
        ZIRK_TRY(mCodec->getPosition(&position, ZIRK_TIMEUNIT_PCM));
    mPosition = mPreviousPosition = position;
    mContiguousSamples = 0;
    mNeedsSeekBeforeRead = false;
    return ZIRK_OK;
}

ZIRK_RESULT Stream::setSpeed(float speed, double factor)
{
    ZIRK_TRY(mCodec->mDescription.setmusicspeed(mCodec, speed));
    mLength = scaleFrames(mLength, factor);
    mLoopPoints = scaleFrames(LoopPoints(mLoopPoints), factor);
    mInitialPosition = scaleFrames(mInitialPosition, factor);
    mPreviousPosition = scaleFrames(mPreviousPosition, factor);
    if (mAsyncData && mAsyncData->mSeekUnit == ZIRK_TIMEUNIT_PCM) // a seek may be waiting for a background thread
        mAsyncData->mSeekPosition = scaleFrames(mAsyncData->mSeekPosition, factor);
    uint32_t position;
    ZIRK_TRY(mCodec->getPosition(&position, ZIRK_TIMEUNIT_PCM));
    mPosition = position;
    return ZIRK_OK;
}

ZIRK_RESULT Stream::getPosition(uint32_t *position, ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(position, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(canUseSettings(), ZIRK_ERR_NOT_YET_READY);
    return fromSamples(mPreviousPosition, unit, position) ? ZIRK_OK : mCodec->getPosition(position, unit);
}
