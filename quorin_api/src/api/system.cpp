#include "api/attributes.h"
#include "api/finditem.h"
#include "api/guidtext.h"
#include "api/initialstate.h"
#include "api/parametercommands.h"
#include "capture/asynccommandprinter.h"
#include "system/systemi.h"
#include "zirk.h"

#include <cmath>

ZIRK_RESULT unloadAllBanks(uint32_t runtime);

#define VERSION_PARTS(version) (version) >> 16, ((version) >> 8) & 0xFF, (version)&0xFF

namespace
{
// --- Events that other events start get a handle.

class HostSide final : public EventHostSide
{
public:
    explicit HostSide(Manager &manager) : mManager(manager) {}
    ZIRK_RESULT onEventStarted(EventInstance &started, EventInstance &by) override
    {
        const AsyncManager::HostScope lock(*mManager.mAsyncManager);
        ShadowEventDescription *description;
        ZIRK_TRY(ShadowEventDescription::get(mManager, started.mutableModel(), &description));
        uint32_t handle;
        ZIRK_TRY(description->adopt(started, &handle));
        return by.fireCallback(ZIRK_QUORIN_EVENT_CALLBACK_EVENTSTARTED, objectOf<void>(handle));
    }

private:
    Manager &mManager;
};

// --- By name or ID

ZIRK_RESULT findID(Manager &manager, const char *path, ZIRK_GUID *id)
{
    return path[0] == '{' ? parseGUID(path, id) : manager.lookupID(path, id);
}

template <CommandName Name, class Shadow> struct Lookup : Command<Name, Shadow::kKind>
{
    ZIRK_GUID id;
    uint32_t item;

    ZIRK_RESULT onCall(Manager &manager)
    {
        Shadow *shadow;
        ZIRK_TRY(findItem(manager, id, &shadow));
        item = shadow->mHandle;
        return ZIRK_OK;
    }
};
using GetEvent = Lookup<"System::getEvent", ShadowEventDescription>;
using GetEventByID = Lookup<"System::getEventByID", ShadowEventDescription>;
using GetBus = Lookup<"System::getBus", ShadowBus>;
using GetBusByID = Lookup<"System::getBusByID", ShadowBus>;
using GetVCA = Lookup<"System::getVCA", ShadowVCA>;
using GetVCAByID = Lookup<"System::getVCAByID", ShadowVCA>;
using GetBank = Lookup<"System::getBank", ShadowBank>;
using GetBankByID = Lookup<"System::getBankByID", ShadowBank>;

template <class Get, class Handle> ZIRK_RESULT findByPath(Manager &manager, const char *path, Handle *&item)
{
    ZIRK_REQUIRE(std::strlen(path) < 512, ZIRK_ERR_BAD_ARGUMENT);
    Queued<Get> lookup(manager.handle());
    ZIRK_TRY(findID(manager, path, &lookup.fields.id));
    ZIRK_TRY(runCommand(lookup));
    item = objectOf<Handle>(lookup.fields.item);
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
    ZIRK_ASSERT_TEXT(path || size == 0, "path != 0 || size == 0", ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(size >= 0, ZIRK_ERR_BAD_ARGUMENT);
    return manager.lookupPath(id, path, size, retrieved);
}

ZIRK_RESULT getSoundInfo(Manager &manager, const char *key, ZIRK_QUORIN_SOUND_INFO &info)
{
    return manager.getSoundInfo(key, &info);
}

// --- Listeners

ZIRK_RESULT checkListener(const Manager &manager, int index)
{
    if (index >= 0 && index < manager.mNumListeners)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "setListenerAttributes",
             "Called with invalid listener index of %d. Index must be greater than or equal to 0 and less than current "
             "number of listeners (%d).\n",
             index, manager.mNumListeners);
    return ZIRK_ERR_BAD_ARGUMENT;
}

struct SetNumListeners : Command<"System::setNumListeners">
{
    int numListeners;

