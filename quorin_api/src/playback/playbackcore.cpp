#include "playback/playbackcore.h"
#include "core/systemcore.h"
#include "core/threadsafe.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "playback/instancefactory.h"
#include "playback/modulator.h"
#include "playback/snapshot.h"
#include "playback/vca.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"

#include <optional>

PlaybackCore::PlaybackCore() = default;
PlaybackCore::~PlaybackCore() = default;

float PlaybackCore::random(float minimum, float maximum)
{
    if (!ZIRK_CHECK(minimum <= maximum))
        return 0;
    // The largest float below 1 is the limit, because the conversion to float can round up to 1.
    const float fraction = std::min(float(mRandom() & 0x7FFFFFFF) * 0x1p-31f, 0x1.fffffep-1f);
    return std::fma(fraction, maximum - minimum, minimum);
}

// --- Buses.

ZIRK_RESULT PlaybackCore::acquireBusInstance(const ZIRK_GUID &bus, PlayingEvent *event, BusInstance **instance)
{
    *instance = event ? mBuses.get({bus, event->serial()}) : nullptr;
    if (*instance)
        return ZIRK_OK;
    if (BusInstance *shared = findSharedBus(bus))
    {
        ++shared->mReferences;
        if (mReleasedBuses.contains(shared))
            mReleasedBuses.remove(shared);
        *instance = shared;
        return ZIRK_OK;
    }

    // In a damaged bank, an input bus of the mixer can have the same ID as a track. So for an event, only the types of
    // buses that can be tracks are searched.
    constexpr TypeSet kTracks = {ModelType::GroupBus, ModelType::ReturnBus, ModelType::MasterBus,
                                 ModelType::OutputPort};
    BusModel *model = modelAs<BusModel>(mLookup->find(event ? kTracks : BusModel::kTypes, bus));
    if (!model)
    {
        ModelRegistry::reportMissing(BusModel::kName, bus);
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "BusInstanceFactory", "create",
                 "Bus not found, this could indicate the requested asset depends on a bus inside a bank which is not "
                 "currently loaded.\n");
    }
    ZIRK_ASSERT_TEXT(model, "busModel", ZIRK_ERR_NOT_FOUND);
    ZIRK_ASSERT_TEXT(event || model->isGlobal(), "parentEvent != nullptr", ZIRK_ERR_INTERNAL_FAULT);
    Owned<BusInstance> created = make<BusInstance>(*this, *model, event);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    const BusKey key = {bus, created->eventSerial()};
    ZIRK_TRY(mBuses.insert(key, created.get())); // before init, because the bus's effects can search for this bus
    ZIRK_RESULT result;
    {
        // Memory tracking counts the memory of a mixer bus for the bus itself, not for the event that has caused its
        // creation.
        std::optional<MemoryTracking::ThreadOwnerScope> ownerScope;
        if (model->isGlobal())
        {
            MemoryTracking::setAllocationOwner(created.get(), uintptr_t(created.get()));
            ownerScope.emplace(created.get());
        }
        result = created->init();
    }
    if (result != ZIRK_OK)
        mBuses.find(key).removeAndAdvance();
    ZIRK_TRY(result);
    auto &list = model->getBusType() == BusType::Input ? mInputBuses : model->isGlobal() ? mGlobalBuses : mEventBuses;
    ZIRK_TRY(list.pushBack(created.get()));
    if (created->event())
        ZIRK_TRY(event->ownBuses().pushBack(created.get()));
    *instance = created.release();
    return ZIRK_OK;
}

void PlaybackCore::destroyBusInstance(BusInstance *instance)
{
    if (auto entry = mBuses.find({instance->busModel().mID, instance->eventSerial()}); entry.isValid())
        entry.removeAndAdvance();
    if (mReleasedBuses.contains(instance))
        mReleasedBuses.remove(instance);
    if (mMasterBus == instance)
        mMasterBus = nullptr;
    PoolDelete()(instance);
}

void PlaybackCore::relinquishBusInstance(BusInstance *instance)
{
    if (instance->eventSerial() != kNoEventSerial) // a track, which is destroyed with its event
        return;
    if (--instance->mReferences > 0)
        return;
    bool isIdle = false;
    instance->isIdle(&isIdle);
    // The time of the release, for destroyIdleBuses(). 0: the bus isn't paused.
    instance->mReleaseClock = instance->isClockStopped() ? std::max<ClockTime>(mMasterClock, 1) : 0;
    if (isIdle || mReleasedBuses.pushBack(instance) != ZIRK_OK)
        destroyBusInstance(instance);
}

