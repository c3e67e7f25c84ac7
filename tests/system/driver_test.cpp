// Tests how the engine chooses its output and device, and what happens when a device fails, disappears or appears. The
// output is a plugin that the test controls.
#include "runtime/os.h"
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "support/offline_engine.h"
#include "support/wait_until.h"
#include "zirk.hpp"

#include <gtest/gtest.h>

#include <thread>

namespace
{
// What the callbacks of the output return, and what the engine has done with the output.
struct ScriptedOutput
{
    int rate = 48000;
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_STEREO;
    int channels = 2;
    ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    ZIRK_RESULT listResult = ZIRK_OK; // of getNumDrivers
    ZIRK_RESULT initResult = ZIRK_OK;
    ZIRK_RESULT startResult = ZIRK_OK;
    ZIRK_RESULT portResult = ZIRK_OK;
    ZIRK_RESULT stopResult = ZIRK_OK;
    ZIRK_RESULT updateResult = ZIRK_OK;
    std::vector<int> driverGuids = {1, 2}; // one for each device; the engine calls devices "drivers"
    int busyDriver = -1;                   // index of the driver that another program uses; -1: none
    int playingDriver = -1;                // index of the driver that plays; -1: none
    int initCount = 0;                     // number of successful calls of init
    int openCount = 0;                     // calls of init minus those of close
    ZIRK_OUTPUT_STATE *state = nullptr;    // what the engine has passed to init
};
// The callbacks are plain C functions and can't reach the fixture, so they share this global with
// the tests. It outlives a test, which is why SetUp resets it.
ScriptedOutput gOutput;

ZIRK_RESULT getNumDrivers(ZIRK_OUTPUT_STATE *, int *count)
{
    *count = int(gOutput.driverGuids.size());
    return gOutput.listResult;
}
ZIRK_RESULT getDriverInfo(ZIRK_OUTPUT_STATE *, int id, char *name, int length, ZIRK_GUID *guid, int *,
                          ZIRK_SPEAKERMODE *, int *)
{
    // `id` is an index into the list, not a GUID. An index outside the list makes at() throw, so a
    // wrong number from the engine can't pass unnoticed.
    guid->Data1 = gOutput.driverGuids.at(id);
    if (name)
        snprintf(name, length, "device %d", gOutput.driverGuids.at(id));
    return ZIRK_OK;
}
ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int driver, ZIRK_INITFLAGS, int *rate, ZIRK_SPEAKERMODE *mode, int *channels,
                 ZIRK_SOUND_FORMAT *format, int, int *, int *, void *)
{
    state->plugindata = gOutput.state = state; // gOutput.state stays set after close()
    // Counts the call even if it fails below. So the check in TearDown also demands that the
    // engine calls close() after an init that has failed.
    ++gOutput.openCount;
    if (gOutput.initResult != ZIRK_OK)
        return gOutput.initResult;
    if (driver == gOutput.busyDriver)
        return ZIRK_ERR_DEVICE_IN_USE;
    *rate = gOutput.rate;
    *mode = gOutput.mode;
    *channels = gOutput.channels;
    *format = gOutput.format;
    // Only a successful init sets this index, and only close() clears it. If the list changes
    // while a device plays, the old index stays here until the next init.
    gOutput.playingDriver = driver;
    ++gOutput.initCount;
    return ZIRK_OK;
}
ZIRK_RESULT close(ZIRK_OUTPUT_STATE *)
{
    gOutput.playingDriver = -1;
    --gOutput.openCount;
    return ZIRK_OK;
}

