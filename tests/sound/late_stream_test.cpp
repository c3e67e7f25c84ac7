// Streams whose data comes too late in a running game. They fall silent, but no other sound may be affected.
#include "codec/codec.h"
#include "file/file.h"
#include "sound/player.h"
#include "sound/stream.h"
#include "support/flac_file.h"
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "support/wait_until.h"
#include "support/wav_file.h"
#include "system/systemi.h"
#include "zirk.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>

namespace
{
constexpr int kRate = 48000;

// A file in memory that a host reads. While it is asleep, each read waits.
struct SleepyFile
{
    explicit SleepyFile(float level, int seconds = 10)
        : SleepyFile(stereo(Samples(seconds * kRate, level), Samples(seconds * kRate, level)))
    {
    }
    explicit SleepyFile(const Signal &signal) : SleepyFile(makeWav(signal, kRate)) {}
    explicit SleepyFile(std::string file) : bytes(std::move(file)) {}
    ~SleepyFile()
    {
        if (answerThread.joinable())
            answerThread.join();
    }

    void setAsleep(bool on)
    {
        std::lock_guard lock(mutex);
        sleeps = on;
        awake.notify_all();
    }
    void waitUntilAwake()
    {
        std::unique_lock lock(mutex);
        awake.wait(lock, [this] { return !sleeps; });
    }
    ZIRK_RESULT read(unsigned int from, void *buffer, unsigned int size, unsigned int *got)
    {
        *got = 0;
        isRead = true;
        ++reads;
        if (isEjected)
            return ZIRK_ERR_MEDIA_EJECTED;
        *got = unsigned(std::min<size_t>(size, bytes.size() - std::min<size_t>(from, bytes.size())));
        std::memcpy(buffer, bytes.data() + from, *got);
        if (readMs)
            ZIRK_OS_Time_Sleep(readMs);
        if (ZIRK::System *const engine = systemToQuery)
        {
            int playing = 0, heard = 0;
            EXPECT_EQ(engine->getChannelsPlaying(&playing, &heard), ZIRK_OK);
        }
        position = from + *got;
        return *got == size ? ZIRK_OK : ZIRK_ERR_FILE_EOF;
    }

    ZIRK_CREATESOUNDEXINFO info(bool asynchronous)
    {
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof info;
        info.fileuserdata = this;
        info.useropen = [](const char *, unsigned int *size, void **handle, void *self)
        {
            *size = unsigned(static_cast<SleepyFile *>(self)->bytes.size());
            *handle = self;
            return ZIRK_OK;
        };
        info.userclose = [](void *, void *) { return ZIRK_OK; };
        if (asynchronous)
        {
            info.userasynccancel = [](ZIRK_ASYNCREADINFO *, void *) { return ZIRK_OK; };
            info.userasyncread = [](ZIRK_ASYNCREADINFO *request, void *file)
            {
                SleepyFile *const self = static_cast<SleepyFile *>(file);
                const auto answer = [=]
                {
                    self->waitUntilAwake();
                    request->done(
                        request, self->read(request->offset, request->buffer, request->sizebytes, &request->bytesread));
                };
                std::unique_lock lock(self->mutex);
                const bool later = self->sleeps;
                lock.unlock();
                if (later)
                    self->answerThread = std::thread(answer);
                else
                    answer();
                return ZIRK_OK;
            };
            return info;
        }
        info.userread = [](void *, void *buffer, unsigned int size, unsigned int *got, void *file)
        {
            SleepyFile *const self = static_cast<SleepyFile *>(file);
            self->waitUntilAwake();
            return self->read(self->position, buffer, size, got);
        };
        info.userseek = [](void *, unsigned int position, void *file)
        {
            static_cast<SleepyFile *>(file)->position = position;
            return ZIRK_OK;
        };
        return info;
    }

    const std::string bytes;
    std::atomic<unsigned int> position = 0;
    std::atomic<int> readMs = 0; // ms that each read takes
    std::atomic<bool> isRead = false;
    std::atomic<int> reads = 0;
    std::atomic<bool> isEjected = false;
    std::atomic<ZIRK::System *> systemToQuery = nullptr; // system that each read calls, or null
    bool sleeps = false;
    std::mutex mutex;
    std::condition_variable awake;
    std::thread answerThread;
};

// Normally only the stream thread may call isStarving. This function takes that thread's lock.
bool isStarving(SoundI &stream, uint32_t bytes)
{
    const StreamCrit update(stream.mSystem, stream.streamLock());
    return stream.mCodec->mFile->isStarving(bytes);
}

// All levels that were heard in some blocks, without repeats and without the fades between them.
std::vector<float> listLevels(OfflineEngine &engine, ZIRK::Sound *healthy, int blocks)
{
    SoundI *implementation = nullptr;
    EXPECT_EQ(SoundI::validate(healthy, &implementation, nullptr), ZIRK_OK);
    SystemI *system = nullptr;
    EXPECT_EQ(SystemI::validate(engine.system(), &system, nullptr), ZIRK_OK);
    std::vector<float> found;
    for (int i = 0; i < blocks; ++i)
    {
        system->refillStreams(true); // the stream thread may be late on a busy machine
        EXPECT_TRUE(waitUntil([&] { return !isStarving(*implementation, UINT32_MAX); }));
        for (float last = -1; float sample : engine.renderBlocks(1).left())
            if (std::exchange(last, sample) == sample && (found.empty() || found.back() != sample))
                found.push_back(sample);
    }
    return found;
}
} // namespace

