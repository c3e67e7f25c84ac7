// Frees large blocks at the end of a scope, after a lock was released. Freeing a large block takes long, because its
// memory pages return to the operating system. No other thread should have to wait for the lock meanwhile.
//
//     LateFree memory;
//     const CritScope lock(mCrit);
//     memory.add(std::move(mSamples), bytes);
#pragma once
#include "runtime/memory.h"

class LateFree
{
public:
    LateFree() = default;
    ~LateFree()
    {
        while (mFirstBlock)
            AlignedArray<uint8_t>(std::exchange(mFirstBlock, *nextBlockOf(mFirstBlock)));
    }
    LateFree(const LateFree &) = delete;
    LateFree &operator=(const LateFree &) = delete;

    // Takes ownership of the block. Small blocks are freed immediately.
    void add(AlignedArray<uint8_t> block, uint64_t bytes)
    {
        constexpr uint64_t kLargeBytes = 0x10000;
        if (!block || bytes < kLargeBytes)
            return;
        *nextBlockOf(block.get()) = mFirstBlock;
        mFirstBlock = block.release();
    }

private:
    // The blocks that will be freed form a list: the first bytes of each block contain the address of the next one.
    static uint8_t **nextBlockOf(uint8_t *block) { return reinterpret_cast<uint8_t **>(block); }

    uint8_t *mFirstBlock = nullptr;
};
