// What the commands of IT modules do, measured in each tick. A note plays either a constant sample, so that the level
// of the output shows its volume and pan, or a sample that rises linearly, so that the slope of the output shows its
// pitch.
#include "codec/codec_test_support.h"
#include "music/codec_it.h"
#include "support/it_file.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numeric>

namespace
{
constexpr uint32_t kTick = 960; // frames at 125 beats per minute

struct TickMeasurement
{
    int volume = 0;       // 0 to 64: the volume of a single voice
    int pan = 0;          // 0 (left) to 63 (right)
    double semitones = 0; // relative to the sample's own pitch
};

ITFile::Sample constantSample()
{
    return {.frames = std::vector<int16_t>(1000, 16384), .loopEnd = 1000};
}
// A rising line that lasts for some seconds.
ITFile::Sample risingSample()
{
    ITFile::Sample sample = {.frames = std::vector<int16_t>(65535)};
    std::iota(sample.frames.begin(), sample.frames.end(), int16_t(-32768));
    return sample;
}

class Song
{
public:
    explicit Song(const ITFile &file, ZIRK_MODE mode = ZIRK_ACCURATE_LENGTH)
        : mCodec(file.bytes(), CodecIT::getDescription(), mode)
    {
        EXPECT_EQ(mCodec.result, ZIRK_OK);
    }

