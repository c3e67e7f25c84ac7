// Effect numbers and helpers that MOD and XM modules have in common. Include this only in the files that carry out
// these effects.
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

// Step of a slide: up by the high half of the parameter, or down by the low half if the high one is 0.
constexpr int slideStep(int parameter)
{
    return parameter >> 4 ? parameter >> 4 : -(parameter & 15);
}

// Pitch slides up end at this period.
constexpr int kShortestPeriod = 56;

// Tremolo has no random waveform: a sine replaces it.
inline MusicOscillator::Waveform tremoloWaveform(const TrackerChannel &channel)
{
    const MusicOscillator::Waveform waveform = channel.tremolo.waveform();
    return waveform == MusicOscillator::RANDOM ? MusicOscillator::SINE : waveform;
}
