// Parses an ID such as "{01234567-89ab-cdef-0123-456789abcdef}". Any other text gives ZIRK_ERR_BAD_ARGUMENT and an ID
// of zeros.
#pragma once
#include "zirk_common.h"

ZIRK_RESULT parseGUID(const char *text, ZIRK_GUID *id);
