// Turns the trigger of an instrument into an instance that starts, and maybe stops, on an exact sample. It decides
// whether the instrument plays at all, by chance and by its limit. Whoever triggers fills one in and throws it away.
#pragma once
#include "instrument/timelineanchor.h"
#include "instrument/trigger.h"
#include "model/quantization.h"

class Scheduler
{
public:
    explicit Scheduler(Stage &stage) : mStage(stage) {}

    // If it plays at all.
    ZIRK_RESULT schedule(TriggerState &trigger, TimelineSlot slot) const;
    // What waits for its start goes on the grid as it is now, if that has changed.
    ZIRK_RESULT reschedule(TriggerState &trigger) const;
    // Starts on that grid, wherever the model wants it, and never in the past.
    void setQuantizationOverride(const Quantization &grid)
    {
        mQuantization = grid;
        mHasOverride = true;
    }

    Ticks mStart = 0;        // where it is triggered: its place, or the place where the cursor comes in
    Ticks mEnd = 0;          // where it ends, if that lies in the window
    int64_t mPlaceStart = 0; // the clock there; see TriggerState::Visit
    TimelineAnchor mAnchor;
    TickWindow mWindow;
    bool mGoesOn = false; // chance has brought it already
    ClockTime mWait = 0;  // and left it so much of its delay

private:
    InstrumentInstanceManager &managerOf(const TriggerState &trigger) const;
    bool isRefused(const TriggerState &trigger, ClockTime start) const;
    ZIRK_RESULT drawWhetherItPlays(const InstrumentModel &model, bool *plays) const;
    ClockTime drawStart(const InstrumentModel &model) const;
    ZIRK_RESULT putOnGrid(const TriggerState &trigger, ClockTime *clock) const;
    ZIRK_RESULT compareWithOutermost(float *pitch, float *delay) const;
    ZIRK_RESULT quantizeStart(const TriggerState &trigger, const Quantization &grid, ClockTime *clock) const;
    ZIRK_RESULT startInstrument(TriggerState &trigger, TimelineSlot slot, ClockTime start, ClockTime stop) const;

    Stage &mStage;
    Quantization mQuantization;
    bool mHasOverride = false;
};