void PlaybackCore::destroyIdleBuses()
{
    for (int i = mReleasedBuses.count() - 1; i >= 0; --i)
    {
        if (i >= mReleasedBuses.count()) // destroying one bus may have destroyed its output, too
            continue;
        BusInstance *bus = mReleasedBuses[i];
        bool isIdle = false;
        bus->isIdle(&isIdle);
        // A bus whose clock is stopped never becomes idle. But sounds that were stopped during a pause aren't heard
        // again. So such a bus is destroyed two mixer blocks after its last reference was removed.
        const ClockTime releaseClock = bus->isClockStopped() ? bus->mReleaseClock : 0;
        if (isIdle || (releaseClock && mMasterClock > releaseClock + 2 * ClockTime(mDSPBufferLength)))
            destroyBusInstance(bus);
    }
}

ZIRK_RESULT PlaybackCore::applyPauses()
{
    if (mPendingPauses.isEmpty())
        return ZIRK_OK;
    SystemLockScope scope;
    ZIRK_TRY(scope.lockSystem(mEngine));
    // The mixer can't begin a new block before all pauses are applied.
    const SystemCrit lock(mEngine, CRIT_DSP_QUEUE);
    FirstFailure result;
    while (BusInstance *bus = mPendingPauses.first())
        result.note(bus->pauseNow(bus->isPausedItself()));
    return result;
}

void PlaybackCore::onBusUnload(const BusModel &bus)
{
    if (!bus.isInUse())
        return;
    for (auto *list : {&mInputBuses, &mGlobalBuses})
        for (BusInstance *each = list->first(); each;)
        {
            BusInstance *next = list->next(each);
            if (&each->busModel() == &bus)
            {
                onInputBusDestroy(*each);
                destroyBusInstance(each);
                next = list->first(); // destroying one bus may have destroyed others
            }
            each = next;
        }
}

void PlaybackCore::onEffectUnload(const EffectModel &effect)
{
    if (!effect.isInUse())
        return;
    for (auto *list : {&mInputBuses, &mGlobalBuses, &mEventBuses})
        for (BusInstance *each = list->first(); each; each = list->next(each))
            each->removeEffect(effect);
}

// The tool names the model of the bus, so the call also works before the bus exists.
ZIRK_RESULT PlaybackCore::setModelMarked(const ZIRK_GUID &bus, bool muted)
{
    if (isModelMarked(bus) == muted)
        return ZIRK_OK;
    ZIRK_TRY(muted ? mMarkedModels.insert(bus, true) : mMarkedModels.remove(bus));
    FirstFailure result;
    for (auto *list : {&mInputBuses, &mGlobalBuses, &mEventBuses})
        for (BusInstance *each : *list)
            if (each->busModel().mID == bus)
                result.note(each->applyMute());
    return result;
}

// --- VCAs.

ZIRK_RESULT PlaybackCore::acquireVCAInstance(const ZIRK_GUID &vca, VCAInstance **instance)
{
    *instance = findVCA(vca);
    if (*instance)
    {
        ++(*instance)->mReferences;
        return ZIRK_OK;
    }
    VCAModel *model = mLookup->find(Ref<VCAModel>(vca));
    if (!model)
        return ZIRK_OK;
    Owned<VCAInstance> created = make<VCAInstance>(*this, *model);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(mVCAs.insert(vca, created.get()));
    const ZIRK_RESULT result = created->init();
    if (result != ZIRK_OK)
        mVCAs.find(vca).removeAndAdvance();
    ZIRK_TRY(result);
    *instance = created.release();
    return ZIRK_OK;
}

void PlaybackCore::onVCAUnload(const VCAModel &vca)
{
    VCAInstance *instance = findVCA(vca.mID);
    if (!instance || &instance->vcaModel() != &vca)
        return;
    mVCAs.find(vca.mID).removeAndAdvance();
    PoolDelete()(instance);
}

void PlaybackCore::relinquishVCAInstance(VCAInstance *instance)
{
    if (--instance->mReferences > 0)
        return;
    if (auto entry = mVCAs.find(instance->vcaModel().mID); entry.isValid())
        entry.removeAndAdvance();
    PoolDelete()(instance);
}
