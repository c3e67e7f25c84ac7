// What timelines and instruments may ask of the event that they belong to, beyond PlayingEvent. EventInstance
// implements this interface.
//
// The span of the timeline in which an instrument plays is called its clip. Time-locked instruments are cut off where
// their clip ends. Triggered instruments play to their own end. At a sustain point, the timeline halts until a key-off.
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

// A transition leads from one section of the timeline, the source, to another. While it plays, the source is still
// heard. So an instrument can be active twice: in the source, and in the section that plays next.
enum TimelineSlot : uint32_t
{
    kMainSlot,  // what plays next, and the transition's own timeline
    kSourceSlot // the source, while a transition plays
};

// What an instrument plays into: a track of its event, or the playlist that has started it.
struct InstrumentParent
{
    BusInstance *track = nullptr;
    const SoundInstrumentInstance *playlist = nullptr;
    ZIRK::ChannelGroup *group = nullptr; // the channel group of the track or playlist
    int depth = 0;                       // how many playlists and events contain the instrument
};

// Where a playlist was when the timeline halted. The playlist continues there after the halt.
struct PlaylistPosition
{
    int entry = -1;          // index of the entry that was playing; -1: none
    Ticks offset = 0;        // distance from the beginning of the entry
    float percent = 0;       // further offset, in percent of the entry's length
    int32_t entriesLeft = 0; // entries that follow this one, or InstrumentModel::kEndless
};
using PlaylistPositions = Map<ZIRK_GUID, PlaylistPosition>; // by the IDs of the playlists' models

class EventContext : public PlayingEvent
{
public:
    virtual EventContext *parentEvent() = 0; // the event that this one is nested in, or null
    // Returns the outermost event, which is not nested in another one.
    EventContext &rootEvent()
    {
        EventContext *root = this;
        while (EventContext *parent = root->parentEvent())
            root = parent;
        return *root;
    }
    virtual int nestingDepth() const = 0; // how many playlists and events contain this event
    virtual TimelineInstance &timeline() = 0;
    virtual BusInstance *masterTrack() = 0;
    virtual ZIRK_RESULT getTrack(const ZIRK_GUID &track, BusInstance **instance) = 0;
    virtual uint32_t bankTag() const = 0; // identifies the bank that the event came from
    virtual bool isPaused() const = 0;
    // Whether the event's clock stands still, so that nothing is heard: the event is paused, or has a pitch of 0.
    virtual bool isClockStopped() const = 0;
    // Also true if the event was resumed in this pass, because the mixer resumes it only at the end of the pass.
    virtual bool isClockStoppedInPass() const = 0;
    virtual bool isWaitingToStart() const = 0; // a nested event that is scheduled, but has not begun yet
    virtual uint32_t channelPriority() const = 0;
    virtual uint32_t callbackMask() const = 0; // callback types that the host has asked for

    // --- Instruments.
    // Creates an instance of the kind that the model needs, or an EmptyInstrumentInstance if the instrument can't play.
    virtual ZIRK_RESULT createInstrument(const InstrumentModel &model, const InstrumentParent &parent,
                                         Owned<InstrumentInstance> *instance) = 0;
    virtual ZIRK_RESULT notifyInstrumentStopped(InstrumentInstance &instrument) = 0;
    virtual ZIRK_RESULT getOrCreateSequentialPlaylistOrder(const PlaylistInstrumentModel &model,
                                                           SequentialPlaylistOrder **order) = 0;
    virtual InstrumentInstanceManager &triggeredInstruments() = 0;
    virtual InstrumentInstanceManager &timeLockedInstruments() = 0;

    // --- Triggers. The trigger of an instrument is active while the timeline is in the instrument's clip. Conditions
    // on parameters may still keep the instrument silent.
    virtual ZIRK_RESULT activateTriggerForTimeline(const ZIRK_GUID &instrument, const Scheduler &scheduler,
                                                   bool isTimeLocked, TimelineSlot slot) = 0;
    virtual ZIRK_RESULT deactivateTriggerForTimeline(const ZIRK_GUID &instrument, ClockTime clock, bool isTimeLocked,
                                                     TimelineSlot slot) = 0;
    // Called by a seek that is heard at that clock. Cancels instruments that were to begin later. Instruments that were
    // to end later now end at that clock.
    virtual ZIRK_RESULT truncateTriggers(ClockTime clock) = 0;
    // Called by a seek, before truncateTriggers. Cancels all ends that were planned for a time after that clock,
    // because an instrument plays on if its clip contains the new position.
    virtual void cancelPlannedEnds(ClockTime clock) = 0;
    // Called when the timeline of the root event has jumped, so that its musical grid has moved. Instruments that wait
    // for a grid point, also in nested events, are moved to a point of the new grid.
    virtual ZIRK_RESULT rescheduleWaitingTriggers() = 0;
    // Stops all time-locked instruments at that clock: the timeline halts there if `isHalt` is true, else it jumps.
    virtual ZIRK_RESULT deactivateTimeLockedTriggers(ClockTime clock, bool isHalt) = 0;
    // Cancels a halt that was planned for that clock. Instruments that were to be cut off there play on, unless the
    // mixer may have reached the halt already.
    virtual void cancelHalt(ClockTime clock) = 0;
    virtual bool isTriggerActiveOnTimeline(const ZIRK_GUID &instrument) = 0;
    // Called when a transition begins at that clock. Instruments that are playing are moved to kSourceSlot, and play to
    // their end there.
    virtual ZIRK_RESULT moveTriggersToTransition(ClockTime clock) = 0;

    // --- The host. `parameter` is the record that belongs to the callback type.
    virtual ZIRK_RESULT fireCallback(uint32_t type, void *parameter) = 0;

protected:
    ~EventContext() = default;
};
