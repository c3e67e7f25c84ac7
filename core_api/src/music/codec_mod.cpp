// Reads and plays MOD modules. For cells, ticks and periods, see music/tracker.h.
#include "music/codec_mod.h"

#include "file/file.h"
#include "music/mod_effects.h"

#include <algorithm>

constexpr uint32_t kSignatureOffset = 1080;
constexpr int kNumSamples = 31;
constexpr int kRowsPerPattern = 64;
constexpr int kOrdersInFile = 128;
constexpr int kMaxChannels = 32;
constexpr int kNotes = 108; // number of notes that a cell can contain
constexpr int kUnknownSignature = INT32_MIN;
// The file contains periods that are a quarter of those in kMusicPeriods. A quarter of a note's period is the period of
// the note two octaves higher. So the period of note n in the file is kMusicPeriods[n + kFilePeriodsStart].
constexpr int kFilePeriodsStart = 24;

const ZIRK_CODEC_DESCRIPTION_EX *CodecMOD::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        makeDescription<CodecMOD>("ZIRK MOD Codec", ZIRK_SOUND_TYPE_MOD);
    return &description;
}

// --- Reading

int CodecMOD::channelsFromSignature(const uint8_t *signature)
{
    for (const char *fourChannelSignature : {"M.K.", "M!K!", "FLT4"})
        if (hasId(signature, fourChannelSignature))
            return 4;
    // For any other character, the result is so low that openInternal() refuses the file.
    const auto digit = [](uint8_t c) { return c >= '0' && c <= '9' ? c - '0' : -1000; };
    if (hasId(signature + 2, "CH"))
        return 10 * digit(signature[0]) + digit(signature[1]);
    return hasId(signature + 1, "CHN") ? signature[0] - '0'
                                       : kUnknownSignature; // after the digits, 'A' stands for 17 channels
}

ZIRK_RESULT CodecMOD::openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    mType = ZIRK_SOUND_TYPE_MOD;
    ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecMOD", __func__, "attempting to open as MOD..\n");
    uint8_t signature[4];
    ZIRK_REQUIRE_OK(readId(kSignatureOffset, signature));
    const int channels = channelsFromSignature(signature);
    if (channels == kUnknownSignature)
        logWrongId("CodecMOD", "M.K.", " etc", signature);
    ZIRK_REQUIRE(channels > 0 && channels <= kMaxChannels, ZIRK_ERR_FORMAT);
    ModuleReader file;
    ZIRK_TRY(file.load(*mFile));
    ZIRK_TRY(load(file, channels));
    return openSong(mode, exinfo);
}

ZIRK_RESULT CodecMOD::load(ModuleReader &file, int channels)
{
    ZIRK_TRY(createChannels<TrackerChannel>(channels));
    ZIRK_TRY(createVoices<MusicVoice>(channels));
    ZIRK_TRY(tagChannels(mChannels.count()));
    mLoopsAtEnd = true;
    // The channels are left, right, right, left, and so on.
    for (int i = 0; i < channels; ++i)
        mInitialPan[i] = (i + 1) & 2 ? 255 : 0;

    file.getName(mTitle, 20);
    ZIRK_TRY(mSamples.resize(kNumSamples));
    for (int i = 0; i < kNumSamples; ++i)
    {
        uint8_t name[22];
        file.copy(name, sizeof(name));
        std::replace_if(
            name, std::end(name), [](uint8_t c) { return c < 0x20 || c > 0x7F; }, uint8_t(0));
        ZIRK_TRY(tagSample(i, name));
        ZIRK_TRY(readSampleHeader(file, mSamples[i]));
    }

    mNumOrders = file.get<uint8_t>();
    ZIRK_REQUIRE(mNumOrders, ZIRK_ERR_FORMAT);
    file.skip(1);
    file.copy(mOrders, kOrdersInFile); // if the song has more orders, the others are 0
    file.skip(4);
    // The file also contains the patterns of the orders after mNumOrders, which are never played.
    ZIRK_TRY(createPatterns(1 + *std::max_element(mOrders, mOrders + kOrdersInFile)));
    for (int i = 0; i < mPatterns.count(); ++i)
    {
        ZIRK_REQUIRE(file.bytesLeft() >= uint32_t(kRowsPerPattern * channels * 4), ZIRK_ERR_FILE_EOF);
        ZIRK_TRY(readPattern(file, mPatterns[i]));
    }
    readSamples(file);
    return ZIRK_OK;
}

