// A stream or compressed sample plays the same sound as a plain sample, and the host makes the same calls on both. They
// must sound the same and have the same positions.
#include "bank_writer/sample_bank.h"
#include "codec/mpeg_files.h"
#include "sound/soundi.h"
#include "support/flac_file.h"
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "support/ogg_file.h"
#include "support/stress.h"
#include "support/wait_until.h"
#include "support/wav_file.h"

#include <gtest/gtest.h>

#include <random>
#include <span>

namespace
{
struct Twin
{
    // Opens a file in memory and plays its first sound.
    Twin(const std::string &file, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO info = {}, ZIRK_INITFLAGS flags = 0)
        : engine{{.flags = ZIRK_INIT_STREAM_FROM_UPDATE | flags}}
    {
        info.cbsize = sizeof info;
        info.length = unsigned(file.size());
        EXPECT_EQ(engine->createSound(file.data(), mode | ZIRK_OPENMEMORY, &info, &sound), ZIRK_OK);
        waitForBackground();
        played = sound;
        int numSubSounds = 0;
        sound->getNumSubSounds(&numSubSounds);
        if (numSubSounds)
        {
            EXPECT_EQ(sound->getSubSound(0, &played), ZIRK_OK);
        }
        channel = engine.play(played);
    }
    ZIRK_RESULT playAgain(bool paused, unsigned loopStart, unsigned loopEnd)
    {
        channel->stop();
        // Otherwise a stream keeps the mode that its channel had.
        played->setMode(loopEnd % 2 ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF);
        loopStart = loopStart < loopEnd ? loopStart : 0; // a loop of one frame is refused
        played->setLoopPoints(loopStart, ZIRK_TIMEUNIT_PCM, loopEnd, ZIRK_TIMEUNIT_PCM);
        played->setLoopCount(int(loopStart % 4) - 1);
        return engine->playSound(played, nullptr, paused, &channel);
    }
    ~Twin() { EXPECT_EQ(sound->release(), ZIRK_OK); }

    void waitForBackground() const
    {
        SoundI *implementation = nullptr;
        EXPECT_EQ(SoundI::validate(sound, &implementation, nullptr), ZIRK_OK);
        EXPECT_TRUE(waitUntil([&] { return !implementation->mBusyCount; }));
    }
    bool isPlaying() const
    {
        bool playing = false;
        channel->isPlaying(&playing);
        return playing;
    }
    int position() const
    {
        unsigned samples = 0;
        channel->getPosition(&samples, ZIRK_TIMEUNIT_PCM);
        return int(samples);
    }
    int loopCount() const
    {
        int count = 0;
        channel->getLoopCount(&count);
        return count;
    }

    OfflineEngine engine;
    ZIRK::Sound *sound = nullptr;
    ZIRK::Sound *played = nullptr; // `sound`, or its first subsound
    ZIRK::Channel *channel = nullptr;
};

// A call of the host, with random numbers below the sound's length.
struct HostCall
{
    const char *name;
    ZIRK_RESULT (*make)(Twin &twin, unsigned a, unsigned b);
};
constexpr HostCall kHostCalls[] = {
    {"waits", [](Twin &, unsigned, unsigned) { return ZIRK_OK; }},
    {"position", [](Twin &t, unsigned a, unsigned) { return t.channel->setPosition(a, ZIRK_TIMEUNIT_PCM); }},
    {"loop count", [](Twin &t, unsigned a, unsigned) { return t.channel->setLoopCount(int(a % 4) - 1); }},
    {"loop points", [](Twin &t, unsigned a, unsigned b)
     { return t.channel->setLoopPoints(std::min(a, b), ZIRK_TIMEUNIT_PCM, std::max(a, b), ZIRK_TIMEUNIT_PCM); }},
    {"mode",
     [](Twin &t, unsigned a, unsigned) { return t.channel->setMode(a % 2 ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF); }},
    {"frequency", [](Twin &t, unsigned a, unsigned) { return t.channel->setFrequency(float(8000 + a * 97 % 80000)); }},
    {"volume", [](Twin &t, unsigned a, unsigned) { return t.channel->setVolume(float(a % 2)); }},
    {"pauses", [](Twin &t, unsigned, unsigned) { return t.channel->setPaused(true); }},
    {"plays again", [](Twin &t, unsigned a, unsigned b) { return t.playAgain(a % 2, std::min(a, b), std::max(a, b)); }},
    {"resumes", [](Twin &t, unsigned, unsigned) { return t.channel->setPaused(false); }},
};
constexpr const HostCall &kSeek = kHostCalls[1];
constexpr std::span<const HostCall> kLoopCalls{&kHostCalls[2], 3};

class Twins
{
public:
    explicit Twins(int seed) : mRandom{unsigned(seed)} {}

    unsigned randomBelow(unsigned end) { return mRandom() % end; }

