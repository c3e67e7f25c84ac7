// Limits on the number of events or instruments that play at the same time.
#include "support/event_runtime.h"
#include "support/make_sound.h"

#include <functional>
#include <gtest/gtest.h>

namespace
{
constexpr int kBlock = 512;

// Stealing modes: what happens when an event starts, but the maximum number of events is already playing. With
// kVirtual, only the loudest events are heard, and the rest are virtual until there is room again. With the other
// modes, the oldest event stops, or the quietest one, or the one that is furthest from the listener.
constexpr uint32_t kVirtual = 1, kOldest = 2, kQuietest = 3, kFurthest = 4;

// Returns the 3D attributes of an event or a listener at this position on the x axis.
ZIRK_3D_ATTRIBUTES attributesAt(float x)
{
    return {{x, 0, 0}, {0, 0, 0}, {0, 0, 1}, {0, 1, 0}};
}
} // namespace

// A hi-hat sound of 150 ms plays every 200 ms. With a limit of one instance, each of these sounds must still be heard
// in full.
TEST(Limits, SoundsThatNeverOverlapAllPlay)
{
    constexpr int kHatFrames = 7200, kHatDistance = 9600, kHatCount = 5;
    struct Rig
    {
        EventBank bank;
        EventItem song{.number = 100};
        // Adds an instrument that plays the hi-hat.
        uint32_t addHat(const EventItem &event, const InstrumentItem &item = {})
        {
            return bank.instrument(bank.waveform(constant(0.5f, kHatFrames)), event, item);
        }
        // Adds an event that plays the hi-hat, and the instrument of the song that plays this event.
        uint32_t addHatEvent(uint32_t stealingMode)
        {
            EventItem event{.number = 200, .maxInstances = 1, .stealingMode = stealingMode, .flags = 0};
            event.triggered = {{addHat(event), 0, kHatFrames}};
            bank.add(event);
            return bank.nested(200, song);
        }
    };
    const struct
    {
        const char *what;
        std::function<TriggerItem(Rig &)> addClip;
    } cases[] = {
        {"an instrument",
         [](Rig &rig) {
             return TriggerItem{rig.addHat(rig.song, {.maxPolyphony = 1}), 0, kHatFrames};
         }},
        {"a scatterer",
         [](Rig &rig)
         {
             const ScattererItem spawn = {.minimumInterval = 0.2f, .maximumInterval = 0.2f, .maxPolyphony = 1};
             return TriggerItem{rig.bank.scatterer({rig.addHat(rig.song, {.isEntry = true})}, spawn, rig.song), 0,
                                480000};
         }},
        {"an event that stops its oldest instance",
         [](Rig &rig) {
             return TriggerItem{rig.addHatEvent(kOldest), 0, kHatFrames};
         }},
        {"an event whose quiet instances become virtual",
         [](Rig &rig) {
             return TriggerItem{rig.addHatEvent(kVirtual), 0, kHatFrames};
         }},
    };
    for (const auto &[what, addClip] : cases)
    {
        Rig rig;
        rig.song.triggered = {addClip(rig)};
        if (rig.song.triggered[0].length == kHatFrames)
        {
            rig.song.markers = {{50, 0, "again"}};
            rig.song.transitions = {{51, 50, kHatDistance, kHatDistance}};
        }
        rig.bank.add(rig.song);
        EventRuntime runtime;
        runtime.load(rig.bank);
        ASSERT_EQ(runtime.create(100)->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(kHatCount * kHatDistance / kBlock).left();
        int wrongFrames = 0;
        for (int i = 0; i < int(out.size()); ++i)
        {
            const int framesSinceHat = i % kHatDistance;
            // An inner event can fade in and out at the start and the end of a hi-hat sound.
            const bool isEdge = framesSinceHat % kHatFrames < 64 || framesSinceHat > kHatFrames - 64;
            wrongFrames +=
                !isEdge && std::abs(out[i] - (framesSinceHat < kHatFrames ? 0.5f * kSpeakerGain : 0)) > 1e-4f;
        }
        EXPECT_EQ(wrongFrames, 0) << what;
    }
}

// A new bird call cuts off the previous one, because only one call may play at a time. But here the scatterer is
// switched off before a new call begins. So the last call must play to its end.
TEST(Limits, LetTheLastSoundOfAScattererPlayToItsEnd)
{
    constexpr int kCallFrames = 36000, kBlocksBeforeNight = 44; // the next call would begin in the 47th block
    EventBank bank;
    EventItem birds{.number = 100};
    const uint32_t dayParameter = bank.next();
    bank.parameter({.name = "Day", .value = 1, .number = dayParameter});
    const uint32_t call = bank.instrument(bank.waveform(constant(0.5f, kCallFrames)), birds, {.isEntry = true});
    const ScattererItem spawn = {
        .minimumInterval = 0.5f, .maximumInterval = 0.5f, .maxPolyphony = 1, .stealingMode = kOldest};
    const uint32_t scatterer =
        bank.scatterer({call}, spawn, birds, {.conditions = EventBank::within(dayParameter, 0.5f, 1)});
    birds.triggered = {{scatterer, 0, 480000}};
    birds.parameters = {bank.use(dayParameter, {}, {scatterer})};
    bank.add(birds);
    EventRuntime runtime;
    runtime.load(bank);
    auto *const ambience = runtime.create(100);
    ASSERT_EQ(ambience->start(), ZIRK_OK);
    runtime.renderBlocks(kBlocksBeforeNight);
    ASSERT_EQ(ambience->setParameterByName("Day", 0), ZIRK_OK);
    const Samples out = runtime.renderBlocks(40).left();
    for (int i = 0; i < int(out.size()); ++i)
        ASSERT_NEAR(out[i], i + kBlocksBeforeNight * kBlock < kCallFrames ? 0.5f * kSpeakerGain : 0, 1e-4f) << i;
}

// Music is scheduled ahead of time. In each repetition of the loop, a new inner event steals the previous inner event.
// But the previous one must be heard until the new repetition begins.
TEST(Limits, AStolenInnerEventPlaysUntilItsSuccessorBegins)
{
    constexpr int kBarFrames = 12000, kBarCount = 8;
    for (const uint32_t stealingMode : {kOldest, kQuietest, kFurthest})
    {
        EventBank bank;
        EventItem bar{.number = 200, .maxInstances = 1, .stealingMode = stealingMode}, song{.number = 100};
        bar.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 2 * kBarFrames)), bar), 0, kBarFrames}};
        bank.add(bar);
        song.triggered = {{bank.nested(200, song), 0, kBarFrames}};
        song.markers = {{50, 0, "again"}};
        song.transitions = {{51, 50, kBarFrames, kBarFrames}};
        bank.add(song);
        EventRuntime runtime;
        runtime.load(bank);
        ASSERT_EQ(runtime.create(100)->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(kBarCount * kBarFrames / kBlock).left();
        int wrongFrames = 0;
        for (int i = 0; i < int(out.size()); ++i)
            // The bar fades out just before its end.
            wrongFrames += i % kBarFrames < kBarFrames - 100 && std::abs(out[i] - 0.5f * kSpeakerGain) > 1e-4f;
        EXPECT_EQ(wrongFrames, 0) << stealingMode;
    }
}

