// The end callbacks of channels that ended while another callback of the host was running. Callbacks are never nested,
// so these end callbacks are invoked after the other callback has returned. By then, the channel's slot in the pool may
// play another sound. But in the end callback, the host may still call methods of the ended channel. So add() copies
// the channel's values. While the end callback runs, a spare channel object, the stand-in, has these values.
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

    // Stores a copy of the ended channel. The next invokeAll() invokes its end callback.
    ZIRK_RESULT add(const ChannelI &ended);
    // Invokes all end callbacks that are waiting now. If more channels end while these callbacks run, their end
    // callbacks wait for the next call. Otherwise this function might never return: when all channels are in use, two
    // sounds that their end callbacks restart would steal each other's channel again and again.
    void invokeAll();
    // Returns the stand-in if `handle` belongs to the channel whose end callback is running, otherwise null.
    ChannelI *find(uint64_t handle) { return mStandIn.mHandle == handle ? &mStandIn : nullptr; }

private:
    struct EndedChannel;

    SystemCore *mSystem = nullptr;
    ChannelI mStandIn;                          // its mHandle is 0 while no end callback is running
    IntrusiveList<EndedChannel> mEndedChannels; // the channels whose end callbacks are still to be invoked
    bool mIsInvoking = false;                   // true while invokeAll() is running
};
