// The functions with which a host loads and unloads banks and lists their contents. The exported methods at the end of
// this file run the commands and getters above them, see api/call.h. A command without onCall and onUpdate, such as
// GetLoadingState, only records the call of a getter in a capture.
#include "api/finditem.h"
#include "api/initialstate.h"
#include "api/listcommands.h"
#include "capture/asynccommandplayback.h"
#include "command/markers.h"
#include "model/vca.h"

namespace
{
// --- Loading. The host's call creates the handle of the bank. The next update pass starts to load the bank. Some
// commands must first copy the host's data, which can take long. So they do this in beforeCall(), which runs without
// the API lock. If the call fails afterwards, undoBeforeCall() frees the copy. Kind::Bank in the template arguments
// says that the host gets a bank.

// Starts to load a bank, in the update pass. If the bank's handle has become invalid since the host's call, only frees
// the data that the call has copied.
ZIRK_RESULT startLoad(uint32_t handle, const BankSource &source, uint32_t flags)
{
    if (ShadowBank *shadow = findObject<ShadowBank>(handle))
        return managerOf(handle).startLoadBank(*shadow, source, flags);
    BankSource(source).freeCopies();
    return ZIRK_ERR_BAD_HANDLE;
}

struct LoadBankFile : Command<"System::loadBankFile", Kind::Bank>
{
    static constexpr ReplayRole kRole = ReplayRole::LoadBank;
    uint32_t flags; // a set of ZIRK_QUORIN_LOAD_BANK_FLAGS
    uint32_t bank;  // handle of the new bank
    Text<512> filename;

    auto arguments() { return std::tie(filename, flags, bank); }
    ZIRK_RESULT onCall(Manager &manager) { return manager.addBank(&bank); }
    ZIRK_RESULT onUpdate(Manager &) { return startLoad(bank, {.location = BankSource::File, .path = filename}, flags); }
};

struct LoadBankMemory : Command<"System::loadBankMemory", Kind::Bank>
{
    static constexpr ReplayRole kRole = ReplayRole::LoadBank;
    const void *buffer; // the host's memory, or the copy of it that beforeCall() has made (ZIRK_QUORIN_LOAD_MEMORY)
    int length;         // in bytes
    uint32_t mode;      // a ZIRK_QUORIN_LOAD_MEMORY_MODE
    uint32_t flags;
    uint32_t bank; // handle of the new bank

    ZIRK_RESULT beforeCall()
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
            buffer = BankSource::copyMemory(buffer, uint32_t(length));
            ZIRK_ASSERT_TEXT(buffer, "bufferCopy", ZIRK_ERR_NO_MEMORY);
        }
        return ZIRK_OK;
    }
    void undoBeforeCall() { source().freeCopies(); }
    ZIRK_RESULT onCall(Manager &manager) { return manager.addBank(&bank); }
    ZIRK_RESULT onUpdate(Manager &) { return startLoad(bank, source(), flags); }

private:
    BankSource source() const
    {
        return {.location = mode == ZIRK_QUORIN_LOAD_MEMORY ? BankSource::Memory : BankSource::MemoryPoint,
                .memory = buffer,
                .length = uint32_t(length)};
    }
};

// A copy of the host's struct. The host's struct is shorter if the host was compiled with older headers, which lack the
// last fields. These fields are 0 in the copy.
struct BankInfo : ZIRK_QUORIN_BANK_INFO
{
    static bool isValidSize(int size) { return size >= 4 && size <= int(sizeof(BankInfo)) && size % 4 == 0; }
    // Returns false if the host's struct is missing. loadBankCustom() has already refused an invalid size, except for a
    // call that fails because `bank` is missing.
    bool set(const ZIRK_QUORIN_BANK_INFO *info)
    {
        std::memset(static_cast<void *>(this), 0, sizeof(BankInfo));
        if (!info || !isValidSize(info->size))
            return info;
        std::memcpy(static_cast<void *>(this), info, size_t(info->size) & ~size_t(7)); // copies whole pointers only
        size = info->size;
        return true;
    }
};
// A capture contains "{}" instead of the struct, because its addresses mean nothing outside the process.
int ZIRK_FormatArg(char *buffer, int capacity, const BankInfo &)
{
    return ::ZIRK_FormatArg(buffer, capacity, "{}");
}
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, BankInfo &)
{
    char *field;
    return ZIRK_ParseNextField(cursor, field);
}

