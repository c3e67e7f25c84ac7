// The mixer adds the squared samples of each block to a unit's meters. System::update calculates the levels that the
// host reads.
#include "dsp/dsp_metering.h"

#include "dsp/dsp_connectioni.h"
#include "dsp/dspi_declick.h"
#include "runtime/convert.h"
#include "runtime/give.h"
#include "runtime/lanes.h"
#include "runtime/os.h"
#include "wide.h"

#include <algorithm>
#include <cmath>
#include <utility>

// --- The levels of one block.

// Measures most of the interleaved samples, with several samples in each vector. `kPeriod` vectors contain a whole
// number of frames, so each lane always gets samples of the same channel. The sums are spread over several vectors, so
// that the processor can begin an addition before the previous one is finished. Returns the number of measured samples.
// The caller measures the rest.
template <class Vector, int kPeriod>
static uint32_t measureVectors(const float *samples, int channels, uint32_t count, SquaredLevel *levels)
{
    constexpr int kLanes = sizeof(Vector) / sizeof(float), kVectors = 4 / kPeriod * kPeriod;
    const auto larger = [](const Vector &a, const Vector &b) { return a > b ? a : b; };
    Vector sums[kVectors], peaks[kVectors];
    for (int i = 0; i < kVectors; ++i)
        sums[i] = peaks[i] = Vector{};
    uint32_t measured = 0;
    for (; measured + kVectors * kLanes <= count; measured += kVectors * kLanes)
        for (int i = 0; i < kVectors; ++i)
        {
            const Vector x = loadLanes<Vector>(samples + measured + i * kLanes), square = x * x;
            sums[i] += square;
            peaks[i] = larger(square, peaks[i]);
        }
    for (int i = kPeriod; i < kVectors; ++i)
    {
        sums[i % kPeriod] += sums[i];
        peaks[i % kPeriod] = larger(peaks[i], peaks[i % kPeriod]);
    }
    float sum[kPeriod * kLanes], peak[kPeriod * kLanes];
    for (int i = 0; i < kPeriod; ++i)
    {
        storeLanes(sum + i * kLanes, sums[i]);
        storeLanes(peak + i * kLanes, peaks[i]);
    }
    for (int channel = 0; channel < channels; ++channel)
    {
        SquaredLevel level = {};
        for (int i = channel; i < kPeriod * kLanes; i += channels)
            level = {level.sum + sum[i], std::max(level.peak, peak[i])};
        levels[channel] = level;
    }
    return measured;
}

// Calls measureVectors() with the smallest kPeriod that fits the number of channels. Returns 0, and measures nothing,
// if no kPeriod fits.
template <class Vector>
static uint32_t measureWithVectors(const float *samples, int channels, uint32_t count, SquaredLevel *levels)
{
    constexpr int kLanes = sizeof(Vector) / sizeof(float);
    if (kLanes % channels == 0)
        return measureVectors<Vector, 1>(samples, channels, count, levels);
    if (2 * kLanes % channels == 0)
        return measureVectors<Vector, 2>(samples, channels, count, levels);
    if (3 * kLanes % channels == 0)
        return measureVectors<Vector, 3>(samples, channels, count, levels);
    std::fill_n(levels, channels, SquaredLevel{});
    return 0;
}
// Like measureWithVectors(), for processors with vectors of eight floats.
ZIRK_WIDE static uint32_t measureWide(const float *samples, int channels, uint32_t count, SquaredLevel *levels)
{
    return measureWithVectors<Lanes<float, 8>>(samples, channels, count, levels);
}

void BlockLevels::measure(const float *samples, int numChannels, uint32_t frames)
{
    static const auto measureFast =
        ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector) ? measureWide : measureWithVectors<Float4>;
    channels = numChannels;
    if (!samples)
    {
        std::fill_n(levels, channels, SquaredLevel{});
        return;
    }
    const uint32_t count = frames * uint32_t(channels);
    for (uint32_t measured = measureFast(samples, channels, count, levels); measured < count;
         measured += uint32_t(channels))
        for (int channel = 0; channel < channels; ++channel)
        {
            const float sample = samples[measured + uint32_t(channel)], square = sample * sample;
            levels[channel] = {levels[channel].sum + square, std::max(levels[channel].peak, square)};
        }
}

// --- A unit's meters.

// Adds the levels of one block, times `gain`, to the meter.
static void addBlock(DSPMeter &meter, const BlockLevels &block, float gain, uint32_t frames, uint32_t tick)
{
    meter.mChannels = int16_t(block.channels);
    meter.mTick = tick;
    meter.mSamples += frames;
    for (int channel = 0; channel < block.channels; ++channel)
    {
        SquaredLevel &level = meter.mLevels[channel];
        level.sum += block.levels[channel].sum * gain * gain;
        level.peak = std::max(level.peak, block.levels[channel].peak * gain * gain);
    }
}

static void clearLevels(DSPMeter &meter)
{
    const DSPMeter old = std::exchange(meter, {});
    meter.mTick = old.mTick;
    meter.mEnabled = old.mEnabled;
}

// Measures mOutputBuffer, which contains the unit's input until the unit has processed the block, and then its output.
static void measure(const DSPI &unit, uint32_t frames, BlockLevels *levels)
{
    const float *const samples = unit.mOutputBuffer.get();
    const int channels = unit.mOutputBuffer.mNumChannels;
    // After a stop of the unit's clock, the block starts with frames that are not heard, and must not be measured.
    const uint32_t settling = std::min(settlingFrames(unit, frames), frames);
    levels->measure(samples ? samples + settling * channels : nullptr, channels, frames - settling);
}

void meterInput(const DSPI &unit, uint32_t frames, int meters, BlockLevels *input)
{
    if (meters & METERS_INPUT)
        measure(unit, frames, input);
}

