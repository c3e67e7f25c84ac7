// Samples of every PCM format from and to floats, and channels from one order to another.
#include "dsp/mix_kernels.h"
#include "dsp/sample_formats.h"
#include "runtime/convert.h"
#include "runtime/debug.h"

#include <algorithm>
#include <type_traits>

// Cuts the fraction off. The lowest 32-bit value is never written: -1.0 is the mirror image of 1.0 there.
template <class Format> static int32_t toSample(float value)
{
    if constexpr (std::is_same_v<Format, PCM32>)
        return std::max(toInt32(value), -INT32_MAX);
    const float number = value == value ? value : 0.0f;
    return int32_t(std::clamp(number, -Format::kFullScale, Format::kFullScale - 1));
}

ZIRK_RESULT convertPCM(void *__restrict destination, const void *__restrict source, ZIRK_SOUND_FORMAT destinationFormat,
                       ZIRK_SOUND_FORMAT sourceFormat, uint32_t count, int destinationStride, int sourceStride,
                       bool clip, float scale)
{
    const auto convertAll = [&]<class Destination, class Source>(auto convert)
    {
        if (destinationStride == 1 && sourceStride == 1) // what compilers make vectors of
            for (uint32_t i = 0; i < count; ++i)
                Destination::write(destination, i, convert(Source::read(source, i)));
        else
            for (int64_t i = 0; i < count; ++i)
                Destination::write(destination, i * destinationStride, convert(Source::read(source, i * sourceStride)));
    };

    const bool fromFloat = sourceFormat == ZIRK_SOUND_FORMAT_PCMFLOAT;
    const bool toFloat = destinationFormat == ZIRK_SOUND_FORMAT_PCMFLOAT;
    ZIRK_REQUIRE(fromFloat || toFloat, ZIRK_ERR_DSP_WRONG_FORMAT);
    if (fromFloat && toFloat)
    {
        if (clip)
            convertAll.operator()<PCMFloat, PCMFloat>([=](float in) { return std::clamp(in * scale, -1.0f, 1.0f); });
        else
            convertAll.operator()<PCMFloat, PCMFloat>([=](float in) { return in * scale; });
    }
    else if (toFloat)
        withSampleFormat(sourceFormat,
                         [&]<class Format>()
                         {
                             const float factor = scale / Format::kFullScale;
                             convertAll.template operator()<PCMFloat, Format>([=](auto in)
                                                                              { return float(in) * factor; });
                         });
    else
        withSampleFormat(destinationFormat,
                         [&]<class Format>()
                         {
                             const float factor = scale * Format::kFullScale;
                             convertAll.template operator()<Format, PCMFloat>(
                                 [=](float in) { return toSample<Format>(in * factor); });
                         });
    return ZIRK_OK;
}

ZIRK_RESULT remapChannelOrder(float *buffer, int frames, int channels, uint32_t order)
{
    // Where two neighbouring pairs change places: after the first four channels, or after the first two.
    int first = 0;
    if (order == ZIRK_CHANNELORDER_WAV && channels == 8)
        first = 4;
    else if (order == ZIRK_CHANNELORDER_CENTER_LAST && (channels == 6 || channels == 8))
        first = 2;
    else
        return ZIRK_OK;
    for (float *frame = buffer; frames > 0; frames--, frame += channels)
        std::swap_ranges(frame + first, frame + first + 2, frame + first + 2);
    return ZIRK_OK;
}
