// Units that pass sound on without a connection in the graph (send and return, transceiver), and the channel mix.
#include "support/effect_rig.h"
#include "zirk_units.h"

#include <algorithm>
#include <functional>
#include <numeric>

// A return unit in a group of its own, and sends on channels, which find the return by its ID.
class SendAndReturn : public testing::Test
{
protected:
    explicit SendAndReturn(const EngineSetup &setup = {}) : engine(setup) {}
    void SetUp() override
    {
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_RETURN, &returnUnit), ZIRK_OK);
        ASSERT_EQ(engine->createChannelGroup("bus", &bus), ZIRK_OK);
        ASSERT_EQ(bus->addDSP(0, returnUnit), ZIRK_OK);
        ASSERT_EQ(returnUnit->getParameterInt(ZIRK_DSP_RETURN_ID, &returnId, nullptr, 0), ZIRK_OK);
    }
    void TearDown() override
    {
        for (const auto &[channel, send] : sends)
        {
            channel->stop();
            EXPECT_EQ(send->release(), ZIRK_OK);
        }
        bus->removeDSP(nullptr);
        if (returnUnit)
        {
            EXPECT_EQ(returnUnit->release(), ZIRK_OK);
        }
        EXPECT_EQ(bus->release(), ZIRK_OK);
    }

    // Plays a signal on a muted channel, so that only the return makes the signal heard. `level` is the gain of the
    // send.
    void playSent(float value, float level) { playSent(constant(value, 8192), level); }
    void playSent(const Samples &signal, float level)
    {
        ZIRK::DSP *send = nullptr;
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_SEND, &send), ZIRK_OK);
        EXPECT_EQ(send->setParameterInt(ZIRK_DSP_SEND_RETURN_ID, returnId), ZIRK_OK);
        EXPECT_EQ(send->setParameterFloat(ZIRK_DSP_SEND_SEND_LEVEL, level), ZIRK_OK);
        ZIRK::Channel *channel = engine.playPaused(engine.sound(stereo(signal, signal)));
        EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, send), ZIRK_OK);
        channel->setVolume(0);
        channel->setPaused(false);
        sends.emplace_back(channel, send);
    }

    OfflineEngine engine;
    ZIRK::DSP *returnUnit = nullptr;
    ZIRK::ChannelGroup *bus = nullptr;
    int returnId = -1;
    std::vector<std::pair<ZIRK::Channel *, ZIRK::DSP *>> sends;
};

TEST_F(SendAndReturn, PlaysTheSumOfAllSendsOneBlockLater)
{
    engine.renderBlocks(2);
    playSent(0.25f, 1);
    playSent(0.25f, 0.5f);
    const Signal out = engine.renderBlocks(4);
    EXPECT_EQ(peak(out.left(0, 512)), 0);
    EXPECT_NEAR(out.left()[1024 + 100], 0.375f, 1e-6f);
}

// The host changes the format of the return between two blocks. The sound that was sent in the block before must not
// get lost.
TEST_F(SendAndReturn, KeepsTheSentSoundWhenTheReturnChangesItsFormat)
{
    engine.renderBlocks(2);
    playSent(0.25f, 1);
    engine.renderBlocks(2);
    EXPECT_EQ(returnUnit->setParameterInt(ZIRK_DSP_RETURN_IN_SPEAKER_MODE, ZIRK_SPEAKERMODE_5POINT1), ZIRK_OK);
    const Samples out = engine.renderBlocks(2).left();
    EXPECT_EQ(difference(out, constant(0.25f, 1024)), 0);
}

TEST_F(SendAndReturn, ASendFadesInAfterANewLevelOrReturn)
{
    engine.renderBlocks(2);
    playSent(0.5f, 0);
    ZIRK::DSP *const send = sends[0].second;
    const auto expectRise = [&](const char *change)
    {
        const Samples out = engine.renderBlocks(3).left();
        for (size_t i = 1; i < out.size(); ++i)
            ASSERT_LT(std::abs(out[i] - out[i - 1]), 0.5f / 60) << change << " " << i;
        EXPECT_NEAR(out.back(), 0.5f, 1e-6f) << change;
    };
    engine.renderBlocks(2);
    EXPECT_EQ(send->setParameterFloat(ZIRK_DSP_SEND_SEND_LEVEL, 1), ZIRK_OK);
    expectRise("another level");
    EXPECT_EQ(send->setParameterInt(ZIRK_DSP_SEND_RETURN_ID, -1), ZIRK_OK);
    EXPECT_NEAR(engine.renderBlocks(3).left().back(), 0, 1e-6f);
    EXPECT_EQ(send->setParameterInt(ZIRK_DSP_SEND_RETURN_ID, returnId), ZIRK_OK);
    expectRise("another return");
}

