// Music whose notes a test can tell apart, even when several begin at the same time. Note n is a click of a single
// sample with the level 2^-(n + 1), so the bits of an output sample tell which notes begin at this sample.
#pragma once
#include "support/event_runtime.h"

#include <cmath>
#include <gtest/gtest.h>

constexpr int kNoteCount = 15; // notes have the numbers 0 to 14

struct Note
{
    int number;
    long frame; // at which the note begins
    bool operator==(const Note &) const = default;
    friend std::ostream &operator<<(std::ostream &out, const Note &note)
    {
        return out << note.number << " at " << note.frame;
    }
};

// Returns the notes that begin in `heard`, the earliest first. `heard` is the left channel of the played piece.
inline std::vector<Note> notesIn(const Samples &heard)
{
    std::vector<Note> notes;
    for (size_t i = 0; i < heard.size(); ++i)
        if (const long sum = std::lround(heard[i] * 32768); sum > 0)
            for (int number = 0; number < kNoteCount; ++number)
                if (sum & 1 << (kNoteCount - 1 - number))
                    notes.push_back({number, long(i)});
    return notes;
}

// Returns the frames at which the notes with this number begin.
inline std::vector<long> framesOf(int number, const std::vector<Note> &notes)
{
    std::vector<long> frames;
    for (const Note &note : notes)
        if (note.number == number)
            frames.push_back(note.frame);
    return frames;
}

// A bank with one event that plays notes. All positions and lengths are in ticks of the event's timeline.
struct Piece : EventBank
{
    EventItem event{.number = 100};
    const uint32_t layout = parameter({.name = "Go"}); // parameter layout of "Go": see goCondition()
    const int rate;                                    // sample rate of the notes and of the mixer

    explicit Piece(int rate = 48000) : rate(rate) { event.parameters = {layout}; }
    // Returns a condition that is true after the host has set the parameter "Go" to 1. Tests use the condition for
    // transitions and instruments that wait for the host.
    std::string goCondition() const { return within(parameterOf(layout), 0.5f, 1); }
    // Adds the click of a note to the bank. Returns the number of the click's waveform.
    uint32_t sound(int number)
    {
        Samples click = ::silence(64);
        click[0] = std::ldexp(1.0f, -(number + 1));
        return waveform(stereo(click, click), 1, rate);
    }
    // Adds an instrument that plays a note. Returns the number of the instrument. The note is heard only if the test
    // gives the instrument a clip or adds it to a playlist.
    uint32_t note(int number, const InstrumentItem &item = {}) { return instrument(sound(number), event, item); }
    // Adds a note to the timeline: an instrument and its clip.
    void play(int number, uint32_t position, uint32_t length = 100)
    {
        event.triggered.push_back({note(number), position, length});
    }
    // Adds a marker to the timeline. Returns the number of the marker. A marker of length 0 is a point.
    uint32_t marker(uint32_t position, uint32_t length = 0)
    {
        event.markers.push_back({next(), position, "marker", length});
        return event.markers.back().number;
    }
    // Adds a transition. When the timeline arrives at position `from`, it always jumps to position `to`.
    void jump(uint32_t from, uint32_t to) { event.transitions.push_back({next(), marker(to), from, from}); }
};

// Plays a piece for `seconds` and returns the notes that were heard. Sets the parameter "Go" to 1 after `goAfter`
// seconds. `blockLength` is the length of a mixer block in frames.
inline std::vector<Note> perform(Piece &piece, double seconds, double goAfter = 1e9, unsigned blockLength = 512)
{
    piece.add(piece.event);
    EventRuntime runtime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                         {.rate = piece.rate, .blockLength = blockLength});
    runtime.load(piece);
    ZIRK::Quorin::EventInstance *instance = runtime.create(piece.event.number);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const int blocks = int(seconds * piece.rate / blockLength),
              blocksBeforeGo = int(std::min(goAfter, seconds) * piece.rate / blockLength);
    Samples heard = runtime.renderBlocks(blocksBeforeGo).left();
    EXPECT_EQ(instance->setParameterByName("Go", 1), ZIRK_OK);
    const Samples rest = runtime.renderBlocks(blocks - blocksBeforeGo).left();
    heard.insert(heard.end(), rest.begin(), rest.end());
    return notesIn(heard);
}
