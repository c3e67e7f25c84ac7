// Plays random MIDI songs and compares each frame with a small model player. The host reads, seeks, and changes the
// speed and the volumes of the channels at random.
#include "support/dls_file.h"
#include "support/midi_file.h"
#include "support/offline_engine.h"
#include "support/stress.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <list>
#include <random>

namespace
{
// The player handles events at the start of each step. From there, a ramp leads to the new gains.
constexpr int kStepFrames = 512, kRampFrames = 64;
constexpr int kTickFrames = 48;    // a tick is a millisecond
constexpr int kSongTicks = 3000;   // length of a song
constexpr int kPeriodFrames = 200; // of the sine that all notes play
// The player supports only 128 different release times. A release of one second takes this time.
constexpr double kReleaseMs = 1225.159;

// The numbers of the controllers in MIDI files.
enum Control
{
    VOLUME = 7,
    PAN = 10,
    EXPRESSION = 11,
    PEDAL = 64
};

// A message as MIDI files store it.
struct Event
{
    int tick, status, data1, data2;
};

// The state of a MIDI channel.
struct Channel
{
    // The value of each controller. At first, the volume is 100, the pan 64 (the middle) and the expression 127.
    int controls[128] = {0, 0, 0, 0, 0, 0, 0, 100, 0, 0, 64, 127};
    int bend = 0; // pitch bend: -8192 to 8191, for two semitones down or up
};

struct Note
{
    int channel, key, velocity;
    bool isKeyUp = false;        // its key has been released
    bool isOver = false;         // it has faded out
    double releaseMs = -1;       // ms since the release began; -1 while the note is held
    double phase = 0, pitch = 1; // `phase`: in periods of the sine; `pitch`: relative to the sine's own pitch
    // Current gains and the gains at the end of the ramp, for left and right. -1: the note is new, and its first step
    // sets the gain without a ramp.
    double gains[2] = {-1, -1}, targets[2] = {};
    int rampFramesLeft = 0;

    // Adds the next frames to `out`. If `out` is null, the note only advances.
    void mix(float *out, int frames)
    {
        for (int i = 0; i<frames; ++i, phase += pitch / kPeriodFrames, rampFramesLeft -= rampFramesLeft> 0)
            for (int side : {0, 1})
            {
                gains[side] += rampFramesLeft ? (targets[side] - gains[side]) / rampFramesLeft : 0;
                if (out)
                    out[2 * i + side] += float(gains[side] * std::sin(2 * M_PI * phase));
            }
    }
};

// A simple player, which computes what the engine must play.
struct ModelPlayer
{
    std::vector<Event> events;
    float speed = 1, volumes[3] = {1, 1, 1}; // set by the host

    // Position and length in frames, as if the whole song were played at the current speed.
    int position() const { return int(float(mStepEnd) / speed) - mFramesLeft; }
    int length() const { return int(float(kSongTicks * kTickFrames) / speed); }
    // Plays `frames` frames; a null `out` skips them.
    void play(float *out, int frames)
    {
        for (int count; frames > 0; frames -= count, mFramesLeft -= count)
        {
            if (!mFramesLeft)
                startStep();
            count = std::min(frames, mFramesLeft);
            for (Note &note : mNotes)
                note.mix(out, count);
            out = out ? out + 2 * count : nullptr;
        }
    }
    void seekTo(int target)
    {
        if (target < position())
            *this = {.events = events, .speed = speed, .volumes = {volumes[0], volumes[1], volumes[2]}};
        play(nullptr, target - position());
        mNotes.remove_if([](const Note &note) { return note.isOver; });
    }

    // Handles the events up to the start of the next step, and sets the gains for that step.
    void startStep()
    {
        for (; mNextEvent < events.size() && events[mNextEvent].tick * kTickFrames <= mStepEnd; ++mNextEvent)
            handleEvent(events[mNextEvent]);
        mNotes.remove_if([](const Note &note) { return note.isOver; });
        for (Note &note : mNotes)
            updateGains(note);
        mStepEnd += int(kStepFrames * speed);
        mFramesLeft = kStepFrames;
    }
    void handleEvent(const Event &event)
    {
        // `kind` is 8 for a note-off, 9 for a note-on, 0xB for a controller, and 0xE for a pitch bend.
        const int channel = event.status & 15, kind = event.status >> 4;
        if (kind == 0xE)
            mChannels[channel].bend = event.data1 + (event.data2 - 64) * 128;
        if (kind == 0xB)
            mChannels[channel].controls[event.data1] = event.data2;
        for (Note &note : mNotes)
            note.isKeyUp |= (kind == 8 || kind == 9) && note.channel == channel && note.key == event.data1;
        if (kind == 9)
            mNotes.push_back({.channel = channel, .key = event.data1, .velocity = event.data2});
    }
    void updateGains(Note &note) const
    {
        const auto &[controls, bend] = mChannels[note.channel];
        if (note.isKeyUp && !controls[PEDAL] && note.releaseMs < 0)
            note.releaseMs = 0;
        // By how much the release has reduced the level, in steps of 0.5 dB.
        const double releaseDb = std::trunc(2 * 96 * std::max(note.releaseMs, 0.0) / kReleaseMs) / 2;
        const double amplitude = note.velocity / 127.0 * controls[VOLUME] / 127 * controls[EXPRESSION] / 127;
        const double level = amplitude * amplitude * std::pow(10, -releaseDb / 20), pan = controls[PAN] / 128.0;
        note.isOver = note.releaseMs >= 0 && level < 1 / 1024.0;
        for (int side : {0, 1})
        {
            note.targets[side] = note.isOver ? 0 : level * volumes[note.channel] * std::sqrt(side ? pan : 1 - pan);
            note.gains[side] = note.gains[side] < 0 ? note.targets[side] : note.gains[side];
        }
        note.rampFramesLeft = kRampFrames;
        note.pitch = std::exp2((note.key - 69 + bend / 4096.0) / 12);
        note.releaseMs += note.releaseMs >= 0 ? kStepFrames / 48.0 : 0;
    }