// Gives each test a system that has the scripted output selected but is not initialised yet. A
// test can therefore change gOutput or the settings of the system first, and then call init
// itself.
class Driver : public testing::Test
{
protected:
    void SetUp() override
    {
        gOutput = {};
        static const ZIRK_OUTPUT_DESCRIPTION output = []
        {
            ZIRK_OUTPUT_DESCRIPTION d = {};
            d.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
            d.name = "Scripted";
            d.getnumdrivers = getNumDrivers;
            d.getdriverinfo = getDriverInfo;
            d.init = init;
            d.start = [](ZIRK_OUTPUT_STATE *) { return gOutput.startResult; };
            d.stop = [](ZIRK_OUTPUT_STATE *) { return gOutput.stopResult; };
            d.close = close;
            d.update = [](ZIRK_OUTPUT_STATE *) { return gOutput.updateResult; };
            // Ports have a fixed format of one channel at 48 kHz. The values are written even if
            // `portResult` is an error, so the engine has to go by the result.
            d.openport = [](ZIRK_OUTPUT_STATE *, ZIRK_PORT_TYPE, uint64_t, int *id, int *rate, int *channels,
                            ZIRK_SOUND_FORMAT *format)
            {
                *id = 0;
                *rate = 48000;
                *channels = 1;
                *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
                return gOutput.portResult;
            };
            return d;
        }();
        ASSERT_EQ(ZIRK_System_Create(&mSystem, ZIRK_VERSION), ZIRK_OK);
        ASSERT_EQ(mSystem->registerOutput(&output, &mOutputHandle), ZIRK_OK);
        ASSERT_EQ(mSystem->setOutputByPlugin(mOutputHandle), ZIRK_OK);
    }
    void TearDown() override
    {
        // The release must come before the check of `openCount`, because it closes an output that
        // still plays.
        EXPECT_EQ(mSystem->release(), ZIRK_OK);
        EXPECT_EQ(gOutput.openCount, 0) << "each init has its close";
    }

    ZIRK_OUTPUTTYPE currentOutput()
    {
        // The start value differs from the types that the tests compare with, so a failed call is
        // not mistaken for a real output.
        ZIRK_OUTPUTTYPE type = ZIRK_OUTPUTTYPE_AUTODETECT;
        EXPECT_EQ(mSystem->getOutput(&type), ZIRK_OK);
        return type;
    }
    // Replaces the list of devices, and waits until the engine uses it: one second after the last change.
    void changeDevices(std::vector<int> drivers)
    {
        gOutput.driverGuids = drivers;
        ZIRK_OS_DeviceListChanged();
        // The wait is 100 ms longer than the second that the engine needs. Callers check the
        // result right after this function, so the one update below must be enough to apply the
        // change.
        std::this_thread::sleep_for(std::chrono::milliseconds(1100));
        EXPECT_EQ(mSystem->update(), ZIRK_OK);
    }

    ZIRK::System *mSystem = nullptr;
    unsigned int mOutputHandle = 0;
};

