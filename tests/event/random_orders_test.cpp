// A host starts, stops, pauses, resumes, seeks, slows down and mutes events in random order, several times in a frame.
// The output and the callbacks must match a simple model, which ignores clocks and fades.
#include "support/event_runtime.h"
#include "support/make_sound.h"
#include "support/stress.h"

#include <array>
#include <atomic>
#include <cmath>
#include <random>
#include <sstream>

namespace
{
constexpr int kEvents = 3, kBuses = 2;                 // bus 0 plays into bus 1
constexpr float kLevels[kEvents] = {0.1f, 0.2f, 0.4f}; // each sum tells which events are heard
constexpr int kWithHostSound = 1;                      // index of the event that plays a sound of the host
constexpr int kSettleFrames = 20 * 1024;               // after so many samples, all fades and delays are over

// What the host has set for one event, and how long ago the event was heard.
struct EventModel
{
    bool plays = false, isPaused = false;
    float pitch = 1;
    int sinceHeard = kSettleFrames; // samples since the event was last heard
    int sinceRun = kSettleFrames;   // samples since it last ran, whether heard or not
    bool isRestarted = false;       // the old sound fades out while the new one begins
};

struct Model
{
    std::array<EventModel, kEvents> events;
    std::array<bool, kBuses> isPaused = {}, isMuted = {};
    bool isMuting = false; // a bus is fading out, and events that begin during the fade are still heard

    bool isHeard(int i) const { return isRunning(i) && !isMuted[1] && (i == 2 || !isMuted[0]); }
    bool isRunning(int i) const
    {
        const EventModel &event = events[size_t(i)];
        return event.plays && !event.isPaused && event.pitch > 0 && !isPaused[1] && (i == 2 || !isPaused[0]);
    }
    // Advances the model by some samples, and returns the highest level that may be heard in them.
    float loudest(int samples, int fade)
    {
        float sum = 0;
        for (int i = 0; i < kEvents; ++i)
        {
            EventModel &event = events[size_t(i)];
            sum += std::exchange(event.isRestarted, false) && event.sinceHeard < fade ? kLevels[i] : 0;
            event.sinceRun = isRunning(i) ? 0 : event.sinceRun + samples;
            if (isHeard(i) || (isMuting && isRunning(i)))
                event.sinceHeard = 0;
            sum += event.sinceHeard < fade ? kLevels[i] : 0;
            event.sinceHeard += samples;
        }
        isMuting = false;
        return sum;
    }
    float level() const
    {
        float sum = 0;
        for (int i = 0; i < kEvents; ++i)
            sum += isHeard(i) ? kLevels[i] : 0;
        return sum;
    }
};

// The tone begins and ends without a step, so that every step in the output is a fault of the runtime.
Samples tone(float level)
{
    constexpr size_t kLength = 96000, kRise = 64;
    Samples samples(kLength, level);
    for (size_t i = 0; i < kRise; ++i)
        samples[i] = samples[kLength - 1 - i] = level * float(i) / kRise;
    return samples;
}

// Counts the callbacks of one event since its creation.
struct CallbackCounts
{
    std::atomic<int> starting = 0, started = 0, stopped = 0;
    ZIRK::Sound *sound = nullptr; // what the host provides for the event
    static ZIRK_RESULT add(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *handle, void *parameters)
    {
        void *self = nullptr;
        reinterpret_cast<ZIRK::Quorin::EventInstance *>(handle)->getUserData(&self);
        CallbackCounts &callbacks = *static_cast<CallbackCounts *>(self);
        callbacks.starting += type == ZIRK_QUORIN_EVENT_CALLBACK_STARTING;
        callbacks.started += type == ZIRK_QUORIN_EVENT_CALLBACK_STARTED;
        callbacks.stopped += type == ZIRK_QUORIN_EVENT_CALLBACK_STOPPED;
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND)
            static_cast<ZIRK_QUORIN_HOST_SOUND *>(parameters)->sound = callbacks.sound;
        return ZIRK_OK;
    }
};

// A runtime with three endless events on two buses.
struct Host
{
    EventRuntime runtime;
    std::array<ZIRK::Quorin::EventInstance *, kEvents> events = {};
    std::array<ZIRK::Quorin::Bus *, kBuses> buses = {};
    std::array<CallbackCounts, kEvents> callbacks = {};

