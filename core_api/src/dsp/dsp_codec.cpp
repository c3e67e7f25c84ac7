// Two codecs are involved. The sound's own codec has read its file, and knows the format. The unit's mCodec is a
// decoder with its own state: it is attached (bound) to the sound's codec, and decodes the compressed bytes in memory.
//
// A round is one pass through the loop.
#include "dsp/dsp_codec.h"

#include "dsp/builtin_unit.h"
#include "dsp/mix_kernels.h"

#include <algorithm>
#include <cstring>

ZIRK_RESULT DSPCodec::createCodec(const ZIRK_CODEC_DESCRIPTION_EX &description, int maxChannels)
{
    void *const memory = MemPool::global().calloc(Codec::objectSize(description));
    ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
    mCodec = Codec::construct(memory, description, mSystem);
    mCodec->waveformat = &mCodec->mWaveFormat;
    mCodec->mFile = &mFile;
    mReadCallback = read;
    return allocateForDecoding(nullptr, maxChannels);
}

void DSPCodec::prepareRelease()
{
    if (!mCodec)
        return;
    mCodec->unbind();        // detaches mCodec from the codec of the previous sound
    mCodec->mFile = nullptr; // otherwise the codec would free mFile, which is a member of this unit
    mCodec->release();
    mCodec = nullptr;
}

// Allocates memory for the decoder and for decoded frames, as much as the sound of `codec` needs. If `codec` is null,
// allocates enough for any sound with `channels` channels.
ZIRK_RESULT DSPCodec::allocateForDecoding(Codec *codec, int channels)
{
    CodecContextInfo info;
    ZIRK_TRY((codec ? codec : mCodec)->mDescription.getcontextinfo(codec, channels, &info));
    // Some codecs only read a container, and can't tell how much memory decoding needs. For their sounds, the caller
    // passes the unit's own codec, mCodec. In this case info.blockLength is still the block length of the previous
    // sound. The block length of the new sound is in the wave format.
    if (codec == mCodec)
        info.blockLength = mCodec->mWaveFormat.pcmblocksize;
    if (info.size > mContextSize)
    {
        mCodec->mContext = makeAlignedArray<uint8_t>(info.size);
        mContextSize = mCodec->mContext ? info.size : 0;
        ZIRK_REQUIRE(mCodec->mContext, ZIRK_ERR_NO_MEMORY);
    }
    const ZIRK_SOUND_FORMAT format = codec ? mCodec->mWaveFormat.format : info.format;
    const bool decodesInBlocks = info.blockLength >= 2;
    mCodec->mWaveFormat.pcmblocksize = decodesInBlocks ? info.blockLength : 0;
    if (decodesInBlocks) // memory for the rest of a decoded block, if a read ends inside the block at a loop point
        ZIRK_TRY(mCodec->allocateStaging(info.blockLength, channels, format));
    return allocateBuffer(decodesInBlocks ? info.blockLength : mSystem->mDSPBlockSize, channels, format);
}

// Attaches the unit's codec to the codec of `sound`.
ZIRK_RESULT DSPCodec::setSound(SoundData *sound)
{
    ZIRK_TRY(DSPSource::setSound(sound));
    ZIRK_TRY(mCodec->unbind()); // detaches mCodec from the codec of the previous sound
    Codec &soundCodec = *sound->mCodec;
    const ZIRK_CODEC_WAVEFORMAT &format = mCodec->mWaveFormat;
    ZIRK_TRY(soundCodec.getWaveFormat(sound->mSubSoundIndex, &mCodec->mWaveFormat));
    mCodec->mFlags = (soundCodec.mFlags & ~Codec::BOUND) | Codec::POOLED;
    mChannelOrder = uint32_t(sound->mChannelOrder);

    ZIRK_TRY(mFile.close());
    mFile.init(mSystem, sound->mDataBytes, 0);
    ZIRK_TRY(mFile.open(static_cast<const char *>(sound->mData), sound->mDataBytes, 0, nullptr));

    ZIRK_TRY(allocateForDecoding(soundCodec.mDescription.getcontextinfo ? &soundCodec : mCodec, format.channels));
    ZIRK_TRY(mCodec->bind(&soundCodec, format.channels, format.frequency, sound->mSubSoundIndex));
    mDecodePosition = 0;
    return ZIRK_OK;
}

