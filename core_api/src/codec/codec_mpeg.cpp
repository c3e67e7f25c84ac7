#include "codec/codec_mpeg.h"
#include "codec/bytes.h"
#include "codec/mpeg_decoder.h"
#include "codec/pcm.h"
#include "file/file.h"

#include <algorithm>
#include <cstring>

constexpr uint32_t kLongestFrameSamples = 1152; // samples of the longest frame, in each channel
// A file with more data before its first frame can only be opened with ZIRK_MPEG_SEARCH.
constexpr uint32_t kMaxBytesBeforeFirstFrame = 4096;
// A seek decodes this number of frames before its target, because the sound of successive frames overlaps.
constexpr uint32_t kDecodedFramesBeforeTarget = 2;
// When the sizes of the frames are unknown, a seek starts to read even earlier, to fill the bit reservoir. The number
// of additional frames is between these limits.
constexpr uint32_t kMinReservoirFrames = 7;
constexpr uint32_t kMaxReservoirFrames = 128;
constexpr uint32_t kFramesPerSeekEntry = 16;
// Streams with at most this many bytes are opened like samples: all their frames are counted.
constexpr uint32_t kShortFileBytes = 32768;
constexpr uint32_t kMaxSearchBytes = 10000; // bytes that the mixer thread may search for the next frame

#define CODEC_LOG(level, ...) ZIRK_LOG(level, "CodecMPEG", __func__, __VA_ARGS__)

// The decoder of one pair of channels.
struct CodecMPEG::ChannelPair
{
    MPEGDecoder decoder;
    uint32_t lastStoredBytes = 0; // bytes that the last frame of the pair takes up in the data
};

const ZIRK_CODEC_DESCRIPTION_EX *CodecMPEG::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = []
    {
        ZIRK_CODEC_DESCRIPTION_EX d = describeCodec<CodecMPEG>("ZIRK MPEG Codec", ZIRK_SOUND_TYPE_MPEG,
                                                               ZIRK_TIMEUNIT_PCM | ZIRK_TIMEUNIT_RAWBYTES);
        d.mKind = CODEC_KIND_MPEG;
        return d;
    }();
    return &description;
}

// --- Open

ZIRK_RESULT CodecMPEG::openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *)
{
    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "attempting to open as MPEG..\n");
    mType = ZIRK_SOUND_TYPE_MPEG;
    numsubsounds = 0;
    waveformat = &mWaveFormat;
    ZIRK_TRY(mFile->getSize(&mWaveFormat.lengthbytes));
    ZIRK_REQUIRE_OK(findDataInWave());
    ZIRK_REQUIRE_OK(findFirstFrame(mode & ZIRK_MPEG_SEARCH ? UINT32_MAX : kMaxBytesBeforeFirstFrame));
    mWaveFormat.format = ZIRK_SOUND_FORMAT_PCM16;
    mWaveFormat.channels = mFirstHeader.channels;
    mWaveFormat.frequency = mFirstHeader.frequency;
    mWaveFormat.pcmblocksize = kLongestFrameSamples;
    uint32_t statedFrames = 0;
    ZIRK_TRY(readXingRecord(&statedFrames));
    ZIRK_TRY(findLength(shouldCountFrames(mode, statedFrames), statedFrames));
    mWave.applyLoop(&mWaveFormat);
    return mFile->seek(mDataOffset, SEEK_FROM_START);
}

// Finds the MPEG data in a RIFF/WAVE file. Returns ZIRK_OK also for a file without a readable WAVE header, because MPEG
// frames may still be found there.
ZIRK_RESULT CodecMPEG::findDataInWave()
{
    const ZIRK_RESULT result = mWave.read(mFile);
    if (result != ZIRK_OK || !mWave.mHasFormat || !mWave.mHasData)
        return ZIRK_OK;
    const uint16_t tag = mWave.mFormat.tag;
    ZIRK_REQUIRE(tag == WaveFormat::MPEG || tag == WaveFormat::MPEG_LAYER3, ZIRK_ERR_FORMAT);
    mDataOffset = mWave.mDataOffset;
    mWaveFormat.lengthbytes = mWave.mDataBytes;
    return ZIRK_OK;
}

