#include "model/waveform.h"

#include "runtime/debug.h"

void LooseWaveformResourceModel::serialize(BankStream &s)
{
    const BankScope item{s, "LWAV"};
    s.serialize(mID, mPath);
    s.serializeSince(70, mLoadingMode);
    s.serializeSince(99, mLooseValue); // unused
}

void BankWaveformResourceModel::serialize(BankStream &s)
{
    const BankScope item{s, "WAV "};
    s.serialize(mID);
    const BankScope element{s};
    s.serialize(mSource);
    s.serializeSince(70, mLoadingMode);
    if (s.isReading())
        mSource.mBank = s.mBank;
}

const WaveformSource *BankWaveformResourceModel::findBankSource(BankTag tag) const
{
    if (tag && mSource.mBank && getSourceBankTag(mSource) == tag)
        return &mSource;
    for (const WaveformSource &source : mSourceList)
        if (tag && getSourceBankTag(source) == tag)
            return &source;
    return mSource.mBank ? &mSource : mSourceList.isEmpty() ? nullptr : mSourceList.begin();
}

ZIRK_RESULT BankWaveformResourceModel::addBankSource(const BankWaveformResourceModel &duplicate)
{
    ZIRK_ASSERT_TEXT(duplicate.mSource.mBank, "model->mSource.mBank", ZIRK_ERR_INTERNAL_FAULT);
    for (const WaveformSource &source : mSourceList)
        ZIRK_ASSERT_TEXT(duplicate.mSource.mBank != source.mBank, "model->mSource.mBank != mSourceList[i].mBank",
                         ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(mSourceList.pushBack(duplicate.mSource));
    return ZIRK_OK;
}

ZIRK_RESULT BankWaveformResourceModel::removeBankSource(const RuntimeBankModel &bank)
{
    for (int i = 0; i < mSourceList.count(); ++i)
        if (mSourceList[i].mBank == &bank)
        {
            ZIRK_TRY(mSourceList.removeAt(i));
            break;
        }
    if (mSource.mBank == &bank)
        mSource.mBank = nullptr;
    if (mInstance)
        ZIRK_TRY(mInstance->bankSourceRemoved(bank));
    return ZIRK_OK;
}
