/*
 * Mixes mono objects and a bed into interleaved blocks for the speakers of the device. After
 * init(), each mixObject() call adds one object to mMix, with target gains from computeGains().
 * finishBlock() adds the bed and swaps the two buffers, so the block it returns stays intact while
 * the next one is mixed, until finishBlock() is called again.
 */
#include "output/spatialrenderer.h"
#include "core/vector.h"
#include "dsp/mix_kernels.h"
#include "runtime/debug.h"

#include <algorithm>

ZIRK_RESULT SpatialRenderer::init(const SpeakerConfiguration &speakers, uint32_t blockFrames)
{
    ZIRK_TRY(mSpeakerRing.init(speakers.kinds, speakers.angles));
    if (mSpeakerRing.hasHeight())
        ZIRK_TRY(mHeightSpeakerRing.initFromLayout(mSpeakerRing, ~0u, /*heightRing*/ true));
    mChannels = speakers.channels();
    mBlockFrames = blockFrames;
    ZIRK_TRY(buildDefaultMixMatrix(mBedMatrix, /*isRaw*/ false, mChannels, kBedChannels, 1));
    const uint64_t samples = uint64_t(blockFrames) * uint32_t(mChannels);
    mMix = makeArray<float>(samples);
    mFinishedBlock = makeArray<float>(samples);
    return mMix && mFinishedBlock ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

SpatialRenderer::Object *SpatialRenderer::allocateObject()
{
    const auto freeObject =
        std::find_if(mObjects, std::end(mObjects), [](const Object &object) { return !object.isUsed; });
    if (freeObject == std::end(mObjects))
        return nullptr;
    *freeObject = {.isUsed = true};
    return freeObject;
}

// The higher an object is, the more of it moves from the speakers around the listener to the height speakers. Without
// height speakers, a higher object becomes wider instead, until it surrounds the listener.
void SpatialRenderer::computeGains(const ZIRK_OUTPUT_OBJECT3DINFO &info, float *gains) const
{
    const float distance = length(info.position);
    // An object exactly at the listener has no direction. Straight up avoids the division by 0,
    // and gives the object the full height or the full width below.
    const ZIRK_VECTOR directionVector = distance > 0 ? info.position * (1 / distance) : ZIRK_VECTOR{0, 1, 0};
    const float azimuthDegrees = std::atan2(directionVector.x, directionVector.z) * kDegreesPerRadian;
    const float height = std::clamp(directionVector.y, -1.0f, 1.0f); // 1 above the listener, -1 below
    // The sign of the height is dropped, so objects below the listener widen too: a height of 0.5
    // or -0.5 gives 180 degrees.
    if (!mSpeakerRing.hasHeight())
        return mSpeakerRing.panToDirection(true, 1, gains, azimuthDegrees, std::fabs(height) * 360, info.gain);
    const float upwardPart = std::max(height, 0.0f);
    // The squares of the two factors add up to 1, which keeps the power constant: an upward part
    // of 0.6 leaves 0.8 for the ring around the listener. Objects below the listener have an
    // upward part of 0 and stay in that ring.
    mSpeakerRing.panToDirection(true, 1, gains, azimuthDegrees, 0, info.gain * std::sqrt(1 - upwardPart * upwardPart));
    mHeightSpeakerRing.panToDirection(true, 1, gains, azimuthDegrees, 0, info.gain * upwardPart);
}

void SpatialRenderer::mixObject(Object &object, const ZIRK_OUTPUT_OBJECT3DINFO &info)
{
    float gains[ZIRK_SPEAKER_MAX] = {};
    computeGains(info, gains);
    // A new object starts at its target gains, since it has no previous block to ramp from.
    if (!object.hasPlayed)
        std::copy_n(gains, mChannels, object.gains);
    object.hasPlayed = true;
    const uint32_t frames = std::min(info.bufferlength, mBlockFrames);
    for (int channel = 0; channel < mChannels; ++channel)
    {
        float gain = object.gains[channel];
        // The gain is raised before each sample is multiplied, so the last frame gets the target.
        // From 0.2 to 0.6 over 4 frames, the gains are 0.3, 0.4, 0.5 and 0.6.
        const float gainStep = (gains[channel] - gain) / float(frames);
        object.gains[channel] = gains[channel];
        // Skips a channel that is silent and stays so. A fade to or from 0 is still mixed.
        if (gain == 0 && gainStep == 0)
            continue;
        float *out = mMix.get() + channel;
        for (uint32_t i = 0; i < frames; ++i, out += mChannels)
            *out += info.buffer[i] * (gain += gainStep);
    }
}

float *SpatialRenderer::finishBlock(const float *bed)
{
    // Adds the bed to the objects.
    gMixKernels[kMixAnyToAny](bed, mMix.get(), mBlockFrames, mBedMatrix, kBedChannels, mChannels, /*overwrite*/ false);
    std::swap(mMix, mFinishedBlock);
    // The swapped buffer still holds an older block, and mixObject() only adds to what is there.
    std::fill_n(mMix.get(), size_t(mBlockFrames) * size_t(mChannels), 0.0f);
    return mFinishedBlock.get();
}
