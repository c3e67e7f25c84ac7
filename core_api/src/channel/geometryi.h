// A geometry object: a set of walls, which are flat polygons that attenuate each sound behind them. The object has its
// own position, rotation and scale in the world.
//
// The setters only mark what has changed. The next line test (GeometryMgr::lineTestAll) then updates the trees in which
// walls are searched. The manager's geometry lock guards everything here.
#pragma once
#include "channel/boxtree.h"
#include "channel/occlusion.h"
#include "core/vector.h"
#include "runtime/memory.h"
#include "runtime/relaxed.h"

class GeometryMgr;

// Tags of the manager's two lists that an object can be in.
struct InGeometryList;  // the list of all objects
struct ChangedGeometry; // the list of objects that have changed since the last line test

// The gains of a sound after it has passed through all walls that a line test has found so far.
struct Transmission
{
    float direct = 1; // gain of the direct path, from the source to the listener
    float reverb = 1; // gain of the path to the reverbs

    // Applies the occlusion of one more wall. With `onlyStrongest`, only the wall with the strongest occlusion counts.
    void applyWall(const Occlusion &wall, bool onlyStrongest);
    bool isInaudible() const { return direct < 0.05f && reverb < 0.05f; }
};

class GeometryI : public ListNode<GeometryI, InGeometryList>, public ListNode<GeometryI, ChangedGeometry>
{
public:
    explicit GeometryI(GeometryMgr *manager) : mManager(manager) {}
    static ZIRK_RESULT validate(const void *handle, GeometryI **geometry);

    // Allocates the memory for all polygons and vertices. The object can't grow later.
    ZIRK_RESULT alloc(int maxPolygons, int maxVertices);
    // Allocates the memory too, and fills the new object with the data that save() has written.
    ZIRK_RESULT load(const void *data, int size);
    ZIRK_RESULT release();

    ZIRK_RESULT addPolygon(float directOcclusion, float reverbOcclusion, bool doubleSided, int numVertices,
                           const ZIRK_VECTOR *vertices, int *polygonIndex);
    ZIRK_RESULT getNumPolygons(int &count);
    ZIRK_RESULT getMaxPolygons(int *maxPolygons, int *maxVertices);
    ZIRK_RESULT getPolygonNumVertices(int index, int &count);
    ZIRK_RESULT setPolygonVertex(int index, int vertexIndex, const ZIRK_VECTOR &vertex);
    ZIRK_RESULT getPolygonVertex(int index, int vertexIndex, ZIRK_VECTOR &vertex);
    ZIRK_RESULT setPolygonAttributes(int index, float directOcclusion, float reverbOcclusion, bool doubleSided);
    ZIRK_RESULT getPolygonAttributes(int index, float *directOcclusion, float *reverbOcclusion, bool *doubleSided);

    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT getActive(bool &active);
    ZIRK_RESULT setRotation(const ZIRK_VECTOR &forward, const ZIRK_VECTOR &up);
    ZIRK_RESULT getRotation(ZIRK_VECTOR *forward, ZIRK_VECTOR *up);
    ZIRK_RESULT setPosition(const ZIRK_VECTOR &position);
    ZIRK_RESULT getPosition(ZIRK_VECTOR &position);
    ZIRK_RESULT setScale(const ZIRK_VECTOR &scale);
    ZIRK_RESULT getScale(ZIRK_VECTOR &scale);
    // Writes the object to `data`. If `data` is null, only returns the size that is needed.
    ZIRK_RESULT save(void *data, int *size);

    // Called by the manager after a change: updates the object's own tree, and returns the object's bounding box in the
    // world. The box is empty while the object is inactive or has no walls.
    Box update();
    // Changes `transmission` by the occlusion of all walls between `listener` and `source`. Returns false when the
    // sound has become inaudible, so that no other wall needs to be tested.
    bool applyWalls(const ZIRK_VECTOR &listener, const ZIRK_VECTOR &source, bool onlyStrongest,
                    Transmission *transmission) const;

    int mIndex = -1; // index of the object's box in the manager's tree
    Relaxed<void *> mUserData;

private:
    struct Polygon
    {
        int firstVertex; // index in mVertices
        uint16_t numVertices;
        bool doubleSided;
        bool changed; // normal, distance and bounding box must be computed again
        Occlusion occlusion;
        ZIRK_VECTOR normal; // 0 if all vertices lie on one line: such a polygon is no wall
        float distance;     // distance of the polygon's plane from the origin, along the normal
    };

    // Copies the member `stored` to `value` under the geometry lock.
    template <class Value> ZIRK_RESULT readLocked(Value &value, const Value &stored);
    // Sets the member that `stored` points to, and marks the object as changed if the value is new.
    ZIRK_RESULT setVector(ZIRK_VECTOR GeometryI::*stored, const ZIRK_VECTOR &value);
    // Tells the manager that the next line test must first call update().
    void markChanged();
    // Returns null if there is no polygon with this index.
    Polygon *findPolygon(int index);
    void updatePlane(Polygon &polygon, Box *box);
    // Whether the polygon contains `point`, which lies in the polygon's plane. The polygon must be convex.
    bool polygonContains(const Polygon &polygon, const ZIRK_VECTOR &point) const;
    // Convert a point between the object's own space and the world.
    ZIRK_VECTOR toWorld(const ZIRK_VECTOR &point) const;
    ZIRK_VECTOR toLocal(const ZIRK_VECTOR &point) const;

    GeometryMgr *const mManager;
    OwnedArray<Polygon> mPolygons;
    OwnedArray<ZIRK_VECTOR> mVertices; // the vertices of all polygons, in the object's own space
    OwnedArray<Box> mBoxes;            // boxes around the polygons, in the object's own space
    int mMaxPolygons = 0;              // capacity of mPolygons and mBoxes
    int mNumPolygons = 0;
    int mMaxVertices = 0; // capacity of mVertices
    int mNumVertices = 0;
    bool mPolygonsChanged = false; // at least one polygon has changed since the last update()
    BoxTree mTree;                 // over mBoxes

    bool mActive = true;
    ZIRK_VECTOR mForward = {0, 0, 1};
    ZIRK_VECTOR mUp = {0, 1, 0};
    // The directions of the object's x, y and z axes in the world. They are computed from mForward and mUp, but are
    // exactly 1 long and perpendicular to each other. For the host's vectors, this is only nearly true, and such a
    // small error would shift walls that are far from the object's origin.
    ZIRK_VECTOR mAxes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    ZIRK_VECTOR mPosition = {0, 0, 0};
    ZIRK_VECTOR mScale = {1, 1, 1};
};
