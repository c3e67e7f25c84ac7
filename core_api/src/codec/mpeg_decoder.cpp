#include "codec/mpeg_decoder.h"

uint32_t MPEGDecoder::decode(const MPEGHeader &header, int16_t *out, int stride)
{
    if (header.layer == 2)
        decodeLayer2(header, out, stride);
    else
        decodeLayer3(header, out, stride);
    return header.samples();
}
