#include "music/midi_channel.h"
#include "music/codec_midi.h"
#include "music/midi_voice.h"
#include "runtime/strings.h"

enum Controller : uint8_t
{
    BANK_HIGH = 0,
    MODULATION = 1,
    DATA_HIGH = 6,
    VOLUME = 7,
    PAN = 10,
    EXPRESSION = 11,
    BANK_LOW = 32,
    DATA_LOW = 38,
    PEDAL = 64,               // the sustain pedal
    OTHER_PARAMETER_LOW = 98, // selects non-registered parameters (NRPN), which are not supported
    OTHER_PARAMETER_HIGH = 99,
    PARAMETER_LOW = 100,
    PARAMETER_HIGH = 101
};

constexpr uint16_t kPitchBendRangeParameter = 0;
constexpr uint16_t kNoParameter = 0x7F7F;

void CodecMIDIChannel::init(CodecMIDI *song, int number)
{
    mSong = song;
    mNumber = number;
    reset();
}

void CodecMIDIChannel::reset()
{
    mControls = {};
    mIsPedalDown = false;
    mBank = mProgram = 0;
    mRegisteredParameter = kNoParameter;
    mPitchBendRange = 2 << 8;
    mPitchBend = 0;
}

float CodecMIDIChannel::pitchBend() const
{
    return float(mPitchBend) / 8192 * float(mPitchBendRange) / 256 * 100;
}

void CodecMIDIChannel::processEvent(uint8_t message, uint8_t data1, uint8_t data2, MIDIPass pass)
{
    mInUse = true;
    switch (message)
    {
    case MIDI_NOTE_OFF:
        return noteOff(data1);
    case MIDI_NOTE_ON:
        return data2 ? noteOn(data1, data2, pass) : noteOff(data1);
    case MIDI_CONTROL:
        return changeController(data1, data2);
    case MIDI_PROGRAM:
        mProgram = data1;
        if (isDrums() && !mSong->findInstrument(DLSInstrument::kDrums, mProgram))
            mProgram = 0;
        return;
    case MIDI_PITCH_BEND:
        mPitchBend = data1 + (data2 - 64) * 128;
        return;
    default: // key pressure and channel pressure are not supported
        return;
    }
}

static void setHighByte(uint16_t *value, uint8_t high)
{
    *value = uint16_t(high << 8 | (*value & 0xFF));
}
static void setLowByte(uint16_t *value, uint8_t low)
{
    *value = uint16_t((*value & 0xFF00) | low);
}

void CodecMIDIChannel::changeController(uint8_t controller, uint8_t value)
{
    switch (controller)
    {
    case BANK_HIGH:
        mBank = uint16_t(value << 8);
        break;
    case BANK_LOW:
        setLowByte(&mBank, value);
        break;
    case MODULATION:
        mControls.modulation = value;
        break;
    case VOLUME:
        mControls.volume = value;
        break;
    case PAN:
        mControls.pan = value;
        break;
    case EXPRESSION:
        mControls.expression = value;
        break;
    case PEDAL:
        mIsPedalDown = value != 0;
        break;
    case PARAMETER_HIGH:
        if (mRegisteredParameter == kNoParameter)
            mRegisteredParameter = 0; // some songs only send the high byte; the low one is then 0
        setHighByte(&mRegisteredParameter, value);
        break;
    case PARAMETER_LOW:
        setLowByte(&mRegisteredParameter, value);
        break;
    case OTHER_PARAMETER_HIGH:
    case OTHER_PARAMETER_LOW:
        mRegisteredParameter = kNoParameter;
        break;
    case DATA_HIGH:
        if (mRegisteredParameter == kPitchBendRangeParameter)
            mPitchBendRange = uint16_t(value << 8); // a range in whole semitones, until DATA_LOW follows
        break;
    case DATA_LOW:
        if (mRegisteredParameter == kPitchBendRangeParameter)
            setLowByte(&mPitchBendRange, value);
        break;
    default:
        break;
    }
}

