// Plays the cells of XM modules: notes, the volume column, effects, and the envelopes and vibrato of instruments. For
// cells, ticks and periods, see music/tracker.h.
//
// The key of a note selects a sample of the instrument. The sample then says how far the pitch is from the key.
#include "music/codec_xm.h"
#include "music/mod_effects.h"

#include <algorithm>
#include <cmath>

// Markers in the list of orders. Smaller values are pattern numbers.
constexpr uint8_t kSkipMarker = 254;
constexpr uint8_t kEndMarker = 255;

// Effects that MOD modules don't have. Trackers show them as the letters from G on.
enum
{
    GLOBAL_VOLUME = 16,
    SLIDE_GLOBAL_VOLUME = 17,
    KEY_OFF = 20,
    ENVELOPE_POSITION = 21,
    SLIDE_PAN = 25,
    MULTI_RETRIGGER = 27,
    TREMOR = 29,
    EXTRA_FINE_SLIDE = 33
};

// Effects in the volume column: the upper 4 bits of MusicCell::volume. The lower 4 bits are the effect's value. If the
// upper 4 bits are 1 to 5, the cell sets the volume instead.
enum
{
    COLUMN_SLIDE_DOWN = 0x6, // of the volume
    COLUMN_SLIDE_UP = 0x7,
    COLUMN_FINE_DOWN = 0x8, // of the volume, only in the first tick
    COLUMN_FINE_UP = 0x9,
    COLUMN_VIBRATO_SPEED = 0xA,
    COLUMN_VIBRATO = 0xB,
    COLUMN_PAN = 0xC,
    COLUMN_PAN_LEFT = 0xD,
    COLUMN_PAN_RIGHT = 0xE,
    COLUMN_SLIDE_TO_NOTE = 0xF
};

static bool isNote(const MusicCell &cell)
{
    return cell.note && cell.note != kKeyOff;
}

// --- Envelopes

int XMEnvelope::delta(int point) const
{
    const int ticks = points[point + 1].tick - points[point].tick;
    return ticks ? (value(point + 1) - value(point)) / ticks : 0;
}

void XMEnvelope::step(MusicEnvelope &state, bool keyOff) const
{
    const auto isPointReached = [&] { return state.point < pointCount && state.tick == points[state.point].tick; };
    if (state.point < pointCount && (!state.point || isPointReached()))
    {
        int pointsPassed = 0;
        do
        {
            if (state.point == loopEndPoint)
            {
                state.point = loopStartPoint;
                state.tick = points[loopStartPoint].tick;
            }
            const bool isLast = state.point == pointCount - 1;
            if (isLast || (state.point == sustainPoint && !keyOff))
            {
                state.output = value(state.point) >> 16;
                state.finished = isLast;
                return;
            }
            state.delta = delta(state.point);
            state.value = value(state.point);
            ++state.point;
        } while (isPointReached() && ++pointsPassed < kMaxPoints); // several points may have the same tick
    }
    else
        state.value = std::clamp(state.value + state.delta, 0, 64 << 16);
    state.output = state.value >> 16;
    ++state.tick;
}

void XMEnvelope::seek(MusicEnvelope &state, int tick) const
{
    int point = 0;
    while (point < pointCount - 1 && points[point + 1].tick < tick)
        ++point;
    state.finished = point >= pointCount - 1;
    if (state.finished)
    {
        state.output = value(pointCount - 1) >> 16;
        return;
    }
    state.tick = tick;
    state.delta = delta(point);
    const int64_t change = int64_t(tick - points[point].tick) * state.delta;
    state.value = int(std::clamp<int64_t>(value(point) + change, 0, 64 << 16));
    state.output = state.value >> 16;
    state.point = point + 1;
}

// --- Pitch

