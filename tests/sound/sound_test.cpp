// Sounds as a host handles them: made from anywhere, changed, read and released.
#include "support/flac_file.h"
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "support/wav_file.h"
#include "zirk.h"
#include "zirk_codec.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>

namespace
{
// Every sample has its own value.
Samples ramp(int count, float from = 0)
{
    Samples out;
    for (int i = 0; i < count; ++i)
        out.push_back((from + float(i)) / 32768);
    return out;
}

ZIRK_CREATESOUNDEXINFO info(size_t length = 0)
{
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof(info);
    info.length = unsigned(length);
    return info;
}

struct SoundTest : testing::Test
{
    ZIRK::Sound *fromMemory(const std::string &bytes, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO exinfo = info())
    {
        ZIRK::Sound *sound = nullptr;
        exinfo.length = unsigned(bytes.size());
        EXPECT_EQ(engine->createSound(bytes.data(), mode | ZIRK_OPENMEMORY, &exinfo, &sound), ZIRK_OK);
        return sound;
    }

    OfflineEngine engine;
};

struct TemporaryFile
{
    TemporaryFile(const char *name, const std::string &bytes) : path(testing::TempDir() + name)
    {
        std::ofstream(path, std::ios::binary) << bytes;
    }
    ~TemporaryFile() { std::filesystem::remove(path); }
    const std::string path;
};
} // namespace

// --- Making them

TEST_F(SoundTest, ComesFromADiskWithNameLengthAndFormat)
{
    const TemporaryFile file("Drum loop.WaV", makeWav(stereo(ramp(44100), ramp(44100, -300)), 44100));
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_DEFAULT, nullptr, &sound), ZIRK_OK);
    char name[32];
    EXPECT_EQ(sound->getName(name, sizeof(name)), ZIRK_OK);
    EXPECT_STREQ(name, "Drum loop.WaV");
    const std::pair<ZIRK_TIMEUNIT, unsigned> lengths[] = {{ZIRK_TIMEUNIT_MS, 1000},
                                                          {ZIRK_TIMEUNIT_PCM, 44100},
                                                          {ZIRK_TIMEUNIT_PCMBYTES, 176400},
                                                          {ZIRK_TIMEUNIT_RAWBYTES, 176400}};
    for (const auto &[unit, expected] : lengths)
    {
        unsigned length = 0;
        EXPECT_EQ(sound->getLength(&length, unit), ZIRK_OK);
        EXPECT_EQ(length, expected) << unit;
    }
    ZIRK_SOUND_TYPE type;
    ZIRK_SOUND_FORMAT format;
    int channels, bits;
    EXPECT_EQ(sound->getFormat(&type, &format, &channels, &bits), ZIRK_OK);
    EXPECT_EQ(type, ZIRK_SOUND_TYPE_WAV);
    EXPECT_EQ(format, ZIRK_SOUND_FORMAT_PCM16);
    EXPECT_EQ(channels, 2);
    EXPECT_EQ(bits, 16);
    EXPECT_EQ(sound->release(), ZIRK_OK);
    EXPECT_EQ(sound->release(), ZIRK_ERR_BAD_HANDLE);
}

TEST_F(SoundTest, IsRefusedWithTheResultThatSaysWhy)
{
    LogCapture quiet;
    const std::string wav = makeWav(mono(ramp(100)), 48000);
    const TemporaryFile text("no sound.wav", "This is no sound at all, whatever its name says.");
    auto raw = info(100), sized = info(wav.size()), empty = info();
    raw.format = ZIRK_SOUND_FORMAT_PCM16;
    raw.numchannels = 1; // and no frequency
    auto endless = raw;
    endless.defaultfrequency = 48000;
    endless.length = 0;
    const auto cb = [&](int size)
    {
        auto changed = sized;
        changed.cbsize = size;
        return changed;
    };
    auto odd = cb(226), small = cb(2), large = cb(228), keyed = sized;
    keyed.encryptionkey = "key";
    struct Case
    {
        const char *name;
        ZIRK_MODE mode;
        ZIRK_CREATESOUNDEXINFO *info;
        ZIRK_RESULT result;
    };
    for (const Case &c :
         {Case{"/nowhere/at/all.wav", 0, nullptr, ZIRK_ERR_FILE_MISSING},
          Case{text.path.c_str(), 0, nullptr, ZIRK_ERR_FORMAT}, Case{nullptr, 0, nullptr, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY, nullptr, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY, &empty, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY, &odd, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY, &small, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY, &large, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY_POINT, &keyed, ZIRK_ERR_POINT_NEEDS_PCM},
          Case{nullptr, ZIRK_OPENUSER, nullptr, ZIRK_ERR_BAD_ARGUMENT},
          Case{nullptr, ZIRK_OPENUSER, &raw, ZIRK_ERR_BAD_ARGUMENT},
          Case{nullptr, ZIRK_OPENUSER, &endless, ZIRK_ERR_BAD_ARGUMENT}})
    {
        ZIRK::Sound *sound = reinterpret_cast<ZIRK::Sound *>(this);
        EXPECT_EQ(engine->createSound(c.name, c.mode, c.info, &sound), c.result)
            << (c.name ? c.name : "null") << c.mode;
    }
}

