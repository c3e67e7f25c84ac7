// What the commands of IT modules do, measured in each tick. A note plays either a constant sample, so that the level
// of the output shows its volume and pan, or a sample that rises linearly, so that the slope of the output shows its
// pitch.
//
// A row such as "C-5 1 40 D04" contains a note, the number of its sample or instrument, the volume column, and a
// command (here D) with a parameter of two hexadecimal digits. A dot is an empty field, "===" releases a note, and
// "^^^" cuts it. In the volume column, 0 to 64 set the volume and 128 to 192 the pan; the other numbers are commands. A
// parameter of 0 repeats the previous parameter of the same command.
#include "codec/codec_test_support.h"
#include "music/codec_it.h"
#include "support/it_file.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <gtest/gtest.h>
#include <limits>
#include <numeric>

namespace
{
constexpr uint32_t kTickFrames = 960; // at 125 beats per minute

// What the output shows at the end of a tick.
struct TickMeasurement
{
    int volume = 0;       // 64: the full volume of one voice
    int pan = 0;          // 0 (left) to 63 (right)
    double semitones = 0; // relative to the sample's own pitch
};

// A constant signal at half of full scale. The sample loops.
ITFile::Sample constantSample()
{
    return {.frames = std::vector<int16_t>(1000, 16384), .loopEnd = 1000};
}
// A sample that rises from the lowest value to the highest one for some seconds.
ITFile::Sample risingSample()
{
    ITFile::Sample sample = {.frames = std::vector<int16_t>(65535)};
    std::iota(sample.frames.begin(), sample.frames.end(), int16_t(-32768));
    return sample;
}

// An open song that is played tick by tick.
class Song
{
public:
    explicit Song(const ITFile &file, ZIRK_MODE mode = ZIRK_ACCURATE_LENGTH)
        : mCodec(file.bytes(), CodecIT::getDescription(), mode)
    {
        EXPECT_EQ(mCodec.result, ZIRK_OK);
    }

    // Plays one tick. Measures the last frames of the tick, because the gain still changes in the first ones.
    TickMeasurement playTick()
    {
        std::vector<float> out(2 * kTickFrames);
        uint32_t framesRead = 0;
        EXPECT_EQ(mCodec->read(out.data(), kTickFrames, &framesRead), ZIRK_OK);
        const float *const lastTwoFrames = &out[2 * kTickFrames - 4];
        const double left = lastTwoFrames[2], right = lastTwoFrames[3], squaredLevel = left * left + right * right;
        TickMeasurement measured;
        measured.volume =
            // The sample is at half of full scale, and a voice has the gain 0.5. The two factors of 2 undo this.
            int(std::lround(std::sqrt(squaredLevel) * 2 * 2 * 64));
        measured.pan =
            squaredLevel > 0 ? int(std::lround((right * right - left * left) / squaredLevel * 31.5 + 31.5)) : 0;
        // The slope is measured over the last 800 frames (1600 samples) of the tick, where the gain is constant.
        constexpr int kSlopeSamples = 1600;
        const double gain = 0.5 * std::abs(left) / std::sqrt(squaredLevel);
        // How many frames of the sample are played in one frame of the output.
        const double sampleFramesPerFrame =
            (lastTwoFrames[2] - lastTwoFrames[2 - kSlopeSamples]) / (kSlopeSamples / 2) * 32768 / gain;
        measured.semitones = sampleFramesPerFrame > 0 ? 12 * std::log2(sampleFramesPerFrame * 48000 / 8363) : -100;
        return measured;
    }
    // Returns the volume in each of the next `count` ticks.
    std::vector<int> playTicks(int count)
    {
        std::vector<int> volumes;
        for (int i = 0; i < count; ++i)
            volumes.push_back(playTick().volume);
        return volumes;
    }
    uint32_t position(ZIRK_TIMEUNIT unit)
    {
        uint32_t position = 0;
        mCodec->getPosition(&position, unit);
        return position;
    }
    OpenCodec &codec() { return mCodec; }

private:
    OpenCodec mCodec;
};

// Each row lasts six ticks.
ITFile songOfOnePattern(const std::vector<std::string> &rows, const ITFile::Sample &sample = constantSample())
{
    ITFile file;
    file.samples = {sample};
    file.patterns = {rows};
    return file;
}
} // namespace