int CodecXM::periodOf(int note, int finetune) const
{
    if (mIsLinear)
        return (120 - note) * 64 - finetune / 2;
    // Finetune interpolates between the periods of two neighbouring notes, in 128 steps.
    note = std::clamp(note, 0, kMusicNotes - 1);
    const bool usesLowerNeighbour = (finetune < 0 && note) || note == kMusicNotes - 1;
    // The note and its neighbour: higherNote[0] is the period of the higher one, higherNote[-1] that of the lower one.
    const int *const higherNote = &kMusicPeriods[usesLowerNeighbour ? note : note + 1];
    return kMusicPeriods[note] + (higherNote[0] - higherNote[-1]) * finetune / 128;
}

int CodecXM::arpeggioDelta(const CellContext &context, int semitones) const
{
    const int finetune = context.sample.mFinetune;
    return periodOf(context.channel.note + semitones, finetune) - periodOf(context.channel.note, finetune);
}

float CodecXM::frequency(int period) const
{
    if (!mIsLinear || !period)
        return frequencyOf(period);
    // An octave has 12 * 64 = 768 linear periods. Period 4608 is middle C, which plays at 8363 Hz.
    return std::floor(std::exp2(float(4608 - std::max(period, 1)) / 768) * 8363 + 0.5f);
}

// --- Notes

void CodecXM::restoreFinetunes(int firstRow)
{
    for (XMSample &sample : mXMSamples)
        if (sample.mFinetuneRow >= firstRow)
            sample.mFinetune = sample.mFileFinetune;
}

// After an end marker, the song continues at its restart order.
void CodecXM::skipMarkers()
{
    int ordersLeft = mNumOrders; // a limit, because the list of orders may contain only markers
    while (mOrders[mOrder] >= kSkipMarker && ordersLeft--)
    {
        const bool isEnd = mOrders[mOrder] == kEndMarker;
        if (!isEnd && mOrder + 1 >= mNumOrders)
        {
            stopAll();
            return;
        }
        mOrder = isEnd ? mRestartOrder : mOrder + 1;
        if (isEnd)
            onListRestart();
    }
    if (mOrders[mOrder] >= kSkipMarker)
        stopAll();
}

// Collects what the effects of a cell need: the channel with its voice, instrument and sample.
CodecXM::CellContext CodecXM::contextOf(XMChannel &channel, const MusicCell &cell)
{
    const bool hasInstrument = channel.instrument < mInstruments.count();
    const XMInstrument &instrument = hasInstrument ? mInstruments[channel.instrument] : mNoInstrument;
    const int sampleNumber = instrument.sampleOfKey[channel.key];
    XMSample &sample =
        sampleNumber < instrument.numSamples ? mXMSamples[instrument.firstSample + sampleNumber] : mNoXMSample;
    return {channel, static_cast<XMVoice &>(voiceOf(channel)), instrument, sample, cell};
}

// A module whose header contains the speed 0 ends after its first tick.
void CodecXM::update(bool isAudible)
{
    TrackerSong::update(isAudible);
    mFinished |= !mSpeed;
}

void CodecXM::startCell(TrackerChannel &trackerChannel, const MusicCell &cell, bool isAudible)
{
    XMChannel &channel = static_cast<XMChannel &>(trackerChannel);
    const bool slidesToNote = cell.effect == SLIDE_TO_NOTE || cell.effect == SLIDE_TO_NOTE_AND_VOLUME;
    const bool keepsNote = slidesToNote && canSlideNote(channel); // the playing note slides to the new pitch
    if (cell.instrument && !keepsNote)
        channel.instrument = cell.instrument - 1;
    if (isNote(cell) && !keepsNote)
        channel.key = cell.note - 1;
    if (isNote(cell))
        voiceForNote(channel); // gives the channel a voice if it has none
    const CellContext context = contextOf(channel, cell);
    XMVoice &voice = context.voice;
    const XMVoice voiceBeforeCell = voice;
    endPreviousEffects(channel, voice, cell, TREMOLO);
    voice.update = MUSIC_FREQUENCY | MUSIC_VOLUME;
    if (isNote(cell))
    {
        channel.note = cell.note - 1 + context.sample.mRelativeNote;
        channel.notePeriod = periodOf(channel.note, context.sample.mFinetune);
        if (!keepsNote)
            voice.period = channel.notePeriod;
        voice.update |= MUSIC_START;
    }
    applyNoteColumns(context);
    if (keepsNote)
        voice.update &= ~MUSIC_START;
    startEffect(context);
    if (cell.effect == EXTENDED && cell.high() == Extended::DELAY)
    {
        // The note starts in a later tick: see continueExtended(). Until then, the previous note continues.
        voice.volume = voiceBeforeCell.volume;
        voice.period = voiceBeforeCell.period;
        voice.pan = voiceBeforeCell.pan;
        voice.update = 0;
    }
    instrumentVibrato(context);
    if (isAudible)
        updateVoice(context);
}

