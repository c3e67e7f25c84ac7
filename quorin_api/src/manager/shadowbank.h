// A bank as the host knows it: the handle, which is there before the bank is loaded and until it has gone.
#pragma once
#include "bank/runtimebank.h"
#include "command/handle.h"
#include "zirk_quorin_common.h"

class ShadowBank final : public Handled<Kind::Bank>, public ListNode<ShadowBank>
{
public:
    bool isLoaded() const { return mLoadResult == ZIRK_OK; }
    bool hasBegun() const { return mBank || mLoadResult != ZIRK_ERR_NOT_YET_READY; }
    // The load; an unload may have been asked for meanwhile.
    bool hasEnded() const { return mLoadResult != ZIRK_ERR_NOT_YET_READY || mState == ZIRK_QUORIN_LOADING_STATE_ERROR; }
    ZIRK_RESULT getLoadingState(ZIRK_QUORIN_LOADING_STATE &state)
    {
        state = mState;
        return mState == ZIRK_QUORIN_LOADING_STATE_ERROR ? mLoadResult : ZIRK_OK;
    }
    ZIRK_RESULT getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE &state);

    // --- The update thread, with the API lock. A failing event doesn't keep the others from being counted.
    void holdSampleData();
    void releaseSampleData();
    void holdPreloadedEvents(); // those that load with their bank
    void releasePreloadedEvents();

    // All of it is guarded by the API lock.
    Owned<RuntimeBankModel> mBank; // null until the load begins
    ZIRK_QUORIN_LOADING_STATE mState = ZIRK_QUORIN_LOADING_STATE_LOADING;
    ZIRK_RESULT mLoadResult = ZIRK_ERR_NOT_YET_READY;
    void *mUserData = nullptr;
    int mSampleLoadCount = 0; // as the host has asked; the update thread follows

    // The update thread's.
    bool mHoldsSampleData = false;
    bool mHoldsPreloadedEvents = false;
    bool mIsLoading = false;   // with the loader
    bool mIsUnloading = false; // as soon as that is possible
    bool mIsLeaving = false;   // all of it has gone but what threads still read
    uint32_t mLastSound = 0;   // that may be among it; see SoundLoader::haveGone
};
