/*
 * Decodes sample banks one block per channel at a time, into interleaved 16-bit samples. For each
 * channel, readInternal() gets the next 140 bytes, and decodeBlock() splits them into 8 groups.
 * The last two samples pass from group to group, and the first group takes them from the block
 * header. So nothing but the file position is kept between reads, and a seek only has to find the
 * first channel's block.
 */
#include "codec/codec_zadpcm.h"
#include "codec/bytes.h"
#include "file/file.h"

#include <algorithm>

// The header and 8 groups of 16 bytes: 12 + 128 = 140. The 8 * 32 samples must equal BLOCK_SIZE.
constexpr uint32_t kBlockBytes = 140;
constexpr uint32_t kBlockHeaderBytes = 12;
constexpr int kGroups = 8;
constexpr int kGroupSamples = 32;

const ZIRK_CODEC_DESCRIPTION_EX *CodecZADPCM::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = []
    {
        // The lambda can change fields after describeCodec(), while `description` stays const and
        // is built once.
        ZIRK_CODEC_DESCRIPTION_EX d =
            describeCodec<CodecZADPCM>("ZIRK ZADPCM Codec", ZIRK_SOUND_TYPE_ZADPCM, ZIRK_TIMEUNIT_PCM);
        d.version = 0x10000;
        d.mKind = CODEC_KIND_ZADPCM;
        return d;
    }();
    return &description;
}

namespace
{
// The last two decoded samples of a channel.
struct History
{
    int32_t last;
    int32_t secondLast;
};
} // namespace

// Decodes a group of 32 samples. Each sample is predicted from the two samples before it: `predictor` selects their
// weights. The difference from the prediction is the sample's 4-bit code, multiplied by 2 ^ `shift`.
static void decodeGroup(const uint8_t *codes, int16_t *output, uint32_t predictor, uint32_t shift, History *history,
                        int channelCount)
{
    // The prediction is the last sample times its weight, minus the second-last sample times its weight. The weights
    // are in 64ths.
    static constexpr uint8_t kLastWeights[] = {0, 60, 122, 115, 98, 0, 0, 0};
    static constexpr uint8_t kSecondLastWeights[] = {0, 0, 60, 52, 55, 0, 0, 0};
    // `predictor` must be below 8, which the mask in decodeBlock() ensures. Predictors 5 to 7
    // predict 0, like predictor 0.
    const int32_t lastWeight = kLastWeights[predictor];
    const int32_t secondLastWeight = kSecondLastWeights[predictor];
    int32_t last = history->last;
    int32_t secondLast = history->secondLast;
    for (int i = 0; i < kGroupSamples; ++i)
    {
        // The cast to int8_t extends the sign of the code. The byte 0x2F gives -1 from its lower
        // half, then 2 from its upper half.
        const int32_t code = int8_t(i % 2 ? codes[i / 2] : codes[i / 2] << 4) >> 4;
        // With predictor 2, shift 4, code 3 and the last samples 1000 and 900: (3 * 1024 - 900 *
        // 60 + 1000 * 122) >> 6 = 1110.
        const int32_t sample = (code * (64 << shift) - secondLast * secondLastWeight + last * lastWeight) >> 6;
        secondLast = last;
        // The next predictions use the limited value, the same one that is output.
        last = std::clamp(sample, INT16_MIN, INT16_MAX);
        *output = int16_t(last);
        output += channelCount;
    }
    *history = {last, secondLast};
}

static void decodeBlock(const uint8_t *block, int16_t *output, int channelCount)
{
    // Group 2 has its predictor in bits 8 to 10 and its shift in bits 8 to 11.
    const uint32_t predictors = load<uint32_t>(block), shifts = load<uint32_t>(block + 4);
    History history = {load<int16_t>(block + 8), load<int16_t>(block + 10)};
    for (int group = 0; group < kGroups; ++group)
        decodeGroup(block + kBlockHeaderBytes + group * kGroupSamples / 2,
                    output + ptrdiff_t(group) * kGroupSamples * channelCount, predictors >> 4 * group & 7,
                    shifts >> 4 * group & 15, &history, channelCount);
}

ZIRK_RESULT CodecZADPCM::readInternal(void *buffer, unsigned int, unsigned int *samples_out)
{
    ZIRK_ASSERT(buffer, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(samples_out, ZIRK_ERR_BAD_ARGUMENT);
    *samples_out = 0;
    const int channels = waveformat->channels;
    // If the second channel of a stereo sound fails, the first block of 140 bytes has already been
    // passed.
    uint32_t startPosition = 0;
    ZIRK_TRY(mFile->tell(&startPosition));
    for (int channel = 0; channel < channels; ++channel)
    {
        uint8_t blockCopy[kBlockBytes];
        const void *block = nullptr;
        ZIRK_REQUIRE_OK(mFile->getMemoryPointer(&block, kBlockBytes));
        if (!block)
        {
            const ZIRK_RESULT result = mFile->read(blockCopy, 1, kBlockBytes, nullptr);
            if (result == ZIRK_ERR_MEDIA_EJECTED) // the next read must begin with the first channel again
                ZIRK_TRY(mFile->seek(startPosition, SEEK_FROM_START));
            ZIRK_REQUIRE(result == ZIRK_OK, result);
            block = blockCopy;
        }
        // Channel 1 of a stereo sound fills the elements 1, 3, 5 and so on. The buffer needs room
        // for 256 samples of each channel.
        decodeBlock(static_cast<const uint8_t *>(block), static_cast<int16_t *>(buffer) + channel, channels);
    }
    *samples_out = BLOCK_SIZE;
    return ZIRK_OK;
}

ZIRK_RESULT CodecZADPCM::setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT positionType)
{
    ZIRK_CHECK(positionType == ZIRK_TIMEUNIT_PCM);
    // This function can't skip frames inside a block, so `position` must be the start of one.
    ZIRK_CHECK(position % BLOCK_SIZE == 0);
    // Frame 512 of a stereo sound is 2 * 140 * 2 = 560 bytes after `mDataOffset`. In 64 bits, a
    // position that is too large is refused and doesn't wrap.
    const uint64_t offset =
        mDataOffset + uint64_t(position / BLOCK_SIZE) * kBlockBytes * uint32_t(waveformat->channels);
    ZIRK_REQUIRE(offset <= kLastPosition, ZIRK_ERR_BAD_POSITION);
    return mFile->seek(int64_t(offset), SEEK_FROM_START);
}

ZIRK_RESULT CodecZADPCM::getContextInfo(ZIRK_CODEC_STATE *, int, CodecContextInfo *info)
{
    // The state isn't used, so it can be null here.
    info->size = 0;
    info->blockLength = BLOCK_SIZE;
    return ZIRK_OK;
}
