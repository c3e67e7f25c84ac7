// Plugins that a host registers or loads from libraries. The sources of these libraries are in tests/plugins.
#include "host.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <thread>
#include <unistd.h>

using Plugins = Host;

static std::string getPluginName(ZIRK::System *system, unsigned int handle)
{
    char name[64] = "";
    EXPECT_EQ(system->getPluginInfo(handle, nullptr, name, sizeof name, nullptr), ZIRK_OK);
    return name;
}

// Creates a sound that only the codec in tests/plugins/codec.c can open. Its samples rise from 0 to 16384, which is
// half of full scale.
static ZIRK_RESULT createRampSound(ZIRK::System *system, ZIRK_MODE mode, ZIRK::Sound **sound)
{
    static const struct
    {
        char magic[4] = {'R', 'A', 'M', 'P'};
        unsigned int length = 16385;
    } file;
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = sizeof file;
    return system->createSound(reinterpret_cast<const char *>(&file), mode | ZIRK_OPENMEMORY, &info, sound);
}

TEST_F(Plugins, BuiltInPluginsGetTheFirstHandles)
{
    const char *const outputNames[] = {"ZIRK WASAPI Output",    "ZIRK WinSonic Output",
                                       "ZIRK WavWriter Output", "ZIRK WavWriter Output - Non real-time",
                                       "ZIRK NoSound Output",   "ZIRK NoSound Output - Non real-time"};
    int pluginCounts[ZIRK_PLUGINTYPE_MAX] = {};
    for (int type = 0; type < ZIRK_PLUGINTYPE_MAX; ++type)
        ASSERT_EQ(system->getNumPlugins(ZIRK_PLUGINTYPE(type), &pluginCounts[type]), ZIRK_OK);
    ASSERT_EQ(pluginCounts[ZIRK_PLUGINTYPE_OUTPUT], 6);
    EXPECT_EQ(pluginCounts[ZIRK_PLUGINTYPE_CODEC], 15);
    for (int i = 0; i < 6; ++i)
    {
        unsigned int handle = 0;
        EXPECT_EQ(system->getPluginHandle(ZIRK_PLUGINTYPE_OUTPUT, i, &handle), ZIRK_OK);
        EXPECT_EQ(handle, unsigned(i + 1));
        EXPECT_EQ(getPluginName(system, handle), outputNames[i]);
    }

    ZIRK_DSP_DESCRIPTION description = {};
    description.sdkversion = ZIRK_DSP_SDK_VERSION;
    strcpy(description.name, "Mine");
    unsigned int handle = 0;
    EXPECT_EQ(system->registerDSP(&description, &handle), ZIRK_OK);
    EXPECT_EQ(handle, unsigned(pluginCounts[0] + pluginCounts[1] + pluginCounts[2] + 1));
    // A second plugin with the same name is refused.
    EXPECT_EQ(system->registerDSP(&description, nullptr), ZIRK_ERR_DSP_STILL_LINKED);
    // After close, the host's plugins are gone, and the next one gets the first handle again.
    initSystem();
    ASSERT_EQ(system->close(), ZIRK_OK);
    unsigned int newHandle = 0;
    EXPECT_EQ(system->registerDSP(&description, &newHandle), ZIRK_OK);
    EXPECT_EQ(newHandle, handle);
}

