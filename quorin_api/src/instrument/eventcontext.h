// What timelines and instruments may ask of the event that they play in, beyond PlayingEvent. EventInstance implements
// this interface.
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

// An instrument can be active twice: on the timeline itself, and in the section that a transition is leaving, which is
// still heard.
enum TimelineSlot : uint32_t
{
    kMainSlot,
    kSourceSlot
};

// Where an instrument plays: in a track of its event, or in the playlist that has chosen it.
struct InstrumentParent
{
    BusInstance *track = nullptr;
    const SoundInstrumentInstance *playlist = nullptr;
    ZIRK::ChannelGroup *group = nullptr; // that of the track or playlist
    int depth = 0;                       // number of playlists and events around the instrument
};

// Where a playlist stood when the timeline came to a halt.
struct PlaylistPosition
{
    int entry = -1;    // none
    Ticks offset = 0;  // into the entry
    float percent = 0; // further offset, in percent of the entry
    int32_t entriesLeft = 0;
};
using PlaylistPositions = Map<ZIRK_GUID, PlaylistPosition>; // by the IDs of their models

class EventContext : public PlayingEvent
{
public:
    virtual EventContext *parentEvent() = 0; // the event that this one is nested in, or null
    EventContext &rootEvent()
    {
        EventContext *root = this;
        while (EventContext *parent = root->parentEvent())
            root = parent;
        return *root;
    }
    virtual int nestingDepth() const = 0; // see InstrumentParent
    virtual TimelineInstance &timeline() = 0;
    virtual BusInstance *masterTrack() = 0;
    virtual ZIRK_RESULT getTrack(const ZIRK_GUID &track, BusInstance **instance) = 0;
    virtual uint32_t bankTag() const = 0; // of the bank that the event came from
    virtual bool isPaused() const = 0;
    virtual bool isClockStopped() const = 0;       // the event's clock doesn't move, so nothing is heard
    virtual bool isClockStoppedInPass() const = 0; // the same, or the mixer holds the event until the end of the pass
    virtual bool isWaitingToStart() const = 0;     // a nested event that is planned ahead, and has not begun yet
    virtual uint32_t channelPriority() const = 0;
    virtual uint32_t callbackMask() const = 0; // callback types that the host has asked for

    // --- Instruments.
    // Creates an instance of the kind that the model needs, or an empty instance if the instrument can't play.
    virtual ZIRK_RESULT createInstrument(const InstrumentModel &model, const InstrumentParent &parent,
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
    // The timeline jumps at that clock. Instruments that were to begin later are cancelled. Instruments that were to
    // end later now end at that clock.
    virtual ZIRK_RESULT truncateTriggers(ClockTime clock) = 0;
    // Called by a seek, before truncateTriggers. If the new position is in the place of an instrument that plays now,
    // this instrument plays on: its end that was planned after the clock is cancelled.
    virtual void cancelPlannedEnds(ClockTime clock) = 0;
    // The outermost timeline has jumped. Instruments that wait for a point of its grid, also in nested events, are
    // moved to a new grid point.
    virtual ZIRK_RESULT rescheduleWaitingTriggers() = 0;
    // Stops all time-locked instruments, as the timeline jumps or halts.
    virtual ZIRK_RESULT deactivateTimeLockedTriggers(ClockTime clock, bool isHalt) = 0;
    // Cancels a planned halt at that clock. Instruments that were to be cut off there play on, unless it is too late
    // for that.
    virtual void cancelHalt(ClockTime clock) = 0;
    virtual bool isTriggerActiveOnTimeline(const ZIRK_GUID &instrument) = 0;
    // Called when a transition begins. Instruments that are playing are moved to kSourceSlot, and play to their end
    // there.
    virtual ZIRK_RESULT moveTriggersToTransition(ClockTime clock) = 0;

    // --- The host. `parameter` is the record that belongs to the callback type.
    virtual ZIRK_RESULT fireCallback(uint32_t type, void *parameter) = 0;

protected:
    ~EventContext() = default;
};
