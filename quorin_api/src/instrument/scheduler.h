// Starts an instance of an instrument on an exact sample, and may also schedule its stop. The trigger probability and
// the instance limit decide here whether the instrument plays at all. A Scheduler object is created for each start.
#pragma once
#include "instrument/eventcontext.h"
#include "instrument/timelineanchor.h"

struct InstrumentStart;
struct TriggerState;
struct Visit;

class Scheduler
{
public:
    Scheduler(PlaybackCore &core, EventContext &event) : mCore(core), mEvent(event) {}

    // Starts an instance of the trigger's instrument in one of the trigger's visits. Does nothing if the trigger
    // probability or the instance limit doesn't let the instrument play. `visit` is a copy, because the start may call
    // the host, and the host may change TriggerState::visits.
    ZIRK_RESULT schedule(TriggerState &trigger, Visit visit) const;

    Ticks mStartPosition = 0; // the timeline's position at which the instrument starts
    // End of the instrument's clip; 0 if the timeline doesn't start the instrument. If this end lies in mWindow, the
    // stop is scheduled together with the start.
    Ticks mEndPosition = 0;
    TimelineAnchor mAnchor; // converts positions on the timeline to clocks of the event
    TickWindow mWindow;     // the part of the timeline that is being scheduled
    // The instrument doesn't start at a position of the timeline, but as soon as possible or on the next grid point.
    bool mStartsNow = false;
    bool mContinuesAfterHalt = false; // the instrument was playing at a halt, and continues whatever its probability is
    Ticks mSkippedTicks = 0;          // how much of its sound a triggered instrument skips
    ClockTime mRemainingDelay = 0;    // the rest of the instrument's start delay, which continues after the halt

private:
    // Decides at random, with the model's trigger probability, whether the instrument plays.
    ZIRK_RESULT applyTriggerProbability(const InstrumentModel &model, bool *plays) const;
    ClockTime chooseStartClock(const InstrumentModel &model) const; // includes the model's random start delay
    ZIRK_RESULT quantizeStart(const InstrumentModel &model, const Visit &visit, ClockTime *clock) const;
    // Chooses which part of the sound the new instance plays.
    InstrumentStart makeStart(const Visit &visit, ClockTime clock) const;

    PlaybackCore &mCore;
    EventContext &mEvent;
};
