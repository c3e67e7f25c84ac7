// The update pass adds requests to mNewRequests, and moves them to mQueue, from which the loader's thread takes the
// next batch. Each sample is in the list of its waveform (InWaveform) and, while it is requested or idle, in a list of
// the loader (InLoader).
//
// While the loader's thread loads a sample, the update pass can't free the sample. So it only sets the state to
// FreeWhenLoaded or DeleteWhenLoaded, and the thread frees the data or deletes the object when it is done.
#include "bank/resourceloader.h"

#include "file/file.h"
#include "runtime/debug.h"
#include "runtime/formatarg.h"
#include "runtime/memory_tracking.h"
#include "system/systemi.h"
#include "zirk.hpp"

using LoadState = SampleInstance::LoadState;

ResourceLoader::~ResourceLoader()
{
    ZIRK_CHECK_TEXT(mUsedBytes == 0, "mMemoryCurrentUsed == 0");
    ZIRK_CHECK_TEXT(mIdleBytes == 0, "mMemoryCurrentIdle == 0");
    for (ZIRK_OS_SEMAPHORE *semaphore : {mWakeSignal, mBatchDoneSignal})
        if (semaphore)
            ZIRK_OS_Semaphore_Free(semaphore);
}

ZIRK_RESULT ResourceLoader::init(ZIRK::System *system, SoundLoader *soundLoader, int maxIdleBytes, bool asynchronous)
{
    ZIRK_ASSERT(!mSystem, ZIRK_ERR_INTERNAL_FAULT);
    mSystem = system;
    mSoundLoader = soundLoader;
    mMaxIdleBytes = uint32_t(std::max(maxIdleBytes, 0));
    ZIRK_TRY(mLock.create());
    if (!asynchronous)
        return ZIRK_OK;
    SystemI *engine;
    ZIRK_TRY(SystemI::validate(system, &engine, nullptr));
    ZIRK_TRY(ZIRK_OS_Semaphore_Create(&mWakeSignal));
    ZIRK_TRY(ZIRK_OS_Semaphore_Create(&mBatchDoneSignal));
    ZIRK_TRY(mThread.initThread("ZIRK Quorin sample load thread", threadLoop, this, ZIRK_THREAD_TYPE_QUORIN_LOAD_SAMPLE,
                                false, 1, engine, false));
    mIsAsynchronous = true;
    return ZIRK_OK;
}

ZIRK_RESULT ResourceLoader::close()
{
    if (!mSystem)
        return ZIRK_OK;
    const ZIRK_RESULT flushResult = flush();
    if (std::exchange(mIsAsynchronous, false))
    {
        mIsStopping = true;
        ZIRK_OS_Semaphore_Signal(mWakeSignal);
        ZIRK_TRY(mThread.closeThread());
    }
    return flushResult;
}

// --- In the update pass

ZIRK_RESULT ResourceLoader::loadSample(WaveformSamples &waveformSamples, const WaveformSource *source,
                                       SampleInstance **sample)
{
    const MemoryTracking::ThreadOwnerScope memoryOwner(&waveformSamples);
    // The waveform may already have a sample for this bank, for example one whose data was unloaded. Then the new data
    // is loaded into that sample.
    const BankTag tag = source ? getSourceBankTag(*source) : 0;
    SampleInstance *found = nullptr;
    for (SampleInstance *each : waveformSamples.mSamples)
        if (!found && each->mBankTag == tag)
            found = each;
    if (!found)
    {
        found = make<SampleInstance>(waveformSamples, source).release();
        ZIRK_ASSERT_TEXT(found, "_memory", ZIRK_ERR_NO_MEMORY);
        waveformSamples.mSamples.pushBack(found);
    }
    ++found->mReferences;
    *sample = found;
    return queueSample(*found, source);
}

ZIRK_RESULT ResourceLoader::queueSample(SampleInstance &sample, const WaveformSource *source)
{
    sample.mSource = source ? *source : WaveformSource{};
    if (const WaveformResourceModel *waveform = sample.mWaveformSamples.mModel)
    {
        // The loader's thread reads this copy of the model. Only a loose waveform has a path: it is in a file of its
        // own.
        const auto *looseWaveform = modelAs<const LooseWaveformResourceModel>(waveform);
        ZIRK_TRY(sample.mWaveformCopy.mPath.set(looseWaveform ? looseWaveform->mPath.text() : nullptr));
        sample.mWaveformCopy.mID = waveform->mID;
        sample.mWaveformCopy.mLoadingMode = waveform->mLoadingMode;
    }
    const CritScope lock(mLock);
    if (source && !source->isInBank()) // the bank contains the waveform's model, but no sample data for it
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ResourceLoader", "loadSample", "Failed to load waveform %s (not in bank)\n",
                 IDText(sample.mWaveformSamples.mID).text);
        sample.mState = LoadState::Error;
        return ZIRK_OK;
    }
    sample.mState = LoadState::Queued;
    return mNewRequests.pushBack(&sample);
}