ZIRK_RESULT CodecMOD::readSampleHeader(ModuleReader &file, MusicSample &sample)
{
    const uint32_t length = 2 * file.getBig<uint16_t>();
    const uint8_t finetune = file.get<uint8_t>();
    sample.mVolume = file.get<uint8_t>();
    uint32_t loopStart = file.getBig<uint16_t>();
    uint32_t loopLength = 2 * file.getBig<uint16_t>();
    if (2 * loopStart < length) // otherwise the loop start is in bytes, as some trackers write it
        loopStart *= 2;
    loopLength = std::min(loopLength, length - std::min(loopStart, length));

    if (length)
        ZIRK_TRY(sample.allocate(ZIRK_SOUND_FORMAT_PCM8, 1, length));
    sample.setLoop(loopLength > 2 ? ZIRK_LOOP_NORMAL : 0, loopStart, loopLength);
    ZIRK_TRY(finetuneToRate(finetune, &sample.mFileRate));
    return ZIRK_OK;
}

// Converts a period from a cell of the file to a note. Returns the lowest note whose period is not longer than
// `period`. Notes are counted from 1; 0 means that there is none.
static uint8_t noteOfPeriod(int period)
{
    const int *const filePeriods = kMusicPeriods + kFilePeriodsStart;
    const int *const foundPeriod =
        std::find_if(filePeriods, filePeriods + kNotes, [&](int filePeriod) { return period >= filePeriod; });
    return foundPeriod == filePeriods + kNotes ? 0 : uint8_t(foundPeriod - filePeriods + 1);
}

ZIRK_RESULT CodecMOD::readPattern(ModuleReader &file, MusicPattern &pattern)
{
    ZIRK_TRY(createCells(pattern, kRowsPerPattern));
    for (int row = 0; row < kRowsPerPattern; ++row)
        for (int channel = 0; channel < mChannels.count(); ++channel)
        {
            uint8_t bytes[4];
            file.copy(bytes, sizeof(bytes));
            cellAt(pattern, row, channel) = {.note = noteOfPeriod((bytes[0] & 15) << 8 | bytes[1]),
                                             .instrument = uint8_t((bytes[0] & 0xF0) | bytes[2] >> 4),
                                             .volume = 0,
                                             .effect = uint8_t(bytes[2] & 15),
                                             .parameter = bytes[3]};
        }
    return ZIRK_OK;
}

// Reads the data of all samples, which the file contains after the patterns. If the rest of the file is too short for
// the samples, some patterns of the list of orders are missing. Then the samples are at the end of the file.
void CodecMOD::readSamples(ModuleReader &file)
{
    uint32_t totalBytes = 0;
    for (const MusicSample &sample : mSamples)
        totalBytes += sample.mDataBytes;
    if (file.bytesLeft() < totalBytes && file.size() > totalBytes + kSignatureOffset)
        file.seek(file.size() - totalBytes);
    for (MusicSample &sample : mSamples)
        file.copy(sample.data(), sample.mDataBytes);
}

// --- Playing

// Returns the period of a note. Notes are counted from 1. The period depends on the tuning of the sample.
static int periodOf(int note, const MusicSample &sample)
{
    return int(uint32_t(kMusicPeriods[std::clamp(note - 1, 0, kMusicNotes - 1)]) * 8363 / sample.mMiddleCRate);
}

void CodecMOD::updateVoice(TrackerChannel &channel)
{
    const MusicVoice &voice = voiceOf(channel);
    updateSource(channel, sampleOf(channel), float(voice.volume + voice.volumeDelta) / 128,
                 frequencyOf(voice.period + voice.periodDelta));
}

void CodecMOD::startNote(TrackerChannel &channel, MusicVoice &voice)
{
    voice.pan = channel.initialPan;
    voice.period = channel.notePeriod;
    voice.update |= MUSIC_START;
}

static bool slidesToNote(const MusicCell &cell)
{
    return cell.effect == SLIDE_TO_NOTE || cell.effect == SLIDE_TO_NOTE_AND_VOLUME;
}

