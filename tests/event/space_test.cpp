// 3D events: how their positions, directions and distances to the listeners affect the sound.
#include "support/event_runtime.h"
#include "support/log_capture.h"

#include <cfloat>
#include <gtest/gtest.h>
#include <zirk_dsp.h>

namespace
{
constexpr uint32_t kEvent = 100; // number of the tested event in the bank

// Returns the attributes of an event or listener that is at this position, does not move, and faces forward (positive
// z).
ZIRK_3D_ATTRIBUTES at(float x, float y, float z)
{
    return {{x, y, z}, {}, {0, 0, 1}, {0, 1, 0}};
}

// A runtime with one bank, to which each test adds its events.
class Scene
{
public:
    explicit Scene(ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_5POINT1, bool isRightHanded = false)
        : runtime(
              ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
              {.speakermode = mode,
               .flags = ZIRK_INITFLAGS(ZIRK_INIT_STREAM_FROM_UPDATE | (isRightHanded ? ZIRK_INIT_3D_RIGHTHANDED : 0))})
    {
    }

    // Adds an instrument to the bank. The instrument repeats a mono sound without end. Returns its number.
    uint32_t addEndlessInstrument(const EventItem &event, const InstrumentItem &item = {})
    {
        InstrumentItem looped = item;
        looped.loopCount = -1;
        return bank.instrument(bank.waveform(constant(0.5f, 4800)), event, looped);
    }
    // Puts the instrument at the start of the event's timeline, and adds the event to the bank.
    void addToBank(EventItem &event, uint32_t instrument)
    {
        event.triggered = {{instrument, 0, 48000}};
        event.sustainPoints = {480};
        bank.add(event);
    }
    // Creates an instance of the event, places it and starts it.
    ZIRK::Quorin::EventInstance *start(const ZIRK_3D_ATTRIBUTES &attributes, uint32_t event = kEvent)
    {
        ZIRK::Quorin::EventInstance *instance = runtime.create(event);
        EXPECT_EQ(instance->set3DAttributes(&attributes), ZIRK_OK);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        return instance;
    }
    // Renders some blocks, and returns the level of each speaker in the last frame.
    Samples renderLevels(int blocks = 10)
    {
        const Signal out = runtime.renderBlocks(blocks);
        return {out.samples.end() - out.channels, out.samples.end()};
    }

    EventBank bank;
    EventRuntime runtime;
};

// The level of a sound that is spread over several speakers with constant power.
double totalLevel(const Samples &speakerLevels)
{
    double sum = 0;
    for (const float level : speakerLevels)
        sum += level * level;
    return std::sqrt(sum);
}
} // namespace

TEST(Space, TheLengthOfAListenersDirectionVectorsHasNoEffect)
{
    Samples expected;
    for (const float scale : {1.0f, 1.1f, 100.0f, 1e-3f, 1e30f})
    {
        Scene scene;
        EventItem event{.number = kEvent, .effects = {scene.bank.panner(1, 50)}};
        scene.addToBank(event, scene.addEndlessInstrument(event));
        scene.runtime.load(scene.bank);
        ZIRK_3D_ATTRIBUTES listener = at(0, 0, 0);
        listener.forward = {0, 0, scale};
        listener.up = {0, scale, 0.2f * scale}; // not exactly at a right angle to `forward`, as in real games
        EXPECT_EQ(scene.runtime->setListenerAttributes(0, &listener), ZIRK_OK);
        scene.start(at(7, 0, 7));
        const Samples levels = scene.renderLevels();
        if (expected.empty())
            expected = levels;
        // The rolloff is the square of a straight line from 1 at distance 1 to 0 at distance 50.
        EXPECT_NEAR(totalLevel(levels), 0.5 * std::pow((50 - std::hypot(7, 7)) / 49, 2), 1e-3) << scale;
        for (size_t i = 0; i < levels.size(); ++i)
            EXPECT_NEAR(levels[i], expected[i], 1e-4f) << scale << ", speaker " << i;
    }
}

