// Tests of streams whose data comes too late while the game runs. Such a stream is silent until its data comes, and all
// other sounds must play as usual.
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

// A file of the host, whose bytes are in memory. While the file is asleep, each read waits.
struct SleepyFile
{
    // Makes a stereo WAV file in which each sample is `level`.
    explicit SleepyFile(float level, int seconds = 10)
        : SleepyFile(stereo(Samples(seconds * kRate, level), Samples(seconds * kRate, level)))
    {
    }
    explicit SleepyFile(const Signal &signal) : SleepyFile(makeWav(signal, kRate)) {}
    explicit SleepyFile(std::string fileBytes) : bytes(std::move(fileBytes)) {}
    ~SleepyFile()
    {
        if (answerThread.joinable())
            answerThread.join();
    }

    void setAsleep(bool isNowAsleep)
    {
        std::lock_guard lock(mutex);
        isAsleep = isNowAsleep;
        awakeCondition.notify_all();
    }
    void waitUntilAwake()
    {
        std::unique_lock lock(mutex);
        awakeCondition.wait(lock, [this] { return !isAsleep; });
    }
    ZIRK_RESULT read(unsigned int offset, void *buffer, unsigned int size, unsigned int *bytesRead)
    {
        *bytesRead = 0;
        wasRead = true;
        ++readCount;
        if (isEjected)
            return ZIRK_ERR_MEDIA_EJECTED;
        offset = std::min(offset, unsigned(bytes.size()));
        *bytesRead = unsigned(std::min<size_t>(size, bytes.size() - offset));
        std::memcpy(buffer, bytes.data() + offset, *bytesRead);
        if (readMs)
            ZIRK_OS_Time_Sleep(readMs);
        if (ZIRK::System *const engine = systemToQuery)
        {
            int playingCount = 0, audibleCount = 0;
            EXPECT_EQ(engine->getChannelsPlaying(&playingCount, &audibleCount), ZIRK_OK);
        }
        position = offset + *bytesRead;
        return *bytesRead == size ? ZIRK_OK : ZIRK_ERR_FILE_EOF;
    }

    // Returns the settings with which createSound reads this file: with userasyncread if `isAsynchronous` is true,
    // otherwise with userread.
    ZIRK_CREATESOUNDEXINFO soundInfo(bool isAsynchronous)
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
        if (isAsynchronous)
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
                const bool mustAnswerLater = self->isAsleep;
                lock.unlock();
                if (mustAnswerLater)
                    self->answerThread = std::thread(answer);
                else
                    answer();
                return ZIRK_OK;
            };
            return info;
        }
        info.userread = [](void *, void *buffer, unsigned int size, unsigned int *bytesRead, void *file)
        {
            SleepyFile *const self = static_cast<SleepyFile *>(file);
            self->waitUntilAwake();
            return self->read(self->position, buffer, size, bytesRead);
        };
        info.userseek = [](void *, unsigned int position, void *file)
        {
            static_cast<SleepyFile *>(file)->position = position;
            return ZIRK_OK;
        };
        return info;
    }

    const std::string bytes;
    std::atomic<unsigned int> position = 0;              // in bytes: the end of the last read, or the target of a seek
    std::atomic<int> readMs = 0;                         // ms that each read takes
    std::atomic<bool> wasRead = false;                   // true after each read; a test may set it to false again
    std::atomic<int> readCount = 0;                      // number of all reads
    std::atomic<bool> isEjected = false;                 // true: each read fails with ZIRK_ERR_MEDIA_EJECTED
    std::atomic<ZIRK::System *> systemToQuery = nullptr; // system that each read calls, or null
    bool isAsleep = false;                               // guarded by `mutex`
    std::mutex mutex;
    std::condition_variable awakeCondition;
    std::thread answerThread; // answers the asynchronous read that came while the file was asleep
};

// Returns whether the buffer of the stream's file lacks some of the next `bytes` bytes. Takes the stream's lock,
// because normally only the stream thread may call File::isStarving.
bool isStarving(SoundI &stream, uint32_t bytes)
{
    const StreamCrit update(stream.mSystem, stream.streamLock());
    return stream.mCodec->mFile->isStarving(bytes);
}

