// Brings a source of any rate to the mixer's. It reads frames into a small buffer, keeps the last ones as history for
// the interpolation, and runs the resampling kernels over them. The source is a callback, or another unit with its
// inputs, run at its own rate.
#pragma once
#include "dsp/dsp_source.h"

constexpr int ZIRK_DSP_RESAMPLER_OVERFLOWLENGTH = 8; // frames of history before the buffer's data
constexpr int RESAMPLER_INTERPOLATE_VERIFY = 3;

// How a unit is to be built; a registration may point to one. 0 is the system's own value.
struct DSPResamplerSetup
{
    uint32_t mBlockLength = 0;
    uint32_t mChannels = 0;
    uint32_t mFormat = 0;   // ZIRK_SOUND_FORMAT; 0 is float
    bool mAllocate = false; // the unit makes its own buffer; else the owner gives it one
};

class DSPResampler : public DSPSource
{
public:
    // Fills up to `*frames` frames in the unit's format and says how many; ZIRK_ERR_FILE_EOF with the last ones.
    using ReadCallback = ZIRK_RESULT (*)(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    static const DSPRegistration *getDescription();

    ZIRK_RESULT createInternal();
    ZIRK_RESULT releaseInternalBuffer();

    ZIRK_RESULT setPositionInternal(uint64_t position) override;
    ZIRK_RESULT getPositionInternal(uint64_t *position) override;
    void setFrequency(float hz) override;

    // The next `frames` frames at the mixer's rate, as floats.
    virtual ZIRK_RESULT readInternal(float *out, int *channels, uint32_t frames);
    virtual float getEffectiveFrequency() const;
    // Reads on exactly where `other` reads.
    ZIRK_RESULT synchronize(const DSPResampler &other);

    void setInput(DSPI *unit);
    ReadCallback mReadCallback = nullptr;

protected:
    ZIRK_RESULT readSource(void *buffer, uint32_t *frames, int channels);

    int64_t mResamplePosition = 0;         // 32.32; frame 0 is the first after the history
    void *mResampleBufferMemory = nullptr; // when the unit allocated it
    void *mResampleBuffer = nullptr;       // history, then mResampleBufferLength frames; aligned to 16 bytes
    uint32_t mResampleBlockLength = 0;
    uint32_t mResampleBufferLength = 0;
    uint32_t mResampleBufferBytes = 0;
    int32_t mEndFrame = INT32_MAX; // where the source ended
    uint32_t mResampleFilled = 0;  // frames after the history
    DSPClock *mInput = nullptr;    // the unit to run when there is no callback
    uint32_t mReadTick = 1;
    ZIRK_SOUND_FORMAT mResampleFormat = ZIRK_SOUND_FORMAT_PCMFLOAT;
    int64_t mLastSample = 0;
};
