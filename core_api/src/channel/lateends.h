// Channels that ended inside a callback of the host. No callback comes within another, so their end callbacks wait
// until that one has returned. By then the slot may play something else: a channel of its own answers for the one that
// ended.
//
// API lock.
#pragma once
#include "channel/channeli.h"
#include "runtime/live_objects.h"

class LateEnds
{
public:
    ZIRK_RESULT init(SystemCore *system);
    ZIRK_RESULT close();

    ZIRK_RESULT add(const ChannelI &ended);
    // Those that have come until now. What ends in their callbacks waits for the next update: in a full system, sounds
    // that are played in place of each other would go round for ever.
    void tell();
    // Null unless this is the channel whose end is being told.
    ChannelI *find(uint64_t handle) { return mStandIn.mHandle == handle ? &mStandIn : nullptr; }

private:
    struct End;

    SystemCore *mSystem = nullptr;
    ChannelI mStandIn;
    IntrusiveList<End> mEnds;
    bool mTells = false;
};
