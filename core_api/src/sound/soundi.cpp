// The subsounds of a container can share the codec of their parent. The codec reads one subsound at a time.
#include "sound/soundi.h"
#include "core/systemobjects.h"
#include "core/threadsafe.h"
#include "file/file.h"
#include "runtime/convert.h"
#include "runtime/disk.h"
#include "runtime/give.h"
#include "runtime/strings.h"
#include "sound/asyncthread.h"
#include "sound/mode.h"
#include "sound/player.h"
#include "sound/soundgroupi.h"

#include <algorithm>
#include <cmath>
#include <utility>

constexpr uint32_t kNameSize = 256;     // with the terminating zero
constexpr int kBusyCheckMs = 2;         // pause between checks whether a background thread is done
constexpr uint32_t kPieceFrames = 4096; // frames that readData() decodes before it releases the stream's lock

SoundI::~SoundI()
{
    if (mSystem)
        gSystemObjects<SoundI>.remove(this, mSystem);
}

ZIRK_RESULT SoundI::setSystem(SystemCore *system)
{
    mSystem = system;
    return gSystemObjects<SoundI>.add(this, system) ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

ZIRK_RESULT SoundI::validate(const void *handle, SoundI **sound, SoundLockScope *scope)
{
    return findObjectOf(handle, sound, scope);
}

// --- Release

// A system that isn't initialised has no locks, and no threads that could be using the sound.
static bool isInitialised(const SystemCore *system)
{
    return system && system->mInitialized;
}

ZIRK_RESULT SoundI::release(bool *isBusy, LateFree *memory)
{
    ZIRK_REQUIRE(!isSharedSubSound(), ZIRK_ERR_SUBSOUND_FIXED); // a stream frees the object for its subsounds itself
    ZIRK_REQUIRE(!hasFlag(SOUND_BEING_FREED), ZIRK_ERR_BAD_HANDLE);
    {
        // Another thread of the host may be calling readData() now. Because of this lock, that call has either been
        // counted in mBusyCount already, or will find this flag and fail.
        const SystemCrit lock{mSystem, CRIT_SOUND, mSystem != nullptr};
        setFlags(SOUND_RELEASED);
    }
    if (!mSharesCodec)
        abortFileReads();
    leaveAsyncQueue();
    if (isBusy && (*isBusy = mBusyCount))
        return ZIRK_OK;
    ZIRK_REQUIRE(!(mFlags.fetch_or(SOUND_BEING_FREED) & SOUND_BEING_FREED), ZIRK_ERR_BAD_HANDLE);
    ensureCanRelease();
    if (isInitialised(mSystem))
    {
        ZIRK_TRY(mSystem->stopSound(this));
        StreamCrit(mSystem, streamLock()).leave(); // waits until the host's read callback has returned
    }
    destroy(memory);
    return ZIRK_OK;
}

void SoundI::destroy(LateFree *memory)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SoundI", "release", "%s (%p)\n", mName ? mName.get() : "",
             static_cast<void *>(this));
    if (isInitialised(mSystem))
    {
        // Other threads of the host may be calling methods of this sound, for example if it belongs to an event that is
        // just ending. Because of this lock, such a call has either returned, or will find that the handle is invalid.
        const SystemCrit lock(mSystem, CRIT_SOUND);
        gSystemObjects<SoundI>.remove(this, mSystem);
    }
    if (memory) // frees the samples later, because freeing a large block takes long
        moveDataTo(*memory);
    releaseContents();
    if (mSubSoundParent && mSubSoundParent->mSubSound)
    {
        SoundI **const siblings = mSubSoundParent->mSubSound.get();
        std::replace(siblings, siblings + mSubSoundParent->mNumSubSounds, this, static_cast<SoundI *>(nullptr));
    }
    if (mAsyncData && !mSharesCodec)
        PoolDelete()(mAsyncData);
    mAsyncData = nullptr;
    leaveSoundGroup();
    PoolDelete()(this);
}

