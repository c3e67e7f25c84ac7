// A stream that reads has a file, and mBlock contains the part of this file that is read now. A stream that writes has
// no file. It writes to mBuffer, memory of the caller, and only counts the bytes that don't fit.
#include "model/bankstream.h"

BankStream::BankStream(File &file, uint32_t size, uint32_t position, uint64_t end)
    : mPosition(position),
      mEnd(std::min<uint64_t>(size, end)),
      mFile(&file),
      mFileSize(size),
      mFilePosition(position),
      mBlock(makeArray<uint8_t>(kBlockSize))
{
    require(mBlock != nullptr, ZIRK_ERR_NO_MEMORY);
}

void BankStream::fail(ZIRK_RESULT result)
{
    mResult = mResult == ZIRK_OK ? result : mResult;
    mEnd = mPosition; // so all further reads fail, too
}

void BankStream::serializeBytesSlowPath(void *data, uint32_t size)
{
    if (!size)
        return;
    if (!isReading())
    {
        if (mPosition + size <= mBuffer.size())
            std::memcpy(mBuffer.data() + mPosition, data, size);
        mPosition += size;
        return;
    }
    require(size <= bytesLeft(), ZIRK_ERR_CHUNK_END);
    if (mResult == ZIRK_OK)
        require(readFile(data, size) == ZIRK_OK);
    if (mResult == ZIRK_OK)
        mPosition += size;
    else
        std::memset(data, 0, size);
}

// Reads through mBlock. The position only moves forward, so this also works for files that can't seek.
ZIRK_RESULT BankStream::readFile(void *data, uint32_t size)
{
    uint8_t *out = static_cast<uint8_t *>(data);
    for (uint64_t position = mPosition; size;)
    {
        if (position < mBlockStart || position >= mBlockEnd)
        {
            if (position != mFilePosition)
                ZIRK_TRY(mFile->goTo(position));
            const uint32_t blockSize = uint32_t(std::min<uint64_t>(kBlockSize, mFileSize - position));
            mBlockStart = mBlockEnd = position;
            ZIRK_TRY(mFile->read(mBlock.get(), 1, blockSize, nullptr));
            mBlockEnd = mFilePosition = position + blockSize;
        }
        const uint32_t bytesFromBlock = uint32_t(std::min<uint64_t>(size, mBlockEnd - position));
        std::memcpy(out, mBlock.get() + (position - mBlockStart), bytesFromBlock);
        out += bytesFromBlock;
        position += bytesFromBlock;
        size -= bytesFromBlock;
    }
    return ZIRK_OK;
}

void BankStream::serializeValue(String &text)
{
    uint32_t length = uint32_t(text.length());
    serializeCompact(length);
    if (isReading())
    {
        require(mayHaveBytesLeft(length), ZIRK_ERR_CHUNK_END);
        require(text.resize(mResult == ZIRK_OK ? int(length) : 0) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
    }
    serializeBytes(text.data(), uint32_t(text.length()));
}

void BankStream::skipObsoleteArray()
{
    // Twice the number of elements. Plus 1 if all elements have the same size: the file then stores this size only
    // once, in front of the first element.
    uint32_t codedCount = 0;
    serializeCompact(codedCount);
    for (uint32_t elementSize = 0; codedCount > 1 && mResult == ZIRK_OK; codedCount -= 2)
    {
        const BankScope element{*this, codedCount % 2 ? elementSize : 0};
        elementSize = element.size();
    }
}

void BankStream::serializeCount(uint32_t &count)
{
    if (isReading())
        count = 0;
    else if (!count)
        return; // an empty list has no chunk for its count
    if (const BankScope chunk = BankScope::ifPresent(*this, "LCNT"))
        serialize(count);
    check(int32_t(count) >= 0, "count >= 0");
    count = mResult == ZIRK_OK ? count : 0;
}

static bool isSameID(const char *a, const char *b)
{
    return std::memcmp(a, b, 4) == 0;
}

// When reading, skips chunks until one has the right name. When writing, the loop ends in its first round.
BankScope::BankScope(BankStream &stream, const char *id, const char *listID, bool isRequired)
    : s(stream), mSizeFieldBytes(4)
{
    const char *const name = listID ? listID : id;
    while (s.bytesLeft())
    {
        char storedName[4];
        s.serializeBytes(std::memcpy(storedName, id, 4), 4);
        open(0); // reads the size, or writes 0 until close() knows the size
        const bool isList = isSameID(storedName, "LIST");
        if (isList && s.bytesLeft() >= 4) // the name of a list follows its size
            s.serializeBytes(std::memcpy(storedName, name, 4), 4);
        if (isSameID(storedName, name))
        {
            s.check(isList == (listID != nullptr), "chunk->mType == type");
            return;
        }
        close();
    }
    mIsOpen = false;
    s.require(!isRequired, ZIRK_ERR_FILE_MISSING);
}

void BankScope::open(uint32_t size)
{
    s.serializeBytes(&size, mSizeFieldBytes);
    mStart = s.mPosition;
    mOuterEnd = s.mEnd;
    if (s.isReading())
        s.mEnd = mStart + std::min<uint64_t>(size, s.bytesLeft());
}

void BankScope::close()
{
    const uint32_t dataSize = size();
    const uint64_t end =
        std::min(mStart + dataSize + (mSizeFieldBytes == 4 && dataSize % 2), mOuterEnd); // includes the pad byte
    if (!s.isReading())
    {
        if (end <= s.mBuffer.size())
        {
            std::memcpy(s.mBuffer.data() + mStart - mSizeFieldBytes, &dataSize, mSizeFieldBytes);
            std::memset(s.mBuffer.data() + s.mPosition, 0, end - s.mPosition);
        }
        s.check(mSizeFieldBytes == 4 || dataSize <= UINT16_MAX, "dataSize <= 0xFFFF", ZIRK_ERR_INTERNAL_FAULT);
    }
    if (s.mResult != ZIRK_OK)
        return;
    s.mPosition = end;
    s.mEnd = mOuterEnd;
}
