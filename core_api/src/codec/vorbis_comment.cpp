#include "codec/vorbis_comment.h"

ZIRK_RESULT addVorbisComment(Codec &codec, std::string_view comment, bool unique)
{
    const size_t length = comment.find('=');
    if (length == comment.npos)
        return ZIRK_OK;
    const OwnedArray<char> name = makeArray<char>(length + 1);
    ZIRK_REQUIRE(name, ZIRK_ERR_NO_MEMORY);
    comment.copy(name.get(), length);
    const std::string_view value = comment.substr(length + 1);
    return codec.metaData(ZIRK_TAGTYPE_VORBISCOMMENT, name.get(), value.data(), uint32_t(value.size() + 1),
                          ZIRK_TAGDATATYPE_UTF8, unique);
}
