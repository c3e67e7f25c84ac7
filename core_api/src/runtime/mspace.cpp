// A memory allocator with free lists by size. The space consists of segments, the blocks of memory that it was given.
// Each segment is divided into chunks without gaps. Each chunk begins with one word (8 bytes): its size, and two flags
// that tell whether this chunk and the previous one are in use. A free chunk repeats its size in its last word. If the
// chunk after a free chunk is freed too, free() reads this word to find the start of the free chunk, and joins the two
// chunks. Free chunks are in lists by size, the bins. The free memory at the end of the newest segment, mTop, is in no
// bin: allocate() uses mTop when a quick search finds no free chunk that is large enough.
//
//       used chunk         used chunk         free chunk                      mTop              end of the segment
//     | word, memory ... | word, memory ... | word, next, previous ... size | word ...        | end mark, Segment |
#include "runtime/mspace.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

namespace
{
constexpr size_t kAlign = 16; // the sizes of chunks and the caller's addresses are multiples of this
constexpr size_t kMinChunkSize = 32;
constexpr size_t kWordBytes = 8;
constexpr size_t kSpaceChunkSize = 976;        // size of the first chunk, which contains the Space itself
constexpr size_t kSegmentFooter = 80;          // bytes at the end of each segment for the end mark and the Segment
constexpr size_t kRequestUnit = 4096;          // the space asks for more memory in multiples of this size
constexpr size_t kRequestLimit = size_t(-128); // allocations must be smaller, so that chunk sizes don't overflow

// Flags in the lowest bits of Chunk::sizeAndFlags, which the size doesn't need.
constexpr size_t kPreviousInUse = 1; // the previous chunk in memory is in use
constexpr size_t kInUse = 2;
constexpr size_t kFlagMask = kAlign - 1;

// Each chunk size below 256 has its own bin. For larger sizes, there are four bins between two powers of two.
constexpr size_t kSmallSizeLimit = 256;
constexpr int kSmallBinCount = (kSmallSizeLimit - kMinChunkSize) / kAlign;
constexpr int kBinCount = kSmallBinCount + (32 - 8) * 4;

// Returns the index of the bin for chunks of `size` bytes.
int binOf(size_t size)
{
    if (size < kSmallSizeLimit)
        return int((size - kMinChunkSize) / kAlign);
    const int power = std::bit_width(size) - 1;
    return std::min(kSmallBinCount + (power - 8) * 4 + int(size >> (power - 2) & 3), kBinCount - 1);
}

// The header of a chunk.
struct Chunk
{
    size_t sizeAndFlags; // size of the chunk in bytes, with kInUse and kPreviousInUse in the lowest bits
    Chunk *nextInBin;    // only in free chunks, like `previousInBin`; in used chunks, the caller's memory begins here
    Chunk *previousInBin;

    size_t size() const { return sizeAndFlags & ~kFlagMask; }
    bool inUse() const { return sizeAndFlags & kInUse; }
    bool previousInUse() const { return sizeAndFlags & kPreviousInUse; }
    // The address `offset` bytes after the start of this chunk.
    char *addressAt(size_t offset) { return reinterpret_cast<char *>(this) + offset; }
    Chunk *nextInMemory() { return reinterpret_cast<Chunk *>(addressAt(size())); }
    // The size of the previous chunk in memory. This and previousInMemory() are only valid if that chunk is free.
    size_t &sizeOfPrevious() { return reinterpret_cast<size_t *>(addressAt(0))[-1]; }
    Chunk *previousInMemory() { return reinterpret_cast<Chunk *>(addressAt(0) - sizeOfPrevious()); }
    // The address that the caller of the allocator gets.
    void *memory() { return addressAt(kWordBytes); }
    // The chunk to which the caller's `memory` belongs.
    static Chunk *of(const void *memory)
    {
        return reinterpret_cast<Chunk *>(const_cast<char *>(static_cast<const char *>(memory)) - kWordBytes);
    }
};

// The description of a segment, stored at the segment's end. The word before this description is the end mark. The end
// mark looks like the header of a used chunk, so that the last real chunk is never joined with what follows.
struct Segment
{
    char *start;
    char *end;
    Segment *next;
    bool isFirstBlock; // true for the block in which the space was created: this segment never becomes larger

