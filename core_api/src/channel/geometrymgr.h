// What the walls of the world take from a sound on its way to the listener.
#pragma once
#include "channel/channelcontroli.h"

class GeometryMgr
{
public:
    ZIRK_RESULT startThread(SystemCore *system);
    ZIRK_RESULT release();
    ZIRK_RESULT setWorldSize(float size);

    // At once. May be called on any thread.
    ZIRK_RESULT lineTestAll(const ZIRK_VECTOR &from, const ZIRK_VECTOR &to, float *direct, float *reverb);

    // In the background, from the first listener to a channel or group: one request for each handle.
    ZIRK_RESULT requestOcclusion(uint64_t handle, const ZIRK_VECTOR &position);
    // True once when the request has been answered.
    bool takeOcclusionResult(uint64_t handle, Occlusion *result);
};
