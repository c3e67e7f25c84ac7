// The pan unit: distributes its input among the speakers, by a stereo balance, by a direction around the listener (2D),
// or by a position in 3D for up to eight listeners. 2D and 3D panning can be blended. The result is always one matrix
// of gains, which a connection applies to the input.
//
// Host threads only store parameters. Each system update sends a copy of all parameters to the mixer, which computes
// the matrix and ramps to it. When a new sound starts, the mixer doesn't wait for the update, but takes the latest
// parameters. So there are three copies: mLatestParameters are those that the host has set last, mSentParameters those
// that the last update has sent, and mParam those of the matrix that the mixer now uses.
//
// A Pan (dsp/pan.h) is the layout of the speakers for one channel format. Its ring speakers are those around the
// listener at ear height. The height speakers are above them.
#include "dsp/connectionpool.h"
#include "dsp/dsp_connectioni.h"
#include "effect/effect.h"
#include "effect/source3d.h"
#include "effect/units.h"
#include "runtime/latest.h"

#include <cmath>
#include <numeric>

// Values of ZIRK_DSP_PAN_PANNING_MODE.
enum
{
    PAN_MONO,
    PAN_STEREO,
    PAN_SURROUND
};
// Values of ZIRK_DSP_PAN_STEREO_SURROUND_MODE.
enum
{
    STEREO_DISTRIBUTED, // the input is spread over the whole extent
    STEREO_DISCRETE     // the left and the right channel are two points
};

constexpr int kAllSpeakers = (1 << ZIRK_SPEAKER_MAX) - 1;

static constexpr auto kParameters = parameterTable<ZIRK_DSP_PAN_NUM_PARAMETERS>(
    intParameter(ZIRK_DSP_PAN_PANNING_MODE, "Panning Mode", "", 0, 2, 2, "Output speaker mode"),
    floatParameter(ZIRK_DSP_PAN_STEREO_POSITION, "Stereo Position", "", -100, 100, 0, "Stereo pan position"),
    floatParameter(ZIRK_DSP_PAN_SURR_DIRECTION, "Surr. Direction", "Deg.", -180, 180, 0, "Surround pan direction"),
    floatParameter(ZIRK_DSP_PAN_SURR_EXTENT, "Surr. Extent", "Deg.", 0, 360, 360, "Surround pan extent"),
    floatParameter(ZIRK_DSP_PAN_SURR_ROTATION, "Surr. Rotation", "Deg.", -180, 180, 0, "Surround pan rotation"),
    floatParameter(ZIRK_DSP_PAN_SURR_LFE_LEVEL, "Surr. LFE Level", "dB", -80, 20, 0, "Surround pan LFE level"),
    intParameter(ZIRK_DSP_PAN_STEREO_SURROUND_MODE, "Stereo-Surround Mode", "", 0, 1, 1, "Stereo-To-Surround Mode"),
    floatParameter(ZIRK_DSP_PAN_SURR_STEREO_SEPARATION, "Surr. Stereo Separation", "Deg.", -180, 180, 60,
                   "Stereo-To-Surround Stereo Separation"),
    floatParameter(ZIRK_DSP_PAN_SURR_STEREO_AXIS, "Surr. Stereo Axis", "Deg.", -180, 180, 0,
                   "Stereo-To-Surround Stereo Axis"),
    intParameter(ZIRK_DSP_PAN_SURR_SPEAKERS_ENABLED, "Surr. Speakers Enabled", "", 0, kAllSpeakers, kAllSpeakers,
                 "Surround Speakers Enabled"),
    dataParameter(ZIRK_DSP_PAN_3D_POSITION, "3D Position", "Deg.", ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES_MULTI,
                  "3D Position"),
    intParameter(ZIRK_DSP_PAN_3D_ROLLOFF, "3D Rolloff", "", 0, 4, 0, "3D Rolloff"),
    floatParameter(ZIRK_DSP_PAN_3D_MIN_DISTANCE, "3D Min Distance", "", 0, kMaxDistance, 1, "3D Min Distance"),
    floatParameter(ZIRK_DSP_PAN_3D_MAX_DISTANCE, "3D Max Distance", "", 0, kMaxDistance, 20, "3D Max Distance"),
    intParameter(ZIRK_DSP_PAN_3D_EXTENT_MODE, "3D Extent Mode", "", 0, 2, 0, "3D Extent Mode"),
    floatParameter(ZIRK_DSP_PAN_3D_SOUND_SIZE, "3D Sound Size", "", 0, kMaxDistance, 0, "3D Sound Size"),
    floatParameter(ZIRK_DSP_PAN_3D_MIN_EXTENT, "3D Min Extent", "", 0, 360, 0, "3D Min Extent"),
    floatParameter(ZIRK_DSP_PAN_3D_PAN_BLEND, "3D Pan Blend", "", 0, 1, 0, "3D Pan Blend"),
    intParameter(ZIRK_DSP_PAN_LFE_UPMIX_ENABLED, "LFE Upmix Enabled", "", 0, 1, 0, "LFE Upmix Enabled"),
    dataParameter(ZIRK_DSP_PAN_OVERALL_GAIN, "Overall Gain", "", ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN,
                  "Overall Gain"),
    intParameter(ZIRK_DSP_PAN_OUTPUT_SPEAKER_MODE, "Output Speaker Mode", "", 0, 8, 0,
                 "Target speaker mode for surround panning"),
    floatParameter(ZIRK_DSP_PAN_HEIGHT_BLEND, "Height Blend", "", -1, 1, 0, "Surround pan height blend"),
    dataParameter(ZIRK_DSP_PAN_ATTENUATION_RANGE, "Attenuation Range", "",
                  ZIRK_DSP_PARAMETER_DATA_TYPE_ATTENUATION_RANGE, "Attenuation Range"),
    boolParameter(ZIRK_DSP_PAN_OVERRIDE_RANGE, "Override Range", "", true, "Override Range"));

