/* Services of the operating system for plugins and companion libraries: locks, files, threads, clocks, debug text.
   They are the ones that the engine itself uses. */
#ifndef ZIRK_OS_H
#define ZIRK_OS_H

#include "zirk_common.h"

/* A recursive lock that knows its owner: the thread that holds it may enter again and must leave as often. */
typedef struct ZIRK_OS_CRITICALSECTION ZIRK_OS_CRITICALSECTION;

/* `staticblock` asks for the one lock that needs no memory; it belongs to the memory pool. */
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_Create(ZIRK_OS_CRITICALSECTION **crit, bool staticblock);
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_Free(ZIRK_OS_CRITICALSECTION *crit, bool staticblock);
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_Enter(ZIRK_OS_CRITICALSECTION *crit);
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_Leave(ZIRK_OS_CRITICALSECTION *crit);
/* Never waits; `entered` says whether the calling thread holds the lock now. */
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_TryEnter(ZIRK_OS_CRITICALSECTION *crit, bool *entered);
/* True only when the calling thread holds the lock. */
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_IsLocked(ZIRK_OS_CRITICALSECTION *crit, bool *locked);

/* Files by UTF-8 name. Sizes and positions have 32 bits: larger files seem to end at 4 GB, with a warning. */
typedef struct ZIRK_OS_FILE ZIRK_OS_FILE;
#define ZIRK_OS_FILE_READ 0
#define ZIRK_OS_FILE_WRITE 1 /* creates or empties the file */

ZIRK_API ZIRK_RESULT ZIRK_OS_File_Open(const char *name, int mode, unsigned int *size, ZIRK_OS_FILE **handle);
ZIRK_API ZIRK_RESULT ZIRK_OS_File_Close(ZIRK_OS_FILE *handle);
/* ZIRK_ERR_FILE_EOF when fewer than `bytes` bytes came; `read` says how many. */
ZIRK_API ZIRK_RESULT ZIRK_OS_File_Read(ZIRK_OS_FILE *handle, void *buffer, unsigned int bytes, unsigned int *read);
ZIRK_API ZIRK_RESULT ZIRK_OS_File_Seek(ZIRK_OS_FILE *handle, unsigned int position);
/* `flush` waits until the bytes are on the disk. */
ZIRK_API ZIRK_RESULT ZIRK_OS_File_Write(ZIRK_OS_FILE *handle, const void *buffer, unsigned int bytes, bool flush);

/* The entry's result is ignored. Destroying the handle does not stop the thread. */
typedef struct ZIRK_OS_THREAD ZIRK_OS_THREAD;
typedef ZIRK_RESULT (*ZIRK_OS_THREAD_ENTRY)(void *argument);

ZIRK_API ZIRK_RESULT ZIRK_OS_Thread_Create(const char *name, ZIRK_OS_THREAD_ENTRY entry, void *argument,
                                           ZIRK_THREAD_AFFINITY affinity, ZIRK_THREAD_PRIORITY priority,
                                           ZIRK_THREAD_STACK_SIZE stacksize, ZIRK_OS_THREAD **handle);
ZIRK_API ZIRK_RESULT ZIRK_OS_Thread_Destroy(ZIRK_OS_THREAD *handle);

/* Microseconds, wrapping after 2^32 (71 minutes). */
ZIRK_API ZIRK_RESULT ZIRK_OS_Time_GetUs(unsigned int *us);
ZIRK_API ZIRK_RESULT ZIRK_OS_Time_Sleep(unsigned int ms);

/* Writes at once, whatever ZIRK_Debug_Initialize says. At most 511 bytes. */
ZIRK_API void ZIRK_OS_Debug_Output(const char *format, ...) __attribute__((format(printf, 1, 2)));

#endif
