// Reverb: a feedback delay network of eight delay lines.
//
//     input:      sum of the channels -> high cut -> low shelf -> pre-delay
//     early part: pre-delay -> 2 allpasses -> 8 taps -> output
//     late part:  pre-delay -> + -> damping -> rotation -> 8 delay lines -> output
//                              ^                                |
//                              +----------- feedback -----------+
//
// The rotation spreads the sound of each line over all lines without making it louder. In this file, the "room" is all
// that contains the tail: the ring buffers and the filters. All ring buffers share one write position. It falls by one
// for each sample, so older samples have higher positions.
#include "dsp/decibels.h"
#include "effect/effect.h"
#include "effect/gain_ramp.h"
#include "effect/state_filter.h"
#include "effect/units.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <utility>

// A float parameter whose description is the same text as its name.
static constexpr ParameterRow reverbParameter(int index, const char *name, const char *label, float min, float max,
                                              float defaultValue)
{
    return floatParameter(index, name, label, min, max, defaultValue, name);
}

static constexpr auto kParameters = parameterTable<ZIRK_DSP_SFXREVERB_NUM_PARAMETERS>(
    reverbParameter(ZIRK_DSP_SFXREVERB_DECAY_TIME, "Decay Time", "ms", 100, 20000, 1500),
    reverbParameter(ZIRK_DSP_SFXREVERB_EARLY_DELAY, "Early Delay", "ms", 0, 300, 20),
    reverbParameter(ZIRK_DSP_SFXREVERB_LATE_DELAY, "Late Delay", "ms", 0, 100, 40),
    reverbParameter(ZIRK_DSP_SFXREVERB_HF_REFERENCE, "HF Reference", "Hz", 20, 20000, 5000),
    reverbParameter(ZIRK_DSP_SFXREVERB_HF_DECAY_RATIO, "HF Decay Ratio", "%", 10, 200, 50),
    reverbParameter(ZIRK_DSP_SFXREVERB_DIFFUSION, "Diffusion", "%", 0, 100, 100),
    reverbParameter(ZIRK_DSP_SFXREVERB_DENSITY, "Density", "%", 0, 100, 100),
    reverbParameter(ZIRK_DSP_SFXREVERB_LOW_SHELF_FREQUENCY, "Low Shelf Frequency", "Hz", 20, 1000, 250),
    reverbParameter(ZIRK_DSP_SFXREVERB_LOW_SHELF_GAIN, "Low Shelf Gain", "dB", -48, 12, 0),
    reverbParameter(ZIRK_DSP_SFXREVERB_HIGH_CUT, "High Cut", "Hz", 20, 20000, 20000),
    reverbParameter(ZIRK_DSP_SFXREVERB_EARLY_LATE_MIX, "Early/Late Mix", "%", 0, 100, 50),
    reverbParameter(ZIRK_DSP_SFXREVERB_WET_LEVEL, "Wet Level", "dB", -80, 20, -6),
    reverbParameter(ZIRK_DSP_SFXREVERB_DRY_LEVEL, "Dry Level", "dB", -80, 20, 0));

namespace
{
// The number of parameters that shape the room: all before the dry level.
constexpr int kRoomParameters = ZIRK_DSP_SFXREVERB_DRY_LEVEL;
constexpr int kLines = 8;     // delay lines of the late part
constexpr int kEarlyTaps = 8; // the first tap has no delay
constexpr float kPi = 3.1415927f;
constexpr float kRoot2 = 1.4142135f;
constexpr double kTailEndDb = -100; // level at which the tail is no longer audible

// Length of the first line at full density. Each next line is kLineGrowth times as long.
constexpr float kFirstLineSeconds = 0.061f;
constexpr float kLineGrowth = 1.32f;
// The delays of the two allpasses of the early part.
constexpr float kAllpassSeconds[2] = {0.0059f, 0.0077f};
constexpr float kAllpassGain = 0.63f;
// The delay of each tap of the early part.
constexpr float kEarlySeconds[kEarlyTaps] = {
    0, 0.005f, 0.0079499995f, 0.0126404995f, 0.020098394f, 0.031956445f, 0.05081075f, 0.0807891f};
// The input of each line is delayed by the early delay, the late delay and this value.
constexpr float kLateSeconds[kLines] = {0,           0.0187f,     0.024123f,   0.031118669f,
                                        0.04014308f, 0.05178457f, 0.06680209f, 0.0861747f};
constexpr float kPreDelaySeconds = 0.4861747f; // sum of the longest early delay, late delay and kLateSeconds

// A ring buffer whose length is a power of two.
struct Ring
{
    float *data;
    uint32_t mask; // length - 1