    // The address of the end mark in a segment that ends at `end`.
    static char *endMarkOf(char *end) { return end - kSegmentFooter + kWordBytes; }
    static Segment *make(char *start, char *end, Segment *next, bool isFirstBlock)
    {
        reinterpret_cast<Chunk *>(endMarkOf(end))->sizeAndFlags = kInUse | kPreviousInUse;
        Segment *segment = reinterpret_cast<Segment *>(endMarkOf(end) + kWordBytes);
        *segment = {start, end, next, isFirstBlock};
        return segment;
    }
    Chunk *firstChunk() { return reinterpret_cast<Chunk *>(start + kWordBytes); }
    Chunk *endMark() { return reinterpret_cast<Chunk *>(endMarkOf(end)); }
};
static_assert(kWordBytes * 2 + sizeof(Segment) <= kSegmentFooter);

// Returns the size of the smallest chunk that has `bytes` bytes for the caller.
size_t chunkSizeFor(size_t bytes)
{
    return bytes < kMinChunkSize - kWordBytes ? kMinChunkSize : (bytes + kWordBytes + kAlign - 1) & ~(kAlign - 1);
}

template <class T> T *alignUp(T *address)
{
    return reinterpret_cast<T *>((uintptr_t(address) + kAlign - 1) & ~(kAlign - 1));
}

class Space
{
public:
    static Space *create(char *base, size_t capacity, MoreCore moreCore, void *argument)
    {
        char *const start = alignUp(base);
        char *const end = base + (capacity - (uintptr_t(base) + capacity) % kAlign);
        if (capacity <= kSpaceChunkSize + kSegmentFooter || size_t(end - start) <= kSpaceChunkSize + kSegmentFooter)
            return nullptr;
        Chunk *spaceChunk = reinterpret_cast<Chunk *>(start + kWordBytes);
        Space *space = static_cast<Space *>(spaceChunk->memory());
        std::memset(static_cast<void *>(space), 0, sizeof(Space));
        spaceChunk->sizeAndFlags = kSpaceChunkSize | kInUse | kPreviousInUse;
        space->mLowest = base;
        space->mGrowthUnit = capacity;
        space->mMoreCore = moreCore;
        space->mMoreCoreArgument = argument;
        space->mSegments = Segment::make(start, end, nullptr, true);
        space->setTop(spaceChunk->nextInMemory(), end);
        return space;
    }

    // Searches for free memory in this order: the first chunks in the bin for this size, all bins for larger sizes,
    // mTop, and the other chunks in the bin for this size.
    void *allocate(size_t bytes)
    {
        if (bytes >= kRequestLimit)
            return nullptr;
        const size_t size = chunkSizeFor(bytes);
        if (Chunk *chunk = findFree(size, kMaxQuickTries))
            return allocateFromChunk(chunk, size);
        if (mTop->size() > size)
            return allocateFromTop(size);
        if (Chunk *chunk = findFree(size, SIZE_MAX))
            return allocateFromChunk(chunk, size);
        return grow(size);
    }

    // Whether `memory` looks like the address of a used chunk.
    bool isAllocated(void *memory)
    {
        if (static_cast<char *>(memory) < mLowest || uintptr_t(memory) % kAlign)
            return false;
        Chunk *chunk = Chunk::of(memory);
        return chunk->inUse() && chunk->size() >= kMinChunkSize && chunk->nextInMemory()->previousInUse();
    }

    // Frees a chunk, and joins it with the free chunks directly before and after it.
    void free(Chunk *chunk)
    {
        size_t size = chunk->size();
        chunk->sizeAndFlags &= ~kInUse; // so that isAllocated() detects a second free
        if (!chunk->previousInUse())
        {
            chunk = chunk->previousInMemory();
            size += chunk->size();
            removeFromBin(chunk);
        }
        Chunk *const nextChunk = reinterpret_cast<Chunk *>(chunk->addressAt(size));
        if (nextChunk == mTop)
        {
            chunk->sizeAndFlags = (size + mTop->size()) | kPreviousInUse;
            mTop = chunk;
            return;
        }
        if (!nextChunk->inUse())
        {
            size += nextChunk->size();
            removeFromBin(nextChunk);
        }
        addToBin(chunk, size);
    }

    // See mspace_realloc().
    void *reallocate(Chunk *chunk, size_t bytes)
    {
        if (bytes >= kRequestLimit)
            return nullptr;
        const size_t oldSize = chunk->size();
        const size_t size = chunkSizeFor(bytes);
        if (oldSize >= size)
        {
            split(chunk, size);
            return chunk->memory();
        }
        if (chunk->nextInMemory() == mTop && oldSize + mTop->size() > size)
        {
            chunk->sizeAndFlags += mTop->size();
            mTop = reinterpret_cast<Chunk *>(chunk->addressAt(size));
            mTop->sizeAndFlags = (chunk->size() - size) | kPreviousInUse;
            chunk->sizeAndFlags = size | (chunk->sizeAndFlags & kFlagMask);
            return chunk->memory();
        }
        void *const newMemory = allocate(bytes);
        if (!newMemory)
            return nullptr;
        std::memcpy(newMemory, chunk->memory(), std::min(oldSize - kWordBytes, bytes));
        free(chunk);
        return newMemory;
    }

