// The interface of an event instance for the objects that play in it: buses, effects, parameters, modulators and
// snapshots. EventInstance implements it.
#pragma once
#include "container/intrusivelist.h"
#include "model/evaluatorprogram.h"
#include "playback/clock.h"
#include "playback/eventposition.h"
#include "zirk_common.h"

// Tags of lists.
struct InEvent;    // the tracks of one event
struct InInputBus; // the events that play into one input bus

class BusInstance;
class InstanceFactory;
class ModulatorManager;
class ParameterInstance;

constexpr int kReverbInstances = 4; // number of reverbs in the engine. Each event can send to all of them

// How an event stops.
enum StopMode : uint32_t
{
    StopMode_AllowFadeOut, // plays the release of envelopes and the tails of effects
    StopMode_Quick,        // fades out within one mixer block
    StopMode_Immediate,    // has stopped when the call returns, except in a callback of the event
    StopMode_AtNextUpdate  // like Immediate, but in the next update pass
};

// Kinds of changes that need different delays, see PlayingEvent::scheduleDelay.
enum class Change : uint8_t
{
    Start, // a sound begins
    Seek,  // a sound that plays continues at another position, or a planned start or end changes
    Cut    // ends a sound that is heard, with a short fade
};

// Gets the callbacks of an event instance. For a nested event, this is the event around it. For all others, it is their
// shadow: the copy of the event's state from which the host's getters read.
class CallbackReceiver
{
public:
    // `type` is a ZIRK_QUORIN_EVENT_CALLBACK_TYPE, and `parameter` points to the record that belongs to this type.
    virtual ZIRK_RESULT onEventCallback(uint32_t type, void *parameter) = 0;
    virtual uint32_t callbackMask() const = 0; // the callback types that the host has asked for

protected:
    ~CallbackReceiver() = default;
};

class PlayingEvent : public EvaluatorInput, public CallbackReceiver, public ListNode<PlayingEvent, InInputBus>
{
public:
    virtual const EventModel &eventModel() const = 0;
    // A number that identifies this event instance in the runtime.
    virtual uint32_t serial() const = 0;
    virtual InstanceFactory &instanceFactory() = 0; // creates the objects that play in this event
    virtual ModulatorManager &modulatorManager() = 0;
    virtual IntrusiveList<BusInstance, InEvent> &ownBuses() = 0; // the event's tracks, which are destroyed with it

    // --- Time. `clock` is the clock of the event's master track, read at the start of the update pass.
    virtual ClockTime clock() const = 0;
    // How many samples after clock() a change is scheduled. Depends on EventModel::scheduleDelayMode: a change that
    // must be heard on the exact sample has to lie after the block that the mixer processes now.
    virtual ClockTime scheduleDelay(Change change = Change::Start) const = 0;
    // The first clock at which an instrument that is stopped now can end after a short fade.
    ClockTime earliestStop() const { return clock() + scheduleDelay() + kFadeClocks; }
    // Whether the event plays. Its properties and modulators are only updated while it does.
    virtual bool isActive() const = 0;
    // Like isActive, but already true while the first instruments are being started.
    virtual bool isTimelineActive() const = 0;
    // Whether the event doesn't play. Also true while a start waits, which the host already sees as starting.
    virtual bool isStopped() const = 0;
    // Whether the event's clock is stopped, so that nothing is heard: the event, or something that it plays into, is
    // paused or has a pitch of 0.
    virtual bool isClockStopped() const = 0;
    // All starts of events in the runtime are numbered. Returns the number of this event's last start.
    virtual uint32_t startCounter() const = 0;
    virtual Ticks timelinePosition() const = 0;
    virtual float tempo() const = 0; // beats per minute

    // --- Parameters. `model` is the ID of a ParameterModel. Null if the event doesn't use this parameter.
    virtual ParameterInstance *findParameterByModel(const ZIRK_GUID &model) = 0;
    // Called when a parameter has changed on which the instrument's conditions depend; see Triggers::reevaluate.
    virtual ZIRK_RESULT reevaluateInstrument(const ZIRK_GUID &instrument, ClockTime clock) = 0;

    virtual EventPosition &position() = 0;
    // Calls the host. `parameter` is the record that belongs to the callback type.
    virtual ZIRK_RESULT fireCallback(uint32_t type, void *parameter) = 0;

    // Called when something has changed that affects the loudness of the event. The runtime then calculates the
    // loudness again, because the quietest events become virtual if too many play.
    virtual void markAudibilityDirty() = 0;

    // Whether a limit has made this event virtual, or an event around it.
    virtual bool isSilencedByLimit() const = 0;
    // Whether the bus or event into which this event plays is muted.
    virtual bool isOutputMuted() const = 0;
    // Mutes the sends of the event's tracks if isOutputMuted is true, otherwise unmutes them. Sends need this, because
    // their signal doesn't pass through the muted bus. Called when isOutputMuted has changed.
    virtual ZIRK_RESULT updateMuteOfSends() = 0;

    // Sidechains of the event, and the effects that can receive the signal of a sidechain.
    virtual DynamicArray<EffectInstance *> &sideChainEffects() = 0;

protected:
    ~PlayingEvent() = default;
};
