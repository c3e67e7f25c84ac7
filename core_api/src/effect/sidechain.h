// The parameter that switches on the sidechain of a dynamics unit: the unit then measures the level of the sidechain
// instead of its input. Hosts may set and read the parameter while the mixer uses it.
#pragma once
#include "runtime/debug.h"
#include "runtime/relaxed.h"
#include "runtime/strings.h"
#include "zirk_dsp.h"

#include <cstring>

class SidechainSwitch
{
public:
    // The unit's setData() and getData() call these two functions.
    ZIRK_RESULT set(const void *data, uint32_t length)
    {
        ZIRK_REQUIRE(data && length >= sizeof(int), ZIRK_ERR_BAD_ARGUMENT);
        int enable;
        std::memcpy(&enable, data, sizeof enable);
        mEnabled = enable;
        return ZIRK_OK;
    }
    ZIRK_RESULT get(void **data, uint32_t *length, char *text)
    {
        *data = &mEnabled;
        *length = sizeof mEnabled;
        if (text)
            ZIRK_strcpy_safe(text, mEnabled ? "true" : "false", ZIRK_DSP_VALUESTR_LENGTH);
        return ZIRK_OK;
    }
    bool isOn() const { return mEnabled; }

private:
    Relaxed<int> mEnabled;
    static_assert(sizeof mEnabled == sizeof(ZIRK_DSP_PARAMETER_SIDECHAIN)); // hosts read mEnabled as this struct
};
