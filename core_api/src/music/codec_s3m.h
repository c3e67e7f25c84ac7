// Plays S3M modules: up to 32 channels, patterns of 64 rows, and samples of any rate. Numbers in the file are
// little-endian. Pointers are file offsets divided by 16.
//
//     0     title (28), a byte
//     32    numbers of orders, instruments and patterns, flags, version; 16 bits if no size is given
//     44    "SCRM", global volume, speed, tempo, master volume, a byte, whether there are pans; 8 bits each
//     64    channels (32 bytes): 0 to 7 left, 8 to 15 right, others are off
//     96    orders (8 bits each), pointers to the instruments, pointers to the patterns, pans (32 bytes)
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
    void startExtended(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell, int period, int volume);
    void startDelayedNote(TrackerChannel &channel, const MusicCell &cell);
    void slidePitch(TrackerChannel &channel, MusicVoice &voice, int direction);
    void retrigger(TrackerChannel &channel, MusicVoice &voice);
    void updateVoice(TrackerChannel &channel);

    static constexpr int kSettings = 32;
    // The file has 32 channel settings, of one byte each. For each setting: index in mChannels; -1: the channel is off.
    int mChannelOfSetting[kSettings] = {};
    // The file's list of orders contains markers, mOrders doesn't: index in mOrders for each entry of the file.
    uint8_t mIndexOfFileOrder[kMaxMusicOrders] = {};
    int mNumFileOrders = 0;      // number of entries in the file's list
    bool mHasFastSlides = false; // volume slides also act on the first tick of a row
};
