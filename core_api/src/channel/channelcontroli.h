// What channels and channel groups share: a chain of units through which the signal runs on its way to the parent
// group, levels, fades, delays, and a position in the 3D world.
//
// setDelay gives a channel or group a start and an end on the parent's clock. The time between them is called the delay
// window.
//
// All methods run under the system's API lock, unless they say otherwise. They change the mixer's graph by queued
// commands.
#pragma once
#include "channel/occlusion.h"
#include "core/systemcore.h"
#include "dsp/mixmatrix.h"
#include "runtime/live_objects.h"
#include "sound/mode.h"

#include <algorithm>
#include <cmath>
#include <limits>

class ChannelGroupI;
class DSPConnectionI;
class DSPFader;
class DSPI;
class SystemLockScope;

template <class... Floats> bool areFinite(Floats... values)
{
    return (std::isfinite(values) && ...);
}

// Limits a product of levels to the range of a float. The host may only set finite levels, but their product can be
// larger.
inline float finiteLevel(double product)
{
    constexpr double kMax = std::numeric_limits<float>::max();
    return float(std::clamp(product, -kMax, kMax));
}

// Bits of ChannelControlI::mFlags.
enum ControlFlag : uint32_t
{
    kControlPaused = 0x1,
    kControlMuted = 0x2,
    kControl3DChanged = 0x4,         // distance, cone and doppler must be computed again
    kControlNoRamp = 0x20,           // the host has switched off volume ramps: levels jump
    kControlFirst3DUpdate = 0x20000, // set during the 3D update of a start or unpause: levels jump instead of ramping
    // The host sets the strength of the distance filter; the distance has no effect.
    kControlCustomDistanceFilter = 0x40000,
    kControlAudibilityChanged = 0x400000, // audibility must be computed again

    kGroupPaused = 0x10,        // the group or one above it is paused
    kGroupAlwaysUpdate = 0x40,  // the group contains return units, which need the group's audibility in each update
    kGroupQueuedAgain = 0x80,   // queueForUpdate() was called: the group stays on the update list for one more update
    kGroupSuspended = 0x100,    // the group or one above it has a stopped clock, or is outside its delay window
    kGroupClockStopped = 0x200, // set by ChannelGroupI::setClockStopped

    kChannelStarting = 0x10000,            // from playSound or playDSP to the first unpause
    kChannelMadeReal = 0x80000,            // the virtual voice has become real in this update, and fades in
    kChannelUsesReserve = 0x100000,        // may take one of the source units that the pool keeps in reserve
    kChannelOutsideDelayWindow = 0x200000, // was outside its delay window when its importance was last computed
    kChannelIsNew = 0x800000               // from playSound or playDSP to the end of the next update
};

// The 3D settings of a channel or group, and the gains that its last 3D update computed.
struct Spatial
{
    ZIRK_VECTOR mPosition = {0, 0, 0};
    ZIRK_VECTOR mVelocity = {0, 0, 0}; // units per second
    float mDistance = 0;               // distance from the nearest listener
    float mMinDistance = 1;
    float mMaxDistance = 10000;
    float mConeInsideAngle = 360; // degrees, the full angle
    float mConeOutsideAngle = 360;
    float mConeOutsideVolume = 1;
    ZIRK_VECTOR mConeOrientation = {0, 0, 1};
    float mRolloffGain = 1;
    float mConeGain = 1;
    float mDopplerFactor = 1;

    Occlusion mOcclusion; // set by the host
    // True if the host set mOcclusion in 3D mode: then mOcclusion has no effect in 2D mode. For groups, the host may
    // also set the occlusion in 2D mode.
    bool mIsOcclusionSetIn3D = false;
    Occlusion mGeometryOcclusion;       // occlusion by the walls of geometry objects, as heard now
    Occlusion mGeometryOcclusionTarget; // value towards which mGeometryOcclusion moves
    Occlusion mGeometryOcclusionSpeed;  // change of mGeometryOcclusion per millisecond

