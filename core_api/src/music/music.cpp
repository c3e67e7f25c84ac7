// The length of a song is measured by playing it without sound, until a row repeats. For this, each row that was played
// is marked as visited.
#include "music/music.h"

#include "dsp/mix_kernels.h"
#include "file/file.h"

#include <algorithm>

constexpr uint32_t kMaxBlockFrames = 256;              // the most frames that render() mixes at a time
constexpr uint64_t kMaxSongFrames = uint64_t(1) << 28; // as stereo floats, this is 2 GB
constexpr int kInitialFadeout = 1024;                  // MusicVoice::fadeout of a new voice, until the format sets it

// Each line is an octave. Its periods are half as long as those in the line before. Some values are rounded up, as in
// the first trackers. Modules rely on exactly these values.
constexpr int kMusicPeriods[kMusicNotes] = {
    27392, 25856, 24384, 23040, 21696, 20480, 19328, 18240, 17216, 16256, 15360, 14496, //
    13696, 12928, 12192, 11520, 10848, 10240, 9664,  9120,  8608,  8128,  7680,  7248,  //
    6848,  6464,  6096,  5760,  5424,  5120,  4832,  4560,  4304,  4064,  3840,  3624,  //
    3424,  3232,  3048,  2880,  2712,  2560,  2416,  2280,  2152,  2032,  1920,  1812,  //
    1712,  1616,  1524,  1440,  1356,  1280,  1208,  1140,  1076,  1016,  960,   906,   //
    856,   808,   762,   720,   678,   640,   604,   570,   538,   508,   480,   453,   //
    428,   404,   381,   360,   339,   320,   302,   285,   269,   254,   240,   226,   //
    214,   202,   190,   180,   170,   160,   151,   143,   135,   127,   120,   113,   //
    107,   101,   95,    90,    85,    80,    75,    71,    67,    63,    60,    56,    //
    53,    50,    47,    45,    42,    40,    37,    35,    33,    31,    30,    28,    //
    26,    25,    23,    22,    21,    20,    18,    17,    16,    15,    15,    14};

constexpr uint8_t kMusicSine[32] = {0,   24,  49,  74,  97,  120, 141, 161, 180, 197, 212, 224, 235, 244, 250, 253,
                                    255, 253, 250, 244, 235, 224, 212, 197, 180, 161, 141, 120, 97,  74,  49,  24};

int musicWave(int position)
{
    static constexpr int8_t kQuarterWave[] = {0,  2,  3,  5,  6,  8,  9,  11, 12, 14, 16, 17, 19, 20, 22, 23, 24,
                                              26, 27, 29, 30, 32, 33, 34, 36, 37, 38, 39, 41, 42, 43, 44, 45, 46,
                                              47, 48, 49, 50, 51, 52, 53, 54, 55, 56, 56, 57, 58, 59, 59, 60, 60,
                                              61, 61, 62, 62, 62, 63, 63, 63, 64, 64, 64, 64, 64, 64};
    const int positionInHalf = position & 127,
              value = kQuarterWave[positionInHalf <= 64 ? positionInHalf : 128 - positionInHalf];
    return position & 128 ? -value : value;
}

// --- Samples

ZIRK_RESULT MusicSample::allocate(ZIRK_SOUND_FORMAT format, int channels, uint32_t frames)
{
    const uint64_t bytes = uint64_t(frames) * bytesPerSample(format) * uint32_t(channels);
    mMemory = makeAlignedArray<uint8_t>(bytes);
    ZIRK_REQUIRE(mMemory, ZIRK_ERR_NO_MEMORY);
    mData = mMemory.get();
    mDataBytes = uint32_t(bytes);
    mFormat = format;
    mChannels = channels;
    mLength = frames;
    setLoop(0, 0, 0);
    return ZIRK_OK;
}

void MusicSample::setLoop(uint32_t kind, uint32_t start, uint32_t length)
{
    const bool loops = kind && start < mLength && length;
    mMode = loops ? kind : 0;
    mLoopPoints = loops ? LoopPoints{start, std::min(length, mLength - start)} : LoopPoints{0, mLength};
}

