// Marks inner loops that are compiled a second time, for processors with vectors of eight floats. Call such a function
// only if the processor has kCpuFeatureWideVector (runtime/os.h).
#pragma once

// Everything that the function calls is inlined, so that it is compiled for these processors, too.
#if defined(__x86_64__)
#define ZIRK_WIDE __attribute__((target("avx2"), flatten))
#else
#define ZIRK_WIDE __attribute__((flatten))
#endif