// Eight samples are one period of the tone, so their mean stays near 0 while the tone fades out. A fade-out that
// repeated only the last sample would be heard as a thump.
TEST_F(SendAndReturn, BypassingASendFadesABrightToneOutWithoutAThump)
{
    Samples tone = sine(6000, 48000, 8192, 0.5f);
    std::rotate(tone.begin(), tone.begin() + 3, tone.end()); // so that no block ends with a sample of 0
    engine.renderBlocks(2);
    playSent(tone, 1);
    engine.renderBlocks(4);
    EXPECT_EQ(sends[0].second->setBypass(true), ZIRK_OK);
    const Samples out = engine.renderBlocks(4).left();
    for (size_t i = 8; i <= out.size(); ++i)
        ASSERT_NEAR(std::accumulate(out.data() + i - 8, out.data() + i, 0.0f) / 8, 0, 0.02f) << i;
    EXPECT_EQ(peak(engine.renderBlocks(1).left()), 0);
}

// The host has scheduled the end of the channel 37 frames before the end of a block. The fade-out is longer than these
// 37 frames, so it continues in the next block.
TEST_F(SendAndReturn, ABrightToneFadesOutWithoutAThumpAtItsScheduledEnd)
{
    playSent(sine(6000, 48000, 8192, 0.5f), 1);
    uint64_t now = 0;
    EXPECT_EQ(sends[0].first->getDSPClock(nullptr, &now), ZIRK_OK);
    EXPECT_EQ(sends[0].first->setDelay(0, now + 3 * 512 - 37, false), ZIRK_OK);
    engine.renderBlocks(3);
    const Samples out = engine.renderBlocks(2).left();
    EXPECT_GT(peak({out.begin() + 512, out.end()}), 0.2f); // the fade-out continues in this block
    for (size_t i = 8; i <= out.size(); ++i)
        ASSERT_NEAR(std::accumulate(out.data() + i - 8, out.data() + i, 0.0f) / 8, 0, 0.1f) << i;
}

class VirtualSendAndReturn : public SendAndReturn
{
protected:
    VirtualSendAndReturn() : SendAndReturn({.flags = ZIRK_INIT_STREAM_FROM_UPDATE | ZIRK_INIT_VOL0_VIRTUAL}) {}
};

// A channel that is heard only through the return becomes virtual while the return is silent, and real again
// afterwards.
TEST_F(VirtualSendAndReturn, AChannelIsVirtualOnlyWhileItsReturnIsMuted)
{
    engine.renderBlocks(2);
    playSent(0.25f, 1);
    sends[0].first->setMode(ZIRK_LOOP_NORMAL);
    for (const bool muted : {false, true, false})
    {
        bus->setMute(muted);
        engine.renderBlocks(200); // long enough for the muted part of the graph to become idle
        bool isVirtual = false;
        EXPECT_EQ(sends[0].first->isVirtual(&isVirtual), ZIRK_OK);
        EXPECT_EQ(isVirtual, muted);
        EXPECT_NEAR(engine.renderBlocks(1).left().back(), muted ? 0 : 0.25f, 1e-6f);
    }
}

class RawSendAndReturn : public SendAndReturn
{
protected:
    RawSendAndReturn() : SendAndReturn({.speakermode = ZIRK_SPEAKERMODE_RAW, .rawSpeakers = 2}) {}
};

TEST_F(RawSendAndReturn, PlaysOnAllRawSpeakers)
{
    engine.renderBlocks(2);
    playSent(0.25f, 1);
    const Signal out = engine.renderBlocks(4);
    EXPECT_NEAR(out.left()[1024 + 100], 0.25f, 1e-6f);
    EXPECT_NEAR(out.right()[1024 + 100], 0.25f, 1e-6f);
}