// Renders `blocks` blocks, and lists the levels that are heard: one entry for each change, without the fades. Before
// each block, the function waits until the data of all `healthyStreams` has arrived.
std::vector<float> listLevels(OfflineEngine &engine, const std::vector<ZIRK::Sound *> &healthyStreams, int blocks)
{
    SystemI *system = nullptr;
    EXPECT_EQ(SystemI::validate(engine.system(), &system, nullptr), ZIRK_OK);
    std::vector<float> levels;
    for (int i = 0; i < blocks; ++i)
    {
        system->refillStreams(true); // the stream thread may be late on a busy machine
        for (ZIRK::Sound *stream : healthyStreams)
        {
            SoundI *implementation = nullptr;
            EXPECT_EQ(SoundI::validate(stream, &implementation, nullptr), ZIRK_OK);
            EXPECT_TRUE(waitUntil([&] { return !isStarving(*implementation, UINT32_MAX); }));
        }
        for (float previousSample = -1; float sample : engine.renderBlocks(1).left())
            if (std::exchange(previousSample, sample) == sample && (levels.empty() || levels.back() != sample))
                levels.push_back(sample);
    }
    return levels;
}
} // namespace

// Two streams wait for their files and are silent. The third one, whose file is always ready, must continue to play.
TEST(LateStream, DoesNotInterruptOtherStreams)
{
    for (const char *reason : {"asynchronous reads are answered late", "synchronous reads are slow"})
    {
        SCOPED_TRACE(reason);
        SleepyFile lateFiles[2] = {SleepyFile(0.25f), SleepyFile(0.125f)}, healthyFile(0.5f);
        OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
        ZIRK::Sound *streams[3];
        const bool isAsynchronous = std::string(reason).ends_with("late");
        for (int i = 0; i < 3; ++i)
        {
            ZIRK_CREATESOUNDEXINFO info = (i < 2 ? lateFiles[i] : healthyFile).soundInfo(isAsynchronous && i < 2);
            ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL, &info, &streams[i]), ZIRK_OK);
            engine.play(streams[i]);
        }
        engine.renderBlocks(2);
        lateFiles[0].setAsleep(true);
        lateFiles[1].setAsleep(true);
        const std::vector<float> levelsWhileLate = listLevels(engine, {streams[2]}, 200);
        EXPECT_EQ(levelsWhileLate.front(), 0.875f);
        EXPECT_EQ(levelsWhileLate.back(), 0.5f);
        EXPECT_LE(levelsWhileLate.size(), 3u) << "each pauses once";
        lateFiles[0].setAsleep(false);
        lateFiles[1].setAsleep(false);
        EXPECT_EQ(listLevels(engine, {std::begin(streams), std::end(streams)}, 60).back(), 0.875f);
        for (ZIRK::Sound *stream : streams)
            EXPECT_EQ(stream->release(), ZIRK_OK);
    }
}

