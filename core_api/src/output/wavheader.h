// The start of a WAV file that the engine writes.
#pragma once
#include "zirk_os.h"

// Writes the header at the start of the file. The data is `dataLength` bytes long, and may be written later. The sizes
// in the header have 32 bits: if the data is too long for them, the largest possible sizes are written.
ZIRK_RESULT WriteWavHeader(ZIRK_OS_FILE *file, ZIRK_SOUND_FORMAT format, int channels, int rate, uint64_t dataLength);
// Where the data begins in the file, in bytes.
uint32_t WavHeaderSize(ZIRK_SOUND_FORMAT format, int channels);
