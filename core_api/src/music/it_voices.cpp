// Plays the notes of IT modules: selects instrument and sample, ends or continues the previous note, and updates
// envelopes, fades and filters of each voice at every tick.
//
// - A source (MusicSource) plays the sample of a voice. Until the end of a tick, only the fields of the voice change,
//   and ITVoice::update gets the flags MUSIC_START or MUSIC_STOP. Then processVoice() passes the changes to the source.
// - A source plays into the mix of the song, or into an effect slot: a plug-in effect that the module contains.
#include "music/codec_it.h"
#include "music/it_envelope.h"

#include <algorithm>
#include <cmath>

constexpr int kUnfadedVolume = 1024;     // value of MusicVoice::fadeout until a note fades out
constexpr int kFullVibratoDepth = 65536; // highest value of ITVoice::vibratoSweep

const ITInstrument *CodecIT::instrumentOf(const ITVoice &voice) const
{
    return mHasInstruments && voice.instrument >= 0 && voice.instrument < mInstruments.count()
               ? &mInstruments[voice.instrument]
               : nullptr;
}

// --- Notes

// Called once for each row, at the tick at which the cell takes effect.
void CodecIT::beginNote(ITChannel &channel)
{
    const ITCell &cell = channel.cell;
    // After a tremolo (R), the note keeps the volume that it has reached.
    if (channel.lastCommand == 'R' && cell.command != 'R')
        channel.volume = std::clamp(channel.volume + channel.volumeDelta, 0, 64);
    channel.volumeDelta = 0;
    channel.lastCommand = cell.command;
    voiceOf(channel).panDelta = 0;

    const bool hasNote = cell.note && cell.note <= kITNotes;
    if (hasNote)
        channel.note = cell.note - 1;
    if (cell.instrument)
        channel.instrument = cell.instrument - 1;
    // Bit 7 of the pan in the file means that the channel is off.
    const bool isOn = !(mInitialPan[channel.index] & 0x80);
    if (isOn && (hasNote || (cell.instrument && !channel.voice)))
        playNote(channel);
    if (const ITVoice &voice = voiceOf(channel); cell.instrument && voice.sample)
        channel.volume = std::min<int>(voice.sample->mVolume, 64);
}

// Plays channel.note with channel.instrument: starts a voice, or lets the playing voice slide to the note.
void CodecIT::playNote(ITChannel &channel)
{
    const ITInstrument *const instrument =
        mHasInstruments && channel.instrument < mInstruments.count() ? &mInstruments[channel.instrument] : nullptr;
    if (mHasInstruments && !instrument)
        return;
    // The instrument has a table that says for each note which note and which sample it plays instead. Without
    // instruments, the number in the cell is that of a sample.
    const ITInstrument::Key key =
        instrument ? instrument->keys[channel.note]
                   : ITInstrument::Key{uint8_t(channel.note), uint8_t(std::min(channel.instrument + 1, 255))};
    if (!key.sample)
        return;
    channel.sampleIndex = key.sample - 1;
    if (instrument && channel.voice)
        endDuplicates(channel, *instrument);

    // A tone portamento slides the playing voice to the new note, instead of starting a new voice. A cell can have this
    // effect as its command (G or L) or in its volume column.
    const ITCell &cell = channel.cell;
    const bool slidesToNote = cell.command == 'G' || cell.command == 'L' || (cell.volume > 193 && cell.volume <= 203);
    const bool hadVoice = channel.voice, keepsVoice = slidesToNote && hadVoice;
    const ITVoice previousVoice = voiceOf(channel);
    ITVoice &voice = keepsVoice ? voiceOf(channel) : takeVoice(channel);
    if (!keepsVoice)
    {
        voice.isBackground = false;
        voice.instrument = channel.instrument;
        voice.note = channel.note;
        voice.sampleIndex = channel.sampleIndex;
        const bool hasSample = channel.sampleIndex < mSamples.count() && mSamples[channel.sampleIndex]->mData;
        voice.sample = hasSample ? mSamples[channel.sampleIndex].get() : &mSilence;
        if (instrument)
        {
            voice.newNoteAction = instrument->newNoteAction;
            voice.hasVolumeEnvelope = instrument->volumeEnvelope.isOn;
        }
    }
    channel.notePeriod = mPitch.period(key.note, voice.sample->mMiddleCRate);
    if (!keepsVoice)
        startVoice(channel, voice, instrument);
    if (!keepsVoice || mHasOwnTonePortamento) // in some modules, a tone portamento also starts the envelopes again
        startEnvelopes(voice, hadVoice ? &previousVoice : nullptr, instrument);
}

