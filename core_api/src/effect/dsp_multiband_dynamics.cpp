// Multiband dynamics: splits the signal into three bands, A to C, compresses or expands each band upwards or downwards,
// and adds the bands up again.
//
//     in -> lower crossover's lowpass -------------------------------> A x gain +-> out
//     in -> lower crossover's highpass -> upper crossover's lowpass -> B x gain -
//     in -> upper crossover's highpass ------------------------------> C x gain +
//
// The bands are processed at the same time, each in its own lane of a vector. The fourth lane contains the coefficients
// of band B's second filter. The gain of a band depends on the energy of the same band in the input, or in a sidechain.
// The envelope of a band is its smoothed energy, and the gain curve gives the gain for each energy.
#include "dsp/decibels.h"
#include "effect/effect.h"
#include "effect/envelope.h"
#include "effect/gain_ramp.h"
#include "effect/lane_filter.h"
#include "effect/lane_math.h"
#include "effect/sidechain.h"
#include "effect/units.h"
#include "runtime/published.h"

#include <algorithm>
#include <cstring>

constexpr int kBands = 3;
constexpr int kFirstBandParameter = ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE;
constexpr int kParametersPerBand = ZIRK_DSP_MULTIBAND_DYNAMICS_B_MODE - kFirstBandParameter;

enum Mode
{
    DISABLED,
    COMPRESS_UP,
    COMPRESS_DOWN,
    EXPAND_UP,
    EXPAND_DOWN
};
static constexpr const char *kModeNames[] = {"Disabled", "Compress Up", "Compress Down", "Expand Up", "Expand Down"};
static constexpr const char *kSwitchNames[] = {"Disabled", "Enabled"};

static constexpr auto kParameters = []
{
    std::array<ParameterRow, ZIRK_DSP_MULTIBAND_DYNAMICS_NUM_PARAMETERS> table = {
        floatParameter(ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, "Lower Frequency", "Hz", 20, 22000, 400,
                       "Crossover frequency between bands."),
        floatParameter(ZIRK_DSP_MULTIBAND_DYNAMICS_UPPER_FREQUENCY, "Upper Frequency", "Hz", 20, 22000, 4000,
                       "Crossover frequency between bands."),
        boolParameter(ZIRK_DSP_MULTIBAND_DYNAMICS_LINKED, "Linked", "", true,
                      "Whether to apply gain envelope per-channel, or linked to all channels.", kSwitchNames),
        dataParameter(ZIRK_DSP_MULTIBAND_DYNAMICS_SIDECHAIN, "Sidechain", "", ZIRK_DSP_PARAMETER_DATA_TYPE_SIDECHAIN,
                      "Whether to use an external signal to trigger the gain envelope.")};
    for (int band = 0; band < kBands; ++band)
    {
        const int firstParameter = band * kParametersPerBand;
        const std::array rows = {
            intParameter(firstParameter + ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE, "A) Mode", "", DISABLED, EXPAND_DOWN,
                         COMPRESS_DOWN, "Dynamic compression or expansion mode.", kModeNames),
            floatParameter(firstParameter + ZIRK_DSP_MULTIBAND_DYNAMICS_A_GAIN, "A) Gain", "dB", -30, 30, 0,
                           "Pre-gain to apply to frequency band."),
            floatParameter(firstParameter + ZIRK_DSP_MULTIBAND_DYNAMICS_A_THRESHOLD, "A) Threshold", "dB", -80, 0, -5,
                           "Decibel level at which compression/expansion will be applied."),
            floatParameter(firstParameter + ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO, "A) Ratio", ":1", 1, 50, 2.5f,
                           "Ratio that levels above threshold will be attenuated by."),
            floatParameter(firstParameter + ZIRK_DSP_MULTIBAND_DYNAMICS_A_ATTACK, "A) Attack", "ms", 0.1f, 1000, 20,
                           "Attack time of the gain envelope."),
            floatParameter(firstParameter + ZIRK_DSP_MULTIBAND_DYNAMICS_A_RELEASE, "A) Release", "ms", 10, 5000, 100,
                           "Release time of the gain envelope."),
            floatParameter(firstParameter + ZIRK_DSP_MULTIBAND_DYNAMICS_A_GAIN_MAKE_UP, "A) Gain make-up", "dB", -30,
                           30, 0, "Post-gain to apply after filtering."),
            dataParameter(firstParameter + ZIRK_DSP_MULTIBAND_DYNAMICS_A_RESPONSE, "A) Response", "",
                          ZIRK_DSP_PARAMETER_DATA_TYPE_DYNAMIC_RESPONSE,
                          "The per-channel dynamic response of this band.")};
        for (const ParameterRow &row : rows)
        {
            table[row.index] = row;
            table[row.index].description.name[0] = char('A' + band);
        }
    }
    return checkedTable(table);
}();

