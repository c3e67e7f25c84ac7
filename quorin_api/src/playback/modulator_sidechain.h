// Modulators that follow the level or the spectrum of side chains. The model of a side chain lists its modulators. The
// modulators search for their side chain in each pass, because the effects of the event or the mixer come and go.
#pragma once
#include "playback/modulator.h"

class EffectInstance;

// Moves between two outputs, as fast as attack and release allow.
class LevelFollower : public ModulatorInstance
{
public:
    using ModulatorInstance::ModulatorInstance;

    ZIRK_RESULT start() override;
    bool isActive() const override { return mIsRunning; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;

protected:
    // Measures the signal: 0 at the model's minimum, 1 at its maximum. On entry, `position` holds the present output,
    // which is kept where there is nothing to measure.
    virtual ZIRK_RESULT measure(float &position) = 0;
    const DynamicArray<EffectInstance *> &effects() const;

private:
    ZIRK_RESULT createProperties() override { return deliverAmount(); }
    ZIRK_RESULT basicUpdate() override { return refresh(); }
    ZIRK_RESULT refresh();
    void moveTowards(float target, float milliseconds);
    virtual float attackTime() const = 0; // ms; time from the minimum to the target
    virtual float releaseTime() const = 0;

    bool mIsRunning = false;
    float mBase = 0, mTarget = 0; // outputs at 0 and 1
    float mPosition = 0;
    float mReleaseStart = 0; // the position at which the release began
};

class SideChainModulatorInstance final : public LevelFollower
{
public:
    using LevelFollower::LevelFollower;

private:
    ZIRK_RESULT measure(float &position) override;
    float attackTime() const override { return follower().mAttackTime; }
    float releaseTime() const override { return follower().mReleaseTime; }
    const SideChainModulatorModel &follower() const { return modulatorAs<SideChainModulatorModel>(mModel); }
};

class SpectralSideChainModulatorInstance final : public LevelFollower
{
public:
    using LevelFollower::LevelFollower;

private:
    ZIRK_RESULT measure(float &position) override;
    ZIRK_RESULT measureLevel(float &decibels);
    ZIRK_RESULT measureCentroid(float &hertz); // unchanged when all is silent
    float attackTime() const override { return analyser().mAttackTime; }
    float releaseTime() const override { return analyser().mReleaseTime; }
    const SpectralSideChainModulatorModel &analyser() const
    {
        return modulatorAs<SpectralSideChainModulatorModel>(mModel);
    }
};
