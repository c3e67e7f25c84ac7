// Writes the bank that examples/events.cpp plays. All sounds of the bank are synthesised here.
//
//     make_example_bank FILE
#include "bank_writer/event_bank.h"

#include <cstdio>
#include <fstream>
#include <random>

namespace
{
constexpr int kRate = 48000;

// The sound of a struck metal bar. The partials are inharmonic, and the higher ones decay faster.
Samples makeBellSound(float frequency)
{
    Samples sound(size_t(1.8f * kRate));
    const struct
    {
        float ratio, level, decaySeconds;
    } partials[] = {{1, 0.4f, 0.5f}, {2.76f, 0.15f, 0.25f}, {5.4f, 0.06f, 0.1f}};
    for (size_t i = 0; i < sound.size(); ++i)
        for (const auto &[ratio, level, decaySeconds] : partials)
        {
            const double time = double(i) / kRate;
            sound[i] += float(level * std::exp(-time / decaySeconds) * std::sin(2 * M_PI * frequency * ratio * time));
        }
    return sound;
}

// Low-passed noise that loops without a click: its end is crossfaded into its beginning.
Samples makeWindSound()
{
    constexpr int kLength = 4 * kRate, kCrossfade = kRate / 2;
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 1);
    Samples sound;
    float filteredOnce = 0, filteredTwice = 0;
    for (int i = 0; i < kLength + kCrossfade; ++i)
    {
        filteredOnce += 0.06f * (noise(random) - filteredOnce);
        filteredTwice += 0.06f * (filteredOnce - filteredTwice);
        sound.push_back(1.2f * filteredTwice);
    }
    for (int i = 0; i < kCrossfade; ++i)
    {
        const float fadeInPower = float(i) / kCrossfade;
        sound[i] = std::sqrt(fadeInPower) * sound[i] + std::sqrt(1 - fadeInPower) * sound[kLength + i];
    }
    sound.resize(kLength);
    return sound;
}

// A footstep on gravel.
Samples makeStepSound(int seed)
{
    std::mt19937 random(seed);
    std::normal_distribution<float> noise(0, 0.3f);
    Samples sound;
    for (int i = 0; i < kRate / 8; ++i)
        sound.push_back(noise(random) * std::exp(-float(i) / 1200) * (random() % 3 ? 0.3f : 1.0f));
    return sound;
}

// A soft chord, whose volume rises and falls slowly because its tones are slightly out of tune. The chord loops without
// a click, because it contains whole periods of each tone.
Signal makeChordSound()
{
    constexpr int kLength = 4 * kRate;
    Samples stereoSides[2];
    for (int side = 0; side < 2; ++side)
        for (int i = 0; i < kLength; ++i)
        {
            double sum = 0;
            for (const double frequency : {110.0, 164.75, 220.25, 277.25})
                for (int partial = 1; partial <= 12; ++partial)
                {
                    const double detuned = frequency * partial + (side ? 0.25 : -0.25);
                    sum += std::sin(2 * M_PI * detuned * i / kRate + partial * side) / partial;
                }
            stereoSides[side].push_back(float(0.06 * sum));
        }
    return stereo(stereoSides[0], stereoSides[1]);
}

// Two short whistles. The pitch of each whistle falls.
Samples makeBirdSound()
{
    Samples sound(kRate / 4);
    double phase = 0;
    for (size_t i = 0; i < sound.size(); ++i)
    {
        const double whistlePosition = std::fmod(double(i) / double(sound.size()) * 2, 1);
        phase += 2 * M_PI * (4200 - 1400 * whistlePosition) / kRate;
        sound[i] = float(0.25 * std::sin(M_PI * whistlePosition) * std::sin(phase));
    }
    return sound;
}

// Both functions return the bytes of an effect's parameter: its type (0 float, 1 integer) and its value.
std::string parameterBytes(float value)
{
    return bytes(0u, value);
}
std::string parameterBytes(int value)
{
    return bytes(1u, value);
}

// A short melody of bells.
void addChimes(EventBank &bank, uint32_t bus)
{
    const uint32_t tone = bank.waveform(makeBellSound(523.25f));
    EventItem chimes{.number = 100, .inputBus = bus};
    const int melody[] = {0, 7, 4, 12, 9, 7, 16, 12}; // semitones
    uint32_t position = 0;
    for (const int note : melody)
    {
        chimes.triggered.push_back(
            {bank.instrument(tone, chimes, {.volume = -6, .pitch = float(note)}), position, 9600});
        position += 12000;
    }
    bank.add(chimes);
    bank.names["event:/Chimes"] = chimes.number;
}

