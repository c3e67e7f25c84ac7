// What timelines and instruments may ask of the event that they play in, beyond what all that plays may. The event
// stands above them and implements it.
#pragma once
#include "container/map.h"
#include "playback/playingevent.h"
#include "runtime/memory.h"

class InstrumentInstance;
class InstrumentInstanceManager;
class InstrumentModel;
class PlaylistInstrumentModel;
class Scheduler;
class SequentialPlaylistOrder;
class SoundInstrumentInstance;
class TimelineInstance;
namespace ZIRK
{
class ChannelGroup;
}

// An instrument can be active on the timeline proper, and on the part that a transition has left and that still rings
// out.
enum TimelineSlot : uint32_t
{
    kMainSlot,
    kLeavingSlot
};

// Where an instrument plays: in a track of its event, or in the playlist that has chosen it.
struct InstrumentPlace
{
    BusInstance *track = nullptr;
    const SoundInstrumentInstance *playlist = nullptr;
    ZIRK::ChannelGroup *group = nullptr; // of either
    int depth = 0;                       // so many playlists and events are around it
};

// Where a playlist stood when the timeline came to a halt.
struct PlaylistPlace
{
    int entry = -1;    // none
    Ticks offset = 0;  // into it
    float percent = 0; // of it, on top
    int32_t entriesLeft = 0;
};
using PlaylistPlaces = Map<ZIRK_GUID, PlaylistPlace>; // by their models

class Stage : public PlayingEvent
{
public:
    virtual Stage *parentStage() = 0; // of the event that this one is nested in, or null
    Stage &rootStage()
    {
        Stage *root = this;
        while (Stage *parent = root->parentStage())
            root = parent;
        return *root;
    }
    virtual int nestingDepth() const = 0; // see InstrumentPlace
    virtual TimelineInstance &timeline() = 0;
    virtual BusInstance *masterTrack() = 0;
    virtual ZIRK_RESULT getTrack(const ZIRK_GUID &track, BusInstance **instance) = 0;
    virtual uint32_t bankTag() const = 0; // from which its event came
    virtual bool isPaused() const = 0;
    virtual bool isStill() const = 0;       // its clock doesn't move, so nothing of it is heard
    virtual bool isStillInPass() const = 0; // the same, or until the end of this pass
    virtual bool isWaiting() const = 0;     // an inner one, for its start, which is planned ahead
    virtual uint32_t channelPriority() const = 0;
    virtual uint32_t callbackMask() const = 0; // of the host; what nobody wants to hear needs no record

    // --- Instruments.
    // Of the kind that the model wants; an empty one when it can't play.
    virtual ZIRK_RESULT createInstrument(const InstrumentModel &model, const InstrumentPlace &place,
                                         Owned<InstrumentInstance> *instance) = 0;
    virtual ZIRK_RESULT notifyInstrumentStopped(InstrumentInstance &instrument) = 0;
    virtual ZIRK_RESULT getOrCreateSequentialPlaylistOrder(const PlaylistInstrumentModel &model,
                                                           SequentialPlaylistOrder **order) = 0;
    virtual InstrumentInstanceManager &triggeredInstruments() = 0;
    virtual InstrumentInstanceManager &timeLockedInstruments() = 0;

    // --- Triggers: which instruments the timeline wants to hear now. Conditions on parameters may hold them back.
    virtual ZIRK_RESULT activateTriggerForTimeline(const ZIRK_GUID &instrument, const Scheduler &scheduler,
                                                   bool timeLocked, TimelineSlot slot) = 0;
    virtual ZIRK_RESULT deactivateTriggerForTimeline(const ZIRK_GUID &instrument, ClockTime clock, bool timeLocked,
                                                     TimelineSlot slot) = 0;
    // The timeline goes elsewhere: what it has planned for later never begins, and ends that are planned come then.
    virtual ZIRK_RESULT dropPlannedTriggers(ClockTime clock) = 0;
    // Before that, if it may stay in places whose ends it was to pass later: what plays there goes on.
    virtual void forgetPlannedEnds(ClockTime clock) = 0;
    // The outermost timeline goes on elsewhere: what waits for a point of its grid, in inner events too, waits for
    // another one.
    virtual ZIRK_RESULT rescheduleWaitingTriggers() = 0;
    // All time-locked ones: the timeline jumps, or halts.
    virtual ZIRK_RESULT deactivateTimeLockedTriggers(ClockTime clock, bool isHalt) = 0;
    // It won't halt at that clock, if there is time to tell: what was to be cut there goes on.
    virtual void forgetHalt(ClockTime clock) = 0;
    virtual bool isTriggerActiveOnTimeline(const ZIRK_GUID &instrument) = 0;
    // The timeline leaves this part for a transition: what plays moves to kLeavingSlot and rings out there.
    virtual ZIRK_RESULT moveTriggersToTransition(ClockTime clock) = 0;

    // --- The host. `parameter` is what the type brings along.
    virtual ZIRK_RESULT fireCallback(uint32_t type, void *parameter) = 0;

protected:
    ~Stage() = default;
};
