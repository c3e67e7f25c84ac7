// Converts between an interleaved buffer and one buffer for each channel.
#include "dsp/dspi.h"
#include "dsp/mixmatrix.h"

ZIRK_RESULT DSPI::interleave(const float *const *inbuffers, float *outbuffer, int channels, uint32_t length)
{
    ZIRK_ASSERT_TEXT(inbuffers && outbuffer, "inbuffer && outbuffer", ZIRK_ERR_BAD_ARGUMENT);
    for (int channel = 0; channel < channels; ++channel)
    {
        const float *in = inbuffers[channel];
        ZIRK_ASSERT_TEXT(in, "inbuffer[i]", ZIRK_ERR_BAD_ARGUMENT);
        float *out = outbuffer + channel;
        for (uint32_t frame = 0; frame < length; ++frame, out += channels)
            *out = in[frame];
    }
    return ZIRK_OK;
}

ZIRK_RESULT DSPI::deinterleave(const float *inbuffer, float *const *outbuffers, int inchannels, int outchannels,
                               uint32_t length)
{
    ZIRK_ASSERT_TEXT(inbuffer && outbuffers, "inbuffer && outbuffer", ZIRK_ERR_BAD_ARGUMENT);
    float gains[kKernelSize] = {};
    if (inchannels != outchannels)
        ZIRK_TRY(buildDefaultMixMatrix(gains, false, outchannels, inchannels, 1.0f));
    for (int channel = 0; channel < outchannels; ++channel)
    {
        float *out = outbuffers[channel];
        ZIRK_ASSERT_TEXT(out, "outbuffer[i]", ZIRK_ERR_BAD_ARGUMENT);
        const float *in = inbuffer, *channelGains = gains + channel * kKernelStride;
        for (uint32_t frame = 0; frame < length; ++frame, in += inchannels)
        {
            if (inchannels == outchannels)
            {
                out[frame] = in[channel];
                continue;
            }
            float sum = 0.0f;
            for (int inChannel = 0; inChannel < inchannels; ++inChannel)
                sum += in[inChannel] * channelGains[inChannel];
            out[frame] = sum;
        }
    }
    return ZIRK_OK;
}
