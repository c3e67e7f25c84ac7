// The graph of units: in which order they run, when they are idle, how they are connected and disconnected, and the
// chains of effects on channels and groups.
#include "support/graph_rig.h"
#include "support/log_capture.h"

#include <algorithm>
#include <string>

namespace
{
constexpr int kBlock = 64;
constexpr uint64_t kSample = DSPClock::kUnity; // the duration of one sample on a unit's clock

// Returns `start`, `start` + 1 and so on, so that the value of each sample shows its position.
Samples countUp(int count, float start = 1.0f)
{
    Samples out;
    for (int i = 0; i < count; ++i)
        out.push_back(start + float(i));
    return out;
}
Signal inBothChannels(const Samples &samples)
{
    return stereo(samples, samples);
}

// Returns the names of the units from `unit` down to the source, without a separator.
std::string namesInChain(const DSPI *unit)
{
    std::string names;
    while (unit)
    {
        names += unit->name();
        DSPI *below = nullptr;
        const_cast<DSPI *>(unit)->getInput(0, &below, nullptr, true);
        unit = below;
    }
    return names;
}
} // namespace

TEST(Graph, AddsTheInputsOfAUnit)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *firstInput = rig.effect(), *secondInput = rig.effect();
    const Samples firstSound = countUp(2 * kBlock), secondSound = countUp(2 * kBlock, 1000.0f);
    head->addInput(firstInput);
    head->addInput(secondInput);
    firstInput->addInput(rig.source(inBothChannels(firstSound)));
    secondInput->addInput(rig.source(inBothChannels(secondSound)));
    const Signal out = rig.render(head, 3);
    for (int i = 0; i < 2 * kBlock; ++i)
        ASSERT_EQ(out.left()[i], firstSound[i] + secondSound[i]) << i;
    EXPECT_EQ(out.right(2 * kBlock), silence(kBlock));
}

TEST(Graph, RunsAUnitOnlyOncePerBlockEvenIfItFeedsSeveralUnits)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *muted = rig.effect(), *audible = rig.effect();
    DSPI *source = rig.source(inBothChannels(countUp(2 * kBlock)));
    head->addInput(muted);
    head->addInput(audible);
    muted->addInput(source);
    audible->addInput(source);
    muted->setWetDryMix(1.0f, 0.0f, 0.0f); // must not mute the source's buffer, which `audible` reads, too
    EXPECT_EQ(rig.render(head, 2).left(kBlock), countUp(kBlock, 1.0f + kBlock));
}

TEST(Graph, AUnitIsHeardExactlyFromTheStartToTheEndOfItsDelayWindow)
{
    struct Case
    {
        int start, end; // in samples; 0: no limit
    };
    for (const Case window : {Case{10, 30}, {0, 70}, {100, 0}, {64, 128}, {63, 65}, {50, 50}, {1, 0}})
    {
        GraphRig rig(kBlock);
        DSPI *head = rig.effect(), *delayed = rig.effect(), *source = rig.source(inBothChannels(countUp(4 * kBlock)));
        head->addInput(delayed);
        delayed->addInput(source);
        EXPECT_EQ(delayed->setDelay(window.start * kSample, window.end * kSample, false), ZIRK_OK);
        const Samples out = rig.render(head, 4).left();
        Samples expected = silence(4 * kBlock);
        for (int i = window.start; i < (window.end ? window.end : 4 * kBlock); ++i)
            expected[i] = float(i - window.start + 1); // the clock of the source is stopped until the start
        EXPECT_EQ(out, expected) << window.start << " to " << window.end;
    }
}

TEST(Graph, WhenTheDelayWindowOfAUnitEndsItsInputsEndToo)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *delayed = rig.effect(), *source = rig.source(inBothChannels(countUp(4 * kBlock)));
    head->addInput(delayed);
    delayed->addInput(source);
    delayed->setDelay(0, 100 * kSample, true);
    rig.render(head);
    EXPECT_FALSE(source->mJob.mEnded);
    rig.render(head);
    EXPECT_TRUE(delayed->mJob.mEnded);
    EXPECT_TRUE(source->mJob.mEnded);
    EXPECT_EQ(delayed->setDelay(100 * kSample, 50 * kSample, false), ZIRK_ERR_BAD_ARGUMENT);
}

TEST(Graph, ThePitchOfAUnitIsTheSpeedOfItsClockAndOfTheClocksBelow)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *halfSpeed = rig.effect(), *source = rig.source(inBothChannels(countUp(8 * kBlock)));
    head->addInput(halfSpeed);
    halfSpeed->addInput(source);
    halfSpeed->setPitch(0.5f);
    source->setPitch(4.0f);
    rig.render(head, 3);
    // The clocks at the start of the third block. The source has the speed 0.5 * 4.
    EXPECT_EQ(head->mJob.mClock, 2 * kBlock * kSample);
    EXPECT_EQ(halfSpeed->mJob.mClock, kBlock * kSample);
    EXPECT_EQ(source->mJob.mClock, 4 * kBlock * kSample);
    halfSpeed->setPitch(0.0f); // also stops the clocks of all units that feed this unit
    const uint64_t stoppedClock = source->mJob.mClockNext;
    EXPECT_EQ(rig.render(head, 2).left(), silence(2 * kBlock));
    EXPECT_EQ(source->mJob.mClockNext, stoppedClock);
}