void CodecIT::endDuplicates(ITChannel &channel, const ITInstrument &instrument)
{
    const auto isDuplicate = [&](const ITVoice &voice)
    {
        switch (instrument.duplicateCheck)
        {
        case ITDuplicateCheck::NOTE:
            return voice.note == channel.note;
        case ITDuplicateCheck::SAMPLE:
            return voice.sampleIndex == channel.sampleIndex;
        case ITDuplicateCheck::INSTRUMENT:
            return voice.instrument == channel.instrument;
        default:
            return false;
        }
    };
    for (MusicVoice *each = channel.voice; each; each = each->next)
        if (ITVoice &voice = static_cast<ITVoice &>(*each); isDuplicate(voice))
            endNote(voice, instrument.duplicateAction);
}

// The old voice continues in the background if its newNoteAction isn't CUT.
ITVoice &CodecIT::takeVoice(ITChannel &channel)
{
    if (channel.voice)
    {
        ITVoice &voice = voiceOf(channel);
        if (!mHasInstruments || voice.newNoteAction == ITNoteAction::CUT)
            return voice;
        voice.isBackground = true;
        // A silent note is cut, so that it doesn't occupy a voice.
        endNote(voice, channel.volume ? voice.newNoteAction : ITNoteAction::CUT);
    }
    MusicVoice *voice = &idleVoice(); // is never heard; gets the note if no voice can be freed
    if (allocVoice(channel, &voice) != ZIRK_OK)
    {
        freeBackgroundVoice();
        allocVoice(channel, &voice);
    }
    return static_cast<ITVoice &>(*voice);
}

void CodecIT::freeBackgroundVoice()
{
    ITChannel *channelOfQuietest = nullptr;
    ITVoice *quietest = nullptr;
    for (int i = 0; i < mChannels.count(); ++i)
        for (MusicVoice *each = mChannels[i].voice; each; each = each->next)
        {
            ITVoice &voice = static_cast<ITVoice &>(*each);
            const bool isQuieter = !quietest || voice.level < quietest->level ||
                                   (voice.level == quietest->level && voice.ticks > quietest->ticks);
            if (!voice.isBackground || !isQuieter)
                continue;
            channelOfQuietest = &channel(i);
            quietest = &voice;
        }
    if (quietest)
        releaseVoice(*channelOfQuietest, *quietest);
}

void CodecIT::endNote(ITVoice &voice, ITNoteAction action)
{
    if (action == ITNoteAction::CUT)
        voice.update |= MUSIC_STOP;
    else if (action == ITNoteAction::NOTE_OFF)
        releaseNote(voice);
    else if (action == ITNoteAction::FADE)
        voice.isFading = true;
}

// A note-off: ends the sustain loops of the envelopes. Without a volume envelope, or if that envelope has a normal
// loop, too, the note would never end, so it fades out.
void CodecIT::releaseNote(ITVoice &voice)
{
    const ITInstrument *const instrument = instrumentOf(voice);
    voice.isReleased = true;
    if (!voice.hasVolumeEnvelope || (instrument && instrument->volumeEnvelope.loop.isOn))
        voice.isFading = true;
}

void CodecIT::startVoice(ITChannel &channel, ITVoice &voice, const ITInstrument *instrument)
{
    channel.vibrato.position = channel.tremolo.position = channel.panbrello.position = 0;
    channel.tremorCount = channel.retriggerCount = 0;
    voice.period = channel.notePeriod;
    voice.periodDelta = voice.panDelta = 0; // a reused voice still has the values of its previous note
    voice.isBackwards = false;
    voice.ticks = 0;
    voice.update = MUSIC_START;

    const auto &sample = static_cast<const ITSample &>(*voice.sample);
    voice.globalVolume = sample.globalVolume;
    voice.pan = channel.pan;
    if (instrument && instrument->pan >= 0)
        voice.pan = instrument->pan * 64 / 63;
    if (sample.pan >= 0)
        voice.pan = sample.pan;
    if (instrument)
    {
        voice.globalVolume = sample.globalVolume * instrument->globalVolume / 128;
        voice.pan += (channel.note - instrument->panCentre) * instrument->panSeparation / 8;
    }
}

