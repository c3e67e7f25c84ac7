// Plays sample banks of each format, as samples, as compressed samples and as streams.
#include "bank_writer/sample_bank.h"
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <iterator>

namespace
{
constexpr ZIRK_MODE kBankModes[] = {ZIRK_CREATESAMPLE, ZIRK_CREATECOMPRESSEDSAMPLE, ZIRK_CREATESTREAM};

Signal tones(int frames, float frequency)
{
    return stereo(sine(frequency, 48000, frames, 0.4f), sine(frequency * 1.5f, 48000, frames, 0.3f));
}

struct Banks : testing::Test
{
    // Opens a sample bank, or another sound file. `file` is its content, and must exist as long as the sound.
    ZIRK::Sound *openBank(const std::string &file, ZIRK_MODE mode, ZIRK_RESULT expectedResult = ZIRK_OK)
    {
        info.cbsize = sizeof(info);
        info.length = unsigned(file.size());
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(engine->createSound(file.data(), mode | ZIRK_OPENMEMORY, &info, &sound), expectedResult);
        return sound;
    }
    static ZIRK::Sound *subSound(ZIRK::Sound *bank, int index)
    {
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(bank->getSubSound(index, &sound), ZIRK_OK);
        return sound;
    }
    // Plays the sound from its start, and returns what is heard.
    Signal play(ZIRK::Sound *sound, int blocks)
    {
        ZIRK::Channel *const channel = engine.play(sound);
        const Signal out = engine.renderBlocks(blocks);
        channel->stop();
        engine.renderBlocks(1);
        return out;
    }

    OfflineEngine engine{{.flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_VOL0_VIRTUAL}};
    ZIRK_CREATESOUNDEXINFO info = {};
};

BankSound vorbis(const Signal &signal, int rate)
{
    return vorbisBankSound(signal, rate, 0.5f);
}
} // namespace

TEST_F(Banks, PlayEachFormatInEachMode)
{
    const struct
    {
        SampleBank::Format format;
        BankSound (*makeSound)(const Signal &, int);
        ZIRK_SOUND_TYPE type;
    } cases[] = {{SampleBank::PCM16, pcmBankSound, ZIRK_SOUND_TYPE_WAV},
                 {SampleBank::ZADPCM, zadpcmBankSound, ZIRK_SOUND_TYPE_ZADPCM},
                 {SampleBank::VORBIS, vorbis, ZIRK_SOUND_TYPE_VORBIS}};
    for (const auto &c : cases)
    {
        SampleBank bank{c.format};
        bank.sounds = {c.makeSound(tones(3000, 500), 48000), c.makeSound(tones(7000, 300), 48000)};
        bank.sounds[1].name = "second";
        const std::string file = bank.bytes();
        for (const ZIRK_MODE mode : kBankModes)
        {
            SCOPED_TRACE(testing::Message() << "format " << c.format << " mode " << mode);
            ZIRK::Sound *const parent = openBank(file, mode);
            ASSERT_TRUE(parent);
            for (const int i : {1, 0})
            {
                ZIRK::Sound *const sound = subSound(parent, i);
                ZIRK_SOUND_TYPE type = {};
                unsigned length = 0;
                char name[16] = "";
                sound->getFormat(&type, nullptr, nullptr, nullptr);
                sound->getLength(&length, ZIRK_TIMEUNIT_PCM);
                sound->getName(name, sizeof(name));
                EXPECT_EQ(type, c.type);
                EXPECT_EQ(int(length), bank.sounds[i].decoded.frames());
                EXPECT_STREQ(name, i ? "second" : "");
                Signal expected = bank.sounds[i].decoded;
                const Signal out = play(sound, 20);
                expected.samples.resize(out.samples.size()); // silence after the end
                EXPECT_LT(difference(out.samples, expected.samples), 2e-5f) << "subsound " << i;
            }
            EXPECT_EQ(parent->release(), ZIRK_OK);
        }
    }
}

