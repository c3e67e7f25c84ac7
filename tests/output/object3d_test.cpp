// Voices of 3D objects. A device can play a few of them as spatial objects; the mixer pans the others to the speakers.
#include "dsp/object3d.h"
#include "output/scripted_device.h"
#include "support/log_capture.h"

#include <set>

namespace
{
// Three voices, each with a constant sound that the mixer can pan to the left speaker.
class Object3DTest : public DeviceTest
{
protected:
    struct Voice
    {
        float priority; // 0 to 1; 0 is the most important
        float level;    // of the constant sound
        Object3DVoice *voice = nullptr;
    };

    void startVoices()
    {
        start();
        for (Voice &each : voices)
            ASSERT_EQ(Object3DVoice::create(core, &each.voice), ZIRK_OK);
        core->setInternalCallback(0, commitAll, this);
    }

    void TearDown() override
    {
        core->setInternalCallback(0, nullptr, nullptr); // while this callback is set, the engine must not be closed
        DeviceTest::TearDown();
    }

    // In each block, each voice commits its sound, as the object panner does (effect/dsp_objectpan.cpp).
    static ZIRK_RESULT commitAll(ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *, void *, void *test)
    {
        if (type == INTERNAL_MIXBLOCK)
            for (Voice &each : static_cast<Object3DTest *>(test)->voices)
                if (each.voice)
                {
                    Object3DSlot *slot = each.voice->prepare();
                    slot->mGain = 1;
                    slot->mPriority = each.priority;
                    slot->mMatrix[0] = 1;
                    slot->mPosition = {each.priority, 0, 1};
                    std::fill_n(slot->mBuffer, 512, each.level);
                    each.voice->commit(slot);
                }
        return ZIRK_OK;
    }

    // Returns the priorities of the voices that play as spatial objects.
    std::set<float> prioritiesOfObjects() const
    {
        std::set<float> priorities;
        for (const auto &[object, info] : device.objects)
            priorities.insert(info.priority);
        return priorities;
    }

    // A voice that plays in every second block: first on the left speaker, then on the right one, and so on.
    struct AlternatingVoice
    {
        Object3DVoice *voice = nullptr;
        int blocks = 0; // number of blocks so far
    } alternating;
    Voice voices[3] = {{0.9f, 0.125f}, {0.25f, 0.25f}, {0.5f, 0.5f}};
};
} // namespace

TEST_F(Object3DTest, TheMostImportantVoicesPlayAsObjectsAndTheOthersOnTheSpeakers)
{
    LogCapture log;
    device.maxObjects = 2;
    startVoices();
    update(3);
    EXPECT_EQ(prioritiesOfObjects(), (std::set<float>{0.25f, 0.5f}));
    EXPECT_EQ(device.played.left(1024), constant(0.125f, 512));
    EXPECT_EQ(device.played.right(1024), silence(512));

    // When a voice loses its object, it first crossfades from the object to the speakers. Only then does the next voice
    // get the object.
    voices[1].priority = 1.0f;
    update(2);
    EXPECT_EQ(prioritiesOfObjects(), (std::set<float>{0.5f, 0.9f}));
    EXPECT_EQ(device.played.left().back(), 0.25f);
    EXPECT_LE(largestStep(device.played.left()), 0.25f / 64);
    for (const auto &[object, sound] : device.objectSounds)
        EXPECT_LE(largestStep(sound), 0.25f / 64);
    EXPECT_FALSE(log.contains("assertion")) << log.text();
}

// The mixer adds the levels of all three voices on the left speaker: 0.125 + 0.25 + 0.5.
TEST_F(Object3DTest, ADeviceWithoutObjectsPlaysAllVoicesOnTheSpeakers)
{
    LogCapture log;
    startVoices();
    update(3);
    EXPECT_EQ(device.played.left(1024), constant(0.875f, 512));
}

TEST_F(Object3DTest, AFinishedVoiceIsRemovedAfterItsLastBlock)
{
    LogCapture log;
    device.maxObjects = 3;
    device.framesPerRead = 512;
    startVoices();
    update(2);
    EXPECT_EQ(device.objects.size(), 3u);
    for (Voice &each : voices)
        std::exchange(each.voice, nullptr)->finish();
    update(2);
    EXPECT_TRUE(device.objects.empty());
    EXPECT_TRUE(core->mObject3DList.isEmpty());
}

// The device reads three blocks at a time. In these blocks, one sound may end on the left, and the next sound may start
// on the right. So each block must be panned with its own matrix. When a sound ends without a fade-out, the mixer adds
// a short fade-out.
TEST_F(Object3DTest, EachBlockIsPannedSeparately)
{
    device.method = ZIRK_OUTPUT_METHOD_BUFFERED;
    device.framesPerRead = 1536;
    start();
    ASSERT_EQ(Object3DVoice::create(core, &alternating.voice), ZIRK_OK);
    const auto commitAlternating = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *, void *, void *data)
    {
        auto &alternating = *static_cast<AlternatingVoice *>(data);
        const int blockInCycle = alternating.blocks % 4;
        if (type != INTERNAL_MIXBLOCK || alternating.blocks++ % 2) // a silent block follows each sound
            return ZIRK_OK;
        Object3DSlot *slot = alternating.voice->prepare();
        slot->mGain = 1;
        slot->mMatrix[0] = blockInCycle == 0;
        slot->mMatrix[1] = blockInCycle == 2;
        std::fill_n(slot->mBuffer, 512, 1.0f);
        alternating.voice->commit(slot);
        return ZIRK_OK;
    };
    core->setInternalCallback(0, commitAlternating, &alternating);
    waitForMixedFrames(512 * 24);
    core->setInternalCallback(0, nullptr, nullptr);
    ASSERT_EQ(system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    const Samples left = device.played.left(), right = device.played.right();
    const size_t firstFrame = size_t(std::find(left.begin(), left.end(), 1.0f) - left.begin());
    ASSERT_GT(left.size(), firstFrame + 512 * 16);
    for (size_t i = 0; i < 512 * 16; ++i)
    {
        // The gain is 1 while a sound plays. In the next block, it falls to 0 in 64 frames.
        const float linearFade = i / 512 % 2 ? float(std::max(63 - int(i % 512), 0)) / 64 : 1.0f;
        const float expected = linearFade * linearFade * (3 - 2 * linearFade);
        ASSERT_NEAR(left[firstFrame + i], i / 512 % 4 < 2 ? expected : 0, 1e-6f) << i;
        ASSERT_NEAR(right[firstFrame + i], i / 512 % 4 < 2 ? 0 : expected, 1e-6f) << i;
    }
}