    ZIRK_RESULT onCall(Manager &manager)
    {
        ZIRK_ASSERT(numListeners >= 1 && numListeners <= 8, ZIRK_ERR_BAD_ARGUMENT);
        manager.mNumListeners = numListeners;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Manager &manager)
    {
        ZIRK_TRY(manager.mSystem->set3DNumListeners(numListeners));
        return manager.mPlayback->mListeners.setCount(numListeners);
    }
};

struct SetListenerAttributes : Command<"System::setListenerAttributes">
{
    int index;
    ZIRK_3D_ATTRIBUTES attributes;
    ZIRK_VECTOR attenuationPosition;
    bool hasAttenuationPosition;

    bool isGiven(int argument, uint32_t version) const
    {
        return argument == 1 || version >= (argument == 0 ? 0x00010600 : 0x00020100);
    }
    ZIRK_RESULT onCall(Manager &manager)
    {
        ZIRK_TRY(checkAttributes(attributes));
        if (hasAttenuationPosition)
            ZIRK_TRY(checkAttenuationPosition(attenuationPosition));
        ZIRK_TRY(checkListener(manager, index));
        Manager::ShadowListener &listener = manager.mListeners[index];
        listener.attributes = attributes;
        listener.attenuationPosition = hasAttenuationPosition ? attenuationPosition : attributes.position;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Manager &manager)
    {
        PlaybackListener &listener = manager.mPlayback->mListeners[index];
        listener.attributes = attributes;
        listener.attenuationPosition = attenuationPosition;
        listener.hasAttenuationPosition = hasAttenuationPosition;
        listener.hasChanged = true;
        return manager.mSystem->set3DListenerAttributes(index, &attributes.position, &attributes.velocity,
                                                        &attributes.forward, &attributes.up);
    }
};

ZIRK_RESULT setListenerAttributes(Manager &manager, int index, const ZIRK_3D_ATTRIBUTES &attributes,
                                  const ZIRK_VECTOR *attenuationPosition)
{
    return run<SetListenerAttributes>(manager.handle(), index, attributes,
                                      attenuationPosition ? *attenuationPosition : ZIRK_VECTOR{},
                                      attenuationPosition != nullptr);
}

ZIRK_RESULT getListenerAttributes(Manager &manager, int index, ZIRK_3D_ATTRIBUTES &attributes,
                                  ZIRK_VECTOR *attenuationPosition)
{
    if (attenuationPosition)
        *attenuationPosition = {};
    ZIRK_TRY(checkListener(manager, index));
    attributes = manager.mListeners[index].attributes;
    if (attenuationPosition)
        *attenuationPosition = manager.mListeners[index].attenuationPosition;
    return ZIRK_OK;
}

struct SetListenerWeight : Command<"System::setListenerWeight">
{
    int index;
    float weight;