TEST(ITPlayer, CommandsChangeTheVolume)
{
    const struct
    {
        std::vector<std::string> rows;
        std::vector<int> volumes; // expected in each tick
    } cases[] = {
        {{"C-5 1"}, {64, 64, 64, 64, 64, 64}},
        // The volume column changes the volume once: 65 adds 0, 68 adds 3, and 78 subtracts 3.
        {{"C-5 1 40", ". . 65", ". . 68", ". . 78"}, {40, 40, 40, 40, 40, 40, 40, 40, 40, 40, 40, 40, //
                                                      43, 43, 43, 43, 43, 43, 40, 40, 40, 40, 40, 40}},
        // D slides the volume in each tick after the first: down by the second digit, or up by the first one. If the
        // other digit is F, the volume changes only once, in the first tick of the row.
        {{"C-5 1 40 D04", ". . . D00"}, {40, 36, 32, 28, 24, 20, 20, 16, 12, 8, 4, 0}},
        {{"C-5 1 40 D40", ". . . DF4"}, {40, 44, 48, 52, 56, 60, 56, 56, 56, 56, 56, 56}},
        // In the volume column, 97 slides the volume down by 2 in each tick after the first.
        {{"C-5 1 40", ". . . D4F", ". . 97"}, {40, 40, 40, 40, 40, 40, 44, 44, 44, 44, 44, 44, 44, 42, 40, 38, 36, 34}},
        // M sets the volume of the channel (full: 0x40), N slides it.
        {{"C-5 1 32 M20", ". . . N0F"}, {16, 16, 16, 16, 16, 16, 16, 9, 1, 0, 0, 0}},
        // V sets the global volume (full: 0x80), W slides it.
        {{"C-5 1 32 V40", ". . . WF8", ". . . W40"},
         {16, 16, 16, 16, 16, 16, 14, 14, 14, 14, 14, 14, //
          14, 15, 16, 17, 18, 19}},
        // I10 plays the note for two ticks. Then the note is silent until the next row.
        {{"C-5 1 . I10", ". . . I00"}, {64, 64, 0, 0, 0, 0, 64, 64, 0, 0, 0, 0}},
        // SC2 cuts the note after two ticks.
        {{"C-5 1 . SC2"}, {64, 64, 0, 0, 0, 0}},
        {{"C-5 1", "^^^"}, {64, 64, 64, 64, 64, 64, 0, 0, 0, 0, 0, 0}},
        // SD3 starts the note three ticks late. SD9 would start it after the end of its row, so this note is never
        // heard.
        {{"C-5 1 . SD3", "C-5 1 20 SD9"}, {0, 0, 0, 64, 64, 64, 64, 64, 64, 64, 64, 64}},
        // Q52 starts the note again after every two ticks, each time with 16 less volume.
        {{"C-5 1 40 Q52", ". . . Q02"}, {40, 40, 24, 24, 8, 8, 8, 8, 8, 8, 8, 8}},
        // R is a tremolo: speed 4, depth 4.
        {{"C-5 1 32 R44"}, {32, 38, 43, 46, 47, 46}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(Song(songOfOnePattern(c.rows)).playTicks(int(c.volumes.size())), c.volumes) << c.rows[0];
}

// With the flag 8, slides change the pitch in steps of 1/64 semitone. Without this flag, they change the period of the
// note, which is inversely proportional to the frequency.
TEST(ITPlayer, CommandsChangeThePitch)
{
    // Converts a period to semitones above middle C, whose period is 1712.
    const auto semitonesOfPeriod = [](double period) { return 12 * std::log2(1712 / period); };
    const struct
    {
        std::vector<std::string> rows;
        std::vector<double> semitones; // expected in each tick
        int flags = 8;
    } cases[] = {
        {{"C-5 1", "E-5 1"}, {0, 0, 0, 0, 0, 0, 4, 4}},
        // E slides the pitch down and F slides it up, by 4/64 semitone for each unit of the parameter. With F as the
        // first digit, the pitch changes only once.
        {{"C-5 1 . E10", ". . . E00", ". . . FF4"}, {0, -1, -2, -3, -4, -5, -5, -6, -7, -8, -9, -10, -9.75, -9.75}},
        // With E as the first digit, the pitch changes once, by 1/64 semitone for each unit.
        {{"C-5 1 . FE4"}, {0.0625, 0.0625}},
        // G slides from the old note to the new one.
        {{"C-5 1", "E-5 . . G10", "C-5 . . G00"}, {0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 4, 4, 3, 2, 1, 0, 0}},
        // J is an arpeggio: in turn the note itself, 4 semitones higher, and 7 semitones higher.
        {{"C-5 1 . J47"}, {0, 4, 7, 0, 4, 7}},
        // The volume column slides the pitch up (117) or down (107).
        {{"C-5 1 117", ". . 107"}, {0.5, 1, 1.5, 2, 2.5, 3, 2.5, 2, 1.5, 1, 0.5, 0}},
        // Both store their parameter for E and F, which have a quarter of the step. 115 and 105 repeat a parameter.
        {{"C-5 1 119", ". . . F00", ". . . F08", ". . 115"},
         {1, 2, 3, 4, 5, 6, 6, 6.25, 6.5, 6.75, 7, 7.25, 7.25, 7.75, 8.25, 8.75, 9.25, 9.75, 11.75, 13.75}},
        // The volume column can't repeat a fine slide.
        {{"C-5 1 . FF4", ". . 115", ". . 105"},
         {0.25, 0.25, 0.25, 0.25, 0.25, 0.25, 0.25, 0.25, 0.25, 0.25, 0.25, 0.25, 0.25}},
        // H is a vibrato: speed 8, depth 8.
        {{"C-5 1 . H88"}, {0, 22 / 64., 30 / 64., -22 / 64., 0, -22 / 64.}},
        // In the following cases, the last number switches the flag 8 off.
        {{"C-5 1"}, {0, 0}, 0},
        {{"C-5 1 . F10", "C-6 1"},
         {0, semitonesOfPeriod(1712 - 64), semitonesOfPeriod(1712 - 128), semitonesOfPeriod(1712 - 192)},
         0},
        {{"C-5 1 . J0C"}, {0, 0, 12}, 0},
    };
    for (const auto &c : cases)
    {
        ITFile file = songOfOnePattern(c.rows, risingSample());
        file.flags = c.flags;
        Song song(file);
        for (size_t i = 0; i < c.semitones.size(); ++i)
            EXPECT_NEAR(song.playTick().semitones, c.semitones[i], 0.02) << c.rows[0] << ", tick " << i;
    }
}

TEST(ITPlayer, CommandsChangeThePan)
{
    const struct
    {
        std::vector<std::string> rows;
        std::vector<int> pans; // expected in each tick
    } cases[] = {
        // The volume column sets the pan to the left (128), X sets it to the middle (80).
        {{"C-5 1", ". . 128", ". . . X80"}, {32, 32, 32, 32, 32, 32, 0, 0, 0, 0, 0, 0, 32}},
        // S8 sets the pan. P slides it to the right by the second digit, or to the left by the first one.
        {{"C-5 1 . S84", ". . . P04", ". . . P20"}, {16, 16, 16, 16, 16, 16, 16, 20, 24, 28, 32, 36, 36, 34, 32}},
    };
    for (const auto &c : cases)
    {
        Song song(songOfOnePattern(c.rows));
        for (size_t i = 0; i < c.pans.size(); ++i)
            EXPECT_EQ(song.playTick().pan, c.pans[i]) << c.rows[0] << ", tick " << i;
    }
    ITFile surround = songOfOnePattern({"C-5 1"});
    surround.pans = {{0, 100}}; // 100 means surround, which is played in the middle
    EXPECT_EQ(Song(surround).playTick().pan, 32);
}

// The second half of the sample is silent. The command O in the second row would start a note in that half, but this
// row has no note. So the third row must play from the start of the sample.
TEST(ITPlayer, AnOffsetAppliesOnlyToTheNoteOfItsRow)
{
    ITFile::Sample halfSilentSample = {.frames = std::vector<int16_t>(0x4000)};
    std::fill_n(halfSilentSample.frames.begin(), 0x2000, int16_t(16384));
    for (const bool hasInstruments : {false, true})
    {
        ITFile file = songOfOnePattern({"C-5 1", ". . . O28", "C-5 1", "C-5 1 . O28"}, halfSilentSample);
        file.speed = 1;
        file.instruments.resize(hasInstruments);
        EXPECT_EQ(Song(file).playTicks(4), (std::vector<int>{64, 64, 64, 0}));
    }
}

// In the first row, a command moves the pitch or the pan away from the value of the note, and the short sample ends.
// The second note uses the same voice, but must not begin with the moved pitch or pan.
TEST(ITPlayer, BeginsEachNoteAtItsOwnPitchAndPan)
{
    ITFile::Sample shortSample = risingSample();
    shortSample.frames.resize(250);
    for (const char *firstRow : {"C-5 1 . J0C", "C-5 1 . Y4F"})
    {
        ITFile file = songOfOnePattern({firstRow, "C-5 1"}, shortSample);
        Song song(file);
        song.playTicks(6);
        const TickMeasurement measured = song.playTick();
        EXPECT_NEAR(measured.semitones, 0, 0.02) << firstRow;
        EXPECT_EQ(measured.pan, 32) << firstRow;
    }
}

// The orders are the list of patterns that the song plays. Each of the three patterns has three rows of one tick.
TEST(ITPlayer, PlaysTheRowsInTheOrderOfTheSong)
{
    const struct
    {
        std::vector<int> orders;
        std::vector<std::pair<int, const char *>> firstRows; // the number of a pattern, and what its first row contains
        std::vector<int> rows;                               // expected, as 10 * order + row
    } cases[] = {
        {{0, 1}, {}, {0, 1, 2, 10, 11, 12}},
        // The player skips the order 254, and the order 255 ends the song.
        {{0, 254, 1, 255, 255}, {}, {0, 1, 2, 20, 21, 22}},
        // B jumps to an order. If the song does not have this order, B jumps to the first one. A jump backwards ends
        // the song.
        {{0, 1, 2}, {{0, ". . . B02"}}, {0, 20, 21, 22}},
        {{0, 1, 2}, {{0, ". . . B99"}}, {0}},
        // C continues at a row of the next order.
        {{0, 1}, {{0, ". . . C01"}}, {0, 11, 12}},
        {{0, 1}, {{0, ". . . C03"}}, {0, 10, 11, 12}}, // the target row doesn't exist
        // Both commands in one row, on two channels: C sets the row only if B comes first.
        {{0, 1, 2}, {{0, ". . . B02 | . . . C01"}}, {0, 21, 22}},
        {{0, 1, 2}, {{0, ". . . C01 | . . . B02"}}, {0, 20, 21, 22}},
        // The order 255 is the end of the first song. The command B02 jumps to a second song, which begins after this
        // order.
        {{0, 255, 1, 2, 255}, {{0, ". . . B02"}, {2, ". . . C00"}}, {0, 20, 21, 22, 30}},
        // SE repeats its row, S6 makes its row longer by some ticks, and A sets the number of ticks from its row on.
        {{0}, {{0, ". . . SE2"}}, {0, 0, 0, 1, 2}},
        {{0}, {{0, ". . . S63"}}, {0, 0, 0, 0, 1, 2}},
        {{0}, {{0, ". . . A03"}}, {0, 0, 0, 1, 1, 1, 2, 2, 2}},
    };
    for (const auto &c : cases)
    {
        ITFile file = songOfOnePattern({});
        file.speed = 1;
        file.orders = c.orders;
        file.patterns.assign(3, {"", "", ""});
        for (const auto &[pattern, row] : c.firstRows)
            file.patterns[pattern][0] = row;
        Song song(file);
        EXPECT_EQ(song.codec().format.lengthpcm, kTickFrames * c.rows.size()) << &c - cases;
        std::vector<int> rows;
        for (size_t i = 0; i < c.rows.size(); ++i)
        {
            song.playTick();
            rows.push_back(int(10 * song.position(ZIRK_TIMEUNIT_ORDER) + song.position(ZIRK_TIMEUNIT_ROW)));
        }
        EXPECT_EQ(rows, c.rows) << &c - cases;
    }
}

// The command SB0 marks the start of a loop, and SB2 jumps back to this mark twice.
TEST(ITPlayer, CommandsRepeatRows)
{
    const struct
    {
        std::vector<ITFile::Pattern> patterns;
        uint32_t rowCount; // expected length of the song
    } cases[] = {
        {{{". . . SB0", "", ". . . SB2"}}, 3 * 3},
        // Without a mark, a loop starts at the first row of its pattern, or after the last loop of this pattern.
        {{{"", ". . . SB1"}, {"", ". . . SB1", ". . . SB1"}}, 2 * 2 + 2 * 2 + 2},
    };
    for (const auto &c : cases)
    {
        ITFile file = songOfOnePattern({});
        file.speed = 1;
        file.patterns = c.patterns;
        file.orders.resize(c.patterns.size());
        std::iota(file.orders.begin(), file.orders.end(), 0);
        EXPECT_EQ(Song(file).codec().format.lengthpcm, c.rowCount * kTickFrames) << &c - cases;
    }
}

// The command T sets the tempo in beats per minute. T0x slows the song down by x in each tick, T1x speeds it up. At 125
// beats per minute a tick has 960 frames, at 120 it has 1000.
TEST(ITPlayer, CommandsSetOrSlideTheTempo)
{
    const struct
    {
        const char *command;
        uint32_t frames; // expected length of the song, which has one row of six ticks
    } cases[] = {
        {"T78", 6000}, {"T05", 1000 + 1043 + 1090 + 1142 + 1200 + 1263}, {"T1F", 857 + 774 + 705 + 648 + 600 + 558}};
    for (const auto &c : cases)
        EXPECT_EQ(Song(songOfOnePattern({std::string(". . . ") + c.command})).codec().format.lengthpcm, c.frames)
            << c.command;
}

// --- Instruments

namespace
{
// Returns a song in which each row lasts three ticks. The notes choose an instrument by its number.
ITFile songWithInstruments(const std::vector<ITFile::Instrument> &instruments, const std::vector<std::string> &rows)
{
    ITFile file = songOfOnePattern(rows);
    file.instruments = instruments;
    file.speed = 3;
    return file;
}
} // namespace

// An instrument decides what happens to its old note when the channel plays a new one. The new note has the volume 0,
// so only the old note is heard.
TEST(ITPlayer, FollowsTheNewNoteActionOfEachInstrument)
{
    enum // values of `newNote`
    {
        CUT,
        CONTINUE,
        NOTE_OFF,
        FADE
    };
    const struct
    {
        ITFile::Instrument instrument;
        const char *secondRow;
        std::vector<int> volumes; // expected in each tick from the second row on
    } cases[] = {
        {{.newNote = CUT}, "D-5 1 0", {0, 0, 0}},
        {{.newNote = CONTINUE}, "D-5 1 0", {64, 64, 64}},
        {{.newNote = NOTE_OFF, .fadeout = 256}, "D-5 1 0", {48, 32, 16, 0}},
        {{.newNote = FADE, .fadeout = 256}, "D-5 1 0", {48, 32, 16, 0}},
        // The instrument can end an old note that is a duplicate of the new one. `duplicate` tells what the two notes
        // must have in common: 1 the key, 2 the sample, 3 the instrument. `duplicateAction` is 0 to cut the old note, 1
        // to release it, and 2 to fade it out.
        {{.newNote = CONTINUE, .duplicate = 1}, "D-5 1 0", {64, 64, 64}},
        {{.newNote = CONTINUE, .duplicate = 1}, "C-5 1 0", {0, 0, 0}},
        {{.newNote = CONTINUE, .duplicate = 2, .duplicateAction = 2, .fadeout = 256}, "D-5 1 0", {48, 32, 16, 0}},
        {{.newNote = CONTINUE, .duplicate = 3, .duplicateAction = 1, .fadeout = 512}, "D-5 1 0", {32, 0}},
        {{.newNote = CUT}, "D-5 1 0 S74", {0, 0, 0}}, // S74 sets the action of the second note, not of the first
        {{.newNote = CONTINUE}, "===", {64, 64}}, // released, but an instrument without a fadeout continues to sound
        {{.fadeout = 512}, "===", {32, 0}},
    };
    for (const auto &c : cases)
    {
        // S70 in the third row cuts the old note if it still plays.
        Song song(songWithInstruments({c.instrument}, {"C-5 1", c.secondRow, ". . . S70"}));
        song.playTicks(3);
        EXPECT_EQ(song.playTicks(int(c.volumes.size())), c.volumes) << c.secondRow << " after " << c.instrument.newNote;
    }
}

// A background note is an old note that continues while its channel plays a new one. The command S70 cuts it.
TEST(ITPlayer, ACommandEndsBackgroundNotes)
{
    Song song(songWithInstruments({{.newNote = 1}}, {"C-5 1", "D-5 1 0", ". . . S70"}));
    EXPECT_EQ(song.playTicks(8), (std::vector<int>{64, 64, 64, 64, 64, 64, 0, 0}));
}

// The first note continues in the background when the second one starts. "^^^" cuts only the second note.
TEST(ITPlayer, ANoteCutDoesNotEndBackgroundNotes)
{
    Song song(songWithInstruments({{.newNote = 1}}, {"C-5 1", "D-5 1 0", "^^^", "", ""}));
    EXPECT_EQ(song.playTicks(15), std::vector<int>(15, 64));
}

// Notes of volume 1 continue in the background until no voice is free. The last row also plays a note of volume 64.
// This note must be heard together with the quiet ones.
TEST(ITPlayer, ANewNoteStealsABackgroundNoteWhenNoVoiceIsFree)
{
    ITFile file = songWithInstruments({{.newNote = 1}}, ITFile::Pattern(100, "C-5 1 1"));
    file.patterns[0].back() = "C-5 1 1 | C-5 1 64";
    file.speed = 1;
    Song song(file);
    song.playTicks(99);
    EXPECT_GT(song.playTick().volume, 100);
}

// The flags of an envelope: 1 on, 2 with a loop, 4 with a sustain loop, which repeats until the note is released. A
// node is a tick and a volume. `loop` contains the first and the last node of the loop, and then those of the sustain
// loop.
TEST(ITPlayer, TheVolumeFollowsItsEnvelope)
{
    const struct
    {
        ITFile::Envelope envelope;
        const char *secondRow;    // played after six ticks
        std::vector<int> volumes; // expected in each tick
    } cases[] = {
        {{.flags = 1, .nodes = {{0, 64}, {4, 0}}}, "", {64, 48, 32, 16, 0, 0}},
        // Two nodes at tick 2: the volume jumps.
        {{.flags = 1, .nodes = {{0, 0}, {2, 32}, {2, 64}, {3, 16}}}, "", {0, 16, 64, 16, 16, 16}},
        // A loop between two nodes. Its first round ends one tick early, so the envelope does not reach 48 in that
        // round.
        {{.flags = 3, .nodes = {{0, 16}, {2, 48}}, .loop = {0, 1}}, "", {16, 32, 16, 32, 48, 16}},
        // The envelope waits at its second node until the second row releases the note.
        {{.flags = 5, .nodes = {{0, 64}, {1, 32}, {3, 0}}, .loop = {0, 0, 1, 1}},
         "===",
         {64, 32, 32, 32, 32, 32, 32, 16, 0, 0}},
        {{.flags = 0, .nodes = {{0, 0}, {1, 0}}}, "", {64, 64}}, // switched off
        {{.flags = 1, .nodes = {{0, 0}}}, "", {64, 64}},         // an envelope of a single node has no effect
    };
    for (const auto &c : cases)
    {
        ITFile file = songWithInstruments({{.volumeEnvelope = c.envelope}}, {"C-5 1", c.secondRow});
        file.speed = 6;
        EXPECT_EQ(Song(file).playTicks(int(c.volumes.size())), c.volumes) << c.envelope.flags;
    }
}

// An envelope with the flag 8 continues where that of the previous note was. The previous note was still rising. The
// next node of the new envelope comes much later.
TEST(ITPlayer, ACarriedEnvelopeDoesNotRiseAboveTheFullVolume)
{
    ITFile file = songWithInstruments({{.volumeEnvelope = {.flags = 1, .nodes = {{0, 0}, {4, 64}}}},
                                       {.newNote = 1, .volumeEnvelope = {.flags = 9, .nodes = {{0, 64}, {100, 64}}}}},
                                      {"C-5 1", ". .", "C-5 2"});
    file.speed = 1;
    file.patterns[0].resize(64);
    EXPECT_EQ(Song(file).playTicks(8), (std::vector{0, 16, 32, 48, 64, 64, 64, 64}));
}

// The first note continues in the background, so the second note gets a voice of its own. With the flag 8, its envelope
// still continues where that of the first note is.
TEST(ITPlayer, ACarriedEnvelopeAlsoContinuesInANewVoice)
{
    ITFile file = songWithInstruments({{.newNote = 1, .volumeEnvelope = {.flags = 9, .nodes = {{0, 64}, {4, 0}}}}},
                                      {"C-5 1", "C-5 1"});
    EXPECT_EQ(Song(file).playTicks(6), (std::vector{64, 48, 32, 16 + 16, 0, 0}));
}

// From the second tick on, the pan envelope is at the left, and the pitch envelope raises the pitch by 24 half
// semitones.
TEST(ITPlayer, PitchAndPanFollowTheirEnvelopes)
{
    ITFile file = songWithInstruments({{.panEnvelope = {.flags = 1, .nodes = {{0, 0}, {1, -32}}},
                                        .pitchEnvelope = {.flags = 1, .nodes = {{0, 0}, {1, 24}}}}},
                                      {"C-5 1"});
    file.samples = {risingSample()};
    for (const int flags : {8, 0}) // with linear pitch, and with periods
    {
        file.flags = flags;
        Song song(file);
        for (const auto &[pan, semitones] : {std::pair{32, 0}, {0, 12}, {0, 12}})
        {
            const TickMeasurement measured = song.playTick();
            EXPECT_EQ(measured.pan, pan);
            EXPECT_NEAR(measured.semitones, semitones, 0.02);
        }
    }
}

// Above its cutoff, a two-pole lowpass attenuates a tone by the square of frequency / cutoff.
TEST(ITPlayer, FiltersLikeATwoPoleLowpass)
{
    constexpr int kPeriodFrames = 8;
    ITFile::Sample tone = {
        .frames = std::vector<int16_t>(8 * kPeriodFrames), .loopEnd = 8 * kPeriodFrames, .rate = 48000};
    for (size_t i = 0; i < tone.frames.size(); ++i)
        tone.frames[i] = int16_t(16000 * std::sin(2 * M_PI * double(i) / kPeriodFrames));
    // Returns the level of the second tick. Only ratios of these levels matter.
    const auto playAndMeasureLevel = [&](const ITFile::Instrument &instrument, int flags)
    {
        ITFile file = songWithInstruments({instrument}, {"C-5 1"});
        file.samples = {tone};
        file.flags = flags;
        Song song(file);
        std::vector<float> out(2 * 2 * kTickFrames);
        uint32_t framesRead = 0;
        song.codec()->read(out.data(), 2 * kTickFrames, &framesRead);
        return std::sqrt(std::inner_product(out.end() - kTickFrames, out.end(), out.end() - kTickFrames, 0.0));
    };
    const double unfilteredLevel = playAndMeasureLevel({}, 8), toneHz = 48000 / kPeriodFrames;
    const struct
    {
        int cutoff; // as the instrument stores it: 0 to 127, plus 128 to turn the filter on
        int flags;  // 0x1000: the filter has a wider range
        double cutoffHz;
    } cases[] = {{0xC0, 8, 110 * std::exp2(512 * 64 / 12288. + 0.25)},
                 {0xC0, 0x1008, 110 * std::exp2(512 * 64 / 10240. + 0.25)}};
    for (const auto &c : cases)
        EXPECT_NEAR(20 * std::log10(playAndMeasureLevel({.cutoff = c.cutoff}, c.flags) / unfilteredLevel),
                    40 * std::log10(c.cutoffHz / toneHz), 2);
    EXPECT_EQ(playAndMeasureLevel({.cutoff = 0xFF}, 8), unfilteredLevel); // a fully open filter is bypassed
    // An envelope with the flag 128 controls the filter. An instrument with such an envelope always uses the filter,
    // also without the 128 in its cutoff.
    for (const int cutoff : {0xFF, 0x7F, 0})
        EXPECT_LT(
            playAndMeasureLevel({.cutoff = cutoff, .pitchEnvelope = {.flags = 129, .nodes = {{0, -32}, {9, -32}}}}, 8),
            0.01 * unfilteredLevel);
}

// The sample ends in the middle of a tick. If the end of a block cut off the filter, the size of the blocks would be
// heard.
TEST(ITPlayer, AFilterRingsAfterTheEndOfItsSample)
{
    ITFile file = songWithInstruments({{.cutoff = 0xC0, .resonance = 127}}, {"C-5 1"});
    file.samples = {{.frames = std::vector<int16_t>(500, 16384), .rate = 48000}};
    const std::string expected = Song(file).codec().read(kTickFrames, kTickFrames);
    EXPECT_TRUE(Song(file).codec().read(120, kTickFrames) == expected);
}

// The samples loop, so they would excite their filters for ever. The second row lasts 255 ticks.
TEST(ITPlayer, NotesThatWereCutCostNoTime)
{
    std::string notes = "C-5 1", cuts = "^^^ . . AFF";
    for (int i = 1; i < 32; ++i)
        notes += " | C-5 1", cuts += " | ^^^";
    const auto measureSilence = [&](int cutoff)
    {
        std::clock_t shortest = std::numeric_limits<std::clock_t>::max(); // a busy machine only makes it longer
        for (int i = 0; i < 20; ++i)
        {
            Song song(songWithInstruments({{.cutoff = cutoff}}, {notes, cuts}));
            song.playTicks(10);
            const std::clock_t start = std::clock();
            song.playTicks(200);
            shortest = std::min(shortest, std::clock() - start);
        }
        return shortest;
    };
    EXPECT_LT(measureSilence(0xC0), 3 * measureSilence(0));
}

// After a seek forwards, the output must be the same as without the seek. A seek backwards does not restore the notes
// that were sounding at the target, so the output is the same only from the next note on.
TEST(ITPlayer, SeeksToTheExactFrame)
{
    ITFile file = songOfOnePattern({"C-5 1 . H84", "E-5 1 . D04", "G-5 1 . T60", "", "C-6 1"}, risingSample());
    file.speed = 3;
    constexpr uint32_t kSongFrames = 20000, kTargetFrame = 7777, kLastNoteFrame = 2 * 3 * kTickFrames + 2 * 3 * 1250,
                       kFadeFrames = 64;
    Song song(file);
    const std::string wholeSong = song.codec().read(1000, kSongFrames);
    const struct
    {
        // Where the song is when the host seeks to kTargetFrame, and from where on the output must be the same.
        uint32_t frameBeforeSeek, firstEqualFrame;
    } cases[] = {{0, kTargetFrame},
                 {kTargetFrame - 1, kTargetFrame},
                 {kTargetFrame, kTargetFrame},
                 {kSongFrames, kLastNoteFrame + kFadeFrames}};
    for (const auto &c : cases)
    {
        Song seekingSong(file);
        seekingSong.codec().read(1000, c.frameBeforeSeek);
        EXPECT_EQ(seekingSong.codec()->setPosition(0, kTargetFrame, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        const std::string framesAfterSeek = seekingSong.codec().read(1000, kSongFrames - kTargetFrame);
        EXPECT_TRUE(framesAfterSeek.substr(8 * (c.firstEqualFrame - kTargetFrame)) ==
                    wholeSong.substr(8 * c.firstEqualFrame))
            << c.frameBeforeSeek;
    }
    EXPECT_EQ(song.codec()->setPosition(0, 1, ZIRK_TIMEUNIT_ORDER), ZIRK_ERR_BAD_POSITION);
}

// W00 repeats the last slide of the global volume. At the start of the song, there is none.
TEST(ITPlayer, ASeekToTheStartForgetsTheGlobalVolumeSlide)
{
    Song song(songOfOnePattern({"C-5 1 . W00", ". . . W01"}));
    const std::vector<int> volumes = song.playTicks(12);
    EXPECT_EQ(song.codec()->setPosition(0, 0, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(song.playTicks(12), volumes);
}
