// Tests what a host does with sounds: it creates them from any source, changes them, reads their data and releases
// them.
#include "sound/sound_rig.h"
#include "sound/stream.h"
#include "support/flac_file.h"
#include "support/log_capture.h"
#include "support/wait_until.h"
#include "support/wav_file.h"

#include <cstring>
#include <numeric>
#include <sys/mman.h>
#include <thread>

// --- Creating sounds

TEST_F(SoundTest, ReadsNameLengthAndFormatFromAFile)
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
    for (const auto &[unit, expectedLength] : lengths)
    {
        unsigned length = 0;
        EXPECT_EQ(sound->getLength(&length, unit), ZIRK_OK);
        EXPECT_EQ(length, expectedLength) << unit;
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

TEST_F(SoundTest, AnInvalidSoundIsRefusedWithTheMatchingError)
{
    LogCapture quiet;
    const std::string wav = makeWav(mono(ramp(100)), 48000);
    const TemporaryFile textFile("no sound.wav", "This is no sound at all, whatever its name says.");
    auto rawWithoutRate = makeSoundInfo(100), wavInfo = makeSoundInfo(wav.size()), withoutLength = makeSoundInfo();
    rawWithoutRate.format = ZIRK_SOUND_FORMAT_PCM16;
    rawWithoutRate.numchannels = 1; // but no defaultfrequency
    auto rawWithoutLength = rawWithoutRate;
    rawWithoutLength.defaultfrequency = 48000;
    rawWithoutLength.length = 0;
    auto raw8Bit = makeSoundInfo(100); // the engine must convert 8-bit samples, so they can't stay in the host's memory
    raw8Bit.format = ZIRK_SOUND_FORMAT_PCM8;
    raw8Bit.numchannels = 1;
    raw8Bit.defaultfrequency = 48000;
    // Returns wavInfo with another cbsize. All sizes in this test are invalid.
    const auto withInfoSize = [&](int size)
    {
        auto changed = wavInfo;
        changed.cbsize = size;
        return changed;
    };
    auto oddInfo = withInfoSize(226), smallInfo = withInfoSize(2), largeInfo = withInfoSize(228),
         encryptedInfo = wavInfo;
    encryptedInfo.encryptionkey = "key";
    struct Case
    {
        const char *name;
        ZIRK_MODE mode;
        ZIRK_CREATESOUNDEXINFO *info;
        ZIRK_RESULT expectedResult;
    };
    for (const Case &c :
         {Case{"/nowhere/at/all.wav", 0, nullptr, ZIRK_ERR_FILE_MISSING},
          Case{textFile.path.c_str(), 0, nullptr, ZIRK_ERR_FORMAT}, Case{nullptr, 0, nullptr, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY, nullptr, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY, &withoutLength, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY, &oddInfo, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY, &smallInfo, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY, &largeInfo, ZIRK_ERR_BAD_ARGUMENT},
          Case{wav.data(), ZIRK_OPENMEMORY_POINT, &encryptedInfo, ZIRK_ERR_POINT_NEEDS_PCM},
          Case{wav.data(), ZIRK_OPENMEMORY_POINT | ZIRK_OPENRAW, &raw8Bit, ZIRK_ERR_POINT_NEEDS_PCM},
          Case{nullptr, ZIRK_OPENUSER, nullptr, ZIRK_ERR_BAD_ARGUMENT},
          Case{nullptr, ZIRK_OPENUSER, &rawWithoutRate, ZIRK_ERR_BAD_ARGUMENT},
          Case{nullptr, ZIRK_OPENUSER, &rawWithoutLength, ZIRK_ERR_BAD_ARGUMENT}})
    {
        ZIRK::Sound *sound = reinterpret_cast<ZIRK::Sound *>(this); // any value that is not null
        EXPECT_EQ(engine->createSound(c.name, c.mode, c.info, &sound), c.expectedResult)
            << (c.name ? c.name : "null") << c.mode;
    }
}

TEST_F(SoundTest, TakesItsNameFromATitleTag)
{
    // Returns an ID3v2.3 tag with a title, followed by a WAV file. The first byte of `text` states the encoding of the
    // title, and the other bytes are the title.
    const auto makeFileWithTitle = [](const std::string &text)
    {
        const int tagBytes = 10 + int(text.size());
        return std::string("ID3\3\0\0\0\0\0", 9) + char(tagBytes) + "TIT2" + std::string(3, '\0') + char(text.size()) +
               std::string(2, '\0') + text + makeWav(mono(ramp(100)), 48000);
    };
    const std::pair<std::string, const char *> cases[] = {
        {std::string("\0Caf\xe9", 5), "Caf\u00e9"},
        {std::string("\0Caf\xc3\xa9", 6), "Caf\u00e9"},                                       // not really Latin-1
        {std::string("\1\xff\xfe\x20\x26\x61\x00\x3d\xd8\x00\xde", 11), "\u2620a\U0001F600"}, // UTF-16
        {"\3\u2620", "\u2620"},
        {std::string("\0", 1), ""}};
    for (const auto &[text, expectedName] : cases)
    {
        char name[32];
        ZIRK::Sound *sound = fromMemory(makeFileWithTitle(text), ZIRK_DEFAULT);
        EXPECT_EQ(sound->getName(name, sizeof(name)), ZIRK_OK);
        EXPECT_STREQ(name, expectedName);
        int tagCount = 0, changedTagCount = 0;
        EXPECT_EQ(sound->getNumTags(&tagCount, &changedTagCount), ZIRK_OK);
        EXPECT_EQ(tagCount, 1);
        EXPECT_EQ(changedTagCount, 1) << "the host has not read it";
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// An ID3v1 tag, which is at the end of a file, only contains the first 30 letters of a title.
TEST_F(SoundTest, PrefersTheTitleOfItsFormatToAnID3v1Tag)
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

// A codec plugin for sounds whose samples are 0, 1, 2 and so on.
namespace counter
{
ZIRK_CODEC_WAVEFORMAT format;
unsigned samplesAvailable, position; // the sound's real length, and the next sample to read

// Registers the codec. `statedLength` is the length that the codec states, and `availableLength` is the number of
// samples that the codec can really read.
void registerCounterCodec(OfflineEngine &engine, unsigned statedLength, unsigned availableLength, bool canSeek = false)
{
    format = {.format = ZIRK_SOUND_FORMAT_PCM16, .channels = 1, .frequency = 48000, .lengthpcm = statedLength};
    samplesAvailable = availableLength;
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
    codec.read = [](ZIRK_CODEC_STATE *, void *buffer, unsigned wantedSamples, unsigned *readSamples)
    {
        for (*readSamples = 0; *readSamples < wantedSamples && position < samplesAvailable; ++*readSamples)
            static_cast<int16_t *>(buffer)[*readSamples] = int16_t(position++);
        return *readSamples < wantedSamples ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
    };
    if (canSeek)
    {
        codec.timeunits = ZIRK_TIMEUNIT_PCM;
        codec.setposition = [](ZIRK_CODEC_STATE *, int, unsigned newPosition, ZIRK_TIMEUNIT)
        {
            position = newPosition;
            return ZIRK_OK;
        };
    }
    unsigned handle = 0;
    ASSERT_EQ(engine->registerCodec(&codec, &handle, 0), ZIRK_OK);
}
} // namespace counter

// This codec has no callback for seeks. So the engine can only read the sound once, from start to end.
TEST_F(SoundTest, ACodecNeedsOnlyOpenAndRead)
{
    counter::registerCounterCodec(engine, 30000, 30000);
    counter::format.loopstart = 100; // no end is set: the loop ends with the last sample
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM, ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL})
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

// While the stream loops, the engine doesn't know its length. Without the loop, the ring buffer contains the whole
// stream.
TEST_F(SoundTest, SeeksAfterTheLengthOfAStreamBecameKnown)
{
    counter::registerCounterCodec(engine, UINT32_MAX, 15000, true);
    counter::format.mode = ZIRK_LOOP_NORMAL;
    counter::format.loopend = 5000;
    ZIRK::Sound *sound = fromMemory("1234", ZIRK_CREATESTREAM);
    ZIRK::Channel *channel = engine.playPaused(sound);
    EXPECT_EQ(channel->setMode(ZIRK_LOOP_OFF), ZIRK_OK);
    EXPECT_EQ(channel->setPosition(14000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    EXPECT_NEAR(engine.renderBlocks(1).left()[500], 14500 / 32768.0 * std::sqrt(0.5), 1e-5);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// Some files contain less data than they state. The rest of the sample is silent. A loop over the whole sample must end
// where the data ends.
TEST_F(SoundTest, LoopsOnlyTheDataThatTheCodecHas)
{
    counter::registerCounterCodec(engine, 30000, 29000);
    for (const unsigned loopStart : {0u, 100u, 29500u})
    {
        counter::format.loopstart = loopStart;
        ZIRK::Sound *sound = fromMemory("1234", ZIRK_CREATESAMPLE);
        unsigned length = 0, start = 0, end = 0;
        EXPECT_EQ(sound->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(sound->getLoopPoints(&start, ZIRK_TIMEUNIT_PCM, &end, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(length, 30000u);
        EXPECT_EQ(start, loopStart);
        EXPECT_EQ(end, loopStart ? length - 1 : 28999);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

TEST_F(SoundTest, PasswordsAreNotLogged)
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

// With ZIRK_OPENMEMORY_POINT, the mixer plays the bytes in the host's memory. If the mixer wrote to this memory, or
// read the pages before and after it, the test would crash.
TEST_F(SoundTest, PlaysTheHostsMemoryInPlace)
{
    const Samples samples = ramp(2026); // header and data fill one page
    const std::string wav = makeWav(mono(samples), 48000);
    ASSERT_EQ(wav.size(), 4096u);
    char *pages = static_cast<char *>(mmap(nullptr, 3 * 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    char *const middlePage = pages + 4096;
    mprotect(middlePage, 4096, PROT_READ | PROT_WRITE);
    memcpy(middlePage, wav.data(), wav.size());
    mprotect(middlePage, 4096, PROT_READ);
    for (const ZIRK_MODE loop : {ZIRK_LOOP_OFF, ZIRK_LOOP_NORMAL, ZIRK_LOOP_BIDIRECTIONAL})
    {
        ZIRK::Sound *sound = nullptr;
        auto exinfo = makeSoundInfo(wav.size());
        ASSERT_EQ(engine->createSound(middlePage, ZIRK_OPENMEMORY_POINT | loop, &exinfo, &sound), ZIRK_OK);
        ZIRK::Channel *channel = engine.playPaused(sound);
        EXPECT_EQ(channel->setFrequency(47000), ZIRK_OK); // so that the resampler also reads neighbouring samples
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        engine.renderBlocks(12);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
    munmap(pages, 3 * 4096);
}

TEST_F(SoundTest, PlaysSamplesFromTheHostsReadCallback)
{
    static int position;
    auto exinfo = makeSoundInfo(2000 * 2);
    exinfo.numchannels = 1;
    exinfo.defaultfrequency = 48000;
    exinfo.format = ZIRK_SOUND_FORMAT_PCM16;
    exinfo.pcmreadcallback = [](ZIRK_SOUND *, void *data, unsigned length)
    {
        for (unsigned i = 0; i < length / 2; ++i)
            static_cast<int16_t *>(data)[i] = int16_t(position++);
        return ZIRK_OK;
    };
    exinfo.pcmsetposcallback = [](ZIRK_SOUND *, int, unsigned newPosition, ZIRK_TIMEUNIT)
    {
        position = int(newPosition);
        return ZIRK_OK;
    };
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
    {
        position = -1000;
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound(nullptr, ZIRK_OPENUSER | ZIRK_LOOP_OFF | mode, &exinfo, &sound), ZIRK_OK);
        engine.play(sound);
        const Signal out = engine.renderBlocks(4);
        EXPECT_EQ(out.left(2000, 2048), silence(48)) << mode;
        const float gain = out.left()[1000] / (1000 / 32768.0f);
        Samples expected = ramp(2000);
        for (float &sample : expected)
            sample *= gain;
        EXPECT_LT(difference(out.left(100, 2000), Samples(expected.begin() + 100, expected.end())), 1e-6f) << mode;
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// --- Streams

// A stream must sound like a sample of the same file, for each loop and start position.
TEST_F(SoundTest, AStreamPlaysLikeASample)
{
    const TemporaryFile file("stream.wav", makeWav(stereo(ramp(30000), ramp(30000, -20000)), 48000));
    struct Case
    {
        const char *name;
        ZIRK_MODE loop;
        unsigned loopStart, loopEnd;
        int loopCount;
        unsigned startPosition;
        unsigned decodeBufferFrames;
    };
    for (const Case &c : {Case{"to the end", ZIRK_LOOP_OFF, 0, 0, -1, 0, 4000},
                          Case{"from the middle", ZIRK_LOOP_OFF, 0, 0, -1, 12345, 4000},
                          Case{"the whole sound looped", ZIRK_LOOP_NORMAL, 0, 0, -1, 0, 4000},
                          Case{"a part looped", ZIRK_LOOP_NORMAL, 5000, 9999, -1, 0, 3000},
                          Case{"a part repeated twice", ZIRK_LOOP_NORMAL, 5000, 9999, 2, 0, 3000},
                          Case{"all of it in the ring buffer", ZIRK_LOOP_NORMAL, 5000, 9999, 2, 0, 40000}})
    {
        SCOPED_TRACE(c.name);
        Signal out[2];
        for (const bool isStream : {false, true})
        {
            auto exinfo = makeSoundInfo();
            exinfo.decodebuffersize = c.decodeBufferFrames;
            ZIRK::Sound *sound = nullptr;
            ASSERT_EQ(engine->createSound(file.path.c_str(),
                                          c.loop | (isStream ? ZIRK_CREATESTREAM : ZIRK_CREATESAMPLE), &exinfo, &sound),
                      ZIRK_OK);
            EXPECT_EQ(c.loopEnd ? sound->setLoopPoints(c.loopStart, ZIRK_TIMEUNIT_PCM, c.loopEnd, ZIRK_TIMEUNIT_PCM)
                                : ZIRK_OK,
                      ZIRK_OK);
            EXPECT_EQ(sound->setLoopCount(c.loopCount), ZIRK_OK);
            ZIRK::Channel *channel = engine.playPaused(sound);
            EXPECT_EQ(c.startPosition ? channel->setPosition(c.startPosition, ZIRK_TIMEUNIT_PCM) : ZIRK_OK, ZIRK_OK);
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
            out[isStream] = engine.renderBlocks(100);
            EXPECT_EQ(sound->release(), ZIRK_OK);
        }
        EXPECT_EQ(difference(out[0].left(), out[1].left()), 0);
        EXPECT_EQ(difference(out[0].right(), out[1].right()), 0);
        EXPECT_GT(peak(out[0].left()), 0.1f);
    }
}

// Some FLAC files don't contain their length: an encoder that writes into a pipe can't go back to the header and store
// the length there.
TEST_F(SoundTest, LoopsAStreamOfUnknownLength)
{
    std::vector<int32_t> samples(30000);
    std::iota(samples.begin(), samples.end(), 1);
    const std::string file = makeFlac(samples, {.channels = 1, .rate = 48000, .knowsLength = false});
    ZIRK::Sound *sound = fromMemory(file, ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL);
    sound->setLoopCount(2);
    for (int play = 0; play < 2; ++play)
    {
        engine.play(sound);
        const Samples out = engine.renderBlocks(200).left();
        for (size_t i = 0; i < out.size(); ++i)
            ASSERT_NEAR(out[i], i < 90000 ? float(samples[i % 30000]) / 32768 * 0.7071f : 0, 1e-5f) << play << ' ' << i;
    }
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST(StreamThread, RefillsStreamsFastEnoughForDoubleSpeed)
{
    EngineSetup setup;
    setup.flags = ZIRK_INIT_NORMAL;
    OfflineEngine engine(setup);
    const TemporaryFile file("thread.wav", makeWav(mono(Samples(480000, 0.5f)), 48000));
    std::vector<ZIRK::Sound *> sounds(8);
    for (ZIRK::Sound *&sound : sounds)
    {
        ASSERT_EQ(engine->createSound(file.path.c_str(), ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL, nullptr, &sound),
                  ZIRK_OK);
        engine.play(sound);
    }
    engine.renderBlocks(2);
    for (int i = 0; i < 100; ++i) // one second at double speed
    {
        const Samples block = engine.renderBlocks(1).left();
        ASSERT_LT(difference(block, constant(block[0], int(block.size()))), 1e-6f) << "block " << i;
        ASSERT_GT(block[0], 0.5f);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    for (ZIRK::Sound *sound : sounds)
        EXPECT_EQ(sound->release(), ZIRK_OK);
}

// The host releases a stream while the engine is in the stream's read callback. An example is the voice chat of a
// player who leaves the game.
TEST(StreamThread, TheReadCallbackMayUseTheSoundUntilItsReleaseReturns)
{
    struct CallbackState
    {
        std::atomic<bool> isReading = false;
        std::atomic<int> refusedCalls = 0;
    };
    static CallbackState callbackState;
    OfflineEngine engine({.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    for (const ZIRK_MODE mode : {ZIRK_DEFAULT, ZIRK_NONBLOCKING})
    {
        auto exinfo = makeSoundInfo(48000 * sizeof(float));
        exinfo.numchannels = 1;
        exinfo.defaultfrequency = 48000;
        exinfo.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
        exinfo.decodebuffersize = 1024;
        exinfo.pcmreadcallback = [](ZIRK_SOUND *sound, void *, unsigned int)
        {
            callbackState.isReading = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            void *userdata = nullptr;
            callbackState.refusedCalls += sound->getUserData(&userdata) != ZIRK_OK;
            return ZIRK_OK;
        };
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(
            engine->createSound(nullptr, ZIRK_OPENUSER | ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL | mode, &exinfo, &sound),
            ZIRK_OK);
        EXPECT_TRUE(waitUntil([&] { return engine->playSound(sound, nullptr, false, nullptr) == ZIRK_OK; }));
        callbackState.isReading = false;
        EXPECT_TRUE(waitUntil(
            [&]
            {
                engine.renderBlocks(1);
                return bool(callbackState.isReading);
            }));
        EXPECT_EQ(sound->release(), ZIRK_OK);
        EXPECT_EQ(callbackState.refusedCalls, 0) << mode;
    }
}

// --- Data, loops and sync points

// Sounds that the engine creates for itself, such as the ring buffer of a stream, are not valid handles. Otherwise, a
// host that releases a sound twice could release an internal sound that has got the same address in the meantime.
TEST_F(SoundTest, AnInternalSoundIsNoValidHandle)
{
    const std::string wav = makeWav(mono(ramp(30000)), 48000);
    ZIRK::Sound *const music = fromMemory(wav, ZIRK_CREATESTREAM);
    SoundI *implementation = nullptr, *ring = nullptr;
    ASSERT_EQ(SoundI::validate(music, &implementation, nullptr), ZIRK_OK);
    EXPECT_EQ(SoundI::validate(static_cast<Stream *>(implementation)->mRing, &ring, nullptr), ZIRK_ERR_BAD_HANDLE);
    EXPECT_EQ(music->release(), ZIRK_OK);
}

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

TEST_F(SoundTest, ReadDataStartsAtAnySample)
{
    const TemporaryFile file("data.wav", makeWav(mono(ramp(5000)), 48000));
    for (const ZIRK_MODE mode : {ZIRK_OPENONLY, ZIRK_OPENONLY | ZIRK_CREATESTREAM})
    {
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound(file.path.c_str(), mode, nullptr, &sound), ZIRK_OK);
        ASSERT_EQ(sound->seekData(4000), ZIRK_OK);
        int16_t data[2000];
        unsigned bytesRead = 0;
        EXPECT_EQ(sound->readData(data, 7, &bytesRead), ZIRK_OK);
        EXPECT_EQ(bytesRead, 6u) << "whole samples";
        EXPECT_EQ(data[2], 4002);
        EXPECT_EQ(sound->readData(data, sizeof(data), &bytesRead), ZIRK_ERR_FILE_EOF);
        EXPECT_EQ(bytesRead, 997u * 2);
        EXPECT_EQ(data[996], 4999);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// A host may call readData on a stream before it plays the stream. The stream must still play from its start, also with
// ZIRK_OPENONLY, which does not fill the ring buffer.
TEST_F(SoundTest, PlaysFromItsStartAfterReadData)
{
    const Samples samples = ramp(30000);
    const std::string wav = makeWav(stereo(samples, samples), 48000);
    for (const ZIRK_MODE mode : {ZIRK_CREATESTREAM, ZIRK_CREATESTREAM | ZIRK_OPENONLY})
        for (const unsigned ringFrames : {4000u, 40000u})
            for (const bool readsBeforePlaying : {false, true})
            {
                SCOPED_TRACE(testing::Message()
                             << mode << " ring " << ringFrames << ", reads first: " << readsBeforePlaying);
                auto exinfo = makeSoundInfo();
                exinfo.decodebuffersize = ringFrames;
                ZIRK::Sound *sound = fromMemory(wav, mode | ZIRK_LOOP_OFF, exinfo);
                int16_t data[2000];
                if (readsBeforePlaying)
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

TEST_F(SoundTest, ReadDataReturnsCompressedDataUnchanged)
{
    const char *const path = ZIRK_TEST_DATA "/variable.mp3";
    std::ifstream stream(path, std::ios::binary);
    const std::string file{std::istreambuf_iterator<char>(stream), {}};
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound(path, ZIRK_CREATECOMPRESSEDSAMPLE | ZIRK_OPENONLY, nullptr, &sound), ZIRK_OK);
    unsigned dataBytes = 0;
    EXPECT_EQ(sound->getLength(&dataBytes, ZIRK_TIMEUNIT_RAWBYTES), ZIRK_OK);
    for (const unsigned position : {5000u, 0u, dataBytes - 100})
    {
        std::string data(100, '\0');
        EXPECT_EQ(sound->seekData(position), ZIRK_OK);
        EXPECT_EQ(sound->readData(data.data(), 100, nullptr), ZIRK_OK);
        EXPECT_EQ(data, file.substr(file.size() - dataBytes + position, 100)) << position;
    }
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_F(SoundTest, ALoopThatEndsAfterTheSoundIsCut)
{
    ZIRK::Sound *sound = fromMemory(makeWav(stereo(ramp(1000), ramp(1000)), 44100), ZIRK_DEFAULT);
    struct Case
    {
        unsigned start, end;
        ZIRK_TIMEUNIT unit;
        unsigned expectedStart, expectedEnd;
    };
    for (const Case &c : {Case{0, 0, ZIRK_TIMEUNIT_PCM, 0, 999}, Case{400, 2000, ZIRK_TIMEUNIT_PCMBYTES, 100, 500},
                          Case{1, 10, ZIRK_TIMEUNIT_MS, 44, 441}, Case{10, 5000, ZIRK_TIMEUNIT_PCM, 10, 999}})
    {
        unsigned start, end;
        EXPECT_EQ(sound->setLoopPoints(c.start, c.unit, c.end, c.unit), ZIRK_OK);
        EXPECT_EQ(sound->getLoopPoints(&start, ZIRK_TIMEUNIT_PCM, &end, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(start, c.expectedStart);
        EXPECT_EQ(end, c.expectedEnd);
    }
    EXPECT_EQ(sound->setLoopPoints(50, ZIRK_TIMEUNIT_PCM, 50, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(sound->setLoopPoints(7000, ZIRK_TIMEUNIT_PCM, 20, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(sound->setLoopPoints(0, ZIRK_TIMEUNIT_ROW, 0, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_FORMAT);
    EXPECT_EQ(sound->setLoopCount(-2), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_F(SoundTest, ListsSyncPointsByPosition)
{
    ZIRK::Sound *sound = fromMemory(makeWav(mono(ramp(1000)), 1000), ZIRK_DEFAULT);
    ZIRK_SYNCPOINT *latePoint, *earlyPoint, *point;
    EXPECT_EQ(sound->addSyncPoint(900, ZIRK_TIMEUNIT_MS, "late", &latePoint), ZIRK_OK);
    EXPECT_EQ(sound->addSyncPoint(200, ZIRK_TIMEUNIT_PCMBYTES, nullptr, &earlyPoint), ZIRK_OK);
    int count;
    EXPECT_EQ(sound->getNumSyncPoints(&count), ZIRK_OK);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(sound->getSyncPoint(0, &point), ZIRK_OK);
    EXPECT_EQ(point, earlyPoint);
    EXPECT_EQ(sound->getSyncPoint(2, &point), ZIRK_ERR_BAD_ARGUMENT);
    char name[3];
    unsigned offset;
    EXPECT_EQ(sound->getSyncPointInfo(latePoint, name, sizeof(name), &offset, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_STREQ(name, "la");
    EXPECT_EQ(offset, 900u);
    ZIRK::Sound *otherSound = fromMemory(makeWav(mono(ramp(10)), 1000), ZIRK_DEFAULT);
    EXPECT_EQ(otherSound->deleteSyncPoint(latePoint), ZIRK_ERR_FOREIGN_SYNCPOINT);
    EXPECT_EQ(sound->deleteSyncPoint(earlyPoint), ZIRK_OK);
    EXPECT_EQ(sound->deleteSyncPoint(earlyPoint), ZIRK_ERR_FOREIGN_SYNCPOINT);
    EXPECT_EQ(otherSound->release(), ZIRK_OK);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// An event releases its sounds when it ends. At that moment, a tool may still be reading the data of such a sound.
TEST_F(SoundTest, ReadDataDuringAReleaseWorksOrIsRefused)
{
    const std::string wav = makeWav(mono(ramp(5000)), 48000);
    for (int round = 0; round < 50; ++round)
    {
        // All are created before the first release, so that none gets the memory of a released sound.
        ZIRK::Sound *sounds[20];
        for (ZIRK::Sound *&sound : sounds)
            sound = fromMemory(wav, ZIRK_CREATESTREAM);
        std::atomic<ZIRK::Sound *> soundToRead = sounds[0];
        std::atomic<int> readCount = 0;
        std::thread toolThread(
            [&]
            {
                int16_t data[500];
                while (ZIRK::Sound *const sound = soundToRead)
                    readCount +=
                        sound->seekData(0) == ZIRK_OK && sound->readData(data, sizeof data, nullptr) == ZIRK_OK;
            });
        while (!readCount)
            std::this_thread::yield();
        for (ZIRK::Sound *sound : sounds)
        {
            soundToRead = sound;
            for (int spin = 0; spin < round * 200; ++spin) // so that each round releases at a later moment of the read
                asm volatile("");
            EXPECT_EQ(sound->release(), ZIRK_OK);
        }
        soundToRead = nullptr;
        toolThread.join();
    }
}

TEST_F(SoundTest, MayBeReleasedAfterTheSystemIsClosed)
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

// --- Compressed samples

TEST_F(SoundTest, SamplesCompressedSamplesAndStreamsSoundTheSame)
{
    for (const char *name : {"ima_mono.wav", "ima_stereo.wav", "variable.mp3", "layer2.mp2"})
        for (const unsigned start : {0u, 700u, 1200u})
        {
            SCOPED_TRACE(testing::Message() << name << " from " << start);
            std::vector<Signal> outputs;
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
                EXPECT_EQ(channel->setFrequency(48000), ZIRK_OK); // the mixer's rate, so that nothing is resampled
                EXPECT_EQ(channel->setPosition(start, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
                EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
                outputs.push_back(engine.renderBlocks(6));
                EXPECT_EQ(sound->release(), ZIRK_OK);
            }
            for (const Signal &output : outputs)
            {
                EXPECT_LT(difference(outputs[0].left(), output.left()), 1e-6f);
                EXPECT_LT(difference(outputs[0].right(), output.right()), 1e-6f);
            }
            EXPECT_GT(peak(outputs[0].left()), 0.1f);
        }
}