TEST(Space, TheLengthOfAnEventsDirectionVectorsHasNoEffect)
{
    Scene scene;
    EventItem event{.number = kEvent};
    event.parameters = {
        scene.bank.parameter({.name = "Facing", .maximum = 180, .kind = ZIRK_QUORIN_PARAMETER_TYPE_FACING})};
    scene.addToBank(event, scene.addEndlessInstrument(event));
    scene.runtime.load(scene.bank);
    ZIRK_3D_ATTRIBUTES attributes = at(0, -1, -1); // the listener is ahead of the event and above it, at 45 degrees
    attributes.forward = {0, 0, 10};
    for (const bool isPlacedBeforeStart : {true, false})
    {
        ZIRK::Quorin::EventInstance *instance = scene.start(isPlacedBeforeStart ? attributes : at(0, 0, 0));
        if (!isPlacedBeforeStart)
        {
            scene.renderLevels(2);
            EXPECT_EQ(instance->set3DAttributes(&attributes), ZIRK_OK);
        }
        scene.renderLevels(2);
        float facing = 0;
        EXPECT_EQ(instance->getParameterByName("Facing", nullptr, &facing), ZIRK_OK);
        EXPECT_NEAR(facing, 45, 0.01f) << isPlacedBeforeStart;
    }
}

// A global parameter has the same value for all events. So it can depend on the direction of the listener, but not on
// the position of an event.
TEST(Space, AGlobalParameterCanFollowTheListenersHeading)
{
    constexpr uint32_t kGlobal = 1; // flag of a parameter
    Scene scene;
    EventItem event{.number = kEvent};
    event.parameters = {scene.bank.parameter({.name = "Compass",
                                              .minimum = -180,
                                              .maximum = 180,
                                              .kind = ZIRK_QUORIN_PARAMETER_TYPE_LISTENER_HEADING,
                                              .flags = kGlobal})};
    scene.addToBank(event, scene.addEndlessInstrument(event));
    scene.runtime.load(scene.bank);
    for (const float degrees : {0.0f, 90.0f, -45.0f})
    {
        const float angle = degrees * float(M_PI) / 180;
        ZIRK_3D_ATTRIBUTES listener = at(3, 0, 5);
        listener.forward = {std::sin(angle), 0, std::cos(angle)};
        EXPECT_EQ(scene.runtime->setListenerAttributes(0, &listener), ZIRK_OK);
        scene.renderLevels(2);
        float heading = 0;
        EXPECT_EQ(scene.runtime->getParameterByName("Compass", nullptr, &heading), ZIRK_OK);
        EXPECT_NEAR(heading, degrees, 0.01f);
    }
}

// The host can set the maximum distance in the same game frame in which it starts the event, or later. The distance
// ratio is 0 at the minimum distance (1) and 1 at the maximum distance.
TEST(Space, TheDistanceRatioParameterUsesTheNewMaximumDistance)
{
    Scene scene;
    EventItem event{.number = kEvent, .maximumDistance = 20};
    event.parameters = {scene.bank.parameter({.name = "Ratio", .kind = ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE_RATIO})};
    scene.addToBank(event, scene.addEndlessInstrument(event));
    scene.runtime.load(scene.bank);
    ZIRK::Quorin::EventInstance *instance = scene.start(at(0, 0, 11));
    for (const float maximum : {101.0f, 41.0f}) // 101 before the first update, 41 after it
    {
        EXPECT_EQ(instance->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_MAXIMUMDISTANCE, maximum), ZIRK_OK);
        scene.renderLevels(2);
        float ratio = 0;
        EXPECT_EQ(instance->getParameterByName("Ratio", nullptr, &ratio), ZIRK_OK);
        EXPECT_NEAR(ratio, 10 / (maximum - 1), 1e-5f);
    }
}

