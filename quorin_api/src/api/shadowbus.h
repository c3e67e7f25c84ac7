// The host's view of the mixer's buses and VCAs. It exists as long as the model, whether anything plays or not.
#pragma once
#include "api/call.h"
#include "playback/bus.h"
#include "playback/vca.h"

class ShadowBus final : public BusShadow, public Handled<Kind::Bus>
{
public:
    // Returns the view of a bus, and creates it on the first request.
    static ZIRK_RESULT get(Manager &manager, BusModel &bus, ShadowBus **shadow);
    ShadowBus(Manager &manager, BusModel &bus) : mManager(manager), mBus(bus) {}
    ~ShadowBus() override { mManager.mHandles.remove(*this); }

    Manager &manager() const { return mManager; }
    BusModel &bus() const { return mBus; }
    BusInstance *playingInstance() const { return mManager.mPlayback->findSharedBus(mBus.mID); } // in a pass only

    void setInheritedMute(bool muted) override { mInheritedMute = muted; }
    void setInheritedPaused(bool paused) override { mInheritedPaused = paused; }

    ZIRK_RESULT getID(ZIRK_GUID &id);
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);
    ZIRK_RESULT getVolume(float *volume, float *finalVolume);
    ZIRK_RESULT getPaused(bool &paused);
    ZIRK_RESULT getMute(bool &mute);
    ZIRK_RESULT getPortIndex(uint64_t &index);
    ZIRK_RESULT getChannelGroup(ZIRK::ChannelGroup *&group);
    ZIRK_RESULT getCPUUsage(unsigned int &exclusive, unsigned int &inclusive);
    ZIRK_RESULT getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE &usage);

    // Set by the host.
    float mVolume = 1;
    bool mIsPaused = false;
    bool mIsMuted = false;
    bool mIsLocked = false;
    uint64_t mPortIndex = UINT64_MAX;
    bool mIsLockApplied = false; // for the update thread, which follows mIsLocked

private:
    Manager &mManager;
    BusModel &mBus;
    Relaxed<bool> mInheritedMute = false, mInheritedPaused = false;
};

class ShadowVCA final : public VCAShadow, public Handled<Kind::VCA>
{
public:
    static ZIRK_RESULT get(Manager &manager, VCAModel &vca, ShadowVCA **shadow);
    ShadowVCA(Manager &manager, VCAModel &vca) : mManager(manager), mVCA(vca) {}
    ~ShadowVCA() override { mManager.mHandles.remove(*this); }

    VCAModel &vca() const { return mVCA; }
    VCAInstance *playingInstance() const { return mManager.mPlayback->findVCA(mVCA.mID); } // in a pass only

    ZIRK_RESULT getID(ZIRK_GUID &id);
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);
    ZIRK_RESULT getVolume(float *volume, float *finalVolume);

    float mVolume = 1;

private:
    Manager &mManager;
    VCAModel &mVCA;
};
