// Tremolo: modulates the gain between 1 - depth and 1. In one cycle the gain rises, stays up, falls and stays down. The
// rise and the fall are called edges. Skew, duty and squareness set the start and the end of each edge. Shape turns the
// edges from straight lines into half sine waves. Spread gives each channel another phase.
#include "effect/effect.h"
#include "effect/units.h"

#include <algorithm>
#include <cmath>

static constexpr auto kParameters = parameterTable<ZIRK_DSP_TREMOLO_NUM_PARAMETERS>(
    floatParameter(ZIRK_DSP_TREMOLO_FREQUENCY, "Frequency", "Hz", 0.01f, 20, 5,
                   "LFO frequency in Hz.  0.01 to 20.  Default = 5."),
    floatParameter(ZIRK_DSP_TREMOLO_DEPTH, "Depth", "", 0, 1, 1, "Tremolo depth.  0 to 1.  Default = 1."),
    floatParameter(ZIRK_DSP_TREMOLO_SHAPE, "Shape", "", 0, 1, 0,
                   "LFO shape morph between triangle and sine.  0 to 1.  Default = 0."),
    floatParameter(ZIRK_DSP_TREMOLO_SKEW, "Skew", "", -1, 1, 0, "Time-skewing of LFO cycle.  -1 to 1.  Default = 0."),
    floatParameter(ZIRK_DSP_TREMOLO_DUTY, "Duty", "", 0, 1, 0.5f, "LFO on-time.  0 to 1.  Default = 0.5."),
    floatParameter(ZIRK_DSP_TREMOLO_SQUARE, "Square", "", 0, 1, 0, "Flatness of the LFO shape.  0 to 1.  Default = 0."),
    floatParameter(ZIRK_DSP_TREMOLO_PHASE, "Phase", "", 0, 1, 0, "Instantaneous LFO phase.  0 to 1.  Default = 0."),
    floatParameter(ZIRK_DSP_TREMOLO_SPREAD, "Spread", "", -1, 1, 0,
                   "Rotation / auto-pan effect.  -1 to 1.  Default = 0."));

class DSPTremolo final : public Effect<DSPTremolo, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Tremolo", ZIRK_DSP_TYPE_TREMOLO};

    // If the host sets a phase above 0, the cycle restarts at this phase. If it sets 0, nothing changes.
    ZIRK_RESULT onParameterSet(int index)
    {
        if (index == ZIRK_DSP_TREMOLO_PHASE)
            mIsPhasePending = value<float>(ZIRK_DSP_TREMOLO_PHASE) > 0;
        return ZIRK_OK;
    }
    // A new sound starts at its curve. Only the first one after a reset glides to it, from a gain of 0.
    void onSoundStart() { mSkipsNextGlide = !std::exchange(mStartsFromZero, false); }
    void onReset()
    {
        std::fill_n(mChannelGain, ZIRK_MAX_CHANNEL_WIDTH, 0.0f);
        mIsPhasePending = mStartsFromZero = true;
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        const bool isPhaseNew = mIsPhasePending.exchange(false);
        if (const Settings newSettings = settings(channels); isPhaseNew || newSettings != mSettings)
            updateCurve(newSettings, isPhaseNew);
        if (std::exchange(mSkipsNextGlide, false))
            mGlideFramesLeft = 0;

        const double cyclesPerFrame = mSettings.frequency / double(mSystem->mDSPSampleRate);
        for (uint32_t frame = 0; frame < frames; ++frame, in += channels, out += channels)
        {
            // After a change of the curve, the gain moves in a straight line to the point of the new curve at which the
            // glide ends.
            const auto glideEnd = float(mCycle + mGlideFramesLeft * cyclesPerFrame);
            for (int channel = 0; channel < channels; ++channel)
            {
                float &gain = mChannelGain[channel];
                const float target = gainAt(glideEnd + mPhaseOffset[channel]);
                if (mGlideFramesLeft == 0)
                    gain = target;
                out[channel] = in[channel] * gain;
                if (mGlideFramesLeft > 0)
                    gain += (target - gain) / mGlideFramesLeft;
            }
            mGlideFramesLeft -= mGlideFramesLeft > 0;
            mCycle += cyclesPerFrame;
            mCycle -= mCycle >= 1;
        }
        return ZIRK_OK;
    }

