// Files with several sounds, through a codec that the test registers as any host can. Such a file contains "BANK", the
// number of sounds, the length of each sound in samples, and then the 16-bit mono samples of one sound after the other.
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
constexpr unsigned kLengths[] = {3000, 40, 5000};
constexpr unsigned kBlock = 100; // samples that the codec decodes at a time

// Sound i has the samples i * 10000 + 1, + 2, ...
int16_t sampleOf(int subsound, unsigned position)
{
    return int16_t(subsound * 10000 + int(position) + 1);
}

std::string bank()
{
    std::string file = "BANK";
    const auto put = [&](auto value) { file.append(reinterpret_cast<const char *>(&value), sizeof(value)); };
    put(uint32_t(std::size(kLengths)));
    for (unsigned length : kLengths)
        put(length);
    for (int i = 0; i < int(std::size(kLengths)); ++i)
        for (unsigned k = 0; k < kLengths[i]; ++k)
            put(sampleOf(i, k));
    return file;
}

struct Bank
{
    std::vector<ZIRK_CODEC_WAVEFORMAT> formats;
    int current = 0;
    unsigned position = 0;
};

ZIRK_RESULT openBank(ZIRK_CODEC_STATE *codec, ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    char magic[4] = {};
    unsigned count = 0, got = 0;
    codec->functions->read(codec, magic, 4, &got);
    if (memcmp(magic, "BANK", 4) != 0)
        return ZIRK_ERR_FORMAT;
    codec->functions->read(codec, &count, 4, &got);
    Bank *bank = new Bank;
    for (unsigned i = 0; i < count; ++i)
    {
        ZIRK_CODEC_WAVEFORMAT format = {};
        codec->functions->read(codec, &format.lengthpcm, 4, &got);
        format.format = ZIRK_SOUND_FORMAT_PCM16;
        format.channels = 1;
        format.frequency = 48000;
        format.lengthbytes = format.lengthpcm * 2;
        format.pcmblocksize = kBlock;
        format.name = i == 1 ? "second" : nullptr;
        bank->formats.push_back(format);
    }
    codec->plugindata = bank;
    codec->waveformat = bank->formats.data();
    codec->numsubsounds = int(count);
    return ZIRK_OK;
}

ZIRK_RESULT closeResult = ZIRK_OK;

ZIRK_RESULT closeBank(ZIRK_CODEC_STATE *codec)
{
    delete static_cast<Bank *>(codec->plugindata);
    return closeResult;
}

ZIRK_RESULT seekBank(ZIRK_CODEC_STATE *codec, int subsound, unsigned position, ZIRK_TIMEUNIT)
{
    Bank &bank = *static_cast<Bank *>(codec->plugindata);
    bank.current = subsound;
    bank.position = position;
    unsigned offset = 8 + 4 * unsigned(bank.formats.size()) + 2 * position;
    for (int i = 0; i < subsound; ++i)
        offset += bank.formats[i].lengthbytes;
    return codec->functions->seek(codec, offset, ZIRK_CODEC_SEEK_METHOD_SET);
}

ZIRK_RESULT readBank(ZIRK_CODEC_STATE *codec, void *buffer, unsigned samples, unsigned *read)
{
    Bank &bank = *static_cast<Bank *>(codec->plugindata);
    EXPECT_EQ(samples % kBlock, 0u) << "only whole blocks";
    const unsigned remaining = bank.formats[bank.current].lengthpcm - bank.position;
    *read = std::min(kBlock, remaining);
    bank.position += *read;
    unsigned bytes = 0;
    codec->functions->read(codec, buffer, *read * 2, &bytes);
    return *read < kBlock ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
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
    ZIRK::Sound *create(ZIRK_MODE mode)
    {
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(engine->createSound(file.data(), mode | ZIRK_OPENMEMORY, &info, &sound), ZIRK_OK);
        return sound;
    }
    // Plays the sound to its end. Expects this subsound from its sample `first` on, and then silence.
    void playAndExpect(ZIRK::Sound *sound, int index, unsigned first = 0)
    {
        engine.play(sound);
        const Samples out = engine.renderBlocks(12).left();
        // A sound that starts in the middle fades in.
        const unsigned from = first ? 64 : 0;
        const float gain = out[from] / sampleOf(index, first + from);
        for (unsigned i = from; i < out.size(); ++i)
        {
            const float expected = first + i < kLengths[index] ? gain * sampleOf(index, first + i) : 0;
            ASSERT_NEAR(out[i], expected, 1e-5) << "subsound " << index << " sample " << i;
        }
    }

    OfflineEngine engine;
    const std::string file = bank();
    ZIRK_CREATESOUNDEXINFO info = {};
};
} // namespace

