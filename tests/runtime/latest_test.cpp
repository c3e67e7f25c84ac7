// A record that one thread writes and others read without a lock.
#include "runtime/latest.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <thread>

// Each record contains one number many times. A mixture of two records would have two different numbers.
TEST(Latest, ARecordIsReadCompletelyOrNotAtAll)
{
    struct Record
    {
        uint32_t words[9];
    };
    Latest<Record> latest;
    std::atomic<bool> isLastRecordWritten = false;
    std::jthread writer(
        [&]
        {
            for (uint32_t number = 1; number <= 200000; ++number)
            {
                Record record;
                std::fill(std::begin(record.words), std::end(record.words), number);
                latest.write(record);
            }
            isLastRecordWritten = true;
        });
    uint32_t version = 0, newestNumber = 0;
    for (bool isLastRead = false; !isLastRead;)
    {
        isLastRead = isLastRecordWritten; // true: the last record was written before this read
        Record record;
        if (!latest.read(record, version))
            continue;
        for (uint32_t word : record.words)
            ASSERT_EQ(word, record.words[0]);
        ASSERT_GT(record.words[0], newestNumber);
        newestNumber = record.words[0];
    }
    writer.join();
    EXPECT_EQ(newestNumber, 200000u);
}
