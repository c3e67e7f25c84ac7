#include "music/it_effect_slots.h"

#include "codec/bytes.h"
#include "runtime/debug.h"
#include "zirk_units.h"

#include <algorithm>

// Offsets in the chunk of an effect, in bytes. The data at kData are the parameters as floats.
constexpr size_t kInputRouting = 8; // bit 0: master effect, bit 1: bypass
constexpr size_t kOutputRouting = 12;
constexpr size_t kLibraryName = 64;
constexpr size_t kDataSize = 128;
constexpr size_t kData = 132;

// A plug-in, identified by its name and its number of parameters, and the effect of the engine that replaces it. `set`
// converts the plug-in's parameters and passes them to the unit.
struct KnownEffect
{
    const char *name;
    size_t parameterCount;
    ZIRK_DSP_TYPE type;
    void (*set)(DSPI &unit, const float *parameters);
};

static constexpr KnownEffect kKnownEffects[] = {
    {"Echo", 6, ZIRK_DSP_TYPE_ITECHO,
     [](DSPI &unit, const float *p)
     {
         unit.setParameterFloat(ZIRK_DSP_ITECHO_WET_DRY_MIX, p[1] * 100);
         unit.setParameterFloat(ZIRK_DSP_ITECHO_FEEDBACK, p[2] * 100);
         unit.setParameterFloat(ZIRK_DSP_ITECHO_LEFT_DELAY, p[3] * 2000);
         unit.setParameterFloat(ZIRK_DSP_ITECHO_RIGHT_DELAY, p[4] * 2000);
         unit.setParameterFloat(ZIRK_DSP_ITECHO_PAN_DELAY, p[5]);
     }},
    {"Flanger", 8, ZIRK_DSP_TYPE_FLANGE,
     [](DSPI &unit, const float *p)
     {
         unit.setParameterFloat(ZIRK_DSP_FLANGE_MIX, p[1] * 100);
         unit.setParameterFloat(ZIRK_DSP_FLANGE_DEPTH, p[7] * p[4] * 0.5f);
         unit.setParameterFloat(ZIRK_DSP_FLANGE_RATE, p[3] * 10);
     }},
    {"Chorus", 8, ZIRK_DSP_TYPE_CHORUS,
     [](DSPI &unit, const float *p)
     {
         unit.setParameterFloat(ZIRK_DSP_CHORUS_MIX, std::min(p[1] * 200, 100.0f));
         unit.setParameterFloat(ZIRK_DSP_CHORUS_DEPTH, p[2] * 100);
         unit.setParameterFloat(ZIRK_DSP_CHORUS_RATE, p[3] * 10);
     }},
};

ITEffectSlots::~ITEffectSlots()
{
    for (Slot &slot : mSlots)
        if (slot.unit)
            slot.unit->releaseInternal();
}

ZIRK_RESULT ITEffectSlots::create(SystemCore *system, int slotNumber, std::span<const uint8_t> chunk)
{
    if (!system || chunk.size() < kData || mSlots[slotNumber].unit)
        return ZIRK_OK;
    const size_t dataSize = load<uint32_t>(&chunk[kDataSize]);
    const auto *knownEffect = std::find_if(std::begin(kKnownEffects), std::end(kKnownEffects),
                                           [&](const KnownEffect &effect) {
                                               return hasId(&chunk[kLibraryName], effect.name) &&
                                                      dataSize == effect.parameterCount * sizeof(float);
                                           });
    if (knownEffect == std::end(kKnownEffects) || chunk.size() - kData < dataSize)
        return ZIRK_OK;

    float parameters[8];
    std::memcpy(parameters, &chunk[kData], dataSize);
    Slot &slot = mSlots[slotNumber];
    ZIRK_TRY(system->createDSPByType(knownEffect->type, &slot.unit));
    slot.unit->mJob.set(DSP_OUTSIDE_GRAPH);
    knownEffect->set(*slot.unit, parameters);
    const uint32_t routing = load<uint32_t>(&chunk[kInputRouting]);
    slot.isMaster = routing & 1;
    slot.isBypassed = routing & 2;
    const int output = load<uint32_t>(&chunk[kOutputRouting]) & 127;
    slot.output = output && output != slotNumber && output < kCount ? output : -1;
    return ZIRK_OK;
}

