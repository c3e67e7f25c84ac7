// MIDI songs that play with DLS banks. The waves of these banks are constant, so that the output is the gain of the
// notes, or they are sines, so that the periods show the pitch.
//
// The numbers in control() are those of the MIDI standard: 0 and 32 bank, 1 modulation wheel, 7 volume, 10 pan, 11
// expression, 64 pedal; 101, 100 and 6 set the range of the pitch bend.
//
// The numbers in `articulation` are those of the DLS standard. Destinations: 1 gain, 3 pitch, 0x104 frequency of the
// LFO, 0x206 attack, 0x207 decay, 0x209 release and 0x20A sustain level of the volume envelope. Source 1 is the LFO.
#include "support/dls_file.h"
#include "support/midi_file.h"
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <list>

namespace
{
constexpr int kRate = 48000;               // sample rate of the mixer
constexpr int kStepFrames = 512;           // the player handles events once per step
constexpr int kTickFrames = kRate / 960;   // at 480 ticks per quarter note of half a second
constexpr float kCentreGain = 0.70710678f; // gain of a mono sound in each stereo speaker

DlsWave constantWave(float level = 0.5f)
{
    return {.samples = constant(level, 100), .rate = kRate, .sample = {.loopLength = 100}};
}

// Returns a bank with one instrument, which plays `wave`. Channels play this instrument unless the song chooses another
// one.
DlsFile bankWithWave(const DlsWave &wave)
{
    DlsFile bank;
    bank.waves = {wave};
    return bank;
}

// An engine that opens MIDI songs with a given bank.
class MidiEngine
{
public:
    explicit MidiEngine(const DlsFile &bank = bankWithWave(constantWave())) : mBankPath(testing::TempDir() + "bank.dls")
    {
        std::ofstream(mBankPath, std::ios::binary) << bank.bytes();
        info.dlsname = mBankPath.c_str();
    }

    ZIRK_RESULT open(const MidiFile &song, ZIRK_MODE mode, ZIRK::Sound **sound)
    {
        return openBytes(song.bytes(), mode, sound);
    }
    ZIRK_RESULT openBytes(const std::string &bytes, ZIRK_MODE mode, ZIRK::Sound **sound)
    {
        mSongs.push_back(bytes); // The engine reads this memory until the song is open.
        info.cbsize = sizeof(info);
        info.length = unsigned(bytes.size());
        return engine->createSound(mSongs.back().data(), mode | ZIRK_OPENMEMORY, &info, sound);
    }
    // Returns the output of the whole song.
    Signal render(const MidiFile &song)
    {
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(open(song, ZIRK_CREATESAMPLE, &sound), ZIRK_OK);
        void *data = nullptr;
        unsigned int length = 0;
        sound->getLength(&length, ZIRK_TIMEUNIT_PCMBYTES);
        EXPECT_EQ(sound->lock(0, length, &data, nullptr, &length, nullptr), ZIRK_OK);
        Signal out;
        out.samples.resize(length / sizeof(float));
        std::memcpy(out.samples.data(), data, length);
        sound->release();
        return out;
    }

    OfflineEngine engine;
    ZIRK_CREATESOUNDEXINFO info = {}; // used by open(): the path of the bank, and settings that a test adds

private:
    const std::string mBankPath;
    std::list<std::string> mSongs;
};

// Returns the level of the last frame of a step. The ramp to the gain of this step has ended there.
float levelInStep(const Samples &samples, int step)
{
    return samples.at(step * kStepFrames + kStepFrames - 1);
}

// Converts a time to the unit of DLS files: 0 is one second, and each doubling of the time adds 1200 * 65536.
int32_t timecents(double seconds)
{
    return int32_t(1200 * std::log2(seconds) * 65536);
}
} // namespace

