#include "system/api/call.h"

#include "runtime/strings.h"

void callErrorCallback(ZIRK_RESULT result, const CallSite &site, const ExportedClass &exported,
                       const ArgumentText &arguments)
{
    char method[64];
    ZIRK_snprintf(method, sizeof method, "%s::%s", exported.name, site.method);
    invokeErrorCallback(result, exported.type, const_cast<void *>(site.handle), method, arguments.text());
}
