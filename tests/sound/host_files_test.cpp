// Sounds from a host's own file system, and how a host watches or delays the engine's file access.
#include "sound/sound_rig.h"
#include "support/wav_file.h"

#include <cstring>
#include <functional>
#include <thread>

using HostFilesTest = SoundTest;

namespace
{
// File callbacks for a disk with one file. The callbacks record each time that a file is opened or closed, and count
// the bytes that are read.
struct HostDisk
{
    static ZIRK_RESULT open(const char *name, unsigned *size, void **handle, void *user)
    {
        calls += "open " + std::string(name) + (user ? " for a sound; " : "; ");
        if (size)
            *size = unsigned(content.size());
        if (handle)
            *handle = &content;
        return ZIRK_OK;
    }
    static ZIRK_RESULT close(void *, void *) { return calls += "close; ", ZIRK_OK; }
    static ZIRK_RESULT read(void *, void *buffer, unsigned size, unsigned *bytesRead, void *)
    {
        const unsigned readableBytes = unsigned(std::min<size_t>(size, content.size() - position));
        totalBytesRead += readableBytes;
        if (!bytesRead)
            return ZIRK_OK; // never happens: the engine always passes an address
        memcpy(buffer, content.data() + position, readableBytes);
        position += readableBytes;
        *bytesRead = readableBytes;
        return readableBytes == size ? ZIRK_OK : ZIRK_ERR_FILE_EOF;
    }
    static ZIRK_RESULT seek(void *, unsigned newPosition, void *) { return position = newPosition, ZIRK_OK; }
    static void reset(std::string newContent)
    {
        content = std::move(newContent);
        calls.clear();
        position = totalBytesRead = 0;
    }
    static inline std::string content, calls;
    static inline size_t position, totalBytesRead;
};
} // namespace

TEST_F(HostFilesTest, SoundsComeFromTheHostsFileSystem)
{
    const Samples samples = ramp(3000);
    const auto expectSamples = [&](ZIRK::Sound *sound)
    {
        void *data = nullptr;
        unsigned length = 0;
        ASSERT_EQ(sound->lock(0, 6000, &data, nullptr, &length, nullptr), ZIRK_OK);
        for (int i = 0; i < 3000; ++i)
            ASSERT_EQ(static_cast<int16_t *>(data)[i], i);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    };
    HostDisk::reset(makeWav(mono(samples), 48000));
    ASSERT_EQ(
        engine->setFileSystem(HostDisk::open, HostDisk::close, HostDisk::read, HostDisk::seek, nullptr, nullptr, 512),
        ZIRK_OK);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound("archive:drum", ZIRK_DEFAULT, nullptr, &sound), ZIRK_OK);
    EXPECT_EQ(HostDisk::calls, "open archive:drum; close; ");
    expectSamples(sound);

    // If a sound has its own callbacks, the engine uses these instead of the system's callbacks. With
    // `ignoresetfilesystem`, the engine uses no callbacks and reads from the real disk.
    auto exinfo = makeSoundInfo();
    exinfo.useropen = HostDisk::open;
    exinfo.userclose = HostDisk::close;
    exinfo.userread = HostDisk::read;
    exinfo.userseek = HostDisk::seek;
    exinfo.fileuserdata = this;
    HostDisk::reset(HostDisk::content);
    ASSERT_EQ(engine->createSound("own", ZIRK_DEFAULT, &exinfo, &sound), ZIRK_OK);
    EXPECT_EQ(HostDisk::calls, "open own for a sound; close; ");
    expectSamples(sound);
    const TemporaryFile file("real.wav", HostDisk::content);
    HostDisk::reset("");
    exinfo.ignoresetfilesystem = 1;
    ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_DEFAULT, &exinfo, &sound), ZIRK_OK);
    EXPECT_EQ(HostDisk::calls, "");
    expectSamples(sound);
}

TEST_F(HostFilesTest, AHostCanWatchTheFileAccess)
{
    const auto open = [](const char *name, unsigned *size, void **handle, void *user)
    {
        // The other callbacks get this address as `user`.
        *static_cast<void **>(user) = &HostDisk::totalBytesRead;
        return HostDisk::open(name, size, handle, nullptr);
    };
    const auto close = [](void *handle, void *user)
    {
        EXPECT_EQ(user, &HostDisk::totalBytesRead) << "what the open callback has left";
        return HostDisk::close(handle, user);
    };
    const std::string wav = makeWav(mono(ramp(3000)), 48000);
    const TemporaryFile file("watched.wav", wav);
    HostDisk::reset(wav);
    ASSERT_EQ(engine->attachFileSystem(open, close, HostDisk::read, HostDisk::seek), ZIRK_OK);
    int64_t usageBefore = 0, usageAfter = 0;
    EXPECT_EQ(engine->getFileUsage(&usageBefore, nullptr, nullptr), ZIRK_OK);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_DEFAULT, nullptr, &sound), ZIRK_OK);
    EXPECT_EQ(HostDisk::calls, "open " + file.path + "; close; ");
    EXPECT_EQ(engine->getFileUsage(&usageAfter, nullptr, nullptr), ZIRK_OK);
    EXPECT_GE(usageAfter - usageBefore, int64_t(wav.size()));
    EXPECT_EQ(HostDisk::totalBytesRead, size_t(usageAfter - usageBefore)) << "both count what came from the disk";
    EXPECT_EQ(sound->release(), ZIRK_OK);
    EXPECT_EQ(engine->attachFileSystem(nullptr, nullptr, nullptr, nullptr), ZIRK_OK);
}

