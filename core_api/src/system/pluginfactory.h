// The codecs, units and outputs that one engine system can use: the built-in ones, and those of the host and of plugin
// libraries. Each has a handle. Handles count up from 1, and are never used again.
//
// Host threads hold the API lock for all calls. Only getCodecs() may be called by background threads, without this
// lock.
#pragma once
#include "codec/codec.h"
#include "container/array.h"
#include "dsp/dspi.h"
#include "output/output_description.h"
#include "runtime/lock.h"

// The plugins of a library that contains several plugins. The handle of the first plugin stands for the library.
struct PluginList
{
    DynamicArray<uint32_t> mHandles; // 0 for entries that are not plugins

    uint32_t firstHandle() const
    {
        for (uint32_t handle : mHandles)
            if (handle)
                return handle;
        return 0;
    }
};

// A registered codec, output or type of unit, built-in or not.
struct Plugin : ListNode<Plugin>
{
    Plugin(ZIRK_PLUGINTYPE type, void *library) : mType(type), mLibrary(library) {}
    virtual ~Plugin() = default;

    const ZIRK_PLUGINTYPE mType;
    uint32_t mHandle = 0;
    PluginList *mList = nullptr; // all plugins of the same library; null if the library has only one plugin
    void *const mLibrary;        // the library to unload with the plugin; null if it stays loaded
};

// A registered codec.
struct CodecPlugin : Plugin
{
    CodecPlugin(const ZIRK_CODEC_DESCRIPTION_EX &description, uint32_t priority)
        : Plugin(ZIRK_PLUGINTYPE_CODEC, description.mLibrary), mDescription(description), mPriority(priority)
    {
    }

    ZIRK_CODEC_DESCRIPTION_EX mDescription;
    const uint32_t mPriority; // codecs with lower numbers are tried first
};

// A registered output.
struct OutputPlugin : Plugin
{
    explicit OutputPlugin(const OutputDescription &description)
        : Plugin(ZIRK_PLUGINTYPE_OUTPUT, description.library), mDescription(description)
    {
    }

    OutputDescription mDescription;
};

// Tags the list of unit types that have a mixstage callback. The list is guarded by CRIT_DSP_GRAPH.
struct InMixStageList;

// A registered type of unit.
struct DSPPlugin : Plugin, ListNode<DSPPlugin, InMixStageList>
{
    explicit DSPPlugin(const DSPRegistration &registration)
        : Plugin(ZIRK_PLUGINTYPE_DSP, registration.mLibrary), mRegistration(registration)
    {
    }

    DSPRegistration mRegistration;
    OwnedArray<char> mDescription; // the copy to which mRegistration points; null if the description wasn't copied
    int mNumUnits = 0;             // number of existing units that createDSPByPlugin() has created
};

// The size of a unit's description in bytes. Plugins that were built with older headers have a shorter description.
size_t descriptionBytes(const ZIRK_DSP_DESCRIPTION &description);

// The functions that units may call: systemi_services.cpp
extern const ZIRK_DSP_STATE_FUNCTIONS gDSPStateFunctions;

class PluginFactory
{
public:
    explicit PluginFactory(SystemCore *system) : mSystem(system) {}
    ZIRK_RESULT init();

    // Unregisters all plugins, and frees the factory. Without `force`, the call fails while units of plugins exist.
    ZIRK_RESULT release(bool force);
    // Unregisters all plugins of the host, except for the plugin with the handle `exceptHandle` and all others of its
    // library.
    ZIRK_RESULT releaseHostPlugins(uint32_t exceptHandle);
    // Must be called after the built-in plugins have been registered: all later ones belong to the host.
    void endBuiltInPlugins() { mFirstHostHandle = mNextHandle; }
    // Sets the folder in which loadPlugin() searches first.
    ZIRK_RESULT setPluginPath(const char *path);

    // --- Registering. `handle` may be null.
    ZIRK_RESULT registerCodec(const ZIRK_CODEC_DESCRIPTION *description, uint32_t *handle, uint32_t priority);
    ZIRK_RESULT registerCodec(const ZIRK_CODEC_DESCRIPTION_EX *description, uint32_t *handle, uint32_t priority);
    ZIRK_RESULT registerOutput(const ZIRK_OUTPUT_DESCRIPTION *description, uint32_t *handle);
    ZIRK_RESULT registerOutput(const OutputDescription *description, uint32_t *handle);
    // A description from the host is copied. The description in a DSPRegistration is not copied, and must stay valid.
    // `type` is the ZIRK_DSP_TYPE of the unit, with which getDSPByType() finds it; 0 for a plugin without a type.
    ZIRK_RESULT registerDSP(const ZIRK_DSP_DESCRIPTION *description, uint32_t *handle, int type = 0);
    ZIRK_RESULT registerDSP(const DSPRegistration *registration, uint32_t *handle);
    // Opens a library, and registers its plugins. `priority` is the priority of the codecs among them.
    ZIRK_RESULT loadPlugin(const char *filename, uint32_t *handle, uint32_t priority);
    // Unregisters a plugin. If its library contains several plugins, the handle of the first one unregisters all of
    // them, and calls with the other handles do nothing. Without `force`, the call fails while units of the plugin
    // exist.
    ZIRK_RESULT unloadPlugin(uint32_t handle, bool force = false);

