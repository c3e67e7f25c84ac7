// Converts samples of every PCM format from and to floats, and channels from one order to another.
#include "core/speakers.h"
#include "dsp/mix_kernels.h"
#include "dsp/sample_formats.h"
#include "runtime/convert.h"
#include "runtime/debug.h"

#include <algorithm>
#include <type_traits>

// Converts a value that is already scaled to the range of the integer format: cuts off the fraction, and clips. The
// lowest 32-bit value is never used, so that -1.0 becomes exactly the negative of 1.0.
template <class Format> static int32_t toSample(float value)
{
    if constexpr (std::is_same_v<Format, PCM32>)
        return std::max(toInt32(value), -INT32_MAX);
    const float number = value == value ? value : 0.0f; // NaN becomes 0
    return int32_t(std::clamp(number, -Format::kFullScale, Format::kFullScale - 1));
}

ZIRK_RESULT convertPCM(void *__restrict destination, const void *__restrict source, ZIRK_SOUND_FORMAT destinationFormat,
                       ZIRK_SOUND_FORMAT sourceFormat, uint32_t count, int destinationStride, int sourceStride,
                       bool clip, float scale)
{
    // Calls `convert` for each sample, with the value that Source reads, and writes the result in the format
    // Destination.
    const auto convertAll = [&]<class Destination, class Source>(auto convert)
    {
        if (destinationStride == 1 && sourceStride == 1) // compilers can vectorise this loop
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

[[gnu::hot]] ZIRK_RESULT remapChannelOrder(float *buffer, int frames, int channels, uint32_t order)
{
    const auto forEachFrame = [=](auto remap)
    {
        for (float *frame = buffer; frame < buffer + ptrdiff_t(frames) * channels; frame += channels)
            remap(frame);
    };
    const bool is7Point1 = channels == 8 || channels == 12; // 12 channels are 7.1 and four height channels
    if (order == ZIRK_CHANNELORDER_WAV && is7Point1)
        // Exchanges the back pair and the surround pair.
        forEachFrame([](float *frame) { std::swap_ranges(frame + 4, frame + 6, frame + 6); });
    else if (order == ZIRK_CHANNELORDER_CENTER_LAST && (channels == 6 || is7Point1))
        // Exchanges the surround pair with centre and low frequency.
        forEachFrame([](float *frame) { std::swap_ranges(frame + 2, frame + 4, frame + 4); });
    else if (order == kOrderCentreSecond && channels == 6)
        forEachFrame(
            [](float *frame)
            {
                std::swap(frame[1], frame[2]);
                std::rotate(frame + 3, frame + 5, frame + 6);
            });
    else if (order == kOrderBackCentre && channels == 7)
        forEachFrame(
            [](float *frame)
            {
                // In the engine's order, 7 channels have two back speakers and no low-frequency channel. So the back
                // centre is played by both back speakers, and the low-frequency channel is dropped.
                const float back = 0.7071f * frame[4];
                frame[3] = frame[5];
                frame[4] = frame[6];
                frame[5] = frame[6] = back;
            });
    return ZIRK_OK;
}