    ZIRK_VECTOR *mRolloffPoints = nullptr; // custom rolloff, in the host's memory: x is a distance, y a volume
    int mNumRolloffPoints = 0;
    float mSpread = 0;  // the angle, in degrees, over which the channels of the source are spread
    float m3DLevel = 1; // 0: plays like a 2D sound; 1: fully panned and attenuated in 3D
    // Size of the panning matrix that was last sent to the mixer. mPannedInputs is 0 when the matrix must be computed
    // again.
    int mPannedInputs = 0;
    int mPannedOutputs = 0;
    float mDopplerLevel = 1;             // set by the host; 0: no doppler effect, 1: the normal effect
    float mDistanceFilterLevel = 1;      // set by the host; used if kControlCustomDistanceFilter is set
    float mDistanceFilterCenterFreq = 0; // Hz
};

class ChannelControlI : public Spatial
{
public:
    virtual ~ChannelControlI() = default;
    ChannelControlI(const ChannelControlI &) = delete;
    ChannelControlI &operator=(const ChannelControlI &) = delete;

    // Finds the channel or group that a handle stands for. Handles of channels are odd numbers, and handles of groups
    // are even. If `scope` isn't null, it takes the system's API lock, and holds the lock as long as `scope` exists.
    static ZIRK_RESULT validate(const void *handle, ChannelControlI **control, SystemLockScope *scope);

    virtual ZIRK_CHANNELCONTROL_TYPE controlType() const { return ZIRK_CHANNELCONTROL_CHANNEL; }
    virtual ZIRK_RESULT stop() = 0;
    virtual ZIRK_RESULT setPaused(bool paused) = 0;
    ZIRK_RESULT getPaused(bool &paused);

    // If `force` is true, overall gain and audibility are updated even when the volume did not change.
    virtual ZIRK_RESULT setVolume(bool force, float volume) = 0;
    ZIRK_RESULT setVolumeRamp(bool ramp);
    ZIRK_RESULT getVolumeRamp(bool *ramp);
    virtual ZIRK_RESULT getAudibility(float *audibility) = 0;
    virtual ZIRK_RESULT setPitch(float pitch) = 0;
    ZIRK_RESULT setMute(bool mute);
    ZIRK_RESULT getMute(bool &mute);
    virtual ZIRK_RESULT setReverbProperties(int instance, float wet) = 0;
    ZIRK_RESULT getReverbProperties(int instance, float &wet);
    // Connects or disconnects one reverb instance, and sets the level of the send.
    virtual ZIRK_RESULT updateReverbConnection(int instance) { return setReverbWet(instance, mReverbWet[instance]); }
    virtual ZIRK_RESULT setLowPassGain(float gain);
    virtual ZIRK_RESULT getLowPassGain(float *gain);
    virtual ZIRK_RESULT setMode(unsigned int mode) = 0;
    virtual ZIRK_RESULT getMode(unsigned int &mode) = 0;
    virtual ZIRK_RESULT setCallback(ZIRK_CHANNELCONTROL_CALLBACK callback);
    virtual ZIRK_RESULT isPlaying(bool &playing) = 0;

