/* Functions of the operating system for plugins and for other libraries that build on the engine: locks, files,
   threads, clocks and debug text. The engine itself uses the same ones. */
#ifndef ZIRK_OS_H
#define ZIRK_OS_H

#include "zirk_common.h"

/* A recursive lock: the thread that has entered can enter again, and must leave as often as it has entered. */
typedef struct ZIRK_OS_CRITICALSECTION ZIRK_OS_CRITICALSECTION;

/* Creates a lock. `staticblock`: whether to return a lock in static memory instead of a new one. Pass false: only one
   such lock exists, and the engine's memory pool uses it. */
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_Create(ZIRK_OS_CRITICALSECTION **crit, bool staticblock);
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_Free(ZIRK_OS_CRITICALSECTION *crit, bool staticblock);
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_Enter(ZIRK_OS_CRITICALSECTION *crit);
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_Leave(ZIRK_OS_CRITICALSECTION *crit);
/* Takes the lock if it is free, and never waits. `entered`: whether the calling thread holds the lock now. */
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_TryEnter(ZIRK_OS_CRITICALSECTION *crit, bool *entered);
/* Returns whether the calling thread holds the lock. `locked` is also false while another thread holds the lock. */
ZIRK_API ZIRK_RESULT ZIRK_OS_CriticalSection_IsLocked(ZIRK_OS_CRITICALSECTION *crit, bool *locked);

/* A file, known by its name in UTF-8. Sizes and positions have 32 bits: of a larger file, only the first 4 GB can be
   read, and the log has a warning. */
typedef struct ZIRK_OS_FILE ZIRK_OS_FILE;
#define ZIRK_OS_FILE_READ 0
#define ZIRK_OS_FILE_WRITE 1 /* creates the file, or empties it */

/* Opens a file. `mode`: ZIRK_OS_FILE_READ or ZIRK_OS_FILE_WRITE. `size` receives the size of the file in bytes. */
ZIRK_API ZIRK_RESULT ZIRK_OS_File_Open(const char *name, int mode, unsigned int *size, ZIRK_OS_FILE **handle);
ZIRK_API ZIRK_RESULT ZIRK_OS_File_Close(ZIRK_OS_FILE *handle);
/* Reads `bytes` bytes into `buffer`. Fails with ZIRK_ERR_FILE_EOF if there were fewer; `read` receives how many. */
ZIRK_API ZIRK_RESULT ZIRK_OS_File_Read(ZIRK_OS_FILE *handle, void *buffer, unsigned int bytes, unsigned int *read);
ZIRK_API ZIRK_RESULT ZIRK_OS_File_Seek(ZIRK_OS_FILE *handle, unsigned int position);
/* Writes `bytes` bytes. `flush`: whether to wait until they are on the disk. */
ZIRK_API ZIRK_RESULT ZIRK_OS_File_Write(ZIRK_OS_FILE *handle, const void *buffer, unsigned int bytes, bool flush);

/* A thread that runs your function `entry`. The result of this function is ignored. */
typedef struct ZIRK_OS_THREAD ZIRK_OS_THREAD;
typedef ZIRK_RESULT (*ZIRK_OS_THREAD_ENTRY)(void *argument);

ZIRK_API ZIRK_RESULT ZIRK_OS_Thread_Create(const char *name, ZIRK_OS_THREAD_ENTRY entry, void *argument,
                                           ZIRK_THREAD_AFFINITY affinity, ZIRK_THREAD_PRIORITY priority,
                                           ZIRK_THREAD_STACK_SIZE stacksize, ZIRK_OS_THREAD **handle);
/* Releases the handle. The thread itself keeps running. */
ZIRK_API ZIRK_RESULT ZIRK_OS_Thread_Destroy(ZIRK_OS_THREAD *handle);

/* Returns a clock in microseconds. It starts again at 0 after 2^32 microseconds (71 minutes). */
ZIRK_API ZIRK_RESULT ZIRK_OS_Time_GetUs(unsigned int *us);
ZIRK_API ZIRK_RESULT ZIRK_OS_Time_Sleep(unsigned int ms);

/* Writes text to standard error immediately, whatever ZIRK_Debug_Initialize has set. At most 511 bytes are written. */
ZIRK_API void ZIRK_OS_Debug_Output(const char *format, ...) __attribute__((format(printf, 1, 2)));

#endif
