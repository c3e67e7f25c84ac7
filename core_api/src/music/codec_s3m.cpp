// Reads and plays S3M modules. The layout of the file is in codec_s3m.h. For cells, ticks and periods, see
// music/tracker.h.
#include "music/codec_s3m.h"

#include "file/file.h"

#include <algorithm>

constexpr int kRows = 64;             // per pattern
constexpr int kMaxSamples = 255;      // a cell has one byte for the instrument
constexpr uint8_t kFirstMarker = 254; // in the list of orders, 254 and 255 are markers instead of patterns
constexpr uint8_t kNoteOff = 255;     // a value of MusicCell::note; the file has 254 there
constexpr int kSurround = 0xA4;       // this pan value means surround; it is played in the middle

const ZIRK_CODEC_DESCRIPTION_EX *CodecS3M::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        makeDescription<CodecS3M>("ZIRK S3M Codec", ZIRK_SOUND_TYPE_S3M);
    return &description;
}

// --- Reading

ZIRK_RESULT CodecS3M::openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    constexpr uint32_t kIdOffset = 44;
    mType = ZIRK_SOUND_TYPE_S3M;
    ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecS3M", __func__, "attempting to open as S3M..\n");
    ZIRK_REQUIRE_OK(requireId("CodecS3M", kIdOffset, "SCRM"));
    ModuleReader file;
    ZIRK_TRY(file.load(*mFile));
    ZIRK_TRY(load(file));
    return openSong(mode, exinfo);
}

