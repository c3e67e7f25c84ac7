// A stream and a sample play the same sound, and the host does the same to both: they can't be told apart.
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "support/stress.h"

#include <gtest/gtest.h>

#include <random>

namespace
{
struct Twin
{
    Twin(const Signal &signal, ZIRK_MODE mode, unsigned decodeBuffer = 0)
    {
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof info;
        info.length = unsigned(signal.samples.size() * sizeof(float));
        info.numchannels = signal.channels;
        info.defaultfrequency = 48000;
        info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
        info.decodebuffersize = decodeBuffer;
        EXPECT_EQ(engine->createSound(reinterpret_cast<const char *>(signal.samples.data()),
                                      mode | ZIRK_OPENMEMORY | ZIRK_OPENRAW, &info, &sound),
                  ZIRK_OK);
        channel = engine.play(sound);
    }
    ~Twin() { EXPECT_EQ(sound->release(), ZIRK_OK); }

    bool isPlaying() const
    {
        bool playing = false;
        channel->isPlaying(&playing);
        return playing;
    }

    OfflineEngine engine;
    ZIRK::Sound *sound = nullptr;
    ZIRK::Channel *channel = nullptr;
};

// What a host does, with numbers below the sound's length.
struct Deed
{
    const char *name;
    ZIRK_RESULT (*act)(Twin &twin, unsigned a, unsigned b);
};
constexpr Deed kDeeds[] = {
    {"waits", [](Twin &, unsigned, unsigned) { return ZIRK_OK; }},
    {"position", [](Twin &t, unsigned a, unsigned) { return t.channel->setPosition(a, ZIRK_TIMEUNIT_PCM); }},
    {"loop count", [](Twin &t, unsigned a, unsigned) { return t.channel->setLoopCount(int(a % 4) - 1); }},
    {"loop points", [](Twin &t, unsigned a, unsigned b)
     { return t.channel->setLoopPoints(std::min(a, b), ZIRK_TIMEUNIT_PCM, std::max(a, b), ZIRK_TIMEUNIT_PCM); }},
    {"mode",
     [](Twin &t, unsigned a, unsigned) { return t.channel->setMode(a % 2 ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF); }},
    {"pauses", [](Twin &t, unsigned, unsigned) { return t.channel->setPaused(true); }},
    {"goes on", [](Twin &t, unsigned, unsigned) { return t.channel->setPaused(false); }},
};
} // namespace

TEST(StreamTwins, SoundTheSameWhateverTheHostDoes)
{
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(100))
    {
        SCOPED_TRACE(seed);
        std::mt19937 random{unsigned(seed)};
        const auto below = [&](int end) { return random() % unsigned(end); };
        const unsigned length = 300 + below(below(2) ? 2000 : 60000); // the short ones lie in memory as a whole
        const Signal signal = mono(count(int(length)));
        const ZIRK_MODE loop = below(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF;
        Twin stream(signal, loop | ZIRK_CREATESTREAM, 1600 + below(5000)), sample(signal, loop);
        std::string done;
        while (stream.isPlaying() && sample.isPlaying() && done.size() < 800 && !testing::Test::HasFailure())
        {
            const Deed &deed = kDeeds[below(std::size(kDeeds))];
            const unsigned a = below(int(length)), b = below(int(length));
            done += std::string(deed.name) + " " + std::to_string(a) + " " + std::to_string(b) + ", ";
            SCOPED_TRACE(done);
            ASSERT_EQ(deed.act(stream, a, b), deed.act(sample, a, b));
            const int blocks = 1 + int(below(6));
            const Signal heard = stream.engine.renderBlocks(blocks), expected = sample.engine.renderBlocks(blocks);
            EXPECT_LT(difference(heard.samples, expected.samples), 1e-5f);
        }
    }
}
