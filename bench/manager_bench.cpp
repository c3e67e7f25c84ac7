// Measures how long the game waits while the runtime loads or unloads a bank with 20,000 models: this is the time of
// the longest update. Another thread reads the file, and the updates do the rest of the work. Each update should take
// less than 5 ms, so that it fits between two blocks of sound.
#include "host/event_host.h"

#include <benchmark/benchmark.h>
#include <chrono>

namespace
{
constexpr uint32_t kEvents = 3334; // each event has 5 other models: 20,004 models in total

// Makes the bank with this number. All banks that this function makes share their first `sharedEventCount` events. The
// other events are only in this bank.
std::string makeBank(uint32_t number, uint32_t sharedEventCount)
{
    EventBank bank;
    bank.bankID = number;
    const uint32_t tone = bank.waveform(constant(0.5f, 480));
    for (uint32_t i = 0; i < kEvents; ++i)
    {
        if (i == sharedEventCount)
            bank.section("only in " + std::to_string(number));
        // An event, its timeline and its master track have consecutive numbers, so two events are 4 numbers apart.
        EventItem event{.number = 1'000'000 + 4 * i + (i < sharedEventCount ? 0 : number * 100'000)};
        event.triggered = {{bank.instrument(tone, event)}};
        event.parameters = {bank.parameter({.name = "Power"})};
        bank.add(event);
    }
    return bank.bytes();
}

// Two times in milliseconds: the longest update while the runtime loads a bank, and the longest update while it unloads
// the bank. The benchmark repeats both and keeps the smallest values, because other work of the machine can only make
// an update longer.
struct LongestUpdates
{
    double loading = 1e9, unloading = 1e9;
};

// Updates until the bank is loaded or unloaded, and returns the time of the longest update in milliseconds.
double measureLongestUpdate(ZIRK_QUORIN_SYSTEM *system, ZIRK_QUORIN_BANK *bank, bool isLoading)
{
    using Clock = std::chrono::steady_clock; // real time, because waiting for other threads counts, too
    std::chrono::duration<double, std::milli> longest = {};
    ZIRK_QUORIN_LOADING_STATE state = ZIRK_QUORIN_LOADING_STATE_LOADING;
    while (isLoading ? state == ZIRK_QUORIN_LOADING_STATE_LOADING : ZIRK_Quorin_Bank_IsValid(bank))
    {
        const Clock::time_point start = Clock::now();
        ZIRK_Quorin_System_Update(system);
        longest = std::max<decltype(longest)>(longest, Clock::now() - start);
        ZIRK_Quorin_Bank_GetLoadingState(bank, &state);
    }
    return longest.count();
}

// The argument `shared` is the number of events that are also in a second bank, which stays loaded.
void longestUpdateWithBankOf20000Models(benchmark::State &state)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    ZIRK_QUORIN_SYSTEM *system = createRuntime(ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE);
    const std::string bankFile = makeBank(1, uint32_t(state.range(0)));
    ZIRK_QUORIN_BANK *bank = nullptr;
    if (state.range(0))
        loadBank(system, makeBank(2, uint32_t(state.range(0))), &bank);
    LongestUpdates smallest;
    for (auto _ : state)
    {
        loadBank(system, bankFile, &bank, ZIRK_QUORIN_LOAD_BANK_NONBLOCKING);
        smallest.loading = std::min(smallest.loading, measureLongestUpdate(system, bank, true));
        int events = 0;
        if (ZIRK_Quorin_Bank_GetEventCount(bank, &events) != ZIRK_OK || events != int(kEvents))
            state.SkipWithError("the bank was not loaded");
        ZIRK_Quorin_Bank_Unload(bank);
        smallest.unloading = std::min(smallest.unloading, measureLongestUpdate(system, bank, false));
    }
    ZIRK_Quorin_System_Release(system);
    state.counters["load"] = smallest.loading;
    state.counters["unload"] = smallest.unloading;
}
BENCHMARK(longestUpdateWithBankOf20000Models)
    ->ArgName("shared")
    ->Arg(0)
    ->Arg(kEvents / 2)
    ->Arg(kEvents)
    ->Unit(benchmark::kMillisecond);
} // namespace
