// Raises thread priorities through the system service rtkit, for users who have no right to do it directly.
#pragma once
#include <sys/types.h>

// Asks the service to set the nice value of a thread of this process. Returns false when the service doesn't exist,
// refuses, or doesn't answer in time.
bool requestNice(pid_t thread, int nice);