// Everything that determines the matrix, except the format of the input. The fields are the parameters of the unit,
// which zirk_units.h explains. All angles are in degrees.
struct PanParameters
{
    int panningMode;              // format of the output: PAN_MONO, PAN_STEREO or PAN_SURROUND
    ZIRK_SPEAKERMODE speakerMode; // format of the output with PAN_SURROUND; the default means the system's mode
    float stereoPosition;         // -100 (left) to 100 (right), for PAN_STEREO
    float direction;              // 0 is the front, positive angles are to the right
    float extent;                 // how wide the sound is spread
    float rotation;               // turns the channels of the sound inside the extent
    float lfeLevelDb;
    int stereoMode;           // for stereo input: STEREO_DISTRIBUTED or STEREO_DISCRETE
    float stereoSeparation;   // for STEREO_DISCRETE: the angle between left and right
    float stereoAxis;         // for STEREO_DISCRETE: the direction of the middle between left and right
    uint32_t enabledSpeakers; // a bit for each ZIRK_SPEAKER
    int rolloff;              // a Pan::Rolloff
    AttenuationRange range;
    int extentMode;           // an ExtentMode
    float soundSize;          // for EXTENT_USER: the diameter of the source
    float minExtent;          // for EXTENT_USER
    float panBlend;           // 0 (2D) to 1 (3D)
    bool addsLfe;             // the low-frequency speaker also plays sounds that have no low-frequency channel
    float heightBlend;        // part of the sound that moves to the height speakers; below 0: see zirk_units.h
    bool hasSeveralListeners; // also counts listeners with a weight of 0, which are not in `heard`
    int listenerCount;        // number of elements in `heard`
    HeardSource heard[ZIRK_MAX_LISTENERS]; // the nearest listener first
    bool operator==(const PanParameters &) const = default;
};

class DSPPanner final : public Effect<DSPPanner, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {.name = "ZIRK Pan",
                                         .type = ZIRK_DSP_TYPE_PAN,
                                         .events = DSP_EVENT_COMMAND | DSP_EVENT_PARAMETERS,
                                         .hasValueTexts = false};

    ZIRK_RESULT prepare() { return mSystem->mConnectionPool->alloc(&mConnection, /*takesLock*/ true); }
    ZIRK_RESULT onCreated()
    {
        cancelPendingUpdate();
        mSentParameters = collectParameters();
        return applyParameters(mSentParameters);
    }
    ZIRK_RESULT onDestroy()
    {
        cancelPendingUpdate();
        if (DSPConnectionI *connection = std::exchange(mConnection, nullptr))
            ZIRK_TRY(mSystem->mConnectionPool->free(connection, /*takesLock*/ true));
        return ZIRK_OK;
    }
    void onReset()
    {
        mSkipsNextRamp = true;
        mLastInputTick = LastFrames::kNever;
    }

    ZIRK_RESULT onParameterSet(int);
    ZIRK_RESULT setData(int index, void *data, uint32_t length);
    ZIRK_RESULT getData(int index, void **data, uint32_t *length, char *text);
    ZIRK_RESULT onEvent(uint32_t event, void *data1, void *);
    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation);

