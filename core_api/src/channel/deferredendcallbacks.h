// The end callbacks of channels that ended inside another callback of the host. Callbacks are never nested, so these
// wait until the other callback has returned. By then the slot may play something else. So when the host calls methods
// of the ended channel, a stand-in answers them.
//
// All calls need the API lock.
#pragma once
#include "channel/channeli.h"
#include "runtime/live_objects.h"

class DeferredEndCallbacks
{
public:
    ZIRK_RESULT init(SystemCore *system);
    ZIRK_RESULT close();

    ZIRK_RESULT add(const ChannelI &ended);
    // Invokes the end callbacks that wait now. Channels that end inside these wait for the next update: in a full
    // system, two sounds whose end callbacks restart them would steal each other's channel without end.
    void invokeAll();
    // The stand-in, if `handle` is the channel whose end callback is running; else null.
    ChannelI *find(uint64_t handle) { return mStandIn.mHandle == handle ? &mStandIn : nullptr; }

private:
    struct EndedChannel;

    SystemCore *mSystem = nullptr;
    ChannelI mStandIn;
    IntrusiveList<EndedChannel> mEnded;
    bool mIsInvoking = false;
};
