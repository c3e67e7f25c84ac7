// The 3D settings of a channel or group, and the 3D update, which computes attenuation, doppler factor and occlusion,
// and the matrix that pans the signal to the speakers.
#include "channel/channelcontroli.h"

#include "channel/channelgroupi.h"
#include "channel/geometrymgr.h"
#include "core/vector.h"
#include "dsp/pan.h"
#include "runtime/give.h"

#include <algorithm>
#include <numbers>

namespace
{
constexpr float kMinDopplerFactor = 0.000001f; // for a source that moves away faster than sound
constexpr float kDefaultOcclusionFadeMs = 500; // if the host has not set geometryMaxFadeTime
constexpr float kMinOcclusionSpeed = 0.0001f;  // change per millisecond
constexpr float kMaxDirectionLength = 1.11f;   // the host's direction vectors may be a little longer than 1

bool isFinite(const ZIRK_VECTOR *vector)
{
    return !vector || isFinite(*vector);
}

// Clamps a value from a callback of the host to the range from 0 to 1. NaN becomes 0.
float clampTo01(float value)
{
    return value > 0 ? std::min(value, 1.0f) : 0;
}

// A direction in the horizontal plane: x to the right, z to the front. (0, 0) means all directions at the same time.
struct Direction
{
    float x = 0;
    float z = 0;

