// A geometry object: walls made of flat polygons, which take a part of each sound that passes them. It has its own
// place, rotation and scale in the world.
#pragma once
#include "core/systemcore.h"

class GeometryI
{
public:
    explicit GeometryI(GeometryMgr *manager) : mManager(manager) {}
    static ZIRK_RESULT validate(const void *handle, GeometryI **geometry);

    // Room for all that the object will ever hold.
    ZIRK_RESULT alloc(int maxPolygons, int maxVertices);
    ZIRK_RESULT load(const void *data, int size);
    ZIRK_RESULT release();

    ZIRK_RESULT addPolygon(float directOcclusion, float reverbOcclusion, bool doubleSided, int numVertices,
                           const ZIRK_VECTOR *vertices, int *polygonIndex);
    ZIRK_RESULT getNumPolygons(int *count);
    ZIRK_RESULT getMaxPolygons(int *maxPolygons, int *maxVertices);
    ZIRK_RESULT getPolygonNumVertices(int index, int *count);
    ZIRK_RESULT setPolygonVertex(int index, int vertexIndex, const ZIRK_VECTOR *vertex);
    ZIRK_RESULT getPolygonVertex(int index, int vertexIndex, ZIRK_VECTOR *vertex);
    ZIRK_RESULT setPolygonAttributes(int index, float directOcclusion, float reverbOcclusion, bool doubleSided);
    ZIRK_RESULT getPolygonAttributes(int index, float *directOcclusion, float *reverbOcclusion, bool *doubleSided);

    ZIRK_RESULT setActive(bool active);
    ZIRK_RESULT getActive(bool *active);
    ZIRK_RESULT setRotation(const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up);
    ZIRK_RESULT getRotation(ZIRK_VECTOR *forward, ZIRK_VECTOR *up);
    ZIRK_RESULT setPosition(const ZIRK_VECTOR *position);
    ZIRK_RESULT getPosition(ZIRK_VECTOR *position);
    ZIRK_RESULT setScale(const ZIRK_VECTOR *scale);
    ZIRK_RESULT getScale(ZIRK_VECTOR *scale);
    ZIRK_RESULT setUserData(void *userData);
    ZIRK_RESULT getUserData(void **userData);
    // Null asks for the size alone.
    ZIRK_RESULT save(void *data, int *size);

private:
    GeometryMgr *mManager;
};
