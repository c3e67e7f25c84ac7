// What the walls of the world take from a sound on its way to the listener: at once, or in the background for channels
// that ask again and again while things move.
#pragma once
#include "channel/boxtree.h"
#include "channel/geometryi.h"
#include "channel/occlusion.h"
#include "runtime/lock.h"
#include "runtime/thread.h"

class SystemCore;

class GeometryMgr final : public Thread
{
public:
    explicit GeometryMgr(SystemCore *system) : mSystem(system) {}
    ZIRK_RESULT init();
    // Ends the thread and frees all objects, also those that the host still holds.
    ZIRK_RESULT release();

    // A new object, or one from a saved block when `data` is given.
    ZIRK_RESULT create(int maxPolygons, int maxVertices, const void *data, int size, GeometryI **geometry);
    void remove(GeometryI *geometry);
    void changed(GeometryI *geometry); // the caller holds the geometry lock
    ZIRK_OS_CRITICALSECTION *geometryCrit() const { return mGeometryCrit.get(); }

    // At once. May be called on any thread but the mixer.
    ZIRK_RESULT lineTestAll(const ZIRK_VECTOR &from, const ZIRK_VECTOR &to, float *direct, float *reverb);

    // In the background, from the first listener to a channel or group.
    void requestOcclusion(OcclusionRequest &request, const ZIRK_VECTOR &position);
    // True once when the request has been answered.
    bool takeOcclusionResult(OcclusionRequest &request, Occlusion *result);
    // The record may go, or serve another sound.
    void cancelOcclusion(OcclusionRequest &request);

private:
    ZIRK_RESULT threadFunction() override;
    void update();

    SystemCore *const mSystem;

    // Guards the objects with their polygons, and these.
    OwnedCrit mGeometryCrit;
    IntrusiveList<GeometryI, InGeometryList> mObjects;
    IntrusiveList<GeometryI, ChangedGeometry> mChanged;
    DynamicArray<GeometryI *> mByIndex; // as in the tree; null where one has gone
    DynamicArray<int> mFreeIndices;     // of these
    DynamicArray<Box> mBoxes;
    BoxTree mTree;

    OwnedCrit mRequestCrit;
    IntrusiveList<OcclusionRequest> mRequests;
    OcclusionRequest *mAnswering = nullptr; // the one that the thread works on
};
