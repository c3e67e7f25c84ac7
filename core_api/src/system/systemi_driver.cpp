// Chooses the output and its driver, starts and stops them, and handles devices that appear and disappear.
//
// An output is a kind of destination, such as sound devices or WAV files. On all operating systems, the default output
// has the type ZIRK_OUTPUTTYPE_WASAPI. While no device exists, the silent output (ZIRK_OUTPUTTYPE_NOSOUND) plays
// instead. A ReconfigureScope exists while the output is being replaced. During that time, callbacks of the host must
// not replace the output again.
//
// Calls of the host hold the API lock. A device may take long to open, so an APILockPause releases this lock meanwhile.
// mSearch searches for devices in a background thread.
#include "core/apilockpause.h"
#include "dsp/downmix.h"
#include "output/output.h"
#include "output/outputringbuffer.h"
#include "runtime/give.h"
#include "runtime/global.h"
#include "runtime/guid.h"
#include "system/pluginfactory.h"
#include "system/systemi.h"

#include <algorithm>
#include <cstring>

constexpr uint32_t kDeviceCheckIntervalMs = 1000;
constexpr uint32_t kFirstSearchIntervalMs = 2000; // between two searches for a device while the silent output plays
constexpr uint32_t kMaxSearchIntervalMs = 8000;
// The mixer does not run while the device is lost. If the search for a device takes longer than this, the system
// switches to the silent output, so that the mixer runs again.
constexpr uint32_t kLostDeviceTimeoutMs = 100;

// --------------------------------------------------------------------------------------------- choosing the output

// If the new output can't be opened, the old one keeps playing.
ZIRK_RESULT SystemI::setOutputInternal(int type, uint32_t handle)
{
    if (type == ZIRK_OUTPUTTYPE_AUTODETECT && !handle)
        type = ZIRK_OUTPUTTYPE_WASAPI;
    if (mOutput && (handle ? handle == mOutputHandle : type == mOutputType))
        return ZIRK_OK;
    ZIRK_REQUIRE(!mInitialized || !isMixing(), ZIRK_ERR_WRONG_THREAD);
    ZIRK_TRY(initPlugins());
    const OutputDescription *description = nullptr;
    ZIRK_TRY(findOutput(type, handle, &description));
    Owned<Output> output = make<Output>(*description, this);
    ZIRK_REQUIRE(output, ZIRK_ERR_NO_MEMORY);

    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "setOutputInternal", "Setting output to '%s'\n", description->name);
    if (!mInitialized)
    {
        releaseOutput();
        mOutput = output.release();
        mOutputType = description->type;
        mOutputHandle = description->handle;
        return ZIRK_OK;
    }
    return switchToOutput(std::move(output), 0, {});
}

// Opens a driver of a new output, and moves playback to that driver. If `guid` is not zero, only the driver with this
// GUID is opened, whatever its number is now.
ZIRK_RESULT SystemI::switchToOutput(Owned<Output> output, int driver, const ZIRK_GUID &guid)
{
    ZIRK_RESULT result = openOutput(*output, driver, guid);
    if (result == ZIRK_ERR_DEVICE_IN_USE) // the current output may be using this device
    {
        ZIRK_TRY(stopDriver());
        result = openOutput(*output, driver, guid);
        if (result != ZIRK_OK)
            restartDriver();
    }
    ZIRK_TRY(result);
    return replaceOutput(std::move(output));
}

// Opens a new output while the current one keeps playing. A device may take a second to open. So the engine's own
// outputs are opened without the API lock, and other threads may make any calls meanwhile. An output of the host is
// opened with the lock, because its code may rely on the lock, and may call the engine.
ZIRK_RESULT SystemI::openOutput(Output &output, int driver, const ZIRK_GUID &guid)
{
    const bool hasRecordDevices = !mRecordDrivers.isEmpty();
    const auto open = [&]
    {
        // Finds the microphones now, so that the next update need not search for them.
        if (hasRecordDevices && output.mDescription.searchdevices)
            output.mDescription.searchdevices(output.state());
        int count = 0;
        ZIRK_TRY(output.countDrivers(&count));
        ZIRK_REQUIRE(count > 0, ZIRK_ERR_NO_DEVICE);
        driver = output.findDriver(guid, driver, count);
        ZIRK_REQUIRE(guid == ZIRK_GUID{} || guid == output.driverGuid(driver), ZIRK_ERR_NO_DEVICE);
        return output.init(driver, nullptr);
    };
    ZIRK_RESULT result;
    if (output.mDescription.searchdevices && mOutput->mInitialized)
    {
        {
            const APILockPause pause(this);
            result = open();
        }
        if (mIsClosing)
            result = ZIRK_ERR_NOT_INITIALISED;
        else if (mMixerSuspended)
            result = refuseOutputChangeWhileSuspended();
        else if (!isMixing())
            mSearch.cancel(); // an update on another thread may have started a search for the old output
    }
    else
    {
        const ReconfigureScope reconfigure(this);
        result = open();
    }
    if (result != ZIRK_OK)
        output.close();
    return result;
}

