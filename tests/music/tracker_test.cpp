// MOD, S3M and XM songs. The expected output follows from the formats. A row takes `speed` ticks of 1/50 s. The full
// volume is 64. The pitch of a note is stored as a period: the sample plays at 14317056 / period frames per second. The
// XM songs in these tests store the pitch in steps of 1/64 semitone instead.
#include "codec/codec_test_support.h"
#include "music/codec_mod.h"
#include "music/codec_s3m.h"
#include "music/codec_xm.h"
#include "support/module_file.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

namespace
{
using enum ModuleFile::Format;

constexpr uint32_t kTickFrames = 960; // at 48000 Hz and 125 beats per minute

const ZIRK_CODEC_DESCRIPTION_EX &codecOf(ModuleFile::Format format)
{
    return *(format == MOD   ? CodecMOD::getDescription()
             : format == S3M ? CodecS3M::getDescription()
                             : CodecXM::getDescription());
}

// A song that is read directly from its codec.
class OpenSong : public OpenCodec
{
public:
    OpenSong(ModuleFile::Format type, const std::string &bytes, ZIRK_MODE mode = ZIRK_ACCURATE_LENGTH)
        : OpenCodec(bytes, &codecOf(type), mode)
    {
    }
    // Returns the next frames in stereo, interleaved.
    std::vector<float> read(uint32_t frames)
    {
        const std::string bytes = OpenCodec::read(frames, frames);
        std::vector<float> samples(bytes.size() / sizeof(float));
        std::memcpy(samples.data(), bytes.data(), bytes.size());
        return samples;
    }
    int position(ZIRK_TIMEUNIT unit)
    {
        uint32_t position = 0;
        (*this)->getPosition(&position, unit);
        return int(position);
    }
};

// Returns two samples. The first one is constant at half of full scale, the second one rises by 1/128 with each frame.
std::vector<ModuleSample> constantAndRisingSamples()
{
    ModuleSample constant = {.frames = std::vector<int8_t>(64, 64), .loopLength = 64};
    ModuleSample rising = {.frames = std::vector<int8_t>(256), .loopLength = 256};
    for (int i = 0; i < 256; ++i)
        rising.frames[size_t(i)] = int8_t(i - 128);
    return {constant, rising};
}

// Returns the volume at the end of a tick that has played the constant sample: 0 to 64. The factor 4 is there because
// the sample is at half of full scale, and a voice has the gain 0.5.
double volume(const std::vector<float> &tick)
{
    return std::hypot(tick[tick.size() - 2], tick[tick.size() - 1]) * 4 * 64;
}

// Returns how many frames of the rising sample were played per second, measured from its slope. Needs the full volume.
double playbackRate(const std::vector<float> &tick)
{
    std::vector<double> differences;
    for (size_t i = 2 * 128; i < tick.size(); i += 2) // the first frames have a gain ramp
        differences.push_back(std::hypot(tick[i] - tick[i - 2], tick[i + 1] - tick[i - 1]));
    std::nth_element(differences.begin(), differences.begin() + long(differences.size() / 2), differences.end());
    return differences[differences.size() / 2] * 2 * 128 * 48000;
}

// A song of one note, and what each tick of one of its rows must sound like.
struct EffectCase
{
    const char *name;
    ModuleFile::Format format;
    ModuleCell firstRow; // the effect in the row of the note
    ModuleCell secondRow;
    // The volume or playback rate in each tick. The first value belongs to the first tick of the second row, or of the
    // first row if `secondRow` is empty.
    std::vector<double> expected;
};

// Plays a note of the sample number `instrument`, and compares each tick with `test.expected`. `measureTick` returns
// the volume or the playback rate of a tick.
template <class Measure> void expectTicks(const EffectCase &test, int instrument, double tolerance, Measure measureTick)
{
    ModuleFile file;
    file.samples = constantAndRisingSamples();
    ModuleCell firstRow = test.firstRow, secondRow = test.secondRow;
    firstRow.note = kMiddleC;
    firstRow.instrument = instrument;
    secondRow.row = 1;
    file.patterns = {{firstRow, secondRow}};
    OpenSong song(test.format, file.bytes(test.format));
    ASSERT_EQ(song.result, ZIRK_OK) << test.name;
    const bool hasSecondRow =
        secondRow.note || secondRow.instrument || secondRow.volume || secondRow.effect || secondRow.parameter;
    for (int i = 0; i < (hasSecondRow ? 6 : 0); ++i)
        song.read(kTickFrames);
    std::vector<double> measured;
    for (size_t i = 0; i < test.expected.size(); ++i)
        measured.push_back(measureTick(song.read(kTickFrames)));
    for (size_t i = 0; i < measured.size(); ++i)
        EXPECT_NEAR(measured[i], test.expected[i], tolerance) << test.name << ", tick " << i;
}

} // namespace

