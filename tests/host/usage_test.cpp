// The processor time and memory that the host can read for events and buses.
#include "host/event_host.h"

namespace
{
class Usage : public testing::Test
{
protected:
    // Creates the runtime, and starts two instances of the event "Bell".
    void startTwoBells(ZIRK_QUORIN_INITFLAGS flags, ZIRK_INITFLAGS engineFlags)
    {
        system =
            createRuntime(flags | ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE, engineFlags);
        ZIRK_QUORIN_BANK *bank = nullptr;
        ASSERT_EQ(loadBank(system, towerBank.bytes(), &bank), ZIRK_OK);
        const ZIRK_GUID id = guid(towerBank.music);
        ASSERT_EQ(ZIRK_Quorin_System_GetBusByID(system, &id, &musicBus), ZIRK_OK);
        for (ZIRK_QUORIN_EVENTINSTANCE *&bell : bells)
        {
            bell = createInstance(TowerBank::kBell);
            ASSERT_EQ(ZIRK_Quorin_EventInstance_Start(bell), ZIRK_OK);
        }
        update(5);
    }
    void TearDown() override { EXPECT_EQ(ZIRK_Quorin_System_Release(system), ZIRK_OK); }

    ZIRK_QUORIN_EVENTINSTANCE *createInstance(uint32_t number)
    {
        const ZIRK_GUID id = guid(number);
        ZIRK_QUORIN_EVENTDESCRIPTION *event = nullptr;
        ZIRK_QUORIN_EVENTINSTANCE *instance = nullptr;
        EXPECT_EQ(ZIRK_Quorin_System_GetEventByID(system, &id, &event), ZIRK_OK);
        EXPECT_EQ(ZIRK_Quorin_EventDescription_CreateInstance(event, &instance), ZIRK_OK);
        return instance;
    }
    void update(int count)
    {
        for (int i = 0; i < count; ++i)
            EXPECT_EQ(ZIRK_Quorin_System_Update(system), ZIRK_OK);
    }
    ZIRK_QUORIN_MEMORY_USAGE getMemoryUsage(ZIRK_QUORIN_EVENTINSTANCE *event)
    {
        ZIRK_QUORIN_MEMORY_USAGE usage = {};
        EXPECT_EQ(ZIRK_Quorin_EventInstance_GetMemoryUsage(event, &usage), ZIRK_OK);
        return usage;
    }

    TowerBank towerBank;
    ZIRK_QUORIN_SYSTEM *system = nullptr;
    ZIRK_QUORIN_BUS *musicBus = nullptr;
    ZIRK_QUORIN_EVENTINSTANCE *bells[2] = {};
};
} // namespace

TEST_F(Usage, TheCPUUsageOfABusIsTheSumOfItsEvents)
{
    startTwoBells(ZIRK_QUORIN_INIT_NORMAL, ZIRK_INIT_PROFILE_ENABLE);
    unsigned sum = 0;
    // An update of less than a microsecond counts as 0. So the test repeats until some time was measured.
    for (int updates = 0; sum == 0 && updates < 1000; ++updates)
    {
        update(1);
        sum = 0;
        for (ZIRK_QUORIN_EVENTINSTANCE *bell : bells)
        {
            unsigned exclusive, inclusive;
            EXPECT_EQ(ZIRK_Quorin_EventInstance_Start(bell), ZIRK_OK);
            EXPECT_EQ(ZIRK_Quorin_EventInstance_GetCPUUsage(bell, &exclusive, &inclusive), ZIRK_OK);
            EXPECT_EQ(exclusive, inclusive) << "a bell contains no inner event";
            sum += inclusive;
        }
        unsigned exclusive, inclusive;
        EXPECT_EQ(ZIRK_Quorin_Bus_GetCPUUsage(musicBus, &exclusive, &inclusive), ZIRK_OK);
        EXPECT_EQ(exclusive, 0u) << "the events play into an input bus, which plays into this bus";
        EXPECT_EQ(inclusive, sum);
    }
    EXPECT_GT(sum, 0u);
}

TEST_F(Usage, MemoryUsageCountsSharedSamplesOnce)
{
    startTwoBells(ZIRK_QUORIN_INIT_MEMORY_TRACKING, ZIRK_INIT_NORMAL);
    ZIRK_QUORIN_MEMORY_USAGE busUsage = {}, systemUsage = {};
    ASSERT_EQ(ZIRK_Quorin_Bus_GetMemoryUsage(musicBus, &busUsage), ZIRK_OK);
    ASSERT_EQ(ZIRK_Quorin_System_GetMemoryUsage(system, &systemUsage), ZIRK_OK);
    const ZIRK_QUORIN_MEMORY_USAGE firstBell = getMemoryUsage(bells[0]), secondBell = getMemoryUsage(bells[1]);
    EXPECT_GT(firstBell.exclusive, 1000);
    EXPECT_EQ(firstBell.inclusive, firstBell.exclusive);
    EXPECT_GE(firstBell.sampledata, 4800 * 2) << "4800 frames of at least 16 bits";
    EXPECT_EQ(busUsage.sampledata, firstBell.sampledata);
    EXPECT_GT(busUsage.inclusive, firstBell.inclusive + secondBell.inclusive);
    EXPECT_GE(systemUsage.inclusive, systemUsage.exclusive + busUsage.inclusive);

    ZIRK_QUORIN_EVENTINSTANCE *tower = createInstance(TowerBank::kTower);
    EXPECT_EQ(ZIRK_Quorin_EventInstance_Start(tower), ZIRK_OK);
    update(3);
    const ZIRK_QUORIN_MEMORY_USAGE towerUsage = getMemoryUsage(tower);
    EXPECT_GT(towerUsage.inclusive, towerUsage.exclusive) << "the tower contains a bell";
    EXPECT_EQ(towerUsage.sampledata, firstBell.sampledata);
}

TEST_F(Usage, NoUsageIsMeasuredWithoutTheInitFlags)
{
    startTwoBells(ZIRK_QUORIN_INIT_NORMAL, ZIRK_INIT_NORMAL);
    unsigned exclusive, inclusive;
    EXPECT_EQ(ZIRK_Quorin_EventInstance_GetCPUUsage(bells[0], &exclusive, &inclusive), ZIRK_ERR_WRONG_TYPE);
    EXPECT_EQ(getMemoryUsage(bells[0]).inclusive, 0);
}