// Finds the first frame, which must begin within `maxBytes` bytes. After a valid header, there must be the end of the
// file, or another frame with the same sample rate and number of channels.
ZIRK_RESULT CodecMPEG::findFirstFrame(uint32_t maxBytes)
{
    for (uint32_t position = 0;; ++position)
    {
        ZIRK_RESULT result = mFile->seek(int64_t(mDataOffset) + position, SEEK_FROM_START);
        if (result == ZIRK_OK)
            result = skipToFrame(&position, maxBytes - position);
        if (result == ZIRK_ERR_FILE_EOF || result == ZIRK_ERR_SEEK_FAILED || position >= maxBytes)
            break;
        ZIRK_REQUIRE(result == ZIRK_OK, result);
        result = readHeaderAt(position, &mFirstHeader);
        if (result == ZIRK_OK)
        {
            MPEGHeader nextHeader;
            result = readHeaderAt(position + mFirstHeader.frameBytes(), &nextHeader);
            const bool hasSameFormat =
                nextHeader.frequency == mFirstHeader.frequency && nextHeader.channels == mFirstHeader.channels;
            if (result == ZIRK_ERR_FILE_EOF || (result == ZIRK_OK && hasSameFormat))
            {
                mDataOffset += position;
                if (mWaveFormat.lengthbytes != kUnknownLength)
                    mWaveFormat.lengthbytes -= position;
                return ZIRK_OK;
            }
        }
        const bool isNoFrame = result == ZIRK_OK || result == ZIRK_ERR_FORMAT || result == ZIRK_ERR_SEEK_FAILED;
        ZIRK_REQUIRE(isNoFrame, result);
    }
    CODEC_LOG(mFile->failureLogLevel(), "failed to open as mpeg\n");
    return ZIRK_ERR_FORMAT;
}

// Reads the "Xing" record. Some encoders write this record into the first frame, instead of sound. Each of the last
// three fields is only present if its flag is set. With sizes in bytes:
//
//     "Xing", flags (4), number of frames (4), number of bytes (4), table of contents (100)
ZIRK_RESULT CodecMPEG::readXingRecord(uint32_t *statedFrames)
{
    const uint32_t recordOffset = mFirstHeader.isLowSampleRate() ? (mFirstHeader.channels == 1 ? 13 : 21)
                                                                 : (mFirstHeader.channels == 1 ? 21 : 36);
    uint8_t bytes[36 + 8 + 4 + 4 + sizeof(mTableOfContents)];
    const uint32_t size = std::min<uint32_t>(mFirstHeader.frameBytes(), sizeof(bytes));
    ZIRK_TRY(mFile->seek(mDataOffset, SEEK_FROM_START));
    if (readExactly(bytes, size) != ZIRK_OK)
        return ZIRK_OK;
    if (size < recordOffset + 8 || !hasId(bytes + recordOffset, "Xing"))
        return ZIRK_OK;
    const uint8_t flags = bytes[recordOffset + 7];
    uint32_t offset = recordOffset + 8;
    if (flags & 1 && offset + 4 <= size)
        *statedFrames = uint32_t(bigEndian<4>(bytes + offset));
    offset += (flags & 1 ? 4 : 0) + (flags & 2 ? 4 : 0);
    mHasTableOfContents = flags & 4 && offset + sizeof(mTableOfContents) <= size;
    if (mHasTableOfContents)
        std::memcpy(mTableOfContents, bytes + offset, sizeof(mTableOfContents));

    const uint32_t recordFrameBytes = mFirstHeader.frameBytes();
    mDataOffset += recordFrameBytes;
    if (mWaveFormat.lengthbytes != kUnknownLength)
        mWaveFormat.lengthbytes -= std::min(recordFrameBytes, mWaveFormat.lengthbytes);
    MPEGHeader firstAudioHeader;
    if (readHeaderAt(0, &firstAudioHeader) == ZIRK_OK && firstAudioHeader.channels == mFirstHeader.channels)
        mFirstHeader = firstAudioHeader;
    return ZIRK_OK;
}

