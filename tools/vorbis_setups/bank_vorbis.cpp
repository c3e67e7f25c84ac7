/*
 * Turns interleaved samples into Vorbis packets and back, and lays the packets out as bytes with a
 * seek table. The constructor of Encoder already makes the header packets, so vorbisSetup() stops
 * there, while encodeBankVorbis() goes on to feed frames and collect packets. data() and
 * codecData() must agree on the layout, because the seek entries hold offsets into the joined
 * packets. LibvorbisDecoder first reads the three headers, then takes the packets; codecData()
 * only asks it for block sizes.
 */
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
template <class T> void appendBytes(std::string &target, T value)
{
    target.append(reinterpret_cast<const char *>(&value), sizeof(value));
}

// The state of libvorbisenc for one stream, and the header packets of this stream.
struct Encoder
{
    Encoder(int channels, int rate, float quality)
    {
        vorbis_info_init(&info);
        // The block sizes can be read only after the initialisation has succeeded, so the order of
        // these conditions matters. Index 0 is the short block, 1 the long one.
        if (vorbis_encode_init_vbr(&info, channels, rate, quality) != 0 || vorbis_info_blocksize(&info, 0) != 256 ||
            vorbis_info_blocksize(&info, 1) != 2048)
            abort(); // the engine only decodes these block sizes
        vorbis_analysis_init(&state, &info);
        vorbis_block_init(&state, &block);
        vorbis_comment_init(&comment);
        ogg_packet packets[3];
        vorbis_analysis_headerout(&state, &comment, &packets[0], &packets[1], &packets[2]);
        // The packets point to memory that the encoder state owns, so their bytes are copied.
        for (int i = 0; i < 3; ++i)
            headers[i] = bytesOf(packets[i]);
    }
    ~Encoder()
    {
        // The block refers to the state and the state to `info`, so they are cleared in this
        // order.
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

// Wraps the bytes of a packet for libvorbis. The bytes are not copied.
ogg_packet makePacket(const std::string &bytes)
{
    ogg_packet packet = {};
    // ogg_packet has no const pointer, hence the cast. The string must outlive the packet and stay
    // unchanged.
    packet.packet = reinterpret_cast<unsigned char *>(const_cast<char *>(bytes.data()));
    packet.bytes = long(bytes.size());
    packet.granulepos = -1;
    return packet;
}
} // namespace

// The hash function is FNV-1a.
uint32_t hashOfSetup(const std::string &setup)
{
    uint32_t hash = 0x811C9DC5;
    // Without the cast to uint8_t, a negative char would be sign-extended and change the upper 24
    // bits too. The product wraps at 32 bits.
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
        appendBytes(all, uint16_t(packet.size()));
        all += packet;
    }
    return all;
}

