// Tests the codec for sample banks: what it reads from their headers, and whether seeks are exact.
#include "bank_writer/sample_bank.h"
#include "codec/codec_qpk5.h"
#include "codec/codec_test_support.h"
#include "codec/syncpoint.h"
#include "support/log_capture.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>

namespace
{
// Returns a tone with noise for each channel, which is hard to compress.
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

// The codec of a sample bank in memory.
struct OpenBank : OpenCodec
{
    explicit OpenBank(const std::string &bytes) : OpenCodec(bytes, CodecQPK5::getDescription()) {}
    // Reads `count` frames of a subsound from `position` on, or fewer if the subsound ends.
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

// Returns IMA ADPCM data in their simplest form: blocks of 64 frames, in which each channel repeats its first sample.
// For each channel, a block contains this sample, 2 more bytes, and 64 codes of 0.
BankSound imaBankSound(const Signal &signal, int rate)
{
    BankSound sound = {signal.channels, rate, uint32_t(signal.frames())};
    sound.decoded = signal;
    for (int i = 0; i < signal.frames(); ++i)
        for (int channel = 0; channel < signal.channels; ++channel)
        {
            const size_t index = size_t(i * signal.channels + channel);
            const int16_t repeatedSample =
                int16_t(signal.samples[size_t(i / 64 * 64 * signal.channels + channel)] * 32767);
            sound.decoded.samples[index] = float(repeatedSample) / 32768;
            if (i % 64 == 0)
                sound.data += bytesOf(repeatedSample) + std::string(2, '\0');
            if (i % 64 == 0 && channel + 1 == signal.channels)
                sound.data += std::string(32 * signal.channels, '\0');
        }
    return sound;
}

// Returns `count` frames of the signal from `position` on, or fewer if the signal ends.
Samples cutOut(const Signal &signal, size_t position, size_t count)
{
    const size_t end = std::min(position + count, size_t(signal.frames()));
    return {signal.samples.begin() + ptrdiff_t(position * signal.channels),
            signal.samples.begin() + ptrdiff_t(end * signal.channels)};
}
} // namespace

// Vorbis must agree with libvorbis to 1e-5; ADPCM, ZADPCM and PCM must be exact.
TEST(SampleBank, DecodesTheExactSamplesFromAnyPosition)
{
    const struct
    {
        SampleBank::Format format;
        BankSound (*makeSound)(const Signal &, int);
        float tolerance;
    } cases[] = {{SampleBank::PCM16, pcmBankSound, 0},
                 {SampleBank::ADPCM, imaBankSound, 0},
                 {SampleBank::ZADPCM, zadpcmBankSound, 0},
                 {SampleBank::VORBIS,
                  [](const Signal &signal, int rate) { return vorbisBankSound(signal, rate, 0.4f); }, 1e-5f}};
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.format);
        SampleBank bank{c.format};
        bank.sounds = {c.makeSound(testSignal(2, 30000), 8000), c.makeSound(testSignal(1, 600), 48000),
                       c.makeSound(testSignal(6, 9000), 44100), c.makeSound(testSignal(2, 5000), 32000)};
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
            // The first four positions are close to one second, because a bank stores where each second of Vorbis data
            // begins.
            const uint32_t position = i < 4 ? 7999 + i : random() % expected.frames();
            ASSERT_LE(difference(codec.read(sound, position, 100), cutOut(expected, position, 100)), c.tolerance)
                << "sound " << sound << " position " << position;
        }
    }
}

