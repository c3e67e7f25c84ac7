// Decides which 3D object voices the device renders as objects of its own, and mixes the others into the speakers.
//
// Some devices position a few sounds in 3D themselves. The device calls such a sound an object, and has a fixed number
// of them. The most important voices get these objects. Each voice has a ring of slots, one for each block that the
// mixer renders ahead. A slot is valid from the time when the mixer has filled it until the output has read all of it.
#include "core/systemcore.h"
#include "dsp/object3d.h"
#include "output/output.h"

#include <algorithm>
#include <cstring>

constexpr float kNoDataRank = 10.0f; // sorts voices without data before all others

// Divides the next `frames` frames at the ends of the slots, and calls visit(slot, offset, length, framesBefore) for
// each part. `framesBefore` is the number of frames before this part.
template <class Visit>
static void forEachSlotPart(uint32_t slot, uint32_t offset, uint32_t frames, const SystemCore &system, Visit visit)
{
    for (uint32_t framesBefore = 0; framesBefore < frames;)
    {
        const uint32_t length = std::min(frames - framesBefore, system.mDSPBlockSize - offset);
        visit(slot, offset, length, framesBefore);
        framesBefore += length;
        offset += length;
        if (offset == system.mDSPBlockSize)
        {
            offset = 0;
            slot = (slot + 1) % system.mBlocksAhead;
        }
    }
}

// Sorts the voices by priority. The most important voices come last: they get the objects of the device.
void Output::rankObjects3D(uint32_t frames)
{
    for (Object3DVoice *voice : mSystem->mObject3DList)
    {
        voice->mRank = kNoDataRank; // the lowest rank is the most important voice
        forEachSlotPart(mObject3DReadSlot, mObject3DReadOffset, frames, *mSystem,
                        [&](uint32_t index, uint32_t, uint32_t, uint32_t)
                        {
                            const Object3DSlot &slot = voice->mSlots[index];
                            if (voice->mRank == kNoDataRank && slot.mValid.load(std::memory_order_acquire))
                                voice->mRank = slot.mPriority;
                        });
    }
    mSystem->mObject3DList.sort([](const Object3DVoice &a, const Object3DVoice &b) { return a.mRank > b.mRank; });
}

// If the voice has ended without a fade-out, writes one into the slot after the last valid slot. A voice ends in this
// way when its unit is removed from the graph.
void Output::fadeOutEndedObject3D(Object3DVoice &voice, uint32_t frames) const
{
    forEachSlotPart(mObject3DReadSlot, mObject3DReadOffset, frames, *mSystem,
                    [&](uint32_t index, uint32_t offset, uint32_t, uint32_t)
                    {
                        if (offset > 0) // the start of the slot has already been read
                            return;
                        Object3DSlot &slot = voice.mSlots[index];
                        const uint32_t length = mSystem->mDSPBlockSize;
                        if (slot.mValid.load(std::memory_order_acquire))
                        {
                            voice.mLastPlace = slot;
                            voice.mLastFrames.set(slot.mBuffer, 1, length);
                        }
                        else if (!voice.mLastFrames.isSilent())
                        {
                            static_cast<Object3DPlace &>(slot) = voice.mLastPlace;
                            std::fill_n(slot.mBuffer, length, 0.0f);
                            voice.mLastFrames.fadeOut(slot.mBuffer, length);
                            voice.mLastFrames.mNumChannels = 0; // the fade-out is done
                            slot.mIsEnd = true;
                            slot.mValid.store(true, std::memory_order_release);
                        }
                    });
}