    size_t mNextEvent = 0;
    // mStepEnd: the frame at which the current step ends, counted at normal speed. mFramesLeft: how many frames of the
    // step have not been played yet.
    int mStepEnd = 0, mFramesLeft = 0;
    Channel mChannels[3] = {};
    std::list<Note> mNotes = {};
};
} // namespace

TEST(RandomMidi, EachFrameMatchesTheModelPlayer)
{
    DlsFile bank;
    const DlsPlaySettings loopedSample = {.unityNote = 69, .loopLength = 10 * kPeriodFrames};
    bank.waves = {{.samples = sine(1, kPeriodFrames, 10 * kPeriodFrames), .rate = 48000, .sample = loopedSample}};
    bank.instruments[0].articulation = {{0, 0, 0x209, 0}}; // a release of one second
    const std::string path = testing::TempDir() + "random.dls";
    std::ofstream(path, std::ios::binary) << bank.bytes();
    OfflineEngine engine;
    for (const int seed : Seeds(30))
    {
        std::mt19937 random(static_cast<uint32_t>(seed));
        const auto randomBelow = [&](int end) { return int(random() % uint32_t(end)); };
        ModelPlayer model;
        for (int i = 10 + randomBelow(50); i > 0; --i)
        {
            const int tick = randomBelow(kSongTicks), channel = randomBelow(3), key = 50 + randomBelow(24),
                      value = randomBelow(128), kind = randomBelow(8);
            constexpr int kControls[] = {VOLUME, PAN, EXPRESSION, PEDAL};
            // Each event is a pitch bend (0), a controller (1 to 3) or a note (4 to 7).
            if (kind < 4)
                model.events.push_back({tick, (kind ? 0xB0 : 0xE0) | channel, kind ? kControls[value % 4] : 0, value});
            else
                model.events.push_back({tick, 0x90 | channel, key, 40 + value / 2});
            if (kind >= 4)
                model.events.push_back({std::min(tick + 1 + randomBelow(800), kSongTicks), 0x80 | channel, key, 0});
        }
        std::stable_sort(model.events.begin(), model.events.end(),
                         [](const Event &a, const Event &b) { return a.tick < b.tick; });
        MidiFile song(500); // 500 ticks per quarter note of half a second: a tick is a millisecond
        MidiTrack &track = song.track();
        for (const Event &event : model.events)
            track.event(event.tick, {event.status, event.data1, event.data2});
        track.end(kSongTicks);
        const std::string bytes = song.bytes();
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof(info);
        info.length = unsigned(bytes.size());
        info.dlsname = path.c_str();
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound(bytes.data(), ZIRK_CREATESTREAM | ZIRK_OPENMEMORY, &info, &sound), ZIRK_OK);
        ASSERT_EQ(sound->seekData(0), ZIRK_OK);

        while (!testing::Test::HasFailure())
        {
            const int action = randomBelow(6), channel = randomBelow(3), target = randomBelow(model.length() * 3 / 4),
                      frames = 1 + randomBelow(20000);
            const float volume = float(randomBelow(3)) / 2, speed = float(1 << randomBelow(3)) / 2;
            if (action == 0)
            {
                EXPECT_EQ(sound->setMusicChannelVolume(channel, volume), ZIRK_OK);
                model.volumes[channel] = volume;
            }
            // The speed doesn't change near the start of the song, because the position of the model could become
            // negative there.
            else if (action == 1 && model.position() > 4 * kStepFrames)
            {
                EXPECT_EQ(sound->setMusicSpeed(speed), ZIRK_OK);
                model.speed = speed;
            }
            else if (action == 2)
            {
                EXPECT_EQ(sound->seekData(unsigned(target)), ZIRK_OK);
                model.seekTo(target);
            }
            const int position = model.position();
            if (position + frames > model.length())
                break;
            Signal output = {.samples = Samples(size_t(2 * frames))}, expected = output;
            unsigned int framesRead = 0;
            EXPECT_EQ(sound->readData(output.samples.data(), unsigned(8 * frames), &framesRead), ZIRK_OK);
            model.play(expected.samples.data(), frames);
            EXPECT_LT(difference(output.samples, expected.samples), 0.005)
                << "seed " << seed << ", " << frames << " frames from " << position;
        }
        sound->release();
    }
}
