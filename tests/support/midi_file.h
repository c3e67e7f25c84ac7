// Makes MIDI files without any of the engine's code.
//
//     MidiFile song;
//     song.track().note(0, 480, 60).tempo(960, 250000).end(1920);
//     const std::string bytes = song.bytes();
#pragma once
#include <algorithm>
#include <deque>
#include <string>
#include <vector>

// Events are sorted by their ticks. The order of the calls only matters for events at the same tick.
class MidiTrack
{
public:
    // Adds an event. `bytes` are stored in the file: a status byte and its data. The functions below make the bytes for
    // common events.
    MidiTrack &event(int tick, std::initializer_list<int> bytes)
    {
        return event(tick, std::string(bytes.begin(), bytes.end()));
    }
    MidiTrack &event(int tick, const std::string &bytes)
    {
        mEvents.push_back({tick, bytes});
        return *this;
    }
    MidiTrack &note(int tick, int length, int key, int velocity = 127, int channel = 0)
    {
        return event(tick, {0x90 | channel, key, velocity}).event(tick + length, {0x80 | channel, key, 64});
    }
    MidiTrack &control(int tick, int controller, int value, int channel = 0)
    {
        return event(tick, {0xB0 | channel, controller, value});
    }
    MidiTrack &program(int tick, int number, int channel = 0) { return event(tick, {0xC0 | channel, number}); }
    // `microseconds` is the length of a quarter note.
    MidiTrack &tempo(int tick, int microseconds)
    {
        return event(tick, {0xFF, 0x51, 3, microseconds >> 16, microseconds >> 8 & 0xFF, microseconds & 0xFF});
    }
    // `type` is the type of the meta event, for example 3 for the name of the track.
    MidiTrack &text(int tick, int type, const std::string &text)
    {
        return event(tick, std::string{char(0xFF), char(type)} + variableLengthNumber(int(text.size())) + text);
    }
    // Ends the track.
    MidiTrack &end(int tick) { return event(tick, {0xFF, 0x2F, 0}); }

    // Returns the events as the file stores them, without the header of the track.
    std::string bytes() const
    {
        std::vector<Event> events(mEvents.begin(), mEvents.end());
        std::stable_sort(events.begin(), events.end(), [](const Event &a, const Event &b) { return a.tick < b.tick; });
        std::string out;
        int previousTick = 0;
        for (const Event &each : events)
        {
            out += variableLengthNumber(each.tick - previousTick) + each.bytes;
            previousTick = each.tick;
        }
        return out;
    }
    static std::string variableLengthNumber(int value)
    {
        std::string out(1, char(value & 0x7F));
        while (value >>= 7)
            out.insert(out.begin(), char(0x80 | (value & 0x7F)));
        return out;
    }

private:
    struct Event
    {
        int tick;
        std::string bytes;
    };
    std::vector<Event> mEvents;
};

class MidiFile
{
public:
    // `division` is the number of ticks per quarter note. If bit 15 is set, its two bytes are the frames per second
    // (negative) and the ticks per frame.
    explicit MidiFile(int division = 480) : mDivision(division) {}

    // Adds an empty track.
    MidiTrack &track() { return mTracks.emplace_back(); }
    std::string bytes() const
    {
        std::string out =
            "MThd" + bigEndian(6, 4) + bigEndian(1, 2) + bigEndian(int(mTracks.size()), 2) + bigEndian(mDivision, 2);
        for (const MidiTrack &each : mTracks)
            out += "MTrk" + bigEndian(int(each.bytes().size()), 4) + each.bytes();
        return out;
    }

private:
    static std::string bigEndian(int value, int size)
    {
        std::string out;
        for (int i = size - 1; i >= 0; --i)
            out += char(value >> 8 * i);
        return out;
    }

    std::deque<MidiTrack> mTracks; // a deque, so that references to tracks stay valid
    int mDivision;
};
