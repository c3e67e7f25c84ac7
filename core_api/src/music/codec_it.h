// Plays IT modules: up to 64 channels, instruments with envelopes and filters, and plug-in effects. When a channel
// starts a new note, its previous note may continue as a background voice.
//
//     codec_it.cpp    reads the file
//     it_player.cpp   plays rows and ticks, with the commands in their cells
//     it_voices.cpp   plays notes: voices, envelopes and filters
#pragma once
#include "effect/lowpass_it.h"
#include "music/it_effect_slots.h"
#include "music/it_pitch.h"
#include "music/it_records.h"

class CodecIT final : public MusicSong
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT resetInternal(); // also clears the state of the plug-in effects

private:
    // --- The file
    struct Header;
    struct Offsets;
    ZIRK_RESULT readSong(ModuleReader &file);
    void readSettings(const Header &header);
    int readOrders(ModuleReader &file, uint16_t count);
    ZIRK_RESULT readExtensions(ModuleReader &file, bool hasMidi, uint32_t end);
    ZIRK_RESULT readMessage(ModuleReader &file, uint32_t offset, uint32_t length);
    ZIRK_RESULT readInstrument(ModuleReader &file, ITInstrument *instrument);
    ZIRK_RESULT readSample(ModuleReader &file, int index, bool mayUseDoubleDelta, ITSample *sample);
    ZIRK_RESULT readSampleData(ModuleReader &file, uint32_t length, int flags, int convertFlags, bool mayUseDoubleDelta,
                               ITSample *sample);
    ZIRK_RESULT readPattern(ModuleReader &file, uint32_t offset, MusicPattern *pattern);

    // --- The song
    void reset(bool newSeed) override;
    void update(bool isAudible) override;
    void skipMarkers() override;
    void updateRow(bool isAudible) override;
    void updateEffects() override;
    void render(float *mix, uint32_t frames) override;
    void silenceAfterSeek() override;

    // Goes to the next row. Returns false when the song has ended.
    bool beginRow();
    // Reads the next row of the pattern's packed data into the cells of the channels.
    void unpackRow();
    ITChannel &channel(int index) { return static_cast<ITChannel &>(mChannels[index]); }
    ITVoice &voiceOf(const ITChannel &channel) { return static_cast<ITVoice &>(MusicSong::voiceOf(channel)); }

    // --- Commands
    void processFlowCommands(ITChannel &channel, bool *hasJumpedToOrder);
    void breakPattern(int row, bool hasJumpedToOrder);
    void slideTempo(const ITCell &cell);
    // Plays one tick of the channel's cell. Must be called before processVoice().
    void processChannel(ITChannel &channel);
    void processVolumeColumn(ITChannel &channel, ITVoice &voice, bool isFirstTick);
    // Stores the parameter of the cell's command in the channel, for later cells that repeat the command with 0.
    void storeParameters(ITChannel &channel);
    void processCommand(ITChannel &channel, ITVoice &voice);
    // Command S. The upper 4 bits of its parameter select an effect.
    void processSpecial(ITChannel &channel, ITVoice &voice);
    // The command S7x. `kind` 0 to 2: ends the background voices of the channel. 3 to 6: sets what happens to this
    // voice at the next note. 7 and 8: switch the volume envelope of this voice off and on.
    void processNoteAction(ITChannel &channel, ITVoice &voice, int kind);
    void setPan(ITChannel &channel, ITVoice &voice, int pan);
    // The command O: starts the new note at a later frame of its sample.
    void setOffset(ITChannel &channel, ITVoice &voice);
    // Adds `periodChange` to the voice's period, so positive values lower the pitch.
    void slidePitch(ITVoice &voice, int periodChange);
    // Where the last parameter of the channel's tone portamento is stored.
    uint8_t &tonePortamentoMemory(ITChannel &channel);
    // If the cell has a note, the channel's tone portamento starts to slide to this note.
    void restartTonePortamento(ITChannel &channel);
    // Each of these functions plays one tick of an effect. A tone portamento slides to a note, a tremolo changes the
    // volume like a vibrato changes the pitch, and a panbrello changes the pan. A tremor switches the note on and off.
    void tonePortamento(ITChannel &channel, ITVoice &voice);
    void arpeggio(ITChannel &channel, ITVoice &voice);
    void vibrato(ITChannel &channel, ITVoice &voice);
    void tremolo(ITChannel &channel);
    void tremor(ITChannel &channel);
    void panbrello(ITChannel &channel, ITVoice &voice);
    void retrigger(ITChannel &channel, ITVoice &voice);

    // --- Notes and their voices. `instrument` is null in modules without instruments, where cells contain sample
    // numbers.
    const ITInstrument *instrumentOf(const ITVoice &voice) const;
    // beginNote() reads note and instrument from the channel's cell. If there is a note to play, it calls playNote().
    void beginNote(ITChannel &channel);
    void playNote(ITChannel &channel);
    // Ends the channel's older notes that count as duplicates of the new note: see ITDuplicateCheck.
    void endDuplicates(ITChannel &channel, const ITInstrument &instrument);
    // Returns the voice for a new note of the channel.
    ITVoice &takeVoice(ITChannel &channel);
    // Steals the quietest background voice. If several are equally quiet, steals the oldest, because most samples
    // become quieter with time.
    void freeBackgroundVoice();
    // endNote() cuts, releases or fades a note, as `action` says. releaseNote() is the key-off.
    void endNote(ITVoice &voice, ITNoteAction action);
    void releaseNote(ITVoice &voice);
    // startVoice() sets the initial values of a voice. At the end of the tick, startSource() starts its sample.
    void startVoice(ITChannel &channel, ITVoice &voice, const ITInstrument *instrument);
    void startEnvelopes(ITVoice &voice, const ITVoice *previousVoice, const ITInstrument *instrument);
    // Plays one tick of a voice: updates its envelopes, and passes the changes to the voice's source.
    void processVoice(ITChannel &channel, ITVoice &voice);
    void processEnvelopes(ITChannel &channel, ITVoice &voice, const ITInstrument &instrument);
    void processAutoVibrato(ITVoice &voice);
    void startSource(ITChannel &channel, ITVoice &voice, const ITInstrument *instrument);
    // These functions pass the current volume, pan, pitch and filter cutoff of a voice to its source.
    void setLevel(ITChannel &channel, ITVoice &voice, const ITInstrument *instrument);
    void setFrequency(ITVoice &voice, const ITInstrument *instrument);
    void setFilter(ITVoice &voice, const ITInstrument &instrument);

    struct Output // the filter and the destination of a source
    {
        float *effectInput = nullptr; // input buffer of an effect slot; null: the source plays into the song's mix
        float cutoff = 0;             // Hz; 0: no filter
        ITLowpass filter;
        ITLowpassHistory history[MusicSource::kMaxChannels]; // the state of the filter, for each channel of the sound
    };
    Output &outputOf(const ITVoice &voice);

    // Data from the file.
    DynamicArray<ITInstrument> mInstruments;
    DynamicArray<Owned<ITSample>> mSamples;
    ITPitch mPitch;
    bool mHasInstruments = false;       // if false, cells contain sample numbers instead of instrument numbers
    bool mHasOldEffects = false;        // some effects work as in older versions of the tracker
    bool mHasOwnTonePortamento = false; // command G stores its parameter separately from E and F
    bool mHasWideFilter = false;        // filter cutoffs cover a wider range of frequencies
    int mMixingVolume = 128;            // 0 to 128; a volume factor for the whole song
    int mFirstOrder = -1;               // index of the first order that is a pattern number; -1: none
    int mChannelEffectSlot[kMaxMusicChannels] = {}; // effect slot of each channel, counted from 1; 0: none
    ITEffectSlots mEffectSlots;

    // Playback state.
    struct LastCell // the last cell of a channel: packed cells can repeat its values
    {
        uint8_t mask = 0; // which values the cell contains: see unpackRow()
        ITCell cell;
    };
    LastCell mLastCells[kMaxMusicChannels];
    const uint8_t *mNextPackedRow = nullptr; // points to the next row in the packed data of the pattern
    int mFineDelayTicks = 0;                 // additional ticks of the current row (command S6)
    uint8_t mGlobalVolumeSlide = 0;          // last parameter of command W that was not 0
    bool mHasTempoSlide = false;             // a cell in this row has a tempo slide
    DynamicArray<Output> mOutputs;           // one for each of mSources
    ITSample mSilence;                       // a silent sample, for notes whose sample doesn't exist
};
