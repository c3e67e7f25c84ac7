// The rooms of the mixer are not built for the programs here; the library chooses its kernels when it is loaded.
#include "runtime/startup.h"

void selectMixKernels() {}
void selectResampleKernels() {}
