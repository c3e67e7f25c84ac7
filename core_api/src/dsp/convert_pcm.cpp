#include "dsp/mix_kernels.h"
#include "dsp/sample_formats.h"
#include "runtime/convert.h"

#include <algorithm>
#include <type_traits>

// Cuts the fraction off. The lowest 32-bit value is never written: -1.0 is the mirror image of 1.0 there.
template <class Format> static auto toSample(float value)
{
    const int32_t sample = toInt32(value);
    if constexpr (std::is_same_v<Format, PCM32>)
        return std::max(sample, -INT32_MAX);
    else
    {
        constexpr int32_t fullScale = static_cast<int32_t>(Format::kFullScale);
        return std::clamp(sample, -fullScale, fullScale - 1);
    }
}

ZIRK_RESULT convertPCM(void *destination, const void *source, ZIRK_SOUND_FORMAT destinationFormat,
                       ZIRK_SOUND_FORMAT sourceFormat, uint32_t count, int destinationStride, int sourceStride,
                       bool clip, float scale)
{
    const auto convertAll = [&]<class Destination, class Source>(auto convert)
    {
        int64_t to = 0, from = 0;
        for (uint32_t i = 0; i < count; i++, to += destinationStride, from += sourceStride)
            Destination::write(destination, to, convert(Source::read(source, from)));
    };

    const bool fromFloat = sourceFormat == ZIRK_SOUND_FORMAT_PCMFLOAT;
    const bool toFloat = destinationFormat == ZIRK_SOUND_FORMAT_PCMFLOAT;
    if (!fromFloat && !toFloat)
        return ZIRK_ERR_DSP_WRONG_FORMAT;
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
    if (order == 1 && channels == 8)
        first = 4;
    else if (order == 5 && (channels == 6 || channels == 8))
        first = 2;
    else
        return ZIRK_OK;
    for (float *frame = buffer; frames > 0; frames--, frame += channels)
        std::swap_ranges(frame + first, frame + first + 2, frame + first + 2);
    return ZIRK_OK;
}
