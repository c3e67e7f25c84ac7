// Reads the files of IT modules. music/music.h explains patterns and orders.
#include "music/codec_it.h"

#include "file/file.h"
#include "music/it_compression.h"
#include "runtime/strings.h"

#include <algorithm>

#define CODEC_LOG(level, ...) ZIRK_LOG(level, "CodecIT", __func__, __VA_ARGS__)

// The highest number of instruments, samples or patterns. Their numbers have one byte in cells and orders.
constexpr int kMaxRecords = 256;
constexpr int kDefaultVoices = 64; // if the host doesn't set `maxpolyphony`
constexpr int kMaxVoices = 4096;

constexpr uint8_t kMiddlePan = 32;
constexpr uint8_t kSurroundPan = 100; // means surround; the channel is played in the middle
constexpr uint32_t kMidiSettingsBytes = 4896;
// From this version on, compressed samples may be double delta: differences of differences.
constexpr uint16_t kDoubleDeltaVersion = 0x215;

// The bits of Header::flags.
enum SongFlag : uint16_t
{
    SONG_INSTRUMENTS = 0x4,
    SONG_LINEAR = 0x8, // see ITPitch
    SONG_OLD_EFFECTS = 0x10,
    SONG_OWN_PORTAMENTO = 0x20,
    SONG_MIDI = 0x80, // the file contains MIDI settings
    SONG_WIDE_FILTER = 0x1000
};

// The bits of the field `flags` of a sample.
enum SampleFlag : uint8_t
{
    SAMPLE_16BIT = 0x2,
    SAMPLE_STEREO = 0x4,
    SAMPLE_COMPRESSED = 0x8,
    SAMPLE_LOOP = 0x10,
    SAMPLE_BIDIRECTIONAL = 0x40
};

// The bits of the field `convertFlags` of a sample: how its data must be converted.
enum ConvertFlag : uint8_t
{
    CONVERT_SIGNED = 0x1,
    CONVERT_DELTA = 0x4 // double delta, if the sample is compressed; ignored otherwise
};

const ZIRK_CODEC_DESCRIPTION_EX *CodecIT::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = makeDescription<CodecIT>("ZIRK IT Codec", ZIRK_SOUND_TYPE_IT);
    return &description;
}

// --- The file contains: a header, the orders, tables with the file offsets of instruments, samples and patterns,
// optional data of editors, and then the instruments, samples and patterns.

struct CodecIT::Header
{
    char id[4]; // IMPM
    char name[26];
    uint16_t highlight; // not used
    // How many orders, instruments, samples and patterns the file contains.
    uint16_t orders;
    uint16_t instruments;
    uint16_t samples;
    uint16_t patterns;
    uint16_t version;
    uint16_t compatibleVersion; // the oldest version of the tracker that can read the file
    uint16_t flags;
    uint16_t special; // not used
    uint8_t globalVolume;
    uint8_t mixingVolume;
    uint8_t speed;
    uint8_t tempo;
    uint8_t separation; // not used
    uint8_t pitchWheel; // not used
    uint16_t messageLength;
    uint32_t messageOffset;
    uint32_t reserved;
    uint8_t pan[kMaxMusicChannels]; // 0 to 64; if bit 7 is set, the channel is off
    uint8_t volume[kMaxMusicChannels];
};

// A table with the file offsets of all instruments, all samples, or all patterns.
struct CodecIT::Offsets
{
    uint32_t at[kMaxRecords] = {}; // 0: this element doesn't exist in the file
    int count = 0;

    // `statedCount` is the number of elements that the header states.
    void read(ModuleReader &file, uint16_t statedCount)
    {
        count = std::min<int>(statedCount, kMaxRecords);
        file.copy(at, 4 * uint32_t(count));
        file.skip(4 * uint32_t(statedCount - count));
    }
    // Returns the lowest offset in the table, or `end` if `end` is lower.
    uint32_t first(uint32_t end) const
    {
        for (uint32_t offset : at)
            end = offset ? std::min(end, offset) : end;
        return end;
    }
};

