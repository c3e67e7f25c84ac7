// Tests of sound groups. A sound group has a volume for all its sounds, no matter in which channel groups these play.
#include "sound/sound_rig.h"
#include "support/wav_file.h"

using SoundGroupTest = SoundTest;

TEST_F(SoundGroupTest, SoundsOfAReleasedGroupMoveToTheMasterGroup)
{
    ZIRK::Sound *sound = fromMemory(makeWav(mono(ramp(10)), 48000), ZIRK_DEFAULT);
    ZIRK::SoundGroup *group, *masterGroup, *currentGroup;
    ASSERT_EQ(engine->createSoundGroup(nullptr, &group), ZIRK_OK);
    ASSERT_EQ(engine->getMasterSoundGroup(&masterGroup), ZIRK_OK);
    char name[16];
    EXPECT_EQ(group->getName(name, sizeof(name)), ZIRK_OK);
    EXPECT_STREQ(name, "(null)");
    EXPECT_EQ(sound->setSoundGroup(group), ZIRK_OK);
    int count;
    ZIRK::Sound *member;
    EXPECT_EQ(group->getNumSounds(&count), ZIRK_OK);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(group->getSound(0, &member), ZIRK_OK);
    EXPECT_EQ(member, sound);
    EXPECT_EQ(group->getSound(1, &member), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(masterGroup->release(), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(group->release(), ZIRK_OK);
    EXPECT_EQ(sound->getSoundGroup(&currentGroup), ZIRK_OK);
    EXPECT_EQ(currentGroup, masterGroup);
    EXPECT_EQ(group->release(), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_F(SoundGroupTest, APlayingSoundTakesTheVolumeOfItsNewGroup)
{
    ZIRK::SoundGroup *loudGroup = nullptr, *quietGroup = nullptr;
    ASSERT_EQ(engine->createSoundGroup("loud", &loudGroup), ZIRK_OK);
    ASSERT_EQ(engine->createSoundGroup("soft", &quietGroup), ZIRK_OK);
    EXPECT_EQ(quietGroup->setVolume(0.5f), ZIRK_OK);
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
    {
        const std::string wav = makeWav(stereo(constant(0.5f, 100000), constant(0.5f, 100000)), 48000);
        ZIRK::Sound *sound = fromMemory(wav, mode);
        EXPECT_EQ(sound->setSoundGroup(loudGroup), ZIRK_OK);
        engine.play(sound);
        const auto renderLevel = [&] { return engine.renderBlocks(3).left().back(); };
        EXPECT_NEAR(renderLevel(), 0.5f, 1e-3);
        EXPECT_EQ(sound->setSoundGroup(quietGroup), ZIRK_OK);
        EXPECT_NEAR(renderLevel(), 0.25f, 1e-3);
        EXPECT_EQ(sound->setSoundGroup(loudGroup), ZIRK_OK);
        EXPECT_EQ(loudGroup->setVolume(0.2f), ZIRK_OK);
        EXPECT_NEAR(renderLevel(), 0.1f, 1e-3);
        EXPECT_EQ(loudGroup->setVolume(1), ZIRK_OK);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
    EXPECT_EQ(loudGroup->release(), ZIRK_OK);
    EXPECT_EQ(quietGroup->release(), ZIRK_OK);
}
