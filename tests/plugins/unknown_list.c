/* A list without a plugin that the engine knows. */
#include "zirk_common.h"

const ZIRK_PLUGINLIST *ZIRKGetPluginDescriptionList(void)
{
    static int something;
    static const ZIRK_PLUGINLIST list[] = {{(ZIRK_PLUGINTYPE)7, &something}, {ZIRK_PLUGINTYPE_MAX, 0}};
    return list;
}
