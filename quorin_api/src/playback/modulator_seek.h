// When a property gets a new value, the property doesn't jump: this modulator moves it to the new value with a limited
// speed.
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
    void addValue(ModulationAccumulator &) const override {} // `accumulator` already contains the target
    // `target`: the property's value without this modulator.
    bool isStillActive(float target) override { return mLastUpdateTime == kNever || mValue != target; }

private:
    static constexpr double kNever = -1; // for mLastUpdateTime: the property takes its next value immediately

    ZIRK_RESULT createProperties() override;
    ZIRK_RESULT basicUpdate() override { return ZIRK_OK; }
    // Changes mValue by as much as the speed allows for the time since the last update pass.
    ZIRK_RESULT moveTowards(float target);

    // Largest change per second, for rising and for falling values. If the property has a mapping, in lengths of its
    // slider: with 0.5, a move from one end to the other takes two seconds. 0: no limit.
    float mUpSpeed = 0, mDownSpeed = 0;
    double mLastUpdateTime = kNever; // elapsedTime() in the last update, or kNever
    // The present position on the slider scale of the property's mapping (see MappingModel), as a double. mValue alone
    // could be too coarse for the small step of one update pass, and would never move.
    double mPosition = 0;
    bool mIsSeeking = false; // mValue hasn't reached its target yet. mPosition is only valid while this is true
};
