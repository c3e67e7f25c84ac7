// The player that MOD, S3M and XM modules share. In all three a channel plays one note at a time, cells have five
// bytes, and most effects are the same, though their numbers differ. The codec of each format carries out its cells in
// startCell and continueCell, with the help of the effects here.
#pragma once
#include "music/music.h"

struct MusicCell
{
    uint8_t note;
    uint8_t instrument; // 0: none
    uint8_t volume;
    uint8_t effect;
    uint8_t parameter;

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

    // Takes speed and depth from the two halves of the cell's parameter. A half of 0 keeps the last value.
    void set(const MusicCell &cell)
    {
        speed = cell.high() ? uint8_t(cell.high()) : speed;
        depth = cell.low() ? uint8_t(cell.low()) : depth;
    }
    // Called at each new note. The wave restarts, unless the module has set it to run on.
    void restart() { position = control < 4 ? 0 : position; }
    void advance()
    {
        const int next = position + speed;
        position = int8_t(next > 31 ? next - 64 : next);
    }
    // Magnitude of the wave, 0 to 255. In the second half, where `position` is negative, the caller negates it.
    int level(Waveform waveform, Random &random) const;
    Waveform waveform() const { return Waveform(control & 3); }

    int8_t position = 0; // -32 to 31
    uint8_t speed = 0;
    uint8_t depth = 0;
    uint8_t control = 0; // the waveform, plus 4 if new notes do not restart it
};

// The tremor effect switches a note on and off alternately.
struct MusicTremor
{
    void set(const MusicCell &cell)
    {
        if (!cell.parameter)
            return;
        on = uint8_t(cell.high() + 1);
        off = uint8_t(cell.low() + 1);
    }

    uint8_t count = 0;
    uint8_t on = 0; // ticks, like `off`
    uint8_t off = 0;
};

struct TrackerChannel : MusicChannel
{
    // Stores the parameter of an effect and returns it. If `value` is 0, returns the stored parameter instead: a cell
    // with parameter 0 repeats the last one.
    static uint8_t remember(uint8_t *memory, int value) { return *memory = value ? uint8_t(value) : *memory; }

    void setRetrigger(const MusicCell &cell)
    {
        if (!cell.parameter)
            return;
        retriggerAction = uint8_t(cell.high());
        retriggerInterval = uint8_t(cell.low());
    }

    int instrument = 0; // counted from 0
    int note = 0;
    int notePeriod = 0;
    int slideTarget = 0; // period at which a slide to a note ends
    uint8_t slideSpeed = 0;
    uint8_t lastEffect = 0;
    uint8_t volumeSlide = 0;
    uint8_t portamento = 0; // speed of slides down; in some formats of slides up, too
    uint8_t arpeggio = 0;
    uint8_t offset = 0;
    uint8_t retriggerAction = 0;
    uint8_t retriggerInterval = 0;
    MusicOscillator vibrato;
    MusicOscillator tremolo;
    MusicTremor tremor;
};

class TrackerSong : public MusicSong
{
protected:
    static constexpr int kSlideStep = 4; // periods are four times as fine as those in MOD files

    // Carry out a cell on the first tick of its row, and on each later tick.
    virtual void startCell(TrackerChannel &channel, const MusicCell &cell, bool heard) = 0;
    virtual void continueCell(TrackerChannel &channel, const MusicCell &cell) = 0;

    void reset(bool newSeed) override;
    void updateRow(bool heard) override;
    void updateEffects() override;

    // The cells of the current row, one for each channel; null if the pattern has no such row.
    const MusicCell *cells();
    ZIRK_RESULT createCells(MusicPattern &pattern, int rows);
    MusicCell &cellAt(MusicPattern &pattern, int row, int channel)
    {
        return reinterpret_cast<MusicCell *>(pattern.cells.get())[row * mChannels.count() + channel];
    }
    // Reads the bytes that identify the format. ZIRK_ERR_FORMAT if the file has none at `offset`.
    ZIRK_RESULT readId(uint32_t offset, std::span<uint8_t> id);
    // ZIRK_ERR_FORMAT, with a note in the log, unless the file has `id` at `offset`.
    ZIRK_RESULT requireId(const char *codec, uint32_t offset, const char *id);
    ZIRK_RESULT tagSample(int index, std::span<const uint8_t> name);

