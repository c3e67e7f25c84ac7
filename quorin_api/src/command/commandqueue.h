// Passes commands from the host's threads to the update pass, in their order, in a ring buffer. When the ring buffer is
// full, the host's thread makes a new one of double size, and writes the next commands into the new one. The update
// pass reads the old ring buffer to its end first. So neither thread ever waits for the other.
#pragma once
#include "runtime/memory.h"
#include "zirk_quorin_common.h"

struct CommandType;

// The head of each command in the queue. The arguments of the command follow the head in memory.
struct QueuedCommand
{
    const CommandType *type; // null for padding: the unused bytes between the last command and the end of the ring
    uint32_t size;           // in bytes, with the arguments
    uint32_t object;         // handle of the object that the command acts on
};

class CommandQueue
{
public:
    static constexpr uint32_t kAlignment = 16; // of each command, in bytes
    // Maximum size of a ring, in bytes. A host that never calls update gets an error when this is reached.
    static constexpr uint32_t kMaxSize = 0x8000000;

    ~CommandQueue();
    ZIRK_RESULT init(uint32_t size); // a power of two, at least 1024

    // --- For the host's threads, which must hold the API lock. After makeRoom, `add` of a command of `size` bytes
    // can't fail. If makeRoom has to make a new ring buffer, it adds 1 to the stall count in `usage`, and the time that
    // the allocation took to the stall time.
    ZIRK_RESULT makeRoom(uint32_t size, ZIRK_QUORIN_BUFFER_INFO *usage);
    void add(const QueuedCommand &command); // copies the command
    void commit();                          // lets the next pass read all commands that were added until now

    // --- For the update pass, which reads the commands that were committed before beginRead. beginRead and endRead
    // need the API lock.
    uint32_t beginRead();  // returns the bytes to read
    QueuedCommand *next(); // returns the next command; null when all are read
    void endRead();        // lets the host's threads reuse the memory of the commands that were read
    uint32_t capacity() const { return mNewest->size; } // in bytes

private:
    struct Ring
    {
        Ring *newer;   // the ring that was made when this one was full, or null
        uint32_t size; // of the data, in bytes
        // Total bytes written and read since the ring was made. They may overflow: only their difference and their
        // lowest bits (offsetOf) are used.
        uint32_t written, read;
        char *data() { return reinterpret_cast<char *>(this + 1); }
        uint32_t offsetOf(uint32_t totalBytes) const { return totalBytes & (size - 1); }
    };
    // Rounds the size of a command up to a multiple of kAlignment.
    static constexpr uint32_t roundUp(uint32_t size) { return (size + kAlignment - 1) & ~(kAlignment - 1); }
    static Ring *makeRing(uint32_t size);
    bool hasRoom(uint32_t size) const;
    ZIRK_RESULT grow(); // makes a new ring of double size, into which the next commands are written

    Ring *mOldest = nullptr; // being read
    Ring *mNewest = nullptr; // being written

    // A position in the queue consists of a ring and a byte count, which has the same meaning as Ring::written. The
    // next pass may read up to the committed position (mCommittedRing, mCommitted). The current pass is at the position
    // (mReadRing, mReadBytes), and reads up to (mReadEndRing, mReadEndBytes).
    Ring *mCommittedRing = nullptr, *mReadEndRing = nullptr;
    uint32_t mCommitted = 0, mReadEndBytes = 0;
    Ring *mReadRing = nullptr;
    uint32_t mReadBytes = 0;
};
