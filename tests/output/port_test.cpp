#include "output/scripted_device.h"
#include "support/log_capture.h"

namespace
{
class PortTest : public DeviceTest
{
protected:
    // A group that feeds the device's port, with a constant sound on it.
    void playOnPort(bool passThrough)
    {
        device.port.channels = 2;
        start();
        ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
        ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, passThrough), ZIRK_OK);
        play(stereo(constant(0.5f, 48000), constant(0.25f, 48000)), group);
    }

    // A sound that passes through reaches a buffered device and its port at the same time.
    void staysInStep(int rate)
    {
        LogCapture log;
        device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
        device.rate = device.portRate = rate;
        playOnPort(true);
        playOn(8000);
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
        const auto start = [](const Samples &samples) {
            return std::find_if(samples.begin(), samples.end(), [](float sample) { return sample != 0; }) -
                   samples.begin();
        };
        ASSERT_LT(start(device.played.left()), device.played.frames());
        EXPECT_EQ(device.portStart + start(device.port.left()), start(device.played.left()));
        EXPECT_FALSE(log.contains("starvation")) << log.text();
    }

    ZIRK::ChannelGroup *group = nullptr;
};
} // namespace

TEST_F(PortTest, AGroupIsHeardOnItsPortAlone)
{
    LogCapture log;
    playOnPort(false);
    update(10);
    EXPECT_EQ(device.port.left(2560), constant(0.5f, 2560));
    EXPECT_EQ(device.port.right(2560), constant(0.25f, 2560));
    EXPECT_EQ(device.played.left(2560), silence(2560));

    EXPECT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(system->detachChannelGroupFromPort(group), ZIRK_OK);
    EXPECT_FALSE(device.portOpen);
    device.played.samples.clear();
    update(4);
    EXPECT_EQ(device.played.left(1024), constant(0.5f, 1024)) << "back in the main mix";
}

TEST_F(PortTest, AGroupIsHeardOnItsPortAloneBelowAnotherParentToo)
{
    LogCapture log;
    playOnPort(false);
    ZIRK::ChannelGroup *parent = nullptr;
    ASSERT_EQ(system->createChannelGroup("parent", &parent), ZIRK_OK);
    ASSERT_EQ(parent->addGroup(group, false, nullptr), ZIRK_OK);
    update(10);
    EXPECT_EQ(device.port.left(2560), constant(0.5f, 2560));
    EXPECT_EQ(device.played.left(2560), silence(2560));
    EXPECT_EQ(system->detachChannelGroupFromPort(group), ZIRK_OK);
    device.played.samples.clear();
    update(4);
    EXPECT_EQ(device.played.left(1024), constant(0.5f, 1024)) << "back in the main mix";
}

TEST_F(PortTest, OneThatTheMixerCannotFeedIsClosedAgain)
{
    LogCapture log;
    device.port.channels = ZIRK_MAX_CHANNEL_WIDTH + 1;
    start();
    ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
    EXPECT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_FALSE(device.portOpen);
}

TEST_F(PortTest, TheUnitsOfAHostComeAndGo)
{
    ZIRK::DSP *unit = nullptr;
    ZIRK::ChannelGroup *master = nullptr;
    device.port.channels = 2;
    start();
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_MIXER, &unit), ZIRK_OK);
    ASSERT_EQ(system->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
    ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
    ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
    play(stereo(constant(0.5f, 48000), constant(0.25f, 48000)), group);
    const auto expectSound = [&](const char *when)
    {
        update(4);
        device.port.samples.clear();
        update(4);
        EXPECT_EQ(device.port.left(), constant(0.5f, 2048)) << when;
    };
    expectSound("a unit is the master group's head");
    EXPECT_EQ(master->removeDSP(unit), ZIRK_OK);
    expectSound("and gone");
    EXPECT_EQ(group->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
    expectSound("it is the group's head");
    EXPECT_EQ(group->removeDSP(unit), ZIRK_OK);
    expectSound("and gone again");
    EXPECT_EQ(unit->release(), ZIRK_OK);
}

TEST_F(PortTest, PassingThroughItIsHeardInTheMainMixToo)
{
    LogCapture log;
    playOnPort(true);
    update(10);
    EXPECT_EQ(device.port.left(2560), constant(0.5f, 2560));
    EXPECT_EQ(device.played.left(2560), constant(0.5f, 2560));
}

TEST_F(PortTest, ThePortOfABufferedDeviceStaysInStep)
{
    staysInStep(48000);
}

TEST_F(PortTest, ThePortOfABufferedDeviceStaysInStepWhenTheRingMayGrow)
{
    device.additionalBlocks = 3;
    device.mixed += 3 * 512; // a new ring is full
    staysInStep(48000);
}

TEST_F(PortTest, ThePortOfABufferedDeviceStaysInStepAtAnotherRate)
{
    staysInStep(44100);
}

TEST_F(PortTest, APortWithAnotherRateKeepsThePitch)
{
    LogCapture log;
    device.port.channels = 1;
    device.portRate = 24000;
    device.portFramesPerRead = 256;
    start();
    ASSERT_EQ(system->createChannelGroup("port", &group), ZIRK_OK);
    ASSERT_EQ(system->attachChannelGroupToPort(ZIRK_PORT_TYPE_CONTROLLER, 3, group, false), ZIRK_OK);
    play(mono(sine(1000, 48000, 48000, 0.5f)), group);
    update(80);
    const Samples heard = device.port.left(2400, 14400);
    EXPECT_NEAR(periods(heard), 500, 1) << "in half a second";
    EXPECT_GT(peak(heard), 0.3f);
}
