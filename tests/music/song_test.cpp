// Songs as a host meets them: streams and samples of the engine.
#include "support/module_file.h"
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <limits>

namespace
{
constexpr unsigned int kRows = 8;
constexpr unsigned int kLength = kRows * 6 * 960; // frames

// A note in each second row.
std::string shortSong()
{
    ModuleFile file;
    file.rows = kRows;
    file.orders = {0, 0};
    file.patterns = {{}};
    ModuleSample sample = {.frames = std::vector<int8_t>(64), .loopLength = 64};
    for (size_t i = 0; i < sample.frames.size(); ++i)
        sample.frames[i] = int8_t(i * 2);
    file.samples = {sample};
    for (int row = 0; row < int(kRows); row += 2)
        file.patterns[0].push_back({.row = row, .channel = row / 2, .note = kMiddleC + row, .instrument = 1});
    return file.xm();
}

ZIRK::Sound *open(OfflineEngine &engine, const std::string &bytes, ZIRK_MODE mode)
{
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof(info);
    info.length = uint32_t(bytes.size());
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(engine->createSound(bytes.data(), mode | ZIRK_OPENMEMORY, &info, &sound), ZIRK_OK);
    return sound;
}

unsigned int length(ZIRK::Sound *sound, ZIRK_TIMEUNIT unit)
{
    unsigned int length = 0;
    EXPECT_EQ(sound->getLength(&length, unit), ZIRK_OK);
    return length;
}
} // namespace

TEST(Song, StreamsUnlessTheHostWantsASample)
{
    OfflineEngine engine;
    const std::string bytes = shortSong();
    constexpr unsigned int kUnknown = 0xFFFFFFFF;
    const struct
    {
        ZIRK_MODE mode;
        bool isStream;
        unsigned int length;
    } cases[] = {{ZIRK_DEFAULT, true, kUnknown},
                 {ZIRK_ACCURATE_LENGTH, true, 2 * kLength},
                 {ZIRK_CREATESAMPLE, false, 2 * kLength},
                 {ZIRK_NONBLOCKING, false, 2 * kLength}};
    for (const auto &test : cases)
    {
        ZIRK::Sound *const sound = open(engine, bytes, test.mode);
        for (ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING; state != ZIRK_OPENSTATE_READY;)
            ASSERT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
        ZIRK_MODE mode = 0;
        sound->getMode(&mode);
        EXPECT_EQ(bool(mode & ZIRK_CREATESTREAM), test.isStream);
        EXPECT_EQ(length(sound, ZIRK_TIMEUNIT_PCM), test.length);
        EXPECT_EQ(length(sound, ZIRK_TIMEUNIT_ORDER), 2u);
        EXPECT_EQ(length(sound, ZIRK_TIMEUNIT_ROW), kRows);
        EXPECT_EQ(length(sound, ZIRK_TIMEUNIT_PATTERN), 1u);
        sound->release();
    }
}

TEST(Song, LoopsOnTheExactFrame)
{
    OfflineEngine engine;
    const std::string bytes = shortSong();
    ZIRK::Sound *const sound = open(engine, bytes, ZIRK_CREATESTREAM | ZIRK_ACCURATE_LENGTH | ZIRK_LOOP_NORMAL);
    engine.play(sound);
    const Signal out = engine.renderBlocks(4 * int(kLength) / 512);
    EXPECT_NE(out.left(0, 512), silence(512));
    EXPECT_EQ(out.left(int(2 * kLength), int(3 * kLength)), out.left(0, int(kLength)));
    sound->release();
}

TEST(Song, ObeysItsHost)
{
    OfflineEngine engine;
    const std::string bytes = shortSong();
    ZIRK::Sound *const sound = open(engine, bytes, ZIRK_CREATESTREAM);
    int channels = 0;
    EXPECT_EQ(sound->getMusicNumChannels(&channels), ZIRK_OK);
    EXPECT_EQ(channels, 4);
    ZIRK_TAG tag = {};
    ASSERT_EQ(sound->getTag("Number of channels", 0, &tag), ZIRK_OK);
    EXPECT_EQ(*static_cast<int *>(tag.data), 4);
    ASSERT_EQ(sound->getTag("Sample name 0", 0, &tag), ZIRK_OK);
    EXPECT_STREQ(static_cast<char *>(tag.data), "Sample");
    EXPECT_EQ(sound->setMusicChannelVolume(4, 0.5f), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(sound->setMusicChannelVolume(0, 1.5f), ZIRK_ERR_BAD_ARGUMENT);
    for (int channel = 0; channel < channels; ++channel)
        EXPECT_EQ(sound->setMusicChannelVolume(channel, 0), ZIRK_OK);

    float speed = 0;
    for (const auto &[set, got] : {std::pair(2.0f, 2.0f), {1000.0f, 100.0f}, {-1.0f, 0.01f}, {1.0f, 1.0f}})
    {
        EXPECT_EQ(sound->setMusicSpeed(set), ZIRK_OK);
        EXPECT_EQ(sound->getMusicSpeed(&speed), ZIRK_OK);
        EXPECT_EQ(speed, got);
    }
    EXPECT_EQ(sound->setMusicSpeed(std::numeric_limits<float>::quiet_NaN()), ZIRK_ERR_BAD_FLOAT);

    // The volumes stay when it starts again, and what was decoded before them is gone.
    ZIRK::Channel *const channel = engine.playPaused(sound);
    EXPECT_EQ(channel->setPosition(1, ZIRK_TIMEUNIT_ORDER), ZIRK_OK);
    channel->setPaused(false);
    EXPECT_EQ(engine.renderBlocks(40).left(), silence(40 * 512));
    unsigned int order = 0;
    EXPECT_EQ(channel->getPosition(&order, ZIRK_TIMEUNIT_ORDER), ZIRK_OK);
    EXPECT_EQ(order, 1u);
    sound->release();
}

TEST(Song, MayStillPlayWhenItsEngineCloses)
{
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT);
    ASSERT_EQ(system->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    const std::string bytes = shortSong();
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof(info);
    info.length = uint32_t(bytes.size());
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(system->createStream(bytes.data(), ZIRK_OPENMEMORY, &info, &sound), ZIRK_OK);
    ASSERT_EQ(system->playSound(sound, nullptr, false, nullptr), ZIRK_OK);
    system->update();
    EXPECT_EQ(system->release(), ZIRK_OK);
}