// Reads `frames` frames of the voice. The device takes one position for all of them: the position in the first valid
// slot.
bool Output::readObject3D(const Object3DVoice &voice, float *samples, uint32_t frames,
                          ZIRK_OUTPUT_OBJECT3DINFO *info) const
{
    bool hasData = false;
    forEachSlotPart(mObject3DReadSlot, mObject3DReadOffset, frames, *mSystem,
                    [&](uint32_t index, uint32_t offset, uint32_t length, uint32_t framesBefore)
                    {
                        const Object3DSlot &slot = voice.mSlots[index];
                        if (!slot.mValid.load(std::memory_order_acquire))
                        {
                            memset(samples + framesBefore, 0, length * sizeof(float));
                            return;
                        }
                        memcpy(samples + framesBefore, slot.mBuffer + offset, length * sizeof(float));
                        if (std::exchange(hasData, true))
                            return;
                        info->position = slot.mPosition;
                        info->gain = slot.mGain;
                        info->spread = slot.mSpread;
                        info->priority = slot.mPriority;
                    });
    return hasData;
}

// The length of the crossfade when a voice moves from an object of the device to the speakers, or back. The crossfade
// ends within one read of the device, which has `framesInRead` frames.
static uint32_t crossfadeFrames(uint32_t framesInRead)
{
    return std::min(framesInRead, kRampSamples);
}

// Fades the object in or out, while mixObject3D() fades the same voice out or in on the speakers.
void Output::fadeObject3D(float *samples, uint32_t frames, Crossfade crossfade)
{
    if (crossfade == Crossfade::None)
        return;
    const uint32_t length = crossfadeFrames(frames);
    for (uint32_t i = 0; i < length; ++i)
        samples[i] *= float(crossfade == Crossfade::ToObject ? i : length - i) / float(length);
    if (crossfade == Crossfade::ToSpeakers)
        std::fill(samples + length, samples + frames, 0.0f);
}

// Mixes the voice into the speakers with the gains of each slot, and frees the slots that have been read to their end.
// `mix` is null while the voice only plays as an object. The gains ramp from one slot to the next, but a new sound
// starts at its own gains.
ZIRK_RESULT Output::mixObject3D(Object3DVoice &voice, const float *samples, uint32_t frames, float *mix, int channels,
                                Crossfade crossfade)
{
    ZIRK_RESULT result = ZIRK_OK;
    const uint32_t maxRampFrames = crossfade == Crossfade::None ? kRampSamples : crossfadeFrames(frames);
    forEachSlotPart(
        mObject3DReadSlot, mObject3DReadOffset, frames, *mSystem,
        [&](uint32_t index, uint32_t offset, uint32_t length, uint32_t framesBefore)
        {
            Object3DSlot &slot = voice.mSlots[index];
            const bool isHeard = slot.mValid.load(std::memory_order_acquire);
            const uint32_t rampFrames = std::exchange(voice.mWasHeard, isHeard && !slot.mIsEnd) ? maxRampFrames : 0;
            if (isHeard)
            {
                float gains[ZIRK_MAX_CHANNEL_WIDTH] = {};
                std::copy(std::begin(slot.mMatrix), std::end(slot.mMatrix), gains);
                voice.mConnection.setMixMatrix(gains, mSystem->mSpeakerModeChannels, 1, 1, rampFrames,
                                               /*queued*/ false);
                voice.mConnection.setMix(crossfade == Crossfade::ToObject ? 0.0f : slot.mGain,
                                         {.ramp = rampFrames,
                                          .isQueued = false,
                                          .isFromSilence = crossfade == Crossfade::ToSpeakers && !framesBefore});
                if (mix && result == ZIRK_OK)
                    result = voice.mConnection.mix(mix + size_t(framesBefore) * uint32_t(channels),
                                                   samples + framesBefore, channels, 1, length, /*overwrite*/ false);
            }
            if (isHeard && offset + length == mSystem->mDSPBlockSize)
            {
                slot.mIsEnd = false;
                slot.mValid.store(false, std::memory_order_release);
            }
        });
    return result;
}

