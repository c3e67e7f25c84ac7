// The functions with which a host creates, updates and releases a runtime, finds objects by path or ID, and registers
// plugins.
#include "api/finditem.h"
#include "api/guidtext.h"
#include "api/initialstate.h"
#include "system/pluginfactory.h"

#include <cstring>

#define VERSION_PARTS(version) (version) >> 16, ((version) >> 8) & 0xFF, (version)&0xFF

namespace
{
// --- Events that start other events

// Creates the shadow of an event instance that another event has started, and tells the host.
class EventStartObserver final : public PlaybackObserver
{
public:
    explicit EventStartObserver(Manager &manager) : mManager(manager) {}
    ZIRK_RESULT onEventStarted(EventInstance &started, EventInstance &startedBy) override
    {
        const AsyncManager::EngineAndApiLockScope lock(*mManager.mAsyncManager);
        ShadowEventDescription *description;
        ZIRK_TRY(ShadowEventDescription::get(mManager, started.mutableModel(), &description));
        uint32_t handle;
        ZIRK_TRY(description->addShadowOfStartedInstance(started, &handle));
        return startedBy.fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_EVENTSTARTED, hostPointerOf<void>(handle));
    }

private:
    Manager &mManager;
};

// --- Find objects by path or ID

// Returns the ID of the object with this path. Instead of a path, the host can also pass an ID as text, in braces.
ZIRK_RESULT findID(Manager &manager, const char *path, ZIRK_GUID *id)
{
    return path[0] == '{' ? parseGUID(path, id) : manager.lookupID(path, id);
}

// A command that finds an object by its ID.
template <CommandName Name, class Shadow> struct Lookup : Command<Name, Shadow::kKind>
{
    ZIRK_GUID id;
    uint32_t item; // the handle of the object

    ZIRK_RESULT onCall(Manager &manager) { return findHandle<Shadow>(manager, id, item); }
};
using GetEvent = Lookup<"System::getEvent", ShadowEventDescription>;
using GetEventByID = Lookup<"System::getEventByID", ShadowEventDescription>;
using GetBus = Lookup<"System::getBus", ShadowBus>;
using GetBusByID = Lookup<"System::getBusByID", ShadowBus>;
using GetVCA = Lookup<"System::getVCA", ShadowVCA>;
using GetVCAByID = Lookup<"System::getVCAByID", ShadowVCA>;
using GetBank = Lookup<"System::getBank", ShadowBank>;
using GetBankByID = Lookup<"System::getBankByID", ShadowBank>;

// Returns the object with this path as a pointer for the host, of the type `HostClass`. Converts the path to an ID
// first, because the command `Get` finds objects only by ID.
template <class Get, class HostClass> ZIRK_RESULT findByPath(Manager &manager, const char *path, HostClass *&item)
{
    ZIRK_ASSERT_TEXT(std::strlen(path) < 512, "nameLen < CommandType::MAX_BUFFER_SIZE", ZIRK_ERR_BAD_ARGUMENT);
    Queued<Get> lookup(manager.handle());
    ZIRK_TRY(findID(manager, path, &lookup.fields.id));
    ZIRK_TRY(runCommand(lookup));
    item = hostPointerOf<HostClass>(lookup.fields.item);
    return ZIRK_OK;
}

ZIRK_RESULT lookupID(Manager &manager, const char *path, ZIRK_GUID &id)
{
    const ZIRK_RESULT result = manager.lookupID(path, &id);
    if (result != ZIRK_OK)
        id = {};
    return result;
}

ZIRK_RESULT lookupPath(Manager &manager, const ZIRK_GUID &id, char *path, int size, int *retrieved)
{
    ZIRK_TRY(checkBuffer(path, size));
    return manager.lookupPath(id, path, size, retrieved);
}

ZIRK_RESULT getSoundInfo(Manager &manager, const char *key, ZIRK_QUORIN_SOUND_INFO &info)
{
    return manager.getSoundInfo(key, &info);
}

// --- Plugins

struct RegisterPlugin : Command<"System::registerPlugin">
{
    // A capture contains this command without its argument: the description consists of addresses in the host's
    // program.
    static constexpr ReplayRole kRole = ReplayRole::NotReplayable;
    ZIRK_DSP_DESCRIPTION description;

