// Plays the rows of IT modules, and the commands in their cells. For patterns, orders and ticks, see music/music.h.
//
// - The pitch of a voice is stored as a period: a longer period is a lower pitch.
// - voiceOf(channel) plays the channel's newest note. Older notes may continue in background voices.
// - Commands only change the fields of a channel or voice, and set flags in ITVoice::update. At the end of the tick,
//   processVoice() in it_voices.cpp makes these changes heard.
#include "music/codec_it.h"

#include <algorithm>
#include <string_view>

constexpr int kFullVolume = 64; // highest volume of notes and channels
constexpr int kFullGlobalVolume = 128;
constexpr int kFullPan = 64; // right
constexpr int kFastestTempo = 255;
constexpr int kLongestPeriod = 1 << 20; // far below the audible range

// --- The song

void CodecIT::reset(bool newSeed)
{
    MusicSong::reset(newSeed);
    mFineDelayTicks = 0;
    mGlobalVolumeSlide = 0;
    mNextPackedRow = nullptr;
    for (int i = 0; i < mChannels.count(); ++i)
    {
        channel(i).pan = mInitialPan[i];
        channel(i).channelVolume = mInitialVolume[i];
    }
    if (mFirstOrder < 0) // no order has a pattern
        stopAll();
}

ZIRK_RESULT CodecIT::resetInternal()
{
    mEffectSlots.reset();
    return MusicSong::resetInternal();
}

void CodecIT::silenceAfterSeek()
{
    for (int i = 0; i < mChannels.count(); ++i)
        while (mChannels[i].voice)
            releaseVoice(mChannels[i], *mChannels[i].voice);
    MusicSong::silenceAfterSeek();
}

// After an end marker, the song continues at the first order with a pattern in the whole list.
void CodecIT::skipMarkers()
{
    int order = mOrder;
    while (order < mNumOrders && mOrders[order] == kITOrderSkip)
        order++;
    if (order == mNumOrders)
        stopAll();
    const bool isEnd = order == mNumOrders || mOrders[order] == kITOrderEnd;
    mOrder = isEnd ? mFirstOrder : order;
    if (isEnd)
        onListRestart();
}

// Plays one tick. If the song repeats a row, only the first tick of this row is skipped, and the voices continue.
// MusicSong::update would stop the song, unless mLoopsAtEnd is set.
void CodecIT::update(bool isAudible)
{
    if (!mIsPlaying)
        return;
    if (mTick == 0)
    {
        if (!beginRow())
            return;
        if (markRowVisited())
            updateRow(isAudible);
        advanceRow();
    }
    else
    {
        for (int i = 0; mHasTempoSlide && i < mChannels.count(); ++i)
            slideTempo(channel(i).cell);
        if (isAudible)
            updateEffects();
    }
    endTick(mSpeed + mDelayTicks + mFineDelayTicks);
    if (mTick == 0)
        mFineDelayTicks = 0;
}

bool CodecIT::beginRow()
{
    const bool hasJumped = mNextOrder >= 0 || mNextRow != mRow + 1;
    if (mNextOrder >= 0)
        beginNextOrder();
    if (!mIsPlaying)
        return false;
    mRow = existingRow(std::exchange(mNextRow, -1));
    if (hasJumped) // the start of a packed row is only known after reading all rows before it
    {
        mNextPackedRow = currentPattern()->cells.get();
        for (int row = 0; row < mRow; ++row)
            unpackRow();
    }
    unpackRow();
    return true;
}

