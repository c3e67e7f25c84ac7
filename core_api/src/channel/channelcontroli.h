// What channels and channel groups share: a chain of units that the signal passes on its way to the parent, levels,
// fades and delays on the mixer's clock, and a place in the 3D world.
//
// Everything here runs under the system's API lock. What the mixer must know reaches it as queued commands.
#pragma once
#include "channel/occlusion.h"
#include "core/systemcore.h"
#include "dsp/mixmatrix.h"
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

// The levels that hosts set are finite; the product of several may be too much for a float.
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
    kControl3DChanged = 0x4, // distance, cone and doppler must be computed again
    kControlNoRamp = 0x20,
    kControlFirst3DUpdate = 0x20000,  // after a start or an unpause: levels jump to their place
    kControlDistanceFilter = 0x40000, // the host chose the distance filter itself
    kControlAudibility = 0x400000,    // what audibility is made of has changed

    kGroupPaused = 0x10,       // the group or one above it
    kGroupAlwaysUpdate = 0x40, // the host's sends read its levels
    kGroupUpdate = 0x80,       // stays on the system's update list for one more pass
    kGroupOutOfTime = 0x100,   // held or outside its time, or a group above it is
    kGroupHeld = 0x200,

    kChannelStarting = 0x10000,   // until the first time that it is not paused
    kChannelMadeReal = 0x80000,   // the voice got its source back in this update: it fades in
    kChannelClaims = 0x100000,    // it may take a source from the reserve
    kChannelOutOfTime = 0x200000, // outside its time when its importance was worked out
    kChannelIsNew = 0x800000      // until the first update after its start
};

// The object in the 3D world, and what the last 3D update made of it.
struct Spatial
{
    ZIRK_VECTOR mPosition = {0, 0, 0};
    ZIRK_VECTOR mVelocity = {0, 0, 0}; // units per second
    float mDistance = 0;               // to the nearest listener
    float mMinDistance = 1;
    float mMaxDistance = 10000;
    float mConeInsideAngle = 360; // degrees, the full angle
    float mConeOutsideAngle = 360;
    float mConeOutsideVolume = 1;
    ZIRK_VECTOR mConeOrientation = {0, 0, 1};
    float mRolloffGain = 1;
    float mConeGain = 1;
    float mDopplerFactor = 1;

    Occlusion mOcclusion;          // given by the host
    bool mIsOcclusionOf3D = false; // and in the 3D world: only groups take any outside
    Occlusion mGeometryOcclusion;
    Occlusion mGeometryTarget; // where the geometry's occlusion moves to
    Occlusion mGeometrySpeed;  // change for each millisecond

    ZIRK_VECTOR *mRolloffPoints = nullptr; // the host's own: x is a distance, y a volume
    int mNumRolloffPoints = 0;
    float mSpread = 0; // degrees
    float m3DLevel = 1;
    int mPannedInputs = 0; // for how many channels the mixer has the panning; 0 when it must be worked out again
    int mPannedOutputs = 0;
    float mDopplerLevel = 1;
    float mDistanceFilterLevel = 1;
    float mDistanceFilterCenterFreq = 0; // Hz
};

class ChannelControlI : public Spatial
{
public:
    virtual ~ChannelControlI() = default;
    ChannelControlI(const ChannelControlI &) = delete;
    ChannelControlI &operator=(const ChannelControlI &) = delete;

    // Resolves the handle of a channel (lowest bit set) or of a group. With a scope, the system's API lock is taken.
    static ZIRK_RESULT validate(const void *handle, ChannelControlI **control, SystemLockScope *scope);

    virtual ZIRK_CHANNELCONTROL_TYPE controlType() const { return ZIRK_CHANNELCONTROL_CHANNEL; }
    virtual ZIRK_RESULT stop() = 0;
    virtual ZIRK_RESULT setPaused(bool paused) = 0;
    virtual ZIRK_RESULT getPaused(bool &paused);

