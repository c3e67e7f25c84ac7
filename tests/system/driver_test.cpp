// How outputs and devices are chosen, refused, lost and found again. The output is a plugin with devices that the test
// controls.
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
struct Device
{
    int rate = 48000;
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_STEREO;
    int channels = 2;
    ZIRK_SOUND_FORMAT format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    ZIRK_RESULT initResult = ZIRK_OK;
    ZIRK_RESULT startResult = ZIRK_OK;
    ZIRK_RESULT portResult = ZIRK_OK;
    ZIRK_RESULT stopResult = ZIRK_OK;
    ZIRK_RESULT updateResult = ZIRK_OK;
    std::vector<int> drivers = {1, 2}; // their GUIDs
    int busy = -1;                     // the driver that another program uses
    int started = -1;                  // index of the driver that plays; -1: none
    int starts = 0;
    int openings = 0; // calls of init minus those of close
    ZIRK_OUTPUT_STATE *state = nullptr;
};
Device gDevice;

ZIRK_RESULT getNumDrivers(ZIRK_OUTPUT_STATE *, int *count)
{
    *count = int(gDevice.drivers.size());
    return ZIRK_OK;
}
ZIRK_RESULT getDriverInfo(ZIRK_OUTPUT_STATE *, int id, char *name, int length, ZIRK_GUID *guid, int *,
                          ZIRK_SPEAKERMODE *, int *)
{
    guid->Data1 = gDevice.drivers.at(id);
    if (name)
        snprintf(name, length, "device %d", gDevice.drivers.at(id));
    return ZIRK_OK;
}
ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int driver, ZIRK_INITFLAGS, int *rate, ZIRK_SPEAKERMODE *mode, int *channels,
                 ZIRK_SOUND_FORMAT *format, int, int *, int *, void *)
{
    state->plugindata = gDevice.state = state; // still set after close
    ++gDevice.openings;
    if (gDevice.initResult != ZIRK_OK)
        return gDevice.initResult;
    if (driver == gDevice.busy)
        return ZIRK_ERR_DEVICE_IN_USE;
    *rate = gDevice.rate;
    *mode = gDevice.mode;
    *channels = gDevice.channels;
    *format = gDevice.format;
    gDevice.started = driver;
    ++gDevice.starts;
    return ZIRK_OK;
}
ZIRK_RESULT close(ZIRK_OUTPUT_STATE *)
{
    gDevice.started = -1;
    --gDevice.openings;
    return ZIRK_OK;
}

class Driver : public testing::Test
{
protected:
    void SetUp() override
    {
        gDevice = {};
        static const ZIRK_OUTPUT_DESCRIPTION output = []
        {
            ZIRK_OUTPUT_DESCRIPTION d = {};
            d.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
            d.name = "Scripted";
            d.getnumdrivers = getNumDrivers;
            d.getdriverinfo = getDriverInfo;
            d.init = init;
            d.start = [](ZIRK_OUTPUT_STATE *) { return gDevice.startResult; };
            d.stop = [](ZIRK_OUTPUT_STATE *) { return gDevice.stopResult; };
            d.close = close;
            d.update = [](ZIRK_OUTPUT_STATE *) { return gDevice.updateResult; };
            d.openport = [](ZIRK_OUTPUT_STATE *, ZIRK_PORT_TYPE, uint64_t, int *id, int *rate, int *channels,
                            ZIRK_SOUND_FORMAT *format)
            {
                *id = 0;
                *rate = 48000;
                *channels = 1;
                *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
                return gDevice.portResult;
            };
            return d;
        }();
        ASSERT_EQ(ZIRK_System_Create(&mSystem, ZIRK_VERSION), ZIRK_OK);
        ASSERT_EQ(mSystem->registerOutput(&output, &mHandle), ZIRK_OK);
        ASSERT_EQ(mSystem->setOutputByPlugin(mHandle), ZIRK_OK);
    }
    void TearDown() override
    {
        EXPECT_EQ(mSystem->release(), ZIRK_OK);
        EXPECT_EQ(gDevice.openings, 0) << "each init has its close";
    }

