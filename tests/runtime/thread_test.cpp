#include "runtime/thread.h"
#include "support/happens.h"
#include "support/log_capture.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <vector>

static std::atomic<int> gRounds;

static ZIRK_RESULT countRound(void *)
{
    ++gRounds;
    return ZIRK_OK;
}

TEST(Thread, CallsItsBodyOncePerSignalUntilClosed)
{
    gRounds = 0;
    LogCapture log;
    ThreadOwner owner;
    Thread thread;
    for (int start = 0; start < 2; ++start) // it can be started again
    {
        ASSERT_EQ(
            thread.initThread("ZIRK test thread", countRound, nullptr, ZIRK_THREAD_TYPE_STREAM, true, 0, &owner, true),
            ZIRK_OK);
        EXPECT_TRUE(log.contains("Thread::initThread: Init ZIRK test thread. Affinity: 0x4000000000000003, Priority: "
                                 "0xFFFF7FFB, Stack Size: 98304, Semaphore: Yes, Sleep Time: 0, Looping: Yes.\n"));
        EXPECT_NE(thread.id(), 0u);
        EXPECT_EQ(owner.mThreadId[ZIRK_THREAD_TYPE_STREAM], thread.id());
        gRounds = 0;
        thread.wakeupThread();
        thread.wakeupThread();
        EXPECT_TRUE(happens([] { return gRounds >= 2; }));
        ZIRK_OS_Time_Sleep(10);
        EXPECT_EQ(gRounds, 2);
        EXPECT_EQ(thread.closeThread(), ZIRK_OK);
        EXPECT_EQ(gRounds, 2) << "closing calls the body no more";
        EXPECT_EQ(owner.mThreadId[ZIRK_THREAD_TYPE_STREAM], 0u);
        EXPECT_TRUE(log.contains("Thread::callback: ZIRK test thread finished.\n"));
    }
    EXPECT_EQ(thread.closeThread(), ZIRK_OK);
}

TEST(Thread, RunsAOneShotBodyExactlyOnce)
{
    gRounds = 0;
    Thread thread;
    LogCapture log;
    ASSERT_EQ(thread.initThread("once", countRound, nullptr, -1, false, 1, nullptr, false), ZIRK_OK);
    EXPECT_EQ(thread.closeThread(), ZIRK_OK);
    EXPECT_EQ(thread.closeThread(), ZIRK_OK);
    EXPECT_EQ(gRounds, 1);
}

static std::vector<std::string> gNotices;

static ZIRK_RESULT notice(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *handle, void *name, void *)
{
    EXPECT_NE(handle, nullptr);
    gNotices.push_back(std::to_string(type) + " " + static_cast<char *>(name));
    return ZIRK_OK;
}

TEST(Thread, TellsTheHostWhenItStartsAndEnds)
{
    gNotices.clear();
    LogCapture log;
    ThreadOwner owner;
    owner.mSystemCallback = notice;
    owner.mSystemCallbackMask = 0x108;
    Thread thread;
    thread.initThread("told", countRound, nullptr, 0, false, 1, &owner, true);
    thread.closeThread();
    EXPECT_EQ(gNotices, (std::vector<std::string>{"8 told", "256 told"}));
}

TEST(ThreadAttributes, AreKeptByTypeAndGivenToNewThreads)
{
    LogCapture log;
    EXPECT_EQ(gGlobal.mThreadAffinity[0], 0x4000000000000001u);
    EXPECT_EQ(gGlobal.mThreadPriority[0], -32774);
    EXPECT_EQ(gGlobal.mThreadStackSize[0], 0x14000u);
    EXPECT_EQ(ZIRK_Thread_SetAttributes(8, 0x1, 3, 0x8000), ZIRK_OK);
    EXPECT_EQ(gGlobal.mThreadStackSize[8], 0x8000u);

    static int processors;
    Thread thread;
    const auto look = [](void *)
    {
        cpu_set_t set;
        sched_getaffinity(0, sizeof set, &set);
        processors = CPU_COUNT(&set);
        return ZIRK_OK;
    };
    ASSERT_EQ(thread.initThread("bound", look, nullptr, 8, false, 0, nullptr, false), ZIRK_OK);
    thread.closeThread();
    EXPECT_EQ(processors, 1);

    EXPECT_EQ(ZIRK_Thread_SetAttributes(8, ZIRK_THREAD_AFFINITY_DEFAULT, ZIRK_THREAD_PRIORITY_DEFAULT, 0), ZIRK_OK);
    EXPECT_EQ(gGlobal.mThreadAffinity[8], 0x4000000000000002u);
    EXPECT_EQ(gGlobal.mThreadPriority[8], -32771);
    EXPECT_EQ(gGlobal.mThreadStackSize[8], 0x18000u);

    EXPECT_EQ(ZIRK_Thread_SetAttributes(13, 1, 1, 1), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(log.contains("assertion: 'type < ZIRK_THREAD_TYPE_MAX' failed\n"));
    EXPECT_EQ(ZIRK_Thread_SetAttributes(-1, 1, 1, 1), ZIRK_ERR_BAD_ARGUMENT);
}

TEST(ThreadAttributes, ThatCannotBeHadStopTheStartWithoutRunningTheBody)
{
    gRounds = 0;
    LogCapture log;
    ZIRK_Thread_SetAttributes(8, 1ull << 61, 0, 0); // a processor that no machine has
    Thread thread;
    EXPECT_EQ(thread.initThread("nowhere", countRound, nullptr, 8, true, 0, nullptr, true), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_TRUE(log.contains("SetThreadAffinityMask failed, getLastError = 22.\n")) << log.text();
    EXPECT_EQ(thread.closeThread(), ZIRK_OK);
    EXPECT_EQ(gRounds, 0);
    ZIRK_Thread_SetAttributes(8, ZIRK_THREAD_AFFINITY_DEFAULT, ZIRK_THREAD_PRIORITY_DEFAULT, 0);
}

TEST(InternalThread, IsKnownByItsOwner)
{
    ThreadOwner owner;
    EXPECT_FALSE(isInternalThread(owner));
    uint64_t id;
    ZIRK_OS_Thread_GetCurrentID(&id);
    owner.mThreadId[ZIRK_THREAD_TYPE_FILE] = id;
    EXPECT_TRUE(isInternalThread(owner));
    gGlobal.mAsyncThreadId[4] = id;
    EXPECT_TRUE(isInternalThread(ThreadOwner{}));
    gGlobal.mAsyncThreadId[4] = 0;
}
