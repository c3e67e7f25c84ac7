// Loads and unloads the sample data of a bank's events. Each event counts the banks that need its data: `retain...`
// raises this count, and `release...` lowers it. Preloaded data are those of events with the flag PreloadWithBank.
#include "manager/shadowbank.h"

#include "model/eventapidata.h"

ZIRK_RESULT ShadowBank::getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE &state)
{
    // mSampleLoadCount changes in the host's call, mRetainsSampleData only in the next update pass. Until then, the
    // state is "loading" or "unloading".
    if (!mRetainsSampleData)
        state = mSampleLoadCount > 0 ? ZIRK_QUORIN_LOADING_STATE_LOADING : ZIRK_QUORIN_LOADING_STATE_UNLOADED;
    else if (mSampleLoadCount <= 0)
        state = ZIRK_QUORIN_LOADING_STATE_UNLOADING;
    else
    {
        state = ZIRK_QUORIN_LOADING_STATE_LOADED;
        for (const EventModel *event : mBank->mModels.all<EventModel>())
        {
            const LoadingState eventState = event->mAPIData->getSampleLoadingState();
            if (eventState == LoadingState::Error || eventState == LoadingState::Loading)
            {
                state = ZIRK_QUORIN_LOADING_STATE(eventState);
                break;
            }
        }
    }
    return ZIRK_OK;
}

// Calls `method` for each event of the bank that has `eventFlag`, or for all events if `eventFlag` is 0. Failures are
// only logged.
template <class Method> static void callForEachEvent(const RuntimeBankModel &bank, uint32_t eventFlag, Method method)
{
    for (EventModel *event : bank.mModels.all<EventModel>())
        if (!eventFlag || event->mFlags & eventFlag)
            if (const ZIRK_RESULT result = (event->mAPIData.get()->*method)())
                trace(result, __FILE__, __LINE__);
}

void ShadowBank::retainSampleData()
{
    if (!std::exchange(mRetainsSampleData, true))
        callForEachEvent(*mBank, 0, &EventModelAPIData::incrementBankLoadCount);
}

void ShadowBank::releaseSampleData()
{
    if (std::exchange(mRetainsSampleData, false))
        callForEachEvent(*mBank, 0, &EventModelAPIData::decrementBankLoadCount);
}

void ShadowBank::retainPreloadedData()
{
    if (!std::exchange(mRetainsPreloadedData, true))
        callForEachEvent(*mBank, EventModel::PreloadWithBank, &EventModelAPIData::incrementBankLoadCount);
}

void ShadowBank::releasePreloadedData()
{
    if (std::exchange(mRetainsPreloadedData, false))
        callForEachEvent(*mBank, EventModel::PreloadWithBank, &EventModelAPIData::decrementBankLoadCount);
}
