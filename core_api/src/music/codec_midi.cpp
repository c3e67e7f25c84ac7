// Opens and plays MIDI files. music/codec_midi.h explains the steps in which a song is rendered.
#include "music/codec_midi.h"
#include "core/systemcore.h"
#include "dsp/mix_kernels.h"
#include "file/file.h"
#include "runtime/convert.h"
#include "runtime/strings.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

constexpr uint32_t kHeaderBytes = 14;
constexpr uint32_t kDefaultTempo = 500000; // microseconds per quarter note
constexpr int kDefaultVoices = 64;
constexpr int kMaxVoices = 2048; // one for each key of each channel: 16 * 128

#define CODEC_LOG(level, ...) ZIRK_LOG(level, "CodecMIDI", __func__, __VA_ARGS__)

const ZIRK_CODEC_DESCRIPTION_EX *CodecMIDI::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = []
    {
        ZIRK_CODEC_DESCRIPTION_EX d =
            describeCodec<CodecMIDI>("ZIRK MIDI Codec", ZIRK_SOUND_TYPE_MIDI, ZIRK_TIMEUNIT_PCM);
        d.defaultasstream = 1;
        return d;
    }();
    return &description;
}

// --- Opening

ZIRK_RESULT CodecMIDI::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    mType = ZIRK_SOUND_TYPE_MIDI;
    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "attempting to open as MIDI..\n");
    uint8_t header[kHeaderBytes] = {};
    const ZIRK_RESULT result = mFile->read(header, 1, sizeof(header), nullptr);
    ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF, result);
    if (!hasId(header, "MThd"))
    {
        logWrongId("CodecMIDI", "HThd", "", header);
        return ZIRK_ERR_FORMAT;
    }
    mDivision = uint16_t(bigEndian<2>(header + 12));
    ZIRK_REQUIRE(mDivision & (isSMPTE() ? 0xFF : 0xFFFF), ZIRK_ERR_FORMAT);
    const int voiceCount = exinfo && exinfo->maxpolyphony > 0 ? exinfo->maxpolyphony : kDefaultVoices;
    if (exinfo && exinfo->minmidigranularity)
        mMinStepSamples = exinfo->minmidigranularity;

    const ZIRK_RESULT bankResult = acquireBank(exinfo);
    ZIRK_REQUIRE(bankResult == ZIRK_OK, bankResult);
    ZIRK_TRY(mData.load(*mFile));
    ZIRK_TRY(readTracks());
    ZIRK_TRY(createVoices(std::min(voiceCount, kMaxVoices)));

    mWaveFormat = {};
    mWaveFormat.format = exinfo && bytesPerSample(exinfo->format) ? exinfo->format : ZIRK_SOUND_FORMAT_PCMFLOAT;
    mWaveFormat.channels = 2;
    mWaveFormat.frequency = mSystem->mDSPSampleRate;
    waveformat = &mWaveFormat;
    for (int i = 0; i < kChannels; ++i)
        mChannels[i].init(this, i + 1);
    reset();
    ZIRK_TRY(scanEvents());
    mFlags |= IN_MEMORY;
    if (exinfo && exinfo->length == kUnknownLength)
        mWaveFormat.lengthpcm = kUnknownLength;
    reset();
    return ZIRK_OK;
}

// Opens the bank that the host has set (dlsname), or the standard bank of Windows.
ZIRK_RESULT CodecMIDI::acquireBank(const ZIRK_CREATESOUNDEXINFO *exinfo)
{
    const bool ignoreHostFileCallbacks = exinfo && exinfo->ignoresetfilesystem;
    if (exinfo && exinfo->dlsname)
        return DLSBank::acquire(mSystem, exinfo->dlsname, ignoreHostFileCallbacks, &mBank);
    const char *const windowsFolder = std::getenv("windir");
    ZIRK_RESULT result = ZIRK_ERR_PLUGIN_NEEDS_RESOURCE;
    for (const char *bankPath : {"/system32/drivers/gm.dls", "/system32/drivers/etc/gm.dls"})
    {
        char fileName[512];
        if (!windowsFolder || result != ZIRK_ERR_PLUGIN_NEEDS_RESOURCE)
            break;
        ZIRK_snprintf(fileName, sizeof(fileName), "%s%s", windowsFolder, bankPath);
        result = DLSBank::acquire(mSystem, fileName, true, &mBank);
    }
    return result;
}