private:
    // Gains: a row for each output channel, a column for each input channel.
    struct Matrix
    {
        static constexpr int kStride = ZIRK_SPEAKER_MAX;
        float gains[ZIRK_SPEAKER_MAX * kStride] = {};
    };
    // Where, how wide and how loud panChannels() places the input.
    struct Placement
    {
        float direction; // this field and the next three: as in PanParameters
        float extent;
        float rotation;
        int stereoMode;
        float lfeGain; // gain for the low-frequency speaker
        float level;   // gain for all speakers
    };
    // Sends the parameters to the mixer, which calls applyParameters().
    struct ApplyCmd : UnitEventCmd
    {
        PanParameters parameters;
    };

    // --- For all threads except the mixer.
    // Returns the values that the host has set last.
    PanParameters collectParameters();
    // Stores how each listener hears the source.
    void setPosition(const ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI &attributes);
    void cancelPendingUpdate();

    // --- Used by the mixer, or at creation.
    ZIRK_RESULT applyParameters(const PanParameters &parameters);
    // Call this when the output speaker mode or the enabled speakers have changed.
    ZIRK_RESULT updateLayouts();
    ZIRK_RESULT updateMatrix(ZIRK_SPEAKERMODE inputMode, int inputChannels);
    ZIRK_RESULT processQuery(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY &in, ZIRK_DSP_BUFFER_ARRAY *out,
                             bool inputsIdle);
    bool canPan() const;
    bool isPassThrough() const;
    ZIRK_SPEAKERMODE outputMode() const;
    // Adds to `matrix` the gains that place the input on the speakers of `target`. Does not pan the height channels of
    // the input.
    void panChannels(const Pan &target, Matrix &matrix, const Placement &placement) const;
    ZIRK_RESULT combineWithDownmix(Matrix &matrix, float (&combinedMatrix)[kKernelSize]) const;
    void panHeightChannels(const Pan &target, Matrix &matrix, const Placement &placement) const;
    void pan3D(Matrix &matrix, float lfeGain) const;
    void pan2D(Matrix &matrix, float lfeGain) const;
    void applyDistanceGain();
    float distanceGain(const HeardSource &heard) const;
    float extentOf(const HeardSource &heard) const;
    // The level of a height channel relative to an ear-level channel, when both are mixed down to mono or stereo.
    float heightLevel() const
    {
        return std::sqrt(float(mInputHeightLayout.ringSpeakerCount()) / float(mInput->ringSpeakerCount()));
    }

    // This connection is not part of the DSP graph. It applies the matrix to the input of this unit.
    DSPConnectionI *mConnection = nullptr;

    // Guarded by CRIT_PENDING_PARAMETERS: what hosts have set through data parameters.
    AttenuationRange mEventRange = {}; // of the event that plays the source: see effectiveRange()
    bool mHasSeveralListeners = false; // this field and the next two: as in PanParameters
    int mListenerCount = 1;
    HeardSource mHeardSources[ZIRK_MAX_LISTENERS] = {{.weight = 1}};
    PanParameters mSentParameters = {}; // the parameters that were last sent to the mixer; used by the update thread
    // Used by new sounds. A sound that already plays gets all changes of an update together.
    Latest<PanParameters> mLatestParameters;
    // The mixer has applied mLatestParameters for a new sound, so it no longer uses mSentParameters.
    std::atomic<bool> mHasAppliedUnsentParameters = false;
    ZIRK_DSP_PARAMETER_OVERALLGAIN mOverallGain = {};

    // Used by the mixer.
    uint32_t mLatestVersion = 0;                  // version of mLatestParameters that the mixer has read
    uint32_t mLastInputTick = LastFrames::kNever; // the last mixer tick with input
    PanParameters mParam = {};                    // the parameters that determine the current matrix
    ZIRK_SPEAKERMODE mInputMode = ZIRK_SPEAKERMODE_DEFAULT;
    // The channel count of the input. If mInputMode has another channel count, the input is first mixed to mInputMode.
    int mInputChannels = 0;
    int mMatrixOutputChannels = 0;        // the number of output channels of the current matrix
    bool mSkipsNextRamp = false;          // the next block uses the new matrix immediately
    const Pan *mInput = nullptr;          // layout of the input; null before the first block
    const Pan *mOutput = nullptr;         // layout of the output
    const Pan *mSurroundLayout = nullptr; // layout of the output speaker mode, or &mEnabledSurroundLayout
    Pan mEnabledSurroundLayout;     // the same layout with only the speakers that the host has enabled on this unit
    Pan mSurroundHeightLayout;      // the height channels of mSurroundLayout
    Pan mInputHeightLayout;         // the height channels of mInput
    ActiveSpeakers mActiveSpeakers; // the active speakers of mSurroundLayout
};

constinit const BuiltInUnit kPanUnit = effectUnit<DSPPanner>();

// ------------------------------------------------------------------------------------------ what the host sets

// Stores the parameters for new sounds, and asks the next update to send them to the mixer.
ZIRK_RESULT DSPPanner::onParameterSet(int)
{
    SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS);
    mLatestParameters.write(collectParameters());
    auto &list = mSystem->mPendingParameterList;
    return list.isLinked(this) ? ZIRK_OK : list.pushBack(this);
}

