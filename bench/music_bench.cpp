// Compares the time to play a module or a MIDI song with the time that libopenmpt needs for a module with the same
// number of voices (`ratio`). Both libraries use linear interpolation. They play alternately, in blocks of the size
// that streams read, and the smallest times are compared.
#include "codec/codec_test_support.h"
#include "cpu_time.h"
#include "music/codec_xm.h"
#include "support/dls_file.h"
#include "support/midi_file.h"
#include "support/module_file.h"
#include "support/offline_engine.h"

#include <benchmark/benchmark.h>
#include <gtest/gtest.h>
#include <libopenmpt/libopenmpt.h>

#include <cstdio>
#include <fstream>
#include <memory>

namespace
{
constexpr int kVoices = 64;
constexpr uint32_t kBlockFrames = 256;
constexpr uint32_t kRate = 48000;

// Makes a module in which each channel plays one note, which sounds until the song ends.
std::string makeModule(int minutes)
{
    constexpr int kPatternMs = 64 * 6 * 20; // 64 rows of 6 ticks of 20 ms
    ModuleFile file;
    file.channels = kVoices;
    file.orders = {0}; // pattern 0 starts the notes; then the empty pattern 1 repeats until the end
    file.orders.resize(size_t(minutes * 60000 / kPatternMs + 1), 1);
    file.patterns = {{}, {}};
    for (int i = 0; i < kVoices; ++i)
        file.patterns[0].push_back({.channel = i, .note = 30 + i / 2, .instrument = 1});
    ModuleSample sample = {.frames = std::vector<int8_t>(20000), .loopLength = 20000};
    for (size_t i = 0; i < sample.frames.size(); ++i)
        sample.frames[i] = int8_t(i * i >> 8);
    file.samples = {sample};
    return file.xm();
}

// Returns the processor time for a second of music. `readBlock` renders one block.
template <class Read> double cpuSecondsPerSecond(Read readBlock)
{
    const double start = cpuSeconds();
    for (uint32_t frame = 0; frame < kRate; frame += kBlockFrames)
        readBlock();
    return cpuSeconds() - start;
}

// Compares a song that ZIRK plays with a module that libopenmpt plays. `open` opens the song, and `readBlock` renders
// its next block.
template <class Open, class Read> void compareWithModule(benchmark::State &state, Open open, Read readBlock)
{
    const std::string file = makeModule(1);
    static float samples[2 * kBlockFrames];
    double zirkSeconds = 1e9, openmptSeconds = 1e9;
    for (auto _ : state)
    {
        auto song = open();
        zirkSeconds = std::min(zirkSeconds, cpuSecondsPerSecond([&] { readBlock(song, samples); }));
        openmpt_module *const module = openmpt_module_create_from_memory2(
            file.data(), file.size(), openmpt_log_func_silent, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        openmpt_module_set_render_param(module, OPENMPT_MODULE_RENDER_INTERPOLATIONFILTER_LENGTH, 2);
        openmptSeconds =
            std::min(openmptSeconds,
                     cpuSecondsPerSecond(
                         [&] { openmpt_module_read_interleaved_float_stereo(module, kRate, kBlockFrames, samples); }));
        openmpt_module_destroy(module);
    }
    state.counters["ratio"] = zirkSeconds / openmptSeconds;
    state.counters["us_per_block"] = zirkSeconds * 1e6 * kBlockFrames / kRate;
}

void playModule(benchmark::State &state)
{
    const std::string file = makeModule(1);
    compareWithModule(
        state, [&] { return std::make_unique<OpenCodec>(file, CodecXM::getDescription()); },
        [](auto &song, float *samples)
        {
            uint32_t framesRead = 0;
            (*song)->read(samples, kBlockFrames, &framesRead);
        });
}
BENCHMARK(playModule)->Name("music/64_voices");

void playMidi(benchmark::State &state)
{
    DlsFile bank;
    bank.waves = {{.samples = Samples(20000), .sample = {.loopLength = 20000}}};
    for (size_t i = 0; i < bank.waves[0].samples.size(); ++i)
        bank.waves[0].samples[i] = float(int8_t(i * i >> 8)) / 128;
    const std::string bankPath = testing::TempDir() + "bench.dls";
    std::ofstream(bankPath, std::ios::binary) << bank.bytes();

    MidiFile song;
    MidiTrack &track = song.track();
    for (int i = 0; i < kVoices; ++i)
        track.note(0, 480 * 20, 30 + i / 2, 100, i % 2);
    const std::string bytes = song.bytes();

    OfflineEngine engine;
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = unsigned(bytes.size());
    info.dlsname = bankPath.c_str();
    info.maxpolyphony = kVoices;
    compareWithModule(
        state,
        [&]
        {
            ZIRK::Sound *sound = nullptr;
            engine->createStream(bytes.data(), ZIRK_OPENMEMORY | ZIRK_OPENONLY, &info, &sound);
            return std::unique_ptr<ZIRK::Sound, void (*)(ZIRK::Sound *)>(sound,
                                                                         [](ZIRK::Sound *each) { each->release(); });
        },
        [](auto &sound, float *samples) { sound->readData(samples, 2 * kBlockFrames * sizeof(float), nullptr); });
    std::remove(bankPath.c_str());
}
BENCHMARK(playMidi)->Name("music/64_midi_voices");

// Seeks to a point ten minutes after the start. A seek forwards advances all voices from the current position to this
// point. A seek backwards advances them from the start of the song.
void seek(benchmark::State &state, bool seeksBack)
{
    constexpr uint32_t kTargetFrame = 600 * kRate;
    const std::string file = makeModule(11);
    double smallestSeconds = 1e9;
    for (auto _ : state)
    {
        OpenCodec song(file, CodecXM::getDescription());
        if (seeksBack)
            song->setPosition(0, kTargetFrame + kRate, ZIRK_TIMEUNIT_PCM);
        const double start = cpuSeconds();
        song->setPosition(0, kTargetFrame, ZIRK_TIMEUNIT_PCM);
        smallestSeconds = std::min(smallestSeconds, cpuSeconds() - start);
    }
    state.counters["ms"] = smallestSeconds * 1e3;
}
BENCHMARK_CAPTURE(seek, forwards, false)->Name("music/seek_10_minutes");
BENCHMARK_CAPTURE(seek, back, true)->Name("music/seek_back_10_minutes");
} // namespace
