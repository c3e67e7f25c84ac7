// Makes modules (songs of music trackers). The same song can be saved as MOD, S3M or XM.
//
//     ModuleFile file;
//     file.patterns = {{{.row = 0, .note = kMiddleC, .instrument = 1}, {.row = 8, .effect = 0xD}}};
//     file.mod()
#pragma once
#include <algorithm>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// S3M files number the effects by their letters: A is 1.
constexpr int commandNumber(char letter)
{
    return letter - 'A' + 1;
}

// Notes are counted from 1, and 0 means no note. Middle C plays a sample at its own rate.
constexpr int kMiddleC = 49;
constexpr int kModuleKeyOff = 97; // instead of a note: releases the playing note

// One cell of a pattern. Effects and volumes are the numbers that the format stores. For S3M, commandNumber() returns
// the number of an effect.
struct ModuleCell
{
    int row = 0;
    int channel = 0;
    int note = 0;
    int instrument = 0;
    int volume = 0; // 0: the cell sets no volume
    int effect = 0;
    int parameter = 0;
};

struct ModuleSample
{
    std::vector<int8_t> frames;
    int loopStart = 0;
    int loopLength = 0;
    int volume = 64;
    // Only XM modules store the fields below. The envelope of the volume consists of ticks and volumes (0 to 64). A
    // note stays at the second point until its release.
    std::vector<std::pair<int, int>> envelope = {};
    int fadeout = 0; // how fast a note fades out after its release: within 32768 / `fadeout` ticks
};

struct ModuleFile
{
    enum Format
    {
        MOD,
        S3M,
        XM
    };

    int channels = 4;
    int speed = 6;                 // MOD files don't store the speed, and always play at 6
    int rows = 64;                 // rows in each pattern, only for XM
    std::vector<int> orders = {0}; // the patterns in the order in which the song plays them
    std::vector<std::vector<ModuleCell>> patterns = {{}};
    std::vector<ModuleSample> samples;

    // These functions return the content of a file in that format.
    std::string bytes(Format format) const { return format == MOD ? mod() : format == S3M ? s3m() : xm(); }
    std::string mod() const
    {
        static constexpr int kPeriods[12] = {1712, 1616, 1524, 1440, 1356, 1280, 1208, 1140, 1076, 1016, 960, 906};
        std::string file = text("A song", 20);
        for (size_t i = 0; i < 31; ++i)
        {
            const ModuleSample sample = i < samples.size() ? samples[i] : ModuleSample();
            file += text("Sample", 22) + bigEndian(int(sample.frames.size()) / 2) + byte(0) + byte(sample.volume) +
                    bigEndian(sample.loopStart / 2) + bigEndian(sample.loopLength / 2);
        }
        file += byte(int(orders.size())) + byte(127);
        file += list(orders, 128, 0);
        file += channels == 4 ? "M.K." : std::to_string(channels / 10) + std::to_string(channels % 10) + "CH";
        for (const auto &pattern : patterns)
            for (int row = 0; row < 64; ++row)
                for (int channel = 0; channel < channels; ++channel)
                {
                    const ModuleCell cell = cellAt(pattern, row, channel);
                    const int note = cell.note - 1, period = cell.note ? kPeriods[note % 12] >> (note / 12 - 2) : 0;
                    file += byte((cell.instrument & 0xF0) | period >> 8) + byte(period) +
                            byte((cell.instrument & 15) << 4 | cell.effect) + byte(cell.parameter);
                }
        for (const ModuleSample &sample : samples)
            file.append(sample.frames.begin(), sample.frames.end());
        return file;
    }