// The loop starts and ends in the middle of ADPCM blocks, although the decoder can only decode whole blocks.
TEST_F(Banks, LoopAtTheExactSampleInEachMode)
{
    constexpr uint32_t kStart = 1100, kEnd = 2900; // kEnd is the last sample of the loop
    SampleBank bank{SampleBank::ZADPCM};
    bank.sounds = {zadpcmBankSound(tones(4000, 500), 48000)};
    bank.sounds[0].chunks = {{3, bytesOf(kStart) + bytesOf(kEnd)}}; // type 3: loop points
    const Signal &decoded = bank.sounds[0].decoded;
    const std::string file = bank.bytes();
    for (const ZIRK_MODE mode : kBankModes)
    {
        SCOPED_TRACE(mode);
        ZIRK::Sound *const parent = openBank(file, mode | ZIRK_LOOP_NORMAL);
        const Signal out = play(subSound(parent, 0), 20);
        for (int i = 0; i < out.frames(); ++i)
        {
            const int frame = i <= int(kEnd) ? i : int(kStart + (uint32_t(i) - kStart) % (kEnd - kStart + 1));
            ASSERT_NEAR(out.samples[2 * i], decoded.samples[2 * frame], 1e-6f) << i;
        }
        EXPECT_EQ(parent->release(), ZIRK_OK);
    }
}

// In a stream, the ring buffer is much longer than the short sound. The channel must still end as early as in the other
// modes.
TEST_F(Banks, AShortSoundEndsOnTimeInEachMode)
{
    SampleBank bank{SampleBank::PCM16};
    bank.sounds = {pcmBankSound(tones(60000, 500), 48000), pcmBankSound(tones(3000, 500), 48000)};
    const std::string file = bank.bytes();
    for (const ZIRK_MODE mode : kBankModes)
    {
        ZIRK::Sound *const parent = openBank(file, mode);
        for (const int i : {1, 0, 1})
        {
            ZIRK::Channel *const channel = engine.play(subSound(parent, i));
            engine.renderBlocks(9); // 4608 samples
            bool isPlaying = false;
            channel->isPlaying(&isPlaying);
            EXPECT_EQ(isPlaying, i == 0) << "mode " << mode;
            channel->stop();
        }
        EXPECT_EQ(parent->release(), ZIRK_OK);
    }
}

// If an empty sound looped, the mixer would never finish its block.
TEST_F(Banks, AnEmptySoundThatLoopsEnds)
{
    SampleBank bank{SampleBank::ZADPCM};
    bank.sounds = {zadpcmBankSound(tones(4000, 500), 48000), zadpcmBankSound(tones(4000, 500), 48000)};
    bank.sounds[1].length = 0;
    const std::string file = bank.bytes();
    ZIRK::Sound *const parent = openBank(file, ZIRK_CREATECOMPRESSEDSAMPLE | ZIRK_LOOP_NORMAL);
    EXPECT_EQ(peak(play(subSound(parent, 1), 3).samples), 0);
    EXPECT_EQ(parent->release(), ZIRK_OK);
}

