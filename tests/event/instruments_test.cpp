// What each kind of instrument plays, and when. The `loopCount` of a playlist says how many entries play after the
// first one.
#include "event/hang.h"
#include "event/spans.h"
#include "support/event_runtime.h"
#include "support/http_server.h"
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "support/wait_until.h"
#include "support/wav_file.h"
#include "zirk_result.h"

#include <atomic>
#include <cstdlib>
#include <gtest/gtest.h>

namespace
{

// Returns the levels of the sounds that are heard one after another, without the silence between them.
std::vector<float> levelsIn(const Samples &samples)
{
    std::vector<float> levels;
    float previousLevel = 0;
    for (float sample : samples)
    {
        const float level = std::round(sample / kSpeakerGain * 100) / 100;
        if (level != previousLevel && level != 0)
            levels.push_back(level);
        previousLevel = level;
    }
    return levels;
}

// Returns the frames in which sound begins after silence.
std::vector<int> soundStarts(const Samples &samples)
{
    std::vector<int> starts;
    for (int i = 0; i < int(samples.size()); ++i)
        if (samples[i] != 0 && (i == 0 || samples[i - 1] == 0))
            starts.push_back(i);
    return starts;
}

// Returns the highest value of a mono sound as it was before the mixer's gain for two speakers.
float peakBeforeMixer(const Samples &samples)
{
    return *std::max_element(samples.begin(), samples.end()) / kSpeakerGain;
}

// A bank with one event, to which each test adds instruments.
struct Rig
{
    EventBank bank;
    EventItem event{.number = 100};
    // Adds an entry for a playlist: 50 ms of sound with this level. Returns the number of the entry.
    uint32_t addBlip(float level)
    {
        return bank.instrument(bank.waveform(constant(level, 2400)), event, {.isEntry = true});
    }
    void load(EventRuntime &runtime)
    {
        bank.add(event);
        runtime.load(bank);
    }
};

// Plays a new instance of the event, and returns the levels that are heard.
std::vector<float> levelsOfNewInstance(EventRuntime &runtime, int blocks = 20)
{
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(instance->release(), ZIRK_OK);
    return levelsIn(runtime.renderBlocks(blocks).left());
}

// Sends a sound to `client`, but only after 100 ms.
void serveSoundLate(HttpConnection &client)
{
    client.pause(100);
    serveFile(makeWav(mono(constant(0.3f, 24000)), 48000))(client);
}
} // namespace

TEST(Instruments, APlaylistPlaysItsEntriesInOrder)
{
    Rig rig;
    const uint32_t kSharedPosition = 3; // play mode: all instances of the event share the position in the playlist
    rig.event.triggered = {
        {rig.bank.multi({rig.addBlip(0.1f), rig.addBlip(0.2f), rig.addBlip(0.3f)}, rig.event, kSharedPosition), 0,
         480}};
    EventRuntime runtime;
    rig.load(runtime);
    std::vector<float> heard;
    for (int i = 0; i < 4; ++i)
        for (float level : levelsOfNewInstance(runtime))
            heard.push_back(level);
    EXPECT_EQ(heard, (std::vector{0.1f, 0.2f, 0.3f, 0.1f}));
}