    // Plays one tick and measures its last frames, where the ramps from the start of the tick are over.
    TickMeasurement playTick()
    {
        std::vector<float> out(2 * kTick);
        uint32_t framesRead = 0;
        EXPECT_EQ(mCodec->read(out.data(), kTick, &framesRead), ZIRK_OK);
        const float *const lastTwoFrames = &out[2 * kTick - 4];
        const double left = lastTwoFrames[2], right = lastTwoFrames[3], squaredLevel = left * left + right * right;
        TickMeasurement measured;
        measured.volume =
            // One factor 2 for the sample, at half of full scale, one for the voice's gain of 0.5.
            int(std::lround(std::sqrt(squaredLevel) * 2 * 2 * 64));
        measured.pan =
            squaredLevel > 0 ? int(std::lround((right * right - left * left) / squaredLevel * 31.5 + 31.5)) : 0;
        constexpr int kSlopeSamples = 1600; // interleaved samples at the end of the tick, behind the ramp
        const double gain = 0.5 * std::abs(left) / std::sqrt(squaredLevel);
        // Frames of the sample per output frame.
        const double sampleFramesPerFrame =
            (lastTwoFrames[2] - lastTwoFrames[2 - kSlopeSamples]) / (kSlopeSamples / 2) * 32768 / gain;
        measured.semitones = sampleFramesPerFrame > 0 ? 12 * std::log2(sampleFramesPerFrame * 48000 / 8363) : -100;
        return measured;
    }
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

// A song of one pattern, with six ticks per row.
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
        std::vector<int> volumes; // in each tick
    } cases[] = {
        {{"C-5 1"}, {64, 64, 64, 64, 64, 64}},
        {{"C-5 1 40", ". . 65", ". . 68", ". . 78"}, {40, 40, 40, 40, 40, 40, 40, 40, 40, 40, 40, 40, //
                                                      43, 43, 43, 43, 43, 43, 40, 40, 40, 40, 40, 40}},
        {{"C-5 1 40 D04", ". . . D00"}, {40, 36, 32, 28, 24, 20, 20, 16, 12, 8, 4, 0}},
        {{"C-5 1 40 D40", ". . . DF4"}, {40, 44, 48, 52, 56, 60, 56, 56, 56, 56, 56, 56}},
        {{"C-5 1 40", ". . . D4F", ". . 97"}, {40, 40, 40, 40, 40, 40, 44, 44, 44, 44, 44, 44, 44, 42, 40, 38, 36, 34}},
        {{"C-5 1 32 M20", ". . . N0F"}, {16, 16, 16, 16, 16, 16, 16, 9, 1, 0, 0, 0}},
        {{"C-5 1 32 V40", ". . . WF8", ". . . W40"},
         {16, 16, 16, 16, 16, 16, 14, 14, 14, 14, 14, 14, //
          14, 15, 16, 17, 18, 19}},
        {{"C-5 1 . I10", ". . . I00"}, {64, 64, 0, 0, 0, 0, 64, 64, 0, 0, 0, 0}},
        {{"C-5 1 . SC2"}, {64, 64, 0, 0, 0, 0}},
        {{"C-5 1", "^^^"}, {64, 64, 64, 64, 64, 64, 0, 0, 0, 0, 0, 0}},
        {{"C-5 1 . SD3", "C-5 1 20 SD9"}, {0, 0, 0, 64, 64, 64, 64, 64, 64, 64, 64, 64}},
        {{"C-5 1 40 Q52", ". . . Q02"}, {40, 40, 24, 24, 8, 8, 8, 8, 8, 8, 8, 8}},
        {{"C-5 1 32 R44"}, {32, 38, 43, 46, 47, 46}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(Song(songOfOnePattern(c.rows)).playTicks(int(c.volumes.size())), c.volumes) << c.rows[0];
}

// Linear periods have 64 steps per semitone. Those in units of the clock are compared with their formula.
TEST(ITPlayer, CommandsChangeThePitch)
{
    // Converts a period in units of the clock to semitones above middle C, whose period is 1712.
    const auto semitonesOfPeriod = [](double period) { return 12 * std::log2(1712 / period); };
    const struct
    {
        std::vector<std::string> rows;
        std::vector<double> semitones;
        int flags = 8;
    } cases[] = {
        {{"C-5 1", "E-5 1"}, {0, 0, 0, 0, 0, 0, 4, 4}},
        {{"C-5 1 . E10", ". . . E00", ". . . FF4"}, {0, -1, -2, -3, -4, -5, -5, -6, -7, -8, -9, -10, -9.75, -9.75}},
        {{"C-5 1 . FE4"}, {0.0625, 0.0625}},
        {{"C-5 1", "E-5 . . G10", "C-5 . . G00"}, {0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 4, 4, 3, 2, 1, 0, 0}},
        {{"C-5 1 . J47"}, {0, 4, 7, 0, 4, 7}},
        {{"C-5 1 117", ". . 107"}, {0.5, 1, 1.5, 2, 2.5, 3, 2.5, 2, 1.5, 1, 0.5, 0}},
        {{"C-5 1 . H88"}, {0, 22 / 64., 30 / 64., -22 / 64., 0, -22 / 64.}},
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
        std::vector<int> pans;
    } cases[] = {
        {{"C-5 1", ". . 128", ". . . X80"}, {32, 32, 32, 32, 32, 32, 0, 0, 0, 0, 0, 0, 32}},
        {{"C-5 1 . S84", ". . . P04", ". . . P20"}, {16, 16, 16, 16, 16, 16, 16, 20, 24, 28, 32, 36, 36, 34, 32}},
    };
    for (const auto &c : cases)
    {
        Song song(songOfOnePattern(c.rows));
        for (size_t i = 0; i < c.pans.size(); ++i)
            EXPECT_EQ(song.playTick().pan, c.pans[i]) << c.rows[0] << ", tick " << i;
    }
    ITFile surround = songOfOnePattern({"C-5 1"});
    surround.pans = {{0, 100}};
    EXPECT_EQ(Song(surround).playTick().pan, 32);
}

// The second row sets the offset to the silent half of the sample, but has no note: it must have no effect.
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

// The first note ends while its pitch or pan is changed, and the second one takes over its voice.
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

// Each pattern has three rows of one tick each.
TEST(ITPlayer, PlaysTheRowsInTheOrderOfTheSong)
{
    const struct
    {
        std::vector<int> orders;
        std::vector<std::pair<int, const char *>> firstRows; // patterns with another first row: number, row
        std::vector<int> rows;                               // the rows that play: ten times the order, plus the row
    } cases[] = {
        {{0, 1}, {}, {0, 1, 2, 10, 11, 12}},
        {{0, 254, 1, 255, 255}, {}, {0, 1, 2, 20, 21, 22}},
        {{0, 1, 2}, {{0, ". . . B02"}}, {0, 20, 21, 22}},
        {{0, 1, 2}, {{0, ". . . B99"}}, {0}},
        {{0, 1}, {{0, ". . . C01"}}, {0, 11, 12}},
        {{0, 1}, {{0, ". . . C03"}}, {0, 10, 11, 12}}, // the target row doesn't exist
        {{0, 1, 2}, {{0, ". . . B02 | . . . C01"}}, {0, 21, 22}},
        {{0, 1, 2}, {{0, ". . . C01 | . . . B02"}}, {0, 20, 21, 22}},
        // A second song behind the end mark of the first.
        {{0, 255, 1, 2, 255}, {{0, ". . . B02"}, {2, ". . . C00"}}, {0, 20, 21, 22, 30}},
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
        EXPECT_EQ(song.codec().format.lengthpcm, kTick * c.rows.size()) << &c - cases;
        std::vector<int> rows;
        for (size_t i = 0; i < c.rows.size(); ++i)
        {
            song.playTick();
            rows.push_back(int(10 * song.position(ZIRK_TIMEUNIT_ORDER) + song.position(ZIRK_TIMEUNIT_ROW)));
        }
        EXPECT_EQ(rows, c.rows) << &c - cases;
    }
}

TEST(ITPlayer, CommandsRepeatRows)
{
    ITFile file = songOfOnePattern({". . . SB0", "", ". . . SB2"});
    file.speed = 1;
    Song song(file);
    EXPECT_EQ(song.codec().format.lengthpcm, 9 * kTick);
}

// At 125 beats per minute a tick has 960 frames, at 120 it has 1000.
TEST(ITPlayer, CommandsSetOrSlideTheTempo)
{
    const struct
    {
        const char *command;
        uint32_t frames;
    } cases[] = {
        {"T78", 6000}, {"T05", 1000 + 1043 + 1090 + 1142 + 1200 + 1263}, {"T1F", 857 + 774 + 705 + 648 + 600 + 558}};
    for (const auto &c : cases)
        EXPECT_EQ(Song(songOfOnePattern({std::string(". . . ") + c.command})).codec().format.lengthpcm, c.frames)
            << c.command;
}

// --- Instruments

namespace
{
// Plays one note per row, all on one channel.
ITFile songWithInstruments(const std::vector<ITFile::Instrument> &instruments, const std::vector<std::string> &rows)
{
    ITFile file = songOfOnePattern(rows);
    file.instruments = instruments;
    file.speed = 3;
    return file;
}
} // namespace

// The second note is silent, so the output is the first note alone.
TEST(ITPlayer, FollowsTheNewNoteActionOfEachInstrument)
{
    enum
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
        std::vector<int> volumes; // in each tick from the second note on
    } cases[] = {
        {{.newNote = CUT}, "D-5 1 0", {0, 0, 0}},
        {{.newNote = CONTINUE}, "D-5 1 0", {64, 64, 64}},
        {{.newNote = NOTE_OFF, .fadeout = 256}, "D-5 1 0", {48, 32, 16, 0}},
        {{.newNote = FADE, .fadeout = 256}, "D-5 1 0", {48, 32, 16, 0}},
        {{.newNote = CONTINUE, .duplicate = 1}, "D-5 1 0", {64, 64, 64}},
        {{.newNote = CONTINUE, .duplicate = 1}, "C-5 1 0", {0, 0, 0}},
        {{.newNote = CONTINUE, .duplicate = 2, .duplicateAction = 2, .fadeout = 256}, "D-5 1 0", {48, 32, 16, 0}},
        {{.newNote = CONTINUE, .duplicate = 3, .duplicateAction = 1, .fadeout = 512}, "D-5 1 0", {32, 0}},
        {{.newNote = CUT}, "D-5 1 0 S74", {0, 0, 0}}, // sets the action for the next note
        {{.newNote = CONTINUE}, "===", {64, 64}},     // without a fadeout
        {{.fadeout = 512}, "===", {32, 0}},
    };
    for (const auto &c : cases)
    {
        Song song(songWithInstruments({c.instrument}, {"C-5 1", c.secondRow, ". . . S70"}));
        song.playTicks(3);
        EXPECT_EQ(song.playTicks(int(c.volumes.size())), c.volumes) << c.secondRow << " after " << c.instrument.newNote;
    }
}

TEST(ITPlayer, ACommandEndsBackgroundNotes)
{
    Song song(songWithInstruments({{.newNote = 1}}, {"C-5 1", "D-5 1 0", ". . . S70"}));
    EXPECT_EQ(song.playTicks(8), (std::vector<int>{64, 64, 64, 64, 64, 64, 0, 0}));
}

// A note cut ends the channel's current note, but not the earlier notes that still sound in the background.
TEST(ITPlayer, ANoteCutDoesNotEndBackgroundNotes)
{
    Song song(songWithInstruments({{.newNote = 1}}, {"C-5 1", "D-5 1 0", "^^^", "", ""}));
    EXPECT_EQ(song.playTicks(15), std::vector<int>(15, 64));
}

TEST(ITPlayer, ANewNoteStealsABackgroundNoteWhenNoVoiceIsFree)
{
    ITFile file = songWithInstruments({{.newNote = 1}}, ITFile::Pattern(100, "C-5 1 1"));
    file.patterns[0].back() = "C-5 1 1 | C-5 1 64";
    file.speed = 1;
    Song song(file);
    song.playTicks(99);
    EXPECT_GT(song.playTick().volume, 100);
}

TEST(ITPlayer, TheVolumeFollowsItsEnvelope)
{
    const struct
    {
        ITFile::Envelope envelope;
        const char *secondRow; // the second row, after six ticks
        std::vector<int> volumes;
    } cases[] = {
        {{.flags = 1, .nodes = {{0, 64}, {4, 0}}}, "", {64, 48, 32, 16, 0, 0}},
        {{.flags = 1, .nodes = {{0, 0}, {2, 32}, {2, 64}, {3, 16}}}, "", {0, 16, 64, 16, 16, 16}},
        // The first round of a loop skips a node; all later ones play each of them.
        {{.flags = 3, .nodes = {{0, 16}, {2, 48}}, .loop = {0, 1}}, "", {16, 32, 16, 32, 48, 16}},
        {{.flags = 5, .nodes = {{0, 64}, {1, 32}, {3, 0}}, .loop = {0, 0, 1, 1}},
         "===",
         {64, 32, 32, 32, 32, 32, 32, 16, 0, 0}},
        {{.flags = 0, .nodes = {{0, 0}, {1, 0}}}, "", {64, 64}},
        {{.flags = 1, .nodes = {{0, 0}}}, "", {64, 64}}, // an envelope of a single node has no effect
    };
    for (const auto &c : cases)
    {
        ITFile file = songWithInstruments({{.volumeEnvelope = c.envelope}}, {"C-5 1", c.secondRow});
        file.speed = 6;
        EXPECT_EQ(Song(file).playTicks(int(c.volumes.size())), c.volumes) << c.envelope.flags;
    }
}

TEST(ITPlayer, PitchAndPanFollowTheirEnvelopes)
{
    ITFile file = songWithInstruments({{.panEnvelope = {.flags = 1, .nodes = {{0, 0}, {1, -32}}},
                                        .pitchEnvelope = {.flags = 1, .nodes = {{0, 0}, {1, 24}}}}},
                                      {"C-5 1"});
    file.samples = {risingSample()};
    for (const int flags : {8, 0})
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

// The filter must attenuate the tone like a two-pole lowpass: above the cutoff by the square of frequency / cutoff.
TEST(ITPlayer, FiltersLikeATwoPoleLowpass)
{
    constexpr int kPeriod = 8; // frames
    ITFile::Sample tone = {.frames = std::vector<int16_t>(8 * kPeriod), .loopEnd = 8 * kPeriod, .rate = 48000};
    for (size_t i = 0; i < tone.frames.size(); ++i)
        tone.frames[i] = int16_t(16000 * std::sin(2 * M_PI * double(i) / kPeriod));
    const auto playAndMeasureLevel = [&](const ITFile::Instrument &instrument, int flags)
    {
        ITFile file = songWithInstruments({instrument}, {"C-5 1"});
        file.samples = {tone};
        file.flags = flags;
        Song song(file);
        std::vector<float> out(2 * 2 * kTick);
        uint32_t framesRead = 0;
        song.codec()->read(out.data(), 2 * kTick, &framesRead);
        return std::sqrt(std::inner_product(out.end() - kTick, out.end(), out.end() - kTick, 0.0));
    };
    const double unfilteredLevel = playAndMeasureLevel({}, 8), toneHz = 48000 / kPeriod;
    const struct
    {
        int cutoff;
        int flags;
        double cutoffHz;
    } cases[] = {{0xC0, 8, 110 * std::exp2(512 * 64 / 12288. + 0.25)},
                 {0xC0, 0x1008, 110 * std::exp2(512 * 64 / 10240. + 0.25)}};
    for (const auto &c : cases)
        EXPECT_NEAR(20 * std::log10(playAndMeasureLevel({.cutoff = c.cutoff}, c.flags) / unfilteredLevel),
                    40 * std::log10(c.cutoffHz / toneHz), 2);
    EXPECT_EQ(playAndMeasureLevel({.cutoff = 0xFF}, 8), unfilteredLevel); // a fully open filter is bypassed
    // Bit 7 turns the filter on; with a filter envelope it is on without that bit.
    for (const int cutoff : {0xFF, 0x7F, 0})
        EXPECT_LT(
            playAndMeasureLevel({.cutoff = cutoff, .pitchEnvelope = {.flags = 129, .nodes = {{0, -32}, {9, -32}}}}, 8),
            0.01 * unfilteredLevel);
}

// After a seek forwards the output is the same as if the song had been played up to there. After a seek backwards it is
// the same from the next note on.
TEST(ITPlayer, SeeksToTheExactFrame)
{
    ITFile file = songOfOnePattern({"C-5 1 . H84", "E-5 1 . D04", "G-5 1 . T60", "", "C-6 1"}, risingSample());
    file.speed = 3;
    constexpr uint32_t kSongFrames = 20000, kTargetFrame = 7777, kLastNoteFrame = 2 * 3 * kTick + 2 * 3 * 1250,
                       kFadeFrames = 64;
    Song song(file);
    const std::string wholeSong = song.codec().read(1000, kSongFrames);
    const struct
    {
        uint32_t seekFrame, firstEqualFrame;
    } cases[] = {{0, kTargetFrame},
                 {kTargetFrame - 1, kTargetFrame},
                 {kTargetFrame, kTargetFrame},
                 {kSongFrames, kLastNoteFrame + kFadeFrames}};
    for (const auto &c : cases)
    {
        Song seekingSong(file);
        seekingSong.codec().read(1000, c.seekFrame);
        EXPECT_EQ(seekingSong.codec()->setPosition(0, kTargetFrame, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        const std::string framesAfterSeek = seekingSong.codec().read(1000, kSongFrames - kTargetFrame);
        EXPECT_TRUE(framesAfterSeek.substr(8 * (c.firstEqualFrame - kTargetFrame)) ==
                    wholeSong.substr(8 * c.firstEqualFrame))
            << c.seekFrame;
    }
    EXPECT_EQ(song.codec()->setPosition(0, 1, ZIRK_TIMEUNIT_ORDER), ZIRK_ERR_BAD_POSITION);
}
