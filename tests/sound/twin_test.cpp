// Two engines play the same sound: one engine plays a stream or a compressed sample, the other one a plain sample. The
// host makes the same calls on both engines. Then both must sound the same and have the same positions.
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
// One of the two engines, with the sound that it plays.
struct Twin
{
    // Opens a file with the content `fileBytes`, and plays the sound, or its first subsound if it has subsounds.
    Twin(const std::string &fileBytes, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO info = {}, ZIRK_INITFLAGS flags = 0)
        : engine{{.flags = ZIRK_INIT_STREAM_FROM_UPDATE | flags}}
    {
        info.cbsize = sizeof info;
        info.length = unsigned(fileBytes.size());
        EXPECT_EQ(engine->createSound(fileBytes.data(), mode | ZIRK_OPENMEMORY, &info, &sound), ZIRK_OK);
        waitForBackground();
        playedSound = sound;
        int numSubSounds = 0;
        sound->getNumSubSounds(&numSubSounds);
        if (numSubSounds)
        {
            EXPECT_EQ(sound->getSubSound(0, &playedSound), ZIRK_OK);
        }
        unsigned length = 0;
        playedSound->getLength(&length, ZIRK_TIMEUNIT_PCM);
        for (const unsigned offset : {0u, length / 3, length / 2, length - 1})
        {
            EXPECT_EQ(playedSound->addSyncPoint(offset, ZIRK_TIMEUNIT_PCM, nullptr, nullptr), ZIRK_OK);
        }
        channel = engine.play(playedSound);
        recordSyncPoints();
    }
    void recordSyncPoints()
    {
        channel->setUserData(this);
        channel->setCallback(
            [](ZIRK_CHANNELCONTROL *control, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE type,
               void *index, void *)
            {
                void *twin = nullptr;
                reinterpret_cast<ZIRK::Channel *>(control)->getUserData(&twin);
                if (type == ZIRK_CHANNELCONTROL_CALLBACK_SYNCPOINT)
                    static_cast<Twin *>(twin)->passedSyncPoints.push_back(int(intptr_t(index)));
                return ZIRK_OK;
            });
    }
    // Stops the channel and plays the sound again with another loop. The loop points are random numbers, which also
    // decide the loop mode and the loop count.
    ZIRK_RESULT playAgain(bool paused, unsigned loopStart, unsigned loopEnd)
    {
        channel->stop();
        // Without this call, a stream would keep the loop mode of its last channel, but a sample would not.
        playedSound->setMode(loopEnd % 2 ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF);
        loopStart = loopStart < loopEnd ? loopStart : 0; // a loop of one frame is refused
        playedSound->setLoopPoints(loopStart, ZIRK_TIMEUNIT_PCM, loopEnd, ZIRK_TIMEUNIT_PCM);
        playedSound->setLoopCount(int(loopStart % 4) - 1);
        const ZIRK_RESULT result = engine->playSound(playedSound, nullptr, paused, &channel);
        recordSyncPoints();
        return result;
    }
    ~Twin() { EXPECT_EQ(sound->release(), ZIRK_OK); }

    // Waits until the engine's background threads have finished their work on the sound, such as a seek.
    void waitForBackground() const
    {
        SoundI *implementation = nullptr;
        EXPECT_EQ(SoundI::validate(sound, &implementation, nullptr), ZIRK_OK);
        EXPECT_TRUE(waitUntil([&] { return !implementation->mBusyCount; }));
    }
    bool isPlaying() const
    {
        bool isPlayingNow = false;
        channel->isPlaying(&isPlayingNow);
        return isPlayingNow;
    }
    int position() const
    {
        unsigned position = 0;
        channel->getPosition(&position, ZIRK_TIMEUNIT_PCM);
        return int(position);
    }
    int loopCount() const
    {
        int count = 0;
        channel->getLoopCount(&count);
        return count;
    }

    OfflineEngine engine;
    ZIRK::Sound *sound = nullptr;
    ZIRK::Sound *playedSound = nullptr; // `sound`, or its first subsound
    ZIRK::Channel *channel = nullptr;
    std::vector<int> passedSyncPoints; // their indexes, in the order in which they were reported
};

// A call that the host makes on both twins. `a` and `b` are random numbers below the sound's length.
struct HostCall
{
    const char *name;
    ZIRK_RESULT (*makeCall)(Twin &twin, unsigned a, unsigned b);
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

// Makes random calls, which depend only on the seed.
class RandomHost
{
public:
    explicit RandomHost(int seed) : mRandom{unsigned(seed)} {}

    unsigned randomBelow(unsigned end) { return mRandom() % end; }

