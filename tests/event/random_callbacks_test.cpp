// Events start and stop each other through commands and change a shared parameter, and the host makes similar calls in
// every callback. The runtime must survive this, and must return each sound that the host provides.
#include "support/event_runtime.h"
#include "support/make_sound.h"
#include "support/stress.h"

#include <map>
#include <random>

namespace
{
constexpr uint32_t kDanger = 91, kEvents = 5, kFirstEvent = 100;
const std::string kLongName(200, 'n');

std::mt19937 gRandom;
uint32_t oneOf(uint32_t count)
{
    return gRandom() % count;
}

// Makes a random instrument. It may play, start or stop any event, or change the parameter on which other instruments
// depend.
uint32_t makeRandomInstrument(EventBank &bank, const EventItem &event, uint32_t tone, const InstrumentItem &item)
{
    const uint32_t other = kFirstEvent + oneOf(kEvents);
    const uint32_t inner = std::min(event.number + 1, kFirstEvent + kEvents); // so that no event contains itself
    const InstrumentItem entry{.isEntry = true};
    switch (oneOf(5))
    {
    case 0:
        return bank.instrument(tone, event, item);
    case 1:
        return bank.programmer(kLongName, event, item);
    case 2:
        return bank.nested(inner, event, item);
    case 3:
        return bank.multi({bank.programmer("entry", event, entry), bank.nested(inner, event, entry)}, event, 0, item);
    default:
        const uint32_t what = oneOf(5);
        return bank.command(what, what == 2 || what == 3 ? kDanger : other, float(oneOf(4)), event, item);
    }
}

EventBank makeRandomEvents()
{
    EventBank bank;
    const uint32_t tone = bank.waveform(sine(440, 48000, 4800, 0.1f));
    bank.parameter({.name = "Danger", .maximum = 4, .flags = 1, .number = kDanger});
    for (uint32_t i = 0; i < kEvents; ++i)
    {
        EventItem event{.number = kFirstEvent + i, .maxInstances = 1 + int(oneOf(3)), .stealingMode = oneOf(6)};
        std::vector<uint32_t> conditional; // instruments that depend on the parameter
        for (int n = 0; n < 3; ++n)
        {
            const float from = float(oneOf(4));
            const std::string conditions = EventBank::within(kDanger, from, from + 1);
            conditional.push_back(makeRandomInstrument(bank, event, tone, {.conditions = conditions}));
            event.triggered.push_back({makeRandomInstrument(bank, event, tone, {}), oneOf(4800), 9600});
        }
        event.parameters = {bank.use(kDanger, {}, conditional)};
        if (oneOf(2))
            event.sustainPoints = {9600};
        bank.add(event);
    }
    EventItem last{.number = kFirstEvent + kEvents};
    last.triggered = {{bank.programmer("last", last), 0, 9600}};
    bank.add(last);
    return bank;
}

struct Host
{
    explicit Host(EventRuntime &eventRuntime) : runtime(eventRuntime)
    {
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        for (ZIRK::Quorin::EventInstance *&place : instances)
            place = create();
    }

    ZIRK::Quorin::EventInstance *create()
    {
        ZIRK::Quorin::EventInstance *instance = runtime.create(kFirstEvent + oneOf(kEvents));
        EXPECT_EQ(instance->setUserData(this), ZIRK_OK);
        EXPECT_EQ(instance->setCallback(onCallback), ZIRK_OK);
        return instance;
    }

    // Makes a random call. `self` is the instance whose callback this is, or null.
    void makeCall(ZIRK::Quorin::EventInstance *self)
    {
        ZIRK::Quorin::EventInstance *any = self && oneOf(2) ? self : instances[oneOf(std::size(instances))];
        switch (oneOf(8))
        {
        case 0:
        case 1:
        {
            ZIRK::Quorin::EventInstance *&place = instances[oneOf(std::size(instances))];
            place->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT); // otherwise the instance might play for ever
            place->release();
            place = create();
            place->start();
            break;
        }
        case 2:
            runtime->setParameterByName("Danger", float(oneOf(5)));
            break;
        case 3:
            any->start();
            break;
        case 4:
            any->setTimelinePosition(int(oneOf(200)));
            break;
        case 5:
            any->release();
            break;
        default:
            any->stop(oneOf(2) ? ZIRK_QUORIN_STOP_IMMEDIATE : ZIRK_QUORIN_STOP_ALLOWFADEOUT);
        }
    }

    static ZIRK_RESULT onCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *handle, void *data)
    {
        auto *instance = reinterpret_cast<ZIRK::Quorin::EventInstance *>(handle);
        void *self = nullptr;
        instance->getUserData(&self);
        static_cast<Host *>(self)->handleCallback(type, instance, data);
        return ZIRK_OK;
    }
    void handleCallback(ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK::Quorin::EventInstance *instance, void *data)
    {
        auto *record = static_cast<ZIRK_QUORIN_HOST_SOUND *>(data);
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_WANTSOUND)
        {
            record->sound = makeSound(engine, tone, ZIRK_DEFAULT);
            providedSounds[record->sound] = {instance, record->name};
        }
        if (type == ZIRK_QUORIN_EVENT_CALLBACK_RETURNSOUND)
        {
            EXPECT_EQ(providedSounds[record->sound], std::pair(instance, std::string(record->name)));
            providedSounds.erase(record->sound);
            EXPECT_EQ(record->sound->release(), ZIRK_OK);
        }
        for (const auto &[sound, request] : providedSounds)
            EXPECT_FALSE(type == ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED && request.first == instance) << request.second;
        if (depth > 3 || ++calls > 20) // limits the calls in one update
            return;
        ++depth;
        makeCall(instance);
        --depth;
    }

    EventRuntime &runtime;
    ZIRK::System *engine = nullptr;
    const Signal tone = mono(sine(330, 48000, 4800, 0.1f));
    ZIRK::Quorin::EventInstance *instances[8] = {};
    // The sounds that the host has provided and not got back, with the instance and the name of the instrument.
    std::map<ZIRK::Sound *, std::pair<ZIRK::Quorin::EventInstance *, std::string>> providedSounds;
    int depth = 0, calls = 0;
};
} // namespace

TEST(RandomCallbacks, BreakNothingAndReturnEverySoundOfTheHost)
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
            host.calls = 0;
            host.makeCall(nullptr);
            runtime.renderBlocks(1);
        }
        host.depth = 99; // from now on, the host makes no calls in callbacks
        EXPECT_EQ(runtime->unloadAll(), ZIRK_OK);
        EXPECT_EQ(runtime->flushCommands(), ZIRK_OK);
        EXPECT_TRUE(host.providedSounds.empty());
    }
}