// An event whose sound has ended does not count for the limit any more, even while its reverb still has a tail.
TEST(Limits, AReverbTailDoesNotCountForTheLimit)
{
    constexpr uint32_t kReverbEffect = 19;
    EventBank bank;
    EventItem shot{.number = 100, .maxInstances = 1, .stealingMode = kVirtual};
    shot.effects = {bank.effect(kReverbEffect, {bytes(0u, 6000.0f)}, {.dryLevel = 0})};
    shot.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), shot), 0, 4800}};
    bank.add(shot);
    EventRuntime runtime;
    runtime.load(bank);
    for (const float volume : {1.0f, 0.8f, 0.8f})
    {
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->setVolume(volume), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        EXPECT_GT(peak(runtime.renderBlocks(11).left()), 0.7f * volume * 0.5f * kSpeakerGain);
        runtime.renderBlocks(36);
    }
}

// Adds event 100, of which one instance may be heard. The event slowly lowers its own volume, or that of its send, by
// the level of its track.
static void addSelfDuckingEvent(EventBank &bank, bool isAfterFader, bool ducksSend, float releaseMs = 300)
{
    constexpr uint32_t kVolume = 0;
    EventItem event{.number = 100, .maxInstances = 1, .stealingMode = kVirtual};
    const uint32_t send = bank.next(), target = ducksSend ? send : event.masterTrack();
    const uint32_t ducker = bank.follower(target, kVolume, -15, -60, -10, 300, releaseMs);
    const std::vector<uint32_t> sideChain = {bank.sideChain({}, {ducker})};
    const uint32_t track =
        bank.track(event, isAfterFader ? BusItem{.postEffects = sideChain} : BusItem{.effects = sideChain});
    const std::vector<PropertyItem> properties = {{.index = kVolume, .modulators = {ducker}}};
    if (ducksSend)
        event.effects = {bank.send(bank.returnBus("bus:/Hall", {}), 0, {.properties = properties, .number = send})};
    else
        event.trackProperties = properties;
    event.triggered = {
        {bank.instrument(bank.waveform(constant(0.2f, 4800)), event, {.loopCount = -1, .track = track})}};
    event.sustainPoints = {480};
    bank.add(event);
}

