// The shadow of a bank: what the host sees of it. The host gets its handle before the bank is loaded. The handle is
// valid until the bank is completely unloaded.
#pragma once
#include "bank/runtimebank.h"
#include "command/handle.h"
#include "zirk_quorin_common.h"

class ShadowBank final : public Handled<Kind::Bank>, public ListNode<ShadowBank>
{
public:
    bool isLoaded() const { return mLoadResult == ZIRK_OK; }
    bool hasLoadBegun() const { return mBank || mLoadResult != ZIRK_ERR_NOT_YET_READY; }
    // Also true if the load has failed, or if the host has requested an unload meanwhile.
    bool hasLoadEnded() const
    {
        return mLoadResult != ZIRK_ERR_NOT_YET_READY || mState == ZIRK_QUORIN_LOADING_STATE_ERROR;
    }
    ZIRK_RESULT getLoadingState(ZIRK_QUORIN_LOADING_STATE &state)
    {
        state = mState;
        return mState == ZIRK_QUORIN_LOADING_STATE_ERROR ? mLoadResult : ZIRK_OK;
    }
    ZIRK_RESULT getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE &state);

    // --- Request and release the sample data of all events in the bank. If the data of one event can't be loaded, the
    // others aren't affected. Only for the update pass, which must hold the API lock.
    void retainSampleData();
    void releaseSampleData();
    void retainPreloadedData(); // only for events with the flag PreloadWithBank
    void releasePreloadedData();

    // These are guarded by the API lock.
    Owned<RuntimeBankModel> mBank; // null until the load begins
    ZIRK_QUORIN_LOADING_STATE mState = ZIRK_QUORIN_LOADING_STATE_LOADING;
    ZIRK_RESULT mLoadResult = ZIRK_ERR_NOT_YET_READY; // ZIRK_ERR_NOT_YET_READY until the load has ended
    void *mUserData = nullptr;
    int mSampleLoadCount = 0; // calls of loadSampleData minus calls of unloadSampleData

    // Only the update pass uses these.
    bool mRetainsSampleData = false;
    bool mRetainsPreloadedData = false;
    bool mIsLoading = false;           // the loader is reading the bank
    bool mIsUnloading = false;         // the bank will be unloaded as soon as possible
    bool mIsWaitingForReaders = false; // only the data that other threads are still reading isn't freed yet
    uint32_t mLastPendingSound = 0;    // postponed releases that the unload waits for; see SoundLoader::areReleased
};
