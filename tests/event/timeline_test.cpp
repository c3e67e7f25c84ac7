// When instruments begin and end on an event's timeline, and how the timeline moves.
//
// Many events here are loops: the transition {51, 50, end, end} has the number 51 and jumps from the position `end`
// back to the marker with the number 50.
#include "event/hang.h"
#include "event/spans.h"
#include "support/event_runtime.h"
#include "support/make_sound.h"

#include <gtest/gtest.h>

#include <cstring>

namespace
{
constexpr int kBlock = 512;

// A callback for a marker or a beat.
struct ReportedCallback
{
    uint32_t type;
    int position;     // on the timeline, in ms
    std::string name; // of the marker; for a beat, such as "2.1", the numbers of its bar and of the beat in this bar
    bool operator==(const ReportedCallback &) const = default;
};
std::vector<ReportedCallback> gCallbacks;
// Adds the marker or beat to gCallbacks.
ZIRK_RESULT recordCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *instance, void *parameters)
{
    int timelinePosition = 0;
    EXPECT_EQ(reinterpret_cast<ZIRK::Quorin::EventInstance *>(instance)->getTimelinePosition(&timelinePosition),
              ZIRK_OK);
    if (type == ZIRK_QUORIN_EVENT_CALLBACK_MARKER)
    {
        const auto &marker = *static_cast<ZIRK_QUORIN_MARKER *>(parameters);
        gCallbacks.push_back({type, marker.position, marker.name});
    }
    else if (type == ZIRK_QUORIN_EVENT_CALLBACK_BEAT)
    {
        const auto &beat = *static_cast<ZIRK_QUORIN_BEAT *>(parameters);
        gCallbacks.push_back({type, beat.position, std::to_string(beat.bar) + "." + std::to_string(beat.beat)});
    }
    // The timeline has passed the beat or marker by less than a block. Positions are in ms.
    EXPECT_GE(timelinePosition, gCallbacks.back().position);
    EXPECT_LE(timelinePosition, gCallbacks.back().position + 1000 * kBlock / 48000 + 1);
    return ZIRK_OK;
}
} // namespace

TEST(Timeline, InstrumentsEndWithTheirClipOrPlayToTheirEnd)
{
    EventBank bank;
    const uint32_t tone = bank.waveform(constant(0.5f, 9600));
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(tone, event), 4800, 2400}};
    event.timeLocked = {{bank.instrument(tone, event, {.flags = 1}), 24000, 2400}}; // 1: ends with its clip
    const uint32_t entry = bank.instrument(tone, event, {.isEntry = true});
    // This clip is so short that its end is scheduled together with the start of the playlist.
    event.triggered.push_back({bank.multi({entry}, event, 0, {.flags = 1}), 0, 2400});
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    start(runtime);
    EXPECT_EQ(spansIn(runtime.renderBlocks(80).left()), (std::vector<Span>{{0, 2400}, {4800, 14400}, {24000, 26400}}));
}

TEST(Timeline, AnInstrumentCanStartWithItsEventAndAgainAtItsClip)
{
    for (const bool isTimeLocked : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t tone = bank.instrument(bank.waveform(constant(0.5f, 4800)), event);
        event.instruments = {tone};
        (isTimeLocked ? event.timeLocked : event.triggered) = {{tone, 24000, 4800}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        EXPECT_EQ(spansIn(runtime.renderBlocks(80).left()), (std::vector<Span>{{0, 4800}, {24000, 28800}}))
            << isTimeLocked;
    }
}

// An instrument has two clips. In the first one it is triggered, so its sound plays to its own end at sample 72000. In
// the second one it is time-locked, and is cut off. The second clip begins where the first one ends, or where a
// transition begins, on the timeline of this transition.
TEST(Timeline, AnInstrumentCanBeTriggeredInOneClipAndTimeLockedInAnother)
{
    for (const bool isInTransition : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100, .sustainPoints = {200000}};
        const uint32_t tone = bank.instrument(bank.waveform(constant(0.25f, 72000)), event);
        event.triggered = {{tone, 0, 24000}};
        if (isInTransition)
        {
            event.triggered[0].length = 48000;
            event.markers = {{50, 120000, "destination"}};
            event.transitions = {{51, 50, 24000, 24000}};
            event.transitions[0].timeline = {.length = 9600, .leadIn = 4800, .timeLocked = {{tone, 0, 9600}}};
        }
        else
            event.timeLocked = {{tone, 24000, 9600}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        const Samples heard = runtime.renderBlocks(150).left();
        for (const auto &[position, soundCount] : {std::pair{12000, 1}, {26400, 2}, {31200, 2}, {48000, 1}, {73000, 0}})
            EXPECT_NEAR(heard[size_t(position)], float(soundCount) * 0.25f * kSpeakerGain, 1e-4f)
                << position << " " << isInTransition;
    }
}

// The sound is longer than its clip. The whole sound must be heard without a gap, and the next update pass must not
// start any part of the sound again. A loop must finish the repetition in which the clip ends, and then play what
// follows the loop in the sound.
TEST(Timeline, ASoundLongerThanItsClipPlaysOnlyOnce)
{
    const struct
    {
        int rate, frames, loopCount;
        uint32_t clipTicks;      // length of the sound's clip
        int heardFrames;         // rounded up to a whole frame
        uint32_t loopFrames = 0; // length of the loop, which begins with the sound; 0: the whole sound
    } cases[] = {{44100, 1000, 0, 1000, 1089},
                 {44100, 1000, 0, 480, 1089},
                 {48000, 441, -1, 12345, 28 * 441},
                 {48000, 3600, -1, 4790, 2 * 2400 + 1200, 2400}};
    for (const auto &[rate, frames, loopCount, clipTicks, heardFrames, loopFrames] : cases)
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t tone = bank.waveform(mono(constant(0.5f, frames)), 1, rate, loopFrames);
        event.triggered = {{bank.instrument(tone, event, {.loopCount = loopCount}), 0, clipTicks}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        EXPECT_EQ(spansIn(runtime.renderBlocks(40).left()), (std::vector<Span>{{0, heardFrames}})) << frames;
    }
}

// The end of the loop's clip is already scheduled when the host moves the playhead back into the clip.
TEST(Timeline, ALoopContinuesAfterASeekJustBeforeTheEndOfItsClip)
{
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t tone = bank.waveform(mono(constant(0.5f, 3600)), 1, 48000, 2400);
    event.triggered = {{bank.instrument(tone, event, {.loopCount = -1}), 0, 9600}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    runtime.renderBlocks(16);
    EXPECT_EQ(instance->setTimelinePosition(50), ZIRK_OK);
    EXPECT_EQ(spansIn(runtime.renderBlocks(14).left()), (std::vector<Span>{{0, 14 * 512}}));
}

// Where the clip of one loop ends and the next clip begins, there must be neither a gap nor an overlap.
TEST(Timeline, AdjacentLoopsJoinOnTheExactSample)
{
    for (const int rate : {48000, 44100, 32000})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t tone = bank.waveform(mono(constant(0.5f, rate / 10)), 1, rate);
        for (uint32_t i = 0; i < 3; ++i)
            event.triggered.push_back({bank.instrument(tone, event, {.loopCount = -1}), i * 14400, 14400});
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        const Samples heard = runtime.renderBlocks(100).left();
        EXPECT_LT(difference(Samples(&heard[0], &heard[43200]), constant(0.5f * kSpeakerGain, 43200)), 1e-4f) << rate;
        EXPECT_EQ(peak(Samples(&heard[43200], &heard.back())), 0) << rate;
    }
}

// Sounds that follow each other must join without a gap at any pitch of the event and at any sample rate of the mixer.
// In event 100, each sound has its own clip. In event 101, the sounds are entries of a playlist.
TEST(Timeline, SoundsJoinOnTheExactSampleAtAnyRate)
{
    for (const int rate : {44100, 24000, 96000, 48000})
        for (const float pitch : {1.0f, 0.83f, 1.35f})
        {
            EventBank bank;
            EventItem eventWithClips{.number = 100}, eventWithPlaylist{.number = 101};
            std::vector<uint32_t> entries;
            uint32_t end = 0;
            for (uint32_t length = 2000; length < 5000; length += 271)
            {
                const uint32_t sound = bank.waveform(constant(0.25f, int(length)));
                eventWithClips.triggered.push_back({bank.instrument(sound, eventWithClips), end, length});
                entries.push_back(
                    bank.instrument(sound, eventWithPlaylist, {.pitch = float(length % 7), .isEntry = true}));
                end += length;
            }
            eventWithPlaylist.triggered = {{bank.multi(entries, eventWithPlaylist, 0, {.loopCount = -1}), 0, end}};
            for (const EventItem &event : {eventWithClips, eventWithPlaylist})
                bank.add(event);
            for (const uint32_t event : {100u, 101u})
            {
                EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                     {.rate = rate});
                runtime.load(bank);
                ZIRK::Quorin::EventInstance *instance = runtime.create(event);
                EXPECT_EQ(instance->setPitch(pitch), ZIRK_OK);
                EXPECT_EQ(instance->start(), ZIRK_OK);
                const int length = int(double(end) / pitch * rate / 48000) - 10;
                const Samples heard = runtime.renderBlocks(length / 512).left();
                EXPECT_LT(difference(heard, constant(0.25f * kSpeakerGain, int(heard.size()))), 1e-4f)
                    << rate << " Hz, event " << event << " at " << pitch;
            }
        }
}

// Clips last a whole number of ticks, but a sound with its own pitch can end between two ticks. There must be neither a
// gap nor an overlap between such a sound and the next one.
TEST(Timeline, SoundsOfAnyPitchJoinOnTheExactSample)
{
    EventBank bank;
    EventItem triggeredEvent{.number = 100}, timeLockedEvent{.number = 101};
    uint32_t end = 0;
    for (int i = 0; i < 300; ++i)
    {
        const int frames = 500 + 7 * i;
        const float pitch = float(i % 13 - 6);
        const uint32_t sound = bank.waveform(constant(0.25f, frames));
        const auto length = uint32_t(std::lround(frames / std::exp2(pitch / 12)));
        triggeredEvent.triggered.push_back({bank.instrument(sound, triggeredEvent, {.pitch = pitch}), end, length});
        timeLockedEvent.timeLocked.push_back({bank.instrument(sound, timeLockedEvent, {.pitch = pitch}), end, length});
        end += length;
    }
    for (const EventItem &event : {triggeredEvent, timeLockedEvent})
    {
        bank.add(event);
        EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, {.rate = 44100});
        runtime.load(bank);
        EXPECT_EQ(runtime.create(event.number)->start(), ZIRK_OK);
        const Samples heard = runtime.renderBlocks(int(double(end) * 44100 / 48000) / 512 - 1).left();
        int overlaps = 0, gaps = 0; // in samples
        for (size_t i = 1; i < heard.size(); ++i)
        {
            overlaps += heard[i] > 0.251f * kSpeakerGain;
            gaps += heard[i] < 0.249f * kSpeakerGain;
        }
        EXPECT_EQ(overlaps, 0) << event.number;
        EXPECT_EQ(gaps, 0) << event.number;
    }
}

// A command is an instrument that makes no sound: here it adds 1 to a parameter. At 44100 Hz, a tick is shorter than a
// sample. So the clip of the command can begin on the same sample on which the loop ends.
TEST(Timeline, ACommandInTheLastTickOfALoopRuns)
{
    constexpr uint32_t kIncrementParameter = 3; // kind of a command
    constexpr int kLoopTicks = 4801;
    for (const bool isTimeLocked : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t countParameter = bank.next();
        event.parameters = {bank.parameter({.name = "Turns", .maximum = 1000, .value = 0, .number = countParameter})};
        (isTimeLocked ? event.timeLocked : event.triggered)
            .push_back({bank.command(kIncrementParameter, countParameter, 1, event), kLoopTicks - 1, 1});
        event.markers = {{10, 0, "start"}};
        event.transitions = {{11, 10, kLoopTicks, kLoopTicks}};
        bank.add(event);
        EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, {.rate = 44100});
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = start(runtime);
        runtime.renderBlocks(500);
        float count = 0;
        EXPECT_EQ(instance->getParameterByName("Turns", nullptr, &count), ZIRK_OK);
        // The event starts two blocks after the call.
        EXPECT_NEAR(count, 498 * kBlock * 48000.0 / 44100 / kLoopTicks, 1) << isTimeLocked;
    }
}

// Each command adds 1 to a parameter. Its clip is only the last tick before a sustain point, or begins before the
// sustain point and ends after it.
TEST(Timeline, CommandsBeforeASustainPointRunOnce)
{
    constexpr uint32_t kIncrementParameter = 3, kSustainPointCount = 13, kTicksBetweenPoints = 4801;
    for (const auto &[ticksBeforePoint, clipTicks] : {std::pair{1u, 1u}, {480u, 960u}})
        for (const bool isTimeLocked : {false, true})
        {
            EventBank bank;
            EventItem event{.number = 100};
            const uint32_t countParameter = bank.next();
            event.parameters = {
                bank.parameter({.name = "Done", .maximum = 1000, .value = 0, .number = countParameter})};
            for (uint32_t sustainPoint = kTicksBetweenPoints; sustainPoint <= kSustainPointCount * kTicksBetweenPoints;
                 sustainPoint += kTicksBetweenPoints)
            {
                event.sustainPoints.push_back(sustainPoint);
                (isTimeLocked ? event.timeLocked : event.triggered)
                    .push_back({bank.command(kIncrementParameter, countParameter, 1, event),
                                sustainPoint - ticksBeforePoint, clipTicks});
            }
            bank.add(event);
            EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                 {.rate = 44100});
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = start(runtime);
            for (uint32_t sustainPoint = 1; sustainPoint <= kSustainPointCount; ++sustainPoint)
            {
                runtime.renderBlocks(15);
                float count = 0;
                EXPECT_EQ(instance->getParameterByName("Done", nullptr, &count), ZIRK_OK);
                EXPECT_EQ(count, sustainPoint) << clipTicks << (isTimeLocked ? " locked" : "");
                EXPECT_EQ(instance->keyOff(), ZIRK_OK);
            }
        }
}