// Returns the number of slots between `slot` and the mix, including `slot`. If the result is greater than kCount, the
// slots form a loop.
int ITEffectSlots::countSlotsToMix(int slot) const
{
    int steps = 0;
    while (steps <= kCount && slot >= 0 && !mSlots[slot].isMaster)
    {
        slot = mSlots[slot].output;
        steps++;
    }
    return steps;
}

// Allocates the input buffer of each used slot, removes connections that form a loop or lead to an unused slot, and
// sorts the slots: each effect must run after the effects that send to it.
ZIRK_RESULT ITEffectSlots::connect(uint32_t frames)
{
    for (int i = 0; i < kCount; ++i)
    {
        Slot &slot = mSlots[i];
        if (!slot.unit)
            continue;
        mOrder[mNumUsed++] = int8_t(i);
        slot.input = makeArray<float>(2 * frames);
        ZIRK_REQUIRE(slot.input, ZIRK_ERR_NO_MEMORY);
        if (slot.output >= 0 && (!mSlots[slot.output].unit || countSlotsToMix(i) > kCount))
            slot.output = -1;
    }
    if (!mNumUsed)
        return ZIRK_OK;
    std::stable_sort(mOrder, mOrder + mNumUsed, [&](int a, int b) { return countSlotsToMix(a) > countSlotsToMix(b); });
    mOutput = makeArray<float>(2 * frames);
    ZIRK_REQUIRE(mOutput, ZIRK_ERR_NO_MEMORY);
    return ZIRK_OK;
}

void ITEffectSlots::process(Slot &slot, float *samples, uint32_t frames)
{
    if (slot.isBypassed)
        return;
    const uint32_t maxBlockFrames = slot.unit->mSystem->mDSPBlockSize;
    for (uint32_t framesDone = 0, blockFrames; framesDone < frames; framesDone += blockFrames)
    {
        blockFrames = std::min(frames - framesDone, maxBlockFrames);
        int inChannels = 2, outChannels = 2;
        unsigned int mask = 0;
        float *blockStart = samples + 2 * framesDone, *blockOutput = mOutput.get();
        ZIRK_DSP_BUFFER_ARRAY in = {1, &inChannels, &mask, &blockStart, ZIRK_SPEAKERMODE_STEREO};
        ZIRK_DSP_BUFFER_ARRAY out = {1, &outChannels, &mask, &blockOutput, ZIRK_SPEAKERMODE_STEREO};
        ZIRK_DSP_STATE *const state = &slot.unit->mState;
        if (slot.unit->mProcess(state, blockFrames, &in, &out, false, ZIRK_DSP_PROCESS_QUERY) == ZIRK_OK &&
            slot.unit->mProcess(state, blockFrames, &in, &out, false, ZIRK_DSP_PROCESS_PERFORM) == ZIRK_OK)
            std::copy_n(blockOutput, 2 * blockFrames, blockStart);
    }
}

void ITEffectSlots::run(float *mix, uint32_t frames)
{
    for (int i = 0; i < mNumUsed; ++i)
    {
        Slot &slot = mSlots[mOrder[i]];
        float *const input = slot.input.get();
        float *const output = !slot.isMaster && slot.output >= 0 ? mSlots[slot.output].input.get() : mix;
        if (slot.isMaster) // other slots may send to a master effect: their sound belongs to the mix
            std::transform(input, input + 2 * frames, mix, mix, std::plus<float>());
        process(slot, slot.isMaster ? mix : input, frames);
        if (!slot.isMaster)
            std::transform(input, input + 2 * frames, output, output, std::plus<float>());
        std::fill_n(input, 2 * frames, 0.0f);
    }
}

void ITEffectSlots::reset()
{
    for (int i = 0; i < mNumUsed; ++i)
        mSlots[mOrder[i]].unit->resetInternal();
}
