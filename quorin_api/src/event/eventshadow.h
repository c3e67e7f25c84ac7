// What the event runtime tells the layer that the host calls.
#pragma once
#include "playback/playingevent.h"
#include "playback/usage.h"

class EventInstance;

// The interface through which an event instance uses its shadow. The class ShadowEventInstance implements this
// interface. The host's threads may read mPublishedValues at any time.
class EventShadow : public CallbackReceiver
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
        Relaxed<float> minimumDistance = 0.0f, maximumDistance = 0.0f;
    };
    PublishedValues mPublishedValues;
    PublishedUsage mUsage;

protected:
    ~EventShadow() = default;
};

// When a command instrument has started an event, the observer gives the host a handle for this event.
class PlaybackObserver
{
public:
    virtual ~PlaybackObserver() = default;
    virtual ZIRK_RESULT onEventStarted(EventInstance &started, EventInstance &startedBy) = 0;
};