// Time-locked instruments stop at a sustain point, and must continue after the key-off. This includes a snapshot, which
// has no end of its own, and a scatterer, which can be silent between two sounds.
TEST(Timeline, SnapshotsAndScatterersResumeAfterASustainPoint)
{
    EventBank bank;
    const uint32_t bus = bank.groupBus("bus:/Music", BusItem{.properties = {{.index = 0, .type = 1}}});
    bank.inputBus(10, bus);
    EventItem snapshotEvent{.number = 200, .flags = 3, .inputBus = 0}, music{.number = 100, .inputBus = 10};
    snapshotEvent.snapshot = bank.snapshot({.entries = {{bus, 0, -20}}});
    bank.add(snapshotEvent);
    const uint32_t tone = bank.instrument(bank.waveform(constant(0.5f, 480)), music, {.loopCount = -1});
    const uint32_t scattererSound = bank.instrument(bank.waveform(constant(0.5f, 480)), music, {.isEntry = true});
    music.triggered = {{tone, 0, 96000}};
    music.timeLocked = {{bank.nested(200, music), 0, 96000},
                        {bank.scatterer({scattererSound}, 0.1f, 33, music), 0, 96000}};
    music.sustainPoints = {12000};
    bank.add(music);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    // The tone has a level of 0.5. The snapshot lowers the bus by 20 dB, to 0.05. The sounds of the scatterer are as
    // loud as the tone, so the sum reaches 0.1. At the sustain point, only the tone continues.
    for (const bool isSustaining : {false, true, false})
    {
        runtime.renderBlocks(10);
        const Samples heard = runtime.renderBlocks(12).left();
        const auto [quietest, loudest] = std::minmax_element(heard.begin(), heard.end());
        EXPECT_NEAR(*quietest, (isSustaining ? 0.5f : 0.05f) * kSpeakerGain, 1e-3f);
        EXPECT_NEAR(*loudest, (isSustaining ? 0.5f : 0.1f) * kSpeakerGain, 1e-3f);
        if (isSustaining)
        {
            EXPECT_EQ(instance->keyOff(), ZIRK_OK);
        }
    }
}

// Each bar of the music is an inner event, and three bars are repeated without end. The level must stay constant, no
// matter how long after an update pass the last bar ends.
TEST(Timeline, NestedBarsLoopWithoutAClick)
{
    constexpr uint32_t kBar = 9600, kBars = 3;
    for (uint32_t introTicks = 0; introTicks < kBlock; introTicks += 64)
    {
        EventBank bank;
        EventItem bar{.number = 200}, music{.number = 100};
        bar.timeLocked = {{bank.instrument(bank.waveform(constant(0.5f, kBar)), bar), 0, kBar}};
        bank.add(bar);
        for (uint32_t i = 0; i < kBars; ++i)
            music.timeLocked.push_back({bank.nested(bar.number, music), introTicks + i * kBar, kBar});
        music.markers = {{50, introTicks, "loop"}};
        music.transitions = {{51, 50, introTicks + kBars * kBar, introTicks + kBars * kBar}};
        bank.add(music);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        const Samples heard = runtime.renderBlocks(200).left();
        const Samples tone(heard.begin() + int(introTicks) + 64, heard.end());
        EXPECT_LT(difference(tone, constant(0.5f * kSpeakerGain, int(tone.size()))), 1e-4f) << introTicks;
    }
}

// Bars in loops and playlists must follow each other without a gap, even where a bar ends between two samples. A bar
// can end there if the sample rate of the mixer is not 48000 Hz, or if the pitch of the event is not 1.
TEST(Timeline, NestedBarsJoinOnTheExactSampleAtAnyRate)
{
    constexpr int kBar = 22070;
    enum Kind
    {
        Event,
        Playlist,
        PlaylistOfEvents
    };
    for (const auto &[rate, pitch] :
         {std::pair{44100, 1.0f}, {32000, 1.0f}, {96000, 1.0f}, {48000, 0.83f}, {48000, 1.35f}})
        for (const bool isTimeLocked : {false, true})
            for (const Kind kind : {Event, Playlist, PlaylistOfEvents})
            {
                EventBank bank;
                EventItem inner{.number = 200}, music{.number = 100};
                const uint32_t sound = bank.waveform(constant(0.5f, kBar));
                inner.triggered = {{bank.instrument(sound, inner), 0, kBar}};
                bank.add(inner);
                const uint32_t barCount = kind == PlaylistOfEvents ? 3 : 1, loopTicks = barCount * kBar;
                std::vector<uint32_t> entries;
                for (uint32_t i = 0; i < barCount && kind != Event; ++i)
                    entries.push_back(kind == Playlist ? bank.instrument(sound, music, {.isEntry = true})
                                                       : bank.nested(200, music, {.isEntry = true}));
                const uint32_t barsInstrument = kind == Event
                                                    ? bank.nested(200, music)
                                                    : bank.multi(entries, music, 0, {.loopCount = int(barCount) - 1});
                (isTimeLocked ? music.timeLocked : music.triggered).push_back({barsInstrument, 0, loopTicks});
                music.markers = {{50, 0, "loop"}};
                music.transitions = {{51, 50, loopTicks, loopTicks}};
                bank.add(music);
                EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                     {.rate = rate});
                runtime.load(bank);
                ZIRK::Quorin::EventInstance *instance = runtime.create(100);
                EXPECT_EQ(instance->setPitch(pitch), ZIRK_OK);
                EXPECT_EQ(instance->start(), ZIRK_OK);
                const Samples heard = runtime.renderBlocks(600).left();
                EXPECT_LT(difference(heard, constant(0.5f * kSpeakerGain, int(heard.size()))), 1e-4f)
                    << rate << " Hz at " << pitch << (isTimeLocked ? ", locked" : "") << ", kind " << kind;
            }
}

// A restarted event begins immediately, at a whole sample of its own clock. At a low pitch, one such sample lasts
// longer than a mixer sample, so the event can begin slightly in the past. Its bars must still join without a gap.
TEST(Timeline, NestedBarsJoinOnTheExactSampleAfterARestart)
{
    constexpr int kBar = 4800;
    EventBank bank;
    EventItem inner{.number = 200}, music{.number = 100};
    inner.triggered = {{bank.instrument(bank.waveform(constant(0.5f, kBar)), inner), 0, kBar}};
    bank.add(inner);
    music.timeLocked = {{bank.nested(200, music), 0, kBar}};
    music.markers = {{50, 0, "loop"}};
    music.transitions = {{51, 50, kBar, kBar}};
    bank.add(music);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setPitch(0.5432f), ZIRK_OK);
    for (int i = 0; i < 10; ++i)
    {
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(2); // the sound from before the restart fades out
        const Samples heard = runtime.renderBlocks(35).left();
        EXPECT_LT(difference(heard, constant(0.5f * kSpeakerGain, int(heard.size()))), 1e-4f) << i;
    }
}

// An effect instrument makes its sound with an effect unit, here an oscillator. An oscillator never ends by itself. So
// the end of the clip must end the sound, with a fade-out.
TEST(Timeline, AnEffectInstrumentFadesOutAtTheEndOfItsClip)
{
    EventBank bank;
    constexpr uint32_t kOscillator = 2;
    EventItem event{.number = 100};
    event.triggered = {{bank.effectInstrument(bank.effect(kOscillator, {}), event), 480, 9600}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    const Samples heard = runtime.renderBlocks(40).left();
    // The clip ends at 480 + 9600 = 10080.
    EXPECT_GT(peak(Samples(&heard[9900], &heard[10000])), 0.5f);
    EXPECT_LT(peak(Samples(&heard[10075], &heard[10080])), 0.1f);
    EXPECT_EQ(peak(Samples(&heard[10080], &heard.back())), 0);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED);
}

TEST(Timeline, SoundsLoopAndStartAtTheirOffset)
{
    EventBank bank;
    const Samples ramp = count(2400);
    const uint32_t wave = bank.waveform(ramp);
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(wave, event, {.loopCount = 2}), 0, 480},
                       {bank.instrument(wave, event, {.startOffset = 1000}), 24000, 480}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    start(runtime);
    const Samples out = runtime.renderBlocks(60).left();
    // The first sound is repeated twice, so it lasts 3 * 2400 frames. The bank stores samples with 16 bits, so the
    // expected samples are rounded in the same way.
    for (int i = 1; i < 7200; ++i)
        ASSERT_NEAR(out[i], std::round(ramp[i % 2400] * 32768) / 32768 * kSpeakerGain, 2e-5f) << i;
    EXPECT_EQ(out[7201], 0);
    // The first 64 samples are a fade-in, because this sound starts in its middle.
    for (int i = 64; i < 1400; ++i)
        ASSERT_NEAR(out[24000 + i], std::round(ramp[1000 + i] * 32768) / 32768 * kSpeakerGain, 2e-5f) << i;
}

TEST(Timeline, TheTimelineWaitsAtASustainPointForTheKeyOff)
{
    EventBank bank;
    const uint32_t tone = bank.waveform(constant(0.5f, 480));
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(tone, event), 0, 480}, {bank.instrument(tone, event), 9600, 480}};
    event.sustainPoints = {4800};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    EXPECT_EQ(spansIn(runtime.renderBlocks(100).left()), (std::vector<Span>{{0, 480}}));
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_SUSTAINING);
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    const std::vector<Span> spans = spansIn(runtime.renderBlocks(40).left());
    ASSERT_EQ(spans.size(), 1u);
    EXPECT_EQ(spans[0].second - spans[0].first, 480);
    // The sound begins 4800 ticks after the sustain point. It may be heard some blocks later, because the runtime
    // schedules the timeline ahead of time.
    EXPECT_NEAR(spans[0].first, 4800, 12 * kBlock);
}

static constexpr int kBlocksBeforeKeyOff = 42;
// Sends a key-off shortly before the sustain point at tick 24000, and returns what is heard after the key-off. When the
// key-off comes, the runtime has already scheduled the stop at the sustain point and the end of everything that plays.
static Samples renderAfterKeyOff(const EventBank &bank, int blocks)
{
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    runtime.renderBlocks(kBlocksBeforeKeyOff);
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    return runtime.renderBlocks(blocks).left();
}

// After the key-off, the timeline does not stop at the sustain point any more. So everything that plays must continue
// across this point.
TEST(Timeline, AKeyOffJustBeforeASustainPointLeavesNoGap)
{
    constexpr int kLength = 60000;
    for (const char *kind : {"sound", "sound with a release", "playlist", "inner event", "inner event with a release"})
    {
        EventBank bank;
        EventItem inner{.number = 200}, event{.number = 100};
        const uint32_t wave = bank.waveform(constant(0.25f, kLength));
        InstrumentItem item{.number = bank.next()};
        if (kind == std::string("sound with a release"))
            item.properties = {{.index = 0, .modulators = {bank.envelope(item.number, 0, 0, 0, 0, 0, 0, 0, 200, -80)}}};
        uint32_t instrument = 0;
        if (kind == std::string("playlist"))
            instrument = bank.multi({bank.instrument(wave, event, {.isEntry = true})}, event);
        else if (std::string(kind).starts_with("inner event"))
        {
            if (kind != std::string("inner event"))
                inner.trackProperties = {
                    {.index = 0, .modulators = {bank.envelope(inner.masterTrack(), 0, 0, 0, 0, 0, 0, 0, 200, -80)}}};
            inner.triggered = {{bank.instrument(wave, inner), 0, 4800}};
            bank.add(inner);
            instrument = bank.nested(200, event);
        }
        else
            instrument = bank.instrument(wave, event, item);
        event.timeLocked = {{instrument, 0, kLength}};
        event.sustainPoints = {24000};
        bank.add(event);
        for (const float sample : renderAfterKeyOff(bank, 70))
            ASSERT_NEAR(sample, 0.25f * kSpeakerGain, 0.03f) << kind;
    }
}

// On a slow track, the end of a sound at the sustain point may be rounded to another sample in each update pass. After
// the key-off, the sound must continue nevertheless, and not begin again with its fade-in.
TEST(Timeline, AKeyOffJustBeforeASustainPointContinuesSoundsOnASlowTrack)
{
    for (uint32_t sustainPoint = 24000; sustainPoint < 24004; ++sustainPoint)
    {
        EventBank bank;
        EventItem event{.number = 100, .sustainPoints = {sustainPoint}};
        const uint32_t loop = bank.next(), track = bank.track(event, {.pitch = -7}),
                       fadeIn = bank.envelope(loop, 0, -80, 0, 0, /*attack*/ 100, 0, 0, 0, 0);
        bank.instrument(
            bank.waveform(constant(0.25f, 4800)), event,
            {.loopCount = -1, .properties = {{.index = 0, .modulators = {fadeIn}}}, .track = track, .number = loop});
        event.timeLocked = {{loop, 0, 96000}};
        bank.add(event);
        for (const float sample : renderAfterKeyOff(bank, 20))
            ASSERT_NEAR(sample, 0.25f * kSpeakerGain, 1e-4f) << sustainPoint;
    }
}

