// Songs (modules) as a host uses them: as streams and samples of the engine, with seeks, loops and speed changes.
#include "support/log_capture.h"
#include "support/module_file.h"
#include "support/offline_engine.h"
#include "support/wait_until.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace
{
using enum ModuleFile::Format;

constexpr unsigned int kPatternRows = 8;                        // in shortSong()
constexpr unsigned int kPatternFrames = kPatternRows * 6 * 960; // a row has 6 ticks of 960 frames, so 5760

// A module that plays its only pattern twice, with a note in every second row.
std::string shortSong()
{
    ModuleFile file;
    file.rows = kPatternRows;
    file.orders = {0, 0};
    file.patterns = {{}};
    ModuleSample sample = {.frames = std::vector<int8_t>(64), .loopLength = 64};
    for (size_t i = 0; i < sample.frames.size(); ++i)
        sample.frames[i] = int8_t(i * 2);
    file.samples = {sample};
    for (int row = 0; row < int(kPatternRows); row += 2)
        file.patterns[0].push_back({.row = row, .channel = row / 2, .note = kMiddleC + row, .instrument = 1});
    return file.xm();
}

// Opens a song from memory. `bytes` must stay valid while the sound exists.
ZIRK::Sound *openSong(OfflineEngine &engine, const std::string &bytes, ZIRK_MODE mode)
{
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof(info);
    info.length = uint32_t(bytes.size());
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(engine->createSound(bytes.data(), mode | ZIRK_OPENMEMORY, &info, &sound), ZIRK_OK);
    return sound;
}

unsigned int lengthOf(ZIRK::Sound *sound, ZIRK_TIMEUNIT unit)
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
    constexpr unsigned int kUnknownLength = 0xFFFFFFFF;
    const struct
    {
        ZIRK_MODE mode;
        bool isStream;
        unsigned int length; // in frames
    } cases[] = {{ZIRK_DEFAULT, true, kUnknownLength},
                 {ZIRK_ACCURATE_LENGTH, true, 2 * kPatternFrames},
                 {ZIRK_CREATESAMPLE, false, 2 * kPatternFrames},
                 {ZIRK_NONBLOCKING, false, 2 * kPatternFrames}};
    for (const auto &test : cases)
    {
        ZIRK::Sound *const sound = openSong(engine, bytes, test.mode);
        for (ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING; state != ZIRK_OPENSTATE_READY;)
            ASSERT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
        ZIRK_MODE mode = 0;
        sound->getMode(&mode);
        EXPECT_EQ(bool(mode & ZIRK_CREATESTREAM), test.isStream);
        EXPECT_EQ(lengthOf(sound, ZIRK_TIMEUNIT_PCM), test.length);
        EXPECT_EQ(lengthOf(sound, ZIRK_TIMEUNIT_ORDER), 2u);
        EXPECT_EQ(lengthOf(sound, ZIRK_TIMEUNIT_ROW), kPatternRows);
        EXPECT_EQ(lengthOf(sound, ZIRK_TIMEUNIT_PATTERN), 1u);
        sound->release();
    }
}

TEST(Song, LoopsOnTheExactFrame)
{
    OfflineEngine engine;
    const std::string bytes = shortSong();
    ZIRK::Sound *const sound = openSong(engine, bytes, ZIRK_CREATESTREAM | ZIRK_ACCURATE_LENGTH | ZIRK_LOOP_NORMAL);
    engine.play(sound);
    const Signal out = engine.renderBlocks(4 * int(kPatternFrames) / 512);
    EXPECT_NE(out.left(0, 512), silence(512));
    constexpr int kFadeFrames = 64; // Notes that still sound when the song jumps back fade out during these frames.
    EXPECT_EQ(out.left(int(2 * kPatternFrames) + kFadeFrames, int(3 * kPatternFrames)),
              out.left(kFadeFrames, int(kPatternFrames)));
    sound->release();
}

TEST(Song, EndsWithoutAClickInASample)
{
    OfflineEngine engine;
    const std::string bytes = shortSong(); // all notes last until its end
    ZIRK::Sound *const sound = openSong(engine, bytes, ZIRK_CREATESAMPLE);
    engine.play(sound);
    const Signal out = engine.renderBlocks(int(2 * kPatternFrames) / 512);
    constexpr int kFadeFrames = 64, kEnd = int(2 * kPatternFrames);
    EXPECT_GT(peak(out.left(kEnd - 1000, kEnd - kFadeFrames)), 0.1f);
    EXPECT_LT(peak(out.left(kEnd - 2, kEnd)), 0.02f);
    sound->release();
}

