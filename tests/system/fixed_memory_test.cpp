// A host that gives the engine one fixed block of memory.
#include "support/log_capture.h"
#include "support/offline_engine.h"

#include <gtest/gtest.h>

// Games on consoles give the engine a fixed block of memory. The engine must take all its memory from this block. After
// the engine is released, no memory of the block may be in use.
TEST(FixedMemory, AnEngineWorksInAFixedBlockOfMemory)
{
    constexpr int kSize = 16 << 20;
    const std::unique_ptr<char[]> memory(new char[kSize]);
    ASSERT_EQ(ZIRK_Memory_Initialize(memory.get(), kSize, nullptr, nullptr, nullptr, ~0u), ZIRK_OK);
    for (int run = 0; run < 3; ++run)
    {
        OfflineEngine engine;
        const Samples tone = sine(440, 48000, 1024);
        engine.play(engine.sound(stereo(tone, tone)));
        EXPECT_EQ(difference(engine.renderBlocks(2).left(), tone), 0);
    }
    int currentBytes = -1, maximumBytes = 0;
    EXPECT_EQ(ZIRK_Memory_GetStats(&currentBytes, &maximumBytes, false), ZIRK_OK);
    EXPECT_EQ(currentBytes, 0);
    EXPECT_GT(maximumBytes, 100000);
    EXPECT_LT(maximumBytes, kSize);
    EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, ~0u), ZIRK_OK);
}

TEST(FixedMemory, AnEngineThatDoesNotFitReportsNoMemory)
{
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_NONE);
    for (int size = 4096; size <= 1 << 20; size *= 4)
    {
        const std::unique_ptr<char[]> memory(new char[size]);
        ASSERT_EQ(ZIRK_Memory_Initialize(memory.get(), size, nullptr, nullptr, nullptr, ~0u), ZIRK_OK);
        ZIRK::System *system = nullptr;
        ZIRK_RESULT result = ZIRK_System_Create(&system, ZIRK_VERSION);
        if (result == ZIRK_OK)
        {
            system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT);
            result = system->init(1000, ZIRK_INIT_NORMAL, nullptr);
            EXPECT_EQ(system->release(), ZIRK_OK);
        }
        EXPECT_EQ(result, ZIRK_ERR_NO_MEMORY) << size;
        int currentBytes = -1;
        ZIRK_Memory_GetStats(&currentBytes, nullptr, false);
        EXPECT_EQ(currentBytes, 0) << size;
        EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, ~0u), ZIRK_OK);
    }
}
