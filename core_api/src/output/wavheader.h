// Writes the header of a WAV file.
#pragma once
#include "zirk_os.h"

// Writes the header at the start of the file. `dataLength` is the size of the samples in bytes; they may be written
// later. The sizes in the header have 32 bits: for longer data, the largest possible sizes are written.
ZIRK_RESULT WriteWavHeader(ZIRK_OS_FILE *file, ZIRK_SOUND_FORMAT format, int channels, int rate, uint64_t dataLength);
// Returns the position of the samples in the file, in bytes.
uint32_t WavHeaderSize(ZIRK_SOUND_FORMAT format, int channels);
