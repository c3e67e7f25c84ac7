// Effect numbers and helper functions for MOD and XM modules. Only for the .cpp files of these players, because other
// formats use the same names for other numbers.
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

// Returns the change per tick of a slide effect: the upper 4 bits of the parameter are a step up. If these are 0, the
// lower 4 bits are a step down.
constexpr int slideStep(int parameter)
{
    return parameter >> 4 ? parameter >> 4 : -(parameter & 15);
}

// The limit for pitch slides up. A short period is a high pitch.
constexpr int kShortestPeriod = 56;

// Returns the waveform of the tremolo. It has no random waveform: a sine is used instead.
inline MusicOscillator::Waveform tremoloWaveform(const TrackerChannel &channel)
{
    const MusicOscillator::Waveform waveform = channel.tremolo.waveform();
    return waveform == MusicOscillator::RANDOM ? MusicOscillator::SINE : waveform;
}
