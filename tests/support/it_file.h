// Makes modules in the IT format. Patterns are written as music trackers show them: each channel has a note, an
// instrument, the byte of the volume column and an effect with its parameter. Dots stand for empty fields, and bars
// separate the channels.
//
//     ITFile file;
//     file.samples = {{.frames = {...}}};
//     file.patterns = {{"C-5 1 . D04 | E-5 1", ". . . T80"}};
//     file.bytes()
#pragma once
#include <cstdint>
#include <cstring>
#include <sstream>
#include <string>
#include <vector>

struct ITFile
{
    struct Sample
    {
        std::vector<int16_t> frames; // not interleaved: all frames of the left channel, then those of the right one
        int channels = 1;
        int bits = 16; // 16, or 8: then only the upper half of each sample is stored
        int loopBegin = 0, loopEnd = 0;
        int flags = 0; // more bits for the flags of the sample header
        int rate = 8363;
        int volume = 64;
        int globalVolume = 64;
        int pan = 0;             // 0 to 64, plus 128 if the sample has its own pan
        int vibrato[4] = {};     // speed, depth, rate, wave
        std::string packed = {}; // compressed data, which replaces `frames`
        int convert = 1;         // how the samples are stored: 1 = signed, 0 = unsigned, 4 = differences
    };
    struct Envelope
    {
        int flags = 0; // 1: on, 2: loop, 4: sustain loop, 8: carry, 128: controls the filter instead of the pitch
        std::vector<std::pair<int, int>> nodes = {}; // tick and value
        int loop[4] = {};                            // begin and end of the loop, then of the sustain loop
    };
    struct Instrument
    {
        int sample = 1;  // the sample that all notes play, counted from 1
        int newNote = 0; // what happens to the previous note when a new one starts; 0: it is cut
        // When an older note counts as a duplicate of the new one (0: never), and what happens to the older note.
        int duplicate = 0, duplicateAction = 0;
        int fadeout = 0; // decrease of the volume per tick while a note fades out
        // Change of the pan per semitone, in eighths, and the note at which this change is 0.
        int panSeparation = 0, panCentre = 60;
        int globalVolume = 128;
        int pan = 128;                 // 0 to 64; 128: the instrument has no pan
        int cutoff = 0, resonance = 0; // plus 128 if they are set
        int effectSlot = 0;            // plus 128 if the instrument has an effect
        Envelope volumeEnvelope = {}, panEnvelope = {}, pitchEnvelope = {};
    };
    using Pattern = std::vector<std::string>; // one string for each row

    int flags = 8; // 8: linear pitch; bytes() adds 4 if there are instruments
    int speed = 6, tempo = 125;
    int globalVolume = 128;
    int compatibleVersion = 0x214;
    std::vector<int> orders = {0};
    std::vector<Sample> samples;
    std::vector<Instrument> instruments = {};
    std::vector<Pattern> patterns;
    std::string extensions = {};                // optional data after the table with the positions of all parts
    std::string message = {};                   // a text for the listener
    std::vector<std::pair<int, int>> pans = {}; // channel (from 0) and pan; the other channels are in the middle
    int emptySamples = 0;                       // number of samples without data, which follow after `samples`

    // Returns the content of the file.
    std::string bytes() const
    {
        const int numSamples = int(samples.size()) + emptySamples;
        std::string file = "IMPM" + padded("A song", 26) +
                           words({0x1004, int(orders.size()), int(instruments.size()), numSamples, int(patterns.size()),
                                  0x214, compatibleVersion, flags | (instruments.empty() ? 0 : 4), 0}) +
                           chars({globalVolume, 128, speed, tempo, 128, 0}) + words({int(message.size())});
        const size_t messageOffset = file.size();
        file += std::string(8, 0) + std::string(64, 32) + std::string(64, 64);
        for (const auto &[channel, pan] : pans)
            file[64 + channel] = char(pan);
        file += chars(orders);
        size_t nextOffset = file.size();
        file += std::string(4 * (instruments.size() + samples.size() + emptySamples + patterns.size()), 0) + extensions;
        // Starts a part of the file. Writes its position into the table entry at `offset`, and moves `offset` to the
        // next entry.
        const auto startPart = [&](size_t &offset)
        {
            put(file, offset, uint32_t(file.size()));
            offset += 4;
        };
        if (size_t offset = messageOffset; !message.empty())
            startPart(offset);
        file += message;
        for (const Instrument &instrument : instruments)
        {
            startPart(nextOffset);
            file += header(instrument);
        }
        std::vector<size_t> dataOffsets;
        for (const Sample &sample : samples)
        {
            startPart(nextOffset);
            dataOffsets.push_back(file.size() + 72); // the sample header stores the position of the data at byte 72
            file += header(sample);
        }
        for (int i = 0; i < emptySamples; ++i)
        {
            startPart(nextOffset);
            file += header(Sample());
        }
        for (const Pattern &pattern : patterns)
        {
            startPart(nextOffset);
            std::string packed;
            for (const std::string &row : pattern)
                packed += packedRow(row);
            file += words({int(packed.size()), int(pattern.size())}) + std::string(4, 0) + packed;
        }
        for (size_t i = 0; i < samples.size(); ++i)
        {
            startPart(dataOffsets[i]);
            file += samples[i].packed;
            if (samples[i].packed.empty())
                for (int16_t frame : samples[i].frames)
                    file += samples[i].bits == 16 ? words({frame}) : chars({frame >> 8});
        }
        return file;
    }

