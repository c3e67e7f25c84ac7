#include "bank/waveformsamples.h"

#include "bank/resourceloader.h"
#include "runtime/debug.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"
#include "runtime/memory_tracking.h"
#include "sound/soundi.h"
#include "zirk.hpp"

using LoadState = SampleInstance::LoadState;

// --- One sample

SampleInstance::SampleInstance(WaveformSamples &waveformSamples, const WaveformSource *source)
    : mWaveformSamples(waveformSamples),
      mBankTag(source ? getSourceBankTag(*source) : 0),
      mIsInBank(source),
      mBankLocation(source && source->mBank ? source->mBank->mFile.location() : BankSource::File)
{
}

const ZIRK_GUID &SampleInstance::waveform() const
{
    return mWaveformSamples.mID;
}

ZIRK_RESULT SampleInstance::removeReference(bool mayStayLoaded)
{
    ZIRK_ASSERT_TEXT(mReferences > 0, "mRefCount > 0", ZIRK_ERR_INTERNAL_FAULT);
    if (--mReferences == 0)
        ZIRK_TRY(mWaveformSamples.mLoader.releaseSample(*this, mayStayLoaded));
    return ZIRK_OK;
}

LoadingState SampleInstance::getLoadingState()
{
    switch (mState.load())
    {
    case LoadState::Unloaded:
    case LoadState::FreeWhenLoaded:
    case LoadState::Idle:
        return LoadingState::Unloaded;
    case LoadState::Queued:
    case LoadState::Loading:
        return LoadingState::Loading;
    case LoadState::Completed:
        return LoadingState::Loaded;
    default:
        return LoadingState::Error;
    }
}

ZIRK_RESULT SampleInstance::isLoaded(bool *loaded) const
{
    const LoadState state = mState;
    *loaded = state == LoadState::Completed;
    const bool isPending = state == LoadState::Queued || state == LoadState::Loading;
    return *loaded || isPending ? ZIRK_OK : ZIRK_ERR_RESOURCE_NOT_LOADED;
}

void SampleInstance::retryFailedLoad()
{
    if (mState != LoadState::Error || !mWaveformSamples.mModel)
        return;
    // findBankSource() may return another bank if this sample's own bank was unloaded. Then this sample can't be
    // loaded.
    const WaveformSource *source = mIsInBank ? mWaveformSamples.mModel->findBankSource(mBankTag) : nullptr;
    if (mIsInBank && (!source || getSourceBankTag(*source) != mBankTag || !source->isInBank()))
        return;
    ZIRK_CHECK(mWaveformSamples.mLoader.queueSample(*this, source) == ZIRK_OK);
}

// A sample from a bank on disk can still be played after the unload, because the sample has its own memory. For all
// other banks, the bank's memory or the user data of the callbacks may be freed after the unload. So a sample of such a
// bank must be completely loaded, and must not play directly from the bank's memory.
bool SampleInstance::canSurviveBankUnload() const
{
    const LoadState state = mState;
    if (mBankLocation == BankSource::File)
        return state != LoadState::Error;
    SoundI *sound;
    return state == LoadState::Completed && SoundI::validate(mSound, &sound, nullptr) == ZIRK_OK &&
           !sound->playsInPlace();
}

bool SampleInstance::copyDataIfPlaying() const
{
    const MemoryTracking::ThreadOwnerScope memoryOwner(&mWaveformSamples);
    SoundI *soundObject;
    return SoundI::validate(sound(), &soundObject, nullptr) == ZIRK_OK && soundObject->mNumPlaying &&
           mWaveformSamples.mLoader.mSoundLoader->copyDataOutOfBank(mSound) == ZIRK_OK;
}

// --- All samples of a waveform

WaveformSamples::WaveformSamples(WaveformResourceModel &model, ResourceLoader &loader)
    : mModel(&model), mID(model.mID), mLoader(loader)
{
    model.mInstance = this;
}

WaveformSamples::~WaveformSamples()
{
    ZIRK_CHECK(mSamples.isEmpty());
    clearModel();
}

void WaveformSamples::clearModel()
{
    if (mModel && mModel->mInstance == this)
        mModel->mInstance = nullptr;
    mModel = nullptr;
}

