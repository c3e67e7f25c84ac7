// Builds the sound after its codec has been opened: a playlist, samples in memory, or a stream with its ring buffer.
#include "channel/channelstream.h"
#include "file/url.h"
#include "runtime/strings.h"
#include "sound/mode.h"
#include "sound/soundgroupi.h"
#include "system/soundcreation.h"
#include "system/systemi.h"

#include <algorithm>

constexpr uint32_t kMinBlockSamples = 256;     // a stream decodes at least this number of samples per refill
constexpr uint32_t kMinRingMs = 20;            // the ring buffer of a stream holds at least this time
constexpr uint32_t kMixerBlocksPerRead = 2;    // some devices take this number of mixer blocks in a single read
constexpr int kMaxSampleRate = 768000;         // limits the size of buffers whose length is given as a time
constexpr uint32_t kUnknownLengthSeconds = 10; // initial length of a sample whose length is unknown

#define SYSTEM_LOG(level, ...) ZIRK_LOG(level, "SystemI", "createSoundInternal", __VA_ARGS__)
#define WAVEFORMAT_TEXT                                                                                                \
    "name='%s', format=%d, channels=%d, frequency=%d, lengthbytes=%d, lengthpcm=%d, pcmblocksize=%d, loopstart=%d, "   \
    "loopend=%d, mode=0x%08X, channelmask=0x%08X, channelorder=%d, peakvolume=%f.\n"
#define WAVEFORMAT_VALUES(f)                                                                                           \
    (f).name ? (f).name : "(null)", (f).format, (f).channels, (f).frequency, int((f).lengthbytes), int((f).lengthpcm), \
        int((f).pcmblocksize), int((f).loopstart), int((f).loopend), (f).mode, (f).channelmask, (f).channelorder,      \
        double((f).peakvolume)

// --- Common to all sounds

ZIRK_RESULT SoundCreation::setCommonFields(SoundI &sound)
{
    // A sound that was created for a background thread already has its system and user data.
    if (!sound.mSystem)
    {
        ZIRK_TRY(sound.setSystem(mSystem));
        sound.mUserData = mInfo.userdata;
    }
    // The type of a sound from a bank is the format of its data.
    sound.mType = mCodec->mType;
    if (sound.mType == ZIRK_SOUND_TYPE_QPK)
    {
        const CodecKind kind = mCodec->mDescription.mKind;
        sound.mType = kind == CODEC_KIND_MPEG     ? ZIRK_SOUND_TYPE_MPEG
                      : kind == CODEC_KIND_VORBIS ? ZIRK_SOUND_TYPE_VORBIS
                      : kind == CODEC_KIND_ZADPCM ? ZIRK_SOUND_TYPE_ZADPCM
                                                  : ZIRK_SOUND_TYPE_WAV;
    }
    sound.mMinDistance = mSystem->mDistanceFactor;
    sound.mMaxDistance = 10000 * mSystem->mDistanceFactor;
    if (sound.mSoundGroup)
        return ZIRK_OK;
    // Subsounds start in the sound group of their parent.
    SoundGroupI *group = sound.mSubSoundParent ? sound.mSubSoundParent->mSoundGroup : nullptr;
    if (!group && mInfo.initialsoundgroup)
        ZIRK_TRY(SoundGroupI::validate(mInfo.initialsoundgroup, &group, nullptr));
    return sound.setSoundGroup(group);
}

// Returns the host's mode with exactly one loop mode, and with either ZIRK_2D or ZIRK_3D. If the host has not chosen a
// loop mode, that of the file is used. The sound is 3D if the host or the file says so.
static uint32_t resolveMode(uint32_t hostMode, uint32_t fileMode)
{
    const uint32_t dimension = (hostMode | fileMode) & ZIRK_3D ? ZIRK_3D : ZIRK_2D;
    const uint32_t loopModes = hostMode & kLoopModes ? hostMode : fileMode;
    const uint32_t loopMode = loopModes & ZIRK_LOOP_NORMAL          ? ZIRK_LOOP_NORMAL
                              : loopModes & ZIRK_LOOP_BIDIRECTIONAL ? ZIRK_LOOP_BIDIRECTIONAL
                                                                    : ZIRK_LOOP_OFF;
    return (hostMode & ~(kLoopModes | kDimensionModes)) | dimension | loopMode;
}

