// Streams on channels. A stream reads its sound through a ring buffer. The ring buffer must never cause a gap, a
// repetition or old data in the output.
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <list>
#include <thread>
#include <utility>

namespace
{
constexpr int kBlock = 512;

Samples slice(const Samples &samples, int start, int end)
{
    return Samples(samples.begin() + start, samples.begin() + end);
}

class Streams : public testing::Test
{
protected:
    ZIRK::Sound *createStream(const Samples &samples, ZIRK_MODE mode = ZIRK_DEFAULT)
    {
        mSources.push_back(mono(samples)); // a stream reads this memory while it plays
        return engine.sound(mSources.back(), 48000, ZIRK_MODE(mode | ZIRK_CREATESTREAM));
    }
    Samples render(int blocks) { return engine.renderBlocks(blocks).left(); }
    // Returns what each speaker plays of a mono sound with these samples.
    static Samples asHeardInEachSpeaker(Samples samples)
    {
        for (float &sample : samples)
            sample *= kMonoGain;
        return samples;
    }
    // Returns the creation info of a mono stream with `length` samples. `pcmRead`: the host's callback that decodes the
    // samples; null if they are read from memory.
    static ZIRK_CREATESOUNDEXINFO makeStreamInfo(unsigned length, ZIRK_SOUND_PCMREAD_CALLBACK pcmRead)
    {
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof info;
        info.length = length * sizeof(float);
        info.numchannels = 1;
        info.defaultfrequency = 48000;
        info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
        info.pcmreadcallback = pcmRead;
        return info;
    }
    // Plays silence with the highest priority. This sound has the only voice until the returned channel stops, so a
    // stream becomes virtual.
    ZIRK::Channel *playMoreImportantSound()
    {
        const Samples noSignal = silence(200 * kBlock);
        ZIRK::Channel *channel = engine.playPaused(engine.sound(stereo(noSignal, noSignal)));
        channel->setPriority(0);
        channel->setPaused(false);
        return channel;
    }
    unsigned int positionOf(ZIRK::Channel *channel)
    {
        unsigned int frame = 0;
        EXPECT_EQ(channel->getPosition(&frame, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        return frame;
    }
    static constexpr float kMonoGain = 0.7071f; // gain of a mono sound in each of two speakers

    std::list<Signal> mSources;
    OfflineEngine engine{{.softwareChannels = 1}};
    const Samples data = count(100000); // several times the length of the ring buffer
};

TEST_F(Streams, StartFromTheirBeginningAgainHoweverTheyEnded)
{
    ZIRK::Sound *sound = createStream(data);
    engine.play(sound)->setDelay(0, 100); // the end time stops the channel
    render(2);
    engine.play(sound)->stop();
    render(2); // until the engine's only source unit for streams is free again
    ZIRK::Channel *channel = engine.play(sound);
    EXPECT_LT(difference(render(100), asHeardInEachSpeaker(slice(data, 0, 100 * kBlock))), 1e-6f);
    channel->stop();
    for (int attempt = 0; attempt < 2; ++attempt)
    {
        render(2);
        channel = engine.play(sound);
        Samples expected = asHeardInEachSpeaker(data);
        expected.resize(200 * kBlock);
        EXPECT_LT(difference(render(200), expected), 1e-6f) << attempt;
        bool isStillPlaying = true;
        channel->isPlaying(&isStillPlaying);
        EXPECT_FALSE(isStillPlaying);
    }
}

TEST_F(Streams, ASeekIsHeardWithTheNextBlock)
{
    ZIRK::Channel *channel = engine.play(createStream(data));
    render(3);
    for (const int newPosition : {70000, 10, 0, 99000})
    {
        EXPECT_EQ(channel->setPosition(newPosition, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(positionOf(channel), unsigned(newPosition));
        const int blocks = newPosition > 90000 ? 1 : 50;
        EXPECT_LT(
            difference(render(blocks), asHeardInEachSpeaker(slice(data, newPosition, newPosition + blocks * kBlock))),
            1e-6f)
            << newPosition;
    }
    EXPECT_EQ(channel->setPosition(100000, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_BAD_POSITION);
}

// If the initial position is after the end of the loop, the sound starts inside the loop. For example, frame 50000
// becomes frame 20000 in a loop of the first 30000 frames.
TEST_F(Streams, TheInitialSeekPositionIsMappedIntoTheCurrentLoop)
{
    const Signal source = mono(data);
    ZIRK_CREATESOUNDEXINFO info = makeStreamInfo(100000, nullptr);
    info.initialseekposition = 50000;
    ZIRK::Sound *sound = nullptr;
    constexpr ZIRK_MODE kMode = ZIRK_CREATESTREAM | ZIRK_OPENMEMORY | ZIRK_OPENRAW | ZIRK_LOOP_NORMAL;
    ASSERT_EQ(engine->createSound(reinterpret_cast<const char *>(source.samples.data()), kMode, &info, &sound),
              ZIRK_OK);
    for (const auto &[lastLoopFrame, start] :
         {std::pair(99999, 50000), std::pair(29999, 20000), std::pair(99999, 50000)})
    {
        EXPECT_EQ(sound->setLoopPoints(0, ZIRK_TIMEUNIT_PCM, unsigned(lastLoopFrame), ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        ZIRK::Channel *channel = engine.play(sound);
        EXPECT_EQ(positionOf(channel), unsigned(start));
        render(1); // the first block has a fade-in
        EXPECT_LT(difference(render(10), asHeardInEachSpeaker(slice(data, start + kBlock, start + 11 * kBlock))), 1e-6f)
            << lastLoopFrame;
        channel->stop();
        render(2);
    }
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_F(Streams, AnInitialSeekPositionBeyondTheEndWrapsAround)
{
    const Signal source = mono(data);
    ZIRK_CREATESOUNDEXINFO info = makeStreamInfo(100000, nullptr);
    info.initialseekposition = 130000;
    for (const ZIRK_MODE mode : {ZIRK_LOOP_OFF, ZIRK_LOOP_NORMAL})
    {
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createStream(reinterpret_cast<const char *>(source.samples.data()),
                                       mode | ZIRK_OPENMEMORY | ZIRK_OPENRAW, &info, &sound),
                  ZIRK_OK);
        EXPECT_EQ(positionOf(engine.play(sound)), 30000u);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// When a stream is created, its ring buffer contains the beginning of the sound. If the host starts the sound near the
// end of this data, the stream has little time to read more.
TEST_F(Streams, StartAnywhereWithoutAGap)
{
    for (const int start : {100, 9500, 10000, 19100, 19199, 19200, 50000})
    {
        ZIRK::Channel *channel = engine.playPaused(createStream(data));
        EXPECT_EQ(channel->setPosition(start, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        channel->setPaused(false);
        constexpr int kFadeIn = 64;
        const Samples out = render(60);
        EXPECT_LT(difference(slice(out, kFadeIn, 60 * kBlock),
                             asHeardInEachSpeaker(slice(data, start + kFadeIn, start + 60 * kBlock))),
                  1e-6f)
            << start;
        channel->stop();
        render(2); // until the engine's only source unit for streams is free again
    }
}

TEST_F(Streams, LoopsContinueAcrossTheEndOfTheRingBuffer)
{
    for (const int length : {1200, 30000}) // the shorter sound fits into the ring buffer
    {
        const Samples soundData = slice(data, 0, length);
        ZIRK::Channel *channel = engine.playPaused(createStream(soundData, ZIRK_LOOP_NORMAL));
        const int start = length / 4, end = length / 2;
        EXPECT_EQ(channel->setLoopPoints(start, ZIRK_TIMEUNIT_PCM, end - 1, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(channel->setLoopCount(2), ZIRK_OK);
        channel->setPaused(false);
        Samples expected = slice(soundData, 0, end);
        for (int repetition = 0; repetition < 2; ++repetition)
            expected.insert(expected.end(), soundData.begin() + start, soundData.begin() + end);
        expected.insert(expected.end(), soundData.begin() + end, soundData.end());
        const int blocks = int(expected.size()) / kBlock + 3;
        expected.resize(blocks * kBlock);
        EXPECT_LT(difference(render(blocks), asHeardInEachSpeaker(expected)), 1e-6f) << length;
        render(2);
        bool isStillPlaying = true;
        channel->isPlaying(&isStillPlaying);
        EXPECT_FALSE(isStillPlaying) << length;
    }
}

// The signal is a straight line. The sound never reaches the end of its loop here, so the output must be a straight
// line, too. But each call moves the end of the loop closer to the current position, and the spline resampler also
// reads samples after this position.
TEST(Stream, ANewLoopIsNotHeardBeforeItIsReached)
{
    const Signal straightLine = stereo(count(100000), count(100000)); // the stream reads this memory while it plays
    OfflineEngine engine{{.resamplerMethod = 4}};
    ZIRK::Channel *channel = engine.play(engine.sound(straightLine, 48000, ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL));
    EXPECT_EQ(channel->setFrequency(36000), ZIRK_OK);
    Samples heard = engine.renderBlocks(5).left();
    for (const int end : {9000, 8000, 7000, 6000})
    {
        EXPECT_EQ(channel->setLoopPoints(5000, ZIRK_TIMEUNIT_PCM, end, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        const Samples nextBlock = engine.renderBlocks(1).left();
        heard.insert(heard.end(), nextBlock.begin(), nextBlock.end());
    }
    for (size_t i = 0; i < heard.size(); ++i)
        ASSERT_NEAR(heard[i], 0.75f * float(i) / 262144, 1e-6f) << i;
}

// A stream can only play on one channel. So if the host changes the loop of the sound, the loop of this channel must
// change, too.
TEST_F(Streams, ApplyLoopChangesMadeOnTheirSound)
{
    const struct
    {
        const char *name;
        ZIRK_RESULT (*changeLoop)(ZIRK::Sound *);
    } cases[] = {{"mode", [](ZIRK::Sound *sound) { return sound->setMode(ZIRK_LOOP_OFF); }},
                 {"count", [](ZIRK::Sound *sound) { return sound->setLoopCount(0); }}};
    for (const auto &c : cases)
        for (const int length : {5000, 40000}) // 5000 frames fit into the ring buffer, 40000 don't
        {
            SCOPED_TRACE(testing::Message() << c.name << ", " << length);
            ZIRK::Sound *sound = createStream(slice(data, 0, length), ZIRK_LOOP_NORMAL);
            ZIRK::Channel *channel = engine.play(sound);
            const int blocks = length / kBlock + 4; // until the sound plays for the second time
            Samples expected = slice(data, 0, length), out = render(blocks);
            expected.insert(expected.end(), data.begin(), data.begin() + length);
            expected.resize(size_t(2 * blocks) * kBlock);
            ASSERT_EQ(c.changeLoop(sound), ZIRK_OK);
            const Samples secondHalf = render(blocks);
            out.insert(out.end(), secondHalf.begin(), secondHalf.end());
            EXPECT_LT(difference(out, asHeardInEachSpeaker(expected)), 1e-6f);
            bool isStillPlaying = true;
            channel->isPlaying(&isStillPlaying);
            EXPECT_FALSE(isStillPlaying);
        }
}

TEST_F(Streams, ASeekBeyondTheLoopIsRefused)
{
    ZIRK::Channel *channel = engine.playPaused(createStream(data, ZIRK_LOOP_NORMAL));
    EXPECT_EQ(channel->setLoopPoints(4000, ZIRK_TIMEUNIT_PCM, 7999, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(channel->setLoopCount(1), ZIRK_OK);
    for (const int newPosition : {8000, 9000, 50000}) // some of these positions are in the ring buffer
        EXPECT_EQ(channel->setPosition(newPosition, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_BAD_POSITION);
    channel->setPaused(false);
    Samples expected = slice(data, 0, 8000);
    expected.insert(expected.end(), data.begin() + 4000, data.begin() + 80 * kBlock - 4000);
    EXPECT_LT(difference(render(80), asHeardInEachSpeaker(expected)), 1e-6f);
}

TEST_F(Streams, ASeekDoesNotRepeatFinishedLoops)
{
    for (ZIRK::Sound *sound : {createStream(data, ZIRK_LOOP_NORMAL), engine.sound(mono(data), 48000, ZIRK_LOOP_NORMAL)})
    {
        ZIRK::Channel *channel = engine.playPaused(sound);
        EXPECT_EQ(channel->setLoopPoints(1000, ZIRK_TIMEUNIT_PCM, 1999, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(channel->setLoopCount(2), ZIRK_OK);
        channel->setPaused(false);
        render(10); // after 4000 samples the last loop has ended
        for (const int newPosition : {50000, 0})
        {
            EXPECT_EQ(channel->setPosition(newPosition, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_LT(difference(render(20), asHeardInEachSpeaker(slice(data, newPosition, newPosition + 20 * kBlock))),
                      1e-6f)
                << newPosition;
            EXPECT_EQ(positionOf(channel), unsigned(newPosition + 20 * kBlock));
        }
        channel->stop();
        render(2); // until the engine's only source unit for streams is free again
    }
}

TEST_F(Streams, AVirtualStreamContinuesAtTheRightPosition)
{
    ZIRK::Channel *channel = engine.play(createStream(data));
    render(4);
    ZIRK::Channel *importantChannel = playMoreImportantSound();
    render(60);
    bool isVirtual = false;
    EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
    EXPECT_TRUE(isVirtual);
    EXPECT_NEAR(positionOf(channel), 64 * kBlock, kBlock);
    importantChannel->stop();
    render(6); // the stream needs some blocks to seek
    EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
    EXPECT_FALSE(isVirtual);
    EXPECT_LT(difference(render(40), asHeardInEachSpeaker(slice(data, 70 * kBlock, 110 * kBlock))), 1e-6f);
}

// The loop of a virtual stream changes. When the stream gets a voice again, its ring buffer still contains data from
// the old loop, which must not be heard.
TEST_F(Streams, BufferedDataOfAnOldLoopIsNotHeard)
{
    const auto setLoop = [](ZIRK::Channel *channel, int start, int end)
    {
        EXPECT_EQ(channel->setLoopPoints(unsigned(start * kBlock), ZIRK_TIMEUNIT_PCM, unsigned(end * kBlock - 1),
                                         ZIRK_TIMEUNIT_PCM),
                  ZIRK_OK);
    };
    ZIRK::Channel *channel = engine.playPaused(createStream(data, ZIRK_LOOP_NORMAL));
    setLoop(channel, 20, 25);
    channel->setPaused(false);
    render(4);
    ZIRK::Channel *importantChannel = playMoreImportantSound();
    render(6);
    setLoop(channel, 8, 13); // the new loop has the same length as the old one
    render(20);
    EXPECT_EQ(channel->setMode(ZIRK_LOOP_OFF), ZIRK_OK);
    importantChannel->stop();
    render(6);
    EXPECT_EQ(positionOf(channel), unsigned(16 * kBlock)); // 36 played blocks, less four jumps back by 5 blocks
    EXPECT_LT(difference(render(40), asHeardInEachSpeaker(slice(data, 16 * kBlock, 56 * kBlock))), 1e-6f);
}

// A virtual stream gets a loop. Its ring buffer already contains data from after the end of this loop, which must not
// be heard.
TEST_F(Streams, BufferedDataAfterTheEndOfANewLoopIsNotHeard)
{
    ZIRK::Channel *channel = engine.playPaused(createStream(data));
    EXPECT_EQ(channel->setPosition(170 * kBlock, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    channel->setPaused(false);
    render(4);
    ZIRK::Channel *importantChannel = playMoreImportantSound();
    render(6);
    EXPECT_EQ(channel->setLoopPoints(100 * kBlock, ZIRK_TIMEUNIT_PCM, 190 * kBlock - 1, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(channel->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK);
    render(40);
    importantChannel->stop();
    render(6);
    EXPECT_EQ(positionOf(channel), unsigned(136 * kBlock)); // 170 + 56 played blocks, less one jump back by 90 blocks
    EXPECT_LT(difference(render(40), asHeardInEachSpeaker(slice(data, 136 * kBlock, 176 * kBlock))), 1e-6f);
}

TEST_F(Streams, TheVolumeOfTheSoundGroupApplies)
{
    ZIRK::SoundGroup *group = nullptr;
    ASSERT_EQ(engine->createSoundGroup("music", &group), ZIRK_OK);
    ZIRK::Sound *sound = createStream(constant(1, 50000));
    sound->setSoundGroup(group);
    engine.play(sound);
    group->setVolume(0.25f);
    render(2);
    EXPECT_NEAR(render(1).back(), 0.25f * kMonoGain, 1e-6f);
    EXPECT_EQ(group->release(), ZIRK_OK);
}

void waitUntilReady(ZIRK::Sound *sound)
{
    ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
    while (state != ZIRK_OPENSTATE_READY && state != ZIRK_OPENSTATE_PLAYING)
    {
        ASSERT_EQ(sound->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

// A background thread makes these seeks. The offline output has no device that needs data in time, so the mixer waits
// for this thread.
TEST_F(Streams, ANonBlockingSeekIsHeardWithTheNextBlock)
{
    ZIRK::Sound *sound = createStream(data, ZIRK_NONBLOCKING);
    waitUntilReady(sound);
    ZIRK::Channel *channel = engine.play(sound);
    EXPECT_LT(difference(render(10), asHeardInEachSpeaker(slice(data, 0, 10 * kBlock))), 1e-6f);
    for (const int newPosition : {60000, 20000})
    {
        EXPECT_EQ(channel->setPosition(newPosition, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_LT(difference(render(20), asHeardInEachSpeaker(slice(data, newPosition, newPosition + 20 * kBlock))),
                  1e-6f)
            << newPosition;
    }
}

TEST_F(Streams, ANonBlockingSeekAndANewLoopWorkInAnyOrder)
{
    ZIRK::Sound *sound = createStream(data, ZIRK_NONBLOCKING | ZIRK_LOOP_NORMAL);
    waitUntilReady(sound);
    for (int attempt = 0; attempt < 50; ++attempt) // the timing of the background thread varies
    {
        ZIRK::Channel *channel = engine.play(sound);
        waitUntilReady(sound); // until the stream has moved back to its beginning
        render(2);
        const int start = 60000 + attempt * 10, end = start + 3000;
        const auto setLoop = [&]
        { return channel->setLoopPoints(start, ZIRK_TIMEUNIT_PCM, end - 1, ZIRK_TIMEUNIT_PCM); };
        const auto seek = [&] { return channel->setPosition(start, ZIRK_TIMEUNIT_PCM); };
        EXPECT_EQ(attempt % 2 ? setLoop() : seek(), ZIRK_OK);
        EXPECT_EQ(attempt % 2 ? seek() : setLoop(), ZIRK_OK);
        waitUntilReady(sound);
        render(60); // until all data that was read with the old loop has played
        const Samples out = render(20);
        const float lowest = count(start + 1).back() * kMonoGain, highest = count(end).back() * kMonoGain;
        EXPECT_NEAR(*std::min_element(out.begin(), out.end()), lowest, 1e-6f) << attempt;
        EXPECT_NEAR(*std::max_element(out.begin(), out.end()), highest, 1e-6f) << attempt;
        channel->stop();
        waitUntilReady(sound);
        render(2);
    }
}

TEST_F(Streams, ALoopChangeSeeksOnlyIfTheBufferedDataIsAffected)
{
    static int seekCount;
    ZIRK_CREATESOUNDEXINFO info = makeStreamInfo(100000, [](ZIRK_SOUND *, void *, unsigned int) { return ZIRK_OK; });
    info.pcmsetposcallback = [](ZIRK_SOUND *, int, unsigned int, ZIRK_TIMEUNIT) { return ++seekCount, ZIRK_OK; };
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound(nullptr, ZIRK_OPENUSER | ZIRK_CREATESTREAM, &info, &sound), ZIRK_OK);
    ZIRK::Channel *channel = engine.play(sound);
    render(2);
    seekCount = 0;
    EXPECT_EQ(channel->setMode(ZIRK_2D | ZIRK_LOOP_OFF), ZIRK_OK);
    EXPECT_EQ(channel->setLoopCount(3), ZIRK_OK);
    EXPECT_EQ(channel->setLoopPoints(10, ZIRK_TIMEUNIT_PCM, 5000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(seekCount, 0);
    EXPECT_EQ(channel->setLoopPoints(10, ZIRK_TIMEUNIT_PCM, 90000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(channel->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK); // the loop ends long after the data that was read
    EXPECT_EQ(channel->setMode(ZIRK_LOOP_OFF), ZIRK_OK);
    EXPECT_EQ(seekCount, 0);
    // This loop ends within the buffered data, so the stream must seek when the loop is switched on. The second call of
    // setMode and the call of setLoopCount change nothing, so the stream must not seek again.
    EXPECT_EQ(channel->setLoopPoints(10, ZIRK_TIMEUNIT_PCM, 5000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(channel->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK);
    EXPECT_EQ(channel->setMode(ZIRK_LOOP_NORMAL), ZIRK_OK);
    EXPECT_EQ(channel->setLoopCount(3), ZIRK_OK);
    EXPECT_EQ(seekCount, 1);
    EXPECT_EQ(channel->setLoopCount(4), ZIRK_OK);
    EXPECT_EQ(seekCount, 2);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// A stream that the host makes itself, such as a voice from the network, is heard from its first sample on and without
// a gap.
TEST_F(Streams, AStreamDecodedByTheHostPlaysWithoutAGapAtAnyLength)
{
    static int decodedFrames, seekCount, framesUntilEnd;
    struct Case
    {
        const char *name;
        unsigned decodeBufferLength, length; // both in frames; decodeBufferLength 0: the default
        ZIRK_MODE loopMode;
        int framesUntilEnd = INT_MAX; // the host ends the sound after this many frames
    };
    for (const Case &c : {Case{"short blocks", 256, 100000, ZIRK_LOOP_OFF},
                          {"odd blocks", 301, 100000, ZIRK_LOOP_OFF},
                          {"medium blocks", 800, 100000, ZIRK_LOOP_OFF},
                          {"shorter than the ring buffer", 0, 4800, ZIRK_LOOP_NORMAL},
                          {"a short sound", 0, 4800, ZIRK_LOOP_OFF},
                          {"ended by the host", 256, 100000, ZIRK_LOOP_OFF, 15000},
                          {"ended in long blocks", 0, 100000, ZIRK_LOOP_OFF, 1000},
                          {"ended while it loops", 256, 100000, ZIRK_LOOP_NORMAL, 15000},
                          {"ended in the second loop", 0, 20000, ZIRK_LOOP_NORMAL, 30000}})
    {
        decodedFrames = seekCount = 0;
        framesUntilEnd = c.framesUntilEnd;
        const auto decode = [](ZIRK_SOUND *, void *data, unsigned int bytes)
        {
            if (decodedFrames >= framesUntilEnd)
                return ZIRK_ERR_FILE_EOF;
            for (unsigned i = 0; i < bytes / sizeof(float); ++i)
                static_cast<float *>(data)[i] = float(decodedFrames++) / 262144;
            return ZIRK_OK;
        };
        ZIRK_CREATESOUNDEXINFO info = makeStreamInfo(c.length, decode);
        info.decodebuffersize = c.decodeBufferLength;
        info.pcmsetposcallback = [](ZIRK_SOUND *, int, unsigned int, ZIRK_TIMEUNIT) { return ++seekCount, ZIRK_OK; };
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound(nullptr, ZIRK_OPENUSER | ZIRK_CREATESTREAM | c.loopMode, &info, &sound), ZIRK_OK);
        seekCount = 0;
        engine.play(sound);
        const Samples out = render(80);
        const int expectedFrames = c.loopMode == ZIRK_LOOP_OFF ? std::min(int(c.length), 80 * kBlock) : 80 * kBlock;
        Samples expected = asHeardInEachSpeaker(count(std::min(expectedFrames, decodedFrames)));
        expected.resize(80 * kBlock);
        EXPECT_LT(difference(out, expected), 1e-6f) << c.name;
        EXPECT_TRUE(seekCount == 0 || c.loopMode == ZIRK_LOOP_NORMAL) << c.name;
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// A speech synthesiser starts a new word before the old one has ended. From then on, nothing of the old word must be
// heard.
TEST_F(Streams, AStreamDecodedByTheHostIsDecodedAgainForEachPlay)
{
    static float word; // the level that stands for the current word
    const auto speak = [](ZIRK_SOUND *, void *data, unsigned int bytes)
    {
        std::fill_n(static_cast<float *>(data), bytes / sizeof(float), word);
        return ZIRK_OK;
    };
    ZIRK_CREATESOUNDEXINFO info = makeStreamInfo(100000, speak);
    ZIRK::Sound *sound = nullptr;
    word = 0.1f;
    ASSERT_EQ(engine->createSound(nullptr, ZIRK_OPENUSER | ZIRK_CREATESTREAM, &info, &sound), ZIRK_OK);
    for (; word < 0.5f; word += 0.1f)
    {
        engine.play(sound);
        EXPECT_LT(difference(render(2), asHeardInEachSpeaker(constant(word, 2 * kBlock))), 1e-6f) << word;
    }
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// A seek can fail, for example because the data is damaged, or because the stream can only be read from its beginning.
// The stream must then continue at its old position.
TEST_F(Streams, AFailedSeekKeepsThePosition)
{
    // These variables are static, because the callbacks can't capture any.
    static int decodePosition;
    static bool failsNextSeek, isSeekable;
    const auto decode = [](ZIRK_SOUND *, void *to, unsigned int bytes)
    {
        for (unsigned i = 0; i < bytes / sizeof(float); ++i)
            static_cast<float *>(to)[i] = float(decodePosition++) / 262144;
        return ZIRK_OK;
    };
    ZIRK_CREATESOUNDEXINFO info = makeStreamInfo(100000, decode);
    info.pcmsetposcallback = [](ZIRK_SOUND *, int, unsigned int position, ZIRK_TIMEUNIT)
    {
        if (position && !isSeekable)
            return ZIRK_ERR_SEEK_FAILED;
        decodePosition = int(position);
        return std::exchange(failsNextSeek, false) ? ZIRK_ERR_SEEK_FAILED : ZIRK_OK;
    };
    for (const bool canSeek : {true, false})
    {
        isSeekable = canSeek;
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound(nullptr, ZIRK_OPENUSER | ZIRK_CREATESTREAM, &info, &sound), ZIRK_OK);
        ZIRK::Channel *channel = engine.play(sound);
        render(4);
        failsNextSeek = canSeek;
        EXPECT_EQ(channel->setPosition(50000, ZIRK_TIMEUNIT_PCM), ZIRK_ERR_SEEK_FAILED);
        EXPECT_LT(difference(render(100), asHeardInEachSpeaker(slice(data, 4 * kBlock, 104 * kBlock))), 1e-6f)
            << canSeek;
        EXPECT_EQ(positionOf(channel), 104u * kBlock);
        EXPECT_EQ(sound->release(), ZIRK_OK);
        render(1);
    }
}
} // namespace
