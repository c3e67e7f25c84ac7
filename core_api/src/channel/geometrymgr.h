// Finds out how much the walls of all geometry objects occlude a sound on its way to the listener. A line test finds
// the walls between two points. When the result is needed immediately, the test runs on the calling thread. Playing
// sounds need a new test in each update while they or the listener move: these tests run on the geometry thread.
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
    // Ends the thread, and frees all geometry objects and the manager. The host's handles become invalid.
    ZIRK_RESULT release();

    // Creates a geometry object. If `data` isn't null, loads the object from there (see GeometryI::save), and ignores
    // the first two parameters.
    ZIRK_RESULT create(int maxPolygons, int maxVertices, const void *data, int size, GeometryI **geometry);
    // Called before an object is freed. Also runs an update of the system, so that the change is heard immediately.
    void remove(GeometryI *geometry);
    // Called when an object has changed: the next line test first updates the object's box in mTree. The caller holds
    // the geometry lock.
    void queueUpdate(GeometryI *geometry);
    ZIRK_OS_CRITICALSECTION *geometryCrit() const { return mGeometryCrit.get(); }

    // Tests the walls of all objects on the calling thread, which must not be the mixer thread. Returns the occlusion
    // of the direct path and of the path to the reverbs, from 0 (no wall) to 1.
    ZIRK_RESULT lineTestAll(const ZIRK_VECTOR &listener, const ZIRK_VECTOR &source, float *direct, float *reverb);

    // Queues a line test for the geometry thread, from the first listener to the position of a channel or group.
    void requestOcclusion(OcclusionRequest &request, const ZIRK_VECTOR &position);
    // Returns true and the result when the geometry thread has answered the request. Returns each answer only once.
    bool takeOcclusionResult(OcclusionRequest &request, Occlusion *result);
    // Drops the request and its answer. After this call, the request may be freed or used for another sound.
    void cancelOcclusion(OcclusionRequest &request);

private:
    ZIRK_RESULT threadFunction() override;
    // Updates the boxes of all changed objects, and mTree. The caller holds the geometry lock.
    void updateTree();

    SystemCore *const mSystem;

    // The geometry lock: guards the geometry objects with their polygons, and the members from here to mTree.
    OwnedCrit mGeometryCrit;
    IntrusiveList<GeometryI, InGeometryList> mObjects;
    IntrusiveList<GeometryI, ChangedGeometry> mChangedObjects; // the next line test first updates their boxes
    DynamicArray<GeometryI *> mObjectsByIndex; // the objects by their mIndex; null where an object was released
    DynamicArray<int> mFreeIndices;            // the entries of mObjectsByIndex that are null
    DynamicArray<Box> mBoxes;                  // bounding boxes of the objects in the world, by mIndex
    BoxTree mTree;                             // over mBoxes

    OwnedCrit mRequestCrit;                      // guards all requests, and the members below
    IntrusiveList<OcclusionRequest> mRequests;   // the requests that have not been started yet
    OcclusionRequest *mCurrentRequest = nullptr; // the request that the thread is working on
};