// Decides whether all frames are counted when the file is opened. Samples are read completely anyway, and files in
// memory are counted quickly. Compressed samples need the whole seek table before they play. A stream that loops needs
// its exact end, but a network file is not downloaded completely only to find the end. All other streams simply end
// when their data end.
bool CodecMPEG::shouldCountFrames(ZIRK_MODE mode, uint32_t statedFrames)
{
    const void *memory = nullptr;
    if (!mFile->has(File::SEEKABLE))
        return false;
    if (mode & (ZIRK_ACCURATE_LENGTH | ZIRK_CREATECOMPRESSEDSAMPLE) ||
        (mFile->getMemoryPointer(&memory, 0) == ZIRK_OK && memory))
        return true;
    const bool needsLoopEnd = mode & ZIRK_LOOP_NORMAL && !mFile->isFromNetwork();
    return !statedFrames && (!(mode & ZIRK_CREATESTREAM) || needsLoopEnd || mWaveFormat.lengthbytes <= kShortFileBytes);
}

// Finds the length in samples: counts the frames, or uses `statedFrames`, or else estimates their number from the size
// of the first frame.
ZIRK_RESULT CodecMPEG::findLength(bool shouldCount, uint32_t statedFrames)
{
    const uint32_t dataBytes = mWaveFormat.lengthbytes;
    mWaveFormat.lengthpcm = kUnknownLength;
    if (dataBytes == kUnknownLength)
        return ZIRK_OK;
    uint64_t frames = 0;
    if (shouldCount)
    {
        uint32_t countedFrames = 0;
        ZIRK_TRY(extendSeekTable(UINT32_MAX, &countedFrames)); // up to the end of the data
        ZIRK_REQUIRE(countedFrames, ZIRK_ERR_FORMAT);
        frames = countedFrames;
        mIsSeekTableComplete = true;
    }
    else if (statedFrames) // a damaged file may state more frames than its data can contain
        frames = std::min(statedFrames, dataBytes / (MPEGHeader::kBytes + MPEGHeader::kMinBodyBytes) + 1);
    else
    {
        const uint32_t frameBytes = (mFirstHeader.frameBytes() + 1) & ~1u;
        frames = (uint64_t(dataBytes) + frameBytes - 1) / frameBytes + 1;
        mFlags &= ~LENGTH_EXACT;
    }
    mWaveFormat.lengthpcm = uint32_t(std::min<uint64_t>(frames * mFirstHeader.samples(), kUnknownLength - 1));
    return ZIRK_OK;
}

// Adds the cue points of a RIFF/WAVE file to the sound, as sync points.
ZIRK_RESULT CodecMPEG::soundCreateInternal(int subsound, ZIRK_SOUND *sound)
{
    return mWave.moveCuePoints(sound, subsound);
}

// --- Decoders

ZIRK_RESULT CodecMPEG::getContextInfo(ZIRK_CODEC_STATE *, int channels, CodecContextInfo *info)
{
    MPEGTables::get(); // builds the tables now, because that takes too long for the mixer thread
    info->size = uint32_t(channels + 1) / 2 * sizeof(ChannelPair);
    info->blockLength = kLongestFrameSamples;
    return ZIRK_OK;
}