void CodecXM::restartVoice(const CellContext &context)
{
    XMVoice &voice = context.voice;
    voice.volume = context.sample.mVolume;
    voice.pan = context.sample.mPan;
    voice.volumeEnvelope = {.output = 64};
    voice.panEnvelope = {.output = 32};
    voice.fadeout = kFullFadeout;
    voice.keyOff = false;
    voice.vibratoPosition = voice.vibratoTicks = 0;
    context.channel.vibrato.restart();
    context.channel.tremolo.restart();
    context.channel.tremor.count = 0;
    voice.update |= MUSIC_VOLUME | MUSIC_PAN;
}

void CodecXM::applyNoteColumns(const CellContext &context)
{
    if (context.cell.instrument)
        restartVoice(context);
    if (context.cell.volume)
        startVolumeColumn(context);
    context.voice.keyOff |= context.cell.note == kKeyOff || context.cell.effect == KEY_OFF;
    if (context.voice.keyOff && !context.instrument.volumeEnvelope.isOn)
        context.voice.volumeEnvelope.output = 0;
    stepEnvelopes(context);
}

// Runs the envelopes of the voice for one tick. After the key was released, the note also fades out.
void CodecXM::stepEnvelopes(const CellContext &context)
{
    XMVoice &voice = context.voice;
    if (context.instrument.volumeEnvelope.isOn && !voice.volumeEnvelope.finished)
    {
        context.instrument.volumeEnvelope.step(voice.volumeEnvelope, voice.keyOff);
        voice.update |= MUSIC_VOLUME;
    }
    if (context.instrument.panEnvelope.isOn && !voice.panEnvelope.finished)
    {
        context.instrument.panEnvelope.step(voice.panEnvelope, voice.keyOff);
        voice.update |= MUSIC_PAN;
    }
    if (voice.keyOff)
    {
        voice.fadeout = std::max(voice.fadeout - context.instrument.fadeout, 0);
        voice.update |= MUSIC_VOLUME;
    }
}

void CodecXM::continueCell(TrackerChannel &channel, const MusicCell &cell)
{
    const CellContext context = contextOf(static_cast<XMChannel &>(channel), cell);
    context.voice.volumeDelta = context.voice.periodDelta = 0;
    context.voice.update = 0;
    stepEnvelopes(context);
    continueVolumeColumn(context);
    continueEffect(context);
    // A delayed note may have started with a new voice.
    const CellContext currentContext = contextOf(static_cast<XMChannel &>(channel), cell);
    instrumentVibrato(currentContext);
    updateVoice(currentContext);
}

// Passes the changes of this tick to the source of the voice.
void CodecXM::updateVoice(const CellContext &context)
{
    const XMVoice &voice = context.voice;
    // At full level, the product of the factors is 64 * 64 * 65536 * 64 = 2^34. This becomes the volume 0.5.
    const float volume = float(voice.volume + voice.volumeDelta) * float(voice.volumeEnvelope.output) *
                         float(voice.fadeout) * float(mGlobalVolume) * 0x1p-35f;
    updateSource(context.channel, context.sample, volume, frequency(voice.period + voice.periodDelta));
}