// In the callback that reports the start of an entry, the host pauses, releases and stops the event of the playlist.
TEST(Instruments, APlaylistEndsWhenItsEventIsReleasedInACallback)
{
    Rig rig;
    rig.event.triggered = {{rig.bank.multi({rig.addBlip(0.1f)}, rig.event, 0, {.loopCount = 9}), 0, 48000}};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    const auto endEvent = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *playingInstance, void *)
    {
        playingInstance->setPaused(true);
        playingInstance->release();
        return playingInstance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT);
    };
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(1);
    EXPECT_EQ(instance->setCallback(endEvent, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
    runtime.renderBlocks(20);
    EXPECT_FALSE(instance->isValid());
}

TEST(Instruments, AShuffledPlaylistPlaysItsEntriesByTheirWeights)
{
    for (const float weight : {1.0f, 8.0f}) // weight of the first entry; the others have 1
    {
        SCOPED_TRACE(weight);
        Rig rig;
        const uint32_t kShuffle = 2; // play mode
        const uint32_t firstEntry = rig.bank.instrument(rig.bank.waveform(constant(0.1f, 2400)), rig.event,
                                                        {.isEntry = true, .weight = weight});
        const uint32_t playlist =
            rig.bank.multi({firstEntry, rig.addBlip(0.2f), rig.addBlip(0.3f)}, rig.event, kShuffle, {.loopCount = -1});
        rig.event.triggered = {{playlist, 0, 960000}};
        EventRuntime runtime;
        rig.load(runtime);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(1500).left(); // 320 entries
        const auto firstEntryFrames = std::count_if(
            out.begin(), out.end(), [](float sample) { return std::fabs(sample / kSpeakerGain - 0.1f) < 0.01f; });
        EXPECT_NEAR(double(firstEntryFrames) / double(out.size()), double(weight) / (double(weight) + 2), 0.06);
        if (weight != 1)
            continue;
        // With equal weights, no entry plays twice in a row, and each round has all three entries.
        const std::vector<float> heard = levelsIn(out);
        ASSERT_EQ(heard.size(), 320u);
        for (size_t i = 0; i + 3 <= heard.size(); i += 3)
            EXPECT_NE(heard[i], heard[i + 2]) << i;
    }
}

// An entry with a weight of 0 is switched off. The others play as if this entry did not exist.
TEST(Instruments, AShuffledPlaylistIgnoresEntriesWithoutAWeight)
{
    const auto playSequence = [](int sounds, bool hasUnusedEntry)
    {
        Rig rig;
        constexpr uint32_t kShuffle = 2; // play mode
        std::vector<uint32_t> entries;
        if (hasUnusedEntry)
            entries = {rig.bank.instrument(rig.bank.waveform(constant(0.9f, 2400)), rig.event,
                                           {.isEntry = true, .weight = 0})};
        for (int i = 1; i <= sounds; ++i)
            entries.push_back(rig.addBlip(0.1f * float(i)));
        if (sounds > 1)
            entries.push_back(rig.bank.silence(50, rig.event, {.isEntry = true}));
        rig.event.triggered = {{rig.bank.multi(entries, rig.event, kShuffle, {.loopCount = -1}), 0, 960000}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        return levelsIn(runtime.renderBlocks(500).left());
    };
    for (const int sounds : {1, 2, 4})
        EXPECT_EQ(playSequence(sounds, true), playSequence(sounds, false)) << sounds;
}

TEST(Instruments, AScattererPlaysAtItsIntervals)
{
    for (const int intervalFrames : {48, 4800, 6000})
    {
        Rig rig;
        const uint32_t entry =
            rig.bank.instrument(rig.bank.waveform(constant(0.1f, intervalFrames / 2)), rig.event, {.isEntry = true});
        rig.event.triggered = {{rig.bank.scatterer({entry}, float(intervalFrames) / 48000, 4, rig.event), 0, 48000}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_EQ(soundStarts(runtime.renderBlocks(80).left()),
                  (std::vector{0, intervalFrames, 2 * intervalFrames, 3 * intervalFrames}));
    }
}

// The entries of the playlist are the shots of a machine gun, and are scheduled ahead of time. No shot may begin after
// the end of a burst, and the next burst must continue with the next shot.
TEST(Instruments, APlaylistStartsNoEntryAfterItsEnd)
{
    constexpr int kShotFrames = 1440, kShotCount = 5;
    constexpr uint32_t kContinuesSequence = 4; // play mode: continue where the last burst ended
    for (const bool isScatterer : {false, true})
    {
        SCOPED_TRACE(isScatterer);
        Rig rig;
        const uint32_t fireLayout = rig.bank.parameter({.name = "Fire"});
        const InstrumentItem whileFiring = {.loopCount = isScatterer ? 0 : -1,
                                            .conditions = EventBank::within(rig.bank.parameterOf(fireLayout), 0.5f, 1)};
        std::vector<uint32_t> shots;
        for (int i = 1; i <= kShotCount; ++i)
        {
            Samples shot = constant(0.1f * float(i), kShotFrames);
            shot.back() = 0;
            shots.push_back(rig.bank.instrument(rig.bank.waveform(shot), rig.event, {.isEntry = true}));
        }
        constexpr float kInterval = float(kShotFrames) / 48000;
        const ScattererItem spawn = {
            .minimumInterval = kInterval, .maximumInterval = kInterval, .playMode = kContinuesSequence};
        const uint32_t gun = isScatterer ? rig.bank.scatterer(shots, spawn, rig.event, whileFiring)
                                         : rig.bank.multi(shots, rig.event, kContinuesSequence, whileFiring);
        rig.event.parameters = {rig.bank.use(rig.bank.parameterOf(fireLayout), {}, {gun})};
        rig.event.sustainPoints = {480};
        EventRuntime runtime;
        rig.load(runtime);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        std::vector<float> heard;
        for (int burst = 0; burst < 3; ++burst)
        {
            EXPECT_EQ(instance->setParameterByName("Fire", 1), ZIRK_OK);
            const Samples duringBurst = runtime.renderBlocks(20).left();
            EXPECT_EQ(instance->setParameterByName("Fire", 0), ZIRK_OK);
            const Samples afterBurst = runtime.renderBlocks(20).left();
            // The new value of the parameter takes effect after two blocks. Then the sound fades out for 64 frames.
            constexpr int kLastStart = 2 * 512 + 64;
            const std::vector<int> starts = soundStarts(afterBurst);
            EXPECT_LE(starts.empty() ? 0 : starts.back(), kLastStart);
            for (const Samples *samples : {&duringBurst, &afterBurst})
                for (const float level : levelsIn(*samples))
                    if (heard.empty() || level != heard.back())
                        heard.push_back(level);
        }
        ASSERT_GT(heard.size(), 15u);
        for (size_t i = 0; i < heard.size(); ++i)
            EXPECT_NEAR(heard[i], 0.1f * float(1 + i % kShotCount), 1e-3f) << i;
    }
}

// An entry that begins before the end of the playlist's clip plays in full, even if the clip ends soon afterwards.
TEST(Instruments, AnEntryStartedJustBeforeThePlaylistsEndPlaysInFull)
{
    constexpr uint32_t kInnerEvent = 200, kInnerTicks = 24000;
    for (uint32_t clipEnd = kInnerTicks + 100; clipEnd < kInnerTicks + 1500; clipEnd += 100)
    {
        Rig rig;
        EventItem inner{.number = kInnerEvent};
        inner.triggered = {
            {rig.bank.instrument(rig.bank.waveform(constant(0.1f, int(kInnerTicks))), inner), 0, kInnerTicks}};
        rig.bank.add(inner);
        const uint32_t entry = rig.bank.nested(kInnerEvent, rig.event, {.isEntry = true});
        rig.event.triggered = {
            {rig.bank.multi({entry, rig.addBlip(0.3f)}, rig.event, 0, {.loopCount = -1}), 0, clipEnd}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(levelsOfNewInstance(runtime, 70), (std::vector<float>{0.1f, 0.3f})) << clipEnd;
    }
}

// The scatterer's pitch follows a parameter: at 0 the scatterer's clock stops, at 1 the clock runs at normal speed.
TEST(Instruments, AScattererSkipsTheSoundsThatItMissesAtPitch0)
{
    Rig rig;
    const uint32_t speedLayout = rig.bank.parameter({.name = "Speed"});
    rig.event.parameters = {speedLayout};
    const InstrumentItem item = {.pitchParameter = rig.bank.parameterOf(speedLayout)};
    rig.event.triggered = {{rig.bank.scatterer({rig.addBlip(0.1f)}, 0.1f, 4, rig.event, item), 0, 480000}};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(levelsIn(runtime.renderBlocks(100).left()), std::vector<float>{});
    EXPECT_EQ(instance->setParameterByName("Speed", 1), ZIRK_OK);
    EXPECT_EQ(levelsIn(runtime.renderBlocks(100).left()), (std::vector{0.1f, 0.1f, 0.1f, 0.1f}));
}

TEST(Instruments, SoundsMissedDuringAHangPlayLateButNotAllTogether)
{
    constexpr float kLevel = 0.01f;
    constexpr int kBlocksBeforeHang = 6;
    struct
    {
        int soundCount, hangBlocks; // the sounds begin 0.1 s after each other
        float maxTogether;          // at most this many sounds are heard at the same time
    } cases[] = {{1, 25, 1}, {30, 300, 6}};
    for (const auto &[soundCount, hangBlocks, maxTogether] : cases)
        for (const std::string kind : {"sound", "multi", "scatterer", "nested"})
        {
            SCOPED_TRACE(testing::Message() << soundCount << " times a " << kind);
            Rig rig;
            EventItem inner{.number = 200};
            inner.triggered = {{rig.bank.instrument(rig.bank.waveform(constant(kLevel, 9600)), inner), 0, 480}};
            rig.bank.add(inner);
            // The first sound begins too late to be scheduled before the hang.
            for (uint32_t i = 2; i < uint32_t(soundCount) + 2; ++i)
                rig.event.triggered.push_back(
                    {kind == "nested"      ? rig.bank.nested(200, rig.event)
                     : kind == "multi"     ? rig.bank.multi({rig.addBlip(kLevel)}, rig.event)
                     : kind == "scatterer" ? rig.bank.scatterer({rig.addBlip(kLevel)}, 60, 1, rig.event)
                                           : rig.bank.instrument(rig.bank.waveform(constant(kLevel, 9600)), rig.event),
                     4800 * i, 480});
            EventRuntime runtime;
            rig.load(runtime);
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            runtime.renderBlocks(kBlocksBeforeHang);
            simulateHang(runtime, hangBlocks);
            const float level = peakBeforeMixer(runtime.renderBlocks(30).left()) / kLevel;
            EXPECT_GT(level, 0.99f);
            EXPECT_LT(level, maxTogether + 0.01f);
        }
}

// Each turn of the event's loop plays the next entry. During the hang, several turns pass unheard.
TEST(Instruments, APlaylistContinuesInOrderAfterAHang)
{
    constexpr uint32_t kCutAtStop = 1, kContinuesInOrder = 4, kTurn = 2756;
    for (int hangBlocks = 30; hangBlocks < 90; hangBlocks += 6)
    {
        Rig rig;
        std::vector<uint32_t> entries;
        for (const float level : {0.1f, 0.2f})
            entries.push_back(
                rig.bank.instrument(rig.bank.waveform(constant(level, 9600)), rig.event, {.isEntry = true}));
        rig.event.triggered = {
            {rig.bank.multi(entries, rig.event, kContinuesInOrder, {.flags = kCutAtStop}), 0, kTurn - 100}};
        rig.event.markers = {{900, 0, "Begin"}};
        rig.event.transitions = {{.number = 901, .destination = 900, .start = kTurn, .end = kTurn}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(30);
        simulateHang(runtime, hangBlocks);
        runtime.renderBlocks(1);
        const Samples out = runtime.renderBlocks(100).left();
        std::vector<float> levels;
        for (const auto &[begin, end] : spansIn(out))
            if (end - begin > 1000)
                levels.push_back(out[size_t(begin + end) / 2]);
        ASSERT_GT(levels.size(), 12u);
        for (size_t i = 1; i < levels.size(); ++i)
            EXPECT_GT(std::fabs(levels[i] - levels[i - 1]), 0.05f) << "turn " << i << ", hang " << hangBlocks;
    }
}

// The playlist is stopped before the timeline of the inner event is scheduled to its end. Only later is it known that
// the loop in this event never ends.
TEST(Instruments, AStoppedPlaylistEndsIfItsEntryTurnsOutToBeEndless)
{
    for (const bool hasRelease : {false, true})
    {
        SCOPED_TRACE(hasRelease);
        Rig rig;
        EventItem inner{.number = 200};
        inner.instruments = {rig.bank.instrument(rig.bank.waveform(constant(0.1f, 4800)), inner, {.loopCount = -1})};
        inner.timeLocked = {{rig.bank.silence(-1, inner), 0, 24000}};
        rig.bank.add(inner);
        InstrumentItem entry{.isEntry = true, .number = rig.bank.next()};
        if (hasRelease)
            entry.properties = {
                {.index = 0, .modulators = {rig.bank.envelope(entry.number, 0, 0, 0, 0, 0, 0, 0, 50, -80)}}};
        rig.event.triggered = {{rig.bank.multi({rig.bank.nested(200, rig.event, entry)}, rig.event), 0, 9600}};
        EventRuntime runtime;
        rig.load(runtime);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        EXPECT_NEAR(peakBeforeMixer(runtime.renderBlocks(10).left()), 0.1f, 1e-3f);
        runtime.renderBlocks(50);
        EXPECT_EQ(runtime.renderBlocks(10).left(), silence(10 * 512));
        ZIRK_QUORIN_PLAYBACK_STATE state;
        EXPECT_EQ(instance->getPlaybackState(&state), ZIRK_OK);
        EXPECT_EQ(state, ZIRK_QUORIN_PLAYBACK_STOPPED);
    }
}

// When the playlist chooses its second entry, it is known already that the playlist will stop during this entry. An
// endless loop doesn't begin any more then, nor does a playlist begin one. Other sounds still begin, and play in full.
TEST(Instruments, AStoppedPlaylistBeginsNoEndlessLoop)
{
    enum Nesting
    {
        None,
        InPlaylist,
        InScatterer,
        InTwoPlaylists
    };
    for (const Nesting nesting : {None, InPlaylist, InScatterer, InTwoPlaylists})
        for (const bool isEndless : {false, true})
        {
            Rig rig;
            const InstrumentItem item{.isEntry = true};
            uint32_t entry = rig.bank.instrument(rig.bank.waveform(constant(0.2f, 2400)), rig.event,
                                                 {.loopCount = isEndless ? -1 : 0, .isEntry = true});
            if (nesting == InScatterer)
                entry = rig.bank.scatterer({entry}, 0, 1, rig.event, item);
            for (int i = 0; i < (nesting == InPlaylist ? 1 : nesting == InTwoPlaylists ? 2 : 0); ++i)
                entry = rig.bank.multi({entry}, rig.event, 0, item);
            const uint32_t firstEntry =
                rig.bank.instrument(rig.bank.waveform(constant(0.1f, 24000)), rig.event, {.isEntry = true});
            rig.event.triggered = {{rig.bank.multi({firstEntry, entry}, rig.event, 0, {.loopCount = 1}), 0, 24100}};
            EventRuntime runtime;
            rig.load(runtime);
            EXPECT_EQ(levelsOfNewInstance(runtime, 60), isEndless ? std::vector{0.1f} : std::vector({0.1f, 0.2f}))
                << nesting << isEndless;
        }
}

// Each turn of the event's loop plays a new inner event, which is cut off before the loop in its playlist has begun.
TEST(Instruments, ALoopOfACutInnerEventLeavesNoChannel)
{
    constexpr uint32_t kCutAtStop = 1, kReplacesOldest = 2, kStreaming = 2;
    Rig rig;
    rig.event.schedulingMode = kStreaming;
    EventItem inner{.number = 200, .schedulingMode = kStreaming};
    const uint32_t loop = rig.bank.instrument(rig.bank.waveform(constant(0.1f, 4800), kStreaming), inner,
                                              {.loopCount = -1, .isEntry = true});
    inner.triggered = {{rig.bank.multi({loop}, inner), 15917, 28753}};
    rig.bank.add(inner);
    const uint32_t nested =
        rig.bank.nested(200, rig.event, {.flags = kCutAtStop, .maxPolyphony = 1, .stealingMode = kReplacesOldest});
    rig.event.triggered = {{nested, 7822, 9907}};
    rig.event.markers = {{900, 0, "Begin"}};
    rig.event.transitions = {{.number = 901,
                              .destination = 900,
                              .start = 8147,
                              .end = 8147,
                              .timeline = {.length = 8419, .leadIn = 3909, .leadOut = 7242}}};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    for (int i = 0; i < 130; ++i)
    {
        runtime.renderBlocks(1);
        simulateHang(runtime, 2);
    }
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
    runtime.renderBlocks(100);
    EXPECT_EQ(runtime.renderBlocks(10).left(), silence(10 * 512));
}

// The host's callback that reports the start of the sound returns only after the mixer has run for 20 blocks. The sound
// must still play in full.
TEST(Instruments, ASoundPlaysInFullWhenItsCallbackBlocks)
{
    Rig rig;
    constexpr int kSoundFrames = 9600;
    rig.event.triggered = {
        {rig.bank.instrument(rig.bank.waveform(constant(0.1f, kSoundFrames)), rig.event), 9600, 480}};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    static EventRuntime *hangingRuntime;
    hangingRuntime = &runtime;
    const auto hang = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
    {
        simulateHang(*hangingRuntime, 20);
        return ZIRK_OK;
    };
    EXPECT_EQ(instance->setCallback(hang, ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(60).left();
    EXPECT_EQ(std::count(out.begin(), out.end(), 0.0f), ptrdiff_t(out.size()) - kSoundFrames);
}

// If the missed sounds were played later, they would all begin together, and be louder after a longer hang.
TEST(Instruments, AScattererSkipsTheSoundsMissedDuringAHang)
{
    Rig rig;
    rig.event.triggered = {
        {rig.bank.scatterer({rig.addBlip(0.01f)}, 0.1f, 33, rig.event), 0, 480000}}; // 33: without end
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    for (const int hangBlocks : {0, 100, 300})
    {
        simulateHang(runtime, hangBlocks);
        // At most one late sound plays together with the next one.
        EXPECT_LT(peakBeforeMixer(runtime.renderBlocks(30).left()), 0.021f) << hangBlocks;
    }
}

// The start of an event with streams is planned far ahead, so one pass finds many entries of a scatterer that should
// begin. Of these, only the latest ones begin if not all of them may play at the same time.
TEST(Instruments, AScattererInAnEventWithStreamsStartsItsLatestEntries)
{
    constexpr uint32_t kStreaming = 2; // a scheduling mode
    constexpr int kInterval = 480;
    std::vector<int> firstStarts;
    for (const int maxPolyphony : {INT_MAX, 1})
    {
        Rig rig;
        rig.event.schedulingMode = kStreaming;
        const ScattererItem settings{.minimumInterval = 0.01f, .maximumInterval = 0.01f, .maxPolyphony = maxPolyphony};
        rig.event.triggered = {{rig.bank.scatterer({rig.addBlip(0.01f)}, settings, rig.event), 0, 480000}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        firstStarts.push_back(soundStarts(runtime.renderBlocks(60).left()).at(0));
    }
    EXPECT_GT(firstStarts[1], firstStarts[0] + 10 * kInterval);
}

TEST(Instruments, AnEventPlaysWithinAnotherEvent)
{
    Rig rig;
    EventItem inner{.number = 200, .trackVolume = -6.0206f, .flags = 0};
    inner.triggered = {{rig.bank.instrument(rig.bank.waveform(constant(0.4f, 2400)), inner), 4800, 480}};
    rig.bank.add(inner);
    rig.event.triggered = {{rig.bank.nested(200, rig.event), 4800, 9600}};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(40).left();
    EXPECT_EQ(levelsIn(out), (std::vector{0.2f}));
    EXPECT_EQ(out[9599], 0);
    EXPECT_NE(out[9600], 0);
}

// The inner event is a siren. Its first sound plays until the siren is stopped, and then its second sound, the ending,
// begins. The runtime schedules the stop ahead of time, but the stop must be heard exactly at the end of the siren's
// clip.
TEST(Instruments, AnInnerEventPlaysItsEndingAtTheEndOfItsClip)
{
    // An event flag, the conditions of two instruments, and a scheduling mode.
    constexpr uint32_t kStopsByConditions = 16, kWhileStopping = 3, kUnlessStopping = 0x103, kSampleAccurate = 1;
    const auto makeCondition = [](uint32_t condition) { return bytes(uint32_t(sizeof condition), condition); };
    for (const int length : {600, 24000})
        for (const char *kind : {"triggered", "time-locked", "playlist"})
        {
            EventBank bank;
            EventItem siren{.number = 200, .flags = 1 | kStopsByConditions, .schedulingMode = kSampleAccurate};
            EventItem outer{.number = 100, .schedulingMode = kSampleAccurate};
            const uint32_t sirenWaveform = bank.waveform(constant(0.1f, 4800)),
                           endingWaveform = bank.waveform(constant(0.2f, 9600));
            siren.instruments = {
                bank.instrument(sirenWaveform, siren,
                                {.loopCount = -1, .flags = 1, .conditions = makeCondition(kUnlessStopping)}),
                bank.instrument(endingWaveform, siren, {.conditions = makeCondition(kWhileStopping)})};
            bank.add(siren);
            const uint32_t eventInstrument = bank.nested(200, outer);
            const uint32_t playlist = bank.multi({bank.nested(200, outer, {.isEntry = true})}, outer);
            std::vector<TriggerItem> &clips = kind == std::string("time-locked") ? outer.timeLocked : outer.triggered;
            clips = {{kind == std::string("playlist") ? playlist : eventInstrument, 0, uint32_t(length)}};
            bank.add(outer);
            EventRuntime runtime;
            runtime.load(bank);
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            const Samples out = runtime.renderBlocks(80).left();
            const int start = soundStarts(out).at(0);
            EXPECT_NEAR(out[start + length - 100], 0.1f * kSpeakerGain, 1e-4f) << length << kind;
            EXPECT_NEAR(out[start + length + 100], 0.2f * kSpeakerGain, 1e-4f) << length << kind;
            EXPECT_NEAR(out[start + length + 9400], 0.2f * kSpeakerGain, 1e-4f) << length << kind;
            EXPECT_EQ(out[start + length + 9600], 0) << length << kind;
        }
}

// The inner event takes the value of a parameter from the outer event, unless the instrument that plays the inner event
// has a curve for that parameter.
TEST(Instruments, AnInnerEventFollowsTheParametersOfTheOuterOne)
{
    EventBank bank;
    EventItem inner{.number = 200}, outer{.number = 100};
    const uint32_t volumeCurve = bank.curve(inner.masterTrack(), 0, {{0, -20}, {1, 0}});
    inner.trackProperties = {{.index = 0, .curves = {volumeCurve}}};
    inner.parameters = {bank.parameter({.name = "Speed"}, {volumeCurve})};
    inner.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 4800)), inner, {.loopCount = -1}), 0, 480000}};
    bank.add(inner);
    const uint32_t speedParameter = bank.parameterOf(inner.parameters[0]);
    outer.parameters = {bank.use(speedParameter, {}, {})};
    outer.triggered = {{bank.nested(inner.number, outer, {}, 100, {{speedParameter, 0.25f}}), 0, 480000}};
    bank.add(outer);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(outer.number);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    for (const float value : {0.0f, 0.5f, 1.0f})
    {
        EXPECT_EQ(instance->setParameterByName("Speed", value), ZIRK_OK);
        const float heard = runtime.renderBlocks(10).left().back() / (0.5f * kSpeakerGain);
        EXPECT_NEAR(20 * std::log10(heard), 20 * value - 20, 0.01f);
    }
}

// The host pauses the outer event right after its start. The inner event plays streamed music. During the pause, the
// host changes the volume with a parameter. So the music must begin at the new volume.
TEST(Instruments, AnInnerEventStartsWithParametersSetDuringAPause)
{
    constexpr uint32_t kStreamed = 2;
    EventBank bank;
    EventItem inner{.number = 200}, outer{.number = 100};
    const uint32_t instrument = bank.next(), volumeCurve = bank.curve(instrument, 0, {{0, 0}, {1, -20}});
    inner.parameters = {bank.parameter({.name = "Mood"}, {volumeCurve})};
    inner.triggered = {
        {bank.instrument(
             bank.waveform(constant(0.5f, 4800), kStreamed), inner,
             {.loopCount = -1, .properties = {{.index = 0, .curves = {volumeCurve}}}, .number = instrument}),
         0, 480000}};
    bank.add(inner);
    const uint32_t moodParameter = bank.parameterOf(inner.parameters[0]);
    outer.parameters = {bank.use(moodParameter, {}, {})};
    outer.triggered = {{bank.nested(inner.number, outer, {}, 100, {{moodParameter, 0.0f}}), 0, 480000}};
    bank.add(outer);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(outer.number);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
    runtime.renderBlocks(5);
    EXPECT_EQ(instance->setParameterByName("Mood", 1), ZIRK_OK);
    runtime.renderBlocks(5);
    EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
    EXPECT_NEAR(peak(runtime.renderBlocks(40).left()), 0.05f * kSpeakerGain, 1e-4f);
}

// The release can belong to the outer event itself, or to the instrument or playlist that plays the inner event. One
// sound of the inner event has a shorter release of its own.
TEST(Instruments, AnInnerEventFadesOutWithTheReleaseOfTheOuterEvent)
{
    for (const std::string releaseOwner : {"event", "instrument", "playlist"})
    {
        EventBank bank;
        EventItem inner{.number = 200}, outer{.number = 100};
        const auto makeRelease = [&](uint32_t owner, float milliseconds) -> std::vector<PropertyItem>
        { return {{.index = 0, .modulators = {bank.envelope(owner, 0, 0, 0, 0, 0, 0, 0, milliseconds, -20)}}}; };
        const uint32_t chime = bank.next(), instrument = bank.next();
        inner.instruments = {bank.instrument(bank.waveform(constant(0.25f, 4800)), inner, {.loopCount = -1}),
                             bank.instrument(bank.waveform(constant(0.5f, 48000)), inner,
                                             {.properties = makeRelease(chime, 50), .number = chime})};
        bank.add(inner);
        InstrumentItem item{.number = instrument};
        (releaseOwner == "event" ? outer.trackProperties : item.properties) =
            makeRelease(releaseOwner == "event" ? outer.masterTrack() : instrument, 200);
        outer.instruments = {releaseOwner == "playlist"
                                 ? bank.multi({bank.nested(200, outer, {.isEntry = true})}, outer, 0, item)
                                 : bank.nested(200, outer, item)};
        outer.sustainPoints = {4800};
        bank.add(outer);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(20);
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        const Samples out = runtime.renderBlocks(40).left();
        // After half of the release of 200 ms, the level has fallen by 10 dB.
        EXPECT_NEAR(out[9600 / 2], 0.25f * kSpeakerGain * std::pow(10.0f, -0.5f), 0.01f) << releaseOwner;
        EXPECT_EQ(out[9600 + 2000], 0) << releaseOwner;
        EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED) << releaseOwner;
    }
}

// A stop ends the sounds of the inner event, but the echo effect of the inner event has a tail. The tail must be as
// loud as when the inner event plays alone.
TEST(Instruments, TheEchoOfAnInnerEventPlaysItsTailAfterAStop)
{
    constexpr uint32_t kEchoEffect = 6;
    EventBank bank;
    EventItem inner{.number = 100}, outer{.number = 200};
    inner.effects = {bank.effect(kEchoEffect, {})};
    inner.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 48000)), inner), 0, 48000}};
    outer.triggered = {{bank.nested(100, outer), 0, 480000}};
    bank.add(inner);
    bank.add(outer);
    const auto measureTail = [&](uint32_t eventNumber)
    {
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(eventNumber);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(50);
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        runtime.renderBlocks(10);
        const float level = peakBeforeMixer(runtime.renderBlocks(40).left());
        runtime.renderBlocks(3000);
        EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED);
        return level;
    };
    const float levelWithoutOuterEvent = measureTail(100);
    EXPECT_GT(levelWithoutOuterEvent, 0.1f);
    EXPECT_NEAR(measureTail(200), levelWithoutOuterEvent, 1e-3f);
}

