#include "dsp/downmix.h"

ZIRK_RESULT DownMix::init(uint32_t bufferSize, int rate, ZIRK_SPEAKERMODE inputMode, int inputChannels,
                          ZIRK_SPEAKERMODE outputMode, int outputChannels)
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "DownMix", "init",
             "dspbuffersize: %d  rate: %d. output speaker mode: %d, input speaker mode %d\n", int(bufferSize), rate,
             outputMode, inputMode);
    mInputChannels = inputChannels;
    mOutputChannels = outputChannels;
    mIsRaw = inputMode == ZIRK_SPEAKERMODE_RAW || outputMode == ZIRK_SPEAKERMODE_RAW;

    float gains[kKernelSize] = {};
    ZIRK_TRY(buildDefaultMixMatrix(gains, mIsRaw, outputChannels, inputChannels, 1.0f));
    ZIRK_TRY(mConnection.setMixMatrix(gains, outputChannels, inputChannels, kKernelStride, 0, false));
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "DownMix", "init", "done.\n");
    return ZIRK_OK;
}

ZIRK_RESULT DownMix::process(const float *in, float *out, uint32_t frames)
{
    return mConnection.mix(out, in, mIsRaw, mOutputChannels, mInputChannels, frames, true);
}