// The note is at tick 480, in the middle of a step, so the note is heard from the next step on.
TEST(Midi, NotesBeginWithTheNextStep)
{
    MidiFile song;
    song.track().note(480, 480, 60).end(1920);
    const Signal out = MidiEngine().render(song);
    EXPECT_EQ(firstAudibleFrame(out.left()), (480 * kTickFrames + kStepFrames - 1) / kStepFrames * kStepFrames);
    EXPECT_EQ(out.frames(), 1920 * kTickFrames);
}

TEST(Midi, TempoAndDivisionSetTheLengthOfATick)
{
    struct
    {
        int division;      // ticks per quarter note; if bit 15 is set: frames per second (negative) and ticks per frame
        int tempo;         // from tick 480 on, in microseconds per quarter note; before that: 500000
        int expectedFrame; // where the note at tick 960 starts
    } cases[] = {{480, 500000, kRate},
                 {480, 1000000, kRate * 3 / 2},
                 {960, 500000, kRate / 2},
                 {0xE728, 250000, kRate * 960 / 1000}}; // 25 * 40 ticks per second at any tempo
    for (const auto &each : cases)
    {
        MidiFile song(each.division);
        song.track().tempo(480, each.tempo).end(960 + 9600);
        song.track().note(960, 480, 60);
        const int noteFrame = firstAudibleFrame(MidiEngine().render(song).left());
        EXPECT_GE(noteFrame, each.expectedFrame - kStepFrames) << each.division;
        EXPECT_LE(noteFrame, each.expectedFrame + 2 * kStepFrames) << each.division;
    }
}

// A tick lasts 2000.2 frames, so each step lasts 2000 frames. When 96 steps are over, tick 96 has not quite begun, so
// its note starts one step later.
TEST(Midi, AStepLastsAWholeNumberOfFramesWhenTicksAreLong)
{
    MidiFile song(24);
    song.track().tempo(0, 1000100).note(96, 24, 60).end(120);
    EXPECT_EQ(firstAudibleFrame(MidiEngine().render(song).left()), 97 * 2000);
}

// The gain is the square of velocity, volume and expression, each relative to 127, as the DLS standard defines it.
TEST(Midi, LevelFollowsVelocityAndControllers)
{
    struct
    {
        int velocity, volume, expression, pan;
        float left, right; // expected gains
    } cases[] = {{127, 127, 127, 64, kCentreGain, kCentreGain},
                 {64, 127, 127, 64, 0.25396f * kCentreGain, 0.25396f * kCentreGain},
                 {127, 64, 127, 64, 0.25396f * kCentreGain, 0.25396f * kCentreGain},
                 {127, 127, 64, 64, 0.25396f * kCentreGain, 0.25396f * kCentreGain},
                 {127, 127, 127, 0, 1, 0},
                 {127, 127, 127, 96, 0.5f, 0.86603f}};
    MidiEngine midi;
    for (const auto &each : cases)
    {
        MidiFile song;
        song.track().control(0, 7, each.volume).control(0, 11, each.expression).control(0, 10, each.pan);
        song.track().note(0, 480, 60, each.velocity).end(480);
        const Signal out = midi.render(song);
        EXPECT_NEAR(levelInStep(out.left(), 10), each.left / 2, 1e-4);
        EXPECT_NEAR(levelInStep(out.right(), 10), each.right / 2, 1e-4);
    }
}

TEST(Midi, PitchFollowsTheKeyTheBendAndTheTuning)
{
    struct
    {
        int key;
        int bend;      // -8192 to 8191
        int bendRange; // in semitones, up and down
        int fineTune;  // in cents
        double expectedHz;
    } cases[] = {{69, 0, 2, 0, 1000},       {81, 0, 2, 0, 2000},     {57, 0, 2, 0, 500},
                 {69, 8191, 2, 0, 1122.46}, {69, -8192, 12, 0, 500}, {69, 0, 2, -50, 971.53}};
    for (const auto &each : cases)
    {
        DlsFile bank = bankWithWave({.samples = sine(1000, 44100, 44100), .sample = {69, each.fineTune, 0, 0, 44100}});
        MidiFile song;
        song.track()
            .control(0, 101, 0)
            .control(0, 100, 0)
            .control(0, 38, 64) // half a semitone, which the next event resets
            .control(0, 6, each.bendRange)
            .control(0, 99, 1)
            .control(0, 98, 8)
            .control(0, 6, 64) // sets another parameter (an NRPN); this must not change the bend range
            .event(0, {0xE0, (each.bend + 8192) & 0x7F, (each.bend + 8192) >> 7})
            .note(0, 1920, each.key)
            .end(1920);
        EXPECT_NEAR(periods(MidiEngine(bank).render(song).left(0, kRate * 2)) / 2.0, each.expectedHz, 1);
    }
}

