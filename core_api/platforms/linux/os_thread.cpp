// Creates threads. A new thread sets its own name, priority and processor affinity before it calls its entry function.
// The log texts must not change. Some of them name functions of another system, but the error numbers are those of
// Linux.
#include "linux/os_rtkit.h"
#include "linux/os_threadid.h"
#include "runtime/debug.h"
#include "runtime/os.h"
#include "runtime/strings.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

constexpr size_t kMinimumStack = 1 << 20; // callers also pass smaller sizes, which are too small for this system
constexpr int kNameSize = 16;             // limit of the kernel for thread names, with the terminator

namespace
{
// Passes data to a new thread. The record is on the stack of ZIRK_OS_Thread_Create, which waits until the new thread
// has read it.
struct StartRecord
{
    ZIRK_OS_THREAD_ENTRY entry;
    void *argument;
    const char *name;
    ZIRK_THREAD_AFFINITY affinity;
    ZIRK_THREAD_PRIORITY priority;
    std::atomic<int> state = 0; // 0: not started; 1: running; -1: setting the priority failed
};
} // namespace

// The processors that the process was allowed to use when the library was loaded. New threads get these processors.
// Otherwise they would inherit the affinity of the host's thread, which may be bound to a single processor.
static const cpu_set_t gProcessors = []
{
    cpu_set_t processors;
    sched_getaffinity(0, sizeof processors, &processors);
    // Forgets the stored thread id after a fork, because the thread of the child process has another id.
    pthread_atfork(nullptr, nullptr, [] { gThreadId = 0; });
    return processors;
}();

// Gives this thread real-time scheduling. Returns false if the user has no right to use it.
static bool useRealTimeScheduling()
{
    rlimit limit = {};
    getrlimit(RLIMIT_RTPRIO, &limit);
    const int wantedPriority = sched_get_priority_min(SCHED_RR) + 10;
    // If the wanted priority is refused, the highest one that this user is allowed to use may work.
    for (const int priority : {wantedPriority, int(std::min<rlim_t>(limit.rlim_cur, wantedPriority))})
    {
        const sched_param parameters = {priority};
        if (priority > 0 && pthread_setschedparam(pthread_self(), SCHED_RR, &parameters) == 0)
            return true;
    }
    return false;
}

// Ends real-time scheduling of this thread, if the thread uses it.
static void useNormalScheduling()
{
    int policy;
    sched_param parameters;
    pthread_getschedparam(pthread_self(), &policy, &parameters);
    parameters.sched_priority = 0;
    if (policy == SCHED_FIFO || policy == SCHED_RR)
        pthread_setschedparam(pthread_self(), SCHED_OTHER, &parameters);
}

static bool setNice(int nice)
{
    return setpriority(PRIO_PROCESS, id_t(gettid()), nice) == 0;
}

// Sets the priority of this thread. The highest priorities use real-time scheduling, the others a nice value. A
// `priority` that is no ZIRK_THREAD_PRIORITY_* value is a nice value. If the user has no right to use the priority, the
// thread gets the best one that is allowed. Before the nice value is set, real-time scheduling must end, because nice
// values have no effect on it: the thread may have inherited it from the thread that created it.
static bool setPriority(ZIRK_THREAD_PRIORITY priority)
{
    int nice = priority;
    switch (priority)
    {
    case ZIRK_THREAD_PRIORITY_LOW:
        nice = 5;
        break;
    case ZIRK_THREAD_PRIORITY_MEDIUM:
        nice = 0;
        break;
    case ZIRK_THREAD_PRIORITY_HIGH:
        nice = -5;
        break;
    case ZIRK_THREAD_PRIORITY_VERY_HIGH:
        nice = -10;
        break;
    case ZIRK_THREAD_PRIORITY_EXTREME:
    case ZIRK_THREAD_PRIORITY_CRITICAL:
        if (useRealTimeScheduling())
            return true;
        nice = -15;
    }
    useNormalScheduling();
    if (setNice(nice))
        return true;
    if (errno != EACCES && errno != EPERM)
        return false;
    if (nice == -15 && requestNice(gettid(), nice)) // the system service rtkit has set it
        return true;
    rlimit limit = {};
    getrlimit(RLIMIT_NICE, &limit);
    // The limit is stored as 20 minus the lowest nice value that this user is allowed to use.
    const int lowestNice = 20 - int(std::min<rlim_t>(limit.rlim_cur, 40));
    const bool isSet = lowestNice < 0 && setNice(lowestNice);
    static std::atomic<bool> isLogged = false;
    if (!isSet && nice == -15 && !isLogged.exchange(true))
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, nullptr, "ZIRK_OS_Thread_Create",
                 "This account may not raise priorities: sound can break up while the machine is busy.\n");
    return true;
}

