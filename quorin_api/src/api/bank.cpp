#include "api/shadowbus.h"
#include "api/shadowevent.h"
#include "model/vca.h"

namespace
{
// --- Loading. The host's call makes the handle, a pass begins the load.

ZIRK_RESULT startLoad(uint32_t handle, const BankSource &source, uint32_t flags)
{
    Manager &manager = *findObject<Manager>(handle);
    ShadowBank *shadow = findObject<ShadowBank>(handle);
    if (!shadow)
        BankSource(source).freeCopies();
    return shadow ? manager.startLoadBank(*shadow, source, flags) : ZIRK_ERR_BAD_HANDLE;
}

struct LoadBankFile : Command<"System::loadBankFile">
{
    uint32_t flags;
    uint32_t bank;
    Text<512> filename;

    auto arguments() { return std::tie(filename, flags, bank); }
    ZIRK_RESULT onCall(Manager &manager) { return manager.addBank(&bank); }
    ZIRK_RESULT onUpdate(Manager &) { return startLoad(bank, {.location = BankSource::File, .path = filename}, flags); }
};

struct LoadBankMemory : Command<"System::loadBankMemory">
{
    const char *buffer;
    int length;
    uint32_t mode;
    uint32_t flags;
    uint32_t bank;

    ZIRK_RESULT onCall(Manager &manager)
    {
        ZIRK_ASSERT(buffer, ZIRK_ERR_BAD_ARGUMENT);
        if (mode == ZIRK_QUORIN_LOAD_MEMORY_POINT && uintptr_t(buffer) % ZIRK_QUORIN_LOAD_MEMORY_ALIGNMENT)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "executeShadow",
                     "Error! ZIRK_QUORIN_LOAD_MEMORY_POINT buffer is not %d-byte aligned!\n",
                     ZIRK_QUORIN_LOAD_MEMORY_ALIGNMENT);
            return ZIRK_ERR_BAD_ARGUMENT;
        }
        ZIRK_ASSERT(length > 0, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_ASSERT(mode == ZIRK_QUORIN_LOAD_MEMORY || mode == ZIRK_QUORIN_LOAD_MEMORY_POINT, ZIRK_ERR_BAD_ARGUMENT);
        if (mode == ZIRK_QUORIN_LOAD_MEMORY)
        {
            buffer = static_cast<char *>(BankSource::copyMemory(buffer, uint32_t(length)));
            ZIRK_ASSERT_TEXT(buffer, "bufferCopy", ZIRK_ERR_NO_MEMORY);
        }
        const ZIRK_RESULT result = manager.addBank(&bank);
        if (result != ZIRK_OK)
            source().freeCopies();
        return result;
    }
    ZIRK_RESULT onUpdate(Manager &) { return startLoad(bank, source(), flags); }

private:
    BankSource source() const
    {
        return {.location = mode == ZIRK_QUORIN_LOAD_MEMORY ? BankSource::Memory : BankSource::MemoryPoint,
                .memory = buffer,
                .length = uint32_t(length)};
    }
};

// The record of older hosts is shorter.
struct BankInfo : ZIRK_QUORIN_BANK_INFO
{
    bool set(const ZIRK_QUORIN_BANK_INFO *info)
    {
        if (!info)
            return false;
        constexpr int kSize = sizeof(ZIRK_QUORIN_BANK_INFO);
        if (info->size < 4 || info->size > kSize || info->size % 4)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "system_loadBankCustom",
                     "Bank info has invalid size = %d. Must be set to sizeof(ZIRK_QUORIN_BANK_INFO).\n", info->size);
            return false;
        }
        std::memset(static_cast<void *>(this), 0, kSize);
        std::memcpy(static_cast<void *>(this), info, size_t(info->size) & ~size_t(7)); // no half pointers
        size = info->size;
        return true;
    }
};
int ZIRK_FormatArg(char *buffer, int capacity, const BankInfo &info)
{
    return ::ZIRK_FormatArg(buffer, capacity, static_cast<const void *>(&info));
}

struct LoadBankCustom : Command<"System::loadBankCustom">
{
    BankInfo info;
    uint32_t flags;
    uint32_t bank;