// When the key-off comes, the inner event or playlist is still silent, and its end at the sustain point is already
// scheduled. The key-off must cancel this end, so that the sound after the sustain point is heard.
TEST(Timeline, AKeyOffJustBeforeASustainPointKeepsLaterSounds)
{
    for (const bool isPlaylist : {false, true}) // false: an inner event
    {
        EventBank bank;
        EventItem innermost{.number = 300}, inner{.number = 200}, event{.number = 100};
        const uint32_t sound = bank.waveform(constant(0.25f, 4800));
        innermost.timeLocked = {{bank.instrument(sound, innermost), 36000, 4800}};
        bank.add(innermost);
        inner.triggered = {{bank.nested(300, inner), 0, 4800}};
        bank.add(inner);
        const uint32_t silentEntry = bank.silence(750, event, {.isEntry = true}),
                       soundEntry = bank.instrument(sound, event, {.isEntry = true});
        event.timeLocked = {
            {isPlaylist ? bank.multi({silentEntry, soundEntry}, event, 0, {.loopCount = 1}) : bank.nested(200, event),
             0, 60000}};
        event.sustainPoints = {24000};
        bank.add(event);
        const int begin = 36000 - kBlocksBeforeKeyOff * kBlock;
        EXPECT_EQ(spansIn(renderAfterKeyOff(bank, 60)), (std::vector<Span>{{begin, begin + 4800}})) << isPlaylist;
    }
}

// A loop begins at a sustain point. The key-off comes when the end of the loop and the halt at its start are already
// scheduled for the same time. Only the halt must be cancelled: no sound may continue after the end of the loop.
TEST(Timeline, AKeyOffJustBeforeALoopRestartsAtASustainPointEndsTheLoopsSounds)
{
    constexpr int kLoop = 96 * kBlock, kHalf = kLoop / 2;
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t wholeLoop = bank.waveform(constant(0.25f, 3 * kLoop)),
                   secondHalf = bank.waveform(constant(0.5f, 3 * kLoop));
    event.timeLocked = {{bank.instrument(wholeLoop, event), 0, kLoop},
                        {bank.instrument(secondHalf, event), kHalf, kHalf}};
    event.markers = {{50, 0, "again"}};
    event.transitions = {{51, 50, kLoop, kLoop}};
    event.sustainPoints = {0};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->keyOff(), ZIRK_OK); // for the first repetition
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(kLoop / kBlock - 6);
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    runtime.renderBlocks(6 + 10);
    EXPECT_NEAR(runtime.renderBlocks(1).left()[0], 0.25f * kSpeakerGain, 1e-3f);
    runtime.renderBlocks(kHalf / kBlock);
    EXPECT_NEAR(runtime.renderBlocks(1).left()[0], 0.75f * kSpeakerGain, 1e-3f);
}

// A game can use one instance for all bursts of a weapon. A key-off that comes too late for one burst must not end the
// next burst.
TEST(Timeline, AKeyOffAppliesToOneStartOnly)
{
    EventBank bank;
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 480)), event, {.loopCount = -1}), 0, 9600}};
    event.sustainPoints = {4800};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    const auto sustainsAfterStart = [&]
    {
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(30);
        const bool isSustaining = stateOf(instance) == ZIRK_QUORIN_PLAYBACK_SUSTAINING;
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        runtime.renderBlocks(2);
        return isSustaining;
    };
    EXPECT_EQ(instance->keyOff(), ZIRK_OK); // one update before the first start: applies to this start
    runtime.renderBlocks(2);
    EXPECT_FALSE(sustainsAfterStart());
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_TRUE(sustainsAfterStart());
    EXPECT_EQ(instance->keyOff(), ZIRK_OK); // in the same game frame as the start: applies, too
    EXPECT_FALSE(sustainsAfterStart());
}

TEST(Timeline, ATransitionJumpsToItsMarkerEachTime)
{
    EventBank bank;
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 480)), event), 4800, 480}};
    event.markers = {{50, 2400, "again"}};
    event.transitions = {{51, 50, 9600, 9600}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    start(runtime);
    const std::vector<Span> spans = spansIn(runtime.renderBlocks(60).left());
    EXPECT_EQ(spans, (std::vector<Span>{{4800, 5280}, {12000, 12480}, {19200, 19680}, {26400, 26880}}));
}

// The sound in the inner event waits for the next eighth note of the outer event. The sound must begin on time even if
// this wait is longer than the time for which the mixer has run.
TEST(Timeline, AnInnerEventIsQuantisedToTheTempoOfTheOuterOne)
{
    constexpr uint32_t kEighthNoteUnit = 2;
    constexpr int kEighthTicks = 12000;
    for (const auto &[pitch, clipStart] : std::initializer_list<std::pair<float, uint32_t>>{
             {0, 0}, {0, 1000}, {0, 9000}, {0, 11999}, {0, 12001}, {12, 9000}, {-12, 9000}})
    {
        EventBank bank;
        EventItem inner{.number = 200}, outer{.number = 100};
        outer.tempos = {{0, 120}};
        const uint32_t tone = bank.waveform(constant(0.5f, 480));
        inner.triggered = {
            {bank.instrument(tone, inner, {.quantizationUnit = kEighthNoteUnit, .quantizationCount = 1}), 0}};
        bank.add(inner);
        outer.triggered = {{bank.nested(inner.number, outer, {.pitch = pitch}), clipStart, 4800}};
        bank.add(outer);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        const int begin = (int(clipStart) + kEighthTicks - 1) / kEighthTicks * kEighthTicks;
        const int end = begin + int(480 / std::exp2(pitch / 12));
        EXPECT_EQ(spansIn(runtime.renderBlocks(60).left()), (std::vector<Span>{{begin, end}})) << clipStart << pitch;
    }
}

// The host triggers a sound (the hit) with a parameter, and the sound waits for the next beat. Before that beat, the
// music jumps to another section, where the beats have other positions. The hit must still be heard at the time for
// which it was scheduled.
TEST(Timeline, ASoundWaitingForABeatKeepsItsTimeAfterAJump)
{
    constexpr uint32_t kEighthNoteUnit = 2, kBeatTicks = 24000, kSecondSectionStart = 16 * kBeatTicks + 5000;
    for (const bool isNested : {false, true})
        for (const bool isSeek : {false, true}) // false: a transition
        {
            SCOPED_TRACE(std::string(isNested ? "nested " : "") + (isSeek ? "seek" : "transition"));
            EventBank bank;
            EventItem inner{.number = 200}, music{.number = 100};
            EventItem &owner = isNested ? inner : music;
            // The parameter "Hit" triggers the sound. The parameter "Dead" makes the music jump.
            const uint32_t hitLayout = bank.parameter({.name = "Hit", .flags = 1}),
                           deadLayout = bank.parameter({.name = "Dead"});
            const uint32_t hitSound =
                bank.instrument(bank.waveform(constant(0.5f, 480)), owner,
                                {.conditions = EventBank::within(bank.parameterOf(hitLayout), 0.5f, 1),
                                 .quantizationUnit = kEighthNoteUnit,
                                 .quantizationCount = 2}); // two eighth notes are a beat
            music.parameters = {deadLayout};
            owner.parameters.push_back(bank.use(bank.parameterOf(hitLayout), {}, {hitSound}));
            inner.triggered = {{bank.silence(10000, inner), 0, 100 * kBeatTicks}};
            bank.add(inner);
            music.triggered = {{bank.nested(inner.number, music), 0, 100 * kBeatTicks}};
            music.tempos = {{0, 120}, {kSecondSectionStart, 120}};
            music.markers = {{50, kSecondSectionStart, "after"}};
            music.transitions = {
                {51, 50, 0, kSecondSectionStart, EventBank::within(bank.parameterOf(deadLayout), 0.5f, 1)}};
            bank.add(music);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = start(runtime);
            runtime.renderBlocks(50); // a little after a beat
            EXPECT_EQ(runtime->setParameterByName("Hit", 1), ZIRK_OK);
            runtime.renderBlocks(10);
            EXPECT_EQ(isSeek ? instance->setTimelinePosition(int(kSecondSectionStart / 48 + 1))
                             : instance->setParameterByName("Dead", 1),
                      ZIRK_OK);
            runtime.renderBlocks(1);
            const Samples heard = runtime.renderBlocks(100).left();
            const std::vector<Span> spans = spansIn(heard);
            ASSERT_EQ(spans.size(), 1u);
            constexpr int kBlocksBefore = 61; // rendered before `heard`
            EXPECT_NEAR(spans[0].first + kBlocksBefore * kBlock, 2 * int(kBeatTicks), 2 * kBlock);
        }
}

// The condition of the drums becomes true in the last bar of the loop. While the drums wait for the next bar, the loop
// enters their clip again. They must start only once.
TEST(Timeline, ASoundWaitingForABarStartsOnlyOnceInALoop)
{
    constexpr uint32_t kBarUnit = 1, kBarTicks = 12000, kLoopTicks = 4 * kBarTicks;
    EventBank bank;
    EventItem music{.number = 100};
    const uint32_t danger = bank.parameter({.name = "Danger"});
    const uint32_t drums = bank.instrument(bank.waveform(constant(0.1f, int(kBarTicks))), music,
                                           {.conditions = EventBank::within(bank.parameterOf(danger), 1, 1),
                                            .quantizationUnit = kBarUnit,
                                            .quantizationCount = 1});
    music.triggered = {{drums, 0, kLoopTicks}};
    music.parameters = {bank.use(bank.parameterOf(danger), {}, {drums})};
    music.tempos = {{0, 960}};
    music.markers = {{50, 0, "again"}};
    music.transitions = {{51, 50, kLoopTicks, kLoopTicks}};
    bank.add(music);
    for (const int blocksBeforeChange : {75, 90}) // before and after the next repetition of the loop is scheduled
    {
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = start(runtime);
        runtime.renderBlocks(blocksBeforeChange);
        EXPECT_EQ(instance->setParameterByName("Danger", 1), ZIRK_OK);
        const Samples heard = runtime.renderBlocks(60).left();
        EXPECT_NEAR(*std::max_element(heard.begin(), heard.end()), 0.1f * kSpeakerGain, 1e-4f) << blocksBeforeChange;
    }
}

// After each kind of jump, the sound must continue at the same level. It plays in the event itself, in a playlist, or
// in an inner event of which only one instance may play.
TEST(Timeline, AJumpBackWithinASoundLeavesNoGap)
{
    constexpr uint32_t kRefuses = 0, kVirtualizes = 1, kStopsTheOldest = 2;
    for (const char *kind : {"sound", "playlist", "inner event", "event in an inner one"})
        for (const char *jump : {"transition", "lead-in", "lead-out", "seek"})
            for (const uint32_t stealingMode : {kRefuses, kVirtualizes, kStopsTheOldest})
            {
                SCOPED_TRACE(std::string(kind) + ", " + jump + ", " + std::to_string(stealingMode));
                EventBank bank;
                EventItem event{.number = 100}, inner{.number = 200, .maxInstances = 1, .stealingMode = stealingMode},
                    middle{.number = 300};
                const uint32_t wave = bank.waveform(constant(0.5f, 48000));
                inner.timeLocked = {{bank.instrument(wave, inner), 0, 48000}};
                bank.add(inner);
                middle.timeLocked = {{bank.nested(200, middle), 0, 48000}};
                bank.add(middle);
                const uint32_t instrument = kind == std::string("sound") ? bank.instrument(wave, event)
                                            : kind == std::string("playlist")
                                                ? bank.multi({bank.instrument(wave, event, {.isEntry = true})}, event)
                                            : kind == std::string("inner event") ? bank.nested(200, event)
                                                                                 : bank.nested(300, event);
                event.timeLocked = {{instrument, 0, 48000}};
                event.markers = {{50, 9600, "again"}};
                event.transitions = {{51, 50, 24000, 24000}};
                if (std::strncmp(jump, "lead", 4) == 0)
                    event.transitions[0].timeline = {.length = 4800,
                                                     .leadIn = jump == std::string("lead-in") ? 4800u : 0u,
                                                     .leadOut = jump == std::string("lead-out") ? 4800u : 0u};
                bank.add(event);
                EventRuntime runtime;
                runtime.load(bank);
                ZIRK::Quorin::EventInstance *instance = start(runtime);
                Samples heard = runtime.renderBlocks(20).left();
                EXPECT_EQ(jump == std::string("seek") ? instance->setTimelinePosition(100) : ZIRK_OK, ZIRK_OK);
                const Samples heardLater = runtime.renderBlocks(130).left();
                heard.insert(heard.end(), heardLater.begin(), heardLater.end());
                EXPECT_LT(difference(heard, constant(0.5f * kSpeakerGain, int(heard.size()))), 1e-4f);
            }
}

