// EventContext is the interface of an event for its timeline and its instruments. It extends PlayingEvent, which is the
// interface for the event's buses, effects and parameters. EventInstance implements both interfaces.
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

// A transition moves the timeline from one section, which is called the transition's source, to another section. While
// the transition plays, instruments of the source may still be heard. So an instrument can be active twice at the same
// time: in the source, and in the section that plays next.
enum TimelineSlot : uint32_t
{
    kMainSlot,  // the usual slot; during a transition: the transition's own timeline, and the section that plays next
    kSourceSlot // used only during a transition, for the instruments of its source
};

// What an instrument plays into: a track of its event, or the playlist that has started it.
struct InstrumentParent
{
    BusInstance *track = nullptr;
    const SoundInstrumentInstance *playlist = nullptr;
    ZIRK::ChannelGroup *group = nullptr; // the channel group of the track or playlist
    int depth = 0;                       // how many playlists and events contain the instrument
};

// The position of a playlist when the timeline halted. After the halt, the playlist continues from this position.
struct PlaylistPosition
{
    int entry = -1;          // index of the entry that was playing; -1: none
    Ticks offset = 0;        // how far the entry had played
    float offsetPercent = 0; // added to `offset`: percent of the entry's length
    int32_t entriesLeft = 0; // how many entries follow this one, or InstrumentModel::kEndless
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
    // Finds the event's track by the ID of its model. Fails if the event has no such track.
    virtual ZIRK_RESULT getTrack(const ZIRK_GUID &track, BusInstance **instance) = 0;
    virtual uint32_t bankTag() const = 0; // identifies the bank that the event came from
    virtual bool isPaused() const = 0;
    // Whether the event's clock is stopped, so that nothing is heard: the event, or something that it plays into, is
    // paused or has a pitch of 0.
    virtual bool isClockStopped() const = 0;
    // Like isClockStopped, but also true if the host has resumed the event since the last pass: the mixer resumes the
    // event only at the end of the present pass.
    virtual bool isClockStoppedInPass() const = 0;
    virtual bool isWaitingToStart() const = 0;    // a nested event that is scheduled, but has not begun yet
    virtual uint32_t channelPriority() const = 0; // priority of the event's channels; 0 is the most important
    virtual uint32_t callbackMask() const = 0;    // callback types that the host has asked for

    // --- Instruments.
    // Creates an instance of the kind that the model needs, or an EmptyInstrumentInstance if the instrument can't play.
    virtual ZIRK_RESULT createInstrument(const InstrumentModel &model, const InstrumentParent &parent,
                                         Owned<InstrumentInstance> *instance) = 0;
    // Called when an instrument has ended, or when its cut is scheduled. The instrument no longer counts as an instance
    // of its trigger.
    virtual ZIRK_RESULT notifyInstrumentStopped(InstrumentInstance &instrument) = 0;
    // Returns the object that chooses the next entry of a playlist, in every play mode. Depending on the mode, this
    // object belongs to the event, or all events share it.
    virtual ZIRK_RESULT getOrCreateSequentialPlaylistOrder(const PlaylistInstrumentModel &model,
                                                           SequentialPlaylistOrder **order) = 0;
    virtual InstrumentInstanceManager &triggeredInstruments() = 0;
    virtual InstrumentInstanceManager &timeLockedInstruments() = 0;

    // --- Triggers. The trigger of an instrument is active while the timeline is in the instrument's clip. Conditions
    // on parameters may still keep the instrument silent.
    //
    // Called when the timeline enters the instrument's clip. Starts the instrument with `scheduler`, which knows the
    // position and the clock of the start.
    virtual ZIRK_RESULT activateTriggerForTimeline(const ZIRK_GUID &instrument, const Scheduler &scheduler,
                                                   bool isTimeLocked, TimelineSlot slot) = 0;
    // Called when the timeline leaves the instrument's clip at `clock`. Stops the instrument at this clock.
    virtual ZIRK_RESULT deactivateTriggerForTimeline(const ZIRK_GUID &instrument, ClockTime clock, bool isTimeLocked,
                                                     TimelineSlot slot) = 0;
    // Called by a seek that is heard at `clock`. Cancels the timeline's instruments that were to begin after `clock`.
    // Instruments that were to end after `clock` now end at `clock`.
    virtual ZIRK_RESULT truncateTriggers(ClockTime clock) = 0;
    // Called by a seek, before truncateTriggers. Cancels all ends that were planned for a time after `clock`, because
    // an instrument continues to play if its clip contains the new position.
    virtual ZIRK_RESULT cancelPlannedEnds(ClockTime clock) = 0;
    // Called when the timeline of the root event has jumped, so that its musical grid has moved. Instruments that wait
    // for a grid point, also in nested events, are moved to a point of the new grid.
    virtual ZIRK_RESULT rescheduleWaitingTriggers() = 0;
    // Stops all time-locked instruments at `clock`, because the timeline halts there (`isHalt`) or jumps.
    virtual ZIRK_RESULT deactivateTimeLockedTriggers(ClockTime clock, bool isHalt) = 0;
    // Cancels a halt that was planned for `clock`. Instruments that were to be cut off there continue to play. Does
    // nothing if the mixer may have reached the halt already.
    virtual void cancelHalt(ClockTime clock) = 0;
    virtual bool isTriggerActiveOnTimeline(const ZIRK_GUID &instrument) = 0;
    // Called when a transition begins at `clock`. Instruments that are playing move to kSourceSlot, and the transition
    // may fade them out.
    virtual ZIRK_RESULT moveTriggersToTransition(ClockTime clock) = 0;

    // --- The host. `parameter` is the record that belongs to the callback type.
    virtual ZIRK_RESULT fireCallback(uint32_t type, void *parameter) = 0;

protected:
    ~EventContext() = default;
};
