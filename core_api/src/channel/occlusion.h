// How much walls attenuate a sound, and the request by which a channel asks the geometry thread for it.
#pragma once
#include "container/intrusivelist.h"

// 0 is no occlusion, 1 blocks the sound: on the direct path, and on the path to the reverbs.
struct Occlusion
{
    float direct = 0;
    float reverb = 0;

    float directGain() const { return 1 - direct; }
    float reverbGain() const { return 1 - reverb; }
    bool operator==(const Occlusion &) const = default;
};

// Each channel and group has one. GeometryMgr guards it with its own lock.
class OcclusionRequest : public ListNode<OcclusionRequest>
{
    friend class GeometryMgr;

    ZIRK_VECTOR mListener = {};
    ZIRK_VECTOR mPosition = {};
    Occlusion mResult;
    bool mAnswered = false;
};
