/*
 * Turns the bytes of one MIDI track into calls on the song and its channels. After init(), reset()
 * has to rewind the track and read the first delta; before that, the track counts as finished.
 * process() then alternates between handling an event and reading the delta to the next one, so an
 * unfinished track rests at the start of an event between calls. A failed read and the end event
 * both return an error, which ends the track until the next reset().
 */
#include "music/midi_track.h"
#include "codec/bytes.h"
#include "music/codec_midi.h"
#include "runtime/strings.h"

enum MetaEvent : uint8_t
{
    META_TEXT = 1,
    META_TRACK_NAME = 3,
    META_END = 0x2F,
    META_TEMPO = 0x51
};

void CodecMIDITrack::init(CodecMIDI *song, int index, std::span<const uint8_t> data)
{
    mSong = song;
    mIndex = index;
    mData = data;
}

void CodecMIDITrack::reset()
{
    mPosition = 0;
    mNextTick = 0;
    mStatus = 0;
    mFinished = readDelta() != ZIRK_OK;
}

void CodecMIDITrack::process(MIDIPass pass)
{
    // The tick is copied because readDelta() moves mNextTick. A delta of 0 leaves it unchanged, so
    // the notes of a chord are handled in one call.
    for (const double tick = mNextTick; !mFinished && mNextTick <= tick;)
        if (processEvent(pass) != ZIRK_OK || readDelta() != ZIRK_OK)
            mFinished = true;
}

ZIRK_RESULT CodecMIDITrack::readByte(uint8_t *value)
{
    ZIRK_REQUIRE(mPosition < mData.size(), ZIRK_ERR_FILE_EOF);
    *value = mData[mPosition++];
    return ZIRK_OK;
}

// Reads a number with a variable length: 7 bits in each byte, the highest first. Bit 7 is set in all bytes except the
// last.
ZIRK_RESULT CodecMIDITrack::readNumber(uint32_t *value)
{
    *value = 0;
    // For example, 0x81 0x48 gives 1 << 7 | 0x48 = 200. Four bytes hold at most 28 bits; if the
    // fourth still has bit 7 set, the read fails.
    for (int i = 0; i < 4; ++i)
    {
        uint8_t byte = 0;
        ZIRK_REQUIRE(readByte(&byte) == ZIRK_OK, ZIRK_ERR_FILE_EOF);
        *value = *value << 7 | (byte & 0x7F);
        if (!(byte & 0x80))
            return ZIRK_OK;
    }
    return ZIRK_ERR_FILE_EOF;
}

ZIRK_RESULT CodecMIDITrack::readData(std::span<const uint8_t> *data)
{
    uint32_t length = 0;
    // readNumber() must run first, as it moves mPosition past the length. The subtraction can't
    // wrap, because mPosition never exceeds the size.
    ZIRK_REQUIRE(readNumber(&length) == ZIRK_OK && length <= mData.size() - mPosition, ZIRK_ERR_FILE_EOF);
    *data = mData.subspan(mPosition, length);
    mPosition += length;
    return ZIRK_OK;
}

ZIRK_RESULT CodecMIDITrack::readDelta()
{
    uint32_t ticks = 0;
    ZIRK_REQUIRE(readNumber(&ticks) == ZIRK_OK, ZIRK_ERR_FILE_EOF);
    mNextTick += ticks;
    return ZIRK_OK;
}

ZIRK_RESULT CodecMIDITrack::processEvent(MIDIPass pass)
{
    uint8_t status = 0;
    ZIRK_REQUIRE(readByte(&status) == ZIRK_OK, ZIRK_ERR_FILE_EOF);
    if (status == 0xFF)
        return processMeta(pass);
    if (status == 0xF0 || status == 0xF7) // a system exclusive message: ignored
    {
        std::span<const uint8_t> message;
        return readData(&message);
    }
    if (status >= 0xF0)
        return ZIRK_OK;

    uint8_t data[2] = {};
    if (status >= 0x80)
    {
        // Kept for later events: after 0x93 0x3C 0x64, an event 0x3C 0x00 is again a note-on for
        // channel index 3.
        mStatus = status;
        ZIRK_REQUIRE(readByte(&data[0]) == ZIRK_OK, ZIRK_ERR_FILE_EOF);
    }
    else // a message without a status byte: the byte that was read is already the first data byte
        data[0] = status;
    const uint8_t messageType = mStatus >> 4;
    // All messages have two data bytes, except program change and channel pressure.
    if (messageType != 0xC && messageType != 0xD && mStatus)
        ZIRK_REQUIRE(readByte(&data[1]) == ZIRK_OK, ZIRK_ERR_FILE_EOF);
    // Until a first status byte sets mStatus, stray data bytes are dropped one at a time.
    if (mStatus)
        mSong->channel(mStatus & 15).processEvent(messageType, data[0] & 0x7F, data[1] & 0x7F, pass);
    return ZIRK_OK;
}

ZIRK_RESULT CodecMIDITrack::processMeta(MIDIPass pass)
{
    uint8_t type = 0;
    std::span<const uint8_t> data;
    ZIRK_REQUIRE(readByte(&type) == ZIRK_OK && readData(&data) == ZIRK_OK, ZIRK_ERR_FILE_EOF);
    // The error is how process() learns that the track is over.
    if (type == META_END)
        return ZIRK_ERR_FILE_EOF;
    // The tempo matters in every pass, but texts are only collected in SCAN, so that playing
    // doesn't add them again.
    if (type == META_TEMPO && data.size() >= 3)
        mSong->setTempo(uint32_t(bigEndian<3>(data.data())));
    else if (pass == MIDIPass::SCAN)
        readText(type, data);
    return ZIRK_OK;
}

void CodecMIDITrack::readText(uint8_t type, std::span<const uint8_t> text)
{
    static constexpr const char *kTagNames[] = {nullptr, "Text",   "Copyright", nullptr,      "Instrument",
                                                "Lyric", "Marker", "Cue Point", "Patch Name", "Port Name"};
    // Declared out here because tagName may point to it until addText() is called.
    char trackName[32];
    const char *tagName = type == 0x7F ? "Proprietory Data" : type < std::size(kTagNames) ? kTagNames[type] : nullptr;
    if (type == META_TRACK_NAME)
    {
        ZIRK_snprintf(trackName, sizeof(trackName), "Track %d Name", mIndex);
        tagName = trackName;
    }
    if (tagName)
        mSong->addText(tagName, text, type == META_TEXT);
}
