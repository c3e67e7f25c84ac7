// Reads the events of one track of a MIDI file, and processes them at their time. The track passes messages to the
// channels of the song, and tempo changes and texts to the song itself.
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
    SEEK, // plays silently up to another position; ignores drums, because their notes are short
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
    ZIRK_RESULT readDelta(); // reads the ticks up to the next event, and adds them to mNextTick
    ZIRK_RESULT readByte(uint8_t *value);
    ZIRK_RESULT readNumber(uint32_t *value);
    ZIRK_RESULT readData(std::span<const uint8_t> *data); // reads a length, and then as many bytes
    ZIRK_RESULT processEvent(MIDIPass pass);
    // Processes a meta event: a tempo, a text, or the end of the track.
    ZIRK_RESULT processMeta(MIDIPass pass);
    // Adds a text to the tags of the sound.
    void readText(uint8_t type, std::span<const uint8_t> text);

    CodecMIDI *mSong = nullptr;
    int mIndex = 0; // for the tag with the name of the track
    std::span<const uint8_t> mData;
    uint32_t mPosition = 0; // index of the next byte in mData
    double mNextTick = 0;
    bool mFinished = true;
    uint8_t mStatus = 0; // the last status byte; also used for messages without a status byte (MIDI's "running status")
};