TEST(Space, TheListenerBeginsWhereTheHostHasPlacedThatOfTheEngine)
{
    ZIRK::Quorin::System *runtime = nullptr;
    ZIRK::System *engine = nullptr;
    ASSERT_EQ(ZIRK::Quorin::System::create(&runtime), ZIRK_OK);
    ASSERT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    EXPECT_EQ(engine->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT), ZIRK_OK);
    const ZIRK_VECTOR place = {3, 0, 4};
    EXPECT_EQ(engine->set3DListenerAttributes(0, &place, nullptr, nullptr, nullptr), ZIRK_OK);
    ASSERT_EQ(runtime->initialize(32, ZIRK_QUORIN_INIT_NORMAL, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    ZIRK_3D_ATTRIBUTES listener = {};
    EXPECT_EQ(runtime->getListenerAttributes(0, &listener), ZIRK_OK);
    EXPECT_EQ(listener.position.z, 4);

    EventBank bank;
    EventItem event{.number = kEvent, .flags = 3}; // 3: the host may start the event, and the event doesn't end
    event.parameters = {
        bank.parameter({.name = "Distance", .maximum = 20, .kind = ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE})};
    bank.add(event);
    const std::string file = bank.bytes();
    const ZIRK_GUID id = guid(kEvent);
    ZIRK::Quorin::Bank *loadedBank = nullptr;
    ZIRK::Quorin::EventDescription *description = nullptr;
    ZIRK::Quorin::EventInstance *instance = nullptr;
    ASSERT_EQ(runtime->loadBankMemory(file.data(), int(file.size()), ZIRK_QUORIN_LOAD_MEMORY,
                                      ZIRK_QUORIN_LOAD_BANK_NORMAL, &loadedBank),
              ZIRK_OK);
    ASSERT_EQ(runtime->getEventByID(&id, &description), ZIRK_OK);
    ASSERT_EQ(description->createInstance(&instance), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(runtime->update(), ZIRK_OK);
    float distance = 0;
    EXPECT_EQ(instance->getParameterByName("Distance", nullptr, &distance), ZIRK_OK);
    EXPECT_NEAR(distance, 5, 1e-5f);
    EXPECT_EQ(runtime->release(), ZIRK_OK);
}

// Until the host sets other distances, an instance reports the minimum and maximum distance of its event. The instance
// need not play. Setting -1 removes the host's value again.
TEST(Space, AnInstanceReportsTheDistanceRangeOfItsEventOrOfTheHost)
{
    Scene scene;
    EventItem event{.number = kEvent, .minimumDistance = 2, .maximumDistance = 20};
    scene.addToBank(event, scene.addEndlessInstrument(event));
    scene.runtime.load(scene.bank);
    ZIRK::Quorin::EventInstance *instance = scene.runtime.create(kEvent);
    const auto expectRange = [&](float minimum, float maximum)
    {
        float reportedMinimum = 0, reportedMaximum = 0;
        EXPECT_EQ(instance->getMinMaxDistance(&reportedMinimum, &reportedMaximum), ZIRK_OK);
        EXPECT_EQ(reportedMinimum, minimum);
        EXPECT_EQ(reportedMaximum, maximum);
    };
    scene.renderLevels(1);
    expectRange(2, 20);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(instance->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_MAXIMUMDISTANCE, 40), ZIRK_OK);
    scene.renderLevels(2);
    expectRange(2, 40);
    EXPECT_EQ(instance->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_MAXIMUMDISTANCE, -1), ZIRK_OK);
    scene.renderLevels(1);
    expectRange(2, 20);
}