// The number of the parameter "bend range" is 0. It has a high byte (controller 101) and a low one (100).
TEST(Midi, TheTwoBytesOfAParameterNumberCanHaveAnyOrder)
{
    const DlsFile bank = bankWithWave({.samples = sine(1000, 44100, 44100), .sample = {69, 0, 0, 0, 44100}});
    for (const std::vector<int> &controllers : {std::vector{101, 100}, {100, 101}, {101}})
    {
        MidiFile song;
        MidiTrack &track = song.track();
        for (const int controller : controllers)
            track.control(0, controller, 0);
        track.control(0, 6, 12).event(0, {0xE0, 0, 0}).note(0, 1920, 69).end(1920); // bends by -12 semitones
        EXPECT_NEAR(periods(MidiEngine(bank).render(song).left(0, kRate * 2)) / 2.0, 500, 1) << controllers[0];
    }
}

// The player supports only 128 different times. So it uses 1225.16 ms for one second, and 5103.77 ms for four seconds.
// The time of a decay or a release is the time in which the level would fall by 96 dB.
TEST(Midi, TheVolumeEnvelopeRisesFallsAndStopsAtItsSustainLevel)
{
    DlsFile bank = bankWithWave(constantWave());
    bank.instruments[0].regions[0].articulation = {{0, 0, 0x206, timecents(1)},
                                                   {0, 0, 0x207, timecents(4)},
                                                   {0, 0, 0x209, timecents(4)},
                                                   {0, 0, 0x20A, 750 * 65536}}; // -24 dB
    MidiFile song;
    song.track().control(0, 7, 127).note(0, 4800, 60).end(9600);
    const Samples out = MidiEngine(bank).render(song).left();
    // Returns the gain of the envelope. The note is released after 5 seconds.
    const auto gainAt = [&](double seconds)
    { return levelInStep(out, int(seconds * kRate / kStepFrames)) / 0.5f / kCentreGain; };
    const double secondsPerStep = double(kStepFrames) / kRate;
    EXPECT_NEAR(gainAt(0.5), 0.5 / 1.22516, secondsPerStep);
    EXPECT_NEAR(gainAt(1.0), 1.0 / 1.22516, secondsPerStep);
    // The decay is computed in steps of 0.5 dB.
    EXPECT_NEAR(20 * std::log10(gainAt(1.8)), -96 * (1.8 - 1.22516) / 5.10377, 0.7);
    EXPECT_NEAR(20 * std::log10(gainAt(4)), -24, 0.01);
    EXPECT_NEAR(20 * std::log10(gainAt(4.9)), -24, 0.01);
    EXPECT_NEAR(20 * std::log10(gainAt(6)), -24 - 96 * (6 - 5) / 5.10377, 0.7);
}

