// The threads that do the long parts of convolutions: two for each engine system, which run while they have parts.
#pragma once
#include "effect/convolution.h"
#include "runtime/lock.h"
#include "runtime/thread.h"

class SystemCore;

class ConvolutionWorker final : public Thread
{
public:
    ConvolutionWorker(SystemCore *system, int index) : mSystem(system), mIndex(index) {}
    // Lets go of the parts that are left.
    ~ConvolutionWorker() override;
    ZIRK_RESULT init();
    int index() const { return mIndex; }

    ZIRK_RESULT add(ConvolutionPart *part);
    // When this returns the worker has left the part alone.
    void remove(ConvolutionPart *part);

private:
    ZIRK_RESULT threadFunction() override;

    SystemCore *const mSystem;
    const int mIndex;
    OwnedCrit mStarting; // starting and stopping the thread: outside of mCrit
    OwnedCrit mCrit;     // the list, and all of its parts' work
    IntrusiveList<ConvolutionPart> mParts;
};