    ZIRK_RESULT setPan(float pan);
    virtual ZIRK_RESULT setMixLevelsOutput(float frontLeft, float frontRight, float center, float lfe,
                                           float surroundLeft, float surroundRight, float backLeft,
                                           float backRight) = 0;
    virtual ZIRK_RESULT setMixLevelsInput(float *levels, int count);
    // If `store` is true, the matrix becomes the host's matrix of this channel or group. If it is false, the mixer uses
    // the matrix only until the stored matrix is sent again. `rowStride` is the distance between two rows in memory, in
    // floats; 0: inChannels.
    virtual ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels, int rowStride, bool store) = 0;
    ZIRK_RESULT getMixMatrix(float *matrix, int *outChannels, int *inChannels, int rowStride);

    // Clocks are in samples with 20 fractional bits. getDSPClock may be called on any thread, also inside a mixer
    // block.
    virtual ZIRK_RESULT getDSPClock(uint64_t *clock, uint64_t *parentClock) = 0;
    ZIRK_RESULT setDelay(uint64_t start, uint64_t end, bool stopChannels);
    ZIRK_RESULT getDelay(uint64_t *start, uint64_t *end, bool *stopChannels);
    ZIRK_RESULT addFadePoint(uint64_t clock, float volume);
    ZIRK_RESULT setFadePointRamp(uint64_t clock, float volume);
    ZIRK_RESULT removeFadePoints(uint64_t start, uint64_t end);
    ZIRK_RESULT getFadePoints(unsigned int *count, uint64_t *clocks, float *volumes);

    virtual ZIRK_RESULT addDSP(int index, DSPI *dsp);
    // If `dsp` is null, removes all units except the fader.
    ZIRK_RESULT removeDSP(DSPI *dsp);
    ZIRK_RESULT getDSP(int index, DSPI *&dsp);
    ZIRK_RESULT getNumDSPs(int &count);
    ZIRK_RESULT setDSPIndex(DSPI *dsp, int index);
    ZIRK_RESULT getDSPIndex(DSPI *dsp, int *index);

    ZIRK_RESULT set3DAttributes(const ZIRK_VECTOR *position, const ZIRK_VECTOR *velocity);
    ZIRK_RESULT get3DAttributes(ZIRK_VECTOR *position, ZIRK_VECTOR *velocity);
    ZIRK_RESULT set3DMinMaxDistance(float minDistance, float maxDistance);
    ZIRK_RESULT get3DMinMaxDistance(float *minDistance, float *maxDistance);
    ZIRK_RESULT set3DConeSettings(float insideAngle, float outsideAngle, float outsideVolume);
    ZIRK_RESULT get3DConeSettings(float *insideAngle, float *outsideAngle, float *outsideVolume);
    ZIRK_RESULT set3DConeOrientation(ZIRK_VECTOR *orientation);
    ZIRK_RESULT get3DConeOrientation(ZIRK_VECTOR *orientation);
    // The points stay in the host's memory, and must exist as long as they are used.
    ZIRK_RESULT set3DCustomRolloff(ZIRK_VECTOR *points, int count);
    ZIRK_RESULT get3DCustomRolloff(ZIRK_VECTOR **points, int *count);
    virtual ZIRK_RESULT set3DOcclusion(float direct, float reverb) = 0;
    // Sets mGeometryOcclusion. If `setTarget` is true, the occlusion stays at this value until the walls are tested
    // again. If it is false, the occlusion continues to move towards its old target.
    virtual ZIRK_RESULT set3DOcclusionInternal(bool setTarget, float direct, float reverb) = 0;
    virtual ZIRK_RESULT get3DOcclusion(float *direct, float *reverb) = 0;
    ZIRK_RESULT set3DSpread(float angle);
    ZIRK_RESULT get3DSpread(float *angle);
    virtual ZIRK_RESULT set3DLevel(float level);
    ZIRK_RESULT get3DLevel(float *level);
    ZIRK_RESULT set3DDopplerLevel(float level);
    ZIRK_RESULT get3DDopplerLevel(float *level);
    ZIRK_RESULT set3DDistanceFilter(bool custom, float customLevel, float centerFreq);
    ZIRK_RESULT get3DDistanceFilter(bool *custom, float *customLevel, float *centerFreq);

    // Called when the chain gets a new head or a new tail. Null means that this end of the chain has not changed.
    virtual ZIRK_RESULT setChainEnds(DSPI *head, DSPI *tail);
    virtual ZIRK_RESULT isVirtual(bool &isVirtual) = 0;
    // Returns the number of channels that the fader gets from the sound, or from the group.
    virtual ZIRK_RESULT getSourceChannels(int &channels) = 0;
    // The host's gain from channel `in` of the source to speaker `out`.
    virtual float hostGain(int out, int in) const { return mMixMatrix.at(out, in); }
    // Called when mOverallGain or a level of a group above has changed: updates all values that depend on these.
    virtual ZIRK_RESULT updateEffectiveVolume() = 0;
    // Makes the next update visit the channel or group.
    virtual ZIRK_RESULT queueForUpdate() { return ZIRK_OK; }
    // Called in each update of a group: queues the group again, for the next update, if its levels can still change.
    virtual ZIRK_RESULT checkUpdateQueue() { return ZIRK_OK; }

    // Sets flags that say what has changed, and queues the channel or group, so that the next update handles them.
    ZIRK_RESULT markChanged(uint32_t flags)
    {
        mFlags |= flags;
        return queueForUpdate();
    }
    // Computes the overall gain from the volume, the fade points, and the units in the chain that report a gain.
    ZIRK_RESULT updateOverallGain(bool force);
    ZIRK_RESULT invokeCallback(ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *data1, void *data2);

    // A 3D gain or factor, weakened by the 3D level: 1 at level 0, `factor` at level 1.
    float blend3D(float factor) const { return factor * m3DLevel + 1 - m3DLevel; }
    // The occlusion set by the host. A value set in 3D mode is ignored in 2D, and counts again when 3D mode returns.
    Occlusion hostOcclusion() const { return is3D() || !mIsOcclusionSetIn3D ? mOcclusion : Occlusion{}; }
    // Gain that the host's occlusion and the occlusion by walls leave for the direct path. m3DLevel doesn't weaken this
    // occlusion.
    float directGain() const { return hostOcclusion().directGain() * mGeometryOcclusion.directGain(); }
    void setHostOcclusion(float direct, float reverb)
    {
        mOcclusion = {std::clamp(direct, 0.0f, 1.0f), std::clamp(reverb, 0.0f, 1.0f)};
        mIsOcclusionSetIn3D = is3D();
    }
    // The product of all 3D gains: cone, rolloff and occlusion. Used only for the audibility, by which the most
    // important voices are chosen. Here m3DLevel also weakens the occlusion, unlike in directGain().
    float gain3D() const
    {
        return blend3D(mConeGain) * blend3D(mRolloffGain) * blend3D(mGeometryOcclusion.directGain()) *
               blend3D(mOcclusion.directGain());
    }
    // Whether the fader's output is silent. The occlusion of a channel doesn't count, because it is applied after the
    // whole chain.
    virtual bool isFaderSilent() const
    {
        return mOverallGain == 0 || (is3D() && blend3D(mConeGain) * blend3D(mRolloffGain) == 0);
    }
    // True until the channel, or a channel in the group, could be heard. Until then, the occlusion by walls jumps to
    // its target instead of moving there: hosts may start a sound first, and set its position afterwards.
    virtual bool isNew() const = 0;
    // Resets the computed 3D gains when the channel or group changes to 2D.
    void reset3DGains();
    // Cancels the request to the geometry thread, and drops its result.
    void cancelOcclusion();
    float reverbWet(int instance) const { return mReverbWet[instance]; }
    // The parent's clock at the start of the next block. Delays and fade points are given on this clock.
    uint64_t parentClock() const;
    // True outside the delay window. But in the last 100 ms before the window (kVoiceLeadMs), the result is already
    // false, so that the channel gets a voice in time.
    bool isOutsideDelayWindow() const;
    // True while the start or end of the delay window lies ahead, so that isOutsideDelayWindow() will change by itself.
    bool hasPendingDelay() const;
    // True if the delay window has ended, and the host has asked that the channel, or all channels in the group, stop
    // at this end.
    bool hasPlannedEndPassed() const;
    // Whether a sidechain, a send or a meter uses the signal. Then the signal is needed even if no speaker plays it.
    bool isSignalUsedElsewhere() const;

    SystemCore *mSystem = nullptr;
    ChannelGroupI *mChannelGroupParent = nullptr;
    Relaxed<uint64_t> mHandle; // the handle that the host holds
    void *mUserData = nullptr; // set by the host
    uint32_t mFlags = 0;

    float mVolume = 1;
    float mPitch = 1;
    // The volume, times the highest volume that the fade points reach from now on, times the gains that units in the
    // chain report.
    float mOverallGain = 1;
    // Some units in the chain also send their signal elsewhere, and report a gain for this send (linear_gain_additive).
    // mPostFaderSendGain is the sum for the units after the fader, mPreFaderSendGain for those before it.
    float mPostFaderSendGain = 0;
    float mPreFaderSendGain = 0;
    float mFadeRatio = 1; // current volume of the fade, divided by the highest volume that it reaches from now on

    OcclusionRequest mOcclusionRequest;

    // The signal enters at the tail and leaves at the head.
    DSPI *mDSPHead = nullptr;
    DSPI *mDSPTail = nullptr;
    DSPFader *mFader = nullptr; // null once the group is released, or the channel's system is closed

