// Connections between units: their gains and mix matrices, and how these ramp to new values.
#include "support/graph_rig.h"

#include <numeric>

namespace
{
constexpr int kBlock = 512; // frames

// A head with one input that plays the constant 1. One block has been rendered, so a new gain ramps from 1.
struct PlayingConnection
{
    explicit PlayingConnection(int channels = 2, ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_STEREO,
                               int blockLength = kBlock)
        : rig(blockLength, mode),
          head(rig.effect()),
          source(rig.source({constant(1.0f, 100 * blockLength * channels), channels}))
    {
        EXPECT_EQ(head->addInput(source, &connection), ZIRK_OK);
        rig.render(head);
    }
    Samples renderLeft(int blocks = 1) { return rig.render(head, blocks).left(); }

    GraphRig rig;
    DSPI *head, *source;
    DSPConnectionI *connection = nullptr;
};

// Expects a straight line over the first 64 samples, and the new value from there on.
void expectRamp(const Samples &out, float from, float to)
{
    for (int i = 0; i < int(out.size()); ++i)
        ASSERT_NEAR(out[i], i < 64 ? from + (to - from) * float(i) / 64.0f : to, 2e-6f) << i;
}
} // namespace

TEST(Connection, RampsToANewLevelIn64Samples)
{
    PlayingConnection playing;
    playing.connection->setMix(0.25f);
    expectRamp(playing.renderLeft(), 1.0f, 0.25f);
    expectRamp(playing.renderLeft(), 0.25f, 0.25f);
    playing.connection->setMix(0.25f, {.isFromSilence = true});
    expectRamp(playing.renderLeft(), 0.0f, 0.25f);
}

TEST(Connection, ContinuesARampInTheNextBlock)
{
    PlayingConnection playing(2, ZIRK_SPEAKERMODE_STEREO, 24); // a ramp of 64 samples takes three of these blocks
    playing.connection->setMix(0.0f);
    expectRamp(playing.renderLeft(4), 1.0f, 0.0f);
    const float swappedMatrix[] = {0, 0.5f, 0.5f, 0};
    const float directMatrix[] = {1, 0, 0, 0.25f};
    playing.connection->setMix(1.0f);
    playing.connection->setMixMatrix(directMatrix, 2, 2, 0, 64, true);
    playing.renderLeft(4);
    playing.connection->setMixMatrix(swappedMatrix, 2, 2, 0, 64, true);
    expectRamp(playing.renderLeft(4), 1.0f, 0.5f); // from the left input to half of the right one
}

TEST(Connection, RampsFromTheCurrentGainsToALargerMatrix)
{
    PlayingConnection playing(1);
    const float monoToStereo[] = {0.25f, 1}, stereoToThreeChannels[] = {0.5f, 0, 0, 0.5f, 0, 0};
    const float monoGain = 0.7071f; // the default gain of a mono sound on each of two speakers
    // Keeps the head in stereo. Otherwise, it would get the channels of each matrix, and crossfade.
    playing.head->setChannelFormat(0, 2, ZIRK_SPEAKERMODE_STEREO);
    playing.renderLeft();
    expectRamp(playing.renderLeft(), monoGain, monoGain);
    playing.connection->setMixMatrix(monoToStereo, 2, 1, 0, 64, true);
    expectRamp(playing.renderLeft(), monoGain, 0.25f);
    playing.connection->setMixMatrix(stereoToThreeChannels, 3, 2, 0, 64, true);
    expectRamp(playing.renderLeft(), 0.25f, 0.5f);
}

// The blocks are shorter than the ramp, so the second matrix is set while the gains still ramp to the first one.
TEST(Connection, RampsFromTheCurrentGainsWhenASecondMatrixInterruptsTheRamp)
{
    PlayingConnection playing(2, ZIRK_SPEAKERMODE_STEREO, 32);
    const float firstMatrix[] = {0.5f, 0, 0, 1}, secondMatrix[] = {0, 0.25f, 1, 0};
    playing.connection->setMixMatrix(firstMatrix, 2, 2, 0, 64, true);
    playing.renderLeft();
    playing.connection->setMixMatrix(secondMatrix, 2, 2, 0, 64, true);
    // The new ramp starts at 0.75: after 32 of 64 samples, the first ramp was halfway from 1 to 0.5.
    expectRamp(playing.renderLeft(3), 0.75f, 0.25f);
}

// A host may mute a sound, change its matrix, and unmute the sound again, all in one block. The level is then the same
// as before, so only the matrix must ramp.
TEST(Connection, OnlyTheMatrixRampsIfTheLevelIsRestoredInTheSameBlock)
{
    PlayingConnection playing(1);
    const float panMatrix[] = {0.25f, 1};
    playing.head->setChannelFormat(0, 2, ZIRK_SPEAKERMODE_STEREO);
    playing.renderLeft();
    playing.connection->setMix(0.0f);
    playing.connection->setMixMatrix(panMatrix, 2, 1, 0, 64, true);
    playing.connection->setMix(1.0f);
    expectRamp(playing.renderLeft(), 0.7071f, 0.25f);
}