ZIRK_RESULT CodecMPEG::bindInternal(int channels, int, int, void *memory, Codec *source)
{
    mPairs = static_cast<ChannelPair *>(memory);
    mPairCapacity = mPairs ? uint32_t(channels + 1) / 2 : 0;
    ZIRK_TRY(resetInternal());
    const bool isMPEGFile = source->mType == ZIRK_SOUND_TYPE_MPEG;
    if (isMPEGFile)
    {
        const CodecMPEG *const sourceCodec = static_cast<CodecMPEG *>(source);
        mSeekTable = sourceCodec->mIsSeekTableComplete ? &sourceCodec->mOwnSeekTable : nullptr;
        mFirstHeader = sourceCodec->mFirstHeader;
        mHasTableOfContents = sourceCodec->mHasTableOfContents;
        std::copy_n(sourceCodec->mTableOfContents, sizeof(mTableOfContents), mTableOfContents);
    }
    if (mSeekTable || (isMPEGFile && !has(POOLED)))
        return ZIRK_OK;

    // This decoder builds its own seek table. In a stream from a sample bank, each seek extends the table as far as
    // necessary. Compressed samples seek in the mixer thread, so they need the whole table now.
    ZIRK_TRY(mOwnSeekTable.removeAll());
    mSeekTable = &mOwnSeekTable;
    if (!has(POOLED))
        return ZIRK_OK;
    uint32_t numFrames = 0;
    ZIRK_TRY(extendSeekTable(UINT32_MAX, &numFrames));
    ZIRK_TRY(mFile->seek(mDataOffset, SEEK_FROM_START));
    return resetInternal();
}

ZIRK_RESULT CodecMPEG::unbindInternal()
{
    mPairs = nullptr;
    mPairCapacity = 0;
    mSeekTable = nullptr;
    return ZIRK_OK;
}

// Clears all decoders. After this, the next frame may have any layer.
ZIRK_RESULT CodecMPEG::resetInternal()
{
    for (uint32_t i = 0; i < mPairCapacity; ++i)
        new (&mPairs[i]) ChannelPair();
    mLayer = 0;
    return ZIRK_OK;
}

// --- Read

// Reads `size` bytes. Fails with ZIRK_ERR_FILE_EOF at the end of the sound's data, which in a sample bank is not the
// end of the file.
ZIRK_RESULT CodecMPEG::readExactly(void *buffer, uint32_t size)
{
    uint32_t position = 0, bytesRead = 0;
    ZIRK_TRY(mFile->tell(&position));
    const uint32_t length = waveformat->lengthbytes;
    ZIRK_REQUIRE(length == kUnknownLength || uint64_t(position) + size <= uint64_t(mDataOffset) + length,
                 ZIRK_ERR_FILE_EOF);
    const ZIRK_RESULT result = mFile->read(buffer, 1, size, &bytesRead);
    return result == ZIRK_OK && bytesRead < size ? ZIRK_ERR_FILE_EOF : result;
}

ZIRK_RESULT CodecMPEG::readHeaderAt(uint32_t position, MPEGHeader *header)
{
    uint8_t bytes[MPEGHeader::kBytes];
    const uint64_t filePosition = uint64_t(mDataOffset) + position;
    ZIRK_REQUIRE(filePosition <= kLastPosition, ZIRK_ERR_FILE_EOF);
    ZIRK_REQUIRE_OK(mFile->seek(int64_t(filePosition), SEEK_FROM_START));
    ZIRK_REQUIRE_OK(readExactly(bytes, sizeof(bytes)));
    return header->read(bytes, has(BANK_DATA)) ? ZIRK_OK : ZIRK_ERR_FORMAT;
}