// --- The volume column

void CodecXM::startVolumeColumn(const CellContext &context)
{
    XMVoice &voice = context.voice;
    XMChannel &channel = context.channel;
    const int value = context.cell.volume & 15;
    switch (context.cell.volume >> 4)
    {
    case COLUMN_SLIDE_DOWN:
    case COLUMN_FINE_DOWN:
        changeVolume(voice, -value);
        break;
    case COLUMN_SLIDE_UP:
    case COLUMN_FINE_UP:
        changeVolume(voice, value);
        break;
    case COLUMN_VIBRATO_SPEED:
        channel.vibrato.speed = uint8_t(value);
        break;
    case COLUMN_VIBRATO:
        channel.vibrato.depth = uint8_t(value);
        break;
    case COLUMN_PAN:
        voice.pan = 16 * value;
        voice.update |= MUSIC_PAN;
        break;
    case COLUMN_PAN_LEFT:
    case COLUMN_PAN_RIGHT: // these move the pan in the first tick, too
        continueVolumeColumn(context);
        break;
    case COLUMN_SLIDE_TO_NOTE:
        if (value)
            channel.slideSpeed = uint8_t(16 * value);
        channel.slideTarget = channel.notePeriod;
        if (voice.source && !voice.isSilenced) // the playing sample continues, at the pitch of the new note
            voice.update &= ~MUSIC_START;
        break;
    default:
        if (context.cell.volume >= 0x10 && context.cell.volume <= 0x50)
            voice.volume = context.cell.volume - 0x10;
        break;
    }
}

void CodecXM::continueVolumeColumn(const CellContext &context)
{
    XMVoice &voice = context.voice;
    const int value = context.cell.volume & 15;
    switch (context.cell.volume >> 4)
    {
    case COLUMN_SLIDE_DOWN:
        changeVolume(voice, -value);
        break;
    case COLUMN_SLIDE_UP:
        changeVolume(voice, value);
        break;
    case COLUMN_VIBRATO:
        context.channel.vibrato.depth = uint8_t(value);
        vibrato(context);
        context.channel.vibrato.advance();
        break;
    case COLUMN_PAN_LEFT:
        voice.pan -= value;
        voice.update |= MUSIC_PAN;
        break;
    case COLUMN_PAN_RIGHT:
        voice.pan += value;
        voice.update |= MUSIC_PAN;
        break;
    case COLUMN_SLIDE_TO_NOTE:
        slideToNote(context.channel, voice);
        break;
    }
}

// --- Effects

