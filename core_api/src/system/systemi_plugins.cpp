// The plugins of a system. The built-in outputs, codecs and units are registered when the first plugin is needed.
#include "codec/codec_aiff.h"
#include "codec/codec_flac.h"
#include "codec/codec_mpeg.h"
#include "codec/codec_oggvorbis.h"
#include "codec/codec_playlist.h"
#include "codec/codec_qpk5.h"
#include "codec/codec_raw.h"
#include "codec/codec_user.h"
#include "codec/codec_wav.h"
#include "effect/units.h"
#include "music/codec_dls.h"
#include "music/codec_it.h"
#include "music/codec_midi.h"
#include "music/codec_mod.h"
#include "music/codec_s3m.h"
#include "music/codec_xm.h"
#include "profile/profile_dsp.h"
#include "runtime/give.h"
#include "runtime/strings.h"
#include "system/pluginfactory.h"
#include "system/systemi.h"

#include <cstring>

// --- The built-in plugins, in the order in which hosts see them.

static ZIRK_RESULT registerOutputs(PluginFactory &factory)
{
    for (const auto describe :
         {getDeviceOutputDescription, getSpatialOutputDescription, getWavWriterOutputDescription,
          getWavWriterNRTOutputDescription, getNoSoundOutputDescription, getNoSoundNRTOutputDescription})
        ZIRK_TRY(factory.registerOutput(describe(), nullptr));
    return ZIRK_OK;
}

static ZIRK_RESULT registerCodecs(PluginFactory &factory)
{
    const struct
    {
        const ZIRK_CODEC_DESCRIPTION_EX *description;
        uint32_t priority; // codecs with a lower number are tried first
    } codecs[] = {
        {CodecQPK5::getDescription(), 250},      {CodecWav::getDescription(), 600},
        {CodecOggVorbis::getDescription(), 800}, {CodecAIFF::getDescription(), 1000},
        {CodecFLAC::getDescription(), 1100},     {CodecMOD::getDescription(), 1200},
        {CodecS3M::getDescription(), 1300},      {CodecXM::getDescription(), 1400},
        {CodecIT::getDescription(), 1500},       {CodecMIDI::getDescription(), 1600},
        {CodecDLS::getDescription(), 1700},      {CodecMPEG::getDescription(), 2400},
        {CodecPlaylist::getDescription(), 2450}, {CodecRaw::getDescription(), 2500},
        {CodecUser::getDescription(), 2600},
    };
    for (const auto &codec : codecs)
        ZIRK_TRY(factory.registerCodec(codec.description, nullptr, codec.priority));
    return ZIRK_OK;
}

