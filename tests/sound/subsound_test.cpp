// Tests of subsounds: the sounds of a file that contains several sounds. The tests use a file format of their own, and
// register a codec for it. A file in this format contains "BANK", the number of sounds, the length of each sound in
// samples, and then the 16-bit mono samples of one sound after the other.
#include "support/offline_engine.h"
#include "support/wait_until.h"
#include "system/systemi.h"
#include "zirk.h"
#include "zirk_codec.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <thread>

namespace
{
constexpr unsigned kSoundLengths[] = {3000, 40, 5000};
constexpr unsigned kBlockSamples = 100; // samples that the codec decodes at a time

// The samples of sound i are i * 10000 + 1, i * 10000 + 2 and so on.
int16_t sampleOf(int subsound, unsigned position)
{
    return int16_t(subsound * 10000 + int(position) + 1);
}

std::string makeBankFile()
{
    std::string file = "BANK";
    const auto append = [&](auto value) { file.append(reinterpret_cast<const char *>(&value), sizeof(value)); };
    append(uint32_t(std::size(kSoundLengths)));
    for (unsigned length : kSoundLengths)
        append(length);
    for (int i = 0; i < int(std::size(kSoundLengths)); ++i)
        for (unsigned k = 0; k < kSoundLengths[i]; ++k)
            append(sampleOf(i, k));
    return file;
}

// What the codec stores for each open file.
struct OpenBank
{
    std::vector<ZIRK_CODEC_WAVEFORMAT> formats;
    int currentSubSound = 0;
    unsigned position = 0; // in samples, within the current subsound
};

ZIRK_RESULT openBank(ZIRK_CODEC_STATE *codec, ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    char magic[4] = {};
    unsigned soundCount = 0, bytesRead = 0;
    codec->functions->read(codec, magic, 4, &bytesRead);
    if (memcmp(magic, "BANK", 4) != 0)
        return ZIRK_ERR_FORMAT;
    codec->functions->read(codec, &soundCount, 4, &bytesRead);
    OpenBank *bank = new OpenBank;
    for (unsigned i = 0; i < soundCount; ++i)
    {
        ZIRK_CODEC_WAVEFORMAT format = {};
        codec->functions->read(codec, &format.lengthpcm, 4, &bytesRead);
        format.format = ZIRK_SOUND_FORMAT_PCM16;
        format.channels = 1;
        format.frequency = 48000;
        format.lengthbytes = format.lengthpcm * 2;
        format.pcmblocksize = kBlockSamples;
        format.name = i == 1 ? "second" : nullptr;
        bank->formats.push_back(format);
    }
    codec->plugindata = bank;
    codec->waveformat = bank->formats.data();
    codec->numsubsounds = int(soundCount);
    return ZIRK_OK;
}

ZIRK_RESULT gCloseResult = ZIRK_OK; // what closeBank returns

ZIRK_RESULT closeBank(ZIRK_CODEC_STATE *codec)
{
    delete static_cast<OpenBank *>(codec->plugindata);
    return gCloseResult;
}

ZIRK_RESULT seekBank(ZIRK_CODEC_STATE *codec, int subsound, unsigned position, ZIRK_TIMEUNIT)
{
    OpenBank &bank = *static_cast<OpenBank *>(codec->plugindata);
    bank.currentSubSound = subsound;
    bank.position = position;
    unsigned offset = 8 + 4 * unsigned(bank.formats.size()) + 2 * position;
    for (int i = 0; i < subsound; ++i)
        offset += bank.formats[i].lengthbytes;
    return codec->functions->seek(codec, offset, ZIRK_CODEC_SEEK_METHOD_SET);
}

ZIRK_RESULT readBank(ZIRK_CODEC_STATE *codec, void *buffer, unsigned wantedSamples, unsigned *readSamples)
{
    OpenBank &bank = *static_cast<OpenBank *>(codec->plugindata);
    EXPECT_EQ(wantedSamples % kBlockSamples, 0u) << "only whole blocks";
    const unsigned remaining = bank.formats[bank.currentSubSound].lengthpcm - bank.position;
    *readSamples = std::min(kBlockSamples, remaining);
    bank.position += *readSamples;
    unsigned bytesRead = 0;
    codec->functions->read(codec, buffer, *readSamples * 2, &bytesRead);
    return *readSamples < kBlockSamples ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
}

struct SubSounds : testing::Test
{
    SubSounds()
    {
        ZIRK_CODEC_DESCRIPTION codec = {};
        codec.apiversion = ZIRK_CODEC_PLUGIN_VERSION;
        codec.name = "Bank of the tests";
        codec.timeunits = ZIRK_TIMEUNIT_PCM;
        codec.open = openBank;
        codec.close = closeBank;
        codec.read = readBank;
        codec.setposition = seekBank;
        codec.soundcreate = [](ZIRK_CODEC_STATE *, int subsound, ZIRK_SOUND *sound)
        { return ZIRK_Sound_AddSyncPoint(sound, 100 + subsound, ZIRK_TIMEUNIT_PCM, "mark", nullptr); };
        unsigned handle = 0;
        EXPECT_EQ(engine->registerCodec(&codec, &handle, 0), ZIRK_OK);
        info.cbsize = sizeof(info);
        info.length = unsigned(file.size());
    }
    ZIRK::Sound *createParent(ZIRK_MODE mode)
    {
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(engine->createSound(file.data(), mode | ZIRK_OPENMEMORY, &info, &sound), ZIRK_OK);
        return sound;
    }
    // Plays the sound, and expects to hear subsound `index` from its sample `firstSample` to its end, and then silence.
    void playAndExpectSubSound(ZIRK::Sound *sound, int index, unsigned firstSample = 0)
    {
        engine.play(sound);
        const Samples out = engine.renderBlocks(12).left();
        // A sound that starts in the middle fades in. The samples of this fade are not compared.
        const unsigned comparedFrom = firstSample ? 64 : 0;
        const float gain = out[comparedFrom] / sampleOf(index, firstSample + comparedFrom);
        for (unsigned i = comparedFrom; i < out.size(); ++i)
        {
            const float expected = firstSample + i < kSoundLengths[index] ? gain * sampleOf(index, firstSample + i) : 0;
            ASSERT_NEAR(out[i], expected, 1e-5) << "subsound " << index << " sample " << i;
        }
    }

