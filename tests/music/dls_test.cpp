// DLS banks: their waves as subsounds, and the instruments with which MIDI songs play these waves.
#include "codec/codec_test_support.h"
#include "music/codec_dls.h"
#include "support/dls_file.h"
#include "support/offline_engine.h"

#include <gtest/gtest.h>

TEST(DlsBank, EachWaveIsASubsoundInItsOwnFormat)
{
    const Samples ramp = {0, 0.25f, 0.5f, -0.25f, -0.5f, 0.75f};
    DlsFile bank;
    bank.waves = {{.samples = ramp, .rate = 22050, .name = "first"},
                  {.samples = ramp, .bits = 8, .sample = {.loopStart = 1, .loopLength = 4}, .name = "odd"},
                  {.samples = ramp, .bits = 24, .channels = 2},
                  {.samples = ramp, .bits = 4}, // no decoder supports 4 bits
                  {.samples = ramp, .bits = 32}};
    OpenCodec codec(bank.bytes(), CodecDLS::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    ASSERT_EQ(codec->numsubsounds, 5);
    for (int i = 0; i < 5; ++i)
    {
        const DlsWave &wave = bank.waves[i];
        const bool isPlayable = wave.bits >= 8;
        ASSERT_EQ(codec->getWaveFormat(i, &codec.format), ZIRK_OK);
        ASSERT_EQ(codec->setPosition(i, 0, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_STREQ(codec.format.name ? codec.format.name : "", wave.name.c_str());
        // A wave that can't be decoded is one frame long.
        EXPECT_EQ(codec.format.lengthpcm, isPlayable ? ramp.size() / wave.channels : 1);
        if (!isPlayable)
            continue;
        EXPECT_EQ(codec.format.frequency, wave.rate);
        EXPECT_EQ(codec.format.mode, wave.sample.loopLength ? ZIRK_LOOP_NORMAL : 0);
        const std::string bytes = codec.read(100);
        ASSERT_EQ(bytes.size(), ramp.size() * wave.bits / 8);
        for (size_t k = 0; k < ramp.size(); ++k) // compared by the highest byte of each sample
            EXPECT_NEAR(int8_t(bytes[(k + 1) * wave.bits / 8 - 1]), ramp[k] * 127, 1.01) << i;
    }
    codec->getWaveFormat(1, &codec.format);
    EXPECT_EQ(codec.format.loopstart, 1u);
    EXPECT_EQ(codec.format.loopend, 4u);
}

TEST(DlsBank, StreamsEachWaveInItsOwnFormat)
{
    const Samples tone = sine(441, 48000, 24000, 0.5f);
    DlsFile bank;
    for (const int bits : {8, 32, 16})
        bank.waves.push_back({.samples = tone, .rate = 48000, .bits = bits});
    const std::string file = bank.bytes();
    ZIRK_CREATESOUNDEXINFO info = {.cbsize = sizeof(info), .length = unsigned(file.size())};
    OfflineEngine engine;
    ZIRK::Sound *parent = nullptr;
    ASSERT_EQ(engine->createStream(file.data(), ZIRK_OPENMEMORY, &info, &parent), ZIRK_OK);
    for (const int i : {0, 1, 2, 0})
    {
        ZIRK::Sound *wave = nullptr;
        ASSERT_EQ(parent->getSubSound(i, &wave), ZIRK_OK);
        ZIRK::Channel *channel = engine.play(wave);
        const Samples out = engine.renderBlocks(40).left();
        for (size_t k = 0; k < out.size(); ++k)
            ASSERT_NEAR(out[k], tone[k] * std::sqrt(0.5f), 0.01f) << "wave " << i << " sample " << k;
        channel->stop();
    }
    EXPECT_EQ(parent->release(), ZIRK_OK);
}

TEST(DlsBank, InstrumentsHaveTheirKeysWavesAndConnections)
{
    const DlsConnection attackConnection = {0, 0, 0x206, 1000}, gainConnection = {0, 0, 1, 7};
    DlsFile bank;
    bank.waves = {{.samples = silence(10), .name = "a"}, {.samples = silence(20), .name = "b"}};
    bank.instruments = {
        {.program = 3,
         .regions = {{.wave = 1, .keyHigh = 59, .articulation = {attackConnection}}, {.wave = 0, .keyLow = 60}},
         .name = "Bells"},
        {.bank = 0x80000000, .articulation = {attackConnection, gainConnection}}};
    std::string bytes = bank.bytes();
    // Regions count the waves in the order of the file, whatever the table of their positions contains.
    const size_t positions = bytes.find("ptbl") + 16;
    std::fill_n(&bytes[positions], 8, '\0');
    OpenCodec opened(bytes, CodecDLS::getDescription());
    ASSERT_EQ(opened.result, ZIRK_OK);
    const CodecDLS &codec = *static_cast<CodecDLS *>(opened.operator->());
    ASSERT_EQ(codec.mInstruments.count(), 2);
    const DLSInstrument &bells = codec.mInstruments[0], &drums = codec.mInstruments[1];
    EXPECT_STREQ(bells.getName(), "Bells");
    EXPECT_EQ(bells.program, 3u);
    ASSERT_EQ(bells.regions.count(), 2);
    EXPECT_EQ(bells.regions[0].wave, 1u);
    EXPECT_EQ(bells.regions[1].wave, 0u);
    EXPECT_EQ(bells.regions[1].header.keyLow, 60);
    ASSERT_EQ(bells.regions[0].articulation.count(), 1);
    EXPECT_EQ(bells.regions[0].articulation[0].scale, 1000);
    EXPECT_EQ(bells.articulation.count(), 0);
    EXPECT_EQ(drums.bank, 0x80000000);
    EXPECT_EQ(drums.articulation.count(), 2);
    EXPECT_EQ(drums.regions[0].articulation.count(), 0);
}

TEST(DlsBank, InvalidBanksAreRefused)
{
    DlsFile bank;
    bank.waves = {{.samples = silence(10)}};
    const std::string validBytes = bank.bytes();
    DlsFile noInstruments = bank, noWaves = bank;
    noInstruments.instruments.clear();
    noWaves.waves.clear();
    for (const std::string &bytes :
         {std::string("RIFX") + validBytes.substr(4), validBytes.substr(0, 8) + "WAVE" + validBytes.substr(12),
          validBytes.substr(0, 10), noInstruments.bytes(), noWaves.bytes()})
        EXPECT_EQ(OpenCodec(bytes, CodecDLS::getDescription()).result, ZIRK_ERR_FORMAT);
}
