// The exported methods of Geometry.
#include "channel/geometryi.h"
#include "system/api/call.h"

using namespace ZIRK;

// clang-format off
ZIRK_RESULT Geometry::release() { return callSilently<&GeometryI::release>(this); }

ZIRK_RESULT Geometry::addPolygon(float directocclusion, float reverbocclusion, bool doublesided, int numvertices,
                                 const ZIRK_VECTOR *vertices, int *polygonindex)
{ return callSilently<&GeometryI::addPolygon>(this, directocclusion, reverbocclusion, doublesided, numvertices,
                                              vertices, polygonindex); }
ZIRK_RESULT Geometry::getNumPolygons(int *numpolygons)
{ return callSilently<&GeometryI::getNumPolygons>(this, numpolygons); }
ZIRK_RESULT Geometry::getMaxPolygons(int *maxpolygons, int *maxvertices)
{ return callSilently<&GeometryI::getMaxPolygons>(this, maxpolygons, maxvertices); }
ZIRK_RESULT Geometry::getPolygonNumVertices(int index, int *numvertices)
{ return callSilently<&GeometryI::getPolygonNumVertices>(this, index, numvertices); }
ZIRK_RESULT Geometry::setPolygonVertex(int index, int vertexindex, const ZIRK_VECTOR *vertex)
{ return callSilently<&GeometryI::setPolygonVertex>(this, index, vertexindex, vertex); }
ZIRK_RESULT Geometry::getPolygonVertex(int index, int vertexindex, ZIRK_VECTOR *vertex)
{ return callSilently<&GeometryI::getPolygonVertex>(this, index, vertexindex, vertex); }
ZIRK_RESULT Geometry::setPolygonAttributes(int index, float directocclusion, float reverbocclusion, bool doublesided)
{ return callSilently<&GeometryI::setPolygonAttributes>(this, index, directocclusion, reverbocclusion, doublesided); }
ZIRK_RESULT Geometry::getPolygonAttributes(int index, float *directocclusion, float *reverbocclusion, bool *doublesided)
{ return callSilently<&GeometryI::getPolygonAttributes>(this, index, directocclusion, reverbocclusion, doublesided); }

ZIRK_RESULT Geometry::setActive(bool active) { return callSilently<&GeometryI::setActive>(this, active); }
ZIRK_RESULT Geometry::getActive(bool *active) { return callSilently<&GeometryI::getActive>(this, active); }
ZIRK_RESULT Geometry::setRotation(const ZIRK_VECTOR *forward, const ZIRK_VECTOR *up)
{ return callSilently<&GeometryI::setRotation>(this, forward, up); }
ZIRK_RESULT Geometry::getRotation(ZIRK_VECTOR *forward, ZIRK_VECTOR *up)
{ return callSilently<&GeometryI::getRotation>(this, forward, up); }
ZIRK_RESULT Geometry::setPosition(const ZIRK_VECTOR *position)
{ return callSilently<&GeometryI::setPosition>(this, position); }
ZIRK_RESULT Geometry::getPosition(ZIRK_VECTOR *position)
{ return callSilently<&GeometryI::getPosition>(this, position); }
ZIRK_RESULT Geometry::setScale(const ZIRK_VECTOR *scale) { return callSilently<&GeometryI::setScale>(this, scale); }
ZIRK_RESULT Geometry::getScale(ZIRK_VECTOR *scale) { return callSilently<&GeometryI::getScale>(this, scale); }
ZIRK_RESULT Geometry::save(void *data, int *datasize) { return callSilently<&GeometryI::save>(this, data, datasize); }
ZIRK_RESULT Geometry::setUserData(void *userdata)
{ return callSilently<setMember<&GeometryI::mUserData>>(this, userdata); }
ZIRK_RESULT Geometry::getUserData(void **userdata)
{ return callSilently<getMember<&GeometryI::mUserData>>(this, userdata); }
