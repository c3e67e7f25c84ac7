// Tests which values the settings of an engine accept, and which errors invalid values cause.
#include "support/log_capture.h"
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <cstring>

namespace
{
class Settings : public testing::Test
{
protected:
    void SetUp() override { ASSERT_EQ(ZIRK_System_Create(&mSystem, ZIRK_VERSION), ZIRK_OK); }
    void TearDown() override { EXPECT_EQ(mSystem->release(), ZIRK_OK); }

    ZIRK_ADVANCEDSETTINGS currentSettings()
    {
        ZIRK_ADVANCEDSETTINGS settings = {};
        settings.cbSize = sizeof settings;
        EXPECT_EQ(mSystem->getAdvancedSettings(&settings), ZIRK_OK);
        return settings;
    }

    ZIRK::System *mSystem = nullptr;
};

TEST_F(Settings, InvalidMixerFormatsAreRefused)
{
    const struct
    {
        int rate;
        ZIRK_SPEAKERMODE mode;
        int rawSpeakers;
        ZIRK_RESULT expectedResult;
        int expectedChannels;
    } cases[] = {{0, ZIRK_SPEAKERMODE_STEREO, 0, ZIRK_OK, 2}, // a rate of 0 keeps the current rate
                 {44100, ZIRK_SPEAKERMODE_RAW, 32, ZIRK_OK, 32},
                 {192000, ZIRK_SPEAKERMODE_7POINT1POINT4, 0, ZIRK_OK, 12},
                 {44100, ZIRK_SPEAKERMODE_RAW, 0, ZIRK_ERR_BAD_ARGUMENT, 0},
                 {44100, ZIRK_SPEAKERMODE_RAW, -1, ZIRK_ERR_BAD_ARGUMENT, 0},
                 {44100, ZIRK_SPEAKERMODE_RAW, 33, ZIRK_ERR_CHANNEL_LIMIT, 0},
                 {44100, ZIRK_SPEAKERMODE_STEREO, 33, ZIRK_ERR_CHANNEL_LIMIT, 0},
                 {44100, ZIRK_SPEAKERMODE_MAX, 0, ZIRK_ERR_BAD_ARGUMENT, 0},
                 {44100, ZIRK_SPEAKERMODE(-1), 0, ZIRK_ERR_BAD_ARGUMENT, 0},
                 {7999, ZIRK_SPEAKERMODE_STEREO, 0, ZIRK_ERR_BAD_ARGUMENT, 0},
                 {192001, ZIRK_SPEAKERMODE_STEREO, 0, ZIRK_ERR_BAD_ARGUMENT, 0}};
    int rate = 48000;
    for (const auto &c : cases)
    {
        SCOPED_TRACE(testing::Message() << c.rate << " Hz, mode " << c.mode << ", " << c.rawSpeakers);
        EXPECT_EQ(mSystem->setSoftwareFormat(c.rate, c.mode, c.rawSpeakers), c.expectedResult);
        if (c.expectedResult != ZIRK_OK)
            continue;
        if (c.rate)
            rate = c.rate;
        int nowRate = 0, nowChannels = 0;
        ZIRK_SPEAKERMODE nowMode = ZIRK_SPEAKERMODE_DEFAULT;
        EXPECT_EQ(mSystem->getSoftwareFormat(&nowRate, &nowMode, &nowChannels), ZIRK_OK);
        EXPECT_EQ(nowRate, rate);
        EXPECT_EQ(nowMode, c.mode);
        EXPECT_EQ(nowChannels, c.expectedChannels);
    }
}

TEST_F(Settings, BlockLengthIsRoundedUpToAMultipleOfFour)
{
    LogCapture log;
    EXPECT_EQ(mSystem->setDSPBufferSize(1023, 4), ZIRK_OK);
    EXPECT_TRUE(
        log.contains("Requested DSP buffer size 1023 is not a multiple of 4, using buffer size 1024 instead.\n"));
    unsigned int blockLength = 0;
    int blockCount = 0;
    EXPECT_EQ(mSystem->getDSPBufferSize(&blockLength, &blockCount), ZIRK_OK);
    EXPECT_EQ(blockLength, 1024u);
    EXPECT_EQ(blockCount, 4);
    EXPECT_EQ(mSystem->setDSPBufferSize(0, 4), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(mSystem->setDSPBufferSize(512, 1), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(mSystem->setDSPBufferSize(0x40000000, 2), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(mSystem->setDSPBufferSize(0xFFFFFFFF, 2), ZIRK_ERR_BAD_ARGUMENT);
}

TEST_F(Settings, MemoryAfterAShorterOlderRecordIsNotTouched)
{
    ZIRK_ADVANCEDSETTINGS previousSettings = currentSettings();
    // The test acts as a host that was built when ZIRK_ADVANCEDSETTINGS was shorter. The engine must not touch the
    // memory after the host's record.
    unsigned char oldRecord[sizeof(ZIRK_ADVANCEDSETTINGS)];
    memset(oldRecord, 0xAB, sizeof oldRecord);
    ZIRK_ADVANCEDSETTINGS &settings = reinterpret_cast<ZIRK_ADVANCEDSETTINGS &>(oldRecord);
    settings = {};
    memset(oldRecord + 88, 0xAB, sizeof oldRecord - 88);
    settings.cbSize = 88; // size of the record in the first version
    settings.vol0virtualvol = 0.25f;
    EXPECT_EQ(mSystem->setAdvancedSettings(&settings), ZIRK_OK);
    // The host has passed 0 for defaultDecodeBufferSize. So the engine keeps its setting, and writes it into the field.
    EXPECT_EQ(settings.defaultDecodeBufferSize, previousSettings.defaultDecodeBufferSize);
    EXPECT_EQ(currentSettings().vol0virtualvol, 0.25f);
    EXPECT_EQ(currentSettings().randomSeed, previousSettings.randomSeed);
    EXPECT_EQ(currentSettings().maxConvolutionThreads, previousSettings.maxConvolutionThreads);
    EXPECT_EQ(mSystem->getAdvancedSettings(&settings), ZIRK_OK);
    for (size_t i = 88; i < sizeof oldRecord; ++i)
        ASSERT_EQ(oldRecord[i], 0xAB) << i;
}

TEST_F(Settings, ACallWithOneInvalidFieldChangesNothing)
{
    using S = ZIRK_ADVANCEDSETTINGS;
    const struct
    {
        const char *caseName;
        void (*change)(S &);
        ZIRK_RESULT expectedResult;
    } cases[] = {
        {"size 84", [](S &s) { s.cbSize = 84; }, ZIRK_ERR_BAD_ARGUMENT},   // shorter than the first version
        {"size 108", [](S &s) { s.cbSize = 108; }, ZIRK_ERR_BAD_ARGUMENT}, // longer than the current version
        {"size 90", [](S &s) { s.cbSize = 90; }, ZIRK_ERR_BAD_ARGUMENT},   // not a multiple of 4
        {"negative codecs", [](S &s) { s.maxVorbisCodecs = -1; }, ZIRK_ERR_BAD_ARGUMENT},
        {"too many codecs", [](S &s) { s.maxMPEGCodecs = 65536; }, ZIRK_ERR_BAD_ARGUMENT},
        {"reverb -1", [](S &s) { s.reverb3Dinstance = -1; }, ZIRK_ERR_BAD_ARGUMENT},
        {"reverb 4", [](S &s) { s.reverb3Dinstance = 4; }, ZIRK_ERR_BAD_ARGUMENT},
        {"volume NaN", [](S &s) { s.vol0virtualvol = NAN; }, ZIRK_ERR_BAD_FLOAT},
        {"volume 1.5", [](S &s) { s.vol0virtualvol = 1.5f; }, ZIRK_ERR_BAD_ARGUMENT},
        {"filter NaN", [](S &s) { s.distanceFilterCenterFreq = NAN; }, ZIRK_ERR_BAD_ARGUMENT},
        {"filter 5 Hz", [](S &s) { s.distanceFilterCenterFreq = 5; }, ZIRK_ERR_BAD_ARGUMENT},
        {"resampler 5", [](S &s) { s.resamplerMethod = 5; }, ZIRK_ERR_BAD_ARGUMENT},
        {"objects -2", [](S &s) { s.maxSpatialObjects = -2; }, ZIRK_ERR_BAD_ARGUMENT},
    };
    const S previousSettings = currentSettings();
    for (const auto &c : cases)
    {
        S settings = previousSettings;
        settings.geometryMaxFadeTime = 123;
        c.change(settings);
        EXPECT_EQ(mSystem->setAdvancedSettings(&settings), c.expectedResult) << c.caseName;
        EXPECT_EQ(currentSettings().geometryMaxFadeTime, previousSettings.geometryMaxFadeTime) << c.caseName;
    }
}

TEST(ResamplerMethod, AppliesToSoundsStartedAfterwards)
{
    const auto render = [](int initialMethod)
    {
        OfflineEngine engine({.resamplerMethod = initialMethod});
        ZIRK_ADVANCEDSETTINGS settings = {};
        settings.cbSize = sizeof settings;
        EXPECT_EQ(engine->getAdvancedSettings(&settings), ZIRK_OK);
        settings.resamplerMethod = 4;
        EXPECT_EQ(engine->setAdvancedSettings(&settings), ZIRK_OK);
        engine.play(engine.sound(mono(sine(8000, 44100, 4410)), 44100));
        return engine.renderBlocks(4).left();
    };
    EXPECT_EQ(render(2), render(4));
}

// A call that fails may already have stored some of its vectors: `tilted` is stored before the engine finds that it is
// not perpendicular to `up`.
TEST_F(Settings, InvalidListenerVectorsAreRefused)
{
    const ZIRK_VECTOR up = {0, 1, 0}, ahead = {0, 0, 1}, tilted = {0, 0.5f, 0.866f}, position = {1, 2, 3};
    const ZIRK_VECTOR infinite = {INFINITY, 0, 0}, tooShort = {0, 0, 0.9f};
    ZIRK_VECTOR forward = {};
    EXPECT_EQ(mSystem->set3DListenerAttributes(7, &position, nullptr, &ahead, &up), ZIRK_OK);
    EXPECT_EQ(mSystem->set3DListenerAttributes(8, &position, nullptr, nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(mSystem->set3DListenerAttributes(-1, &position, nullptr, nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(mSystem->set3DListenerAttributes(0, &infinite, nullptr, nullptr, nullptr), ZIRK_ERR_BAD_FLOAT);
    EXPECT_EQ(mSystem->set3DListenerAttributes(0, nullptr, nullptr, &tooShort, nullptr), ZIRK_ERR_BAD_VECTORS);
    EXPECT_EQ(mSystem->get3DListenerAttributes(0, nullptr, nullptr, &forward, nullptr), ZIRK_OK);
    EXPECT_EQ(forward.z, 1.0f);
    EXPECT_EQ(mSystem->set3DListenerAttributes(0, nullptr, nullptr, &tilted, &up), ZIRK_ERR_BAD_VECTORS);
    EXPECT_EQ(mSystem->get3DListenerAttributes(0, nullptr, nullptr, &forward, nullptr), ZIRK_OK);
    EXPECT_EQ(forward.y, 0.5f);

    EXPECT_EQ(mSystem->set3DSettings(1, 0, 1), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(mSystem->set3DSettings(NAN, 1, 1), ZIRK_ERR_BAD_FLOAT);
    EXPECT_EQ(mSystem->set3DSettings(0, 0.01f, 0), ZIRK_OK);
    EXPECT_EQ(mSystem->set3DNumListeners(9), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(mSystem->set3DNumListeners(8), ZIRK_OK);
}
} // namespace