    Host(ZIRK_QUORIN_INITFLAGS flags, unsigned blockLength)
        : runtime(flags, {.blockLength = blockLength, .isRealTime = !(flags & ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE)})
    {
        EventBank bank;
        const uint32_t all = bank.groupBus("bus:/All"), some = bank.groupBus("bus:/All/Some", {.output = all});
        bank.inputBus(10, some);
        bank.inputBus(11, all);
        for (uint32_t i = 0; i < kEvents; ++i)
        {
            EventItem event{.number = 100 + i, .inputBus = i == 2 ? 11u : 10u};
            const InstrumentItem endless = {.loopCount = -1};
            event.triggered = {{i == kWithHostSound
                                    ? bank.programmer("tone", event, endless)
                                    : bank.instrument(bank.waveform({tone(kLevels[i]), 1}), event, endless),
                                0, 480000}};
            event.sustainPoints = {470000};
            bank.add(event);
        }
        runtime.load(bank)->loadSampleData();
        EXPECT_EQ(runtime->flushSampleLoading(), ZIRK_OK);
        EXPECT_EQ(runtime->getBus("bus:/All/Some", &buses[0]), ZIRK_OK);
        EXPECT_EQ(runtime->getBus("bus:/All", &buses[1]), ZIRK_OK);
        for (size_t i = 0; i < kEvents; ++i)
        {
            events[i] = runtime.create(100 + uint32_t(i));
            EXPECT_EQ(events[i]->setUserData(&callbacks[i]), ZIRK_OK);
            EXPECT_EQ(events[i]->setCallback(CallbackCounts::add), ZIRK_OK);
        }
        ZIRK::System *engine = nullptr;
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        callbacks[kWithHostSound].sound = makeSound(engine, mono(tone(kLevels[kWithHostSound])), ZIRK_LOOP_NORMAL);
    }
};