struct LoadBankCustom : Command<"System::loadBankCustom", Kind::Bank>
{
    static constexpr ReplayRole kRole = ReplayRole::LoadBank;
    BankInfo info;
    uint32_t flags;
    uint32_t bank; // handle of the new bank

    ZIRK_RESULT beforeCall()
    {
        ZIRK_ASSERT(info.opencallback && info.closecallback && info.readcallback && info.seekcallback,
                    ZIRK_ERR_BAD_ARGUMENT);
        if (info.userdatalength > 0)
        {
            ZIRK_ASSERT(info.userdata, ZIRK_ERR_BAD_ARGUMENT);
            info.userdata = BankSource::copyUserData(info.userdata, info.userdatalength);
            ZIRK_ASSERT_TEXT(info.userdata, "newUserData", ZIRK_ERR_NO_MEMORY);
        }
        return ZIRK_OK;
    }
    void undoBeforeCall() { source().freeCopies(); }
    ZIRK_RESULT onCall(Manager &manager) { return manager.addBank(&bank); }
    ZIRK_RESULT onUpdate(Manager &) { return startLoad(bank, source(), flags); }

private:
    BankSource source() const
    {
        return {.location = BankSource::Custom,
                .custom = {info.userdata, info.userdatalength, info.opencallback, info.closecallback, info.readcallback,
                           info.seekcallback}};
    }
};

// No exported method uses this command, but captures may contain it. It can't be replayed, because the capture doesn't
// contain the memory from which the bank was loaded.
struct DirectLoadBankMemory : Command<"Manager::directLoadBankMemory">
{
    static constexpr ReplayRole kRole = ReplayRole::NotReplayable;
};

// --- Unloading

struct UnloadAll : Command<"System::unloadAll">
{
    static constexpr ReplayRole kRole = ReplayRole::UnloadAll;
    ZIRK_RESULT onCall(Manager &manager)
    {
        manager.eachBank([](ShadowBank &shadow) { shadow.mState = ZIRK_QUORIN_LOADING_STATE_UNLOADING; });
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Manager &manager) { return manager.unloadAll(); }
};

struct Unload : Command<"Bank::unload">
{
    ZIRK_RESULT onCall(ShadowBank &shadow)
    {
        shadow.mState = ZIRK_QUORIN_LOADING_STATE_UNLOADING;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(ShadowBank &shadow) { return managerOf(shadow.mHandle).unloadBank(shadow); }
    static void onBadHandle()
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "executeShadow",
                 "Bank::unload failed, possibly due to the bank being unloaded twice or due to it not properly loading "
                 "in the first place\n");
    }
};

// --- Blocking loads

// Waits until the bank is loaded, and returns the result. If the load has failed, unloads the bank.
ZIRK_RESULT waitForBank(Manager &manager, uint32_t handle)
{
    flushCommands(manager); // may also return failures of other commands, so its result doesn't matter here
    const auto getLoadResult = [handle]
    {
        const ShadowBank *shadow = findObject<ShadowBank>(handle); // null if another thread has unloaded the bank
        return shadow ? shadow->mLoadResult : ZIRK_ERR_BAD_HANDLE;
    };
    const ZIRK_RESULT result = withAPILock(handle, getLoadResult);
    if (result == ZIRK_OK)
        return ZIRK_OK;
    const AsyncManager::OfflineMixerPause pause(*manager.mAsyncManager); // the first flush has already mixed a block
    withAPILock(handle, [handle] { return run<Unload>(handle); });
    flushCommands(manager);
    return result;
}

