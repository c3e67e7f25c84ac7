// The threads that convolve the later parts of impulse responses for the mixer. Each engine system has two such
// threads, which run only while they have parts.
#pragma once
#include "effect/convolution.h"
#include "runtime/lock.h"
#include "runtime/thread.h"

class SystemCore;

class ConvolutionWorker final : public Thread
{
public:
    ConvolutionWorker(SystemCore *system, int index) : mSystem(system), mIndex(index) {}
    // Stops the thread. Parts that still exist have no worker afterwards.
    ~ConvolutionWorker() override;
    ZIRK_RESULT init();
    int index() const { return mIndex; } // 0 or 1

    // Starts the thread if this is its first part.
    ZIRK_RESULT add(ConvolutionPart *part);
    // Stops the thread if this was its last part. The worker doesn't use the part after this call.
    void remove(ConvolutionPart *part);

private:
    ZIRK_RESULT threadFunction() override;

    SystemCore *const mSystem;
    const int mIndex;
    OwnedCrit mThreadLock; // locked while the thread is started or stopped; always locked before mPartsLock
    OwnedCrit mPartsLock;  // guards mParts; locked while the thread convolves
    IntrusiveList<ConvolutionPart> mParts;
};
