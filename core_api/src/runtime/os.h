// What the engine alone uses of the operating system, beside the services in zirk_os.h. Implemented in platforms/.
#pragma once
#include "zirk_os.h"

#include <atomic>
#include <cstdarg>
#include <cstddef>

// A counting semaphore, 0 at first, at most 65535. To wait in vain is no failure.
struct ZIRK_OS_SEMAPHORE;
ZIRK_RESULT ZIRK_OS_Semaphore_Create(ZIRK_OS_SEMAPHORE **semaphore);
ZIRK_RESULT ZIRK_OS_Semaphore_Free(ZIRK_OS_SEMAPHORE *semaphore);
ZIRK_RESULT ZIRK_OS_Semaphore_Signal(ZIRK_OS_SEMAPHORE *semaphore);
ZIRK_RESULT ZIRK_OS_Semaphore_Wait(ZIRK_OS_SEMAPHORE *semaphore);
ZIRK_RESULT ZIRK_OS_Semaphore_WaitFor(ZIRK_OS_SEMAPHORE *semaphore, unsigned int ms);

// Milliseconds, wrapping after 49 days, never 0.
ZIRK_RESULT ZIRK_OS_Time_GetMs(unsigned int *ms);
inline uint32_t nowMs()
{
    unsigned int ms = 0;
    ZIRK_OS_Time_GetMs(&ms);
    return ms;
}
// Never 0: "nobody" is 0.
ZIRK_RESULT ZIRK_OS_Thread_GetCurrentID(uint64_t *id);

// Around each mixer block: numbers too small to hear count as zero inside, or a dying reverb costs many times a live
// one. `state` keeps what the thread had before.
ZIRK_RESULT ZIRK_OS_MixBlockBegin(unsigned int *state);
ZIRK_RESULT ZIRK_OS_MixBlockEnd(unsigned int state);

// Shared libraries by UTF-8 name. A missing one is ZIRK_ERR_FILE_MISSING without a log line; one that needs another
// which is missing, ZIRK_ERR_PLUGIN_NEEDS_RESOURCE.
struct ZIRK_OS_LIBRARY;
ZIRK_RESULT ZIRK_OS_Library_Load(const char *name, ZIRK_OS_LIBRARY **library);
ZIRK_RESULT ZIRK_OS_Library_GetProcAddress(ZIRK_OS_LIBRARY *library, const char *symbol, void **address);
ZIRK_RESULT ZIRK_OS_Library_Free(ZIRK_OS_LIBRARY *library);

// Waits until the thread has ended and gives the handle back. For the rest, ZIRK_OS_Thread_Destroy.
ZIRK_RESULT ZIRK_OS_Thread_Join(ZIRK_OS_THREAD *handle);

// TCP connections. A call on a non-blocking socket answers ZIRK_ERR_NET_PENDING where it would have to wait, and counts
// what it has done; ZIRK_ERR_FILE_EOF says that the peer has closed.
typedef int ZIRK_OS_SOCKET;
constexpr ZIRK_OS_SOCKET ZIRK_OS_NO_SOCKET = -1;
ZIRK_RESULT ZIRK_OS_Net_Init();
ZIRK_RESULT ZIRK_OS_Net_Shutdown();
// Looking up the name may take `timeoutMs`, and so may each of its addresses. Another thread may call it off through
// `cancelled`: then ZIRK_ERR_FILE_EOF.
ZIRK_RESULT ZIRK_OS_Net_Connect(const char *host, unsigned short port, bool nonBlocking, unsigned int timeoutMs,
                                const std::atomic<bool> *cancelled, ZIRK_OS_SOCKET *handle);
// On all addresses of this machine, or for programs on it alone.
ZIRK_RESULT ZIRK_OS_Net_Listen(unsigned short port, bool nonBlocking, bool allAddresses, ZIRK_OS_SOCKET *handle);
ZIRK_RESULT ZIRK_OS_Net_Accept(ZIRK_OS_SOCKET listening, bool nonBlocking, ZIRK_OS_SOCKET *clientHandle);
ZIRK_RESULT ZIRK_OS_Net_Read(ZIRK_OS_SOCKET socket, void *buff, unsigned int size, unsigned int *bytesRead);
ZIRK_RESULT ZIRK_OS_Net_Write(ZIRK_OS_SOCKET socket, const void *buff, unsigned int size, unsigned int *bytesWritten);
// Returns when there is something to read or accept, or the peer has closed.
ZIRK_RESULT ZIRK_OS_Net_WaitForData(ZIRK_OS_SOCKET socket, unsigned int timeoutMs);
// Ends a connection that other threads still use: whatever they wait for in it returns.
void ZIRK_OS_Net_Disconnect(ZIRK_OS_SOCKET socket);
ZIRK_RESULT ZIRK_OS_Net_Close(ZIRK_OS_SOCKET socket);

// vsnprintf that always writes a point in numbers, whatever language the host has chosen.
int ZIRK_OS_Format(char *buffer, size_t size, const char *format, va_list arguments);

// Where finished log lines go: standard error, or the one log file, which a later one replaces.
void ZIRK_OS_Debug_Write(const char *text);
bool ZIRK_OS_LogFile_Open(const char *name);
void ZIRK_OS_LogFile_Write(const char *text);
void ZIRK_OS_LogFile_Close();

constexpr int kCpuFeatureVector = 5;     // vectors of four floats
constexpr int kCpuFeatureWideVector = 6; // and of eight, for functions marked ZIRK_WIDE
bool ZIRK_OS_CpuHasFeature(int feature);

// Started with the first engine system of the process, ended after the last.
ZIRK_RESULT ZIRK_OS_Init();
ZIRK_RESULT ZIRK_OS_Release();
// True once, when devices came or went and the list has been quiet for a second.
ZIRK_RESULT ZIRK_OS_CheckDeviceListChanged(bool *changed);
// What a device back end calls whenever a device comes, goes or becomes the default. Only a test says that it was
// earlier.
void ZIRK_OS_DeviceListChanged(uint32_t msAgo = 0);
