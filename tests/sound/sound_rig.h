// What the tests of sounds share: an engine that renders on demand, samples whose values show their position, and
// files.
#pragma once
#include "support/offline_engine.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

// Returns `count` samples that rise by 1/32768 each, from `firstValue` / 32768. So each value shows its position.
inline Samples ramp(int count, float firstValue = 0)
{
    Samples out;
    for (int i = 0; i < count; ++i)
        out.push_back((firstValue + float(i)) / 32768);
    return out;
}

// Returns the settings for createSound, with the size of the sound's file or data.
inline ZIRK_CREATESOUNDEXINFO makeSoundInfo(size_t lengthBytes = 0)
{
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof(info);
    info.length = unsigned(lengthBytes);
    return info;
}

struct SoundTest : testing::Test
{
    // Creates a sound from `bytes`, which are a file, or raw samples if `mode` contains ZIRK_OPENRAW.
    ZIRK::Sound *fromMemory(const std::string &bytes, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO exinfo = makeSoundInfo())
    {
        ZIRK::Sound *sound = nullptr;
        exinfo.length = unsigned(bytes.size());
        EXPECT_EQ(engine->createSound(bytes.data(), mode | ZIRK_OPENMEMORY, &exinfo, &sound), ZIRK_OK);
        return sound;
    }

    OfflineEngine engine;
};

// A file on disk, which the destructor removes.
struct TemporaryFile
{
    TemporaryFile(const char *name, const std::string &bytes) : path(testing::TempDir() + name)
    {
        std::ofstream(path, std::ios::binary) << bytes;
    }
    ~TemporaryFile() { std::filesystem::remove(path); }
    const std::string path;
};
