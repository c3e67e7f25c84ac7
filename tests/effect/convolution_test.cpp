// Compares the output of the convolution reverb with the definition of a convolution: each input sample starts a copy
// of the impulse response, multiplied by the value of the sample.
#include "support/effect_rig.h"
#include "zirk_units.h"

#include <pthread.h>
#include <random>
#include <thread>

// An impulse response of decaying noise in the format that hosts use: 16-bit values, the first one being the number of
// channels.
static std::vector<int16_t> makeResponse(int channels, int frames)
{
    std::mt19937 random(5);
    std::uniform_real_distribution<float> noise(-1, 1);
    std::vector<int16_t> data = {int16_t(channels)};
    for (int i = 0; i < frames * channels; ++i)
        data.push_back(int16_t(6000 * noise(random) * std::exp(-3.0f * i / (frames * channels))));
    return data;
}
static void setResponse(EffectRig &rig, const std::vector<int16_t> &response, ZIRK_RESULT expectedResult = ZIRK_OK)
{
    std::vector<int16_t> copy = response;
    EXPECT_EQ(rig->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, copy.data(),
                                    (unsigned int)(copy.size() * 2)),
              expectedResult);
}

// One sample of an otherwise silent input signal.
struct Click
{
    int frame, channel; // channel 0 is left, 1 is right
    float level;
};
static Signal makeClicks(int frames, const std::vector<Click> &clicks)
{
    Signal out = {silence(frames * 2), 2};
    for (const Click &click : clicks)
        out.samples[click.frame * 2 + click.channel] = click.level;
    return out;
}
// Returns what the reverb must play on one channel if its input consists of `clicks`: the sum of the responses to all
// of them. `response` has the format of makeResponse(). The channels of the clicks are ignored.
static Samples convolve(const std::vector<int16_t> &response, int channel, const std::vector<Click> &clicks, int frames)
{
    const int channels = response[0];
    Samples out = silence(frames);
    for (const Click &click : clicks)
        for (int i = 0; i * channels + 1 < int(response.size()) && click.frame + i < frames; ++i)
            out[click.frame + i] += click.level * response[1 + i * channels + channel] / 32768.0f;
    return out;
}

// Each channel has an impulse response of its own. The reverb cuts long responses into parts: the lengths here need
// one, one, two and three parts, and the last part ends within a block. The engine's output is not a device, so the
// mixer waits for the reverb's threads.
TEST(ConvolutionReverb, PlaysTheConvolutionOfInputAndResponse)
{
    constexpr int kFrames = 512 * 110;
    const std::vector<Click> leftClicks = {{3, 0, 1}, {700, 0, -0.5f}, {2047, 0, 0.25f}, {9001, 0, 0.7f}};
    const std::vector<Click> rightClicks = {{511, 1, 0.3f}, {5000, 1, 0.8f}};
    std::vector<Click> allClicks = leftClicks;
    allClicks.insert(allClicks.end(), rightClicks.begin(), rightClicks.end());
    for (int length : {1, 1000, 6000, 40000})
    {
        const std::vector<int16_t> response = makeResponse(2, length);
        Signal previousOut;
        for (int threads : {1, 2, 3})
        {
            EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB, {.convolutionThreads = threads});
            setResponse(rig, response);
            rig->setParameterBool(ZIRK_DSP_CONVOLUTIONREVERB_LINKED, false);
            rig.play(makeClicks(kFrames, allClicks));
            const Signal out = rig.render(kFrames);
            EXPECT_LT(difference(out.left(), convolve(response, 0, leftClicks, kFrames)), 2e-6f)
                << threads << " " << length;
            EXPECT_LT(difference(out.right(), convolve(response, 1, rightClicks, kFrames)), 2e-6f)
                << threads << " " << length;
            EXPECT_TRUE(threads < 3 || out.samples == previousOut.samples)
                << "differs from the output with fewer threads,  " << length;
            previousOut = out;
        }
    }
}