namespace
{
constexpr int MID_SECOND = 3; // the lane with the coefficients of band B's second filter, a lowpass
constexpr Float4 kOnes = {1, 1, 1, 1};
constexpr float kMaxGain = 10000;

// The parameters of one band.
struct Settings
{
    int mode;
    float gain, threshold, ratio, attack, release, makeUp; // levels in dB, times in ms
    bool operator==(const Settings &) const = default;
};

// The settings of the crossovers.
struct Crossovers
{
    float lower, upper; // Hz
    bool isNeeded;      // false while all bands are disabled
    bool operator==(const Crossovers &) const = default;
};

// The values that ramp to new settings. The gains of the bands are factors, not decibels.
struct RampedValues
{
    Float4 preGain, makeUp;
    LaneDesign crossovers;
};

// The gain curves of all bands, for CurveRamp.
struct Curve
{
    Float4 exponent = {}, threshold = {}, log2Threshold = {};
    // -1 for a band whose gain changes above the threshold, 0 for one whose gain changes below it.
    Int4 changesAbove = {};
    Int4 isActive = {}; // -1 for a band that is enabled and not empty, otherwise 0

    Float4 gainAt(Float4 energy) const
    {
        const Int4 louder = energy > threshold, quieter = energy < threshold;
        const Int4 changes = isActive & ((changesAbove & louder) | (~changesAbove & quieter));
        if (!(changes[0] | changes[1] | changes[2]))
            return kOnes;
        const Float4 gain = powerOfTwo((logarithm(energy) - log2Threshold) * exponent);
        return changes ? gain < kMaxGain ? gain : kMaxGain * kOnes : kOnes;
    }
    bool operator==(const Curve &other) const { return std::memcmp(this, &other, sizeof other) == 0; }
};

// The state of the crossover filters for one channel.
struct CrossoverState
{
    LaneHistory firstStage, secondStage; // `secondStage` filters only band B, in the lane MID_SECOND

    Float4 next(const LaneFilter &filter, float x)
    {
        Float4 bands = filter.next(firstStage, x * kOnes);
        bands[1] = filter.next(secondStage, bands[1] * kOnes)[MID_SECOND];
        return bands;
    }
    void adaptToCutoff(const LaneFilter &oldFilter, const LaneFilter &newFilter)
    {
        firstStage.adaptToCutoff(oldFilter.filter, newFilter.filter);
        secondStage.adaptToCutoff(oldFilter.filter, newFilter.filter);
    }
};
} // namespace

