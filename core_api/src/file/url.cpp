#include "file/url.h"
#include "runtime/strings.h"

#include <algorithm>
#include <cstring>

bool isURL(const char *name)
{
    for (const char *scheme : {"http://", "http:\\\\", "https://", "https:\\\\", "mms://", "mms:\\\\"})
        if (ZIRK_strnicmp(name, scheme, int(std::strlen(scheme))) == 0)
            return true;
    return false;
}

void maskCredentials(const char *name, char *masked, int size)
{
    ZIRK_strcpy_safe(masked, name, size);
    if (!isURL(name))
        return;
    const char *const host = std::strchr(name, ':') + 3;
    const char *const path = host + std::strcspn(host, "/\\?#");
    const char *at = nullptr;
    for (const char *c = host; c < path; ++c)
        if (*c == '@')
            at = c;
    if (at)
        ZIRK_snprintf(masked, size, "%.*s***%s", int(host - name), name, at);
}
