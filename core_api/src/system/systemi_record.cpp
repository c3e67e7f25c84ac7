// Recording from the output's input devices into sounds. A device keeps its index when other devices appear or
// disappear.
#include "output/output.h"
#include "runtime/give.h"
#include "runtime/guid.h"
#include "runtime/strings.h"
#include "sound/soundi.h"
#include "system/systemi.h"

#include <algorithm>

constexpr uint32_t kDevicePollIntervalMs = 1000;

// Asks the output at most once a second.
ZIRK_RESULT SystemI::updateRecordCache(bool mayWait)
{
    ZIRK_REQUIRE(mInitialized, ZIRK_ERR_NOT_INITIALISED);
    if (mMixerSuspended || !mOutput->mInitialized) // a callback may call this function while the output is closed
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SystemI", __func__, "Cannot call into record API while suspended.\n");
        return ZIRK_ERR_RECORD_LOST;
    }
    const OutputDescription &output = mOutput->mDescription;
    int count = output.record_getnumdrivers ? mNumRecordDriversConnected : 0;
    bool hasListChanged = false;
    const uint32_t now = nowMs();
    if (output.record_getnumdrivers && (mLastRecordPollMs == 0 || now - mLastRecordPollMs >= kDevicePollIntervalMs))
    {
        const ZIRK_RESULT result = output.record_getnumdrivers(mOutput->state(), &count, &hasListChanged);
        mNeedsRecordSearch = result == ZIRK_ERR_NOT_YET_READY;
        mLastRecordPollMs = mNeedsRecordSearch ? 0 : now;
        if (mNeedsRecordSearch && mayWait && !std::exchange(mHasWaitedForRecordDrivers, true))
        {
            ZIRK_TRY(refreshDevicesWithoutAPILock());
            return updateRecordCache(false);
        }
        if (!mNeedsRecordSearch)
            ZIRK_TRY(result);
    }
    if (hasListChanged || count != mNumRecordDriversConnected)
        ZIRK_TRY(enumerateRecordDrivers(count));
    return ZIRK_OK;
}