// Starts the envelopes of a note. An envelope with the flag isCarried continues at the position of the previous note's
// envelope.
void CodecIT::startEnvelopes(ITVoice &voice, const ITVoice *previousVoice, const ITInstrument *instrument)
{
    if (!instrument)
        return;
    voice.isReleased = voice.isFading = false;
    voice.fadeout = kUnfadedVolume;
    voice.vibratoPosition = voice.vibratoSweep = 0;
    const auto start = [&](MusicEnvelope MusicVoice::*state, const ITEnvelope &envelope, int firstOutput)
    {
        const bool isCarriedOver = previousVoice && envelope.isCarried && voice.newNoteAction != ITNoteAction::CUT;
        voice.*state =
            isCarriedOver ? previousVoice->*state : MusicEnvelope{.value = firstOutput * 65536, .output = firstOutput};
        (voice.*state).finished = false;
    };
    start(&MusicVoice::volumeEnvelope, instrument->volumeEnvelope, 64);
    start(&MusicVoice::panEnvelope, instrument->panEnvelope, 0);
    start(&MusicVoice::pitchEnvelope, instrument->pitchEnvelope, 0);
}

// --- Updates of a voice at each tick

void CodecIT::processVoice(ITChannel &channel, ITVoice &voice)
{
    const ITInstrument *const instrument = instrumentOf(voice);
    if (instrument)
        processEnvelopes(channel, voice, *instrument);
    processAutoVibrato(voice);
    if (!voice.isBackground)
        voice.volume = channel.volume;

    const uint8_t update = std::exchange(voice.update, uint8_t(0));
    if (update & MUSIC_STOP)
    {
        voice.startOffset = 0;
        releaseVoice(channel, voice);
        return;
    }
    if (update & MUSIC_START)
        startSource(channel, voice, instrument);
    if (voice.source)
    {
        setLevel(channel, voice, instrument);
        setFrequency(voice, instrument);
        if (instrument && instrument->usesFilter())
            setFilter(voice, *instrument);
    }
    releaseVoiceIfStopped(channel, voice);
}

void CodecIT::processEnvelopes(ITChannel &channel, ITVoice &voice, const ITInstrument &instrument)
{
    const auto keepValue = [](int value) { return value; };
    if (voice.hasVolumeEnvelope && !voice.volumeEnvelope.finished)
        stepEnvelope(instrument.volumeEnvelope, &voice.volumeEnvelope, voice.isReleased, keepValue);
    else if (voice.hasVolumeEnvelope)
    {
        voice.isFading = true;
        if (!voice.volumeEnvelope.output)
            voice.update |= MUSIC_STOP;
    }
    if (instrument.panEnvelope.isOn && !voice.panEnvelope.finished)
        stepEnvelope(instrument.panEnvelope, &voice.panEnvelope, voice.isReleased, keepValue);
    if (instrument.pitchEnvelope.isOn && !voice.pitchEnvelope.finished)
    {
        // The difference between two of these changes must fit into an int with 16 bits of fraction: see
        // stepEnvelope().
        constexpr int kMaxPeriodChange = 16383;
        const uint32_t rate = voice.sample->mMiddleCRate;
        const auto toPeriodOrCutoff = [&](int value)
        {
            return instrument.pitchEnvelope.isFilter ? value * 32
                                                     : std::clamp(mPitch.periodDifference(channel.note, value, rate),
                                                                  -kMaxPeriodChange, kMaxPeriodChange);
        };
        stepEnvelope(instrument.pitchEnvelope, &voice.pitchEnvelope, voice.isReleased, toPeriodOrCutoff);
    }
    if (voice.isFading)
    {
        voice.fadeout -= instrument.fadeout;
        if (voice.fadeout <= 0)
            voice.update |= MUSIC_STOP;
    }
}

// The automatic vibrato of the sample. Its depth increases from the start of the note.
void CodecIT::processAutoVibrato(ITVoice &voice)
{
    const auto &sample = static_cast<const ITSample &>(*voice.sample);
    if (!sample.vibratoDepth)
        return;
    const int position = voice.vibratoPosition;
    const int wave = sample.vibratoWave == 1   ? (128 - ((position + 128) & 255)) >> 1
                     : sample.vibratoWave == 2 ? (position < 128 ? 64 : -64)
                                               : musicWave(position);
    voice.periodDelta -= -(sample.vibratoDepth * voice.vibratoSweep * wave) >> 22;
    voice.vibratoSweep = std::min(voice.vibratoSweep + 16 * sample.vibratoRate, kFullVibratoDepth);
    voice.vibratoPosition = (position + sample.vibratoSpeed) & 255;
}

// --- The source of a voice

CodecIT::Output &CodecIT::outputOf(const ITVoice &voice)
{
    const int firstSource = 2 * voice.index; // each voice has two sources: see MusicSong::mSources
    return mOutputs[voice.source == mSources[firstSource].get() ? firstSource : firstSource + 1];
}

