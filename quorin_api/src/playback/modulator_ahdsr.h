// An envelope with attack, hold, decay, sustain and release (AHDSR). It stays at the sustain level until its owner, an
// event or an instrument, stops.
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
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;

private:
    enum Level
    {
        Initial,
        Peak,
        Sustain,
        Final
    };
    static constexpr uint32_t kLevelCount = 4;
    enum Time
    {
        Attack,
        Hold,
        Decay,
        Release
    };
    static constexpr uint32_t kTimeCount = 4;
    enum class State : uint8_t
    {
        Idle,
        Active,
        Releasing
    };
    static constexpr float kNoRelease = -1;
    // The part of the envelope that plays now. If one of the times is automated and changes now, this segment still
    // ends as planned.
    struct Segment
    {
        enum Kind : uint8_t
        {
            Attack, // the first three in the order of `Time`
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
    ZIRK_RESULT basicUpdate() override; // calculates the envelope's level for the present time
    ZIRK_RESULT refresh();              // like basicUpdate, but for the time of the last update
    // Returns the level at `time`. If `segment` has ended by then, sets it to the one that plays at `time`.
    float levelAt(double time, Segment &segment) const;
    const AHDSRModulatorModel &envelopeModel() const { return modulatorAs<AHDSRModulatorModel>(mModel); }

    float mLevels[kLevelCount] = {};
    float mTimes[kTimeCount] = {}; // seconds
    State mState = State::Idle;
    Segment mSegment;
    float mReleaseStartLevel = 0;
    double mOrigin = 0; // elapsedTime() when the envelope started
    double mTime = 0;   // seconds since the envelope started
};
