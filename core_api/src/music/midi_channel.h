// One of the 16 channels of a MIDI song: its instrument, its controllers, and the notes that are playing.
#pragma once
#include "container/intrusivelist.h"
#include "music/midi_articulation.h"
#include "music/midi_track.h"
#include "runtime/relaxed.h"

class CodecMIDIVoice;

// The upper 4 bits of a status byte. The lower 4 bits are the channel.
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
    // Sets all controllers to their initial values. The caller must free the channel's voices first.
    void reset();
    // Processes a message. The data bytes are 0 to 127.
    void processEvent(uint8_t message, uint8_t data1, uint8_t data2, MIDIPass pass);

    bool isDrums() const { return mNumber == 10; }
    bool isInUse() const { return mInUse; }
    // The pitch bend in cents.
    float pitchBend() const;

    MIDIControls mControls; // `velocity` and `key` are only used in the copy that each voice has
    bool mIsPedalDown = false;
    IntrusiveList<CodecMIDIVoice> mVoices; // the notes that are playing, the newest first
    Relaxed<float> mVolume = 1;            // a factor that the host sets

private:
    void changeController(uint8_t controller, uint8_t value);
    // Starts a note. In the pass SCAN, only marks the wave of the note as needed.
    void noteOn(uint8_t key, uint8_t velocity, MIDIPass pass);
    // Releases the newest note of this key that was not released yet.
    void noteOff(uint8_t key);
    const DLSInstrument *findInstrument() const;
    // Returns the first region that contains this key; null if there is none. Ignores the region's velocity range.
    static const DLSRegion *findRegion(const DLSInstrument &instrument, uint8_t key);

    CodecMIDI *mSong = nullptr;
    int mNumber = 0;                   // 1 to 16
    bool mInUse = false;               // the song has a message for this channel
    uint16_t mBank = 0;                // number of the selected bank: high byte << 8 | low byte
    uint8_t mProgram = 0;              // number of the instrument in the bank
    uint16_t mRegisteredParameter = 0; // number of the registered parameter (RPN) that the data controllers change
    uint16_t mPitchBendRange = 0;      // highest pitch bend in semitones, with 8 bits of fraction
    int mPitchBend = 0;                // -8192 to 8191
};