// The wheel is at 0 for one second, and then at its maximum.
TEST(Midi, TheModulationWheelSetsTheDepthOfTheTremolo)
{
    DlsFile bank = bankWithWave(constantWave());
    bank.instruments[0].articulation = {
        {0, 0, 0x104, int32_t(1200 * 65536 * std::log2(2 / 8.1758))}, // 2 Hz
        {1, 0x81, 1, 12 * 655360}}; // The LFO changes the gain by up to 12 dB; the wheel sets how much.
    MidiFile song;
    song.track().control(0, 7, 127).control(960, 1, 127).note(0, 4800, 60).end(4800);
    const Samples out = MidiEngine(bank).render(song).left();
    const auto lowestLevel = [&](int from, int to) { return *std::min_element(out.begin() + from, out.begin() + to); };
    EXPECT_NEAR(lowestLevel(kRate / 2, kRate), 0.5f * kCentreGain, 1e-4);
    EXPECT_NEAR(lowestLevel(2 * kRate, 3 * kRate), 0.5f * kCentreGain * 0.2538f, 0.01); // -11.9 dB

    bank.instruments[0].articulation[1].scale = INT32_MIN; // a value that only a damaged bank has
    EXPECT_LE(peak(MidiEngine(bank).render(song).left()), 0.5f);
}

// The wave of the first instrument has the level 0.1, that of the second one 0.2, and so on. So the output shows which
// instrument plays. Songs choose the bank before the program. If a channel chooses a bank or a drum kit that doesn't
// exist, bank 0 or drum kit 0 plays instead. If the program doesn't exist in bank 0, nothing is heard.
TEST(Midi, ChannelsChooseTheirInstruments)
{
    DlsFile bank;
    bank.instruments.clear();
    const auto addInstrument = [&](uint32_t bankNumber, uint32_t program)
    {
        bank.instruments.push_back({.bank = bankNumber, .program = program, .regions = {{int(bank.waves.size())}}});
        bank.waves.push_back(constantWave(float(bank.waves.size() + 1) / 10));
    };
    addInstrument(0, 5);
    addInstrument(0x100, 5);
    addInstrument(0x80000000, 0); // bit 31: a drum kit, for channel 9
    addInstrument(0x80000000, 8);
    struct
    {
        int channel, firstProgram, bankHigh, program;
        float expectedInstrument; // counted from 1; 0: silence
    } cases[] = {{0, 0, 0, 5, 1}, {0, 5, 1, 5, 2}, {0, 0, 1, 5, 2}, {0, 5, 2, 5, 1},
                 {0, 0, 0, 6, 0}, {9, 0, 0, 0, 3}, {9, 0, 1, 8, 4}, {9, 0, 0, 7, 3}};
    for (const auto &each : cases)
    {
        MidiFile song;
        song.track()
            .control(0, 7, 127, each.channel)
            .program(0, each.firstProgram, each.channel)
            .control(0, 0, each.bankHigh, each.channel)
            .control(0, 32, 0, each.channel)
            .program(0, each.program, each.channel)
            .note(0, 480, 60, 127, each.channel)
            .end(480);
        EXPECT_NEAR(levelInStep(MidiEngine(bank).render(song).left(), 10), each.expectedInstrument / 10 * kCentreGain,
                    1e-4)
            << each.channel << " " << each.firstProgram << " " << each.bankHigh << " " << each.program;
    }
}

