#include "bank_vorbis.h"

#include <vorbis/vorbisenc.h>

#include <algorithm>
#include <cstdlib>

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
            abort(); // the engine only decodes these block sizes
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

ogg_packet packetOf(const std::string &bytes)
{
    ogg_packet packet = {};
    packet.packet = reinterpret_cast<unsigned char *>(const_cast<char *>(bytes.data()));
    packet.bytes = long(bytes.size());
    packet.granulepos = -1;
    return packet;
}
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
    LibvorbisDecoder decoder(*this);
    SeekEntry reached = {}; // the last packet that begins before the time `second`, or exactly then
    SeekEntry next = {};
    long previous = 0;
    uint32_t second = 1;
    for (const std::string &packet : packets)
    {
        const long size = decoder.blockSize(packet);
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

LibvorbisDecoder::LibvorbisDecoder(const BankVorbis &sound)
{
    vorbis_info_init(&info);
    vorbis_comment_init(&comment);
    for (const std::string &header : sound.headers)
    {
        ogg_packet packet = packetOf(header);
        packet.b_o_s = &header == sound.headers;
        if (vorbis_synthesis_headerin(&info, &comment, &packet) != 0)
            abort();
    }
    vorbis_synthesis_init(&state, &info);
    vorbis_block_init(&state, &block);
}

LibvorbisDecoder::~LibvorbisDecoder()
{
    vorbis_block_clear(&block);
    vorbis_dsp_clear(&state);
    vorbis_comment_clear(&comment);
    vorbis_info_clear(&info);
}

void LibvorbisDecoder::decode(const std::string &bytes, std::vector<float> &samples)
{
    ogg_packet packet = packetOf(bytes);
    if (vorbis_synthesis(&block, &packet) == 0)
        vorbis_synthesis_blockin(&state, &block);
    float **channels;
    while (const int count = vorbis_synthesis_pcmout(&state, &channels))
    {
        const size_t before = samples.size();
        samples.resize(before + size_t(count) * size_t(info.channels));
        for (int channel = 0; channel < info.channels; ++channel)
            for (int i = 0; i < count; ++i)
                samples[before + size_t(i * info.channels + channel)] = channels[channel][i];
        vorbis_synthesis_read(&state, count);
    }
}

long LibvorbisDecoder::blockSize(const std::string &bytes)
{
    ogg_packet packet = packetOf(bytes);
    return vorbis_packet_blocksize(&info, &packet);
}

std::vector<float> decodeWithLibvorbis(const BankVorbis &sound)
{
    LibvorbisDecoder decoder(sound);
    std::vector<float> samples;
    for (const std::string &packet : sound.packets)
        decoder.decode(packet, samples);
    return samples;
}
