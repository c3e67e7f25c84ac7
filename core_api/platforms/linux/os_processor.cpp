// Checks the features of the processor, and sets its floating-point mode for the mixer: denormal numbers become 0,
// because they are slow and occur in every decaying sound.
#include "linux/os_threadid.h"
#include "runtime/os.h"

bool ZIRK_OS_CpuHasFeature(int feature)
{
#if defined(__x86_64__) && defined(__OPTIMIZE__) // ZIRK_WIDE only works in optimised builds: see wide.h
    __builtin_cpu_init(); // needed if this function is called while the library is still being loaded
    if (feature == kCpuFeatureWideVector)
        return __builtin_cpu_supports("avx2");
#endif
    return feature == kCpuFeatureVector; // all supported processors have vectors of four floats
}

// The floating-point control register of this thread, and the flags in it that turn denormal numbers into 0.
#if defined(__x86_64__)
constexpr unsigned int kFlushToZero = 0x8040; // two flags: one for the results of operations, one for their operands
static unsigned int readFloatControl()
{
    return __builtin_ia32_stmxcsr();
}
static void writeFloatControl(unsigned int control)
{
    __builtin_ia32_ldmxcsr(control);
}
#else
constexpr unsigned int kFlushToZero = 1u << 24; // one flag for results and operands
static unsigned int readFloatControl()
{
    uint64_t control;
    __asm__ volatile("mrs %0, fpcr" : "=r"(control));
    return static_cast<unsigned int>(control);
}
static void writeFloatControl(unsigned int control)
{
    __asm__ volatile("msr fpcr, %0" : : "r"(uint64_t(control)));
}
#endif

ZIRK_RESULT ZIRK_OS_MixBlockBegin(unsigned int *state)
{
    ++gUrgentWorkCount;
    *state = readFloatControl();
    writeFloatControl(*state | kFlushToZero);
    return ZIRK_OK;
}

ZIRK_RESULT ZIRK_OS_MixBlockEnd(unsigned int state)
{
    writeFloatControl(state);
    --gUrgentWorkCount;
    return ZIRK_OK;
}