// Games that move sounds set a new matrix in each frame. Most of these changes are too small to be heard.
TEST(Connection, AppliesAnInaudibleChangeOfTheMatrixWithoutARamp)
{
    PlayingConnection playing;
    const float matrices[][4] = {{0.5f, 0, 0, 1}, {0.50005f, 0, 0, 1}, {0.5002f, 0, 0, 1}};
    const float firstSamples[] = {1.0f, 0.50005f, 0.50005f};
    for (int i = 0; i < 3; ++i)
    {
        playing.connection->setMixMatrix(matrices[i], 2, 2, 0, 64, true);
        EXPECT_FLOAT_EQ(playing.renderLeft()[0], firstSamples[i]) << i;
    }
}

TEST(Connection, ASoundStartsAtItsLevelWithoutARamp)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *source = rig.source(stereo(constant(1, 3 * kBlock), constant(1, 3 * kBlock)));
    DSPConnectionI *connection = nullptr;
    head->addInput(source, &connection);
    connection->setMix(0.5f);
    EXPECT_EQ(rig.render(head).left(), constant(0.5f, kBlock));
    source->setActive(false);
    rig.render(head);
    connection->setMix(0.125f); // inaudible: the source is inactive, so the gain needs no ramp
    source->setActive(true);
    EXPECT_EQ(rig.render(head).left(), constant(0.125f, kBlock));
}