int MusicSong::retriggeredVolume(int volume, int action)
{
    static constexpr int kVolumeSteps[16] = {0, -1, -2, -4, -8, -16, 0, 0, 0, 1, 2, 4, 8, 16, 0, 0};
    const int scaledVolume = action == 6 ? 0 : action == 7 ? volume / 2 : action == 15 ? 2 * volume : volume;
    return std::clamp(scaledVolume + kVolumeSteps[action], 0, 64);
}

ZIRK_RESULT MusicSong::finetuneToRate(uint8_t finetune, uint32_t *rate)
{
    static constexpr uint16_t kRates[] = {8363, 8413, 8463, 8529, 8581, 8651, 8723, 8757,
                                          7895, 7941, 7985, 8046, 8107, 8169, 8232, 8280};
    ZIRK_REQUIRE(rate, ZIRK_ERR_BAD_ARGUMENT);
    *rate = kRates[finetune < std::size(kRates) ? finetune : 0];
    return ZIRK_OK;
}

// --- Opening

MusicSong::MusicSong()
{
    for (Relaxed<float> &volume : mHostVolumes)
        volume = 1.0f;
}

ZIRK_RESULT MusicSong::createSources(int count)
{
    ZIRK_TRY(mSources.resize(count));
    for (Owned<MusicSource> &source : mSources)
    {
        source = make<MusicSource>(mSystem);
        ZIRK_REQUIRE(source, ZIRK_ERR_NO_MEMORY);
    }
    return ZIRK_OK;
}

// Whether the whole song is decoded to memory.
static bool becomesSample(ZIRK_MODE mode)
{
    constexpr ZIRK_MODE kSampleModes = ZIRK_CREATESAMPLE | ZIRK_CREATECOMPRESSEDSAMPLE | ZIRK_NONBLOCKING;
    return !(mode & ZIRK_CREATESTREAM) && mode & kSampleModes;
}

ZIRK_RESULT MusicSong::tagChannels(int count)
{
    return metaData(ZIRK_TAGTYPE_ENGINE, "Number of channels", &count, sizeof(count), ZIRK_TAGDATATYPE_INT, false);
}

ZIRK_RESULT MusicSong::openSong(ZIRK_MODE mode, const ZIRK_CREATESOUNDEXINFO *exinfo)
{
    mBlockLength = kMaxBlockFrames;
    mMix = makeArray<float>(2 * mBlockLength);
    mScratch = makeArray<float>(MusicSource::kMaxChannels * mBlockLength);
    ZIRK_REQUIRE(mMix && mScratch, ZIRK_ERR_NO_MEMORY);

    mFlags |= IN_MEMORY;
    ZIRK_TRY(mFile->getSize(&mWaveFormat.lengthbytes));
    mWaveFormat.name = mTitle;
    mWaveFormat.format = exinfo && bytesPerSample(exinfo->format) ? exinfo->format : ZIRK_SOUND_FORMAT_PCMFLOAT;
    mWaveFormat.channels = 2;
    mWaveFormat.frequency = mSystem ? mSystem->mDSPSampleRate : 48000;
    mWaveFormat.lengthpcm = kUnknownLength;
    waveformat = &mWaveFormat;
    if (mode & ZIRK_ACCURATE_LENGTH || becomesSample(mode))
    {
        mVisited = makeArray<uint8_t>(kMaxMusicOrders * kMaxMusicRows);
        ZIRK_REQUIRE(mVisited, ZIRK_ERR_NO_MEMORY);
        measureLength();
        if (becomesSample(mode))
            mFadeStart = mWaveFormat.lengthpcm - std::min(mWaveFormat.lengthpcm, MusicTail::kFrames);
    }
    reset(true);
    return ZIRK_OK;
}

void MusicSong::measureLength()
{
    reset(false);
    uint64_t length = 0;
    uint32_t ticks = 0;
    for (update(false); mIsPlaying && !mIsRepeatedRow && length <= kMaxSongFrames; update(false))
    {
        length += mTickFrames;
        ++ticks;
        if (!mFirstTickOfOrder[mOrder])
            mFirstTickOfOrder[mOrder] = ticks;
    }
    mWaveFormat.lengthpcm = length > kMaxSongFrames ? kUnknownLength : uint32_t(std::max<uint64_t>(length, 1));
}