    // Makes the same call on both twins every few blocks, until the sound has ended, and compares what they play.
    void makeSameCallsOnBoth(Twin &twin, Twin &sample, unsigned length)
    {
        std::string callHistory;
        while (twin.isPlaying() && sample.isPlaying() && callHistory.size() < 800 && !testing::Test::HasFailure())
        {
            const HostCall &call = kHostCalls[randomBelow(std::size(kHostCalls))];
            const unsigned a = randomBelow(length), b = randomBelow(length);
            callHistory += std::string(call.name) + " " + std::to_string(a) + " " + std::to_string(b) + ", ";
            SCOPED_TRACE(callHistory);
            ASSERT_EQ(call.makeCall(twin, a, b), call.makeCall(sample, a, b));
            if (&call == &kSeek) // the position must be right even while a stream still seeks
            {
                EXPECT_EQ(twin.position(), sample.position());
            }
            if (&call == &kSeek && randomBelow(2)) // sets another loop while a stream still seeks
            {
                const HostCall &loopCall = kLoopCalls[randomBelow(std::size(kLoopCalls))];
                const unsigned c = randomBelow(length), d = randomBelow(length);
                callHistory += std::string("immediately ") + loopCall.name + " " + std::to_string(c) + " " +
                               std::to_string(d) + ", ";
                SCOPED_TRACE(callHistory);
                ASSERT_EQ(loopCall.makeCall(twin, c, d), loopCall.makeCall(sample, c, d));
            }
            twin.waitForBackground();
            const int blocks = 1 + int(randomBelow(6));
            const Signal twinOutput = twin.engine.renderBlocks(blocks),
                         sampleOutput = sample.engine.renderBlocks(blocks);
            EXPECT_LT(difference(twinOutput.samples, sampleOutput.samples), 1e-5f);
            if (twin.isPlaying())
            {
                EXPECT_EQ(twin.position(), sample.position());
                EXPECT_EQ(twin.loopCount(), sample.loopCount());
            }
            EXPECT_EQ(twin.passedSyncPoints, sample.passedSyncPoints);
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
        RandomHost host(seed);
        // Half of the sounds are short, so that the ring buffer of a stream may contain the whole sound.
        const unsigned length = 300 + host.randomBelow(host.randomBelow(2) ? 2000 : 60000);
        const Samples frames = count(int(length));
        const std::string file(reinterpret_cast<const char *>(frames.data()), frames.size() * sizeof(float));
        ZIRK_CREATESOUNDEXINFO info = {};
        info.numchannels = 1;
        info.defaultfrequency = 48000;
        info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
        const ZIRK_MODE mode = ZIRK_OPENRAW | (host.randomBelow(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF);
        ZIRK_CREATESOUNDEXINFO streamInfo = info;
        streamInfo.decodebuffersize = 1600 + host.randomBelow(5000);
        Twin stream(file, mode | ZIRK_CREATESTREAM | (host.randomBelow(2) ? ZIRK_NONBLOCKING : 0), streamInfo);
        Twin sample(file, mode, info);
        host.makeSameCallsOnBoth(stream, sample, length);
    }
}

TEST(Twins, AStreamOfEachFormatSoundsLikeASampleWhateverTheHostDoes)
{
    const std::string mpeg = lame("-b 128");
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(30))
    {
        SCOPED_TRACE(seed);
        RandomHost host(seed);
        unsigned length = 300 + host.randomBelow(host.randomBelow(2) ? 2000 : 60000);
        std::vector<int32_t> frames;
        Samples samples;
        for (unsigned i = 0; i < length; ++i)
        {
            frames.push_back(int32_t(host.randomBelow(20000)) - 10000);
            samples.push_back(float(frames.back()) / 32768);
        }
        const std::string files[] = {makeWav(mono(samples), 48000), makeFlac(frames, {.channels = 1, .rate = 48000}),
                                     makeOgg(mono(samples), 48000), mpeg};
        const std::string &file = files[seed % 4];
        const ZIRK_MODE mode = host.randomBelow(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF;
        Twin stream(file, mode | ZIRK_CREATESTREAM | (host.randomBelow(2) ? ZIRK_NONBLOCKING : 0));
        Twin sample(file, mode | ZIRK_CREATESAMPLE);
        EXPECT_EQ(sample.sound->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        host.makeSameCallsOnBoth(stream, sample, length);
    }
}

TEST(Twins, ACompressedSampleSoundsLikeAPlainOneWhateverTheHostDoes)
{
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(100))
    {
        SCOPED_TRACE(seed);
        RandomHost host(seed);
        const unsigned length = 300 + host.randomBelow(4000);
        Samples noise;
        for (unsigned i = 0; i < length; ++i)
            noise.push_back(float(host.randomBelow(2000)) / 2000);
        SampleBank bank{seed % 2 ? SampleBank::VORBIS : SampleBank::ZADPCM};
        bank.sounds = {seed % 2 ? vorbisBankSound(mono(noise), 48000, 0.5f) : zadpcmBankSound(mono(noise), 48000)};
        const std::string file = bank.bytes();
        const ZIRK_MODE mode = host.randomBelow(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF;
        Twin compressed(file, mode | ZIRK_CREATECOMPRESSEDSAMPLE, {}, ZIRK_INIT_VOL0_VIRTUAL);
        Twin sample(file, mode | ZIRK_CREATESAMPLE, {}, ZIRK_INIT_VOL0_VIRTUAL);
        host.makeSameCallsOnBoth(compressed, sample, length);
    }
}
