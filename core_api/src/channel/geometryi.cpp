// A geometry object: a set of walls, stored in the object's own space. A line test converts the positions of the
// listener and the source to this space, finds the walls between them, and lowers the gains of the sound (Transmission)
// by their occlusion.
#include "channel/geometryi.h"

#include "channel/geometrymgr.h"
#include "runtime/give.h"
#include "runtime/live_objects.h"
#include "runtime/lock.h"

// Divides by the length, so `a` must not be the zero vector.
static ZIRK_VECTOR normalised(const ZIRK_VECTOR &a)
{
    return a * (1 / length(a));
}

// With `onlyStrongest`, the gains of one wall are kept as a pair: the lowest direct gain wins, and
// the reverb gain only decides a tie. So {0.5, 0.2} and a wall with {0.4, 0.9} give {0.4, 0.9}.
// Otherwise the gains multiply: two walls with a direct gain of 0.5 leave 0.25.
void Transmission::applyWall(const Occlusion &wall, bool onlyStrongest)
{
    const float wallDirect = wall.directGain(), wallReverb = wall.reverbGain();
    if (!onlyStrongest)
        *this = {direct * wallDirect, reverb * wallReverb};
    else if (wallDirect < direct || (wallDirect == direct && wallReverb < reverb))
        *this = {wallDirect, wallReverb};
}

ZIRK_RESULT GeometryI::validate(const void *handle, GeometryI **geometry)
{
    ZIRK_REQUIRE(geometry, ZIRK_ERR_BAD_ARGUMENT);
    *geometry = nullptr;
    // The handle must be found among the live objects before it is cast. If it is not, the caller
    // gets null along with the error.
    ZIRK_REQUIRE(handle && gLiveObjects<GeometryI>.contains(handle), ZIRK_ERR_BAD_HANDLE);
    *geometry = const_cast<GeometryI *>(static_cast<const GeometryI *>(handle));
    return ZIRK_OK;
}