// Returns the sound that the host already has, or creates one, and sets the fields that all sounds have. From now on
// the sound owns the codec.
template <class T> ZIRK_RESULT SoundCreation::initSound(T **sound)
{
    if (!mSound)
        mSound = make<T>().release();
    ZIRK_REQUIRE(mSound, ZIRK_ERR_NO_MEMORY);
    *sound = static_cast<T *>(mSound);
    mSound->mCodec = mCodec;
    mOwnsCodec = false;
    mSound->mMode = mMode;
    mSound->mPCMReadCallback = mInfo.pcmreadcallback;
    mSound->mPCMSetPosCallback = mInfo.pcmsetposcallback;
    mSound->mCallbackSound = mSound;
    return setCommonFields(*mSound);
}

// --- Playlists and samples

ZIRK_RESULT SoundCreation::buildPlaylist()
{
    Sample *playlist = nullptr;
    ZIRK_TRY(initSound(&playlist));
    closeFile(); // no longer needed: the codec has stored the entries of the playlist as tags
    return ZIRK_OK;
}

bool SoundCreation::isSubSoundIncluded(int index) const
{
    const int *const list = mInfo.inclusionlist;
    return !list || std::find(list, list + mInfo.inclusionlistnum, index) != list + mInfo.inclusionlistnum;
}

// Creates a sample, or a parent with a sample for each subsound that the host wants, and loads the data.
ZIRK_RESULT SoundCreation::buildSamples()
{
    ZIRK_REQUIRE(!isTooLongForSample(), ZIRK_ERR_NO_MEMORY);
    if (mCodec->mDescription.mKind == CODEC_KIND_PCM) // no source unit decodes this format
        mMode &= ~uint32_t(ZIRK_CREATECOMPRESSEDSAMPLE);
    Sample *sample = nullptr;
    ZIRK_TRY(initSound(&sample));
    if (!mNumSubSounds)
        ZIRK_TRY(loadSample(*sample, 0));
    else
    {
        ZIRK_TRY(allocateSubSounds(*sample));
        sample->mDefaultFrequency = float(mWaveFormat.frequency);
        for (int i = 0; i < std::min(mNumSubSounds, mCodec->numsubsounds); ++i)
            if (isSubSoundIncluded(i))
                ZIRK_TRY(buildSubSample(*sample, i));
    }
    if (!(mMode & ZIRK_OPENONLY))
        closeFile();
    return ZIRK_OK;
}

ZIRK_RESULT SoundCreation::allocateSubSounds(SoundI &parent)
{
    parent.mSubSound = makeArray<SoundI *>(uint32_t(mNumSubSounds));
    ZIRK_REQUIRE(parent.mSubSound, ZIRK_ERR_NO_MEMORY);
    parent.mNumSubSounds = mNumSubSounds;
    return ZIRK_OK;
}

// Creates subsound `index`, and loads its data. First adds the new object to `parent`, so that the parent frees this
// object if a later step fails.
ZIRK_RESULT SoundCreation::buildSubSample(Sample &parent, int index)
{
    Sample *const sample = make<Sample>().release();
    ZIRK_REQUIRE(sample, ZIRK_ERR_NO_MEMORY);
    parent.mSubSound[index] = sample;
    sample->mSubSoundParent = &parent;
    sample->mSubSoundIndex = index;
    sample->mCodec = mCodec;
    sample->mSharesCodec = true;
    ZIRK_TRY(setCommonFields(*sample));
    return loadSample(*sample, index);
}