TEST(Tracker, EffectsChangeTheVolume)
{
    const EffectCase cases[] = {
        {"MOD set volume", MOD, {.effect = 0xC, .parameter = 0x20}, {}, {32, 32}},
        {"MOD slide down", MOD, {.effect = 0xA, .parameter = 0x04}, {}, {64, 60, 56, 52, 48, 44, 44}},
        {"MOD volume above the maximum",
         MOD,
         {.effect = 0xC, .parameter = 80},
         {.effect = 0xA, .parameter = 0x04},
         {80, 76, 72}},
        {"MOD fine slides", MOD, {.effect = 0xE, .parameter = 0xB4}, {.effect = 0xE, .parameter = 0xA2}, {62, 62}},
        {"MOD instrument that doesn't exist", MOD, {}, {.instrument = 40}, {0, 0}},
        {"MOD note cut", MOD, {.effect = 0xE, .parameter = 0xC2}, {}, {64, 64, 0, 0}},
        {"MOD note delay", MOD, {.effect = 0xE, .parameter = 0xD2}, {}, {0, 0, 64, 64}},
        // The parameter 0x48 means that the sine advances by 4 per tick, with the depth 8. So the volume changes by 8 *
        // sine / 64. The values of the sine are 0, 97 and 180.
        {"MOD tremolo", MOD, {.effect = 0xC, .parameter = 0x20}, {.effect = 7, .parameter = 0x48}, {32, 32, 44, 54}},
        // The first row ends at the lowest point of the sine, -255. In the first tick of the second row, the volume
        // stays there. The next values are -97 and 180, but the volume can't rise above 64.
        {"MOD tremolo of two rows",
         MOD,
         {.effect = 7, .parameter = 0xC8},
         {.effect = 7, .parameter = 0xC8},
         {33, 52, 64}},
        // In the first tick of the second row, the note has its own volume. Then the same sine continues with the
        // values 235 and 180.
        {"S3M tremolo",
         S3M,
         {.volume = 32, .effect = commandNumber('R'), .parameter = 0x48},
         {.effect = commandNumber('R'), .parameter = 0x48},
         {32, 61, 54}},
        {"S3M volume byte", S3M, {.volume = 16}, {}, {16, 16}},
        {"S3M volume above the maximum", S3M, {.volume = 80}, {}, {80, 80}},
        {"S3M slide", S3M, {.effect = commandNumber('D'), .parameter = 0x05}, {}, {64, 59, 54, 49}},
        {"S3M fine slide", S3M, {.effect = commandNumber('D'), .parameter = 0xF3}, {}, {61, 61, 61}},
        {"S3M global volume", S3M, {.effect = commandNumber('V'), .parameter = 16}, {}, {16, 16}},
        {"S3M note off", S3M, {}, {.note = kModuleKeyOff}, {0, 0}},
        {"S3M instrument that doesn't exist", S3M, {}, {.instrument = 40}, {0, 0}},
        {"S3M retrigger", S3M, {.effect = commandNumber('Q'), .parameter = 0x72}, {}, {64, 64, 32, 32, 16}},
        {"S3M tremor", S3M, {.effect = commandNumber('I'), .parameter = 0x10}, {}, {64, 64, 0, 64, 64, 0}},
        {"XM volume column", XM, {.volume = 0x10 + 40}, {}, {40, 40}},
        {"XM slide in the volume column", XM, {.volume = 0x65}, {}, {59, 54, 49}},
        {"XM fine slide in the volume column", XM, {.volume = 0x85}, {}, {59, 59}},
        {"XM volume above the maximum", XM, {.effect = 0xC, .parameter = 80}, {}, {80, 80}},
        {"XM global volume slide", XM, {.effect = 17, .parameter = 0x08}, {.effect = 0xC, .parameter = 64}, {24, 24}},
        {"XM key off without envelope", XM, {}, {.note = kModuleKeyOff}, {0, 0}},
        {"XM instrument that doesn't exist", XM, {}, {.instrument = 40}, {0, 0}},
        {"XM retrigger", XM, {.effect = 27, .parameter = 0x62}, {}, {64, 64, 42, 42, 28}},
    };
    for (const EffectCase &test : cases)
        expectTicks(test, 1, 0.01, volume);
}

