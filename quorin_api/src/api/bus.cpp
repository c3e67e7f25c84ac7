// The functions of buses and VCAs that a host can call. The exported methods at the end of this file run the commands
// and getters above them, see api/call.h.
//
// shadow.model() is the model of the bus. shadow.playingInstance() is the bus in the mixer, or null while nothing plays
// through the bus.
#include "api/initialstate.h"

#include "runtime/firstfailure.h"

#include <cmath>

namespace
{
// Connects the playing bus to its new shadow: from now on, the bus writes its final volume, its channel group and its
// usage into the shadow.
struct ConnectBus : Command<"Bus::connect">
{
    static constexpr bool kIsCaptured = false; // not a call of the host: queued when the shadow is created
    ZIRK_RESULT onUpdate(ShadowBus &shadow)
    {
        shadow.model().mPlayingShadow = &shadow;
        if (BusInstance *bus = shadow.playingInstance())
            bus->updateShadow();
        return ZIRK_OK;
    }
};

struct SetVolume : Command<"Bus::setVolume">
{
    float volume;

    ZIRK_RESULT onCall(ShadowBus &shadow)
    {
        ZIRK_REQUIRE(std::isfinite(volume), ZIRK_ERR_BAD_FLOAT);
        shadow.mVolume = volume;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(ShadowBus &shadow)
    {
        shadow.model().mAPIVolume = volume;
        return shadow.playingInstance() ? shadow.playingInstance()->applyVolume() : ZIRK_OK;
    }
};

struct SetPaused : Command<"Bus::setPaused">
{
    bool paused;

    ZIRK_RESULT onCall(ShadowBus &shadow)
    {
        shadow.mIsPaused = paused;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(ShadowBus &shadow)
    {
        shadow.model().mAPIPaused = paused;
        if (shadow.playingInstance())
            shadow.playingInstance()->applyPaused();
        return ZIRK_OK;
    }
};

struct SetMute : Command<"Bus::setMute">
{
    bool mute;

    ZIRK_RESULT onCall(ShadowBus &shadow)
    {
        shadow.mIsMuted = mute;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(ShadowBus &shadow)
    {
        shadow.model().mAPIMute = mute;
        return shadow.playingInstance() ? shadow.playingInstance()->applyMute() : ZIRK_OK;
    }
};

struct SetPortIndex : Command<"Bus::setPortIndex">
{
    uint64_t index; // of the device that the port plays on, such as the speaker of a game controller

    ZIRK_RESULT onCall(ShadowBus &shadow)
    {
        if (shadow.model().getBusType() != BusType::Port)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, nullptr, "executeShadow",
                     "Attempted to setPortIndex on a bus which is not an output port\n");
            return ZIRK_ERR_NOT_SUPPORTED;
        }
        shadow.mPortIndex = index;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(ShadowBus &shadow)
    {
        if (std::exchange(shadow.model().mPortIndex, index) == index)
            return ZIRK_OK;
        return shadow.playingInstance() ? shadow.playingInstance()->attachToOutputPort() : ZIRK_OK;
    }
};

// Locks or unlocks the channel group of a bus. A locked group exists even if nothing plays through the bus. Commands
// that the host gives in a callback are executed before those that are already queued. So a command can't rely on the
// order: it applies the newest request of the host (mIsLocked), not its own.
ZIRK_RESULT applyLock(ShadowBus &shadow)
{
    const AsyncManager::EngineAndApiLockScope lock(*shadow.manager().mAsyncManager);
    if (shadow.mIsLocked == shadow.mIsLockApplied)
        return ZIRK_OK;
    PlaybackSystem &playback = *shadow.manager().mPlayback;
    shadow.mIsLockApplied = shadow.mIsLocked;
    if (!shadow.mIsLocked)
    {
        if (BusInstance *bus = shadow.playingInstance())
            playback.relinquishBusInstance(bus);
        return ZIRK_OK;
    }
    BusInstance *bus;
    // nullptr means: a bus of the mixer, not a track of an event.
    const ZIRK_RESULT result = playback.acquireBusInstance(shadow.model().mID, nullptr, &bus);
    if (result == ZIRK_OK)
        bus->updateShadow();
    else // nothing was locked, so the host needn't unlock anything
        shadow.mIsLocked = shadow.mIsLockApplied = false;
    return result;
}

struct LockChannelGroup : Command<"Bus::lockChannelGroup">
{
    static constexpr ReplayRole kRole = ReplayRole::LockChannelGroup;
    ZIRK_RESULT onCall(ShadowBus &shadow)
    {
        return std::exchange(shadow.mIsLocked, true) ? ZIRK_ERR_ALREADY_LOCKED : ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(ShadowBus &shadow) { return applyLock(shadow); }
};

struct UnlockChannelGroup : Command<"Bus::unlockChannelGroup">
{
    static constexpr ReplayRole kRole = ReplayRole::UnlockChannelGroup;
    ZIRK_RESULT onCall(ShadowBus &shadow)
    {
        return std::exchange(shadow.mIsLocked, false) ? ZIRK_OK : ZIRK_ERR_NOT_LOCKED;
    }
    ZIRK_RESULT onUpdate(ShadowBus &shadow) { return applyLock(shadow); }
};

struct StopAllEvents : Command<"Bus::stopAllEvents">
{
    uint32_t mode; // a ZIRK_QUORIN_STOP_MODE

