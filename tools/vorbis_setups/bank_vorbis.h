// Encodes Vorbis with libvorbisenc, in the form that sample banks store, and decodes it with libvorbis. The
// table of setups that is built into the engine is made with this encoder, too, so that it contains all setups that the
// encoder uses.
#pragma once
#include <cstdint>
#include <string>
#include <vector>
#include <vorbis/codec.h>

struct BankVorbis
{
    struct SeekEntry
    {
        uint32_t position; // samples
        uint32_t offset;   // bytes in `data`
    };

    std::string headers[3]; // the header packets of a stream; the last is the setup
    std::vector<std::string> packets;

    uint32_t setupHash() const;
    std::string data() const; // the packets, each with its length before it
    // The codec data of a sound: the hash of its setup, an unused word, and a SeekEntry for each second after the
    // first.
    std::string codecData(int frequency, int length) const;
};

uint32_t hashOfSetup(const std::string &setup);

// The setup header of a stream with this quality, 0 to 1. `channels` and `rate` are settings of the encoder. Below
// 32000 Hz the encoder would use other block sizes: then pass 44100 here, and give the sound its own frequency.
std::string vorbisSetup(int channels, int rate, float quality);

// `samples` are interleaved.
BankVorbis encodeBankVorbis(const std::vector<float> &samples, int channels, int rate, float quality);

// Decodes the packets of a sound. The constructor reads its headers.
class LibvorbisDecoder
{
public:
    explicit LibvorbisDecoder(const BankVorbis &sound);
    ~LibvorbisDecoder();
    LibvorbisDecoder(const LibvorbisDecoder &) = delete;
    LibvorbisDecoder &operator=(const LibvorbisDecoder &) = delete;

    // Appends the samples of a packet, interleaved.
    void decode(const std::string &packet, std::vector<float> &samples);
    long blockSize(const std::string &packet);

private:
    vorbis_info info;
    vorbis_comment comment;
    vorbis_dsp_state state;
    vorbis_block block;
};
std::vector<float> decodeWithLibvorbis(const BankVorbis &sound);
