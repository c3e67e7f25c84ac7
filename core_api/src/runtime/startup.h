// Functions of other folders that run when the library is loaded or when its last system is released. They are declared
// here, so that this folder includes no headers of those that build on it.
#pragma once
#include "zirk_common.h"

// Choose the scalar or vector code that suits the processor.
void selectMixKernels();
void selectResampleKernels();

// Ends the threads that open sounds in the background, and those that read files.
ZIRK_RESULT shutDownAsyncThreads();
ZIRK_RESULT shutDownFileThreads();
