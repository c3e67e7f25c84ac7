// A host starts, stops, pauses, resumes, seeks, slows down and mutes events in random order, with several calls in one
// frame of the game. The output and the callbacks must match a simple model. The model does not compute fades: while a
// sound may be fading, the model only knows the highest possible level.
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
constexpr int kEventCount = 3, kBusCount = 2;              // bus 0 plays into bus 1
constexpr float kLevels[kEventCount] = {0.1f, 0.2f, 0.4f}; // their sum in the output tells which events are heard
constexpr int kHostSoundEvent = 1;                         // index of the event whose sound the host provides
constexpr int kSettleFrames = 20 * 1024; // this many samples after a call, all fades and delays are over

// What the host has set for one event, and how long ago the event was heard.
struct EventModel
{
    bool plays = false, isPaused = false;
    float pitch = 1;
    int samplesSinceHeard = kSettleFrames;
    int samplesSinceRunning = kSettleFrames; // like samplesSinceHeard, but also 0 while the event plays on a muted bus
    bool isRestarted = false; // the event was started again, so its old sound fades out while the new one begins
};

// Knows which events must be heard. Events 0 and 1 play into bus 0, event 2 plays into bus 1.
struct Model
{
    std::array<EventModel, kEventCount> events;
    std::array<bool, kBusCount> isBusPaused = {}, isBusMuted = {};
    bool isBusFadingOut = false; // because of a mute; events that begin during the fade are still heard

    bool isHeard(int eventIndex) const
    {
        return isRunning(eventIndex) && !isBusMuted[1] && (eventIndex == 2 || !isBusMuted[0]);
    }
    bool isRunning(int eventIndex) const
    {
        const EventModel &event = events[size_t(eventIndex)];
        return event.plays && !event.isPaused && event.pitch > 0 && !isBusPaused[1] &&
               (eventIndex == 2 || !isBusPaused[0]);
    }
    // Moves the model forward by `samples`, and returns the highest level that may be heard in this time. `fadeSamples`
    // is the length of the longest fade.
    float advanceAndGetMaximum(int samples, int fadeSamples)
    {
        float sum = 0;
        for (int i = 0; i < kEventCount; ++i)
        {
            EventModel &event = events[size_t(i)];
            sum += std::exchange(event.isRestarted, false) && event.samplesSinceHeard < fadeSamples ? kLevels[i] : 0;
            event.samplesSinceRunning = isRunning(i) ? 0 : event.samplesSinceRunning + samples;
            if (isHeard(i) || (isBusFadingOut && isRunning(i)))
                event.samplesSinceHeard = 0;
            sum += event.samplesSinceHeard < fadeSamples ? kLevels[i] : 0;
            event.samplesSinceHeard += samples;
        }
        isBusFadingOut = false;
        return sum;
    }
    // The level of the output when all fades are over.
    float settledLevel() const
    {
        float sum = 0;
        for (int i = 0; i < kEventCount; ++i)
            sum += isHeard(i) ? kLevels[i] : 0;
        return sum;
    }
};

// Returns a constant signal with a short ramp at both ends. So every step in the output is a fault of the runtime.
Samples makeTone(float level)
{
    constexpr size_t kLength = 96000, kRiseSamples = 64;
    Samples samples(kLength, level);
    for (size_t i = 0; i < kRiseSamples; ++i)
        samples[i] = samples[kLength - 1 - i] = level * float(i) / kRiseSamples;
    return samples;
}

