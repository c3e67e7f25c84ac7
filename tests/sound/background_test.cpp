// Sounds that open and seek in the background.
#include "sound/sound_rig.h"
#include "support/log_capture.h"
#include "support/wav_file.h"

#include <thread>

using AsyncSoundTest = SoundTest;

TEST_F(AsyncSoundTest, CallsTheHostWhenASoundIsOpen)
{
    static std::atomic<int> reportedResult;
    reportedResult = -1;
    const TemporaryFile file("back.wav", makeWav(mono(ramp(50000)), 48000));
    auto exinfo = makeSoundInfo();
    exinfo.userdata = this;
    exinfo.nonblockcallback = [](ZIRK_SOUND *sound, ZIRK_RESULT result)
    {
        EXPECT_EQ(sound->release(), ZIRK_ERR_WRONG_THREAD) << "the release would wait for this thread";
        reportedResult = result;
        return ZIRK_OK;
    };
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
        for (const bool exists : {true, false})
        {
            LogCapture log;
            reportedResult = -1;
            ZIRK::Sound *sound = nullptr;
            const char *const path = exists ? file.path.c_str() : "/nowhere.wav";
            ASSERT_EQ(engine->createSound(path, ZIRK_NONBLOCKING | mode, &exinfo, &sound), ZIRK_OK);
            void *userdata = nullptr;
            EXPECT_EQ(sound->getUserData(&userdata), ZIRK_OK);
            EXPECT_EQ(userdata, this);
            while (reportedResult < 0)
                std::this_thread::yield();
            const ZIRK_RESULT expectedResult = exists ? ZIRK_OK : ZIRK_ERR_FILE_MISSING;
            EXPECT_EQ(reportedResult, expectedResult);
            ZIRK_OPENSTATE state;
            EXPECT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), expectedResult);
            EXPECT_EQ(state, exists ? ZIRK_OPENSTATE_READY : ZIRK_OPENSTATE_ERROR);
            unsigned length = 0;
            EXPECT_EQ(sound->getLength(&length, ZIRK_TIMEUNIT_PCM), exists ? ZIRK_OK : ZIRK_ERR_NOT_YET_READY);
            EXPECT_EQ(length, exists ? 50000u : 0u);
            char name[64] = "";
            EXPECT_EQ(sound->getName(name, sizeof name), exists ? ZIRK_OK : ZIRK_ERR_NOT_YET_READY);
            EXPECT_STREQ(name, exists ? std::filesystem::path(path).filename().c_str() : "");
            EXPECT_EQ(log.contains("'/nowhere.wav': File not found."), !exists);
            EXPECT_EQ(engine->playSound(sound, nullptr, true, nullptr), expectedResult);
            EXPECT_EQ(sound->release(), ZIRK_OK);
        }
    exinfo.asyncthreadindex = 5;
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(engine->createSound(file.path.c_str(), ZIRK_NONBLOCKING, &exinfo, &sound), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(sound, nullptr);
}

TEST_F(AsyncSoundTest, ASoundCanBeReleasedAtAnyMomentWhileItOpens)
{
    const std::string wav = makeWav(mono(ramp(20000)), 48000);
    for (int i = 0; i < 200; ++i)
    {
        auto exinfo = makeSoundInfo(wav.size());
        exinfo.asyncthreadindex = i % 2;
        ZIRK::Sound *sounds[3] = {};
        for (ZIRK::Sound *&sound : sounds)
            ASSERT_EQ(engine->createSound(wav.data(),
                                          ZIRK_NONBLOCKING | ZIRK_OPENMEMORY | (i % 3 ? 0 : ZIRK_CREATESTREAM), &exinfo,
                                          &sound),
                      ZIRK_OK);
        // Wait a little longer in each round, so that the release comes at another moment.
        for (int spin = 0; spin < i * 50; ++spin)
            asm volatile("");
        for (ZIRK::Sound *sound : {sounds[2], sounds[0], sounds[1]})
            ASSERT_EQ(sound->release(), ZIRK_OK);
    }
}

// The release of the sound ends its channel. In the channel's callback, the host plays the sound again and tries to
// seek in it. This seek must fail. Otherwise the background thread would use a sound that is being freed.
TEST_F(AsyncSoundTest, StartsNoSeekWhileASoundIsReleased)
{
    const std::string wav = makeWav(mono(ramp(30000)), 48000);
    static ZIRK::Sound *released;
    static ZIRK::System *system;
    static ZIRK_RESULT seekResult;
    system = engine.system();
    released = fromMemory(wav, ZIRK_CREATESTREAM | ZIRK_NONBLOCKING);
    ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
    while (state != ZIRK_OPENSTATE_READY)
        ASSERT_EQ(released->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(released);
    channel->setCallback(
        [](ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE, void *, void *)
        {
            ZIRK::Channel *secondChannel = nullptr;
            EXPECT_EQ(system->playSound(released, nullptr, true, &secondChannel), ZIRK_OK);
            seekResult = secondChannel->setPosition(29000, ZIRK_TIMEUNIT_PCM);
            return ZIRK_OK;
        });
    EXPECT_EQ(released->release(), ZIRK_OK);
    EXPECT_EQ(seekResult, ZIRK_ERR_BAD_HANDLE);
}
