// A host makes random calls at any time, also inside its callbacks. Faults are found by the engine's own checks, its
// memory count and, where they are built in, the sanitizers. A run with the same seed must also sound the same.
#include "support/log_capture.h"
#include "support/make_sound.h"
#include "support/offline_engine.h"
#include "support/stress.h"

#include <gtest/gtest.h>

#include <cstring>
#include <list>
#include <random>

namespace
{
constexpr int kChannels = 8;

class Host
{
public:
    // `exact`: the sound must not depend on what other threads do.
    explicit Host(int seed, bool exact = false) : mExact(exact), mRandom(unsigned(seed)), mEngine(setup())
    {
        sHost = this;
        for (int i = 0; i < 6; ++i)
            createSound();
    }
    ~Host() { sHost = nullptr; }

    Samples run(int steps)
    {
        Samples heard;
        for (int i = 0; i < steps; ++i)
        {
            act();
            if (below(12) != 0)
                continue;
            const Signal out = mEngine.renderBlocks(1 + below(3));
            heard.insert(heard.end(), out.samples.begin(), out.samples.end());
        }
        return heard;
    }

    // Checks that no channel is lost and that all created objects can be released.
    void finish()
    {
        EXPECT_EQ(mEngine->set3DRolloffCallback(nullptr), ZIRK_OK);
        for (int i = 0; i < 2 * kChannels; ++i) // first the callbacks are removed, then the sounds stopped
        {
            ZIRK::Channel *channel = nullptr;
            EXPECT_EQ(mEngine->getChannel(i % kChannels, &channel), ZIRK_OK);
            i < kChannels ? channel->setCallback(nullptr) : channel->stop();
        }
        int playing = -1;
        EXPECT_EQ(mEngine->getChannelsPlaying(&playing), ZIRK_OK);
        EXPECT_EQ(playing, 0);
        for (ZIRK::ChannelGroup *group : mGroups)
            EXPECT_EQ(group->setCallback(nullptr), ZIRK_OK);
        mEngine.renderBlocks(1);
        for (ZIRK::ChannelGroup *group : mGroups)
            EXPECT_EQ(group->release(), ZIRK_OK);
        for (ZIRK::DSP *unit : mUnits)
            EXPECT_EQ(unit->release(), ZIRK_OK);
        for (ZIRK::SoundGroup *group : mSoundGroups)
            EXPECT_EQ(group->release(), ZIRK_OK);
        for (ZIRK::Geometry *walls : mWalls)
            EXPECT_EQ(walls->release(), ZIRK_OK);
        for (ZIRK::Sound *sound : mSounds)
            EXPECT_EQ(sound->release(), ZIRK_OK);
    }

private:
    EngineSetup setup()
    {
        const ZIRK_INITFLAGS flags[] = {ZIRK_INIT_STREAM_FROM_UPDATE, ZIRK_INIT_VOL0_VIRTUAL, ZIRK_INIT_CHANNEL_LOWPASS,
                                        ZIRK_INIT_CHANNEL_DISTANCEFILTER, ZIRK_INIT_3D_RIGHTHANDED};
        EngineSetup setup;
        setup.flags = mExact ? ZIRK_INIT_STREAM_FROM_UPDATE : 0;
        for (const ZIRK_INITFLAGS flag : flags)
            setup.flags |= below(2) ? flag : 0;
        setup.speakermode = ZIRK_SPEAKERMODE(ZIRK_SPEAKERMODE_MONO + below(7));
        setup.blockLength = 4 << below(9);
        setup.maxChannels = kChannels;
        setup.softwareChannels = 1 + below(4);
        return setup;
    }

    int below(int end) { return int(mRandom() % unsigned(end)); }
    float part() { return float(below(1001)) / 1000; }
    ZIRK_VECTOR place() { return {part() * 20 - 10, part() * 4 - 2, part() * 20 - 10}; }
    template <class T> T *any(const std::vector<T *> &all)
    {
        return all.empty() ? nullptr : all[below(int(all.size()))];
    }
    template <class T> void release(std::vector<T *> &all)
    {
        if (T *one = any(all); one && one->release() == ZIRK_OK) // release fails for a unit that is in use
            std::erase(all, one);
    }

    void createSound()
    {
        const Samples samples = count(500 + below(40000));
        const Signal &signal = mSignals.emplace_back(below(2) ? stereo(samples, samples) : mono(samples));
        const int rate = 24000 + below(40000);
        const ZIRK_MODE kinds =
            (below(2) ? ZIRK_CREATESTREAM : 0) | (below(2) ? ZIRK_3D : 0) | (below(2) ? ZIRK_LOOP_NORMAL : 0);
        ZIRK::Sound *sound = makeSound(mEngine.system(), signal, kinds, rate);
        ZIRK_SYNCPOINT *point = nullptr;
        sound->addSyncPoint(below(400), ZIRK_TIMEUNIT_PCM, "", &point);
        mSounds.push_back(sound);
    }