// A packed cell begins with its channel, counted from 1; 0 ends the row. If bit 7 of the channel is set, a byte with
// flags follows (`mask`), otherwise the channel's last flags are used. The lower 4 flags tell which values follow, the
// upper 4 which values are repeated from the channel's last cell.
void CodecIT::unpackRow()
{
    for (int i = 0; i < mChannels.count(); ++i)
        channel(i).cell = {};
    mHasTempoSlide = false;
    const uint8_t *nextByte = mNextPackedRow;
    while (const uint8_t channelByte = *nextByte++)
    {
        const int index = (channelByte - 1) & 63;
        LastCell &last = mLastCells[index];
        if (channelByte & 0x80)
            last.mask = *nextByte++;
        const uint8_t mask = last.mask;
        if (mask & 0x1)
        {
            const uint8_t note = *nextByte++;
            last.cell.note = note < kITNotes ? note + 1 : std::max(note, kITNoteFade);
        }
        if (mask & 0x2)
            last.cell.instrument = *nextByte++;
        if (mask & 0x4)
            last.cell.volume = uint8_t(*nextByte++ + 1);
        if (mask & 0x8)
        {
            const uint8_t command = *nextByte++;
            last.cell.command = command >= 1 && command <= 26 ? char('A' + command - 1) : 0;
            last.cell.parameter = *nextByte++;
        }

        ITCell &cell = channel(index).cell;
        if (mask & 0x11)
            cell.note = last.cell.note;
        if (mask & 0x22)
            cell.instrument = last.cell.instrument;
        if (mask & 0x44)
            cell.volume = last.cell.volume;
        if (mask & 0x88)
        {
            cell.command = last.cell.command;
            cell.parameter = last.cell.parameter;
        }
        mHasTempoSlide |= cell.command == 'T' && cell.parameter < 0x20;
    }
    mNextPackedRow = nextByte;
}

void CodecIT::updateRow(bool isAudible)
{
    bool hasJumpedToOrder = false;
    for (int i = 0; i < mChannels.count(); ++i)
        processFlowCommands(channel(i), &hasJumpedToOrder);
    if (isAudible)
        updateEffects();
}

// Stores the parameter of a command in `memory` and returns it. If the parameter is 0, returns the stored one instead.
static uint8_t storeParameter(uint8_t *memory, uint8_t parameter)
{
    if (parameter)
        *memory = parameter;
    return *memory;
}

// Processes the commands that set speed and tempo, or jump to another row.
void CodecIT::processFlowCommands(ITChannel &channel, bool *hasJumpedToOrder)
{
    const ITCell &cell = channel.cell;
    switch (cell.command)
    {
    case 'A': // ticks per row
        if (cell.parameter)
            mSpeed = cell.parameter;
        break;
    case 'B': // jump to an order
        mNextRow = 0;
        mNextOrder = cell.parameter < mNumOrders ? cell.parameter : 0;
        *hasJumpedToOrder = true;
        break;
    case 'C': // pattern break
        breakPattern(cell.parameter, *hasJumpedToOrder);
        break;
    case 'T': // tempo, or tempo slide
        if (cell.parameter >= 0x20)
            setTempo(cell.parameter);
        else
            slideTempo(cell);
        break;
    case 'S':
        switch (const uint8_t special = storeParameter(&channel.special, cell.parameter); special >> 4)
        {
        case 0x6: // pattern delay in ticks
            mFineDelayTicks = special & 15;
            break;
        case 0xB: // pattern loop
            loopPattern(channel, special & 15);
            break;
        case 0xE: // pattern delay in rows
            mDelayTicks = mSpeed * (special & 15);
            break;
        }
        break;
    }
}

// The command "pattern break": continues at `row` of the next order. The list of orders may contain several songs, each
// followed by an end marker. After the last order of a song, continues at the first order of the same song.
// `hasJumpedToOrder` is true if another command of this row has already jumped to an order. Then only the row is set
// here.
void CodecIT::breakPattern(int row, bool hasJumpedToOrder)
{
    mNextRow = existingRow(row);
    if (hasJumpedToOrder)
        return;
    int next = mOrder + 1;
    if (next < kMaxMusicOrders && mOrders[next] == kITOrderEnd)
        for (next = mOrder; next > 0 && mOrders[next - 1] != kITOrderEnd;)
            next--;
    mNextOrder = next < mNumOrders ? next : 0;
}

// Processes a tempo slide, if the cell has one: T0x makes the tempo slower by x, T1x faster. Called at each tick.
void CodecIT::slideTempo(const ITCell &cell)
{
    if (cell.command == 'T' && cell.high() == 0)
        setTempo(mTempo - cell.low());
    else if (cell.command == 'T' && cell.high() == 1)
        setTempo(std::min(mTempo + cell.low(), kFastestTempo));
}

// --- Channels

// Plays one tick of all channels, and then updates their voices.
void CodecIT::updateEffects()
{
    for (int i = 0; i < mChannels.count(); ++i)
        processChannel(channel(i));
    for (int i = 0; i < mChannels.count(); ++i)
        for (MusicVoice *voice = mChannels[i].voice, *next; voice; voice = next)
        {
            next = voice->next;
            processVoice(channel(i), static_cast<ITVoice &>(*voice));
        }
}

