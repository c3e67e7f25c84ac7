// Encodes sounds as Vorbis with libvorbisenc, in the form that sample banks store, and decodes them with libvorbis. A
// sample bank does not contain the setups that a Vorbis decoder needs. So the engine has a table of all setups that
// libvorbisenc makes; generate.cpp writes this table.
#pragma once
#include <cstdint>
#include <string>
#include <vector>
#include <vorbis/codec.h>

// An encoded sound.
struct BankVorbis
{
    struct SeekEntry
    {
        uint32_t position; // first frame that a decoder returns if it starts with this packet
        uint32_t offset;   // of the packet, in bytes from the start of data()
    };

    std::string headers[3]; // the header packets of a stream; the last is the setup
    std::vector<std::string> packets;

    uint32_t setupHash() const;
    std::string data() const; // the packets, each with its length before it
    // The data that the decoder needs before it starts: the hash of the setup, an unused word, and a SeekEntry for each
    // full second of the sound. `length` is in frames.
    std::string codecData(int frequency, int length) const;
};

// Returns the hash with which the sounds of sample banks refer to a setup.
uint32_t hashOfSetup(const std::string &setup);

// Returns the setup header that the encoder makes. `quality` is 0 to 1. `rate` must be at least 32000 Hz: for lower
// rates, the encoder uses block sizes that the engine can't decode. Encode a sound with a lower rate as if it had 44100
// Hz, and store its real rate in the bank.
std::string vorbisSetup(int channels, int rate, float quality);

// `samples` are interleaved.
BankVorbis encodeBankVorbis(const std::vector<float> &samples, int channels, int rate, float quality);

// Decodes the packets of one sound, in their order.
class LibvorbisDecoder
{
public:
    explicit LibvorbisDecoder(const BankVorbis &sound);
    ~LibvorbisDecoder();
    LibvorbisDecoder(const LibvorbisDecoder &) = delete;
    LibvorbisDecoder &operator=(const LibvorbisDecoder &) = delete;

    // Decodes a packet, and appends the interleaved samples to `samples`.
    void decode(const std::string &packet, std::vector<float> &samples);
    long blockSize(const std::string &packet); // in frames

private:
    vorbis_info info;
    vorbis_comment comment;
    vorbis_dsp_state state;
    vorbis_block block;
};
std::vector<float> decodeWithLibvorbis(const BankVorbis &sound);
