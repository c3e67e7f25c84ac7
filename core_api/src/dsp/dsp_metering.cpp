#include "dsp/dsp_metering.h"

#include "dsp/dspi.h"
#include "runtime/convert.h"

#include <algorithm>
#include <cmath>
#include <utility>

// Once a sample is no number the peak is none either.
static float higherPeak(float peak, float magnitude)
{
    return magnitude <= peak || std::isnan(peak) ? peak : magnitude;
}

static void measure(DSPMeter &meter, const float *samples, int channels, uint32_t length)
{
    for (int channel = 0; channel < channels; ++channel)
    {
        float peak = meter.mPeak[channel], sumSquares = meter.mSumSquares[channel];
        for (uint32_t frame = 0; frame < length; ++frame)
        {
            const float sample = samples[uint64_t(frame) * channels + channel];
            peak = higherPeak(peak, std::fabs(sample));
            sumSquares += sample * sample;
        }
        meter.mPeak[channel] = peak;
        meter.mSumSquares[channel] = sumSquares;
    }
}

// Forgets what was heard so far.
static void clear(DSPMeter &meter)
{
    const DSPMeter old = std::exchange(meter, {});
    meter.mTick = old.mTick;
    meter.mEnabled = old.mEnabled;
}

void DSPI::meter(DSPMeter DSPMeteringContext::*which, uint32_t length)
{
    if (!mMetering.load(std::memory_order_relaxed)) [[likely]]
        return;
    SystemCrit lock(mSystem, CRIT_METERING);
    DSPMeteringContext *context = mMetering;
    if (!context || !(context->*which).mEnabled)
        return;
    DSPMeter &meter = context->*which;
    meter.mChannels = int16_t(mOutputBuffer.mNumChannels);
    meter.mTick = uint32_t(mSystem->mMixerClock - 1); // a unit that is played apart counts its blocks otherwise
    meter.mSamples += length;
    if (!mOutputBuffer.isEmpty())
        measure(meter, mOutputBuffer.get(), mOutputBuffer.mNumChannels, length);
}

void DSPI::cacheAndResetMeteringInfo(DSPMeter &meter, uint32_t tick)
{
    if (int32_t(meter.mTick + 2 - tick) < 0) // the unit does not run any more
        return clear(meter);
    if (!meter.mSamples)
        return;
    ZIRK_DSP_METERING_INFO &info = meter.mInfo;
    const int channels = std::max(info.numchannels, meter.mChannels); // those that have gone are silent
    info.numsamples = saturate<int32_t>(double(meter.mSamples));
    info.numchannels = meter.mChannels;
    for (int channel = 0; channel < channels; ++channel)
    {
        const float meanSquare = meter.mSumSquares[channel] / float(meter.mSamples);
        info.peaklevel[channel] = meter.mPeak[channel];
        info.rmslevel[channel] = meanSquare > 0.0f ? std::sqrt(meanSquare) : 0.0f;
    }
    std::fill(std::begin(meter.mSumSquares), std::end(meter.mSumSquares), 0.0f);
    std::fill(std::begin(meter.mPeak), std::end(meter.mPeak), 0.0f);
    meter.mSamples = 0;
}

void DSPI::resetMetering()
{
    if (!mMetering.load(std::memory_order_relaxed))
        return;
    SystemCrit lock(mSystem, CRIT_METERING);
    if (DSPMeteringContext *context = mMetering)
    {
        clear(context->mInput);
        clear(context->mOutput);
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
    if (input)
        *input = context && context->mInput.mEnabled;
    if (output)
        *output = context && context->mOutput.mEnabled;
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::getMeteringInfo(ZIRK_DSP_METERING_INFO *input, ZIRK_DSP_METERING_INFO *output)
{
    ZIRK_REQUIRE(input || output, ZIRK_ERR_BAD_ARGUMENT);
    SystemCrit lock(mSystem, CRIT_METERING);
    const DSPMeteringContext *context = mMetering;
    ZIRK_REQUIRE(context && (!input || context->mInput.mEnabled) && (!output || context->mOutput.mEnabled),
                 ZIRK_ERR_WRONG_TYPE);
    if (input)
        *input = context->mInput.mInfo;
    if (output)
        *output = context->mOutput.mInfo;
    return ZIRK_OK;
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
