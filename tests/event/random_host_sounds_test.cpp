// A host plays sounds in the channel group of a bus, and an event on this bus plays the same sounds. The host's sounds
// are inverted and start at the same clocks, so the output must stay silent, whatever happens to the buses meanwhile.
#include "support/event_runtime.h"
#include "support/make_sound.h"
#include "support/stress.h"
#include "zirk_units.h"

#include <random>

// For each seed, builds a bank with an event whose tones have random pitches, lengths and start
// times, and plays it on the inner of two nested buses. The start clock of the event is read back
// from one of its channels, and inverted copies of the tones are scheduled relative to it in the
// channel group of the same bus. Random calls on both buses and their groups then alternate with
// rendering, and each rendered sample must be near 0.
TEST(RandomHostSounds, AreProcessedLikeTheSoundsOfEvents)
{
    constexpr uint32_t kEvent = 100, kInputBus = 10;
    constexpr int kSoundCount = 5, kGameFrames = 30;
    for (const int seed : Seeds(40))
    {
        std::mt19937 random{uint32_t(seed)};
        const auto randomBelow = [&](int end) { return int(random() % uint32_t(end)); };
        EventBank bank;
        // The inner bus plays into the outer one, so a change to either affects both the event and
        // the host's sounds.
        bank.inputBus(kInputBus, bank.groupBus("bus:/Inner", bank.groupBus("bus:/Outer")));
        EventItem event{.number = kEvent, .inputBus = kInputBus};
        // A silent sound, whose channel tells at which clock the event starts.
        event.triggered = {{bank.instrument(bank.waveform(constant(0, 480)), event)}};
        Samples tones[kSoundCount];
        uint32_t starts[kSoundCount]; // on the timeline, in ticks
        for (int i = 0; i < kSoundCount; ++i)
        {
            tones[i] = sine(100 + float(randomBelow(400)), 48000, 2000 + randomBelow(18000), 0.1f);
            // At least 4800 ticks pass before the first tone, which leaves time to render a block,
            // read the start clock and schedule the host's sounds.
            starts[i] = 4800 + uint32_t(randomBelow(30000));
            event.triggered.push_back({bank.instrument(bank.waveform(tones[i]), event), starts[i]});
        }
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);

        ZIRK::System *engine = nullptr;
        ASSERT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        ZIRK::Quorin::Bus *buses[2] = {};
        ZIRK::ChannelGroup *groups[2] = {}, *eventGroup = nullptr;
        ZIRK::Quorin::EventInstance *instance = runtime.create(kEvent);
        ASSERT_EQ(runtime->getBus("bus:/Inner", &buses[0]), ZIRK_OK);
        ASSERT_EQ(runtime->getBus("bus:/Outer", &buses[1]), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(1);
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(buses[i]->getChannelGroup(&groups[i]), ZIRK_OK);
        ASSERT_EQ(instance->getChannelGroup(&eventGroup), ZIRK_OK);
        ZIRK::Channel *channel = nullptr;
        uint64_t eventStart = 0, eventEnd = 0;
        // No tone has started yet, so channel 0 is that of the silent sound.
        ASSERT_EQ(eventGroup->getChannel(0, &channel), ZIRK_OK);
        ASSERT_EQ(channel->getDelay(&eventStart, &eventEnd), ZIRK_OK);
        for (int i = 0; i < kSoundCount; ++i)
        {
            ZIRK::Sound *sound = makeSound(engine, mono(tones[i]), ZIRK_DEFAULT);
            // Starts paused, so that the delay and the inverted volume are set before a sample is
            // heard.
            ASSERT_EQ(engine->playSound(sound, groups[0], true, &channel), ZIRK_OK);
            // Ticks are added directly to the clock: if the event starts at clock 1024, a tone at
            // tick 4800 starts at 5824.
            EXPECT_EQ(channel->setDelay(eventStart + starts[i], 0), ZIRK_OK);
            EXPECT_EQ(channel->setVolume(-1), ZIRK_OK); // inverts the sound
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        }

        ZIRK::DSP *echo = nullptr;
        ASSERT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_ECHO, &echo), ZIRK_OK);
        for (int gameFrame = 0; gameFrame < kGameFrames; ++gameFrame)
        {
            // Kind 6 changes nothing in this frame. A pause call pauses for values from 0 to 0.39
            // and resumes for the others.
            const int busIndex = randomBelow(2), callKind = randomBelow(7);
            const float value = float(randomBelow(100)) / 100;
            const ZIRK_RESULT result = callKind == 0   ? buses[busIndex]->setVolume(value)
                                       : callKind == 1 ? buses[busIndex]->setPaused(value < 0.4f)
                                       : callKind == 2 ? groups[busIndex]->setPaused(value < 0.4f)
                                       : callKind == 3 ? groups[busIndex]->setPitch(0.5f + value)
                                       : callKind == 4 ? groups[busIndex]->setPan(2 * value - 1)
                                       : callKind == 5 ? groups[busIndex]->addDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, echo)
                                                       : ZIRK_OK;
            EXPECT_EQ(result, ZIRK_OK);
            for (const float sample : runtime.renderBlocks(1 + randomBelow(5)).samples)
                ASSERT_NEAR(sample, 0, 5e-4f) << "seed " << seed << ", frame " << gameFrame;
        }
        // The echo may be in either group or in none, so the results are not checked. It is
        // detached before its release.
        for (ZIRK::ChannelGroup *group : groups)
            group->removeDSP(echo);
        EXPECT_EQ(echo->release(), ZIRK_OK);
    }
}
