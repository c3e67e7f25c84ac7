// The host's own file system, as callbacks: for all files of a system, or for one sound.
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

    bool isComplete() const { return open && close && ((read && seek) || (asyncread && asynccancel)); }
};

// What a host has set for the files of its system. Each file copies these settings when it is opened.
struct HostFileSystem
{
    FileCallbacks callbacks;
    FileCallbacks observer;    // open, close, read and seek, called after the engine's own
    uint32_t blockSize = 2048; // bytes that files read at a time
};