// Sets the fixed capacity of the object. It can succeed only once, because mPolygons is set from
// then on.
ZIRK_RESULT GeometryI::alloc(int maxPolygons, int maxVertices)
{
    ZIRK_REQUIRE(maxPolygons > 0 && maxVertices > 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(!mPolygons, ZIRK_ERR_INTERNAL_FAULT);
    // The arrays stay in local variables until every allocation has succeeded. After a failure,
    // mPolygons is still null, so the object keeps its old capacity and alloc() may be called
    // again.
    auto polygons = makeArray<Polygon>(maxPolygons);
    auto vertices = makeArray<ZIRK_VECTOR>(maxVertices);
    auto boxes = makeArray<Box>(maxPolygons);
    ZIRK_REQUIRE(polygons && vertices && boxes, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(mTree.reserve(maxPolygons));
    mPolygons = std::move(polygons);
    mVertices = std::move(vertices);
    mBoxes = std::move(boxes);
    mMaxPolygons = maxPolygons;
    mMaxVertices = maxVertices;
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::release()
{
    // remove() also runs an update, so that channels are no longer occluded by this object.
    mManager->remove(this);
    // Destroys this object, so no member may be used after this line. The manager must have
    // dropped its pointer before.
    PoolDelete()(this);
    return ZIRK_OK;
}

// Only queues the object. Planes, boxes and the tree stay as they are until update() runs. The
// setters call this while they hold the geometry lock.
void GeometryI::markChanged()
{
    mManager->queueUpdate(this);
}

// Returns null for an index outside the polygons added so far, even if it is below mMaxPolygons.
// The caller must hold the geometry lock while it uses the result.
GeometryI::Polygon *GeometryI::findPolygon(int index)
{
    return index >= 0 && index < mNumPolygons ? &mPolygons[index] : nullptr;
}

// Appends the vertices to mVertices, which all polygons share; the polygon stores only the index
// of its first vertex and their number. All checks come before the first write, so a refused
// polygon changes nothing.
ZIRK_RESULT GeometryI::addPolygon(float directOcclusion, float reverbOcclusion, bool doubleSided, int numVertices,
                                  const ZIRK_VECTOR *vertices, int *polygonIndex)
{
    // load() already holds this lock when it calls this method, so the same thread must be able to
    // take it twice.
    CritScope lock(mManager->geometryCrit());
    ZIRK_REQUIRE(vertices && numVertices >= 3 && numVertices <= UINT16_MAX, ZIRK_ERR_BAD_ARGUMENT);
    // Compares with the free space instead of adding the counts, so a large `numVertices` cannot
    // overflow. With room for 10 vertices and 8 in use, a triangle is refused because 3 > 2.
    ZIRK_REQUIRE(mNumPolygons < mMaxPolygons && numVertices <= mMaxVertices - mNumVertices, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(std::isfinite(directOcclusion) && std::isfinite(reverbOcclusion), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(std::all_of(vertices, vertices + numVertices, isFinite), ZIRK_ERR_BAD_FLOAT);
    std::copy_n(vertices, numVertices, &mVertices[mNumVertices]);
    // The normal and the distance are only placeholders. The polygon is marked as changed, so the
    // next update() computes them.
    mPolygons[mNumPolygons] = {
        mNumVertices, uint16_t(numVertices), doubleSided, true, {directOcclusion, reverbOcclusion}, {}, 0};
    // The old count is the index of the new polygon, so this must come before the increment.
    give(polygonIndex, mNumPolygons);
    mNumVertices += numVertices;
    mNumPolygons++;
    mPolygonsChanged = true;
    markChanged();
    return ZIRK_OK;
}

// `stored` is a reference, so that the member is read under the lock. A parameter passed by value
// would be copied before the lock is taken.
template <class Value> ZIRK_RESULT GeometryI::readLocked(Value &value, const Value &stored)
{
    CritScope lock(mManager->geometryCrit());
    value = stored;
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::getNumPolygons(int &count)
{
    return readLocked(count, mNumPolygons);
}

// Needs no lock, unlike the other getters: alloc() sets both values and refuses to run again after
// it has succeeded.
ZIRK_RESULT GeometryI::getMaxPolygons(int *maxPolygons, int *maxVertices)
{
    give(maxPolygons, mMaxPolygons);
    give(maxVertices, mMaxVertices);
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::getPolygonNumVertices(int index, int &count)
{
    CritScope lock(mManager->geometryCrit());
    const Polygon *polygon = findPolygon(index);
    ZIRK_REQUIRE(polygon, ZIRK_ERR_BAD_ARGUMENT);
    count = polygon->numVertices;
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::setPolygonVertex(int index, int vertexIndex, const ZIRK_VECTOR &vertex)
{
    CritScope lock(mManager->geometryCrit());
    Polygon *polygon = findPolygon(index);
    ZIRK_REQUIRE(polygon && vertexIndex >= 0 && vertexIndex < polygon->numVertices, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(isFinite(vertex), ZIRK_ERR_BAD_FLOAT);
    ZIRK_VECTOR &stored = mVertices[polygon->firstVertex + vertexIndex];
    if (stored == vertex)
        return ZIRK_OK;
    stored = vertex;
    // Both flags are needed: mPolygonsChanged makes update() look through the polygons at all, and
    // `changed` selects this one. Otherwise the old plane and box would stay in use.
    polygon->changed = mPolygonsChanged = true;
    markChanged();
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::getPolygonVertex(int index, int vertexIndex, ZIRK_VECTOR &vertex)
{
    CritScope lock(mManager->geometryCrit());
    const Polygon *polygon = findPolygon(index);
    ZIRK_REQUIRE(polygon && vertexIndex >= 0 && vertexIndex < polygon->numVertices, ZIRK_ERR_BAD_ARGUMENT);
    vertex = mVertices[polygon->firstVertex + vertexIndex];
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::setPolygonAttributes(int index, float directOcclusion, float reverbOcclusion, bool doubleSided)
{
    CritScope lock(mManager->geometryCrit());
    Polygon *polygon = findPolygon(index);
    ZIRK_REQUIRE(polygon, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(std::isfinite(directOcclusion) && std::isfinite(reverbOcclusion), ZIRK_ERR_BAD_FLOAT);
    // Neither of the `changed` flags is set, because plane, box and tree depend only on the
    // vertices. applyWalls() reads these attributes directly from the polygon.
    polygon->occlusion = {directOcclusion, reverbOcclusion};
    polygon->doubleSided = doubleSided;
    markChanged();
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::getPolygonAttributes(int index, float *directOcclusion, float *reverbOcclusion,
                                            bool *doubleSided)
{
    CritScope lock(mManager->geometryCrit());
    const Polygon *polygon = findPolygon(index);
    ZIRK_REQUIRE(polygon, ZIRK_ERR_BAD_ARGUMENT);
    give(directOcclusion, polygon->occlusion.direct);
    give(reverbOcclusion, polygon->occlusion.reverb);
    give(doubleSided, polygon->doubleSided);
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::setActive(bool active)
{
    CritScope lock(mManager->geometryCrit());
    mActive = active;
    markChanged();
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::getActive(bool &active)
{
    return readLocked(active, mActive);
}

ZIRK_RESULT GeometryI::setRotation(const ZIRK_VECTOR &forward, const ZIRK_VECTOR &up)
{
    // This must come first, because the axes below are divided by the lengths of `forward` and of
    // the cross product with `up`.
    ZIRK_TRY(checkOrientation(forward, up));
    CritScope lock(mManager->geometryCrit());
    if (mForward == forward && mUp == up)
        return ZIRK_OK;
    mForward = forward;
    mUp = up;
    // The axes must be perpendicular and have length 1, since toLocal() relies on this. The third
    // one is the cross product of two such axes, so it needs no normalising. Forward (0, 0, 1) and
    // up (0, 1, 0) give the x axis (1, 0, 0) and the y axis (0, 1, 0).
    mAxes[2] = normalised(mForward);
    mAxes[0] = normalised(cross(mUp, mForward));
    mAxes[1] = cross(mAxes[2], mAxes[0]);
    markChanged();
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::getRotation(ZIRK_VECTOR *forward, ZIRK_VECTOR *up)
{
    CritScope lock(mManager->geometryCrit());
    give(forward, mForward);
    give(up, mUp);
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::setVector(ZIRK_VECTOR GeometryI::*stored, const ZIRK_VECTOR &value)
{
    ZIRK_REQUIRE(isFinite(value), ZIRK_ERR_BAD_FLOAT);
    CritScope lock(mManager->geometryCrit());
    if (this->*stored == value)
        return ZIRK_OK;
    this->*stored = value;
    markChanged();
    return ZIRK_OK;
}

ZIRK_RESULT GeometryI::setPosition(const ZIRK_VECTOR &position)
{
    return setVector(&GeometryI::mPosition, position);
}

ZIRK_RESULT GeometryI::getPosition(ZIRK_VECTOR &position)
{
    return readLocked(position, mPosition);
}

ZIRK_RESULT GeometryI::setScale(const ZIRK_VECTOR &scale)
{
    // toLocal() divides by each of these factors. Negative factors are accepted and mirror the
    // object.
    ZIRK_REQUIRE(scale.x != 0 && scale.y != 0 && scale.z != 0, ZIRK_ERR_BAD_ARGUMENT);
    return setVector(&GeometryI::mScale, scale);
}

ZIRK_RESULT GeometryI::getScale(ZIRK_VECTOR &scale)
{
    return readLocked(scale, mScale);
}

// Computes the plane and the bounding box of a polygon. The polygon is divided into triangles, and its normal has the
// direction of the sum of their normals. This is right for every flat polygon, convex or not.
void GeometryI::updatePlane(Polygon &polygon, Box *box)
{
    const ZIRK_VECTOR *vertices = &mVertices[polygon.firstVertex];
    ZIRK_VECTOR normalSum = {};
    *box = {};
    for (int i = 0; i < polygon.numVertices; ++i)
    {
        // All triangles share the first vertex, so n vertices give n - 2 triangles. For a square
        // with sides of 1, both cross products are (0, 0, 1) and the sum is (0, 0, 2).
        if (i + 2 < polygon.numVertices)
            normalSum = normalSum + cross(vertices[i + 1] - vertices[0], vertices[i + 2] - vertices[0]);
        box->add(vertices[i]);
    }
    const float normalLength =
        std::hypot(normalSum.x, normalSum.y, normalSum.z); // hypot works even if the squares overflow a float
    // A polygon whose vertices all lie on one line has no area, and is no wall.
    const bool hasArea = normalLength > 0 && std::isfinite(normalLength);
    // With a zero normal, the distance is 0 too. Then both distances in applyWalls() are 0, and
    // the polygon never counts as crossed.
    polygon.normal = hasArea ? normalSum * (1 / normalLength) : ZIRK_VECTOR{};
    // For any point p, dot(normal, p) - distance is now its signed distance from the plane, above
    // 0 in front of the wall.
    polygon.distance = dot(polygon.normal, vertices[0]);
    polygon.changed = false;

    // Adds a margin: the box of a wall may be flat, and with rounding errors a line could miss it.
    const ZIRK_VECTOR boxSize = box->max - box->min;
    // A flat wall of 10 x 4 x 0 gets a margin of 0.1, so its box becomes 0.2 thick.
    const float margin = std::max({boxSize.x, boxSize.y, boxSize.z}) * 0.01f;
    box->add(box->min - ZIRK_VECTOR{margin, margin, margin});
    box->add(box->max + ZIRK_VECTOR{margin, margin, margin});
    if (!hasArea)
        *box = {};
}

// Brings the planes, boxes and tree up to date and returns the bounding box in world space, which
// is empty if the object is inactive or has no walls. It takes no lock itself, but the setters
// write the same data under the geometry lock.
Box GeometryI::update()
{
    if (mPolygonsChanged)
    {
        for (int i = 0; i < mNumPolygons; ++i)
            if (mPolygons[i].changed)
                updatePlane(mPolygons[i], &mBoxes[i]);
        // The tree is built from mBoxes, so updatePlane() must have refreshed the boxes first.
        mTree.update(mBoxes.get(), mNumPolygons);
        mPolygonsChanged = false;
    }

    const Box localBox = mTree.bounds();
    Box worldBox;
    if (!mActive || localBox.isEmpty())
        return worldBox;
    // All eight corners are needed, because after a rotation any of them may be the outermost. If
    // a box from -1 to 1 is turned by 45 degrees, two opposite corners alone could give a box
    // without width. The bits of `corner` choose between min and max: 5 takes min.x, max.y and
    // min.z.
    for (int corner = 0; corner < 8; ++corner)
        worldBox.add(
            toWorld({corner & 1 ? localBox.min.x : localBox.max.x, corner & 2 ? localBox.min.y : localBox.max.y,
                     corner & 4 ? localBox.min.z : localBox.max.z}));
    return worldBox;
}

// Scales along the object's own axes, then rotates, then moves. toLocal() must undo exactly these
// steps in reverse order, so change both together.
ZIRK_VECTOR GeometryI::toWorld(const ZIRK_VECTOR &point) const
{
    return mAxes[0] * (point.x * mScale.x) + mAxes[1] * (point.y * mScale.y) + mAxes[2] * (point.z * mScale.z) +
           mPosition;
}

ZIRK_VECTOR GeometryI::toLocal(const ZIRK_VECTOR &point) const
{
    // The dot products undo the rotation only because mAxes are perpendicular unit vectors. With
    // position (10, 0, 0), scale 2 and no rotation, (12, 0, 0) becomes (1, 0, 0).
    const ZIRK_VECTOR offset = point - mPosition;
    return {dot(mAxes[0], offset) / mScale.x, dot(mAxes[1], offset) / mScale.y, dot(mAxes[2], offset) / mScale.z};
}

// Expects a point in the plane of the polygon and checks it against each edge. A point exactly on
// an edge counts as inside. The order of the vertices may run either way, since the normal turns
// with it.
bool GeometryI::polygonContains(const Polygon &polygon, const ZIRK_VECTOR &point) const
{
    const ZIRK_VECTOR *vertices = &mVertices[polygon.firstVertex];
    for (int i = 0; i < polygon.numVertices; ++i)
    {
        // The last edge leads back to the first vertex.
        const ZIRK_VECTOR &nextVertex = vertices[i + 1 == polygon.numVertices ? 0 : i + 1];
        // Above 0 if the point lies on the outer side of this edge.
        if (dot(cross(nextVertex - vertices[i], polygon.normal), point - vertices[i]) > 0)
            return false;
    }
    return true;
}

// A one-sided wall only occludes a sound if its source is in front of the wall and the listener is behind the wall.
bool GeometryI::applyWalls(const ZIRK_VECTOR &listener, const ZIRK_VECTOR &source, bool onlyStrongest,
                           Transmission *transmission) const
{
    // Converting the two ends once is enough, as walls and tree are stored in local space. The
    // segment runs from the listener to the source, and the signs below depend on this direction.
    // The walls build on the gains that `transmission` already has, so the caller must set them
    // before.
    const Segment segment(toLocal(listener), toLocal(source));
    return mTree.search(segment,
                        [&](int index)
                        {
                            const Polygon &wall = mPolygons[index];
                            const float startDistance = dot(wall.normal, segment.from) - wall.distance;
                            const float endDistance = dot(wall.normal, segment.to) - wall.distance;
                            // An end exactly on the plane does not count as crossing. So the
                            // distances have opposite signs here, and the divisor below cannot be
                            // 0.
                            const bool isCrossed = (startDistance < 0 && endDistance > 0) ||
                                                   (startDistance > 0 && endDistance < 0 && wall.doubleSided);
                            if (!isCrossed)
                                return true;
                            // Where the segment meets the plane of the wall: 0 at the listener, 1 at the source.
                            const float fraction = startDistance / (startDistance - endDistance);
                            // With distances of -1 and 3, the fraction is -1 / -4 = 0.25, so the
                            // point lies a quarter of the way from the listener to the source.
                            if (polygonContains(wall, segment.from + (segment.to - segment.from) * fraction))
                                transmission->applyWall(wall.occlusion, onlyStrongest);
                            // Once nothing can be heard, more walls would make no difference, so
                            // the search need not go on.
                            return !transmission->isInaudible();
                        });
}
