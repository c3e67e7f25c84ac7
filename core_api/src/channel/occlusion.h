// How much walls attenuate a sound, and the request with which a channel or group asks the geometry thread for a line
// test.
#pragma once
#include "container/intrusivelist.h"

// The occlusion of the direct path, from the source to the listener, and of the path to the reverbs. 0 attenuates
// nothing, 1 blocks the sound completely.
struct Occlusion
{
    float direct = 0;
    float reverb = 0;

    // The gains of a sound that is attenuated by this occlusion.
    float directGain() const { return 1 - direct; }
    float reverbGain() const { return 1 - reverb; }
    bool operator==(const Occlusion &) const = default;
};

// A request for a line test: which walls lie between the listener and a position? Each channel and group has one
// request, which GeometryMgr::mRequestCrit guards.
class OcclusionRequest : public ListNode<OcclusionRequest>
{
    friend class GeometryMgr;

    ZIRK_VECTOR mListener = {};
    ZIRK_VECTOR mPosition = {}; // position of the channel or group
    Occlusion mResult;
    bool mHasResult = false; // mResult is new: takeOcclusionResult() has not returned it yet
};
