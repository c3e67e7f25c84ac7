// Decodes the input of the fuzzer as the MPEG data of a sample bank, with 1 to 8 channels. The first four bytes choose
// the settings.
#include "codec/codec_mpeg.h"
#include "file/file_memory.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    if (size < 4)
        return 0;
    const int channels = 1 + data[0] % 8;
    const uint32_t seekTarget = data[1] * 500u;                                 // in frames
    const uint32_t soundBytes = uint32_t(size - 4) * (64 + data[2] % 64) / 127; // the file may be longer than the sound
    const uint32_t framesPerRead = 1 + data[3] * 16u;

    MemoryFile file;
    file.init(nullptr, 0, 0);
    if (file.open(reinterpret_cast<const char *>(data + 4), uint32_t(size - 4), 0, nullptr) != ZIRK_OK)
        return 0;
    // `codec` decodes one sound. It needs a second codec for the bank that contains the sound.
    Codec *codec = nullptr, *bankCodec = nullptr;
    Codec::create(*CodecMPEG::getDescription(), nullptr, &codec);
    Codec::create(*CodecMPEG::getDescription(), nullptr, &bankCodec);
    bankCodec->mType = codec->mType = ZIRK_SOUND_TYPE_QPK;
    codec->mFlags = Codec::BANK_DATA | Codec::LENGTH_EXACT;
    codec->waveformat = &codec->mWaveFormat;
    codec->mWaveFormat = {.format = ZIRK_SOUND_FORMAT_PCM16,
                          .channels = channels,
                          .frequency = 48000,
                          .lengthbytes = soundBytes,
                          .lengthpcm = 50000,
                          .pcmblocksize = 1152};
    codec->mFile = &file;
    CodecContextInfo context;
    codec->mDescription.getcontextinfo(codec, channels, &context);
    codec->allocateContext(context.size);
    codec->allocateStaging(context.blockLength, channels, ZIRK_SOUND_FORMAT_PCM16);
    codec->bind(bankCodec, channels, 48000, 0);
    for (const uint32_t position : {0u, seekTarget})
    {
        codec->setPosition(0, position, ZIRK_TIMEUNIT_PCM);
        // The memory has exactly the requested size, so that sanitizers catch each access beyond its end.
        void *const samples = malloc(size_t(framesPerRead) * uint32_t(channels) * 2);
        uint32_t got = 0;
        codec->read(samples, framesPerRead, &got);
        if (got > framesPerRead)
            abort();
        free(samples);
    }
    codec->mFile = nullptr;
    codec->release();
    bankCodec->release();
    return 0;
}
