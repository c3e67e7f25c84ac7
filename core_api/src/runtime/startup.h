// What later rooms do when the library is loaded and when its last system goes. Each room defines its own.
#pragma once
#include "zirk_common.h"

// Picks the plain or the four-lane kernels.
void selectMixKernels();
void selectResampleKernels();

// Ends the threads that open sounds in the background, and those that read files.
ZIRK_RESULT shutDownAsyncThreads();
ZIRK_RESULT shutDownFileThreads();
