// A low-frequency oscillator (LFO). Its rate is set in hertz, or in beats of the event's timeline.
#pragma once
#include "playback/modulator.h"

class LFOModulatorInstance final : public ModulatorInstance
{
public:
    using ModulatorInstance::ModulatorInstance;

    ZIRK_RESULT start() override;
    bool isActive() const override { return mIsRunning; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;

private:
    ZIRK_RESULT createProperties() override;
    ZIRK_RESULT basicUpdate() override;
    ZIRK_RESULT refresh(); // calculates mValue for mPhase; called when mPhase or a property has changed
    double cyclesPerSecond() const;
    float phaseInRadians() const; // mPhase, converted
    float sampleNoise();          // returns the value of a noise waveform at mPhase
    bool isTempoSynced() const { return lfoModel().mLFOFlags & LFOModulatorModel::TempoSync; }
    const LFOModulatorModel &lfoModel() const { return modulatorAs<LFOModulatorModel>(mModel); }

    float mRate = 0;         // Hz; if isTempoSynced(), the length of a cycle in beats
    float mDepth = 0;        // distance between the lowest and the highest value
    float mInitialPhase = 0; // degrees
    float mOffset = 0;       // shifts all values up, in percent of half of mDepth
    bool mIsRunning = false;
    double mLastUpdateTime = 0; // elapsedTime() in the last update
    double mPhase = 0;          // in cycles, 0 to 1. A float would lose the small steps of a cycle that takes hours
    double mHalfCycle = 0;      // number of the half cycle for which mPreviousNoise was chosen, 0 or 1
    float mPreviousNoise = 0, mNextNoise = 0; // the random values of this half cycle and of the next one, -1 to 1
};

// Returns the value of a waveform at `phase` (radians), from -1 to 1. `shape` is an LFOModulatorModel::Shape. Returns 0
// for noise and for unknown shapes.
float sampleLFO(uint32_t shape, float phase);
