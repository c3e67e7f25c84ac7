// An oscillator, in hertz or in beats of the event's timeline.
#pragma once
#include "playback/modulator.h"

class LFOModulatorInstance final : public ModulatorInstance
{
public:
    using ModulatorInstance::ModulatorInstance;

    ZIRK_RESULT start() override;
    bool isActive() const override { return mIsRunning; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;

private:
    ZIRK_RESULT createProperties() override;
    ZIRK_RESULT basicUpdate() override;
    ZIRK_RESULT refresh();
    double cyclesPerSecond() const;
    float phase() const; // in radians
    float sampleNoise();
    bool isTempoSynced() const { return oscillator().mLFOFlags & LFOModulatorModel::TempoSync; }
    const LFOModulatorModel &oscillator() const { return modulatorAs<LFOModulatorModel>(mModel); }

    float mRate = 0;
    float mDepth = 0;
    float mInitialPhase = 0; // degrees
    float mDirection = 0;    // percent
    bool mIsRunning = false;
    double mLastTime = 0;
    double mPhase = 0; // in cycles, below 1; a float would lose the small steps of a wave that takes hours
    double mHalfCycle = 0;
    float mPreviousNoise = 0, mNextNoise = 0;
};

// -1 to 1, for the shapes that repeat. `phase` in radians.
float sampleLFO(uint32_t shape, float phase);