protected:
    ChannelControlI() = default;

    // Send mPitch or mDopplerFactor to the mixer after a change.
    virtual ZIRK_RESULT applyPitch() = 0;
    virtual ZIRK_RESULT applyDoppler() = 0;

    // Computes levels, doppler factor and panning matrix from the 3D settings. If `force` is true, tests all walls
    // again, and the occlusion jumps to the result.
    ZIRK_RESULT update3D(int elapsedMs, bool force);
    void setFlag(uint32_t flag, bool on) { mFlags = on ? mFlags | flag : mFlags & ~flag; }
    // setPitchInternal(), setReverbPropertiesInternal() and setMixMatrixInternal() only check and store a setting.
    // Channels and groups call these functions, and send the setting to the mixer themselves.
    ZIRK_RESULT setPitchInternal(float pitch);
    ZIRK_RESULT setReverbPropertiesInternal(int instance, float wet);
    // Connects the fader to one reverb instance, or disconnects the two if `wet` is 0.
    ZIRK_RESULT setReverbWet(int instance, float wet);
    // Set the levels of all reverb sends, or the level of one.
    ZIRK_RESULT updateReverbLevels();
    virtual ZIRK_RESULT updateReverbLevel(int instance, DSPConnectionI &send) = 0;
    // Returns the number of channels that setPan() pans. More than two are first mixed down to stereo. For a group,
    // this is the number of channels of the speaker mode, which can differ from getSourceChannels().
    virtual ZIRK_RESULT getPanInputs(int *channels) { return getSourceChannels(*channels); }
    ZIRK_RESULT setMixMatrixInternal(float *matrix, int outChannels, int inChannels, int rowStride, bool store);
    // Computes the matrix that pans the signal to the speakers, and sends it to the mixer, unless the matrix of the
    // last call is still valid.
    ZIRK_RESULT updatePanning(unsigned int mode);
    // Whether a group above is in 3D mode. That group pans a mono signal, so this channel or group is not panned
    // itself.
    bool isPannedByGroup() const;
    // Sends the host's stored matrix to the mixer, or the default gains when none is stored.
    ZIRK_RESULT applyStoredMatrix();

    // The unit at a position in the chain. Position 0 is the head.
    DSPI *unitAt(int index) const { return mDSPList ? mDSPList[index] : mDSPHead; }

    OwnedArray<DSPI *> mDSPList; // the units of the chain, from the head to the tail; null while there is only one unit
    int mNumDSPs = 1;
    int mNumUnitsWithGain = 0; // units in the chain that report an overall gain

    MixMatrix mMixMatrix; // set by the host
    // Send level to each reverb instance. Channels start with 1, but groups with 0, because their channels already have
    // sends.
    float mReverbWet[ZIRK_REVERB_MAXINSTANCES] = {};
    WeakRef<DSPConnectionI> mReverbConnection[ZIRK_REVERB_MAXINSTANCES]; // the sends: from the fader to the reverbs
    ZIRK_CHANNELCONTROL_CALLBACK mCallback = nullptr;

    // The delay window, on the parent's clock. 0: no start, or no end, is set.
    uint64_t mDelayStart = 0;
    uint64_t mDelayEnd = 0;
    bool mDelayStopChannels = false; // at mDelayEnd, channels stop instead of falling silent

private:
    ZIRK_RESULT resolveIndex(int *index, int tailIndex);
    float faderLevel() const; // the level that the fader applies now
    // Tells an object panner in the chain the level of all faders after the panner, because the panner's signal
    // bypasses these faders.
    ZIRK_RESULT updateObjectPannerLevel(DSPI &dsp);
    virtual bool is3D() const = 0;
    ZIRK_RESULT require3D();
    ZIRK_RESULT set3DFloat(float Spatial::*setting, float value, float max);
    ZIRK_RESULT get3DFloat(float Spatial::*setting, float *value);
    ZIRK_RESULT updateOcclusion(unsigned int mode, int elapsedMs, bool force, bool is3DOutdated);
    ZIRK_RESULT updateDistance(unsigned int mode);
};

// Whether a listener has moved since the last update.
bool anyListenerMoved(const SystemCore &system);