    ZIRK_OUTPUTTYPE currentOutput()
    {
        ZIRK_OUTPUTTYPE type = ZIRK_OUTPUTTYPE_AUTODETECT;
        EXPECT_EQ(mSystem->getOutput(&type), ZIRK_OK);
        return type;
    }
    // A change of the device list takes effect when there was no other change for a second.
    void changeDevices(std::vector<int> drivers)
    {
        gDevice.drivers = drivers;
        ZIRK_OS_DeviceListChanged();
        std::this_thread::sleep_for(std::chrono::milliseconds(1100));
        EXPECT_EQ(mSystem->update(), ZIRK_OK);
    }

    ZIRK::System *mSystem = nullptr;
    unsigned int mHandle = 0;
};

// For example, a headset is being plugged in, or a console wakes up before its audio device.
TEST_F(Driver, AnOutputThatFailsToRestartOnceIsTriedAgain)
{
    const LogCapture log;
    ASSERT_EQ(mSystem->init(4, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    const struct
    {
        const char *name;
        void (*fail)(Device &device);
    } failures[] = {{"init", [](Device &d) { d.initResult = ZIRK_ERR_DEVICE_INIT; }},
                    {"start", [](Device &d) { d.startResult = ZIRK_ERR_DEVICE_INIT; }},
                    {"no driver", [](Device &d) { d.drivers.clear(); }}};
    for (const bool isSuspended : {false, true})
        for (const auto &failure : failures)
        {
            SCOPED_TRACE(failure.name);
            if (isSuspended)
            {
                EXPECT_EQ(mSystem->mixerSuspend(), ZIRK_OK);
            }
            failure.fail(gDevice);
            if (isSuspended)
                mSystem->mixerResume();
            else
                gDevice.state->requestreset(gDevice.state);
            EXPECT_EQ(mSystem->update(), ZIRK_OK);
            gDevice.initResult = gDevice.startResult = ZIRK_OK;
            gDevice.drivers = {1, 2};
            EXPECT_TRUE(waitUntil(
                [&]
                {
                    EXPECT_EQ(mSystem->update(), ZIRK_OK);
                    return currentOutput() != ZIRK_OUTPUTTYPE_NOSOUND && gDevice.started >= 0;
                }));
        }
}

TEST_F(Driver, TheMixerStaysStereoOnAMonoDevice)
{
    gDevice.mode = ZIRK_SPEAKERMODE_MONO;
    gDevice.channels = 1;
    ASSERT_EQ(mSystem->init(4, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
    EXPECT_EQ(mSystem->getSoftwareFormat(nullptr, &mode, nullptr), ZIRK_OK);
    EXPECT_EQ(mode, ZIRK_SPEAKERMODE_STEREO);
}

TEST_F(Driver, InitFailsIfTheOutputReportsInvalidValuesAndMayBeRepeated)
{
    const struct
    {
        const char *assertion;
        void (*change)(Device &);
    } cases[] = {
        {"(rate >= 8000) && (rate <= 384000)", [](Device &d) { d.rate = 4000; }},
        {"(speakermode > ZIRK_SPEAKERMODE_DEFAULT) && (speakermode < ZIRK_SPEAKERMODE_MAX)",
         [](Device &d) { d.mode = ZIRK_SPEAKERMODE_MAX; }},
        {"(format >= ZIRK_SOUND_FORMAT_PCM8) && (format <= ZIRK_SOUND_FORMAT_PCMFLOAT)",
         [](Device &d) { d.format = ZIRK_SOUND_FORMAT_NONE; }},
        {"(speakermodechannels > 0) && (speakermodechannels <= 32)",
         [](Device &d)
         {
             d.mode = ZIRK_SPEAKERMODE_RAW;
             d.channels = 33;
         }},
        {"(speakermode == ZIRK_SPEAKERMODE_RAW) || (speakermodechannels == getChannelsFromSpeakerMode(speakermode))",
         [](Device &d) { d.channels = 6; }},
    };
    for (const auto &c : cases)
    {
        LogCapture log;
        gDevice = {};
        c.change(gDevice);
        EXPECT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_ERR_INTERNAL_FAULT);
        EXPECT_TRUE(log.contains(c.assertion)) << c.assertion << " not in\n" << log.text();
        EXPECT_EQ(mSystem->update(), ZIRK_ERR_NOT_INITIALISED);
    }
    gDevice = {};
    EXPECT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
}

// An output plugin needs no callback but `init`.
TEST_F(Driver, AnOutputThatListsNoDriversMayBeChosenWhileAnotherPlays)
{
    ASSERT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK_OUTPUT_DESCRIPTION plain = {};
    plain.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
    plain.name = "Plain";
    plain.init = init;
    plain.close = close;
    ASSERT_EQ(mSystem->registerOutput(&plain, &mHandle), ZIRK_OK);
    EXPECT_EQ(mSystem->setOutputByPlugin(mHandle), ZIRK_OK);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
    changeDevices({});
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);

    gDevice.rate = 0; // a rate that the mixer must refuse
    ASSERT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    EXPECT_EQ(mSystem->setOutputByPlugin(mHandle), ZIRK_ERR_INTERNAL_FAULT);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
}

TEST_F(Driver, ABusyDeviceIsRefusedAndTheOldOnePlaysOn)
{
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    gDevice.busy = 1;
    int driver = -1;
    EXPECT_EQ(mSystem->setDriver(1), ZIRK_ERR_DEVICE_IN_USE);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
    EXPECT_EQ(mSystem->getDriver(&driver), ZIRK_OK);
    EXPECT_EQ(driver, 0);
    EXPECT_EQ(gDevice.started, 0);

    ZIRK_OUTPUT_DESCRIPTION busy = {};
    busy.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
    busy.name = "Busy";
    busy.init = [](ZIRK_OUTPUT_STATE *, int, ZIRK_INITFLAGS, int *, ZIRK_SPEAKERMODE *, int *, ZIRK_SOUND_FORMAT *, int,
                   int *, int *, void *) -> ZIRK_RESULT { return ZIRK_ERR_DEVICE_IN_USE; };
    unsigned int handle = 0, current = 0;
    ASSERT_EQ(mSystem->registerOutput(&busy, &handle), ZIRK_OK);
    EXPECT_EQ(mSystem->setOutputByPlugin(handle), ZIRK_ERR_DEVICE_IN_USE);
    EXPECT_EQ(mSystem->getOutputByPlugin(&current), ZIRK_OK);
    EXPECT_EQ(current, mHandle);
    EXPECT_EQ(gDevice.started, 0);
    EXPECT_EQ(mSystem->update(), ZIRK_OK);
}

TEST_F(Driver, ADeviceThatFailsToStopIsReplaced)
{
    const LogCapture quiet;
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    gDevice.stopResult = ZIRK_ERR_DRIVER_FAILED;
    EXPECT_EQ(mSystem->setDriver(1), ZIRK_OK);
    EXPECT_EQ(gDevice.started, 1);
    EXPECT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
    EXPECT_EQ(gDevice.started, -1);
}

// For example an output that writes a file to a full disk.
TEST_F(Driver, AnOutputThatFailsInUpdatesDoesNotStopOtherWork)
{
    const LogCapture quiet;
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    gDevice.updateResult = ZIRK_ERR_DRIVER_FAILED;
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
    ASSERT_EQ(master->addDSP(0, unit), ZIRK_OK);
    ASSERT_EQ(master->removeDSP(unit), ZIRK_OK);
    ASSERT_EQ(unit->release(), ZIRK_OK);
    int inputs = 0;
    ASSERT_EQ(master->getDSP(0, &unit), ZIRK_OK);
    ASSERT_EQ(unit->getNumInputs(&inputs), ZIRK_OK); // this waits until the unit has left the graph
    EXPECT_EQ(mSystem->update(), ZIRK_ERR_DRIVER_FAILED);
    EXPECT_TRUE(isFreed);
    EXPECT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    EXPECT_EQ(mSystem->update(), ZIRK_OK);
}

TEST_F(Driver, ARegisteredOutputIsStillChosenAfterClose)
{
    for (const int channels : {2, 6}) // the mixer gets the speakers of each device
    {
        gDevice.channels = channels;
        gDevice.mode = channels == 2 ? ZIRK_SPEAKERMODE_STEREO : ZIRK_SPEAKERMODE_5POINT1;
        ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
        EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
        ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
        EXPECT_EQ(mSystem->getSoftwareFormat(nullptr, &mode, nullptr), ZIRK_OK);
        EXPECT_EQ(mode, gDevice.mode);
        ZIRK_DSP_DESCRIPTION unit = {}; // all other plugins must be registered again after close
        unit.sdkversion = ZIRK_DSP_SDK_VERSION;
        snprintf(unit.name, sizeof unit.name, "Host's unit");
        EXPECT_EQ(mSystem->registerDSP(&unit, nullptr), ZIRK_OK);
        ASSERT_EQ(mSystem->close(), ZIRK_OK);
    }
}

TEST_F(Driver, InitFailsIfABlockDoesNotFitIntoMemory)
{
    ASSERT_EQ(mSystem->setSoftwareFormat(48000, ZIRK_SPEAKERMODE_RAW, 16), ZIRK_OK);
    ASSERT_EQ(mSystem->setDSPBufferSize(1 << 28, 2), ZIRK_OK); // 2^32 samples a block
    EXPECT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_ERR_NO_MEMORY);
}

TEST_F(Driver, WithoutAnyDeviceTheEngineRunsInSilence)
{
    gDevice.initResult = ZIRK_ERR_NO_DEVICE;
    LogCapture log;
    EXPECT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
    EXPECT_TRUE(log.contains("No output sound devices found - switching output mode to ZIRK_OUTPUTTYPE_NOSOUND\n"));
    EXPECT_EQ(mSystem->close(), ZIRK_OK);
}

TEST_F(Driver, UnloadingAnOutputWithoutADeviceKeepsTheEngineSilent)
{
    gDevice.initResult = ZIRK_ERR_NO_DEVICE;
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ASSERT_EQ(mSystem->unloadPlugin(mHandle), ZIRK_OK);
    changeDevices({5});
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
}

TEST_F(Driver, OtherDeviceErrorsAreReturnedByInit)
{
    gDevice.initResult = ZIRK_ERR_DEVICE_IN_USE;
    EXPECT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_ERR_DEVICE_IN_USE);
}

