// Plays MOD modules: up to 32 channels, 31 samples and patterns of 64 rows. Numbers in the file are big-endian.
//
//     0     title, 20 characters
//     20    31 samples of 30 bytes: name (22), length, finetune (8 bits), volume (8 bits), loop start, loop length.
//           Lengths are 16 bits and count pairs of bytes
//     950   number of orders, an unused byte, 128 orders
//     1080  signature, which depends on the number of channels
//     1084  patterns: 64 rows of cells of 4 bytes; then the samples, signed bytes
#pragma once
#include "music/tracker.h"

class CodecMOD final : public TrackerSong
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);

private:
    // Returns the number of channels; it may be out of range. Returns kUnknownSignature if the signature is not that of
    // a MOD module.
    static int channelsFromSignature(const uint8_t *signature);
    ZIRK_RESULT load(ModuleReader &file, int channels);
    ZIRK_RESULT readSampleHeader(ModuleReader &file, MusicSample &sample);
    ZIRK_RESULT readPattern(ModuleReader &file, MusicPattern &pattern);
    void readSamples(ModuleReader &file);

    void startCell(TrackerChannel &channel, const MusicCell &cell, bool isAudible) override;
    void continueCell(TrackerChannel &channel, const MusicCell &cell) override;
    // startExtended() and continueExtended() play extended effects: see TrackerSong::Extended. `previousPeriod` and
    // `previousVolume` are the values that the voice had before this cell.
    void startExtended(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell, int previousPeriod,
                       int previousVolume);
    void continueExtended(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell);
    // Starts the sample at the pitch of the last note of the channel.
    void startNote(TrackerChannel &channel, MusicVoice &voice);
    // Passes the voice's volume and pitch to its source.
    void updateVoice(TrackerChannel &channel);
};