// The instrument has no sound in the bank. The host provides the sound in a callback.
TEST(Timeline, AJumpBackWithinAHostSoundLeavesNoGap)
{
    EventBank bank;
    EventItem event{.number = 100};
    event.timeLocked = {{bank.programmer("song", event), 0, 48000}};
    event.markers = {{50, 9600, "again"}};
    event.transitions = {{51, 50, 24000, 24000}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::System *engine = nullptr;
    ASSERT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    static ZIRK::Sound *sound;
    sound = makeSound(engine, mono(constant(0.5f, 48000)), ZIRK_DEFAULT);
    const auto giveSound = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *parameters)
    {
        static_cast<ZIRK_QUORIN_HOST_SOUND *>(parameters)->sound = sound;
        return ZIRK_OK;
    };
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setCallback(giveSound, ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const Samples heard = runtime.renderBlocks(150).left();
    EXPECT_LT(difference(heard, constant(0.5f * kSpeakerGain, int(heard.size()))), 1e-4f);
}

// An inner event plays a long tone and one short tone in each bar. The outer event jumps back at the end of the third
// bar or shortly before. The long tone must continue at the same level. The short tone of the fourth bar, which is
// louder, must never begin.
TEST(Timeline, AJumpBackWithinAnInnerEventLeavesNoGap)
{
    constexpr uint32_t kBar = 9600;
    for (const uint32_t jumpPosition : {3 * kBar, 3 * kBar - 20})
    {
        EventBank bank;
        EventItem verse{.number = 200}, song{.number = 100};
        const auto tone = [&](float level, uint32_t bars)
        { return bank.instrument(bank.waveform(constant(level, int(bars * kBar))), verse); };
        // The clip ends shortly after the jump, so one update pass schedules the jump and the end of the clip.
        verse.timeLocked = {{tone(0.25f, 4), 0, 3 * kBar + 200}};
        for (uint32_t bar = 0; bar < 4; ++bar)
            verse.triggered.push_back({tone(bar < 3 ? 0.25f : 1, 1), bar * kBar, kBar});
        bank.add(verse);
        song.timeLocked = {{bank.nested(verse.number, song), 0, 4 * kBar}};
        song.markers = {{50, kBar, "again"}};
        song.transitions = {{51, 50, jumpPosition, jumpPosition}};
        bank.add(song);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        const Samples heard = runtime.renderBlocks(150).left();
        // A tone that is cut short fades out over 64 samples while the next one begins. Meanwhile, the level is higher.
        const float tolerance = jumpPosition % kBar ? 0.25f * kSpeakerGain + 1e-4f : 1e-4f;
        EXPECT_LT(difference(heard, constant(0.5f * kSpeakerGain, int(heard.size()))), tolerance) << jumpPosition;
    }
}

// An event that loops. It consists of sections, which all play the same sound. Each section repeats the sound until the
// section ends.
struct LoopingEvent
{
    static constexpr uint32_t kSectionTicks = 24000;

    // Plays the event and returns what is heard. `loopLength`: length of the sound in frames. `destination`: where the
    // event continues after its last section.
    Samples play(int loopLength, uint32_t destination = 0, int sections = 1, const InstrumentItem &instrument = {})
    {
        InstrumentItem item = instrument;
        item.loopCount = -1;
        const uint32_t loop = bank.waveform(constant(0.5f, loopLength)), end = sections * kSectionTicks;
        for (uint32_t start = 0; start < end; start += kSectionTicks)
            event.timeLocked.push_back({bank.instrument(loop, event, item), start, kSectionTicks});
        event.markers = {{50, destination, "again"}};
        event.transitions = {{51, 50, end, end}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        return runtime.renderBlocks(400).left();
    }

    EventBank bank;
    EventItem event{.number = 100};
};

TEST(Timeline, ALoopContinuesWithoutAGapWhenTheTimelineLoops)
{
    const struct
    {
        int length;
        uint32_t destination;
        int sections;
    } cases[] = {{24000, 0, 1}, {8000, 0, 1}, {8000, 8000, 1}, {24000, 5000, 1}, {8000, 5000, 1}, {8000, 0, 2}};
    for (const auto &[length, destination, sections] : cases)
    {
        const Samples heard = LoopingEvent().play(length, destination, sections);
        EXPECT_LT(difference(heard, constant(0.5f * kSpeakerGain, int(heard.size()))), 1e-4f)
            << length << " back to " << destination << " of " << sections;
    }
}

// The second loop begins only one tick before the timeline jumps back to the start. The level must stay constant.
TEST(Timeline, ALoopStartedOneTickBeforeAJumpLeavesNoGap)
{
    constexpr uint32_t kSection = 8000;
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t loop = bank.waveform(constant(0.5f, 4000));
    for (const uint32_t start : {0u, kSection - 1})
        event.timeLocked.push_back({bank.instrument(loop, event, {.loopCount = -1}), start, kSection});
    event.markers = {{50, 0, "again"}};
    event.transitions = {{51, 50, kSection, kSection}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    start(runtime);
    const Samples heard = runtime.renderBlocks(100).left();
    EXPECT_LT(difference(heard, constant(0.5f * kSpeakerGain, int(heard.size()))), 0.01f);
}

// The clip is as long as the loop of the timeline, and the sound is twice as long, with a louder second half. If the
// instrument is endless, its sound continues in the second round. Otherwise, it starts again, together with the rest of
// the first sound.
TEST(Timeline, ATriggeredLoopContinuesWhenTheTimelineLoops)
{
    constexpr uint32_t kRound = 9600;
    Samples twoRounds = constant(0.2f, 2 * kRound);
    std::fill_n(twoRounds.begin(), kRound, 0.1f);
    using Parts = std::vector<std::string>; // each part contains the next one
    for (const Parts &parts : {Parts{"sound"}, Parts{"loop"}, Parts{"playlist", "loop"}, Parts{"event", "loop"},
                               Parts{"event that loops"}, Parts{"playlist", "event that loops"},
                               Parts{"event", "event that loops"}, Parts{"event", "playlist", "loop"}})
    {
        SCOPED_TRACE(testing::PrintToString(parts));
        const bool isEndless = parts[0] != "sound";
        EventBank bank;
        const uint32_t waveform = bank.waveform(twoRounds);
        const auto add = [&](const auto &addNext, size_t i, const EventItem &event, bool isEntry) -> uint32_t
        {
            if (parts[i] == "sound" || parts[i] == "loop")
                return bank.instrument(waveform, event, {.loopCount = parts[i] == "loop" ? -1 : 0, .isEntry = isEntry});
            if (parts[i] == "playlist")
                return bank.multi({addNext(addNext, i + 1, event, true)}, event);
            EventItem inner{.number = 200 + 10 * uint32_t(i)};
            if (parts[i] == "event that loops")
            {
                inner.triggered = {{bank.instrument(waveform, inner), 0, 2 * kRound}};
                inner.markers = {{60, 0, "again"}};
                inner.transitions = {{61, 60, 2 * kRound, 2 * kRound}};
            }
            else
                inner.instruments = {addNext(addNext, i + 1, inner, false)};
            bank.add(inner);
            return bank.nested(inner.number, event, {.isEntry = isEntry});
        };
        EventItem event{.number = 100};
        event.triggered = {{add(add, 0, event, false), 0, kRound}};
        event.markers = {{50, 0, "again"}};
        event.transitions = {{51, 50, kRound, kRound}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        const Samples heard = runtime.renderBlocks(3 * kRound / kBlock).left();
        EXPECT_NEAR(heard[kRound / 2], 0.1f * kSpeakerGain, 1e-3f);
        EXPECT_NEAR(heard[kRound + kRound / 2], (isEndless ? 0.2f : 0.3f) * kSpeakerGain, 1e-3f);
        EXPECT_NEAR(heard[2 * kRound + kRound / 2], (isEndless ? 0.1f : 0.3f) * kSpeakerGain, 1e-3f);
    }
}

// The event in the clip loops, so it plays on when the timeline loops. But once a parameter has ended this loop, the
// next round starts the event again.
TEST(Timeline, AnEventThatHasLeftItsLoopStartsAgainWhenTheTimelineLoops)
{
    constexpr uint32_t kRound = 48000, kInnerRound = 12000, kParameter = 900, kGlobal = 1;
    EventBank bank;
    EventItem event{.number = 100}, inner{.number = 200};
    inner.parameters = {bank.parameter({.name = "leave", .flags = kGlobal, .number = kParameter})};
    inner.triggered = {{bank.instrument(bank.waveform(constant(0.1f, kInnerRound)), inner), 0, kInnerRound}};
    inner.markers = {{60, 0, "again"}, {62, kInnerRound + 100, "end"}};
    inner.transitions = {{63, 62, kInnerRound, kInnerRound, bank.within(kParameter, 0.5f, 1)},
                         {61, 60, kInnerRound, kInnerRound}};
    bank.add(inner);
    event.triggered = {{bank.nested(inner.number, event), 0, kRound}};
    event.markers = {{50, 0, "again"}};
    event.transitions = {{51, 50, kRound, kRound}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    start(runtime);
    const auto levelAfter = [&](uint32_t frames) { return runtime.renderBlocks(int(frames) / kBlock).left().back(); };
    EXPECT_NEAR(levelAfter(kRound + kInnerRound / 2), 0.1f * kSpeakerGain, 1e-3f) << "plays on";
    EXPECT_EQ(runtime->setParameterByName("leave", 1), ZIRK_OK);
    EXPECT_EQ(levelAfter(kInnerRound), 0);
    EXPECT_EQ(runtime->setParameterByName("leave", 0), ZIRK_OK);
    EXPECT_NEAR(levelAfter(kRound), 0.1f * kSpeakerGain, 1e-3f) << "starts again";
}

// The next round is scheduled before the jump is heard. A loop whose conditions are met only then must begin once, not
// for each of the two rounds.
TEST(Timeline, ALoopThatBeginsJustBeforeTheTimelineLoopsPlaysOnce)
{
    constexpr uint32_t kRoundBlocks = 40, kRound = kRoundBlocks * kBlock, kParameter = 900;
    for (const bool isNested : {false, true})
        for (int blocksBeforeJump = 1; blocksBeforeJump < 6; ++blocksBeforeJump)
        {
            EventBank bank;
            EventItem event{.number = 100}, inner{.number = 200};
            const uint32_t waveform = bank.waveform(constant(0.1f, kRound));
            inner.instruments = {bank.instrument(waveform, inner, {.loopCount = -1})};
            bank.add(inner);
            const InstrumentItem item{.loopCount = isNested ? 0 : -1, .conditions = bank.within(kParameter, 0.5f, 1)};
            const uint32_t loop =
                isNested ? bank.nested(inner.number, event, item) : bank.instrument(waveform, event, item);
            event.parameters = {bank.parameter({.name = "Go", .number = kParameter}, {}, {loop})};
            event.triggered = {{loop, 0, kRound}};
            event.markers = {{50, 0, "again"}};
            event.transitions = {{51, 50, kRound, kRound}};
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = start(runtime);
            runtime.renderBlocks(kRoundBlocks - blocksBeforeJump);
            EXPECT_EQ(instance->setParameterByName("Go", 1), ZIRK_OK);
            EXPECT_NEAR(runtime.renderBlocks(kRoundBlocks / 2).left().back(), 0.1f * kSpeakerGain, 1e-3f)
                << isNested << blocksBeforeJump;
        }
}

// When the timeline jumps, an instrument with a probability, a delay or an envelope must start again. So its old sound
// must not continue, but fade out.
TEST(Timeline, ALoopThatCanNotContinueAcrossAJumpFadesOut)
{
    const auto largestFall = [](const Samples &heard)
    {
        float largest = 0;
        for (size_t i = 1; i < heard.size(); ++i)
            largest = std::max(largest, heard[i - 1] - heard[i]);
        return largest;
    };
    // A fade-out over 64 samples lowers the level by 1/64 with each sample. The limit is twice as much, because the
    // next sound can change the level at the same time.
    const float largestAllowedFall = 0.5f * kSpeakerGain / 32;
    EXPECT_LT(largestFall(LoopingEvent().play(8000, 0, 1, {.probability = 50})), largestAllowedFall);
    EXPECT_LT(largestFall(LoopingEvent().play(8000, 0, 1, {.minimumDelay = 50, .maximumDelay = 50})),
              largestAllowedFall);
    LoopingEvent eventWithEnvelope;
    constexpr uint32_t kInstrument = 77, kVolume = 0;
    const uint32_t attack = eventWithEnvelope.bank.envelope(kInstrument, kVolume, -80, 0, 0, 100, 0, 0, 0, 0);
    const PropertyItem volume{.index = kVolume, .modulators = {attack}};
    EXPECT_LT(largestFall(eventWithEnvelope.play(8000, 0, 1, {.properties = {volume}, .number = kInstrument})),
              largestAllowedFall);

    // The next section has the same sound, but its condition is false, or it begins in the middle of the sound. So the
    // first loop must not continue and must fade out.
    for (const bool hasFalseCondition : {false, true})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t loop = bank.waveform(constant(0.5f, 4000)), danger = bank.parameter({.name = "Danger"});
        InstrumentItem nextInstrument{.loopCount = -1};
        if (hasFalseCondition)
            nextInstrument.conditions = EventBank::within(bank.parameterOf(danger), 1, 1);
        else
            nextInstrument.startOffsetPercent = 30;
        event.parameters = {danger};
        event.timeLocked = {{bank.instrument(loop, event, {.loopCount = -1}), 0, 8000},
                            {bank.instrument(loop, event, nextInstrument), 8000, 8000}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        start(runtime);
        EXPECT_LT(largestFall(runtime.renderBlocks(50).left()), largestAllowedFall) << hasFalseCondition;
    }
}

TEST(Timeline, ATransitionPlaysItsOwnInstruments)
{
    EventBank bank;
    EventItem event{.number = 100};
    const auto tone = [&](float level, int length)
    { return bank.instrument(bank.waveform(constant(level, length)), event); };
    event.triggered = {{tone(0.5f, 4800), 0, 4800}, {tone(0.125f, 480), 9600, 480}};
    event.markers = {{50, 9600, "chorus"}};
    event.transitions = {{.number = 51, .destination = 50, .start = 4800, .end = 4800}};
    event.transitions[0].timeline = {.length = 2400, .triggered = {{tone(0.25f, 2400), 0, 2400}}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    start(runtime);
    const Samples heard = runtime.renderBlocks(20).left();
    EXPECT_NEAR(heard[4799], 0.5f * kSpeakerGain, 1e-6f);
    EXPECT_NEAR(heard[4800], 0.25f * kSpeakerGain, 1e-6f);
    EXPECT_NEAR(heard[7199], 0.25f * kSpeakerGain, 1e-6f);
    EXPECT_NEAR(heard[7200], 0.125f * kSpeakerGain, 1e-6f);
    EXPECT_EQ(spansIn(heard), (std::vector<Span>{{0, 7680}}));
}

// The chord begins after the transition, but is scheduled while the transition still plays. The fade-in of the
// transition must not apply to the chord.
TEST(Timeline, TheFadeInOfATransitionDoesNotApplyToSoundsAfterIt)
{
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t chord = bank.instrument(bank.waveform(constant(0.5f, 4800)), event,
                                           {.loopCount = -1, .minimumDelay = 100, .maximumDelay = 100});
    event.timeLocked = {{chord, 48000, 48000}};
    event.markers = {{50, 48000, "chord"}};
    event.transitions = {{51, 50, 9600, 9600}};
    event.transitions[0].timeline = {.length = 4800, .leadOut = 2400};
    event.transitions[0].timeline.fadeIn = {{event.masterTrack(), bank.shape({{0, 0}, {4800, 1}}, true)}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    start(runtime);
    const Samples heard = runtime.renderBlocks(60).left();
    // The music reaches the marker 2400 ticks after the jump, because the lead-out is the second half of the
    // transition. The chord is delayed by 4800 ticks.
    const int begin = 9600 + 2400 + 4800;
    EXPECT_EQ(spansIn(heard), (std::vector<Span>{{begin, int(heard.size())}}));
    EXPECT_NEAR(heard[begin], 0.5f * kSpeakerGain, 1e-4f);
}

// The transition is scheduled some time before it begins. It mutes the sound from its first moment on, even if a
// parameter changes the sound's volume just before. If the host moves the playhead back before that, the transition
// doesn't take place, and the sound plays on.
TEST(Timeline, TheFadeOutOfATransitionIsHeardOnlyDuringTheTransition)
{
    constexpr int kTransition = 24000, kBlocksBeforeCall = kTransition / 512 - 5;
    constexpr float kHalfLevel = -6.0206f; // decibels
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t instrument = bank.next(), curve = bank.curve(instrument, 0, {{0, 0}, {1, kHalfLevel}});
    bank.instrument(
        bank.waveform(constant(0.5f, 4800)), event,
        {.loopCount = -1, .properties = {{.index = 0, .curves = {curve}, .type = 1}}, .number = instrument});
    event.parameters = {bank.parameter({.name = "Distance"}, {curve})};
    event.triggered = {{instrument, 0, 480000}};
    event.markers = {{50, 240000, "later"}};
    event.transitions = {{51, 50, kTransition, kTransition}};
    event.transitions[0].timeline = {.length = 12000, .leadIn = 12000};
    event.transitions[0].timeline.fadeOut = {{event.masterTrack(), bank.shape({{0, 0}, {12000, 0}}, true)}};
    bank.add(event);
    enum Call
    {
        None,
        Seek,
        ChangeVolume
    };
    for (const Call call : {None, Seek, ChangeVolume})
    {
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = start(runtime);
        Samples heard = runtime.renderBlocks(kBlocksBeforeCall).left();
        if (call != None)
        {
            EXPECT_EQ(call == Seek ? instance->setTimelinePosition(0) : instance->setParameterByName("Distance", 1),
                      ZIRK_OK);
        }
        const Samples heardAfterCall = runtime.renderBlocks(20).left();
        heard.insert(heard.end(), heardAfterCall.begin(), heardAfterCall.end());
        const float volume = 0.5f * kSpeakerGain * (call == ChangeVolume ? 0.5f : 1);
        const auto firstSofterFrame =
            std::find_if(heard.begin(), heard.end(), [&](float sample) { return sample < 0.99f * volume; });
        EXPECT_NEAR(firstSofterFrame - heard.begin(), call == Seek ? int(heard.size()) : kTransition, 64) << call;
    }
}

// The transition halves the volume of a sound that begins shortly after it, in the same mixer block. The sound must
// still follow its own fade-in from its first moment on, not only after the next update pass.
TEST(Timeline, ASoundThatBeginsDuringATransitionFadesIn)
{
    constexpr uint32_t kGain = 4, kMultiplies = 4, kMarker = 240000;
    constexpr int kBlockLength = 2048, kTransition = 12 * kBlockLength + 25, kLength = 1500, kStart = kTransition + 50;
    EventBank bank;
    EventItem event{.number = 100, .markers = {{50, kMarker, "later"}}};
    const uint32_t sound = bank.next();
    // The transition moves the gain from 0, its value here, to 1, its value at the marker.
    event.curves = {bank.curve(sound, kGain, {{kMarker - 1, 0}, {kMarker, 1}}, /*isTimeline*/ true)};
    bank.instrument(bank.waveform(constant(0.5f, 4800)), event,
                    {.properties = {{.index = kGain, .curves = event.curves, .method = kMultiplies}}, .number = sound});
    event.triggered = {{sound, kStart}};
    event.transitions = {{51, 50, kTransition, kTransition}};
    event.transitions[0].timeline = {.length = kLength, .leadIn = kLength};
    event.transitions[0].timeline.fadeOut = {{event.masterTrack(), bank.shape({{0, 0.5f}, {kLength, 0.5f}}, true)}};
    bank.add(event);
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                         {.blockLength = kBlockLength});
    runtime.load(bank);
    start(runtime);
    const Samples heard = runtime.renderBlocks(14).left();
    for (const int frame : {700, 1200})
        EXPECT_NEAR(heard[kTransition + frame], 0.25f * kSpeakerGain * float(frame) / kLength, 2e-3f) << frame;
}

TEST(Timeline, ASeekOutOfATransitionEndsItsLoops)
{
    EventBank bank;
    EventItem event{.number = 100};
    event.markers = {{50, 48000, "end"}};
    event.transitions = {{.number = 51, .destination = 50, .start = 4800, .end = 4800}};
    event.transitions[0].timeline = {
        .length = 4800,
        .triggered = {{bank.instrument(bank.waveform(constant(0.5f, 480)), event, {.loopCount = -1}), 0, 4800}}};
    event.sustainPoints = {480000};
    bank.add(event);
    for (int blocksBeforeSeek = 5; blocksBeforeSeek < 25; ++blocksBeforeSeek)
    {
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = start(runtime);
        runtime.renderBlocks(blocksBeforeSeek);
        EXPECT_EQ(instance->setTimelinePosition(2000), ZIRK_OK);
        runtime.renderBlocks(20);
        EXPECT_TRUE(spansIn(runtime.renderBlocks(5).left()).empty()) << blocksBeforeSeek;
    }
}

TEST(Timeline, MarkersAndBeatsAreReportedInOrder)
{
    for (const ZIRK_QUORIN_INITFLAGS deferredFlag : {0u, unsigned(ZIRK_QUORIN_INIT_DEFERRED_CALLBACKS)})
    {
        gCallbacks.clear();
        EventBank bank;
        EventItem event{.number = 100};
        event.triggered = {{bank.silence(2000, event), 0, 96000}};
        event.markers = {{50, 30000, "door"}};
        event.tempos = {{0, 120, 3, 4}};
        bank.add(event);
        EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE | deferredFlag);
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(
            instance->setCallback(recordCallback, ZIRK_QUORIN_EVENT_CALLBACK_MARKER | ZIRK_QUORIN_EVENT_CALLBACK_BEAT),
            ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(188);
        EXPECT_EQ(gCallbacks, (std::vector<ReportedCallback>{{ZIRK_QUORIN_EVENT_CALLBACK_BEAT, 0, "1.1"},
                                                             {ZIRK_QUORIN_EVENT_CALLBACK_BEAT, 500, "1.2"},
                                                             {ZIRK_QUORIN_EVENT_CALLBACK_MARKER, 625, "door"},
                                                             {ZIRK_QUORIN_EVENT_CALLBACK_BEAT, 1000, "1.3"},
                                                             {ZIRK_QUORIN_EVENT_CALLBACK_BEAT, 1500, "2.1"}}));
    }
}

// When the pause begins, the stop at the sustain point is already scheduled. The key-off cancels this stop. The marker
// just before the sustain point must still be reported.
TEST(Timeline, AKeyOffDuringAPauseSkipsNoMarker)
{
    gCallbacks.clear();
    EventBank bank;
    EventItem event{.number = 100};
    event.triggered = {{bank.silence(2000, event), 0, 96000}};
    event.markers = {{50, 23520, "door"}};
    event.sustainPoints = {24000};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setCallback(recordCallback, ZIRK_QUORIN_EVENT_CALLBACK_MARKER), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(42);
    EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
    runtime.renderBlocks(20);
    EXPECT_EQ(gCallbacks, (std::vector<ReportedCallback>{{ZIRK_QUORIN_EVENT_CALLBACK_MARKER, 490, "door"}}));
}

// The inner event begins in the middle of the music. Then the music repeats a part that lies inside the clip of the
// inner event. In each repetition, each marker must be reported once, when its position is heard.
TEST(Timeline, MarkersOfAnInnerEventAreReportedWhenTheirPositionIsHeard)
{
    constexpr int kClipStart = 24000, kMarkerDistance = 4800, kMarkersBeforeJump = 5, kExpectedMarkers = 14;
    static int currentBlock;
    // The position of each reported marker in ms, and the number of the block in which the callback came.
    static std::vector<std::pair<int, int>> callbacks;
    const auto recordMarker = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *parameters)
    {
        callbacks.push_back({static_cast<ZIRK_QUORIN_MARKER *>(parameters)->position, currentBlock});
        return ZIRK_OK;
    };
    EventBank bank;
    EventItem inner{.number = 200}, music{.number = 100};
    inner.timeLocked = {{bank.silence(10000, inner), 0, 480000}};
    for (uint32_t i = 0; i < 20; ++i)
        inner.markers.push_back({300 + i, i * kMarkerDistance, "beat"});
    bank.add(inner);
    music.timeLocked = {{bank.nested(200, music), kClipStart, 480000}};
    music.markers = {{50, kClipStart + kMarkerDistance, ""}};
    music.transitions = {
        {51, 50, kClipStart + kMarkersBeforeJump * kMarkerDistance, kClipStart + kMarkersBeforeJump * kMarkerDistance}};
    bank.add(music);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setCallback(recordMarker, ZIRK_QUORIN_EVENT_CALLBACK_MARKER), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    callbacks.clear();
    for (currentBlock = 0; currentBlock < 170; ++currentBlock)
        runtime.renderBlocks(1);
    ASSERT_EQ(callbacks.size(), size_t(kExpectedMarkers));
    for (int i = 0; i < kExpectedMarkers; ++i)
    {
        // The repeated part begins at the second marker.
        const int expectedMarker = i < kMarkersBeforeJump ? i : 1 + (i - 1) % (kMarkersBeforeJump - 1);
        EXPECT_EQ(callbacks[size_t(i)].first, expectedMarker * kMarkerDistance / 48) << i;
        EXPECT_NEAR(callbacks[size_t(i)].second * kBlock, kClipStart + i * kMarkerDistance, 2 * kBlock) << i;
    }
}

// The event is started at a beat or moved to a beat while it is paused. For example, a game counts down before the
// music starts. The beat must be reported when the pause ends, not before.
TEST(Timeline, ABeatAtThePausedPositionIsReportedWhenThePauseEnds)
{
    for (const int seekMs : {0, 500}) // 0: no seek
    {
        gCallbacks.clear();
        EventBank bank;
        EventItem event{.number = 100};
        event.triggered = {{bank.silence(2000, event), 0, 96000}};
        event.tempos = {{0, 120}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->setCallback(recordCallback, ZIRK_QUORIN_EVENT_CALLBACK_BEAT), ZIRK_OK);
        EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(4);
        if (seekMs)
        {
            EXPECT_EQ(instance->setTimelinePosition(seekMs), ZIRK_OK);
        }
        runtime.renderBlocks(4);
        EXPECT_EQ(gCallbacks, std::vector<ReportedCallback>());
        EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
        runtime.renderBlocks(4);
        EXPECT_EQ(gCallbacks,
                  (std::vector<ReportedCallback>{{ZIRK_QUORIN_EVENT_CALLBACK_BEAT, seekMs, seekMs ? "1.2" : "1.1"}}));
    }
}

TEST(Timeline, APauseKeepsThePositionAndASeekChangesIt)
{
    EventBank bank;
    const uint32_t tone = bank.waveform(constant(0.5f, 480));
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(tone, event), 9600, 480}, {bank.instrument(tone, event), 96000, 480}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    runtime.renderBlocks(4);
    EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
    EXPECT_EQ(peak(runtime.renderBlocks(50).left()), 0);
    int positionMs = 0;
    EXPECT_EQ(instance->getTimelinePosition(&positionMs), ZIRK_OK);
    EXPECT_LT(positionMs, 200);
    EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
    EXPECT_EQ(spansIn(runtime.renderBlocks(40).left()).size(), 1u);
    EXPECT_EQ(instance->setTimelinePosition(1900), ZIRK_OK); // 100 ms before the second sound
    const std::vector<Span> spans = spansIn(runtime.renderBlocks(40).left());
    ASSERT_EQ(spans.size(), 1u);
    EXPECT_NEAR(spans[0].first, 4800, 12 * kBlock);
}

// Plays the bank's event until shortly before the end of its clip, and seeks back. The tone in the clip must play on.
static void expectToneAfterSeekBack(const EventBank &bank)
{
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    runtime.renderBlocks(88);
    EXPECT_EQ(instance->setTimelinePosition(500), ZIRK_OK);
    for (const float sample : runtime.renderBlocks(20).left())
        ASSERT_NEAR(sample, 0.25f * kSpeakerGain, 1e-4f);
}

// At the time of the seek, the end of the sound's clip is already scheduled. The seek goes back into the clip and must
// cancel this end. If the clip repeats, the next sound was also to replace this one, because only one may play.
TEST(Timeline, ASeekBackJustBeforeTheEndOfAClipKeepsItsSoundPlaying)
{
    constexpr uint32_t kEndsWithClip = 1, kReplacesOldest = 2;
    for (const bool hasEnvelope : {false, true})
        for (const uint32_t flags : {0u, kEndsWithClip})
            for (const bool repeats : {false, true})
            {
                SCOPED_TRACE(testing::Message() << flags << hasEnvelope << repeats);
                EventBank bank;
                EventItem event{.number = 100, .markers = {{50, 0, "start"}}};
                InstrumentItem item{
                    .flags = flags, .maxPolyphony = 1, .stealingMode = kReplacesOldest, .number = bank.next()};
                if (hasEnvelope)
                    item.properties = {
                        {.index = 0, .modulators = {bank.envelope(item.number, 0, -80, 0, 0, 100, 0, 0, 100, -80)}}};
                event.triggered = {{bank.instrument(bank.waveform(constant(0.25f, 96000)), event, item), 0, 48000}};
                if (repeats)
                    event.transitions = {{51, 50, 48000, 48000}};
                bank.add(event);
                expectToneAfterSeekBack(bank);
            }
}

// As above, but the clip plays an inner event, which was to begin its release at the end of the clip.
TEST(Timeline, ASeekBackJustBeforeTheEndOfAClipKeepsItsInnerEventPlaying)
{
    for (const bool isInPlaylist : {false, true})
    {
        SCOPED_TRACE(isInPlaylist);
        EventBank bank;
        EventItem inner{.number = 200}, outer{.number = 100};
        inner.trackProperties = {
            {.index = 0, .modulators = {bank.envelope(inner.masterTrack(), 0, 0, 0, 0, 0, 0, 0, 100, -80)}}};
        inner.instruments = {bank.instrument(bank.waveform(constant(0.25f, 9600)), inner, {.loopCount = -1})};
        bank.add(inner);
        uint32_t instrument = bank.nested(200, outer, {.isEntry = isInPlaylist});
        if (isInPlaylist)
            instrument = bank.multi({instrument}, outer);
        outer.triggered = {{instrument, 0, 48000}};
        bank.add(outer);
        expectToneAfterSeekBack(bank);
    }
}

TEST(Timeline, ASeekWithinAClipDoesNotRestartItsSound)
{
    enum Kind
    {
        Sound,
        InnerEvent,
        Playlist
    };
    for (const Kind kind : {Sound, InnerEvent, Playlist})
        for (const int length : {24000, 60000}) // in frames; the shorter sound has ended before the seek
        {
            EventBank bank;
            EventItem inner{.number = 200}, event{.number = 100};
            EventItem &eventWithSound = kind == InnerEvent ? inner : event;
            const uint32_t tone = bank.waveform(constant(0.25f, length));
            const uint32_t sound = bank.instrument(tone, eventWithSound, {.isEntry = kind == Playlist});
            eventWithSound.triggered = {{kind == Playlist ? bank.multi({sound}, eventWithSound) : sound, 0, 48000}};
            if (kind == InnerEvent)
            {
                bank.add(inner);
                event.triggered = {{bank.nested(200, event), 0, 48000}};
            }
            bank.add(event);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = start(runtime);
            Samples heard = runtime.renderBlocks(88).left();
            EXPECT_EQ(instance->setTimelinePosition(500), ZIRK_OK);
            const Samples heardAfterSeek = runtime.renderBlocks(100).left();
            heard.insert(heard.end(), heardAfterSeek.begin(), heardAfterSeek.end());
            EXPECT_EQ(spansIn(heard), (std::vector<Span>{{0, length}})) << kind;
        }
}

// At the time of the seek, the rest of the loop and a part of its next repetition are already scheduled. The playlist
// must still play all its entries in order.
TEST(Timeline, ASeekSkipsNoPlaylistEntry)
{
    constexpr int kEntries = 5, kLength = 600;
    constexpr uint32_t kContinuesSequence = 4; // play mode: each start continues after the entry that was played last
    EventBank bank;
    EventItem event{.number = 100};
    std::vector<uint32_t> entries;
    for (int i = 0; i < kEntries; ++i)
        entries.push_back(
            bank.instrument(bank.waveform(constant(0.1f * float(i + 1), kLength)), event, {.isEntry = true}));
    event.timeLocked = {{bank.multi(entries, event, kContinuesSequence, {.loopCount = -1}), 0, 4800}};
    event.markers = {{300, 0, "start"}};
    event.transitions = {{301, 300, 4800, 4800}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    Samples heard = runtime.renderBlocks(43).left();
    EXPECT_EQ(instance->setTimelinePosition(0), ZIRK_OK);
    const Samples heardAfterSeek = runtime.renderBlocks(20).left();
    heard.insert(heard.end(), heardAfterSeek.begin(), heardAfterSeek.end());
    int lastEntry = -1, equalSamples = 0; // an entry has begun when 16 samples have its level
    for (size_t i = 1; i < heard.size(); ++i)
    {
        equalSamples = heard[i] == heard[i - 1] ? equalSamples + 1 : 0;
        const int entry = int(std::lround(heard[i] / (0.1f * kSpeakerGain))) - 1;
        if (equalSamples < 16 || entry == lastEntry)
            continue;
        EXPECT_EQ(entry, (lastEntry + 1) % kEntries) << i;
        lastEntry = entry;
    }
}

// When the host stops the event, the next jump back to the start is already scheduled. This jump would cut off the
// inner event. But the timeline of a stopped event does not move any more, so the release of the inner event must be
// heard in full.
TEST(Timeline, AnInnerEventStoppedJustBeforeALoopPointKeepsItsRelease)
{
    EventBank bank;
    EventItem innerEvent{.number = 200}, music{.number = 100};
    InstrumentItem item{.loopCount = -1, .number = bank.next()};
    item.properties = {{.index = 0, .modulators = {bank.envelope(item.number, 0, 0, 0, 0, 0, 0, 0, 200, -20)}}};
    innerEvent.instruments = {bank.instrument(bank.waveform(constant(0.25f, 4800)), innerEvent, item)};
    bank.add(innerEvent);
    music.timeLocked = {{bank.nested(200, music), 0, 24000}};
    music.markers = {{50, 0, "again"}};
    music.transitions = {{51, 50, 24000, 24000}};
    bank.add(music);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    runtime.renderBlocks(43);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
    // Halfway through the release of 200 ms, the level has fallen by 10 of 20 dB.
    EXPECT_NEAR(runtime.renderBlocks(20).left()[9600 / 2], 0.25f * kSpeakerGain * std::pow(10.0f, -0.5f), 0.01f);
}

// The host stops the event, and then moves it into the clip of an instrument that plays without end. This instrument
// must not start.
TEST(Timeline, ASeekDoesNotRestartAStoppedEvent)
{
    EventBank bank;
    EventItem innerEvent{.number = 200}, outerEvent{.number = 100};
    innerEvent.instruments = {bank.instrument(bank.waveform(constant(0.25f, 4800)), innerEvent, {.loopCount = -1})};
    bank.add(innerEvent);
    outerEvent.triggered = {{bank.nested(200, outerEvent), 24000}};
    bank.add(outerEvent);
    for (const int blocksBeforeSeek : {0, 1, 2, 3})
    {
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = start(runtime);
        runtime.renderBlocks(20);
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        runtime.renderBlocks(blocksBeforeSeek);
        EXPECT_EQ(instance->setTimelinePosition(700), ZIRK_OK);
        runtime.renderBlocks(20);
        EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED) << blocksBeforeSeek;
    }
}

// After a stop, the echo of an event can be heard for a long time. A seek during this time must apply to the next
// start.
TEST(Timeline, ASeekAfterAStopAppliesToTheNextStart)
{
    constexpr uint32_t kEcho = 6;
    EventBank bank;
    EventItem event{.number = 100};
    event.effects = {bank.effect(kEcho, {bytes(0u, 300.0f), bytes(0u, 50.0f)})};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 24000)), event), 0, 96000}};
    bank.add(event);
    for (const int blocksBeforeStart : {0, 5, 600}) // after 600 blocks the echo is over
    {
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = start(runtime);
        runtime.renderBlocks(20);
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        runtime.renderBlocks(20);
        EXPECT_EQ(instance->setTimelinePosition(1000), ZIRK_OK);
        runtime.renderBlocks(blocksBeforeStart);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        int positionMs = 0;
        EXPECT_EQ(instance->getTimelinePosition(&positionMs), ZIRK_OK);
        EXPECT_NEAR(positionMs, 1000 + 10 * 512 / 48, 25) << blocksBeforeStart;
    }
}