TEST(SampleBank, RefusesInvalidFilesWithoutLeaks)
{
    // Replaces a value in a valid file. Offsets: 0 magic, 4 sub-version, 8 number of sounds; 12, 16 and 20 sizes of the
    // headers, names and data; 24 format, 28 data version, 32 flags, 68 first chunk of the first sound.
    const auto makePatchedBank = [](SampleBank::Format format, size_t offset, auto value)
    {
        SampleBank bank{format};
        bank.sounds = {{1, 48000, 64, std::string(128, 'a')}, {2, 48000, 32, std::string(128, 'b')}};
        bank.sounds[0].chunks = {{9, "1234"}};
        std::string file = bank.bytes();
        return file.replace(offset, sizeof(value), bytesOf(value));
    };
    constexpr auto PCM16 = SampleBank::PCM16;
    const struct
    {
        const char *fault;
        std::string file;
        ZIRK_RESULT result;
        const char *message;
    } cases[] = {
        {"another format", makePatchedBank(PCM16, 0, 'X'), ZIRK_ERR_FORMAT, ""},
        {"an older magic", makePatchedBank(PCM16, 3, '4'), ZIRK_ERR_FILE_VERSION, "QPK4 deprecated"},
        {"sub-version 0", makePatchedBank(PCM16, 4, 0), ZIRK_ERR_FILE_VERSION, "sub-version 0 is deprecated"},
        {"sub-version 2", makePatchedBank(PCM16, 4, 2), ZIRK_ERR_FILE_VERSION, "sub-version 2 is unknown"},
        {"no sounds", makePatchedBank(PCM16, 8, 0), ZIRK_ERR_FILE_LOAD, "header->numSubSounds > 0"},
        {"a negative count", makePatchedBank(PCM16, 8, -1), ZIRK_ERR_FILE_LOAD, "header->numSubSounds > 0"},
        {"more sounds than headers", makePatchedBank(PCM16, 8, 3), ZIRK_ERR_FILE_LOAD, ""},
        {"2 billion sounds", makePatchedBank(PCM16, 8, INT32_MAX), ZIRK_ERR_FILE_LOAD, ""},
        {"headers longer than the file", makePatchedBank(PCM16, 12, 0xFFFFFFF0u), ZIRK_ERR_FILE_LOAD, ""},
        {"names longer than the file", makePatchedBank(PCM16, 16, 0xFFFFFFF0u), ZIRK_ERR_FILE_LOAD, ""},
        {"names too short for all sounds", makePatchedBank(PCM16, 16, 4), ZIRK_ERR_FILE_LOAD, ""},
        {"no data", makePatchedBank(PCM16, 20, 0), ZIRK_ERR_FILE_LOAD, "header->dataChunkSizeBytes > 0"},
        {"an old format", makePatchedBank(PCM16, 24, 5), ZIRK_ERR_FILE_VERSION, "legacy compression format 5"},
        {"a format of another platform", makePatchedBank(PCM16, 24, 13), ZIRK_ERR_NOT_SUPPORTED,
         "compression format 13 on this"},
        {"an unknown format", makePatchedBank(PCM16, 24, 48), ZIRK_ERR_NOT_SUPPORTED, "compression format 48 on this"},
        {"data not interleaved", makePatchedBank(PCM16, 32, 2), ZIRK_ERR_FILE_VERSION, "legacy non interleaved"},
        {"a chunk longer than the headers", makePatchedBank(PCM16, 68, 9u << 25 | 20000 << 1), ZIRK_ERR_FILE_LOAD, ""},
        {"a chunk that ends inside the next header", makePatchedBank(PCM16, 68, 9u << 25 | 8 << 1), ZIRK_ERR_FILE_LOAD,
         ""},
        {"another version of Vorbis data", makePatchedBank(SampleBank::VORBIS, 28, 2), ZIRK_ERR_FILE_VERSION,
         "data version 2 is"},
        {"a Vorbis setup that is not built in", makePatchedBank(SampleBank::VORBIS, 0, 'Q'), ZIRK_ERR_FILE_VERSION,
         "hash 0x34333231 not found"},
    };
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.fault);
        const uint32_t bytesBefore = MemPool::global().currentBytes();
        {
            LogCapture log;
            EXPECT_EQ(OpenBank(c.file).result, c.result);
            EXPECT_TRUE(log.contains(c.message)) << log.text();
        }
        EXPECT_EQ(MemPool::global().currentBytes(), bytesBefore);
    }
}

