// Turns the trigger of an instrument into an instance that starts, and maybe stops, on an exact sample. The trigger
// probability and the instance limit decide here whether the instrument plays at all. Each Scheduler is set up for a
// single use.
#pragma once
#include "instrument/timelineanchor.h"
#include "instrument/trigger.h"
#include "model/quantization.h"

class Scheduler
{
public:
    explicit Scheduler(EventContext &event) : mEvent(event) {}

    // Starts an instance, unless probability or limit prevent it.
    ZIRK_RESULT schedule(TriggerState &trigger, TimelineSlot slot) const;
    // The grid has changed: moves an instance that has not started yet to the new grid.
    ZIRK_RESULT reschedule(TriggerState &trigger) const;
    // Starts instances on this grid instead of the model's, and never in the past.
    void setQuantizationOverride(const Quantization &grid)
    {
        mQuantization = grid;
        mHasQuantizationOverride = true;
    }

    Ticks mStart = 0;       // where the instrument's place begins, or where the cursor enters the place
    Ticks mEnd = 0;         // end of the place; scheduled now if it lies in the window
    int64_t mClipStart = 0; // see TriggerState::Visit
    TimelineAnchor mAnchor;
    TickWindow mWindow;
    bool mContinuesAfterHalt = false; // after a halt: the instrument plays on, whatever its probability is
    ClockTime mRemainingDelay = 0;    // after a halt: the rest of the instrument's start delay

private:
    InstrumentInstanceManager &managerOf(const TriggerState &trigger) const;
    bool isRefusedByLimit(const TriggerState &trigger, ClockTime start) const;
    ZIRK_RESULT rollProbability(const InstrumentModel &model, bool *plays) const;
    ClockTime chooseStartClock(const InstrumentModel &model) const;
    ZIRK_RESULT applyQuantization(const TriggerState &trigger, ClockTime *clock) const;
    ZIRK_RESULT compareClockWithRootEvent(float *pitch, float *delay) const;
    ZIRK_RESULT quantizeStart(const TriggerState &trigger, const Quantization &grid, ClockTime *clock) const;
    ZIRK_RESULT startInstrument(TriggerState &trigger, TimelineSlot slot, ClockTime start, ClockTime stop) const;

    EventContext &mEvent;
    Quantization mQuantization;
    bool mHasQuantizationOverride = false;
};