    ZIRK_RESULT onCall(ShadowBus &) { return ZIRK_OK; } // only refuses an invalid handle
    ZIRK_RESULT onUpdate(ShadowBus &shadow)
    {
        const BusInstance *bus = shadow.playingInstance();
        if (!bus)
            return ZIRK_OK;
        LocalArray<EventInstance *, 64> events; // a copy, because callbacks may start other events
        ZIRK_TRY(shadow.manager().mPlayback->listEventsThrough(*bus, events));
        const StopMode stopMode = mode == ZIRK_QUORIN_STOP_ALLOWFADEOUT ? StopMode_AllowFadeOut : StopMode_Immediate;
        FirstFailure result;
        for (EventInstance *event : events)
            result.note(event->stop(stopMode));
        // Clears the effects of paused buses. Otherwise, the tails of the stopped events would be heard after the
        // pause.
        if (BusInstance *remaining = shadow.playingInstance()) // null if nothing else uses the bus
            result.note(remaining->resetPausedDSPs());
        return result;
    }
};

// Does the same as ConnectBus, for a VCA.
struct ConnectVCA : Command<"VCA::connect">
{
    static constexpr bool kIsCaptured = false;
    ZIRK_RESULT onUpdate(ShadowVCA &shadow)
    {
        shadow.model().mPlayingShadow = &shadow;
        if (const VCAInstance *vca = shadow.playingInstance())
            shadow.mFinalVolume = vca->getVolume();
        return ZIRK_OK;
    }
};

struct SetVCAVolume : Command<"VCA::setVolume">
{
    float volume;

