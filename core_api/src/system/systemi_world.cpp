// The world around the listeners: the reverbs to which channels send their sound, the 3D zones that set the properties
// of one reverb, and geometry, which blocks sound.
#include "channel/channelgroupi.h"
#include "channel/channeli.h"
#include "channel/geometrymgr.h"
#include "channel/reverbi.h"
#include "core/systemobjects.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dspi.h"
#include "runtime/give.h"
#include "system/systemi.h"
#include "zirk_units.h"

#include <cmath>

constexpr float kMinZoneWeight = 0.001f; // zones with a smaller weight are ignored

ZIRK_RESULT SystemI::setReverbProperties(int instance, const ZIRK_REVERB_PROPERTIES *prop)
{
    ZIRK_REQUIRE(instance >= 0 && instance < ZIRK_REVERB_MAXINSTANCES, ZIRK_ERR_REVERB_BAD_INSTANCE);
    mReverbIsOff[instance] = !prop;
    if (!prop)
        return setReverbPropertiesInternal(instance, nullptr, false);
    mReverbProperties[instance] = clampReverb(*prop);
    return setReverbPropertiesInternal(instance, &mReverbProperties[instance], false);
}

ZIRK_RESULT SystemI::getReverbProperties(int instance, ZIRK_REVERB_PROPERTIES &properties)
{
    ZIRK_REQUIRE(instance >= 0 && instance < ZIRK_REVERB_MAXINSTANCES, ZIRK_ERR_REVERB_BAD_INSTANCE);
    properties = mReverbProperties[instance];
    return ZIRK_OK;
}

