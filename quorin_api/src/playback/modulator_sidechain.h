// Modulators that react to the level or the spectrum of a sidechain, for example to lower the music while somebody
// speaks. The sidechain's model lists its modulators. The modulators search for their sidechain in each update pass,
// because sidechains are created and destroyed while modulators play.
#pragma once
#include "playback/modulator.h"

class EffectInstance;

// An envelope follower: converts a measurement, such as a level, into a value between two limits. Attack and release
// smooth this value.
class LevelFollower : public ModulatorInstance
{
public:
    using ModulatorInstance::ModulatorInstance;

    ZIRK_RESULT start() override;
    bool isActive() const override { return mIsRunning; }
    bool followsSideChain() const override { return true; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;

protected:
    // Measures the signal. Sets `position` to 0 if the result is at the model's minimum, and to 1 if it is at the
    // maximum. Before the call, `position` contains the present position; it doesn't change if there is no signal to
    // measure.
    virtual ZIRK_RESULT measure(float &position) = 0;
    // A list with all sidechains that the modulator could follow, see PlayingEvent::sideChainEffects.
    const DynamicArray<EffectInstance *> &allSideChains() const;

private:
    ZIRK_RESULT createProperties() override { return resetAmount(); }
    ZIRK_RESULT basicUpdate() override { return refresh(); }
    // Whether a sidechain and the object that the follower changes are both silent for a while: their event is virtual
    // or paused, or their buses are paused.
    bool isInterrupted() const;
    ZIRK_RESULT refresh(); // measures the signal, if time has passed, and calculates mValue
    void moveTowards(float target, float milliseconds);
    virtual float attackTime() const = 0;  // ms; time in which the position rises from 0 to its target
    virtual float releaseTime() const = 0; // ms; time in which the position falls to its target

    bool mIsRunning = false;
    bool mIsInterrupted = false;        // the result of isInterrupted() in the last pass
    float mValueAt0 = 0, mValueAt1 = 0; // the modulator's value at position 0 and at position 1
    float mPosition = 0;                // 0 to 1, after smoothing
    float mReleaseStartPosition = 0;    // mPosition when the release began
};

// Follows the level of all sidechains whose models list this modulator.
class SideChainModulatorInstance final : public LevelFollower
{
public:
    using LevelFollower::LevelFollower;

private:
    ZIRK_RESULT measure(float &position) override;
    float attackTime() const override { return levelModel().mAttackTime; }
    float releaseTime() const override { return levelModel().mReleaseTime; }
    const SideChainModulatorModel &levelModel() const { return modulatorAs<SideChainModulatorModel>(mModel); }
};

// Follows the level or the centre of gravity (centroid) of a band of the spectrum.
class SpectralSideChainModulatorInstance final : public LevelFollower
{
public:
    using LevelFollower::LevelFollower;

private:
    ZIRK_RESULT measure(float &position) override;
    ZIRK_RESULT measureLevel(float &decibels);
    ZIRK_RESULT measureCentroid(float &hertz); // doesn't change `hertz` if all sidechains are silent
    float attackTime() const override { return spectrumModel().mAttackTime; }
    float releaseTime() const override { return spectrumModel().mReleaseTime; }
    const SpectralSideChainModulatorModel &spectrumModel() const
    {
        return modulatorAs<SpectralSideChainModulatorModel>(mModel);
    }
};
