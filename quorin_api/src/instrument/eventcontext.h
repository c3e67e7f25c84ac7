// EventContext is the interface of an event for its timeline and its instruments. It extends PlayingEvent, which is the
// interface for the event's buses, effects and parameters. EventInstance implements both interfaces.
#pragma once
#include "container/map.h"
#include "playback/playingevent.h"
#include "runtime/memory.h"

class InstrumentInstance;
class InstrumentModel;
class PlaylistInstrumentInstance;
class TimelineInstance;
class Triggers;
namespace ZIRK
{
class ChannelGroup;
}

// A transition moves the timeline from one section, which is called the transition's source, to another section. While
// the transition plays, instruments of the source may still be heard. So an instrument can be active several times at
// once: in the source, in the section that plays next, and on the transition's own timeline.
enum TimelineSlot : uint32_t
{
    kMainSlot,      // the usual slot; during a transition: the section that plays next
    kSourceSlot,    // during a transition: its source
    kTransitionSlot // during a transition: its own timeline
};

// What an instrument plays into: a track of its event, or the playlist that has started it.
struct InstrumentParent
{
    BusInstance *track = nullptr;
    const PlaylistInstrumentInstance *playlist = nullptr;
    ZIRK::ChannelGroup *group = nullptr; // the channel group of the track or playlist
    int depth = 0;                       // how many playlists and events contain the instrument

    GroupClock clockInEvent() const; // relates the clock of `group` to that of the event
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
    virtual GroupClock clockInRootEvent() const = 0; // relates this event's clock to that of the root event
    virtual int nestingDepth() const = 0;            // how many playlists and events contain this event
    virtual TimelineInstance &timeline() = 0;
    virtual Triggers &triggers() = 0; // decide which instruments play
    virtual BusInstance *masterTrack() = 0;
    // Finds the event's track by the ID of its model. Fails if the event has no such track.
    virtual ZIRK_RESULT getTrack(const ZIRK_GUID &track, BusInstance **instance) = 0;
    virtual bool isPaused() const = 0;
    // Like isClockStopped, but also true if the host has resumed the event since the last pass: the mixer resumes the
    // event only at the end of the present pass.
    virtual bool isClockStoppedInPass() const = 0;
    virtual bool isScheduling() const = 0;        // whether instruments may still begin
    virtual bool isWaitingToStart() const = 0;    // a nested event that is scheduled, but has not begun yet
    virtual uint32_t channelPriority() const = 0; // priority of the event's channels; 0 is the most important

    // --- Instruments.
    // Creates an instance of the kind that the model needs, or an EmptyInstrumentInstance if the instrument can't play.
    virtual ZIRK_RESULT createInstrument(const InstrumentModel &model, const InstrumentParent &parent,
                                         Owned<InstrumentInstance> *instance) = 0;

protected:
    ~EventContext() = default;
};