TEST(Graph, RunsOnlyActiveUnitsAndTheirInputs)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *effect = rig.effect(), *source = rig.source(inBothChannels(countUp(2 * kBlock)));
    head->addInput(effect);
    effect->addInput(source);
    effect->setActive(false);
    EXPECT_EQ(rig.render(head, 3).left(), silence(3 * kBlock));
    effect->setActive(true);
    EXPECT_EQ(rig.render(head, 2).left(), countUp(2 * kBlock)) << "the source has waited";
}

TEST(Graph, SendsDoNotMakeTheirSourceRun)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *sendReceiver = rig.effect(), *effect = rig.effect(),
         *source = rig.source(inBothChannels(countUp(8 * kBlock)));
    head->addInput(sendReceiver);
    sendReceiver->addInput(source, nullptr, ZIRK_DSPCONNECTION_TYPE_SEND);
    EXPECT_EQ(rig.render(head).left(), silence(kBlock));
    // The source runs if another unit needs it. In each block, the source runs before the unit that receives the send,
    // so the send is heard without a delay.
    head->addInput(effect);
    effect->addInput(source);
    const Samples out = rig.render(head).left();
    for (int i = 0; i < kBlock; ++i)
        ASSERT_EQ(out[i], 2.0f * float(i + 1)) << i;
}

// A unit that has only a `read` callback can't report that it is idle. So the engine counts such a unit as idle after
// ten seconds of silence. Otherwise, an event with such an effect would never end.
TEST(Graph, CountsAUnitAsIdleAfterTenSecondsOfSilence)
{
    GraphRig rig(512);
    ZIRK_DSP_DESCRIPTION copy = rig.describe("copy");
    copy.read = [](ZIRK_DSP_STATE *, float *in, float *out, unsigned int length, int channels, int *)
    {
        std::copy_n(in, length * channels, out);
        return ZIRK_OK;
    };
    DSPI *head = rig.unit(&copy);
    head->addInput(rig.source(inBothChannels(constant(0.5f, 512))));
    EXPECT_EQ(rig.render(head).left(), constant(0.5f, 512));
    rig.render(head, 900); // a little less than ten seconds
    EXPECT_FALSE(head->mJob.is(DSP_IDLE)) << "an echo may last as long";
    rig.render(head, 50);
    EXPECT_TRUE(head->mJob.is(DSP_IDLE));
    head->addInput(rig.source(inBothChannels(constant(0.25f, 512))));
    EXPECT_EQ(rig.render(head).left(), constant(0.25f, 512));
}

// The unit gets its own previous block as input, so it repeats the sound of the first block forever.
TEST(Graph, AUnitThatFeedsItselfGetsItsPreviousBlock)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *repeater = rig.effect();
    head->addInput(repeater);
    repeater->addInput(rig.source(inBothChannels(countUp(kBlock))));
    repeater->addInput(repeater);
    for (int block = 0; block < 4; ++block)
        EXPECT_EQ(rig.render(head).left(), countUp(kBlock)) << block;
}

// When the format changes, the previous block, which the unit gets as input, still has the old format.
TEST(Graph, TheFormatOfAUnitThatFeedsItselfCanChange)
{
    GraphRig rig;
    ZIRK_DSP_DESCRIPTION description = rig.describe("read");
    description.read = [](ZIRK_DSP_STATE *, float *, float *out, unsigned int length, int channels, int *)
    {
        std::fill_n(out, length * channels, 1.0f);
        return ZIRK_OK;
    };
    DSPI *unit = rig.unit(&description), *head = rig.effect();
    EXPECT_EQ(unit->setChannelFormat(0, 6, ZIRK_SPEAKERMODE_5POINT1), ZIRK_OK);
    EXPECT_EQ(unit->addInput(unit), ZIRK_OK);
    EXPECT_EQ(head->addInput(unit), ZIRK_OK);
    rig.render(head);
    EXPECT_EQ(unit->setChannelFormat(0, 1, ZIRK_SPEAKERMODE_MONO), ZIRK_OK);
    rig.render(head); // in this block, the input of the unit still has six channels
    EXPECT_EQ(unit->mLastOutputChannels, 6);
    rig.render(head, 20);
    EXPECT_EQ(unit->mLastOutputChannels, 1);
}

