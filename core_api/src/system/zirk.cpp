// The entry points of the library: the functions that create a system, and those for the memory that all systems share.
#include "runtime/give.h"
#include "runtime/global.h"
#include "system/systemi.h"

// Programs can use this library if the version of their headers lies in this range.
constexpr unsigned int kOldestHeaderVersion = 0x00020300;
constexpr unsigned int kNewestHeaderVersion = 0x000203FF;
constexpr int kPoolSizeMultiple = 256; // the size of a memory pool from the host must be a multiple of this

#define VERSION_PARTS(version) (version) >> 16, ((version) >> 8) & 0xFF, (version)&0xFF

ZIRK_API ZIRK_RESULT ZIRK_System_Create(ZIRK_SYSTEM **system, unsigned int headerversion)
{
    if (headerversion < kOldestHeaderVersion || headerversion > kNewestHeaderVersion)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "ZIRK_System_Create",
                 "Version mismatch. Header version = %x.%02x.%02x. Current version = %x.%02x.%02x. Oldest supported "
                 "version = %x.%02x.%02x. Newest supported version = %x.%02x.%02x.\n",
                 VERSION_PARTS(headerversion), VERSION_PARTS(ZIRK_VERSION), VERSION_PARTS(kOldestHeaderVersion),
                 VERSION_PARTS(kNewestHeaderVersion));
        return ZIRK_ERR_VERSION_MISMATCH;
    }
    ZIRK_REQUIRE(system, ZIRK_ERR_BAD_ARGUMENT);
    *system = nullptr;

    Owned<SystemI> created = make<SystemI>();
    ZIRK_REQUIRE(created, ZIRK_ERR_NO_MEMORY);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, nullptr, "ZIRK_System_Create",
             "Header version = %x.%02x.%02x. Current version = %x.%02x.%02x.\n", VERSION_PARTS(headerversion),
             VERSION_PARTS(ZIRK_VERSION));
    ZIRK_TRY(gGlobal.incRef());
    uint32_t slot = 0;
    while (slot < ZIRK_SYSTEMI_MAX && gGlobal.mIsTaken[slot].exchange(true))
        ++slot;
    const bool hasFreeSlot = slot < ZIRK_SYSTEMI_MAX;
    const ZIRK_RESULT result = hasFreeSlot ? created->prepare(slot) : ZIRK_ERR_NO_MEMORY;
    if (result != ZIRK_OK)
    {
        if (hasFreeSlot)
            gGlobal.mIsTaken[slot] = false;
        gGlobal.decRef();
        return result;
    }
    *system = created->mHandle;
    gGlobal.mSystem[slot] = created.release();
    return ZIRK_OK;
}

ZIRK_API ZIRK_RESULT ZIRK_Memory_Initialize(void *poolmem, int poollen, ZIRK_MEMORY_ALLOC_CALLBACK useralloc,
                                            ZIRK_MEMORY_REALLOC_CALLBACK userrealloc,
                                            ZIRK_MEMORY_FREE_CALLBACK userfree, ZIRK_MEMORY_TYPE memtypeflags)
{
    for (const std::atomic<SystemI *> &system : gGlobal.mSystem)
        ZIRK_REQUIRE(!system, ZIRK_ERR_AFTER_INIT);
    if (poollen % kPoolSizeMultiple)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "ZIRK_Memory_Initialize",
                 "Please pass a pool size aligned to a %d byte boundary\n", kPoolSizeMultiple);
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    gGlobal.mMemoryTypeMask = memtypeflags;

    MemPool &pool = MemPool::global();
    if (poollen)
    {
        ZIRK_REQUIRE(poolmem && poollen > 0 && !useralloc && !userrealloc && !userfree, ZIRK_ERR_BAD_ARGUMENT);
        return pool.init(poolmem, uint32_t(poollen), ZIRK_MEMPOOL_TRACKED, 0);
    }
    ZIRK_REQUIRE(!poolmem, ZIRK_ERR_BAD_ARGUMENT);
    const bool usesHeap = !useralloc && !userrealloc && !userfree;
    ZIRK_REQUIRE(usesHeap || (useralloc && userfree), ZIRK_ERR_BAD_ARGUMENT);
    pool.setCallbacks(useralloc, userrealloc, userfree);
    return ZIRK_OK;
}

// Frees the objects that the host has released, but that still wait for the mixer or an update, so that the memory
// statistics don't include them. Skips a system that another thread is closing.
static ZIRK_RESULT freeReleasedObjects(uint32_t slot)
{
    const SystemUseScope use(slot);
    SystemI *const system = gGlobal.mSystem[slot];
    if (!system || !system->mInitialized)
        return ZIRK_OK;
    SystemLockScope lock;
    const ZIRK_RESULT result = lock.lockSystem(system);
    if (result == ZIRK_ERR_NOT_INITIALISED)
        return ZIRK_OK;
    ZIRK_TRY(result);
    if (!system->mInitialized)
        return ZIRK_OK;
    ZIRK_TRY(system->flushDSPQueueCmd(true));
    ZIRK_TRY(system->flushDSPReleaseList());
    return ZIRK_OK;
}

ZIRK_API ZIRK_RESULT ZIRK_Memory_GetStats(int *currentalloced, int *maxalloced, ZIRK_BOOL blocking)
{
    if (blocking)
        for (uint32_t slot = 0; slot < ZIRK_SYSTEMI_MAX; ++slot)
            ZIRK_TRY(freeReleasedObjects(slot));
    give(currentalloced, int(MemPool::global().currentBytes()));
    give(maxalloced, int(MemPool::global().peakBytes()));
    return ZIRK_OK;
}

// The same functions under a second name: see "ZIRK5_" in zirk.h.
ZIRK_API ZIRK_RESULT ZIRK5_System_Create(ZIRK_SYSTEM **, unsigned int) __attribute__((alias("ZIRK_System_Create")));
ZIRK_API ZIRK_RESULT ZIRK5_Memory_Initialize(void *, int, ZIRK_MEMORY_ALLOC_CALLBACK, ZIRK_MEMORY_REALLOC_CALLBACK,
                                             ZIRK_MEMORY_FREE_CALLBACK, ZIRK_MEMORY_TYPE)
    __attribute__((alias("ZIRK_Memory_Initialize")));
ZIRK_API ZIRK_RESULT ZIRK5_Memory_GetStats(int *, int *, ZIRK_BOOL) __attribute__((alias("ZIRK_Memory_GetStats")));
