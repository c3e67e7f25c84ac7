// The shadows of buses and VCAs. A shadow is a copy for the host's threads: its getters return what the host has set,
// even before the next update pass applies the new value. A shadow exists from the host's first request for the bus or
// VCA until the model is unloaded, whether sound plays or not.
#pragma once
#include "api/shadowof.h"
#include "playback/bus.h"
#include "playback/vca.h"

class ShadowBus final : public BusShadow, public ShadowOf<Kind::Bus, BusModel>
{
public:
    // Returns the shadow of a bus. Creates the shadow on the first request.
    static ZIRK_RESULT get(Manager &manager, BusModel &bus, ShadowBus **shadow);
    using ShadowOf::ShadowOf;
    // Returns the bus of the mixer, or null if the mixer has no such bus now. Only the update pass may call this
    // function.
    BusInstance *playingInstance() const { return mManager.mPlayback->findSharedBus(mModel.mID); }

    void setInheritedMute(bool muted) override { mInheritedMute = muted; }
    void setInheritedPaused(bool paused) override { mInheritedPaused = paused; }

    ZIRK_RESULT getVolume(float *volume, float *finalVolume);
    ZIRK_RESULT getPaused(bool &paused);
    ZIRK_RESULT getMute(bool &mute);
    ZIRK_RESULT getPortIndex(uint64_t &index);
    ZIRK_RESULT getChannelGroup(ZIRK::ChannelGroup *&group);
    ZIRK_RESULT getCPUUsage(unsigned int &exclusive, unsigned int &inclusive);
    ZIRK_RESULT getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE &usage);

    // What the host has set.
    float mVolume = 1; // linear gain
    bool mIsPaused = false;
    bool mIsMuted = false;
    bool mIsLocked = false;           // the host has called lockChannelGroup
    uint64_t mPortIndex = UINT64_MAX; // UINT64_MAX until the host sets it
    bool mIsLockApplied = false;      // the value of mIsLocked that the last update pass has applied to the bus

private:
    Relaxed<bool> mInheritedMute = false, mInheritedPaused = false; // whether a bus above this one is muted or paused
};

class ShadowVCA final : public VCAShadow, public ShadowOf<Kind::VCA, VCAModel>
{
public:
    static ZIRK_RESULT get(Manager &manager, VCAModel &vca, ShadowVCA **shadow);
    using ShadowOf::ShadowOf;
    // Returns the VCA that controls playing buses, or null while there is none. Only the update pass may call this
    // function.
    VCAInstance *playingInstance() const { return mManager.mPlayback->findVCA(mModel.mID); }

    ZIRK_RESULT getVolume(float *volume, float *finalVolume);

    float mVolume = 1; // linear gain, as the host has set it
};
