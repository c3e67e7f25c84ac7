// For how long sound that goes round in a unit is heard after its end: until it has fallen to -100 dB. The settings
// that say how fast it falls may change on the way.
#pragma once
#include <cstdint>

class FadingTail
{
public:
    // The mixer, before each block. After `delay` frames the sound falls by so many decibels in each.
    bool isHeard(bool inputsIdle, uint32_t frames, float levelDb, double fallDb, double delay)
    {
        if (!inputsIdle)
            mFallen = -delay * fallDb;
        const bool heard = mFallen < levelDb + 100;
        mFallen += frames * fallDb;
        return heard;
    }
    void end() { mFallen = kLongAgo; }

private:
    static constexpr double kLongAgo = 1e9;

    double mFallen = kLongAgo; // decibels
};