// For example, a game sets the callbacks for its next archive of files while music still streams from the old archive.
TEST_F(HostFilesTest, AnOpenFileKeepsTheCallbacksThatOpenedIt)
{
    HostDisk::reset(makeWav(mono(ramp(30000)), 48000));
    ASSERT_EQ(
        engine->setFileSystem(HostDisk::open, HostDisk::close, HostDisk::read, HostDisk::seek, nullptr, nullptr, 512),
        ZIRK_OK);
    static std::string observedCalls;
    observedCalls.clear();
    ASSERT_EQ(engine->attachFileSystem(
                  [](const char *, unsigned *, void **, void *) { return observedCalls += "open; ", ZIRK_OK; },
                  [](void *, void *) { return observedCalls += "close; ", ZIRK_OK; }, nullptr, nullptr),
              ZIRK_OK);
    ZIRK::Sound *music = nullptr;
    ASSERT_EQ(engine->createStream("music", ZIRK_DEFAULT, nullptr, &music), ZIRK_OK);
    ASSERT_EQ(engine->setFileSystem(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, -1), ZIRK_OK);
    ASSERT_EQ(engine->attachFileSystem(nullptr, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_EQ(music->release(), ZIRK_OK);
    EXPECT_EQ(HostDisk::calls, "open music; close; ");
    EXPECT_EQ(observedCalls, "open; close; ");
}

// While the host has reserved the disk, the engine's background threads don't read from it.
TEST_F(HostFilesTest, BackgroundLoadingWaitsWhileTheDiskIsBusy)
{
    const TemporaryFile file("busy.wav", makeWav(mono(ramp(100)), 48000));
    ASSERT_EQ(ZIRK_File_SetDiskBusy(1), ZIRK_OK);
    ZIRK::Sound *backgroundSound = nullptr, *directSound = nullptr;
    ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_NONBLOCKING, nullptr, &backgroundSound), ZIRK_OK);
    ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_DEFAULT, nullptr, &directSound), ZIRK_OK);
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    ZIRK_OPENSTATE state;
    EXPECT_EQ(backgroundSound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_EQ(state, ZIRK_OPENSTATE_LOADING);
    int isBusy = 0;
    EXPECT_EQ(ZIRK_File_GetDiskBusy(&isBusy), ZIRK_OK);
    EXPECT_EQ(isBusy, 1);
    EXPECT_EQ(ZIRK_File_SetDiskBusy(0), ZIRK_OK);
    EXPECT_EQ(ZIRK_File_SetDiskBusy(0), ZIRK_OK) << "a call too many does no harm";
    while (state == ZIRK_OPENSTATE_LOADING)
        EXPECT_EQ(backgroundSound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_EQ(state, ZIRK_OPENSTATE_READY);
    EXPECT_EQ(backgroundSound->release(), ZIRK_OK);
    EXPECT_EQ(directSound->release(), ZIRK_OK);
}

// While the host has marked the disk as busy, the background threads wait for the disk. The host can still make any
// call: no call must wait for these threads.
TEST(BusyDisk, BlocksNoCallOfTheHost)
{
    const TemporaryFile file("song.wav", makeWav(mono(ramp(480'000)), 48000));
    struct Case
    {
        const char *name;
        std::function<void(OfflineEngine &, ZIRK::Sound *stream, ZIRK::Channel *)> call;
    };
    const auto makeNoCall = [](OfflineEngine &, ZIRK::Sound *, ZIRK::Channel *) {};
    const Case cases[] = {
        {"stop", [](auto &, ZIRK::Sound *, ZIRK::Channel *channel) { EXPECT_EQ(channel->stop(), ZIRK_OK); }},
        {"seek", [](auto &, ZIRK::Sound *, ZIRK::Channel *channel)
         { EXPECT_EQ(channel->setPosition(400'000, ZIRK_TIMEUNIT_PCM), ZIRK_OK); }},
        {"play again", [](OfflineEngine &engine, ZIRK::Sound *stream, ZIRK::Channel *) { engine.play(stream); }},
        {"read",
         [](auto &, ZIRK::Sound *stream, ZIRK::Channel *)
         {
             std::vector<char> bytes(400'000);
             EXPECT_EQ(stream->readData(bytes.data(), unsigned(bytes.size()), nullptr), ZIRK_OK);
         }},
        {"close", [](OfflineEngine &engine, ZIRK::Sound *, ZIRK::Channel *) { EXPECT_EQ(engine->close(), ZIRK_OK); }},
        {"release", makeNoCall}, // the loop below releases the sounds
    };
    for (const Case &c : cases)
    {
        SCOPED_TRACE(c.name);
        OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
        ZIRK::Sound *streams[8], *loadingSound = nullptr;
        ZIRK::Channel *channel = nullptr;
        for (ZIRK::Sound *&stream : streams)
        {
            ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL, nullptr, &stream),
                      ZIRK_OK);
            channel = engine.play(stream);
        }
        engine.renderBlocks(20);
        ASSERT_EQ(ZIRK_File_SetDiskBusy(1), ZIRK_OK);
        ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_NONBLOCKING, nullptr, &loadingSound), ZIRK_OK);
        engine.renderBlocks(80); // plays all data that the streams have read ahead
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        c.call(engine, streams[7], channel);
        EXPECT_EQ(loadingSound->release(), ZIRK_OK);
        for (ZIRK::Sound *stream : streams)
            EXPECT_EQ(stream->release(), ZIRK_OK);
        EXPECT_EQ(ZIRK_File_SetDiskBusy(0), ZIRK_OK);
    }
}
