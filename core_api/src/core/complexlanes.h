// Complex numbers, one at a time or four, with real and imaginary parts in arrays of their own.
#pragma once
#include "core/complexfft.h"
#include "runtime/lanes.h"

template <class T> struct Complex
{
    T re;
    T im;
    Complex operator+(Complex b) const { return {re + b.re, im + b.im}; }
    Complex operator-(Complex b) const { return {re - b.re, im - b.im}; }
    Complex operator*(Complex b) const { return {re * b.re - im * b.im, re * b.im + im * b.re}; }
    Complex timesI() const { return {-im, re}; }
    Complex conjugate() const { return {re, -im}; }
};

inline float reversed(float value)
{
    return value;
}
inline Float4 reversed(Float4 value)
{
    return __builtin_shufflevector(value, value, 3, 2, 1, 0);
}
template <class T> inline Complex<T> reversed(Complex<T> value)
{
    return {reversed(value.re), reversed(value.im)};
}

template <class T> inline Complex<T> loadParts(const ComplexFFT::Buffers &from, int at)
{
    return {loadLanes<T>(from.re + at), loadLanes<T>(from.im + at)};
}
template <class T> inline void storeParts(const ComplexFFT::Buffers &to, int at, Complex<T> value)
{
    storeLanes(to.re + at, value.re);
    storeLanes(to.im + at, value.im);
}