// While an instance is virtual, its track is muted. That must not make the instance louder than the other one, or the
// two would replace each other in each update.
TEST(Limits, InstancesThatDuckThemselvesDoNotTakeTurns)
{
    for (const bool isAfterFader : {false, true})
        for (const bool ducksSend : {false, true})
        {
            EventBank bank;
            addSelfDuckingEvent(bank, isAfterFader, ducksSend);
            EventRuntime runtime;
            runtime.load(bank);
            static int changeCount;
            changeCount = 0;
            EXPECT_EQ(runtime.event(100)->setCallback(
                          [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
                          {
                              ++changeCount;
                              return ZIRK_OK;
                          },
                          ZIRK_QUORIN_EVENT_CALLBACK_TOVIRTUAL | ZIRK_QUORIN_EVENT_CALLBACK_TOREAL),
                      ZIRK_OK);
            for (const float volume : {1.0f, 0.7f})
            {
                ZIRK::Quorin::EventInstance *instance = runtime.create(100);
                EXPECT_EQ(instance->setVolume(volume), ZIRK_OK);
                EXPECT_EQ(instance->start(), ZIRK_OK);
            }
            runtime.renderBlocks(100);
            EXPECT_EQ(changeCount, 1) << isAfterFader << ducksSend; // the softer instance becomes virtual
        }
}

TEST(Limits, AnEventThatDucksItselfIsNotTooLoudWhenItIsHeardAgain)
{
    for (const float releaseMs : {10.0f, 300.0f})
    {
        EventBank bank;
        addSelfDuckingEvent(bank, false, false, releaseMs);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *first = runtime.create(100), *second = runtime.create(100);
        EXPECT_EQ(second->setVolume(0.7f), ZIRK_OK);
        EXPECT_EQ(first->start(), ZIRK_OK);
        EXPECT_EQ(second->start(), ZIRK_OK);
        const float level = runtime.renderBlocks(100).left().back();
        EXPECT_EQ(first->setVolume(0.1f), ZIRK_OK); // only the second instance is heard
        runtime.renderBlocks(100);
        EXPECT_EQ(first->setVolume(1), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(5).left().back(), level, 0.05f * level) << releaseMs;
        EXPECT_EQ(first->setPaused(true), ZIRK_OK);
        runtime.renderBlocks(100);
        EXPECT_EQ(first->setPaused(false), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(5).left().back(), level, 0.05f * level) << "after a pause, " << releaseMs;
    }
}

TEST(Limits, TheSendOfAVirtualEventsInnerEventIsSilent)
{
    EventBank bank;
    const uint32_t hall = bank.returnBus("bus:/Hall", {});
    EventItem inner{.number = 200}, outer{.number = 100, .maxInstances = 1, .stealingMode = kVirtual};
    inner.effects = {bank.send(hall, 0)};
    inner.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), inner, {.loopCount = -1}), 0, 48000}};
    outer.triggered = {{bank.nested(200, outer), 0, 48000}};
    inner.sustainPoints = outer.sustainPoints = {480};
    bank.add(inner);
    bank.add(outer);
    EventRuntime runtime;
    runtime.load(bank);
    for (int instances = 1; instances <= 2; ++instances)
    {
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        // Only one event is heard. Its sound and its send to the return bus are equally loud, so the level is doubled.
        EXPECT_NEAR(runtime.renderBlocks(20).left().back(), 2 * 0.5f * kSpeakerGain, 1e-4f) << instances;
    }
}

// Two cars contain the same event, an engine, and only one engine may be heard. The second car is silent, because the
// cars have a limit, too, or because its bus is muted or paused. So the engine of the first car must be heard.
TEST(Limits, AnInnerEventOfASilentEventDoesNotSilenceOthers)
{
    enum Reason
    {
        Limit,
        MutedBus,
        PausedBus
    };
    for (const Reason reason : {Limit, MutedBus, PausedBus})
    {
        EventBank bank;
        EventItem engine{.number = 200, .maxInstances = 1, .stealingMode = kVirtual};
        engine.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), engine, {.loopCount = -1})}};
        engine.sustainPoints = {480};
        bank.add(engine);
        bank.inputBus(10, bank.groupBus("bus:/Traffic"));
        for (const uint32_t number : {100, 300})
        {
            EventItem car{.number = number, .maxInstances = 1, .stealingMode = kVirtual};
            car.inputBus = number == 100 ? EventBank::kInputBus : 10;
            car.triggered = {{bank.nested(engine.number, car)}};
            car.sustainPoints = {480};
            bank.add(car);
        }
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::Bus *traffic = nullptr;
        EXPECT_EQ(runtime->getBus("bus:/Traffic", &traffic), ZIRK_OK);
        EXPECT_EQ(traffic->setMute(reason == MutedBus), ZIRK_OK);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        ZIRK::Quorin::EventInstance *silentCar = runtime.create(reason == Limit ? 100 : 300);
        EXPECT_EQ(silentCar->setVolume(0.5f), ZIRK_OK);
        EXPECT_EQ(silentCar->start(), ZIRK_OK);
        runtime.renderBlocks(20);
        EXPECT_EQ(traffic->setPaused(reason == PausedBus), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(20).left().back(), 0.5f * kSpeakerGain, 1e-4f) << reason;
    }
}

// Each new instance must replace the previous one, because both are equally loud. The events are also heard through a
// return bus. The limit must compare their levels correctly at any volume of this bus.
TEST(Limits, TheLevelOfANewInstanceIncludesItsSend)
{
    for (const float hallVolume : {-6.0f, 3.0f})
        for (const uint32_t stealingMode : {kVirtual, kQuietest})
        {
            EventBank bank;
            EventItem shot{.number = 100, .maxInstances = 1, .stealingMode = stealingMode};
            shot.effects = {bank.send(bank.returnBus("bus:/Hall", {.volume = hallVolume}), 0)};
            shot.triggered = {{bank.instrument(bank.waveform(constant(0.1f, 48000)), shot), 0, 48000}};
            bank.add(shot);
            EventRuntime runtime;
            runtime.load(bank);
            for (int i = 0; i < 3; ++i)
            {
                ZIRK::Quorin::EventInstance *instance = runtime.create(100);
                EXPECT_EQ(instance->start(), ZIRK_OK);
                runtime.renderBlocks(10);
                bool isVirtual = true;
                EXPECT_EQ(instance->isVirtual(&isVirtual), ZIRK_OK);
                EXPECT_TRUE(!isVirtual && stateOf(instance) == ZIRK_QUORIN_PLAYBACK_PLAYING)
                    << i << ", mode " << stealingMode << ", reverb at " << hallVolume << " dB";
            }
        }
}

