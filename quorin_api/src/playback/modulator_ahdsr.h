// An envelope with attack, hold, decay, sustain and release (AHDSR). The envelope stays at the sustain level until its
// owner, an event or an instrument, stops.
#pragma once
#include "playback/modulator.h"

class AHDSRModulatorInstance final : public ModulatorInstance
{
public:
    using ModulatorInstance::ModulatorInstance;

    ZIRK_RESULT start() override;
    ZIRK_RESULT stop() override;
    void cancelStop() override;
    bool hasRelease() const override { return mDurations[Release] != kNoRelease; }
    bool isFinished() const override { return mState == State::Idle; }
    bool isActive() const override { return mState != State::Idle; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;

private:
    enum Level // index in mLevels
    {
        Initial,
        Peak,
        Sustain,
        Final
    };
    static constexpr uint32_t kLevelCount = 4;
    enum Time // index in mDurations
    {
        Attack,
        Hold,
        Decay,
        Release
    };
    static constexpr uint32_t kTimeCount = 4;
    enum class State : uint8_t
    {
        Idle, // before the start, and after the end of the release
        Active,
        Releasing // stopped; the release begins when the manager's isStopReached() is true
    };
    static constexpr float kNoRelease = -1; // mDurations[Release] of an envelope that has no release
    // The part of the envelope that plays now. If a curve or modulator changes the segment's duration while the segment
    // plays, the segment still ends as planned.
    struct Segment
    {
        enum Kind : uint8_t
        {
            // Attack, Hold and Decay have the same numbers as in `Time`: they are indices in mDurations, too.
            Attack,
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
    // Calculates the envelope's level at mElapsed. Called when mElapsed or a property has changed.
    ZIRK_RESULT refresh();
    // Returns the level at `time`, without a release. If `segment` ends before `time`, it is replaced by the segment
    // that plays at `time`.
    float levelAt(double time, Segment &segment) const;
    const AHDSRModulatorModel &envelopeModel() const { return modulatorAs<AHDSRModulatorModel>(mModel); }

    float mLevels[kLevelCount] = {};   // on the slider scale of the property's mapping, like mValue
    float mDurations[kTimeCount] = {}; // seconds
    State mState = State::Idle;
    Segment mSegment;
    float mReleaseStartLevel = 0; // level of the envelope when its release began
    double mStartTime = 0;        // elapsedTime() when the envelope started
    double mElapsed = 0;          // seconds from the start of the envelope to its last update
};
