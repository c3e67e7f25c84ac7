// The start of a WAV file that the engine writes.
#pragma once
#include "zirk_os.h"

// Writes the header at the start of the file. The data is `dataLength` bytes long, and may be written later. The header
// has 32-bit sizes: a longer file gets the largest ones.
ZIRK_RESULT WriteWavHeader(ZIRK_OS_FILE *file, ZIRK_SOUND_FORMAT format, int channels, int rate, uint64_t dataLength);
// Where the data begins in the file, in bytes.
uint32_t WavHeaderSize(ZIRK_SOUND_FORMAT format, int channels);