TEST_F(Driver, PlaybackFollowsItsDeviceAndReturnsFromSilence)
{
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    EXPECT_EQ(mSystem->setDriver(2), ZIRK_ERR_BAD_ARGUMENT);
    ASSERT_EQ(mSystem->setDriver(1), ZIRK_OK);
    EXPECT_EQ(gDevice.started, 1);

    const int startsBefore = gDevice.starts;
    changeDevices({7, 1, 2}); // the device that plays has moved in the list, and must play on
    int driver = -1;
    EXPECT_EQ(mSystem->getDriver(&driver), ZIRK_OK);
    EXPECT_EQ(driver, 2);
    EXPECT_EQ(gDevice.starts, startsBefore);

    changeDevices({7, 1}); // the device that played is gone, and the first one takes over
    EXPECT_EQ(gDevice.started, 0);
    changeDevices({});
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_NOSOUND);
    changeDevices({5});
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
    EXPECT_EQ(gDevice.started, 0);
}

TEST_F(Driver, ADriverChosenForAnotherOutputIsReplacedByTheFirst)
{
    ASSERT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_WAVWRITER), ZIRK_OK);
    ASSERT_EQ(mSystem->setDriver(4), ZIRK_OK);
    ASSERT_EQ(mSystem->setOutputByPlugin(mHandle), ZIRK_OK);
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    int driver = -1;
    EXPECT_EQ(mSystem->getDriver(&driver), ZIRK_OK);
    EXPECT_EQ(driver, 0);
    EXPECT_EQ(gDevice.started, 0);
}