    static ZIRK_RESULT onChannel(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE,
                                 void *, void *)
    {
        if (++sHost->mDepth < 3)
            for (int i = sHost->below(4); i > 0; --i)
                sHost->act();
        --sHost->mDepth;
        return ZIRK_OK;
    }
    static float onDistance(ZIRK_CHANNELCONTROL *, float distance)
    {
        onChannel(nullptr, ZIRK_CHANNELCONTROL_CHANNEL, ZIRK_CHANNELCONTROL_CALLBACK_END, nullptr, nullptr);
        return 1 / (1 + distance);
    }

    void createUnit(ZIRK_DSP_TYPE type)
    {
        ZIRK::DSP *unit = nullptr;
        if (mEngine->createDSPByType(type, &unit) == ZIRK_OK)
            mUnits.push_back(unit);
    }
    void changeUnit()
    {
        ZIRK::DSP *unit = any(mUnits);
        if (!unit)
            return;
        switch (below(7))
        {
        case 0:
            unit->addInput(any(mUnits), nullptr, ZIRK_DSPCONNECTION_TYPE(below(ZIRK_DSPCONNECTION_TYPE_MAX)));
            break;
        case 1:
            unit->disconnectAll(below(2), below(2));
            break;
        case 2:
            unit->setActive(below(2));
            break;
        case 3:
            unit->setBypass(below(2));
            break;
        case 4:
            unit->setChannelFormat(0, below(7), ZIRK_SPEAKERMODE_DEFAULT);
            break;
        case 5:
            unit->setWetDryMix(part(), part(), part());
            break;
        case 6:
            unit->setParameterFloat(below(6), part() * 100);
            break;
        }
    }

    void play(bool unit)
    {
        ZIRK::Channel *channel = nullptr;
        ZIRK::ChannelGroup *group = any(mGroups);
        if (unit && !mUnits.empty())
            mEngine->playDSP(any(mUnits), group, below(2), &channel);
        else
            mEngine->playSound(any(mSounds), group, below(2), &channel);
        if (!channel)
            return;
        channel->setCallback(onChannel);
        channel->setPriority(below(257));
        mPlayed[below(kChannels)] = channel;
    }