// Counts the callbacks of one event since its creation.
struct CallbackCounts
{
    std::atomic<int> starting = 0, started = 0, stopped = 0;
    ZIRK::Sound *sound = nullptr; // what the host provides for the event; null if the event's sound is in the bank
    static ZIRK_RESULT onCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *handle,
                                  void *parameters)
    {
        void *userData = nullptr;
        reinterpret_cast<ZIRK::Quorin::EventInstance *>(handle)->getUserData(&userData);
        CallbackCounts &callbacks = *static_cast<CallbackCounts *>(userData);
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
    std::array<ZIRK::Quorin::EventInstance *, kEventCount> events = {};
    std::array<ZIRK::Quorin::Bus *, kBusCount> buses = {};
    std::array<CallbackCounts, kEventCount> callbacks = {};

    Host(ZIRK_QUORIN_INITFLAGS flags, unsigned blockLength)
        : runtime(flags, {.blockLength = blockLength, .isRealTime = !(flags & ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE)})
    {
        EventBank bank;
        const uint32_t allBus = bank.groupBus("bus:/All"), someBus = bank.groupBus("bus:/All/Some", {.output = allBus});
        bank.inputBus(10, someBus);
        bank.inputBus(11, allBus);
        for (uint32_t i = 0; i < kEventCount; ++i)
        {
            EventItem event{.number = 100 + i, .inputBus = i == 2 ? 11u : 10u};
            const InstrumentItem endless = {.loopCount = -1};
            event.triggered = {{i == kHostSoundEvent
                                    ? bank.programmer("tone", event, endless)
                                    : bank.instrument(bank.waveform({makeTone(kLevels[i]), 1}), event, endless),
                                0, 480000}};
            event.sustainPoints = {470000};
            bank.add(event);
        }
        runtime.load(bank)->loadSampleData();
        EXPECT_EQ(runtime->flushSampleLoading(), ZIRK_OK);
        EXPECT_EQ(runtime->getBus("bus:/All/Some", &buses[0]), ZIRK_OK);
        EXPECT_EQ(runtime->getBus("bus:/All", &buses[1]), ZIRK_OK);
        for (size_t i = 0; i < kEventCount; ++i)
        {
            events[i] = runtime.create(100 + uint32_t(i));
            EXPECT_EQ(events[i]->setUserData(&callbacks[i]), ZIRK_OK);
            EXPECT_EQ(events[i]->setCallback(CallbackCounts::onCallback), ZIRK_OK);
        }
        ZIRK::System *engine = nullptr;
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        callbacks[kHostSoundEvent].sound =
            makeSound(engine, mono(makeTone(kLevels[kHostSoundEvent])), ZIRK_LOOP_NORMAL);
    }
};