// Two events play into a bus with a limit. The first event is quieter. It has a send at full level, but this send is
// bypassed, so the limit must ignore the send.
TEST(Limits, TheLevelOfAnEventExcludesABypassedSend)
{
    constexpr uint32_t kBypassed = 1; // effect flag
    EventBank bank;
    const uint32_t hall = bank.returnBus("bus:/Hall", {});
    bank.inputBus(10, bank.groupBus("bus:/Steps", {.maxPolyphony = 1, .stealingMode = kQuietest}));
    for (const uint32_t number : {100, 200})
    {
        EventItem step{.number = number, .inputBus = 10};
        if (number == 100)
            step.effects = {bank.send(hall, 0, {.flags = kBypassed})};
        step.triggered = {{bank.instrument(bank.waveform(constant(0.1f, 48000)), step), 0, 48000}};
        bank.add(step);
    }
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *quiet = runtime.create(100), *loud = runtime.create(200);
    EXPECT_EQ(quiet->setVolume(0.1f), ZIRK_OK);
    EXPECT_EQ(quiet->start(), ZIRK_OK);
    runtime.renderBlocks(3);
    EXPECT_EQ(loud->start(), ZIRK_OK);
    runtime.renderBlocks(3);
    EXPECT_EQ(stateOf(loud), ZIRK_QUORIN_PLAYBACK_PLAYING);
    EXPECT_EQ(stateOf(quiet), ZIRK_QUORIN_PLAYBACK_STOPPED);
}

// A drum plays at most one hit at a time, and a quiet hit follows a loud one. The attack of the quiet hit must be
// heard.
TEST(Limits, AQuietSoundReplacesALoudOneWithoutDelay)
{
    for (const bool isBusFull : {false, true}) // true: the bus stops the loud hit; false: the host stops it
    {
        EventBank bank;
        bank.inputBus(10, bank.groupBus("bus:/Drums", {.maxPolyphony = isBusFull ? 1 : 2, .stealingMode = kOldest}));
        EventItem drum{.number = 100, .maxInstances = 1, .stealingMode = kVirtual, .inputBus = 10};
        drum.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 48000)), drum), 0, 48000}};
        bank.add(drum);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *loud = runtime.create(100), *quiet = runtime.create(100);
        EXPECT_EQ(loud->start(), ZIRK_OK);
        runtime.renderBlocks(4);
        EXPECT_EQ(isBusFull ? ZIRK_OK : loud->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        EXPECT_EQ(quiet->setVolume(0.5f), ZIRK_OK);
        EXPECT_EQ(quiet->start(), ZIRK_OK);
        constexpr int kFade = 64; // fade-out of the loud hit, in samples
        EXPECT_LT(difference(runtime.renderBlocks(4).left(kFade), constant(0.25f * kSpeakerGain, 4 * kBlock - kFade)),
                  1e-4f)
            << isBusFull;
    }
}

