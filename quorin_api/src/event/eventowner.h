// Whoever an event instance belongs to: the host, for whom its shadow listens, or the event that it is nested in. It
// hears what happens, and gives what the event asks for.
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
    // A sound for an instrument; stays null when there is none.
    virtual ZIRK_RESULT createProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound,
                                              int *subsound) = 0;
    virtual ZIRK_RESULT destroyProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound,
                                               int subsound) = 0;
    virtual ZIRK_RESULT pluginDSPCreated(const char *name, ZIRK::DSP *dsp) = 0;
    virtual ZIRK_RESULT pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp) = 0;

protected:
    ~EventOwner() = default;
};

// The game's side of an event instance. Its figures are read by the host's threads at any time.
class EventShadow : public EventOwner
{
public:
    virtual uint32_t handle() const = 0;               // by which the host knows it
    virtual void setPlaybackState(uint32_t state) = 0; // a ZIRK_QUORIN_PLAYBACK_STATE
    // The event instance goes: no command of the host reaches it any more. It may still call back until onDestroyed.
    virtual void unlink() = 0;
    virtual void onDestroyed() = 0;

    // Left here by each pass.
    struct Figures
    {
        Relaxed<int> position = 0; // ms
        Relaxed<float> volume = 1.0f, pitch = 1.0f;
        Relaxed<bool> isVirtual = false;
        Relaxed<float> minimumDistance = 0.0f, maximumDistance = 0.0f; // without the host's
    };
    Figures mFigures;
    PublishedUsage mUsage;

protected:
    ~EventShadow() = default;
};

// Gives events that others have started a handle, and tells the host of them.
class EventHostSide
{
public:
    virtual ~EventHostSide() = default;
    virtual ZIRK_RESULT onEventStarted(EventInstance &started, EventInstance &by) = 0;
    virtual ZIRK_RESULT onPhaseEnd() = 0; // see PlaybackCore::mPhase
};