void CodecXM::startEffect(const CellContext &context)
{
    const auto [channel, voice, instrument, sample, cell] = context;
    const int parameter = cell.parameter;
    switch (cell.effect)
    {
    case SLIDE_UP:
        TrackerChannel::storeParameter(&channel.portamentoUp, parameter);
        break;
    case SLIDE_DOWN:
        TrackerChannel::storeParameter(&channel.portamento, parameter);
        break;
    case SLIDE_TO_NOTE:
    case SLIDE_TO_NOTE_AND_VOLUME:
        TrackerChannel::storeParameter(cell.effect == SLIDE_TO_NOTE ? &channel.slideSpeed : &channel.volumeSlide,
                                       parameter);
        channel.slideTarget = channel.notePeriod;
        break;
    case VIBRATO:
        channel.vibrato.set(cell);
        vibrato(context);
        break;
    case VIBRATO_AND_VOLUME:
        TrackerChannel::storeParameter(&channel.volumeSlide, parameter);
        vibrato(context);
        break;
    case TREMOLO:
        channel.tremolo.set(cell);
        break;
    case PAN:
        voice.pan = parameter;
        voice.update |= MUSIC_PAN;
        break;
    case OFFSET:
        setStartOffset(256u * TrackerChannel::storeParameter(&channel.offset, parameter), voice, sample);
        break;
    case SLIDE_VOLUME:
        TrackerChannel::storeParameter(&channel.volumeSlide, parameter);
        break;
    case JUMP:
        jumpToOrder(parameter);
        mFinished |= parameter >= mNumOrders; // a jump to an order that doesn't exist ends the song
        break;
    case VOLUME:
        voice.volume = parameter;
        break;
    case BREAK:
        breakToRow(cell);
        break;
    case EXTENDED:
        startExtended(context);
        break;
    case SPEED:
        setSpeedOrTempo(parameter);
        break;
    case GLOBAL_VOLUME:
        mGlobalVolume = std::min(parameter, 64);
        break;
    case SLIDE_GLOBAL_VOLUME:
        TrackerChannel::storeParameter(&channel.globalVolumeSlide, parameter);
        break;
    case ENVELOPE_POSITION:
        if (instrument.volumeEnvelope.isOn)
            instrument.volumeEnvelope.seek(voice.volumeEnvelope, parameter);
        break;
    case SLIDE_PAN:
        TrackerChannel::storeParameter(&channel.panSlide, parameter);
        break;
    case MULTI_RETRIGGER:
        channel.setRetrigger(cell);
        break;
    case TREMOR:
        channel.tremor.set(cell);
        tremor(channel, voice);
        break;
    case EXTRA_FINE_SLIDE:
        if (cell.high() == 1)
            voice.period -= TrackerChannel::storeParameter(&channel.extraFineUp, cell.low());
        else if (cell.high() == 2)
            voice.period += TrackerChannel::storeParameter(&channel.extraFineDown, cell.low());
        break;
    }
}

void CodecXM::startExtended(const CellContext &context)
{
    const auto [channel, voice, instrument, sample, cell] = context;
    const int value = cell.low();
    switch (cell.high())
    {
    case Extended::FINE_UP:
        voice.period -= kSlideStep * TrackerChannel::storeParameter(&channel.finePortamentoUp, value);
        break;
    case Extended::FINE_DOWN:
        voice.period += kSlideStep * TrackerChannel::storeParameter(&channel.finePortamentoDown, value);
        break;
    case Extended::FINETUNE:
        sample.mFinetune = value;
        sample.mFinetuneRow = rowNumber(mRow);
        break;
    case Extended::FINE_VOLUME_UP:
        raiseVolume(voice, TrackerChannel::storeParameter(&channel.fineVolume, value));
        break;
    case Extended::FINE_VOLUME_DOWN:
        slideVolume(voice, -TrackerChannel::storeParameter(&channel.fineVolume, value));
        break;
    default: // works in the same way in all formats
        TrackerSong::startExtended(cell.high(), value, channel, voice);
        break;
    }
}

void CodecXM::continueEffect(const CellContext &context)
{
    const auto [channel, voice, instrument, sample, cell] = context;
    const int volumeStep = slideStep(channel.volumeSlide);
    switch (cell.effect)
    {
    case ARPEGGIO:
        if (cell.parameter)
        {
            voice.periodDelta += mTick % 3 == 1   ? arpeggioDelta(context, cell.high())
                                 : mTick % 3 == 2 ? arpeggioDelta(context, cell.low())
                                                  : 0;
            voice.update |= MUSIC_FREQUENCY;
        }
        break;
    case SLIDE_UP:
        voice.period = std::max(voice.period - kSlideStep * channel.portamentoUp, kShortestPeriod);
        voice.update |= MUSIC_FREQUENCY;
        break;
    case SLIDE_DOWN:
        voice.period += kSlideStep * channel.portamento;
        voice.update |= MUSIC_FREQUENCY;
        break;
    case SLIDE_TO_NOTE:
        slideToNote(channel, voice);
        break;
    case SLIDE_TO_NOTE_AND_VOLUME:
        slideToNote(channel, voice);
        slideVolume(voice, volumeStep);
        break;
    case VIBRATO:
        vibrato(context);
        channel.vibrato.advance();
        break;
    case VIBRATO_AND_VOLUME:
        vibrato(context);
        channel.vibrato.advance();
        slideVolume(voice, volumeStep);
        break;
    case TREMOLO:
        tremolo(channel, voice, tremoloWaveform(channel));
        break;
    case SLIDE_VOLUME:
        slideVolume(voice, volumeStep);
        break;
    case EXTENDED:
        continueExtended(context);
        break;
    case SLIDE_GLOBAL_VOLUME:
        mGlobalVolume = slide(mGlobalVolume, slideStep(channel.globalVolumeSlide), 64);
        break;
    case SLIDE_PAN:
        voice.pan = slide(voice.pan, slideStep(channel.panSlide), 255);
        voice.update |= MUSIC_PAN;
        break;
    case MULTI_RETRIGGER:
        if (channel.retriggerInterval && mTick % channel.retriggerInterval == 0)
            multiRetrigger(context);
        break;
    case TREMOR:
        tremor(channel, voice);
        break;
    }
}