static ZIRK_RESULT registerUnits(PluginFactory &factory)
{
    for (const BuiltInUnit *unit : kBuiltInUnits)
        ZIRK_TRY(factory.registerDSP(unit, nullptr));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::initPlugins()
{
    if (mPluginFactory)
        return ZIRK_OK;
    Owned<PluginFactory> factory = make<PluginFactory>(this);
    ZIRK_REQUIRE(factory, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(factory->init());
    ZIRK_RESULT result = factory->setPluginPath(mPluginPath);
    for (const auto registerAll : {registerOutputs, registerCodecs, registerUnits})
        result = result == ZIRK_OK ? registerAll(*factory) : result;
    if (result != ZIRK_OK)
    {
        factory.release()->release(true);
        return result;
    }
    factory->endBuiltInPlugins(); // plugins that are registered later belong to the host
    mPluginFactory = factory.release();
    return ZIRK_OK;
}

// --- Plugins by handle.

ZIRK_RESULT SystemI::setPluginPath(const char *path)
{
    ZIRK_REQUIRE(path && strlen(path) < sizeof mPluginPath, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_strcpy_safe(mPluginPath, path, sizeof mPluginPath);
    return mPluginFactory ? mPluginFactory->setPluginPath(path) : ZIRK_OK;
}

ZIRK_RESULT SystemI::loadPlugin(const char *filename, unsigned int *handle, unsigned int priority)
{
    ZIRK_TRY(initPlugins());
    return mPluginFactory->loadPlugin(filename, handle, priority);
}

ZIRK_RESULT SystemI::unloadPlugin(unsigned int handle)
{
    ZIRK_TRY(initPlugins());
    if (mInitialized) // a plugin can't be unloaded while it has units: frees those that the host has released
    {
        ZIRK_TRY(flushDSPQueueCmd(true));
        ZIRK_TRY(flushDSPReleaseList());
    }
    return mPluginFactory->unloadPlugin(handle);
}

ZIRK_RESULT SystemI::getNumNestedPlugins(unsigned int handle, int *count)
{
    ZIRK_TRY(initPlugins());
    return mPluginFactory->getNumNestedPlugins(handle, count);
}

ZIRK_RESULT SystemI::getNestedPlugin(unsigned int handle, int index, unsigned int *nestedhandle)
{
    ZIRK_TRY(initPlugins());
    return mPluginFactory->getNestedPlugin(handle, index, nestedhandle);
}

ZIRK_RESULT SystemI::getNumPlugins(ZIRK_PLUGINTYPE plugintype, int *numplugins)
{
    ZIRK_TRY(initPlugins());
    return mPluginFactory->getNumPlugins(plugintype, numplugins);
}

ZIRK_RESULT SystemI::getPluginInfo(unsigned int handle, ZIRK_PLUGINTYPE *plugintype, char *name, int namelen,
                                   unsigned int *version)
{
    ZIRK_TRY(initPlugins());
    return mPluginFactory->getPluginInfo(handle, plugintype, name, namelen, version);
}

ZIRK_RESULT SystemI::registerCodec(const ZIRK_CODEC_DESCRIPTION *description, unsigned int *handle,
                                   unsigned int priority)
{
    ZIRK_TRY(initPlugins());
    give(handle, 0);
    return mPluginFactory->registerCodec(description, handle, priority);
}

ZIRK_RESULT SystemI::registerDSP(const ZIRK_DSP_DESCRIPTION *description, unsigned int *handle)
{
    ZIRK_TRY(initPlugins());
    give(handle, 0);
    ZIRK_REQUIRE(!description || !mPluginFactory->hasDSP(description->name), ZIRK_ERR_DSP_STILL_LINKED);
    return mPluginFactory->registerDSP(description, handle);
}

ZIRK_RESULT SystemI::registerOutput(const ZIRK_OUTPUT_DESCRIPTION *description, unsigned int *handle)
{
    ZIRK_TRY(initPlugins());
    give(handle, 0);
    return mPluginFactory->registerOutput(description, handle);
}

// The following functions fail if no plugins are registered yet.

ZIRK_RESULT SystemI::getPluginHandle(ZIRK_PLUGINTYPE plugintype, int index, unsigned int *handle)
{
    ZIRK_REQUIRE(mPluginFactory, ZIRK_ERR_NOT_INITIALISED);
    return mPluginFactory->getPluginHandle(plugintype, index, handle);
}

ZIRK_RESULT SystemI::getDSPInfoByPlugin(unsigned int handle, const ZIRK_DSP_DESCRIPTION **description)
{
    ZIRK_REQUIRE(mPluginFactory, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(description, ZIRK_ERR_BAD_ARGUMENT);
    const DSPRegistration *registration;
    ZIRK_TRY(mPluginFactory->getDSP(handle, &registration));
    *description = registration->mDescription;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::createDSPByPlugin(unsigned int handle, DSPI **dsp)
{
    ZIRK_REQUIRE(mPluginFactory, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(dsp, ZIRK_ERR_BAD_ARGUMENT);
    *dsp = nullptr;
    return mPluginFactory->createDSPByPlugin(handle, dsp);
}

void SystemI::onPluginDSPFreed(uint32_t handle)
{
    if (mPluginFactory)
        mPluginFactory->countReleasedUnit(handle);
}

ZIRK_RESULT SystemI::notifyMixStage(int stage)
{
    return mPluginFactory->notifyMixStage(ZIRK_DSP_MIXSTAGE(stage));
}

void SystemI::passGraphToProfiler(DSPI *head)
{
    if (mProfileDsp)
        mProfileDsp->prepareGraph(head);
}

// --- Units.

ZIRK_RESULT SystemI::getDSPInfoByType(ZIRK_DSP_TYPE type, const ZIRK_DSP_DESCRIPTION **description)
{
    ZIRK_REQUIRE(mPluginFactory, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(description && type > ZIRK_DSP_TYPE_MIXER && type < ZIRK_DSP_TYPE_MAX, ZIRK_ERR_BAD_ARGUMENT);
    const DSPRegistration *registration;
    ZIRK_TRY(mPluginFactory->getDSPByType(type, &registration));
    *description = registration->mDescription;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::createDSPByType(ZIRK_DSP_TYPE type, DSPI **dsp)
{
    ZIRK_REQUIRE(mPluginFactory, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_REQUIRE(dsp && type > ZIRK_DSP_TYPE_UNKNOWN && type < ZIRK_DSP_TYPE_MAX, ZIRK_ERR_BAD_ARGUMENT);
    static constexpr DSPRegistration mixer = {
        .mName = "ZIRK Mixer unit", .mInstanceSize = sizeof(DSPI), .mType = ZIRK_DSP_TYPE_MIXER};
    const DSPRegistration *registration = &mixer; // a mixer unit only sums its inputs, and needs no description
    if (type != ZIRK_DSP_TYPE_MIXER)
        ZIRK_TRY(mPluginFactory->getDSPByType(type, &registration));
    return createDSP(registration, nullptr, dsp);
}

ZIRK_RESULT SystemI::createDSP(const ZIRK_DSP_DESCRIPTION *description, DSPI **dsp)
{
    ZIRK_REQUIRE(dsp, ZIRK_ERR_BAD_ARGUMENT);
    *dsp = nullptr;
    ZIRK_REQUIRE(description, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mPluginFactory, ZIRK_ERR_NOT_INITIALISED);
    return mPluginFactory->createDSP(nullptr, description, dsp);
}

ZIRK_RESULT SystemI::createDSP(const DSPRegistration *registration, const ZIRK_DSP_DESCRIPTION *description,
                               DSPI **unit, bool allocates)
{
    ZIRK_REQUIRE(unit && registration, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mPluginFactory, ZIRK_ERR_NOT_INITIALISED);
    if (allocates)
        *unit = nullptr;
    ZIRK_TRY(mPluginFactory->createDSP(registration, description, unit));
    return ZIRK_OK;
}