    auto arguments() { return std::tuple<>(); }
    ZIRK_RESULT onUpdate(Manager &manager) { return manager.registerPlugin(description); }
};

ZIRK_RESULT registerPlugin(Manager &manager, const ZIRK_DSP_DESCRIPTION &description)
{
    Queued<RegisterPlugin> command(manager.handle());
    command.fields.description = {};
    // The description is shorter if the plugin was built with older headers.
    std::memcpy(&command.fields.description, &description, descriptionBytes(description));
    return runCommand(command);
}

struct UnregisterPlugin : Command<"System::unregisterPlugin">
{
    Text<128> name;

    ZIRK_RESULT onUpdate(Manager &manager) { return manager.unregisterPlugin(name); }
};

// --- Creation and release

ZIRK_RESULT getCoreSystem(Manager &manager, ZIRK::System *&system)
{
    system = manager.mSystem;
    return ZIRK_OK;
}

ZIRK_RESULT initialize(Manager &manager, int maxChannels, ZIRK_QUORIN_INITFLAGS flags, ZIRK_INITFLAGS engineFlags,
                       void *extraDriverData)
{
    ZIRK_TRY(manager.init(maxChannels, flags, engineFlags, extraDriverData));
    const AsyncManager::EngineAndApiLockScope lock(*manager.mAsyncManager);
    manager.mPlayback->mObserver = make<EventStartObserver>(manager);
    return ZIRK_OK;
}

// Releases the runtime. The banks are unloaded first, while the runtime still works, because an unload calls the host's
// callbacks, and these may call the runtime.
ZIRK_RESULT release(Manager &manager)
{
    if (manager.isInitialized())
    {
        ZIRK_REQUIRE(manager.mAsyncManager->mayWait(), ZIRK_ERR_WRONG_THREAD);
        const auto logFailure = [](const char *step, ZIRK_RESULT result)
        {
            if (result != ZIRK_OK)
                ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "system_release",
                         "Failed to call %s during system release (Error code %d)\n", step, int(result));
        };
        manager.refuseNewBanks(); // other threads may still be loading banks
        Quorin::System *system = hostPointerOf<Quorin::System>(manager.handle());
        logFailure("stopRecordCommands", system->stopCommandCapture());
        manager.mAsyncManager->removeCommandSources(); // ends all replays of captures
        logFailure("unloadAll", system->unloadAll());
        logFailure("flushCommands", manager.mAsyncManager->flush(/*waitForSamples*/ false));
    }
    return manager.release();
}

