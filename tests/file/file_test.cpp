// Files from disk, from memory and from the host's callbacks: through each kind of buffer, a read must return the bytes
// of the source.
#include "file/file_disk.h"
#include "file/file_memory.h"
#include "file/file_user.h"
#include "runtime/global.h"
#include "support/log_capture.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <gtest/gtest.h>
#include <mutex>
#include <random>
#include <thread>

using Bytes = std::vector<uint8_t>;

namespace
{
// Initialises the locks and the OS layer that all files of a process share.
struct ProcessWideState : testing::Environment
{
    void SetUp() override { ASSERT_EQ(gGlobal.incRef(), ZIRK_OK); }
    void TearDown() override { ASSERT_EQ(gGlobal.decRef(), ZIRK_OK); }
};
const auto *const gProcessWideState = testing::AddGlobalTestEnvironment(new ProcessWideState);

Bytes randomBytes(size_t size)
{
    std::minstd_rand random(7);
    Bytes bytes(size);
    for (uint8_t &byte : bytes)
        byte = uint8_t(random() >> 8);
    return bytes;
}

std::string writeTemporaryFile(const Bytes &bytes)
{
    const std::string path = testing::TempDir() + "zirk_file_test.bin";
    FILE *file = fopen(path.c_str(), "wb");
    if (!bytes.empty())
        fwrite(bytes.data(), 1, bytes.size(), file);
    fclose(file);
    return path;
}

// A host's file system, in which each file has the same content. With `isAsynchronous`, a thread of the host reads the
// files.
struct HostFiles
{
    explicit HostFiles(Bytes content, bool isAsynchronous = false) : bytes(std::move(content))
    {
        callbacks.open = [](const char *, unsigned int *size, void **handle, void *user)
        {
            *size = static_cast<HostFiles *>(user)->reportedSize;
            *handle = user;
            return ZIRK_OK;
        };
        callbacks.close = [](void *, void *) { return ZIRK_OK; };
        reportedSize = uint32_t(bytes.size());
        if (!isAsynchronous)
        {
            callbacks.read = [](void *handle, void *buffer, unsigned int size, unsigned int *read, void *)
            { return static_cast<HostFiles *>(handle)->readContent(buffer, size, read); };
            callbacks.seek = [](void *handle, unsigned int position, void *)
            {
                auto *host = static_cast<HostFiles *>(handle);
                if (!host->canSeek)
                    return ZIRK_ERR_SEEK_FAILED;
                host->position = position;
                return ZIRK_OK;
            };
            return;
        }
        callbacks.asyncread = [](ZIRK_ASYNCREADINFO *info, void *user)
        {
            auto *host = static_cast<HostFiles *>(user);
            std::lock_guard lock(host->mutex);
            host->requests.push_back(info);
            host->wake.notify_all();
            return ZIRK_OK;
        };
        callbacks.asynccancel = [](ZIRK_ASYNCREADINFO *info, void *user)
        {
            auto *host = static_cast<HostFiles *>(user);
            std::lock_guard lock(host->mutex);
            std::erase(host->requests, info);
            ++host->cancelCount;
            return ZIRK_OK;
        };
        worker = std::thread([this] { serveRequests(); });
    }
    ~HostFiles()
    {
        {
            std::lock_guard lock(mutex);
            mustEnd = true;
            wake.notify_all();
        }
        if (worker.joinable())
            worker.join();
    }

    ZIRK_RESULT readContent(void *buffer, unsigned int size, unsigned int *read)
    {
        *read = uint32_t(std::min<size_t>(size, bytes.size() - std::min<size_t>(position, bytes.size())));
        memcpy(buffer, bytes.data() + position, *read);
        position += *read;
        return *read == size ? ZIRK_OK : ZIRK_ERR_FILE_EOF;
    }

    void serveRequests()
    {
        std::unique_lock lock(mutex);
        while (!mustEnd)
        {
            if (requests.empty() || isStalled)
            {
                wake.wait(lock);
                continue;
            }
            ZIRK_ASYNCREADINFO *info = requests.front();
            requests.pop_front();
            position = info->offset;
            const ZIRK_RESULT result = readContent(info->buffer, info->sizebytes, &info->bytesread);
            info->done(info, result);
        }
    }

