#include "runtime/debug.h"
#include "zirk_result.h"

const char *resultMessage(ZIRK_RESULT result)
{
    return ZIRK_ResultMessage(result);
}