void DSPPanner::cancelPendingUpdate()
{
    SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS);
    mSystem->mPendingParameterList.unlink(this);
}

ZIRK_RESULT DSPPanner::setData(int index, void *data, uint32_t length)
{
    if (index == ZIRK_DSP_PAN_3D_POSITION)
    {
        REQUIRE_RECORD("DSPPanner", ZIRK_DSP_PAN_3D_POSITION, ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI, data, length);
        const auto &attributes = *static_cast<const ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI *>(data);
        setPosition(attributes);
        return onParameterSet(index);
    }
    if (index == ZIRK_DSP_PAN_ATTENUATION_RANGE)
    {
        REQUIRE_RECORD("DSPPanner", ZIRK_DSP_PAN_ATTENUATION_RANGE, ZIRK_DSP_PARAMETER_ATTENUATION_RANGE, data, length);
        const auto &range = *static_cast<const ZIRK_DSP_PARAMETER_ATTENUATION_RANGE *>(data);
        {
            SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS);
            mEventRange = {range.min, range.max};
        }
        return onParameterSet(index);
    }
    return ZIRK_OK;
}

void DSPPanner::setPosition(const ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI &attributes)
{
    HeardSource heard[ZIRK_MAX_LISTENERS] = {};
    const int count = locateSource(attributes, heard);
    SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS);
    mHasSeveralListeners = attributes.numlisteners > 1;
    mListenerCount = count;
    std::copy(std::begin(heard), std::end(heard), mHeardSources);
}

PanParameters DSPPanner::collectParameters()
{
    PanParameters current = {
        .panningMode = value<int>(ZIRK_DSP_PAN_PANNING_MODE),
        .speakerMode = ZIRK_SPEAKERMODE(value<int>(ZIRK_DSP_PAN_OUTPUT_SPEAKER_MODE)),
        .stereoPosition = value<float>(ZIRK_DSP_PAN_STEREO_POSITION),
        .direction = value<float>(ZIRK_DSP_PAN_SURR_DIRECTION),
        .extent = value<float>(ZIRK_DSP_PAN_SURR_EXTENT),
        .rotation = value<float>(ZIRK_DSP_PAN_SURR_ROTATION),
        .lfeLevelDb = value<float>(ZIRK_DSP_PAN_SURR_LFE_LEVEL),
        .stereoMode = value<int>(ZIRK_DSP_PAN_STEREO_SURROUND_MODE),
        .stereoSeparation = value<float>(ZIRK_DSP_PAN_SURR_STEREO_SEPARATION),
        .stereoAxis = value<float>(ZIRK_DSP_PAN_SURR_STEREO_AXIS),
        .enabledSpeakers = uint32_t(value<int>(ZIRK_DSP_PAN_SURR_SPEAKERS_ENABLED)),
        .rolloff = value<int>(ZIRK_DSP_PAN_3D_ROLLOFF),
        .extentMode = value<int>(ZIRK_DSP_PAN_3D_EXTENT_MODE),
        .soundSize = value<float>(ZIRK_DSP_PAN_3D_SOUND_SIZE),
        .minExtent = value<float>(ZIRK_DSP_PAN_3D_MIN_EXTENT),
        .panBlend = value<float>(ZIRK_DSP_PAN_3D_PAN_BLEND),
        .addsLfe = value<int>(ZIRK_DSP_PAN_LFE_UPMIX_ENABLED) != 0,
        .heightBlend = value<float>(ZIRK_DSP_PAN_HEIGHT_BLEND),
    };
    const AttenuationRange unitRange = {value<float>(ZIRK_DSP_PAN_3D_MIN_DISTANCE),
                                        value<float>(ZIRK_DSP_PAN_3D_MAX_DISTANCE)};
    SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS);
    current.range = effectiveRange(value<bool>(ZIRK_DSP_PAN_OVERRIDE_RANGE), unitRange, mEventRange);
    current.hasSeveralListeners = mHasSeveralListeners;
    current.listenerCount = mListenerCount;
    std::copy(std::begin(mHeardSources), std::end(mHeardSources), current.heard);
    return current;
}

