// A thread that convolves parts of impulse responses.
#include "effect/convolution_worker.h"

#include "core/systemcore.h"

ZIRK_RESULT ConvolutionWorker::init()
{
    ZIRK_TRY(mThreadLock.create());
    return mPartsLock.create();
}

ConvolutionWorker::~ConvolutionWorker()
{
    closeThread();
    while (ConvolutionPart *part = mParts.first())
    {
        IntrusiveList<ConvolutionPart>::unlink(part);
        part->mWorker = nullptr;
    }
}

ZIRK_RESULT ConvolutionWorker::add(ConvolutionPart *part)
{
    CritScope threadLock(mThreadLock);
    if (!isRunning())
        ZIRK_TRY(initThread("ZIRK Convolution thread", nullptr, nullptr,
                            ZIRK_THREAD_TYPE(ZIRK_THREAD_TYPE_CONVOLUTION1 + mIndex), /*waitsForWakeup*/ true,
                            /*sleepMs*/ 0, mSystem, /*looping*/ true));
    CritScope partsLock(mPartsLock);
    part->mWorker = this;
    return mParts.pushBack(part);
}

void ConvolutionWorker::remove(ConvolutionPart *part)
{
    CritScope threadLock(mThreadLock);
    CritScope partsLock(mPartsLock);
    IntrusiveList<ConvolutionPart>::unlink(part);
    const bool hasNoParts = !mParts.first();
    partsLock.leave();
    if (hasNoParts)
        closeThread();
}

ZIRK_RESULT ConvolutionWorker::threadFunction()
{
    CritScope partsLock(mPartsLock);
    unsigned int oldFloatMode;
    ZIRK_OS_MixBlockBegin(&oldFloatMode);
    mSystem->mConvolutionMeter[mIndex].stampIn();
    for (ConvolutionPart *part : mParts)
        part->convolveQueuedBlocks();
    mSystem->mConvolutionMeter[mIndex].stampOut(90);
    return ZIRK_OS_MixBlockEnd(oldFloatMode);
}