    std::string s3m() const
    {
        std::string file = text("A song", 28) + byte(0x1A) + byte(16) + word(0) + word(int(orders.size())) +
                           word(int(samples.size())) + word(int(patterns.size())) + word(0) + word(0x1320) + word(2) +
                           "SCRM" + byte(64) + byte(speed) + byte(125) + byte(0xB0) + byte(0) + byte(0) +
                           std::string(10, 0);
        for (int channel = 0; channel < 32; ++channel)
            file += byte(channel < channels ? channel : 255);
        file += list(orders, orders.size(), 0);
        const size_t tableStart = file.size();
        file += std::string(2 * (samples.size() + patterns.size()), 0);
        size_t tableEntry = tableStart;
        // Starts a part of the file, and writes its position into the next entry of the table.
        const auto startPart = [&]
        {
            file.resize((file.size() + 15) / 16 * 16);
            file.replace(tableEntry, 2, word(int(file.size() / 16)));
            tableEntry += 2;
        };
        for (const ModuleSample &sample : samples)
        {
            startPart();
            const int length = int(sample.frames.size());
            file += byte(1) + text("", 12) + byte(0) + word(int(file.size() / 16) + 5) + dword(length) +
                    dword(sample.loopStart) + dword(sample.loopStart + sample.loopLength) + byte(sample.volume) +
                    word(0) + byte(sample.loopLength ? 1 : 0) + dword(8363) + std::string(12, 0) + text("Sample", 28) +
                    "SCRS";
            for (int8_t frame : sample.frames)
                file += byte(frame + 128);
        }
        for (const auto &pattern : patterns)
        {
            startPart();
            file += word(0);
            for (int row = 0; row < 64; ++row)
            {
                for (const ModuleCell &cell : pattern)
                {
                    if (cell.row != row)
                        continue;
                    const int note = cell.note - 1;
                    file += byte(cell.channel | 0xA0 | (cell.volume ? 0x40 : 0)) +
                            byte(cell.note == kModuleKeyOff ? 254
                                 : cell.note                ? note / 12 << 4 | note % 12
                                                            : 255) +
                            byte(cell.instrument) + (cell.volume ? byte(cell.volume) : "") + byte(cell.effect) +
                            byte(cell.parameter);
                }
                file += byte(0);
            }
        }
        return file;
    }

    // The song uses linear periods: each semitone has the same number of steps.
    std::string xm() const
    {
        std::string file = "Extended Module: " + text("A song", 20) + byte(0x1A) + text("", 20) + word(0x104) +
                           dword(276) + word(int(orders.size())) + word(0) + word(channels) +
                           word(int(patterns.size())) + word(int(samples.size())) + word(1) + word(speed) + word(125) +
                           list(orders, 256, 0);
        for (const auto &pattern : patterns)
        {
            std::string cells;
            for (int row = 0; row < rows; ++row)
                for (int channel = 0; channel < channels; ++channel)
                {
                    const ModuleCell cell = cellAt(pattern, row, channel);
                    cells += byte(cell.note | (cell.note ? 0 : 0x80));
                    if (cell.note)
                        cells += byte(cell.instrument) + byte(cell.volume) + byte(cell.effect) + byte(cell.parameter);
                    else
                    {
                        // 0x9E: the cell has no note, but all other fields follow.
                        cells.back() = char(0x9E);
                        cells += byte(cell.instrument) + byte(cell.volume) + byte(cell.effect) + byte(cell.parameter);
                    }
                }
            file += dword(9) + byte(0) + word(rows) + word(int(cells.size())) + cells;
        }
        for (const ModuleSample &sample : samples)
        {
            std::string points;
            for (const auto &[tick, value] : sample.envelope)
                points += word(tick) + word(value);
            points.resize(48);
            const int envelopeFlags = sample.envelope.empty() ? 0 : 3; // 1: on, 2: has a sustain point
            file += dword(263) + text("Instrument", 22) + byte(0) + word(1) + dword(40) + std::string(96, 0) + points +
                    std::string(48, 0) + byte(int(sample.envelope.size())) + byte(0) + byte(1) + std::string(5, 0) +
                    byte(envelopeFlags) + std::string(5, 0) + word(sample.fadeout) + std::string(22, 0);
            file += dword(int(sample.frames.size())) + dword(sample.loopStart) + dword(sample.loopLength) +
                    byte(sample.volume) + byte(0) + byte(sample.loopLength ? 1 : 0) + byte(128) + byte(0) + byte(0) +
                    text("Sample", 22);
            int previous = 0; // XM stores the difference of each frame to the previous one
            for (int8_t frame : sample.frames)
                file += byte(frame - std::exchange(previous, frame));
        }
        return file;
    }

private:
    static std::string byte(int value) { return std::string(1, char(value)); }
    static std::string word(int value) { return byte(value) + byte(value >> 8); }
    static std::string dword(int value) { return word(value) + word(value >> 16); }
    static std::string bigEndian(int value) { return byte(value >> 8) + byte(value); }
    static std::string text(std::string value, size_t length)
    {
        value.resize(length);
        return value;
    }
    // Returns the values as bytes, and then `filler` up to `length` bytes.
    static std::string list(const std::vector<int> &values, size_t length, int filler)
    {
        std::string bytes(length, char(filler));
        std::copy(values.begin(), values.end(), bytes.begin());
        return bytes;
    }
    // Returns an empty cell if the pattern has none at this place.
    static ModuleCell cellAt(const std::vector<ModuleCell> &pattern, int row, int channel)
    {
        const auto found =
            std::find_if(pattern.begin(), pattern.end(),
                         [&](const ModuleCell &cell) { return cell.row == row && cell.channel == channel; });
        return found == pattern.end() ? ModuleCell() : *found;
    }
};