// --- Voices

ZIRK_RESULT MusicSong::allocVoice(MusicChannel &channel, MusicVoice **voice)
{
    for (int i = 0; i < mVoices.count() - 1; ++i)
    {
        MusicVoice &newVoice = mVoices[i];
        if (newVoice.isUsed)
            continue;
        newVoice.isUsed = true;
        newVoice.next = std::exchange(channel.voice, &newVoice);
        newVoice.volumeEnvelope = {.value = 64 << 16, .output = 64};
        newVoice.panEnvelope = {.value = 128 << 16, .output = 128};
        newVoice.pitchEnvelope = {};
        newVoice.fadeout = kInitialFadeout;
        if (voice)
            *voice = &newVoice;
        return ZIRK_OK;
    }
    return ZIRK_ERR_INTERNAL_FAULT;
}

void MusicSong::releaseVoice(MusicChannel &channel, MusicVoice &voice)
{
    if (voice.source)
        voice.source->fadeOut();
    for (MusicVoice **link = &channel.voice; *link; link = &(*link)->next)
        if (*link == &voice)
        {
            *link = voice.next;
            break;
        }
    voice.next = nullptr;
    voice.update = 0;
    voice.isUsed = false;
}

void MusicSong::releaseVoiceIfStopped(MusicChannel &channel, MusicVoice &voice)
{
    if (!voice.source || !voice.source->isPlaying())
        releaseVoice(channel, voice);
}

// Each voice has two sources: the previous note fades out in one while the new note plays in the other.
void MusicSong::playSample(MusicVoice &voice, MusicSample &sample)
{
    if (&voice == &idleVoice())
        return;
    if (voice.source)
        voice.source->fadeOut();
    voice.isSilenced = false;
    const uint32_t offset = std::exchange(voice.startOffset, 0);
    if (!sample.mData)
        return;
    MusicSource *const firstSource = mSources[2 * voice.index].get();
    voice.source = voice.source == firstSource ? mSources[2 * voice.index + 1].get() : firstSource;
    voice.source->start(sample, offset);
    voice.source->setFrequency(float(sample.mMiddleCRate ? sample.mMiddleCRate : 8363));
}

void MusicSong::stopAll()
{
    for (int i = 0; i < mChannels.count(); ++i)
        while (mChannels[i].voice)
            releaseVoice(mChannels[i], *mChannels[i].voice);
    for (const Owned<MusicSource> &source : mSources)
        source->stop();
    mIsPlaying = false;
    mFinished = true;
}

// --- Time

void MusicSong::reset(bool newSeed)
{
    stopAll();
    mOrder = mRow = mNextOrder = mNextRow = 0;
    mTick = mDelayTicks = 0;
    mTickFramesLeft = mPosition = 0;
    mTime = 0;
    mHasStartedAtOrder = mIsRepeatedRow = mHasRestartedList = false;
    mSpeed = mInitialSpeed;
    setTempo(mInitialTempo);
    mGlobalVolume = mInitialGlobalVolume;
    if (mVisited)
        std::fill_n(mVisited.get(), kMaxMusicOrders * kMaxMusicRows, uint8_t(0));
    if (newSeed && mSystem)
        mRandom = Random(mSystem->drawRandom());

    mVoices.clear();
    mChannels.clear();
    for (int i = 0; i < mChannels.count(); ++i)
    {
        mChannels[i].initialPan = mInitialPan[i];
        mChannels[i].initialVolume = mInitialVolume[i];
        if (newSeed)
            mHostVolumes[i] = 1.0f;
    }
    restoreFinetunes(0);
    mIsPlaying = true;
    mFinished = false;
}

int MusicSong::rowsAtOrder(int order) const
{
    const int pattern = mOrders[order];
    return pattern < mPatterns.count() ? mPatterns[pattern].rows : 0;
}