// Reads the properties of the output's `count` recording devices into mRecordDrivers. Devices that are already in this
// list keep their index and their recording. Devices that have disappeared stay in the list, but are not connected.
ZIRK_RESULT SystemI::enumerateRecordDrivers(int count)
{
    const OutputDescription &output = mOutput->mDescription;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "updateRecordCache", "Enumerating %d record drivers\n", count);
    for (RecordDriver &driver : mRecordDrivers)
        driver.mState &= ~ZIRK_RECORD_DRIVER_CONNECTED;
    mNumRecordDriversConnected = 0;

    for (int i = 0; i < count; ++i)
    {
        ZIRK_ASSERT_TEXT(output.record_getdriverinfo, "mOutput->mDescription.record_getdriverinfo", ZIRK_ERR_NOT_BUILT);
        RecordDriver device;
        if (output.record_getdriverinfo(mOutput->state(), i, device.mName, sizeof device.mName, &device.mGuid,
                                        &device.mSystemRate, &device.mSpeakerMode,
                                        &device.mSpeakerModeChannels) != ZIRK_OK)
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SystemI", "updateRecordCache",
                     "%d. Could not query record driver information, values may be incomplete.\n", i);
        device.mName[sizeof device.mName - 1] = 0;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "updateRecordCache", "%d. Found record driver: '%s'\n", i,
                 device.mName);
        ZIRK_ASSERT_TEXT(device.mGuid != ZIRK_GUID{}, "memcmp(&guid, &nullGUID, sizeof(ZIRK_GUID)) != 0",
                         ZIRK_ERR_INTERNAL_FAULT);

        setMissingFormatValues(&device.mSystemRate, &device.mSpeakerMode, &device.mSpeakerModeChannels,
                               ZIRK_SPEAKERMODE_MONO);
        device.mOutputIndex = uint32_t(i);
        device.mState = ZIRK_RECORD_DRIVER_CONNECTED;
        if (i == 0)
            device.mState |= ZIRK_RECORD_DRIVER_DEFAULT;

        SystemCrit recordLock{this, CRIT_RECORD};
        const auto knownDriver = std::find_if(mRecordDrivers.begin(), mRecordDrivers.end(),
                                              [&](const RecordDriver &driver) { return driver.mGuid == device.mGuid; });
        if (knownDriver != mRecordDrivers.end())
        {
            device.mRecordingState = knownDriver->mRecordingState;
            device.mRecordInfo = knownDriver->mRecordInfo;
            *knownDriver = device;
        }
        else
            ZIRK_TRY(mRecordDrivers.pushBack(device));
        ++mNumRecordDriversConnected;
    }
    mHasRecordListChanged = true;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::checkRecordDriver(int id, const char *function)
{
    ZIRK_REQUIRE(mInitialized, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_TRY(refreshDeviceList());
    ZIRK_TRY(updateRecordCache(true));
    if (id >= 0 && id < mRecordDrivers.count())
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SystemI", function, "Invalid driver ID.\n");
    return ZIRK_ERR_BAD_ARGUMENT;
}

ZIRK_RESULT SystemI::getRecordNumDrivers(int *numdrivers, int *numconnected)
{
    ZIRK_REQUIRE(mInitialized, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_TRY(refreshDeviceList());
    ZIRK_TRY(updateRecordCache(true));
    give(numdrivers, mRecordDrivers.count());
    give(numconnected, mNumRecordDriversConnected);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getRecordDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                                         ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels, unsigned int *state)
{
    ZIRK_TRY(checkRecordDriver(id, __func__));
    const RecordDriver &driver = mRecordDrivers[id];
    if (name)
        ZIRK_strcpy_safe(name, driver.mName, namelen);
    give(guid, driver.mGuid);
    give(systemrate, driver.mSystemRate);
    give(speakermode, driver.mSpeakerMode);
    give(speakermodechannels, driver.mSpeakerModeChannels);
    give(state, driver.mState);
    return ZIRK_OK;
}

static ZIRK_RESULT requireConnected(const RecordDriver &driver)
{
    const bool isConnected =
        driver.mState & ZIRK_RECORD_DRIVER_CONNECTED && driver.mRecordingState != RecordDriver::LOST;
    return isConnected ? ZIRK_OK : ZIRK_ERR_RECORD_LOST;
}

ZIRK_RESULT SystemI::getRecordPosition(int id, unsigned int &position)
{
    ZIRK_TRY(checkRecordDriver(id, __func__));
    const RecordDriver &driver = mRecordDrivers[id];
    position = driver.isRecording() ? uint32_t(driver.mRecordInfo->position) : 0;
    return requireConnected(driver);
}

ZIRK_RESULT SystemI::isRecording(int id, bool &recording)
{
    ZIRK_TRY(checkRecordDriver(id, __func__));
    recording = mRecordDrivers[id].isRecording();
    return requireConnected(mRecordDrivers[id]);
}

// Changes what a device records, and returns its previous mRecordInfo.
RecordInfo *SystemI::setRecording(RecordDriver &driver, RecordDriver::RecordingState state, RecordInfo *info)
{
    SystemCrit recordLock{this, CRIT_RECORD};
    driver.mRecordingState = state;
    return std::exchange(driver.mRecordInfo, info);
}

// While the device is being opened, other threads may make any calls. They can already stop this recording, but
// isRecording() returns false until the device is open.
ZIRK_RESULT SystemI::recordStart(int id, SoundI *sound, unsigned int startPosition, bool loop, float rate)
{
    {
        // checkRecordDriver() may search for devices. Normally it releases the API lock during the search, and another
        // thread could then release the sound. Inside an UnlockedUseScope, it keeps the lock.
        const UnlockedUseScope keepLock(this);
        ZIRK_TRY(checkRecordDriver(id, __func__));
    }
    if (!sound || sound->isStream() || sound->mMode & ZIRK_CREATECOMPRESSEDSAMPLE || sound->mLength == 0 ||
        startPosition >= sound->mLength)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SystemI", __func__,
                 "Invalid sound, must be an ZIRK::Sound with positive length created as ZIRK_CREATESAMPLE.\n");
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    RecordDriver &driver = mRecordDrivers[id];
    ZIRK_TRY(stopRecording(driver));
    setRecording(driver, RecordDriver::STOPPED); // a device that has failed may work again
    ZIRK_TRY(requireConnected(driver));

    Owned<RecordInfo> info = make<RecordInfo>();
    ZIRK_REQUIRE(info, ZIRK_ERR_NO_MEMORY);
    info->driver = int(driver.mOutputIndex);
    info->guid = driver.mGuid;
    info->format = sound->mFormat;
    info->soundRate = rate > 0 ? rate : float(sound->mDefaultFrequency);
    info->rate = int(info->soundRate);
    info->channels = sound->mChannels;
    info->length = sound->mLength;
    info->sound = sound;
    info->position = startPosition;
    info->loop = loop;
    setRecording(driver, RecordDriver::STARTING, info.get());
    const OutputDescription recordingOutput = mOutput->mDescription;
    const ZIRK_RESULT result = mOutput->openRecording(info.get());
    // Another thread may have stopped the recording while the device was being opened, and then released the sound. So
    // the sound must not be used any more.
    if (info->finished)
        return ZIRK_OK;
    RecordDriver &startedDriver = mRecordDrivers[id];
    setRecording(startedDriver, RecordDriver::STOPPED);
    ZIRK_TRY(result);
    // While the device was being opened, another thread may have suspended the mixer, or changed to an output of
    // another type. In both cases the recording ends here. After a suspension, restartRecordings() continues it.
    if (mMixerSuspended || mOutput->mDescription.record_start != recordingOutput.record_start)
    {
        recordingOutput.record_stop(nullptr, info.get());
        if (mMixerSuspended)
            setRecording(startedDriver, RecordDriver::INTERRUPTED, info.release());
        else
            setRecording(startedDriver, RecordDriver::LOST);
        return ZIRK_OK;
    }
    ZIRK_TRY(mOutput->connectRecording(info.get()));
    setRecording(startedDriver, RecordDriver::RUNNING, info.release());
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::recordStop(int id)
{
    ZIRK_TRY(checkRecordDriver(id, __func__));
    ZIRK_TRY(stopRecording(mRecordDrivers[id]));
    setRecording(mRecordDrivers[id], RecordDriver::STOPPED);
    return ZIRK_OK;
}

// Unlike recordStop, this function does not query the devices, and also works while the mixer is suspended.
ZIRK_RESULT SystemI::stopRecording(RecordDriver &driver, bool continuesLater)
{
    const RecordDriver::RecordingState previousState = driver.mRecordingState;
    // Removes the recording from the mixer first, so that the mixer need not wait until the device has stopped.
    Owned<RecordInfo> info{setRecording(driver, RecordDriver::STOPPED)};
    if (previousState == RecordDriver::STARTING)
        info.release()->finished = true; // recordStart() then discards the recording
    if (previousState != RecordDriver::RUNNING)
        return ZIRK_OK;
    const ZIRK_RESULT result = mOutput->recordStop(info.get());
    if (result != ZIRK_OK)
        setRecording(driver, RecordDriver::RUNNING, info.release());
    else if (info->isDeviceLost)
        setRecording(driver, RecordDriver::LOST);
    else if (continuesLater && !info->finished && driver.mState & ZIRK_RECORD_DRIVER_CONNECTED)
        setRecording(driver, RecordDriver::INTERRUPTED, info.release());
    ZIRK_TRY(result);
    return ZIRK_OK;
}

// Stops the recordings into this sound or its subsounds.
ZIRK_RESULT SystemI::stopRecordingsInto(const SoundI *sound)
{
    for (RecordDriver &driver : mRecordDrivers)
    {
        const SoundI *target = driver.mRecordInfo ? driver.mRecordInfo->sound : nullptr;
        if (target && (target == sound || target->mSubSoundParent == sound))
            ZIRK_TRY(stopRecording(driver));
    }
    return ZIRK_OK;
}

// Writes newly captured samples to the sounds. The mixer calls this function in each block.
ZIRK_RESULT SystemI::updateRecordings()
{
    SystemCrit recordLock{this, CRIT_RECORD};
    for (RecordDriver &driver : mRecordDrivers)
        if (driver.isRecording())
            ZIRK_TRY(mOutput->recordUpdate(driver.mRecordInfo));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::finishRecordings(bool updateDevices)
{
    for (RecordDriver &driver : mRecordDrivers)
        if (driver.isRecording() && driver.mRecordInfo->finished)
            ZIRK_TRY(stopRecording(driver));
    if (!updateDevices || !mOutput->mInitialized || !isSystemCallbackWanted(ZIRK_SYSTEM_CALLBACK_RECORDLISTCHANGED))
        return ZIRK_OK;
    const ZIRK_RESULT result = updateRecordCache(false);
    if (result != ZIRK_ERR_RECORD_INIT) // without permission to record, there are no devices to report
        ZIRK_TRY(result);
    if (std::exchange(mHasRecordListChanged, false))
        callSystemCallback(ZIRK_SYSTEM_CALLBACK_RECORDLISTCHANGED);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::setRecordingsSuspended(bool suspend)
{
    if (!mOutput->mDescription.record_suspend)
        return ZIRK_OK;
    for (const RecordDriver &driver : mRecordDrivers)
        if (driver.isRecording())
            ZIRK_TRY(mOutput->mDescription.record_suspend(mOutput->state(), driver.mRecordInfo, suspend));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::saveRecordings()
{
    for (RecordDriver &driver : mRecordDrivers)
        if (driver.isRecording())
            ZIRK_TRY(stopRecording(driver, /*continuesLater*/ true));
    mLastRecordPollMs = 0; // the next output may have other recording devices
    return ZIRK_OK;
}

// Continues the interrupted recordings. If one can't be continued, it is marked as lost, and playback starts
// nevertheless.
void SystemI::restartRecordings()
{
    for (int i = 0; i < mRecordDrivers.count(); ++i)
        if (mRecordDrivers[i].mRecordingState == RecordDriver::INTERRUPTED)
        {
            const Owned<RecordInfo> info{setRecording(mRecordDrivers[i], RecordDriver::STOPPED)};
            if (recordStart(i, info->sound, info->position, info->loop, info->soundRate) != ZIRK_OK)
                setRecording(mRecordDrivers[i], RecordDriver::LOST);
        }
}

ZIRK_RESULT SystemI::closeRecordings()
{
    for (RecordDriver &driver : mRecordDrivers)
        ZIRK_TRY(stopRecording(driver));
    SystemCrit recordLock{this, CRIT_RECORD};
    ZIRK_TRY(mRecordDrivers.clear());
    mNumRecordDriversConnected = 0;
    mHasRecordListChanged = false;
    mHasWaitedForRecordDrivers = false;
    mLastRecordPollMs = 0;
    return ZIRK_OK;
}