TEST(Instruments, AProgrammerInstrumentPlaysTheHostsSoundAndReturnsIt)
{
    Rig rig;
    rig.event.triggered = {{rig.bank.programmer("line", rig.event), 0, 4800}};
    EventRuntime runtime;
    rig.load(runtime);
    static ZIRK::Sound *sound;
    static int providedSounds, returnedSounds;
    providedSounds = returnedSounds = 0;
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    sound = makeSound(engine, mono(constant(0.3f, 2400)), ZIRK_3D);
    ASSERT_TRUE(sound);
    ZIRK_MODE modeBefore = 0, mode = 0;
    EXPECT_EQ(sound->getMode(&modeBefore), ZIRK_OK);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    const auto provideSound = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *parameters)
    {
        auto &record = *static_cast<ZIRK_QUORIN_HOST_SOUND *>(parameters);
        EXPECT_STREQ(record.name, "line");
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND)
        {
            record.sound = sound;
            ++providedSounds;
        }
        else
            ++returnedSounds;
        return ZIRK_OK;
    };
    EXPECT_EQ(instance->setCallback(provideSound,
                                    ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND | ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND),
              ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(levelsIn(runtime.renderBlocks(40).left()), (std::vector{0.3f}));
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(sound->getMode(&mode), ZIRK_OK);
    EXPECT_EQ(mode & (ZIRK_LOOP_OFF | ZIRK_LOOP_NORMAL | ZIRK_2D | ZIRK_3D), ZIRK_LOOP_NORMAL | ZIRK_2D);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    runtime.renderBlocks(10);
    EXPECT_EQ(providedSounds, 2);
    EXPECT_EQ(returnedSounds, 2); // although the instance is not released yet
    EXPECT_EQ(sound->getMode(&mode), ZIRK_OK);
    EXPECT_EQ(mode, modeBefore);
    EXPECT_EQ(instance->release(), ZIRK_OK);
    runtime.renderBlocks(10);
    EXPECT_EQ(returnedSounds, 2);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST(Instruments, AnEntryWhoseStartOffsetExceedsItsLengthLeavesTheNextOneWhole)
{
    constexpr int kFrames = 4800;
    for (const bool isSilence : {false, true})
    {
        Rig rig;
        InstrumentItem skippedEntry{.isEntry = true};
        skippedEntry.startOffset = kFrames + 2400;
        const uint32_t waveform = rig.bank.waveform(constant(0.5f, kFrames));
        const uint32_t skipped = isSilence ? rig.bank.silence(kFrames / 48, rig.event, skippedEntry)
                                           : rig.bank.instrument(waveform, rig.event, skippedEntry);
        const uint32_t next = rig.bank.instrument(waveform, rig.event, {.isEntry = true});
        rig.event.triggered = {{rig.bank.multi({skipped, next}, rig.event, 0, {.loopCount = 1}), 0, 48000}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(20).left();
        EXPECT_EQ(std::count_if(out.begin(), out.end(), [](float sample) { return sample != 0; }), kFrames)
            << isSilence;
    }
}

// At pitch 0, neither the silence nor the host's sound would ever end.
TEST(Instruments, ThePitchParameterHasNoEffectOnSilencesAndHostSounds)
{
    constexpr int kPauseMs = 20, kFrames = 2400;
    Rig rig;
    const uint32_t speedLayout = rig.bank.parameter({.name = "Speed"});
    rig.event.parameters = {speedLayout};
    const InstrumentItem entry{.isEntry = true, .pitchParameter = rig.bank.parameterOf(speedLayout)};
    const std::vector<uint32_t> entries = {rig.bank.silence(kPauseMs, rig.event, entry),
                                           rig.bank.programmer("line", rig.event, entry)};
    rig.event.triggered = {{rig.bank.multi(entries, rig.event, 0, {.loopCount = 1}), 0, 48000}};
    EventRuntime runtime;
    rig.load(runtime);
    static ZIRK::Sound *sound;
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    sound = makeSound(engine, mono(constant(0.3f, kFrames)), ZIRK_DEFAULT);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    const auto provideSound = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *parameters)
    {
        static_cast<ZIRK_QUORIN_HOST_SOUND *>(parameters)->sound = sound;
        return ZIRK_OK;
    };
    EXPECT_EQ(instance->setCallback(provideSound, ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(20).left();
    const auto isHeard = [](float sample) { return sample > 0.1f; };
    EXPECT_NEAR(std::find_if(out.begin(), out.end(), isHeard) - out.begin(), kPauseMs * 48, 1);
    EXPECT_NEAR(std::count_if(out.begin(), out.end(), isHeard), kFrames, 1);
}

// An offline output does not play in real time. So it must wait until the host's sound has arrived from the server.
TEST(Instruments, AnOfflineOutputWaitsForAHostSoundFromTheNetwork)
{
    static std::string url;
    const HttpServer server(serveSoundLate);
    url = server.url("/line.wav");
    Rig rig;
    rig.event.triggered = {{rig.bank.programmer("line", rig.event), 0, 24000}};
    rig.bank.add(rig.event);
    const std::string file = rig.bank.bytes();

    ZIRK::Quorin::System *runtime = nullptr;
    ASSERT_EQ(ZIRK::Quorin::System::create(&runtime), ZIRK_OK);
    static ZIRK::System *engine;
    ASSERT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    ASSERT_EQ(engine->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    ASSERT_EQ(runtime->initialize(32, ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK::Quorin::Bank *bank = nullptr;
    ASSERT_EQ(runtime->loadBankMemory(file.data(), int(file.size()), ZIRK_QUORIN_LOAD_MEMORY,
                                      ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank),
              ZIRK_OK);
    const ZIRK_GUID id = guid(100);
    ZIRK::Quorin::EventDescription *event = nullptr;
    ASSERT_EQ(runtime->getEventByID(&id, &event), ZIRK_OK);
    ZIRK::Quorin::EventInstance *instance = nullptr;
    ASSERT_EQ(event->createInstance(&instance), ZIRK_OK);

    static int startedSounds;
    startedSounds = 0;
    const auto handleSound = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *parameters)
    {
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED)
            return ++startedSounds, ZIRK_OK;
        auto &record = *static_cast<ZIRK_QUORIN_HOST_SOUND *>(parameters);
        auto *sound = static_cast<ZIRK::Sound *>(record.sound);
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND)
            return sound->release();
        const ZIRK_RESULT result = engine->createSound(url.c_str(), ZIRK_NONBLOCKING, nullptr, &sound);
        record.sound = sound;
        return result;
    };
    EXPECT_EQ(instance->setCallback(handleSound, ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND |
                                                     ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND |
                                                     ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED),
              ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(runtime->update(), ZIRK_OK);
    EXPECT_EQ(startedSounds, 1);
    EXPECT_EQ(runtime->release(), ZIRK_OK);
}

// The event is stopped while the host's sound is still opening. The runtime returns the sound as soon as it has opened.
// Until then, none of the runtime's own calls may report an error.
TEST(Instruments, AHostSoundThatIsStillOpeningIsReturnedWithoutErrors)
{
    static std::string url;
    const HttpServer server(serveSoundLate);
    url = server.url("/line.wav");
    Rig rig;
    rig.event.triggered = {{rig.bank.programmer("line", rig.event), 0, 24000}};
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, {.isRealTime = true});
    rig.load(runtime);
    static ZIRK::System *engine;
    ASSERT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    static int returnedSounds, errorCount;
    returnedSounds = errorCount = 0;
    const auto countError = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    { return ++errorCount, ZIRK_OK; };
    ASSERT_EQ(engine->setCallback(countError, ZIRK_SYSTEM_CALLBACK_ERROR), ZIRK_OK);
    const auto provideSound = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *parameters)
    {
        auto &record = *static_cast<ZIRK_QUORIN_HOST_SOUND *>(parameters);
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND)
            return engine->createSound(url.c_str(), ZIRK_NONBLOCKING, nullptr, &record.sound);
        ++returnedSounds;
        return record.sound->release();
    };
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setCallback(provideSound,
                                    ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND | ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND),
              ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(returnedSounds, 0);
    EXPECT_TRUE(waitUntil([&] { return runtime.renderBlocks(1), returnedSounds == 1; }));
    EXPECT_EQ(errorCount, 0);
    EXPECT_EQ(engine->setCallback(nullptr, 0), ZIRK_OK);
}

TEST(Instruments, AnEffectInstrumentPlaysTheToneOfItsOscillator)
{
    constexpr uint32_t kOscillatorEffect = 2;
    constexpr double kHertz = 375, kTwoPi = 6.283185307179586;
    Rig rig;
    const uint32_t oscillator = rig.bank.effect(kOscillatorEffect, {bytes(1u, 0), bytes(0u, float(kHertz))}); // a sine
    rig.event.triggered = {{rig.bank.effectInstrument(oscillator, rig.event, {.volume = -6.0206f}), 700, 48000}};
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(40).left();
    for (int i = 0; i < int(out.size()); ++i)
    {
        const double expected = i < 700 ? 0 : 0.5 * kSpeakerGain * std::sin(kTwoPi * kHertz / 48000 * (i - 700));
        ASSERT_NEAR(out[i], expected, 1e-3) << i;
    }
}

// An envelope controls the frequency of an oscillator. The envelope starts with the sound, not with the event, and its
// release begins at the end of the sound's clip.
TEST(Instruments, AnEnvelopeOnAnEffectParameterStartsWithItsSound)
{
    constexpr uint32_t kOscillatorEffect = 2, kFrequencyProperty = 1001, kEffectNumber = 5000;
    constexpr int kStart = 24000, kLength = 24000;
    Rig rig;
    const uint32_t envelope = rig.bank.envelope(kEffectNumber, kFrequencyProperty, 0, 2000, 2000, 400, 0, 0, 500, 0);
    rig.bank.effect(kOscillatorEffect, {bytes(1u, 0), bytes(0u, 400.0f)},
                    {.properties = {{.index = kFrequencyProperty, .modulators = {envelope}}}, .number = kEffectNumber});
    rig.event.triggered = {{rig.bank.effectInstrument(kEffectNumber, rig.event), kStart, kLength},
                           {rig.bank.silence(4000, rig.event), 0, 192000}};
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(170).left();
    const auto measureHertz = [&](int from, int to)
    { return periods(Samples(out.begin() + from, out.begin() + to)) * 48000.0 / (to - from); };
    EXPECT_NEAR(measureHertz(kStart, kStart + 2400), 525, 100); // rises from 400 to 650 Hz
    EXPECT_NEAR(measureHertz(kStart + 21600, kStart + kLength), 2400, 60);
    // About half of the release has passed.
    EXPECT_NEAR(measureHertz(kStart + kLength + 9600, kStart + kLength + 14400), 1400, 200);
    EXPECT_EQ(peak(Samples(out.begin() + kStart + kLength + 26000, out.end())), 0);
}

// A plugin that declares a finite length plays to its end. Here the plugin lasts one second, but its clip only 0.2
// seconds.
TEST(Instruments, APluginOfFiniteLengthPlaysToItsEnd)
{
    static constexpr int kPluginFrames = 48000;
    static ZIRK_DSP_PARAMETER_DESC parameter = {.type = ZIRK_DSP_PARAMETER_TYPE_DATA, .name = "finite"};
    parameter.datadesc.datatype = ZIRK_DSP_PARAMETER_DATA_TYPE_FINITE_LENGTH;
    static ZIRK_DSP_PARAMETER_DESC *parameters[] = {&parameter};
    static int playedFrames;
    playedFrames = 0;
    ZIRK_DSP_DESCRIPTION description = {.sdkversion = ZIRK_DSP_SDK_VERSION, .name = "Shot", .numoutputbuffers = 1};
    description.numparameters = 1;
    description.paramdesc = parameters;
    description.process = [](ZIRK_DSP_STATE *, unsigned int frames, const ZIRK_DSP_BUFFER_ARRAY *,
                             ZIRK_DSP_BUFFER_ARRAY *out, bool, ZIRK_DSP_PROCESS_OPERATION operation)
    {
        out->buffernumchannels[0] = 1;
        if (operation == ZIRK_DSP_PROCESS_QUERY)
            return playedFrames < kPluginFrames ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
        for (unsigned int i = 0; i < frames; ++i)
            out->buffers[0][i] = playedFrames++ < kPluginFrames ? 0.5f : 0;
        return ZIRK_OK;
    };
    description.setparameterdata = [](ZIRK_DSP_STATE *, int, void *, unsigned int) { return ZIRK_OK; };
    description.getparameterdata = [](ZIRK_DSP_STATE *, int, void **data, unsigned int *length, char *)
    {
        static ZIRK_DSP_PARAMETER_FINITE_LENGTH isFinite = {1};
        *data = &isFinite;
        *length = sizeof isFinite;
        return ZIRK_OK;
    };
    Rig rig;
    rig.event.triggered = {
        {rig.bank.effectInstrument(rig.bank.plugin("Shot", {bytes(3u, uint16_t(0))}), rig.event), 0, 9600}};
    EventRuntime runtime;
    EXPECT_EQ(runtime->registerPlugin(&description), ZIRK_OK);
    runtime.renderBlocks(1);
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(110).left();
    EXPECT_EQ(std::count_if(out.begin(), out.end(), [](float sample) { return sample != 0; }), kPluginFrames);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_STOPPED);
}