// Loads a bank for the host. Waits until the bank is loaded, unless the host has asked for a non-blocking load. A
// callback can't wait, because the update pass that must finish the load is itself waiting until the callback returns.
// So a blocking load fails in a callback.
template <class Load, class... Args>
ZIRK_RESULT loadBank(const HostCall &hostCall, ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Quorin::Bank **bank,
                     const Args &...args)
{
    give(bank, nullptr); // the host gets null if the call fails
    const auto failWith = [&](ZIRK_RESULT failure)
    { return fail(failure, Kind::System, hostCall, args..., flags, bank); };
    // Keeps the runtime alive until this call returns. isInside() is false if the runtime has already been released.
    const RuntimeScope scope(hostCall.handle);
    if (!scope.isInside())
        return failWith(ZIRK_ERR_BAD_HANDLE);
    Manager *runtime = findObject<Manager>(hostCall.handle);
    const bool isBlocking = !(flags & ZIRK_QUORIN_LOAD_BANK_NONBLOCKING);
    if (isBlocking && runtime && runtime->isInitialized() && !runtime->mAsyncManager->mayWait())
        return failWith(ZIRK_ERR_WRONG_THREAD);
    ZIRK_RESULT result = call<Load>(hostCall, args..., flags, bank);
    if (result != ZIRK_OK || !isBlocking)
        return result;
    result = waitForBank(*runtime, handleOf(*bank));
    if (result == ZIRK_OK)
        return ZIRK_OK;
    *bank = nullptr;
    return failWith(result);
}

// --- Sample data. Loads and unloads are counted. Only the first load and the last unload are queued; for all others,
// onCall returns kSkipUpdate. Commands that the host gives in a callback are executed before those that are already
// queued. So a command can't rely on the order: it looks at the current count, and then loads or unloads the data.

ZIRK_RESULT applySampleLoadCount(ShadowBank &shadow)
{
    const AsyncManager::EngineAndApiLockScope lock(*managerOf(shadow.mHandle).mAsyncManager);
    ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
    shadow.mSampleLoadCount > 0 ? shadow.retainSampleData() : shadow.releaseSampleData();
    return ZIRK_OK;
}

struct LoadSampleData : Command<"Bank::loadSampleData">
{
    ZIRK_RESULT onCall(ShadowBank &shadow)
    {
        ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
        return shadow.mSampleLoadCount++ == 0 ? ZIRK_OK : kSkipUpdate;
    }
    ZIRK_RESULT onUpdate(ShadowBank &shadow) { return applySampleLoadCount(shadow); }
};

struct UnloadSampleData : Command<"Bank::unloadSampleData">
{
    ZIRK_RESULT onCall(ShadowBank &shadow)
    {
        ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
        ZIRK_REQUIRE(shadow.mSampleLoadCount > 0, ZIRK_ERR_RESOURCE_NOT_LOADED);
        return --shadow.mSampleLoadCount == 0 ? ZIRK_OK : kSkipUpdate;
    }
    ZIRK_RESULT onUpdate(ShadowBank &shadow) { return applySampleLoadCount(shadow); }
};

// --- Getters

ZIRK_RESULT getID(ShadowBank &shadow, ZIRK_GUID &id)
{
    ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
    id = shadow.mBank->mID;
    return ZIRK_OK;
}

ZIRK_RESULT getPath(ShadowBank &shadow, char *path, int size, int *retrieved)
{
    ZIRK_TRY(checkBuffer(path, size));
    ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
    return managerOf(shadow.mHandle).lookupPath(shadow.mBank->mID, path, size, retrieved);
}

// In a capture, a list that the host has requested consists of one command for the list and one command for each item.
// This is the command for an item. It contains the item's ID, so that a replay finds the item even if the banks have
// changed.
template <CommandName Name, class Items> struct ListItemByID : Command<Name, Items::Shadow::kKind>
{
    static constexpr ReplayRole kRole = ReplayRole::GetItemOfBank;
    int index;
    ZIRK_GUID id;
    uint32_t item; // handle of the object

    ZIRK_RESULT onCall(Manager &manager) { return findHandle<typename Items::Shadow>(manager, id, item); }
};

