// Services of the operating system that only the engine uses; zirk_os.h has those that plugins may use too. Implemented
// in platforms/.
#pragma once
#include "zirk_os.h"

#include <atomic>
#include <cstdarg>
#include <cstddef>

// A counting semaphore. It starts at 0 and counts up to 65535. WaitFor returns ZIRK_OK after a time-out, too.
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
// Never 0, which stands for no thread.
ZIRK_RESULT ZIRK_OS_Thread_GetCurrentID(uint64_t *id);

// Called around each mixer block. Inside, denormal floats count as zero: otherwise a reverb that dies away would take
// many times the CPU of a loud one. `state` keeps the thread's former mode.
ZIRK_RESULT ZIRK_OS_MixBlockBegin(unsigned int *state);
ZIRK_RESULT ZIRK_OS_MixBlockEnd(unsigned int state);

// Loads a shared library by its UTF-8 name. ZIRK_ERR_FILE_MISSING, without a log line, when it does not exist;
// ZIRK_ERR_PLUGIN_NEEDS_RESOURCE when another library that it needs is missing.
struct ZIRK_OS_LIBRARY;
ZIRK_RESULT ZIRK_OS_Library_Load(const char *name, ZIRK_OS_LIBRARY **library);
ZIRK_RESULT ZIRK_OS_Library_GetProcAddress(ZIRK_OS_LIBRARY *library, const char *symbol, void **address);
ZIRK_RESULT ZIRK_OS_Library_Free(ZIRK_OS_LIBRARY *library);

// Waits until the thread has ended, and frees the handle. To free it without waiting, use ZIRK_OS_Thread_Destroy.
ZIRK_RESULT ZIRK_OS_Thread_Join(ZIRK_OS_THREAD *handle);

// TCP connections. A call on a non-blocking socket returns ZIRK_ERR_NET_PENDING when it would have to wait; `bytesRead`
// and `bytesWritten` tell how much was done until then. ZIRK_ERR_FILE_EOF means that the peer has closed the
// connection.
typedef int ZIRK_OS_SOCKET;
constexpr ZIRK_OS_SOCKET ZIRK_OS_NO_SOCKET = -1;
ZIRK_RESULT ZIRK_OS_Net_Init();
ZIRK_RESULT ZIRK_OS_Net_Shutdown();
// A host name can have several addresses, which are tried in turn. `timeoutMs` limits the name lookup, and then each
// attempt. Another thread can cancel the call by setting `cancelled`; the result is then ZIRK_ERR_FILE_EOF.
ZIRK_RESULT ZIRK_OS_Net_Connect(const char *host, unsigned short port, bool nonBlocking, unsigned int timeoutMs,
                                const std::atomic<bool> *cancelled, ZIRK_OS_SOCKET *handle);
// With `allAddresses` other machines can connect; without it, only programs on this machine can.
ZIRK_RESULT ZIRK_OS_Net_Listen(unsigned short port, bool nonBlocking, bool allAddresses, ZIRK_OS_SOCKET *handle);
ZIRK_RESULT ZIRK_OS_Net_Accept(ZIRK_OS_SOCKET listening, bool nonBlocking, ZIRK_OS_SOCKET *clientHandle);
ZIRK_RESULT ZIRK_OS_Net_Read(ZIRK_OS_SOCKET socket, void *buff, unsigned int size, unsigned int *bytesRead);
ZIRK_RESULT ZIRK_OS_Net_Write(ZIRK_OS_SOCKET socket, const void *buff, unsigned int size, unsigned int *bytesWritten);
// Returns when there is something to read or accept, or the peer has closed.
ZIRK_RESULT ZIRK_OS_Net_WaitForData(ZIRK_OS_SOCKET socket, unsigned int timeoutMs);
// Ends a connection that other threads still use: their reads and writes return.
void ZIRK_OS_Net_Disconnect(ZIRK_OS_SOCKET socket);
ZIRK_RESULT ZIRK_OS_Net_Close(ZIRK_OS_SOCKET socket);

// vsnprintf that always writes a point in numbers, whatever language the host has chosen.
int ZIRK_OS_Format(char *buffer, size_t size, const char *format, va_list arguments);

// Outputs for finished log lines: standard error, and one log file. Opening another file replaces the first.
void ZIRK_OS_Debug_Write(const char *text);
bool ZIRK_OS_LogFile_Open(const char *name);
void ZIRK_OS_LogFile_Write(const char *text);
void ZIRK_OS_LogFile_Close();

constexpr int kCpuFeatureVector = 5;     // the CPU has vectors of four floats
constexpr int kCpuFeatureWideVector = 6; // ... and of eight, for functions marked ZIRK_WIDE
bool ZIRK_OS_CpuHasFeature(int feature);

// Started with the first engine system of the process, ended after the last.
ZIRK_RESULT ZIRK_OS_Init();
ZIRK_RESULT ZIRK_OS_Release();
// Tells whether the device list has changed. A change is reported only once, and only after the list has stayed the
// same for a second.
ZIRK_RESULT ZIRK_OS_CheckDeviceListChanged(bool *changed);
// Called by a device back end whenever a device comes, goes or becomes the default. `msAgo` is for tests: it dates the
// change back.
void ZIRK_OS_DeviceListChanged(uint32_t msAgo = 0);
