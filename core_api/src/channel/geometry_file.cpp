// The data that Geometry::save writes and System::loadGeometry reads. All numbers are little-endian and have 4 bytes:
//
//     offset
//     0   "ZIRK"
//     4   size of the data in bytes
//     8   number of polygons
//     12  maximum number of polygons, maximum number of vertices
//     20  for each polygon:
//             number of vertices, x y z of each vertex, direct occlusion, reverb occlusion, 1 if double-sided (else 0)
//     ... x y z of the object's forward direction, up direction, position and scale
#include "channel/geometryi.h"
#include "channel/geometrymgr.h"
#include "runtime/lock.h"

#include <cstring>

constexpr uint32_t kMagic = 0x4B52495A;                        // "ZIRK"
constexpr uint64_t kFixedBytes = 20 + 4 * sizeof(ZIRK_VECTOR); // size of all data without the polygons
constexpr uint64_t kPolygonBytes = 16;                         // size of each polygon without its vertices

// Reads values from a block of memory, or writes them there, one after another. read() and write() return false if the
// rest of the block is too small.
template <class Byte> class Cursor
{
public:
    Cursor(Byte *data, uint64_t size) : mNextByte(data), mBytesLeft(size) {}

    template <class T> bool read(T *values, uint64_t count = 1) { return copy(values, count, false); }
    template <class T> bool write(const T *values, uint64_t count = 1)
    {
        return copy(const_cast<T *>(values), count, true);
    }
    uint64_t bytesLeft() const { return mBytesLeft; }

private:
    template <class T> bool copy(T *values, uint64_t count, bool isWriting)
    {
        const uint64_t bytes = count * sizeof(T);
        if (bytes > mBytesLeft)
            return false;
        if (!bytes) // in this case, `values` may be null
            return true;
        if constexpr (!std::is_const_v<Byte>)
            if (isWriting)
                std::memcpy(mNextByte, values, bytes);
        if (!isWriting)
            std::memcpy(values, mNextByte, bytes);
        mNextByte += bytes;
        mBytesLeft -= bytes;
        return true;
    }

    Byte *mNextByte;
    uint64_t mBytesLeft;
};

ZIRK_RESULT GeometryI::save(void *data, int *size)
{
    ZIRK_REQUIRE(size, ZIRK_ERR_BAD_ARGUMENT);
    CritScope lock(mManager->geometryCrit());
    const uint64_t neededBytes = kFixedBytes + kPolygonBytes * mNumPolygons + sizeof(ZIRK_VECTOR) * mNumVertices;
    ZIRK_REQUIRE(neededBytes <= INT32_MAX, ZIRK_ERR_NO_MEMORY);
    if (!data)
    {
        *size = int(neededBytes);
        return ZIRK_OK;
    }
    ZIRK_REQUIRE(*size >= 0 && uint64_t(*size) >= neededBytes, ZIRK_ERR_BAD_ARGUMENT);

    Cursor<char> out(static_cast<char *>(data), neededBytes);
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
    const ZIRK_VECTOR transform[] = {mForward, mUp, mPosition, mScale};
    out.write(transform, std::size(transform));
    // The header contains *size, and load() refuses data whose real size differs from the header's. So the data is only
    // valid if the host's buffer has exactly the needed size.
    return uint64_t(*size) == neededBytes ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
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
    uint32_t vertexCapacity = 0;
    for (int i = 0; i < numPolygons; ++i)
    {
        uint32_t numVertices, doubleSided;
        float occlusion[2];
        ZIRK_REQUIRE(in.read(&numVertices) && numVertices * sizeof(ZIRK_VECTOR) <= in.bytesLeft(),
                     ZIRK_ERR_BAD_ARGUMENT);
        if (numVertices > vertexCapacity)
        {
            vertexCapacity = std::max(numVertices, 64u);
            vertices = makeArray<ZIRK_VECTOR>(vertexCapacity);
            ZIRK_REQUIRE(vertices, ZIRK_ERR_NO_MEMORY);
        }
        ZIRK_REQUIRE(in.read(vertices.get(), numVertices) && in.read(occlusion, 2) && in.read(&doubleSided),
                     ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_TRY(addPolygon(occlusion[0], occlusion[1], doubleSided, int(numVertices), vertices.get(), nullptr));
    }

    ZIRK_VECTOR transform[4];
    ZIRK_REQUIRE(in.read(transform, 4) && in.bytesLeft() == 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(setRotation(transform[0], transform[1]));
    ZIRK_TRY(setPosition(transform[2]));
    return setScale(transform[3]);
}