    Direction turnedLeft(float degrees) const
    {
        const float angle = degrees * std::numbers::pi_v<float> / 180;
        const float cosine = std::cos(angle);
        const float sine = std::sin(angle);
        return {cosine * x - sine * z, cosine * z + sine * x};
    }
};

// Returns the position of `channel` between the left end (-1) and the right end (1) of the spread angle. With such an
// angle, the channels of a source are heard from different directions.
float positionInSpread(int channel, int channelCount)
{
    static constexpr float quad[] = {-1, 1, 0, 0};
    static constexpr float surround[] = {-0.5f, 0.5f, 0, 0, -1, 1};
    static constexpr float wide[] = {-0.333f, 0.333f, 0, 0, -1, 1, -0.667f, 0.667f, 0, 0, 0, 0};
    switch (channelCount)
    {
    case 4:
        return quad[channel];
    case 6:
        return surround[channel];
    case 8:
    case 12:
        return wide[channel];
    default:
        return channelCount > 1 ? 2.0f * float(channel) / float(channelCount - 1) - 1 : 0;
    }
}

// Adds a source to the mix matrix: to the gains of the two speakers next to its direction, or to all speakers if
// `sourceDirection` is (0, 0). `column` is the column of the source's channel in the matrix. It has one gain for each
// output, and kKernelStride is the distance between two of these gains.
void panInPlane(const SpeakerPositions &positions, const Direction &sourceDirection, float level, float *column)
{
    const auto speakers = positions.sorted();
    const auto addGain = [&](const SpeakerPosition &speaker, float gain)
    { column[speaker.outputChannel * kKernelStride] += gain * level; };
    if (sourceDirection.x == 0 && sourceDirection.z == 0)
    {
        for (const SpeakerPosition *speaker : speakers)
            addGain(*speaker, std::numbers::sqrt2_v<float> / float(speakers.size()));
        return;
    }
    if (speakers.size() == 1)
        return addGain(*speakers[0], 1);
    if (speakers.empty())
        return;

    // Finds the two speakers next to the direction of the source. Clockwise, `a` is the last speaker before this
    // direction, and `b` is the first speaker after it.
    constexpr float kFullCircle = 8; // a full circle as a result of pseudoAngle()
    const float angle = pseudoAngle(sourceDirection.x, sourceDirection.z);
    const auto clockwiseAngleFrom = [angle](const SpeakerPosition *speaker)
    { return angle - speaker->pseudoAngle + (angle < speaker->pseudoAngle ? kFullCircle : 0); };
    size_t beforeIndex = 0;
    for (size_t i = 1; i < speakers.size(); ++i)
        if (clockwiseAngleFrom(speakers[i]) <= clockwiseAngleFrom(speakers[beforeIndex]))
            beforeIndex = i;
    const SpeakerPosition &a = *speakers[beforeIndex];
    const SpeakerPosition &b = *speakers[(beforeIndex + 1) % speakers.size()];
    if (a.pansWithVectors) // gainA * a.direction + gainB * b.direction points to the source
    {
        const float gainA = (b.direction.z * sourceDirection.x - b.direction.x * sourceDirection.z) * a.gainSign;
        const float gainB = (a.direction.x * sourceDirection.z - a.direction.z * sourceDirection.x) * a.gainSign;
        const float length = std::hypot(gainA, gainB);
        addGain(a, length > 0 ? gainA / length : 1);
        addGain(b, length > 0 ? gainB / length : 0);
    }
    else // the speakers are opposite each other: pans so that the squares of both gains sum to 1
    {
        const float towardsA =
            std::clamp(a.direction.x * sourceDirection.x + a.direction.z * sourceDirection.z, -1.0f, 1.0f);
        const float gainSum = std::sqrt(2 - towardsA * towardsA);
        addGain(a, (gainSum + towardsA) / 2);
        addGain(b, (gainSum - towardsA) / 2);
    }
}

// Like panInPlane(), but the closer a source is to straight above or below the listener, the more it is heard from all
// speakers: otherwise, a source that passes overhead would jump from one side to the other. With fewer than three
// speakers, panInPlane() does this itself.
void panToSpeakers(const SpeakerPositions &positions, const Direction &sourceDirection, float level, float *column)
{
    // The source begins to spread to all speakers 60 degrees above or below the horizon. There, the horizontal part of
    // its direction has this length.
    constexpr float kSteepLength = 0.5f;
    const auto speakers = positions.sorted();
    const float directionalPart = std::hypot(sourceDirection.x, sourceDirection.z) / kSteepLength;
    if (directionalPart >= 1 || speakers.size() < 3)
        return panInPlane(positions, sourceDirection, level, column);
    float gains[kKernelSize] = {};
    panInPlane(positions, sourceDirection, directionalPart, gains);
    panInPlane(positions, {}, 1 - directionalPart, gains);
    float power = 0;
    for (const SpeakerPosition *speaker : speakers)
        power += gains[speaker->outputChannel * kKernelStride] * gains[speaker->outputChannel * kKernelStride];
    // Straight above the listener, the power is that of a source at the listener.
    const float wantedPower = std::lerp(2 / float(speakers.size()), 1.0f, directionalPart);
    for (const SpeakerPosition *speaker : speakers)
        column[speaker->outputChannel * kKernelStride] +=
            gains[speaker->outputChannel * kKernelStride] * level * std::sqrt(wantedPower / power);
}

// The host's own rolloff curve. Each point has a distance (x) and a volume (y), with straight lines between the points.
float customRolloff(std::span<const ZIRK_VECTOR> points, float distance)
{
    if (points.empty())
        return 1;
    if (distance >= points.back().x)
        return points.back().y;
    size_t nextPoint = 0;
    while (points[nextPoint].x <= distance)
        ++nextPoint;
    if (nextPoint == 0)
        return points[0].y;
    const ZIRK_VECTOR &before = points[nextPoint - 1];
    const ZIRK_VECTOR &after = points[nextPoint];
    return before.y + (after.y - before.y) * (distance - before.x) / (after.x - before.x);
}

// The gain of a source's sound cone, which depends on the angle between the cone's orientation and the listener.
// `relativePosition` is the position of the source, as seen from the listener.
float coneGain(const Spatial &source, const ZIRK_VECTOR &relativePosition)
{
    const float insideAngle = source.mConeInsideAngle, outsideAngle = source.mConeOutsideAngle;
    if (insideAngle >= 360 && outsideAngle >= 360)
        return 1;
    const float cosine = source.mDistance > 0 ? -dot(relativePosition, source.mConeOrientation) / source.mDistance : 1;
    const float angle = 2 * std::acos(std::clamp(cosine, -1.0f, 1.0f)) * 180 / std::numbers::pi_v<float>;
    if (angle >= outsideAngle)
        return source.mConeOutsideVolume;
    return angle >= insideAngle
               ? std::lerp(1.0f, source.mConeOutsideVolume, (angle - insideAngle) / (outsideAngle - insideAngle))
               : 1;
}

// Finds the direction from which the listener hears a source. With several listeners, there is no single direction, and
// `sourceDirection` is set to (0, 0).
ZIRK_RESULT directionOf(const SystemCore &system, const ZIRK_VECTOR &position, bool headRelative,
                        Direction *sourceDirection)
{
    *sourceDirection = {};
    if (system.mNumListeners != 1)
        return ZIRK_OK;
    const Listener &listener = system.mListener[0];
    ZIRK_VECTOR relativePosition = headRelative ? position : position - listener.mPosition;
    if (const float distance = length(relativePosition); distance > 0) // from here on, a direction of length 1
        relativePosition = {relativePosition.x / distance, relativePosition.y / distance,
                            relativePosition.z / distance};
    const bool rightHanded = system.mInitFlags & ZIRK_INIT_3D_RIGHTHANDED;
    const ZIRK_VECTOR leftHanded = {relativePosition.x, relativePosition.y,
                                    rightHanded ? -relativePosition.z : relativePosition.z};
    if (headRelative)
        *sourceDirection = {leftHanded.x, leftHanded.z};
    else
        // mRight belongs to a left-handed system, mForward is in the host's own system.
        *sourceDirection = {dot(leftHanded, listener.mRight), dot(relativePosition, listener.mForward)};
    ZIRK_REQUIRE(std::fabs(sourceDirection->x) <= kMaxDirectionLength &&
                     std::fabs(sourceDirection->z) <= kMaxDirectionLength,
                 ZIRK_ERR_BAD_VECTORS);
    *sourceDirection = {std::clamp(sourceDirection->x, -1.0f, 1.0f), std::clamp(sourceDirection->z, -1.0f, 1.0f)};
    return ZIRK_OK;
}

// The rolloff curve that the mode flags select.
Pan::Rolloff rolloffOf(unsigned int mode)
{
    if (mode & ZIRK_3D_ROLLOFF_LINEARSQUARE)
        return Pan::LinearSquared;
    if (mode & ZIRK_3D_ROLLOFF_LINEAR)
        return Pan::Linear;
    return mode & ZIRK_3D_ROLLOFF_INVERSETAPERED ? Pan::InverseTapered : Pan::Inverse;
}
} // namespace

