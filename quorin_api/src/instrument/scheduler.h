// Turns the trigger of an instrument into an instance that starts, and maybe stops, on an exact sample. Here the
// trigger probability and the instrument's limit decide whether it plays at all. A Scheduler is filled in for one use.
#pragma once
#include "instrument/timelineanchor.h"
#include "instrument/trigger.h"
#include "model/quantization.h"

class Scheduler
{
public:
    explicit Scheduler(Stage &stage) : mStage(stage) {}

    // Starts an instance, unless probability or limit prevent it.
    ZIRK_RESULT schedule(TriggerState &trigger, TimelineSlot slot) const;
    // Moves an instance that still waits for its start to the grid as it is now.
    ZIRK_RESULT reschedule(TriggerState &trigger) const;
    // Starts instances on this grid instead of the model's, and never in the past.
    void setQuantizationOverride(const Quantization &grid)
    {
        mQuantization = grid;
        mHasOverride = true;
    }

    Ticks mStart = 0;        // where the place begins, or where the cursor enters it
    Ticks mEnd = 0;          // end of the place; scheduled now if it lies in the window
    int64_t mPlaceStart = 0; // see TriggerState::Visit
    TimelineAnchor mAnchor;
    TickWindow mWindow;
    bool mContinuesAfterHalt = false; // behind a halt: the instrument plays without a new draw of its probability
    ClockTime mRemainingDelay = 0;    // then: the rest of its start delay

private:
    InstrumentInstanceManager &managerOf(const TriggerState &trigger) const;
    bool isRefused(const TriggerState &trigger, ClockTime start) const;
    ZIRK_RESULT rollProbability(const InstrumentModel &model, bool *plays) const;
    ClockTime chooseStart(const InstrumentModel &model) const;
    ZIRK_RESULT putOnGrid(const TriggerState &trigger, ClockTime *clock) const;
    ZIRK_RESULT compareWithOutermost(float *pitch, float *delay) const;
    ZIRK_RESULT quantizeStart(const TriggerState &trigger, const Quantization &grid, ClockTime *clock) const;
    ZIRK_RESULT startInstrument(TriggerState &trigger, TimelineSlot slot, ClockTime start, ClockTime stop) const;

    Stage &mStage;
    Quantization mQuantization;
    bool mHasOverride = false;
};