TEST(LateStream, DoesNotInterruptOtherStreams)
{
    for (const char *reason : {"its host answers late", "its host's read is slow"})
    {
        SCOPED_TRACE(reason);
        SleepyFile late[2] = {SleepyFile(0.25f), SleepyFile(0.125f)}, healthy(0.5f);
        OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
        ZIRK::Sound *streams[3];
        const bool asynchronous = std::string(reason).ends_with("late");
        for (int i = 0; i < 3; ++i)
        {
            ZIRK_CREATESOUNDEXINFO info = (i < 2 ? late[i] : healthy).info(asynchronous && i < 2);
            ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL, &info, &streams[i]), ZIRK_OK);
            engine.play(streams[i]);
        }
        engine.renderBlocks(2);
        late[0].setAsleep(true);
        late[1].setAsleep(true);
        const std::vector<float> paused = listLevels(engine, streams[2], 200);
        EXPECT_EQ(paused.front(), 0.875f);
        EXPECT_EQ(paused.back(), 0.5f);
        EXPECT_LE(paused.size(), 3u) << "each pauses once";
        late[0].setAsleep(false);
        late[1].setAsleep(false);
        for (int i = 0; i < 2; ++i)
        {
            SoundI *implementation = nullptr;
            EXPECT_EQ(SoundI::validate(streams[i], &implementation, nullptr), ZIRK_OK);
            EXPECT_TRUE(waitUntil([&] { return !isStarving(*implementation, 1); }));
        }
        EXPECT_EQ(listLevels(engine, streams[2], 60).back(), 0.875f);
        for (ZIRK::Sound *stream : streams)
            EXPECT_EQ(stream->release(), ZIRK_OK);
    }
}