// Returns the overall gain, from which the engine computes how audible a sound is. In 3D, this is the distance gain for
// the nearest listener. In 2D, it is 1.
ZIRK_RESULT DSPPanner::getData(int index, void **data, uint32_t *length, char *text)
{
    ZIRK_REQUIRE(index == ZIRK_DSP_PAN_OVERALL_GAIN, ZIRK_ERR_BAD_ARGUMENT);
    const PanParameters current = collectParameters();
    float gain = 0;
    if (current.listenerCount > 0)
        ZIRK_TRY(Pan::calculateRolloff(current.rolloff, &gain, current.heard[0].distance, current.range.min,
                                       current.range.max, mSystem->mRolloffScale));
    mOverallGain = {gain * current.panBlend + 1 - current.panBlend, 0};
    *data = &mOverallGain;
    *length = sizeof(mOverallGain);
    if (text)
        *text = 0;
    return ZIRK_OK;
}

// The mixer calls this with DSP_EVENT_COMMAND when it has received new parameters. The system update calls this with
// DSP_EVENT_PARAMETERS: then the parameters are sent to the mixer if they have changed.
ZIRK_RESULT DSPPanner::onEvent(uint32_t event, void *data1, void *)
{
    if (event == DSP_EVENT_COMMAND)
        return applyParameters(static_cast<const ApplyCmd *>(static_cast<const UnitEventCmd *>(data1))->parameters);
    if (event != DSP_EVENT_PARAMETERS)
        return ZIRK_OK;
    const bool areSentParametersOutdated = mHasAppliedUnsentParameters.exchange(false);
    const PanParameters current = collectParameters();
    if (current == mSentParameters && !areSentParametersOutdated)
        return ZIRK_OK;
    ZIRK_TRY(mSystem->post(ApplyCmd{{this}, current}));
    mSentParameters = current;
    return ZIRK_OK;
}

// ------------------------------------------------------------------------------------------ in the mixer

// The channel format of the output.
ZIRK_SPEAKERMODE DSPPanner::outputMode() const
{
    if (mParam.panningMode != PAN_SURROUND)
        return mParam.panningMode == PAN_MONO ? ZIRK_SPEAKERMODE_MONO : ZIRK_SPEAKERMODE_STEREO;
    return mParam.speakerMode == ZIRK_SPEAKERMODE_DEFAULT ? mSystem->mSpeakerMode : mParam.speakerMode;
}

// Ramps to the matrix for these parameters.
ZIRK_RESULT DSPPanner::applyParameters(const PanParameters &parameters)
{
    const bool hasNewSpeakers = !mSurroundLayout || parameters.speakerMode != mParam.speakerMode ||
                                parameters.enabledSpeakers != mParam.enabledSpeakers;
    mParam = parameters;
    if (hasNewSpeakers)
        ZIRK_TRY(updateLayouts());
    ZIRK_TRY(mSystem->getChannelLayout(outputMode(), &mOutput));
    if (mInput) // otherwise the first block sets the format of the input
        ZIRK_TRY(updateMatrix(mInputMode, mInputChannels));
    return ZIRK_OK;
}

// Updates the layouts of the output: all its speakers, the enabled ones, and those at height.
ZIRK_RESULT DSPPanner::updateLayouts()
{
    const ZIRK_SPEAKERMODE surroundMode =
        mParam.speakerMode == ZIRK_SPEAKERMODE_DEFAULT ? mSystem->mSpeakerMode : mParam.speakerMode;
    const Pan *layout = nullptr;
    ZIRK_TRY(mSystem->getChannelLayout(surroundMode, &layout));
    const uint32_t allChannels = (1u << layout->channels()) - 1;
    const uint32_t enabledChannels = speakerMaskToChannelMask(mParam.enabledSpeakers, surroundMode) & allChannels;
    mSurroundLayout = layout;
    if (enabledChannels != allChannels)
    {
        ZIRK_TRY(mEnabledSurroundLayout.initFromLayout(*layout, enabledChannels, /*heightRing*/ false));
        mSurroundLayout = &mEnabledSurroundLayout;
    }
    mSurroundHeightLayout = Pan();
    if (mSurroundLayout->hasHeight())
        ZIRK_TRY(mSurroundHeightLayout.initFromLayout(*mSurroundLayout, enabledChannels, /*heightRing*/ true));
    return mActiveSpeakers.update(*mSystem, *mSurroundLayout, surroundMode);
}

// Returns the speaker mode that has as many channels as the buffers, or `systemMode` if there is none.
static ZIRK_SPEAKERMODE findSpeakerMode(const ZIRK_DSP_BUFFER_ARRAY &buffers, ZIRK_SPEAKERMODE systemMode)
{
    const ZIRK_SPEAKERMODE mode = speakerModeFromChannels(buffers.buffernumchannels[0]);
    return mode == ZIRK_SPEAKERMODE_RAW ? systemMode : mode;
}

// The gain of the source at its distance from one listener.
float DSPPanner::distanceGain(const HeardSource &heard) const
{
    float gain = 1;
    Pan::calculateRolloff(mParam.rolloff, &gain, heard.distance, mParam.range.min, mParam.range.max,
                          mSystem->mRolloffScale);
    return gain;
}