    ZIRK_RESULT onCall(Manager &manager)
    {
        ZIRK_TRY(checkListener(manager, index));
        ZIRK_REQUIRE(std::isfinite(weight), ZIRK_ERR_BAD_FLOAT);
        ZIRK_ASSERT(weight >= 0.0f && weight <= 1.0f, ZIRK_ERR_BAD_ARGUMENT);
        manager.mListeners[index].weight = weight;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Manager &manager)
    {
        PlaybackListener &listener = manager.mPlayback->mListeners[index];
        listener.weight = weight;
        listener.hasChanged = true;
        return ZIRK_OK;
    }
};

ZIRK_RESULT getListenerWeight(Manager &manager, int index, float &weight)
{
    ZIRK_TRY(checkListener(manager, index));
    weight = manager.mListeners[index].weight;
    return ZIRK_OK;
}

ZIRK_RESULT getNumListeners(Manager &manager, int &numListeners)
{
    numListeners = manager.mNumListeners;
    return ZIRK_OK;
}

// --- Global parameters

ZIRK_QUORIN_PARAMETER_ID publicID(const ParameterModel &model)
{
    const ParameterModel::PublicID id = model.calculatePublicID();
    return {id.data1, id.data2};
}

template <class Match> ParameterInstance *findGlobal(Manager &manager, Match match)
{
    for (ParameterInstance *parameter : manager.mPlayback->mGlobalParameters)
        if (match(parameter->parameterModel()))
            return parameter;
    return nullptr;
}

ParameterInstance *findGlobal(Manager &manager, ZIRK_QUORIN_PARAMETER_ID id)
{
    return findGlobal(manager,
                      [id](const ParameterModel &model)
                      {
                          const ZIRK_QUORIN_PARAMETER_ID own = publicID(model);
                          return own.data1 == id.data1 && own.data2 == id.data2;
                      });
}

ParameterInstance *findGlobal(Manager &manager, const char *name)
{
    constexpr const char kPath[] = "parameter:";
    ZIRK_GUID id;
    if (strncasecmp(name, kPath, sizeof(kPath) - 1) != 0)
        return findGlobal(manager,
                          [name](const ParameterModel &model) { return !strcasecmp(model.mName.text(), name); });
    if (manager.lookupID(name, &id) != ZIRK_OK)
        return nullptr;
    return findGlobal(manager, [&id](const ParameterModel &model) { return model.mID == id; });
}

// The models belong to the registry; the host's value is the API side's.
ParameterModel &modelOf(const ParameterInstance &parameter)
{
    return const_cast<ParameterModel &>(parameter.parameterModel());
}

template <class Key> ZIRK_RESULT getParameter(Manager &manager, Key key, float *value, float *finalValue)
{
    const ParameterInstance *parameter = findGlobal(manager, key);
    ZIRK_REQUIRE(parameter, ZIRK_ERR_NOT_FOUND);
    if (value)
        *value = parameter->parameterModel().isBuiltInKind() ? parameter->value() : modelOf(*parameter).apiValue();
    if (finalValue)
        *finalValue = parameter->effectiveValue();
    return ZIRK_OK;
}

struct GlobalParameters
{
    using Owner = Manager;
    using ID = ZIRK_QUORIN_PARAMETER_ID;

