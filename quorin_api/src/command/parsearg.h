// Arguments of commands read back from the text that ZIRK_FormatArg makes of them. A line is a writable text with a
// terminator; each reader takes the next field and leaves the cursor behind it. ZIRK_ERR_FORMAT when there is none, or
// when it is something else. The text doesn't depend on the host's locale.
#pragma once
#include "zirk_quorin_common.h"

constexpr int kMaxLineLength = 511; // of a capture. Older versions don't read longer ones either

// Up to the next comma, or the line's end. What stands in braces is one field, which comes without its outer braces, as
// is what stands in quotes, which stay.
ZIRK_RESULT ZIRK_ParseNextField(char *&cursor, char *&field);

// All that stands before the last fields of the line, whatever it is.
ZIRK_RESULT ZIRK_ParseTextField(char *&cursor, int fieldsBehind, char *&field);

ZIRK_RESULT ZIRK_ParseArg(char *&cursor, int32_t &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, uint32_t &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, uint64_t &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, float &value); // an empty field is 0
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, bool &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, const void *&value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, ZIRK_GUID &value);
