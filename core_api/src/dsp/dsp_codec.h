// Plays a compressed sample: a resampler whose frames come from a codec that decodes them from memory, block by block.
#pragma once
#include "codec/codec.h"
#include "dsp/dsp_resampler.h"
#include "file/file_memory.h"

class DSPCodec final : public DSPResampler
{
public:
    static const DSPRegistration *getDescription();

    ZIRK_RESULT setPositionInternal(uint64_t position) override;
    ZIRK_RESULT release() override;
    void prepareRelease() override;
    ZIRK_RESULT setSound(SoundData *sound) override;

    Codec *mCodec = nullptr; // the unit's own, made by the pool
    MemoryFile mFile;        // through which it reads the compressed bytes
    ZIRK_CODEC_WAVEFORMAT mWaveFormat = {};

private:
    static ZIRK_RESULT read(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels);
    ZIRK_RESULT decode(void *buffer, uint32_t frames);
    ZIRK_RESULT unbind();
    uint32_t codecBlockLength() const; // frames; 0 when the codec can start anywhere

    uint32_t mDecodePosition = 0; // the frame that the codec decodes next
    void *mCodecState = nullptr;  // context memory, from the pool
    uint32_t mCodecStateSize = 0;
};