// The kinds of items that a bank can list. `each` calls `step` with all items that the host can get, in the list's
// order.
struct Events
{
    using Shadow = ShadowEventDescription;
    using Count = CountCommand<"Bank::getEventCount">;
    using List = ListCommand<"Bank::getEventList">;
    using Item = ListItemByID<"Bank::getEventListItem", Events>;
    template <class Step> static void each(const BankModels &models, Step step)
    {
        for (EventModel *event : models.all<EventModel>())
            if (event->mFlags & EventModel::TopLevel) // the rest can only be played by other events
                step(*event);
    }
};
struct Buses
{
    using Shadow = ShadowBus;
    using Count = CountCommand<"Bank::getBusCount">;
    using List = ListCommand<"Bank::getBusList">;
    using Item = ListItemByID<"Bank::getBusListItem", Buses>;
    template <class Step> static void each(const BankModels &models, Step step)
    {
        const auto visitBuses = [&](auto buses)
        {
            for (BusModel *bus : buses)
                if (bus->isGlobal()) // the rest are tracks of events
                    step(*bus);
        };
        visitBuses(models.all<GroupBusModel>());
        visitBuses(models.all<ReturnBusModel>());
        visitBuses(models.all<MasterBusModel>());
    }
};
struct VCAs
{
    using Shadow = ShadowVCA;
    using Count = CountCommand<"Bank::getVCACount">;
    using List = ListCommand<"Bank::getVCAList">;
    using Item = ListItemByID<"Bank::getVCAListItem", VCAs>;
    template <class Step> static void each(const BankModels &models, Step step)
    {
        for (VCAModel *vca : models.all<VCAModel>())
            step(*vca);
    }
};

// `Items` is one of the structs above.
template <class Items> ZIRK_RESULT countItems(ShadowBank &shadow, int &count)
{
    ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
    Items::each(shadow.mBank->mModels, [&](const ModelBase &) { ++count; });
    return addToCaptures<typename Items::Count>(shadow.mHandle, count);
}

// Adds the host's call for a list to the running captures, with each item of the list.
template <class Items, class Handle>
ZIRK_RESULT captureList(const ShadowBank &shadow, Handle *const *array, int capacity, int count)
{
    ZIRK_TRY(addToCaptures<typename Items::List>(shadow.mHandle, capacity, count));
    for (int i = 0; i < count; ++i)
    {
        const uint32_t handle = handleOf(array[i]);
        ZIRK_GUID id;
        ZIRK_TRY(findObject<typename Items::Shadow>(handle)->getID(id));
        ZIRK_TRY(addToCaptures<typename Items::Item>(shadow.mHandle, i, id, handle));
    }
    return ZIRK_OK;
}

// Writes the handles of the bank's items into the host's array, as many as fit.
template <class Items, class Handle> ZIRK_RESULT listItems(ShadowBank &shadow, Handle **array, int capacity, int *count)
{
    ZIRK_ASSERT(array, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(capacity >= 0, ZIRK_ERR_BAD_ARGUMENT);
    Manager &manager = managerOf(shadow.mHandle);
    ZIRK_RESULT result = shadow.isLoaded() ? ZIRK_OK : ZIRK_ERR_NOT_YET_READY;
    int writtenCount = 0;
    const auto addItem = [&](auto &model)
    {
        if (writtenCount == capacity || result != ZIRK_OK)
            return;
        typename Items::Shadow *item;
        result = Items::Shadow::get(manager, model, &item);
        if (result == ZIRK_OK)
            array[writtenCount++] = hostPointerOf<Handle>(item->mHandle);
    };
    if (result == ZIRK_OK)
        Items::each(shadow.mBank->mModels, addItem);
    if (result == ZIRK_OK && manager.mAsyncManager->isCapturing())
        result = captureList<Items>(shadow, array, capacity, writtenCount);
    if (result == ZIRK_OK)
        give(count, writtenCount);
    else if (!count)
        std::fill_n(array, writtenCount, nullptr);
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
    ZIRK_TRY(checkBuffer(path, size));
    ZIRK_REQUIRE(shadow.isLoaded(), ZIRK_ERR_NOT_YET_READY);
    const RadixTree *stringTable = shadow.mBank->mStringTable.get();
    ZIRK_ASSERT(stringTable, ZIRK_ERR_BAD_ARGUMENT);
    return stringTable->getStringInfo(index, id, path, size, retrieved);
}

using GetBankCount = CountCommand<"System::getBankCount">;
using GetBankList = ListCommand<"System::getBankList">;
using GetBankListItem = ListItemCommand<"System::getBankListItem">;

ZIRK_RESULT getBankCount(Manager &manager, int &count)
{
    manager.eachBank([&](const ShadowBank &) { ++count; });
    return addToCaptures<GetBankCount>(manager.handle(), count);
}

ZIRK_RESULT getBankList(Manager &manager, Quorin::Bank **array, int capacity, int *count)
{
    const auto eachBank = [&](auto step) { manager.eachBank(step); };
    return giveList<GetBankList, GetBankListItem>(manager.handle(), array, capacity, count, eachBank);
}

struct GetLoadingState : Command<"Bank::getLoadingState">
{
    int state;
};
struct GetSampleLoadingState : Command<"Bank::getSampleLoadingState">
{
    int state;
};

ZIRK_RESULT getLoadingState(ShadowBank &shadow, ZIRK_QUORIN_LOADING_STATE &state)
{
    const ZIRK_RESULT loadResult = shadow.getLoadingState(state); // the reason if the load has failed
    ZIRK_TRY(addToCaptures<GetLoadingState>(shadow.mHandle, int(state)));
    return loadResult;
}

ZIRK_RESULT getSampleLoadingState(ShadowBank &shadow, ZIRK_QUORIN_LOADING_STATE &state)
{
    ZIRK_TRY(shadow.getSampleLoadingState(state));
    return addToCaptures<GetSampleLoadingState>(shadow.mHandle, int(state));
}
} // namespace

