// Rules that all calls of the engine follow: they refuse handles of released objects, and report failures to the host's
// error callback.
#include "host.h"

#include <cmath>

using Calls = Host;

TEST_F(Calls, NullAndReleasedObjectsAreRefused)
{
    init();
    ZIRK::Sound *released = sound();
    ZIRK::SoundGroup *soundGroup = nullptr;
    ZIRK::ChannelGroup *group = nullptr;
    ZIRK::DSP *dsp = nullptr;
    ZIRK::DSP *echo = nullptr;
    ZIRK::DSPConnection *connection = nullptr;
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(system->createSoundGroup("group", &soundGroup), ZIRK_OK);
    ASSERT_EQ(system->createChannelGroup("group", &group), ZIRK_OK);
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &dsp), ZIRK_OK);
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_ECHO, &echo), ZIRK_OK);
    ASSERT_EQ(echo->addInput(dsp, &connection), ZIRK_OK);
    ASSERT_EQ(system->playSound(released, group, true, &channel), ZIRK_OK);
    ASSERT_EQ(released->release(), ZIRK_OK);
    ASSERT_EQ(soundGroup->release(), ZIRK_OK);
    ASSERT_EQ(group->release(), ZIRK_OK);
    ASSERT_EQ(dsp->release(), ZIRK_OK);

    for (const bool null : {false, true})
    {
        float volume = 1;
        int count = 0;
        bool playing = true;
        EXPECT_EQ((null ? nullptr : released)->getNumTags(&count, nullptr), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ((null ? nullptr : released)->release(), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ((null ? nullptr : soundGroup)->getVolume(&volume), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ((null ? nullptr : group)->getVolume(&volume), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ((null ? nullptr : dsp)->getNumParameters(&count), ZIRK_ERR_BAD_HANDLE);
        EXPECT_EQ((null ? nullptr : channel)->isPlaying(&playing), ZIRK_ERR_BAD_HANDLE);
        EXPECT_FALSE(playing);
    }
    // Released objects are refused as arguments, too. Null has a meaning of its own there.
    EXPECT_EQ(system->playSound(released, nullptr, false, nullptr), ZIRK_ERR_BAD_HANDLE);
    ZIRK::Sound *alive = sound();
    EXPECT_EQ(system->playSound(alive, group, false, nullptr), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(alive->setSoundGroup(soundGroup), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(alive->setSoundGroup(nullptr), ZIRK_OK);
    int inputs = -1;
    EXPECT_EQ(echo->getNumInputs(&inputs), ZIRK_OK); // releasing the other unit has removed the connection
    EXPECT_EQ(inputs, 0);
    EXPECT_EQ(echo->addInputPreallocated(echo, &connection), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(echo->release(), ZIRK_OK);
    alive->release();
}

TEST_F(Calls, ObjectsOfAnotherSystemAreRefused)
{
    init();
    ZIRK::System *other = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&other, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(other->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    ASSERT_EQ(other->init(32, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK::Sound *const tone = sound();
    ZIRK::ChannelGroup *mine = nullptr;
    ZIRK::ChannelGroup *theirs = nullptr;
    ZIRK::SoundGroup *theirSounds = nullptr;
    ZIRK::DSP *unit = nullptr;
    ZIRK::DSP *echo = nullptr;
    ASSERT_EQ(system->createChannelGroup("mine", &mine), ZIRK_OK);
    ASSERT_EQ(other->createChannelGroup("theirs", &theirs), ZIRK_OK);
    ASSERT_EQ(other->createSoundGroup("theirs", &theirSounds), ZIRK_OK);
    ASSERT_EQ(other->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &unit), ZIRK_OK);
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_ECHO, &echo), ZIRK_OK);

    EXPECT_EQ(other->playSound(tone, nullptr, false, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(system->playSound(tone, theirs, false, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(system->playDSP(unit, nullptr, false, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(mine->addGroup(theirs), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(mine->addDSP(0, unit), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(echo->addInput(unit), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(tone->setSoundGroup(theirSounds), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK::DSPConnection *connection = nullptr;
    EXPECT_EQ(other->createDSPConnection(ZIRK_DSPCONNECTION_TYPE_STANDARD, &connection), ZIRK_OK);
    EXPECT_EQ(echo->addInputPreallocated(echo, &connection), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.initialsoundgroup = theirSounds;
    ZIRK::Sound *created = nullptr;
    EXPECT_EQ(system->createSound("any.wav", ZIRK_DEFAULT, &info, &created), ZIRK_ERR_BAD_ARGUMENT);

    EXPECT_EQ(unit->release(), ZIRK_OK);
    EXPECT_EQ(theirSounds->release(), ZIRK_OK);
    EXPECT_EQ(other->release(), ZIRK_OK);
    EXPECT_EQ(echo->release(), ZIRK_OK);
    EXPECT_EQ(tone->release(), ZIRK_OK);
}

TEST_F(Calls, AReleasedSystemIsRefused)
{
    ZIRK::System *other = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&other, ZIRK_VERSION), ZIRK_OK);
    ASSERT_EQ(other->release(), ZIRK_OK);
    EXPECT_EQ(other->update(), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(other->release(), ZIRK_ERR_BAD_HANDLE);
}

TEST_F(Calls, AFailureIsReportedWithItsArguments)
{
    init();
    ZIRK::Channel *channel = nullptr;
    reports.clear();
    EXPECT_EQ(system->playSound(nullptr, nullptr, true, &channel), ZIRK_ERR_BAD_ARGUMENT);
    ASSERT_EQ(reports.size(), 1u); // the call that fails inside the callback isn't reported
    EXPECT_EQ(reports[0].result, ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(reports[0].type, ZIRK_ERRORCALLBACK_INSTANCETYPE_SYSTEM);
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

    EXPECT_EQ(system->createSound(std::string(300, 'x').c_str(), ZIRK_DEFAULT, nullptr, nullptr),
              ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(reports.back().arguments, std::string(255, 'x'));
}

// The process has one error callback: the one that was set last. It belongs to the system that has set it, and ends
// with this system.
TEST_F(Calls, ErrorsGoToTheSystemThatSetItsCallbackLast)
{
    const auto count = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *userdata)
    {
        ++*static_cast<int *>(userdata);
        return ZIRK_OK;
    };
    int otherReports = 0;
    const auto expectReports = [&](int first, int second, const char *when)
    {
        reports.clear();
        otherReports = 0;
        EXPECT_EQ(system->getOutput(nullptr), ZIRK_ERR_BAD_ARGUMENT);
        EXPECT_EQ(int(reports.size()), first) << when;
        EXPECT_EQ(otherReports, second) << when;
    };
    ZIRK::System *other = nullptr;
    ASSERT_EQ(ZIRK_System_Create(&other, ZIRK_VERSION), ZIRK_OK);
    EXPECT_EQ(other->setUserData(&otherReports), ZIRK_OK);
    expectReports(1, 0, "the other system has no callback");
    EXPECT_EQ(other->setCallback(count, ZIRK_SYSTEM_CALLBACK_ERROR), ZIRK_OK);
    expectReports(0, 1, "the other system has set its callback last");
    EXPECT_EQ(other->setCallback(nullptr), ZIRK_OK);
    expectReports(1, 0, "the other system has removed its callback");
    EXPECT_EQ(other->setCallback(count), ZIRK_OK);
    EXPECT_EQ(other->release(), ZIRK_OK);
    expectReports(1, 0, "the other system is released");
}

TEST_F(Calls, QueryingAStoppedChannelIsNotReportedAsAnError)
{
    init();
    ZIRK::Channel *ended = nullptr, *alive = nullptr;
    ZIRK::ChannelGroup *gone = nullptr;
    ZIRK::Sound *played = sound();
    ASSERT_EQ(system->createChannelGroup("gone", &gone), ZIRK_OK);
    ASSERT_EQ(gone->release(), ZIRK_OK);
    ASSERT_EQ(system->playSound(played, nullptr, true, &ended), ZIRK_OK);
    ASSERT_EQ(ended->stop(), ZIRK_OK);
    ASSERT_EQ(system->playSound(played, nullptr, true, &alive), ZIRK_OK);
    reports.clear();
    bool playing = true;
    int index = 0;
    EXPECT_EQ(ended->isPlaying(&playing), ZIRK_ERR_CHANNEL_REUSED);
    EXPECT_EQ(ended->getIndex(&index), ZIRK_ERR_CHANNEL_REUSED);
    EXPECT_TRUE(reports.empty());
    EXPECT_EQ(alive->setChannelGroup(gone), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(gone->stop(), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(reports.size(), 2u);
    EXPECT_EQ(played->release(), ZIRK_OK);
}

TEST_F(Calls, ReportsContainNeitherPasswordsNorSoundData)
{
    init();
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
    bool active = false;
    ZIRK::Geometry *none = nullptr;
    EXPECT_NE(system->createGeometry(0, 0, &none), ZIRK_OK);
    reports.clear();
    EXPECT_EQ(none->getActive(&active), ZIRK_ERR_BAD_HANDLE);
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
    init();
    EXPECT_EQ(system->init(32, ZIRK_INIT_NORMAL, nullptr), ZIRK_ERR_AFTER_INIT);
    EXPECT_EQ(system->setSoftwareFormat(48000, ZIRK_SPEAKERMODE_STEREO, 0), ZIRK_ERR_AFTER_INIT);
    EXPECT_EQ(system->setDSPBufferSize(512, 4), ZIRK_ERR_AFTER_INIT);
    EXPECT_EQ(system->setSoftwareChannels(16), ZIRK_ERR_AFTER_INIT);
}

TEST_F(Calls, NaNAndInfinityAreRefused)
{
    init();
    ZIRK::Sound *created = sound();
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(system->playSound(created, nullptr, true, &channel), ZIRK_OK);
    const ZIRK_VECTOR up = {0, NAN, 0};
    for (const float bad : {NAN, INFINITY})
    {
        EXPECT_EQ(channel->setVolume(bad), ZIRK_ERR_BAD_FLOAT);
        EXPECT_EQ(channel->setPan(bad), ZIRK_ERR_BAD_FLOAT);
        EXPECT_EQ(channel->setFrequency(bad), ZIRK_ERR_BAD_FLOAT);
        EXPECT_EQ(system->set3DSettings(1, bad, 1), ZIRK_ERR_BAD_FLOAT);
    }
    EXPECT_EQ(system->set3DListenerAttributes(0, nullptr, nullptr, nullptr, &up), ZIRK_ERR_BAD_FLOAT);
    float volume = 0;
    EXPECT_EQ(channel->getVolume(&volume), ZIRK_OK);
    EXPECT_EQ(volume, 1.0f);
    created->release();
}

TEST_F(Calls, EightSystemsMayExistAtTheSameTime)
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
    init();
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
