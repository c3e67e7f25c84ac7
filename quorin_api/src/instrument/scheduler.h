// Starts an instance of an instrument on an exact sample, and may also schedule its stop. The trigger probability and
// the instance limit decide here whether the instrument plays at all. A Scheduler is made for each start. A halt is a
// stop of the timeline at a sustain point, until a key-off.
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
    // Called when the musical grid has moved. Moves an instance that has not started yet to a point of the new grid.
    ZIRK_RESULT reschedule(TriggerState &trigger) const;
    // Replaces the model's grid. With an empty grid, instances start as soon as possible.
    void setQuantizationOverride(const Quantization &grid)
    {
        mQuantizationOverride = grid;
        mHasQuantizationOverride = true;
    }

    Ticks mStartPosition = 0; // where the timeline's cursor enters the instrument's clip
    Ticks mEndPosition = 0;   // end of the clip; the stop is scheduled together with the start if it lies in mWindow
    int64_t mClipStart = 0;   // clock at which the clip begins; see TriggerState::Visit
    TimelineAnchor mAnchor;
    TickWindow mWindow;               // the part of the timeline that is being scheduled
    bool mContinuesAfterHalt = false; // the instrument was playing at a halt, and continues whatever its probability is
    ClockTime mRemainingDelay = 0;    // the rest of the instrument's start delay, which continues after the halt

private:
    InstrumentInstanceManager &managerOf(const TriggerState &trigger) const;
    bool isRefusedByLimit(const TriggerState &trigger, ClockTime start) const;
    ZIRK_RESULT rollProbability(const InstrumentModel &model, bool *plays) const;
    ClockTime chooseStartClock(const InstrumentModel &model) const;
    ZIRK_RESULT applyQuantization(const TriggerState &trigger, ClockTime *clock) const;
    ZIRK_RESULT compareClockWithRootEvent(float *relativeSpeed, float *clocksUntilStart) const;
    ZIRK_RESULT quantizeStart(const TriggerState &trigger, const Quantization &grid, ClockTime *clock) const;
    ZIRK_RESULT startInstrument(TriggerState &trigger, TimelineSlot slot, ClockTime start, ClockTime stop) const;

    EventContext &mEvent;
    Quantization mQuantizationOverride; // replaces the grid of the model, if mHasQuantizationOverride is true
    bool mHasQuantizationOverride = false;
};
