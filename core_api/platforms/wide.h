// Inner loops that are compiled a second time for processors with vectors of eight floats. Such a function may be
// called where there is kCpuFeatureWideVector (runtime/os.h).
#pragma once

// The function and all that it calls become one piece of code for these processors.
#if defined(__x86_64__)
#define ZIRK_WIDE __attribute__((target("avx2"), flatten))
#else
#define ZIRK_WIDE __attribute__((flatten))
#endif
