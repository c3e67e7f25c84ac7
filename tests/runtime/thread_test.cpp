// The engine's threads: start and end, and their priorities, processors and signals.
#include "runtime/thread.h"
#include "support/log_capture.h"
#include "support/wait_until.h"

#include <csignal>
#include <cstring>
#include <gtest/gtest.h>
#include <sched.h>
#include <thread>
#include <vector>

static std::atomic<int> gCallCount;

static ZIRK_RESULT countCall(void *)
{
    ++gCallCount;
    return ZIRK_OK;
}

TEST(Thread, CallsItsBodyOnceForEachWakeupUntilClosed)
{
    gCallCount = 0;
    LogCapture log;
    ThreadOwner owner;
    Thread thread;
    for (int round = 0; round < 2; ++round) // a thread can be started again
    {
        ASSERT_EQ(
            thread.initThread("ZIRK test thread", countCall, nullptr, ZIRK_THREAD_TYPE_STREAM, true, 0, &owner, true),
            ZIRK_OK);
        EXPECT_TRUE(log.contains("Thread::initThread: Init ZIRK test thread. Affinity: 0x4000000000000003, Priority: "
                                 "0xFFFF7FFB, Stack Size: 98304, Semaphore: Yes, Sleep Time: 0, Looping: Yes.\n"));
        EXPECT_NE(thread.id(), 0u);
        gCallCount = 0;
        thread.wakeupThread();
        thread.wakeupThread();
        EXPECT_TRUE(waitUntil([] { return gCallCount >= 2; }));
        ZIRK_OS_Time_Sleep(10);
        EXPECT_EQ(gCallCount, 2);
        EXPECT_EQ(thread.closeThread(), ZIRK_OK);
        EXPECT_EQ(gCallCount, 2) << "closing the thread must not call its body again";
        EXPECT_TRUE(log.contains("Thread::callback: ZIRK test thread finished.\n"));
    }
    EXPECT_EQ(thread.closeThread(), ZIRK_OK);
}

TEST(Thread, RunsAOneShotBodyExactlyOnce)
{
    gCallCount = 0;
    Thread thread;
    LogCapture log;
    ASSERT_EQ(thread.initThread("once", countCall, nullptr, -1, false, 1, nullptr, false), ZIRK_OK);
    EXPECT_EQ(thread.closeThread(), ZIRK_OK);
    EXPECT_EQ(thread.closeThread(), ZIRK_OK);
    EXPECT_EQ(gCallCount, 1);
}

static std::vector<std::string> gReports; // type of the callback and name of the thread

static ZIRK_RESULT recordReport(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *handle, void *name, void *)
{
    EXPECT_NE(handle, nullptr);
    gReports.push_back(std::to_string(type) + " " + static_cast<char *>(name));
    return ZIRK_OK;
}

TEST(Thread, ReportsItsStartAndEndToTheHost)
{
    gReports.clear();
    LogCapture log;
    ThreadOwner owner;
    HostCallbacks &callbacks = gGlobal.mHostCallbacks;
    callbacks.set(owner.mSystemIndex, recordReport,
                  ZIRK_SYSTEM_CALLBACK_THREADCREATED | ZIRK_SYSTEM_CALLBACK_THREADDESTROYED);
    Thread thread;
    thread.initThread("told", countCall, nullptr, 0, false, 1, &owner, true);
    thread.closeThread();
    callbacks.remove(owner.mSystemIndex);
    // 8 is ZIRK_SYSTEM_CALLBACK_THREADCREATED, and 256 is ZIRK_SYSTEM_CALLBACK_THREADDESTROYED.
    EXPECT_EQ(gReports, (std::vector<std::string>{"8 told", "256 told"}));
}

