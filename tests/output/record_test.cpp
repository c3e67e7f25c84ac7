// Recording from a microphone into a sound.
#include "output/output.h"
#include "output/scripted_device.h"
#include "support/log_capture.h"

namespace
{
// A signal in which each frame has a value of its own, which floats store exactly.
Signal numberedFrames(int frames)
{
    Samples values;
    for (int i = 1; i <= frames; ++i)
        values.push_back(float(i) / (1 << 20));
    return mono(values);
}

class RecordTest : public DeviceTest
{
};
} // namespace

TEST_F(RecordTest, FillsASoundToItsEndAndStops)
{
    LogCapture log;
    device.input = numberedFrames(20000);
    start();
    int driverCount = 0, connectedCount = 0;
    ASSERT_EQ(system->getRecordNumDrivers(&driverCount, &connectedCount), ZIRK_OK);
    ASSERT_EQ(driverCount, 1);
    ZIRK::Sound *target = sound(mono(silence(7000)));
    ASSERT_EQ(system->recordStart(0, target, false), ZIRK_OK);
    update(10);
    unsigned int position = 0;
    EXPECT_EQ(system->getRecordPosition(0, &position), ZIRK_OK);
    EXPECT_EQ(position, 5120u);
    update(10);
    bool isStillRecording = true;
    EXPECT_EQ(system->isRecording(0, &isStillRecording), ZIRK_OK);
    EXPECT_FALSE(isStillRecording);
    EXPECT_EQ(firstSamples(target, 7000), numberedFrames(7000).left());
}

TEST_F(RecordTest, ContinuesAtTheStartOfALoopingSoundThatIsFull)
{
    LogCapture log;
    device.input = numberedFrames(5120);
    start();
    ZIRK::Sound *target = sound(mono(silence(3000)));
    ASSERT_EQ(system->recordStart(0, target, true), ZIRK_OK);
    update(10);
    // 5120 frames were recorded into a sound of 3000 frames. The last 2120 of them have replaced the start of the
    // sound.
    Samples expected = numberedFrames(5120).left(3000);
    const Samples restOfFirstRound = numberedFrames(3000).left(2120);
    expected.insert(expected.end(), restOfFirstRound.begin(), restOfFirstRound.end());
    EXPECT_EQ(firstSamples(target, 3000), expected);
    EXPECT_EQ(system->recordStop(0), ZIRK_OK);
}

TEST_F(RecordTest, ConvertsToTheRateAndChannelsOfTheSound)
{
    LogCapture log;
    const Samples tone = sine(441, 44100, 44100, 0.5f);
    device.input = stereo(tone, tone);
    device.inputRate = 44100;
    device.recordedFramesPerUpdate = 441;
    start();
    ZIRK::Sound *target = sound(mono(silence(24000)));
    ASSERT_EQ(system->recordStart(0, target, false), ZIRK_OK);
    EXPECT_TRUE(log.contains("Recording device only supports 44100 sample rate, a resampler will be used"));
    update(60);
    const Signal recorded = mono(firstSamples(target, 24000));
    // The last 19200 frames of the sound last 0.4 seconds.
    EXPECT_NEAR(periods(recorded.left(4800)), 441 * 0.4, 1) << "the same pitch in 0.4 seconds";
}

// A recording keeps the sample rate that the sound had when the recording started. In this test, the device has the
// same rate. So the samples must reach the sound without any change.
TEST_F(RecordTest, KeepsItsRateWhenTheSoundsFrequencyChangesAndTheDeviceRestarts)
{
    LogCapture log;
    device.input = numberedFrames(20000);
    start();
    ZIRK::Sound *target = sound(mono(silence(5000)));
    ASSERT_EQ(system->recordStart(0, target, false), ZIRK_OK);
    update(2);
    ASSERT_EQ(target->setDefaults(96000, 128), ZIRK_OK);
    update(2);
    core->mOutput->mRestartRequested = true; // the device restarts, and its input starts again with frame 1
    update(10);
    const Samples recorded = firstSamples(target, 5000);
    // The recorded values rise until the restart. There, the input begins again with its smallest value.
    const int framesBeforeRestart = int(std::is_sorted_until(recorded.begin(), recorded.end()) - recorded.begin());
    Samples expected = numberedFrames(framesBeforeRestart).left();
    const Samples framesAfterRestart = numberedFrames(5000 - framesBeforeRestart).left();
    expected.insert(expected.end(), framesAfterRestart.begin(), framesAfterRestart.end());
    EXPECT_GE(framesBeforeRestart, 4 * 512);
    EXPECT_EQ(recorded, expected);
}

TEST_F(RecordTest, InvalidDriversAndSoundsAreRefused)
{
    LogCapture log;
    device.input = numberedFrames(100);
    start();
    EXPECT_EQ(system->recordStart(1, sound(mono(silence(10))), false), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(log.contains("SystemI::recordStart: Invalid driver ID.\n"));
    EXPECT_EQ(system->recordStart(0, nullptr, false), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK::Sound *compressed = nullptr; // recorded samples would overwrite the compressed data
    ASSERT_EQ(system->createSound(ZIRK_TEST_DATA "/ima_mono.wav", ZIRK_CREATECOMPRESSEDSAMPLE, nullptr, &compressed),
              ZIRK_OK);
    sounds.push_back(compressed);
    EXPECT_EQ(system->recordStart(0, compressed, false), ZIRK_ERR_BAD_ARGUMENT);
    unsigned int position = 1;
    EXPECT_EQ(system->getRecordPosition(0, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(system->getRecordPosition(0, &position), ZIRK_OK);
    EXPECT_EQ(position, 0u);
}
