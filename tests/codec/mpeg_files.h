// MPEG files from independent encoders, and an independent decoder as reference.
#pragma once
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <mpg123.h>
#include <random>
#include <string>
#include <vector>

// Returns 16-bit samples at 44100 Hz: a sweep, noise and sudden bursts, which make an encoder use all of its methods.
// The two channels are similar in some parts and different in others.
inline std::string testSamples(int channels, int frames)
{
    std::mt19937 random(1);
    std::string bytes;
    for (int i = 0; i < frames; ++i)
        for (int channel = 0; channel < channels; ++channel)
        {
            const double time = i / 44100.0;
            const double noise = double(random()) / 0x80000000 - 1;
            const double burst = i % 9000 < 400 ? 0.3 : 0.02;
            const double tone =
                std::sin(2 * M_PI * (200 + 3000 * time) * time) * (channel && i % 20000 > 12000 ? 0 : 1);
            const int16_t sample = int16_t(16000 * (0.6 * tone + burst * noise));
            bytes.append(reinterpret_cast<const char *>(&sample), sizeof(sample));
        }
    return bytes;
}

// Runs the encoder `command` with an input file that contains the samples, and returns its output file.
inline std::string encode(const std::string &command, const std::string &samples)
{
    const std::string rawPath = testing::TempDir() + "samples.raw", encodedPath = testing::TempDir() + "samples.mpeg";
    std::ofstream(rawPath, std::ios::binary) << samples;
    const std::string commandLine = command + " " + rawPath + " " + encodedPath + " >" + encodedPath + ".log 2>&1";
    EXPECT_EQ(std::system(commandLine.c_str()), 0) << commandLine;
    std::ifstream file(encodedPath, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}
// Returns a file of layer III. `frames` is the length of the encoded testSamples.
inline std::string lame(const std::string &options, int channels = 2, int frames = 40000)
{
    return encode("lame --quiet -r -s 44.1 --signed --bitwidth 16 --little-endian " +
                      std::string(channels == 1 ? "-m m " : "") + options,
                  testSamples(channels, frames));
}
// Returns a file of layer II. `frames` is the length of the encoded testSamples.
inline std::string twolame(const std::string &options, int channels = 2, int frames = 40000)
{
    return encode("twolame --quiet -r -N " + std::to_string(channels) + " " + options, testSamples(channels, frames));
}

// Returns the interleaved samples that libmpg123 decodes from the file, including the silence that the encoder has
// added at both ends.
inline std::vector<float> decodeIndependently(const std::string &file)
{
    static const int initResult = mpg123_init();
    EXPECT_EQ(initResult, MPG123_OK);
    mpg123_handle *const decoder = mpg123_new("generic", nullptr);
    mpg123_param(decoder, MPG123_REMOVE_FLAGS, MPG123_GAPLESS, 0);
    mpg123_param(decoder, MPG123_ADD_FLAGS, MPG123_QUIET | MPG123_FORCE_FLOAT | MPG123_IGNORE_INFOFRAME, 0);
    mpg123_open_feed(decoder);
    mpg123_feed(decoder, reinterpret_cast<const unsigned char *>(file.data()), file.size());
    std::vector<float> samples;
    float buffer[4096];
    for (int result = MPG123_OK; result == MPG123_OK || result == MPG123_NEW_FORMAT;)
    {
        size_t bytes = 0;
        result = mpg123_read(decoder, reinterpret_cast<unsigned char *>(buffer), sizeof(buffer), &bytes);
        samples.insert(samples.end(), buffer, buffer + bytes / sizeof(float));
    }
    mpg123_delete(decoder);
    return samples;
}