TEST(ThreadAttributes, ApplyToNewThreadsOfTheirType)
{
    LogCapture log;
    // Type 0 is the mixer, and type 8 the update of the event runtime.
    EXPECT_EQ(gGlobal.mThreadAffinity[0], 0x4000000000000001u);
    EXPECT_EQ(gGlobal.mThreadPriority[0], -32774);
    EXPECT_EQ(gGlobal.mThreadStackSize[0], 0x14000u);
    EXPECT_EQ(ZIRK_Thread_SetAttributes(8, 0x1, 3, 0x8000), ZIRK_OK);
    EXPECT_EQ(gGlobal.mThreadStackSize[8], 0x8000u);

    static int processors;
    Thread thread;
    const auto countProcessors = [](void *)
    {
        cpu_set_t set;
        sched_getaffinity(0, sizeof set, &set);
        processors = CPU_COUNT(&set);
        return ZIRK_OK;
    };
    ASSERT_EQ(thread.initThread("bound", countProcessors, nullptr, 8, false, 0, nullptr, false), ZIRK_OK);
    thread.closeThread();
    EXPECT_EQ(processors, 1);

    EXPECT_EQ(ZIRK_Thread_SetAttributes(8, ZIRK_THREAD_AFFINITY_DEFAULT, ZIRK_THREAD_PRIORITY_DEFAULT, 0), ZIRK_OK);
    EXPECT_EQ(gGlobal.mThreadAffinity[8], 0x4000000000000002u);
    EXPECT_EQ(gGlobal.mThreadPriority[8], ZIRK_THREAD_PRIORITY_MEDIUM);
    EXPECT_EQ(gGlobal.mThreadStackSize[8], 0x18000u);

    EXPECT_EQ(ZIRK_Thread_SetAttributes(13, 1, 1, 1), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(log.contains("assertion: 'type < ZIRK_THREAD_TYPE_MAX' failed\n"));
    EXPECT_EQ(ZIRK_Thread_SetAttributes(-1, 1, 1, 1), ZIRK_ERR_BAD_ARGUMENT);
}

// Starts a thread of this type from a host thread that can use only one processor. Returns how many processors the new
// thread can use.
static int countProcessorsOf(ZIRK_THREAD_TYPE type)
{
    static int processors;
    processors = 0;
    cpu_set_t oldProcessors, oneProcessor;
    sched_getaffinity(0, sizeof oldProcessors, &oldProcessors);
    CPU_ZERO(&oneProcessor);
    CPU_SET(sched_getcpu(), &oneProcessor);
    sched_setaffinity(0, sizeof oneProcessor, &oneProcessor);
    Thread thread;
    const auto countProcessors = [](void *)
    {
        cpu_set_t set;
        sched_getaffinity(0, sizeof set, &set);
        processors = CPU_COUNT(&set);
        return ZIRK_OK;
    };
    EXPECT_EQ(thread.initThread("looks", countProcessors, nullptr, type, false, 0, nullptr, false), ZIRK_OK);
    thread.closeThread();
    sched_setaffinity(0, sizeof oldProcessors, &oldProcessors);
    return processors;
}

TEST(ThreadAttributes, AThreadCanUseAllProcessorsUnlessItsAffinityIsSet)
{
    LogCapture log;
    cpu_set_t allProcessors;
    sched_getaffinity(0, sizeof allProcessors, &allProcessors);
    EXPECT_EQ(countProcessorsOf(ZIRK_THREAD_TYPE_MIXER), CPU_COUNT(&allProcessors));
    EXPECT_EQ(countProcessorsOf(-1), CPU_COUNT(&allProcessors));

    ZIRK_Thread_SetAttributes(8, 1ull << 61, 0, 0); // a processor that no machine has
    EXPECT_EQ(countProcessorsOf(8), CPU_COUNT(&allProcessors));
    EXPECT_TRUE(log.contains("SetThreadAffinityMask failed, getLastError = 22.")) << log.text();
    ZIRK_Thread_SetAttributes(8, ZIRK_THREAD_AFFINITY_DEFAULT, ZIRK_THREAD_PRIORITY_DEFAULT, 0);
}

TEST(ThreadPriority, ALoaderDoesNotInheritRealTimePriority)
{
    static int loaderPolicy;
    std::thread host(
        []
        {
            const sched_param hostPriority = {50};
            if (sched_setscheduler(0, SCHED_FIFO, &hostPriority) != 0)
                return; // this user has no right to real-time priority, so the test can't check anything
            Thread loader;
            const auto readPolicy = [](void *)
            {
                loaderPolicy = sched_getscheduler(0);
                return ZIRK_OK;
            };
            EXPECT_EQ(loader.initThread("loader", readPolicy, nullptr, ZIRK_THREAD_TYPE_FILE, false, 0, nullptr, false),
                      ZIRK_OK);
            loader.closeThread();
        });
    host.join();
    EXPECT_EQ(loaderPolicy, SCHED_OTHER);
}

// Some hosts block a signal in their threads, and wait for this signal with sigwait or read it from a descriptor. The
// engine's threads must block the signal, too. Otherwise the system would deliver the signal to one of them, and the
// host would miss it.
TEST(Thread, DoesNotTakeSignalsFromTheHost)
{
    static sigset_t blockedSignals;
    Thread thread;
    const auto readSignalMask = [](void *)
    {
        pthread_sigmask(SIG_SETMASK, nullptr, &blockedSignals);
        return ZIRK_OK;
    };
    sigset_t hostMaskBefore = {}, hostMaskAfter = {};
    pthread_sigmask(SIG_SETMASK, nullptr, &hostMaskBefore);
    ASSERT_EQ(thread.initThread("looks", readSignalMask, nullptr, ZIRK_THREAD_TYPE_STREAM, false, 0, nullptr, false),
              ZIRK_OK);
    thread.closeThread();
    pthread_sigmask(SIG_SETMASK, nullptr, &hostMaskAfter);
    EXPECT_EQ(memcmp(&hostMaskBefore, &hostMaskAfter, sizeof hostMaskBefore), 0);
    for (const int signal : {SIGTERM, SIGINT, SIGALRM, SIGCHLD, SIGUSR1})
        EXPECT_TRUE(sigismember(&blockedSignals, signal)) << signal;
    EXPECT_FALSE(sigismember(&blockedSignals, SIGSEGV)) << "a crash must still be reported in its own thread";
}

TEST(InternalThread, IsRecognisedByItsOwner)
{
    static ThreadOwner owner, otherOwner;
    EXPECT_FALSE(isInternalThread(owner));
    const auto checkOwner = [](void *)
    {
        EXPECT_TRUE(isInternalThread(owner));
        EXPECT_FALSE(isInternalThread(otherOwner));
        return ZIRK_OK;
    };
    Thread threads[2]; // two threads of the same type
    for (Thread &thread : threads)
        EXPECT_EQ(thread.initThread("looks", checkOwner, nullptr, ZIRK_THREAD_TYPE_STREAM, false, 0, &owner, false),
                  ZIRK_OK);
    for (Thread &thread : threads)
        EXPECT_EQ(thread.closeThread(), ZIRK_OK);
    // The threads that open sounds in the background belong to all owners. Pretend that this thread is one of them.
    uint64_t id;
    ZIRK_OS_Thread_GetCurrentID(&id);
    gGlobal.mAsyncThreadId[4] = id;
    EXPECT_TRUE(isInternalThread(ThreadOwner{}));
    gGlobal.mAsyncThreadId[4] = 0;
}