    float &operator[](uint32_t position) { return data[position & mask]; }
    // The sample that was written `delay` - 1 samples before the one at `position`.
    float delayed(uint32_t position, uint32_t delay) const { return data[(position + delay - 1) & mask]; }
    void clear(uint32_t position, uint32_t count)
    {
        const uint32_t start = position & mask, countToEnd = std::min(count, mask + 1 - start);
        std::fill_n(data + start, countToEnd, 0.0f);
        std::fill_n(data, count - countToEnd, 0.0f);
    }
};

// A value that ramps in a straight line within each block, from `blockStart` to `blockEnd`. If `target` changes, the
// value reaches the new target at the end of the next block. In the functions below, `progress` is the position in the
// block, from 0 at its start to 1 at its end.
struct Ramp
{
    float target;
    float blockEnd = target;
    float blockStart = target;

    void beginBlock()
    {
        blockStart = blockEnd;
        blockEnd = target;
    }
    float valueAt(float progress) const { return blockStart + (blockEnd - blockStart) * progress; }
};

// A tap whose delay changes with a crossfade within a block. Its fields are delays in samples, where 1 stands for
// the newest sample.
struct Tap
{
    uint32_t target = 1;
    uint32_t blockEnd = 1;
    uint32_t blockStart = 1;

    void beginBlock()
    {
        blockStart = blockEnd;
        blockEnd = target;
    }
    float read(const Ring &ring, uint32_t position, float progress) const
    {
        const float sample = ring.delayed(position, blockEnd);
        return blockStart == blockEnd ? sample
                                      : ring.delayed(position, blockStart) * (1 - progress) + sample * progress;
    }
};

// One delay line of the late part, with its feedback.
struct Line
{
    Ring ring;
    Tap tap;                // reads the feedback
    Ramp gain = {0.32f};    // of the feedback
    Ramp damping = {0.4f};  // coefficient of a lowpass; 1 passes the signal unchanged
    uint32_t outputTap = 1; // delay at which the unit's output reads the line; as in Tap, 1 is the newest sample
    float seconds = 0;      // length of the line
    float damped = 0;       // last output of the damping lowpass

    // Returns the sound that comes back to the input. If the delay or the gain has changed, crossfades from the old
    // delay at the old gain to the new delay at the new gain.
    float feedback(uint32_t position, float progress) const
    {
        const float sample = ring.delayed(position, tap.blockEnd) * gain.blockEnd;
        if (tap.blockStart == tap.blockEnd && gain.blockStart == gain.blockEnd)
            return sample;
        return ring.delayed(position, tap.blockStart) * gain.blockStart * (1 - progress) + sample * progress;
    }
};
} // namespace