// The host seeks while the event plays at double speed, and then slows the event down. The new position must still be
// heard without an extra delay.
TEST(Timeline, ASeekIsHeardWithoutDelayInSlowMotion)
{
    for (const int blocksBeforeSlowMotion : {0, 1})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const auto tone = [&](float level)
        { return bank.instrument(bank.waveform(constant(level, 4800)), event, {.loopCount = -1}); };
        event.triggered = {{tone(0.25f), 0, 48000}, {tone(0.5f), 48000, 480000}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = start(runtime);
        EXPECT_EQ(instance->setPitch(2), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(30).left().back(), 0.25f * kSpeakerGain, 1e-4f);
        EXPECT_EQ(instance->setTimelinePosition(2000), ZIRK_OK);
        runtime.renderBlocks(blocksBeforeSlowMotion);
        EXPECT_EQ(instance->setPitch(0.05f), ZIRK_OK);
        // The level can be higher than 0.5 while the old sound fades out.
        EXPECT_GT(runtime.renderBlocks(5).left().back(), 0.49f * kSpeakerGain) << blocksBeforeSlowMotion;
    }
}

// With a schedule delay of 0, a seek causes neither a gap nor an overlap. If the host stops the channel of a loop, the
// loop is heard again in the next block.
TEST(Timeline, ASeekWithAScheduleDelayOf0LeavesNoGap)
{
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t tone = bank.waveform(constant(0.25f, 144000));
    event.timeLocked = {{bank.instrument(tone, event, {.loopCount = -1}), 0, 480000}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULEDELAY, 0), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(10).left().back(), 0.25f * kSpeakerGain, 1e-4f);
    EXPECT_EQ(instance->setTimelinePosition(2000), ZIRK_OK);
    for (const float sample : runtime.renderBlocks(10).left())
        ASSERT_NEAR(sample, 0.25f * kSpeakerGain, 1e-4f);
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(instance->getChannelGroup(&group), ZIRK_OK);
    EXPECT_EQ(group->stop(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(1).left().back(), 0.25f * kSpeakerGain, 1e-4f);
}

