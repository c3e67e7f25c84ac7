// How bank files store numbers and chunks, and how the reader handles damaged data. Chunks and array elements store
// their length, so that readers can skip data that newer versions have added.
#include "bank_writer/bytes.h"
#include "model/curve.h"
#include "runtime/hash.h"
#include "support/bank_reader.h"

#include <gtest/gtest.h>

namespace
{
// Reads the bytes with the function `read`, and returns the result of the stream.
template <class Read> ZIRK_RESULT readBytes(const std::string &bytes, Read read)
{
    BankReader file(bytes);
    read(file.stream);
    return file.stream.mResult;
}
} // namespace

TEST(BankStream, CompactNumbersUpTo32767TakeTwoBytes)
{
    for (const auto &[number, stored] :
         {std::pair{0x7FFFu, bytes(uint16_t(0x7FFF))}, {0x8000u, bytes(0x18000u)}, {0x3FFFFFFFu, bytes(0x7FFFFFFFu)}})
    {
        uint32_t value = 0;
        EXPECT_EQ(readBytes(stored, [&](BankStream &s) { s.serializeCompact(value); }), ZIRK_OK);
        EXPECT_EQ(value, number);
        uint8_t out[4] = {};
        BankStream writer(out);
        writer.serializeCompact(value);
        EXPECT_EQ(std::string(reinterpret_cast<char *>(out), writer.mPosition), stored);
    }
}

TEST(BankStream, DataAddedByNewerVersionsIsSkipped)
{
    MappingModel mapping;
    const std::string longerPoint = bytes(1.0f, 2.0f, std::string("more"));
    const std::string file = chunk("NEW ", std::string("odd")) + list("NEW ") + std::string("LIST\0\0\0\0", 8) +
                             chunk("MAP ", id(7), array({longerPoint, longerPoint}), std::string("end")) +
                             chunk("LAST", 5u);
    uint32_t valueOfLastChunk = 0;
    EXPECT_EQ(readBytes(file,
                        [&](BankStream &s)
                        {
                            mapping.serialize(s);
                            const BankScope chunk{s, "LAST"};
                            s.serialize(valueOfLastChunk);
                        }),
              ZIRK_OK);
    ASSERT_EQ(mapping.mPoints.count(), 2);
    EXPECT_EQ(mapping.mPoints[1].y, 2.0f);
    EXPECT_EQ(valueOfLastChunk, 5u);
}

TEST(BankStream, DamagedOrMissingChunksAreRefused)
{
    // According to its header, the array has 0x3FFFFFFF points of 8 bytes. But it contains only one point.
    const std::string manyPoints = bytes(id(7), uint16_t(0xFFFF), uint16_t(0x7FFF), uint16_t(8), 0.0f, 0.0f);
    const struct
    {
        std::string file;
        ZIRK_RESULT expected;
    } cases[] = {
        {chunk("MAP ", manyPoints), ZIRK_ERR_CHUNK_END},
        {chunk("MAP ", id(7)), ZIRK_ERR_CHUNK_END},
        // These elements have 4 bytes each, but a point needs 8.
        {chunk("MAP ", id(7), uint16_t(2), uint16_t(4), 1.0f, 1.0f), ZIRK_ERR_CHUNK_END},
        {chunk("MIP ", id(7)), ZIRK_ERR_FILE_MISSING},
        {list("MAP ") + chunk("MAP ", id(7), array({})), ZIRK_ERR_FILE_LOAD}, // a list, but a mapping isn't one
        {std::string("MAP \xFF\xFF\xFF\xFF", 8), ZIRK_ERR_CHUNK_END},
        {"", ZIRK_ERR_FILE_MISSING},
    };
    for (const auto &each : cases)
    {
        MappingModel mapping;
        EXPECT_EQ(BankReader(each.file).read(mapping), each.expected) << &each - cases;
        EXPECT_LE(mapping.mPoints.capacity(), 16); // a wrong count must not reserve memory
    }
}

// The expected values are those that the author of the hash has published.
TEST(Hash, GivesThePublishedResults)
{
    const struct
    {
        const char *text;
        uint32_t c, b, expectedC, expectedB; // the two start values of the hash, and its two results
    } cases[] = {
        {"", 0, 0, 0xDEADBEEF, 0xDEADBEEF},
        {"", 0, 0xDEADBEEF, 0xBD5B7DDE, 0xDEADBEEF},
        {"Four score and seven years ago", 0, 0, 0x17770551, 0xCE7226E6},
        {"Four score and seven years ago", 0, 1, 0xE3607CAE, 0xBD371DE4},
        {"Four score and seven years ago", 1, 0, 0xCD628161, 0x6CBEA4B3},
    };
    for (auto each : cases)
    {
        hashlittle2(each.text, uint32_t(std::strlen(each.text)), &each.c, &each.b);
        EXPECT_EQ(each.c, each.expectedC);
        EXPECT_EQ(each.b, each.expectedB);
    }
}
