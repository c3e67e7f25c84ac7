// An output that mixes a block within each update and measures how long the mixing takes, so that a benchmark can
// separate the time of mixing from that of updating.
#pragma once
#include "cpu_time.h"
#include "zirk.hpp"

#include <cstdlib>

// Ends the program if a call has failed.
inline void check(ZIRK_RESULT result)
{
    if (result != ZIRK_OK)
        std::abort();
}

struct MixingOutput
{
    static constexpr int kRate = 48000, kBlockFrames = 1024; // 21.3 ms

    // Makes the system use this output. Call this before System::init, and pass the address of this object to init.
    void select(ZIRK::System *system, int voices)
    {
        ZIRK_OUTPUT_DESCRIPTION output = {};
        output.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
        output.name = "Bench";
        output.init = [](ZIRK_OUTPUT_STATE *state, int, ZIRK_INITFLAGS, int *, ZIRK_SPEAKERMODE *, int *,
                         ZIRK_SOUND_FORMAT *format, int, int *, int *, void *self)
        {
            state->plugindata = self;
            *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
            return ZIRK_OK;
        };
        output.update = [](ZIRK_OUTPUT_STATE *state)
        {
            static float block[kBlockFrames * 2];
            const double begin = cpuSeconds();
            check(state->readfrommixer(state, block, kBlockFrames));
            static_cast<MixingOutput *>(state->plugindata)->mixSeconds += cpuSeconds() - begin;
            return ZIRK_OK;
        };
        unsigned int plugin = 0;
        check(system->registerOutput(&output, &plugin));
        check(system->setOutputByPlugin(plugin));
        check(system->setSoftwareFormat(kRate, ZIRK_SPEAKERMODE_STEREO, 0));
        check(system->setDSPBufferSize(kBlockFrames, 2));
        check(system->setSoftwareChannels(voices));
    }

    double mixSeconds = 0; // processor time of all mixing so far
};
