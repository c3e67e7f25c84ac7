// Object panner: takes its input out of the mix and plays it as a mono voice with a position in space. An output that
// supports 3D objects renders the voice as an object of its own. Other outputs mix the voice into the speakers. If
// there are several listeners, the voice gets one position for all of them: a mean in which the nearest listener counts
// most.
#include "dsp/dsp_fader.h"
#include "dsp/object3d.h"
#include "effect/effect.h"
#include "effect/source3d.h"
#include "effect/units.h"
#include "runtime/latest.h"

#include <cfloat>
#include <cmath>

static constexpr auto kParameters = parameterTable<ZIRK_DSP_OBJECTPAN_NUM_PARAMETERS>(
    dataParameter(ZIRK_DSP_OBJECTPAN_3D_POSITION, "3D Position", "", ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES_MULTI,
                  "3D Position"),
    intParameter(ZIRK_DSP_OBJECTPAN_3D_ROLLOFF, "3D Rolloff", "", 0, 4, 0, "3D Rolloff"),
    floatParameter(ZIRK_DSP_OBJECTPAN_3D_MIN_DISTANCE, "3D Min Distance", "", 0, kMaxDistance, 1, "3D Min Distance"),
    floatParameter(ZIRK_DSP_OBJECTPAN_3D_MAX_DISTANCE, "3D Max Distance", "", 0, kMaxDistance, 20, "3D Max Distance"),
    intParameter(ZIRK_DSP_OBJECTPAN_3D_EXTENT_MODE, "3D Extent Mode", "", 0, 2, 0, "3D Extent Mode"),
    floatParameter(ZIRK_DSP_OBJECTPAN_3D_SOUND_SIZE, "3D Sound Size", "", 0, kMaxDistance, 0, "3D Sound Size"),
    floatParameter(ZIRK_DSP_OBJECTPAN_3D_MIN_EXTENT, "3D Min Extent", "", 0, 360, 0, "3D Min Extent"),
    dataParameter(ZIRK_DSP_OBJECTPAN_OVERALL_GAIN, "Overall Gain", "", ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN,
                  "Overall Gain"),
    floatParameter(ZIRK_DSP_OBJECTPAN_OUTPUT_GAIN, "Output Gain", "", 0, 20, 1, "Output Gain"),
    dataParameter(ZIRK_DSP_OBJECTPAN_ATTENUATION_RNG, "Attenuation Rng", "",
                  ZIRK_DSP_PARAMETER_DATA_TYPE_ATTENUATION_RANGE, "Attenuation Range"),
    boolParameter(ZIRK_DSP_OBJECTPAN_OVERRIDE_RANGE, "Override Range", "", true, "Override Range"));

// Everything that determines the position and gain of the voice.
struct ObjectParameters
{
    ZIRK_VECTOR position;
    float azimuth;  // degrees
    float distance; // from the nearest listener
    float horizontalDistance;
    AttenuationRange range;
    int rolloff;
    int extentMode;
    float soundSize;
    float minExtent;
};

class DSPObjectPan final : public Effect<DSPObjectPan, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {
        .name = "ZIRK 3D Object Pan", .type = ZIRK_DSP_TYPE_OBJECTPAN, .events = DSP_EVENT_LEVEL};

    ZIRK_RESULT onCreated()
    {
        mDownmix.mSystem = mSystem;
        ZIRK_TRY(mSystem->getChannelLayout(ZIRK_SPEAKERMODE_DEFAULT, &mLayout));
        ZIRK_TRY(mActiveSpeakers.update(*mSystem, *mLayout, mSystem->mSpeakerMode));
        return Object3DVoice::create(mSystem, &mVoice);
    }
    ZIRK_RESULT onDestroy()
    {
        if (Object3DVoice *voice = std::exchange(mVoice, nullptr))
            voice->finish();
        return ZIRK_OK;
    }

    ZIRK_RESULT onParameterSet(int);
    ZIRK_RESULT setData(int index, void *data, uint32_t length);
    ZIRK_RESULT getData(int index, void **data, uint32_t *length, char *text);
    ZIRK_RESULT onEvent(uint32_t event, void *data1, void *);
    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation);

private:
    void updateRange();
    void setPosition(const ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI &attributes);
    float distanceGain(const ObjectParameters &parameters) const;
    float outputGain() const { return value<float>(ZIRK_DSP_OBJECTPAN_OUTPUT_GAIN) * mDownstreamGain; }
    float downstreamEnvelopeAt(uint32_t sample) const;
    void updateSlot(Object3DSlot &slot, const ObjectParameters &parameters) const;

    // Guarded by CRIT_PENDING_PARAMETERS.
    AttenuationRange mEventRange = {}; // the range of the event that plays the source
    // The newest parameters of the host. mLatestParameters passes a copy to the mixer.
    ObjectParameters mHostParameters = {};
    ZIRK_DSP_PARAMETER_OVERALLGAIN mOverallGain = {0, 1};

    Latest<ObjectParameters> mLatestParameters;
    // The gain of the units after this one in the graph. The voice bypasses these units, so it is mixed with their
    // gain.
    Relaxed<float> mDownstreamGain = 1;

    // Used by the mixer.
    uint32_t mLatestVersion = 0;       // version of mLatestParameters that the mixer has read
    ObjectParameters mParameters = {}; // the copy that the mixer has read from mLatestParameters
    const Pan *mLayout = nullptr;      // the speaker positions of the mixer's format
    ActiveSpeakers mActiveSpeakers;    // the active speakers of mLayout
    Object3DVoice *mVoice = nullptr;
    DSPConnectionI mDownmix{nullptr}; // mixes the input down to mono
};