// How wide one listener hears the source, in degrees.
float DSPPanner::extentOf(const HeardSource &heard) const
{
    return extentAt(heard.horizontalDistance, mParam.extentMode, mParam.range.min, mParam.soundSize, mParam.minExtent);
}

void DSPPanner::panChannels(const Pan &target, Matrix &matrix, const Placement &placement) const
{
    constexpr int kStride = Matrix::kStride;
    if (mInputMode == ZIRK_SPEAKERMODE_MONO)
        target.sumMonoToSurround(kStride, matrix.gains, placement.direction, placement.extent, placement.lfeGain,
                                 placement.level);
    else if (mInputMode != ZIRK_SPEAKERMODE_STEREO)
        Pan::sumSurround(*mInput, target, kStride, matrix.gains, 0, placement.direction, placement.extent,
                         placement.rotation, placement.lfeGain, placement.level);
    else if (placement.stereoMode == STEREO_DISTRIBUTED)
        target.sumStereoToSurround(kStride, matrix.gains, placement.direction, placement.extent, placement.rotation,
                                   placement.lfeGain, placement.level);
    else
    {
        constexpr float kHalfPower = 0.70710677f;
        const float halfSeparation = mParam.stereoSeparation / 2;
        target.sumMonoToSurround(kStride, matrix.gains, mParam.stereoAxis - halfSeparation, 0,
                                 placement.lfeGain * kHalfPower, placement.level);
        // The right input channel has column 1 of the matrix.
        target.sumMonoToSurround(kStride, matrix.gains + 1, mParam.stereoAxis + halfSeparation, 0,
                                 placement.lfeGain * kHalfPower, placement.level);
    }
}

// Pans by the positions of the source in 3D. Adds up the matrices of all listeners, because each listener hears the
// source from another direction. With several listeners, the sum is scaled: the power of all its gains together becomes
// that of one speaker that plays at the weighted mean of the distance gains.
void DSPPanner::pan3D(Matrix &matrix, float lfeGain) const
{
    const std::span<const HeardSource> heard(mParam.heard, size_t(mParam.listenerCount));
    for (const HeardSource &each : heard)
    {
        const Placement placement = {each.azimuth,       extentOf(each), each.forwardAzimuth,
                                     STEREO_DISTRIBUTED, lfeGain,        distanceGain(each) * each.weight};
        panChannels(*mActiveSpeakers, matrix, placement);
        panHeightChannels(mSurroundHeightLayout.ringSpeakerCount() ? mSurroundHeightLayout : *mActiveSpeakers, matrix,
                          placement);
    }
    float scale = mParam.panBlend;
    if (mParam.hasSeveralListeners)
    {
        const float power = std::inner_product(std::begin(matrix.gains), std::end(matrix.gains), matrix.gains, 0.0f);
        scale *= power > 0 ? weightedGain(heard, [this](const HeardSource &each) { return distanceGain(each); }) /
                                 std::sqrt(power)
                           : 0;
    }
    for (float &gain : matrix.gains)
        gain *= scale;
}

// Pans the height channels of the input. In a mono target, each of them is as loud as an ear-level channel.
void DSPPanner::panHeightChannels(const Pan &target, Matrix &matrix, const Placement &placement) const
{
    if (mInputHeightLayout.ringSpeakerCount() == 0 || placement.level == 0)
        return;
    const float relativeLevel = target.hasMono() ? heightLevel() : 1;
    Pan::sumSurround(mInputHeightLayout, target, Matrix::kStride, matrix.gains, 0, placement.direction,
                     placement.extent, placement.rotation, 0, placement.level * relativeLevel);
}

// Pans by the direction, extent, rotation and height blend that the host has set, without a 3D position.
void DSPPanner::pan2D(Matrix &matrix, float lfeGain) const
{
    const bool hasHeightSpeakers = mSurroundHeightLayout.ringSpeakerCount() != 0;
    // `toHeight` is the part of the ear-level channels that goes to the height speakers. `toEarLevel` is the part of
    // the height channels that goes to the ear-level speakers.
    const float toHeight = hasHeightSpeakers ? std::max(mParam.heightBlend, 0.0f) : 0;
    const float toEarLevel = hasHeightSpeakers ? std::max(-mParam.heightBlend, 0.0f) : 1.0f;
    const auto placement = [&](float share)
    {
        return Placement{mParam.direction,  mParam.extent, mParam.rotation,
                         mParam.stereoMode, lfeGain,       share * (1 - mParam.panBlend)};
    };
    if (toHeight < 1)
        panChannels(*mSurroundLayout, matrix, placement(1 - toHeight));
    if (toHeight > 0)
        panChannels(mSurroundHeightLayout, matrix, placement(toHeight));
    panHeightChannels(*mSurroundLayout, matrix, placement(toEarLevel));
    panHeightChannels(mSurroundHeightLayout, matrix, placement(1 - toEarLevel));
}