// A stream and an inverted sample cancel each other while they play in sync. Blocks of the file may end within a frame.
TEST(LateStream, ResumesWhereItWouldHaveBeen)
{
    std::mt19937 random(1);
    Signal noise{{}, 3}, opposite{{}, 3};
    std::vector<int32_t> integers;
    for (int i = 0; i < 3 * 10 * kRate; ++i)
    {
        integers.push_back(int(random() % 8192) - 4096);
        noise.samples.push_back(float(integers.back()) / 32768);
        opposite.samples.push_back(-noise.samples.back());
    }
    for (const char *reason : {"it sleeps", "it is ejected", "it is ejected, in the middle of a coded frame"})
    {
        SCOPED_TRACE(reason);
        const bool isEjected = strstr(reason, "ejected"), coded = strstr(reason, "coded");
        SleepyFile file(coded ? makeFlac(integers, {.channels = 3, .rate = kRate}) : makeWav(noise, kRate));
        OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
        ZIRK_CREATESOUNDEXINFO info = file.info(false);
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &sound), ZIRK_OK);
        SoundI *implementation = nullptr;
        ASSERT_EQ(SoundI::validate(sound, &implementation, nullptr), ZIRK_OK);
        ZIRK::Channel *const stream = engine.playPaused(sound), *const sample = engine.play(engine.sound(opposite));
        EXPECT_EQ(stream->setPaused(false), ZIRK_OK);
        const auto listen = [&](int blocks, bool isAwake = true)
        {
            float loudest = 0;
            for (int i = 0; i < blocks; ++i)
            {
                if (isAwake)
                {
                    EXPECT_TRUE(waitUntil([&] { return !isStarving(*implementation, UINT32_MAX); }));
                }
                // The stream thread may be late on a busy machine.
                static_cast<SystemI *>(implementation->mSystem)->refillStreams(true);
                loudest = std::max(loudest, peak(engine.renderBlocks(1).left()));
            }
            return loudest;
        };
        EXPECT_EQ(listen(20), 0);
        for (int blocks = 10; isEjected && blocks < 30; blocks += 3)
        {
            file.isEjected = true;
            EXPECT_EQ(listen(blocks, false), 0) << "the ring buffer has data for that long";
            file.isEjected = false;
            EXPECT_EQ(listen(40), 0) << blocks;
        }
        isEjected ? void(file.isEjected = true) : file.setAsleep(true);
        EXPECT_GT(listen(150, false), 0);
        isEjected ? void(file.isEjected = false) : file.setAsleep(false);
        EXPECT_TRUE(waitUntil([&] { return listen(1) == 0; }));
        EXPECT_EQ(listen(100), 0);
        unsigned int positions[2] = {};
        EXPECT_EQ(stream->getPosition(&positions[0], ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(sample->getPosition(&positions[1], ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(positions[0], positions[1]);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// Each read may take long, whatever its size. Decoders that need a few bytes at a time must get them from a file
// buffer.
TEST(LateStream, OpensWithFewReads)
{
    std::mt19937 random(1);
    std::vector<int32_t> noise;
    for (int i = 0; i < 4 * kRate; ++i)
        noise.push_back(int(random() % 4096) - 2048);
    SleepyFile file(makeFlac(noise, {.channels = 4, .rate = kRate}));
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    ZIRK_CREATESOUNDEXINFO info = file.info(false);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &sound), ZIRK_OK);
    EXPECT_LE(file.reads, 24) << "for 110 KB";
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// The stream must refill its whole ring buffer when the data is back, while the game has no free memory.
TEST(LateStream, ResumesWithoutFreeMemory)
{
    static std::atomic<bool> isMemoryScarce;
    isMemoryScarce = false;
    const auto allocate = [](unsigned size, ZIRK_MEMORY_TYPE, const char *)
    { return isMemoryScarce ? nullptr : std::malloc(size); };
    const auto release = [](void *memory, ZIRK_MEMORY_TYPE, const char *) { std::free(memory); };
    ASSERT_EQ(ZIRK_Memory_Initialize(nullptr, 0, allocate, nullptr, release, ~0u), ZIRK_OK);
    {
        SleepyFile file(0.25f);
        OfflineEngine engine;
        ZIRK_CREATESOUNDEXINFO info = file.info(false);
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &sound), ZIRK_OK);
        engine.play(sound);
        EXPECT_EQ(engine.renderBlocks(20).left().back(), 0.25f);
        file.isEjected = true;
        EXPECT_EQ(engine.renderBlocks(150).left().back(), 0);
        isMemoryScarce = true;
        file.isEjected = false;
        EXPECT_EQ(engine.renderBlocks(50).left().back(), 0.25f);
        isMemoryScarce = false;
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
    EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, ~0u), ZIRK_OK);
}

