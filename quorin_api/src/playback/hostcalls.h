// The callbacks that an event makes to its host. The host may call anything in them, also start, stop or release
// events. So these calls can't always be carried out immediately: they could destroy objects that are in use.
#pragma once
#include "playback/playbackcore.h"
#include "playback/playingevent.h"

class HostCalls
{
public:
    // `outer`: the callbacks of the event that this event is nested in, or null.
    HostCalls(PlaybackCore &core, HostCalls *outer) : mCore(core), mOuter(outer) {}

    // While such a scope exists for an event, starts, immediate stops, seeks and key-offs of this event and its parents
    // wait.
    class DeferScope
    {
    public:
        explicit DeferScope(HostCalls &calls) : mCalls(calls)
        {
            // The number of instruments that one call can start is limited. The outermost scope resets the count.
            if (!calls.mCore.mStartBudget.hostCallDeferrals)
                calls.mCore.mStartBudget.instrumentStarts = 0;
            calls.changeScopeCounts(1);
        }
        ~DeferScope() { mCalls.changeScopeCounts(-1); }
        DeferScope(const DeferScope &) = delete;

    private:
        HostCalls &mCalls;
    };
    bool areDeferred() const { return mScopes > 0; }

    // Passes the event's owner to `call`, if the event has an owner.
    template <class Call> ZIRK_RESULT callOwner(Call call)
    {
        if (!mOwner)
            return ZIRK_OK;
        const DeferScope scope(*this);
        // Events that the host starts in the call don't count for this event's limit on instrument starts.
        const PlaybackCore::StartBudget startBudgetOfEvent = std::exchange(mCore.mStartBudget, {});
        const ZIRK_RESULT result = call(*mOwner);
        mCore.mStartBudget = startBudgetOfEvent;
        return result;
    }

    EventOwner *mOwner = nullptr; // gets the callbacks

private:
    void changeScopeCounts(int change)
    {
        mCore.mStartBudget.hostCallDeferrals += change;
        for (HostCalls *calls = this; calls; calls = calls->mOuter) // the host could also stop a parent
            calls->mScopes += change;
    }

    PlaybackCore &mCore;
    HostCalls *const mOuter;
    int mScopes = 0; // number of DeferScopes that exist for this event and the events nested in it
};