// Replaces the current output by one that is already open.
ZIRK_RESULT SystemI::replaceOutput(Owned<Output> output)
{
    ZIRK_TRY(stopDriver());
    releaseOutput();
    mOutput = output.release();
    mOutputType = mOutput->mDescription.type;
    mOutputHandle = mOutput->mDescription.handle;
    mSelectedDriver = mOutput->mDriver;
    ensureSelectedDriverExists();
    const ZIRK_RESULT result = startOpenedDriver();
    if (result != ZIRK_OK)
        switchToSilentOutput(result);
    return result;
}

// Finds an output by its handle. If the handle is 0, finds the first output of the type.
ZIRK_RESULT SystemI::findOutput(int type, uint32_t handle, const OutputDescription **description)
{
    if (handle)
        return mPluginFactory->getOutput(handle, description);
    if (type == ZIRK_OUTPUTTYPE_AUTODETECT)
        type = ZIRK_OUTPUTTYPE_WASAPI;
    int count = 0;
    ZIRK_TRY(mPluginFactory->getNumOutputs(&count));
    for (int i = 0; i < count; ++i)
    {
        ZIRK_TRY(mPluginFactory->getOutputHandle(i, &handle));
        ZIRK_TRY(mPluginFactory->getOutput(handle, description));
        if ((*description)->type == type)
            return ZIRK_OK;
    }
    return ZIRK_ERR_PLUGIN_UNAVAILABLE;
}

// Switches to the silent output. If the silent output itself has failed, returns `failure`.
ZIRK_RESULT SystemI::switchToSilentOutput(ZIRK_RESULT failure)
{
    ZIRK_REQUIRE(mOutputType != ZIRK_OUTPUTTYPE_NOSOUND, failure);
    ZIRK_TRY(setOutputInternal(ZIRK_OUTPUTTYPE_NOSOUND, 0));
    return ZIRK_OK;
}

void SystemI::releaseOutput()
{
    Owned<Output>(std::exchange(mOutput, nullptr));
    // If the silent output has replaced the output that the host chose, the next init tries the host's choice again.
    if (mOutputType == ZIRK_OUTPUTTYPE_NOSOUND)
    {
        mOutputType = mRequestedOutputType;
        mOutputHandle = mRequestedOutputHandle;
    }
}

// While the mixer is suspended, the output can't be changed: the new device would start to play immediately, and
// mixerResume would start it a second time.
ZIRK_RESULT SystemI::refuseOutputChangeWhileSuspended() const
{
    if (!mMixerSuspended)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SystemI", "setOutput", "Cannot change output while suspended.\n");
    return ZIRK_ERR_DEVICE_INIT;
}