// The restart of an output may fail, for example while a headset is being plugged in, or because a console wakes up
// before its audio device. Later updates must then try the restart again.
TEST_F(Driver, AnOutputThatFailedToRestartIsTriedAgain)
{
    const LogCapture log;
    ASSERT_EQ(mSystem->init(4, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    const struct
    {
        const char *name;
        void (*fail)(ScriptedOutput &output);
    } failures[] = {{"init", [](ScriptedOutput &d) { d.initResult = ZIRK_ERR_DEVICE_INIT; }},
                    {"start", [](ScriptedOutput &d) { d.startResult = ZIRK_ERR_DEVICE_INIT; }},
                    {"no driver", [](ScriptedOutput &d) { d.driverGuids.clear(); }},
                    {"no list of drivers", [](ScriptedOutput &d) { d.listResult = ZIRK_ERR_DRIVER_FAILED; }}};
    // Runs the four failures twice: first with a restart that the output requests, then with one
    // after a suspend. All eight rounds use the same system, so each round must end with a device
    // that plays, or the next one has no valid start.
    for (const bool isSuspended : {false, true})
        for (const auto &failure : failures)
        {
            SCOPED_TRACE(failure.name);
            if (isSuspended)
            {
                EXPECT_EQ(mSystem->mixerSuspend(), ZIRK_OK);
            }
            // The failure begins only after the suspend, so that the restart meets it and not the
            // suspend.
            failure.fail(gOutput);
            if (isSuspended)
                mSystem->mixerResume();
            else
                gOutput.state->requestreset(gOutput.state);
            // A failed restart must not become an error of update(), because the host could do
            // nothing about it.
            EXPECT_EQ(mSystem->update(), ZIRK_OK);
            // Removes all four causes at once, whichever of them this round has used.
            gOutput.listResult = gOutput.initResult = gOutput.startResult = ZIRK_OK;
            gOutput.driverGuids = {1, 2};
            // The condition calls update() itself, because the engine tries the restart there. The
            // type of the output alone is not enough: it can still be the plugin while no device
            // is open, so `playingDriver` must be valid as well.
            EXPECT_TRUE(waitUntil(
                [&]
                {
                    EXPECT_EQ(mSystem->update(), ZIRK_OK);
                    return currentOutput() != ZIRK_OUTPUTTYPE_NOSOUND && gOutput.playingDriver >= 0;
                }));
        }
}

TEST_F(Driver, TheMixerStaysStereoOnAMonoDevice)
{
    gOutput.mode = ZIRK_SPEAKERMODE_MONO;
    gOutput.channels = 1;
    ASSERT_EQ(mSystem->init(4, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
    // The output has written mono and one channel in its init. The mixer must keep two channels
    // all the same, and leave the conversion to the end of the mix.
    EXPECT_EQ(mSystem->getSoftwareFormat(nullptr, &mode, nullptr), ZIRK_OK);
    EXPECT_EQ(mode, ZIRK_SPEAKERMODE_STEREO);
}

TEST_F(Driver, InitRefusesInvalidValuesOfTheOutputAndCanBeRepeated)
{
    const struct
    {
        const char *assertion;
        void (*change)(ScriptedOutput &);
    } cases[] = {
        {"(rate >= 8000) && (rate <= 384000)", [](ScriptedOutput &d) { d.rate = 4000; }},
        {"(speakermode > ZIRK_SPEAKERMODE_DEFAULT) && (speakermode < ZIRK_SPEAKERMODE_MAX)",
         [](ScriptedOutput &d) { d.mode = ZIRK_SPEAKERMODE_MAX; }},
        {"(format >= ZIRK_SOUND_FORMAT_PCM8) && (format <= ZIRK_SOUND_FORMAT_PCMFLOAT)",
         [](ScriptedOutput &d) { d.format = ZIRK_SOUND_FORMAT_NONE; }},
        {"(speakermodechannels > 0) && (speakermodechannels <= 32)",
         [](ScriptedOutput &d)
         {
             // ZIRK_SPEAKERMODE_RAW has no fixed number of channels, so the comparison with the
             // speaker mode in the last case can't fail here. Only the limit of 32 is left to
             // refuse the 33 channels.
             d.mode = ZIRK_SPEAKERMODE_RAW;
             d.channels = 33;
         }},
        {"(speakermode == ZIRK_SPEAKERMODE_RAW) || (speakermodechannels == getChannelsFromSpeakerMode(speakermode))",
         [](ScriptedOutput &d) { d.channels = 6; }},
    };
    for (const auto &c : cases)
    {
        LogCapture log;
        // Starts from valid values again, so that exactly one rule is broken in each case and the
        // log names that rule.
        gOutput = {};
        c.change(gOutput);
        EXPECT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_ERR_INTERNAL_FAULT);
        EXPECT_TRUE(log.contains(c.assertion)) << c.assertion << " not in\n" << log.text();
        // The failed init must leave the system as if init had never been called. Otherwise the
        // next round could not call it again.
        EXPECT_EQ(mSystem->update(), ZIRK_ERR_NOT_INITIALISED);
    }
    gOutput = {};
    EXPECT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
}

// An output plugin needs no callback but `init`. So the engine must also accept an output that can't list its drivers.
TEST_F(Driver, AnOutputWithoutAListOfDriversCanReplaceThePlayingOutput)
{
    ASSERT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    // `getnumdrivers` and all the other optional callbacks stay null, so the engine has to check
    // each one before it calls it.
    ZIRK_OUTPUT_DESCRIPTION minimalOutput = {};
    minimalOutput.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
    minimalOutput.name = "Plain";
    minimalOutput.init = init;
    minimalOutput.close = close;
    ASSERT_EQ(mSystem->registerOutput(&minimalOutput, &mOutputHandle), ZIRK_OK);
    EXPECT_EQ(mSystem->setOutputByPlugin(mOutputHandle), ZIRK_OK);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
    // With the output of the fixture, an empty list leads to silence. This output has no list, so
    // the same event says nothing about its device and it must keep playing.
    changeDevices({});
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);

    gOutput.rate = 0; // a rate that the mixer must refuse
    // The plugin has to stop first. Selecting an output that already plays does not start it
    // again, so its init would not run and the mixer would never see the new rate.
    ASSERT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    EXPECT_EQ(mSystem->setOutputByPlugin(mOutputHandle), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
}

TEST_F(Driver, ABusyDeviceIsRefusedAndThePreviousDeviceContinues)
{
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    // The device becomes busy after init, while device 0 plays. The engine has to return to device
    // 0 when init refuses device 1.
    gOutput.busyDriver = 1;
    int driver = -1;
    EXPECT_EQ(mSystem->setDriver(1), ZIRK_ERR_DEVICE_IN_USE);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
    EXPECT_EQ(mSystem->getDriver(&driver), ZIRK_OK);
    EXPECT_EQ(driver, 0);
    // close() sets this to -1. So 0 means that the first device was either never closed or has
    // been opened again.
    EXPECT_EQ(gOutput.playingDriver, 0);

    ZIRK_OUTPUT_DESCRIPTION busyOutput = {};
    busyOutput.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
    busyOutput.name = "Busy";
    // This init refuses every device and leaves gOutput alone, so `playingDriver` still describes
    // only the scripted output.
    busyOutput.init = [](ZIRK_OUTPUT_STATE *, int, ZIRK_INITFLAGS, int *, ZIRK_SPEAKERMODE *, int *,
                         ZIRK_SOUND_FORMAT *, int, int *, int *, void *) -> ZIRK_RESULT
    { return ZIRK_ERR_DEVICE_IN_USE; };
    unsigned int busyHandle = 0, currentHandle = 0;
    ASSERT_EQ(mSystem->registerOutput(&busyOutput, &busyHandle), ZIRK_OK);
    EXPECT_EQ(mSystem->setOutputByPlugin(busyHandle), ZIRK_ERR_DEVICE_IN_USE);
    // Both outputs have the type ZIRK_OUTPUTTYPE_PLUGIN, so only the handle shows which of them is
    // in use.
    EXPECT_EQ(mSystem->getOutputByPlugin(&currentHandle), ZIRK_OK);
    EXPECT_EQ(currentHandle, mOutputHandle);
    EXPECT_EQ(gOutput.playingDriver, 0);
    EXPECT_EQ(mSystem->update(), ZIRK_OK);
}

// A host that chooses the device itself tries the new one, which has taken the first place in the list.
TEST_F(Driver, ABusyNewDeviceIsRefusedAndThePreviousDeviceContinuesUnderItsNewNumber)
{
    // The callback does nothing, but by setting it the host takes over the choice of the device.
    const auto ignore = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *) { return ZIRK_OK; };
    ASSERT_EQ(mSystem->setCallback(ignore, ZIRK_SYSTEM_CALLBACK_DEVICELISTCHANGED), ZIRK_OK);
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    changeDevices({7, 1, 2});
    gOutput.busyDriver = 0;
    EXPECT_EQ(mSystem->setDriver(0), ZIRK_ERR_DEVICE_IN_USE);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
    // The device with GUID 1 has moved from index 0 to index 1. `playingDriver` changes only when
    // init is called, so the value 1 shows that the engine has opened the old device again, and
    // with its new number rather than the old one.
    EXPECT_EQ(gOutput.playingDriver, 1);
}

TEST_F(Driver, ADeviceThatFailsToStopIsReplaced)
{
    const LogCapture quiet;
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    // The engine can't do more about a device that doesn't stop. It must go on to close it and
    // open the next one, and setDriver must not report the error.
    gOutput.stopResult = ZIRK_ERR_DRIVER_FAILED;
    EXPECT_EQ(mSystem->setDriver(1), ZIRK_OK);
    EXPECT_EQ(gOutput.playingDriver, 1);
    EXPECT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
    // The value -1 comes from close(), so the engine has called it although the stop failed
    // before.
    EXPECT_EQ(gOutput.playingDriver, -1);
}

// An output may fail in each update, for example because it writes a file and the disk is full.
TEST_F(Driver, UpdateStillFreesUnitsWhenTheOutputFails)
{
    const LogCapture quiet;
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    gOutput.updateResult = ZIRK_ERR_DRIVER_FAILED;
    // The callback below can't capture anything, so the flag is static. It would keep its value if
    // the test ran twice in one process, hence the assignment after it.
    static bool isFreed;
    isFreed = false;
    ZIRK_DSP_DESCRIPTION description = {};
    description.sdkversion = ZIRK_DSP_SDK_VERSION;
    description.release = [](ZIRK_DSP_STATE *)
    {
        isFreed = true;
        return ZIRK_OK;
    };
    ZIRK::DSP *unit = nullptr;
    ZIRK::ChannelGroup *master = nullptr;
    ASSERT_EQ(mSystem->createDSP(&description, &unit), ZIRK_OK);
    ASSERT_EQ(mSystem->getMasterChannelGroup(&master), ZIRK_OK);
    // The unit has to be part of the graph for a moment. Its release then has to wait for the
    // mixer, and the memory is freed later, by an update.
    ASSERT_EQ(master->addDSP(0, unit), ZIRK_OK);
    ASSERT_EQ(master->removeDSP(unit), ZIRK_OK);
    ASSERT_EQ(unit->release(), ZIRK_OK);
    int inputs = 0;
    // `unit` now points to the unit that is left at the head of the group. The one that was
    // released above must not be used any more.
    ASSERT_EQ(master->getDSP(0, &unit), ZIRK_OK);
    ASSERT_EQ(unit->getNumInputs(&inputs), ZIRK_OK); // getNumInputs waits until the unit has left the graph
    // The error of the output must reach the host, but only after the rest of the update has done
    // its work.
    EXPECT_EQ(mSystem->update(), ZIRK_ERR_DRIVER_FAILED);
    EXPECT_TRUE(isFreed);
    EXPECT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    EXPECT_EQ(mSystem->update(), ZIRK_OK);
}

TEST_F(Driver, ARegisteredOutputIsStillChosenAfterClose)
{
    for (const int channels : {2, 6}) // the mixer uses the speaker mode of the device
    {
        // Channels and speaker mode must change together, because init refuses a pair that doesn't
        // match. The second round also shows that the stereo mode of the first one is not kept
        // after close().
        gOutput.channels = channels;
        gOutput.mode = channels == 2 ? ZIRK_SPEAKERMODE_STEREO : ZIRK_SPEAKERMODE_5POINT1;
        ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
        EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
        ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
        EXPECT_EQ(mSystem->getSoftwareFormat(nullptr, &mode, nullptr), ZIRK_OK);
        EXPECT_EQ(mode, gOutput.mode);
        ZIRK_DSP_DESCRIPTION unit = {}; // close() removes this plugin, but keeps the registered output
        unit.sdkversion = ZIRK_DSP_SDK_VERSION;
        snprintf(unit.name, sizeof unit.name, "Host's unit");
        EXPECT_EQ(mSystem->registerDSP(&unit, nullptr), ZIRK_OK);
        ASSERT_EQ(mSystem->close(), ZIRK_OK);
    }
}

TEST_F(Driver, InitFailsIfABlockDoesNotFitIntoMemory)
{
    ASSERT_EQ(mSystem->setSoftwareFormat(48000, ZIRK_SPEAKERMODE_RAW, 16), ZIRK_OK);
    // 2^28 frames with 16 channels make 2^32 samples. This number becomes 0 in 32 bits, so a size
    // calculated that way would look small enough.
    ASSERT_EQ(mSystem->setDSPBufferSize(1 << 28, 2), ZIRK_OK); // 2^32 samples in each block
    EXPECT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_ERR_NO_MEMORY);
}

TEST_F(Driver, WithoutAnyDeviceTheEngineRunsInSilence)
{
    // ZIRK_ERR_NO_DEVICE is treated differently from ZIRK_ERR_DEVICE_IN_USE: here init succeeds
    // with a silent output, while a busy device makes it fail.
    gOutput.initResult = ZIRK_ERR_NO_DEVICE;
    LogCapture log;
    EXPECT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
    EXPECT_TRUE(log.contains("No output sound devices found - switching output mode to ZIRK_OUTPUTTYPE_NOSOUND\n"));
    EXPECT_EQ(mSystem->close(), ZIRK_OK);
}

TEST_F(Driver, AfterTheOutputWasUnloadedANewDeviceIsNotUsed)
{
    // The engine falls back to silence, so the plugin is registered but doesn't play when it is
    // unloaded. If it were still loaded, a new device could bring it back.
    gOutput.initResult = ZIRK_ERR_NO_DEVICE;
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ASSERT_EQ(mSystem->unloadPlugin(mOutputHandle), ZIRK_OK);
    changeDevices({5});
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
}

TEST_F(Driver, InitFailsIfTheDeviceIsInUse)
{
    gOutput.initResult = ZIRK_ERR_DEVICE_IN_USE;
    EXPECT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_ERR_DEVICE_IN_USE);
}