// An event in its release does not count for the limit of its bus any more. So another event has started on the bus,
// and the bus is full again. A new instance of the first event replaces the releasing one, and starts beyond the limit
// of the bus.
TEST(Limits, AnInstanceThatReplacesAnotherOneNeedsNoRoomOnItsBus)
{
    EventBank bank;
    bank.inputBus(10, bank.groupBus("bus:/Game", {.maxPolyphony = 1}));
    const uint32_t tone = bank.waveform(constant(0.1f, 4800));
    EventItem speech{.number = 100, .maxInstances = 1, .stealingMode = kOldest, .inputBus = 10};
    speech.trackProperties = {
        {.index = 0, .modulators = {bank.envelope(speech.masterTrack(), 0, 0, 0, 0, 0, 0, 0, 1000, -80)}}};
    EventItem drone{.number = 200, .inputBus = 10};
    for (EventItem *event : {&speech, &drone})
        event->instruments = {bank.instrument(tone, *event, {.loopCount = -1})};
    bank.add(speech);
    bank.add(drone);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *releasingInstance = runtime.create(100), *newInstance = runtime.create(100);
    EXPECT_EQ(releasingInstance->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(releasingInstance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(runtime.create(200)->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(newInstance->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stateOf(newInstance), ZIRK_QUORIN_PLAYBACK_PLAYING);
}

// Two instances start one after the other.
TEST(Limits, TheStealingModeDecidesWhichInstancesPlay)
{
    const struct
    {
        bool isBusLimited; // otherwise, the event has the limit
        int maximum;
        const char *playing[6]; // which of the two instances play, for each stealing mode; the last mode is unknown
    } cases[] = {{false, 0, {"", "12", "", "", "", ""}},
                 {false, 1, {"1", "12", "2", "2", "2", "1"}},
                 {true, 0, {"", "12", "2", "", "", "12"}},
                 {true, 1, {"1", "12", "2", "2", "2", "12"}}};
    for (const auto &[isBusLimited, maximum, playing] : cases)
        for (uint32_t mode = 0; mode < 6; ++mode)
        {
            EventBank bank;
            bank.inputBus(10, bank.groupBus("bus:/Game",
                                            {.maxPolyphony = isBusLimited ? maximum : INT_MAX, .stealingMode = mode}));
            EventItem hum{
                .number = 100, .maxInstances = isBusLimited ? 100 : maximum, .stealingMode = mode, .inputBus = 10};
            hum.instruments = {bank.instrument(bank.waveform(constant(0.1f, 4800)), hum, {.loopCount = -1})};
            bank.add(hum);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instances[] = {runtime.create(100), runtime.create(100)};
            for (ZIRK::Quorin::EventInstance *instance : instances)
            {
                EXPECT_EQ(instance->start(), ZIRK_OK);
                runtime.renderBlocks(6);
            }
            std::string found;
            for (int i = 0; i < 2; ++i)
                if (stateOf(instances[i]) == ZIRK_QUORIN_PLAYBACK_PLAYING)
                    found += std::to_string(i + 1);
            EXPECT_EQ(found, playing[mode]) << (isBusLimited ? "bus" : "event") << ", " << maximum << ", " << mode;
        }
}

// The host starts each hit in the block after the end of the previous one. The previous hit must not count for the
// limit any more, whether it was louder or quieter.
TEST(Limits, ASoundStopsCountingInTheBlockAfterItsEnd)
{
    constexpr int kHitBlocks = 9;
    constexpr uint32_t kRefuses = 0;
    for (const bool isBusLimited : {false, true})
        for (const uint32_t stealingMode : {kRefuses, kVirtual, kQuietest})
        {
            if (isBusLimited && stealingMode == kVirtual)
                continue;
            EventBank bank;
            const int eventLimit = isBusLimited ? INT_MAX : 1, busLimit = isBusLimited ? 1 : INT_MAX;
            bank.inputBus(10,
                          bank.groupBus("bus:/Hits", BusItem{.maxPolyphony = busLimit, .stealingMode = stealingMode}));
            EventItem hit{.number = 100, .maxInstances = eventLimit, .stealingMode = stealingMode, .inputBus = 10};
            hit.triggered = {{bank.instrument(bank.waveform(constant(0.5f, kHitBlocks * kBlock - 100)), hit), 0, 480}};
            bank.add(hit);
            EventRuntime runtime;
            runtime.load(bank);
            for (const float volume : {1.0f, 0.5f, 0.8f, 0.3f})
            {
                ZIRK::Quorin::EventInstance *instance = runtime.create(100);
                EXPECT_EQ(instance->setVolume(volume), ZIRK_OK);
                EXPECT_EQ(instance->start(), ZIRK_OK);
                EXPECT_EQ(instance->release(), ZIRK_OK);
                EXPECT_NEAR(runtime.renderBlocks(kHitBlocks).left()[10], volume * 0.5f * kSpeakerGain, 1e-4f)
                    << "mode " << stealingMode << (isBusLimited ? " of a bus" : " of an event");
            }
        }
}

// All calls between two updates take effect together, whatever their order. The limit must compare the events at the
// positions that they and the listener have in the next update.
TEST(Limits, EventsAreComparedAtTheirPositionsInTheNextUpdate)
{
    constexpr int kLimit = 4;
    for (const uint32_t stealingMode : {kQuietest, kFurthest})
        for (const bool isBusLimited : {false, true})
            for (const bool isListenerFirst : {true, false})
            {
                EventBank bank;
                bank.inputBus(10, bank.groupBus("bus:/Units", {.maxPolyphony = isBusLimited ? kLimit : INT_MAX,
                                                               .stealingMode = stealingMode}));
                EventItem machine{.number = 100, .stealingMode = stealingMode, .inputBus = 10};
                machine.maxInstances = isBusLimited ? 100 : kLimit;
                machine.effects = {bank.panner(1, 50)};
                machine.instruments = {
                    bank.instrument(bank.waveform(constant(0.1f, 4800)), machine, {.loopCount = -1})};
                bank.add(machine);
                EventRuntime runtime;
                runtime.load(bank);
                ZIRK::Quorin::EventInstance *machines[2 * kLimit];
                for (const int firstMachine : {0, kLimit})
                {
                    const ZIRK_3D_ATTRIBUTES attributes = attributesAt(firstMachine ? 1000 : 0);
                    if (isListenerFirst)
                    {
                        EXPECT_EQ(runtime->setListenerAttributes(0, &attributes), ZIRK_OK);
                    }
                    for (int i = firstMachine; i < firstMachine + kLimit; ++i)
                    {
                        machines[i] = runtime.create(100);
                        EXPECT_EQ(machines[i]->start(), ZIRK_OK);
                        EXPECT_EQ(machines[i]->set3DAttributes(&attributes), ZIRK_OK);
                    }
                    if (!isListenerFirst)
                    {
                        EXPECT_EQ(runtime->setListenerAttributes(0, &attributes), ZIRK_OK);
                    }
                    runtime.renderBlocks(4);
                }
                for (int i = 0; i < 2 * kLimit; ++i)
                    EXPECT_EQ(stateOf(machines[i]),
                              i < kLimit ? ZIRK_QUORIN_PLAYBACK_STOPPED : ZIRK_QUORIN_PLAYBACK_PLAYING)
                        << i << ", mode " << stealingMode << ", limit of the bus: " << isBusLimited
                        << ", listener first: " << isListenerFirst;
            }
}

// Two hits start between two updates. The first hit steals the oldest instance, and the host starts this same instance
// again for the second hit.
TEST(Limits, AStolenInstanceCanStartAgainBeforeTheNextUpdate)
{
    for (const uint32_t stealingMode : {kOldest, kQuietest})
        for (const bool isBusLimited : {false, true})
        {
            EventBank bank;
            bank.inputBus(10, bank.groupBus("bus:/Hits", {.maxPolyphony = isBusLimited ? 2 : INT_MAX,
                                                          .stealingMode = stealingMode}));
            EventItem hit{
                .number = 100, .maxInstances = isBusLimited ? 100 : 2, .stealingMode = stealingMode, .inputBus = 10};
            hit.triggered = {{bank.instrument(bank.waveform(constant(0.25f, 48000)), hit), 0, 48000}};
            bank.add(hit);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *const hits[] = {runtime.create(100), runtime.create(100), runtime.create(100)};
            for (const int i : {0, 1})
            {
                EXPECT_EQ(hits[i]->start(), ZIRK_OK);
                runtime.renderBlocks(4);
            }
            for (const int i : {2, 0})
                EXPECT_EQ(hits[i]->start(), ZIRK_OK);
            runtime.renderBlocks(4);
            const ZIRK_QUORIN_PLAYBACK_STATE expectedStates[] = {
                ZIRK_QUORIN_PLAYBACK_PLAYING, ZIRK_QUORIN_PLAYBACK_STOPPED, ZIRK_QUORIN_PLAYBACK_PLAYING};
            for (int i = 0; i < 3; ++i)
                EXPECT_EQ(stateOf(hits[i]), expectedStates[i])
                    << i << ", mode " << stealingMode << ", of the bus: " << isBusLimited;
        }
}

TEST(Limits, OfSeveralStartsBeforeAnUpdateTheLastInstancePlays)
{
    EventBank bank;
    EventItem speech{.number = 100, .maxInstances = 1, .stealingMode = kOldest};
    speech.triggered = {{bank.instrument(bank.waveform(constant(0.25f, 48000)), speech), 0, 48000}};
    bank.add(speech);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *const first = runtime.create(100), *const second = runtime.create(100);
    for (ZIRK::Quorin::EventInstance *each : {first, second, first})
        EXPECT_EQ(each->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stateOf(first), ZIRK_QUORIN_PLAYBACK_PLAYING);
    EXPECT_EQ(stateOf(second), ZIRK_QUORIN_PLAYBACK_STOPPED);
}

// A parameter makes a hit up to 20 dB quieter. The louder of two hits must be heard, whichever starts first, and
// whatever the second instance has played before.
TEST(Limits, ANewInstanceIsComparedAtTheLevelSetByItsParameters)
{
    for (const bool hasPlayedBefore : {false, true})
        for (const bool isLouderFirst : {false, true})
        {
            EventBank bank;
            EventItem hit{.number = 100, .maxInstances = 1, .stealingMode = kQuietest};
            const uint32_t volumeCurve = bank.curve(hit.masterTrack(), 0, {{0, -20}, {10, 0}});
            hit.trackProperties = {{.index = 0, .curves = {volumeCurve}}};
            hit.parameters = {bank.parameter({.name = "Power", .maximum = 10}, {volumeCurve})};
            hit.triggered = {{bank.instrument(bank.waveform(constant(0.25f, 48000)), hit), 0, 48000}};
            bank.add(hit);
            EventRuntime runtime;
            runtime.load(bank);
            const auto startHit = [&](ZIRK::Quorin::EventInstance *instance, float power)
            {
                EXPECT_EQ(instance->setParameterByName("Power", power), ZIRK_OK);
                EXPECT_EQ(instance->start(), ZIRK_OK);
                runtime.renderBlocks(4);
            };
            ZIRK::Quorin::EventInstance *const first = runtime.create(100), *const second = runtime.create(100);
            if (hasPlayedBefore)
            {
                startHit(second, isLouderFirst ? 10 : 0);
                EXPECT_EQ(second->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
                runtime.renderBlocks(4);
            }
            startHit(first, isLouderFirst ? 8 : 2);
            startHit(second, isLouderFirst ? 2 : 8);
            EXPECT_NEAR(runtime.renderBlocks(1).left().back(), 0.25f * kSpeakerGain * std::pow(10.0f, -4 / 20.0f),
                        1e-4f)
                << "used: " << hasPlayedBefore << ", the louder one first: " << isLouderFirst;
        }
}

// The instance `first` has played once, and has faded out at its end. When this instance starts again, the limit must
// use its full level, not the level after the fade-out.
TEST(Limits, ARestartedInstanceIsComparedAtItsFullLevel)
{
    for (const bool hasRelease : {true, false}) // false: a curve on the timeline fades the sound out
    {
        EventBank bank;
        EventItem speech{.number = 100, .maxInstances = 1, .stealingMode = kQuietest};
        PropertyItem volume{.index = 0};
        if (hasRelease)
            volume.modulators = {bank.envelope(speech.masterTrack(), 0, 0, 0, 0, 0, 0, 0, 100, -80)};
        else
            volume.curves = speech.curves = {bank.curve(speech.masterTrack(), 0, {{4800, 0}, {9600, -80}}, true)};
        speech.trackProperties = {volume};
        speech.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 9600)), speech), 0, 9600}};
        bank.add(speech);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *const first = runtime.create(100), *const second = runtime.create(100);
        EXPECT_EQ(second->setVolume(0.5f), ZIRK_OK);
        for (const auto &[each, blocks] : {std::pair{first, 40}, {second, 4}, {first, 4}})
        {
            EXPECT_EQ(each->start(), ZIRK_OK);
            runtime.renderBlocks(blocks);
        }
        EXPECT_EQ(stateOf(first), ZIRK_QUORIN_PLAYBACK_PLAYING) << "has a release: " << hasRelease;
    }
}