TEST_F(SendAndReturn, AudibilityOfASenderIncludesTheVolumeOfTheGroupWithTheReturn)
{
    engine.renderBlocks(2);
    playSent(0.25f, 0.5f); // the channel is heard only through its send
    for (const float volume : {1.0f, 0.25f})
    {
        bus->setVolume(volume);
        engine.renderBlocks(3);
        float audibility = 0;
        EXPECT_EQ(sends[0].first->getAudibility(&audibility), ZIRK_OK);
        EXPECT_FLOAT_EQ(audibility, 0.5f * volume);
    }
}

// The overall gain of a send is its level times the volume of the return's group. Without its return, only the level
// counts.
TEST_F(SendAndReturn, ASendReportsTheGainToItsReturn)
{
    EXPECT_EQ(bus->setVolume(0.5f), ZIRK_OK);
    playSent(0.1f, 0.8f);
    const auto readGain = [&]
    {
        void *data = nullptr;
        EXPECT_EQ(sends[0].second->getParameterData(ZIRK_DSP_SEND_OVERALL_GAIN, &data, nullptr, nullptr, 0), ZIRK_OK);
        return static_cast<ZIRK_DSP_PARAMETER_OVERALLGAIN *>(data)->linear_gain_additive;
    };
    engine.renderBlocks(4);
    EXPECT_FLOAT_EQ(readGain(), 0.4f);
    bus->removeDSP(returnUnit);
    EXPECT_EQ(std::exchange(returnUnit, nullptr)->release(), ZIRK_OK);
    engine.renderBlocks(2);
    EXPECT_FLOAT_EQ(readGain(), 0.8f);
}

TEST_F(SendAndReturn, ReleasingTheReturnSilencesItsSends)
{
    engine.renderBlocks(2);
    playSent(0.25f, 1);
    engine.renderBlocks(2);
    bus->removeDSP(returnUnit);
    EXPECT_EQ(returnUnit->release(), ZIRK_OK);
    returnUnit = nullptr;
    EXPECT_EQ(peak(engine.renderBlocks(3).left(1024)), 0);
}

TEST(Transceiver, PlaysTheSoundInEachReceiverOfItsChannel)
{
    OfflineEngine engine;
    ZIRK::DSP *units[3];
    ZIRK::Channel *channels[3];
    for (int i = 0; i < 3; ++i)
    {
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_TRANSCEIVER, &units[i]), ZIRK_OK);
        units[i]->setParameterBool(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, i == 0);
        // The third unit receives another transceiver channel, on which nothing is sent.
        units[i]->setParameterInt(ZIRK_DSP_TRANSCEIVER_CHANNEL, i == 2 ? 6 : 5);
        const Samples sound = constant(i == 0 ? 0.25f : 0.0f, 8192);
        channels[i] = engine.playPaused(engine.sound(stereo(sound, sound)));
        channels[i]->addDSP(0, units[i]);
        channels[i]->setPaused(false);
    }
    const Samples out = engine.renderBlocks(4).left();
    EXPECT_NEAR(out[100], 0.25f, 1e-6f);       // first block: only the transmitter's own channel plays the sound
    EXPECT_NEAR(out[1024 + 100], 0.5f, 1e-6f); // third block: the receiver plays the sound, too
    for (int i = 0; i < 3; ++i)
    {
        channels[i]->stop();
        EXPECT_EQ(units[i]->release(), ZIRK_OK);
    }
}

// A muted channel with a transmitter, and a receiver in a group in which nothing plays.
struct Radio
{
    explicit Radio(const Signal &sound)
    {
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_TRANSCEIVER, &transmitter), ZIRK_OK);
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_TRANSCEIVER, &receiver), ZIRK_OK);
        EXPECT_EQ(engine->createChannelGroup("radio", &group), ZIRK_OK);
        transmitter->setParameterBool(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, true);
        group->addDSP(0, receiver);
        channel = engine.playPaused(engine.sound(sound));
        channel->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, transmitter);
        channel->setVolume(0);
        channel->setPaused(false);
    }
    ~Radio()
    {
        channel->stop();
        group->removeDSP(receiver);
        EXPECT_EQ(transmitter->release(), ZIRK_OK);
        EXPECT_EQ(receiver->release(), ZIRK_OK);
        EXPECT_EQ(group->release(), ZIRK_OK);
    }

    OfflineEngine engine;
    ZIRK::DSP *transmitter = nullptr, *receiver = nullptr;
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::Channel *channel = nullptr;
};

