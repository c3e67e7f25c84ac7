// Reads the events of one track of a MIDI file, and carries each out when its tick has come: messages go to the
// channels of the song, tempo and texts to the song itself.
#pragma once
#include "runtime/memory.h"
#include "zirk_common.h"

#include <cmath>
#include <span>

class CodecMIDI;

// Why the events are read.
enum class MIDIPass
{
    SCAN, // to learn the length, the tags and which waves are needed
    SEEK, // to reach another position: notes start as in PLAY, but drums are left out
    PLAY
};

class CodecMIDITrack
{
public:
    // The song owns `data`.
    void init(CodecMIDI *song, int index, std::span<const uint8_t> data);
    void reset();
    // Carries out all events at nextTick().
    void process(MIDIPass pass);
    // The tick of the next event; infinite at the end of the track.
    double nextTick() const { return mFinished ? INFINITY : mNextTick; }

private:
    // If one of these fails, the track ends.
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
    uint8_t mStatus = 0; // running status: the last status byte, used for messages that have none
};
