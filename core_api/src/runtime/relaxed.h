// A value that one thread writes while others read it, and of which only the value itself matters, not its order among
// others. It costs what a plain variable costs.
#pragma once
#include <atomic>

template <class T> class Relaxed
{
public:
    constexpr Relaxed(T value = {}) : mValue(value) {}
    Relaxed(const Relaxed &other) : mValue(T(other)) {}
    Relaxed &operator=(const Relaxed &other) { return *this = T(other); }
    Relaxed &operator=(T value)
    {
        mValue.store(value, std::memory_order_relaxed);
        return *this;
    }
    // If it is still what the caller has seen.
    void replace(T seen, T value) { mValue.compare_exchange_strong(seen, value, std::memory_order_relaxed); }
    operator T() const { return mValue.load(std::memory_order_relaxed); }
    T operator->() const { return *this; } // of a pointer

private:
    std::atomic<T> mValue;
};