ZIRK_RESULT SoundCreation::loadSample(Sample &sample, int index)
{
    ZIRK_CODEC_WAVEFORMAT format;
    ZIRK_TRY(getWaveFormat(index, &format));
    SYSTEM_LOG(ZIRK_DEBUG_LEVEL_LOG, "Sample %d/%d: " WAVEFORMAT_TEXT, index, mNumSubSounds, WAVEFORMAT_VALUES(format));
    const bool isCompressed = mMode & ZIRK_CREATECOMPRESSEDSAMPLE;
    const bool usesHostMemory = mMode & ZIRK_OPENMEMORY_POINT;
    if (usesHostMemory && !isCompressed)
    {
        // canpoint fails if the file's samples can't be played directly from the host's memory, because they must be
        // converted first.
        ZIRK_REQUIRE(mCodec->mDescription.canpoint, ZIRK_ERR_POINT_NEEDS_PCM);
        ZIRK_TRY(mCodec->mDescription.canpoint(mCodec));
    }
    const bool hasUnknownLength = format.lengthpcm == kUnknownLength;
    ZIRK_REQUIRE(!hasUnknownLength || (!(mMode & ZIRK_OPENONLY) && !isRadioStation()), ZIRK_ERR_NO_MEMORY);
    if (hasUnknownLength)
        format.lengthpcm = kUnknownLengthSeconds * uint32_t(std::min(format.frequency, kMaxSampleRate));
    sample.mMode = resolveMode(mMode, format.mode);
    ZIRK_TRY(sample.setFormat(format));
    ZIRK_TRY(sample.allocate(sample.mMode, format));
    if (mCodec->mDescription.soundcreate)
        ZIRK_TRY(mCodec->mDescription.soundcreate(mCodec, index, sample.handle()));
    sample.sortSyncPoints();

    ZIRK_TRY(mCodec->reset());
    ZIRK_TRY(mCodec->setPosition(index, 0, isCompressed ? ZIRK_TIMEUNIT_RAWBYTES : ZIRK_TIMEUNIT_PCM));
    if (sample.mPCMSetPosCallback)
        ZIRK_TRY(sample.mPCMSetPosCallback(sample.handle(), 0, 0, ZIRK_TIMEUNIT_PCM));
    if (usesHostMemory)
    {
        const void *memory = nullptr;
        ZIRK_TRY(mCodec->mFile->getMemoryPointer(&memory, sample.mDataBytes));
        sample.setBufferMemory(memory);
        return ZIRK_OK;
    }
    if (hasUnknownLength)
        return readToEnd(sample, format);
    return mMode & ZIRK_OPENONLY
               ? ZIRK_OK
               : readSample(sample, isCompressed ? format.lengthbytes : format.lengthpcm, isCompressed);
}

// Whether the source is a radio station. Such a server sends tags about the current song, and never ends.
bool SoundCreation::isRadioStation() const
{
    return mCodec->mTags && (mCodec->mTags->has(ZIRK_TAGTYPE_ICY) || mCodec->mTags->has(ZIRK_TAGTYPE_ICECAST));
}

// Reads a sound whose server has not sent its length. The memory is doubled each time it is full.
ZIRK_RESULT SoundCreation::readToEnd(Sample &sample, ZIRK_CODEC_WAVEFORMAT format)
{
    const uint64_t maxSamples = kLongestSongSeconds * uint64_t(std::min(format.frequency, kMaxSampleRate));
    uint32_t samplesRead = 0;
    for (;;)
    {
        uint32_t newSamples = 0;
        const ZIRK_RESULT result = sample.read(samplesRead, sample.mLength - samplesRead, &newSamples);
        ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF, result);
        samplesRead += newSamples;
        if (samplesRead < sample.mLength)
            break;
        ZIRK_REQUIRE(samplesRead < maxSamples, ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(sample.resize(uint32_t(std::min<uint64_t>(2 * uint64_t(samplesRead), maxSamples))));
    }
    ZIRK_REQUIRE(samplesRead, ZIRK_ERR_FILE_LOAD);
    ZIRK_TRY(sample.resize(samplesRead));
    format.lengthpcm = samplesRead;
    return sample.setFormat(format);
}