// A loop jumps back to data that isn't in the file buffer, so that the stream waits for its file each time, longer than
// any ring buffer lasts. What the stream plays in time must be right, the rest must be silence, and other streams must
// play on.
TEST(LateStream, IsSilentWhileItsLoopWaitsForItsFile)
{
    std::mt19937 random(1);
    Samples noise[2], opposite[2], none(4 * kRate, 0);
    for (int i = 0; i < 4 * kRate; ++i)
        for (int side : {0, 1})
        {
            noise[side].push_back(float(int(random() % 8192) - 4096) / 32768);
            opposite[side].push_back(-noise[side].back());
        }
    SleepyFile healthy(stereo(noise[0], none)), slow(stereo(none, noise[1]));
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    ZIRK::Sound *streams[2];
    for (SleepyFile *file : {&healthy, &slow})
    {
        ZIRK_CREATESOUNDEXINFO info = file->info(false);
        ZIRK::Sound *&stream = streams[file == &slow];
        ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL, &info, &stream), ZIRK_OK);
    }
    ZIRK::Sound *const sample = engine.sound(stereo(opposite[0], opposite[1]));
    EXPECT_EQ(sample->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK);
    for (ZIRK::Sound *sound : {sample, streams[0], streams[1]})
        EXPECT_EQ(sound->setLoopPoints(kRate / 2, ZIRK_TIMEUNIT_PCM, 3 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    engine->lockDSP();
    for (ZIRK::Sound *sound : {sample, streams[0], streams[1]})
        engine.play(sound);
    engine->unlockDSP();

    const auto start = std::chrono::steady_clock::now();
    int wrong = 0, silent = 0, heard = 0;
    for (int block = 0; block < 8 * kRate / 512; ++block)
    {
        if (block == kRate / 512)
            slow.readMs = 500;
        std::this_thread::sleep_until(start + std::chrono::microseconds(block * 512'000'000ll / kRate));
        const Signal out = engine.renderBlocks(1);
        EXPECT_EQ(peak(out.left()), 0) << "the healthy one, in block " << block;
        const Samples right = out.right();
        const int64_t first = int64_t(block) * 512;
        for (int i = 0; i < 512; ++i)
        {
            int64_t frame = first + i;
            for (; frame > 3 * kRate; frame -= 3 * kRate + 1 - kRate / 2)
                ;
            // Stream and inverted sample add up to 0; while the stream is silent, the sample is heard alone.
            (right[i] == 0 ? heard : right[i] == opposite[1][frame] ? silent : wrong)++;
        }
    }
    EXPECT_GT(heard, 0);
    EXPECT_GT(silent, 0);
    EXPECT_LT(wrong, 100 * 64) << "only in fades";
    slow.readMs = 0;
    for (ZIRK::Sound *stream : streams)
        EXPECT_EQ(stream->release(), ZIRK_OK);
}

TEST(LateStream, EndsOnTime)
{
    SleepyFile file(0.25f, 2);
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    ZIRK::Sound *stream = nullptr;
    ZIRK_CREATESOUNDEXINFO info = file.info(false);
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &stream), ZIRK_OK);
    engine->lockDSP();
    ZIRK::Channel *const channels[] = {engine.play(stream), engine.play(engine.sound(mono(Samples(2 * kRate, 0.25f))))};
    engine->unlockDSP();
    engine.renderBlocks(kRate / 512);
    file.setAsleep(true);
    bool playing = true;
    for (int block = kRate / 512; playing && block <= 2 * kRate / 512; ++block)
    {
        engine.renderBlocks(1);
        EXPECT_EQ(channels[0]->isPlaying(&playing), ZIRK_OK);
        EXPECT_EQ(playing, block < 2 * kRate / 512) << block;
    }
    for (ZIRK::Channel *channel : channels)
        EXPECT_EQ(channel->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK)
            << "a new loop mode doesn't restart a sound that has ended";
    file.setAsleep(false);
    EXPECT_EQ(peak(engine.renderBlocks(100).left()), 0);
    for (ZIRK::Channel *channel : channels)
        EXPECT_EQ(channel->isPlaying(&playing), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(stream->release(), ZIRK_OK);
}

// While the disk is busy, all streams from disk are late.
TEST(LateStream, ABusyDiskDoesNotDelayStreamsOfTheHostsFiles)
{
    const std::string path = testing::TempDir() + "late.wav";
    std::ofstream(path, std::ios::binary) << SleepyFile(0.25f).bytes;
    SleepyFile healthy(0.5f);
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    ZIRK::Sound *fromDisk = nullptr, *fromHost = nullptr;
    ZIRK_CREATESOUNDEXINFO info = healthy.info(false);
    ASSERT_EQ(engine->createSound(path.c_str(), ZIRK_CREATESTREAM, nullptr, &fromDisk), ZIRK_OK);
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &fromHost), ZIRK_OK);
    engine.play(fromDisk);
    engine.play(fromHost);
    engine.renderBlocks(2);
    EXPECT_EQ(ZIRK_File_SetDiskBusy(1), ZIRK_OK);
    // Whenever this thread waits for a thread of the engine, that thread may read, so that the other stream may be
    // heard for a moment.
    const std::vector<float> heard = listLevels(engine, fromHost, 200);
    EXPECT_EQ(heard.front(), 0.75f);
    EXPECT_EQ(*std::min_element(heard.begin(), heard.end()), 0.5f);
    EXPECT_EQ(ZIRK_File_SetDiskBusy(0), ZIRK_OK);
    EXPECT_EQ(fromDisk->release(), ZIRK_OK);
    EXPECT_EQ(fromHost->release(), ZIRK_OK);
    std::filesystem::remove(path);
}

