// Tests how systems are created, initialised, closed and released: in every order that a host may try, from several
// threads, and with errors in between.
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "support/wait_until.h"
#include "zirk.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <thread>

namespace
{
// A failure is recorded but does not stop the test. The caller owns the system and must release
// it, because the tests that compare memory or count systems depend on that.
ZIRK::System *createSystem()
{
    ZIRK::System *system = nullptr;
    EXPECT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
    return system;
}

TEST(SystemLife, OnlyHeadersOfTheSameMinorVersionAreAccepted)
{
    // The lowest byte may differ: 0x000203FF is accepted just like 0x00020300. One step in the
    // next byte, down to 0x000202FF or up to 0x00020400, is refused.
    const struct
    {
        unsigned int version;
        ZIRK_RESULT expectedResult;
    } cases[] = {{0x00020300, ZIRK_OK},
                 {0x000203FF, ZIRK_OK},
                 {0x000202FF, ZIRK_ERR_VERSION_MISMATCH},
                 {0x00020400, ZIRK_ERR_VERSION_MISMATCH}};
    for (const auto &c : cases)
    {
        // A new capture for each case, so that a message from an earlier case cannot satisfy the
        // check below.
        LogCapture log;
        ZIRK::System *system = nullptr;
        EXPECT_EQ(ZIRK_System_Create(&system, c.version), c.expectedResult) << std::hex << c.version;
        EXPECT_EQ(system != nullptr, c.expectedResult == ZIRK_OK);
        // The searched text stops at "2.0" because it has to match the message for both refused
        // versions.
        EXPECT_EQ(log.contains("Version mismatch. Header version = 2.0"), !system);
        EXPECT_EQ(system->release(), system ? ZIRK_OK : ZIRK_ERR_BAD_HANDLE);
    }
}

TEST(SystemLife, EightSystemsMayExistAndANinthIsRefused)
{
    ZIRK::System *systems[8];
    for (ZIRK::System *&system : systems)
    {
        system = createSystem();
        EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
        EXPECT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    }
    // Starts as a valid pointer, so the null check below proves that the refused call has cleared
    // it.
    ZIRK::System *ninth = systems[0];
    EXPECT_EQ(ZIRK_System_Create(&ninth, ZIRK_VERSION), ZIRK_ERR_NO_MEMORY);
    EXPECT_EQ(ninth, nullptr);
    for (ZIRK::System *system : systems)
        EXPECT_EQ(system->update(), ZIRK_OK);

    EXPECT_EQ(systems[3]->release(), ZIRK_OK);
    // The old handle is tried before the replacement exists, so the refusal does not depend on
    // whether a new system reuses the same handle value.
    EXPECT_EQ(systems[3]->update(), ZIRK_ERR_BAD_HANDLE);
    // Succeeds only if the release above has made room for one more system. The replacement is
    // never initialised, so the last loop releases seven initialised systems and one that is not.
    systems[3] = createSystem();
    for (ZIRK::System *system : systems)
        EXPECT_EQ(system->release(), ZIRK_OK);
}

TEST(SystemLife, CloseAndReleaseFreeTheRemainingSoundsAndSoundGroups)
{
    // Taken before a system exists. The comparison at the end of each pass therefore also covers
    // the memory of the system itself.
    const int bytesBefore = memoryInUse();
    // The first pass leaves all cleaning up to release(), the second one calls close() before it.
    // Both ways must free the same objects.
    for (const bool closesFirst : {false, true})
    {
        ZIRK::SoundGroup *group = nullptr;
        ZIRK::System *system = createSystem();
        EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
        EXPECT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
        EXPECT_EQ(system->createSoundGroup("left", &group), ZIRK_OK);
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof info;
        // In bytes: 400,000 bytes of 16-bit mono are 200,000 samples, about 4.2 seconds at 48 kHz.
        // The sounds are thus long enough to be still playing when the system ends.
        info.length = 400'000;
        info.numchannels = 1;
        info.defaultfrequency = 48000;
        info.format = ZIRK_SOUND_FORMAT_PCM16;
        ZIRK::Sound *sounds[3];
        // The last sound opens in the background and may not be ready yet when the system ends.
        // That is why the loop that plays sounds stops after the first two.
        const ZIRK_MODE modes[] = {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM, ZIRK_CREATESTREAM | ZIRK_NONBLOCKING};
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(system->createSound(nullptr, modes[i] | ZIRK_OPENUSER, &info, &sounds[i]), ZIRK_OK);
        EXPECT_EQ(sounds[0]->setSoundGroup(group), ZIRK_OK);
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(system->playSound(sounds[i], nullptr, false, nullptr), ZIRK_OK);
        EXPECT_EQ(closesFirst ? system->close() : ZIRK_OK, ZIRK_OK);
        EXPECT_EQ(system->release(), ZIRK_OK);
        // The system has freed these sounds, so their handles must now be refused instead of
        // leading to freed memory.
        for (ZIRK::Sound *sound : sounds)
            EXPECT_EQ(sound->release(), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ(group->setVolume(1), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ(memoryInUse(), bytesBefore);
    }
}

TEST(SystemLife, CloseFreesTheRemainingUnits)
{
    const int bytesBefore = memoryInUse();
    ZIRK::System *system = createSystem();
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    // The second run initialises the same system again, which shows that close() leaves it usable
    // and keeps the chosen output.
    for (int run = 0; run < 2; ++run)
    {
        EXPECT_EQ(system->init(16, 0, nullptr), ZIRK_OK);
        ZIRK::DSP *echo = nullptr, *tone = nullptr, *playedTone = nullptr;
        EXPECT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_ECHO, &echo), ZIRK_OK);
        EXPECT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &tone), ZIRK_OK);
        EXPECT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &playedTone), ZIRK_OK);
        // The three units are in use in different ways: one is the input of another unit, one sits
        // in the master channel group, and one is played on a channel. close() must take all these
        // connections apart.
        EXPECT_EQ(echo->addInput(tone, nullptr), ZIRK_OK);
        ZIRK::ChannelGroup *master = nullptr;
        EXPECT_EQ(system->getMasterChannelGroup(&master), ZIRK_OK);
        EXPECT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, echo), ZIRK_OK);
        EXPECT_EQ(system->playDSP(playedTone, nullptr, false, nullptr), ZIRK_OK);
        EXPECT_EQ(system->update(), ZIRK_OK);
        EXPECT_EQ(system->close(), ZIRK_OK);
        for (ZIRK::DSP *unit : {echo, tone, playedTone})
            EXPECT_EQ(unit->release(), ZIRK_ERR_BAD_HANDLE);
    }
    // Memory is compared only after the release, because a closed system still exists and may hold
    // memory of its own.
    EXPECT_EQ(system->release(), ZIRK_OK);
    EXPECT_EQ(memoryInUse(), bytesBefore);
}