// A file may be shorter than its header says: the rest of the sound is then silent, but a loop over the whole sound
// ends with the data. Compressed data must be complete.
ZIRK_RESULT SoundCreation::readSample(Sample &sample, uint32_t length, bool isCompressed)
{
    uint32_t readLength = 0;
    const ZIRK_RESULT result = sample.read(0, length, &readLength);
    ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF, result);
    if (readLength != length && (!readLength || isCompressed))
    {
        ZIRK_LOG(mCodec->mFile->failureLogLevel(), "System", "createSoundInternal",
                 "sound open failed - tried to read %d samples and got %d.  result = %d\n", int(length),
                 int(readLength), result);
        return ZIRK_ERR_FILE_LOAD;
    }
    const LoopPoints loop = sample.mLoopPoints;
    if (readLength != length && loop.length == sample.mLength)
        sample.setLoop(0, readLength - 1);
    return sample.mPCMSetPosCallback ? sample.seek(0) : ZIRK_OK; // so that the host's callback starts again at 0
}

// Closes the file of a sound whose data has been read into memory.
void SoundCreation::closeFile()
{
    if (mFillsExistingSound)
        mSound->setOpeningFile(nullptr);
    SystemCrit lock{mSystem, CRIT_SOUND, !(mSystem->mInitFlags & ZIRK_INIT_NO_SOUND_LOCK)};
    mCodec->releaseBuffers();
    const Owned<File> file(std::exchange(mCodec->mFile, nullptr));
    lock.leave(); // the host's close callback may take long
    file->close();
}

// --- Streams