ZIRK_RESULT CodecS3M::load(ModuleReader &file)
{
    constexpr int kPansFollow = 252;
    file.getName(mTitle, 28);
    file.seek(32);
    const int fileOrderCount = file.get<uint16_t>();
    const int instrumentCount = file.get<uint16_t>();
    const int patternCount = file.get<uint16_t>();
    const int flags = file.get<uint16_t>();
    const int version = file.get<uint16_t>() & 0xFFF; // of the tracker
    mMovesLoopStarts = mPlaysUpToOrder = true;
    // A flag tells whether the song has fast slides. Songs of one tracker version always have them.
    mHasFastSlides = flags & 0x40 || version == 0x12C;
    file.seek(48);
    mInitialGlobalVolume = std::min<int>(file.get<uint8_t>(), 64);
    mInitialSpeed = file.get<int8_t>();
    mInitialTempo = file.get<uint8_t>();
    const bool isStereo = file.get<uint8_t>() & 0x80;
    file.skip(1);
    const bool hasPans = file.get<uint8_t>() == kPansFollow;

    ZIRK_TRY(readChannels(file));
    ZIRK_TRY(readOrders(file, fileOrderCount));
    const uint32_t pointersOffset = file.position();
    if (hasPans)
    {
        file.skip(2 * uint32_t(instrumentCount + patternCount));
        // If bits 4 and 5 of a pan are 0, the channel keeps the pan that readChannels() has set.
        for (int channel : mChannelOfSetting)
            if (const int pan = file.get<uint8_t>(); channel >= 0 && pan & 0x30)
                mInitialPan[channel] = uint8_t((pan & 15) * 16);
    }
    if (!isStereo)
        std::fill_n(mInitialPan, mChannels.count(), uint8_t(128));

    // Seeks to an instrument or pattern. `index` is its index in the list of pointers, which begins with the
    // instruments. Returns false if the file doesn't contain it.
    const auto seekToRecord = [&](int index)
    {
        file.seek(pointersOffset + 2 * uint64_t(index));
        const uint32_t pointer = file.get<uint16_t>();
        file.seek(pointer * 16);
        return pointer != 0;
    };
    ZIRK_TRY(mSamples.resize(std::min(instrumentCount, kMaxSamples)));
    for (int i = 0; i < mSamples.count(); ++i)
        if (seekToRecord(i))
            ZIRK_TRY(readInstrument(file, i));
    const int highestPattern = *std::max_element(mOrders, mOrders + mNumOrders);
    ZIRK_TRY(createPatterns(highestPattern + 1));
    for (int i = 0; i <= highestPattern; ++i)
    {
        ZIRK_TRY(createCells(mPatterns[i], kRows));
        if (i < patternCount && seekToRecord(instrumentCount + i)) // otherwise the pattern is empty
            ZIRK_TRY(readPattern(file, mPatterns[i]));
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecS3M::readChannels(ModuleReader &file)
{
    file.seek(64);
    int count = 0;
    for (int &channel : mChannelOfSetting)
    {
        const int setting = file.get<uint8_t>();
        channel = setting < 16 ? count++ : -1;
        if (channel >= 0)
            mInitialPan[channel] = setting < 8 ? 0 : 255;
    }
    ZIRK_REQUIRE(count, ZIRK_ERR_FORMAT);
    ZIRK_TRY(createChannels<TrackerChannel>(count));
    ZIRK_TRY(createVoices<MusicVoice>(count));
    return tagChannels(mChannels.count());
}

ZIRK_RESULT CodecS3M::readOrders(ModuleReader &file, int count)
{
    mNumFileOrders = std::min(count, kMaxMusicOrders);
    const uint32_t endOfOrders = file.position() + uint32_t(count);
    for (int i = 0; i < mNumFileOrders; ++i)
    {
        const uint8_t order = file.get<uint8_t>();
        mIndexOfFileOrder[i] = uint8_t(mNumOrders);
        if (order < kFirstMarker)
            mOrders[mNumOrders++] = order;
    }
    file.seek(endOfOrders);
    return mNumOrders ? ZIRK_OK : ZIRK_ERR_FORMAT;
}

// The layout of an instrument: type (1 byte), file name (12), pointer to the data (3 bytes: the highest comes first,
// then the lower two), length, loop start and loop end (4 each), volume (1), unused (2), flags (1), rate (2), unused
// (14), name (28).
ZIRK_RESULT CodecS3M::readInstrument(ModuleReader &file, int index)
{
    constexpr int kSampled = 1; // other types are sounds of synthesizer chips, and stay silent
    enum
    {
        LOOP = 1,
        STEREO = 2,
        BITS_16 = 4
    };
    const int type = file.get<uint8_t>();
    file.skip(12);
    const uint64_t highByte = file.get<uint8_t>();
    const uint64_t dataOffset = (highByte << 16 | file.get<uint16_t>()) * 16;
    const uint32_t framesInHeader = file.get<uint32_t>();
    const uint32_t loopBegin = file.get<uint32_t>(), loopEnd = file.get<uint32_t>();
    const uint8_t volume = file.get<uint8_t>();
    file.skip(2);
    const int flags = file.get<uint8_t>();
    const uint32_t rate = file.get<uint16_t>();
    file.skip(14);
    ZIRK_TRY(tagSample(index, file.take(28)));

    MusicSample &sample = mSamples[index];
    sample.mVolume = volume;
    sample.mFileRate = rate;
    file.seek(dataOffset);
    const uint32_t sampleBytes = flags & BITS_16 ? 2 : 1, channels = flags & STEREO ? 2 : 1;
    const uint32_t availableFrames = type == kSampled ? file.bytesLeft() / (sampleBytes * channels) : 0;
    const uint32_t frameCount = file.limitFrames(std::min(framesInHeader, availableFrames), sampleBytes * channels);
    if (!frameCount)
        return ZIRK_OK;
    ZIRK_TRY(sample.allocate(sampleBytes == 2 ? ZIRK_SOUND_FORMAT_PCM16 : ZIRK_SOUND_FORMAT_PCM8, int(channels),
                             frameCount));
    const bool hasLoop = flags & LOOP && loopEnd > loopBegin && loopEnd - loopBegin > 2;
    sample.setLoop(hasLoop ? ZIRK_LOOP_NORMAL : 0, loopBegin, loopEnd - loopBegin);

    // The file contains first all samples of the left channel, then those of the right one. Samples are unsigned:
    // inverting the highest bit converts them to signed.
    for (uint32_t channel = 0; channel < channels; ++channel)
    {
        uint8_t *to = sample.data() + channel * sampleBytes;
        const std::span<const uint8_t> fileSamples = file.take(frameCount * sampleBytes);
        for (size_t i = 0; i < fileSamples.size(); i += sampleBytes, to += sampleBytes * channels)
        {
            if (sampleBytes == 2)
                to[0] = fileSamples[i];
            to[sampleBytes - 1] = fileSamples[i + sampleBytes - 1] ^ 0x80;
        }
    }
    return ZIRK_OK;
}

// A pattern contains its length (2 bytes) and the cells that are not empty. The first byte of a cell contains the
// channel in its lower 5 bits; the upper 3 bits are flags for the values that follow. A byte of 0 ends the row.
ZIRK_RESULT CodecS3M::readPattern(ModuleReader &file, MusicPattern &pattern)
{
    file.skip(2);
    for (int row = 0; row < kRows;)
    {
        ZIRK_REQUIRE(!file.isAtEnd(), ZIRK_ERR_FILE_EOF);
        const int firstByte = file.get<uint8_t>();
        if (!firstByte)
        {
            ++row;
            continue;
        }
        const int channel = mChannelOfSetting[firstByte & 31];
        MusicCell ignoredCell = {};
        MusicCell &cell = channel >= 0 ? cellAt(pattern, row, channel) : ignoredCell;
        if (firstByte & 0x20)
        {
            const int note = file.get<uint8_t>();
            cell.note = note == 254 ? kNoteOff : note == 255 ? 0 : uint8_t((note >> 4) * 12 + (note & 15) + 1);
            cell.instrument = file.get<uint8_t>();
        }
        if (firstByte & 0x40)
            cell.volume = uint8_t(file.get<uint8_t>() + 1);
        if (firstByte & 0x80)
        {
            cell.effect = file.get<uint8_t>();
            cell.parameter = file.get<uint8_t>();
        }
    }
    return ZIRK_OK;
}

// --- Playing

// The period of a note when this sample plays it. The table kMusicPeriods is for samples with 8363 Hz at middle C.
static int periodOf(int note, const MusicSample &sample)
{
    const uint32_t period = uint32_t(kMusicPeriods[std::clamp(note, 0, kMusicNotes - 1)]);
    return int(sample.mMiddleCRate ? period * 8363 / sample.mMiddleCRate : period);
}

void CodecS3M::updateVoice(TrackerChannel &channel)
{
    const MusicVoice &voice = voiceOf(channel);
    // The volume of the voice and that of the song are each 64 at most. If both are 64, the gain is 0.5.
    updateSource(channel, sampleOf(channel), float((voice.volume + voice.volumeDelta) * mGlobalVolume) * 0x1p-13f,
                 frequencyOf(voice.period + voice.periodDelta));
}

// The effects. Trackers show them as the letters A (1) to X (24).
enum
{
    SPEED = 1,
    JUMP,  // continues at another order
    BREAK, // ends the pattern, and continues at a row of the next order
    SLIDE_VOLUME,
    SLIDE_DOWN,
    SLIDE_UP,
    SLIDE_TO_NOTE,
    VIBRATO,
    TREMOR,
    ARPEGGIO,
    VIBRATO_AND_VOLUME,
    SLIDE_TO_NOTE_AND_VOLUME,
    OFFSET = 15, // starts the sample at a later frame
    RETRIGGER = 17,
    TREMOLO,
    EXTENDED,
    TEMPO,
    FINE_VIBRATO,
    GLOBAL_VOLUME,
    PAN = 24
};

static bool slidesToNote(const MusicCell &cell)
{
    return cell.effect == SLIDE_TO_NOTE || cell.effect == SLIDE_TO_NOTE_AND_VOLUME;
}

static bool hasNewNote(const MusicCell &cell)
{
    return cell.note && cell.note != kNoteOff;
}

// The parameter of a volume slide has two hexadecimal digits. On each tick of the row except the first one, x0 raises
// the volume by x, and 0y lowers it by y. xF and Fy do the same, but only on the first tick.
static int volumeChangeOnFirstTick(int parameter)
{
    const int up = parameter >> 4, down = parameter & 15;
    return down == 15 ? up : up == 15 ? -down : 0;
}
static int volumeChangeOnLaterTicks(int parameter)
{
    const int up = parameter >> 4, down = parameter & 15;
    return !down ? up : !up ? -down : 0;
}

static void restartModulation(TrackerChannel &channel)
{
    channel.tremor.count = 0;
    channel.vibrato.restart();
    channel.tremolo.restart();
}

void CodecS3M::startCell(TrackerChannel &channel, const MusicCell &cell, bool isAudible)
{
    if (cell.instrument)
        channel.instrument = cell.instrument - 1;
    if (hasNewNote(cell))
        channel.note = cell.note - 1;
    // The effect "slide to note" starts from the note that is playing. Without such a note, the new note starts at its
    // own pitch.
    const bool isSounding = canSlideNote(channel) && channel.voice->source && channel.voice->source->isPlaying();
    // If true, the playing note continues, and no new note starts.
    const bool keepsNote = slidesToNote(cell) && (isSounding || !hasNewNote(cell));
    MusicSample &sample = sampleOf(channel);
    MusicVoice &voice = hasNewNote(cell) ? voiceForNote(channel) : voiceOf(channel);
    const int previousPeriod = voice.period, previousVolume = voice.volume;
    endPreviousEffects(channel, voice, cell, TREMOLO);
    voice.update = MUSIC_FREQUENCY | MUSIC_VOLUME | MUSIC_PAN;
    if (hasNewNote(cell))
    {
        channel.notePeriod = periodOf(channel.note, sample);
        voice.pan = channel.initialPan;
        if (!keepsNote)
            voice.period = channel.notePeriod;
        voice.update |= MUSIC_START;
    }
    if (cell.instrument)
    {
        voice.volume = sample.mVolume;
        restartModulation(channel);
    }
    if (cell.volume)
        voice.volume = cell.volume - 1;
    if (cell.note == kNoteOff)
        voice.volume = 0;

    const int parameter = cell.parameter;
    switch (cell.effect)
    {
    case SPEED:
        mSpeed = parameter ? parameter : mSpeed;
        break;
    case JUMP:
        jumpToOrder(parameter < mNumFileOrders ? mIndexOfFileOrder[parameter] : 0);
        break;
    case BREAK:
        breakToRow(cell);
        break;
    case SLIDE_VOLUME:
    {
        const int slide = TrackerChannel::storeParameter(&channel.volumeSlide, parameter);
        changeVolume(voice, volumeChangeOnFirstTick(slide) + (mHasFastSlides ? volumeChangeOnLaterTicks(slide) : 0));
        break;
    }
    case SLIDE_DOWN:
    case SLIDE_UP:
    {
        const int slide = TrackerChannel::storeParameter(&channel.portamento, parameter);
        // Parameters from 0xF0 to 0xFF are fine slides. Those from 0xE0 to 0xEF are extra fine, with a quarter of the
        // step. Both only act on the first tick.
        const int step = slide >> 4 == 15 ? kSlideStep * (slide & 15) : slide >> 4 == 14 ? slide & 15 : 0;
        voice.period += cell.effect == SLIDE_DOWN ? step : -step;
        break;
    }
    case SLIDE_TO_NOTE:
        TrackerChannel::storeParameter(&channel.slideSpeed, parameter);
        break;
    case VIBRATO:
    case FINE_VIBRATO:
        channel.vibrato.set(cell);
        break;
    case TREMOR:
        channel.tremor.set(cell);
        tremor(channel, voice);
        break;
    case ARPEGGIO:
        TrackerChannel::storeParameter(&channel.arpeggio, parameter);
        break;
    case VIBRATO_AND_VOLUME:
    case SLIDE_TO_NOTE_AND_VOLUME:
        TrackerChannel::storeParameter(&channel.volumeSlide, parameter);
        break;
    case OFFSET:
        setStartOffset(256 * uint32_t(parameter), voice, sample);
        break;
    case RETRIGGER:
        channel.setRetrigger(cell);
        break;
    case TREMOLO:
        channel.tremolo.set(cell);
        break;
    case EXTENDED:
        startExtended(channel, voice, cell, previousPeriod, previousVolume);
        break;
    case TEMPO:
        if (parameter >= 32)
            setTempo(parameter);
        break;
    case GLOBAL_VOLUME:
        mGlobalVolume = std::min(parameter, 64);
        break;
    case PAN:
        voice.pan = parameter == kSurround ? 128 : 2 * parameter;
        break;
    }
    if (slidesToNote(cell))
        channel.slideTarget = channel.notePeriod;
    if (keepsNote)
        voice.update &= ~(MUSIC_START | MUSIC_FREQUENCY);
    if (isAudible)
        updateVoice(channel);
}

void CodecS3M::startExtended(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell, int previousPeriod,
                             int previousVolume)
{
    // Extended effects that work as in the other formats, each with its number in S3M modules.
    static constexpr uint8_t kSharedEffects[][2] = {{0x2, Extended::FINETUNE},     {0x3, Extended::VIBRATO_WAVE},
                                                    {0x4, Extended::TREMOLO_WAVE}, {0x8, Extended::COARSE_PAN},
                                                    {0xB, Extended::LOOP},         {0xE, Extended::DELAY_PATTERN}};
    constexpr int kStereoControl = 0xA; // an old effect that sets the pan: 8 is left, 0 is the middle, 7 is right
    for (const auto &[number, effect] : kSharedEffects)
        if (cell.high() == number)
            TrackerSong::startExtended(effect, cell.low(), channel, voice);
    if (cell.high() == kStereoControl)
        voice.pan = 16 * (cell.low() ^ 8);
    if (cell.high() == Extended::DELAY) // startDelayedNote() starts the note on a later tick
    {
        voice.period = previousPeriod;
        voice.volume = previousVolume;
        voice.update = 0;
    }
}

void CodecS3M::continueCell(TrackerChannel &channel, const MusicCell &cell)
{
    MusicVoice &voice = voiceOf(channel);
    voice.volumeDelta = voice.periodDelta = 0;
    voice.update = 0;
    switch (cell.effect)
    {
    case SLIDE_VOLUME:
        changeVolume(voice, volumeChangeOnLaterTicks(channel.volumeSlide));
        break;
    case SLIDE_DOWN:
        slidePitch(channel, voice, 1);
        break;
    case SLIDE_UP:
        slidePitch(channel, voice, -1);
        break;
    case SLIDE_TO_NOTE:
        slideToNote(channel, voice);
        break;
    case VIBRATO:
        vibrato(channel, voice);
        break;
    case TREMOR:
        tremor(channel, voice);
        break;
    case ARPEGGIO:
        if (channel.arpeggio)
        {
            const int semitones[] = {0, channel.arpeggio >> 4, channel.arpeggio & 15};
            const MusicSample &sample = sampleOf(channel);
            voice.periodDelta = periodOf(channel.note + semitones[mTick % 3], sample) - periodOf(channel.note, sample);
            voice.update = MUSIC_FREQUENCY;
        }
        break;
    case VIBRATO_AND_VOLUME:
        vibrato(channel, voice);
        changeVolume(voice, volumeChangeOnLaterTicks(channel.volumeSlide));
        break;
    case SLIDE_TO_NOTE_AND_VOLUME:
        slideToNote(channel, voice);
        changeVolume(voice, volumeChangeOnLaterTicks(channel.volumeSlide));
        break;
    case RETRIGGER:
        if (channel.retriggerInterval && mTick % channel.retriggerInterval == 0)
            retrigger(channel, voice);
        break;
    case TREMOLO:
        tremolo(channel, voice, channel.tremolo.waveform());
        break;
    case EXTENDED:
        if (cell.high() == Extended::CUT)
            cutNoteAt(cell.low(), voice);
        else if (cell.high() == Extended::DELAY && mTick == cell.low())
            startDelayedNote(channel, cell);
        break;
    case FINE_VIBRATO:
        vibrato(channel, voice, true);
        break;
    }
    updateVoice(channel);
}

void CodecS3M::startDelayedNote(TrackerChannel &channel, const MusicCell &cell)
{
    MusicVoice &voice = voiceForNote(channel);
    if (cell.instrument)
    {
        voice.volume = sampleOf(channel).mVolume;
        restartModulation(channel);
    }
    if (cell.volume)
        voice.volume = cell.volume - 1;
    voice.pan = channel.initialPan;
    voice.period = channel.notePeriod;
    voice.update = MUSIC_START;
}

void CodecS3M::slidePitch(TrackerChannel &channel, MusicVoice &voice, int direction)
{
    if (channel.portamento >= 0xE0) // a fine slide, which only acts on the first tick
        return;
    voice.period += direction * kSlideStep * channel.portamento;
    voice.update |= voice.period > 0 ? MUSIC_FREQUENCY : MUSIC_STOP;
}

void CodecS3M::retrigger(TrackerChannel &channel, MusicVoice &voice)
{
    voice.volume = retriggeredVolume(voice.volume, channel.retriggerAction);
    voice.pan = channel.initialPan;
    voice.period = channel.notePeriod;
    voice.update = MUSIC_START;
}
