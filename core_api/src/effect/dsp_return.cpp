#include "effect/dsp_return.h"

#include "effect/dsp_send.h"
#include "effect/units.h"

ZIRK_RESULT DSPReturn::prepare()
{
    setValue(ID, int32_t(mSystem->mNextReturnId.fetch_add(1) & INT32_MAX));
    return ZIRK_OK;
}

ZIRK_RESULT DSPReturn::start()
{
    return mSystem->post(UnitEventCmd{this});
}

ZIRK_RESULT DSPReturn::refuse(int index, int value) const
{
    if (index == ID)
        return ZIRK_ERR_NOT_SUPPORTED;
    return value == ZIRK_SPEAKERMODE_RAW ? ZIRK_ERR_BAD_ARGUMENT : ZIRK_OK;
}

ZIRK_RESULT DSPReturn::event(uint32_t event, void *, void *)
{
    if (event == DSP_EVENT_COMMAND)
        return mSystem->mReturnList.pushBack(this);
    while (!mSends.isEmpty())
        mSends.first()->connect(nullptr);
    mSystem->mReturnList.unlink(this);
    return ZIRK_OK;
}

void DSPReturn::clear()
{
    mCarried.clear();
}

ZIRK_RESULT DSPReturn::process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *, ZIRK_DSP_BUFFER_ARRAY *out, bool,
                               ZIRK_DSP_PROCESS_OPERATION operation)
{
    if (operation == ZIRK_DSP_PROCESS_QUERY)
    {
        const ZIRK_SPEAKERMODE wanted = ZIRK_SPEAKERMODE(value<int>(SPEAKER_MODE));
        int channels = 0; // a raw mixer has them, though raw as a mode has none
        ZIRK_TRY(mSystem->getSpeakerModeChannels(wanted, &channels));
        ZIRK_TRY(mCarried.layOut(mSystem->mDSPBlockSize, channels));
        out->buffernumchannels[0] = channels;
        out->speakermode = wanted ? wanted : mSystem->mSpeakerMode;
        return mCarried.read(mSystem->mMixerClock) ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
    }
    const float *carried = mCarried.read(mSystem->mMixerClock);
    ZIRK_ASSERT(carried && frames <= mSystem->mDSPBlockSize, ZIRK_ERR_INTERNAL_FAULT);
    std::copy_n(carried, frames * mCarried.channels(), out->buffers[0]);
    return ZIRK_OK;
}

constinit const BuiltInUnit kReturnUnit = effectUnit<DSPReturn>();