    ZIRK_RESULT onCall(ShadowVCA &shadow)
    {
        ZIRK_REQUIRE(std::isfinite(volume), ZIRK_ERR_BAD_FLOAT);
        shadow.mVolume = volume;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(ShadowVCA &shadow)
    {
        shadow.model().mAPIVolume = volume;
        return shadow.playingInstance() ? shadow.playingInstance()->updateVolume() : ZIRK_OK;
    }
};

// Only records the call of the getter in a capture.
struct GetChannelGroup : Command<"Bus::getChannelGroup">
{
    const void *group;
};

// Returns the shadow of a bus or VCA. Creates the shadow on the first request. `Connect` is ConnectBus or ConnectVCA.
template <class Connect, class Shadow, class Model>
ZIRK_RESULT getShadow(Manager &manager, Model &model, Shadow **shadow)
{
    if (!model.mShadow)
    {
        Owned<Shadow> newShadow = make<Shadow>(manager, model);
        ZIRK_ASSERT_TEXT(newShadow, "_memory", ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(manager.mHandles.add(*newShadow));
        ZIRK_TRY(run<Connect>(newShadow->mHandle));
        model.mShadow = std::move(newShadow);
    }
    *shadow = static_cast<Shadow *>(model.mShadow.get());
    return ZIRK_OK;
}
} // namespace

void printState(CommandPrinter &printer, const ShadowBus &bus)
{
    if (bus.mVolume != 1)
        print<SetVolume>(printer, bus.mHandle, bus.mVolume);
    if (bus.mIsPaused)
        print<SetPaused>(printer, bus.mHandle, true);
    if (bus.mIsMuted)
        print<SetMute>(printer, bus.mHandle, true);
    if (bus.mPortIndex != UINT64_MAX)
        print<SetPortIndex>(printer, bus.mHandle, bus.mPortIndex);
}

void resetState(const ShadowBus &bus, bool isLocked)
{
    run<SetVolume>(bus.mHandle, 1.0f);
    run<SetPaused>(bus.mHandle, false);
    run<SetMute>(bus.mHandle, false);
    if (bus.mPortIndex != UINT64_MAX)
        run<SetPortIndex>(bus.mHandle, UINT64_MAX);
    if (isLocked)
        run<UnlockChannelGroup>(bus.mHandle);
}

void printState(CommandPrinter &printer, const ShadowVCA &vca)
{
    if (vca.mVolume != 1)
        print<SetVCAVolume>(printer, vca.mHandle, vca.mVolume);
}

void resetState(const ShadowVCA &vca)
{
    run<SetVCAVolume>(vca.mHandle, 1.0f);
}

ZIRK_RESULT ShadowBus::get(Manager &manager, BusModel &bus, ShadowBus **shadow)
{
    return getShadow<ConnectBus>(manager, bus, shadow);
}

ZIRK_RESULT ShadowVCA::get(Manager &manager, VCAModel &vca, ShadowVCA **shadow)
{
    return getShadow<ConnectVCA>(manager, vca, shadow);
}

ZIRK_RESULT ShadowBus::getVolume(float *volume, float *finalVolume)
{
    return writeBothResults(mVolume, mFinalVolume, volume, finalVolume);
}

ZIRK_RESULT ShadowBus::getPaused(bool &paused)
{
    paused = mIsPaused || mInheritedPaused;
    return ZIRK_OK;
}

ZIRK_RESULT ShadowBus::getMute(bool &mute)
{
    mute = mIsMuted || mInheritedMute;
    return ZIRK_OK;
}

ZIRK_RESULT ShadowBus::getPortIndex(uint64_t &index)
{
    if (mModel.getBusType() != BusType::Port)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, nullptr, "bus_getPortIndex",
                 "Attempted to getPortIndex on a bus which is not an output port\n");
        return ZIRK_ERR_NOT_SUPPORTED;
    }
    index = mPortIndex;
    return ZIRK_OK;
}

ZIRK_RESULT ShadowBus::getChannelGroup(ZIRK::ChannelGroup *&group)
{
    group = mGroup;
    return group ? addToCaptures<GetChannelGroup>(mHandle, group) : ZIRK_ERR_RESOURCE_NOT_LOADED;
}

ZIRK_RESULT ShadowBus::getCPUUsage(unsigned int &exclusive, unsigned int &inclusive)
{
    exclusive = mUsage.update;
    inclusive = mUsage.updateInclusive;
    return ZIRK_OK;
}

ZIRK_RESULT ShadowBus::getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE &usage)
{
    usage = mUsage.memory();
    return ZIRK_OK;
}

ZIRK_RESULT ShadowVCA::getVolume(float *volume, float *finalVolume)
{
    return writeBothResults(mVolume, mFinalVolume, volume, finalVolume);
}

// --- The exported methods

bool Quorin::Bus::isValid() const
{
    return isValidHandle<ShadowBus>(this);
}
ZIRK_RESULT Quorin::Bus::getID(ZIRK_GUID *id)
{
    return CALL(&ShadowBus::getID, id);
}
ZIRK_RESULT Quorin::Bus::getPath(char *path, int size, int *retrieved)
{
    return CALL(&ShadowBus::getPath, path, size, retrieved);
}
ZIRK_RESULT Quorin::Bus::setVolume(float volume)
{
    return CALL(SetVolume, volume);
}
ZIRK_RESULT Quorin::Bus::getVolume(float *volume, float *finalvolume)
{
    return CALL(&ShadowBus::getVolume, volume, finalvolume);
}
ZIRK_RESULT Quorin::Bus::setPaused(bool paused)
{
    return CALL(SetPaused, paused);
}
ZIRK_RESULT Quorin::Bus::getPaused(bool *paused)
{
    return CALL(&ShadowBus::getPaused, paused);
}
ZIRK_RESULT Quorin::Bus::setMute(bool mute)
{
    return CALL(SetMute, mute);
}
ZIRK_RESULT Quorin::Bus::getMute(bool *mute)
{
    return CALL(&ShadowBus::getMute, mute);
}
ZIRK_RESULT Quorin::Bus::stopAllEvents(ZIRK_QUORIN_STOP_MODE mode)
{
    return CALL(StopAllEvents, mode);
}
ZIRK_RESULT Quorin::Bus::setPortIndex(uint64_t index)
{
    return CALL(SetPortIndex, index);
}
ZIRK_RESULT Quorin::Bus::getPortIndex(uint64_t *index)
{
    return setIfFailed(CALL(&ShadowBus::getPortIndex, index), index, ZIRK_PORT_INDEX_NONE);
}
ZIRK_RESULT Quorin::Bus::lockChannelGroup()
{
    return CALL(LockChannelGroup);
}
ZIRK_RESULT Quorin::Bus::unlockChannelGroup()
{
    return CALL(UnlockChannelGroup);
}
ZIRK_RESULT Quorin::Bus::getChannelGroup(ZIRK::ChannelGroup **group)
{
    return CALL(&ShadowBus::getChannelGroup, group);
}
ZIRK_RESULT Quorin::Bus::getCPUUsage(unsigned int *exclusive, unsigned int *inclusive)
{
    return CALL(&ShadowBus::getCPUUsage, exclusive, inclusive);
}
ZIRK_RESULT Quorin::Bus::getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE *usage)
{
    return CALL(&ShadowBus::getMemoryUsage, usage);
}

bool Quorin::VCA::isValid() const
{
    return isValidHandle<ShadowVCA>(this);
}
ZIRK_RESULT Quorin::VCA::getID(ZIRK_GUID *id)
{
    return CALL(&ShadowVCA::getID, id);
}
ZIRK_RESULT Quorin::VCA::getPath(char *path, int size, int *retrieved)
{
    return CALL(&ShadowVCA::getPath, path, size, retrieved);
}
ZIRK_RESULT Quorin::VCA::setVolume(float volume)
{
    return CALL(SetVCAVolume, volume);
}
ZIRK_RESULT Quorin::VCA::getVolume(float *volume, float *finalvolume)
{
    return CALL(&ShadowVCA::getVolume, volume, finalvolume);
}