constinit const BuiltInUnit kObjectPanUnit = effectUnit<DSPObjectPan>();

// ------------------------------------------------------------------------------------------ what the host sets

void DSPObjectPan::updateRange()
{
    const AttenuationRange unitRange = {value<float>(ZIRK_DSP_OBJECTPAN_3D_MIN_DISTANCE),
                                        value<float>(ZIRK_DSP_OBJECTPAN_3D_MAX_DISTANCE)};
    mHostParameters.range = effectiveRange(value<bool>(ZIRK_DSP_OBJECTPAN_OVERRIDE_RANGE), unitRange, mEventRange);
}

ZIRK_RESULT DSPObjectPan::onParameterSet(int)
{
    SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS);
    updateRange();
    mHostParameters.rolloff = value<int>(ZIRK_DSP_OBJECTPAN_3D_ROLLOFF);
    mHostParameters.extentMode = value<int>(ZIRK_DSP_OBJECTPAN_3D_EXTENT_MODE);
    mHostParameters.soundSize = value<float>(ZIRK_DSP_OBJECTPAN_3D_SOUND_SIZE);
    mHostParameters.minExtent = value<float>(ZIRK_DSP_OBJECTPAN_3D_MIN_EXTENT);
    mLatestParameters.write(mHostParameters);
    return ZIRK_OK;
}

ZIRK_RESULT DSPObjectPan::setData(int index, void *data, uint32_t length)
{
    if (index == ZIRK_DSP_OBJECTPAN_3D_POSITION)
    {
        REQUIRE_RECORD("DSPObjectPan", ZIRK_DSP_OBJECTPAN_3D_POSITION, ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI, data,
                       length);
        const auto &attributes = *static_cast<const ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI *>(data);
        SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS);
        setPosition(attributes);
        mLatestParameters.write(mHostParameters);
        return ZIRK_OK;
    }
    if (index == ZIRK_DSP_OBJECTPAN_ATTENUATION_RNG)
    {
        REQUIRE_RECORD("DSPObjectPan", ZIRK_DSP_OBJECTPAN_ATTENUATION_RANGE, ZIRK_DSP_PARAMETER_ATTENUATION_RANGE, data,
                       length);
        const auto &range = *static_cast<const ZIRK_DSP_PARAMETER_ATTENUATION_RANGE *>(data);
        SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS);
        mEventRange = {range.min, range.max};
        updateRange();
        mLatestParameters.write(mHostParameters);
    }
    return ZIRK_OK;
}

// Finds one position for all listeners: the mean of the source's positions relative to them, in which near listeners
// count more. Listeners too far away to hear the source are ignored. The host's weights only tell which listeners are
// ignored, too: those with a weight of 0, unless all weights are 0.
void DSPObjectPan::setPosition(const ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI &attributes)
{
    const int count = std::max(attributes.numlisteners, 0);
    const auto hasWeight = [](float weight) { return weight > 0; };
    const bool isAnyWeightSet = std::any_of(attributes.weight, attributes.weight + count, hasWeight);
    const auto isIgnored = [&](int i) { return count > 1 && isAnyWeightSet && !hasWeight(attributes.weight[i]); };
    float nearestDistance = FLT_MAX;
    for (int i = 0; i < count; ++i)
        if (!isIgnored(i))
            nearestDistance = std::min(nearestDistance, length(attributes.relative[i].position));

    const float maxDistance = std::max(nearestDistance + mHostParameters.range.max / 2, mHostParameters.range.max);
    ZIRK_VECTOR position = {};
    float weightSum = 0;
    for (int i = 0; i < count; ++i)
    {
        const float distance = length(attributes.relative[i].position);
        if (isIgnored(i) || (count > 1 && distance >= maxDistance))
            continue;
        const float nearness = count > 1 ? 1 - (distance - nearestDistance) / (maxDistance - nearestDistance) : 1;
        position = position + attributes.relative[i].position * (nearness * nearness);
        weightSum += nearness * nearness;
    }
    if (weightSum > 0)
        position = {position.x / weightSum, position.y / weightSum, position.z / weightSum};

    mHostParameters.position = position;
    mHostParameters.distance = nearestDistance;
    mHostParameters.horizontalDistance = horizontalLengthOf(position);
    if (mHostParameters.horizontalDistance > 0) // straight above the listener, the voice keeps its last azimuth
        mHostParameters.azimuth = azimuthOf(position);
}