template struct Queued<DirectLoadBankMemory>; // lets replays find the command, which no exported method uses

// --- The current state, for captures that start in the middle of a game

// Writes the command that has loaded the bank, and the marker for the end of the load.
static void printLoad(CommandPrinter &printer, const ShadowBank &bank)
{
    const uint32_t runtime = managerOf(bank.mHandle).handle();
    const BankSource &source = bank.mBank->mFile.source();
    if (source.location == BankSource::File)
        print<LoadBankFile>(printer, runtime, source.path, 0, bank.mHandle);
    else if (source.location == BankSource::Custom)
        print<LoadBankCustom>(printer, runtime, BankInfo{}, 0, bank.mHandle);
    else
        print<LoadBankMemory>(printer, runtime, source.memory, int(source.length),
                              source.location == BankSource::Memory ? ZIRK_QUORIN_LOAD_MEMORY
                                                                    : ZIRK_QUORIN_LOAD_MEMORY_POINT,
                              0, bank.mHandle);
    print<BankLoadedMarker>(printer, runtime, bank.isLoaded() ? bank.mBank->mID : ZIRK_GUID{}, bank.mHandle, ZIRK_OK);
}

// Writes those items for which the host has a handle. `index` is the index of the next item in the capture's list.
// `shadowOf` returns the shadow of a model, or null if the host has no handle.
template <class Items, class Models, class ShadowOf>
static void printItems(CommandPrinter &printer, const ShadowBank &bank, int &index, const Models &models,
                       ShadowOf shadowOf)
{
    for (auto *model : models)
        if (const auto *item = static_cast<const typename Items::Shadow *>(shadowOf(*model)))
        {
            print<typename Items::Item>(printer, bank.mHandle, index++, model->mID, item->mHandle);
            printState(printer, *item);
        }
}

void printState(CommandPrinter &printer, const ShadowBank &bank)
{
    printLoad(printer, bank);
    for (int i = 0; i < bank.mSampleLoadCount; ++i)
        print<LoadSampleData>(printer, bank.mHandle);
    if (!bank.isLoaded())
        return;
    const BankModels &models = bank.mBank->mModels;
    int eventIndex = 0, busIndex = 0, vcaIndex = 0;
    printItems<Events>(printer, bank, eventIndex, models.all<EventModel>(),
                       [](const EventModel &event) { return event.mAPIData->mShadow.get(); });
    const auto shadowOf = [](const auto &model) { return model.mShadow.get(); };
    printItems<Buses>(printer, bank, busIndex, models.all<GroupBusModel>(), shadowOf);
    printItems<Buses>(printer, bank, busIndex, models.all<ReturnBusModel>(), shadowOf);
    printItems<Buses>(printer, bank, busIndex, models.all<MasterBusModel>(), shadowOf);
    printItems<Buses>(printer, bank, busIndex, models.all<OutputPortModel>(), shadowOf);
    printItems<VCAs>(printer, bank, vcaIndex, models.all<VCAModel>(), shadowOf);
}