// Searches for the next frame header or tag, from the file's position on. Adds the number of skipped bytes to
// `skipped`. Returns ZIRK_ERR_FILE_EOF when no header or tag begins within `maxBytes` bytes.
ZIRK_RESULT CodecMPEG::skipToFrame(uint32_t *skipped, uint32_t maxBytes)
{
    for (uint32_t searchedBytes = 0;;)
    {
        uint8_t bytes[256];
        uint32_t position = 0, bytesRead = 0;
        ZIRK_TRY(mFile->tell(&position));
        const uint32_t length = waveformat->lengthbytes;
        const uint64_t end = length == kUnknownLength ? UINT64_MAX : uint64_t(mDataOffset) + length;
        ZIRK_REQUIRE(position < end, ZIRK_ERR_FILE_EOF);
        const ZIRK_RESULT result =
            mFile->read(bytes, 1, uint32_t(std::min<uint64_t>(sizeof(bytes), end - position)), &bytesRead);
        ZIRK_REQUIRE(bytesRead >= MPEGHeader::kBytes, result == ZIRK_OK ? ZIRK_ERR_FILE_EOF : result);
        const uint32_t lastIndex = bytesRead - MPEGHeader::kBytes;
        MPEGHeader header;
        uint32_t index = 0;
        while (index <= lastIndex && !header.read(bytes + index, has(BANK_DATA)) && !hasId(bytes + index, "TAG"))
            ++index;
        *skipped += index;
        searchedBytes += index;
        ZIRK_TRY(mFile->seek(int(index) - int(bytesRead), SEEK_FROM_HERE));
        if (index <= lastIndex)
            return ZIRK_OK;
        ZIRK_REQUIRE(searchedBytes < maxBytes, ZIRK_ERR_FILE_EOF);
    }
}

uint32_t CodecMPEG::getStoredBytes(const MPEGHeader &header, uint32_t previous) const
{
    const uint32_t bytes = header.frameBytes();
    if (!has(BANK_DATA))
        return bytes;
    if (waveformat->channels > 2)
        return (std::max(bytes, previous) + 15) & ~15u;
    return header.layer == 3 ? (bytes + 3) & ~3u : bytes;
}

// Returns whether another frame follows. This distinguishes a frame header from other data that look like one. The
// file's position must be directly after the header, and is there again after the call.
bool CodecMPEG::isFollowedByFrame(const MPEGHeader &header, uint32_t storedSize)
{
    uint32_t startPosition = 0, endPosition = 0;
    if (!mFile->has(File::SEEKABLE) || mFile->tell(&startPosition) != ZIRK_OK)
        return true;
    uint8_t bytes[MPEGHeader::kBytes];
    ZIRK_RESULT result = mFile->seek(int(storedSize - sizeof(bytes)), SEEK_FROM_HERE);
    if (result == ZIRK_OK)
        result = readExactly(bytes, sizeof(bytes));
    MPEGHeader nextHeader;
    const bool isNextFrame =
        result == ZIRK_OK && nextHeader.read(bytes, has(BANK_DATA)) && nextHeader.layer == header.layer;
    return mFile->tell(&endPosition) == ZIRK_OK &&
           mFile->seek(int(startPosition - endPosition), SEEK_FROM_HERE) == ZIRK_OK &&
           (isNextFrame || result == ZIRK_ERR_FILE_EOF);
}

// Finds the next frame and skips everything else. After skipped bytes, a header is accepted only if another frame
// follows. If the skipped bytes were not a tag, the data are damaged. In this case, the bit reservoir is cleared,
// because its bytes don't belong to the frame that was found.
ZIRK_RESULT CodecMPEG::findNextFrame(ChannelPair &pair, int channels, MPEGHeader *header)
{
    const uint32_t maxBytes = has(POOLED) ? kMaxSearchBytes : UINT32_MAX;
    bool hasGap = false; // bytes that don't belong to a tag were skipped
    for (uint32_t skipped = 0; skipped < maxBytes; ++skipped)
    {
        // A frame must begin at this position: here a valid header is enough.
        const bool isFrameExpected = !skipped && !has(MPEG_VERIFY_NEXT_FRAME);
        uint8_t bytes[MPEGHeader::kBytes];
        ZIRK_REQUIRE_OK(readExactly(bytes, sizeof(bytes)));
        const bool isValidHeader = header->read(bytes, has(BANK_DATA)) && header->channels == channels;
        if (isValidHeader &&
            (isFrameExpected ? !mLayer || header->layer == mLayer
                             : isFollowedByFrame(*header, getStoredBytes(*header, pair.lastStoredBytes))))
        {
            if (hasGap)
                pair.decoder.clearReservoir();
            mLayer = header->layer;
            mHasVariableBitRate |= header->kbps != mFirstHeader.kbps && !has(POOLED);
            mFlags &= ~MPEG_VERIFY_NEXT_FRAME;
            return ZIRK_OK;
        }
        const bool isTag = hasId(bytes, "TAG");
        hasGap = hasGap || !(isTag || hasId(bytes, "ID3"));
        ZIRK_TRY(mFile->seek(int(isTag ? kID3v1Bytes : 1) - int(sizeof(bytes)), SEEK_FROM_HERE));
        const ZIRK_RESULT searchResult = skipToFrame(&skipped, maxBytes - skipped);
        ZIRK_REQUIRE(searchResult == ZIRK_OK, searchResult);
    }
    return ZIRK_ERR_FILE_EOF;
}