// The command SDx delays the cell: its first tick is then tick x of the row.
void CodecIT::processChannel(ITChannel &channel)
{
    for (MusicVoice *voice = channel.voice; voice; voice = voice->next)
        voice->periodDelta = 0;

    const ITCell &cell = channel.cell;
    const bool isDelayed = cell.command == 'S' && cell.high() == 0xD;
    const int firstTick = isDelayed ? std::max(cell.low(), 1) : 0;
    if (mTick < firstTick)
        return;
    if (mTick == firstTick)
        beginNote(channel);

    ITVoice &voice = voiceOf(channel);
    if (cell.volume)
        processVolumeColumn(channel, voice, mTick == firstTick);
    if (mTick == firstTick) // on later ticks, `voice` may already be a background voice
    {
        if (cell.note == kITNoteCut)
            voice.update |= MUSIC_STOP;
        else if (cell.note == kITNoteOff && mHasInstruments)
            releaseNote(voice);
        else if (cell.note == kITNoteFade && mHasInstruments)
            voice.isFading = true;
    }
    if (cell.command)
        processCommand(channel, voice);
}

// Returns by how much a slide of a volume or pan changes the value in this tick. The parameter has two hexadecimal
// digits. On all ticks except the first one, x0 means up by x, and 0y down by y. On the first tick, xF means up by x,
// and Fy down by y.
static int volumeOrPanStep(uint8_t parameter, bool isFirstTick)
{
    const int up = parameter >> 4, down = parameter & 15, otherDigit = isFirstTick ? 15 : 0;
    return down == otherDigit ? up : up == otherDigit ? -down : 0;
}

// Returns by how much a pitch slide changes the period in this tick. Parameters from 0xE0 on are fine slides, which
// only act on the first tick. The others act on all later ticks.
static int periodStep(uint8_t parameter, bool isFirstTick)
{
    const int fineStep = parameter & 15;
    if (parameter < 0xE0)
        return isFirstTick ? 0 : 4 * parameter;
    return !isFirstTick ? 0 : parameter >= 0xF0 ? 4 * fineStep : fineStep;
}

static void addToVolume(int *volume, int change, int maxVolume = kFullVolume)
{
    *volume = std::clamp(*volume + change, 0, maxVolume);
}

// The volume column of a cell sets the volume or the pan, or contains a second effect.
void CodecIT::processVolumeColumn(ITChannel &channel, ITVoice &voice, bool isFirstTick)
{
    const int value = channel.cell.volume - 1;
    // Values 0 to 64 set the volume, 128 to 192 the pan. The values after these two groups are effects: ten values
    // belong to each effect, and stand for its parameter 0 to 9. `effect` is the index of the effect in the group from
    // 65 on, `upperEffect` its index in the group from 193 on.
    const int effect = (value - 65) / 10, effectValue = (value - 65) % 10;
    const int upperEffect = (value - 193) / 10, upperValue = (value - 193) % 10;
    if (value <= 64)
    {
        if (isFirstTick)
            channel.volume = value;
    }
    else if (effect < 2) // fine volume slide up, down
    {
        if (isFirstTick)
            addToVolume(&channel.volume, effect == 0 ? effectValue : -effectValue);
    }
    else if (effect < 4) // volume slide up, down
    {
        if (isFirstTick)
            storeParameter(&channel.columnSlide, uint8_t(effectValue));
        else
            addToVolume(&channel.volume, effect == 2 ? channel.columnSlide : -channel.columnSlide);
    }
    else if (effect < 6) // pitch slide down, up
    {
        const int step = storeParameter(&channel.portamento, uint8_t(effectValue));
        const int periodChange = step < 0xE0 ? 16 * step : 0; // from 0xE0 on, a fine slide, which the column ignores
        if (!voice.isBackground)
            slidePitch(voice, effect == 4 ? periodChange : -periodChange);
    }
    else if (value >= 128 && value <= 192)
    {
        if (isFirstTick)
            setPan(channel, voice, value - 128);
    }
    else if (value >= 193 && upperEffect == 0) // tone portamento
    {
        if (!isFirstTick)
            tonePortamento(channel, voice);
        else
        {
            storeParameter(&tonePortamentoMemory(channel), uint8_t(16 * upperValue));
            restartTonePortamento(channel);
        }
    }
    else if (value >= 193 && upperEffect == 1) // vibrato; `upperValue` is its depth
    {
        if (isFirstTick && upperValue)
        {
            channel.vibrato.depth = upperValue;
            channel.vibratoIsFine = false;
        }
        if (!voice.isBackground && !(isFirstTick && mHasOldEffects)) // old modules have no vibrato in the first tick
            vibrato(channel, voice);
    }
}

