// The effects that an IT module brings along. Each stands in a numbered slot; channels and instruments play into it,
// and its output goes to the mix or to another slot. Master effects work on the whole mix, one after another.
#pragma once
#include "dsp/dspi.h"
#include "runtime/memory.h"

#include <span>

class ITEffectSlots
{
public:
    static constexpr int kCount = 50;

    ~ITEffectSlots();

    // Makes the effect that a plug-in chunk describes. What isn't known leaves the slot empty.
    ZIRK_RESULT create(SystemCore *system, int slot, std::span<const uint8_t> chunk);
    // Once all are there: finds the ways between them, for blocks of up to `frames`.
    ZIRK_RESULT connect(uint32_t frames);

    // Where voices that play into this slot add their sound, cleared between blocks; null when they can't.
    float *input(int slot)
    {
        return slot >= 0 && slot < kCount && !mSlots[slot].isMaster ? mSlots[slot].input.get() : nullptr;
    }
    // Runs the effects and adds them to the stereo mix.
    void run(float *mix, uint32_t frames);
    // Forgets all sound.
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
    int8_t mOrder[kCount] = {}; // of those in use, each behind what feeds it, and the master effects at the end
    int mNumUsed = 0;
    OwnedArray<float> mOutput;
};