    // See mspace_check().
    bool check()
    {
        size_t freeChunkCount = 0;
        bool hasTop = false;
        for (Segment *segment = mSegments; segment; segment = segment->next)
        {
            bool previousInUse = true;
            Chunk *chunk = segment->firstChunk();
            for (; chunk < segment->endMark() && chunk != mTop; chunk = chunk->nextInMemory())
            {
                const bool inUse = chunk->inUse();
                if (chunk->previousInUse() != previousInUse || (!previousInUse && !inUse))
                    return false;
                if (!inUse &&
                    (chunk->size() < kMinChunkSize || chunk->nextInMemory()->sizeOfPrevious() != chunk->size()))
                    return false;
                previousInUse = inUse;
                freeChunkCount += !inUse;
            }
            if (chunk == mTop)
            {
                if (hasTop || !previousInUse || !chunk->previousInUse())
                    return false;
                hasTop = true;
                chunk = chunk->nextInMemory();
            }
            else if (chunk->previousInUse() != previousInUse)
                return false;
            if (chunk != segment->endMark())
                return false;
        }
        return hasTop && areBinsValid(freeChunkCount);
    }

private:
    static constexpr size_t kMaxQuickTries = 16; // how many chunks of a bin allocate() examines before it uses mTop

    // Makes the memory at `chunk` a free chunk of `size` bytes.
    void addToBin(Chunk *chunk, size_t size)
    {
        chunk->sizeAndFlags = size | kPreviousInUse;
        Chunk *const nextChunk = chunk->nextInMemory();
        nextChunk->sizeAndFlags &= ~kPreviousInUse;
        nextChunk->sizeOfPrevious() = size;

        const int bin = binOf(size);
        chunk->previousInBin = nullptr;
        chunk->nextInBin = mBins[bin];
        if (chunk->nextInBin)
            chunk->nextInBin->previousInBin = chunk;
        mBins[bin] = chunk;
        mNonEmptyBins[bin / 64] |= uint64_t(1) << bin % 64;
    }

    void removeFromBin(Chunk *chunk)
    {
        const int bin = binOf(chunk->size());
        (chunk->previousInBin ? chunk->previousInBin->nextInBin : mBins[bin]) = chunk->nextInBin;
        if (chunk->nextInBin)
            chunk->nextInBin->previousInBin = chunk->previousInBin;
        if (!mBins[bin])
            mNonEmptyBins[bin / 64] &= ~(uint64_t(1) << bin % 64);
    }

    // Finds a free chunk of at least `size` bytes: the smallest suitable one of the first `maxTries` chunks in the bin
    // for this size, or else the first chunk of the next bin that isn't empty.
    Chunk *findFree(size_t size, size_t maxTries)
    {
        const int bin = binOf(size);
        Chunk *best = nullptr;
        for (Chunk *chunk = mBins[bin]; chunk && maxTries; chunk = chunk->nextInBin, --maxTries)
        {
            if (chunk->size() >= size && (!best || chunk->size() < best->size()))
                best = chunk;
            if (best && best->size() == size)
                break;
        }
        if (best || bin + 1 == kBinCount)
            return best;
        int wordIndex = (bin + 1) / 64;
        uint64_t nonEmptyBits = mNonEmptyBins[wordIndex] & ~uint64_t(0) << (bin + 1) % 64;
        while (!nonEmptyBits)
        {
            if (++wordIndex == std::ssize(mNonEmptyBins))
                return nullptr;
            nonEmptyBits = mNonEmptyBins[wordIndex];
        }
        return mBins[wordIndex * 64 + std::countr_zero(nonEmptyBits)];
    }

    void *allocateFromChunk(Chunk *chunk, size_t size)
    {
        removeFromBin(chunk);
        chunk->sizeAndFlags |= kInUse;
        chunk->nextInMemory()->sizeAndFlags |= kPreviousInUse;
        split(chunk, size);
        return chunk->memory();
    }

    // Shortens a chunk to `size` bytes, and frees the remainder. Does nothing if the remainder is too small for a
    // chunk.
    void split(Chunk *chunk, size_t size)
    {
        const size_t remainder = chunk->size() - size;
        if (remainder < kMinChunkSize)
            return;
        chunk->sizeAndFlags -= remainder;
        chunk->nextInMemory()->sizeAndFlags = remainder | kInUse | kPreviousInUse;
        free(chunk->nextInMemory());
    }

    // Makes the memory from `chunk` to the end mark of its segment the new mTop.
    void setTop(Chunk *chunk, char *segmentEnd)
    {
        mTop = chunk;
        mTop->sizeAndFlags = size_t(Segment::endMarkOf(segmentEnd) - chunk->addressAt(0)) | kPreviousInUse;
    }