ZIRK_RESULT CodecIT::openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "attempting to open as IT..\n");
    mType = ZIRK_SOUND_TYPE_IT;
    uint8_t id[4] = {};
    ZIRK_REQUIRE(mFile->has(File::SEEKABLE), ZIRK_ERR_FORMAT);
    ZIRK_TRY(mFile->seek(0, SEEK_FROM_START));
    mFile->read(id, 1, sizeof id, nullptr);
    if (!hasId(id, "IMPM"))
    {
        logWrongId("CodecIT", "IMPM", " etc", id);
        return ZIRK_ERR_FORMAT;
    }

    ModuleReader file;
    ZIRK_TRY(file.load(*mFile));
    ZIRK_REQUIRE_OK(readSong(file));
    const int polyphony =
        exinfo && exinfo->maxpolyphony > 0 ? std::min(exinfo->maxpolyphony, kMaxVoices) : kDefaultVoices;
    ZIRK_TRY(createChannels<ITChannel>(kMaxMusicChannels));
    ZIRK_TRY(createVoices<ITVoice>(polyphony));
    ZIRK_TRY(mOutputs.resize(2 * polyphony));
    ZIRK_TRY(openSong(mode, exinfo));
    ZIRK_TRY(mEffectSlots.connect(mBlockLength));
    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "done.\n");
    return ZIRK_OK;
}

ZIRK_RESULT CodecIT::readSong(ModuleReader &file)
{
    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "read song information..\n");
    const Header header = file.get<Header>();
    readSettings(header);
    file.seek(offsetof(Header, name));
    file.getName(mTitle, sizeof header.name);
    file.seek(sizeof(Header));
    int numPatterns = readOrders(file, header.orders);

    Offsets instrumentOffsets, sampleOffsets, patternOffsets;
    instrumentOffsets.read(file, header.instruments);
    sampleOffsets.read(file, header.samples);
    patternOffsets.read(file, header.patterns);
    const uint32_t messageStart = header.messageLength && header.messageOffset ? header.messageOffset : file.size();
    ZIRK_TRY(readExtensions(file, header.flags & SONG_MIDI,
                            instrumentOffsets.first(sampleOffsets.first(patternOffsets.first(messageStart)))));
    ZIRK_TRY(readMessage(file, header.messageOffset, header.messageLength));
    ZIRK_TRY(tagChannels(kMaxMusicChannels));

    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "read instrument information..\n");
    ZIRK_TRY(mInstruments.resize(instrumentOffsets.count));
    for (int i = 0; i < instrumentOffsets.count; ++i)
    {
        file.seek(instrumentOffsets.at[i]);
        ZIRK_REQUIRE_OK(readInstrument(file, &mInstruments[i]));
    }

    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "read sample information..\n");
    ZIRK_TRY(mSamples.resize(sampleOffsets.count));
    for (Owned<ITSample> &sample : mSamples)
    {
        sample = make<ITSample>();
        ZIRK_REQUIRE(sample, ZIRK_ERR_NO_MEMORY);
    }

    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "read pattern information..\n");
    numPatterns = std::max(numPatterns, patternOffsets.count);
    ZIRK_TRY(createPatterns(numPatterns));
    for (int i = 0; i < numPatterns; ++i)
        ZIRK_TRY(readPattern(file, patternOffsets.at[i], &mPatterns[i]));

    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "load sample data..\n");
    for (int i = 0; i < sampleOffsets.count; ++i)
    {
        file.seek(sampleOffsets.at[i]);
        ZIRK_REQUIRE_OK(readSample(file, i, header.compatibleVersion >= kDoubleDeltaVersion, mSamples[i].get()));
    }
    return ZIRK_OK;
}

