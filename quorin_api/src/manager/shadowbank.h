// The shadow of a bank: the copy of its state that the host's threads see. The shadow and its handle exist from the
// host's call that loads the bank until the bank is completely unloaded.
#pragma once
#include "bank/runtimebank.h"
#include "command/handle.h"
#include "zirk_quorin_common.h"

class ShadowBank final : public Handled<Kind::Bank>, public ListNode<ShadowBank>
{
public:
    bool isLoaded() const { return mLoadResult == ZIRK_OK; }
    bool hasLoadBegun() const { return mBank || mLoadResult != ZIRK_ERR_NOT_YET_READY; }
    ZIRK_RESULT getLoadingState(ZIRK_QUORIN_LOADING_STATE &state)
    {
        state = mState;
        return mState == ZIRK_QUORIN_LOADING_STATE_ERROR ? mLoadResult : ZIRK_OK;
    }
    ZIRK_RESULT getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE &state);

    // --- On the update thread, with the API lock. `retain` loads the sample data of the bank's events and keeps the
    // data in memory. `release` allows the data to be unloaded. If the data of one event can't be loaded, the other
    // events are not affected.
    void retainSampleData();
    void releaseSampleData();
    // The same, only for events whose sample data is loaded together with the bank (EventModel::PreloadWithBank).
    void retainPreloadedData();
    void releasePreloadedData();

    // These are guarded by the API lock.
    Owned<RuntimeBankModel> mBank; // null until the load begins
    ZIRK_QUORIN_LOADING_STATE mState = ZIRK_QUORIN_LOADING_STATE_LOADING;
    ZIRK_RESULT mLoadResult = ZIRK_ERR_NOT_YET_READY;
    void *mUserData = nullptr;
    int mSampleLoadCount = 0; // how often the host has requested the sample data, minus the unloads

    // These belong to the update thread.
    bool mRetainsSampleData = false;    // retainSampleData was called, releaseSampleData not yet
    bool mRetainsPreloadedData = false; // the same for retainPreloadedData and releasePreloadedData
    bool mIsLoading = false;            // the loader is reading the bank
    bool mIsUnloading = false;          // an unload was requested, and is done as soon as possible
    bool mIsWaitingForReaders = false;  // the bank is unloaded, except for the data that threads still read
};
