// A random number that is chosen when the owner starts, and kept until the owner starts again.
#pragma once
#include "playback/modulator.h"

class RandomModulatorInstance final : public ModulatorInstance
{
public:
    using ModulatorInstance::ModulatorInstance;

    ZIRK_RESULT start() override;
    bool isActive() const override { return false; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;

private:
    ZIRK_RESULT createProperties() override { return deliverAmount(); }
    ZIRK_RESULT basicUpdate() override { return ZIRK_OK; }
    ZIRK_RESULT refresh();

    float mLow = 0, mHigh = 0;
    float mRandomValue = 0; // 0 to 1
    bool mHasStarted = false;
};