TEST(Tracker, EffectsChangeThePitch)
{
    // These functions convert the expected pitches to playback rates. Middle C has the period 1712.
    const auto ratesOfPeriods = [](std::vector<int> values)
    {
        std::vector<double> rates;
        for (int period : values)
            rates.push_back(14317056 / period);
        return rates;
    };
    const auto ratesOfSteps = [](std::vector<int> values) // in 1/64 semitone above middle C
    {
        std::vector<double> rates;
        for (int step : values)
            rates.push_back(std::round(8363 * std::exp2(step / 768.0)));
        return rates;
    };
    const EffectCase cases[] = {
        {"MOD slide up", MOD, {.effect = 1, .parameter = 2}, {}, ratesOfPeriods({1712, 1704, 1696})},
        {"MOD slide down", MOD, {.effect = 2, .parameter = 2}, {}, ratesOfPeriods({1712, 1720, 1728})},
        {"MOD arpeggio", MOD, {.parameter = 0x47}, {}, ratesOfPeriods({1712, 1356, 1140, 1712})},
        {"MOD slide to note",
         MOD,
         {},
         {.note = kMiddleC + 4, .effect = 3, .parameter = 0x20},
         ratesOfPeriods({1712, 1584, 1456, 1356, 1356})},
        // The parameter 0x88 means that the sine advances by 8 per tick, with the depth 8. So the period changes by 8 *
        // sine / 32, rounded down to a multiple of 4. The values of the sine are 0, 180, 255 and 180.
        {"MOD vibrato",
         MOD,
         {.effect = 4, .parameter = 0x88},
         {},
         ratesOfPeriods({1712, 1712, 1712 + 44, 1712 + 60, 1712 + 44})},
        {"S3M fine slide", S3M, {.effect = commandNumber('F'), .parameter = 0xF2}, {}, ratesOfPeriods({1704, 1704})},
        {"S3M extra fine slide",
         S3M,
         {.effect = commandNumber('E'), .parameter = 0xE3},
         {},
         ratesOfPeriods({1715, 1715})},
        {"S3M slide", S3M, {.effect = commandNumber('E'), .parameter = 4}, {}, ratesOfPeriods({1712, 1728, 1744})},
        {"XM slide up", XM, {.effect = 1, .parameter = 4}, {}, ratesOfSteps({0, 16, 32})},
        {"XM arpeggio", XM, {.parameter = 0x37}, {}, ratesOfSteps({0, 3 * 64, 7 * 64, 0})},
        {"XM extra fine slide", XM, {.effect = 33, .parameter = 0x15}, {}, ratesOfSteps({5, 5})},
        {"XM slide to note",
         XM,
         {},
         {.note = kMiddleC - 1, .effect = 3, .parameter = 6},
         ratesOfSteps({0, -24, -48, -64, -64})},
        {"XM slide to note in the volume column",
         XM,
         {},
         {.note = kMiddleC - 1, .volume = 0xF1},
         ratesOfSteps({-64, -64, -64})},
    };
    for (const EffectCase &test : cases)
        expectTicks(test, 2, 25, playbackRate); // 25 Hz, because the measured slope is not exact
}

// In its last tick, the first row plays 7 semitones above the note. The second row starts no note in its first tick:
// its note is delayed, or only the target of a slide. So the first note must be back at its own pitch.
TEST(Tracker, AnArpeggioOfAnXMSongEndsWithItsRow)
{
    for (ModuleCell secondRow : {ModuleCell{.effect = 0xE, .parameter = 0xD3}, {.effect = 3, .parameter = 1}})
    {
        secondRow.note = kMiddleC + 4;
        expectTicks({"arpeggio", XM, {.effect = 0, .parameter = 0x37}, secondRow, {8363}}, 2, 25, playbackRate);
    }
}