class DSPMultibandDynamics final : public Effect<DSPMultibandDynamics, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Multiband Dynamics", ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS, 0x00010000};

    ZIRK_RESULT prepare()
    {
        publishUnityGain();
        return ZIRK_OK;
    }

    const char *intText(int, int) const { return nullptr; }
    const char *boolText(int, bool value) const { return value ? "1" : "0"; }

    ZIRK_RESULT setData(int index, const void *data, uint32_t length)
    {
        return index == ZIRK_DSP_MULTIBAND_DYNAMICS_SIDECHAIN ? mSidechain.set(data, length) : ZIRK_OK;
    }
    ZIRK_RESULT getData(int index, void **data, uint32_t *length, char *text)
    {
        if (index == ZIRK_DSP_MULTIBAND_DYNAMICS_SIDECHAIN)
            return mSidechain.get(data, length, text);
        constexpr const char *kNames[] = {"response low", "response mid", "response high"};
        const int band = (index - kFirstBandParameter) / kParametersPerBand;
        const SystemCrit lock(mSystem, CRIT_PENDING_PARAMETERS); // only one thread may read at a time
        *data = &mResponse.newest().band[band];
        *length = sizeof(ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE);
        if (text)
            ZIRK_strcpy_safe(text, kNames[band], ZIRK_DSP_VALUESTR_LENGTH);
        return ZIRK_OK;
    }

    // Lets the envelopes fall as far as they would have fallen if the unit had not been idle.
    void onSoundStart()
    {
        std::fill_n(mInputState, ZIRK_MAX_CHANNEL_WIDTH, CrossoverState{});
        std::fill_n(mSidechainState, ZIRK_MAX_CHANNEL_WIDTH, CrossoverState{});
        applyParameters(/*rampFrames*/ 0);
        const float frames = idleFrames();
        Float4 decayFactor = {};
        for (int band = 0; band < kBands; ++band)
            decayFactor[band] = std::pow(1 - mRelease[band], frames);
        for (Envelope<Float4> &envelope : mEnvelope)
            envelope.skipSilence(mRelease, frames, decayFactor);
        startEnvelopesAtThresholds();
    }
    void onReset()
    {
        std::fill_n(mEnvelope, ZIRK_MAX_CHANNEL_WIDTH, Envelope<Float4>{});
        mCrossoverSettings = {}; // the next sound calculates both crossovers again
        publishUnityGain();
    }

    // While all bands are disabled, the unit passes its input on.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        if (queryWithShortTail(inputsIdle, frames) != ZIRK_OK)
        {
            publishUnityGain();
            return ZIRK_ERR_DSP_SILENCE;
        }
        for (int band = 0; band < kBands; ++band)
            if (settings(band).mode != DISABLED)
                return ZIRK_OK;
        startSoundIfIdle();
        if (mCrossoverSettings.isNeeded) // the last band has just been disabled
        {
            applyParameters(/*rampFrames*/ 0);
            smoothJump(); // the sum of the bands has other phases than the input
        }
        return ZIRK_ERR_DSP_DONTPROCESS;
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        applyParameters(std::max(frames, kShortestRampFrames));
        const bool isLinked = value<bool>(ZIRK_DSP_MULTIBAND_DYNAMICS_LINKED);
        // The signal whose level sets the gains; null for the input, whose bands are known already.
        const float *key = mSidechain.isOn() ? mState.sidechaindata ? mState.sidechaindata : in : nullptr;

        Float4 gainSquareSum[ZIRK_MAX_CHANNEL_WIDTH] = {};
        forChannels(
            channels,
            [&](auto count)
            {
                Float4 bands[ZIRK_MAX_CHANNEL_WIDTH];
                for (uint32_t frame = 0; frame < frames; ++frame, in += count, out += count)
                {
                    for (int channel = 0; channel < count; ++channel)
                        bands[channel] = mInputState[channel].next(mCrossoverFilter, in[channel]);
                    Float4 gain = kOnes;
                    if (isLinked)
                    {
                        gain = nextGain(mEnvelope[0],
                                        key ? nextLinkedSidechainBands(key, count) : sumChannels(bands, count));
                        gainSquareSum[0] += gain * gain;
                    }
                    for (int channel = 0; channel < count; ++channel)
                    {
                        if (!isLinked)
                        {
                            gain = nextGain(mEnvelope[channel],
                                            key ? mSidechainState[channel].next(mCrossoverFilter, key[channel])
                                                : bands[channel]);
                            gainSquareSum[channel] += gain * gain;
                        }
                        const Float4 bandOutputs = bands[channel] * gain * mRamped.current.makeUp;
                        // Band B is inverted. Otherwise the bands would not add up to a flat response, because the
                        // crossovers have 12 dB per octave.
                        const float mixed = bandOutputs[0] - bandOutputs[1] + bandOutputs[2];
                        out[channel] = mixed > kMaxOutput ? kMaxOutput : mixed < -kMaxOutput ? -kMaxOutput : mixed;
                    }
                    key += key ? int(count) : 0;
                    mCurveRamp.advance();
                    if (mRamped.framesLeft > 0)
                        advanceSettingsRamp(count);
                }
            });
        if (isLinked) // so that the envelopes continue if the channels are unlinked later
            std::fill_n(mEnvelope + 1, channels - 1, mEnvelope[0]);

        for (int band = 0; band < kBands; ++band)
        {
            ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE &response = mResponse.next().band[band];
            response.numchannels = channels;
            for (int channel = 0; channel < channels; ++channel)
                response.rms[channel] = std::sqrt(gainSquareSum[isLinked ? 0 : channel][band] / frames);
        }
        mResponse.publish();
        return ZIRK_OK;
    }