    // The host makes a call every few blocks, until the sound has ended.
    void callAtRandom(Twin &twin, Twin &sample, unsigned length)
    {
        std::string history;
        while (twin.isPlaying() && sample.isPlaying() && history.size() < 800 && !testing::Test::HasFailure())
        {
            const HostCall &call = kHostCalls[randomBelow(std::size(kHostCalls))];
            const unsigned a = randomBelow(length), b = randomBelow(length);
            history += std::string(call.name) + " " + std::to_string(a) + " " + std::to_string(b) + ", ";
            SCOPED_TRACE(history);
            ASSERT_EQ(call.make(twin, a, b), call.make(sample, a, b));
            if (&call == &kSeek) // also while a stream still seeks
            {
                EXPECT_EQ(twin.position(), sample.position());
            }
            if (&call == &kSeek && randomBelow(2)) // sets another loop while a stream still seeks
            {
                const HostCall &next = kLoopCalls[randomBelow(std::size(kLoopCalls))];
                const unsigned c = randomBelow(length), d = randomBelow(length);
                history +=
                    std::string("immediately ") + next.name + " " + std::to_string(c) + " " + std::to_string(d) + ", ";
                SCOPED_TRACE(history);
                ASSERT_EQ(next.make(twin, c, d), next.make(sample, c, d));
            }
            twin.waitForBackground();
            const int blocks = 1 + int(randomBelow(6));
            const Signal heard = twin.engine.renderBlocks(blocks), expected = sample.engine.renderBlocks(blocks);
            EXPECT_LT(difference(heard.samples, expected.samples), 1e-5f);
            if (twin.isPlaying())
            {
                EXPECT_EQ(twin.position(), sample.position());
                EXPECT_EQ(twin.loopCount(), sample.loopCount());
            }
        }
    }

private:
    std::mt19937 mRandom;
};
} // namespace

TEST(Twins, AStreamSoundsLikeASampleWhateverTheHostDoes)
{
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(100))
    {
        SCOPED_TRACE(seed);
        Twins twins(seed);
        // Short sounds are in memory as a whole.
        const unsigned length = 300 + twins.randomBelow(twins.randomBelow(2) ? 2000 : 60000);
        const Samples frames = count(int(length));
        const std::string file(reinterpret_cast<const char *>(frames.data()), frames.size() * sizeof(float));
        ZIRK_CREATESOUNDEXINFO info = {};
        info.numchannels = 1;
        info.defaultfrequency = 48000;
        info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
        const ZIRK_MODE mode = ZIRK_OPENRAW | (twins.randomBelow(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF);
        ZIRK_CREATESOUNDEXINFO streamInfo = info;
        streamInfo.decodebuffersize = 1600 + twins.randomBelow(5000);
        Twin stream(file, mode | ZIRK_CREATESTREAM | (twins.randomBelow(2) ? ZIRK_NONBLOCKING : 0), streamInfo);
        Twin sample(file, mode, info);
        twins.callAtRandom(stream, sample, length);
    }
}

TEST(Twins, AStreamOfEachFormatSoundsLikeASampleWhateverTheHostDoes)
{
    const std::string mpeg = lame("-b 128");
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(30))
    {
        SCOPED_TRACE(seed);
        Twins twins(seed);
        unsigned length = 300 + twins.randomBelow(twins.randomBelow(2) ? 2000 : 60000);
        std::vector<int32_t> frames;
        Samples samples;
        for (unsigned i = 0; i < length; ++i)
        {
            frames.push_back(int32_t(twins.randomBelow(20000)) - 10000);
            samples.push_back(float(frames.back()) / 32768);
        }
        const std::string files[] = {makeWav(mono(samples), 48000), makeFlac(frames, {.channels = 1, .rate = 48000}),
                                     makeOgg(mono(samples), 48000), mpeg};
        const std::string &file = files[seed % 4];
        const ZIRK_MODE mode = twins.randomBelow(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF;
        Twin stream(file, mode | ZIRK_CREATESTREAM | (twins.randomBelow(2) ? ZIRK_NONBLOCKING : 0));
        Twin sample(file, mode | ZIRK_CREATESAMPLE);
        EXPECT_EQ(sample.sound->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        twins.callAtRandom(stream, sample, length);
    }
}

TEST(Twins, ACompressedSampleSoundsLikeAPlainOneWhateverTheHostDoes)
{
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(100))
    {
        SCOPED_TRACE(seed);
        Twins twins(seed);
        const unsigned length = 300 + twins.randomBelow(4000);
        Samples noise;
        for (unsigned i = 0; i < length; ++i)
            noise.push_back(float(twins.randomBelow(2000)) / 2000);
        SampleBank bank{seed % 2 ? SampleBank::VORBIS : SampleBank::ZADPCM};
        bank.sounds = {seed % 2 ? vorbisBankSound(mono(noise), 48000, 0.5f) : zadpcmBankSound(mono(noise), 48000)};
        const std::string file = bank.bytes();
        const ZIRK_MODE mode = twins.randomBelow(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF;
        Twin compressed(file, mode | ZIRK_CREATECOMPRESSEDSAMPLE, {}, ZIRK_INIT_VOL0_VIRTUAL);
        Twin sample(file, mode | ZIRK_CREATESAMPLE, {}, ZIRK_INIT_VOL0_VIRTUAL);
        twins.callAtRandom(compressed, sample, length);
    }
}
