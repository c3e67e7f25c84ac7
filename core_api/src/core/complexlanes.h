// Arithmetic with one, four or eight complex numbers at a time: T is float, Float4 or Float8. In memory, real and
// imaginary parts are in separate arrays.
#pragma once
#include "core/complexfft.h"
#include "runtime/lanes.h"

// As many complex numbers as T has lanes.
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

// Reverses the order of the numbers in a vector.
inline float reverseLanes(float value)
{
    return value;
}
inline Float4 reverseLanes(Float4 value)
{
    return __builtin_shufflevector(value, value, 3, 2, 1, 0);
}
inline Lanes<float, 8> reverseLanes(const Lanes<float, 8> &value)
{
    return __builtin_shufflevector(value, value, 7, 6, 5, 4, 3, 2, 1, 0);
}
template <class T> inline Complex<T> reverseLanes(const Complex<T> &value)
{
    return {reverseLanes(value.re), reverseLanes(value.im)};
}

// Load and store neighbouring complex numbers, from `index` on.
template <class T> inline Complex<T> loadComplex(const ComplexFFT::Buffers &from, int index)
{
    return {loadLanes<T>(from.re + index), loadLanes<T>(from.im + index)};
}
template <class T> inline void storeComplex(const ComplexFFT::Buffers &to, int index, const Complex<T> &value)
{
    storeLanes(to.re + index, value.re);
    storeLanes(to.im + index, value.im);
}
