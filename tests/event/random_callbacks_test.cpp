// Events start and stop each other through commands and change a shared parameter, and the host makes similar calls in
// every callback. The runtime must survive this, and must return each sound that the host provides.
#include "support/event_runtime.h"
#include "support/make_sound.h"
#include "support/stress.h"

#include <map>
#include <random>

namespace
{
// `kDanger` is the model number of the parameter, `kFirstEvent` that of the first event. The other events have the next
// numbers.
constexpr uint32_t kDanger = 91, kEventCount = 5, kFirstEvent = 100;
const std::string kProgrammerName(200, 'n'); // of the instruments that play a sound of the host

std::mt19937 gRandom;
uint32_t randomBelow(uint32_t count)
{
    return gRandom() % count;
}

// Adds a random instrument. It plays a tone, a sound of the host or an inner event, or it is a command, which starts or
// stops any event, or changes the parameter on which other instruments depend.
uint32_t makeRandomInstrument(EventBank &bank, const EventItem &event, uint32_t tone, const InstrumentItem &item)
{
    const uint32_t anyEvent = kFirstEvent + randomBelow(kEventCount);
    const uint32_t innerEvent =
        std::min(event.number + 1, kFirstEvent + kEventCount); // so that no event contains itself
    const InstrumentItem entry{.isEntry = true};
    switch (randomBelow(5))
    {
    case 0:
        return bank.instrument(tone, event, item);
    case 1:
        return bank.programmer(kProgrammerName, event, item);
    case 2:
        return bank.nested(innerEvent, event, item);
    case 3:
        return bank.multi({bank.programmer("entry", event, entry), bank.nested(innerEvent, event, entry)}, event, 0,
                          item);
    default:
        const uint32_t commandKind = randomBelow(5);
        return bank.command(commandKind, commandKind == 2 || commandKind == 3 ? kDanger : anyEvent,
                            float(randomBelow(4)), event, item);
    }
}

EventBank makeRandomEvents()
{
    EventBank bank;
    const uint32_t tone = bank.waveform(sine(440, 48000, 4800, 0.1f));
    bank.parameter({.name = "Danger", .maximum = 4, .flags = 1, .number = kDanger});
    for (uint32_t i = 0; i < kEventCount; ++i)
    {
        EventItem event{
            .number = kFirstEvent + i, .maxInstances = 1 + int(randomBelow(3)), .stealingMode = randomBelow(6)};
        std::vector<uint32_t> conditionalInstruments; // instruments that depend on the parameter
        for (int n = 0; n < 3; ++n)
        {
            const float minimum = float(randomBelow(4));
            const std::string conditions = EventBank::within(kDanger, minimum, minimum + 1);
            conditionalInstruments.push_back(makeRandomInstrument(bank, event, tone, {.conditions = conditions}));
            event.triggered.push_back({makeRandomInstrument(bank, event, tone, {}), randomBelow(4800), 9600});
        }
        event.parameters = {bank.use(kDanger, {}, conditionalInstruments)};
        if (randomBelow(2))
            event.sustainPoints = {9600};
        bank.add(event);
    }
    // This event contains no inner event, so the nesting ends here.
    EventItem lastEvent{.number = kFirstEvent + kEventCount};
    lastEvent.triggered = {{bank.programmer("last", lastEvent), 0, 9600}};
    bank.add(lastEvent);
    return bank;
}

// Owns some instances, makes random calls, and checks that each sound is returned by the instance that asked for it.
struct Host
{
    explicit Host(EventRuntime &eventRuntime) : runtime(eventRuntime)
    {
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        for (ZIRK::Quorin::EventInstance *&instance : instances)
            instance = createRandomInstance();
    }

    ZIRK::Quorin::EventInstance *createRandomInstance()
    {
        ZIRK::Quorin::EventInstance *instance = runtime.create(kFirstEvent + randomBelow(kEventCount));
        EXPECT_EQ(instance->setUserData(this), ZIRK_OK);
        EXPECT_EQ(instance->setCallback(onCallback), ZIRK_OK);
        return instance;
    }