TEST(Song, AppliesTheSpeedVolumesAndSeeksOfTheHost)
{
    OfflineEngine engine;
    const std::string bytes = shortSong();
    ZIRK::Sound *const sound = openSong(engine, bytes, ZIRK_CREATESTREAM);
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
    // The speed is limited to the range from 0.01 to 100.
    for (const auto &[requested, actual] : {std::pair(2.0f, 2.0f), {1000.0f, 100.0f}, {-1.0f, 0.01f}, {1.0f, 1.0f}})
    {
        EXPECT_EQ(sound->setMusicSpeed(requested), ZIRK_OK);
        EXPECT_EQ(sound->getMusicSpeed(&speed), ZIRK_OK);
        EXPECT_EQ(speed, actual);
    }
    EXPECT_EQ(sound->setMusicSpeed(std::numeric_limits<float>::quiet_NaN()), ZIRK_ERR_BAD_FLOAT);

    // All channels of the song are muted, and must stay muted when the position changes. Samples that were decoded with
    // the old volumes must not be heard.
    ZIRK::Channel *const channel = engine.playPaused(sound);
    EXPECT_EQ(channel->setPosition(1, ZIRK_TIMEUNIT_ORDER), ZIRK_OK);
    channel->setPaused(false);
    EXPECT_EQ(engine.renderBlocks(40).left(), silence(40 * 512));
    unsigned int order = 0;
    EXPECT_EQ(channel->getPosition(&order, ZIRK_TIMEUNIT_ORDER), ZIRK_OK);
    EXPECT_EQ(order, 1u);
    sound->release();
}

TEST(Song, CanStillPlayWhenTheSystemIsReleased)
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

namespace
{
// A square wave with a loop of `loopFrames` frames. At middle C, the player plays 8363 of these frames per second, so
// the pitch is 8363 / `loopFrames` Hz: 520 Hz by default.
ModuleSample squareWave(int loopFrames = 16)
{
    ModuleSample sample = {.loopLength = loopFrames};
    for (int i = 0; i < loopFrames; ++i)
        sample.frames.push_back(i & loopFrames / 2 ? 100 : -100);
    return sample;
}

// Returns the average of the absolute values of `frames` frames.
double averageLevel(const Signal &out, int firstFrame, int frames)
{
    double sum = 0;
    for (const float sample : out.left(firstFrame, firstFrame + frames))
        sum += std::fabs(sample);
    return sum / frames;
}
// Counts the periods in a tenth of a second. One period stands for 10 Hz.
int countPeriodsIn100Ms(const Signal &out, int firstFrame)
{
    return periods(out.left(firstFrame, firstFrame + 4800));
}
int blocksIn(double seconds)
{
    return int(seconds * 48000 / 512);
}
} // namespace

// Only the second half of the song is looped. When the second half begins, notes and volumes from the first half still
// last. Each round of the loop must begin with the same notes and volumes.
TEST(Song, SoundsTheSameInEachRoundOfALoop)
{
    for (const ModuleFile::Format format : {MOD, S3M, XM})
        for (const int effect : {0, format == S3M ? commandNumber('G') : 3}) // new notes, or slides from note to note
        {
            SCOPED_TRACE(testing::Message() << "format " << format << " effect " << effect);
            ModuleFile file;
            file.samples = {squareWave()};
            file.patterns = {{{.note = kMiddleC, .instrument = 1},
                              {.channel = 1,
                               .note = kMiddleC,
                               .instrument = 1,
                               .volume = format == S3M ? 4 : 0,
                               .effect = format == S3M ? 0 : 0xC,
                               .parameter = 4}}};
            for (int row = 4; row < 64; row += 4)
                file.patterns[0].push_back(
                    {.row = row, .note = kMiddleC + row / 4, .effect = effect, .parameter = 0xFF});
            OfflineEngine engine;
            const std::string bytes = file.bytes(format);
            ZIRK::Sound *const sound =
                openSong(engine, bytes, ZIRK_CREATESTREAM | ZIRK_ACCURATE_LENGTH | ZIRK_LOOP_NORMAL);
            EXPECT_EQ(sound->setLoopPoints(3840, ZIRK_TIMEUNIT_MS, 7679, ZIRK_TIMEUNIT_MS), ZIRK_OK);
            engine.play(sound);
            const Signal out = engine.renderBlocks(blocksIn(12));
            EXPECT_NEAR(averageLevel(out, 8 * 48000, 144000), averageLevel(out, int(4.16 * 48000), 144000), 0.02);
            sound->release();
        }
}

