// Measures what playing channels cost in each update, which visits all channels, and in each block of the mixer. At
// most 64 channels are real, and the others are virtual. Blocks have 1,024 frames at 48 kHz: 21.3 ms.
#include "mixing_output.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

namespace
{
constexpr int kRealVoices = 64;
constexpr int kRate = MixingOutput::kRate;

// An engine with one looping sound, which many channels play at the same time.
struct Scene
{
    explicit Scene(int channels)
    {
        check(ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr));
        check(ZIRK_System_Create(&system, ZIRK_VERSION));
        output.select(system, kRealVoices);
        check(system->init(channels, ZIRK_INIT_STREAM_FROM_UPDATE, &output));

        std::vector<short> tone(kRate);
        for (size_t i = 0; i < tone.size(); ++i)
            tone[i] = short(8000 * std::sin(2 * M_PI * 440 * double(i) / kRate));
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof info;
        info.length = unsigned(tone.size() * sizeof tone[0]);
        info.numchannels = 1;
        info.defaultfrequency = kRate;
        info.format = ZIRK_SOUND_FORMAT_PCM16;
        check(system->createSound(reinterpret_cast<const char *>(tone.data()),
                                  ZIRK_OPENMEMORY | ZIRK_OPENRAW | ZIRK_LOOP_NORMAL, &info, &sound));
    }
    ~Scene() { check(system->release()); }

    // Starts the channels at different distances and volumes. `mode` is ZIRK_2D or ZIRK_3D.
    void play(int channels, ZIRK_MODE mode)
    {
        check(sound->setMode(mode | ZIRK_LOOP_NORMAL));
        for (int i = 0; i < channels; ++i)
        {
            const float angle = float(i), distance = 2 + float(i % 100);
            const ZIRK_VECTOR position = {distance * std::cos(angle), 0, distance * std::sin(angle)};
            ZIRK::Channel *channel = nullptr;
            check(system->playSound(sound, nullptr, true, &channel));
            check(channel->setVolume(0.5f / float(1 + i % 100)));
            if (mode & ZIRK_3D)
                check(channel->set3DAttributes(&position, nullptr));
            check(channel->setPaused(false));
        }
        for (int i = 0; i < 8; ++i) // after 8 updates, the loudest channels are real
            check(system->update());
        output.mixSeconds = 0;
    }

    // Reports the time of an update without mixing, and the time of mixing a block. Calls `beforeUpdate` before each
    // update, and does not measure that call.
    void measure(benchmark::State &state, auto beforeUpdate)
    {
        double updateSeconds = 0;
        for (auto _ : state)
        {
            beforeUpdate();
            const double begin = cpuSeconds();
            check(system->update());
            updateSeconds += cpuSeconds() - begin;
        }
        state.counters["update"] =
            benchmark::Counter(updateSeconds - output.mixSeconds, benchmark::Counter::kAvgIterations);
        state.counters["block"] = benchmark::Counter(output.mixSeconds, benchmark::Counter::kAvgIterations);
    }

    ZIRK::System *system = nullptr;
    ZIRK::Sound *sound = nullptr;
    MixingOutput output;
};

void motionless2D(benchmark::State &state)
{
    Scene scene(int(state.range(0)));
    scene.play(int(state.range(0)), ZIRK_2D);
    scene.measure(state, [] {});
}

void motionless3D(benchmark::State &state)
{
    Scene scene(int(state.range(0)));
    scene.play(int(state.range(0)), ZIRK_3D);
    scene.measure(state, [] {});
}

// The listener moves in a circle, so that the position of every channel relative to the listener changes.
void moving3D(benchmark::State &state)
{
    Scene scene(int(state.range(0)));
    scene.play(int(state.range(0)), ZIRK_3D);
    float angle = 0;
    scene.measure(state,
                  [&]
                  {
                      angle += 0.01f;
                      const ZIRK_VECTOR position = {std::cos(angle), 0, std::sin(angle)};
                      check(scene.system->set3DListenerAttributes(0, &position, nullptr, nullptr, nullptr));
                  });
}

// The host changes the volume of the master group before each update.
void fading3D(benchmark::State &state)
{
    Scene scene(int(state.range(0)));
    scene.play(int(state.range(0)), ZIRK_3D);
    ZIRK::ChannelGroup *masterGroup = nullptr;
    check(scene.system->getMasterChannelGroup(&masterGroup));
    float volume = 0;
    scene.measure(state,
                  [&]
                  {
                      volume = volume < 1 ? volume + 0.01f : 0.01f;
                      check(masterGroup->setVolume(volume));
                  });
}

// Measures how long it takes to start and stop a channel while all others play.
void playAndStop(benchmark::State &state)
{
    const int others = int(state.range(0)) - 1;
    Scene scene(int(state.range(0)));
    scene.play(others, ZIRK_2D);
    int playCount = 0;
    for (auto _ : state)
    {
        ZIRK::Channel *channel = nullptr;
        check(scene.system->playSound(scene.sound, nullptr, false, &channel));
        check(channel->stop());
        if (++playCount % 16 == 0)
        {
            state.PauseTiming();
            check(scene.system->update());
            state.ResumeTiming();
        }
    }
}
} // namespace

#define CHANNEL_COUNTS Arg(64)->Arg(1024)->Arg(4095)->Unit(benchmark::kMicrosecond)
BENCHMARK(motionless2D)->CHANNEL_COUNTS;
BENCHMARK(motionless3D)->CHANNEL_COUNTS;
BENCHMARK(moving3D)->CHANNEL_COUNTS;
BENCHMARK(fading3D)->CHANNEL_COUNTS;
BENCHMARK(playAndStop)->CHANNEL_COUNTS;
