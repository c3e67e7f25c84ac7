// Resamples a source of any rate to the mixer's rate. The source is a callback, or another unit with all units below
// it, which run at their own rate. The resampler reads frames from the source into a small buffer, and the resampling
// kernels interpolate between these frames. The last frames of the old data stay in the buffer as history, because
// interpolation also reads frames before the play position.
#pragma once
#include "codec/codec.h"
#include "dsp/dsp_joblist.h"
#include "dsp/dsp_source.h"

// Options for a new resampler; DSPRegistration::mSetup may point to them. 0 stands for the system's default.
struct DSPResamplerSetup
{
    uint32_t mBlockLength = 0; // number of frames that one read from the source requests
    uint32_t mChannels = 0;    // number of channels for which the buffer has room
    uint32_t mFormat = 0;      // ZIRK_SOUND_FORMAT; 0: float
    bool mAllocate = false;    // allocates the buffer when the unit is created
};

class DSPResampler : public DSPSource
{
public:
    // Writes up to `*frames` frames in the unit's format, and sets `*frames` to the number written. Returns
    // ZIRK_ERR_FILE_EOF together with the last frames.
    using ReadCallback = ZIRK_RESULT (*)(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);

    static const DSPRegistration *getDescription();

    ZIRK_RESULT createInternal(); // called by the `create` callback of the unit's description

    ZIRK_RESULT setPositionInternal(uint64_t position) override;
    void setFrequency(float hz) override;
    // Sets the unit whose output is played if there is no callback. No other graph may run this unit.
    ZIRK_RESULT setInput(DSPI *unit);

    // Writes the next frames to `out`, at the mixer's rate and as floats.
    ZIRK_RESULT readInternal(float *out, int *channels, uint32_t frames);
    // Takes over the position of `other` in its buffer, so that both resamplers request their next frames at the same
    // time.
    void synchronize(const DSPResampler &other);
    // Returns whether fewer than `frames` frames have been played since the last read from the source.
    bool hasPlayedFewerThan(int frames) const { return mResampleFilled && frameOf(mResamplePosition) < frames; }

    ReadCallback mReadCallback = nullptr;

protected:
    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation);

    // Prepares an empty buffer for `frames` frames in this format. Allocates memory only if the old buffer is too
    // small.
    ZIRK_RESULT allocateBuffer(uint32_t frames, int channels, ZIRK_SOUND_FORMAT format);
    // Drops all frames, also the history, as at the start of a sound.
    void emptyBuffer();
    // Drops all frames that were read but not played yet: the source must deliver them again. Frames that were played
    // stay as history.
    void dropUnplayedFrames();
    // Has the source delivered its last frame? This frame may not have been played yet.
    bool hasSourceEnded() const { return mEndFrame != kNoEnd; }

    // Loops of the source that are not played yet, because the source is read ahead. Each loop goes from frame `from`
    // back to frame `to`: when the play position (mPosition) reaches `from`, it continues at `to`.
    struct UnplayedLoops
    {
        uint32_t from;
        uint32_t to;
        uint32_t count; // number of loops that were read and not played yet
    } mUnplayedLoops = {};

    int64_t mResamplePosition = 0; // position in the buffer, as 32.32; frame 0 is the first after the history

private:
    ZIRK_RESULT query(uint32_t length, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out);
    // Reads from the source until the next frame can be played. `step`: see DSPSource::step.
    ZIRK_RESULT fillBuffer(int channels, uint64_t step);
    // Returns the position in the buffer at which the sound ends; INT64_MAX until the source has ended. The last frame
    // may be repeated, which moves the end: see DSPSource::lastFrameRepeatLength.
    int64_t sourceEndPosition(uint64_t step) const
    {
        return hasSourceEnded() ? mEndFrame * kOneFrame + lastFrameRepeatLength(step) : INT64_MAX;
    }
    // Reads frames from the callback or from the input unit, ahead of the play position.
    ZIRK_RESULT readSource(void *buffer, uint32_t *frames, int channels);
    // Runs the input unit for one block. `runsWithMixer`: the input runs once for each mixer block, at the mixer's
    // rate.
    ZIRK_RESULT runInput(void *buffer, uint32_t frames, int channels, bool runsWithMixer);
    // Plays the next block of the input unit without resampling.
    ZIRK_RESULT playInputDirectly(float *out, uint32_t frames, int channels);
    // Advances mPosition, the play position that hosts can read.
    void advanceHostPosition(uint64_t distance);

    AlignedArray<uint8_t> mResampleBuffer; // the history, followed by room for mResampleBufferLength frames
    uint64_t mResampleBufferBytes = 0;
    uint32_t mResampleBufferLength = 0; // number of frames that one read from the source requests
    int mResampleChannels = 0;          // number of channels for which the buffer has room
    uint32_t mResampleFilled = 0;       // number of frames in the buffer, without the history
    // false: no frame was read since the start or a seek. Copies of the first frame will then serve as history.
    bool mHasReadFrames = false;
    int64_t mEndFrame = kNoEnd; // buffer frame after the last frame of the source; kNoEnd until the source has ended
    ZIRK_SOUND_FORMAT mFormat = ZIRK_SOUND_FORMAT_PCMFLOAT;

    DSPI *mInput = nullptr; // the unit whose output is played if there is no callback
    DSPJobList mInputJobs;  // the input and all units below it
    uint32_t mReadTick = 0; // the tick of the last block that the input and the units below it have run

    static constexpr int64_t kNoEnd = INT64_MAX;
};
