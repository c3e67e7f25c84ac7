#include "effect/dsp_send.h"

#include "effect/dsp_return.h"
#include "effect/units.h"

ZIRK_RESULT DSPSend::prepare()
{
    mLevel = make<DSPConnectionI>(mSystem);
    return mLevel ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

// Returns come and go on the mixer, so the mixer looks for the one with this number.
ZIRK_RESULT DSPSend::changed(int index)
{
    return index == ZIRK_DSP_SEND_RETURN_ID ? mSystem->post(UnitEventCmd{this}) : ZIRK_OK;
}

ZIRK_RESULT DSPSend::event(uint32_t event, void *, void *)
{
    const int id = event == DSP_EVENT_COMMAND ? value<int>(ZIRK_DSP_SEND_RETURN_ID) : -1;
    DSPReturn *found = nullptr;
    for (DSPReturn *each : mSystem->mReturnList)
        if (each->value<int>(ZIRK_DSP_RETURN_ID) == id)
            found = each;
    connect(found);
    return ZIRK_OK;
}

void DSPSend::connect(DSPReturn *to)
{
    if (to == mReturn)
        return;
    if (mReturn)
        mReturn->carried().turn(uint32_t(mSystem->mMixerClock + 1), false);
    fadeOutUnlessRun();
    IntrusiveList<DSPSend>::unlink(this);
    IntrusiveList<DSPSend, SoundingSends>::unlink(this);
    mReturn = to;
    mLastTurn = 0;
    mLevel->setMixInternal(0, false, 0); // what passes already comes in there from silence
    if (to)
        to->mSends.pushBack(this);
}

void DSPSend::clear()
{
    mLevel->reset(false, false);
    if (mReturn && hasSent(mReturn->carried().turn())) // else it may be this block which wakes the unit
        mReturn->carried().turn(uint32_t(mSystem->mMixerClock + 1), false);
    fadeOutUnlessRun();
}

void DSPSend::fadeOutUnlessRun()
{
    const uint32_t last = std::exchange(mLastFrame.mTick, 0);
    if (!mReturn || last != mLastTurn || mReturn->carried().channels() != mLastFrame.mNumChannels)
        return;
    if (float *const to = mReturn->carried().late(last + 1))
        LastFrame::fadeOut(mLastFrame.mSamples, to, mLastFrame.mNumChannels, mSystem->mDSPBlockSize);
}

void DSPSend::forget()
{
    mLastFrame.mTick = mLastTurn = 0;
    IntrusiveList<DSPSend, SoundingSends>::unlink(this);
}

ZIRK_RESULT DSPSend::process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out,
                             bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation)
{
    const int channels = in->buffernumchannels[0];
    if (operation == ZIRK_DSP_PROCESS_QUERY)
    {
        const float level = value<float>(ZIRK_DSP_SEND_SEND_LEVEL);
        out->buffernumchannels[0] = channels;
        out->speakermode = in->speakermode;
        if (mReturn) // in silence too: a voice that is inaudible through it may come back when it is louder
            mReturnGain = mReturn->gain();
        const uint32_t turn = mReturn ? mReturn->carried().turn(mSystem->mMixerClock) : 0;
        if (!hasSent(turn))
            fadeOutUnlessRun();
        const bool hasMissed = std::exchange(mLastTurn, turn) + 1 < turn;
        if (inputsIdle)
            return ZIRK_ERR_DSP_SILENCE;
        if (frames > 0) // at level 0 too: it rises from there while sound passes
        {
            const bool comesIn = mLevel->goesOn(mJob) && hasMissed; // the return has gone on with others
            mLevel->setMixInternal(kRampSamples, comesIn, level);
            if (comesIn)
                mLevel->mUnheard = kRampSamples; // what has changed meanwhile settles first
            mLevel->beginBlock(mJob.mTick, mJob);
        }
        return mReturn && (level != 0 || !mLevel->isSilent()) ? ZIRK_OK : ZIRK_ERR_DSP_DONTPROCESS;
    }

    std::copy_n(in->buffers[0], frames * channels, out->buffers[0]);
    if (!mReturn)
        return ZIRK_OK;
    bool overwrite = false;
    CarryBuffer &carried = mReturn->carried();
    float *const to = carried.gather(mSystem->mMixerClock, frames, &overwrite);
    if (!to)
        return ZIRK_OK;
    mLastFrame.mNumChannels = 0;
    if (!overwrite)
        mLastFrame.leaveOut(to, carried.channels(), frames);
    ZIRK_TRY(mLevel->mix(to, in->buffers[0], carried.channels(), channels, frames, overwrite));
    mLastFrame.take(to, carried.channels(), frames);
    mLastFrame.mTick = mLastTurn;
    if (!mReturn->mSounding.isLinked(this))
        mReturn->mSounding.pushBack(this);
    return ZIRK_OK;
}

ZIRK_RESULT DSPSend::getData(int, void **data, uint32_t *length, char *)
{
    mOverallGain.linear_gain_additive =
        value<int>(ZIRK_DSP_SEND_RETURN_ID) == -1 ? 0 : value<float>(ZIRK_DSP_SEND_SEND_LEVEL) * mReturnGain;
    *data = &mOverallGain;
    *length = sizeof mOverallGain;
    return ZIRK_OK;
}

constinit const BuiltInUnit kSendUnit = effectUnit<DSPSend>();