    FileCallbacks callbacks;
    Bytes bytes;               // content of every file
    uint32_t reportedSize = 0; // size that the open callback returns
    size_t position = 0;       // of the next read
    bool canSeek = true;
    std::mutex mutex;
    std::condition_variable wake;              // wakes `worker`
    std::deque<ZIRK_ASYNCREADINFO *> requests; // asynchronous reads that are not finished
    bool isStalled = false;                    // while this is true, the host finishes no requests
    bool mustEnd = false;
    int cancelCount = 0; // number of calls of the cancel callback
    std::thread worker;  // runs serveRequests()
};

Bytes readAll(File &file, uint32_t bytesPerCall)
{
    Bytes all;
    for (ZIRK_RESULT result = ZIRK_OK; result == ZIRK_OK;)
    {
        Bytes part(bytesPerCall);
        uint32_t bytesRead = 0;
        result = file.read(part.data(), 1, bytesPerCall, &bytesRead);
        all.insert(all.end(), part.begin(), part.begin() + bytesRead);
        EXPECT_TRUE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF) << result;
    }
    return all;
}
} // namespace

// Compares random seeks and reads with the bytes of the source.
TEST(File, ReturnsTheBytesOfItsSourceThroughEveryBuffer)
{
    const Bytes bytes = randomBytes(100001);
    const std::string path = writeTemporaryFile(bytes);
    struct Case
    {
        const char *source;
        uint32_t blockBytes;
        uint32_t doubleBufferBytes; // size of the double buffer; 0: a single block
        uint32_t length;            // of the opened range, in bytes; 0: up to the end of the source
        uint32_t start;             // first byte of the opened range
    };
    for (const Case &c : {Case{"disk", 0, 0, 0, 0}, Case{"disk", 2048, 0, 0, 0}, Case{"disk", 2048, 0, 50000, 777},
                          Case{"disk", 512, 0, 0, 99000}, Case{"disk", 2048, 8192, 0, 0},
                          Case{"disk", 2048, 5000, 60000, 12345}, Case{"memory", 0, 0, 50000, 777},
                          Case{"host", 2048, 8192, 0, 100}, Case{"async", 1000, 4096, 0, 0}, Case{"async", 0, 0, 0, 0}})
    {
        SCOPED_TRACE(testing::Message() << c.source << " " << c.blockBytes << " " << c.doubleBufferBytes << " "
                                        << c.start);
        HostFiles host(bytes, c.source == std::string("async"));
        std::unique_ptr<File> file;
        const char *name = path.c_str();
        if (c.source == std::string("disk"))
            file = std::make_unique<DiskFile>();
        else if (c.source == std::string("memory"))
        {
            file = std::make_unique<MemoryFile>();
            name = reinterpret_cast<const char *>(bytes.data());
        }
        else
            file = std::make_unique<UserFile>(host.callbacks, FileCallbacks{}, &host);
        file->init(nullptr, 0, c.blockBytes);
        ASSERT_EQ(file->open(name, c.length, c.start, nullptr), ZIRK_OK);
        const uint32_t length = c.length ? c.length : uint32_t(bytes.size()) - c.start;
        uint32_t size = 0;
        file->getSize(&size);
        ASSERT_EQ(size, length);
        ASSERT_EQ(c.doubleBufferBytes ? file->enableDoubleBuffer(c.doubleBufferBytes) : ZIRK_OK, ZIRK_OK);

        std::minstd_rand random(11);
        uint32_t position = 0;
        for (int i = 0; i < 150; ++i)
        {
            if (random() % 4 == 0)
            {
                position = uint32_t(random() % (length + 1));
                ASSERT_EQ(file->seek(position, SEEK_FROM_START), ZIRK_OK);
            }
            const uint32_t requestedBytes = uint32_t(random() % (random() % 3 ? 300 : 9000));
            Bytes received(requestedBytes + 1);
            uint32_t bytesRead = 0;
            const ZIRK_RESULT result = file->read(received.data(), 1, requestedBytes, &bytesRead);
            const uint32_t expectedBytes = std::min(requestedBytes, length - position);
            ASSERT_EQ(bytesRead, expectedBytes) << "at " << position;
            ASSERT_EQ(result, expectedBytes == requestedBytes ? ZIRK_OK : ZIRK_ERR_FILE_EOF);
            ASSERT_TRUE(std::equal(received.begin(), received.begin() + bytesRead, bytes.begin() + c.start + position));
            position += bytesRead;
            uint32_t reportedPosition = 0;
            file->tell(&reportedPosition);
            ASSERT_EQ(reportedPosition, position);
        }
        EXPECT_EQ(file->close(), ZIRK_OK);
    }
}

