// The functions of the engine that codecs may call: read the sound's file, add tags, allocate memory, log.
#include "codec/codec.h"
#include "file/file.h"
#include "runtime/plugin_services.h"

static ZIRK_RESULT addTag(ZIRK_CODEC_STATE *codec, ZIRK_TAGTYPE type, char *name, void *data, unsigned int length,
                          ZIRK_TAGDATATYPE dataType, int unique)
{
    ZIRK_REQUIRE(codec && name && (data || length == 0), ZIRK_ERR_BAD_ARGUMENT);
    return static_cast<Codec *>(codec)->metaData(type, name, data, length, dataType, unique == 1);
}

// Gets the codec's file. Returns ZIRK_ERR_NOT_SUPPORTED when the codec has no file.
static ZIRK_RESULT fileOf(ZIRK_CODEC_STATE *codec, File **file)
{
    ZIRK_REQUIRE(codec, ZIRK_ERR_BAD_ARGUMENT);
    *file = static_cast<Codec *>(codec)->mFile;
    return *file ? ZIRK_OK : ZIRK_ERR_NOT_SUPPORTED;
}

static ZIRK_RESULT read(ZIRK_CODEC_STATE *codec, void *buffer, unsigned int size, unsigned int *bytesRead)
{
    File *file;
    ZIRK_TRY(fileOf(codec, &file));
    ZIRK_REQUIRE(buffer, ZIRK_ERR_BAD_ARGUMENT);
    return file->read(buffer, 1, size, bytesRead);
}

// `position` counts from the start of the codec's data, mDataOffset, not from the start of the file.
static ZIRK_RESULT seek(ZIRK_CODEC_STATE *codec, unsigned int position, ZIRK_CODEC_SEEK_METHOD method)
{
    File *file;
    ZIRK_TRY(fileOf(codec, &file));
    if (method != ZIRK_CODEC_SEEK_METHOD_SET)
        return file->seek(int(position), method);
    const uint64_t filePosition = uint64_t(static_cast<Codec *>(codec)->mDataOffset) + position;
    ZIRK_REQUIRE(filePosition <= kLastPosition, ZIRK_ERR_BAD_POSITION);
    return file->seek(int64_t(filePosition), method);
}

// Calls `getter`, which is either File::tell or File::getSize. Then subtracts mDataOffset from the value, because
// codecs count positions from the start of their data.
static ZIRK_RESULT getRelativeToDataStart(ZIRK_CODEC_STATE *codec, ZIRK_RESULT (File::*getter)(uint32_t *),
                                          unsigned int *value)
{
    File *file;
    ZIRK_TRY(fileOf(codec, &file));
    ZIRK_REQUIRE(value, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY((file->*getter)(value));
    *value -= std::min(*value, static_cast<Codec *>(codec)->mDataOffset);
    return ZIRK_OK;
}

static ZIRK_RESULT tell(ZIRK_CODEC_STATE *codec, unsigned int *position)
{
    return getRelativeToDataStart(codec, &File::tell, position);
}

static ZIRK_RESULT getSize(ZIRK_CODEC_STATE *codec, unsigned int *size)
{
    return getRelativeToDataStart(codec, &File::getSize, size);
}

const ZIRK_CODEC_STATE_FUNCTIONS kCodecServices = {addTag, pluginAlloc, pluginFree, pluginLog,
                                                   read,   seek,        tell,       getSize};