TEST(SystemLife, CallsInTheWrongStateAreRefused)
{
    ZIRK::System *system = createSystem();
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    EXPECT_EQ(system->update(), ZIRK_ERR_NOT_INITIALISED);
    EXPECT_EQ(system->getMasterChannelGroup(&group), ZIRK_ERR_NOT_INITIALISED);
    EXPECT_EQ(system->createChannelGroup("early", &group), ZIRK_ERR_NOT_INITIALISED);
    EXPECT_EQ(system->close(), ZIRK_OK); // nothing to close

    // The two refused calls must leave the system uninitialised, otherwise the valid init() after
    // them would return ZIRK_ERR_AFTER_INIT.
    EXPECT_EQ(system->init(4096, 0, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(system->init(-1, 0, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(system->init(16, 0, nullptr), ZIRK_OK);
    EXPECT_EQ(system->init(16, 0, nullptr), ZIRK_ERR_AFTER_INIT);
    EXPECT_EQ(system->setSoftwareFormat(44100, ZIRK_SPEAKERMODE_MONO, 0), ZIRK_ERR_AFTER_INIT);
    EXPECT_EQ(system->setSoftwareChannels(8), ZIRK_ERR_AFTER_INIT);
    EXPECT_EQ(system->setDSPBufferSize(256, 4), ZIRK_ERR_AFTER_INIT);
    // Changing the memory functions now could pass existing blocks to a free function that did not
    // allocate them.
    EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, 0), ZIRK_ERR_AFTER_INIT);

    EXPECT_EQ(system->mixerSuspend(), ZIRK_OK);
    // While the mixer is suspended, close() fails and must leave the system initialised:
    // mixerResume() and a second close() still succeed below.
    EXPECT_EQ(system->close(), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_ERR_DEVICE_INIT);
    EXPECT_EQ(system->mixerResume(), ZIRK_OK);

    // A second init uses the output that was chosen before.
    EXPECT_EQ(system->close(), ZIRK_OK);
    EXPECT_EQ(system->update(), ZIRK_ERR_NOT_INITIALISED);
    EXPECT_EQ(system->init(16, 0, nullptr), ZIRK_OK);
    // Starts with a value other than the expected one, so the comparison proves that getOutput()
    // has written the result.
    ZIRK_OUTPUTTYPE output = ZIRK_OUTPUTTYPE_AUTODETECT;
    EXPECT_EQ(system->getOutput(&output), ZIRK_OK);
    EXPECT_EQ(output, ZIRK_OUTPUTTYPE_NOSOUND_NRT);
    EXPECT_EQ(system->release(), ZIRK_OK);

    int somethingElse = 0;
    EXPECT_EQ(reinterpret_cast<ZIRK::System *>(&somethingElse)->update(), ZIRK_ERR_BAD_HANDLE);
}

TEST(SystemLife, AFileThatCannotBeWrittenIsTheOnlyLoggedError)
{
    ZIRK::System *system = createSystem();
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_WAVWRITER), ZIRK_OK);
    // Captures from here on, so that only messages from init() and what follows are examined.
    LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
    char name[] = "/missing/sound.wav";
    // Only the failure counts here; the test leaves the exact error code open.
    EXPECT_NE(system->init(16, ZIRK_INIT_NORMAL, name), ZIRK_OK);
    EXPECT_TRUE(log.contains(name)) << log.text();
    EXPECT_FALSE(log.contains("blocking")) << log.text(); // a warning about calls that callbacks must not make
    EXPECT_EQ(system->release(), ZIRK_OK);
}

