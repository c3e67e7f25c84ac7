// A host makes random calls at any time, also inside its callbacks. Faults are found by the engine's own checks, by its
// count of allocated bytes, and by the sanitizers if the build has them. Two runs with the same seed must sound the
// same.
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
    // With `isRepeatable`, the host makes no calls whose result depends on other threads: two runs with the same seed
    // then sound the same.
    explicit Host(int seed, bool isRepeatable = false)
        : mIsRepeatable(isRepeatable), mRandom(unsigned(seed)), mEngine(randomSetup())
    {
        sHost = this;
        for (int i = 0; i < 6; ++i)
            createSound();
    }
    ~Host() { sHost = nullptr; }

    // Makes this number of random calls. Renders a few blocks now and then, and returns everything that was mixed.
    Samples run(int callCount)
    {
        Samples heard;
        for (int i = 0; i < callCount; ++i)
        {
            makeRandomCall();
            if (randomBelow(12) != 0)
                continue;
            const Signal out = mEngine.renderBlocks(1 + randomBelow(3));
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
    EngineSetup randomSetup()
    {
        const ZIRK_INITFLAGS flags[] = {ZIRK_INIT_STREAM_FROM_UPDATE, ZIRK_INIT_VOL0_VIRTUAL, ZIRK_INIT_CHANNEL_LOWPASS,
                                        ZIRK_INIT_CHANNEL_DISTANCEFILTER, ZIRK_INIT_3D_RIGHTHANDED};
        EngineSetup setup;
        setup.flags = mIsRepeatable ? ZIRK_INIT_STREAM_FROM_UPDATE : 0;
        for (const ZIRK_INITFLAGS flag : flags)
            setup.flags |= randomBelow(2) ? flag : 0;
        setup.speakermode = ZIRK_SPEAKERMODE(ZIRK_SPEAKERMODE_MONO + randomBelow(7));
        setup.blockLength = 4 << randomBelow(9);
        setup.maxChannels = kChannels;
        setup.softwareChannels = 1 + randomBelow(4);
        return setup;
    }

    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }
    float randomFraction() { return float(randomBelow(1001)) / 1000; }
    ZIRK_VECTOR randomPosition()
    {
        return {randomFraction() * 20 - 10, randomFraction() * 4 - 2, randomFraction() * 20 - 10};
    }
    template <class T> T *pickAny(const std::vector<T *> &all)
    {
        return all.empty() ? nullptr : all[randomBelow(int(all.size()))];
    }
    template <class T> void releaseAny(std::vector<T *> &all)
    {
        if (T *one = pickAny(all); one && one->release() == ZIRK_OK) // release fails for a unit that is in use
            std::erase(all, one);
    }

    void createSound()
    {
        const Samples samples = count(500 + randomBelow(40000));
        const Signal &signal = mSignals.emplace_back(randomBelow(2) ? stereo(samples, samples) : mono(samples));
        const int rate = 24000 + randomBelow(40000);
        const ZIRK_MODE mode = (randomBelow(2) ? ZIRK_CREATESTREAM : 0) | (randomBelow(2) ? ZIRK_3D : 0) |
                               (randomBelow(2) ? ZIRK_LOOP_NORMAL : 0);
        ZIRK::Sound *sound = makeSound(mEngine.system(), signal, mode, rate);
        ZIRK_SYNCPOINT *point = nullptr;
        sound->addSyncPoint(randomBelow(400), ZIRK_TIMEUNIT_PCM, "", &point);
        mSounds.push_back(sound);
    }

    static ZIRK_RESULT onAnyCallback(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE, ZIRK_CHANNELCONTROL_CALLBACK_TYPE,
                                     void *, void *)
    {
        if (++sHost->mDepth < 3)
            for (int i = sHost->randomBelow(4); i > 0; --i)
                sHost->makeRandomCall();
        --sHost->mDepth;
        return ZIRK_OK;
    }
    static float onRolloff(ZIRK_CHANNELCONTROL *, float distance)
    {
        onAnyCallback(nullptr, ZIRK_CHANNELCONTROL_CHANNEL, ZIRK_CHANNELCONTROL_CALLBACK_END, nullptr, nullptr);
        return 1 / (1 + distance);
    }

    void createUnit(ZIRK_DSP_TYPE type)
    {
        ZIRK::DSP *unit = nullptr;
        if (mEngine->createDSPByType(type, &unit) == ZIRK_OK)
            mUnits.push_back(unit);
    }
    void changeAnyUnit()
    {
        ZIRK::DSP *unit = pickAny(mUnits);
        if (!unit)
            return;
        switch (randomBelow(7))
        {
        case 0:
            unit->addInput(pickAny(mUnits), nullptr, ZIRK_DSPCONNECTION_TYPE(randomBelow(ZIRK_DSPCONNECTION_TYPE_MAX)));
            break;
        case 1:
            unit->disconnectAll(randomBelow(2), randomBelow(2));
            break;
        case 2:
            unit->setActive(randomBelow(2));
            break;
        case 3:
            unit->setBypass(randomBelow(2));
            break;
        case 4:
            unit->setChannelFormat(0, randomBelow(7), ZIRK_SPEAKERMODE_DEFAULT);
            break;
        case 5:
            unit->setWetDryMix(randomFraction(), randomFraction(), randomFraction());
            break;
        case 6:
            unit->setParameterFloat(randomBelow(6), randomFraction() * 100);
            break;
        }
    }

    void play(bool playsUnit)
    {
        ZIRK::Channel *channel = nullptr;
        ZIRK::ChannelGroup *group = pickAny(mGroups);
        if (playsUnit && !mUnits.empty())
            mEngine->playDSP(pickAny(mUnits), group, randomBelow(2), &channel);
        else
            mEngine->playSound(pickAny(mSounds), group, randomBelow(2), &channel);
        if (!channel)
            return;
        channel->setCallback(onAnyCallback);
        channel->setPriority(randomBelow(257));
        mPlayed[randomBelow(kChannels)] = channel;
    }

    void makeRandomCall()
    {
        using Control = ZIRK::ChannelControl;
        using Channel = ZIRK::Channel;
        static constexpr void (*systemCalls[])(Host &) = {
            [](Host &h) { h.play(false); },
            [](Host &h) { h.play(false); },
            [](Host &h) { h.play(true); },
            [](Host &h)
            {
                h.mEngine->createChannelGroup("", &h.mGroups.emplace_back());
                h.mGroups.back()->setCallback(onAnyCallback);
            },
            [](Host &h) { h.createUnit(ZIRK_DSP_TYPE_OSCILLATOR); },
            [](Host &h) { h.createUnit(ZIRK_DSP_TYPE(h.randomBelow(ZIRK_DSP_TYPE_MAX))); },
            [](Host &h) { h.changeAnyUnit(); },
            [](Host &h) { h.changeAnyUnit(); },
            [](Host &h)
            {
                if (ZIRK::ChannelGroup *group = h.pickAny(h.mGroups))
                    group->addGroup(h.pickAny(h.mGroups), h.randomBelow(2));
            },
            [](Host &h) { h.releaseAny(h.mGroups); },
            [](Host &h)
            {
                if (h.mSoundGroups.size() < 3)
                    h.mEngine->createSoundGroup("", &h.mSoundGroups.emplace_back());
                h.pickAny(h.mSoundGroups)->setMaxAudible(h.randomBelow(4) - 1);
                h.pickAny(h.mSoundGroups)->setMaxAudibleBehavior(ZIRK_SOUNDGROUP_BEHAVIOR(h.randomBelow(3)));
                h.pickAny(h.mSounds)->setSoundGroup(h.pickAny(h.mSoundGroups));
            },
            [](Host &h)
            {
                h.releaseAny(h.mSoundGroups);
                if (ZIRK::SoundGroup *group = h.pickAny(h.mSoundGroups))
                    group->stop();
            },
            [](Host &h) { h.releaseAny(h.mUnits); },
            [](Host &h) { h.releaseAny(h.mSounds), h.createSound(); },
            [](Host &h) { h.mEngine->set3DRolloffCallback(h.randomBelow(4) ? nullptr : onRolloff); },
            [](Host &h)
            {
                const ZIRK_VECTOR position = h.randomPosition(), velocity = h.randomPosition();
                h.mEngine->set3DListenerAttributes(0, &position, &velocity, nullptr, nullptr);
            },
            [](Host &h)
            {
                const ZIRK_VECTOR corners[] = {h.randomPosition(), h.randomPosition(), h.randomPosition()};
                // A repeatable host has no walls. Another thread calculates how walls attenuate sounds, so a sound
                // would not change at the same sample in each run.
                if (h.mIsRepeatable)
                    return;
                if (h.mWalls.empty())
                    h.mEngine->createGeometry(50, 150, &h.mWalls.emplace_back());
                else if (h.mWalls[0]->addPolygon(h.randomFraction(), h.randomFraction(), true, 3, corners, nullptr) !=
                         ZIRK_OK)
                    h.releaseAny(h.mWalls);
            },
            [](Host &h)
            {
                const ZIRK_REVERB_PROPERTIES hall = {2000, 7, 11, 5000, 100, 100, 100, 250, 0, 20000, 96, 0};
                h.mEngine->setReverbProperties(h.randomBelow(4), h.randomBelow(3) ? &hall : nullptr);
            },
        };
        static constexpr void (*controlCalls[])(Host &, Control &) = {
            [](Host &, Control &c) { c.stop(); },
            [](Host &h, Control &c) { c.setPaused(h.randomBelow(2)); },
            [](Host &, Control &c) { c.setPaused(false); },
            [](Host &h, Control &c) { c.setVolume(h.randomFraction()); },
            [](Host &h, Control &c) { c.setMute(h.randomBelow(2)); },
            [](Host &h, Control &c) { c.setPitch(h.randomFraction() * 2); },
            [](Host &h, Control &c) { c.setPan(h.randomFraction()); },
            [](Host &h, Control &c) { c.setMode(h.randomBelow(2) ? ZIRK_3D : ZIRK_2D); },
            [](Host &h, Control &c) { c.setMode(h.randomBelow(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF); },
            [](Host &h, Control &c) { c.setReverbProperties(h.randomBelow(4), h.randomFraction()); },
            [](Host &h, Control &c) { c.addDSP(h.randomBelow(3) - 3, h.pickAny(h.mUnits)); },
            [](Host &h, Control &c) { c.removeDSP(h.pickAny(h.mUnits)); },
            [](Host &h, Control &c) { c.set3DOcclusion(h.randomFraction(), h.randomFraction()); },
            [](Host &h, Control &c) { c.set3DLevel(h.randomFraction()); },
            [](Host &h, Control &c)
            {
                const ZIRK_VECTOR position = h.randomPosition(), velocity = h.randomPosition();
                c.set3DAttributes(&position, &velocity);
            },
            [](Host &h, Control &c)
            {
                uint64_t clock = 0, parent = 0;
                c.getDSPClock(&clock, &parent);
                c.setDelay(parent + h.randomBelow(1000), parent + 1000 + h.randomBelow(3000), h.randomBelow(2));
                c.addFadePoint(parent + h.randomBelow(3000), h.randomFraction());
            },
        };
        static constexpr void (*channelCalls[])(Host &, Channel &) = {
            [](Host &h, Channel &c) { c.setFrequency(h.randomFraction() * 200000 - 100000); },
            [](Host &h, Channel &c) { c.setPosition(h.randomBelow(40000), ZIRK_TIMEUNIT_PCM); },
            [](Host &h, Channel &c) { c.setLoopCount(h.randomBelow(4) - 1); },
            [](Host &h, Channel &c)
            { c.setLoopPoints(h.randomBelow(900), ZIRK_TIMEUNIT_PCM, 1000, ZIRK_TIMEUNIT_PCM); },
            [](Host &h, Channel &c) { c.setPriority(h.randomBelow(257)); },
            [](Host &h, Channel &c) { c.setChannelGroup(h.pickAny(h.mGroups)); },
        };

        const auto pickCall = [this](auto &calls) { return calls[randomBelow(int(std::size(calls)))]; };
        const int kind = randomBelow(10);
        ZIRK::ChannelGroup *group = pickAny(mGroups);
        Channel *anyChannel = mPlayed[randomBelow(kChannels)];
        if (kind < 3)
            pickCall(systemCalls)(*this);
        else if (kind < 4 && group)
            pickCall(controlCalls)(*this, *group);
        else if (kind < 8 && anyChannel)
            pickCall(controlCalls)(*this, *anyChannel);
        else if (anyChannel)
            pickCall(channelCalls)(*this, *anyChannel);
    }

    static inline Host *sHost = nullptr; // the existing host, for the callbacks

    const bool mIsRepeatable;
    std::mt19937 mRandom;
    int mDepth = 0;             // how deep callbacks are nested
    std::list<Signal> mSignals; // the streams read their samples from these signals
    OfflineEngine mEngine;
    std::vector<ZIRK::Sound *> mSounds;
    std::vector<ZIRK::ChannelGroup *> mGroups;
    std::vector<ZIRK::DSP *> mUnits;
    std::vector<ZIRK::SoundGroup *> mSoundGroups;
    std::vector<ZIRK::Geometry *> mWalls;
    ZIRK::Channel *mPlayed[kChannels] = {}; // channels that were started; most of them have ended
};

TEST(Callbacks, CanCallTheEngineAtAnyTime)
{
    const LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
    for (const int seed : Seeds(30))
    {
        SCOPED_TRACE(seed);
        Host host(seed);
        host.run(1500);
        host.finish();
    }
    EXPECT_FALSE(log.contains("node->count()")); // the engine logs this condition when a list node is in two lists
}

TEST(Callbacks, TheSameCallsGiveTheSameSamples)
{
    const LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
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
