// Formats text with numbers, in the same way for every locale.
#include "runtime/os.h"

#include <clocale>
#include <cstdio>
#include <locale.h>

int ZIRK_OS_Format(char *buffer, size_t size, const char *format, va_list arguments)
{
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr); // the C library's own: nothing to free
    const locale_t hosts = uselocale(plain);
    const int length = vsnprintf(buffer, size, format, arguments);
    uselocale(hosts);
    return length;
}
