// Plays S3M modules: up to 32 channels, patterns of 64 rows, and samples of any rate. Numbers in the file are
// little-endian. Pointers are file offsets divided by 16.
//
//     0     title (28 bytes)
//     32    number of orders, number of instruments, number of patterns, flags, version (2 bytes each)
//     44    "SCRM"
//     48    global volume, speed, tempo, master volume, an unused byte, 252 if the file contains pans (1 byte each)
//     64    settings of 32 channels (1 byte each): 0 to 7 is left, 8 to 15 is right, other values are off
//     96    orders (1 byte each), pointers to the instruments, pointers to the patterns (2 bytes each),
//           then the pans of the 32 channels (1 byte each), if the file contains them
#pragma once
#include "music/tracker.h"

class CodecS3M final : public TrackerSong
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);

private:
    ZIRK_RESULT load(ModuleReader &file);
    ZIRK_RESULT readChannels(ModuleReader &file);
    ZIRK_RESULT readOrders(ModuleReader &file, int count);
    ZIRK_RESULT readInstrument(ModuleReader &file, int index);
    ZIRK_RESULT readPattern(ModuleReader &file, MusicPattern &pattern);

    void startCell(TrackerChannel &channel, const MusicCell &cell, bool isAudible) override;
    void continueCell(TrackerChannel &channel, const MusicCell &cell) override;
    // Plays the first tick of an extended effect: see TrackerSong::Extended. `previousPeriod` and `previousVolume` are
    // the values that the voice had before this cell. If the cell delays its note, the voice keeps these values until
    // the note starts.
    void startExtended(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell, int previousPeriod,
                       int previousVolume);
    void startDelayedNote(TrackerChannel &channel, const MusicCell &cell);
    // The effects "slide down" (`direction` 1, because the period increases) and "slide up" (-1).
    void slidePitch(TrackerChannel &channel, MusicVoice &voice, int direction);
    // Starts the note of the channel again, and changes its volume.
    void retrigger(TrackerChannel &channel, MusicVoice &voice);
    // Passes the changes of this tick to the source of the channel's voice.
    void updateVoice(TrackerChannel &channel);

    static constexpr int kChannelSettings = 32;
    // The index in mChannels for each of the 32 channel settings in the file; -1 if the channel is off.
    int mChannelOfSetting[kChannelSettings] = {};
    // The list of orders in the file may contain markers, but mOrders doesn't. This array converts an index in the
    // file's list to the index in mOrders.
    uint8_t mIndexOfFileOrder[kMaxMusicOrders] = {};
    int mNumFileOrders = 0;      // length of the file's list, with its markers
    bool mHasFastSlides = false; // volume slides also act on the first tick of a row
};
