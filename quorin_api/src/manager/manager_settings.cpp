// Settings, callbacks, statistics and lookups of a runtime.
#include "manager/manager.h"
#include "model/effect.h"
#include "runtime/debug.h"
#include "runtime/memory_tracking.h"
#include "system/systemi.h"

#include <bit>

// --- Settings

void Manager::applySettingsDefaults()
{
    const auto setDefault = [](auto &value, auto defaultValue) { value = value ? value : defaultValue; };
    mSettings.cbsize = sizeof(mSettings);
    setDefault(mSettings.commandqueuesize, 32768u);
    mSettings.commandqueuesize = std::bit_ceil(std::clamp(mSettings.commandqueuesize, 1024u, CommandQueue::kMaxSize));
    setDefault(mSettings.handleinitialsize, 65536u);
    setDefault(mSettings.quorinupdateperiod, 20);
    setDefault(mSettings.idlesampledatapoolsize, 262144);
    setDefault(mSettings.streamingscheduledelay, 8192u);
}

// Checks the size that the host has stored in `cbsize`.
static ZIRK_RESULT checkSettingsSize(int size)
{
    constexpr int kSize = sizeof(ZIRK_QUORIN_ADVANCEDSETTINGS);
    if (size >= 4 && size <= kSize && size % 4 == 0)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "Manager", "setAdvancedSettings",
             "Advanced settings has invalid cbsize = %d.  Must be set to sizeof(ZIRK_QUORIN_ADVANCEDSETTINGS).\n",
             size);
    return ZIRK_ERR_BAD_ARGUMENT;
}

// Copies the host's settings over the current `settings`, and returns the result. The host's struct has `size` bytes:
// if the host was compiled with older headers, the last fields are missing. The settings of the missing fields keep
// their values, except for the encryption key, which is cleared.
static ZIRK_QUORIN_ADVANCEDSETTINGS readSettings(const ZIRK_QUORIN_ADVANCEDSETTINGS &hostSettings,
                                                 ZIRK_QUORIN_ADVANCEDSETTINGS settings, int size)
{
    settings.encryptionkey = nullptr;
    const bool hasKey = size == int(sizeof(settings));
    std::memcpy(&settings, &hostSettings,
                hasKey ? size_t(size) : std::min(size_t(size), offsetof(ZIRK_QUORIN_ADVANCEDSETTINGS, encryptionkey)));
    return settings;
}

ZIRK_RESULT Manager::setAdvancedSettings(const ZIRK_QUORIN_ADVANCEDSETTINGS *settings)
{
    if (mAsyncManager)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "Manager", "setAdvancedSettings",
                 "Cannot set advanced settings after Quorin initialization\n");
        return ZIRK_ERR_NOT_SUPPORTED;
    }
    ZIRK_ASSERT(settings, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(checkSettingsSize(settings->cbsize));
    const ZIRK_QUORIN_ADVANCEDSETTINGS newSettings = readSettings(*settings, mSettings, settings->cbsize);
    ZIRK_TRY(mEncryptionKey.set(newSettings.encryptionkey));
    mSettings = newSettings;
    mSettings.encryptionkey = nullptr;
    applySettingsDefaults();
    return ZIRK_OK;
}

// The encryption key in the result is always null.
ZIRK_RESULT Manager::getAdvancedSettings(ZIRK_QUORIN_ADVANCEDSETTINGS *settings) const
{
    ZIRK_ASSERT(settings, ZIRK_ERR_BAD_ARGUMENT);
    const int size = settings->cbsize;
    ZIRK_TRY(checkSettingsSize(size));
    std::memcpy(settings, &mSettings, size_t(size));
    settings->cbsize = size;
    return ZIRK_OK;
}

// --- Callback and user data, which any thread may change

// Returns when the previous callback isn't running any more, so that the host may free the callback's data. Doesn't
// wait if setCallback was called from inside a callback, because the wait might then never end: this callback may be
// the previous one itself, or the thread that runs the previous callback may be waiting for this callback.
ZIRK_RESULT Manager::setCallback(ZIRK_QUORIN_SYSTEM_CALLBACK callback, uint32_t mask)
{
    mCallback.set(callback, mask, /*waits*/ isInitialized() && mAsyncManager->mayWait());
    return ZIRK_OK;
}

ZIRK_RESULT Manager::setUserData(void *userData)
{
    mCallback.setUserData(userData);
    return ZIRK_OK;
}