// Returns `affinity`, which is a bit mask of processors. But `affinity` can also be one of the group numbers in
// runtime/thread.cpp. In that case, returns 0, because the threads of all groups may use all processors on Linux.
static ZIRK_THREAD_AFFINITY processorMask(ZIRK_THREAD_AFFINITY affinity)
{
    const bool isGroup = affinity > ZIRK_THREAD_AFFINITY_DEFAULT && affinity <= ZIRK_THREAD_AFFINITY_DEFAULT + 3;
    return isGroup ? 0 : affinity;
}

// Binds this thread to the processors of `affinity`: see processorMask(). If none of them exists on this machine, the
// thread may run on any processor.
static void setAffinity(ZIRK_THREAD_AFFINITY affinity)
{
    cpu_set_t processors;
    CPU_ZERO(&processors);
    for (int i = 0; i < 64; ++i)
        if (processorMask(affinity) >> i & 1)
            CPU_SET(i, &processors);
    if (CPU_COUNT(&processors) > 0)
    {
        const int error = pthread_setaffinity_np(pthread_self(), sizeof processors, &processors);
        if (error == 0)
            return;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, nullptr, "ZIRK_OS_Thread_Create",
                 "SetThreadAffinityMask failed, getLastError = %d. The thread may run on any processor.\n", error);
    }
    pthread_setaffinity_np(pthread_self(), sizeof gProcessors, &gProcessors);
}

// Sets the name, the processors and the priority of this thread. Returns false if the priority can't be set.
static bool applyAttributes(const StartRecord &record)
{
    char name[kNameSize];
    pthread_setname_np(pthread_self(), ZIRK_strcpy_safe(name, record.name, sizeof name));
    setAffinity(record.affinity);
    if (setPriority(record.priority))
        return true;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "ZIRK_OS_Thread_Create", "SetThreadPriority failed, getLastError = %d.\n",
             errno);
    return false;
}

// The first function of each new thread.
static void *runThread(void *argument)
{
    auto *record = static_cast<StartRecord *>(argument);
    const ZIRK_OS_THREAD_ENTRY entry = record->entry;
    void *const entryArgument = record->argument;
    const bool isReady = applyAttributes(*record);
    record->state.store(isReady ? 1 : -1, std::memory_order_release);
    record->state.notify_one();
    if (isReady)
        entry(entryArgument);
    return nullptr;
}

ZIRK_RESULT ZIRK_OS_Thread_Create(const char *name, ZIRK_OS_THREAD_ENTRY entry, void *argument,
                                  ZIRK_THREAD_AFFINITY affinity, ZIRK_THREAD_PRIORITY priority,
                                  ZIRK_THREAD_STACK_SIZE stacksize, ZIRK_OS_THREAD **handle)
{
    StartRecord record = {entry, argument, name, affinity, priority};
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, std::max<size_t>(stacksize, kMinimumStack));
    // The new thread blocks all signals, so that the host's threads handle them. The exceptions are signals that report
    // a fault of the thread itself.
    sigset_t hostSignals, blockedSignals;
    sigfillset(&blockedSignals);
    for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGABRT})
        sigdelset(&blockedSignals, fault);
    pthread_sigmask(SIG_SETMASK, &blockedSignals, &hostSignals);
    pthread_t thread;
    const int error = pthread_create(&thread, &attributes, runThread, &record);
    pthread_sigmask(SIG_SETMASK, &hostSignals, nullptr);
    pthread_attr_destroy(&attributes);
    if (error != 0)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "_beginthreadex failed, errno = %d.\n", error);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    record.state.wait(0, std::memory_order_acquire);
    *handle = reinterpret_cast<ZIRK_OS_THREAD *>(thread);
    if (record.state.load(std::memory_order_acquire) > 0)
        return ZIRK_OK;
    ZIRK_OS_Thread_Join(*handle);
    *handle = nullptr;
    return ZIRK_ERR_INTERNAL_FAULT;
}

// Converts the error number of pthread_detach or pthread_join.
static ZIRK_RESULT toCloseResult(int error)
{
    if (error == 0)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "ZIRK_OS_Thread_Destroy", "CloseHandle failed, getLastError = %d.\n",
             error);
    return ZIRK_ERR_INTERNAL_FAULT;
}

ZIRK_RESULT ZIRK_OS_Thread_Destroy(ZIRK_OS_THREAD *handle)
{
    return toCloseResult(handle ? pthread_detach(reinterpret_cast<pthread_t>(handle)) : ESRCH);
}

ZIRK_RESULT ZIRK_OS_Thread_Join(ZIRK_OS_THREAD *handle)
{
    return toCloseResult(handle ? pthread_join(reinterpret_cast<pthread_t>(handle), nullptr) : ESRCH);
}

// Explained in os_threadid.h.
constinit thread_local int gUrgentWorkCount = 0;
constinit thread_local uint32_t gThreadId = 0;

uint32_t queryThreadId()
{
    return gThreadId = uint32_t(gettid());
}

ZIRK_RESULT ZIRK_OS_Thread_GetCurrentID(uint64_t *id)
{
    *id = currentThreadId();
    return ZIRK_OK;
}