// --- For replays

void resetState(const ShadowBank &bank)
{
    run<Unload>(bank.mHandle);
}

// Returns "Master.bank" for "C:\\banks\\Master.bank" or "banks/Master.bank".
static const char *fileNameOf(const char *path)
{
    return path + (std::string_view(path).find_last_of("/\\") + 1); // 0 if there is no slash: npos is -1
}

const char *setBankFolder(QueuedCommand &command, const char *folder)
{
    if (command.type != &Queued<LoadBankFile>::kType)
        return nullptr;
    Queued<LoadBankFile> &load = static_cast<Queued<LoadBankFile> &>(command);
    if (*folder)
    {
        char path[512];
        ZIRK_strcpy_safe(path, folder, sizeof(path));
        if (*fileNameOf(folder))
            ZIRK_strcat_safe(path, "/", sizeof(path));
        ZIRK_strcat_safe(path, fileNameOf(load.fields.filename), sizeof(path));
        load.fields.filename = path;
    }
    return load.trim().fields.filename;
}

// --- The exported methods

ZIRK_RESULT Quorin::System::loadBankFile(const char *filename, ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Bank **bank)
{
    return loadBank<LoadBankFile>(HOST_CALL(filename, flags, bank), flags, bank, filename);
}
ZIRK_RESULT Quorin::System::loadBankMemory(const char *buffer, int length, ZIRK_QUORIN_LOAD_MEMORY_MODE mode,
                                           ZIRK_QUORIN_LOAD_BANK_FLAGS flags, Bank **bank)
{
    const void *memory = buffer; // not a `const char *`, which an error report would print as text
    return loadBank<LoadBankMemory>(HOST_CALL(buffer, length, mode, flags, bank), flags, bank, memory, length, mode);
}
ZIRK_RESULT Quorin::System::loadBankCustom(const ZIRK_QUORIN_BANK_INFO *info, ZIRK_QUORIN_LOAD_BANK_FLAGS flags,
                                           Bank **bank)
{
    const HostCall hostCall = HOST_CALL(info, flags, bank);
    if (!bank || !info || BankInfo::isValidSize(info->size))
        return loadBank<LoadBankCustom>(hostCall, flags, bank, info);
    *bank = nullptr;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "system_loadBankCustom",
             "Bank info has invalid size = %d. Must be set to sizeof(ZIRK_QUORIN_BANK_INFO).\n", info->size);
    return fail(ZIRK_ERR_BAD_ARGUMENT, Kind::System, hostCall, info, flags, bank);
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
    return isValidHandle<ShadowBank>(this);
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
    return CALL(Unload);
}
ZIRK_RESULT Quorin::Bank::getLoadingState(ZIRK_QUORIN_LOADING_STATE *state)
{
    const ZIRK_RESULT result = CALL(::getLoadingState, state);
    return setUnloadedIfFailed(result, state);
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
    const ZIRK_RESULT result = CALL(::getSampleLoadingState, state);
    return setUnloadedIfFailed(result, state);
}
ZIRK_RESULT Quorin::Bank::getEventCount(int *count)
{
    return CALL(countItems<Events>, count);
}
ZIRK_RESULT Quorin::Bank::getEventList(EventDescription **array, int capacity, int *count)
{
    return CALL((listItems<Events, EventDescription>), array, capacity, count);
}
ZIRK_RESULT Quorin::Bank::getBusCount(int *count)
{
    return CALL(countItems<Buses>, count);
}
ZIRK_RESULT Quorin::Bank::getBusList(Bus **array, int capacity, int *count)
{
    return CALL((listItems<Buses, Bus>), array, capacity, count);
}
ZIRK_RESULT Quorin::Bank::getVCACount(int *count)
{
    return CALL(countItems<VCAs>, count);
}
ZIRK_RESULT Quorin::Bank::getVCAList(VCA **array, int capacity, int *count)
{
    return CALL((listItems<VCAs, VCA>), array, capacity, count);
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
    return CALL(setMember<&ShadowBank::mUserData>, userdata);
}
ZIRK_RESULT Quorin::Bank::getUserData(void **userdata)
{
    return CALL(getMember<&ShadowBank::mUserData>, userdata);
}
