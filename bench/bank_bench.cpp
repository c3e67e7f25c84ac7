// Measures sample banks. In decodeVorbis, `ratio` is the time to decode Vorbis, divided by the time that libvorbis
// needs. In openOneSound, it is the time to open a sound in a large bank, divided by the time to open one in a small
// bank. The smallest times count, because other work of the machine can only make a run longer.
#include "bank_writer/sample_bank.h"
#include "codec/codec_qpk5.h"
#include "codec/codec_test_support.h"
#include "cpu_time.h"
#include "support/graph_rig.h"
#include "vorbis_setups/bank_vorbis.h"

#include <benchmark/benchmark.h>
#include <random>

namespace
{
// Ten seconds of chords with drums.
Signal makeMusic(int channels)
{
    std::mt19937 random(1);
    Signal signal{{}, channels};
    for (int i = 0; i < 480000; ++i)
        for (int channel = 0; channel < channels; ++channel)
        {
            const double time = i / 48000.0;
            const double decay = std::exp(-std::fmod(time, 0.4) * 12);
            double sample = 0.4 * decay * (double(random()) / 0x80000000 - 1);
            for (const double note : {220.0, 277.2, 329.6, 880.0})
                sample += 0.12 * std::sin(2 * M_PI * (note + channel) * time);
            signal.samples.push_back(float(sample));
        }
    return signal;
}

void decodeVorbis(benchmark::State &state)
{
    const int channels = int(state.range(0));
    const float quality = float(state.range(1)) / 10;
    const Signal signal = makeMusic(channels);
    const BankVorbis encoded = encodeBankVorbis(signal.samples, channels, 48000, quality);
    SampleBank bank{SampleBank::VORBIS};
    bank.sounds = {vorbisBankSound(signal, 48000, quality)};
    OpenCodec codec(bank.bytes(), CodecQPK5::getDescription());
    LibvorbisDecoder libvorbis(encoded);
    std::vector<float> samples(size_t(channels) * 2048);
    double zirkSeconds = 1e9, libvorbisSeconds = 1e9;
    for (auto _ : state)
    {
        codec->setPosition(0, 0, ZIRK_TIMEUNIT_PCM);
        double start = cpuSeconds();
        uint32_t framesRead = 1;
        while (framesRead)
            codec->read(samples.data(), 1024, &framesRead);
        zirkSeconds = std::min(zirkSeconds, cpuSeconds() - start);

        start = cpuSeconds();
        for (const std::string &packet : encoded.packets)
        {
            samples.clear();
            libvorbis.decode(packet, samples);
        }
        libvorbisSeconds = std::min(libvorbisSeconds, cpuSeconds() - start);
        samples.resize(size_t(channels) * 2048);
    }
    state.counters["ratio"] = zirkSeconds / libvorbisSeconds;
}

// Compares the time to open one sound in a bank with 10,000 sounds with the time to open one in a bank with 10 sounds.
// Another codec keeps each bank open all the time, so the headers of both banks are already in memory.
void openOneSound(benchmark::State &state)
{
    GraphRig system;
    ZIRK_CREATESOUNDEXINFO info = {};
    std::string bankFiles[2];
    Codec *codecsOfOpenBanks[2];
    double smallestSeconds[2] = {1e9, 1e9};
    // Opens the small bank (`i` is 0) or the large bank (1), with all sounds or with those that `info` selects.
    const auto openCodec = [&](int i, Codec **codec)
    {
        Codec::create(*CodecQPK5::getDescription(), &system, codec);
        (*codec)->mFile = make<MemoryFile>().release();
        (*codec)->mFile->init(nullptr, 0, 0);
        (*codec)->mFile->open(bankFiles[i].data(), uint32_t(bankFiles[i].size()), 0, nullptr);
        if ((*codec)->mDescription.open(*codec, 0, &info) != ZIRK_OK)
            state.SkipWithError("the bank does not open");
    };
    for (int i = 0; i < 2; ++i)
    {
        SampleBank bank{SampleBank::PCM16};
        bank.sounds.assign(i ? 10000 : 10, pcmBankSound(mono(constant(0.5f, 100)), 48000));
        bank.guid[0] = char(i + 1);
        bankFiles[i] = bank.bytes();
        openCodec(i, &codecsOfOpenBanks[i]);
    }
    for (auto _ : state)
        for (int i = 0; i < 2; ++i)
        {
            int soundIndex = 9; // opens only sound 9 of the bank
            info.inclusionlist = &soundIndex;
            info.inclusionlistnum = info.numsubsounds = 1;
            const double start = cpuSeconds();
            Codec *codec = nullptr;
            openCodec(i, &codec);
            codec->release();
            smallestSeconds[i] = std::min(smallestSeconds[i], cpuSeconds() - start);
        }
    for (Codec *codec : codecsOfOpenBanks)
        codec->release();
    state.counters["ratio"] = smallestSeconds[1] / smallestSeconds[0];
}
} // namespace

BENCHMARK(decodeVorbis)->ArgNames({"channels", "quality"})->ArgsProduct({{1, 2, 6}, {4}})->Args({2, 0})->Args({2, 9});
BENCHMARK(openOneSound);