    OfflineEngine engine;
    const std::string file = makeBankFile();
    ZIRK_CREATESOUNDEXINFO info = {};
};
} // namespace

TEST_F(SubSounds, AreSeparateSamplesWithOneParent)
{
    ZIRK::SoundGroup *effectsGroup = nullptr;
    ASSERT_EQ(engine->createSoundGroup("effects", &effectsGroup), ZIRK_OK);
    info.initialsoundgroup = effectsGroup;
    ZIRK::Sound *parent = createParent(ZIRK_DEFAULT);
    int count = 0;
    EXPECT_EQ(parent->getNumSubSounds(&count), ZIRK_OK);
    ASSERT_EQ(count, 3);
    for (int i = 0; i < count; ++i)
    {
        ZIRK::Sound *sound = nullptr, *foundParent = nullptr;
        ASSERT_EQ(parent->getSubSound(i, &sound), ZIRK_OK);
        EXPECT_EQ(sound->getSubSoundParent(&foundParent), ZIRK_OK);
        EXPECT_EQ(foundParent, parent);
        ZIRK::SoundGroup *group = nullptr;
        EXPECT_EQ(sound->getSoundGroup(&group), ZIRK_OK);
        EXPECT_EQ(group, effectsGroup);
        char name[16];
        EXPECT_EQ(sound->getName(name, sizeof(name)), ZIRK_OK);
        EXPECT_STREQ(name, i == 1 ? "second" : "");
        unsigned bytes = 0;
        EXPECT_EQ(sound->getLength(&bytes, ZIRK_TIMEUNIT_RAWBYTES), ZIRK_OK);
        EXPECT_EQ(bytes, kSoundLengths[i] * 2);
        playAndExpectSubSound(sound, i);
    }
    ZIRK::Sound *secondSound = nullptr;
    EXPECT_EQ(parent->getSubSound(3, &secondSound), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(parent->getSubSound(1, &secondSound), ZIRK_OK);
    EXPECT_EQ(secondSound->release(), ZIRK_OK);
    EXPECT_EQ(parent->getSubSound(1, &secondSound), ZIRK_OK);
    EXPECT_EQ(secondSound, nullptr) << "the host has released it";
    EXPECT_EQ(parent->release(), ZIRK_OK);
    EXPECT_EQ(effectsGroup->release(), ZIRK_OK);
}

// All subsounds share one codec. So before the engine reads a subsound, it must move the codec back to the position
// where the last read of this subsound has ended.
TEST_F(SubSounds, ReadDataReturnsTheirOwnDataInAnyOrder)
{
    ZIRK::Sound *parent = createParent(ZIRK_OPENONLY);
    const auto expectRead = [&](int index, unsigned position)
    {
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(parent->getSubSound(index, &sound), ZIRK_OK);
        int16_t data[7] = {};
        unsigned bytesRead = 0;
        EXPECT_EQ(sound->readData(data, sizeof(data), &bytesRead), ZIRK_OK);
        EXPECT_EQ(bytesRead, sizeof(data));
        EXPECT_EQ(data[0], sampleOf(index, position)) << "subsound " << index;
        EXPECT_EQ(data[6], sampleOf(index, position + 6)) << "subsound " << index;
    };
    for (const unsigned position : {0, 7, 14})
        for (const int index : {0, 2, 1})
            expectRead(index, position);
    ZIRK::Sound *firstSound = nullptr;
    ASSERT_EQ(parent->getSubSound(0, &firstSound), ZIRK_OK);
    EXPECT_EQ(firstSound->seekData(1234), ZIRK_OK);
    expectRead(2, 21);
    expectRead(0, 1234);
    EXPECT_EQ(parent->release(), ZIRK_OK);
}

TEST_F(SubSounds, OnlyThoseInTheInclusionListAreLoaded)
{
    const auto listLoadedSubSounds = [&]
    {
        ZIRK::Sound *parent = createParent(ZIRK_DEFAULT);
        std::string loadedIndices;
        int count = 0;
        parent->getNumSubSounds(&count);
        for (int i = 0; i < count; ++i)
        {
            ZIRK::Sound *sound = nullptr;
            parent->getSubSound(i, &sound);
            loadedIndices += sound ? char('0' + i) : '-';
        }
        EXPECT_EQ(parent->release(), ZIRK_OK);
        return loadedIndices;
    };
    int inclusionList[] = {2, 0};
    info.inclusionlist = inclusionList;
    info.inclusionlistnum = 2;
    EXPECT_EQ(listLoadedSubSounds(), "0-2");
    // To load a single subsound, the host can pass the number index * 2 + 1 instead of a pointer to a list.
    info.inclusionlist = reinterpret_cast<int *>(uintptr_t(1 << 1 | 1));
    info.inclusionlistnum = 0;
    EXPECT_EQ(listLoadedSubSounds(), "-1-");
    info.inclusionlist = nullptr;
    info.numsubsounds = 2;
    EXPECT_EQ(listLoadedSubSounds(), "01");
    info.numsubsounds = 100;
    EXPECT_EQ(listLoadedSubSounds(), "012");
    info.numsubsounds = -1;
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(engine->createSound(file.data(), ZIRK_OPENMEMORY, &info, &sound), ZIRK_ERR_BAD_ARGUMENT);
}

TEST_F(SubSounds, ShareOneStreamThatSwitchesBetweenThem)
{
    info.initialsubsound = 2;
    info.decodebuffersize = 2400;
    for (const ZIRK_MODE backgroundMode : {0, ZIRK_NONBLOCKING})
    {
        ZIRK::Sound *parent = createParent(ZIRK_CREATESTREAM | ZIRK_LOOP_OFF | backgroundMode);
        const auto waitUntilReady = [&](ZIRK::Sound *sound)
        {
            ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
            while (state == ZIRK_OPENSTATE_LOADING || state == ZIRK_OPENSTATE_SWITCHING)
                EXPECT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
        };
        waitUntilReady(parent);
        ZIRK::Sound *sharedSound = nullptr;
        for (const int index : {2, 0, 1, 1, 2})
        {
            ZIRK::Sound *sound = nullptr;
            ASSERT_EQ(parent->getSubSound(index, &sound), ZIRK_OK);
            waitUntilReady(sound);
            sharedSound = sharedSound ? sharedSound : sound;
            EXPECT_EQ(sound, sharedSound);
            unsigned length = 0;
            EXPECT_EQ(sound->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(length, kSoundLengths[index]);
            playAndExpectSubSound(sound, index);
        }
        EXPECT_EQ(sharedSound->release(), ZIRK_ERR_SUBSOUND_FIXED);
        ZIRK::Channel *channel = engine.play(sharedSound);
        ZIRK::Sound *otherSound = nullptr;
        EXPECT_EQ(parent->getSubSound(0, &otherSound), ZIRK_ERR_NOT_YET_READY) << "not while it plays";
        EXPECT_EQ(channel->stop(), ZIRK_OK);
        EXPECT_EQ(parent->release(), ZIRK_OK);
    }
}

TEST_F(SubSounds, HaveTheirOwnDataGroupAndSyncPointsInAnOpenOnlyStream)
{
    ZIRK::SoundGroup *musicGroup = nullptr;
    ASSERT_EQ(engine->createSoundGroup("music", &musicGroup), ZIRK_OK);
    info.initialsoundgroup = musicGroup;
    for (const ZIRK_MODE backgroundMode : {0, ZIRK_NONBLOCKING})
    {
        SCOPED_TRACE(backgroundMode);
        ZIRK::Sound *parent = createParent(ZIRK_CREATESTREAM | ZIRK_OPENONLY | ZIRK_LOOP_OFF | backgroundMode);
        const auto isReady = [](ZIRK::Sound *sound)
        {
            ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
            EXPECT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
            return state == ZIRK_OPENSTATE_READY;
        };
        EXPECT_TRUE(waitUntil([&] { return isReady(parent); }));
        for (const int index : {0, 2, 1})
        {
            ZIRK::Sound *sound = nullptr;
            ASSERT_EQ(parent->getSubSound(index, &sound), ZIRK_OK);
            EXPECT_TRUE(waitUntil([&] { return isReady(sound); }));
            int16_t firstSample = 0;
            EXPECT_EQ(sound->readData(&firstSample, sizeof firstSample, nullptr), ZIRK_OK);
            EXPECT_EQ(firstSample, sampleOf(index, 0));
            int numSyncPoints = 0;
            unsigned offset = 0;
            ZIRK_SYNCPOINT *syncPoint = nullptr;
            EXPECT_EQ(sound->getNumSyncPoints(&numSyncPoints), ZIRK_OK);
            EXPECT_EQ(numSyncPoints, 1);
            EXPECT_EQ(sound->getSyncPoint(0, &syncPoint), ZIRK_OK);
            EXPECT_EQ(sound->getSyncPointInfo(syncPoint, nullptr, 0, &offset, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(offset, 100u + unsigned(index));
            ZIRK::SoundGroup *group = nullptr;
            EXPECT_EQ(sound->getSoundGroup(&group), ZIRK_OK);
            EXPECT_EQ(group, musicGroup);
            playAndExpectSubSound(sound, index);
            EXPECT_TRUE(waitUntil([&] { return engine->update() == ZIRK_OK && isReady(sound); }));
        }
        EXPECT_EQ(parent->release(), ZIRK_OK);
    }
    EXPECT_EQ(musicGroup->release(), ZIRK_OK);
}

TEST_F(SubSounds, TheHostIsCalledWhenASubSoundIsReady)
{
    static std::vector<void *> reportedSounds;
    static std::atomic<int> callCount;
    reportedSounds.clear();
    callCount = 0;
    info.decodebuffersize = 2400;
    info.nonblockcallback = [](ZIRK_SOUND *sound, ZIRK_RESULT result)
    {
        EXPECT_EQ(result, ZIRK_OK);
        reportedSounds.push_back(sound);
        ++callCount;
        return ZIRK_OK;
    };
    const auto waitForCalls = [](int expectedCalls)
    {
        while (callCount < expectedCalls)
            std::this_thread::yield();
    };
    ZIRK::Sound *parent = createParent(ZIRK_CREATESTREAM | ZIRK_NONBLOCKING);
    waitForCalls(1);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(parent->getSubSound(2, &sound), ZIRK_OK);
    waitForCalls(2);
    ZIRK::Channel *channel = engine.playPaused(sound);
    EXPECT_EQ(channel->setPosition(4000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    waitForCalls(3);
    EXPECT_EQ(reportedSounds, (std::vector<void *>{parent, sound, sound}));
    EXPECT_EQ(parent->release(), ZIRK_OK);
}

// The host stops the channel while the background thread still has to refill the ring buffer, and then switches to
// another subsound.
TEST_F(SubSounds, CanBeSwitchedWhileARefillIsPending)
{
    info.decodebuffersize = 2400;
    ZIRK::Sound *parent = createParent(ZIRK_CREATESTREAM | ZIRK_NONBLOCKING | ZIRK_LOOP_NORMAL);
    const auto waitUntilReady = [](ZIRK::Sound *sound)
    {
        ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
        while (state == ZIRK_OPENSTATE_LOADING || state == ZIRK_OPENSTATE_SWITCHING)
            EXPECT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
    };
    waitUntilReady(parent);
    ZIRK::Sound *sound = nullptr, *slowSound = nullptr;
    ASSERT_EQ(parent->getSubSound(2, &sound), ZIRK_OK);
    waitUntilReady(sound);
    ZIRK::Channel *channel = engine.play(sound);
    engine.renderBlocks(2);

    // While the disk is busy, the background thread waits in `slowSound`, and can't refill the ring buffer.
    ASSERT_EQ(ZIRK_File_SetDiskBusy(1), ZIRK_OK);
    ASSERT_EQ(engine->createSound(ZIRK_TEST_DATA "/variable.mp3", ZIRK_NONBLOCKING, nullptr, &slowSound), ZIRK_OK);
    EXPECT_EQ(channel->setLoopPoints(2000, ZIRK_TIMEUNIT_PCM, 2999, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(channel->stop(), ZIRK_OK);
    EXPECT_EQ(parent->getSubSound(0, &sound), ZIRK_OK);
    EXPECT_EQ(ZIRK_File_SetDiskBusy(0), ZIRK_OK);
    ASSERT_NE(sound, nullptr);
    waitUntilReady(sound);
    EXPECT_EQ(sound->setMode(ZIRK_LOOP_OFF), ZIRK_OK);
    playAndExpectSubSound(sound, 0);
    EXPECT_EQ(parent->release(), ZIRK_OK);
    EXPECT_EQ(slowSound->release(), ZIRK_OK);
}

// The engine's internal callback reports each new parent once, without its subsounds.
TEST_F(SubSounds, OnlyTheirParentIsReportedAsCreated)
{
    SystemI *implementation = nullptr;
    ASSERT_EQ(SystemI::validate(engine.system(), &implementation, nullptr), ZIRK_OK);
    std::vector<void *> reportedSounds;
    const auto recordCreation = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *sound, void *, void *reportList)
    {
        if (type == INTERNAL_SOUNDCREATED)
            static_cast<std::vector<void *> *>(reportList)->push_back(sound);
        return ZIRK_OK;
    };
    EXPECT_EQ(implementation->setInternalCallback(0, recordCreation, &reportedSounds), ZIRK_OK);
    int inclusionList[] = {2, 1};
    info.inclusionlist = inclusionList;
    info.inclusionlistnum = 2;
    std::vector<void *> createdSounds;
    for (const ZIRK_MODE mode : {ZIRK_DEFAULT, ZIRK_CREATESTREAM})
        createdSounds.push_back(createParent(mode));
    ZIRK::Sound *playlist = nullptr;
    info.length = 7;
    EXPECT_EQ(engine->createSound("#EXTM3U", ZIRK_OPENMEMORY, &info, &playlist), ZIRK_OK);
    createdSounds.push_back(playlist);
    EXPECT_EQ(reportedSounds, createdSounds);
    EXPECT_EQ(implementation->setInternalCallback(0, nullptr, nullptr), ZIRK_OK);
    for (void *sound : createdSounds)
        EXPECT_EQ(static_cast<ZIRK::Sound *>(sound)->release(), ZIRK_OK);
}

// Each subsound starts at the position `info.initialseekposition`. If a subsound is shorter, the position wraps around
// at its end.
TEST_F(SubSounds, StreamFromTheInitialSeekPosition)
{
    info.initialsubsound = 2;
    info.decodebuffersize = 2400;
    info.initialseekposition = 2;
    info.initialseekpostype = ZIRK_TIMEUNIT_MS;
    ZIRK::Sound *parent = createParent(ZIRK_CREATESTREAM | ZIRK_LOOP_OFF);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(parent->getSubSound(2, &sound), ZIRK_OK);
    playAndExpectSubSound(sound, 2, 96);
    ASSERT_EQ(parent->getSubSound(1, &sound), ZIRK_OK);
    playAndExpectSubSound(sound, 1, 96 % kSoundLengths[1]);
    EXPECT_EQ(parent->release(), ZIRK_OK);
    info.initialsubsound = 3;
    EXPECT_EQ(engine->createSound(file.data(), ZIRK_CREATESTREAM | ZIRK_OPENMEMORY, &info, &parent),
              ZIRK_ERR_BAD_ARGUMENT);
}

TEST_F(SubSounds, LeakNothingWhenTheirCodecFailsToClose)
{
    gCloseResult = ZIRK_ERR_FILE_LOAD;
    for (const ZIRK_MODE mode : {ZIRK_DEFAULT, ZIRK_CREATESTREAM})
        EXPECT_EQ(createParent(mode)->release(), ZIRK_OK);
    gCloseResult = ZIRK_OK;
} // the destructor of `engine` finds leaks
