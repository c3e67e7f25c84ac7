// ZIRK_WIDE marks functions that use vectors of eight floats. They must only be called on processors that have
// kCpuFeatureWideVector (runtime/os.h).
#pragma once

// `flatten` inlines all functions that the marked one calls, so that they are also compiled for these processors. The
// compiler ignores `flatten` when it doesn't optimise. In such a build, ZIRK_OS_CpuHasFeature returns false for
// kCpuFeatureWideVector, because functions for different processors would pass vectors in different registers.
#if defined(__x86_64__)
#define ZIRK_WIDE __attribute__((target("avx2"), flatten))
#else
#define ZIRK_WIDE __attribute__((flatten))
#endif