// The callbacks systemregister and systemderegister let a plugin manage data that all its units in one system share.
TEST_F(Plugins, UnitsAreRegisteredAndDeregisteredWithTheirSystem)
{
    static int registeredSystems;
    registeredSystems = 0;
    initSystem();
    ZIRK_DSP_DESCRIPTION description = {};
    description.sdkversion = ZIRK_DSP_SDK_VERSION;
    strcpy(description.name, "Sharing");
    static ZIRK_RESULT deregisterResult;
    deregisterResult = ZIRK_OK;
    description.systemregister = [](ZIRK_DSP_STATE *) { return ++registeredSystems, ZIRK_OK; };
    description.systemderegister = [](ZIRK_DSP_STATE *)
    {
        registeredSystems -= deregisterResult == ZIRK_OK;
        return deregisterResult;
    };
    unsigned int handle = 0;
    ASSERT_EQ(system->registerDSP(&description, &handle), ZIRK_OK);
    EXPECT_EQ(registeredSystems, 1);
    EXPECT_EQ(system->unloadPlugin(handle), ZIRK_OK);
    EXPECT_EQ(registeredSystems, 0);
    ASSERT_EQ(system->registerDSP(&description, &handle), ZIRK_OK);
    deregisterResult = ZIRK_ERR_PLUGIN_OTHER;
    EXPECT_EQ(system->unloadPlugin(handle), ZIRK_ERR_PLUGIN_OTHER);
    EXPECT_EQ(getPluginName(system, handle), "Sharing") << "still registered";
    EXPECT_EQ(system->close(), ZIRK_OK) << "a plugin can't keep a system from closing";
    initSystem();
    EXPECT_EQ(system->getPluginInfo(handle, nullptr, nullptr, 0, nullptr), ZIRK_ERR_PLUGIN_UNAVAILABLE);
}

static ZIRK_RESULT refuseFile(ZIRK_CODEC_STATE *, ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    return ZIRK_ERR_FORMAT;
}
static ZIRK_RESULT readNothing(ZIRK_CODEC_STATE *, void *, unsigned int, unsigned int *)
{
    return ZIRK_ERR_FILE_EOF;
}

TEST_F(Plugins, CodecsWithALowPriorityNumberComeFirst)
{
    ZIRK_CODEC_DESCRIPTION description = {};
    description.apiversion = ZIRK_CODEC_PLUGIN_VERSION;
    description.open = refuseFile;
    description.read = readNothing;
    // The built-in codecs have priorities, too: QPK 250, WAV 600, AIFF 1000.
    const std::pair<const char *, unsigned int> newCodecs[] = {
        {"b", 1000}, {"a", 500}, {"c", 1000}, {"last", ~0u}, {"first", 0}};
    for (const auto &[name, priority] : newCodecs)
    {
        description.name = name;
        ASSERT_EQ(system->registerCodec(&description, nullptr, priority), ZIRK_OK);
    }
    std::vector<std::string> codecNames;
    unsigned int handle = 0;
    for (int i = 0; system->getPluginHandle(ZIRK_PLUGINTYPE_CODEC, i, &handle) == ZIRK_OK; ++i)
        codecNames.push_back(getPluginName(system, handle));
    EXPECT_EQ(codecNames.front(), "first");
    EXPECT_EQ(codecNames.back(), "last");
    const auto indexOf = [&](const char *name)
    { return std::find(codecNames.begin(), codecNames.end(), name) - codecNames.begin(); };
    EXPECT_EQ(indexOf("a"), indexOf("ZIRK QPK Codec") + 1);
    EXPECT_EQ(indexOf("b"), indexOf("ZIRK AIFF Codec") + 1);
    EXPECT_EQ(indexOf("c"), indexOf("b") + 1);
}

TEST_F(Plugins, LibrariesAreFoundByPathAndByName)
{
    unsigned int handle = 0;
    EXPECT_EQ(system->loadPlugin(ZIRK_TEST_PLUGINS "/unit", &handle), ZIRK_OK);
    ZIRK_PLUGINTYPE type = ZIRK_PLUGINTYPE_OUTPUT;
    unsigned int version = 0;
    EXPECT_EQ(system->getPluginInfo(handle, &type, nullptr, 0, &version), ZIRK_OK);
    EXPECT_EQ(type, ZIRK_PLUGINTYPE_DSP);
    EXPECT_EQ(version, 0x00010002u);
    EXPECT_EQ(system->unloadPlugin(handle), ZIRK_OK);
    EXPECT_EQ(system->getPluginInfo(handle, nullptr, nullptr, 0, nullptr), ZIRK_ERR_PLUGIN_UNAVAILABLE);

    for (const char *folder : {ZIRK_TEST_PLUGINS, ZIRK_TEST_PLUGINS "/"})
    {
        ASSERT_EQ(system->setPluginPath(folder), ZIRK_OK);
        EXPECT_EQ(system->loadPlugin("unit.dll", &handle), ZIRK_OK);
        EXPECT_EQ(system->unloadPlugin(handle), ZIRK_OK);
    }
}

