// Parses the arguments of a command that ZIRK_FormatArg has written into a line of text. Each function reads the field
// at the cursor and moves the cursor to the next field. To end the text of a field, the parser writes a zero into the
// line itself. The functions return ZIRK_ERR_FORMAT if no field is left, or if the field has another type. The host's
// locale has no influence.
#pragma once
#include "zirk_quorin_common.h"

constexpr int kMaxLineLength = 511; // characters in a line of a capture: older versions can't read longer lines

// Reads up to the next comma or the end of the line. Text in braces or quotes counts as one field; the outer braces are
// removed, the quotes stay.
ZIRK_RESULT ZIRK_ParseNextField(char *&cursor, char *&field);

// Reads a text that may contain commas, quotes and braces. The text is the rest of the line, except for the last
// `fieldsAfter` fields. Spaces before the text are skipped, and those after it are kept.
ZIRK_RESULT ZIRK_ParseTextField(char *&cursor, int fieldsAfter, char *&field);

ZIRK_RESULT ZIRK_ParseArg(char *&cursor, int32_t &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, uint32_t &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, uint64_t &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, float &value); // 0 for an empty field
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, bool &value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, const void *&value);
ZIRK_RESULT ZIRK_ParseArg(char *&cursor, ZIRK_GUID &value);
