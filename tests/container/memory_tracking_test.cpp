// Memory tracking: how many bytes each owner, such as a bus or an event, has allocated. Each allocation has a header of
// 8 bytes, which is counted, too.
#include "runtime/global.h"
#include "runtime/memory.h"
#include "runtime/memory_tracking.h"
#include "runtime/thread.h"
#include "support/log_capture.h"
#include "support/wait_until.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

using namespace MemoryTracking;

// Returns the number with which tracking identifies an object as an owner.
static Owner ownerOf(const void *object)
{
    return uintptr_t(object);
}

// Tests that run while memory tracking is turned on.
class MemoryTrackingOn : public testing::Test
{
protected:
    MemoryTrackingOn()
    {
        EXPECT_EQ(createLock(), ZIRK_OK);
        EXPECT_EQ(init(), ZIRK_OK);
    }
    ~MemoryTrackingOn() { release(); }

    MemPool &pool = MemPool::global();
    int bus = 0, event = 0; // two owners: tracking only uses their addresses
};

TEST_F(MemoryTrackingOn, AllocationsAreChargedToTheCurrentOwnerOfTheThread)
{
    void *busMemory, *eventMemory;
    {
        ThreadOwnerScope scope(&bus);
        busMemory = pool.alloc(100);
        {
            ThreadOwnerScope inner(&event);
            eventMemory = pool.alloc(50);
        }
        busMemory = pool.realloc(busMemory, 200);
    }
    void *unownedMemory = pool.alloc(10);
    EXPECT_EQ(getOwnerBytes(ownerOf(&bus)), 208u);
    EXPECT_EQ(getOwnerBytes(ownerOf(&event)), 58u);
    EXPECT_EQ(getOwnerBytes(kNobody), 18u);

    setAllocationOwner(eventMemory, ownerOf(&bus));
    EXPECT_EQ(getOwnerBytes(ownerOf(&event)), 0u);
    std::thread([&] { pool.free(busMemory); }).join();
    EXPECT_EQ(getOwnerBytes(ownerOf(&bus)), 58u);
    pool.free(eventMemory);
    pool.free(unownedMemory);
    EXPECT_EQ(getOwnerBytes(ownerOf(&bus)), 0u);
    EXPECT_EQ(getOwnerBytes(kNobody), 0u);
}

TEST_F(MemoryTrackingOn, AScopeCanChargeTheOwnerOfAnObjectInsteadOfTheObjectItself)
{
    void *unit;
    {
        ThreadOwnerScope scope(&bus);
        unit = pool.alloc(100);
    }
    ThreadOwnerScope scope(unit, true); // charges the owner of `unit`, not `unit` itself
    void *buffer = pool.alloc(1000);
    EXPECT_EQ(getOwnerBytes(ownerOf(&bus)), 1116u); // 100 + 1000 bytes, and two headers
    pool.free(buffer);
    pool.free(unit);
}

TEST_F(MemoryTrackingOn, AllocationsOfAFreedOwnerAreChargedToTheOwnerOfTheThreadThatFreesIt)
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

TEST_F(MemoryTrackingOn, AllocationsOfASystemsThreadAreChargedToThatSystem)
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

// For example, the callback may release a sound that another thread is still loading.
TEST_F(MemoryTrackingOn, TheCallbackForFailedAllocationsMayWaitForAThreadThatAllocates)
{
    static std::thread otherThread;
    static std::atomic<bool> hasAllocated;
    static int callCount;
    callCount = 0;
    const auto waitForOtherThread = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    {
        ++callCount;
        hasAllocated = false;
        otherThread = std::thread(
            []
            {
                MemPool::global().free(MemPool::global().alloc(100));
                hasAllocated = true;
            });
        EXPECT_TRUE(waitUntil([] { return hasAllocated.load(); }));
        return ZIRK_OK;
    };
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_NONE);
    gGlobal.mHostCallbacks.set(0, waitForOtherThread, ZIRK_SYSTEM_CALLBACK_MEMORYFAILED);
    constexpr uint64_t kTooLarge = uint64_t(1) << 32;
    EXPECT_EQ(pool.alloc(kTooLarge), nullptr);
    otherThread.join();
    void *const block = pool.alloc(100);
    EXPECT_EQ(pool.realloc(block, kTooLarge), nullptr);
    otherThread.join();
    EXPECT_EQ(callCount, 2);
    pool.free(block);
    gGlobal.mHostCallbacks.remove(0);
}

TEST(MemoryTrackingStart, MemoryFromBeforeTheStartIsNotCounted)
{
    void *block = MemPool::global().alloc(100);
    EXPECT_EQ(getOwnerBytes(kNobody), 0u);
    ASSERT_EQ(createLock(), ZIRK_OK);
    ASSERT_EQ(init(), ZIRK_OK);
    EXPECT_EQ(getOwnerBytes(kNobody), 0u);
    MemPool::global().free(block); // allocated before the tracking started, so it is not subtracted
    EXPECT_EQ(getOwnerBytes(kNobody), 0u);
    release();
}

TEST(MemoryTrackingStart, AFailedStartLeaksNoMemory)
{
    static int allocationsUntilFailure;
    allocationsUntilFailure = 2; // the lock and the first part of the tables; the next allocation fails
    MemPool &pool = MemPool::global();
    const uint32_t bytesBefore = pool.currentBytes();
    pool.setCallbacks([](unsigned int size, ZIRK_MEMORY_TYPE, const char *)
                      { return allocationsUntilFailure-- > 0 ? malloc(size) : nullptr; },
                      nullptr, [](void *memory, ZIRK_MEMORY_TYPE, const char *) { free(memory); });
    EXPECT_EQ(createLock(), ZIRK_OK);
    EXPECT_EQ(init(), ZIRK_ERR_NO_MEMORY);
    release();
    EXPECT_EQ(pool.currentBytes(), bytesBefore);
    pool.setCallbacks(nullptr, nullptr, nullptr);
}
