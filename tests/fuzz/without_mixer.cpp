// The fuzzers are built without the mixer. These empty functions replace the ones that choose the mixer's kernels when
// the library is loaded.
#include "runtime/startup.h"

void selectMixKernels() {}
void selectResampleKernels() {}
