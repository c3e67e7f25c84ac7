#include "music/midi_voice.h"
#include "music/music.h"

#include <algorithm>
#include <cmath>

constexpr float kInaudibleLevel = 1.0f / 1024;
constexpr double kHighestHz = 1e9;
constexpr float kAttenuationPerDecade = 200 * 65536; // this attenuation changes the level by a factor of 10

void CodecMIDIVoice::start(const CodecMIDIChannel &channel, const MIDINote &note)
{
    mChannel = &channel;
    mNote = note;
    mIsReleased = false;
    mAge = 0;
    mGain = std::pow(10.0f, std::clamp(float(note.sampleInfo.attenuation) / kAttenuationPerDecade, -5.0f, 5.0f));
    updateControls();
    mArticulation.set(note.articulation, mControls);

    if (source().isPlaying())
        mCurrentSource = !mCurrentSource;
    source().start(*note.wave, 0);
    source().setFrequency(note.wave->mDefaultFrequency);
    mPitch = 0;
    const DLSSampleInfo &info = note.sampleInfo;
    if (!info.numLoops) // the note plays without a loop, even if the wave has one
        source().mMode = 0;
    else if (info.loopLength > 1 && uint64_t(info.loopStart) + info.loopLength <= note.wave->mLength)
    {
        source().mLoopPoints = LoopPoints{info.loopStart, info.loopLength};
        source().mMode = ZIRK_LOOP_NORMAL;
    }
}

void CodecMIDIVoice::stopFadingSources()
{
    for (MusicSource &each : mSources)
        if (each.isFadingOut())
            each.stop();
}

void CodecMIDIVoice::silence()
{
    for (MusicSource &each : mSources)
        each.stop();
}

void CodecMIDIVoice::updateControls()
{
    mControls = mChannel->mControls;
    mControls.key = mNote.key;
    mControls.velocity = mNote.velocity;
}

bool CodecMIDIVoice::update(double ms)
{
    updateControls();
    MIDIEnvelope &envelope = mArticulation.volumeEnvelope;
    // If a key is pressed and released within the same step, the note continues for one more step, because otherwise it
    // would be silent.
    if (mIsReleased && !mChannel->mIsPedalDown && !envelope.isReleased() && !envelope.isStillSilent())
        envelope.release();
    const float gain = level(envelope.gain());
    if (!source().isPlaying() || envelope.hasEnded() || (envelope.isReleased() && gain < kInaudibleLevel))
        return false;
    source().setLevel(mChannel->mVolume * gain, mControls.pan / 64.0f - 1);
    if (const float cents = pitch(); cents != mPitch)
    {
        mPitch = cents;
        const double hz = std::exp2(double(cents) / 1200) * double(mNote.wave->mDefaultFrequency);
        source().setFrequency(float(std::min(hz, kHighestHz)));
    }
    envelope.advance(ms);
    mAge += ms;
    return true;
}

void CodecMIDIVoice::mix(float *sum, float *scratch, uint32_t frames)
{
    for (MusicSource &each : mSources)
        if (each.isPlaying())
            each.mix(sum, scratch, frames);
}

// The level is the square of the product of velocity, volume and expression, each from 0 to 1.
float CodecMIDIVoice::level(float envelopeGain) const
{
    const float controls = mControls.velocity / 127.0f * (mControls.volume / 127.0f) * (mControls.expression / 127.0f);
    const float level = controls * controls * mGain * envelopeGain;
    const float tremoloDepth = mArticulation.hasLFO ? mArticulation.tremoloDepth(mControls) : 0;
    return tremoloDepth != 0 ? level * std::clamp(1 + tremoloDepth * mArticulation.lfo(mAge), 0.0f, 1.0f) : level;
}

// Returns the current pitch of the note, in cents above the original pitch of the wave.
float CodecMIDIVoice::pitch() const
{
    float cents = 100.0f * float(mNote.key - mNote.sampleInfo.unityNote) + float(mNote.sampleInfo.fineTune) +
                  mChannel->pitchBend();
    if (mArticulation.pitchDepth != 0 && !mArticulation.volumeEnvelope.isReleased())
        cents += mArticulation.pitchEnvelope(mAge);
    const float vibratoDepth = mArticulation.hasLFO ? mArticulation.vibratoDepth(mControls) : 0;
    return vibratoDepth != 0 ? cents + vibratoDepth * mArticulation.lfo(mAge) : cents;
}