    ZIRK_RESULT onCall(Manager &manager)
    {
        ZIRK_ASSERT(info.opencallback && info.closecallback && info.readcallback && info.seekcallback,
                    ZIRK_ERR_BAD_ARGUMENT);
        if (info.userdatalength > 0)
        {
            ZIRK_ASSERT(info.userdata, ZIRK_ERR_BAD_ARGUMENT);
            info.userdata = BankSource::copyUserData(info.userdata, info.userdatalength);
            ZIRK_ASSERT_TEXT(info.userdata, "newUserData", ZIRK_ERR_NO_MEMORY);
        }
        const ZIRK_RESULT result = manager.addBank(&bank);
        if (result != ZIRK_OK)
            source().freeCopies();
        return result;
    }
    ZIRK_RESULT onUpdate(Manager &) { return startLoad(bank, source(), flags); }

private:
    BankSource source() const
    {
        return {.location = BankSource::Custom,
                .custom = {info.userdata, info.userdatalength, info.opencallback, info.closecallback, info.readcallback,
                           info.seekcallback}};
    }
};

// --- Unloading

struct UnloadAll : Command<"System::unloadAll">
{
    ZIRK_RESULT onUpdate(Manager &manager) { return manager.unloadAll(); }
};

struct Unload : Command<"Bank::unload">
{
    ZIRK_RESULT onCall(ShadowBank &shadow)
    {
        shadow.mState = ZIRK_QUORIN_LOADING_STATE_UNLOADING;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(ShadowBank &shadow) { return findObject<Manager>(shadow.mHandle)->unloadBank(shadow); }
};

// --- Sample data. Calls are counted; only the first and the last reach the pass.

struct LoadSampleData : Command<"Bank::loadSampleData">
{
    ZIRK_RESULT onCall(ShadowBank &shadow)
    {
        ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
        return shadow.mSampleLoadCount++ == 0 ? ZIRK_OK : kNothingLeft;
    }
    ZIRK_RESULT onUpdate(ShadowBank &shadow)
    {
        const AsyncManager::HostScope lock(*findObject<Manager>(shadow.mHandle)->mAsyncManager);
        ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
        shadow.holdSampleData();
        return ZIRK_OK;
    }
};

struct UnloadSampleData : Command<"Bank::unloadSampleData">
{
    ZIRK_RESULT onCall(ShadowBank &shadow)
    {
        ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
        ZIRK_REQUIRE(shadow.mSampleLoadCount > 0, ZIRK_ERR_RESOURCE_NOT_LOADED);
        return --shadow.mSampleLoadCount == 0 ? ZIRK_OK : kNothingLeft;
    }
    ZIRK_RESULT onUpdate(ShadowBank &shadow)
    {
        const AsyncManager::HostScope lock(*findObject<Manager>(shadow.mHandle)->mAsyncManager);
        ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
        shadow.releaseSampleData();
        return ZIRK_OK;
    }
};

// --- Questions

ZIRK_RESULT getID(ShadowBank &shadow, ZIRK_GUID &id)
{
    ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
    id = shadow.mBank->mID;
    return ZIRK_OK;
}

ZIRK_RESULT getPath(ShadowBank &shadow, char *path, int size, int *retrieved)
{
    ZIRK_ASSERT_TEXT(path || size == 0, "path != 0 || size == 0", ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(size >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
    return findObject<Manager>(shadow.mHandle)->lookupPath(shadow.mBank->mID, path, size, retrieved);
}

// What a host may see, in the order of its lists.
template <class Step> void eachItem(const RuntimeBankModel &bank, EventModel *, Step step)
{
    for (EventModel *event : bank.mModels.all<EventModel>())
        if (event->mFlags & EventModel::TopLevel)
            step(*event);
}
template <class Step> void eachItem(const RuntimeBankModel &bank, VCAModel *, Step step)
{
    for (VCAModel *vca : bank.mModels.all<VCAModel>())
        step(*vca);
}
template <class Step> void eachItem(const RuntimeBankModel &bank, BusModel *, Step step)
{
    const auto pass = [&](auto buses)
    {
        for (BusModel *bus : buses)
            if (bus->isGlobal())
                step(*bus);
    };
    pass(bank.mModels.all<GroupBusModel>());
    pass(bank.mModels.all<ReturnBusModel>());
    pass(bank.mModels.all<MasterBusModel>());
}

template <class Model> ZIRK_RESULT countItems(ShadowBank &shadow, int &count)
{
    ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
    eachItem(*shadow.mBank, static_cast<Model *>(nullptr), [&](const Model &) { ++count; });
    return ZIRK_OK;
}

template <class Shadow, class Model, class Handle>
ZIRK_RESULT listItems(ShadowBank &shadow, Handle **array, int capacity, int *count)
{
    ZIRK_ASSERT(array, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(capacity >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_RESULT result = shadow.isLoaded() ? ZIRK_OK : ZIRK_ERR_NOT_YET_READY;
    int written = 0;
    if (result == ZIRK_OK)
        eachItem(*shadow.mBank, static_cast<Model *>(nullptr),
                 [&](Model &model)
                 {
                     Shadow *item = nullptr;
                     if (written < capacity && result == ZIRK_OK)
                         result = Shadow::get(*findObject<Manager>(shadow.mHandle), model, &item);
                     if (item)
                         array[written++] = objectOf<Handle>(item->mHandle);
                 });
    if (count)
        *count = result == ZIRK_OK ? written : 0;
    else
        std::fill(array + (result == ZIRK_OK ? written : 0), array + capacity, nullptr);
    return result;
}

ZIRK_RESULT getStringCount(ShadowBank &shadow, int &count)
{
    ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
    count = shadow.mBank->mStringTable ? shadow.mBank->mStringTable->guidCount() : 0;
    return ZIRK_OK;
}

ZIRK_RESULT getStringInfo(ShadowBank &shadow, int index, ZIRK_GUID *id, char *path, int size, int *retrieved)
{
    ZIRK_ASSERT_TEXT(path || size == 0, "path != 0 || size == 0", ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(size >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
    const RadixTree *stringTable = shadow.mBank->mStringTable.get();
    ZIRK_ASSERT(stringTable, ZIRK_ERR_BAD_ARGUMENT);
    return stringTable->getStringInfo(index, id, path, size, retrieved);
}

ZIRK_RESULT getBankCount(Manager &manager, int &count)
{
    manager.eachBank([&](const ShadowBank &) { ++count; });
    return ZIRK_OK;
}

ZIRK_RESULT getBankList(Manager &manager, Quorin::Bank **array, int capacity, int *count)
{
    ZIRK_ASSERT(array, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(capacity >= 0, ZIRK_ERR_BAD_ARGUMENT);
    int written = 0;
    manager.eachBank(
        [&](const ShadowBank &shadow)
        {
            if (written < capacity)
                array[written++] = objectOf<Quorin::Bank>(shadow.mHandle);
        });
    if (count)
        *count = written;
    else
        std::fill(array + written, array + capacity, nullptr);
    return ZIRK_OK;
}

// Unless the host follows the load itself, the call lasts as long.
ZIRK_RESULT waitForBank(ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Quorin::Bank **bank)
{
    if (flags & ZIRK_QUORIN_LOAD_BANK_NONBLOCKING)
        return ZIRK_OK;
    const uint32_t handle = handleOf(*bank);
    const RuntimeScope scope(handle);
    if (!scope.isInside()) // released meanwhile
    {
        *bank = nullptr;
        return ZIRK_ERR_BAD_HANDLE;
    }
    AsyncManager &manager = *runtimeOf(handle)->mAsyncManager;
    manager.flush(false); // what other calls have asked for may fail
    const ZIRK_RESULT result = locked(handle,
                                      [handle]
                                      {
                                          const ShadowBank *shadow = findObject<ShadowBank>(handle);
                                          return shadow ? shadow->mLoadResult : ZIRK_ERR_BAD_HANDLE;
                                      });
    if (result == ZIRK_OK)
        return ZIRK_OK;
    locked(handle, [handle] { return run<Unload>(handle); });
    manager.flush(false);
    *bank = nullptr;
    return result;
}

// A callback can't wait for the pass that it holds up.
bool mayLoad(const Quorin::System *system, ZIRK_QUORIN_LOAD_BANK_FLAGS flags)
{
    const RuntimeScope scope(handleOf(system));
    const Runtime *runtime = scope.isInside() ? runtimeOf(handleOf(system)) : nullptr;
    const bool isReady = runtime && runtime->isInitialized(); // else the call says so
    return flags & ZIRK_QUORIN_LOAD_BANK_NONBLOCKING || !isReady || runtime->mAsyncManager->mayWait();
}
} // namespace

ZIRK_RESULT unloadAllBanks(uint32_t runtime)
{
    return locked(runtime, [runtime] { return run<UnloadAll>(runtime); });
}

#define LOAD(Load, flags, bank, ...)                                                                                   \
    if (!mayLoad(this, flags))                                                                                         \
        return fail(ZIRK_ERR_WRONG_THREAD, Kind::System, HOST_CALL(), flags);                                          \
    ZIRK_RESULT result = CALL(Load, __VA_ARGS__);                                                                      \
    if (result != ZIRK_OK)                                                                                             \
        return result;                                                                                                 \
    result = waitForBank(flags, bank);                                                                                 \
    return result == ZIRK_OK ? result : fail(result, Kind::System, HOST_CALL(), flags)

ZIRK_RESULT Quorin::System::loadBankFile(const char *filename, ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Bank **bank)
{
    LOAD(LoadBankFile, flags, bank, filename, flags, bank);
}
ZIRK_RESULT Quorin::System::loadBankMemory(const char *buffer, int length, ZIRK_QUORIN_LOAD_MEMORY_MODE mode,
                                           ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Bank **bank)
{
    LOAD(LoadBankMemory, flags, bank, buffer, length, mode, flags, bank);
}
ZIRK_RESULT Quorin::System::loadBankCustom(const ZIRK_QUORIN_BANK_INFO *info, ZIRK_QUORIN_LOAD_BANK_FLAGS flags,
                                           Bank **bank)
{
    LOAD(LoadBankCustom, flags, bank, info, flags, bank);
}
ZIRK_RESULT Quorin::System::unloadAll()
{
    return CALL(UnloadAll);
}
ZIRK_RESULT Quorin::System::getBankCount(int *count)
{
    return CALL(::getBankCount, count);
}
ZIRK_RESULT Quorin::System::getBankList(Bank **array, int capacity, int *count)
{
    return CALL(::getBankList, array, capacity, count);
}

bool Quorin::Bank::isValid() const
{
    return isAlive<ShadowBank>(this);
}
ZIRK_RESULT Quorin::Bank::getID(ZIRK_GUID *id)
{
    return CALL(::getID, id);
}
ZIRK_RESULT Quorin::Bank::getPath(char *path, int size, int *retrieved)
{
    return CALL(::getPath, path, size, retrieved);
}
ZIRK_RESULT Quorin::Bank::unload()
{
    const ZIRK_RESULT result = CALL(Unload);
    if (result == ZIRK_ERR_BAD_HANDLE)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "executeShadow",
                 "Bank::unload failed, possibly due to the bank being unloaded twice or due to it not properly loading "
                 "in the first place\n");
    return result;
}
ZIRK_RESULT Quorin::Bank::getLoadingState(ZIRK_QUORIN_LOADING_STATE *state)
{
    const ZIRK_RESULT result = CALL(&ShadowBank::getLoadingState, state);
    if (result == ZIRK_ERR_BAD_HANDLE && state)
        *state = ZIRK_QUORIN_LOADING_STATE_UNLOADED;
    return result;
}
ZIRK_RESULT Quorin::Bank::loadSampleData()
{
    return CALL(LoadSampleData);
}
ZIRK_RESULT Quorin::Bank::unloadSampleData()
{
    return CALL(UnloadSampleData);
}
ZIRK_RESULT Quorin::Bank::getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE *state)
{
    return CALL(&ShadowBank::getSampleLoadingState, state);
}
ZIRK_RESULT Quorin::Bank::getEventCount(int *count)
{
    return CALL(countItems<EventModel>, count);
}
ZIRK_RESULT Quorin::Bank::getEventList(EventDescription **array, int capacity, int *count)
{
    constexpr auto list = listItems<ShadowEventDescription, EventModel, EventDescription>;
    return CALL(list, array, capacity, count);
}
ZIRK_RESULT Quorin::Bank::getBusCount(int *count)
{
    return CALL(countItems<BusModel>, count);
}
ZIRK_RESULT Quorin::Bank::getBusList(Bus **array, int capacity, int *count)
{
    constexpr auto list = listItems<ShadowBus, BusModel, Bus>;
    return CALL(list, array, capacity, count);
}
ZIRK_RESULT Quorin::Bank::getVCACount(int *count)
{
    return CALL(countItems<VCAModel>, count);
}
ZIRK_RESULT Quorin::Bank::getVCAList(VCA **array, int capacity, int *count)
{
    constexpr auto list = listItems<ShadowVCA, VCAModel, VCA>;
    return CALL(list, array, capacity, count);
}
ZIRK_RESULT Quorin::Bank::getStringCount(int *count)
{
    return CALL(::getStringCount, count);
}
ZIRK_RESULT Quorin::Bank::getStringInfo(int index, ZIRK_GUID *id, char *path, int size, int *retrieved)
{
    return CALL(::getStringInfo, index, id, path, size, retrieved);
}
ZIRK_RESULT Quorin::Bank::setUserData(void *userdata)
{
    return CALL(&ShadowBank::setUserData, userdata);
}
ZIRK_RESULT Quorin::Bank::getUserData(void **userdata)
{
    return CALL(&ShadowBank::getUserData, userdata);
}