TEST(File, ReadsOnlyTheRangeThatWasOpened)
{
    const Bytes bytes = randomBytes(120);
    struct Case
    {
        uint32_t length, start, expectedBytes;
        bool isLengthTooLarge;
    };
    for (const Case &c : {Case{50, 100, 20, true}, Case{0, 100, 20, false}, Case{20, 120, 0, true},
                          Case{0xFFFFFFF0, 100, 20, true}, Case{5, 4000000000u, 0, true}})
    {
        const std::string path = writeTemporaryFile(bytes);
        LogCapture log(ZIRK_DEBUG_LEVEL_WARNING | ZIRK_DEBUG_TYPE_FILE);
        DiskFile file;
        file.init(nullptr, 0, 2048);
        ASSERT_EQ(file.open(path.c_str(), c.length, c.start, nullptr), ZIRK_OK);
        EXPECT_EQ(log.contains("truncating length"), c.isLengthTooLarge);
        EXPECT_EQ(readAll(file, 30), Bytes(bytes.end() - c.expectedBytes, bytes.end()));
        uint32_t position = 0;
        EXPECT_EQ(file.seek(0, SEEK_FROM_END), ZIRK_OK);
        file.tell(&position);
        EXPECT_EQ(position, c.expectedBytes);
        // A seek to a position before the opened range ends at the start of the range.
        EXPECT_EQ(file.seek(-1000, SEEK_FROM_HERE), ZIRK_OK);
        file.tell(&position);
        EXPECT_EQ(position, 0u);
        EXPECT_EQ(file.seek(0, 3), ZIRK_ERR_BAD_ARGUMENT);
    }
}

// Positions are unsigned 32-bit numbers. A larger file appears to end at the highest position.
TEST(File, ReadsUpToFourGigabytes)
{
    struct Case
    {
        uint64_t size;
        uint32_t visibleSize;
    };
    for (const Case &c : {Case{0xC0000000, 0xC0000000}, Case{0x100000154, 0xFFFFFFFE}})
    {
        const std::string path = writeTemporaryFile({});
        FILE *const sparseFile = fopen(path.c_str(), "wb");
        fseeko(sparseFile, off_t(c.visibleSize) - 4, SEEK_SET);
        fputs("last and more", sparseFile);
        fclose(sparseFile);
        std::filesystem::resize_file(path, c.size);
        for (const uint32_t blockBytes : {0u, 2048u})
        {
            LogCapture log(ZIRK_DEBUG_LEVEL_WARNING);
            DiskFile file;
            file.init(nullptr, 0, blockBytes);
            ASSERT_EQ(file.open(path.c_str(), 0, 0, nullptr), ZIRK_OK);
            EXPECT_EQ(log.contains("first 4 GB"), c.size > c.visibleSize);
            uint32_t size = 0;
            file.getSize(&size);
            EXPECT_EQ(size, c.visibleSize);
            EXPECT_EQ(file.goTo(c.visibleSize - 4), ZIRK_OK);
            EXPECT_EQ(readAll(file, 100), (Bytes{'l', 'a', 's', 't'}));
        }
        std::filesystem::remove(path);
    }
}