TEST(Midi, NotesEndAtANoteOffUnlessThePedalIsDown)
{
    DlsFile bank = bankWithWave(constantWave());
    bank.instruments[0].regions = {{.keyLow = 0, .keyHigh = 59, .keyGroup = 1}, {.keyLow = 60}};
    // Plays `notes`, and returns how many of them are heard after `seconds`: the level in units of one note. Tick 480
    // is at 0.5 seconds.
    const auto countAudibleNotes = [&](MidiTrack notes, double seconds)
    {
        MidiFile song;
        song.track() = notes.control(0, 7, 127).end(1920);
        return levelInStep(MidiEngine(bank).render(song).left(), int(seconds * kRate / kStepFrames)) / 0.5f /
               kCentreGain;
    };
    const auto startNote = [](int key) { return MidiTrack().event(0, {0x90, key, 127}); };
    EXPECT_NEAR(countAudibleNotes(startNote(60).event(480, {0x80, 60, 0}), 0.6), 0, 1e-3);
    EXPECT_NEAR(countAudibleNotes(startNote(60).event(480, {0x90, 60, 0}), 0.6), 0, 1e-3)
        << "a note with velocity 0 is a note-off";
    EXPECT_NEAR(countAudibleNotes(startNote(60).event(480, {0x80, 61, 0}), 0.6), 1, 1e-3)
        << "a note-off for another key";
    EXPECT_NEAR(countAudibleNotes(startNote(60).event(480, {0x90, 60, 127}), 0.6), 1, 1e-3)
        << "the same key is struck again";
    EXPECT_NEAR(countAudibleNotes(startNote(60).event(480, {0x90, 62, 127}), 0.6), 2, 1e-3);
    EXPECT_NEAR(countAudibleNotes(startNote(50).event(480, {0x90, 52, 127}), 0.6), 1, 1e-3)
        << "a note of the same key group";
    const MidiTrack withPedal = startNote(60).control(10, 64, 127).event(480, {0x80, 60, 0}).control(960, 64, 0);
    EXPECT_NEAR(countAudibleNotes(withPedal, 0.9), 1, 1e-3);
    EXPECT_NEAR(countAudibleNotes(withPedal, 1.1), 0, 1e-3);
    // A note-off directly after the start of a note doesn't end the note before it is heard. Songs use this for drums.
    bank.instruments[0].regions[1].articulation = {{0, 0, 0x206, timecents(0.001)}, {0, 0, 0x209, timecents(2)}};
    EXPECT_GT(countAudibleNotes(startNote(60).event(1, {0x80, 60, 0}), 0.05), 0.5);
}

// All notes are in the same key group, so a new note cuts the old one. Two new notes start at the same time, which must
// not disturb the fade-out of the old note.
TEST(Midi, ACutNoteFadesOutWhileTheNextNotesPlay)
{
    DlsFile bank = bankWithWave(constantWave());
    bank.instruments[0].regions[0].keyGroup = 1;
    MidiFile song;
    song.track().control(0, 7, 127).note(0, 960, 60).note(480, 480, 62, 1).note(480, 480, 64, 1).end(960);
    const Samples out = MidiEngine(bank).render(song).left();
    EXPECT_NEAR(levelInStep(out, 10), 0.5f * kCentreGain, 1e-4);
    EXPECT_NEAR(levelInStep(out, 60), 0, 1e-4);
    for (size_t i = 1; i < out.size(); ++i)
        ASSERT_LT(std::abs(out[i] - out[i - 1]), 0.01f) << i;
}

// The host allows two notes at a time. The third note replaces the quieter one of the first two.
TEST(Midi, ANewNoteStealsTheQuietestNote)
{
    MidiEngine midi;
    midi.info.maxpolyphony = 2;
    MidiFile song;
    song.track().control(0, 7, 127).note(0, 960, 60, 127).note(0, 960, 62, 64).note(480, 480, 64, 90).end(960);
    const Samples out = midi.render(song).left();
    const auto levelOf = [](float velocity) { return velocity * velocity / 127 / 127 * 0.5f * kCentreGain; };
    EXPECT_NEAR(levelInStep(out, 10), levelOf(127) + levelOf(64), 1e-4);
    EXPECT_NEAR(levelInStep(out, 60), levelOf(127) + levelOf(90), 1e-4);
}

// Four quiet notes play. Then four loud notes start. At first, these are even quieter, because their attack is slow.
// The loud notes must replace the quiet ones, and not each other.
TEST(Midi, ANoteIsNotStolenDuringItsAttack)
{
    DlsFile bank = bankWithWave(constantWave(0.1f));
    bank.instruments[0].articulation = {{0, 0, 0x206, timecents(0.5)}};
    MidiEngine midi(bank);
    midi.info.maxpolyphony = 4;
    MidiFile song;
    song.track().control(0, 7, 127);
    for (int i = 0; i < 4; ++i)
        song.track().note(0, 1900, 40 + i, 20).note(960, 900, 60 + i, 127);
    song.track().end(1920);
    EXPECT_NEAR(levelInStep(midi.render(song).left(), 160), 4 * 0.1f * kCentreGain, 0.01);
}

