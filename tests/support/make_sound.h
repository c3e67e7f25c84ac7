// Makes a sound whose samples are exactly those of a signal.
#pragma once
#include "bank_writer/signal.h"
#include "zirk.hpp"

#include <gtest/gtest.h>

inline ZIRK::Sound *makeSound(ZIRK::System *system, const Signal &signal, ZIRK_MODE mode, int rate = 48000)
{
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = unsigned(signal.samples.size() * sizeof(float));
    info.numchannels = signal.channels;
    info.defaultfrequency = rate;
    info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(system->createSound(reinterpret_cast<const char *>(signal.samples.data()),
                                  mode | ZIRK_OPENMEMORY | ZIRK_OPENRAW, &info, &sound),
              ZIRK_OK);
    return sound;
}
