// Units that the host puts into the group of an event hear all of it, whatever the event does.
#include "support/event_runtime.h"

#include <gtest/gtest.h>

TEST(HostUnits, StandInTheWayOfTheirEvent)
{
    using Instance = ZIRK::Quorin::EventInstance;
    constexpr int kNone = 1;
    const auto heard = [](int place)
    {
        EventBank bank;
        EventItem event{.number = 100};
        event.triggered = {{bank.instrument(bank.waveform(count(48000)), event, {.loopCount = -1}), 0, 480000}};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        Instance *instance = runtime.create(100);
        runtime.renderBlocks(1);
        ZIRK::System *engine = nullptr;
        ZIRK::ChannelGroup *group = nullptr;
        ZIRK::DSP *half = nullptr;
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        EXPECT_EQ(instance->getChannelGroup(&group), ZIRK_OK);
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &half), ZIRK_OK);
        EXPECT_EQ(half->setWetDryMix(1, 0.5f, 0), ZIRK_OK);
        if (place != kNone)
        {
            EXPECT_EQ(group->addDSP(place, half), ZIRK_OK);
        }
        Samples all;
        for (ZIRK_RESULT (*act)(Instance *) :
             {
                 +[](Instance *i) { return i->start(); },
                 +[](Instance *i) { return i->setPitch(2); },
                 +[](Instance *i) { return i->start(); },
                 +[](Instance *i) { return i->setPaused(true); },
                 +[](Instance *i) { return i->setPaused(false); },
                 +[](Instance *i) { return i->setPitch(0); },
                 +[](Instance *i) { return i->setPitch(1); },
                 +[](Instance *i) { return i->stop(ZIRK_QUORIN_STOP_IMMEDIATE); },
                 +[](Instance *i) { return i->start(); },
             })
        {
            EXPECT_EQ(act(instance), ZIRK_OK);
            const Samples some = runtime.renderBlocks(3).left();
            all.insert(all.end(), some.begin(), some.end());
        }
        group->removeDSP(half);
        EXPECT_EQ(half->release(), ZIRK_OK);
        return all;
    };
    Samples expected = heard(kNone);
    for (float &sample : expected)
        sample /= 2;
    for (const int place : {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_FADER, ZIRK_CHANNELCONTROL_DSP_TAIL})
        EXPECT_LT(difference(heard(place), expected), 1e-5f) << place;
}
