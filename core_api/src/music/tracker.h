// The base of the players for MOD, S3M and XM modules. In all three formats, a channel plays one note at a time, and
// most effects are the same, but have different numbers. The codec of each format implements startCell and
// continueCell, and calls the effects that are implemented here.
//
// - A cell is what a channel does in one row. A row lasts several ticks: startCell() plays the first tick of a cell,
//   continueCell() each later tick.
// - The pitch of a voice is stored as a period: a longer period is a lower pitch.
// - Effects only change the fields of the voice, and set flags in MusicVoice::update. At the end of the tick,
//   updateVoice() makes these changes heard.
#pragma once
#include "music/music.h"

// A cell of a pattern: what a channel does in one row.
struct MusicCell
{
    uint8_t note;       // 0: none; otherwise a note, or a marker such as a key-off. The format sets the numbers.
    uint8_t instrument; // 0: none
    uint8_t volume;     // 0: none; the format sets the scale, and may use some values for effects
    uint8_t effect;     // number of the effect, in the format of the module
    uint8_t parameter;  // of the effect

    // The upper and lower 4 bits of the parameter.
    int high() const { return parameter >> 4; }
    int low() const { return parameter & 15; }
};
static_assert(sizeof(MusicCell) == 5);

// The low-frequency oscillator of vibrato and tremolo.
struct MusicOscillator
{
    enum Waveform : uint8_t
    {
        SINE,
        RAMP,
        SQUARE,
        RANDOM
    };

    // Sets the speed to the upper 4 bits of the cell's parameter, and the depth to the lower 4 bits. If one of them is
    // 0, the previous speed or depth stays.
    void set(const MusicCell &cell)
    {
        speed = cell.high() ? uint8_t(cell.high()) : speed;
        depth = cell.low() ? uint8_t(cell.low()) : depth;
    }
    // Must be called at each new note. Restarts the wave, unless the module has switched that off.
    void restart() { position = control < 4 ? 0 : position; }
    // Moves the wave on by one tick.
    void advance()
    {
        const int next = position + speed;
        position = int8_t(next > 31 ? next - 64 : next);
    }
    // The absolute value of the wave, 0 to 255. If `position` is negative, the caller must negate the result.
    int level(Waveform waveform, Random &random) const;
    Waveform waveform() const { return Waveform(control & 3); }

    int8_t position = 0; // -32 to 31
    uint8_t speed = 0;   // added to `position` in each tick
    uint8_t depth = 0;   // factor for the wave, 0 to 15
    uint8_t control = 0; // the waveform; plus 4 if new notes don't restart it
};

// The tremor effect switches a note on and off alternately.
struct MusicTremor
{
    // Sets both times from the parameter of the cell. A parameter of 0 doesn't change them.
    void set(const MusicCell &cell)
    {
        if (!cell.parameter)
            return;
        onTicks = uint8_t(cell.high() + 1);
        offTicks = uint8_t(cell.low() + 1);
    }

    uint8_t count = 0;   // ticks since the note was last switched on
    uint8_t onTicks = 0; // the note plays for `onTicks`, and then is silent for `offTicks`
    uint8_t offTicks = 0;
};

// A channel, with the last parameters of its effects. Most effects use them again if their parameter is 0.
struct TrackerChannel : MusicChannel
{
    // Stores the parameter of an effect in `memory` and returns it. If the parameter is 0, returns the stored one
    // instead, because 0 means "as before".
    static uint8_t storeParameter(uint8_t *memory, int value) { return *memory = value ? uint8_t(value) : *memory; }

    // Stores the parameter of the effect that starts a note again at regular intervals. A parameter of 0 changes
    // nothing.
    void setRetrigger(const MusicCell &cell)
    {
        if (!cell.parameter)
            return;
        retriggerAction = uint8_t(cell.high());
        retriggerInterval = uint8_t(cell.low());
    }

    int instrument = 0;            // index of the instrument
    int note = 0;                  // number of the last note
    int notePeriod = 0;            // period of the last note, before any slide
    int slideTarget = 0;           // period at which the effect "slide to note" ends
    uint8_t slideSpeed = 0;        // speed of "slide to note": each tick changes the period by kSlideStep * slideSpeed
    uint8_t lastEffect = 0;        // MusicCell::effect of the previous cell
    uint8_t volumeSlide = 0;       // last parameter of the volume slide
    uint8_t portamento = 0;        // speed of pitch slides down; in S3M modules also of slides up
    uint8_t arpeggio = 0;          // last parameter of the arpeggio: two intervals in semitones, with 4 bits each
    uint8_t offset = 0;            // last parameter of the effect "sample offset"; 1 stands for 256 frames
    uint8_t retriggerAction = 0;   // how the volume changes when the note starts again: see retriggeredVolume()
    uint8_t retriggerInterval = 0; // ticks
    MusicOscillator vibrato;
    MusicOscillator tremolo;
    MusicTremor tremor;
};

// A MOD, S3M or XM module that is open. See the top of this file.
class TrackerSong : public MusicSong
{
protected:
    // Modules store the speed of a pitch slide as a change of the period in MOD files. The periods of the player are 4
    // times as long: see kMusicPeriods.
    static constexpr int kSlideStep = 4;

    // startCell() plays a cell on the first tick of its row, continueCell() on each later tick.
    virtual void startCell(TrackerChannel &channel, const MusicCell &cell, bool isAudible) = 0;
    virtual void continueCell(TrackerChannel &channel, const MusicCell &cell) = 0;

    void restoreFinetunes(int firstRow) override;
    void updateRow(bool isAudible) override;
    void updateEffects() override;

