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
    // The lists in the order of the file, each with the first version of the format that has the list.
    static constexpr std::pair<const char *, uint32_t> kLists[] = {
        {"IBSS", 0},   {"GBSS", 0},   {"RBSS", 0},  {"PRTS", 140}, {"MBSS", 0}, {"BEFX", 0}, {"PEFX", 0}, {"SEFX", 0},
        {"SCFX", 0},   {"SSFX", 145}, {"VCAS", 0},  {"EVTS", 0},   {"TLNS", 0}, {"PMLS", 0}, {"PRMS", 0}, {"CTRS", 0},
        {"CRVS", 0},   {"MPGS", 0},   {"MUIS", 0},  {"SPIS", 0},   {"PRIS", 0}, {"EVIS", 0}, {"WAIS", 0}, {"EFIS", 0},
        {"CMDS", 119}, {"SLNS", 129}, {"LWVS", 81}, {"WAVS", 0},   {"SNAS", 0}, {"MODS", 0}};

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
                body += list("SUBS");
        }
        const std::string tables =
            chunk("STDT", names.empty() ? paths : pathTree(names)) + (version >= 45 ? chunk("STBL", soundTable) : "") +
            (version >= 89 ? chunk("HASH", hashes) : "") +
            (version >= 93 ? chunk("DEL ", liveUpdateArrays(deleted)) : "") +
            (version >= 95 ? chunk("MUTE", liveUpdateArrays(muted)) : "") +
            (version >= 98 ? chunk("REFI", liveUpdateArrays(refreshed)) : "") + (version >= 120 ? chunk("PLAT") : "");
        const size_t locationsSize = sampleBanks.empty() ? 0 : 4 + 8 * sampleBanks.size();
        const size_t bodySize = 4 + body.size() + 8 + locationsSize + tables.size();
        size_t soundDataPosition =
            12 + 16 + 8 + bodySize + 8; // after the headers of the file, the version and the body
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
    uint32_t compatVersion = 0; // 0: the same as `version`
    uint32_t bankID = 1;
    uint32_t flags = 0;
    std::map<std::string, std::vector<std::string>> lists = {};
    std::vector<std::string> sampleBanks = {};
    std::string paths = ""; // bytes of the tree of paths
    Paths names = {};       // if not empty, that tree is written from these paths instead
    std::string soundTable = "";
    // Chunks for live updates, as bytes. `hashes` needs the flag kHasHashes, the others need kHasLiveUpdate.
    static constexpr uint32_t kHasHashes = 0x4, kHasLiveUpdate = 0x8;
    std::string hashes = "", deleted = "", muted = "", refreshed = "";

private:
    // In a bank for live updates, these chunks contain at least an empty array.
    std::string liveUpdateArrays(const std::string &arrays) const
    {
        return flags & kHasLiveUpdate && arrays.empty() ? ::bytes(0u) : arrays;
    }
};
