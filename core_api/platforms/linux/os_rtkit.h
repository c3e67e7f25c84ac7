// Priority for accounts that may not raise it themselves: desktops have a service, rtkit, that does it for them.
#pragma once
#include <sys/types.h>

// Asks for a nice value for a thread of this process. False without the service, when it refuses, or when it has not
// answered within a moment.
bool askForNice(pid_t thread, int nice);