void ResourceLoader::acquireIdleSample(SampleInstance &sample)
{
    const CritScope lock(mLock);
    mIdleSamples.unlink(&sample);
    sample.mState = LoadState::Completed;
    ++sample.mReferences;
    mIdleBytes -= sample.mBytes;
    mUsedBytes += sample.mBytes;
}

ZIRK_RESULT ResourceLoader::releaseSample(SampleInstance &sample, bool mayStayLoaded)
{
    {
        const CritScope lock(mLock);
        if (mayStayLoaded && sample.mState == LoadState::Completed && sample.mBytes <= mMaxIdleBytes)
        {
            sample.mState = LoadState::Idle;
            mIdleSamples.pushBack(&sample);
            mUsedBytes -= sample.mBytes;
            mIdleBytes += sample.mBytes;
        }
    }
    return sample.mState == LoadState::Idle ? trimIdleSamples() : destroySample(sample);
}

ZIRK_RESULT ResourceLoader::trimIdleSamples()
{
    while (mIdleBytes > mMaxIdleBytes && !mIdleSamples.isEmpty())
        ZIRK_TRY(destroySample(*mIdleSamples.first()));
    return ZIRK_OK;
}

ZIRK_RESULT ResourceLoader::unloadSample(SampleInstance &sample)
{
    CritScope lock(mLock);
    if (sample.mState == LoadState::FreeWhenLoaded)
        return ZIRK_OK;
    if (sample.mState != LoadState::Loading)
        return freeData(sample, lock);
    sample.mState = LoadState::FreeWhenLoaded;
    return ZIRK_OK;
}

// Deletes a sample, and its WaveformSamples if that was the last sample. Never waits for the loader's thread: the
// caller may hold locks that this thread needs.
ZIRK_RESULT ResourceLoader::destroySample(SampleInstance &sample)
{
    WaveformSamples *waveformSamples = &sample.mWaveformSamples;
    ZIRK_RESULT result = ZIRK_OK;
    CritScope lock(mLock);
    if (sample.mState == LoadState::Loading || sample.mState == LoadState::FreeWhenLoaded)
    {
        IntrusiveList<SampleInstance, InWaveform>::unlink(&sample);
        sample.mState = LoadState::DeleteWhenLoaded;
        lock.leave();
    }
    else
    {
        result = freeData(sample, lock);
        PoolDelete()(&sample);
    }
    if (waveformSamples->mSamples.isEmpty())
        PoolDelete()(waveformSamples);
    return result;
}

// Leaves `lock` before the sound is released, because the release may block.
ZIRK_RESULT ResourceLoader::freeData(SampleInstance &sample, CritScope &lock)
{
    if (sample.mState == LoadState::Completed)
        mUsedBytes -= sample.mBytes;
    if (sample.mState == LoadState::Idle)
        mIdleBytes -= sample.mBytes;
    IntrusiveList<SampleInstance, InLoader>::unlink(&sample);
    sample.mState = LoadState::Unloaded;
    sample.mSubsound = nullptr;
    ZIRK::Sound *sound = std::exchange(sample.mSound, nullptr);
    lock.leave();
    return sound ? sound->release() : ZIRK_OK;
}

ZIRK_RESULT ResourceLoader::update(bool loadAllBatches)
{
    CritScope lock(mLock);
    const bool hasNewRequests = !mNewRequests.isEmpty();
    while (SampleInstance *sample = mNewRequests.first())
    {
        mNewRequests.unlink(sample);
        mQueue.pushBack(sample);
    }
    lock.leave();
    if (mIsAsynchronous)
        return hasNewRequests ? ZIRK_OS_Semaphore_Signal(mWakeSignal) : ZIRK_OK;
    while (loadNextBatch() && loadAllBatches)
        ;
    return ZIRK_OK;
}

ZIRK_RESULT ResourceLoader::flush()
{
    ZIRK_TRY(update(/*loadAllBatches*/ true));
    for (;;)
    {
        CritScope lock(mLock);
        if (!hasWork())
            break;
        ZIRK_TRY(waitForBatch(lock));
    }
    return destroyIdleSamples(nullptr);
}

ZIRK_RESULT ResourceLoader::cancelBank(const RuntimeBankModel &bank)
{
    {
        const CritScope lock(mLock);
        for (auto *list : {&mNewRequests, &mQueue, &mBatch})
            for (auto each = list->begin(); each.isValid();)
                if (each->mSource.mBank == &bank)
                    each.removeAndAdvance()->mState = LoadState::Unloaded;
                else
                    each.advance();
    }
    return destroyIdleSamples(&bank);
}

ZIRK_RESULT ResourceLoader::waitForBatch(CritScope &lock)
{
    mIsBatchAwaited = true;
    lock.leave();
    return ZIRK_OS_Semaphore_Wait(mBatchDoneSignal);
}

ZIRK_RESULT ResourceLoader::destroyIdleSamples(const RuntimeBankModel *bank)
{
    for (SampleInstance *next, *each = mIdleSamples.first(); each; each = next)
    {
        next = mIdleSamples.next(each);
        if (!bank || each->mBankTag == bank->mBankTag)
            ZIRK_TRY(destroySample(*each));
    }
    return ZIRK_OK;
}