// Must also be called if the command has no effect because there is no voice.
void CodecIT::storeParameters(ITChannel &channel)
{
    const ITCell &cell = channel.cell;
    const auto setSpeedAndDepth = [&](ITChannel::Oscillator &lfo)
    {
        if (cell.high())
            lfo.speed = cell.high();
        if (cell.low())
            lfo.depth = cell.low();
    };
    switch (cell.command)
    {
    case 'L':
        restartTonePortamento(channel);
        [[fallthrough]];
    case 'D':
    case 'K':
        storeParameter(&channel.volumeSlide, cell.parameter);
        break;
    case 'E':
    case 'F':
        storeParameter(&channel.portamento, cell.parameter);
        break;
    case 'G':
        storeParameter(&tonePortamentoMemory(channel), cell.parameter);
        restartTonePortamento(channel);
        break;
    case 'H':
    case 'U':
        setSpeedAndDepth(channel.vibrato);
        if (cell.low())
            channel.vibratoIsFine = cell.command == 'U';
        break;
    case 'I':
        if (cell.parameter)
        {
            channel.tremorOnTicks = cell.high() + 1;
            channel.tremorOffTicks = cell.low() + 1;
        }
        break;
    case 'J':
        storeParameter(&channel.arpeggio, cell.parameter);
        break;
    case 'N':
        storeParameter(&channel.channelVolumeSlide, cell.parameter);
        break;
    case 'P':
        storeParameter(&channel.panSlide, cell.parameter);
        break;
    case 'Q':
        storeParameter(&channel.retrigger, cell.parameter);
        break;
    case 'R':
        setSpeedAndDepth(channel.tremolo);
        break;
    case 'W':
        storeParameter(&mGlobalVolumeSlide, cell.parameter);
        break;
    case 'Y':
        setSpeedAndDepth(channel.panbrello);
        break;
    }
}

// Plays one tick of the command in the channel's cell.
void CodecIT::processCommand(ITChannel &channel, ITVoice &voice)
{
    // These commands don't only change the voice, so they also act when the channel has only background voices.
    constexpr std::string_view kCommandsOfChannels = "MOSVWX";
    const ITCell &cell = channel.cell;
    const bool isFirstTick = mTick == 0;
    if (isFirstTick)
        storeParameters(channel);
    if (voice.isBackground && kCommandsOfChannels.find(cell.command) == std::string_view::npos)
        return;

    switch (cell.command)
    {
    case 'D': // volume slide
        addToVolume(&channel.volume, volumeOrPanStep(channel.volumeSlide, isFirstTick));
        break;
    case 'E': // pitch slide down
        slidePitch(voice, periodStep(channel.portamento, isFirstTick));
        break;
    case 'F': // pitch slide up
        slidePitch(voice, -periodStep(channel.portamento, isFirstTick));
        break;
    case 'G': // tone portamento: slides to the new note
        if (!isFirstTick)
            tonePortamento(channel, voice);
        break;
    case 'H': // vibrato
    case 'U': // fine vibrato
        if (!isFirstTick || !mHasOldEffects)
            vibrato(channel, voice);
        break;
    case 'I': // tremor: switches the note on and off
        tremor(channel);
        break;
    case 'J': // arpeggio
        arpeggio(channel, voice);
        break;
    case 'K': // vibrato and volume slide
        if (!isFirstTick || !mHasOldEffects)
            vibrato(channel, voice);
        addToVolume(&channel.volume, volumeOrPanStep(channel.volumeSlide, isFirstTick));
        break;
    case 'L': // tone portamento and volume slide
        if (!isFirstTick)
            tonePortamento(channel, voice);
        addToVolume(&channel.volume, volumeOrPanStep(channel.volumeSlide, isFirstTick));
        break;
    case 'M': // channel volume
        if (isFirstTick)
            channel.channelVolume = std::min<int>(cell.parameter, kFullVolume);
        break;
    case 'N': // channel volume slide
        addToVolume(&channel.channelVolume, volumeOrPanStep(channel.channelVolumeSlide, isFirstTick));
        break;
    case 'O': // sample offset
        if (isFirstTick)
            setOffset(channel, voice);
        break;
    case 'P': // pan slide
        // The upper 4 bits move the pan to the left on later ticks, but to the right on the first tick.
        if (const int change = volumeOrPanStep(channel.panSlide, isFirstTick))
            setPan(channel, voice, std::clamp(channel.pan + (isFirstTick ? change : -change), 0, kFullPan));
        break;
    case 'Q': // retrigger
        retrigger(channel, voice);
        break;
    case 'R': // tremolo
        tremolo(channel);
        break;
    case 'S':
        processSpecial(channel, voice);
        break;
    case 'V': // global volume
        if (isFirstTick)
            mGlobalVolume = std::min<int>(cell.parameter, kFullGlobalVolume);
        break;
    case 'W': // global volume slide
        addToVolume(&mGlobalVolume, volumeOrPanStep(mGlobalVolumeSlide, isFirstTick), kFullGlobalVolume);
        break;
    case 'X': // pan
        if (isFirstTick)
            setPan(channel, voice, cell.parameter / 4);
        break;
    case 'Y': // panbrello
        panbrello(channel, voice);
        break;
    }
}