// The stream plays noise, and a sample plays the same noise inverted. Nothing is heard while both are in sync. The
// noise has three channels of 16 bits, so a frame (one sample of each channel) has 6 bytes. The data that is read from
// the file may therefore end in the middle of such a frame.
TEST(LateStream, ResumesAtThePositionThatItWouldHaveReached)
{
    std::mt19937 random(1);
    Signal noise{{}, 3}, inverted{{}, 3};
    std::vector<int32_t> noiseIntegers;
    for (int i = 0; i < 3 * 10 * kRate; ++i)
    {
        noiseIntegers.push_back(int(random() % 8192) - 4096);
        noise.samples.push_back(float(noiseIntegers.back()) / 32768);
        inverted.samples.push_back(-noise.samples.back());
    }
    for (const char *reason :
         {"the file is asleep", "the medium is ejected", "the medium is ejected in the middle of a coded FLAC frame"})
    {
        SCOPED_TRACE(reason);
        const bool isEjected = strstr(reason, "ejected"), isFlac = strstr(reason, "coded");
        SleepyFile file(isFlac ? makeFlac(noiseIntegers, {.channels = 3, .rate = kRate}) : makeWav(noise, kRate));
        OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
        ZIRK_CREATESOUNDEXINFO info = file.soundInfo(false);
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &sound), ZIRK_OK);
        SoundI *implementation = nullptr;
        ASSERT_EQ(SoundI::validate(sound, &implementation, nullptr), ZIRK_OK);
        ZIRK::Channel *const stream = engine.playPaused(sound), *const sample = engine.play(engine.sound(inverted));
        EXPECT_EQ(stream->setPaused(false), ZIRK_OK);
        // Renders `blocks` blocks and returns their peak.
        const auto renderPeak = [&](int blocks, bool waitsForFile = true)
        {
            float loudest = 0;
            for (int i = 0; i < blocks; ++i)
            {
                if (waitsForFile)
                {
                    EXPECT_TRUE(waitUntil([&] { return !isStarving(*implementation, UINT32_MAX); }));
                }
                // The stream thread may be late on a busy machine.
                static_cast<SystemI *>(implementation->mSystem)->refillStreams(true);
                loudest = std::max(loudest, peak(engine.renderBlocks(1).left()));
            }
            return loudest;
        };
        EXPECT_EQ(renderPeak(20), 0);
        for (int blocks = 10; isEjected && blocks < 30; blocks += 3)
        {
            file.isEjected = true;
            EXPECT_EQ(renderPeak(blocks, false), 0) << "the ring buffer has data for that long";
            file.isEjected = false;
            EXPECT_EQ(renderPeak(40), 0) << blocks;
        }
        isEjected ? void(file.isEjected = true) : file.setAsleep(true);
        EXPECT_GT(renderPeak(150, false), 0);
        isEjected ? void(file.isEjected = false) : file.setAsleep(false);
        EXPECT_TRUE(waitUntil([&] { return renderPeak(1) == 0; }));
        EXPECT_EQ(renderPeak(100), 0);
        unsigned int positions[2] = {};
        EXPECT_EQ(stream->getPosition(&positions[0], ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(sample->getPosition(&positions[1], ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(positions[0], positions[1]);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// Even a small read may take long. If a decoder needs only a few bytes at a time, it must get them from a buffer, and
// not read from the file each time.
TEST(LateStream, OpensWithFewReads)
{
    std::mt19937 random(1);
    std::vector<int32_t> noise;
    for (int i = 0; i < 4 * kRate; ++i)
        noise.push_back(int(random() % 4096) - 2048);
    SleepyFile file(makeFlac(noise, {.channels = 4, .rate = kRate}));
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    ZIRK_CREATESOUNDEXINFO info = file.soundInfo(false);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &sound), ZIRK_OK);
    EXPECT_LE(file.readCount, 24) << "for 110 KB";
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// The reads of a stream fail for some time, and then they work again. The stream must then refill its whole ring
// buffer, even if no memory is free.
TEST(LateStream, ResumesWithoutFreeMemory)
{
    static std::atomic<bool> isOutOfMemory;
    isOutOfMemory = false;
    const auto allocate = [](unsigned size, ZIRK_MEMORY_TYPE, const char *)
    { return isOutOfMemory ? nullptr : std::malloc(size); };
    const auto release = [](void *memory, ZIRK_MEMORY_TYPE, const char *) { std::free(memory); };
    ASSERT_EQ(ZIRK_Memory_Initialize(nullptr, 0, allocate, nullptr, release, ~0u), ZIRK_OK);
    {
        SleepyFile file(0.25f);
        OfflineEngine engine;
        ZIRK_CREATESOUNDEXINFO info = file.soundInfo(false);
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &sound), ZIRK_OK);
        engine.play(sound);
        EXPECT_EQ(engine.renderBlocks(20).left().back(), 0.25f);
        file.isEjected = true;
        EXPECT_EQ(engine.renderBlocks(150).left().back(), 0);
        isOutOfMemory = true;
        file.isEjected = false;
        EXPECT_EQ(engine.renderBlocks(50).left().back(), 0.25f);
        isOutOfMemory = false;
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
    EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, ~0u), ZIRK_OK);
}

