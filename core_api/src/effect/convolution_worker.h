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
    // Stops the thread, and detaches the parts that are left.
    ~ConvolutionWorker() override;
    ZIRK_RESULT init();
    int index() const { return mIndex; }

    ZIRK_RESULT add(ConvolutionPart *part);
    // Once this returns, the worker no longer uses the part.
    void remove(ConvolutionPart *part);

private:
    ZIRK_RESULT threadFunction() override;

    SystemCore *const mSystem;
    const int mIndex;
    OwnedCrit mStarting; // held while the thread starts or stops; locked before mCrit
    OwnedCrit mCrit;     // guards the list; held while its parts work
    IntrusiveList<ConvolutionPart> mParts;
};
