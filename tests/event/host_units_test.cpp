// Effects of the host: units that the host adds to the channel group of an event, and plugins that it registers for
// events.
#include "support/event_runtime.h"

#include <gtest/gtest.h>

#include <cstddef>
#include <cstring>
#include <sys/mman.h>

TEST(HostUnits, AnAddedUnitProcessesAllSoundOfItsEvent)
{
    using Instance = ZIRK::Quorin::EventInstance;
    constexpr int kWithoutUnit = 1; // given to render() instead of an index: plays without the unit
    // Plays an event and returns its sound. A unit that halves the level is at `index` in the chain of the event's
    // group.
    const auto render = [](int index)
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
        ZIRK::DSP *halvingUnit = nullptr;
        EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
        EXPECT_EQ(instance->getChannelGroup(&group), ZIRK_OK);
        EXPECT_EQ(engine->createDSPByType(ZIRK_DSP_TYPE_MIXER, &halvingUnit), ZIRK_OK);
        EXPECT_EQ(halvingUnit->setWetDryMix(1, 0.5f, 0), ZIRK_OK);
        if (index != kWithoutUnit)
        {
            EXPECT_EQ(group->addDSP(index, halvingUnit), ZIRK_OK);
        }
        Samples heard;
        for (ZIRK_RESULT (*call)(Instance *) :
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
            EXPECT_EQ(call(instance), ZIRK_OK);
            const Samples newFrames = runtime.renderBlocks(3).left();
            heard.insert(heard.end(), newFrames.begin(), newFrames.end());
        }
        group->removeDSP(halvingUnit);
        EXPECT_EQ(halvingUnit->release(), ZIRK_OK);
        return heard;
    };
    Samples expected = render(kWithoutUnit);
    for (float &sample : expected)
        sample /= 2;
    for (const int index : {ZIRK_CHANNELCONTROL_DSP_HEAD, ZIRK_CHANNELCONTROL_DSP_FADER, ZIRK_CHANNELCONTROL_DSP_TAIL})
        EXPECT_LT(difference(render(index), expected), 1e-5f) << index;
}

// After a pause, a bus fades in its sounds, so that they don't click. But if an event was started during the pause, it
// begins with its first sample when the pause ends. So this event needs no fade-in, and must begin at its full level.
TEST(HostUnits, AnEventStartedWhileItsBusIsPausedBeginsAtFullLevel)
{
    ZIRK_DSP_DESCRIPTION description = {.sdkversion = ZIRK_DSP_SDK_VERSION, .name = "Own"};
    // The plugin copies its input.
    description.read = [](ZIRK_DSP_STATE *, float *input, float *output, unsigned int frames, int channels, int *)
    {
        std::copy_n(input, frames * unsigned(channels), output);
        return ZIRK_OK;
    };
    EventBank bank;
    BusItem busItem{.number = bank.next()};
    busItem.postEffects = {bank.plugin("Own", {})};
    bank.inputBus(10, bank.groupBus("bus:/Group", busItem));
    EventItem event{.number = 100, .inputBus = 10};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 48000)), event), 0, 48000}};
    bank.add(event);
    EventRuntime runtime;
    EXPECT_EQ(runtime->registerPlugin(&description), ZIRK_OK);
    runtime.renderBlocks(1);
    runtime.load(bank);
    ZIRK::Quorin::Bus *bus = nullptr;
    EXPECT_EQ(runtime->getBus("bus:/Group", &bus), ZIRK_OK);
    EXPECT_EQ(bus->lockChannelGroup(), ZIRK_OK); // creates the bus's channel group before the event starts
    runtime.renderBlocks(4);
    EXPECT_EQ(bus->setPaused(true), ZIRK_OK);
    runtime.renderBlocks(4);
    ZIRK::Quorin::EventInstance *const instance = runtime.create(event.number);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(bus->setPaused(false), ZIRK_OK);
    const Samples heard = runtime.renderBlocks(4).left();
    const auto firstSound = std::find_if(heard.begin(), heard.end(), [](float sample) { return sample != 0; });
    ASSERT_LT(firstSound, heard.end() - 512);
    EXPECT_NEAR(*firstSound, firstSound[500], 1e-4f);
}