// The second row changes the finetune of the sample, and then the song begins again. A stream repeats by itself. If the
// song has a length, the host goes back to the start.
TEST(Tracker, ASongBeginsAgainWithTheFinetunesOfItsFile)
{
    for (const ModuleFile::Format format : {MOD, S3M, XM})
        for (const ZIRK_MODE mode : {ZIRK_MODE(ZIRK_CREATESTREAM), ZIRK_MODE(ZIRK_ACCURATE_LENGTH)})
        {
            ModuleFile file;
            file.samples = constantAndRisingSamples();
            ModuleCell finetune = {.row = 1, .effect = 0xE, .parameter = 0x5F}, end = {.row = 1, .effect = 0xD};
            if (format == S3M)
                finetune = {.row = 1, .effect = commandNumber('S'), .parameter = 0x2F}, end.effect = commandNumber('C');
            end.channel = 1;
            file.patterns = {{{.note = kMiddleC, .instrument = 2}, finetune, end}};
            OpenSong song(format, file.bytes(format), mode);
            song.read(12 * kTickFrames);
            if (mode == ZIRK_ACCURATE_LENGTH)
                song->setPosition(0, 0, ZIRK_TIMEUNIT_PCM);
            EXPECT_NEAR(playbackRate(song.read(kTickFrames)), 8363, 25) << "format " << format << ", mode " << mode;
        }
}

// The first row changes the finetune of the sample. Then the song repeats without this row, which is in the same
// pattern or in an earlier one.
TEST(Tracker, ASongThatRepeatsWithoutItsIntroKeepsTheFinetunesOfTheIntro)
{
    for (const ModuleFile::Format format : {MOD, S3M, XM})
        for (const bool isInOnePattern : {false, true})
        {
            ModuleFile file;
            file.samples = constantAndRisingSamples();
            ModuleCell finetune = {.note = kMiddleC, .instrument = 2, .effect = 0xE, .parameter = 0x5F};
            ModuleCell jump = {.row = 1, .channel = 1, .effect = 0xB, .parameter = !isInOnePattern};
            ModuleCell toRow = {.row = 1, .channel = 2, .effect = 0xD, .parameter = isInOnePattern};
            if (format == S3M)
            {
                finetune.effect = commandNumber('S');
                finetune.parameter = 0x2F;
                jump.effect = commandNumber('B');
                toRow.effect = commandNumber('C');
            }
            const ModuleCell note = {.row = 1, .note = kMiddleC, .instrument = 2};
            file.orders = {0, 1};
            file.patterns = {{finetune, note, jump, toRow}, {note, jump, toRow}};
            OpenSong song(format, file.bytes(format), ZIRK_CREATESTREAM);
            song.read(6 * kTickFrames);
            const double firstRound = playbackRate(song.read(kTickFrames));
            EXPECT_GT(std::fabs(firstRound - 8363), 25) << format;
            song.read(23 * kTickFrames);
            EXPECT_NEAR(playbackRate(song.read(kTickFrames)), firstRound, 10) << format << isInOnePattern;
        }
}

// The second half of the sample is silent, and the note in the first row has reached it. A note that slides in the
// volume column doesn't start the sample again. But without the first note, there is nothing to continue.
TEST(Tracker, ASlideInTheVolumeColumnOfAnXMSongContinuesThePlayingSample)
{
    constexpr int kDelayByOneTick = 0xD1;
    for (const bool hasFirstNote : {false, true})
        for (const bool isDelayed : {false, true})
        {
            ModuleFile file;
            file.samples = {{.frames = std::vector<int8_t>(0x1000)}};
            std::fill_n(file.samples[0].frames.begin(), 0x800, int8_t(64));
            file.patterns = {{{.row = 3, .note = kMiddleC, .instrument = 1, .volume = 0xF1}}};
            if (isDelayed)
                file.patterns[0][0].effect = 0xE, file.patterns[0][0].parameter = kDelayByOneTick;
            if (hasFirstNote)
                file.patterns[0].push_back({.note = kMiddleC, .instrument = 1});
            OpenSong song(ModuleFile::XM, file.xm());
            song.read((3 * 6 + 1) * kTickFrames);
            EXPECT_NEAR(volume(song.read(kTickFrames)), hasFirstNote ? 0 : 64, 0.01) << hasFirstNote << isDelayed;
        }
}

