/*
 * Carries out the row, tick and effect steps that the codecs of module formats share. updateRow()
 * and updateEffects() look up the current row and hand its cells to startCell() and
 * continueCell(), which call the effects below. Those mostly write to the voice and flag the
 * change, and updateSource() finally turns the flags into calls on the source. Jumps, breaks and
 * delays go to song fields such as mNextOrder, mNextRow and mDelayTicks instead, so the order of
 * the channels matters.
 */
#include "music/tracker.h"

#include "file/file.h"
#include "runtime/strings.h"

#include <algorithm>
#include <string_view>

int MusicOscillator::level(Waveform waveform, Random &random) const
{
    // Both halves of the wave start at step 0: position -32 gives 0, and -1 gives 31.
    const int step = position & 31;
    switch (waveform)
    {
    case RAMP:
        // The positive half rises from 0 to 248. The negative half falls from 255 to 7, so after
        // the caller's negation the ramp rises from -255 to -7.
        return position < 0 ? 255 - step * 8 : step * 8;
    case SQUARE:
        return 255;
    case RANDOM:
        return random() & 255;
    default:
        return kMusicSine[step];
    }
}

// --- Reading

ZIRK_RESULT TrackerSong::readId(uint32_t offset, std::span<uint8_t> id)
{
    const bool hasRead = mFile->has(File::SEEKABLE) && mFile->seek(offset, SEEK_FROM_START) == ZIRK_OK &&
                         mFile->read(id.data(), 1, uint32_t(id.size()), nullptr) == ZIRK_OK;
    return hasRead ? ZIRK_OK : ZIRK_ERR_FORMAT;
}

ZIRK_RESULT TrackerSong::requireId(const char *codec, uint32_t offset, const char *id)
{
    // Limits `id` to 32 characters.
    uint8_t foundId[32];
    const std::string_view wantedId = id;
    ZIRK_REQUIRE_OK(readId(offset, {foundId, wantedId.size()}));
    if (hasId(foundId, id))
        return ZIRK_OK;
    logWrongId(codec, id, "", foundId);
    return ZIRK_ERR_FORMAT;
}