TEST_F(Driver, DevicesWithoutGuidsAreDistinguishedByTheirNumbers)
{
    gDevice.drivers = {0, 0, 0};
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ASSERT_EQ(mSystem->setDriver(1), ZIRK_OK);
    EXPECT_EQ(gDevice.started, 1);
    const int startsBefore = gDevice.starts;
    changeDevices({0, 0});
    EXPECT_EQ(gDevice.started, 1);
    EXPECT_EQ(gDevice.starts, startsBefore);
}

TEST_F(Driver, ANewDeviceWithoutThePortStillPlaysTheMainMix)
{
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(mSystem->createChannelGroup("controller", &group), ZIRK_OK);
    ASSERT_EQ(mSystem->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 0, group, false), ZIRK_OK);
    gDevice.portResult = ZIRK_ERR_BAD_ARGUMENT;
    EXPECT_EQ(mSystem->setDriver(1), ZIRK_OK);
    EXPECT_EQ(currentOutput(), ZIRK_OUTPUTTYPE_PLUGIN);
    EXPECT_EQ(gDevice.started, 1);
    EXPECT_EQ(mSystem->update(), ZIRK_OK);
    EXPECT_EQ(mSystem->detachChannelGroupFromPort(group), ZIRK_OK);
}

// After a restart of the device the speakers are at their default positions again.
TEST_F(Driver, ASoundThatDoesNotMoveUsesTheDefaultSpeakersAfterARestart)
{
    static ZIRK_OUTPUT_STATE *device;
    static float block[1024][2];
    ZIRK_OUTPUT_DESCRIPTION output = {};
    output.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
    output.name = "Mixing";
    output.init = init;
    output.close = close;
    output.update = [](ZIRK_OUTPUT_STATE *state)
    {
        device = state;
        return state->readfrommixer(state, block, 1024);
    };
    ASSERT_EQ(mSystem->registerOutput(&output, &mHandle), ZIRK_OK);
    ASSERT_EQ(mSystem->setOutputByPlugin(mHandle), ZIRK_OK);
    ASSERT_EQ(mSystem->setDSPBufferSize(1024, 4), ZIRK_OK);
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_STREAM_FROM_UPDATE, nullptr), ZIRK_OK);

    ZIRK::Sound *const sound = makeSound(mSystem, mono(constant(0.5f, 4800)), ZIRK_LOOP_NORMAL | ZIRK_3D);
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(mSystem->playSound(sound, nullptr, true, &channel), ZIRK_OK);
    const ZIRK_VECTOR inFront = {0, 0, 1};
    ASSERT_EQ(channel->set3DAttributes(&inFront, nullptr), ZIRK_OK);
    ASSERT_EQ(channel->setPaused(false), ZIRK_OK);

    const auto leftAfterUpdates = [this]
    {
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(mSystem->update(), ZIRK_OK);
        return block[1023][0];
    };
    ASSERT_EQ(mSystem->setSpeakerPosition(ZIRK_SPEAKER_FRONT_LEFT, -0.5f, 0.5f, false), ZIRK_OK);
    EXPECT_EQ(leftAfterUpdates(), 0.0f) << "only the right speaker is active";
    ASSERT_EQ(device->requestreset(device), ZIRK_OK);
    EXPECT_NEAR(leftAfterUpdates(), 0.5f * std::sqrt(0.5f), 1e-4f);
    EXPECT_EQ(gDevice.starts, 2);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// A mixer with six channels at 48 kHz on a stereo device at 44.1 kHz.