TEST(File, SwapsBytesAndDecrypts)
{
    // The cipher reverses the bits of each byte, and combines it with the next character of the key by XOR.
    const uint8_t stored[] = {0x01, 0x02, 0x03, 0x04, 0x80, 0x00};
    const auto reverseBits = [](uint8_t byte)
    {
        uint8_t out = 0;
        for (int i = 0; i < 8; ++i)
            out |= (byte >> i & 1) << (7 - i);
        return out;
    };
    MemoryFile file;
    file.init(nullptr, 0, 0);
    // A MemoryFile takes the address of its data as the name.
    const char *const storedAddress = reinterpret_cast<const char *>(stored);
    ASSERT_EQ(file.open(storedAddress, sizeof(stored), 0, nullptr), ZIRK_OK);
    file.set(File::BYTE_SWAP);
    uint32_t number = 0;
    EXPECT_EQ(file.get<uint32_t>(&number), ZIRK_OK);
    EXPECT_EQ(number, 0x01020304u);
    file.close();

    ASSERT_EQ(file.open(storedAddress, sizeof(stored), 0, "key"), ZIRK_OK);
    const void *pointer = stored;
    EXPECT_EQ(file.getMemoryPointer(&pointer, 4), ZIRK_OK);
    EXPECT_EQ(pointer, nullptr) << "ciphertext must not be decoded in place";
    Bytes decrypted(6);
    file.read(decrypted.data(), 1, 4, nullptr);
    file.read(decrypted.data() + 4, 1, 2, nullptr);
    for (int i = 0; i < 6; ++i)
        EXPECT_EQ(decrypted[i], reverseBits(stored[i]) ^ "key"[i % 3]) << i;
    // After a seek the decryption must continue at the right byte of the key.
    file.seek(4, SEEK_FROM_START);
    uint8_t fifth = 0;
    file.read(&fifth, 1, 1, nullptr);
    EXPECT_EQ(fifth, decrypted[4]);
    // Big-endian numbers are encrypted in the order in which the file stores their bytes.
    file.seek(0, SEEK_FROM_START);
    file.set(File::BYTE_SWAP);
    EXPECT_EQ(file.get<uint32_t>(&number), ZIRK_OK);
    EXPECT_EQ(number, uint32_t(decrypted[0] << 24 | decrypted[1] << 16 | decrypted[2] << 8 | decrypted[3]));
    file.close();
}

TEST(File, ReadsAHostFileThatCannotSeek)
{
    const Bytes bytes = randomBytes(30000);
    for (const uint32_t blockBytes : {0u, 2048u})
        for (const bool isLengthKnown : {true, false})
        {
            HostFiles host(bytes);
            host.canSeek = false;
            host.reportedSize = isLengthKnown ? uint32_t(bytes.size()) : kUnknownLength;
            UserFile file(host.callbacks, FileCallbacks{}, &host);
            file.init(nullptr, 0, blockBytes);
            ASSERT_EQ(file.open("stream", 0, 0, nullptr), ZIRK_OK);
            EXPECT_EQ(file.seek(5000, SEEK_FROM_START), ZIRK_ERR_SEEK_FAILED);

            // A codec reads the header and then seeks back to it. The switch to double buffering must keep the data
            // that has been read, because the source can't seek.
            Bytes header(3000);
            ASSERT_EQ(file.read(header.data(), 1, 3000, nullptr), ZIRK_OK);
            ASSERT_EQ(file.seek(10, SEEK_FROM_START), ZIRK_OK);
            ASSERT_EQ(file.enableDoubleBuffer(6000), ZIRK_OK);
            EXPECT_EQ(readAll(file, 777), Bytes(bytes.begin() + 10, bytes.end()));
            uint32_t size = 0;
            file.getSize(&size);
            EXPECT_EQ(size, bytes.size()) << "the end shows the length";
        }
}

// A radio station can send for days. Each block of this stream begins with its position in the stream.
TEST(File, AnEndlessStreamContinuesBeyondFourGigabytes)
{
    constexpr uint32_t kBlockBytes = 1 << 26;
    uint64_t position = 0;
    FileCallbacks station;
    station.open = [](const char *, unsigned int *size, void **handle, void *position)
    {
        *size = kUnknownLength;
        *handle = position;
        return ZIRK_OK;
    };
    station.close = [](void *, void *) { return ZIRK_OK; };
    station.read = [](void *, void *buffer, unsigned int size, unsigned int *bytesRead, void *position)
    {
        memcpy(buffer, position, sizeof(uint64_t));
        *static_cast<uint64_t *>(position) += *bytesRead = size;
        return ZIRK_OK;
    };
    station.seek = [](void *, unsigned int, void *) { return ZIRK_ERR_SEEK_FAILED; };
    UserFile file(station, FileCallbacks{}, &position);
    file.init(nullptr, 0, kBlockBytes);
    ASSERT_EQ(file.open("station", 0, 0, nullptr), ZIRK_OK);
    for (uint64_t expectedPosition = 0; expectedPosition < 5ull << 30; expectedPosition += kBlockBytes)
    {
        uint64_t streamPosition = 0;
        ASSERT_EQ(file.read(&streamPosition, 1, sizeof streamPosition, nullptr), ZIRK_OK) << expectedPosition;
        ASSERT_EQ(streamPosition, expectedPosition);
        ASSERT_EQ(file.seek(kBlockBytes - sizeof streamPosition, SEEK_FROM_HERE), ZIRK_OK);
    }
    file.close();
}