void CodecIT::readSettings(const Header &header)
{
    mMovesLoopStarts = true;
    mHasInstruments = header.flags & SONG_INSTRUMENTS;
    mPitch.isLinear = header.flags & SONG_LINEAR;
    mHasOldEffects = header.flags & SONG_OLD_EFFECTS;
    mHasOwnTonePortamento = header.flags & SONG_OWN_PORTAMENTO;
    mHasWideFilter = header.flags & SONG_WIDE_FILTER;
    mInitialGlobalVolume = std::min<int>(header.globalVolume, 128);
    mMixingVolume = std::min<int>(header.mixingVolume, 128);
    mInitialSpeed = int8_t(header.speed);
    mInitialTempo = header.tempo;
    std::transform(header.pan, header.pan + kMaxMusicChannels, mInitialPan,
                   [](uint8_t pan) { return (pan & 127) == kSurroundPan ? uint8_t((pan & 0x80) | kMiddlePan) : pan; });
    for (int i = 0; i < kMaxMusicChannels; ++i)
        mInitialVolume[i] = std::min<uint8_t>(header.volume[i], 64);
}

// Reads the list of orders. Returns the highest pattern number in it plus 1.
int CodecIT::readOrders(ModuleReader &file, uint16_t count)
{
    mNumOrders = std::min<int>(count, kMaxMusicOrders);
    file.copy(mOrders, uint32_t(mNumOrders));
    file.skip(count - uint32_t(mNumOrders));
    while (mNumOrders && mOrders[mNumOrders - 1] == kITOrderEnd)
        mNumOrders--;
    int patternCount = 0;
    for (int i = mNumOrders - 1; i >= 0; --i)
        if (mOrders[i] < kITOrderSkip)
        {
            mFirstOrder = i;
            patternCount = std::max(patternCount, mOrders[i] + 1);
        }
    mNumOrders = std::max(mNumOrders, 1);
    return patternCount;
}

