// Reads the files of XM modules. music/music.h explains patterns and orders.
#include "music/codec_xm.h"

#include "codec/codec_oggvorbis.h"
#include "file/file_memory.h"

#include <algorithm>

constexpr int kMaxPatterns = 256;
constexpr int kMaxInstruments = 128;
constexpr int kMissingPatternRows = 64; // length of a pattern that is in the list of orders, but not in the file
constexpr uint8_t kFirstMarker = 254;   // in the list of orders, 254 and 255 are markers instead of patterns
constexpr uint8_t kKeyOffInFile = 97;   // becomes kKeyOff in MusicCell::note

#define CODEC_LOG(...) ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecXM", "openInternal", __VA_ARGS__)

// Flags in the type of a sample.
enum
{
    FORWARD_LOOP = 0x1,
    PING_PONG_LOOP = 0x2,
    BITS_16 = 0x10,
    STEREO = 0x20 // the file contains first the left channel, then the right; only the left one is played
};

const ZIRK_CODEC_DESCRIPTION_EX *CodecXM::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = makeDescription<CodecXM>("ZIRK XM Codec", ZIRK_SOUND_TYPE_XM);
    return &description;
}

ZIRK_RESULT CodecXM::openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo)
{
    mType = ZIRK_SOUND_TYPE_XM;
    CODEC_LOG("attempting to open as XM..\n");
    ZIRK_REQUIRE_OK(requireId("CodecXM", 0, "Extended Module: "));
    ModuleReader file;
    ZIRK_TRY(file.load(*mFile));
    ZIRK_TRY(load(file));
    return openSong(mode, exinfo);
}

ZIRK_RESULT CodecXM::load(ModuleReader &file)
{
    constexpr uint32_t kHeaderOffset = 60;
    constexpr int kLinearPeriodsFlag = 1;
    CODEC_LOG("Loading XM header\n");
    file.seek(17);
    file.getName(mTitle, 20);
    ZIRK_REQUIRE(file.get<uint8_t>() == 0x1A, ZIRK_ERR_FORMAT);
    file.seek(kHeaderOffset);
    const uint64_t headerSize = file.get<uint32_t>();
    mNumOrders = file.get<uint16_t>();
    mRestartOrder = file.get<uint16_t>();
    const int channelCount = file.get<uint16_t>();
    const int filePatternCount = file.get<uint16_t>();
    const int instrumentCount = file.get<uint16_t>();
    mIsLinear = file.get<uint16_t>() & kLinearPeriodsFlag;
    mInitialSpeed = file.get<uint16_t>();
    mInitialTempo = file.get<uint16_t>();
    file.copy(mOrders, sizeof(mOrders));
    ZIRK_REQUIRE(!file.isAtEnd(), ZIRK_ERR_FILE_EOF);
    ZIRK_REQUIRE(channelCount > 0 && channelCount <= kMaxMusicChannels && mNumOrders > 0 &&
                     mNumOrders <= kMaxMusicOrders && filePatternCount <= kMaxPatterns,
                 ZIRK_ERR_FORMAT);
    if (mRestartOrder >= mNumOrders)
        mRestartOrder = 0;
    mPanScale = 1.0f / 127;
    std::fill_n(mInitialPan, channelCount, uint8_t(128));
    ZIRK_TRY(createChannels<XMChannel>(channelCount));
    ZIRK_TRY(createVoices<XMVoice>(channelCount));
    ZIRK_TRY(tagChannels(mChannels.count()));

    int patternCount = filePatternCount;
    for (uint8_t order : std::span(mOrders, size_t(mNumOrders)))
        if (order < kFirstMarker)
            patternCount = std::max(patternCount, order + 1);
    CODEC_LOG("Loading XM patterns\n");
    ZIRK_TRY(createPatterns(patternCount));
    file.seek(kHeaderOffset + headerSize);
    for (int i = 0; i < filePatternCount; ++i)
        ZIRK_TRY(readPattern(file, mPatterns[i]));
    for (int i = filePatternCount; i < patternCount; ++i)
        ZIRK_TRY(createCells(mPatterns[i], kMissingPatternRows));

    CODEC_LOG("Loading XM instruments\n");
    ZIRK_TRY(mInstruments.resize(std::min(instrumentCount, kMaxInstruments)));
    for (int i = 0; i < mInstruments.count() && file.bytesLeft() >= sizeof(uint32_t); ++i)
        ZIRK_TRY(readInstrument(file, i));
    return ZIRK_OK;
}

