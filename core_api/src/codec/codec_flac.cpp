#include "codec/codec_flac.h"
#include "codec/bytes.h"
#include "codec/vorbis_comment.h"
#include "core/speakers.h"
#include "file/file.h"

#include <algorithm>
#include <cstring>

constexpr uint32_t kMinBlockCapacity = 8192; // frames
constexpr uint32_t kSmallestBlockBytes = 10; // bytes of the smallest block in a file
constexpr uint32_t kLongestComment = 4096;   // bytes; longer comments are ignored
constexpr uint32_t kFirstDamageSkip = 4096;  // frames: the distance that a seek into damaged data skips at first
constexpr uint32_t kMaxDamageSkip = 65536;   // frames: the longest distance that such a seek skips

#define CODEC_LOG(level, ...) ZIRK_LOG(level, "CodecFLAC", __func__, __VA_ARGS__)

const ZIRK_CODEC_DESCRIPTION_EX *CodecFLAC::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        describeCodec<CodecFLAC>("ZIRK FLAC Codec", ZIRK_SOUND_TYPE_FLAC, ZIRK_TIMEUNIT_PCM);
    return &description;
}

// --- The callbacks of libFLAC. Their parameter `data` is the CodecFLAC object.

struct CodecFLAC::Callbacks
{
    static CodecFLAC &codec(void *data) { return *static_cast<CodecFLAC *>(data); }
    static File &file(void *data) { return *codec(data).mFile; }

    static FLAC__StreamDecoderReadStatus read(const FLAC__StreamDecoder *, FLAC__byte *buffer, size_t *bytes,
                                              void *data)
    {
        uint32_t bytesRead = 0;
        const ZIRK_RESULT result =
            file(data).read(buffer, 1, uint32_t(std::min<size_t>(*bytes, INT32_MAX)), &bytesRead);
        *bytes = bytesRead;
        codec(data).mFileResult = result;
        if (bytesRead)
            return FLAC__STREAM_DECODER_READ_STATUS_CONTINUE;
        return result == ZIRK_ERR_FILE_EOF ? FLAC__STREAM_DECODER_READ_STATUS_END_OF_STREAM
                                           : FLAC__STREAM_DECODER_READ_STATUS_ABORT;
    }

    static FLAC__StreamDecoderSeekStatus seek(const FLAC__StreamDecoder *, FLAC__uint64 offset, void *data)
    {
        const bool hasSucceeded =
            offset <= kLastPosition && file(data).seek(int64_t(offset), SEEK_FROM_START) == ZIRK_OK;
        return hasSucceeded ? FLAC__STREAM_DECODER_SEEK_STATUS_OK : FLAC__STREAM_DECODER_SEEK_STATUS_ERROR;
    }

    static FLAC__StreamDecoderTellStatus tell(const FLAC__StreamDecoder *, FLAC__uint64 *offset, void *data)
    {
        uint32_t position = 0;
        const bool hasSucceeded = file(data).tell(&position) == ZIRK_OK;
        *offset = position;
        return hasSucceeded ? FLAC__STREAM_DECODER_TELL_STATUS_OK : FLAC__STREAM_DECODER_TELL_STATUS_ERROR;
    }

    static FLAC__StreamDecoderLengthStatus length(const FLAC__StreamDecoder *, FLAC__uint64 *length, void *data)
    {
        uint32_t size = 0;
        const bool hasSucceeded = file(data).getSize(&size) == ZIRK_OK && size != kUnknownLength;
        *length = size;
        return hasSucceeded ? FLAC__STREAM_DECODER_LENGTH_STATUS_OK : FLAC__STREAM_DECODER_LENGTH_STATUS_ERROR;
    }

    static FLAC__bool isAtEnd(const FLAC__StreamDecoder *, void *data)
    {
        uint32_t position = 0, size = 0;
        return file(data).tell(&position) == ZIRK_OK && file(data).getSize(&size) == ZIRK_OK && position >= size;
    }

    static FLAC__StreamDecoderWriteStatus write(const FLAC__StreamDecoder *, const FLAC__Frame *frame,
                                                const FLAC__int32 *const channels[], void *data)
    {
        codec(data).storeBlock(frame->header, channels);
        return FLAC__STREAM_DECODER_WRITE_STATUS_CONTINUE;
    }