// --- Position and loop.

ZIRK_RESULT DSPCodec::setPositionInternal(uint64_t position)
{
    ZIRK_TRY(DSPResampler::setPositionInternal(position));
    // The new position may lie after the end of the loop. With an empty mLoop, the next applyLoopChanges() treats the
    // loop as changed, and therefore checks the position.
    mLoop = {};
    return decodeFrom(frameOf(position));
}

// Makes the decoder continue at the frame `position`.
ZIRK_RESULT DSPCodec::decodeFrom(uint32_t position)
{
    mDecodePosition = position;
    mFile.setMemory(mSound->mData);
    ZIRK_TRY(mCodec->reset());
    return mCodec->setPosition(0, position, ZIRK_TIMEUNIT_PCM);
}

// Returns the length of the sound in frames, or UINT32_MAX if its format can only estimate the length.
uint32_t DSPCodec::exactLength() const
{
    return mCodec->has(Codec::LENGTH_EXACT) ? uint32_t(mLength) : UINT32_MAX;
}

// Returns the loop that the host has set. If the loop is longer than the sound, cuts it off at the end of the sound.
DSPCodec::Loop DSPCodec::currentLoop() const
{
    const LoopPoints points = mLoopPoints;
    const uint64_t end = std::min<uint64_t>(uint64_t(points.start) + points.length, exactLength());
    return mMode & ZIRK_LOOP_NORMAL && points.start < end ? Loop{points.start, uint32_t(end)} : Loop{};
}

// Applies changes of the loop, before each block.
ZIRK_RESULT DSPCodec::applyLoopChanges()
{
    const int loopCountBefore = mLoopCount;
    applyLoopCount();
    const Loop loop = currentLoop();
    if (loop == mLoop && mLoopCount == loopCountBefore)
        return ZIRK_OK;
    mLoop = loop;
    const bool isLooping = loop.end && mLoopCount != 0;
    // Frames after the loop were decoded, but now the loop must be played again instead.
    const bool hasDecodedPastLoop = isLooping && (mDecodePosition > loop.end || hasSourceEnded());
    if (!mUnplayedLoops.count && !hasDecodedPastLoop)
        return ZIRK_OK;

    uint64_t position = mPosition;
    const uint64_t start = positionOf(loop.start), end = positionOf(loop.end);
    if (isLooping && position >= end) // after the end of the new loop: moves the position into the loop
    {
        position = start + (position - start) % (end - start);
        mLoopCount = mLoopCount - (mLoopCount > 0);
    }
    dropUnplayedFrames();
    mPosition = position;
    return decodeFrom(frameOf(position));
}

// --- Decoding.

ZIRK_RESULT DSPCodec::process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                              ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation)
{
    DSPCodec &unit = *static_cast<DSPCodec *>(DSPI::from(state));
    if (operation == ZIRK_DSP_PROCESS_PERFORM && !unit.mJob.is(DSP_DISCONNECT_QUEUED))
        ZIRK_TRY(unit.applyLoopChanges());
    const ZIRK_RESULT result = DSPResampler::process(state, length, in, out, inputsIdle, operation);
    if (result != ZIRK_OK || operation != ZIRK_DSP_PROCESS_PERFORM)
        return result;
    return remapChannelOrder(out->buffers[0], int(length), out->buffernumchannels[0],
                             unit.mSystem->channelOrder(unit.mChannelOrder));
}

// The read callback: the resampler calls it for the next frames of the sound.
ZIRK_RESULT DSPCodec::read(ZIRK_DSP_STATE *state, void *buffer, uint32_t *frames, int *channels)
{
    DSPCodec &unit = *static_cast<DSPCodec *>(DSPI::from(state));
    *channels = unit.mChannels;
    // The host may be releasing the sound, so its data must not be read any more.
    if (unit.mJob.is(DSP_DISCONNECT_QUEUED))
    {
        std::memset(buffer, 0, size_t(*frames) * unit.frameBytes());
        return ZIRK_OK;
    }
    return unit.decode(buffer, frames);
}

