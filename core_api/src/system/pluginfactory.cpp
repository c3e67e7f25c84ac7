// Registers plugins, and loads them from libraries.
#include "system/pluginfactory.h"

#include "runtime/firstfailure.h"
#include "runtime/give.h"
#include "runtime/strings.h"

#include <cstring>

constexpr uint32_t kLastShortSdkVersion = 105; // up to this SDK version, descriptions end before `systemregister`
constexpr size_t kUnitAlignment = 16;
constexpr char kLibraryExtension[] = ".dll"; // on all operating systems
constexpr size_t kMaxLibraryNameLength = 2044;

size_t descriptionBytes(const ZIRK_DSP_DESCRIPTION &description)
{
    return description.sdkversion <= kLastShortSdkVersion ? offsetof(ZIRK_DSP_DESCRIPTION, systemregister)
                                                          : sizeof description;
}

ZIRK_RESULT PluginFactory::init()
{
    return mCodecCrit.create();
}

ZIRK_RESULT PluginFactory::release(bool force)
{
    for (ZIRK_PLUGINTYPE type : {ZIRK_PLUGINTYPE_CODEC, ZIRK_PLUGINTYPE_DSP, ZIRK_PLUGINTYPE_OUTPUT})
        while (Plugin *plugin = mPlugins[type].first())
            ZIRK_TRY(unloadPlugin(plugin->mList ? plugin->mList->firstHandle() : plugin->mHandle, force));
    PoolDelete{}(this);
    return ZIRK_OK;
}

ZIRK_RESULT PluginFactory::releaseHostPlugins(uint32_t exceptHandle)
{
    for (uint32_t handle = mFirstHostHandle; handle < mNextHandle; ++handle)
    {
        const Plugin *plugin = findPlugin(handle);
        const Plugin *keptPlugin = findPlugin(exceptHandle);
        if (plugin && plugin != keptPlugin && (!plugin->mList || !keptPlugin || plugin->mList != keptPlugin->mList))
            ZIRK_TRY(unloadPlugin(plugin->mList ? plugin->mList->firstHandle() : handle, true));
    }
    if (exceptHandle < mFirstHostHandle)
        mNextHandle = mFirstHostHandle; // the host's plugins get the same handles as in a new system
    return ZIRK_OK;
}