// A healthy stream plays noise on the left, and a stream from a slow file plays noise on the right. A sample plays the
// same noise inverted, so nothing is heard while all three are in sync. At the end of each loop, the slow stream must
// read the start of the loop from its file again. Meanwhile its ring buffer becomes empty. The slow stream must then be
// silent, and afterwards continue in sync. The healthy stream must play without a gap.
TEST(LateStream, IsSilentWhileItWaitsForTheStartOfItsLoop)
{
    std::mt19937 random(1);
    Samples noise[2], inverted[2], silence(4 * kRate, 0);
    for (int i = 0; i < 4 * kRate; ++i)
        for (int side : {0, 1})
        {
            noise[side].push_back(float(int(random() % 8192) - 4096) / 32768);
            inverted[side].push_back(-noise[side].back());
        }
    SleepyFile healthyFile(stereo(noise[0], silence)), slowFile(stereo(silence, noise[1]));
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    ZIRK::Sound *streams[2];
    for (SleepyFile *file : {&healthyFile, &slowFile})
    {
        ZIRK_CREATESOUNDEXINFO info = file->soundInfo(false);
        ZIRK::Sound *&stream = streams[file == &slowFile];
        ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL, &info, &stream), ZIRK_OK);
    }
    ZIRK::Sound *const sample = engine.sound(stereo(inverted[0], inverted[1]));
    EXPECT_EQ(sample->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK);
    for (ZIRK::Sound *sound : {sample, streams[0], streams[1]})
        EXPECT_EQ(sound->setLoopPoints(kRate / 2, ZIRK_TIMEUNIT_PCM, 3 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    engine->lockDSP();
    for (ZIRK::Sound *sound : {sample, streams[0], streams[1]})
        engine.play(sound);
    engine->unlockDSP();

    const auto startTime = std::chrono::steady_clock::now();
    int wrong = 0, silent = 0, correct = 0; // numbers of frames of the slow stream
    for (int block = 0; block < 8 * kRate / 512; ++block)
    {
        if (block == kRate / 512)
            slowFile.readMs = 500;
        std::this_thread::sleep_until(startTime + std::chrono::microseconds(block * 512'000'000ll / kRate));
        const Signal out = engine.renderBlocks(1);
        EXPECT_EQ(peak(out.left()), 0) << "the healthy one, in block " << block;
        const Samples heard = out.right();
        const int64_t blockStart = int64_t(block) * 512;
        for (int i = 0; i < 512; ++i)
        {
            int64_t frame = blockStart + i;
            for (; frame > 3 * kRate; frame -= 3 * kRate + 1 - kRate / 2)
                ;
            // The stream and the inverted sample add up to 0. While the stream is silent, only the sample is heard.
            (heard[i] == 0 ? correct : heard[i] == inverted[1][frame] ? silent : wrong)++;
        }
    }
    EXPECT_GT(correct, 0);
    EXPECT_GT(silent, 0);
    EXPECT_LT(wrong, 100 * 64) << "only in fades";
    slowFile.readMs = 0;
    for (ZIRK::Sound *stream : streams)
        EXPECT_EQ(stream->release(), ZIRK_OK);
}

// The file is asleep during the second half of the sound, so the stream becomes silent. But the stream must end
// together with a sample of the same length.
TEST(LateStream, EndsOnTime)
{
    SleepyFile file(0.25f, 2);
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    ZIRK::Sound *stream = nullptr;
    ZIRK_CREATESOUNDEXINFO info = file.soundInfo(false);
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &stream), ZIRK_OK);
    engine->lockDSP();
    ZIRK::Channel *const channels[] = {engine.play(stream), engine.play(engine.sound(mono(Samples(2 * kRate, 0.25f))))};
    engine->unlockDSP();
    engine.renderBlocks(kRate / 512);
    file.setAsleep(true);
    bool isPlaying = true;
    for (int block = kRate / 512; isPlaying && block <= 2 * kRate / 512; ++block)
    {
        engine.renderBlocks(1);
        EXPECT_EQ(channels[0]->isPlaying(&isPlaying), ZIRK_OK);
        EXPECT_EQ(isPlaying, block < 2 * kRate / 512) << block;
    }
    for (ZIRK::Channel *channel : channels)
        EXPECT_EQ(channel->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK)
            << "a new loop mode doesn't restart a sound that has ended";
    file.setAsleep(false);
    EXPECT_EQ(peak(engine.renderBlocks(100).left()), 0);
    for (ZIRK::Channel *channel : channels)
        EXPECT_EQ(channel->isPlaying(&isPlaying), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(stream->release(), ZIRK_OK);
}