TEST(SampleBank, ReportsTheChunksOfEachSound)
{
    // Receives the sync points that a codec adds to a sound, and lists them in `text` as "subsound:offset=name".
    struct SyncPointRecorder : SyncPointOwner
    {
        ZIRK_RESULT addSyncPoint(uint32_t offset, ZIRK_TIMEUNIT, const char *name, ZIRK_SYNCPOINT **, int subsound,
                                 bool) override
        {
            text += std::to_string(subsound) + ":" + std::to_string(offset) + "=" + (name ? name : "-") + " ";
            return ZIRK_OK;
        }
        std::string text;
    } points;
    std::string longName(256, 'n'); // fills its field without a terminator
    SampleBank bank{SampleBank::PCM16};
    bank.sounds = {{2, 44100, 64, std::string(256, 'a')}, {1, 8000, 10, std::string(33, 'b')}};
    bank.sounds[0].name = "first";
    bank.sounds[1].name = "";
    // The numbers are the types of the chunks; 0: length, 1: channels, 2: sample rate, 3: loop, 4: named sync points,
    // 5: sync points without names, 6: data for the codec, 13: peak volume. Type 7 is unknown.
    bank.sounds[0].chunks = {{0, bytesOf(60)},
                             {1, std::string(1, '\1')},
                             {2, bytesOf(32000)},
                             {3, bytesOf(5) + bytesOf(50)},
                             {7, "what nobody knows"},
                             {2, "bad"}, // too short: ignored
                             {4, bytesOf(9) + longName},
                             {5, bytesOf(7) + bytesOf(3)},
                             {6, std::string("\1\2\3\4\5\6\7\10\0\0\0\1", 12)},
                             {13, bytesOf(0.0f)}};
    LogCapture log;
    OpenBank codec(bank.bytes());
    ASSERT_EQ(codec.result, ZIRK_OK);
    EXPECT_TRUE(log.contains("QPK contains unknown meta-data type 7, skipping."));
    EXPECT_TRUE(log.contains("metaLengthBytes == 4"));

    ZIRK_CODEC_WAVEFORMAT format;
    codec->getWaveFormat(0, &format);
    EXPECT_STREQ(format.name, "first");
    EXPECT_EQ(format.lengthpcm, 60u);
    EXPECT_EQ(format.channels, 1);
    EXPECT_EQ(format.frequency, 32000);
    EXPECT_EQ(format.loopstart, 5u);
    EXPECT_EQ(format.loopend, 50u);
    EXPECT_EQ(format.lengthbytes, 256u);
    EXPECT_EQ(format.peakvolume, std::numeric_limits<float>::epsilon());
    codec->getWaveFormat(1, &format);
    EXPECT_EQ(format.frequency, 8000);
    // The data of the last sound end where the data chunk ends.
    EXPECT_EQ(format.lengthbytes, 64u);

    EXPECT_EQ(codec->mDescription.soundcreate(codec.operator->(), 0, reinterpret_cast<ZIRK_SOUND *>(&points)), ZIRK_OK);
    EXPECT_EQ(points.text, "0:9=" + longName + " 0:7=- 0:3=- ");
    const void *data = nullptr;
    uint32_t length = 0;
    EXPECT_EQ(codec->mDescription.getmetadata(codec.operator->(), 0, &data, &length), ZIRK_OK);
    EXPECT_EQ(std::string(static_cast<const char *>(data), length), std::string("\4\3\2\1\10\7\6\5\1\0\0\0", 12));
}

// A damaged file of a few bytes can state a length of hours. The engine must not allocate memory for such a length.
TEST(SampleBank, LimitsTheLengthOfASoundToItsData)
{
    for (const auto format : {SampleBank::PCM16, SampleBank::ADPCM, SampleBank::MPEG, SampleBank::ZADPCM})
    {
        SampleBank bank{format};
        bank.sounds = {{2, 48000, 0x3FFFFFFF, std::string(320, 'a')}, {1, 48000, 0x3FFFFFFF, std::string(320, 'b')}};
        std::string file = bank.bytes();
        // The file also states a wrong size of its data chunk.
        file.replace(20, 4, bytesOf(0x7FFFFFFF));
        OpenBank codec(file);
        ASSERT_EQ(codec.result, ZIRK_OK);
        for (int i = 0; i < 2; ++i)
        {
            ZIRK_CODEC_WAVEFORMAT sound;
            codec->getWaveFormat(i, &sound);
            EXPECT_LE(sound.lengthpcm, 330u * 64) << "format " << format << " sound " << i;
            EXPECT_LE(sound.lengthbytes, 330u) << "format " << format << " sound " << i;
        }
    }
}

