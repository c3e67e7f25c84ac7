#include "effect/convolution_worker.h"

#include "core/systemcore.h"

ZIRK_RESULT ConvolutionWorker::init()
{
    ZIRK_TRY(mStarting.create());
    return mCrit.create();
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
    CritScope starting(mStarting);
    if (!running())
        ZIRK_TRY(initThread("ZIRK Convolution thread", nullptr, nullptr,
                            ZIRK_THREAD_TYPE(ZIRK_THREAD_TYPE_CONVOLUTION1 + mIndex), true, 0, mSystem, true));
    CritScope lock(mCrit);
    part->mWorker = this;
    return mParts.pushBack(part);
}

void ConvolutionWorker::remove(ConvolutionPart *part)
{
    CritScope starting(mStarting);
    CritScope lock(mCrit);
    IntrusiveList<ConvolutionPart>::unlink(part);
    const bool hasNoParts = !mParts.first();
    lock.leave();
    if (hasNoParts)
        closeThread();
}

ZIRK_RESULT ConvolutionWorker::threadFunction()
{
    CritScope lock(mCrit);
    unsigned int oldFloatMode;
    ZIRK_OS_MixBlockBegin(&oldFloatMode);
    mSystem->mConvolutionMeter[mIndex].stampIn();
    for (ConvolutionPart *part : mParts)
        part->convolveQueuedBlocks();
    mSystem->mConvolutionMeter[mIndex].stampOut(90);
    return ZIRK_OS_MixBlockEnd(oldFloatMode);
}