// All calls in one game frame take effect together, whatever their order. In this test, only one instance may play, and
// the one that is furthest from the listeners is refused. The second listener is at the same place as the new instance,
// but the instance's listener mask excludes this listener. So the new instance is refused: it is far from the first
// listener.
TEST(Space, TheInstanceLimitUsesThePositionSetInTheGameFrameOfTheStart)
{
    for (const bool isStartedBeforePlaced : {false, true})
    {
        Scene scene;
        EventItem event{
            .number = kEvent, .maxInstances = 1, .stealingMode = 4}; // 4: the furthest instance is stolen or refused
        scene.addToBank(event, scene.addEndlessInstrument(event));
        scene.runtime.load(scene.bank);
        EXPECT_EQ(scene.runtime->setNumListeners(2), ZIRK_OK);
        const ZIRK_3D_ATTRIBUTES farAttributes = at(100, 0, 0);
        EXPECT_EQ(scene.runtime->setListenerAttributes(1, &farAttributes), ZIRK_OK);
        ZIRK::Quorin::EventInstance *nearInstance = scene.start(at(5, 0, 0));
        scene.renderLevels();
        ZIRK::Quorin::EventInstance *farInstance = scene.runtime.create(kEvent);
        if (isStartedBeforePlaced)
        {
            EXPECT_EQ(farInstance->start(), ZIRK_OK);
        }
        EXPECT_EQ(farInstance->set3DAttributes(&farAttributes), ZIRK_OK);
        EXPECT_EQ(farInstance->setListenerMask(1), ZIRK_OK);
        if (!isStartedBeforePlaced)
        {
            EXPECT_EQ(farInstance->start(), ZIRK_OK);
        }
        scene.renderLevels();
        EXPECT_EQ(stateOf(nearInstance), ZIRK_QUORIN_PLAYBACK_SUSTAINING) << isStartedBeforePlaced;
        EXPECT_EQ(stateOf(farInstance), ZIRK_QUORIN_PLAYBACK_STOPPED) << isStartedBeforePlaced;
    }
}

// Games put unused events at the largest possible coordinates. They must be silent there, whatever direction the
// listener faces.
TEST(Space, AnEventAtTheLargestCoordinatesIsSilent)
{
    Scene scene(ZIRK_SPEAKERMODE_STEREO);
    EventItem event{.number = kEvent, .effects = {scene.bank.panner(1, 50)}};
    scene.addToBank(event, scene.addEndlessInstrument(event));
    scene.runtime.load(scene.bank);
    ZIRK_3D_ATTRIBUTES listener = at(0, 0, 0);
    listener.forward = {0.6f, 0, 0.8f};
    EXPECT_EQ(scene.runtime->setListenerAttributes(0, &listener), ZIRK_OK);
    ZIRK::Quorin::EventInstance *instance = scene.start(at(0, 0, 1));
    EXPECT_GT(totalLevel(scene.renderLevels()), 0.4);
    const ZIRK_3D_ATTRIBUTES largestCoordinates = at(FLT_MAX, FLT_MAX, FLT_MAX);
    EXPECT_EQ(instance->set3DAttributes(&largestCoordinates), ZIRK_OK);
    EXPECT_EQ(totalLevel(scene.renderLevels()), 0); // renderLevels() also checks that each update succeeds
    scene.start(largestCoordinates);
    EXPECT_EQ(totalLevel(scene.renderLevels()), 0);
}

// One event can play another in two ways: as a nested event inside an instrument, or with a command that starts the
// other event. In both cases only the listeners in the mask of the outer event hear the inner event.
TEST(Space, InnerEventsAndEventsStartedByCommandsInheritTheListenerMask)
{
    constexpr uint32_t kInner = 200;
    for (const bool isRightHanded : {false, true})
        for (const bool isNested : {false, true})
        {
            Scene scene(ZIRK_SPEAKERMODE_STEREO, isRightHanded);
            EventItem inner{.number = kInner, .effects = {scene.bank.panner(1, 50)}};
            scene.addToBank(inner, scene.addEndlessInstrument(inner));
            EventItem outer{.number = kEvent};
            constexpr uint32_t kStartEvent = 4; // kind of a command
            scene.addToBank(outer, isNested ? scene.bank.nested(kInner, outer)
                                            : scene.bank.command(kStartEvent, kInner, 0, outer));
            scene.runtime.load(scene.bank);
            EXPECT_EQ(scene.runtime->setNumListeners(2), ZIRK_OK);
            const ZIRK_3D_ATTRIBUTES farListener = at(1000, 0, 0), nearListener = at(0, 0, 0);
            EXPECT_EQ(scene.runtime->setListenerAttributes(0, &farListener), ZIRK_OK);
            EXPECT_EQ(scene.runtime->setListenerAttributes(1, &nearListener), ZIRK_OK);
            // Bit n of a mask stands for listener n. The event is at the place of listener 1 and far from listener 0.
            for (const uint32_t listenerMask : {1, 2})
            {
                ZIRK::Quorin::EventInstance *instance = scene.runtime.create(kEvent);
                EXPECT_EQ(instance->set3DAttributes(&nearListener), ZIRK_OK);
                EXPECT_EQ(instance->setListenerMask(listenerMask), ZIRK_OK);
                EXPECT_EQ(instance->start(), ZIRK_OK);
                EXPECT_NEAR(totalLevel(scene.renderLevels()), listenerMask == 2 ? 0.5 : 0, 1e-3)
                    << isRightHanded << isNested;
            }
        }
}

