// The functions of the operating system as the engine uses them: locks, priorities, clocks, files, libraries and
// devices.
#include "linux/os_rtkit.h"
#include "runtime/os.h"
#include "support/log_capture.h"
#include "support/wait_until.h"

#include <cmath>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

static std::string tempFile(const char *name)
{
    return testing::TempDir() + name;
}

namespace
{
// Calls `question` on another thread, and returns the answer.
template <class Question> bool answerOnAnotherThread(Question question)
{
    bool answer = false;
    std::thread([&] { answer = question(); }).join();
    return answer;
}
} // namespace

TEST(CriticalSection, BelongsToAThreadUntilTheThreadHasLeftAsOftenAsItEntered)
{
    ZIRK_OS_CRITICALSECTION *crit = nullptr;
    ASSERT_EQ(ZIRK_OS_CriticalSection_Create(&crit, false), ZIRK_OK);
    const auto isLocked = [&]
    {
        bool locked;
        ZIRK_OS_CriticalSection_IsLocked(crit, &locked);
        return locked;
    };
    const auto tryEnter = [&]
    {
        bool entered;
        ZIRK_OS_CriticalSection_TryEnter(crit, &entered);
        if (entered)
            ZIRK_OS_CriticalSection_Leave(crit);
        return entered;
    };
    EXPECT_FALSE(isLocked());
    ZIRK_OS_CriticalSection_Enter(crit);
    ZIRK_OS_CriticalSection_Enter(crit);
    EXPECT_TRUE(isLocked());
    EXPECT_TRUE(tryEnter());
    EXPECT_FALSE(answerOnAnotherThread(isLocked)) << "IsLocked reports only a lock of the calling thread";
    EXPECT_FALSE(answerOnAnotherThread(tryEnter));

    LogCapture log;
    EXPECT_TRUE(answerOnAnotherThread([&] { return ZIRK_OS_CriticalSection_Leave(crit) == ZIRK_ERR_INTERNAL_FAULT; }));
    ZIRK_OS_CriticalSection_Leave(crit);
    EXPECT_FALSE(answerOnAnotherThread(tryEnter));
    ZIRK_OS_CriticalSection_Leave(crit);
    EXPECT_TRUE(answerOnAnotherThread(tryEnter));
    EXPECT_EQ(ZIRK_OS_CriticalSection_Free(crit, false), ZIRK_OK);

    log.clear();
    EXPECT_EQ(ZIRK_OS_CriticalSection_Enter(nullptr), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(ZIRK_OS_CriticalSection_Leave(nullptr), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(ZIRK_OS_CriticalSection_Free(nullptr, false), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_TRUE(log.contains("ZIRK_OS_CriticalSection_Free: assertion: 'crit' failed\n"));
}

// While one thread owns the lock for a long time, the other threads fall asleep in the kernel's queue. If the kernel
// then passed the lock from one sleeping thread to the next, each thread would fall asleep again in its next call. The
// lock must avoid that.
TEST(CriticalSection, ThreadsDoNotSleepInEachCall)
{
    ZIRK_OS_CRITICALSECTION *crit = nullptr;
    ASSERT_EQ(ZIRK_OS_CriticalSection_Create(&crit, false), ZIRK_OK);
    int enterCount = 0;
    std::atomic<long> sleepCount = 0;
    const auto enterOften = [&]
    {
        for (int i = 0; i < 5000; ++i)
        {
            ZIRK_OS_CriticalSection_Enter(crit);
            ++enterCount;
            ZIRK_OS_CriticalSection_Leave(crit);
        }
        rusage usage;
        getrusage(RUSAGE_THREAD, &usage);
        sleepCount += usage.ru_nvcsw;
    };
    ZIRK_OS_CriticalSection_Enter(crit);
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back(enterOften);
    std::this_thread::sleep_for(20ms);
    ZIRK_OS_CriticalSection_Leave(crit);
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(enterCount, 8 * 5000);
    EXPECT_LT(sleepCount, 4000);
    ZIRK_OS_CriticalSection_Free(crit, false);
}

// The kernel's queue for a lock prefers threads with real-time priority. If two such threads always passed the lock to
// each other, no other thread would ever get it.
TEST(CriticalSection, RealTimeThreadsDoNotLockOutOthers)
{
    ZIRK_OS_CRITICALSECTION *crit = nullptr;
    ASSERT_EQ(ZIRK_OS_CriticalSection_Create(&crit, false), ZIRK_OK);
    std::atomic<bool> mustStop = false;
    const auto enterOften = [&]
    {
        const sched_param priority = {5};
        sched_setscheduler(0, SCHED_RR, &priority);
        for (const auto end = std::chrono::steady_clock::now() + 2s;
             !mustStop && std::chrono::steady_clock::now() < end;)
        {
            ZIRK_OS_CriticalSection_Enter(crit);
            ZIRK_OS_CriticalSection_Leave(crit);
        }
    };
    std::thread a(enterOften), b(enterOften), c(enterOften);
    std::this_thread::sleep_for(10ms);
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 100; ++i)
    {
        ZIRK_OS_CriticalSection_Enter(crit);
        ZIRK_OS_CriticalSection_Leave(crit);
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
    mustStop = true;
    a.join();
    b.join();
    c.join();
    ZIRK_OS_CriticalSection_Free(crit, false);
}

// A mixer thread at real-time priority can wait for a lock whose owner has a normal priority. Other programs could keep
// this owner from running. So the owner gets the mixer's priority until it leaves the lock.
TEST(CriticalSection, TheOwnerInheritsThePriorityOfAWaitingThread)
{
    const auto currentPriority = [] // of this thread, as the kernel shows it; real-time priorities are below 0
    {
        std::ifstream file("/proc/thread-self/stat");
        std::string field;
        for (int i = 0; i < 18; ++i) // the 18th field; no thread of a test has a space in its name
            file >> field;
        return std::stoi(field);
    };
    ZIRK_OS_CRITICALSECTION *crit = nullptr;
    ASSERT_EQ(ZIRK_OS_CriticalSection_Create(&crit, false), ZIRK_OK);
    ZIRK_OS_CriticalSection_Enter(crit);
    const int oldPriority = currentPriority();
    std::atomic<bool> isRealTimeAllowed = true;
    std::thread mixer(
        [&]
        {
            const sched_param mixerPriority = {11};
            isRealTimeAllowed = sched_setscheduler(0, SCHED_RR, &mixerPriority) == 0;
            ZIRK_OS_CriticalSection_Enter(crit);
            ZIRK_OS_CriticalSection_Leave(crit);
        });
    // The kernel shows the real-time priority 11 as -12.
    EXPECT_TRUE(waitUntil([&] { return !isRealTimeAllowed || currentPriority() == -12; }));
    ZIRK_OS_CriticalSection_Leave(crit);
    mixer.join();
    EXPECT_EQ(currentPriority(), oldPriority);
    ZIRK_OS_CriticalSection_Free(crit, false);
}

namespace
{
// A fake D-Bus with the service that raises thread priorities. Before each answer, the bus sends an unrelated message.
class FakeBus
{
public:
    explicit FakeBus(char answer) : mAnswer(answer)
    {
        sockaddr_un address = {.sun_family = AF_UNIX};
        mPath.copy(address.sun_path, sizeof address.sun_path - 1);
        EXPECT_EQ(bind(mSocket, reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
        EXPECT_EQ(listen(mSocket, 1), 0);
        setenv("DBUS_SYSTEM_BUS_ADDRESS", ("unix:path=" + mPath + ",guid=1").c_str(), 1);
        mThread = std::thread([this] { answerClient(); });
    }
    ~FakeBus()
    {
        mThread.join();
        close(mSocket);
        unsetenv("DBUS_SYSTEM_BUS_ADDRESS");
        std::filesystem::remove(mPath);
    }

    std::string lastRequest; // the last request that the service has received

private:
    std::string read(int client, size_t length)
    {
        std::string bytes(length, 0);
        return recv(client, bytes.data(), length, MSG_WAITALL) == ssize_t(length) ? bytes : "";
    }
    void answerClient()
    {
        const int client = accept(mSocket, nullptr, nullptr);
        std::string line;
        while (!line.ends_with("\r\n"))
            line += read(client, 1);
        // After "EXTERNAL ", the line contains the user's ID: the character code of each digit in hex. These codes
        // begin with "3".
        EXPECT_TRUE(line.starts_with(std::string(1, 0) + "AUTH EXTERNAL 3")) << line;
        send(client, "OK 1\r\n", 6, 0);
        EXPECT_EQ(read(client, 7), "BEGIN\r\n");
        // The first request registers the client at the bus. The second one is for the service.
        for (int i = 0; i < 2; ++i)
        {
            lastRequest = read(client, 16);
            uint32_t bodyLength, fieldsLength;
            memcpy(&bodyLength, &lastRequest[4], 4);
            memcpy(&fieldsLength, &lastRequest[12], 4);
            lastRequest += read(client, (fieldsLength + 7) / 8 * 8 + bodyLength);
            const char unrelatedMessage[] = "l\4\0\1\3\0\0\0\1\0\0\0\2\0\0\0"
                                            "fields..abc";
            send(client, unrelatedMessage, 16 + 8 + 3, 0);
            const char answer[] = {'l', i ? mAnswer : '\2', 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0};
            send(client, answer, sizeof answer, 0);
        }
        close(client);
    }

    const char mAnswer; // 2: grants the priority; 3: refuses it
    const std::string mPath = tempFile("zirk_bus") + std::to_string(getpid());
    const int mSocket = socket(AF_UNIX, SOCK_STREAM, 0);
    std::thread mThread;
};
} // namespace

TEST(ThreadPriority, IsRequestedFromTheSystemService)
{
    for (const bool granted : {true, false})
    {
        FakeBus bus(granted ? 2 : 3);
        EXPECT_EQ(requestNice(4711, -15), granted);
        const uint64_t thread = 4711;
        const int32_t nice = -15;
        // The request ends with the ID of the thread and its new nice value.
        EXPECT_NE(bus.lastRequest.find("MakeThreadHighPriority"), std::string::npos);
        EXPECT_EQ(memcmp(&bus.lastRequest[bus.lastRequest.size() - 12], &thread, 8), 0);
        EXPECT_EQ(memcmp(&bus.lastRequest[bus.lastRequest.size() - 4], &nice, 4), 0);
    }
    setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere", 1);
    EXPECT_FALSE(requestNice(4711, -15));
    unsetenv("DBUS_SYSTEM_BUS_ADDRESS");
}

TEST(Semaphore, LetsOneWaitPassForEachSignal)
{
    ZIRK_OS_SEMAPHORE *semaphore = nullptr;
    ASSERT_EQ(ZIRK_OS_Semaphore_Create(&semaphore), ZIRK_OK);
    std::atomic<int> passedWaits = 0;
    std::thread waiter(
        [&]
        {
            for (int i = 0; i < 3; ++i)
            {
                ZIRK_OS_Semaphore_Wait(semaphore);
                ++passedWaits;
            }
        });
    ZIRK_OS_Semaphore_Signal(semaphore);
    ZIRK_OS_Semaphore_Signal(semaphore);
    while (passedWaits < 2)
        ZIRK_OS_Time_Sleep(1);
    ZIRK_OS_Time_Sleep(20);
    EXPECT_EQ(passedWaits, 2);
    ZIRK_OS_Semaphore_Signal(semaphore);
    waiter.join();

    LogCapture log;
    // A semaphore counts up to 65535 signals.
    for (int i = 0; i < 65535; ++i)
        ASSERT_EQ(ZIRK_OS_Semaphore_Signal(semaphore), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_Semaphore_Signal(semaphore), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_TRUE(log.contains("ReleaseSemaphore failed, getLastError = "));
    EXPECT_EQ(ZIRK_OS_Semaphore_Free(semaphore), ZIRK_OK);
}

TEST(Clocks, CountTheTimeThatPasses)
{
    unsigned int us[2], ms[4]; // each clock is read between two reads of the other
    ZIRK_OS_Time_GetMs(&ms[0]);
    ZIRK_OS_Time_GetUs(&us[0]);
    ZIRK_OS_Time_GetMs(&ms[1]);
    ZIRK_OS_Time_Sleep(50);
    ZIRK_OS_Time_GetMs(&ms[2]);
    ZIRK_OS_Time_GetUs(&us[1]);
    ZIRK_OS_Time_GetMs(&ms[3]);
    EXPECT_GE(us[1] - us[0], 50000u);
    EXPECT_GE(ms[2] - ms[1], 50u);
    EXPECT_GE((us[1] - us[0]) / 1000.0, ms[2] - ms[1] - 1.0) << "both clocks agree";
    EXPECT_LE((us[1] - us[0]) / 1000.0, ms[3] - ms[0] + 1.0);
}

TEST(File, ReadsBackWhatWasWritten)
{
    const std::string name = tempFile("zirk_\u00e9_test.bin");
    ZIRK_OS_FILE *file = nullptr;
    unsigned int size = 1, read = 0;
    ASSERT_EQ(ZIRK_OS_File_Open(name.c_str(), ZIRK_OS_FILE_WRITE, &size, &file), ZIRK_OK);
    EXPECT_EQ(size, 0u);
    EXPECT_EQ(ZIRK_OS_File_Write(file, "0123456789", 10, true), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_File_Close(file), ZIRK_OK);

    char data[16] = {};
    ASSERT_EQ(ZIRK_OS_File_Open(name.c_str(), ZIRK_OS_FILE_READ, &size, &file), ZIRK_OK);
    EXPECT_EQ(size, 10u);
    EXPECT_EQ(ZIRK_OS_File_Read(file, data, 10, &read), ZIRK_OK);
    EXPECT_STREQ(data, "0123456789");
    EXPECT_EQ(ZIRK_OS_File_Seek(file, 7), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_File_Read(file, data, 16, &read), ZIRK_ERR_FILE_EOF);
    EXPECT_EQ(read, 3u);
    EXPECT_EQ(std::string(data, 3), "789");
    EXPECT_EQ(ZIRK_OS_File_Close(file), ZIRK_OK);
}

TEST(File, ReachesPositionsAboveTwoGigabytes)
{
    const std::string name = tempFile("zirk_large_test.bin");
    std::ofstream(name).write("a", 1);
    std::filesystem::resize_file(name, 3000000001);
    std::fstream(name, std::ios::in | std::ios::out).seekp(3000000000).put('z');
    ZIRK_OS_FILE *file = nullptr;
    unsigned int size = 0, read = 0;
    ASSERT_EQ(ZIRK_OS_File_Open(name.c_str(), ZIRK_OS_FILE_READ, &size, &file), ZIRK_OK);
    EXPECT_EQ(size, 3000000001u);
    char last = 0;
    EXPECT_EQ(ZIRK_OS_File_Seek(file, 3000000000u), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_File_Read(file, &last, 1, &read), ZIRK_OK);
    EXPECT_EQ(last, 'z');
    ZIRK_OS_File_Close(file);
    std::filesystem::remove(name);
}

TEST(File, SaysWhyItCannotBeOpened)
{
    const std::string pipe = tempFile("pipe");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    const struct
    {
        std::string name;
        int mode;
        ZIRK_RESULT result;
        std::string loggedText;
    } cases[] = {
        {tempFile("missing"), ZIRK_OS_FILE_READ, ZIRK_ERR_FILE_MISSING, ""},
        {tempFile("missing/file"), ZIRK_OS_FILE_READ, ZIRK_ERR_FILE_MISSING, ""},
        {tempFile("missing/file"), ZIRK_OS_FILE_WRITE, ZIRK_ERR_FILE_LOAD,
         "CreateFileW failed, GetLastError = 2 (name = " + tempFile("missing/file") + ")\n"},
        {pipe, ZIRK_OS_FILE_READ, ZIRK_ERR_FILE_LOAD, "GetFileSizeEx failed, GetLastError = 29 (name = "},
        {testing::TempDir(), ZIRK_OS_FILE_READ, ZIRK_ERR_FILE_LOAD, "GetFileSizeEx failed, GetLastError = 21 (name = "},
        {"bad\xC3(name", ZIRK_OS_FILE_READ, ZIRK_ERR_INTERNAL_FAULT, "Path is not a valid UTF-8 string.\n"},
        {"overlong\xC0\x80", ZIRK_OS_FILE_WRITE, ZIRK_ERR_INTERNAL_FAULT, "Path is not a valid UTF-8 string.\n"},
    };
    for (const auto &c : cases)
    {
        LogCapture log;
        ZIRK_OS_FILE *file = nullptr;
        unsigned int size = 0;
        EXPECT_EQ(ZIRK_OS_File_Open(c.name.c_str(), c.mode, &size, &file), c.result) << c.name;
        EXPECT_EQ(file, nullptr);
        EXPECT_EQ(log.text().empty(), c.loggedText.empty()) << log.text();
        EXPECT_TRUE(log.contains(c.loggedText)) << log.text();
    }
    std::filesystem::remove(pipe);
}

TEST(Library, LoadsByNameOrReportsWhyNot)
{
    ZIRK_OS_LIBRARY *library = nullptr;
    void *address = nullptr;
    for (const char *name : {"libm.so.6", "/proc/self/exe.missing/x.so", "missing_plugin.dll", ""})
    {
        LogCapture log;
        const bool exists = name[0] == 'l';
        EXPECT_EQ(ZIRK_OS_Library_Load(name, &library), exists ? ZIRK_OK : ZIRK_ERR_FILE_MISSING) << name;
        EXPECT_EQ(library != nullptr, exists);
        EXPECT_EQ(log.text(), "");
        if (!exists)
            continue;
        EXPECT_EQ(ZIRK_OS_Library_GetProcAddress(library, "cosf", &address), ZIRK_OK);
        EXPECT_NE(address, nullptr);
        EXPECT_EQ(ZIRK_OS_Library_GetProcAddress(library, "no_such_symbol", &address), ZIRK_ERR_FILE_LOAD);
        EXPECT_EQ(address, nullptr);
        EXPECT_EQ(ZIRK_OS_Library_Free(library), ZIRK_OK);
    }

    Dl_info mathLibrary = {};
    ASSERT_NE(dladdr(reinterpret_cast<void *>(static_cast<double (*)(double)>(cbrt)), &mathLibrary), 0);
    std::filesystem::copy_file(mathLibrary.dli_fname, tempFile("zirk_plugin.so"),
                               std::filesystem::copy_options::overwrite_existing);
    // If "name.dll" does not exist, "name.so" is loaded.
    EXPECT_EQ(ZIRK_OS_Library_Load(tempFile("zirk_plugin.dll").c_str(), &library), ZIRK_OK);
    EXPECT_EQ(ZIRK_OS_Library_Free(library), ZIRK_OK);

    // Make a library that needs a missing library.
    std::ostringstream bytes;
    bytes << std::ifstream(mathLibrary.dli_fname, std::ios::binary).rdbuf();
    std::string incompleteLibrary = bytes.str();
    const std::string neededLibrary = "libc.so.6";
    for (size_t at = 0; (at = incompleteLibrary.find(neededLibrary, at)) != std::string::npos;)
        incompleteLibrary.replace(at, neededLibrary.size(), "lib?.so.6");
    std::ofstream(tempFile("needy.so"), std::ios::binary) << incompleteLibrary;
    {
        LogCapture log;
        EXPECT_EQ(ZIRK_OS_Library_Load(tempFile("needy.so").c_str(), &library), ZIRK_ERR_FILE_LOAD);
        EXPECT_TRUE(log.contains("lib?.so.6")) << log.text();
    }

    const std::string textFile = tempFile("not_a_library.so");
    std::ofstream(textFile) << std::string(4096, 'x');
    LogCapture log;
    EXPECT_EQ(ZIRK_OS_Library_Load(textFile.c_str(), &library), ZIRK_ERR_FILE_LOAD);
    EXPECT_TRUE(log.contains("not_a_library.so', GetLastError = ERROR_BAD_EXE_FORMAT")) << log.text();
}

TEST(DeviceList, ReportsChangesOnceAndNotBeforeASecondHasPassed)
{
    const auto hasChanged = []
    {
        bool answer;
        ZIRK_OS_CheckDeviceListChanged(&answer);
        return answer;
    };
    EXPECT_FALSE(hasChanged());
    ZIRK_OS_DeviceListChanged();
    ZIRK_OS_Time_Sleep(600);
    unsigned int before, after;
    ZIRK_OS_Time_GetMs(&before);
    ZIRK_OS_DeviceListChanged();
    EXPECT_TRUE(waitUntil(hasChanged));
    ZIRK_OS_Time_GetMs(&after);
    EXPECT_GT(after - before, 1000u) << "since the last change";
    EXPECT_FALSE(hasChanged());
}

// Each engine system asks in its updates whether the list has changed. The updates of several systems can run on
// different threads. Exactly one system must learn of a change.
TEST(DeviceList, ReportsAChangeToOnlyOneCaller)
{
    ASSERT_EQ(ZIRK_OS_Init(), ZIRK_OK);
    ZIRK_OS_DeviceListChanged();
    ZIRK_OS_Time_Sleep(1100);
    std::atomic<int> reportCount = 0;
    std::thread systems[4];
    for (std::thread &system : systems)
        system = std::thread(
            [&]
            {
                bool changed = false;
                EXPECT_EQ(ZIRK_OS_CheckDeviceListChanged(&changed), ZIRK_OK);
                reportCount += changed;
            });
    for (std::thread &system : systems)
        system.join();
    EXPECT_EQ(reportCount, 1);
    EXPECT_EQ(ZIRK_OS_Release(), ZIRK_OK);
}

TEST(MixBlock, FlushesDenormalsToZero)
{
    volatile float tiny = 1e-38f;
    unsigned int state;
    ZIRK_OS_MixBlockBegin(&state);
    const float productInBlock = tiny * 0.01f;
    ZIRK_OS_MixBlockEnd(state);
    const float productOutside = tiny * 0.01f;
    EXPECT_EQ(productInBlock, 0);
    EXPECT_NE(productOutside, 0);
}
