// Effect numbers and helper functions for MOD and XM modules. Only for the .cpp files of these players, because other
// formats use the same names for other numbers.
#pragma once
#include "music/tracker.h"

#include <algorithm>

// SLIDE_UP, SLIDE_DOWN and SLIDE_TO_NOTE change the pitch.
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
    OFFSET = 0x9, // starts the sample at a later frame
    SLIDE_VOLUME = 0xA,
    JUMP = 0xB, // continues at another order
    VOLUME = 0xC,
    BREAK = 0xD,    // ends the pattern, and continues at a row of the next order
    EXTENDED = 0xE, // several effects: see TrackerSong::Extended
    SPEED = 0xF     // sets the speed or the tempo: see TrackerSong::setSpeedOrTempo
};

// Returns how much a slide of a volume or pan changes the value on each tick. The upper 4 bits of the parameter are a
// step up. If they are 0, the lower 4 bits are a step down.
constexpr int slideStep(int parameter)
{
    return parameter >> 4 ? parameter >> 4 : -(parameter & 15);
}

// Returns the value after one step of a slide. Upwards, the slide ends at `max`; downwards, it ends at 0.
constexpr int slide(int value, int step, int max)
{
    return step > 0 ? std::min(value + step, max) : std::max(value + step, 0);
}

// Adds a step of a volume slide. A cell may set a volume above 64, and a slide down then starts from there.
inline void slideVolume(MusicVoice &voice, int step)
{
    voice.volume = slide(voice.volume, step, 64);
    voice.update |= MUSIC_VOLUME;
}
// Like slideVolume for a step upwards. But a volume above 64 becomes 64 even if the step is 0.
inline void raiseVolume(MusicVoice &voice, int step)
{
    voice.volume = std::min(voice.volume + step, 64);
    voice.update |= MUSIC_VOLUME;
}

// The period at which pitch slides upwards stop, in the units of kMusicPeriods. A short period is a high pitch.
constexpr int kShortestPeriod = 56;

// Returns the waveform of the tremolo. It has no random waveform: a sine is used instead.
inline MusicOscillator::Waveform tremoloWaveform(const TrackerChannel &channel)
{
    const MusicOscillator::Waveform waveform = channel.tremolo.waveform();
    return waveform == MusicOscillator::RANDOM ? MusicOscillator::SINE : waveform;
}