// Builds the matrix for an input whose channel count fits no speaker mode. `combinedMatrix` mixes the input to the
// channels of mInputMode, and pans these channels with `matrix`.
ZIRK_RESULT DSPPanner::combineWithDownmix(Matrix &matrix, float (&combinedMatrix)[kKernelSize]) const
{
    float downmix[kKernelSize] = {};
    const int modeChannels = mInput->channels();
    ZIRK_TRY(buildDefaultMixMatrix(downmix, /*isRaw*/ false, modeChannels, mInputChannels, 1));
    for (int row = 0; row < mOutput->channels(); ++row)
        for (int modeChannel = 0; modeChannel < modeChannels; ++modeChannel)
            for (int channel = 0; channel < mInputChannels; ++channel)
                combinedMatrix[row * kKernelStride + channel] +=
                    matrix.gains[row * Matrix::kStride + modeChannel] * downmix[modeChannel * kKernelStride + channel];
    return ZIRK_OK;
}

// Calculates the matrix for the current parameters and for an input of this format, and ramps to it.
ZIRK_RESULT DSPPanner::updateMatrix(ZIRK_SPEAKERMODE inputMode, int inputChannels)
{
    constexpr int kStride = Matrix::kStride;
    const bool isSameInput = mInput && inputMode == mInputMode && inputChannels == mInputChannels;
    if (!isSameInput)
    {
        mInputChannels = inputChannels;
        ZIRK_TRY(mSystem->getChannelLayout(inputMode, &mInput));
        mInputMode = inputMode;
        mInputHeightLayout = Pan();
        if (mInput->hasHeight())
            ZIRK_TRY(mInputHeightLayout.initFromLayout(*mInput, kAllSpeakers, /*heightRing*/ true));
    }
    const int modeChannels = mInput->channels();
    const int outputChannels = mOutput->channels();
    if (!canPan())
    {
        applyDistanceGain();
        return ZIRK_OK;
    }
    mConnection->setMixInternal(0, /*fromSilence*/ false, 1); // the matrix alone determines the level

    Matrix matrix;
    if (isPassThrough())
    {
        for (int i = 0; i < ZIRK_SPEAKER_MAX; ++i)
            matrix.gains[i * kStride + i] = 1;
    }
    else if (mParam.panningMode == PAN_MONO && modeChannels <= 2)
    {
        float defaultGains[kKernelSize] = {};
        ZIRK_TRY(buildDefaultMixMatrix(defaultGains, /*isRaw*/ false, outputChannels, modeChannels, 1));
        std::copy_n(defaultGains, modeChannels, matrix.gains);
    }
    else if (mParam.panningMode == PAN_MONO)
    {
        // The low-frequency channel gets the same gain as each of the other channels.
        mInput->sumMono(matrix.gains,
                        mInput->ringSpeakerCount() > 1 ? 1 / std::sqrt(float(mInput->ringSpeakerCount())) : 1, 1);
        mInputHeightLayout.sumMono(matrix.gains, 0, heightLevel());
    }
    else if (mParam.panningMode == PAN_STEREO)
    {
        mInput->sumStereo(kStride, matrix.gains, mParam.stereoPosition, 0.70710677f, 1);
        mInputHeightLayout.sumStereo(kStride, matrix.gains, mParam.stereoPosition, 0, heightLevel());
    }
    else
    {
        const bool isLfeOnlyInOutput = mInput->lfeChannel() < 0 && mSurroundLayout->lfeChannel() >= 0;
        const bool isLfeSilent = mParam.lfeLevelDb <= -80 || (isLfeOnlyInOutput && !mParam.addsLfe);
        const float lfeGain = isLfeSilent ? 0 : std::pow(10.0f, mParam.lfeLevelDb / 20);
        if (mParam.panBlend > 0)
            pan3D(matrix, lfeGain);
        if (mParam.panBlend < 1)
            pan2D(matrix, lfeGain);
    }

    const bool canRamp = isSameInput && outputChannels == mMatrixOutputChannels && !mSkipsNextRamp;
    const uint32_t rampFrames = canRamp ? kRampSamples : 0;
    if (mInputChannels == modeChannels)
        ZIRK_TRY(mConnection->setMixMatrix(matrix.gains, outputChannels, modeChannels, kStride, rampFrames,
                                           /*queued*/ false));
    else
    {
        float combinedMatrix[kKernelSize] = {};
        ZIRK_TRY(combineWithDownmix(matrix, combinedMatrix));
        ZIRK_TRY(mConnection->setMixMatrix(combinedMatrix, outputChannels, mInputChannels, kKernelStride, rampFrames,
                                           /*queued*/ false));
    }
    mMatrixOutputChannels = outputChannels;
    mSkipsNextRamp = false;
    return ZIRK_OK;
}