    static void metadata(const FLAC__StreamDecoder *, const FLAC__StreamMetadata *block, void *data)
    {
        if (block->type == FLAC__METADATA_TYPE_STREAMINFO)
            codec(data).setFormat(block->data.stream_info);
        if (block->type != FLAC__METADATA_TYPE_VORBIS_COMMENT)
            return;
        const FLAC__StreamMetadata_VorbisComment &comments = block->data.vorbis_comment;
        for (uint32_t i = 0; i < std::min<uint32_t>(comments.num_comments, Metadata::kMaxTags); ++i)
        {
            const FLAC__StreamMetadata_VorbisComment_Entry &entry = comments.comments[i];
            if (entry.length < kLongestComment)
                addVorbisComment(codec(data), {reinterpret_cast<const char *>(entry.entry), entry.length}, false);
        }
    }

    // Nothing to do: after an error libFLAC continues with the next undamaged block.
    static void error(const FLAC__StreamDecoder *, FLAC__StreamDecoderErrorStatus, void *) {}
};

// --- Open and close

ZIRK_RESULT CodecFLAC::openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *)
{
    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "attempting to open as FLAC..\n");
    mType = ZIRK_SOUND_TYPE_FLAC;
    numsubsounds = 0;
    waveformat = &mWaveFormat;
    char magic[4];
    ZIRK_REQUIRE_OK(mFile->read(magic, 1, sizeof(magic), nullptr));
    ZIRK_REQUIRE(hasId(magic, "fLaC"), ZIRK_ERR_FORMAT);
    ZIRK_TRY(mFile->seek(0, SEEK_FROM_START));
    ZIRK_TRY(mFile->getSize(&mWaveFormat.lengthbytes));
    ZIRK_TRY(createDecoder());
    FLAC__stream_decoder_process_until_end_of_metadata(mStreamDecoder);
    FLAC__stream_decoder_get_decode_position(mStreamDecoder, &mFirstBlockOffset);
    if (mWaveFormat.lengthpcm == kUnknownLength && !(mode & ZIRK_CREATESTREAM))
    {
        CODEC_LOG(ZIRK_DEBUG_LEVEL_ERROR, "PCM length is unknown, file must be opened as ZIRK_CREATESTREAM.\n");
        return ZIRK_ERR_FILE_LOAD;
    }
    const uint64_t blockBytes = mBlockCapacity * bytesPerFrame(mWaveFormat);
    mBlock = makeArray<uint8_t>(blockBytes);
    ZIRK_REQUIRE(mBlock || !blockBytes, ZIRK_ERR_NO_MEMORY);
    return ZIRK_OK;
}

ZIRK_RESULT CodecFLAC::createDecoder()
{
    mStreamDecoder = FLAC__stream_decoder_new();
    ZIRK_REQUIRE(mStreamDecoder, ZIRK_ERR_FILE_LOAD);
    FLAC__stream_decoder_set_md5_checking(mStreamDecoder, false);
    FLAC__stream_decoder_set_metadata_respond(mStreamDecoder, FLAC__METADATA_TYPE_VORBIS_COMMENT);
    const FLAC__StreamDecoderInitStatus status = FLAC__stream_decoder_init_stream(
        mStreamDecoder, Callbacks::read, Callbacks::seek, Callbacks::tell, Callbacks::length, Callbacks::isAtEnd,
        Callbacks::write, Callbacks::metadata, Callbacks::error, this);
    return status == FLAC__STREAM_DECODER_INIT_STATUS_OK ? ZIRK_OK : ZIRK_ERR_FILE_LOAD;
}

// If the engine has no sample format for this bit depth, the format stays unset, and the engine refuses the sound. Once
// the file is open, further StreamInfo records are ignored.
void CodecFLAC::setFormat(const FLAC__StreamMetadata_StreamInfo &info)
{
    const uint32_t bits = info.bits_per_sample;
    if (bits % 8 || mBlock)
        return;
    mWaveFormat.format = ZIRK_SOUND_FORMAT(bits / 8); // PCM8 to PCM32
    mWaveFormat.channels = int(info.channels);
    mWaveFormat.frequency = int(info.sample_rate);
    mWaveFormat.channelorder = info.channels == 7 ? kOrderBackCentre : ZIRK_CHANNELORDER_WAV;
    mBlockCapacity = std::max(info.max_blocksize, kMinBlockCapacity);
    // A damaged file may state any length. Without this limit, the engine could allocate far more memory than the file
    // has samples for.
    const uint64_t maxFrames = (mWaveFormat.lengthbytes / kSmallestBlockBytes + 1ull) * mBlockCapacity;
    mWaveFormat.lengthpcm =
        info.total_samples ? uint32_t(std::min({uint64_t(info.total_samples), maxFrames, uint64_t(kUnknownLength - 1)}))
                           : kUnknownLength;
    if (!info.total_samples) // the encoder wrote to a pipe and could not add the length
        mFlags &= ~LENGTH_EXACT;
}

