#include "effect/dsp_send.h"

#include "effect/dsp_return.h"
#include "effect/units.h"

// When the host sets the ID of the return, the mixer looks for the return, because only the mixer may use the list of
// returns.
ZIRK_RESULT DSPSend::onParameterSet(int index)
{
    return index == ZIRK_DSP_SEND_RETURN_ID ? mSystem->post(UnitEventCmd{this}) : ZIRK_OK;
}

ZIRK_RESULT DSPSend::onEvent(uint32_t event, void *, void *)
{
    // On DSP_EVENT_COMMAND, connects the send to the return that the host has chosen. On DSP_EVENT_MIXER_RELEASE, the
    // ID -1 disconnects the send.
    const int returnId = event == DSP_EVENT_COMMAND ? value<int>(ZIRK_DSP_SEND_RETURN_ID) : -1;
    DSPReturn *newReturn = nullptr;
    for (DSPReturn *candidate : mSystem->mReturnList)
        if (candidate->value<int>(ZIRK_DSP_RETURN_ID) == returnId)
            newReturn = candidate;
    connect(newReturn);
    return ZIRK_OK;
}

CarryBuffer *DSPSend::returnBuffer() const
{
    return mReturn ? &mReturn->buffer() : nullptr;
}

void DSPSend::connect(DSPReturn *newReturn)
{
    if (newReturn == mReturn)
        return;
    onReset();
    mReturnGain = newReturn ? newReturn->gain() : 1;
    IntrusiveList<DSPSend>::unlink(this);
    mReturn = newReturn;
    if (newReturn)
        newReturn->mSends.pushBack(this);
}

// The sound that was sent so far fades out in the return.
void DSPSend::onReset()
{
    mWriter.endSoundBetweenBlocks(returnBuffer());
}

ZIRK_RESULT DSPSend::process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out,
                             bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation)
{
    const int channels = in->buffernumchannels[0];
    if (operation == ZIRK_DSP_PROCESS_QUERY)
    {
        out->buffernumchannels[0] = channels;
        out->speakermode = in->speakermode;
        // The gain must be known even while the input is silent: it decides whether a virtual voice becomes real.
        if (mReturn)
            mReturnGain = mReturn->gain();
        const bool mustMix =
            mWriter.beginBlock(returnBuffer(), *this, value<float>(ZIRK_DSP_SEND_SEND_LEVEL), inputsIdle ? 0 : frames);
        return inputsIdle ? ZIRK_ERR_DSP_SILENCE : mustMix ? ZIRK_OK : ZIRK_ERR_DSP_DONTPROCESS;
    }
    std::copy_n(in->buffers[0], frames * channels, out->buffers[0]);
    return mReturn ? mWriter.mix(*returnBuffer(), *this, in->buffers[0], channels, frames) : ZIRK_OK;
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