ZIRK_RESULT SystemI::setRequestedOutput(int type, uint32_t handle)
{
    ZIRK_TRY(refuseOutputChangeWhileSuspended());
    if (!isMixing())
        mSearch.cancel(); // its result could replace the output that the host chooses now
    ZIRK_RESULT result = setOutputInternal(type, handle);
    if (result == ZIRK_ERR_NO_DEVICE) // like in init, the silent output plays until a device exists
        result = setOutputInternal(ZIRK_OUTPUTTYPE_NOSOUND, 0);
    ZIRK_TRY(result);
    mRequestedOutputType = type;
    mRequestedOutputHandle = handle;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::setOutput(ZIRK_OUTPUTTYPE output)
{
    return setRequestedOutput(output, 0);
}

ZIRK_RESULT SystemI::setOutputByPlugin(unsigned int handle)
{
    return setRequestedOutput(0, handle);
}

ZIRK_RESULT SystemI::getOutput(ZIRK_OUTPUTTYPE &output)
{
    output = mOutputType ? ZIRK_OUTPUTTYPE(mOutputType) : ZIRK_OUTPUTTYPE_WASAPI;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getOutputHandle(void *&handle)
{
    handle = nullptr;
    ZIRK_REQUIRE(mOutput, ZIRK_ERR_NOT_INITIALISED);
    if (mOutput->mDescription.gethandle)
        ZIRK_TRY(mOutput->mDescription.gethandle(mOutput->state(), &handle));
    return ZIRK_OK;
}

// ------------------------------------------------------------------------------------------- between mixer and device

// Creates the path from the mixer to the output. The format that the output has set decides whether this path has a
// downmix, a resampler and a ring buffer.
ZIRK_RESULT SystemI::connectOutput()
{
    mMixesInUpdate = !mOutput->mDescription.mixer && !mOutput->mDescription.start;
    mLastUpdateMs = 0; // the new output may measure time with another clock
    ZIRK_TRY(setSpeakerMode(mSpeakerMode, mSpeakerModeChannels));
    if (mSpeakerModeChannels != mOutput->mChannels)
    {
        mDownMix = make<DownMix>(this).release();
        ZIRK_REQUIRE(mDownMix, ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(mDownMix->init(mDSPBlockSize, mDSPSampleRate, mSpeakerMode, mSpeakerModeChannels,
                                mOutput->mSpeakerMode, mOutput->mChannels));
    }
    if (mOutput->mSampleRate != mDSPSampleRate)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "SystemI", "connectOutput",
                 "Output requires a sample rate of %dHz, resampling will occur.\n", mOutput->mSampleRate);
        ZIRK_TRY(Output::createResampler(this, mDSPBlockSize, mOutput->mChannels, mDSPSampleRate, mOutput->mSampleRate,
                                         Output::mixResampleCallback, mOutput, &mOutputResampler));
    }
    if (mOutput->mDescription.method == ZIRK_OUTPUT_METHOD_BUFFERED)
    {
        int blockCount = mOutput->mBlockCount;
        if (mOutputResampler)
        {
            // While the device reads one block at its own rate, the resampler reads this many blocks of the mixer. One
            // more must be ready, because the resampler reads ahead.
            const int blocksPerRead = (mDSPSampleRate + mOutput->mSampleRate - 1) / mOutput->mSampleRate;
            blockCount = std::max(blockCount, blocksPerRead + 1);
        }
        ZIRK_TRY(createOutputRingBuffer(blockCount, mOutput->mAdditionalBlocks));
    }
    else
        releaseOutputRingBuffer();
    mBlocksAhead = mOutputRingBuffer ? mOutputRingBuffer->maxBlockCount() : mDSPBufferLength / mDSPBlockSize;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::createOutputRingBuffer(int numBlocks, int additionalBlocks)
{
    ZIRK_ASSERT((numBlocks > 0) && (additionalBlocks >= 0), ZIRK_ERR_INTERNAL_FAULT);
    const uint32_t frameBytes = uint32_t(mSpeakerModeChannels) * uint32_t(sizeof(float));
    if (mOutputRingBuffer &&
        mOutputRingBuffer->canReuse(mDSPBlockSize, uint32_t(numBlocks + additionalBlocks), frameBytes))
        return ZIRK_OK;
    releaseOutputRingBuffer();
    mOutputRingBuffer = make<OutputRingBuffer>().release();
    ZIRK_REQUIRE(mOutputRingBuffer, ZIRK_ERR_NO_MEMORY);
    return mOutputRingBuffer->init(mDSPBlockSize, uint32_t(numBlocks), frameBytes, uint32_t(additionalBlocks));
}

void SystemI::releaseOutputRingBuffer()
{
    Owned<OutputRingBuffer>(std::exchange(mOutputRingBuffer, nullptr));
}

// Keeps the ring buffer, so that the next output plays the blocks that were mixed ahead. Must only be called while the
// output is stopped.
ZIRK_RESULT SystemI::disconnectOutput()
{
    Owned<DownMix>(std::exchange(mDownMix, nullptr));
    {
        SystemCrit portsLock{this, CRIT_PORTS};
        for (OutputPort *port : mPortList)
            ZIRK_TRY(Output::disconnectPort(port));
    }
    return Output::releaseResampler(mOutputResampler);
}

// ------------------------------------------------------------------------------------------------------- the driver

// Opens a driver of the current output, and starts playback on it.
ZIRK_RESULT SystemI::startDriver(int driver)
{
    int count = 0;
    ZIRK_TRY(mOutput->countDrivers(&count));
    ZIRK_REQUIRE(driver >= -1 && driver < count, ZIRK_ERR_BAD_ARGUMENT);
    mSelectedDriver = driver;
    ensureSelectedDriverExists();
    {
        const ReconfigureScope reconfigure(this);
        ZIRK_TRY(mOutput->init(driver, nullptr));
    }
    return startOpenedDriver();
}

// Starts playback on the selected driver, which is already open.
ZIRK_RESULT SystemI::startOpenedDriver()
{
    {
        const ReconfigureScope reconfigure(this);
        mDSPJobList->markChanged(); // the mixer must build its list of units again
        ZIRK_TRY(connectOutput());
        if (mMixerSuspended) // a callback has suspended the mixer: mixerResume will start the output
            return ZIRK_OK;
        ZIRK_TRY(mOutput->start());
        restartRecordings();
    }
    callSystemCallback(ZIRK_SYSTEM_CALLBACK_DRIVERSTARTED, reinterpret_cast<void *>(intptr_t(mOutputType)),
                       reinterpret_cast<void *>(intptr_t(mSelectedDriver)));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::stopDriver()
{
    ZIRK_REQUIRE(!isMixing() && !isInMixerThread(), ZIRK_ERR_WRONG_THREAD);
    // Runs a last update while the output is still open. A callback in this update may change the output, and so call
    // stopDriver again. That inner call does not run another update. If the output is already closed, no update runs:
    // a callback could ask for the list of devices, which a closed output does not have.
    if (mOutput->mInitialized && !std::exchange(mIsStoppingDriver, true))
    {
        updateInternal(false); // ignores failures: the host must be able to replace an output whose updates fail
        mIsStoppingDriver = false;
    }
    const ReconfigureScope reconfigure(this);
    ZIRK_TRY(flushDSPQueueCmd(true));
    ZIRK_TRY(saveRecordings());
    ZIRK_TRY(mOutput->stop());
    ZIRK_TRY(mOutput->close());
    return disconnectOutput();
}

// Selects the first driver if the selected one does not exist: another output may have fewer drivers, or a device may
// have disappeared. Then stores the GUID of the selected driver.
void SystemI::ensureSelectedDriverExists()
{
    int count = 0;
    if (mOutput->countDrivers(&count) == ZIRK_OK && mSelectedDriver >= count)
        mSelectedDriver = 0;
    memset(&mSelectedDriverGuid, 0xFF, sizeof mSelectedDriverGuid);
    readDriverInfo(mSelectedDriver, nullptr, 0, &mSelectedDriverGuid, nullptr, nullptr, nullptr);
}

// Changes the driver. If the new driver can't be started, the old one keeps playing, and the error is returned.
ZIRK_RESULT SystemI::setDriverInternal(int driver)
{
    int count = 0;
    ZIRK_TRY(mOutput->countDrivers(&count));
    ZIRK_REQUIRE(driver >= -1 && driver < count, ZIRK_ERR_BAD_ARGUMENT);
    driver = std::max(driver, 0);
    ZIRK_GUID guid = {};
    ZIRK_TRY(readDriverInfo(driver, nullptr, 0, &guid, nullptr, nullptr, nullptr));
    const bool isAlreadySelected = guid == mSelectedDriverGuid && (guid != ZIRK_GUID{} || driver == mSelectedDriver);
    if (!mInitialized || isAlreadySelected)
    {
        mSelectedDriver = driver;
        mSelectedDriverGuid = guid;
        return ZIRK_OK;
    }
    ZIRK_TRY(refuseOutputChangeWhileSuspended());
    if (mOutput->mDescription.searchdevices) // such outputs can open the new device while the old one still plays
    {
        Owned<Output> output = make<Output>(mOutput->mDescription, this);
        ZIRK_REQUIRE(output, ZIRK_ERR_NO_MEMORY);
        return switchToOutput(std::move(output), driver, guid);
    }
    const ZIRK_GUID oldGuid = mSelectedDriverGuid;
    const int oldDriver = mOutput->findDriver(oldGuid, mSelectedDriver, count); // its number may have changed
    ZIRK_TRY(stopDriver());
    const ZIRK_RESULT result = startDriver(driver);
    if (result != ZIRK_OK)
    {
        mSelectedDriver = oldDriver;
        mSelectedDriverGuid = oldGuid;
        restartDriver();
    }
    return result;
}

// In System::update, an output that has the callback searchdevices searches for its devices in a background thread.
ZIRK_RESULT SystemI::updateDriver(bool isInUpdate)
{
    ZIRK_TRY(detectDeviceListChange(isInUpdate));
    if (isInUpdate)
        if (const OutputDescription &requested = requestedOutput(); requested.searchdevices)
            return searchDevices(requested);
    ZIRK_TRY(refreshDeviceList());
    if (!isInUpdate)
        return ZIRK_OK;
    if (const uint32_t version = gGlobal.mDeviceListVersion; std::exchange(mHandledListVersion, version) != version)
        ZIRK_TRY(handleDeviceListChange());
    else if (isSearchDue(false))
        setOutputInternal(mRequestedOutputType, mRequestedOutputHandle);
    if (mOutput->mRestartRequested)
        ZIRK_TRY(restartDriver());
    return ZIRK_OK;
}

// If the operating system's device list has changed, makes the output refresh its own list. Called before the host
// reads this list.
ZIRK_RESULT SystemI::refreshDeviceList()
{
    const uint32_t version = gGlobal.mDeviceListVersion;
    if (std::exchange(mOutputListVersion, version) == version)
        return ZIRK_OK;
    if (mOutput->mInitialized && mOutput->mDescription.searchdevices)
        return refreshDevicesWithoutAPILock();
    if (mOutput->mDescription.devicelistchanged)
        ZIRK_TRY(mOutput->mDescription.devicelistchanged(mOutput->state()));
    return ZIRK_OK;
}

// Searches for devices without the API lock, because a sound server may take a second. Other threads may make any calls
// meanwhile, and may change the output: the caller must not rely on what it checked before this call.
ZIRK_RESULT SystemI::refreshDevicesWithoutAPILock()
{
    Output searchingOutput(mOutput->mDescription, this);
    {
        const APILockPause pause(this);
        searchingOutput.mDescription.searchdevices(searchingOutput.state());
    }
    ZIRK_REQUIRE(!mIsClosing, ZIRK_ERR_NOT_INITIALISED);
    // Another thread may have changed the output meanwhile. Only an output of the same type can use the list.
    if (mOutput->mInitialized && mOutput->mDescription.copydevices == searchingOutput.mDescription.copydevices)
        searchingOutput.mDescription.copydevices(mOutput->state(), searchingOutput.state());
    return ZIRK_OK;
}

// Asks the operating system whether the device list has changed. An update only asks once a second, unless the device
// has failed.
ZIRK_RESULT SystemI::detectDeviceListChange(bool isInUpdate)
{
    const uint32_t now = nowMs();
    if (isInUpdate && now - mLastDeviceCheckMs < kDeviceCheckIntervalMs && !mOutput->mRestartRequested)
        return ZIRK_OK;
    mLastDeviceCheckMs = now;
    bool hasChanged = false;
    ZIRK_TRY(ZIRK_OS_CheckDeviceListChanged(&hasChanged));
    gGlobal.mDeviceListVersion += hasChanged;
    return ZIRK_OK;
}

bool SystemI::isSearchDue(bool isUrgent)
{
    const bool usesSilentOutput = mOutputType == ZIRK_OUTPUTTYPE_NOSOUND;
    const uint32_t now = nowMs();
    if (!usesSilentOutput || isUrgent)
        mSearchIntervalMs = kFirstSearchIntervalMs;
    if (!isUrgent && (!usesSilentOutput || now - mLastSearchStartMs < mSearchIntervalMs))
        return false;
    if (usesSilentOutput)
        mSearchIntervalMs = std::clamp(2 * mSearchIntervalMs, kFirstSearchIntervalMs, kMaxSearchIntervalMs);
    mLastSearchStartMs = now;
    return true;
}

// Reacts to a change of the device list. If the silent output is playing, first tries the requested output again. If
// the host has a callback for device changes, the host then chooses the device in that callback. Otherwise playback
// stays on the selected device, or moves to the first device if the selected one no longer exists.
ZIRK_RESULT SystemI::handleDeviceListChange()
{
    if (mOutputType == ZIRK_OUTPUTTYPE_NOSOUND)
        setOutputInternal(mRequestedOutputType, mRequestedOutputHandle); // fails if there is no device
    if (isSystemCallbackWanted(ZIRK_SYSTEM_CALLBACK_DEVICELISTCHANGED))
    {
        callSystemCallback(ZIRK_SYSTEM_CALLBACK_DEVICELISTCHANGED);
        return ZIRK_OK;
    }
    if (mOutputType == ZIRK_OUTPUTTYPE_NOSOUND)
        return ZIRK_OK;
    int count = 0;
    if (mOutput->countDrivers(&count) != ZIRK_OK || count == 0)
        return switchToSilentOutput(ZIRK_ERR_NO_DEVICE);
    setDriverInternal(mOutput->findDriver(mSelectedDriverGuid, mSelectedDriver, count));
    return ZIRK_OK;
}

// Closes the device and opens the selected driver, for example after the device has failed, or after another driver
// could not be opened. If that fails, the silent output plays. Driver 0 is always the default device, whichever that is
// now. Other drivers are found by their GUID, because their number may have changed.
ZIRK_RESULT SystemI::restartDriver()
{
    ZIRK_TRY(stopDriver());
    int count = 0;
    ZIRK_RESULT result = mOutput->countDrivers(&count);
    if (result == ZIRK_OK)
        result = startDriver(mSelectedDriver > 0 ? mOutput->findDriver(mSelectedDriverGuid, mSelectedDriver, count)
                                                 : mSelectedDriver);
    return result == ZIRK_OK ? ZIRK_OK : switchToSilentOutput(result);
}

// The output that the host has requested, even while the silent output plays instead.
const OutputDescription &SystemI::requestedOutput()
{
    const OutputDescription *requested = &mOutput->mDescription;
    if (mOutputType == ZIRK_OUTPUTTYPE_NOSOUND)
        findOutput(mRequestedOutputType, mRequestedOutputHandle, &requested);
    // If the plugin of the requested output was unloaded, `requested` is null, and the current output takes its place.
    return requested ? *requested : mOutput->mDescription;
}

// Searches for devices in a background thread: after a change of the device list, when the device has failed, and from
// time to time while the silent output plays. A later update applies the result. Until then the current output keeps
// playing.
ZIRK_RESULT SystemI::searchDevices(const OutputDescription &requested)
{
    const bool usesSilentOutput = mOutputType == ZIRK_OUTPUTTYPE_NOSOUND;
    const bool mustRestart = mOutput->mRestartRequested;
    if (mSearch.isDone())
        return applySearchResult();
    if (!mSearch.isIdle())
    {
        const bool isSearchTooSlow = nowMs() - mLastSearchStartMs >= kLostDeviceTimeoutMs;
        const bool hasRecordings = std::any_of(mRecordDrivers.begin(), mRecordDrivers.end(),
                                               [](const RecordDriver &driver) { return driver.isRecording(); });
        // The silent output can't record. So while there are recordings, the system waits for the end of the search.
        return mOutput->mIsDeviceLost && isSearchTooSlow && !hasRecordings ? switchToSilentOutput(ZIRK_ERR_NO_DEVICE)
                                                                           : ZIRK_OK;
    }

    mSearchedListVersion = gGlobal.mDeviceListVersion;
    const bool isListChanged = mSearchedListVersion != mHandledListVersion;
    if (!isSearchDue(isListChanged || mustRestart || std::exchange(mNeedsRecordSearch, false)))
        return ZIRK_OK;
    const bool hostChoosesDevice = isSystemCallbackWanted(ZIRK_SYSTEM_CALLBACK_DEVICELISTCHANGED);
    const OutputSearch::Aim aim = usesSilentOutput || mustRestart ? OutputSearch::OPEN_DRIVER
                                  : hostChoosesDevice             ? OutputSearch::LIST_DEVICES
                                                                  : OutputSearch::REPLACE_IF_GONE;
    return mSearch.startSearch(requested, this, aim, mSelectedDriverGuid, mSelectedDriver);
}

// Called when a search has ended. Updates the output's list of devices. If the search has opened a device, moves
// playback to that device.
ZIRK_RESULT SystemI::applySearchResult()
{
    OutputSearch::Result result = mSearch.takeResult();
    if (result.driver >= 0)
    {
        mOutputListVersion = mSearchedListVersion;
        if (mOutput->mInitialized && mOutput->mDescription.copydevices)
        {
            mOutput->mDescription.copydevices(mOutput->state(), result.output->state());
            if (mOutput->driverGuid(result.driver) == mSelectedDriverGuid)
                mSelectedDriver = result.driver;
        }
    }
    if (result.isOpen)
        replaceOutput(std::move(result.output));
    else if (mOutput->mRestartRequested && result.aim == OutputSearch::OPEN_DRIVER)
        ZIRK_TRY(switchToSilentOutput(ZIRK_ERR_NO_DEVICE));
    if (std::exchange(mHandledListVersion, mSearchedListVersion) != mSearchedListVersion)
        callSystemCallback(ZIRK_SYSTEM_CALLBACK_DEVICELISTCHANGED);
    return ZIRK_OK;
}

// Used by mixerResume if the output was closed: waits until its device has been found and plays, or the search has
// failed. Other threads may make calls meanwhile, and their updates may apply the result of the search. The silent
// output can't play during the search, because it would end the recordings.
ZIRK_RESULT SystemI::waitForDevice()
{
    const OutputDescription requested = mOutput->mDescription;
    for (mOutput->mRestartRequested = true; mOutput->mRestartRequested && !mMixerSuspended && !mIsClosing;)
    {
        mLastSearchStartMs = nowMs();
        ZIRK_TRY(searchDevices(requested));
        const APILockPause pause(this);
        ZIRK_OS_Time_Sleep(1);
    }
    return ZIRK_OK;
}

// ------------------------------------------------------------------------------------ queries and settings of the host

// Before init, also creates the output, unless an earlier call has done so.
ZIRK_RESULT SystemI::updateDriverList()
{
    if (!mInitialized)
        ZIRK_TRY(setOutputInternal(mOutputType, mOutputHandle));
    return updateDriver(false);
}

ZIRK_RESULT SystemI::getNumDrivers(int &numdrivers)
{
    numdrivers = 0;
    ZIRK_TRY(updateDriverList());
    if (!mOutput->mDescription.getnumdrivers)
        return ZIRK_OK;
    ZIRK_TRY(mOutput->countDrivers(&numdrivers));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                                   ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels)
{
    ZIRK_TRY(updateDriverList());
    return readDriverInfo(id, name, namelen, guid, systemrate, speakermode, speakermodechannels);
}

// Replaces the values that the output has not set. `defaultMode` is used if the output tells neither mode nor channels.
void SystemI::setMissingFormatValues(int *rate, ZIRK_SPEAKERMODE *mode, int *channels, ZIRK_SPEAKERMODE defaultMode)
{
    if (*rate == 0)
        *rate = 48000;
    if (*channels)
        *mode = speakerModeFromChannels(*channels);
    else if (*mode == ZIRK_SPEAKERMODE_DEFAULT)
        *mode = defaultMode;
    if (*channels == 0)
        *channels = speakerModeChannels(*mode);
}

// Like getDriverInfo(), but does not refresh the list of drivers first.
ZIRK_RESULT SystemI::readDriverInfo(int id, char *name, int namelen, ZIRK_GUID *guid, int *systemrate,
                                    ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels)
{
    int count = 0;
    ZIRK_TRY(mOutput->countDrivers(&count));
    ZIRK_REQUIRE(id >= 0 && id < count, ZIRK_ERR_BAD_ARGUMENT);

    if (name && namelen > 0)
        memset(name, 0, namelen);
    ZIRK_GUID foundGuid = {};
    int rate = 0;
    int channels = 0;
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
    if (const auto getInfo = mOutput->mDescription.getdriverinfo)
        ZIRK_TRY(getInfo(mOutput->state(), id, name, namelen, &foundGuid, &rate, &mode, &channels));
    setMissingFormatValues(&rate, &mode, &channels, ZIRK_SPEAKERMODE_STEREO);
    give(guid, foundGuid);
    give(systemrate, rate);
    give(speakermode, mode);
    give(speakermodechannels, channels);
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::setDriver(int driver)
{
    if (!isMixing())
        mSearch.cancel(); // its result could replace the driver that the host chooses now
    ZIRK_TRY(updateDriverList());
    ZIRK_TRY(setDriverInternal(driver));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getDriver(int &driver)
{
    driver = mSelectedDriver;
    return ZIRK_OK;
}
