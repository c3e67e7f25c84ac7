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
    mRead.hasData = mWrite.hasData = false;
}

// Whoever comes first in a block, the return or one of its sends, exchanges the halves. The mixer's own count decides,
// so that nothing piles up while the return does not run.
void DSPReturn::beginBlock()
{
    const uint32_t block = mSystem->mMixerClock;
    if (block == mBlock)
        return;
    mBlock = block;
    std::swap(mRead, mWrite);
    mWrite.hasData = false;
}

ZIRK_RESULT DSPReturn::layOut()
{
    const auto wanted = ZIRK_SPEAKERMODE(value<int>(SPEAKER_MODE));
    if (wanted == mSpeakerMode)
        return ZIRK_OK;
    int channels = 0;
    ZIRK_TRY(mSystem->getSpeakerModeChannels(wanted == ZIRK_SPEAKERMODE_DEFAULT ? mSystem->mSpeakerMode : wanted,
                                             &channels));
    const uint64_t half = uint64_t(mSystem->mDSPBlockSize) * channels;
    OwnedArray<float> memory = makeArray<float>(2 * half);
    ZIRK_REQUIRE(memory, ZIRK_ERR_NO_MEMORY);
    mMemory = std::move(memory);
    mRead = {&mMemory[0], false};
    mWrite = {&mMemory[half], false};
    mChannels = channels;
    mSpeakerMode = wanted;
    return ZIRK_OK;
}

float *DSPReturn::gather(uint32_t frames, int *channels, bool *overwrite)
{
    if (!mWrite.samples || frames > mSystem->mDSPBlockSize)
        return nullptr;
    beginBlock();
    *channels = mChannels;
    *overwrite = !mWrite.hasData;
    mWrite.hasData = true;
    return mWrite.samples;
}

ZIRK_RESULT DSPReturn::process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *, ZIRK_DSP_BUFFER_ARRAY *out, bool,
                               ZIRK_DSP_PROCESS_OPERATION operation)
{
    if (operation == ZIRK_DSP_PROCESS_QUERY)
    {
        ZIRK_TRY(layOut());
        beginBlock();
        out->buffernumchannels[0] = mChannels;
        out->speakermode = mSpeakerMode == ZIRK_SPEAKERMODE_DEFAULT ? mSystem->mSpeakerMode : mSpeakerMode;
        return mRead.hasData ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
    }
    ZIRK_ASSERT(frames <= mSystem->mDSPBlockSize, ZIRK_ERR_INTERNAL_FAULT);
    std::copy_n(mRead.samples, frames * mChannels, out->buffers[0]);
    return ZIRK_OK;
}

constinit const BuiltInUnit kReturnUnit = effectUnit<DSPReturn>();