// If a voice gets or loses an object of the device while it is heard, the voice crossfades: for one read of the device,
// it plays both as an object and on the speakers. So when a voice loses its object, no other voice can get this object
// before the next read.
ZIRK_RESULT Output::updateObjects3D(float *buffer, int channels, uint32_t bufferFrames, uint32_t validFrames)
{
    SystemCrit lock{mSystem, CRIT_OBJECT3D};
    IntrusiveList<Object3DVoice> &voices = mSystem->mObject3DList;
    if (!voices.isEmpty())
    {
        int maxObjects = 0;
        if (mDescription.object3dgetinfo && mDescription.object3dalloc && mDescription.object3dfree &&
            mDescription.object3dupdate)
            ZIRK_TRY(mDescription.object3dgetinfo(&mState, &maxObjects));
        // The first voices in the list don't get an object: rankObjects3D() sorts the most important ones to the end.
        const int voicesWithoutObject = std::max(voices.count() - std::max(maxObjects, 0), 0);
        int objectsInUse = 0;
        for (Object3DVoice *voice : voices)
        {
            fadeOutEndedObject3D(*voice, validFrames);
            objectsInUse += voice->mContext != nullptr;
        }
        if (maxObjects > 0 && voicesWithoutObject > 0)
            rankObjects3D(validFrames);

        float *samples = mObjectBuffer.get(bufferFrames);
        ZIRK_REQUIRE(samples, ZIRK_ERR_NO_MEMORY);
        std::fill(samples + validFrames, samples + bufferFrames, 0.0f);
        int voiceIndex = 0;
        for (auto nextVoice = voices.begin(); nextVoice != voices.end(); ++voiceIndex)
        {
            Object3DVoice *voice = *nextVoice;
            ++nextVoice;
            ZIRK_OUTPUT_OBJECT3DINFO info = {.buffer = samples, .bufferlength = bufferFrames};
            const bool hasData = readObject3D(*voice, samples, validFrames, &info);
            // `voice->mContext` is the voice's object of the device, or null.
            const bool shouldBeObject = hasData && voiceIndex >= voicesWithoutObject;
            const bool wasObject = std::exchange(voice->mPlaysAsObject, false);
            // A voice that loses its object keeps the object for this read, in which it crossfades to the speakers.
            if (voice->mContext && !shouldBeObject && !(hasData && wasObject))
            {
                freeObject3D(voice);
                --objectsInUse;
            }
            if (!voice->mContext && shouldBeObject && objectsInUse < maxObjects)
            {
                mDescription.object3dalloc(&mState, &voice->mContext);
                objectsInUse += voice->mContext != nullptr;
            }
            voice->mPlaysAsObject = shouldBeObject && voice->mContext;

            Crossfade crossfade = Crossfade::None;
            if (hasData && voice->mWasHeard && voice->mPlaysAsObject != wasObject)
                crossfade = voice->mPlaysAsObject ? Crossfade::ToObject : Crossfade::ToSpeakers;
            const bool isOnSpeakers = !voice->mPlaysAsObject || crossfade != Crossfade::None;
            ZIRK_TRY(mixObject3D(*voice, samples, validFrames, isOnSpeakers ? buffer : nullptr, channels, crossfade));
            if (voice->mPlaysAsObject || crossfade != Crossfade::None)
            {
                fadeObject3D(samples, validFrames, crossfade);
                mDescription.object3dupdate(&mState, voice->mContext, &info);
            }
            if (!hasData && voice->mFinished && !voice->hasData())
                Owned<Object3DVoice>{voice}; // deletes the voice
        }
    }

    const uint32_t newOffset = mObject3DReadOffset + validFrames;
    mObject3DReadOffset = newOffset % mSystem->mDSPBlockSize;
    mObject3DReadSlot = (mObject3DReadSlot + newOffset / mSystem->mDSPBlockSize) % mSystem->mBlocksAhead;
    return ZIRK_OK;
}

void Output::freeObject3D(Object3DVoice *voice)
{
    if (voice->mContext)
        mDescription.object3dfree(&mState, voice->mContext);
    voice->mContext = nullptr;
    voice->mPlaysAsObject = false;
}

void Output::freeObjects3D()
{
    SystemCrit lock{mSystem, CRIT_OBJECT3D};
    for (Object3DVoice *voice : mSystem->mObject3DList)
        freeObject3D(voice);
}
