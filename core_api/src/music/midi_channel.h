// One of the 16 channels of a MIDI song: the instrument that it plays, its controllers, and the notes that sound.
#pragma once
#include "container/intrusivelist.h"
#include "music/midi_articulation.h"
#include "music/midi_track.h"
#include "runtime/relaxed.h"

class CodecMIDIVoice;

// The upper half of a status byte. The lower half is the channel.
enum MIDIMessage : uint8_t
{
    MIDI_NOTE_OFF = 0x8,
    MIDI_NOTE_ON = 0x9,
    MIDI_CONTROL = 0xB,
    MIDI_PROGRAM = 0xC,
    MIDI_PITCH_BEND = 0xE
};

class CodecMIDIChannel
{
public:
    void init(CodecMIDI *song, int number);
    // Sets all controllers to their initial values. The channel's voices were freed before.
    void reset();
    // Carries out a message. Its data bytes are below 128.
    void processEvent(uint8_t message, uint8_t data1, uint8_t data2, MIDIPass pass);

    bool isDrums() const { return mNumber == 10; }
    bool isInUse() const { return mInUse; }
    // In cents.
    float pitchBend() const;

    MIDIControls mControls; // velocity and key are not used: each note has its own
    bool mPedal = false;
    IntrusiveList<CodecMIDIVoice> mVoices; // the newest first
    Relaxed<float> mVolume = 1;            // as the host has set it

private:
    void control(uint8_t controller, uint8_t value);
    void noteOn(uint8_t key, uint8_t velocity, MIDIPass pass);
    // Releases the newest note of this key.
    void noteOff(uint8_t key);
    const DLSInstrument *findInstrument() const;
    // The first region for this key, whatever the velocity; null if there is none.
    static const DLSRegion *getSound(const DLSInstrument &instrument, uint8_t key);

    CodecMIDI *mSong = nullptr;
    int mNumber = 0; // 1 to 16
    bool mInUse = false;
    uint16_t mBank = 0; // from two controllers: high << 8 | low
    uint8_t mProgram = 0;
    uint16_t mParameter = 0; // the registered parameter that data entry changes
    uint16_t mBendRange = 0; // semitones, 8 bits of fraction
    int mBend = 0;           // -8192 to 8191
};
