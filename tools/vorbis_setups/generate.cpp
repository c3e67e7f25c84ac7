// Writes core_api/src/codec/vorbis_setups.cpp: every setup that libvorbisenc makes for sample banks.
// tools/vorbis_setups/run builds and runs it. Most setups differ from another setup in only a few neighbouring bytes,
// so only these bytes are stored.
#include "bank_vorbis.h"

#include <algorithm>
#include <cstdio>

namespace
{
constexpr size_t kLongestPatch = 64;

struct Record
{
    std::string setup;
    int base = -1; // the record that has the same bytes but for the patch; -1: none
    size_t patchOffset = 0;
    size_t patchLength = 0;
};

// Finds where two setups of the same length differ. False if the difference is too long for a patch.
bool findPatch(const std::string &base, const std::string &setup, Record &record)
{
    if (base.size() != setup.size())
        return false;
    const auto first = std::mismatch(setup.begin(), setup.end(), base.begin()).first;
    const auto last = std::mismatch(setup.rbegin(), setup.rend(), base.rbegin()).first.base();
    record.patchOffset = size_t(first - setup.begin());
    record.patchLength = size_t(last - first);
    return record.patchLength <= kLongestPatch;
}

void printBytes(const std::string &bytes)
{
    for (size_t i = 0; i < bytes.size(); i += 8)
    {
        uint64_t word = 0;
        for (size_t k = i; k < std::min(i + 8, bytes.size()); ++k)
            word |= uint64_t(uint8_t(bytes[k])) << 8 * (k - i);
        printf("%s0x%llx,", i % 48 ? " " : "\n    ", static_cast<unsigned long long>(word));
    }
}
} // namespace

int main()
{
    std::vector<Record> records;
    for (const int channels : {1, 2, 6, 8})
        for (const int rate : {32000, 44100, 48000, 96000})
            for (int quality = 0; quality <= 20; ++quality)
            {
                Record record = {vorbisSetup(channels, rate, float(quality) / 20)};
                const auto isSame = [&](const Record &each) { return each.setup == record.setup; };
                if (std::any_of(records.begin(), records.end(), isSame))
                    continue;
                for (size_t i = 0; i < records.size() && record.base < 0; ++i)
                    if (records[i].base < 0 && findPatch(records[i].setup, record.setup, record))
                        record.base = int(i);
                records.push_back(record);
            }

    printf("// Made by tools/vorbis_setups/run. Little-endian words of setup headers, and of what differs in others.\n"
           "// clang-format off\n"
           "#include \"codec/vorbis_setups.h\"\n\n");
    for (size_t i = 0; i < records.size(); ++i)
    {
        const Record &record = records[i];
        printf("static constexpr uint64_t k%zu[] = {", i);
        printBytes(record.base < 0 ? record.setup : record.setup.substr(record.patchOffset, record.patchLength));
        printf("};\n");
    }
    printf("\nstatic constexpr PackedCodecSetup kSetups[] = {\n");
    for (size_t i = 0; i < records.size(); ++i)
    {
        const Record &record = records[i];
        const std::string base = record.base < 0 ? "nullptr" : "k" + std::to_string(record.base);
        printf("    {k%zu, %zu, 0x%08x, %s, %zu, %zu},\n", i, record.setup.size(), hashOfSetup(record.setup),
               base.c_str(), record.base < 0 ? 0 : record.patchOffset, record.base < 0 ? 0 : record.patchLength);
    }
    printf("};\n\nconst std::span<const PackedCodecSetup> gPackedCodecSetups = kSetups;\n");
    const auto isWhole = [](const Record &record) { return record.base < 0; };
    fprintf(stderr, "%zu setups, %zu of them whole\n", records.size(),
            size_t(std::count_if(records.begin(), records.end(), isWhole)));
}