MusicPattern *MusicSong::currentPattern()
{
    const int pattern = mOrders[mOrder];
    return pattern < mPatterns.count() && mPatterns[pattern].cells ? &mPatterns[pattern] : nullptr;
}

bool MusicSong::markRowVisited()
{
    if (!mVisited)
        return true;
    uint8_t &visited = mVisited[rowNumber(mRow)];
    mIsRepeatedRow = std::exchange(visited, uint8_t(1)) || mHasRestartedList;
    mFinished |= mIsRepeatedRow;
    return !mIsRepeatedRow;
}

// Called each time a row with this effect plays.
void MusicSong::loopPattern(MusicChannel &channel, int count)
{
    if (!count)
    {
        channel.loopRow = mRow;
        return;
    }
    channel.loopsLeft = channel.loopsLeft ? channel.loopsLeft - 1 : count;
    if (!channel.loopsLeft)
    {
        if (mMovesLoopStarts)
            channel.loopRow = mRow + 1;
        return;
    }
    mNextRow = channel.loopRow;
    if (mVisited) // these rows play again, but that doesn't mean that the song repeats
        for (int row = channel.loopRow; row <= mRow; ++row)
            mVisited[rowNumber(row)] = 0;
}

void MusicSong::advanceRow()
{
    if (mNextRow >= 0)
        return;
    mNextRow = mRow + 1;
    if (mNextRow < rowsAtOrder(mOrder))
        return;
    mNextRow = 0;
    mNextOrder = mOrder + 1;
    if (mNextOrder < mNumOrders)
        return;
    mNextOrder = mRestartOrder;
    onListRestart();
}

void MusicSong::beginNextOrder()
{
    const int lastOrder = mOrder;
    mOrder = std::exchange(mNextOrder, -1);
    skipMarkers();
    if (mOrder <= lastOrder) // what an intro has changed stays when only the part after it repeats
        restoreFinetunes(rowNumber(existingRow(mNextRow)));
    for (int i = 0; mMovesLoopStarts && i < mChannels.count(); ++i)
        mChannels[i].loopRow = 0;
}

// At the first tick of a row, first moves to this row.
void MusicSong::update(bool isAudible)
{
    if (mTick == 0 && mFinished && !mLoopsAtEnd)
    {
        stopAll();
        return;
    }
    if (mTick == 0)
    {
        if (mNextOrder >= 0)
            beginNextOrder();
        if (!mIsPlaying)
            return;
        mRow = existingRow(std::exchange(mNextRow, -1));
        if (markRowVisited())
            updateRow(isAudible);
        advanceRow();
    }
    else if (isAudible && !mIsRepeatedRow)
        updateEffects();
    endTick(mSpeed + mDelayTicks);
}

void MusicSong::endTick(int ticksOfRow)
{
    if (++mTick >= ticksOfRow)
        mTick = mDelayTicks = 0;
    applyHostSpeed();
    mTime += std::max(uint32_t(float(mWaveFormat.frequency) / (float(mTempo) * 0.4f)), 1u);
    mTickFrames = uint32_t(std::max(int32_t(positionAt(mTime) - mPosition), 1));
    mPosition = mPosition + mTickFrames;
}

void MusicSong::applyHostSpeed()
{
    constexpr uint32_t kTickDelayFrames = 64; // more than the error of a rounded loop point
    constexpr float kFewestTicksPerSecond = 0.01f;
    if (float(mTempo) * 0.4f * mSpeedFactor < kFewestTicksPerSecond) // the song keeps its previous speed
        return;
    const float previousSpeed = std::exchange(mAppliedSpeed, mSpeedFactor);
    if (mAppliedSpeed != 1)
        mFlags &= ~LENGTH_EXACT;
    if (mAppliedSpeed == previousSpeed)
        return;
    if (previousSpeed != 1)
        mTickDelay = kTickDelayFrames;
    mPosition = positionAt(mTime);
    // currentFrame() must not be below 0.
    mTickFramesLeft = std::min<uint32_t>(mTickFramesLeft, mPosition);
}