// A refused call must neither change the sound, nor write outside the caller's array. In this test, that array begins
// at gains[1]. With a row stride of -1, the second row would be written to gains[0].
TEST(Connection, RefusesInvalidLevelsAndMatrices)
{
    PlayingConnection playing;
    float gains[] = {7, 1, 0, 0, NAN, 7};
    EXPECT_EQ(playing.connection->setMix(NAN), ZIRK_ERR_BAD_FLOAT);
    EXPECT_EQ(playing.connection->setMix(INFINITY), ZIRK_ERR_BAD_FLOAT);
    EXPECT_EQ(playing.connection->setMixMatrix(gains + 1, 2, 2, 0), ZIRK_ERR_BAD_FLOAT);
    EXPECT_EQ(playing.connection->setMixMatrix(gains + 1, 2, 2, -1), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(playing.renderLeft(), constant(1.0f, kBlock));
    int out = 2, in = 1;
    EXPECT_EQ(playing.connection->getMixMatrix(gains + 1, &out, &in, -1), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(gains[0], 7);
    EXPECT_EQ(gains[5], 7);
}

TEST(Connection, AppliesAMatrixOfAnySize)
{
    struct Case
    {
        int out, in; // channel counts
        ZIRK_SPEAKERMODE mode;
    };
    for (const Case size : {Case{2, 1, ZIRK_SPEAKERMODE_STEREO},
                            {2, 2, ZIRK_SPEAKERMODE_STEREO},
                            {2, 6, ZIRK_SPEAKERMODE_STEREO},
                            {6, 1, ZIRK_SPEAKERMODE_5POINT1},
                            {6, 4, ZIRK_SPEAKERMODE_5POINT1},
                            {6, 6, ZIRK_SPEAKERMODE_5POINT1},
                            {8, 8, ZIRK_SPEAKERMODE_7POINT1},
                            {4, 3, ZIRK_SPEAKERMODE_QUAD}})
    {
        PlayingConnection playing(size.in, size.mode);
        std::vector<float> matrix(size.out * size.in);
        std::iota(matrix.begin(), matrix.end(), 1.0f); // all inputs are 1, so each output is the sum of its row
        ASSERT_EQ(playing.connection->setMixMatrix(matrix.data(), size.out, size.in, 0), ZIRK_OK);
        playing.rig.render(playing.head);
        const Signal out = playing.rig.render(playing.head);
        for (int channel = 0; channel < size.out; ++channel)
        {
            const auto row = matrix.begin() + channel * size.in;
            EXPECT_EQ(out.channel(channel), constant(std::accumulate(row, row + size.in, 0.0f), kBlock))
                << size.in << " to " << size.out << ", channel " << channel;
        }
    }
}

TEST(Connection, ReturnsTheMatrixAndLevelThatWereSet)
{
    PlayingConnection playing;
    float gains[4] = {}, level = 0.0f;
    int out = 2, in = 2;
    EXPECT_EQ(playing.connection->getMixMatrix(gains, &out, &in, 0), ZIRK_OK);
    EXPECT_EQ((std::vector<float>(gains, gains + 4)), (std::vector<float>{1, 0, 0, 1}));
    const float gainsToSet[] = {0.1f, 0.2f, 0.3f, 0.4f};
    playing.connection->setMixMatrix(gainsToSet, 2, 2, 0, 64, true);
    playing.connection->setMix(0.5f);
    EXPECT_EQ(playing.connection->getMixMatrix(gains, &out, &in, 0), ZIRK_OK);
    EXPECT_EQ((std::vector<float>(gains, gains + 4)), (std::vector<float>(gainsToSet, gainsToSet + 4)));
    playing.connection->getMix(level);
    EXPECT_EQ(level, 0.5f);

    const uint32_t queuedBytesBefore = playing.rig.mDSPQueue.mUsed;
    playing.connection->setMixMatrix(gainsToSet, 2, 2, 0, 64, true);
    playing.connection->setMix(0.5f);
    EXPECT_EQ(playing.rig.mDSPQueue.mUsed, queuedBytesBefore) << "unchanged values post no command";

    playing.renderLeft();
    EXPECT_EQ(playing.connection->setMixMatrix(nullptr, 0, 0, 0, 64, true), ZIRK_OK);
    expectRamp(playing.renderLeft(), 0.5f * (0.1f + 0.2f), 0.5f); // the level of 0.5 stays
    EXPECT_EQ(playing.renderLeft(), constant(0.5f, kBlock));
    EXPECT_EQ(playing.connection->mMixMatrix.mData, nullptr);
}

TEST(Connection, RefusesInvalidMatrixSizes)
{
    PlayingConnection playing;
    const std::vector<float> gains(64 * 64, 1.0f);
    for (const auto &[out, in, stride] : {std::array{0, 2, 0}, {33, 2, 0}, {2, 33, 0}, {2, -1, 0}, {2, 2, -1}})
        EXPECT_EQ(playing.connection->setMixMatrix(gains.data(), out, in, stride, 64, true), ZIRK_ERR_BAD_ARGUMENT);
    expectRamp(playing.renderLeft(), 1.0f, 1.0f);
}

TEST(Connection, APreallocatedConnectionHasNoUnitsUntilItIsAddedToTheGraph)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *source = rig.source(stereo(constant(1, 2 * kBlock), constant(1, 2 * kBlock)));
    DSPConnectionI *connection = nullptr, *validated = nullptr;
    ASSERT_EQ(rig.mConnectionPool->alloc(&connection, true), ZIRK_OK);
    connection->mFlags |= CONNECTION_PREALLOCATED;
    DSPI *input = head;
    EXPECT_EQ(connection->getInput(input), ZIRK_ERR_NOT_YET_READY);
    EXPECT_EQ(input, nullptr);
    const float gains[] = {0, 0.5f, 0, 0};
    EXPECT_EQ(connection->setMixMatrix(gains, 2, 2, 0, 64, true), ZIRK_OK);
    EXPECT_EQ(head->addInput(source, &connection, ZIRK_DSPCONNECTION_TYPE_PREALLOCATED), ZIRK_OK);
    EXPECT_EQ(rig.render(head).left(), constant(0.5f, kBlock));
    EXPECT_EQ(DSPConnectionI::validate(connection, &validated, nullptr), ZIRK_OK);
    head->disconnectFrom(source);
    rig.render(head);
    EXPECT_EQ(DSPConnectionI::validate(connection, &validated, nullptr), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(DSPConnectionI::validate(head, &validated, nullptr), ZIRK_ERR_BAD_HANDLE);
}

TEST(ConnectionPool, AllocatesConnectionsInBlocksAndKeepsOneEmptyBlock)
{
    GraphRig rig(kBlock);
    ConnectionPool pool;
    EXPECT_EQ(pool.init(&rig, 4, -1), ZIRK_ERR_BAD_ARGUMENT);
    // A block is the memory of several connections: here four in the first block, and two in each later one.
    EXPECT_EQ(pool.init(&rig, 4, 2), ZIRK_OK);
    std::vector<DSPConnectionI *> connections(7); // in blocks of 4, 2 and 2
    for (DSPConnectionI *&connection : connections)
        ASSERT_EQ(pool.alloc(&connection, true), ZIRK_OK);
    EXPECT_EQ(pool.getTotalCount(), 8);
    EXPECT_EQ(pool.free(connections[6], true), ZIRK_OK);
    EXPECT_EQ(pool.free(connections[6], true), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(pool.getTotalCount(), 8); // the last block is empty now, but kept
    EXPECT_EQ(pool.free(connections[5], true), ZIRK_OK);
    EXPECT_EQ(pool.free(connections[4], true), ZIRK_OK);
    EXPECT_EQ(pool.getTotalCount(), 6);
    EXPECT_EQ(pool.free(connections[3], true), ZIRK_OK);
    EXPECT_EQ(pool.free(connections[3], true), ZIRK_ERR_BAD_HANDLE);
    int count = 0;
    EXPECT_EQ(pool.getUsedCount(&count), ZIRK_OK);
    EXPECT_EQ(count, 3);
}
