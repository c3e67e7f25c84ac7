#include "effect/dsp_return.h"

#include "effect/dsp_send.h"
#include "effect/units.h"

ZIRK_RESULT DSPReturn::prepare()
{
    setValue(ZIRK_DSP_RETURN_ID, int32_t(mSystem->mNextReturnId.fetch_add(1) & INT32_MAX));
    return ZIRK_OK;
}

ZIRK_RESULT DSPReturn::onCreated()
{
    ZIRK_TRY(makeBuffer(ZIRK_SPEAKERMODE(value<int>(ZIRK_DSP_RETURN_IN_SPEAKER_MODE)), &mCarried));
    return mSystem->post(UnitEventCmd{this});
}

ZIRK_RESULT DSPReturn::checkValue(int index, int value) const
{
    if (index == ZIRK_DSP_RETURN_ID)
        return ZIRK_ERR_NOT_SUPPORTED;
    return value == ZIRK_SPEAKERMODE_RAW ? ZIRK_ERR_BAD_ARGUMENT : ZIRK_OK;
}

ZIRK_RESULT DSPReturn::allocateFor(int index, int wanted)
{
    if (index != ZIRK_DSP_RETURN_IN_SPEAKER_MODE || wanted == value<int>(ZIRK_DSP_RETURN_IN_SPEAKER_MODE))
        return ZIRK_OK;
    Owned<Buffer> made;
    ZIRK_TRY(makeBuffer(ZIRK_SPEAKERMODE(wanted), &made));
    mMade.offer(std::move(made));
    return mSystem->post(UnitEventCmd{this});
}

ZIRK_RESULT DSPReturn::makeBuffer(ZIRK_SPEAKERMODE mode, Owned<Buffer> *buffer) const
{
    int channels = 0; // asks the system, since a raw mixer has channels, too
    ZIRK_TRY(mSystem->getSpeakerModeChannels(mode, &channels));
    Owned<Buffer> made = make<Buffer>();
    ZIRK_REQUIRE(made, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(made->layOut(mSystem->mDSPBlockSize, channels));
    made->mode = mode ? mode : mSystem->mSpeakerMode;
    *buffer = std::move(made);
    return ZIRK_OK;
}

// Changes to a buffer in another format, between two blocks. What has been sent by then is copied, so that it is heard.
ZIRK_RESULT DSPReturn::moveTo(Buffer *made)
{
    const uint32_t next = mCarried->turn(uint32_t(mSystem->mMixerClock + 1), false);
    made->continueFrom(*mCarried);
    ZIRK_RESULT result = ZIRK_OK;
    for (const uint32_t turn : {next - 1, next})
        if (const ZIRK_RESULT mixed =
                DSPConnectionI(mSystem).mix(made->samplesOfTurn(turn), mCarried->samplesOfTurn(turn), made->channels(),
                                            mCarried->channels(), mSystem->mDSPBlockSize, true))
            result = mixed;
    mMade.giveBack(mCarried.release());
    mCarried.reset(made);
    return result;
}

ZIRK_RESULT DSPReturn::onEvent(uint32_t event, void *, void *)
{
    if (event == DSP_EVENT_COMMAND)
    {
        if (Buffer *made = mMade.take())
            ZIRK_TRY(moveTo(made));
        return mSystem->mReturnList.isLinked(this) ? ZIRK_OK : mSystem->mReturnList.pushBack(this);
    }
    while (!mSends.isEmpty())
        mSends.first()->connect(nullptr);
    mSystem->mReturnList.unlink(this);
    return ZIRK_OK;
}

void DSPReturn::onReset()
{
    mCarried->clear();
    mLastFrame.mNumChannels = 0;
}

// If the return was paused while its sends kept writing, it now continues in the middle of another sound: the old sound
// fades out, and the new one fades in.
void DSPReturn::joinOn(uint32_t turn)
{
    if (std::exchange(mLastFrame.mTick, turn) + 1 >= turn)
        return;
    const int channels = mCarried->channels();
    const uint32_t ramp = std::min(uint32_t(mSystem->mDSPBlockSize), kRampSamples);
    float *const samples = mCarried->samplesOfTurn(turn - 1);
    for (uint32_t frame = 0; frame < ramp; ++frame)
        for (int channel = 0; channel < channels; ++channel)
            samples[frame * channels + channel] *= float(frame) / float(ramp);
    if (mLastFrame.mNumChannels == channels)
        mLastFrame.fadeOut(samples, mSystem->mDSPBlockSize);
}

ZIRK_RESULT DSPReturn::process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *, ZIRK_DSP_BUFFER_ARRAY *out, bool,
                               ZIRK_DSP_PROCESS_OPERATION operation)
{
    if (operation == ZIRK_DSP_PROCESS_QUERY)
    {
        mCarried->read(mSystem->mMixerClock); // adds the fade-outs of sends that have stopped, before joinOn()
        joinOn(mCarried->turn());
        out->buffernumchannels[0] = mCarried->channels();
        out->speakermode = mCarried->mode;
        if (mCarried->read(mSystem->mMixerClock))
            return ZIRK_OK;
        mLastFrame.mNumChannels = 0;
        return ZIRK_ERR_DSP_SILENCE;
    }
    const float *carried = mCarried->read(mSystem->mMixerClock);
    ZIRK_ASSERT(carried && frames <= mSystem->mDSPBlockSize, ZIRK_ERR_INTERNAL_FAULT);
    std::copy_n(carried, frames * mCarried->channels(), out->buffers[0]);
    mLastFrame.mNumChannels = 0;
    mLastFrame.addSamples(carried, mCarried->channels(), frames);
    return ZIRK_OK;
}

constinit const BuiltInUnit kReturnUnit = effectUnit<DSPReturn>();