// The response may have fewer or more channels than the sound. The dry sound must stay as it is.
TEST(ConvolutionReverb, KeepsTheChannelsOfTheDrySound)
{
    for (const ZIRK_SPEAKERMODE speakers : {ZIRK_SPEAKERMODE_STEREO, ZIRK_SPEAKERMODE_5POINT1})
        for (const int responseChannels : {1, 2})
            for (const bool linked : {false, true})
            {
                EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB, {.speakermode = speakers});
                setResponse(rig, makeResponse(responseChannels, 1000));
                rig->setParameterBool(ZIRK_DSP_CONVOLUTIONREVERB_LINKED, linked);
                rig->setParameterFloat(ZIRK_DSP_CONVOLUTIONREVERB_DRY_LEVEL, 0);
                rig->setParameterFloat(ZIRK_DSP_CONVOLUTIONREVERB_WET_LEVEL, -80);
                Signal in = {{}, speakers == ZIRK_SPEAKERMODE_STEREO ? 2 : 6};
                for (int i = 0; i < 2048 * in.channels; ++i)
                    in.samples.push_back(0.1f * float(i % in.channels));
                EXPECT_LT(difference(rig.process(in).samples, in.samples), 1e-6f)
                    << in.channels << " " << responseChannels;
            }
}

// Unless the dry sound is heard, a response with one channel makes one channel of any sound.
TEST(ConvolutionReverb, HasTheChannelsOfTheResponse)
{
    EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB);
    setResponse(rig, makeResponse(1, 1000));
    for (const auto &[dryLevel, expectedChannels] : {std::pair(-80, 1), std::pair(0, 2)})
    {
        rig->setParameterFloat(ZIRK_DSP_CONVOLUTIONREVERB_DRY_LEVEL, float(dryLevel));
        rig.process(constant(0.1f, 2048));
        ZIRK_DSP_METERING_INFO out = {};
        EXPECT_EQ(rig->setMeteringEnabled(false, true), ZIRK_OK);
        rig.process(constant(0.1f, 2048));
        EXPECT_EQ(rig->getMeteringInfo(nullptr, &out), ZIRK_OK);
        EXPECT_EQ(out.numchannels, expectedChannels) << dryLevel;
    }
}

// With mixer blocks of this length, the last part of the response would need a longer transform than FFT supports.
TEST(ConvolutionReverb, PlaysLongResponsesInLongBlocks)
{
    constexpr int kFrames = 4096 * 42;
    const std::vector<int16_t> response = makeResponse(2, 150000);
    const std::vector<Click> clicks = {{3, 0, 1}, {9001, 0, 0.7f}};
    for (int threads : {1, 3})
    {
        EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB, {.blockLength = 4096, .convolutionThreads = threads});
        setResponse(rig, response);
        rig->setParameterBool(ZIRK_DSP_CONVOLUTIONREVERB_LINKED, false);
        rig.play(makeClicks(kFrames, clicks));
        const Signal out = rig.engine().renderBlocks(kFrames / 4096);
        EXPECT_LT(difference(out.left(), convolve(response, 0, clicks, kFrames)), 1e-5f) << threads;
    }
}

// With mixer blocks of this length, the first part of the response would need a shorter transform than FFT supports.
TEST(ConvolutionReverb, PlaysResponsesInTheShortestBlocks)
{
    constexpr int kFrames = 4096;
    const std::vector<int16_t> response = makeResponse(2, 1000);
    const std::vector<Click> clicks = {{3, 0, 1}, {701, 0, 0.7f}};
    for (const unsigned int block : {4u, 8u})
        for (int threads : {1, 3})
        {
            EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB, {.blockLength = block, .convolutionThreads = threads});
            setResponse(rig, response);
            rig->setParameterBool(ZIRK_DSP_CONVOLUTIONREVERB_LINKED, false);
            rig.play(makeClicks(kFrames, clicks));
            const Signal out = rig.engine().renderBlocks(kFrames / int(block));
            EXPECT_LT(difference(out.left(), convolve(response, 0, clicks, kFrames)), 2e-6f) << block << " " << threads;
        }
}

// Games may set the response or run the mixer in a thread of their job system, and such threads have small stacks.
TEST(ConvolutionReverb, NeedsLittleStackForALongResponse)
{
    EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB, {.convolutionThreads = 1});
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    ASSERT_EQ(pthread_attr_setstacksize(&attributes, 128 * 1024), 0);
    const auto job = [](void *rig) -> void *
    {
        setResponse(*static_cast<EffectRig *>(rig), makeResponse(2, 100000));
        static_cast<EffectRig *>(rig)->process(constant(0.5f, 512 * 40));
        return nullptr;
    };
    pthread_t thread;
    ASSERT_EQ(pthread_create(&thread, &attributes, job, &rig), 0);
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}