TEST(Graph, LetsAHostsUnitWriteAnyNumberOfChannels)
{
    for (const int channels : {1, 3, 32})
    {
        GraphRig rig(kBlock);
        ZIRK_DSP_DESCRIPTION description = rig.describe("wide");
        description.userdata = const_cast<int *>(&channels);
        // Output channel n is the first input channel times n + 1.
        description.read =
            [](ZIRK_DSP_STATE *state, float *in, float *out, unsigned int length, int inChannels, int *outChannels)
        {
            *outChannels = *static_cast<int *>(static_cast<void *>(DSPI::from(state)->mUserData));
            for (unsigned int i = 0; i < length * unsigned(*outChannels); ++i)
                out[i] = in[i / unsigned(*outChannels) * unsigned(inChannels)] * float(i % unsigned(*outChannels) + 1);
            return ZIRK_OK;
        };
        DSPI *unit = rig.unit(&description), *head = rig.effect();
        unit->addInput(rig.source(mono(countUp(2 * kBlock))));
        head->addInput(unit);
        DSPConnectionI *connection = nullptr;
        head->getInput(0, nullptr, &connection);
        std::vector<float> matrix(2 * size_t(channels));
        matrix[0] = matrix.back() = 1; // first channel to the left speaker, last channel to the right one
        EXPECT_EQ(connection->setMixMatrix(matrix.data(), 2, channels, 0, 0, true), ZIRK_OK);
        const Signal out = rig.render(head, 2);
        for (int i = 0; i < 2 * kBlock; ++i)
        {
            ASSERT_EQ(out.left()[i], float(i + 1));
            ASSERT_EQ(out.right()[i], float(channels * (i + 1)));
        }
    }
}

// The unit outputs its sidechain, which must have as many channels as the unit's normal input.
TEST(Graph, ASidechainHasTheChannelCountOfTheInputInAnyOrderOfConnections)
{
    ZIRK_DSP_PARAMETER_DESC sidechain = {.type = ZIRK_DSP_PARAMETER_TYPE_DATA,
                                         .datadesc = {ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN}};
    ZIRK_DSP_PARAMETER_DESC *parameters[] = {&sidechain};
    ZIRK_DSP_DESCRIPTION description = GraphRig::describe("key");
    description.numparameters = 1;
    description.paramdesc = parameters;
    description.read = [](ZIRK_DSP_STATE *state, float *, float *out, unsigned int length, int channels, int *)
    {
        std::copy_n(state->sidechaindata, length * channels, out);
        return ZIRK_OK;
    };
    for (const bool hasMatrix : {false, true}) // the matrix makes the sidechain stereo, with the voice on the right
        for (const bool isSidechainFirst : {false, true})
        {
            GraphRig rig(kBlock);
            DSPI *unit = rig.unit(&description);
            const Samples musicSound = constant(0.1f, kBlock);
            DSPI *music = rig.source(hasMatrix ? mono(musicSound) : inBothChannels(musicSound)),
                 *voice = rig.source(mono(constant(1, kBlock)));
            DSPConnectionI *sidechainConnection = nullptr;
            if (!isSidechainFirst)
                unit->addInput(music);
            unit->addInput(voice, &sidechainConnection, ZIRK_DSPCONNECTION_TYPE_SIDECHAIN);
            if (isSidechainFirst)
                unit->addInput(music);
            float matrix[] = {0, 0, 1, 0};
            EXPECT_EQ(hasMatrix ? sidechainConnection->setMixMatrix(matrix, 2, 2, 0) : ZIRK_OK, ZIRK_OK);
            // The default gain from mono to stereo, and from stereo to mono. With the matrix, the stereo sidechain
            // becomes mono like the music, and the mono output becomes stereo.
            constexpr float kHalfPower = 0.7071f;
            EXPECT_NEAR(rig.render(unit).right().back(), hasMatrix ? kHalfPower * kHalfPower : kHalfPower, 1e-5f)
                << isSidechainFirst;
        }
}

TEST(Graph, PlaysAGeneratorThatSetsNoChannelCount)
{
    GraphRig rig(kBlock);
    ZIRK_DSP_DESCRIPTION description = GraphRig::describe("ones");
    description.numinputbuffers = 0;
    description.process = [](ZIRK_DSP_STATE *, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *,
                             ZIRK_DSP_BUFFER_ARRAY *out, bool, ZIRK_DSP_PROCESS_OPERATION operation)
    {
        if (operation == ZIRK_DSP_PROCESS_PERFORM)
            std::fill_n(out->buffers[0], length * out->buffernumchannels[0], 1.0f);
        return ZIRK_OK;
    };
    DSPI *unit = rig.unit(&description);
    rig.render(unit);
    unit->setChannelFormat(0, 0, ZIRK_SPEAKERMODE_STEREO);
    EXPECT_EQ(rig.render(unit).right(), constant(1.0f, kBlock));
}

TEST(Graph, AUnitWhoseCallbackFailsIsSilent)
{
    GraphRig rig(kBlock);
    ZIRK_DSP_DESCRIPTION description = GraphRig::describe("broken");
    description.read = [](ZIRK_DSP_STATE *, float *, float *out, unsigned int, int, int *)
    {
        out[0] = 1000;
        return ZIRK_ERR_NO_MEMORY;
    };
    DSPI *unit = rig.unit(&description);
    unit->addInput(rig.source(inBothChannels(countUp(3 * kBlock))));
    LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
    EXPECT_EQ(rig.render(unit).left(), silence(kBlock));
    EXPECT_TRUE(log.contains("assertion: 'result == ZIRK_OK' failed"));
    log.clear();
    EXPECT_EQ(rig.render(unit, 2).left(), silence(2 * kBlock));
    EXPECT_TRUE(log.contains("assertion: 'result == ZIRK_OK' failed"));
}

