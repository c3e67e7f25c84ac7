// An atomic value that one thread writes while others read it. Its writes are not ordered with those of other
// variables, so it costs no more than a plain variable.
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
    // Writes `value` only if the present value is still `seen`.
    void replace(T seen, T value) { mValue.compare_exchange_strong(seen, value, std::memory_order_relaxed); }
    operator T() const { return mValue.load(std::memory_order_relaxed); }
    T operator->() const { return *this; } // only for pointers

private:
    std::atomic<T> mValue;
};