// The first case is a song of two patterns, which starts again at its end. In the second case, the file contains two
// songs of one pattern each. The host starts the second song, which must repeat only itself.
TEST(Song, LoopsWhereItEnds)
{
    ModuleFile file;
    file.samples = {squareWave()};
    file.orders = {0, 1};
    file.patterns.clear();
    for (const int note : {kMiddleC, kMiddleC + 12})
        file.patterns.push_back({{.note = note, .instrument = 1}}); // 520 and 1050 Hz, 7.68 s each
    for (const ModuleFile::Format format : {MOD, S3M, XM})
    {
        SCOPED_TRACE(format);
        const int jumpEffect = format == S3M ? commandNumber('B') : 0xB;
        ModuleFile twoSongs = file;
        for (int song = 0; song < 2; ++song)
            twoSongs.patterns[size_t(song)].push_back({.row = 63, .effect = jumpEffect, .parameter = song});
        const struct
        {
            std::string bytes;
            float speed; // 1.92: each pattern takes 4 seconds
            int startOrder;
            std::vector<int> periods; // expected in a tenth of a second, every 4 seconds
        } cases[] = {{file.bytes(format), 1.92f, 0, {52, 104, 52, 104}},
                     {twoSongs.bytes(format), 1, 1, {104, 104, 104, 104}}};
        for (const auto &test : cases)
        {
            OfflineEngine engine;
            ZIRK::Sound *const sound =
                openSong(engine, test.bytes, ZIRK_CREATESTREAM | ZIRK_ACCURATE_LENGTH | ZIRK_LOOP_NORMAL);
            EXPECT_EQ(sound->setMusicSpeed(test.speed), ZIRK_OK);
            ZIRK::Channel *const channel = engine.playPaused(sound);
            EXPECT_EQ(channel->setPosition(unsigned(test.startOrder), ZIRK_TIMEUNIT_ORDER), ZIRK_OK);
            channel->setPaused(false);
            const Signal out = engine.renderBlocks(blocksIn(16));
            for (int i = 0; i < 4; ++i)
                EXPECT_NEAR(countPeriodsIn100Ms(out, i * 4 * 48000 + 24000), test.periods[size_t(i)], 2)
                    << "after " << 4 * i << " s";
            sound->release();
        }
    }
}

