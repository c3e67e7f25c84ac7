// What walls take away from a sound, and the question for it that waits for the geometry thread.
#pragma once
#include "container/intrusivelist.h"

// 0 is nothing, 1 all: on the direct path, and on the way to the reverbs.
struct Occlusion
{
    float direct = 0;
    float reverb = 0;

    float directPath() const { return 1 - direct; }
    float reverbPath() const { return 1 - reverb; }
    bool operator==(const Occlusion &) const = default;
};

// A channel or group has one, which GeometryMgr guards.
class OcclusionRequest : public ListNode<OcclusionRequest>
{
    friend class GeometryMgr;

    ZIRK_VECTOR mListener = {};
    ZIRK_VECTOR mPosition = {};
    Occlusion mResult;
    bool mAnswered = false;
};