    // Makes a random call. `self`: the instance whose callback makes this call; null if the call is not made in a
    // callback.
    void makeRandomCall(ZIRK::Quorin::EventInstance *self)
    {
        ZIRK::Quorin::EventInstance *anyInstance =
            self && randomBelow(2) ? self : instances[randomBelow(std::size(instances))];
        switch (randomBelow(8))
        {
        case 0:
        case 1:
        {
            ZIRK::Quorin::EventInstance *&replacedInstance = instances[randomBelow(std::size(instances))];
            replacedInstance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); // otherwise the instance might play for ever
            replacedInstance->release();
            replacedInstance = createRandomInstance();
            replacedInstance->start();
            break;
        }
        case 2:
            runtime->setParameterByName("Danger", float(randomBelow(5)));
            break;
        case 3:
            anyInstance->start();
            break;
        case 4:
            anyInstance->setTimelinePosition(int(randomBelow(200)));
            break;
        case 5:
            anyInstance->release();
            break;
        default:
            anyInstance->stop(randomBelow(2) ? ZIRK_QUORIN_STOP_IMMEDIATE : ZIRK_QUORIN_STOP_ALLOWFADEOUT);
        }
    }

    static ZIRK_RESULT onCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *handle, void *data)
    {
        auto *instance = reinterpret_cast<ZIRK::Quorin::EventInstance *>(handle);
        void *host = nullptr;
        instance->getUserData(&host);
        static_cast<Host *>(host)->handleCallback(type, instance, data);
        return ZIRK_OK;
    }
    void handleCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK::Quorin::EventInstance *instance, void *data)
    {
        auto *hostSound = static_cast<ZIRK_QUORIN_HOST_SOUND *>(data);
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND)
        {
            hostSound->sound = makeSound(engine, tone, ZIRK_DEFAULT);
            providedSounds[hostSound->sound] = {instance, hostSound->name};
        }
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND)
        {
            EXPECT_EQ(providedSounds[hostSound->sound], std::pair(instance, std::string(hostSound->name)));
            providedSounds.erase(hostSound->sound);
            EXPECT_EQ(hostSound->sound->release(), ZIRK_OK);
        }
        // An instance must return all its sounds before it is destroyed.
        for (const auto &[sound, origin] : providedSounds)
            EXPECT_FALSE(type == ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED && origin.first == instance) << origin.second;
        if (callbackDepth > 3 || ++callsInBlock > 20) // so that callbacks do not cause each other for ever
            return;
        ++callbackDepth;
        makeRandomCall(instance);
        --callbackDepth;
    }

    EventRuntime &runtime;
    ZIRK::System *engine = nullptr;
    const Signal tone = mono(sine(330, 48000, 4800, 0.1f));
    ZIRK::Quorin::EventInstance *instances[8] = {};
    // The sounds that were not returned yet, with the instance and the name of the instrument that use them.
    std::map<ZIRK::Sound *, std::pair<ZIRK::Quorin::EventInstance *, std::string>> providedSounds;
    // `callbackDepth`: how many callbacks are running, one inside the other. `callsInBlock`: how many callbacks there
    // were since the last block.
    int callbackDepth = 0, callsInBlock = 0;
};
} // namespace

TEST(RandomCallbacks, ReturnEverySoundThatTheHostHasProvided)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    for (const int seed : Seeds(4))
    {
        SCOPED_TRACE(seed);
        gRandom.seed(uint32_t(seed));
        EventRuntime runtime;
        runtime.load(makeRandomEvents());
        Host host(runtime);
        for (int block = 0; block < 150; ++block)
        {
            host.callsInBlock = 0;
            host.makeRandomCall(nullptr);
            runtime.renderBlocks(1);
        }
        host.callbackDepth = 99; // from now on, the host makes no calls in callbacks
        EXPECT_EQ(runtime->unloadAll(), ZIRK_OK);
        EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
        EXPECT_TRUE(host.providedSounds.empty());
    }
}