// A sound in memory needs no time to load. So with a delay of 0, it starts in the next block, even on an output that
// runs in real time.
TEST(Timeline, AScheduleDelayOf0StartsInTheNextBlock)
{
    constexpr int kClipStart = 6000;
    EventBank bank;
    EventItem event{.number = 100};
    event.timeLocked = {{bank.instrument(bank.waveform(constant(0.25f, 48000)), event), kClipStart, 48000}};
    bank.add(event);
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, {.isRealTime = true});
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULEDELAY, 0), ZIRK_OK);
    EXPECT_EQ(instance->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULELOOKAHEAD, 0), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const Samples heard = runtime.renderBlocks(24).left();
    EXPECT_NEAR(heard[kClipStart + 512 + 64], 0.25f * kSpeakerGain, 1e-4f); // after a short fade-in
}

// After a start or a seek in the middle of its clip, a time-locked sound must play from the position that belongs to
// the timeline's position. The sound must also do so if the mixer was not running yet when the clip should have begun.
TEST(Timeline, TimeLockedSoundsFollowTheTimelineAfterASeek)
{
    EventBank bank;
    EventItem event{.number = 100};
    event.timeLocked = {{bank.instrument(bank.waveform(count(144000)), event), 4800, 144000}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    const auto soundPositionAfter = [&](int blocks)
    { return runtime.renderBlocks(blocks).left().back() / kSpeakerGain * 262144; };
    EXPECT_EQ(instance->setTimelinePosition(1000), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_NEAR(soundPositionAfter(4), 48000 - 4800 + 4 * kBlock - 1, 8); // 8: the resolution of 16-bit samples
    EXPECT_EQ(instance->setTimelinePosition(2000), ZIRK_OK);
    soundPositionAfter(20);
    int positionMs = 0;
    EXPECT_EQ(instance->getTimelinePosition(&positionMs), ZIRK_OK);
    EXPECT_NEAR(soundPositionAfter(1), positionMs * 48 - 4800 + kBlock, kBlock + 48);
}

TEST(Timeline, ASeekWhileTheSamplesLoadAppliesToTheStart)
{
    EventRuntime runtime;
    EventBank bank;
    EventItem event{100};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), event), 48000, 4800}};
    bank.add(event);
    runtime.load(bank);
    EXPECT_EQ(start(runtime)->setTimelinePosition(900), ZIRK_OK);
    EXPECT_EQ(spansIn(runtime.renderBlocks(30).left()), (std::vector<Span>{{4800, 9600}}));
}