// If the channels are linked, the response of each channel gets a mix of all input channels. When the host links or
// separates the channels, this must apply to all later input, even in the middle of one of the reverb's longer blocks.
TEST(ConvolutionReverb, ProcessesChannelsLinkedOrSeparately)
{
    constexpr int kFrames = 512 * 60, kChange = 512 * 5;
    const std::vector<int16_t> response = makeResponse(2, 20000);
    const auto render = [&](bool startsLinked, const std::vector<Click> &clicks)
    {
        EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB);
        setResponse(rig, response);
        rig->setParameterBool(ZIRK_DSP_CONVOLUTIONREVERB_LINKED, startsLinked);
        rig.play(makeClicks(kFrames, clicks));
        Signal out = rig.render(kChange);
        rig->setParameterBool(ZIRK_DSP_CONVOLUTIONREVERB_LINKED, !startsLinked);
        const Signal rest = rig.render(kFrames - kChange);
        out.samples.insert(out.samples.end(), rest.samples.begin(), rest.samples.end());
        return out;
    };
    const float mixShare =
        render(true, {{0, 0, 1}}).left()[0] / (response[1] / 32768.0f); // share of one channel in the mix
    EXPECT_GT(mixShare, 0.4f);

    // One click comes before the change, and one after it. While the channels are linked, a click on the left reaches
    // both responses, with the level mixShare.
    const Click earlyClick = {kChange - 100, 0, 1}, lateClick = {kChange + 100, 0, 0.5f};
    const Click earlyMixed = {earlyClick.frame, 0, mixShare}, lateMixed = {lateClick.frame, 0, 0.5f * mixShare};
    const Signal separateThenLinked = render(false, {earlyClick, lateClick}),
                 linkedThenSeparate = render(true, {earlyClick, lateClick});
    EXPECT_LT(difference(separateThenLinked.left(), convolve(response, 0, {earlyClick, lateMixed}, kFrames)), 2e-6f);
    EXPECT_LT(difference(separateThenLinked.right(), convolve(response, 1, {lateMixed}, kFrames)), 2e-6f);
    EXPECT_LT(difference(linkedThenSeparate.left(), convolve(response, 0, {earlyMixed, lateClick}, kFrames)), 2e-6f);
    EXPECT_LT(difference(linkedThenSeparate.right(), convolve(response, 1, {earlyMixed}, kFrames)), 2e-6f);
}

TEST(ConvolutionReverb, RefusesInvalidResponseData)
{
    EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB);
    const std::vector<int16_t> validResponse = makeResponse(1, 3000);
    setResponse(rig, validResponse);
    int16_t tooManyChannels[100] = {33}, noChannels[] = {0, 1}, negativeChannels[] = {-1, 1}, partOfAFrame[] = {2, 1};
    const struct
    {
        void *data;
        unsigned int length;
    } cases[] = {
        {tooManyChannels, 0}, {tooManyChannels, 1},  {tooManyChannels, 2}, {tooManyChannels, sizeof tooManyChannels},
        {noChannels, 4},      {negativeChannels, 4}, {partOfAFrame, 4}};
    for (const auto &test : cases)
        EXPECT_EQ(rig->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, test.data, test.length),
                  ZIRK_ERR_INTERNAL_FAULT)
            << test.length;

    // The reverb keeps the valid response until the host removes it.
    const Samples steady = constant(0.1f, 4096);
    EXPECT_GT(peak(rig.process(steady)), 0.01f);
    EXPECT_EQ(rig->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, nullptr, 0), ZIRK_OK);
    EXPECT_EQ(peak(rig.process(steady)), 0);
    rig->setParameterFloat(ZIRK_DSP_CONVOLUTIONREVERB_DRY_LEVEL, 0);
    rig->setParameterBool(ZIRK_DSP_CONVOLUTIONREVERB_LINKED, false);
    EXPECT_NEAR(rig.process(steady).back(), 0.1f, 1e-5f);
}

TEST(ConvolutionReverb, RefusesAResponseAtAnUnsupportedBlockLength)
{
    EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB, {.blockLength = 800}); // not a power of two
    setResponse(rig, makeResponse(2, 3000), ZIRK_ERR_NOT_SUPPORTED);
    EXPECT_EQ(rig->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, nullptr, 0), ZIRK_OK);
}

// The new response may have another number of channels, or there may be no new response. The sound of the old response
// must fade out.
TEST(ConvolutionReverb, DoesNotClickWhenTheResponseChanges)
{
    for (const int channels : {1, 2, 0})
    {
        EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB);
        std::vector<int16_t> oldResponse = {1}, newResponse = {int16_t(channels)};
        oldResponse.resize(6001, 100);
        newResponse.resize(size_t(1 + 3000 * channels), 100);
        setResponse(rig, oldResponse);
        const Samples steady = constant(0.1f, 48000);
        rig.play(stereo(steady, steady));
        float previousSample = rig.render(12288).left().back(), largestStep = 0;
        EXPECT_GT(previousSample, 1);
        if (channels)
            setResponse(rig, newResponse);
        else
            EXPECT_EQ(rig->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, nullptr, 0), ZIRK_OK);
        for (const float sample : rig.render(12288).left())
            largestStep = std::max(largestStep, std::abs(sample - std::exchange(previousSample, sample)));
        EXPECT_LT(largestStep, 0.06f) << channels;
    }
}