    // `force` passes the level on even when it did not change.
    virtual ZIRK_RESULT setVolume(bool force, float volume) = 0;
    virtual ZIRK_RESULT setVolumeRamp(bool ramp);
    virtual ZIRK_RESULT getVolumeRamp(bool *ramp);
    virtual ZIRK_RESULT getAudibility(float *audibility) = 0;
    virtual ZIRK_RESULT setPitch(float pitch) = 0;
    virtual ZIRK_RESULT setMute(bool mute);
    virtual ZIRK_RESULT getMute(bool &mute);
    virtual ZIRK_RESULT setReverbProperties(int instance, float wet) = 0;
    virtual ZIRK_RESULT getReverbProperties(int instance, float &wet);
    // Makes, drops or sets the send to one reverb instance.
    virtual ZIRK_RESULT updateReverbConnection(int instance) = 0;
    virtual ZIRK_RESULT setLowPassGain(float gain);
    virtual ZIRK_RESULT getLowPassGain(float *gain);
    virtual ZIRK_RESULT setMode(unsigned int mode) = 0;
    virtual ZIRK_RESULT getMode(unsigned int &mode) = 0;
    virtual ZIRK_RESULT setCallback(ZIRK_CHANNELCONTROL_CALLBACK callback);
    virtual ZIRK_RESULT isPlaying(bool &playing) = 0;