TEST(Graph, StopsAnEffectOneBlockAfterItsInput)
{
    GraphRig rig(kBlock);
    static int readCalls;
    readCalls = 0;
    ZIRK_DSP_DESCRIPTION description = GraphRig::describe("count");
    description.read = [](ZIRK_DSP_STATE *, float *in, float *out, unsigned int length, int channels, int *)
    {
        ++readCalls;
        std::copy_n(in, length * channels, out);
        return ZIRK_OK;
    };
    description.processquery = GraphRig::runOneMoreBlock;
    DSPI *head = rig.effect(), *effect = rig.unit(&description);
    head->addInput(effect);
    effect->addInput(rig.source(inBothChannels(countUp(kBlock))));
    rig.render(head);
    EXPECT_FALSE(effect->mJob.is(DSP_IDLE));
    rig.render(head, 5);
    EXPECT_TRUE(effect->mJob.is(DSP_IDLE));
    EXPECT_EQ(readCalls, 2); // one call with the input, and one after its end
}

TEST(Graph, MixesTheWetAndTheDrySignalOfAUnit)
{
    ZIRK_DSP_DESCRIPTION description = GraphRig::describe("double");
    description.read = [](ZIRK_DSP_STATE *, float *in, float *out, unsigned int length, int channels, int *)
    {
        for (unsigned int i = 0; i < length * channels; ++i)
            out[i] = 2.0f * in[i];
        return ZIRK_OK;
    };
    struct Case
    {
        // Gains of the unit's input, of its output, and of the unprocessed signal; and the level that results.
        float pre, post, dry, expected;
    };
    for (const Case mix : {Case{1, 1, 0, 2}, {0.5, 1, 0, 1}, {1, 0.25, 1, 1.5}, {0.5, 0.5, 0.5, 1}, {0, 0, 0, 0}})
        for (const int blockLength : {kBlock, kBlock / 4}) // in short blocks, a ramp continues in the next blocks
        {
            GraphRig rig(blockLength);
            DSPI *head = rig.effect(), *unit = rig.unit(&description);
            head->addInput(unit);
            unit->addInput(rig.source(inBothChannels(constant(1.0f, 4 * kBlock))));
            rig.render(head);
            unit->setWetDryMix(mix.pre, mix.post, mix.dry);
            const Samples out = rig.render(head, 2 * kBlock / blockLength).left();
            EXPECT_EQ(Samples(out.begin() + kBlock, out.end()), constant(mix.expected, kBlock));
            for (int i = 0; i < kBlock; ++i) // each gain ramps in a straight line
            {
                const auto gain = [i](float from, float to) { return from + (to - from) * float(i) / kBlock; };
                ASSERT_NEAR(out[i], 2.0f * gain(1, mix.pre) * gain(1, mix.post) + gain(0, mix.dry), 1e-5f) << i;
            }
        }
}

TEST(Graph, AUnitThatOverwritesItsInputsDoesNotChangeTheInputsOfOtherUnits)
{
    ZIRK_DSP_PARAMETER_DESC sidechain = {.type = ZIRK_DSP_PARAMETER_TYPE_DATA,
                                         .datadesc = {ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN}};
    ZIRK_DSP_PARAMETER_DESC *parameters[] = {&sidechain};
    ZIRK_DSP_DESCRIPTION description = GraphRig::describe("mute");
    description.numparameters = 1;
    description.paramdesc = parameters;
    description.read = [](ZIRK_DSP_STATE *state, float *in, float *out, unsigned int length, int channels, int *)
    {
        for (float *samples : {in, state->sidechaindata, out})
            std::fill_n(samples, length * channels, 0.0f);
        return ZIRK_OK;
    };
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *overwritingUnit = rig.unit(&description);
    DSPI *music = rig.source(inBothChannels(constant(1, 3 * kBlock))),
         *voice = rig.source(inBothChannels(constant(4, 3 * kBlock)));
    head->addInput(overwritingUnit);
    overwritingUnit->addInput(music);
    overwritingUnit->addInput(voice, nullptr, ZIRK_DSPCONNECTION_TYPE_SIDECHAIN);
    overwritingUnit->setWetDryMix(1, 1, 2);
    for (DSPI *source : {music, voice})
    {
        DSPI *other = rig.effect();
        head->addInput(other);
        other->addInput(source);
    }
    // Twice the dry input, and both sources through the other units.
    EXPECT_EQ(rig.render(head, 3).left(2 * kBlock), constant(2 + 1 + 4, kBlock));
}

