// Locks and semaphores, on top of the C library's.
#include "runtime/debug.h"
#include "runtime/memory.h"
#include "runtime/os.h"

#include <cerrno>
#include <pthread.h>
#include <semaphore.h>

constexpr uint32_t kMemoryTypeLock = 0x200000;
constexpr int kSemaphoreMaximum = 65535;

struct ZIRK_OS_CRITICALSECTION
{
    pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    std::atomic<pthread_t> owner = 0; // written under the mutex; only the owner's own comparison matters
    uint32_t depth = 0;               // guarded by the mutex
};

// The memory pool's lock: it must work before anything can be allocated.
static constinit ZIRK_OS_CRITICALSECTION gStaticCrit;

static bool heldByMe(const ZIRK_OS_CRITICALSECTION *crit)
{
    return crit->owner.load(std::memory_order_relaxed) == pthread_self();
}

static void taken(ZIRK_OS_CRITICALSECTION *crit)
{
    crit->owner.store(pthread_self(), std::memory_order_relaxed);
    crit->depth = 1;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_Create(ZIRK_OS_CRITICALSECTION **crit, bool staticblock)
{
    if (staticblock)
    {
        *crit = &gStaticCrit;
        return ZIRK_OK;
    }
    void *memory = MemPool::global().alloc(sizeof(ZIRK_OS_CRITICALSECTION), kMemoryTypeLock);
    ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
    *crit = new (memory) ZIRK_OS_CRITICALSECTION;
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_Free(ZIRK_OS_CRITICALSECTION *crit, bool staticblock)
{
    ZIRK_ASSERT(crit, ZIRK_ERR_INTERNAL_FAULT);
    if (staticblock)
        return ZIRK_OK;
    pthread_mutex_destroy(&crit->mutex);
    MemPool::global().free(crit);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_Enter(ZIRK_OS_CRITICALSECTION *crit)
{
    ZIRK_ASSERT(crit, ZIRK_ERR_INTERNAL_FAULT);
    if (heldByMe(crit))
    {
        ++crit->depth;
        return ZIRK_OK;
    }
    pthread_mutex_lock(&crit->mutex);
    taken(crit);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_Leave(ZIRK_OS_CRITICALSECTION *crit)
{
    ZIRK_ASSERT(crit, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT(heldByMe(crit), ZIRK_ERR_INTERNAL_FAULT);
    if (--crit->depth == 0)
    {
        crit->owner.store(0, std::memory_order_relaxed);
        pthread_mutex_unlock(&crit->mutex);
    }
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_TryEnter(ZIRK_OS_CRITICALSECTION *crit, bool *entered)
{
    *entered = true;
    if (heldByMe(crit))
        ++crit->depth;
    else if (pthread_mutex_trylock(&crit->mutex) == 0)
        taken(crit);
    else
        *entered = false;
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_CriticalSection_IsLocked(ZIRK_OS_CRITICALSECTION *crit, bool *locked)
{
    *locked = heldByMe(crit);
    return ZIRK_OK;
}

struct ZIRK_OS_SEMAPHORE
{
    sem_t semaphore;
};

ZIRK_RESULT ZIRK_OS_Semaphore_Create(ZIRK_OS_SEMAPHORE **semaphore)
{
    Owned<ZIRK_OS_SEMAPHORE> created = make<ZIRK_OS_SEMAPHORE>();
    ZIRK_REQUIRE(created, ZIRK_ERR_NO_MEMORY);
    if (sem_init(&created->semaphore, 0, 0) != 0)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "CreateSemaphore failed, getLastError = %d.\n", errno);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    *semaphore = created.release();
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Semaphore_Free(ZIRK_OS_SEMAPHORE *semaphore)
{
    if (!semaphore || sem_destroy(&semaphore->semaphore) != 0)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "CloseHandle failed, getLastError = %d.\n",
                 semaphore ? errno : EBADF);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    MemPool::global().free(semaphore);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Semaphore_Signal(ZIRK_OS_SEMAPHORE *semaphore)
{
    int count = 0;
    const bool full = sem_getvalue(&semaphore->semaphore, &count) == 0 && count >= kSemaphoreMaximum;
    if (full || sem_post(&semaphore->semaphore) != 0)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "ReleaseSemaphore failed, getLastError = %d.\n",
                 full ? EOVERFLOW : errno);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Semaphore_Wait(ZIRK_OS_SEMAPHORE *semaphore)
{
    while (sem_wait(&semaphore->semaphore) != 0)
    {
        if (errno == EINTR)
            continue;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, __func__, "WaitForSingleObject failed, getLastError = %d.\n", errno);
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    return ZIRK_OK;
}