TEST(LateStream, ASlowLoadDoesNotBlockTheSeekOfAnother)
{
    SleepyFile late(0.25f), healthy(0.5f);
    OfflineEngine engine;
    const auto open = [&](SleepyFile &file, ZIRK_MODE mode)
    {
        ZIRK_CREATESOUNDEXINFO info = file.info(false);
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(engine->createSound("", ZIRK_NONBLOCKING | mode, &info, &sound), ZIRK_OK);
        return sound;
    };
    const auto isReady = [](ZIRK::Sound *sound)
    {
        ZIRK_OPENSTATE state = ZIRK_OPENSTATE_ERROR;
        EXPECT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
        return state == ZIRK_OPENSTATE_READY || state == ZIRK_OPENSTATE_PLAYING;
    };
    ZIRK::Sound *stream = open(healthy, ZIRK_CREATESTREAM);
    EXPECT_TRUE(waitUntil([&] { return isReady(stream); }));
    late.setAsleep(true);
    ZIRK::Sound *level = open(late, ZIRK_CREATESAMPLE);
    ZIRK::Channel *channel = engine.play(stream);
    engine.renderBlocks(2);
    EXPECT_EQ(channel->setPosition(kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_TRUE(waitUntil([&] { return isReady(stream); })) << "the seek";
    EXPECT_FALSE(isReady(level));
    EXPECT_EQ(peak(engine.renderBlocks(2).left()), 0.5f);
    late.setAsleep(false);
    EXPECT_EQ(level->release(), ZIRK_OK);
    EXPECT_EQ(stream->release(), ZIRK_OK);
}

// The update thread of the event runtime makes these calls as a host does.
TEST(LateStream, DoesNotBlockEventsThatSeekIt)
{
    SleepyFile file(0.25f);
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    SystemI *system = nullptr;
    ASSERT_EQ(SystemI::validate(engine.system(), &system, nullptr), ZIRK_OK);
    ZIRK_CREATESOUNDEXINFO info = file.info(false);
    ZIRK::Sound *stream = nullptr;
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM | ZIRK_NONBLOCKING, &info, &stream), ZIRK_OK);
    const auto isReady = [&]
    {
        ZIRK_OPENSTATE state = ZIRK_OPENSTATE_ERROR;
        return stream->getOpenState(&state, nullptr, nullptr, nullptr) == ZIRK_OK && state == ZIRK_OPENSTATE_READY;
    };
    ASSERT_TRUE(waitUntil(isReady));
    file.setAsleep(true);

    struct Calls
    {
        ZIRK::Channel *channel;
        std::atomic<bool> areMade = false;
    } calls{engine.play(stream)};
    const auto make = [](void *argument)
    {
        Calls &calls = *static_cast<Calls *>(argument);
        EXPECT_EQ(calls.channel->setPosition(5 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(calls.channel->stop(), ZIRK_OK);
        calls.areMade = true;
        return ZIRK_OK;
    };
    Thread events;
    ASSERT_EQ(events.initThread("events", make, &calls, ZIRK_THREAD_TYPE_QUORIN_UPDATE, false, 0, system, false),
              ZIRK_OK);
    EXPECT_TRUE(waitUntil([&] { return calls.areMade.load(); }));
    file.setAsleep(false);
    EXPECT_EQ(events.closeThread(), ZIRK_OK);
    EXPECT_EQ(stream->release(), ZIRK_OK);
}

// With an offline output the host's thread refills the streams. It must not touch the file while another thread seeks
// in it.
TEST(LateStream, TakesANewLoopWhileItSeeks)
{
    std::mt19937 random(1);
    Samples noise, opposite;
    for (int i = 0; i < 4 * kRate; ++i)
    {
        noise.push_back(float(int(random() % 8192) - 4096) / 32768);
        opposite.push_back(-noise.back());
    }
    SleepyFile file(mono(noise));
    OfflineEngine engine;
    ZIRK_CREATESOUNDEXINFO info = file.info(false);
    ZIRK::Sound *stream = nullptr, *const sample = engine.sound(mono(opposite), kRate, ZIRK_LOOP_NORMAL);
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM | ZIRK_NONBLOCKING | ZIRK_LOOP_NORMAL, &info, &stream),
              ZIRK_OK);
    const auto isReady = [&]
    {
        ZIRK_OPENSTATE state = ZIRK_OPENSTATE_ERROR;
        EXPECT_EQ(stream->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
        return state == ZIRK_OPENSTATE_READY || state == ZIRK_OPENSTATE_PLAYING;
    };
    ASSERT_TRUE(waitUntil(isReady));
    ZIRK::Channel *const channels[] = {engine.play(stream), engine.play(sample)};
    EXPECT_EQ(peak(engine.renderBlocks(2).left()), 0);

    file.setAsleep(true);
    for (ZIRK::Channel *channel : channels)
    {
        EXPECT_EQ(channel->setPosition(2 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(channel->setLoopPoints(kRate, ZIRK_TIMEUNIT_PCM, 2 * kRate + 5000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    }
    EXPECT_FALSE(isReady());
    file.setAsleep(false);
    ASSERT_TRUE(waitUntil(isReady));
    EXPECT_EQ(peak(engine.renderBlocks(3 * kRate / 512).left()), 0);
    EXPECT_EQ(stream->release(), ZIRK_OK);
}

// The host's update waits for the thread that refills the stream, and that thread waits for the host's file.
TEST(LateStream, ItsFileCallbackMayCallTheEngineWhileTheHostWaits)
{
    SleepyFile file(0.25f);
    OfflineEngine engine({.isRealTime = true});
    ZIRK_CREATESOUNDEXINFO info = file.info(false);
    ZIRK::Sound *stream = nullptr;
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM | ZIRK_NONBLOCKING | ZIRK_LOOP_NORMAL, &info, &stream),
              ZIRK_OK);
    ZIRK::Channel *channel = nullptr;
    ASSERT_TRUE(waitUntil([&] { return engine->playSound(stream, nullptr, false, &channel) == ZIRK_OK; }));
    engine.renderBlocks(2);
    file.systemToQuery = engine.system();
    file.readMs = 20;
    int waits = 0;
    // The ring buffer already has data from after the new end.
    for (unsigned int end = 18000; end > 8000 && waits < 3; end -= 400)
    {
        file.isRead = false;
        EXPECT_EQ(channel->setLoopPoints(0, ZIRK_TIMEUNIT_PCM, end, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        for (int ms = 0; ms < 10 && !file.isRead; ++ms) // no read if the data is still in the file's buffer
            ZIRK_OS_Time_Sleep(1);
        waits += file.isRead;
        EXPECT_EQ(peak(engine.renderBlocks(1).left()), 0.25f);
    }
    EXPECT_GT(waits, 0);
    file.systemToQuery = nullptr;
    EXPECT_EQ(stream->release(), ZIRK_OK);
}

// The refill for the first loop is still running when the second loop is set. After the end of the second loop, the
// sound is louder.
TEST(LateStream, TakesANewLoopWhileItIsRefilled)
{
    constexpr unsigned int kEnd = kRate;
    Samples levels(4 * kRate, 0.25f);
    std::fill(levels.begin() + kEnd, levels.end(), 0.5f);
    SleepyFile file(mono(levels));
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->setSoftwareFormat(kRate, ZIRK_SPEAKERMODE_MONO, 0), ZIRK_OK);
    ASSERT_EQ(system->init(32, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK::ChannelGroup *master = nullptr;
    ZIRK::DSP *head = nullptr;
    ASSERT_EQ(system->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(master->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &head), ZIRK_OK);
    ASSERT_EQ(head->setMeteringEnabled(false, true), ZIRK_OK);
    ZIRK_CREATESOUNDEXINFO info = file.info(false);
    ZIRK::Sound *stream = nullptr;
    ASSERT_EQ(system->createSound("", ZIRK_CREATESTREAM | ZIRK_NONBLOCKING | ZIRK_LOOP_NORMAL, &info, &stream),
              ZIRK_OK);
    ZIRK::Channel *channel = nullptr;
    ASSERT_TRUE(waitUntil([&] { return system->playSound(stream, nullptr, false, &channel) == ZIRK_OK; }));
    const auto position = [&]
    {
        unsigned int now = 0;
        EXPECT_EQ(system->update(), ZIRK_OK);
        EXPECT_EQ(channel->getPosition(&now, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        return now;
    };
    const auto setLoop = [&](unsigned int end)
    { EXPECT_EQ(channel->setLoopPoints(0, ZIRK_TIMEUNIT_PCM, end - 1, ZIRK_TIMEUNIT_PCM), ZIRK_OK); };
    const StreamVoice *const voice = reinterpret_cast<Stream *>(stream)->mVoice;
    for (bool isInTime = false; !isInTime;) // repeated if the machine is too busy
    {
        setLoop(4 * kRate);
        ASSERT_TRUE(waitUntil([&] { return position() < kEnd / 2; }));
        unsigned int from = 0;
        ASSERT_TRUE(waitUntil([&] { return (from = position()) > kEnd * 3 / 4; }));
        const uint32_t start = nowMs();
        file.setAsleep(true);
        setLoop(kEnd + kRate / 10);
        ZIRK_OS_Time_Sleep(20);
        setLoop(kEnd);
        file.setAsleep(false);
        ASSERT_TRUE(waitUntil([&] { return !voice->isRefillPending(); }));
        isInTime = from + (nowMs() - start + 20) * kRate / 1000 < kEnd;
        float loudest = 0;
        while (nowMs() - start < 500)
        {
            ZIRK_DSP_METERING_INFO heard = {};
            position();
            EXPECT_EQ(head->getMeteringInfo(nullptr, &heard), ZIRK_OK);
            loudest = std::max(loudest, heard.peaklevel[0]);
            ZIRK_OS_Time_Sleep(1);
        }
        EXPECT_TRUE(loudest < 0.3f || !isInTime) << loudest;
    }
    EXPECT_EQ(system->release(), ZIRK_OK);
}

// Two layers of a song, one the inverse of the other: what is heard shows how far they are apart.
TEST(LateStream, LayersThatSeekTogetherStayInSync)
{
    std::mt19937 random(1);
    Samples noise, opposite;
    for (int i = 0; i < 4 * kRate; ++i)
    {
        noise.push_back(float(int(random() % 8192) - 4096) / 32768);
        opposite.push_back(-noise.back());
    }
    SleepyFile files[] = {SleepyFile(mono(noise)), SleepyFile(mono(opposite))};
    files[1].readMs = 5;
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->init(32, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    std::atomic<float> loudest = 0;
    ZIRK_DSP_DESCRIPTION meterUnit = {};
    meterUnit.sdkversion = ZIRK_DSP_SDK_VERSION;
    meterUnit.numinputbuffers = meterUnit.numoutputbuffers = 1;
    meterUnit.userdata = &loudest;
    meterUnit.read = [](ZIRK_DSP_STATE *state, float *in, float *out, unsigned int length, int channels, int *)
    {
        void *heard = nullptr;
        state->functions->getuserdata(state, &heard);
        for (unsigned int i = 0; i < length * unsigned(channels); ++i)
        {
            out[i] = in[i];
            if (std::abs(in[i]) > *static_cast<std::atomic<float> *>(heard))
                *static_cast<std::atomic<float> *>(heard) = std::abs(in[i]);
        }
        return ZIRK_OK;
    };
    ZIRK::DSP *unit = nullptr;
    ZIRK::ChannelGroup *master = nullptr;
    ASSERT_EQ(system->createDSP(&meterUnit, &unit), ZIRK_OK);
    ASSERT_EQ(system->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);

    ZIRK::Sound *layers[2] = {};
    for (int i = 0; i < 2; ++i)
    {
        ZIRK_CREATESOUNDEXINFO info = files[i].info(false);
        ASSERT_EQ(system->createSound("", ZIRK_CREATESTREAM | ZIRK_NONBLOCKING, &info, &layers[i]), ZIRK_OK);
    }
    const auto areReady = [&]
    {
        EXPECT_EQ(system->update(), ZIRK_OK);
        return std::all_of(layers, layers + 2,
                           [](ZIRK::Sound *layer)
                           {
                               ZIRK_OPENSTATE state = ZIRK_OPENSTATE_ERROR;
                               EXPECT_EQ(layer->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
                               return state == ZIRK_OPENSTATE_READY || state == ZIRK_OPENSTATE_PLAYING;
                           });
    };
    ASSERT_TRUE(waitUntil(areReady));
    ZIRK::Channel *channels[2] = {};
    const auto play = [&]
    {
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(system->playSound(layers[i], nullptr, true, &channels[i]), ZIRK_OK);
        ASSERT_EQ(system->lockDSP(), ZIRK_OK);
        for (ZIRK::Channel *channel : channels)
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        ASSERT_EQ(system->unlockDSP(), ZIRK_OK);
    };
    const auto playAgain = [&]
    {
        ASSERT_EQ(system->lockDSP(), ZIRK_OK);
        for (ZIRK::Channel *channel : channels)
            EXPECT_EQ(channel->stop(), ZIRK_OK);
        ASSERT_EQ(system->unlockDSP(), ZIRK_OK);
        play();
    };
    const auto seek = [&]
    {
        ASSERT_EQ(system->lockDSP(), ZIRK_OK);
        for (ZIRK::Channel *channel : channels)
            EXPECT_EQ(channel->setPosition(2 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        ASSERT_EQ(system->unlockDSP(), ZIRK_OK);
    };
    const auto arePlaying = [&]
    {
        unsigned int positions[2] = {};
        for (int i = 0; i < 2; ++i)
            channels[i]->getPosition(&positions[i], ZIRK_TIMEUNIT_PCM);
        const auto hasPlayedOn = [](unsigned int position) { return position % (2 * kRate) > 2000; };
        return areReady() && hasPlayedOn(positions[0]) && hasPlayedOn(positions[1]);
    };
    play();
    ASSERT_TRUE(waitUntil(arePlaying));
    for (const std::function<void()> &call : {std::function<void()>(playAgain), std::function<void()>(seek)})
        // Repeated, as the layers don't wait for each other for ever on a busy machine.
        for (uint32_t ms = UINT32_MAX; ms > 300;)
        {
            loudest = 0;
            const uint32_t start = nowMs();
            call();
            ASSERT_TRUE(waitUntil(areReady));
            ms = nowMs() - start;
            ASSERT_TRUE(waitUntil(arePlaying));
            EXPECT_TRUE(loudest == 0 || ms > 300) << loudest;
        }
    EXPECT_EQ(system->release(), ZIRK_OK);
}

// The host seeks in a line of dialogue, and at the same time in a paused song from a slow disk. The line must not wait
// for the song.
TEST(LateStream, DoesNotDelayOtherStreamsWhilePaused)
{
    SleepyFile files[] = {SleepyFile(0.25f), SleepyFile(0.5f)};
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->init(32, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK::Sound *dialogue = nullptr, *song = nullptr;
    ZIRK::Channel *dialogueChannel = nullptr, *songChannel = nullptr;
    ZIRK_CREATESOUNDEXINFO infos[] = {files[0].info(false), files[1].info(false)};
    ASSERT_EQ(system->createSound("", ZIRK_CREATESTREAM | ZIRK_NONBLOCKING, &infos[0], &dialogue), ZIRK_OK);
    ASSERT_EQ(system->createSound("", ZIRK_CREATESTREAM | ZIRK_NONBLOCKING, &infos[1], &song), ZIRK_OK);
    const auto isReady = [&](ZIRK::Sound *sound)
    {
        EXPECT_EQ(system->update(), ZIRK_OK);
        ZIRK_OPENSTATE state = ZIRK_OPENSTATE_ERROR;
        EXPECT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
        return state == ZIRK_OPENSTATE_READY || state == ZIRK_OPENSTATE_PLAYING;
    };
    ASSERT_TRUE(waitUntil([&] { return isReady(dialogue) && isReady(song); }));
    ASSERT_EQ(system->playSound(dialogue, nullptr, false, &dialogueChannel), ZIRK_OK);
    ASSERT_EQ(system->playSound(song, nullptr, true, &songChannel), ZIRK_OK);

    uint32_t ms = UINT32_MAX;
    for (int i = 0; i < 5 && ms > 400; ++i) // repeated, as the machine may be busy
    {
        ASSERT_EQ(dialogueChannel->setPosition(2 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        files[1].setAsleep(true);
        ASSERT_EQ(songChannel->setPosition(2 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        const uint32_t start = nowMs();
        const auto isPlayingOn = [&]
        {
            EXPECT_EQ(system->update(), ZIRK_OK);
            unsigned int position = 0;
            EXPECT_EQ(dialogueChannel->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            return position > 2 * kRate;
        };
        EXPECT_TRUE(waitUntil(isPlayingOn));
        ms = nowMs() - start;
        files[1].setAsleep(false);
        ASSERT_TRUE(waitUntil([&] { return isReady(dialogue) && isReady(song); }));
    }
    EXPECT_LE(ms, 400u);
    EXPECT_EQ(system->release(), ZIRK_OK);
}

TEST(LateStream, ReadDataDoesNotBlockUpdates)
{
    SleepyFile slow(0.25f), healthy(0.5f);
    OfflineEngine engine;
    ZIRK::Sound *read = nullptr, *played = nullptr;
    ZIRK_CREATESOUNDEXINFO info = slow.info(false);
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM | ZIRK_OPENONLY, &info, &read), ZIRK_OK);
    info = healthy.info(false);
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &played), ZIRK_OK);
    engine.play(played);
    slow.readMs = 4;
    std::atomic<bool> done = false;
    std::thread reader(
        [&]
        {
            std::vector<char> all(slow.bytes.size());
            unsigned int got = 0;
            EXPECT_EQ(read->readData(all.data(), 5 * kRate * 4, &got), ZIRK_OK);
            EXPECT_EQ(got, 5u * kRate * 4);
            done = true;
        });
    EXPECT_TRUE(waitUntil([&] { return slow.position > 100'000; }));
    int updates = 0;
    for (unsigned int length = 0; !done; ++updates)
    {
        engine.renderBlocks(1);
        // Calls on other sounds must not wait, either.
        EXPECT_EQ(played->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    }
    reader.join();
    EXPECT_GT(updates, 5);
    EXPECT_EQ(read->release(), ZIRK_OK);
    EXPECT_EQ(played->release(), ZIRK_OK);
}

TEST(LateStream, StopsReadingWhenReleased)
{
    SleepyFile slow(0.25f, 100);
    slow.readMs = 100;
    OfflineEngine engine;
    const LogCapture errors(ZIRK_DEBUG_LEVEL_ERROR);
    ZIRK_CREATESOUNDEXINFO info = slow.info(false);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound("", ZIRK_NONBLOCKING | ZIRK_CREATESAMPLE, &info, &sound), ZIRK_OK);
    EXPECT_TRUE(waitUntil([&] { return slow.position > 100'000; }));
    EXPECT_EQ(sound->release(), ZIRK_OK);
    EXPECT_LT(slow.position, slow.bytes.size());
    EXPECT_EQ(errors.text(), "") << "the file is good";
}
