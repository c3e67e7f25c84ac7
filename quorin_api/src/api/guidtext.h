// "{01234567-89ab-cdef-0123-456789abcdef}" as an ID. ZIRK_ERR_BAD_ARGUMENT, and an ID of zeros, for any other text.
#pragma once
#include "zirk_common.h"

ZIRK_RESULT parseGUID(const char *text, ZIRK_GUID *id);