// The host replaces a plugin by another one with the same name. The new plugin has two parameters, but the bank only
// contains a value for the first one.
TEST(HostUnits, AnEventPlaysWithThePluginThatWasRegisteredWhenItStarted)
{
    static ZIRK_DSP_PARAMETER_DESC parameter = {.type = ZIRK_DSP_PARAMETER_TYPE_FLOAT, .name = "gain"};
    parameter.floatdesc = {.min = 0, .max = 8, .defaultvalue = 1, .mapping = {}};
    static ZIRK_DSP_PARAMETER_DESC *parameters[] = {&parameter, &parameter};
    const auto describePlugin = [](int numParameters, ZIRK_DSP_READ_CALLBACK read)
    {
        ZIRK_DSP_DESCRIPTION description = {.sdkversion = ZIRK_DSP_SDK_VERSION, .name = "Own"};
        description.read = read;
        description.numparameters = numParameters;
        description.paramdesc = parameters;
        description.setparameterfloat = [](ZIRK_DSP_STATE *state, int index, float value)
        {
            static float gains[2];
            gains[index] = value;
            state->plugindata = gains;
            return ZIRK_OK;
        };
        return description;
    };
    // The first plugin multiplies the sound by its gain. The second one also inverts the sound, so that a test can tell
    // which of the two has played.
    const ZIRK_DSP_DESCRIPTION firstPlugin = describePlugin(
        1,
        [](ZIRK_DSP_STATE *state, float *in, float *out, unsigned int frames, int channels, int *)
        {
            std::transform(in, in + frames * unsigned(channels), out,
                           [&](float sample) { return sample * static_cast<float *>(state->plugindata)[0]; });
            return ZIRK_OK;
        });
    const ZIRK_DSP_DESCRIPTION secondPlugin =
        describePlugin(2,
                       [](ZIRK_DSP_STATE *state, float *in, float *out, unsigned int frames, int channels, int *)
                       {
                           const float *const gains = static_cast<float *>(state->plugindata);
                           std::transform(in, in + frames * unsigned(channels), out,
                                          [&](float sample) { return -sample * gains[0] * gains[1]; });
                           return ZIRK_OK;
                       });

    EventBank bank;
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.125f, 48000)), event), 0, 48000}};
    event.effects = {bank.plugin("Own", {bytes(0u, 4.0f)})};
    bank.add(event);
    EventRuntime runtime;
    EXPECT_EQ(runtime->registerPlugin(&firstPlugin), ZIRK_OK);
    runtime.renderBlocks(1);
    runtime.load(bank);
    // Plays a new instance of the event. Returns the level of its sound after the plugin.
    const auto playAndGetLevel = [&]
    {
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        const float level = runtime.renderBlocks(4).left().back();
        EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
        EXPECT_EQ(instance->release(), ZIRK_OK);
        runtime.renderBlocks(4);
        return level / std::sqrt(0.5f); // the mixer's gain for a mono sound in a stereo speaker
    };
    EXPECT_NEAR(playAndGetLevel(), 0.5f, 1e-4f);
    EXPECT_EQ(runtime->unregisterPlugin("Own"), ZIRK_OK);
    EXPECT_NEAR(playAndGetLevel(), 0.125f, 1e-4f) << "without the plugin";
    EXPECT_EQ(runtime->registerPlugin(&secondPlugin), ZIRK_OK);
    EXPECT_NEAR(playAndGetLevel(), -0.5f, 1e-4f) << "with the second plugin";

    ZIRK::Quorin::EventInstance *const playingInstance = runtime.create(100);
    EXPECT_EQ(playingInstance->start(), ZIRK_OK);
    runtime.renderBlocks(4);
    EXPECT_EQ(runtime->unregisterPlugin("Own"), ZIRK_OK);
    EXPECT_EQ(runtime->registerPlugin(&firstPlugin), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(4).left().back() / std::sqrt(0.5f), -0.5f, 1e-4f)
        << "replaced while the event plays";
}

// Some parameters of plugins are meters, which can only be read. Many plugins return an error if the runtime sets such
// a parameter. The event must play all the same.
TEST(HostUnits, AnEventPlaysThoughItsPluginRefusesAParameterOfTheBank)
{
    ZIRK_DSP_PARAMETER_DESC parameter = {.type = ZIRK_DSP_PARAMETER_TYPE_FLOAT, .name = "level"};
    ZIRK_DSP_PARAMETER_DESC *parameters[] = {&parameter};
    ZIRK_DSP_DESCRIPTION description = {.sdkversion = ZIRK_DSP_SDK_VERSION, .name = "Own"};
    description.numparameters = 1;
    description.paramdesc = parameters;
    description.setparameterfloat = [](ZIRK_DSP_STATE *, int, float) { return ZIRK_ERR_BAD_ARGUMENT; };
    description.read = [](ZIRK_DSP_STATE *, float *in, float *out, unsigned int frames, int channels, int *)
    {
        std::copy_n(in, frames * unsigned(channels), out);
        return ZIRK_OK;
    };
    EventBank bank;
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(bank.waveform(constant(1, 48000)), event), 0, 48000}};
    event.effects = {bank.plugin("Own", {bytes(0u, 0.0f)})};
    bank.add(event);
    EventRuntime runtime;
    EXPECT_EQ(runtime->registerPlugin(&description), ZIRK_OK);
    runtime.renderBlocks(1);
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(4).left().back(), std::sqrt(0.5f), 1e-4f);
}

