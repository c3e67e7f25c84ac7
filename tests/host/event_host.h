// For tests that use the event runtime as a host does, through its C functions: a bank, and functions that create a
// runtime and load the bank.
#pragma once
#include "bank_writer/event_bank.h"
#include "zirk_quorin.h"

#include <cstring>
#include <gtest/gtest.h>

// A bank with three events. The bell has a marker, beats and parameters, the drone has a sustain point, and the tower
// plays the bell as an inner event.
struct TowerBank : EventBank
{
    static constexpr uint32_t kBell = 100, kDrone = 200, kTower = 300, kMusicInputBus = 4;

    explicit TowerBank(uint32_t number = 1)
    {
        bankID = number;
        all = vca("vca:/All");
        music = groupBus("bus:/Music", kMasterBus, 0, {}, {all});
        inputBus(kMusicInputBus, music);
        wind = parameter({.name = "Wind", .maximum = 10});
        // 0x28: whole numbers with labels.
        season = parameter({.name = "Season", .maximum = 1, .flags = 0x28, .labels = {"Summer", "Winter"}});
        weather = parameter({.name = "Weather", .maximum = 10, .flags = 1}); // 1: global

        EventItem bell{.number = kBell};
        bell.triggered = {{instrument(waveform(sine(880, 48000, 4800)), bell), 0, 4800}};
        bell.markers = {{next(), 480, "stroke"}};
        bell.tempos = {{0, 600}};
        bell.parameters = {wind, season, weather};
        bell.inputBus = kMusicInputBus;
        add(bell);
        EventItem drone{.number = kDrone};
        drone.triggered = {{instrument(waveform(constant(0.25f, 48000)), drone), 0, 48000}};
        drone.sustainPoints = {4800};
        add(drone);
        EventItem tower{.number = kTower};
        tower.triggered = {{nested(kBell, tower), 0, 9600}};
        add(tower);
        names["event:/Bell"] = kBell;
    }

    // Returns the ID with which hosts refer to a parameter.
    ZIRK_QUORIN_PARAMETER_ID parameterID(uint32_t parameterLayout) const
    {
        ZIRK_QUORIN_PARAMETER_ID id;
        std::memcpy(&id, publicId(parameterOf(parameterLayout)).data(), sizeof(id));
        return id;
    }

    // Numbers of models in the bank: the bus "Music", the VCA "All", and the parameter layouts of the bell.
    uint32_t music, all, wind, season, weather;
};

inline int allocatedBytes()
{
    int bytes = 0;
    ZIRK_Memory_GetStats(&bytes, nullptr, 1);
    return bytes;
}

// Creates a runtime that plays to no device. With ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE, the mixer runs in each update.
// Otherwise it runs in real time.
inline ZIRK_QUORIN_SYSTEM *createRuntime(ZIRK_QUORIN_INITFLAGS flags, ZIRK_INITFLAGS engineFlags = ZIRK_INIT_NORMAL)
{
    ZIRK_QUORIN_SYSTEM *system = nullptr;
    ZIRK_SYSTEM *engine = nullptr;
    EXPECT_EQ(ZIRK_Quorin_System_Create(&system, ZIRK_QUORIN_VERSION), ZIRK_OK);
    EXPECT_EQ(ZIRK_Quorin_System_GetCoreSystem(system, &engine), ZIRK_OK);
    const bool isOffline = flags & ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE;
    EXPECT_EQ(ZIRK_System_SetOutput(engine, isOffline ? ZIRK_OUTPUTTYPE_NOSOUND_NRT : ZIRK_OUTPUTTYPE_NOSOUND),
              ZIRK_OK);
    EXPECT_EQ(ZIRK_Quorin_System_Initialize(system, 128, flags, engineFlags, nullptr), ZIRK_OK);
    return system;
}

inline ZIRK_RESULT loadBank(ZIRK_QUORIN_SYSTEM *system, const std::string &content, ZIRK_QUORIN_BANK **bank,
                            ZIRK_QUORIN_LOAD_BANK_FLAGS flags = ZIRK_QUORIN_LOAD_BANK_NORMAL)
{
    return ZIRK_Quorin_System_LoadBankMemory(system, content.data(), int(content.size()), ZIRK_QUORIN_LOAD_MEMORY,
                                             flags, bank);
}