TEST(DriverFormat, TheMixIsConvertedToTheRateAndSpeakersOfTheDevice)
{
    OfflineEngine engine(
        {.speakermode = ZIRK_SPEAKERMODE_5POINT1, .deviceRate = 44100, .deviceMode = ZIRK_SPEAKERMODE_STEREO});
    engine.play(engine.sound(stereo(sine(441, 48000, 48000, 0.5f), silence(48000))));
    engine.renderBlocks(4);
    const Signal out = engine.renderBlocks(20);
    EXPECT_EQ(out.channels, 2);
    // One period of 441 Hz is 100 samples at 44.1 kHz: the signal repeats itself there, and nowhere else near.
    const Samples left = out.left();
    const Samples head(left.begin(), left.begin() + 5000);
    EXPECT_LT(difference(head, Samples(left.begin() + 100, left.begin() + 5100)), 0.01f);
    EXPECT_GT(difference(head, Samples(left.begin() + 95, left.begin() + 5095)), 0.1f);
    EXPECT_NEAR(peak(left), 0.5f, 0.01f);
    EXPECT_EQ(peak(out.right()), 0.0f);
}

TEST_F(Driver, AnUnknownOutputIsRefusedAndTheOldOnePlaysOn)
{
    ASSERT_EQ(mSystem->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    EXPECT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE(12)), ZIRK_ERR_PLUGIN_UNAVAILABLE);
    EXPECT_EQ(mSystem->setOutputByPlugin(9999), ZIRK_ERR_PLUGIN_UNAVAILABLE);
    EXPECT_EQ(gDevice.started, 0);
    EXPECT_EQ(gDevice.starts, 1);
    EXPECT_EQ(mSystem->setOutputByPlugin(mHandle), ZIRK_OK); // an output that plays already isn't started again
    EXPECT_EQ(gDevice.starts, 1);
    EXPECT_EQ(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND), ZIRK_OK);
    EXPECT_EQ(gDevice.started, -1);
    EXPECT_EQ(mSystem->update(), ZIRK_OK);
}
} // namespace
