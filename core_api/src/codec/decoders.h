// The codecs that decode what containers and compressed samples hold.
#pragma once
#include "codec/codec.h"

// Of kinds that have none of their own, the one for plain samples.
const ZIRK_CODEC_DESCRIPTION_EX *getDecoderDescription(CodecKind kind);

// What an open codec needs to read and seek: for the subsounds of a container a decoder, and for codecs that decode in
// blocks a buffer for one. `channels` and `frequency`, those of `format`, grow to the most that any subsound has.
ZIRK_RESULT prepareDecoding(Codec &codec, const ZIRK_CODEC_WAVEFORMAT &format, int *channels, int *frequency);