TEST(File, CancelEndsAReadThatWaitsForTheHost)
{
    HostFiles host(randomBytes(100000), true);
    UserFile file(host.callbacks, FileCallbacks{}, &host);
    file.init(nullptr, 0, 2048);
    ASSERT_EQ(file.open("slow", 0, 0, nullptr), ZIRK_OK);
    ASSERT_EQ(file.enableDoubleBuffer(4096), ZIRK_OK);
    {
        std::lock_guard lock(host.mutex);
        host.isStalled = true;
    }
    // The read waits for the stalled host until this thread calls cancel().
    std::atomic<bool> hasReturned = false;
    std::thread reader(
        [&]
        {
            Bytes read(50000);
            uint32_t bytesRead = 0;
            EXPECT_EQ(file.read(read.data(), 1, 50000, &bytesRead), ZIRK_ERR_FILE_EOF);
            EXPECT_LT(bytesRead, 50000u);
            hasReturned = true;
        });
    const auto hasRequest = [&]
    {
        std::lock_guard lock(host.mutex);
        return !host.requests.empty();
    };
    while (!hasRequest())
        std::this_thread::yield();
    while (!hasReturned)
        file.cancel();
    reader.join();
    EXPECT_TRUE(host.cancelCount);
    EXPECT_EQ(file.close(), ZIRK_OK);
}

// The file is cancelled while it sends a read request to the host. The file must then cancel this request, too.
// Otherwise the host would write to the file's buffer after the buffer has been freed.
TEST(File, ACancelDuringARequestToTheHostDropsTheRequest)
{
    HostFiles host(randomBytes(10000), true);
    host.isStalled = true;
    static const ZIRK_FILE_ASYNCREAD_CALLBACK startRequest = host.callbacks.asyncread;
    static File *cancelledFile;
    host.callbacks.asyncread = [](ZIRK_ASYNCREADINFO *info, void *user)
    {
        cancelledFile->cancel();
        return startRequest(info, user);
    };
    UserFile file(host.callbacks, FileCallbacks{}, &host);
    cancelledFile = &file;
    file.init(nullptr, 0, 2048);
    ASSERT_EQ(file.open("slow", 0, 0, nullptr), ZIRK_OK);
    uint8_t byte = 0;
    EXPECT_EQ(file.read(&byte, 1, 1, nullptr), ZIRK_ERR_FILE_EOF);
    EXPECT_TRUE(host.requests.empty());
    EXPECT_EQ(file.close(), ZIRK_OK);
}

// A cancelled read must not count as the end of the file. Otherwise a song with an estimated length would from then on
// end at the position of the cancelled read.
TEST(File, ACancelledReadDoesNotCountAsTheEndOfTheFile)
{
    HostFiles host(randomBytes(10000));
    UserFile file(host.callbacks, FileCallbacks{}, &host);
    file.init(nullptr, 0, 2048);
    ASSERT_EQ(file.open("song", 0, 0, nullptr), ZIRK_OK);
    for (const int seekPosition : {0, 5000}) // 0: the source is there already; 5000: it must seek
    {
        uint8_t byte = 0;
        file.cancel();
        EXPECT_EQ(file.seek(seekPosition, SEEK_FROM_START), ZIRK_OK);
        EXPECT_EQ(file.read(&byte, 1, 1, nullptr), ZIRK_ERR_FILE_EOF);
        EXPECT_TRUE(file.isCancelled()) << seekPosition;
        file.resumeReads();
        EXPECT_EQ(file.read(&byte, 1, 1, nullptr), ZIRK_OK);
    }
    EXPECT_EQ(file.close(), ZIRK_OK);
}