// One thread closes its system again and again, while other threads call that system and read the memory statistics of
// the process.
TEST(SystemLife, ASystemMayCloseWhileOtherThreadsCallIt)
{
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_NONE);
    static const Samples samples(200, 0.1f);
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    // In bytes: 200 floats of 4 bytes each. This must change together with the size of `samples`.
    info.length = 800;
    info.numchannels = 1;
    info.defaultfrequency = 48000;
    info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    const auto createSound = [&](ZIRK::System *system, ZIRK_MODE mode, ZIRK::Sound **sound)
    {
        return system->createSound(reinterpret_cast<const char *>(samples.data()),
                                   mode | ZIRK_OPENMEMORY | ZIRK_OPENRAW, &info, sound);
    };
    ZIRK::System *system = ::createSystem();
    // Replaced in each run below, so that systems also come and go in the process while the
    // threads call the first one.
    ZIRK::System *otherSystem = ::createSystem();
    std::atomic<bool> isOver = false;
    std::atomic<int> refusedCalls = 0;
    // Starts a thread that repeats a call until `isOver` is set. The call is copied into the
    // thread because the parameter ends when this lambda returns. The two atomics are used by
    // reference and so must outlive the threads, which are joined below.
    const auto callRepeatedly = [&](auto call)
    {
        return std::thread(
            [&, call]
            {
                while (!isOver)
                    if (const ZIRK_RESULT result = call(); result != ZIRK_OK)
                    {
                        // A call that meets the closed system may fail with this error only. Any
                        // other error means that the call saw a system that was half closed.
                        EXPECT_EQ(result, ZIRK_ERR_NOT_INITIALISED);
                        ++refusedCalls;
                    }
            });
    };
    // Two threads call update() on the same system, so these calls compete with each other as well
    // as with close().
    std::thread callers[] = {callRepeatedly([&] { return system->update(); }),
                             callRepeatedly([&] { return system->update(); }),
                             callRepeatedly([&] { return ZIRK_Memory_GetStats(nullptr, nullptr, true); }),
                             callRepeatedly(
                                 [&]
                                 {
                                     ZIRK::Sound *sound = nullptr;
                                     const ZIRK_RESULT result = createSound(system, ZIRK_CREATESTREAM, &sound);
                                     return result == ZIRK_OK ? sound->release() : result;
                                 }),
                             callRepeatedly(
                                 [&]
                                 {
                                     ZIRK::Sound *sound = nullptr;
                                     const ZIRK_RESULT result = createSound(system, ZIRK_NONBLOCKING, &sound);
                                     return result == ZIRK_OK ? sound->release() : result;
                                 })};
    for (int run = 0; run < 40; ++run)
    {
        EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
        ASSERT_EQ(system->init(32, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(createSound(system, ZIRK_LOOP_NORMAL, &sound), ZIRK_OK);
        // The sound loops, so these channels do not end by themselves and close() has to stop
        // them. The test never releases the sound: close() must free it.
        for (int i = 0; i < 20; ++i)
            EXPECT_EQ(system->playSound(sound, nullptr, false, nullptr), ZIRK_OK);
        EXPECT_EQ(system->close(), ZIRK_OK);
        EXPECT_EQ(otherSystem->release(), ZIRK_OK);
        otherSystem = ::createSystem();
    }
    // Must be set before the joins, because the threads run until they see it.
    isOver = true;
    for (std::thread &caller : callers)
        caller.join();
    // If no call was refused, no thread has met the closed system, and the test has not covered
    // the case it is meant for.
    EXPECT_GT(refusedCalls, 0);
    EXPECT_EQ(system->release(), ZIRK_OK);
    EXPECT_EQ(otherSystem->release(), ZIRK_OK);
}

// For example, the options menu of a game restarts the engine while other threads use it.
TEST(SystemLife, ASystemMayInitialiseAgainWhileOtherThreadsCallIt)
{
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_NONE);
    ZIRK::System *system = createSystem();
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    std::atomic<bool> isOver = false;
    std::thread callers[3];
    for (std::thread &caller : callers)
        caller = std::thread(
            [&]
            {
                while (!isOver)
                    system->setDriver(0); // refused while the system closes
            });
    for (int run = 0; run < 100; ++run)
    {
        // Must succeed in each run, whatever setDriver() calls fall in between. The output is
        // chosen only once, before the loop, and stays chosen after close().
        EXPECT_EQ(system->init(32, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
        EXPECT_EQ(system->close(), ZIRK_OK);
    }
    isOver = true;
    for (std::thread &caller : callers)
        caller.join();
    EXPECT_EQ(system->release(), ZIRK_OK);
}

TEST(SystemLife, ReleaseWithoutInitFreesReverbZonesAndGeometry)
{
    const int bytesBefore = memoryInUse();
    ZIRK::System *system = createSystem();
    ZIRK::Reverb3D *zone = nullptr, *releasedZone = nullptr;
    ZIRK::Geometry *walls = nullptr;
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    EXPECT_EQ(system->createReverb3D(&zone), ZIRK_OK);
    EXPECT_EQ(system->createReverb3D(&releasedZone), ZIRK_OK);
    // One zone is released by hand first, so the release of the system must free the remaining
    // zone without freeing this one twice.
    EXPECT_EQ(releasedZone->release(), ZIRK_OK);
    EXPECT_EQ(system->createGeometry(1, 3, &walls), ZIRK_OK);
    EXPECT_EQ(system->release(), ZIRK_OK);
    EXPECT_EQ(zone->release(), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(walls->release(), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(memoryInUse(), bytesBefore);
}

// The memory functions of a host. After `gRequestsUntilFailure` successful requests for memory, one request fails. If
// `gFailsLaterRequests` is set, all later requests fail, too.
std::atomic<int> gRequestsUntilFailure;
std::atomic<bool> gFailsLaterRequests;
// Blocks that the host has handed out and not got back. It is atomic, like the other two, because
// threads of the engine may also request and free memory.
std::atomic<int> gBlocksInUse;

void *failingAlloc(unsigned int size, ZIRK_MEMORY_TYPE, const char *)
{
    // The old value decides, and reading and decreasing it is one atomic step, so just one request
    // sees 0. From a start value of 2, the requests see 2, 1, 0, -1: the first two succeed and the
    // third fails.
    const int requestsLeft = gRequestsUntilFailure--;
    if (requestsLeft == 0 || (requestsLeft < 0 && gFailsLaterRequests))
        return nullptr;
    ++gBlocksInUse;
    return std::malloc(size);
}
void countingFree(void *memory, ZIRK_MEMORY_TYPE, const char *)
{
    --gBlocksInUse;
    std::free(memory);
}

// Creates many systems: for the first one, the first request for memory fails, for the second one the second request,
// and so on until no request fails. Returns the number of requests.
int failAtEachRequest(bool failsLaterRequests)
{
    int failingRequest = 0;
    // The number grows only after a pass in which a request failed. If the calls need 3 requests,
    // passes 0, 1 and 2 fail and pass 3 succeeds without a further increase, so the result is 3.
    for (bool hasSucceeded = false; !hasSucceeded; failingRequest += !hasSucceeded)
    {
        SCOPED_TRACE("request " + std::to_string(failingRequest));
        gBlocksInUse = 0;
        gRequestsUntilFailure = failingRequest;
        gFailsLaterRequests = failsLaterRequests;
        ZIRK::System *system = nullptr;
        ZIRK::Geometry *geometry = nullptr;
        ZIRK_RESULT result = ZIRK_System_Create(&system, ZIRK_VERSION);
        // Each step runs only if the previous ones succeeded, so `result` keeps the first error.
        if (result == ZIRK_OK)
            result = system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT);
        if (result == ZIRK_OK)
            result = system->init(16, ZIRK_INIT_NORMAL, nullptr);
        // Remembered separately, because createGeometry() may still fail after a successful
        // init(), and the repeated init() below must then be refused for another reason.
        const bool wasInitialised = result == ZIRK_OK;
        if (result == ZIRK_OK)
            result = system->createGeometry(1, 3, &geometry);
        // A counter that is not negative has never reached the failing request. From a start value
        // of 3, three requests leave 0 and none failed; a fourth would leave -1. This must be read
        // before the repeated init(), which may request more memory.
        hasSucceeded = gRequestsUntilFailure >= 0;
        EXPECT_EQ(result, hasSucceeded ? ZIRK_OK : ZIRK_ERR_NO_MEMORY);
        if (system)
        {
            // A failed init can be repeated when there is memory again.
            const ZIRK_RESULT retryResult = failsLaterRequests && !hasSucceeded ? ZIRK_ERR_NO_MEMORY : ZIRK_OK;
            // Three results are possible: an initialised system refuses a second init(), a lasting
            // lack of memory makes it fail again, and after a single failed request it succeeds.
            EXPECT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), wasInitialised ? ZIRK_ERR_AFTER_INIT : retryResult);
            EXPECT_EQ(system->release(), ZIRK_OK);
        }
        // A thread that searches for devices may free its memory a little later.
        EXPECT_TRUE(waitUntil([] { return gBlocksInUse == 0; }));
        // Stops at the first failure, because otherwise the same failure could be reported for
        // many requests, or the loop might not end.
        if (testing::Test::HasFailure())
            break;
    }
    return failingRequest;
}

TEST(SystemLife, AFailedAllocationLeaksNothing)
{
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_NONE);
    // Installed while no system of this test exists, because the call is refused after an init().
    ASSERT_EQ(ZIRK_Memory_Initialize(nullptr, 0, failingAlloc, nullptr, countingFree, 0xFFFFFFFF), ZIRK_OK);
    // The lower limit guards against an empty test: a small number would mean that the engine
    // hardly used these functions.
    EXPECT_GT(failAtEachRequest(false), 50);
    EXPECT_GT(failAtEachRequest(true), 50);
    // The setting applies to the whole process, so the default must be restored for the tests that
    // follow.
    EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, 0xFFFFFFFF), ZIRK_OK);
}