    void act()
    {
        using Control = ZIRK::ChannelControl;
        using Channel = ZIRK::Channel;
        static constexpr void (*world[])(Host &) = {
            [](Host &h) { h.play(false); },
            [](Host &h) { h.play(false); },
            [](Host &h) { h.play(true); },
            [](Host &h)
            {
                h.mEngine->createChannelGroup("", &h.mGroups.emplace_back());
                h.mGroups.back()->setCallback(onChannel);
            },
            [](Host &h) { h.createUnit(ZIRK_DSP_TYPE_OSCILLATOR); },
            [](Host &h) { h.createUnit(ZIRK_DSP_TYPE(h.below(ZIRK_DSP_TYPE_MAX))); },
            [](Host &h) { h.changeUnit(); },
            [](Host &h) { h.changeUnit(); },
            [](Host &h)
            {
                if (ZIRK::ChannelGroup *group = h.any(h.mGroups))
                    group->addGroup(h.any(h.mGroups), h.below(2));
            },
            [](Host &h) { h.release(h.mGroups); },
            [](Host &h)
            {
                if (h.mSoundGroups.size() < 3)
                    h.mEngine->createSoundGroup("", &h.mSoundGroups.emplace_back());
                h.any(h.mSoundGroups)->setMaxAudible(h.below(4) - 1);
                h.any(h.mSoundGroups)->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR(h.below(3)));
                h.any(h.mSounds)->setSoundGroup(h.any(h.mSoundGroups));
            },
            [](Host &h)
            {
                h.release(h.mSoundGroups);
                if (ZIRK::SoundGroup *group = h.any(h.mSoundGroups))
                    group->stop();
            },
            [](Host &h) { h.release(h.mUnits); },
            [](Host &h) { h.release(h.mSounds), h.createSound(); },
            [](Host &h) { h.mEngine->set3DRolloffCallback(h.below(4) ? nullptr : onDistance); },
            [](Host &h)
            {
                const ZIRK_VECTOR position = h.place(), velocity = h.place();
                h.mEngine->set3DListenerAttributes(0, &position, &velocity, nullptr, nullptr);
            },
            [](Host &h)
            {
                const ZIRK_VECTOR corners[] = {h.place(), h.place(), h.place()};
                if (h.mExact) // walls are tested on a thread, so their effect is not exact in time
                    return;
                if (h.mWalls.empty())
                    h.mEngine->createGeometry(50, 150, &h.mWalls.emplace_back());
                else if (h.mWalls[0]->addPolygon(h.part(), h.part(), true, 3, corners, nullptr) != ZIRK_OK)
                    h.release(h.mWalls);
            },
            [](Host &h)
            {
                const ZIRK_REVERB_PROPERTIES hall = {2000, 7, 11, 5000, 100, 100, 100, 250, 0, 20000, 96, 0};
                h.mEngine->setReverbProperties(h.below(4), h.below(3) ? &hall : nullptr);
            },
        };
        static constexpr void (*control[])(Host &, Control &) = {
            [](Host &, Control &c) { c.stop(); },
            [](Host &h, Control &c) { c.setPaused(h.below(2)); },
            [](Host &, Control &c) { c.setPaused(false); },
            [](Host &h, Control &c) { c.setVolume(h.part()); },
            [](Host &h, Control &c) { c.setMute(h.below(2)); },
            [](Host &h, Control &c) { c.setPitch(h.part() * 2); },
            [](Host &h, Control &c) { c.setPan(h.part()); },
            [](Host &h, Control &c) { c.setMode(h.below(2) ? ZIRK_3D : ZIRK_2D); },
            [](Host &h, Control &c) { c.setMode(h.below(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF); },
            [](Host &h, Control &c) { c.setReverbProperties(h.below(4), h.part()); },
            [](Host &h, Control &c) { c.addDSP(h.below(3) - 3, h.any(h.mUnits)); },
            [](Host &h, Control &c) { c.removeDSP(h.any(h.mUnits)); },
            [](Host &h, Control &c) { c.set3DOcclusion(h.part(), h.part()); },
            [](Host &h, Control &c) { c.set3DLevel(h.part()); },
            [](Host &h, Control &c)
            {
                const ZIRK_VECTOR position = h.place(), velocity = h.place();
                c.set3DAttributes(&position, &velocity);
            },
            [](Host &h, Control &c)
            {
                uint64_t clock = 0, parent = 0;
                c.getDSPClock(&clock, &parent);
                c.setDelay(parent + h.below(1000), parent + 1000 + h.below(3000), h.below(2));
                c.addFadePoint(parent + h.below(3000), h.part());
            },
        };
        static constexpr void (*channel[])(Host &, Channel &) = {
            [](Host &h, Channel &c) { c.setFrequency(h.part() * 200000 - 100000); },
            [](Host &h, Channel &c) { c.setPosition(h.below(40000), ZIRK_TIMEUNIT_PCM); },
            [](Host &h, Channel &c) { c.setLoopCount(h.below(4) - 1); },
            [](Host &h, Channel &c) { c.setLoopPoints(h.below(900), ZIRK_TIMEUNIT_PCM, 1000, ZIRK_TIMEUNIT_PCM); },
            [](Host &h, Channel &c) { c.setPriority(h.below(257)); },
            [](Host &h, Channel &c) { c.setChannelGroup(h.any(h.mGroups)); },
        };

        const auto one = [this](auto &calls) { return calls[below(int(std::size(calls)))]; };
        const int kind = below(10);
        ZIRK::ChannelGroup *group = any(mGroups);
        Channel *played = mPlayed[below(kChannels)];
        if (kind < 3)
            one(world)(*this);
        else if (kind < 4 && group)
            one(control)(*this, *group);
        else if (kind < 8 && played)
            one(control)(*this, *played);
        else if (played)
            one(channel)(*this, *played);
    }

    static inline Host *sHost = nullptr;

    const bool mExact;
    std::mt19937 mRandom;
    int mDepth = 0;             // how deep callbacks are nested
    std::list<Signal> mSignals; // streams read them while they play
    OfflineEngine mEngine;
    std::vector<ZIRK::Sound *> mSounds;
    std::vector<ZIRK::ChannelGroup *> mGroups;
    std::vector<ZIRK::DSP *> mUnits;
    std::vector<ZIRK::SoundGroup *> mSoundGroups;
    std::vector<ZIRK::Geometry *> mWalls;
    ZIRK::Channel *mPlayed[kChannels] = {}; // most of these channels have ended
};

TEST(Callbacks, MayCallTheEngineAtAnyMoment)
{
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(30))
    {
        SCOPED_TRACE(seed);
        Host host(seed);
        host.run(1500);
        host.finish();
    }
    EXPECT_FALSE(quiet.contains("node->count()")); // no node may stand in two lists
}

TEST(Callbacks, TheSameCallsGiveTheSameSamples)
{
    const LogCapture quiet(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        Samples heard[2];
        for (Samples &samples : heard)
        {
            Host host(seed, true);
            samples = host.run(1500);
            host.finish();
        }
        ASSERT_EQ(heard[0].size(), heard[1].size());
        EXPECT_EQ(std::memcmp(heard[0].data(), heard[1].data(), heard[0].size() * sizeof(float)), 0);
    }
}
} // namespace
