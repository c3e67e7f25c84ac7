#include "music/codec_dls.h"
#include "file/file.h"

#include <algorithm>
#include <cstring>

constexpr int kDeepestList = 16;    // lists that are nested more deeply are ignored
constexpr uint32_t kNameSize = 256; // bytes, with the terminating 0

const ZIRK_CODEC_DESCRIPTION_EX *CodecDLS::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        describeCodec<CodecDLS>("ZIRK DLS Codec", ZIRK_SOUND_TYPE_DLS, ZIRK_TIMEUNIT_PCM);
    return &description;
}

ZIRK_RESULT CodecDLS::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    mType = ZIRK_SOUND_TYPE_DLS;
    ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecDLS", __func__, "attempting to open as DLS..\n");
    struct
    {
        ChunkHeader riff;
        char form[4];
    } header;
    const ZIRK_RESULT result = mFile->read(&header, sizeof(header), 1, nullptr);
    ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF, result);
    ZIRK_REQUIRE(result == ZIRK_OK && header.riff.is("RIFF") && hasId(header.form, "DLS "), ZIRK_ERR_FORMAT);
    uint32_t fileSize = 0;
    ZIRK_TRY(mFile->getSize(&fileSize));
    const uint64_t listEnd = std::min<uint64_t>(kChunkHeaderBytes + uint64_t(header.riff.size), fileSize);
    ZIRK_TRY(parseList({}, sizeof(header), listEnd, 0));
    ZIRK_REQUIRE(!mInstruments.isEmpty() && !mWaves.isEmpty(), ZIRK_ERR_FORMAT);
    numsubsounds = mWaves.count();
    return ZIRK_OK;
}

// --- Chunks. The file also states how many instruments, regions and waves it contains. These numbers may be wrong, so
// the code counts the elements of the lists.

// Reads the first `size` bytes of a record, and sets the rest of the record to 0.
template <class T> static ZIRK_RESULT readRecord(File *file, uint32_t size, T *record)
{
    *record = {}; // chunks in old files may be shorter than the record
    return file->read(record, 1, std::min<uint32_t>(size, sizeof(T)), nullptr);
}

// Reads a table: a header with its size and the number of elements, then the elements. Does nothing if `table` already
// contains elements.
template <class T> static ZIRK_RESULT readTable(File *file, uint32_t size, DynamicArray<T> *table)
{
    struct
    {
        uint32_t headerBytes, count;
    } header;
    if (size < sizeof(header) || !table->isEmpty())
        return ZIRK_OK;
    ZIRK_TRY(readRecord(file, size, &header));
    const uint32_t headerBytes = std::clamp<uint32_t>(header.headerBytes, sizeof(header), size);
    const uint32_t count = std::min<uint32_t>(header.count, (size - headerBytes) / sizeof(T));
    if (!count)
        return ZIRK_OK;
    ZIRK_TRY(file->seek(headerBytes - sizeof(header), SEEK_FROM_HERE));
    ZIRK_TRY(table->resize(int(count)));
    return file->read(table->data(), sizeof(T), count, nullptr);
}

// Reads the chunks between two positions in the file, and all lists inside them.
ZIRK_RESULT CodecDLS::parseList(const ParseContext &context, uint64_t position, uint64_t end, int depth)
{
    while (position + kChunkHeaderBytes <= end)
    {
        ChunkHeader chunk;
        ZIRK_TRY(mFile->goTo(position));
        ZIRK_TRY(mFile->read(&chunk, sizeof(chunk), 1, nullptr));
        const uint64_t bodyStart = position + kChunkHeaderBytes;
        const uint64_t nextChunk = bodyStart + chunk.size + (chunk.size & 1);
        chunk.size = uint32_t(std::min<uint64_t>(chunk.size, end - bodyStart));
        if (!chunk.is("LIST"))
            ZIRK_TRY(parseChunk(context, chunk, bodyStart));
        else if (depth < kDeepestList)
        {
            char type[4] = {};
            ZIRK_TRY(mFile->read(type, 1, std::min<uint32_t>(chunk.size, sizeof(type)), nullptr));
            ParseContext innerContext = context;
            ZIRK_TRY(enterList(type, &innerContext));
            ZIRK_TRY(parseList(innerContext, bodyStart + sizeof(type), bodyStart + chunk.size, depth + 1));
        }
        position = nextChunk;
    }
    return ZIRK_OK;
}

// Called at the start of each list. If the list describes an instrument, a region or a wave, creates this object, and
// stores its address in `context`.
ZIRK_RESULT CodecDLS::enterList(const char *type, ParseContext *context)
{
    if (hasId(type, "ins ") && !context->instrument)
        return mInstruments.pushBack(&context->instrument);
    if (hasId(type, "rgn ") && context->instrument && !context->region)
        return context->instrument->regions.pushBack(&context->region);
    if (hasId(type, "wave") && !context->wave)
        return mWaves.pushBack(&context->wave);
    return ZIRK_OK;
}