// Sets only the distance gain. This is for raw channels, which can't be panned because they have no positions.
void DSPPanner::applyDistanceGain()
{
    const std::span<const HeardSource> heard(mParam.heard, size_t(mParam.listenerCount));
    const float blend = mParam.panningMode == PAN_SURROUND ? mParam.panBlend : 0;
    const float gain = weightedGain(heard, [this](const HeardSource &each) { return distanceGain(each); });
    if (mConnection->mMixMatrix.mData)
        mConnection->removeMatrixInternal(1, 0);
    mConnection->setMixInternal(mSkipsNextRamp ? 0 : kRampSamples, /*fromSilence*/ false, gain * blend + 1 - blend);
    mSkipsNextRamp = false;
}

// Whether the channels of both the input and the output belong to speakers. Raw channels do not.
bool DSPPanner::canPan() const
{
    return mInput->channels() && mOutput->channels();
}

// Whether the output would be the same as the input.
bool DSPPanner::isPassThrough() const
{
    if (mInputMode != outputMode())
        return false;
    if (mParam.panningMode != PAN_SURROUND)
        return mParam.panningMode == PAN_MONO || mParam.stereoPosition == 0;
    const bool hasTwoPoints = mInputMode == ZIRK_SPEAKERMODE_STEREO && mParam.stereoMode == STEREO_DISCRETE;
    if (hasTwoPoints &&
        (mParam.stereoSeparation != kParameters[ZIRK_DSP_PAN_SURR_STEREO_SEPARATION].floatdesc.defaultvalue ||
         mParam.stereoAxis != 0))
        return false;
    return mParam.panBlend == 0 && mSurroundLayout != &mEnabledSurroundLayout && mParam.extent == 360 &&
           mParam.rotation == 0 && (mParam.lfeLevelDb == 0 || mInput->lfeChannel() < 0) && mParam.heightBlend == 0;
}

ZIRK_RESULT DSPPanner::processQuery(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY &in, ZIRK_DSP_BUFFER_ARRAY *out,
                                    bool inputsIdle)
{
    if (inputsIdle)
        return ZIRK_ERR_DSP_SILENCE;
    // If there was no input in the last block, a new sound starts now, and takes the latest parameters. mJob.mTick is
    // the number of this block.
    const bool startsNewSound = frames > 0 && std::exchange(mLastInputTick, mJob.mTick) + 1 != mJob.mTick;
    if (startsNewSound)
    {
        PanParameters latestParameters;
        if (mLatestParameters.read(latestParameters, mLatestVersion))
        {
            mHasAppliedUnsentParameters = true;
            ZIRK_TRY(applyParameters(latestParameters));
        }
    }
    if (out && mOutput->channels())
    {
        out->speakermode = outputMode();
        out->buffernumchannels[0] = mOutput->channels();
    }
    if (frames == 0)
        return ZIRK_OK;
    if (!mActiveSpeakers.areUpToDate(*mSystem))
    {
        ZIRK_TRY(updateLayouts());
        if (mInput)
            ZIRK_TRY(updateMatrix(mInputMode, mInputChannels));
    }
    const ZIRK_SPEAKERMODE inputMode = findSpeakerMode(in, mSystem->mSpeakerMode);
    const int inputChannels = in.buffernumchannels[0];
    const bool hasOtherInput = !mInput || inputMode != mInputMode || inputChannels != mInputChannels;
    if (hasOtherInput || mSkipsNextRamp)
        ZIRK_TRY(updateMatrix(inputMode, inputChannels));
    mConnection->beginBlock(mJob.mTick, mJob);
    const bool isRampFinished = mConnection->mRampCount == 0 && mConnection->mPendingRamp == 0;
    const bool isUnchanged = canPan() ? isPassThrough() : mConnection->isUnity();
    return isUnchanged && isRampFinished ? ZIRK_ERR_DSP_DONTPROCESS : ZIRK_OK;
}

ZIRK_RESULT DSPPanner::process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out,
                               bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation)
{
    if (operation == ZIRK_DSP_PROCESS_QUERY)
        return processQuery(frames, *in, out, inputsIdle);
    const bool isRaw = in->speakermode == ZIRK_SPEAKERMODE_RAW || out->speakermode == ZIRK_SPEAKERMODE_RAW;
    return mConnection->mix(out->buffers[0], in->buffers[0], isRaw, out->buffernumchannels[0], in->buffernumchannels[0],
                            frames, /*overwrite*/ true);
}
