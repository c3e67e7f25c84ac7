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
    ZIRK_TRY(makeBuffer(ZIRK_SPEAKERMODE(value<int>(SPEAKER_MODE))));
    mCarried.reset(mMade.take());
    return mSystem->post(UnitEventCmd{this});
}

ZIRK_RESULT DSPReturn::refuse(int index, int value) const
{
    if (index == ID)
        return ZIRK_ERR_NOT_SUPPORTED;
    return value == ZIRK_SPEAKERMODE_RAW ? ZIRK_ERR_BAD_ARGUMENT : ZIRK_OK;
}

ZIRK_RESULT DSPReturn::makeRoom(int index, int wanted)
{
    const bool isNew = index == SPEAKER_MODE && wanted != value<int>(SPEAKER_MODE);
    return isNew ? makeBuffer(ZIRK_SPEAKERMODE(wanted)) : ZIRK_OK;
}

ZIRK_RESULT DSPReturn::makeBuffer(ZIRK_SPEAKERMODE mode)
{
    int channels = 0; // a raw mixer has them, though raw as a mode has none
    ZIRK_TRY(mSystem->getSpeakerModeChannels(mode, &channels));
    Owned<Buffer> made = make<Buffer>();
    ZIRK_REQUIRE(made, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(made->layOut(mSystem->mDSPBlockSize, channels));
    made->mode = mode ? mode : mSystem->mSpeakerMode;
    mMade.offer(std::move(made));
    return ZIRK_OK;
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
    mCarried->clear();
}

ZIRK_RESULT DSPReturn::process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *, ZIRK_DSP_BUFFER_ARRAY *out, bool,
                               ZIRK_DSP_PROCESS_OPERATION operation)
{
    if (operation == ZIRK_DSP_PROCESS_QUERY)
    {
        if (Buffer *made = mMade.take())
        {
            mMade.giveBack(mCarried.release());
            mCarried.reset(made);
        }
        out->buffernumchannels[0] = mCarried->channels();
        out->speakermode = mCarried->mode;
        return mCarried->read(mSystem->mMixerClock) ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
    }
    const float *carried = mCarried->read(mSystem->mMixerClock);
    ZIRK_ASSERT(carried && frames <= mSystem->mDSPBlockSize, ZIRK_ERR_INTERNAL_FAULT);
    std::copy_n(carried, frames * mCarried->channels(), out->buffers[0]);
    return ZIRK_OK;
}

constinit const BuiltInUnit kReturnUnit = effectUnit<DSPReturn>();
