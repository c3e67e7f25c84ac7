// Functions of the operating system that only the engine uses. Those that plugins may also use are in zirk_os.h. The
// code is in platforms/.
#pragma once
#include "zirk_os.h"

#include <atomic>
#include <cstdarg>
#include <cstddef>

// A counting semaphore. It starts at 0 and counts up to 65535. WaitFor returns ZIRK_OK even after a time-out.
struct ZIRK_OS_SEMAPHORE;
ZIRK_RESULT ZIRK_OS_Semaphore_Create(ZIRK_OS_SEMAPHORE **semaphore);
ZIRK_RESULT ZIRK_OS_Semaphore_Free(ZIRK_OS_SEMAPHORE *semaphore);
ZIRK_RESULT ZIRK_OS_Semaphore_Signal(ZIRK_OS_SEMAPHORE *semaphore);
ZIRK_RESULT ZIRK_OS_Semaphore_Wait(ZIRK_OS_SEMAPHORE *semaphore);
ZIRK_RESULT ZIRK_OS_Semaphore_WaitFor(ZIRK_OS_SEMAPHORE *semaphore, unsigned int ms);

// The time in milliseconds. Wraps after 49 days, and is never 0.
ZIRK_RESULT ZIRK_OS_Time_GetMs(unsigned int *ms);
inline uint32_t nowMs()
{
    unsigned int ms = 0;
    ZIRK_OS_Time_GetMs(&ms);
    return ms;
}
// The id is never 0, because 0 stands for no thread.
ZIRK_RESULT ZIRK_OS_Thread_GetCurrentID(uint64_t *id);

// These two functions must be called before and after each block of the mixer. In between, the processor treats
// denormal floats as zero. Calculating with denormal floats is slow, so the end of a reverb tail would need much more
// CPU time than its start. `state` stores the previous mode of the thread.
ZIRK_RESULT ZIRK_OS_MixBlockBegin(unsigned int *state);
ZIRK_RESULT ZIRK_OS_MixBlockEnd(unsigned int state);

// Loads a shared library by its UTF-8 name. Returns ZIRK_ERR_FILE_MISSING, without a log line, when the library does
// not exist, and ZIRK_ERR_FILE_LOAD when it can't be loaded, for example because another library is missing.
struct ZIRK_OS_LIBRARY;
ZIRK_RESULT ZIRK_OS_Library_Load(const char *name, ZIRK_OS_LIBRARY **library);
ZIRK_RESULT ZIRK_OS_Library_GetProcAddress(ZIRK_OS_LIBRARY *library, const char *symbol, void **address);
ZIRK_RESULT ZIRK_OS_Library_Free(ZIRK_OS_LIBRARY *library);

// Waits until the thread has ended, and frees the handle. ZIRK_OS_Thread_Destroy frees the handle without waiting.
ZIRK_RESULT ZIRK_OS_Thread_Join(ZIRK_OS_THREAD *handle);

// TCP connections. A call on a non-blocking socket returns ZIRK_ERR_NET_PENDING when it would have to wait; `bytesRead`
// and `bytesWritten` then get the number of bytes so far. ZIRK_ERR_FILE_EOF means that the other side has closed the
// connection.
typedef int ZIRK_OS_SOCKET;
constexpr ZIRK_OS_SOCKET ZIRK_OS_NO_SOCKET = -1;
ZIRK_RESULT ZIRK_OS_Net_Init();
ZIRK_RESULT ZIRK_OS_Net_Shutdown();
// Connects to a host name. If the name has several addresses, tries them one after the other. `timeoutMs` is the time
// limit for the name lookup and for each address. Another thread can cancel the call by setting `cancelled`; the result
// is then ZIRK_ERR_FILE_EOF.
ZIRK_RESULT ZIRK_OS_Net_Connect(const char *host, unsigned short port, bool nonBlocking, unsigned int timeoutMs,
                                const std::atomic<bool> *cancelled, ZIRK_OS_SOCKET *handle);
// With `allAddresses` other machines can connect; without it, only programs on this machine can.
ZIRK_RESULT ZIRK_OS_Net_Listen(unsigned short port, bool nonBlocking, bool allAddresses, ZIRK_OS_SOCKET *handle);
// Accepts a connection. `nonBlocking` is the mode of the new socket `clientHandle`.
ZIRK_RESULT ZIRK_OS_Net_Accept(ZIRK_OS_SOCKET listening, bool nonBlocking, ZIRK_OS_SOCKET *clientHandle);
ZIRK_RESULT ZIRK_OS_Net_Read(ZIRK_OS_SOCKET socket, void *buff, unsigned int size, unsigned int *bytesRead);
ZIRK_RESULT ZIRK_OS_Net_Write(ZIRK_OS_SOCKET socket, const void *buff, unsigned int size, unsigned int *bytesWritten);
// Waits until there is data to read or a connection to accept, or until the other side has closed the connection.
ZIRK_RESULT ZIRK_OS_Net_WaitForData(ZIRK_OS_SOCKET socket, unsigned int timeoutMs);
// Ends a connection that other threads still use. Their reads and writes then return.
void ZIRK_OS_Net_Disconnect(ZIRK_OS_SOCKET socket);
ZIRK_RESULT ZIRK_OS_Net_Close(ZIRK_OS_SOCKET socket);

// Like vsnprintf, but always writes a decimal point, and never the decimal comma of the host's locale.
int ZIRK_OS_Format(char *buffer, size_t size, const char *format, va_list arguments);

// These functions write complete log lines to standard error or to the log file. There is only one log file: opening
// another one closes the previous one.
void ZIRK_OS_Debug_Write(const char *text);
bool ZIRK_OS_LogFile_Open(const char *name);
void ZIRK_OS_LogFile_Write(const char *text);
void ZIRK_OS_LogFile_Close();

constexpr int kCpuFeatureVector = 5;     // the CPU has vectors of four floats
constexpr int kCpuFeatureWideVector = 6; // the CPU has vectors of eight floats, for functions marked ZIRK_WIDE
bool ZIRK_OS_CpuHasFeature(int feature);

// Called when the first engine system of the process is created, and after the last one is released.
ZIRK_RESULT ZIRK_OS_Init();
ZIRK_RESULT ZIRK_OS_Release();
// Reports whether the list of audio devices has changed. Several changes within a short time are reported once, as soon
// as the list has stayed the same for a second.
ZIRK_RESULT ZIRK_OS_CheckDeviceListChanged(bool *changed);
// The audio device code calls this whenever a device is added, is removed or becomes the default. `msAgo` is the time
// since this change in milliseconds. Only tests set it to another value than 0, so that they needn't wait.
void ZIRK_OS_DeviceListChanged(uint32_t msAgo = 0);