TEST_F(Driver, PlaybackStaysOnItsDeviceAndResumesWhenANewDeviceAppears)
{
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    // The list has two devices, so 2 is the first index that is out of range.
    EXPECT_EQ(mSystem->setDriver(2), ZIRK_ERR_BAD_ARGUMENT);
    ASSERT_EQ(mSystem->setDriver(1), ZIRK_OK);
    EXPECT_EQ(gOutput.playingDriver, 1);

    // The number of inits tells a restart, which would interrupt the sound, from a mere change of
    // the index.
    const int initCountBefore = gOutput.initCount;
    changeDevices({7, 1, 2}); // the playing device has another index now, and must continue to play
    int driver = -1;
    EXPECT_EQ(mSystem->getDriver(&driver), ZIRK_OK);
    // The device with GUID 2 was at index 1 and is now at index 2. The engine has to find it by
    // its GUID.
    EXPECT_EQ(driver, 2);
    EXPECT_EQ(gOutput.initCount, initCountBefore);

    changeDevices({7, 1}); // the playing device has disappeared, so the first device must play
    EXPECT_EQ(gOutput.playingDriver, 0);
    // An empty list must lead to silence and not to an error. The plugin stays the chosen output,
    // so the next device that appears brings it back.
    changeDevices({});
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
    changeDevices({5});
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
    EXPECT_EQ(gOutput.playingDriver, 0);
}