std::string BankVorbis::codecData(int frequency, int length) const
{
    std::string data;
    appendBytes(data, setupHash());
    appendBytes(data, uint32_t(0));
    LibvorbisDecoder decoder(*this);
    SeekEntry lastEntry = {}; // the last packet that a decoder can start with to play from `second` on
    SeekEntry packetEntry = {};
    // 0 means that there is no earlier block: the first packet completes no frames. After it, two
    // long blocks give (2048 + 2048) / 4 = 1024 frames, a short and a long one 576.
    long previousBlockSize = 0;
    uint32_t second = 1;
    for (const std::string &packet : packets)
    {
        const long packetBlockSize = decoder.blockSize(packet);
        // Each block overlaps the block before it. So a packet completes a quarter of both blocks' total length.
        packetEntry.position += uint32_t(previousBlockSize ? (previousBlockSize + packetBlockSize) / 4 : 0);
        previousBlockSize = packetBlockSize;
        // When a packet passes a full second, the packet before it is the one to start with. For
        // example, at 48000 Hz with only long blocks, position 48128 is the first above 48000, so
        // the entry for second 1 has position 47104. A sound of exactly 48000 frames gets no
        // entry.
        for (; packetEntry.position > second * uint32_t(frequency) && second * uint32_t(frequency) < uint32_t(length);
             ++second)
        {
            appendBytes(data, lastEntry.position);
            appendBytes(data, lastEntry.offset);
        }
        lastEntry = packetEntry;
        // The 2 is the size of the length that data() writes before each packet.
        packetEntry.offset += uint32_t(2 + packet.size());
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
    // Moves all finished packets from the encoder to `sound`.
    const auto collectPackets = [&]
    {
        ogg_packet packet;
        // One call of vorbis_analysis_wrote() can complete several blocks or none, so this runs
        // until no block is ready.
        while (vorbis_analysis_blockout(&encoder.state, &encoder.block) == 1)
        {
            vorbis_analysis(&encoder.block, nullptr);
            vorbis_bitrate_addblock(&encoder.block);
            // The bytes are copied at once, because the encoder reuses the packet's memory.
            while (vorbis_bitrate_flushpacket(&encoder.state, &packet))
                sound.packets.push_back(bytesOf(packet));
        }
    };
    constexpr size_t kMaxFrames = 4096;
    const size_t frames = samples.size() / size_t(channels);
    // Feeds the sound in pieces: 10000 frames become 4096, 4096 and 1808.
    for (size_t firstFrame = 0; firstFrame < frames; firstFrame += kMaxFrames)
    {
        const size_t frameCount = std::min(kMaxFrames, frames - firstFrame);
        float **const buffer = vorbis_analysis_buffer(&encoder.state, int(frameCount));
        for (size_t i = 0; i < frameCount; ++i)
            for (int channel = 0; channel < channels; ++channel)
                buffer[channel][i] = samples[(firstFrame + i) * size_t(channels) + size_t(channel)];
        vorbis_analysis_wrote(&encoder.state, int(frameCount));
        collectPackets();
    }
    // Without this call, the encoder would keep back the last frames while it waits for more.
    vorbis_analysis_wrote(&encoder.state, 0); // the end of the stream
    collectPackets();
    return sound;
}

LibvorbisDecoder::LibvorbisDecoder(const BankVorbis &sound)
{
    vorbis_info_init(&info);
    vorbis_comment_init(&comment);
    for (const std::string &header : sound.headers)
    {
        ogg_packet packet = makePacket(header);
        // libvorbis accepts the first header only if it is marked as the beginning of the stream.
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
    ogg_packet packet = makePacket(bytes);
    // A packet that can't be decoded adds no block. The first packet gives no samples yet, because
    // its block has nothing to overlap with.
    if (vorbis_synthesis(&block, &packet) == 0)
        vorbis_synthesis_blockin(&state, &block);
    float **channels;
    while (const int frameCount = vorbis_synthesis_pcmout(&state, &channels))
    {
        const size_t oldSize = samples.size();
        samples.resize(oldSize + size_t(frameCount) * size_t(info.channels));
        for (int channel = 0; channel < info.channels; ++channel)
            for (int i = 0; i < frameCount; ++i)
                samples[oldSize + size_t(i * info.channels + channel)] = channels[channel][i];
        // Marks the frames as consumed; otherwise vorbis_synthesis_pcmout() would return them
        // again and the loop would not end.
        vorbis_synthesis_read(&state, frameCount);
    }
}

long LibvorbisDecoder::blockSize(const std::string &bytes)
{
    ogg_packet packet = makePacket(bytes);
    // Reads the size from the packet's mode and leaves `state` alone, so it doesn't disturb
    // decoding.
    return vorbis_packet_blocksize(&info, &packet);
}

std::vector<float> decodeWithLibvorbis(const BankVorbis &sound)
{
    LibvorbisDecoder decoder(sound);
    std::vector<float> samples;
    // The packets carry no end position, so padding from the encoder is not cut off and the result
    // can be longer than the encoded sound.
    for (const std::string &packet : sound.packets)
        decoder.decode(packet, samples);
    return samples;
}
