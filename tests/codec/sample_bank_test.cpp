// Sample banks at the level of codecs: what the headers say, and where a seek lands.
#include "codec/codec_qpk5.h"
#include "codec/codec_test_support.h"
#include "codec/decoders.h"
#include "support/log_capture.h"
#include "support/sample_bank.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
// Tones with noise, which no encoder finds easy.
Signal testSignal(int channels, int frames, int seed = 1)
{
    std::mt19937 random(seed);
    Signal signal{{}, channels};
    for (int i = 0; i < frames; ++i)
        for (int channel = 0; channel < channels; ++channel)
        {
            const float noise = float(random()) / 0x1p31f - 1;
            const float burst = i % 7000 < 300 ? 0.4f : 0.02f;
            signal.samples.push_back(0.3f * float(std::sin(i * (0.02 + 0.013 * channel))) + burst * noise);
        }
    return signal;
}

// A bank with its decoder, as sound creation makes it.
struct OpenBank : OpenCodec
{
    explicit OpenBank(const std::string &bytes) : OpenCodec(bytes, CodecQPK5::getDescription())
    {
        Codec &bank = *operator->();
        if (result != ZIRK_OK)
            return;
        EXPECT_EQ(Codec::create(*getDecoderDescription(bank.mDescription.mKind), nullptr, &bank.mDecoder), ZIRK_OK);
        Codec &decoder = *bank.mDecoder;
        decoder.waveformat = &decoder.mWaveFormat;
        decoder.mType = bank.mType;
        decoder.mFile = bank.mFile;
        decoder.mFlags = bank.mFlags;
        bank.mSubSoundIndex = -1;
        int channels = 0;
        for (int i = 0; i < bank.numsubsounds; ++i)
        {
            bank.getWaveFormat(i, &format);
            channels = std::max(channels, format.channels);
        }
        if (decoder.mDescription.getcontextinfo)
        {
            CodecContextInfo info;
            EXPECT_EQ(decoder.mDescription.getcontextinfo(&decoder, channels, &info), ZIRK_OK);
            EXPECT_EQ(decoder.allocateContext(info.size), ZIRK_OK);
        }
        if (format.pcmblocksize)
        {
            EXPECT_EQ(decoder.allocateStaging(format.pcmblocksize, channels, format.format), ZIRK_OK);
        }
    }
    // Samples of a subsound from `position` on, and no more than there are.
    Samples read(int subsound, uint32_t position, uint32_t count)
    {
        Codec &bank = *operator->();
        EXPECT_EQ(bank.setPosition(subsound, position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        bank.getWaveFormat(subsound, &format);
        const std::string bytes = OpenCodec::read(777, count);
        Samples samples;
        if (format.format == ZIRK_SOUND_FORMAT_PCMFLOAT)
        {
            samples.resize(bytes.size() / 4);
            std::copy_n(bytes.data(), bytes.size(), reinterpret_cast<char *>(samples.data()));
        }
        else
            for (size_t i = 0; i < bytes.size(); i += 2)
                samples.push_back(float(int16_t(uint8_t(bytes[i]) | bytes[i + 1] << 8)) / 32768);
        return samples;
    }
};

Samples part(const Signal &signal, size_t position, size_t count)
{
    const size_t last = std::min(position + count, size_t(signal.frames()));
    return {signal.samples.begin() + ptrdiff_t(position * signal.channels),
            signal.samples.begin() + ptrdiff_t(last * signal.channels)};
}
} // namespace

// Bank Vorbis against libvorbis to 1e-5; ZADPCM against its definition, and PCM, to the bit.
TEST(SampleBank, GivesTheExactSamplesFromAnyPosition)
{
    const struct
    {
        SampleBank::Format format;
        BankSound (*make)(const Signal &, int);
        float tolerance;
    } cases[] = {{SampleBank::PCM16, pcmBankSound, 0},
                 {SampleBank::ZADPCM, zadpcmBankSound, 0},
                 {SampleBank::VORBIS,
                  [](const Signal &signal, int rate) { return vorbisBankSound(signal, rate, 0.4f); }, 1e-5f}};
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.format);
        SampleBank bank{c.format};
        bank.sounds = {c.make(testSignal(2, 30000), 8000), c.make(testSignal(1, 600), 48000),
                       c.make(testSignal(6, 9000), 44100), c.make(testSignal(2, 5000), 32000)};
        OpenBank codec(bank.bytes());
        ASSERT_EQ(codec.result, ZIRK_OK);
        for (int i = 0; i < 4; ++i)
        {
            const Signal &expected = bank.sounds[i].decoded;
            EXPECT_LE(difference(codec.read(i, 0, UINT32_MAX), expected.samples), c.tolerance) << i;
            EXPECT_EQ(codec.readResult, ZIRK_ERR_FILE_EOF);
        }
        std::mt19937 random(7);
        for (int i = 0; i < 200; ++i)
        {
            const int sound = i < 4 ? 0 : int(random() % 4);
            const Signal &expected = bank.sounds[sound].decoded;
            const uint32_t position = i < 4 ? 7999 + i : random() % expected.frames(); // around a whole second
            ASSERT_LE(difference(codec.read(sound, position, 100), part(expected, position, 100)), c.tolerance)
                << "sound " << sound << " position " << position;
        }
    }
}
