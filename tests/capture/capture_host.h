// For tests of captures: a bank with moving cars and their horns, which can be saved to a file, and functions for the
// text of captures.
#pragma once
#include "support/event_runtime.h"

#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <sstream>

// A bank with two events: a car, with parameters and a place in the 3D world, and a horn.
struct StreetBank : EventBank
{
    static constexpr uint32_t kCar = 100, kHorn = 200;

    explicit StreetBank(uint32_t number = 1, int maxCars = 32)
    {
        bankID = number;
        city = vca("vca:/City");
        traffic = groupBus("bus:/Traffic", kMasterBus, 0, {}, {city});
        inputBus(4, traffic);
        weather = parameter({.name = "Weather", .maximum = 10, .flags = 1});

        EventItem car{.number = kCar};
        const uint32_t engine = instrument(waveform(sine(110, 48000, 48000, 0.25f)), car);
        constexpr uint32_t kVolume = 0; // index of the property
        const uint32_t speedCurve = curve(car.masterTrack(), kVolume, {{0, -20}, {100, 0}});
        speed = parameter({.name = "Speed", .maximum = 100}, {speedCurve});
        gear = parameter({.name = "Gear", .maximum = 2, .flags = 0x28, .labels = {"Low", "High", "Reverse"}});
        car.triggered = {{engine, 0, 480000}};
        car.sustainPoints = {24000};
        car.parameters = {speed, gear};
        car.effects = {panner(1, 100)};
        car.trackProperties = {{kVolume, {speedCurve}}};
        car.inputBus = 4;
        car.maxInstances = maxCars;
        car.stealingMode = 4; // 4: a new car replaces the furthest one
        add(car);

        EventItem horn{.number = kHorn};
        horn.triggered = {{instrument(waveform(sine(440, 48000, 19200, 0.5f)), horn), 0, 19200}};
        add(horn);
        names["event:/Horn"] = kHorn;
        names["event:/Car"] = kCar;
    }

    // Writes the bank to a file with this name in the folder for temporary files. Returns the path.
    std::string saveToTempFile(const std::string &name) const
    {
        const std::string path = testing::TempDir() + name;
        std::ofstream(path, std::ios::binary) << bytes();
        return path;
    }
    // Returns the ID that hosts use for the parameter of a layout, such as `speed`.
    ZIRK_QUORIN_PARAMETER_ID parameterID(uint32_t layout) const
    {
        ZIRK_QUORIN_PARAMETER_ID id;
        std::memcpy(&id, publicId(parameterOf(layout)).data(), sizeof(id));
        return id;
    }

    // The model numbers of a VCA, a bus and three parameter layouts.
    uint32_t city, traffic, weather, speed, gear;
};

// Returns the ID of a model as captures write it.
inline std::string idText(uint32_t modelNumber)
{
    char text[40];
    snprintf(text, sizeof(text), "{%08x-0000-0000-0000-000000000000}", modelNumber);
    return text;
}

inline std::vector<std::string> readLines(const std::string &path)
{
    std::vector<std::string> lines;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);)
        lines.push_back(line);
    return lines;
}
