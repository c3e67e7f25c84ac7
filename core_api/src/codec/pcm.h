// Reads uncompressed samples for the WAV, AIFF and raw codecs and for PCM sample banks. The samples begin at the
// codec's data offset, in the format of its `waveformat`.
#pragma once
#include "codec/codec.h"

// Reads up to `frames` frames. Returns ZIRK_ERR_FILE_EOF when the data end earlier. `isUnsigned8` tells whether the
// file stores 8-bit samples without sign. The samples in `buffer` are always signed.
ZIRK_RESULT readPCM(Codec &codec, bool isUnsigned8, void *buffer, uint32_t frames, uint32_t *framesRead);
// Seeks to a position in frames or raw bytes, at most to the end of the data.
ZIRK_RESULT seekPCM(Codec &codec, uint32_t position, ZIRK_TIMEUNIT unit);

// Makes the float samples of damaged files harmless: NaN becomes 0, and all others are limited to 8 times full scale. A
// NaN would silence every sound that passes through the same DSP units, and huge values would drown out all other
// sounds.
void sanitiseSamples(float *samples, size_t count);
