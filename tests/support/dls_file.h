// Makes instrument banks for MIDI songs (DLS Level 1) without any of the engine's code.
//
//     DlsFile bank;
//     bank.waves = {{.samples = sine(440, 44100, 44100), .unityNote = 69}};
//     bank.instruments = {{.program = 5, .regions = {{.wave = 0}}}};
//     const std::string bytes = bank.bytes();
#pragma once
#include "bank_writer/signal.h"

#include <cstdint>
#include <string>
#include <vector>

// A modulation of a note: adds `source` * `control` * `scale` to `destination`, for example an envelope to the pitch.
// The DLS format defines the numbers of sources, controls, destinations and transforms.
struct DlsConnection
{
    int source, control, destination; // `control` is a second source, for example a MIDI controller
    int32_t scale;                    // 1/65536 of the destination's unit
    int transform = 0;
};

// The pitch, level and loop with which a wave plays, without its sound: the chunk "wsmp".
struct DlsPlaySettings
{
    int unityNote = 60;      // the MIDI note that plays the wave at its own pitch
    int fineTune = 0;        // in cents
    int32_t attenuation = 0; // in 1/655360 dB; positive is louder
    int loopStart = 0;       // in frames
    int loopLength = 0;      // in frames; 0: no loop
};

// A wave, which the regions of several instruments can play.
struct DlsWave
{
    Samples samples; // the sound
    int rate = 44100;
    int bits = 16;
    int channels = 1;
    bool hasSample = true; // whether `sample` is stored
    DlsPlaySettings sample = {};
    std::string name = "";
    int tag = 1; // format tag; 1: PCM
};

// A range of keys of an instrument, and the wave that these keys play.
struct DlsRegion
{
    int wave = 0; // index in DlsFile::waves
    int keyLow = 0, keyHigh = 127;
    int keyGroup = 0;       // a new note stops the other notes of its group; 0: no group
    bool hasSample = false; // whether the region uses its own `sample` instead of the wave's
    DlsPlaySettings sample = {};
    std::vector<DlsConnection> articulation = {};
};

struct DlsInstrument
{
    uint32_t bank = 0; // the values of the two MIDI bank controllers, high << 8 | low; 0x80000000: drums
    uint32_t program = 0;
    std::vector<DlsRegion> regions = {{}};
    std::vector<DlsConnection> articulation = {};
    std::string name = "";
};

class DlsFile
{
public:
    std::string bytes() const
    {
        std::string instrumentList, waveList, waveOffsets;
        for (const DlsInstrument &each : instruments)
            instrumentList += instrumentChunk(each);
        for (const DlsWave &each : waves)
        {
            waveOffsets += number(uint32_t(waveList.size()));
            waveList += waveChunk(each);
        }
        return chunk("RIFF", "DLS " + chunk("colh", number(instruments.size())) + list("lins", instrumentList) +
                                 chunk("ptbl", number(8) + number(waves.size()) + waveOffsets) +
                                 list("wvpl", waveList));
    }

    std::vector<DlsInstrument> instruments = {{}};
    std::vector<DlsWave> waves = {};

    // Returns the `size` lowest bytes of the value, the lowest one first.
    static std::string number(uint64_t value, int size = 4)
    {
        return {reinterpret_cast<const char *>(&value), size_t(size)};
    }
    static std::string chunk(const std::string &id, const std::string &data)
    {
        return id + number(data.size()) + data + std::string(data.size() % 2, 0);
    }
    static std::string list(const std::string &type, const std::string &chunks) { return chunk("LIST", type + chunks); }

private:
    static std::string nameChunk(const std::string &name)
    {
        return name.empty() ? "" : list("INFO", chunk("INAM", name + '\0'));
    }
    static std::string sampleChunk(const DlsPlaySettings &each)
    {
        const bool hasLoop = each.loopLength;
        return chunk("wsmp", number(20) + number(each.unityNote, 2) + number(each.fineTune, 2) +
                                 number(each.attenuation) + number(0) + number(hasLoop) +
                                 (hasLoop ? number(16) + number(0) + number(each.loopStart) + number(each.loopLength)
                                          : std::string()));
    }
    static std::string articulationChunk(const std::vector<DlsConnection> &connections)
    {
        std::string data = number(8) + number(connections.size());
        for (const DlsConnection &each : connections)
            data += number(each.source, 2) + number(each.control, 2) + number(each.destination, 2) +
                    number(each.transform, 2) + number(each.scale);
        return connections.empty() ? "" : list("lart", chunk("art1", data));
    }
    static std::string regionChunk(const DlsRegion &each)
    {
        return list("rgn ", chunk("rgnh", number(each.keyLow, 2) + number(each.keyHigh, 2) + number(0, 2) +
                                              number(127, 2) + number(0, 2) + number(each.keyGroup, 2)) +
                                (each.hasSample ? sampleChunk(each.sample) : "") +
                                chunk("wlnk", number(0, 2) + number(0, 2) + number(1) + number(each.wave)) +
                                articulationChunk(each.articulation));
    }
    static std::string instrumentChunk(const DlsInstrument &each)
    {
        std::string regionList;
        for (const DlsRegion &region : each.regions)
            regionList += regionChunk(region);
        return list("ins ", chunk("insh", number(each.regions.size()) + number(each.bank) + number(each.program)) +
                                list("lrgn", regionList) + articulationChunk(each.articulation) + nameChunk(each.name));
    }
    // 8-bit samples are unsigned, all others are signed.
    static std::string waveChunk(const DlsWave &each)
    {
        std::string data;
        for (float value : each.samples)
            data += each.bits == 8
                        ? number(uint8_t(std::lrint(value * 127) + 128), 1)
                        : number(uint32_t(int32_t(std::lrint(value * 32767.0f)) << std::max(each.bits - 16, 0)),
                                 each.bits / 8);
        const int frameBytes = each.channels * each.bits / 8;
        return list("wave",
                    chunk("fmt ", number(each.tag, 2) + number(each.channels, 2) + number(each.rate) +
                                      number(each.rate * frameBytes) + number(frameBytes, 2) + number(each.bits, 2)) +
                        chunk("data", data) + (each.hasSample ? sampleChunk(each.sample) : "") + nameChunk(each.name));
    }
};