TEST_F(Plugins, ALibraryIsLoadedWithTheExtensionThatTheHostGives)
{
    // The process's ID makes the name unique.
    const std::string name = testing::TempDir() + "zirk_unit" + std::to_string(getpid()) + ".so";
    std::filesystem::copy_file(ZIRK_TEST_PLUGINS "/unit.dll", name, std::filesystem::copy_options::overwrite_existing);
    unsigned int handle = 0;
    EXPECT_EQ(system->loadPlugin(name.c_str(), &handle), ZIRK_OK);
    EXPECT_EQ(system->unloadPlugin(handle), ZIRK_OK);
    std::filesystem::remove(name);
}

TEST_F(Plugins, InvalidPluginsAreRefused)
{
    const std::pair<const char *, ZIRK_RESULT> cases[] = {
        {"", ZIRK_ERR_BAD_ARGUMENT},         {"missing", ZIRK_ERR_FILE_MISSING},
        {"unit.DLL", ZIRK_ERR_FILE_MISSING}, // upper and lower case matter in the file's name
        {"no_plugin", ZIRK_ERR_FILE_LOAD},   {"unknown_list", ZIRK_ERR_FILE_LOAD},
    };
    ASSERT_EQ(system->setPluginPath(ZIRK_TEST_PLUGINS), ZIRK_OK);
    for (const auto &[name, result] : cases)
    {
        unsigned int handle = 1;
        EXPECT_EQ(system->loadPlugin(name, &handle), result) << name;
        EXPECT_EQ(handle, 0u);
    }

    ZIRK_DSP_DESCRIPTION unit = {};
    unit.sdkversion = ZIRK_DSP_SDK_VERSION + 1;
    EXPECT_EQ(system->registerDSP(&unit, nullptr), ZIRK_ERR_PLUGIN_SDK);
    unit.sdkversion = ZIRK_DSP_SDK_VERSION;
    unit.numparameters = 1; // without a description of the parameter
    EXPECT_EQ(system->registerDSP(&unit, nullptr), ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_CODEC_DESCRIPTION codec = {};
    EXPECT_EQ(system->registerCodec(&codec, nullptr), ZIRK_ERR_PLUGIN_SDK);
    ZIRK_OUTPUT_DESCRIPTION output = {};
    EXPECT_EQ(system->registerOutput(&output, nullptr), ZIRK_ERR_PLUGIN_SDK);
    EXPECT_EQ(system->registerOutput(nullptr, nullptr), ZIRK_ERR_BAD_ARGUMENT);
}

TEST_F(Plugins, AnOutputWithoutAnInitFunctionPlaysTheFormatOfTheMixer)
{
    static int framesPlayed;
    framesPlayed = 0;
    ZIRK_OUTPUT_DESCRIPTION output = {};
    output.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION;
    output.update = [](ZIRK_OUTPUT_STATE *state)
    {
        int16_t block[512 * 6];
        framesPlayed += 512;
        return state->readfrommixer(state, block, 512);
    };
    unsigned int handle = 0;
    ASSERT_EQ(system->registerOutput(&output, &handle), ZIRK_OK);
    ASSERT_EQ(system->setOutputByPlugin(handle), ZIRK_OK);
    EXPECT_NE(system->init(4, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK) << "nobody has chosen the speaker mode";
    ASSERT_EQ(system->setSoftwareFormat(0, ZIRK_SPEAKERMODE_5POINT1, 0), ZIRK_OK);
    ASSERT_EQ(system->init(4, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    EXPECT_EQ(system->update(), ZIRK_OK);
    EXPECT_EQ(framesPlayed, 512);
}

TEST_F(Plugins, ALibraryWithSeveralPluginsIsLoadedAndUnloadedAsAWhole)
{
    unsigned int firstHandle = 0;
    unsigned int handles[3] = {};
    int count = 0;
    ASSERT_EQ(system->loadPlugin(ZIRK_TEST_PLUGINS "/list", &firstHandle), ZIRK_OK);
    EXPECT_EQ(system->getNumNestedPlugins(firstHandle, &count), ZIRK_OK);
    ASSERT_EQ(count, 3);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(system->getNestedPlugin(firstHandle, i, &handles[i]), ZIRK_OK);
    EXPECT_EQ(handles[0], firstHandle);
    EXPECT_EQ(handles[1], 0u); // no handle, because the engine does not know the type of this plugin
    EXPECT_EQ(getPluginName(system, handles[2]), "Test Listed Codec");
    EXPECT_EQ(system->getNestedPlugin(firstHandle, 3, &handles[0]), ZIRK_ERR_BAD_ARGUMENT);

    EXPECT_EQ(system->unloadPlugin(handles[2]), ZIRK_OK); // has no effect: only the first handle unloads the library
    EXPECT_EQ(getPluginName(system, handles[2]), "Test Listed Codec");
    EXPECT_EQ(system->unloadPlugin(firstHandle), ZIRK_OK);
    EXPECT_EQ(system->getPluginInfo(handles[2], nullptr, nullptr, 0, nullptr), ZIRK_ERR_PLUGIN_UNAVAILABLE);
}

TEST_F(Plugins, APluginInUseCannotBeUnloaded)
{
    initSystem();
    unsigned int handle = 0;
    ZIRK::DSP *dsp = nullptr;
    ASSERT_EQ(system->loadPlugin(ZIRK_TEST_PLUGINS "/unit", &handle), ZIRK_OK);
    ASSERT_EQ(system->createDSPByPlugin(handle, &dsp), ZIRK_OK);
    EXPECT_EQ(system->unloadPlugin(handle), ZIRK_ERR_DSP_STILL_LINKED);
    EXPECT_EQ(dsp->release(), ZIRK_OK);
    EXPECT_EQ(system->unloadPlugin(handle), ZIRK_OK);
}

// Three codecs try to open the file, in this order: the first refuses the file, the second waits in its open function,
// and the third can read the file. While the second codec waits, the host unloads the first one.
TEST_F(Plugins, ACodecCanBeUnloadedWhileASoundIsOpening)
{
    static std::atomic<bool> isOpening;
    static std::atomic<bool> mayReturn;
    isOpening = mayReturn = false;
    initSystem();
    ZIRK_CODEC_DESCRIPTION slowCodec = {};
    slowCodec.apiversion = ZIRK_CODEC_PLUGIN_VERSION;
    slowCodec.name = "Slow";
    slowCodec.open = [](ZIRK_CODEC_STATE *, ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
    {
        isOpening = true;
        while (!mayReturn)
            std::this_thread::yield();
        return ZIRK_ERR_FORMAT;
    };
    slowCodec.read = readNothing;
    ZIRK_CODEC_DESCRIPTION unloadedCodec = slowCodec;
    unloadedCodec.open = refuseFile;
    unsigned int unloadedHandle = 0;
    ASSERT_EQ(system->registerCodec(&unloadedCodec, &unloadedHandle, 0), ZIRK_OK);
    ASSERT_EQ(system->registerCodec(&slowCodec, nullptr, 1), ZIRK_OK);
    ASSERT_EQ(system->loadPlugin(ZIRK_TEST_PLUGINS "/codec", nullptr, 2), ZIRK_OK);

    ZIRK::Sound *ramp = nullptr;
    ASSERT_EQ(createRampSound(system, ZIRK_NONBLOCKING, &ramp), ZIRK_OK);
    while (!isOpening)
        std::this_thread::yield();
    EXPECT_EQ(system->unloadPlugin(unloadedHandle), ZIRK_OK);
    mayReturn = true;
    ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
    ZIRK_RESULT result = ZIRK_OK;
    while (state == ZIRK_OPENSTATE_LOADING)
        result = ramp->getOpenState(&state, nullptr, nullptr, nullptr);
    EXPECT_EQ(result, ZIRK_OK);
    EXPECT_EQ(state, ZIRK_OPENSTATE_READY);
    EXPECT_EQ(ramp->release(), ZIRK_OK);
}

TEST_F(Plugins, CodecsWithoutAnOpenOrReadFunctionAreNeverTried)
{
    initSystem();
    ZIRK_CODEC_DESCRIPTION codec = {};
    codec.apiversion = ZIRK_CODEC_PLUGIN_VERSION;
    codec.read = readNothing;
    ASSERT_EQ(system->registerCodec(&codec, nullptr, 0), ZIRK_OK);
    codec.open = [](ZIRK_CODEC_STATE *, ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *) { return ZIRK_OK; };
    codec.read = nullptr;
    ASSERT_EQ(system->registerCodec(&codec, nullptr, 0), ZIRK_OK);
    ASSERT_EQ(system->loadPlugin(ZIRK_TEST_PLUGINS "/codec", nullptr, 2), ZIRK_OK);
    ZIRK::Sound *ramp = nullptr;
    ASSERT_EQ(createRampSound(system, ZIRK_DEFAULT, &ramp), ZIRK_OK);
    EXPECT_EQ(ramp->release(), ZIRK_OK);
}

TEST_F(Plugins, ACodecCanHaveDataOfItsOwnInItsRecord)
{
    initSystem();
    ASSERT_EQ(system->loadPlugin(ZIRK_TEST_PLUGINS "/codec_with_data", nullptr, 1), ZIRK_OK);
    ASSERT_EQ(system->loadPlugin(ZIRK_TEST_PLUGINS "/codec", nullptr, 2), ZIRK_OK);
    ZIRK::Sound *ramp = nullptr;
    ASSERT_EQ(createRampSound(system, ZIRK_DEFAULT, &ramp), ZIRK_OK);
    EXPECT_EQ(ramp->release(), ZIRK_OK);
}

TEST_F(Plugins, AUnitCanReplaceABuiltInOne)
{
    initSystem();
    ASSERT_EQ(system->loadPlugin(ZIRK_TEST_PLUGINS "/fader", nullptr), ZIRK_OK);
    ZIRK::DSP *fader = nullptr;
    char name[32] = "";
    ASSERT_EQ(system->createDSPByType(ZIRK_DSP_TYPE_FADER, &fader), ZIRK_OK);
    EXPECT_EQ(fader->getInfo(name, nullptr, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_STREQ(name, "Test Fader");
    float gain = 0;
    EXPECT_EQ(fader->getParameterFloat(0, &gain, nullptr, 0), ZIRK_OK);
    ZIRK::ChannelGroup *groups[2] = {};
    for (ZIRK::ChannelGroup *&group : groups)
        ASSERT_EQ(system->createChannelGroup(nullptr, &group), ZIRK_OK);
    ASSERT_EQ(groups[0]->addDSP(0, fader), ZIRK_OK);
    ZIRK::Sound *const sound = createConstantSound();
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(system->playSound(sound, groups[0], false, &channel), ZIRK_OK);
    EXPECT_EQ(system->update(), ZIRK_OK);
    // The engine compares the levels of both groups.
    EXPECT_EQ(channel->setChannelGroup(groups[1]), ZIRK_OK);
    EXPECT_EQ(system->update(), ZIRK_OK);
    EXPECT_EQ(sound->release(), ZIRK_OK);
    EXPECT_EQ(groups[0]->removeDSP(fader), ZIRK_OK);
    EXPECT_EQ(fader->release(), ZIRK_OK);
}

TEST_F(Plugins, ACodecAUnitAndAnOutputFromPluginsWorkTogether)
{
    unsigned int codecHandle = 0;
    unsigned int unitHandle = 0;
    unsigned int outputHandle = 0;
    ASSERT_EQ(system->setPluginPath(ZIRK_TEST_PLUGINS), ZIRK_OK);
    ASSERT_EQ(system->loadPlugin("codec", &codecHandle), ZIRK_OK);
    ASSERT_EQ(system->loadPlugin("unit", &unitHandle), ZIRK_OK);
    ASSERT_EQ(system->loadPlugin("output", &outputHandle), ZIRK_OK);
    ASSERT_EQ(system->setOutputByPlugin(outputHandle), ZIRK_OK);
    initSystem();

    ZIRK::Sound *ramp = nullptr;
    ASSERT_EQ(createRampSound(system, ZIRK_DEFAULT, &ramp), ZIRK_OK);
    unsigned int length = 0;
    char name[16] = "";
    EXPECT_EQ(ramp->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(length, 16385u);
    EXPECT_EQ(ramp->getName(name, sizeof name), ZIRK_OK);
    EXPECT_STREQ(name, "A ramp");

    ZIRK::DSP *gain = nullptr;
    ZIRK::ChannelGroup *master = nullptr;
    ASSERT_EQ(system->createDSPByPlugin(unitHandle, &gain), ZIRK_OK);
    ASSERT_EQ(gain->setParameterFloat(0, 0.5f), ZIRK_OK);
    ASSERT_EQ(system->getMasterChannelGroup(&master), ZIRK_OK);
    ASSERT_EQ(master->addDSP(ZIRK_CHANNELCONTROL_DSP_TAIL, gain), ZIRK_OK);
    ZIRK::Channel *channel = nullptr;
    ASSERT_EQ(system->playSound(ramp, nullptr, true, &channel), ZIRK_OK);
    ASSERT_EQ(channel->setMixLevelsOutput(1, 1, 0, 0, 0, 0, 0, 0), ZIRK_OK);
    ASSERT_EQ(channel->setPaused(false), ZIRK_OK);
    for (int i = 0; i < 40; ++i)
        ASSERT_EQ(system->update(), ZIRK_OK);

    // The output in tests/plugins/output.c counts the blocks that it gets, and stores their highest sample.
    struct Meter
    {
        float peak;
        int blocks;
    } *meter = nullptr;
    ASSERT_EQ(system->getOutputHandle(reinterpret_cast<void **>(&meter)), ZIRK_OK);
    EXPECT_EQ(meter->blocks, 40);
    EXPECT_NEAR(meter->peak, 0.25f, 1e-4f);

    EXPECT_EQ(master->removeDSP(gain), ZIRK_OK);
    EXPECT_EQ(gain->release(), ZIRK_OK);
    EXPECT_EQ(ramp->release(), ZIRK_OK);
}

TEST_F(Plugins, AnOutputPluginCanListRecordingDevices)
{
    unsigned int outputHandle = 0;
    ASSERT_EQ(system->loadPlugin(ZIRK_TEST_PLUGINS "/recorder", &outputHandle), ZIRK_OK);
    ASSERT_EQ(system->setOutputByPlugin(outputHandle), ZIRK_OK);
    ASSERT_EQ(system->init(8, ZIRK_INIT_NORMAL, nullptr), ZIRK_OK);
    int driverCount = 0, rate = 0;
    char name[8] = "";
    EXPECT_EQ(system->getRecordNumDrivers(&driverCount, nullptr), ZIRK_OK);
    EXPECT_EQ(driverCount, 2);
    EXPECT_EQ(system->getRecordDriverInfo(1, name, sizeof name, nullptr, &rate, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_STREQ(name, "B");
    EXPECT_EQ(rate, 44100);
}