// The file contains first the left channel, and then the right one. Each is one and a half ticks long.
TEST(Tracker, AStereoSampleOfAnXMSongPlaysOnce)
{
    constexpr int kFrames = 8363 / 50 * 3 / 2, kStereo = 0x20;
    ModuleFile file;
    file.samples = {{.frames = std::vector<int8_t>(2 * kFrames, 64)}};
    file.patterns = {{{.note = kMiddleC, .instrument = 1}}};
    std::string bytes = file.xm();
    const size_t sampleHeader = bytes.size() - 2 * kFrames - 40;
    bytes[sampleHeader + 14] = kStereo;
    OpenSong song(ModuleFile::XM, bytes);
    for (const double expected : {64, 0, 0})
        EXPECT_NEAR(volume(song.read(kTickFrames)), expected, 0.01);
}

// An S3M module has a flag with which volume slides also act on the first tick. Without it, only fine slides do so,
// such as 0xF3.
TEST(Tracker, FastVolumeSlidesActOnTheFirstTick)
{
    constexpr int kFlagsOffset = 38, kFastSlides = 0x40;
    for (const auto &[parameter, expected] : {std::pair(0x04, 28), {0x40, 36}, {0x0F, 17}, {0xF0, 47}, {0xF3, 29}})
    {
        ModuleFile file;
        file.samples = constantAndRisingSamples();
        file.patterns = {
            {{.note = kMiddleC, .instrument = 1, .volume = 32, .effect = commandNumber('D'), .parameter = parameter}}};
        std::string bytes = file.s3m();
        bytes[kFlagsOffset] = kFastSlides;
        EXPECT_NEAR(volume(OpenSong(S3M, bytes).read(kTickFrames)), expected, 0.01) << parameter;
    }
}

// The second half of the sample is silent. The offset effect starts a note in that half, or after the end of the
// sample. The second row has this effect, but no note. So the note of the third row must play from the start of the
// sample. An offset after the end stops the note that is playing, except in MOD modules.
TEST(Tracker, AnOffsetAppliesOnlyToTheNoteOfItsRow)
{
    for (const ModuleFile::Format format : {MOD, S3M, XM})
        for (const int parameter : {0x28, 0x80})
        {
            const int offsetEffect = format == S3M ? commandNumber('O') : 9;
            ModuleFile file;
            file.samples = {{.frames = std::vector<int8_t>(0x4000)}};
            std::fill_n(file.samples[0].frames.begin(), 0x2000, int8_t(64));
            file.patterns = {
                {{.note = kMiddleC, .instrument = 1},
                 {.row = 1, .effect = offsetEffect, .parameter = parameter},
                 {.row = 2, .note = kMiddleC, .instrument = 1},
                 {.row = 3, .note = kMiddleC, .instrument = 1, .effect = offsetEffect, .parameter = parameter}}};
            OpenSong song(format, file.bytes(format));
            const bool stopsNote = parameter == 0x80 && format != MOD;
            for (const double expected : {64, stopsNote ? 0 : 64, 64, 0})
            {
                song.read(5 * kTickFrames);
                EXPECT_NEAR(volume(song.read(kTickFrames)), expected, 0.01) << "format " << format << ", " << parameter;
            }
        }
}

// The second channel reduces the global volume in each tick. A playing note takes the new global volume at the start of
// the next row, also if its pan changes in each tick.
TEST(Tracker, ASlideOfTheGlobalVolumeIsHeardFromTheNextRowOn)
{
    constexpr int kSlideGlobalVolume = 17, kSlidePan = 25; // the numbers of the effects H and P
    ModuleFile file;
    file.samples = constantAndRisingSamples();
    file.patterns = {{{.note = kMiddleC, .instrument = 1, .effect = kSlidePan, .parameter = 0x10},
                      {.channel = 1, .effect = kSlideGlobalVolume, .parameter = 0x04}}};
    OpenSong song(ModuleFile::XM, file.xm());
    for (const double expected : {64, 64, 64, 64, 64, 64, 44, 44})
        EXPECT_NEAR(volume(song.read(kTickFrames)), expected, 0.01);
}