// --- Notes

void CodecMIDIChannel::noteOff(uint8_t key)
{
    for (CodecMIDIVoice *voice : mVoices)
        if (voice->holdsKey(key))
            return voice->release();
}

// Finds the instrument that the song has selected with mBank and mProgram. Banks other than 0 contain variations of the
// instruments in bank 0. If the DLS file doesn't contain the variation, returns the instrument in bank 0.
const DLSInstrument *CodecMIDIChannel::findInstrument() const
{
    if (isDrums())
        return mSong->findInstrument(DLSInstrument::kDrums, mProgram);
    const DLSInstrument *const found = mSong->findInstrument(mBank, mProgram);
    return found ? found : mSong->findInstrument(0, mProgram);
}

// Logs that there is no sample for a note. `sampleText` contains the number of the sample that the instrument needs,
// but the bank doesn't contain; empty if the instrument has no sample for this key. Only called when the song is
// opened, not while it plays.
static void logMissingSample(const char *sampleText, const DLSInstrument &instrument, int channel, uint8_t key)
{
    static constexpr const char *kPitches[] = {"C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"};
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "CodecMIDIChannel", "processEvent",
             "Cannot find sample%s for instrument %s (%d): Key %s%d (%d)\n", sampleText, instrument.getName(), channel,
             kPitches[key % 12], key / 12, key);
}

void CodecMIDIChannel::noteOn(uint8_t key, uint8_t velocity, MIDIPass pass)
{
    const DLSInstrument *const instrument = findInstrument();
    if (!instrument)
        return;
    const DLSRegion *const region = findRegion(*instrument, key);
    const bool isScan = pass == MIDIPass::SCAN;
    if (!region || region->wave == DLSRegion::kNoWave)
        return isScan ? logMissingSample("", *instrument, mNumber, key) : void();
    const DLSBank &bank = mSong->bank();
    if (region->wave >= uint32_t(bank.waves().count()))
    {
        char sampleText[16];
        ZIRK_snprintf(sampleText, sizeof(sampleText), " (%d)", int(region->wave));
        return isScan ? logMissingSample(sampleText, *instrument, mNumber, key) : void();
    }
    if (isScan)
        return mSong->markWaveNeeded(region->wave);

    noteOff(key);
    // A new note stops the other notes of its key group, as an open hi-hat stops when it is closed.
    for (auto next = mVoices.begin(); region->header.keyGroup && next != mVoices.end();)
    {
        CodecMIDIVoice *const each = *next;
        ++next;
        if (each->keyGroup() == region->header.keyGroup)
            mSong->freeVoice(each);
    }
    MusicSample *const wave = bank.wave(region->wave);
    if (!wave || (isDrums() && pass == MIDIPass::SEEK))
        return;

    static constexpr DLSSampleInfo kDefaultSampleInfo = {.unityNote = 60};
    const DLSSampleInfo &waveInfo = bank.waves()[int(region->wave)].sampleInfo;
    MIDINote note = {.key = key, .velocity = velocity, .keyGroup = region->header.keyGroup, .wave = wave};
    note.sampleInfo = region->sampleInfo.size ? region->sampleInfo : waveInfo.size ? waveInfo : kDefaultSampleInfo;
    const auto &connections = instrument->articulation.isEmpty() ? region->articulation : instrument->articulation;
    note.articulation = {connections.data(), size_t(connections.count())};
    CodecMIDIVoice *const voice = mSong->takeVoice();
    mVoices.pushFront(voice);
    voice->start(*this, note);
}

const DLSRegion *CodecMIDIChannel::findRegion(const DLSInstrument &instrument, uint8_t key)
{
    for (const DLSRegion &region : instrument.regions)
        if (region.header.keyLow <= key && key <= region.header.keyHigh)
            return &region;
    return nullptr;
}
