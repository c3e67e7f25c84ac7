// Finds and prepares the decoders for compressed samples and for the sounds in containers, such as sample banks.
#pragma once
#include "codec/codec.h"

// The codec that decodes this kind of data; the raw codec for kinds without one of their own.
const ZIRK_CODEC_DESCRIPTION_EX *getDecoderDescription(CodecKind kind);

// Prepares an open codec for reading and seeking. A container gets a decoder for its subsounds, and a codec that
// decodes in blocks gets its staging buffer. Before the call, `widest` must hold the format of the first sound. The
// call raises its channels, frequency and sample size to the highest values of all subsounds.
ZIRK_RESULT prepareDecoding(Codec &codec, ZIRK_CODEC_WAVEFORMAT *widest);