// A wind that blows until the host stops the event. The parameter "Storm", 0 to 1, makes the wind louder and higher.
void addWind(EventBank &bank, uint32_t bus)
{
    EventItem wind{.number = 200, .inputBus = bus};
    // Property 0 is the volume in dB, property 1 the pitch in semitones.
    const uint32_t volumeCurve = bank.curve(wind.masterTrack(), 0, {{0, -18}, {1, 0}});
    const uint32_t pitchCurve = bank.curve(wind.masterTrack(), 1, {{0, -5}, {1, 7}});
    wind.trackProperties = {{.index = 0, .curves = {volumeCurve}}, {.index = 1, .curves = {pitchCurve}}};
    wind.parameters = {bank.parameter({.name = "Storm", .value = 0.2f}, {volumeCurve, pitchCurve})};
    wind.triggered = {{bank.instrument(bank.waveform(::makeWindSound()), wind, {.loopCount = -1}), 0, 48000}};
    wind.sustainPoints = {480}; // the playhead waits at this position, so the event doesn't end by itself
    bank.add(wind);
    bank.names["event:/Wind"] = wind.number;
}

// A chord that plays until the host stops the event. The parameter "Tension", 0 to 1, raises the cutoff of a low-pass
// filter.
void addPad(EventBank &bank, uint32_t bus)
{
    EventItem pad{.number = 400, .inputBus = bus};
    // kLowpass is a type of effects. Property 1000 is the first parameter of an effect.
    constexpr uint32_t kLowpass = 3, kCutoff = 1000;
    const uint32_t filter = bank.next();
    const uint32_t cutoffCurve = bank.curve(filter, kCutoff, {{0, 300}, {1, 8000, 0.5f}});
    // With method 5, the curve sets the cutoff frequency instead of adding to it.
    bank.effect(kLowpass, {parameterBytes(300.0f), parameterBytes(1.0f)},
                {.properties = {{.index = kCutoff, .curves = {cutoffCurve}, .method = 5}}, .number = filter});
    pad.effects = {filter};
    pad.parameters = {bank.parameter({.name = "Tension"}, {cutoffCurve})};
    pad.triggered = {{bank.instrument(bank.waveform(makeChordSound()), pad, {.loopCount = -1}), 0, 48000}};
    pad.sustainPoints = {480};
    bank.add(pad);
    bank.names["event:/Pad"] = pad.number;
}

// A bell in 3D, which rings where the host places it.
void addBell(EventBank &bank, uint32_t bus)
{
    EventItem bell{.number = 500, .inputBus = bus};
    bell.effects = {bank.panner()};
    bell.triggered = {{bank.instrument(bank.waveform(::makeBellSound(880)), bell), 0, 48000}};
    bank.add(bell);
    bank.names["event:/Bell"] = bell.number;
}

// A snapshot that makes the bus "World" softer while the snapshot plays.
void addCalm(EventBank &bank, uint32_t worldBus)
{
    constexpr uint32_t kVolume = 0, kHostMayStart = 1, kDoesNotEnd = 2;
    EventItem calm{.number = 600, .flags = kHostMayStart | kDoesNotEnd, .inputBus = 0};
    calm.snapshot = bank.snapshot({.entries = {{worldBus, kVolume, -18}}});
    bank.add(calm);
    bank.names["snapshot:/Calm"] = calm.number;
}

// One call of a bird, at a random place between left and right.
void addBird(EventBank &bank, uint32_t bus)
{
    EventItem bird{.number = 700, .inputBus = bus};
    // kPan is a type of effects. Property 1001 is the second parameter of an effect.
    constexpr uint32_t kPan = 27, kPosition = 1001;
    constexpr int kStereo = 1;
    const uint32_t panner = bank.next();
    bank.effect(
        kPan, {parameterBytes(kStereo), parameterBytes(0.0f)},
        {.properties = {{.index = kPosition, .modulators = {bank.random(panner, kPosition, 200)}}}, .number = panner});
    bird.effects = {panner};
    bird.triggered = {{bank.instrument(bank.waveform(::makeBirdSound()), bird, {.volume = -12}), 0, 12000}};
    bank.add(bird);
    bank.names["event:/Bird"] = bird.number;
}