TEST_F(SoundTest, TakesItsNameFromATitleTag)
{
    // An ID3v2.3 tag in front of the file; the first byte of the text is its encoding.
    const auto tagged = [](const std::string &text)
    {
        const int size = 10 + int(text.size());
        return std::string("ID3\3\0\0\0\0\0", 9) + char(size) + "TIT2" + std::string(3, '\0') + char(text.size()) +
               std::string(2, '\0') + text + makeWav(mono(ramp(100)), 48000);
    };
    const std::pair<std::string, const char *> cases[] = {
        {std::string("\0Caf\xe9", 5), "Caf\u00e9"},
        {std::string("\1\xff\xfe\x20\x26\x61\x00\x3d\xd8\x00\xde", 11), "\u2620a\U0001F600"}, // UTF-16
        {"\3\u2620", "\u2620"},
        {std::string("\0", 1), ""}};
    for (const auto &[text, expected] : cases)
    {
        char name[32];
        ZIRK::Sound *sound = fromMemory(tagged(text), ZIRK_DEFAULT);
        EXPECT_EQ(sound->getName(name, sizeof(name)), ZIRK_OK);
        EXPECT_STREQ(name, expected);
        int tags = 0, updated = 0;
        EXPECT_EQ(sound->getNumTags(&tags, &updated), ZIRK_OK);
        EXPECT_EQ(tags, 1);
        EXPECT_EQ(updated, 1) << "the host has not read it";
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// The old tag at the end has room for 30 letters.
TEST_F(SoundTest, TrustsTheTitleOfItsFormatFirst)
{
    const std::string title = "A title that is longer than thirty letters";
    std::string file = makeFlac(std::vector<int32_t>(8000), {.comments = {"TITLE=" + title}});
    file += "TAG" + title.substr(0, 30) + std::string(95, '\0');
    ZIRK::Sound *sound = fromMemory(file, ZIRK_DEFAULT);
    char name[64];
    EXPECT_EQ(sound->getName(name, sizeof(name)), ZIRK_OK);
    EXPECT_EQ(name, title);
    const std::pair<int, ZIRK_TAGTYPE> titles[] = {{0, ZIRK_TAGTYPE_VORBISCOMMENT}, {1, ZIRK_TAGTYPE_ID3V1}};
    for (const auto &[index, type] : titles)
    {
        ZIRK_TAG tag = {};
        EXPECT_EQ(sound->getTag("TITLE", index, &tag), ZIRK_OK);
        EXPECT_EQ(tag.type, type);
    }
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// Counts its samples, of which there may be fewer than it says.
namespace counter
{
ZIRK_CODEC_WAVEFORMAT format;
unsigned held, position;

void registerAt(OfflineEngine &engine, unsigned stated, unsigned samplesHeld)
{
    format = {.format = ZIRK_SOUND_FORMAT_PCM16, .channels = 1, .frequency = 48000, .lengthpcm = stated};
    held = samplesHeld;
    ZIRK_CODEC_DESCRIPTION codec = {};
    codec.apiversion = ZIRK_CODEC_PLUGIN_VERSION;
    codec.name = "Counter";
    codec.open = [](ZIRK_CODEC_STATE *state, ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
    {
        char magic[4] = {};
        state->functions->read(state, magic, 4, nullptr);
        state->waveformat = &format;
        position = 0;
        return memcmp(magic, "1234", 4) == 0 ? ZIRK_OK : ZIRK_ERR_FORMAT;
    };
    codec.read = [](ZIRK_CODEC_STATE *, void *buffer, unsigned samples, unsigned *read)
    {
        for (*read = 0; *read < samples && position < held; ++*read)
            static_cast<int16_t *>(buffer)[*read] = int16_t(position++);
        return *read < samples ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
    };
    unsigned handle = 0;
    ASSERT_EQ(engine->registerCodec(&codec, &handle, 0), ZIRK_OK);
}
} // namespace counter

// All other callbacks may be null: then it reads once from its start to its end.
TEST_F(SoundTest, NeedsNoMoreThanOpenAndReadOfACodec)
{
    counter::registerAt(engine, 30000, 30000);
    counter::format.loopstart = 100; // and no end: up to the last sample
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
    {
        ZIRK::Sound *sound = fromMemory("1234", mode);
        unsigned start, end;
        EXPECT_EQ(sound->getLoopPoints(&start, ZIRK_TIMEUNIT_PCM, &end, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(start, 100u);
        EXPECT_EQ(end, 29999u);
        engine.play(sound);
        const Samples out = engine.renderBlocks(60).left();
        for (int i = 1; i < 30000; ++i)
            ASSERT_NEAR(out[i], out[29999] * float(i) / 29999, 1e-5) << i;
        EXPECT_GT(out[29999], 0.5f);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// Some files state more than they hold: a sample ends with its data, and so does its loop.
TEST_F(SoundTest, EndsWithWhatTheCodecHolds)
{
    counter::registerAt(engine, 30000, 29000);
    for (const unsigned loopStart : {0u, 100u, 29500u})
    {
        counter::format.loopstart = loopStart;
        ZIRK::Sound *sound = fromMemory("1234", ZIRK_CREATESAMPLE);
        unsigned length = 0, start = 0, end = 0;
        EXPECT_EQ(sound->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(sound->getLoopPoints(&start, ZIRK_TIMEUNIT_PCM, &end, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(length, 29000u);
        EXPECT_EQ(start, loopStart < length ? loopStart : 0);
        EXPECT_EQ(end, length - 1);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

TEST_F(SoundTest, KeepsCredentialsToItself)
{
    LogCapture log(ZIRK_DEBUG_LEVEL_LOG | ZIRK_DEBUG_TYPE_FILE | ZIRK_DEBUG_TYPE_CODEC | ZIRK_DEBUG_TYPE_TRACE);
    for (const ZIRK_MODE mode : {0, ZIRK_NONBLOCKING})
    {
        ZIRK::Sound *sound = nullptr;
        engine->createSound("http://me:secret@127.0.0.1:1/radio", ZIRK_CREATESTREAM | mode, nullptr, &sound);
        if (sound)
            sound->release();
    }
    EXPECT_TRUE(log.contains("http://***@127.0.0.1:1/radio")) << log.text();
    EXPECT_FALSE(log.contains("secret")) << log.text();
}

// The pages around the file's bytes can't be touched, and the bytes themselves not written.
TEST_F(SoundTest, PlaysTheHostsMemoryInPlace)
{
    const Samples samples = ramp(2026); // header and data fill one page
    const std::string wav = makeWav(mono(samples), 48000);
    ASSERT_EQ(wav.size(), 4096u);
    char *pages = static_cast<char *>(mmap(nullptr, 3 * 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    char *const middle = pages + 4096;
    mprotect(middle, 4096, PROT_READ | PROT_WRITE);
    memcpy(middle, wav.data(), wav.size());
    mprotect(middle, 4096, PROT_READ);
    for (const ZIRK_MODE loop : {ZIRK_LOOP_OFF, ZIRK_LOOP_NORMAL, ZIRK_LOOP_BIDIRECTIONAL})
    {
        ZIRK::Sound *sound = nullptr;
        auto exinfo = info(wav.size());
        ASSERT_EQ(engine->createSound(middle, ZIRK_OPENMEMORY_POINT | loop, &exinfo, &sound), ZIRK_OK);
        ZIRK::Channel *channel = engine.playPaused(sound);
        EXPECT_EQ(channel->setFrequency(47000), ZIRK_OK); // between the samples, so that neighbours are read
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        engine.renderBlocks(12);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
    munmap(pages, 3 * 4096);
}

TEST_F(SoundTest, ComesFromTheHostsOwnCallbacks)
{
    static int position;
    auto exinfo = info(2000 * 2);
    exinfo.numchannels = 1;
    exinfo.defaultfrequency = 48000;
    exinfo.format = ZIRK_SOUND_FORMAT_PCM16;
    exinfo.pcmreadcallback = [](ZIRK_SOUND *, void *data, unsigned length)
    {
        for (unsigned i = 0; i < length / 2; ++i)
            static_cast<int16_t *>(data)[i] = int16_t(position++);
        return ZIRK_OK;
    };
    exinfo.pcmsetposcallback = [](ZIRK_SOUND *, int, unsigned to, ZIRK_TIMEUNIT)
    {
        position = int(to);
        return ZIRK_OK;
    };
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
    {
        position = -1000;
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound(nullptr, ZIRK_OPENUSER | ZIRK_LOOP_OFF | mode, &exinfo, &sound), ZIRK_OK);
        engine.play(sound);
        const Signal out = engine.renderBlocks(4);
        EXPECT_EQ(difference(out.left(0, 2000), engine.renderBlocks(0).left()), INFINITY); // has a length
        const float gain = out.left()[1000] / (1000 / 32768.0f);
        Samples expected = ramp(2000);
        for (float &sample : expected)
            sample *= gain;
        EXPECT_LT(difference(out.left(100, 2000), Samples(expected.begin() + 100, expected.end())), 1e-6f) << mode;
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// --- Streams

// A stream must sound like the sample of the same file, wherever it is sent.
TEST_F(SoundTest, StreamsLikeASample)
{
    const TemporaryFile file("stream.wav", makeWav(stereo(ramp(30000), ramp(30000, -20000)), 48000));
    struct Case
    {
        const char *name;
        ZIRK_MODE loop;
        unsigned loopStart, loopEnd;
        int loopCount;
        unsigned start;
        unsigned decodeBuffer;
    };
    for (const Case &c : {Case{"to the end", ZIRK_LOOP_OFF, 0, 0, -1, 0, 4000},
                          Case{"from the middle", ZIRK_LOOP_OFF, 0, 0, -1, 12345, 4000},
                          Case{"round and round", ZIRK_LOOP_NORMAL, 0, 0, -1, 0, 4000},
                          Case{"part of it", ZIRK_LOOP_NORMAL, 5000, 9999, -1, 0, 3000},
                          Case{"twice more", ZIRK_LOOP_NORMAL, 5000, 9999, 2, 0, 3000},
                          Case{"all of it in the ring", ZIRK_LOOP_NORMAL, 5000, 9999, 2, 0, 40000}})
    {
        SCOPED_TRACE(c.name);
        Signal out[2];
        for (const bool stream : {false, true})
        {
            auto exinfo = info();
            exinfo.decodebuffersize = c.decodeBuffer;
            ZIRK::Sound *sound = nullptr;
            ASSERT_EQ(engine->createSound(file.path.c_str(), c.loop | (stream ? ZIRK_CREATESTREAM : ZIRK_CREATESAMPLE),
                                          &exinfo, &sound),
                      ZIRK_OK);
            EXPECT_EQ(c.loopEnd ? sound->setLoopPoints(c.loopStart, ZIRK_TIMEUNIT_PCM, c.loopEnd, ZIRK_TIMEUNIT_PCM)
                                : ZIRK_OK,
                      ZIRK_OK);
            EXPECT_EQ(sound->setLoopCount(c.loopCount), ZIRK_OK);
            ZIRK::Channel *channel = engine.playPaused(sound);
            EXPECT_EQ(c.start ? channel->setPosition(c.start, ZIRK_TIMEUNIT_PCM) : ZIRK_OK, ZIRK_OK);
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
            out[stream] = engine.renderBlocks(100);
            EXPECT_EQ(sound->release(), ZIRK_OK);
        }
        EXPECT_EQ(difference(out[0].left(), out[1].left()), 0);
        EXPECT_EQ(difference(out[0].right(), out[1].right()), 0);
        EXPECT_GT(peak(out[0].left()), 0.1f);
    }
}

TEST(StreamThread, KeepsStreamsFilledWithoutAGap)
{
    EngineSetup setup;
    setup.flags = ZIRK_INIT_NORMAL;
    OfflineEngine threaded(setup);
    const TemporaryFile file("thread.wav", makeWav(mono(Samples(480000, 0.5f)), 48000));
    std::vector<ZIRK::Sound *> sounds(8);
    for (ZIRK::Sound *&sound : sounds)
    {
        ASSERT_EQ(threaded->createSound(file.path.c_str(), ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL, nullptr, &sound),
                  ZIRK_OK);
        threaded.play(sound);
    }
    threaded.renderBlocks(2);
    for (int i = 0; i < 100; ++i) // a second at twice its speed
    {
        const Samples block = threaded.renderBlocks(1).left();
        ASSERT_LT(difference(block, constant(block[0], int(block.size()))), 1e-6f) << "block " << i;
        ASSERT_GT(block[0], 0.5f);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    for (ZIRK::Sound *sound : sounds)
        EXPECT_EQ(sound->release(), ZIRK_OK);
}

// --- Data, loops and points

TEST_F(SoundTest, LocksItsDataInOneOrTwoParts)
{
    ZIRK::Sound *sound = fromMemory(makeWav(mono(ramp(100)), 48000), ZIRK_DEFAULT);
    void *part1, *part2;
    unsigned length1, length2;
    ASSERT_EQ(sound->lock(190, 30, &part1, &part2, &length1, &length2), ZIRK_OK);
    EXPECT_EQ(length1, 10u);
    EXPECT_EQ(length2, 20u);
    EXPECT_EQ(static_cast<int16_t *>(part1)[0], 95);
    EXPECT_EQ(static_cast<int16_t *>(part2)[9], 9);
    EXPECT_EQ(sound->unlock(part1, part2, length1, length2), ZIRK_OK);
    EXPECT_EQ(sound->lock(200, 1, &part1, &part2, &length1, &length2), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(sound->lock(0, 201, &part1, &part2, &length1, &length2), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(part1, nullptr);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_F(SoundTest, GivesDecodedDataFromAnySample)
{
    const TemporaryFile file("data.wav", makeWav(mono(ramp(5000)), 48000));
    for (const ZIRK_MODE mode : {ZIRK_OPENONLY, ZIRK_OPENONLY | ZIRK_CREATESTREAM})
    {
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound(file.path.c_str(), mode, nullptr, &sound), ZIRK_OK);
        ASSERT_EQ(sound->seekData(4000), ZIRK_OK);
        int16_t data[2000];
        unsigned read = 0;
        EXPECT_EQ(sound->readData(data, 7, &read), ZIRK_OK);
        EXPECT_EQ(read, 6u) << "whole samples";
        EXPECT_EQ(data[2], 4002);
        EXPECT_EQ(sound->readData(data, sizeof(data), &read), ZIRK_ERR_FILE_EOF);
        EXPECT_EQ(read, 997u * 2);
        EXPECT_EQ(data[996], 4999);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// A host may look into a stream first. One that was opened without reading has nothing in its ring yet.
TEST_F(SoundTest, PlaysFromItsStartWhateverWasReadByHand)
{
    const Samples samples = ramp(30000);
    const std::string wav = makeWav(stereo(samples, samples), 48000);
    for (const ZIRK_MODE mode : {ZIRK_CREATESTREAM, ZIRK_CREATESTREAM | ZIRK_OPENONLY})
        for (const unsigned ring : {4000u, 40000u})
            for (const bool looks : {false, true})
            {
                SCOPED_TRACE(testing::Message() << mode << " ring " << ring << " looks " << looks);
                auto exinfo = info();
                exinfo.decodebuffersize = ring;
                ZIRK::Sound *sound = fromMemory(wav, mode | ZIRK_LOOP_OFF, exinfo);
                int16_t data[2000];
                if (looks)
                {
                    EXPECT_EQ(sound->seekData(500), ZIRK_OK);
                    EXPECT_EQ(sound->readData(data, sizeof(data), nullptr), ZIRK_OK);
                }
                engine.play(sound);
                const Signal out = engine.renderBlocks(60);
                EXPECT_LT(difference(out.left(0, 30000), samples), 1e-6f);
                EXPECT_EQ(sound->release(), ZIRK_OK);
            }
}

TEST_F(SoundTest, GivesCompressedDataAsItLiesInTheFile)
{
    const char *const path = ZIRK_TEST_DATA "/variable.mp3";
    std::ifstream stream(path, std::ios::binary);
    const std::string file{std::istreambuf_iterator<char>(stream), {}};
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound(path, ZIRK_CREATECOMPRESSEDSAMPLE | ZIRK_OPENONLY, nullptr, &sound), ZIRK_OK);
    unsigned bytes = 0;
    EXPECT_EQ(sound->getLength(&bytes, ZIRK_TIMEUNIT_RAWBYTES), ZIRK_OK);
    for (const unsigned position : {5000u, 0u, bytes - 100})
    {
        std::string data(100, '\0');
        EXPECT_EQ(sound->seekData(position), ZIRK_OK);
        EXPECT_EQ(sound->readData(data.data(), 100, nullptr), ZIRK_OK);
        EXPECT_EQ(data, file.substr(file.size() - bytes + position, 100)) << position;
    }
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_F(SoundTest, KeepsLoopPointsInside)
{
    ZIRK::Sound *sound = fromMemory(makeWav(stereo(ramp(1000), ramp(1000)), 44100), ZIRK_DEFAULT);
    struct Case
    {
        unsigned start, end;
        ZIRK_TIMEUNIT unit;
        unsigned expectedStart, expectedEnd;
    };
    for (const Case &c : {Case{0, 0, ZIRK_TIMEUNIT_PCM, 0, 999}, Case{400, 2000, ZIRK_TIMEUNIT_PCMBYTES, 100, 500},
                          Case{1, 10, ZIRK_TIMEUNIT_MS, 44, 441}, Case{10, 5000, ZIRK_TIMEUNIT_PCM, 10, 999},
                          Case{7000, 20, ZIRK_TIMEUNIT_PCM, 0, 20}})
    {
        unsigned start, end;
        EXPECT_EQ(sound->setLoopPoints(c.start, c.unit, c.end, c.unit), ZIRK_OK);
        EXPECT_EQ(sound->getLoopPoints(&start, ZIRK_TIMEUNIT_PCM, &end, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(start, c.expectedStart);
        EXPECT_EQ(end, c.expectedEnd);
    }
    EXPECT_EQ(sound->setLoopPoints(50, ZIRK_TIMEUNIT_PCM, 50, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(sound->setLoopPoints(0, ZIRK_TIMEUNIT_ROW, 0, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_FORMAT);
    EXPECT_EQ(sound->setLoopCount(-2), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_F(SoundTest, ListsSyncPointsInTheirOrder)
{
    ZIRK::Sound *sound = fromMemory(makeWav(mono(ramp(1000)), 1000), ZIRK_DEFAULT);
    ZIRK_SYNCPOINT *late, *early, *point;
    EXPECT_EQ(sound->addSyncPoint(900, ZIRK_TIMEUNIT_MS, "late", &late), ZIRK_OK);
    EXPECT_EQ(sound->addSyncPoint(200, ZIRK_TIMEUNIT_PCMBYTES, nullptr, &early), ZIRK_OK);
    int count;
    EXPECT_EQ(sound->getNumSyncPoints(&count), ZIRK_OK);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(sound->getSyncPoint(0, &point), ZIRK_OK);
    EXPECT_EQ(point, early);
    EXPECT_EQ(sound->getSyncPoint(2, &point), ZIRK_ERR_BAD_ARGUMENT);
    char name[3];
    unsigned offset;
    EXPECT_EQ(sound->getSyncPointInfo(late, name, sizeof(name), &offset, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_STREQ(name, "la");
    EXPECT_EQ(offset, 900u);
    ZIRK::Sound *other = fromMemory(makeWav(mono(ramp(10)), 1000), ZIRK_DEFAULT);
    EXPECT_EQ(other->deleteSyncPoint(late), ZIRK_ERR_FOREIGN_SYNCPOINT);
    EXPECT_EQ(sound->deleteSyncPoint(early), ZIRK_OK);
    EXPECT_EQ(sound->deleteSyncPoint(early), ZIRK_ERR_FOREIGN_SYNCPOINT);
    EXPECT_EQ(other->release(), ZIRK_OK);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// --- In the background

TEST_F(SoundTest, OpensInTheBackgroundAndTellsTheHost)
{
    static std::atomic<int> told;
    told = -1;
    const TemporaryFile file("back.wav", makeWav(mono(ramp(50000)), 48000));
    auto exinfo = info();
    exinfo.userdata = this;
    exinfo.nonblockcallback = [](ZIRK_SOUND *sound, ZIRK_RESULT result)
    {
        EXPECT_EQ(sound->release(), ZIRK_ERR_WRONG_THREAD) << "a call that waits, from the thread that it waits for";
        told = result;
        return ZIRK_OK;
    };
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
        for (const bool exists : {true, false})
        {
            LogCapture quiet;
            told = -1;
            ZIRK::Sound *sound = nullptr;
            const char *const path = exists ? file.path.c_str() : "/nowhere.wav";
            ASSERT_EQ(engine->createSound(path, ZIRK_NONBLOCKING | mode, &exinfo, &sound), ZIRK_OK);
            void *userdata = nullptr;
            EXPECT_EQ(sound->getUserData(&userdata), ZIRK_OK);
            EXPECT_EQ(userdata, this);
            while (told < 0)
                std::this_thread::yield();
            const ZIRK_RESULT expected = exists ? ZIRK_OK : ZIRK_ERR_FILE_MISSING;
            EXPECT_EQ(told, expected);
            ZIRK_OPENSTATE state;
            EXPECT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), expected);
            EXPECT_EQ(state, exists ? ZIRK_OPENSTATE_READY : ZIRK_OPENSTATE_ERROR);
            unsigned length = 0;
            EXPECT_EQ(sound->getLength(&length, ZIRK_TIMEUNIT_PCM), exists ? ZIRK_OK : ZIRK_ERR_NOT_YET_READY);
            EXPECT_EQ(length, exists ? 50000u : 0u);
            char name[64];
            EXPECT_EQ(sound->getName(name, sizeof name), ZIRK_OK);
            EXPECT_STREQ(name, std::filesystem::path(path).filename().c_str());
            EXPECT_EQ(quiet.contains("'/nowhere.wav': File not found."), !exists);
            EXPECT_EQ(engine->playSound(sound, nullptr, true, nullptr), expected);
            EXPECT_EQ(sound->release(), ZIRK_OK);
        }
    exinfo.asyncthreadindex = 5;
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(engine->createSound(file.path.c_str(), ZIRK_NONBLOCKING, &exinfo, &sound), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(sound, nullptr);
}

TEST_F(SoundTest, CanBeReleasedAtAnyMomentOfItsOpening)
{
    const std::string wav = makeWav(mono(ramp(20000)), 48000);
    for (int i = 0; i < 200; ++i)
    {
        auto exinfo = info(wav.size());
        exinfo.asyncthreadindex = i % 2;
        ZIRK::Sound *sounds[3] = {};
        for (ZIRK::Sound *&sound : sounds)
            ASSERT_EQ(engine->createSound(wav.data(),
                                          ZIRK_NONBLOCKING | ZIRK_OPENMEMORY | (i % 3 ? 0 : ZIRK_CREATESTREAM), &exinfo,
                                          &sound),
                      ZIRK_OK);
        for (int spin = 0; spin < i * 50; ++spin)
            asm volatile("");
        for (ZIRK::Sound *sound : {sounds[2], sounds[0], sounds[1]})
            ASSERT_EQ(sound->release(), ZIRK_OK);
    }
}

// --- Groups

// The end callback of what plays it comes within the release. The thread in the background must not begin anything new.
TEST_F(SoundTest, SeeksNoMoreOnceItIsReleased)
{
    const std::string wav = makeWav(mono(ramp(30000)), 48000);
    static ZIRK::Sound *released;
    static ZIRK::System *system;
    static ZIRK_RESULT result;
    system = engine.system();
    released = fromMemory(wav, ZIRK_CREATESTREAM | ZIRK_NONBLOCKING);
    ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
    while (state != ZIRK_OPENSTATE_READY)
        ASSERT_EQ(released->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(released);
    channel->setCallback(
        [](ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE, void *, void *)
        {
            ZIRK::Channel *again = nullptr;
            EXPECT_EQ(system->playSound(released, nullptr, true, &again), ZIRK_OK);
            result = again->setPosition(29000, ZIRK_TIMEUNIT_PCM);
            return ZIRK_OK;
        });
    EXPECT_EQ(released->release(), ZIRK_OK);
    EXPECT_EQ(result, ZIRK_ERR_BAD_HANDLE);
}

TEST_F(SoundTest, ReturnsToTheMasterGroupWithItsOwnGone)
{
    ZIRK::Sound *sound = fromMemory(makeWav(mono(ramp(10)), 48000), ZIRK_DEFAULT);
    ZIRK::SoundGroup *group, *master, *now;
    ASSERT_EQ(engine->createSoundGroup(nullptr, &group), ZIRK_OK);
    ASSERT_EQ(engine->getMasterSoundGroup(&master), ZIRK_OK);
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
    EXPECT_EQ(master->release(), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(group->release(), ZIRK_OK);
    EXPECT_EQ(sound->getSoundGroup(&now), ZIRK_OK);
    EXPECT_EQ(now, master);
    EXPECT_EQ(group->release(), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_F(SoundTest, TakesWhatPlaysItToAnotherGroup)
{
    ZIRK::SoundGroup *loud = nullptr, *soft = nullptr;
    ASSERT_EQ(engine->createSoundGroup("loud", &loud), ZIRK_OK);
    ASSERT_EQ(engine->createSoundGroup("soft", &soft), ZIRK_OK);
    EXPECT_EQ(soft->setVolume(0.5f), ZIRK_OK);
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
    {
        const std::string wav = makeWav(stereo(constant(0.5f, 100000), constant(0.5f, 100000)), 48000);
        ZIRK::Sound *sound = fromMemory(wav, mode);
        EXPECT_EQ(sound->setSoundGroup(loud), ZIRK_OK);
        engine.play(sound);
        const auto level = [&] { return engine.renderBlocks(3).left().back(); };
        EXPECT_NEAR(level(), 0.5f, 1e-3);
        EXPECT_EQ(sound->setSoundGroup(soft), ZIRK_OK);
        EXPECT_NEAR(level(), 0.25f, 1e-3);
        EXPECT_EQ(sound->setSoundGroup(loud), ZIRK_OK);
        EXPECT_EQ(loud->setVolume(0.2f), ZIRK_OK);
        EXPECT_NEAR(level(), 0.1f, 1e-3);
        EXPECT_EQ(loud->setVolume(1), ZIRK_OK);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
    EXPECT_EQ(loud->release(), ZIRK_OK);
    EXPECT_EQ(soft->release(), ZIRK_OK);
}

// --- The host's file system

namespace
{
// Keeps what the engine asks of a file system with one file.
struct HostDisk
{
    static ZIRK_RESULT open(const char *name, unsigned *size, void **handle, void *user)
    {
        events += "open " + std::string(name) + (user ? " for a sound; " : "; ");
        if (size)
            *size = unsigned(content.size());
        if (handle)
            *handle = &content;
        return ZIRK_OK;
    }
    static ZIRK_RESULT close(void *, void *) { return events += "close; ", ZIRK_OK; }
    static ZIRK_RESULT read(void *, void *buffer, unsigned size, unsigned *read, void *)
    {
        const unsigned got = unsigned(std::min<size_t>(size, content.size() - position));
        bytes += got;
        if (!read)
            return ZIRK_OK; // an observer
        memcpy(buffer, content.data() + position, got);
        position += got;
        *read = got;
        return got == size ? ZIRK_OK : ZIRK_ERR_FILE_EOF;
    }
    static ZIRK_RESULT seek(void *, unsigned to, void *) { return position = to, ZIRK_OK; }
    static void reset(std::string bytesOfFile)
    {
        content = std::move(bytesOfFile);
        events.clear();
        position = bytes = 0;
    }
    static inline std::string content, events;
    static inline size_t position, bytes;
};
} // namespace

TEST_F(SoundTest, ComesFromTheHostsFileSystem)
{
    const Samples samples = ramp(3000);
    const auto expectSamples = [&](ZIRK::Sound *sound)
    {
        void *data = nullptr;
        unsigned length = 0;
        ASSERT_EQ(sound->lock(0, 6000, &data, nullptr, &length, nullptr), ZIRK_OK);
        for (int i = 0; i < 3000; ++i)
            ASSERT_EQ(static_cast<int16_t *>(data)[i], i);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    };
    HostDisk::reset(makeWav(mono(samples), 48000));
    ASSERT_EQ(
        engine->setFileSystem(HostDisk::open, HostDisk::close, HostDisk::read, HostDisk::seek, nullptr, nullptr, 512),
        ZIRK_OK);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound("archive:drum", ZIRK_DEFAULT, nullptr, &sound), ZIRK_OK);
    EXPECT_EQ(HostDisk::events, "open archive:drum; close; ");
    expectSamples(sound);

    // Callbacks of one sound go before those of all, and a sound may ask for the disk in spite of both.
    auto exinfo = info();
    exinfo.useropen = HostDisk::open;
    exinfo.userclose = HostDisk::close;
    exinfo.userread = HostDisk::read;
    exinfo.userseek = HostDisk::seek;
    exinfo.fileuserdata = this;
    HostDisk::reset(HostDisk::content);
    ASSERT_EQ(engine->createSound("own", ZIRK_DEFAULT, &exinfo, &sound), ZIRK_OK);
    EXPECT_EQ(HostDisk::events, "open own for a sound; close; ");
    expectSamples(sound);
    const TemporaryFile file("real.wav", HostDisk::content);
    HostDisk::reset("");
    exinfo.ignoresetfilesystem = 1;
    ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_DEFAULT, &exinfo, &sound), ZIRK_OK);
    EXPECT_EQ(HostDisk::events, "");
    expectSamples(sound);
}

TEST_F(SoundTest, LetsTheHostWatchItsFiles)
{
    const auto open = [](const char *name, unsigned *size, void **handle, void *user)
    {
        *static_cast<void **>(user) = &HostDisk::bytes;
        return HostDisk::open(name, size, handle, nullptr);
    };
    const auto close = [](void *handle, void *user)
    {
        EXPECT_EQ(user, &HostDisk::bytes) << "what the open callback has left";
        return HostDisk::close(handle, user);
    };
    const std::string wav = makeWav(mono(ramp(3000)), 48000);
    const TemporaryFile file("watched.wav", wav);
    HostDisk::reset(wav);
    ASSERT_EQ(engine->attachFileSystem(open, close, HostDisk::read, HostDisk::seek), ZIRK_OK);
    int64_t before = 0, after = 0;
    EXPECT_EQ(engine->getFileUsage(&before, nullptr, nullptr), ZIRK_OK);
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_DEFAULT, nullptr, &sound), ZIRK_OK);
    EXPECT_EQ(HostDisk::events, "open " + file.path + "; close; ");
    EXPECT_EQ(engine->getFileUsage(&after, nullptr, nullptr), ZIRK_OK);
    EXPECT_GE(after - before, int64_t(wav.size()));
    EXPECT_EQ(HostDisk::bytes, size_t(after - before)) << "both count what came from the disk";
    EXPECT_EQ(sound->release(), ZIRK_OK);
    EXPECT_EQ(engine->attachFileSystem(nullptr, nullptr, nullptr, nullptr), ZIRK_OK);
}

// While a host has the disk to itself, the engine's own threads wait for it.
TEST_F(SoundTest, LeavesTheDiskToTheHost)
{
    const TemporaryFile file("busy.wav", makeWav(mono(ramp(100)), 48000));
    ASSERT_EQ(ZIRK_File_SetDiskBusy(1), ZIRK_OK);
    ZIRK::Sound *background = nullptr, *here = nullptr;
    ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_NONBLOCKING, nullptr, &background), ZIRK_OK);
    ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_DEFAULT, nullptr, &here), ZIRK_OK);
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    ZIRK_OPENSTATE state;
    EXPECT_EQ(background->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_EQ(state, ZIRK_OPENSTATE_LOADING);
    int busy = 0;
    EXPECT_EQ(ZIRK_File_GetDiskBusy(&busy), ZIRK_OK);
    EXPECT_EQ(busy, 1);
    EXPECT_EQ(ZIRK_File_SetDiskBusy(0), ZIRK_OK);
    EXPECT_EQ(ZIRK_File_SetDiskBusy(0), ZIRK_OK) << "once too often does no harm";
    while (state == ZIRK_OPENSTATE_LOADING)
        EXPECT_EQ(background->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_EQ(state, ZIRK_OPENSTATE_READY);
    EXPECT_EQ(background->release(), ZIRK_OK);
    EXPECT_EQ(here->release(), ZIRK_OK);
}

// It may do anything meanwhile: what it waits for does not wait for it.
TEST(BusyDisk, HoldsUpNoCallOfItsHost)
{
    const TemporaryFile file("song.wav", makeWav(mono(ramp(480'000)), 48000));
    struct Case
    {
        const char *name;
        std::function<void(OfflineEngine &, ZIRK::Sound *stream, ZIRK::Channel *)> call;
    };
    const auto nothing = [](OfflineEngine &, ZIRK::Sound *, ZIRK::Channel *) {};
    const Case cases[] = {
        {"stop", [](auto &, ZIRK::Sound *, ZIRK::Channel *channel) { EXPECT_EQ(channel->stop(), ZIRK_OK); }},
        {"seek", [](auto &, ZIRK::Sound *, ZIRK::Channel *channel)
         { EXPECT_EQ(channel->setPosition(400'000, ZIRK_TIMEUNIT_PCM), ZIRK_OK); }},
        {"play again", [](OfflineEngine &engine, ZIRK::Sound *stream, ZIRK::Channel *) { engine.play(stream); }},
        {"read",
         [](auto &, ZIRK::Sound *stream, ZIRK::Channel *)
         {
             std::vector<char> bytes(400'000);
             EXPECT_EQ(stream->readData(bytes.data(), unsigned(bytes.size()), nullptr), ZIRK_OK);
         }},
        {"close", [](OfflineEngine &engine, ZIRK::Sound *, ZIRK::Channel *) { EXPECT_EQ(engine->close(), ZIRK_OK); }},
        {"release", nothing},
    };
    for (const Case &c : cases)
    {
        SCOPED_TRACE(c.name);
        OfflineEngine engine({.hasPace = true, .flags = ZIRK_INIT_NORMAL});
        ZIRK::Sound *streams[8], *loading = nullptr;
        ZIRK::Channel *channel = nullptr;
        for (ZIRK::Sound *&stream : streams)
        {
            ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL, nullptr, &stream),
                      ZIRK_OK);
            channel = engine.play(stream);
        }
        engine.renderBlocks(20);
        ASSERT_EQ(ZIRK_File_SetDiskBusy(1), ZIRK_OK);
        ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_NONBLOCKING, nullptr, &loading), ZIRK_OK);
        engine.renderBlocks(80); // all that the streams have
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        c.call(engine, streams[7], channel);
        EXPECT_EQ(loading->release(), ZIRK_OK);
        for (ZIRK::Sound *stream : streams)
            EXPECT_EQ(stream->release(), ZIRK_OK);
        EXPECT_EQ(ZIRK_File_SetDiskBusy(0), ZIRK_OK);
    }
}

// A host may tidy up in any order.
TEST_F(SoundTest, OutlivesTheClosedSystem)
{
    const std::string wav = makeWav(mono(ramp(30000)), 48000);
    ZIRK::Sound *sounds[] = {fromMemory(wav, ZIRK_CREATESAMPLE), fromMemory(wav, ZIRK_CREATESTREAM),
                             fromMemory(wav, ZIRK_CREATESTREAM | ZIRK_NONBLOCKING)};
    ZIRK::SoundGroup *group = nullptr;
    ASSERT_EQ(engine->createSoundGroup("mine", &group), ZIRK_OK);
    EXPECT_EQ(sounds[0]->setSoundGroup(group), ZIRK_OK);
    engine.play(sounds[0]);
    engine.play(sounds[1]);
    engine.renderBlocks(2);
    LogCapture log;
    ASSERT_EQ(engine->close(), ZIRK_OK);
    for (ZIRK::Sound *sound : sounds)
        EXPECT_EQ(sound->release(), ZIRK_OK);
    EXPECT_EQ(group->release(), ZIRK_OK);
    EXPECT_FALSE(log.contains("assertion")) << log.text();
}

// --- Compressed in memory

TEST_F(SoundTest, PlaysTheSameFromCompressedMemoryAndFromTheDisk)
{
    for (const char *name : {"ima_mono.wav", "ima_stereo.wav", "variable.mp3", "layer2.mp2"})
        for (const unsigned start : {0u, 700u, 1200u})
        {
            SCOPED_TRACE(testing::Message() << name << " from " << start);
            std::vector<Signal> out;
            for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATECOMPRESSEDSAMPLE, ZIRK_CREATESTREAM})
            {
                ZIRK::Sound *sound = nullptr;
                const std::string path = std::string(ZIRK_TEST_DATA "/") + name;
                ASSERT_EQ(engine->createSound(path.c_str(), mode, nullptr, &sound), ZIRK_OK);
                ZIRK_SOUND_FORMAT format;
                EXPECT_EQ(sound->getFormat(nullptr, &format, nullptr, nullptr), ZIRK_OK);
                EXPECT_EQ(format,
                          mode == ZIRK_CREATECOMPRESSEDSAMPLE ? ZIRK_SOUND_FORMAT_BITSTREAM : ZIRK_SOUND_FORMAT_PCM16);
                ZIRK::Channel *channel = engine.playPaused(sound);
                EXPECT_EQ(channel->setFrequency(48000), ZIRK_OK); // sample for sample
                EXPECT_EQ(channel->setPosition(start, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
                EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
                out.push_back(engine.renderBlocks(6));
                EXPECT_EQ(sound->release(), ZIRK_OK);
            }
            for (const Signal &other : out)
            {
                EXPECT_LT(difference(out[0].left(), other.left()), 1e-6f);
                EXPECT_LT(difference(out[0].right(), other.right()), 1e-6f);
            }
            EXPECT_GT(peak(out[0].left()), 0.1f);
        }
}
