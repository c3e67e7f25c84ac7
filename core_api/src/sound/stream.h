// A sound that is decoded while it plays. It owns a small ring of samples, which a voice plays and the stream thread
// keeps filled; here is what fills it, follows the loop and finds the end.
#pragma once
#include "sound/sample.h"

class Stream final : public SoundI
{
public:
    bool isStream() const override { return true; }
    ZIRK_RESULT release(bool freeObject) override;
    ZIRK_RESULT setMode(uint32_t mode) override;
    ZIRK_RESULT setLoopCount(int count) override;

    // Decodes into the ring, in samples; what the stream no longer has becomes silence.
    ZIRK_RESULT fill(uint32_t offset, uint32_t samples, uint32_t *filled);
    // Fills the whole ring from the current position.
    ZIRK_RESULT flush();
    ZIRK_RESULT setPosition(uint32_t position, ZIRK_TIMEUNIT unit);
    // Where the last fill began.
    ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit);

    // The subsound stream shares these with its parent, which owns them.
    Sample *mRing = nullptr;
    StreamVoice *mVoice = nullptr;

    uint32_t mBlockLength = 0;      // samples that one refill decodes
    uint32_t mInitialPosition = 0;  // where each play starts
    uint32_t mPosition = 0;         // of the codec, in samples
    uint32_t mPreviousPosition = 0; // before the last fill
    int mLoopsLeft = -1;
};
