// Plays a compressed sample: a resampler whose source is a codec, which decodes the sample from memory, block by block.
// The codec decodes ahead of the play position. If the host changes the loop, frames that were decoded ahead may be
// wrong. In that case, the unit drops these frames, and decodes again from the play position.
#pragma once
#include "dsp/dsp_resampler.h"
#include "file/file_memory.h"

class DSPCodec final : public DSPResampler
{
public:
    static const DSPRegistration *getDescription();

    // Creates the unit's codec, with memory for any sound of up to `maxChannels` channels.
    ZIRK_RESULT createCodec(const ZIRK_CODEC_DESCRIPTION_EX &description, int maxChannels);

    ZIRK_RESULT setPositionInternal(uint64_t position) override;
    void prepareRelease() override;
    // Allocates memory only if the sound needs more than all earlier sounds of this unit.
    ZIRK_RESULT setSound(SoundData *sound) override;

private:
    // Returns the size of a decoded frame.
    uint32_t frameBytes() const
    {
        return bytesPerSample(mCodec->mWaveFormat.format) * uint32_t(mCodec->mWaveFormat.channels);
    }
    ZIRK_RESULT allocateForDecoding(Codec *codec, int channels);
    ZIRK_RESULT decodeFrom(uint32_t position);

    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation);
    ZIRK_RESULT applyLoopChanges();
    static ZIRK_RESULT read(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);
    ZIRK_RESULT decode(void *buffer, uint32_t *frames);
    uint32_t copyLoopRounds(uint8_t *buffer, uint32_t framesDone, uint32_t frames, uint32_t roundFrames);

    struct Loop
    {
        uint32_t start = 0;
        uint32_t end = 0; // 0 while no loop is set
        bool operator==(const Loop &) const = default;
    };
    uint32_t exactLength() const;
    Loop currentLoop() const;

    Codec *mCodec = nullptr;      // the decoder of this unit; it is attached to the codec of the sound
    MemoryFile mFile;             // the sound's compressed bytes, for the codec
    uint32_t mContextSize = 0;    // bytes allocated for the state of the decoder
    uint32_t mChannelOrder = 0;   // channel order of the sound's data
    uint32_t mDecodePosition = 0; // the next frame to be decoded
    Loop mLoop;                   // the loop in the current block
};
