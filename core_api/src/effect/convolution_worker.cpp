#include "effect/convolution_worker.h"

#include "core/systemcore.h"

ZIRK_RESULT ConvolutionWorker::init()
{
    ZIRK_TRY(mThreadCrit.create());
    return mPartsCrit.create();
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
    CritScope threadLock(mThreadCrit);
    if (!running())
        ZIRK_TRY(initThread("ZIRK Convolution thread", nullptr, nullptr,
                            ZIRK_THREAD_TYPE(ZIRK_THREAD_TYPE_CONVOLUTION1 + mIndex), true, 0, mSystem, true));
    CritScope partsLock(mPartsCrit);
    part->mWorker = this;
    return mParts.pushBack(part);
}

void ConvolutionWorker::remove(ConvolutionPart *part)
{
    CritScope threadLock(mThreadCrit);
    CritScope partsLock(mPartsCrit);
    IntrusiveList<ConvolutionPart>::unlink(part);
    const bool hasNoParts = !mParts.first();
    partsLock.leave();
    if (hasNoParts)
        closeThread();
}

ZIRK_RESULT ConvolutionWorker::threadFunction()
{
    CritScope partsLock(mPartsCrit);
    unsigned int oldFloatMode;
    ZIRK_OS_MixBlockBegin(&oldFloatMode);
    mSystem->mConvolutionMeter[mIndex].stampIn();
    for (ConvolutionPart *part : mParts)
        part->convolveQueuedBlocks();
    mSystem->mConvolutionMeter[mIndex].stampOut(90);
    return ZIRK_OS_MixBlockEnd(oldFloatMode);
}