// The receiver's group has no other sound that could set the number of channels. So the receiver must use the number of
// channels that the transmitter sends.
TEST(Transceiver, AReceiverInASilentGroupGetsAllChannels)
{
    Radio radio(stereo(constant(0.5f, 8192), silence(8192)));
    const Signal out = radio.engine.renderBlocks(4);
    EXPECT_NEAR(out.left()[1500], 0.5f, 1e-6f);
    EXPECT_EQ(peak(out.right()), 0);
}

TEST(Transceiver, DoesNotClickWhenItsSettingsChange)
{
    const Samples sound = constant(0.5f, 512 * 60);
    Radio radio(stereo(sound, sound));
    ZIRK::DSP *const transmitter = radio.transmitter, *const receiver = radio.receiver;
    ZIRK::Channel *const channel = radio.channel;
    radio.engine.renderBlocks(3);

    const auto setChannel = [](ZIRK::DSP *unit, bool isDisconnected)
    { return unit->setParameterInt(ZIRK_DSP_TRANSCEIVER_CHANNEL, isDisconnected ? 5 : 0); };
    const struct
    {
        const char *name;
        std::function<ZIRK_RESULT(bool isDisconnected)> change;
    } changes[] = {
        {"the receiver's channel", [&](bool isDisconnected) { return setChannel(receiver, isDisconnected); }},
        {"the transmitter's channel", [&](bool isDisconnected) { return setChannel(transmitter, isDisconnected); }},
        {"the transmitter's mode", [&](bool isDisconnected)
         { return transmitter->setParameterBool(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, !isDisconnected); }},
        {"the transmitter's bypass", [&](bool isDisconnected) { return transmitter->setBypass(isDisconnected); }},
        {"the transmitter's place in its chain",
         [&](bool isDisconnected)
         {
             return isDisconnected ? channel->removeDSP(transmitter)
                                   : channel->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, transmitter);
         }},
        {"the receiver's place in its chain", [&](bool isDisconnected)
         { return isDisconnected ? radio.group->removeDSP(receiver) : radio.group->addDSP(0, receiver); }}};
    // Levels ramp over 64 frames. When a bypass ends, the input and the level of the unit rise at the same time, so a
    // step can be twice as large.
    constexpr float kLargestStep = 0.5f * 2 / 60;
    float previousSample = 0.5f;
    for (const auto &[name, change] : changes)
        for (const bool isDisconnected : {true, false})
        {
            ASSERT_EQ(change(isDisconnected), ZIRK_OK) << name;
            for (const float sample : radio.engine.renderBlocks(4).left())
            {
                ASSERT_LT(std::abs(sample - previousSample), kLargestStep) << name << " " << isDisconnected;
                previousSample = sample;
            }
            EXPECT_NEAR(previousSample, isDisconnected ? 0 : 0.5f, 1e-6f) << name << " " << isDisconnected;
        }
    EXPECT_EQ(radio.group->removeDSP(receiver), ZIRK_OK); // removed and added again between two blocks
    EXPECT_EQ(radio.group->addDSP(0, receiver), ZIRK_OK);
    for (const float sample : radio.engine.renderBlocks(4).left())
        ASSERT_LT(std::abs(sample - std::exchange(previousSample, sample)), kLargestStep);
    EXPECT_NEAR(previousSample, 0.5f, 1e-6f);
}

