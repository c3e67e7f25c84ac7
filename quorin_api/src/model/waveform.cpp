// A waveform can be in several loaded banks. Its model has a "source" for each of these banks: the bank, and the place
// of the waveform in the bank. mSource belongs to the bank that was loaded first, and mSourceList has those of all
// others. When a bank is loaded, it gets a number, its tag.
//
// A loose waveform is in an audio file of its own, not in a bank.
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

// Returns the source in the bank with this tag, or else in any other loaded bank. Null if there is none.
const WaveformSource *BankWaveformResourceModel::findBankSource(BankTag tag) const
{
    if (tag && mSource.mBank && getSourceBankTag(mSource) == tag)
        return &mSource;
    for (const WaveformSource &source : mSourceList)
        if (tag && getSourceBankTag(source) == tag)
            return &source;
    return mSource.mBank ? &mSource : mSourceList.isEmpty() ? nullptr : mSourceList.begin();
}

// Called when another bank with this waveform was loaded. `duplicate` is the waveform's model from that bank.
ZIRK_RESULT BankWaveformResourceModel::addBankSource(const BankWaveformResourceModel &duplicate)
{
    ZIRK_ASSERT_TEXT(duplicate.mSource.mBank, "model->mSource.mBank", ZIRK_ERR_INTERNAL_FAULT);
    for (const WaveformSource &source : mSourceList)
        ZIRK_ASSERT_TEXT(duplicate.mSource.mBank != source.mBank, "model->mSource.mBank != mSourceList[i].mBank",
                         ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(mSourceList.pushBack(duplicate.mSource));
    return ZIRK_OK;
}

// Called when one of the waveform's banks is unloaded.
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