private:
    static constexpr float kMaxOutput = 2;
    // New settings ramp for the length of a block, but at least for this time: otherwise a crossover that moves far
    // would click in short blocks.
    static constexpr uint32_t kShortestRampFrames = 512;

    // Advances the ramp to new settings by one frame, and updates the crossover filters when necessary.
    void advanceSettingsRamp(int channels)
    {
        mRamped.advance();
        if (mRamped.framesLeft % kCoefficientUpdateFrames != 0)
            return;
        const LaneFilter oldFilter = std::exchange(mCrossoverFilter, LaneFilter(mRamped.current.crossovers));
        for (int channel = 0; channel < channels; ++channel)
        {
            mInputState[channel].adaptToCutoff(oldFilter, mCrossoverFilter);
            mSidechainState[channel].adaptToCutoff(oldFilter, mCrossoverFilter);
        }
    }

    static Float4 sumChannels(const Float4 *bands, int channels)
    {
        Float4 total = {};
        for (int channel = 0; channel < channels; ++channel)
            total += bands[channel];
        return total;
    }
    // Returns the bands of one sidechain frame for linked channels. The channels of the sidechain are added up, and the
    // sum is multiplied by the number of channels.
    Float4 nextLinkedSidechainBands(const float *key, int channels)
    {
        float total = 0;
        for (int channel = 0; channel < channels; ++channel)
            total += key[channel];
        return mSidechainState[0].next(mCrossoverFilter, total) * float(channels);
    }

    // Updates the envelope with one frame of the signal, and returns the gains of the bands for this frame. The
    // threshold is an amplitude, but is compared with an energy, because existing settings rely on that.
    Float4 nextGain(Envelope<Float4> &envelope, Float4 signal) const
    {
        // While the signal is silent, the envelope of a band with upward compression doesn't change. Otherwise the gain
        // would rise to its maximum.
        constexpr float kSilence = 1e-12f; // -120 dB
        const Float4 amplitude = signal * mRamped.current.preGain, energy = amplitude * amplitude;
        const Int4 rises = energy > envelope.twiceSmoothed, falls = energy < envelope.twiceSmoothed;
        const Int4 usesAttack = (mCurve.changesAbove & rises) | (~mCurve.changesAbove & falls),
                   keepsEnvelope = mCompressesUp & (energy < kSilence);
        const Float4 coefficient = usesAttack ? mAttack : mRelease;
        envelope.update(energy, keepsEnvelope ? Float4{} : coefficient);
        return mCurveRamp.gainAt(envelope.twiceSmoothed);
    }

    // Tells hosts that the gain of all bands is 1.
    void publishUnityGain()
    {
        for (ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE &response : mResponse.next().band)
        {
            response.numchannels = mLastOutputChannels ? int(mLastOutputChannels) : ZIRK_MAX_CHANNEL_WIDTH;
            std::fill_n(response.rms, ZIRK_MAX_CHANNEL_WIDTH, 1.0f);
        }
        mResponse.publish();
    }

    // Lets the envelopes of bands with upward compression start at the threshold, where the gain is 1. If they started
    // at 0, a sound after silence would start with a gain of up to 80 dB.
    void startEnvelopesAtThresholds()
    {
        for (Envelope<Float4> &envelope : mEnvelope)
            for (Float4 *const energy : {&envelope.onceSmoothed, &envelope.twiceSmoothed})
                *energy = mCompressesUp ? mCurve.threshold : *energy;
    }

    // Applies the parameters that have changed since the last block, with a ramp of `rampFrames` frames, or immediately
    // if `rampFrames` is 0.
    void applyParameters(uint32_t rampFrames)
    {
        bool hasChanged = false;
        for (int band = 0; band < kBands; ++band)
        {
            const Settings newSettings = settings(band);
            if (newSettings == mAppliedSettings[band])
                continue;
            mAppliedSettings[band] = newSettings;
            updateBand(band, newSettings);
            hasChanged = true;
        }
        const Crossovers crossovers = {value<float>(ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY),
                                       value<float>(ZIRK_DSP_MULTIBAND_DYNAMICS_UPPER_FREQUENCY),
                                       std::any_of(mAppliedSettings, std::end(mAppliedSettings),
                                                   [](const Settings &band) { return band.mode != DISABLED; })};
        if (crossovers != mCrossoverSettings)
        {
            if (!mCrossoverSettings.isNeeded) // no envelope has been updated since all bands were disabled
            {
                std::fill_n(mEnvelope, ZIRK_MAX_CHANNEL_WIDTH, Envelope<Float4>{});
                startEnvelopesAtThresholds();
            }
            // A new upper frequency doesn't move the lower crossover, even if it limited the lower one before.
            if (crossovers.lower != mCrossoverSettings.lower)
                mLowerHz = std::min(crossovers.lower, crossovers.upper);
            mCrossoverSettings = crossovers;
            updateCrossovers();
            hasChanged = true;
        }
        for (int band = 0; band < kBands; ++band)
            mCurve.isActive[band] = mAppliedSettings[band].mode != DISABLED && mHasBand[band] ? -1 : 0;
        if (!rampFrames)
            mCurveRamp.skipNextRamp();
        mCurveRamp.rampTo(mCurve);
        if (hasChanged)
            mRamped.startRamp(rampFrames);
        if (!rampFrames)
            mCrossoverFilter = LaneFilter(mRamped.current.crossovers);
    }

    Settings settings(int band) const
    {
        const auto number = [&](int bandAParameter)
        { return value<float>(band * kParametersPerBand + bandAParameter); };
        return {value<int>(band * kParametersPerBand + ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE),
                number(ZIRK_DSP_MULTIBAND_DYNAMICS_A_GAIN),
                number(ZIRK_DSP_MULTIBAND_DYNAMICS_A_THRESHOLD),
                number(ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO),
                number(ZIRK_DSP_MULTIBAND_DYNAMICS_A_ATTACK),
                number(ZIRK_DSP_MULTIBAND_DYNAMICS_A_RELEASE),
                number(ZIRK_DSP_MULTIBAND_DYNAMICS_A_GAIN_MAKE_UP)};
    }

    void updateBand(int band, const Settings &newSettings)
    {
        constexpr float kLogOfZero = -1e6f; // used in place of the logarithm of 0, which is infinite
        const bool isCompressor = newSettings.mode == COMPRESS_UP || newSettings.mode == COMPRESS_DOWN;
        const float threshold = decibelsToLinear(newSettings.threshold);
        mRamped.target.preGain[band] = decibelsToLinear(newSettings.gain);
        mRamped.target.makeUp[band] = newSettings.mode == DISABLED ? 1 : decibelsToLinear(newSettings.makeUp);
        // At the highest ratio, 50, the exponent is -0.98 for compression and 49 for expansion. Existing settings rely
        // on these formulas.
        mCurve.exponent[band] =
            isCompressor ? (1 - newSettings.ratio) * 0.02f : (1 - newSettings.ratio) / (newSettings.ratio - 51);
        mCurve.threshold[band] = threshold;
        mCurve.log2Threshold[band] = threshold > 0 ? std::log2(threshold) : kLogOfZero;
        mAttack[band] = smoothingCoefficient(newSettings.attack, mSystem->mDSPSampleRate);
        mRelease[band] = smoothingCoefficient(newSettings.release, mSystem->mDSPSampleRate);
        mCurve.changesAbove[band] = newSettings.mode == COMPRESS_DOWN || newSettings.mode == EXPAND_UP ? -1 : 0;
        mCompressesUp[band] = newSettings.mode == COMPRESS_UP ? -1 : 0;
    }

    // Calculates the crossover filters for mCrossoverSettings. Band A is empty if the lower crossover is at the lowest
    // frequency, band C if the upper crossover is at the highest frequency, and band B if the upper crossover is not
    // above the lower one. While all bands are disabled, band A contains the whole input.
    void updateCrossovers()
    {
        const float upperHz = mCrossoverSettings.upper, lowerHz = mLowerHz;
        const bool hasLow = lowerHz >= 21 || !mCrossoverSettings.isNeeded,
                   hasMiddle = upperHz - lowerHz >= 1 && mCrossoverSettings.isNeeded,
                   hasHigh = upperHz <= 21999 && mCrossoverSettings.isNeeded;
        mHasBand[0] = hasLow;
        mHasBand[1] = hasMiddle;
        mHasBand[2] = hasHigh;
        constexpr float kDamping = 2;
        const float lowerTangent = crossoverTangent(lowerHz, mSystem->mDSPSampleRate),
                    upperTangent = crossoverTangent(upperHz, mSystem->mDSPSampleRate);
        // Sets the filter that separates a band from its neighbour. If the neighbour is empty, this filter passes
        // everything.
        const auto setFilter = [&](int lane, bool exists, bool hasNeighbour, const SectionDesign &crossoverFilter)
        {
            const SectionDesign design = hasNeighbour ? crossoverFilter : SectionDesign();
            mRamped.target.crossovers.set(lane, exists ? design : SectionDesign::silence());
        };
        setFilter(0, hasLow, hasMiddle || hasHigh, SectionDesign::lowpass(lowerTangent, kDamping));
        setFilter(1, hasMiddle, hasLow, SectionDesign::highpass(lowerTangent, kDamping));
        setFilter(MID_SECOND, hasMiddle, hasHigh, SectionDesign::lowpass(upperTangent, kDamping));
        setFilter(2, hasHigh, hasLow || hasMiddle, SectionDesign::highpass(upperTangent, kDamping));
    }

    VectorRamp<RampedValues> mRamped;
    LaneFilter mCrossoverFilter;        // current coefficients
    Float4 mAttack = {}, mRelease = {}; // smoothing coefficients, see smoothingCoefficient()
    Curve mCurve;                       // gain curves for the current parameters
    CurveRamp<Curve> mCurveRamp;
    Int4 mCompressesUp = {};    // mask of the bands with upward compression
    bool mHasBand[kBands] = {}; // false for an empty band

    CrossoverState mInputState[ZIRK_MAX_CHANNEL_WIDTH];     // one for each channel of the input
    CrossoverState mSidechainState[ZIRK_MAX_CHANNEL_WIDTH]; // one for each channel of the sidechain
    Envelope<Float4> mEnvelope[ZIRK_MAX_CHANNEL_WIDTH];     // only the first is in use while the channels are linked

    // The parameter values that applyParameters() has applied.
    Settings mAppliedSettings[kBands] = {};
    Crossovers mCrossoverSettings = {};
    float mLowerHz = 0; // frequency of the lower crossover: the upper frequency, if it was lower when this one was set

    SidechainSwitch mSidechain;
    // The gains that hosts read: the RMS value of each band's gain in the last block.
    struct Responses
    {
        ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE band[kBands];
    };
    Published<Responses> mResponse;
};

constinit const BuiltInUnit kMultibandDynamicsUnit = effectUnit<DSPMultibandDynamics>();