TEST(Transceiver, ANewTransmitterChannelStartsWithoutOldSound)
{
    OfflineEngine engine;
    ZIRK::DSP *units[2] = {};
    ZIRK::ChannelGroup *groups[2] = {};
    for (int i = 0; i < 2; ++i)
    {
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_TRANSCEIVER, &units[i]), ZIRK_OK);
        ASSERT_EQ(engine->createChannelGroup("radio", &groups[i]), ZIRK_OK);
        EXPECT_EQ(groups[i]->addDSP(0, units[i]), ZIRK_OK);
    }
    const Samples sound = constant(0.5f, 512 * 40);
    ZIRK::Channel *channels[2] = {};
    for (int i = 0; i < 2; ++i)
        engine->playSound(engine.sound(stereo(sound, sound)), groups[i], false, &channels[i]);
    for (int i = 0; i < 2; ++i) // either unit may run first in a block
    {
        ZIRK::DSP *const transmitter = units[i], *const receiver = units[1 - i];
        EXPECT_EQ(transmitter->setParameterBool(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, true), ZIRK_OK);
        engine.renderBlocks(3);
        EXPECT_EQ(receiver->setParameterInt(ZIRK_DSP_TRANSCEIVER_CHANNEL, 5 + i), ZIRK_OK);
        EXPECT_NEAR(engine.renderBlocks(3).left().back(), 1, 1e-6f);
        EXPECT_EQ(transmitter->setParameterInt(ZIRK_DSP_TRANSCEIVER_CHANNEL, 5 + i), ZIRK_OK);
        EXPECT_NEAR(peak(engine.renderBlocks(1).left()), 1, 1e-6f) << "the new channel is heard one block later";
        EXPECT_NEAR(engine.renderBlocks(2).left().back(), 1.5f, 1e-6f);
        EXPECT_EQ(transmitter->setParameterBool(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, false), ZIRK_OK);
        engine.renderBlocks(2);
    }
    for (int i = 0; i < 2; ++i)
    {
        EXPECT_EQ(channels[i]->stop(), ZIRK_OK);
        EXPECT_EQ(groups[i]->removeDSP(units[i]), ZIRK_OK);
        EXPECT_EQ(units[i]->release(), ZIRK_OK);
        EXPECT_EQ(groups[i]->release(), ZIRK_OK);
    }
}

TEST(ChannelMix, RoutesAndScalesChannels)
{
    EffectRig rig(ZIRK_DSP_TYPE_CHANNELMIX);
    const Signal in = stereo(constant(0.5f, 1024), constant(0.25f, 1024));
    EXPECT_EQ(difference(rig.process(in).samples, in.samples), 0);
    rig->setParameterInt(ZIRK_DSP_CHANNELMIX_CHANNEL_MAPPING, 1); // exchanges left and right
    rig->setParameterInt(ZIRK_DSP_CHANNELMIX_CHANNEL_MAPPING + 1, 0);
    rig->setParameterFloat(ZIRK_DSP_CHANNELMIX_CHANNEL_GAIN, -80); // mutes the left channel of the input
    const Signal out = rig.process(in);
    EXPECT_NEAR(out.left()[600], 0.25f, 1e-6f);
    EXPECT_EQ(out.right()[600], 0);
}

// The unit has two outputs. It first gets a mono sound, which it plays on the left. When the host pans the sound, the
// unit gets two channels.
TEST(ChannelMix, CrossfadesWhenItsInputGetsOtherChannels)
{
    OfflineEngine engine;
    ZIRK::DSP *unit = nullptr;
    ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_CHANNELMIX, &unit), ZIRK_OK);
    EXPECT_EQ(unit->setParameterInt(ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT, 2), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(engine.sound(mono(constant(1, 512 * 10))));
    EXPECT_EQ(channel->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, unit), ZIRK_OK);
    EXPECT_NEAR(engine.renderBlocks(4).right().back(), 0, 1e-6f);
    EXPECT_EQ(channel->setPan(0), ZIRK_OK);
    const Samples right = engine.renderBlocks(2).right();
    EXPECT_NEAR(right.front(), 0, 0.05f);
    for (size_t i = 1; i < right.size(); ++i)
        ASSERT_NEAR(right[i], right[i - 1], 0.05f) << "frame " << i;
    EXPECT_NEAR(right.back(), std::sqrt(0.5f), 1e-4f);
    EXPECT_EQ(channel->removeDSP(unit), ZIRK_OK);
    EXPECT_EQ(unit->release(), ZIRK_OK);
}
