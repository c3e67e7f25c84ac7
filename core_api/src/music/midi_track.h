// Reads the events of one track of a MIDI file, and processes them at their time. It passes messages to the channels of
// the song, tempo changes and texts to the song itself.
#pragma once
#include "runtime/memory.h"
#include "zirk_common.h"

#include <cmath>
#include <span>

class CodecMIDI;

// The purpose for which events are read.
enum class MIDIPass
{
    SCAN, // when the song is opened: finds its length, its tags and the waves that it needs
    SEEK, // plays silently up to another position; ignores drums, whose notes would have ended before that position
    PLAY
};

class CodecMIDITrack
{
public:
    // `data` are the events. They must exist as long as this object.
    void init(CodecMIDI *song, int index, std::span<const uint8_t> data);
    void reset();
    // Processes all events at nextTick().
    void process(MIDIPass pass);
    // The tick of the next event; infinite at the end of the track.
    double nextTick() const { return mFinished ? INFINITY : mNextTick; }

private:
    // If one of these functions fails, the track ends.
    ZIRK_RESULT readDelta();
    ZIRK_RESULT readByte(uint8_t *value);
    ZIRK_RESULT readNumber(uint32_t *value);
    ZIRK_RESULT readData(std::span<const uint8_t> *data);
    ZIRK_RESULT processEvent(MIDIPass pass);
    ZIRK_RESULT processMeta(MIDIPass pass);
    void readText(uint8_t type, std::span<const uint8_t> text);

    CodecMIDI *mSong = nullptr;
    int mIndex = 0;
    std::span<const uint8_t> mData;
    uint32_t mPosition = 0;
    double mNextTick = 0;
    bool mFinished = true;
    uint8_t mStatus = 0; // the last status byte; valid for messages without one (MIDI's "running status")
};