TEST(Instruments, ACommandStopsAnotherEvent)
{
    Rig rig;
    EventItem loop{.number = 200};
    loop.triggered = {{rig.bank.instrument(rig.bank.waveform(constant(0.2f, 4800)), loop, {.loopCount = -1}), 0, 480}};
    rig.bank.add(loop);
    const uint32_t kStopImmediately = 1; // a command
    rig.event.triggered = {{rig.bank.command(kStopImmediately, 200, 0, rig.event), 4800, 480}};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *looping = runtime.create(200);
    EXPECT_EQ(looping->start(), ZIRK_OK);
    EXPECT_EQ(levelsIn(runtime.renderBlocks(50).left()), (std::vector{0.2f}));
    levelsOfNewInstance(runtime, 30);
    EXPECT_EQ(peak(runtime.renderBlocks(10).left()), 0);
}

// A command in a playlist or an inner event is scheduled ahead of time. Nevertheless, the command must run at the same
// time as a command on a track.
TEST(Instruments, ACommandInAPlaylistOrInnerEventRunsOnTime)
{
    constexpr uint32_t kStartEvent = 4; // a command
    // Plays an event with a command that starts another event, the hit. `where` says what contains the command. Returns
    // the frames in which a hit begins.
    const auto findHits = [](const char *where)
    {
        Rig rig;
        EventItem hit{.number = 200}, inner{.number = 300};
        hit.triggered = {{rig.bank.instrument(rig.bank.waveform(constant(0.5f, 480)), hit), 0, 480}};
        rig.bank.add(hit);
        inner.triggered = {{rig.bank.command(kStartEvent, 200, 0, inner), 0, 480}};
        rig.bank.add(inner);
        const uint32_t entry = rig.bank.command(kStartEvent, 200, 0, rig.event, {.isEntry = true});
        rig.event.triggered = {{where == std::string("playlist") ? rig.bank.multi({entry}, rig.event)
                                : where == std::string("inner event")
                                    ? rig.bank.nested(300, rig.event)
                                    : rig.bank.command(kStartEvent, 200, 0, rig.event),
                                24000, 480}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        return soundStarts(runtime.renderBlocks(80).left());
    };
    const std::vector<int> hitsOfTrack = findHits("track");
    ASSERT_EQ(hitsOfTrack.size(), 1u);
    EXPECT_GE(hitsOfTrack[0], 24000);
    for (const char *where : {"playlist", "inner event"})
        EXPECT_EQ(findHits(where), hitsOfTrack) << where;
}

TEST(Instruments, AnInstanceLimitStopsTheOldestInstanceOrRefusesTheNewOne)
{
    // Mode 2 stops the oldest instance, so the second instance is heard. Mode 0 refuses the second instance, so the
    // first one is heard.
    for (const auto &[stealingMode, expectedLevel] : {std::pair{2u, 0.2f}, {0u, 0.1f}})
    {
        Rig rig;
        rig.event.maxInstances = 1;
        rig.event.stealingMode = stealingMode;
        const uint32_t kSharedPosition = 3; // play mode: the second instance plays the second entry
        const uint32_t firstEntry =
            rig.bank.instrument(rig.bank.waveform(constant(0.1f, 48000)), rig.event, {.isEntry = true});
        const uint32_t secondEntry =
            rig.bank.instrument(rig.bank.waveform(constant(0.2f, 48000)), rig.event, {.isEntry = true});
        rig.event.triggered = {{rig.bank.multi({firstEntry, secondEntry}, rig.event, kSharedPosition), 0, 480}};
        EventRuntime runtime;
        rig.load(runtime);
        for (int i = 0; i < 2; ++i)
        {
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            runtime.renderBlocks(10);
        }
        EXPECT_NEAR(runtime.renderBlocks(1).left()[0], expectedLevel * kSpeakerGain, 1e-4f) << stealingMode;
    }
}

// An instrument plays one bar of music in a loop, and at most one instance of this instrument may play at a time. The
// next bar must follow without a gap.
TEST(Instruments, ALoopedInstrumentWithALimitOf1PlaysWithoutAGap)
{
    // What the instrument plays.
    enum Content
    {
        Inner, // an inner event
        Playlist,
        PlaylistOfInner,    // a playlist whose entry is an inner event
        LimitedInner,       // the limit is set in the inner event, not in the instrument
        LimitedInnerOfInner // like LimitedInner, but the inner event plays another inner event
    };
    constexpr uint32_t kInnerEvent = 200, kInnermostEvent = 300, kBarTicks = 12000;
    for (const Content content : {Inner, Playlist, PlaylistOfInner, LimitedInner, LimitedInnerOfInner})
    {
        Rig rig;
        EventItem inner{.number = kInnerEvent};
        const uint32_t barWaveform = rig.bank.waveform(constant(0.1f, int(kBarTicks)));
        EventItem innermost{.number = kInnermostEvent};
        innermost.triggered = {{rig.bank.instrument(barWaveform, innermost), 0, kBarTicks}};
        rig.bank.add(innermost);
        const bool isInnerEventLimited = content >= LimitedInner;
        if (isInnerEventLimited)
        {
            inner.maxInstances = 1;
            inner.stealingMode = 0;
        }
        inner.triggered = {{content == LimitedInnerOfInner ? rig.bank.nested(kInnermostEvent, inner)
                                                           : rig.bank.instrument(barWaveform, inner),
                            0, kBarTicks}};
        rig.bank.add(inner);
        const InstrumentItem entry{.isEntry = true}, limited{.maxPolyphony = 1};
        const uint32_t instrument =
            isInnerEventLimited ? rig.bank.nested(kInnerEvent, rig.event)
            : content == Inner  ? rig.bank.nested(kInnerEvent, rig.event, limited)
            : content == Playlist
                ? rig.bank.multi({rig.bank.instrument(barWaveform, rig.event, entry)}, rig.event, 0, limited)
                : rig.bank.multi({rig.bank.nested(kInnerEvent, rig.event, entry)}, rig.event, 0, limited);
        rig.event.triggered = {{instrument, 0, kBarTicks}};
        rig.event.markers = {{50, 0, "again"}};
        rig.event.transitions = {{51, 50, kBarTicks, kBarTicks}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        for (const float sample : runtime.renderBlocks(100).left())
            ASSERT_NEAR(sample, 0.1f * kSpeakerGain, 1e-4f) << content;
    }
}

TEST(Instruments, APlaylistPlaysItsEntriesWithoutGapOrOverlap)
{
    Rig rig;
    const uint32_t pause = rig.bank.silence(12.5f, rig.event, {.isEntry = true}); // 600 samples
    rig.event.triggered = {
        {rig.bank.multi({rig.addBlip(0.1f), pause, rig.addBlip(0.2f)}, rig.event, 0, {.loopCount = 3}), 100, 48000}};
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(30).left();
    // The frames at which the level changes, and the new levels.
    const std::pair<int, float> steps[] = {{100, 0.1f}, {2500, 0}, {3100, 0.2f}, {5500, 0.1f}, {7900, 0}};
    for (const auto &[frame, level] : steps)
    {
        EXPECT_NEAR(out[frame], level * kSpeakerGain, 1e-4f) << frame;
        EXPECT_GT(std::fabs(out[frame - 1] - out[frame]), 0.05f) << frame;
    }
}

TEST(Instruments, ASilenceKeepsItsEventPlayingForItsLength)
{
    for (const auto &[lengthMs, expectedBlocks] : {std::pair{200.0f, 200 * 48 / 512}, {-1.0f, 0}}) // -1: no length
    {
        Rig rig;
        rig.event.triggered = {{rig.bank.silence(lengthMs, rig.event), 0, 480}};
        EventRuntime runtime;
        rig.load(runtime);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        int blocks = 0;
        for (runtime.renderBlocks(1); stateOf(instance) != ZIRK_QUORIN_PLAYBACK_STOPPED && blocks < 100; ++blocks)
            runtime.renderBlocks(1);
        EXPECT_NEAR(blocks, expectedBlocks, 3) << lengthMs;
    }
}

TEST(Instruments, APlaylistPauseOfLength0IsNotHeard)
{
    Rig rig;
    const uint32_t shot = rig.bank.instrument(rig.bank.waveform(constant(0.1f, 240)), rig.event, {.isEntry = true});
    const uint32_t pause = rig.bank.silence(0, rig.event, {.isEntry = true});
    rig.event.triggered = {{rig.bank.multi({shot, pause}, rig.event, 0, {.loopCount = -1}), 0, 48000}};
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    for (const float sample : runtime.renderBlocks(60).left())
        ASSERT_NEAR(sample, 0.1f * kSpeakerGain, 1e-4f);
}

// The inner playlists have a pitch of their own, so each ends between two samples of the outer playlist. No sample may
// contain both the sound of an inner playlist and the sound after it.
TEST(Instruments, ANestedPlaylistWithAPitchDoesNotOverlapTheNextSound)
{
    Rig rig;
    std::vector<uint32_t> entries;
    const auto addSound = [&](int length)
    { return rig.bank.instrument(rig.bank.waveform(constant(0.25f, length)), rig.event, {.isEntry = true}); };
    for (int length = 1000; length < 2200; length += 77)
    {
        entries.push_back(rig.bank.multi({addSound(length)}, rig.event, 0, {.pitch = 5, .isEntry = true}));
        entries.push_back(addSound(length + 31));
    }
    rig.event.triggered = {{rig.bank.multi(entries, rig.event, 0, {.loopCount = int(entries.size()) - 1}), 0, 480000}};
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(80).left();
    EXPECT_NEAR(*std::max_element(out.begin(), out.end()), 0.25f * kSpeakerGain, 1e-3f);
}

// An entry seldom lasts a whole number of mixer frames. The rounding errors must not add up, and must not cause gaps.
TEST(Instruments, APlaylistDoesNotDriftAtAnySampleRate)
{
    constexpr int kBarFrames = 2411;
    for (const int rate : {44100, 22050, 48000})
        for (const float pauseMs : {0.0f, 3.33f})
        {
            SCOPED_TRACE(testing::Message() << rate << " Hz, pauses of " << pauseMs << " ms");
            Rig rig;
            Samples bar = constant(0.25f, kBarFrames);
            std::fill_n(bar.begin(), 40, 0.5f); // marks the start of each bar
            std::vector<uint32_t> entries = {
                rig.bank.instrument(rig.bank.waveform(mono(bar), 1, rate), rig.event, {.isEntry = true})};
            if (pauseMs > 0)
                entries.push_back(rig.bank.silence(pauseMs, rig.event, {.isEntry = true}));
            rig.event.triggered = {{rig.bank.multi(entries, rig.event, 0, {.loopCount = -1}), 0, 4800000}};
            EventRuntime runtime;
            rig.load(runtime);
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            const Samples out = runtime.renderBlocks(1600).left();
            const double repetitionFrames = kBarFrames * 48000.0 / rate + double(pauseMs) * 48;
            int bars = 1;
            for (int i = 1; i < int(out.size()); ++i)
                if (out[i] > 0.4f * kSpeakerGain && out[i - 1] <= 0.4f * kSpeakerGain)
                {
                    ASSERT_NEAR(i, bars * repetitionFrames, 1) << "bar " << bars;
                    ++bars;
                }
            EXPECT_GT(bars, 100);
            const float lowest = *std::min_element(out.begin(), out.end());
            EXPECT_NEAR(lowest, pauseMs > 0 ? 0 : 0.25f * kSpeakerGain, 1e-3f);
        }
}

// The inner playlist's clock runs slower than the event's clock, and is read in whole samples. These rounding errors
// must not add up, either.
TEST(Instruments, ASlowPlaylistInAPlaylistDoesNotDrift)
{
    constexpr int kBarFrames = 2411;
    Rig rig;
    Samples bar = constant(0.25f, kBarFrames);
    std::fill_n(bar.begin(), 40, 0.5f); // marks the start of each bar
    const uint32_t sound = rig.bank.instrument(rig.bank.waveform(bar), rig.event, {.isEntry = true}),
                   inner = rig.bank.multi({sound}, rig.event, 0, {.pitch = -6, .loopCount = 3, .isEntry = true});
    rig.event.triggered = {{rig.bank.multi({inner}, rig.event, 0, {.loopCount = -1}), 0, 4800000}};
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(800).left();
    int bars = 1;
    for (int i = 1; i < int(out.size()); ++i)
        if (out[i] > 0.4f * kSpeakerGain && out[i - 1] <= 0.4f * kSpeakerGain)
        {
            ASSERT_NEAR(i, bars * kBarFrames * std::sqrt(2), 3) << "bar " << bars;
            ++bars;
        }
    EXPECT_GT(bars, 100);
}

// The first entry plays at normal speed, halts for a while at pitch 0, and continues faster or slower. There must be
// neither a gap nor an overlap between the entries.
TEST(Instruments, PlaylistEntriesJoinOnTheExactSampleWhenTheirPitchChanges)
{
    constexpr int kEntryFrames = 24000, kFramesBeforeHalt = 20 * 512;
    for (const float newSpeed : {2.0f, 0.5f})
    {
        Rig rig;
        const uint32_t speedLayout = rig.bank.parameter({.name = "Speed", .maximum = 2});
        rig.event.parameters = {speedLayout};
        std::vector<uint32_t> entries;
        for (const float level : {0.1f, 0.3f})
            entries.push_back(
                rig.bank.instrument(rig.bank.waveform(constant(level, kEntryFrames)), rig.event,
                                    {.isEntry = true, .pitchParameter = rig.bank.parameterOf(speedLayout)}));
        rig.event.triggered = {{rig.bank.multi(entries, rig.event, 0, {.loopCount = 1}), 0, 480000}};
        EventRuntime runtime;
        rig.load(runtime);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->setParameterByName("Speed", 1), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(kFramesBeforeHalt / 512);
        EXPECT_EQ(instance->setParameterByName("Speed", 0), ZIRK_OK);
        runtime.renderBlocks(10);
        EXPECT_EQ(instance->setParameterByName("Speed", newSpeed), ZIRK_OK);
        const Samples out = runtime.renderBlocks(160).left();
        const int secondStart = int((kEntryFrames - kFramesBeforeHalt) / newSpeed),
                  end = secondStart + int(kEntryFrames / newSpeed);
        const std::pair<int, float> expected[] = {
            {secondStart - 2, 0.1f}, {secondStart + 2, 0.3f}, {end - 2, 0.3f}, {end + 2, 0}};
        for (const auto &[frame, level] : expected)
            EXPECT_NEAR(out[frame], level * kSpeakerGain, 1e-3f) << frame << " at " << newSpeed;
    }
}

// Where the playlist begins, the timeline raises the entry's pitch by an octave. So the entry lasts half as long.
TEST(Instruments, APlaylistEntryBeginsWithThePitchThatTheTimelineSetsThere)
{
    constexpr uint32_t kPitch = 1, kStart = 9600;
    Rig rig;
    const uint32_t entry = rig.bank.next();
    rig.event.curves = {rig.bank.curve(entry, kPitch, {{kStart, 0}, {kStart, 12}}, /*isTimeline*/ true)};
    rig.bank.instrument(
        rig.bank.waveform(constant(0.5f, 4800)), rig.event,
        {.isEntry = true, .properties = {{.index = kPitch, .curves = rig.event.curves}}, .number = entry});
    rig.event.triggered = {{rig.bank.multi({entry}, rig.event), kStart, 48000}};
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(40).left();
    EXPECT_NEAR(std::ranges::count_if(out, [](float sample) { return sample != 0; }), 2400, 2);
}

TEST(Instruments, APlaylistSkipsAnEntryThatCannotPlay)
{
    Rig rig;
    const uint32_t missing = rig.bank.instrument(rig.bank.looseWaveform("nowhere.wav"), rig.event, {.isEntry = true});
    rig.event.triggered = {
        {rig.bank.multi({missing, rig.addBlip(0.1f), rig.addBlip(0.2f)}, rig.event, 0, {.loopCount = 3}), 0, 48000}};
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(levelsOfNewInstance(runtime, 30), (std::vector{0.1f, 0.2f}));
}

TEST(Instruments, AnEndlessPlaylistResumesAfterAMemoryShortage)
{
    static std::atomic<bool> isMemoryFull;
    const auto allocate = [](unsigned size, ZIRK_MEMORY_TYPE, const char *)
    { return isMemoryFull ? nullptr : std::malloc(size); };
    const auto release = [](void *memory, ZIRK_MEMORY_TYPE, const char *) { std::free(memory); };
    ASSERT_EQ(ZIRK_Memory_Initialize(nullptr, 0, allocate, nullptr, release, ~0u), ZIRK_OK);
    for (const bool isScatterer : {false, true})
    {
        Rig rig;
        const uint32_t entry = rig.addBlip(0.1f);
        rig.event.triggered = {{isScatterer ? rig.bank.scatterer({entry}, 0.05f, 33, rig.event)
                                            : rig.bank.multi({entry}, rig.event, 0, {.loopCount = -1}),
                                0, 480000}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_GT(peak(runtime.renderBlocks(20).left()), 0) << isScatterer;
        isMemoryFull = true;
        for (int i = 0; i < 20; ++i)
            runtime->update();
        isMemoryFull = false;
        runtime.renderBlocks(20);
        EXPECT_GT(peak(runtime.renderBlocks(20).left()), 0) << isScatterer;
    }
    EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, ~0u), ZIRK_OK);
}

// The sound designer has chosen that the host must load the samples of this event. But the host starts the event
// without its samples.
TEST(Instruments, MissingSampleDataIsLoggedOnce)
{
    constexpr uint32_t kHostMayStart = 1, kHostLoadsSamples = 4;
    for (const uint32_t loadingMode : {1u, 2u}) // 1: in memory, 2: a stream
    {
        Rig rig;
        rig.event.flags = kHostMayStart | kHostLoadsSamples;
        rig.event.triggered = {
            {rig.bank.instrument(rig.bank.waveform(constant(0.5f, 9600), loadingMode), rig.event), 0, 9600}};
        EventRuntime runtime;
        rig.load(runtime);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->setCallback([](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *, void *)
                                        { return ZIRK_ERR_FILE_MISSING; },
                                        ZIRK_QUORIN_EVENT_CALLBACK_STARTED),
                  ZIRK_OK);
        LogCapture log;
        EXPECT_EQ(instance->start(), ZIRK_OK);
        EXPECT_EQ(peak(runtime.renderBlocks(10).left()), 0);
        const std::string text = log.text(), message = "No samples loaded for event {";
        ASSERT_NE(text.find(message), std::string::npos) << text;
        EXPECT_EQ(text.find(message, text.find(message) + 1), std::string::npos) << text;
        // The error that the callback has returned must be in the log, too.
        EXPECT_TRUE(log.contains(ZIRK_ResultMessage(ZIRK_ERR_FILE_MISSING))) << text;
        EXPECT_EQ(runtime.event(100)->loadSampleData(), ZIRK_OK);
        EXPECT_EQ(runtime->flushSampleLoading(), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        EXPECT_TRUE(waitUntil([&] { return peak(runtime.renderBlocks(1).left()) > 0.3f; }));
    }
}

// If no entry of an endless playlist can play, the playlist must end, and not try its entries again and again.
TEST(Instruments, APlaylistEndsWhenNothingInItCanPlay)
{
    Rig rig;
    const uint32_t missing = rig.bank.instrument(rig.bank.looseWaveform("nowhere.wav"), rig.event, {.isEntry = true});
    rig.event.triggered = {{rig.bank.multi({missing, missing}, rig.event, 0, {.loopCount = -1}), 0, 480000}};
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    LogCapture log;
    runtime.renderBlocks(10);
    EXPECT_TRUE(log.contains("will now stop"));
    log.clear();
    runtime.renderBlocks(10);
    EXPECT_FALSE(log.contains("will now stop")) << log.text();
}

// The value of each sample is its position in the sound.
TEST(Instruments, APlaylistResumesAtItsPositionAfterASustainPoint)
{
    Rig rig;
    Samples ramp(48000);
    for (size_t i = 0; i < ramp.size(); ++i)
        ramp[i] = float(i) / 48000;
    const uint32_t entry = rig.bank.instrument(rig.bank.waveform(ramp), rig.event, {.isEntry = true});
    rig.event.timeLocked = {
        {rig.bank.multi({entry}, rig.event, 0, {.startOffset = 1200, .startOffsetPercent = 10}), 0, 48000}};
    rig.event.sustainPoints = {4800, 9600, 14400};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    for (const int sustainPoint : {0, 4800, 9600}) // at which the timeline has just waited; 0: it has just started
    {
        const Samples out = runtime.renderBlocks(20).left();
        const auto firstSound = std::find_if(out.begin(), out.end(), [](float sample) { return sample != 0; });
        ASSERT_GT(out.end() - firstSound, 4800);
        // The playlist skips the beginning of the sound: 1200 frames, and 10 % of the sound's length (4800 frames).
        EXPECT_NEAR(firstSound[1000] / kSpeakerGain * 48000, 1200 + 4800 + sustainPoint + 1000, 2);
        EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    }
}

// After the key-off, the inner playlist plays the rest of its entries. The result must not depend on where the sustain
// point lies in an entry, or on the time between the sustain point and the next update pass.
TEST(Instruments, ANestedPlaylistResumesAtItsPositionAfterASustainPoint)
{
    for (const uint32_t speed : {1u, 2u}) // speed of the playlist's track
        for (uint32_t sustainPoint = 6000; sustainPoint < 12000; sustainPoint += 350)
        {
            Rig rig;
            const uint32_t track = rig.bank.track(rig.event, {.pitch = speed == 2 ? 12.0f : 0.0f});
            const uint32_t innerPlaylist =
                rig.bank.multi({rig.addBlip(0.1f), rig.addBlip(0.2f)}, rig.event, 0, {.loopCount = 1, .isEntry = true});
            const uint32_t outerPlaylist =
                rig.bank.multi({innerPlaylist, rig.addBlip(0.3f)}, rig.event, 0, {.loopCount = 7, .track = track});
            rig.event.timeLocked = {{outerPlaylist, 0, 48000}};
            rig.event.sustainPoints = {sustainPoint};
            EventRuntime runtime;
            rig.load(runtime);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            runtime.renderBlocks(40);
            EXPECT_EQ(instance->keyOff(), ZIRK_OK);
            const Samples out = runtime.renderBlocks(80).left();
            const auto firstSound = std::find_if(out.begin(), out.end(), [](float sample) { return sample != 0; });
            for (uint32_t i = 0; i <= 12; ++i)
            {
                // All entries last 2400 frames at normal speed. Entries before the sustain point are not heard again.
                const float level = i < 12 ? 0.1f * float(1 + i % 3) : 0;
                const uint32_t middle = (i * 2400 + 1200) / speed;
                const float heard =
                    middle > sustainPoint + 100 ? firstSound[middle - sustainPoint] / kSpeakerGain : level;
                EXPECT_NEAR(heard, level, 1e-3f) << "entry " << i << ", halt " << sustainPoint << ", speed " << speed;
            }
        }
}

// The left channel plays the playlist. The right channel plays the same music as a single long sound, on a clip of its
// own. The sustain point lies exactly where one entry ends and the next one begins.
TEST(Instruments, APlaylistStaysInSyncWithAnotherSoundWhenASustainPointLiesBetweenItsEntries)
{
    constexpr int kEntryFrames = 4800;
    Rig rig;
    std::vector<uint32_t> entries;
    Samples wholeSong;
    for (const float level : {0.1f, 0.2f, 0.3f, 0.4f})
    {
        const Samples entry = constant(level, kEntryFrames);
        wholeSong.insert(wholeSong.end(), entry.begin(), entry.end());
        entries.push_back(
            rig.bank.instrument(rig.bank.waveform(stereo(entry, silence(kEntryFrames))), rig.event, {.isEntry = true}));
    }
    const uint32_t longWaveform = rig.bank.waveform(stereo(silence(4 * kEntryFrames), wholeSong));
    rig.event.timeLocked = {{rig.bank.multi(entries, rig.event, 0, {.loopCount = -1}), 0, 4 * kEntryFrames},
                            {rig.bank.instrument(longWaveform, rig.event), 0, 4 * kEntryFrames}};
    rig.event.sustainPoints = {kEntryFrames};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(30);
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    runtime.renderBlocks(4); // the long sound fades in
    const Signal out = runtime.renderBlocks(26);
    EXPECT_GT(peak(out.left()), 0.3f);
    EXPECT_LT(difference(out.left(), out.right()), 1e-4f);
}

TEST(Instruments, AFinishedPlaylistIsNotHeardAgainAfterASustainPoint)
{
    Rig rig;
    const InstrumentItem entry{.isEntry = true};
    const uint32_t firstEntry = rig.bank.instrument(rig.bank.waveform(constant(0.1f, 2400)), rig.event, entry),
                   secondEntry = rig.bank.instrument(rig.bank.waveform(constant(0.1f, 48000)), rig.event, entry);
    rig.event.timeLocked = {{rig.bank.multi({firstEntry, secondEntry}, rig.event), 0, 48000}};
    rig.event.sustainPoints = {9600};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(30);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_SUSTAINING);
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    EXPECT_EQ(runtime.renderBlocks(60).left(), silence(60 * 512));
}

