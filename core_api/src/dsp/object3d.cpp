#include "dsp/object3d.h"

#include <algorithm>

ZIRK_RESULT Object3DVoice::create(SystemCore *system, Object3DVoice **voice)
{
    ZIRK_ASSERT_TEXT(voice, "handle", ZIRK_ERR_BAD_ARGUMENT);
    Owned<Object3DVoice> created = make<Object3DVoice>(system);
    ZIRK_REQUIRE(created, ZIRK_ERR_NO_MEMORY);
    const uint32_t blockSize = system->mDSPBlockSize;
    created->mNumSlots = system->mDSPBufferLength / blockSize;
    created->mSlots = makeArray<Object3DSlot>(created->mNumSlots);
    created->mSamples = static_cast<float *>(
        MemPool::global().callocAligned(uint64_t(created->mNumSlots) * blockSize * sizeof(float), 16));
    ZIRK_REQUIRE(created->mSlots && created->mSamples, ZIRK_ERR_NO_MEMORY);
    for (uint32_t i = 0; i < created->mNumSlots; ++i)
        created->mSlots[i].mBuffer = created->mSamples + size_t(i) * blockSize;

    SystemCrit lock{system, CRIT_OBJECT3D};
    ZIRK_TRY(system->mObject3DList.pushBack(created.get()));
    *voice = created.release();
    return ZIRK_OK;
}

Object3DVoice::~Object3DVoice()
{
    MemPool::global().freeAligned(mSamples);
}

Object3DSlot *Object3DVoice::prepare()
{
    ZIRK_CHECK_TEXT(mConnection.mSystem->isInMixerThread(), "isInMixerThread()");
    const uint32_t current = mConnection.mSystem->mObject3DWriteSlot % mNumSlots;
    Object3DSlot &slot = mSlots[current];
    const Object3DSlot &previous = mSlots[(current + mNumSlots - 1) % mNumSlots];
    slot.mGain = previous.mGain;
    slot.mSpread = previous.mSpread;
    slot.mPriority = previous.mPriority;
    std::copy(std::begin(previous.mMatrix), std::end(previous.mMatrix), slot.mMatrix);
    slot.mPosition = previous.mPosition;
    return &slot;
}

void Object3DVoice::commit(Object3DSlot *info)
{
    ZIRK_CHECK_TEXT(mConnection.mSystem->isInMixerThread(), "isInMixerThread()");
    ZIRK_CHECK(info->mGain >= 0.0f && info->mGain <= 1.0f);
    ZIRK_CHECK(info->mSpread >= 0.0f && info->mSpread <= 360.0f);
    ZIRK_CHECK(info->mPriority >= 0.0f && info->mPriority <= 1.0f);
    info->mValid.store(true, std::memory_order_release);
}

bool Object3DVoice::hasData() const
{
    return std::any_of(&mSlots[0], &mSlots[0] + mNumSlots,
                       [](const Object3DSlot &slot) { return slot.mValid.load(std::memory_order_acquire); });
}