    // --- Looking up.
    ZIRK_RESULT getNumPlugins(ZIRK_PLUGINTYPE type, int *count) const;
    ZIRK_RESULT getPluginHandle(ZIRK_PLUGINTYPE type, int index, uint32_t *handle) const;
    ZIRK_RESULT getPluginInfo(uint32_t handle, ZIRK_PLUGINTYPE *type, char *name, int length, uint32_t *version) const;
    // If a library contains several plugins, each of their handles has all plugins of this library as nested plugins.
    // Every other plugin has only itself as a nested plugin.
    ZIRK_RESULT getNumNestedPlugins(uint32_t handle, int *count) const;
    ZIRK_RESULT getNestedPlugin(uint32_t handle, int index, uint32_t *nestedHandle) const;

    ZIRK_RESULT getNumOutputs(int *count) const { return getNumPlugins(ZIRK_PLUGINTYPE_OUTPUT, count); }
    ZIRK_RESULT getOutputHandle(int index, uint32_t *handle) const
    {
        return getPluginHandle(ZIRK_PLUGINTYPE_OUTPUT, index, handle);
    }
    ZIRK_RESULT getOutput(uint32_t handle, const OutputDescription **description) const;
    ZIRK_RESULT getDSP(uint32_t handle, const DSPRegistration **registration) const;
    ZIRK_RESULT getDSPByType(ZIRK_DSP_TYPE type, const DSPRegistration **registration) const;
    bool hasDSP(const char *name) const; // whether a type of unit with this name is registered

    // Copies the descriptions of all codecs, in the order in which they are tried. So any thread can open a sound while
    // the host registers and unloads codecs.
    ZIRK_RESULT getCodecs(DynamicArray<ZIRK_CODEC_DESCRIPTION_EX> *descriptions) const;

    // --- Creating units. If `description` is not null, it is copied, and the copy replaces the description in
    // `registration`. Either `registration` or `description` may be null. `*unit` must be null, or a unit that the
    // caller has constructed in its own memory.
    ZIRK_RESULT createDSP(const DSPRegistration *registration, const ZIRK_DSP_DESCRIPTION *description, DSPI **unit);
    ZIRK_RESULT createDSPByPlugin(uint32_t handle, DSPI **unit);
    // Called when a unit that createDSPByPlugin() has created is freed.
    void countReleasedUnit(uint32_t handle);

    // Calls the mixstage callbacks of all types of units. The mixer calls this function in each block, and holds
    // CRIT_DSP_GRAPH.
    ZIRK_RESULT notifyMixStage(ZIRK_DSP_MIXSTAGE stage);

private:
    Plugin *findPlugin(uint32_t handle) const;
    // Returns null if the handle belongs to a plugin of another type.
    template <class T> T *findPlugin(uint32_t handle, ZIRK_PLUGINTYPE type) const
    {
        Plugin *plugin = findPlugin(handle);
        return plugin && plugin->mType == type ? static_cast<T *>(plugin) : nullptr;
    }
    // Inserts the plugin before `nextPlugin`, or at the end of the list if `nextPlugin` is null.
    ZIRK_RESULT add(Owned<Plugin> plugin, Plugin *nextPlugin, uint32_t *handle);
    // Without `force`, the plugin stays registered if its systemderegister callback fails.
    ZIRK_RESULT remove(Plugin *plugin, bool force);
    ZIRK_RESULT registerDSP(Owned<DSPPlugin> dsp, uint32_t *handle);
    using LibraryPath = char[2048];
    // `name` receives the name under which the library was found, without the plugin folder.
    ZIRK_RESULT openLibrary(const char *filename, LibraryPath &name, ZIRK_OS_LIBRARY **library) const;
    ZIRK_RESULT registerFromLibrary(ZIRK_OS_LIBRARY *library, const char *name, uint32_t *handle, uint32_t priority);
    ZIRK_RESULT registerList(const ZIRK_PLUGINLIST *plugins, uint32_t *handle, uint32_t priority);
    ZIRK_RESULT unloadList(PluginList *list, bool force);
    // The state for callbacks that belong to a type of unit, not to a single unit: systemregister, systemderegister and
    // mixstage.
    ZIRK_DSP_STATE stateWithoutUnit() const;

    SystemCore *const mSystem;
    char mPath[256] = {}; // the plugin folder; empty if the host has set none
    uint32_t mNextHandle = 1;
    uint32_t mFirstHostHandle = 1; // plugins with lower handles are built in
    // One list for each type, in the order of registration; codecs are ordered by priority.
    IntrusiveList<Plugin> mPlugins[ZIRK_PLUGINTYPE_MAX];
    OwnedCrit mCodecCrit;                                      // guards the list of codecs
    IntrusiveList<DSPPlugin, InMixStageList> mMixStagePlugins; // guarded by CRIT_DSP_GRAPH
    DSPPlugin *mDSPByType[ZIRK_DSP_TYPE_MAX] = {};             // null for types that are not registered
};
