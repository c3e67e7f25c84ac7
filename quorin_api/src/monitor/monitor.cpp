// The connection between a runtime and external tools, such as a profiler or an authoring tool. Collects in each update
// pass what the connected tools have requested, and sends it.
#include "manager/manager.h"
#include "manager/runtimetools.h"
#include "monitor/liveupdate.h"
#include "monitor/monitoring_builder.h"
#include "monitor/monitoring_dsp.h"
#include "monitor/monitoring_metering.h"
#include "monitor/monitoring_module.h"
#include "monitor/profile_quoringroups.h"
#include "monitor/streamprinter.h"
#include "system/systemi.h"

using namespace Monitoring;

constexpr uint32_t kStatisticsVersion = 5; // version of what the packet of putStatistics() contains

namespace
{
class Monitor final : public RuntimeTools
{
public:
    explicit Monitor(Manager &manager) : mManager(manager), mObjectList(manager), mLiveUpdate(manager, mPacketQueue) {}
    ~Monitor() override;
    ZIRK_RESULT init();
    void update() override;
    void ignoreLiveUpdates() override { mLiveUpdate.endSync(); }

private:
    void send(Subtype subtype); // sends mPayload as a packet
    void putStatistics();       // writes values such as processor time and memory to mPayload
    void updateCommandCapture();

    Manager &mManager;
    Module mPacketQueue;             // sends the packets that this class builds, to the tools that have requested them
    ProfileQuorinGroups mObjectList; // tells tools which event or bus each channel of the engine belongs to
    LiveUpdate mLiveUpdate;
    Builder mPlayingObjectsBuilder;
    MeteringBuilder mMetersBuilder;
    CaptureDSP mOutputCapture;                       // records the final mix
    const CommandPrinter *mCommandPrinter = nullptr; // owned by the AsyncManager; null while no tool wants commands
    PacketStream mPayload;                           // of the packet that is being built
    bool mIsMetering = false;                        // the level meters of the buses are switched on
    uint32_t mReportedStarts = 0;                    // how many events had started by the end of the last update()
    // How many bytes had been read when the last statistics were sent: from other files, for samples, for streams.
    int64_t mReportedFileBytes[3] = {};
};
} // namespace

