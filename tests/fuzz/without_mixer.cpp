// The fuzzers are built without the mixer. These stand for the functions that choose its kernels when the library is
// loaded.
#include "runtime/startup.h"

void selectMixKernels() {}
void selectResampleKernels() {}