// The song has a note in its first half, and silence in its second half. At half speed, each round of the loop takes
// twice the time.
TEST(Midi, ASongLoopsAtItsEndAtAnySpeed)
{
    for (const float speed : {1.0f, 2.0f, 0.5f})
    {
        SCOPED_TRACE(speed);
        MidiEngine midi;
        MidiFile song(24);
        song.track().note(0, 12, 60).end(24); // half a second
        ZIRK::Sound *stream = nullptr;
        ASSERT_EQ(midi.open(song, ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL, &stream), ZIRK_OK);
        EXPECT_EQ(stream->setMusicSpeed(speed), ZIRK_OK);
        midi.engine.play(stream);
        const Samples out = midi.engine.renderBlocks(500).left();
        const int loopFrames = int(24000 / speed);
        for (int i = 0; i < 4; ++i)
        {
            EXPECT_GT(out[size_t(i * loopFrames + loopFrames / 4)], 0.1f) << "round " << i;
            EXPECT_EQ(out[size_t(i * loopFrames + loopFrames - 800)], 0) << "round " << i;
        }
        stream->release();
    }
}

// The loop ends in the middle of a note. The song must jump back to the start of the loop without a click.
TEST(Midi, ASongLoopsWithoutAClickInTheMiddleOfANote)
{
    MidiEngine midi(bankWithWave({.samples = sine(300, 44100, 44100, 0.8f), .sample = {.loopLength = 44100}}));
    MidiFile song;
    song.track().control(0, 7, 127).note(0, 4700, 61).end(4800);
    ZIRK::Sound *stream = nullptr;
    ASSERT_EQ(midi.open(song, ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL, &stream), ZIRK_OK);
    EXPECT_EQ(stream->setLoopPoints(20000, ZIRK_TIMEUNIT_PCM, 60049, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    midi.engine.play(stream);
    const Samples out = midi.engine.renderBlocks(300).left();
    for (size_t i = 1; i < out.size(); ++i)
        ASSERT_LT(std::abs(out[i] - out[i - 1]), 0.05f) << i;
    stream->release();
}

// After a seek, the output must be the same as if the song had been played up to the new position. This includes notes
// that started before that position, except for drum notes.
TEST(Midi, TheSongSoundsTheSameAfterASeek)
{
    DlsFile bank = bankWithWave({.samples = sine(300, 44100, 44100, 0.3f), .sample = {.loopLength = 44100}});
    bank.instruments[0].articulation = {{0, 0, 0x207, timecents(1)},
                                        {0, 0, 0x20A, 0}, // the sustain level is 0, so the note decays to silence
                                        {0, 0, 0x104, 0},
                                        {1, 0, 3, 50 * 65536}}; // a vibrato
    MidiFile song;
    MidiTrack &track = song.track();
    for (int i = 0; i < 40; ++i)
        track.note(i * 100, 350, 40 + i * 7 % 30, 60 + i)
            .event(i * 90, {0xE0, 0, i * 3})
            .tempo(i * 95, 400000 + 9000 * i);
    track.end(5000);
    MidiEngine midi(bank);
    const Signal wholeSong = midi.render(song);

    ZIRK::Sound *stream = nullptr;
    ASSERT_EQ(midi.open(song, ZIRK_CREATESTREAM, &stream), ZIRK_OK);
    for (int position : {100000, 100001, 150000, 777, 0, 60 * kStepFrames, wholeSong.frames() - 1000})
    {
        Signal afterSeek;
        afterSeek.samples.resize(2000);
        unsigned int bytesRead = 0;
        ASSERT_EQ(stream->seekData(unsigned(position)), ZIRK_OK);
        ASSERT_EQ(stream->readData(afterSeek.samples.data(), 8000, &bytesRead), ZIRK_OK);
        EXPECT_LT(difference(afterSeek.left(), wholeSong.left(position, position + 1000)), 1e-6) << position;
    }
    stream->release();
}

// The types of text in MIDI files: 1 any text, 2 copyright, 3 name of the track.
TEST(Midi, TextsOfTheFileBecomeTags)
{
    MidiFile song;
    song.track().text(0, 3, "Piano").text(0, 1, "Hello").text(1440, 1, "There").note(0, 480, 60, 90, 3).end(1920);
    song.track().text(0, 3, "Drums").text(0, 2, "Nobody").note(0, 480, 40, 90, 9);
    MidiEngine midi;
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(midi.open(song, ZIRK_CREATESTREAM, &sound), ZIRK_OK);
    const auto getTag = [&](const char *name, int index)
    {
        ZIRK_TAG found = {};
        EXPECT_EQ(sound->getTag(name, index, &found), ZIRK_OK) << name;
        return found;
    };
    const auto getNumber = [&](const char *name, int index) { return *static_cast<int *>(getTag(name, index).data); };
    EXPECT_STREQ(static_cast<char *>(getTag("Track 0 Name", 0).data), "Piano");
    EXPECT_STREQ(static_cast<char *>(getTag("Track 1 Name", 0).data), "Drums");
    EXPECT_STREQ(static_cast<char *>(getTag("Copyright", 0).data), "Nobody");
    EXPECT_STREQ(static_cast<char *>(getTag("Text", 1).data), "There");
    EXPECT_EQ(getTag("Text", 1).type, ZIRK_TAGTYPE_MIDI);
    EXPECT_EQ(getNumber("Text (Time Ms)", 1), 1500);
    EXPECT_EQ(getNumber("Number of channels", 0), 2);
    EXPECT_EQ(getNumber("Channel mask", 0), 1 << 3 | 1 << 9);
    int channels = 0;
    EXPECT_EQ(sound->getMusicNumChannels(&channels), ZIRK_OK);
    EXPECT_EQ(channels, 2);
    sound->release();
}

TEST(Midi, TheHostSetsSpeedAndVolumes)
{
    MidiFile song;
    song.track().control(0, 7, 127).note(0, 1920, 60).control(0, 7, 127, 1).note(960, 960, 60, 127, 1).end(1920);
    MidiEngine midi;
    ZIRK::Sound *stream = nullptr;
    ASSERT_EQ(midi.open(song, ZIRK_CREATESTREAM, &stream), ZIRK_OK);
    EXPECT_EQ(stream->setMusicSpeed(2), ZIRK_OK);
    EXPECT_EQ(stream->setMusicChannelVolume(0, 0.5f), ZIRK_OK);
    EXPECT_EQ(stream->setMusicChannelVolume(16, 0.5f), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(stream->setMusicChannelVolume(0, 1.5f), ZIRK_ERR_BAD_ARGUMENT);
    Signal heard;
    heard.samples.resize(2 * kRate);
    unsigned int bytesRead = 0;
    ASSERT_EQ(stream->seekData(0), ZIRK_OK);
    ASSERT_EQ(stream->readData(heard.samples.data(), unsigned(heard.samples.size() * 4), &bytesRead), ZIRK_OK);
    EXPECT_NEAR(levelInStep(heard.left(), 40), 0.25f * kCentreGain, 1e-4);
    // The second channel starts after one second of the song, which is half a second at double speed.
    EXPECT_NEAR(levelInStep(heard.left(), 50), 0.75f * kCentreGain, 1e-4);
    stream->release();
}

// The note is in its long release when the host sets the volume of its channel to 0 and back to 1.
TEST(Midi, ReleasedNotesAreHeardAgainAfterAMuteByTheHost)
{
    DlsFile bank = bankWithWave(constantWave());
    bank.instruments[0].articulation = {{0, 0, 0x209, timecents(8)}};
    MidiFile song;
    song.track().control(0, 7, 127).note(0, 480, 60).end(1920);
    MidiEngine midi(bank);
    ZIRK::Sound *stream = nullptr;
    ASSERT_EQ(midi.open(song, ZIRK_CREATESTREAM, &stream), ZIRK_OK);
    ASSERT_EQ(stream->seekData(0), ZIRK_OK);
    Signal heard;
    heard.samples.resize(kRate); // half a second in stereo
    for (const float volume : {1.0f, 0.0f, 1.0f})
    {
        EXPECT_EQ(stream->setMusicChannelVolume(0, volume), ZIRK_OK);
        unsigned int bytesRead = 0;
        ASSERT_EQ(stream->readData(heard.samples.data(), unsigned(heard.samples.size() * 4), &bytesRead), ZIRK_OK);
        EXPECT_EQ(heard.left().back() > 0.1f, volume > 0);
    }
    stream->release();
}

TEST(Midi, SongsShareABankUntilTheLastOneIsReleased)
{
    MidiEngine midi;
    MidiFile song;
    song.track().note(0, 480, 60).end(480);
    ZIRK::Sound *first = nullptr, *second = nullptr, *third = nullptr;
    ASSERT_EQ(midi.open(song, ZIRK_CREATESTREAM, &first), ZIRK_OK);
    std::remove(midi.info.dlsname); // from here on, songs can only use the bank that is already loaded
    EXPECT_EQ(midi.open(song, ZIRK_CREATESTREAM, &second), ZIRK_OK);
    first->release();
    second->release();
    EXPECT_EQ(midi.open(song, ZIRK_CREATESTREAM, &third), ZIRK_ERR_PLUGIN_NEEDS_RESOURCE);
}

TEST(Midi, NaNSamplesAreSilent)
{
    DlsWave wave = constantWave();
    wave.tag = 3; // IEEE floats
    wave.bits = 32;
    // DlsFile writes this value as 0x7FC00000, which is a NaN.
    wave.samples.assign(wave.samples.size(), 0x7FC0 / 32767.0f);
    MidiFile song;
    song.track().note(0, 480, 60).end(960);
    const Signal out = MidiEngine(bankWithWave(wave)).render(song);
    EXPECT_EQ(out.left(), silence(out.frames()));
}

TEST(Midi, ADamagedSongIsRefusedOrPlayedAsFarAsPossible)
{
    MidiFile song;
    song.track().control(0, 7, 127).note(0, 960, 60).note(960, 960, 60).end(1920);
    const std::string goodFile = song.bytes();
    // Returns `goodFile` with other bytes at `offset`.
    const auto replaceBytes = [&](size_t offset, const std::string &bytes)
    { return std::string(goodFile).replace(offset, bytes.size(), bytes); };
    struct
    {
        const char *fault;
        std::string bytes;
        ZIRK_RESULT result;
    } cases[] = {{"another kind of file", replaceBytes(3, "x"), ZIRK_ERR_FORMAT},
                 {"a header with 0 ticks per quarter note", replaceBytes(12, std::string(2, 0)), ZIRK_ERR_FORMAT},
                 {"no track", goodFile.substr(0, 14), ZIRK_ERR_FORMAT},
                 {"cut off in its last track", goodFile.substr(0, goodFile.size() - 9), ZIRK_OK},
                 {"a track longer than the file", replaceBytes(18, "\xFF\xFF\xFF\xFF"), ZIRK_OK},
                 {"more tracks than the header says", replaceBytes(10, std::string(2, 0)), ZIRK_OK}};
    MidiEngine midi;
    for (const auto &each : cases)
    {
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(midi.openBytes(each.bytes, ZIRK_CREATESAMPLE, &sound), each.result) << each.fault;
        if (sound)
            sound->release();
    }
    unsetenv("windir"); // Without `dlsname`, the engine looks for a bank in the folder that this variable names.
    midi.info.dlsname = nullptr;
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(midi.open(song, ZIRK_CREATESAMPLE, &sound), ZIRK_ERR_PLUGIN_NEEDS_RESOURCE);
}
