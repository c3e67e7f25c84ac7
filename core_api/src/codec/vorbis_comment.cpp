/*
 * Splits a comment at its first '=' and passes both parts to the codec as a tag.
 */
#include "codec/vorbis_comment.h"

ZIRK_RESULT addVorbisComment(Codec &codec, std::string_view comment, bool isUnique)
{
    const size_t nameLength = comment.find('=');
    if (nameLength == comment.npos)
        return ZIRK_OK;
    // The name needs a copy, because in `comment` a '=' follows it, not a 0.
    const OwnedArray<char> name = makeArray<char>(nameLength + 1);
    ZIRK_REQUIRE(name, ZIRK_ERR_NO_MEMORY);
    comment.copy(name.get(), nameLength);
    const std::string_view value = comment.substr(nameLength + 1);
    // The size includes the terminating 0: "TITLE=Abc" gives 4.
    return codec.metaData(ZIRK_TAGTYPE_VORBISCOMMENT, name.get(), value.data(), uint32_t(value.size() + 1),
                          ZIRK_TAGDATATYPE_UTF8, isUnique);
}
