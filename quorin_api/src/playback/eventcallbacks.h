// The callbacks that an event makes to its host. The host may call anything in them, also start, stop or release
// events. So these calls can't always be carried out immediately: they could destroy objects that are in use.
#pragma once
#include "playback/playbackcore.h"
#include "playback/playingevent.h"

class EventCallbacks
{
public:
    // `outer`: the callbacks of the event that this event is nested in, or null.
    EventCallbacks(PlaybackCore &core, EventCallbacks *outer) : mCore(core), mOuter(outer) {}

    // While such a scope exists for an event, starts, immediate stops, seeks and key-offs of this event and its parents
    // wait.
    class DeferScope
    {
    public:
        explicit DeferScope(EventCallbacks &callbacks) : mCallbacks(callbacks)
        {
            // The number of instruments that one call can start is limited. The outermost scope resets the count.
            if (!callbacks.mCore.mStartBudget.hostCallDeferrals)
                callbacks.mCore.mStartBudget.instrumentStarts = 0;
            callbacks.changeScopeCounts(1);
        }
        ~DeferScope() { mCallbacks.changeScopeCounts(-1); }
        DeferScope(const DeferScope &) = delete;

    private:
        EventCallbacks &mCallbacks;
    };
    bool mustHostCallsWait() const { return mScopes > 0; }

    // Passes the receiver to `call`, if the event has one.
    template <class Call> ZIRK_RESULT callReceiver(Call call)
    {
        if (!mReceiver)
            return ZIRK_OK;
        const DeferScope scope(*this);
        // Events that the host starts in the call don't count for this event's limit on instrument starts.
        const PlaybackCore::StartBudget startBudgetOfEvent = std::exchange(mCore.mStartBudget, {});
        const ZIRK_RESULT result = call(*mReceiver);
        mCore.mStartBudget = startBudgetOfEvent;
        return result;
    }

    CallbackReceiver *mReceiver = nullptr; // null: no callbacks

private:
    void changeScopeCounts(int change)
    {
        mCore.mStartBudget.hostCallDeferrals += change;
        for (EventCallbacks *callbacks = this; callbacks; callbacks = callbacks->mOuter)
            callbacks->mScopes += change; // the host could also stop a parent
    }

    PlaybackCore &mCore;
    EventCallbacks *const mOuter;
    int mScopes = 0; // number of DeferScopes that exist for this event and the events nested in it
};
