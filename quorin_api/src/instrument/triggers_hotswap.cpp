// Live update: a sound designer adds, moves, changes and removes instruments while their event plays.
#include "instrument/timeline.h"
#include "instrument/triggers.h"
#include "model/event.h"
#include "model/hotswaplookup.h"
#include "model/registry.h"
#include "runtime/firstfailure.h"

namespace
{
// What makes an event play an instrument: a clip on the timeline, or the start of the event.
enum class Placement
{
    None,         // neither: the instrument is in a playlist, or only its conditions decide when it plays
    Triggered,    // a clip, and the instrument plays to its own end
    TimeLocked,   // a clip, and the instrument is cut off at the end of the clip
    InTransition, // a clip on the timeline of a transition
    WithEvent     // the instrument starts when the event starts
};

Placement findPlacement(const ZIRK_GUID &instrument, const EventModel &event, const TimelineModel &timeline)
{
    const auto hasClipIn = [&](const DynamicArray<TriggerRecord> &clips)
    {
        return std::any_of(clips.begin(), clips.end(),
                           [&](const TriggerRecord &clip) { return clip.instrument == instrument; });
    };
    if (hasClipIn(timeline.triggered()))
        return Placement::Triggered;
    if (hasClipIn(timeline.timeLocked()))
        return Placement::TimeLocked;
    for (const TransitionRegion &region : timeline.mTransitionRegions)
        if (hasClipIn(region.mTimeline.triggered()) || hasClipIn(region.mTimeline.timeLocked()))
            return Placement::InTransition;
    return event.mInstruments.contains(instrument) ? Placement::WithEvent : Placement::None;
}
} // namespace

ZIRK_RESULT Triggers::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    for (InstrumentInstanceManager &instruments : mManagers)
        result.note(instruments.hotswapModels(lookup));
    const EventModel &event = mEvent.eventModel(), *oldEvent = lookup.oldVersion(event);
    const TimelineModel &timeline = mEvent.timeline().timelineModel(), *oldTimeline = lookup.oldVersion(timeline);
    for (TriggerState *trigger : mTriggers)
    {
        trigger->hasClip = false;
        const ZIRK_GUID id = trigger->model->mID;
        const Placement oldPlacement =
            findPlacement(id, oldEvent ? *oldEvent : event, oldTimeline ? *oldTimeline : timeline);
        const Placement placement = findPlacement(id, event, timeline);
        if (oldPlacement == placement)
            continue;
        // The instrument starts again in its new placement. Its old instances are cut off, so that it isn't heard
        // twice.
        result.note(cutInstruments(id));
        trigger->visits.removeAll();
    }
    result.note(addClips(timeline));
    return result;
}

// Starts the instruments that are new in the event, and checks the conditions of all others again. Destroys the
// triggers of instruments that the event no longer has.
ZIRK_RESULT Triggers::finishHotswap(const EventModel *oldEvent)
{
    FirstFailure result;
    const DynamicArray<Ref<InstrumentModel>> &startedInstruments = mEvent.eventModel().mInstruments;
    if (oldEvent && mEvent.isScheduling())
        for (const Ref<InstrumentModel> &id : startedInstruments)
            if (!oldEvent->mInstruments.contains(id))
                result.note(startWithEvent(id));
    // Instruments that start or stop when a parameter changes.
    DynamicArray<Ref<InstrumentModel>> controlledInstruments;
    for (const Ref<ParameterLayoutModel> &id : mEvent.eventModel().mParameterLayouts)
        if (const ParameterLayoutModel *layout = mCore.mLookup->find(id))
            for (const Ref<InstrumentModel> &instrument : layout->mInstruments)
                ZIRK_TRY(controlledInstruments.pushBack(instrument));
    const ClockTime changeClock = mEvent.earliestStop();
    for (TriggerState *trigger = mTriggers.first(), *next; trigger; trigger = next)
    {
        next = mTriggers.next(trigger);
        const ZIRK_GUID id = trigger->model->mID;
        if (trigger->hasClip || startedInstruments.contains(id) || controlledInstruments.contains(id))
            result.note(reevaluate(*trigger, changeClock));
        else
        {
            result.note(cutInstruments(id));
            mTriggersByInstrument.remove(id);
            PoolDelete()(trigger);
        }
    }
    for (const Ref<InstrumentModel> &id : controlledInstruments)
        result.note(reevaluate(id, changeClock)); // some instruments may be new
    for (InstrumentInstanceManager &instruments : mManagers)
        instruments.destroyIdle();
    return result;
}

ZIRK_RESULT Triggers::cutInstruments(const ZIRK_GUID &instrument)
{
    FirstFailure result;
    for (InstrumentInstanceManager &instruments : mManagers)
        result.note(instruments.cutInstrumentsForModel(instrument));
    return result;
}