// Music with calls of birds at random intervals. When the parameter "Danger" reaches 0.5, the music changes to its
// second part on the next beat. When "Danger" falls below 0.5, the music returns to the first part.
void addJourney(EventBank &bank, uint32_t bus)
{
    EventItem journey{.number = 800, .inputBus = bus};
    // Positions on the timeline, in ticks.
    constexpr uint32_t kBeat = 24000, kCalmStart = 0, kCalmEnd = 8 * kBeat, kWildStart = 12 * kBeat,
                       kWildEnd = 20 * kBeat;
    const uint32_t tone = bank.waveform(makeBellSound(261.63f));
    const auto addNote = [&](uint32_t position, float pitch, float volume)
    {
        journey.triggered.push_back(
            {bank.instrument(tone, journey, {.volume = volume, .pitch = pitch}), position, kBeat / 2});
    };
    const float calmPitches[] = {0, 7, 12, 7, 5, 9, 12, 9}, wildPitches[] = {-12, 0, -9, 0, -11, 1, -7, 1};
    for (uint32_t i = 0; i < 8; ++i)
    {
        addNote(kCalmStart + i * kBeat, calmPitches[i], -9);
        addNote(kWildStart + i * kBeat, wildPitches[i], -3);
        addNote(kWildStart + i * kBeat + kBeat / 2, wildPitches[i] + 12, -9);
    }
    const uint32_t dangerLayout = bank.parameter({.name = "Danger"});
    const uint32_t calmMarker = bank.next(), wildMarker = bank.next();
    journey.parameters = {dangerLayout};
    journey.tempos = {{0, 120}};
    journey.markers = {{calmMarker, kCalmStart, "calm"}, {wildMarker, kWildStart, "wild"}};
    constexpr uint32_t kEighths = 2;
    const auto makeTransitionOnBeat =
        [&](uint32_t destination, uint32_t start, uint32_t end, float minimum, float maximum)
    {
        return TransitionItem{.number = bank.next(),
                              .destination = destination,
                              .start = start,
                              .end = end,
                              .conditions = EventBank::within(bank.parameterOf(dangerLayout), minimum, maximum),
                              .quantizationUnit = kEighths,
                              .quantizationCount = 2};
    };
    // The last two transitions make the two parts loop: from the end of a part, the playhead jumps back to its start.
    journey.transitions = {makeTransitionOnBeat(wildMarker, kCalmStart, kCalmEnd, 0.5f, 1),
                           makeTransitionOnBeat(calmMarker, kWildStart, kWildEnd, 0, 0.499f),
                           {bank.next(), calmMarker, kCalmEnd, kCalmEnd},
                           {bank.next(), wildMarker, kWildEnd, kWildEnd}};
    constexpr uint32_t kBirdEvent = 700; // see addBird()
    // `isEntry`: the bird is not on the timeline, but is an entry of the scatterer's playlist.
    const uint32_t birdCall = bank.nested(kBirdEvent, journey, {.isEntry = true});
    // The scatterer is not on the timeline either: it starts together with the event.
    journey.instruments = {bank.scatterer({birdCall}, {.minimumInterval = 0.3f, .maximumInterval = 1.5f}, journey)};
    bank.add(journey);
    bank.names["event:/Journey"] = journey.number;
}

// A footstep. Each start of the event plays another sound than the previous start.
void addStep(EventBank &bank, uint32_t bus)
{
    EventItem step{.number = 300, .inputBus = bus};
    std::vector<uint32_t> stepInstruments; // the entries of a playlist, which multi() creates
    for (int seed = 1; seed <= 4; ++seed)
        stepInstruments.push_back(bank.instrument(bank.waveform(makeStepSound(seed)), step, {.isEntry = true}));
    constexpr uint32_t kShuffled = 2;
    step.triggered = {{bank.multi(stepInstruments, step, kShuffled), 0, 480}};
    constexpr uint32_t kPitch = 1;
    step.trackProperties = {{.index = kPitch, .modulators = {bank.random(step.masterTrack(), kPitch, 4)}}};
    bank.add(step);
    bank.names["event:/Step"] = step.number;
}
} // namespace

int main(int argc, char **argv)
{
    if (argc != 2)
    {
        std::fprintf(stderr, "make_example_bank FILE\n");
        return 2;
    }
    EventBank bank;
    const uint32_t allVca = bank.vca("vca:/All");
    constexpr uint32_t kReverb = 19;
    // The parameters in the order of ZIRK_DSP_SFXREVERB_DECAY_TIME and those after it. The last one is the dry level:
    // the hall only returns the reverb, because the original sound would be heard twice.
    std::vector<std::string> hall;
    for (const float value : {2500, 20, 40, 5000, 50, 100, 100, 250, 0, 20000, 50, -6, -80})
        hall.push_back(parameterBytes(value));
    const uint32_t hallBus = bank.returnBus("bus:/Hall", {.effects = {bank.effect(kReverb, hall)}});
    const uint32_t musicBus = bank.groupBus("bus:/Music", {.effects = {bank.send(hallBus, -9)}, .vcas = {allVca}});
    // The snapshot in addCalm() changes the volume of this bus, so the volume (property 0) is listed here. Type 1 means
    // that it is a level in decibels.
    const uint32_t worldBus = bank.groupBus("bus:/World", {.vcas = {allVca}, .properties = {{.index = 0, .type = 1}}});
    constexpr uint32_t kMusicInput = 10, kWorldInput = 11;
    bank.inputBus(kMusicInput, musicBus);
    bank.inputBus(kWorldInput, worldBus);
    addChimes(bank, kMusicInput);
    addWind(bank, kWorldInput);
    addStep(bank, kWorldInput);
    addPad(bank, kMusicInput);
    addBell(bank, kWorldInput);
    addCalm(bank, worldBus);
    addBird(bank, kWorldInput);
    addJourney(bank, kMusicInput);
    bank.names["bank:/Master"] = bank.bankID;
    std::ofstream file(argv[1], std::ios::binary);
    file << bank.bytes();
    return file.good() ? 0 : 1;
}