// A game starts all sounds of a scene before the next update, and all of them fade in from silence. The limit must keep
// the sound that is the loudest after its fade-in.
TEST(Limits, TheLoudestOfSeveralEventsThatFadeInPlays)
{
    for (const bool isBusLimited : {false, true})
        for (const bool isLoudestFirst : {false, true})
        {
            EventBank bank;
            bank.inputBus(10, bank.groupBus("bus:/World",
                                            {.maxPolyphony = isBusLimited ? 1 : INT_MAX, .stealingMode = kQuietest}));
            EventItem wind{.number = 100, .stealingMode = kQuietest, .inputBus = 10};
            wind.maxInstances = isBusLimited ? 100 : 1;
            wind.trackProperties = {
                {.index = 0, .modulators = {bank.envelope(wind.masterTrack(), 0, -80, 0, 0, 100, 0, 0, 0, -80)}}};
            wind.instruments = {bank.instrument(bank.waveform(constant(0.5f, 4800)), wind, {.loopCount = -1})};
            bank.add(wind);
            EventRuntime runtime;
            runtime.load(bank);
            for (const float volume : {isLoudestFirst ? 1 : 0.5f, isLoudestFirst ? 0.5f : 1})
            {
                ZIRK::Quorin::EventInstance *instance = runtime.create(100);
                EXPECT_EQ(instance->setVolume(volume), ZIRK_OK);
                EXPECT_EQ(instance->start(), ZIRK_OK);
            }
            EXPECT_NEAR(runtime.renderBlocks(20).left().back(), 0.5f * kSpeakerGain, 1e-3f)
                << "limit of the bus: " << isBusLimited << ", the loudest first: " << isLoudestFirst;
        }
}

