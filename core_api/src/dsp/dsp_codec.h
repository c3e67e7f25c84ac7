// Plays a compressed sample: a resampler whose frames come from a codec that decodes them from memory, block by block.
// The unit decodes ahead of the play position. If the loop changes meanwhile, it drops those frames and decodes again
// from the play position.
#pragma once
#include "dsp/dsp_resampler.h"
#include "file/file_memory.h"

class DSPCodec final : public DSPResampler
{
public:
    static const DSPRegistration *getDescription();

    // Creates the unit's decoder, with memory for any sound of up to `maxChannels` channels.
    ZIRK_RESULT createCodec(const ZIRK_CODEC_DESCRIPTION_EX &description, int maxChannels);

    ZIRK_RESULT setPositionInternal(uint64_t position) override;
    void prepareRelease() override;
    // Allocates only if the sound needs more memory than any before it.
    ZIRK_RESULT setSound(SoundData *sound) override;

private:
    uint32_t frameBytes() const
    {
        return bytesPerSample(mCodec->mWaveFormat.format) * uint32_t(mCodec->mWaveFormat.channels);
    }
    ZIRK_RESULT makeRoom(Codec *codec, int channels);
    ZIRK_RESULT decodeFrom(uint32_t position);

    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation);
    ZIRK_RESULT followLoop();
    static ZIRK_RESULT read(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);
    ZIRK_RESULT decode(void *buffer, uint32_t *frames);
    uint32_t repeatLoop(uint8_t *buffer, uint32_t done, uint32_t frames, uint32_t round);

    struct Loop
    {
        uint32_t start = 0;
        uint32_t end = 0; // 0: no loop
        bool operator==(const Loop &) const = default;
    };
    uint32_t exactLength() const;
    Loop loopNow() const;

    Codec *mCodec = nullptr;
    MemoryFile mFile; // the sound's compressed bytes, for the codec
    uint32_t mContextSize = 0;
    uint32_t mChannelOrder = 0;   // of the sound's data
    uint32_t mDecodePosition = 0; // the next frame to be decoded
    Loop mLoop;                   // in force for the current block
};
