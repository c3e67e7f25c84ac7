// The effects that MOD and XM modules number alike. For the files that carry them out.
#pragma once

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

// The high half of an extended effect's parameter.
enum
{
    FINE_UP = 0x1,
    FINE_DOWN = 0x2,
    VIBRATO_WAVE = 0x4,
    FINETUNE = 0x5,
    LOOP = 0x6,
    TREMOLO_WAVE = 0x7,
    COARSE_PAN = 0x8,
    RETRIGGER = 0x9,
    FINE_VOLUME_UP = 0xA,
    FINE_VOLUME_DOWN = 0xB,
    CUT = 0xC,
    DELAY = 0xD,
    DELAY_PATTERN = 0xE
};

// Up by the high half of a parameter, or else down by the low one.
constexpr int slideStep(int parameter)
{
    return parameter >> 4 ? parameter >> 4 : -(parameter & 15);
}

// Slides up end here.
constexpr int kShortestPeriod = 56;
