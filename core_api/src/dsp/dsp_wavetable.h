// Plays a sample straight from its memory: no copy and no buffer. A sound's voice is one of these, from the pool of
// type 0.
#pragma once
#include "dsp/dsp_source.h"

class DSPWaveTable : public DSPSource
{
public:
    static const DSPRegistration *getDescription();

    ZIRK_RESULT setPositionInternal(uint64_t position) override;
    ZIRK_RESULT setSound(SoundData *sound) override;

protected:
    // Without `out` it moves on in silence.
    ZIRK_RESULT perform(float *out, uint32_t frames);

private:
    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation);
    ZIRK_RESULT query(uint32_t length, ZIRK_DSP_BUFFER_ARRAY *out);

    void forgetTheWay();
    struct Track;
    Track track(int64_t position, int64_t hold) const;
    uint32_t pass(float *out, uint32_t frames, int64_t *position, uint64_t step, const Track &track) const;
    int64_t turnRound(const Track &track, int64_t position);
    uint32_t play(float *out, uint32_t frames, int64_t *position, uint64_t step);
    uint64_t framesInRing(uint64_t step) const;
    void muteRest(float *out, uint32_t frames, uint32_t heard);

    bool mCameRound = false;  // since the last seek: what was heard before the loop's start is its end
    bool mRanDry = false;     // like that: the last block ended behind what its ring had
    int64_t mBeforeStart = 0; // backwards the first frame lasts until the position is one frame before it
};