TEST(Graph, InsertsAndMovesUnitsInAChain)
{
    struct Case
    {
        char unitName;
        int oldIndex, newIndex; // places in the chain; old index -1: the unit is new
        const char *expected;   // the names from the head down; null: the call must fail and change nothing
    };
    // The chain is "abc". The output "o" has "a" as its input, and the source "s" feeds "c".
    for (const Case step : {Case{'x', -1, 0, "oxabcs"},
                            {'x', -1, 1, "oaxbcs"},
                            {'x', -1, 3, "oabcxs"},
                            {'a', 0, 1, "obacs"},
                            {'a', 0, 2, "obcas"},
                            {'c', 2, 0, "ocabs"},
                            {'c', 2, 1, "oacbs"},
                            {'b', 1, 0, "obacs"},
                            {'b', 0, 2, nullptr},
                            {'a', 2, 1, nullptr}})
    {
        GraphRig rig(kBlock);
        LogCapture log;
        const Samples samples = countUp(2 * kBlock);
        DSPI *output = rig.effect("o"), *insertedUnit = step.unitName == 'x' ? rig.effect("x") : nullptr;
        DSPI *lowest = output, *chainHead = nullptr;
        for (const char *name : {"a", "b", "c"})
        {
            DSPI *below = rig.effect(name);
            lowest->addInputInTree(below);
            chainHead = chainHead ? chainHead : below;
            insertedUnit = step.unitName == *name ? below : insertedUnit;
            lowest = below;
        }
        DSPI *source = rig.source(inBothChannels(samples));
        lowest->addInputInTree(source);
        source->mRegistration.mName = "s";
        rig.render(output);
        const uint64_t chainClock = chainHead->mJob.mClockNext;

        EXPECT_EQ(chainHead->addInputChainAt(insertedUnit, step.oldIndex, step.newIndex), ZIRK_OK);
        EXPECT_EQ(namesInChain(output), step.expected ? step.expected : "oabcs")
            << step.unitName << step.oldIndex << step.newIndex;
        EXPECT_EQ(log.contains("incorrect old index"), !step.expected);
        EXPECT_EQ(rig.render(output).left(), Samples(samples.begin() + kBlock, samples.end()));
        const uint64_t startClock = step.oldIndex < 0 ? uint64_t(insertedUnit->mJob.mClock) : chainClock;
        EXPECT_EQ(startClock, chainClock) << "a new unit gets the clock of its chain";
    }
}

TEST(Graph, RemovingUnitsFromAChainConnectsTheUnitsAboveAndBelow)
{
    GraphRig rig(kBlock);
    DSPI *a = rig.effect("a"), *b = rig.effect("b"), *c = rig.effect("c"), *d = rig.effect("d");
    DSPConnectionI *connectionToA = nullptr;
    a->addInputInTree(b, &connectionToA);
    b->addInputInTree(c);
    c->addInputInTree(d);
    connectionToA->setMix(0.25f);
    EXPECT_EQ(b->removeToInclusive(c), ZIRK_OK);
    EXPECT_EQ(namesInChain(a), "ad");
    EXPECT_EQ(namesInChain(b), "bc") << "the removed units stay connected";
    DSPConnectionI *remaining = nullptr;
    a->getInput(0, nullptr, &remaining);
    EXPECT_EQ(remaining, connectionToA);
    EXPECT_EQ(remaining->mVolume, 0.25f);

    // The unit `d` has two inputs, `b` and `e`, and feeds `t`. When `d` is removed, `b` and `e` must feed `t`.
    DSPI *e = rig.effect("e"), *t = rig.effect("t");
    t->addInputInTree(d);
    d->addInputInTree(b);
    d->addInputInTree(e);
    d->disconnectFrom(a); // not connected: nothing happens
    a->disconnectAll(true, false);
    EXPECT_EQ(d->removeToInclusive(d), ZIRK_OK);
    int inputCount = 0;
    t->getNumInputs(inputCount);
    EXPECT_EQ(inputCount, 2);

    // If a unit has several inputs and feeds several units, it isn't clear which of them to connect. So the call only
    // logs a warning.
    LogCapture log;
    DSPI *hub = rig.effect("hub");
    for (DSPI *unit : {rig.effect(), rig.effect()})
    {
        unit->addInputInTree(hub);
        hub->addInputInTree(rig.effect());
    }
    hub->removeToInclusive(hub);
    hub->getNumInputs(inputCount);
    EXPECT_EQ(inputCount, 2);
    EXPECT_TRUE(log.contains("Function was called on DSP (hub) with multiple outputs (2) AND inputs (2)."));
}

