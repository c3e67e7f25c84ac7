// An envelope: attack, hold, decay, sustain until the owner stops, release.
#pragma once
#include "playback/modulator.h"

class AHDSRModulatorInstance final : public ModulatorInstance
{
public:
    using ModulatorInstance::ModulatorInstance;

    ZIRK_RESULT start() override;
    ZIRK_RESULT stop() override;
    void cancelStop() override;
    bool hasRelease() const override { return mTimes[Release] != kNoRelease; }
    bool isFinished() const override { return mState == State::Idle; }
    bool isActive() const override { return mState != State::Idle; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime time, float value) override;

private:
    enum Level
    {
        Initial,
        Peak,
        Sustain,
        Final
    };
    static constexpr uint32_t kLevels = 4;
    enum Time
    {
        Attack,
        Hold,
        Decay,
        Release
    };
    static constexpr uint32_t kTimes = 4;
    enum class State : uint8_t
    {
        Idle,
        Active,
        Releasing
    };
    static constexpr float kNoRelease = -1;
    // The segment that plays now. It keeps its start and its duration, even if the times change meanwhile.
    struct Segment
    {
        enum Kind : uint8_t
        {
            Attack, // these three in the order of the times
            Hold,
            Decay,
            Sustain,
            Release
        };
        Kind kind = Attack;
        double start = 0;   // seconds since the envelope began
        float duration = 0; // seconds
    };

    ZIRK_RESULT createProperties() override;
    ZIRK_RESULT basicUpdate() override;
    ZIRK_RESULT refresh();
    // Returns the level at that time, and moves `segment` on to the segment that plays then.
    float levelAt(double time, Segment &segment) const;
    const AHDSRModulatorModel &shape() const { return modulatorAs<AHDSRModulatorModel>(mModel); }

    float mLevels[kLevels] = {};
    float mTimes[kTimes] = {}; // seconds
    State mState = State::Idle;
    Segment mSegment;
    float mReleaseStartLevel = 0;
    double mOrigin = 0; // time of the owner at which the envelope started
    double mTime = 0;   // since the envelope started
};