// The host seeks in two events in the same game frame, and the mixer mixes a block between the two seeks. Both events
// must still play from the same position.
TEST(Timeline, TwoEventsStayInSyncAfterSeeksInTheSameGameFrame)
{
    EventBank bank;
    const Samples ramp = count(96000), silentSide = silence(96000);
    const Signal layers[] = {stereo(ramp, silentSide), stereo(silentSide, ramp)};
    for (uint32_t i = 0; i < 2; ++i)
    {
        EventItem event{.number = 100 + 10 * i};
        event.timeLocked = {{bank.instrument(bank.waveform(layers[i]), event), 0, 96000}};
        bank.add(event);
    }
    EventRuntime runtime;
    EXPECT_EQ(runtime.load(bank)->loadSampleData(), ZIRK_OK);
    EXPECT_EQ(runtime->flushSampleLoading(), ZIRK_OK);
    ZIRK::Quorin::EventInstance *left = start(runtime), *right = start(runtime, 110);
    runtime.renderBlocks(4);
    EXPECT_EQ(left->setTimelinePosition(1000), ZIRK_OK);
    EXPECT_EQ(runtime.event(100)->setCallback(mixOneBlock, ZIRK_QUORIN_EVENT_CALLBACK_CREATED), ZIRK_OK);
    runtime.create(100); // calls mixOneBlock
    EXPECT_EQ(right->setTimelinePosition(1000), ZIRK_OK);
    const Signal out = runtime.renderBlocks(8);
    EXPECT_GT(out.left().back(), ramp[48000]);
    EXPECT_EQ(out.left().back(), out.right().back());
}

// While the runtime schedules the timeline up to the sustain point, it calls the host, because the first sound begins.
// In this callback, the host moves the event past the sustain point.
TEST(Timeline, ASoundCallbackCanSeekPastASustainPoint)
{
    EventBank bank;
    const uint32_t tone = bank.waveform(constant(0.5f, 480));
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(tone, event), 480, 480}, {bank.instrument(tone, event), 96000, 480}};
    event.sustainPoints = {960};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    const auto seek = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *itself, void *)
    {
        itself->setCallback(nullptr);
        return itself->setTimelinePosition(1900); // 100 ms before the second sound
    };
    EXPECT_EQ(instance->setCallback(seek, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const std::vector<Span> spans = spansIn(runtime.renderBlocks(40).left());
    ASSERT_FALSE(spans.empty());
    EXPECT_NEAR(spans.back().first, 4800, 12 * kBlock);
    EXPECT_EQ(spans.back().second - spans.back().first, 480);
}

// Length of a beat in ticks, at 130 beats per minute: 22153.846.
constexpr double kBeat = 60.0 * 48000 / 130;
int gBeatCount; // beats that were reported since the start
// Checks the position of each beat, in ms, in a loop of 16 beats.
ZIRK_RESULT checkBeat(ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *parameters)
{
    EXPECT_EQ(static_cast<ZIRK_QUORIN_BEAT *>(parameters)->position, int(gBeatCount++ % 16 * kBeat + 0.5) / 48);
    return ZIRK_OK;
}

// Four bars are repeated for an hour. In each repetition, two sounds must begin on the exact sample.
TEST(Timeline, ALoopStaysOnTheExactSampleForAnHour)
{
    constexpr uint32_t kLoopTicks = uint32_t(16 * kBeat + 0.5);
    EventBank bank;
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 100)), event), 1000, 480}};
    event.timeLocked = {
        {bank.instrument(bank.waveform(constant(0.25f, 4800)), event, {.flags = 1}), kLoopTicks - 77, 480}};
    event.markers = {{50, 0, "again"}};
    event.transitions = {{51, 50, kLoopTicks, kLoopTicks}};
    event.tempos = {{0, 130}};
    bank.add(event);
    for (const int rate : {48000, 44100}) // at 44100 Hz, the loop doesn't end on a whole sample
    {
        EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                             {.rate = rate, .blockLength = 2048});
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        gBeatCount = 0;
        EXPECT_EQ(instance->setCallback(checkBeat, ZIRK_QUORIN_EVENT_CALLBACK_BEAT), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const auto toFrames = [&](uint64_t ticks) { return ticks * uint64_t(rate) / 48000; };
        uint64_t clock = 0, loopsPlayed = 0;
        while (clock < 3600 * uint64_t(rate))
        {
            const Signal out = runtime.renderBlocks(64);
            for (size_t i = 0; i < out.samples.size(); i += 2, ++clock)
            {
                loopsPlayed += clock >= toFrames((loopsPlayed + 1) * kLoopTicks);
                const uint64_t firstSoundStart = toFrames(loopsPlayed * kLoopTicks + 1000),
                               secondSoundStart = toFrames((loopsPlayed + 1) * kLoopTicks - 77);
                // The first sound has 100 samples at 48000 Hz. At 44100 Hz, it lasts 92 samples.
                const bool isHeard =
                    (clock >= firstSoundStart && clock < firstSoundStart + (100 * rate + 47999) / 48000) ||
                    clock >= secondSoundStart;
                if (isHeard != (out.samples[i] != 0))
                    FAIL() << rate << " Hz, pass " << loopsPlayed << ", " << clock - toFrames(loopsPlayed * kLoopTicks)
                           << " samples after its start: " << out.samples[i];
            }
        }
        EXPECT_NEAR(gBeatCount, double(clock) / rate * 130 / 60, 1);
    }
}

// After a pause, a seek or a change of pitch, sounds must still begin on the exact sample. So the distance between two
// sounds must stay exact.
TEST(Timeline, DistancesBetweenSoundsAreExactAfterAPauseSeekOrPitchChange)
{
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t click = bank.waveform(constant(0.5f, 100));
    for (uint32_t i = 0; i < 40; ++i)
        event.triggered.push_back({bank.instrument(click, event), 5000 + 12001 * i, 480});
    bank.add(event);
    const struct
    {
        const char *changeName;
        ZIRK_RESULT (*makeChange)(ZIRK::Quorin::EventInstance *);
        int distance;
    } cases[] = {
        {"a pause", [](auto *instance) { return instance->setPaused(true); }, 12001},
        {"a seek", [](auto *instance) { return instance->setTimelinePosition(4000); }, 12001},
        {"half the pitch", [](auto *instance) { return instance->setPitch(0.5f); }, 24002},
    };
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.changeName);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = start(runtime);
        runtime.renderBlocks(77);
        EXPECT_EQ(c.makeChange(instance), ZIRK_OK);
        runtime.renderBlocks(31);
        EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
        runtime.renderBlocks(30); // this much was already scheduled before the change
        const std::vector<Span> spans = spansIn(runtime.renderBlocks(150).left());
        ASSERT_GE(spans.size(), 3u);
        for (size_t i = 2; i < spans.size(); ++i) // the first sound can have begun before the change
            EXPECT_EQ(spans[i].first - spans[i - 1].first, c.distance);
    }
}

// The event starts at 100 ms of its timeline, in the middle of a sound. The sound must begin at the position that it
// reaches after 100 ms with the pitch of its track.
TEST(Timeline, AStartInTheMiddleOfASoundUsesTheTracksPitch)
{
    constexpr int kStartTicks = 4800;
    for (const float pitch : {-12.0f, 0.0f, 12.0f})
    {
        EventBank bank;
        EventItem event{.number = 100};
        const uint32_t track = bank.track(event, {.pitch = pitch});
        event.timeLocked = {{bank.instrument(bank.waveform(count(24000)), event, {.track = track}), 0, 9600}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *const instance = runtime.create(100);
        EXPECT_EQ(instance->setTimelinePosition(kStartTicks / 48), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const float speed = std::exp2(pitch / 12);
        const float soundPosition =
            runtime.renderBlocks(1).left().back() / kSpeakerGain * 262144; // after the sound's fade-in
        EXPECT_NEAR(soundPosition, (kStartTicks + 511) * speed, 2) << pitch;
    }
}

// At 16 times the normal speed, one mixer block covers a long part of the timeline. The bus has 4 times the normal
// pitch. The other factor of 4 comes from the instance, or from the instrument that plays the inner event.
TEST(Timeline, FastEventsPlayEachNoteOnTheExactSample)
{
    constexpr uint32_t kSampleAccurate = 1, kWithoutLookahead = 3; // scheduling modes
    constexpr uint32_t kNoteCount = 40, kTicksBetweenNotes = 16000, kSpeed = 16;
    for (const uint32_t schedulingMode : {kSampleAccurate, kWithoutLookahead})
        for (const bool isNested : {false, true})
        {
            SCOPED_TRACE(std::to_string(schedulingMode) + (isNested ? " nested" : ""));
            EventBank bank;
            bank.inputBus(10, bank.groupBus("bus:/Fast", BusItem{.pitch = 24}));
            EventItem inner{.number = 200, .inputBus = 10}, outer{.number = 100, .inputBus = 10};
            inner.schedulingMode = outer.schedulingMode = schedulingMode;
            EventItem &eventWithNotes = isNested ? inner : outer;
            const uint32_t note = bank.waveform(constant(0.5f, 1600));
            for (uint32_t i = 0; i < kNoteCount; ++i)
                eventWithNotes.triggered.push_back(
                    {bank.instrument(note, eventWithNotes), i * kTicksBetweenNotes, kTicksBetweenNotes});
            bank.add(inner);
            if (isNested)
                outer.triggered = {
                    {bank.nested(inner.number, outer, {.pitch = 24}), 0, kNoteCount * kTicksBetweenNotes}};
            bank.add(outer);
            EventRuntime runtime;
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            EXPECT_EQ(instance->setPitch(isNested ? 1 : 4), ZIRK_OK);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            const std::vector<Span> spans = spansIn(runtime.renderBlocks(90).left());
            ASSERT_EQ(spans.size(), kNoteCount);
            for (int i = 0; i < int(kNoteCount); ++i)
                EXPECT_EQ(spans[i].first - spans[0].first, i * int(kTicksBetweenNotes / kSpeed)) << i;
        }
}

// A seek is heard two blocks after the call. A sound that begins in between is heard until then.
TEST(Timeline, ASoundThatBeginsJustBeforeASeekIsHeardUntilTheSeek)
{
    constexpr int kSeekBlock = 20, kStart = kSeekBlock * kBlock + 200, kSeek = (kSeekBlock + 2) * kBlock;
    for (const bool isTimeLocked : {true, false})
    {
        EventBank bank;
        EventItem event{.number = 100, .markers = {{50, 240000, "silence"}}};
        const uint32_t sound = bank.instrument(bank.waveform(constant(0.5f, 4800)), event, {.loopCount = -1});
        (isTimeLocked ? event.timeLocked : event.triggered) = {{sound, kStart, 48000}};
        event.transitions = {{51, 50, 240000, 240000}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(kSeekBlock);
        EXPECT_EQ(instance->setTimelinePosition(3000), ZIRK_OK);
        const Samples out = runtime.renderBlocks(10).left();
        EXPECT_NEAR(out[kSeek - kSeekBlock * kBlock - 100], 0.5f * kSpeakerGain, 1e-3f) << isTimeLocked;
    }
}

// The section loops, and a transition begins exactly at its start. Both are already scheduled when the host seeks out
// of the section. The loop that plays now must end at the seek.
TEST(Timeline, ASeekJustBeforeALoopAndATransitionEndsTheSound)
{
    constexpr uint32_t kAtStart = 1; // flag of a transition: it may begin right after a jump
    constexpr int kSection = 24000, kFadeFrames = 64;
    for (const bool isTimeLocked : {true, false})
    {
        EventBank bank;
        EventItem event{.number = 100, .markers = {{50, 4800, "section"}, {51, 240000, "silence"}}};
        const uint32_t loop =
            bank.instrument(bank.waveform(constant(0.5f, 4800)), event, {.loopCount = -1, .flags = 1});
        (isTimeLocked ? event.timeLocked : event.triggered) = {{loop, 4800, kSection - 4800}};
        event.sustainPoints = {480000}; // keeps the event playing
        event.transitions = {{52, 50, kSection, kSection},
                             {.number = 53, .destination = 51, .start = 4800, .end = 4800, .flags = kAtStart}};
        event.transitions[1].timeline = {.length = 9600, .leadIn = 9600};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->setTimelinePosition(101), ZIRK_OK); // behind the start of the section
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks((kSection - 4848) / kBlock - 4);
        EXPECT_EQ(instance->setTimelinePosition(5000), ZIRK_OK);
        const std::vector<Span> spans = spansIn(runtime.renderBlocks(60).left());
        ASSERT_FALSE(spans.empty());
        EXPECT_NEAR(spans.back().second, 2 * kBlock, kFadeFrames + 2) << isTimeLocked;
    }
}

// A curve on the timeline fades the sound out. Then the music jumps back to a position where the sound has its full
// volume. The jump comes shortly after the start of a block, and the full volume must be heard immediately, not only
// after the next update pass.
TEST(Timeline, AFadedSoundHasItsFullVolumeImmediatelyAfterAJumpBack)
{
    constexpr uint32_t kGain = 4, kMultiplies = 4;
    constexpr int kJump = 40 * kBlock + 25, kRampFrames = 70;
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t sound = bank.next();
    event.curves = {bank.curve(sound, kGain, {{10000, 1}, {30000, 0}}, true)};
    event.triggered = {
        {bank.instrument(
             bank.waveform(constant(0.5f, 96000)), event,
             {.properties = {{.index = kGain, .curves = event.curves, .method = kMultiplies}}, .number = sound}),
         0, 48000}};
    event.markers = {{300, 5000, "start"}};
    event.transitions = {{301, 300, kJump, kJump}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    start(runtime);
    const Samples heard = runtime.renderBlocks(44).left();
    EXPECT_NEAR(heard[kJump - kRampFrames], 0.5f * kSpeakerGain * (1 - float(kJump - kRampFrames - 10000) / 20000),
                2e-3f);
    for (int i = kJump + kRampFrames; i < int(heard.size()); ++i)
        ASSERT_NEAR(heard[i], 0.5f * kSpeakerGain, 1e-4f) << i - kJump << " samples after the jump";
}

// When the host stops the event, the runtime has already scheduled a sound that begins shortly afterwards. This sound
// must not be heard.
TEST(Timeline, NoScheduledSoundBeginsAfterAStop)
{
    EventBank bank;
    EventItem event{.number = 100};
    InstrumentItem item{.number = bank.next()};
    item.properties = {{.index = 0, .modulators = {bank.envelope(item.number, 0, 0, 0, 0, 0, 0, 0, 50, -80)}}};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 24000)), event, item), 24000, 1200}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = start(runtime);
    runtime.renderBlocks(43);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
    EXPECT_EQ(peak(runtime.renderBlocks(40).left()), 0);
}

