// String functions. Except for the UTF-16 functions at the end, text is UTF-8, and results always have a terminator.
// `size` is the size of the destination in bytes, with the terminator. Text that is too long is cut. Only the printf
// functions may cut it inside a character.
#pragma once
#include "zirk_common.h"

#include <cstdarg>

char *ZIRK_strcpy_safe(char *destination, const char *source, int size);
char *ZIRK_strcat_safe(char *destination, const char *source, int size);
bool ZIRK_validate_utf8(const char *string);
// Copies a file name or URL for logs and reports, without passwords: "http://user:password@host/song" becomes
// "http://***@host/song".
char *ZIRK_hideCredentials(char *destination, const char *name, int size);
// Converts Latin-1 text to UTF-8.
char *ZIRK_strfromlatin1(char *destination, int size, const char *source);

// These two functions return the number of bytes written without the terminator, or `size` when the text was cut.
int ZIRK_snprintf(char *buffer, int size, const char *format, ...) __attribute__((format(printf, 3, 4)));
int ZIRK_vsnprintf(char *buffer, int size, const char *format, va_list arguments);

uint32_t ZIRK_strlen(const char *string);
// Work like the C functions strcmp() and strncmp(), but compare bytes as signed numbers. `n` is the maximum number of
// bytes.
int ZIRK_strcmp(const char *a, const char *b);
int ZIRK_strncmp(const char *a, const char *b, int n);
int ZIRK_stricmp(const char *a, const char *b); // ignores the case of ASCII letters
int ZIRK_strnicmp(const char *a, const char *b, int n);
// Return the address of the first or the last `character` in a string, or null. Unlike the C functions, they never find
// the terminator.
const char *ZIRK_strchr(const char *string, char character);
const char *ZIRK_strrchr(const char *string, char character);
const char *ZIRK_strstr(const char *haystack, const char *needle);
char *ZIRK_strupr(char *string);
char ZIRK_tolower(char character);
// Reads a hexadecimal number without a prefix. Other characters count as the digit 0.
uint32_t ZIRK_hextoi(const char *string);
// Returns the address of the first character that isn't a space, a tab or a line feed.
const char *ZIRK_skipWhitespace(const char *string);
char *ZIRK_strdup(const char *string); // from the global memory pool; null when there is no memory

// For UTF-16 text.
uint16_t *ZIRK_strdupW(const uint16_t *string);
// `n` is the size of the destination in 16-bit units. Text that is too long is cut, and then has no terminator.
void ZIRK_strncpyW(uint16_t *destination, const uint16_t *source, int n);
// Converts UTF-16 text to 8-bit characters in the same buffer. Only correct for ASCII.
void ZIRK_narrowInPlace(void *buffer);

// Calculates a GUID from a UTF-16 name. The same name always gives the same GUID: a 128-bit FNV-1a hash. The name ends
// before the first 16-bit unit whose lower byte is 0.
void ZIRK_GUID_FROM_NAME(const void *name, ZIRK_GUID *guid);