class DSPSfxReverb final : public Effect<DSPSfxReverb, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Reverb", ZIRK_DSP_TYPE_SFXREVERB, 0x00020000, 1, DSP_EVENT_COMMAND};

    // The texts of these two parameters are whole numbers.
    const char *floatFormat(int index) const
    {
        return index == ZIRK_DSP_SFXREVERB_EARLY_LATE_MIX || index == ZIRK_DSP_SFXREVERB_WET_LEVEL ? "%d" : "%f";
    }

    ZIRK_RESULT prepare()
    {
        mRate = float(mSystem->mDSPSampleRate);

        Ring *const rings[] = {&mEarlyRing,    &mPreDelay,     &mLine[0].ring, &mLine[1].ring,
                               &mLine[2].ring, &mLine[3].ring, &mLine[4].ring, &mLine[5].ring,
                               &mLine[6].ring, &mLine[7].ring, &mAllpass[0],   &mAllpass[1]};
        float ringSeconds[std::size(rings)] = {kEarlySeconds[kEarlyTaps - 1], kPreDelaySeconds};
        for (int i = 0; i < kLines; ++i)
            ringSeconds[2 + i] = kFirstLineSeconds * std::pow(kLineGrowth, float(i));
        std::copy_n(kAllpassSeconds, 2, ringSeconds + 2 + kLines);

        size_t floatCount = 0;
        for (size_t i = 0; i < std::size(rings); ++i)
        {
            rings[i]->mask = std::bit_ceil(uint32_t(ringSeconds[i] * mRate) + 1) - 1;
            floatCount += rings[i]->mask + 1;
            mLongestRing = std::max(mLongestRing, rings[i]->mask);
        }
        mMemory = makeArray<float>(floatCount);
        ZIRK_REQUIRE(mMemory, ZIRK_ERR_NO_MEMORY);
        float *nextRingData = mMemory.get();
        for (Ring *ring : rings)
        {
            ring->data = nextRingData;
            nextRingData += ring->mask + 1;
        }

        for (int i = 0; i < 2; ++i)
            mAllpassDelay[i] = toFrames(kAllpassSeconds[i]);
        for (int i = 0; i < kEarlyTaps; ++i)
            mEarlyDelay[i] = toFrames(kEarlySeconds[i]);
        return ZIRK_OK;
    }

    ZIRK_RESULT onCreated()
    {
        applyParameters(/*updatesAll*/ true);
        mIsCreated = true;
        return ZIRK_OK;
    }

    // The mixer applies new parameters of the room in onEvent(), before its next block. Until then, hosts read the old
    // values.
    ZIRK_RESULT onParameterSet(int index)
    {
        return mIsCreated && index < kRoomParameters ? mSystem->post(UnitEventCmd{this}) : ZIRK_OK;
    }
    ZIRK_RESULT onEvent(uint32_t, void *, void *)
    {
        applyParameters(/*updatesAll*/ false);
        return ZIRK_OK;
    }
    float reportedValue(int index) const
    {
        return index < kRoomParameters ? float(mAppliedValues[index]) : value<float>(index);
    }

    void onSoundStart()
    {
        mDryGain.skipNextRamp();
        mMustClearRoom = mIsFirstBlock = true;
    }

    // Keeps the unit running until the tail has passed the pre-delay and fallen to -100 dB. The wet level is applied
    // where the sound enters the room, so a new wet level does not change the tail that is already in the room.
    ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
    {
        const float wetDb = value<float>(ZIRK_DSP_SFXREVERB_WET_LEVEL);
        const float preDelaySeconds =
            (value<float>(ZIRK_DSP_SFXREVERB_EARLY_DELAY) + value<float>(ZIRK_DSP_SFXREVERB_LATE_DELAY)) / 1000 +
            kLateSeconds[kLines - 1];
        const double decayDbPerFrame = 60000 / (value<float>(ZIRK_DSP_SFXREVERB_DECAY_TIME) * mRate);
        if (!inputsIdle && wetDb > kSilenceDb)
        {
            mTailDb = std::max(mTailDb, wetDb + preDelaySeconds * mRate * decayDbPerFrame);
            mPreDelayFramesLeft = uint32_t(preDelaySeconds * mRate);
        }
        const bool wasWetAudible = std::exchange(mIsWetAudible, mTailDb > kTailEndDb || mPreDelayFramesLeft > 0);
        mTailDb -= frames * decayDbPerFrame;
        mPreDelayFramesLeft -= std::min(mPreDelayFramesLeft, frames);
        mMustClearRoom |= wasWetAudible && !mIsWetAudible;
        return inputsIdle && !mIsWetAudible ? ZIRK_ERR_DSP_SILENCE : ZIRK_OK;
    }

    ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
    {
        mDryGain.rampTo(decibelsToLinear(value<float>(ZIRK_DSP_SFXREVERB_DRY_LEVEL)));
        const bool isNewSound = std::exchange(mIsFirstBlock, false);
        if (!mIsWetAudible) // only the dry sound is heard
        {
            for (; frames > 0 && mDryGain.isMoving(); --frames, in += channels, out += channels)
                copyScaled(in, out, channels, mDryGain.next());
            copyScaled(in, out, frames * channels, mDryGain.next());
            return ZIRK_OK;
        }

        if (isNewSound)
            finishRamps();
        if (std::exchange(mMustClearRoom, false))
        {
            clearRoom();
            mInputGain.skipNextRamp();
            // For a new sound, the gain starts at 1. If the sound is already playing, the gain starts at 0, and the
            // input fades in.
            mInputGain.rampTo(isNewSound);
        }
        mInputGain.rampTo(1);
        beginBlock();
        if (mSamplesSinceClear <= mLongestRing)
            clearBeforeReading(frames);
        for (uint32_t frame = 0; frame < frames; ++frame, in += channels, out += channels)
        {
            const float progress = float(frame) / frames, dry = mDryGain.next();
            float early[kEarlyTaps], late[kLines];
            mPosition--;
            mPreDelay[mPosition] = filterInput(std::accumulate(in, in + channels, 0.0f) * mInputGain.next(), progress);
            renderEarly(early, progress);
            renderLate(late, progress);

            for (int channel = 0; channel < channels; ++channel)
            {
                // Each channel gets kLines / channels lines, but at least one.
                float wet = 0;
                int line = channel % kLines;
                for (int linesLeft = std::max(kLines / channels, 1); linesLeft > 0; linesLeft--, line += channels)
                    wet += early[line] + late[line];
                out[channel] = wet + in[channel] * dry;
            }
        }
        return ZIRK_OK;
    }

