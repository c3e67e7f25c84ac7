// The plug-in effects of an IT module. Each effect is in a numbered slot. Channels and instruments can send their sound
// to a slot. The output of the effect goes to the mix or to another slot. Master effects process the whole mix, one
// after the other.
#pragma once
#include "dsp/dspi.h"
#include "runtime/memory.h"

#include <span>

class ITEffectSlots
{
public:
    static constexpr int kCount = 50;

    ~ITEffectSlots();

    // Creates the effect that is described in a chunk of the file. If the effect is unknown, the slot stays empty.
    ZIRK_RESULT create(SystemCore *system, int slotNumber, std::span<const uint8_t> chunk);
    // Connects the slots and allocates their buffers. `frames` is the largest block. Must be called once, after all
    // effects were created.
    ZIRK_RESULT connect(uint32_t frames);

    // The stereo input buffer of a slot, to which voices add their sound. run() clears it. Null if the slot is empty or
    // has a master effect.
    float *inputBuffer(int slot)
    {
        return slot >= 0 && slot < kCount && !mSlots[slot].isMaster ? mSlots[slot].input.get() : nullptr;
    }
    // Runs all effects, and adds their output to the stereo buffer `mix`.
    void run(float *mix, uint32_t frames);
    // Clears the state of all effects, such as the echoes of earlier notes.
    void reset();

private:
    struct Slot
    {
        DSPI *unit = nullptr;
        bool isMaster = false;
        bool isBypassed = false; // the sound passes the slot unchanged
        int output = -1;         // number of another slot; -1: the mix
        OwnedArray<float> input;
    };

    // Runs the effect of a slot on the stereo buffer `samples`, in place.
    void process(Slot &slot, float *samples, uint32_t frames);
    int countSlotsToMix(int slot) const;

    Slot mSlots[kCount];
    // The used slots in processing order: each after the slots that send to it, master effects last.
    int8_t mOrder[kCount] = {};
    int mNumUsed = 0;
    OwnedArray<float> mOutput; // buffer for the output of the effect that is running
};