// Reads the optional parts after the offset tables: an edit history, MIDI settings, and chunks. The other data begins
// at `end`. So if one of these parts would go past `end`, the file doesn't contain this part.
ZIRK_RESULT CodecIT::readExtensions(ModuleReader &file, bool hasMidi, uint32_t end)
{
    const auto fitsBeforeEnd = [&](uint64_t bytes) { return file.position() + bytes <= end; };
    const uint32_t historyStart = file.position();
    const uint32_t historyBytes = 8u * file.get<uint16_t>();
    if (fitsBeforeEnd(historyBytes))
        file.skip(historyBytes);
    else
        file.seek(historyStart);
    if (hasMidi && fitsBeforeEnd(kMidiSettingsBytes))
        file.skip(kMidiSettingsBytes);

    while (fitsBeforeEnd(kChunkHeaderBytes))
    {
        char id[4];
        file.copy(id, sizeof id);
        const uint32_t chunkLength = file.get<uint32_t>();
        // "FX" and two digits: the effect in the slot with this number.
        const bool isEffectSlot = hasId(id, "FX") && id[2] >= '0' && id[3] >= '0';
        // PNAM and CNAM contain the names of patterns and channels, CHFX the effect slots of the channels, EQFX an
        // equaliser.
        if (!isEffectSlot && !hasId(id, "PNAM") && !hasId(id, "CNAM") && !hasId(id, "CHFX") && !hasId(id, "EQFX"))
            break;
        const std::span<const uint8_t> chunk = file.take(chunkLength);
        if (hasId(id, "CHFX"))
            for (size_t i = 0; i < std::min<size_t>(chunk.size() / 4, kMaxMusicChannels); ++i)
                mChannelEffectSlot[i] = load<int32_t>(&chunk[4 * i]);
        const int slot = isEffectSlot ? (id[2] - '0') * 10 + (id[3] - '0') : -1;
        if (slot >= 0 && slot < ITEffectSlots::kCount)
            ZIRK_TRY(mEffectSlots.create(mSystem, slot, chunk));
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecIT::readMessage(ModuleReader &file, uint32_t offset, uint32_t length)
{
    if (!length)
        return ZIRK_OK;
    OwnedArray<char> text = makeArray<char>(length + 1);
    ZIRK_REQUIRE(text, ZIRK_ERR_NO_MEMORY);
    file.seek(offset);
    file.copy(text.get(), length);
    std::replace(text.get(), text.get() + length, '\r', '\n');
    return metaData(ZIRK_TAGTYPE_ENGINE, "Song message", text.get(), length, ZIRK_TAGDATATYPE_STRING, false);
}

// --- Instruments

static void readEnvelope(ModuleReader &file, ITEnvelope *envelope)
{
    enum : uint8_t
    {
        ON = 0x1,
        LOOP = 0x2,
        SUSTAIN = 0x4,
        CARRY = 0x8,
        FILTER = 0x80
    };
    const uint8_t flags = file.get<uint8_t>(), statedNodeCount = file.get<uint8_t>();
    envelope->nodeCount = std::min<int>(statedNodeCount, kMaxITNodes);
    const auto readLoop = [&](bool isOn) -> ITEnvelope::Loop
    {
        const int lastNode = std::max(envelope->nodeCount - 1, 0);
        const int firstLoopNode = file.get<uint8_t>(), lastLoopNode = file.get<uint8_t>();
        return {isOn, uint8_t(std::min(firstLoopNode, lastNode)), uint8_t(std::min(lastLoopNode, lastNode))};
    };
    envelope->loop = readLoop(flags & LOOP);
    envelope->sustain = readLoop(flags & SUSTAIN);
    uint16_t tick = 0;
    for (ITEnvelope::Node &node : envelope->nodes)
    {
        node.value = file.get<int8_t>();
        node.tick = tick = std::max(file.get<uint16_t>(), tick);
    }
    file.skip(1);
    envelope->isOn = flags & ON && envelope->nodeCount > 1;
    envelope->isCarried = envelope->isOn && flags & CARRY;
    envelope->isFilter = envelope->isOn && flags & FILTER;
    envelope->loop.isOn &= envelope->nodeCount > 1; // also for an envelope that a command switches on later
}

ZIRK_RESULT CodecIT::readInstrument(ModuleReader &file, ITInstrument *instrument)
{
    struct Record
    {
        char id[4]; // IMPI
        char filename[13];
        uint8_t newNoteAction;
        uint8_t duplicate; // an ITDuplicateCheck
        uint8_t duplicateAction;
        uint16_t fadeout;
        uint8_t panSeparation;
        uint8_t panCentre;
        uint8_t globalVolume;
        uint8_t pan; // if bit 7 is set, the instrument has no pan
        uint8_t randomVolume;
        uint8_t randomPan;
        uint16_t trackerVersion;
        uint8_t samples;
        uint8_t reserved;
        char name[26];
        uint8_t cutoff; // only valid if bit 7 is set
        uint8_t resonance;
        uint8_t midiChannel; // if bit 7 is set: number of an effect slot, counted from 1
        uint8_t midiProgram;
        uint16_t midiBank;
        ITInstrument::Key keys[kITNotes];
    };
    static_assert(sizeof(Record) == 304);
    const Record record = file.get<Record>();
    ZIRK_REQUIRE(hasId(record.id, "IMPI"), ZIRK_ERR_FORMAT);
    if (record.newNoteAction <= uint8_t(ITNoteAction::FADE))
        instrument->newNoteAction = ITNoteAction(record.newNoteAction);
    if (record.duplicate <= uint8_t(ITDuplicateCheck::INSTRUMENT))
        instrument->duplicateCheck = ITDuplicateCheck(record.duplicate);
    if (record.duplicateAction == 1 || record.duplicateAction == 2)
        // + 1, because this field has no value for CONTINUE.
        instrument->duplicateAction = ITNoteAction(record.duplicateAction + 1);
    instrument->fadeout = record.fadeout;
    instrument->panSeparation = record.panSeparation;
    instrument->panCentre = record.panCentre;
    instrument->globalVolume = std::min<int>(record.globalVolume, 128);
    instrument->pan = record.pan & 0x80 ? -1 : record.pan;
    if (record.cutoff & 0x80) // otherwise the filter is fully open, unless an envelope closes it
        instrument->cutoff = record.cutoff & 127;
    instrument->resonance = record.resonance & 127;
    instrument->effectSlot = record.midiChannel & 0x80 ? (record.midiChannel & 127) - 1 : -1;
    std::copy_n(record.keys, kITNotes, instrument->keys);
    readEnvelope(file, &instrument->volumeEnvelope);
    readEnvelope(file, &instrument->panEnvelope);
    readEnvelope(file, &instrument->pitchEnvelope);
    return ZIRK_OK;
}

// --- Samples

ZIRK_RESULT CodecIT::readSample(ModuleReader &file, int index, bool mayUseDoubleDelta, ITSample *sample)
{
    struct Record
    {
        char id[4]; // IMPS
        char filename[13];
        uint8_t globalVolume;
        uint8_t flags;
        uint8_t volume;
        char name[26];
        uint8_t convertFlags;
        uint8_t pan;     // only valid if bit 7 is set
        uint32_t length; // in frames, like the loop points
        uint32_t loopBegin;
        uint32_t loopEnd;
        uint32_t rate;         // Hz at note 60
        uint32_t sustainBegin; // not used, like sustainEnd
        uint32_t sustainEnd;
        uint32_t offset; // position of the sample data in the file
        uint8_t vibratoSpeed;
        uint8_t vibratoDepth;
        uint8_t vibratoRate;
        uint8_t vibratoWave;
    };
    static_assert(sizeof(Record) == 80);
    const Record record = file.get<Record>();
    ZIRK_REQUIRE(hasId(record.id, "IMPS"), ZIRK_ERR_FORMAT);
    char tagName[32];
    ZIRK_snprintf(tagName, sizeof tagName, "Sample name %d", index);
    ZIRK_TRY(metaData(ZIRK_TAGTYPE_ENGINE, tagName, record.name, sizeof record.name, ZIRK_TAGDATATYPE_STRING, false));

    sample->globalVolume = std::min<int>(record.globalVolume, 64);
    sample->mVolume = std::min<uint8_t>(record.volume, 64);
    sample->pan = record.pan & 0x80 ? record.pan & 127 : -1;
    if (record.rate)
        sample->mMiddleCRate = record.rate;
    sample->vibratoSpeed = record.vibratoSpeed;
    sample->vibratoDepth = record.vibratoDepth;
    sample->vibratoRate = record.vibratoRate;
    sample->vibratoWave = record.vibratoWave;
    if (!record.length)
        return ZIRK_OK;

    file.seek(record.offset);
    ZIRK_REQUIRE_OK(readSampleData(file, record.length, record.flags, record.convertFlags, mayUseDoubleDelta, sample));
    const uint32_t loopKind = !(record.flags & SAMPLE_LOOP)         ? 0
                              : record.flags & SAMPLE_BIDIRECTIONAL ? ZIRK_LOOP_BIDIRECTIONAL
                                                                    : ZIRK_LOOP_NORMAL;
    sample->setLoop(loopKind, record.loopBegin, record.loopEnd - std::min(record.loopBegin, record.loopEnd));
    return ZIRK_OK;
}

// Reads first the left and then the right channel, because the file stores them in this order. `length` is the length
// of a channel in the file, in samples. If the file is truncated, the rest of the sample is silent.
template <class Sample>
static ZIRK_RESULT copyChannels(std::span<const uint8_t> data, uint64_t length, int flags, int convertFlags,
                                bool mayUseDoubleDelta, ITSample &sample)
{
    const int channels = sample.mChannels;
    const uint32_t frames = sample.mLength;
    for (int channel = 0; channel < channels; ++channel)
    {
        Sample *out = reinterpret_cast<Sample *>(sample.data()) + channel;
        if (flags & SAMPLE_COMPRESSED)
        {
            const bool isDoubleDelta = mayUseDoubleDelta && convertFlags & CONVERT_DELTA;
            ZIRK_REQUIRE(ITCompression::decompress(&data, out, frames, isDoubleDelta, channels) == ZIRK_OK,
                         ZIRK_ERR_FORMAT);
            continue;
        }
        // Unsigned samples become signed when their highest bit is inverted.
        const Sample signBit = convertFlags & CONVERT_SIGNED ? 0 : Sample(1 << (8 * sizeof(Sample) - 1));
        const uint64_t channelStart = length * channel * sizeof(Sample);
        const uint64_t samplesInFile = channelStart < data.size() ? (data.size() - channelStart) / sizeof(Sample) : 0;
        for (uint32_t i = 0; i < std::min<uint64_t>(frames, samplesInFile); ++i, out += channels)
            *out = Sample(load<Sample>(&data[channelStart + i * sizeof(Sample)]) ^ signBit);
    }
    return ZIRK_OK;
}

// Allocates the sample and reads its data. `length` may be wrong, so the number of frames is limited to what the rest
// of the file can contain.
ZIRK_RESULT CodecIT::readSampleData(ModuleReader &file, uint32_t length, int flags, int convertFlags,
                                    bool mayUseDoubleDelta, ITSample *sample)
{
    const bool is16Bit = flags & SAMPLE_16BIT;
    const int channels = flags & SAMPLE_STEREO ? 2 : 1;
    const uint32_t sampleBytes = is16Bit ? 2 : 1, frameBytes = sampleBytes * uint32_t(channels);
    // A few bytes of a compressed sample can contain any number of equal frames.
    const uint32_t maxFrames = flags & SAMPLE_COMPRESSED ? length : file.bytesLeft() / sampleBytes;
    const uint32_t frames = file.limitFrames(std::min(length, maxFrames), frameBytes);
    if (!frames)
        return ZIRK_OK;
    ZIRK_TRY(sample->allocate(is16Bit ? ZIRK_SOUND_FORMAT_PCM16 : ZIRK_SOUND_FORMAT_PCM8, channels, frames));
    const std::span<const uint8_t> data = file.take(file.bytesLeft());
    return is16Bit ? copyChannels<int16_t>(data, length, flags, convertFlags, mayUseDoubleDelta, *sample)
                   : copyChannels<int8_t>(data, length, flags, convertFlags, mayUseDoubleDelta, *sample);
}

// --- Patterns. Layout: size of the packed rows (2 bytes), number of rows (2), unused (4), packed rows. The rows stay
// packed in memory until unpackRow() reads them.

ZIRK_RESULT CodecIT::readPattern(ModuleReader &file, uint32_t offset, MusicPattern *pattern)
{
    uint32_t packedBytes = 0;
    pattern->rows = 64;
    if (offset)
    {
        file.seek(offset);
        packedBytes = file.get<uint16_t>();
        pattern->rows = std::clamp<int>(file.get<uint16_t>(), 1, kMaxMusicRows);
        file.skip(4);
    }
    // A 0 ends a row. The array ends with additional zeros, so that unpackRow() never reads after the end of the array,
    // even if the data in the file ends inside a cell.
    constexpr uint32_t kMaxCellBytes = 7;
    const std::span<const uint8_t> packedRows = file.take(packedBytes);
    pattern->cells = makeArray<uint8_t>(packedRows.size() + kMaxCellBytes + uint32_t(pattern->rows));
    ZIRK_REQUIRE(pattern->cells, ZIRK_ERR_NO_MEMORY);
    std::copy(packedRows.begin(), packedRows.end(), pattern->cells.get());
    return ZIRK_OK;
}
