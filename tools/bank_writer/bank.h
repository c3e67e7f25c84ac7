// Writes a whole bank file. Lists that the caller does not fill are empty.
//
//     BankBytes bank;
//     bank.lists["MPGS"] = {chunk("MAP ", id(7), array({}))};
//     bank.sampleBanks = {SampleBank{...}.bytes()};
//     const std::string file = bank.bytes();
#pragma once
#include "bank_writer/bytes.h"
#include "bank_writer/paths.h"

#include <map>

struct BankBytes
{
    // The lists of models in the order of the file, each with the first version of the format that has the list:
    //
    //     buses        IBSS input buses, GBSS groups and tracks, RBSS return buses, PRTS output ports, MBSS master
    //                  buses and master tracks
    //     effects      BEFX built-in effects, PEFX plugins, SEFX sends, SCFX sidechains, SSFX spectral sidechains
    //     events       EVTS events, TLNS timelines, PMLS parameter layouts, PRMS parameters
    //     curves       CTRS controllers, CRVS curves, MPGS mappings
    //     instruments  MUIS multi, SPIS scatterer, PRIS programmer, EVIS event, WAIS waveform, EFIS effect,
    //                  CMDS command, SLNS silence
    //     sounds       LWVS waveforms in separate files, WAVS waveforms in the bank
    //     others       VCAS VCAs, SNAS snapshots, MODS modulators
    static constexpr std::pair<const char *, uint32_t> kLists[] = {
        {"IBSS", 0},   {"GBSS", 0},   {"RBSS", 0},  {"PRTS", 140}, {"MBSS", 0}, {"BEFX", 0}, {"PEFX", 0}, {"SEFX", 0},
        {"SCFX", 0},   {"SSFX", 145}, {"VCAS", 0},  {"EVTS", 0},   {"TLNS", 0}, {"PMLS", 0}, {"PRMS", 0}, {"CTRS", 0},
        {"CRVS", 0},   {"MPGS", 0},   {"MUIS", 0},  {"SPIS", 0},   {"PRIS", 0}, {"EVIS", 0}, {"WAIS", 0}, {"EFIS", 0},
        {"CMDS", 119}, {"SLNS", 129}, {"LWVS", 81}, {"WAVS", 0},   {"SNAS", 0}, {"MODS", 0}};

    // Returns the bank file.
    std::string bytes() const
    {
        std::string body = chunk("BNKI", id(bankID), uint64_t(0), 0u, flags);
        for (const auto &[name, firstVersion] : kLists)
        {
            if (version >= firstVersion)
            {
                const auto found = lists.find(name);
                std::string items;
                for (const std::string &item : found == lists.end() ? std::vector<std::string>() : found->second)
                    items += item;
                const auto count = uint32_t(found == lists.end() ? 0 : found->second.size());
                body += items.empty() ? list(name) : list(name, chunk("LCNT", count), items);
            }
            if (version < 60 && std::string(name) == "EFIS")
                body += list("SUBS"); // a list that runtimes skip
        }
        const std::string tables =
            chunk("STDT", names.empty() ? paths : pathTree(names)) + (version >= 45 ? chunk("STBL", soundTable) : "") +
            (version >= 89 ? chunk("HASH", hashes) : "") +
            (version >= 93 ? chunk("DEL ", liveUpdateArrays(deleted)) : "") +
            (version >= 95 ? chunk("MUTE", liveUpdateArrays(muted)) : "") +
            (version >= 98 ? chunk("REFI", liveUpdateArrays(refreshed)) : "") + (version >= 120 ? chunk("PLAT") : "");
        const size_t locationsSize = sampleBanks.empty() ? 0 : 4 + 8 * sampleBanks.size();
        const size_t bodySize = 4 + body.size() + 8 + locationsSize + tables.size();
        // Before the sounds, the file contains its own header, the chunks "FMT " and "PROJ", and the header of "SND ".
        size_t soundDataPosition = 12 + 16 + 8 + bodySize + 8;
        std::vector<std::string> sampleBankLocations;
        std::string soundData;
        for (const std::string &bank : sampleBanks)
        {
            sampleBankLocations.push_back(
                ::bytes(uint32_t(soundDataPosition + soundData.size()), uint32_t(bank.size())));
            soundData += bank;
        }
        const std::string content =
            "QBN " + chunk("FMT ", version, compatVersion ? compatVersion : version) +
            list("PROJ", body, chunk("SNDH", sampleBankLocations.empty() ? "" : array(sampleBankLocations)), tables) +
            chunk("SND ", soundData);
        return chunk("RIFF", content);
    }

    uint32_t version = kNewestVersion;
    uint32_t compatVersion = 0; // version of the oldest runtime that can read the file; 0: the same as `version`
    uint32_t bankID = 1;
    uint32_t flags = 0;                                         // a set of kHasHashes and kHasLiveUpdate
    std::map<std::string, std::vector<std::string>> lists = {}; // the bytes of the models in each list of kLists
    std::vector<std::string> sampleBanks = {};                  // the bytes of each sample bank
    std::string paths = "";      // a finished path tree, as bytes; only written if `names` is empty
    Paths names = {};            // the numbers of models by their paths; bytes() makes the path tree from them
    std::string soundTable = ""; // the sounds that the host finds by a key, as bytes
    // The data of the chunks for live updates, as bytes: the hashes of models (`hashes`), and the IDs of deleted models
    // (`deleted`), of muted and unmuted buses (`muted`), and of playing objects that the live update changes
    // (`refreshed`). `hashes` needs the flag kHasHashes, the other three need kHasLiveUpdate.
    static constexpr uint32_t kHasHashes = 0x4, kHasLiveUpdate = 0x8;
    std::string hashes = "", deleted = "", muted = "", refreshed = "";

private:
    // Returns the data of one chunk for live updates: `arrays`, or an empty array if a bank with the flag
    // kHasLiveUpdate has no data for the chunk.
    std::string liveUpdateArrays(const std::string &arrays) const
    {
        return flags & kHasLiveUpdate && arrays.empty() ? ::bytes(0u) : arrays;
    }
};