    void *allocateFromTop(size_t size)
    {
        Chunk *const chunk = mTop;
        const size_t remainder = chunk->size() - size;
        chunk->sizeAndFlags = size | kInUse | kPreviousInUse;
        mTop = chunk->nextInMemory();
        mTop->sizeAndFlags = remainder | kPreviousInUse;
        return chunk->memory();
    }

    // Gets a new block of memory, and allocates a chunk in it. If the block borders on a segment, the segment is
    // extended. Otherwise the block becomes a new segment, and the old mTop a normal free chunk.
    void *grow(size_t size)
    {
        if (!mMoreCore)
            return nullptr;
        const size_t usableBytes = size + mGrowthUnit - size % mGrowthUnit;
        const size_t requestedBytes = (usableBytes + kSegmentFooter + 1 + kRequestUnit) & ~(kRequestUnit - 1);
        if (usableBytes < size || requestedBytes < usableBytes || requestedBytes > size_t(INTPTR_MAX))
            return nullptr;
        char *const start = static_cast<char *>(mMoreCore(intptr_t(requestedBytes), mMoreCoreArgument));
        char *const end = static_cast<char *>(start == kNoMoreCore ? kNoMoreCore : mMoreCore(0, mMoreCoreArgument));
        if (start == kNoMoreCore || end == kNoMoreCore || start >= end ||
            size_t(end - start) <= usableBytes + kSegmentFooter)
            return nullptr;
        mLowest = std::min(mLowest, start);

        for (Segment **link = &mSegments; *link; link = &(*link)->next)
        {
            const Segment oldSegment = **link;
            if (oldSegment.isFirstBlock)
                continue;
            if (oldSegment.end == start && (*link)->endMark() == mTop->nextInMemory())
            {
                *link = Segment::make(oldSegment.start, end, oldSegment.next, false);
                setTop(mTop, end);
                return mTop->size() > size ? allocateFromTop(size) : nullptr;
            }
            if (oldSegment.start == end)
            {
                (*link)->start = start;
                Chunk *const chunk = reinterpret_cast<Chunk *>(start + kWordBytes);
                chunk->sizeAndFlags = size_t(end - start) | kInUse | kPreviousInUse;
                split(chunk, size);
                return chunk->memory();
            }
        }
        if (mTop->size() >= kMinChunkSize)
            addToBin(mTop, mTop->size());
        else
            mTop->sizeAndFlags |= kInUse; // too small for a free chunk: not used again
        mSegments = Segment::make(start, end, mSegments, false);
        setTop(mSegments->firstChunk(), end);
        return mTop->size() > size ? allocateFromTop(size) : nullptr;
    }

    // Whether the bins contain exactly `expectedFreeChunks` chunks, each in the right bin.
    bool areBinsValid(size_t expectedFreeChunks)
    {
        for (int bin = 0; bin < kBinCount; ++bin)
        {
            if (bool(mBins[bin]) != bool(mNonEmptyBins[bin / 64] >> bin % 64 & 1))
                return false;
            for (Chunk *chunk = mBins[bin]; chunk; chunk = chunk->nextInBin, --expectedFreeChunks)
                if (chunk->inUse() || binOf(chunk->size()) != bin || !expectedFreeChunks)
                    return false;
        }
        return expectedFreeChunks == 0;
    }

    char *mLowest;      // lowest address of all segments
    Chunk *mTop;        // the free memory at the end of the newest segment
    Segment *mSegments; // newest first
    size_t mGrowthUnit; // a new block has room for a multiple of this size, in bytes
    MoreCore mMoreCore;
    void *mMoreCoreArgument;
    uint64_t mNonEmptyBins[(kBinCount + 63) / 64]; // one bit for each bin: set if the bin has chunks
    Chunk *mBins[kBinCount];
};
static_assert(sizeof(Space) + kWordBytes <= kSpaceChunkSize);
} // namespace

mspace create_mspace_with_base(void *base, size_t capacity, MoreCore moreCore, void *argument)
{
    return Space::create(static_cast<char *>(base), capacity, moreCore, argument);
}

void *mspace_malloc(mspace space, size_t bytes)
{
    return static_cast<Space *>(space)->allocate(bytes);
}

void mspace_free(mspace space, void *memory)
{
    if (memory && static_cast<Space *>(space)->isAllocated(memory))
        static_cast<Space *>(space)->free(Chunk::of(memory));
}

void *mspace_realloc(mspace space, void *memory, size_t bytes)
{
    if (!memory)
        return mspace_malloc(space, bytes);
    if (!static_cast<Space *>(space)->isAllocated(memory))
        return nullptr;
    return static_cast<Space *>(space)->reallocate(Chunk::of(memory), bytes);
}

size_t mspace_chunksize(const void *memory)
{
    return Chunk::of(memory)->size();
}

bool mspace_check(mspace space)
{
    return static_cast<Space *>(space)->check();
}
