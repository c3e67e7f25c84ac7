// Several host threads change a graph while the mixer runs it.
#include "support/graph_rig.h"

#include <atomic>
#include <thread>

// With sanitizers, this test finds data races and uses of freed memory. Without sanitizers, it only checks that the
// output is right at the end.
TEST(GraphThreads, ManyThreadsCanChangeAGraphWhileTheMixerRunsTheGraph)
{
    constexpr int kBlock = 32, kRounds = 300;
    GraphRig rig(kBlock);
    DSPI *head = rig.effect();
    std::vector<DSPI *> groups;
    for (int i = 0; i < 4; ++i)
    {
        groups.push_back(rig.effect());
        head->addInput(groups.back());
    }
    std::atomic<bool> areHostsDone = false;
    std::thread mixerThread(
        [&]
        {
            while (!areHostsDone)
                rig.render(head);
        });
    // Changes and reads the groups without the API lock.
    std::thread settingsThread(
        [&]
        {
            [[maybe_unused]] uint64_t clockSum = 0; // its value doesn't matter
            while (!areHostsDone)
                for (DSPI *group : groups)
                {
                    group->setBypass(group->mJob.is(DSP_IDLE));
                    clockSum += group->mJob.mClock;
                }
        });
    std::vector<std::thread> hostThreads;
    for (DSPI *group : groups)
        hostThreads.emplace_back(
            [&rig, group]
            {
                for (int i = 0; i < kRounds; ++i)
                {
                    SystemCrit api(&rig, CRIT_API);
                    DSPI *effect = rig.effect(), *source = rig.source({constant(1.0f, 2 * kBlock), 2});
                    DSPConnectionI *connection = nullptr;
                    EXPECT_EQ(group->addInput(effect), ZIRK_OK);
                    EXPECT_EQ(effect->addInput(source, &connection), ZIRK_OK);
                    const float matrix[] = {0.5f, 0, 0, 0.5f};
                    EXPECT_EQ(connection->setMix(0.5f), ZIRK_OK);
                    EXPECT_EQ(connection->setMixMatrix(matrix, 2, 2, 0, 64, true), ZIRK_OK);
                    effect->setWetDryMix(1.0f, 0.5f, 0.5f);
                    source->setDelay(uint64_t(i % 7) * DSPClock::kUnity, 0, false);
                    source->setPitch(1.0f + float(i % 3));
                    int inputCount = 0;
                    EXPECT_EQ(effect->getNumInputs(inputCount), ZIRK_OK);
                    EXPECT_EQ(inputCount, 1);
                    EXPECT_EQ(source->release(), ZIRK_OK);
                    EXPECT_EQ(effect->release(), ZIRK_OK);
                    rig.update();
                }
            });
    for (std::thread &hostThread : hostThreads)
        hostThread.join();
    areHostsDone = true;
    mixerThread.join();
    settingsThread.join();

    for (DSPI *group : groups)
        group->setBypass(false);
    rig.render(head); // fades out the units that the threads disconnected at the end
    head->addInput(rig.source({constant(1.0f, 4 * kBlock), 2}));
    EXPECT_EQ(rig.render(head).left(), constant(1.0f, kBlock));
}