// Finds a sample that is loaded or being loaded: the one from `bank` or, if there is none, one from another bank. A
// sample from another bank must be able to stay in memory when that bank is unloaded. If no sample was found, the data
// should be loaded from `source`, which is null if the waveform is in no loaded bank.
SampleInstance *WaveformSamples::findLoadedSample(BankTag bank, const WaveformSource **source) const
{
    *source = mModel ? mModel->findBankSource(bank) : nullptr;
    SampleInstance *sampleOfOtherBank = nullptr;
    for (SampleInstance *sample : mSamples)
    {
        const LoadState state = sample->mState;
        if (state == LoadState::Unloaded || state == LoadState::FreeWhenLoaded || state == LoadState::Error)
            continue;
        if (!*source || sample->mBankTag == getSourceBankTag(**source))
            return sample;
        if (!sampleOfOtherBank && sample->canSurviveBankUnload())
            sampleOfOtherBank = sample;
    }
    return sampleOfOtherBank;
}

ZIRK_RESULT WaveformSamples::loadSampleData(BankTag bank, SampleInstance **sample)
{
    const WaveformSource *source;
    *sample = findLoadedSample(bank, &source);
    if (!*sample)
        return mLoader.loadSample(*this, source, sample);
    if ((*sample)->mState == LoadState::Idle)
        mLoader.acquireIdleSample(**sample);
    else
        ++(*sample)->mReferences;
    return ZIRK_OK;
}

SampleInstance *WaveformSamples::acquireRequestedSample(BankTag bank)
{
    const WaveformSource *source;
    SampleInstance *sample = findLoadedSample(bank, &source);
    // The event has requested the data before. If banks were loaded or unloaded since that request, findLoadedSample()
    // may look for the data of another bank. So look for loaded samples of all banks, and finally for a sample whose
    // load has failed: its load is repeated below.
    for (SampleInstance *each : mSamples)
        if (!sample && (each->mState == LoadState::Completed || each->getLoadingState() == LoadingState::Loading))
            sample = each;
    for (SampleInstance *each : mSamples)
        if (!sample && each->mState == LoadState::Error && (!source || each->mBankTag == getSourceBankTag(*source)))
            sample = each;
    if (!sample)
        return nullptr;
    if (sample->mState == LoadState::Idle)
        mLoader.acquireIdleSample(*sample);
    else
        ++sample->mReferences;
    sample->retryFailedLoad();
    return sample;
}

// If possible, the sample of this bank stays in memory. Otherwise its data is freed, even if the sample is in use.
ZIRK_RESULT WaveformSamples::bankSourceRemoved(const RuntimeBankModel &bank)
{
    for (SampleInstance *sample : mSamples)
    {
        if (sample->mBankTag != bank.mBankTag || sample->mState == LoadState::Unloaded)
            continue;
        if (sample->canSurviveBankUnload() || sample->copyDataIfPlaying())
            return ZIRK_OK;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SampleWaveformResourceInstance", "bankSourceRemoved",
                 "Force unload sample data %s due to bank %s unload\n", IDText(mID).text, IDText(bank.mID).text);
        return sample->mReferences ? mLoader.unloadSample(*sample) : mLoader.destroySample(*sample);
    }
    return ZIRK_OK;
}

// Frees the data of all samples. A sample that still has references stays, without data, until its last reference is
// removed.
ZIRK_RESULT WaveformSamples::waveformSourceDestroyed()
{
    bool isReferenced = false;
    for (const SampleInstance *sample : mSamples)
        isReferenced |= sample->mReferences > 0;
    if (isReferenced)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SampleWaveformResourceInstance", "waveformSourceDestroyed",
                 "Force unload sample data %s due to bank unload\n", IDText(mID).text);
    FirstFailure result;
    for (SampleInstance *sample : mSamples)
        result.note(mLoader.unloadSample(*sample));
    clearModel();
    for (auto each = mSamples.begin(); each.isValid();)
        if (each->mReferences)
            each.advance();
        else
            PoolDelete()(each.removeAndAdvance());
    if (mSamples.isEmpty())
        PoolDelete()(this);
    return result;
}
