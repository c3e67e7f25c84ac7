// Arithmetic with one, four or eight complex numbers at a time: T is float, Float4 or Float8. In memory, real and
// imaginary parts are in separate arrays.
#pragma once
#include "core/complexfft.h"
#include "runtime/lanes.h"

template <class T> struct Complex
{
    T re;
    T im;
    Complex operator+(const Complex &b) const { return {re + b.re, im + b.im}; }
    Complex operator-(const Complex &b) const { return {re - b.re, im - b.im}; }
    Complex operator*(const Complex &b) const { return {re * b.re - im * b.im, re * b.im + im * b.re}; }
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
inline Lanes<float, 8> reversed(const Lanes<float, 8> &value)
{
    return __builtin_shufflevector(value, value, 7, 6, 5, 4, 3, 2, 1, 0);
}
template <class T> inline Complex<T> reversed(const Complex<T> &value)
{
    return {reversed(value.re), reversed(value.im)};
}

template <class T> inline Complex<T> loadParts(const ComplexFFT::Buffers &from, int at)
{
    return {loadLanes<T>(from.re + at), loadLanes<T>(from.im + at)};
}
template <class T> inline void storeParts(const ComplexFFT::Buffers &to, int at, const Complex<T> &value)
{
    storeLanes(to.re + at, value.re);
    storeLanes(to.im + at, value.im);
}