TEST_F(SubSounds, AreSamplesOfTheirOwnUnderOneParent)
{
    ZIRK::SoundGroup *effects = nullptr;
    ASSERT_EQ(engine->createSoundGroup("effects", &effects), ZIRK_OK);
    info.initialsoundgroup = effects;
    ZIRK::Sound *parent = create(ZIRK_DEFAULT);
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
        EXPECT_EQ(group, effects);
        char name[16];
        EXPECT_EQ(sound->getName(name, sizeof(name)), ZIRK_OK);
        EXPECT_STREQ(name, i == 1 ? "second" : "");
        unsigned bytes = 0;
        EXPECT_EQ(sound->getLength(&bytes, ZIRK_TIMEUNIT_RAWBYTES), ZIRK_OK);
        EXPECT_EQ(bytes, kLengths[i] * 2);
        playAndExpect(sound, i);
    }
    ZIRK::Sound *second = nullptr;
    EXPECT_EQ(parent->getSubSound(3, &second), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(parent->getSubSound(1, &second), ZIRK_OK);
    EXPECT_EQ(second->release(), ZIRK_OK);
    EXPECT_EQ(parent->getSubSound(1, &second), ZIRK_OK);
    EXPECT_EQ(second, nullptr) << "the host has released it";
    EXPECT_EQ(parent->release(), ZIRK_OK);
    EXPECT_EQ(effects->release(), ZIRK_OK);
}

// The subsounds share the codec, whose position is that of the last read.
TEST_F(SubSounds, ReadDataReturnsTheirOwnDataInAnyOrder)
{
    ZIRK::Sound *parent = create(ZIRK_OPENONLY);
    const auto expectRead = [&](int index, unsigned position)
    {
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(parent->getSubSound(index, &sound), ZIRK_OK);
        int16_t data[7] = {};
        unsigned read = 0;
        EXPECT_EQ(sound->readData(data, sizeof(data), &read), ZIRK_OK);
        EXPECT_EQ(read, sizeof(data));
        EXPECT_EQ(data[0], sampleOf(index, position)) << "subsound " << index;
        EXPECT_EQ(data[6], sampleOf(index, position + 6)) << "subsound " << index;
    };
    for (const unsigned position : {0, 7, 14})
        for (const int index : {0, 2, 1})
            expectRead(index, position);
    ZIRK::Sound *first = nullptr;
    ASSERT_EQ(parent->getSubSound(0, &first), ZIRK_OK);
    EXPECT_EQ(first->seekData(1234), ZIRK_OK);
    expectRead(2, 21);
    expectRead(0, 1234);
    EXPECT_EQ(parent->release(), ZIRK_OK);
}

