// Names that lead over the network.
#pragma once

// http, https and mms, with slashes of either kind.
bool isURL(const char *name);
// Writes the name with "***" in place of a user and password, for everything that is shown or logged.
void maskCredentials(const char *name, char *masked, int size);
