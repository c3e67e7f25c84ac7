/*
 * Plays WAV data as plain samples or as IMA ADPCM blocks. Opening parses the chunks into `mWave`,
 * chooses the sample format and seeks to the first sample. A nonzero `mBlockBytes` then sends
 * reads and seeks down the block path, where the file moves by whole blocks. If the sound stays
 * compressed, the opened codec only describes it, and the instance that decodes it copies the
 * block sizes in bindInternal(). `mPosition` counts frames and must stay in step with the position
 * in the file.
 */
#include "codec/codec_wav.h"
#include "codec/ima_adpcm.h"
#include "codec/pcm.h"
#include "core/speakers.h"
#include "file/file.h"

#include <algorithm>

// The ADPCM blocks of sample banks.
constexpr uint32_t kBankSamplesPerBlock = 64;
// An IMA ADPCM block has a 4-byte header for each channel. The other 32 bytes have room for 64
// codes of 4 bits.
constexpr uint32_t kBankBytesPerBlock = 36; // for each channel

constexpr uint32_t kBackCentreMask = 0x70F; // one bit for each speaker of kOrderBackCentre

#define CODEC_LOG(...) ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecWav", __func__, __VA_ARGS__)

const ZIRK_CODEC_DESCRIPTION_EX *CodecWav::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        describeCodec<CodecWav>("ZIRK Wav Codec", ZIRK_SOUND_TYPE_WAV, ZIRK_TIMEUNIT_PCM | ZIRK_TIMEUNIT_RAWBYTES);
    return &description;
}

ZIRK_RESULT CodecWav::openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *)
{
    CODEC_LOG("attempting to open as WAV..\n");
    mType = ZIRK_SOUND_TYPE_WAV;
    numsubsounds = 0;
    ZIRK_REQUIRE_OK(mWave.read(mFile));
    ZIRK_REQUIRE(mWave.mHasFormat && mWave.mHasData, ZIRK_ERR_FORMAT);

    const WaveFormat &format = mWave.mFormat;
    CODEC_LOG("mSrcFormat->wFormatTag = %d\n", format.tag);
    CODEC_LOG("mSrcFormat->nChannels = %d\n", format.channels);
    CODEC_LOG("mSrcFormat->nSamplesPerSec = %d\n", int(format.frequency));
    CODEC_LOG("mSrcFormat->nAvgBytesPerSec = %d\n", int(format.bytesPerSecond));
    CODEC_LOG("mSrcFormat->nBlockAlign = %d\n", format.blockAlign);
    CODEC_LOG("mSrcFormat->wBitsPerSample = %d\n", format.bits);
    CODEC_LOG("mSrcFormat->cbSize = %d\n", format.extraSize);

    mWaveFormat = {};
    mWaveFormat.channels = format.channels;
    // The rate in the file is unsigned. Without the limit, a rate above INT32_MAX would become
    // negative.
    mWaveFormat.frequency = int(std::min<uint32_t>(format.frequency, INT32_MAX));
    mWaveFormat.lengthbytes = mWave.mDataBytes;
    const bool hasBackCentre = format.tag == WaveFormat::EXTENSIBLE && format.channelMask == kBackCentreMask;
    mWaveFormat.channelorder = hasBackCentre ? kOrderBackCentre : ZIRK_CHANNELORDER_WAV;
    mDataOffset = mWave.mDataOffset;
    waveformat = &mWaveFormat;
    // The channels must be set by now, because the length in frames is computed from
    // `mWaveFormat`.
    ZIRK_TRY(chooseFormat(mode & ZIRK_CREATECOMPRESSEDSAMPLE));
    mWave.applyLoop(&mWaveFormat);
    // Parsing has moved the position in the file. This seek uses `waveformat` and the block sizes,
    // so it must come last.
    return setPositionInternal(0, 0, ZIRK_TIMEUNIT_PCM);
}