// In the second row, the effect L moves the envelope back to tick 0.
TEST(Tracker, AnEnvelopeAndAFadeoutReduceTheVolume)
{
    constexpr int kEnvelopePosition = 21; // the number of the effect L
    ModuleFile file;
    file.samples = {constantAndRisingSamples()[0]};
    file.samples[0].envelope = {{0, 64}, {4, 32}, {8, 0}};
    file.samples[0].fadeout = 8192; // reduces the volume by a quarter of the full volume in each tick
    file.patterns = {{{.note = kMiddleC, .instrument = 1},
                      {.row = 1, .effect = kEnvelopePosition},
                      {.row = 2, .note = kModuleKeyOff}}};
    OpenSong song(ModuleFile::XM, file.xm());
    // The envelope falls to its second point, the sustain point, and stays at 32 until the key-off. After the key-off,
    // the rest of the envelope and the fadeout both reduce the volume.
    for (double expected : {64.0, 56.0, 48.0, 40.0, 32.0, 32.0, 64.0, 56.0, 48.0, 40.0, 32.0, 32.0, //
                            32 * 0.75, 24 * 0.5, 16 * 0.25, 0.0})
        EXPECT_NEAR(volume(song.read(kTickFrames)), expected, 0.01);
}

TEST(Tracker, JumpsBreaksAndLoopsSetTheNextRow)
{
    struct Case
    {
        const char *name;
        ModuleFile::Format format;
        std::vector<int> orders;
        std::vector<std::vector<ModuleCell>> patterns;
        // Expected positions, as order * 100 + row: the first row, the first row of each later order, and the target of
        // each jump.
        std::vector<int> rows;
        int rowCount; // expected length of the song
    };
    // A break continues at a row of the next order. The parameter of the break contains the number of this row as two
    // decimal digits: 0x12 is row 12.
    constexpr int kMODJump = 0xB, kMODBreak = 0xD, kS3MJump = commandNumber('B'), kS3MBreak = commandNumber('C');
    const Case cases[] = {
        {"from start to end", MOD, {0, 0}, {{}}, {0, 100}, 128},
        {"break", MOD, {0, 0}, {{{.row = 9, .effect = kMODBreak, .parameter = 0x12}}}, {0, 112, 12}, 10 + 52},
        {"break beyond the pattern",
         MOD,
         {0, 1},
         {{{.row = 0, .effect = kMODBreak, .parameter = 0x64}}, {}},
         {0, 100},
         65},
        {"jump, then break",
         MOD,
         {0, 1, 2},
         {{{.row = 1, .effect = kMODJump, .parameter = 2},
           {.row = 1, .channel = 1, .effect = kMODBreak, .parameter = 0x60}},
          {},
          {}},
         {0, 260},
         2 + 4},
        {"break, then jump",
         MOD,
         {0, 1, 2},
         {{{.row = 1, .effect = kMODBreak, .parameter = 0x60},
           {.row = 1, .channel = 1, .effect = kMODJump, .parameter = 2}},
          {},
          {}},
         {0, 200},
         2 + 64},
        {"loop",
         MOD,
         {0},
         {{{.row = 4, .effect = 0xE, .parameter = 0x60}, {.row = 8, .effect = 0xE, .parameter = 0x62}}},
         {0, 4, 4},
         64 + 10},
        {"loops without a start mark", // each loop starts with the first row of its pattern
         S3M,
         {0, 1},
         {{{.row = 8, .effect = commandNumber('S'), .parameter = 0xB1}},
          {{.row = 4, .effect = commandNumber('S'), .parameter = 0xB1}}},
         {0, 0, 100, 100},
         64 + 9 + 64 + 5},
        {"the orders 254 and 255 are left out", S3M, {0, 254, 1, 255, 2}, {{}, {}, {}}, {0, 100, 200}, 192},
        {"a jump also counts the order 254",
         S3M,
         {0, 254, 1, 2},
         {{{.row = 0, .effect = kS3MJump, .parameter = 3}}, {}, {{.row = 0, .effect = kS3MBreak}}},
         {0, 200},
         2},
        {"the order 254 is skipped, and 255 ends the song", XM, {0, 254, 1, 255}, {{}, {}}, {0, 200}, 128},
    };
    for (const Case &test : cases)
    {
        ModuleFile file;
        file.orders = test.orders;
        file.patterns = test.patterns;
        OpenSong song(test.format, file.bytes(test.format));
        ASSERT_EQ(song.result, ZIRK_OK) << test.name;
        EXPECT_EQ(song.format.lengthpcm, uint32_t(test.rowCount) * 6 * kTickFrames) << test.name;
        std::vector<int> rows;
        for (int i = 0, previousPosition = -2; i < test.rowCount; ++i)
        {
            song.read(6 * kTickFrames);
            const int position = 100 * song.position(ZIRK_TIMEUNIT_ORDER) + song.position(ZIRK_TIMEUNIT_ROW);
            if (position != previousPosition + 1)
                rows.push_back(position);
            previousPosition = position;
        }
        // test.rows may have one entry more than the song has played: the row at which the song would continue after
        // its end.
        EXPECT_TRUE(rows == test.rows || std::equal(rows.begin(), rows.end(), test.rows.begin())) << test.name;
    }
}

