// The comments of FLAC and Ogg Vorbis files: "NAME=value" in UTF-8.
#pragma once
#include "codec/codec.h"

#include <string_view>

// Adds a comment to the codec's tags. If `isUnique` is true, the comment replaces the tag with the same name. A comment
// without a name is ignored. A terminating 0 must follow the last character of `comment`.
ZIRK_RESULT addVorbisComment(Codec &codec, std::string_view comment, bool isUnique);
