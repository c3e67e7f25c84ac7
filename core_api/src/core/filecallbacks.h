// The callbacks of a host that reads files itself: for all files of a system, or for one sound.
#pragma once
#include "zirk_common.h"

struct FileCallbacks
{
    ZIRK_FILE_OPEN_CALLBACK open = nullptr;
    ZIRK_FILE_CLOSE_CALLBACK close = nullptr;
    ZIRK_FILE_READ_CALLBACK read = nullptr;
    ZIRK_FILE_SEEK_CALLBACK seek = nullptr;
    ZIRK_FILE_ASYNCREAD_CALLBACK asyncread = nullptr;
    ZIRK_FILE_ASYNCCANCEL_CALLBACK asynccancel = nullptr;

    // Whether the engine can read files with these callbacks.
    bool isComplete() const { return open && close && ((read && seek) || (asyncread && asynccancel)); }
};

// The host's settings for the files of a system. Each file copies them when it is opened.
struct HostFileSystem
{
    FileCallbacks callbacks;
    FileCallbacks observer;    // called after the engine itself has opened, closed, read or sought in a file
    uint32_t blockSize = 2048; // bytes that the engine reads at a time
};