    static uint32_t handleOf(const Manager &manager) { return manager.handle(); }
    static ZIRK_RESULT find(Manager &manager, const char *name, ID *id)
    {
        const ParameterInstance *parameter = findGlobal(manager, name);
        ZIRK_REQUIRE(parameter, ZIRK_ERR_NOT_FOUND);
        *id = publicID(parameter->parameterModel());
        return ZIRK_OK;
    }
    static ZIRK_RESULT getLabelValue(Manager &manager, ID id, const char *label, float *value)
    {
        const ParameterInstance *parameter = findGlobal(manager, id);
        return parameter ? parameter->parameterModel().getLabelIndex(label, value) : ZIRK_ERR_NOT_FOUND;
    }
    static ZIRK_RESULT check(Manager &manager, ID id, float value)
    {
        ZIRK_REQUIRE(std::isfinite(value), ZIRK_ERR_BAD_FLOAT);
        const ParameterInstance *parameter = findGlobal(manager, id);
        ZIRK_REQUIRE(parameter, ZIRK_ERR_NOT_FOUND);
        if (!parameter->parameterModel().isReadOnly(false))
            return ZIRK_OK;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommand_system_setParameterByID", "executeShadow",
                 "Parameter '%s' is readonly\n", parameter->parameterModel().mName.text());
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    static ZIRK_RESULT store(Manager &manager, ID id, float &value)
    {
        ZIRK_TRY(check(manager, id, value));
        ParameterModel &model = modelOf(*findGlobal(manager, id));
        model.mAPIValue = value = model.clampValue(value);
        return ZIRK_OK;
    }
    static ZIRK_RESULT setPlaying(Manager &manager, ID id, float value, bool ignoreSeekSpeed)
    {
        ParameterInstance *parameter = findGlobal(manager, id);
        return parameter ? parameter->setValue(ignoreSeekSpeed, value) : ZIRK_OK;
    }
};
using SetByID = SetParameterByID<"System::setParameterByID", GlobalParameters>;
using SetByIDWithLabel = SetParameterByIDWithLabel<"System::setParameterByIDWithLabel", GlobalParameters>;
using SetByIDs = SetParametersByIDs<"System::setParametersByIDs", GlobalParameters>;
using SetByName = SetParameterByName<"System::setParameterByName", GlobalParameters>;
using SetByNameWithLabel = SetParameterByNameWithLabel<"System::setParameterByNameWithLabel", GlobalParameters>;

ZIRK_RESULT describe(const ParameterInstance *parameter, ZIRK_QUORIN_PARAMETER_DESCRIPTION &description)
{
    ZIRK_REQUIRE(parameter, ZIRK_ERR_NOT_FOUND);
    return describeParameter(parameter->parameterModel(), publicID(parameter->parameterModel()), true, description);
}

template <class Key>
ZIRK_RESULT getParameterDescription(Manager &manager, Key key, ZIRK_QUORIN_PARAMETER_DESCRIPTION &parameter)
{
    return describe(findGlobal(manager, key), parameter);
}

struct GetParameterDescriptionCount : Command<"System::getParameterDescriptionCount">
{
    int count;
};
struct GetParameterDescriptionList : Command<"System::getParameterDescriptionList">
{
    int capacity;
    int count;
};

ZIRK_RESULT getParameterDescriptionCount(Manager &manager, int &count)
{
    count = manager.mPlayback->mGlobalParameters.count();
    return record<GetParameterDescriptionCount>(manager.handle(), count);
}

ZIRK_RESULT getParameterDescriptionList(Manager &manager, ZIRK_QUORIN_PARAMETER_DESCRIPTION *array, int capacity,
                                        int &count)
{
    ZIRK_ASSERT(array, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(capacity > 0, ZIRK_ERR_BAD_ARGUMENT);
    for (const ParameterInstance *parameter : manager.mPlayback->mGlobalParameters)
        if (count < capacity)
            ZIRK_TRY(describe(parameter, array[count++]));
    return record<GetParameterDescriptionList>(manager.handle(), capacity, count);
}

template <class Key>
ZIRK_RESULT getParameterLabel(Manager &manager, Key key, int labelIndex, char *label, int size, int *retrieved)
{
    ZIRK_ASSERT_TEXT(label || size == 0, "label != 0 || size == 0", ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(size >= 0, ZIRK_ERR_BAD_ARGUMENT);
    const ParameterInstance *parameter = findGlobal(manager, key);
    ZIRK_REQUIRE(parameter, ZIRK_ERR_NOT_FOUND);
    return parameter->parameterModel().getLabel(labelIndex, label, size, retrieved);
}

using ByID = ZIRK_QUORIN_PARAMETER_ID;
using ByName = const char *;

// --- Plugins

struct RegisterPlugin : Command<"System::registerPlugin">
{
    static constexpr bool kIsReplayable = false;
    ZIRK_DSP_DESCRIPTION description;

    auto arguments() { return std::tuple<>(); }
    ZIRK_RESULT onUpdate(Manager &manager) { return manager.registerPlugin(description); }
};

ZIRK_RESULT registerPlugin(Manager &manager, const ZIRK_DSP_DESCRIPTION &description)
{
    Queued<RegisterPlugin> command(manager.handle());
    command.fields.description = description;
    return runCommand(command);
}

struct UnregisterPlugin : Command<"System::unregisterPlugin">
{
    Text<128> name;

    ZIRK_RESULT onUpdate(Manager &manager) { return manager.unregisterPlugin(name); }
};

// --- Life

ZIRK_RESULT getCoreSystem(Manager &manager, ZIRK::System *&system)
{
    system = manager.mSystem;
    return ZIRK_OK;
}

ZIRK_RESULT initialize(Manager &manager, int maxChannels, ZIRK_QUORIN_INITFLAGS flags, ZIRK_INITFLAGS engineFlags,
                       void *extraDriverData)
{
    ZIRK_TRY(manager.init(maxChannels, flags, engineFlags, extraDriverData));
    const AsyncManager::HostScope lock(*manager.mAsyncManager);
    manager.mPlayback->mHostSide = make<HostSide>(manager);
    return ZIRK_OK;
}

// Banks go while the runtime still works, so that the host's callbacks may call it.
ZIRK_RESULT release(Manager &manager)
{
    if (manager.isInitialized())
    {
        ZIRK_REQUIRE(manager.mAsyncManager->mayWait(), ZIRK_ERR_WRONG_THREAD);
        if (const ZIRK_RESULT result = objectOf<Quorin::System>(manager.handle())->stopCommandCapture())
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "system_release",
                     "Failed to call stopRecordCommands during system release (Error code %d)\n", int(result));
        manager.mAsyncManager->removeSources();
        if (const ZIRK_RESULT result = unloadAllBanks(manager.handle()))
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "system_release",
                     "Failed to call unloadAll during system release (Error code %d)\n", int(result));
        if (const ZIRK_RESULT result = manager.mAsyncManager->flush(false))
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "system_release",
                     "Failed to call flushCommands during system release (Error code %d)\n", int(result));
    }
    return manager.release();
}