ZIRK_RESULT CodecWav::chooseFormat(bool staysCompressed)
{
    const WaveFormat &format = mWave.mFormat;
    if (format.tag != WaveFormat::IMA_ADPCM && format.tag != WaveFormat::IMA_ADPCM_OLD)
    {
        mWaveFormat.format = sampleFormat(format);
        if (mWaveFormat.format == ZIRK_SOUND_FORMAT_NONE)
        {
            // These formats get the same error but no warning, because another codec can still
            // open the file.
            const bool isForOtherCodec = format.tag == WaveFormat::MPEG || format.tag == WaveFormat::MPEG_LAYER3 ||
                                         format.tag == WaveFormat::OGG_VORBIS;
            if (!isForOtherCodec)
                ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "CodecWav", __func__,
                         "A WAV file with format tag %d and %d bits can't be played.\n", format.tag, format.bits);
            return ZIRK_ERR_FORMAT;
        }
        mWaveFormat.lengthpcm = framesInBytes(mWaveFormat, mWave.mDataBytes);
        return ZIRK_OK;
    }

    // The 2 extra bytes hold `samplesPerBlock`, which is checked below.
    ZIRK_ASSERT_TEXT(format.extraSize == 2,
                     "formatadpcm->wfx.cbSize == (sizeof(WAVE_FORMAT_IMAADPCM) - sizeof(WAVE_FORMATEX))",
                     ZIRK_ERR_FORMAT);
    ZIRK_ASSERT_TEXT(format.channels == 1 || format.channels == 2, "formatadpcm->wfx.nChannels <= 2", ZIRK_ERR_FORMAT);
    ZIRK_ASSERT_TEXT(format.blockAlign > 0, "formatadpcm->wfx.nBlockAlign > 0", ZIRK_ERR_FORMAT);
    // A larger count would decode past the end of the block. For example, a mono block of 256
    // bytes has 4 header bytes and 252 bytes of codes, so it holds at most 1 + 252 * 2 = 505
    // samples.
    ZIRK_ASSERT_TEXT(format.samplesPerBlock > 0 &&
                         format.samplesPerBlock <= imaSamplesPerBlock(format.blockAlign, format.channels),
                     "formatadpcm->wSamplesPerBlock <= maxSamplesPerBlock", ZIRK_ERR_FORMAT);
    mBlockBytes = format.blockAlign;
    mSamplesPerBlock = format.samplesPerBlock;
    mWaveFormat.format = ZIRK_SOUND_FORMAT_PCM16;
    // The division drops an incomplete block at the end. The product can exceed 32 bits.
    const uint64_t storedFrames = uint64_t(mWave.mDataBytes / mBlockBytes) * mSamplesPerBlock,
                   statedFrames = mWave.mFactSamples;
    // The last block can have padding after the end of the sound. The "fact" chunk states the length without this
    // padding. A length that doesn't end in the last block is wrong, and is not used.
    const bool endsInLastBlock = statedFrames < storedFrames && storedFrames - statedFrames < mSamplesPerBlock;
    mWaveFormat.lengthpcm = uint32_t(std::min<uint64_t>(endsInLastBlock ? statedFrames : storedFrames, UINT32_MAX - 1));
    if (staysCompressed)
    {
        // No `mBlock` is allocated here, as this instance doesn't decode. The block sizes stay
        // set, so that bindInternal() of the decoding instance can copy them.
        mDescription.mKind = CODEC_KIND_ADPCM;
        return ZIRK_OK;
    }
    // readBlock() moves on by a whole block even for a shorter request, so reads should have this
    // length.
    mWaveFormat.pcmblocksize = mSamplesPerBlock;
    mBlock = makeArray<uint8_t>(mBlockBytes);
    ZIRK_REQUIRE(mBlock, ZIRK_ERR_NO_MEMORY);
    return ZIRK_OK;
}

ZIRK_RESULT CodecWav::readInternal(void *buffer, unsigned int frames, unsigned int *framesRead)
{
    *framesRead = 0;
    const ZIRK_RESULT result = isCompressed() ? readBlock(static_cast<int16_t *>(buffer), frames, framesRead)
                                              : readPCM(*this, !has(POOLED), buffer, frames, framesRead);
    // Float samples in a file can be NaN or infinite, unlike integers.
    if (waveformat->format == ZIRK_SOUND_FORMAT_PCMFLOAT)
        sanitiseSamples(static_cast<float *>(buffer), size_t(*framesRead) * uint32_t(waveformat->channels));
    // Counts only delivered frames. If readBlock() fails, `*framesRead` is still 0 and the
    // position stays.
    mPosition += *framesRead;
    return result;
}

