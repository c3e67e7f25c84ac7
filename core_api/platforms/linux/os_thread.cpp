// Threads of the operating system: a new one gives itself its name, priority and processors before its entry runs.
#include "linux/os_threadid.h"
#include "runtime/debug.h"
#include "runtime/os.h"
#include "runtime/strings.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

constexpr size_t kMinimumStack = 1 << 20; // smaller sizes are those of a system where stacks grow
constexpr int kNameSize = 16;             // what the kernel keeps of a name

namespace
{
// Lives on the creator's stack until the new thread has taken what it needs from it.
struct StartRecord
{
    ZIRK_OS_THREAD_ENTRY entry;
    void *argument;
    const char *name;
    ZIRK_THREAD_AFFINITY affinity;
    ZIRK_THREAD_PRIORITY priority;
    std::atomic<int> state = 0; // 0 not started, 1 runs, -1 refused its attributes
};
} // namespace

// Real-time scheduling for what must never be late, a nice value for the others.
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
    {
        const sched_param parameters = {sched_get_priority_min(SCHED_RR) + 10};
        if (pthread_setschedparam(pthread_self(), SCHED_RR, &parameters) == 0)
            return true;
        nice = -15;
    }
    }
    // An ordinary account may not raise priorities: it gets the best that it may have.
    return setpriority(PRIO_PROCESS, id_t(gettid()), nice) == 0 || errno == EACCES || errno == EPERM;
}

static bool setAffinity(ZIRK_THREAD_AFFINITY affinity)
{
    if (affinity == 0 || (affinity > ZIRK_THREAD_AFFINITY_DEFAULT && affinity <= ZIRK_THREAD_AFFINITY_DEFAULT + 3))
        return true;
    cpu_set_t processors;
    CPU_ZERO(&processors);
    for (int i = 0; i < 64; ++i)
        if (affinity >> i & 1)
            CPU_SET(i, &processors);
    errno = pthread_setaffinity_np(pthread_self(), sizeof processors, &processors);
    return errno == 0;
}

static bool takeAttributes(const StartRecord &record)
{
    char name[kNameSize];
    pthread_setname_np(pthread_self(), ZIRK_strcpy_safe(name, record.name, sizeof name));
    if (!setPriority(record.priority))
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "ZIRK_OS_Thread_Create",
                 "SetThreadPriority failed, getLastError = %d.\n", errno);
    else if (!setAffinity(record.affinity))
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "ZIRK_OS_Thread_Create",
                 "SetThreadAffinityMask failed, getLastError = %d.\n", errno);
    else
        return true;
    return false;
}

static void *run(void *argument)
{
    auto *record = static_cast<StartRecord *>(argument);
    const ZIRK_OS_THREAD_ENTRY entry = record->entry;
    void *const entryArgument = record->argument;
    const bool ready = takeAttributes(*record);
    record->state.store(ready ? 1 : -1, std::memory_order_release);
    record->state.notify_one();
    if (ready)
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
    pthread_t thread;
    const int error = pthread_create(&thread, &attributes, run, &record);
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

static ZIRK_RESULT closed(int error)
{
    if (error == 0)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "ZIRK_OS_Thread_Destroy", "CloseHandle failed, getLastError = %d.\n",
             error);
    return ZIRK_ERR_INTERNAL_FAULT;
}

ZIRK_RESULT ZIRK_OS_Thread_Destroy(ZIRK_OS_THREAD *handle)
{
    return closed(handle ? pthread_detach(reinterpret_cast<pthread_t>(handle)) : ESRCH);
}

ZIRK_RESULT ZIRK_OS_Thread_Join(ZIRK_OS_THREAD *handle)
{
    return closed(handle ? pthread_join(reinterpret_cast<pthread_t>(handle), nullptr) : ESRCH);
}

constinit thread_local uint32_t gThreadId = 0;

uint32_t askThreadId()
{
    return gThreadId = uint32_t(gettid());
}

ZIRK_RESULT ZIRK_OS_Thread_GetCurrentID(uint64_t *id)
{
    *id = currentThreadId();
    return ZIRK_OK;
}
