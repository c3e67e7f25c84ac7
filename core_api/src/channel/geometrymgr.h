// Computes how much the walls of the world setHostOcclusion a sound on its way to the listener: at once, or on a
// background thread for channels, which need new results again and again while things move.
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
    // Ends the thread and frees all objects, even those to which the host still holds handles.
    ZIRK_RESULT release();

    // A new object, or one from a saved block when `data` is given.
    ZIRK_RESULT create(int maxPolygons, int maxVertices, const void *data, int size, GeometryI **geometry);
    void remove(GeometryI *geometry);
    void queueUpdate(GeometryI *geometry); // the caller holds the geometry lock
    ZIRK_OS_CRITICALSECTION *geometryCrit() const { return mGeometryCrit.get(); }

    // Computes the occlusion at once. May be called on any thread but the mixer.
    ZIRK_RESULT lineTestAll(const ZIRK_VECTOR &from, const ZIRK_VECTOR &to, float *direct, float *reverb);

    // Queues a line test for the background thread, from the first listener to the position of a channel or group.
    void requestOcclusion(OcclusionRequest &request, const ZIRK_VECTOR &position);
    // Returns true, and the result, once for each answered request.
    bool takeOcclusionResult(OcclusionRequest &request, Occlusion *result);
    // After this call the request may be freed, or used for another sound.
    void cancelOcclusion(OcclusionRequest &request);

private:
    ZIRK_RESULT threadFunction() override;
    void updateTree();

    SystemCore *const mSystem;

    // Guards the objects with their polygons, and the members up to mTree.
    OwnedCrit mGeometryCrit;
    IntrusiveList<GeometryI, InGeometryList> mObjects;
    IntrusiveList<GeometryI, ChangedGeometry> mChanged;
    DynamicArray<GeometryI *> mByIndex; // by index in the tree; null where an object was released
    DynamicArray<int> mFreeIndices;     // the entries of mByIndex that are null
    DynamicArray<Box> mBoxes;
    BoxTree mTree;

    OwnedCrit mRequestCrit;
    IntrusiveList<OcclusionRequest> mRequests;
    OcclusionRequest *mCurrentRequest = nullptr; // the request that the thread is working on
};