TEST_F(SubSounds, OnlyThoseInTheInclusionListAreLoaded)
{
    const auto loaded = [&]
    {
        ZIRK::Sound *parent = create(ZIRK_DEFAULT);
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
    int list[] = {2, 0};
    info.inclusionlist = list;
    info.inclusionlistnum = 2;
    EXPECT_EQ(loaded(), "0-2");
    // The index of a single subsound may be stored in the pointer itself, above a set bit 0.
    info.inclusionlist = reinterpret_cast<int *>(uintptr_t(1 << 1 | 1));
    info.inclusionlistnum = 0;
    EXPECT_EQ(loaded(), "-1-");
    info.inclusionlist = nullptr;
    info.numsubsounds = 2;
    EXPECT_EQ(loaded(), "01");
    info.numsubsounds = 100;
    EXPECT_EQ(loaded(), "012");
    info.numsubsounds = -1;
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(engine->createSound(file.data(), ZIRK_OPENMEMORY, &info, &sound), ZIRK_ERR_BAD_ARGUMENT);
}

TEST_F(SubSounds, ShareOneStreamThatSwitchesBetweenThem)
{
    info.initialsubsound = 2;
    info.decodebuffersize = 2400;
    for (const ZIRK_MODE background : {0, ZIRK_NONBLOCKING})
    {
        ZIRK::Sound *parent = create(ZIRK_CREATESTREAM | ZIRK_LOOP_OFF | background);
        const auto waitUntilReady = [&](ZIRK::Sound *sound)
        {
            ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
            while (state == ZIRK_OPENSTATE_LOADING || state == ZIRK_OPENSTATE_SWITCHING)
                EXPECT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
        };
        waitUntilReady(parent);
        ZIRK::Sound *first = nullptr;
        for (const int index : {2, 0, 1, 1, 2})
        {
            ZIRK::Sound *sound = nullptr;
            ASSERT_EQ(parent->getSubSound(index, &sound), ZIRK_OK);
            waitUntilReady(sound);
            first = first ? first : sound;
            EXPECT_EQ(sound, first);
            unsigned length = 0;
            EXPECT_EQ(sound->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(length, kLengths[index]);
            playAndExpect(sound, index);
        }
        EXPECT_EQ(first->release(), ZIRK_ERR_SUBSOUND_FIXED);
        ZIRK::Channel *channel = engine.play(first);
        ZIRK::Sound *other = nullptr;
        EXPECT_EQ(parent->getSubSound(0, &other), ZIRK_ERR_NOT_YET_READY) << "not while it plays";
        EXPECT_EQ(channel->stop(), ZIRK_OK);
        EXPECT_EQ(parent->release(), ZIRK_OK);
    }
}

TEST_F(SubSounds, AStreamThatIsOnlyOpenedGivesEachItsDataSyncPointsAndGroup)
{
    ZIRK::SoundGroup *music = nullptr;
    ASSERT_EQ(engine->createSoundGroup("music", &music), ZIRK_OK);
    info.initialsoundgroup = music;
    for (const ZIRK_MODE background : {0, ZIRK_NONBLOCKING})
    {
        SCOPED_TRACE(background);
        ZIRK::Sound *parent = create(ZIRK_CREATESTREAM | ZIRK_OPENONLY | ZIRK_LOOP_OFF | background);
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
            int16_t first = 0;
            EXPECT_EQ(sound->readData(&first, sizeof first, nullptr), ZIRK_OK);
            EXPECT_EQ(first, sampleOf(index, 0));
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
            EXPECT_EQ(group, music);
            playAndExpect(sound, index);
            EXPECT_TRUE(waitUntil([&] { return engine->update() == ZIRK_OK && isReady(sound); }));
        }
        EXPECT_EQ(parent->release(), ZIRK_OK);
    }
    EXPECT_EQ(music->release(), ZIRK_OK);
}

TEST_F(SubSounds, TheHostIsCalledWhenEachIsReady)
{
    static std::vector<void *> reported;
    static std::atomic<int> count;
    reported.clear();
    count = 0;
    info.decodebuffersize = 2400;
    info.nonblockcallback = [](ZIRK_SOUND *sound, ZIRK_RESULT result)
    {
        EXPECT_EQ(result, ZIRK_OK);
        reported.push_back(sound);
        ++count;
        return ZIRK_OK;
    };
    const auto waitForCalls = [](int calls)
    {
        while (count < calls)
            std::this_thread::yield();
    };
    ZIRK::Sound *parent = create(ZIRK_CREATESTREAM | ZIRK_NONBLOCKING);
    waitForCalls(1);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(parent->getSubSound(2, &sound), ZIRK_OK);
    waitForCalls(2);
    ZIRK::Channel *channel = engine.playPaused(sound);
    EXPECT_EQ(channel->setPosition(4000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    waitForCalls(3);
    EXPECT_EQ(reported, (std::vector<void *>{parent, sound, sound}));
    EXPECT_EQ(parent->release(), ZIRK_OK);
}

// A stopped channel may leave a refill that still waits for the background thread.
TEST_F(SubSounds, MayBeSwitchedWhileARefillIsPending)
{
    info.decodebuffersize = 2400;
    ZIRK::Sound *parent = create(ZIRK_CREATESTREAM | ZIRK_NONBLOCKING | ZIRK_LOOP_NORMAL);
    const auto waitUntilReady = [](ZIRK::Sound *sound)
    {
        ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
        while (state == ZIRK_OPENSTATE_LOADING || state == ZIRK_OPENSTATE_SWITCHING)
            EXPECT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
    };
    waitUntilReady(parent);
    ZIRK::Sound *sound = nullptr, *slow = nullptr;
    ASSERT_EQ(parent->getSubSound(2, &sound), ZIRK_OK);
    waitUntilReady(sound);
    ZIRK::Channel *channel = engine.play(sound);
    engine.renderBlocks(2);

    ASSERT_EQ(ZIRK_File_SetDiskBusy(1), ZIRK_OK); // the background thread waits for this sound
    ASSERT_EQ(engine->createSound(ZIRK_TEST_DATA "/variable.mp3", ZIRK_NONBLOCKING, nullptr, &slow), ZIRK_OK);
    EXPECT_EQ(channel->setLoopPoints(2000, ZIRK_TIMEUNIT_PCM, 2999, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(channel->stop(), ZIRK_OK);
    EXPECT_EQ(parent->getSubSound(0, &sound), ZIRK_OK);
    EXPECT_EQ(ZIRK_File_SetDiskBusy(0), ZIRK_OK);
    ASSERT_NE(sound, nullptr);
    waitUntilReady(sound);
    EXPECT_EQ(sound->setMode(ZIRK_LOOP_OFF), ZIRK_OK);
    playAndExpect(sound, 0);
    EXPECT_EQ(parent->release(), ZIRK_OK);
    EXPECT_EQ(slow->release(), ZIRK_OK);
}

// The engine's internal callback reports each new parent once, without its subsounds.
TEST_F(SubSounds, OnlyTheirParentIsReportedAsCreated)
{
    SystemI *implementation = nullptr;
    ASSERT_EQ(SystemI::validate(engine.system(), &implementation, nullptr), ZIRK_OK);
    std::vector<void *> announced;
    const auto recordCreation = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *sound, void *, void *list)
    {
        if (type == INTERNAL_SOUNDCREATED)
            static_cast<std::vector<void *> *>(list)->push_back(sound);
        return ZIRK_OK;
    };
    EXPECT_EQ(implementation->setInternalCallback(0, recordCreation, &announced), ZIRK_OK);
    int list[] = {2, 1};
    info.inclusionlist = list;
    info.inclusionlistnum = 2;
    std::vector<void *> created;
    for (const ZIRK_MODE mode : {ZIRK_DEFAULT, ZIRK_CREATESTREAM})
        created.push_back(create(mode));
    ZIRK::Sound *playlist = nullptr;
    info.length = 7;
    EXPECT_EQ(engine->createSound("#EXTM3U", ZIRK_OPENMEMORY, &info, &playlist), ZIRK_OK);
    created.push_back(playlist);
    EXPECT_EQ(announced, created);
    EXPECT_EQ(implementation->setInternalCallback(0, nullptr, nullptr), ZIRK_OK);
    for (void *sound : created)
        EXPECT_EQ(static_cast<ZIRK::Sound *>(sound)->release(), ZIRK_OK);
}

TEST_F(SubSounds, StreamFromTheInitialSeekPosition)
{
    info.initialsubsound = 2;
    info.decodebuffersize = 2400;
    info.initialseekposition = 2;
    info.initialseekpostype = ZIRK_TIMEUNIT_MS;
    ZIRK::Sound *parent = create(ZIRK_CREATESTREAM | ZIRK_LOOP_OFF);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(parent->getSubSound(2, &sound), ZIRK_OK);
    playAndExpect(sound, 2, 96);
    ASSERT_EQ(parent->getSubSound(1, &sound), ZIRK_OK);
    playAndExpect(sound, 1, 96 % kLengths[1]);
    EXPECT_EQ(parent->release(), ZIRK_OK);
    info.initialsubsound = 3;
    EXPECT_EQ(engine->createSound(file.data(), ZIRK_CREATESTREAM | ZIRK_OPENMEMORY, &info, &parent),
              ZIRK_ERR_BAD_ARGUMENT);
}

TEST_F(SubSounds, LeakNothingWhenTheirCodecFailsToClose)
{
    closeResult = ZIRK_ERR_FILE_LOAD;
    for (const ZIRK_MODE mode : {ZIRK_DEFAULT, ZIRK_CREATESTREAM})
        EXPECT_EQ(create(mode)->release(), ZIRK_OK);
    closeResult = ZIRK_OK;
} // the release of the engine finds leaks
