// Creates sounds and files, and stops the channels that play a sound.
#include "channel/channeli.h"
#include "file/file_disk.h"
#include "file/file_memory.h"
#include "file/file_net.h"
#include "file/file_user.h"
#include "output/output.h"
#include "profile/file_remote.h"
#include "runtime/live_objects.h"
#include "runtime/strings.h"
#include "sound/asyncthread.h"
#include "sound/soundgroupi.h"
#include "system/soundcreation.h"
#include "system/systemi.h"

#include <cstring>

// With this value of ZIRK_CREATESOUNDEXINFO::fileblocksize, the host asks for a file without a buffer.
constexpr uint32_t kUnbuffered = 0xFFFFFFFF;

ZIRK_RESULT SystemI::createStream(const char *nameOrData, unsigned int mode, const ZIRK_CREATESOUNDEXINFO *exinfo,
                                  SoundI **sound)
{
    return createSound(nameOrData, mode | ZIRK_CREATESTREAM, exinfo, sound);
}

// Returns the host's data from which a sound is opened: see SoundI::mHostData.
static const void *hostDataOf(const char *nameOrData, uint32_t mode, const ZIRK_CREATESOUNDEXINFO &info)
{
    return mode & (ZIRK_OPENMEMORY | ZIRK_OPENMEMORY_POINT) ? nameOrData : info.fileuserdata;
}