    // The sample of the channel's instrument, for formats in which an instrument is just one sample.
    MusicSample &sampleOf(const TrackerChannel &channel);
    // The voice for a new note: the channel's own, or a free one if the channel has none yet.
    MusicVoice &voiceForNote(TrackerChannel &channel);
    // Does the channel have a note from which a slide to another pitch can start?
    static bool hasNote(const TrackerChannel &channel) { return channel.voice && !channel.voice->isSilenced; }
    // Tells the voice's source about the changes that are flagged in MusicVoice::update. `volume` includes all volumes
    // except the channel volume that the host has set.
    void updateSource(TrackerChannel &channel, MusicSample &sample, float volume, float hz);

    // The frequency of a period in Hz, rounded down as in the first trackers; 0 for a period of 0.
    static float frequencyOf(int period) { return period ? float(kMusicClock / uint32_t(std::max(period, 1))) : 0.0f; }

    // --- Effects
    // The high half of an extended effect's parameter. S3M modules use other numbers for some of these effects.
    struct Extended
    {
        enum
        {
            FINE_UP = 0x1,
            FINE_DOWN = 0x2,
            VIBRATO_WAVE = 0x4,
            FINETUNE = 0x5,
            LOOP = 0x6,
            TREMOLO_WAVE = 0x7,
            COARSE_PAN = 0x8,
            RETRIGGER = 0x9,
            FINE_VOLUME_UP = 0xA,
            FINE_VOLUME_DOWN = 0xB,
            CUT = 0xC,
            DELAY = 0xD,
            DELAY_PATTERN = 0xE
        };
    };
    // Carries out an extended effect on the first tick of its row. Only for effects that work alike in all formats.
    void startExtended(int kind, int value, TrackerChannel &channel, MusicVoice &voice);
    // Note cut, called on each later tick: silences the voice when `tick` is reached.
    void cutAt(int tick, MusicVoice &voice) const;
    // Called at each new cell: ends the vibrato and tremolo of the previous cell. If another effect follows a tremolo,
    // the note keeps the volume that the tremolo has reached.
    static void leaveLastCell(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell, uint8_t tremolo);
    // A parameter below 32 sets the ticks per row, any other one the tempo in beats per minute.
    void setSpeedOrTempo(int parameter);
    // Lets the note that starts in this row begin at frame `offset` of its sample, or stops the voice if the sample is
    // shorter. Without a new note nothing happens.
    static void setStartOffset(uint32_t offset, MusicVoice &voice, const MusicSample &sample);
    void jumpToOrder(int order);
    void breakToRow(const MusicCell &cell);
    static void changeVolume(MusicVoice &voice, int change);
    static void slideToNote(const TrackerChannel &channel, MusicVoice &voice);
    // Returns what the wave adds to a period. Unless `fine` is set, this is a multiple of kSlideStep: whole units of
    // the periods in MOD files.
    int vibratoDelta(const MusicOscillator &wave, bool fine);
    void vibrato(TrackerChannel &channel, MusicVoice &voice, bool fine = false);
    void tremolo(TrackerChannel &channel, MusicVoice &voice, MusicOscillator::Waveform waveform);
    static void tremor(TrackerChannel &channel, MusicVoice &voice);

    DynamicArray<MusicSample> mSamples;
    MusicSample mNoSample;        // silent; for instruments that the file does not have
    float mPanScale = 0.8f / 128; // converts the pan of voices, 0 to 255, to that of sources
    bool mHasJumped = false;      // a cell of this row has jumped to an order
};