ZIRK_RESULT update(Manager &manager)
{
    ZIRK_REQUIRE(manager.isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    return manager.mAsyncManager->update();
}

// These two commands do nothing. They exist so that captures contain the host's calls.
struct FlushCommands : Command<"System::flushCommands">
{
    static constexpr ReplayRole kRole = ReplayRole::FlushCommands;
};
struct FlushSampleLoading : Command<"System::flushSampleLoading">
{
    static constexpr ReplayRole kRole = ReplayRole::FlushSampleLoading;
};

// Waits until all queued commands are executed and all banks are loaded; with FlushSampleLoading, also until all sample
// data are loaded.
template <class Flush> ZIRK_RESULT flush(Manager &manager)
{
    ZIRK_REQUIRE(manager.isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    ZIRK_REQUIRE(manager.mAsyncManager->mayWait(), ZIRK_ERR_WRONG_THREAD);
    ZIRK_TRY(manager.mAsyncManager->flush(std::is_same_v<Flush, FlushSampleLoading>));
    APILockScope lock;
    ZIRK_TRY(lock.enterLock(manager));
    return addToCaptures<Flush>(manager.handle());
}

ZIRK_RESULT getCPUUsage(Manager &manager, ZIRK_QUORIN_CPU_USAGE &usage, ZIRK_CPU_USAGE *coreUsage)
{
    ZIRK_REQUIRE(manager.isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    ZIRK_TRY(manager.mAsyncManager->getCPUUsage(&usage.update));
    return coreUsage ? manager.mSystem->getCPUUsage(coreUsage) : ZIRK_OK;
}

ZIRK_RESULT getMemoryUsage(Manager &manager, ZIRK_QUORIN_MEMORY_USAGE &usage)
{
    usage = manager.isInitialized() ? manager.memoryUsage() : ZIRK_QUORIN_MEMORY_USAGE{};
    return ZIRK_OK;
}
} // namespace

// Called when a capture begins in the middle of a game, after the commands that load the banks have been written. If
// the game has loaded all sample data, writes a command at which a replay waits until its own sample data are loaded,
// too.
void printFlushSampleLoading(CommandPrinter &printer, const Manager &manager)
{
    if (!manager.isLoadingSamples())
        print<FlushSampleLoading>(printer, manager.handle());
}

void printFlushCommands(CommandPrinter &printer, const Manager &manager)
{
    print<FlushCommands>(printer, manager.handle());
}

ZIRK_RESULT flushCommands(Manager &manager)
{
    return flush<FlushCommands>(manager);
}

static ZIRK_RESULT createRuntime(Quorin::System **system, unsigned int headerversion)
{
    constexpr unsigned int kOldestHeader = 0x00020300, kNewestHeader = 0x000203FF;
    ZIRK_ASSERT(system, ZIRK_ERR_BAD_ARGUMENT);
    *system = nullptr;
    if (headerversion < kOldestHeader || headerversion > kNewestHeader)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "system_create",
                 "Version mismatch. Header version = %x.%02x.%02x. Current version = %x.%02x.%02x. Oldest supported "
                 "version = %x.%02x.%02x. Newest supported version = %x.%02x.%02x.\n",
                 VERSION_PARTS(headerversion), VERSION_PARTS(ZIRK_VERSION), VERSION_PARTS(kOldestHeader),
                 VERSION_PARTS(kNewestHeader));
        return ZIRK_ERR_VERSION_MISMATCH;
    }
    Manager *manager;
    ZIRK_TRY(Manager::create(&manager));
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, nullptr, "system_create",
             "Header version = %x.%02x.%02x. Current version = %x.%02x.%02x.\n", VERSION_PARTS(headerversion),
             VERSION_PARTS(ZIRK_VERSION));
    *system = hostPointerOf<Quorin::System>(manager->handle());
    return ZIRK_OK;
}

ZIRK_RESULT Quorin::System::create(System **system, unsigned int headerversion)
{
    const ZIRK_RESULT result = createRuntime(system, headerversion);
    // All runtimes and engines share one error callback, so the host may have set it before this call.
    if (result != ZIRK_OK && isErrorReportWanted())
        invokeErrorCallback(result, ZIRK_ERRORCALLBACK_INSTANCETYPE_NONE, nullptr, "System::create",
                            ArgumentText(static_cast<const void *>(system), headerversion).text());
    return result;
}

ZIRK_RESULT Quorin::System::initialize(int maxchannels, ZIRK_QUORIN_INITFLAGS quorinflags, ZIRK_INITFLAGS flags,
                                       void *extradriverdata)
{
    return CALL_UNLOCKED(::initialize, maxchannels, quorinflags, flags, extradriverdata);
}
ZIRK_RESULT Quorin::System::release()
{
    return CALL_UNLOCKED(::release);
}
ZIRK_RESULT Quorin::System::update()
{
    return CALL_UNLOCKED(::update);
}
ZIRK_RESULT Quorin::System::flushCommands()
{
    return CALL_UNLOCKED(::flushCommands);
}
ZIRK_RESULT Quorin::System::flushSampleLoading()
{
    return CALL_UNLOCKED(flush<FlushSampleLoading>);
}
ZIRK_RESULT Quorin::System::getCoreSystem(ZIRK::System **coreSystem)
{
    return CALL_UNLOCKED(::getCoreSystem, coreSystem);
}
bool Quorin::System::isValid() const
{
    return isValidHandle<Manager>(this);
}
ZIRK_RESULT Quorin::System::setAdvancedSettings(ZIRK_QUORIN_ADVANCEDSETTINGS *settings)
{
    // Without `const`, the call would treat `settings` as a result and clear it.
    const ZIRK_QUORIN_ADVANCEDSETTINGS *constSettings = settings;
    return callUnlocked<&Manager::setAdvancedSettings>(HOST_CALL(settings), constSettings);
}
ZIRK_RESULT Quorin::System::getAdvancedSettings(ZIRK_QUORIN_ADVANCEDSETTINGS *settings)
{
    const ZIRK_RESULT result = CALL_UNLOCKED(&Manager::getAdvancedSettings, settings);
    // The host's record has `cbsize` bytes: it is shorter if the host was compiled with older headers.
    if (result != ZIRK_OK && settings && uint32_t(settings->cbsize) <= sizeof(*settings))
        std::memset(settings, 0, size_t(settings->cbsize));
    return result;
}
ZIRK_RESULT Quorin::System::setCallback(ZIRK_QUORIN_SYSTEM_CALLBACK callback,
                                        ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE callbackmask)
{
    return CALL_UNLOCKED(&Manager::setCallback, callback, callbackmask);
}
ZIRK_RESULT Quorin::System::setUserData(void *userdata)
{
    return CALL_UNLOCKED(&Manager::setUserData, userdata);
}
ZIRK_RESULT Quorin::System::getUserData(void **userdata)
{
    return CALL_UNLOCKED(&Manager::getUserData, userdata);
}

