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
    // `type` is a ZIRK_QUORIN_EVENT_CALLBACK_TYPE.
    virtual ZIRK_RESULT onEventCallback(uint32_t type, void *parameter) = 0;
    virtual uint32_t callbackMask() const = 0;
    // Asks for a programmer sound. `sound` stays null when there is none.
    virtual ZIRK_RESULT createProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound,
                                              int *subsound) = 0;
    virtual ZIRK_RESULT destroyProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound,
                                               int subsound) = 0;
    virtual ZIRK_RESULT pluginDSPCreated(const char *name, ZIRK::DSP *dsp) = 0;
    virtual ZIRK_RESULT pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp) = 0;

protected:
    ~EventOwner() = default;
};

// The shadow of an event instance. The host's threads may read mPublishedValues at any time.
class EventShadow : public EventOwner
{
public:
    virtual uint32_t handle() const = 0;               // the number by which the host knows the event
    virtual void setPlaybackState(uint32_t state) = 0; // a ZIRK_QUORIN_PLAYBACK_STATE
    // The event instance is being destroyed, so commands of the host no longer reach it. The event may still call the
    // host until onDestroyed.
    virtual void unlink() = 0;
    virtual void onDestroyed() = 0;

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

// Is told when a command instrument has started an event, so that the host gets a handle for this event, and when a
// phase of the update ends.
class PlaybackObserver
{
public:
    virtual ~PlaybackObserver() = default;
    virtual ZIRK_RESULT onEventStarted(EventInstance &started, EventInstance &startedBy) = 0;
    virtual ZIRK_RESULT onPhaseEnd() = 0; // called when a PlaybackCore::Phase is over
};