ZIRK_RESULT CodecWav::readBlock(int16_t *buffer, uint32_t frames, uint32_t *framesRead)
{
    uint32_t filePosition = 0;
    ZIRK_TRY(mFile->tell(&filePosition));
    // A seek can go past the end: with 505 frames in a block and a length of 1000, frame 1010 is
    // possible. The minimum then gives 0 frames left, where a plain subtraction would wrap.
    const uint32_t framesLeft = waveformat->lengthpcm - std::min(mPosition, waveformat->lengthpcm);
    // The whole block must lie in the sample data. Otherwise the bytes of a following chunk could
    // be decoded as sound.
    ZIRK_REQUIRE(framesLeft && uint64_t(filePosition) + mBlockBytes <= uint64_t(mDataOffset) + waveformat->lengthbytes,
                 ZIRK_ERR_FILE_EOF);
    const void *block = nullptr;
    // On success, a null `block` means that the data must be read into `mBlock`. No seek follows,
    // so this call must itself move the file past the block.
    const ZIRK_RESULT pointerResult = mFile->getMemoryPointer(&block, mBlockBytes);
    ZIRK_REQUIRE(pointerResult == ZIRK_OK, pointerResult);
    if (!block)
    {
        ZIRK_REQUIRE(mBlock, ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_REQUIRE_OK(mFile->read(mBlock.get(), 1, mBlockBytes, nullptr));
        block = mBlock.get();
    }
    // The last limit leaves out the padding: with 1000 frames in blocks of 505, the second block
    // gives 495.
    frames = std::min({frames, mSamplesPerBlock, framesLeft});
    ZIRK_TRY(decodeImaAdpcm(static_cast<const uint8_t *>(block), mBlockBytes, waveformat->channels, frames, buffer));
    *framesRead = frames;
    return ZIRK_OK;
}

// Seeks to `position`. An ADPCM block can only be decoded from its start. So if `position` is a frame, seeks to the
// start of its block, and Codec::setPosition skips the frames before `position`. A position in raw bytes should be the
// start of a block.
ZIRK_RESULT CodecWav::setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT unit)
{
    const bool isInBytes = unit == ZIRK_TIMEUNIT_RAWBYTES;
    if (!isCompressed())
    {
        mPosition = isInBytes ? framesInBytes(*waveformat, position) : position;
        return seekPCM(*this, position, unit);
    }
    // With blocks of 256 bytes and 505 frames, frame 1200 is in block 2, so `mPosition` becomes
    // 1010 and the byte offset 512. Neither divisor is 0, because both sizes are set together.
    const uint32_t blockIndex = position / (isInBytes ? mBlockBytes : mSamplesPerBlock);
    mPosition = blockIndex * mSamplesPerBlock;
    const uint64_t byteOffset = isInBytes ? position : uint64_t(blockIndex) * mBlockBytes;
    // Limits a huge offset, which would otherwise wrap to a position near the start.
    return seekPCM(*this, uint32_t(std::min<uint64_t>(byteOffset, UINT32_MAX)), ZIRK_TIMEUNIT_RAWBYTES);
}

ZIRK_RESULT CodecWav::getPositionInternal(unsigned int *position, ZIRK_TIMEUNIT)
{
    *position = mPosition;
    return ZIRK_OK;
}

ZIRK_RESULT CodecWav::soundCreateInternal(int subsound, ZIRK_SOUND *sound)
{
    return mWave.moveCuePoints(sound, subsound);
}

ZIRK_RESULT CodecWav::canPointInternal()
{
    // Checks the format in the file, because `mWaveFormat` says PCM16 for ADPCM blocks too.
    const ZIRK_SOUND_FORMAT format = sampleFormat(mWave.mFormat);
    if (format == ZIRK_SOUND_FORMAT_NONE)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "CodecWav", __func__, "Cannot ZIRK_OPENMEMORY_POINT non-PCM data.\n");
        return ZIRK_ERR_POINT_NEEDS_PCM;
    }
    if (format == ZIRK_SOUND_FORMAT_PCM8)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "CodecWav", __func__,
                 "Cannot ZIRK_OPENMEMORY_POINT PCM8 data because it requires converting from unsigned to signed.\n");
        return ZIRK_ERR_POINT_NEEDS_PCM;
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecWav::getContextInfo(ZIRK_CODEC_STATE *state, int, CodecContextInfo *info)
{
    const CodecWav *const codec = static_cast<CodecWav *>(state);
    info->size = 0;
    if (!codec) // the engine has no sound yet: returns the block length of sample banks
        info->blockLength = kBankSamplesPerBlock;
    else if (codec->isCompressed())
        info->blockLength = codec->mSamplesPerBlock;
    else
        info->blockLength = codec->mDescription.mKind == CODEC_KIND_ADPCM ? kBankSamplesPerBlock : 0;
    return ZIRK_OK;
}

ZIRK_RESULT CodecWav::bindInternal(int channels, int, int, void *, Codec *source)
{
    if (source == this)
        return ZIRK_OK; // the codec decodes the file that it has opened itself
    // Sizes from an earlier source would make isCompressed() true for plain samples.
    mBlockBytes = mSamplesPerBlock = mPosition = 0;
    if (source->mType == ZIRK_SOUND_TYPE_QPK && source->mDescription.mKind == CODEC_KIND_ADPCM)
    {
        // A stereo block has 72 bytes and gives 64 frames.
        mBlockBytes = kBankBytesPerBlock * uint32_t(channels);
        mSamplesPerBlock = kBankSamplesPerBlock;
    }
    else if (source->mType == ZIRK_SOUND_TYPE_WAV)
    {
        const CodecWav *const wav = static_cast<CodecWav *>(source);
        mBlockBytes = wav->mBlockBytes;
        mSamplesPerBlock = wav->mSamplesPerBlock;
    }
    else
        ZIRK_REQUIRE(source->mType == ZIRK_SOUND_TYPE_QPK, ZIRK_ERR_FORMAT);
    // A pooled instance gets no buffer. It can only decode blocks that getMemoryPointer() finds in
    // memory; for others, readBlock() returns ZIRK_ERR_INTERNAL_FAULT.
    if (mBlockBytes && !has(POOLED))
    {
        mBlock = makeArray<uint8_t>(mBlockBytes);
        ZIRK_REQUIRE(mBlock, ZIRK_ERR_NO_MEMORY);
    }
    return ZIRK_OK;
}