// Makes a random call on the runtime, applies it to the model, and returns its description.
std::string makeRandomCall(std::mt19937 &random, Host &host, Model &model)
{
    const auto randomBelow = [&](uint32_t count) { return random() % count; };
    std::ostringstream text;
    // busCallKind: 0 pauses or resumes a bus, 1 mutes or unmutes it. Above 1, the call is for an event.
    if (const uint32_t busCallKind = randomBelow(10); busCallKind < 2)
    {
        const size_t bus = randomBelow(kBusCount);
        const bool isOn = randomBelow(2);
        text << (isOn ? "" : "un") << (busCallKind ? "mute" : "pause") << " bus " << bus;
        (busCallKind ? model.isBusMuted : model.isBusPaused)[bus] = isOn;
        model.isBusFadingOut |= busCallKind && isOn;
        EXPECT_EQ(busCallKind ? host.buses[bus]->setMute(isOn) : host.buses[bus]->setPaused(isOn), ZIRK_OK);
        // A muted event may be fading out into a pause. If its bus is unmuted now, the rest of this fade is heard.
        for (EventModel &event : model.events)
            event.samplesSinceHeard = busCallKind && !isOn
                                          ? std::min(event.samplesSinceHeard, event.samplesSinceRunning)
                                          : event.samplesSinceHeard;
        return text.str();
    }
    const size_t eventIndex = randomBelow(kEventCount);
    ZIRK::Quorin::EventInstance *event = host.events[eventIndex];
    EventModel &eventModel = model.events[eventIndex];
    switch (randomBelow(8))
    {
    case 0:
    case 1:
    case 2:
        text << "start " << eventIndex;
        eventModel.isRestarted = true;
        eventModel.plays = true;
        EXPECT_EQ(event->start(), ZIRK_OK);
        break;
    case 3:
    case 4:
    {
        const bool fades = randomBelow(2);
        text << (fades ? "stop " : "stop immediately ") << eventIndex;
        eventModel.plays = false;
        EXPECT_EQ(event->stop(fades ? ZIRK_QUORIN_STOP_ALLOWFADEOUT : ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        break;
    }
    case 5:
        eventModel.isPaused = randomBelow(2);
        text << (eventModel.isPaused ? "pause " : "resume ") << eventIndex;
        EXPECT_EQ(event->setPaused(eventModel.isPaused), ZIRK_OK);
        break;
    case 6:
    {
        constexpr float kPitches[] = {0, 0.25f, 0.5f, 1, 2};
        if (eventModel.pitch == 0) // the event was silent, but may be heard from now on
            eventModel.samplesSinceHeard = 0;
        eventModel.pitch = kPitches[randomBelow(5)];
        text << "pitch " << eventIndex << " " << eventModel.pitch;
        EXPECT_EQ(event->setPitch(eventModel.pitch), ZIRK_OK);
        break;
    }
    default:
        text << "seek " << eventIndex;
        EXPECT_EQ(event->setTimelinePosition(int(randomBelow(5000))), ZIRK_OK);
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
    // The gain of a mono sound in each of two speakers.
    for (const int seed : Seeds(isSynchronous ? 20 : 1))
    {
        std::mt19937 random{uint32_t(seed)};
        Host host(flags, blockLength);
        Model model;
        std::string log;
        size_t returnedValues = 0; // how many samples of both speakers render() has returned
        // Returns the next blocks of the left speaker. With a mixer thread, waits until they are mixed.
        const auto render = [&, blockLength = blockLength](int blocks)
        {
            if (isSynchronous)
                return host.runtime.renderBlocks(blocks).left();
            Samples newSamples;
            while ((newSamples = host.runtime.rendered(returnedValues)).size() < size_t(blocks) * blockLength * 2 &&
                   !HasFailure())
                EXPECT_EQ(host.runtime->flushCommands(), ZIRK_OK);
            returnedValues += newSamples.size();
            return Signal{newSamples, 2}.left();
        };
        const int fadeSamples = 4 * int(blockLength) + 64; // longest fade of a bus, in samples
        float lastSample = 0;
        const int settleBlocks = std::max(20, kSettleFrames / int(blockLength));
        const int rounds = isSynchronous ? 40 : 8; // fewer rounds with a mixer thread, which is slower
        for (int round = 0; round < rounds; ++round)
        {
            for (uint32_t framesLeft = 1 + random() % 4; framesLeft > 0; --framesLeft)
            {
                for (uint32_t calls = random() % 5; calls > 0; --calls)
                    log += makeRandomCall(random, host, model) + ", ";
                const int blocks = framesLeft > 1 ? int(random() % 4) : settleBlocks;
                log += "| " + std::to_string(blocks) + " | ";
                Samples heard;
                for (int i = 0; i < blocks; i += isSynchronous ? 1 : 2)
                {
                    const Samples newSamples = render(isSynchronous ? 1 : 2);
                    const float maximum = model.advanceAndGetMaximum(int(newSamples.size()), fadeSamples);
                    ASSERT_LE(peak(newSamples) / kSpeakerGain, maximum + 1e-3f)
                        << "seed " << seed << ": " << log << " " << i;
                    for (const float sample : newSamples)
                    {
                        ASSERT_NEAR(sample, lastSample, 4 * 0.7f / 64) << "seed " << seed << ": " << log << " " << i;
                        lastSample = sample;
                    }
                    heard.insert(heard.end(), newSamples.begin(), newSamples.end());
                }
                // Between two passes of its loop, a tone is silent for a moment. So this check uses the peak of the
                // last samples.
                if (framesLeft == 1)
                {
                    const Samples settled(heard.end() - kSettleFrames / 4, heard.end());
                    ASSERT_NEAR(peak(settled) / kSpeakerGain, model.settledLevel(), 1e-3f)
                        << "seed " << seed << ": " << log;
                }
            }
            for (size_t i = 0; i < kEventCount; ++i)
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