void SoundI::releaseContents()
{
    releaseData();

    for (ZIRK_SYNCPOINT *point : mSyncPoints)
        PoolDelete()(point);
    mSyncPoints.clear();
    for (int i = 0; i < mNumSubSounds; ++i)
    {
        SoundI *const subSound = mSubSound[i];
        if (!subSound)
            continue;
        std::replace(&mSubSound[i], &mSubSound[mNumSubSounds], subSound, static_cast<SoundI *>(nullptr));
        subSound->ensureCanRelease();
        subSound->destroy();
    }
    mSubSound.reset();
    mNumSubSounds = 0;
    if (mCodec && !mSharesCodec)
        mCodec->release();
    mCodec = nullptr;
}

void SoundI::ensureCanRelease()
{
    leaveAsyncQueue();
    const DiskLoan loan; // lets the background thread read, even if this thread has reserved the disk
    while (mBusyCount.load(std::memory_order_acquire))
        ZIRK_OS_Time_Sleep(kBusyCheckMs);
}

// Also changes the busy count of the parent, because the release of the parent must wait for this work, too. The
// sound's own count changes last: once it is 0, another thread may free the sound at any moment.
void SoundI::changeBusyCount(int change)
{
    if (mSubSoundParent)
        mSubSoundParent->mBusyCount += change;
    mBusyCount += change;
}

void SoundI::leaveAsyncQueue()
{
    if (mAsyncData && mAsyncData->mThread)
        mAsyncData->mThread->remove(this);
}

void SoundI::abortFileReads()
{
    SystemCrit lock{mSystem, CRIT_SOUND, isInitialised(mSystem)};
    File *const file = isOpening() ? mOpeningFile : mCodec ? mCodec->mFile : nullptr;
    if (file)
        file->abortReads();
}

void SoundI::setOpeningFile(File *file)
{
    SystemCrit lock{mSystem, CRIT_SOUND};
    mOpeningFile = file;
}

// --- Default settings for channels

SystemCrit SoundI::lockSettings()
{
    return SystemCrit{mSystem, CRIT_SETTINGS, isInitialised(mSystem)};
}

