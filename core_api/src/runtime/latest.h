// A record that host threads write and the mixer reads, without waiting on either side (a sequence lock). While a host
// thread is writing, read() returns false, and the mixer continues to use the record that it read last. Only one thread
// may write at a time: writers must use a lock.
#pragma once
#include <atomic>
#include <cstdint>
#include <cstring>
#include <type_traits>

template <class T> class Latest
{
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) % sizeof(uint32_t) == 0);
    static constexpr size_t kWords = sizeof(T) / sizeof(uint32_t);

public:
    void write(const T &value)
    {
        uint32_t words[kWords];
        std::memcpy(words, &value, sizeof(T));
        const uint32_t version = mVersion.load(std::memory_order_relaxed);
        mVersion.store(version + 1, std::memory_order_relaxed);
        for (size_t i = 0; i < kWords; ++i)
            mWords[i].store(words[i], std::memory_order_release);
        mVersion.store(version + 2, std::memory_order_release);
    }

    // Reads the record if it is complete and newer than `version`, and updates `version`. Otherwise returns false and
    // changes neither.
    bool read(T &value, uint32_t &version) const
    {
        const uint32_t versionBefore = mVersion.load(std::memory_order_acquire);
        if (versionBefore == version || versionBefore % 2)
            return false;
        uint32_t words[kWords];
        for (size_t i = 0; i < kWords; ++i)
            words[i] = mWords[i].load(std::memory_order_acquire);
        if (mVersion.load(std::memory_order_relaxed) != versionBefore)
            return false;
        std::memcpy(&value, words, sizeof(T));
        version = versionBefore;
        return true;
    }

private:
    std::atomic<uint32_t> mVersion = 0; // odd while a record is being written
    std::atomic<uint32_t> mWords[kWords] = {};
};