ZIRK_RESULT TrackerSong::createCells(MusicPattern &pattern, int rows)
{
    pattern.rows = rows;
    // The product is calculated in 64 bits, so that large counts don't wrap. 64 rows of 4 channels
    // need 1280 bytes. mChannels must already have its final size, because cellAt() uses it as the
    // row length.
    pattern.cells = makeArray<uint8_t>(uint64_t(rows) * uint32_t(mChannels.count()) * sizeof(MusicCell));
    return pattern.cells ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

ZIRK_RESULT TrackerSong::tagSample(int index, std::span<const uint8_t> name)
{
    char tagName[32];
    ZIRK_snprintf(tagName, sizeof(tagName), "Sample name %d", index);
    return metaData(ZIRK_TAGTYPE_ENGINE, tagName, name.data(), uint32_t(name.size()), ZIRK_TAGDATATYPE_STRING, false);
}

// --- Rows

void TrackerSong::restoreFinetunes(int firstRow)
{
    for (MusicSample &sample : mSamples)
        if (sample.mFinetuneRow >= firstRow)
            sample.mMiddleCRate = sample.mFileRate;
}

MusicSample &TrackerSong::sampleOf(const TrackerChannel &channel)
{
    // Effects may write to the result, so an unknown instrument gets a real object instead of
    // null.
    return channel.instrument < mSamples.count() ? mSamples[channel.instrument] : mNoSample;
}

const MusicCell *TrackerSong::cellsOfRow()
{
    MusicPattern *const pattern = currentPattern();
    return pattern && mRow < pattern->rows ? &cellAt(*pattern, mRow, 0) : nullptr;
}

void TrackerSong::updateRow(bool isAudible)
{
    // Must be cleared before the first cell, because breakToRow() uses it to see whether a channel
    // before it has jumped.
    mHasJumped = false;
    if (const MusicCell *const rowCells = cellsOfRow())
        for (int i = 0; i < mChannels.count(); ++i)
            startCell(static_cast<TrackerChannel &>(mChannels[i]), rowCells[i], isAudible);
}

void TrackerSong::updateEffects()
{
    if (const MusicCell *const rowCells = cellsOfRow())
        for (int i = 0; i < mChannels.count(); ++i)
            continueCell(static_cast<TrackerChannel &>(mChannels[i]), rowCells[i]);
}

MusicVoice &TrackerSong::voiceForNote(TrackerChannel &channel)
{
    if (!channel.voice)
        allocVoice(channel, nullptr);
    return voiceOf(channel);
}

void TrackerSong::updateSource(TrackerChannel &channel, MusicSample &sample, float volume, float hz)
{
    MusicVoice &voice = voiceOf(channel);
    // Comes first, because a sample that has just started needs its frequency, volume and pan even
    // if the cell changed none of them.
    if (voice.update & MUSIC_START)
    {
        playSample(voice, sample);
        voice.update |= MUSIC_FREQUENCY | MUSIC_VOLUME | MUSIC_PAN;
    }
    if (!voice.source)
        return;
    // A period of 0 gives 0 Hz; the source then keeps its frequency.
    if (voice.update & MUSIC_FREQUENCY && hz > 0)
        voice.source->setFrequency(hz);
    if (voice.update & MUSIC_VOLUME)
        voice.sourceVolume = volume * hostVolumeOf(channel);
    if (voice.update & MUSIC_PAN)
        voice.sourcePan = float(voice.pan - 128) * mPanScale;
    // The source takes both values together, so the one that didn't change comes from the voice.
    if (voice.update & (MUSIC_VOLUME | MUSIC_PAN))
        voice.source->setLevel(voice.sourceVolume, voice.sourcePan);
    if (voice.update & MUSIC_STOP)
    {
        voice.source->fadeOut();
        voice.startOffset = 0;
    }
}

// --- Effects

void TrackerSong::endPreviousEffects(TrackerChannel &channel, MusicVoice &voice, const MusicCell &cell, uint8_t tremolo)
{
    // The old effect is compared while the new one is stored, so a second call for the same cell
    // would miss the end of the tremolo. With volume 40 and delta -10, the note goes on at 30.
    // This must happen before the deltas are cleared.
    if (std::exchange(channel.lastEffect, cell.effect) == tremolo && cell.effect != tremolo)
        voice.volume += voice.volumeDelta;
    voice.volumeDelta = voice.periodDelta = 0;
}

void TrackerSong::startExtended(int effect, int value, TrackerChannel &channel, MusicVoice &voice)
{
    switch (effect)
    {
    case Extended::VIBRATO_WAVE:
        channel.vibrato.control = uint8_t(value);
        break;
    case Extended::FINETUNE:
        finetuneToRate(uint8_t(value), &sampleOf(channel).mMiddleCRate);
        sampleOf(channel).mFinetuneRow = rowNumber(mRow);
        break;
    case Extended::LOOP:
        loopPattern(channel, value);
        break;
    case Extended::TREMOLO_WAVE:
        channel.tremolo.control = uint8_t(value);
        break;
    case Extended::COARSE_PAN:
        voice.pan = 16 * value;
        voice.update |= MUSIC_PAN;
        break;
    case Extended::DELAY_PATTERN:
        // With 6 ticks per row, a value of 2 adds 12 ticks. A speed change in a later channel of
        // this row doesn't alter that.
        mDelayTicks = mSpeed * value;
        break;
    }
}

void TrackerSong::cutNoteAt(int tick, MusicVoice &voice) const
{
    if (mTick != tick)
        return;
    // The voice isn't stopped, so a later volume change can make the note heard again.
    voice.volume = 0;
    voice.update |= MUSIC_VOLUME;
}

void TrackerSong::setSpeedOrTempo(int parameter)
{
    // 0 changes nothing, so this effect can't set the speed to 0.
    if (parameter >= 32)
        setTempo(parameter);
    else if (parameter)
        mSpeed = parameter;
}

void TrackerSong::setStartOffset(uint32_t offset, MusicVoice &voice, const MusicSample &sample)
{
    if (offset >= sample.end())
        voice.update = (voice.update & ~MUSIC_START) | MUSIC_STOP;
    else if (voice.update & MUSIC_START)
        voice.startOffset = offset;
}

void TrackerSong::jumpToOrder(int order)
{
    mNextOrder = order < mNumOrders ? order : 0;
    // Also discards the row of a break in an earlier channel; only a break after the jump can
    // choose the row.
    mNextRow = 0;
    mHasJumped = true;
}

// If another effect in the same row has jumped to an order, continues in that order instead. The parameter contains the
// number of the row as two decimal digits, with 4 bits each.
void TrackerSong::breakToRow(const MusicCell &cell)
{
    // 0x25 means row 25, not 37. 0x64 would be row 64, which is out of range and becomes 0.
    const int row = 10 * cell.high() + cell.low();
    mNextRow = row < 64 ? row : 0;
    if (!mHasJumped)
        mNextOrder = mOrder + 1;
    if (mNextOrder >= mNumOrders)
        mNextOrder = 0;
}

void TrackerSong::changeVolume(MusicVoice &voice, int change)
{
    voice.volume = std::clamp(voice.volume + change, 0, 64);
    voice.update |= MUSIC_VOLUME;
}

void TrackerSong::slideToNote(const TrackerChannel &channel, MusicVoice &voice)
{
    const int step = kSlideStep * channel.slideSpeed;
    // The clamp prevents overshooting: with a step of 8, a period of 1000 reaches its target 1010
    // through 1008.
    voice.period += std::clamp(channel.slideTarget - voice.period, -step, step);
    voice.update |= MUSIC_FREQUENCY;
}

int TrackerSong::vibratoDelta(const MusicOscillator &oscillator, bool isFine)
{
    const int scaledWave = oscillator.depth * oscillator.level(oscillator.waveform(), mRandom);
    // The largest wave, 15 * 255 = 3825, gives 29 if fine, otherwise 119, which the mask reduces
    // to 116. The sign is applied afterwards, so that both halves are rounded alike.
    const int delta = isFine ? scaledWave >> 7 : scaledWave >> 5 & ~(kSlideStep - 1);
    return oscillator.position < 0 ? -delta : delta;
}

void TrackerSong::vibrato(TrackerChannel &channel, MusicVoice &voice, bool isFine)
{
    // Only the delta changes, so the vibrato never shifts the period itself.
    voice.periodDelta = vibratoDelta(channel.vibrato, isFine);
    voice.update |= MUSIC_FREQUENCY;
    channel.vibrato.advance();
}

void TrackerSong::tremolo(TrackerChannel &channel, MusicVoice &voice, MusicOscillator::Waveform waveform)
{
    MusicOscillator &oscillator = channel.tremolo;
    const int delta = oscillator.depth * oscillator.level(waveform, mRandom) >> 6;
    // Keeps the sum of volume and delta within 0 and 64: at volume 60, a delta of 59 becomes 4.
    voice.volumeDelta = oscillator.position < 0 ? -std::min(delta, voice.volume) : std::min(delta, 64 - voice.volume);
    voice.update |= MUSIC_VOLUME;
    oscillator.advance();
}

// Switches the note on and off alternately.
void TrackerSong::tremor(TrackerChannel &channel, MusicVoice &voice)
{
    MusicTremor &tremor = channel.tremor;
    // With 3 ticks on and 2 off, counts 0 to 2 play and 3 and 4 are silent. The volume itself is
    // kept for the next switch-on. While both times are still 0, every tick is silent.
    if (tremor.count >= tremor.onTicks) // the note is switched off
        voice.volumeDelta = -voice.volume;
    if (++tremor.count >= tremor.onTicks + tremor.offTicks)
        tremor.count = 0;
    voice.update |= MUSIC_VOLUME;
}
