// Makes FLAC files with the encoder of libFLAC.
#pragma once
#include <FLAC/metadata.h>
#include <FLAC/stream_encoder.h>

#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

struct FlacOptions
{
    int channels = 2;
    int bits = 16;
    int rate = 44100;
    int blockSize = 4096;    // in frames
    bool knowsLength = true; // false: the header has no length, as if the file had been written to a pipe
    std::vector<std::string> comments = {}; // each as "NAME=value"
};

// Returns the bytes of a FLAC file. `samples` are interleaved.
inline std::string makeFlac(const std::vector<int32_t> &samples, const FlacOptions &options = {})
{
    struct EncodedFile
    {
        std::string bytes;
        size_t position = 0; // where the encoder writes next
    } encodedFile;
    const auto write =
        [](const FLAC__StreamEncoder *, const FLAC__byte *bytes, size_t count, uint32_t, uint32_t, void *data)
    {
        EncodedFile &file = *static_cast<EncodedFile *>(data);
        file.bytes.resize(std::max(file.bytes.size(), file.position + count));
        std::memcpy(&file.bytes[file.position], bytes, count);
        file.position += count;
        return FLAC__STREAM_ENCODER_WRITE_STATUS_OK;
    };
    const auto seek = [](const FLAC__StreamEncoder *, FLAC__uint64 position, void *data)
    {
        static_cast<EncodedFile *>(data)->position = position;
        return FLAC__STREAM_ENCODER_SEEK_STATUS_OK;
    };
    const auto tell = [](const FLAC__StreamEncoder *, FLAC__uint64 *position, void *data)
    {
        *position = static_cast<EncodedFile *>(data)->position;
        return FLAC__STREAM_ENCODER_TELL_STATUS_OK;
    };

    FLAC__StreamMetadata *comments = FLAC__metadata_object_new(FLAC__METADATA_TYPE_VORBIS_COMMENT);
    for (const std::string &text : options.comments)
    {
        // The library copies the text and doesn't change it, so the const_cast is safe.
        FLAC__StreamMetadata_VorbisComment_Entry entry = {
            uint32_t(text.size()), reinterpret_cast<FLAC__byte *>(const_cast<char *>(text.data()))};
        FLAC__metadata_object_vorbiscomment_append_comment(comments, entry, true);
    }
    FLAC__StreamEncoder *encoder = FLAC__stream_encoder_new();
    FLAC__stream_encoder_set_channels(encoder, options.channels);
    FLAC__stream_encoder_set_bits_per_sample(encoder, options.bits);
    FLAC__stream_encoder_set_sample_rate(encoder, options.rate);
    FLAC__stream_encoder_set_streamable_subset(encoder, false);
    FLAC__stream_encoder_set_compression_level(encoder, 5);
    FLAC__stream_encoder_set_blocksize(encoder, options.blockSize);
    FLAC__stream_encoder_set_metadata(encoder, &comments, 1);
    FLAC__stream_encoder_init_stream(encoder, write, options.knowsLength ? +seek : nullptr,
                                     options.knowsLength ? +tell : nullptr, nullptr, &encodedFile);
    FLAC__stream_encoder_process_interleaved(encoder, samples.data(), uint32_t(samples.size() / options.channels));
    FLAC__stream_encoder_finish(encoder);
    FLAC__stream_encoder_delete(encoder);
    FLAC__metadata_object_delete(comments);
    return encodedFile.bytes;
}