// While the host reserves the disk with ZIRK_File_SetDiskBusy, streams from disk get no data. A stream that the host
// reads with its own callbacks must continue to play.
TEST(LateStream, ABusyDiskDoesNotDelayStreamsOfTheHostsFiles)
{
    const std::string path = testing::TempDir() + "late.wav";
    std::ofstream(path, std::ios::binary) << SleepyFile(0.25f).bytes;
    SleepyFile healthyFile(0.5f);
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    ZIRK::Sound *fromDisk = nullptr, *fromHost = nullptr;
    ZIRK_CREATESOUNDEXINFO info = healthyFile.soundInfo(false);
    ASSERT_EQ(engine->createSound(path.c_str(), ZIRK_CREATESTREAM, nullptr, &fromDisk), ZIRK_OK);
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &fromHost), ZIRK_OK);
    engine.play(fromDisk);
    engine.play(fromHost);
    engine.renderBlocks(2);
    EXPECT_EQ(ZIRK_File_SetDiskBusy(1), ZIRK_OK);
    // Whenever this thread waits for a thread of the engine, that thread may read from the disk. So `fromDisk` may be
    // heard for a moment.
    const std::vector<float> levels = listLevels(engine, {fromHost}, 200);
    EXPECT_EQ(levels.front(), 0.75f);
    EXPECT_EQ(*std::min_element(levels.begin(), levels.end()), 0.5f);
    EXPECT_EQ(ZIRK_File_SetDiskBusy(0), ZIRK_OK);
    EXPECT_EQ(fromDisk->release(), ZIRK_OK);
    EXPECT_EQ(fromHost->release(), ZIRK_OK);
    std::filesystem::remove(path);
}