// Row 0 sets the speed to 3 ticks per row. Row 1 doubles the tempo, so each tick takes half the time. Row 2 lasts as
// long as three rows. In row 3, the effect for a delay comes before a new speed, so 3 ticks are added to a row of 4.
// Row 3 also ends the pattern.
TEST(Tracker, SpeedTempoAndDelaysSetTheLengthOfRows)
{
    ModuleFile file;
    file.patterns = {{{.row = 0, .effect = 0xF, .parameter = 3},
                      {.row = 1, .effect = 0xF, .parameter = 250},
                      {.row = 2, .effect = 0xE, .parameter = 0xE2},
                      {.row = 3, .effect = 0xE, .parameter = 0xE1},
                      {.row = 3, .channel = 1, .effect = 0xF, .parameter = 4},
                      {.row = 3, .channel = 2, .effect = 0xD}}};
    for (ModuleFile::Format format : {MOD, XM})
    {
        OpenSong song(format, file.bytes(format));
        EXPECT_EQ(song.format.lengthpcm, 3 * kTickFrames + (3 + 9 + 7) * kTickFrames / 2);
        EXPECT_EQ(song->mDescription.setmusicspeed(song.operator->(), 2.0f), ZIRK_OK);
        song.read(3 * kTickFrames / 2 + 1);
        EXPECT_EQ(song.position(ZIRK_TIMEUNIT_ROW), 1);
    }
}

// A header speed of 0 makes each row of an S3M song as short as possible: one tick. An XM song then ends at once.
TEST(Tracker, AHeaderSpeedOfZeroIsKept)
{
    constexpr int kS3MSpeedOffset = 49, kXMSpeedOffset = 76;
    ModuleFile file;
    file.patterns = {{}};
    for (const auto &[format, offset, ticks] : {std::tuple(S3M, kS3MSpeedOffset, 64u), {XM, kXMSpeedOffset, 1u}})
    {
        std::string bytes = file.bytes(format);
        bytes[size_t(offset)] = 0;
        EXPECT_EQ(OpenSong(format, bytes).format.lengthpcm, ticks * kTickFrames);
    }
}