// `above`, `unit` and the two sounds are a chain. The host has also connected `unit` with a generator, with a meter and
// with itself. When `unit` is removed from the chain, only the connections of the chain must change.
TEST(Graph, AUnitThatIsRemovedFromAChainKeepsTheHostsConnections)
{
    GraphRig rig(kBlock);
    DSPI *above = rig.effect("above"), *unit = rig.effect("unit"), *meter = rig.effect("meter");
    DSPI *generator = rig.source(inBothChannels(countUp(1))), *sounds[] = {rig.effect("a"), rig.effect("b")};
    above->addInputInTree(unit);
    unit->addInput(generator);
    unit->addInput(unit);
    meter->addInput(unit);
    for (DSPI *sound : sounds)
        unit->addInputInTree(sound);
    EXPECT_EQ(unit->removeToInclusive(unit), ZIRK_OK);
    const auto namesOfInputs = [](DSPI *receiver)
    {
        std::string names;
        DSPI *input = nullptr;
        for (int i = 0; receiver->getInput(i, &input) == ZIRK_OK; ++i)
            names += std::string(input->name()) + " ";
        return names;
    };
    EXPECT_EQ(namesOfInputs(above), "a b ");
    EXPECT_EQ(namesOfInputs(unit), "source unit ");
    EXPECT_EQ(namesOfInputs(meter), "unit ");
    // The unit is no longer part of a chain, so moving it within a chain has no effect.
    unit->addInputChainAt(unit, 0, 0);
    EXPECT_EQ(namesOfInputs(unit), "source unit ");
}

TEST(Graph, RefusesInvalidConnections)
{
    GraphRig rig(kBlock);
    LogCapture log;
    DSPI *effect = rig.effect(), *source = rig.source(inBothChannels(countUp(1)));
    EXPECT_EQ(source->addInput(effect), ZIRK_ERR_DSP_CONNECT);
    EXPECT_TRUE(log.contains("Tried to connect a unit (pass) to a unit with 0 input buffers (source)"));
    EXPECT_EQ(effect->addInput(nullptr), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(effect->addInput(source, nullptr, ZIRK_DSPCONNECTION_TYPE_PREALLOCATED), ZIRK_ERR_BAD_ARGUMENT);
    DSPConnectionI *connection = nullptr;
    EXPECT_EQ(effect->addInput(source, &connection), ZIRK_OK);
    EXPECT_EQ(effect->addInput(source, &connection, ZIRK_DSPCONNECTION_TYPE_PREALLOCATED), ZIRK_ERR_BAD_ARGUMENT);
    int inputCount = 0;
    EXPECT_EQ(effect->getNumInputs(inputCount), ZIRK_OK);
    EXPECT_EQ(inputCount, 1) << "the query includes connections that are still in the queue";
    DSPI *input = effect;
    EXPECT_EQ(effect->getInput(1, &input), ZIRK_ERR_DSP_UNIT_MISSING);
    EXPECT_EQ(input, nullptr);
    EXPECT_EQ(effect->getInput(-1, &input), ZIRK_ERR_DSP_UNIT_MISSING);
}

TEST(Graph, ConnectingOrDisconnectingAPlayingUnitDoesNotClick)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *effect = rig.effect(),
         *source = rig.source(inBothChannels(constant(1.0f, 100 * kBlock)));
    head->addInput(effect);
    effect->addInput(source);
    EXPECT_EQ(rig.render(head).left().front(), 1) << "a sound that starts now keeps its attack";
    float lastSample = 1;
    for (const ZIRK_DSPCONNECTION_TYPE type : {ZIRK_DSPCONNECTION_TYPE_STANDARD, ZIRK_DSPCONNECTION_TYPE_SEND})
        for (const float level : {2.0f, 1.0f})
        {
            EXPECT_EQ(level == 2 ? head->addInput(source, nullptr, type) : head->disconnectFrom(source), ZIRK_OK);
            for (const float sample : rig.render(head, 2).left())
                ASSERT_LE(std::abs(sample - std::exchange(lastSample, sample)), 1.5f / kRampSamples)
                    << type << " " << level;
            EXPECT_EQ(lastSample, level);
        }
}

// The samples alternate between 1 and -1, so the fade-in must scale each of them. An offset that ramps to 0 would only
// remove the step at the start.
TEST(Graph, ANewConnectionFadesInEvenTheHighestTone)
{
    GraphRig rig(kBlock);
    Samples treble;
    for (int i = 0; i < 4 * kBlock; ++i)
        treble.push_back(i % 2 ? -1.0f : 1.0f);
    DSPI *head = rig.effect(), *muted = rig.effect(), *source = rig.source(inBothChannels(treble));
    DSPConnectionI *connection = nullptr;
    head->addInput(muted, &connection);
    connection->setMix(0); // so that the source already runs, but is not heard
    muted->addInput(source);
    rig.render(head);
    head->addInput(source);
    const Samples out = rig.render(head).left();
    for (int i = 0; i < kBlock; ++i)
        EXPECT_NEAR(out[i], treble[i] * float(i) / kRampSamples, 1e-5f) << i;
}

