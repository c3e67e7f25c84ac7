// Makes Ogg Vorbis files with libvorbisenc, and decodes files with libvorbisfile. Channels are in the order of Vorbis.
#pragma once
#define OV_EXCLUDE_STATIC_CALLBACKS
#include "bank_writer/signal.h"

#include <vorbis/vorbisenc.h>
#include <vorbis/vorbisfile.h>

#include <cstring>
#include <string>

// Puts packets into the pages of one stream.
struct OggPages
{
    explicit OggPages(int serial) { ogg_stream_init(&stream, serial); }
    ~OggPages() { ogg_stream_clear(&stream); }
    void add(ogg_packet packet) { ogg_stream_packetin(&stream, &packet); }
    // Writes all packets, even if the last page is not full.
    void flush() { write(ogg_stream_flush); }
    // Writes the pages that are full. `takePage` is the function of libogg that returns the next page.
    void write(int (*takePage)(ogg_stream_state *, ogg_page *) = ogg_stream_pageout)
    {
        ogg_page page;
        while (takePage(&stream, &page))
        {
            bytes.append(reinterpret_cast<char *>(page.header), size_t(page.header_len));
            bytes.append(reinterpret_cast<char *>(page.body), size_t(page.body_len));
        }
    }
    ogg_stream_state stream;
    std::string bytes; // the pages so far
};

// Returns the content of a file. `comments` are strings such as "TITLE=Song". `serial` is the number of the stream in
// the file.
inline std::string makeOgg(const Signal &signal, int rate, const std::vector<std::string> &comments = {},
                           int serial = 1)
{
    vorbis_info info;
    vorbis_comment comment;
    vorbis_dsp_state state;
    vorbis_block block;
    vorbis_info_init(&info);
    vorbis_encode_init_vbr(&info, signal.channels, rate, 0.5f);
    vorbis_comment_init(&comment);
    for (const std::string &text : comments)
        vorbis_comment_add(&comment, text.c_str());
    vorbis_analysis_init(&state, &info);
    vorbis_block_init(&state, &block);

    OggPages pages(serial);
    ogg_packet headers[3];
    vorbis_analysis_headerout(&state, &comment, &headers[0], &headers[1], &headers[2]);
    for (const ogg_packet &header : headers)
        pages.add(header);
    pages.flush();
    const int frames = signal.frames();
    for (int position = 0, count = 1; count; position += count)
    {
        count = std::min(4096, frames - position); // a count of 0 ends the stream
        float **const buffer = count ? vorbis_analysis_buffer(&state, count) : nullptr;
        for (int i = 0; i < count * signal.channels; ++i)
            buffer[i % signal.channels][i / signal.channels] = signal.samples[size_t(position * signal.channels + i)];
        vorbis_analysis_wrote(&state, count);
        while (vorbis_analysis_blockout(&state, &block) == 1)
        {
            vorbis_analysis(&block, nullptr);
            vorbis_bitrate_addblock(&block);
            ogg_packet packet;
            while (vorbis_bitrate_flushpacket(&state, &packet))
                pages.add(packet);
            pages.write();
        }
    }
    pages.flush();
    vorbis_block_clear(&block);
    vorbis_dsp_clear(&state);
    vorbis_comment_clear(&comment);
    vorbis_info_clear(&info);
    return pages.bytes;
}

// Decodes the content of a file. Returns an empty signal if the library refuses the file.
inline Signal decodeOgg(const std::string &file)
{
    struct EncodedFile
    {
        const std::string &bytes;
        size_t position = 0;
    } encodedFile = {file};
    const auto read = [](void *buffer, size_t size, size_t count, void *data)
    {
        EncodedFile &input = *static_cast<EncodedFile *>(data);
        const size_t bytes = std::min(size * count, input.bytes.size() - input.position);
        std::memcpy(buffer, input.bytes.data() + input.position, bytes);
        input.position += bytes;
        return bytes;
    };
    OggVorbis_File decoder;
    Signal signal;
    if (ov_open_callbacks(&encodedFile, &decoder, nullptr, 0, {read, nullptr, nullptr, nullptr}) < 0)
        return signal;
    signal.channels = ov_info(&decoder, -1)->channels;
    float **channels;
    while (const long count = ov_read_float(&decoder, &channels, 4096, nullptr))
        for (long i = 0; i < count * signal.channels; ++i)
            signal.samples.push_back(channels[i % signal.channels][i / signal.channels]);
    ov_clear(&decoder);
    return signal;
}