// The operating system reports each change only once, to the system that asks first.
TEST_F(Driver, EachSystemTellsItsHostOnceOfAChangeSinceItsCreation)
{
    struct Host
    {
        ZIRK::System *system = nullptr;
        int notifications = 0;
    };
    Host hosts[3];
    // An ASSERT that fails in this lambda leaves only the lambda, and the test goes on with the
    // next host.
    const auto create = [](Host &host)
    {
        ASSERT_EQ(ZIRK_System_Create(&host.system, ZIRK_VERSION), ZIRK_OK);
        ASSERT_EQ(host.system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
        // The engine passes this pointer to the callback as its last argument. That is how the
        // callback finds the counter of its own system.
        ASSERT_EQ(host.system->setUserData(&host), ZIRK_OK);
        const auto count = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *host)
        {
            ++static_cast<Host *>(host)->notifications;
            return ZIRK_OK;
        };
        ASSERT_EQ(host.system->setCallback(count, ZIRK_SYSTEM_CALLBACK_DEVICELISTCHANGED), ZIRK_OK);
        ASSERT_EQ(host.system->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    };
    create(hosts[0]);
    create(hosts[1]);
    ZIRK_OS_DeviceListChanged(2000); // the engine reacts to changes that are older than a second
    int driverCount = 0;
    // The second system asks for its devices first and so takes the only report of the change. The
    // first system must still hear of it. The third one is created afterwards, so the change is no
    // news for it.
    EXPECT_EQ(hosts[1].system->getNumDrivers(&driverCount), ZIRK_OK);
    create(hosts[2]);
    for (Host &host : hosts)
    {
        // Further updates must not repeat the notification, so the expected counts after three
        // updates are 1, 1 and 0.
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(host.system->update(), ZIRK_OK);
        EXPECT_EQ(host.notifications, &host == &hosts[2] ? 0 : 1) << "system " << &host - hosts;
        EXPECT_EQ(host.system->release(), ZIRK_OK);
    }
}

TEST_F(Driver, ADriverChosenForAnotherOutputIsReplacedByTheFirstDriver)
{
    ASSERT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_WAVWRITER), ZIRK_OK);
    // Index 4 doesn't exist in the scripted list, which has two devices. The number is kept until
    // init, where it must be replaced and not cause an error.
    ASSERT_EQ(mSystem->setDriver(4), ZIRK_OK);
    ASSERT_EQ(mSystem->setOutputByPlugin(mOutputHandle), ZIRK_OK);
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    int driver = -1;
    EXPECT_EQ(mSystem->getDriver(&driver), ZIRK_OK);
    EXPECT_EQ(driver, 0);
    EXPECT_EQ(gOutput.playingDriver, 0);
}

