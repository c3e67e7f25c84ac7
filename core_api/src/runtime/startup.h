// What the folders above this one do when the library is loaded and when its last system is released. Each of them
// defines its own functions.
#pragma once
#include "zirk_common.h"

// Choose the scalar or vector code that suits the processor.
void selectMixKernels();
void selectResampleKernels();

// Ends the threads that open sounds in the background, and those that read files.
ZIRK_RESULT shutDownAsyncThreads();
ZIRK_RESULT shutDownFileThreads();