void CodecXM::continueExtended(const CellContext &context)
{
    const auto [channel, voice, instrument, sample, cell] = context;
    const int value = cell.low();
    switch (cell.high())
    {
    case Extended::RETRIGGER:
        if (value && mTick % value == 0)
            voice.update |= MUSIC_START;
        break;
    case Extended::CUT:
        cutNoteAt(value, voice);
        break;
    case Extended::DELAY:
        if (mTick != value)
        {
            voice.update = 0;
            break;
        }
        voiceForNote(channel); // gives the channel a voice if it has none
        const CellContext delayedNote = contextOf(channel, cell);
        delayedNote.voice.period = channel.notePeriod;
        delayedNote.voice.update = MUSIC_START;
        applyNoteColumns(delayedNote);
        break;
    }
}

// In XM modules, the actions 6 and 14 multiply the volume.
void CodecXM::multiRetrigger(const CellContext &context)
{
    const int action = context.channel.retriggerAction;
    int &volume = context.voice.volume;
    if (action == 6 || action == 14)
        volume = std::min(action == 6 ? volume * 2 / 3 : volume * 3 / 2, 64);
    else if (action)
        volume = retriggeredVolume(volume, action);
    context.voice.update |= MUSIC_START;
}

// Like the vibrato of MOD and S3M modules, but with the opposite sign: the pitch rises first.
void CodecXM::vibrato(const CellContext &context)
{
    context.voice.periodDelta = -vibratoDelta(context.channel.vibrato, false);
    context.voice.update |= MUSIC_FREQUENCY;
}

// Plays one tick of the automatic vibrato that the instrument adds to its notes.
void CodecXM::instrumentVibrato(const CellContext &context)
{
    const XMInstrument &instrument = context.instrument;
    XMVoice &voice = context.voice;
    voice.update |= MUSIC_FREQUENCY; // also ends the arpeggio or vibrato of the previous row
    if (!instrument.vibratoDepth)
        return;
    const int position = voice.vibratoPosition;
    int wave = 0;
    switch (instrument.vibratoType)
    {
    case 0: // sine
        wave = musicWave(position);
        break;
    case 1: // square
        wave = position < 128 ? 64 : -64;
        break;
    case 2: // falling ramp
        wave = (128 - ((position + 128) & 255)) >> 1;
        break;
    case 3: // rising ramp
        wave = (128 - ((384 - position) & 255)) >> 1;
        break;
    }
    wave *= instrument.vibratoDepth;
    if (instrument.vibratoSweep)
    {
        wave = wave * voice.vibratoTicks / instrument.vibratoSweep;
        voice.vibratoTicks = std::min<uint8_t>(uint8_t(voice.vibratoTicks + 1), instrument.vibratoSweep);
    }
    voice.periodDelta += wave >> 6;
    voice.vibratoPosition = uint8_t(position + instrument.vibratoRate);
}