TEST_F(Driver, DevicesWithoutGuidsAreDistinguishedByTheirNumbers)
{
    gOutput.driverGuids = {0, 0, 0};
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ASSERT_EQ(mSystem->setDriver(1), ZIRK_OK);
    EXPECT_EQ(gOutput.playingDriver, 1);
    const int initCountBefore = gOutput.initCount;
    // Index 1 still exists in the shorter list, so the device counts as the same one. A comparison
    // by GUID alone would find index 0 first, since all of them are equal.
    changeDevices({0, 0});
    EXPECT_EQ(gOutput.playingDriver, 1);
    EXPECT_EQ(gOutput.initCount, initCountBefore);
}

TEST_F(Driver, ANewDeviceWithoutThePortStillPlaysTheMainMix)
{
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(mSystem->createChannelGroup("controller", &group), ZIRK_OK);
    ASSERT_EQ(mSystem->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 0, group, false), ZIRK_OK);
    // The port was opened on the first device without an error. Only the second device lacks it,
    // and that must not make setDriver fail.
    gOutput.portResult = ZIRK_ERR_BAD_ARGUMENT;
    EXPECT_EQ(mSystem->setDriver(1), ZIRK_OK);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
    EXPECT_EQ(gOutput.playingDriver, 1);
    EXPECT_EQ(mSystem->update(), ZIRK_OK);
    EXPECT_EQ(mSystem->detachChannelGroupFromPort(group), ZIRK_OK);
}

