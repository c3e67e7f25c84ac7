// An ID as the log shows it:
//
//     ZIRK_LOG(..., "Event %s has ended\n", IDText(event.mID).text);
#pragma once
#include "runtime/formatarg.h"

struct IDText
{
    explicit IDText(const ZIRK_GUID &id) { ZIRK_FormatArg(text, sizeof(text), id); }
    char text[39];
};
