// The comments of FLAC and Ogg Vorbis files: "NAME=value" in UTF-8.
#pragma once
#include "codec/codec.h"

#include <string_view>

// As a tag of the codec. `comment` has a terminator behind it. One without a name is left out.
ZIRK_RESULT addVorbisComment(Codec &codec, std::string_view comment, bool unique);
