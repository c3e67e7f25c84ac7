// Functions of other folders that run when the library is loaded or when the last system is released. They are declared
// here, because this folder must not include headers of the folders that depend on it.
#pragma once
#include "zirk_common.h"

// These two choose the fastest code that the processor supports.
void selectMixKernels();
void selectResampleKernels();

// These two end the threads that open sounds in the background and the threads that read files.
ZIRK_RESULT shutDownAsyncThreads();
ZIRK_RESULT shutDownFileThreads();
