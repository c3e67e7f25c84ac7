// Several events are nested in each other, and the outermost one is stopped. Each event may have a release. The
// instruments and playlists that play inner events may have releases, too. An event must be heard until its own release
// is over. If the event has no release, the next release further out counts. But when the release of a playlist is
// over, all that the playlist plays must end.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <cmath>
#include <random>

namespace
{
// The release of a volume envelope: after the stop, the volume falls to `finalDecibels` within `seconds`.
struct Release
{
    double seconds = 0, finalDecibels = 0; // 0 seconds: there is no release

    double decibelsAt(double secondsSinceStop) const
    {
        return secondsSinceStop > 0 && seconds > 0 ? finalDecibels * std::min(secondsSinceStop / seconds, 1.0) : 0;
    }
};
// The releases of an event, and of the instrument and the playlist that play this event.
struct Releases
{
    Release event, instrument, playlist;
};

// Events that are nested in each other, the outermost event first. Each plays a constant sound.
class NestedEvents
{
public:
    explicit NestedEvents(uint32_t seed) : mRandom(seed)
    {
        mReleases.resize(2 + mRandom() % 3);
        for (Releases &releases : mReleases)
            for (Release *release : {&releases.event, &releases.instrument, &releases.playlist})
                if (mRandom() % 3 == 0 && (&releases != &mReleases[0] || release == &releases.event))
                    *release = {0.1 + double(mRandom() % 400) / 1000, -6.0 - double(mRandom() % 40)};
        for (size_t i = mReleases.size(); i-- > 0;)
            addEvent(i);
    }
    // Returns the level of all events together. 1 is the level of a single event before the stop.
    double levelAt(double secondsSinceStop) const
    {
        double sum = 0, decibels = 0, duration = 0, maximumDuration = 1e9;
        for (const Releases &releases : mReleases)
        {
            if (releases.playlist.seconds > 0) // after this release, all that the playlist plays ends
                maximumDuration = std::min(maximumDuration, duration = releases.playlist.seconds);
            if (releases.instrument.seconds > 0)
                duration = releases.instrument.seconds;
            if (releases.event.seconds > 0)
                duration = releases.event.seconds;
            for (const Release &release : {releases.event, releases.instrument, releases.playlist})
                decibels += release.decibelsAt(secondsSinceStop);
            sum += secondsSinceStop < std::min(duration, maximumDuration) ? std::pow(10, decibels / 20) : 0;
        }
        return sum;
    }

    EventBank bank;

private:
    // Returns the volume property of the model `owner`, with an envelope that has this release.
    std::vector<PropertyItem> makeVolumeRelease(const Release &release, uint32_t owner)
    {
        if (release.seconds <= 0)
            return {};
        const float ms = float(release.seconds * 1000), finalDecibels = float(release.finalDecibels);
        return {{.index = 0, .modulators = {bank.envelope(owner, 0, 0, 0, 0, 0, 0, 0, ms, finalDecibels)}}};
    }
    void addEvent(size_t i)
    {
        EventItem event{.number = uint32_t(100 + 10 * i)};
        event.trackProperties = makeVolumeRelease(mReleases[i].event, event.masterTrack());
        event.instruments = {bank.instrument(bank.waveform(constant(0.125f, 4800)), event, {.loopCount = -1})};
        if (i + 1 < mReleases.size())
        {
            const Releases &innerReleases = mReleases[i + 1];
            const bool isInPlaylist = innerReleases.playlist.seconds > 0;
            const uint32_t instrumentNumber = bank.next(), playlistNumber = bank.next();
            const uint32_t innerInstrument =
                bank.nested(event.number + 10, event,
                            {.isEntry = isInPlaylist,
                             .properties = makeVolumeRelease(innerReleases.instrument, instrumentNumber),
                             .number = instrumentNumber});
            const InstrumentItem playlistItem{.properties = makeVolumeRelease(innerReleases.playlist, playlistNumber),
                                              .number = playlistNumber};
            event.instruments.push_back(isInPlaylist ? bank.multi({innerInstrument}, event, 0, playlistItem)
                                                     : innerInstrument);
        }
        event.sustainPoints = {4800};
        bank.add(event);
    }

    std::mt19937 mRandom;
    std::vector<Releases> mReleases;
};
} // namespace

TEST(RandomEndings, NestedEventsAreHeardUntilTheirReleasesAreOver)
{
    for (const int seed : Seeds(60))
    {
        const NestedEvents events{uint32_t(seed)};
        EventRuntime runtime;
        runtime.load(events.bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        const Samples out = runtime.renderBlocks(60).left();
        for (size_t i = 0; i < out.size(); i += 100)
        {
            // The release may begin up to four blocks late, so the level may be that of any time in the last four
            // blocks. The loop tries these times in steps of a quarter of a block.
            double lowest = 1e9, highest = 0;
            for (int delayedSteps = -1; delayedSteps <= 16; ++delayedSteps)
            {
                const double level = events.levelAt((double(i) - delayedSteps * 128) / 48000);
                lowest = std::min(lowest, level), highest = std::max(highest, level);
            }
            const double heard = out[i] / (0.125 * std::sqrt(0.5));
            ASSERT_TRUE(heard > lowest - 0.01 && heard < highest + 0.01)
                << "seed " << seed << ", " << i << " frames after the stop: " << heard << ", should be " << lowest
                << " to " << highest;
        }
    }
}