TEST(Limits, AHostCanPlayMoreEventsThanThereAreChannels)
{
    constexpr int kEventCount = 5000, kChannelCount = 4095; // an engine can't have more channels
    EventBank bank;
    EventItem machine{.number = 100, .maxInstances = kEventCount};
    machine.instruments = {bank.instrument(bank.waveform(constant(0.001f, 4800)), machine, {.loopCount = -1})};
    bank.add(machine);
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                         {.maxChannels = kChannelCount});
    runtime.load(bank);
    std::vector<ZIRK::Quorin::EventInstance *> machines;
    for (int i = 0; i < kEventCount; ++i)
    {
        machines.push_back(runtime.create(100));
        ASSERT_EQ(machines.back()->start(), ZIRK_OK);
    }
    runtime.renderBlocks(3);
    ZIRK::System *engine = nullptr;
    int playingChannels = 0;
    ASSERT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    EXPECT_EQ(engine->getChannelsPlaying(&playingChannels, nullptr), ZIRK_OK);
    EXPECT_EQ(playingChannels, kChannelCount);
    EXPECT_EQ(std::count_if(machines.begin(), machines.end(),
                            [](auto *machine) { return stateOf(machine) == ZIRK_QUORIN_PLAYBACK_PLAYING; }),
              kEventCount);
}

// A global parameter starts an instrument in each of 1500 events, for example the rain on each roof of a city.
TEST(Limits, AParameterCanStartSoundsInAnyNumberOfEvents)
{
    constexpr int kRoofCount = 1500, kRainParameter = 90;
    EventBank bank;
    EventItem roof{.number = 100, .maxInstances = kRoofCount};
    bank.parameter({.name = "Rain", .flags = 1, .number = kRainParameter});
    roof.parameters = {
        bank.use(kRainParameter, {},
                 {bank.instrument(bank.waveform(constant(0.001f, 4800)), roof,
                                  {.loopCount = -1, .conditions = EventBank::within(kRainParameter, 0.5f, 1)})})};
    roof.triggered = {{bank.silence(10, roof), 0, 4800}};
    roof.sustainPoints = {4800};
    bank.add(roof);
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                         {.maxChannels = 2 * kRoofCount});
    runtime.load(bank)->loadSampleData();
    for (int i = 0; i < kRoofCount; ++i)
        ASSERT_EQ(runtime.create(100)->start(), ZIRK_OK);
    runtime.renderBlocks(3);
    EXPECT_EQ(runtime->setParameterByName("Rain", 1), ZIRK_OK);
    runtime.renderBlocks(3);
    ZIRK::System *engine = nullptr;
    int playingChannels = 0;
    ASSERT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    EXPECT_EQ(engine->getChannelsPlaying(&playingChannels, nullptr), ZIRK_OK);
    EXPECT_EQ(playingChannels, kRoofCount);
}

