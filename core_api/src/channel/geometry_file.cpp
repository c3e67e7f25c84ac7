// The block that Geometry::save writes and System::loadGeometry reads, little-endian without gaps:
//
//     0   "ZIRK"
//     4   size of the block
//     8   number of polygons, most polygons, most vertices
//     20  each polygon: number of vertices, x y z of each, direct occlusion, reverb occlusion, double-sided 0 or 1
//     end forward, up, position, scale: x y z of each
#include "channel/geometryi.h"
#include "channel/geometrymgr.h"
#include "runtime/lock.h"

#include <cstring>

constexpr uint32_t kMagic = 0x4B52495A;
constexpr uint64_t kFixedBytes = 20 + 4 * sizeof(ZIRK_VECTOR);
constexpr uint64_t kPolygonBytes = 16; // without the vertices

// Reads or writes a block of memory from its beginning on, and refuses to go past its end.
template <class Byte> class Cursor
{
public:
    Cursor(Byte *data, uint64_t size) : mAt(data), mRest(size) {}

    template <class T> bool read(T *values, uint64_t count = 1) { return copy(values, count, false); }
    template <class T> bool write(const T *values, uint64_t count = 1)
    {
        return copy(const_cast<T *>(values), count, true);
    }
    uint64_t rest() const { return mRest; }

private:
    template <class T> bool copy(T *values, uint64_t count, bool out)
    {
        const uint64_t bytes = count * sizeof(T);
        if (bytes > mRest)
            return false;
        if (!bytes) // an object without polygons has no arrays
            return true;
        if constexpr (!std::is_const_v<Byte>)
            if (out)
                std::memcpy(mAt, values, bytes);
        if (!out)
            std::memcpy(values, mAt, bytes);
        mAt += bytes;
        mRest -= bytes;
        return true;
    }

    Byte *mAt;
    uint64_t mRest;
};

ZIRK_RESULT GeometryI::save(void *data, int *size)
{
    ZIRK_REQUIRE(size, ZIRK_ERR_BAD_ARGUMENT);
    CritScope lock(mManager->geometryCrit());
    const uint64_t needed = kFixedBytes + kPolygonBytes * mNumPolygons + sizeof(ZIRK_VECTOR) * mNumVertices;
    ZIRK_REQUIRE(needed <= INT32_MAX, ZIRK_ERR_NO_MEMORY);
    if (!data)
    {
        *size = int(needed);
        return ZIRK_OK;
    }
    ZIRK_REQUIRE(*size >= 0 && uint64_t(*size) >= needed, ZIRK_ERR_BAD_ARGUMENT);

    Cursor<char> out(static_cast<char *>(data), needed);
    const uint32_t header[] = {kMagic, uint32_t(*size), uint32_t(mNumPolygons), uint32_t(mMaxPolygons),
                               uint32_t(mMaxVertices)};
    out.write(header, std::size(header));
    for (int i = 0; i < mNumPolygons; ++i)
    {
        const Polygon &polygon = mPolygons[i];
        const uint32_t numVertices = polygon.numVertices, doubleSided = polygon.doubleSided;
        const float occlusion[2] = {polygon.occlusion.direct, polygon.occlusion.reverb};
        out.write(&numVertices);
        out.write(&mVertices[polygon.firstVertex], numVertices);
        out.write(occlusion, 2);
        out.write(&doubleSided);
    }
    const ZIRK_VECTOR place[] = {mForward, mUp, mPosition, mScale};
    out.write(place, std::size(place));
    return uint64_t(*size) == needed ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT; // `load` refuses a block of another size
}

ZIRK_RESULT GeometryI::load(const void *data, int size)
{
    ZIRK_REQUIRE(data && size > 0, ZIRK_ERR_BAD_ARGUMENT);
    CritScope lock(mManager->geometryCrit());
    Cursor<const char> in(static_cast<const char *>(data), uint64_t(size));
    uint32_t header[5];
    ZIRK_REQUIRE(in.read(header, 5) && header[0] == kMagic && header[1] == uint32_t(size), ZIRK_ERR_BAD_ARGUMENT);
    const int numPolygons = int(header[2]);
    ZIRK_REQUIRE(numPolygons >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(alloc(int(header[3]), int(header[4])));

    OwnedArray<ZIRK_VECTOR> vertices;
    uint32_t room = 0;
    for (int i = 0; i < numPolygons; ++i)
    {
        uint32_t numVertices, doubleSided;
        float occlusion[2];
        ZIRK_REQUIRE(in.read(&numVertices) && numVertices * sizeof(ZIRK_VECTOR) <= in.rest(), ZIRK_ERR_BAD_ARGUMENT);
        if (numVertices > room)
        {
            room = std::max(numVertices, 64u);
            vertices = makeArray<ZIRK_VECTOR>(room);
            ZIRK_REQUIRE(vertices, ZIRK_ERR_NO_MEMORY);
        }
        ZIRK_REQUIRE(in.read(vertices.get(), numVertices) && in.read(occlusion, 2) && in.read(&doubleSided),
                     ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_TRY(addPolygon(occlusion[0], occlusion[1], doubleSided, int(numVertices), vertices.get(), nullptr));
    }

    ZIRK_VECTOR place[4];
    ZIRK_REQUIRE(in.read(place, 4) && in.rest() == 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(setRotation(place[0], place[1]));
    ZIRK_TRY(setPosition(place[2]));
    return setScale(place[3]);
}
