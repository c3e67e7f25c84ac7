// The system callbacks of the host: one for each system, with that one's user data, and gone with it. What concerns no
// system, or all of them, is told to the host as well: failed calls, refused memory, threads that all systems share. It
// goes to the callback that was set last of those that ask for it.
#pragma once
#include "zirk_common.h"

#include <atomic>

constexpr int ZIRK_SYSTEMI_MAX = 8;

class HostCallbacks
{
public:
    // Returns what was there before.
    ZIRK_SYSTEM_CALLBACK set(uint32_t system, ZIRK_SYSTEM_CALLBACK callback, ZIRK_SYSTEM_CALLBACK_TYPE mask);
    void setUserData(uint32_t system, void *userData) { mEntry[system].userData = userData; }
    void *userData(uint32_t system) const { return mEntry[system].userData; }
    // Returns when no other thread is inside the system's callback. A callback would wait for itself, and does not.
    void waitForCalls(uint32_t system) const;
    void remove(uint32_t system);

    bool isWanted(ZIRK_SYSTEM_CALLBACK_TYPE type) const { return find(type) >= 0; }
    bool isWanted(uint32_t system, ZIRK_SYSTEM_CALLBACK_TYPE type) const { return mEntry[system].mask & type; }
    // The callback's answer, or ZIRK_OK without one.
    ZIRK_RESULT call(ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1, void *data2);
    ZIRK_RESULT call(uint32_t system, ZIRK_SYSTEM *handle, ZIRK_SYSTEM_CALLBACK_TYPE type, void *data1, void *data2);

private:
    struct Entry
    {
        std::atomic<ZIRK_SYSTEM_CALLBACK> callback = nullptr;
        std::atomic<ZIRK_SYSTEM_CALLBACK_TYPE> mask = 0;
        std::atomic<uint32_t> order = 0; // the highest was set last
        std::atomic<void *> userData = nullptr;
        std::atomic<int> calls = 0; // under way
    };
    int find(ZIRK_SYSTEM_CALLBACK_TYPE type) const; // -1 when nobody asks

    Entry mEntry[ZIRK_SYSTEMI_MAX];
    std::atomic<uint32_t> mOrder = 0;
};