TEST(Memory, RefusesInvalidBlocksAndIncompleteCallbacks)
{
    static char block[256 * 16];
    const auto initialize =
        [](void *memory, int length, ZIRK_MEMORY_ALLOC_CALLBACK alloc, ZIRK_MEMORY_FREE_CALLBACK free)
    { return ZIRK_Memory_Initialize(memory, length, alloc, nullptr, free, 0xFFFFFFFF); };
    LogCapture log;
    // 1000 lies between 3 * 256 = 768 and 4 * 256 = 1024, so it is no multiple of 256.
    EXPECT_EQ(initialize(block, 1000, nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(log.contains("Please pass a pool size aligned to a 256 byte boundary\n"));
    EXPECT_EQ(initialize(nullptr, 4096, nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(initialize(block, 0, nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    // -256 is a multiple of 256, so a check of the alignment alone would accept it.
    EXPECT_EQ(initialize(block, -256, nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    // The block has a valid size of 16 * 256 bytes and both callbacks are given, so the refusal
    // can only come from passing a block and callbacks together.
    EXPECT_EQ(initialize(block, 4096, failingAlloc, countingFree), ZIRK_ERR_BAD_ARGUMENT);
    // Memory from one function could not be returned properly without its counterpart, so a single
    // callback is refused, whichever of the two is missing.
    EXPECT_EQ(initialize(nullptr, 0, failingAlloc, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(initialize(nullptr, 0, nullptr, countingFree), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(initialize(nullptr, 0, nullptr, nullptr), ZIRK_OK);
}
} // namespace

// To change the output, a thread must wait until the mixer has stopped, and the mixer may be waiting for the DSP lock.
// So a thread that holds this lock would wait forever.
TEST(SystemLife, TheOutputCannotBeChangedByAThreadThatLocksTheMixer)
{
    ZIRK::System *system = createSystem();
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    EXPECT_EQ(system->init(16, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    EXPECT_EQ(system->lockDSP(), ZIRK_OK);
    // The call must return an error at once. If it waited for the mixer, this test would hang.
    EXPECT_EQ(system->mixerSuspend(), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_ERR_WRONG_THREAD);
    EXPECT_EQ(system->unlockDSP(), ZIRK_OK);
    // The same call on the same thread succeeds once the lock is gone, so the refusal depended on
    // the lock, and the refused calls have not left the mixer suspended.
    EXPECT_EQ(system->mixerSuspend(), ZIRK_OK);
    EXPECT_EQ(system->mixerResume(), ZIRK_OK);
    EXPECT_EQ(system->release(), ZIRK_OK);
}