// A pattern begins with a header of 9 bytes: its size (4), an unused byte, number of rows (2), size of the cells (2).
// Then follow the cells. If the highest bit of a cell's first byte is set, the lower 5 bits are flags for the values
// that follow. Otherwise all five values follow, and the first byte is the first of them.
ZIRK_RESULT CodecXM::readPattern(ModuleReader &file, MusicPattern &pattern)
{
    file.skip(5);
    const int rowCount = file.get<uint16_t>();
    const uint32_t cellBytes = file.get<uint16_t>();
    ZIRK_REQUIRE(file.bytesLeft() >= cellBytes && !(file.isAtEnd() && !rowCount), ZIRK_ERR_FILE_EOF);
    ZIRK_REQUIRE(rowCount > 0 && rowCount <= kMaxMusicRows, ZIRK_ERR_FORMAT);
    ZIRK_TRY(createCells(pattern, rowCount));
    const std::span<const uint8_t> packedCells = file.take(cellBytes);
    size_t position = 0;
    const auto nextByte = [&] { return position < packedCells.size() ? packedCells[position++] : uint8_t(0); };
    for (int row = 0; row < pattern.rows; ++row)
        for (int channel = 0; channel < mChannels.count() && position < packedCells.size(); ++channel)
        {
            constexpr int kAllFields = 0x1F;
            const int firstByte = packedCells[position];
            const int fieldFlags = firstByte & 0x80 ? nextByte() : kAllFields;
            MusicCell &cell = cellAt(pattern, row, channel);
            int flagOfField = 1;
            for (uint8_t *field : {&cell.note, &cell.instrument, &cell.volume, &cell.effect, &cell.parameter})
            {
                if (fieldFlags & flagOfField)
                    *field = nextByte();
                flagOfField *= 2;
            }
            cell.note = cell.note == kKeyOffInFile ? kKeyOff : cell.note < kKeyOffInFile ? cell.note : 0;
            if (cell.instrument > kMaxInstruments)
                cell.instrument = 0;
        }
    return ZIRK_OK;
}

// Sets the number of points and the special points of an envelope. `pointIndices` contains the sustain point, the loop
// start and the loop end; `flags` tells which of them are in use.
static void setEnvelopePoints(XMEnvelope &envelope, int pointCount, const uint8_t *pointIndices, int flags)
{
    enum
    {
        ON = 1,
        SUSTAIN = 2,
        LOOP = 4
    };
    envelope.pointCount = std::min(pointCount, XMEnvelope::kMaxPoints);
    envelope.isOn = flags & ON && pointCount >= 2;
    const auto indexOrNone = [&](int index, int flag)
    { return flags & flag && index < envelope.pointCount ? index : -1; };
    envelope.sustainPoint = indexOrNone(pointIndices[0], SUSTAIN);
    envelope.loopStartPoint = indexOrNone(pointIndices[1], LOOP);
    envelope.loopEndPoint = envelope.loopStartPoint < 0 ? -1 : indexOrNone(pointIndices[2], LOOP);
}

// The layout of an instrument: its size without the samples (4 bytes), name (22), type (1), number of samples (2). If
// there are samples: size of their headers (4), the sample for each key (96), two envelopes of 12 points (tick and
// value, 2 bytes each), and then the values that are read below.
ZIRK_RESULT CodecXM::readInstrument(ModuleReader &file, int index)
{
    constexpr uint32_t kSampleHeaderBytes = 40;
    XMInstrument &instrument = mInstruments[index];
    const uint64_t instrumentOffset = file.position();
    const uint32_t instrumentBytes = file.get<uint32_t>();
    constexpr int kNameLength = 22;
    char name[2 * kNameLength + 1];
    file.getName(name, kNameLength);
    file.skip(1);
    const int sampleCount = file.get<uint16_t>();
    if (!sampleCount)
    {
        file.seek(instrumentOffset + instrumentBytes);
        return ZIRK_OK;
    }
    file.skip(4);
    file.copy(instrument.sampleOfKey, sizeof(instrument.sampleOfKey));
    file.copy(instrument.volumeEnvelope.points, sizeof(instrument.volumeEnvelope.points));
    file.copy(instrument.panEnvelope.points, sizeof(instrument.panEnvelope.points));
    const int volumePoints = file.get<uint8_t>(), panPoints = file.get<uint8_t>();
    uint8_t pointIndices[6]; // sustain point, loop start and loop end of the volume envelope, then of the pan envelope
    file.copy(pointIndices, sizeof(pointIndices));
    setEnvelopePoints(instrument.volumeEnvelope, volumePoints, pointIndices, file.get<uint8_t>());
    setEnvelopePoints(instrument.panEnvelope, panPoints, pointIndices + 3, file.get<uint8_t>());
    instrument.vibratoType = file.get<uint8_t>();
    instrument.vibratoSweep = file.get<uint8_t>();
    instrument.vibratoDepth = file.get<uint8_t>();
    instrument.vibratoRate = file.get<uint8_t>();
    instrument.fadeout = 2 * file.get<uint16_t>();

    CODEC_LOG("Loading XM Instrument %s. %d samples\n", name, sampleCount);
    instrument.firstSample = mXMSamples.count();
    instrument.numSamples = std::min(sampleCount, XMInstrument::kMaxSamples);
    ZIRK_TRY(mXMSamples.resize(instrument.firstSample + instrument.numSamples));
    const uint64_t headersOffset = instrumentOffset + instrumentBytes;
    uint64_t dataOffset = headersOffset + uint64_t(sampleCount) * kSampleHeaderBytes;
    for (int i = 0; i < sampleCount; ++i)
    {
        file.seek(headersOffset + uint64_t(i) * kSampleHeaderBytes);
        const uint32_t dataBytes = file.get<uint32_t>();
        const uint32_t loopStart = file.get<uint32_t>(), loopLength = file.get<uint32_t>();
        if (i < instrument.numSamples)
        {
            XMSample &sample = mXMSamples[instrument.firstSample + i];
            sample.mVolume = std::min<uint8_t>(file.get<uint8_t>(), 64);
            sample.mFileFinetune = file.get<int8_t>();
            const int type = file.get<uint8_t>();
            sample.mPan = file.get<uint8_t>();
            sample.mRelativeNote = file.get<int8_t>();
            file.skip(1);
            ZIRK_TRY(tagSample(index, file.take(22)));
            file.seek(dataOffset);
            ZIRK_TRY(readSampleData(sample, file.take(dataBytes), dataBytes, type));
            // The file states the start and the length of the loop in bytes. In a stereo sample, these include both
            // channels.
            const int frameShift = (type & BITS_16 ? 1 : 0) + (type & STEREO ? 1 : 0);
            const uint32_t loopMode = type & PING_PONG_LOOP ? ZIRK_LOOP_BIDIRECTIONAL
                                      : type & FORWARD_LOOP ? ZIRK_LOOP_NORMAL
                                                            : 0;
            sample.setLoop(loopMode, loopStart >> frameShift, loopLength >> frameShift);
        }
        dataOffset += dataBytes;
    }
    file.seek(dataOffset);
    return ZIRK_OK;
}