ZIRK_RESULT Manager::getUserData(void *&userData) const
{
    userData = mCallback.userData();
    return ZIRK_OK;
}

ZIRK_RESULT Manager::executeSystemCallback(uint32_t type, void *commandData)
{
    return mCallback.call(hostPointerOf<ZIRK_QUORIN_SYSTEM>(handle()), type, commandData);
}

// --- Statistics

ZIRK_RESULT Manager::getBufferUsage(ZIRK_QUORIN_BUFFER_USAGE &usage)
{
    usage = mBufferUsage;
    usage.handles.currentusage = mHandles.currentUsage();
    usage.handles.peakusage = mHandles.peakUsage();
    usage.handles.capacity = mHandles.capacity();
    return ZIRK_OK;
}

ZIRK_RESULT Manager::resetBufferUsage()
{
    mBufferUsage = {};
    mHandles.resetPeak();
    return ZIRK_OK;
}

ZIRK_QUORIN_MEMORY_USAGE Manager::memoryUsage() const
{
    const int engineBytes = int(MemoryTracking::getOwnerBytes(uintptr_t(static_cast<const ThreadOwner *>(mEngine))));
    // The fields `exclusive`, `inclusive` and `sampledata`.
    return {engineBytes, engineBytes + int(mPlayback->mMixerBytes), int(mPlayback->mSampleBytes)};
}

// --- Lookups

// Calls `find` with one bank after the other until `find` returns something other than ZIRK_ERR_NOT_FOUND.
template <class Find> ZIRK_RESULT Manager::searchBanks(Find find)
{
    const CritScope lock(mModels.mLock);
    ZIRK_RESULT result = ZIRK_ERR_NOT_FOUND;
    for (auto bank = mRegisteredBanks.begin(); bank.isValid() && result == ZIRK_ERR_NOT_FOUND; bank.advance())
        result = find(*bank->value);
    return result;
}

ZIRK_RESULT Manager::lookupID(const char *path, ZIRK_GUID *id)
{
    if (mMasterBus && std::strcmp(path, "bus:/") == 0)
    {
        *id = mMasterBus->mID;
        return ZIRK_OK;
    }
    return searchBanks([&](const RuntimeBankModel &bank)
                       { return bank.mStringTable ? bank.mStringTable->find(path, id) : ZIRK_ERR_NOT_FOUND; });
}

ZIRK_RESULT Manager::lookupPath(const ZIRK_GUID &id, char *path, int size, int *retrieved)
{
    return searchBanks(
        [&](const RuntimeBankModel &bank)
        { return bank.mStringTable ? bank.mStringTable->findPath(id, path, size, retrieved) : ZIRK_ERR_NOT_FOUND; });
}

// If several banks have a sound with this key, returns that of the bank that was loaded last.
ZIRK_RESULT Manager::getSoundInfo(const char *key, ZIRK_QUORIN_SOUND_INFO *info)
{
    const uint64_t hash = SoundTable::hashKey(key);
    SoundInfo latestSound;
    ZIRK_RESULT result = ZIRK_ERR_NOT_FOUND;
    eachBank(
        [&](const ShadowBank &shadow)
        {
            if (!shadow.mBank->mIsRegistered || shadow.mState == ZIRK_QUORIN_LOADING_STATE_UNLOADING)
                return;
            SoundInfo soundInBank;
            const ZIRK_RESULT bankResult = shadow.mBank->getSoundInfo(hash, &soundInBank);
            if (bankResult != ZIRK_ERR_NOT_FOUND)
                result = bankResult;
            if (bankResult == ZIRK_OK)
                latestSound = soundInBank;
        });
    ZIRK_REQUIRE(result == ZIRK_OK, result);
    *info = {latestSound.nameOrData, latestSound.mode, latestSound.exinfo};
    return ZIRK_OK;
}

// --- Plugins

ZIRK_RESULT Manager::registerPlugin(const ZIRK_DSP_DESCRIPTION &description)
{
    const ZIRK_RESULT result = mSystem->registerDSP(&description, nullptr);
    return result == ZIRK_ERR_DSP_STILL_LINKED ? ZIRK_OK : result; // the same plugin is already registered, and in use
}

ZIRK_RESULT Manager::unregisterPlugin(const char *name)
{
    uint32_t handle;
    ZIRK_TRY(getPluginHandle(mSystem, name, &handle));
    return mSystem->unloadPlugin(handle);
}