// Compressed samples can't play backwards. So they ignore a bidirectional loop and play to their end. A virtual channel
// with a compressed sample must do the same.
TEST_F(Banks, AVirtualCompressedSampleEndsAsSoonAsAnAudibleOne)
{
    SampleBank bank{SampleBank::ZADPCM};
    bank.sounds = {zadpcmBankSound(tones(4000, 500), 48000)};
    const std::string file = bank.bytes();
    ZIRK::Sound *const parent = openBank(file, ZIRK_CREATECOMPRESSEDSAMPLE | ZIRK_LOOP_BIDIRECTIONAL);
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(engine->createChannelGroup("", &group), ZIRK_OK);
    const auto countBlocksToEnd = [&](float volume)
    {
        group->setVolume(volume);
        ZIRK::Channel *channel = nullptr;
        EXPECT_EQ(engine->playSound(subSound(parent, 0), group, false, &channel), ZIRK_OK);
        EXPECT_EQ(channel->setLoopPoints(0, ZIRK_TIMEUNIT_PCM, 99, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(channel->setPosition(100, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        engine.renderBlocks(6);
        bool isVirtual = false;
        EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
        EXPECT_EQ(isVirtual, volume == 0);
        int blocks = 6;
        for (bool isPlaying = true; isPlaying && blocks < 100; ++blocks)
        {
            engine.renderBlocks(1);
            channel->isPlaying(&isPlaying);
        }
        return blocks;
    };
    EXPECT_EQ(countBlocksToEnd(1), countBlocksToEnd(0));
    EXPECT_EQ(group->release(), ZIRK_OK);
    EXPECT_EQ(parent->release(), ZIRK_OK);
}

TEST_F(Banks, SyncPointsAreReported)
{
    static std::vector<int> reportedPoints;
    SampleBank bank{SampleBank::ZADPCM};
    bank.sounds = {zadpcmBankSound(tones(4000, 500), 48000), zadpcmBankSound(tones(4000, 300), 48000)};
    // Chunks of type 5 contain the positions of sync points, in any order. The sync point at 3000 is not reached in
    // this test.
    bank.sounds[0].chunks = {{5, bytesOf(100) + bytesOf(900)}};
    bank.sounds[1].chunks = {{5, bytesOf(800) + bytesOf(3000) + bytesOf(200)}};
    const std::string file = bank.bytes();
    for (const ZIRK_MODE mode : kBankModes)
    {
        SCOPED_TRACE(mode);
        ZIRK::Sound *const parent = openBank(file, mode);
        for (const int i : {1, 0})
        {
            reportedPoints.clear();
            ZIRK::Channel *const channel = engine.playPaused(subSound(parent, i));
            channel->setCallback(
                [](ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *index,
                   void *)
                {
                    if (type == ZIRK_CHANNELCONTROL_CALLBACK_SYNCPOINT)
                        reportedPoints.push_back(int(uintptr_t(index)));
                    return ZIRK_OK;
                });
            channel->setPaused(false);
            engine.renderBlocks(5); // 2560 samples
            EXPECT_EQ(reportedPoints, (std::vector<int>{0, 1})) << "sound " << i;
            channel->stop();
        }
        EXPECT_EQ(parent->release(), ZIRK_OK);
    }
}

TEST_F(Banks, MPEGSoundsLikeThePlainFile)
{
    std::ifstream stream(ZIRK_TEST_DATA "/layer2.mp2", std::ios::binary);
    const std::string mpeg{std::istreambuf_iterator<char>(stream), {}};
    ZIRK::Sound *const mpegSound = openBank(mpeg, ZIRK_CREATESAMPLE);
    int channels = 0;
    unsigned length = 0;
    float frequency = 0;
    mpegSound->getFormat(nullptr, nullptr, &channels, nullptr);
    mpegSound->getLength(&length, ZIRK_TIMEUNIT_PCM);
    mpegSound->getDefaults(&frequency, nullptr);
    const Signal expected = play(mpegSound, 20);
    EXPECT_GT(rms(expected.samples), 0.01f);
    EXPECT_EQ(mpegSound->release(), ZIRK_OK);

    SampleBank bank{SampleBank::MPEG};
    bank.sounds = {{channels, int(frequency), length, mpeg}, {channels, int(frequency), length, mpeg}};
    const std::string file = bank.bytes();
    for (const ZIRK_MODE mode : kBankModes)
    {
        SCOPED_TRACE(mode);
        ZIRK::Sound *const parent = openBank(file, mode);
        EXPECT_LT(difference(play(subSound(parent, 1), 20).samples, expected.samples), 1e-6f);
        EXPECT_EQ(parent->release(), ZIRK_OK);
    }
}

// The headers and names of this bank have more than 300,000 bytes. If the host opens the bank a second time, the engine
// must not read them again.
TEST_F(Banks, OpeningABankAgainReadsNoHeaders)
{
    constexpr int kSounds = 10000;
    SampleBank bank{SampleBank::PCM16};
    for (int i = 0; i < kSounds; ++i)
    {
        bank.sounds.push_back(pcmBankSound(stereo(constant(i % 10 / 16.0f, 40), constant(0, 40)), 48000));
        bank.sounds.back().name = "sound " + std::to_string(i);
    }
    bank.guid = "sixteen bytes...";
    const std::string path = testing::TempDir() + "sounds.qpk";
    std::ofstream(path, std::ios::binary) << bank.bytes();

    ZIRK_GUID guid = {};
    info.cbsize = sizeof(info);
    info.samplebankguid = &guid;
    ZIRK::Sound *wholeBank = nullptr, *bankWithOneSound = nullptr;
    ASSERT_EQ(engine->createSound(path.c_str(), ZIRK_CREATESTREAM, &info, &wholeBank), ZIRK_OK);
    EXPECT_EQ(memcmp(&guid, bank.guid.data(), sizeof(guid)), 0);

    int soundIndex = 7;
    info.inclusionlist = &soundIndex;
    info.inclusionlistnum = info.numsubsounds = 1;
    int64_t bytesReadBefore = 0, bytesReadAfter = 0;
    engine->getFileUsage(&bytesReadBefore, nullptr, nullptr);
    ASSERT_EQ(engine->createSound(path.c_str(), ZIRK_CREATESAMPLE, &info, &bankWithOneSound), ZIRK_OK);
    engine->getFileUsage(&bytesReadAfter, nullptr, nullptr);
    EXPECT_GT(bytesReadAfter, bytesReadBefore);
    EXPECT_LT(bytesReadAfter - bytesReadBefore, 4 * 2048) << "a few blocks of the file";
    EXPECT_EQ(info.inclusionlist, &soundIndex) << "the host's record is its own";

    EXPECT_EQ(wholeBank->release(), ZIRK_OK); // `bankWithOneSound` still uses the headers
    int subSoundCount = 0;
    char name[16] = "";
    EXPECT_EQ(bankWithOneSound->getNumSubSounds(&subSoundCount), ZIRK_OK);
    EXPECT_EQ(subSoundCount, 1);
    EXPECT_EQ(subSound(bankWithOneSound, 0)->getName(name, sizeof(name)), ZIRK_OK);
    EXPECT_STREQ(name, "sound 7");
    EXPECT_EQ(play(subSound(bankWithOneSound, 0), 1).left(0, 40), constant(7 / 16.0f, 40));
    EXPECT_EQ(bankWithOneSound->release(), ZIRK_OK);

    soundIndex = kSounds;
    EXPECT_EQ(engine->createSound(path.c_str(), ZIRK_CREATESAMPLE, &info, &bankWithOneSound), ZIRK_ERR_BAD_ARGUMENT);
}

// Threads that open the same bank share its headers and Vorbis setups. The thread that releases the last sound of the
// bank frees them.
TEST_F(Banks, OpenOnManyThreadsAtTheSameTime)
{
    SampleBank bank{SampleBank::VORBIS};
    bank.sounds = {vorbis(tones(3000, 500), 48000), vorbis(tones(2000, 300), 48000)};
    bank.guid = "sixteen bytes...";
    const std::string file = bank.bytes();
    for (int round = 0; round < 20; ++round)
    {
        ZIRK::Sound *sounds[10] = {};
        for (int i = 0; i < 10; ++i)
        {
            info.asyncthreadindex = i % 5;
            sounds[i] = openBank(file, ZIRK_NONBLOCKING | kBankModes[i % 3]);
        }
        for (int i = 0; i < 10; ++i)
        {
            ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
            while (i % 2 && state != ZIRK_OPENSTATE_READY) // every second sound is released while it opens
                ASSERT_EQ(sounds[i]->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
            EXPECT_EQ(sounds[i]->release(), ZIRK_OK);
        }
    }
}

// With ZIRK_OPENMEMORY_POINT, the mixer reads the samples from the host's memory. So they must be uncompressed, and in
// the processor's byte order.
TEST_F(Banks, OnlyNativePCMCanStayInTheHostsMemory)
{
    SampleBank bank{SampleBank::PCM16};
    bank.sounds = {pcmBankSound(tones(512, 500), 48000)};
    const std::string pcmFile = bank.bytes();
    ZIRK::Sound *const sound = openBank(pcmFile, ZIRK_OPENMEMORY_POINT);
    void *data = nullptr, *rest = nullptr;
    unsigned length = 0, restLength = 0;
    EXPECT_EQ(subSound(sound, 0)->lock(0, 4, &data, &rest, &length, &restLength), ZIRK_OK);
    EXPECT_EQ(data, pcmFile.data() + pcmFile.size() - bank.sounds[0].data.size());
    EXPECT_EQ(sound->release(), ZIRK_OK);

    bank.flags = 1; // big-endian samples
    openBank(bank.bytes(), ZIRK_OPENMEMORY_POINT, ZIRK_ERR_POINT_NEEDS_PCM);
    bank = {SampleBank::ZADPCM, {zadpcmBankSound(tones(512, 500), 48000)}};
    openBank(bank.bytes(), ZIRK_OPENMEMORY_POINT, ZIRK_ERR_POINT_NEEDS_PCM);
}

// Either the bank states the order of the channels, in a chunk of type 8 with the value 2, or the host does.
TEST(SurroundBanks, PlayEachChannelOnItsSpeaker)
{
    const struct
    {
        ZIRK_CHANNELORDER hostOrder;
        int speakers[6]; // speaker of each channel in the data
    } orders[] = {{ZIRK_CHANNELORDER_DEFAULT, {0, 2, 1, 4, 5, 3}}, {ZIRK_CHANNELORDER_CENTER_LAST, {0, 1, 4, 5, 2, 3}}};
    for (const auto &order : orders)
    {
        Signal levels{{}, 6};
        for (int i = 0; i < 20000; ++i)
            for (const int speaker : order.speakers)
                levels.samples.push_back(float(speaker + 1) / 8);
        SampleBank bank{SampleBank::ZADPCM};
        bank.sounds = {zadpcmBankSound(levels, 48000)};
        if (!order.hostOrder)
            bank.sounds[0].chunks = {{8, std::string(1, 2)}};
        const std::string file = bank.bytes();
        for (const ZIRK_MODE mode : kBankModes)
        {
            SCOPED_TRACE(testing::Message() << "order " << order.hostOrder << " mode " << mode);
            OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_5POINT1});
            ZIRK_CREATESOUNDEXINFO info = {};
            info.cbsize = sizeof info;
            info.length = unsigned(file.size());
            info.channelorder = order.hostOrder;
            ZIRK::Sound *parent = nullptr, *sound = nullptr;
            ASSERT_EQ(engine->createSound(file.data(), mode | ZIRK_OPENMEMORY, &info, &parent), ZIRK_OK);
            ASSERT_EQ(parent->getSubSound(0, &sound), ZIRK_OK);
            engine.play(sound);
            const Signal out = engine.renderBlocks(10);
            for (int speaker = 0; speaker < 6; ++speaker)
                EXPECT_NEAR(out.channel(speaker).back(), float(speaker + 1) / 8, 0.02f) << "speaker " << speaker;
            EXPECT_EQ(parent->release(), ZIRK_OK);
        }
    }
}

// The ADPCM blocks of this bank have 64 samples. The decoder must use this size even if it has last played a file with
// another block size.
TEST_F(Banks, LoopCompressedIMAAtTheExactSample)
{
    constexpr uint32_t kStart = 1001, kEnd = 2000;
    BankSound stepSound = {1, 48000, 64 * 60};
    for (int block = 0; block < 60; ++block) // within a block, all samples have the same value
        stepSound.data += bytesOf(int16_t(500 * block)) + std::string(34, '\0');
    SampleBank bank{SampleBank::ADPCM};
    bank.sounds = {stepSound};
    const std::string file = bank.bytes();
    ZIRK::Sound *otherSound = nullptr;
    for (const bool isAfterOtherSound : {false, true})
    {
        SCOPED_TRACE(isAfterOtherSound);
        if (isAfterOtherSound)
        {
            ASSERT_EQ(
                engine->createSound(ZIRK_TEST_DATA "/ima_mono.wav", ZIRK_CREATECOMPRESSEDSAMPLE, nullptr, &otherSound),
                ZIRK_OK);
            play(otherSound, 5);
        }
        Samples heard[2];
        for (const bool isCompressed : {false, true})
        {
            ZIRK::Sound *const parent =
                openBank(file, (isCompressed ? ZIRK_CREATECOMPRESSEDSAMPLE : ZIRK_CREATESAMPLE) | ZIRK_LOOP_NORMAL);
            ZIRK::Sound *const sound = subSound(parent, 0);
            EXPECT_EQ(sound->setLoopPoints(kStart, ZIRK_TIMEUNIT_PCM, kEnd, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            heard[isCompressed] = play(sound, 12).left();
            EXPECT_EQ(parent->release(), ZIRK_OK);
        }
        EXPECT_GT(peak(heard[0]), 0.1f);
        EXPECT_EQ(difference(heard[0], heard[1]), 0);
    }
    otherSound->release();
}