// A new speed scales the length, the position, the loop points and the range for seeks.
TEST(Song, KeepsItsMusicalPositionWhenItsSpeedChanges)
{
    for (const ModuleFile::Format format : {MOD, S3M, XM})
    {
        SCOPED_TRACE(format);
        ModuleFile file;
        file.samples = {squareWave()};
        file.patterns = {{}};
        for (int row = 0; row < 64; row += 2)
            file.patterns[0].push_back({.row = row, .note = row < 32 ? kMiddleC : kMiddleC + 12, .instrument = 1});
        OfflineEngine engine;
        const std::string bytes = file.bytes(format);
        ZIRK::Sound *const sound = openSong(engine, bytes, ZIRK_CREATESTREAM | ZIRK_ACCURATE_LENGTH | ZIRK_LOOP_NORMAL);
        EXPECT_EQ(sound->setLoopPoints(32 * 5760, ZIRK_TIMEUNIT_PCM, 48 * 5760 - 1, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        ZIRK::Channel *const channel = engine.play(sound);
        engine.renderBlocks(blocksIn(5)); // The song is now inside its loop, where all notes have 1050 Hz.
        EXPECT_EQ(sound->setMusicSpeed(0.5f), ZIRK_OK);
        EXPECT_EQ(lengthOf(sound, ZIRK_TIMEUNIT_PCM), 2 * 64 * 5760u);
        for (int i = 0; i < 6; ++i)
            EXPECT_NEAR(countPeriodsIn100Ms(engine.renderBlocks(blocksIn(2)), 0), 104, 2) << "after " << 2 * i << " s";
        EXPECT_EQ(channel->setPosition(2 * 40 * 5760, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        engine.renderBlocks(10);
        unsigned int row = 0;
        EXPECT_EQ(channel->getPosition(&row, ZIRK_TIMEUNIT_ROW), ZIRK_OK);
        EXPECT_GE(row, 40u); // the row that was decoded last, up to 0.4 s ahead of what is heard
        EXPECT_LE(row, 42u);
        sound->release();
    }
}

// The song has only one note, which lasts for its whole second half. The host doubles the speed soon after the start,
// when the engine has already decoded some frames at the old speed. The song must still play the whole note.
TEST(Song, PlaysAllNotesWhenItsSpeedRisesAtTheStart)
{
    ModuleFile file;
    file.samples = {squareWave()};
    file.patterns = {{{.row = 32, .note = kMiddleC, .instrument = 1}}};
    const std::string bytes = file.xm();
    OfflineEngine engine;
    ZIRK::Sound *const sound = openSong(engine, bytes, ZIRK_CREATESTREAM | ZIRK_ACCURATE_LENGTH);
    ZIRK::Channel *const channel = engine.play(sound);
    engine.renderBlocks(10);
    EXPECT_EQ(sound->setMusicSpeed(2), ZIRK_OK);
    constexpr int kHalfSongFrames = 32 * 5760 / 2; // 32 rows at double speed
    int audibleFrames = 0;
    for (int i = 0; i < blocksIn(5); ++i)
    {
        const Samples block = engine.renderBlocks(1).left();
        const int newAudibleFrames = int(block.size() - size_t(std::count(block.begin(), block.end(), 0.0f)));
        if (newAudibleFrames && !audibleFrames)
        {
            unsigned int position = 0;
            EXPECT_EQ(channel->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_NEAR(int(position), kHalfSongFrames + newAudibleFrames, 100);
        }
        audibleFrames += newAudibleFrames;
    }
    EXPECT_NEAR(audibleFrames, kHalfSongFrames, 100);
    sound->release();
}

// A background thread seeks to the new position. An engine without a device can wait for this thread, so the next block
// already plays from the new position. The host may change the speed while the thread is still seeking.
TEST(Song, PlaysFromTheNewPositionAfterABackgroundSeek)
{
    constexpr int kOrders = 40, kOrderMs = 7680, kTargetOrder = 30;
    ModuleFile file;
    file.channels = 32;
    file.samples = {squareWave()};
    file.orders = std::vector<int>(kOrders);
    file.orders[kTargetOrder] = 1;
    file.patterns = {{}, {}};
    for (int row = 0; row < 64; row += 2)
        for (int channel = 0; channel < file.channels; ++channel)
            for (const int pattern : {0, 1})
                file.patterns[size_t(pattern)].push_back(
                    {.row = row, .channel = channel, .note = kMiddleC + 12 * pattern, .instrument = 1});
    const std::string bytes = file.xm();
    OfflineEngine engine;
    ZIRK::Sound *const sound = openSong(engine, bytes, ZIRK_CREATESTREAM | ZIRK_NONBLOCKING | ZIRK_ACCURATE_LENGTH);
    ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
    ASSERT_TRUE(waitUntil(
        [&] { return sound->getOpenState(&state, nullptr, nullptr, nullptr), state == ZIRK_OPENSTATE_READY; }));
    ZIRK::Channel *const channel = engine.play(sound);
    for (int round = 0; round < 10; ++round)
        for (const int speed : {1, 2})
        {
            EXPECT_EQ(channel->setPosition(kTargetOrder * kOrderMs + 1000, ZIRK_TIMEUNIT_MS), ZIRK_OK);
            ZIRK_OS_Time_Sleep(uint32_t(round)); // so that the speed changes at different points of the seek
            EXPECT_EQ(sound->setMusicSpeed(float(speed)), ZIRK_OK);
            EXPECT_NEAR(countPeriodsIn100Ms(engine.renderBlocks(blocksIn(1)), 24000), 104, 2)
                << round << " at speed " << speed;
            EXPECT_EQ(lengthOf(sound, ZIRK_TIMEUNIT_MS), unsigned(kOrders * kOrderMs / speed)) << round;
            EXPECT_EQ(sound->setMusicSpeed(1), ZIRK_OK);
        }
    sound->release();
}

// The loop begins and ends exactly at a beat. This must still be true after the host has changed the speed, in one step
// or in many small ones.
TEST(Song, LoopsBetweenTheSameNotesAtAnySpeed)
{
    constexpr int kBeatRows = 8; // a note for half of these rows, then silence
    for (const auto &[speed, steps] : {std::pair(0.9f, 1), {1.1f, 1}, {1.3f, 500}, {0.7f, 500}})
    {
        SCOPED_TRACE(testing::Message() << speed << " in " << steps << " steps");
        ModuleFile file;
        file.samples = {squareWave()};
        file.patterns = {{}};
        for (int row = 0; row < 64; row += kBeatRows)
        {
            file.patterns[0].push_back({.row = row, .note = kMiddleC, .instrument = 1});
            file.patterns[0].push_back({.row = row + kBeatRows / 2, .effect = 0xC});
        }
        OfflineEngine engine;
        const std::string bytes = file.mod();
        ZIRK::Sound *const sound = openSong(engine, bytes, ZIRK_CREATESTREAM | ZIRK_ACCURATE_LENGTH | ZIRK_LOOP_NORMAL);
        EXPECT_EQ(sound->setLoopPoints(32 * 5760, ZIRK_TIMEUNIT_PCM, 48 * 5760 - 1, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        for (int i = 1; i <= steps; ++i)
            EXPECT_EQ(sound->setMusicSpeed(1 + (speed - 1) * float(i) / float(steps)), ZIRK_OK);
        engine.play(sound);
        const Signal out = engine.renderBlocks(blocksIn(16));
        const double beatFrames = kBeatRows * 5760 / double(speed);
        for (int i = 0; (i + 1) * beatFrames < 16 * 48000; ++i)
        {
            EXPECT_NEAR(countPeriodsIn100Ms(out, int(i * beatFrames) + 100), 52, 1) << "beat " << i;
            EXPECT_EQ(averageLevel(out, int((i + 0.6) * beatFrames), int(0.39 * beatFrames)), 0) << "after beat " << i;
        }
        sound->release();
    }
}

// At volume 0, the channel is virtual: the mixer does not play it. After a short time at volume 0, the engine must
// continue the song without a seek, because a seek would cut the notes that still sound.
TEST(Song, KeepsItsNotesWhileItIsVirtual)
{
    ModuleFile file;
    file.samples = {squareWave()};
    file.patterns = {{{.row = 0, .note = kMiddleC, .instrument = 1}}};
    const std::string bytes = file.xm();
    for (const int blocks : {10, 20, 30, 40, 60})
    {
        OfflineEngine engine({.flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_VOL0_VIRTUAL});
        ZIRK::Sound *const sound = openSong(engine, bytes, ZIRK_CREATESTREAM);
        ZIRK::Channel *const channel = engine.play(sound);
        const float peakBefore = peak(engine.renderBlocks(100).left());
        EXPECT_EQ(channel->setVolume(0), ZIRK_OK);
        engine.renderBlocks(blocks);
        EXPECT_EQ(channel->setVolume(1), ZIRK_OK);
        engine.renderBlocks(30);
        EXPECT_NEAR(peak(engine.renderBlocks(10).left()), peakBefore, 0.01f) << "silent for " << blocks << " blocks";
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// A file of a few bytes can describe hours of music. The engine must open such a file as a stream. If the host wants a
// sample, the engine must refuse the file before it allocates memory for all the frames.
TEST(Song, ALongSongOpensOnlyAsAStream)
{
    ModuleFile file;
    file.orders = {0, 0, 0, 0};
    file.speed = 127;
    file.patterns = {{{.effect = commandNumber('T'), .parameter = 32}}}; // a pattern takes 10 minutes
    const std::string bytes = file.s3m();
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof(info);
    info.length = uint32_t(bytes.size());
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_NONBLOCKING, ZIRK_CREATESTREAM | ZIRK_NONBLOCKING})
    {
        OfflineEngine engine;
        LogCapture hiddenLog;
        ZIRK::Sound *sound = nullptr;
        ZIRK_RESULT result = engine->createSound(bytes.data(), mode | ZIRK_OPENMEMORY, &info, &sound);
        for (ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING; sound && state == ZIRK_OPENSTATE_LOADING;)
            result = sound->getOpenState(&state, nullptr, nullptr, nullptr);
        EXPECT_EQ(result, mode & ZIRK_CREATESTREAM ? ZIRK_OK : ZIRK_ERR_NO_MEMORY);
        EXPECT_LT(memoryInUse(), 50 << 20);
        if (sound)
            sound->release();
    }
}