void CodecMOD::startCell(TrackerChannel &channel, const MusicCell &cell, bool isAudible)
{
    if (cell.instrument)
        channel.instrument = cell.instrument - 1;
    // If true, the playing note slides to the pitch of the new note, and no new note starts. If no note is playing, the
    // new note starts at its own pitch.
    const bool keepsNote = slidesToNote(cell) && (canSlideNote(channel) || !cell.note);
    MusicSample &sample = sampleOf(channel);
    MusicVoice &voice = cell.note ? voiceForNote(channel) : voiceOf(channel);
    const int previousPeriod = voice.period, previousVolume = voice.volume;
    endPreviousEffects(channel, voice, cell, TREMOLO);
    voice.update = MUSIC_FREQUENCY | MUSIC_VOLUME | MUSIC_PAN;
    if (cell.note)
    {
        channel.note = cell.note;
        channel.notePeriod = periodOf(cell.note, sample);
        channel.vibrato.restart();
        channel.tremolo.restart();
        const int currentPeriod = voice.period;
        startNote(channel, voice);
        if (keepsNote)
            voice.period = currentPeriod;
    }
    if (cell.instrument)
        voice.volume = sample.mVolume;

    const int parameter = cell.parameter;
    switch (cell.effect)
    {
    case SLIDE_TO_NOTE:
        TrackerChannel::storeParameter(&channel.slideSpeed, parameter);
        [[fallthrough]];
    case SLIDE_TO_NOTE_AND_VOLUME:
        channel.slideTarget = channel.notePeriod;
        if (keepsNote)
            voice.update &= ~(MUSIC_START | MUSIC_FREQUENCY);
        break;
    case VIBRATO:
        channel.vibrato.set(cell);
        break;
    case TREMOLO:
        channel.tremolo.set(cell);
        voice.update &= ~MUSIC_VOLUME; // the last volume is heard until the next tick
        break;
    case PAN:
        voice.pan = 2 * parameter;
        break;
    case OFFSET:
        TrackerChannel::storeParameter(&channel.offset, parameter);
        if (cell.note)
            voice.startOffset = std::min(256u * channel.offset, std::max(sample.end(), 1u) - 1);
        break;
    case JUMP:
        jumpToOrder(parameter);
        break;
    case VOLUME:
        voice.volume = parameter;
        break;
    case BREAK:
        breakToRow(cell);
        break;
    case EXTENDED:
        startExtended(channel, voice, cell, previousPeriod, previousVolume);
        break;
    case SPEED:
        setSpeedOrTempo(parameter);
        break;
    }
    if (isAudible)
        updateVoice(channel);
}

void CodecMOD::startExtended(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell, int previousPeriod,
                             int previousVolume)
{
    const int value = cell.low();
    switch (cell.high())
    {
    case Extended::FINE_UP:
        voice.period -= kSlideStep * value;
        break;
    case Extended::FINE_DOWN:
        voice.period += kSlideStep * value;
        break;
    case Extended::FINE_VOLUME_UP:
        raiseVolume(voice, value);
        break;
    case Extended::FINE_VOLUME_DOWN:
        slideVolume(voice, -value);
        break;
    case Extended::DELAY: // continueExtended() starts the note on a later tick
        voice.period = previousPeriod;
        voice.volume = previousVolume;
        voice.update = 0;
        break;
    default:
        TrackerSong::startExtended(cell.high(), value, channel, voice);
        break;
    }
}

void CodecMOD::continueCell(TrackerChannel &channel, const MusicCell &cell)
{
    MusicVoice &voice = voiceOf(channel);
    voice.volumeDelta = voice.periodDelta = 0;
    voice.update = 0;
    const int periodStep = kSlideStep * cell.parameter;
    switch (cell.effect)
    {
    case ARPEGGIO:
        if (cell.parameter)
        {
            const int semitones = mTick % 3 == 1 ? cell.high() : mTick % 3 == 2 ? cell.low() : 0;
            const MusicSample &sample = sampleOf(channel);
            voice.periodDelta = periodOf(channel.note + semitones, sample) - periodOf(channel.note, sample);
            voice.update = MUSIC_FREQUENCY;
        }
        break;
    case SLIDE_UP:
        voice.period = std::max(voice.period - periodStep, kShortestPeriod);
        voice.update = MUSIC_FREQUENCY;
        break;
    case SLIDE_DOWN:
        voice.period += periodStep;
        voice.update = MUSIC_FREQUENCY;
        break;
    case SLIDE_TO_NOTE:
        slideToNote(channel, voice);
        break;
    case SLIDE_TO_NOTE_AND_VOLUME:
        slideToNote(channel, voice);
        slideVolume(voice, slideStep(cell.parameter));
        break;
    case VIBRATO:
        vibrato(channel, voice);
        break;
    case VIBRATO_AND_VOLUME:
        vibrato(channel, voice);
        slideVolume(voice, slideStep(cell.parameter));
        break;
    case TREMOLO:
        tremolo(channel, voice, tremoloWaveform(channel));
        break;
    case SLIDE_VOLUME:
        slideVolume(voice, slideStep(cell.parameter));
        break;
    case EXTENDED:
        continueExtended(channel, voice, cell);
        break;
    }
    updateVoice(channel);
}

void CodecMOD::continueExtended(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell)
{
    const int value = cell.low();
    switch (cell.high())
    {
    case Extended::RETRIGGER:
        if (value && mTick % value == 0)
            voice.update = MUSIC_START;
        break;
    case Extended::CUT:
        cutNoteAt(value, voice);
        break;
    case Extended::DELAY:
        if (mTick == value)
        {
            MusicVoice &delayedVoice = voiceForNote(channel);
            if (cell.instrument)
                delayedVoice.volume = sampleOf(channel).mVolume;
            startNote(channel, delayedVoice);
        }
        break;
    }
}