    virtual ZIRK_RESULT setPan(float pan);
    virtual ZIRK_RESULT setMixLevelsOutput(float frontLeft, float frontRight, float center, float lfe,
                                           float surroundLeft, float surroundRight, float backLeft,
                                           float backRight) = 0;
    virtual ZIRK_RESULT setMixLevelsInput(float *levels, int count);
    // A matrix that is not stored is in force until the stored one is applied again.
    virtual ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels, int inChannelHop, bool store) = 0;
    virtual ZIRK_RESULT getMixMatrix(float *matrix, int *outChannels, int *inChannels, int inChannelHop);

    // Clocks are in samples with 20 fractional bits. getDSPClock may be called on any thread, within a block too.
    virtual ZIRK_RESULT getDSPClock(uint64_t *clock, uint64_t *parentClock) = 0;
    virtual ZIRK_RESULT setDelay(uint64_t start, uint64_t end, bool stopChannels);
    virtual ZIRK_RESULT getDelay(uint64_t *start, uint64_t *end, bool *stopChannels);
    virtual ZIRK_RESULT addFadePoint(uint64_t clock, float volume);
    virtual ZIRK_RESULT setFadePointRamp(uint64_t clock, float volume);
    virtual ZIRK_RESULT removeFadePoints(uint64_t start, uint64_t end);
    virtual ZIRK_RESULT getFadePoints(unsigned int *count, uint64_t *clocks, float *volumes);

    virtual ZIRK_RESULT addDSP(int index, DSPI *dsp);
    // Null removes every unit but the fader.
    virtual ZIRK_RESULT removeDSP(DSPI *dsp);
    virtual ZIRK_RESULT getDSP(int index, DSPI *&dsp);
    virtual ZIRK_RESULT getNumDSPs(int &count);
    virtual ZIRK_RESULT setDSPIndex(DSPI *dsp, int index);
    virtual ZIRK_RESULT getDSPIndex(DSPI *dsp, int *index);

    virtual ZIRK_RESULT set3DAttributes(const ZIRK_VECTOR *position, const ZIRK_VECTOR *velocity);
    virtual ZIRK_RESULT get3DAttributes(ZIRK_VECTOR *position, ZIRK_VECTOR *velocity);
    virtual ZIRK_RESULT set3DMinMaxDistance(float minDistance, float maxDistance);
    virtual ZIRK_RESULT get3DMinMaxDistance(float *minDistance, float *maxDistance);
    virtual ZIRK_RESULT set3DConeSettings(float insideAngle, float outsideAngle, float outsideVolume);
    virtual ZIRK_RESULT get3DConeSettings(float *insideAngle, float *outsideAngle, float *outsideVolume);
    virtual ZIRK_RESULT set3DConeOrientation(ZIRK_VECTOR *orientation);
    virtual ZIRK_RESULT get3DConeOrientation(ZIRK_VECTOR *orientation);
    // The points stay the host's and must live as long as they are used.
    virtual ZIRK_RESULT set3DCustomRolloff(ZIRK_VECTOR *points, int count);
    virtual ZIRK_RESULT get3DCustomRolloff(ZIRK_VECTOR **points, int *count);
    virtual ZIRK_RESULT set3DOcclusion(float direct, float reverb) = 0;
    // What the geometry takes away. With `setTarget` it stays so until the next line test.
    virtual ZIRK_RESULT set3DOcclusionInternal(bool setTarget, float direct, float reverb) = 0;
    virtual ZIRK_RESULT get3DOcclusion(float *direct, float *reverb) = 0;
    virtual ZIRK_RESULT set3DSpread(float angle);
    virtual ZIRK_RESULT get3DSpread(float *angle);
    virtual ZIRK_RESULT set3DLevel(float level);
    virtual ZIRK_RESULT get3DLevel(float *level);
    virtual ZIRK_RESULT set3DDopplerLevel(float level);
    virtual ZIRK_RESULT get3DDopplerLevel(float *level);
    virtual ZIRK_RESULT set3DDistanceFilter(bool custom, float customLevel, float centerFreq);
    virtual ZIRK_RESULT get3DDistanceFilter(bool *custom, float *customLevel, float *centerFreq);

    // The chain has a new first or last unit; null where it keeps the old one.
    virtual ZIRK_RESULT setChainEnds(DSPI *head, DSPI *tail);
    virtual ZIRK_RESULT isVirtual(bool &isVirtual) = 0;
    virtual ZIRK_RESULT getSourceChannels(int &channels) = 0;
    // The host's gain from one channel of the source into a speaker.
    virtual float hostGain(int out, int in) const { return mMixMatrix.at(out, in); }
    // The overall gain changed.
    virtual ZIRK_RESULT updateEffectiveVolume() = 0;
    virtual ZIRK_RESULT queueForUpdate() { return ZIRK_OK; }
    virtual ZIRK_RESULT checkUpdateQueue() { return ZIRK_OK; }

    // For the next update to take up.
    ZIRK_RESULT change(uint32_t flags)
    {
        mFlags |= flags;
        return queueForUpdate();
    }
    // The gain of the chain's gain-modifying units, the fader and the volume.
    ZIRK_RESULT updateOverallGain(bool force);
    ZIRK_RESULT invokeCallback(ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *data1, void *data2);

    // A factor of the 3D world, as far as the object is in it.
    float blend3D(float factor) const { return factor * m3DLevel + 1 - m3DLevel; }
    // What the host has put in the way. What it put there in the 3D world counts there alone, and is kept for a return.
    Occlusion hostOcclusion() const { return is3D() || !mIsOcclusionOf3D ? mOcclusion : Occlusion{}; }
    // What all that is in the way leaves, however far the object is in the 3D world.
    float directPath() const { return hostOcclusion().directPath() * mGeometryOcclusion.directPath(); }
    void occlude(float direct, float reverb)
    {
        mOcclusion = {std::clamp(direct, 0.0f, 1.0f), std::clamp(reverb, 0.0f, 1.0f)};
        mIsOcclusionOf3D = is3D();
    }
    // How much of the object's volume the 3D world leaves.
    float gain3D() const
    {
        return blend3D(mConeGain) * blend3D(mRolloffGain) * blend3D(mGeometryOcclusion.directPath()) *
               blend3D(mOcclusion.directPath());
    }
    // Does nothing leave its fader? What is in the way counts only behind that.
    virtual bool isClosed() const
    {
        return mOverallGain == 0 || (is3D() && blend3D(mConeGain) * blend3D(mRolloffGain) == 0);
    }
    // Nobody has heard yet what walls leave of it: hosts may start a sound first and place it then.
    virtual bool isNew() const = 0;
    // For an object that has become 2D.
    void forget3D();
    // Nobody waits for the answer of the last line test any more.
    void cancelOcclusion();
    float reverbWet(int instance) const { return mReverbWet[instance]; }
    // When the next block starts, on the clock of delays and fades.
    uint64_t parentClock() const;
    // Its end has passed, or its start is more than a moment ahead.
    bool isOutOfTime() const;
    // May that change without a word from the host?
    bool isOnTheClock() const;
    bool hasPlannedEndPassed() const; // at which all that plays in it stops
    // Does a side chain or a send hear it, whatever the speakers play?
    bool hasListeners() const;

    SystemCore *mSystem = nullptr;
    ChannelGroupI *mChannelGroupParent = nullptr;
    Relaxed<uint64_t> mHandle; // what the host holds
    void *mUserData = nullptr;
    uint32_t mFlags = 0;

    float mVolume = 1;
    float mPitch = 1;
    float mOverallGain = 1;
    float mSentBehindFader = 0; // what units of the chain let be heard elsewhere
    float mSentBeforeFader = 0;
    float mFadePart = 1; // of the loudest that its fade points still let through: where they are now

    OcclusionRequest mOcclusionRequest;

    // The signal enters at the tail and leaves at the head.
    DSPI *mDSPHead = nullptr;
    DSPI *mDSPTail = nullptr;
    DSPFader *mFader = nullptr; // null in the private groups of music codecs

