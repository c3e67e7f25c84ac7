// The codecs that decode what containers and compressed samples hold.
#pragma once
#include "codec/codec.h"

// Of kinds that have none of their own, the one for plain samples. Null for a kind whose codec is not built in.
const ZIRK_CODEC_DESCRIPTION_EX *getDecoderDescription(CodecKind kind);