ZIRK_RESULT CodecFLAC::closeInternal()
{
    if (mStreamDecoder)
        FLAC__stream_decoder_delete(std::exchange(mStreamDecoder, nullptr));
    if (mBlock)
        CODEC_LOG(ZIRK_DEBUG_LEVEL_LOG, "Free PCM Buffer\n");
    mBlock.reset();
    return ZIRK_OK;
}

// --- Read and seek

// Converts the 32-bit samples of libFLAC, one array for each channel, to interleaved samples of `sampleBytes` bytes.
template <int sampleBytes>
static void interleave(const FLAC__int32 *const channels[], uint32_t numChannels, uint32_t frames, uint8_t *out)
{
    for (uint32_t i = 0; i < frames; ++i)
        for (uint32_t channel = 0; channel < numChannels; ++channel, out += sampleBytes)
            std::memcpy(out, &channels[channel][i], sampleBytes); // the low bytes of the 32-bit value
}

// Stores a decoded block for later reads. A block whose format differs from that of the file is damaged, and becomes
// silence.
void CodecFLAC::storeBlock(const FLAC__FrameHeader &header, const FLAC__int32 *const channels[])
{
    if (!mBlock)
        return;
    const uint32_t frames = std::min(header.blocksize, mBlockCapacity);
    const uint32_t sampleBytes = bytesPerSample(mWaveFormat.format);
    mBlockRead = 0;
    mBlockValid = frames;
    if (header.channels != uint32_t(mWaveFormat.channels) || header.bits_per_sample != sampleBytes * 8)
        std::memset(mBlock.get(), 0, frames * bytesPerFrame(mWaveFormat));
    else if (sampleBytes == 1)
        interleave<1>(channels, header.channels, frames, mBlock.get());
    else if (sampleBytes == 2)
        interleave<2>(channels, header.channels, frames, mBlock.get());
    else if (sampleBytes == 3)
        interleave<3>(channels, header.channels, frames, mBlock.get());
    else
        interleave<4>(channels, header.channels, frames, mBlock.get());
}

ZIRK_RESULT CodecFLAC::readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead)
{
    *samplesRead = 0;
    ZIRK_REQUIRE(mStreamDecoder, ZIRK_ERR_BAD_ARGUMENT);
    uint8_t *out = static_cast<uint8_t *>(buffer);
    while (samples)
    {
        if (mBlockRead == mBlockValid)
            FLAC__stream_decoder_process_single(mStreamDecoder);
        const uint32_t frames = std::min(samples, mBlockValid - mBlockRead);
        if (!frames)
        {
            FLAC__stream_decoder_flush(mStreamDecoder); // allows further reads: a stream may receive more data later
            return mFileResult == ZIRK_OK ? ZIRK_ERR_FILE_EOF : mFileResult;
        }
        const uint64_t frameBytes = bytesPerFrame(mWaveFormat);
        std::memcpy(out, mBlock.get() + mBlockRead * frameBytes, frames * frameBytes);
        out += frames * frameBytes;
        mBlockRead += frames;
        *samplesRead += frames;
        samples -= frames;
    }
    return ZIRK_OK;
}

// libFLAC can seek to any frame. If the data at the target are damaged, this function tries later and later frames
// until it has passed the damage. Normal playback would also continue there.
ZIRK_RESULT CodecFLAC::setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT)
{
    ZIRK_REQUIRE(mStreamDecoder, ZIRK_ERR_BAD_ARGUMENT);
    if (!mFile->has(File::SEEKABLE))
        return ZIRK_OK;
    mBlockRead = mBlockValid = 0;
    if (!position) // libFLAC can only seek in files of known length
    {
        FLAC__stream_decoder_flush(mStreamDecoder);
        return mFile->goTo(mFirstBlockOffset);
    }
    for (uint64_t skippedFrames = 0; skippedFrames <= kMaxDamageSkip; skippedFrames += skippedFrames + kFirstDamageSkip)
    {
        if (FLAC__stream_decoder_seek_absolute(mStreamDecoder, position + skippedFrames))
            return ZIRK_OK;
        FLAC__stream_decoder_flush(mStreamDecoder); // without this, all later seeks would fail too
        ZIRK_REQUIRE(mFileResult == ZIRK_OK || mFileResult == ZIRK_ERR_FILE_EOF, ZIRK_ERR_SEEK_FAILED);
    }
    ZIRK_REQUIRE(position < mWaveFormat.lengthpcm, ZIRK_ERR_SEEK_FAILED);
    return mFile->seek(0, SEEK_FROM_END); // the file is shorter than its header says: the sound ends here
}
