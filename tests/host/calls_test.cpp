// Rules that all calls of the engine follow: they refuse handles of released objects, and report failures to the host's
// error callback.
#include "host.h"

#include <cmath>

using Calls = Host;

TEST_F(Calls, NullAndReleasedObjectsAreRefused)
{
    initSystem();
    ZIRK::Sound *releasedSound = createConstantSound();
    ZIRK::SoundGroup *releasedSoundGroup = nullptr;
    ZIRK::ChannelGroup *releasedGroup = nullptr;
    ZIRK::DSP *releasedUnit = nullptr;
    ZIRK::DSP *echo = nullptr;
    ZIRK::DSPConnection *connection = nullptr;
    ZIRK::Channel *stoppedChannel = nullptr;
    ASSERT_EQ(system->createSoundGroup("group", &releasedSoundGroup), ZIRK_OK);
    ASSERT_EQ(system->createChannelGroup("group", &releasedGroup), ZIRK_OK);
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &releasedUnit), ZIRK_OK);
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_ECHO, &echo), ZIRK_OK);
    ASSERT_EQ(echo->addInput(releasedUnit, &connection), ZIRK_OK);
    ASSERT_EQ(system->playSound(releasedSound, releasedGroup, true, &stoppedChannel), ZIRK_OK);
    ASSERT_EQ(releasedSound->release(), ZIRK_OK);
    ASSERT_EQ(releasedSoundGroup->release(), ZIRK_OK);
    ASSERT_EQ(releasedGroup->release(), ZIRK_OK);
    ASSERT_EQ(releasedUnit->release(), ZIRK_OK);

    for (const bool isNull : {false, true})
    {
        float volume = 1;
        int count = 0;
        bool isPlaying = true;
        EXPECT_EQ((isNull ? nullptr : releasedSound)->getNumTags(&count, nullptr), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ((isNull ? nullptr : releasedSound)->release(), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ((isNull ? nullptr : releasedSoundGroup)->getVolume(&volume), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ((isNull ? nullptr : releasedGroup)->getVolume(&volume), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ((isNull ? nullptr : releasedUnit)->getNumParameters(&count), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ((isNull ? nullptr : stoppedChannel)->isPlaying(&isPlaying), ZIRK_ERR_BAD_HANDLE);
        EXPECT_FALSE(isPlaying);
    }
    // Released objects are refused as arguments, too. A null group is valid there: it means the master group.
    EXPECT_EQ(system->playSound(releasedSound, nullptr, false, nullptr), ZIRK_ERR_BAD_HANDLE);
    ZIRK::Sound *validSound = createConstantSound();
    EXPECT_EQ(system->playSound(validSound, releasedGroup, false, nullptr), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(validSound->setSoundGroup(releasedSoundGroup), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(validSound->setSoundGroup(nullptr), ZIRK_OK);
    int inputCount = -1;
    EXPECT_EQ(echo->getNumInputs(&inputCount), ZIRK_OK); // the release of its input has removed the connection
    EXPECT_EQ(inputCount, 0);
    // The removed connection can't be used again.
    EXPECT_EQ(echo->addInputPreallocated(echo, &connection), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(echo->release(), ZIRK_OK);
    validSound->release();
}

TEST_F(Calls, ObjectsOfAnotherSystemAreRefused)
{
    initSystem();
    ZIRK::System *otherSystem = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&otherSystem, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(otherSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    ASSERT_EQ(otherSystem->init(32, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK::Sound *const ownSound = createConstantSound();
    ZIRK::ChannelGroup *ownGroup = nullptr;
    ZIRK::ChannelGroup *otherGroup = nullptr;
    ZIRK::SoundGroup *otherSoundGroup = nullptr;
    ZIRK::DSP *otherUnit = nullptr;
    ZIRK::DSP *ownEcho = nullptr;
    ASSERT_EQ(system->createChannelGroup("mine", &ownGroup), ZIRK_OK);
    ASSERT_EQ(otherSystem->createChannelGroup("theirs", &otherGroup), ZIRK_OK);
    ASSERT_EQ(otherSystem->createSoundGroup("theirs", &otherSoundGroup), ZIRK_OK);
    ASSERT_EQ(otherSystem->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &otherUnit), ZIRK_OK);
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_ECHO, &ownEcho), ZIRK_OK);

    EXPECT_EQ(otherSystem->playSound(ownSound, nullptr, false, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(system->playSound(ownSound, otherGroup, false, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(system->playDSP(otherUnit, nullptr, false, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(ownGroup->addGroup(otherGroup), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(ownGroup->addDSP(0, otherUnit), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(ownEcho->addInput(otherUnit), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(ownSound->setSoundGroup(otherSoundGroup), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK::DSPConnection *otherConnection = nullptr;
    EXPECT_EQ(otherSystem->createDSPConnection(ZIRK_DSPCONNECTION_TYPE_STANDARD, &otherConnection), ZIRK_OK);
    EXPECT_EQ(ownEcho->addInputPreallocated(ownEcho, &otherConnection), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.initialsoundgroup = otherSoundGroup;
    ZIRK::Sound *created = nullptr;
    EXPECT_EQ(system->createSound("any.wav", ZIRK_DEFAULT, &info, &created), ZIRK_ERR_BAD_ARGUMENT);

    EXPECT_EQ(otherUnit->release(), ZIRK_OK);
    EXPECT_EQ(otherSoundGroup->release(), ZIRK_OK);
    EXPECT_EQ(otherSystem->release(), ZIRK_OK);
    EXPECT_EQ(ownEcho->release(), ZIRK_OK);
    EXPECT_EQ(ownSound->release(), ZIRK_OK);
}

TEST_F(Calls, AReleasedSystemIsRefused)
{
    ZIRK::System *releasedSystem = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&releasedSystem, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(releasedSystem->release(), ZIRK_OK);
    EXPECT_EQ(releasedSystem->update(), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(releasedSystem->release(), ZIRK_ERR_BAD_HANDLE);
}

TEST_F(Calls, AFailureIsReportedWithItsArguments)
{
    initSystem();
    ZIRK::Channel *channel = nullptr;
    reports.clear();
    EXPECT_EQ(system->playSound(nullptr, nullptr, true, &channel), ZIRK_ERR_BAD_ARGUMENT);
    ASSERT_EQ(reports.size(), 1u); // the callback makes a call that fails, too, but that call isn't reported
    EXPECT_EQ(reports[0].result, ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(reports[0].instanceType, ZIRK_ERRORCALLBACK_INSTANCETYPE_SYSTEM);
    EXPECT_EQ(reports[0].instance, system);
    EXPECT_EQ(reports[0].function, "System::playSound");
    char expected[256];
    snprintf(expected, sizeof expected, "%p, %p, true, %p", nullptr, nullptr, static_cast<void *>(&channel));
    EXPECT_EQ(reports[0].arguments, expected);

    const ZIRK_VECTOR forward = {0, 0.5f, 0};
    EXPECT_EQ(system->set3DListenerAttributes(0, nullptr, nullptr, &forward, nullptr), ZIRK_ERR_BAD_VECTORS);
    snprintf(expected, sizeof expected, "0, %p, %p, %p:{0,0.5,0}, %p", nullptr, nullptr,
             static_cast<const void *>(&forward), nullptr);
    EXPECT_EQ(reports.back().arguments, expected);

    // A report contains at most 255 characters of the arguments.
    EXPECT_EQ(system->createSound(std::string(300, 'x').c_str(), ZIRK_DEFAULT, nullptr, nullptr),
              ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(reports.back().arguments, std::string(255, 'x'));
}

// The system that has called setCallback last decides whether failures are reported, and to whom. When this system is
// released, the other system gets the reports again.
TEST_F(Calls, ErrorsGoToTheSystemThatSetItsCallbackLast)
{
    const auto countReport = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *userdata)
    {
        ++*static_cast<int *>(userdata);
        return ZIRK_OK;
    };
    int otherReports = 0;
    const auto expectReports = [&](int expectedOwn, int expectedOther, const char *situation)
    {
        reports.clear();
        otherReports = 0;
        EXPECT_EQ(system->getOutput(nullptr), ZIRK_ERR_BAD_ARGUMENT);
        EXPECT_EQ(int(reports.size()), expectedOwn) << situation;
        EXPECT_EQ(otherReports, expectedOther) << situation;
    };
    ZIRK::System *otherSystem = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&otherSystem, ZIRK_VERSION), ZIRK_OK);
    EXPECT_EQ(otherSystem->setUserData(&otherReports), ZIRK_OK);
    expectReports(1, 0, "the other system has no callback");
    EXPECT_EQ(otherSystem->setCallback(countReport, ZIRK_SYSTEM_CALLBACK_ERROR), ZIRK_OK);
    expectReports(0, 1, "the other system has set its callback last");
    EXPECT_EQ(otherSystem->setCallback(countReport, ZIRK_SYSTEM_CALLBACK_PREUPDATE), ZIRK_OK);
    expectReports(0, 0, "the other system doesn't want errors");
    EXPECT_EQ(otherSystem->setCallback(nullptr), ZIRK_OK);
    expectReports(0, 0, "the other system has removed its callback");
    EXPECT_EQ(otherSystem->release(), ZIRK_OK);
    expectReports(1, 0, "the other system is released");
}

TEST_F(Calls, CallsOnStoppedAndReleasedObjectsAreReported)
{
    initSystem();
    ZIRK::Channel *stoppedChannel = nullptr;
    ZIRK::ChannelGroup *releasedGroup = nullptr;
    ZIRK::Sound *sound = createConstantSound();
    ASSERT_EQ(system->createChannelGroup("gone", &releasedGroup), ZIRK_OK);
    ASSERT_EQ(releasedGroup->release(), ZIRK_OK);
    ASSERT_EQ(system->playSound(sound, nullptr, true, &stoppedChannel), ZIRK_OK);
    ASSERT_EQ(stoppedChannel->stop(), ZIRK_OK);
    reports.clear();
    EXPECT_EQ(stoppedChannel->setVolume(0.5f), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(releasedGroup->stop(), ZIRK_ERR_BAD_HANDLE);
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_EQ(reports[0].instance, stoppedChannel);
    EXPECT_EQ(reports[0].function, "ChannelControl::setVolume");
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_F(Calls, ReportsContainNeitherPasswordsNorSoundData)
{
    initSystem();
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    const char bytes[3] = {'a', 'b', 'c'}; // no terminator
    EXPECT_NE(system->createSound(bytes, ZIRK_OPENMEMORY, &info, nullptr), ZIRK_OK);
    EXPECT_EQ(reports.back().arguments.find("abc"), std::string::npos);
    EXPECT_NE(system->createSound("http://me:secret@host/song", ZIRK_DEFAULT, &info, nullptr), ZIRK_OK);
    EXPECT_EQ(reports.back().arguments.substr(0, 20), "http://***@host/song");
}

TEST_F(Calls, InvalidGeometryHandlesAreNotReported)
{
    bool isActive = false;
    ZIRK::Geometry *invalidGeometry = nullptr;
    EXPECT_NE(system->createGeometry(0, 0, &invalidGeometry), ZIRK_OK);
    reports.clear();
    EXPECT_EQ(invalidGeometry->getActive(&isActive), ZIRK_ERR_BAD_HANDLE);
    EXPECT_TRUE(reports.empty());
}

TEST_F(Calls, CallsInTheWrongOrderAreRefused)
{
    ZIRK::Sound *created = nullptr;
    ZIRK::Channel *channel = nullptr;
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(system->createSound("any.wav", ZIRK_DEFAULT, nullptr, &created), ZIRK_ERR_NOT_INITIALISED);
    EXPECT_EQ(system->getMasterChannelGroup(&group), ZIRK_ERR_NOT_INITIALISED);
    EXPECT_NE(system->getChannel(0, &channel), ZIRK_OK);
    initSystem();
    EXPECT_EQ(system->init(32, ZIRK_INIT_NORMAL, nullptr), ZIRK_ERR_AFTER_INIT);
    EXPECT_EQ(system->setSoftwareFormat(48000, ZIRK_SPEAKERMODE_STEREO, 0), ZIRK_ERR_AFTER_INIT);
    EXPECT_EQ(system->setDSPBufferSize(512, 4), ZIRK_ERR_AFTER_INIT);
    EXPECT_EQ(system->setSoftwareChannels(16), ZIRK_ERR_AFTER_INIT);
}

TEST_F(Calls, NaNAndInfinityAreRefused)
{
    initSystem();
    ZIRK::Sound *sound = createConstantSound();
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(system->playSound(sound, nullptr, true, &channel), ZIRK_OK);
    const ZIRK_VECTOR up = {0, NAN, 0};
    for (const float invalidValue : {NAN, INFINITY})
    {
        EXPECT_EQ(channel->setVolume(invalidValue), ZIRK_ERR_BAD_FLOAT);
        EXPECT_EQ(channel->setPan(invalidValue), ZIRK_ERR_BAD_FLOAT);
        EXPECT_EQ(channel->setFrequency(invalidValue), ZIRK_ERR_BAD_FLOAT);
        EXPECT_EQ(system->set3DSettings(1, invalidValue, 1), ZIRK_ERR_BAD_FLOAT);
    }
    EXPECT_EQ(system->set3DListenerAttributes(0, nullptr, nullptr, nullptr, &up), ZIRK_ERR_BAD_FLOAT);
    float volume = 0;
    EXPECT_EQ(channel->getVolume(&volume), ZIRK_OK);
    EXPECT_EQ(volume, 1.0f);
    sound->release();
}

TEST_F(Calls, EightSystemsCanExistAtTheSameTime)
{
    ZIRK::System *systems[8] = {system};
    for (int i = 1; i < 8; ++i)
        ASSERT_EQ(ZIRK_System_Create(&systems[i], ZIRK_VERSION), ZIRK_OK);
    ZIRK::System *ninth = system;
    EXPECT_EQ(ZIRK_System_Create(&ninth, ZIRK_VERSION), ZIRK_ERR_NO_MEMORY);
    EXPECT_EQ(ninth, nullptr);
    for (int i = 1; i < 8; ++i)
        EXPECT_EQ(systems[i]->release(), ZIRK_OK);
    EXPECT_EQ(ZIRK_System_Create(&ninth, 0x00020400), ZIRK_ERR_VERSION_MISMATCH);
}

TEST_F(Calls, TheCInterfaceConvertsBoolsToIntsAndBack)
{
    initSystem();
    ZIRK::ChannelGroup *group = nullptr;
    ASSERT_EQ(system->createChannelGroup(nullptr, &group), ZIRK_OK);
    int flag = 5;
    EXPECT_EQ(ZIRK_ChannelGroup_SetMute(group, 2), ZIRK_OK);
    EXPECT_EQ(ZIRK_ChannelGroup_GetMute(group, &flag), ZIRK_OK);
    EXPECT_EQ(flag, 1);
    EXPECT_EQ(ZIRK_ChannelGroup_GetPaused(group, nullptr), ZIRK_OK);
    ASSERT_EQ(group->release(), ZIRK_OK);
    flag = 5;
    EXPECT_EQ(ZIRK_ChannelGroup_GetMute(group, &flag), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(flag, 5);
}