float DSPObjectPan::distanceGain(const ObjectParameters &parameters) const
{
    float gain = 1;
    Pan::calculateRolloff(parameters.rolloff, &gain, parameters.distance, parameters.range.min, parameters.range.max,
                          mSystem->mRolloffScale);
    return gain;
}

// Returns the overall gain, from which the engine computes how audible a sound is. The first of the two values is 0,
// because the input does not get to the unit's output. The second value is the gain of the voice.
ZIRK_RESULT DSPObjectPan::getData(int index, void **data, uint32_t *length, char *text)
{
    ZIRK_REQUIRE(index == ZIRK_DSP_OBJECTPAN_OVERALL_GAIN, ZIRK_ERR_BAD_ARGUMENT);
    SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS);
    mOverallGain = {0, outputGain() * distanceGain(mHostParameters)};
    *data = &mOverallGain;
    *length = sizeof(mOverallGain);
    if (text)
        *text = 0;
    return ZIRK_OK;
}

// Handles DSP_EVENT_LEVEL: the levels of the units after this one have changed.
ZIRK_RESULT DSPObjectPan::onEvent(uint32_t, void *data1, void *)
{
    mDownstreamGain = *static_cast<const float *>(data1);
    return ZIRK_OK;
}

// ------------------------------------------------------------------------------------------ in the mixer

// Writes the position, the gain and the priority of the voice to the slot of the current block.
void DSPObjectPan::updateSlot(Object3DSlot &slot, const ObjectParameters &parameters) const
{
    const float gain = distanceGain(parameters);
    slot.mPosition = parameters.position;
    slot.mGain = std::min(gain, 1.0f);
    slot.mSpread = extentAt(parameters.horizontalDistance, parameters.extentMode, parameters.range.min,
                            parameters.soundSize, parameters.minExtent);
    std::fill(std::begin(slot.mMatrix), std::end(slot.mMatrix), 0.0f);
    if (mLayout->channels())
        mActiveSpeakers->sumMonoToSurround(1, slot.mMatrix, parameters.azimuth, slot.mSpread, 0, 1);
    else // without speaker positions, the voice plays on the first channel
        slot.mMatrix[0] = 1;

    // Sounds from above get the highest priority, since the speakers around the listener can't play them. Loud sounds
    // come next. A smaller number is a higher priority.
    constexpr float kRightAngle = 1.5707964f;
    const float elevation =
        parameters.position.y > 0 ? std::atan2(parameters.position.y, parameters.horizontalDistance) / kRightAngle : 0;
    slot.mPriority = elevation > 0 ? (1 - elevation * slot.mGain) / 2 : (2 - slot.mGain) / 2;
}

// The product of the volume envelopes of the channel and the groups after this unit, at frame `sample` of the block.
// The voice bypasses these faders, so the unit applies their envelopes to the voice.
float DSPObjectPan::downstreamEnvelopeAt(uint32_t sample) const
{
    float envelopeProduct = 1;
    for (TreeWalk unit(this); unit.moveUp();)
        if (unit->isChannelOrGroupFader())
            envelopeProduct *= static_cast<const DSPFader &>(*unit).envelopeAt(sample);
    return envelopeProduct;
}

ZIRK_RESULT DSPObjectPan::process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *,
                                  bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation)
{
    if (operation == ZIRK_DSP_PROCESS_QUERY && inputsIdle)
        mDownmix.clearSoundHistory(); // the next sound starts at its level, without a ramp
    if (operation == ZIRK_DSP_PROCESS_QUERY)
        return inputsIdle ? ZIRK_ERR_DSP_SILENCE : ZIRK_OK;

    Object3DSlot *slot = mVoice->prepare();
    mDownmix.setMixInternal(kRampSamples, /*fromSilence*/ false, outputGain());
    mDownmix.beginBlock(mJob.mTick, mJob);
    mDownmix.setEnvelope(downstreamEnvelopeAt(0), downstreamEnvelopeAt(frames), frames);
    ZIRK_TRY(mDownmix.mix(slot->mBuffer, in->buffers[0], 1, in->buffernumchannels[0], frames, /*overwrite*/ true));
    std::fill(slot->mBuffer + frames, slot->mBuffer + mSystem->mDSPBlockSize, 0.0f);
    const bool hasSameSpeakers = mActiveSpeakers.areUpToDate(*mSystem);
    if (!hasSameSpeakers)
        ZIRK_TRY(mActiveSpeakers.update(*mSystem, *mLayout, mSystem->mSpeakerMode));
    if (mLatestParameters.read(mParameters, mLatestVersion) || !hasSameSpeakers)
        updateSlot(*slot, mParameters);
    mVoice->commit(slot);
    return ZIRK_ERR_DSP_SILENCE;
}