// In left-handed and right-handed worlds, positive x is on the right of a listener whose direction was never set. An
// instrument can have a 3D position at some distance in front of its event. If the event faces the same way as the
// listener and both are at the same place, the sound comes from the front.
TEST(Space, LeftAndRightAreNotSwappedInRightHandedWorlds)
{
    for (const bool isRightHanded : {false, true})
    {
        Scene scene(ZIRK_SPEAKERMODE_5POINT1, isRightHanded);
        EventItem placedEvent{.number = kEvent, .effects = {scene.bank.panner(1, 50)}};
        scene.addToBank(placedEvent, scene.addEndlessInstrument(placedEvent));
        EventItem innerEvent{.number = 200, .effects = {scene.bank.panner(1, 50)}};
        scene.addToBank(innerEvent, scene.addEndlessInstrument(innerEvent));
        EventItem outerEvent{.number = 300};
        const uint32_t entry = scene.bank.nested(200, outerEvent, {.isEntry = true});
        scene.addToBank(outerEvent, scene.bank.multi({entry}, outerEvent, 0, {.distance = 12}));
        scene.runtime.load(scene.bank);

        ZIRK::Quorin::EventInstance *instance = scene.start(at(11, 0, 0));
        const Samples levelsFromRight = scene.renderLevels();
        EXPECT_GT(levelsFromRight[1], 4 * levelsFromRight[0]) << isRightHanded;
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        scene.renderLevels();

        const ZIRK_3D_ATTRIBUTES origin = at(0, 0, 0);
        EXPECT_EQ(scene.runtime->setListenerAttributes(0, &origin), ZIRK_OK);
        scene.start(origin, 300);
        const Samples levelsFromFront = scene.renderLevels();
        EXPECT_GT(levelsFromFront[2], 0.1f) << "the centre speaker, " << isRightHanded;
        EXPECT_NEAR(levelsFromFront[4] + levelsFromFront[5], 0, 1e-4f)
            << "the speakers behind the listener, " << isRightHanded;
    }
}

// The event has no panner, but its instrument has a 3D position of its own. The event does not move after its start.
TEST(Space, AnInstrumentWithItsOwnPositionStartsWhereItsEventIs)
{
    Scene scene(ZIRK_SPEAKERMODE_STEREO);
    EventItem event{.number = kEvent};
    scene.addToBank(event, scene.addEndlessInstrument(event, {.distance = 0.001f}));
    scene.runtime.load(scene.bank);
    scene.start(at(10, 0, 0));
    const Samples levels = scene.renderLevels();
    EXPECT_GT(levels[1], 0.01f);
    EXPECT_NEAR(levels[0], 0, 1e-4f) << "the speaker on the other side";
}