// Fills the buffer with copies of the loop, until there is no room for another copy or the loop count is reached. The
// buffer already contains `framesDone` frames. The last `roundFrames` of these frames are one whole round of the loop,
// which this function copies. The function is needed for short loops: seeking and decoding for each round would take
// the mixer longer than the round lasts. Returns the new number of frames in the buffer.
uint32_t DSPCodec::copyLoopRounds(uint8_t *buffer, uint32_t framesDone, uint32_t frames, uint32_t roundFrames)
{
    const size_t roundBytes = size_t(roundFrames) * frameBytes();
    while (frames - framesDone >= roundFrames && (mLoopCount < 0 || uint32_t(mLoopCount) > mUnplayedLoops.count))
    {
        uint8_t *const nextRound = buffer + size_t(framesDone) * frameBytes();
        std::memcpy(nextRound, nextRound - roundBytes, roundBytes);
        framesDone += roundFrames;
        ++mUnplayedLoops.count;
    }
    return framesDone;
}

// Decodes `*frames` frames, and jumps back to the loop start whenever the end of the loop is reached. `*frames` gets
// the number of decoded frames, which is only lower at the end of the sound.
ZIRK_RESULT DSPCodec::decode(void *buffer, uint32_t *frames)
{
    // The sound's data may be at another address than in the last block: see SoundI::copyDataFromHost.
    mFile.setMemory(mSound->mData);
    uint32_t framesDone = 0;
    uint32_t roundStart = 0; // frame in the buffer at which the current round of the loop starts
    int emptyReadsInARow = 0;
    while (framesDone < *frames && emptyReadsInARow < 2)
    {
        const bool isLooping = mLoop.end && (mLoopCount < 0 || uint32_t(mLoopCount) > mUnplayedLoops.count);
        const uint32_t end = isLooping ? mLoop.end : exactLength();
        uint32_t framesRead = 0;
        ZIRK_RESULT result = ZIRK_ERR_FILE_EOF;
        if (mDecodePosition < end)
        {
            const uint32_t framesWanted = std::min(*frames - framesDone, end - mDecodePosition);
            result = mCodec->read(static_cast<uint8_t *>(buffer) + size_t(framesDone) * frameBytes(), framesWanted,
                                  &framesRead);
            if (result != ZIRK_ERR_FILE_EOF)
                ZIRK_TRY(result);
            framesDone += framesRead;
            mDecodePosition += framesRead;
        }
        emptyReadsInARow = framesRead ? 0 : emptyReadsInARow + 1;
        if (result == ZIRK_OK && mDecodePosition < end)
            continue;
        if (!isLooping)
            break;

        const uint32_t roundFrames = mDecodePosition - mLoop.start;
        mUnplayedLoops = {.from = mDecodePosition, .to = mLoop.start, .count = mUnplayedLoops.count + 1};
        if (roundFrames && framesDone - roundStart >= roundFrames)
            framesDone = copyLoopRounds(static_cast<uint8_t *>(buffer), framesDone, *frames, roundFrames);
        roundStart = framesDone;
        mDecodePosition = mLoop.start;
        ZIRK_TRY(mCodec->setPosition(0, mLoop.start, ZIRK_TIMEUNIT_PCM));
    }
    const bool ended = framesDone < *frames;
    *frames = framesDone;
    return ended ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
}

const DSPRegistration *DSPCodec::getDescription()
{
    static constexpr ZIRK_DSP_DESCRIPTION description = {
        .sdkversion = ZIRK_DSP_SDK_VERSION,
        .name = "ZIRK DSP Codec",
        .version = 0x00020000,
        .numoutputbuffers = 1,
        .create = [](ZIRK_DSP_STATE *state) { return static_cast<DSPCodec *>(DSPI::from(state))->createInternal(); },
        .process = process,
    };
    static constexpr DSPResamplerSetup setup = {}; // allocates no buffer: createCodec() does that
    static constexpr DSPRegistration registration = {
        .mDescription = &description,
        .mInstanceSize = sizeof(DSPCodec),
        .mType = DSP_TYPE_CODEC,
        .mSetup = &setup,
        .mConstruct = constructUnit<DSPCodec>,
    };
    return &registration;
}