// While 3D reverb zones exist, the unit with the index reverb3Dinstance plays a blend. Properties that the host sets
// for this unit are then not applied here, but become a part of the next blend: see update3DReverbs().
ZIRK_RESULT SystemI::setReverbPropertiesInternal(int instance, const ZIRK_REVERB_PROPERTIES *properties,
                                                 bool isZoneBlend)
{
    if (!mOutput)
        return ZIRK_OK;
    if (!properties)
        return releaseReverb(instance);
    if (!mReverb[instance]) // the new unit plays with these properties, at least until the next blend
        ZIRK_TRY(createReverb(instance));
    else if (instance == mAdvancedSettings.reverb3Dinstance && !mReverb3DList.isEmpty() && !isZoneBlend)
        return ZIRK_OK;

    constexpr int kPropertyCount = sizeof(ZIRK_REVERB_PROPERTIES) / sizeof(float);
    // The dry level is the first parameter that is not a property.
    static_assert(kPropertyCount == ZIRK_DSP_SFXREVERB_DRY_LEVEL);
    const float *firstProperty = &properties->DecayTime;
    for (int i = 0; i < kPropertyCount; ++i)
        ZIRK_TRY(mReverb[instance]->setParameterFloat(i, firstProperty[i]));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::createReverb(int instance)
{
    DSPI *unit;
    ZIRK_TRY(createDSPByType(ZIRK_DSP_TYPE_SFXREVERB, &unit));
    const auto connect = [&]() -> ZIRK_RESULT
    {
        int channels = 0;
        ZIRK_TRY(getSpeakerModeChannels(mSpeakerMode, &channels));
        ZIRK_TRY(unit->setChannelFormat(0, channels, mSpeakerMode));
        // The reverb unit adds no dry signal, because the dry signal reaches the mix directly.
        ZIRK_TRY(unit->setParameterFloat(ZIRK_DSP_SFXREVERB_DRY_LEVEL, -80));
        return mMasterChannelGroup->mDSPTail->addInputInTree(unit);
    };
    if (const ZIRK_RESULT result = connect(); result != ZIRK_OK)
    {
        unit->release();
        return result;
    }
    mReverb[instance] = unit;
    ZIRK_TRY(updateReverbConnections(instance));
    return unit->setActive(true);
}

// The fade-out is needed because the reverb's tail may be loud.
ZIRK_RESULT SystemI::releaseReverb(int instance)
{
    if (!mReverb[instance])
        return ZIRK_OK;
    ZIRK_TRY(freeFadedReverb(instance)); // frees an earlier unit that is still fading out
    FadingReverb &fading = mFadingReverb[instance];
    fading = {std::exchange(mReverb[instance], nullptr), mMixerBlockNumber};
    ZIRK_TRY(updateReverbConnections(instance));
    return fading.unit->setWetDryMix(1, 0, 0); // fades the output to silence
}

ZIRK_RESULT SystemI::freeFadedReverb(int instance)
{
    DSPI *const unit = std::exchange(mFadingReverb[instance].unit, nullptr);
    if (!unit)
        return ZIRK_OK;
    ZIRK_TRY(unit->disconnectFrom(nullptr));
    return unit->release();
}

ZIRK_RESULT SystemI::updateReverbConnections(int instance)
{
    for (const int index : mPlaying)
        ZIRK_TRY(mChannel[index].updateReverbConnection(instance));
    if (!mMasterChannelGroup) // the system is being closed, and has already released the groups
        return ZIRK_OK;
    for (ChannelGroupI *group : mMasterChannelGroup->mGroups)
        ZIRK_TRY(group->updateReverbConnectionRecursive(instance));
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::createReverb3D(ReverbI **reverb)
{
    Owned<ReverbI> zone = make<ReverbI>(this);
    ZIRK_REQUIRE(zone && gSystemObjects<ReverbI>.add(zone.get(), this), ZIRK_ERR_NO_MEMORY);
    mReverb3DList.pushBack(zone.get());
    mBlendsReverbs = true;
    ReverbI *const created = zone.release();
    if (reverb) // a host that passes no pointer can't release the zone: it exists until the system closes
        *reverb = created;
    return ZIRK_OK;
}

// Frees reverb units that have faded out. Then blends the properties of the 3D reverb zones by their weights at the
// first listener. If the weights add up to less than 1, the host's own properties get the rest. After the last zone was
// released, only the host's properties are left.
ZIRK_RESULT SystemI::update3DReverbs()
{
    for (int i = 0; i < ZIRK_REVERB_MAXINSTANCES; ++i)
        if (mFadingReverb[i].unit && mMixerBlockNumber - mFadingReverb[i].startBlock >= kFadeOutBlocks)
            ZIRK_TRY(freeFadedReverb(i));
    if (!mBlendsReverbs || !mInitialized)
        return ZIRK_OK;
    const int instance = mAdvancedSettings.reverb3Dinstance;
    mBlendsReverbs = !mReverb3DList.isEmpty();
    if (!mBlendsReverbs && !mReverb[instance]) // there are no zones, and no reverb whose properties must be reset
        return ZIRK_OK;
    const ZIRK_VECTOR &listener = mListener[0].mPosition;
    ReverbBlend blend;
    for (ReverbI *zone : mReverb3DList)
    {
        float weight = zone->mActive ? zone->weightAt(listener) : 0;
        if (weight > 0 && mHasGeometry)
        {
            ZIRK_VECTOR position;
            Occlusion occlusion;
            zone->get3DAttributes(&position, nullptr, nullptr);
            ZIRK_TRY(mGeometryMgr->lineTestAll(listener, position, &occlusion.direct, &occlusion.reverb));
            weight *= occlusion.reverbGain();
        }
        if (weight >= kMinZoneWeight)
        {
            ZIRK_REVERB_PROPERTIES zoneProperties;
            zone->getProperties(zoneProperties);
            blend.add(zoneProperties, weight);
        }
    }
    if (blend.totalWeight() < 1)
        blend.add(mReverbIsOff[instance] ? kSilentReverb : mReverbProperties[instance], 1 - blend.totalWeight());
    const ZIRK_REVERB_PROPERTIES properties = blend.result();
    return setReverbPropertiesInternal(instance, &properties, true);
}

ZIRK_RESULT SystemI::createGeometryInternal(int maxPolygons, int maxVertices, const void *data, int size,
                                            GeometryI **geometry)
{
    if (!mGeometryMgr)
    {
        Owned<GeometryMgr> manager = make<GeometryMgr>(this);
        ZIRK_REQUIRE(manager, ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(manager->init());
        mGeometryMgr = manager.release();
    }
    return mGeometryMgr->create(maxPolygons, maxVertices, data, size, geometry);
}

ZIRK_RESULT SystemI::createGeometry(int maxpolygons, int maxvertices, GeometryI *&geometry)
{
    ZIRK_REQUIRE(maxpolygons >= 1 && maxvertices >= 1, ZIRK_ERR_BAD_ARGUMENT);
    return createGeometryInternal(maxpolygons, maxvertices, nullptr, 0, &geometry);
}

ZIRK_RESULT SystemI::loadGeometry(const void *data, int datasize, GeometryI *&geometry)
{
    ZIRK_REQUIRE(data, ZIRK_ERR_BAD_ARGUMENT);
    return createGeometryInternal(0, 0, data, datasize, &geometry);
}

// The size is only stored for getGeometrySettings(): the engine supports a world of any size.
ZIRK_RESULT SystemI::setGeometrySettings(float maxworldsize)
{
    ZIRK_REQUIRE(std::isfinite(maxworldsize), ZIRK_ERR_BAD_FLOAT);
    ZIRK_REQUIRE(maxworldsize > 0, ZIRK_ERR_BAD_ARGUMENT);
    mMaxWorldSize = maxworldsize;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getGeometrySettings(float &maxworldsize)
{
    maxworldsize = mMaxWorldSize;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getGeometryOcclusion(const ZIRK_VECTOR &listener, const ZIRK_VECTOR &source, float *direct,
                                          float *reverb)
{
    Occlusion occlusion;
    if (mHasGeometry)
        ZIRK_TRY(mGeometryMgr->lineTestAll(listener, source, &occlusion.direct, &occlusion.reverb));
    give(direct, occlusion.direct);
    give(reverb, occlusion.reverb);
    return ZIRK_OK;
}

// Called when the system closes. Also frees objects to which the host still has handles. These handles are invalid from
// then on.
ZIRK_RESULT SystemI::releaseReverbsAndGeometry()
{
    while (!mReverb3DList.isEmpty())
    {
        ReverbI *const zone = *mReverb3DList.begin();
        gSystemObjects<ReverbI>.remove(zone, this);
        mReverb3DList.unlink(zone);
        PoolDelete()(zone);
    }
    mBlendsReverbs = false;
    for (int i = 0; i < ZIRK_REVERB_MAXINSTANCES; ++i)
    {
        ZIRK_TRY(releaseReverb(i));
        ZIRK_TRY(freeFadedReverb(i));
    }
    if (mGeometryMgr)
        ZIRK_TRY(mGeometryMgr->release());
    mGeometryMgr = nullptr;
    return ZIRK_OK;
}