private:
    static void copyScaled(const float *in, float *out, uint32_t samples, float gain)
    {
        for (uint32_t i = 0; i < samples; ++i)
            out[i] = in[i] * gain;
    }

    // Applies the high cut and the low shelf to a sample of the input.
    float filterInput(float sample, float progress)
    {
        const float coefficient = mHighCut.valueAt(progress);
        mHighCutMemory[0] += (sample - mHighCutMemory[0]) * coefficient;
        mHighCutMemory[1] += (mHighCutMemory[0] - mHighCutMemory[1]) * coefficient;
        mLowShelfMemory.next(mLowShelf, mHighCutMemory[1]);
        return mHighCutMemory[1] + mShelfBand.valueAt(progress) * mLowShelfMemory.band() +
               mShelfLow.valueAt(progress) * mLowShelfMemory.low();
    }

    // renderEarly() and renderLate() calculate the current samples of all early taps and of all lines.
    void renderEarly(float (&early)[kEarlyTaps], float progress)
    {
        constexpr float kNoDenormals = 1e-20f;
        float sample = mEarlyTap.read(mPreDelay, mPosition, progress) * mEarlyGain.valueAt(progress) + kNoDenormals;
        for (int i = 0; i < 2; ++i)
        {
            const float delayed = mAllpass[i].delayed(mPosition, mAllpassDelay[i]) - sample * kAllpassGain;
            mAllpass[i][mPosition] = sample + delayed * kAllpassGain;
            sample = delayed;
        }
        mEarlyRing[mPosition] = sample;
        for (int i = 0; i < kEarlyTaps; ++i)
            early[i] = mEarlyRing.delayed(mPosition, mEarlyDelay[i]);
    }

    void renderLate(float (&late)[kLines], float progress)
    {
        constexpr float kNoDenormals = 1e-15f;
        const float inputGain = mLateGain.valueAt(progress), scale = mLineScale.valueAt(progress),
                    rotation = mRotation.valueAt(progress);
        float lineInputs[kLines], rotated[kLines];
        for (int i = 0; i < kLines; ++i)
        {
            Line &line = mLine[i];
            const float sample = scale * (inputGain * mLateTap[i].read(mPreDelay, mPosition, progress) +
                                          line.feedback(mPosition, progress)) +
                                 (i % 2 ? kNoDenormals : -kNoDenormals);
            line.damped += (sample - line.damped) * line.damping.valueAt(progress);
            lineInputs[i] = line.damped;
        }
        // Three rotation steps mix neighbouring lines first, then lines at a distance of 2 and of 4.
        for (int distance = 1; distance < kLines; distance *= 2)
        {
            for (int i = 0; i < kLines; ++i)
                rotated[i] = i & distance ? lineInputs[i] - rotation * lineInputs[i - distance]
                                          : lineInputs[i] + rotation * lineInputs[i + distance];
            std::copy_n(rotated, kLines, lineInputs);
        }
        for (int i = 0; i < kLines; ++i)
        {
            mLine[i].ring[mPosition] = lineInputs[(i + 1) % kLines];
            late[i] = mLine[i].ring.delayed(mPosition, mLine[i].outputTap);
        }
    }

    // Clears the filters, and makes the taps jump to their targets: no crossfade is needed, because the room is empty.
    // The rings are cleared by clearBeforeReading().
    void clearRoom()
    {
        mSamplesSinceClear = 0;
        std::fill_n(mHighCutMemory, 2, 0.0f);
        mLowShelfMemory = {};
        mEarlyTap.blockEnd = mEarlyTap.target;
        for (int i = 0; i < kLines; ++i)
        {
            mLateTap[i].blockEnd = mLateTap[i].target;
            mLine[i].tap.blockEnd = mLine[i].tap.target;
            mLine[i].damped = 0;
        }
    }
    // All ramps, except for those of the delay lines.
    std::array<Ramp *, 7> rampsOutsideLines()
    {
        return {&mHighCut, &mShelfBand, &mShelfLow, &mEarlyGain, &mLateGain, &mRotation, &mLineScale};
    }
    // Lets all ramps jump to their targets, for the start of a sound.
    void finishRamps()
    {
        for (Ramp *ramp : rampsOutsideLines())
            ramp->blockEnd = ramp->target;
        for (Line &line : mLine)
        {
            line.gain.blockEnd = line.gain.target;
            line.damping.blockEnd = line.damping.target;
        }
    }

    void beginBlock()
    {
        for (Ramp *ramp : rampsOutsideLines())
            ramp->beginBlock();
        mEarlyTap.beginBlock();
        for (int i = 0; i < kLines; ++i)
        {
            mLateTap[i].beginBlock();
            mLine[i].tap.beginBlock();
            mLine[i].gain.beginBlock();
            mLine[i].damping.beginBlock();
        }
    }

    // Clears those samples that this block will read and that are older than the last clearRoom(). Clearing all rings
    // in clearRoom() would take too long for one block.
    void clearBeforeReading(uint32_t frames)
    {
        // Clears the samples that a tap with this delay will read. `oldest` and `newest` are positions relative to
        // mPosition.
        const auto clearRange = [&](Ring &ring, uint32_t delay)
        {
            const uint32_t oldest = delay - 1, newest = oldest - std::min(oldest, frames);
            if (const uint32_t start = std::max(newest, mSamplesSinceClear); start < oldest)
                ring.clear(mPosition + start, oldest - start);
        };
        const auto clearTap = [&](Ring &ring, const Tap &tap)
        {
            clearRange(ring, tap.blockEnd);
            clearRange(ring, tap.blockStart);
        };
        clearTap(mPreDelay, mEarlyTap);
        for (int i = 0; i < kLines; ++i)
        {
            clearTap(mPreDelay, mLateTap[i]);
            clearTap(mLine[i].ring, mLine[i].tap);
            clearRange(mLine[i].ring, mLine[i].outputTap);
        }
        for (uint32_t delay : mEarlyDelay)
            clearRange(mEarlyRing, delay);
        for (int i = 0; i < 2; ++i)
            clearRange(mAllpass[i], mAllpassDelay[i]);
        mSamplesSinceClear += frames;
    }

    // Updates all that depends on parameters that have changed since the last call, or on any parameter if `updatesAll`
    // is set.
    void applyParameters(bool updatesAll)
    {
        bool changed[kRoomParameters], hasAnyChanged = false;
        for (int i = 0; i < kRoomParameters; ++i)
        {
            const float newValue = value<float>(i);
            changed[i] = updatesAll || newValue != mAppliedValues[i];
            hasAnyChanged |= changed[i];
            mAppliedValues[i] = newValue;
        }
        if (!hasAnyChanged)
            return;
        if (changed[ZIRK_DSP_SFXREVERB_EARLY_DELAY] || changed[ZIRK_DSP_SFXREVERB_LATE_DELAY])
            updateDelays();
        if (changed[ZIRK_DSP_SFXREVERB_DIFFUSION])
            updateDiffusion();
        if (changed[ZIRK_DSP_SFXREVERB_DENSITY])
            updateDensity();
        if (changed[ZIRK_DSP_SFXREVERB_DENSITY] || changed[ZIRK_DSP_SFXREVERB_DECAY_TIME] ||
            changed[ZIRK_DSP_SFXREVERB_HF_REFERENCE] || changed[ZIRK_DSP_SFXREVERB_HF_DECAY_RATIO])
            updateDecay();
        if (changed[ZIRK_DSP_SFXREVERB_LOW_SHELF_FREQUENCY] || changed[ZIRK_DSP_SFXREVERB_LOW_SHELF_GAIN])
            updateLowShelf();
        if (changed[ZIRK_DSP_SFXREVERB_HIGH_CUT])
            // Each of the two lowpasses has -1.5 dB at the cutoff, so both together have -3 dB.
            mHighCut.target = lowpassCoefficient(std::pow(10.0f, -0.075f), mAppliedValues[ZIRK_DSP_SFXREVERB_HIGH_CUT]);
        updateGains();
    }

    uint32_t toFrames(float seconds) const { return std::max(uint32_t(seconds * mRate), 1u); }

    void updateDelays()
    {
        const float earlyMs = mAppliedValues[ZIRK_DSP_SFXREVERB_EARLY_DELAY],
                    lateSeconds = (earlyMs + mAppliedValues[ZIRK_DSP_SFXREVERB_LATE_DELAY]) / 1000;
        // Divides last: otherwise rounding errors would shorten some delays by a sample.
        mEarlyTap.target = std::max(uint32_t(mRate * earlyMs / 1000), 1u);
        for (int i = 0; i < kLines; ++i)
            mLateTap[i].target = toFrames(lateSeconds + kLateSeconds[i]);
    }

    void updateDiffusion()
    {
        const float angle = mAppliedValues[ZIRK_DSP_SFXREVERB_DIFFUSION] / 100 * kPi / 4;
        mRotation.target = std::tan(angle);
        // Each of the three rotation steps amplifies by 1 / cos(angle), which this factor undoes.
        mLineScale.target = std::pow(std::cos(angle), 3.0f);
    }

    void updateDensity()
    {
        const float density = mAppliedValues[ZIRK_DSP_SFXREVERB_DENSITY];
        const float firstLineSeconds =
            kFirstLineSeconds * std::clamp(0.1f + 9e-7f * density * density * density, 0.1f, 1.0f);
        // The output reads the first line with a delay of 1.5 ms. The delay of each next line is 1.47 times as long.
        for (int i = 0; i < kLines; ++i)
        {
            mLine[i].seconds = firstLineSeconds * std::pow(kLineGrowth, float(i));
            mLine[i].tap.target = uint32_t(mLine[i].seconds * double(mRate) + 0.5);
            mLine[i].outputTap = uint32_t(0.0015 * std::pow(1.47, i) * mRate + 0.5);
        }
    }

    void updateDecay()
    {
        const float decaySeconds = mAppliedValues[ZIRK_DSP_SFXREVERB_DECAY_TIME] / 1000;
        const float highDecaySeconds = decaySeconds * mAppliedValues[ZIRK_DSP_SFXREVERB_HF_DECAY_RATIO] / 100;
        for (Line &line : mLine)
        {
            const float lossDb = -60 / decaySeconds * line.seconds; // per pass through the line
            // What high frequencies lose in addition to that.
            const float extraHighLossDb = -60 / highDecaySeconds * line.seconds - lossDb;
            line.gain.target = std::pow(10.0f, 0.05f * lossDb);
            line.damping.target = lowpassCoefficient(std::min(std::pow(10.0f, 0.05f * extraHighLossDb), 1.0f),
                                                     mAppliedValues[ZIRK_DSP_SFXREVERB_HF_REFERENCE]);
        }
    }

    // The coefficient of a lowpass y += coefficient * (x - y) that has the gain `gain` at `frequency`, or at half the
    // sample rate if that is lower.
    float lowpassCoefficient(float gain, float frequency) const
    {
        if (gain >= 1)
            return 1;
        const float angle = 2 * kPi * std::min(frequency / mRate, 0.5f);
        const float square = gain * gain, q = square - 1, p = 1 - std::cos(angle) * square;
        const float feedback = (std::sqrt(std::max(4 * p * p - 4 * q * q, 0.0f)) - 2 * p) * 0.5f / q;
        return 1 - std::clamp(feedback, 0.0f, 0.99f);
    }

    void updateLowShelf()
    {
        // The square root of the shelf's gain.
        const float rootGain = std::pow(10.0f, mAppliedValues[ZIRK_DSP_SFXREVERB_LOW_SHELF_GAIN] / 40);
        const StateFilter<float> oldLowShelf = mLowShelf;
        mLowShelf = {std::tan(kPi * mAppliedValues[ZIRK_DSP_SFXREVERB_LOW_SHELF_FREQUENCY] / mRate) / rootGain, kRoot2};
        mLowShelfMemory.adaptToCutoff(oldLowShelf, mLowShelf);
        mShelfBand.target = kRoot2 * (rootGain - 1);
        mShelfLow.target = rootGain * rootGain - 1;
    }

    // Keeps the total energy of the early and the late part the same for any mix, and the energy of the late part the
    // same for any decay time. At the gain 0.35355338, which is 1 / sqrt(kLines), all lines together are as loud as a
    // single one.
    void updateGains()
    {
        const float lateShare = mAppliedValues[ZIRK_DSP_SFXREVERB_EARLY_LATE_MIX] / 100, earlyShare = 1 - lateShare;
        const float baseGain = std::sqrt(2 / (earlyShare * earlyShare + lateShare * lateShare)) *
                               decibelsToLinear(mAppliedValues[ZIRK_DSP_SFXREVERB_WET_LEVEL]) * 0.35355338f;
        mEarlyGain.target = baseGain * earlyShare;

        float meanSquare = 0;
        for (const Line &line : mLine)
            meanSquare += line.gain.target * line.gain.target / kLines;
        // The sum of all echoes of a line, each of which has `meanSquare` times the energy of the one before.
        const float echoEnergy = meanSquare == 1 ? 0 : meanSquare / (1 - meanSquare) + 1;
        mLateGain.target = echoEnergy > 0 ? baseGain * lateShare / std::sqrt(echoEnergy) : baseGain * lateShare;
    }

    float mRate = 0;
    Relaxed<float> mAppliedValues[kRoomParameters]; // the parameter values of the last block
    bool mIsCreated = false;                        // all parameters have got their defaults
    double mTailDb = kTailEndDb;      // level of the tail; starts higher, because it already falls during the pre-delay
    uint32_t mPreDelayFramesLeft = 0; // until the last input has left the pre-delay
    bool mIsWetAudible = false;       // the wet sound is audible in the current block
    bool mIsFirstBlock = true;        // the next block is the first of a sound
    GainRamp mDryGain, mInputGain;    // mInputGain is the gain at which the input enters the room
    bool mMustClearRoom = true;       // the rings contain an older sound, which must not be heard

    OwnedArray<float> mMemory;       // the samples of all rings
    uint32_t mLongestRing = 0;       // in samples
    uint32_t mSamplesSinceClear = 0; // stops counting at mLongestRing
    uint32_t mPosition = 0;          // write position of all rings; falls by one for each sample

    Ramp mHighCut = {0.98f};      // coefficient of the two lowpasses; 1 passes the signal unchanged
    float mHighCutMemory[2] = {}; // the last outputs of these lowpasses
    StateFilter<float> mLowShelf = {1, kRoot2};
    StateHistory<float> mLowShelfMemory;
    // Gains of the shelf filter's band and low outputs, which are added to the signal.
    Ramp mShelfBand = {0}, mShelfLow = {0};

    Ring mPreDelay = {};
    Tap mEarlyTap;        // reads the input of the early part from mPreDelay
    Tap mLateTap[kLines]; // read the inputs of the lines from mPreDelay

    Ramp mEarlyGain = {0};
    Ring mAllpass[2] = {};
    uint32_t mAllpassDelay[2] = {}; // in samples; 1 is the newest sample
    Ring mEarlyRing = {};
    uint32_t mEarlyDelay[kEarlyTaps] = {}; // delays of the taps, in samples; 1 is the newest sample

    Ramp mLateGain = {0};  // gain of the input of the lines
    Ramp mLineScale = {1}; // makes up for the gain of the rotation
    Ramp mRotation = {1};  // tangent of the angle of each rotation step: 0 keeps the lines separate, 1 mixes them fully
    Line mLine[kLines] = {};
};

constinit const BuiltInUnit kSfxReverbUnit = effectUnit<DSPSfxReverb>();