TEST(Graph, DisconnectingTwoUnitsIgnoresAConnectionBetweenOtherUnits)
{
    GraphRig rig(kBlock);
    DSPI *a = rig.effect(), *b = rig.effect(), *source = rig.effect();
    DSPConnectionI *connectionToA = nullptr, *connectionToB = nullptr;
    a->addInput(source, &connectionToA);
    b->addInput(source, &connectionToB);
    a->disconnectFrom(source, connectionToB);
    int connectionCount = 0;
    a->getNumInputs(connectionCount);
    EXPECT_EQ(connectionCount, 1);
    source->getNumOutputs(connectionCount);
    EXPECT_EQ(connectionCount, 2);
    // The mixer executes the next four commands later. The first one frees the connection, so the other three must do
    // nothing.
    b->disconnectFrom(source, connectionToB);
    connectionToB->setMix(0.5f);
    const float matrix[] = {1, 0, 0, 1};
    connectionToB->setMixMatrix(matrix, 2, 2, 0, 64, true);
    b->disconnectFrom(source, connectionToB);
    source->getNumOutputs(connectionCount);
    EXPECT_EQ(connectionCount, 1);
}

// The mixer must not visit the units with a recursive function, which would need too much stack for so many units.
TEST(Graph, RunsAChainOfFiftyThousandUnits)
{
    GraphRig rig(kBlock);
    constexpr int kUnits = 50000;
    DSPI *head = rig.effect(), *lowest = head;
    for (int i = 0; i < kUnits; ++i)
    {
        DSPI *below = rig.effect();
        lowest->addInput(below);
        lowest = below;
    }
    lowest->addInput(rig.source(inBothChannels(countUp(kBlock))));
    EXPECT_EQ(rig.render(head).left(), countUp(kBlock));
    EXPECT_EQ(rig.mJobs.mNumJobs, kUnits + 2);
}

TEST(Graph, RebuildsTheJobListOnlyWhenTheGraphChanges)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *source = rig.source(inBothChannels(countUp(100 * kBlock)));
    DSPConnectionI *connection = nullptr;
    head->addInput(source, &connection);
    rig.render(head);
    EXPECT_TRUE(rig.mJobs.mRebuilt);
    connection->setMix(0.5f);
    source->setDelay(10 * kSample, 0, false); // this start is in the past, so nothing changes
    rig.render(head, 2);
    EXPECT_FALSE(rig.mJobs.mRebuilt);
    source->setDelay(10 * kSample, 1000 * kSample, false);
    rig.render(head, 2);
    EXPECT_TRUE(rig.mJobs.mRebuilt) << "the new end time is still ahead";
}

// Besides the mixer's job list, each resampler has its own list of the units that feed it.
TEST(Graph, ASeparateJobListIsRebuiltWhenAUnitIsReleased)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *source = rig.source(inBothChannels(countUp(2 * kBlock)));
    head->addInputInTree(source);
    DSPJobList jobs;
    ASSERT_EQ(jobs.init(&rig, 4, 4), ZIRK_OK);
    const auto render = [&](uint32_t tick)
    {
        rig.flushDSPQueueCmd(true);
        SystemCrit graph(&rig, CRIT_DSP_GRAPH);
        DSPBufferHandle out;
        jobs.prepare(head, kBlock, tick);
        EXPECT_EQ(DSPI::read(jobs, kBlock, ZIRK_SPEAKERMODE_STEREO, 2, tick, &out), ZIRK_OK);
        return Signal{{out.get(), out.get() + 2 * kBlock}, 2}.left();
    };
    EXPECT_EQ(render(1), countUp(kBlock));
    source->release();
    rig.flushDSPQueueCmd(true);
    rig.update();
    render(2); // the value of the source's last frame fades out
    EXPECT_EQ(render(3), silence(kBlock)) << "the released unit isn't read";
}

TEST(Graph, ConvertsSurroundOutputToStereo)
{
    GraphRig rig(kBlock);
    Signal surround{{}, 6}; // front left and right, centre, low frequency, surround left and right
    for (int i = 0; i < kBlock; ++i)
        surround.samples.insert(surround.samples.end(), {0.1f, 0.2f, 0.4f, 9.0f, 0.01f, 0.02f});
    const Signal out = rig.render(rig.source(surround));
    EXPECT_NEAR(out.left()[kBlock - 1], 0.1f + 0.70711f * (0.4f + 0.01f), 1e-5f);
    EXPECT_NEAR(out.right()[0], 0.2f + 0.70711f * (0.4f + 0.02f), 1e-5f);
}

TEST(Graph, TheCallerGetsTheOutputEvenIfAnotherUnitAlsoReadsTheOutput)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect(), *feedback = rig.effect();
    head->addInput(rig.source(inBothChannels(constant(1.0f, 4 * kBlock))));
    head->addInput(feedback);
    feedback->addInput(head); // `feedback` gets the output of the previous block
    const Samples out = rig.render(head, 4).left();
    for (int i = 0; i < 4 * kBlock; ++i)
        ASSERT_EQ(out[i], float(i / kBlock + 1)) << i;
}

