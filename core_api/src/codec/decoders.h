// Finds and prepares the decoders for compressed samples and for the sounds in containers, such as sample banks.
#pragma once
#include "codec/codec.h"

// Returns the codec that decodes this kind of data. For CODEC_KIND_PCM, this is the raw codec.
const ZIRK_CODEC_DESCRIPTION_EX *getDecoderDescription(CodecKind kind);

// Prepares an open codec for reading and seeking. A container gets a decoder for its subsounds, and a codec that
// decodes in blocks gets its staging buffer, which holds one decoded block. Before the call, `widest` must contain the
// format of the first sound. The function raises the channels, frequency and sample size of `widest` to the highest
// values of all subsounds.
ZIRK_RESULT prepareDecoding(Codec &codec, ZIRK_CODEC_WAVEFORMAT *widest);
