// Finds the walls between the listener and a sound. mTree contains the bounding boxes of all geometry objects, so that
// a line test only asks the objects whose boxes the line touches.
#include "channel/geometrymgr.h"

#include "core/systemcore.h"
#include "runtime/live_objects.h"

constexpr int kIdleMs = 10; // how long the thread sleeps when there are no requests

ZIRK_RESULT GeometryMgr::init()
{
    ZIRK_TRY(mGeometryCrit.create());
    ZIRK_TRY(mRequestCrit.create());
    return initThread("ZIRK geometry thread", nullptr, nullptr, ZIRK_THREAD_TYPE_GEOMETRY, false, 0, mSystem, true);
}

ZIRK_RESULT GeometryMgr::release()
{
    ZIRK_TRY(closeThread());
    while (!mObjects.isEmpty())
    {
        GeometryI *object = *mObjects.begin();
        gLiveObjects<GeometryI>.remove(object);
        mObjects.unlink(object);
        PoolDelete()(object);
    }
    mSystem->mHasGeometry = false;
    PoolDelete()(this);
    return ZIRK_OK;
}

ZIRK_RESULT GeometryMgr::create(int maxPolygons, int maxVertices, const void *data, int size, GeometryI **geometry)
{
    Owned<GeometryI> object = make<GeometryI>(this);
    ZIRK_REQUIRE(object, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(data ? object->load(data, size) : object->alloc(maxPolygons, maxVertices));

    CritScope lock(mGeometryCrit);
    if (mFreeIndices.isEmpty())
    {
        const int index = mObjectsByIndex.count();
        ZIRK_TRY(mTree.reserve(index + 1));
        ZIRK_TRY(mBoxes.ensureCapacity(index + 1));
        ZIRK_TRY(mObjectsByIndex.ensureCapacity(index + 1));
        ZIRK_TRY(mFreeIndices.pushBack(index));
        mBoxes.pushBack(Box{});
        mObjectsByIndex.pushBack();
    }
    ZIRK_REQUIRE(gLiveObjects<GeometryI>.add(object.get()), ZIRK_ERR_NO_MEMORY);
    object->mIndex = mFreeIndices.last();
    mFreeIndices.removeAt(mFreeIndices.count() - 1);
    mObjectsByIndex[object->mIndex] = object.get();
    mObjects.pushBack(object.get());
    queueUpdate(object.get());
    mSystem->mHasGeometry = true;
    *geometry = object.release();
    return ZIRK_OK;
}

void GeometryMgr::remove(GeometryI *geometry)
{
    gLiveObjects<GeometryI>.remove(geometry);
    {
        CritScope lock(mGeometryCrit);
        mObjects.unlink(geometry);
        mChangedObjects.unlink(geometry);
        // The tree keeps an empty box at this index, for an object that is created later. So the tree need not be built
        // again each time when a host releases thousands of objects in a row.
        mObjectsByIndex[geometry->mIndex] = nullptr;
        mBoxes[geometry->mIndex] = {};
        mFreeIndices.pushBack(geometry->mIndex); // if no memory is left for this, the index is never used again
        mSystem->mHasGeometry = !mObjects.isEmpty();
        if (mObjects.isEmpty()) // empty the tree: the next level of the game may have fewer objects
        {
            mFreeIndices.removeAll();
            mObjectsByIndex.removeAll();
            mBoxes.removeAll();
            mTree.update(nullptr, 0);
        }
        mSystem->mGeometryEdited = true;
    }
    // Runs an update now, so that the change is heard immediately. If this thread can't get the API lock, which is also
    // called the main update lock, the change is heard after the host's next update.
    if (mSystem->enterMainUpdateLock() == ZIRK_OK)
    {
        mSystem->update();
        mSystem->leaveMainUpdateLock();
    }
}

void GeometryMgr::queueUpdate(GeometryI *geometry)
{
    if (geometry->mIndex >= 0 && !mChangedObjects.isLinked(geometry))
        mChangedObjects.pushBack(geometry);
    mSystem->mGeometryEdited = true;
}

void GeometryMgr::updateTree()
{
    if (mChangedObjects.isEmpty())
        return;
    while (!mChangedObjects.isEmpty())
    {
        GeometryI *object = *mChangedObjects.begin();
        mChangedObjects.unlink(object);
        mBoxes[object->mIndex] = object->update();
    }
    mTree.update(mBoxes.data(), mBoxes.count());
}

ZIRK_RESULT GeometryMgr::lineTestAll(const ZIRK_VECTOR &listener, const ZIRK_VECTOR &source, float *direct,
                                     float *reverb)
{
    const bool onlyStrongest = mSystem->mInitFlags & ZIRK_INIT_GEOMETRY_STRONGEST;
    const Segment segment(listener, source);
    Transmission transmission;
    {
        CritScope lock(mGeometryCrit);
        updateTree();
        // The search also visits boxes that the segment misses, such as the empty boxes of released objects, so each
        // box is tested here. A result of false ends the search.
        mTree.search(segment,
                     [&](int index)
                     {
                         return !segment.touches(mBoxes[index]) ||
                                mObjectsByIndex[index]->applyWalls(listener, source, onlyStrongest, &transmission);
                     });
    }
    *direct = 1 - transmission.direct;
    *reverb = 1 - transmission.reverb;
    return ZIRK_OK;
}

void GeometryMgr::requestOcclusion(OcclusionRequest &request, const ZIRK_VECTOR &position)
{
    CritScope lock(mRequestCrit);
    request.mListener = mSystem->mListener[0].mPosition;
    request.mPosition = position;
    if (!mRequests.isLinked(&request))
        mRequests.pushBack(&request);
}

bool GeometryMgr::takeOcclusionResult(OcclusionRequest &request, Occlusion *result)
{
    CritScope lock(mRequestCrit);
    if (!request.mHasResult)
        return false;
    request.mHasResult = false;
    *result = request.mResult;
    return true;
}

void GeometryMgr::cancelOcclusion(OcclusionRequest &request)
{
    CritScope lock(mRequestCrit);
    mRequests.unlink(&request);
    request.mHasResult = false;
    if (mCurrentRequest == &request)
        mCurrentRequest = nullptr;
}

// Called in a loop: answers one request, or sleeps for a moment if there is none.
ZIRK_RESULT GeometryMgr::threadFunction()
{
    ZIRK_VECTOR listener, source;
    {
        CritScope lock(mRequestCrit);
        if (mRequests.isEmpty())
        {
            lock.leave();
            return ZIRK_OS_Time_Sleep(kIdleMs);
        }
        mCurrentRequest = *mRequests.begin();
        mRequests.unlink(mCurrentRequest);
        listener = mCurrentRequest->mListener;
        source = mCurrentRequest->mPosition;
    }

    mSystem->mGeometryMeter.stampIn(); // measures the processor time that line tests take, until stampOut()
    Occlusion result;
    ZIRK_TRY(lineTestAll(listener, source, &result.direct, &result.reverb));
    {
        CritScope lock(mRequestCrit);
        if (mCurrentRequest) // null if it was cancelled meanwhile
        {
            mCurrentRequest->mResult = result;
            mCurrentRequest->mHasResult = true;
            mCurrentRequest = nullptr;
        }
    }
    return mSystem->mGeometryMeter.stampOut(kMeterSmoothing);
}