// An event that is stopped immediately fades out for one more block. If the host has also released the event, DESTROYED
// comes before the end of this fade. The host must have heard of all plugins by then, because it may keep their units.
TEST(HostUnits, TheHostHearsOfTheEndOfEachPluginBeforeTheEndOfItsEvent)
{
    constexpr uint32_t kInner = 200;
    static std::vector<std::string> callbacks;
    ZIRK_DSP_DESCRIPTION description = {.sdkversion = ZIRK_DSP_SDK_VERSION, .name = "Own", .numoutputbuffers = 1};
    description.read = [](ZIRK_DSP_STATE *, float *, float *output, unsigned int frames, int, int *channels)
    {
        std::fill_n(output, frames * unsigned(*channels), 0.1f);
        return ZIRK_OK;
    };
    enum Place
    {
        Instrument,
        InnerInstrument,
        InnerEffect
    };
    for (const Place place : {Instrument, InnerInstrument, InnerEffect})
        for (const bool isInPlaylist : {false, true})
        {
            EventBank bank;
            const uint32_t plugin = bank.plugin("Own", {});
            EventItem inner{.number = kInner}, outer{.number = 100};
            if (place == InnerEffect)
                inner.effects = {plugin};
            inner.triggered = {{place == InnerInstrument
                                    ? bank.effectInstrument(plugin, inner)
                                    : bank.instrument(bank.waveform(constant(0.1f, 48000)), inner)}};
            bank.add(inner);
            const InstrumentItem item{.isEntry = isInPlaylist};
            const uint32_t instrument =
                place == Instrument ? bank.effectInstrument(plugin, outer, item) : bank.nested(kInner, outer, item);
            outer.triggered = {{isInPlaylist ? bank.multi({instrument}, outer) : instrument}};
            bank.add(outer);
            EventRuntime runtime;
            EXPECT_EQ(runtime->registerPlugin(&description), ZIRK_OK);
            runtime.renderBlocks(1);
            runtime.load(bank);
            ZIRK::Quorin::EventInstance *instance = runtime.create(100);
            callbacks.clear();
            EXPECT_EQ(instance->setCallback(
                          [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *)
                          {
                              callbacks.push_back(type == ZIRK_QUORIN_EVENT_CALLBACK_PLUGINCREATED ? "plugin created"
                                                  : type == ZIRK_QUORIN_EVENT_CALLBACK_PLUGINDESTROYED
                                                      ? "plugin destroyed"
                                                      : "destroyed");
                              return ZIRK_OK;
                          },
                          ZIRK_QUORIN_EVENT_CALLBACK_PLUGINCREATED | ZIRK_QUORIN_EVENT_CALLBACK_PLUGINDESTROYED |
                              ZIRK_QUORIN_EVENT_CALLBACK_DESTROYED),
                      ZIRK_OK);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            runtime.renderBlocks(4);
            EXPECT_EQ(instance->stop(ZIRK_QUORIN_STOP_IMMEDIATE), ZIRK_OK);
            EXPECT_EQ(instance->release(), ZIRK_OK);
            runtime.renderBlocks(4);
            EXPECT_EQ(callbacks, (std::vector<std::string>{"plugin created", "plugin destroyed", "destroyed"}))
                << place << isInPlaylist;
        }
}

// Plugins that were built with SDK version 105 or older have a shorter description, which ends before `systemregister`.
// The memory after the description can be unreadable, so the runtime must not read beyond its end.
TEST(HostUnits, TheShorterDescriptionOfOlderPluginsIsNotReadPastItsEnd)
{
    constexpr size_t kPageSize = 4096;
    char *const pages =
        static_cast<char *>(mmap(nullptr, 2 * kPageSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    ASSERT_EQ(mprotect(pages + kPageSize, kPageSize, PROT_NONE), 0);
    auto *const description =
        reinterpret_cast<ZIRK_DSP_DESCRIPTION *>(pages + kPageSize - offsetof(ZIRK_DSP_DESCRIPTION, systemregister));
    description->sdkversion = 105;
    strcpy(description->name, "Old");
    EventRuntime runtime;
    EXPECT_EQ(runtime->registerPlugin(description), ZIRK_OK);
    runtime.renderBlocks(1);
    EXPECT_EQ(runtime->unregisterPlugin("Old"), ZIRK_OK);
    EXPECT_EQ(munmap(pages, 2 * kPageSize), 0);
}