ZIRK_RESULT PluginFactory::setPluginPath(const char *path)
{
    ZIRK_REQUIRE(path && strlen(path) < sizeof mPath, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_strcpy_safe(mPath, path, sizeof mPath);
    return ZIRK_OK;
}

// --- Registering.

ZIRK_RESULT PluginFactory::add(Owned<Plugin> plugin, Plugin *nextPlugin, uint32_t *handle)
{
    IntrusiveList<Plugin> &plugins = mPlugins[plugin->mType];
    auto position = plugins.begin();
    while (position != plugins.end() && *position != nextPlugin)
        ++position;
    ZIRK_TRY(position == plugins.end() ? plugins.pushBack(plugin.get()) : plugins.insertBefore(position, plugin.get()));
    plugin->mHandle = mNextHandle++;
    give(handle, plugin->mHandle);
    plugin.release();
    return ZIRK_OK;
}

ZIRK_RESULT PluginFactory::registerCodec(const ZIRK_CODEC_DESCRIPTION *description, uint32_t *handle, uint32_t priority)
{
    ZIRK_REQUIRE(description, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(description->apiversion == ZIRK_CODEC_PLUGIN_VERSION, ZIRK_ERR_PLUGIN_SDK);
    ZIRK_CODEC_DESCRIPTION_EX fullDescription = {};
    static_cast<ZIRK_CODEC_DESCRIPTION &>(fullDescription) = *description;
    return registerCodec(&fullDescription, handle, priority);
}

ZIRK_RESULT PluginFactory::registerCodec(const ZIRK_CODEC_DESCRIPTION_EX *description, uint32_t *handle,
                                         uint32_t priority)
{
    ZIRK_REQUIRE(description, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(description->apiversion == ZIRK_CODEC_PLUGIN_VERSION, ZIRK_ERR_PLUGIN_SDK);
    Owned<CodecPlugin> codec = make<CodecPlugin>(*description, priority);
    ZIRK_REQUIRE(codec, ZIRK_ERR_NO_MEMORY);
    codec->mDescription.mHandle = mNextHandle;

    CritScope lock(mCodecCrit);
    Plugin *nextPlugin = nullptr;
    for (Plugin *codecPlugin : mPlugins[ZIRK_PLUGINTYPE_CODEC])
        if (!nextPlugin && static_cast<CodecPlugin *>(codecPlugin)->mPriority > priority)
            nextPlugin = codecPlugin;
    return add(std::move(codec), nextPlugin, handle);
}

ZIRK_RESULT PluginFactory::registerOutput(const ZIRK_OUTPUT_DESCRIPTION *description, uint32_t *handle)
{
    ZIRK_REQUIRE(description, ZIRK_ERR_BAD_ARGUMENT);
    OutputDescription fullDescription;
    static_cast<ZIRK_OUTPUT_DESCRIPTION &>(fullDescription) = *description;
    fullDescription.type = ZIRK_OUTPUTTYPE_PLUGIN;
    return registerOutput(&fullDescription, handle);
}

ZIRK_RESULT PluginFactory::registerOutput(const OutputDescription *description, uint32_t *handle)
{
    ZIRK_REQUIRE(description, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(description->apiversion == ZIRK_OUTPUT_PLUGIN_VERSION, ZIRK_ERR_PLUGIN_SDK);
    Owned<OutputPlugin> output = make<OutputPlugin>(*description);
    ZIRK_REQUIRE(output, ZIRK_ERR_NO_MEMORY);
    output->mDescription.handle = mNextHandle;
    return add(std::move(output), nullptr, handle);
}

// Copies the description, the pointers to its parameters, and the parameters themselves into one block of memory.
static ZIRK_RESULT copyDescription(const ZIRK_DSP_DESCRIPTION &description, OwnedArray<char> *copy)
{
    const int parameterCount = description.numparameters;
    ZIRK_REQUIRE(parameterCount >= 0 && (parameterCount == 0 || description.paramdesc), ZIRK_ERR_BAD_ARGUMENT);
    for (int i = 0; i < parameterCount; ++i)
        ZIRK_REQUIRE(description.paramdesc[i], ZIRK_ERR_BAD_ARGUMENT);
    *copy = makeArray<char>(sizeof description + uint64_t(parameterCount) * (sizeof(ZIRK_DSP_PARAMETER_DESC *) +
                                                                             sizeof(ZIRK_DSP_PARAMETER_DESC)));
    ZIRK_REQUIRE(*copy, ZIRK_ERR_NO_MEMORY);

    auto *fullDescription = reinterpret_cast<ZIRK_DSP_DESCRIPTION *>(copy->get());
    auto **parameterPointers = reinterpret_cast<ZIRK_DSP_PARAMETER_DESC **>(fullDescription + 1);
    auto *parameters = reinterpret_cast<ZIRK_DSP_PARAMETER_DESC *>(parameterPointers + parameterCount);
    memcpy(fullDescription, &description, descriptionBytes(description));
    for (int i = 0; i < parameterCount; ++i)
    {
        parameters[i] = *description.paramdesc[i];
        parameterPointers[i] = &parameters[i];
    }
    if (parameterCount > 0)
        fullDescription->paramdesc = parameterPointers;
    if (!fullDescription->process)
        fullDescription->numinputbuffers = fullDescription->numoutputbuffers = 1;
    return ZIRK_OK;
}

ZIRK_RESULT PluginFactory::registerDSP(const ZIRK_DSP_DESCRIPTION *description, uint32_t *handle, int type)
{
    ZIRK_REQUIRE(description, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(description->sdkversion <= ZIRK_DSP_SDK_VERSION, ZIRK_ERR_PLUGIN_SDK);
    Owned<DSPPlugin> dsp = make<DSPPlugin>(DSPRegistration{.mInstanceSize = sizeof(DSPI), .mType = type});
    ZIRK_REQUIRE(dsp, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(copyDescription(*description, &dsp->mDescription));
    dsp->mRegistration.mDescription = reinterpret_cast<ZIRK_DSP_DESCRIPTION *>(dsp->mDescription.get());
    return registerDSP(std::move(dsp), handle);
}

ZIRK_RESULT PluginFactory::registerDSP(const DSPRegistration *registration, uint32_t *handle)
{
    ZIRK_REQUIRE(registration && registration->mDescription, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(registration->mDescription->sdkversion <= ZIRK_DSP_SDK_VERSION, ZIRK_ERR_PLUGIN_SDK);
    Owned<DSPPlugin> dsp = make<DSPPlugin>(*registration);
    ZIRK_REQUIRE(dsp, ZIRK_ERR_NO_MEMORY);
    return registerDSP(std::move(dsp), handle);
}

ZIRK_RESULT PluginFactory::registerDSP(Owned<DSPPlugin> dsp, uint32_t *handle)
{
    const ZIRK_DSP_DESCRIPTION &description = *dsp->mRegistration.mDescription;
    ZIRK_DSP_STATE state = stateWithoutUnit();
    if (description.systemregister)
        ZIRK_TRY(description.systemregister(&state));
    if (description.mixstage)
    {
        SystemCrit lock(mSystem, CRIT_DSP_GRAPH, mSystem->mInitialized);
        ZIRK_TRY(mMixStagePlugins.pushBack(dsp.get()));
    }
    dsp->mRegistration.mHandle = mNextHandle;
    const int type = dsp->mRegistration.mType;
    if (type > ZIRK_DSP_TYPE_UNKNOWN && type < ZIRK_DSP_TYPE_MAX)
        mDSPByType[type] = dsp.get();
    return add(std::move(dsp), nullptr, handle);
}

ZIRK_DSP_STATE PluginFactory::stateWithoutUnit() const
{
    ZIRK_DSP_STATE state = {};
    state.functions = &gDSPStateFunctions;
    state.systemobject = int(mSystem->mSystemIndex);
    return state;
}

// --- Libraries.

// Tries up to four paths: first `filename` with kLibraryExtension at its end, then `filename` as it is. Each of these
// two names is searched first in the plugin folder, and then at the path that the host has given. If no file can be
// loaded, returns the error of the first file that exists.
ZIRK_RESULT PluginFactory::openLibrary(const char *filename, LibraryPath &name, ZIRK_OS_LIBRARY **library) const
{
    const size_t nameLength = strlen(filename), extensionLength = sizeof kLibraryExtension - 1;
    const bool hasExtension =
        nameLength >= extensionLength && strcmp(filename + nameLength - extensionLength, kLibraryExtension) == 0;
    const size_t folderLength = strlen(mPath);
    const bool hasSeparator = folderLength == 0 || mPath[folderLength - 1] == '/' || mPath[folderLength - 1] == '\\';
    ZIRK_RESULT firstError = ZIRK_ERR_FILE_MISSING;
    for (const char *extension : {kLibraryExtension, ""})
        for (const bool isInPluginFolder : {true, false})
        {
            if ((hasExtension && *extension) || (isInPluginFolder && folderLength == 0))
                continue;
            ZIRK_snprintf(name, sizeof name, "%s%s", filename, extension);
            LibraryPath path;
            const int pathLength = ZIRK_snprintf(path, sizeof path, "%s%s%s", isInPluginFolder ? mPath : "",
                                                 isInPluginFolder && !hasSeparator ? "/" : "", name);
            const ZIRK_RESULT result =
                pathLength < int(sizeof path) ? ZIRK_OS_Library_Load(path, library) : ZIRK_ERR_FILE_MISSING;
            if (result == ZIRK_OK)
                return ZIRK_OK;
            if (firstError == ZIRK_ERR_FILE_MISSING)
                firstError = result;
        }
    return firstError;
}

ZIRK_RESULT PluginFactory::loadPlugin(const char *filename, uint32_t *handle, uint32_t priority)
{
    uint32_t loadedHandle = 0;
    give(handle, 0);
    ZIRK_REQUIRE(filename && *filename, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(strlen(filename) < kMaxLibraryNameLength, ZIRK_ERR_BAD_ARGUMENT);
    LibraryPath name;
    ZIRK_OS_LIBRARY *library = nullptr;
    ZIRK_TRY(openLibrary(filename, name, &library));
    const ZIRK_RESULT result = registerFromLibrary(library, name, &loadedHandle, priority);
    if (result != ZIRK_OK)
    {
        ZIRK_OS_Library_Free(library);
        return result;
    }
    give(handle, loadedHandle);
    return ZIRK_OK;
}

// Gets a description from the library's function with the name `symbol`. Returns false if the library has no such
// function.
template <class Description>
static bool getDescription(ZIRK_OS_LIBRARY *library, const char *symbol, const Description **description)
{
    void *address = nullptr;
    if (ZIRK_OS_Library_GetProcAddress(library, symbol, &address) != ZIRK_OK || !address)
        return false;
    *description = reinterpret_cast<const Description *(*)()>(address)();
    return true;
}

// Registers the plugins of a library. The library exports one of the functions whose names are in the strings below.
// This function returns the description of one plugin, or a list of descriptions.
ZIRK_RESULT PluginFactory::registerFromLibrary(ZIRK_OS_LIBRARY *library, const char *name, uint32_t *handle,
                                               uint32_t priority)
{
    if (const ZIRK_PLUGINLIST * plugins; getDescription(library, "ZIRKGetPluginDescriptionList", &plugins))
        return registerList(plugins, handle, priority);
    if (const ZIRK_CODEC_DESCRIPTION * codec; getDescription(library, "ZIRKGetCodecDescription", &codec))
        return registerCodec(codec, handle, priority);
    if (const ZIRK_CODEC_DESCRIPTION_EX * codec; getDescription(library, "ZIRKGetCodecDescriptionEx", &codec))
    {
        ZIRK_REQUIRE(codec, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_CODEC_DESCRIPTION_EX description = *codec;
        description.mObjectFunctions = nullptr; // a plugin may have data of its own here
        return registerCodec(&description, handle, priority);
    }
    if (const ZIRK_DSP_DESCRIPTION * dsp; getDescription(library, "ZIRKGetDSPDescription", &dsp))
        return registerDSP(dsp, handle);
    if (const DSPRegistration * dsp; getDescription(library, "ZIRKGetDSPDescriptionEx", &dsp))
    {
        ZIRK_REQUIRE(dsp, ZIRK_ERR_BAD_ARGUMENT);
        // A registration in a plugin library is shorter than DSPRegistration: it ends before mConstruct.
        DSPRegistration registration = {};
        memcpy(static_cast<void *>(&registration), dsp, offsetof(DSPRegistration, mConstruct));
        return registerDSP(&registration, handle);
    }
    if (const ZIRK_OUTPUT_DESCRIPTION * output; getDescription(library, "ZIRKGetOutputDescription", &output))
        return registerOutput(output, handle);
    if (const RecordingOutputDescription * output; getDescription(library, "ZIRKGetOutputDescriptionEx", &output))
    {
        ZIRK_REQUIRE(output, ZIRK_ERR_BAD_ARGUMENT);
        OutputDescription fullDescription;
        static_cast<RecordingOutputDescription &>(fullDescription) = *output;
        return registerOutput(&fullDescription, handle);
    }

    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "PluginFactory", "loadPlugin", "No ZIRK symbols found in dynamic library '%s'\n",
             name);
    return ZIRK_ERR_FILE_LOAD;
}

// Registers all plugins of a library, or none if one of them fails. `*handle` becomes the handle of the first plugin.
ZIRK_RESULT PluginFactory::registerList(const ZIRK_PLUGINLIST *plugins, uint32_t *handle, uint32_t priority)
{
    int listCount = 0;
    while (plugins && plugins[listCount].type != ZIRK_PLUGINTYPE_MAX && plugins[listCount].description)
        listCount++;
    ZIRK_ASSERT(listCount > 0, ZIRK_ERR_FILE_LOAD);
    Owned<PluginList> list = make<PluginList>();
    ZIRK_REQUIRE(list, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(list->mHandles.resize(listCount));

    ZIRK_RESULT result = ZIRK_OK;
    for (int i = 0; i < listCount && result == ZIRK_OK; ++i)
    {
        const void *description = plugins[i].description;
        uint32_t &nestedHandle = list->mHandles[i];
        nestedHandle = 0;
        if (plugins[i].type == ZIRK_PLUGINTYPE_CODEC)
            result = registerCodec(static_cast<const ZIRK_CODEC_DESCRIPTION *>(description), &nestedHandle, priority);
        else if (plugins[i].type == ZIRK_PLUGINTYPE_DSP)
            result = registerDSP(static_cast<const ZIRK_DSP_DESCRIPTION *>(description), &nestedHandle);
        else if (plugins[i].type == ZIRK_PLUGINTYPE_OUTPUT)
            result = registerOutput(static_cast<const ZIRK_OUTPUT_DESCRIPTION *>(description), &nestedHandle);
        if (nestedHandle)
            findPlugin(nestedHandle)->mList = list.get();
    }
    *handle = list->firstHandle();
    if (result == ZIRK_OK && *handle == 0)
        result = ZIRK_ERR_FILE_LOAD;
    if (result == ZIRK_OK)
    {
        list.release();
        return ZIRK_OK;
    }
    trace(result, __FILE__, __LINE__);
    if (*handle)
        ZIRK_TRY(unloadList(list.release(), true));
    return result;
}

ZIRK_RESULT PluginFactory::unloadPlugin(uint32_t handle, bool force)
{
    Plugin *plugin = findPlugin(handle);
    if (!plugin)
        return ZIRK_OK;
    if (PluginList *list = plugin->mList) // the handles of the other plugins in the list do nothing
        return handle == list->firstHandle() ? unloadList(list, force) : ZIRK_OK;
    const auto *dsp = findPlugin<DSPPlugin>(handle, ZIRK_PLUGINTYPE_DSP);
    ZIRK_REQUIRE(force || !dsp || dsp->mNumUnits == 0, ZIRK_ERR_DSP_STILL_LINKED);
    return remove(plugin, force);
}

// Unregisters all plugins of a library. Without `force`, the call fails if a unit of any of these plugins still exists.
ZIRK_RESULT PluginFactory::unloadList(PluginList *list, bool force)
{
    for (uint32_t handle : list->mHandles)
        if (const auto *dsp = findPlugin<DSPPlugin>(handle, ZIRK_PLUGINTYPE_DSP))
            ZIRK_REQUIRE(force || dsp->mNumUnits == 0, ZIRK_ERR_DSP_STILL_LINKED);
    for (int i = list->mHandles.count() - 1; i >= 0; i--)
        if (Plugin *plugin = findPlugin(list->mHandles[i]))
        {
            ZIRK_TRY(remove(plugin, force));
            list->mHandles[i] = 0;
        }
    PoolDelete{}(list);
    return ZIRK_OK;
}

ZIRK_RESULT PluginFactory::remove(Plugin *plugin, bool force)
{
    if (plugin->mType == ZIRK_PLUGINTYPE_DSP)
    {
        auto *dsp = static_cast<DSPPlugin *>(plugin);
        const ZIRK_DSP_DESCRIPTION &description = *dsp->mRegistration.mDescription;
        ZIRK_DSP_STATE state = stateWithoutUnit();
        if (description.systemderegister)
            if (const ZIRK_RESULT result = description.systemderegister(&state); result != ZIRK_OK)
            {
                trace(result, __FILE__, __LINE__);
                ZIRK_REQUIRE(force, result);
            }
        if (description.mixstage)
        {
            SystemCrit lock(mSystem, CRIT_DSP_GRAPH, mSystem->mInitialized);
            mMixStagePlugins.unlink(dsp);
        }
        for (DSPPlugin *&byType : mDSPByType)
            if (byType == dsp)
                byType = nullptr;
    }
    // The library is unloaded last, because it may contain the descriptions.
    auto *library = static_cast<ZIRK_OS_LIBRARY *>(plugin->mLibrary);
    {
        CritScope lock(plugin->mType == ZIRK_PLUGINTYPE_CODEC ? mCodecCrit.get() : nullptr);
        PoolDelete{}(plugin);
    }
    if (library)
        ZIRK_TRY(ZIRK_OS_Library_Free(library));
    return ZIRK_OK;
}

// --- Looking up.

Plugin *PluginFactory::findPlugin(uint32_t handle) const
{
    for (const IntrusiveList<Plugin> &plugins : mPlugins)
        for (Plugin *plugin : plugins)
            if (plugin->mHandle == handle)
                return plugin;
    return nullptr;
}

// Is the plugin in the list that hosts read? A unit that decodes compressed samples is not.
static bool isVisibleToHost(const Plugin *plugin)
{
    return plugin->mType != ZIRK_PLUGINTYPE_DSP ||
           static_cast<const DSPPlugin *>(plugin)->mRegistration.mType != DSP_TYPE_CODEC;
}

ZIRK_RESULT PluginFactory::getNumPlugins(ZIRK_PLUGINTYPE type, int *count) const
{
    ZIRK_REQUIRE(count && uint32_t(type) < ZIRK_PLUGINTYPE_MAX, ZIRK_ERR_BAD_ARGUMENT);
    *count = 0;
    for (const Plugin *plugin : mPlugins[type])
        *count += isVisibleToHost(plugin);
    return ZIRK_OK;
}

ZIRK_RESULT PluginFactory::getPluginHandle(ZIRK_PLUGINTYPE type, int index, uint32_t *handle) const
{
    ZIRK_REQUIRE(handle && uint32_t(type) < ZIRK_PLUGINTYPE_MAX && index >= 0, ZIRK_ERR_BAD_ARGUMENT);
    for (const Plugin *plugin : mPlugins[type])
        if (isVisibleToHost(plugin) && index-- == 0)
        {
            *handle = plugin->mHandle;
            return ZIRK_OK;
        }
    return ZIRK_ERR_BAD_ARGUMENT;
}

ZIRK_RESULT PluginFactory::getPluginInfo(uint32_t handle, ZIRK_PLUGINTYPE *type, char *name, int length,
                                         uint32_t *version) const
{
    const Plugin *plugin = findPlugin(handle);
    ZIRK_REQUIRE(plugin, ZIRK_ERR_PLUGIN_UNAVAILABLE);
    const auto writeInfo = [&](const char *pluginName, uint32_t pluginVersion)
    {
        give(type, plugin->mType);
        if (name)
            ZIRK_strcpy_safe(name, pluginName ? pluginName : "", length);
        give(version, pluginVersion);
        return ZIRK_OK;
    };
    if (plugin->mType == ZIRK_PLUGINTYPE_OUTPUT)
    {
        const OutputDescription &output = static_cast<const OutputPlugin *>(plugin)->mDescription;
        return writeInfo(output.name, output.version);
    }
    if (plugin->mType == ZIRK_PLUGINTYPE_CODEC)
    {
        const ZIRK_CODEC_DESCRIPTION &codec = static_cast<const CodecPlugin *>(plugin)->mDescription;
        return writeInfo(codec.name, codec.version);
    }
    const ZIRK_DSP_DESCRIPTION &dsp = *static_cast<const DSPPlugin *>(plugin)->mRegistration.mDescription;
    return writeInfo(dsp.name, dsp.version);
}

ZIRK_RESULT PluginFactory::getNumNestedPlugins(uint32_t handle, int *count) const
{
    ZIRK_ASSERT(count, ZIRK_ERR_BAD_ARGUMENT);
    const Plugin *plugin = findPlugin(handle);
    *count = plugin && plugin->mList ? plugin->mList->mHandles.count() : 1;
    return ZIRK_OK;
}

ZIRK_RESULT PluginFactory::getNestedPlugin(uint32_t handle, int index, uint32_t *nestedHandle) const
{
    ZIRK_ASSERT(nestedHandle, ZIRK_ERR_BAD_ARGUMENT);
    const Plugin *plugin = findPlugin(handle);
    if (const PluginList *list = plugin ? plugin->mList : nullptr)
    {
        ZIRK_ASSERT(index >= 0, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_ASSERT_TEXT(index < list->mHandles.count(), "index < info->mCount", ZIRK_ERR_BAD_ARGUMENT);
        *nestedHandle = list->mHandles[index];
        return ZIRK_OK;
    }
    ZIRK_ASSERT(index == 0, ZIRK_ERR_BAD_ARGUMENT);
    *nestedHandle = handle;
    return ZIRK_OK;
}

ZIRK_RESULT PluginFactory::getOutput(uint32_t handle, const OutputDescription **description) const
{
    ZIRK_REQUIRE(description, ZIRK_ERR_BAD_ARGUMENT);
    const auto *output = findPlugin<OutputPlugin>(handle, ZIRK_PLUGINTYPE_OUTPUT);
    *description = output ? &output->mDescription : nullptr;
    return output ? ZIRK_OK : ZIRK_ERR_PLUGIN_UNAVAILABLE;
}

ZIRK_RESULT PluginFactory::getDSP(uint32_t handle, const DSPRegistration **registration) const
{
    ZIRK_REQUIRE(registration, ZIRK_ERR_BAD_ARGUMENT);
    const auto *dsp = findPlugin<DSPPlugin>(handle, ZIRK_PLUGINTYPE_DSP);
    *registration = dsp ? &dsp->mRegistration : nullptr;
    return dsp ? ZIRK_OK : ZIRK_ERR_PLUGIN_UNAVAILABLE;
}

ZIRK_RESULT PluginFactory::getDSPByType(ZIRK_DSP_TYPE type, const DSPRegistration **registration) const
{
    const DSPPlugin *dsp = uint32_t(type) < ZIRK_DSP_TYPE_MAX ? mDSPByType[type] : nullptr;
    if (!dsp)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "PluginFactory", "getDSPByType", "ERROR! Cannot find dsp of type %d.\n", type);
        return ZIRK_ERR_PLUGIN_UNAVAILABLE;
    }
    *registration = &dsp->mRegistration;
    return ZIRK_OK;
}

bool PluginFactory::hasDSP(const char *name) const
{
    for (const Plugin *plugin : mPlugins[ZIRK_PLUGINTYPE_DSP])
        if (isVisibleToHost(plugin) &&
            !strcmp(static_cast<const DSPPlugin *>(plugin)->mRegistration.mDescription->name, name))
            return true;
    return false;
}

ZIRK_RESULT PluginFactory::getCodecs(DynamicArray<ZIRK_CODEC_DESCRIPTION_EX> *descriptions) const
{
    CritScope lock(mCodecCrit);
    for (const Plugin *plugin : mPlugins[ZIRK_PLUGINTYPE_CODEC])
        ZIRK_TRY(descriptions->pushBack(static_cast<const CodecPlugin *>(plugin)->mDescription));
    return ZIRK_OK;
}

// --- Units.

ZIRK_RESULT PluginFactory::createDSP(const DSPRegistration *registration, const ZIRK_DSP_DESCRIPTION *description,
                                     DSPI **unit)
{
    ZIRK_REQUIRE(mSystem->mConnectionPool, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(unit && (registration || description), ZIRK_ERR_BAD_ARGUMENT);
    DSPRegistration unitRegistration = registration ? *registration : DSPRegistration{.mInstanceSize = sizeof(DSPI)};
    ZIRK_REQUIRE(unitRegistration.mInstanceSize >= 0, ZIRK_ERR_INTERNAL_FAULT);
    OwnedArray<char> descriptionCopy;
    if (description)
    {
        ZIRK_TRY(copyDescription(*description, &descriptionCopy));
        unitRegistration.mDescription = reinterpret_cast<ZIRK_DSP_DESCRIPTION *>(descriptionCopy.get());
    }

    DSPI *newUnit = *unit;
    OwnedArray<char> memory;
    if (!newUnit)
    {
        unitRegistration.mInstanceSize = std::max(unitRegistration.mInstanceSize, int32_t(sizeof(DSPI)));
        memory = makeArray<char>(size_t(unitRegistration.mInstanceSize) + kUnitAlignment);
        ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
        const uintptr_t alignedMemory = (uintptr_t(memory.get()) + kUnitAlignment - 1) & ~(kUnitAlignment - 1);
        newUnit = unitRegistration.mConstruct ? unitRegistration.mConstruct(reinterpret_cast<void *>(alignedMemory))
                                              : new (reinterpret_cast<void *>(alignedMemory)) DSPI;
        newUnit->mMemory = memory.get();
    }
    newUnit->mSystem = mSystem;
    newUnit->mState.functions = &gDSPStateFunctions;
    newUnit->mState.systemobject = int(mSystem->mSystemIndex);
    const ZIRK_RESULT result = newUnit->init(&unitRegistration);
    if (result != ZIRK_OK)
    {
        if (memory)
            newUnit->~DSPI();
        return result;
    }
    if (descriptionCopy.release())
        newUnit->mJob.set(DSP_OWNS_DESCRIPTION);
    memory.release();
    *unit = newUnit;
    return ZIRK_OK;
}

ZIRK_RESULT PluginFactory::createDSPByPlugin(uint32_t handle, DSPI **unit)
{
    auto *dsp = findPlugin<DSPPlugin>(handle, ZIRK_PLUGINTYPE_DSP);
    ZIRK_REQUIRE(dsp, ZIRK_ERR_PLUGIN_UNAVAILABLE);
    ZIRK_TRY(createDSP(&dsp->mRegistration, nullptr, unit));
    (*unit)->mJob.set(DSP_FROM_PLUGIN);
    dsp->mNumUnits++;
    return ZIRK_OK;
}

void PluginFactory::countReleasedUnit(uint32_t handle)
{
    if (auto *dsp = findPlugin<DSPPlugin>(handle, ZIRK_PLUGINTYPE_DSP); dsp && dsp->mNumUnits > 0)
        dsp->mNumUnits--;
}

ZIRK_RESULT PluginFactory::notifyMixStage(ZIRK_DSP_MIXSTAGE stage)
{
    FirstFailure result;
    for (const DSPPlugin *dsp : mMixStagePlugins)
    {
        ZIRK_DSP_STATE state = stateWithoutUnit();
        result.note(dsp->mRegistration.mDescription->mixstage(&state, stage));
    }
    return result;
}
