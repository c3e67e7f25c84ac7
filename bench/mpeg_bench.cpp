// Compares the time to decode MPEG audio with the time that libmpg123 needs (`ratio`). Both decode the same file
// alternately, to 16 bits, and the smallest times are compared.
#include "codec/codec_mpeg.h"
#include "codec/codec_test_support.h"
#include "codec/mpeg_files.h"
#include "cpu_time.h"

#include <benchmark/benchmark.h>

namespace
{
// Returns an encoded file. `frames` is the length of the sound, in samples of each channel.
using Encoder = std::string (*)(const std::string &options, int channels, int frames);

void decode(benchmark::State &state, Encoder encode, const char *options, int channels)
{
    const std::string file = encode(options, channels, 400000);
    double zirkSeconds = 1e9, mpg123Seconds = 1e9;
    static int16_t samples[2 * 1152];
    static const int initResult = mpg123_init();
    for (auto _ : state)
    {
        OpenCodec codec(file, CodecMPEG::getDescription());
        double start = cpuSeconds();
        uint32_t framesRead = 1;
        while (framesRead)
            codec->read(samples, 1152, &framesRead);
        zirkSeconds = std::min(zirkSeconds, cpuSeconds() - start);

        mpg123_handle *const decoder = mpg123_new(nullptr, nullptr); // null: the fastest decoder for this processor
        mpg123_param(decoder, MPG123_ADD_FLAGS, MPG123_QUIET, 0);
        mpg123_open_feed(decoder);
        start = cpuSeconds();
        mpg123_feed(decoder, reinterpret_cast<const unsigned char *>(file.data()), file.size());
        size_t bytes = 0;
        for (int result = initResult; result == MPG123_OK || result == MPG123_NEW_FORMAT;)
            result = mpg123_read(decoder, reinterpret_cast<unsigned char *>(samples), sizeof(samples), &bytes);
        mpg123Seconds = std::min(mpg123Seconds, cpuSeconds() - start);
        mpg123_delete(decoder);
    }
    state.counters["ratio"] = zirkSeconds / mpg123Seconds;
}

BENCHMARK_CAPTURE(decode, layer3_128kbps, lame, "--cbr -b 128", 2);
BENCHMARK_CAPTURE(decode, layer3_variable, lame, "-V 2", 2);
BENCHMARK_CAPTURE(decode, layer3_mono, lame, "--cbr -b 64", 1);
BENCHMARK_CAPTURE(decode, layer3_22050Hz, lame, "--cbr -b 64 --resample 22.05", 2);
BENCHMARK_CAPTURE(decode, layer2_192kbps, twolame, "-s 44100 -b 192", 2);
} // namespace
