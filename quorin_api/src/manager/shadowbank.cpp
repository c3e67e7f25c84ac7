#include "manager/shadowbank.h"

#include "model/eventapidata.h"

ZIRK_RESULT ShadowBank::getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE &state)
{
    if (!mRetainsSampleData)
        state = mSampleLoadCount > 0 ? ZIRK_QUORIN_LOADING_STATE_LOADING : ZIRK_QUORIN_LOADING_STATE_UNLOADED;
    else if (mSampleLoadCount <= 0)
        state = ZIRK_QUORIN_LOADING_STATE_UNLOADING;
    else
    {
        state = ZIRK_QUORIN_LOADING_STATE_LOADED;
        for (const EventModel *event : mBank->mModels.all<EventModel>())
        {
            const LoadingState samples = event->mAPIData->getSampleLoadingState();
            if (samples == LoadingState::Error || samples == LoadingState::Loading)
            {
                state = ZIRK_QUORIN_LOADING_STATE(samples);
                break;
            }
        }
    }
    return ZIRK_OK;
}

// Calls the method `step` for each event of the bank that has `flag`, or for all events if `flag` is 0. Failures are
// only logged.
template <class Step> static void eachEvent(const RuntimeBankModel &bank, uint32_t flag, Step step)
{
    for (EventModel *event : bank.mModels.all<EventModel>())
        if (!flag || event->mFlags & flag)
            if (const ZIRK_RESULT result = (event->mAPIData.get()->*step)())
                trace(result, __FILE__, __LINE__);
}

void ShadowBank::retainSampleData()
{
    if (!std::exchange(mRetainsSampleData, true))
        eachEvent(*mBank, 0, &EventModelAPIData::incrementBankLoadCount);
}

void ShadowBank::releaseSampleData()
{
    if (std::exchange(mRetainsSampleData, false))
        eachEvent(*mBank, 0, &EventModelAPIData::decrementBankLoadCount);
}

void ShadowBank::retainPreloadedData()
{
    if (!std::exchange(mRetainsPreloadedData, true))
        eachEvent(*mBank, EventModel::PreloadWithBank, &EventModelAPIData::incrementBankLoadCount);
}

void ShadowBank::releasePreloadedData()
{
    if (std::exchange(mRetainsPreloadedData, false))
        eachEvent(*mBank, EventModel::PreloadWithBank, &EventModelAPIData::decrementBankLoadCount);
}