TEST(Space, ThePitchFollowsTheSpeedsOfTheEventAndTheListener)
{
    Scene scene(ZIRK_SPEAKERMODE_STEREO);
    EventItem event{.number = kEvent, .dopplerScale = 100};
    scene.addToBank(event, scene.addEndlessInstrument(event));
    scene.runtime.load(scene.bank);
    ZIRK::Quorin::EventInstance *instance = scene.start(at(0, 0, 100));
    // The speed of sound is 340. Positive speeds lead away from the listener, who looks at the event. The factor is at
    // most 4, and never 0.
    const struct
    {
        float eventSpeed, listenerSpeed, pitch;
    } cases[] = {{0, 0, 1},     {-170, 0, 2}, {-306, 0, 4},   {-340, 0, 4},    {-600, 0, 4}, {340, 0, .5},
                 {0, 170, 1.5}, {0, 680, 3},  {0, -340, .25}, {-600, -600, 1}, {1360, 0, .2}};
    for (const auto &[eventSpeed, listenerSpeed, pitch] : cases)
    {
        ZIRK_3D_ATTRIBUTES attributes = at(0, 0, 100), listener = at(0, 0, 0);
        attributes.velocity.z = eventSpeed;
        listener.velocity.z = listenerSpeed;
        EXPECT_EQ(scene.runtime->setListenerAttributes(0, &listener), ZIRK_OK);
        EXPECT_EQ(instance->set3DAttributes(&attributes), ZIRK_OK);
        scene.renderLevels();
        float finalPitch = -1;
        EXPECT_EQ(instance->getPitch(nullptr, &finalPitch), ZIRK_OK);
        EXPECT_NEAR(finalPitch, pitch, 1e-4f * pitch) << eventSpeed << ", listener " << listenerSpeed;
    }
    // Nothing moves any more. The pitch is 1, although the weights of both listeners only add up to 0.5.
    EXPECT_EQ(scene.runtime->setNumListeners(2), ZIRK_OK);
    const ZIRK_3D_ATTRIBUTES position = at(0, 0, 100), listener = at(0, 0, 0);
    for (const int index : {0, 1})
    {
        EXPECT_EQ(scene.runtime->setListenerAttributes(index, &listener), ZIRK_OK);
        EXPECT_EQ(scene.runtime->setListenerWeight(index, 0.25f), ZIRK_OK);
    }
    EXPECT_EQ(instance->set3DAttributes(&position), ZIRK_OK);
    scene.renderLevels();
    float finalPitch = -1;
    EXPECT_EQ(instance->getPitch(nullptr, &finalPitch), ZIRK_OK);
    EXPECT_NEAR(finalPitch, 1, 1e-4f);
}

TEST(Space, ListenersWithWeight0AndRemovedListenersHearNothing)
{
    Scene scene(ZIRK_SPEAKERMODE_STEREO);
    EventItem event{.number = kEvent, .effects = {scene.bank.panner(1, 50)}};
    scene.addToBank(event, scene.addEndlessInstrument(event));
    scene.runtime.load(scene.bank);
    EXPECT_EQ(scene.runtime->setNumListeners(2), ZIRK_OK);
    const ZIRK_3D_ATTRIBUTES secondListener = at(100, 0, 0);
    EXPECT_EQ(scene.runtime->setListenerAttributes(1, &secondListener), ZIRK_OK);
    scene.start(secondListener);
    EXPECT_NEAR(totalLevel(scene.renderLevels()), 0.5, 1e-3);
    EXPECT_EQ(scene.runtime->setListenerWeight(1, 0), ZIRK_OK);
    EXPECT_EQ(totalLevel(scene.renderLevels()), 0) << "a weight of 0";
    EXPECT_EQ(scene.runtime->setListenerWeight(1, 1), ZIRK_OK);
    EXPECT_NEAR(totalLevel(scene.renderLevels()), 0.5, 1e-3);
    EXPECT_EQ(scene.runtime->setNumListeners(1), ZIRK_OK);
    EXPECT_EQ(totalLevel(scene.renderLevels()), 0) << "the listener was removed";
}

