// What buses, effects, parameters, modulators and sample data may ask of the event that they play in. The event stands
// above them and implements it.
#pragma once
#include "container/intrusivelist.h"
#include "model/evaluatorprogram.h"
#include "playback/clock.h"
#include "playback/listeners.h"
#include "zirk_common.h"

struct InEvent;
struct InInputBus;
class BusInstance;
class EffectInstance;
class EventModel;
class InstanceFactory;
class ModulatorManager;
class ParameterInstance;
namespace ZIRK
{
class DSP;
class Sound;
} // namespace ZIRK

constexpr int kReverbInstances = 4; // of the engine, to which each event may send

// How an event is made to end.
enum StopMode : uint32_t
{
    StopMode_AllowFadeOut, // envelopes play their release, sounds their tails
    StopMode_Quick,        // one block from now, so that the end can be faded
    StopMode_Immediate,    // silent and stopped when the call returns
    StopMode_AtNextUpdate
};

enum class Change : uint8_t
{
    Start,
    Seek,
    Cut // of what is heard
};

class PlayingEvent : public EvaluatorInput, public ListNode<PlayingEvent, InInputBus>
{
public:
    virtual const EventModel &eventModel() const = 0;
    // Its number among all instances of the runtime; what belongs to it alone carries the same.
    virtual uint32_t serial() const = 0;
    virtual InstanceFactory &eventInstanceFactory() = 0;
    virtual ModulatorManager &eventModulators() = 0;
    virtual IntrusiveList<BusInstance, InEvent> &ownBuses() = 0; // its tracks, which go with it

    // --- Time. The clock is that of the event's master track, as the pass has read it.
    virtual ClockTime clock() const = 0;
    // So many samples from now is the earliest that a change can be heard on the exact sample.
    virtual ClockTime scheduleDelay(Change change = Change::Start) const = 0;
    virtual bool isStarted() const = 0;        // its properties and modulators run
    virtual bool isTimelineActive() const = 0; // from the moment it plays until it is stopped
    virtual bool isStopped() const = 0;
    virtual uint32_t startCounter() const = 0; // of all starts of the runtime, the last one of this event
    virtual Ticks timelinePosition() const = 0;
    virtual float tempo() const = 0; // beats a minute

    // --- Parameters. Null when the event has none of that model.
    virtual ParameterInstance *findParameter(const ZIRK_GUID &model) = 0;
    virtual ParameterInstance *findParameterByModel(const ZIRK_GUID &model) = 0; // global ones, too
    // A parameter that the instrument's conditions read has changed: it begins or ends at `clock`.
    virtual ZIRK_RESULT reevaluateParameters(const ZIRK_GUID &instrument, ClockTime clock) = 0;

    // --- Place in the world.
    virtual const Event3DState &state3D() const = 0;
    virtual float getMinimumDistance() const = 0;
    virtual float getMaximumDistance() const = 0;

    virtual void markAudibilityDirty() = 0;

    // The bus or event that it leads to. What its tracks send elsewhere is silent with that.
    virtual bool isOutputMuted() const = 0;
    virtual ZIRK_RESULT followMute() = 0;

    // --- Its effects, which come and go with the buses that carry them.
    // Those that listen to others, or let others listen.
    virtual DynamicArray<EffectInstance *> &sideChainEffects() = 0;
    // Those that want to know where the event is.
    virtual ZIRK_RESULT addPositionDependentEffect(EffectInstance &effect) = 0;
    virtual void removePositionDependentEffect(EffectInstance &effect) = 0;
    virtual ZIRK_RESULT pluginDSPCreated(const char *name, ZIRK::DSP *dsp) = 0;
    virtual ZIRK_RESULT pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp) = 0;

    // --- Sounds that the host gives while the event plays. `sound` stays null when it gives none.
    virtual ZIRK_RESULT createProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound,
                                              int *subsound) = 0;
    virtual ZIRK_RESULT destroyProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound,
                                               int subsound) = 0;

protected:
    ~PlayingEvent() = default;
};