// Decodes one frame for each pair of channels. The number of samples that the caller wants is ignored.
ZIRK_RESULT CodecMPEG::readInternal(void *buffer, unsigned int, unsigned int *samplesRead)
{
    return readFrameOfEachPair(buffer, true, samplesRead);
}

// Reads one frame for each pair of channels. Without `shouldDecode`, the data of the frames are only stored in the bit
// reservoir.
ZIRK_RESULT CodecMPEG::readFrameOfEachPair(void *buffer, bool shouldDecode, uint32_t *samplesRead)
{
    *samplesRead = 0;
    ZIRK_REQUIRE(numPairs() <= mPairCapacity, ZIRK_ERR_INTERNAL_FAULT);
    uint32_t samples = kLongestFrameSamples;
    for (uint32_t i = 0; i < numPairs(); ++i)
    {
        ChannelPair &pair = mPairs[i];
        MPEGHeader header;
        ZIRK_REQUIRE_OK(findNextFrame(pair, channelsOfPair(i), &header));
        ZIRK_REQUIRE_OK(readExactly(pair.decoder.frameBody(), header.bodyBytes));
        pair.lastStoredBytes = getStoredBytes(header, pair.lastStoredBytes);
        if (pair.lastStoredBytes > header.frameBytes())
            ZIRK_TRY(mFile->seek(int(pair.lastStoredBytes - header.frameBytes()), SEEK_FROM_HERE));

        if (!shouldDecode)
        {
            pair.decoder.skip(header);
            continue;
        }
        int16_t *const out = buffer ? static_cast<int16_t *>(buffer) + 2 * i : nullptr;
        samples = std::min(samples, pair.decoder.decode(header, out, waveformat->channels));
        if (header.frequency != waveformat->frequency && !has(BANK_DATA) && !has(POOLED))
        {
            const float frequency = float(header.frequency);
            ZIRK_TRY(metaData(ZIRK_TAGTYPE_ENGINE, "Sample Rate Change", &frequency, sizeof(frequency),
                              ZIRK_TAGDATATYPE_FLOAT, true));
            waveformat->frequency = header.frequency;
        }
    }
    *samplesRead = samples;
    return ZIRK_OK;
}

// --- Seek

