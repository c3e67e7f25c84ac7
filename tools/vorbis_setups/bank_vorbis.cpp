#include "bank_vorbis.h"

#include <vorbis/codec.h>
#include <vorbis/vorbisenc.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace
{
std::string bytesOf(const ogg_packet &packet)
{
    return {reinterpret_cast<const char *>(packet.packet), size_t(packet.bytes)};
}
template <class T> void put(std::string &to, T value)
{
    to.append(reinterpret_cast<const char *>(&value), sizeof(value));
}

struct Encoder
{
    Encoder(int channels, int rate, float quality)
    {
        vorbis_info_init(&info);
        if (vorbis_encode_init_vbr(&info, channels, rate, quality) != 0 || vorbis_info_blocksize(&info, 0) != 256 ||
            vorbis_info_blocksize(&info, 1) != 2048)
            abort(); // the engine decodes no other blocks
        vorbis_analysis_init(&state, &info);
        vorbis_block_init(&state, &block);
        vorbis_comment_init(&comment);
        ogg_packet packets[3];
        vorbis_analysis_headerout(&state, &comment, &packets[0], &packets[1], &packets[2]);
        for (int i = 0; i < 3; ++i)
            headers[i] = bytesOf(packets[i]);
    }
    ~Encoder()
    {
        vorbis_block_clear(&block);
        vorbis_dsp_clear(&state);
        vorbis_comment_clear(&comment);
        vorbis_info_clear(&info);
    }

    vorbis_info info;
    vorbis_comment comment;
    vorbis_dsp_state state;
    vorbis_block block;
    std::string headers[3];
};

// A decoder that has read the headers.
struct Decoder
{
    explicit Decoder(const BankVorbis &sound)
    {
        vorbis_info_init(&info);
        vorbis_comment_init(&comment);
        for (int i = 0; i < 3; ++i)
        {
            ogg_packet packet = packetOf(sound.headers[i], i);
            packet.b_o_s = i == 0;
            if (vorbis_synthesis_headerin(&info, &comment, &packet) != 0)
                abort();
        }
        vorbis_synthesis_init(&state, &info);
        vorbis_block_init(&state, &block);
    }
    ~Decoder()
    {
        vorbis_block_clear(&block);
        vorbis_dsp_clear(&state);
        vorbis_comment_clear(&comment);
        vorbis_info_clear(&info);
    }
    static ogg_packet packetOf(const std::string &bytes, size_t number)
    {
        ogg_packet packet = {};
        packet.packet = reinterpret_cast<unsigned char *>(const_cast<char *>(bytes.data()));
        packet.bytes = long(bytes.size());
        packet.granulepos = -1;
        packet.packetno = ogg_int64_t(number);
        return packet;
    }

    vorbis_info info;
    vorbis_comment comment;
    vorbis_dsp_state state;
    vorbis_block block;
};
} // namespace

// FNV-1a.
uint32_t hashOfSetup(const std::string &setup)
{
    uint32_t hash = 0x811C9DC5;
    for (const char byte : setup)
        hash = (hash ^ uint8_t(byte)) * 0x01000193;
    return hash;
}

uint32_t BankVorbis::setupHash() const
{
    return hashOfSetup(headers[2]);
}

std::string BankVorbis::data() const
{
    std::string all;
    for (const std::string &packet : packets)
    {
        put(all, uint16_t(packet.size()));
        all += packet;
    }
    return all;
}

std::string BankVorbis::codecData(int frequency, int length) const
{
    std::string data;
    put(data, setupHash());
    put(data, uint32_t(0));
    Decoder decoder(*this);
    SeekEntry reached = {}; // by the last packet that begins no later than the next entry wants
    SeekEntry next = {};
    long previous = 0;
    uint32_t second = 1;
    for (const std::string &packet : packets)
    {
        ogg_packet raw = Decoder::packetOf(packet, 3);
        const long size = vorbis_packet_blocksize(&decoder.info, &raw);
        next.position += uint32_t(previous ? (previous + size) / 4 : 0);
        previous = size;
        for (; next.position > second * uint32_t(frequency) && second * uint32_t(frequency) < uint32_t(length);
             ++second)
        {
            put(data, reached.position);
            put(data, reached.offset);
        }
        reached = next;
        next.offset += uint32_t(2 + packet.size());
    }
    return data;
}

std::string vorbisSetup(int channels, int rate, float quality)
{
    return Encoder(channels, rate, quality).headers[2];
}

BankVorbis encodeBankVorbis(const std::vector<float> &samples, int channels, int rate, float quality)
{
    Encoder encoder(channels, rate, quality);
    BankVorbis sound;
    std::copy(std::begin(encoder.headers), std::end(encoder.headers), sound.headers);
    const auto drain = [&]
    {
        ogg_packet packet;
        while (vorbis_analysis_blockout(&encoder.state, &encoder.block) == 1)
        {
            vorbis_analysis(&encoder.block, nullptr);
            vorbis_bitrate_addblock(&encoder.block);
            while (vorbis_bitrate_flushpacket(&encoder.state, &packet))
                sound.packets.push_back(bytesOf(packet));
        }
    };
    constexpr size_t kChunk = 4096;
    const size_t frames = samples.size() / size_t(channels);
    for (size_t at = 0; at < frames; at += kChunk)
    {
        const size_t count = std::min(kChunk, frames - at);
        float **const buffer = vorbis_analysis_buffer(&encoder.state, int(count));
        for (size_t i = 0; i < count; ++i)
            for (int channel = 0; channel < channels; ++channel)
                buffer[channel][i] = samples[(at + i) * size_t(channels) + size_t(channel)];
        vorbis_analysis_wrote(&encoder.state, int(count));
        drain();
    }
    vorbis_analysis_wrote(&encoder.state, 0);
    drain();
    return sound;
}

std::vector<float> decodeWithLibvorbis(const BankVorbis &sound)
{
    Decoder decoder(sound);
    std::vector<float> samples;
    for (size_t i = 0; i < sound.packets.size(); ++i)
    {
        ogg_packet packet = Decoder::packetOf(sound.packets[i], i + 3);
        if (vorbis_synthesis(&decoder.block, &packet) == 0)
            vorbis_synthesis_blockin(&decoder.state, &decoder.block);
        float **channels;
        while (const int count = vorbis_synthesis_pcmout(&decoder.state, &channels))
        {
            for (int k = 0; k < count; ++k)
                for (int channel = 0; channel < decoder.info.channels; ++channel)
                    samples.push_back(channels[channel][k]);
            vorbis_synthesis_read(&decoder.state, count);
        }
    }
    return samples;
}