// Finds the tracks in the file. A truncated track plays as far as possible.
ZIRK_RESULT CodecMIDI::readTracks()
{
    mData.seek(kHeaderBytes);
    while (mData.bytesLeft() > 8)
    {
        const std::span<const uint8_t> id = mData.take(4);
        const uint32_t chunkBytes = mData.getBig<uint32_t>();
        CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "chunk: id %c%c%c%c size %d\n", id[0], id[1], id[2], id[3], int(chunkBytes));
        const std::span<const uint8_t> events = mData.take(chunkBytes);
        CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "offset = %d / %d\n", int(mData.position()), int(mData.size() - 8));
        if (!hasId(id.data(), "MTrk"))
            continue;
        CodecMIDITrack *track = nullptr;
        ZIRK_TRY(mTracks.pushBack(&track));
        track->init(this, mTracks.count() - 1, events);
    }
    for (CodecMIDITrack &track : mTracks)
        ZIRK_TRY(mTracksByNextTick.pushBack(&track));
    return mTracks.isEmpty() ? ZIRK_ERR_FORMAT : ZIRK_OK;
}

ZIRK_RESULT CodecMIDI::createVoices(int count)
{
    ZIRK_TRY(mVoices.resize(count));
    for (Owned<CodecMIDIVoice> &voice : mVoices)
    {
        voice = make<CodecMIDIVoice>(mSystem);
        ZIRK_REQUIRE(voice, ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(mFreeVoices.pushFront(voice.get()));
    }
    return ZIRK_OK;
}

// The order of the heap mTracksByNextTick.
static bool isLater(const CodecMIDITrack *a, const CodecMIDITrack *b)
{
    return a->nextTick() != b->nextTick() ? a->nextTick() > b->nextTick() : a > b;
}

void CodecMIDI::processNextTrack(MIDIPass pass)
{
    std::pop_heap(mTracksByNextTick.begin(), mTracksByNextTick.end(), isLater);
    mTracksByNextTick.last()->process(pass);
    std::push_heap(mTracksByNextTick.begin(), mTracksByNextTick.end(), isLater);
}

ZIRK_RESULT CodecMIDI::scanEvents()
{
    mNeededWaves = makeArray<bool>(uint64_t(mBank->waves().count()));
    ZIRK_REQUIRE(mNeededWaves, ZIRK_ERR_NO_MEMORY);
    for (double tick = nextTick(); tick < INFINITY; tick = nextTick())
    {
        mScannedMs += (tick - mEndTick) * mMsPerTick;
        mEndTick = tick;
        processNextTrack(MIDIPass::SCAN);
    }
    const double songSamples = mScannedMs * 0.001 * mWaveFormat.frequency;
    mWaveFormat.lengthpcm = uint32_t(std::clamp(songSamples, 1.0, double(kUnknownLength - 1)));
    mBank->loadWaves(mNeededWaves.get());
    mNeededWaves.reset();
    int instrumentIndex = 0; // log all instruments of the bank, because notes of other instruments are silent
    for (const DLSInstrument &instrument : mBank->instruments())
        CODEC_LOG(ZIRK_DEBUG_LEVEL_LOG, "%3d: %-20s: Bank %08x Program %4d\n", instrumentIndex++, instrument.getName(),
                  instrument.bank, int(instrument.program));
    return addChannelTags();
}

ZIRK_RESULT CodecMIDI::addChannelTags()
{
    uint32_t usedChannels = 0, channelMask = 0;
    for (int i = 0; i < kChannels; ++i)
    {
        usedChannels += mChannels[i].isInUse();
        channelMask |= uint32_t(mChannels[i].isInUse()) << i;
    }
    const auto addTag = [&](const char *name, uint32_t value)
    { return metaData(ZIRK_TAGTYPE_ENGINE, name, &value, sizeof(value), ZIRK_TAGDATATYPE_INT, false); };
    ZIRK_TRY(addTag("Number of channels", usedChannels));
    return addTag("Channel mask", channelMask);
}

void CodecMIDI::addText(const char *name, std::span<const uint8_t> text, bool withTime)
{
    metaData(ZIRK_TAGTYPE_MIDI, name, text.data(), uint32_t(text.size()), ZIRK_TAGDATATYPE_STRING, false);
    const uint32_t positionMs = saturate<uint32_t>(mScannedMs);
    if (withTime)
        metaData(ZIRK_TAGTYPE_MIDI, "Text (Time Ms)", &positionMs, sizeof(positionMs), ZIRK_TAGDATATYPE_INT, false);
}

ZIRK_RESULT CodecMIDI::closeInternal()
{
    if (mBank)
        mBank->release();
    mBank = nullptr;
    return ZIRK_OK;
}

// --- Time

void CodecMIDI::setTempo(uint32_t tempo)
{
    if (!tempo)
        return;
    mTempo = tempo;
    calculateTiming();
}

void CodecMIDI::calculateTiming()
{
    const float previousSpeed = std::exchange(mAppliedSpeed, mSpeed);
    const double endOfStep = double(mPosition + mStepSamplesLeft) * double(previousSpeed) / double(mAppliedSpeed);
    mPosition = saturate<uint32_t>(endOfStep - mStepSamplesLeft + 0.5);
    if (mAppliedSpeed != 1)
        mFlags &= ~LENGTH_EXACT;
    const int framesPerSecond = -int8_t(mDivision >> 8); // of the film; 29 stands for 29.97
    const double ticksPerSecond = isSMPTE()
                                      ? (framesPerSecond == 29 ? 30000 / 1001.0 : framesPerSecond) * (mDivision & 0xFF)
                                      : mDivision * 1e6 / mTempo;
    mMsPerTick = 1000 / (ticksPerSecond * double(mAppliedSpeed));
    mSamplesPerTick = mSystem->mDSPSampleRate * mMsPerTick * 0.001;
}

void CodecMIDI::reset()
{
    for (CodecMIDITrack &track : mTracks)
        track.reset();
    std::make_heap(mTracksByNextTick.begin(), mTracksByNextTick.end(), isLater);
    for (CodecMIDIChannel &channel : mChannels)
    {
        while (CodecMIDIVoice *const voice = channel.mVoices.first())
            freeVoice(voice);
        channel.reset();
    }
    for (const Owned<CodecMIDIVoice> &voice : mVoices)
        voice->silence();
    mTick = 0;
    mStepSamplesLeft = 0;
    mPosition = 0;
    setTempo(kDefaultTempo);
}

// --- Playing

const DLSInstrument *CodecMIDI::findInstrument(uint32_t bank, uint32_t program) const
{
    for (const DLSInstrument &instrument : mBank->instruments())
        if (instrument.bank == bank && instrument.program == program)
            return &instrument;
    return nullptr;
}

CodecMIDIVoice *CodecMIDI::takeVoice()
{
    if (mFreeVoices.isEmpty())
    {
        CodecMIDIVoice *voiceToSteal = nullptr;
        float lowestLevel = INFINITY;
        for (const Owned<CodecMIDIVoice> &voice : mVoices)
        {
            const float level = voice->loudness();
            const bool isBetterToSteal = !voiceToSteal || voice->isFading() > voiceToSteal->isFading() ||
                                         (voice->isFading() == voiceToSteal->isFading() && level < lowestLevel);
            if (isBetterToSteal)
            {
                voiceToSteal = voice.get();
                lowestLevel = level;
            }
        }
        freeVoice(voiceToSteal);
    }
    CodecMIDIVoice *const voice = mFreeVoices.first();
    IntrusiveList<CodecMIDIVoice>::unlink(voice);
    return voice;
}

void CodecMIDI::freeVoice(CodecMIDIVoice *voice)
{
    voice->stop();
    IntrusiveList<CodecMIDIVoice>::unlink(voice);
    mFreeVoices.pushFront(voice);
}

void CodecMIDI::update(MIDIPass pass)
{
    if (mAppliedSpeed != mSpeed)
        calculateTiming();
    // Half a sample of tolerance, because mTick is a sum of rounded numbers.
    while (nextTick() <= mTick + 0.5 / mSamplesPerTick)
        processNextTrack(pass);

    mSamplesOfStep = std::max(saturate<uint32_t>(mSamplesPerTick + 0.5), mMinStepSamples);
    const double stepMs = mSamplesOfStep * 1000.0 / mSystem->mDSPSampleRate;
    forEachNote(
        [&](CodecMIDIVoice *voice)
        {
            if (!voice->update(stepMs))
                freeVoice(voice);
        });
    mTick += mSamplesOfStep / mSamplesPerTick;
    mStepSamplesLeft = mSamplesOfStep;
    if (!has(LENGTH_EXACT) && mTick > mEndTick) // the last step must end where the song ends
        mStepSamplesLeft -= std::min(saturate<uint32_t>((mTick - mEndTick) * mSamplesPerTick), mSamplesOfStep - 1);
}

template <class Visit> void CodecMIDI::forEachNote(Visit visit)
{
    for (CodecMIDIChannel &channel : mChannels)
        for (auto nextVoice = channel.mVoices.begin(); nextVoice != channel.mVoices.end();)
        {
            CodecMIDIVoice *const voice = *nextVoice;
            ++nextVoice; // first, because `visit` may remove the voice from the list
            visit(voice);
        }
}

void CodecMIDI::render(float *mix, uint32_t frames)
{
    std::fill_n(mix, 2 * frames, 0.0f);
    forEachNote([&](CodecMIDIVoice *voice) { voice->mix(mix, mScratch, frames); });
    // Free voices may still be fading out a note that ended at the start of this step.
    if (mSamplesOfStep - mStepSamplesLeft < MusicSource::kRampFrames)
        for (CodecMIDIVoice *voice : mFreeVoices)
            voice->mix(mix, mScratch, frames);
}

void CodecMIDI::renderTail()
{
    float *const tail = mTail.beginFadeOut();
    forEachNote([](CodecMIDIVoice *voice) { voice->stop(); });
    for (const Owned<CodecMIDIVoice> &voice : mVoices)
        voice->mix(tail, mScratch, MusicTail::kFrames);
}

// If the exact length is known, the caller stops reading at the end of the song. Otherwise this function returns
// ZIRK_ERR_FILE_EOF there.
ZIRK_RESULT CodecMIDI::advance(uint8_t *out, uint32_t samples, MIDIPass pass, uint32_t *framesDone)
{
    for (*framesDone = 0; samples;)
    {
        ZIRK_REQUIRE(mStepSamplesLeft || has(LENGTH_EXACT) || mTick < mEndTick, ZIRK_ERR_FILE_EOF);
        if (!mStepSamplesLeft)
            update(pass);
        uint32_t frames = std::min(samples, mStepSamplesLeft);
        if (out)
        {
            frames = std::min(frames, kBlockFrames);
            render(mMix, frames);
            mTail.mixInto(mMix, frames);
            ZIRK_TRY(convertPCM(out, mMix, mWaveFormat.format, ZIRK_SOUND_FORMAT_PCMFLOAT, 2 * frames, 1, 1, false, 1));
            out += frames * bytesPerFrame(mWaveFormat);
        }
        else
            forEachNote([&](CodecMIDIVoice *voice) { voice->skip(frames); });
        samples -= frames;
        mStepSamplesLeft -= frames;
        mPosition += frames;
        *framesDone += frames;
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecMIDI::readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead)
{
    return advance(static_cast<uint8_t *>(buffer), samples, MIDIPass::PLAY, samplesRead);
}

ZIRK_RESULT CodecMIDI::resetInternal()
{
    mTail.announceSeek();
    return ZIRK_OK;
}

ZIRK_RESULT CodecMIDI::setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT)
{
    const bool isLoop = mTail.discardAtSeek();
    if (mAppliedSpeed != mSpeed)
        calculateTiming();
    if (position == mPosition)
        return ZIRK_OK;
    const bool goesBack = position < mPosition;
    if (goesBack)
    {
        if (isLoop)
            renderTail();
        reset();
    }
    uint32_t skippedFrames = 0;
    const ZIRK_RESULT result = advance(nullptr, position - mPosition, MIDIPass::SEEK, &skippedFrames);
    for (const Owned<CodecMIDIVoice> &voice : mVoices)
        voice->stopFadingSources();
    if (goesBack && isLoop) // notes that are playing at the target fade in while the old ones fade out
        forEachNote([](CodecMIDIVoice *voice) { voice->fadeIn(); });
    return result;
}

ZIRK_RESULT CodecMIDI::getPositionInternal(unsigned int *position, ZIRK_TIMEUNIT)
{
    if (mAppliedSpeed != mSpeed)
        calculateTiming();
    *position = mPosition;
    return ZIRK_OK;
}

// --- Functions that the host calls

ZIRK_RESULT CodecMIDI::getMusicNumChannels(int *count)
{
    *count = int(std::count_if(std::begin(mChannels), std::end(mChannels),
                               [](const CodecMIDIChannel &channel) { return channel.isInUse(); }));
    return ZIRK_OK;
}

ZIRK_RESULT CodecMIDI::setMusicChannelVolume(int channel, float volume)
{
    ZIRK_REQUIRE(channel >= 0 && channel < kChannels && volume >= 0 && volume <= 1, ZIRK_ERR_BAD_ARGUMENT);
    mChannels[channel].mVolume = volume;
    return ZIRK_OK;
}

ZIRK_RESULT CodecMIDI::getMusicChannelVolume(int channel, float *volume)
{
    ZIRK_REQUIRE(channel >= 0 && channel < kChannels, ZIRK_ERR_BAD_ARGUMENT);
    *volume = mChannels[channel].mVolume;
    return ZIRK_OK;
}

ZIRK_RESULT CodecMIDI::setMusicSpeed(float speed)
{
    mSpeed = speed;
    return ZIRK_OK;
}

ZIRK_RESULT CodecMIDI::getMusicSpeed(float *speed)
{
    *speed = mSpeed;
    return ZIRK_OK;
}