ZIRK_RESULT SystemI::createSound(const char *nameOrData, unsigned int mode, const ZIRK_CREATESOUNDEXINFO *exinfo,
                                 SoundI **sound)
{
    const UnlockedUseScope openingScope(this); // this call doesn't hold the API lock, so close() must wait for its end
    ZIRK_REQUIRE(mInitialized && !openingScope.isRefused(), ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(sound && (nameOrData || mode & ZIRK_OPENUSER), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_CREATESOUNDEXINFO info = {};
    int singleSubsoundIndex = 0;
    SoundGroupI *group = nullptr;
    if (exinfo)
    {
        if (exinfo->cbsize < 4 || exinfo->cbsize > int(sizeof(info)) || exinfo->cbsize % 4)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SystemI", __func__,
                     "Info has invalid cbsize = %d. Must be set to sizeof(ZIRK_CREATESOUNDEXINFO).\n", exinfo->cbsize);
            return ZIRK_ERR_BAD_ARGUMENT;
        }
        std::memcpy(&info, exinfo, uint32_t(exinfo->cbsize));
        // Instead of a list of subsounds, the host may pass the index of one subsound. The pointer then contains no
        // address: its lowest bit is set, and the other bits are the index.
        const uintptr_t pointerBits = uintptr_t(info.inclusionlist);
        if (!info.inclusionlistnum && pointerBits & 1)
        {
            singleSubsoundIndex = int(pointerBits >> 1);
            info.inclusionlist = &singleSubsoundIndex;
            info.inclusionlistnum = 1;
        }
        ZIRK_REQUIRE(info.inclusionlistnum >= 0, ZIRK_ERR_BAD_ARGUMENT);
        if (info.initialsoundgroup)
        {
            ZIRK_TRY(SoundGroupI::validate(info.initialsoundgroup, &group, nullptr));
            ZIRK_REQUIRE(group->mSystem == this, ZIRK_ERR_BAD_ARGUMENT);
        }
    }
    *sound = nullptr;
    if (mode & ZIRK_NONBLOCKING)
        return createSoundInBackground(nameOrData, mode, exinfo ? &info : nullptr, group, sound);
    unsigned int bufferSize = 0, bufferUnit = 0;
    ZIRK_TRY(getStreamBufferSize(&bufferSize, &bufferUnit));
    ZIRK_TRY(createSoundInternal(nameOrData, mode, bufferSize, bufferUnit, exinfo ? &info : nullptr, sound));
    (*sound)->mHostData = hostDataOf(nameOrData, mode, info);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::createSoundInternal(const char *nameOrData, uint32_t mode, uint32_t streamBufferSize,
                                         uint32_t streamBufferUnit, ZIRK_CREATESOUNDEXINFO *exinfo, SoundI **sound)
{
    const UnlockedUseScope openingScope(this);
    ZIRK_REQUIRE(!openingScope.isRefused(), ZIRK_ERR_NOT_INITIALISED);
    return SoundCreation{this, nameOrData, mode, exinfo}.createSound(streamBufferSize, streamBufferUnit, sound);
}

// Creates an empty sound for the host. A background thread then loads the data into this sound.
ZIRK_RESULT SystemI::createSoundInBackground(const char *nameOrData, uint32_t mode, const ZIRK_CREATESOUNDEXINFO *info,
                                             SoundGroupI *group, SoundI **sound)
{
    char loggedName[256];
    const bool isMemory = mode & (ZIRK_OPENMEMORY | ZIRK_OPENMEMORY_POINT);
    if (isMemory || !nameOrData)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "createSound", "memory = %p : mode %08x\n",
                 static_cast<const void *>(nameOrData), mode);
    else
    {
        ZIRK_hideCredentials(loggedName, nameOrData, sizeof(loggedName));
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "createSound", "filename = %s : mode %08x\n", loggedName, mode);
    }
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "createSound",
             "ZIRK_NONBLOCKING specified.  Putting into queue to be opened asynchronously!\n");

    AsyncThread *thread = nullptr;
    ZIRK_TRY(AsyncThread::getAsyncThread(info ? info->asyncthreadindex : 0, mode & ZIRK_CREATESTREAM, &thread));
    Owned<SoundI> newSound;
    if (mode & ZIRK_CREATESTREAM)
        newSound = make<Stream>();
    else
        newSound = make<Sample>();
    ZIRK_REQUIRE(newSound, ZIRK_ERR_NO_MEMORY);
    Owned<AsyncRecord> request = make<AsyncRecord>();
    ZIRK_REQUIRE(request, ZIRK_ERR_NO_MEMORY);
    request->mThread = thread;
    ZIRK_TRY(getStreamBufferSize(&request->mStreamBufferSize, &request->mStreamBufferUnit));
    if (isMemory)
        request->mMemory = nameOrData;
    else if (nameOrData)
    {
        request->mName.reset(ZIRK_strdup(nameOrData));
        ZIRK_REQUIRE(request->mName, ZIRK_ERR_NO_MEMORY);
    }
    if (info)
        ZIRK_TRY(request->copyInfo(*info));

    ZIRK_TRY(newSound->setSystem(this));
    newSound->mMode = mode;
    newSound->mHostData = hostDataOf(nameOrData, mode, info ? *info : ZIRK_CREATESOUNDEXINFO{});
    newSound->mUserData = info ? info->userdata : nullptr;
    ZIRK_TRY(newSound->setSoundGroup(group));
    newSound->mAsyncData = request.release();
    *sound = newSound.release();
    const ZIRK_RESULT result = thread->add(*sound, ZIRK_OPENSTATE_LOADING);
    if (result != ZIRK_OK)
    {
        (*sound)->release();
        *sound = nullptr;
    }
    return result;
}

bool SystemI::isOpeningFrom(const void *hostData)
{
    SystemCrit lock(this, CRIT_SOUNDGROUP);
    for (const SoundI *sound : mSounds)
        if (hostData && sound->mHostData == hostData && sound->isOpening())
            return true;
    return false;
}

// --- Files

static FileCallbacks callbacksOf(const ZIRK_CREATESOUNDEXINFO &info)
{
    return {info.useropen, info.userclose, info.userread, info.userseek, info.userasyncread, info.userasynccancel};
}