// --- On the loader's thread

ZIRK_RESULT ResourceLoader::threadLoop(void *loader)
{
    ResourceLoader *self = static_cast<ResourceLoader *>(loader);
    while (!self->mIsStopping)
    {
        ZIRK_OS_Semaphore_Wait(self->mWakeSignal);
        while (self->loadNextBatch())
            ;
    }
    return ZIRK_OK;
}

bool ResourceLoader::loadNextBatch()
{
    SharedPtr<const RuntimeBankModel> bank; // the bank of all samples in the batch; null for separate files
    {
        const CritScope lock(mLock);
        if (mQueue.isEmpty())
            return false;
        mIsLoadingBatch = true;
        bank = mQueue.first()->mSource.mBank;
        for (auto each = mQueue.begin(); each.isValid();)
            if (each->mSource.mBank == bank)
                mBatch.pushBack(each.removeAndAdvance());
            else
                each.advance();
        const auto positionInFile = [](const SampleInstance &sample)
        { return uint64_t(sample.mSource.mSoundBankIndex) << 32 | sample.mSource.mSubsoundIndex; };
        if (bank)
            mBatch.sort([&](const SampleInstance &a, const SampleInstance &b)
                        { return positionInFile(a) < positionInFile(b); });
    }

    // All sounds of the batch read from one open file. Banks in memory and sounds in separate files need no such file.
    Owned<File> file;
    ZIRK_RESULT openResult = ZIRK_OK;
    if (bank && (bank->mFile.location() == BankSource::File || bank->mFile.location() == BankSource::Custom))
        openResult = bank->mFile.openFile(mSystem, &file);
    if (file)
        file->setFileCategory(FILE_CATEGORY_SAMPLE);

    for (;;)
    {
        SampleInstance *sample;
        {
            const CritScope lock(mLock);
            sample = mBatch.first();
            if (!sample)
                break;
            mBatch.unlink(sample);
            sample->mState = LoadState::Loading; // from now on, the update pass may delete sample->mWaveformSamples
        }
        loadData(*sample, file.get(), openResult);
    }
    if (file)
        file->close();
    bank = nullptr; // before the batch counts as done, so that the bank can be unloaded then

    CritScope lock(mLock);
    mIsLoadingBatch = false;
    const bool isBatchAwaited = std::exchange(mIsBatchAwaited, false);
    lock.leave();
    if (isBatchAwaited)
        ZIRK_OS_Semaphore_Signal(mBatchDoneSignal);
    return true;
}

// The size of a sound's data in its file, in bytes. Decoded data take more memory.
static uint32_t bytesOf(ZIRK::Sound *sound)
{
    uint32_t bytes = 0;
    return sound->getLength(&bytes, ZIRK_TIMEUNIT_RAWBYTES) == ZIRK_OK && bytes != UINT32_MAX ? bytes : 0;
}

// `result` is the result of opening `file`: if the file couldn't be opened, no sample of the batch can be loaded.
void ResourceLoader::loadData(SampleInstance &sample, File *file, ZIRK_RESULT result)
{
    const MemoryTracking::ThreadOwnerScope memoryOwner(&sample.mWaveformSamples);
    ZIRK::Sound *sound = nullptr;
    ZIRK::Sound *subsound = nullptr;
    int subsoundCount = 0;
    if (result == ZIRK_OK)
        result = mSoundLoader->loadSound(sample.mWaveformCopy, sample.mIsInBank ? &sample.mSource : nullptr, file,
                                         /*startTicks*/ 0, /*nonBlocking*/ false, &sound);
    if (result == ZIRK_OK)
        result = sound->getNumSubSounds(&subsoundCount);
    if (result == ZIRK_OK)
        result = subsoundCount ? sound->getSubSound(0, &subsound) : (subsound = sound, ZIRK_OK);
    const uint32_t bytes = result == ZIRK_OK && subsound ? bytesOf(subsound) : 0;
    if (result != ZIRK_OK)
    {
        if (!sample.mIsInBank)
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ResourceLoader", "asyncLoadBatch",
                     "Failed to load waveform '%s' (error %d)\n", sample.mWaveformCopy.mPath.text(), int(result));
        else
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ResourceLoader", "asyncLoadBatch",
                     "Failed to load waveform %s (error %d)\n", IDText(sample.mWaveformCopy.mID).text, int(result));
    }

    // As soon as mState is Completed or Error, the sample belongs to the update thread again.
    CritScope lock(mLock);
    if (sample.mState == LoadState::FreeWhenLoaded)
        sample.mState = LoadState::Unloaded;
    else if (sample.mState == LoadState::DeleteWhenLoaded)
        PoolDelete()(&sample);
    else if (result == ZIRK_OK)
    {
        sample.mSound = std::exchange(sound, nullptr);
        sample.mSubsound = subsound;
        sample.mBytes = bytes;
        mUsedBytes += bytes;
        sample.mState = LoadState::Completed;
    }
    else
        sample.mState = LoadState::Error;
    lock.leave();
    if (sound)
        sound->release();
}
