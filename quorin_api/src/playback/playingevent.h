// What buses, effects, parameters, modulators and sample data may ask of the event that they play in. EventInstance
// implements this interface.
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

constexpr int kReverbInstances = 4; // the engine's reverbs, to which each event may send

// How an event is made to end.
enum StopMode : uint32_t
{
    StopMode_AllowFadeOut, // release envelopes and effect tails are heard
    StopMode_Quick,        // fades out within a block
    StopMode_Immediate,    // silent and stopped when the call returns
    StopMode_AtNextUpdate
};

enum class Change : uint8_t
{
    Start,
    Seek,
    Cut // of a sound that is heard
};

class PlayingEvent : public EvaluatorInput, public ListNode<PlayingEvent, InInputBus>
{
public:
    virtual const EventModel &eventModel() const = 0;
    // Unique number of this event instance in the runtime. Objects that belong only to this event have the same number.
    virtual uint32_t serial() const = 0;
    virtual InstanceFactory &eventInstanceFactory() = 0;
    virtual ModulatorManager &eventModulators() = 0;
    virtual IntrusiveList<BusInstance, InEvent> &ownBuses() = 0; // the event's tracks, which are destroyed with it

    // --- Time. The clock is that of the event's master track, read at the start of the pass.
    virtual ClockTime clock() const = 0;
    // The earliest time, in clocks from now, at which a change can be heard on the exact sample.
    virtual ClockTime scheduleDelay(Change change = Change::Start) const = 0;
    virtual bool isStarted() const = 0;        // the event's properties and modulators run
    virtual bool isTimelineActive() const = 0; // from the moment it plays until it is stopped
    virtual bool isStopped() const = 0;
    // Number of the event's last start, counted over all starts of the runtime.
    virtual uint32_t startCounter() const = 0;
    virtual Ticks timelinePosition() const = 0;
    virtual float tempo() const = 0; // beats a minute

    // --- Parameters. Null if the event has no parameter of that model.
    virtual ParameterInstance *findParameter(const ZIRK_GUID &model) = 0;
    virtual ParameterInstance *findParameterByModel(const ZIRK_GUID &model) = 0; // finds global ones, too
    // A parameter has changed, and the instrument has conditions on it. So the instrument may begin or end at `clock`.
    virtual ZIRK_RESULT reevaluateParameters(const ZIRK_GUID &instrument, ClockTime clock) = 0;

    // --- Place in the world.
    virtual const Event3DState &state3D() const = 0;
    virtual float getMinimumDistance() const = 0;
    virtual float getMaximumDistance() const = 0;

    virtual void markAudibilityDirty() = 0;

    // Whether the bus or event that this event plays into is muted. Then the sends of its tracks are silent, too.
    virtual bool isOutputMuted() const = 0;
    virtual ZIRK_RESULT applyMuteOfOutput() = 0;

    // --- The event's effects. They are created and destroyed together with their buses.

    // Side chain effects, and the effects that use their signal.
    virtual DynamicArray<EffectInstance *> &sideChainEffects() = 0;
    // Effects that follow the event's position.
    virtual ZIRK_RESULT addPositionDependentEffect(EffectInstance &effect) = 0;
    virtual void removePositionDependentEffect(EffectInstance &effect) = 0;
    virtual ZIRK_RESULT pluginDSPCreated(const char *name, ZIRK::DSP *dsp) = 0;
    virtual ZIRK_RESULT pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp) = 0;

    // --- Programmer sounds, which the host lends while the event plays. `sound` stays null if the host lends none.
    virtual ZIRK_RESULT createProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound,
                                              int *subsound) = 0;
    virtual ZIRK_RESULT destroyProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound,
                                               int subsound) = 0;

protected:
    ~PlayingEvent() = default;
};
