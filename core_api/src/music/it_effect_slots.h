// The plug-in effects of an IT module. Each has a numbered slot. Channels and instruments play into a slot, and its
// output goes to the mix or to another slot. Master effects process the whole mix, one after another.
#pragma once
#include "dsp/dspi.h"
#include "runtime/memory.h"

#include <span>

class ITEffectSlots
{
public:
    static constexpr int kCount = 50;

    ~ITEffectSlots();

    // Creates the effect that a plug-in chunk describes. An unknown effect leaves its slot empty.
    ZIRK_RESULT create(SystemCore *system, int slot, std::span<const uint8_t> chunk);
    // Connects the slots and allocates their buffers, for blocks of up to `frames`. Called once, after all effects were
    // created.
    ZIRK_RESULT connect(uint32_t frames);

    // The stereo buffer to which voices add what they send to this slot; run() clears it. Null if the slot is empty or
    // has a master effect.
    float *input(int slot)
    {
        return slot >= 0 && slot < kCount && !mSlots[slot].isMaster ? mSlots[slot].input.get() : nullptr;
    }
    // Runs the effects and adds them to the stereo mix.
    void run(float *mix, uint32_t frames);
    // Clears the state of all effects, so that no echo is left.
    void reset();

private:
    struct Slot
    {
        DSPI *unit = nullptr;
        bool isMaster = false;
        bool isBypassed = false;
        int output = -1; // another slot; -1: the mix
        OwnedArray<float> input;
    };

    void process(Slot &slot, float *samples, uint32_t frames);
    int stepsToMix(int slot) const;

    Slot mSlots[kCount];
    int8_t mOrder[kCount] = {}; // used slots in processing order: each after its inputs, master effects last
    int mNumUsed = 0;
    OwnedArray<float> mOutput;
};