// A restart of the output resets the positions of the speakers to their defaults.
TEST_F(Driver, ASoundThatDoesNotMoveUsesTheDefaultSpeakersAfterARestart)
{
    static ZIRK_OUTPUT_STATE *outputState;
    // Holds 1024 frames of two floats, which matches the default format of gOutput and the block
    // size that the test sets below.
    static float block[1024][2];
    ZIRK_OUTPUT_DESCRIPTION output = {};
    output.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
    output.name = "Mixing";
    output.init = init;
    output.close = close;
    // The output fetches one block in each update, so the test decides when the engine mixes and
    // can look at the result right after.
    output.update = [](ZIRK_OUTPUT_STATE *state)
    {
        outputState = state;
        return state->readfrommixer(state, block, 1024);
    };
    ASSERT_EQ(mSystem->registerOutput(&output, &mOutputHandle), ZIRK_OK);
    ASSERT_EQ(mSystem->setOutputByPlugin(mOutputHandle), ZIRK_OK);
    ASSERT_EQ(mSystem->setDSPBufferSize(1024, 4), ZIRK_OK);
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_STREAM_FROM_UPDATE, nullptr), ZIRK_OK);

    ZIRK::Sound *const sound = makeSound(mSystem, mono(constant(0.5f, 4800)), ZIRK_LOOP_NORMAL | ZIRK_3D);
    ZIRK::Channel *channel = nullptr;
    // The channel starts paused, so that no block is mixed before the sound has its position.
    ASSERT_EQ(mSystem->playSound(sound, nullptr, true, &channel), ZIRK_OK);
    const ZIRK_VECTOR inFront = {0, 0, 1};
    ASSERT_EQ(channel->set3DAttributes(&inFront, nullptr), ZIRK_OK);
    ASSERT_EQ(channel->setPaused(false), ZIRK_OK);

    const auto getLeftSampleAfterUpdates = [this]
    {
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(mSystem->update(), ZIRK_OK);
        // The last frame of the fourth block leaves a change of volume almost 4096 frames to
        // settle.
        return block[1023][0];
    };
    ASSERT_EQ(mSystem->setSpeakerPosition(ZIRK_SPEAKER_FRONT_LEFT, -0.5f, 0.5f, false), ZIRK_OK);
    EXPECT_EQ(getLeftSampleAfterUpdates(), 0.0f) << "only the right speaker is active";
    // `outputState` is null until the first update, so the restart can't be requested before the
    // call above.
    ASSERT_EQ(outputState->requestreset(outputState), ZIRK_OK);
    // A sound straight ahead goes to both speakers with equal power: 0.5 times the root of 0.5 is
    // about 0.354 on each.
    EXPECT_NEAR(getLeftSampleAfterUpdates(), 0.5f * std::sqrt(0.5f), 1e-4f);
    // One init at the start and one for the restart, so the new level does come from a restart.
    EXPECT_EQ(gOutput.initCount, 2);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// Here, a mixer with six channels at 48 kHz plays on a stereo device at 44.1 kHz.