// Seeks to a frame before the target, and reads the frames up to the target without output.
ZIRK_RESULT CodecMPEG::setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT unit)
{
    if (!position) // a loop may have jumped back to the start: earlier frames must not be heard there
        ZIRK_TRY(resetInternal());
    else
        for (uint32_t i = 0; i < mPairCapacity; ++i)
            mPairs[i].decoder.clearReservoir();
    if (unit == ZIRK_TIMEUNIT_RAWBYTES)
        return seekPCM(*this, position, unit);

    if (has(BANK_DATA) && position)
        ZIRK_TRY(readHeaderAt(0, &mFirstHeader));
    const uint32_t targetFrame = position / mFirstHeader.samples();
    const uint32_t firstDecodedFrame = targetFrame - std::min(targetFrame, kDecodedFramesBeforeTarget);
    uint32_t nextFrame = targetFrame, readPosition = 0;
    // Positions from the table of contents can be wrong by up to a second, which is audible when other music plays at
    // the same time. With a variable bit rate and no table of contents, a seek backwards may even end at a later
    // position. So the codec builds a seek table from the frame headers. Network files get no seek table, because the
    // codec would have to download them first.
    if (!mSeekTable && targetFrame && (mHasTableOfContents || mHasVariableBitRate) && mFile->has(File::SEEKABLE) &&
        !mFile->isFromNetwork())
        mSeekTable = &mOwnSeekTable;
    if (mSeekTable)
    {
        uint32_t numFrames = 0;
        if (mSeekTable == &mOwnSeekTable && !mIsSeekTableComplete && !has(POOLED))
            ZIRK_TRY(extendSeekTable(firstDecodedFrame, &numFrames));
        const FrameCursor seekStart = findSeekStart(firstDecodedFrame);
        nextFrame = seekStart.frame;
        readPosition = seekStart.position;
    }
    else
    {
        const uint32_t mainDataBytes = std::max(mFirstHeader.bodyBytes - mFirstHeader.sideBytes(), 1u);
        const uint32_t reservoirFrames =
            std::clamp(MPEGDecoder::kReservoirBytes / mainDataBytes + 1, kMinReservoirFrames, kMaxReservoirFrames);
        const uint32_t firstReadFrame = firstDecodedFrame - std::min(firstDecodedFrame, reservoirFrames);
        readPosition = firstReadFrame ? estimateFramePosition(firstReadFrame) : 0;
        if (readPosition < waveformat->lengthbytes)
            nextFrame = firstReadFrame;
        else // the estimate lies after the end of the data
            readPosition = 0;
        if (readPosition)
            mFlags |= MPEG_VERIFY_NEXT_FRAME;
    }
    ZIRK_TRY(seekPCM(*this, readPosition, ZIRK_TIMEUNIT_RAWBYTES));
    for (; nextFrame < targetFrame; ++nextFrame)
    {
        uint32_t samples = 0;
        ZIRK_REQUIRE_OK(readFrameOfEachPair(nullptr, nextFrame >= firstDecodedFrame, &samples));
    }
    return ZIRK_OK;
}

// Moves the cursor over one frame of each pair of channels, and over other data before them.
ZIRK_RESULT CodecMPEG::moveToNextFrame(FrameCursor *cursor)
{
    const uint32_t length = waveformat->lengthbytes;
    // How many bytes of audio data this frame adds to the bit reservoir. The pair with the fewest bytes counts.
    uint32_t reservoirBytes = MPEGDecoder::kReservoirBytes;
    // A frame must begin at the cursor: there a valid header is enough. After skipped bytes, another frame must follow.
    bool isFrameExpected = true;
    for (uint32_t pair = 0; pair < numPairs();)
    {
        ZIRK_REQUIRE(cursor->position < length, ZIRK_ERR_FILE_EOF);
        MPEGHeader header;
        ZIRK_RESULT result = readHeaderAt(cursor->position, &header);
        ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FORMAT, result);
        const uint32_t storedSize = getStoredBytes(header, pair < mPairCapacity ? mPairs[pair].lastStoredBytes : 0);
        const bool isAccepted = result == ZIRK_OK && header.channels == channelsOfPair(pair) &&
                                header.layer == mFirstHeader.layer &&
                                header.frameBytes() <= length - cursor->position &&
                                (isFrameExpected || isFollowedByFrame(header, storedSize));
        if (!isAccepted)
        {
            isFrameExpected = false;
            ++cursor->position;
            ZIRK_REQUIRE_OK(mFile->seek(int64_t(mDataOffset) + cursor->position, SEEK_FROM_START));
            ZIRK_REQUIRE_OK(skipToFrame(&cursor->position, UINT32_MAX));
            continue;
        }
        if (header.layer == 3)
            reservoirBytes = std::min(reservoirBytes, header.bodyBytes - header.sideBytes());
        if (pair < mPairCapacity)
            mPairs[pair].lastStoredBytes = storedSize;
        cursor->position += storedSize;
        ++pair;
    }
    cursor->reservoirBytes += reservoirBytes;
    ++cursor->frame;
    return ZIRK_OK;
}

