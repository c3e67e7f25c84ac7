// Plays a sample or a stream's ring buffer straight from memory, without a copy. The voices of uncompressed sounds use
// these units.
#pragma once
#include "dsp/dsp_source.h"

class DSPWaveTable : public DSPSource
{
public:
    static const DSPRegistration *getDescription();

    ZIRK_RESULT setPositionInternal(uint64_t position) override;
    ZIRK_RESULT setSound(SoundData *sound) override;

protected:
    // Plays the next `frames` frames. If `out` is null, only advances the play position.
    ZIRK_RESULT perform(float *out, uint32_t frames);

private:
    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation);
    // Tells the mixer the format of the output, and whether the unit is silent in this block.
    ZIRK_RESULT query(uint32_t length, ZIRK_DSP_BUFFER_ARRAY *out);

    void resetForSeek(); // resets the last three fields
    struct SoundLimits;
    SoundLimits findLimits(int64_t position, int64_t lastFrameRepeatLength) const;
    uint32_t playSegment(float *out, uint32_t frames, int64_t *position, uint64_t step,
                         const SoundLimits &limits) const;
    int64_t loopBack(const SoundLimits &limits, int64_t position);
    uint32_t play(float *out, uint32_t frames, int64_t *position, uint64_t step);
    uint64_t outputFramesInRing(uint64_t step) const;
    void muteUnderrun(float *out, uint32_t frames, uint32_t framesWithData);

    // --- A seek resets the following three fields.
    // Playback has looped: interpolation at the start of the loop then reads frames from its end.
    bool mHasLooped = false;
    bool mHadUnderrun = false; // underrun: the stream's ring did not have enough data for the last block
    // A sound that plays backwards ends only when the play position is one frame before the sound's first frame.
    // mPosition can't be negative, so it stays 0, and this stores the negative part of the position (as 32.32 frames).
    int64_t mPositionBelowZero = 0;
};
