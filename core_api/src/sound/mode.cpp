#include "sound/mode.h"

uint32_t mergeMode(uint32_t oldMode, uint32_t newMode)
{
    // The bits of one row exclude each other. If `newMode` has some of them, the first one replaces the whole row in
    // `oldMode`.
    static constexpr uint32_t exclusiveBits[][5] = {{ZIRK_LOOP_OFF, ZIRK_LOOP_NORMAL, ZIRK_LOOP_BIDIRECTIONAL},
                                                    {ZIRK_2D, ZIRK_3D},
                                                    {ZIRK_3D_HEADRELATIVE, ZIRK_3D_WORLDRELATIVE},
                                                    {ZIRK_3D_ROLLOFF_INVERSE, ZIRK_3D_ROLLOFF_LINEAR,
                                                     ZIRK_3D_ROLLOFF_LINEARSQUARE, ZIRK_3D_ROLLOFF_INVERSETAPERED,
                                                     ZIRK_3D_ROLLOFF_CUSTOM}};
    for (const auto &row : exclusiveBits)
    {
        uint32_t newBit = 0;
        uint32_t allBits = 0;
        for (const uint32_t bit : row)
        {
            allBits |= bit;
            if (!newBit)
                newBit = newMode & bit;
        }
        if (newBit)
            oldMode = (oldMode & ~allBits) | newBit;
    }
    // These two bits are always copied from `newMode`, set or not. The second one has no name in the public headers,
    // and no effect: it is only stored for getMode.
    constexpr uint32_t copiedBits = ZIRK_3D_IGNOREGEOMETRY | 0x80000000;
    return (oldMode & ~copiedBits) | (newMode & copiedBits);
}
