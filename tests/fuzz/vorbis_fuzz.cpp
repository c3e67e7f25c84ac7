// Depending on the second byte, the input of the fuzzer is either a Vorbis setup that is unpacked, or packets that are
// decoded with a built-in setup.
//
//     tests/fuzz/run vorbis_fuzz [seconds] [corpus folder]
#include "codec/vorbis_decoder.h"
#include "codec/vorbis_setups.h"
#include "runtime/memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace
{
constexpr int kChannels[] = {1, 2, 6, 8};

// Memory at a multiple of 16 bytes, as the decoder and the unpacked setups need it. The first `bytes` bytes are 0.
struct AlignedMemory
{
    explicit AlignedMemory(size_t bytes) : address(aligned_alloc(16, (bytes + 15) / 16 * 16))
    {
        std::memset(address, 0, bytes);
    }
    ~AlignedMemory() { free(address); }
    void *const address;
};

void decodePackets(const VorbisSetup *setup, int channels, const uint8_t *data, size_t size)
{
    const AlignedMemory memory(VorbisDecoder::memorySize(channels));
    VorbisDecoder decoder;
    decoder.init(setup, channels, static_cast<float *>(memory.address));
    while (size)
    {
        const size_t length = std::min<size_t>(size, data[0] * 4u + 1);
        void *const packet = malloc(length);
        std::memcpy(packet, data, length);
        decoder.decode(packet, uint32_t(length));
        free(packet);
        const uint32_t count = decoder.available();
        float *const samples = static_cast<float *>(malloc(size_t(count) * channels * sizeof(float)));
        decoder.readFrames(samples, count / 3);
        decoder.readFrames(samples, count);
        free(samples);
        data += length;
        size -= length;
    }
}
} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    if (size < 4)
        return 0;
    const int channels = kChannels[data[0] % 4];
    const bool isSetup = data[1] % 2;
    const uint32_t setupNumber = data[2];
    data += 3;
    size -= 3;
    if (isSetup)
    {
        // The start of a built-in setup, followed by the input.
        const PackedCodecSetup &builtIn = gPackedCodecSetups[0];
        const uint32_t keptBytes = std::min(setupNumber * 16u, builtIn.length);
        const size_t length = keptBytes + size;
        uint8_t *const packet = static_cast<uint8_t *>(malloc(length));
        std::memcpy(packet, builtIn.data, keptBytes);
        std::memcpy(packet + keptBytes, data, size);
        uint64_t bytes = 0;
        if (vorbisSetupSize(packet, uint32_t(length), channels, &bytes) == ZIRK_OK && bytes < 1 << 24)
        {
            const AlignedMemory memory{size_t(bytes)};
            VorbisSetup *setup = nullptr;
            if (vorbisSetupUnpack(packet, uint32_t(length), channels, memory.address, &setup) == ZIRK_OK)
                decodePackets(setup, channels, data, size);
        }
        free(packet);
        return 0;
    }

    static VorbisSetup *unpackedSetups[256] = {};
    const size_t index = setupNumber % gPackedCodecSetups.size();
    const PackedCodecSetup &packed = gPackedCodecSetups[index];
    if (packed.base) // contains only the differences from another setup
        return 0;
    if (!unpackedSetups[index])
        // A setup can only be unpacked for the right number of channels.
        for (const int channelCount : kChannels)
        {
            uint64_t bytes = 0;
            if (!unpackedSetups[index] && vorbisSetupSize(packed.data, packed.length, channelCount, &bytes) == ZIRK_OK)
                vorbisSetupUnpack(packed.data, packed.length, channelCount, calloc(1, bytes), &unpackedSetups[index]);
        }
    const VorbisSetup *const setup = unpackedSetups[index];
    if (!setup)
        abort();
    decodePackets(setup, setup->channels ? setup->channels : channels, data, size);
    return 0;
}
