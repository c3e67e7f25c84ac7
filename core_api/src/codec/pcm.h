// Plain samples in a file, as the WAV, AIFF and raw codecs and PCM sample banks have them: from the codec's data offset
// on, in the format of its `waveformat`.
#pragma once
#include "codec/codec.h"

// ZIRK_ERR_FILE_EOF at the end of the data. `unsigned8` says how 8-bit samples are stored; they come out signed.
ZIRK_RESULT readPCM(Codec &codec, bool unsigned8, void *buffer, uint32_t samples, uint32_t *samplesRead);
// In samples or raw bytes; behind the end is the end.
ZIRK_RESULT seekPCM(Codec &codec, uint32_t position, ZIRK_TIMEUNIT unit);

// Floats of damaged files may be anything. What is no number would silence all that goes through the same units, and
// what is far beyond full scale would drown it, however soft its volume is.
void keepToSound(float *samples, size_t count);