private:
    static constexpr int kGlideFrames = 128; // length of the glide after a change of the curve
    static constexpr int kEdgeSegments = 16; // straight lines that make up an edge

    // By how many cycles each channel is later than mCycle, at a spread of 1. The first number in each row is the
    // channel count for which the row applies.
    static constexpr float kChannelLag[][9] = {{2, -0.25f, 0.25f},
                                               {4, -0.125f, 0.125f, -0.375f, 0.375f},
                                               {5, -0.2f, 0.2f, 0, -0.4f, 0.4f},
                                               {6, -0.2f, 0.2f, 0, 0, -0.4f, 0.4f},
                                               {8, -0.143f, 0.143f, 0, 0, -0.286f, 0.286f, -0.429f, 0.429f}};

    // All that the gains depend on, apart from the phase.
    struct Settings
    {
        float frequency, depth, shape, skew, duty, square, spread;
        int channels;
        bool operator==(const Settings &) const = default;
    };
    Settings settings(int channels) const
    {
        return {value<float>(ZIRK_DSP_TREMOLO_FREQUENCY), value<float>(ZIRK_DSP_TREMOLO_DEPTH),
                value<float>(ZIRK_DSP_TREMOLO_SHAPE),     value<float>(ZIRK_DSP_TREMOLO_SKEW),
                value<float>(ZIRK_DSP_TREMOLO_DUTY),      value<float>(ZIRK_DSP_TREMOLO_SQUARE),
                value<float>(ZIRK_DSP_TREMOLO_SPREAD),    channels};
    }

    // Calculates the gain curve and the phase of each channel, and starts a glide to the new curve.
    void updateCurve(const Settings &newSettings, bool isPhaseNew)
    {
        const Settings oldSettings = std::exchange(mSettings, newSettings);
        const auto [frequency, depth, shape, skewParameter, duty, square, spread, channels] = newSettings;
        const float skew = (skewParameter + 1) * 0.5f;
        // The width of the edges, as a part of the largest width at which they do not overlap.
        const float relativeEdgeWidth = 1 - square;
        for (int i = 0; i <= kEdgeSegments; ++i)
        {
            const float position = float(i) / kEdgeSegments;
            mEdge[i] = shape * (1 - std::cos(position * 3.1415927f)) / 2 + (1 - shape) * position;
        }
        // The middle of the rising edge and of the falling edge.
        const float riseCentre = (1 - duty) * skew, fallCentre = (1 - skew) * duty + skew;
        // The rising edge lies between 0 and `skew`, and the falling edge between `skew` and 1.
        const float riseHalfWidth = std::min(riseCentre, skew - riseCentre) * relativeEdgeWidth;
        const float fallHalfWidth = std::min(1 - fallCentre, fallCentre - skew) * relativeEdgeWidth;
        mRiseStart = riseCentre - riseHalfWidth;
        mRiseEnd = riseCentre + riseHalfWidth;
        mFallStart = fallCentre - fallHalfWidth;
        mFallEnd = fallCentre + fallHalfWidth;

        // A new phase, spread or channel count restarts the cycle.
        if (isPhaseNew)
            mPhase = value<float>(ZIRK_DSP_TREMOLO_PHASE);
        if (isPhaseNew || spread != oldSettings.spread || channels != oldSettings.channels)
            mCycle = mPhase;
        const float(*channelLags)[9] =
            std::find_if(std::begin(kChannelLag), std::end(kChannelLag),
                         [&](const float(&each)[9]) { return each[0] == newSettings.channels; });
        for (int channel = 0; channel < channels; ++channel)
            mPhaseOffset[channel] =
                -spread * (channelLags == std::end(kChannelLag) ? 5.0f / channels : (*channelLags)[1 + channel]);
        mGlideFramesLeft = kGlideFrames;
    }

    // The gain at a position in the cycle. `cycle` may lie outside the range from 0 to 1.
    float gainAt(float cycle) const
    {
        const float depth = mSettings.depth;
        cycle -= std::floor(cycle);
        if (cycle < mRiseStart || cycle >= mFallEnd)
            return 1 - depth;
        if (cycle < mRiseEnd)
            return 1 - depth + depth * edgeHeight((cycle - mRiseStart) / (mRiseEnd - mRiseStart));
        if (cycle < mFallStart)
            return 1;
        return 1 - depth + depth * edgeHeight((mFallEnd - cycle) / (mFallEnd - mFallStart));
    }
    // The height of an edge, from 0 to 1. `progress` is the position in the edge, from 0 at its lower end to 1 at its
    // upper end.
    float edgeHeight(float progress) const
    {
        const float position = progress * kEdgeSegments;
        const int segment = std::min(int(position), kEdgeSegments - 1);
        return mEdge[segment] + (mEdge[segment + 1] - mEdge[segment]) * (position - segment);
    }

    std::atomic<bool> mIsPhasePending = true;        // the next block starts at the phase that the host has set
    double mCycle = 0;                               // position in the cycle, from 0 to 1
    float mPhase = 0;                                // where the cycle restarts
    float mPhaseOffset[ZIRK_MAX_CHANNEL_WIDTH] = {}; // cycles by which each channel is ahead of mCycle
    float mChannelGain[ZIRK_MAX_CHANNEL_WIDTH] = {}; // the gain of each channel in the last frame
    int mGlideFramesLeft = 0;                        // remaining frames of the glide from the old curve to the new one
    bool mSkipsNextGlide = false; // the next block is the first of a sound: no glide from the old curve
    bool mStartsFromZero = true;  // no sound has started since the last reset

    Settings mSettings = {}; // the settings for which the members below and mPhaseOffset were calculated
    float mRiseStart = 0, mRiseEnd = 0, mFallStart = 0, mFallEnd = 0; // positions in the cycle, from 0 to 1
    float mEdge[kEdgeSegments + 1] = {}; // the shape of an edge: points on its way from 0 to 1
};

constinit const BuiltInUnit kTremoloUnit = effectUnit<DSPTremolo>();
