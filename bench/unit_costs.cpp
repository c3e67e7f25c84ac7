// Measures each built-in unit: nanoseconds for each stereo frame, the time of the slowest block, and allocations after
// a warm-up. The input is noise. Parameters have their default values, but a unit that would do nothing with them gets
// others. A send and a return are measured without each other, so they only copy their input.
#include "effect/units.h"
#include "unit_rig.h"
#include "zirk_units.h"

#include <thread>

static int gAllocationCount = 0;

static void *countedAlloc(unsigned int size, ZIRK_MEMORY_TYPE, const char *)
{
    gAllocationCount++;
    return std::malloc(size);
}
static void *countedRealloc(void *block, unsigned int size, ZIRK_MEMORY_TYPE, const char *)
{
    gAllocationCount++;
    return std::realloc(block, size);
}
static void countedFree(void *block, ZIRK_MEMORY_TYPE, const char *)
{
    std::free(block);
}

static void setParameters(UnitRig &rig, ZIRK_DSP_TYPE type)
{
    switch (type)
    {
    case ZIRK_DSP_TYPE_FADER:
        return check(rig->setParameterFloat(ZIRK_DSP_FADER_GAIN, -6));
    case ZIRK_DSP_TYPE_PAN:
        check(rig->setParameterInt(ZIRK_DSP_PAN_PANNING_MODE, 1));
        return check(rig->setParameterFloat(ZIRK_DSP_PAN_STEREO_POSITION, -50));
    case ZIRK_DSP_TYPE_PARAMEQ:
        return check(rig->setParameterFloat(ZIRK_DSP_PARAMEQ_FREQUENCY_GAIN, 6));
    case ZIRK_DSP_TYPE_CHANNELMIX:
        return check(rig->setParameterFloat(ZIRK_DSP_CHANNELMIX_CHANNEL_GAIN, -6));
    case ZIRK_DSP_TYPE_TRANSCEIVER:
        return check(rig->setParameterBool(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, true));
    case ZIRK_DSP_TYPE_CONVOLUTIONREVERB:
    {
        std::vector<int16_t> response(1 + UnitRig::kRate * 2, 100);
        response[0] = 2;
        return check(rig->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, response.data(),
                                           (unsigned int)(response.size() * 2)));
    }
    default:
        return;
    }
}

int main()
{
    // Some units do more work in some blocks. The loudness meter evaluates its history every 75 blocks. Units with
    // spectra compute a new one after 1, 2, 4, 8 or 16 blocks. So the work of every unit repeats itself after 75 * 16
    // blocks.
    constexpr int kPeriodBlocks = 75 * 16, kRounds = 6;
    check(ZIRK_Memory_Initialize(nullptr, 0, countedAlloc, countedRealloc, countedFree, 0xFFFFFFFF));
    UnitRig rig;
    std::printf("%-26s%12s%14s%13s\n", "", "ns a frame", "worst block", "allocations");
    for (const BuiltInUnit *unit : kBuiltInUnits)
    {
        const ZIRK_DSP_TYPE type = ZIRK_DSP_TYPE(unit->mType);
        DSPI *const implementation = rig.replaceUnit(type);
        setParameters(rig, type);
        rig.update();
        for (int i = 0; i < 100; ++i)
            rig.process();
        gAllocationCount = 0;
        // A unit with helper threads needs pauses between the blocks, in which these threads work. The pauses are not
        // measured.
        const bool hasHelperThreads = type == ZIRK_DSP_TYPE_CONVOLUTIONREVERB;
        implementation->mSystem->mMixesInUpdate = !hasHelperThreads;
        const BlockTimes times = measureBlocks(
            hasHelperThreads ? 16 : kPeriodBlocks, hasHelperThreads ? 60 : kRounds, [&] { rig.process(); },
            [&] { std::this_thread::sleep_for(std::chrono::microseconds(hasHelperThreads ? 300 : 0)); });
        std::printf("%-26s%12.1f%11.1f us%13d\n", unit->mDescription->name, times.mean * 1000 / UnitRig::kBlockFrames,
                    times.worst, gAllocationCount);
    }
}