TEST(Tracker, TheSongSoundsTheSameAfterASeek)
{
    ModuleFile file;
    file.samples = constantAndRisingSamples();
    file.patterns = {{{.note = kMiddleC, .instrument = 2, .effect = 4, .parameter = 0x48},
                      {.row = 3, .effect = 2, .parameter = 3},
                      {.row = 4, .note = kMiddleC + 7, .instrument = 1},
                      {.row = 5, .channel = 1, .note = kMiddleC, .instrument = 2}}};
    for (ModuleFile::Format format : {MOD, S3M, XM})
    {
        const std::string bytes = file.bytes(format);
        OpenSong playedSong(format, bytes), seekingSong(format, bytes);
        const std::vector<float> wholeSong = playedSong.read(50000);
        for (uint32_t target : {1000u, 1501u, 17777u, 30000u})
        {
            ASSERT_EQ(seekingSong->setPosition(0, target, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            const std::vector<float> afterSeek = seekingSong.read(500);
            for (size_t i = 0; i < afterSeek.size(); ++i)
                ASSERT_NEAR(afterSeek[i], wholeSong[2 * target + i], 1e-3)
                    << format << " at " << target << " + " << i / 2;
        }
        // A seek to the start plays the notes from their beginning.
        seekingSong->reset();
        ASSERT_EQ(seekingSong->setPosition(0, 0, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(seekingSong.read(5000), std::vector<float>(wholeSong.begin(), wholeSong.begin() + 10000));
        ASSERT_EQ(seekingSong->setPosition(0, 2880, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(seekingSong->setPosition(0, 1, ZIRK_TIMEUNIT_ORDER), ZIRK_ERR_BAD_POSITION);
    }
}

// The first order doubles the tempo, also for the other two orders. After a seek to one of the other orders, an S3M
// song plays with this tempo, and reports the position in time that the order has in the song. The other formats start
// at the order with the initial tempo, and count the time from there. The song ends with a jump back to the second
// order.
TEST(Tracker, OnlyS3MSongsPlayUpToTheOrderOfASeek)
{
    ModuleFile file;
    file.orders = {0, 1, 2};
    for (ModuleFile::Format format : {MOD, S3M, XM})
    {
        const int tempoEffect = format == S3M ? commandNumber('T') : 0xF,
                  jumpEffect = format == S3M ? commandNumber('B') : 0xB;
        file.patterns = {
            {{.effect = tempoEffect, .parameter = 250}}, {}, {{.row = 63, .effect = jumpEffect, .parameter = 1}}};
        OpenSong song(format, file.bytes(format));
        constexpr int kPatternFrames = 64 * 6 * kTickFrames / 2;
        EXPECT_EQ(song->mWaveFormat.lengthpcm, 3u * kPatternFrames);
        song.read(100);
        const bool playsUpToOrder = format == S3M;
        for (const int order : {2, 1})
        {
            ASSERT_EQ(song->setPosition(0, unsigned(order), ZIRK_TIMEUNIT_ORDER), ZIRK_OK);
            EXPECT_EQ(song.position(ZIRK_TIMEUNIT_PCM), playsUpToOrder ? order * kPatternFrames : 0);
            song.read(1);
            EXPECT_EQ(song.position(ZIRK_TIMEUNIT_ORDER), order);
            EXPECT_EQ(song.position(ZIRK_TIMEUNIT_ROW), 0);
        }
        song.read(kPatternFrames - 100);
        EXPECT_EQ(song.position(ZIRK_TIMEUNIT_ORDER), 1);
        song.read(playsUpToOrder ? 100 : kPatternFrames + 100);
        EXPECT_EQ(song.position(ZIRK_TIMEUNIT_ORDER), 2);
        // Starts the song from the beginning again.
        ASSERT_EQ(song->setPosition(0, 0, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        song.read(1);
        EXPECT_EQ(song.position(ZIRK_TIMEUNIT_ORDER), 0);
    }
}

TEST(Tracker, RefusesFilesThatAreNotModules)
{
    struct Case
    {
        ModuleFile::Format format;
        size_t offset; // of the bytes that are replaced in a good file
        std::string bytes;
        ZIRK_RESULT result;
    };
    const Case cases[] = {
        {MOD, 1080, "M!K!", ZIRK_OK},         {MOD, 1080, "FLT4", ZIRK_OK},
        {MOD, 1080, "2CHN", ZIRK_OK},         {MOD, 1080, "ZCHN", ZIRK_ERR_FORMAT}, // 42 channels
        {MOD, 1080, "33CH", ZIRK_ERR_FORMAT}, {MOD, 1080, "xxCH", ZIRK_ERR_FORMAT},
        {MOD, 1080, "ABCD", ZIRK_ERR_FORMAT}, {MOD, 950, std::string(1, 0), ZIRK_ERR_FORMAT},  // no orders
        {S3M, 44, "SCRN", ZIRK_ERR_FORMAT},   {S3M, 64, std::string(32, -1), ZIRK_ERR_FORMAT}, // no channels
        {XM, 37, "A", ZIRK_ERR_FORMAT},       {XM, 68, "A", ZIRK_ERR_FORMAT},                  // 65 channels
    };
    ModuleFile file;
    file.samples = constantAndRisingSamples();
    for (const Case &test : cases)
    {
        std::string bytes = file.bytes(test.format);
        bytes.replace(test.offset, test.bytes.size(), test.bytes);
        EXPECT_EQ(OpenSong(test.format, bytes).result, test.result) << test.bytes;
    }
}

// If only the end of the last sample is missing, the file must play. Shorter files may be refused. If they are played,
// the player must not read beyond the end of the file.
TEST(Tracker, ATruncatedFileIsPlayedOrRefused)
{
    ModuleFile file;
    file.samples = constantAndRisingSamples();
    file.patterns = {{{.note = kMiddleC, .instrument = 1}}};
    for (ModuleFile::Format format : {MOD, S3M, XM})
    {
        const std::string bytes = file.bytes(format);
        EXPECT_EQ(OpenSong(format, bytes.substr(0, bytes.size() - (format == S3M ? 0 : 200))).result, ZIRK_OK);
        for (size_t size = 0; size < bytes.size(); size += 61)
        {
            OpenSong song(format, bytes.substr(0, size));
            if (song.result == ZIRK_OK)
                song.read(2000);
        }
    }
}