protected:
    ChannelControlI() = default;

    // Tells the mixer the pitch; the second one, what the doppler effect makes of it.
    virtual ZIRK_RESULT applyPitch() = 0;
    virtual ZIRK_RESULT applyDoppler() = 0;

    // Turns the 3D settings into levels, pitch and matrix. With `force`, occlusion jumps to its place.
    ZIRK_RESULT update3D(int elapsedMs, bool force);
    void setFlag(uint32_t flag, bool on) { mFlags = on ? mFlags | flag : mFlags & ~flag; }
    ZIRK_RESULT setPitchInternal(float pitch);
    ZIRK_RESULT setReverbPropertiesInternal(int instance, float wet);
    // Gives the number of channels that a pan has to fold; up to two need no folding.
    virtual ZIRK_RESULT preparePan(int *channels) = 0;
    ZIRK_RESULT setMixMatrixInternal(float *matrix, int outChannels, int inChannels, int inChannelHop, bool store);
    ZIRK_RESULT updatePanning(unsigned int mode);
    bool isPannedAbove() const;
    // Brings the host's matrix back, or the default gains where it set none.
    ZIRK_RESULT applyStoredMatrix();

    // The unit at a place in the chain.
    DSPI *unitAt(int index) const { return mDSPList ? mDSPList[index] : mDSPHead; }

    OwnedArray<DSPI *> mDSPList; // null while the chain is one unit
    int mNumDSPs = 1;
    int mNumGainModifiers = 0; // chain units that tell their overall gain

    MixMatrix mMixMatrix; // the host's
    // Channels start with 1 for each. A group sends by itself only what the host asks for: its channels do already.
    float mReverbWet[ZIRK_REVERB_MAXINSTANCES] = {};
    ZIRK_CHANNELCONTROL_CALLBACK mCallback = nullptr;

    uint64_t mDelayStart = 0;
    uint64_t mDelayEnd = 0;
    bool mDelayStopChannels = false;

private:
    ZIRK_RESULT resolveIndex(int *index, int end);
    float faderLevel() const;
    ZIRK_RESULT tellObjectPan(DSPI &dsp);
    virtual bool is3D() const = 0;
    ZIRK_RESULT require3D();
    ZIRK_RESULT set3DFloat(float Spatial::*setting, float value, float most);
    ZIRK_RESULT get3DFloat(float Spatial::*setting, float *value);
    ZIRK_RESULT updateOcclusion(unsigned int mode, int elapsedMs, bool force, bool moved);
    ZIRK_RESULT updateDistance(unsigned int mode);
};

bool anyListenerMoved(const SystemCore &system);