// An effect that supports only one listener gets a position straight ahead, at the distance of the closest listener.
TEST(Space, AnEffectForOneListenerGetsThePositionFromTheClosestOne)
{
    static ZIRK_VECTOR receivedPosition; // relative to the listener; for plugins, ahead is always positive z
    static ZIRK_DSP_PARAMETER_DESC parameter = {.type = ZIRK_DSP_PARAMETER_TYPE_DATA};
    static ZIRK_DSP_PARAMETER_DESC *parameters[] = {&parameter};
    parameter.datadesc.datatype = ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES;
    ZIRK_DSP_DESCRIPTION unit = {.sdkversion = ZIRK_DSP_SDK_VERSION, .name = "Placed", .numinputbuffers = 1};
    unit.numoutputbuffers = 1;
    unit.numparameters = 1;
    unit.paramdesc = parameters;
    unit.setparameterdata = [](ZIRK_DSP_STATE *, int, void *data, unsigned)
    {
        receivedPosition = static_cast<ZIRK_DSP_PARAMETER_3DATTRIBUTES *>(data)->relative.position;
        return ZIRK_OK;
    };
    for (const bool isRightHanded : {false, true})
        for (const float weightOfCloserListener : {0.0f, 1.0f})
        {
            Scene scene(ZIRK_SPEAKERMODE_STEREO, isRightHanded);
            EXPECT_EQ(scene.runtime->registerPlugin(&unit), ZIRK_OK);
            scene.runtime.renderBlocks(1);
            EventItem event{.number = kEvent, .effects = {scene.bank.plugin("Placed", {bytes(3u, uint16_t(0))})}};
            scene.addToBank(event, scene.addEndlessInstrument(event));
            scene.runtime.load(scene.bank);
            EXPECT_EQ(scene.runtime->setNumListeners(2), ZIRK_OK);
            const ZIRK_3D_ATTRIBUTES closerListener = at(29, 0, 0);
            EXPECT_EQ(scene.runtime->setListenerAttributes(1, &closerListener), ZIRK_OK);
            EXPECT_EQ(scene.runtime->setListenerWeight(1, weightOfCloserListener), ZIRK_OK);
            scene.start(at(30, 0, 0));
            scene.renderLevels(2);
            EXPECT_NEAR(receivedPosition.z, weightOfCloserListener > 0 ? 1 : 30, 1e-3f) << isRightHanded;
        }
}

// All listeners are 20 units away from the event. The distance of the event is the sum of these distances, each
// multiplied by the weight of its listener. Listeners that the event's mask excludes don't count.
TEST(Space, TheDistanceOfAnEventIsWeightedByTheListenersThatHearIt)
{
    Scene scene;
    EventItem event{.number = kEvent};
    event.parameters = {
        scene.bank.parameter({.name = "Distance", .maximum = 1000, .kind = ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE})};
    scene.addToBank(event, scene.addEndlessInstrument(event));
    scene.runtime.load(scene.bank);
    EXPECT_EQ(scene.runtime->setNumListeners(3), ZIRK_OK);
    ZIRK::Quorin::EventInstance *instance = scene.start(at(20, 0, 0));
    const struct
    {
        uint32_t listenerMask;
        float weights[3];
        float distance;
    } cases[] = {{0b111, {1, 1, 1}, 20},
                 {0b111, {0.3f, 0.3f, 0}, 12},
                 {0b001, {0.5f, 0.5f, 0}, 10},
                 {0b011, {0.25f, 0.25f, 0.5f}, 10},
                 {0b001, {0, 1, 0}, 0}};
    for (const auto &each : cases)
    {
        EXPECT_EQ(instance->setListenerMask(each.listenerMask), ZIRK_OK);
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(scene.runtime->setListenerWeight(i, each.weights[i]), ZIRK_OK);
        scene.renderLevels(2);
        float distance = -1;
        EXPECT_EQ(instance->getParameterByName("Distance", nullptr, &distance), ZIRK_OK);
        EXPECT_NEAR(distance, each.distance, 1e-4f) << each.listenerMask << ", " << each.weights[0];
    }
}

