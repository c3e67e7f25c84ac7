// An atomic value that other threads may read while it is written. It uses relaxed memory order, so it is as fast as a
// plain variable. But if a thread changes several variables, other threads may see these changes in another order.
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
    // Writes `value` only if the current value is `expected`.
    void replace(T expected, T value) { mValue.compare_exchange_strong(expected, value, std::memory_order_relaxed); }
    operator T() const { return mValue.load(std::memory_order_relaxed); }
    T operator->() const { return *this; } // only for pointers

private:
    std::atomic<T> mValue;
};
