// Compares the occlusion of random lines through random walls with a formula. Meanwhile geometry objects are replaced,
// and some are not active. As in real games, the walls lie far from their object's origin, and rotations are rounded to
// three digits.
#include "core/vector.h"
#include "support/offline_engine.h"
#include "support/stress.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace
{
constexpr float kWallOcclusion = 0.1f; // of each wall, for the direct sound

class World
{
public:
    explicit World(int seed) : mRandom(unsigned(seed))
    {
        for (Object &object : mObjects)
            create(object);
    }
    ~World()
    {
        for (const Object &object : mObjects)
            EXPECT_EQ(object.geometry->release(), ZIRK_OK);
    }

    ZIRK_VECTOR randomPointAround(const ZIRK_VECTOR &centre, float range)
    {
        std::uniform_real_distribution<float> offset(-range, range);
        return centre + ZIRK_VECTOR{offset(mRandom), offset(mRandom), offset(mRandom)};
    }

    void replaceRandomObject()
    {
        Object &object = mObjects[mRandom() % std::size(mObjects)];
        EXPECT_EQ(object.geometry->release(), ZIRK_OK);
        create(object);
    }

    // Returns the number of walls between two points; -1 if the line passes so near to an edge that rounding errors
    // decide whether it meets the wall.
    int wallsBetween(const ZIRK_VECTOR &from, const ZIRK_VECTOR &to) const
    {
        int count = 0;
        for (const Object &object : mObjects)
            for (const Triangle &wall : object.walls)
            {
                // The line meets the plane of the wall where from + direction * t = corner + side * u + otherSide * v.
                const ZIRK_VECTOR direction = to - from, start = from - wall.corner;
                const float determinant = dot(direction, cross(wall.side, wall.otherSide));
                const float t = -dot(start, cross(wall.side, wall.otherSide)) / determinant;
                const float u = dot(direction, cross(start, wall.otherSide)) / determinant;
                const float v = dot(direction, cross(wall.side, start)) / determinant;
                // Above 0 if the line meets the wall, and near 0 if the line passes near an edge or ends near the wall.
                const float margin = std::min({t, 1 - t, u, v, 1 - u - v});
                if (std::fabs(margin) < 0.02f)
                    return -1;
                // The sign of the determinant tells from which side the line comes.
                count += margin > 0 && (wall.doubleSided || determinant > 0);
            }
        return count;
    }

    float occlusion(const ZIRK_VECTOR &from, const ZIRK_VECTOR &to)
    {
        float direct = -1;
        EXPECT_EQ(mEngine->getGeometryOcclusion(&from, &to, &direct, nullptr), ZIRK_OK);
        return direct;
    }

private:
    struct Triangle // in world coordinates
    {
        ZIRK_VECTOR corner, side, otherSide;
        bool doubleSided;
    };
    struct Object
    {
        ZIRK::Geometry *geometry = nullptr;
        std::vector<Triangle> walls; // empty if the object is not active, because then it occludes nothing
    };

    void create(Object &object)
    {
        const float roughAngle = randomPointAround({}, 3).x;
        const ZIRK_VECTOR up = {0, 1, 0};
        const ZIRK_VECTOR forward = {std::round(std::sin(roughAngle) * 1000) / 1000, 0,
                                     std::round(std::cos(roughAngle) * 1000) / 1000};
        const float angle = std::atan2(forward.x, forward.z);
        const ZIRK_VECTOR x = {std::cos(angle), 0, -std::sin(angle)}, z = {std::sin(angle), 0, std::cos(angle)};
        // Moves the centre of the walls to the world's origin.
        const ZIRK_VECTOR centre = {700, 0, 700}, position = (x + z) * -700;
        const bool active = mRandom() % 3;
        EXPECT_EQ(mEngine->createGeometry(kWalls, kWalls * 3, &object.geometry), ZIRK_OK);
        EXPECT_EQ(object.geometry->setRotation(&forward, &up), ZIRK_OK);
        EXPECT_EQ(object.geometry->setPosition(&position), ZIRK_OK);
        EXPECT_EQ(object.geometry->setActive(active), ZIRK_OK);
        object.walls.clear();
        for (int i = 0; i < kWalls; ++i)
        {
            const ZIRK_VECTOR corner = randomPointAround(centre, 10),
                              corners[] = {corner, randomPointAround(corner, 8), randomPointAround(corner, 8)};
            const bool doubleSided = mRandom() % 2;
            EXPECT_EQ(object.geometry->addPolygon(kWallOcclusion, 0, doubleSided, 3, corners, nullptr), ZIRK_OK);
            const auto rotated = [&](const ZIRK_VECTOR &direction)
            { return x * direction.x + up * direction.y + z * direction.z; };
            if (active)
                object.walls.push_back({rotated(corner - centre), rotated(corners[1] - corner),
                                        rotated(corners[2] - corner), doubleSided});
        }
    }

    static constexpr int kWalls = 8; // of each object

    OfflineEngine mEngine;
    std::mt19937 mRandom;
    Object mObjects[12];
};

TEST(Lines, OcclusionMatchesTheFormula)
{
    for (const int seed : Seeds(10))
    {
        World world(seed);
        int wallsHit = 0;
        for (int line = 0; line < 1000; ++line)
        {
            if (line % 50 == 49)
                world.replaceRandomObject();
            const ZIRK_VECTOR from = world.randomPointAround({}, 15), to = world.randomPointAround({}, 15);
            const int walls = world.wallsBetween(from, to);
            if (walls < 0)
                continue;
            wallsHit += walls;
            ASSERT_NEAR(world.occlusion(from, to), 1 - std::pow(1 - kWallOcclusion, float(walls)), 1e-4f)
                << "seed " << seed;
        }
        EXPECT_GT(wallsHit, 100);
    }
}
} // namespace