void CodecIT::processSpecial(ITChannel &channel, ITVoice &voice)
{
    const int effect = channel.special >> 4, value = channel.special & 15;
    if (effect == 0xC && mTick == std::max(value, 1)) // note cut
    {
        channel.volume = 0;
        voice.update |= MUSIC_STOP;
    }
    if (mTick)
        return;
    switch (effect)
    {
    case 0x3: // waveform of the vibrato
        channel.vibrato.wave = value & 3;
        break;
    case 0x4: // waveform of the tremolo
        channel.tremolo.wave = value & 3;
        break;
    case 0x5: // waveform of the panbrello
        channel.panbrello.wave = value & 3;
        break;
    case 0x7: // actions for notes and envelopes
        if (mHasInstruments)
            processNoteAction(channel, voice, value);
        break;
    case 0x8: // pan
        setPan(channel, voice, 4 * value);
        break;
    case 0x9: // play the sample forwards (0xE) or backwards (0xF)
        if (value >= 0xE && !voice.isBackground)
            voice.isBackwards = value == 0xF;
        break;
    case 0xA: // upper bits of the sample offset
        channel.highOffset = uint8_t(value);
        break;
    }
}

void CodecIT::setPan(ITChannel &channel, ITVoice &voice, int pan)
{
    channel.pan = pan;
    if (!voice.isBackground)
        voice.pan = pan;
}

// Notes that are already playing don't change.
void CodecIT::setOffset(ITChannel &channel, ITVoice &voice)
{
    if (!voice.sample)
        return;
    const uint32_t offset = (storeParameter(&channel.offset, channel.cell.parameter) + 256u * channel.highOffset) * 256;
    const uint32_t end = voice.sample->end();
    if (voice.update & MUSIC_START)
        voice.startOffset = offset < end || !end ? offset : end - 1;
}

// --- Pitch

// If the pitch gets too high, the voice stops.
void CodecIT::slidePitch(ITVoice &voice, int periodChange)
{
    voice.period = std::min(voice.period + periodChange, kLongestPeriod);
    if (periodChange < 0 && voice.period < 1)
        voice.update |= MUSIC_STOP;
}

// In some modules, tone portamentos and pitch slides share their last parameter.
uint8_t &CodecIT::tonePortamentoMemory(ITChannel &channel)
{
    return mHasOwnTonePortamento ? channel.tonePortamento : channel.portamento;
}

void CodecIT::restartTonePortamento(ITChannel &channel)
{
    if (channel.cell.note && channel.cell.note <= kITNotes)
        channel.hasReachedTarget = false;
}

void CodecIT::tonePortamento(ITChannel &channel, ITVoice &voice)
{
    if (channel.hasReachedTarget || voice.isBackground)
        return;
    const int step = 4 * tonePortamentoMemory(channel), distance = channel.notePeriod - voice.period;
    channel.hasReachedTarget = std::abs(distance) <= step;
    voice.period += std::clamp(distance, -step, step);
}

// Plays three notes in turn, one in each tick: the note itself, and two higher ones.
void CodecIT::arpeggio(ITChannel &channel, ITVoice &voice)
{
    const int semitonesOfTick[] = {0, channel.arpeggio >> 4, channel.arpeggio & 15};
    if (const int semitones = semitonesOfTick[mTick % 3]; semitones && voice.sample)
        // periodDifference() counts half semitones.
        voice.periodDelta -= mPitch.periodDifference(channel.note, 2 * semitones, voice.sample->mMiddleCRate);
}