// The seek to the second sound fails. If the decoder had already switched to the format of that sound, its stereo
// frames would overflow the buffer for mono.
TEST(SampleBank, ContinuesToPlayAfterAFailedSeekToADamagedSound)
{
    SampleBank bank{SampleBank::PCM16};
    bank.sounds = {pcmBankSound(testSignal(1, 100), 48000), pcmBankSound(testSignal(2, 100), 48000)};
    std::string file = bank.bytes();
    file[72] |= 3; // the highest bits of the position of the second sound's data
    OpenBank codec(file);
    EXPECT_EQ(codec.read(0, 0, 100), bank.sounds[0].decoded.samples);
    EXPECT_EQ(codec->setPosition(1, 0, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_BAD_POSITION);
    EXPECT_EQ(codec.read(0, 0, 100), bank.sounds[0].decoded.samples);
}

// The mixer thread seeks in compressed samples. This thread has no time to search megabytes of invalid data for the
// next packet.
TEST(SampleBank, ASeekIntoInvalidVorbisDataFails)
{
    SampleBank bank{SampleBank::VORBIS};
    bank.sounds = {vorbisBankSound(testSignal(2, 9000), 48000, 0.4f)};
    std::string &data = bank.sounds[0].data;
    std::fill(data.begin() + ptrdiff_t(data.size() / 4), data.end(), '\0');
    OpenBank codec(bank.bytes());
    EXPECT_EQ(codec->setPosition(0, 100, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(codec->setPosition(0, 8000, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_FILE_LOAD);
}

TEST(SampleBank, LimitsTheLevelOfDamagedVorbisData)
{
    const BankSound intactSound = vorbisBankSound(testSignal(2, 9000), 48000, 0.4f);
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i)
    {
        SampleBank bank{SampleBank::VORBIS};
        bank.sounds = {intactSound};
        std::string &data = bank.sounds[0].data;
        for (int j = 0; j < 10; ++j)
            data[random() % data.size()] = char(random());
        OpenBank codec(bank.bytes());
        for (const float sample : codec.read(0, 0, UINT32_MAX))
            ASSERT_LE(std::abs(sample), 8) << i;
    }
}

TEST(SampleBank, SharesVorbisSetupsWithOtherBanks)
{
    SampleBank bank{SampleBank::VORBIS};
    bank.sounds = {vorbisBankSound(testSignal(2, 3000), 48000, 0.4f)};
    const auto allocatedBytes = [] { return int(MemPool::global().currentBytes()); };
    const int bytesBefore = allocatedBytes();
    {
        const OpenBank firstBank(bank.bytes());
        const int bytesWithOneBank = allocatedBytes();
        const OpenBank secondBank(bank.bytes());
        const int bytesWithTwoBanks = allocatedBytes();
        EXPECT_LT(bytesWithTwoBanks - bytesWithOneBank, bytesWithOneBank - bytesBefore - 50000)
            << "a setup takes about 60,000 bytes";
    }
    EXPECT_EQ(allocatedBytes(), bytesBefore);
}

TEST(SampleBank, ReadsBigEndianSamples)
{
    SampleBank bank{SampleBank::PCM16};
    bank.sounds = {pcmBankSound(testSignal(2, 1000), 48000)};
    std::string &data = bank.sounds[0].data;
    for (size_t i = 0; i < data.size(); i += 2)
        std::swap(data[i], data[i + 1]);
    bank.flags = 1; // the samples are big-endian
    OpenBank codec(bank.bytes());
    EXPECT_EQ(codec.read(0, 10, 500), cutOut(bank.sounds[0].decoded, 10, 500));
}

// The expected values were calculated by hand. The codes of the first group are all 0, so each sample is 60 / 64 of the
// sample before it, and the sample before the first one is 1000. The next two groups have codes of 7 and -8 at the
// largest step, so their samples must clip.
TEST(SampleBank, DecodesZADPCMByItsDefinition)
{
    SampleBank bank{SampleBank::ZADPCM};
    bank.sounds = {{1, 48000, 256,
                    bytesOf(0x00000001u) + bytesOf(0x00000FF0u) + bytesOf(int16_t(1000)) + bytesOf(int16_t(0)) +
                        std::string(16, '\0') + std::string(16, '\x77') + std::string(16, '\x88') +
                        std::string(80, '\0')}};
    OpenBank codec(bank.bytes());
    const Samples out = codec.read(0, 0, 256);
    ASSERT_EQ(out.size(), 256u);
    EXPECT_EQ(out[0] * 32768, 937);
    EXPECT_EQ(out[1] * 32768, 878);
    EXPECT_EQ(out[32] * 32768, 32767);
    EXPECT_EQ(out[64] * 32768, -32768);
    EXPECT_EQ(out[96], 0);
}
