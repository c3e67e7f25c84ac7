// The codecs that decode what containers and compressed samples hold.
#pragma once
#include "codec/codec.h"

// Of kinds that have none of their own, the one for plain samples.
const ZIRK_CODEC_DESCRIPTION_EX *getDecoderDescription(CodecKind kind);

// What an open codec needs to read and seek: for the subsounds of a container a decoder, and for codecs that decode in
// blocks a buffer for one. `widest` comes as the format of the first sound, and gets the most channels, the highest
// frequency and the longest samples that any subsound has.
ZIRK_RESULT prepareDecoding(Codec &codec, ZIRK_CODEC_WAVEFORMAT *widest);
