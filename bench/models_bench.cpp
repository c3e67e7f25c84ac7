// Banks with thousands of models: how fast they are read from memory, registered and found.
#include "bank/runtimebank.h"
#include "bank_writer/bank.h"
#include "file/file_memory.h"
#include "model/curve.h"
#include "model/instrument.h"

#include <benchmark/benchmark.h>
#include <numeric>
#include <random>

namespace
{
// Builds a bank in memory and times three stages of its use separately: parsing its bytes into a
// `RuntimeBankModel`, adding the parsed models to a `ModelRegistry`, and finding a registered
// instrument by its identifier. Each stage needs the one before it, so the later benchmarks run
// the earlier stages outside the measured part. A failed parse or registration ends the program
// instead of giving a time.
constexpr uint32_t kModels = 20000;

// Makes a bank with 10,000 instruments and 10,000 curves. Their identifiers are in random order.
std::string makeBank()
{
    // The fixed seed gives the same order in each call, so all three benchmarks work on the same
    // bank.
    std::mt19937 random(1);
    std::vector<uint32_t> numbers(kModels / 2);
    std::iota(numbers.begin(), numbers.end(), 1);
    std::shuffle(numbers.begin(), numbers.end(), random);
    BankBytes bank;
    // Each number from 1 to 10,000 goes to one instrument and one curve, so these numbers repeat
    // across the two lists but not within one.
    for (const uint32_t number : numbers)
    {
        bank.lists["WAIS"].push_back(
            list("WAIT", chunk("WAIB", id(number), id(7)),
                 chunk("INST", id(1), 0.0f, 0.0f, 0, 0u, 0.0f, 100.0f, 0.0f, 0.0f, 0u, 0, id(0), 1.0f, 0.0f, INT32_MAX,
                       element(id(8), 0u, -1), 0u, 0u, 0.0f, 0.0f, 0u),
                 kNoProperties));
        bank.lists["CRVS"].push_back(
            chunk("CURV", id(number), id(0), array({bytes(0.0f, 0.0f, 0.5f, 0u), bytes(1.0f, 1.0f, 0.0f, 0u)})));
    }
    return bank.bytes();
}

void readBank(const std::string &bytes, RuntimeBankModel &bank)
{
    MemoryFile file;
    file.init(nullptr, 0, 0);
    file.open(bytes.data(), uint32_t(bytes.size()), 0, nullptr);
    file.goTo(12); // after the header of the file
    BankStream s(file, uint32_t(bytes.size()), 12);
    {
        // Fills in the version of the stream before the models are read. The inner block ends the
        // scope of this chunk before `serialize` goes on to the bank.
        const BankScope format{s, "FMT "};
        s.serialize(s.mVersion);
    }
    bank.serialize(s);
    if (s.mResult != ZIRK_OK)
        std::abort();
}

// Does nothing when models are registered or unloaded, so that only the registry is measured.
struct Owner final : ModelRegistry::Owner
{
    ZIRK_RESULT onRegistered(ModelBase &, RuntimeBankModel &) override { return ZIRK_OK; }
    ZIRK_RESULT onDuplicateModel(ModelBase &, ModelBase &, RuntimeBankModel &) override { return ZIRK_OK; }
    void onModelUnload(ModelBase &) override {}
};

void readModels(benchmark::State &state)
{
    const std::string bytes = makeBank();
    for (auto _ : state)
    {
        RuntimeBankModel bank(1, 0);
        readBank(bytes, bank);
    }
    state.SetBytesProcessed(int64_t(state.iterations() * bytes.size()));
}
BENCHMARK(readModels)->Unit(benchmark::kMillisecond);

void registerModels(benchmark::State &state)
{
    const std::string bytes = makeBank();
    for (auto _ : state)
    {
        state.PauseTiming();
        Owner owner;
        ModelRegistry registry;
        registry.init(&owner);
        RuntimeBankModel bank(1, 0);
        readBank(bytes, bank);
        state.ResumeTiming();
        if (registry.add(bank.mModels, bank) != ZIRK_OK)
            std::abort();
        state.PauseTiming();
        // The bank is declared after the registry and so is destroyed first. Its models must leave
        // the registry before that.
        registry.remove(bank.mModels);
        state.ResumeTiming();
    }
}
BENCHMARK(registerModels)->Unit(benchmark::kMillisecond);

void findModel(benchmark::State &state)
{
    Owner owner;
    ModelRegistry registry;
    registry.init(&owner);
    RuntimeBankModel bank(1, 0);
    readBank(makeBank(), bank);
    if (registry.add(bank.mModels, bank) != ZIRK_OK)
        std::abort();
    uint32_t number = 0;
    // The numbers run through 2, 3, ... 10,000, 1 and then repeat, so each lookup asks for an
    // instrument that is in the bank.
    for (auto _ : state)
        benchmark::DoNotOptimize(registry.find<InstrumentModel>(guid(++number % (kModels / 2) + 1)));
    registry.remove(bank.mModels);
}
BENCHMARK(findModel);
} // namespace
