// The effects that MOD and XM modules number alike. For the files that carry them out.
#pragma once
#include "music/tracker.h"

enum
{
    ARPEGGIO = 0x0,
    SLIDE_UP = 0x1,
    SLIDE_DOWN = 0x2,
    SLIDE_TO_NOTE = 0x3,
    VIBRATO = 0x4,
    SLIDE_TO_NOTE_AND_VOLUME = 0x5,
    VIBRATO_AND_VOLUME = 0x6,
    TREMOLO = 0x7,
    PAN = 0x8,
    OFFSET = 0x9,
    SLIDE_VOLUME = 0xA,
    JUMP = 0xB,
    VOLUME = 0xC,
    BREAK = 0xD,
    EXTENDED = 0xE,
    SPEED = 0xF
};

// Up by the high half of a parameter, or else down by the low one.
constexpr int slideStep(int parameter)
{
    return parameter >> 4 ? parameter >> 4 : -(parameter & 15);
}

// Slides up end here.
constexpr int kShortestPeriod = 56;

// Tremolo knows no chance.
inline MusicOscillator::Waveform tremoloWaveform(const TrackerChannel &channel)
{
    const MusicOscillator::Waveform waveform = channel.tremolo.waveform();
    return waveform == MusicOscillator::RANDOM ? MusicOscillator::SINE : waveform;
}