void CodecIT::startSource(ITChannel &channel, ITVoice &voice, const ITInstrument *instrument)
{
    playSample(voice, *voice.sample);
    if (!voice.source || !voice.sample->mData)
        return;
    if (voice.isBackwards)
        voice.source->setPositionInternal(positionOf(voice.sample->mLength - 1));
    // The effect slot of the channel is used before that of the instrument.
    const int channelEffectSlot = mChannelEffectSlot[channel.index]; // counted from 1; 0: none
    Output &output = outputOf(voice) = {};
    output.effectInput = mEffectSlots.inputBuffer(channelEffectSlot ? channelEffectSlot - 1
                                                  : instrument      ? instrument->effectSlot
                                                                    : -1);
}

void CodecIT::setLevel(ITChannel &channel, ITVoice &voice, const ITInstrument *instrument)
{
    const int volumeDelta = voice.isBackground ? 0 : channel.volumeDelta;
    // If all volumes have their highest value, the gain is 0.5.
    float volume = float(std::clamp(voice.volume + volumeDelta, 0, 64)) * float(channel.channelVolume) *
                   float(voice.globalVolume) * float(mGlobalVolume) * float(mMixingVolume) * 0x1p-33f;
    int pan = voice.pan + voice.panDelta;
    if (instrument)
    {
        // An envelope that continues that of another instrument still has its slope, and may leave the range.
        const int envelopeVolume = std::clamp(voice.volumeEnvelope.output, 0, 64);
        volume *= float(envelopeVolume) * float(voice.fadeout) * 0x1p-16f;
        pan += voice.panEnvelope.output;
    }
    voice.level = volume;
    ++voice.ticks;
    constexpr float kPanScale = 0.0317460336f; // 2 / 63
    voice.source->setLevel(volume * hostVolumeOf(channel), float(pan) * kPanScale - 1);
}

void CodecIT::setFrequency(ITVoice &voice, const ITInstrument *instrument)
{
    int period = voice.period + voice.periodDelta;
    if (instrument && !instrument->pitchEnvelope.isFilter)
        period -= voice.pitchEnvelope.output;
    if (const float hz = mPitch.frequency(period); hz > 0)
        voice.source->setFrequency(voice.isBackwards ? -hz : hz);
}

void CodecIT::setFilter(ITVoice &voice, const ITInstrument &instrument)
{
    const float rate = float(mWaveFormat.frequency);
    // The instrument's cutoff, scaled by the envelope, is a number of octaves above 110 Hz. The envelope's value is
    // -256 to 256. Without a filter envelope, it is 256: the cutoff is not reduced.
    const int envelopeCutoff = instrument.pitchEnvelope.isFilter ? voice.pitchEnvelope.output / 4 : 256;
    const float octaves = float((envelopeCutoff + 256) * instrument.cutoff) / (mHasWideFilter ? 10240 : 12288);
    const float cutoff = std::min(std::clamp(110 * std::exp2(octaves + 0.25f), 120.0f, 20000.0f), rate / 2);
    Output &output = outputOf(voice);
    if (output.cutoff == cutoff)
        return;
    for (ITLowpassHistory &history : output.history)
        history.adaptToCutoff(output.cutoff, cutoff);
    output.cutoff = cutoff;
    output.filter = ITLowpass(cutoff, float(std::max(instrument.resonance, 1)), rate);
}

// Adds the next frames of all sources to `mix` or to the inputs of the effect slots, and then runs these effects.
// Without `mix`, the sources only move on.
void CodecIT::render(float *mix, uint32_t frames)
{
    for (int i = 0; i < mSources.count(); ++i)
    {
        MusicSource &source = *mSources[i];
        Output &output = mOutputs[i];
        const bool isRinging = output.cutoff && source.hasEndedAudibly(); // only the filter is still heard
        if (!source.isPlaying() && !isRinging)
            continue;
        float *const destination = output.effectInput ? output.effectInput : mix;
        if (!mix)
            source.play(nullptr, frames);
        else if (!output.cutoff) // no filter
            source.mix(destination, mScratch.get(), frames);
        else
        {
            float *const playedFrames = mScratch.get();
            const int channels = source.mSound->mChannels;
            source.play(playedFrames, frames);
            for (int channel = 0; channel < channels; ++channel)
                output.history[channel].run(output.filter, playedFrames + channel, frames, channels);
            source.add(playedFrames, destination, frames);
        }
    }
    if (mix)
        mEffectSlots.run(mix, frames);
}
