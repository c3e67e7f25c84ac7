// Makes a sound whose samples are exactly those of a signal, and reads samples back from a sound.
#pragma once
#include "bank_writer/signal.h"
#include "zirk.hpp"

#include <gtest/gtest.h>

inline ZIRK::Sound *makeSound(ZIRK::System *system, const Signal &signal, ZIRK_MODE mode, int rate = 48000,
                              ZIRK_CHANNELORDER channelOrder = ZIRK_CHANNELORDER_DEFAULT)
{
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = unsigned(signal.samples.size() * sizeof(float));
    info.numchannels = signal.channels;
    info.defaultfrequency = rate;
    info.format = ZIRK_SOUND_FORMAT_PCMFLOAT;
    info.channelorder = channelOrder;
    ZIRK::Sound *sound = nullptr;
    EXPECT_EQ(system->createSound(reinterpret_cast<const char *>(signal.samples.data()),
                                  mode | ZIRK_OPENMEMORY | ZIRK_OPENRAW, &info, &sound),
              ZIRK_OK);
    return sound;
}

// Returns the first samples of a mono sound that stores floats.
inline Samples firstSamples(ZIRK::Sound *sound, int count)
{
    void *data = nullptr;
    unsigned int bytes = 0;
    EXPECT_EQ(sound->lock(0, unsigned(count) * sizeof(float), &data, nullptr, &bytes, nullptr), ZIRK_OK);
    const Samples samples(static_cast<float *>(data), static_cast<float *>(data) + bytes / sizeof(float));
    EXPECT_EQ(sound->unlock(data, nullptr, bytes, 0), ZIRK_OK);
    return samples;
}