uint32_t MusicSong::positionAt(uint64_t time) const
{
    return time ? uint32_t(uint64_t(double(time) / double(mAppliedSpeed) + 0.5)) + mTickDelay : 0;
}

void MusicSong::beginTick()
{
    update(true);
    mTickFramesLeft = mIsPlaying ? mTickFrames : 0;
}

void MusicSong::skipTick()
{
    beginTick();
    render(nullptr, std::exchange(mTickFramesLeft, 0));
}

// --- Sound

void MusicSong::render(float *mix, uint32_t frames)
{
    for (const Owned<MusicSource> &source : mSources)
    {
        if (!source->isPlaying())
            continue;
        if (mix)
            source->mix(mix, mScratch.get(), frames);
        else
            source->play(nullptr, frames);
    }
}

// `samples` is a number of frames.
ZIRK_RESULT MusicSong::readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead)
{
    uint8_t *out = static_cast<uint8_t *>(buffer);
    const uint32_t frameBytes = uint32_t(bytesPerFrame(mWaveFormat)), requestedFrames = samples;
    *samplesRead = samples;
    while (samples)
    {
        if (mIsPlaying && !mTickFramesLeft && !mustReportEnd())
            beginTick();
        if (mustReportEnd())
        {
            *samplesRead = requestedFrames - samples;
            return ZIRK_ERR_FILE_EOF;
        }
        if (!mIsPlaying) // the song has ended: fill the rest with silence
        {
            if (out)
                std::fill_n(out, uint64_t(samples) * frameBytes, uint8_t(0));
            return ZIRK_OK;
        }
        const uint32_t position = currentFrame();
        if (position == mFadeStart)
            fadeOutNotes();
        const uint32_t framesToFade = position < mFadeStart ? mFadeStart - position : UINT32_MAX;
        const uint32_t frames = std::min({mTickFramesLeft, samples, mBlockLength, framesToFade});
        if (out)
        {
            std::fill_n(mMix.get(), 2 * frames, 0.0f);
            render(mMix.get(), frames);
            mTail.mixInto(mMix.get(), frames);
            ZIRK_TRY(convertPCM(out, mMix.get(), mWaveFormat.format, ZIRK_SOUND_FORMAT_PCMFLOAT, 2 * frames, 1, 1,
                                false, 1.0f));
            out += uint64_t(frames) * frameBytes;
        }
        else
            render(nullptr, frames);
        mTickFramesLeft -= frames;
        samples -= frames;
    }
    return ZIRK_OK;
}

ZIRK_RESULT MusicSong::seekOrder(int order)
{
    reset(false);
    mOrder = order;
    skipMarkers();
    if (const uint32_t firstTick = mIsPlaying && mPlaysUpToOrder ? mFirstTickOfOrder[mOrder] : 0)
    {
        order = mOrder; // skipMarkers() may have changed mOrder
        for (uint32_t tick = 1; tick < firstTick; ++tick)
            skipTick();
        mOrder = order;
        return ZIRK_OK;
    }
    mOrder = mNextOrder = order;
    mHasStartedAtOrder = order > 0;
    if (mHasStartedAtOrder)
        mFlags &= ~LENGTH_EXACT;
    return ZIRK_OK;
}

void MusicSong::silenceAfterSeek()
{
    for (int i = 0; i < mVoices.count(); ++i)
        mVoices[i].isSilenced = mVoices[i].source && mVoices[i].source->isPlaying();
    for (const Owned<MusicSource> &source : mSources)
        source->stop();
}

void MusicSong::fadeOutNotes()
{
    for (const Owned<MusicSource> &source : mSources)
        if (source->isPlaying())
            source->fadeOut();
}

void MusicSong::renderTail()
{
    fadeOutNotes();
    render(mTail.beginFadeOut(), MusicTail::kFrames);
}

void MusicSong::loopFromOrder()
{
    std::fill_n(mVisited.get(), kMaxMusicOrders * kMaxMusicRows, uint8_t(0));
    mIsRepeatedRow = mFinished = mHasRestartedList = false;
    mNextOrder = mOrder;
    mNextRow = mRow;
    mTick = 0;
    mTickFramesLeft = mPosition = 0;
    mTime = 0;
}