ZIRK_RESULT SoundI::setDefaults(float frequency, int priority)
{
    ZIRK_REQUIRE(std::isfinite(frequency), ZIRK_ERR_BAD_FLOAT);
    const SystemCrit lock = lockSettings();
    mDefaultFrequency = frequency;
    mDefaultPriority = std::clamp(priority, 0, 256);
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::getDefaults(float *frequency, int *priority)
{
    const SystemCrit lock = lockSettings();
    give(frequency, mDefaultFrequency);
    give(priority, mDefaultPriority);
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::set3DMinMaxDistance(float min, float max)
{
    if (!(min >= 0 && max >= min && std::isfinite(max)))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SoundI", __func__,
                 "ERROR! Invalid parameter passed in.  min = %.02f = max %.02f\n", double(min), double(max));
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    const SystemCrit lock = lockSettings();
    mMinDistance = min;
    mMaxDistance = max;
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::get3DMinMaxDistance(float *min, float *max)
{
    const SystemCrit lock = lockSettings();
    give(min, mMinDistance);
    give(max, mMaxDistance);
    return ZIRK_OK;
}

// Clamps a value to the range from 0 to `max`. NaN becomes 0.
static float clampTo(float value, float max)
{
    return value > 0 ? std::min(value, max) : 0;
}

ZIRK_RESULT SoundI::set3DConeSettings(float insideAngle, float outsideAngle, float outsideVolume)
{
    const SystemCrit lock = lockSettings();
    mConeInsideAngle = clampTo(insideAngle, 360);
    mConeOutsideAngle = clampTo(outsideAngle, 360);
    mConeOutsideVolume = clampTo(outsideVolume, 1);
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::get3DConeSettings(float *insideAngle, float *outsideAngle, float *outsideVolume)
{
    const SystemCrit lock = lockSettings();
    give(insideAngle, mConeInsideAngle);
    give(outsideAngle, mConeOutsideAngle);
    give(outsideVolume, mConeOutsideVolume);
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::set3DCustomRolloff(ZIRK_VECTOR *points, int count)
{
    ZIRK_REQUIRE(count >= 0 && (points || !count), ZIRK_ERR_BAD_ARGUMENT);
    for (int i = 0; i < count && count > 1; ++i)
    {
        ZIRK_REQUIRE(i == 0 || points[i].x > points[i - 1].x, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_REQUIRE(points[i].y >= 0 && points[i].y <= 1, ZIRK_ERR_BAD_ARGUMENT);
    }
    const SystemCrit lock = lockSettings();
    mRolloffPoints = points;
    mNumRolloffPoints = count;
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::get3DCustomRolloff(ZIRK_VECTOR **points, int *count)
{
    const SystemCrit lock = lockSettings();
    give(points, mRolloffPoints);
    give(count, mNumRolloffPoints);
    return ZIRK_OK;
}

// --- Name, format and length

// Copies at most kNameSize - 1 characters. If `name` is null, the copy is null, too.
static ZIRK_RESULT copyName(const char *name, OwnedArray<char> *copy)
{
    copy->reset();
    if (!name)
        return ZIRK_OK;
    const uint32_t size = std::min(ZIRK_strlen(name) + 1, kNameSize);
    *copy = makeArray<char>(size);
    ZIRK_REQUIRE(*copy, ZIRK_ERR_NO_MEMORY);
    ZIRK_strcpy_safe(copy->get(), name, int(size));
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::setName(const char *name)
{
    return copyName(name, &mName);
}

ZIRK_RESULT SoundI::setFormat(const ZIRK_CODEC_WAVEFORMAT &format)
{
    ZIRK_TRY(setName(format.name));
    mFormat = format.format;
    mChannels = format.channels;
    mDefaultFrequency = float(format.frequency);
    mLength = format.lengthpcm;
    mLengthBytes = format.lengthbytes;
    mChannelOrder = format.channelorder;
    mPeakVolume = format.peakvolume;
    const uint32_t lastSample = mLength ? mLength - 1 : 0;
    const uint32_t end = format.loopend ? std::min(format.loopend, lastSample) : lastSample;
    const bool hasLoop = format.loopstart < end;
    setLoop(hasLoop ? format.loopstart : 0, hasLoop ? end : lastSample);
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::getName(char *name, int length)
{
    ZIRK_REQUIRE(name && length > 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_strcpy_safe(name, mName ? mName.get() : "", length);
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::getFormat(ZIRK_SOUND_TYPE *type, ZIRK_SOUND_FORMAT *format, int *channels, int *bits)
{
    give(type, mType);
    give(format, mMode & ZIRK_CREATECOMPRESSEDSAMPLE && !mNumSubSounds ? ZIRK_SOUND_FORMAT_BITSTREAM : mFormat);
    give(channels, mChannels);
    give(bits, int(bytesPerSample(mFormat) * 8));
    return ZIRK_OK;
}

bool SoundI::fromSamples(uint32_t samples, ZIRK_TIMEUNIT unit, uint32_t *value) const
{
    const float frequency = std::abs(mDefaultFrequency);
    uint64_t converted = samples;
    if (unit == ZIRK_TIMEUNIT_MS && frequency >= 1)
        converted = uint64_t(double(samples) * 1000 / double(frequency));
    else if (unit == ZIRK_TIMEUNIT_PCMBYTES && bytesPerFrame())
        converted = uint64_t(samples) * bytesPerFrame();
    else if (unit != ZIRK_TIMEUNIT_PCM)
        return false;
    *value = uint32_t(std::min<uint64_t>(converted, UINT32_MAX));
    return true;
}

bool SoundI::toSamples(uint32_t value, ZIRK_TIMEUNIT unit, uint32_t *samples) const
{
    const float frequency = std::abs(mDefaultFrequency);
    double converted = value;
    if (unit == ZIRK_TIMEUNIT_MS)
        converted = double(value) * double(frequency) / 1000;
    else if (unit == ZIRK_TIMEUNIT_PCMBYTES && bytesPerFrame())
        converted = value / bytesPerFrame();
    else if (unit != ZIRK_TIMEUNIT_PCM)
        return false;
    *samples = saturate<uint32_t>(converted);
    return true;
}

ZIRK_RESULT SoundI::getLength(uint32_t &length, ZIRK_TIMEUNIT unit)
{
    length = kUnknownLength;
    const bool isConvertible = unit == ZIRK_TIMEUNIT_MS || unit == ZIRK_TIMEUNIT_PCM || unit == ZIRK_TIMEUNIT_PCMBYTES;
    if (isConvertible && mLength == kUnknownLength)
        return ZIRK_OK;
    if (isConvertible)
    {
        fromSamples(mLength, unit, &length);
        return ZIRK_OK;
    }
    ZIRK_REQUIRE(mCodec, ZIRK_ERR_FORMAT);
    if (unit == ZIRK_TIMEUNIT_RAWBYTES && mLengthBytes) // the codec might answer for another subsound
    {
        length = mLengthBytes;
        return ZIRK_OK;
    }
    return mCodec->getLength(&length, unit);
}

ZIRK_RESULT SoundI::getSubSound(int index, SoundI **sound)
{
    ZIRK_ASSERT_TEXT(sound, "subsound", ZIRK_ERR_BAD_ARGUMENT);
    *sound = nullptr;
    ZIRK_ASSERT_TEXT(index >= 0 && index < mNumSubSounds, "index >= 0 && index < mNumSubSounds", ZIRK_ERR_BAD_ARGUMENT);
    *sound = mSubSound[index]; // null if the host excluded this subsound when it opened the file
    return ZIRK_OK;
}

// --- Tags. A network stream may get new tags while it plays.

ZIRK_RESULT SoundI::getNumTags(int *count, int *updatedCount)
{
    give(count, 0);
    give(updatedCount, 0);
    if (!mCodec)
        return ZIRK_OK;
    SystemCrit lock{mSystem, CRIT_NET_METADATA, isInitialised(mSystem)};
    if (mCodec->mTags)
        mCodec->mTags->getNumTags(count, updatedCount);
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::getTag(const char *name, int index, ZIRK_TAG &tag)
{
    ZIRK_REQUIRE(mCodec, ZIRK_ERR_TAG_MISSING);
    SystemCrit lock{mSystem, CRIT_NET_METADATA, isInitialised(mSystem)};
    return mCodec->mTags ? mCodec->mTags->getTag(name, index, &tag) : ZIRK_ERR_TAG_MISSING;
}

// --- State of background work

ZIRK_RESULT SoundI::getOpenState(ZIRK_OPENSTATE *state, uint32_t *percentBuffered, bool *starving, bool *diskBusy)
{
    SystemCrit lock{mSystem, CRIT_SOUND, isInitialised(mSystem)};
    ZIRK_OPENSTATE currentState = openState();
    const File *const file = isOpening() ? mOpeningFile : mCodec ? mCodec->mFile : nullptr;
    if (currentState == ZIRK_OPENSTATE_READY && hasFlag(SOUND_PLAYED))
        currentState = getPlayingState(file);
    give(state, currentState);
    const bool isBuffered = currentState == ZIRK_OPENSTATE_READY || currentState == ZIRK_OPENSTATE_BUFFERING ||
                            currentState == ZIRK_OPENSTATE_PLAYING;
    give(percentBuffered, file && isBuffered ? uint32_t(file->percentBuffered()) : 0);
    give(starving, file && file->has(File::STARVING));
    give(diskBusy, file && file->has(File::BUSY));
    return result();
}

ZIRK_RESULT SoundI::result() const
{
    return mAsyncData ? mAsyncData->mResult : mStreamResult;
}

void SoundI::setResult(ZIRK_RESULT result)
{
    (mAsyncData ? mAsyncData->mResult : mStreamResult) = result;
}

ZIRK_OS_CRITICALSECTION *SoundI::streamLock()
{
    const StreamVoice *const voice = streamVoice();
    return voice ? voice->mUpdateCrit.get() : nullptr;
}

// ZIRK_OPENSTATE_READY means that the host can release the sound without waiting.
ZIRK_OPENSTATE SoundI::getPlayingState(const File *file)
{
    if (isStream())
    {
        const ZIRK_RESULT lastFillResult = file ? file->fillResult() : ZIRK_OK;
        if (lastFillResult != ZIRK_OK && lastFillResult != ZIRK_ERR_FILE_EOF)
        {
            setResult(lastFillResult);
            return ZIRK_OPENSTATE_ERROR;
        }
        if (result() == ZIRK_ERR_MEDIA_EJECTED) // there is no read error now, so the medium is back
            setResult(ZIRK_OK);
        const StreamVoice *const voice = streamVoice();
        if ((voice && !voice->mIsIdle) || (file && file->has(File::BUSY)))
            return ZIRK_OPENSTATE_PLAYING;
        if (voice && voice->isRefillPending())
            return ZIRK_OPENSTATE_SWITCHING;
    }
    const bool justStopped = isInitialised(mSystem) && mSystem->mUpdateCount - mLastPlayed <= 1;
    return mNumPlaying || justStopped ? ZIRK_OPENSTATE_PLAYING : ZIRK_OPENSTATE_READY;
}

// --- Reading for the host

ZIRK_RESULT SoundI::readData(void *buffer, uint32_t length, uint32_t *read)
{
    give(read, 0);
    ZIRK_REQUIRE(mCodec, ZIRK_ERR_PLUGIN_UNAVAILABLE);
    ZIRK_REQUIRE(buffer, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(isStream() || mCodec->mFile, ZIRK_ERR_NOT_SUPPORTED);
    ZIRK_REQUIRE(openState() != ZIRK_OPENSTATE_SETPOSITION, ZIRK_ERR_NOT_YET_READY);

    const bool isCompressed = mMode & ZIRK_CREATECOMPRESSEDSAMPLE;
    // While this lock is held, a stream can't switch to a subsound with another format.
    StreamCrit formatLock{mSystem, streamLock()};
    const uint32_t stepBytes = isCompressed ? 1 : bytesPerFrame(); // a step is a frame, or a byte of compressed data
    formatLock.leave();
    ZIRK_REQUIRE(stepBytes, ZIRK_ERR_NOT_SUPPORTED);
    const uint32_t stepsWanted = length / stepBytes;
    // A long read releases the stream's lock after each piece, so that the stream thread can refill the ring.
    const uint32_t stepsPerPiece = isStream() && !mPCMReadCallback ? kPieceFrames : stepsWanted;
    // Samples share one lock for their codecs. A stream has a lock of its own, which the loop takes for each piece.
    const SystemCrit codecLock{mSystem, CRIT_STREAM_UPDATE, !isStream()};
    uint32_t stepsRead = 0;
    uint32_t decoded = 0;
    ZIRK_RESULT result;
    do
    {
        StreamCrit lock{mSystem, streamLock()};
        // Fails if the host has switched to a subsound with another format meanwhile.
        ZIRK_REQUIRE(isCompressed || stepBytes == bytesPerFrame(), ZIRK_ERR_NOT_YET_READY);
        if (mSharesCodec && mCodec->mSubSoundIndex != mSubSoundIndex) // the codec has last read another subsound
            ZIRK_TRY(mCodec->setPosition(mSubSoundIndex, mDataPosition, dataUnit()));
        invalidateRing();
        result = decode(static_cast<uint8_t *>(buffer) + uint64_t(stepsRead) * stepBytes,
                        std::min(stepsPerPiece, stepsWanted - stepsRead), &decoded);
        mDataPosition =
            uint32_t(std::min<uint64_t>(uint64_t(mDataPosition) + decoded, isCompressed ? mLengthBytes : mLength));
        stepsRead += decoded;
    } while (result == ZIRK_OK && decoded == stepsPerPiece && stepsRead < stepsWanted && !isReleased());
    give(read, stepsRead * stepBytes);
    return result;
}

// If the host has set a read callback, this callback gets the decoded data, and may change them. For a sound that the
// host generates (ZIRK_OPENUSER), the codec only counts the samples, and the callback writes them.
ZIRK_RESULT SoundI::decode(void *buffer, uint32_t length, uint32_t *read)
{
    const bool isCompressed = mMode & ZIRK_CREATECOMPRESSEDSAMPLE;
    const ZIRK_RESULT result =
        isCompressed ? mCodec->mFile->read(buffer, 1, length, read) : mCodec->read(buffer, length, read);
    if (mPCMReadCallback && *read)
    {
        const SystemCrit callbackLock{mSystem, CRIT_STREAM_CALLBACK,
                                      mCallbackSound->isStream() && isInitialised(mSystem)};
        const uint32_t decoded = std::exchange(*read, 0); // if the callback fails, there are no valid samples
        ZIRK_TRY(mPCMReadCallback(mCallbackSound->handle(), buffer, decoded * (isCompressed ? 1 : bytesPerFrame())));
        *read = decoded;
    }
    return result;
}

ZIRK_RESULT SoundI::callSeekCallback(uint32_t position, ZIRK_TIMEUNIT unit)
{
    if (!mPCMSetPosCallback)
        return ZIRK_OK;
    const SystemCrit callbackLock{mSystem, CRIT_STREAM_CALLBACK, mCallbackSound->isStream() && isInitialised(mSystem)};
    return mPCMSetPosCallback(mCallbackSound->handle(), mSubSoundIndex, position, unit);
}

ZIRK_RESULT SoundI::seekData(uint32_t position)
{
    ZIRK_REQUIRE(mCodec, ZIRK_ERR_PLUGIN_UNAVAILABLE);
    ZIRK_REQUIRE(mCodec->mFile || isStream(), ZIRK_ERR_SEEK_FAILED);
    ZIRK_REQUIRE(openState() != ZIRK_OPENSTATE_SETPOSITION, ZIRK_ERR_NOT_YET_READY);
    const SystemCrit codecLock{mSystem, CRIT_STREAM_UPDATE, !isStream()};
    StreamCrit lock{mSystem, streamLock()};
    invalidateRing();
    return seek(position);
}

// Called before the host changes the position of the codec, or the volume or speed of a song. Afterwards, the codec's
// next samples no longer follow those in the stream's ring, so the next play must begin with a seek.
void SoundI::invalidateRing()
{
    if (isStream() && (!mCodec->mFile || mCodec->mFile->has(File::SEEKABLE)))
        setFlags(SOUND_NEEDS_SEEK);
}

ZIRK_RESULT SoundI::seek(uint32_t position)
{
    ZIRK_REQUIRE(mCodec, ZIRK_ERR_PLUGIN_UNAVAILABLE);
    ZIRK_TRY(mCodec->reset());
    const ZIRK_RESULT result = mCodec->setPosition(mSharesCodec ? mSubSoundIndex : -1, position, dataUnit());
    ZIRK_REQUIRE(result == ZIRK_OK, result);
    mDataPosition = position;
    return callSeekCallback(position, dataUnit());
}

// --- Sound group

ZIRK_RESULT SoundI::setSoundGroup(SoundGroupI *group)
{
    ZIRK_REQUIRE(mSystem, ZIRK_ERR_INTERNAL_FAULT);
    if (!group)
        group = mSystem->mMasterSoundGroup;
    ZIRK_REQUIRE(group, ZIRK_ERR_NOT_INITIALISED);
    SystemCrit lock{mSystem, CRIT_SOUNDGROUP};
    IntrusiveList<SoundI>::unlink(this);
    ZIRK_TRY(group->mSounds.pushBack(this));
    SoundGroupI *const oldGroup = std::exchange(mSoundGroup, group);
    if (!mSystem->mSounds.isLinked(this))
        ZIRK_TRY(mSystem->mSounds.pushBack(this));
    if (oldGroup && oldGroup != group)
        ZIRK_TRY(oldGroup->moveChannels(*this, group));
    group->queueForLimitCheck(); // the group may now have too many audible channels
    for (int i = 0; isStream() && i < mNumSubSounds; ++i)
        if (mSubSound[i] && mSubSound[i]->mSoundGroup != group)
            ZIRK_TRY(mSubSound[i]->setSoundGroup(group));
    return ZIRK_OK;
}

void SoundI::leaveSoundGroup()
{
    SystemCrit lock{mSystem, CRIT_SOUNDGROUP, isInitialised(mSystem)};
    IntrusiveList<SoundI>::unlink(this);
    IntrusiveList<SoundI, InSystem>::unlink(this);
    mSoundGroup = nullptr;
}

// --- Mode and loop

ZIRK_RESULT SoundI::setMode(uint32_t mode)
{
    mMode = mergeMode(mMode, mode);
    // If `mode` contains ZIRK_2D and ZIRK_3D, a sound becomes 3D. With mergeMode() alone, it would become 2D.
    if (mode & (ZIRK_2D | ZIRK_3D))
        mMode = (mMode & ~uint32_t(ZIRK_2D | ZIRK_3D)) | (mode & ZIRK_3D ? ZIRK_3D : ZIRK_2D);
    // A stream keeps ZIRK_ONE_AT_A_TIME, because it has only one voice.
    if (!isStream())
        mMode = (mMode & ~uint32_t(ZIRK_ONE_AT_A_TIME)) | (mode & ZIRK_ONE_AT_A_TIME);
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::setLoopCount(int count)
{
    ZIRK_REQUIRE(count >= -1, ZIRK_ERR_BAD_ARGUMENT);
    mLoopCount = count;
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::setLoopPoints(uint32_t start, ZIRK_TIMEUNIT startUnit, uint32_t end, ZIRK_TIMEUNIT endUnit)
{
    ZIRK_REQUIRE(toSamples(start, startUnit, &start) && toSamples(end, endUnit, &end), ZIRK_ERR_FORMAT);
    const uint32_t lastSample = mLength ? mLength - 1 : 0;
    if (end == 0 || end > lastSample)
        end = lastSample;
    ZIRK_REQUIRE(start < end, ZIRK_ERR_BAD_ARGUMENT);
    setLoop(start, end);
    return ZIRK_OK;
}

void SoundI::setLoop(uint32_t start, uint32_t end)
{
    mLoopPoints = LoopPoints{start, end - start + 1};
}

ZIRK_RESULT SoundI::getLoopPoints(uint32_t *start, ZIRK_TIMEUNIT startUnit, uint32_t *end, ZIRK_TIMEUNIT endUnit)
{
    const LoopPoints loop = mLoopPoints;
    ZIRK_REQUIRE(!start || fromSamples(loop.start, startUnit, start), ZIRK_ERR_FORMAT);
    ZIRK_REQUIRE(!end || fromSamples(loop.last(), endUnit, end), ZIRK_ERR_FORMAT);
    return ZIRK_OK;
}

// --- Sync points

ZIRK_RESULT SoundI::addSyncPoint(uint32_t offset, ZIRK_TIMEUNIT unit, const char *name, ZIRK_SYNCPOINT **point)
{
    give(point, nullptr);
    return addSyncPoint(offset, unit, name, point, -1, true);
}

ZIRK_RESULT SoundI::addSyncPoint(uint32_t offset, ZIRK_TIMEUNIT unit, const char *name, ZIRK_SYNCPOINT **point,
                                 int subsound, bool shouldSort)
{
    ZIRK_REQUIRE(toSamples(offset, unit, &offset), ZIRK_ERR_BAD_ARGUMENT);
    Owned<ZIRK_SYNCPOINT> newPoint = make<ZIRK_SYNCPOINT>();
    ZIRK_REQUIRE(newPoint, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(copyName(name, &newPoint->mName));
    newPoint->mSound = this;
    newPoint->mOffset = offset;
    newPoint->mSubSound = subsound < 0 ? mSubSoundIndex : subsound;
    newPoint->mIndex = mSyncPoints.count(); // sortSyncPoints() replaces this by the final index
    ZIRK_TRY(mSyncPoints.pushBack(newPoint.get()));
    give(point, newPoint.get());
    newPoint.release();
    if (shouldSort)
        sortSyncPoints();
    setFlags(SOUND_HAS_SYNCPOINTS);
    // Updates skip virtual channels whose sounds have no sync points. The next update must visit all channels, because
    // this sound now has a sync point.
    mSystem->mPlaying.queueAllChannels();
    return ZIRK_OK;
}

// Sorts the points by subsound and offset, and sets their indices. Points at the same offset stay in the order in which
// they were added. A stream stores the points of all its subsounds; the indices of each subsound start at 0.
void SoundI::sortSyncPoints()
{
    std::sort(mSyncPoints.begin(), mSyncPoints.end(),
              [](const ZIRK_SYNCPOINT *a, const ZIRK_SYNCPOINT *b)
              {
                  return a->mSubSound != b->mSubSound ? a->mSubSound < b->mSubSound
                         : a->mOffset != b->mOffset   ? a->mOffset < b->mOffset
                                                      : a->mIndex < b->mIndex;
              });
    const ZIRK_SYNCPOINT *previousPoint = nullptr;
    for (ZIRK_SYNCPOINT *point : mSyncPoints)
    {
        point->mIndex = previousPoint && previousPoint->mSubSound == point->mSubSound ? previousPoint->mIndex + 1 : 0;
        previousPoint = point;
    }
}

// A stream stores the points of all its subsounds, but the host only sees the points of the current subsound.
ZIRK_RESULT SoundI::getNumSyncPoints(int &count)
{
    count = 0;
    for (const ZIRK_SYNCPOINT *point : mSyncPoints)
        count += point->mSubSound == mSubSoundIndex;
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::getSyncPoint(int index, ZIRK_SYNCPOINT *&point)
{
    point = nullptr;
    for (ZIRK_SYNCPOINT *each : mSyncPoints)
        if (each->mSubSound == mSubSoundIndex && each->mIndex == index)
            point = each;
    return point ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
}

ZIRK_RESULT SoundI::getSyncPointInfo(ZIRK_SYNCPOINT *point, char *name, int nameLength, uint32_t *offset,
                                     ZIRK_TIMEUNIT unit)
{
    ZIRK_REQUIRE(point, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mSyncPoints.contains(point), ZIRK_ERR_FOREIGN_SYNCPOINT);
    if (name && nameLength > 0)
        ZIRK_strcpy_safe(name, point->mName ? point->mName.get() : "", nameLength);
    ZIRK_REQUIRE(!offset || fromSamples(point->mOffset, unit, offset), ZIRK_ERR_BAD_ARGUMENT);
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::deleteSyncPoint(ZIRK_SYNCPOINT *point)
{
    ZIRK_REQUIRE(point, ZIRK_ERR_BAD_ARGUMENT);
    const auto found = mSyncPoints.find(point);
    ZIRK_REQUIRE(found.isValid(), ZIRK_ERR_FOREIGN_SYNCPOINT);
    ZIRK_TRY(mSyncPoints.removeAt(found.index()));
    PoolDelete()(point);
    sortSyncPoints();
    return ZIRK_OK;
}

// --- Music formats, and user data

ZIRK_RESULT SoundI::getMusicNumChannels(int &count)
{
    ZIRK_REQUIRE(mCodec && mCodec->mDescription.getmusicnumchannels, ZIRK_ERR_FORMAT);
    return mCodec->mDescription.getmusicnumchannels(mCodec, &count);
}

ZIRK_RESULT SoundI::setMusicChannelVolume(int channel, float volume)
{
    ZIRK_REQUIRE(mCodec && mCodec->mDescription.setmusicchannelvolume, ZIRK_ERR_FORMAT);
    invalidateRing(); // the next play must decode the beginning of the song again, with the new volume
    return mCodec->mDescription.setmusicchannelvolume(mCodec, channel, volume);
}

ZIRK_RESULT SoundI::getMusicChannelVolume(int channel, float &volume)
{
    ZIRK_REQUIRE(mCodec && mCodec->mDescription.getmusicchannelvolume, ZIRK_ERR_FORMAT);
    return mCodec->mDescription.getmusicchannelvolume(mCodec, channel, &volume);
}

ZIRK_RESULT SoundI::setMusicSpeed(float speed)
{
    ZIRK_REQUIRE(mCodec && mCodec->mDescription.setmusicspeed, ZIRK_ERR_FORMAT);
    ZIRK_REQUIRE(!std::isnan(speed), ZIRK_ERR_BAD_FLOAT);
    float oldSpeed = 1;
    ZIRK_TRY(getMusicSpeed(oldSpeed));
    speed = std::clamp(speed, 0.01f, 100.0f);
    invalidateRing();
    StreamVoice *const voice = streamVoice();
    if (!voice || speed == oldSpeed)
        return mCodec->mDescription.setmusicspeed(mCodec, speed);
    const double lengthFactor = double(oldSpeed) / double(speed);
    ZIRK_TRY(voice->setMusicSpeed(*this, speed, lengthFactor));
    const SystemCrit lock{mSystem, CRIT_SOUND};
    for (ZIRK_SYNCPOINT *point : mSyncPoints)
        point->mOffset = scaleFrames(point->mOffset, lengthFactor);
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::getMusicSpeed(float &speed)
{
    ZIRK_REQUIRE(mCodec && mCodec->mDescription.getmusicspeed, ZIRK_ERR_FORMAT);
    return mCodec->mDescription.getmusicspeed(mCodec, &speed);
}

ZIRK_RESULT SoundI::setUserDataInternal(void *userData)
{
    mUserDataInternal = userData;
    return ZIRK_OK;
}

ZIRK_RESULT SoundI::getUserDataInternal(void **userData)
{
    ZIRK_REQUIRE(userData, ZIRK_ERR_BAD_ARGUMENT);
    *userData = mUserDataInternal;
    return ZIRK_OK;
}
