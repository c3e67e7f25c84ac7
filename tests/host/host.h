// The fixture for tests that use the engine as a host does. The system mixes in update(), and the error callback stores
// a report of each failed call.
#pragma once
#include "zirk.hpp"

#include <gtest/gtest.h>

#include <string>
#include <vector>

// What the error callback tells about a failed call.
struct ErrorReport
{
    ZIRK_RESULT result;
    int instanceType;
    void *instance;
    std::string function;
    std::string arguments;
};

class Host : public testing::Test
{
protected:
    void SetUp() override
    {
        ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        ASSERT_EQ(ZIRK_System_Create(&system, ZIRK_VERSION), ZIRK_OK);
        ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
        ASSERT_EQ(system->setUserData(this), ZIRK_OK);
        ASSERT_EQ(system->setCallback(storeReport, ZIRK_SYSTEM_CALLBACK_ERROR), ZIRK_OK);
    }
    void TearDown() override
    {
        system->setCallback(nullptr, 0);
        EXPECT_EQ(system->release(), ZIRK_OK);
        int bytes = 0;
        ZIRK_Memory_GetStats(&bytes, nullptr, 0);
        EXPECT_EQ(bytes, 0);
    }

    void initSystem() { ASSERT_EQ(system->init(32, ZIRK_INIT_STREAM_FROM_UPDATE, nullptr), ZIRK_OK); }

    // Creates a mono sound with 48000 Hz and 16 bits. The sound has `length` samples, all with the value `value`.
    ZIRK::Sound *createConstantSound(int length = 4800, short value = 16384, ZIRK_MODE mode = ZIRK_DEFAULT)
    {
        std::vector<short> samples(size_t(length), value);
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof info;
        info.length = unsigned(samples.size() * sizeof(short));
        info.numchannels = 1;
        info.defaultfrequency = 48000;
        info.format = ZIRK_SOUND_FORMAT_PCM16;
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(system->createSound(reinterpret_cast<const char *>(samples.data()),
                                      mode | ZIRK_OPENMEMORY | ZIRK_OPENRAW, &info, &sound),
                  ZIRK_OK);
        return sound;
    }

    ZIRK::System *system = nullptr;
    std::vector<ErrorReport> reports;

private:
    static ZIRK_RESULT storeReport(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *data1, void *, void *userdata)
    {
        const auto &report = *static_cast<ZIRK_ERROR_REPORT *>(data1);
        auto *host = static_cast<Host *>(userdata);
        host->reports.push_back(
            {report.result, report.instancetype, report.instance, report.functionname, report.functionparams});
        // getPluginHandle() fails here. The engine must not report failures inside the error callback.
        host->system->getPluginHandle(ZIRK_PLUGINTYPE_MAX, 0, nullptr);
        return ZIRK_OK;
    }
};