TEST(Space, ListenerWeightsThatAreTooLowAreReportedWheneverTheyAreUsed)
{
    Scene scene;
    EventItem event{.number = kEvent};
    event.parameters = {scene.bank.parameter({.name = "Distance", .kind = ZIRK_QUORIN_PARAMETER_TYPE_DISTANCE})};
    scene.addToBank(event, scene.addEndlessInstrument(event));
    scene.runtime.load(scene.bank);
    EXPECT_EQ(scene.runtime->setNumListeners(2), ZIRK_OK);
    ZIRK::Quorin::EventInstance *instance = scene.start(at(0, 0, 0));
    for (const float weight : {0.3f, 0.5f})
    {
        for (const int listener : {0, 1})
            EXPECT_EQ(scene.runtime->setListenerWeight(listener, weight), ZIRK_OK);
        for (const float x : {1.0f, 2.0f}) // each move calculates the distance again
        {
            LogCapture log(ZIRK_DEBUG_LEVEL_WARNING);
            const ZIRK_3D_ATTRIBUTES attributes = at(x, 0, 0);
            EXPECT_EQ(instance->set3DAttributes(&attributes), ZIRK_OK);
            scene.renderLevels(1);
            const bool isReported =
                log.text().find("PlaybackSystem::getClosestListenerInfo: Detected incorrect listener weight/mask "
                                "values. Combined weight is 0.60 (should be >= 1.0).\n") != std::string::npos;
            EXPECT_EQ(isReported, weight < 0.5f) << x;
        }
    }
}

// An instrument can be a plugin that makes the sound itself. When the plugin starts, it must get the position and the
// distance range of its event. The event does not move later, so these values would not be sent again.
TEST(Space, APluginInstrumentGetsThePositionAndDistanceRangeOfItsEvent)
{
    // What the plugin has got: the x coordinate relative to the listener, and the minimum distance.
    static float receivedX, receivedMinimum;
    static ZIRK_DSP_PARAMETER_DESC parameterDescriptions[2] = {},
                                   *parameters[] = {&parameterDescriptions[0], &parameterDescriptions[1]};
    parameterDescriptions[0].type = parameterDescriptions[1].type = ZIRK_DSP_PARAMETER_TYPE_DATA;
    parameterDescriptions[0].datadesc.datatype = ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES;
    parameterDescriptions[1].datadesc.datatype = ZIRK_DSP_PARAMETER_DATA_TYPE_ATTENUATION_RANGE;
    ZIRK_DSP_DESCRIPTION unit = {.sdkversion = ZIRK_DSP_SDK_VERSION, .name = "Placed", .numoutputbuffers = 1};
    unit.numparameters = 2;
    unit.paramdesc = parameters;
    unit.read = [](ZIRK_DSP_STATE *, float *, float *out, unsigned frames, int, int *channels)
    {
        std::fill_n(out, frames * unsigned(*channels), 0.5f);
        return ZIRK_OK;
    };
    unit.setparameterdata = [](ZIRK_DSP_STATE *, int index, void *data, unsigned size)
    {
        if (index == 0 && size == sizeof(ZIRK_DSP_PARAMETER_3DATTRIBUTES))
            receivedX = static_cast<ZIRK_DSP_PARAMETER_3DATTRIBUTES *>(data)->relative.position.x;
        if (index == 1 && size == sizeof(ZIRK_DSP_PARAMETER_ATTENUATION_RANGE))
            receivedMinimum = static_cast<ZIRK_DSP_PARAMETER_ATTENUATION_RANGE *>(data)->min;
        return ZIRK_OK;
    };
    for (const uint32_t clipStart : {0u, 9600u})
    {
        Scene scene(ZIRK_SPEAKERMODE_STEREO);
        ZIRK::System *engine = nullptr;
        unsigned handle = 0;
        ASSERT_EQ(scene.runtime->getCoreSystem(&engine), ZIRK_OK);
        ASSERT_EQ(engine->registerDSP(&unit, &handle), ZIRK_OK);
        EventItem event{.number = kEvent, .minimumDistance = 3, .maximumDistance = 50};
        const std::string emptyData = bytes(3u, uint16_t(0)); // 3: a parameter with data; 0 bytes of data
        event.triggered = {{scene.bank.effectInstrument(scene.bank.plugin("Placed", {emptyData, emptyData}), event),
                            clipStart, 48000}};
        scene.bank.add(event);
        scene.runtime.load(scene.bank);
        receivedX = receivedMinimum = -1;
        scene.start(at(10, 0, 0));
        scene.renderLevels(40);
        EXPECT_EQ(receivedX, 10) << clipStart;
        EXPECT_EQ(receivedMinimum, 3) << clipStart;
    }
}