// Returns the position of a seek table entry, and restores the stored size that the frame before this position has in
// each pair. Entry 0 is the start of the data, which is not in the table.
CodecMPEG::FrameCursor CodecMPEG::moveToSeekEntry(const DynamicArray<uint32_t> &table, uint32_t entry)
{
    const uint32_t *const values = entry ? table.data() + size_t(entry - 1) * valuesPerSeekEntry() : nullptr;
    for (uint32_t i = 0; i < mPairCapacity; ++i)
        mPairs[i].lastStoredBytes = values && i < numPairs() ? values[2 + i] : 0;
    return {.frame = entry * kFramesPerSeekEntry, .position = values ? values[0] : 0};
}

ZIRK_RESULT CodecMPEG::extendSeekTable(uint32_t frame, uint32_t *numFrames)
{
    *numFrames = 0;
    if (has(BANK_DATA) && readHeaderAt(0, &mFirstHeader) != ZIRK_OK)
        return ZIRK_OK; // a sound without a frame is silent
    FrameCursor cursor = moveToSeekEntry(mOwnSeekTable, uint32_t(mOwnSeekTable.count()) / valuesPerSeekEntry());
    while (cursor.frame < frame && moveToNextFrame(&cursor) == ZIRK_OK)
    {
        if (cursor.frame % kFramesPerSeekEntry)
            continue;
        ZIRK_TRY(mOwnSeekTable.pushBack(cursor.position));
        ZIRK_TRY(mOwnSeekTable.pushBack(cursor.reservoirBytes));
        for (uint32_t i = 0; i < numPairs(); ++i)
            ZIRK_TRY(mOwnSeekTable.pushBack(i < mPairCapacity ? mPairs[i].lastStoredBytes : 0));
        cursor.reservoirBytes = 0;
    }
    *numFrames = cursor.frame;
    return ZIRK_OK;
}

// Returns the position where a seek has to start to read, so that the bit reservoir is full at `frame`. This is always
// the position of a seek table entry, or the start.
CodecMPEG::FrameCursor CodecMPEG::findSeekStart(uint32_t frame)
{
    uint32_t entry = std::min(frame / kFramesPerSeekEntry, uint32_t(mSeekTable->count()) / valuesPerSeekEntry());
    for (uint32_t bytes = 0; entry && bytes < MPEGDecoder::kReservoirBytes; --entry)
        bytes += mSeekTable->data()[size_t(entry - 1) * valuesPerSeekEntry() + 1];
    return moveToSeekEntry(*mSeekTable, entry);
}

// Estimates the position of a frame in bytes, from the table of contents or from the bit rate.
uint32_t CodecMPEG::estimateFramePosition(uint32_t frame)
{
    const uint64_t length = waveformat->lengthbytes;
    const uint64_t totalFrames = std::max(waveformat->lengthpcm / mFirstHeader.samples(), 1u);
    uint64_t offset = length * frame / totalFrames;
    if (mHasTableOfContents)
    {
        const double percent = std::min(100.0 * frame / double(totalFrames), 100.0);
        const int wholePercent = std::min(int(percent), 99);
        const double entry = mTableOfContents[wholePercent],
                     nextEntry = wholePercent < 99 ? mTableOfContents[wholePercent + 1] : 256;
        offset =
            uint64_t(std::max((entry + (nextEntry - entry) * (percent - wholePercent)) / 256, 0.0) * double(length));
    }
    else
    {
        // Assumes a constant bit rate, unless that contradicts the number of frames. Starts one byte earlier, because
        // the lengths of frames are rounded up or down.
        const int64_t sizeDifference = int64_t(mFirstHeader.bytesOfFrames(totalFrames)) - int64_t(length);
        if (!has(LENGTH_EXACT) || std::abs(sizeDifference) < int64_t(8 * mFirstHeader.frameBytes()))
            offset = mFirstHeader.bytesOfFrames(frame) - 1;
    }
    return uint32_t(std::min<uint64_t>(offset, kUnknownLength));
}