TEST(Unit, ReportsItsCPUTimeWithAndWithoutItsInputs)
{
    GraphRig rig(kBlock, ZIRK_SPEAKERMODE_STEREO, ZIRK_INIT_PROFILE_ENABLE);
    ZIRK_DSP_DESCRIPTION description = GraphRig::describe("slow");
    description.read = [](ZIRK_DSP_STATE *, float *, float *, unsigned int, int, int *)
    {
        unsigned int start = 0, now = 0;
        ZIRK_OS_Time_GetUs(&start);
        do
            ZIRK_OS_Time_GetUs(&now);
        while (now - start < 2000);
        return ZIRK_ERR_DSP_SILENCE;
    };
    DSPI *head = rig.effect(), *slow = rig.unit(&description);
    head->addInput(slow);
    rig.render(head);
    uint32_t ownUs = 0, withInputsUs = 0;
    EXPECT_EQ(slow->getCPUUsage(&ownUs, nullptr), ZIRK_OK);
    EXPECT_GE(ownUs, 2000u);
    EXPECT_EQ(head->getCPUUsage(&ownUs, &withInputsUs), ZIRK_OK);
    EXPECT_GE(withInputsUs, ownUs + 2000u);
    slow->setActive(false);
    head->addInput(head); // as its own input, the head must not be counted twice
    rig.render(head, 3);
    EXPECT_EQ(head->getCPUUsage(&ownUs, &withInputsUs), ZIRK_OK);
    EXPECT_EQ(withInputsUs, ownUs);

    GraphRig plain(kBlock);
    EXPECT_EQ(plain.effect()->getCPUUsage(&ownUs, nullptr), ZIRK_ERR_WRONG_TYPE);
}

TEST(Unit, AReleasedUnitIsInvalidImmediatelyAndFreedByTheNextUpdate)
{
    GraphRig rig(kBlock);
    static std::vector<int> releasedParameters; // indices of the parameters whose data were given back to the host
    releasedParameters.clear();
    ZIRK_DSP_PARAMETER_DESC data = {ZIRK_DSP_PARAMETER_TYPE_DATA, "Data"};
    ZIRK_DSP_PARAMETER_DESC *parameters[] = {&data};
    ZIRK_DSP_DESCRIPTION description = GraphRig::describe("keeper");
    description.numparameters = 1;
    description.paramdesc = parameters;
    description.setparameterdata = [](ZIRK_DSP_STATE *, int, void *, unsigned int) { return ZIRK_OK; };
    DSPI *head = rig.effect(), *unit = rig.unit(&description);
    unit->mCallback = [](ZIRK_DSP *, ZIRK_DSP_CALLBACK_TYPE, void *record)
    {
        releasedParameters.push_back(static_cast<ZIRK_DSP_DATA_PARAMETER_INFO *>(record)->index);
        return ZIRK_ERR_FORMAT; // the error must not stop the other callbacks
    };
    head->addInput(unit);
    int value = 0;
    EXPECT_EQ(unit->setParameterData(0, &value, sizeof value), ZIRK_OK);
    // The same parameter, with the bit DSPI::kDataByReference. The callback must get the index with this bit.
    EXPECT_EQ(unit->setParameterData(int(0x80000000), &value, sizeof value), ZIRK_OK);
    rig.render(head);

    DSPI *validated = nullptr;
    EXPECT_EQ(unit->release(), ZIRK_OK);
    EXPECT_EQ(DSPI::validate(unit, &validated, nullptr), ZIRK_ERR_BAD_HANDLE);
    EXPECT_TRUE(releasedParameters.empty());
    rig.render(head);
    rig.update();
    EXPECT_EQ(releasedParameters, (std::vector<int>{int(0x80000000), 0}));
    EXPECT_EQ(DSPI::validate(unit, &validated, nullptr), ZIRK_ERR_BAD_HANDLE) << "without reading freed memory";
    int inputCount = -1;
    head->getNumInputs(inputCount);
    EXPECT_EQ(inputCount, 0);
}

TEST(Unit, CannotBeReleasedWhileInAChainOrOwnedByTheSystem)
{
    GraphRig rig(kBlock);
    LogCapture log;
    DSPI *unit = rig.effect();
    unit->mJob.set(DSP_IN_CHAIN);
    EXPECT_EQ(unit->release(), ZIRK_ERR_DSP_STILL_LINKED);
    EXPECT_TRUE(log.contains("Failed to release because unit is still attached.  Use removeDSP function first."));
    unit->mJob.set(DSP_SYSTEM_OWNED);
    EXPECT_EQ(unit->release(), ZIRK_ERR_DSP_SYSTEM_OWNED);
    unit->mJob.set(DSP_IN_CHAIN | DSP_SYSTEM_OWNED, false);
}

TEST(CommandQueue, ExecutesAnyNumberOfCommandsInOrder)
{
    GraphRig rig(kBlock);
    DSPI *head = rig.effect();
    DSPConnectionI *connection = nullptr;
    head->addInput(rig.source(inBothChannels(constant(1.0f, 10 * kBlock))), &connection);
    for (int i = 0; i < 20000; ++i) // many more than fit into the queue at the same time
        EXPECT_EQ(connection->setMix(float(i % 7 + 1)), ZIRK_OK);
    rig.render(head);
    EXPECT_EQ(rig.render(head).left(), constant(float(19999 % 7 + 1), kBlock));
}