// If an argument is missing, the log shows the parameter's name. Log texts are fixed, so the names in these eight
// functions aren't those of the public header.
ZIRK_RESULT Quorin::System::getEvent(const char *name, EventDescription **model)
{
    return CALL((findByPath<GetEvent, EventDescription>), name, model);
}
ZIRK_RESULT Quorin::System::getBus(const char *name, Bus **model)
{
    return CALL((findByPath<GetBus, Bus>), name, model);
}
ZIRK_RESULT Quorin::System::getVCA(const char *name, VCA **model)
{
    return CALL((findByPath<GetVCA, VCA>), name, model);
}
ZIRK_RESULT Quorin::System::getBank(const char *name, Bank **model)
{
    return CALL((findByPath<GetBank, Bank>), name, model);
}
ZIRK_RESULT Quorin::System::getEventByID(const ZIRK_GUID *id, EventDescription **model)
{
    return CALL(GetEventByID, id, model);
}
ZIRK_RESULT Quorin::System::getBusByID(const ZIRK_GUID *id, Bus **model)
{
    return CALL(GetBusByID, id, model);
}
ZIRK_RESULT Quorin::System::getVCAByID(const ZIRK_GUID *id, VCA **model)
{
    return CALL(GetVCAByID, id, model);
}
ZIRK_RESULT Quorin::System::getBankByID(const ZIRK_GUID *id, Bank **model)
{
    return CALL(GetBankByID, id, model);
}
ZIRK_RESULT Quorin::System::lookupID(const char *path, ZIRK_GUID *id)
{
    return CALL(::lookupID, path, id);
}
ZIRK_RESULT Quorin::System::lookupPath(const ZIRK_GUID *id, char *path, int size, int *retrieved)
{
    return CALL(::lookupPath, id, path, size, retrieved);
}
ZIRK_RESULT Quorin::System::getSoundInfo(const char *key, ZIRK_QUORIN_SOUND_INFO *info)
{
    return CALL(::getSoundInfo, key, info);
}

ZIRK_RESULT Quorin::System::getCPUUsage(ZIRK_QUORIN_CPU_USAGE *usage, ZIRK_CPU_USAGE *coreusage)
{
    return CALL_UNLOCKED(::getCPUUsage, usage, coreusage);
}
ZIRK_RESULT Quorin::System::getBufferUsage(ZIRK_QUORIN_BUFFER_USAGE *usage)
{
    return CALL(&Manager::getBufferUsage, usage);
}
ZIRK_RESULT Quorin::System::resetBufferUsage()
{
    return CALL(&Manager::resetBufferUsage);
}
ZIRK_RESULT Quorin::System::getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE *memoryusage)
{
    return CALL_UNLOCKED(::getMemoryUsage, memoryusage);
}
ZIRK_RESULT Quorin::System::registerPlugin(const ZIRK_DSP_DESCRIPTION *description)
{
    return CALL(::registerPlugin, description);
}
ZIRK_RESULT Quorin::System::unregisterPlugin(const char *name)
{
    return CALL(UnregisterPlugin, name);
}
