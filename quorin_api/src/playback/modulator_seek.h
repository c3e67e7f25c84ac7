// Lets a property move to a new value at a limited speed.
#pragma once
#include "playback/modulator.h"

class SeekModulatorInstance final : public ModulatorInstance
{
public:
    using ModulatorInstance::ModulatorInstance;

    ZIRK_RESULT start() override { return ZIRK_OK; }
    bool isActive() const override { return false; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;
    void reset() override;
    void prepare() override;
    ZIRK_RESULT update(ModulationAccumulator &accumulator) override;
    bool isStillActive(float current) override { return mLastUpdate == kNever || mValue != current; }

private:
    static constexpr double kNever = -1;

    ZIRK_RESULT createProperties() override;
    ZIRK_RESULT basicUpdate() override { return ZIRK_OK; }
    ZIRK_RESULT moveTowards(float target);

    float mUpSpeed = 0, mDownSpeed = 0; // per second; 0: at once
    double mLastUpdate = kNever;
    // Present position, in the units of the mapping's input. KeptOnLiveUpdate apart from the value, because the value
    // may be too coarse for the small step of one pass.
    double mPosition = 0;
    bool mIsSeeking = false;
};