// Decodes samples that are stored as the difference from the previous sample.
template <class Value> static void decodeDeltas(uint8_t *to, std::span<const uint8_t> data)
{
    Value sum = 0;
    for (size_t position = 0; position + sizeof(Value) <= data.size(); position += sizeof(Value))
    {
        sum = Value(sum + load<Value>(&data[position]));
        std::memcpy(to + position, &sum, sizeof(Value));
    }
}

ZIRK_RESULT CodecXM::readSampleData(XMSample &sample, std::span<const uint8_t> data, uint32_t bytesInFile, int type)
{
    if (data.size() >= 8 && hasId(&data[4], "OggS")) // 4 other bytes precede the Ogg file
        return decodeOgg(sample, data.subspan(4));
    if (type & STEREO) // the second half is the right channel, which is not played
        data = data.first(std::min<size_t>(data.size(), bytesInFile / 2));
    const uint32_t sampleBytes = type & BITS_16 ? 2 : 1;
    const uint32_t frames = uint32_t(data.size()) / sampleBytes;
    if (!frames)
        return ZIRK_OK;
    ZIRK_TRY(sample.allocate(sampleBytes == 2 ? ZIRK_SOUND_FORMAT_PCM16 : ZIRK_SOUND_FORMAT_PCM8, 1, frames));
    (sampleBytes == 2 ? decodeDeltas<uint16_t> : decodeDeltas<uint8_t>)(sample.data(),
                                                                        data.first(frames * sampleBytes));
    return ZIRK_OK;
}

// Some trackers compress samples as Ogg Vorbis. If a sample can't be decoded, it is silent.
ZIRK_RESULT CodecXM::decodeOgg(XMSample &sample, std::span<const uint8_t> data)
{
    constexpr uint32_t kMaxFrames = 1 << 27;
    const ZIRK_CODEC_DESCRIPTION_EX &description = *CodecOggVorbis::getDescription();
    Codec *codec = nullptr;
    ZIRK_TRY(Codec::create(description, mSystem, &codec));
    const auto decode = [&]() -> ZIRK_RESULT
    {
        codec->mFile = make<MemoryFile>().release();
        ZIRK_REQUIRE(codec->mFile, ZIRK_ERR_NO_MEMORY);
        codec->mFile->init(mSystem, 0, 0);
        ZIRK_TRY(codec->mFile->open(reinterpret_cast<const char *>(data.data()), uint32_t(data.size()), 0, nullptr));
        ZIRK_TRY(description.open(codec, 0, nullptr));
        ZIRK_CODEC_WAVEFORMAT format;
        ZIRK_TRY(codec->getWaveFormat(0, &format));
        ZIRK_REQUIRE(format.channels > 0 && format.channels <= MusicSource::kMaxChannels &&
                         format.lengthpcm <= kMaxFrames,
                     ZIRK_ERR_FORMAT);
        ZIRK_TRY(sample.allocate(format.format, format.channels, format.lengthpcm));
        uint32_t framesRead = 0;
        const ZIRK_RESULT result = codec->read(sample.data(), format.lengthpcm, &framesRead);
        return result == ZIRK_ERR_FILE_EOF ? ZIRK_OK : result;
    };
    if (decode() != ZIRK_OK)
        sample.mData = nullptr;
    return codec->release();
}
