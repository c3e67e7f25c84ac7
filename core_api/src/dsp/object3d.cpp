/*
 * Passes a voice's blocks from the mixer thread to the output through a ring of slots. prepare()
 * picks the current slot and presets it with the last committed place. After the unit has filled
 * it, commit() keeps its place for later blocks and marks it valid, which hasData() looks for.
 */
#include "dsp/object3d.h"

#include <algorithm>

ZIRK_RESULT Object3DVoice::create(SystemCore *system, Object3DVoice **voice)
{
    ZIRK_ASSERT_TEXT(voice, "handle", ZIRK_ERR_BAD_ARGUMENT);
    Owned<Object3DVoice> created = make<Object3DVoice>(system);
    ZIRK_REQUIRE(created, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(created->makeSlots(system->mBlocksAhead));
    SystemCrit lock{system, CRIT_OBJECT3D};
    // `created` still owns the voice here, so a failed insertion deletes it.
    ZIRK_TRY(system->mObject3DList.pushBack(created.get()));
    *voice = created.release();
    return ZIRK_OK;
}

ZIRK_RESULT Object3DVoice::makeSlots(uint32_t count)
{
    const uint32_t blockSize = mConnection.mSystem->mDSPBlockSize;
    OwnedArray<Object3DSlot> slots = makeArray<Object3DSlot>(count);
    mSamples = makeAlignedArray<float>(uint64_t(count) * blockSize);
    mSlots = std::move(slots);
    // A count of 0 also ends in ZIRK_ERR_NO_MEMORY, so prepare() never divides by zero after a
    // success.
    mNumSlots = mSlots && mSamples ? count : 0;
    ZIRK_REQUIRE(mNumSlots, ZIRK_ERR_NO_MEMORY);
    for (uint32_t i = 0; i < count; ++i)
        mSlots[i].mBuffer = mSamples.get() + size_t(i) * blockSize;
    return ZIRK_OK;
}

Object3DSlot *Object3DVoice::prepare()
{
    ZIRK_CHECK_TEXT(mConnection.mSystem->isInMixerThread(), "isInMixerThread()");
    // With 4 slots, write slot 9 uses index 1.
    Object3DSlot &slot = mSlots[mConnection.mSystem->mObject3DWriteSlot % mNumSlots];
    // Copies only the base part; mValid, mIsEnd and mBuffer stay untouched.
    static_cast<Object3DPlace &>(slot) = mCommittedPlace;
    return &slot;
}

void Object3DVoice::commit(Object3DSlot *info)
{
    ZIRK_CHECK_TEXT(mConnection.mSystem->isInMixerThread(), "isInMixerThread()");
    ZIRK_CHECK(info->mGain >= 0.0f && info->mGain <= 1.0f);
    ZIRK_CHECK(info->mSpread >= 0.0f && info->mSpread <= 360.0f);
    ZIRK_CHECK(info->mPriority >= 0.0f && info->mPriority <= 1.0f);
    mCommittedPlace = *info;
    // Must come last: a reader that acquires true then also sees the samples and place.
    info->mValid.store(true, std::memory_order_release);
}

bool Object3DVoice::hasData() const
{
    return std::any_of(&mSlots[0], &mSlots[0] + mNumSlots,
                       [](const Object3DSlot &slot) { return slot.mValid.load(std::memory_order_acquire); });
}
