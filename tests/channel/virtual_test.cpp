// More channels than the mixer mixes: who is heard, and what the others do meanwhile.
#include "support/offline_engine.h"

#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 512;

class VirtualVoices : public testing::Test
{
protected:
    bool isVirtual(ZIRK::Channel *channel)
    {
        bool is = false;
        EXPECT_EQ(channel->isVirtual(&is), ZIRK_OK);
        return is;
    }
    unsigned int position(ZIRK::Channel *channel)
    {
        unsigned int samples = 0;
        EXPECT_EQ(channel->getPosition(&samples, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        return samples;
    }

    OfflineEngine engine{{.softwareChannels = 1}};
    const Samples long_ = count(100 * kBlock);
    ZIRK::Sound *sound = engine.sound(stereo(long_, long_));
};

TEST_F(VirtualVoices, TheMostImportantChannelIsHeardAndTheOtherGoesOnWhereItWouldBe)
{
    ZIRK::Channel *first = engine.play(sound);
    engine.renderBlocks(2);
    ZIRK::Channel *second = engine.playPaused(sound);
    second->setPriority(0);
    second->setPaused(false);
    engine.renderBlocks(6);
    EXPECT_TRUE(isVirtual(first));
    EXPECT_FALSE(isVirtual(second));
    EXPECT_EQ(position(first), 8u * kBlock);

    second->stop();
    Signal out = engine.renderBlocks(2);
    EXPECT_FALSE(isVirtual(first));
    // It fades in over 64 samples, on the place that it would have reached.
    const Samples heard = out.left(kBlock);
    for (int i = 64; i < kBlock; ++i)
        ASSERT_EQ(heard[i], long_[9 * kBlock + i]) << i;
    for (int i = 1; i < 64; ++i)
        ASSERT_LT(heard[i], long_[9 * kBlock + i]) << i;
}

TEST_F(VirtualVoices, GoingVirtualFadesOutFirst)
{
    const Samples one = constant(1.0f, 40 * kBlock);
    ZIRK::Channel *first = engine.play(engine.sound(stereo(one, one)));
    engine.renderBlocks(2);
    ZIRK::Channel *second = engine.playPaused(engine.sound(stereo(silence(40 * kBlock), silence(40 * kBlock))));
    second->setPriority(0);
    second->setPaused(false);
    const Samples out = engine.renderBlocks(5).left();
    EXPECT_TRUE(isVirtual(first));
    for (size_t i = 1; i < out.size(); ++i)
        ASSERT_LE(std::abs(out[i] - out[i - 1]), 1.0f / 64 + 1e-5f) << i;
    EXPECT_EQ(out.back(), 0);
}

std::vector<std::pair<ZIRK_CHANNELCONTROL_CALLBACK_TYPE, intptr_t>> gCalls;
ZIRK_RESULT record(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type, void *data,
                   void *)
{
    gCalls.emplace_back(type, intptr_t(data));
    return ZIRK_OK;
}

ZIRK_RESULT loopWhenReal(ZIRK_CHANNELCONTROL *channel, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type,
                         void *isVirtual, void *)
{
    const bool isReal = type == ZIRK_CHANNELCONTROL_CALLBACK_VIRTUALVOICE && !isVirtual;
    return isReal ? reinterpret_cast<ZIRK::Channel *>(channel)->setLoopPoints(19 * kBlock, ZIRK_TIMEUNIT_PCM,
                                                                              20 * kBlock - 1, ZIRK_TIMEUNIT_PCM)
                  : ZIRK_OK;
}

TEST_F(VirtualVoices, ALoopThatIsSetAsTheVoiceReturnsHolds)
{
    ZIRK::Channel *first = engine.play(sound);
    EXPECT_EQ(first->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK);
    EXPECT_EQ(first->setCallback(loopWhenReal), ZIRK_OK);
    ZIRK::Channel *second = engine.playPaused(sound);
    second->setPriority(0);
    second->setPaused(false);
    engine.renderBlocks(6);
    EXPECT_TRUE(isVirtual(first));
    second->stop();
    engine.renderBlocks(40);
    EXPECT_GE(position(first), 19u * kBlock);
    EXPECT_LT(position(first), 20u * kBlock);
}

TEST_F(VirtualVoices, AVirtualChannelEndsOnTimeAndTellsSo)
{
    ZIRK::Channel *loud = engine.playPaused(sound);
    loud->setPriority(0);
    loud->setPaused(false);
    engine.renderBlocks(1);
    const Samples some = constant(1.0f, 10 * kBlock);
    ZIRK::Channel *silent = engine.play(engine.sound(stereo(some, some)));
    gCalls.clear();
    silent->setCallback(record);
    EXPECT_TRUE(isVirtual(silent)); // no source was free
    engine.renderBlocks(10);
    EXPECT_EQ(position(silent), 10u * kBlock);
    EXPECT_TRUE(gCalls.empty());
    engine.renderBlocks(3);
    ASSERT_EQ(gCalls.size(), 1u);
    EXPECT_EQ(gCalls[0].first, ZIRK_CHANNELCONTROL_CALLBACK_END);
}

// Where a looping channel is after each block, played aloud or virtually.
std::vector<unsigned int> loopPositions(ZIRK_MODE mode, float frequency, bool aloud)
{
    OfflineEngine engine({.softwareChannels = aloud ? 2 : 1});
    const Samples some = count(1500), none = silence(100 * kBlock);
    ZIRK::Channel *other = engine.playPaused(engine.sound(stereo(none, none)));
    other->setPriority(0);
    other->setPaused(false);
    engine.renderBlocks(1);
    ZIRK::Channel *channel = engine.playPaused(engine.sound(stereo(some, some), 48000, mode));
    channel->setLoopPoints(200, ZIRK_TIMEUNIT_PCM, 1299, ZIRK_TIMEUNIT_PCM);
    channel->setPosition(700, ZIRK_TIMEUNIT_PCM);
    channel->setFrequency(frequency);
    channel->setPaused(false);
    std::vector<unsigned int> positions;
    for (int block = 0; block < 20; ++block)
    {
        engine.renderBlocks(1);
        unsigned int position = 0;
        EXPECT_EQ(channel->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        positions.push_back(position);
    }
    bool isVirtual = aloud;
    EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
    EXPECT_EQ(isVirtual, !aloud);
    return positions;
}

TEST(VirtualLoops, TurnRoundWhereRealOnesDo)
{
    for (const ZIRK_MODE mode : {ZIRK_LOOP_NORMAL, ZIRK_LOOP_BIDIRECTIONAL})
        for (const float frequency : {48000.0f, 44100.0f, -31000.0f})
            EXPECT_EQ(loopPositions(mode, frequency, true), loopPositions(mode, frequency, false))
                << mode << " at " << frequency;
}

} // namespace