    // chars(), words() and dword() return numbers of 1, 2 and 4 bytes, in little-endian order.
    static std::string chars(const std::vector<int> &values) { return std::string(values.begin(), values.end()); }
    static std::string words(const std::vector<int> &values)
    {
        std::string bytes;
        for (int value : values)
            bytes += {char(value), char(value >> 8)};
        return bytes;
    }
    static std::string dword(uint32_t value) { return words({int(value & 0xFFFF), int(value >> 16)}); }
    // Fills the text with zeros up to `size` bytes.
    static std::string padded(std::string text, size_t size)
    {
        text.resize(size);
        return text;
    }

private:
    static void put(std::string &file, size_t position, uint32_t value)
    {
        std::memcpy(&file[position], &value, sizeof value);
    }

    static std::string header(const Sample &s)
    {
        const int flags = s.flags | 1 | (s.bits == 16 ? 2 : 0) | (s.channels > 1 ? 4 : 0) | (s.packed.empty() ? 0 : 8) |
                          (s.loopEnd > s.loopBegin ? 16 : 0);
        return "IMPS" + std::string(13, 0) + chars({s.globalVolume, flags, s.volume}) + padded("A sample", 26) +
               chars({s.convert, s.pan}) + dword(uint32_t(s.frames.size()) / s.channels) + dword(s.loopBegin) +
               dword(s.loopEnd) + dword(s.rate) + std::string(12, 0) +
               chars({s.vibrato[0], s.vibrato[1], s.vibrato[2], s.vibrato[3]});
    }
    static std::string header(const Envelope &e)
    {
        std::string nodes;
        for (const auto &[tick, value] : e.nodes)
            nodes += chars({value}) + words({tick});
        return chars({e.flags, int(e.nodes.size()), e.loop[0], e.loop[1], e.loop[2], e.loop[3]}) + padded(nodes, 76);
    }
    static std::string header(const Instrument &i)
    {
        std::string keys;
        for (int note = 0; note < 120; ++note)
            keys += chars({note, i.sample});
        return "IMPI" + std::string(13, 0) + chars({i.newNote, i.duplicate, i.duplicateAction}) + words({i.fadeout}) +
               chars({i.panSeparation, i.panCentre, i.globalVolume, i.pan, 0, 0}) + std::string(4, 0) +
               padded("An instrument", 26) + chars({i.cutoff, i.resonance, i.effectSlot}) + std::string(3, 0) + keys +
               header(i.volumeEnvelope) + header(i.panEnvelope) + header(i.pitchEnvelope) + std::string(4, 0);
    }

    // Converts a note such as "C-5" to its number. "===" releases the playing note, and "^^^" cuts it.
    static int note(const std::string &text)
    {
        if (text == "===" || text == "^^^")
            return text == "===" ? 255 : 254;
        const std::string names = "C-C#D-D#E-F-F#G-G#A-A#B-";
        return int(names.find(text.substr(0, 2))) / 2 + 12 * (text[2] - '0');
    }
    // Packs a row. For each channel that isn't empty, the result contains the number of the channel, a mask that tells
    // which fields follow, and these fields.
    static std::string packedRow(const std::string &row)
    {
        std::string packed, cell;
        std::istringstream cells(row);
        for (int channel = 1; std::getline(cells, cell, '|'); ++channel)
        {
            std::istringstream words(cell);
            std::string fields[4];
            for (std::string &field : fields)
                words >> field;
            int mask = 0; // which fields the cell has: 1: note, 2: instrument, 4: volume, 8: effect
            std::string values;
            const auto addField = [&](int index, std::vector<int> bytes)
            {
                mask |= 1 << index;
                values += chars(bytes);
            };
            const auto hasField = [&](int index) { return !fields[index].empty() && fields[index] != "."; };
            if (hasField(0))
                addField(0, {note(fields[0])});
            if (hasField(1))
                addField(1, {std::stoi(fields[1])});
            if (hasField(2))
                addField(2, {std::stoi(fields[2])});
            if (hasField(3))
                addField(3, {fields[3][0] - 'A' + 1, std::stoi(fields[3].substr(1), nullptr, 16)});
            if (mask)
                packed += chars({channel | 128, mask}) + values;
        }
        return packed + char(0);
    }
};
