// The owner of an event instance gets the event's callbacks, and supplies its programmer sounds. A nested event is
// owned by the event around it. All other events are owned by their shadow: the copy of the event's state from which
// the host's getters read.
#pragma once
#include "playback/usage.h"
#include "zirk.hpp"

class EventInstance;
class ParameterInstance;

class EventOwner
{
public:
    // `type` is a ZIRK_QUORIN_EVENT_CALLBACK_TYPE, and `parameter` points to the record that belongs to this type.
    virtual ZIRK_RESULT onEventCallback(uint32_t type, void *parameter) = 0;
    virtual uint32_t callbackMask() const = 0; // the callback types that the host has asked for
    // Asks the host for a programmer sound. `sound` stays null if the host has none. `subsound` is the index of the
    // subsound to play, or -1 for `sound` itself. `name` is the name of the instrument.
    virtual ZIRK_RESULT createProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound,
                                              int *subsound) = 0;
    // Gives the sound back to the host, which then releases it.
    virtual ZIRK_RESULT destroyProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound,
                                               int subsound) = 0;
    // Tell the host that the event has created or destroyed a DSP unit from one of the host's plugins.
    virtual ZIRK_RESULT pluginDSPCreated(const char *name, ZIRK::DSP *dsp) = 0;
    virtual ZIRK_RESULT pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp) = 0;

protected:
    ~EventOwner() = default;
};

// The interface through which an event instance uses its shadow. The class ShadowEventInstance implements this
// interface. The host's threads may read mPublishedValues at any time.
class EventShadow : public EventOwner
{
public:
    virtual uint32_t handle() const = 0;               // the number by which the host knows the event
    virtual void setPlaybackState(uint32_t state) = 0; // a ZIRK_QUORIN_PLAYBACK_STATE
    // Called at the beginning of the instance's destruction. From then on, commands of the host no longer reach the
    // instance. The instance may still call the host until onDestroyed.
    virtual void unlink() = 0;
    virtual void onDestroyed() = 0; // called after the event's last callback

    // Values of the event, written in each update pass.
    struct PublishedValues
    {
        Relaxed<int> position = 0;                            // ms
        Relaxed<float> finalVolume = 1.0f, finalPitch = 1.0f; // with the changes by parameters and modulators
        Relaxed<bool> isVirtual = false;
        Relaxed<float> minimumDistance = 0.0f, maximumDistance = 0.0f; // without the host's overrides
    };
    PublishedValues mPublishedValues;
    PublishedUsage mUsage;

protected:
    ~EventShadow() = default;
};

// The event runtime calls its observer in two cases. When a command instrument has started an event, the observer gives
// the host a handle for this event. The observer is also told when a phase of the update pass ends.
class PlaybackObserver
{
public:
    virtual ~PlaybackObserver() = default;
    virtual ZIRK_RESULT onEventStarted(EventInstance &started, EventInstance &startedBy) = 0;
    virtual ZIRK_RESULT onUpdatePhaseEnd() = 0; // called when a PlaybackCore::Phase is over
};