void meterOutput(const DSPI &unit, uint32_t frames, int meters, const BlockLevels &input, bool isUnchanged)
{
    BlockLevels output;
    const bool equalsMeteredInput = isUnchanged && meters & METERS_INPUT;
    if (meters & METERS_OUTPUT && !equalsMeteredInput)
        measure(unit, frames, &output);

    SystemCrit lock(unit.mSystem, CRIT_METERING);
    DSPMeteringContext *context = unit.mMetering;
    if (!context)
        return;
    // The number of the mixer block. The unit's own tick can't be used, because units in other graphs have different
    // ticks.
    const uint32_t tick = uint32_t(unit.mSystem->mMixerBlockNumber - 1);
    if (meters & METERS_INPUT && context->mInput.mEnabled)
        addBlock(context->mInput, input, 1.0f, frames, tick);
    if (meters & METERS_OUTPUT && context->mOutput.mEnabled)
        addBlock(context->mOutput, equalsMeteredInput ? input : output,
                 unit.mDeferredLevels ? unit.mDeferredLevels->steadyGain() : 1.0f, frames, tick);
}

// `tick` is the number of the mixer's block.
void DSPI::cacheAndResetMeteringInfo(DSPMeter &meter, uint32_t tick)
{
    if (int32_t(meter.mTick + 2 - tick) < 0) // the unit does not run any more
        return clearLevels(meter);
    if (!meter.mSamples)
        return;
    ZIRK_DSP_METERING_INFO &info = meter.mInfo;
    // Channels that the signal does not have any more get level 0.
    const int channels = std::max(info.numchannels, meter.mChannels);
    info.numsamples = saturate<int32_t>(double(meter.mSamples));
    info.numchannels = meter.mChannels;
    for (int channel = 0; channel < channels; ++channel)
    {
        const auto [sum, peak] = meter.mLevels[channel];
        // If a sample was NaN, the sum is NaN, but the peak is not, because std::max ignores NaN. So the
        // peak level is set to NaN here.
        info.peaklevel[channel] = std::isnan(sum) ? sum : std::sqrt(peak);
        info.rmslevel[channel] = sum > 0.0f ? std::sqrt(sum / float(meter.mSamples)) : 0.0f;
    }
    std::fill(std::begin(meter.mLevels), std::end(meter.mLevels), SquaredLevel{});
    meter.mSamples = 0;
}

void resetMeters(DSPI &unit)
{
    if (!unit.mMeters.load(std::memory_order_relaxed))
        return;
    SystemCrit lock(unit.mSystem, CRIT_METERING);
    if (DSPMeteringContext *context = unit.mMetering)
    {
        clearLevels(context->mInput);
        clearLevels(context->mOutput);
    }
}

ZIRK_RESULT DSPI::setMeteringEnabled(bool input, bool output)
{
    SystemCrit lock(mSystem, CRIT_METERING);
    DSPMeteringContext *context = mMetering;
    if (!context)
    {
        if (!input && !output)
            return ZIRK_OK;
        context = make<DSPMeteringContext>().release();
        ZIRK_ASSERT_TEXT(context, "mProfileContextMemory", ZIRK_ERR_NO_MEMORY);
        mMetering = context;
        ZIRK_TRY(mSystem->addDSPMeteringContext(context));
    }
    const auto enable = [this](DSPMeter &meter, bool on)
    {
        if (meter.mEnabled == on)
            return;
        mSystem->mMeteringCount += on ? 1 : -1;
        meter = {};
        meter.mEnabled = on;
    };
    enable(context->mInput, input);
    enable(context->mOutput, output);
    mMeters = (input ? METERS_INPUT : 0) | (output ? METERS_OUTPUT : 0);
    if (!input && !output)
    {
        mMetering = nullptr;
        const Owned<DSPMeteringContext> unused(context);
        ZIRK_TRY(mSystem->removeDSPMeteringContext(context));
    }
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getMeteringEnabled(bool *input, bool *output)
{
    ZIRK_REQUIRE(input || output, ZIRK_ERR_BAD_ARGUMENT);
    SystemCrit lock(mSystem, CRIT_METERING);
    const DSPMeteringContext *context = mMetering;
    give(input, context && context->mInput.mEnabled);
    give(output, context && context->mOutput.mEnabled);
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getMeteringInfo(ZIRK_DSP_METERING_INFO *input, ZIRK_DSP_METERING_INFO *output)
{
    ZIRK_REQUIRE(input || output, ZIRK_ERR_BAD_ARGUMENT);
    SystemCrit lock(mSystem, CRIT_METERING);
    const DSPMeteringContext *context = mMetering;
    ZIRK_REQUIRE(context && (!input || context->mInput.mEnabled) && (!output || context->mOutput.mEnabled),
                 ZIRK_ERR_WRONG_TYPE);
    give(input, context->mInput.mInfo);
    give(output, context->mOutput.mInfo);
    return ZIRK_OK;
}

const ZIRK_DSP_METERING_INFO *DSPI::outputLevels() const
{
    return mMetering && mMetering->mOutput.mEnabled ? &mMetering->mOutput.mInfo : nullptr;
}

// --- The metered units of a system.

ZIRK_RESULT SystemCore::addDSPMeteringContext(DSPMeteringContext *context)
{
    ZIRK_ASSERT(context, ZIRK_ERR_BAD_ARGUMENT);
    return mMeteringList.pushBack(context);
}

ZIRK_RESULT SystemCore::removeDSPMeteringContext(DSPMeteringContext *context)
{
    ZIRK_ASSERT(context, ZIRK_ERR_BAD_ARGUMENT);
    mMeteringList.unlink(context);
    return ZIRK_OK;
}