// --- Oscillators. Their positions are -32 to 31, but 0 to 255 for the panbrello (a vibrato of the pan).

static void advance(ITChannel::Oscillator *lfo)
{
    lfo->position += lfo->speed;
    if (lfo->position > 31)
        lfo->position -= 64;
}

// Returns the absolute value of the wave, 0 to 255. If the position is negative, the caller must negate the result.
static int halfWave(const ITChannel::Oscillator &lfo)
{
    const int step = lfo.position & 31;
    if (lfo.wave == 1)
        return lfo.position < 0 ? 255 - 8 * step : 8 * step;
    return lfo.wave == 2 ? 255 : kMusicSine[step];
}

void CodecIT::vibrato(ITChannel &channel, ITVoice &voice)
{
    constexpr int kRandomWave = 3;
    ITChannel::Oscillator &lfo = channel.vibrato;
    const int wave = lfo.wave == kRandomWave ? int(mRandom() & 255) : halfWave(lfo);
    const int oldEffectsFactor = mHasOldEffects ? 2 : 1;
    const bool wasNegative = lfo.position < 0;
    advance(&lfo);
    if (channel.vibratoIsFine)
    {
        const int change = lfo.depth * wave / 128 * oldEffectsFactor;
        voice.periodDelta += wasNegative ? -change : change;
    }
    else
    {
        // The normal vibrato first raises the pitch, the fine one first lowers it. The sign of the normal one depends
        // on the position of the next tick.
        const int change = (lfo.depth * wave / 64 & ~1) * oldEffectsFactor;
        voice.periodDelta += lfo.position < 0 ? change : -change;
    }
}

void CodecIT::tremolo(ITChannel &channel)
{
    ITChannel::Oscillator &lfo = channel.tremolo;
    const int change = lfo.depth * halfWave(lfo) / 64;
    channel.volumeDelta =
        lfo.position < 0 ? -std::min(change, channel.volume) : std::min(change, kFullVolume - channel.volume);
    advance(&lfo);
}

void CodecIT::tremor(ITChannel &channel)
{
    if (channel.tremorCount >= channel.tremorOnTicks) // the note is switched off
        channel.volumeDelta = -channel.volume;
    if (++channel.tremorCount >= channel.tremorOnTicks + channel.tremorOffTicks)
        channel.tremorCount = 0;
}

void CodecIT::panbrello(ITChannel &channel, ITVoice &voice)
{
    ITChannel::Oscillator &lfo = channel.panbrello;
    const int position = lfo.position;
    const int wave = lfo.wave == 1   ? (128 - position) >> 1
                     : lfo.wave == 2 ? (position < 128 ? 64 : -64)
                                     : musicWave(position);
    voice.panDelta = std::min(lfo.depth * wave >> 5, kFullPan - voice.pan);
    lfo.position = (position + lfo.speed) & 255;
}

void CodecIT::processNoteAction(ITChannel &channel, ITVoice &voice, int kind)
{
    constexpr ITNoteAction kBackgroundActions[] = {ITNoteAction::CUT, ITNoteAction::NOTE_OFF, ITNoteAction::FADE};
    if (kind < 3)
    {
        for (MusicVoice *each = channel.voice; each; each = each->next)
            if (ITVoice &background = static_cast<ITVoice &>(*each); background.isBackground)
                endNote(background, kBackgroundActions[kind]);
    }
    else if (kind < 7)
        voice.newNoteAction = ITNoteAction(kind - 3);
    else if (const ITInstrument *instrument = instrumentOf(voice); instrument && kind < 9)
        voice.hasVolumeEnvelope = kind == 8 && instrument->volumeEnvelope.nodeCount > 1;
}

// Starts the sample again after each interval, and changes the volume each time.
void CodecIT::retrigger(ITChannel &channel, ITVoice &voice)
{
    const int interval = channel.retrigger & 15;
    if (channel.retriggerCount && !interval)
        return;
    if (channel.retriggerCount && channel.retriggerCount % interval == 0)
    {
        channel.volume = retriggeredVolume(channel.volume, channel.retrigger >> 4);
        voice.update |= MUSIC_START;
    }
    channel.retriggerCount++;
}