// Called before a seek of the host, but not before the seek with which a loop returns to its start.
ZIRK_RESULT MusicSong::resetInternal()
{
    mTail.announceSeek();
    return ZIRK_OK;
}

// Seeks to a frame or an order. A seek forwards plays the song silently up to the target. A seek backwards does the
// same from the start of the song, and then silences the notes that began before the target.
ZIRK_RESULT MusicSong::setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT unit)
{
    const bool isLoop = mTail.discardAtSeek(); // false if the host seeks: see resetInternal()
    if (unit == ZIRK_TIMEUNIT_ORDER)
    {
        ZIRK_REQUIRE(position < uint32_t(mNumOrders), ZIRK_ERR_BAD_POSITION);
        return seekOrder(int(position));
    }
    ZIRK_REQUIRE(unit == ZIRK_TIMEUNIT_PCM, ZIRK_ERR_FORMAT);
    if (isLoop && !position && mHasStartedAtOrder && mIsPlaying && mustReportEnd())
    {
        loopFromOrder();
        return ZIRK_OK;
    }
    applyHostSpeed();
    const bool playsFromStart = position < currentFrame() || mHasStartedAtOrder;
    if (playsFromStart && isLoop)
        renderTail();
    if (playsFromStart)
        reset(false);
    while (mIsPlaying && currentFrame() < position)
    {
        if (!mTickFramesLeft)
            beginTick();
        const uint32_t frames = std::min(mTickFramesLeft, position - currentFrame());
        render(nullptr, frames);
        mTickFramesLeft -= frames;
    }
    if (playsFromStart)
        silenceAfterSeek();
    return ZIRK_OK;
}

// --- Functions that the host calls. Another thread may be decoding at the same time.

ZIRK_RESULT MusicSong::getLengthInternal(unsigned int *length, ZIRK_TIMEUNIT unit)
{
    if (unit == ZIRK_TIMEUNIT_ORDER)
        *length = uint32_t(mNumOrders);
    else if (unit == ZIRK_TIMEUNIT_ROW)
        *length = uint32_t(rowsAtOrder(mOrder));
    else if (unit == ZIRK_TIMEUNIT_PATTERN)
        *length = uint32_t(mPatterns.count());
    return ZIRK_OK;
}

ZIRK_RESULT MusicSong::getPositionInternal(unsigned int *position, ZIRK_TIMEUNIT unit)
{
    *position = unit == ZIRK_TIMEUNIT_ORDER     ? uint32_t(mOrder)
                : unit == ZIRK_TIMEUNIT_ROW     ? uint32_t(mRow)
                : unit == ZIRK_TIMEUNIT_PATTERN ? mOrders[mOrder]
                                                : (applyHostSpeed(), currentFrame());
    return ZIRK_OK;
}

ZIRK_RESULT MusicSong::getMusicNumChannels(int *count)
{
    ZIRK_REQUIRE(count, ZIRK_ERR_BAD_ARGUMENT);
    *count = mChannels.count();
    return ZIRK_OK;
}

ZIRK_RESULT MusicSong::setMusicChannelVolume(int channel, float volume)
{
    ZIRK_REQUIRE(channel >= 0 && channel < mChannels.count() && volume >= 0 && volume <= 1, ZIRK_ERR_BAD_ARGUMENT);
    mHostVolumes[channel] = volume;
    return ZIRK_OK;
}

ZIRK_RESULT MusicSong::getMusicChannelVolume(int channel, float *volume)
{
    ZIRK_REQUIRE(channel >= 0 && channel < mChannels.count() && volume, ZIRK_ERR_BAD_ARGUMENT);
    *volume = mHostVolumes[channel];
    return ZIRK_OK;
}

ZIRK_RESULT MusicSong::setMusicSpeed(float speed)
{
    mSpeedFactor = speed;
    return ZIRK_OK;
}

ZIRK_RESULT MusicSong::getMusicSpeed(float *speed)
{
    *speed = mSpeedFactor;
    return ZIRK_OK;
}