TEST(ConvolutionReverb, ForgetsItsTailWhenItIsReset)
{
    EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB);
    setResponse(rig, makeResponse(2, 40000));
    rig.play(makeClicks(512 * 80, {{0, 0, 1}, {512 * 8 + 5, 0, 1}}));
    EXPECT_GT(peak(rig.render(512 * 20).samples), 0.01f);
    rig->reset();
    rig.render(512); // the reverb fades out
    EXPECT_EQ(peak(rig.render(512 * 60).samples), 0);
}

// If the engine plays on a device, the mixer doesn't wait for the reverb's threads. Blocks that these threads finish
// too late must be dropped, and not be heard later.
TEST(ConvolutionReverb, RecoversWhenItsThreadsAreLate)
{
    EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB, {.isRealTime = true});
    setResponse(rig, makeResponse(2, 40000));
    Signal sound = {constant(0.1f, 512 * 100 * 2), 2};
    sound.samples.resize(512 * 600 * 2);
    rig.play(sound);
    EXPECT_GT(peak(rig.render(512 * 100).samples), 0.01f);
    setResponse(rig, makeResponse(2, 30000)); // a new response while the threads still work on the old one
    rig.render(512 * 200);
    EXPECT_LT(peak(rig.render(512 * 200).samples), 1e-6f);
}

// Only long responses need threads. All reverbs of a system share these threads.
TEST(ConvolutionReverb, StartsThreadsOnlyForLongResponses)
{
    const struct
    {
        int maxThreads, responseFrames, runningThreads; // maxThreads also counts the mixer thread
    } cases[] = {{3, 3000, 0}, {3, 10000, 1}, {3, 40000, 2}, {2, 40000, 1}, {1, 40000, 0}};
    for (const auto &test : cases)
    {
        static int runningThreads;
        runningThreads = 0;
        EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB, {.convolutionThreads = test.maxThreads});
        const auto countThreads = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE type, void *, void *, void *)
        {
            runningThreads += type == ZIRK_SYSTEM_CALLBACK_THREADCREATED ? 1 : -1;
            return ZIRK_OK;
        };
        rig.engine()->setCallback(countThreads,
                                  ZIRK_SYSTEM_CALLBACK_THREADCREATED | ZIRK_SYSTEM_CALLBACK_THREADDESTROYED);
        setResponse(rig, makeResponse(1, test.responseFrames));
        EXPECT_EQ(runningThreads, test.runningThreads) << test.maxThreads << " " << test.responseFrames;

        ZIRK::DSP *secondReverb = nullptr;
        ASSERT_EQ(rig.engine()->createDSPByType(ZIRK_DSP_TYPE_CONVOLUTIONREVERB, &secondReverb), ZIRK_OK);
        std::vector<int16_t> data = makeResponse(1, test.responseFrames);
        EXPECT_EQ(secondReverb->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, data.data(),
                                                 (unsigned int)(data.size() * 2)),
                  ZIRK_OK);
        EXPECT_EQ(runningThreads, test.runningThreads);
        EXPECT_EQ(secondReverb->release(), ZIRK_OK);
        rig.engine().renderBlocks(2); // the mixer removes the unit
        EXPECT_EQ(runningThreads, test.runningThreads);
        EXPECT_EQ(rig->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, nullptr, 0), ZIRK_OK);
        EXPECT_EQ(runningThreads, 0);
    }
}

// Two threads set the response at the same time. If the two calls disturb each other, the thread sanitizer or the
// address sanitizer reports an error.
TEST(ConvolutionReverb, TakesResponsesFromSeveralThreads)
{
    EffectRig rig(ZIRK_DSP_TYPE_CONVOLUTIONREVERB);
    std::thread secondThread(
        [&]
        {
            for (int i = 0; i < 100; ++i)
                EXPECT_EQ(rig->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, nullptr, 0), ZIRK_OK);
        });
    for (int i = 0; i < 100; ++i)
        setResponse(rig, makeResponse(2, 3000));
    secondThread.join();
}