// Creates a stream with its ring buffer, which contains decoded samples, and with the voice that plays this buffer.
ZIRK_RESULT SoundCreation::buildStream()
{
    Stream *stream = nullptr;
    ZIRK_TRY(initSound(&stream));
    ZIRK_CODEC_WAVEFORMAT format = mWaveFormat;
    format.channels = mWidestFormat.channels;
    format.format = mWidestFormat.format;
    stream->mIsLengthGuessed = !mCodec->has(Codec::LENGTH_EXACT);
    ZIRK_TRY(buildRingBuffer(*stream, format));

    // The host or the file can ask for a loop, and either of them can rule it out.
    const uint32_t loopModes = (mMode | format.mode) & kLoopModes;
    const bool isLooped = loopModes & ZIRK_LOOP_NORMAL && !(loopModes & ZIRK_LOOP_OFF);
    stream->mMode = (mMode & ~(kLoopModes | kDimensionModes)) | ZIRK_CREATESTREAM | ZIRK_ONE_AT_A_TIME |
                    (stream->mRing->mMode & kDimensionModes) | (isLooped ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF);
    ZIRK_TRY(stream->setFormat(format));

    Owned<ChannelStream> voice = make<ChannelStream>(mSystem);
    ZIRK_REQUIRE(voice, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(voice->mUpdateCrit.create());
    stream->mVoice = voice.release();

    if (!mNumSubSounds || mMode & ZIRK_OPENUSER)
    {
        SYSTEM_LOG(ZIRK_DEBUG_LEVEL_LOG, "Stream: " WAVEFORMAT_TEXT, WAVEFORMAT_VALUES(format));
        if (mCodec->mDescription.soundcreate)
            ZIRK_TRY(mCodec->mDescription.soundcreate(mCodec, 0, stream->handle()));
        stream->sortSyncPoints();
    }
    else
        ZIRK_TRY(buildSubStreams(*stream));
    {
        // As soon as the stream is in this list, the stream thread may use the stream and its subsounds. So all their
        // fields must be set before.
        SystemCrit listLock{mSystem, CRIT_STREAM_LIST};
        ZIRK_TRY(mSystem->mStreamSoundList.pushBack(stream));
        mSystem->wakeStreamThread();
    }
    ZIRK_TRY(prepareFirstPlay(*stream));
    if (!mCodec->has(Codec::IN_MEMORY))
        return allocateFileBuffer(*stream);
    closeFile();
    return ZIRK_OK;
}

ZIRK_RESULT SoundCreation::buildRingBuffer(Stream &stream, const ZIRK_CODEC_WAVEFORMAT &format)
{
    uint64_t ringFrames = mInfo.decodebuffersize;
    if (!ringFrames)
        ringFrames = uint64_t(mSystem->mAdvancedSettings.defaultDecodeBufferSize) *
                     uint32_t(std::min(mWidestFormat.frequency, kMaxSampleRate)) / 1000;
    // Each refill decodes one block. For data from a callback of the host, this block has the length that the host has
    // asked for. For other streams, it is a multiple of the codec's block, and not too short, because each refill has a
    // fixed cost.
    const bool isHostCallback = mMode & ZIRK_OPENUSER;
    uint64_t refillFrames = std::max<uint64_t>(isHostCallback ? ringFrames : format.pcmblocksize, 1);
    if (!isHostCallback && refillFrames < kMinBlockSamples)
        refillFrames *= (kMinBlockSamples + refillFrames - 1) / refillFrames;
    // The buffer must last from one refill to the next, although the mixer always reads whole blocks of its own size.
    // All lengths here are in frames at the sample rate of the stream.
    const uint64_t sampleRate = uint32_t(std::clamp(mWidestFormat.frequency, 1, kMaxSampleRate));
    const uint64_t mixerBlockFrames = (mSystem->mDSPBlockSize * sampleRate + uint32_t(mSystem->mDSPSampleRate) - 1) /
                                      uint32_t(mSystem->mDSPSampleRate);
    const uint64_t minBufferedFrames =
        std::max(kMixerBlocksPerRead * mixerBlockFrames, sampleRate * kMinRingMs / 1000) + Sample::kPaddingFrames;
    const uint64_t minRingFrames = (minBufferedFrames + refillFrames - 1) / refillFrames * refillFrames + refillFrames;
    ringFrames = std::max(ringFrames / refillFrames * refillFrames, minRingFrames);
    if (!isHostCallback && !mNumSubSounds && !stream.mIsLengthGuessed)
        ringFrames = std::min<uint64_t>(ringFrames, format.lengthpcm);
    ZIRK_REQUIRE(ringFrames <= INT32_MAX, ZIRK_ERR_NO_MEMORY);

    ZIRK_CODEC_WAVEFORMAT ringFormat = format;
    ringFormat.name = nullptr;
    ringFormat.lengthpcm = uint32_t(ringFrames);
    ringFormat.loopstart = ringFormat.loopend = 0;
    Sample *const ring = stream.mRing = make<Sample>().release();
    ZIRK_REQUIRE(ring, ZIRK_ERR_NO_MEMORY);
    ring->mSystem = mSystem; // without setSystem(), which would make the ring buffer a valid handle for hosts
    ring->mCodec = mCodec;
    ring->mSharesCodec = true;
    ring->mPCMReadCallback = mInfo.pcmreadcallback;
    ring->mPCMSetPosCallback = mInfo.pcmsetposcallback;
    ring->mCallbackSound = &stream; // the host's callbacks get the handle of the stream, not of the ring buffer
    constexpr uint32_t kRemovedModes = ZIRK_OPENMEMORY_POINT | ZIRK_CREATECOMPRESSEDSAMPLE | kLoopModes;
    ring->mMode = resolveMode((mMode & ~kRemovedModes) | ZIRK_LOOP_NORMAL, format.mode);
    ZIRK_TRY(ring->setFormat(ringFormat));
    ZIRK_TRY(ring->allocate(ring->mMode, ringFormat));
    stream.mRingLength = uint32_t(ringFrames);
    stream.mBlockLength = uint32_t(std::min(refillFrames, ringFrames));
    return ZIRK_OK;
}

// Creates the one object that stands for all subsounds of a stream.
ZIRK_RESULT SoundCreation::buildSubStreams(Stream &stream)
{
    ZIRK_TRY(allocateSubSounds(stream));
    Stream *const subStream = make<Stream>().release();
    ZIRK_REQUIRE(subStream, ZIRK_ERR_NO_MEMORY);
    std::fill_n(stream.mSubSound.get(), mNumSubSounds, subStream);
    subStream->mSubSoundParent = &stream;
    subStream->mCodec = mCodec;
    subStream->mSharesCodec = true;
    subStream->mAsyncData = stream.mAsyncData;
    subStream->mRing = stream.mRing;
    subStream->mVoice = stream.mVoice;
    subStream->mRingLength = stream.mRingLength;
    subStream->mBlockLength = stream.mBlockLength;
    subStream->mMode = stream.mMode;
    subStream->mHostChannelOrder = mInfo.channelorder;
    ZIRK_TRY(setCommonFields(*subStream));
    for (int i = 0; i < mNumSubSounds; ++i)
    {
        ZIRK_CODEC_WAVEFORMAT format;
        ZIRK_TRY(getWaveFormat(i, &format));
        SYSTEM_LOG(ZIRK_DEBUG_LEVEL_LOG, "Stream %d/%d: " WAVEFORMAT_TEXT, i, mNumSubSounds, WAVEFORMAT_VALUES(format));
        subStream->mSubSoundIndex = i; // soundcreate adds sync points to this subsound
        ZIRK_TRY(subStream->setFormat(format));
        if (mCodec->mDescription.soundcreate)
            ZIRK_TRY(mCodec->mDescription.soundcreate(mCodec, i, subStream->handle()));
    }
    subStream->sortSyncPoints();
    ZIRK_REQUIRE(mInfo.initialsubsound >= 0 && mInfo.initialsubsound < mNumSubSounds, ZIRK_ERR_BAD_ARGUMENT);
    return subStream->updateSubSound(mInfo.initialsubsound);
}

// Sets the position at which the stream starts each time it is played, and fills the ring buffer from there.
ZIRK_RESULT SoundCreation::prepareFirstPlay(Stream &stream)
{
    // If a stream has subsounds, the host does not play the stream itself, but the child object for the subsounds.
    Stream &playedStream = stream.mSubSound ? static_cast<Stream &>(*stream.mSubSound[0]) : stream;
    const ZIRK_TIMEUNIT unit = mInfo.initialseekpostype ? mInfo.initialseekpostype : ZIRK_TIMEUNIT_PCM;
    ZIRK_REQUIRE(playedStream.toSamples(mInfo.initialseekposition, unit, &playedStream.mInitialPosition),
                 ZIRK_ERR_BAD_ARGUMENT);
    // A position after the end wraps around. This is not done later, because a guessed length may grow until then, and
    // would give another position.
    if (playedStream.mLength)
        playedStream.mInitialPosition %= playedStream.mLength;
    ZIRK_TRY(playedStream.setPosition(playedStream.startPosition(), ZIRK_TIMEUNIT_PCM));
    // Decoders make many small reads, and a slow medium may take as long for each of them as for a whole buffer. So a
    // compressed file gets its buffer before the first samples are decoded. Uncompressed samples need only one large
    // read, so their file gets its buffer later.
    const bool isUncompressed =
        playedStream.mLengthBytes >= uint64_t(playedStream.mLength) * playedStream.bytesPerFrame();
    if (!isUncompressed && !mCodec->has(Codec::IN_MEMORY) && !mCodec->mFile->isFromNetwork())
        ZIRK_TRY(allocateFileBuffer(stream));
    if (!(mMode & ZIRK_OPENONLY))
        return playedStream.flush();
    playedStream.setFlags(SOUND_NEEDS_SEEK); // the ring buffer is filled when the stream is played for the first time
    return ZIRK_OK;
}

ZIRK_RESULT SoundCreation::allocateFileBuffer(const Stream &stream)
{
    return mMode & ZIRK_OPENUSER || mSystem->mInitFlags & ZIRK_INIT_STREAM_FROM_UPDATE ? mCodec->mFile->allocateBuffer()
                                                                                       : enableDoubleBuffer(stream);
}

// Creates the double buffer of the file. The host may have set the size of this buffer in any time unit.
ZIRK_RESULT SoundCreation::enableDoubleBuffer(const Stream &stream)
{
    File *const file = mCodec->mFile;
    if (!file)
        return ZIRK_OK;
    uint64_t bytes = mStreamBufferSize;
    if (mStreamBufferUnit != ZIRK_TIMEUNIT_RAWBYTES)
    {
        uint64_t samples = mStreamBufferSize;
        if (mStreamBufferUnit == ZIRK_TIMEUNIT_MS)
            samples = samples * uint32_t(std::min(mWidestFormat.frequency, kMaxSampleRate)) / 1000;
        else if (mStreamBufferUnit == ZIRK_TIMEUNIT_PCMBYTES && stream.bytesPerFrame())
            samples /= stream.bytesPerFrame();
        uint32_t fileBytes = 0;
        ZIRK_TRY(file->getSize(&fileBytes));
        const bool isLengthKnown = stream.mLength && stream.mLength != kUnknownLength && fileBytes != kUnknownLength;
        bytes = isLengthKnown ? samples * (stream.mLengthBytes ? stream.mLengthBytes : fileBytes) / stream.mLength
                              : samples * std::max(stream.bytesPerFrame(), uint32_t(stream.mChannels));
    }
    return file->enableDoubleBuffer(uint32_t(std::min<uint64_t>(bytes, INT32_MAX)));
}

// --- The name of the sound: the title from its tags, or otherwise the name of its file.

// Converts `bytes` bytes of UTF-16 text to UTF-8. A byte order mark at the beginning tells if the text is big-endian.
// The name is cut after the last character that fits into `capacity` bytes.
static void utf8FromUtf16(const uint8_t *text, uint32_t bytes, char *name, uint32_t capacity)
{
    const bool isBigEndian = bytes >= 2 && text[0] == 0xFE && text[1] == 0xFF;
    const auto codeUnitAt = [&](uint32_t i)
    { return uint32_t(isBigEndian ? text[i] << 8 | text[i + 1] : text[i + 1] << 8 | text[i]); };
    uint32_t written = 0;
    for (uint32_t i = 0; i + 2 <= bytes && codeUnitAt(i); i += 2)
    {
        uint32_t code = codeUnitAt(i);
        if (code == 0xFEFF)
            continue;
        if (code >= 0xD800 && code < 0xDC00 && i + 4 <= bytes)
        {
            code = 0x10000 + ((code & 0x3FF) << 10) + (codeUnitAt(i + 2) & 0x3FF);
            i += 2;
        }
        const uint32_t codeBytes = code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
        if (written + codeBytes >= capacity)
            break;
        constexpr uint8_t kFirstByteMarks[] = {0, 0x00, 0xC0, 0xE0, 0xF0};
        for (uint32_t k = codeBytes; k-- > 1; code >>= 6)
            name[written + k] = char(0x80 | (code & 0x3F));
        name[written] = char(kFirstByteMarks[codeBytes] | code);
        written += codeBytes;
    }
    name[written] = 0;
}

ZIRK_RESULT SoundCreation::setName()
{
    char name[256] = "";
    mSound->getName(name, sizeof(name));
    if (mMode & ZIRK_NO_NAME || name[0])
        return ZIRK_OK;
    ZIRK_TAG tag = {};
    for (const char *tagName : {"TIT2", "TT2", "TITLE"})
        if (mSound->getTag(tagName, 0, tag) == ZIRK_OK)
            break;
    const char *const text = static_cast<const char *>(tag.data);
    if (tag.datatype == ZIRK_TAGDATATYPE_UTF16)
        utf8FromUtf16(static_cast<const uint8_t *>(tag.data), tag.datalen, name, sizeof(name));
    else if (tag.datatype == ZIRK_TAGDATATYPE_UTF8)
        ZIRK_strcpy_safe(name, text, sizeof(name));
    else if (tag.datatype == ZIRK_TAGDATATYPE_STRING && ZIRK_validate_utf8(text)) // many writers use UTF-8 here too
        ZIRK_strcpy_safe(name, text, sizeof(name));
    else if (tag.datatype == ZIRK_TAGDATATYPE_STRING)
        ZIRK_strfromlatin1(name, sizeof(name), text);
    if (tag.data)
        // getTag() has marked the tag as read by the host. This is undone here, because the host has not read the tag.
        mSound->mCodec->mTags->markUpdated(tag);
    return mSound->setName(!name[0] && fileName() ? fileName() : name);
}

const char *SoundCreation::fileName() const
{
    ZIRK_REQUIRE(mNameOrData && !isFromMemory() && !(mMode & ZIRK_OPENUSER), nullptr);
    const char *const path = isURL(mNameOrData) ? hostInURL(mNameOrData) : mNameOrData;
    const char *const slash = std::max(ZIRK_strrchr(path, '/'), ZIRK_strrchr(path, '\\'));
    return slash ? slash + 1 : path;
}
