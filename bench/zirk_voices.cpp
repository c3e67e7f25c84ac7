// How long ZIRK takes to mix N looping mono voices at 44.1 kHz into 48 kHz stereo float: the same work as in
// openal_voices.cpp.
//
//     zirk_voices VOICES SECONDS
//
// prints the seconds of processor time for each second of sound.
#include "zirk.hpp"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <vector>

constexpr int kRate = 48000;
constexpr int kBlockFrames = 1024;

static void check(ZIRK_RESULT result)
{
    if (result != ZIRK_OK)
    {
        std::printf("ZIRK_RESULT %d\n", result);
        std::exit(1);
    }
}

// An output that asks the mixer for a block in each update of the system.
static float block[kBlockFrames * 2];
static ZIRK_RESULT init(ZIRK_OUTPUT_STATE *, int, ZIRK_INITFLAGS, int *, ZIRK_SPEAKERMODE *, int *,
                        ZIRK_SOUND_FORMAT *format, int, int *, int *, void *)
{
    *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    return ZIRK_OK;
}
static ZIRK_RESULT update(ZIRK_OUTPUT_STATE *state)
{
    return state->readfrommixer(state, block, kBlockFrames);
}

int main(int argc, char **argv)
{
    const int voices = argc > 1 ? std::atoi(argv[1]) : 256, seconds = argc > 2 ? std::atoi(argv[2]) : 10;
    ZIRK_OUTPUT_DESCRIPTION output = {};
    output.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
    output.name = "Bench";
    output.init = init;
    output.update = update;
    unsigned int plugin = 0;
    ZIRK::System *system = nullptr;
    check(ZIRK_System_Create(&system, ZIRK_VERSION));
    check(system->registerOutput(&output, &plugin));
    check(system->setOutputByPlugin(plugin));
    check(system->setSoftwareFormat(kRate, ZIRK_SPEAKERMODE_STEREO, 0));
    check(system->setDSPBufferSize(kBlockFrames, 2));
    check(system->setSoftwareChannels(voices));
    check(system->init(voices, ZIRK_INIT_NORMAL, nullptr));

    std::vector<short> tone(44100);
    for (size_t i = 0; i < tone.size(); ++i)
        tone[i] = short(8000 * std::sin(2 * M_PI * 440 * i / 44100.0));
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = (unsigned int)(tone.size() * sizeof tone[0]);
    info.numchannels = 1;
    info.defaultfrequency = 44100;
    info.format = ZIRK_SOUND_FORMAT_PCM16;
    ZIRK::Sound *sound = nullptr;
    check(system->createSound(reinterpret_cast<const char *>(tone.data()),
                              ZIRK_OPENMEMORY | ZIRK_OPENRAW | ZIRK_3D | ZIRK_3D_HEADRELATIVE | ZIRK_LOOP_NORMAL, &info,
                              &sound));
    for (int i = 0; i < voices; ++i)
    {
        ZIRK::Channel *channel = nullptr;
        const ZIRK_VECTOR position = {float(std::cos(i)), 0, float(std::sin(i))};
        check(system->playSound(sound, nullptr, true, &channel));
        check(channel->setVolume(1.0f / voices));
        check(channel->set3DAttributes(&position, nullptr));
        check(channel->setPaused(false));
    }

    check(system->update());
    double energy = 0; // sum of one squared sample from each block; above 0 if the voices are heard
    const clock_t begin = clock();
    for (int i = 0; i < seconds * kRate / kBlockFrames; ++i)
    {
        check(system->update());
        energy += block[7] * block[7];
    }
    const double cpu = double(clock() - begin) / CLOCKS_PER_SEC;
    std::printf("ZIRK voices=%d cpu_per_audio_second=%.5f us_per_voice_second=%.2f energy=%g\n", voices, cpu / seconds,
                1e6 * cpu / seconds / voices, energy);
    check(system->release());
}