TEST(Instruments, AFinishedSoundIsHeardAgainWhenTheTimelineLoopsBack)
{
    constexpr int kSoundFrames = 4800, kLoopStart = 1200, kSustainPoint = 24000;
    Rig rig;
    const uint32_t sound = rig.bank.instrument(rig.bank.waveform(constant(0.1f, kSoundFrames)), rig.event),
                   loopMarker = rig.bank.next();
    rig.event.timeLocked = {{sound, 0, 48000}};
    rig.event.sustainPoints = {kSustainPoint};
    rig.event.markers = {{loopMarker, kLoopStart, "loop"}};
    rig.event.transitions = {{rig.bank.next(), loopMarker, kSustainPoint, kSustainPoint}};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    for (int repetition = 0; repetition < 3; ++repetition)
    {
        runtime.renderBlocks(60);
        EXPECT_EQ(instance->keyOff(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(30).left();
        EXPECT_NEAR(out.size() - size_t(std::count(out.begin(), out.end(), 0.0f)), kSoundFrames - kLoopStart, 2)
            << repetition;
    }
}

// After the key-off, the runtime schedules the second repetition of the outer playlist together with the rest of the
// first one. The second repetition must begin with the first entry of the inner playlist.
TEST(Instruments, TheRepetitionAfterASustainPointStartsWithTheFirstPlaylistEntry)
{
    Rig rig;
    rig.event.schedulingMode = 1; // sounds start on the exact sample
    const std::vector<uint32_t> entries = {rig.addBlip(0.1f), rig.addBlip(0.2f)};
    const uint32_t innerPlaylist = rig.bank.multi(entries, rig.event, 0, {.loopCount = 1, .isEntry = true});
    rig.event.timeLocked = {{rig.bank.multi({innerPlaylist}, rig.event, 0, {.loopCount = -1}), 0, 12200}};
    rig.event.sustainPoints = {8000}; // in the second entry
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(40);
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(40).left();
    const auto firstSound = std::find_if(out.begin(), out.end(), [](float sample) { return sample != 0; });
    EXPECT_NEAR(firstSound[800], 0.2f * kSpeakerGain, 1e-4f);
    EXPECT_NEAR(firstSound[1600 + 1200], 0.1f * kSpeakerGain, 1e-4f);
}

// The outer event starts in the middle of its timeline. The inner event must then begin at the position that it would
// have reached if the outer event had played from its start. This position depends on the inner event's pitch, on its
// loops and on earlier playlist entries. The value of each sample is its position in the sound.
TEST(Instruments, AnInnerEventEnteredInItsMiddleStartsAtTheRightPosition)
{
    constexpr int kSoundFrames = 24000, kStartMs = 700;
    Samples ramp(kSoundFrames);
    for (size_t i = 0; i < ramp.size(); ++i)
        ramp[i] = float(i + 1) / kSoundFrames;
    for (const char *kind : {"pitched", "looped", "playlist"})
    {
        const auto playFrom = [&](int startMs)
        {
            Rig rig;
            EventItem inner{.number = 200, .trackPitch = kind == std::string("pitched") ? -12.0f : 0.0f};
            inner.timeLocked = {{rig.bank.instrument(rig.bank.waveform(ramp), inner), 0, kSoundFrames}};
            if (kind == std::string("looped"))
            {
                inner.markers = {{50, 4800, "again"}};
                inner.transitions = {{51, 50, 14400, 14400}};
            }
            rig.bank.add(inner);
            uint32_t instrument = rig.bank.nested(200, rig.event, {.isEntry = kind == std::string("playlist")});
            if (kind == std::string("playlist"))
                instrument = rig.bank.multi({instrument}, rig.event, 0, {.loopCount = -1});
            rig.event.timeLocked = {{instrument, 0, 480000}};
            EventRuntime runtime;
            rig.load(runtime);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            EXPECT_EQ(instance->setTimelinePosition(startMs), ZIRK_OK);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            return runtime.renderBlocks(90).left();
        };
        const Samples fromBeginning = playFrom(0), fromMiddle = playFrom(kStartMs);
        constexpr int kComparedFrame = 2000; // after the fade-in
        EXPECT_NEAR(fromMiddle[kComparedFrame] * kSoundFrames,
                    fromBeginning[kStartMs * 48 + kComparedFrame] * kSoundFrames, 2)
            << kind;
        EXPECT_GT(fromMiddle[kComparedFrame], 0) << kind;
    }
}

// The condition of a playlist becomes true in the middle of the playlist's clip. From then on, the playlist must sound
// as if it had played since the start of the clip. Each entry is a ramp, so that all its samples differ.
TEST(Instruments, ATimeLockedPlaylistEnteredInItsMiddleStartsAtTheRightPosition)
{
    enum Nesting
    {
        NotNested,
        WholePlaylists, // each entry is a playlist that plays all its entries
        SingleEntries   // the only entry is a playlist that plays one of its entries each time
    };
    const auto playFrom = [](int startBlock, Nesting nesting)
    {
        Rig rig;
        const auto addEntry = [&](float level, int length, int loops, float pitch)
        {
            Samples ramp(static_cast<size_t>(length));
            for (int i = 0; i < length; ++i)
                ramp[size_t(i)] = level + 0.1f * float(i) / float(length);
            return rig.bank.instrument(rig.bank.waveform(ramp), rig.event,
                                       {.pitch = pitch, .loopCount = loops, .isEntry = true});
        };
        std::vector<uint32_t> entries = {addEntry(0.1f, 3000, 0, 0), rig.bank.silence(40, rig.event, {.isEntry = true}),
                                         addEntry(0.3f, 4100, 1, -3), addEntry(0.5f, 5200, 0, 0)};
        if (nesting == WholePlaylists)
            entries = {rig.bank.multi({entries[0], entries[1]}, rig.event, 0, {.loopCount = 1, .isEntry = true}),
                       rig.bank.multi({entries[2], entries[3]}, rig.event, 0, {.loopCount = 2, .isEntry = true})};
        if (nesting == SingleEntries)
            entries = {rig.bank.multi(entries, rig.event, 0, {.isEntry = true})};
        const uint32_t powerParameter = rig.bank.parameterOf(rig.bank.parameter({.name = "Power"}));
        const InstrumentItem item{
            .pitch = 5, .loopCount = -1, .conditions = EventBank::within(powerParameter, 0.5f, 1)};
        const uint32_t playlist = rig.bank.multi(entries, rig.event, 0, item);
        rig.event.timeLocked = {{playlist, 0, 480000}};
        rig.event.parameters = {rig.bank.use(powerParameter, {}, {playlist})};
        EventRuntime runtime;
        rig.load(runtime);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->setParameterByName("Power", startBlock == 0), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(startBlock);
        EXPECT_EQ(instance->setParameterByName("Power", 1), ZIRK_OK);
        runtime.renderBlocks(100 - startBlock);
        return runtime.renderBlocks(80).left();
    };
    for (const Nesting nesting : {NotNested, WholePlaylists, SingleEntries})
    {
        const Samples expected = playFrom(0, nesting);
        for (const int startBlock : {5, 17, 40, 80})
        {
            const Samples heard = playFrom(startBlock, nesting);
            long differences = 0; // number of frames that differ
            for (size_t i = 0; i < heard.size(); ++i)
                differences += std::fabs(heard[i] - expected[i]) > 1e-3f;
            // An entry can begin or end one frame earlier or later, so a few frames may differ.
            EXPECT_LT(differences, 200) << "block " << startBlock << ", nesting " << nesting;
        }
    }
}

// Each entry of the playlist is an event with one sound. The playlist must be heard as if it had played from its start,
// also if the sounds last longer than their clips, and if an entry begins exactly at the start position. The value of
// each sample is its position in the sound.
TEST(Instruments, APlaylistOfInnerEventsEnteredInItsMiddleStartsAtTheRightPosition)
{
    constexpr int kSoundFrames = 4800, kComparedFrame = 2000; // after the fade-in
    Samples ramp(kSoundFrames);
    for (size_t i = 0; i < ramp.size(); ++i)
        ramp[i] = float(i + 1) / kSoundFrames;
    struct
    {
        uint32_t clipLength;
        int startMs;
    } const cases[] = {{480, 30}, {480, 100}, {480, 730}, {kSoundFrames, 500}};
    for (const auto &[clipLength, startMs] : cases)
    {
        Rig rig;
        EventItem inner{.number = 200};
        inner.triggered = {{rig.bank.instrument(rig.bank.waveform(ramp), inner), 0, clipLength}};
        rig.bank.add(inner);
        const uint32_t entry = rig.bank.nested(200, rig.event, {.isEntry = true});
        rig.event.timeLocked = {{rig.bank.multi({entry}, rig.event, 0, {.loopCount = 9}), 0, 480000}};
        EventRuntime runtime;
        rig.load(runtime);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->setTimelinePosition(startMs), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const Samples out = runtime.renderBlocks(10).left();
        EXPECT_NEAR(out[kComparedFrame] / kSpeakerGain * kSoundFrames,
                    (startMs * 48 + kComparedFrame) % kSoundFrames + 1, 2)
            << "from " << startMs << " ms, clips of " << clipLength;
    }
}

TEST(Instruments, AShuffledPlaylistEnteredInItsMiddleEndsOnTime)
{
    constexpr uint32_t kShuffled = 2;
    constexpr int kRounds = 40, kRoundFrames = 2400, kStartMs = 1500;
    Rig rig;
    std::vector<uint32_t> entries;
    for (const int length : {1440, 240, 480, 240}) // together kRoundFrames
        entries.push_back(rig.bank.instrument(rig.bank.waveform(constant(0.5f, length)), rig.event, {.isEntry = true}));
    const InstrumentItem item{.loopCount = kRounds * int(entries.size()) - 1};
    rig.event.timeLocked = {{rig.bank.multi(entries, rig.event, kShuffled, item), 0, 480000}};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setTimelinePosition(kStartMs), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(100).left();
    const auto heardFrames = std::count_if(out.begin(), out.end(), [](float sample) { return sample > 0.1f; });
    // A shuffled playlist may postpone an entry to the next round.
    EXPECT_NEAR(heardFrames, kRounds * kRoundFrames - kStartMs * 48, kRoundFrames);
}

// Ten minutes of short entries lie before the position to which the host seeks. The playlist must skip these entries
// without scheduling each of them, and without adding up rounding errors.
TEST(Instruments, ATimeLockedPlaylistIsHeardImmediatelyAfterASeekFarAhead)
{
    constexpr int kEntryFrames = 4800, kSeekMs = 600025, kSeekDelay = 2 * 512;
    Samples ramp(kEntryFrames);
    for (size_t i = 0; i < ramp.size(); ++i)
        ramp[i] = float(i) / kEntryFrames;
    for (const float pitch : {0.0f, 2.0f})
    {
        Rig rig;
        const uint32_t entry =
            rig.bank.instrument(rig.bank.waveform(ramp), rig.event, {.pitch = pitch, .isEntry = true});
        rig.event.timeLocked = {{rig.bank.multi({entry}, rig.event, 0, {.loopCount = -1}), 0, 48000 * 3600}};
        EventRuntime runtime;
        rig.load(runtime);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(20);
        EXPECT_EQ(instance->setTimelinePosition(kSeekMs), ZIRK_OK);
        const Samples out = runtime.renderBlocks(4).left();
        const double playedFrames = (kSeekMs * 48.0 + 4 * 512 - 1 - kSeekDelay) * std::exp2(pitch / 12);
        EXPECT_NEAR(out.back() / kSpeakerGain * kEntryFrames, std::fmod(playedFrames, kEntryFrames), 4) << pitch;
    }
}

// The clip of the sound begins while the game hangs. The value of each sample is its position in the sound.
TEST(Instruments, TimeLockedInstrumentsStayInSyncAfterAHang)
{
    Samples ramp(96000);
    for (size_t i = 0; i < ramp.size(); ++i)
        ramp[i] = float(i) / 96000;
    for (const char *kind : {"sound", "playlist", "inner event"})
    {
        Rig rig;
        const uint32_t waveform = rig.bank.waveform(ramp);
        uint32_t instrument = 0;
        if (kind == std::string("playlist"))
            instrument = rig.bank.multi({rig.bank.instrument(waveform, rig.event, {.isEntry = true})}, rig.event);
        else if (kind == std::string("inner event"))
        {
            EventItem inner{.number = 200};
            inner.timeLocked = {{rig.bank.instrument(waveform, inner), 0, 96000}};
            rig.bank.add(inner);
            instrument = rig.bank.nested(200, rig.event);
        }
        else
            instrument = rig.bank.instrument(waveform, rig.event);
        rig.event.timeLocked = {{instrument, 12000, 96000}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        runtime.renderBlocks(1);
        simulateHang(runtime, 60);
        const Samples out = runtime.renderBlocks(20).left();
        EXPECT_NEAR(out.back() / kSpeakerGain * 96000, 81 * 512 - 1 - 12000, 4) << kind;
    }
}

TEST(Instruments, AScattererPlaysOnItsGrid)
{
    constexpr uint32_t kEighths = 2;
    // What the scatterer plays into.
    enum Parent
    {
        OnTheMasterTrack,
        OnATrackWithAPitch,
        InAPlaylist,
        InAPlaylistWithAPitch
    };
    for (const Parent parent : {OnTheMasterTrack, OnATrackWithAPitch, InAPlaylist, InAPlaylistWithAPitch})
    {
        Rig rig;
        rig.event.tempos = {{0, 100}}; // an eighth lasts 14400 samples
        const bool isEntry = parent >= InAPlaylist;
        const uint32_t track = parent == OnATrackWithAPitch ? rig.bank.track(rig.event, {.pitch = 12}) : 0;
        uint32_t instrument =
            rig.bank.scatterer({rig.addBlip(0.1f)}, {.count = 3, .gridUnit = kEighths, .gridCount = 1}, rig.event,
                               {.isEntry = isEntry, .track = track});
        if (isEntry)
            instrument =
                rig.bank.multi({instrument}, rig.event, 0, {.pitch = parent == InAPlaylistWithAPitch ? 12.0f : 0});
        rig.event.triggered = {{instrument, 14400, 96000}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        EXPECT_EQ(soundStarts(runtime.renderBlocks(120).left()), (std::vector{14400, 28800, 43200})) << parent;
    }
}

// The clip begins on a beat, and ends on another one. On a slow track or playlist, both are rounded to its slow clock.
TEST(Instruments, ASlowScattererPlaysOnTheFirstBeatOfItsClipButNotAtItsEnd)
{
    constexpr uint32_t kEighths = 2;
    struct Case
    {
        float pitch, tempo = 111.5f;
        uint32_t schedulingMode = 0;
        int start = 0; // frame in which the event is first heard
    };
    for (const bool isEntry : {false, true})
        // In the last case, an update stops scheduling less than one sample of the slow clock before the clip's end.
        for (const auto &[pitch, tempo, schedulingMode, start] :
             {Case{-4.24f}, Case{-13.53f}, Case{-18.66f}, Case{-16.96f, 60, 1, 1024}})
        {
            const auto frameOfEighth = [eighthFrames = 1440000 / double(tempo)](int number)
            { return int(std::lround(number * eighthFrames)); };
            Rig rig;
            rig.event.tempos = {{0, tempo}};
            rig.event.schedulingMode = schedulingMode;
            const uint32_t track = isEntry ? 0 : rig.bank.track(rig.event, {.pitch = pitch});
            uint32_t instrument = rig.bank.scatterer({rig.addBlip(0.1f)}, {.gridUnit = kEighths, .gridCount = 1},
                                                     rig.event, {.isEntry = isEntry, .track = track});
            if (isEntry)
                instrument = rig.bank.multi({instrument}, rig.event, 0, {.pitch = pitch});
            const int clipStart = frameOfEighth(1), clipEnd = frameOfEighth(5);
            rig.event.triggered = {{instrument, uint32_t(clipStart), uint32_t(clipEnd - clipStart)}};
            EventRuntime runtime;
            rig.load(runtime);
            EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
            const std::vector<int> starts = soundStarts(runtime.renderBlocks(260).left());
            ASSERT_EQ(starts.size(), 4u) << pitch << isEntry;
            for (int i = 0; i < 4; ++i)
                EXPECT_NEAR(starts[size_t(i)], start + frameOfEighth(1 + i), 3) << pitch << isEntry;
        }
}

TEST(Instruments, ARandomPlaylistPlaysTheSameSequenceInEachNewRuntime)
{
    constexpr uint32_t kRandom = 1;
    const auto playSequence = []
    {
        Rig rig;
        const std::vector<uint32_t> entries = {rig.addBlip(0.1f), rig.addBlip(0.2f), rig.addBlip(0.3f),
                                               rig.addBlip(0.4f)};
        rig.event.triggered = {{rig.bank.multi(entries, rig.event, kRandom, {.loopCount = 40}), 0, 96000}};
        EventRuntime runtime;
        rig.load(runtime);
        EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
        return levelsIn(runtime.renderBlocks(200).left());
    };
    const std::vector<float> firstSequence = playSequence();
    EXPECT_GT(firstSequence.size(), 15u);
    EXPECT_EQ(playSequence(), firstSequence);
}

// A scatterer contains itself, so each copy of the scatterer starts further copies. The event also contains itself,
// twice.
TEST(Instruments, AnEventThatContainsItselfCanBeStopped)
{
    Rig rig;
    const uint32_t innerScatterer = rig.bank.next();
    rig.bank.scatterer({innerScatterer, rig.addBlip(0.1f)},
                       {.minimumInterval = 0.001f, .maximumInterval = 0.001f, .count = 3}, rig.event,
                       {.isEntry = true, .number = innerScatterer});
    const uint32_t outerScatterer = rig.bank.scatterer({innerScatterer}, 0.001f, 3, rig.event);
    rig.event.triggered = {
        {outerScatterer, 0, 480}, {rig.bank.nested(100, rig.event), 0, 480}, {rig.bank.nested(100, rig.event), 0, 480}};
    EventRuntime runtime;
    rig.load(runtime);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(20);
    EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(peak(runtime.renderBlocks(10).left()), 0);
}

// To know when the playlist ends, the runtime must look into each copy of it, twice. With 32 levels, this would take
// minutes.
TEST(Instruments, APlaylistThatContainsItselfDoesNotBlockOtherEvents)
{
    Rig rig;
    const uint32_t inner = rig.bank.next();
    rig.bank.multi({inner}, rig.event, 0, {.loopCount = 5, .isEntry = true, .number = inner});
    rig.event.triggered = {{rig.bank.multi({inner}, rig.event, 0, {.loopCount = 5}), 0, 48000}};
    EventItem otherEvent = {.number = 200};
    const uint32_t sound = rig.bank.instrument(rig.bank.waveform(constant(0.1f, 4800)), otherEvent);
    otherEvent.triggered = {{sound, 9600, 48000}};
    rig.bank.add(otherEvent);
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_EQ(runtime.create(200)->start(), ZIRK_OK);
    EXPECT_EQ(soundStarts(runtime.renderBlocks(40).left()), (std::vector{9600}));
}

// All calls between two updates take effect together. So the instance limit must use the position that the host sets
// after the start, but before the next update.
TEST(Instruments, TheInstanceLimitUsesAPositionSetRightAfterTheStart)
{
    const ZIRK_3D_ATTRIBUTES listener = {{1000, 0, 0}, {}, {0, 0, 1}, {0, 1, 0}},
                             near = {{1001, 0, 0}, {}, {0, 0, 1}, {0, 1, 0}},
                             farAway = {{1030, 0, 0}, {}, {0, 0, 1}, {0, 1, 0}};
    Rig rig;
    const uint32_t kQuietest = 3;
    rig.event.maxInstances = 1;
    rig.event.stealingMode = kQuietest;
    rig.event.effects = {rig.bank.panner(1, 50)};
    rig.event.triggered = {{rig.bank.instrument(rig.bank.waveform(constant(0.5f, 48000)), rig.event), 0, 48000}};
    EventRuntime runtime;
    rig.load(runtime);
    EXPECT_EQ(runtime->setListenerAttributes(0, &listener), ZIRK_OK);
    ZIRK::Quorin::EventInstance *firstInstance = runtime.create(100), *secondInstance = runtime.create(100);
    EXPECT_EQ(firstInstance->start(), ZIRK_OK);
    EXPECT_EQ(firstInstance->set3DAttributes(&farAway), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(secondInstance->start(), ZIRK_OK);
    EXPECT_EQ(secondInstance->set3DAttributes(&near), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(stateOf(firstInstance), ZIRK_QUORIN_PLAYBACK_STOPPED);
    EXPECT_EQ(stateOf(secondInstance), ZIRK_QUORIN_PLAYBACK_PLAYING);
}
