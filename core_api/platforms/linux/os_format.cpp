// vsnprintf with the same number format in every locale.
#include "runtime/os.h"

#include <clocale>
#include <cstdio>
#include <locale.h>

int ZIRK_OS_Format(char *buffer, size_t size, const char *format, va_list arguments)
{
    // This object belongs to the C library, and must not be freed.
    static const locale_t cLocale = newlocale(LC_ALL_MASK, "C", nullptr);
    const locale_t hostLocale = uselocale(cLocale);
    const int length = vsnprintf(buffer, size, format, arguments);
    uselocale(hostLocale);
    return length;
}
