// Detects changes of the audio devices, through the kernel's file notifications (inotify). When a device is added or
// removed, several files change. These changes are reported as one, after a second without further changes.
#include "runtime/debug.h"
#include "runtime/os.h"
#include "runtime/strings.h"

#include <atomic>
#include <cstdlib>
#include <sys/inotify.h>
#include <unistd.h>

constexpr uint32_t kDeviceSettleMs = 1000;

// A folder in which the files of audio devices, or the socket of the sound server, are created and deleted. The folder
// itself may not exist yet.
struct DeviceFolder
{
    char path[256];
    std::atomic<int> watch; // id from inotify; -1: not watched. Atomic, because several engine systems may use it
};
static DeviceFolder gDeviceFolders[2] = {{"/dev/snd", -1}, {"", -1}};
static int gInotify = -1;                         // file descriptor
static std::atomic<uint32_t> gDeviceChangeMs = 0; // time of the last unreported change; 0: none

// Gets the folder that contains the socket of the sound server.
static void getSoundServerFolder(char *folder, int size)
{
    const char *userFolder = getenv("XDG_RUNTIME_DIR");
    ZIRK_snprintf(folder, size, "%s/pulse", userFolder ? userFolder : "");
    if (const char *serverPath = getenv("PULSE_SERVER"))
    {
        ZIRK_strcpy_safe(folder, serverPath + (ZIRK_strncmp(serverPath, "unix:", 5) == 0 ? 5 : 0), size);
        if (const char *lastSlash = ZIRK_strrchr(folder, '/'))
            folder[lastSlash - folder] = 0;
    }
}

// Requests notifications for a folder. Returns false if the folder doesn't exist.
static bool startWatch(DeviceFolder &folder)
{
    folder.watch = inotify_add_watch(gInotify, folder.path, IN_CREATE | IN_DELETE | IN_DELETE_SELF);
    return folder.watch >= 0;
}

ZIRK_RESULT ZIRK_OS_Init()
{
    if (gInotify >= 0)
        return ZIRK_OK;
    gInotify = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    getSoundServerFolder(gDeviceFolders[1].path, sizeof gDeviceFolders[1].path);
    bool isAnyWatched = false;
    for (DeviceFolder &folder : gDeviceFolders)
        isAnyWatched |= startWatch(folder);
    if (!isAnyWatched)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, nullptr, __func__, "Audio services unavailable.\n");
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_Release()
{
    if (gInotify >= 0)
        close(gInotify);
    gInotify = -1;
    gDeviceChangeMs = 0;
    return ZIRK_OK;
}

void ZIRK_OS_DeviceListChanged(uint32_t msAgo)
{
    gDeviceChangeMs = nowMs() - msAgo;
}

ZIRK_RESULT ZIRK_OS_CheckDeviceListChanged(bool *changed)
{
    alignas(inotify_event) char events[4096];
    for (ssize_t size; gInotify >= 0 && (size = read(gInotify, events, sizeof events)) > 0;)
    {
        ZIRK_OS_DeviceListChanged();
        for (char *position = events; position < events + size;)
        {
            const auto *event = reinterpret_cast<inotify_event *>(position);
            for (DeviceFolder &folder : gDeviceFolders)
                if (event->mask & IN_IGNORED && event->wd == folder.watch) // the folder was deleted
                    folder.watch = -1;
            position += sizeof *event + event->len;
        }
    }
    // A folder that can be watched now, but couldn't before, is new: a device or a sound server may be new, too.
    for (DeviceFolder &folder : gDeviceFolders)
        if (gInotify >= 0 && folder.watch < 0 && startWatch(folder))
            ZIRK_OS_DeviceListChanged();

    uint32_t changeMs = gDeviceChangeMs;
    *changed =
        changeMs != 0 && nowMs() - changeMs > kDeviceSettleMs && gDeviceChangeMs.compare_exchange_strong(changeMs, 0);
    return ZIRK_OK;
}
