// The events of one track of a MIDI file, each when its time has come. Messages go to the song's channels, tempo and
// texts to the song.
#pragma once
#include "runtime/memory.h"
#include "zirk_common.h"

#include <cmath>
#include <span>

class CodecMIDI;

// What a walk through the events is for.
enum class MIDIPass
{
    SCAN, // to learn the length, the tags and which waves are needed
    SEEK, // to what would sound at a later time, without drums
    PLAY
};

class CodecMIDITrack
{
public:
    // The song keeps the data.
    void init(CodecMIDI *song, int index, std::span<const uint8_t> data);
    void reset();
    // All events at the next tick that has any.
    void process(MIDIPass pass);
    // Infinite at the end of the track.
    double nextTick() const { return mFinished ? INFINITY : mNextTick; }

private:
    // A failure is the end of the track.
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
    double mNextTick = 0; // of the next event
    bool mFinished = true;
    uint8_t mStatus = 0; // goes on for events that bring none
};