// A city has more loops than there are channels. The listener moves to one place after another, in large or small
// steps. All loops of the current place must be heard.
TEST(Limits, ChannelsGoToLoopsNearTheListener)
{
    constexpr int kPlaceCount = 40, kMachinesPerPlace = 8;
    for (const float listenerStep : {100.0f, 5.0f}) // how far the listener moves in each update
    {
        EventBank bank;
        EventItem machine{.number = 100, .maxInstances = kPlaceCount * kMachinesPerPlace};
        machine.effects = {bank.panner(1, 50)};
        machine.instruments = {bank.instrument(bank.waveform(constant(0.1f, 4800)), machine, {.loopCount = -1})};
        bank.add(machine);
        EventRuntime runtime; // with 128 channels
        runtime.load(bank);
        for (int i = 0; i < kPlaceCount * kMachinesPerPlace; ++i)
        {
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            ZIRK_3D_ATTRIBUTES attributes = attributesAt(float(i % kPlaceCount) * 1000);
            // The machines of a place have different heights, so that they become audible in different updates.
            attributes.position.y = -0.5f - float(i / kPlaceCount);
            EXPECT_EQ(instance->set3DAttributes(&attributes), ZIRK_OK);
            EXPECT_EQ(instance->start(), ZIRK_OK);
        }
        float levelOfFirstVisit = 0;
        for (int visit = 0; visit < kPlaceCount; ++visit)
        {
            ZIRK_3D_ATTRIBUTES listener = attributesAt(float(visit * 7 % kPlaceCount) * 1000);
            for (listener.position.y = 100; listener.position.y > 0;)
            {
                listener.position.y -= listenerStep;
                EXPECT_EQ(runtime->setListenerAttributes(0, &listener), ZIRK_OK);
                runtime.renderBlocks(1);
            }
            const float heard = runtime.renderBlocks(4).left().back();
            levelOfFirstVisit = visit ? levelOfFirstVisit : heard;
            EXPECT_GT(heard, 0.3f);
            EXPECT_NEAR(heard, levelOfFirstVisit, 1e-3f) << "visit " << visit << " in steps of " << listenerStep;
        }
    }
}

// When there are more loops than channels, the loops take channels from each other. Paused loops must not do so.
TEST(Limits, PausedLoopsTakeNoChannels)
{
    EventBank bank;
    EventItem machine{.number = 100, .maxInstances = INT_MAX};
    machine.instruments = {bank.instrument(bank.waveform(constant(0.1f, 4800)), machine, {.loopCount = -1})};
    bank.add(machine);
    EventRuntime runtime; // with 128 channels
    runtime.load(bank);
    static int startedSounds;
    for (int i = 0; i < 140; ++i)
    {
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        const auto countSound = [](unsigned int, ZIRK_QUORIN_EVENTINSTANCE *, void *)
        {
            ++startedSounds;
            return ZIRK_OK;
        };
        EXPECT_EQ(instance->setCallback(countSound, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
    }
    constexpr int kTenSeconds = 10 * 48000 / kBlock;
    ZIRK::Quorin::Bus *master = nullptr;
    ASSERT_EQ(runtime->getBus("bus:/", &master), ZIRK_OK);
    for (const bool isPaused : {false, true})
    {
        EXPECT_EQ(master->setPaused(isPaused), ZIRK_OK);
        runtime.renderBlocks(8);
        startedSounds = 0;
        runtime.renderBlocks(kTenSeconds);
        EXPECT_EQ(startedSounds == 0, isPaused) << startedSounds;
    }
}

// A loop has lost its channel to sounds with a higher priority. The loop must not take back a channel while these
// sounds play, but must be heard again when one of them has ended.
TEST(Limits, ALoopTakesNoChannelFromAMoreImportantSound)
{
    EventBank bank;
    EventItem wind{.number = 100, .priority = 200};
    wind.instruments = {bank.instrument(bank.waveform(constant(0.1f, 4800)), wind, {.loopCount = -1})};
    bank.add(wind);
    EventRuntime runtime; // with 128 channels
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    runtime.renderBlocks(4);

    ZIRK::System *engine = nullptr;
    ASSERT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    // By default, a sound has the priority 128. This is more important than the priority of the wind, 200.
    ZIRK::Sound *const importantSound = makeSound(engine, mono(constant(0, 4800)), ZIRK_LOOP_NORMAL);
    std::vector<ZIRK::Channel *> importantChannels(128);
    for (ZIRK::Channel *&channel : importantChannels)
    {
        EXPECT_EQ(engine->playSound(importantSound, nullptr, false, &channel), ZIRK_OK);
        EXPECT_EQ(channel->setVolume(0), ZIRK_OK); // a silent channel needs no voice of the mixer
    }
    EXPECT_EQ(runtime.renderBlocks(4 * 48000 / kBlock).left().back(), 0);
    EXPECT_EQ(importantChannels[5]->stop(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(4).left().back(), 0.1f * kSpeakerGain, 1e-4f);
}