ZIRK_RESULT update(Manager &manager)
{
    ZIRK_REQUIRE(manager.isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    return manager.mAsyncManager->update();
}

struct FlushCommands : Command<"System::flushCommands">
{
};
struct FlushSampleLoading : Command<"System::flushSampleLoading">
{
};

template <class Flush> ZIRK_RESULT flush(Manager &manager)
{
    ZIRK_REQUIRE(manager.isInitialized(), ZIRK_ERR_RUNTIME_NOT_READY);
    ZIRK_REQUIRE(manager.mAsyncManager->mayWait(), ZIRK_ERR_WRONG_THREAD);
    APILockScope lock;
    ZIRK_TRY(lock.enterLock(manager));
    ZIRK_TRY(record<Flush>(manager.handle())); // before it, so that a capture that ends now has it
    lock.leaveLock();
    return manager.mAsyncManager->flush(std::is_same_v<Flush, FlushSampleLoading>);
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

void printInitialState(Manager &manager, AsyncCommandPrinter &printer)
{
    printer.startFrame(true);
    printer.printComment("# Printing initial instance state\n");
    manager.eachBank([&](const ShadowBank &bank) { printState(printer, bank); });
    if (manager.mNumListeners != 1)
        print<SetNumListeners>(printer, manager.handle(), manager.mNumListeners);
    for (int i = 0; i < manager.mNumListeners; ++i)
    {
        const Manager::ShadowListener &listener = manager.mListeners[i];
        const ZIRK_VECTOR &ears = listener.attenuationPosition, &position = listener.attributes.position;
        const bool isElsewhere = std::memcmp(&ears, &position, sizeof(ears)) != 0;
        print<SetListenerAttributes>(printer, manager.handle(), i, listener.attributes, ears, isElsewhere);
    }
    for (const ParameterInstance *parameter : manager.mPlayback->mGlobalParameters)
    {
        const ParameterModel &model = parameter->parameterModel();
        if (!model.isReadOnly(false) && model.apiValue() != model.defaultValue())
            print<SetByName>(printer, manager.handle(), model.mName.text(), model.apiValue(), false);
    }
    manager.mModels.each<EventModel>(
        [&](const EventModel &event)
        {
            if (event.mAPIData->mShadow)
                printInstances(printer, static_cast<const ShadowEventDescription &>(*event.mAPIData->mShadow));
        });
    printer.printComment("# Finished printing initial instance state\n");
    printer.finishFrame();
}

ZIRK_RESULT Quorin::System::create(System **system, unsigned int headerversion)
{
    constexpr unsigned int kOldest = 0x00020300, kNewest = 0x000203FF;
    ZIRK_ASSERT(system, ZIRK_ERR_BAD_ARGUMENT);
    *system = nullptr;
    if (headerversion < kOldest || headerversion > kNewest)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "system_create",
                 "Version mismatch. Header version = %x.%02x.%02x. Current version = %x.%02x.%02x. Oldest supported "
                 "version = %x.%02x.%02x. Newest supported version = %x.%02x.%02x.\n",
                 VERSION_PARTS(headerversion), VERSION_PARTS(ZIRK_VERSION), VERSION_PARTS(kOldest),
                 VERSION_PARTS(kNewest));
        return ZIRK_ERR_VERSION_MISMATCH;
    }
    Manager *manager;
    ZIRK_TRY(Manager::create(&manager));
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, nullptr, "system_create",
             "Header version = %x.%02x.%02x. Current version = %x.%02x.%02x.\n", VERSION_PARTS(headerversion),
             VERSION_PARTS(ZIRK_VERSION));
    *system = objectOf<System>(manager->handle());
    return ZIRK_OK;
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
    return CALL_UNLOCKED(flush<FlushCommands>);
}
ZIRK_RESULT Quorin::System::flushSampleLoading()
{
    return CALL_UNLOCKED(flush<FlushSampleLoading>);
}
ZIRK_RESULT Quorin::System::getCoreSystem(ZIRK::System **coresystem)
{
    return CALL_UNLOCKED(::getCoreSystem, coresystem);
}
bool Quorin::System::isValid() const
{
    return isAlive<Manager>(this);
}
ZIRK_RESULT Quorin::System::setAdvancedSettings(ZIRK_QUORIN_ADVANCEDSETTINGS *settings)
{
    const ZIRK_QUORIN_ADVANCEDSETTINGS *given = settings;
    return callUnlocked<&Manager::setAdvancedSettings>(HOST_CALL(settings), given);
}
ZIRK_RESULT Quorin::System::getAdvancedSettings(ZIRK_QUORIN_ADVANCEDSETTINGS *settings)
{
    return CALL_UNLOCKED(&Manager::getAdvancedSettings, settings);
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

ZIRK_RESULT Quorin::System::getEvent(const char *path, EventDescription **event)
{
    return CALL((findByPath<GetEvent, EventDescription>), path, event);
}
ZIRK_RESULT Quorin::System::getBus(const char *path, Bus **bus)
{
    return CALL((findByPath<GetBus, Bus>), path, bus);
}
ZIRK_RESULT Quorin::System::getVCA(const char *path, VCA **vca)
{
    return CALL((findByPath<GetVCA, VCA>), path, vca);
}
ZIRK_RESULT Quorin::System::getBank(const char *path, Bank **bank)
{
    return CALL((findByPath<GetBank, Bank>), path, bank);
}
ZIRK_RESULT Quorin::System::getEventByID(const ZIRK_GUID *id, EventDescription **event)
{
    return CALL(GetEventByID, id, event);
}
ZIRK_RESULT Quorin::System::getBusByID(const ZIRK_GUID *id, Bus **bus)
{
    return CALL(GetBusByID, id, bus);
}
ZIRK_RESULT Quorin::System::getVCAByID(const ZIRK_GUID *id, VCA **vca)
{
    return CALL(GetVCAByID, id, vca);
}
ZIRK_RESULT Quorin::System::getBankByID(const ZIRK_GUID *id, Bank **bank)
{
    return CALL(GetBankByID, id, bank);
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

ZIRK_RESULT Quorin::System::getParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalvalue)
{
    return CALL(getParameter<ByID>, id, value, finalvalue);
}
ZIRK_RESULT Quorin::System::setParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float value, bool ignoreseekspeed)
{
    return CALL(SetByID, id, value, ignoreseekspeed);
}
ZIRK_RESULT Quorin::System::setParameterByIDWithLabel(ZIRK_QUORIN_PARAMETER_ID id, const char *label,
                                                      bool ignoreseekspeed)
{
    return CALL(SetByIDWithLabel, id, label, ignoreseekspeed);
}
ZIRK_RESULT Quorin::System::setParametersByIDs(const ZIRK_QUORIN_PARAMETER_ID *ids, float *values, int count,
                                               bool ignoreseekspeed)
{
    const float *given = values;
    return call<SetByIDs::set>(HOST_CALL(ids, values, count, ignoreseekspeed), ids, given, count, ignoreseekspeed);
}
ZIRK_RESULT Quorin::System::getParameterByName(const char *name, float *value, float *finalvalue)
{
    return CALL(getParameter<ByName>, name, value, finalvalue);
}
ZIRK_RESULT Quorin::System::setParameterByName(const char *name, float value, bool ignoreseekspeed)
{
    return CALL(SetByName, name, value, ignoreseekspeed);
}
ZIRK_RESULT Quorin::System::setParameterByNameWithLabel(const char *name, const char *label, bool ignoreseekspeed)
{
    return CALL(SetByNameWithLabel, name, label, ignoreseekspeed);
}
ZIRK_RESULT Quorin::System::getParameterDescriptionByName(const char *name,
                                                          ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter)
{
    return CALL(getParameterDescription<ByName>, name, parameter);
}
ZIRK_RESULT Quorin::System::getParameterDescriptionByID(ZIRK_QUORIN_PARAMETER_ID id,
                                                        ZIRK_QUORIN_PARAMETER_DESCRIPTION *parameter)
{
    return CALL(getParameterDescription<ByID>, id, parameter);
}
ZIRK_RESULT Quorin::System::getParameterDescriptionCount(int *count)
{
    return CALL(::getParameterDescriptionCount, count);
}
ZIRK_RESULT Quorin::System::getParameterDescriptionList(ZIRK_QUORIN_PARAMETER_DESCRIPTION *array, int capacity,
                                                        int *count)
{
    return CALL(::getParameterDescriptionList, array, capacity, count);
}
ZIRK_RESULT Quorin::System::getParameterLabelByName(const char *name, int labelindex, char *label, int size,
                                                    int *retrieved)
{
    return CALL(getParameterLabel<ByName>, name, labelindex, label, size, retrieved);
}
ZIRK_RESULT Quorin::System::getParameterLabelByID(ZIRK_QUORIN_PARAMETER_ID id, int labelindex, char *label, int size,
                                                  int *retrieved)
{
    return CALL(getParameterLabel<ByID>, id, labelindex, label, size, retrieved);
}

ZIRK_RESULT Quorin::System::setNumListeners(int numlisteners)
{
    return CALL(SetNumListeners, numlisteners);
}
ZIRK_RESULT Quorin::System::getNumListeners(int *numlisteners)
{
    return CALL(::getNumListeners, numlisteners);
}
ZIRK_RESULT Quorin::System::setListenerAttributes(int index, const ZIRK_3D_ATTRIBUTES *attributes,
                                                  const ZIRK_VECTOR *attenuationposition)
{
    return CALL(::setListenerAttributes, index, attributes, attenuationposition);
}
ZIRK_RESULT Quorin::System::getListenerAttributes(int index, ZIRK_3D_ATTRIBUTES *attributes,
                                                  ZIRK_VECTOR *attenuationposition)
{
    return CALL(::getListenerAttributes, index, attributes, attenuationposition);
}
ZIRK_RESULT Quorin::System::setListenerWeight(int index, float weight)
{
    return CALL(SetListenerWeight, index, weight);
}
ZIRK_RESULT Quorin::System::getListenerWeight(int index, float *weight)
{
    return CALL(::getListenerWeight, index, weight);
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