    // The cells of the current row, one for each channel; null if the pattern has no cells for this row.
    const MusicCell *cellsOfRow();
    // Allocates `rows` rows of empty cells.
    ZIRK_RESULT createCells(MusicPattern &pattern, int rows);
    MusicCell &cellAt(MusicPattern &pattern, int row, int channel)
    {
        return reinterpret_cast<MusicCell *>(pattern.cells.get())[row * mChannels.count() + channel];
    }
    // Reads the bytes that identify the format. Returns ZIRK_ERR_FORMAT if the file is too short.
    ZIRK_RESULT readId(uint32_t offset, std::span<uint8_t> id);
    // Returns ZIRK_ERR_FORMAT, and logs the reason, if the file does not contain `id` at `offset`.
    ZIRK_RESULT requireId(const char *codec, uint32_t offset, const char *id);
    // Adds a tag with the name of the sample to the metadata of the sound.
    ZIRK_RESULT tagSample(int index, std::span<const uint8_t> name);

    // The sample of the channel's instrument. Only for MOD and S3M, where each instrument has one sample.
    MusicSample &sampleOf(const TrackerChannel &channel);
    // Returns the voice for a new note: the channel's voice, or a new one if it has none.
    MusicVoice &voiceForNote(TrackerChannel &channel);
    // Whether the channel has a note that an effect can slide to another pitch.
    static bool canSlideNote(const TrackerChannel &channel) { return channel.voice && !channel.voice->isSilenced; }
    // Applies the changes that are flagged in MusicVoice::update to the voice's source. `volume` is the product of all
    // volumes, except the channel volume that the host has set. `hz` is the sample's playback rate.
    void updateSource(TrackerChannel &channel, MusicSample &sample, float volume, float hz);

    // Converts a period to a playback rate in Hz, rounded down as in the first trackers. Returns 0 for a period of 0.
    static float frequencyOf(int period) { return period ? float(kMusicClock / uint32_t(std::max(period, 1))) : 0.0f; }

    // --- Effects
    // Extended effects: the upper 4 bits of the parameter select the effect, the lower 4 bits are its value. S3M
    // modules use other numbers for some of them.
    struct Extended
    {
        enum
        {
            FINE_UP = 0x1, // changes the pitch once, in the first tick
            FINE_DOWN = 0x2,
            VIBRATO_WAVE = 0x4,
            FINETUNE = 0x5,
            LOOP = 0x6, // see loopPattern()
            TREMOLO_WAVE = 0x7,
            COARSE_PAN = 0x8,
            RETRIGGER = 0x9,
            FINE_VOLUME_UP = 0xA, // changes the volume once, in the first tick
            FINE_VOLUME_DOWN = 0xB,
            CUT = 0xC,          // silences the note in a later tick
            DELAY = 0xD,        // starts the note in a later tick
            DELAY_PATTERN = 0xE // makes the row longer: see mDelayTicks
        };
    };
    // Plays the first tick of an extended effect, if it works the same way in all formats. `effect` is its number in
    // Extended.
    void startExtended(int effect, int value, TrackerChannel &channel, MusicVoice &voice);
    // The effect "note cut": silences the voice if mTick is `tick`. Must be called on each later tick.
    void cutNoteAt(int tick, MusicVoice &voice) const;
    // Takes back how the vibrato and tremolo of the previous cell have changed the voice. Must be called at each new
    // cell. If the new cell has no tremolo, the note keeps the last volume that the tremolo has set. `tremolo` is the
    // format's number of that effect.
    static void endPreviousEffects(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell, uint8_t tremolo);
    // A parameter below 32 sets the ticks per row. From 32 on, it sets the tempo in beats per minute.
    void setSpeedOrTempo(int parameter);
    // The effect "sample offset": the note that starts in this row begins at frame `offset` of its sample. If the
    // sample is shorter, the voice stops, even if no note starts in this row.
    static void setStartOffset(uint32_t offset, MusicVoice &voice, const MusicSample &sample);
    // The effect "position jump": the next row is the first row of `order`.
    void jumpToOrder(int order);
    // The effect "pattern break": continues at a row of the next order. The cell's parameter contains the number of
    // this row.
    void breakToRow(const MusicCell &cell);
    // Adds `change` to the volume, which stays within 0 and 64.
    static void changeVolume(MusicVoice &voice, int change);
    // Moves the period by one step towards TrackerChannel::slideTarget.
    static void slideToNote(const TrackerChannel &channel, MusicVoice &voice);
    // Returns the change of a period by the vibrato. Without `isFine`, the result is a multiple of kSlideStep, as in
    // MOD files.
    int vibratoDelta(const MusicOscillator &oscillator, bool isFine);
    // vibrato(), tremolo() and tremor() play one tick of these effects. Vibrato changes the pitch, tremolo the volume.
    void vibrato(TrackerChannel &channel, MusicVoice &voice, bool isFine = false);
    void tremolo(TrackerChannel &channel, MusicVoice &voice, MusicOscillator::Waveform waveform);
    static void tremor(TrackerChannel &channel, MusicVoice &voice);

    DynamicArray<MusicSample> mSamples;
    MusicSample mNoSample; // a silent sample, for instruments that the file doesn't contain
    // Converts the distance of MusicVoice::pan from the centre, 128, to the pan of MusicSource. By default, the result
    // stays between -0.8 and 0.8, so that each note is heard on both sides.
    float mPanScale = 0.8f / 128;
    bool mHasJumped = false; // an effect in this row has jumped to another order
};