// When a stream is stopped and played again, the host may still be in its cancel callback. The next read must wait for
// the callback to return. Otherwise the callback could end the new request, and the host would fill memory that has
// been freed.
TEST(File, ANewReadWaitsUntilTheCancelCallbackHasReturned)
{
    const Bytes content = randomBytes(10000);
    HostFiles host(content, true);
    host.isStalled = true;
    static std::atomic<bool> isCancelling;
    static const ZIRK_FILE_ASYNCREAD_CALLBACK startRequest = host.callbacks.asyncread;
    host.callbacks.asyncread = [](ZIRK_ASYNCREADINFO *info, void *user)
    {
        EXPECT_FALSE(isCancelling);
        return startRequest(info, user);
    };
    host.callbacks.asynccancel = [](ZIRK_ASYNCREADINFO *info, void *user)
    {
        auto *host = static_cast<HostFiles *>(user);
        isCancelling = true;
        {
            std::lock_guard lock(host->mutex);
            std::erase(host->requests, info);
            host->isStalled = false;
        }
        info->done(info, ZIRK_ERR_FILE_EOF);
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        isCancelling = false;
        return ZIRK_OK;
    };
    UserFile file(host.callbacks, FileCallbacks{}, &host);
    file.init(nullptr, 0, 2048);
    ASSERT_EQ(file.open("slow", 0, 0, nullptr), ZIRK_OK);
    std::atomic<bool> mayReadAgain = false;
    std::thread reader(
        [&]
        {
            uint8_t byte = 0;
            EXPECT_EQ(file.read(&byte, 1, 1, nullptr), ZIRK_ERR_FILE_EOF);
            file.read(&byte, 1, 1, nullptr); // a codec may try again
            mayReadAgain.wait(false);
            EXPECT_EQ(file.seek(0, SEEK_FROM_START), ZIRK_OK);
            Bytes read(5000);
            EXPECT_EQ(file.read(read.data(), 1, 5000, nullptr), ZIRK_OK);
            EXPECT_TRUE(std::equal(read.begin(), read.end(), content.begin()));
        });
    for (bool isRequested = false; !isRequested; std::this_thread::yield())
    {
        std::lock_guard lock(host.mutex);
        isRequested = !host.requests.empty();
    }
    EXPECT_EQ(file.cancel(), ZIRK_OK);
    file.resumeReads();
    mayReadAgain = true;
    mayReadAgain.notify_all();
    reader.join();
    EXPECT_EQ(file.close(), ZIRK_OK);
}

// Hosts can show percentBuffered() to find out why a stream has underruns.
TEST(File, ReportsHowFullItsBufferIs)
{
    HostFiles host(randomBytes(100000), true);
    UserFile file(host.callbacks, FileCallbacks{}, &host);
    file.init(nullptr, 0, 1024);
    ASSERT_EQ(file.open("slow", 0, 0, nullptr), ZIRK_OK);
    ASSERT_EQ(file.enableDoubleBuffer(4096), ZIRK_OK);
    while (file.percentBuffered() < 100)
        std::this_thread::yield();
    {
        std::lock_guard lock(host.mutex);
        host.isStalled = true;
    }
    Bytes read(8192);
    ASSERT_EQ(file.read(read.data(), 1, 6144, nullptr), ZIRK_OK);
    EXPECT_EQ(file.percentBuffered(), 25); // 2048 of the 8192 bytes of the two blocks are unread
    ASSERT_EQ(file.read(read.data(), 1, 2048, nullptr), ZIRK_OK);
    EXPECT_EQ(file.percentBuffered(), 0);
    {
        std::lock_guard lock(host.mutex);
        host.isStalled = false;
        host.wake.notify_all();
    }
    while (file.percentBuffered() < 50)
        std::this_thread::yield();
    EXPECT_EQ(file.close(), ZIRK_OK);
}

TEST(File, AReadErrorLastsUntilTheFileIsOpenedAgain)
{
    HostFiles host(randomBytes(10000));
    static bool failsToRead;
    failsToRead = true;
    host.callbacks.read = [](void *handle, void *buffer, unsigned int size, unsigned int *read, void *)
    { return failsToRead ? ZIRK_ERR_FILE_LOAD : static_cast<HostFiles *>(handle)->readContent(buffer, size, read); };
    UserFile file(host.callbacks, FileCallbacks{}, &host);
    file.init(nullptr, 0, 2048);
    ASSERT_EQ(file.open("bad", 0, 0, nullptr), ZIRK_OK);
    uint8_t byte;
    EXPECT_EQ(file.read(&byte, 1, 1, nullptr), ZIRK_ERR_FILE_LOAD);
    failsToRead = false;
    EXPECT_EQ(file.read(&byte, 1, 1, nullptr), ZIRK_ERR_FILE_LOAD);
    file.close();
    ASSERT_EQ(file.open("good", 0, 0, nullptr), ZIRK_OK);
    EXPECT_EQ(file.read(&byte, 1, 1, nullptr), ZIRK_OK);
}