TEST(LateStream, ASlowLoadDoesNotBlockTheSeekOfAnotherSound)
{
    SleepyFile slowFile(0.25f), healthyFile(0.5f);
    OfflineEngine engine;
    const auto openInBackground = [&](SleepyFile &file, ZIRK_MODE mode)
    {
        ZIRK_CREATESOUNDEXINFO info = file.soundInfo(false);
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
    ZIRK::Sound *stream = openInBackground(healthyFile, ZIRK_CREATESTREAM);
    EXPECT_TRUE(waitUntil([&] { return isReady(stream); }));
    slowFile.setAsleep(true);
    ZIRK::Sound *slowSample = openInBackground(slowFile, ZIRK_CREATESAMPLE);
    ZIRK::Channel *channel = engine.play(stream);
    engine.renderBlocks(2);
    EXPECT_EQ(channel->setPosition(kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_TRUE(waitUntil([&] { return isReady(stream); })) << "the seek";
    EXPECT_FALSE(isReady(slowSample));
    EXPECT_EQ(peak(engine.renderBlocks(2).left()), 0.5f);
    slowFile.setAsleep(false);
    EXPECT_EQ(slowSample->release(), ZIRK_OK);
    EXPECT_EQ(stream->release(), ZIRK_OK);
}

// The update thread of the event runtime calls setPosition() and then stop() for the stream's channel. Both calls must
// return while the file is still asleep.
TEST(LateStream, DoesNotBlockEventsThatSeekIt)
{
    SleepyFile file(0.25f);
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    SystemI *system = nullptr;
    ASSERT_EQ(SystemI::validate(engine.system(), &system, nullptr), ZIRK_OK);
    ZIRK_CREATESOUNDEXINFO info = file.soundInfo(false);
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
        std::atomic<bool> haveReturned = false;
    } calls{engine.play(stream)};
    const auto makeCalls = [](void *argument)
    {
        Calls &calls = *static_cast<Calls *>(argument);
        EXPECT_EQ(calls.channel->setPosition(5 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(calls.channel->stop(), ZIRK_OK);
        calls.haveReturned = true;
        return ZIRK_OK;
    };
    Thread updateThread;
    ASSERT_EQ(
        updateThread.initThread("events", makeCalls, &calls, ZIRK_THREAD_TYPE_QUORIN_UPDATE, false, 0, system, false),
        ZIRK_OK);
    EXPECT_TRUE(waitUntil([&] { return calls.haveReturned.load(); }));
    file.setAsleep(false);
    EXPECT_EQ(updateThread.closeThread(), ZIRK_OK);
    EXPECT_EQ(stream->release(), ZIRK_OK);
}

// With an offline output, the host's thread refills the streams. This thread must not use the file while another thread
// seeks in it.
TEST(LateStream, TakesANewLoopWhileItSeeks)
{
    std::mt19937 random(1);
    Samples noise, inverted;
    for (int i = 0; i < 4 * kRate; ++i)
    {
        noise.push_back(float(int(random() % 8192) - 4096) / 32768);
        inverted.push_back(-noise.back());
    }
    SleepyFile file(mono(noise));
    OfflineEngine engine;
    ZIRK_CREATESOUNDEXINFO info = file.soundInfo(false);
    ZIRK::Sound *stream = nullptr, *const sample = engine.sound(mono(inverted), kRate, ZIRK_LOOP_NORMAL);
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

// System::update waits for the thread that refills the stream. That thread is in the host's file callback, which calls
// the engine. This must not end in a deadlock.
TEST(LateStream, ItsFileCallbackMayCallTheEngineWhileTheHostWaits)
{
    SleepyFile file(0.25f);
    OfflineEngine engine({.isRealTime = true});
    ZIRK_CREATESOUNDEXINFO info = file.soundInfo(false);
    ZIRK::Sound *stream = nullptr;
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM | ZIRK_NONBLOCKING | ZIRK_LOOP_NORMAL, &info, &stream),
              ZIRK_OK);
    ZIRK::Channel *channel = nullptr;
    ASSERT_TRUE(waitUntil([&] { return engine->playSound(stream, nullptr, false, &channel) == ZIRK_OK; }));
    engine.renderBlocks(2);
    file.systemToQuery = engine.system();
    file.readMs = 20;
    int rereadCount = 0; // number of loop changes after which the file was read again
    // The ring buffer already contains data from behind the new end of the loop. So the stream must refill this buffer.
    for (unsigned int loopEnd = 18000; loopEnd > 8000 && rereadCount < 3; loopEnd -= 400)
    {
        file.wasRead = false;
        EXPECT_EQ(channel->setLoopPoints(0, ZIRK_TIMEUNIT_PCM, loopEnd, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        for (int ms = 0; ms < 10 && !file.wasRead; ++ms) // no read if the data is still in the file's buffer
            ZIRK_OS_Time_Sleep(1);
        rereadCount += file.wasRead;
        EXPECT_EQ(peak(engine.renderBlocks(1).left()), 0.25f);
    }
    EXPECT_GT(rereadCount, 0);
    file.systemToQuery = nullptr;
    EXPECT_EQ(stream->release(), ZIRK_OK);
}

// The second loop is set while the ring buffer is still being refilled for the first one. The sound is louder after the
// end of the second loop: this part must not be heard.
TEST(LateStream, TakesANewLoopWhileItIsRefilled)
{
    constexpr unsigned int kSecondLoopEnd = kRate;
    Samples samples(4 * kRate, 0.25f);
    std::fill(samples.begin() + kSecondLoopEnd, samples.end(), 0.5f);
    SleepyFile file(mono(samples));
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
    ZIRK_CREATESOUNDEXINFO info = file.soundInfo(false);
    ZIRK::Sound *stream = nullptr;
    ASSERT_EQ(system->createSound("", ZIRK_CREATESTREAM | ZIRK_NONBLOCKING | ZIRK_LOOP_NORMAL, &info, &stream),
              ZIRK_OK);
    ZIRK::Channel *channel = nullptr;
    ASSERT_TRUE(waitUntil([&] { return system->playSound(stream, nullptr, false, &channel) == ZIRK_OK; }));
    const auto updateAndGetPosition = [&]
    {
        unsigned int position = 0;
        EXPECT_EQ(system->update(), ZIRK_OK);
        EXPECT_EQ(channel->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        return position;
    };
    const auto setLoop = [&](unsigned int loopEnd)
    { EXPECT_EQ(channel->setLoopPoints(0, ZIRK_TIMEUNIT_PCM, loopEnd - 1, ZIRK_TIMEUNIT_PCM), ZIRK_OK); };
    const StreamVoice *const voice = reinterpret_cast<Stream *>(stream)->mVoice;
    // isInTime: the ring buffer was refilled before the channel reached the end of the second loop. A busy machine may
    // be too slow for that, and then the test tries again.
    for (bool isInTime = false; !isInTime;)
    {
        setLoop(4 * kRate);
        ASSERT_TRUE(waitUntil([&] { return updateAndGetPosition() < kSecondLoopEnd / 2; }));
        unsigned int positionBefore = 0;
        ASSERT_TRUE(waitUntil([&] { return (positionBefore = updateAndGetPosition()) > kSecondLoopEnd * 3 / 4; }));
        const uint32_t startMs = nowMs();
        file.setAsleep(true);
        setLoop(kSecondLoopEnd + kRate / 10);
        ZIRK_OS_Time_Sleep(20);
        setLoop(kSecondLoopEnd);
        file.setAsleep(false);
        ASSERT_TRUE(waitUntil([&] { return !voice->isRefillPending(); }));
        isInTime = positionBefore + (nowMs() - startMs + 20) * kRate / 1000 < kSecondLoopEnd;
        float loudest = 0;
        while (nowMs() - startMs < 500)
        {
            ZIRK_DSP_METERING_INFO levels = {};
            updateAndGetPosition();
            EXPECT_EQ(head->getMeteringInfo(nullptr, &levels), ZIRK_OK);
            loudest = std::max(loudest, levels.peaklevel[0]);
            ZIRK_OS_Time_Sleep(1);
        }
        EXPECT_TRUE(loudest < 0.3f || !isInTime) << loudest;
    }
    EXPECT_EQ(system->release(), ZIRK_OK);
}

// The song has two layers, which play at the same time. The second layer is the first layer inverted, so nothing is
// heard while both play in sync.
TEST(LateStream, LayersThatSeekTogetherStayInSync)
{
    std::mt19937 random(1);
    Samples noise, inverted;
    for (int i = 0; i < 4 * kRate; ++i)
    {
        noise.push_back(float(int(random() % 8192) - 4096) / 32768);
        inverted.push_back(-noise.back());
    }
    SleepyFile files[] = {SleepyFile(mono(noise)), SleepyFile(mono(inverted))};
    files[1].readMs = 5;
    ZIRK::System *system = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(system->init(32, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    std::atomic<float> loudest = 0;
    ZIRK_DSP_DESCRIPTION meterDescription = {};
    meterDescription.sdkversion = ZIRK_DSP_SDK_VERSION;
    meterDescription.numinputbuffers = meterDescription.numoutputbuffers = 1;
    meterDescription.userdata = &loudest;
    meterDescription.read = [](ZIRK_DSP_STATE *state, float *in, float *out, unsigned int length, int channels, int *)
    {
        void *loudestSample = nullptr;
        state->functions->getuserdata(state, &loudestSample);
        for (unsigned int i = 0; i < length * unsigned(channels); ++i)
        {
            out[i] = in[i];
            if (std::abs(in[i]) > *static_cast<std::atomic<float> *>(loudestSample))
                *static_cast<std::atomic<float> *>(loudestSample) = std::abs(in[i]);
        }
        return ZIRK_OK;
    };
    ZIRK::DSP *meterUnit = nullptr;
    ZIRK::ChannelGroup *master = nullptr;
    ASSERT_EQ(system->createDSP(&meterDescription, &meterUnit), ZIRK_OK);
    ASSERT_EQ(system->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, meterUnit), ZIRK_OK);

    ZIRK::Sound *layers[2] = {};
    for (int i = 0; i < 2; ++i)
    {
        ZIRK_CREATESOUNDEXINFO info = files[i].soundInfo(false);
        ASSERT_EQ(system->createSound("", ZIRK_CREATESTREAM | ZIRK_NONBLOCKING, &info, &layers[i]), ZIRK_OK);
    }
    const auto areBothReady = [&]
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
    ASSERT_TRUE(waitUntil(areBothReady));
    ZIRK::Channel *channels[2] = {};
    const auto playBoth = [&]
    {
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(system->playSound(layers[i], nullptr, true, &channels[i]), ZIRK_OK);
        ASSERT_EQ(system->lockDSP(), ZIRK_OK);
        for (ZIRK::Channel *channel : channels)
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        ASSERT_EQ(system->unlockDSP(), ZIRK_OK);
    };
    const auto stopAndPlayBoth = [&]
    {
        ASSERT_EQ(system->lockDSP(), ZIRK_OK);
        for (ZIRK::Channel *channel : channels)
            EXPECT_EQ(channel->stop(), ZIRK_OK);
        ASSERT_EQ(system->unlockDSP(), ZIRK_OK);
        playBoth();
    };
    const auto seekBoth = [&]
    {
        ASSERT_EQ(system->lockDSP(), ZIRK_OK);
        for (ZIRK::Channel *channel : channels)
            EXPECT_EQ(channel->setPosition(2 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        ASSERT_EQ(system->unlockDSP(), ZIRK_OK);
    };
    const auto areBothPlaying = [&]
    {
        unsigned int positions[2] = {};
        for (int i = 0; i < 2; ++i)
            channels[i]->getPosition(&positions[i], ZIRK_TIMEUNIT_PCM);
        // A layer has started either at 0 or, after the seek, at 2 * kRate.
        const auto hasPlayed2000Frames = [](unsigned int position) { return position % (2 * kRate) > 2000; };
        return areBothReady() && hasPlayed2000Frames(positions[0]) && hasPlayed2000Frames(positions[1]);
    };
    playBoth();
    ASSERT_TRUE(waitUntil(areBothPlaying));
    for (const std::function<void()> &restart :
         {std::function<void()>(stopAndPlayBoth), std::function<void()>(seekBoth)})
        // Each layer waits for the other layer, but only for a limited time. If a busy machine needs longer, the test
        // tries again.
        for (uint32_t durationMs = UINT32_MAX; durationMs > 300;)
        {
            loudest = 0;
            const uint32_t startMs = nowMs();
            restart();
            ASSERT_TRUE(waitUntil(areBothReady));
            durationMs = nowMs() - startMs;
            ASSERT_TRUE(waitUntil(areBothPlaying));
            EXPECT_TRUE(loudest == 0 || durationMs > 300) << loudest;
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
    ZIRK_CREATESOUNDEXINFO infos[] = {files[0].soundInfo(false), files[1].soundInfo(false)};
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

    uint32_t delayMs = UINT32_MAX;
    for (int i = 0; i < 5 && delayMs > 400; ++i) // repeated because the machine may be busy
    {
        ASSERT_EQ(dialogueChannel->setPosition(2 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        files[1].setAsleep(true);
        ASSERT_EQ(songChannel->setPosition(2 * kRate, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        const uint32_t startMs = nowMs();
        const auto isPlayingAfterSeek = [&]
        {
            EXPECT_EQ(system->update(), ZIRK_OK);
            unsigned int position = 0;
            EXPECT_EQ(dialogueChannel->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            return position > 2 * kRate;
        };
        EXPECT_TRUE(waitUntil(isPlayingAfterSeek));
        delayMs = nowMs() - startMs;
        files[1].setAsleep(false);
        ASSERT_TRUE(waitUntil([&] { return isReady(dialogue) && isReady(song); }));
    }
    EXPECT_LE(delayMs, 400u);
    EXPECT_EQ(system->release(), ZIRK_OK);
}

TEST(LateStream, ReadDataDoesNotBlockUpdates)
{
    SleepyFile slowFile(0.25f), healthyFile(0.5f);
    OfflineEngine engine;
    ZIRK::Sound *readSound = nullptr, *playedSound = nullptr;
    ZIRK_CREATESOUNDEXINFO info = slowFile.soundInfo(false);
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM | ZIRK_OPENONLY, &info, &readSound), ZIRK_OK);
    info = healthyFile.soundInfo(false);
    ASSERT_EQ(engine->createSound("", ZIRK_CREATESTREAM, &info, &playedSound), ZIRK_OK);
    engine.play(playedSound);
    slowFile.readMs = 4;
    std::atomic<bool> isDone = false;
    std::thread reader(
        [&]
        {
            std::vector<char> buffer(slowFile.bytes.size());
            unsigned int bytesRead = 0;
            EXPECT_EQ(readSound->readData(buffer.data(), 5 * kRate * 4, &bytesRead), ZIRK_OK);
            EXPECT_EQ(bytesRead, 5u * kRate * 4);
            isDone = true;
        });
    EXPECT_TRUE(waitUntil([&] { return slowFile.position > 100'000; }));
    int updateCount = 0;
    for (unsigned int length = 0; !isDone; ++updateCount)
    {
        engine.renderBlocks(1);
        // Calls of another sound's functions must not wait for the read, either.
        EXPECT_EQ(playedSound->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    }
    reader.join();
    EXPECT_GT(updateCount, 5);
    EXPECT_EQ(readSound->release(), ZIRK_OK);
    EXPECT_EQ(playedSound->release(), ZIRK_OK);
}

TEST(LateStream, StopsReadingWhenReleased)
{
    SleepyFile slowFile(0.25f, 100);
    slowFile.readMs = 100;
    OfflineEngine engine;
    const LogCapture errors(ZIRK_DEBUG_LEVEL_ERROR);
    ZIRK_CREATESOUNDEXINFO info = slowFile.soundInfo(false);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound("", ZIRK_NONBLOCKING | ZIRK_CREATESAMPLE, &info, &sound), ZIRK_OK);
    EXPECT_TRUE(waitUntil([&] { return slowFile.position > 100'000; }));
    EXPECT_EQ(sound->release(), ZIRK_OK);
    EXPECT_LT(slowFile.position, slowFile.bytes.size());
    EXPECT_EQ(errors.text(), "") << "the file is good";
}