ZIRK_RESULT createRuntimeTools(Manager &manager, Owned<RuntimeTools> *tools)
{
    if (!manager.mEngine->mProfile)
        return ZIRK_OK;
    Owned<Monitor> monitor = make<Monitor>(manager);
    ZIRK_REQUIRE(monitor, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(monitor->init());
    *tools = std::move(monitor);
    return ZIRK_OK;
}

ZIRK_RESULT Monitor::init()
{
    Profile *const profile = mManager.mEngine->mProfile;
    ZIRK_TRY(mPacketQueue.init(profile));
    if (mManager.mFlags & ZIRK_QUORIN_INIT_LIVE_UPDATE)
        ZIRK_TRY(mLiveUpdate.init(profile));
    return profile->isListening() ? mObjectList.init(profile) : ZIRK_OK;
}

// Closes the engine's connections to tools before the modules are destroyed: the connections call the modules.
Monitor::~Monitor()
{
    if (mCommandPrinter)
        mManager.mAsyncManager->removePrinter(mCommandPrinter);
    SystemLockScope lock;
    lock.lockSystem(mManager.mEngine);
    mManager.mEngine->mProfile->close();
}

// Builds and sends each kind of packet that a tool has requested. Failures are ignored: the tools then miss the packet
// of this update pass, and get the next one.
void Monitor::update()
{
    mLiveUpdate.update();
    if (mPacketQueue.isRequested(RuntimeStatistics))
    {
        putStatistics();
        send(RuntimeStatistics);
    }
    const uint32_t reportedStarts = std::exchange(mReportedStarts, mManager.mPlayback->mStartCounter);
    if (mPacketQueue.isRequested(PlayingObjects))
    {
        mPlayingObjectsBuilder.build(mManager, reportedStarts, mPayload);
        send(PlayingObjects);
    }
    if (mPacketQueue.isRequested(Meters))
    {
        mMetersBuilder.build(mManager, mPayload);
        send(Meters);
        mIsMetering = true;
    }
    else if (std::exchange(mIsMetering, false))
        MeteringBuilder::switchOffMeters(mManager);

    if (!mPacketQueue.isRequested(CapturedOutput))
        mOutputCapture.release();
    else if (mOutputCapture.isCreated() || mOutputCapture.create(*mManager.mSystem) == ZIRK_OK)
        mOutputCapture.send(mPacketQueue);
    updateCommandCapture();
}

// Switches the capture of the host's commands on or off, as the tools have requested. Each capture begins with the
// current state of the runtime.
void Monitor::updateCommandCapture()
{
    if (mPacketQueue.isRequested(CapturedCommands) == bool(mCommandPrinter))
        return;
    AsyncManager &asyncManager = *mManager.mAsyncManager;
    if (mCommandPrinter)
    {
        asyncManager.removePrinter(std::exchange(mCommandPrinter, nullptr));
        return;
    }
    Owned<AsyncCommandStreamPrinter> printer = make<AsyncCommandStreamPrinter>(mManager, mPacketQueue);
    const AsyncManager::EngineAndApiLockScope lock(asyncManager);
    if (!printer || lock.result() != ZIRK_OK || printer->printHeader() != ZIRK_OK)
        return;
    printInitialState(mManager, *printer);
    const CommandPrinter *const addedPrinter = printer.get();
    if (asyncManager.addPrinter(std::move(printer)) == ZIRK_OK)
        mCommandPrinter = addedPrinter;
}

void Monitor::send(Subtype subtype)
{
    const ZIRK_RESULT result =
        mPacketQueue.addData(mPayload.toPacket(ZIRK_PROFILE_DATATYPE_MONITORING, subtype, kPacketVersion));
    if (result != ZIRK_OK)
        trace(result, __FILE__, __LINE__);
    mPayload.clear();
}

static int32_t microseconds(double seconds)
{
    return int32_t(seconds * 1e6);
}

void Monitor::putStatistics()
{
    const PlaybackSystem &playback = *mManager.mPlayback;
    const Listeners &listeners = playback.mListeners;
    mPayload.put(kStatisticsVersion, playback.mRate.toTicks(playback.mMasterClock), uint8_t(listeners.count()));
    for (int i = 0; i < listeners.count(); ++i)
        mPayload.put(listeners[i].attributes);
    mPayload.putCompact(playback.mRightHanded);
    mPayload.put(MemPool::global().currentBytes());
    mPayload.putCompactSigned(microseconds(double(mManager.mEngine->mDSPBlockSize) / playback.mRate.hz));
    ZIRK_QUORIN_ADVANCEDSETTINGS settings = {.cbsize = sizeof settings};
    mManager.getAdvancedSettings(&settings);
    mPayload.putCompactSigned(settings.quorinupdateperiod * 1000);

    ZIRK_CPU_USAGE cpu = {};
    float updatePassUsage = 0; // in percent
    mManager.mSystem->getCPUUsage(&cpu);
    mManager.mAsyncManager->getCPUUsage(&updatePassUsage);
    mPayload.put(cpu.dsp, cpu.stream, cpu.geometry, cpu.convolution1, cpu.convolution2, cpu.update, updatePassUsage);

    int64_t samples, streams, others;
    mManager.mSystem->getFileUsage(&samples, &streams, &others);
    const int64_t bytesRead[] = {others, samples, streams};
    for (int i = 0; i < 3; ++i)
        mPayload.put(uint64_t(bytesRead[i] - std::exchange(mReportedFileBytes[i], bytesRead[i])));
    const ZIRK_QUORIN_MEMORY_USAGE memory = mManager.memoryUsage();
    mPayload.put(uint32_t(memory.exclusive), uint32_t(memory.inclusive), uint32_t(memory.sampledata));
}