TEST(DriverFormat, TheMixIsConvertedToTheRateAndSpeakersOfTheDevice)
{
    OfflineEngine engine(
        {.speakermode = ZIRK_SPEAKERMODE_5POINT1, .deviceRate = 44100, .deviceMode = ZIRK_SPEAKERMODE_STEREO});
    // The tone is only on the left side, so any leak into the right channel during the conversion
    // shows up below.
    engine.play(engine.sound(stereo(sine(441, 48000, 48000, 0.5f), silence(48000))));
    engine.renderBlocks(4);
    const Signal out = engine.renderBlocks(20);
    EXPECT_EQ(out.channels, 2);
    // One period of 441 Hz is 100 samples at 44.1 kHz: the signal repeats after 100 samples, but not after 95.
    const Samples left = out.left();
    const Samples firstFrames(left.begin(), left.begin() + 5000);
    // At the rate of the mixer, a period would be 48000 / 441 or about 108.8 samples, and a shift
    // of 100 would not match.
    EXPECT_LT(difference(firstFrames, Samples(left.begin() + 100, left.begin() + 5100)), 0.01f);
    EXPECT_GT(difference(firstFrames, Samples(left.begin() + 95, left.begin() + 5095)), 0.1f);
    EXPECT_NEAR(peak(left), 0.5f, 0.01f);
    EXPECT_EQ(peak(out.right()), 0.0f);
}

TEST_F(Driver, AnUnknownOutputIsRefusedAndThePreviousOutputContinues)
{
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    EXPECT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE(12)), ZIRK_ERR_PLUGIN_UNAVAILABLE);
    EXPECT_EQ(mSystem->setOutputByPlugin(9999), ZIRK_ERR_PLUGIN_UNAVAILABLE);
    // The refused calls must not touch the device: an init count of 1 shows that it was not even
    // closed and opened again.
    EXPECT_EQ(gOutput.playingDriver, 0);
    EXPECT_EQ(gOutput.initCount, 1);
    // The output `mOutputHandle` already plays, so it must not start again.
    EXPECT_EQ(mSystem->setOutputByPlugin(mOutputHandle), ZIRK_OK);
    EXPECT_EQ(gOutput.initCount, 1);
    EXPECT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    EXPECT_EQ(gOutput.playingDriver, -1);
    EXPECT_EQ(mSystem->update(), ZIRK_OK);
}
} // namespace
