// Adds a random value to a property. When the owner, an event or an instrument, starts, this modulator chooses a random
// position in the range that the property Amount sets. The position stays the same until the next start, but the range
// follows the curves of Amount.
#pragma once
#include "playback/modulator.h"

class RandomModulatorInstance final : public ModulatorInstance
{
public:
    using ModulatorInstance::ModulatorInstance;

    ZIRK_RESULT start() override;
    bool isActive() const override { return false; } // the value doesn't change by itself while the owner plays
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;

private:
    ZIRK_RESULT createProperties() override { return resetAmount(); }
    ZIRK_RESULT basicUpdate() override { return ZIRK_OK; }
    ZIRK_RESULT refresh(); // calculates mValue from the range and mPositionInRange

    float mLow = 0, mHigh = 0;  // the range of the random value
    float mPositionInRange = 0; // chosen at random by start(); 0: mLow, 1: mHigh
    bool mHasStarted = false;
};