bool anyListenerMoved(const SystemCore &system)
{
    return std::any_of(system.mListener, system.mListener + system.mNumListeners,
                       [](const Listener &listener) { return listener.mMoved; });
}

// --- Settings.

ZIRK_RESULT ChannelControlI::require3D()
{
    unsigned int mode = 0;
    ZIRK_TRY(getMode(mode));
    return mode & ZIRK_3D ? ZIRK_OK : ZIRK_ERR_NOT_3D;
}

ZIRK_RESULT ChannelControlI::set3DAttributes(const ZIRK_VECTOR *position, const ZIRK_VECTOR *velocity)
{
    ZIRK_TRY(require3D());
    ZIRK_REQUIRE(isFinite(position) && isFinite(velocity), ZIRK_ERR_BAD_FLOAT);
    const auto store = [this](ZIRK_VECTOR &stored, const ZIRK_VECTOR *given)
    {
        if (!given || *given == stored)
            return;
        stored = *given;
        markChanged(kControl3DChanged);
    };
    store(mPosition, position);
    store(mVelocity, velocity);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::get3DAttributes(ZIRK_VECTOR *position, ZIRK_VECTOR *velocity)
{
    ZIRK_TRY(require3D());
    give(position, mPosition);
    give(velocity, mVelocity);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::set3DMinMaxDistance(float minDistance, float maxDistance)
{
    unsigned int mode = 0;
    ZIRK_TRY(getMode(mode));
    ZIRK_REQUIRE(mode & ZIRK_3D, ZIRK_ERR_NOT_3D);
    ZIRK_REQUIRE(areFinite(minDistance, maxDistance), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(minDistance >= 0 && maxDistance >= minDistance, ZIRK_ERR_BAD_ARGUMENT);
    if (minDistance == mMinDistance && maxDistance == mMaxDistance)
        return ZIRK_OK;
    mMinDistance = minDistance;
    mMaxDistance = maxDistance;
    markChanged(kControl3DChanged);
    if (!(mode & kRolloffModes) && !mSystem->m3DRolloffCallback)
        return ZIRK_OK;
    ZIRK_TRY(updateOverallGain(false));
    return setVolume(false, mVolume);
}

ZIRK_RESULT ChannelControlI::get3DMinMaxDistance(float *minDistance, float *maxDistance)
{
    ZIRK_TRY(require3D());
    give(minDistance, mMinDistance);
    give(maxDistance, mMaxDistance);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::set3DConeSettings(float insideAngle, float outsideAngle, float outsideVolume)
{
    ZIRK_TRY(require3D());
    ZIRK_REQUIRE(areFinite(insideAngle, outsideAngle, outsideVolume), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(insideAngle <= outsideAngle, ZIRK_ERR_BAD_ARGUMENT);
    mConeInsideAngle = insideAngle;
    mConeOutsideAngle = outsideAngle;
    mConeOutsideVolume = std::clamp(outsideVolume, 0.0f, 1.0f);
    return markChanged(kControl3DChanged);
}

ZIRK_RESULT ChannelControlI::get3DConeSettings(float *insideAngle, float *outsideAngle, float *outsideVolume)
{
    ZIRK_TRY(require3D());
    give(insideAngle, mConeInsideAngle);
    give(outsideAngle, mConeOutsideAngle);
    give(outsideVolume, mConeOutsideVolume);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::set3DConeOrientation(ZIRK_VECTOR *orientation)
{
    ZIRK_TRY(require3D());
    ZIRK_REQUIRE(orientation, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(isFinite(orientation), ZIRK_ERR_BAD_FLOAT);
    mConeOrientation = *orientation;
    return markChanged(kControl3DChanged);
}

ZIRK_RESULT ChannelControlI::get3DConeOrientation(ZIRK_VECTOR *orientation)
{
    ZIRK_TRY(require3D());
    give(orientation, mConeOrientation);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::set3DCustomRolloff(ZIRK_VECTOR *points, int count)
{
    ZIRK_REQUIRE(count >= 0, ZIRK_ERR_BAD_ARGUMENT);
    if (!points)
        count = 0;
    for (int i = 0; i < count; ++i)
    {
        ZIRK_REQUIRE(isFinite(&points[i]), ZIRK_ERR_BAD_FLOAT);
        ZIRK_REQUIRE(i == 0 || points[i].x > points[i - 1].x, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_REQUIRE(points[i].y >= 0 && points[i].y <= 1, ZIRK_ERR_BAD_ARGUMENT);
    }
    mRolloffPoints = points;
    mNumRolloffPoints = count;
    return markChanged(kControl3DChanged);
}

ZIRK_RESULT ChannelControlI::get3DCustomRolloff(ZIRK_VECTOR **points, int *count)
{
    give(points, mRolloffPoints);
    give(count, mNumRolloffPoints);
    return ZIRK_OK;
}

// Stores a setting, which the next update applies. `value` must be between 0 and `max`.
ZIRK_RESULT ChannelControlI::set3DFloat(float Spatial::*setting, float value, float max)
{
    ZIRK_TRY(require3D());
    ZIRK_REQUIRE(areFinite(value), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(value >= 0 && value <= max, ZIRK_ERR_BAD_ARGUMENT);
    this->*setting = value;
    return markChanged(kControl3DChanged);
}

ZIRK_RESULT ChannelControlI::get3DFloat(float Spatial::*setting, float *value)
{
    ZIRK_TRY(require3D());
    ZIRK_REQUIRE(value, ZIRK_ERR_BAD_ARGUMENT);
    *value = this->*setting;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::set3DSpread(float angle)
{
    return set3DFloat(&Spatial::mSpread, angle, 360);
}
ZIRK_RESULT ChannelControlI::get3DSpread(float *angle)
{
    return get3DFloat(&Spatial::mSpread, angle);
}
ZIRK_RESULT ChannelControlI::set3DLevel(float level)
{
    return set3DFloat(&Spatial::m3DLevel, level, 1);
}
ZIRK_RESULT ChannelControlI::get3DLevel(float *level)
{
    return get3DFloat(&Spatial::m3DLevel, level);
}
ZIRK_RESULT ChannelControlI::set3DDopplerLevel(float level)
{
    return set3DFloat(&Spatial::mDopplerLevel, level, 5);
}
ZIRK_RESULT ChannelControlI::get3DDopplerLevel(float *level)
{
    return get3DFloat(&Spatial::mDopplerLevel, level);
}

ZIRK_RESULT ChannelControlI::set3DDistanceFilter(bool custom, float customLevel, float centerFreq)
{
    ZIRK_TRY(require3D());
    ZIRK_REQUIRE(areFinite(customLevel, centerFreq), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(customLevel >= 0 && customLevel <= 1, ZIRK_ERR_BAD_ARGUMENT);
    if (centerFreq < 0.0001f)
        centerFreq = mSystem->mAdvancedSettings.distanceFilterCenterFreq;
    ZIRK_REQUIRE(centerFreq >= 10 && centerFreq <= 22050, ZIRK_ERR_BAD_ARGUMENT);
    setFlag(kControlCustomDistanceFilter, custom);
    mDistanceFilterLevel = customLevel;
    mDistanceFilterCenterFreq = centerFreq;
    return markChanged(kControlAudibilityChanged);
}

ZIRK_RESULT ChannelControlI::get3DDistanceFilter(bool *custom, float *customLevel, float *centerFreq)
{
    ZIRK_TRY(require3D());
    give(custom, bool(mFlags & kControlCustomDistanceFilter));
    give(customLevel, mDistanceFilterLevel);
    give(centerFreq, mDistanceFilterCenterFreq);
    return ZIRK_OK;
}

// --- The 3D update.

ZIRK_RESULT ChannelControlI::update3D(int elapsedMs, bool force)
{
    unsigned int mode = 0;
    ZIRK_TRY(getMode(mode));
    const bool is3DOutdated = mFlags & kControl3DChanged || anyListenerMoved(*mSystem);
    const bool isUnoccluded = mGeometryOcclusion == Occlusion{} && mGeometryOcclusionTarget == Occlusion{};
    if (!(mode & ZIRK_3D_IGNOREGEOMETRY) && (mSystem->mHasGeometry || !isUnoccluded))
        ZIRK_TRY(updateOcclusion(mode, elapsedMs, force, is3DOutdated));
    if (is3DOutdated)
    {
        const float oldFactor = mDopplerFactor;
        ZIRK_TRY(updateDistance(mode));
        if (mDopplerFactor != oldFactor || mFlags & kControl3DChanged)
            ZIRK_TRY(applyDoppler());
    }
    bool hasVirtualVoice = false;
    ZIRK_TRY(isVirtual(hasVirtualVoice));
    if (is3DOutdated || hasVirtualVoice || mSystem->mListener[0].mRotated)
        mPannedInputs = 0; // makes updatePanning() compute the matrix again
    if (hasVirtualVoice)   // the mixer gets levels and matrix when the voice becomes real
        return ZIRK_OK;
    ZIRK_TRY(updatePanning(mode));
    return is3DOutdated || force || mFlags & kControlAudibilityChanged ? setVolume(false, mVolume) : ZIRK_OK;
}

void ChannelControlI::reset3DGains()
{
    mRolloffGain = mConeGain = mDopplerFactor = 1;
    mGeometryOcclusion = mGeometryOcclusionTarget = {};
}

void ChannelControlI::cancelOcclusion()
{
    if (mSystem->mGeometryMgr)
        mSystem->mGeometryMgr->cancelOcclusion(mOcclusionRequest);
}

// Moves the occlusion by walls towards its target, and asks for a new target if something has moved.
ZIRK_RESULT ChannelControlI::updateOcclusion(unsigned int mode, int elapsedMs, bool force, bool is3DOutdated)
{
    const Occlusion oldTarget = mGeometryOcclusionTarget;
    // Whether the occlusion jumps to its target. This is a function, because isNew() should only be called if needed:
    // for a group, it searches all channels.
    const auto mustJump = [&] { return force || isNew(); };
    bool hasNewTarget = false;
    if (!mSystem->mHasGeometry)
        mGeometryOcclusionTarget = {};
    else
    {
        GeometryMgr &geometry = *mSystem->mGeometryMgr;
        hasNewTarget = geometry.takeOcclusionResult(mOcclusionRequest, &mGeometryOcclusionTarget);
        if (is3DOutdated || force || mSystem->mGeometryChanged)
        {
            mFlags |= kControlAudibilityChanged;
            const ZIRK_VECTOR &listener = mSystem->mListener[0].mPosition;
            const ZIRK_VECTOR position = mode & ZIRK_3D_HEADRELATIVE ? mPosition + listener : mPosition;
            // If System::update also mixes, the host may call it faster than in real time. In that case, a result of
            // the geometry thread would come too late.
            if (mSystem->mMixesInUpdate || mustJump())
            {
                geometry.cancelOcclusion(mOcclusionRequest); // an earlier request was for an older position
                ZIRK_TRY(geometry.lineTestAll(listener, position, &mGeometryOcclusionTarget.direct,
                                              &mGeometryOcclusionTarget.reverb));
                hasNewTarget = true;
            }
            else
                geometry.requestOcclusion(mOcclusionRequest, position);
        }
    }
    if (hasNewTarget && mCallback)
    {
        const uint64_t oldHandle = mHandle;
        ZIRK_TRY(invokeCallback(ZIRK_CHANNELCONTROL_CALLBACK_OCCLUSION, &mGeometryOcclusionTarget.direct,
                                &mGeometryOcclusionTarget.reverb));
        ZIRK_REQUIRE(mHandle == oldHandle, ZIRK_ERR_BAD_HANDLE); // the callback has stopped the channel
        mGeometryOcclusionTarget = {clampTo01(mGeometryOcclusionTarget.direct),
                                    clampTo01(mGeometryOcclusionTarget.reverb)};
    }

    const int maxFadeMs = mSystem->mAdvancedSettings.geometryMaxFadeTime;
    const float fadeMs = maxFadeMs ? float(maxFadeMs) : kDefaultOcclusionFadeMs;
    // Moves the direct or the reverb occlusion towards its target. A new target sets a new speed.
    const auto moveTowards = [&](float current, float target, float previousTarget, float &speed)
    {
        const float difference = std::fabs(target - current);
        if (target != previousTarget)
            speed = std::max(difference / fadeMs, kMinOcclusionSpeed);
        const float step = speed * float(elapsedMs);
        if (difference <= step + kMinOcclusionSpeed || mustJump())
            return target;
        return current + std::copysign(step, target - current);
    };
    const Occlusion newOcclusion = {moveTowards(mGeometryOcclusion.direct, mGeometryOcclusionTarget.direct,
                                                oldTarget.direct, mGeometryOcclusionSpeed.direct),
                                    moveTowards(mGeometryOcclusion.reverb, mGeometryOcclusionTarget.reverb,
                                                oldTarget.reverb, mGeometryOcclusionSpeed.reverb)};
    return newOcclusion == mGeometryOcclusion ? ZIRK_OK
                                              : set3DOcclusionInternal(false, newOcclusion.direct, newOcclusion.reverb);
}

// Computes rolloff, cone gain and doppler factor for the nearest listener.
ZIRK_RESULT ChannelControlI::updateDistance(unsigned int mode)
{
    mFlags |= kControlAudibilityChanged;
    const bool headRelative = mode & ZIRK_3D_HEADRELATIVE;
    const Listener *nearest = nullptr;
    ZIRK_VECTOR relativePosition = {}; // from the nearest listener to the source
    for (int i = 0; i < mSystem->mNumListeners; ++i)
    {
        const Listener &listener = mSystem->mListener[i];
        const ZIRK_VECTOR listenerToSource = headRelative ? mPosition : mPosition - listener.mPosition;
        if (!nearest || dot(listenerToSource, listenerToSource) < dot(relativePosition, relativePosition))
        {
            nearest = &listener;
            relativePosition = listenerToSource;
        }
    }
    mDistance = length(relativePosition);

    float rolloff = 1;
    if (mSystem->m3DRolloffCallback)
    {
        const uint64_t oldHandle = mHandle;
        const bool isNested = mSystem->isInUserCallback(); // another callback of the host has started this sound
        if (!isNested)
            ZIRK_TRY(mSystem->enterUserCallback(false));
        rolloff = mSystem->m3DRolloffCallback(reinterpret_cast<ZIRK_CHANNELCONTROL *>(uintptr_t(oldHandle)), mDistance);
        if (!isNested)
            ZIRK_TRY(mSystem->leaveUserCallback());
        ZIRK_REQUIRE(mHandle == oldHandle, ZIRK_ERR_BAD_HANDLE); // the callback has stopped the channel
    }
    else if (mode & ZIRK_3D_ROLLOFF_CUSTOM)
        rolloff = customRolloff({mRolloffPoints, size_t(mNumRolloffPoints)}, mDistance);
    else
        ZIRK_TRY(Pan::calculateRolloff(rolloffOf(mode), &rolloff, mDistance, mMinDistance, mMaxDistance,
                                       mSystem->mRolloffScale));
    mRolloffGain = clampTo01(rolloff);

    mConeGain = coneGain(*this, relativePosition);

    mDopplerFactor = 1;
    const float dopplerScale = mSystem->mDopplerScale * mDopplerLevel;
    if (mSystem->mNumListeners == 1 && dopplerScale > 0 && mDistance > 0)
    {
        const ZIRK_VECTOR velocity = headRelative ? mVelocity : mVelocity - nearest->mVelocity;
        const float speedAway = dot(velocity, relativePosition) / mDistance; // from the listener
        const float speedOfSound = mSystem->mDistanceFactor * kSpeedOfSound;
        mDopplerFactor = std::max((speedOfSound - dopplerScale * speedAway) / speedOfSound, kMinDopplerFactor);
    }
    return ZIRK_OK;
}

bool ChannelControlI::isPannedByGroup() const
{
    const ChannelGroupI *group = mChannelGroupParent;
    while (group && !group->is3D())
        group = group->mChannelGroupParent;
    return group;
}

ZIRK_RESULT ChannelControlI::updatePanning(unsigned int mode)
{
    int inputs = 0;
    ZIRK_TRY(getSourceChannels(inputs));
    inputs = std::clamp(inputs, 1, ZIRK_MAX_CHANNEL_WIDTH);
    const int outputs = isPannedByGroup() ? 1 : mSystem->mSpeakerModeChannels;
    if (inputs == mPannedInputs && outputs == mPannedOutputs) // the matrix of the last call is still valid
        return ZIRK_OK;
    mPannedOutputs = outputs;
    if (mSystem->mSpeakerMode == ZIRK_SPEAKERMODE_RAW) // only the host knows where its speakers are
    {
        ZIRK_TRY(applyStoredMatrix());
        mPannedInputs = inputs;
        return ZIRK_OK;
    }

    // With a spread angle, a mono source is panned like a stereo source. The matrix then gets the mean of both columns.
    const bool isMonoSpread = inputs == 1 && outputs > 1 && mSpread != 0;
    const int columns = isMonoSpread ? 2 : inputs;
    float matrix[kKernelSize]; // one row of kKernelStride gains for each output
    std::fill_n(matrix, outputs * kKernelStride, 0.0f);
    if (mSystem->mSpeakerMode == ZIRK_SPEAKERMODE_MONO) // nothing to pan
        ZIRK_TRY(buildDefaultMixMatrix(matrix, false, outputs, inputs, m3DLevel));
    else if (outputs == 1) // input of a 3D group: the source's channels are added up, as panning would do
        std::fill_n(matrix, inputs, m3DLevel);
    else if (m3DLevel > 0)
    {
        Direction sourceDirection;
        ZIRK_TRY(directionOf(*mSystem, mPosition, mode & ZIRK_3D_HEADRELATIVE, &sourceDirection));
        for (int i = 0; i < columns; ++i)
            panToSpeakers(mSystem->mSpeakers, sourceDirection.turnedLeft(mSpread * positionInSpread(i, columns) / -2),
                          m3DLevel, matrix + i);
    }
    if (m3DLevel < 1) // the rest of the level plays in 2D, with the host's gains
        addThroughDefaultMix(matrix, false, outputs, mMixMatrix.mData ? mMixMatrix.numout() : columns, columns,
                             1 - m3DLevel, [this](int out, int in) { return hostGain(out, in); });
    // The low-frequency speaker is not panned: the host's gains apply there. A matrix with fewer than six outputs has
    // none for this speaker.
    if (mMixMatrix.mData && mMixMatrix.numout() >= 6 && mSystem->mSpeakers.isActive(ZIRK_SPEAKER_LOW_FREQUENCY))
        for (int i = 0; i < columns; ++i)
            matrix[ZIRK_SPEAKER_LOW_FREQUENCY * kKernelStride + i] = hostGain(ZIRK_SPEAKER_LOW_FREQUENCY, i);
    if (isMonoSpread)
        for (int out = 0; out < outputs; ++out)
            matrix[out * kKernelStride] = (matrix[out * kKernelStride] + matrix[out * kKernelStride + 1]) / 2;
    ZIRK_TRY(setMixMatrix(matrix, outputs, inputs, kKernelStride, false));
    mPannedInputs = inputs;
    return ZIRK_OK;
}
