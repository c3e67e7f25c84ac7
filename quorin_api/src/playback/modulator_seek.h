// When a property gets a new value, this modulator moves it there at a limited speed instead of letting it jump.
#pragma once
#include "playback/modulator.h"

class SeekModulatorInstance final : public ModulatorInstance
{
public:
    using ModulatorInstance::ModulatorInstance;

    ZIRK_RESULT start() override { return ZIRK_OK; }
    bool isActive() const override { return false; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;
    void reset() override;
    void prepare() override;
    ZIRK_RESULT update(ModulationAccumulator &accumulator) override;
    bool isStillActive(float target) override { return mLastUpdateTime == kNever || mValue != target; }

private:
    static constexpr double kNever = -1; // for mLastUpdateTime: the next value is taken immediately

    ZIRK_RESULT createProperties() override;
    ZIRK_RESULT basicUpdate() override { return ZIRK_OK; }
    ZIRK_RESULT moveTowards(float target);

    // Largest change per second (with a mapping, 1 is the length of its slider scale); 0: no limit.
    float mUpSpeed = 0, mDownSpeed = 0;
    double mLastUpdateTime = kNever;
    // The present position on the slider scale of the property's mapping (see MappingModel), as a double. mValue alone
    // could be too coarse for the small step of one update pass, and would never move.
    double mPosition = 0;
    bool mIsSeeking = false; // the value hasn't reached its target yet, so mPosition is valid
};
