// The start of a WAV file that the engine writes.
#pragma once
#include "zirk_os.h"

// Writes it at the start of the file, whose data is or will be `dataLength` bytes long. A file that has more than its
// 32-bit sizes can say gets the largest ones.
ZIRK_RESULT WriteWavHeader(ZIRK_OS_FILE *file, ZIRK_SOUND_FORMAT format, int channels, int rate, uint64_t dataLength);
// Where the data begins.
uint32_t WavHeaderSize(ZIRK_SOUND_FORMAT format, int channels);