ZIRK_RESULT SystemI::createDiskFile(const char *name, const ZIRK_CREATESOUNDEXINFO *info, File **file, bool *isNetwork)
{
    const FileCallbacks soundCallbacks = info ? callbacksOf(*info) : FileCallbacks{};
    const HostFileSystem host = hostFileSystem();
    const bool usesHostCallbacks = !(info && info->ignoresetfilesystem) &&
                                   (soundCallbacks.open || soundCallbacks.close || host.callbacks.isComplete());
    *file = nullptr;
    *isNetwork = false;
    uint32_t blockSize = host.blockSize;
    if (RemoteFile::isRemoteName(name))
    {
        *file = make<RemoteFile>(mProfile).release();
        blockSize = MAX_READ_CHUNK_SIZE; // large, because each block needs a round trip over the network
    }
    else if (usesHostCallbacks)
    {
        ZIRK_ASSERT_TEXT(soundCallbacks.isComplete() || (!soundCallbacks.open && !soundCallbacks.close),
                         "(open && close && read && seek) || (open && close && asyncread && asynccancel)",
                         ZIRK_ERR_INTERNAL_FAULT);
        *file = make<UserFile>(soundCallbacks, host.callbacks, info ? info->fileuserdata : nullptr).release();
    }
    else
    {
        *isNetwork = isURL(name);
        *file = *isNetwork ? static_cast<File *>(make<FileNet>().release()) : make<DiskFile>().release();
    }
    ZIRK_REQUIRE(*file, ZIRK_ERR_NO_MEMORY);
    const uint32_t requestedBlockSize = info ? info->fileblocksize : 0;
    (*file)->init(this, 0, requestedBlockSize == kUnbuffered ? 0 : requestedBlockSize ? requestedBlockSize : blockSize);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::createMemoryFile(File **file)
{
    Owned<MemoryFile> _memory = make<MemoryFile>();
    ZIRK_ASSERT(_memory, ZIRK_ERR_NO_MEMORY);
    _memory->init(this, 0, 0);
    *file = _memory.release();
    return ZIRK_OK;
}

// --- Stopping

// Whether the voice plays this sound. A stream, its subsounds and the sample that holds its ring buffer count as the
// same sound.
static bool isPlaying(const ChannelReal *voice, const SoundI *sound)
{
    const SoundI *const played = voice ? voice->mSound : nullptr;
    if (!played)
        return false;
    if (played == sound || played->mSubSoundParent == sound)
        return true;
    return played->isStream() &&
           (static_cast<const Stream *>(played)->mRing == sound || sound->mSubSoundParent == played);
}

// Stops all channels that play the sound, and all recordings into it. When this function returns, the mixer no longer
// reads the sound's data.
ZIRK_RESULT SystemI::stopSound(SoundI *sound)
{
    ZIRK_TRY(stopRecordingsInto(sound));
    if (mEndingChannel && mEndingChannel->isStopped() && isPlaying(mEndingChannel->mRealChannel, sound))
        mEndingChannel->detachVoice(); // the channel has stopped, and its end callback is running
    // There is nothing to stop if the sound is a sample that no channel has played. But the mixer may still read the
    // ring buffer of a stream that no channel plays any more.
    if (!sound->isStream() && !sound->hasFlag(SOUND_PLAYED) && !sound->mNumPlaying)
        return ZIRK_OK;

    // The end callback may stop and start other channels, so the search starts again after each stop. For a stream,
    // only the first stop calls this callback. If the host plays the stream again in the callback, the new channel is
    // stopped without a callback.
    const WeakRef soundRef(sound);
    uint32_t stopOptions = sound->isStream() ? STOP_ALL : STOP_CLOSE;
    for (bool mustSearchAgain = true; mustSearchAgain;)
    {
        mustSearchAgain = false;
        for (const int index : mPlaying)
            if (isPlaying(mChannel[index].mRealChannel, sound))
            {
                ZIRK_TRY(mChannel[index].stopEx(std::exchange(stopOptions, STOP_CLOSE)));
                if (soundRef.isGone())
                    return ZIRK_OK; // the host has released the sound in the callback
                mustSearchAgain = true;
                break;
            }
    }
    ZIRK_TRY(flushDSPQueueCmd(true));
    if (!sound->isStream())
        sound->clearFlags(SOUND_PLAYED);
    return ZIRK_OK;
}
