// Several events are nested in each other, and the outermost one is stopped. Each event may have a release, and so may
// the instruments and playlists that play it. Each event must be heard until the innermost of the releases that apply
// to it is over.
#include "support/event_runtime.h"
#include "support/stress.h"

#include <cmath>
#include <random>

namespace
{
struct Release // the release of a volume envelope
{
    double seconds = 0, final = 0; // decibels

    double levelAt(double since) const { return since > 0 && seconds > 0 ? final * std::min(since / seconds, 1.0) : 0; }
};
struct Releases
{
    Release event, instrument, playlist; // releases of the event itself, and of what plays it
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
    // The level of all events together, some seconds after the stop.
    double levelAt(double since) const
    {
        double sum = 0, decibels = 0, duration = 0, longest = 1e9;
        for (const Releases &releases : mReleases)
        {
            if (releases.playlist.seconds > 0) // a playlist's release ends all that it plays
                longest = std::min(longest, duration = releases.playlist.seconds);
            if (releases.instrument.seconds > 0)
                duration = releases.instrument.seconds;
            if (releases.event.seconds > 0)
                duration = releases.event.seconds;
            for (const Release &release : {releases.event, releases.instrument, releases.playlist})
                decibels += release.levelAt(since);
            sum += since < std::min(duration, longest) ? std::pow(10, decibels / 20) : 0;
        }
        return sum;
    }

    EventBank bank;

private:
    std::vector<PropertyItem> volumeWith(const Release &release, uint32_t owner)
    {
        if (release.seconds <= 0)
            return {};
        const float ms = float(release.seconds * 1000), final = float(release.final);
        return {{.index = 0, .modulators = {bank.envelope(owner, 0, 0, 0, 0, 0, 0, 0, ms, final)}}};
    }
    void addEvent(size_t i)
    {
        EventItem event{.number = uint32_t(100 + 10 * i)};
        event.trackProperties = volumeWith(mReleases[i].event, event.masterTrack());
        event.instruments = {bank.instrument(bank.waveform(constant(0.125f, 4800)), event, {.loopCount = -1})};
        if (i + 1 < mReleases.size())
        {
            const Releases &inner = mReleases[i + 1];
            const bool isInPlaylist = inner.playlist.seconds > 0;
            const uint32_t number = bank.next(), playlist = bank.next();
            const uint32_t nested = bank.nested(
                event.number + 10, event,
                {.isEntry = isInPlaylist, .properties = volumeWith(inner.instrument, number), .number = number});
            const InstrumentItem around{.properties = volumeWith(inner.playlist, playlist), .number = playlist};
            event.instruments.push_back(isInPlaylist ? bank.multi({nested}, event, 0, around) : nested);
        }
        event.sustainPoints = {4800};
        bank.add(event);
    }

    std::mt19937 mRandom;
    std::vector<Releases> mReleases;
};
} // namespace

TEST(RandomEndings, LastUntilTheInnermostReleaseIsOver)
{
    for (const int seed : Seeds(60))
    {
        const NestedEvents chain{uint32_t(seed)};
        EventRuntime runtime;
        runtime.load(chain.bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks(10);
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        const Samples out = runtime.renderBlocks(60).left();
        for (size_t i = 0; i < out.size(); i += 100)
        {
            double least = 1e9, most = 0; // the release may begin up to four blocks late
            for (int late = -1; late <= 16; ++late)
            {
                const double level = chain.levelAt((double(i) - late * 128) / 48000);
                least = std::min(least, level), most = std::max(most, level);
            }
            const double heard = out[i] / (0.125 * std::sqrt(0.5));
            ASSERT_TRUE(heard > least - 0.01 && heard < most + 0.01)
                << "seed " << seed << ", " << i << " frames after the stop: " << heard << ", should be " << least
                << " to " << most;
        }
    }
}
