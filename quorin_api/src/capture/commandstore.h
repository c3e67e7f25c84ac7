// Stores the commands of a capture one after the other, without their unused bytes. Their addresses never change.
#pragma once
#include "command/commandqueue.h"
#include "container/array.h"

#include <cstring>

class CommandStore
{
public:
    // Returns the copy of the command, or null if there is not enough memory.
    QueuedCommand *add(const QueuedCommand &command)
    {
        const uint32_t size = (command.size + 7) & ~7u;
        if (mUsed + size > kBlockSize)
        {
            OwnedArray<char> block = makeArray<char>(kBlockSize);
            if (!block || mBlocks.pushBack() != ZIRK_OK)
                return nullptr;
            mBlocks.last() = std::move(block);
            mUsed = 0;
        }
        void *copy = mBlocks.last().get() + std::exchange(mUsed, mUsed + size);
        return static_cast<QueuedCommand *>(std::memcpy(copy, &command, command.size));
    }

private:
    static constexpr uint32_t kBlockSize = 0x10000;
    DynamicArray<OwnedArray<char>> mBlocks;
    uint32_t mUsed = kBlockSize; // bytes in the last block
};