// The timeline would jump back to the start at the end of the first bar. The region of another transition begins at the
// same position, and this transition plays a short sound (the fill). The timeline must always take the transition with
// the fill, even if an update pass schedules the timeline exactly up to this position.
TEST(Timeline, ATransitionRegionThatBeginsAtTheEndOfALoopTakesPrecedence)
{
    constexpr uint32_t kBar = 33 * 64, kFill = 17 * 64, kLoopCount = 40;
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t start = bank.next();
    TransitionItem fill{.number = bank.next(), .destination = start, .start = kBar, .end = 2 * kBar};
    fill.timeline.length = kFill;
    fill.timeline.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 480)), event), 0, kFill}};
    event.triggered = {{bank.silence(2000, event), 0, 2 * kBar}};
    event.markers = {{start, 0, "start"}};
    event.transitions = {fill, {bank.next(), start, kBar, kBar}};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ::start(runtime);
    std::vector<Span> expectedFills;
    for (int loopIndex = 0; loopIndex < int(kLoopCount); ++loopIndex)
        expectedFills.push_back(
            {int(kBar) + loopIndex * int(kBar + kFill), int(kBar) + loopIndex * int(kBar + kFill) + 480});
    EXPECT_EQ(spansIn(runtime.renderBlocks(int(kLoopCount * (kBar + kFill) / kBlock)).left()), expectedFills);
}

TEST(Timeline, AFailingInstrumentDoesNotStopTheOthers)
{
    EventBank bank;
    EventItem event{.number = 100};
    const uint32_t tone = bank.waveform(constant(0.5f, 480));
    // The first instrument fails, because its track does not exist.
    event.triggered = {{bank.instrument(tone, event, {.track = 12345}), 0, 480},
                       {bank.instrument(tone, event), 0, 480}};
    event.markers = {{50, 0, "again"}};
    event.transitions = {{51, 50, 1200, 1200}}; // one update pass can schedule several jumps
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    start(runtime);
    runtime.renderBlocks(0);
    for (int i = 0; i < 20; ++i)
        runtime->update(); // returns the error of the instrument that fails
    const std::vector<Span> spans = spansIn(Signal{runtime.rendered(), 2}.left());
    ASSERT_GE(spans.size(), 8u);
    for (int i = 0; i < 8; ++i)
        EXPECT_EQ(spans[i], (Span{1200 * i, 1200 * i + 480}));
}

// The runtime limits the number of jumps in one update pass. A single event stays below this limit, but a thousand
// events together exceed it.
TEST(Timeline, AThousandEventsShareALimitOfJumpsForEachUpdate)
{
    EventBank bank;
    EventItem event{.number = 100, .maxInstances = 1000};
    event.markers = {{50, 0, "again"}};
    event.transitions = {{51, 50, 40, 40}};
    bank.add(event);
    const auto countJumps = [&](int events)
    {
        EventRuntime runtime;
        runtime.load(bank);
        while (events-- > 0)
            EXPECT_EQ(start(runtime)->setCallback(recordCallback, ZIRK_QUORIN_EVENT_CALLBACK_MARKER), ZIRK_OK);
        runtime.renderBlocks(20);
        gCallbacks.clear();
        runtime.renderBlocks(20);
        return int(gCallbacks.size());
    };
    const int jumpsOfOneEvent = countJumps(1);
    EXPECT_EQ(jumpsOfOneEvent, 20 * kBlock / 40);
    EXPECT_LT(countJumps(1000), 500 * jumpsOfOneEvent);
}

// Numbers of two buses and an event in the bank.
constexpr uint32_t kMusicInputBus = 10, kMusicBus = 50, kDuckingEvent = 300;

// Adds event 100, which plays a sound with the level 0.5 on the music bus, and kDuckingEvent. As long as kDuckingEvent
// plays, its snapshot lowers the volume of this bus.
static void addDuckedMusic(EventBank &bank, const SnapshotItem &snapshot)
{
    bank.groupBus("bus:/Music", {.properties = {{.index = 0, .type = 1}}, .number = kMusicBus});
    bank.inputBus(kMusicInputBus, kMusicBus);
    EventItem music{.number = 100, .inputBus = kMusicInputBus};
    music.instruments = {bank.instrument(bank.waveform(constant(0.5f, 4800)), music, {.loopCount = -1})};
    bank.add(music);
    bank.add({.number = kDuckingEvent, .flags = 3, .inputBus = 0, .snapshot = bank.snapshot(snapshot)});
}

// Adds event 200, which loops. In each repetition, it plays kDuckingEvent from start to end.
static void addDuckingLoop(EventBank &bank, uint32_t length, bool isTimeLocked = true, bool isInPlaylist = false)
{
    EventItem scene{.number = 200};
    std::vector<TriggerItem> &clips = isTimeLocked ? scene.timeLocked : scene.triggered;
    const uint32_t snapshot = bank.nested(kDuckingEvent, scene, {.isEntry = isInPlaylist});
    clips = {{isInPlaylist ? bank.multi({snapshot}, scene) : snapshot, 0, length}};
    scene.markers = {{900, 0, "Begin"}};
    scene.transitions = {{.number = 901, .destination = 900, .start = length, .end = length}};
    bank.add(scene);
}

// The timeline is scheduled ahead of time, but a snapshot must not take effect before its clip starts. This also
// applies if the snapshot is in an inner event or in a playlist.
TEST(Timeline, ASnapshotTakesEffectAtTheStartOfItsClip)
{
    constexpr uint32_t kBegin = 24000, kInner = 400;
    for (const char *snapshotPlace : {"the event itself", "an inner event", "a playlist"})
    {
        EventBank bank;
        addDuckedMusic(bank, {.entries = {{kMusicBus, 0, -20}}});
        EventItem scene{.number = 200}, inner{.number = kInner};
        inner.timeLocked = {{bank.nested(kDuckingEvent, inner), 0, 48000}};
        bank.add(inner);
        const std::string place = snapshotPlace;
        const uint32_t instrument = place == "an inner event" ? bank.nested(kInner, scene)
                                    : place == "a playlist"
                                        ? bank.multi({bank.nested(kDuckingEvent, scene, {.isEntry = true})}, scene)
                                        : bank.nested(kDuckingEvent, scene);
        scene.timeLocked = {{instrument, kBegin, 48000}};
        bank.add(scene);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_EQ(runtime.create(200)->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(60).left(4800);
        const auto firstDuckedSample = std::find_if(out.begin(), out.end(), [](float sample) { return sample < 0.3f; });
        EXPECT_NEAR(float(firstDuckedSample - out.begin() + 4800), kBegin + 512, 512) << snapshotPlace;
    }
}

// The snapshot has an intensity of 50 %. So the level is wrong if the snapshot is applied twice or too early.
TEST(Timeline, ASnapshotInALoopAppliesConstantlyButNotWhilePaused)
{
    const struct
    {
        uint32_t length; // of the loop
        bool isTimeLocked;
    } cases[] = {{24000, true}, {24000, false}, {4000, false}}; // the short loop is scheduled several times ahead
    for (const auto &[length, isTimeLocked] : cases)
    {
        SCOPED_TRACE(testing::Message() << length << ", " << isTimeLocked);
        EventBank bank;
        addDuckedMusic(bank, {.entries = {{kMusicBus, 0, -20}}, .intensity = 50});
        addDuckingLoop(bank, length, isTimeLocked);
        EventRuntime runtime;
        runtime.load(bank);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        ZIRK::Quorin::EventInstance *const instance = runtime.create(200);
        EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const auto expectLevel = [&](float level, int blocks)
        {
            runtime.renderBlocks(4);
            const Samples out = runtime.renderBlocks(blocks).left(0);
            const auto [lowestLevel, highestLevel] = std::minmax_element(out.begin(), out.end());
            EXPECT_NEAR(*lowestLevel, 0.5f * kSpeakerGain * level, 1e-3f);
            EXPECT_NEAR(*highestLevel, 0.5f * kSpeakerGain * level, 1e-3f);
        };
        expectLevel(1, 10);
        EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
        expectLevel(0.55f, 3 * 24000 / 512); // halfway from 1 to 0.1 (-20 dB)
    }
}

// When the host seeks, several repetitions of such a short loop are already scheduled.
TEST(Timeline, ASnapshotInAShortLoopAppliesOnceAfterASeek)
{
    EventBank bank;
    addDuckedMusic(bank, {.entries = {{kMusicBus, 0, -20}}, .intensity = 50});
    addDuckingLoop(bank, 2400, /*isTimeLocked*/ false);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    ZIRK::Quorin::EventInstance *const instance = runtime.create(200);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(20);
    for (int seek = 0; seek < 10; ++seek)
    {
        EXPECT_EQ(instance->setTimelinePosition(5 * seek), ZIRK_OK);
        const Samples out = runtime.renderBlocks(21).left(0);
        const auto [lowestLevel, highestLevel] = std::minmax_element(out.begin(), out.end());
        EXPECT_NEAR(*lowestLevel, 0.5f * kSpeakerGain * 0.55f, 1e-3f) << seek; // halfway from 1 to 0.1 (-20 dB)
        EXPECT_NEAR(*highestLevel, 0.5f * kSpeakerGain * 0.55f, 1e-3f) << seek;
    }
}

// After a seek, the old instance of the snapshot plays until a new one starts. During a pause no new instance starts,
// so the old one must continue to apply.
TEST(Timeline, ASnapshotInAnInnerEventStaysDuringAPauseWithASeek)
{
    EventBank bank;
    addDuckedMusic(bank, {.entries = {{kMusicBus, 0, -20}}});
    EventItem scene{.number = 200}, inner{.number = 400};
    inner.timeLocked = {{bank.nested(kDuckingEvent, inner), 0, 48000}};
    bank.add(inner);
    scene.timeLocked = {{bank.nested(400, scene), 0, 48000}};
    bank.add(scene);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    ZIRK::Quorin::EventInstance *const instance = runtime.create(200);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(20);
    EXPECT_EQ(instance->setTimelinePosition(500), ZIRK_OK);
    EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
    const Samples out = runtime.renderBlocks(20).left(0);
    EXPECT_NEAR(*std::max_element(out.begin(), out.end()), 0.05f * kSpeakerGain, 1e-3f);
}

// After a hang, the snapshot of one repetition ends late and overlaps the snapshot of the next repetition. If both were
// applied, the volume of the music would be lowered twice.
TEST(Timeline, ASnapshotInALoopIsAppliedOnceAfterAHang)
{
    for (const bool isInPlaylist : {false, true})
        for (const uint32_t length : {24000u, 4800u}) // the short loop is repeated several times during one hang
        {
            SCOPED_TRACE(testing::Message() << length << (isInPlaylist ? " in a playlist" : ""));
            EventBank bank;
            addDuckedMusic(bank, {.entries = {{kMusicBus, 0, -6}}, .scalesVolumes = true});
            addDuckingLoop(bank, length, /*isTimeLocked*/ true, isInPlaylist);
            EventRuntime runtime;
            runtime.load(bank);
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            EXPECT_EQ(runtime.create(200)->start(), ZIRK_OK);
            runtime.renderBlocks(50);
            for (int hang = 0; hang < 20; ++hang)
            {
                simulateHang(runtime, 21 + hang);
                const Samples out = runtime.renderBlocks(21 + hang % 7).left();
                const auto [lowest, highest] = std::minmax_element(out.begin(), out.end());
                EXPECT_NEAR(*lowest, 0.5f * kSpeakerGain * 0.501f, 1e-3f) << hang;
                EXPECT_NEAR(*highest, 0.5f * kSpeakerGain * 0.501f, 1e-3f) << hang;
            }
        }
}
