// Music whose notes can be told apart wherever they sound together. Note n is a single sample of 2^-(n + 1), so what is
// heard at one moment is a sum of them.
#pragma once
#include "support/event_runtime.h"

#include <cmath>
#include <gtest/gtest.h>

constexpr int kNotes = 15; // from 0 on

struct Note
{
    int number;
    long place; // in frames
    bool operator==(const Note &) const = default;
    friend std::ostream &operator<<(std::ostream &out, const Note &note)
    {
        return out << note.number << " at " << note.place;
    }
};

inline std::vector<Note> notesIn(const Samples &heard)
{
    std::vector<Note> notes;
    for (size_t i = 0; i < heard.size(); ++i)
        if (const long sum = std::lround(heard[i] * 32768); sum > 0)
            for (int number = 0; number < kNotes; ++number)
                if (sum & 1 << (kNotes - 1 - number))
                    notes.push_back({number, long(i)});
    return notes;
}

inline std::vector<long> placesOf(int number, const std::vector<Note> &notes)
{
    std::vector<long> places;
    for (const Note &note : notes)
        if (note.number == number)
            places.push_back(note.place);
    return places;
}

// A bank with one event. The host sets the event's parameter "Go" to lead the music on; goCondition() is the condition
// for that.
struct Piece : EventBank
{
    EventItem event{.number = 100};
    const uint32_t layout = parameter({.name = "Go"});
    const int rate;

    explicit Piece(int rate = 48000) : rate(rate) { event.parameters = {layout}; }
    std::string goCondition() const { return within(parameterOf(layout), 0.5f, 1); }
    uint32_t sound(int number)
    {
        Samples click = ::silence(64);
        click[0] = std::ldexp(1.0f, -(number + 1));
        return waveform(stereo(click, click), 1, rate);
    }
    uint32_t note(int number, const InstrumentItem &item = {}) { return instrument(sound(number), event, item); }
    void play(int number, uint32_t position, uint32_t length = 100)
    {
        event.triggered.push_back({note(number), position, length});
    }
    uint32_t marker(uint32_t position, uint32_t length = 0)
    {
        event.markers.push_back({next(), position, "marker", length});
        return event.markers.back().number;
    }
    void jump(uint32_t from, uint32_t to) { event.transitions.push_back({next(), marker(to), from, from}); }
};

// Plays a piece for some seconds, from its first block on; "Go" is set after `goAfter` seconds.
inline std::vector<Note> perform(Piece &piece, double seconds, double goAfter = 1e9, unsigned block = 512)
{
    piece.add(piece.event);
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                         {.rate = piece.rate, .blockLength = block});
    runtime.load(piece);
    ZIRK::Quorin::EventInstance *instance = runtime.create(piece.event.number);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const int blocks = int(seconds * piece.rate / block), before = int(std::min(goAfter, seconds) * piece.rate / block);
    Samples heard = runtime.renderBlocks(before).left();
    EXPECT_EQ(instance->setParameterByName("Go", 1), ZIRK_OK);
    const Samples rest = runtime.renderBlocks(blocks - before).left();
    heard.insert(heard.end(), rest.begin(), rest.end());
    return notesIn(heard);
}
