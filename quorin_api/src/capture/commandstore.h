// Stores the commands of a capture one after the other. The last field of a command can be a text or a list that is
// shorter than its array; the unused end of the array isn't stored. A stored command never changes its address.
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
        if (mUsedBytes + size > kBlockSize)
        {
            OwnedArray<char> block = makeArray<char>(kBlockSize);
            if (!block || mBlocks.pushBack() != ZIRK_OK)
                return nullptr;
            mBlocks.last() = std::move(block);
            mUsedBytes = 0;
        }
        void *copy = mBlocks.last().get() + std::exchange(mUsedBytes, mUsedBytes + size);
        return static_cast<QueuedCommand *>(std::memcpy(copy, &command, command.size));
    }

private:
    static constexpr uint32_t kBlockSize = 0x10000; // in bytes
    DynamicArray<OwnedArray<char>> mBlocks;
    // How many bytes of the last block contain commands. Before the first block exists, this is kBlockSize, so that the
    // first command allocates a block.
    uint32_t mUsedBytes = kBlockSize;
};
