// The threads that convolve the later parts of impulse responses for the mixer. Each engine system has two. They run
// only while they have parts.
#pragma once
#include "effect/convolution.h"
#include "runtime/lock.h"
#include "runtime/thread.h"

class SystemCore;

class ConvolutionWorker final : public Thread
{
public:
    ConvolutionWorker(SystemCore *system, int index) : mSystem(system), mIndex(index) {}
    // Stops the thread. Parts that still exist no longer have a worker.
    ~ConvolutionWorker() override;
    ZIRK_RESULT init();
    int index() const { return mIndex; }

    ZIRK_RESULT add(ConvolutionPart *part);
    // When this returns, the worker no longer uses the part.
    void remove(ConvolutionPart *part);

private:
    ZIRK_RESULT threadFunction() override;

    SystemCore *const mSystem;
    const int mIndex;
    OwnedCrit mStarting; // held while the thread is started or stopped; locked before mCrit
    OwnedCrit mCrit;     // guards mParts; held while the thread convolves
    IntrusiveList<ConvolutionPart> mParts;
};