// Reads a chunk that is not a list, and stores its contents in the instrument, region or wave to which it belongs.
ZIRK_RESULT CodecDLS::parseChunk(const ParseContext &context, const ChunkHeader &chunk, uint64_t position)
{
    DLSInstrument *const instrument = context.instrument;
    DLSRegion *const region = context.region;
    DLSWave *const wave = context.wave;
    if (chunk.is("INAM") && (wave || (instrument && !region)))
        return readName(chunk.size, wave ? &wave->name : &instrument->name);
    if (chunk.is("insh") && instrument)
    {
        struct
        {
            uint32_t numRegions, bank, program;
        } header;
        ZIRK_TRY(readRecord(mFile, chunk.size, &header));
        instrument->bank = header.bank;
        instrument->program = header.program;
    }
    else if (chunk.is("art1") && instrument)
        return readTable(mFile, chunk.size, region ? &region->articulation : &instrument->articulation);
    else if (chunk.is("rgnh") && region)
        return readRecord(mFile, chunk.size, &region->header);
    else if (chunk.is("wlnk") && region)
    {
        struct
        {
            uint16_t options, phaseGroup;
            uint32_t channel, wave;
        } link;
        ZIRK_TRY(readRecord(mFile, chunk.size, &link));
        region->wave = link.wave;
    }
    else if (chunk.is("wsmp") && (wave || region))
        return readRecord(mFile, chunk.size, wave ? &wave->sampleInfo : &region->sampleInfo);
    else if (chunk.is("fmt ") && wave)
        return readRecord(mFile, chunk.size, &wave->format);
    else if (chunk.is("data") && wave)
    {
        wave->dataOffset = uint32_t(position);
        wave->dataBytes = chunk.size;
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecDLS::readName(uint32_t size, OwnedArray<char> *name)
{
    size = std::min(size, kNameSize - 1);
    *name = makeArray<char>(size + 1);
    ZIRK_REQUIRE(*name, ZIRK_ERR_NO_MEMORY);
    return mFile->read(name->get(), 1, size, nullptr);
}

// --- Waves

bool DLSWave::isPlayable() const
{
    return sampleFormat(format) != ZIRK_SOUND_FORMAT_NONE && format.channels > 0 &&
           format.channels <= ZIRK_MAX_CHANNEL_WIDTH && format.frequency > 0 && format.frequency <= INT32_MAX &&
           dataBytes >= format.bits / 8u * format.channels;
}

ZIRK_CODEC_WAVEFORMAT DLSWave::getFormat() const
{
    ZIRK_CODEC_WAVEFORMAT out = {.name = name.get()};
    if (!isPlayable())
    {
        out.format = ZIRK_SOUND_FORMAT_PCM16;
        out.channels = 1;
        out.frequency = 44100;
        out.lengthpcm = 1;
        return out;
    }
    out.format = sampleFormat(format);
    out.channels = format.channels;
    out.frequency = int(format.frequency);
    out.lengthbytes = dataBytes;
    out.lengthpcm = framesInBytes(out, dataBytes);
    const uint64_t loopEnd = std::min<uint64_t>(uint64_t(sampleInfo.loopStart) + sampleInfo.loopLength, out.lengthpcm);
    if (sampleInfo.numLoops && loopEnd > uint64_t(sampleInfo.loopStart) + 1)
    {
        out.loopstart = sampleInfo.loopStart;
        out.loopend = uint32_t(loopEnd - 1);
        out.mode = ZIRK_LOOP_NORMAL;
    }
    return out;
}

ZIRK_RESULT CodecDLS::getWaveFormatInternal(int subsound, ZIRK_CODEC_WAVEFORMAT *format)
{
    ZIRK_REQUIRE(subsound >= 0 && subsound < mWaves.count(), ZIRK_ERR_BAD_ARGUMENT);
    *format = mWaves[subsound].getFormat();
    return ZIRK_OK;
}

// Reads with mDecoder, which the last seek has set to the data of the wave.
ZIRK_RESULT CodecDLS::readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead)
{
    ZIRK_ASSERT(mDecoder && mSubSoundIndex >= 0, ZIRK_ERR_INTERNAL_FAULT);
    const DLSWave &wave = mWaves[mSubSoundIndex];
    if (wave.isPlayable())
        return mDecoder->read(buffer, samples, samplesRead);
    std::memset(buffer, 0, uint64_t(samples) * bytesPerFrame(wave.getFormat()));
    *samplesRead = samples;
    return ZIRK_OK;
}

ZIRK_RESULT CodecDLS::setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit)
{
    ZIRK_ASSERT(mDecoder, ZIRK_ERR_INTERNAL_FAULT);
    mDecoder->mDataOffset = mWaves[subsound].dataOffset;
    return mWaves[subsound].isPlayable() ? mDecoder->setPosition(0, position, unit) : ZIRK_OK;
}
