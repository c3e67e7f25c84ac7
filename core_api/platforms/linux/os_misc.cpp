// The rest of the system's services: debug text and the log file, the C heap, the processor, and the watch over the
// sound devices.
#include "runtime/debug.h"
#include "runtime/os.h"
#include "runtime/strings.h"

#include <atomic>
#include <cstdlib>
#include <fcntl.h>
#include <sys/inotify.h>
#include <unistd.h>

constexpr uint32_t kDeviceQuietMs = 1000;

// ---- debug text ----

static std::atomic<int> gLogFile = -1;

static void writeText(int file, const char *text)
{
    // One call for the whole line, so that lines of several threads do not mix.
    if (write(file, text, ZIRK_strlen(text)) < 0)
    {
        // Nobody could be told.
    }
}

void ZIRK_OS_Debug_Write(const char *text)
{
    writeText(STDERR_FILENO, text);
}

void ZIRK_OS_Debug_Output(const char *format, ...)
{
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    ZIRK_vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    ZIRK_OS_Debug_Write(text);
}

bool ZIRK_OS_LogFile_Open(const char *name)
{
    const int file = open(name, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (file < 0)
        return false;
    int none = -1;
    if (gLogFile.compare_exchange_strong(none, file))
        return true;
    // Threads may be writing: the new file takes the descriptor over.
    dup3(file, none, O_CLOEXEC);
    close(file);
    return true;
}

void ZIRK_OS_LogFile_Write(const char *text)
{
    writeText(gLogFile, text);
}

void ZIRK_OS_LogFile_Close()
{
    const int file = gLogFile.exchange(-1);
    if (file >= 0)
        close(file);
}

// ---- processor ----

bool ZIRK_OS_CpuHasFeature(int feature)
{
#if defined(__x86_64__)
    __builtin_cpu_init(); // the library asks while it is loaded
    if (feature == kCpuFeatureWideVector)
        return __builtin_cpu_supports("avx2");
#endif
    return feature == kCpuFeatureVector; // every processor that this system is built for has four lanes
}

#if defined(__x86_64__)
constexpr unsigned int kFlushToZero = 0x8040; // results and operands
static unsigned int floatControl()
{
    return __builtin_ia32_stmxcsr();
}
static void setFloatControl(unsigned int control)
{
    __builtin_ia32_ldmxcsr(control);
}
#else
constexpr unsigned int kFlushToZero = 1u << 24;
static unsigned int floatControl()
{
    uint64_t control;
    __asm__ volatile("mrs %0, fpcr" : "=r"(control));
    return static_cast<unsigned int>(control);
}
static void setFloatControl(unsigned int control)
{
    __asm__ volatile("msr fpcr, %0" : : "r"(uint64_t(control)));
}
#endif

ZIRK_RESULT ZIRK_OS_MixBlockBegin(unsigned int *state)
{
    *state = floatControl();
    setFloatControl(*state | kFlushToZero);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_MixBlockEnd(unsigned int state)
{
    setFloatControl(state);
    return ZIRK_OK;
}

// ---- sound devices ----

// Where sound devices and the socket of the sound server appear. A folder may exist only while there is one.
struct DeviceFolder
{
    char path[256];
    std::atomic<int> watch; // -1: not watched. Several systems may look at the same time
};
static DeviceFolder gDeviceFolders[2] = {{"/dev/snd", -1}, {"", -1}};
static int gDeviceNews = -1;                      // from the kernel, about both
static std::atomic<uint32_t> gDeviceChangeMs = 0; // 0: no change that is not yet reported

static void findSoundServer(char *folder, int size)
{
    const char *runtime = getenv("XDG_RUNTIME_DIR");
    ZIRK_snprintf(folder, size, "%s/pulse", runtime ? runtime : "");
    if (const char *server = getenv("PULSE_SERVER"))
    {
        ZIRK_strcpy_safe(folder, server + (ZIRK_strncmp(server, "unix:", 5) == 0 ? 5 : 0), size);
        if (const char *name = ZIRK_strrchr(folder, '/'))
            folder[name - folder] = 0;
    }
}

static bool watch(DeviceFolder &folder)
{
    folder.watch = inotify_add_watch(gDeviceNews, folder.path, IN_CREATE | IN_DELETE | IN_DELETE_SELF);
    return folder.watch >= 0;
}

ZIRK_RESULT ZIRK_OS_Init()
{
    if (gDeviceNews >= 0)
        return ZIRK_OK;
    gDeviceNews = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    findSoundServer(gDeviceFolders[1].path, sizeof gDeviceFolders[1].path);
    bool available = false;
    for (DeviceFolder &folder : gDeviceFolders)
        available |= watch(folder);
    if (!available)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, nullptr, __func__, "Audio services unavailable.\n");
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Release()
{
    if (gDeviceNews >= 0)
        close(gDeviceNews);
    gDeviceNews = -1;
    gDeviceChangeMs = 0;
    return ZIRK_OK;
}

void ZIRK_OS_DeviceListChanged(uint32_t msAgo)
{
    uint32_t now;
    ZIRK_OS_Time_GetMs(&now);
    gDeviceChangeMs = now - msAgo;
}

ZIRK_RESULT ZIRK_OS_CheckDeviceListChanged(bool *changed)
{
    alignas(inotify_event) char news[4096];
    for (ssize_t size; gDeviceNews >= 0 && (size = read(gDeviceNews, news, sizeof news)) > 0;)
    {
        ZIRK_OS_DeviceListChanged();
        for (char *next = news; next < news + size;)
        {
            const auto *event = reinterpret_cast<inotify_event *>(next);
            for (DeviceFolder &folder : gDeviceFolders)
                if (event->mask & IN_IGNORED && event->wd == folder.watch) // it has gone
                    folder.watch = -1;
            next += sizeof *event + event->len;
        }
    }
    for (DeviceFolder &folder : gDeviceFolders)
        if (gDeviceNews >= 0 && folder.watch < 0 && watch(folder))
            ZIRK_OS_DeviceListChanged();

    uint32_t now;
    ZIRK_OS_Time_GetMs(&now);
    uint32_t change = gDeviceChangeMs;
    *changed = change != 0 && now - change > kDeviceQuietMs && gDeviceChangeMs.compare_exchange_strong(change, 0);
    return ZIRK_OK;
}