// Makes a random call on the runtime, applies it to the model, and returns its description.
std::string act(std::mt19937 &random, Host &host, Model &model)
{
    const auto oneOf = [&](uint32_t count) { return random() % count; };
    std::ostringstream text;
    if (const uint32_t what = oneOf(10); what < 2)
    {
        const size_t bus = oneOf(kBuses);
        const bool on = oneOf(2);
        text << (on ? "" : "un") << (what ? "mute" : "pause") << " bus " << bus;
        (what ? model.isMuted : model.isPaused)[bus] = on;
        model.isMuting |= what && on;
        EXPECT_EQ(what ? host.buses[bus]->setMute(on) : host.buses[bus]->setPaused(on), ZIRK_OK);
        // An event that is unmuted while it fades out into a pause is heard in the rest of that fade.
        for (EventModel &event : model.events)
            event.sinceHeard = what && !on ? std::min(event.sinceHeard, event.sinceRun) : event.sinceHeard;
        return text.str();
    }
    const size_t i = oneOf(kEvents);
    ZIRK::Quorin::EventInstance *event = host.events[i];
    EventModel &expected = model.events[i];
    switch (oneOf(8))
    {
    case 0:
    case 1:
    case 2:
        text << "start " << i;
        expected.isRestarted = true;
        expected.plays = true;
        EXPECT_EQ(event->start(), ZIRK_OK);
        break;
    case 3:
    case 4:
    {
        const bool fades = oneOf(2);
        text << (fades ? "stop " : "stop immediately ") << i;
        expected.plays = false;
        EXPECT_EQ(event->stop(fades ? ZIRK_QUORIN_STOP_ALLOWFADEOUT : ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        break;
    }
    case 5:
        expected.isPaused = oneOf(2);
        text << (expected.isPaused ? "pause " : "resume ") << i;
        EXPECT_EQ(event->setPaused(expected.isPaused), ZIRK_OK);
        break;
    case 6:
    {
        constexpr float kPitches[] = {0, 0.25f, 0.5f, 1, 2};
        if (expected.pitch == 0) // an event that leaves pitch 0 may already be heard
            expected.sinceHeard = 0;
        expected.pitch = kPitches[oneOf(5)];
        text << "pitch " << i << " " << expected.pitch;
        EXPECT_EQ(event->setPitch(expected.pitch), ZIRK_OK);
        break;
    }
    default:
        text << "seek " << i;
        EXPECT_EQ(event->setTimelinePosition(int(oneOf(5000))), ZIRK_OK);
        break;
    }
    return text.str();
}
} // namespace

class RandomOrders : public testing::TestWithParam<std::pair<ZIRK_QUORIN_INITFLAGS, unsigned>>
{
};

TEST_P(RandomOrders, OutputAndCallbacksMatchTheModel)
{
    const auto [flags, blockLength] = GetParam();
    const bool isSynchronous = flags & ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE;
    constexpr float kSide = 0.70710678f;
    for (const int seed : Seeds(isSynchronous ? 20 : 1))
    {
        std::mt19937 random{uint32_t(seed)};
        Host host(flags, blockLength);
        Model model;
        std::string log;
        size_t heardBefore = 0; // samples
        const auto render = [&](int blocks)
        {
            if (isSynchronous)
                return host.runtime.renderBlocks(blocks).left();
            Samples next;
            while ((next = host.runtime.rendered(heardBefore)).size() < size_t(blocks) * blockLength * 2 &&
                   !HasFailure())
                EXPECT_EQ(host.runtime->flushCommands(), ZIRK_OK);
            heardBefore += next.size();
            return Signal{next, 2}.left();
        };
        const int fade = 4 * int(blockLength) + 64; // longest fade of a bus, in samples
        float last = 0;
        const int settle = std::max(20, kSettleFrames / int(blockLength));
        const int rounds = isSynchronous ? 40 : 8; // fewer rounds with a mixer thread, which is slower
        for (int round = 0; round < rounds; ++round)
        {
            for (uint32_t frames = 1 + random() % 4; frames > 0; --frames)
            {
                for (uint32_t calls = random() % 5; calls > 0; --calls)
                    log += act(random, host, model) + ", ";
                const int blocks = frames > 1 ? int(random() % 4) : settle;
                log += "| " + std::to_string(blocks) + " | ";
                Samples heard;
                for (int i = 0; i < blocks; i += isSynchronous ? 1 : 2)
                {
                    const Samples next = render(isSynchronous ? 1 : 2);
                    const float loudest = model.loudest(int(next.size()), fade);
                    ASSERT_LE(peak(next) / kSide, loudest + 1e-3f) << "seed " << seed << ": " << log << " " << i;
                    for (const float sample : next)
                    {
                        ASSERT_NEAR(sample, last, 4 * 0.7f / 64) << "seed " << seed << ": " << log << " " << i;
                        last = sample;
                    }
                    heard.insert(heard.end(), next.begin(), next.end());
                }
                // The peak of the last samples counts, because a tone may just be between two passes of its loop.
                if (frames == 1)
                {
                    const Samples settled(heard.end() - kSettleFrames / 4, heard.end());
                    ASSERT_NEAR(peak(settled) / kSide, model.level(), 1e-3f) << "seed " << seed << ": " << log;
                }
            }
            for (size_t i = 0; i < kEvents; ++i)
            {
                const CallbackCounts &callbacks = host.callbacks[i];
                ASSERT_EQ(callbacks.started - callbacks.stopped, model.events[i].plays)
                    << "seed " << seed << ": " << log;
                ASSERT_EQ(callbacks.starting, callbacks.started) << "seed " << seed << ": " << log;
                ASSERT_EQ(stateOf(host.events[i]) == ZIRK_QUORIN_PLAYBACK_STOPPED, !model.events[i].plays)
                    << "seed " << seed << ": " << log;
            }
            log += "\n";
        }
    }
}

INSTANTIATE_TEST_SUITE_P(
    Blocks, RandomOrders,
    testing::Values(std::pair{ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, 160u},
                    std::pair{ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, 512u},
                    std::pair{ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, 1024u},
                    std::pair{uint32_t(ZIRK_QUORIN_INIT_NORMAL), 512u}),
    [](const auto &info) { return (info.param.first ? "Of" : "WithAThreadOf") + std::to_string(info.param.second); });
