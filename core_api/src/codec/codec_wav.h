// WAV files with integer samples, float samples or IMA ADPCM. The codec also decodes compressed samples in IMA ADPCM
// while they play, from WAV files and from sample banks.
#pragma once
#include "codec/codec.h"
#include "codec/riff_wave.h"

class CodecWav final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION_EX.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *buffer, unsigned int frames, unsigned int *framesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getPositionInternal(unsigned int *position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT soundCreateInternal(int subsound, ZIRK_SOUND *sound);
    ZIRK_RESULT canPointInternal();
    static ZIRK_RESULT getContextInfo(ZIRK_CODEC_STATE *codec, int channels, CodecContextInfo *info);
    ZIRK_RESULT bindInternal(int channels, int frequency, int subsound, void *memory, Codec *source);

private:
    // Sets the sample format and the length of the sound. `staysCompressed`: the blocks of an ADPCM file are only
    // decoded while the sound plays.
    ZIRK_RESULT chooseFormat(bool staysCompressed);
    bool isCompressed() const { return mBlockBytes != 0; }
    // Reads the next ADPCM block, and decodes its first `frames` frames. The next call starts with the next block, even
    // if `frames` was less than a whole block.
    ZIRK_RESULT readBlock(int16_t *buffer, uint32_t frames, uint32_t *framesRead);

    RiffWave mWave;
    uint32_t mBlockBytes = 0; // bytes of an ADPCM block; 0 for uncompressed samples
    uint32_t mSamplesPerBlock = 0;
    OwnedArray<uint8_t> mBlock; // an ADPCM block from the file; null if the blocks are read directly from memory
    uint32_t mPosition = 0;     // the frame at which the next read begins
};
