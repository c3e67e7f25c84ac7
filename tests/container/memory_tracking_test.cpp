// Memory tracking: how many bytes each owner, such as a bus or an event, has allocated. Each block counts with its
// header of 8 bytes.
#include "runtime/memory.h"
#include "runtime/memory_tracking.h"
#include "runtime/thread.h"

#include <gtest/gtest.h>
#include <thread>

using namespace MemoryTracking;

static Owner ownerOf(const void *object)
{
    return uintptr_t(object);
}

class Tracking : public testing::Test
{
protected:
    Tracking()
    {
        EXPECT_EQ(createLock(), ZIRK_OK);
        EXPECT_EQ(init(), ZIRK_OK);
    }
    ~Tracking() { release(); }

    MemPool &pool = MemPool::global();
    int bus = 0, event = 0; // two owners
};

TEST_F(Tracking, ABlockIsChargedToTheCurrentOwnerOfItsThread)
{
    void *forBus, *forEvent;
    {
        ThreadOwnerScope scope(&bus);
        forBus = pool.alloc(100);
        {
            ThreadOwnerScope inner(&event);
            forEvent = pool.alloc(50);
        }
        forBus = pool.realloc(forBus, 200);
    }
    void *forNobody = pool.alloc(10);
    EXPECT_EQ(getOwnerBytes(ownerOf(&bus)), 208u);
    EXPECT_EQ(getOwnerBytes(ownerOf(&event)), 58u);
    EXPECT_EQ(getOwnerBytes(kNobody), 18u);

    setAllocationOwner(forEvent, ownerOf(&bus));
    EXPECT_EQ(getOwnerBytes(ownerOf(&event)), 0u);
    std::thread([&] { pool.free(forBus); }).join();
    EXPECT_EQ(getOwnerBytes(ownerOf(&bus)), 58u);
    pool.free(forEvent);
    pool.free(forNobody);
    EXPECT_EQ(getOwnerBytes(ownerOf(&bus)), 0u);
    EXPECT_EQ(getOwnerBytes(kNobody), 0u);
}

TEST_F(Tracking, BlocksOfAnObjectAreChargedToTheOwnerOfThatObject)
{
    void *unit;
    {
        ThreadOwnerScope scope(&bus);
        unit = pool.alloc(100);
    }
    ThreadOwnerScope scope(unit, true); // charges the owner of `unit`, not `unit` itself
    void *buffer = pool.alloc(1000);
    EXPECT_EQ(getOwnerBytes(ownerOf(&bus)), 1116u);
    pool.free(buffer);
    pool.free(unit);
}

TEST_F(Tracking, BlocksOfAFreedOwnerAreChargedToTheCurrentOwner)
{
    void *owner, *blocks[3];
    {
        ThreadOwnerScope scope(&bus);
        owner = pool.alloc(24);
    }
    {
        ThreadOwnerScope scope(owner);
        for (void *&block : blocks)
            block = pool.alloc(92);
    }
    EXPECT_EQ(getOwnerBytes(ownerOf(owner)), 300u);
    {
        ThreadOwnerScope scope(&event);
        pool.free(owner);
    }
    EXPECT_EQ(getOwnerBytes(ownerOf(owner)), 0u);
    EXPECT_EQ(getOwnerBytes(ownerOf(&event)), 300u);
    for (void *block : blocks)
        pool.free(block);
    EXPECT_EQ(getOwnerBytes(ownerOf(&event)), 0u);
}

TEST_F(Tracking, AThreadOfASystemIsChargedToThatSystem)
{
    ThreadOwner system;
    void *block = nullptr;
    std::thread(
        [&]
        {
            setThreadSystem(&system);
            block = pool.alloc(100);
        })
        .join();
    EXPECT_EQ(getOwnerBytes(ownerOf(&system)), 108u);
    pool.free(block);
}

TEST(TrackingOff, CountsNothing)
{
    void *block = MemPool::global().alloc(100);
    EXPECT_EQ(getOwnerBytes(kNobody), 0u);
    ASSERT_EQ(createLock(), ZIRK_OK);
    ASSERT_EQ(init(), ZIRK_OK);
    EXPECT_EQ(getOwnerBytes(kNobody), 0u);
    MemPool::global().free(block); // allocated before the tracking started: has no effect
    EXPECT_EQ(getOwnerBytes(kNobody), 0u);
    release();
}

TEST(TrackingOff, AFailedStartLeaksNothing)
{
    static int allocationsLeft;
    allocationsLeft = 2; // only these succeed: the lock and the first part of the tables
    MemPool &pool = MemPool::global();
    const uint32_t before = pool.currentBytes();
    pool.setCallbacks([](unsigned int size, ZIRK_MEMORY_TYPE, const char *)
                      { return allocationsLeft-- > 0 ? malloc(size) : nullptr; },
                      nullptr, [](void *memory, ZIRK_MEMORY_TYPE, const char *) { free(memory); });
    EXPECT_EQ(createLock(), ZIRK_OK);
    EXPECT_EQ(init(), ZIRK_ERR_NO_MEMORY);
    release();
    EXPECT_EQ(pool.currentBytes(), before);
    pool.setCallbacks(nullptr, nullptr, nullptr);
}
